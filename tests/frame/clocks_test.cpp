/*
 * Checks the library's time against a clock that the tests stop and move by hand, against the
 * system's clock, and against known dates. While a StoppedClock object lives, time moves just as
 * the test lets it, so exact tick counts can be expected. The tests of local time run on the real
 * clock instead and enclose the library's answer between two readings.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/clock.h>

#include <atomic>
#include <chrono>
#include <ctime>
#include <thread>

using namespace lumenfold;

TEST(Clocks, TicksGoOnWhereMillisecondsWrap) {
  const platform::StoppedClock clock;
  // 120 steps make 60 days, while a 32-bit count of milliseconds wraps after less than 50.
  for (int step = 0; step < 120; ++step) {  // half a day each
    const std::uint32_t before = GetTickCount60();
    platform::putClockForward(12 * 3600 * 1000);
    EXPECT_EQ(GetTickCount60() - before, 12 * 3600 * 60u);
  }
}

TEST(Clocks, DelaysLastTheirTicks) {
  const platform::StoppedClock clock;
  const std::uint32_t before = GetTickCount60();
  std::uint32_t end = 0;
  EXPECT_EQ(DelayTicks(0, &end), before);
  // A delay of zero or less returns at once with the present tick.
  EXPECT_EQ(DelayTicks(-5, &end), before);
  EXPECT_GE(DelayTicks(30, &end), before + 30);
  EXPECT_LE(end, before + 31);
  EXPECT_EQ(end, GetTickCount60());
}

TEST(Clocks, StopAlsoWhileAThreadGoesToRest) {
  using namespace platform;
  struct Worker {
    WakeEvent event;
    std::atomic<std::uint64_t> nextWork = WakeEvent::never;
    std::jthread thread{[this](const std::stop_token& end) {
      const ClockFollower follower(event);
      while (!end.stop_requested()) event.waitUntil(nextWork = clockMicroseconds() + 20);
    }};
  } workers[4];
  for (int beginning = 0; beginning < 5000; ++beginning) {
    const StoppedClock clock;
    letTimePass(0);
    // Each worker asks to be woken 20 microseconds ahead. Once the clock has stopped and they have
    // settled, none may still be waiting for a moment already reached.
    for (const Worker& each : workers) ASSERT_GT(each.nextWork, clockMicroseconds()) << beginning;
  }
}

TEST(Clocks, CountLocalSecondsAndMicroseconds) {
  const auto localNow = [] {
    // std::time would lag behind the library's clock by some milliseconds.
    using std::chrono::system_clock;
    const std::time_t now = system_clock::to_time_t(system_clock::now());
    // Adds the local offset and the seconds from 1904 to 1970.
    return now + localtime(&now)->tm_gmtoff + 2082844800;
  };
  const std::time_t before = localNow();
  std::uint32_t seconds;
  GetLocalSecondsSince1904(&seconds);
  EXPECT_GE(seconds, before);
  EXPECT_LE(seconds, localNow());
  Wide64 microseconds;
  EXPECT_EQ(GetMicrosecondCount64(&microseconds), microseconds.low);
  // The count moves in whole milliseconds.
  EXPECT_EQ(toInteger(microseconds) % 1000, 0);
}

TEST(Dates, ConvertBothWays) {
  constexpr std::uint32_t at1970 = 2082844800;
  // The last field is the day of the week, with Sunday as 0: 1 January 1970 was a Thursday, 4.
  const std::pair<std::uint32_t, CalendarDate> cases[] = {
      {at1970, {1970, 1, 1, 0, 0, 0, 4}},
      {at1970 + 951782400, {2000, 2, 29, 0, 0, 0, 2}},
      {at1970 + 1720000000, {2024, 7, 3, 9, 46, 40, 3}},  // summer: no hour is added
      {0xFFFFFFFF, {2040, 2, 6, 6, 28, 15, 1}},
  };
  for (const auto& [seconds, date] : cases) {
    CalendarDate read = {};
    SecondsToDate(seconds, &read);
    EXPECT_EQ(std::memcmp(&read, &date, sizeof date), 0) << seconds;
    std::uint32_t back = 0;
    EXPECT_EQ(DateToSeconds(&date, &back), seconds);
    EXPECT_EQ(back, seconds);
  }
  CalendarDate early = {};
  SecondsToDate(1000, &early);
  // Seconds before 1970 are not taken further back than that year.
  EXPECT_EQ(early.year, 1970);
}

TEST(Dates, RefuseWhatSecondsCannotHold) {
  // One date just before 1970, one a second past the largest 32-bit count, and one with month and
  // day 0.
  for (const CalendarDate& date : {CalendarDate{1969, 12, 31, 23, 59, 59, 0},
                                   CalendarDate{2040, 2, 6, 6, 28, 16, 0}, CalendarDate{}}) {
    std::uint32_t seconds = 7;
    EXPECT_EQ(DateToSeconds(&date, &seconds), 0xFFFFFFFF);
    EXPECT_EQ(seconds, 0u);
  }
  const CalendarDate carries = {2023, 14, 30, 25, 0, 0, 0};  // 30 February 2024, 25 o'clock
  CalendarDate date = {};
  SecondsToDate(DateToSeconds(&carries, nullptr), &date);
  // February 2024 has 29 days, so its 30th is 1 March, and 25 o'clock moves on to 1 o'clock on the
  // 2nd.
  EXPECT_EQ(date.month, 3);
  EXPECT_EQ(date.day, 2);
  EXPECT_EQ(date.hour, 1);
}
