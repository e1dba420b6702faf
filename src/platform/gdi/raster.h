// Pixels in memory, of any depth, and the loops over them. Knows nothing of device contexts.
#pragma once

#include <lumenfold/platform/gdi_types.h>

#include <array>
#include <cstdint>
#include <span>
#include <vector>

namespace lumenfold::platform {

/// How a pixel is made up. Without masks it is an index of a colour table.
struct PixelLayout {
  int bits = 0;
  std::uint32_t red = 0, green = 0, blue = 0;
  bool indexed() const { return red == 0 && green == 0 && blue == 0; }
  friend bool operator==(const PixelLayout&, const PixelLayout&) = default;
};

/// Bits from 16 on as blue, green, red in memory; 16 bits as 5, 5 and 5 or 5, 6 and 5.
PixelLayout usualLayout(int bits, bool sixGreenBits);

/// Up to 256 colours, 0xRRGGBB, with a search for the nearest.
class ColorTable {
 public:
  std::uint32_t operator[](std::size_t index) const { return colors_[index & 0xFF]; }
  int size() const { return size_; }
  void resize(int size);
  void set(std::size_t index, std::uint32_t color);

  /// The first of those that come closest, from the start of the search on and round.
  std::uint32_t nearest(std::uint32_t color) const;
  void searchFrom(int index) { start_ = index; }

 private:
  struct Found {
    std::uint32_t color = 0xFFFFFFFF;
    std::uint32_t index = 0;
  };
  std::array<std::uint32_t, 256> colors_{};
  int size_ = 0;
  int start_ = 0;
  mutable std::vector<Found> found_;  // earlier answers, by a hash of the colour
};

/// A view of pixels; the top row comes first, negative row bytes turn a bottom-up picture round.
struct Raster {
  std::uint8_t* top = nullptr;
  std::ptrdiff_t rowBytes = 0;
  int width = 0;
  int height = 0;
  PixelLayout layout;
  const ColorTable* colors = nullptr;  // of an indexed layout

  std::uint8_t* row(int y) const { return top + y * rowBytes; }
  RECT bounds() const { return {0, 0, width, height}; }
};

/// Row bytes of a device-independent bitmap: a multiple of 4.
constexpr std::int64_t paddedRowBytes(std::int64_t width, int bits) {
  return (width * bits + 31) / 32 * 4;
}

/// Between the pixels of a layout and 0xRRGGBB.
class ColorCodec {
 public:
  explicit ColorCodec(const Raster& raster);

  std::uint32_t toColor(std::uint32_t pixel) const {
    if (colors_) return (*colors_)[pixel];
    return plainToColor(swapped_ ? swap(pixel) : pixel);
  }
  std::uint32_t toPixel(std::uint32_t color) const {
    if (colors_) return colors_->nearest(color);
    const std::uint32_t pixel = plainToPixel(color);
    return swapped_ ? swap(pixel) : pixel;
  }

  /// Without branches, for fast loops over layouts that have neither colour table nor swapped
  /// bytes.
  bool isPlain() const { return !colors_ && !swapped_; }
  std::uint32_t plainToColor(std::uint32_t pixel) const {
    return red_.widen(pixel) << 16 | green_.widen(pixel) << 8 | blue_.widen(pixel);
  }
  std::uint32_t plainToPixel(std::uint32_t color) const {
    return red_.narrow(color >> 16 & 0xFF) | green_.narrow(color >> 8 & 0xFF) |
           blue_.narrow(color & 0xFF);
  }

 private:
  /// One component; fewer than 8 bits are widened by repeating them.
  struct Channel {
    explicit Channel(std::uint32_t mask);
    std::uint32_t widen(std::uint32_t pixel) const {
      return (pixel >> shift & limit) * repeat >> excess;
    }
    std::uint32_t narrow(std::uint32_t value) const { return value >> dropped << shift; }
    std::uint32_t shift = 0, limit = 0, repeat = 0, excess = 0, dropped = 8;
  };
  static std::uint32_t swap(std::uint32_t pixel) {
    return (pixel & 0xFF) << 8 | (pixel >> 8 & 0xFF);
  }
  ColorCodec(const ColorTable* colors, const PixelLayout& layout, bool swapped);

  const ColorTable* colors_;
  bool swapped_;  // 16 bits whose bytes lie the other way round
  Channel red_, green_, blue_;
};

void readPixels(const Raster& raster, int x, int y, int count, std::uint32_t* pixels);
void writePixels(const Raster& raster, int x, int y, int count, const std::uint32_t* pixels);

/// The truth table of a raster operation over pattern, source and destination.
using TruthTable = std::uint8_t;
inline constexpr TruthTable copySource = 0xCC;
inline constexpr TruthTable copyPattern = 0xF0;
constexpr bool usesSource(TruthTable table) { return ((table >> 2 ^ table) & 0x33) != 0; }

/// Which source pixel each destination pixel takes, in one direction.
class Axis {
 public:
  /// `length` pixels from `to` on take `sourceLength` pixels from `from` on; a negative length
  /// mirrors. Only pixels from 0 to `limit` of the destination, and those of the source's, count.
  Axis(int to, int length, int limit, int from, int sourceLength, int sourceLimit);
  int first() const { return first_; }
  int last() const { return last_; }
  bool scaled() const { return !source_.empty(); }
  int operator[](int position) const {
    return scaled() ? source_[static_cast<std::size_t>(position - start_)] : position + offset_;
  }

 private:
  int first_ = 0, last_ = 0;  // half-open
  int start_ = 0, offset_ = 0;
  std::vector<int> source_;
};

/// Both rasters must be apart, or be copied without scaling from above or from the left only.
void copyPixels(const Raster& to, std::span<const RECT> clip, const Axis& columns, const Axis& rows,
                const Raster& from, TruthTable operation, std::uint32_t pattern);

/// An operation of a pattern pixel and the destination.
void fillPixels(const Raster& to, std::span<const RECT> clip, const RECT& area,
                TruthTable operation, std::uint32_t pattern);

/// Paints through a mask of coverage bytes; indexed pixels are painted from half coverage on.
void paintMask(const Raster& to, std::span<const RECT> clip, int x, int y, int width, int height,
               const std::uint8_t* coverage, std::uint32_t color);

constexpr RECT intersect(const RECT& a, const RECT& b) {
  return {a.left > b.left ? a.left : b.left, a.top > b.top ? a.top : b.top,
          a.right < b.right ? a.right : b.right, a.bottom < b.bottom ? a.bottom : b.bottom};
}
constexpr bool isEmpty(const RECT& r) { return r.left >= r.right || r.top >= r.bottom; }

}  // namespace lumenfold::platform
