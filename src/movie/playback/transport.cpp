// Starting, stopping and moving a movie. Its time base has the real rate and time; two callbacks on
// it carry to the media handlers what others do to it.

#include <lumenfold/media.h>
#include <lumenfold/movie_searches.h>
#include <lumenfold/movies.h>
#include <lumenfold/resources.h>

#include "movie/core/media_attachment.h"
#include "movie/core/record_handles.h"
#include "movie/core/record_operations.h"
#include "movie/core/telling_handlers.h"
#include "movie/display/display.h"
#include "movie/time/time_records.h"

namespace lumenfold {
namespace {

// Runs a movie by way of its time base and tells the handlers of its enabled tracks about each new
// rate or jump. A change made here cancels the pending callback, alters the time base and then
// calls followRate or followJump directly; a change made elsewhere reaches the same two functions
// as callbacks. Each of them schedules its callback again. What has been prerolled is remembered
// as a rate and a time, and a start from rest uses that memory to avoid prerolling twice. Playing
// the preview borrows the movie's mode, segment and rate, and puts them back afterwards.
TimeValue getTime(MovieRecord& movie, ScaledTime* out) {
  return TimeBaseGetTime(movie.timeBase, movie.header.timeScale, out);
}

// ---- Following the time base -------------------------------------------------------------------

void watch(TimeCallback callback, TimeCallbackProc procedure, MovieRecord& movie) {
  // The reference is the record's own address, so the callbacks must be gone before the record is.
  // A null callback is passed over, which lets the follow functions run before getTimeBase has
  // made any.
  if (callback) TimeCallbackSchedule(callback, procedure, toWord(&movie), 0, 0, 0);
}

void followRate(TimeCallback, Word reference) {
  MovieRecord& movie = *fromWord<MovieRecord*>(reference);
  watch(movie.rateCallback, followRate, movie);  // first, so that no change slips through
  movie.rate = TimeBaseGetRate(movie.timeBase);
  const FixedPoint effective = TimeBaseGetEffectiveRate(movie.timeBase);
  // The movie still has its old effective rate during this call; the new one is stored after it.
  MovieNoteRateDirection(movie.self, effective);
  movie.effectiveRate = effective;
  tellEnabledTracks(movie, MediaHandlerSetRate, effective);
}

/// Without a callback the jump is the movie's own, and its display stays for as long as it holds.
void followJump(TimeCallback callback, Word reference) {
  MovieRecord& movie = *fromWord<MovieRecord*>(reference);
  watch(movie.jumpCallback, followJump, movie);
  if (callback) movie.display.recompute = true;
  // The movie may have landed in another edit, so each track has to look its edit up again.
  for (const Track track : movie.tracks) (*track)->cachedEdit = {};
  tellEnabledTracks(movie, MediaHandlerTimeChanged);
}

TimeBase getTimeBase(MovieRecord& movie) {
  // The rate callback doubles as the sign that this has been done. If it could not be made, the
  // next call tries again.
  if (movie.rateCallback) return movie.timeBase;
  // No callback has kept this copy up to date so far, so it is read once here.
  movie.effectiveRate = TimeBaseGetEffectiveRate(movie.timeBase);
  movie.rateCallback = TimeCallbackNew(movie.timeBase, callbackOnRateChange);
  watch(movie.rateCallback, followRate, movie);
  if (!movie.jumpCallback) movie.jumpCallback = TimeCallbackNew(movie.timeBase, callbackOnTimeJump);
  watch(movie.jumpCallback, followJump, movie);
  return movie.timeBase;
}

// The fields are emptied as the callbacks go, so a later getTimeBase makes new ones and watch
// ignores the missing ones until then.
void disposeTimeCallbacks(MovieRecord& movie) {
  TimeCallbackDispose(std::exchange(movie.rateCallback, nullptr));
  TimeCallbackDispose(std::exchange(movie.jumpCallback, nullptr));
}

/// Not when the time base that the movie followed has gone.
bool isDriven(const MovieRecord& movie) {
  return TimeBaseGetMaster(movie.timeBase) || TimeBaseGetClock(movie.timeBase);
}

/// A handler that answers an error may still leave a clock, which serves when no other does.
void chooseMasterClock(MovieRecord& movie, Word) {
  InstanceReference clock = 0;
  Track owner = nullptr;
  for (const Track track : movie.tracks) {
    // With the movie being disposed of, each track is passed over, which leaves no owner and no
    // clock.
    if (movie.disposing || !(*track)->handler() || (*(*track)->media)->excludedFromMasterClock)
      continue;
    InstanceReference offered = 0;
    const std::int32_t answer = MediaHandlerGetClock((*track)->handler(), &offered);
    if (!offered) continue;
    clock = offered;
    owner = track;
    // An answer of noError ends the search. Without one the loop runs on, and the last clock
    // offered is the one that is used.
    if (answer == noError) break;
  }
  // The clock is set when a track supplied it before, when one supplies it now, or when nothing
  // drives the time base. Otherwise the time base follows something that no track gave it, and
  // that stays.
  if (std::exchange(movie.masterClockTrack, owner) || owner || !isDriven(movie))
    MovieSetMasterClock(movie.self, clock, nullptr);
}

// ---- Rate and time -----------------------------------------------------------------------------

ErrorCode setActive(MovieRecord& movie, bool active) {
  if (std::exchange(movie.active, active) == active) return noError;
  if (!active) {
    MovieDisplay& display = movie.display;
    display.recompute = true;
    // The tracks are about to be disabled, so an earlier preroll no longer counts and the next
    // start makes a new one.
    movie.prerolledRate = 0;
    for (ScanRegion*** region :
         {&display.movieBounds, &display.bounds, &display.visible, &movie.composition.region})
      replaceRegion(*region);
    MovieReleaseCompositionBuffer(movie.self, true);
  }
  return tellEnabledTracks(movie, MediaHandlerSetEnabled, active);
}

// A rate of 0 stands for the preferred rate. Disabled tracks are passed over, and the display is
// worked out for the time to be prerolled, which need not be the current one.
ErrorCode prerollTracks(Movie given, TimeValue time, FixedPoint rate) {
  if (!given) return reportNull(given);
  MovieRecord& movie = **given;
  runIfDue(movie.jumpCallback);  // told later, it would undo the preroll
  if (rate == 0) rate = movie.header.preferredRate;
  recomputeDisplay(movie, time);
  const ErrorCode error = forEachTrack(movie, [&](TrackRecord& track) {
    if (!track.enabled()) return noError;
    sendGeometry(track, track.display.resendMatrix, movie.display.recompute);
    return tellHandler(track.handler(), MediaHandlerPreroll, time, rate);
  });
  // The handlers hear that prerolling is complete even when one of them answered an error.
  tellEnabledTracks(movie, MediaHandlerPrerollComplete);
  movie.display.recompute = false;
  // Kept for getReadyToStart and setTime, which compare against it to see whether this preroll can
  // still be used.
  movie.prerolledRate = rate;
  movie.prerolledTime = time;
  return error;
}

ErrorCode preroll(MovieRecord& movie, TimeValue time, FixedPoint rate) {
  // Callers of this entry ask for the preferred rate with 1, which prerollTracks expects as 0.
  constexpr FixedPoint meansPreferred = 1;
  return prerollTracks(movie.self, time, rate == meansPreferred ? 0 : rate);
}

void getReadyToStart(MovieRecord& movie, FixedPoint rate) {
  runIfDue(movie.jumpCallback);
  if (movie.prerolledRate != rate) {
    // Hosts that bring this kind of resource start movies without activating them.
    if (!movie.active && CountResourcesOfType("XCOD"_4cc) > 0) MovieSetActive(movie.self, true);
    MoviePreroll(movie.self, getTime(movie, nullptr), rate);
  }
  // A preroll serves one start only; after that the movie has moved on.
  movie.prerolledRate = 0;
}

void setRate(MovieRecord& movie, FixedPoint rate) {
  // Without a master or a clock the time base would have nothing to run by, so one is chosen
  // before the rate is set.
  if (rate != 0 && !isDriven(movie)) MovieChooseMasterClock(movie.self, 0);
  // The movie's copy lags until its next turn when somebody else has changed the time base.
  if (rate == movie.rate && rate == TimeBaseGetRate(movie.timeBase)) return;
  // Only a start from rest prerolls; going from one running rate to another does not.
  if (rate != 0 && movie.rate == 0) getReadyToStart(movie, rate);
  // The handlers are told directly below. A callback left pending would tell them a second time,
  // and followRate schedules it again anyway.
  TimeCallbackCancel(movie.rateCallback);
  TimeBaseSetRate(movie.timeBase, rate);
  followRate(nullptr, toWord(&movie));
}

// An error from activation ends the call, but one from prerolling is only returned: the movie
// starts all the same. The preroll leaves prerolledRate at the preferred rate, so setRate finds it
// equal and does not preroll again.
ErrorCode start(MovieRecord& movie) {
  if (const ErrorCode error = setActive(movie, true)) return error;
  const ErrorCode error = prerollTracks(movie.self, getTime(movie, nullptr), 0);
  setRate(movie, movie.header.preferredRate);
  return error;
}

// A preroll outlives this call only if the movie stood at the prerolled time before and stands
// there afterwards. Prerolled and standing at 300, a move to 300 keeps it and a move to 450 drops
// it.
void setTime(MovieRecord& movie, const ScaledTime* time) {
  TimeCallbackCancel(movie.jumpCallback);
  const TimeValue before = getTime(movie, nullptr);
  if (movie.prerolledTime != before) movie.prerolledRate = 0;
  TimeBaseSetTime(movie.timeBase, time);
  // The time is read back, not taken from the argument, because the time base may hold it within
  // its range.
  const TimeValue after = getTime(movie, nullptr);
  if (after != movie.prerolledTime) movie.prerolledRate = 0;
  followJump(nullptr, toWord(&movie));
}

void setTimeValue(MovieRecord& movie, TimeValue value) {
  const ScaledTime time{value, movie.header.timeScale, movie.timeBase};
  setTime(movie, &time);
}

template <const auto& GetEnd>
void goTo(MovieRecord& movie) {
  setTimeValue(movie, GetEnd(movie.timeBase, movie.header.timeScale, nullptr));
}

// The end that counts depends on the direction: the stop for a rate of 0 or more, the start for a
// negative one.
bool isDone(MovieRecord& movie) {
  return TimeBaseRefreshTime(movie.timeBase, nullptr) ==
         (movie.rate >= 0 ? timeHeldAtStop : timeHeldAtStart);
}

void setVolume(MovieRecord& movie, std::int16_t volume) {
  movie.volume = volume;
  // Each handler gets its track's effective volume, not the number given for the movie.
  forEachTrack(movie, [](TrackRecord& track) {
    tellHandler(track.handler(), MediaHandlerSetVolume, effectiveVolume(track));
  });
}

ErrorCode setMediaFlags(MovieRecord& movie, std::uint32_t value, std::uint32_t mask) {
  return forEachTrack(movie, [=](TrackRecord& track) {
    // A track without media counts as a success.
    return static_cast<ErrorCode>(track.media ? MediaSetFlags(track.media, value, mask) : noError);
  });
}

// ---- The preview -------------------------------------------------------------------------------

void setPreviewMode(MovieRecord& movie, bool preview) {
  // Asking for the mode that is already on changes nothing.
  if (preview == (movie.usage == trackInPreview)) return;
  if (preview)
    changeUsage(movie, trackInPreview, movie.header.previewTime, movie.header.previewDuration);
  else
    changeUsage(movie, trackInMovie, -1, 0);
}

/// False when a procedure of the client's has disposed of the movie.
bool playToEnd(MovieRecord& movie, PreviewStopProc stop, Word reference) {
  const MovieWatch watched(movie);
  setRate(movie, fixedOne);
  for (bool stopped = false; !stopped;) {
    TaskMovies(movie.self, 0);
    // TaskMovies and the stop procedure can both run code of the client's, so the movie is looked
    // for after each of them, before its record is touched again.
    if (!watched.alive()) return false;
    // The stop procedure may be null, and it is not asked once there is an error or the movie has
    // reached its end.
    stopped = movieErrorWord() || isDone(movie) || (stop && stop(reference));
    if (!watched.alive()) return false;
  }
  return true;
}

void playPreview(MovieRecord& movie, PreviewStopProc stop, Word reference) {
  if (movieErrorWord()) return;
  // All of this is read before the mode changes, because entering the preview replaces the play
  // segment.
  const bool wasPreview = movie.usage == trackInPreview;
  const TimeValue time = getTime(movie, nullptr);
  const FixedPoint rate = movie.rate;
  const PlaySegment segment = movie.segment;
  setPreviewMode(movie, true);
  goTo<TimeBaseGetStartTime>(movie);
  // After an earlier error nothing is played, but the state is still put back. When playToEnd
  // answers false there is no movie left to put it back into.
  if (!movieErrorWord() && !playToEnd(movie, stop, reference)) return;
  if (rate == 0) setRate(movie, 0);
  setPreviewMode(movie, wasPreview);
  // The call takes a length, so a segment from 100 to 400 goes back as 100 and 300.
  MovieSetPlaySegment(movie.self, segment.start, segment.end - segment.start);
  // Only a movie that was running returns to its old time and rate.
  if (rate == 0) return;
  setTimeValue(movie, time);  // only now: the preview's range would hold it back
  setRate(movie, rate);
}

constexpr Implementation operations[] = {
    answering<MovieGetTimeBase, getTimeBase>(),
    answering<MovieDisposeTimeCallbacks, disposeTimeCallbacks>(),
    answering<MovieChooseMasterClock, chooseMasterClock>(),
    answering<MovieSetMasterTimeBase>(
        [](MovieRecord& movie, TimeBase master, const ScaledTime* zero) {
          TimeBaseSetMaster(movie.timeBase, master, zero);
          // Else it would leave its master when that track goes.
          if (TimeBaseGetMaster(movie.timeBase)) movie.masterClockTrack = nullptr;
        }),
    reporting<MovieSetMasterClock>(
        [](MovieRecord& movie, ComponentReference clock, const ScaledTime* zero) {
          return TimeBaseSetClock(movie.timeBase, clock, zero);
        }),
    reporting<MovieSetActive, setActive>(),
    answering<MovieIsActive, &MovieRecord::active>(),
    implements<MoviePrerollTracks, prerollTracks>(),
    reporting<MoviePreroll, preroll>(),
    reporting<MovieStart, start>(),
    answering<MovieStop>([](MovieRecord& movie) { setRate(movie, 0); }),
    answering<MovieSetRate, setRate>(),
    answering<MovieGetRate, &MovieRecord::rate>(),
    answering<MovieGetEffectiveRate, &MovieRecord::effectiveRate>(),
    answering<MovieGetTime, getTime>(),
    answering<MovieSetTime, setTime>(),
    answering<MovieSetTimeValue, setTimeValue>(),
    answering<MovieGoToStart, goTo<TimeBaseGetStartTime>>(),
    answering<MovieGoToEnd, goTo<TimeBaseGetStopTime>>(),
    answering<MovieIsDone, isDone>(),
    answering<MovieGetVolume, &MovieRecord::volume>(),
    answering<MovieSetVolume, setVolume>(),
    reporting<MovieSetMediaFlags, setMediaFlags>(),
    answering<MovieIsPreviewMode>([](MovieRecord& movie) { return movie.usage == trackInPreview; }),
    answering<MovieSetPreviewMode, setPreviewMode>(),
    reporting<MoviePlayPreview, playPreview>(),
};
const OperationList transportOperations{operations};

}  // namespace
}  // namespace lumenfold
