// What the drawing layer's own folders need of palettes beyond the public operations.
#pragma once

#include <lumenfold/palettes.h>

#include <optional>
#include <span>

namespace lumenfold {

void startPalettes();
void stopPalettes();

/// The contents of a 'pltt' resource as a palette. Null, with the result set, when they are
/// damaged.
ColorPalette** readPalette(std::span<const std::uint8_t> resource);

constexpr std::int32_t paletteSize(int entries) {
  return static_cast<std::int32_t>(sizeof(ColorPalette) + entries * sizeof(PaletteEntry));
}

/// The entries that the palette says it has and that lie in its handle.
std::span<PaletteEntry> entriesOf(ColorPalette** palette);

/// The palette of a port, or the application's; the second one also looks for the library's own.
ColorPalette** paletteOf(const DrawingPort& port);
ColorPalette** anyPaletteOf(const DrawingPort& port);

/// What stands for an entry of the port's palette on the current device.
std::optional<std::uint32_t> pixelValueOfEntry(const DrawingPort& port, int index);

/// Whether a device shows a table's colours well enough: none is further off than the maximum, and
/// on average they are within the mean. Entries marked as fixed don't count. Null: the current
/// device.
bool colorTableFitsDevice(GraphicsDevice** device, ColorLookupTable** table, int maximum, int mean);
inline constexpr std::uint16_t fixedTableEntry = 4;  // in an entry's value

}  // namespace lumenfold
