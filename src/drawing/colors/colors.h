// Colour matching and colour tables, as the drawing layer's own folders use them.
#pragma once

#include <lumenfold/colors.h>
#include <lumenfold/ports.h>

#include <span>

namespace lumenfold {

/// The current device's pixel value for a colour: a client's search procedure, the packed colour,
/// or the nearest entry of the device's table.
std::uint32_t colorToPixelValue(const RGBTriple& color);
RGBTriple pixelValueToColor(std::uint32_t value);

constexpr RGBTriple colorOfBytes(int red, int green, int blue) {
  const auto widen = [](int c) { return static_cast<std::uint16_t>((c & 0xFF) * 0x0101); };
  return {widen(red), widen(green), widen(blue)};
}
/// Of a platform's COLORREF, which has red in its lowest byte.
constexpr RGBTriple colorOfNative(std::uint32_t color) {
  const auto bits = static_cast<int>(color);
  return colorOfBytes(bits, bits >> 8, bits >> 16);
}

/// The colour packed for direct pixels of that size, in the engine's order.
constexpr std::uint32_t packColor(const RGBTriple& c, int pixelSize) {
  return pixelSize >= 24 ? (c.red >> 8) << 16 | (c.green & 0xFF00) | c.blue >> 8
                         : (c.red >> 11) << 10 | (c.green >> 11) << 5 | c.blue >> 11;
}
constexpr RGBTriple unpackColor(std::uint32_t value, int pixelSize) {
  const auto bits = static_cast<int>(value & 0xFFFFFF);
  if (pixelSize >= 24) return colorOfBytes(bits >> 16, bits >> 8, bits);
  const auto widen = [value](int shift) {
    const std::uint32_t x = value >> shift & 0x1F;
    return static_cast<std::uint16_t>(x << 11 | x << 6 | x << 1 | x >> 4);
  };
  return {widen(10), widen(5), widen(0)};
}

RGBTriple colorOfConstant(std::uint32_t constant);

/// Where a port keeps one of its two colours, and the palette entry that it comes from when the
/// extras have the flag.
struct PortColor {
  RGBTriple DrawingPort::*color;
  std::uint32_t DrawingPort::*value;
  std::uint16_t ColorPortExtras::*entry;
  std::uint16_t fromPalette;
};
inline constexpr PortColor foregroundOfPort{
    &DrawingPort::foregroundColor, &DrawingPort::foregroundValue, &ColorPortExtras::foregroundEntry,
    foregroundFromPalette};
inline constexpr PortColor backgroundOfPort{
    &DrawingPort::backgroundColor, &DrawingPort::backgroundValue, &ColorPortExtras::backgroundEntry,
    backgroundFromPalette};

/// Works out the port's two pixel values anew, for the current device.
void refreshPortColors(DrawingPort& port);

/// The port, which must be the current one, draws black on white while it lives: copies keep their
/// colours. Its own return at the end, also those from a palette.
class BlackOnWhiteScope {
 public:
  explicit BlackOnWhiteScope(DrawingPort& port);
  ~BlackOnWhiteScope();
  BlackOnWhiteScope(const BlackOnWhiteScope&) = delete;

 private:
  DrawingPort& port_;
  RGBTriple foreground_, background_;
  std::uint32_t foregroundValue_, backgroundValue_;
  std::uint16_t extrasFlags_;
};

/// Never the same twice; above the seeds that name standard tables.
std::uint32_t newColorSeed();

constexpr std::int32_t colorTableSize(int entries) {
  return static_cast<std::int32_t>(sizeof(ColorLookupTable) + entries * sizeof(ColorEntry));
}
/// All black, or null with the memory error as the result.
ColorLookupTable** newColorTable(int entries);

/// The entries that the table says it has and that lie in its handle.
std::span<ColorEntry> entriesOf(ColorLookupTable** table);
/// Whether an image's colours belong to the pixel values in their order, not to those they name.
bool isOrderedByPlace(const ColorLookupTable& table, std::span<const ColorEntry> entries);

/// Flags in the value words of a device's own table, beside the client's id in the high byte.
inline constexpr std::uint16_t protectedEntry = 0x80, reservedEntry = 0x40;

inline constexpr std::uint16_t greyInverseTable = 0x8000;

constexpr std::size_t inverseTableCells(int resolution) { return std::size_t{1} << 3 * resolution; }
constexpr std::int32_t inverseTableSize(int resolution) {
  return static_cast<std::int32_t>(offsetof(InverseColorTable, cells) +
                                   inverseTableCells(resolution) + sizeof(InverseTableTail));
}
inline InverseTableTail& tailOf(InverseColorTable& table) {
  return *reinterpret_cast<InverseTableTail*>(table.cells + inverseTableCells(table.resolution));
}
inline std::size_t cellOf(const RGBTriple& c, int resolution) {
  const int cut = 16 - resolution;
  return static_cast<std::size_t>(c.red >> cut) << 2 * resolution |
         static_cast<std::size_t>(c.green >> cut) << resolution | c.blue >> cut;
}

/// One that is still to be built, or null.
InverseColorTable** newInverseTable();

/// Results as of BuildInverseTable.
ErrorCode buildInverseTable(ColorLookupTable** colors, InverseColorTable** inverse, int resolution);

}  // namespace lumenfold
