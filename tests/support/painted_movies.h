// Movies whose tracks paint a flat colour, and keep a log of what they are asked: for tests of the
// movie layer that need to see and steer a media handler.
#pragma once

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/clock.h>

#include <array>
#include <optional>
#include <vector>

namespace lumenfold {

// A test steers the movie layer through Painter, the handler it registers, and reads back what the
// layer did with it. Requests enter at dispatch, which logs the selector in the Painter found in
// the storage word and hands the request to the method in the table. The fixture registers the
// component before it makes a movie, addTrack builds tracks on it, and painterOf leads from a
// track back to its Painter. Idle, clip and invalidate requests meet in the stale flag, which
// decides whether a turn draws.
inline constexpr FourCharacterCode paintedMediaType = "pain"_4cc;

// The first group of fields is set by a test to steer the answers; the group from log on records
// what the layer asked.
struct Painter {
  RGBTriple color = {};
  std::uint32_t drawFlags = drawsOpaque;  // otherwise it adds its colour to what is there
  FixedPoint margin = 0;
  InstanceReference clock = 0;
  // getChanged reads this without a check, so it counts on idle setting idleKnowsChangedRegion
  // only while there is a rectangle here.
  std::optional<Rectangle> changed;  // all that it says is new
  /// How long a turn takes. With 0 the clock stands still, and what plays to an end never returns.
  std::uint32_t idleMilliseconds = 0;
  // Static, so that it can be chosen before any instance exists to be reached. It outlasts a test,
  // so one that changes it has to put it back.
  static inline ErrorCode setUpAnswer = noError;

  std::vector<std::int16_t> log;  // of selectors
  std::vector<std::array<std::int32_t, 3>> loads;
  int drawings = 0;
  // Set by setClip and invalidate, and cleared only when idle draws; a direct drawNow leaves it as
  // it is.
  bool stale = true;
  // The -1 tells a volume that was never set from one set to 0.
  std::int16_t volume = -1;
  FixedPoint rate = 0;
  DrawingPort* port = nullptr;
  ScanRegion** clip = NewEmptyRegion();

  ~Painter() { DisposeRegionHandle(clip); }
  auto asked(std::int16_t selector) const { return std::ranges::count(log, selector); }

  std::int32_t setUp(const MediaHandlerSetupRecord* setup) {
    port = setup->port;
    return setUpAnswer;
  }
  std::int32_t idle(std::uint32_t flags, std::uint32_t* answer, TimeValue, const ScaledTime*) {
    // Time passes even on a turn that draws nothing, so a loop that waits for the movie's end gets
    // there.
    platform::putClockForward(idleMilliseconds);
    // With an empty clip even idleMustDraw draws nothing, and the answer is left untouched.
    if (RegionIsEmpty(clip) || !(stale || (flags & idleMustDraw))) return noError;
    *answer = flags & idleOnlyAsking ? idleWouldDraw : idleDrew;
    if (changed) *answer |= idleKnowsChangedRegion;
    // Asking leaves stale set, so the real turn that follows still draws.
    if (flags & idleOnlyAsking) return noError;
    // The caller has to make the handler's port current; drawNow paints into whichever port that
    // is.
    EXPECT_EQ(GetCurrentPort(nullptr), port);
    stale = false;
    return drawNow(0, 0, nullptr);
  }
  std::int32_t drawNow(std::uint32_t, TimeValue, const ScaledTime*) {
    ++drawings;
    SetForegroundRGB(&color);
    SetPenMode(drawFlags & drawsOpaque ? patternCopy : addOverMode);
    PaintRegion(clip);
    ResetPen();
    return noError;
  }
  std::int32_t setClip(ScanRegion** region, std::uint8_t*) {
    // A null region empties the clip, which stops idle from drawing. Another is copied, so the
    // caller keeps its own.
    region ? CopyRegion(region, clip) : SetRegionEmpty(clip);
    return invalidate(nullptr);
  }
  std::int32_t getChanged(ScanRegion** out) { return SetRegionToRect(out, &*changed), noError; }
  std::int32_t invalidate(ScanRegion**) { return stale = true, noError; }
  std::int32_t setPort(DrawingPort* given, GraphicsDevice**) { return port = given, noError; }
  std::int32_t setVolume(std::int16_t given) { return volume = given, noError; }
  std::int32_t setRate(FixedPoint given) { return rate = given, noError; }
  std::int32_t getDrawFlags(std::uint32_t* out) { return *out = drawFlags, noError; }
  std::int32_t getMargin(FixedPoint* out) { return *out = margin, noError; }
  std::int32_t getClock(InstanceReference* out) { return *out = clock, noError; }
  std::int32_t load(TimeValue time, TimeValue duration, std::int32_t flags) {
    return loads.push_back({time, duration, flags}), noError;
  }

