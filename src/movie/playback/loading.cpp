// Bringing the samples of a span into memory before they are played.

#include <lumenfold/media.h>
#include <lumenfold/movie_progress.h>
#include <lumenfold/movie_searches.h>
#include <lumenfold/movies.h>
#include <lumenfold/tracks.h>

#include "frame/math/rescaling.h"
#include "movie/core/record_operations.h"
#include "movie/core/telling_handlers.h"
#include "movie/editing/progress.h"

namespace lumenfold {
namespace {

// Marks the first range of a load. It is taken off after that, so that the progress doesn't start
// over with each edit or step.
constexpr auto firstOfLoading = static_cast<std::uint32_t>(loadRestartProgress);

ErrorCode loadMediaRange(MediaRecord& media, TimeValue time, TimeValue duration,
                         std::uint32_t flags) {
  return tellHandler(media.handler, MediaHandlerLoadRange, time, duration,
                     static_cast<std::int32_t>(flags));
}

ErrorCode finishLoading(Media media) {
  return media ? tellHandler((*media)->handler, MediaHandlerEndLoading) : invalidMediaError;
}

ErrorCode loadMedia(MediaRecord& media, TimeValue time, TimeValue duration, std::uint32_t flags) {
  // A time right at the end is allowed and leaves a duration of 0. In a media of 600, a request
  // for 200 from 500 is cut to 100.
  if (time < 0 || time > media.header.duration) return invalidTimeError;
  duration = std::min(duration, media.header.duration - time);
  const ProgressScope progress(movieOf(media), progressLoadMedia, [&] {
    std::int32_t size = 0;
    tellHandler(media.handler, MediaHandlerGetDataSize, time, duration, &size);
    return size;
  });
  const ErrorCode error = loadMediaRange(media, time, duration, flags | firstOfLoading);
  // The handler is told of the end after a failure too; only the error of the loading itself is
  // returned.
  finishLoading(media.self);
  return error;
}

// Goes through the edits that the span touches and asks the media's handler for the part of each
// that lies inside. An error doesn't stop it: the other edits are still loaded, and the first
// error is returned.
ErrorCode loadTrackRange(TrackRecord& track, TimeValue time, TimeValue duration,
                         std::uint32_t flags) {
  // A negative time is moved to 0 without shortening the duration.
  const TimeValue start = std::max(time, 0), end = endOfSpan(start, std::max(duration, 0));
  std::int32_t index = TrackGetEditIndexAtTime(track.self, start);
  TimeValue editStart = 0;
  // A track without media, or a start for which there is no edit, has nothing to load, which is no
  // error.
  if (!track.media ||
      TrackGetEditInfo(track.self, index, &editStart, nullptr, nullptr, nullptr, nullptr))
    return noError;
  ErrorCode first = noError;
  // The body runs before the first test, so a span of length 0 still reaches the handler if its
  // edit isn't empty.
  do {
    const EditEntry edit = track.edits.begin()[index - 1];
    const TimeValue editEnd = endOfSpan(editStart, edit.duration);
    if (!isEmpty(edit)) {
      // Negative spans count as 0: an edit that begins after the start or stops before the end
      // isn't trimmed on that side.
      const auto inMedia = [&](TimeValue span) -> std::int64_t {
        return TrackMovieToMediaDuration(track.self, std::max(span, 0), edit.rate);
      };
      // With equal time scales, rate 1 and an edit of 1000 from 0, the span from 200 to 500 gives
      // 200 before and 500 after: 300 are loaded, from 200 on.
      const std::int64_t before = inMedia(start - editStart), after = inMedia(editEnd - end);
      keepFirst(first, loadMediaRange(**track.media, toTimeValue(edit.mediaTime + before),
                                      toTimeValue(inMedia(edit.duration) - before - after), flags));
      // Only an edit with samples uses the flag up; an empty one in front must not, as the handler
      // hasn't seen it yet.
      flags &= ~firstOfLoading;
    }
    editStart = editEnd;
  } while (editStart < end && ++index <= std::ssize(track.edits));
  return first;
}

// As part of more it shows no progress and doesn't end the loading: both are left to the caller.
ErrorCode loadTrack(TrackRecord& track, TimeValue time, TimeValue duration, std::uint32_t flags) {
  if (flags & loadAsPartOfMore)
    return loadTrackRange(track, time, duration, flags | firstOfLoading);
  const ProgressScope progress(movieOf(track), progressLoadTrack,
                               [&] { return TrackGetDataSizeInRange(track.self, time, duration); });
  const ErrorCode error = loadTrackRange(track, time, duration, flags | firstOfLoading);
  finishLoading(track.media);
  return error;
}

/// In steps of two seconds, so that the tracks of one file are read side by side.
ErrorCode loadMovie(MovieRecord& movie, TimeValue time, TimeValue duration, std::uint32_t flags) {
  constexpr std::uint32_t inOneStep =
      loadStopKeeping | loadRelease | loadAroundStart | loadAroundEnd;
  const ProgressScope progress(movie, progressLoadMovie,
                               [&] { return MovieGetDataSizeInRange(movie.self, time, duration); });
  const TimeScale second = movie.header.timeScale;
  // With a time scale of 600 a step is 1200. The flags in inOneStep take the whole duration at
  // once, since smaller steps would each have a start and an end of their own.
  const TimeValue step = flags & inOneStep ? duration : endOfSpan(second, second);
  const TimeValue last = std::min(endOfSpan(time, duration), movie.header.duration);
  ErrorCode error = noError;
  std::uint32_t stepFlags = flags | firstOfLoading;
  // Counted in 64 bits, so that adding a step near the largest TimeValue can't overflow. A span of
  // 3000 from 0 is read at 0, 1200 and 2400; the last step isn't shortened.
  for (std::int64_t at = time; at <= last && !error; at += step) {
    error = forEachTrack(movie, [&](TrackRecord& track) {
      return track.enabled() ? loadTrackRange(track, static_cast<TimeValue>(at), step, stepFlags)
                             : noError;
    });
    stepFlags &= ~firstOfLoading;
    // A step of 0 would never get past `last`; one round has to do.
    if (step < 1) break;
  }
  // The enabled tracks are told of the end after a failed step too, and that step's error is the
  // one kept.
  keepFirst(error, tellEnabledTracks(movie, MediaHandlerEndLoading));
  return error;
}

// Only stores the settings in the track and marks it changed; nothing is loaded here.
void setLoadSettings(TrackRecord& track, TimeValue start, TimeValue duration, std::uint32_t flags,
                     std::uint32_t hints) {
  track.load = {start, duration, flags, hints};
  markChanged(track);
}

void getLoadSettings(TrackRecord& track, TimeValue* start, TimeValue* duration,
                     std::uint32_t* flags, std::uint32_t* hints) {
  giveOut(start, track.load.preloadStart);
  giveOut(duration, track.load.preloadDuration);
  giveOut(flags, track.load.preloadFlags);
  giveOut(hints, track.load.defaultHints);
}

constexpr Implementation operations[] = {
    reporting<MediaLoadRange, loadMediaRange>(),
    implements<MediaLoadFinish, finishLoading>(),
    reporting<MediaLoadIntoMemory, loadMedia>(),
    reporting<TrackLoadRange, loadTrackRange>(),
    reporting<TrackLoadIntoMemory, loadTrack>(),
    reporting<MovieLoadRange, loadMovie>(),
    reporting<TrackSetLoadSettings, setLoadSettings>(),
    answering<TrackGetLoadSettings, getLoadSettings>(),
};
const OperationList loadingOperations{operations};

}  // namespace
}  // namespace lumenfold
