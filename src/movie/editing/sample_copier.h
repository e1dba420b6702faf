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

}  // namespace lumenfold
