// What a movie's header says of its time: scale, duration, selection, poster and preview, and the
// rate and volume that it prefers.

#include <lumenfold/movie_searches.h>
#include <lumenfold/movies.h>
#include <lumenfold/tracks.h>

#include "frame/math/rescaling.h"
#include "movie/core/record_operations.h"
#include "movie/core/telling_handlers.h"
#include "movie/editing/edit_lists.h"

namespace lumenfold {
namespace {

// Reads and writes the time settings in a movie's header, and keeps the time base, the tracks and
// the media handlers in step with them. Plain fields go through templates that take the header
// member as their argument. The duration is worked out from the tracks, and when it changes the
// time base gets a new stop time. A new time scale is the largest operation: it converts the
// tracks' edits first, then the movie's own times, and then works out the duration and the play
// range again.
template <auto field>
using FieldType = std::remove_reference_t<decltype(MovieHeader{}.*field)>;

template <auto field>
FieldType<field> getField(MovieRecord& movie) {
  return movie.header.*field;
}

// Storing the value that is already there does not mark the movie as changed.
template <auto field>
void setField(MovieRecord& movie, FieldType<field> value) {
  if (std::exchange(movie.header.*field, value) != value) markChanged(movie);
}

template <auto timeField, auto durationField>
void getSpan(MovieRecord& movie, TimeValue* time, TimeValue* duration) {
  giveOut(time, movie.header.*timeField);
  giveOut(duration, movie.header.*durationField);
}

// Both arguments are checked before anything is stored, so a refused call leaves the old
// selection. The end is cut to the movie's: with a duration of 600, a selection of 200 from 500 is
// stored as 100. A time equal to the duration is allowed and gives an empty selection.
ErrorCode setSelection(MovieRecord& movie, TimeValue time, TimeValue duration) {
  MovieHeader& header = movie.header;
  if (time < 0 || time > header.duration) return invalidTimeError;
  if (duration < 0) return invalidDurationError;
  header.selectionTime = time;
  header.selectionDuration = std::min(duration, header.duration - time);
  return noError;  // kept: it counts as no change
}

void setPreviewTime(MovieRecord& movie, TimeValue time, TimeValue duration) {
  movie.header.previewTime = time;
  movie.header.previewDuration = duration;
  // While the preview is the part in use, the play segment has to follow its new times at once.
  if (movie.usage == trackInPreview) MovieSetPlaySegment(movie.self, time, duration);
  markChanged(movie);
}

void setStopTime(MovieRecord& movie) {
  // The earlier of the two ends counts: a duration of 600 with a play range that ends at 900 stops
  // the movie at 600.
  const ScaledTime stop{std::min(movie.header.duration, playRangeOf(movie).end),
                        movie.header.timeScale, movie.timeBase};
  TimeBaseSetStopTime(movie.timeBase, &stop);
}

// The movie is as long as its longest track, and 0 without tracks. The stop time is set again only
// when the result differs from the stored duration.
void updateDuration(MovieRecord& movie) {
  TimeValue longest = 0;
  for (const Track track : movie.tracks) longest = std::max(longest, (*track)->header.duration);
  if (std::exchange(movie.header.duration, longest) != longest) setStopTime(movie);
}

// ---- Another time scale ------------------------------------------------------------------------

std::int64_t rescaleCount(TimeValue count, TimeScale from, TimeScale to) {
  // The cast makes the count unsigned, so that it never enters the calculation as a negative
  // number.
  return rescale(static_cast<std::uint32_t>(count), from, to);
}

// A track's editTimeScale of 0 means that its edits are counted in the movie's scale.
TimeScale scaleOfEdits(const TrackRecord& track) {
  return track.header.editTimeScale ? track.header.editTimeScale : movieOf(track).header.timeScale;
}

// The sum is made in 64 bits, so that many long edits cannot overflow it. Edits of 600 and 1200 at
// scale 600 make 1800, which at scale 6000 is 18000; that number is held against longestTrack.
bool fitsScale(const TrackRecord& track, TimeScale scale) {
  std::int64_t duration = 0;
  for (const EditEntry& edit : track.edits) duration += edit.duration;
  return rescale(duration, scaleOfEdits(track), scale) <= longestTrack;
}

ErrorCode changeScale(TrackRecord& track, TimeScale scale) {
  const TimeScale from = scaleOfEdits(track);
  if (from == scale) return noError;
  track.header.duration = rescaleEdits(track.edits, from, scale);
  // The cached edit belongs to the old lengths and must not outlive them.
  track.cachedEdit = {};
  markChanged(track);
  return tellHandler(track.handler(), MediaHandlerSetMovieTimeScale, scale);
}

/// A track that came with a scale of its own gets its place in the movie's new one.
ErrorCode settleOwnScale(TrackRecord& track, TimeScale oldScale) {
  TrackHeader& header = track.header;
  // Clearing the track's own scale makes scaleOfEdits answer the movie's from here on.
  if (!std::exchange(header.editTimeScale, 0)) return noError;
  // The header has the new scale by now, so the old one comes as an argument: an offset of 300 at
  // scale 600 becomes 500 at scale 1000.
  const auto pending = static_cast<TimeValue>(rescaleCount(
      std::exchange(header.pendingOffset, 0), oldScale, movieOf(track).header.timeScale));
  const ErrorCode error =
      TrackSetOffset(track.self, endOfSpan(TrackGetOffset(track.self), pending));
  if (mediaTypeOf(track) == soundMediaType) {  // kept: its stored ones don't count
    TrackSetDimensions(track.self, 0, 0);
    TrackSetVolume(track.self, fullMovieVolume);
  }
  return error;
}

// The duration is missing from the list because updateDuration takes it from the tracks
// afterwards.
void rescaleOwnTimes(MovieRecord& movie, TimeScale scale) {
  MovieHeader& header = movie.header;
  const auto convert = [&](TimeValue& time) {
    time = static_cast<TimeValue>(rescaleCount(time, header.timeScale, scale));
  };
  for (TimeValue* time : {&header.selectionTime, &header.selectionDuration, &header.currentTime,
                          &header.posterTime, &header.previewTime, &header.previewDuration})
    convert(*time);
  if (movie.segment.isSet()) {
    convert(movie.segment.start);
    convert(movie.segment.end);
  }
  // This comes last, since convert reads the old scale from the header at each call.
  header.timeScale = scale;
}

ErrorCode setTimeScale(MovieRecord& movie, TimeScale scale) {
  const TimeScale old = movie.header.timeScale;
  // Even an unchanged number leaves work to do while some track still counts its edits in another
  // scale.
  const bool isSettled =
      std::ranges::none_of(movie.tracks, [=](Track track) { return scaleOfEdits(**track) != old; });
  if (scale == old && isSettled) return noError;
  if (scale <= 0) return parameterError;
  // All tracks are tested before the first is changed, so a scale that is too fine for one of them
  // leaves the movie as it was.
  for (const Track track : movie.tracks)
    if (!fitsScale(**track, scale)) return invalidDurationError;
  ErrorCode error =
      forEachTrack(movie, [=](TrackRecord& track) { return changeScale(track, scale); });
  // This happens after an error too, because tracks may already have gone over to the new scale.
  // Only the settling of their own scales is then left out.
  rescaleOwnTimes(movie, scale);
  if (!error)
    error = forEachTrack(movie, [=](TrackRecord& track) { return settleOwnScale(track, old); });
  updateDuration(movie);
  setStopTime(movie);  // the same number may be another time now
  forEachTrack(movie, tellPlayRange);
  movie.display.recompute = true;
  markChanged(movie);
  return error;
}

// The entries made with reporting are those whose function returns an ErrorCode.
constexpr Implementation operations[] = {
    answering<MovieGetPreferredRate, getField<&MovieHeader::preferredRate>>(),
    answering<MovieSetPreferredRate, setField<&MovieHeader::preferredRate>>(),
    answering<MovieGetPreferredVolume, getField<&MovieHeader::preferredVolume>>(),
    answering<MovieSetPreferredVolume, setField<&MovieHeader::preferredVolume>>(),
    answering<MovieGetPosterTime, getField<&MovieHeader::posterTime>>(),
    answering<MovieSetPosterTime, setField<&MovieHeader::posterTime>>(),
    answering<MovieGetPreviewTime,
              getSpan<&MovieHeader::previewTime, &MovieHeader::previewDuration>>(),
    answering<MovieSetPreviewTime, setPreviewTime>(),
    answering<MovieGetSelection,
              getSpan<&MovieHeader::selectionTime, &MovieHeader::selectionDuration>>(),
    reporting<MovieSetSelection, setSelection>(),
    answering<MovieGetDuration, getField<&MovieHeader::duration>>(),
    answering<MovieUpdateDuration, updateDuration>(),
    answering<MovieGetTimeScale, getField<&MovieHeader::timeScale>>(),
    reporting<MovieSetTimeScale, setTimeScale>(),
};
const OperationList settingOperations{operations};

}  // namespace
}  // namespace lumenfold
