// Questions about spans of time: where the next sample or edit begins, how much data a span holds,
// what plays, and how much of a movie that is still arriving is there.
#pragma once

#include <lumenfold/media_handlers.h>
#include <lumenfold/movie_types.h>

namespace lumenfold {

// ---- Boundaries --------------------------------------------------------------------------------

/// What a search looks for, and how; media_handlers.h has the other flags. Beside boundaryOfEdit,
/// boundaryOfSample is ignored.
inline constexpr std::uint16_t boundaryOfEdit = 0x0004;  // the end counts as one
inline constexpr std::uint16_t boundaryIgnoringPlaySegment = 0x8000;

/// These search backward at a negative rate, and find -1 when there is nothing. Without
/// boundaryMayBeHere they then skip the sample, or key frame, that shows. The duration reaches to
/// the boundary after the one found. Either answer may be null.
inline constexpr Operation<2, 226,
                           ErrorCode(Track, std::uint16_t flags, TimeValue, FixedPoint rate,
                                     TimeValue* found, TimeValue* duration)>
    TrackFindNextBoundary;
/// In the enabled tracks that have one of the media types or characteristics; in all without any.
inline constexpr Operation<2, 270,
                           ErrorCode(Movie, std::uint16_t flags, std::int16_t typeCount,
                                     const FourCharacterCode* types, TimeValue, FixedPoint rate,
                                     TimeValue* found, TimeValue* duration)>
    MovieFindNextBoundary;
inline constexpr Operation<2, 365,
                           ErrorCode(Media, std::uint16_t flags, TimeValue, FixedPoint rate,
                                     TimeValue* found, TimeValue* duration)>
    MediaFindNextBoundary;

// Their steps. `origin` is the time from which the whole search set out.
inline constexpr Operation<
    2, 451, TimeValue(Track, std::uint16_t flags, TimeValue, FixedPoint rate, TimeValue origin)>
    TrackFindNextTime;
inline constexpr Operation<2, 453,
                           TimeValue(Movie, std::uint16_t flags, TimeValue, FixedPoint rate,
                                     TimeValue origin, std::int16_t typeCount,
                                     const FourCharacterCode* types)>
    MovieFindNextTimeInTracks;
/// False when the span is of no use; the time becomes -1 when the segment has been passed.
inline constexpr Operation<
    2, 452, bool(Track, std::uint16_t flags, TimeValue* time, TimeValue* duration, FixedPoint rate)>
    TrackClipSpanToPlaySegment;
inline constexpr Operation<2, 454, TimeValue(TimeValue, Track)> TrackMapToMediaTimeAnywhere;
inline constexpr Operation<2, 455, bool(Track, std::int16_t count, const FourCharacterCode* types)>
    TrackMatchesMediaTypes;

// ---- Spans -------------------------------------------------------------------------------------

inline constexpr Operation<2, 152, std::int32_t(Movie, TimeValue time, TimeValue duration)>
    MovieGetDataSizeInRange;
inline constexpr Operation<2, 329, std::int32_t(Track, TimeValue time, TimeValue duration)>
    TrackGetDataSizeInRange;

/// Only the segment plays. A start of -1 means that there is none. A segment is cut at the movie's
/// end: when the movie gets longer, set it again, or what is new there doesn't show. With a
/// controller, call MovieControllerMovieChanged next, or the segment is gone once the movie plays.
inline constexpr Operation<2, 348, void(Movie, TimeValue start, TimeValue duration)>
    MovieSetPlaySegment;
inline constexpr Operation<2, 349, void(Movie, TimeValue* start, TimeValue* duration)>
    MovieGetPlaySegment;
/// From the first media that plays to the last; the start is -1 when none does.
inline constexpr Operation<2, 420, void(Track, TimeValue* start, TimeValue* duration)>
    TrackGetPlayRange;

/// What went wrong when the track last played.
inline constexpr Operation<2, 370, std::int32_t(Track)> TrackGetLastIdleResult;
inline constexpr Operation<2, 371, std::int32_t(Movie, Track* troubled)> MovieGetTrackIdleError;

// ---- Data that is still arriving ---------------------------------------------------------------

/// Up to where the movie can play.
inline constexpr Operation<2, 704, ErrorCode(Movie, TimeValue* out)> MovieGetLoadedTime;
/// As it was when the first of these was asked.
inline constexpr Operation<2, 707, ErrorCode(Movie, std::uint8_t* out)> MovieIsStillLoading;
inline constexpr Operation<
    2, 710, ErrorCode(Movie, FourCharacterCode type, Handle dataReference, std::int32_t* bytes)>
    MovieGetDataRefNeededSize;

/// One for each data reference that the tracks have, whichever they share.
struct DataRefLoadEntry {
  InstanceReference dataHandler;  // a media's
  FourCharacterCode referenceType;
  std::uint32_t fileSize, available;
  std::uint32_t** neededOffsets;  // for each step of time, the end of the bytes that it needs
  std::uint32_t reserved;
  std::uint32_t largestNeeded;
  std::uint32_t stepCount;
  bool reportsProgress, complete;
};

/// One of these, or the address of a bit for each track, the first track in the highest bit.
using TrackSelection = Word;
inline constexpr TrackSelection allTracks = 0, enabledTracks = -1;

/// The table holds DataRefLoadEntry records. The maps hold a handle or null for each track, with
/// the 16-bit place of each of its data references in the table, from 0.
inline constexpr Operation<2, 708, ErrorCode(Movie, TrackSelection, Handle* maps, Handle* table)>
    MovieBuildDataRefTable;
inline constexpr Operation<2, 701,
                           ErrorCode(Movie, TimeValue start, TimeValue end, TimeValue step,
                                     TrackSelection, Handle maps, Handle table)>
    MovieFillDataRefTable;
inline constexpr Operation<2, 709, void(Handle maps, Handle table)> MovieDisposeDataRefTable;
/// These fill the handle with the needed offsets of each reference in turn.
inline constexpr Operation<2, 702,
                           ErrorCode(Track, Handle, TimeValue start, TimeValue end, TimeValue step,
                                     std::int16_t firstReference, std::int16_t lastReference,
                                     std::int32_t* stepCount)>
    TrackGetLoadTable;
inline constexpr Operation<2, 703,
                           ErrorCode(Media, Handle, TimeValue start, TimeValue end, TimeValue step,
                                     std::int16_t firstReference, std::int16_t lastReference,
                                     std::int32_t* stepCount)>
    MediaGetLoadTable;

}  // namespace lumenfold
