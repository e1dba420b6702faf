// The controller without bar and keys. It stands in front of a standard one, as its target and its
// filter, and never lets it know that it is to be visible.

#include <lumenfold/component_tables.h>
#include <lumenfold/movie_controller.h>
#include <lumenfold/movie_display.h>
#include <lumenfold/movies.h>

#include "components/searching.h"

namespace lumenfold {
namespace {

struct NoneController {
  InstanceReference self = 0, target = 0, delegate = 0;
  Movie movie = nullptr;
  OldControllerFilter oldFilter = nullptr;
  ControllerFilter filter = nullptr;
  Word filterReference = 0;
  bool visible = false;

  std::int32_t open(InstanceReference instance) {
    const ComponentDescription standard{movieControllerType, standardControllerSubtype,
                                        ownManufacturer};
    // Until setTarget is called, the controller is its own target.
    self = target = instance;
    delegate = OpenComponentInstance(FindNextMatchingComponent(0, &standard));
    // delegate stays 0 here, so the destructor has nothing to close.
    if (!delegate) return noHandlerComponentError;
    MovieControllerPerformAction(delegate, controllerAction::setKeyHandling, false);
    // The delegate keeps this address for relay, so the object mustn't move while the delegate is
    // open.
    const std::int32_t error = MovieControllerSetActionFilterWithRef(delegate, relay, toWord(this));
    // After a failure the delegate remains open until the destructor. On success its requests come
    // back to this controller, which can answer them in its place.
    return error != noError ? error : TargetRequest(delegate, self);
  }

  /// The closing delegate still calls its target.
  ~NoneController() {
    if (delegate) CloseComponentInstance(delegate);
  }

  /// Unlike with the standard controller, a filter of the older form stays in front: kept.
  bool clientTakes(std::int16_t action, Word parameter) const {
    // An older filter decides alone; the newer one isn't asked, whatever the answer. It gets the
    // address of a local copy, so an action that it changes there has no effect on relay.
    if (oldFilter) return oldFilter(target, &action, parameter);
    return filter && filter(self, action, parameter, filterReference);
  }

  static bool relay(InstanceReference, std::int16_t action, Word parameter, Word reference) {
    // The client's filter goes first and can take any action, even those about the badge.
    if (fromWord<NoneController*>(reference)->clientTakes(action, parameter)) return true;
    // The question is answered with no and then reported as handled, as is a request to set the
    // badge, so the delegate does neither itself.
    if (action == controllerAction::getUseBadge) *fromWord<std::uint8_t*>(parameter) = 0;
    return action == controllerAction::getUseBadge || action == controllerAction::setUseBadge;
  }

  std::int32_t setTarget(InstanceReference given) {
    // Kept here as well as passed on, because getBoundsRect, getBoundsRegion and the older filter
    // use it.
    return TargetRequest(delegate, target = given);
  }

  std::int32_t setMovie(Movie given, DrawingPort* window, PointVH topLeft) {
    return MovieControllerSetMovie(delegate, movie = given, window, topLeft);
  }

  std::int32_t setVisible(bool given) {
    visible = given;
    return noError;
  }
  bool isVisible() const { return visible; }

  std::int32_t getBoundsRect(Rectangle* out) const {
    *out = {};
    // Without a movie the result is an empty rectangle and no error.
    if (!movie) return noError;
    MovieGetBox(movie, out);
    // Detached, only the movie's top left corner is reported, as a rectangle without width or
    // height.
    if (!MovieControllerIsAttached(target)) *out = {out->top, out->left, out->top, out->left};
    return noError;
  }

  ScanRegion** getBoundsRegion() const {
    // Asked through the target, so that a component in front of this one can answer with its own
    // movie.
    const Movie shown = MovieControllerGetMovie(target, 0);
    // The region covers the whole duration, not just what is shown at the current time.
    return shown ? MovieGetSegmentDisplayRegion(shown, 0, MovieGetDuration(shown))
                 : NewEmptyRegion();
  }

  std::int32_t drawNoBadge(ScanRegion**, ScanRegion*** out) const {
    // out may be null; otherwise it gets a new empty region on each call.
    if (out) *out = NewEmptyRegion();
    return noError;
  }

  std::int32_t setOldFilter(OldControllerFilter given) {
    oldFilter = given;
    return noError;
  }

  std::int32_t setFilter(ControllerFilter given, Word reference) {
    filter = given;
    filterReference = reference;
    return noError;
  }
};

}  // namespace

extern "C" [[gnu::visibility("default")]] Word NoComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  using None = NoneController;
  // Requests reach the methods through this table, so a new method needs its own entry. relay has
  // none, as the delegate calls it directly.
  return ComponentSelectorTable<
      None, 0x00010001, Answers<TargetRequest, &None::setTarget>,
      Answers<MovieControllerSetMovie, &None::setMovie>,
      Answers<MovieControllerSetActionFilter, &None::setOldFilter>,
      Answers<MovieControllerSetVisible, &None::setVisible>,
      Answers<MovieControllerIsVisible, &None::isVisible>,
      Answers<MovieControllerGetBoundsRect, &None::getBoundsRect>,
      Answers<MovieControllerGetBoundsRegion, &None::getBoundsRegion>,
      Answers<MovieControllerDrawBadge, &None::drawNoBadge>,
      Answers<MovieControllerSetActionFilterWithRef, &None::setFilter>>::answer(request, storage);
}

}  // namespace lumenfold
