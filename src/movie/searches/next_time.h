// The next time in a track at which something begins. A sample begins at the first unit of an edit
// that shows it, so every answer lies on the grid of the movie's time scale.
#pragma once

#include <lumenfold/movie_searches.h>

#include "movie/core/records.h"

namespace lumenfold {

inline constexpr TimeValue noBoundary = -1;
/// The kinds that begin with each edit as well.
inline constexpr std::uint16_t boundariesOfSamples =
    boundaryOfSample | boundaryOfSyncSample | boundaryOfStep;

/// TrackFindNextTime. Forward, the track's duration stands for its end; a handler's error is
/// reported.
TimeValue nextTime(TrackRecord& track, std::uint16_t flags, TimeValue time, FixedPoint rate,
                   TimeValue origin);

/// The number of the sample that shows at a time; 0 for none.
std::int32_t sampleNumberAt(TrackRecord& track, TimeValue time);

}  // namespace lumenfold
