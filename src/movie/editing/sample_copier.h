// Brings the samples behind an edit into another media: as references to the same bytes, or as
// copies in the destination's own data.
#pragma once

#include "movie/editing/edit_lists.h"

namespace lumenfold {

inline constexpr MediaCopyState freshCopyState = {-1, -1, -1, false, 0};

/// The destination's track gains edits as long as the piece, at the time, which moves behind them.
/// Samples before the piece come along from the last sync sample on.
ErrorCode copyPiece(MediaRecord& source, MediaRecord& destination, const EditPiece& piece,
                    bool byReference, TimeValue* time, MediaCopyState& state,
                    TimeValue* firstMediaTime = nullptr);

/// Gives the copies, once they are all there, the ids and shadow sync samples of what they are
/// copies of. An id that the destination has already stays where it is.
void carrySampleLinks(const MediaRecord& source, const MediaRecord& destination);

}  // namespace lumenfold
