// A movie and its port: the background that it erases with, and what it must draw again.

#include <lumenfold/image_internals.h>
#include <lumenfold/offscreen.h>
#include <lumenfold/shapes.h>

#include "movie/core/record_operations.h"
#include "movie/core/telling_handlers.h"
#include "movie/display/composition.h"
#include "movie/display/display.h"

namespace lumenfold {
namespace {

/// From the current port.
void takeBackground(MovieDisplay& display, const DrawingPort& port) {
  // The calls for the colours read the current port and not the argument, so the caller has to
  // make the port current first.
  GetForegroundRGB(&display.foreColor);
  GetBackgroundRGB(&display.backColor);
  if (port.isColor() && port.backPixelPattern) {
    // The movie owns its pattern and copies into the one it has. If none can be made, the plain
    // pattern from before stays in use.
    if (!display.backPixelPattern) display.backPixelPattern = NewPixelPattern();
    if (display.backPixelPattern) CopyPixelPattern(port.backPixelPattern, display.backPixelPattern);
    return;
  }
  // A plain pattern replaces a pixel pattern altogether. The pointer has to become null, because
  // BackgroundScope prefers the pixel pattern whenever there is one.
  std::ranges::copy(port.backPattern.rows, display.backPattern.begin());
  if (display.backPixelPattern)
    DisposePixelPattern(std::exchange(display.backPixelPattern, nullptr));
}

ErrorCode setPortAndDevice(MovieRecord& movie, DrawingPort* port, GraphicsDevice** device) {
  // Without a port the device given is ignored too: both come from the current state.
  if (!port) GetCurrentPortAndDevice(&port, &device);
  if ((port = meantPort(port))) {
    const CurrentPortScope scope;
    SetCurrentPortAndDevice(port, device);
    // What was drawn and what was still to be erased belong to the old port and mean nothing in
    // the new one. With the same port they are kept, but the background is taken anew in both
    // cases, so a client can set the port again to pass on new colours.
    if (std::exchange(movie.port, port) != port) {
      movie.display.drawn = false;
      replaceRegion(movie.display.pendingUpdate);
    }
    movie.device = device;
    takeBackground(movie.display, *port);
  }
  // Whether there is a buffer, and of what kind, depends on the port.
  if (movie.composition.needed && !movie.composition.clientWorld.port) {
    releaseCompositionBuffer(movie, true);
    updateCompositionBuffer(movie);
  }
  assignDrawingPorts(movie);
  return MovieUpdateDisplay(movie.self);
}

void getPortAndDevice(MovieRecord& movie, DrawingPort** port, GraphicsDevice*** device) {
  giveOut(port, movie.port);
  giveOut(device, movie.device);
}

void setDrawingDestination(TrackRecord& track, DrawingPort* port, GraphicsDevice** device,
                           TrackAfterDrawProc procedure, Word reference) {
  // True only when the track gains or loses a port of its own, not when one port follows another.
  // It has to be asked before the old destination is overwritten.
  if (!port != !track.display.own.port) markShapeStale(movieOf(track));  // it covers others, or not
  track.display.own = {port, device};
  track.display.afterDraw = procedure;
  track.display.afterDrawReference = reference;
  assignDrawingPort(track);
  // Only the clip is sent. It changes with the destination, as a track with its own port gets
  // none.
  sendGeometry(track, false, true);
}

// ---- Erasing -----------------------------------------------------------------------------------

/// The current port has the movie's colours and background pattern for a scope.
class BackgroundScope {
 public:
  // The port must already be current, for the calls below work on the current port. Its patterns
  // are saved in the initializers, before anything is changed.
  BackgroundScope(const MovieDisplay& display, DrawingPort& port)
      : colors_(port),
        port_(port),
        pattern_(port.backPattern),
        pixelPattern_(port.backPixelPattern) {
    SetForegroundRGB(&display.foreColor);
    SetBackgroundRGB(&display.backColor);
    port.backPixelPattern = nullptr;  // the port would dispose of it for another one
    BitPattern8 pattern;
    std::ranges::copy(display.backPattern, pattern.rows);
    if (display.backPixelPattern)
      SetBackPixelPattern(display.backPixelPattern);
    else
      SetBackPattern(&pattern);
    // If the port now has a pattern that isn't the movie's, the call above made it. It is this
    // scope's to dispose of, since the port's old pointer goes back over it.
    if (port.backPixelPattern != display.backPixelPattern) made_ = port.backPixelPattern;
  }
  ~BackgroundScope() {
    if (made_) DisposePixelPattern(made_);
    port_.backPattern = pattern_;
    port_.backPixelPattern = pixelPattern_;
  }
  BackgroundScope(const BackgroundScope&) = delete;

