// What the current port keeps for drawing: place, clip, pen, patterns, procedures.

#include <lumenfold/transfers.h>

#include <optional>

#include "drawing/geometry/rectangles.h"
#include "drawing/ports/pattern_types.h"
#include "drawing/ports/ports.h"
#include "drawing/screen/screen_access.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

// ---- Pixels and place --------------------------------------------------------------------------

void setPortBitmap(DrawingPort& port, const BitmapRecord* bitmap) {
  // A colour port reads this same storage as its pixel map handle and version (see
  // resolvePortBitmap), so copying a bitmap over it would destroy them. For such a port the call
  // changes nothing.
  if (!port.isColor()) port.bitmap = *bitmap;
}

void setPortPixelMap(DrawingPort& port, PixelMap** map) {
  // The handle itself is stored and the previous map is not freed here. When a colour port is
  // released, disposePixels destroys whichever map it holds by then.
  if (port.isColor()) port.color.map = map;
}

// The top left corner stays and the far edges are derived from it: top 10 and height 100 give
// bottom 110. Pixels, visible region and clip region are untouched.
void setPortSize(DrawingPort& port, std::int16_t width, std::int16_t height) {
  port.portRect.bottom = static_cast<std::int16_t>(port.portRect.top + height);
  port.portRect.right = static_cast<std::int16_t>(port.portRect.left + width);
}

// Returns a reference into the port's own bitmap, or into the map behind the handle for a colour
// port, so assigning to it really moves the port. The cast is needed because pixelsOf hands out a
// const record.
Rectangle& boundsOf(DrawingPort& port) { return const_cast<BitmapRecord*>(pixelsOf(port))->bounds; }

// The old bounds cancel out, leaving bounds.left = portRect.left - left. With portRect.left 0 and
// left 40 the bounds start at -40, and localToGlobalPoint then turns local 0 into 0 - (-40) = 40.
void movePortToGlobal(DrawingPort& port, std::int16_t left, std::int16_t top) {
  Rectangle& bounds = boundsOf(port);
  bounds =
      offset(bounds, port.portRect.left - left - bounds.left, port.portRect.top - top - bounds.top);
}

// Renames the coordinates without moving the port: portRect, bounds and visible region shift by
// the same amount. With portRect.left 0, bounds.left -40 and h 10 they become 10 and -30, and the
// corner is still at global 40. The clip region is not shifted, so it keeps its local numbers and
// covers other pixels afterwards.
void setPortOrigin(DrawingPort& port, std::int16_t h, std::int16_t v) {
  const int dh = h - port.portRect.left, dv = v - port.portRect.top;
  if (dh == 0 && dv == 0) return;
  // The optional lets the mutex be taken only for a port on the screen and still be held until the
  // function returns, so that all three shifts happen under it.
  std::optional<AccessMutexScope> nobodyDraws;
  if (isOnScreen(&port.bitmap)) nobodyDraws.emplace();
  port.portRect = offset(port.portRect, dh, dv);
  boundsOf(port) = offset(boundsOf(port), dh, dv);
  OffsetRegion(port.visibleRegion, static_cast<std::int16_t>(dh), static_cast<std::int16_t>(dv));
}

void setPortClipRegion(DrawingPort& port, ScanRegion** region) {
  // Source comes first, destination second. The port goes on using the region handle that
  // makeRegions gave it, which disposeRegions later frees; the caller's handle is not stored.
  CopyRegion(region, port.clipRegion);
}
void getPortClipRegion(DrawingPort& port, ScanRegion** region) {
  CopyRegion(port.clipRegion, region);
}
void clipPortToRect(DrawingPort& port, const Rectangle* rect) {
  SetRegionToRect(port.clipRegion, rect);
}

// Bounds give the local coordinates of the bitmap's corner, so subtracting them yields the
// distance from that corner: with bounds.left -40, local 5 becomes 45. globalToLocalPoint adds
// them back and must stay the exact inverse.
void localToGlobalPoint(DrawingPort& port, PointVH* point) {
  const Rectangle& bounds = boundsOf(port);
  point->v = static_cast<std::int16_t>(point->v - bounds.top);
  point->h = static_cast<std::int16_t>(point->h - bounds.left);
}
void globalToLocalPoint(DrawingPort& port, PointVH* point) {
  const Rectangle& bounds = boundsOf(port);
  point->v = static_cast<std::int16_t>(point->v + bounds.top);
  point->h = static_cast<std::int16_t>(point->h + bounds.left);
}

// ---- Pen and patterns --------------------------------------------------------------------------

void decrementPenVisibility(DrawingPort& port) { --port.penVisibility; }
// Visibility is a counter, not a flag, so nested decrements need equally many increments to get
// back to the 0 that a reset port starts with.
void incrementPenVisibility(DrawingPort& port) { ++port.penVisibility; }
void getPenLocation(DrawingPort& port, PointVH* out) { *out = port.penLocation; }
void setPenSize(DrawingPort& port, std::int16_t width, std::int16_t height) {
  // The record takes the vertical value first, hence the swapped order of the arguments.
  port.penSize = {height, width};
}
void setPenMode(DrawingPort& port, std::int16_t mode) {
  port.penMode = static_cast<std::uint16_t>(mode);
}
void setPortColorBit(DrawingPort& port, std::int16_t value) {
  port.colorBit = static_cast<std::uint16_t>(value);
}

