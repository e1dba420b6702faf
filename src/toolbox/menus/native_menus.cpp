/*
 * Shows menu records as native menus and turns what the user picks there back into menu choices.
 * Building a bar refills the table of commands, one entry for each item that isn't a separator;
 * lookups by native id, by key and by choice then work on that table until the next build. Pop-ups
 * do without it, since their native ids are the item numbers. The logo is one bitmap that copied
 * bars refer to, so it must last as long as they are drawn.
 */
#include "toolbox/menus/native_menus.h"

#include <lumenfold/errors.h>
#include <lumenfold/platform/clock.h>
#include <lumenfold/platform/gdi.h>

#include <algorithm>
#include <utility>

#include "frame/globals.h"
#include "frame/operations.h"
#include "storage/native_text.h"
#include "toolbox/menus/menus.h"
#include "toolbox/menus/mnemonics.h"
#include "toolbox/windows/application_frame.h"
#include "toolbox/windows/command_clicks.h"
#include "toolbox/windows/window_list.h"
#include "toolbox/windows/window_procedure.h"

namespace lumenfold {

using namespace platform;

namespace {

/// An item of the bar that was built last.
struct Command {
  std::uint16_t id;
  MenuChoice choice;
  std::uint16_t character;
};
std::vector<Command> commands;

/// Ids go on from bar to bar, so that a command of an older one finds nothing.
std::uint16_t nextCommandId() {
  constexpr std::uint16_t highest = 65534;
  // Runs from 1 to 65534 and then starts at 1 again; 0 is never given out.
  static std::uint16_t last = 0;
  return last = last % highest + 1;
}

constexpr int logoSize = 16;
HBITMAP logo = nullptr;

// ---- The bar

constexpr std::uint32_t greyUnless(bool enabled) { return enabled ? 0 : MF_GRAYED | MF_DISABLED; }

// The tab sets the key apart in a column of its own: S gives "Ctrl+S" there, a backspace "Del".
std::string keyTextOf(std::uint8_t command) {
  if (command == 0) return "";
  return command == '\b' ? "\tDel" : std::string("\tCtrl+") + static_cast<char>(command);
}

void fillPopUp(HMENU popUp, std::int16_t menuId, const std::vector<MenuEntry>& items,
               const GivenMnemonics& given) {
  MnemonicChooser chooser;
  // All command keys are reserved before the first label is made; otherwise an early item without
  // a key could take the letter of a later one.
  for (const MenuEntry& item : items) chooser.reserve(item.command);
  for (std::uint32_t position = 0; position < items.size(); ++position) {
    const MenuEntry& item = items[position];
    const std::uint32_t number = position + 1;
    // A separator gets no command but uses up a number, so numbers stay those of the menu record.
    if (item.isSeparator()) {
      InsertMenuA(popUp, position, MF_BYPOSITION | MF_SEPARATOR, 0, nullptr);
      continue;
    }
    // The resource's letter goes first, then the command key if it is printable, then any free
    // letter.
    const std::string text = given.has(number)     ? given.mark(item.text, number)
                             : item.command >= ' ' ? chooser.mark(item.text, item.command)
                                                   : chooser.mark(item.text);
    // Added before the native item, which takes its id from the table's last entry.
    commands.push_back(
        {nextCommandId(), menuChoice(menuId, static_cast<std::int16_t>(number)), item.command});
    InsertMenuA(popUp, position,
                MF_BYPOSITION | (item.mark ? MF_CHECKED : 0) | greyUnless(item.enabled),
                commands.back().id, (text + keyTextOf(item.command)).c_str());
  }
}

/// The titles keep clear of the command keys of the first menu's first items, one for each menu.
MnemonicChooser chooserForTitles(const std::vector<MenuHandle>& menus) {
  MnemonicChooser chooser;
  std::vector<MenuEntry> items = itemsOf(menus.empty() ? nullptr : menus[0]);
  // With three menus and eight items, only the first three items count; the min keeps resize from
  // adding empty ones.
  items.resize(std::min(items.size(), menus.size()));
  for (const MenuEntry& item : items) chooser.reserve(item.command);
  return chooser;
}

HMENU buildBar(HWND window) {
  if (!GetMenuList()) return nullptr;
  // From here on, ids of the previous bar find nothing, even if the window turns out to have no
  // bar.
  commands.clear();
  const HMENU bar = GetMenu(window);
  if (!bar) return nullptr;
  const std::vector<MenuHandle> menus = menusOfBar();
  MnemonicChooser titles = chooserForTitles(menus);
  std::uint32_t position = 0, helpFlags = 0;
  HMENU help = nullptr;
  for (std::int32_t number = 1; const MenuHandle menu : menus) {
    const HMENU existing = GetSubMenu(bar, number++);
    if (!isMenu(menu)) continue;
    // Id, title, flags and items are copied before GivenMnemonics loads a resource, as loading may
    // move the record.
    const std::int16_t id = (*menu)->id;
    const std::string title(textOf((*menu)->title));
    const std::uint32_t flags = MF_BYPOSITION | MF_POPUP | greyUnless((*menu)->enableFlags & 1);
    const std::vector<MenuEntry> items = itemsOf(menu);
    const GivenMnemonics given(id);
    const HMENU popUp = existing ? existing : CreatePopupMenu();
    fillPopUp(popUp, id, items, given);
    // The help menu is held back to stand last, under a native title. If there are several, the
    // last one wins and the pop-up before it is destroyed.
    if (title == std::string(1, helpMenuTitle)) {
      DestroyMenu(std::exchange(help, popUp));
      helpFlags = flags;
    } else {
      InsertMenuA(bar, position++, flags, reinterpret_cast<std::uintptr_t>(popUp),
                  (given.has(0) ? given.mark(title, 0) : titles.mark(title)).c_str());
    }
  }
  if (help) InsertMenuA(bar, position, helpFlags, reinterpret_cast<std::uintptr_t>(help), "&Help");
  return bar;
}

void redrawBar() {
  const HWND window = GetActiveWindow();
  if (!window || !windowOf(window) || classNameOf(window) != frameClassName()) return;
  while (DeleteMenu(GetMenu(window), 0, MF_BYPOSITION)) continue;
  // The bar is empty by now: DeleteMenu has removed entry 0, with its pop-up, until it failed. The
  // window shows the new entries only after DrawMenuBar.
  buildBar(window);
  DrawMenuBar(window);
}

HMENU copyItems(HMENU from, bool isBar) {
  const HMENU copy = isBar ? CreateMenu() : CreatePopupMenu();
  for (std::uint32_t position = 0;; ++position) {
    char text[256];
    // Set up anew for each item, because the call overwrites the buffer size with the length of
    // the text.
    MENUITEMINFOA item{.fMask = MIIM_TYPE | MIIM_STATE | MIIM_ID | MIIM_SUBMENU | MIIM_DATA,
                       .dwTypeData = text,
                       .cch = sizeof text};
    // Fails at the first position past the end, which ends the copy.
    if (!GetMenuItemInfoA(from, position, true, &item)) return copy;
    // The copy needs pop-ups of its own, since destroying a bar destroys its pop-ups too. Only one
    // level is copied: sub-menus inside a pop-up are dropped.
    item.hSubMenu = isBar && item.hSubMenu ? copyItems(item.hSubMenu, false) : nullptr;
    // Owner-drawn entries of the bar carry the logo's handle, which drawLogoItem reads back.
    item.dwItemData =
        isBar && item.fType & MF_OWNERDRAW ? reinterpret_cast<std::uintptr_t>(logo) : 0;
    InsertMenuItemA(copy, position, true, &item);
  }
}

// ---- Choosing

bool canBeChosen(MenuChoice choice) {
  const MenuHandle menu = MenuFindById(menuIdOf(choice));
  const std::vector<MenuEntry> items = itemsOf(menu);
  const auto number = static_cast<std::size_t>(menuItemOf(choice));
  return isMenu(menu) && (*menu)->enableFlags & 1 && number <= items.size() &&
         items[number - 1].enabled;
}

/// An event names a key by its code, which for letters and digits alone is the character.
MenuChoice findByCommandKey(std::uint16_t key) {
  // The key is translated without and with Shift, so a command + is found on a layout where + is
  // the shifted =, whether or not Shift is down. The bare code is tried against all commands
  // first. 0 is skipped, as it marks items without a key.
  std::uint8_t keys[256]{};
  std::uint16_t plain = 0, shifted = 0;
  ToAscii(key, 0, keys, &plain, 0);
  keys[VK_SHIFT] = keyIsDown;
  ToAscii(key, 0, keys, &shifted, 0);
  for (const std::uint16_t character : {key, plain, shifted})
    for (const Command& each : commands)
      if (character != 0 && each.character == character && canBeChosen(each.choice))
        return each.choice;
  return 0;
}

/// The bar's own tracking starts only for a button that is still down there.
MenuChoice selectAtPoint(PointVH point) {
  // Only posted: the window's own handling starts when the queue is next read. The low word is the
  // horizontal coordinate.
  if (void* const window = platformGlue().lastEventWindow)
    PostMessageA(static_cast<HWND>(window), WM_NCLBUTTONDOWN, HTMENU, MAKELONG(point.h, point.v));
  return takeMenuChoice(point);
}

/// A native pop-up and the hidden window that owns it, for a scope.
struct PopUp {
  static constexpr const char* ownerClass = "POPUPCOMMANDER";

