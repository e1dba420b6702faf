// The colours of a transfer: what mode and port ask for, and what indices become elsewhere.
#pragma once

#include "blit/engine_context.h"
#include "blit/pixels/pixel_values.h"

namespace lumenfold {

/// Prepares the context's mode for the destination and fills its colours from port and device.
void prepareTransferModeAndColors(EngineContext& context);

constexpr std::int32_t withoutDither(std::int32_t mode) { return mode & ~ditherCopy; }

/// Bits of a mode that drawing ignores.
inline constexpr std::int32_t privateModeBits = 0x300;
/// What one-bit pixels and pictures of version 1 have in the place of an arithmetic mode.
template <typename Mode>
constexpr Mode booleanMode(Mode mode) {
  constexpr Mode substitutes[8] = {sourceCopy, sourceClear, sourceXor, sourceOr,
                                   sourceOr,   sourceClear, sourceXor, sourceOr};
  return mode & blendMode ? substitutes[mode & 7] : mode;
}
/// With the arithmetic bit up to 63, otherwise up to 15; dithering doesn't count.
constexpr bool isValidTransferMode(std::int32_t mode) {
  const auto base = static_cast<std::uint32_t>(withoutDither(mode));
  return base <= (base & blendMode ? 63u : 15u);
}

/// A colour for each index of a map of up to 8 bits. Those that its table leaves out get a ramp of
/// greys, white first.
struct IndexColors {
  std::array<ColorEntry, 256> entries;
  bool namePaletteEntries;
};
IndexColors colorsOfIndices(const PixelMapDescriptor& map);
/// Whether an index of one map shows the same in another of its depth.
bool haveSameColors(const PixelMapDescriptor& a, const PixelMapDescriptor& b);

/// The same as x-5-5-5 or x-8-8-8.
IndexTable packedColorsOfIndices(const PixelMapDescriptor& map, int colorBits);

/// Black and white of a source turned into two other colours.
struct Colorizing {
  RGBTriple foreground, background;
};

/// The current device's pixel value for each index of a map; the destination is one of the device.
IndexTable matchIndices(const PixelMapDescriptor& map, int destinationDepthShift,
                        const Colorizing* colorize = nullptr);

/// Fills the context's translation table, which takes over what copying modes do to colours.
/// Clears translateColors when the table changes nothing.
void buildTransferTranslation(EngineContext& context);

/// The current device's inverse table for colours that become indices. Keep it locked.
ColorLookup inverseLookup(GraphicsDevice** device);

/// Whether clients match colours for a device.
bool hasColorSearch(GraphicsDevice** device);

/// The seed of a colour table; a missing one counts as black and white.
std::uint32_t seedOf(ColorLookupTable** table);
inline constexpr std::uint32_t blackAndWhiteSeed = 1;

}  // namespace lumenfold
