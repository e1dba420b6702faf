/*
 * Converts between single-byte texts and Unicode with one table, read directly to decode and
 * searched to encode, so that both directions agree. Host names are read as UTF-8 first and fall
 * back to the table.
 */
#include "platform/system/code_page.h"

#include <filesystem>

namespace lumenfold::platform {

std::u32string charactersOf(const char* text, std::int32_t count) {
  static constexpr char16_t special[32] = {
      // codes 0x80 to 0x9F
      0x20AC, 0x81,   0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160,
      0x2039, 0x0152, 0x8D,   0x017D, 0x8F,   0x90,   0x2018, 0x2019, 0x201C, 0x201D, 0x2022,
      0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x9D,   0x017E, 0x0178};
  std::u32string characters;
  for (std::int32_t i = 0; i < count; ++i) {
    const auto code = static_cast<std::uint8_t>(text[i]);
    // Outside 0x80 to 0x9F a code equals its Unicode value; 0x80 itself takes special[0], which is
    // 0x20AC.
    characters.push_back(code >= 0x80 && code < 0xA0 ? special[code - 0x80] : code);
  }
  return characters;
}

char inCodePage(char32_t character) {
  // The search starts at the space, so control characters below 0x20 yield 0 too.
  for (int code = ' '; code <= 0xFF; ++code)
    if (const char byte = static_cast<char>(code); charactersOf(&byte, 1)[0] == character)
      return byte;
  return 0;
}

std::u32string charactersOfHostName(const std::string& name) try {
  return std::filesystem::path(name).u32string();
} catch (const std::filesystem::filesystem_error&) {  // it isn't UTF-8
  return charactersOf(name.data(), static_cast<std::int32_t>(name.size()));
}

std::string textOfHostName(const std::string& name) {
  std::string text;
  for (const char32_t each : charactersOfHostName(name)) {
    const char code = inCodePage(each);
    text += code ? code : '?';
  }
  return text;
}

}  // namespace lumenfold::platform
