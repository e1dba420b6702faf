// Menus: records that the library turns into the native menu bar and pop-up menus.
//
//   MenuHandle edit = MenuCreate(2, CountedString("Edit"));
//   MenuAppendItems(edit, CountedString("Cut/X;Copy/C;(-;Paste/V"));
//   MenuInsertIntoBar(edit, 0);
//   RedrawMenuBar();
//
// A null menu and an item number outside 1 to the count do nothing, and read as 0.
#pragma once

#include <lumenfold/calls.h>
#include <lumenfold/platform/windows.h>

namespace lumenfold {

#pragma pack(push, 2)
/// Also a loaded 'MENU' resource. Behind the title, each item is a counted text and four bytes:
/// icon, command character, mark and style. A zero byte ends them.
struct ToolboxMenu {
  std::int16_t id;
  std::uint16_t width, height;  // set by MenuComputeSize
  std::uint32_t definition;     // unused
  std::uint32_t enableFlags;    // bit 0 the menu, bit n item n; items above 31 are enabled
  std::uint8_t title[];         // counted
};
using MenuHandle = ToolboxMenu**;

/// The menu list is two such runs: the bar's menus, then those of pop-up controls.
struct MenuListRun {
  struct Entry {
    MenuHandle menu;
    std::uint16_t reserved;
  };
  std::uint16_t count;
  std::uint32_t reserved;
  Entry entries[];
};
#pragma pack(pop)

/// The menu's id in the high half, the item's number in the low one; 0: no choice.
using MenuChoice = std::int32_t;
constexpr MenuChoice menuChoice(std::int16_t id, std::int16_t item) {
  return id * 0x10000 | static_cast<std::uint16_t>(item);
}
constexpr std::int16_t menuIdOf(MenuChoice choice) {
  return static_cast<std::int16_t>(choice >> 16);
}
constexpr std::int16_t menuItemOf(MenuChoice choice) { return static_cast<std::int16_t>(choice); }

inline constexpr std::uint8_t checkMark = 18;
/// A menu whose title is this character comes last in the bar, as "Help".
inline constexpr char helpMenuTitle = 20;

// ---- Menus

inline constexpr Operation<0x16, 2, MenuHandle(std::int16_t id, ConstCountedText title)> MenuCreate;
/// The 'MENU' resource itself, or null.
inline constexpr Operation<0x16, 3, MenuHandle(std::int16_t id)> MenuGetResource;
/// Take it out of the bar first.
inline constexpr Operation<0x16, 47, void(MenuHandle)> MenuDispose;
/// Measures it in the current port's font.
inline constexpr Operation<0x16, 20, void(MenuHandle)> MenuComputeSize;

// ---- Items

/// A definition has items between semicolons or returns. Behind an item's text, !c marks it, /c is
/// its command key, <B, <I, <U, <O and <S are styles, ^d is an icon, and ( disables it. An item
/// that begins with - or (- is a separator.
inline constexpr Operation<0x16, 4, void(MenuHandle, ConstCountedText definition)> MenuAppendItems;
inline constexpr Operation<0x16, 8,
                           void(MenuHandle, ConstCountedText definition, std::int16_t after)>
    MenuInsertItems;
/// Only for 'FONT': the names of the fonts, behind the first item.
inline constexpr Operation<0x16, 7, void(MenuHandle, FourCharacterCode type)> MenuAddResourceNames;
inline constexpr Operation<0x16, 48, void(MenuHandle, std::int16_t item)> MenuDeleteItem;
inline constexpr Operation<0x16, 41, std::int16_t(MenuHandle)> MenuCountItems;

inline constexpr Operation<0x16, 9, void(MenuHandle, std::int16_t item, ConstCountedText)>
    MenuSetItemText;
inline constexpr Operation<0x16, 10, void(MenuHandle, std::int16_t item, CountedText out)>
    MenuGetItemText;

/// The getting ones answer the value, and store it too unless `out` is null.
using SetItemAttribute = void(MenuHandle, std::int16_t item, std::uint8_t value);
using GetItemAttribute = std::uint16_t(MenuHandle, std::int16_t item, std::uint16_t* out);
inline constexpr Operation<0x16, 11, SetItemAttribute> MenuSetItemMark;
inline constexpr Operation<0x16, 12, GetItemAttribute> MenuGetItemMark;
inline constexpr Operation<0x16, 13, SetItemAttribute> MenuSetItemCommand;
inline constexpr Operation<0x16, 14, GetItemAttribute> MenuGetItemCommand;
inline constexpr Operation<0x16, 15, SetItemAttribute> MenuSetItemIcon;
inline constexpr Operation<0x16, 16, GetItemAttribute> MenuGetItemIcon;
/// 1 bold, 2 italic, 4 underline, 8 outline, 16 shadow.
inline constexpr Operation<0x16, 17, SetItemAttribute> MenuSetItemStyle;
inline constexpr Operation<0x16, 18, std::uint8_t(MenuHandle, std::int16_t item, std::uint8_t* out)>
    MenuGetItemStyle;
inline constexpr Operation<0x16, 40, void(MenuHandle, std::int16_t item, bool checked)>
    MenuCheckItem;

/// Item 0 is the whole menu. Beware: the bits belong to places. They stay where they are when items
/// are inserted or deleted, so whoever does that enables and disables the items behind anew.
inline constexpr Operation<0x16, 21, void(MenuHandle, std::int16_t item)> MenuDisableItem;
inline constexpr Operation<0x16, 22, void(MenuHandle, std::int16_t item)> MenuEnableItem;

// ---- The menu list. Its menus stay the client's.

/// Before the menu at this index; 0 is the end, and `asSubMenu` keeps it out of the bar, for pop-up
/// controls. Items have no sub-menus.
inline constexpr Operation<0x16, 5, void(MenuHandle, std::int16_t position)> MenuInsertIntoBar;
inline constexpr std::int16_t asSubMenu = -1;
inline constexpr Operation<0x16, 6, void(std::int16_t id)> MenuRemoveFromBar;
inline constexpr Operation<0x16, 19, MenuHandle(std::int16_t id)> MenuFindById;
inline constexpr Operation<0x16, 34, Handle()> GetMenuList;
/// An 'MBAR' resource: a count and as many menu ids. Installing one appends their resources.
inline constexpr Operation<0x16, 38, Handle(std::int16_t id)> MenuGetBarResource;
inline constexpr Operation<0x16, 35, void(Handle barResource)> MenuInstallBarList;
/// Start-up does it.
inline constexpr Operation<0x16, 43, void()> StartMenuManager;

// ---- Showing and choosing. A native bar is a copy of the menus. Don't build it anew while a menu
// is open, or clicks on the items do nothing. The window's procedure hears WM_ENTERMENULOOP, when
// it still may, then WM_EXITMENULOOP, and only then of the choice, by WM_COMMAND: so a timer that
// it sets at WM_EXITMENULOOP can build the bar.

/// Builds the active window's bar anew, if it is one that has the application frame's. Opening a
/// menu there does the same. When the bar needs one more row, the window's contents lose that
/// height, also when the window first shows: set its size after that.
inline constexpr Operation<0x16, 31, void()> RedrawMenuBar;
inline constexpr Operation<0x16, 32, void()> RedrawMenuBar32;
inline constexpr Operation<0x16, 39, void()> RedrawMenuBar39;
/// Puts the list's menus in front of those that the window's bar has; null when it has no bar. To
/// build it anew after a change, take them out before (platform::DeleteMenu).
inline constexpr Operation<0x17, 2, platform::HMENU(platform::HWND)> BuildNativeMenuBar;

/// The choice behind a mouse-down in the menu bar.
inline constexpr Operation<0x16, 45, MenuChoice(PointVH)> MenuSelectAtPoint;
/// Of a character, or of the key of an event. Among the menus of the bar that was built last; 0
/// when the item or its menu is disabled.
inline constexpr Operation<0x16, 44, MenuChoice(std::uint16_t key)> MenuFindByCommandKey;
/// At a global place, with the current item checked; choosing that one is no choice.
inline constexpr Operation<
    0x16, 24, MenuChoice(MenuHandle, std::int16_t top, std::int16_t left, std::int16_t currentItem)>
    MenuPopUpSelect;

}  // namespace lumenfold
