// Tracks: each places one media in its movie's time. Times are in the movie's time scale. Out
// arguments may be null. Errors are found as movie_clients.h says.
#pragma once

#include <lumenfold/components.h>
#include <lumenfold/movie_types.h>

namespace lumenfold {

/// Enabled, in every usage, and without a media yet. It belongs to the movie.
inline constexpr Operation<2, 392,
                           Track(Movie, FixedPoint width, FixedPoint height, std::int16_t volume)>
    MovieNewTrack;
inline constexpr Operation<2, 32, Track(Movie)> TrackRecordNew;
/// Takes it out of its movie.
inline constexpr Operation<2, 66, void(Track)> TrackDispose;
/// Drops a reference and answers how many are left; the last one frees the track.
inline constexpr Operation<2, 92, std::int32_t(Track)> TrackRelease;
/// Takes any address.
inline constexpr Operation<2, 65, bool(Track)> TrackIsValid;

inline constexpr Operation<2, 208, Movie(Track)> TrackGetMovie;
inline constexpr Operation<2, 98, Media(Track)> TrackGetMedia;
/// Stays the media's.
inline constexpr Operation<2, 88, InstanceReference(Track)> TrackGetMediaHandler;
inline constexpr Operation<2, 295, std::uint32_t(Track)> TrackGetId;
/// From 1; 0 for a track that only a snapshot holds.
inline constexpr Operation<2, 283, std::uint32_t(Track)> TrackIndexInMovie;
inline constexpr Operation<2, 67, std::uint32_t(Track)> TrackGetCreationTime;
inline constexpr Operation<2, 68, std::uint32_t(Track)> TrackGetModificationTime;
inline constexpr Operation<2, 335, void(Track)> TrackMarkChanged;
inline constexpr Operation<2, 336, std::uint32_t(Track)> TrackGetChangeCount;

// ---- Settings ----------------------------------------------------------------------------------

inline constexpr Operation<2, 378, std::uint32_t(Track)> TrackGetFlags;
/// Added to the value: no change is counted.
inline constexpr std::uint32_t withoutCountingChange = 0x80000000;
inline constexpr Operation<2, 282, void(Track, std::uint32_t value, std::uint32_t mask)>
    TrackSetFlags;
inline constexpr Operation<2, 69, bool(Track)> TrackIsEnabled;
/// -2035 for a track that its media handler couldn't take up, for want of a file maybe. If it was
/// stored as one that is on, it's on again once saved, flattened or inserted elsewhere.
inline constexpr Operation<2, 70, ErrorCode(Track, bool)> TrackSetEnabled;
/// As its file had it.
inline constexpr Operation<2, 695, bool(Track)> TrackGetStoredEnabled;
inline constexpr Operation<2, 71, std::uint32_t(Track)> TrackGetUsage;
inline constexpr Operation<2, 72, void(Track, std::uint32_t)> TrackSetUsage;

/// The picture is scaled to them. Where the track is turned as well, a line of what was there
/// before can stay along its edge: give it its images' size, and let the matrix scale it.
inline constexpr Operation<2, 93, void(Track, FixedPoint* width, FixedPoint* height)>
    TrackGetDimensions;
inline constexpr Operation<2, 94, ErrorCode(Track, FixedPoint width, FixedPoint height)>
    TrackSetDimensions;
/// The balance is the media handler's: MediaHandlerSetBalance.
inline constexpr Operation<2, 84, std::int16_t(Track)> TrackGetVolume;
inline constexpr Operation<2, 85, ErrorCode(Track, std::int16_t)> TrackSetVolume;

// Clip, matte and attached handle are copied on the way in and out; null is none. The caller's copy
// of a matte goes by MatteDispose.
inline constexpr Operation<2, 258, ScanRegion**(Track)> TrackGetClipRegion;
inline constexpr Operation<2, 259, void(Track, ScanRegion**)> TrackSetClipRegion;
inline constexpr Operation<2, 277, PixelMap**(Track)> TrackGetMatte;
/// It stays as it is where the track's matrix turns or mirrors the picture.
inline constexpr Operation<2, 278, ErrorCode(Track, PixelMap**)> TrackSetMatte;
inline constexpr Operation<2, 642, ErrorCode(Track, Handle* out)> TrackCopyAttachedHandle;
inline constexpr Operation<2, 643, ErrorCode(Track, Handle)> TrackSetAttachedHandle;

// ---- Time --------------------------------------------------------------------------------------

inline constexpr Operation<2, 75, TimeValue(Track)> TrackGetDuration;
/// The empty time that it begins with.
inline constexpr Operation<2, 76, TimeValue(Track)> TrackGetOffset;
inline constexpr Operation<2, 77, ErrorCode(Track, TimeValue)> TrackSetOffset;

inline constexpr Operation<2, 372, std::int32_t(Track)> TrackGetEditCount;
/// From 1; 0 outside the track.
inline constexpr Operation<2, 341, std::int32_t(Track, TimeValue)> TrackGetEditIndexAtTime;
/// Its errors are only answered.
inline constexpr Operation<2, 342,
                           ErrorCode(Track, std::int32_t index, TimeValue* start,
                                     TimeValue* duration, TimeValue* mediaTime,
                                     TimeValue* mediaDuration, FixedPoint* rate)>
    TrackGetEditInfo;
inline constexpr Operation<2, 291, FixedPoint(Track, TimeValue)> TrackGetEditRateAtTime;
/// How much of its media passes in a span of the movie. A rate of 0 counts as 1.0.
inline constexpr Operation<2, 186, TimeValue(Track, TimeValue span, FixedPoint rate)>
    TrackMovieToMediaDuration;
inline constexpr Operation<2, 207, TimeValue(Track from, Track to, TimeValue span)>
    TrackConvertDuration;
/// Where the sample with an id shows, from the edit at a time onwards or (direction below 0)
/// backwards; -1 when nowhere.
inline constexpr Operation<
    2, 650, ErrorCode(Track, std::uint32_t id, TimeValue, std::int32_t direction, TimeValue* out)>
    TrackFindSampleIdTime;

// ---- Loading -----------------------------------------------------------------------------------

/// Beside the flags of MediaHandlerLoadRange: the caller reports progress and ends the loading.
inline constexpr std::uint32_t loadAsPartOfMore = 0x40000000;
inline constexpr Operation<2, 366,
                           ErrorCode(Track, TimeValue, TimeValue duration, std::uint32_t flags)>
    TrackLoadIntoMemory;
inline constexpr Operation<2, 214,
                           ErrorCode(Track, TimeValue, TimeValue duration, std::uint32_t flags)>
    TrackLoadRange;
/// What is loaded when its movie is opened.
inline constexpr Operation<2, 483,
                           ErrorCode(Track, TimeValue start, TimeValue duration,
                                     std::uint32_t flags, std::uint32_t defaultHints)>
    TrackSetLoadSettings;
inline constexpr Operation<2, 484,
                           void(Track, TimeValue* start, TimeValue* duration, std::uint32_t* flags,
                                std::uint32_t* defaultHints)>
    TrackGetLoadSettings;

}  // namespace lumenfold
