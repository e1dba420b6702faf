/*
 * Splits the local time into SYSTEMTIME fields and turns such fields into English text, through a
 * "C" locale of its own, so that the client's setlocale changes nothing. Lower case goes by fixed
 * byte ranges and asks no locale.
 */
#include "platform/system/locale.h"

#include <time.h>

#include <chrono>

namespace lumenfold::platform {
namespace {

std::uint16_t word(int field) { return static_cast<std::uint16_t>(field); }

std::string format(const char* form, const SYSTEMTIME& moment) {
  std::tm fields{};
  // tm counts years from 1900 and months from 0: January 2000 becomes 100 and 0.
  fields.tm_year = moment.wYear - 1900;
  fields.tm_mon = moment.wMonth - 1;
  fields.tm_mday = moment.wDay;
  fields.tm_wday = moment.wDayOfWeek;
  fields.tm_hour = moment.wHour;
  fields.tm_min = moment.wMinute;
  fields.tm_sec = moment.wSecond;
  static const locale_t english = newlocale(LC_ALL_MASK, "C", nullptr);
  char text[128];
  return {text, strftime_l(text, sizeof text, form, &fields, english)};
}

unsigned char lower(unsigned char c) {
  // 0xD7 is the multiplication sign in code page 1252, not a letter, so it stays.
  if ((c >= 'A' && c <= 'Z') || (c >= 0xC0 && c <= 0xDE && c != 0xD7)) return c + 0x20;
  if (c == 0x8A || c == 0x8C || c == 0x8E) return c + 0x10;
  return c == 0x9F ? 0xFF : c;
}

}  // namespace

void GetLocalTime(SYSTEMTIME* out) {
  using namespace std::chrono;
  // Seconds and milliseconds must come from one reading; a second could fall into the next second.
  const auto now = system_clock::now();
  const std::time_t seconds = system_clock::to_time_t(floor<std::chrono::seconds>(now));
  const auto rest = now - floor<std::chrono::seconds>(now);
  std::tm local;
  localtime_r(&seconds, &local);
  *out = {word(local.tm_year + 1900),
          word(local.tm_mon + 1),
          word(local.tm_wday),
          word(local.tm_mday),
          word(local.tm_hour),
          word(local.tm_min),
          word(local.tm_sec),
          word(static_cast<int>(duration_cast<milliseconds>(rest).count()))};
}

std::string GetDateFormatA(const SYSTEMTIME& date) {
  // %d would pad the day: "January 01".
  return format("%A, %B ", date) + std::to_string(date.wDay) + ", " + std::to_string(date.wYear);
}

std::string GetTimeFormatA(const SYSTEMTIME& time) {
  // Hours 0 and 12 both leave 0, shown as 12; 13 gives 1.
  const int hour = time.wHour % 12;
  return std::to_string(hour ? hour : 12) + format(":%M:%S %p", time);
}

void CharLowerBuffA(char* text, std::int32_t length) {
  for (std::int32_t i = 0; i < length; ++i)
    text[i] = static_cast<char>(lower(static_cast<unsigned char>(text[i])));
}

}  // namespace lumenfold::platform
