// Finding a movie's data again when it is opened.
#pragma once

#include <lumenfold/movie_files.h>

#include <string>

namespace lumenfold {

/// What the user can be told of a file that was not found; empty when its locator doesn't say.
struct LostFile {
  std::string name;
  std::string place;  // the drive or the server
};

/// Asks the user: noError and the file; cancelledError to give up the whole movie; or
/// unresolvedDataReferenceError to go on without this file.
ErrorCode askUserForLostFile(const LostFile& lost, FileSpec* found);
/// Tests of the opening put another in its place. While it is null nobody is asked.
inline ErrorCode (*askForLostFile)(const LostFile& lost, FileSpec* found) = askUserForLostFile;

struct Resolution {
  bool changed = false;           // a stored reference is out of date
  ErrorCode firstLoss = noError;  // of data that the movie can do without
};

/// Of all media. The movie's default data reference names the file that it came from.
ErrorCode resolveDataReferences(MovieRecord& movie, std::uint32_t newMovieFlags, Resolution* out);

}  // namespace lumenfold
