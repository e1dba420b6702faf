// A 'moov' atom, as the clipboard or a resource has it. What opens is queried, edited and written.

#include "used_movies.h"

using namespace lumenfold;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  [[maybe_unused]] static const bool started = startAsMovieClient();
  const OwnedHandle atom(newHandle({reinterpret_cast<const char*>(data), size}));
  OwnedMovie movie;
  MovieNewFromHandle(movie.place(), atom, newMovieWithoutResolving, nullptr);
  useMovie(movie);
  return 0;
}
