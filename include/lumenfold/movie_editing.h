// Editing by spans of time. A track shows its media through a list of edits, each a stretch of
// media at a rate, or empty time; editing changes that list, and samples are only ever added. Times
// and durations are in the time scale of the movie that they belong to.
#pragma once

#include <lumenfold/calls.h>
#include <lumenfold/movie_types.h>

namespace lumenfold {

// ---- Tracks ------------------------------------------------------------------------------------

inline constexpr TimeValue atEndOfTrack = -1;
/// What the track shows from that time on comes later. The length is cut to whole units of the
/// movie's time scale.
inline constexpr Operation<2, 387,
                           ErrorCode(Track, TimeValue time, TimeValue mediaTime,
                                     TimeValue mediaDuration, FixedPoint rate)>
    TrackInsertMedia;
/// The samples are copied when the destination's media is open for writing, else referred to. Give
/// that media the source's time scale: in another one each sample's duration is rounded by itself,
/// and a long film's pictures get ahead of its sound or fall behind. invalidTimeError where the
/// source ends before that time, though its movie may go on.
inline constexpr Operation<2, 133,
                           ErrorCode(Track source, Track destination, TimeValue time,
                                     TimeValue duration, TimeValue destinationTime)>
    TrackInsertSegment;
/// At and behind a track's end these three change nothing.
inline constexpr Operation<2, 135, ErrorCode(Track, TimeValue time, TimeValue duration)>
    TrackInsertEmptySegment;
inline constexpr Operation<2, 137, ErrorCode(Track, TimeValue time, TimeValue duration)>
    TrackDeleteSegment;
inline constexpr Operation<
    2, 139, ErrorCode(Track, TimeValue time, TimeValue oldDuration, TimeValue newDuration)>
    TrackScaleSegment;

/// A track without edits that has the source's settings. Without a data reference its media gets
/// the source's first: new samples go into the source's file, also one opened only for reading.
inline constexpr Operation<2, 116,
                           ErrorCode(Track source, Movie destination, Handle dataReference,
                                     FourCharacterCode type, Track* out)>
    TrackNewLike;
/// With its flags, and the settings of its media; without its layer and size.
inline constexpr Operation<2, 339, ErrorCode(Track source, Track destination)> TrackCopyProperties;
/// Whether what the source shows looks and sounds the same when it goes into the destination.
inline constexpr Operation<2, 323, bool(Track source, Track destination)> TrackCanShareSegments;

// ---- Movies ------------------------------------------------------------------------------------

/// Each track's span goes into a track that can share it, or into a new one. User data isn't
/// compared: one voice can get into a track that is named after another. Samples of another
/// movie go behind the last one of the media: whoever compresses on there begins with a key frame
/// (forceKeyFrame). A movie whose language was never set goes on in that of its first scene.
/// MovieSelectAlternates chooses anew, where later ones lack a language or bring one.
/// changedMeanwhileError means that the source's file was replaced, if only by a copy, and that the
/// destination still reads the older one: save that and open it anew, and insert its pieces of that
/// file again, too. Or the destination's own file was replaced, and the source is its newer
/// version: flatten that into another file and insert from there, or open the destination anew. A
/// selection that was copied from the newer one isn't refused: it shows pictures of the older one,
/// or none.
inline constexpr Operation<2, 134,
                           ErrorCode(Movie source, Movie destination, TimeValue time,
                                     TimeValue duration, TimeValue destinationTime)>
    MovieInsertSegment;
/// invalidTimeError from the movie's end on. A track that has ended by that time stays as it is.
inline constexpr Operation<2, 136, ErrorCode(Movie, TimeValue time, TimeValue duration)>
    MovieInsertEmptySegment;
inline constexpr Operation<2, 138, ErrorCode(Movie, TimeValue time, TimeValue duration)>
    MovieDeleteSegment;
inline constexpr Operation<
    2, 140, ErrorCode(Movie, TimeValue time, TimeValue oldDuration, TimeValue newDuration)>
    MovieScaleSegment;
/// Preferred rate and volume, matrix, clip, colours and user data; none of its times.
inline constexpr Operation<2, 340, ErrorCode(Movie source, Movie destination)> MovieCopyProperties;

// The selection. A movie that comes out is the caller's and not active, or null after an error;
// without a selection, it is empty. Cutting, clearing and pasting dispose of all the movie's tracks
// that show nothing then, also of an empty one that was made for later: make that afterwards.
inline constexpr Operation<2, 142, Movie(Movie)> MovieCopySelection;
inline constexpr Operation<2, 141, Movie(Movie)> MovieCutSelection;
inline constexpr Operation<2, 225, ErrorCode(Movie)> MovieClearSelection;
/// Replaces the selection, and selects what was pasted.
inline constexpr Operation<2, 143, ErrorCode(Movie destination, Movie source)> MoviePaste;
/// Adds the source's tracks in front, from the selection's start on; scaled to its length when it
/// has one. Alternates stay as they are switched, whatever language is set later.
inline constexpr Operation<2, 338, ErrorCode(Movie destination, Movie source)> MovieAddTracksFrom;

inline constexpr std::uint32_t scrapKeepsOtherTypes = 1;
/// The clipboard gets a copy.
inline constexpr Operation<2, 396, ErrorCode(Movie, std::uint32_t flags)> MoviePutOnScrap;
/// Asks for lost files as opening does, unless the flags have newMovieWithoutAsking.
inline constexpr Operation<2, 397, Movie(std::uint32_t newMovieFlags)> MovieNewFromScrap;

// ---- Undo --------------------------------------------------------------------------------------

/// A snapshot has the edits of its tracks, and keeps those tracks alive while their movie lives. It
/// can be restored any number of times, and is the caller's to dispose of.
struct MovieEditSnapshotRecord;
struct TrackEditSnapshotRecord;
using MovieEditSnapshot = MovieEditSnapshotRecord**;
using TrackEditSnapshot = TrackEditSnapshotRecord**;

/// With the order and enabled state of the tracks, the selection and the time.
inline constexpr Operation<2, 260, MovieEditSnapshot(Movie)> MovieSnapshotEdits;
inline constexpr Operation<2, 261, ErrorCode(Movie, MovieEditSnapshot)> MovieRestoreEditSnapshot;
inline constexpr Operation<2, 262, ErrorCode(MovieEditSnapshot)> MovieDisposeEditSnapshot;
inline constexpr Operation<2, 263, TrackEditSnapshot(Track)> TrackSnapshotEdits;
inline constexpr Operation<2, 264, ErrorCode(Track, TrackEditSnapshot)> TrackRestoreEditSnapshot;
inline constexpr Operation<2, 265, ErrorCode(TrackEditSnapshot)> TrackDisposeEditSnapshot;

// ---- What editing is made of, for system software ----------------------------------------------

/// -1 in empty time, and outside the track or the movie's play segment.
inline constexpr Operation<2, 150, TimeValue(TimeValue time, Track)> TrackMapToMediaTime;

/// A media time of -1 inserts empty time. Call TrackNormalizeEdits afterwards.
inline constexpr Operation<2, 190,
                           ErrorCode(Track, TimeValue time, TimeValue duration, TimeValue mediaTime,
                                     FixedPoint rate)>
    TrackInsertEdit;
/// How many edits a split has added: 2 behind the track's end.
using SplitMarker = std::uint8_t;
/// Makes an edit begin at the time and tells its index, from 1. The marker may be null.
inline constexpr Operation<2, 286, ErrorCode(Track, TimeValue, std::int32_t* index, SplitMarker*)>
    TrackSplitEditAt;
inline constexpr Operation<2, 287, void(Track, std::int32_t index, SplitMarker)> TrackUnsplitEdit;
/// Drops edits without length and empty time at the end, and joins edits that continue each other.
inline constexpr Operation<2, 347, void(Track)> TrackNormalizeEdits;
inline constexpr Operation<2, 352, ErrorCode(Track, std::int32_t more)> TrackReserveEdits;
inline constexpr Operation<2, 346, void(Track)> TrackTrimEditStorage;
inline constexpr Operation<2, 26, ErrorCode(Track, TimeValue time, TimeValue duration)>
    TrackEditsChanged;
/// Without `rescale` the rates are multiplied by the factor, and the edits keep their lengths.
inline constexpr Operation<2, 25,
                           ErrorCode(Track, TimeValue start, TimeValue end, TimeValue newDuration,
                                     FixedPoint rateFactor, bool rescale)>
    TrackScaleEditRange;
inline constexpr Operation<2, 345,
                           ErrorCode(Track source, Track destination, TimeValue time,
                                     TimeValue duration, TimeValue destinationTime)>
    TrackCopySegment;
inline constexpr Operation<
    2, 353, ErrorCode(Track, TimeValue start, TimeValue end, TimeValue destinationTime)>
    TrackDuplicateSegment;
/// With `keepIdentity` new tracks have their sources' ids, flags and creation times.
inline constexpr Operation<2, 91,
                           ErrorCode(Movie source, Movie destination, TimeValue time,
                                     TimeValue duration, TimeValue destinationTime,
                                     bool keepIdentity)>
    MovieInsertSegmentWorker;
inline constexpr Operation<2, 308, Movie(Movie, std::uint16_t progressOperation)>
    MovieCopySelectionToNew;
inline constexpr Operation<2, 312, void(Movie)> MovieRemoveEmptyTracks;
/// With its own pixels; the caller's until MatteDispose.
inline constexpr Operation<2, 90, ErrorCode(PixelMap**, PixelMap*** out)> PixelMapDuplicate;

/// One track's part of a snapshot. Both move the offset behind it.
inline constexpr Operation<2, 369, ErrorCode(Track, Handle snapshot, std::int32_t* offset)>
    TrackAppendEditRecord;
inline constexpr Operation<2, 375, ErrorCode(Track unused, Handle snapshot, std::int32_t* offset)>
    TrackReadEditRecord;

/// Carried from one copy between two media to the next, so that no sample is copied twice in a row.
struct MediaCopyState {
  TimeValue sourceStart, sourceEnd;  // the samples that were copied last, without a break
  TimeValue destinationStart;        // where they went
  bool offsetsOnly;                  // nothing is written: offsets are only counted
  std::int32_t nextOffset;
};
inline constexpr Operation<2, 472, void(MediaCopyState*)> MediaCopyStateInit;
inline constexpr Operation<2, 354,
                           ErrorCode(Track source, Track destination, TimeValue start,
                                     TimeValue end, TimeValue destinationTime, bool byReference,
                                     MediaCopyState*)>
    TrackCopyEditsFrom;
/// Brings the samples of a span of media into another, and shows them in its track for
/// `trackDuration` from `trackTime` on, which moves behind them.
inline constexpr Operation<2, 355,
                           ErrorCode(Media source, Media destination, TimeValue mediaTime,
                                     TimeValue mediaDuration, TimeValue* firstMediaTime,
                                     bool byReference, TimeValue* trackTime,
                                     TimeValue trackDuration, FixedPoint rate, MediaCopyState*)>
    MediaCopySamples;
inline constexpr Operation<2, 473, void(Movie)> MovieReleaseEditCaches;

}  // namespace lumenfold
