/*
 * Turns a controller's actions into calls on its movie: playing, stepping, looping, selecting and
 * limiting play to what is loaded. Helpers such as goTo, stop and selectBetween only send actions
 * through perform, while play, goToTime and the setSelection functions carry them out. The
 * client's filter can take the movie away during an action, so code that goes on afterwards tests
 * c.movie again. The controller lends the movie a play segment for a selection or a partly loaded
 * movie and keeps the movie's own one to give back. Idle calls reach playIfReady, which ends a
 * preroll, and serviceMovie, which advances the movie.
 */
#include "controller/playback.h"

#include <lumenfold/movie_searches.h>
#include <lumenfold/tracks.h>

#include "controller/bar/bar.h"
#include "controller/input/input.h"
#include "controller/placing.h"
#include "controller/tracks/palettes.h"
#include "frame/math/rescaling.h"

namespace lumenfold::controller {
namespace {

using Waiting = Playback::Waiting;

// The lower limit is -INT32_MAX and not INT32_MIN, so that a result can be negated or passed to
// abs without overflow.
TimeValue within32Bits(std::int64_t time) {
  return static_cast<TimeValue>(std::clamp<std::int64_t>(time, -INT32_MAX, INT32_MAX));
}

// Without a movie there is no scale to convert to, and the value is taken as it stands.
TimeValue inMovieScale(const Controller& c, ScaledTime time) {
  if (c.movie && time.scale != c.timeScale) ScaledTimeConvertScale(&time, c.timeScale);
  return within32Bits(time.value);
}

int signOf(FixedPoint rate) { return (rate > 0) - (rate < 0); }
// Widened before the minus, since negating INT32_MIN in 32 bits would overflow.
FixedPoint negated(FixedPoint rate) { return within32Bits(-std::int64_t{rate}); }

// ---- What plays --------------------------------------------------------------------------------

std::optional<Span> selectionToPlay(const Controller& c) {
  // While an anchor is set, the selection grows with what plays and so cannot be its limit.
  if (!c.playback.selectionOnly || c.selecting.anchor) return std::nullopt;
  const Span selection = selectionOf(c);
  return selection.duration > 0 ? std::optional(selection) : std::nullopt;
}

// With 500 loaded, {200, 600} becomes {200, 300}. A span that starts beyond the loaded part
// shrinks to its last unit, {499, 1}, and with nothing loaded to {0, 0}.
Span loadedPartOf(const Controller& c, Span span) {
  const TimeValue loaded = c.playback.loadedTime;
  if (!c.playback.loading) return span;
  if (span.start > loaded) return {std::max(loaded, 1) - 1, std::min(loaded, 1)};
  return {span.start, std::min(span.duration, loaded - span.start)};
}

Span playRange(const Controller& c) {
  return loadedPartOf(c, selectionToPlay(c).value_or(timeLineOf(c).shown));
}

// The segment is recorded as well as set, so that readMovieFacts can tell it from one that a
// client has given the movie.
void lendSegment(Controller& c, Span segment) {
  c.playback.lentSegment = segment;
  MovieSetPlaySegment(c.movie, segment.start, segment.duration);
}

Span segmentOf(Movie movie) {
  Span segment;
  MovieGetPlaySegment(movie, &segment.start, &segment.duration);
  // A negative start stands for no segment; one common value for it lets spans be compared.
  return segment.start < 0 ? noSegment : segment;
}

/// With a new time scale, the movie has converted the segment that it was lent.
void followTimeScale(Controller& c) {
  const TimeScale scale = c.movie ? MovieGetTimeScale(c.movie) : 0;
  const TimeScale before = std::exchange(c.timeScale, scale);
  // Without a lent segment nothing needs converting: readMovieFacts then reads the movie's own one
  // anew, already in the new scale.
  if (!c.playback.lentSegment || before == scale) return;
  for (Span* span : {&*c.playback.lentSegment, &c.playback.ownSegment}) {
    if (*span == noSegment) continue;
    // Both ends are converted, not the duration, so that rounding cannot shift the end. From scale
    // 600 to 1000, {300, 600} ends at 1500 instead of 900 and becomes {500, 1000}. The end comes
    // first because it is computed from the start that the next line overwrites.
    const auto end = toTimeValue(rescale(span->end(), before, scale));
    span->start = toTimeValue(rescale(span->start, before, scale));
    span->duration = end - span->start;
  }
}

// The scale is followed first, or the kept segment would be set in units the movie no longer uses.
void giveSegmentBack(Controller& c) {
  followTimeScale(c);
  const Span own = c.playback.ownSegment;
  if (segmentOf(c.movie) != own) MovieSetPlaySegment(c.movie, own.start, own.duration);
  c.playback.lentSegment.reset();
}

// ---- Prerolling --------------------------------------------------------------------------------

void cancelPreroll(Controller& c) {
  // State and list are cleared before the handlers are told, so a handler that reports while being
  // cancelled is no longer found by prerollDone and changes nothing.
  c.playback.waiting = Waiting::no;
  for (const InstanceReference handler : std::exchange(c.playback.prerolling, {}))
    MediaHandlerCancelPreroll(handler, noError);
}

// Reports from handlers no longer in the list are ignored. One failure cancels the whole preroll.
// The last success only marks the movie as ready; playIfReady starts it later, outside the
// handler's call.
void prerollDone(InstanceReference handler, ErrorCode error, Word reference) {
  Controller& c = *fromWord<Controller*>(reference);
  if (std::erase(c.playback.prerolling, handler) == 0) return;
  if (error != noError) return cancelPreroll(c);
  if (c.playback.prerolling.empty()) c.playback.waiting = Waiting::forIdle;
}

/// Whether the movie can play at once.
bool beginPreroll(Controller& c, FixedPoint rate) {
  // True means that no handler is left to wait for. If false, play gives up for now, and either
  // prerollDone leads to a new start or a failure has ended the attempt.
  Playback& playback = c.playback;
  cancelPreroll(c);
  for (const Track track : tracksOf(c.movie))
    if (TrackIsEnabled(track) && TrackGetMediaHandler(track))
      playback.prerolling.push_back(TrackGetMediaHandler(track));
  // Set before the first handler is asked, because a report may come from within that call and
  // must find the state it changes.
  playback.waiting = Waiting::forHandlers;
  playback.waitingRate = rate;
  // A handler may report before it has answered.
  for (const InstanceReference handler : std::vector(playback.prerolling)) {
    // A handler that refuses is dropped from the list and does not keep the others from
    // prerolling.
    if (MediaHandlerBeginPreroll(handler, currentTime(c), rate, prerollDone, toWord(&c)) != noError)
      std::erase(playback.prerolling, handler);
    // Only a failed report can have reset this here, through cancelPreroll.
    if (playback.waiting == Waiting::no) return false;
  }
  // If the handlers reported at once, prerollDone has left forIdle behind; clearing it keeps
  // playIfReady from starting the movie a second time.
  if (playback.prerolling.empty()) playback.waiting = Waiting::no;
  return playback.prerolling.empty();
}

// ---- Looping -----------------------------------------------------------------------------------

void reachedAnEnd(TimeCallback, Word reference);

// Cancelled before it is scheduled, so that it can be called at any time without the callback
// being pending twice. After endLoop there is no callback, and this does nothing.
void armLoop(Controller& c) {
  if (!c.playback.loopCallback) return;
  TimeCallbackCancel(c.playback.loopCallback);
  TimeCallbackSchedule(c.playback.loopCallback, reachedAnEnd, toWord(&c),
                       whenStartIsReached | whenStopIsReached, 0, 0);
}

void reachedAnEnd(TimeCallback, Word reference) {
  Controller& c = *fromWord<Controller*>(reference);
  // The actions below can run client code that lets go of the controller; this reference keeps it
  // alive until the callback has been armed again.
  const auto kept = c.shared_from_this();
  const FixedPoint rate = MovieGetRate(c.movie);
  // Back and forth, a rate of 1.0 becomes -1.0 and the movie turns where it is. Otherwise it keeps
  // its rate and jumps to the opposite end of the range. In every-frame mode the movie's rate is
  // 0, and showNextFrame does the looping.
  if (rate != 0 && c.playback.palindrome) {
    perform(c, action::play, negated(rate));
  } else if (rate != 0) {
    goTo(c, rate < 0 ? playRange(c).end() : playRange(c).start);
  }
  armLoop(c);
}

void endLoop(Controller& c) {
  if (c.playback.loopCallback) TimeCallbackDispose(std::exchange(c.playback.loopCallback, nullptr));
}

// ---- Frame by frame ----------------------------------------------------------------------------

struct FrameSearch {
  // A start below 0 means that no frame was found.
  Span frame = {-1, 0};
  ErrorCode error = noError;
};

FrameSearch findFrame(Movie movie, TimeValue from, int direction) {
  FrameSearch found;
  found.error = MovieFindNextBoundary.clearingError(movie, boundaryOfStep, 1, &visualCharacteristic,
                                                    from, direction * fixedOne, &found.frame.start,
                                                    &found.frame.duration);
  if (found.error != noError) found.frame.start = -1;
  return found;
}

// Without a frame to go to, and only if the search failed with trackNotInMovieError, a step is a
// quarter of a second: 150 units at scale 600, and at least 1. A step that would leave the movie
// goes to an end instead.
TimeValue nextFrameTime(const Controller& c, TimeValue time, int direction) {
  const FrameSearch found = findFrame(c.movie, time, direction);
  if (found.frame.start >= 0) return found.frame.start;
  if (found.error == trackNotInMovieError) {
    const std::int64_t later = std::int64_t{time} + direction * std::max(c.timeScale / 4, 1);
    if (later >= 0 && later <= c.duration) return static_cast<TimeValue>(later);
  }
  const bool wraps = c.playback.looping && !c.playback.palindrome;
  if (direction < 0) return wraps ? c.duration : 0;
  // Forwards, a looping movie first stops at its end and wraps to 0 with the next step; backwards
  // it wraps at once.
  return wraps && time >= timeLineOf(c).shown.end() ? 0 : c.duration;
}

// Moves the end of the selection that is nearer to the new time. With 100 to 300 selected, a step
// to 150 gives 150 to 300, and one to 250 gives 100 to 250.
void selectStep(Controller& c, TimeValue from, TimeValue to) {
  const Span selection = selectionOf(c);
  if (c.selecting.stepRestarts || selection.duration == 0) return selectBetween(c, from, to);
  const bool movesStart = to < selection.start + selection.duration / 2;
  movesStart ? selectBetween(c, to, selection.end()) : selectBetween(c, selection.start, to);
}

// Needs a rate other than 0, since it divides by it; serviceMovie checks that. The movie itself
// stands still in this mode, so turning and wrapping happen here, on the controller's own rate.
void showNextFrame(Controller& c) {
  Playback& playback = c.playback;
  const Span range = playRange(c);
  const TimeValue last = range.end() - 1, time = currentTime(c);
  std::optional<TimeValue> jump;
  if (playback.looping && (playback.rate > 0 ? time >= last : time <= range.start)) {
    if (playback.palindrome) {
      playback.rate = negated(playback.rate);
    } else {
      // Backwards, the jump lands just inside the end: for a range of 0 to 1000, last is 999 and
      // the jump goes to 998, but not before the range's start.
      jump = playback.rate > 0 ? range.start : std::max(last - 1, range.start);
    }
  }
  lendSegment(c, range);
  const Span frame = findFrame(c.movie, jump.value_or(time), signOf(playback.rate)).frame;
  const std::int64_t lasts =
      std::int64_t{frame.duration} * fixedOne / std::abs(std::int64_t{playback.rate});
  // A frame of 40 units at scale 600 and normal rate stays for 40 * 60 / 600 = 4 ticks, at half
  // the rate for 8. Without a frame the next try comes after one tick.
  const std::int64_t ticks =
      frame.start < 0 ? 1 : lasts * ticksPerSecond / std::max(c.timeScale, 1);
  playback.nextFrameTick = GetTickCount60() + static_cast<std::uint32_t>(within32Bits(ticks));
  const TimeValue end = playback.rate < 0 ? range.start : range.end();
  goTo(c, jump.value_or(frame.start < 0 ? end : frame.start));
}

// Needs the anchor to be set. Playing backwards gives a negative duration, which
// setSelectionDuration turns round. The run goes on only while the movie plays and shift is down;
// then the anchor is dropped and the movie stopped.
void selectWhatPlays(Controller& c) {
  const ScaledTime start{*c.selecting.anchor, c.timeScale, nullptr};
  const ScaledTime duration{currentTime(c) - start.value, c.timeScale, nullptr};
  MovieControllerPerformAction(c.target, action::setSelectionStart, toWord(&start));
  MovieControllerPerformAction(c.target, action::setSelectionDuration, toWord(&duration));
  if (c.playback.rate != 0 && currentModifiers() & eventModifier::shift) return;
  c.selecting.anchor.reset();
  stop(c);
}

}  // namespace

// ---- The movie ---------------------------------------------------------------------------------

std::vector<Track> tracksOf(Movie movie) {
  std::vector<Track> tracks(movie ? MovieGetTrackCount(movie) : 0);
  // The movie counts its tracks from 1, hence the increment before use.
  for (int index = 0; Track & track : tracks) track = MovieGetTrackByIndex(movie, ++index);
  return tracks;
}

bool hasCharacteristic(Track track, FourCharacterCode characteristic) {
  const InstanceReference handler = TrackGetMediaHandler(track);
  std::uint8_t has = 0;
  return handler && MediaHandlerHasCharacteristic(handler, characteristic, &has) == noError && has;
}

bool anyTrackHas(Movie movie, FourCharacterCode characteristic) {
  return std::ranges::any_of(tracksOf(movie),
                             [=](Track track) { return hasCharacteristic(track, characteristic); });
}

void readMovieFacts(Controller& c) {
  // Comes first: the lent segment must be in the movie's present scale before it is compared
  // below, or it would pass for the movie's own.
  followTimeScale(c);
  c.duration = c.movie ? MovieGetDuration(c.movie) : 0;
  c.hasSound = std::ranges::any_of(tracksOf(c.movie), [](Track track) {
    return TrackIsEnabled(track) && hasCharacteristic(track, audibleCharacteristic);
  });
  c.timeless = anyTrackHas(c.movie, timelessCharacteristic);
  const Span segment = c.movie ? segmentOf(c.movie) : noSegment;
  // A segment other than the lent one was set by somebody else, so it is the one to give back
  // later.
  if (segment != c.playback.lentSegment) c.playback.ownSegment = segment;
  if (const Span selection = selectionOf(c); c.duration > 0 && selection.end() > c.duration) {
    // With a duration of 500, a selection of {400, 300} is cut to {400, 100}, and {600, 50}
    // becomes an empty one at 500.
    const TimeValue start = std::clamp(selection.start, 0, c.duration);
    MovieSetSelection(c.movie, start, c.duration - start);
  }
}

TimeValue currentTime(const Controller& c) {
  return c.movie ? MovieGetTime(c.movie, nullptr) : c.ownTime;
}

FixedPoint preferredRate(const Controller& c) {
  return c.movie ? MovieGetPreferredRate(c.movie) : fixedOne;
}

Span selectionOf(const Controller& c) {
  Span selection;
  if (c.movie) MovieGetSelection(c.movie, &selection.start, &selection.duration);
  return selection;
}

// A movie that has reached the end it plays towards counts as stopped, even if its rate is not yet
// 0, unless it loops. The button is redrawn only when the direction changes.
bool isPlaying(Controller& c) {
  Playback& playback = c.playback;
  int direction =
      !c.movie ? 0 : signOf(playback.everyFrame ? playback.rate : MovieGetRate(c.movie));
  if (direction != 0 && !playback.looping) {
    const Span range = playRange(c);
    const TimeValue time = currentTime(c);
    if (direction > 0 ? time >= range.end() : time <= range.start) direction = 0;
  }
  if (std::exchange(playback.direction, direction) != direction) drawPart(c, playButton);
  return direction != 0;
}

void goTo(Controller& c, TimeValue time) {
  const ScaledTime record{time, c.movie ? c.timeScale : 1, nullptr};
  perform(c, action::goToTime, &record);
}

void stop(Controller& c) { perform(c, action::play, 0); }

// ---- The selection -----------------------------------------------------------------------------

void selectBetween(Controller& c, TimeValue from, TimeValue to) {
  const ScaledTime start{from, c.timeScale, nullptr};
  const ScaledTime duration{to - start.value, c.timeScale, nullptr};
  perform(c, action::setSelectionStart, &start);
  perform(c, action::setSelectionDuration, &duration);
}

void deselect(Controller& c) {
  const ScaledTime nothing{0, 1, nullptr};
  perform(c, action::setSelectionDuration, &nothing);
}

void setSelectionStart(Controller& c, const ScaledTime& start) {
  c.selecting.start = inMovieScale(c, start);
}

// A negative duration selects backwards: from 500, -200 selects 300 to 500, and the stored start
// becomes 300. The segment is updated because play may be limited to the selection.
void setSelectionDuration(Controller& c, const ScaledTime& duration) {
  if (!c.movie) return;
  const Span given{c.selecting.start, inMovieScale(c, duration)};
  c.selecting.start = std::min(given.start, given.end());
  MovieSetSelection(c.movie, c.selecting.start, std::abs(given.duration));
  updateSegment(c);
  c.bar.thumbDrawn = false;
}

// The anchor is the end farther from the current time, so that the selection is extended. With 100
// to 300 selected, time 150 anchors at 300 and time 250 at 100.
void anchorSelection(Controller& c) {
  if (!c.editing.enabled) return;
  const Span selection = selectionOf(c);
  const TimeValue time = currentTime(c);
  const bool inFirstHalf = time < selection.start + selection.duration / 2;
  c.selecting.anchor = selection.duration == 0 ? time
                       : inFirstHalf           ? selection.end()
                                               : selection.start;
}

// Marks at the current time do not count, so repeated calls move on. With 200 to 400 selected in a
// movie of 1000, going forwards from 200 gives 400 and then 1000.
TimeValue nextLandmark(const Controller& c, int direction) {
  const TimeValue time = currentTime(c);
  const Span selection = selectionOf(c);
  TimeValue nearest = direction > 0 ? c.duration : 0;
  if (!c.editing.enabled || selection.duration == 0) return nearest;
  for (const TimeValue mark : {selection.start, selection.end()})
    if (direction > 0 ? mark > time && mark < nearest : mark < time && mark > nearest)
      nearest = mark;
  return nearest;
}

// ---- Segment, loop and loading -----------------------------------------------------------------

void updateSegment(Controller& c) {
  if (!c.movie) return;
  // A selection limits the movie only while it plays; at rest, the time can be moved outside it.
  const std::optional<Span> selection = c.playback.rate != 0 ? selectionToPlay(c) : std::nullopt;
  if (c.playback.loading) {
    const Span loaded = loadedPartOf(c, selection.value_or(Span{0, c.duration}));
    // While loading, the segment is kept at least one unit long, even if nothing is loaded yet.
    lendSegment(c, {loaded.start, std::max(loaded.duration, 1)});
  } else if (c.playback.selectionOnly && c.playback.rate != 0) {
    lendSegment(c, selection.value_or(noSegment));
  } else {
    giveSegmentBack(c);
  }
}

void openSegment(Controller& c) {
  if (c.movie) lendSegment(c, c.playback.loading ? Span{0, c.playback.loadedTime} : noSegment);
}

void setUpLooping(Controller& c) {
  if (!c.movie) return;
  Playback& playback = c.playback;
  const std::uint32_t hints = hintLooping | (playback.palindrome ? hintBackAndForth : 0);
  // The mask names both hints, so that the one not wanted is cleared too.
  MovieSetMediaFlags(c.movie, playback.looping ? hints : 0, hintLooping | hintBackAndForth);
  if (!playback.looping) return endLoop(c);
  if (!playback.loopCallback)
    playback.loopCallback = TimeCallbackNew(MovieGetTimeBase(c.movie), callbackAtStartOrStop);
  armLoop(c);
}

// Has to run while c.movie is still the movie being left, since its segment is restored through
// it.
void releasePlayback(Controller& c) {
  cancelPreroll(c);
  endLoop(c);
  if (c.playback.lentSegment) giveSegmentBack(c);
  c.playback.rate = 0;
  c.playback.loading = false;
  c.playback.loadedTime = allLoaded;
  c.selecting = {};
}

void checkLoadedTime(Controller& c) {
  LoadedTimeNotice notice = {};
  if (!c.playback.loading) return;
  if (MovieGetLoadedTime.clearingError(c.movie, &notice.loadedTime) != noError) return;
  if (notice.loadedTime != c.playback.loadedTime) perform(c, action::loadedTimeChanged, &notice);
}

// Once everything is loaded, loading ends before the segment is updated, so that the update can
// give the movie its own segment back.
void noteLoadedTime(Controller& c, TimeValue loaded) {
  c.playback.loadedTime = std::max(loaded, 0);
  c.bar.thumbDrawn = false;
  if (loaded >= c.duration) c.playback.loading = false;
  updateSegment(c);
}

// ---- Playing -----------------------------------------------------------------------------------

void play(Controller& c, FixedPoint rate) {
  if (!c.movie) return;
  Playback& playback = c.playback;
  if (rate == atPreferredRate) rate = preferredRate(c);
  if (rate != 0 && !MovieIsActive(c.movie)) MovieSetActive(c.movie, true);
  const Span range = playRange(c);
  const TimeValue time = currentTime(c);
  // Starting at the end it plays towards, the movie begins again at the other: in a range of 0 to
  // 1000, a positive rate at 1000 first goes to 0.
  if (!playback.staysAtEnds && (rate > 0 ? time >= range.end() : rate < 0 && time <= range.start)) {
    // It would go on from there at its old rate, and its sound with it, until it gets the new one.
    if (MovieGetRate(c.movie) != rate) MovieSetRate(c.movie, 0);
    goTo(c, rate > 0 ? range.start : range.end());
  }
  if (!c.movie) return;  // the filter has taken it away

  // The request to preroll holds for one call only and is cleared even if the rate is 0.
  const bool prerolls = std::exchange(playback.prerolls, false);
  // In these states the handlers have finished, and a second preroll would only put off the start
  // again.
  const bool isReady =
      playback.waiting == Waiting::forIdle || playback.waiting == Waiting::resuming;
  if (rate == 0) cancelPreroll(c);
  if (rate != 0 && prerolls && !isReady && !beginPreroll(c, rate)) return;

  // Starting from rest makes the first frame due at once, while a mere change of rate keeps the
  // tick already set. The new rate must be stored before updateSegment, which reads it.
  if (std::exchange(playback.rate, rate) == 0) playback.nextFrameTick = GetTickCount60();
  if (rate != 0) updateSegment(c);
  if (rate != 0 && prerolls) {
    if (!playback.everyFrame) MoviePreroll(c.movie, currentTime(c), rate);
    if (followPaletteTrack(c)) updateWindow(c, c.display.window);
    if (c.movie) TaskMovies(c.movie, 0);
    if (!c.movie) return;
    drawThumb(c);
  }
  // In every-frame mode the movie's own rate stays 0 and serviceMovie shows the frames. A range
  // that ends at 0 has nothing to play.
  MovieSetRate(c.movie, playback.everyFrame || range.end() == 0 ? 0 : rate);
  if (rate != 0) return postponeRefresh(c);
  // Comes after the movie has stopped, as this may lift the limits it played within.
  updateSegment(c);
  c.bar.nextRefreshTick.reset();
}

void playIfReady(Controller& c) {
  if (c.playback.waiting != Waiting::forIdle) return;
  // Tells play, which is reached through the action, that prerolling is done. The state is cleared
  // afterwards whether or not the movie has started.
  c.playback.waiting = Waiting::resuming;
  perform(c, action::prerollAndPlay, c.playback.waitingRate);
  c.playback.waiting = Waiting::no;
}

void serviceMovie(Controller& c) {
  if (c.movie && followPaletteTrack(c)) updateWindow(c, c.display.window);
  const Playback& playback = c.playback;
  if (c.movie && playback.everyFrame && playback.rate != 0 && hasCome(playback.nextFrameTick))
    showNextFrame(c);
  if (c.selecting.anchor) selectWhatPlays(c);
  if (c.movie) TaskMovies(c.movie, 0);
}

void goToTime(Controller& c, const ScaledTime& time) {
  TimeValue value = inMovieScale(c, time);
  // The movie would stand still on its way from elsewhere to what it plays.
  if (const auto selection = selectionToPlay(c); selection && c.playback.rate != 0)
    value = std::clamp(value, selection->start, selection->end());
  if (!c.movie) {
    c.ownTime = std::clamp(value, 0, c.duration);
  } else {
    // A time beyond the loaded part stops at its edge: with 500 loaded, 800 leads to 500.
    MovieSetTimeValue(c.movie, std::min(value, c.playback.loadedTime));
  }
  c.bar.nextRefreshTick.reset();
}

// A count of 0 steps once forwards. Each step is an action of its own, and the loop ends early if
// one of them costs the controller its movie.
void step(Controller& c, int count) {
  const int direction = count < 0 ? -1 : 1;
  stop(c);
  if (!c.movie) c.ownTime = std::clamp(Span{c.ownTime, direction}.end(), 0, c.duration);
  for (int left = std::max(std::abs(count), 1); left > 0 && c.movie; --left) {
    const TimeValue from = currentTime(c), to = nextFrameTime(c, from, direction);
    goTo(c, to);
    if (c.selecting.stepExtends) selectStep(c, from, to);
  }
  c.bar.nextRefreshTick.reset();
}

}  // namespace lumenfold::controller
