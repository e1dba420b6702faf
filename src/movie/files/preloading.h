// What a track's load settings ask for.
#pragma once

#include "movie/core/records.h"

namespace lumenfold {

inline constexpr std::uint32_t preloadAlways = 1, preloadWhenEnabled = 2;
inline constexpr TimeValue preloadWholeTrack = -1;

inline bool preloads(const TrackRecord& track) {
  const std::uint32_t flags = track.load.preloadFlags;
  return flags & preloadAlways || (flags & preloadWhenEnabled && track.enabled());
}

}  // namespace lumenfold
