// Ticks, delays and dates.

#include <lumenfold/os_utilities.h>
#include <lumenfold/platform/clock.h>

#include <chrono>
#include <limits>

#include "frame/operations.h"
#include "frame/threads/library_lock.h"
#include "platform/system/locale.h"

namespace lumenfold {
namespace {

std::uint32_t getTickCount60() {
  // 6 over 100 is 60 ticks per 1000 milliseconds, in whole numbers. The count is cut to 32 bits
  // and wraps.
  return static_cast<std::uint32_t>(platform::clockMilliseconds() * 6 / 100);
}

std::uint32_t delayTicks(std::int32_t ticks, std::uint32_t* end) {
  const WaitScope waits;
  const std::uint32_t target = getTickCount60() + static_cast<std::uint32_t>(ticks);
  std::uint32_t now = getTickCount60();
  // The signed difference stays right when the count wraps: with the target at 5 and now at
  // 0xFFFFFFFB, 10 ticks are left. Zero or negative delays end at once.
  while (static_cast<std::int32_t>(target - now) > 0) {
    // Slightly less than a tick, which lasts about 16.7 milliseconds.
    platform::sleepOnClock(16);
    now = getTickCount60();
  }
  if (end) *end = now;
  return now;
}

// The clock counts milliseconds, so the result moves in steps of 1000.
std::uint32_t getMicrosecondCount64(Wide64* out) {
  *out = toWide(static_cast<std::int64_t>(platform::clockMilliseconds()) * 1000);
  return out->low;
}

// Both directions are plain calendar arithmetic: the seconds count local time already.

using namespace std::chrono;
constexpr sys_seconds epoch = sys_days{year{1904} / January / 1};
// This lies 2082844800 seconds after the epoch; earlier moments aren't represented.
constexpr sys_seconds firstMoment = sys_days{year{1970} / January / 1};

void secondsToDate(std::uint32_t count, CalendarDate* date) {
  if (!date) return;
  // Smaller counts are raised to the first moment, so 0 gives the 1st of January 1970, a Thursday,
  // with 4 as its day of the week (Sunday is 0).
  const sys_seconds moment = std::max(epoch + seconds{count}, firstMoment);
  const sys_days day = floor<days>(moment);
  const year_month_day ymd{day};
  const hh_mm_ss time{moment - day};
  *date = {.year = static_cast<std::int16_t>(int{ymd.year()}),
           .month = static_cast<std::int16_t>(unsigned{ymd.month()}),
           .day = static_cast<std::int16_t>(unsigned{ymd.day()}),
           .hour = static_cast<std::int16_t>(time.hours().count()),
           .minute = static_cast<std::int16_t>(time.minutes().count()),
           .second = static_cast<std::int16_t>(time.seconds().count()),
           .dayOfWeek = static_cast<std::int16_t>(weekday{day}.c_encoding())};
}

/// Fields beyond their range carry over: the 32nd of January is the 1st of February.
sys_seconds momentOf(const CalendarDate& date) {
  // Months are added to January, so month 13 of 2023 is January 2024. Days are added to the first
  // of the month, where 0 means the last day of the month before.
  const year_month first = year{date.year} / January + months{date.month - 1};
  return sys_days{first / 1} + days{date.day - 1} + hours{date.hour} + minutes{date.minute} +
         seconds{date.second};
}

// The day of the week is ignored. A date before 1970 or beyond 32 bits returns 0xFFFFFFFF but
// stores 0.
std::uint32_t dateToSeconds(const CalendarDate* date, std::uint32_t* result) {
  if (!date) return static_cast<std::uint32_t>(-1);
  const sys_seconds moment = momentOf(*date);
  const auto count = (moment - epoch).count();
  const bool possible = moment >= firstMoment && count <= std::numeric_limits<std::uint32_t>::max();
  if (result) *result = possible ? static_cast<std::uint32_t>(count) : 0;
  return static_cast<std::uint32_t>(possible ? count : -1);
}

void getLocalSecondsSince1904(std::uint32_t* out) {
  if (!out) return;
  platform::SYSTEMTIME now;
  platform::GetLocalTime(&now);
  // The system's fields are unsigned, and the braces below don't allow an implicit narrowing to
  // the signed ones.
  const auto field = [](std::uint16_t value) { return static_cast<std::int16_t>(value); };
  const sys_seconds moment =
      momentOf({field(now.wYear), field(now.wMonth), field(now.wDay), field(now.wHour),
                field(now.wMinute), field(now.wSecond), field(now.wDayOfWeek)});
  *out = static_cast<std::uint32_t>((moment - epoch).count());
}

constexpr Implementation operations[] = {
    implements<GetTickCount60, getTickCount60>(),
    implements<DelayTicks, delayTicks>(),
    implements<GetMicrosecondCount64, getMicrosecondCount64>(),
    implements<GetLocalSecondsSince1904, getLocalSecondsSince1904>(),
    implements<SecondsToDate, secondsToDate>(),
    implements<DateToSeconds, dateToSeconds>(),
};
const OperationList clockOperations{operations};

}  // namespace
}  // namespace lumenfold
