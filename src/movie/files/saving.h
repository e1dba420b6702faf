// Putting a movie into a file without the effects that saving has on the movie: it stays changed,
// and its new samples go where they went before.
#pragma once

#include <lumenfold/movie_files.h>

namespace lumenfold {

/// As MovieFileAddResource, without a name.
ErrorCode addMovieTo(FileReference file, Movie movie, std::int16_t* id);

/// In the place of the movie that the file has under this id, if there is one.
ErrorCode putMovieUnder(FileReference file, Movie movie, std::int16_t* id);

/// The same for a movie that replaces whatever lies there, and is the file's first from then on.
ErrorCode replaceMoviesBy(FileReference file, Movie movie, std::int16_t* id);

/// In the place of the movie with which the file opens. `place` comes in with the one for a file
/// that has no movie yet, movieInDataFork or 0, and goes out with the movie's.
ErrorCode putMovieInto(FileReference file, Movie movie, std::int16_t* place);

}  // namespace lumenfold
