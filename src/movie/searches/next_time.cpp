/*
 * Finds where the next edit, sample or other kind of boundary begins in a track, in either
 * direction. The ends of the track and an empty edit list are settled first, and boundaries of
 * edits come from the edit list alone. Other kinds go to the media handler: the search walks edit
 * by edit, maps track time to media time for each question, and bisects the edit to bring the
 * answer back to track time. A handler's error is kept in the search and ends the walk.
 */
#include "movie/searches/next_time.h"

#include <optional>

#include "components/answers.h"
#include "movie/core/clients.h"
#include "movie/editing/edit_lists.h"

namespace lumenfold {
namespace {

// 0 stands both for a time without media and for a handler's error, so callers can't tell the two
// apart.
std::int32_t sampleOf(const TrackRecord& track, TimeValue mediaTime) {
  std::int32_t sample = 0;
  TimeValue start, duration;
  if (mediaTime < 0 ||
      MediaHandlerTimeToSample(track.handler(), mediaTime, &sample, &start, &duration))
    return 0;
  return sample;
}

// Backward without `mayBeHere` the edit around `time` is passed over as a whole: with edits at 0
// and 100, 150 gives 0, and with `mayBeHere` it gives 100.
TimeValue nextEditBoundary(TrackRecord& track, TimeValue time, bool forward, bool mayBeHere) {
  const PlacedEdit edit = editAt(track, time);
  if (forward) return mayBeHere && time == edit.start ? time : edit.end();
  if (mayBeHere) return edit.start;
  return edit.start == 0 ? noBoundary : editAt(track, edit.start - 1).start;
}

/// Asks the media handler, edit by edit.
class MediaSearch {
 public:
  // `boundaryMayBeHere` is taken out because `ask` sets it anew for each question; the described
  // time stays that of `origin` however far the walk goes.
  MediaSearch(TrackRecord& track, std::uint16_t flags, FixedPoint rate, TimeValue origin)
      : track_(track),
        flags_(flags & ~boundaryMayBeHere),
        rate_(rate),
        describedTime_(mediaTimeAt(track, origin)) {}

  TimeValue forward(TimeValue time, bool mayBeHere) {
    while (time < track_.header.duration) {
      const PlacedEdit edit = editAt(track_, time);
      if (!isEmpty(edit)) {
        const auto found = forwardIn(edit, time, mayBeHere);
        // A failed question also comes back empty. Without this check the walk would go on, and a
        // later success would clear the failure.
        if (failed_) return noBoundary;
        if (found) return *found;
      }
      // A later edit is entered at its start, which is itself an answer unless descriptions are
      // sought.
      mayBeHere |= beginsWithEdits();
      time = edit.end();
    }
    return track_.header.duration;
  }

  TimeValue backward(TimeValue time, bool mayBeHere) {
    while (time >= 0 && !failed_) {
      const PlacedEdit edit = editAt(track_, time);
      if (!isEmpty(edit))
        if (const auto found = backwardIn(edit, time, mayBeHere)) return *found;
      mayBeHere |= beginsWithEdits();
      // The first edit starts at 0, so this gives -1 and ends the loop.
      time = edit.start - 1;
    }
    return noBoundary;
  }

 private:
  /// A description may go on from one edit into the next.
  bool beginsWithEdits() const { return !(flags_ & boundaryOfDescription); }

  TimeValue ask(TimeValue time, bool mayBeHere) {
    const TimeValue mediaTime = mediaTimeAt(track_, time);
    TimeValue found = noBoundary;
    if (mediaTime < 0) return found;
    const auto error = errorOf(
        MediaHandlerFindBoundary(track_.handler(), flags_ | (mayBeHere ? boundaryMayBeHere : 0),
                                 mediaTime, rate_, &found, 0, describedTime_));
    failed_ = error != noError;
    reportMovieError(error);
    return failed_ ? noBoundary : found;
  }

