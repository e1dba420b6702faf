// A track's time and its media's: what the edits say, and spans from one scale into another.

#include <lumenfold/media.h>
#include <lumenfold/movie_editing.h>
#include <lumenfold/movies.h>
#include <lumenfold/tracks.h>

#include <numeric>
#include <optional>

#include "frame/math/fixed_math.h"
#include "frame/math/rescaling.h"
#include "movie/core/record_operations.h"
#include "movie/core/telling_handlers.h"
#include "movie/editing/edit_lists.h"

namespace lumenfold {
namespace {

// ---- Spans -------------------------------------------------------------------------------------

std::int64_t timesRatio(std::int64_t value, FixedPoint numerator, FixedPoint denominator) {
  Wide64 wide = toWide(value);
  ScaleWide(&wide, numerator, denominator);
  return toInteger(wide);
}

/// A span in another scale, and at another pace. That is reckoned in the finer of the two scales.
TimeValue convertAtPace(std::int64_t span, TimeScale from, TimeScale to, FixedPoint numerator,
                        FixedPoint denominator) {
  return static_cast<TimeValue>(numerator == denominator ? rescale(span, from, to)
                                : from > to
                                    ? rescale(timesRatio(span, numerator, denominator), from, to)
                                    : timesRatio(rescale(span, from, to), numerator, denominator));
}

FixedPoint paceOf(FixedPoint rate) { return rate == 0 ? fixedOne : rate; }

TimeValue toMediaDuration(TrackRecord& track, TimeValue span, FixedPoint rate) {
  if (rate == holdingRate) return 0;
  const TimeScale from = movieOf(track).header.timeScale;
  return convertAtPace(span, from, track.media ? (*track.media)->header.timeScale : from,
                       paceOf(rate), fixedOne);
}

TimeValue toMovieDuration(MediaRecord& media, TimeValue span, FixedPoint rate) {
  return convertAtPace(span, media.header.timeScale, movieOf(media).header.timeScale, fixedOne,
                       paceOf(rate));
}

template <typename Record>
TimeValue convertDuration(Record& from, Record** to, TimeValue span) {
  if (to)
    return static_cast<TimeValue>(rescale(span, from.header.timeScale, (*to)->header.timeScale));
  reportNull(to);
  return 0;
}

TimeValue convertTrackDuration(TrackRecord& from, Track to, TimeValue span) {
  if (to) return convertDuration(movieOf(from), (*to)->movie, span);
  reportNull(to);
  return 0;
}

ErrorCode setMediaTimeScale(MediaRecord& media, TimeScale scale) {
  if (scale < 1) return parameterError;
  const TimeScale old = std::exchange(media.header.timeScale, scale);
  if (old == scale) return noError;
  tellHandler(media.handler, MediaHandlerSetMediaTimeScale, scale);
  markChanged(media);
  const TimeValue duration = trackOf(media).header.duration;
  const ErrorCode error =
      TrackScaleEditRange(media.track, 0, duration, duration, divideFixed(old, scale), false);
  TrackEditsChanged(media.track, 0, duration);
  return error;
}

// ---- Edits -------------------------------------------------------------------------------------

std::int32_t editIndexAt(TrackRecord& track, TimeValue time) {
  if (time < 0 || time >= track.header.duration) return 0;
  std::int32_t index = 0;
  std::int64_t end = 0;
  for (const EditEntry& edit : track.edits) {
    ++index;
    if ((end += edit.duration) > time) break;
  }
  return index;
}

ErrorCode getEditInfo(Track track, std::int32_t index, TimeValue* start, TimeValue* duration,
                      TimeValue* mediaTime, TimeValue* mediaDuration, FixedPoint* rate) {
  if (!track) return invalidTrackError;
  const std::vector<EditEntry>& edits = (*track)->edits;
  if (index < 1 || index > std::ssize(edits)) return editIndexError;
  const auto edit = edits.begin() + (index - 1);
  if (start)
    *start = std::accumulate(edits.begin(), edit, 0, [](TimeValue sum, const EditEntry& each) {
      return endOfSpan(sum, each.duration);
    });
  giveOut(duration, edit->duration);
  giveOut(mediaTime, edit->mediaTime);
  giveOut(mediaDuration, toMediaDuration(**track, edit->duration, edit->rate));
  giveOut(rate, edit->rate);
  return noError;
}

FixedPoint editRateAt(TrackRecord& track, TimeValue time) {
  if (const std::int32_t index = editIndexAt(track, time))
    return track.edits.begin()[index - 1].rate;
  reportMovieError(invalidTimeError);
  return 0;
}

bool beginsEmpty(const TrackRecord& track) {
  return !track.edits.empty() && isEmpty(track.edits.front());
}

TimeValue getOffset(TrackRecord& track) {
  return beginsEmpty(track) ? track.edits.front().duration : 0;
}

ErrorCode setOffset(TrackRecord& track, TimeValue offset) {
  if (offset < 0) return invalidDurationError;
  if (!beginsEmpty(track)) return offset ? TrackInsertEmptySegment(track.self, 0, offset) : noError;
  const TimeValue old = getOffset(track);
  const std::int64_t duration = std::int64_t{track.header.duration} - old + offset;
  if (duration > std::numeric_limits<TimeValue>::max()) return invalidDurationError;
  track.header.duration = static_cast<TimeValue>(std::max<std::int64_t>(duration, offset));
  if (offset)
    track.edits.front().duration = offset;
  else
    track.edits.erase(track.edits.begin());
  TrackEditsChanged(track.self, 0, std::max(old, offset));
  return noError;
}

/// Where in the edit a sample begins, or else where it ends; in media time from the edit's start.
std::optional<TimeValue> placeInEdit(TrackRecord& track, const EditEntry& edit,
                                     TimeValue sampleTime, TimeValue sampleDuration) {
  if (isEmpty(edit)) return std::nullopt;
  const TimeValue length = std::max(toMediaDuration(track, edit.duration, edit.rate), 1);
  const std::int64_t start = std::int64_t{sampleTime} - edit.mediaTime,
                     end = start + sampleDuration;
  if (start >= 0 && start < length) return static_cast<TimeValue>(start);
  if (end > 0 && end < length) return static_cast<TimeValue>(end);
  return std::nullopt;
}

ErrorCode findSampleIdTime(TrackRecord& track, std::uint32_t id, TimeValue time,
                           std::int32_t direction, TimeValue* out) {
  if (time < 0 || time > track.header.duration) return invalidTrackError;
  if (!out) return parameterError;
  std::int32_t sample = 0;
  TimeValue sampleTime = 0, sampleDuration = 0;
  if (const ErrorCode error = MediaFindSampleById(track.media, id, &sample)) return error;
  if (const ErrorCode error = MediaSampleToTime(track.media, sample, &sampleTime, &sampleDuration))
    return error;
  std::int32_t index = editIndexAt(track, std::min(time, track.header.duration - 1));
  if (index == 0) return editIndexError;
  for (; index >= 1 && index <= std::ssize(track.edits); index += direction < 0 ? -1 : 1) {
    const EditEntry edit = track.edits.begin()[index - 1];
    const std::optional<TimeValue> place = placeInEdit(track, edit, sampleTime, sampleDuration);
    if (!place) continue;
    getEditInfo(track.self, index, out, nullptr, nullptr, nullptr, nullptr);
    *out = endOfSpan(*out, toMovieDuration(**track.media, *place, edit.rate));
    break;
  }
  return noError;
}

ErrorCode findSampleIdTimeOrNone(Track track, std::uint32_t id, TimeValue time,
                                 std::int32_t direction, TimeValue* out) {
  giveOut(out, -1);
  return track ? reportMovieError(findSampleIdTime(**track, id, time, direction, out))
               : reportNull(track);
}

constexpr Implementation operations[] = {
    answering<TrackMovieToMediaDuration, toMediaDuration>(),
    answering<MediaToMovieDuration, toMovieDuration>(),
    answering<MediaConvertDuration, convertDuration<MediaRecord>>(),
    answering<MovieConvertDuration, convertDuration<MovieRecord>>(),
    answering<TrackConvertDuration, convertTrackDuration>(),
    answering<MediaGetTimeScale>([](MediaRecord& media) { return media.header.timeScale; }),
    reporting<MediaSetTimeScale, setMediaTimeScale>(),
    answering<MediaGetDuration>([](MediaRecord& media) { return media.header.duration; }),
    reporting<MediaSetDuration>(
        [](MediaRecord& media, TimeValue duration) { media.header.duration = duration; }),
    answering<TrackGetDuration>([](TrackRecord& track) { return track.header.duration; }),
    answering<TrackGetOffset, getOffset>(),
    reporting<TrackSetOffset, setOffset>(),
    answering<TrackGetEditCount>(
        [](TrackRecord& track) { return static_cast<std::int32_t>(track.edits.size()); }),
    answering<TrackGetEditIndexAtTime, editIndexAt>(),
    implements<TrackGetEditInfo, getEditInfo>(),
    answering<TrackGetEditRateAtTime, editRateAt>(),
    implements<TrackFindSampleIdTime, findSampleIdTimeOrNone>(),
};
const OperationList trackTimeOperations{operations};

}  // namespace
}  // namespace lumenfold
