// A whole movie file with its samples. What opens is queried, edited, and saved into it again.

#include "support/temporary_folder.h"
#include "used_movies.h"

using namespace lumenfold;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  [[maybe_unused]] static const bool started = startAsMovieClient();
  static const TemporaryFolder folder;
  folder.write("a.mov", {data, data + size});
  const FileSpec spec = folder.spec("a.mov");
  const OwnedMovie movie = openMovie(spec, newMovieActive | newMovieWithoutAsking);
  useMovie(movie);
  FileReference file = 0;
  if (movie && MovieFileOpen(&spec, &file, FilePermission::readWrite) == noError)
    MovieFileUpdateResource(movie, file, movieInDataFork, nullptr);
  MovieFileClose(file);
  return 0;
}
