#include "platform/user/modal_window.h"

#include "platform/host/window.h"
#include "platform/user/messages/queues.h"

namespace lumenfold::platform {
namespace {

constexpr char modalClass[] = "SystemDialog", ownObject[] = "ModalWindow";
constexpr std::uint32_t dialogKeyMessage = WM_USER + 1;  // wParam: the key

/// Sends tab, return and escape to the active modal window. It is a hook, for a client's procedure
/// may pump messages too.
class DialogKeys {
 public:
  DialogKeys() {
    if (users_++ == 0) hook_ = SetWindowsHookExA(WH_KEYBOARD, divert, nullptr, 0);
  }
  ~DialogKeys() {
    if (--users_ == 0) UnhookWindowsHookEx(hook_);
  }
  DialogKeys(const DialogKeys&) = delete;

 private:
  static LRESULT divert(std::int32_t code, WPARAM key, LPARAM keyData) {
    const HWND active = GetActiveWindow();
    if ((key != VK_TAB && key != VK_RETURN && key != VK_ESCAPE) ||
        keyData & (keyGoesUp | keyWithAlt) || !GetPropA(active, ownObject))
      return CallNextHookEx(hook_, code, key, keyData);
    // Held down, return and escape answer one window and not the next.
    if (keyData & keyWasDown && key != VK_TAB) return 1;
    return PostMessageA(active, dialogKeyMessage, key, 0);
  }

  static inline int users_ = 0;
  static inline HHOOK hook_ = nullptr;
};

/// All top-level windows but one. A dialog of the client's above that one enables some at its end,
/// also those that a dialog beneath keeps out, and activates its owner.
class OthersDisabled {
 public:
  explicit OthersDisabled(HWND but) {
    for (HWND each = GetWindow(but, GW_HWNDFIRST); each; each = GetWindow(each, GW_HWNDNEXT))
      if (each != but) others_.push_back({each, false});
    disable();
  }
  ~OthersDisabled() {
    for (const Other& each : others_)
      if (each.wasEnabled) EnableWindow(each.window, true);
  }
  OthersDisabled(const OthersDisabled&) = delete;

  void disable() {
    for (Other& each : others_) {
      each.wasEnabled |= IsWindowEnabled(each.window);
      EnableWindow(each.window, false);
    }
  }

 private:
  struct Other {
    HWND window;
    bool wasEnabled;
  };
  std::vector<Other> others_;
};

class Question final : public ModalWindow {
 public:
  using ModalWindow::ModalWindow;

