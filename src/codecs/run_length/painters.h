// A painter makes a value of one coded unit, once for a whole run, and puts it at a unit's place in
// its row. line_drawers.cpp makes a loop of each.
#pragma once

#include <array>

#include "codecs/run_length/line_drawers.h"

namespace lumenfold::run_length {

// ---- Units that are pixels ---------------------------------------------------------------------

struct Units16 {
  static constexpr int bytes = 2;
  template <typename Layout>
  static auto pixelOf(const std::uint8_t* unit) {
    return Layout::from555(rgb555Of(unit));
  }
  static unsigned rgb555Of(const std::uint8_t* unit) { return unit[0] << 8 | unit[1]; }
};

struct Units24 {
  static constexpr int bytes = 3;
  template <typename Layout>
  static auto pixelOf(const std::uint8_t* unit) {
    return Layout::fromRgb(unit[0], unit[1], unit[2]);
  }
  static unsigned rgb555Of(const std::uint8_t* unit) { return cutTo555(unit[0], unit[1], unit[2]); }
};

struct Units32 {
  static constexpr int bytes = 4;
  template <typename Layout>
  static auto pixelOf(const std::uint8_t* unit) {
    // Alpha comes first in the stream but is handed on last.
    return Layout::fromRgb(unit[1], unit[2], unit[3], unit[0]);
  }
};

// x counts pixels of the stream. Doubled, x = 3 with 16 bits starts at byte 12 and fills pixels 6
// and 7 of this row and the next, so the next row must exist.
template <bool Doubled, typename Pixel>
void putPixel(const LineTarget& target, int x, Pixel pixel) {
  std::uint8_t* to =
      target.row + std::ptrdiff_t{x} * (Doubled ? 2 : 1) * std::ptrdiff_t{sizeof pixel};
  storePixel(to, pixel);
  if constexpr (Doubled) {
    storePixel(to + sizeof pixel, pixel);
    storePixel(to + target.rowBytes, pixel);
    storePixel(to + target.rowBytes + sizeof pixel, pixel);
  }
}

template <typename Units, typename Layout, bool Doubled>
struct DirectPainter {
  static constexpr int unitBytes = Units::bytes;
  LineTarget target;

  static auto valueOf(const std::uint8_t* unit) { return Units::template pixelOf<Layout>(unit); }
  void put(int x, typename Layout::Pixel pixel) { putPixel<Doubled>(target, x, pixel); }
};

/// Into 8 bits, choosing among the four indices that an inverse table has for each colour.
template <typename Units, bool Dithered, bool Doubled>
struct InversePainter {
  static constexpr int unitBytes = Units::bytes;
  using Candidates = std::array<std::uint8_t, 4>;
  LineTarget target;
  // Counts the squares put so far. The pattern for units of two bytes advances by it and not by
  // column, so skipped pixels don't move it on.
  unsigned drawn = 0;

  Candidates valueOf(const std::uint8_t* unit) const {
    return loadPixel<Candidates>(target.translation.candidatesOf(Units::rgb555Of(unit)));
  }
  void put(int x, const Candidates& candidates) {
    if constexpr (!Dithered) {
      putPixel<Doubled>(target, x, candidates[0]);
    } else if constexpr (Doubled) {
      putSquare(target.row + 2 * x, candidates);
    } else {
      // The pattern follows the pixel's address, not x. For a column ending in binary 10 and phase
      // 1, units of two bytes take candidate (2 + 3) & 3 = 1, those of three bytes 2 * 1 + 0 = 2.
      const auto column = static_cast<unsigned>(toWord(target.row + x));
      target.row[x] = candidates[unitBytes == 2 ? (column + turnOf(target.phase)) & 3
                                                : 2 * (target.phase & 1) + (column & 1)];
    }
  }

 private:
  /// The candidate with which each of four rows begins.
  static unsigned turnOf(int row) {
    constexpr unsigned turns[] = {0, 3, 1, 2};
    return turns[row & 3];
  }
  void putSquare(std::uint8_t* corner, const Candidates& candidates) {
    // Units of three bytes always put candidates 0 1 over 2 3. Those of two bytes move on by two
    // with each square: in phase 0 the first has 0 1 over 1 2, the second 2 3 over 3 0.
    unsigned upper = 0, lower = 2;
    if constexpr (unitBytes == 2) {
      const unsigned pair = 2 * drawn++;
      upper = pair + turnOf(target.phase & 1);
      lower = pair + turnOf((target.phase & 1) + 2);
    }
    for (unsigned column = 0; column < 2; ++column) {
      corner[column] = candidates[(upper + column) & 3];
      corner[target.rowBytes + column] = candidates[(lower + column) & 3];
    }
  }
};

/// The destination's alpha becomes 0 wherever the stream's is not.
template <typename Layout, int Mode>
struct AlphaPainter {
  static constexpr int unitBytes = 4;
  using Pixel = typename Layout::Pixel;
  struct Argb {
    std::uint8_t alpha, red, green, blue;
  };
  LineTarget target;

