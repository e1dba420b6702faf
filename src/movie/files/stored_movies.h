// Which movie a file has in a place. Another program may have saved one there since a movie was
// read: writing over that would lose what it has changed.
#pragma once

#include "movie/core/records.h"
#include "storage/atoms.h"

namespace lumenfold {

/// The movie that a file has now under an id, or in its data fork.
ErrorCode identifyMovie(const FileSpec& file, std::int16_t id, const ByteSource& atom,
                        std::optional<StoredMovie>* out);

/// Whether another program has put it where the movie came from. What this program has saved there
/// may be replaced: of its own movies the last one counts.
bool isNewsFor(const MovieRecord& movie, const std::optional<StoredMovie>& present);

/// The movie that a file has once the atom is written there.
std::optional<StoredMovie> identifyMovie(const FileSpec& file, std::int16_t id, Handle atom);
/// This program has written it.
void noteSaved(const std::optional<StoredMovie>& movie);

/// The last that this program has written there.
std::optional<StoredMovie> savedMovie(const FileSpec& file, std::int16_t id);

}  // namespace lumenfold
