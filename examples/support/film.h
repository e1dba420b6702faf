// The movie that the examples play: ten seconds of Cinepak with stereo sound.
#pragma once

#include <lumenfold/movie_types.h>

#include <string>

namespace examples {

/// Writes "lanterns.mov" into the current folder unless it is there, and answers its whole path.
/// The library runs, and the program is a movie client.
std::string sampleFilm();

/// Active, and the caller's. Ends the program with a sentence when the file has no movie.
lumenfold::Movie openMovie(const std::string& path);

/// Ends the program with a sentence unless the result is 0.
void check(int result, const char* what);

}  // namespace examples
