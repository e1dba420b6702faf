// A grey outline follows the mouse from one aligned place to the next.

#include <lumenfold/events.h>
#include <lumenfold/os_utilities.h>
#include <lumenfold/screen_alignment.h>
#include <lumenfold/shapes.h>
#include <lumenfold/transfers.h>

#include "drawing/geometry/rectangles.h"
#include "drawing/geometry/region_scan.h"
#include "drawing/ports/ports.h"
#include "frame/operations.h"
#include "frame/threads/library_lock.h"
#include "imagecompression/alignment/alignment.h"
#include "imagecompression/owned.h"
#include "toolbox/events/events.h"
#include "toolbox/windows/window_list.h"

namespace lumenfold {
namespace {

/// Key 55 of the key map: no alignment, and the window stays where it is in the order.
bool isCommandKeyHeld() { return globals().keyMap[6] & 0x80; }

// Takes a copy inset by one pixel away from the region itself, which leaves a ring one pixel wide.
// When no copy can be had, the region stays whole.
void reduceToOutline(ScanRegion** region) {
  const auto inside = copyOfRecord(region);
  if (!inside) return;
  InsetRegion(inside.get(), 1, 1);
  SubtractRegions(region, inside.get(), region);
}

/// Drawn a second time, it is gone.
class Outline {
 public:
  // The region is the caller's and is changed in place. A rectangular one can wait, since `show`
  // frames its box; other shapes are painted and must first become a ring, or their whole inside
  // would be drawn.
  explicit Outline(ScanRegion** region) : region_(region), port_(currentPort()) {
    takePen();
    if (!isRectangular(region_)) reduceToOutline(region_);
    show(true);
  }
  // Erases and gives the pen back only while the port is still current, as the drawing would
  // otherwise land elsewhere. A rectangular region is reduced now, so it too comes back to the
  // caller as a ring.
  ~Outline() {
    if (hasPort()) show(false);
    if (isRectangular(region_)) reduceToOutline(region_);
    if (hasPort()) RestorePenSettings(&pen_);
  }
  Outline(const Outline&) = delete;

  /// Whether the mouse button is down after a pause. Meanwhile others work, also in this port.
  bool isHeldAfter(std::int32_t ticks) {
    if (!hasPort()) return false;
    // Others may draw in this port during the pause, so their pen goes back first. `takePen` then
    // saves it afresh, which keeps what they have set in the meantime.
    RestorePenSettings(&pen_);
    const WaitScope waits;
    DelayTicks(ticks, nullptr);
    const bool held = isButtonDown();
    if (hasPort()) takePen();
    return held && hasPort();
  }
  /// A closed port has been replaced as the current one.
  bool hasPort() const { return currentPort() == port_; }

  bool isShown() const { return shown_; }
  void show(bool shown) {
    // With an exclusive-or pen a second drawing would undo the first, so nothing is drawn when the
    // state is already the wanted one.
    if (std::exchange(shown_, shown) == shown) return;
    const Rectangle box = (*region_)->box;
    isRectangular(region_) ? FrameRectangle(&box) : PaintRegion(region_);
  }
  void move(int dh, int dv) {
    if (dh == 0 && dv == 0) return;
    show(false);
    OffsetRegion(region_, static_cast<std::int16_t>(dh), static_cast<std::int16_t>(dv));
    show(true);
  }

 private:
  /// Not isMouseStillHeld, which lets timers run: on what they draw under the outline, dots of it
  /// would stay. With an application frame they run all the same.
  static bool isButtonDown() {
    const CurrentPortScope outlinesPort;
    return IsMouseButtonDown();
  }
  void takePen() {
    constexpr BitPattern8 grey{{0x55, 0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55, 0xAA}};
    CopyPenSettings(&pen_);
    SetPenPattern(&grey);
    SetPenMode(notPatternXor);
  }

  ScanRegion** region_;
  const DrawingPort* port_;
  PenSettings pen_;
  bool shown_ = false;
};

/// A limit that is about the whole main screen means all screens.
class DragLimits {
 public:
  DragLimits(const Rectangle& limit, const Rectangle& slop) : limit_(limit), slop_(slop) {
    constexpr std::int16_t belowMenuBar = 30, screenMargin = 6, desktopMargin = 4;
    Rectangle screen = (*GetMainScreenDevice())->rect;
    screen.top = static_cast<std::int16_t>(screen.top + globals().menuBarHeight + belowMenuBar);
    InsetRectangle(&screen, screenMargin, screenMargin);
    // On a 1024 by 768 screen at (0, 0) with a menu bar of 20, the tested rectangle runs from 6 to
    // 1018 across and from 56 to 762 down. A limit that contains it selects a copy of the desktop
    // region; if the copy fails, the limit counts as given.
    if (intersection(screen, limit) == screen && (desktop_ = copyOfRecord(globals().desktopRegion)))
      InsetRegion(desktop_.get(), desktopMargin, desktopMargin);
  }