  static Argb valueOf(const std::uint8_t* unit) { return loadPixel<Argb>(unit); }
  void put(int x, Argb color) {
    // Alpha 0 leaves the destination alone, its own alpha included; 255 is stored without reading
    // what lies under it.
    if (color.alpha == 0) return;
    putPixel<false>(target, x,
                    color.alpha == 255 ? Layout::fromRgb(color.red, color.green, color.blue)
                                       : blended(color, target.row + x * sizeof(Pixel)));
  }

 private:
  static Pixel blended(Argb color, const std::uint8_t* under) {
    const int rest = 255 - color.alpha;
    // Only straight colours are weighed by alpha. White mode first takes off the background's
    // share, 255 - alpha: source 200 at alpha 128 leaves 200 - 127 = 73. The factor 255 brings the
    // unweighed colours to the scale of the old pixel's term.
    const auto added = [=](int source) {
      if constexpr (Mode == straightAlphaMode) return source * color.alpha;
      return std::max(Mode == whiteAlphaMode ? source - rest : source, 0) * 255;
    };
    if constexpr (sizeof(Pixel) == 2) {
      const unsigned old = Layout::decode(loadPixel<Pixel>(under));
      const auto field = [=](int shift, int source) {
        // The old field of 5 bits is scaled by 8 to match the source's 8 bits; the shift by 11
        // divides by 256 for the weights and by 8 for the field. At alpha 128, an old 31 and a
        // straight 255 give (31496 + 32640) >> 11 = 31.
        return (8 * (old >> shift & 31) * rest + added(source)) >> 11 << shift;
      };
      return Layout::from555(field(10, color.red) | field(5, color.green) | field(0, color.blue));
    } else {
      const auto channel = [=](int byte, int source) {
        // An old 100 under a straight 200 at alpha 128 gives (12700 + 25600) / 255 = 150.
        return limitedToByte((under[byte] * rest + added(source)) / 255);
      };
      return Layout::fromRgb(channel(Layout::redByte, color.red),
                             channel(Layout::greenByte, color.green),
                             channel(Layout::blueByte, color.blue));
    }
  }
};

// ---- Units that are groups of pixels; the last of a row reaches beyond its edge ----------------

/// Puts a group's pixels, as far as they lie within a row of so many bits.
template <typename Group>
void putGroup(std::uint8_t* row, int x, const Group& group, int rowBits) {
  std::uint8_t* to = row + x * sizeof group;
  // A 1-bit row of 20 pixels has 4 bits left for its second group of two bytes: no whole byte is
  // copied, and kept is 0x0F.
  const int bits = rowBits - x * 8 * static_cast<int>(sizeof group);
  if (bits >= 8 * static_cast<int>(sizeof group)) return storePixel(to, group);
  const auto* bytes = reinterpret_cast<const std::uint8_t*>(&group);
  std::memcpy(to, bytes, bits / 8);
  // When the row ends on a whole byte, kept is 0xFF and the byte after it isn't touched.
  if (const int kept = 0xFF >> bits % 8; kept != 0xFF)
    to[bits / 8] = static_cast<std::uint8_t>((to[bits / 8] & kept) | (bytes[bits / 8] & ~kept));
}

template <int UnitBytes>
struct CopyingPainter {
  static constexpr int unitBytes = UnitBytes;
  using Group = std::array<std::uint8_t, UnitBytes>;
  LineTarget target;

  static Group valueOf(const std::uint8_t* unit) { return loadPixel<Group>(unit); }
  void put(int x, const Group& group) {
    putGroup(target.row, x, group, target.shape.width * target.shape.depth);
  }
};

/// Other indices, in place of a layout.
struct LayoutIndexed {
  using Pixel = std::uint8_t;
};

/// Four indices of 8 bits, each through the translation.
template <typename Layout>
struct TranslatingPainter {
  static constexpr int unitBytes = 4;
  using Pixel = typename Layout::Pixel;
  using Group = std::array<Pixel, 4>;
  LineTarget target;

  Group valueOf(const std::uint8_t* unit) const {
    // Groups begin at columns that are multiples of 4, so the place within the group tells even
    // columns from odd ones.
    return {pixelOf(unit[0], false), pixelOf(unit[1], true), pixelOf(unit[2], false),
            pixelOf(unit[3], true)};
  }
  void put(int x, const Group& group) {
    // The limit is in bits of the destination: 6 pixels of 16 bits make 96, so the second group,
    // which starts at bit 64, puts only its first two pixels.
    putGroup(target.row, x, group, target.shape.width * 8 * static_cast<int>(sizeof(Pixel)));
  }

 private:
  /// For 16 bits a table has one pixel for even columns and one for odd ones.
  Pixel pixelOf(unsigned index, bool odd) const {
    if constexpr (sizeof(Pixel) == 1) {
      return target.translation.indexOf(index);
    } else {
      const std::uint32_t value = target.translation.valueOf(index);
      return Layout::fromValue(sizeof(Pixel) == 2 && odd ? value >> 16 : value);
    }
  }
};

}  // namespace lumenfold::run_length
