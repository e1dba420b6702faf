// Movies: making them, finding their tracks, and playing them. No thread plays a movie: the client
// calls TaskMovies again and again.
//
//   MovieSetPortAndDevice(movie, window, nullptr);
//   MovieStart(movie);
//   while (!MovieIsDone(movie)) {
//     TaskMovies(movie, 0);
//     SleepAndPumpMessages(5, 1);  // without a pause the loop would keep a core busy
//   }
//
// This loop takes no events, so what is typed behind a tab meanwhile goes into the old field.
//
// Times are in the movie's time scale. Out arguments may be null unless said otherwise. Errors are
// found as movie_clients.h says.
#pragma once

#include <lumenfold/movie_clients.h>
#include <lumenfold/time_bases.h>

namespace lumenfold {

struct AtomReaderCursor;

// ---- Making and disposing ----------------------------------------------------------------------

/// Of every operation that makes a movie.
inline constexpr std::uint32_t newMovieActive = 1, newMovieFlagged = 0x10;
inline constexpr TimeScale defaultMovieTimeScale = 600;

/// Empty, drawing into the current port, and without a place for samples: MovieSetDefaultDataRef
/// gives it one. The caller must be a client (else null and -2020).
inline constexpr Operation<2, 391, Movie(std::uint32_t flags)> MovieNew;
/// From the atoms at the cursor, or empty without one.
inline constexpr Operation<2, 117, Movie(AtomReaderCursor*, Word unused, TimeScale)> MovieRecordNew;
/// With its tracks, their media and its time base. What it has drawn stays in the window.
inline constexpr Operation<2, 35, ErrorCode(Movie)> MovieDispose;
/// Takes any address.
inline constexpr Operation<2, 59, bool(Movie)> MovieIsValid;

/// Changes count, except a selection, data references set or added, and user data items replaced.
inline constexpr Operation<2, 217, bool(Movie)> MovieHasChanged;
inline constexpr Operation<2, 337, std::uint32_t(Movie)> MovieGetChangeCount;
inline constexpr Operation<2, 275, ErrorCode(Movie)> MovieClearChanged;
/// Seconds since 1904.
inline constexpr Operation<2, 38, std::uint32_t(Movie)> MovieGetCreationTime;
inline constexpr Operation<2, 39, std::uint32_t(Movie)> MovieGetModificationTime;
inline constexpr Operation<2, 40, std::int32_t(Movie)> MovieGetHeaderVersion;

// ---- Its tracks --------------------------------------------------------------------------------

inline constexpr Operation<2, 63, std::int32_t(Movie)> MovieGetTrackCount;
/// From 1.
inline constexpr Operation<2, 279, Track(Movie, std::int32_t index)> MovieGetTrackByIndex;
inline constexpr Operation<2, 64, Track(Movie, std::uint32_t id)> MovieGetTrackById;
/// The same, without an error when there is none.
inline constexpr Operation<2, 276, Track(Movie, std::uint32_t id)> MovieFindTrackById;
/// The nth track, from 1, that has the movie's usage and is of a kind.
inline constexpr std::uint32_t kindIsMediaType = 1, kindIsCharacteristic = 2, enabledTracksOnly = 4;
inline constexpr Operation<
    2, 520, Track(Movie, std::uint32_t n, FourCharacterCode kind, std::uint32_t flags)>
    MovieFindTrackOfKind;
/// Both go on after an error and report the first one. No visitor may dispose of the movie.
using TrackVisitor = ErrorCode (*)(Track, Word reference);
using MediaVisitor = ErrorCode (*)(Media, Word reference);
inline constexpr Operation<2, 99, ErrorCode(Movie, TrackVisitor, Word reference)> MovieForEachTrack;
inline constexpr Operation<2, 96, ErrorCode(Movie, MediaVisitor, Word reference)> MovieForEachMedia;

// ---- Playing -----------------------------------------------------------------------------------

/// Runs the callbacks that wait, and lets a movie draw and feed its sound. Null: all active ones in
/// turn, until the milliseconds (0: no limit) are used up; the next call goes on there. Sound wants
/// a turn every 0.4 seconds at least, and every 60 ms where the pieces of its track have gaps
/// between them or differ in format: else parts of it are missing.
inline constexpr Operation<2, 5, void(Movie, std::uint32_t milliseconds)> TaskMovies;
/// One movie's turn. The flags reach the media handlers' idle; `drew` gets 1 when a track drew.
inline constexpr Operation<2, 555, void(Movie, std::uint32_t idleFlags, std::uint32_t* drew)>
    ServiceMovie;
/// Whether the next turn would draw. With a track, only checks that it is the movie's.
inline constexpr Operation<2, 479, void(Movie, Track, Word unused, std::uint32_t* wouldDraw)>
    MovieCheckPendingDraw;
/// Only an active movie has turns. Another one's time runs on, and its picture stays.
inline constexpr Operation<2, 9, void(Movie, bool)> MovieSetActive;
inline constexpr Operation<2, 10, bool(Movie)> MovieIsActive;

/// Makes the movie active, and plays it at its preferred rate. At its end it stays there: call
/// MovieGoToStart before. Right after the movie was opened, up to 25 ms are missing at the
/// beginning, and while another one sounds up to 60. To hear all, set the time back by as much
/// after this call, even below 0; to follow the other movie without a gap, by what that has left.
inline constexpr Operation<2, 11, ErrorCode(Movie)> MovieStart;
inline constexpr Operation<2, 12, void(Movie)> MovieStop;
/// At the end that it runs towards. A movie that loops never is.
inline constexpr Operation<2, 221, bool(Movie)> MovieIsDone;
/// Stays what it was when the movie gets to its end: MovieIsDone tells.
inline constexpr Operation<2, 44, FixedPoint(Movie)> MovieGetRate;
/// From one speed to another, the sound gets up to 0.3 seconds out of step until it starts anew:
/// set 0 in between. Backward, packed sound such as IMA plays forward, half a second at a time.
inline constexpr Operation<2, 45, void(Movie, FixedPoint)> MovieSetRate;
inline constexpr Operation<2, 358, FixedPoint(Movie)> MovieGetEffectiveRate;
inline constexpr Operation<2, 243, FixedPoint(Movie)> MovieGetPreferredRate;
inline constexpr Operation<2, 244, void(Movie, FixedPoint)> MovieSetPreferredRate;
/// Gets ready to start at once; pictures only where the movie is active. Rate 0 is the preferred
/// one; for the first, the raw value 1 too.
inline constexpr Operation<2, 6, ErrorCode(Movie, TimeValue, FixedPoint rate)> MoviePreroll;
inline constexpr Operation<2, 281, ErrorCode(Movie, TimeValue, FixedPoint rate)> MoviePrerollTracks;
/// Brings samples into memory; the flags are those of MediaHandlerLoadRange.
inline constexpr Operation<2, 7,
                           ErrorCode(Movie, TimeValue, TimeValue duration, std::uint32_t flags)>
    MovieLoadRange;
/// The hints of media_handlers.h, for every media.
inline constexpr Operation<2, 417, ErrorCode(Movie, std::uint32_t value, std::uint32_t mask)>
    MovieSetMediaFlags;

/// A negative volume is silent. The preferred one is that with which the movie opens.
inline constexpr Operation<2, 46, std::int16_t(Movie)> MovieGetVolume;
inline constexpr Operation<2, 47, void(Movie, std::int16_t)> MovieSetVolume;
inline constexpr Operation<2, 245, std::int16_t(Movie)> MovieGetPreferredVolume;
inline constexpr Operation<2, 246, void(Movie, std::int16_t)> MovieSetPreferredVolume;

// ---- Time --------------------------------------------------------------------------------------

inline constexpr Operation<2, 57, TimeValue(Movie, ScaledTime* out)> MovieGetTime;
inline constexpr Operation<2, 60, void(Movie, const ScaledTime*)> MovieSetTime;
/// A playing movie isn't held at its beginning or end: set to a time beyond them, it stands still
/// until its time comes back. One that loops comes round at once.
inline constexpr Operation<2, 61, void(Movie, TimeValue)> MovieSetTimeValue;
inline constexpr Operation<2, 13, void(Movie)> MovieGoToStart;
inline constexpr Operation<2, 14, void(Movie)> MovieGoToEnd;
inline constexpr Operation<2, 43, TimeValue(Movie)> MovieGetDuration;
/// To that of its longest track.
inline constexpr Operation<2, 20, void(Movie)> MovieUpdateDuration;
inline constexpr Operation<2, 41, TimeScale(Movie)> MovieGetTimeScale;
/// Converts the edits and all times of the movie.
inline constexpr Operation<2, 42, ErrorCode(Movie, TimeScale)> MovieSetTimeScale;
/// From one movie's time scale to the other's.
inline constexpr Operation<2, 58, TimeValue(Movie from, Movie to, TimeValue)> MovieConvertDuration;

/// It stays the movie's, which from now on follows what others do to it.
inline constexpr Operation<2, 18, TimeBase(Movie)> MovieGetTimeBase;
/// The two by which it hears of what others do to its time base; not the client's.
inline constexpr Operation<2, 471, void(Movie)> MovieDisposeTimeCallbacks;
/// `zero` has no effect (time_bases.h). A null master is ignored: MovieSetMasterClock(movie, 0,
/// nullptr) has the movie play alone again. MovieChooseMasterClock does so only if it has sound.
inline constexpr Operation<2, 359, void(Movie, TimeBase master, const ScaledTime* zero)>
    MovieSetMasterTimeBase;
inline constexpr Operation<2, 360,
                           ErrorCode(Movie, ComponentReference clock, const ScaledTime* zero)>
    MovieSetMasterClock;
/// Of the first media that has one, else the default. Called 60 ms before a start, all is heard,
/// unless another movie sounds (MovieStart says what helps).
inline constexpr Operation<2, 617, void(Movie, Word unused)> MovieChooseMasterClock;

inline constexpr Operation<2, 55, void(Movie, TimeValue* time, TimeValue* duration)>
    MovieGetSelection;
/// Cut at the movie's end.
inline constexpr Operation<2, 56, ErrorCode(Movie, TimeValue time, TimeValue duration)>
    MovieSetSelection;
inline constexpr Operation<2, 53, TimeValue(Movie)> MovieGetPosterTime;
/// Edits don't move it.
inline constexpr Operation<2, 54, void(Movie, TimeValue)> MovieSetPosterTime;
inline constexpr Operation<2, 51, void(Movie, TimeValue* time, TimeValue* duration)>
    MovieGetPreviewTime;
inline constexpr Operation<2, 52, void(Movie, TimeValue time, TimeValue duration)>
    MovieSetPreviewTime;
/// In preview mode the movie plays its preview's span and tracks.
inline constexpr Operation<2, 15, bool(Movie)> MovieIsPreviewMode;
inline constexpr Operation<2, 16, void(Movie, bool)> MovieSetPreviewMode;
/// Returns when the preview has ended, or the procedure, which may be null, says stop. A movie that
/// played goes on where it was; one that stood still stays where the preview ended.
using PreviewStopProc = bool (*)(Word reference);
inline constexpr Operation<2, 242, ErrorCode(Movie, PreviewStopProc, Word reference)>
    MoviePlayPreview;

// ---- Alternate tracks --------------------------------------------------------------------------
//
// Of a group of alternates one track is enabled: the one whose media suits the movie's language and
// its screen best.

/// Isn't stored: a movie opens in language 0.
inline constexpr Operation<2, 156, void(Movie, std::int16_t language)> MovieSetLanguage;
inline constexpr Operation<2, 350, void(Movie, bool)> MovieSetAutoAlternates;
inline constexpr Operation<2, 351, void(Movie)> MovieSelectAlternates;
/// Joins the groups of the two; null takes the first out of its group.
inline constexpr Operation<2, 83, void(Track, Track other)> TrackSetAlternate;
/// Round and round; a track without a group answers itself.
inline constexpr Operation<2, 82, Track(Track)> TrackGetNextAlternate;
/// The smallest group number above the given one, or 0.
inline constexpr Operation<2, 146, std::int16_t(Movie, std::int16_t group, Track* first)>
    MovieGetNextAlternateGroup;
/// How many tracks the group has.
inline constexpr Operation<2, 147, std::int32_t(Movie, std::int16_t group, Track* first)>
    MovieGetAlternateGroupInfo;
inline constexpr Operation<2, 148, std::int16_t(Movie)> MovieGetFreeAlternateGroup;
inline constexpr Operation<2, 145, void(Movie)> MovieCountAlternateGroups;

}  // namespace lumenfold
