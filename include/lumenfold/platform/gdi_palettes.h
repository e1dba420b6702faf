// Logical palettes and the hardware palette of an 8-bit desktop.
#pragma once

#include <lumenfold/platform/gdi_types.h>

namespace lumenfold::platform {

inline constexpr std::uint8_t PC_RESERVED = 1;    // the entry shares its colour with nobody
inline constexpr std::uint8_t PC_EXPLICIT = 2;    // red and green hold an index of the hardware
inline constexpr std::uint8_t PC_NOCOLLAPSE = 4;  // takes a free place although the colour is there

struct PALETTEENTRY {
  std::uint8_t peRed, peGreen, peBlue, peFlags;
};

struct LOGPALETTE {
  std::uint16_t palVersion = 0x300;
  std::uint16_t palNumEntries = 0;
  PALETTEENTRY palPalEntry[256] = {};
};

HPALETTE CreatePalette(const LOGPALETTE* palette);

/// Answers the palette selected before.
HPALETTE SelectPalette(HDC context, HPALETTE palette, bool inBackground);

/// Brings the selected palette into the hardware palette of an 8-bit desktop, as far as places are
/// free: entries 10 to 245, each at its own index where that is free. In the foreground all of them
/// are free. Answers how many entries found another place than before.
std::uint32_t RealizePalette(HDC context);

/// Entries of the hardware palette; 0 on deeper desktops.
std::uint32_t GetSystemPaletteEntries(HDC context, std::uint32_t first, std::uint32_t count,
                                      PALETTEENTRY* entries);

}  // namespace lumenfold::platform
