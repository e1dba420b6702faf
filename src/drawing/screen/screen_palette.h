// The hardware palette of an 8-bit screen, and the colour tables that describe it.
#pragma once

#include <lumenfold/colors.h>

namespace lumenfold {

/// Makes a table say what the hardware shows; unchanged on screens without a palette.
void takeSystemPalette(ColorLookupTable** table);

/// Where in a table the i-th of some entries belongs: they begin at the first place, or when that
/// is -1, each one's value names its place.
constexpr int placeOfEntry(std::int16_t first, int i, const ColorEntry& entry) {
  return first >= 0 ? first + i : entry.value & 0xFF;
}

/// Brings entries of the main screen's table into the hardware, and writes back what became of
/// them.
void showScreenColors(std::int16_t first, std::int16_t last, ColorEntry* entries);

}  // namespace lumenfold
