// The dialog that asks for a colour: a grid to pick from, and its red, green and blue as numbers.
// It runs a loop of its own, as the file dialogs do.
#pragma once

#include <lumenfold/platform/controls.h>

namespace lumenfold::platform {

struct CHOOSECOLORA {
  HWND hwndOwner = nullptr;  // disabled meanwhile
  COLORREF rgbResult = 0;    // the colour to begin with, then the one chosen
  LPARAM lCustData = 0;
  /// Gets the dialog's window with WM_INITDIALOG and this record, before anything shows.
  WNDPROC lpfnHook = nullptr;
};

/// False when the user cancels.
bool ChooseColorA(CHOOSECOLORA* request);

}  // namespace lumenfold::platform