  static Word dispatch(const ComponentParamBlock* request, Word storage) {
    // Logged before the table is consulted, so a selector that it does not list is counted too. A
    // request with zero storage has no Painter to log in.
    if (storage) fromWord<Painter*>(storage)->log.push_back(request->selector);
    return ComponentSelectorTable<
        Painter, 1, Accepts<MediaHandlerInitialize>, Answers<MediaHandlerSetUp, &Painter::setUp>,
        Answers<MediaHandlerIdle, &Painter::idle>, Answers<MediaHandlerDrawNow, &Painter::drawNow>,
        Answers<MediaHandlerSetClip, &Painter::setClip>,
        Answers<MediaHandlerInvalidate, &Painter::invalidate>,
        Answers<MediaHandlerSetPort, &Painter::setPort>,
        Answers<MediaHandlerSetVolume, &Painter::setVolume>,
        Answers<MediaHandlerSetRate, &Painter::setRate>,
        Answers<MediaHandlerGetDrawFlags, &Painter::getDrawFlags>,
        Answers<MediaHandlerGetPlaybackMargin, &Painter::getMargin>,
        Answers<MediaHandlerGetClock, &Painter::getClock>,
        Answers<MediaHandlerGetChangedRegion, &Painter::getChanged>,
        Answers<MediaHandlerLoadRange, &Painter::load>>::answer(request, storage);
  }
};

inline Painter& painterOf(Track track) {
  // The cast is unchecked: the track must already have a media whose handler is a Painter, and the
  // reference ends with that instance.
  return *fromWord<Painter*>(GetInstanceStorage(TrackGetMediaHandler(track)));
}

/// A client with one active movie, on a stopped clock.
class PaintedMovie : public testing::Test {
 protected:
  PaintedMovie() {
    const ComponentDescription description{mediaHandlerType, paintedMediaType, "test"_4cc, 0, 0};
    component_ =
        RegisterComponentEntry(&description, Painter::dispatch, 0, nullptr, nullptr, nullptr);
    RegisterMovieClient();
    movie = MovieNew(newMovieActive);
  }
  ~PaintedMovie() override {
    // This comes first because the component can only go once no instance of it is open.
    UnregisterMovieClient();
    EXPECT_EQ(UnregisterComponentEntry(component_), noError) << "a handler is still open";
  }

  /// It shows its media from `start` on.
  static Track addTrack(Movie to, Rectangle place = {}, RGBTriple color = {},
                        TimeValue duration = 600, TimeValue start = 0) {
    // Place {10, 20, 50, 100} makes a track 80 wide and 40 high, which the matrix below moves 20
    // right and 10 down.
    const Track track = MovieNewTrack(to, (place.right - place.left) * fixedOne,
                                      (place.bottom - place.top) * fixedOne, fullMovieVolume);
    TransformMatrix matrix = identityMatrix;
    OffsetMatrix(&matrix, toFixed(place.left), toFixed(place.top));
    TrackSetMatrix(track, &matrix);
    // With the movie's own time scale, one duration serves for both the media and the edit.
    const Media media = TrackNewMedia(track, paintedMediaType, MovieGetTimeScale(to), nullptr, 0);
    // No samples are added, so the length has to be set by hand before the edit can refer to it.
    MediaSetDuration(media, duration);
    painterOf(track).color = color;
    EXPECT_EQ(TrackInsertEdit(track, start, duration, 0, fixedOne), noError);
    return track;
  }

  // As a member it is built before the constructor's body and destroyed after the destructor's, so
  // the clock stands still for the movie's whole life.
  platform::StoppedClock stoppedClock;
  Movie movie;

 private:
  ComponentReference component_;
};

}  // namespace lumenfold
