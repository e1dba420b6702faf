// The system's own controls in a file dialog, for the library's hooks.
#pragma once

#include <lumenfold/capabilities.h>
#include <lumenfold/file_dialogs.h>

#include <string>

#include "platform/user/file_dialogs.h"
#include "toolbox/file_dialogs/native_layout.h"
#include "toolbox/windows/window_list.h"

namespace lumenfold {

/// Else the library's dialogs take their classic form.
inline bool hasStandardFileDialogs() {
  std::int32_t capability = 0;
  GetCapability("stdf"_4cc, &capability);
  // Only bit 0 counts. The variable starts at 0, so the answer is no if the call leaves it alone.
  return capability & 1;
}

inline platform::HWND systemItemOf(ToolboxDialog* dialog, platform::FileDialogControl id) {
  // Ids alone do not decide: a child that belongs to one of the library's own controls is passed
  // over even when its id matches. The topmost match wins, and null means there is none.
  for (const platform::HWND child : nativeChildrenOf(GetNativeWindowHandle(dialog)))
    if (platform::GetWindowLongA(child, platform::GWL_ID) == id &&
        !ControlFindByNativeWindow(child))
      return child;
  return nullptr;
}

inline std::string systemItemText(ToolboxDialog* dialog, platform::FileDialogControl id) {
  return textOfWindow(systemItemOf(dialog, id));
}

inline void setSystemItemText(ToolboxDialog* dialog, platform::FileDialogControl id,
                              const std::string& text) {
  // Equal text is not set again, which spares a redraw and the change notice that an edit control
  // may send.
  if (text != systemItemText(dialog, id))
    platform::SetWindowTextA(systemItemOf(dialog, id), text.c_str());
}

}  // namespace lumenfold