  PopUp() {
    registerWindowClass(ownerClass, 0, DefWindowProcA);
    // For a child window the menu parameter is its id, here taken from the clock.
    owner = CreateWindowExA(0, ownerClass, "", WS_CHILD, CW_USEDEFAULT, 0, CW_USEDEFAULT, 0,
                            GetDesktopWindow(), fromWord<HMENU>(timeGetTime()), nullptr, nullptr);
  }
  ~PopUp() {
    // The window goes first, because a class can't be unregistered while a window of it exists.
    DestroyWindow(owner);
    DestroyMenu(menu);
    UnregisterClassA(ownerClass, nullptr);
  }
  // A copy would destroy the same window and menu twice.
  PopUp(const PopUp&) = delete;

  HMENU menu = CreatePopupMenu();
  HWND owner;
};

MenuChoice selectFromPopUp(MenuHandle menu, std::int16_t top, std::int16_t left,
                           std::int16_t current) {
  if (!isMenu(menu)) return parameterError;
  const std::int16_t id = (*menu)->id;
  const PopUp popUp;
  // Ids start at 1 because TrackPopupMenu returns 0 when nothing is chosen. Separators count too,
  // so an id is the item's number.
  for (int number = 1; const MenuEntry& item : itemsOf(menu)) {
    const std::uint32_t flags =
        item.isSeparator() ? MF_SEPARATOR | MF_GRAYED
                           : (item.enabled ? 0 : MF_GRAYED) | (number == current ? MF_CHECKED : 0);
    AppendMenuA(popUp.menu, flags, static_cast<std::uintptr_t>(number++),
                literalLabel(item.text).c_str());
  }
  const WaitScope waits;
  const std::int32_t chosen = TrackPopupMenu(popUp.menu, TPM_NONOTIFY | TPM_RETURNCMD, left - 1,
                                             top - 1, 0, popUp.owner, nullptr);
  // Choosing the current item again counts as no choice: with current 2, picking 2 returns 0,
  // picking 3 the choice for item 3.
  return chosen <= 0 || chosen == current ? 0 : menuChoice(id, static_cast<std::int16_t>(chosen));
}

constexpr Implementation operations[] = {
    implements<BuildNativeMenuBar, buildBar>(),
    implements<RedrawMenuBar, redrawBar>(),
    implements<RedrawMenuBar32, redrawBar>(),
    implements<RedrawMenuBar39, redrawBar>(),
    implements<MenuFindByCommandKey, findByCommandKey>(),
    implements<MenuSelectAtPoint, selectAtPoint>(),
    implements<MenuPopUpSelect, selectFromPopUp>(),
};
const OperationList nativeMenuOperations{operations};

}  // namespace

MenuChoice choiceOfCommand(std::uint16_t command) {
  const auto found = std::ranges::find(commands, command, &Command::id);
  return found == commands.end() ? 0 : found->choice;
}

void postMenuChoice(HWND window, MenuChoice choice) {
  constexpr std::uint32_t wholeBar = UINT32_MAX;
  for (const Command& each : commands) {
    if (each.choice != choice) continue;
    HiliteMenuItem(window, GetMenu(window), wholeBar, MF_HILITE);
    // Goes the way of a click in the bar: the window gets the id, which choiceOfCommand can turn
    // back into the choice.
    PostMessageA(window, WM_COMMAND, each.id, 0);
    HiliteMenuItem(window, GetMenu(window), wholeBar, 0);
  }
}

HMENU copyMenuBar(HMENU bar) { return bar ? copyItems(bar, true) : nullptr; }

void removeMenuBar(HWND window) {
  const HMENU bar = GetMenu(window);
  // SetMenu only detaches the bar, so it must be destroyed here, and only once the window has let
  // go of it.
  if (bar && SetMenu(window, nullptr)) DestroyMenu(bar);
}

// ---- The logo

/// A blue sheet whose corner is folded over.
void makeLogo() {
  if (logo) return;
  // The negative height puts the top row first, so that y counts downwards in the loop below.
  BITMAPINFO info{{.biWidth = logoSize, .biHeight = -logoSize, .biBitCount = 32}};
  void* bits = nullptr;
  logo = CreateDIBSection(nullptr, &info, DIB_RGB_COLORS, &bits, nullptr, 0);
  constexpr std::uint32_t sheet = 0x2F5F93, fold = 0x9CC4EE, light = 0xFFD866;
  constexpr int corner = 7;
  for (int y = 0; logo && y < logoSize; ++y)
    for (int x = 0; x < logoSize; ++x) {
      // The corner begins at x = 9. At x = 12, y = 1 the distance 3 is more than 1 and gives
      // light; at x = 10, y = 3 the distance 1 gives fold.
      const int intoCorner = x - (logoSize - corner);
      const bool inCorner = intoCorner >= 0 && y < corner;
      static_cast<std::uint32_t*>(bits)[y * logoSize + x] = !inCorner        ? sheet
                                                            : intoCorner > y ? light
                                                                             : fold;
    }
}

void measureLogoItem(MEASUREITEMSTRUCT& item) {
  if (item.CtlType == ODT_MENU)
    item.itemWidth = item.itemHeight = logoSize / 2;  // the bar adds margins
}

void drawLogoItem(const DRAWITEMSTRUCT& item) {
  if (item.CtlType != ODT_MENU) return;
  const HDC source = CreateCompatibleDC(item.hDC);
  SetBkColor(source, GetBkColor(item.hDC));
  // Null when the item's data is no bitmap; then nothing is drawn.
  if (const HGDIOBJ before = SelectObject(source, reinterpret_cast<HBITMAP>(item.itemData))) {
    BitBlt(item.hDC, item.rcItem.left + 2, item.rcItem.top, logoSize, logoSize, source, 0, 0,
           SRCCOPY);
    // The logo must be out of this context before the next drawing, as a bitmap can be selected
    // into only one at a time.
    SelectObject(source, before);
  }
  DeleteDC(source);
}

void freeNativeMenuState() {
  commands.clear();
  // Set to null as well, so that makeLogo can make a new one after a restart.
  DeleteObject(std::exchange(logo, nullptr));
}

}  // namespace lumenfold
