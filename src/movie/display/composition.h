// A track that isn't opaque needs what lies behind it. On the screen they meet in a buffer, which
// then goes to the port in one piece; elsewhere they are drawn into the port one after another.
#pragma once

#include "movie/core/records.h"

namespace lumenfold {

/// Erases the area, in the buffer or without one in the port. The tracks draw next.
void beginComposing(MovieRecord& movie, const Rectangle& area);
void endComposing(MovieRecord& movie, const Rectangle& area, bool tracksDrew);

ErrorCode updateCompositionBuffer(MovieRecord& movie);
/// Not any more when a window has changed its size and more or less of a large film shows.
bool bufferFitsPort(const MovieRecord& movie);
void releaseCompositionBuffer(MovieRecord& movie, bool tellTracks);

}  // namespace lumenfold
