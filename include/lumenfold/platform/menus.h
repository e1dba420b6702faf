// Menu bars and pop-up menus. In an item's text, & marks the letter that chooses it, and what
// follows a tab stands at the right. A handle of a menu that is gone is refused.
#pragma once

#include <lumenfold/platform/windows.h>

namespace lumenfold::platform {

inline constexpr std::uint32_t MF_BYCOMMAND = 0, MF_STRING = 0, MF_ENABLED = 0;
inline constexpr std::uint32_t MF_GRAYED = 1, MF_DISABLED = 2, MF_CHECKED = 8;
inline constexpr std::uint32_t MF_POPUP = 0x10;  // the id is a menu, which the item owns
inline constexpr std::uint32_t MF_HILITE = 0x80;
inline constexpr std::uint32_t MF_OWNERDRAW = 0x100;  // bar items; the text is the item's data
inline constexpr std::uint32_t MF_BYPOSITION = 0x400, MF_SEPARATOR = 0x800;

HMENU CreateMenu();
HMENU CreatePopupMenu();
/// With the menus of its items.
bool DestroyMenu(HMENU menu);
bool IsMenu(HMENU menu);

bool AppendMenuA(HMENU menu, std::uint32_t flags, std::uintptr_t id, const char* text);
/// Before the item; at the end when the position lies beyond it.
bool InsertMenuA(HMENU menu, std::uint32_t item, std::uint32_t flags, std::uintptr_t id,
                 const char* text);
/// Destroys the item's menu.
bool DeleteMenu(HMENU menu, std::uint32_t item, std::uint32_t flags);

/// -1 when there is no such menu.
std::int32_t GetMenuItemCount(HMENU menu);
HMENU GetSubMenu(HMENU menu, std::int32_t position);

inline constexpr std::uint32_t MIIM_STATE = 1, MIIM_ID = 2, MIIM_SUBMENU = 4, MIIM_TYPE = 0x10,
                               MIIM_DATA = 0x20;
struct MENUITEMINFOA {
  std::uint32_t fMask = 0;   // which fields count; MIIM_TYPE includes the text
  std::uint32_t fType = 0;   // MF_SEPARATOR, MF_OWNERDRAW
  std::uint32_t fState = 0;  // MF_GRAYED, MF_DISABLED, MF_CHECKED, MF_HILITE
  std::uint32_t wID = 0;
  HMENU hSubMenu = nullptr;
  std::uintptr_t dwItemData = 0;
  char* dwTypeData = nullptr;  // the text
  std::uint32_t cch = 0;       // getting: the room for it, and then its length
};
bool GetMenuItemInfoA(HMENU menu, std::uint32_t item, bool byPosition, MENUITEMINFOA* info);
bool InsertMenuItemA(HMENU menu, std::uint32_t item, bool byPosition, const MENUITEMINFOA* info);

// ---- A window's bar. A choice is posted to the window as WM_COMMAND.

HMENU GetMenu(HWND window);
/// The client area changes by the bar's height. The menu before is not destroyed.
bool SetMenu(HWND window, HMENU menu);
/// Shows what has changed; the bar takes as many rows as it needs.
bool DrawMenuBar(HWND window);
/// With MF_HILITE or without; item -1 is all of them.
bool HiliteMenuItem(HWND window, HMENU menu, std::uint32_t item, std::uint32_t flags);

// ---- Pop-up menus

inline constexpr std::uint32_t TPM_NONOTIFY = 0x80, TPM_RETURNCMD = 0x100;

/// Shows the menu at a point of the screen until the user has chosen or given up. With
/// TPM_RETURNCMD it answers the item's id or 0; else the choice is posted to the owner.
std::int32_t TrackPopupMenu(HMENU menu, std::uint32_t flags, std::int32_t x, std::int32_t y,
                            std::int32_t reserved, HWND owner, const RECT* unused);

}  // namespace lumenfold::platform
