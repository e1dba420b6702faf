// The library draws straight into the screen's memory, so it has to know what shows of each window.

#include <lumenfold/display.h>
#include <lumenfold/platform/gdi.h>

#include <span>
#include <utility>

#include "drawing/geometry/rectangles.h"
#include "drawing/geometry/region_lines.h"
#include "drawing/geometry/work_region.h"
#include "drawing/screen/screen_access.h"
#include "frame/globals.h"
#include "platform/user/windows/arrangement.h"
#include "toolbox/windows/native_geometry.h"
#include "toolbox/windows/window_list.h"
#include "toolbox/windows/window_regions.h"

namespace lumenfold {
namespace {

using platform::HRGN;
using platform::HWND;

/// A part of a window's client area, cut down by rectangles of the screen.
class ShownArea {
 public:
  explicit ShownArea(HWND window) : client_(clientOnScreen(window)), limits_(client_) {}
  ~ShownArea() {
    platform::DeleteObject(region_);
    platform::DeleteObject(operand_);
  }
  ShownArea(const ShownArea&) = delete;

  void takeAll() { combine(client_, platform::RGN_OR); }
  void takeWhatIsHiddenBy(HWND child) {
    platform::findWhatIsHiddenBy(child, region_);
    platform::OffsetRgn(region_, -client_.left, -client_.top);
    keep(intersection(client_, frameOnScreen(child)));
  }
  void keep(const Rectangle& area) {
    limits_ = intersection(limits_, area);
    combine(area, platform::RGN_AND);
  }
  void leaveOut(HWND other) {
    if (!platform::IsWindowVisible(other) || !meet(frameOnScreen(other), limits_)) return;
    platform::findWhatIsHiddenBy(other, operand_);
    platform::OffsetRgn(operand_, -client_.left, -client_.top);
    kind_ = platform::CombineRgn(region_, region_, operand_, platform::RGN_DIFF);
  }

  bool isEmpty() const { return kind_ <= platform::NULLREGION; }
  /// In client coordinates.
  HRGN region() const { return region_; }

 private:
  void combine(const Rectangle& area, std::int32_t how) {
    platform::SetRectRgn(operand_, area.left - client_.left, area.top - client_.top,
                         area.right - client_.left, area.bottom - client_.top);
    kind_ = platform::CombineRgn(region_, region_, operand_, how);
  }

