/*
 * Answers the messages of the library's windows and of attached client windows, and keeps the
 * window records in step with them. libraryWindowProcedure takes the lock, posts an event if the
 * library made the window, and lets answer pick a handler; what the client should see goes on
 * through passMessageOn. clientWindowProcedure works the other way round: translation comes first,
 * and the replaced procedure gets only what that leaves over. Any call out may end a record, so
 * handlers keep the native handle and look the record up again.
 */
#include "toolbox/windows/window_procedure.h"

#include <lumenfold/display.h>
#include <lumenfold/menus.h>
#include <lumenfold/palettes.h>
#include <lumenfold/platform/controls.h>
#include <lumenfold/platform/gdi_objects.h>

#include "drawing/ports/ports.h"
#include "frame/text.h"
#include "frame/threads/current_port_scope.h"
#include "toolbox/controls/control_manager.h"
#include "toolbox/events/events.h"
#include "toolbox/menus/native_menus.h"
#include "toolbox/windows/application_frame.h"
#include "toolbox/windows/dialog_windows.h"
#include "toolbox/windows/window_list.h"
#include "toolbox/windows/window_regions.h"

namespace lumenfold {

using namespace platform;

namespace {

/// One message. Whatever is called may end the record, so it is looked up at each use.
struct Message {
  HWND window;
  std::uint32_t number;
  WPARAM wParam;
  LPARAM lParam;

  ToolboxWindow* record() const { return windowOf(window); }
  bool isForDialog() const { return isDialogWindow(window); }
  /// While there is an application frame, it counts these.
  bool isForCountedWindow() const { return platformGlue().frameCreated && !isForDialog(); }

