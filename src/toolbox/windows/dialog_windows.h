// What the window procedure does for dialogs.
#pragma once

#include <lumenfold/platform/gdi_objects.h>
#include <lumenfold/platform/windows.h>
#include <lumenfold/windows.h>

namespace lumenfold {

/// The dialog manager fills these when it starts.
struct DialogHooks {
  /// WM_SHOWWINDOW, before it is passed on.
  void (*shown)(ToolboxWindow* dialog) = nullptr;
  /// WM_PAINT, when the update region has been taken and before the message is passed on.
  void (*paint)(ToolboxWindow* dialog) = nullptr;
  /// WM_COMMAND, before it is passed on.
  void (*controlNotice)(platform::HWND control, std::uint16_t code) = nullptr;
  /// A document that was sent to a window has been opened: a modal dialog is to stay in front.
  void (*documentOpened)() = nullptr;
};
inline DialogHooks dialogHooks;

/// A dialog's window holds the font of its controls from its first message to its last.
void makeDialogFont(platform::HWND dialog);
void deleteDialogFont(platform::HWND dialog);

/// To one child, or with null to all; only while the dialog's port has the usual font and size.
void giveDialogFont(platform::HWND dialog, platform::HWND child);

inline constexpr platform::SystemColor dialogGround = platform::COLOR_MENU;
void eraseDialog(platform::HWND dialog, platform::HDC context);

}  // namespace lumenfold
