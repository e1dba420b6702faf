/*
 * Reads, converts, combines and writes pixels of 1 to 32 bits, a row at a time. Each row is
 * unpacked into 32-bit values by readPixels, worked on there and packed again by writePixels, so
 * the loops in between need not know the depth. copyPixels asks one Axis per direction which
 * source pixel belongs where, a PixelConverter to change layout and colours, and combine for
 * raster operations; plain copies skip all this and move bytes. Transfers are clipped to the
 * destination and to each clip rectangle before any row is touched.
 */
#include "platform/gdi/raster.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

namespace lumenfold::platform {

// Up to 8 bits the masks stay zero, which is what marks a layout as indexed. Depths from 9 to 15
// are rounded up to 16.
PixelLayout usualLayout(int bits, bool sixGreenBits) {
  if (bits <= 8) return {bits, 0, 0, 0};
  if (bits > 16) return {bits, 0xFF0000, 0xFF00, 0xFF};
  return sixGreenBits ? PixelLayout{16, 0xF800, 0x07E0, 0x001F}
                      : PixelLayout{16, 0x7C00, 0x03E0, 0x001F};
}

// ---- Colours

void ColorTable::resize(int size) {
  size_ = std::clamp(size, 0, 256);
  // Remembered answers may name an index that is now out of range, or miss a closer new one.
  found_.clear();
}

void ColorTable::set(std::size_t index, std::uint32_t color) {
  colors_[index & 0xFF] = color & 0xFFFFFF;
  found_.clear();
}

// Looks in a cache slot chosen by hash first, then compares every colour by squared distance.
// Although const, it writes the cache, so threads must not search one table at the same time.
std::uint32_t ColorTable::nearest(std::uint32_t color) const {
  constexpr std::size_t places = 2048;
  if (found_.empty()) found_.resize(places);
  // Colours that share a slot simply overwrite each other. An unused slot holds 0xFFFFFFFF, which
  // no 24-bit colour equals.
  Found& found = found_[(color * 0x9E3779B1u >> 16) % places];
  if (found.color == color) return found.index;
  const auto component = [](std::uint32_t rgb, int shift) {
    return static_cast<int>(rgb >> shift & 0xFF);
  };
  // Above the greatest possible distance, 3 * 255 * 255 = 195075, so the first candidate is always
  // taken.
  int closest = 3 * 256 * 256;
  for (int step = 0; step < size_ && closest > 0; ++step) {
    const int i = (start_ + step) % size_;
    const std::uint32_t candidate = colors_[static_cast<std::size_t>(i)];
    int distance = 0;
    for (const int shift : {0, 8, 16}) {
      const int difference = component(candidate, shift) - component(color, shift);
      distance += difference * difference;
    }
    // An equal distance doesn't replace the earlier find, so the first in search order wins.
    if (distance >= closest) continue;
    closest = distance;
    found.index = static_cast<std::uint32_t>(i);
  }
  if (size_ == 0) found.index = 0;
  found.color = color;
  return found.index;
}

// Prepares widening by multiplication. For the mask 0x7C00, shift is 10, limit 31 and dropped 3;
// repeat becomes 1 + 32 = 33 and excess 2. So 31 widens to 31 * 33 >> 2 = 255, and 16 to 132. A
// zero mask keeps the defaults, which turn every component into 0.
ColorCodec::Channel::Channel(std::uint32_t mask) {
  if (mask == 0) return;
  shift = static_cast<std::uint32_t>(std::countr_zero(mask));
  auto bits = static_cast<std::uint32_t>(std::popcount(mask));
  if (bits > 8) {
    // Of a wider component only the top 8 bits count.
    shift += bits - 8;
    bits = 8;
  }
  limit = (1u << bits) - 1;
  dropped = 8 - bits;
  std::uint32_t width = 0;
  for (; width < 8; width += bits) repeat |= 1u << width;
  excess = width - 8;
}

// Shifted down, an unbroken mask is one less than a power of two, so adding 1 clears all its bits:
// 0x3F & 0x40 is 0. The test for zero avoids a shift by 32, which is undefined.
static bool hasGap(std::uint32_t mask) {
  const std::uint32_t bits = mask >> (mask ? std::countr_zero(mask) : 0);
  return (bits & (bits + 1)) != 0;
}

// Green lies across the byte boundary in 16 bits, so swapped bytes tear its mask apart: 0x07E0
// becomes 0xE007. That gap is the sign to swap.
ColorCodec::ColorCodec(const Raster& raster)
    : ColorCodec(raster.layout.indexed() ? raster.colors : nullptr, raster.layout,
                 raster.layout.bits == 16 && hasGap(raster.layout.green)) {}

// With the masks swapped back, each channel is one run of bits again; toColor and toPixel then
// swap the pixel itself to match.
ColorCodec::ColorCodec(const ColorTable* colors, const PixelLayout& layout, bool swapped)
    : colors_(colors),
      swapped_(swapped),
      red_(swapped ? swap(layout.red) : layout.red),
      green_(swapped ? swap(layout.green) : layout.green),
      blue_(swapped ? swap(layout.blue) : layout.blue) {}

// ---- Rows of pixels

template <typename Pixel>
static void readWhole(const std::uint8_t* row, int x, int count, std::uint32_t* pixels) {
  for (int i = 0; i < count; ++i) {
    Pixel pixel;
    // memcpy, because a row need not be aligned for the pixel's type.
    std::memcpy(&pixel, row + static_cast<std::ptrdiff_t>(x + i) * sizeof pixel, sizeof pixel);
    pixels[i] = pixel;
  }
}

template <typename Pixel>
static void writeWhole(std::uint8_t* row, int x, int count, const std::uint32_t* pixels) {
  for (int i = 0; i < count; ++i) {
    const auto pixel = static_cast<Pixel>(pixels[i]);
    std::memcpy(row + static_cast<std::ptrdiff_t>(x + i) * sizeof pixel, &pixel, sizeof pixel);
  }
}

// Checks no bounds: the caller must have clipped x, y and count to the raster.
void readPixels(const Raster& raster, int x, int y, int count, std::uint32_t* pixels) {
  const std::uint8_t* row = raster.row(y);
  const int bits = raster.layout.bits;
  if (bits == 32) return readWhole<std::uint32_t>(row, x, count, pixels);
  if (bits == 16) return readWhole<std::uint16_t>(row, x, count, pixels);
  if (bits == 8) return readWhole<std::uint8_t>(row, x, count, pixels);
  if (bits == 24) {
    row += x * 3;
    for (int i = 0; i < count; ++i, row += 3)
      pixels[i] = row[0] | static_cast<std::uint32_t>(row[1]) << 8 |
                  static_cast<std::uint32_t>(row[2]) << 16;
    return;
  }
  const unsigned mask = (1u << bits) - 1;
  for (int i = 0; i < count; ++i) {
    // The leftmost pixel sits in the highest bits. With 4 bits, x = 3 gives bit 12, so byte 1 and
    // a shift of 8 - 4 - 4 = 0, the low half.
    const int bit = (x + i) * bits;
    pixels[i] = row[bit / 8] >> (8 - bits - bit % 8) & mask;
  }
}

void writePixels(const Raster& raster, int x, int y, int count, const std::uint32_t* pixels) {
  std::uint8_t* row = raster.row(y);
  const int bits = raster.layout.bits;
  if (bits == 32) return writeWhole<std::uint32_t>(row, x, count, pixels);
  if (bits == 16) return writeWhole<std::uint16_t>(row, x, count, pixels);
  if (bits == 8) return writeWhole<std::uint8_t>(row, x, count, pixels);
  if (bits == 24) {
    row += x * 3;
    for (int i = 0; i < count; ++i, row += 3) {
      row[0] = static_cast<std::uint8_t>(pixels[i]);
      row[1] = static_cast<std::uint8_t>(pixels[i] >> 8);
      row[2] = static_cast<std::uint8_t>(pixels[i] >> 16);
    }
    return;
  }
  const unsigned mask = (1u << bits) - 1;
  for (int i = 0; i < count; ++i) {
    const int bit = (x + i) * bits, shift = 8 - bits - bit % 8;
    std::uint8_t& byte = row[bit / 8];
    // Neighbours share the byte, so only this pixel's bits are replaced.
    byte = static_cast<std::uint8_t>((byte & ~(mask << shift)) | (pixels[i] & mask) << shift);
  }
}

/// Takes the pixels of one raster over into the layout and colours of another.
class PixelConverter {
 public:
  // For an indexed source, works out the answer for each index once, so that convert is a mere
  // lookup. Direct layouts are the same when their masks and depth agree.
  PixelConverter(const Raster& from, const Raster& to) : from_(from), to_(to) {
    if (!from.layout.indexed()) {
      same_ = from.layout == to.layout;
      return;
    }
    // An index whose colour is the same on both sides stays, even where an earlier one has it too.
    const bool indexed = to.layout.indexed();
    const unsigned limit = indexed ? 1u << to.layout.bits : 0;
    table_.resize(std::size_t{1} << from.layout.bits);
    // Equal indices are not enough: the plain copy moves raw bytes, so the depth must agree too.
    same_ = from.layout == to.layout;
    for (std::uint32_t i = 0; i < table_.size(); ++i) {
      const std::uint32_t color = from_.toColor(i);
      const bool stays = i < limit && (*to.colors)[i] == color;
      table_[i] = stays ? i : to_.toPixel(color);
      same_ = same_ && stays;
    }
  }
  bool same() const { return same_; }

