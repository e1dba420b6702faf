// What is behind a menu's handle, and how menus are shown and followed.
#pragma once

#include <lumenfold/platform/menus.h>

#include "platform/user/windows/window_state.h"

namespace lumenfold::platform {

struct MenuItem {
  std::uint32_t flags = 0;  // MF_...
  std::uint32_t id = 0;
  HMENU submenu = nullptr;
  std::string text;
  std::uintptr_t data = 0;
  int measuredWidth = 0;  // of an owner-drawn item
  RECT place{};           // from the top left of the bar or pop-up

  bool isSeparator() const { return flags & MF_SEPARATOR; }
  bool isEnabled() const { return !(flags & (MF_GRAYED | MF_DISABLED | MF_SEPARATOR)); }
};

inline constexpr int noItem = -1;

struct MenuObject : ObjectOf<Kind::menu> {
  std::vector<MenuItem> items;
  int selected = noItem;
  SIZE size{};
};

// ---- Under the lock

/// Both give the items their places, and the menu its size.
void layOutBar(MenuObject& bar, int width);
void layOutPopUp(MenuObject& menu);

void drawBar(HDC context, const MenuObject& bar, const RECT& area);
void drawPopUp(HDC context, const MenuObject& menu);

// ---- Without the lock

/// WM_MEASUREITEM and WM_DRAWITEM for the owner-drawn items of a window's bar. The first answers
/// whether there are any.
bool measureBarItems(HWND window);
void sendBarItemsToDraw(HWND window);

/// Both return when the user has chosen or given up. Letter 0 only selects the first menu.
void trackBarByMouse(HWND window, POINT press);
void trackBarByKeys(HWND window, char letter);

}  // namespace lumenfold::platform
