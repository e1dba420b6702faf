// A machine that runs for years, across every moment at which a 32-bit count of its time wraps.

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/desktop.h>

#include "sound/playing.h"
#include "support/test_movies.h"
#include "support/test_windows.h"

namespace lumenfold {
namespace {

constexpr TestVideo video = {.frames = 20};  // two seconds

/// To so many milliseconds before the next multiple of the period.
void runUntilBefore(std::uint64_t periodMicroseconds, std::uint64_t milliseconds) {
  const std::uint64_t now = platform::clockMicroseconds();
  // Strictly ahead: with a period of 1000 and a clock at 1000, the wrap is 2000.
  const std::uint64_t wrap = (now / periodMicroseconds + 1) * periodMicroseconds;
  // The subtraction is unsigned: the wrap has to be at least that many milliseconds away, or the
  // loop would run for ages.
  for (std::uint64_t left = (wrap - now) / 1000 - milliseconds; left > 0;) {
    // A step has 32 bits, and the longest period, 2^32 seconds, is about 1000 times as many
    // milliseconds as fit in one.
    const auto step = static_cast<std::uint32_t>(std::min<std::uint64_t>(left, 0xFFFFFFFF));
    platform::putClockForward(step);
    left -= step;
  }
}

/// The moment of a callback, by the platform's clock.
void noteMoment(TimeCallback, Word moment) {
  *fromWord<std::atomic<std::uint64_t>*>(moment) = platform::clockMilliseconds();
}

// Each round stops a second short of a wrap, starts the movie, a note and a callback there, and
// goes 1.85 seconds on in steps of 20 ms. Whatever started before the wrap has to end or go on
// rightly behind it.
TEST(LongUptime, NothingStopsOrHurriesWhereACountWraps) {
  constexpr std::uint64_t count = 1ull << 32, millisecond = 1000, second = 1'000'000;
  // In microseconds, rising from about 72 minutes to about 136 years, for the clock only goes
  // forward.
  const std::pair<const char*, std::uint64_t> periods[] = {
      {"microseconds", count},
      {"signed milliseconds", count / 2 * millisecond},
      {"milliseconds", count * millisecond},
      {"ticks", count * second / 60},
      {"seconds", count * second},
  };
  const platform::StoppedClock clock;
  const MovieClientScope client;
  const TestWindow window({100, 100, 160, 200});
  SetCurrentPort(window);
  MemoryMovie movie(newMovieActive);
  addVideoTrack(movie, video);
  addSoundTrack(movie, {.frames = 16000});
  const platform::POINT pixel = pointIn(window, {2, 2});
  platform::desktop::moveMouse(pixel.x, pixel.y);

  for (const auto& [what, period] : periods) {
    SCOPED_TRACE(what);
    MovieSetTimeValue(movie, 0);
    platform::letTimePass(5000);  // the sound device falls idle
    runUntilBefore(period, 1000);
    const std::uint64_t start = platform::clockMilliseconds();
    const platform::SoundListener listener;

    std::atomic<std::uint64_t> called = 0;
    const TimeCallback callback =
        TimeCallbackNew(MovieGetTimeBase(movie), callbackAtTime | callbackOnClockThread);
    // Movie time 900 at 600 a second is 1500 ms after the start, half a second behind the wrap.
    TimeCallbackSchedule(callback, noteMoment, toWord(&called), whenGoingForward, 900, 600);
    TestChannel channel(noteSynthesizer);
    channel.queueTogether({{timedNoteCommand, 2400, 69}, {callbackCommand, 7}});

    MovieStart(movie);
    const auto passed = [start] { return platform::clockMilliseconds() - start; };
    int pressed = 0;
    std::vector<std::uint32_t> clicks;
    TimeValue last = -1;
    std::uint64_t noteEnded = 0;
    while (passed() < 1850) {
      // Clicks due by now: none before 900 ms, one before 1050, then two. So one comes on either
      // side of the wrap at 1000 ms.
      if (pressed < (passed() < 900 ? 0 : passed() < 1050 ? 1 : 2)) {
        ++pressed;
        platform::desktop::pressMouse();
        platform::desktop::releaseMouse();
      }
      ToolboxEvent event;
      while (EventGetNext(eventMask::mouseDown, &event)) clicks.push_back(event.when);
      TaskMovies(movie, 0);
      platform::letTimePass(20);
      const TimeValue time = MovieGetTime(movie, nullptr);
      EXPECT_GE(time, last);
      EXPECT_NEAR(time, passed() * 600 / 1000, 60);
      last = time;
      // The callback command waits in the queue behind the note, so it tells when the note is
      // over, up to one step late.
      if (!channel.callbacks.empty() && noteEnded == 0) noteEnded = passed();
    }
    TaskMovies(movie, 0);
    platform::letTimePass(0);
    EXPECT_EQ(platform::desktop::picture().at(pixel.x, pixel.y) & 0xFFFFFF,
              frameColor(video, MovieGetTime(movie, nullptr) / video.frameDuration));
    EXPECT_NEAR(noteEnded, 1200, 50);
    EXPECT_NEAR(called - start, 1500, 100);
    ASSERT_EQ(clicks.size(), 2u);
    // Unsigned 32-bit subtraction stays right across a wrap: from 0xFFFFFFFE to 4 are 6.
    EXPECT_LE(clicks[1] - clicks[0], static_cast<std::uint32_t>(GetDoubleClickTime()));
    EXPECT_GT(audible(listener.heard()).size(), 22050 * 1.6);
    MovieStop(movie);
    TimeCallbackDispose(callback);
  }
}

}  // namespace
}  // namespace lumenfold
