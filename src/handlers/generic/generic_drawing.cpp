// When and where the handler in front draws. What it can't do itself (clip, matte, graphics mode)
// is done for it, if need be by way of an offscreen world.
#include <lumenfold/movie_display.h>
#include <lumenfold/movie_editing.h>
#include <lumenfold/movie_searches.h>
#include <lumenfold/offscreen.h>
#include <lumenfold/regions.h>
#include <lumenfold/still_images.h>
#include <lumenfold/time_bases.h>
#include <lumenfold/tracks.h>

#include "drawing/geometry/rectangles.h"
#include "drawing/geometry/work_region.h"
#include "drawing/ports/ports.h"
#include "handlers/generic/generic_handler.h"

namespace lumenfold {
namespace {

/// What an offscreen world must leave of the memory.
constexpr std::int32_t memoryReserve = 49152;

/// Gives the current port its clip back.
class ClipScope {
 public:
  ClipScope() { GetPortClipRegion(saved_); }
  ~ClipScope() { SetPortClipRegion(saved_); }

 private:
  WorkRegion saved_;
};

}  // namespace

// ---- Settings ----------------------------------------------------------------------------------

std::int32_t GenericHandler::setDerivedFlags(std::uint32_t flags, std::uint32_t mask) {
  derivedFlags_ = withMasked(derivedFlags_, flags, mask);
  return invalidate(invalidateDrawingSetUp);
}

// The picture bit asks for a new drawing and marks the offscreen world's content as out of date,
// with 0 for no sample; the set-up bit makes the next draw() run prepareDrawing() first.
std::int32_t GenericHandler::invalidate(std::uint32_t what) {
  if (what & invalidatePicture) {
    mustDraw_ = true;
    offscreenSample_ = 0;
  }
  if (what & invalidateDrawingSetUp) drawingIsPrepared_ = false;
  return noError;
}

std::int32_t GenericHandler::invalidateRegion(ScanRegion** region) {
  if (draws() && DerivedMediaInvalidateRegion(target_, region) != 0) mustDraw_ = true;
  return invalidate(invalidateDrawingSetUp);
}

std::int32_t GenericHandler::setDimensions(FixedPoint width, FixedPoint height) {
  trackRect_ = trackRectOf(width, height);
  if (!draws()) return noError;
  invalidate(invalidatePicture | invalidateDrawingSetUp);
  return DerivedMediaSetDimensions(target_, width, height);
}

std::int32_t GenericHandler::setClip(ScanRegion** region, std::uint8_t* kept) {
  tell(kept, false);
  // Without kept, the region remains the caller's to free. That goes for an equal region as well,
  // and two nulls count as equal.
  if (!draws() || region == clip_.get() || (region && clip_ && RegionsEqual(region, clip_.get())))
    return noError;
  clip_.reset(region);
  tell(kept, true);
  mustDraw_ = true;
  if (!has(derivedTakesClip)) return noError;
  return DerivedMediaSetClip(target_, copyOfRecord(region).release());
}

std::int32_t GenericHandler::setMatrix(const TransformMatrix* matrix) {
  if (!matrix) return parameterError;
  if (!MatricesEqual(matrix, &matrix_)) mustDraw_ = true;
  matrix_ = *matrix;
  if (!draws()) return noError;
  drawingIsPrepared_ = false;
  TransformMatrix given = matrix_;
  // showOffscreen() applies the matrix itself when it draws with the matte, so the target must not
  // apply it too.
  if (offscreen_ && matte_) MakeIdentityMatrix(&given);
  return DerivedMediaSetMatrix(target_, &given);
}

std::int32_t GenericHandler::setPort(DrawingPort* port, GraphicsDevice** device) {
  port_ = port;
  device_ = device;
  if (!draws()) return noError;
  mustDraw_ = true;  // what lies there may have been blended over the picture
  // The world was made for the old port's depth and device. If prepareDrawing() makes a new one,
  // makeOffscreen() has already told the target its ports; otherwise they are told below.
  disposeOffscreen();
  const std::int32_t error = prepareDrawing();
  return offscreen_ || error ? error
                             : DerivedMediaSetPorts(target_, port, device, nullptr, nullptr);
}

std::int32_t GenericHandler::setPorts(DrawingPort* port, GraphicsDevice** device,
                                      DrawingPort* offscreen, GraphicsDevice** offscreenDevice) {
  // In place of a target that knows nothing of offscreen worlds: it gets the world as its port, if
  // there is one, and draws there unaware.
  return offscreen ? DerivedMediaSetPort(target_, offscreen, offscreenDevice)
                   : DerivedMediaSetPort(target_, port, device);
}

std::int32_t GenericHandler::setMatte(PixelMap** matte) {
  matte_ = matte;
  if (!draws()) return noError;
  invalidate(invalidatePicture | invalidateDrawingSetUp);
  return matte ? noError : DerivedMediaSetMatrix(target_, &matrix_);
}

std::int32_t GenericHandler::setGraphicsMode(std::int16_t mode, const RGBTriple* opColor) {
  const bool covered = modeInForce().covers();
  // With passingInputOn_ set, mode_ stays as it is, so getGraphicsMode() and the settings written
  // to the file keep the track's own mode. Without a colour, the old one remains.
  if (!passingInputOn_) mode_ = {mode, opColor ? *opColor : mode_.opColor};
  if (covered != modeInForce().covers()) markGeometryChanged(track_);
  mustDraw_ = true;
  return invalidate(invalidateDrawingSetUp);
}

std::int32_t GenericHandler::getGraphicsMode(std::int16_t* mode, RGBTriple* opColor) {
  tell(mode, mode_.mode);
  tell(opColor, mode_.opColor);
  return noError;
}

std::int32_t GenericHandler::getDrawFlags(std::uint32_t* flags) {
  const std::int16_t mode = modeInForce().withoutDither();
  std::uint8_t opaque = !matte_ && (mode == sourceCopy || mode == notSourceCopy);
  const std::int32_t error = DerivedMediaIsOpaque(target_, &opaque);
  tellOpaque(flags, opaque);
  return error;
}

std::int32_t GenericHandler::getNextChange(TimeValue* movieTime) {
  return draws() ? DerivedMediaGetNextChange(target_, movieTime) : noError;
}

std::int32_t GenericHandler::getSourceRegion(ScanRegion** region, TimeValue) {
  if (!draws()) {
    SetRegionEmpty(region);
    return noError;
  }
  const std::int32_t result = DerivedMediaGetSourceRegion(target_, region);
  if (!overrides_.clip) return result;
  // Without a region from the target, the override clip stands alone: copied here, it is then
  // intersected with itself.
  if (result != noError) CopyRegion((*overrides_.clip).get(), region);
  IntersectRegions(region, (*overrides_.clip).get(), region);
  return noError;
}

std::int32_t GenericHandler::getChangedRegion(ScanRegion** region) {
  if (!drawnRegion_) return badSelectorResult;
  CopyRegion(drawnRegion_.get(), region);
  return noError;
}

// ---- The offscreen world -----------------------------------------------------------------------

void GenericHandler::disposeOffscreen() {
  if (offscreen_) DisposeOffscreenWorld(std::exchange(offscreen_, nullptr));
  offscreenSample_ = 0;
}

bool GenericHandler::wantsOffscreen() {
  if (!draws() || !port_) return false;
  // This test comes before the one for derivedAlwaysOffscreen, which therefore gives way on a port
  // without a colour pixel map.
  if (has(derivedOffscreenOnlyInColor) && !isPixelMap(*pixelsOf(*port_))) return false;
  if (has(derivedAlwaysOffscreen)) return true;
  // An opaque picture needs no blending. The question goes to target_, so that a handler in front
  // can answer it instead of getDrawFlags().
  if (std::uint32_t flags = drawsOpaque;
      MediaHandlerGetDrawFlags(target_, &flags) == noError && flags & drawsOpaque)
    return false;
  return (modeInForce().withoutDither() != sourceCopy && !has(derivedTakesGraphicsMode)) ||
         (matte_ && !has(derivedTakesMatte));
}

std::int32_t GenericHandler::makeOffscreen(Rectangle bounds, std::int16_t depth,
                                           ColorLookupTable** colors, GraphicsDevice** device) {
  const std::int32_t seed = colors ? static_cast<std::int32_t>((*colors)->seed) : 0;
  if (offscreen_ && offscreen_->portRect == bounds && offscreenDepth_ == depth &&
      offscreenSeed_ == seed)
    return noError;
  // Before the memory is measured, so that the old world's bytes count towards the new one.
  disposeOffscreen();
  offscreenDepth_ = depth;
  offscreenSeed_ = seed;
  std::int32_t reclaimable = 0, contiguous = 0;
  GetReclaimableBytes(&reclaimable, &contiguous);
  const std::int64_t rowBytes =
      std::int64_t{widthOf(bounds)} * depth / 8 + std::int64_t{sizeof(std::uint32_t)};
  const std::uint32_t flags = device && !colors ? worldUsesGivenDevice : 0;
  const auto make = [&](std::uint32_t more) {
    return NewOffscreenWorld(&offscreen_, static_cast<FourCharacterCode>(depth), &bounds, colors,
                             device, flags | more);
  };
  // At 320 by 240 and 16 bits, a row takes 320 * 16 / 8 + 4 = 644 bytes and the world 154560, so
  // more than 203712 must be reclaimable. The product is taken in 64 bits.
  if (rowBytes * heightOf(bounds) >= reclaimable - memoryReserve) return memoryFullError;
  // The second try accepts purgeable pixels, which is why drawThroughOffscreen() must expect the
  // lock to fail.
  const ErrorCode error = make(0) == noError ? noError : make(worldPixelsPurgeable);
  if (error) offscreen_ = nullptr;
  return error ? error
               : DerivedMediaSetPorts(target_, port_, device_, offscreen_,
                                      GetOffscreenDevice(offscreen_));
}

/// With a matte, the world has the track's own size, and the matrix is applied on the way out.
std::int32_t GenericHandler::prepareOffscreen() {
  GraphicsDevice** device = nullptr;
  const std::int16_t targetDepth = MovieGetTargetDepthAndDevice(movie_, track_, &device);
  // A drawing by drawNow() gets at least 8 bits even where the target has 1. The device is passed
  // on below only outside drawNow(), and while the depth is still the target's own.
  std::int16_t depth = std::max<std::int16_t>(targetDepth, drawingNow_ ? 8 : 1);
  Rectangle bounds = matte_ ? trackRect_ : destination_;
  ColorLookupTable** colors = nullptr;
  if (!matte_) DerivedMediaGetOffscreenFormat(target_, &bounds, &depth, &colors);
  // SetMatrixRectToRect scales by the ratio of the two, so neither may be empty.
  if (isEmpty(bounds) || isEmpty(trackRect_)) return nullRectangleError;
  TransformMatrix given;
  SetMatrixRectToRect(&given, &trackRect_, &bounds);
  DerivedMediaSetMatrix(target_, &given);
  return makeOffscreen(bounds, depth, colors,
                       drawingNow_ || depth != targetDepth ? nullptr : device);
}

std::int32_t GenericHandler::prepareDrawing() {
  destination_ = trackRect_;
  MapShortRect(&matrix_, &destination_, nullptr);
  if (wantsOffscreen() && !isEmpty(destination_)) {
    if (const std::int32_t error = prepareOffscreen()) return error;
  } else if (offscreen_) {
    // While the world existed, the target drew into it with a matrix of its own; now it needs the
    // port and the track's matrix back.
    disposeOffscreen();
    DerivedMediaSetPorts(target_, port_, device_, nullptr, nullptr);
    DerivedMediaSetMatrix(target_, &matrix_);
  }
  // Not reached after a failure, so a set-up that was marked stale stays so and the next draw()
  // tries again.
  drawingIsPrepared_ = true;
  return noError;
}

std::int32_t GenericHandler::showOffscreen() {
  const GraphicsMode& mode = modeInForce();
  const GraphicsModeScope colors(mode);
  const Rectangle bounds = offscreen_->portRect;
  // destination_ has been through the matrix already, so a plain transfer will do here.
  if (!matte_ || has(derivedTakesMatte)) {
    TransferBits(&offscreen_->bitmap, &port_->bitmap, &bounds, &destination_, mode.mode,
                 drawnRegion_.get());
    return GetDrawingError();
  }
  // The call gets the dereferenced pixel map, which must not move while it draws.
  const LockedHandle lockedMatte(asHandle(matte_));
  const Rectangle matteBounds = (*matte_)->bounds;
  return CallImageDrawingProc(pixelsOf(*offscreen_), &bounds, &matrix_, mode.mode,
                              drawnRegion_.get(), *matte_, &matteBounds, 0);
}

// ---- Drawing -----------------------------------------------------------------------------------

void GenericHandler::takeDrawnRegion(std::uint32_t answer) {
  ScanRegion** region = nullptr;
  // Without this flag the region stays null, which lets the transfer cover the whole destination
  // and leaves getChangedRegion() without an answer.
  if (answer & idleKnowsChangedRegion) DerivedMediaGetDrawnRegion(target_, &region);
  drawnRegion_.reset(region);
}

std::int32_t GenericHandler::drawThroughOffscreen(const Frame& frame, std::uint32_t& answer) {
  PixelMap** const pixels = GetOffscreenPixelMap(offscreen_);
  if (!LockOffscreenPixels(pixels)) {  // purged
    // This pass just prepares a new world; idleDrawAgain has draw() come back once to fill it.
    disposeOffscreen();
    answer |= idleDrawAgain;
    return prepareDrawing();
  }
  std::int32_t error = noError;
  // The world still holds this sample, so the target need not draw it again; showing it is enough,
  // as after a change of clip.
  if (offscreenSample_ == frame.sample && !has(derivedDrawsAtEveryIdle)) {
    answer |= frame.flags & idleOnlyAsking ? idleWouldDraw : idleDrew;
  } else {
    // Ends with this block, so that showOffscreen() transfers with the outer port current again.
    const CurrentPortScope port;
    SetCurrentPortAndDevice(offscreen_, nullptr);
    error = DerivedMediaDraw(target_, frame.mediaTime, frame.flags, &answer, frame.movieTime);
  }
  // idleMustDraw shows the world even if the target drew nothing new.
  if (!error && !(frame.flags & idleOnlyAsking) &&
      (answer & idleDrew || frame.flags & idleMustDraw)) {
    takeDrawnRegion(answer);
    error = showOffscreen();
    answer |= idleDrew;
    offscreenSample_ = frame.sample;
  }
  UnlockOffscreenPixels(pixels);
  return error;
}

std::int32_t GenericHandler::drawOnce(const Frame& frame, std::uint32_t& answer) {
  if (offscreen_) return drawThroughOffscreen(frame, answer);
  const std::int32_t error =
      DerivedMediaDraw(target_, frame.mediaTime, frame.flags, &answer, frame.movieTime);
  takeDrawnRegion(frame.flags & idleOnlyAsking ? 0 : answer);
  return error;
}

std::int32_t GenericHandler::draw(Frame frame, std::uint32_t& answer) {
  if (!consumers_.empty()) return sendToConsumers(frame.sample);
  if ((!enabled_ && !drawingNow_) || has(derivedNeverIdles)) return noError;
  if (const std::int32_t error = drawingIsPrepared_ ? noError : prepareDrawing()) return error;

  const CurrentPortScope savedPort;
  // Declared after savedPort and so destroyed before it, while the port whose clip was saved is
  // still current.
  std::optional<ClipScope> savedClip;
  if (port_) SetCurrentPortAndDevice(port_, device_);
  // With an offscreen world the transfer is done here, so even a target that takes clips needs one
  // in the port.
  if (port_ && draws() && (offscreen_ || !has(derivedTakesClip))) {
    savedClip.emplace();
    if (clip_) {
      SetPortClipRegion(clip_.get());
    } else {
      ClipPortToRect(&destination_);
    }
  }
  if (drawingNow_) frame.flags |= idleDrawingNow;
  if (mustDraw_) frame.flags |= idleMustDraw;
  // Cleared before the target draws, so that an invalidate() from within the drawing is kept for
  // the next idle.
  if (!(frame.flags & idleOnlyAsking)) mustDraw_ = false;
  std::int32_t error = drawOnce(frame, answer);
  // One repeat at most: a second idleDrawAgain goes back to the caller.
  if (!error && answer & idleDrawAgain) error = drawOnce(frame, answer &= ~idleDrawAgain);
  return error;
}

bool GenericHandler::sampleMayHaveChanged(TimeValue movieTime) {
  // A boundary once found is kept until it is reset to a negative value. Playing forwards from 100
  // with a boundary at 140, times 100 to 139 keep the sample. Playing backwards from 139 with one
  // at 100, they do so too, 100 included.
  if (nextChange_ < 0) {
    const std::uint16_t flags = forward_ ? boundaryOfSample : boundaryOfSample | boundaryMayBeHere;
    TrackFindNextBoundary(track_, flags, drawnTime_, forward_ ? fixedOne : -fixedOne, &nextChange_,
                          nullptr);
    if (nextChange_ < 0) nextChange_ = forward_ ? playRange_.end : playRange_.start;
  }
  return forward_ ? movieTime >= nextChange_ || movieTime < drawnTime_
                  : movieTime < nextChange_ || movieTime > drawnTime_;
}

bool GenericHandler::steersOnlySound() const {
  return !consumers_.empty() && std::ranges::all_of(consumers_, [](const Consumer& each) {
    std::uint8_t audible = false, visual = false;
    MediaHandlerHasCharacteristic(each.handler, audibleCharacteristic, &audible);
    MediaHandlerHasCharacteristic(each.handler, visualCharacteristic, &visual);
    return audible && !visual;
  });
}

/// Sound is mixed before it is heard, so an edit gives its first value, here as a media time, up to
/// 75 milliseconds ahead. Those behind it come on time, or a short fade would begin in its middle.
TimeValue GenericHandler::firstTimeAhead(TimeValue movieTime) const {
  const std::int64_t stop = TimeBaseGetStopTime(timeBase_, movieScale_, nullptr);
  // At 600 units a second and normal rate this gives 600, of which 3 / 40 is 45 units or 75
  // milliseconds; played backwards, it is -45.
  std::int64_t ahead = std::int64_t{movieScale_} * TimeBaseGetEffectiveRate(timeBase_) / fixedOne;
  ahead = movieTime + ahead * 3 / 40;
  // In a loop from 0 to 6000, 6025 becomes 25.
  if (loops() && ahead >= stop)
    ahead -= stop - TimeBaseGetStartTime(timeBase_, movieScale_, nullptr);
  const auto edit = editNumbered(TrackGetEditIndexAtTime(track_, clampedTo32Bits(ahead)));
  // A negative time tells idle() that there is no media here.
  if (!edit || edit->isEmpty()) return -1;
  return edit->mediaTimeAt(forward_ ? std::max(edit->span.start, playRange_.start)
                                    : std::min(edit->span.end, playRange_.end) - 1);
}

std::int32_t GenericHandler::idle(std::uint32_t flags, std::uint32_t* out, TimeValue movieTime,
                                  const ScaledTime* timeBaseTime) {
  tell(out, 0);
  collectLoans();
  MediaHandlerIdle(delegate, flags, out, movieTime, timeBaseTime);
  if (!track_) return noError;
  // The end lies behind the last sample: at an end of 600, the time 599 still finds it.
  if (flags & idleAtEnd && movieTime == playRange_.end && movieTime > 0) --movieTime;
  Frame frame = {TrackMapToMediaTime(movieTime, track_), 0, flags, timeBaseTime};
  if (frame.mediaTime < 0 && steersOnlySound()) frame.mediaTime = firstTimeAhead(movieTime);
  if (frame.mediaTime < 0) {
    forgetTimes();
    return sendToConsumers(0);
  }
  if (const std::int32_t error =
          MediaHandlerTimeToSample(target_, frame.mediaTime, &frame.sample, nullptr, nullptr))
    return error;

  const bool needed = flags & idleMustDraw || mustDraw_ || drawnTime_ < 0;
  if (!needed && consumers_.empty() && !has(derivedDrawsAtEveryIdle)) {
    // The time is checked before the sample: no boundary crossed means no change. After a crossing
    // the sample may still be the same, as when the next edit goes on with it.
    if (!has(derivedChecksAtEveryIdle) &&
        (movieTime == drawnTime_ || !sampleMayHaveChanged(movieTime)))
      return noError;
    if (frame.sample == drawnSample_) return noError;
  }
  if (needed || frame.sample != drawnSample_) {
    if (flags & idleOnlyAsking && consumers_.empty()) {
      tell(out, draws() ? idleWouldDraw : 0);
      return noError;
    }
    frame.flags |= idleMustDraw;
  }
  std::uint32_t answer = 0;
  const std::int32_t error = draw(frame, answer);
  tell(out, answer);
  // draw() may have cleared the flag already, so a failed drawing must ask for another.
  if (error) mustDraw_ = true;
  drawnSample_ = frame.sample;
  drawnTime_ = movieTime;
  nextChange_ = -1;
  return drawError_ = error;
}

std::int32_t GenericHandler::drawNow(std::uint32_t, TimeValue mediaTime,
                                     const ScaledTime* movieTime) {
  if (!draws() && !has(derivedHasNoConsumers) && consumers_.empty()) return noError;
  if (steersOnlySound()) return noError;  // which may be playing
  if (mediaTime < 0) return sendToConsumers(0);
  Frame frame = {mediaTime, 0, idleMustDraw, movieTime};
  if (const std::int32_t error =
          MediaHandlerTimeToSample(target_, mediaTime, &frame.sample, nullptr, nullptr))
    return error;
  DrawingPort *const ownPort = port_, *port = nullptr;
  GraphicsDevice **const ownDevice = device_, **device = nullptr;
  GetCurrentPortAndDevice(&port, &device);
  const auto giveClip = [&](OwnedRecord<ScanRegion> clip) {
    std::uint8_t kept = false;
    MediaHandlerSetClip(target_, clip.get(), &kept);
    if (kept) static_cast<void>(clip.release());
  };
  // Taken before the new clip is set, since setClip() frees the region it replaces.
  OwnedRecord<ScanRegion> ownClip = copyOfRecord(clip_.get());

  // Set before the port, because setPort() prepares the world and prepareOffscreen() looks at this
  // flag. It is cleared before the own port comes back, so that a world made for that port has its
  // usual format.
  drawingNow_ = true;
  MediaHandlerSetPort(target_, meantPort(port), device);
  giveClip(overrides_.mappedClip(track_, matrix_));
  std::uint32_t answer = 0;
  const std::int32_t error = draw(frame, answer);
  drawingNow_ = false;
  MediaHandlerSetPort(target_, ownPort, ownDevice);
  giveClip(std::move(ownClip));
  forgetTimes();
  return error;
}

}  // namespace lumenfold
