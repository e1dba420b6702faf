// Strings, numbers, dates and comparisons. Texts cut to a width are in text_widths.cpp.

#include "frame/text.h"

#include <lumenfold/memory.h>
#include <lumenfold/os_utilities.h>
#include <lumenfold/resources.h>
#include <lumenfold/text_utilities.h>

#include <charconv>
#include <cmath>
#include <limits>
#include <string>

#include "frame/math/wide_math.h"
#include "frame/operations.h"
#include "platform/system/locale.h"

namespace lumenfold {
namespace {

// ---- Conversions

constexpr std::uint8_t literalMarker = 'p';

CountedText cToCountedStringInPlace(void* buffer) {
  auto* text = static_cast<CountedText>(buffer);
  const std::size_t length = std::strlen(static_cast<const char*>(buffer));
  std::memmove(text + 1, text, length);
  text[0] = static_cast<std::uint8_t>(length);
  return text;
}

void countedToCStringInPlace(void* buffer) {
  auto* text = static_cast<CountedText>(buffer);
  const std::size_t length = text[0];
  std::memmove(text, text + 1, length);
  text[length] = 0;
}

void cToCountedStringCopy(CountedText to, const char* source) { storeCounted(to, source); }

std::int32_t countedToCStringCopy(char* to, ConstCountedText source) {
  const std::string_view text = textOf(source);
  to[text.copy(to, text.size())] = 0;
  return 0;
}

CountedText fixCountedStringLiteral(CountedText text) {
  if (text) text[0] = static_cast<std::uint8_t>(textOfLiteral(text).size());
  return text;
}

Handle newStringHandle(ConstCountedText text) {
  Handle handle = nullptr;
  NewHandleFromBytes(text, &handle, text[0] + 1);
  return handle;
}

Handle getStringResource(std::int16_t id) { return LoadResourceById("STR "_4cc, id); }

// ---- Comparisons

std::string_view span(const void* text, std::int16_t length) {
  return {static_cast<const char*>(text), static_cast<std::size_t>(std::max<int>(length, 0))};
}

std::string_view untilZero(std::string_view text) { return text.substr(0, text.find('\0')); }

std::int16_t sign(int value) { return static_cast<std::int16_t>((value > 0) - (value < 0)); }

std::int16_t compareCountedStringsExact(ConstCountedText a, ConstCountedText b) {
  return sign(untilZero(textOf(a)).compare(untilZero(textOf(b))));
}

std::int16_t compareCountedStrings(ConstCountedText a, ConstCountedText b, bool exact) {
  if (exact) return compareCountedStringsExact(a, b);
  const auto lowered = [](ConstCountedText text) {
    std::string result(untilZero(textOf(text)));
    std::transform(result.begin(), result.end(), result.begin(), lowerCase);
    return result;
  };
  return sign(lowered(a).compare(lowered(b)));
}

/// 0 for equal, 1 for different. A zero byte in either text ends both.
std::int16_t compareIgnoringCase(std::string_view a, std::string_view b) {
  if (a.size() != b.size()) return 1;
  const std::size_t end = std::min(untilZero(a).size(), untilZero(b).size());
  return equalsIgnoringCase(a.substr(0, end), b.substr(0, end)) ? 0 : 1;
}

std::int16_t compareTextIgnoringCase(const void* a, const void* b, std::int16_t lengthOfA,
                                     std::int16_t lengthOfB) {
  return compareIgnoringCase(span(a, lengthOfA), span(b, lengthOfB));
}

std::int16_t compareCountedTextIgnoringCase(ConstCountedText a, ConstCountedText b) {
  return compareIgnoringCase(textOf(a), textOf(b));
}

std::int16_t compareTextPackedLengths(const void* a, const void* b, std::uint32_t lengths) {
  return compareTextIgnoringCase(a, b, static_cast<std::int16_t>(lengths >> 16),
                                 static_cast<std::int16_t>(lengths));
}

std::int16_t compareTextOrder(const void* a, const void* b, std::int16_t lengthOfA,
                              std::int16_t lengthOfB) {
  const std::string_view left = span(a, lengthOfA), right = span(b, lengthOfB);
  const std::size_t common = std::min(left.size(), right.size());
  for (std::size_t i = 0; i < common; ++i) {
    const auto x = static_cast<std::uint8_t>(upperCase(left[i]));
    const auto y = static_cast<std::uint8_t>(upperCase(right[i]));
    if (x != y) return x < y ? -1 : 1;
    if (x == 0) return 1;
  }
  return sign(lengthOfA - lengthOfB);
}

bool countedStringsEqual(ConstCountedText a, ConstCountedText b, bool caseSensitive, bool) {
  const std::string_view left = textOfLiteral(a), right = textOfLiteral(b);
  if (left.size() != right.size()) return false;
  const std::string_view x = untilZero(left), y = untilZero(right);
  return caseSensitive ? x == y : equalsIgnoringCase(x, y);
}

// ---- Numbers

void numberToString(std::int32_t number, CountedText out) {
  // The most negative number is written like the one after it, as its readers expect.
  number = std::max(number, -std::numeric_limits<std::int32_t>::max());
  auto* characters = reinterpret_cast<char*>(out + 1);
  out[0] = static_cast<std::uint8_t>(std::to_chars(characters, characters + 11, number).ptr -
                                     characters);
}

void stringToNumber(ConstCountedText text, std::int32_t* out) {
  if (!out) return;
  std::string_view rest = textOf(text);
  const bool negative = rest.starts_with('-');
  if (negative || rest.starts_with('+')) rest.remove_prefix(1);
  std::uint32_t value = 0;
  for (const char c : rest) {
    if (c < '0' || c > '9') break;
    value = value * 10 + static_cast<std::uint32_t>(c - '0');
  }
  *out = static_cast<std::int32_t>(negative ? 0 - value : value);
}

std::int32_t formatExtendedNumber(const Extended80* number, const void*, const void*,
                                  CountedText out) {
  constexpr double largest = std::numeric_limits<std::int32_t>::max();
  const double value = fromExtended80(*number);
  const double size = std::fmin(std::fabs(value), largest);
  const auto whole = static_cast<std::int32_t>(size);
  const int decimal = static_cast<int>((size - whole) * 10);
  std::string text = value < 0 && (whole || decimal) ? "-" : "";
  text += std::to_string(whole);
  if (decimal) (text += '.') += std::to_string(decimal);
  storeCounted(out, text);
  return 0;
}

// ---- Dates and times

template <std::string Format(const platform::SYSTEMTIME&)>
void formatMoment(std::uint32_t seconds, std::int16_t, CountedText buffer) {
  CalendarDate date{};
  SecondsToDate(seconds, &date);
  const auto word = [](std::int16_t field) { return static_cast<std::uint16_t>(field); };
  const std::string text =
      Format({word(date.year), word(date.month), word(date.dayOfWeek), word(date.day),
              word(date.hour), word(date.minute), word(date.second), 0});
  const std::size_t room = buffer[0];
  storeCounted(buffer, text.size() < room ? text : "");
}

// ---- Case

void lowercaseAsciiText(void* text, std::int16_t length, std::int16_t code) {
  if (code != 0 || length < 1) return;
  auto* characters = static_cast<char*>(text);
  std::transform(characters, characters + length, characters, lowerCase);
}

void lowercaseTextPlatform(void* text, std::int16_t length) {
  if (length > 0) platform::CharLowerBuffA(static_cast<char*>(text), length);
}

constexpr Implementation operations[] = {
    implements<CToCountedStringInPlace, cToCountedStringInPlace>(),
    implements<CountedToCStringInPlace, countedToCStringInPlace>(),
    implements<CToCountedStringCopy, cToCountedStringCopy>(),
    implements<CountedToCStringCopy, countedToCStringCopy>(),
    implements<FixCountedStringLiteral, fixCountedStringLiteral>(),
    implements<NewStringHandle, newStringHandle>(),
    implements<GetStringResource, getStringResource>(),
    implements<CompareCountedStringsExact, compareCountedStringsExact>(),
    implements<CompareCountedStrings, compareCountedStrings>(),
    implements<CompareCountedTextIgnoringCase, compareCountedTextIgnoringCase>(),
    implements<CompareTextIgnoringCase, compareTextIgnoringCase>(),
    implements<CompareTextPackedLengths, compareTextPackedLengths>(),
    implements<CompareTextOrder, compareTextOrder>(),
    implements<CountedStringsEqual, countedStringsEqual>(),
    implements<NumberToString, numberToString>(),
    implements<StringToNumber, stringToNumber>(),
    implements<FormatExtendedNumber, formatExtendedNumber>(),
    implements<FormatDateString, formatMoment<platform::GetDateFormatA>>(),
    implements<FormatTimeString, formatMoment<platform::GetTimeFormatA>>(),
    implements<LowercaseAsciiText, lowercaseAsciiText>(),
    implements<LowercaseTextPlatform, lowercaseTextPlatform>(),
};
const OperationList textOperations{operations};

}  // namespace

std::string_view textOfLiteral(ConstCountedText text) {
  if (!text) return "";
  if (text[0] != literalMarker) return textOf(text);
  // It may also be an ordinary text of as many characters: behind them is other memory.
  const auto* characters = reinterpret_cast<const char*>(text + 1);
  return {characters, strnlen(characters, literalMarker)};
}

}  // namespace lumenfold
