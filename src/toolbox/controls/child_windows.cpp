/*
 * Makes, hooks, places and paints native child windows. A MessageHook replaces a window's
 * procedure with its own static one and leaves its address in the window's user data, where that
 * procedure finds it again. Each message then goes to the handler as a ChildMessage, and on to the
 * previous procedure if the handler gives no answer. Frames are blank child windows that can hand
 * creation notices from their children up to their own parent.
 */
#include "toolbox/controls/child_windows.h"

#include <lumenfold/platform/clock.h>

#include "drawing/geometry/rectangles.h"
#include "platform/user/windows/arrangement.h"
#include "toolbox/windows/window_list.h"
#include "toolbox/windows/window_procedure.h"

namespace lumenfold {

using namespace platform;

PointVH ChildMessage::pointOnScreen() const {
  // The message gives the position relative to the window's client area, hence the conversion.
  POINT point = unpackPoint(lParam);
  ClientToScreen(window, &point);
  return toPoint(point);
}

void MessageHook::attach(HWND window, Handler handler) {
  // A hook serves one window at a time, so an earlier one gets its procedure back first.
  detach();
  window_ = window;
  handler_ = std::move(handler);
  // The user data has to be set before the procedure: a message arriving in between would find no
  // hook and be swallowed with 0.
  SetWindowLongA(window, GWL_USERDATA, toWord(this));
  previous_ = fromWord<WNDPROC>(SetWindowLongA(window, GWL_WNDPROC, toWord(&procedure)));
}

void MessageHook::detach() {
  // Clearing window_ first makes a repeated detach, such as the one in the destructor, do nothing.
  const HWND window = std::exchange(window_, nullptr);
  if (!window) return;
  // The reverse order of attach, so that procedure is never in place without its hook.
  SetWindowLongA(window, GWL_WNDPROC, toWord(previous_));
  SetWindowLongA(window, GWL_USERDATA, 0);
}

LRESULT MessageHook::procedure(HWND window, std::uint32_t number, WPARAM wParam, LPARAM lParam) {
  const LibraryLockScope lock;
  const auto* hook = fromWord<const MessageHook*>(GetWindowLongA(window, GWL_USERDATA));
  if (!hook) return 0;
  // The previous procedure is copied into the message, so passOn still works when the handler has
  // ended the hook.
  const ChildMessage message{window, number, wParam, lParam, hook->previous_};
  const Handler handler = hook->handler_;  // the hook may not outlive the message
  const Answer answer = handler(message);
  // What counts is whether there is an answer, not its value: an answer of 0 is final and is not
  // passed on.
  return answer ? *answer : message.passOn();
}

// For a child window, the menu argument of CreateWindowExA carries the id. Without a given id it
// is the time in milliseconds, so two children made within the same millisecond share one.
HWND createChild(HWND parent, const char* className, const char* title, std::uint32_t style,
                 const Rectangle& place, std::uint32_t extendedStyle,
                 std::optional<std::uint32_t> id) {
  return CreateWindowExA(extendedStyle, className, title, WS_CHILD | style, place.left, place.top,
                         widthOf(place), heightOf(place), parent,
                         fromWord<HMENU>(id.value_or(timeGetTime())), GetModuleHandleA(nullptr),
                         nullptr);
}

const char* blankClass(const char* name) {
  registerWindowClass(
      name, CS_HREDRAW | CS_VREDRAW,
      [](HWND window, std::uint32_t number, WPARAM wParam, LPARAM lParam) -> LRESULT {
        // Static controls ask their direct parent for colours; passing the question up lets the
        // window around the frame decide.
        if (number == WM_CTLCOLORSTATIC)
          return SendMessageA(GetParent(window), number, wParam, lParam);
        if (number == WM_GETDLGCODE) return DLGC_STATIC;
        // Answering 1 claims that the background is erased, which keeps the default procedure from
        // painting it.
        return number == WM_ERASEBKGND ? 1 : DefWindowProcA(window, number, wParam, lParam);
      });
  return name;
}

HWND createFrame(HWND parent, const char* className, std::uint32_t style, const Rectangle& place,
                 std::uint32_t extendedStyle) {
  constexpr std::uint32_t frameId = 1;
  return createChild(parent, blankClass(className), "shadow", style, place, extendedStyle, frameId);
}

void passOnChildCreation(const ChildMessage& m) {
  // The low word tells the event. Only creation goes up; destruction and mouse clicks in a child
  // are not forwarded.
  if (m.number == WM_PARENTNOTIFY && LOWORD(m.wParam) == WM_CREATE)
    SendMessageA(GetParent(m.window), m.number, m.wParam, m.lParam);
}

void moveChild(HWND window, int left, int top) {
  // The zeros are no size: SWP_NOSIZE makes the call ignore them, as SWP_NOMOVE does for the
  // position in sizeChild.
  SetWindowPos(window, nullptr, left, top, 0, 0, SWP_NOSIZE | SWP_NOZORDER);
}

void sizeChild(HWND window, int width, int height) {
  SetWindowPos(window, nullptr, 0, 0, width, height, SWP_NOMOVE | SWP_NOZORDER);
}

void placeChild(HWND window, const Rectangle& place) {
  SetWindowPos(window, nullptr, place.left, place.top, widthOf(place), heightOf(place),
               SWP_NOZORDER);
}

void redrawChild(HWND window) {
  if (!window) return;
  InvalidateRect(window, nullptr, false);
  // Paints at once instead of when the message queue is next empty. The false above leaves the old
  // background, which avoids flicker.
  UpdateWindow(window);
}

void eraseChild(HWND window, HDC context, const RECT& area) {
  const HBRUSH ground = CreateSolidBrush(classBackground(GetParent(window)));
  FillRect(context, &area, ground);
  // The brush is made anew for each call and would leak if it were not deleted here.
  DeleteObject(ground);
}

RECT clientAreaOf(HWND window) {
  RECT area{};
  GetClientRect(window, &area);
  return area;
}

HFONT fontOf(HWND window) { return fromWord<HFONT>(SendMessageA(window, WM_GETFONT, 0, 0)); }

ChildContext::ChildContext(HWND window, HFONT font, bool overChildren)
    : window_(window), context_(overChildren ? getContextOverChildren(window) : GetDC(window)) {
  if (font) SelectObject(context_, font);
}

SIZE ChildContext::extentOf(std::string_view text) const {
  // Starts as zero, so a failed measurement gives an empty extent. The text is measured in the
  // font selected by the constructor, or in the context's own if none was given.
  SIZE size{};
  GetTextExtentPoint32A(context_, text.data(), static_cast<std::int32_t>(text.size()), &size);
  return size;
}

TEXTMETRICA ChildContext::metrics() const {
  TEXTMETRICA metrics{};
  GetTextMetricsA(context_, &metrics);
  return metrics;
}

}  // namespace lumenfold