  bool inLimit(PointVH p) const {
    return desktop_ ? PointInRegion(p, desktop_.get()) : isInside(p, limit_);
  }
  bool inSlop(PointVH p) const { return desktop_ ? inLimit(p) : isInside(p, slop_); }
  PointVH pinned(PointVH p) const { return fromWord<PointVH>(PinPointToRect(&limit_, p)); }

 private:
  Rectangle limit_, slop_;
  OwnedRecord<ScanRegion> desktop_;
};

struct Drag {
  PointVH start;
  std::int16_t axis;
  Rectangle aligned;
  const AlignmentProcRecord* client;
  DragLimits limits;
  Outline outline;
  PointVH distance{};

  void follow(PointVH mouse) {
    if (!limits.inLimit(mouse)) {
      // Outside the slop the outline is hidden and `distance` keeps its value. Back in the slop it
      // first reappears at its last place, and a later call moves it, with the mouse pinned to the
      // limit.
      if (!limits.inSlop(mouse) || !outline.isShown()) return outline.show(limits.inSlop(mouse));
      mouse = limits.pinned(mouse);
    }
    // Reckoned from `aligned` and the whole way of the mouse, not from the last place, so rounding
    // doesn't add up. On a locked axis the distance reached so far stands in for the mouse.
    Rectangle place = offset(aligned, axis == dragVertically ? distance.h : mouse.h - start.h,
                             axis == dragHorizontally ? distance.v : mouse.v - start.v);
    if (!isCommandKeyHeld()) {
      const CurrentPortScope outlinesPort;  // the client's procedures may draw elsewhere
      AlignScreenRect(&place, client);
    }
    // With `aligned.left` at 100 and the mouse 6 to the right, a step of 8 turns 106 into 104:
    // `now.h` is 4, and an outline that stood at 0 moves by 4.
    const PointVH now{static_cast<std::int16_t>(place.top - aligned.top),
                      static_cast<std::int16_t>(place.left - aligned.left)};
    outline.move(now.h - distance.h, now.v - distance.v);
    distance = now;
  }
};

PointVH dragAlignedGrayRegion(ScanRegion** region, PointVH start, const Rectangle* limit,
                              const Rectangle* slop, std::int16_t axis, void (*action)(),
                              const Rectangle* aligned, const AlignmentProcRecord* client) {
  constexpr std::int32_t ticksPerStep = 2;
  Drag drag{start, axis, *aligned, client, DragLimits(*limit, *slop), Outline(region)};
  do {
    drag.follow(mouseInPort());
    // The scope closes before the loop's condition is evaluated, so a port that `action` or the
    // dialog step leaves set isn't mistaken for a closed one.
    const CurrentPortScope outlinesPort;
    if (action) action();
    if (globals().dialogStep) globals().dialogStep();
  } while (drag.outline.isHeldAfter(ticksPerStep));
  const bool ended = drag.outline.hasPort() && drag.limits.inSlop(mouseInPort());
  return ended ? drag.distance : releasedOutside;
}

void dragAlignedWindow(ToolboxWindow* window, PointVH start, const Rectangle* bounds,
                       const Rectangle* part, const AlignmentProcRecord* client) {
  constexpr int belowMenuBar = 4;
  if (!window || !IsMouseButtonDown()) return;
  Rectangle limit = *bounds;
  limit.top =
      std::max(limit.top, static_cast<std::int16_t>(globals().menuBarHeight + belowMenuBar));
  const Rectangle aligned = globalRectOf(*window, part);
  const CurrentPortScope scope;
  SetCurrentPort(globals().windowManagerPort);
  SetPortClipRegion(globals().desktopRegion);
  // Read before the drag, so the key's state at the start decides the order of windows; `follow`
  // reads it anew for the alignment.
  const bool toFront = !isCommandKeyHeld();
  // The drag moves the region and reduces it to a ring, so it gets a copy and not the window's
  // own.
  const auto outline = copyOfRecord(window->structureRegion);
  if (!outline) return;
  const platform::HWND native = GetNativeWindowHandle(window);
  PointVH distance;
  {
    const WaitScope waits;
    // The limit is also the slop, so the mouse is not pinned, and a release outside it leaves the
    // window where it is.
    distance = DragAlignedGrayRegion(outline.get(), start, &limit, &limit, dragFreely, nullptr,
                                     &aligned, client);
  }
  if (!native || WindowFromNativeWindow(native) != window) return;  // another may have its record
  if (distance == PointVH{}) {
    if (toFront) BringWindowToFront(window);
  } else if (distance != releasedOutside) {
    moveWindowBy(*window, distance.h, distance.v, toFront);
  }
}

constexpr Implementation operations[] = {
    implements<DragAlignedGrayRegion, dragAlignedGrayRegion>(),
    implements<DragAlignedWindow, dragAlignedWindow>(),
};
const OperationList alignedDragOperations{operations};

}  // namespace
}  // namespace lumenfold
