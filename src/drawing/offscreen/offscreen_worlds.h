// Making offscreen worlds, for the operations that make, update and dispose of them.
#pragma once

#include <lumenfold/offscreen.h>

namespace lumenfold {

struct WorldRequest {
  FourCharacterCode format;  // 0: that of the deepest screen under the bounds
  Rectangle bounds;
  ColorLookupTable** colors;  // null: the standard ones
  GraphicsDevice** device;    // stands for the current one when the flags say so
  std::uint32_t flags;
  void* pixels;           // the caller's, or null
  std::int64_t rowBytes;  // 0: as few as whole 32-bit words allow
  void* nativeBitmap;
  void* nativeContext;
};

/// The world, or the error with nothing left behind.
ErrorCode makeWorld(const WorldRequest& request, DrawingPort** out);
void disposeWorld(DrawingPort* world);

/// How far right of a screen's left edge a place begins.
std::int16_t alignmentOn(GraphicsDevice** screen, const Rectangle& place);

/// The seed of the table that a world of this format has when it is given none.
std::uint32_t standardColorSeed(FourCharacterCode format);

/// A world's colours for the format: a copy of the given ones, or the standard ones.
ColorLookupTable** worldColors(FourCharacterCode format, ColorLookupTable** given,
                               GraphicsDevice** reference);
/// Copied from a screen that has the same colours, or built. False without memory.
bool fillInverseTable(InverseColorTable** inverse, ColorLookupTable** colors, int resolution);

}  // namespace lumenfold
