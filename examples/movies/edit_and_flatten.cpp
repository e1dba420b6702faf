// Cuts a trailer from the film. Editing only changes which samples show when; flattening then
// copies those into a file that stands alone.

#include <lumenfold/lumenfold.h>

#include <cstdio>
#include <filesystem>

#include "support/film.h"

using namespace lumenfold;
using examples::check;

static void describe(const std::string& path) {
  const Movie movie = examples::openMovie(path);
  std::printf("%s: %.1f seconds, %d tracks, %ju KB\n", path.c_str(),
              1.0 * MovieGetDuration(movie) / MovieGetTimeScale(movie), MovieGetTrackCount(movie),
              std::filesystem::file_size(path) / 1024);
  MovieDispose(movie);
}

int main() {
  check(LibraryInitialize(0), "The library doesn't start");
  check(RegisterMovieClient(), "The library takes no client");
  const std::string source = examples::sampleFilm();
  const Movie film = examples::openMovie(source);
  const TimeValue second = MovieGetTimeScale(film);

  // The end comes first, then the beginning, twice as fast.
  const Movie trailer = MovieNew(0);
  check(MovieInsertSegment(film, trailer, 8 * second, 2 * second, 0), "The end can't be copied");
  check(MovieInsertSegment(film, trailer, 0, 4 * second, 2 * second), "The start can't be copied");
  check(MovieScaleSegment(trailer, 2 * second, 4 * second, 2 * second), "It can't be hurried");

  const std::string path = std::filesystem::absolute("trailer.mov");
  FileSpec spec;
  MakeFileSpec(0, 0, CountedString(path), &spec);
  const Movie flat =
      MovieFlattenToNew(trailer, flattenWithMovieAtom, &spec, 0, 0, createDeletingFirst);
  check(TakeMovieError(), "The trailer can't be written");
  for (const Movie movie : {flat, trailer, film}) MovieDispose(movie);

  describe(source);
  describe(path);
  LibraryTerminate();
}
