/*
 * Builds the lookup tables for gamma and dithering and finds places for them in the cache. The
 * block tables are indexed by a sum of luma and chroma that may leave the visible range, so they
 * extend to both sides of it. The dither table applies such a gamma curve first and then looks for
 * four colour indices that together come close to each colour.
 */
#include "codecs/yuv/tables.h"

#include <cmath>

#include "drawing/colors/colors.h"

namespace lumenfold::yuv {
namespace {

// Sums are on a doubled scale, so white is twice 255.
constexpr int whiteSum = 510;

/// Truncates, but not a whole number that has come out a hair too small.
std::uint8_t truncated(double level) {
  return static_cast<std::uint8_t>(std::clamp(level + 1e-9, 0.0, 255.0));
}

// Entry 0 stands for the sum -gammaOrigin. Sums below 0 count as black and those from 510 on as
// white, which spares the users a clamp. With gamma 1, sum 255 gives half of 255, truncated to
// 127.
template <typename Level>
Table tableOfSums(double gamma, Level level) {
  Table table(3 * gammaOrigin);
  for (int sum = -gammaOrigin; sum < 2 * gammaOrigin; ++sum) {
    const double share = sum < 0 ? 0 : sum >= whiteSum ? 1 : std::pow(sum / 510.0, gamma);
    table[static_cast<std::size_t>(sum + gammaOrigin)] = truncated(level(share));
  }
  return table;
}

using Color = std::array<int, 3>;
using Group = std::array<std::uint8_t, 4>;

/// Each index makes up for the error of the one before.
Group diffused(const Color& wanted, const InverseColorTable& inverse,
               std::span<const ColorEntry> colors) {
  Group indices;
  Color target = wanted;
  for (std::uint8_t& index : indices) {
    index =
        inverse.cells[cellOf(colorOfBytes(target[0], target[1], target[2]), inverse.resolution)];
    // An index beyond the colour list counts as black, so the list isn't read past its end.
    const RGBTriple got = index < colors.size() ? colors[index].color : RGBTriple{};
    const Color shown{got.red >> 8, got.green >> 8, got.blue >> 8};
    // If 100 is wanted and 90 is shown, the next target is 110; if that shows 120, the one after
    // is 90.
    for (std::size_t n = 0; n < 3; ++n)
      target[n] = std::clamp(wanted[n] + target[n] - shown[n], 0, 255);
  }
  return indices;
}

/// So that equal indices don't stand side by side.
Group spread(const Group& indices) {
  // Each result has the same four indices in another order, so the group's mean colour doesn't
  // change.
  const auto [a, b, c, d] = indices;
  if (b == a) return {b, c, d, a};
  if (c == a || d == b) return {c, d, b, a};
  if (d == c) return {c, b, a, d};
  return {d, c, b, a};
}

}  // namespace

Table gammaTable(double gamma) {
  return tableOfSums(gamma, [](double share) { return 255 * share; });
}

Table invertedGammaTable(double gamma) {
  return tableOfSums(gamma, [](double share) { return 255 - 255 * share; });
}

// Indexed by luma alone, without room for sums, because YuvLineDither8 adds the chroma after the
// gamma.
std::array<std::uint8_t, 256> lineGammaTable(double gamma) {
  std::array<std::uint8_t, 256> table;
  for (std::size_t i = 0; i < table.size(); ++i)
    table[i] = truncated(255 * std::pow(static_cast<double>(i) / 255, gamma));
  return table;
}

Table BuildYuvDitherTable(double gamma, const InverseColorTable& inverse,
                          std::span<const ColorEntry> colors) {
  const Table curve = gammaTable(gamma);
  const std::uint8_t* level = curve.data() + gammaOrigin;
  Table table;
  table.reserve(1 << 16);
  // U is taken in the middle of its cell, V at the beginning.
  for (int u = 4; u < 256; u += 8) {
    const auto blue = yccOffsets.ofU(2 * static_cast<std::int8_t>(u));
    for (int v = 0; v < 256; v += 8) {
      const auto red = yccOffsets.ofV(2 * static_cast<std::int8_t>(v));
      for (int sum = 16; sum < 512; sum += 32) {
        const Color wanted{level[sum + red.own], level[sum + blue.green + red.green],
                           level[sum + blue.own]};
        const Group group = spread(diffused(wanted, inverse, colors));
        table.insert(table.end(), group.begin(), group.end());
      }
    }
  }
  return table;
}

// Prefers the slot that has this key, then an empty one, then one whose table nobody but the cache
// holds. A table that a waiting frame still uses is not replaced; if that is true of all slots,
// the result is null.
YuvTableCache::Slot* YuvTableCache::slotFor(const TableKey& key) {
  const auto first = [&](auto fits) {
    const auto found = std::find_if(slots_.begin(), slots_.end(), fits);
    return found != slots_.end() ? &*found : nullptr;
  };
  if (Slot* own = first([&](const Slot& slot) { return slot.table && slot.key == key; }))
    return own;
  if (Slot* empty = first([](const Slot& slot) { return !slot.table; })) return empty;
  return first([](const Slot& slot) { return slot.table.use_count() == 1; });
}

}  // namespace lumenfold::yuv
