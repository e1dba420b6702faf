#include "platform/user/controls/control.h"

#include "platform/user/messages/queues.h"
#include "platform/user/windows/frames.h"

namespace lumenfold::platform {

LRESULT Control::answer(const Message& message) {
  switch (message.number) {
    case WM_ERASEBKGND:
      return 1;
    case WM_PAINT: {
      // Whoever subclasses a control may have painted it already.
      const bool anyDue = GetUpdateRect(window_, nullptr, false);
      PAINTSTRUCT painted;
      const HDC context = BeginPaint(window_, &painted);
      painting_ = true;
      areaDue_ = painted.rcPaint;
      if (anyDue) paint(context);
      painting_ = false;
      EndPaint(window_, &painted);
      return 0;
    }
    case WM_SETFONT:
      font_ = reinterpret_cast<HFONT>(message.wParam);
      if (message.lParam) InvalidateRect(window_, nullptr, true);
      return 0;
    case WM_GETFONT:
      return reinterpret_cast<LRESULT>(font_);
    case WM_SETCURSOR:
      SetCursor(LoadCursorA(nullptr, IDC_ARROW));
      return 1;
    case WM_ENABLE:
    case WM_SETFOCUS:
    case WM_KILLFOCUS:
    case WM_SETTEXT:
      InvalidateRect(window_, nullptr, true);
      break;
  }
  return DefWindowProcA(window_, message.number, message.wParam, message.lParam);
}

void Control::removeStyles(std::uint32_t styles) const {
  SetWindowLongA(window_, GWL_STYLE, style() & ~styles);
  SetWindowPos(window_, nullptr, 0, 0, 0, 0, keepsItsPlace | SWP_FRAMECHANGED);
}

std::string Control::title() const {
  return withWindow(window_, [](WindowObject& w) { return w.title; });
}

RECT Control::client() const {
  RECT area{};
  GetClientRect(window_, &area);
  return area;
}

int Control::lineHeight() const {
  const WindowContext context(GetDC(window_));
  SelectObject(context, font());
  TEXTMETRICA metrics{};
  GetTextMetricsA(context, &metrics);
  return std::max(metrics.tmHeight, 1);
}

void Control::eraseGround(HDC context, const RECT& area) const {
  const LRESULT brush =
      SendMessageA(GetParent(window_), WM_CTLCOLORSTATIC, reinterpret_cast<WPARAM>(context),
                   reinterpret_cast<LPARAM>(window_));
  FillRect(context, &area,
           brush ? reinterpret_cast<HBRUSH>(brush) : GetSysColorBrush(COLOR_BTNFACE));
}

void Control::takeFocus() const {
  const HWND focus = GetFocus();
  const bool isForText =
      focus == topLevelWindow(window_) && SendMessageA(focus, WM_GETDLGCODE, 0, 0) & DLGC_WANTCHARS;
  if (!isForText) SetFocus(window_);
}

void Control::repaint(const RECT* area) const {
  InvalidateRect(window_, area, false);
  if (!painting_) UpdateWindow(window_);
}

void Control::notify(std::uint16_t code) const {
  SendMessageA(GetParent(window_), WM_COMMAND, MAKELONG(static_cast<std::int32_t>(id()), code),
               reinterpret_cast<LPARAM>(window_));
}

bool followMouse(HWND window, POINT start, const std::function<void(POINT, bool)>& follow) {
  constexpr std::uint32_t firstPause = 400, laterPause = 50;
  const InputGrab grab(window);
  SetTimer(window, repeatTimer, firstPause, nullptr);
  POINT mouse = start;
  bool released = false;
  while (!released) {
    const std::optional<MSG> message = grab.nextWhilePressed();
    if (!message) break;
    if (message->message == WM_TIMER && message->hwnd == window && message->wParam == repeatTimer) {
      SetTimer(window, repeatTimer, laterPause, nullptr);
      follow(mouse, true);
    } else if (!grab.dispatchUnlessInput(*message)) {
      released = message->message == WM_LBUTTONUP;
      if (released || message->message == WM_MOUSEMOVE) follow(mouse = message->pt, false);
    }
  }
  KillTimer(window, repeatTimer);
  return released;
}

POINT onScreen(HWND window, POINT point) {
  ClientToScreen(window, &point);
  return point;
}

POINT inClient(HWND window, POINT point) {
  ScreenToClient(window, &point);
  return point;
}

}  // namespace lumenfold::platform
