// Dates, times and letters, in English whatever locale the client has set.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <string_view>

namespace lumenfold::platform {

struct SYSTEMTIME {
  std::uint16_t wYear, wMonth, wDayOfWeek, wDay, wHour, wMinute, wSecond, wMilliseconds;
};

/// The present moment in local time.
void GetLocalTime(SYSTEMTIME* out);

/// The long form, "Saturday, January 1, 2000".
std::string GetDateFormatA(const SYSTEMTIME& date);
/// "1:02:03 PM".
std::string GetTimeFormatA(const SYSTEMTIME& time);

/// Whether texts are the same but for the case of English letters.
constexpr bool equalsIgnoringCase(std::string_view a, std::string_view b) {
  const auto folded = [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 0x20) : c; };
  return std::ranges::equal(a, b, {}, folded, folded);
}

/// Lower case in place, by code page 1252.
void CharLowerBuffA(char* text, std::int32_t length);

}  // namespace lumenfold::platform
