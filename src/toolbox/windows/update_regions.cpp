// What is to be drawn again. Update regions are global; events are made of them on demand.

#include <lumenfold/display.h>
#include <lumenfold/platform/gdi_objects.h>
#include <lumenfold/platform/gdi_regions.h>

#include <utility>

#include "drawing/geometry/work_region.h"
#include "drawing/ports/ports.h"
#include "drawing/screen/screen_access.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "toolbox/controls/control_manager.h"
#include "toolbox/windows/native_geometry.h"
#include "toolbox/windows/window_list.h"
#include "toolbox/windows/window_regions.h"

namespace lumenfold {
namespace {

/// Between WindowBeginUpdate and WindowEndUpdate: the window, all that shows of it, and what is to
/// be drawn. Both regions are local, for the origin that the port had when they were last used.
ToolboxWindow* updatedWindow = nullptr;
ScanRegion **wholeVisibleRegion = nullptr, **updatedArea = nullptr;
PointVH originOfRegions;

PointVH originOf(const DrawingPort& port) { return {port.portRect.top, port.portRect.left}; }

/// Direction 1: from local to global.
void convert(ScanRegion** region, const ToolboxWindow* window, int direction) {
  const Rectangle bounds = pixelsOf(*window)->bounds;
  OffsetRegion(region, static_cast<std::int16_t>(-direction * bounds.left),
               static_cast<std::int16_t>(-direction * bounds.top));
}

using Combination = void (*)(ScanRegion**, ScanRegion**, ScanRegion**);

void change(ToolboxWindow* window, ScanRegion** local, Combination combine) {
  const WorkRegion global;
  if (!window || !local || !global) return;
  CopyRegion(local, global);
  convert(global, window, 1);
  combine(window->updateRegion, global, window->updateRegion);
}

void change(ToolboxWindow* window, const Rectangle* local, Combination combine) {
  const WorkRegion area;
  if (!local || !area) return;
  SetRegionToRect(area, local);
  change(window, area, combine);
}

ToolboxWindow* currentWindow() { return listedWindow(currentPort()); }

void invalidateRect(const Rectangle* area) { change(currentWindow(), area, UnionRegions); }
void invalidateRegion(ScanRegion** area) { change(currentWindow(), area, UnionRegions); }
void validateRect(const Rectangle* area) { change(currentWindow(), area, SubtractRegions); }

void followOrigin() {
  const PointVH origin = originOf(*updatedWindow);
  for (ScanRegion** const region : {wholeVisibleRegion, updatedArea})
    OffsetRegion(region, static_cast<std::int16_t>(origin.h - originOfRegions.h),
                 static_cast<std::int16_t>(origin.v - originOfRegions.v));
  originOfRegions = origin;
}

void endUpdate(ToolboxWindow* window) {
  if (!window || window != updatedWindow) return;
  const AccessMutexScope nobodyDraws;
  followOrigin();
  CopyRegion(wholeVisibleRegion, window->visibleRegion);
  if (!isDialogWindow(infoOf(window).native))
    drawUserItemsSoon(window, offset((*updatedArea)->box, -originOfRegions.h, -originOfRegions.v));
  forgetUpdateOf(window);
}

void beginUpdate(ToolboxWindow* window) {
  if (!listedWindow(window)) return;
  endUpdate(updatedWindow);  // else it would stay cut down for good
  CycleScreenAccess(window);
  clearTextsThatStickOut(window);
  wholeVisibleRegion = NewEmptyRegion();
  updatedArea = NewEmptyRegion();
  if (!wholeVisibleRegion || !updatedArea) return abandonUpdate();
  const AccessMutexScope nobodyDraws;
  updatedWindow = window;
  originOfRegions = originOf(*window);
  convert(window->updateRegion, window, -1);
  CopyRegion(window->updateRegion, updatedArea);
  SetRegionEmpty(window->updateRegion);
  noteNewVisibleRegion(window);
}

constexpr Implementation operations[] = {
    implements<WindowInvalidateRect, invalidateRect>(),
    implements<WindowInvalidateRegion, invalidateRegion>(),
    implements<WindowValidateRect, validateRect>(),
    implements<WindowBeginUpdate, beginUpdate>(),
    implements<WindowEndUpdate, endUpdate>(),
};
const OperationList updateOperations{operations};

}  // namespace

void invalidateInWindow(ToolboxWindow* window, const Rectangle& area) {
  change(window, &area, UnionRegions);
}

/// Adds it to a global region.
static void addNativeUpdateRegion(const ToolboxWindow* window, ScanRegion** region) {
  const platform::HWND native = infoOf(window).native;
  const platform::HRGN wanted = platform::CreateRectRgn(0, 0, 0, 0);
  const WorkRegion area;
  if (area && platform::GetUpdateRgn(native, wanted, false) > platform::NULLREGION) {
    const Rectangle client = clientOnScreen(native);
    copyNativeRegion(wanted, area);
    OffsetRegion(area, client.left, client.top);
    UnionRegions(region, area, region);
  }
  platform::DeleteObject(wanted);
}

void takeNativeUpdateRegion(ToolboxWindow* window) {
  addNativeUpdateRegion(window, window->updateRegion);
}

/// Letters that lie on what the client draws move along, and are missing in their place.
void notePixelsMoved(DrawingPort* port, ScanRegion** area, std::int16_t dh, std::int16_t dv) {
  ToolboxWindow* const window = listedWindow(port);
  const WorkRegion stale, letters, copies;
  if (!window || !stale || !letters || !copies) return;
  addTextsThatStickOut(window, letters);
  convert(letters, window, -1);
  CopyRegion(letters, copies);
  OffsetRegion(copies, dh, dv);
  UnionRegions(letters, copies, letters);
  CopyRegion(window->updateRegion, stale);
  addNativeUpdateRegion(window, stale);
  convert(stale, window, -1);
  OffsetRegion(stale, dh, dv);
  UnionRegions(stale, letters, stale);
  IntersectRegions(stale, area, stale);
  change(window, stale, UnionRegions);
  SubtractRegions(area, letters, area);
  drawTextsThatStickOutSoon(window);
}

bool isBeingUpdated(const ToolboxWindow* window, const Rectangle& part) {
  const WorkRegion rest;
  if (window != updatedWindow || !rest) return false;
  followOrigin();
  const Rectangle local = offset(part, originOfRegions.h, originOfRegions.v);
  SetRegionToRect(rest, &local);
  SubtractRegions(rest, updatedArea, rest);
  return RegionIsEmpty(rest);
}

void noteNewVisibleRegion(ToolboxWindow* window) {
  if (window != updatedWindow) return;
  followOrigin();
  CopyRegion(window->visibleRegion, wholeVisibleRegion);
  if (!infoOf(window).drawingChild)
    IntersectRegions(window->visibleRegion, updatedArea, window->visibleRegion);
}

void forgetUpdateOf(ToolboxWindow* window) {
  if (window == updatedWindow) abandonUpdate();
}

void abandonUpdate() {
  updatedWindow = nullptr;
  for (ScanRegion*** const region : {&wholeVisibleRegion, &updatedArea})
    destroyRecord(std::exchange(*region, nullptr));
}

}  // namespace lumenfold
