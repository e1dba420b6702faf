// A window's fields, order, visibility, place and size.

#include <lumenfold/display.h>
#include <lumenfold/menus.h>

#include "frame/globals.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "frame/text.h"
#include "toolbox/idle_operations.h"
#include "toolbox/windows/command_clicks.h"
#include "toolbox/windows/frame_measures.h"
#include "toolbox/windows/window_list.h"
#include "toolbox/windows/window_regions.h"

namespace lumenfold {
namespace {

using platform::HWND;

// For moves and sizes that must neither activate the window nor change its place among the others.
// The null given as the window to go behind is then ignored.
constexpr std::uint32_t staysInOrder = platform::SWP_NOZORDER | platform::SWP_NOACTIVATE;

// ---- Fields

void setTitle(ToolboxWindow* window, ConstCountedText given) {
  // An empty title is ignored and the old one stays. The copy also gives the system a text that
  // ends in a zero byte.
  const std::string title(textOfLiteral(given));
  if (title.empty() || !listedWindow(window)) return;
  // The record is brought up to date first, because setting the native text sends a message whose
  // handler may end the window.
  keepTitle(window, title);
  platform::SetWindowTextA(infoOf(window).native, title.c_str());
}

void getTitle(ToolboxWindow* window, CountedText out) {
  // A window that isn't listed, or has no title handle, gives an empty text, so the caller's
  // buffer is always written.
  const bool hasTitle = listedWindow(window) && window->title;
  storeCounted(out, hasTitle ? textOf(bytesOf(window->title).data()) : "");
}

void setReference(ToolboxWindow* window, Word value) {
  // Only null is caught here and in the two getters below, which then answer 0. The list isn't
  // asked, so any other pointer must still lead to a record's storage.
  if (window) window->reference = value;
}
Word getReference(ToolboxWindow* window) { return window ? window->reference : 0; }
std::int16_t getKind(ToolboxWindow* window) { return window ? window->kind : 0; }

// ---- Order and visibility

bool isDesktop(const ToolboxWindow* window) {
  // Reads the window's info, so the window must be in the list.
  return infoOf(window).native == platform::GetDesktopWindow();
}

ToolboxWindow* getFrontWindow() {
  // The list runs from front to back, so the first match is the front one. What counts is the
  // record's own visible flag, not the system's view, and neither the desktop nor the application
  // frame is ever the answer.
  for (ToolboxWindow* each = globals().windowList; each; each = each->next)
    if (each->visible && !isDesktop(each) && infoOf(each).native != platformGlue().frameWindow)
      return each;
  return nullptr;
}

void bringToFront(ToolboxWindow* window) {
  const HWND native = nativeWindowOf(window);
  if (!native) return;
  // The list isn't reordered here. For windows with the library's procedure that follows when the
  // focus arrives as WM_SETFOCUS.
  window->highlighted = 1;
  platform::SetForegroundWindow(native);
}

void sendBehind(ToolboxWindow* window, ToolboxWindow* behind) {
  if (!listedWindow(window) || (behind && !listedWindow(behind))) return;
  // Read before anything is sent, since the comparison with the active window below still needs it
  // when the record may have gone.
  const HWND native = infoOf(window).native;
  // The list changes before the native order, so handlers that run inside SetWindowPos already see
  // the new one. A null neighbour means the end in both.
  moveBehindInList(window, behind);
  platform::SetWindowPos(native, behind ? infoOf(behind).native : platform::HWND_BOTTOM, 0, 0, 0, 0,
                         platform::SWP_NOSIZE | platform::SWP_NOMOVE | platform::SWP_NOACTIVATE);
  // Only a window that becomes active comes to the front: this one mustn't stay so behind others.
  ToolboxWindow* const front = GetFrontWindow();
  // If A is active and goes behind B, the front window is now B while the system still has A
  // active, so B is brought up. A disabled front window is left as it is.
  if (platform::GetActiveWindow() == native && front != window &&
      platform::IsWindowEnabled(nativeWindowOf(front)))
    BringWindowToFront(front);
}

void hideWindow(ToolboxWindow* window) {
  if (!listedWindow(window)) return;
  // Cleared before the native call, so that a handler asking for the front window meanwhile no
  // longer gets this one.
  window->visible = 0;
  platform::ShowWindow(infoOf(window).native, platform::SW_HIDE);
}

void showWindow(ToolboxWindow* window) {
  const HWND native = nativeWindowOf(window);
  if (!native) return;
  window->visible = 1;
  platform::ShowWindow(native, platform::SW_SHOW);
  // From here on only the native handle is used, as showing the window may have ended the record.
  RedrawMenuBar();
  platform::DrawMenuBar(native);
}

void showOrHide(ToolboxWindow* window, std::uint8_t show) {
  using namespace platform;
  const HWND native = nativeWindowOf(window);
  // The tool window style is set before showing, because the system looks at it when the window
  // appears. Such a window is shown without being activated; any other value but 0 shows and
  // activates, and 0 hides.
  if (show == showAsToolWindow)
    SetWindowLongA(native, GWL_EXSTYLE, GetWindowLongA(native, GWL_EXSTYLE) | WS_EX_TOOLWINDOW);
  ShowWindow(native, show == showAsToolWindow ? SW_SHOWNOACTIVATE : show ? SW_SHOW : SW_HIDE);
}

// ---- Place and size

/// A window procedure may have ended the window meanwhile.
void catchUp(ToolboxWindow* window) {
  if (listedWindow(window)) CycleScreenAccess(window);
}

void moveWindow(ToolboxWindow* window, std::int16_t h, std::int16_t v, bool) {
  const HWND native = nativeWindowOf(window);
  const Rectangle frame = frameOnScreen(native), client = clientOnScreen(native);
  // The point given is for the client area, while the system places the frame. With the frame at
  // 96 and the client area at 100, h = 200 puts the frame at 196 and the client area at 200.
  platform::SetWindowPos(native, nullptr, frame.left - client.left + h, frame.top - client.top + v,
                         0, 0, staysInOrder | platform::SWP_NOSIZE);
  catchUp(window);
}

void setFrameSize(HWND window, int width, int height) {
  platform::SetWindowPos(window, nullptr, 0, 0, width, height, staysInOrder | platform::SWP_NOMOVE);
}

/// A menu bar may take more or fewer rows at the new width, or not have had room for all.
void correctClientSize(HWND window, int width, int height) {
  constexpr int mostTries = 64;
  // Each round sizes the frame for the menu bar as it was, and ends when that height has held. If
  // a narrower window turns one row of 20 pixels into two, the first round finds 40 instead of 20,
  // and the second sizes with 40 and stops. The limit ends a menu bar that keeps changing between
  // two heights.
  for (int tries = 0; tries < mostTries; ++tries) {
    const FrameMeasures before = measureFrame(window);
    setFrameSize(window, width + before.border,
                 height + before.caption + before.border + before.menuBar);
    if (measureFrame(window).menuBar == before.menuBar) return;
  }
}

void sizeWindow(ToolboxWindow* window, std::int16_t width, std::int16_t height, bool update) {
  const HWND native = nativeWindowOf(window);
  if (!native) return;
  const Rectangle frame = frameOnScreen(native), client = clientOnScreen(native);
  // The frame grows by what the client area lacks: a client width of 300 that is to be 320 makes
  // the frame 20 wider, whatever its borders measure.
  const int wider = width - widthOf(client), higher = height - heightOf(client);
  // As soon as one side grows, the whole new area is marked, not just the added strip. It is moved
  // to the port's origin, as local coordinates needn't begin at 0.
  if (update && (wider > 0 || higher > 0))
    invalidateInWindow(window,
                       offset({0, 0, height, width}, window->portRect.left, window->portRect.top));
  // Read now, because sizing sends messages that may end the window.
  const bool isDialog = window->kind == dialogWindowKind;
  setFrameSize(native, widthOf(frame) + wider, heightOf(frame) + higher);
  // A frame that had no room for a client area was smaller than its borders.
  if (!isDialog || isEmpty(client)) correctClientSize(native, width, height);
  catchUp(window);
}

void zoomWindow(ToolboxWindow* window, std::int16_t part, bool update) {
  if (!listedWindow(window) || (part != inSizeBox && part != inZoomInBox && part != inZoomOutBox))
    return;
  // All three parts lead to the same size, the one last noted for the content. It is copied
  // because sizing may change or end the record.
  const Rectangle content = infoOf(window).content;
  sizeWindow(window, static_cast<std::int16_t>(widthOf(content)),
             static_cast<std::int16_t>(heightOf(content)), update);
}

/// A hidden one only where no visible one lies.
ToolboxWindow* windowAt(PointVH point) {
  ToolboxWindow* hidden = nullptr;
  for (ToolboxWindow* each = globals().windowList; each; each = each->next) {
    // The first hidden window under the point is only remembered, and the search goes on: a hidden
    // A in front of a visible B gives B, and A only if nothing visible follows. Here the system's
    // visibility decides, not the record's flag.
    if (isDesktop(each) || !isInside(point, frameOnScreen(infoOf(each).native))) continue;
    if (platform::IsWindowVisible(infoOf(each).native)) return each;
    if (!hidden) hidden = each;
  }
  return hidden;
}

std::int16_t findWindow(PointVH point, ToolboxWindow** out) {
  using namespace platform;
  // A noted command click names its window itself, so the place on the screen is searched only
  // without one.
  const CommandClick* const command = commandClickAt(point);
  ToolboxWindow* const window = command ? command->window : windowAt(point);
  if (out) *out = window;
  if (!window) return inNoWindow;
  const HWND native = infoOf(window).native;
  const bool hasBox = GetWindowLongA(native, GWL_STYLE) & WS_SYSMENU;
  // Parts other than the menu bar count only if the window has a system menu. Otherwise the window
  // is asked, as for any other point, and whatever isn't its menu is content, title bar and
  // borders included.
  if (command && (command->part == inMenuBar || hasBox)) return command->part;
  return SendMessageA(native, WM_NCHITTEST, 0, MAKELONG(point.h, point.v)) == HTMENU ? inMenuBar
                                                                                     : inContent;
}

std::uint32_t pinPoint(const Rectangle* area, PointVH point) {
  const auto pin = [](int value, int first, int end) {
    // The right and bottom edges lie outside the area: between 10 and 20, a 5 becomes 10, and both
    // 20 and 25 become 19. The answer holds h in the low word and v in the high one.
    return value < first ? first : value >= end ? end - 1 : value;
  };
  return platform::MAKELONG(pin(point.h, area->left, area->right),
                            pin(point.v, area->top, area->bottom));
}

// ---- The desktop, and what the system does by itself

DrawingPort* getDesktopPort(DrawingPort** out) {
  if (out) *out = globals().windowManagerPort;
  return globals().windowManagerPort;
}

ScanRegion** getGrayRegion() { return GetDesktopRegionGlobal(); }

// The mouse isn't followed here: each call counts as a click that ended in the box.
bool trackCloseBox(ToolboxWindow*, PointVH) { return true; }

constexpr Implementation operations[] = {
    implements<SetWindowTitle, setTitle>(),
    implements<GetWindowTitle, getTitle>(),
    implements<SetWindowReference, setReference>(),
    implements<GetWindowReference, getReference>(),
    implements<GetWindowKind, getKind>(),
    implements<GetFrontWindow, getFrontWindow>(),
    implements<BringWindowToFront, bringToFront>(),
    implements<SendWindowBehind, sendBehind>(),
    implements<HideWindowRecord, hideWindow>(),
    implements<ShowWindowRecord, showWindow>(),
    implements<ShowHideWindow, showOrHide>(),
    implements<MoveWindowTo, moveWindow>(),
    implements<SizeWindowRecord, sizeWindow>(),
    implements<ZoomWindowToStoredSize, zoomWindow>(),
    implements<FindWindowAtPoint, findWindow>(),
    implements<PinPointToRect, pinPoint>(),
    implements<GetDesktopPort, getDesktopPort>(),
    implements<GetDesktopPort25, getDesktopPort>(),
    implements<GetGrayRegion, getGrayRegion>(),
    implements<TrackWindowCloseBox, trackCloseBox>(),
};
const OperationList windowOperations{operations};
const OperationList idleWindowOperations{
    idleOperations<0x2a, 1, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 32, 33, 36, 42, 43, 44, 47,
                   48, 49, 51, 53>};

}  // namespace
}  // namespace lumenfold
