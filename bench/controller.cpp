// What a controller adds to playing and idling, and how it copes with many chapters.

#include <benchmark/benchmark.h>
#include <lumenfold/platform/clock.h>

#include "support/controlled_movies.h"

using namespace lumenfold;

static const int started = LibraryInitialize(startWithoutSound) + RegisterMovieClient();

namespace {

struct Scene {
  explicit Scene(const TestVideo& video, int chapters = 0) {
    const Track track = addVideoTrack(movie, video);
    std::vector<std::string> names;
    while (std::ssize(names) < chapters)
      names.push_back("Chapter " + std::to_string(1000 + names.size()));
    if (chapters > 0) addSideTrack(track, "chap"_4cc, "teXt"_4cc, names, 6);
    SizeWindowRecord(window, 320, 256, false);
    constexpr Rectangle box{0, 0, 240, 320};
    controller = MovieControllerNew(movie, &box, placeAtTopLeft | placeFilling);
    WindowBeginUpdate(window);
    WindowEndUpdate(window);
  }
  ~Scene() { MovieControllerDispose(controller); }

  void turn(bool throughController) const {
    throughController ? void(MovieControllerIdle(controller)) : TaskMovies(movie, 0);
  }

  platform::StoppedClock stopped;
  PlayerWindow window;
  MemoryMovie movie{newMovieActive};
  InstanceReference controller;
};

}  // namespace

// ---- Ten seconds, a turn every 10 ms: at most 1.1 times the time through TaskMovies -------------

static void playTenSeconds(benchmark::State& state, bool throughController) {
  const Scene scene({.frames = 150, .frameDuration = 40, .width = 320, .height = 240});
  for (auto _ : state) {
    MovieGoToStart(scene.movie);
    MovieControllerPerformAction(scene.controller, controllerAction::play, fixedOne);
    for (int turn = 0; turn < 1000; ++turn) {
      platform::letTimePass(10);
      scene.turn(throughController);
    }
  }
}
BENCHMARK_CAPTURE(playTenSeconds, taskMovies, false)
    ->MeasureProcessCPUTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(playTenSeconds, controller, true)
    ->MeasureProcessCPUTime()
    ->Unit(benchmark::kMillisecond);

// ---- A stopped movie: at most 3 times TaskMovies ------------------------------------------------

static void idleStopped(benchmark::State& state, bool throughController) {
  const Scene scene({});
  for (auto _ : state) scene.turn(throughController);
}
BENCHMARK_CAPTURE(idleStopped, taskMovies, false);
BENCHMARK_CAPTURE(idleStopped, controller, true);

// ---- Reading and measuring all chapters: ten times as many take at most 15 times as long --------

static void noteChange(benchmark::State& state) {
  const Scene scene({}, static_cast<int>(state.range(0)));
  for (auto _ : state) MovieControllerMovieChanged(scene.controller, scene.movie);
}
BENCHMARK(noteChange)->Arg(100)->Arg(1000)->Unit(benchmark::kMicrosecond);
