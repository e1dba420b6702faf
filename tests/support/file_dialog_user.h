// Places in the file dialog that is active, for ScriptedUser::clickAt. Typing a whole path and
// return chooses a file too.
#pragma once

#include <functional>

#include "platform/user/file_dialogs.h"

namespace lumenfold {

inline platform::HWND fileDialogChild(platform::FileDialogControl id) {
  using namespace platform;
  HWND child = GetWindow(GetActiveWindow(), GW_CHILD);
  while (child && GetWindowLongA(child, GWL_ID) != id) child = GetWindow(child, GW_HWNDNEXT);
  return child;
}

inline std::function<platform::POINT()> fileDialogPoint(platform::FileDialogControl id) {
  return [id] {
    platform::RECT place{};
    platform::GetWindowRect(fileDialogChild(id), &place);
    return platform::POINT{(place.left + place.right) / 2, (place.top + place.bottom) / 2};
  };
}

/// Folders come first.
inline std::function<platform::POINT()> fileDialogRow(int row) {
  return [row] {
    using namespace platform;
    RECT place{};
    SendMessageA(fileDialogChild(fileDialogList), LB_GETITEMRECT, row,
                 reinterpret_cast<LPARAM>(&place));
    POINT point{40, place.top + 5};
    ClientToScreen(fileDialogChild(fileDialogList), &point);
    return point;
  };
}

}  // namespace lumenfold