  void convert(std::uint32_t* pixels, int count) const {
    if (same_) return;
    if (!table_.empty()) {
      for (int i = 0; i < count; ++i) pixels[i] = table_[pixels[i]];
    } else if (from_.isPlain() && to_.isPlain()) {
      const ColorCodec from = from_, to = to_;  // copies, which the stores can't touch
      for (int i = 0; i < count; ++i) pixels[i] = to.plainToPixel(from.plainToColor(pixels[i]));
    } else {
      for (int i = 0; i < count; ++i) pixels[i] = to_.toPixel(from_.toColor(pixels[i]));
    }
  }

 private:
  ColorCodec from_, to_;
  std::vector<std::uint32_t> table_;  // for each index
  bool same_ = false;
};

/// Lays pattern and source over the destination, bit by bit.
static void combine(TruthTable table, std::uint32_t pattern, const std::uint32_t* source,
                    std::uint32_t* destination, int count) {
  // Bits 0 to 3 of the table hold the results for a pattern bit of 0, bits 4 to 7 those for 1.
  // Negating a single bit spreads it over all 32, so whole pixels are computed at once.
  const auto choose = [pattern](TruthTable bits) {  // the table's four bits for this pattern bit
    return (pattern & -(bits >> 4 & 1u)) | (~pattern & -(bits & 1u));
  };
  // For 0x5A, neither becomes the pattern and onlyDestination its inverse; without a source this
  // yields pattern xor destination.
  const std::uint32_t neither = choose(table), onlyDestination = choose(table >> 1),
                      onlySource = choose(table >> 2), both = choose(table >> 3);
  for (int i = 0; i < count; ++i) {
    const std::uint32_t s = source ? source[i] : 0, d = destination[i];
    destination[i] =
        (~s & ~d & neither) | (~s & d & onlyDestination) | (s & ~d & onlySource) | (s & d & both);
  }
}

// ---- Transfers

Axis::Axis(int to, int length, int limit, int from, int sourceLength, int sourceLimit) {
  std::int64_t start = to, steps = length, source = from, sourceSteps = sourceLength;
  // Taken before the signs are dropped; two negative lengths cancel out.
  const bool mirrored = (steps < 0) != (sourceSteps < 0);
  // A negative length runs backwards from `to`, which is itself included: 9 with -10 covers 0 to
  // 9, so start becomes 9 - 10 + 1 = 0.
  if (steps < 0) start += std::exchange(steps, -steps) + 1;
  if (sourceSteps < 0) source += std::exchange(sourceSteps, -sourceSteps) + 1;
  std::int64_t first = std::max<std::int64_t>(start, 0);
  std::int64_t last = std::min<std::int64_t>(start + steps, limit);
  // A zero length leaves nothing to copy, and keeps sourceOf from dividing by zero.
  if (steps == 0 || sourceSteps == 0) last = first;
  const auto sourceOf = [&](std::int64_t position) {
    std::int64_t step = position - start;
    if (mirrored) step = steps - 1 - step;
    // Takes the source pixel under the centre of the destination pixel. Stretching 2 to 4 gives 0,
    // 0, 1, 1; shrinking 4 to 2 gives 1 and 3.
    return source + (steps == sourceSteps ? step : (2 * step + 1) * sourceSteps / (2 * steps));
  };
  // Source positions run in one direction, so trimming at both ends removes all that lie outside
  // the source.
  const auto exists = [&](std::int64_t position) {
    const std::int64_t pixel = sourceOf(position);
    return pixel >= 0 && pixel < sourceLimit;
  };
  while (first < last && !exists(first)) ++first;
  while (first < last && !exists(last - 1)) --last;
  if (first >= last) return;
  first_ = static_cast<int>(first);
  last_ = static_cast<int>(last);
  start_ = first_;
  offset_ = static_cast<int>(source - start);
  // An unscaled axis needs only the offset. A mirrored one gets a table even at equal length, and
  // so counts as scaled.
  if (steps == sourceSteps && !mirrored) return;
  source_.reserve(static_cast<std::size_t>(last - first));
  for (std::int64_t i = first; i < last; ++i) source_.push_back(static_cast<int>(sourceOf(i)));
}

/// The plain copy: whole bytes, nothing to convert.
static void copyRows(const Raster& to, const RECT& area, const Axis& columns, const Axis& rows,
                     const Raster& from) {
  const int bytes = to.layout.bits / 8;
  const std::size_t length = static_cast<std::size_t>(area.right - area.left) * bytes;
  const std::ptrdiff_t left = static_cast<std::ptrdiff_t>(area.left) * bytes;
  const std::ptrdiff_t sourceLeft = static_cast<std::ptrdiff_t>(columns[area.left]) * bytes;
  for (int y = area.top; y < area.bottom; ++y)
    std::memmove(to.row(y) + left, from.row(rows[y]) + sourceLeft, length);
}

void copyPixels(const Raster& to, std::span<const RECT> clip, const Axis& columns, const Axis& rows,
                const Raster& from, TruthTable operation, std::uint32_t pattern) {
  // Inside this area both axes have a source pixel for every position, so the lookups below stay
  // in range.
  const RECT all =
      intersect(to.bounds(), {columns.first(), rows.first(), columns.last(), rows.last()});
  if (isEmpty(all)) return;
  const PixelConverter converter(from, to);
  // Rows may still be stretched or mirrored, as copyRows looks up each one. Below 8 bits pixels
  // share bytes and can't be moved whole.
  const bool plain =
      operation == copySource && converter.same() && !columns.scaled() && to.layout.bits >= 8;
  const auto width = static_cast<std::size_t>(all.right - all.left);
  std::vector<std::uint32_t> source, scaled, destination;
  if (!plain) {
    source.resize(columns.scaled() ? static_cast<std::size_t>(from.width) : width);
    if (columns.scaled()) scaled.resize(width);
    destination.resize(width);
  }
  for (const RECT& part : clip) {
    const RECT area = intersect(all, part);
    if (isEmpty(area)) continue;
    if (plain) {
      copyRows(to, area, columns, rows, from);
      continue;
    }
    const int count = area.right - area.left;
    // Mirrored columns run downwards, so either end may be the leftmost source pixel.
    const int one = columns[area.left], other = columns[area.right - 1];
    const int left = std::min(one, other), sourceCount = std::max(one, other) + 1 - left;
    int ready = -1;  // the source row that is converted
    for (int y = area.top; y < area.bottom; ++y) {
      std::uint32_t* pixels = columns.scaled() ? scaled.data() : source.data();
      // When stretched downwards, several rows take the same source row, which is then read and
      // converted once.
      if (rows[y] != ready) {
        ready = rows[y];
        readPixels(from, left, ready, sourceCount, source.data());
        converter.convert(source.data(), sourceCount);
        if (columns.scaled())
          for (int i = 0; i < count; ++i) pixels[i] = source[columns[area.left + i] - left];
      }
      if (operation != copySource) {
        readPixels(to, area.left, y, count, destination.data());
        combine(operation, pattern, pixels, destination.data(), count);
        // The result goes to a buffer of its own, leaving the converted source intact for the next
        // row.
        pixels = destination.data();
      }
      writePixels(to, area.left, y, count, pixels);
    }
  }
}

void fillPixels(const Raster& to, std::span<const RECT> clip, const RECT& area,
                TruthTable operation, std::uint32_t pattern) {
  std::vector<std::uint32_t> pixels;
  for (const RECT& part : clip) {
    const RECT inside = intersect(intersect(area, to.bounds()), part);
    if (isEmpty(inside)) continue;
    const int count = inside.right - inside.left;
    // For copyPattern this one row serves every line; other operations refill it from the
    // destination each time.
    pixels.assign(static_cast<std::size_t>(count), pattern);
    for (int y = inside.top; y < inside.bottom; ++y) {
      if (operation != copyPattern) {
        readPixels(to, inside.left, y, count, pixels.data());
        combine(operation, pattern, nullptr, pixels.data(), count);
      }
      writePixels(to, inside.left, y, count, pixels.data());
    }
  }
}

static std::uint32_t mix(std::uint32_t below, std::uint32_t above, unsigned coverage) {
  std::uint32_t result = 0;
  for (const int shift : {0, 8, 16}) {
    // Adding 127 rounds to the nearest. Coverage 0 returns `below` exactly and 255 `above`; 100
    // under 200 at coverage 64 gives (31900 + 127) / 255 = 125.
    const unsigned sum =
        (below >> shift & 0xFF) * (255 - coverage) + (above >> shift & 0xFF) * coverage;
    result |= (sum + 127) / 255 << shift;
  }
  return result;
}

void paintMask(const Raster& to, std::span<const RECT> clip, int x, int y, int width, int height,
               const std::uint8_t* coverage, std::uint32_t color) {
  const ColorCodec codec(to);
  const std::uint32_t solid = codec.toPixel(color);
  std::vector<std::uint32_t> pixels(static_cast<std::size_t>(width));
  for (const RECT& part : clip) {
    const RECT area = intersect(intersect(to.bounds(), part), {x, y, x + width, y + height});
    if (isEmpty(area)) continue;
    const int count = area.right - area.left;
    for (int line = area.top; line < area.bottom; ++line) {
      // The mask has `width` bytes per row; what clipping cut off above and to the left is
      // skipped.
      const std::uint8_t* mask =
          coverage + static_cast<std::ptrdiff_t>(line - y) * width + (area.left - x);
      readPixels(to, area.left, line, count, pixels.data());
      for (int i = 0; i < count; ++i) {
        std::uint32_t& pixel = pixels[static_cast<std::size_t>(i)];
        // Indices can't be blended, so an indexed pixel is either replaced or left alone.
        if (mask[i] == 255 || (to.layout.indexed() && mask[i] >= 128))
          pixel = solid;
        else if (mask[i] != 0 && !to.layout.indexed())
          pixel = codec.toPixel(mix(codec.toColor(pixel), color, mask[i]));
      }
      writePixels(to, area.left, line, count, pixels.data());
    }
  }
}

}  // namespace lumenfold::platform
