// A whole movie file, played with its sound: forward from the start, and backward from the end.

#include "support/coded_films.h"
#include "support/temporary_folder.h"
#include "support/test_movies.h"
#include "used_movies.h"

using namespace lumenfold;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  [[maybe_unused]] static const bool started = startAsMovieClient(0);
  static const platform::StoppedClock clock;
  static const TemporaryFolder folder;
  static const ImageWorld world(pixelFormat::bgra, 32, 24);
  folder.write("a.mov", {data, data + size});
  SetCurrentPortAndDevice(world.port, nullptr);
  const OwnedMovie movie = openMovie(folder.spec("a.mov"), newMovieActive | newMovieWithoutAsking);
  if (!movie) return 0;
  MovieStart(movie);
  playFor(movie, 300, 60);
  MovieGoToEnd(movie);
  MovieSetRate(movie, -2 * fixedOne);
  playFor(movie, 120, 60);
  return 0;
}