  /// The first time from `low` on at which the edit has reached a media time; `high` if not before.
  TimeValue firstShowing(const PlacedEdit& edit, TimeValue mediaTime, TimeValue low,
                         TimeValue high) const {
    // Bisects, which needs media time not to fall within the edit. With two media units to each
    // unit of track time from 0, media time 5 is first reached at 3, where the media stands at 6.
    while (low < high) {
      const TimeValue middle = low + (high - low) / 2;
      if (mediaTimeAfter(track_, edit, middle - edit.start) >= mediaTime) {
        high = middle;
      } else {
        low = middle + 1;
      }
    }
    return low;
  }

  std::optional<TimeValue> forwardIn(const PlacedEdit& edit, TimeValue time, bool mayBeHere) {
    TimeValue found, earliest = time;
    if (!(flags_ & boundariesOfSamples)) {
      found = ask(time, mayBeHere);
    } else {
      if (mayBeHere && time == edit.start) return time;
      // What begins at a time is what is new after the unit before it.
      const TimeValue passed = mayBeHere ? time - 1 : time;
      found = ask(passed, false);
      if (found <= mediaTimeAt(track_, passed)) return std::nullopt;
      earliest = passed + 1;
    }
    if (found == noBoundary) return std::nullopt;
    const TimeValue shown = firstShowing(edit, found, earliest, edit.end());
    // Reaching the edit's end means that the boundary lies in media this edit doesn't show.
    return shown < edit.end() ? std::optional(shown) : std::nullopt;
  }

  std::optional<TimeValue> backwardIn(const PlacedEdit& edit, TimeValue time, bool mayBeHere) {
    if (mayBeHere && time == edit.start && flags_ & boundariesOfSamples) return time;
    const TimeValue found = ask(time, mayBeHere);
    if (found == noBoundary) return std::nullopt;
    // An edit may cut into a sample. If it begins at media time 50 in a sample that begins at 40,
    // the answer 40 still counts and becomes the edit's start; an earlier sample doesn't.
    if (found < edit.mediaTime && sampleOf(track_, found) != sampleOf(track_, edit.mediaTime))
      return std::nullopt;
    return firstShowing(edit, found, edit.start, time);
  }

  TrackRecord& track_;
  const std::uint16_t flags_;
  const FixedPoint rate_;
  const TimeValue describedTime_;
  bool failed_ = false;
};

}  // namespace

TimeValue nextTime(TrackRecord& track, std::uint16_t flags, TimeValue time, FixedPoint rate,
                   TimeValue origin) {
  const bool forward = rate >= 0;
  bool mayBeHere = flags & boundaryMayBeHere;
  const bool passesSyncSample = !forward && !mayBeHere && flags & boundaryOfSyncSample;
  const TimeValue duration = track.header.duration;
  if (time == duration) {
    if (mayBeHere && flags & boundaryOfEdit) return time;
    if (forward) return noBoundary;
    // The end holds no sample, so a backward search starts on the last unit and may find its
    // answer there.
    --time;
    mayBeHere = true;
  }
  if (time < 0 || time >= duration || track.edits.empty()) return forward ? duration : noBoundary;
  if (flags & boundaryOfEdit)
    return nextEditBoundary(track, time, forward, mayBeHere || passesSyncSample);
  if (!track.handler()) return noBoundary;

  MediaSearch search(track, flags, rate, origin);
  if (forward) {
    const TimeValue found = search.forward(time, mayBeHere);
    return found == origin && !mayBeHere ? found + 1 : found;
  }
  const bool passesSample =
      !mayBeHere && flags & boundariesOfSamples && mediaTimeAt(track, time) >= 0;
  if (!passesSample && !passesSyncSample) return search.backward(time, mayBeHere);
  // The first search finds the start of what shows now, the second what comes before it. With
  // samples at 0, 10 and 20, time 25 gives 20, then 10. From a start of 0 the second begins at -1
  // and finds nothing.
  const TimeValue own = search.backward(time, true);
  return own == noBoundary ? noBoundary : search.backward(own - 1, true);
}

std::int32_t sampleNumberAt(TrackRecord& track, TimeValue time) {
  return sampleOf(track, mediaTimeAt(track, time));
}

}  // namespace lumenfold
