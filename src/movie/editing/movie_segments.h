// Editing all tracks of a movie at once. These report no error.
#pragma once

#include "movie/core/records.h"

namespace lumenfold {

/// MovieInsertSegmentWorker.
ErrorCode insertMovieSegment(MovieRecord& source, MovieRecord& destination, TimeValue time,
                             TimeValue duration, TimeValue destinationTime, bool keepIdentity);
ErrorCode deleteMovieSegment(MovieRecord& movie, TimeValue time, TimeValue duration);

}  // namespace lumenfold
