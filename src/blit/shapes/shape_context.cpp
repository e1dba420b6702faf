// Where shapes, lines and fills begin: a context for drawing into the current port.

#include <algorithm>

#include "blit/rows/transfer_colors.h"
#include "blit/shapes/fill_patterns.h"
#include "blit/shapes/shapes.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/ports.h"

namespace lumenfold {

// Fills the context step by step, later steps building on what earlier ones have set. False means
// that there is nothing to draw, and the context may then be half filled.
bool prepareShapeContext(EngineContext& c, ShapeVerb verb, const Rectangle& shape,
                         ScanRegion** mask) {
  c = {};
  c.port = currentPort();
  c.isColorPort = c.port->isColor();
  if (c.port->penVisibility < 0) return false;
  c.dstMap = describePixels(&c.port->bitmap);
  c.srcMap.depthShift = c.dstMap.depthShift;
  // Must come before the next line, which asks the current device about its search.
  if (!c.dstMap.isScreen) setThreadCurrentDevice(deviceForPixels(c.dstMap, currentDevice()));
  c.deviceHasSearch = hasColorSearch(currentDevice());
  c.regions[0] = c.port->visibleRegion;
  c.regions[1] = c.port->clipRegion;
  c.regions[2] = mask;
  c.dstRect = c.dstRectGiven = shape;
  c.clipRect = intersection(shape, c.dstMap.bounds);
  // A region may be null, as the mask is by default, and is then passed over.
  for (ScanRegion** region : c.regions)
    if (region) c.clipRect = intersection(c.clipRect, (*region)->box);
  const ClipKind kind = classifyClip(c.regions, c.clipRect);
  if (kind == ClipKind::nothing) return false;
  c.regionKind = kind == ClipKind::complex;
  chooseShapePattern(c, verb);
  if (c.mode == drawNothing) return false;
  prepareTransferModeAndColors(c);
  setRows(c, c.clipRect);
  c.dstPixels = pixelRowsOf(c.dstMap);
  return true;
}

Rectangle penStrokeRectangle(PointVH a, PointVH b) {
  const PointVH pen = currentPort()->penSize;
  const auto end = [](int from, int size) {
    // Added as int and held at INT16_MAX: 32760 with a pen of 10 ends at 32767 instead of wrapping
    // to a negative edge.
    return static_cast<std::int16_t>(std::min<int>(from + size, INT16_MAX));
  };
  return {std::min(a.v, b.v), std::min(a.h, b.h), end(std::max(a.v, b.v), pen.v),
          end(std::max(a.h, b.h), pen.h)};
}

}  // namespace lumenfold
