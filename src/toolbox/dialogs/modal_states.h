// While a dialog is modal the other windows are disabled, and a keyboard hook gives the front
// dialog return, escape and tab. States nest. Ending one enables nothing, for a client runs the
// modal loop again after most hits: windows come back when a dialog closes.
#pragma once

#include <lumenfold/windows.h>

namespace lumenfold {

/// A client may draw in a child of its window only, and let that own a dialog.
platform::HWND topLevelOf(platform::HWND window);

/// The owner may be null, and need have no record.
void BeginModalState(ToolboxWindow* dialog, platform::HWND owner);
void EndModalState(const ToolboxWindow* dialog);

/// A state that lasts until the second, which every dialog calls when it closes. That one enables
/// all windows that no other state keeps out, and activates the owner; when that has gone or is
/// hidden, and no window is active, the front one.
void BeginMovableModalState(ToolboxWindow* dialog, platform::HWND owner);
void EndMovableModalState(ToolboxWindow* dialog, platform::HWND owner);

/// Puts the innermost modal dialog in front again, and disables the windows that have come since.
void restoreModalState();
void forgetModalStates();

/// Whether the hook has used up a key that goes down.
bool handleDialogKey(platform::WPARAM key, platform::LPARAM keyData);
/// While tab moves the focus, what controls say about clicks and changes is no hit.
bool isMovingDialogFocus();

}  // namespace lumenfold
