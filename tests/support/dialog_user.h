// Working a dialog's items, and looking at them:
//
//   DesktopUser user;
//   user.clickAt(dialogItem(4)).type("Hello").clickAt(dialogItem(1));
//   const std::int16_t hit = user.during([] { return AlertRunStopIcon(128, nullptr); });
//
// Steps may look, in `then`, at frontDialog(). A file dialog with items of a client's is one too.
#pragma once

#include <lumenfold/dialogs.h>

#include <stdexcept>
#include <string>

#include "support/desktop_user.h"

namespace lumenfold {

inline ToolboxDialog* frontDialog() {
  ToolboxWindow* const front = GetFrontWindow();
  if (GetWindowKind(front) != dialogWindowKind) throw std::runtime_error("no dialog is in front");
  return static_cast<ToolboxDialog*>(front);
}

inline ControlHandle itemControl(ToolboxDialog* dialog, int item) {
  ControlHandle control = nullptr;
  DialogGetItemControl(dialog, static_cast<std::int16_t>(item), &control);
  return control;
}

inline Rectangle itemBounds(ToolboxDialog* dialog, int item) {
  Rectangle bounds{};
  DialogGetItemInfo(dialog, static_cast<std::int16_t>(item), nullptr, nullptr, &bounds);
  return bounds;
}

/// Of a static or edit text.
inline std::string itemText(ToolboxDialog* dialog, int item) {
  CountedString text;
  DialogGetItemText(itemControl(dialog, item), text);
  return std::string(text.view());
}

/// An item's middle, on the screen.
inline platform::POINT itemMiddle(ToolboxDialog* dialog, int item) {
  const Rectangle bounds = itemBounds(dialog, item);
  return pointIn(dialog, {static_cast<std::int16_t>((bounds.top + bounds.bottom) / 2),
                          static_cast<std::int16_t>((bounds.left + bounds.right) / 2)});
}

/// For clickAt: the same, of the dialog that is in front when the step is taken.
inline std::function<platform::POINT()> dialogItem(int item) {
  return [item] { return itemMiddle(frontDialog(), item); };
}

/// A row, from 1, of a pop-up item's list that has dropped down.
inline std::function<platform::POINT()> popUpRow(int item, int row) {
  return [=] {
    const platform::POINT middle = itemMiddle(frontDialog(), item);
    return platform::POINT{middle.x, middle.y + 4 + 16 * row};
  };
}

}  // namespace lumenfold
