// Starts the library, opens the movie that it is given, and shows the first frame in a window.

#include <lumenfold/lumenfold.h>

#include "support/test_movies.h"

using namespace lumenfold;

int main(int, char** arguments) {
  LibraryInitialize(0);
  RegisterMovieClient();
  const Rectangle place{40, 40, 520, 680};
  SetCurrentPort(CreateNativeWindow(nullptr, &place, CountedString("Film"), true,
                                    windowFrame::sizable, inFront, true, 0));
  const OwnedMovie movie = openMovie(FileSpec(arguments[1]), newMovieActive);
  std::uint32_t drew = 0;
  ServiceMovie(movie, 0, &drew);
  return drew ? 0 : 1;
}
