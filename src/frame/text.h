// Letters and strings as the toolbox compares them: byte by byte, A to Z alone having two forms.
#pragma once

#include <lumenfold/types.h>

#include <algorithm>
#include <string_view>

namespace lumenfold {

constexpr char upperCase(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c; }
constexpr char lowerCase(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; }

constexpr bool equalsIgnoringCase(std::string_view a, std::string_view b) {
  return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                    [](char x, char y) { return upperCase(x) == upperCase(y); });
}

/// The text of a counted string.
inline std::string_view textOf(ConstCountedText text) {
  return {reinterpret_cast<const char*>(text + 1), text[0]};
}

/// Fills a counted string, which has room for 256 bytes; what is longer is cut.
inline void storeCounted(CountedText to, std::string_view text) {
  const std::size_t length = std::min<std::size_t>(text.size(), 255);
  std::copy_n(text.data(), length, to + 1);
  to[0] = static_cast<std::uint8_t>(length);
}

}  // namespace lumenfold
