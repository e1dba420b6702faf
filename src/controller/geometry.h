// Places in ports and on the screen, and the scopes in which a controller draws.
#pragma once

#include <lumenfold/offscreen.h>
#include <lumenfold/shapes.h>

#include <memory>

#include "drawing/geometry/rectangles.h"
#include "drawing/offscreen/owned_world.h"
#include "drawing/ports/ports.h"
#include "movie/display/regions.h"

namespace lumenfold::controller {

constexpr Rectangle columns(const Rectangle& r, int left, int right) {
  return rectangleOf(r.top, left, r.bottom, right);
}
inline Rectangle united(Rectangle a, const Rectangle& b) {
  enlarge(a, b);
  return a;
}

/// From a port's coordinates to the screen's.
inline PointVH screenOffsetOf(const DrawingPort* port) {
  const Rectangle& bounds = pixelsOf(*port)->bounds;
  return {coordinateOf(-bounds.top), coordinateOf(-bounds.left)};
}
inline Rectangle onScreen(const Rectangle& local, const DrawingPort* port) {
  const PointVH by = screenOffsetOf(port);
  return offset(local, by.h, by.v);
}
inline PointVH localIn(const DrawingPort* port, PointVH global) {
  const PointVH by = screenOffsetOf(port);
  return {coordinateOf(global.v - by.v), coordinateOf(global.h - by.h)};
}

/// The outer pixels of a region.
inline Region rimOf(ScanRegion** region, std::int16_t width) {
  Region rim = Region::copyOf(region);
  if (!rim) return rim;
  InsetRegion(rim, width, width);
  SubtractRegions(region, rim, rim);
  return rim;
}

/// Makes a port current for a scope.
class InPort {
 public:
  explicit InPort(DrawingPort* port) { SetCurrentPortAndDevice(port, nullptr); }

 private:
  CurrentPortScope before_;
};

/// The same with a plain pen, black on white, and a clip (null: none); the port gets its own back.
class Painting {
 public:
  Painting(DrawingPort* port, ScanRegion** clip) : port_(port) {
    CopyPenSettings(&pen_);
    GetForegroundRGB(&foreground_);
    GetBackgroundRGB(&background_);
    if (clip_) GetPortClipRegion(clip_);
    if (clip_) clip ? SetPortClipRegion(clip) : ClipPortToRect(&wideOpenRectangle);
    ResetPen();
    SetForeColorConstant(blackColor);
    SetBackColorConstant(whiteColor);
  }
  ~Painting() {
    if (clip_) SetPortClipRegion(clip_);
    SetBackgroundRGB(&background_);
    SetForegroundRGB(&foreground_);
    RestorePenSettings(&pen_);
  }

 private:
  InPort port_;
  Region clip_ = Region::empty();
  PenSettings pen_;
  RGBTriple foreground_, background_;
};

/// For std::unique_ptr: lets go through an operation.
template <const auto& Dispose>
struct DisposedBy {
  void operator()(auto* object) const { Dispose(object); }
};
using OwnedPattern = std::unique_ptr<PixelPattern*, DisposedBy<DisposePixelPattern>>;

/// With its pixels locked; null when it can't be made.
inline OwnedWorld newWorld(FourCharacterCode format, const Rectangle& bounds,
                           ColorLookupTable** colors) {
  DrawingPort* world = nullptr;
  if (NewOffscreenWorld(&world, format, &bounds, colors, nullptr, 0) != 0) return nullptr;
  LockOffscreenPixels(GetOffscreenPixelMap(world));
  return OwnedWorld(world);
}

}  // namespace lumenfold::controller
