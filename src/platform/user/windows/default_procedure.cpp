// What a window does when its procedure has no use for a message.

#include <utility>

#include "platform/user/menus/menu_state.h"
#include "platform/user/messages/queues.h"
#include "platform/user/windows/frames.h"

namespace lumenfold::platform {
namespace {

// Null for a top-level window, even if it has a parent: questions that climb from child to parent
// end there.
HWND parentOfChild(HWND window) {
  return withWindow(window, [](WindowObject& w) {
    return w.parent && !w.isTopLevel() ? w.parent->hwnd() : nullptr;
  });
}

// False without a class brush. WM_ERASEBKGND then answers 0, and beginPaint leaves fErase set to
// tell the painter that the ground is still missing.
bool eraseBackground(HWND window, HDC context) {
  const auto brush = reinterpret_cast<HBRUSH>(GetClassLongA(window, GCL_HBRBACKGROUND));
  RECT client{};
  return brush && GetClientRect(window, &client) && FillRect(context, &client, brush);
}

bool setText(HWND window, const char* text) {
  return withWindow(window, [text](WindowObject& w) {
    w.title = text ? text : "";
    // The caption shows the title, so it is drawn again at once.
    if (w.has(WS_CAPTION)) refreshFrame(w);
    return true;
  });
}

/// The parent may choose first.
bool chooseCursor(HWND window, WPARAM under, LPARAM partAndMessage) {
  // The parent's default procedure asks its own parent in turn, so the outermost window decides
  // first and a true answer stops all those below it.
  if (SendMessageA(parentOfChild(window), WM_SETCURSOR, under, partAndMessage)) return true;
  // The question has come up from a child here. The cursor is then the child's affair, and setting
  // this window's own would override it.
  if (reinterpret_cast<HWND>(under) != window) return false;
  const HCURSOR own =
      withWindow(window, [](WindowObject& w) { return w.itsClass->description.hCursor; });
  // The low word holds the part of the window under the mouse. The class cursor is for the client
  // area only; a class without one leaves the cursor as it is.
  if (LOWORD(static_cast<WPARAM>(partAndMessage)) != HTCLIENT) {
    SetCursor(LoadCursorA(nullptr, IDC_ARROW));
  } else if (own) {
    SetCursor(own);
  }
  return false;
}

/// A posted message that no press of the button stands behind starts nothing.
void pressInFrame(HWND window, std::int32_t part, POINT point) {
  if (!isButtonHeldAt(point)) return;
  // The menu bar has its own tracking. trackFrame gets all other parts and does nothing for those
  // that it doesn't know, such as HTBORDER.
  part == HTMENU ? trackBarByMouse(window, point) : trackFrame(window, part, point);
}

void obeySystemCommand(HWND window, WPARAM command, LPARAM letter) {
  // As in Windows, the four low bits don't belong to the command: 0xF063 counts as 0xF060.
  switch (command & 0xFFF0) {
    case SC_CLOSE:
      // Closing is only asked for: the procedure may keep WM_CLOSE to itself, and just the default
      // destroys the window.
      SendMessageA(window, WM_CLOSE, 0, 0);
      break;
    case SC_MINIMIZE:
      ShowWindow(window, SW_MINIMIZE);
      break;
    case SC_MAXIMIZE:
      ShowWindow(window, SW_SHOWMAXIMIZED);
      break;
    case SC_RESTORE:
      ShowWindow(window, SW_RESTORE);
      break;
    case SC_KEYMENU:
      // The letter is 0 when Alt alone was pressed, otherwise the character from WM_SYSCHAR.
      trackBarByKeys(window, static_cast<char>(letter));
      break;
  }
}

}  // namespace

LRESULT DefWindowProcA(HWND window, std::uint32_t message, WPARAM wParam, LPARAM lParam) {
  switch (message) {
    case WM_NCCREATE:
      return 1;
    case WM_CLOSE:
      DestroyWindow(window);
      return 0;
    case WM_ACTIVATE:
      // Another window may have become active since the message was sent; taking the focus then
      // would steal it.
      if (LOWORD(wParam) != WA_INACTIVE && GetActiveWindow() == window) SetFocus(window);
      return 0;
    // Climbs like WM_SETCURSOR. The outermost default turns 0 into MA_ACTIVATE, which the inner
    // ones pass on.
    case WM_MOUSEACTIVATE: {
      const LRESULT answer = SendMessageA(parentOfChild(window), message, wParam, lParam);
      return answer ? answer : MA_ACTIVATE;
    }
    // WM_MOVE and WM_SIZE follow from here, so a procedure that doesn't pass this message on
    // doesn't set them off.
    case WM_WINDOWPOSCHANGED:
      announcePlace(window, reinterpret_cast<const WINDOWPOS*>(lParam)->flags);
      return 0;

    case WM_SETTEXT:
      return setText(window, reinterpret_cast<const char*>(lParam));
    case WM_GETTEXT:
      return withWindow(window, [&](WindowObject& w) {
        return copyText(w.title, reinterpret_cast<char*>(lParam),
                        static_cast<std::int64_t>(wParam));
      });
    case WM_GETTEXTLENGTH:
      return withWindow(window, [](WindowObject& w) { return std::ssize(w.title); });

    case WM_NCPAINT:
      // The frame comes first, for the bar's owner-drawn items lie on top of it.
      withWindow(window, drawFrame);
      sendBarItemsToDraw(window);
      return 0;
    case WM_ERASEBKGND:
      return eraseBackground(window, reinterpret_cast<HDC>(wParam));
    case WM_CTLCOLORSTATIC:
      return GetClassLongA(window, GCL_HBRBACKGROUND);
    // Even a window that paints nothing has to empty its update region, or UpdateWindow would find
    // it due each time.
    case WM_PAINT:
      paintGroundOnly(window);
      return 0;

    case WM_NCHITTEST:
      return withWindow(window,
                        [&](WindowObject& w) { return hitTestFrame(w, unpackPoint(lParam)); });
    case WM_SETCURSOR:
      return chooseCursor(window, wParam, lParam);
    case WM_NCLBUTTONDOWN:
    case WM_NCLBUTTONDBLCLK:
      pressInFrame(window, static_cast<std::int32_t>(wParam), unpackPoint(lParam));
      return 0;
    case WM_SYSKEYUP:
      // The focus may be in a child, but the command goes to the top-level window.
      if (wParam == VK_MENU && wasAltPressedAlone())
        SendMessageA(topLevelWindow(window), WM_SYSCOMMAND, SC_KEYMENU, 0);
      return 0;
    case WM_SYSCHAR:
      return SendMessageA(topLevelWindow(window), WM_SYSCOMMAND, SC_KEYMENU,
                          static_cast<LPARAM>(wParam));
    case WM_SYSCOMMAND:
      obeySystemCommand(window, wParam, lParam);
      return 0;
    default:
      return 0;
  }
}

}  // namespace lumenfold::platform
