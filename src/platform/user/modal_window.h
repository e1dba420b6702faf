// A window of predefined controls that runs until it is answered, with tab, return and escape.
#pragma once

#include "platform/user/controls/control.h"

namespace lumenfold::platform {

inline constexpr int IDCANCEL = 2;

class ModalWindow {
 public:
  /// Hidden until it runs, in the middle of the screen.
  ModalWindow(HWND owner, const char* title, SIZE clientSize);
  virtual ~ModalWindow();
  ModalWindow(const ModalWindow&) = delete;

  /// IDOK or IDCANCEL. The window is gone afterwards.
  int run(HWND focus);

  HWND add(const char* kind, const std::string& title, std::uint32_t style, const RECT& place,
           int id = 0) const;
  HWND window() const { return window_; }

 protected:
  virtual LRESULT answer(const Message& message);
  /// A button, or its key.
  virtual void press(int id) { answer_ = id; }

 private:
  static LRESULT procedure(HWND window, std::uint32_t number, WPARAM wParam, LPARAM lParam);
  void takeKey(WPARAM key);
  void moveFocus(bool backwards) const;

  HWND window_;
  int answer_ = 0;
};

/// A sentence beside an icon, with Yes and No or with OK alone. True for Yes.
bool askUser(HWND owner, const char* title, const std::string& text, bool isQuestion);

}  // namespace lumenfold::platform
