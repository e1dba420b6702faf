// The tables of the block decoder. It adds two samples for each pixel, so these are indexed by
// sums: 0 to 510 of luma, -256 to 254 of chroma.
#pragma once

#include <lumenfold/colors.h>

#include <array>
#include <memory>
#include <span>
#include <vector>

namespace lumenfold::yuv {

/// What a chroma sum adds to the luma sum of each channel.
struct YuvYccOffsets {
  struct Pair {
    std::int16_t own, green;  // U's own channel is blue, V's red
  };
  std::array<Pair, 512> u, v;

  constexpr Pair ofU(int sum) const { return u.data()[sum + 256]; }
  constexpr Pair ofV(int sum) const { return v.data()[sum + 256]; }
};

inline constexpr YuvYccOffsets yccOffsets = [] {
  YuvYccOffsets offsets{};
  for (std::size_t i = 0; i < 512; ++i) {
    const auto times = [&](double factor) {
      return static_cast<std::int16_t>(factor * (static_cast<double>(i) - 256));
    };
    offsets.u[i] = {times(1.772), times(-0.34414)};
    offsets.v[i] = {times(1.402), times(-0.71414)};
  }
  return offsets;
}();

using Table = std::vector<std::uint8_t>;

/// A gamma table gives the level for any sum from -512 to 1023; this is where that of 0 stands.
inline constexpr int gammaOrigin = 512;
Table gammaTable(double gamma);
/// The same for greys, whose index 0 is white.
Table invertedGammaTable(double gamma);
/// For single samples.
std::array<std::uint8_t, 256> lineGammaTable(double gamma);

/// Four indices that together come near a colour, for 32 cells of each chroma and 16 of luma.
Table BuildYuvDitherTable(double gamma, const InverseColorTable& inverse,
                          std::span<const ColorEntry> colors);
constexpr int ditherGroupOf(int lumaSum, int uSum, int vSum) {
  return (uSum >> 4 & 31) << 11 | (vSum >> 4 & 31) << 6 | std::clamp(lumaSum, 0, 511) >> 5 << 2;
}

enum class TableKind { gamma, invertedGamma, dither };

struct TableKey {
  TableKind kind;
  std::int32_t gamma = 0;  // times 256
  std::uint32_t colorSeed = 0;
  friend bool operator==(const TableKey&, const TableKey&) = default;
};

/// Lets the instances of a component share tables. One that nobody holds stays until its slot is
/// needed.
class YuvTableCache {
 public:
  using Held = std::shared_ptr<const Table>;

  /// Null when all slots are held, or when `build` answers an empty table.
  template <typename Build>
  Held acquire(const TableKey& key, Build build) {
    Slot* slot = slotFor(key);
    if (!slot) return nullptr;
    if (slot->table && slot->key == key) return slot->table;
    Table table = build();
    *slot = {key, table.empty() ? nullptr : std::make_shared<Table>(std::move(table))};
    return slot->table;
  }

 private:
  struct Slot {
    TableKey key;
    Held table;
  };
  Slot* slotFor(const TableKey& key);

  std::array<Slot, 22> slots_{};  // so many gammas may be in use at a time
};

}  // namespace lumenfold::yuv
