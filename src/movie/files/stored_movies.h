// Whether a file still has the movie that was read there. Another program may have saved one since:
// writing over that would lose what it has changed.
#pragma once

#include "movie/core/records.h"
#include "storage/atoms.h"

namespace lumenfold {

/// What a file has under an id, or in its data fork.
ErrorCode identifyMovie(const FileSpec& file, std::int16_t id, const ByteSource& atom,
                        std::optional<StoredMovie>* out);
StoredMovie identifyMovie(const FileSpec& file, std::int16_t id, Handle atom);

/// changedMeanwhileError when it lies where the movie came from, and is another by now.
ErrorCode testReplacing(MovieRecord& movie, const StoredMovie& present);

/// A movie made of another, to be written where that came from, takes its place there.
void noteOrigin(MovieRecord& made, const MovieRecord& source);

/// After a movie was written to a file that it may have come from: then it goes on from there.
void noteWritten(MovieRecord& movie, const StoredMovie& written);

/// After a save that failed.
void noteTried(MovieRecord& movie, const StoredMovie& tried);

/// The same as noteWritten when that was a movie made of it.
void noteWritten(MovieRecord& movie, const MovieRecord& made);

}  // namespace lumenfold
