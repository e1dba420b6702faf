/*
 * Makes, copies, moves and tests regions that live in resizable blocks behind handles. A block
 * begins with its size and its box. At rectangularRegionSize the box is the whole region, and a
 * larger block has scan lines as well. Operations that take a region ask isMissing before they
 * touch the block, and those that set a plain rectangle go through storeRectangle, which also
 * shrinks the block. Failures are left in the drawing error, and the region stays usable as an
 * empty one.
 */
#include <lumenfold/memory.h>
#include <lumenfold/regions.h>

#include <algorithm>

#include "drawing/drawing_state.h"
#include "drawing/rectangles.h"
#include "drawing/region_scan.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

constexpr std::int16_t firstCoordinate = -32767, lastCoordinate = 32767;

// A null handle and a handle without a block count alike. The error is set here, so callers just
// return.
bool isMissing(ScanRegion** region) {
  if (region && *region) return false;
  setDrawingError(nullRegionError);
  return true;
}

/// Makes the region a rectangle; an empty one has the box 0, 0, 0, 0.
void storeRectangle(ScanRegion** region, const Rectangle& box) {
  // A block that is rectangular already is written in place; giving back the scan lines is the one
  // reason to resize.
  if ((*region)->size > rectangularRegionSize) {
    ResizeHandle(asHandle(region), rectangularRegionSize);
    if (const ErrorCode error = GetMemoryErrorWord()) {
      // The block kept its old length, but the size field now says rectangle, so the old scan
      // lines are no longer read.
      setDrawingError(error);
      (*region)->size = rectangularRegionSize;
      (*region)->box = {};
      return;
    }
  }
  (*region)->size = rectangularRegionSize;
  (*region)->box = isEmpty(box) ? Rectangle{} : box;
}

ScanRegion** newEmptyRegion() {
  // The cleared block already holds the box 0, 0, 0, 0, so the size is all that is left to fill
  // in.
  const Handle region = AllocateClearedHandle(rectangularRegionSize);
  if (!region) {
    setDrawingError(GetMemoryErrorWord());
    return nullptr;
  }
  static_cast<ScanRegion*>(*region)->size = rectangularRegionSize;
  return reinterpret_cast<ScanRegion**>(region);
}

void disposeRegionHandle(ScanRegion** region) {
  if (!isMissing(region)) DestroyHandle(asHandle(region));
}

void copyRegion(ScanRegion** source, ScanRegion** destination) {
  // Copying a region onto itself would hand memcpy overlapping memory, so it stops here.
  if (isMissing(source) || isMissing(destination) || source == destination) return;
  const std::uint16_t size = (*source)->size;
  if ((*destination)->size != size) {
    ResizeHandle(asHandle(destination), size);
    if (const ErrorCode error = GetMemoryErrorWord()) {
      storeRectangle(destination, {});
      return setDrawingError(error);
    }
  }
  // Both handles are followed again here, so no pointer into a block is held across the resize.
  std::memcpy(static_cast<void*>(*destination), *source, size);
}

void setRegionEmpty(ScanRegion** region) {
  if (!isMissing(region)) storeRectangle(region, {});
}

void setRegionToRect(ScanRegion** region, const Rectangle* rect) {
  const Rectangle box = *rect;  // it may be the region's own
  if (!isMissing(region)) storeRectangle(region, box);
}

void setRegionToRectCoordinates(ScanRegion** region, std::int16_t left, std::int16_t top,
                                std::int16_t right, std::int16_t bottom) {
  // The arguments come as left, top, right, bottom, but a Rectangle holds top, left, bottom,
  // right.
  if (!isMissing(region)) storeRectangle(region, {top, left, bottom, right});
}

std::int16_t moved(std::int16_t coordinate, std::int16_t distance) {
  // The sum is made as an int and clamped before it is narrowed: 32760 moved by 10 gives 32770 and
  // stops at 32767 instead of wrapping to a negative number.
  return static_cast<std::int16_t>(
      std::clamp<int>(coordinate + distance, firstCoordinate, lastCoordinate));
}

/// Coordinates stop at the edge of the plane. The wide-open region has no place to move from.
void offsetRegion(ScanRegion** region, std::int16_t dh, std::int16_t dv) {
  if (isMissing(region)) return;
  const Rectangle box = (*region)->box;
  if ((*region)->size == rectangularRegionSize && box == wideOpenRectangle) return;
  const Rectangle target{moved(box.top, dv), moved(box.left, dh), moved(box.bottom, dv),
                         moved(box.right, dh)};
  // Clamping can squeeze a box flat: left 32760 and right 32765 moved by 10 both become 32767, and
  // storeRectangle then stores the empty box.
  if ((*region)->size == rectangularRegionSize) return storeRectangle(region, target);
  (*region)->box = target;
  // Each line is a vertical coordinate, then horizontal ones up to endOfScanLine. A second
  // endOfScanLine, where the next vertical one would stand, ends the region.
  std::int16_t* at = (*region)->lines;
  while (*at != endOfScanLine) {
    *at = moved(*at, dv);
    for (++at; *at != endOfScanLine; ++at) *at = moved(*at, dh);
    ++at;
  }
}

std::uint8_t regionIsEmpty(ScanRegion** region) {
  return isMissing(region) || isEmpty((*region)->box);
}

std::uint8_t pointInRegion(PointVH point, ScanRegion** region) {
  if (isMissing(region)) return 0;
  // The point stands for the pixel below and to the right of it: v 5, h 7 becomes top 5, left 7,
  // bottom 6, right 8.
  const Rectangle pixel{point.v, point.h, static_cast<std::int16_t>(point.v + 1),
                        static_cast<std::int16_t>(point.h + 1)};
  if (isEmpty(intersection(pixel, (*region)->box))) return 0;
  if (isRectangular(region)) return 1;
  // The scan is limited to the pixel's single column, so any span left at its row means that the
  // pixel is inside.
  RegionScan scan(region, pixel.left, pixel.right);
  scan.stepTo(point.v);
  return !scan.spans().empty();
}

constexpr Implementation operations[] = {
    implements<NewEmptyRegion, clearing<newEmptyRegion>>(),
    implements<DisposeRegionHandle, clearing<disposeRegionHandle>>(),
    implements<CopyRegion, clearing<copyRegion>>(),
    implements<SetRegionEmpty, clearing<setRegionEmpty>>(),
    implements<SetRegionToRect, clearing<setRegionToRect>>(),
    implements<SetRegionToRectCoordinates, clearing<setRegionToRectCoordinates>>(),
    implements<OffsetRegion, clearing<offsetRegion>>(),
    implements<RegionIsEmpty, clearing<regionIsEmpty>>(),
    implements<PointInRegion, clearing<pointInRegion>>(),
};
const OperationList regionOperations{operations};

}  // namespace
}  // namespace lumenfold
