// How much data a span of time holds, and which span plays.

#include <lumenfold/movie_searches.h>
#include <lumenfold/time_bases.h>
#include <lumenfold/tracks.h>

#include "components/answers.h"
#include "frame/math/rescaling.h"
#include "movie/core/record_operations.h"
#include "movie/editing/edit_lists.h"

namespace lumenfold {
namespace {

// ---- Sizes -------------------------------------------------------------------------------------

std::int32_t trackDataSize(TrackRecord& track, TimeValue time, TimeValue duration) {
  // Adds up the handler's sizes for each stretch of media that the span shows. Media shown by two
  // edits is counted for both, and empty edits add nothing.
  if (!track.handler()) return 0;
  std::int32_t total = 0;
  TimeValue counted = -1;  // the end of the media before
  for (const EditPiece& piece : piecesOf(track, time, endOfSpan(time, duration))) {
    if (isEmpty(piece)) continue;
    const TimeValue end = mediaTimeAfter(track, piece, piece.duration);
    // A piece that goes on exactly where the last one ended starts one unit later: after media 0
    // to 100, a piece from 100 to 200 asks for 99 units from 101.
    const TimeValue start = endOfSpan(piece.mediaTime, piece.mediaTime == counted);
    counted = end;
    // At least one unit is asked for, even when the piece covers less than one unit of media or
    // the step above used up its length.
    std::int32_t size = 0;
    const auto error = errorOf(MediaHandlerGetDataSize(track.handler(), start,
                                                       std::max(endOfSpan(end, -start), 1), &size));
    if (error) {
      reportMovieError(error);
      // What was counted before the error is still returned, so a caller sees a partial total, not
      // 0.
      break;
    }
    total = endOfSpan(total, size);
  }
  return total;
}

// Disabled tracks count as well.
std::int32_t movieDataSize(MovieRecord& movie, TimeValue time, TimeValue duration) {
  std::int32_t total = 0;
  for (const Track track : movie.tracks)
    total = endOfSpan(total, trackDataSize(**track, time, duration));
  return total;
}

// ---- The play segment --------------------------------------------------------------------------

PlaySegment previewOf(const MovieHeader& header) {
  return {header.previewTime, endOfSpan(header.previewTime, header.previewDuration)};
}

// A start of -1 clears the segment. The time base and the handlers then get the whole movie, or
// the preview in preview mode, while the stored start stays -1 as the mark of an unset segment.
void setSegment(MovieRecord& movie, TimeValue start, TimeValue duration) {
  const bool clears = start == -1;
  PlaySegment range = {start, endOfSpan(start, duration)};
  // With a start of -1 the duration means nothing, so the end isn't compared; clearing twice
  // changes nothing.
  if (start == movie.segment.start && (clears || range.end == movie.segment.end)) return;
  if (clears) range = {0, movie.header.duration};
  TimeValue limit = movie.header.duration;
  if (movie.usage & trackInPreview) {
    const PlaySegment preview = previewOf(movie.header);
    // With a preview from 100 to 200, a range from 20 to 150 becomes 100 to 150. One from 0 to 50
    // becomes the empty range at 100, since the end may not stay behind the moved start.
    if (range.start < preview.start) range = {preview.start, std::max(range.end, preview.start)};
    limit = preview.end;
  }
  range.end = std::min(range.end, limit);
  movie.segment = {clears ? -1 : range.start, range.end};

  const ScaledTime first = {range.start, movie.header.timeScale, movie.timeBase};
  const ScaledTime last = {range.end, movie.header.timeScale, movie.timeBase};
  // Never a start behind the stop: the time would be held at the old stop, and go on from there.
  const bool liesAhead =
      range.start > TimeBaseGetStopTime(movie.timeBase, movie.header.timeScale, nullptr);
  // Going from 0-100 to 200-300, the stop moves first. Going from 200-300 to 50-100, the start
  // does, or the stop at 100 would for a moment lie behind the start at 200.
  if (liesAhead) TimeBaseSetStopTime(movie.timeBase, &last);
  TimeBaseSetStartTime(movie.timeBase, &first);
  if (!liesAhead) TimeBaseSetStopTime(movie.timeBase, &last);
  for (const Track track : movie.tracks)
    if (const InstanceReference handler = (*track)->handler())
      MediaHandlerSetPlayRange(handler, range.start, range.end);
}

void getSegment(MovieRecord& movie, TimeValue* start, TimeValue* duration) {
  const PlaySegment& segment = movie.segment;
  giveOut(start, segment.start);
  // The difference is taken in 64 bits so that it can't overflow before it is brought back to a
  // time value.
  giveOut(duration, segment.isSet() ? toTimeValue(std::int64_t{segment.end} - segment.start) : -1);
}

void playRange(TrackRecord& track, TimeValue* startOut, TimeValue* durationOut) {
  const MovieRecord& movie = movieOf(track);
  // Each later choice overrides the one before: the whole track, then the movie's preview, then a
  // segment that is set.
  PlaySegment range = {0, track.header.duration};
  if (movie.usage & trackInPreview) range = previewOf(movie.header);
  if (movie.segment.isSet()) range = movie.segment;
  // The track must carry every usage bit of the movie: with a usage of 6, flags that hold just 2
  // don't play.
  const bool plays = movie.active && track.enabled() &&
                     (track.header.versionAndFlags & movie.usage) == movie.usage;

  const PlaySegment shown =
      plays ? shownBetween(track, std::max(range.start, 0), range.end) : PlaySegment();
  giveOut(startOut, shown.start);
  giveOut(durationOut, shown.isSet() ? shown.end - shown.start : 0);
}

// ---- What went wrong in playing ----------------------------------------------------------------

std::int32_t lastIdleResult(const TrackRecord& track) {
  // An error in clipping hides whatever the handler would report.
  std::int32_t result = track.display.clipError;
  if (result) return result;
  if (track.handler()) MediaHandlerGetLastIdleResult(track.handler(), &result);
  return result;
}

// Tracks are asked in the movie's order and the first error wins. `troubled` is emptied first, so
// it stays null when all is well and when the error belongs to the movie as a whole.
std::int32_t firstIdleError(MovieRecord& movie, Track* troubled) {
  giveOut(troubled, nullptr);
  for (const Track track : movie.tracks) {
    const std::int32_t result = (*track)->enabled() ? lastIdleResult(**track) : 0;
    if (result == 0) continue;
    giveOut(troubled, track);
    return result;
  }
  // A buffer that is wanted but has no port is reported last, after the tracks have shown no
  // error.
  return movie.composition.bufferWanted && !movie.composition.buffer.port ? memoryFullError
                                                                          : noError;
}

constexpr Implementation operations[] = {
    answering<TrackGetDataSizeInRange, trackDataSize>(),
    answering<MovieGetDataSizeInRange, movieDataSize>(),
    answering<MovieSetPlaySegment, setSegment>(),
    answering<MovieGetPlaySegment, getSegment>(),
    answering<TrackGetPlayRange, playRange>(),
    answering<TrackGetLastIdleResult, lastIdleResult>(),
    answering<MovieGetTrackIdleError, firstIdleError>(),
};
const OperationList spanOperations{operations};

}  // namespace
}  // namespace lumenfold
