/*
 * Edits a track's list of edits by spans of time: puts media in, opens empty time, deletes, scales
 * and copies. A cut first runs fitEditsToTrack, then changes the list and the duration in the
 * track's header, which have to agree, and then normalises. A copy within one track goes through
 * duplicate. One between tracks goes through copyFromOther and copyEdits, which turn lengths into
 * the destination's time and pass the pieces to copyPiece with one MediaCopyState for the whole
 * run. The table of operations ties these functions to the public calls.
 */
#include "movie/editing/segments.h"

#include <lumenfold/media.h>
#include <lumenfold/movie_searches.h>
#include <lumenfold/movies.h>
#include <lumenfold/tracks.h>

#include "frame/math/fixed_math.h"
#include "frame/math/rescaling.h"
#include "frame/math/wide_math.h"
#include "frame/owned_handle.h"
#include "movie/core/error_reports.h"
#include "movie/core/record_operations.h"
#include "movie/editing/progress.h"
#include "movie/editing/sample_copier.h"

namespace lumenfold {
namespace {

// The duration is judged first, so a span with both values negative gives invalidDurationError.
ErrorCode checkSpan(TimeValue time, TimeValue duration) {
  return duration < 0 ? invalidDurationError : time < 0 ? invalidTimeError : noError;
}

// ---- Inserting media ---------------------------------------------------------------------------

/// Whether media goes on where an edit ends, but for less than one unit of the movie.
bool nearlyContinues(const TrackRecord& track, const EditEntry& last, TimeValue mediaTime,
                     FixedPoint rate) {
  // With 44100 media units and 600 movie units a second, an edit from media time 0 at rate 1 that
  // lasts 600 is continued by media time 44110, which converts to 600 as well, but not by 44200,
  // which converts to 601. The few media units skipped become part of the longer edit.
  return !isEmpty(last) && last.rate == rate && mediaTime > last.mediaTime &&
         MediaToMovieDuration(track.media, mediaTime - last.mediaTime, rate) == last.duration;
}

// Works the duration out anew from the edit's whole media, not by adding a rounded piece to a
// rounded edit, so many small insertions in a row gather no rounding error.
ErrorCode extendLastEdit(TrackRecord& track, TimeValue mediaEnd) {
  EditEntry& last = track.edits.back();
  const TimeValue oldEnd = track.header.duration, oldDuration = last.duration;
  const TimeValue duration =
      MediaToMovieDuration(track.media, mediaEnd - last.mediaTime, last.rate);
  // The sum is made in 64 bits, as it may pass what TimeValue holds. Nothing has been written yet,
  // so a refusal leaves the track as it was.
  if (duration < 0 || std::int64_t{oldEnd} - oldDuration + duration > longestTrack)
    return invalidDurationError;
  last.duration = duration;
  track.header.duration += duration - oldDuration;
  editsChanged(track, oldEnd, oldDuration);
  return noError;
}

// ---- Scaling -----------------------------------------------------------------------------------

/// For media that lasts `newLength` in place of `oldLength`. What is held is held at any pace.
FixedPoint stretchedRate(FixedPoint rate, TimeValue oldLength, TimeValue newLength) {
  // A rate of 1 over 600 units that become 1200 turns into one half. A result that rounds to zero
  // has to become holdingRate, because stretched reads a stored rate of zero as fixedOne and a
  // later scaling would set the edit running at full pace.
  if (rate == holdingRate) return rate;
  const FixedPoint stretched = multiplyDivideWide(rate, oldLength, newLength);
  return stretched == 0 ? holdingRate : stretched;
}

/// Whether a slower edit could show what its media has behind it.
bool canPassItsEnd(const TrackRecord& track, const EditEntry& edit) {
  // Compares the media time at the edit's end with the media's duration. At the very end there is
  // nothing further to show, so such an edit can slow down as it is.
  return track.handler() && !isEmpty(edit) &&
         mediaTimeAfter(track, edit, edit.duration) < (*track.media)->header.duration;
}

/// Each edit keeps its media, and ends within a unit of its place. One of pictures gets the rate at
/// which that media fills it, and goes on to no other picture where no rate is exact enough. Sound
/// keeps one rate, which is its pitch.
std::vector<EditEntry> stretched(const TrackRecord& track, std::span<const EditEntry> edits,
                                 TimeValue oldLength, TimeValue newLength) {
  const bool heard = isHeard(track);
  std::vector<EditEntry> result;
  TimeValue oldEnd = 0, newEnd = 0;
  for (const EditEntry& edit : edits) {
    oldEnd += edit.duration;
    // Ends are scaled from the running total, not durations one by one, so rounding never adds up
    // and the last end falls on newLength when the edits fill oldLength. Edits of 100 and 200
    // going from 300 to 150 end at 50 and 150, and so last 50 and 100.
    const TimeValue start = std::exchange(newEnd, multiplyDivideWide(oldEnd, newLength, oldLength));
    EditPiece piece = {{newEnd - start, edit.mediaTime, edit.rate ? edit.rate : fixedOne}, 0};
    // An edit squeezed to nothing is dropped, but its time already counts in oldEnd. Ten edits of
    // one unit scaled to five leave at most five pieces, which still fill all five units.
    if (piece.duration == 0) continue;
    // Pictures use the edit's own rounded lengths: 3 units that become 2 give a rate of 1.5, even
    // if the whole span went from 10 to 7. Sound takes the ratio of the whole span, so that its
    // edits don't differ in pitch by their rounding.
    piece.rate = heard ? stretchedRate(piece.rate, oldLength, newLength)
                       : stretchedRate(piece.rate, edit.duration, piece.duration);
    std::vector<EditPiece> parts = {piece};
    // Only an edit that grew can run on past its old media. The limit handed to endingWith is the
    // media time one movie unit before the old end, the last that the edit showed.
    if (!heard && piece.duration > edit.duration && canPassItsEnd(track, edit))
      parts = endingWith(track, piece, mediaTimeAfter(track, edit, edit.duration - 1));
    result.insert(result.end(), parts.begin(), parts.end());
  }
  return result;
}

// With rescale, the edits in the range are made anew to fill length and factor is not read.
// Without it, the edits stay and their rates are multiplied by factor.
ErrorCode scaleRange(TrackRecord& track, TimeValue start, TimeValue end, TimeValue length,
                     FixedPoint factor, bool rescale) {
  if (start < 0) return invalidTimeError;
  if (end < start || length < 0) return invalidDurationError;
  TimeValue& duration = track.header.duration;
  if (start >= duration || start == end) return noError;
  // A range that runs past the track is cut at its end, and the new length shrinks in proportion.
  // On a track of 100, scaling 80 to 120 into 80 units becomes scaling 80 to 100 into 40, and the
  // track then lasts 120.
  if (end > duration) {
    length = multiplyDivideWide(length, duration - start, end - start);
    end = duration;
  }
  // Checked in 64 bits and before the list is touched, so a result that is too long changes
  // nothing.
  const std::int64_t newDuration = std::int64_t{duration} - (end - start) + length;
  if (newDuration > longestTrack) return invalidDurationError;

  fitEditsToTrack(track);
  const auto [first, last] = cutOut(track, start, end);
  // This is a view into track.edits, good only until the list changes. The stretched edits must
  // therefore be complete in their own vector before the erase below.
  const std::span edits = std::span(track.edits).subspan(first, last - first);
  if (rescale) {
    const std::vector<EditEntry> made = stretched(track, edits, end - start, length);
    track.edits.erase(track.edits.begin() + first, track.edits.begin() + last);
    track.edits.insert(track.edits.begin() + first, made.begin(), made.end());
  } else {
    // Held edits are passed over, since holdingRate is a mark and multiplying it would turn it
    // into some other rate.
    for (EditEntry& edit : edits)
      if (edit.rate != holdingRate) edit.rate = multiplyFixed(edit.rate, factor);
  }
  // The name is a reference to the duration in the track's header, so this changes the track
  // itself.
  duration = static_cast<TimeValue>(newDuration);
  normalizeEdits(track);
  return noError;
}

// ---- Copying -----------------------------------------------------------------------------------

ErrorCode duplicate(TrackRecord& track, TimeValue start, TimeValue end, TimeValue time) {
  // The pieces are gathered before anything is inserted, because the list read from and the list
  // written to are the same one.
  if (start < 0 || time < 0) return invalidTimeError;
  if (end < start) return invalidDurationError;
  const auto pieces = piecesOf(track, start, end);
  if (pieces.empty()) return noError;
  if (const ErrorCode error = insertEdits(track, time, {pieces.begin(), pieces.end()}))
    return error;
  editsChanged(track, start, end - start);
  editsChanged(track, time, end - start);
  return noError;
}

/// Samples are copied only into a media that is open for it; and not into the file that has them,
/// unless the client has chosen that file.
ErrorCode choosesReferences(const MediaRecord& source, const MediaRecord& destination, bool* out) {
  *out = !destination.dataHandlersOpen || destination.dataReferenceIndex == 0;
  // An index of 0 has already led to references, and any other index but -1 is the client's choice
  // and leads to copies. Only -1 goes on to the comparison below.
  if (*out || destination.dataReferenceIndex != -1) return noError;
  OwnedHandle reference;
  FourCharacterCode type = 0;
  std::int16_t count = 0;
  // Only the source's first data reference is looked at. It is compared with the destination's,
  // which count from 1, until one is equal or a call fails.
  std::int32_t error = MediaHandlerGetDataRef(source.handler, 1, reference.place(), &type, nullptr);
  if (!error) error = MediaHandlerCountDataRefs(destination.handler, &count);
  for (int index = 1; index <= count && !error && !*out; ++index) {
    std::uint8_t equal = 0;
    error = MediaHandlerCompareDataRef(destination.handler, static_cast<std::int16_t>(index),
                                       reference, type, &equal);
    *out = equal;
  }
  return static_cast<ErrorCode>(error);
}

/// The part of a span between two offsets, in the destination's time. Such parts add up to the
/// whole span: no rounding moves what follows.
TimeValue partConverted(const TrackRecord& source, const TrackRecord& destination, TimeValue start,
                        TimeValue end) {
  // Say 3 source units are 10 of the destination's. Converted singly, three units would give 3
  // each and 9 in all. Taken as differences between converted offsets, they give 3, 3 and 4 in
  // some order, and always 10, since the offsets between them cancel out.
  return TrackConvertDuration(source.self, destination.self, end) -
         TrackConvertDuration(source.self, destination.self, start);
}

// The handlers are checked before the media are dereferenced. One fresh state serves the whole
// copy, and the links are carried after a failure too, for the samples that were copied before it.
ErrorCode copyFromOther(TrackRecord& source, TrackRecord& destination, TimeValue start,
                        TimeValue end, TimeValue* time) {
  if (!source.handler() || !destination.handler()) return invalidMediaError;
  bool byReference = true;
  if (const ErrorCode error = choosesReferences(**source.media, **destination.media, &byReference))
    return error;
  settleEdits(destination);
  MediaCopyState state = freshCopyState;
  const ErrorCode error = copyEdits(source, destination, start, end, time, byReference, state);
  carrySampleLinks(**source.media, **destination.media);
  return error;
}

// ---- Operations on two tracks ------------------------------------------------------------------

ErrorCode copyOperation(TrackRecord& source, Track destination, TimeValue time, TimeValue duration,
                        TimeValue destinationTime) {
  if (!destination) return invalidTrackError;
  return copySegment(source, **destination, time, duration, destinationTime);
}

// The time is the function's own copy, so the caller doesn't see how far it moved. The state is
// the caller's and can run on from call to call, until a failed copy resets it.
ErrorCode copyEditsOperation(TrackRecord& source, Track destination, TimeValue start, TimeValue end,
                             TimeValue time, bool byReference, MediaCopyState* state) {
  if (!destination) return invalidTrackError;
  if (!state) return parameterError;
  if (start < 0 || time < 0) return invalidTimeError;
  return copyEdits(source, **destination, start, end, &time, byReference, *state);
}

// Stricter than copySegment: the duration must be positive, the media types equal and the time
// within the source. A time right at the source's end still passes, and then there is only empty
// time to insert.
ErrorCode insertSegment(TrackRecord& source, Track other, TimeValue time, TimeValue duration,
                        TimeValue destinationTime) {
  if (!other) return invalidTrackError;
  TrackRecord& destination = **other;
  if (time < 0 || destinationTime < 0 || time > source.header.duration) return invalidTimeError;
  if (duration <= 0) return invalidDurationError;
  if (!source.media || !destination.media) return invalidMediaError;
  if (mediaTypeOf(source) != mediaTypeOf(destination)) return mediaTypesDifferError;
  const ProgressScope progress(movieOf(source), progressInsertTrack, [&] {
    return TrackGetDataSizeInRange(source.self, time, duration);
  });
  // The batch and the progress scope above have to be declared before the copy so that they span
  // it. They end in reverse order on return, the batch first.
  EditBatch batch;
  batch.add(destination);
  return copySegment(source, destination, time, duration, destinationTime);
}

// Functions declared in segments.h can be named here though their bodies come further down. The
// others have to stand above the table.
constexpr Implementation operations[] = {
    reporting<TrackInsertMedia, insertMedia>(),
    reporting<TrackInsertEmptySegment, insertEmptySegment>(),
    reporting<TrackDeleteSegment, deleteSegment>(),
    reporting<TrackScaleSegment, scaleSegment>(),
    reporting<TrackScaleEditRange, scaleRange>(),
    reporting<TrackDuplicateSegment, duplicate>(),
    reporting<TrackCopySegment, copyOperation>(),
    reporting<TrackCopyEditsFrom, copyEditsOperation>(),
    reporting<TrackInsertSegment, insertSegment>(),
};
const OperationList segmentOperations{operations};

}  // namespace

ErrorCode insertMedia(TrackRecord& track, TimeValue time, TimeValue mediaTime,
                      TimeValue mediaDuration, FixedPoint rate) {
  if (rate <= 0 || mediaDuration <= 0) return invalidDurationError;
  if (!track.media) return invalidMediaError;
  const TimeValue available = (*track.media)->header.duration;
  // This comes before the check of the time, so media from beyond the end inserts nothing and
  // reports success even with an unusable time.
  if (mediaTime >= available) return noError;
  if (time < atEndOfTrack || mediaTime < 0) return invalidTimeError;
  const TimeValue duration = MediaToMovieDuration(track.media, mediaDuration, rate);
  // Subtracting keeps the sum of two large values from overflowing; mediaTime is known to lie
  // between 0 and available here.
  if (mediaDuration > available - mediaTime || duration < 0) return invalidDurationError;

  fitEditsToTrack(track);
  const bool atEnd = time == atEndOfTrack;
  // Only an insertion at atEndOfTrack can lengthen the last edit. Otherwise a new edit is made, of
  // at least one unit, so that media too short for the movie's time scale doesn't vanish.
  const ErrorCode error =
      atEnd && !track.edits.empty() && nearlyContinues(track, track.edits.back(), mediaTime, rate)
          ? extendLastEdit(track, mediaTime + mediaDuration)
          : insertEdit(track, atEnd ? track.header.duration : time,
                       {std::max(duration, 1), mediaTime, rate});
  // Runs after an error as well, since fitEditsToTrack has already worked on the list.
  normalizeEdits(track);
  return error;
}

// Empty time is put only before something: at or past the track's end the call succeeds and does
// nothing.
ErrorCode insertEmptySegment(TrackRecord& track, TimeValue time, TimeValue duration) {
  if (const ErrorCode error = checkSpan(time, duration)) return error;
  if (time >= track.header.duration || duration == 0) return noError;
  if (const ErrorCode error = insertEdits(track, time, {emptyEdit(duration)})) return error;
  normalizeEdits(track);
  editsChanged(track, time, duration);
  return noError;
}

ErrorCode deleteSegment(TrackRecord& track, TimeValue time, TimeValue duration) {
  if (const ErrorCode error = checkSpan(time, duration)) return error;
  if (time >= track.header.duration || duration == 0) return noError;
  // Only what exists is cut, and the header loses just that much. Deleting 500 units at 900 from a
  // track of 1000 leaves it at 900.
  const TimeValue end = std::min(endOfSpan(time, duration), track.header.duration);
  fitEditsToTrack(track);
  const auto [first, last] = cutOut(track, time, end);
  track.edits.erase(track.edits.begin() + first, track.edits.begin() + last);
  track.header.duration -= end - time;
  normalizeEdits(track);
  editsChanged(track, time, duration);
  return noError;
}

ErrorCode scaleSegment(TrackRecord& track, TimeValue time, TimeValue oldDuration,
                       TimeValue newDuration) {
  if (oldDuration < 1 || newDuration < 1) return invalidDurationError;
  if (time < 0) return invalidTimeError;
  if (oldDuration == newDuration || time >= track.header.duration) return noError;
  const TimeValue end = endOfSpan(time, oldDuration);
  // Keeps the ratio asked for if endOfSpan stops short of the plain sum. Otherwise this is simply
  // newDuration.
  const TimeValue length = multiplyDivideWide(newDuration, end - time, oldDuration);
  if (const ErrorCode error = scaleRange(track, time, end, length, 0, true)) return error;
  // The larger of the two durations covers the span both as it was and as it has become.
  editsChanged(track, time, std::max(oldDuration, newDuration));
  return noError;
}

ErrorCode copySegment(TrackRecord& source, TrackRecord& destination, TimeValue time,
                      TimeValue duration, TimeValue destinationTime) {
  // One check serves both times, as the smaller is negative if either is.
  if (const ErrorCode error = checkSpan(std::min(time, destinationTime), duration)) return error;
  // Fixed now, before a copy within one track changes its duration. From a source of 1000, a span
  // of 300 at 900 has 100 present and 200 to be made up with empty time. A start beyond the end
  // gives 0.
  const TimeValue present = std::clamp(source.header.duration - time, 0, duration);
  ErrorCode error = noError;
  if (present > 0 && &source == &destination) {
    error = duplicate(source, time, time + present, destinationTime);
    destinationTime = endOfSpan(destinationTime, present);
  } else if (present > 0) {
    error = copyFromOther(source, destination, time, time + present, &destinationTime);
  }
  // The empty rest goes behind the copied part: duplicate leaves moving destinationTime to the
  // line after it, while copyFromOther moves it through the pointer.
  if (!error)
    error = insertEmptySegment(destination, destinationTime,
                               partConverted(source, destination, present, duration));
  normalizeEdits(destination);
  MovieReleaseEditCaches(source.movie);
  return error;
}

ErrorCode copyEdits(TrackRecord& source, TrackRecord& destination, TimeValue start, TimeValue end,
                    TimeValue* time, bool byReference, MediaCopyState& state) {
  if (!source.handler() || !destination.handler()) return invalidMediaError;
  TimeValue copied = 0;
  for (const EditPiece& whole : piecesOf(source, start, end)) {
    for (EditPiece piece : settled(source, whole)) {
      // Counts source time over all pieces, so that partConverted can work from offsets. A piece
      // that converts to 0 is skipped, but its time stays in the count and turns up in a later
      // piece.
      const TimeValue before = std::exchange(copied, copied + piece.duration);
      piece.duration = partConverted(source, destination, before, copied);
      if (piece.duration == 0) continue;
      if (const ErrorCode error =
              copyPiece(**source.media, **destination.media, piece, byReference, time, state)) {
        // The state may belong to a caller that uses it again, and mustn't go on from a copy that
        // broke off.
        state = freshCopyState;
        return error;
      }
    }
  }
  return noError;
}

}  // namespace lumenfold
