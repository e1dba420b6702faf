// Tracks that are like others.
#pragma once

#include "movie/core/records.h"

namespace lumenfold {

/// TrackNewLike, without a report of its error.
ErrorCode newTrackLike(const TrackRecord& source, MovieRecord& movie, Handle dataReference,
                       FourCharacterCode type, TrackRecord** out);

/// Lets a copy stand for its source: the same id, flags and creation time.
void takeIdentity(const TrackRecord& source, TrackRecord& copy);

}  // namespace lumenfold
