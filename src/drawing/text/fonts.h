// The fonts that a port can choose: their numbers and names, and the native fonts made of a port's
// settings.
#pragma once

#include <lumenfold/platform/fonts.h>
#include <lumenfold/ports.h>

#include <span>
#include <string>
#include <string_view>

namespace lumenfold {

struct FontEntry {
  std::int16_t number;      // negative: text in it has 16-bit characters
  std::string toolboxName;  // empty for fonts that only the system knows
  std::string nativeName;
};

/// The system font, the application font, then every native family.
std::span<const FontEntry> fontList();

void buildFontList();
void freeFontList();

/// By native or toolbox name, ignoring case. The system font's number, 0, when there is none.
std::int16_t findFontNumber(std::string_view name);

/// Adds each native name as a length byte and the text, in the order of the list.
ErrorCode appendNativeFontNames(Handle to);

/// The caller deletes it. The system font when it can't be made.
platform::HFONT buildNativeFont(const DrawingPort& port);

inline bool has16BitText(const DrawingPort& port) {
  return static_cast<std::int16_t>(port.font) < 0;
}

}  // namespace lumenfold
