// What the toolbox's other folders need of menu records beyond the public operations.
#pragma once

#include <lumenfold/menus.h>

#include <string>
#include <vector>

namespace lumenfold {

void stopMenuManager();

/// A copy of what a menu says of an item.
struct MenuEntry {
  std::string text;
  std::uint8_t icon = 0, command = 0, mark = 0, style = 0;
  bool enabled = true;

  bool isSeparator() const { return text.starts_with('-'); }
};

/// Whether the handle holds a menu's fixed part and all of its title.
bool isMenu(MenuHandle menu);
/// Those that lie wholly in the handle.
std::vector<MenuEntry> itemsOf(MenuHandle menu);

std::vector<MenuHandle> menusOfBar();
/// Takes this very menu out of the list, wherever it stands.
void removeFromMenuList(MenuHandle menu);

}  // namespace lumenfold