 private:
  // The first member, so it is destroyed last: the colours return after the patterns are back.
  BlackOnWhiteScope colors_;  // puts the port's own back
  DrawingPort& port_;
  BitPattern8 pattern_;
  PixelPattern** pixelPattern_;
  PixelPattern** made_ = nullptr;
};

// The argument is for the procedure if there is one; otherwise it is the region to erase.
void eraseRegion(MovieRecord& movie, DrawingPort* port, EraseProc procedure, Word argument) {
  if (!isPort(port)) return;
  const CurrentPortScope scope;
  // The movie's device goes only with the movie's own port. A port that is current already keeps
  // the device it has.
  if (port != currentPort())
    SetCurrentPortAndDevice(port, port == movie.port ? movie.device : nullptr);
  const BackgroundScope background(movie.display, *port);
  if (procedure)
    procedure(argument);
  else
    EraseRegion(fromWord<ScanRegion**>(argument));
}

// Without a part to take away, the whole region is copied.
Region without(ScanRegion** region, ScanRegion** part) {
  Region rest = Region::copyOf(region);
  if (rest && part) SubtractRegions(rest, part, rest);
  return rest;
}

/// A late frame of a track that shows nothing more would appear on what has been erased.
void takeBackFramesFor(const DrawingPort& port, const Rectangle& area) {
  if (!isOnScreen(&port.bitmap)) return;
  const Rectangle& bounds = pixelsOf(port)->bounds;
  // From the port's coordinates to the screen's. In a window at 100, 50 on the screen the bounds
  // begin at -100, -50, so a point at 10, 10 becomes 110, 60.
  const Rectangle onScreen = offset(area, -bounds.left, -bounds.top);
  NotifyScreenWatches(&onScreen);
}

ErrorCode redrawRegion(MovieRecord& movie, ScanRegion** given) {
  constexpr Rectangle everything{-32000, -32000, 32000, 32000};
  if (!movie.port) return parameterError;
  MovieDisplay& display = movie.display;
  const bool current = displayIsCurrent(movie);
  // The visible region can narrow the request only if the layout is up to date. Otherwise the
  // region is taken as given, and no region at all means everything.
  const bool known = given && display.visible && current;
  const Region region =
      given ? Region::clipped(given, known ? display.visible : nullptr) : Region::of(everything);
  if (!region) return memoryFullError;
  // Nothing that the movie shows is touched, so no track has to draw.
  if (known && !hasArea(region)) return noError;
  display.fullRedraw = true;
  forEachTrack(movie, [&](TrackRecord& track) {
    if (!track.media || !track.enabled() || !track.display.direct) return;
    // An old layout can't rule a track out, so in that case each direct track that is enabled is
    // told.
    if (current && track.display.region && !meet(track.display.region, region)) return;
    track.display.needsRedraw = true;
    tellHandler(track.handler(), MediaHandlerInvalidate, region);
  });
  return noError;
}

/// One that is to be laid out anew draws itself afterwards.
bool sharesItsPlace(const MovieRecord& movie) {
  return std::ranges::any_of(movieGlobals()->movies, [&](const MovieTableEntry& entry) {
    const MovieRecord& other = **entry.movie;
    return &other != &movie && other.port == movie.port && !other.display.recompute &&
           meet(other.display.visible, movie.display.visible);
  });
}

/// What is erased for one movie may be another's by now, which has had its turn already. One that
/// lies behind others would cover them, and stays as it is.
void letOthersRedraw(const MovieRecord& movie, ScanRegion** erased) {
  // Goes through a copy of the list, because redrawRegion calls media handlers, and a movie opened
  // or closed meanwhile would upset a loop over the list itself.
  for (const MovieTableEntry& entry : std::vector(movieGlobals()->movies))
    if (MovieRecord& other = **entry.movie;
        &other != &movie && other.port == movie.port && !sharesItsPlace(other))
      redrawRegion(other, erased);
}

ErrorCode redrawChanges(MovieRecord& movie) {
  MovieDisplay& display = movie.display;
  display.redraw = false;
  // Taken out of the record at once and disposed of at the end of this function, so the same
  // change isn't handled twice. This holds also when the next line returns.
  const Region old(std::exchange(display.pendingUpdate, nullptr));
  if (!old || !movie.port || display.capturing) return noError;
  const CurrentPortScope scope;
  SetCurrentPortAndDevice(movie.port, movie.device);
  ErrorCode error = noError;
  // What the movie showed before and shows no more. If it moves from 0 to 100 across to 40 to 140,
  // then 0 to 40 is erased here, and 100 to 140 is what it gained. Late frames are taken back
  // before the erasing, and the other movies draw after it, or they would be erased again.
  if (const Region left = without(old, display.visible); hasArea(left)) {
    takeBackFramesFor(*movie.port, boxOf(left));
    error = eraseForMovie(movie, left, Region::of(boxOf(left)));
    letOthersRedraw(movie, left);
  }
  // The gained part is computed only if the client has a procedure for it. An error from the
  // erasing is the one that is answered, even if this call fails too.
  if (const Region gained = display.uncover ? without(display.visible, old) : Region();
      hasArea(gained))
    keepFirst(error, display.uncover(movie.self, gained, display.changeReference));
  return error;
}

// ---- The client's procedures -------------------------------------------------------------------

void setChangeProcs(MovieRecord& movie, MovieRegionProc erase, MovieRegionProc uncover,
                    Word reference) {
  // Both procedures get the same reference. Without one for erasing, the movie's own background is
  // used, and without the other nothing is done for the gained part.
  movie.display.erase = erase;
  movie.display.uncover = uncover;
  movie.display.changeReference = reference;
}

void getChangeProcs(MovieRecord& movie, MovieRegionProc* erase, MovieRegionProc* uncover,
                    Word* reference) {
  giveOut(erase, movie.display.erase);
  giveOut(uncover, movie.display.uncover);
  giveOut(reference, movie.display.changeReference);
}

void setDrawCompleteProc(MovieRecord& movie, std::uint32_t flags, MovieDrawCompleteProc procedure,
                         Word reference) {
  movie.display.drawCompleteFlags = flags;
  movie.display.drawComplete = procedure;
  movie.display.drawCompleteReference = reference;
}

constexpr Implementation operations[] = {
    reporting<MovieSetPortAndDevice, setPortAndDevice>(),
    answering<MovieGetPortAndDevice, getPortAndDevice>(),
    answering<TrackSetDrawingDestination, setDrawingDestination>(),
    answering<TrackUpdateHandlerGeometry>([](MediaRecord& media, bool matrix, bool region) {
      sendGeometry(trackOf(media), matrix, region);
    }),
    answering<MovieEraseRegion, eraseRegion>(),
    reporting<MovieRedrawDisplayChanges, redrawChanges>(),
    reporting<MovieRedrawRegion, redrawRegion>(),
    answering<MovieSetDisplayChangeProcs, setChangeProcs>(),
    reporting<MovieGetDisplayChangeProcs, getChangeProcs>(),
    answering<MovieSetDrawCompleteProcWithFlags, setDrawCompleteProc>(),
    answering<MovieSetDrawCompleteProc>(
        [](MovieRecord& movie, MovieDrawCompleteProc procedure, Word reference) {
          setDrawCompleteProc(movie, drawCompleteAlways, procedure, reference);
        }),
};
const OperationList portOperations{operations};

}  // namespace

PlainDrawingScope::PlainDrawingScope(DrawingDestination to) {
  // Whoever opens a song gives no thought to the window that is current then, and closes it while
  // the song plays.
  if (!portIsThere(to.port)) return;
  SetCurrentPortAndDevice(to.port, to.device);
  // Made only after the port is current, and left empty if the port is gone, so that nothing is
  // put back into it.
  colors_.emplace(*to.port);
}

// Works in the current port, which the caller has to set. The clip is narrowed for the erasing and
// then restored.
ErrorCode eraseForMovie(MovieRecord& movie, ScanRegion** region, ScanRegion** within) {
  DrawingPort* port = currentPort();
  const Region clip = Region::copyOf(port->clipRegion);
  if (!region) return noError;
  // Without a copy the port's clip couldn't be restored, so nothing is erased.
  if (!clip) return memoryFullError;
  if (within) SetPortClipRegion(Region::clipped(clip, within));
  ErrorCode error = noError;
  if (movie.display.erase)
    error = movie.display.erase(movie.self, region, movie.display.changeReference);
  else
    eraseRegion(movie, port, nullptr, toWord(region));
  // Reached also when the client's procedure fails. The old shape is copied into the port's own
  // region.
  CopyRegion(clip, port->clipRegion);
  return error;
}

void sendGeometry(TrackRecord& track, bool matrix, bool region) {
  TrackDisplay& display = track.display;
  if (!track.handler()) return;
  if (matrix) {
    // The matrices are brought up to date only now that they are needed.
    if (!display.matricesValid) updateMatrices(track);
    display.resendMatrix = false;
    tellHandler(track.handler(), MediaHandlerSetMatrix, &display.fullMatrix);
  }
  if (!region) return;
  // Stays null, which means no clip, for a track that has its own port or no region yet.
  Region clip;
  display.clipError = noError;
  if (!display.own.port && display.region) {
    clip = Region::clipped(display.region, movieOf(track).display.clip);
    // The handler keeps its former clip if the new one can't be made, and the error stays in the
    // track's display.
    if ((display.clipError = GetDrawingError())) return;
  }
  // The handler says through this whether it has taken the region over. If so it is released here,
  // or it would be disposed of twice; if not, it ends with this function.
  std::uint8_t kept = false;
  tellHandler(track.handler(), MediaHandlerSetClip, clip, &kept);
  if (kept) clip.release();
}

// The regions are owned by the record, so each one is disposed of here, the composition's among
// them.
void disposeDisplay(MovieRecord& movie) {
  MovieDisplay& display = movie.display;
  releaseCompositionBuffer(movie, false);
  for (ScanRegion*** region : {&display.clip, &display.movieBounds, &display.bounds,
                               &display.visible, &display.pendingUpdate, &movie.composition.region})
    replaceRegion(*region);
  if (display.backPixelPattern) DisposePixelPattern(display.backPixelPattern);
}

}  // namespace lumenfold
