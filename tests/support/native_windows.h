// Native windows for tests that need no more than a place on the desktop.
#pragma once

#include <lumenfold/platform/gdi.h>
#include <lumenfold/platform/windows.h>

namespace lumenfold::platform {

/// The name of a class of white windows that do what the default procedure does.
inline const char* paperClass() {
  const WNDCLASSA paper{.style = CS_DBLCLKS,
                        .lpfnWndProc = DefWindowProcA,
                        .hbrBackground = systemColorBrush(COLOR_WINDOW),
                        .lpszClassName = "Paper"};
  RegisterClassA(&paper);
  return paper.lpszClassName;
}

}  // namespace lumenfold::platform
