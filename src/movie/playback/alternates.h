// Groups of tracks with the same content, of which the one that suits best is enabled.
#pragma once

#include "movie/core/records.h"

namespace lumenfold {

/// Enables a track in the movie's language, if one shows anything.
void selectAlternateIn(MovieRecord&, std::int16_t group);

/// For a track whose lost file has been found: as if the movie were opened now.
void enableAsOpened(TrackRecord&);

}  // namespace lumenfold
