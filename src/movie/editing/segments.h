// Editing one track by spans of time. These report no error.
#pragma once

#include "movie/editing/edit_lists.h"

namespace lumenfold {

ErrorCode insertMedia(TrackRecord& track, TimeValue time, TimeValue mediaTime,
                      TimeValue mediaDuration, FixedPoint rate);
ErrorCode insertEmptySegment(TrackRecord& track, TimeValue time, TimeValue duration);
ErrorCode deleteSegment(TrackRecord& track, TimeValue time, TimeValue duration);
ErrorCode scaleSegment(TrackRecord& track, TimeValue time, TimeValue oldDuration,
                       TimeValue newDuration);

/// What the source lacks of the span becomes empty time. The two may be one track.
ErrorCode copySegment(TrackRecord& source, TrackRecord& destination, TimeValue time,
                      TimeValue duration, TimeValue destinationTime);

/// Leaves the destination's list to be normalised.
ErrorCode copyEdits(TrackRecord& source, TrackRecord& destination, TimeValue start, TimeValue end,
                    TimeValue* destinationTime, bool byReference, MediaCopyState& state);

}  // namespace lumenfold
