/*
 * Keeps a controller's movie, bar, badge and window in agreement: where they lie, what they cover,
 * how they are clipped and what has to be drawn again. movieChanged is the centre of it and brings
 * everything derived from the movie up to date, while position and setMovie ask for that pass
 * after their own changes. Many steps go through requests to c.target or through perform, and
 * these can take the movie away or close a window, so c.movie and the window are tested again
 * afterwards. Regions are held in Region objects, and the functions that hand one out give up
 * ownership of it.
 */
#include "controller/placing.h"

#include <lumenfold/movie_display.h>
#include <lumenfold/movie_searches.h>

#include "controller/bar/bar.h"
#include "controller/editing/dragging.h"
#include "controller/playback.h"
#include "controller/tracks/chapters.h"
#include "controller/tracks/palettes.h"
#include "controller/wired/wired.h"
#include "toolbox/windows/window_list.h"

namespace lumenfold::controller {
namespace {

// Serves as the clip where a region is needed but none has been set.
constexpr Rectangle everywhere{-32000, -32000, 32000, 32000};

bool hasFrame(const Controller& c) { return !c.has(controllerFlag::noMovieFrame); }

DrawingPort* portOf(Movie movie) {
  DrawingPort* port = nullptr;
  MovieGetPortAndDevice(movie, &port, nullptr);
  return port;
}

// Changes region in place. If either is null nothing happens, so a clip that isn't set cuts
// nothing away.
void clipTo(ScanRegion** region, ScanRegion** clip) {
  if (region && clip) IntersectRegions(region, clip, region);
}

void add(ScanRegion** region, ScanRegion** more) {
  if (region && more) UnionRegions(region, more, region);
}

// Makes a new region and leaves region as it was; with a null less it is a plain copy.
Region without(ScanRegion** region, ScanRegion** less) {
  Region rest = Region::copyOf(region);
  if (rest && less) SubtractRegions(rest, less, rest);
  return rest;
}

void findDisplayRegion(Controller& c) {
  Region region = wholeDisplayOf(c);
  // A negative inset grows the region by one pixel on each side, which makes room for the frame.
  // An empty region has nothing to frame and stays empty.
  if (hasFrame(c) && hasArea(region)) InsetRegion(region, -1, -1);
  // Taken before the clips are applied, so the part keeps its full box while display.region holds
  // only what may show.
  c.part(movieArea) = lumenfold::boxOf(region);
  clipTo(region, c.display.movieClip);
  clipTo(region, c.display.controllerClip);
  c.display.region = std::move(region);
}

void letMovieGo(Controller& c) {
  const Display& display = c.display;
  // The clip on the movie is the controller's doing, so it is taken off before the movie leaves.
  if (display.movieClip || display.controllerClip || display.badgeShown)
    MovieSetDisplayClipRegion(c.movie, nullptr);
  // These run while c.movie is still set; it is cleared further down.
  releasePlayback(c);
  unwire(c);
  removePalette(c);
  // Whether editing is enabled belongs to the controller and outlasts the movie; the rest of the
  // editing state doesn't.
  c.editing = {.enabled = c.editing.enabled};
  c.chapters = {};
  c.palette = {};
  c.display.region = {};
  c.movie = nullptr;
  // Reads the facts again without a movie, so that they no longer describe the old one. A
  // controller that has been closed has no use for them.
  if (!c.closed) {
    readMovieFacts(c);
    isPlaying(c);
  }
  // Balances the RegisterMovieClient in setMovie.
  UnregisterMovieClient();
}

/// Centred in the room, and two pixels smaller than that where it doesn't fit.
Rectangle fitted(Rectangle box, const Rectangle& room) {
  box = centredIn(box, room);
  // A box 400 wide and 300 high in a room 320 wide has an excess of 80, so side is 41. It loses 82
  // in width and 2 * 30 in height and ends up 318 by 240, with its shape nearly kept.
  if (const int excess = widthOf(box) - widthOf(room); excess > 0) {
    const int side = excess / 2 + 1;
    box = inset(box, side, static_cast<int>(std::int64_t{side} * heightOf(box) / widthOf(box)));
  }
  // Works on the box as the first step left it. An empty one is passed over, because its height
  // would be the divisor.
  if (const int excess = heightOf(box) - heightOf(room); excess > 0 && !isEmpty(box)) {
    const int side = excess / 2 + 1;
    box = inset(box, static_cast<int>(std::int64_t{side} * widthOf(box) / heightOf(box)), side);
  }
  return box;
}

void placeMovie(Controller& c, const Rectangle* given, std::uint32_t flags) {
  const bool atTopLeft = flags & placeAtTopLeft;
  const Rectangle before = boxOf(c.movie);
  Rectangle room = given ? *given : before, box = room;
  // When the movie is to be fitted, the room includes the bar, whose height comes off the bottom.
  // With placeAtTopLeft the room is for the movie alone.
  if (c.bar.attached && !atTopLeft)
    room.bottom = coordinateOf(std::max<int>(room.top, room.bottom - controllerBarHeight));
  Rectangle size = before;
  // It had no room. Kept: a turned film gets the shape that it has unturned.
  if (isEmpty(before) && !isEmpty(room)) MovieGetNaturalBox(c.movie, &size);
  if (isEmpty(size)) {
    // A movie without a size, such as one with sound only, leaves just the bar to place, so the
    // bar takes the room's width. Unless it goes at the top left, the movie's box moves to where a
    // bar of that width is centred in the room.
    if (widthOf(room) != 0) c.bar.sizelessWidth = widthOf(room);
    if (!atTopLeft)
      box = movedTo(before, (room.left + room.right) / 2 - c.bar.sizelessWidth / 2,
                    (room.top + room.bottom) / 2 - controllerBarHeight / 2);
  } else {
    c.bar.sizelessWidth = usualSizelessWidth;
    // Filling gives up the movie's shape and takes the whole room; otherwise the box is fitted
    // with its shape kept.
    box = flags & placeFilling || isEmpty(room) ? room : fitted(size, room);
    if (atTopLeft) box = movedTo(box, room.left, room.top);
  }
  if (box != before) MovieSetBox(c.movie, &box);
}

void checkLoading(Controller& c) {
  std::uint8_t loading = 0;
  MovieIsStillLoading(c.movie, &loading);
  c.playback.loading = loading;
  c.playback.loadedTime = allLoaded;
  checkLoadedTime(c);
}

void drawMovie(Controller& c) {
  // Remembered because running the movie can call procedures that change the controller's window;
  // it is compared again below.
  DrawingPort* window = c.display.window;
  const InPort port(window);
  // During updateWindow the movie has already been told to update.
  if (!c.display.insideUpdate) MovieUpdateDisplay(c.movie);
  // A window that is recording a picture gets a still of the current time, which is disposed of
  // here, and the movie isn't run.
  if (!window->pictureRecording) {
    TaskMovies(c.movie, 0);
  } else if (RecordedPicture** picture = MovieGetPictureAtTime(c.movie, currentTime(c))) {
    const Rectangle box = boxOf(c.movie);
    PlayPictureInRect(picture, &box);
    DisposePicture(picture);
  }
  if (c.display.window != window) return;  // a procedure has closed it, or taken the movie away
  if (hasFrame(c) && hasArea(c.display.region)) {
    const Painting painting(window, c.display.controllerClip);
    FrameRegion(c.display.region);
  }
  if (c.display.badgeShown) drawBadgeIn(c, window, c.part(badge));
}

}  // namespace

// Without a movie the box is all zeros and so counts as empty.
Rectangle boxOf(Movie movie) {
  Rectangle box = {};
  if (movie) MovieGetBox(movie, &box);
  return box;
}

// Spans the time from 0 to the duration, so it covers whatever shows at some moment and not just
// now. A null region becomes an empty one.
Region wholeDisplayOf(const Controller& c) {
  Region region(c.movie ? MovieGetSegmentDisplayRegion(c.movie, 0, c.duration) : nullptr);
  return region ? std::move(region) : Region::empty();
}

// ---- Movie and window --------------------------------------------------------------------------

std::int32_t setMovie(Controller& c, Movie movie, DrawingPort* window, PointVH topLeft) {
  // The old movie is let go even when the new one is null, which is how a controller is left
  // without a movie.
  if (c.movie) letMovieGo(c);
  if (!movie) return noError;
  MovieSetPortAndDevice(movie, window, nullptr);
  RegisterMovieClient();
  c.movie = movie;
  // Asks the movie for its port instead of relying on the argument, so the controller follows the
  // window that the movie really has.
  c.display.window = portOf(movie);
  const Rectangle box = movedTo(boxOf(movie), topLeft.h, topLeft.v);
  if (box != boxOf(movie)) MovieSetBox(movie, &box);
  // movieChanged compares the box with this one to tell whether the movie has moved.
  c.display.lastBox = boxOf(movie);
  c.bar.sizelessWidth = usualSizelessWidth;
  readMovieFacts(c);
  findDisplayRegion(c);
  MovieControllerPosition(c.target, nullptr, nullptr, placeAtTopLeft);
  if (c.bar.attached) MovieControllerSetPort(c.target, c.display.window);
  setUpLooping(c);
  MovieControllerMovieChanged(c.target, movie);
  return noError;
}

std::int32_t setAttached(Controller& c, bool attached) {
  // The new state is stored in any case. There is more to do only when the bar becomes attached
  // and there is a movie: the bar then joins the movie's window and both are placed together.
  if (std::exchange(c.bar.attached, attached) == attached || !attached || !c.movie) return noError;
  MovieControllerSetPort(c.target, c.display.window);
  MovieControllerPosition(c.target, nullptr, nullptr, placeAtTopLeft);
  return noError;
}

std::int32_t setPort(Controller& c, DrawingPort* window) {
  // Has to come before the new window is stored, as the bar must be invalidated where it has been.
  if (window != c.bar.window) invalidateBar(c);
  c.bar.window = window;
  // An attached bar shares its window with the movie, so the movie moves along; a detached one
  // leaves the movie's window alone.
  if (c.bar.attached) c.display.window = window;
  if (c.bar.attached && c.movie) {
    MovieSetPortAndDevice(c.movie, window, nullptr);
    c.display.window = portOf(c.movie);
  }
  if (window) {
    const InPort port(window);
    // The bar takes on the colours that the window has at this moment.
    GetForegroundRGB(&c.bar.foreground);
    GetBackgroundRGB(&c.bar.background);
  }
  acceptDropsIn(c, c.display.window);
  return noError;
}

std::int32_t setVisible(Controller& c, bool visible) {
  if (c.bar.visible == visible) return noError;
  // Invalidated once here for the place it had and again below for the one it gets after
  // rebuilding.
  invalidateBar(c);
  c.bar.visible = visible;
  if (c.bar.window && c.display.usesBadge) {
    // The outline grows from the badge's corner to the bar when the bar appears, and shrinks the
    // other way when it goes.
    const Rectangle bar = c.bar.layout.bar, corner = c.part(badge);
    visible ? zoomOutline(c, corner, bar) : zoomOutline(c, bar, corner);
    updateBadge(c);
  }
  rebuildBar(c);
  invalidateBar(c);
  perform(c, action::sizeChanged);
  return noError;
}

// ---- Places ------------------------------------------------------------------------------------

std::int32_t position(Controller& c, const Rectangle* movie, const Rectangle* bar,
                      std::uint32_t flags) {
  // An attached bar is placed by its movie, so without one there is nothing to go by.
  if (c.bar.attached && !c.movie) return parameterError;
  // The former value is put back at the end, so a quiet placement inside another quiet one doesn't
  // end the outer one's silence.
  const bool wasQuiet = c.display.positioningQuietly;
  c.display.positioningQuietly |= (flags & placeWithoutInvalidating) != 0;
  ErrorCode result = noError;
  if (bar && !c.bar.attached) {
    // The bar's height is fixed. In a rectangle that is 10 too high it sits 5 below the top; in
    // one that is too low it starts at the top and reaches past the bottom. Either way it is
    // placed, and the caller still gets controllerHeightError.
    const int spare = heightOf(*bar) - controllerBarHeight, top = bar->top + std::max(spare, 0) / 2;
    c.bar.bounds = rectangleOf(top, bar->left, top + controllerBarHeight, bar->right);
    if (spare != 0) result = controllerHeightError;
  }
  if (c.movie) placeMovie(c, movie, flags);
  layOut(c);
  // Sent before the flag is put back, so that what it invalidates is kept quiet too.
  if (c.movie) MovieControllerMovieChanged(c.target, c.movie);
  c.display.positioningQuietly = wasQuiet;
  return result;
}

std::int32_t movieChanged(Controller& c, Movie movie) {
  // A null movie stands for the controller's own; news of another movie is ignored.
  if (!c.movie || (movie && movie != c.movie)) return noError;
  Display& display = c.display;
  // This and lastBox are updated before any request goes out. Placing the movie reports a change
  // of its own, and a nested pass that found the same move again would place it once more, without
  // end.
  const bool resized = std::exchange(display.resizePending, false);
  const Rectangle box = boxOf(c.movie);
  const bool moved = std::exchange(display.lastBox, box) != box;
  // What the controller covered until now, taken before the window, layout and clips change.
  const Region before(MovieControllerGetWindowRegion(c.target, display.window));

  display.window = portOf(c.movie);
  // An attached bar follows the movie to its new window, provided that the window is in the list.
  if (c.bar.attached && c.bar.window != display.window && listedWindow(display.window))
    MovieControllerSetPort(c.target, display.window);
  acceptDropsIn(c, display.window);
  readMovieFacts(c);
  wireUp(c);
  checkLoading(c);
  if (!c.movie) return noError;  // the filter has taken it away
  readChapters(c);
  // Set aside for comparison, since findDisplayRegion and applyClips replace it.
  const Region oldDisplay = std::move(display.region);
  findDisplayRegion(c);
  // Placing the movie lets the bar follow it, and can also lose the movie, hence the test after
  // it.
  if (moved || resized) MovieControllerPosition(c.target, nullptr, nullptr, placeAtTopLeft);
  if (!c.movie) return noError;
  layOut(c);
  applyClips(c);

  const Region after(MovieControllerGetWindowRegion(c.target, movieWindowAsItShows));
  // Just the area that has been uncovered needs drawing here; the next line adds what the movie
  // newly covers.
  invalidateIn(c, display.window, without(before, after));
  invalidateIn(c, display.window, without(display.region, oldDisplay));
  invalidateBar(c);
  if (resized || !RegionsSame(oldDisplay, display.region)) perform(c, action::sizeChanged);
  if (!c.movie) return noError;

  // While every frame is being played, the movie's own rate is not taken over.
  if (!c.playback.everyFrame) c.playback.rate = MovieGetRate(c.movie);
  updateSegment(c);
  isPlaying(c);
  repaintBuffer(c);
  findPaletteTrack(c);
  return noError;
}

std::int32_t getBoundsRect(Controller& c, Rectangle* out) {
  const Rectangle box = boxOf(c.movie);
  // Becomes 1 or 0 and serves below as the frame's thickness in pixels.
  const int frame = hasFrame(c);
  *out = c.bar.bounds;
  // For a detached bar, or a movie without a size, the bar's bounds are the whole answer.
  if (!c.bar.attached || isEmpty(box)) return noError;
  *out = isEmpty(*out) ? inset(box, -frame, -frame) : inset(united(*out, box), 0, -frame);
  return noError;
}

std::int32_t setBoundsRect(Controller& c, const Rectangle* bounds) {
  Rectangle room = *bounds;
  if (c.bar.attached) {
    // The strip at the bottom is for the bar, and the movie fills what remains.
    room.bottom = coordinateOf(room.bottom - controllerBarHeight);
    return MovieControllerPosition(c.target, &room, nullptr, placeAtTopLeft | placeFilling);
  }
  // A detached bar needs its own height at least, so a lower rectangle is extended downwards.
  room.bottom = coordinateOf(std::max<int>(room.bottom, room.top + controllerBarHeight));
  return MovieControllerPosition(c.target, nullptr, &room, 0);
}

// ---- Regions -----------------------------------------------------------------------------------

ScanRegion** getWindowRegion(Controller& c, DrawingPort* window) {
  const Display& display = c.display;
  // movieWindowAsItShows isn't a port to draw in but a special value: it means the movie's window
  // and asks for what shows at present.
  const bool asItShows = window == movieWindowAsItShows;
  if (asItShows) window = display.window;
  Region region = Region::empty();
  if (c.bar.visible && window == c.bar.window) add(region, Region::of(c.bar.layout.bar));
  if (c.movie && window == display.window) {
    // Without a frame, what the movie shows right now is enough. With one, the framed region is
    // used, because the frame is drawn around that.
    if (asItShows && !hasFrame(c)) {
      add(region, Region::clipped(Region(MovieGetDisplayRegion(c.movie)), display.movieClip));
    } else {
      add(region, display.region);
    }
    // Added separately, since applyClips cuts the badge out of the movie's clip.
    if (display.badgeShown) add(region, Region::of(c.part(badge)));
  }
  if (window == c.bar.window) clipTo(region, display.controllerClip);
  // The region passes to the caller, who has to dispose of it; movieChanged does so by wrapping it
  // in a Region.
  return region.release();
}

void applyClips(Controller& c) {
  const Display& display = c.display;
  if (!c.movie) return;
  Region clip = display.movieClip ? Region::copyOf(display.movieClip) : Region::of(everywhere);
  clipTo(clip, display.controllerClip);
  // Keeps the movie from drawing over the badge.
  if (display.badgeShown) clip = without(clip, badgeRegion(c, c.part(badge)));
  MovieSetDisplayClipRegion(c.movie, clip);
  // The display region depends on both clips, so it has to be found again whenever they change.
  findDisplayRegion(c);
}

// Stores copies, so the caller's regions remain the caller's.
std::int32_t setClip(Controller& c, ScanRegion** controller, ScanRegion** movie) {
  c.display.controllerClip = Region::copyOf(controller);
  c.display.movieClip = Region::copyOf(movie);
  applyClips(c);
  return noError;
}

// Gives out new regions that the caller has to dispose of. A clip that isn't set comes back as one
// covering everywhere, and a null pointer skips that clip.
std::int32_t getClip(Controller& c, ScanRegion*** controller, ScanRegion*** movie) {
  const auto give = [](ScanRegion** clip, ScanRegion*** out) {
    if (out) *out = (clip ? Region::copyOf(clip) : Region::of(everywhere)).release();
  };
  give(c.display.controllerClip, controller);
  give(c.display.movieClip, movie);
  return noError;
}

// ---- Updates -----------------------------------------------------------------------------------

std::int32_t invalidate(Controller& c, DrawingPort* window, ScanRegion** region) {
  if (!region) return parameterError;
  // A null window stands for the movie's.
  if (!window) window = c.display.window;
  if (c.movie && window == c.display.window) MovieRedrawRegion(c.movie, region);
  if (window == c.bar.window && RectIntersectsRegion(&c.bar.layout.bar, region)) {
    // The bar isn't drawn here, only marked as needing it.
    c.bar.nextRefreshTick.reset();
    c.bar.needsRedraw = true;
  }
  return noError;
}

void invalidateIn(const Controller& c, DrawingPort* window, ScanRegion** area) {
  if (c.display.positioningQuietly || c.has(controllerFlag::noInvalidating)) return;
  // A window that isn't in the list, for example because it has been closed, is left alone.
  if (!listedWindow(window)) return;
  const InPort port(window);
  WindowInvalidateRegion(area);
}

bool needsUpdate(const DrawingPort* window) {
  const ToolboxWindow* listed = listedWindow(window);
  return listed && hasArea(listed->updateRegion);
}

bool updateWindow(Controller& c, DrawingPort* port) {
  ToolboxWindow* window = listedWindow(port);
  // Asked afresh each time, because drawing can take the movie away or move it to another window.
  const auto showsMovie = [&] { return c.movie && port == c.display.window; };
  if (!window || (!showsMovie() && port != c.bar.window)) return false;
  const InPort current(window);
  // Copied first, because WindowBeginUpdate empties the window's update region.
  const Region wanted = Region::copyOf(window->updateRegion);
  if (!wanted) return false;
  const PointVH corner = screenOffsetOf(window);
  // The update region is in screen coordinates and the drawing in the window's own. With the
  // window's corner at 100 across, a point at 120 becomes 20.
  OffsetRegion(wanted, coordinateOf(-corner.h), coordinateOf(-corner.v));
  WindowBeginUpdate(window);
  if (showsMovie()) MovieUpdateDisplay(c.movie);
  WindowEndUpdate(window);

  // Tells drawMovie that the movie has already been updated above.
  c.display.insideUpdate = true;
  perform(c, action::draw, port);
  c.display.insideUpdate = false;

  if (!listedWindow(port)) return true;  // a procedure has closed it
  const Region drawn(c.closed ? nullptr
                              : MovieControllerGetWindowRegion(
                                    c.target, showsMovie() ? movieWindowAsItShows : port));
  // Whatever the controller hasn't covered is invalidated again below, so that the window's owner
  // still gets to draw it. The result is true only when nothing visible is left over.
  const Region rest = without(wanted, drawn);
  clipTo(rest, window->visibleRegion);
  WindowInvalidateRegion(rest);
  return !hasArea(rest);
}

void drawWindow(Controller& c, DrawingPort* window) {
  if (!window) return;
  c.bar.nextRefreshTick.reset();
  // Settled before the movie is drawn. The bar comes after the movie.
  const bool showsBar = c.bar.visible && window == c.bar.window;
  if (showsBar && rebuildBarIfStale(c) && !c.palette.applied) setColorTable(c, nullptr);
  if (c.movie && window == c.display.window) drawMovie(c);
  if (showsBar) drawBar(c);
}

}  // namespace lumenfold::controller
