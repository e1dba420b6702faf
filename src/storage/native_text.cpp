/*
 * Converts text between the stored and the native character set, byte by byte through a table and
 * its inverse. Codes below 0x80 are the same in both. Whole text going to native has its
 * typographic marks replaced by plain characters first, so that way can't be undone by converting
 * back; single characters use the table alone and can.
 */
#include "storage/native_text.h"

#include <algorithm>
#include <array>
#include <cstdint>

namespace lumenfold {
namespace {

constexpr std::uint8_t trademark = 0xAA, ellipsis = 0xC9;
constexpr std::uint8_t leftQuote = 0xD2, rightQuote = 0xD3, apostrophe = 0xD5;

/// The native codes of the stored codes from 0x80 on. The five above have none that they are shown
/// with; the codes here are what native text uses for them.
constexpr std::uint8_t nativeCodes[128] = {
    0xC4, 0xC5, 0xC7, 0xC9, 0xD1, 0xD6, 0xDC, 0xE1, 0xE0, 0xE2, 0xE4, 0xE3, 0xE5, 0xE7, 0xE9, 0xE8,
    0xEA, 0xEB, 0xED, 0xEC, 0xEE, 0xEF, 0xF1, 0xF3, 0xF2, 0xF4, 0xF6, 0xF5, 0xFA, 0xF9, 0xFB, 0xFC,
    0x86, 0xB0, 0xA2, 0xA3, 0xA7, 0x95, 0xB6, 0xDF, 0xAE, 0xA9, 0x99, 0xB4, 0xA8, 0x8D, 0xC6, 0xD8,
    0x90, 0xB1, 0x8F, 0x8E, 0xA5, 0xB5, 0xF0, 0xDD, 0xDE, 0xFE, 0x8A, 0xAA, 0xBA, 0xFD, 0xE6, 0xF8,
    0xBF, 0xA1, 0xAC, 0xAF, 0x83, 0xBC, 0xD0, 0xAB, 0xBB, 0x85, 0xA0, 0xC0, 0xC3, 0xD5, 0x8C, 0x9C,
    0xAD, 0x97, 0x93, 0x94, 0x91, 0x92, 0xF7, 0xD7, 0xFF, 0x9F, 0x9E, 0xA4, 0x8B, 0x9B, 0x80, 0x81,
    0x87, 0xB7, 0x82, 0x84, 0x89, 0xC2, 0xCA, 0xC1, 0xCB, 0xC8, 0xCD, 0xCE, 0xCF, 0xCC, 0xD3, 0xD4,
    0x9D, 0xD2, 0xDA, 0xDB, 0xD9, 0xA6, 0x88, 0x98, 0x96, 0x9A, 0xB2, 0xBE, 0xB8, 0xBD, 0xB3, 0xB9,
};

// The inverse table, made at compile time. 128 codes go into 128 places, so a duplicate leaves
// some place at 0, which no stored code here is; the throw then stops compilation. The first
// entry, 0xC4, puts 0x80 at index 0x44.
constexpr auto storedCodes = [] {
  std::array<std::uint8_t, 128> codes{};
  for (unsigned i = 0; i < 128; ++i)
    codes[nativeCodes[i] - 0x80u] = static_cast<std::uint8_t>(0x80 + i);
  for (const std::uint8_t code : codes)
    if (code == 0) throw "two stored codes have one native code";
  return codes;
}();

}  // namespace

char toNativeCharacter(char stored) {
  // Unsigned, because a signed char from 0x80 on would be negative and give a wrong index.
  const auto code = static_cast<std::uint8_t>(stored);
  return code < 0x80 ? stored : static_cast<char>(nativeCodes[code - 0x80]);
}

char toStoredCharacter(char native) {
  const auto code = static_cast<std::uint8_t>(native);
  return code < 0x80 ? native : static_cast<char>(storedCodes[code - 0x80]);
}

std::string toNativeText(std::string_view stored, std::size_t room) {
  std::string native;
  native.reserve(stored.size());
  // How far the text may grow. With 10 bytes and room for 11 this is 1, so an ellipsis becomes two
  // dots; when the room is no larger than the text, it becomes one. Earlier ellipses use up the
  // growth first.
  std::size_t spare = room > stored.size() ? room - stored.size() : 0;
  for (const char c : stored) {
    switch (static_cast<std::uint8_t>(c)) {
      case ellipsis:
        native += '.';
        for (int more = 2; more > 0 && spare > 0; --more, --spare) native += '.';
        break;
      // Dropped without a substitute; the byte saved is not added to the spare ones.
      case trademark:
        break;
      case leftQuote:
      case rightQuote:
        native += '"';
        break;
      case apostrophe:
        native += '\'';
        break;
      default:
        native += toNativeCharacter(c);
    }
  }
  return native;
}

// Keeps the length, one byte for one. Three dots stay three dots and don't become an ellipsis
// again.
std::string toStoredText(std::string_view native) {
  std::string stored(native);
  std::ranges::transform(stored, stored.begin(), toStoredCharacter);
  return stored;
}

std::string literalLabel(std::string_view native) {
  std::string label;
  // Doubling makes the mark literal: "A & B" becomes "A && B".
  for (const char c : native) label.append(c == '&' ? 2 : 1, c);
  return label;
}

}  // namespace lumenfold
