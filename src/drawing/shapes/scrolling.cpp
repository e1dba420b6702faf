// Moving a rectangle's pixels within the current port.

#include <lumenfold/shapes.h>
#include <lumenfold/transfers.h>

#include "drawing/colors/colors.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/geometry/region_lines.h"
#include "drawing/geometry/region_sets.h"
#include "drawing/geometry/work_region.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/ports.h"
#include "drawing/screen/screen_access.h"
#include "frame/hooks.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

/// Pixels never move between screens whose colour tables differ: their places are taken out of what
/// is moved.
void leaveOutOtherColors(const DrawingPort& port, const Rectangle& rect, int dh, int dv,
                         ScanRegion** moved) {
  if (!isOnScreen(&port.bitmap) || !globals().deviceList) return;
  const Rectangle& bounds = pixelsOf(port)->bounds;
  // From the port's coordinates to the screen's: with bounds.left = -100, column 10 becomes 110.
  const Rectangle globalRect = offset(rect, -bounds.left, -bounds.top);
  const auto seedOf = [](GraphicsDevice** device) { return (*mapOf(device).colorTable)->seed; };
  const WorkRegion crossing;
  for (GraphicsDevice** from = globals().deviceList; from; from = (*from)->next) {
    const Rectangle part = intersection((*from)->rect, globalRect);
    if (!hasFlag(**from, deviceFlag::screen) || isEmpty(part)) continue;
    for (GraphicsDevice** to = globals().deviceList; to; to = (*to)->next) {
      if (!hasFlag(**to, deviceFlag::screen) || seedOf(to) == seedOf(from)) continue;
      // The places on one screen that would receive pixels from the other. They leave the moved
      // region, so scrollRectangle erases them and adds them to the update region instead.
      const Rectangle meeting = intersection(offset(part, dh, dv), (*to)->rect);
      storeRectangle(crossing, offset(meeting, bounds.left, bounds.top));
      regionSetOperation(RegionOperation::difference, moved, crossing, moved);
    }
  }
}

// The update region gets what was visible in the rectangle but received no moved pixels. If a
// region step fails before the transfer, the function returns without touching it.
void scrollRectangle(DrawingPort& port, const Rectangle* given, std::int16_t dh, std::int16_t dv,
                     ScanRegion** update) {
  if (port.penVisibility < 0 || (dh == 0 && dv == 0)) {
    if (update) storeRectangle(update, {});
    return;
  }
  const Rectangle rect = *given;
  const ScreenAccessScope access;  // the visible region is up to date from here on
  const WorkRegion visible, moved;
  if (!visible || !moved) return;
  using enum RegionOperation;
  storeRectangle(visible, rect);
  regionSetOperation(intersection, visible, port.visibleRegion, visible);
  regionSetOperation(intersection, visible, port.clipRegion, visible);
  if (drawingError() != noError || copyRegionContents(visible, moved) != noError) return;
  OffsetRegion(moved, dh, dv);
  if (drawingError() != noError) return;
  // Keeps places that are visible themselves and whose pixels come from a visible place. For
  // columns 0 to 100 and dh = 10, these are 10 to 100.
  regionSetOperation(intersection, moved, visible, moved);
  leaveOutOtherColors(port, rect, dh, dv, moved);
  if (drawingError() != noError) return;

  {
    // The port's own colours would tint the copy. The scope closes before EraseRegion, which needs
    // the port's background again.
    const BlackOnWhiteScope keepColors(port);
    const Rectangle target = offset(rect, dh, dv);
    // The mask is in destination coordinates, which is why moved was shifted first.
    TransferBits(&port.bitmap, &port.bitmap, &rect, &target, sourceCopy, moved);
  }
  if (hooks::notePixelsMoved) hooks::notePixelsMoved(&port, moved, dh, dv);
  if (!update) return;
  // In the example of columns 0 to 100 moved by 10, this leaves 0 to 10.
  regionSetOperation(difference, visible, moved, update);
  EraseRegion(update);
}

constexpr Implementation operations[] = {
    implements<ScrollRectangle, clearing<onPort<scrollRectangle>>>(),
};
const OperationList scrollingOperations{operations};

}  // namespace
}  // namespace lumenfold
