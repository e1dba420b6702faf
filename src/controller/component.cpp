// The standard controller as a component.

#include <lumenfold/component_tables.h>

#include "controller/bar/bar.h"
#include "controller/dialog_tools.h"
#include "controller/editing/dragging.h"
#include "controller/editing/editing.h"
#include "controller/input/input.h"
#include "controller/placing.h"
#include "controller/playback.h"

namespace lumenfold::controller {
namespace {

std::int32_t setTarget(Controller& c, InstanceReference target) {
  c.target = target;
  return noError;
}

// At most one kind of filter is set at a time: setting either kind clears the other, even when the
// new one is null.
std::int32_t setOldFilter(Controller& c, OldControllerFilter filter) {
  c.oldFilter = filter;
  c.filter = nullptr;
  return noError;
}

std::int32_t setFilter(Controller& c, ControllerFilter filter, Word reference) {
  c.oldFilter = nullptr;
  c.filter = filter;
  c.filterReference = reference;
  return noError;
}

// These calls go through the target instead of straight to the state, so that a component set as
// target gets to see them. By default the target is the instance itself.
std::int32_t removeMovie(Controller& c) { return MovieControllerRemoveAllMovies(c.target); }
std::int32_t removeAllMovies(Controller& c) {
  return MovieControllerSetMovie(c.target, nullptr, nullptr, {});
}

// The steps stop at the first error and what was done before it stays done; a failure in the third
// leaves the controller attached and without its former movie.
std::int32_t attachMovie(Controller& c, Movie movie, DrawingPort* window, PointVH topLeft) {
  std::int32_t error = MovieControllerRemoveAllMovies(c.target);
  if (error == noError) error = MovieControllerSetAttached(c.target, true);
  if (error == noError) error = MovieControllerSetMovie(c.target, movie, window, topLeft);
  if (error == noError) error = MovieControllerSetVisible(c.target, true);
  return error;
}

std::int32_t countMovies(Controller& c) { return c.movie != nullptr; }
Movie getMovie(Controller& c, std::int16_t) { return c.movie; }
bool isAttached(Controller& c) { return c.bar.attached; }
bool isVisible(Controller& c) { return c.bar.visible; }
bool isEditingEnabled(Controller& c) { return c.editing.enabled; }
DrawingPort* getPort(Controller& c) { return c.bar.window; }

// The bounds start out empty, so a target that does not fill them in yields an empty region. The
// caller owns the result.
ScanRegion** getBoundsRegion(Controller& c) {
  Rectangle bounds = {};
  MovieControllerGetBoundsRect(c.target, &bounds);
  return Region::of(bounds).release();
}

std::int32_t pointInController(Controller& c, PointVH point, std::uint8_t* out) {
  *out = isInBar(c, point);
  return noError;
}

std::int32_t setDuration(Controller& c, TimeValue duration) {
  if (duration < 0) return parameterError;
  // With a movie present the given duration is ignored, yet the call still succeeds. A negative
  // one is refused in either case.
  if (!c.movie) c.duration = duration;
  return noError;
}

TimeValue getCurrentTime(Controller& c, TimeScale* scale) {
  // The scale is optional; callers that pass null get just the time.
  if (scale) *scale = c.timeScale;
  return currentTime(c);
}

using Table = ComponentSelectorTable<
    Controller, 0x00030007,  //
    Answers<TargetRequest, setTarget>, Answers<MovieControllerSetMovie, setMovie>,
    Answers<MovieControllerRemoveMovie, removeMovie>,
    Answers<MovieControllerCountMovies, countMovies>, Answers<MovieControllerGetMovie, getMovie>,
    Answers<MovieControllerRemoveAllMovies, removeAllMovies>,
    Answers<MovieControllerHandleEvent, handleEvent>,
    Answers<MovieControllerSetActionFilter, setOldFilter>,
    Answers<MovieControllerPerformAction, MovieControllerDoAction>,
    Answers<MovieControllerSetAttached, setAttached>,
    Answers<MovieControllerIsAttached, isAttached>, Answers<MovieControllerSetPort, setPort>,
    Answers<MovieControllerGetPort, getPort>, Answers<MovieControllerSetVisible, setVisible>,
    Answers<MovieControllerIsVisible, isVisible>,
    Answers<MovieControllerGetBoundsRect, getBoundsRect>,
    Answers<MovieControllerSetBoundsRect, setBoundsRect>,
    Answers<MovieControllerGetBoundsRegion, getBoundsRegion>,
    Answers<MovieControllerGetWindowRegion, getWindowRegion>,
    Answers<MovieControllerMovieChanged, movieChanged>,
    Answers<MovieControllerSetDuration, setDuration>,
    Answers<MovieControllerGetCurrentTime, getCurrentTime>,
    Answers<MovieControllerAttachMovie, attachMovie>, Answers<MovieControllerDraw, onDraw>,
    Answers<MovieControllerActivate, onActivate>, Answers<MovieControllerIdle, onIdle>,
    Answers<MovieControllerKey, onKey>, Answers<MovieControllerClick, onClick>,
    Answers<MovieControllerEnableEditing, enableEditing>,
    Answers<MovieControllerIsEditingEnabled, isEditingEnabled>,
    Answers<MovieControllerCopy, copySelection>, Answers<MovieControllerCut, cutSelection>,
    Answers<MovieControllerPaste, paste>, Answers<MovieControllerClear, clearSelection>,
    Answers<MovieControllerUndo, undo>, Answers<MovieControllerPosition, position>,
    Answers<MovieControllerGetMenuState, getMenuState>, Answers<MovieControllerSetClip, setClip>,
    Answers<MovieControllerGetClip, getClip>, Answers<MovieControllerDrawBadge, drawBadge>,
    Answers<MovieControllerSetUpEditMenu, setUpEditMenu>,
    Answers<MovieControllerGetMenuItemText, getMenuItemText>,
    Answers<MovieControllerSetActionFilterWithRef, setFilter>,
    Answers<MovieControllerPointInController, pointInController>,
    Answers<MovieControllerInvalidate, invalidate>>;

}  // namespace

// The state holds a shared pointer to itself from here until close, which is what keeps it alive
// between calls and lets the dispatcher call shared_from_this. If the artwork cannot be had, that
// pointer stays set and artwork stays null; close must still run to free the state.
std::int32_t MovieControllerState::open(InstanceReference instance) {
  whileOpen.reset(this);
  self = target = instance;
  if (const ErrorCode error = shareArtwork(self, artwork)) return error;
  hasHelp = hasCapabilityBits("help"_4cc, 1);
  wiring.hasPanorama = hasCapabilityBits("lfvr"_4cc, 1);
  enableDragging(*this, true);
  return noError;
}

void MovieControllerState::close() {
  // Taking the pointer out first makes a second close, even one from within this one, return at
  // once. The local copy keeps the object alive until the end of this function.
  const auto lastUse = std::exchange(whileOpen, nullptr);
  if (!lastUse || !artwork) return;
  closed = true;
  // The target is asked first, so this has to happen while target and self are still set. The
  // artwork goes after the movie, since drawing uses it, and before self is cleared, since
  // releaseArtwork needs the instance to reach the shared word.
  MovieControllerRemoveAllMovies(target);
  setMovie(*this, nullptr, nullptr, {});  // in case the target has kept that from it
  acceptDropsIn(*this, nullptr);
  releaseArtwork(self, std::exchange(artwork, nullptr));
  self = target = 0;
  oldFilter = nullptr;
  filter = nullptr;
  // The bar's buffer, colours and patterns are given up here and not when the object is destroyed,
  // which may be later if a call further out still holds it.
  bar = {};
  display = {};
  editing = {};
}

}  // namespace lumenfold::controller

extern "C" [[gnu::visibility("default")]] lumenfold::Word _MCComponentDispatch(
    const lumenfold::ComponentParamBlock* request, lumenfold::Word storage) {
  using namespace lumenfold;
  auto* state = fromWord<controller::MovieControllerState*>(storage);
  // A call can lead to the same instance being closed before it returns. This reference keeps the
  // state alive until the outer call is done with it. Before the state exists, storage is 0 and
  // there is nothing to hold.
  const auto kept = state ? state->shared_from_this() : nullptr;
  // Closing is handled here and not by the table, and it always reports success. A request without
  // a state goes to the table, even a close.
  if (!state || request->selector != CloseRequest.selector)
    return controller::Table::answer(request, storage);
  state->close();
  return noError;
}
