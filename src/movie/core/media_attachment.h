// What readers and editors of movies need to make a media part of its movie.
#pragma once

#include "movie/core/records.h"

namespace lumenfold {

/// Tells the handler all about its track and movie. A track whose handler refuses is disabled, and
/// can't be enabled; that its data can't be found is no error. The result is reported.
ErrorCode attachHandlerToTrack(MediaRecord& media);

/// What the track's handler plays at: the track's volume, scaled by the movie's.
std::int16_t effectiveVolume(const TrackRecord& track);

}  // namespace lumenfold