 private:
  LRESULT answer(const Message& message) override {
    if (message.number != WM_PAINT) return ModalWindow::answer(message);
    PAINTSTRUCT painted;
    DrawIcon(BeginPaint(window(), &painted), 14, 14, LoadIconA(nullptr, IDI_EXCLAMATION));
    return !EndPaint(window(), &painted);
  }
};

}  // namespace

ModalWindow::ModalWindow(HWND owner, const char* title, SIZE clientSize) {
  static const PredefinedClass modalWindows({.lpfnWndProc = procedure,
                                             .hCursor = LoadCursorA(nullptr, IDC_ARROW),
                                             .hbrBackground = systemColorBrush(COLOR_BTNFACE),
                                             .lpszClassName = modalClass});
  constexpr std::uint32_t style = WS_POPUP | WS_CAPTION | WS_SYSMENU;
  RECT frame{0, 0, clientSize.cx, clientSize.cy};
  AdjustWindowRectEx(&frame, style, false, 0);
  window_ = CreateWindowExA(0, modalClass, title, style,
                            (GetSystemMetrics(SM_CXSCREEN) - widthOf(frame)) / 2,
                            (GetSystemMetrics(SM_CYSCREEN) - heightOf(frame)) / 3, widthOf(frame),
                            heightOf(frame), topLevelWindow(owner), nullptr, nullptr, nullptr);
  SetPropA(window_, ownObject, this);
}

ModalWindow::~ModalWindow() {
  RemovePropA(window_, ownObject);
  DestroyWindow(window_);
}

HWND ModalWindow::add(const char* kind, const std::string& title, std::uint32_t style,
                      const RECT& place, int id) const {
  const bool isField = kind == std::string_view("Edit") || kind == std::string_view("ListBox");
  return CreateWindowExA(isField ? WS_EX_CLIENTEDGE : 0, kind, title.c_str(),
                         WS_CHILD | WS_VISIBLE | (id ? WS_TABSTOP : 0) | style, place.left,
                         place.top, widthOf(place), heightOf(place), window_,
                         reinterpret_cast<HMENU>(std::intptr_t{id}), nullptr, nullptr);
}

int ModalWindow::run(HWND focus) {
  if (!host::somebodyCanAnswer()) answer_ = IDCANCEL;
  {
    const TypedBefore typedBefore;
    OthersDisabled others(window_);
    const DialogKeys keys;
    ShowWindow(window_, SW_SHOW);
    SetFocus(focus);
    while (answer_ == 0 && IsWindow(window_)) {
      others.disable();
      if (const HWND active = GetActiveWindow(); active && !IsWindowEnabled(active))
        activateFront();
      const MSG message = waitForMessage();
      TranslateMessage(&message);
      DispatchMessageA(&message);
    }
  }
  if (!DestroyWindow(window_)) activateFront();  // its owner has taken it along
  return answer_ == IDOK ? IDOK : IDCANCEL;
}

LRESULT ModalWindow::procedure(HWND window, std::uint32_t number, WPARAM wParam, LPARAM lParam) {
  auto* const self = static_cast<ModalWindow*>(GetPropA(window, ownObject));
  return self ? self->answer({number, wParam, lParam})
              : DefWindowProcA(window, number, wParam, lParam);
}

LRESULT ModalWindow::answer(const Message& message) {
  if (message.number == WM_CLOSE) {
    answer_ = IDCANCEL;
  } else if (message.number == dialogKeyMessage) {
    takeKey(message.wParam);
  } else if (message.number == WM_COMMAND &&
             (message.wParam == IDOK || message.wParam == IDCANCEL) &&
             GetWindowLongA(message.pointer<std::remove_pointer_t<HWND>>(), GWL_USERDATA) == 0) {
    press(message.index());  // only its own buttons have no user data
  } else {
    return DefWindowProcA(window_, message.number, message.wParam, message.lParam);
  }
  return 0;
}

void ModalWindow::takeKey(WPARAM key) {
  const HWND focus = GetFocus();
  if (key == VK_TAB) {
    moveFocus(isHeld(VK_SHIFT));
  } else if (key == VK_RETURN && SendMessageA(focus, WM_GETDLGCODE, 0, 0) & DLGC_UNDEFPUSHBUTTON) {
    for (const std::uint32_t stroke : {WM_KEYDOWN, WM_KEYUP})
      SendMessageA(focus, stroke, VK_SPACE, 0);
  } else {
    press(key == VK_RETURN ? IDOK : IDCANCEL);
  }
}

void ModalWindow::moveFocus(bool backwards) const {
  std::vector<HWND> stops;
  const auto note = [](HWND child, LPARAM all) {
    const LRESULT wants = SendMessageA(child, WM_GETDLGCODE, 0, 0);
    if (wants != 0 && !(wants & DLGC_STATIC) && IsWindowVisible(child) && IsWindowEnabled(child))
      reinterpret_cast<std::vector<HWND>*>(all)->push_back(child);
    return true;
  };
  EnumChildWindows(window_, note, reinterpret_cast<LPARAM>(&stops));
  if (stops.empty()) return;
  if (backwards) std::reverse(stops.begin(), stops.end());
  const auto at = std::find(stops.begin(), stops.end(), GetFocus());
  const HWND next = at == stops.end() || at + 1 == stops.end() ? stops.front() : at[1];
  SetFocus(next);
  SendMessageA(next, EM_SETSEL, 0, -1);
}

bool askUser(HWND owner, const char* title, const std::string& text, bool isQuestion) {
  std::string literal;  // an & alone would underline
  for (const char c : text) literal.append(c == '&' ? 2 : 1, c);
  Question question(owner, title, {360, 112});
  question.add("Static", literal, SS_LEFT, {60, 14, 348, 70});
  const HWND first = question.add("Button", isQuestion ? "Yes" : "OK", BS_DEFPUSHBUTTON,
                                  moved({268, 76, 348, 101}, isQuestion ? -88 : 0, 0), IDOK);
  if (isQuestion) question.add("Button", "No", BS_PUSHBUTTON, {268, 76, 348, 101}, IDCANCEL);
  return question.run(first) == IDOK;
}

}  // namespace lumenfold::platform