// The field is a template argument so that each instance has the plain signature of port plus
// pattern that onPort can wrap for the table below.
template <PatternField field>
void setPattern(DrawingPort& port, const BitPattern8* pattern) {
  setPatternField(port, field, *pattern);
}
template <PatternField field>
void setPixelPattern(DrawingPort& port, PixelPattern** pattern) {
  setPatternField(port, field, pattern);
}

// Marks in a PenSettings mode which of the two pattern members is filled. It belongs to the saved
// settings only and is stripped again before the mode goes back into a port.
constexpr std::uint16_t penHasPixelPattern = 0x8000;

void copyPenSettings(DrawingPort& port, PenSettings* out) {
  *out = {.location = port.penLocation, .size = port.penSize, .mode = port.penMode};
  if (!port.isColor()) {
    out->pattern = port.penPattern;
  } else if (port.penPixelPattern && (*port.penPixelPattern)->type == patternType::bits) {
    // The pattern bytes are copied instead of the handle, because a pattern of this type is one
    // that disposeLibraryPatterns frees along with the port.
    out->pattern = (*port.penPixelPattern)->oneBitPattern;
  } else {
    // Mode 8, for example, is saved as 0x8008. The handle is shared, not cloned, so the pattern
    // has to outlive the saved settings.
    out->mode |= penHasPixelPattern;
    out->pixelPattern = port.penPixelPattern;
  }
}

void restorePenSettings(DrawingPort& port, const PenSettings* settings) {
  port.penLocation = settings->location;
  port.penSize = settings->size;
  // Turns a saved 0x8008 back into 8. The unmasked mode is still needed below to pick the member
  // that copyPenSettings filled.
  port.penMode = settings->mode & ~penHasPixelPattern;
  if (settings->mode & penHasPixelPattern) {
    setPatternField(port, PatternField::pen, settings->pixelPattern);
  } else {
    setPatternField(port, PatternField::pen, settings->pattern);
  }
}

// Pen location and visibility are deliberately outside this reset; only setCommonDefaults clears
// those as well.
void resetPen(DrawingPort& port) {
  port.penSize = {1, 1};
  port.penMode = patternCopy;
  setPatternField(port, PatternField::pen, drawingGlobals().black);
}

void setOperationColor(DrawingPort& port, const RGBTriple* color) {
  // The colour lives in the extras record that resetExtras allocates. One-bit ports have none, so
  // for them the call is silently ignored.
  if (port.isColor() && port.color.extras) (*port.color.extras)->operationColor = *color;
}
void setHighlightColor(DrawingPort& port, const RGBTriple* color) {
  if (port.isColor() && port.color.extras) (*port.color.extras)->highlightColor = *color;
}

// ---- Procedures --------------------------------------------------------------------------------

void getDefaultDrawingProcs(DrawingProcRecord* out) { *out = drawingState().procedures; }
// Both calls copy from the one table that installStandardProcedures fills, so a client can replace
// entries in its copy without changing the standard ones.
void getDefaultColorDrawingProcs(ColorDrawingProcRecord* out) { *out = drawingState().procedures; }

// onPort supplies the calling thread's current port as the first argument and skips the routine
// when there is none. The last two entries go without it because they read only the shared state.
constexpr Implementation operations[] = {
    implements<SetPortBitmap, clearing<onPort<setPortBitmap>>>(),
    implements<SetPortPixelMap, clearing<onPort<setPortPixelMap>>>(),
    implements<SetPortSize, clearing<onPort<setPortSize>>>(),
    implements<MovePortToGlobal, clearing<onPort<movePortToGlobal>>>(),
    implements<SetPortOrigin, onPort<setPortOrigin>>(),
    implements<SetPortClipRegion, onPort<setPortClipRegion>>(),
    implements<GetPortClipRegion, onPort<getPortClipRegion>>(),
    implements<ClipPortToRect, onPort<clipPortToRect>>(),
    implements<LocalToGlobalPoint, onPort<localToGlobalPoint>>(),
    implements<GlobalToLocalPoint, onPort<globalToLocalPoint>>(),
    implements<DecrementPenVisibility, clearing<onPort<decrementPenVisibility>>>(),
    implements<IncrementPenVisibility, clearing<onPort<incrementPenVisibility>>>(),
    implements<GetPenLocation, onPort<getPenLocation>>(),
    implements<CopyPenSettings, onPort<copyPenSettings>>(),
    implements<RestorePenSettings, onPort<restorePenSettings>>(),
    implements<SetPenSize, onPort<setPenSize>>(),
    implements<SetPenMode, onPort<setPenMode>>(),
    implements<SetPenPattern, clearing<onPort<setPattern<PatternField::pen>>>>(),
    implements<SetBackPattern, clearing<onPort<setPattern<PatternField::back>>>>(),
    implements<SetPenPixelPattern, clearing<onPort<setPixelPattern<PatternField::pen>>>>(),
    implements<SetBackPixelPattern, clearing<onPort<setPixelPattern<PatternField::back>>>>(),
    implements<ResetPen, onPort<resetPen>>(),
    implements<SetPortColorBit, clearing<onPort<setPortColorBit>>>(),
    implements<SetOperationColor, clearing<onPort<setOperationColor>>>(),
    implements<SetHighlightColor, clearing<onPort<setHighlightColor>>>(),
    implements<GetDefaultDrawingProcs, clearing<getDefaultDrawingProcs>>(),
    implements<GetDefaultColorDrawingProcs, clearing<getDefaultColorDrawingProcs>>(),
};
const OperationList portStateOperations{operations};

}  // namespace
}  // namespace lumenfold
