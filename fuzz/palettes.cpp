// Palettes come with clients' files. One that is read has as many entries as it says, and goes
// through all that palettes go through.

#include "drawing/colors/palettes.h"

#include <lumenfold/lumenfold.h>

#include <cstdlib>

using namespace lumenfold;

static void check(ColorPalette** palette) {
  if (std::ssize(entriesOf(palette)) != (*palette)->entryCount) std::abort();
}

static void use(ColorPalette** palette) {
  const std::int16_t count = (*palette)->entryCount;
  SetPortPalette(GetCurrentPort(nullptr), palette, 1);
  for (std::int16_t i = -1; i <= std::min<int>(count, 40); ++i) SetForegroundPaletteEntry(i);
  ColorLookupTable** colors = GetColorTableResource(4);
  PaletteToColorTable(palette, colors);
  AnimatePaletteEntries(GetCurrentPort(nullptr), colors, 1, 0, count);
  CopyPaletteEntries(palette, palette, 0, 1, count);
  check(palette);
  ColorTableToPalette(colors, palette, paletteUsage::animated, 0);
  ResizeColorPalette(palette, count / 2);
  check(palette);
  DisposeColorTable(colors);
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const std::int16_t started = LibraryInitialize(startWithoutSound);
  if (started < 0) std::abort();
  if (ColorPalette** palette = readPalette({data, size})) {
    check(palette);
    use(palette);
    FreeColorPalette(palette);
  }
  return 0;
}
