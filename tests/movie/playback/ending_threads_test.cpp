// Movies and the library end while the real handlers play, on the running clock, and callbacks keep
// the timer and service threads busy. The sanitizers are the judges.

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <atomic>

#include "support/test_movies.h"

namespace lumenfold {
namespace {

std::atomic<int> calls;

// A callback runs once per schedule, so this one arms itself again on each run. Reading the time
// at scale 1000 lets the milliseconds be added directly.
void readTimeAndComeBack(TimeCallback callback, Word milliseconds) {
  ++calls;
  const TimeValue now = TimeBaseGetTime(TimeCallbackGetTimeBase(callback), 1000, nullptr);
  TimeCallbackSchedule(callback, readTimeAndComeBack, milliseconds, whenGoingForward,
                       now + static_cast<TimeValue>(milliseconds), 1000);
}

Movie startLoopingMovie(bool withSound, Word callEvery = 6) {
  const Movie movie = MovieNew(newMovieActive);
  const Handle reference = newHandleReference(AllocateHandle(0));
  MovieSetDefaultDataRef(movie, reference, handleReferenceType);
  DestroyHandle(reference);
  addVideoTrack(movie, {.frames = 10, .frameDuration = 6});
  if (withSound) addSoundTrack(movie, {});
  const TimeBase base = MovieGetTimeBase(movie);
  TimeBaseSetFlags(base, timeBaseLoops);
  EXPECT_EQ(MovieStart(movie), noError);
  // The first run of each callback is made by hand on this thread and arms the next one. Type bits
  // of 0 leave the later runs to TaskMovies.
  for (const std::uint16_t thread :
       {std::uint16_t{0}, callbackOnClockThread, callbackOnServiceThread})
    readTimeAndComeBack(TimeCallbackNew(base, callbackAtTime | thread), callEvery);
  return movie;
}

// Waits for 20 more callback runs instead of a fixed time, counted from the current total because
// calls is never reset. The callback that has no thread of its own depends on TaskMovies here.
void playAWhile() {
  for (const int enough = calls + 20; calls < enough; SleepAndPumpMessages(1, 0))
    TaskMovies(nullptr, 0);
}

TEST(Ending, AMovieGoesWhileItAndItsSlavePlay) {
  const MovieClientScope client;
  for (int round = 0; round < 6; ++round) {
    // Odd rounds give the master a sound track, so masters of both kinds go while a slave follows
    // them.
    const Movie master = startLoopingMovie(round % 2), slave = startLoopingMovie(false);
    MovieSetMasterTimeBase(slave, MovieGetTimeBase(master), nullptr);
    playAWhile();
    EXPECT_EQ(MovieDispose(master), noError);
    TaskMovies(nullptr, 0);
    EXPECT_EQ(MovieDispose(slave), noError);
  }
}

TEST(Ending, TheLibraryStopsWhileMoviesPlay) {
  for (int round = 0; round < 3; ++round) {
    RegisterMovieClient();
    // Nothing disposes of these movies, so they are still playing when LibraryTerminate runs.
    startLoopingMovie(true);
    startLoopingMovie(false, round == 0 ? 1 : 6);  // at 1 the timer thread never rests
    playAWhile();
    EXPECT_EQ(LibraryTerminate(), 0);
    ASSERT_EQ(LibraryInitialize(0), 0);
    EXPECT_EQ(MovieClientGetCurrent(), nullptr);
  }
}

}  // namespace
}  // namespace lumenfold