  Rectangle client_, limits_;
  HRGN region_ = platform::CreateRectRgn(0, 0, 0, 0),
       operand_ = platform::CreateRectRgn(0, 0, 0, 0);
  std::int32_t kind_ = platform::NULLREGION;
};

/// The children from the top one down to the one given, or all of them; but not the one that draws.
void leaveOutChildren(ShownArea& area, HWND parent, HWND downTo, HWND drawing) {
  for (HWND each = platform::GetWindow(parent, platform::GW_CHILD); each && each != downTo;
       each = platform::GetWindow(each, platform::GW_HWNDNEXT))
    if (each != drawing) area.leaveOut(each);
}

/// Scroll bars lie outside the client areas, so these leave them out. With a child that draws
/// through the window's port, only what that one hides else.
void findWhatShows(HWND window, ShownArea& area, HWND drawingChild = nullptr) {
  if (!platform::IsWindowVisible(window) || screenSaverRuns()) return;
  const HWND desktop = platform::GetDesktopWindow();
  drawingChild ? area.takeWhatIsHiddenBy(drawingChild) : area.takeAll();
  if (area.isEmpty()) return;
  for (HWND level = window; level != desktop;) {
    const bool isChild = platform::GetWindowLongA(level, platform::GWL_STYLE) & platform::WS_CHILD;
    const HWND parent = isChild ? platform::GetParent(level) : desktop;
    if (!parent) break;
    leaveOutChildren(area, parent, level, nullptr);
    area.keep(clientOnScreen(parent));
    level = parent;
  }
  if (!isDialogWindow(window)) leaveOutChildren(area, window, nullptr, drawingChild);
}

ErrorCode changeOf(const WindowInfo& info, const ShownArea& shown) {
  if (!platform::EqualRgn(shown.region(), info.visibleRegion)) return windowUncoveredNotice;
  const Rectangle frame = frameOnScreen(info.native);
  if (widthOf(frame) != widthOf(info.frame) || heightOf(frame) != heightOf(info.frame))
    return windowResizedNotice;
  return frame == info.frame ? noError : windowMovedNotice;
}

void setVisibleRegion(ToolboxWindow* window) {
  const WindowInfo& info = infoOf(window);
  copyNativeRegion(info.visibleRegion, window->visibleRegion);
  if (info.drawingChild) {
    ShownArea place(info.native);
    findWhatShows(info.native, place, info.drawingChild);
    const WorkRegion added;
    if (added && !place.isEmpty()) {
      copyNativeRegion(place.region(), added);
      UnionRegions(window->visibleRegion, added, window->visibleRegion);
    }
  }
  OffsetRegion(window->visibleRegion, window->portRect.left, window->portRect.top);
  noteNewVisibleRegion(window);
}

void follow(ToolboxWindow* window, const ShownArea& shown) {
  WindowInfo& info = infoOf(window);
  const Rectangle frame = frameOnScreen(info.native), client = clientOnScreen(info.native);
  const Rectangle before = std::exchange(info.frame, frame);
  OffsetRegion(window->updateRegion, static_cast<std::int16_t>(frame.left - before.left),
               static_cast<std::int16_t>(frame.top - before.top));
  const PointVH origin{window->portRect.top, window->portRect.left};
  placePort(*window, client, origin);
  if (shown.isEmpty() || !platform::EqualRgn(shown.region(), info.visibleRegion)) {
    platform::CombineRgn(info.visibleRegion, shown.region(), shown.region(), platform::RGN_COPY);
    setVisibleRegion(window);
  }
  info.content = client;
  SetRegionToRect(window->contentRegion, &client);
  SetRegionToRect(window->structureRegion, &frame);
  window->visible = platform::IsWindowVisible(info.native);
}

}  // namespace

void placePort(DrawingPort& port, const Rectangle& client, PointVH origin) {
  port.portRect = movedTo(client, origin.h, origin.v);
  (*port.color.map)->bounds = offset(port.portRect, -client.left, -client.top);
}

void copyNativeRegion(HRGN from, ScanRegion** to) {
  SetRegionEmpty(to);
  const std::uint32_t size = platform::GetRegionData(from, 0, nullptr);
  std::vector<std::uint32_t> words(size / sizeof(std::uint32_t));
  auto* data = reinterpret_cast<platform::RGNDATA*>(words.data());
  if (size == 0 || platform::GetRegionData(from, size, data) == 0) return;
  InversionPoints corners;
  for (const platform::RECT& each : std::span(data->rectangles(), data->rdh.nCount)) {
    const Rectangle area = toRectangle(each);
    for (const std::int16_t v : {area.top, area.bottom})
      for (const std::int16_t h : {area.left, area.right}) corners.push_back({v, h});
  }
  storePoints(std::move(corners), to);
}

/// Runs before all drawing on the screen: while no window has changed, it only compares two
/// numbers. A thread at interrupt level learns of a change, and leaves the record to one with the
/// lock.
ErrorCode noticeWindowChange(DrawingPort* port) {
  ToolboxWindow* window = listedWindow(port);
  if (!window) return noNativeWindowNotice;
  WindowInfo& info = infoOf(window);
  const std::uint32_t arrangement = platform::windowArrangement();
  if (arrangement == info.arrangement) return noError;
  ShownArea shown(info.native);
  findWhatShows(info.native, shown);
  const ErrorCode change = changeOf(info, shown);
  if (isInterruptThread()) return change;
  const AccessMutexScope nobodyDraws;
  const ErrorCode drawingError = globals().drawingError;
  info.arrangement = arrangement;
  follow(window, shown);
  globals().drawingError = drawingError;
  return change;
}

/// All of the child's place belongs to the port then, also where an update would leave it out.
HWND setDrawingChild(ToolboxWindow* window, HWND child) {
  if (infoOf(window).drawingChild == child) return child;  // whoever draws next learns of a move
  const AccessMutexScope nobodyDraws;
  noticeWindowChange(window);
  const HWND before = std::exchange(infoOf(window).drawingChild, child);
  const ErrorCode drawingError = globals().drawingError;
  setVisibleRegion(window);
  globals().drawingError = drawingError;
  return before;
}

void updateAllVisibleRegions() {
  platform::noteArrangementChange();
  if (isInterruptThread()) return;
  for (ToolboxWindow* each : allWindows()) noticeWindowChange(each);
}

}  // namespace lumenfold