  LRESULT passOn() const { return passMessageOn(window, number, wParam, lParam); }
  void highlight(bool active) const {
    if (ToolboxWindow* found = record()) found->highlighted = active;
  }
  void bringRecordToFront() const {
    if (ToolboxWindow* found = record()) moveToFrontOfList(found);
  }
  std::int32_t translate(ToolboxEvent* event) const {
    // Rebuilds what a message loop would have fetched. Time and place are those of the last
    // message taken from the queue, so for a message that was sent directly they are older than
    // the message itself.
    MSG message{window, number, wParam, lParam, GetMessageTime(), unpackPoint(GetMessagePos())};
    return TranslateNativeMessage(&message, event);
  }
};

LRESULT create(const Message& m) {
  // The font and the count come before the client hears of the window. Any answer but 0 from the
  // client becomes -1, which makes the system give up creating the window.
  if (m.isForDialog()) makeDialogFont(m.window);
  if (m.isForCountedWindow()) countNewWindow(m.window);
  return m.passOn() == 0 ? 0 : -1;
}

void destroy(const Message& m) {
  if (m.isForDialog()) deleteDialogFont(m.window);
  const bool counted = m.isForCountedWindow();
  // A lone frame is neither uncounted nor passed on.
  if (counted && isLoneFrame(m.window)) return;
  // Counted down before the message goes on, but quitting waits until the client has seen the end
  // of its last window.
  const bool wasLast = counted && uncountWindow();
  m.passOn();
  if (wasLast) chooseQuitItem();
}

void show(const Message& m) {
  // Only showing counts, not hiding, for which wParam is 0. A counted window that isn't the frame
  // itself takes the frame's place.
  if (m.wParam && m.isForCountedWindow() && m.window != applicationFrame())
    replaceFrameBy(m.window);
  if (!m.isForDialog() || !m.wParam) return;
  // The font needs only the native window, so a dialog without a record gets it too. The hook
  // comes last and finds font and background in place.
  giveDialogFont(m.window, nullptr);
  ToolboxWindow* const dialog = m.record();
  if (!dialog) return;
  takeClassBackground(dialog);
  if (dialogHooks.shown) dialogHooks.shown(dialog);
}

void paint(const Message& m) {
  ToolboxWindow* window = m.record();
  if (!window) return;
  CycleScreenAccess(window);
  // Must happen before the message is passed on: painting there validates the window, and the
  // system's update region would then be empty.
  takeNativeUpdateRegion(window);
  if (m.isForDialog() && dialogHooks.paint) dialogHooks.paint(window);
}

/// Whether it was a dialog.
bool erase(const Message& m) {
  const bool isDialog = m.isForDialog();
  // A dialog is erased here, and the answer 1 tells the system that this is done. The client
  // doesn't see the message then.
  if (isDialog) eraseDialog(m.window, reinterpret_cast<HDC>(m.wParam));
  if (!isDialog) m.passOn();
  return isDialog;
}

/// From a control, where typing would still go to.
void takeFocusBack(const Message& m) {
  if (isLibraryWindow(m.window) && !m.isForDialog()) SetFocus(m.window);
}

/// Whether the library has dealt with it. The close box of its own windows has become an event.
bool close(const Message& m) {
  // With other windows open, a close command to a library window stops here, while WM_CLOSE itself
  // still goes on. A lone frame chooses the quit item for both.
  if (!isLoneFrame(m.window)) return m.number == WM_SYSCOMMAND && isLibraryWindow(m.window);
  chooseQuitItem();
  return true;
}

/// In client areas that is the toolbox's business.
bool keepsCursor(const Message& m) {
  if (GetPropA(m.window, dialogProperty)) return false;
  // wParam is the window under the pointer, and the low word of lParam tells which part of this
  // one was hit. True keeps the message from the default procedure, which would set the class's
  // arrow. For the dialog class that holds over edit controls and over its own bare client area.
  const auto under = reinterpret_cast<HWND>(m.wParam);
  const bool inClientArea = LOWORD(static_cast<WPARAM>(m.lParam)) == HTCLIENT;
  if (classNameOf(m.window) != dialogWindowClass) return inClientArea && isLibraryWindow(m.window);
  return equalsIgnoringCase(classNameOf(under), "EDIT") || (under == m.window && inClientArea);
}

bool activatePalette(ToolboxWindow* window) {
  if (!window || !GetPortPalette(window)) return false;
  ActivatePortPalette(window);
  return true;
}

/// Direct drawing likes client areas that begin at a multiple of 4 pixels.
LRESULT changePosition(const Message& m) {
  auto& position = *reinterpret_cast<WINDOWPOS*>(m.lParam);
  const bool moves = !(position.flags & SWP_NOMOVE);
  // A change that leaves the window in place, such as a new order or size, is taken as the moment
  // to bring its palette up.
  if (!moves) activatePalette(m.record());
  const bool aligned = m.window == platformGlue().frameWindow ||
                       (moves && isLibraryWindow(m.window) && !m.isForDialog());
  // Changes the system's own structure, so both the client and the system go on with the new
  // place. With a frame of 4 pixels, x = 101 gives 105, whose remainder is 1, so x becomes 100 and
  // the client area begins at 104. It also holds left of the screen: -5 becomes -8, and the client
  // area begins at -4.
  if (aligned) position.x -= (position.x + GetSystemMetrics(SM_CXFRAME)) & 3;
  const LRESULT result = m.passOn();
  return aligned ? 0 : result;
}

/// Messages that the client sees, and whose answer is 0 whatever it says.
bool noteAndPassOn(const Message& m) {
  // Whatever has a case here loses the client's answer. A message whose result matters has to stay
  // out, so that answer passes it on and returns what comes back.
  switch (m.number) {
    case WM_ACTIVATE:
      if (LOWORD(m.wParam) <= WA_CLICKACTIVE) m.highlight(LOWORD(m.wParam) != WA_INACTIVE);
      break;
    case WM_SETFOCUS:
      m.highlight(true);
      // This is where the list follows the native order when a window comes up.
      m.bringRecordToFront();
      break;
    case WM_KILLFOCUS:
      m.highlight(false);
      break;
    case WM_PAINT:
      paint(m);
      break;
    case WM_SHOWWINDOW:
      show(m);
      break;
    case WM_WINDOWPOSCHANGED:
      if (ToolboxWindow* window = m.record()) CycleScreenAccess(window);
      break;
    case WM_MEASUREITEM:
      if (isLibraryWindow(m.window))
        measureLogoItem(*reinterpret_cast<MEASUREITEMSTRUCT*>(m.lParam));
      break;
    case WM_COMMAND:
      // The high word of wParam is the notice, and lParam the control. A menu choice has no
      // control, so the hook gets null for it.
      if (m.isForDialog() && dialogHooks.controlNotice)
        dialogHooks.controlNotice(reinterpret_cast<HWND>(m.lParam), HIWORD(m.wParam));
      break;
    case WM_INITMENU:
      if (!platformGlue().frameCreated) break;
      m.bringRecordToFront();
      RedrawMenuBar();
      break;
    case WM_PARENTNOTIFY:
      // A control that is made later gets the dialog's font as soon as it exists.
      if (m.isForDialog() && LOWORD(m.wParam) == WM_CREATE)
        giveDialogFont(m.window, reinterpret_cast<HWND>(m.lParam));
      break;
    default:
      return false;
  }
  m.passOn();
  return true;
}

LRESULT answer(const Message& m) {
  switch (m.number) {
    case WM_CREATE:
      return create(m);
    case WM_DESTROY:
      destroy(m);
      return 0;
    case WM_CLOSE:
    case WM_SYSCOMMAND:
      // Other system commands, such as moving or minimizing, must not reach close, which would
      // take them for the end of a lone frame.
      if ((m.number == WM_SYSCOMMAND && m.wParam != SC_CLOSE) || !close(m)) m.passOn();
      return 0;
    case WM_ERASEBKGND:
      return erase(m);
    case WM_CTLCOLORSTATIC:
      return m.isForDialog() ? toWord(GetSysColorBrush(dialogGround)) : m.passOn();
    case WM_SETCURSOR:
      if (!keepsCursor(m)) m.passOn();
      return 0;
    case WM_MOUSEACTIVATE:
      // Highlighted before the client is asked, so it already finds the record active.
      if (LOWORD(static_cast<WPARAM>(m.lParam)) == HTCLIENT) m.highlight(true);
      return m.passOn();
    case WM_LBUTTONDOWN:
    case WM_LBUTTONDBLCLK:
      takeFocusBack(m);
      return m.passOn();
    case WM_GETDLGCODE:
      return isLibraryWindow(m.window) && !m.isForDialog() ? DLGC_WANTCHARS : m.passOn();
    case WM_DRAWITEM:
      if (isLibraryWindow(m.window)) drawLogoItem(*reinterpret_cast<DRAWITEMSTRUCT*>(m.lParam));
      return m.passOn();
    case WM_WINDOWPOSCHANGING:
      return changePosition(m);
    case WM_SYSKEYUP:
      // Goes straight to the default procedure; the client's never sees it.
      DefWindowProcA(m.window, m.number, m.wParam, m.lParam);
      return 0;
    case WM_ENTERMENULOOP:
      SetCursor(LoadCursorA(nullptr, IDC_ARROW));
      return m.passOn();
    case WM_QUERYNEWPALETTE:
      if (GetActiveWindow() != m.window) return 0;  // it was posted before another one came up
      m.highlight(true);
      // Tells the system whether there was a palette to bring up; a window without a record or
      // palette answers 0.
      return activatePalette(m.record());
    default:
      return noteAndPassOn(m) ? 0 : m.passOn();
  }
}

}  // namespace

LRESULT libraryWindowProcedure(HWND window, std::uint32_t number, WPARAM wParam, LPARAM lParam) {
  const LibraryLockScope lock;
  const Message message{window, number, wParam, lParam};
  // The event is posted before the message is handled, since handling may end the window. Attached
  // windows with this procedure get no event, but are handled all the same.
  if (isLibraryWindow(window)) {
    ToolboxEvent event;
    message.translate(&event);
    postTranslatedEvent(event);
  }
  return answer(message);
}

LRESULT clientWindowProcedure(HWND window, std::uint32_t number, WPARAM wParam, LPARAM lParam) {
  const LibraryLockScope lock;
  ToolboxWindow* const record = windowOf(window);
  if (!record) return 0;
  // Kept now, because translating the message may already end the record.
  const WNDPROC replaced = infoOf(record).replacedProcedure;
  // Puts the caller's port back on each way out: a message may arrive while the client draws in
  // another port.
  const CurrentPortScope callersPort;
  SetCurrentPort(record);
  ToolboxEvent event;
  // A message that translation has dealt with ends here, and the window's own procedure doesn't
  // see it.
  if (Message{window, number, wParam, lParam}.translate(&event)) return 0;
  if (!replaced) return 1;
  const LRESULT result = callInWaitScope(CallWindowProcA, replaced, window, number, wParam, lParam);
  // The window is looked up anew, as its own procedure may have ended it.
  if (number == WM_PAINT) drawTextsThatStickOutSoon(windowOf(window));
  return result;
}

LRESULT passMessageOn(HWND window, std::uint32_t message, WPARAM wParam, LPARAM lParam) {
  // The library's own procedure is skipped, or a window that has it in either place would call
  // itself without end. The record isn't touched after the call, which may have ended it.
  if (const ToolboxWindow* record = windowOf(window))
    for (const WNDPROC next : {infoOf(record).clientProcedure, infoOf(record).replacedProcedure})
      if (next && next != libraryWindowProcedure)
        return callInWaitScope(next, window, message, wParam, lParam);
  // A held title bar is followed in there.
  return callInWaitScope(DefWindowProcA, window, message, wParam, lParam);
}

bool registerWindowClass(const char* name, std::uint32_t style, WNDPROC procedure) {
  // The class belongs to the running program's module, which is what a null module name stands
  // for.
  const WNDCLASSA description{.style = style,
                              .lpfnWndProc = procedure,
                              .hInstance = GetModuleHandleA(nullptr),
                              .hCursor = LoadCursorA(nullptr, IDC_ARROW),
                              .hbrBackground = systemColorBrush(COLOR_WINDOW),
                              .lpszClassName = name};
  return RegisterClassA(&description);
}

}  // namespace lumenfold
