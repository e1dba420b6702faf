// Chapter names and colour tables are samples of the movie. The input is one of each kind.

#include "support/controlled_movies.h"
#include "used_movies.h"

using namespace lumenfold;

// Builds a movie of one video frame, adds the input as the only sample of a chapter track and of a
// colour table track, and runs a controller on it for one idle call. An odd size makes the
// chapters "teXt", an even one "text". The controller is disposed of before the movie that it
// plays.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  [[maybe_unused]] static const bool started = startAsMovieClient();
  // Made once and never deleted, so it serves every input.
  static const PlayerWindow& window = *new PlayerWindow;
  if (size == 0) return 0;
  const std::string sample(reinterpret_cast<const char*>(data), size);
  SetCurrentPortAndDevice(window, nullptr);
  const MemoryMovie movie(newMovieActive);
  const Track video = addVideoTrack(movie, {.frames = 1});
  addSideTrack(video, "chap"_4cc, size % 2 ? "teXt"_4cc : "text"_4cc, {sample}, 60);
  addSideTrack(video, "ctab"_4cc, "ctab"_4cc, {sample}, 60);
  constexpr Rectangle box{0, 0, 1, 380};
  const InstanceReference controller =
      MovieControllerNew(movie, &box, placeAtTopLeft | placeFilling);
  MovieControllerPerformAction(controller, controllerAction::setFlags,
                               controllerFlag::useWindowPalette);
  MovieControllerIdle(controller);
  MovieControllerDispose(controller);
  return 0;
}
