// What all operations on movies, their time and their media share.
#pragma once

#include <lumenfold/types.h>

namespace lumenfold {

/// Units per second, and a time or a duration in such units.
using TimeScale = std::int32_t;
using TimeValue = std::int32_t;

/// A time line that follows a clock or another time base (time_bases.h).
using TimeBase = struct TimeBaseRecord*;
/// Asks for a call when something happens on a time base (time_bases.h).
using TimeCallback = struct TimeCallbackHeader*;

/// A moment on a time base, or without one a span.
struct ScaledTime {
  std::int64_t value;
  TimeScale scale;  // 0: that of the time base, or 1 without one
  TimeBase base;
};

/// Tracks end with their movie, and media with their track. Each of them is a handle whose record
/// begins with a tag: 'moov', 'trak', 'mdia'.
using Movie = struct MovieRecord**;
using Track = struct TrackRecord**;
using Media = struct MediaRecord**;

/// What the library keeps for a process that works with movies.
struct MovieClient;

/// A tree of atoms, and the list of items that a movie, track or media carries.
using AtomContainer = Handle;
using UserData = Handle;

/// Of movies and tracks.
inline constexpr std::int16_t fullMovieVolume = 255;

/// A track's flags. A movie's usage is one of the last three, and says which tracks take part.
inline constexpr std::uint32_t trackEnabled = 1, trackInMovie = 2, trackInPreview = 4,
                               trackInPoster = 8;
inline constexpr std::uint32_t trackUsageMask = trackInMovie | trackInPreview | trackInPoster;

/// The media time of an edit that shows nothing.
inline constexpr TimeValue emptyEditTime = -1;

/// A stretch of a track.
struct EditEntry {
  TimeValue duration;   // in the movie's time scale
  TimeValue mediaTime;  // where it begins in the media, or emptyEditTime
  FixedPoint rate;
  friend bool operator==(const EditEntry&, const EditEntry&) = default;
};

/// The component that handles a media or its data, as movies store it.
struct HandlerDescription {
  std::uint32_t versionAndFlags;
  FourCharacterCode type, subtype, manufacturer;
  std::uint32_t flags, flagsMask;
  std::uint16_t reserved;  // not stored
};

/// Hears how a long operation gets on; -128 stops it. Must not dispose of the movie or its tracks.
using ProgressProc = ErrorCode (*)(Movie, std::int16_t message, std::int16_t operation,
                                   FixedPoint done, Word reference);

/// Erases what a movie no longer covers, or learns what it covers now. Must not dispose of it, nor
/// of the region.
using MovieRegionProc = ErrorCode (*)(Movie, ScanRegion**, Word reference);
using MovieDrawCompleteProc = ErrorCode (*)(Movie, Word reference);  // may dispose of it
using TrackAfterDrawProc = ErrorCode (*)(Track, Word reference);     // must not

}  // namespace lumenfold
