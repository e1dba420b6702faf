// Menus and their items.

#include <algorithm>
#include <utility>

#include "platform/user/menus/menu_state.h"
#include "platform/user/windows/frames.h"

namespace lumenfold::platform {
namespace {

// These two masks decide which of a caller's bits an item keeps. MF_POPUP and MF_BYPOSITION fall
// outside them: they steer the insertion and are not stored.
constexpr std::uint32_t typeFlags = MF_SEPARATOR | MF_OWNERDRAW;
constexpr std::uint32_t stateFlags = MF_GRAYED | MF_DISABLED | MF_CHECKED | MF_HILITE;

// Holds a plain pointer and an index, so it is good only under the GDI lock and until the item
// list changes. For an insertion the index may equal the number of items; iterator() is then the
// end and must not be read.
struct ItemPlace {
  MenuObject* menu = nullptr;
  std::ptrdiff_t index = 0;

  explicit operator bool() const { return menu; }
  auto iterator() const { return menu->items.begin() + index; }
};

/// An id is looked for in the menus of the items too, as deep as any real menu goes.
ItemPlace findItem(HMENU handle, std::uint32_t item, bool byPosition, int depth = 0) {
  // The limit ends the search when a menu has come to contain itself. Depths 0 to 16 are searched,
  // so 17 levels in all.
  constexpr int deepest = 16;
  auto* menu = find<MenuObject>(handle);
  if (!menu || depth > deepest) return {};
  // A position counts in this menu alone, and one past the last item finds nothing.
  if (byPosition) return item < menu->items.size() ? ItemPlace{menu, item} : ItemPlace{};
  for (std::ptrdiff_t index = 0; const MenuItem& each : menu->items) {
    // An item that opens a submenu is not matched by its id, as InsertMenuA fills that with the
    // low half of the submenu's handle. The search goes into a submenu before it looks at the next
    // item, so of two equal ids the first in reading order wins.
    if (!each.submenu && !each.isSeparator() && each.id == item) return {menu, index};
    if (const ItemPlace inner = findItem(each.submenu, item, false, depth + 1)) return inner;
    ++index;
  }
  return {};
}

// If the place is not found, the item goes to the end of the menu itself. An id found in a submenu
// puts the new item in that submenu, before the one found. Only a handle that is no menu makes it
// fail.
bool insertItem(HMENU menu, std::uint32_t before, bool byPosition, MenuItem item) {
  const auto lock = lockGdi();
  ItemPlace place = findItem(menu, before, byPosition);
  if (auto* object = find<MenuObject>(menu); object && !place)
    place = {object, std::ssize(object->items)};
  if (place) place.menu->items.insert(place.iterator(), std::move(item));
  return place.menu;
}

}  // namespace

HMENU CreateMenu() {
  const auto lock = lockGdi();
  return addObject<HMENU>(std::make_shared<MenuObject>());
}

HMENU CreatePopupMenu() { return CreateMenu(); }

bool DestroyMenu(HMENU menu) {
  const auto lock = lockGdi();
  // The shared pointer keeps the items alive for the loop after the handle is gone. The handle
  // goes first, so that a menu which contains itself is not found again and the recursion ends.
  const auto object = share<MenuObject>(menu);
  if (!object) return false;
  handles().remove(menu);
  for (const MenuItem& each : object->items) DestroyMenu(each.submenu);
  return true;
}

// An empty menu has a count of 0 and is still a menu; -1 stands for no menu.
bool IsMenu(HMENU menu) { return GetMenuItemCount(menu) >= 0; }

// ---- Items

bool InsertMenuA(HMENU menu, std::uint32_t item, std::uint32_t flags, std::uintptr_t id,
                 const char* text) {
  MenuItem made{.flags = flags & (typeFlags | stateFlags), .id = static_cast<std::uint32_t>(id)};
  // Here the id is a handle and is kept whole, since the id field has only its low 32 bits.
  if (flags & MF_POPUP) made.submenu = reinterpret_cast<HMENU>(id);
  // For an owner-drawn item the text pointer is the program's own value: it is stored as a number
  // and never read as a string.
  if (flags & MF_OWNERDRAW) made.data = reinterpret_cast<std::uintptr_t>(text);
  if (text && !(flags & typeFlags)) made.text = text;
  return insertItem(menu, item, flags & MF_BYPOSITION, std::move(made));
}

bool AppendMenuA(HMENU menu, std::uint32_t flags, std::uintptr_t id, const char* text) {
  // No menu reaches this position, so insertItem falls back to the end.
  return InsertMenuA(menu, UINT32_MAX, flags | MF_BYPOSITION, id, text);
}

bool InsertMenuItemA(HMENU menu, std::uint32_t item, bool byPosition, const MENUITEMINFOA* info) {
  MenuItem made;
  if (info->fMask & MIIM_TYPE) made.flags = info->fType & typeFlags;
  // The text is taken before the state bits are added: a greyed item would otherwise have flags
  // other than 0 here and lose its text.
  if (info->fMask & MIIM_TYPE && made.flags == 0 && info->dwTypeData) made.text = info->dwTypeData;
  if (info->fMask & MIIM_STATE) made.flags |= info->fState & stateFlags;
  if (info->fMask & MIIM_ID) made.id = info->wID;
  if (info->fMask & MIIM_SUBMENU) made.submenu = info->hSubMenu;
  if (info->fMask & MIIM_DATA) made.data = info->dwItemData;
  return insertItem(menu, item, byPosition, std::move(made));
}

bool DeleteMenu(HMENU menu, std::uint32_t item, std::uint32_t flags) {
  const auto lock = lockGdi();
  const ItemPlace place = findItem(menu, item, flags & MF_BYPOSITION);
  if (!place) return false;
  // The handle is read before the erasure, after which the place would mean the next item or the
  // end.
  const HMENU submenu = place.iterator()->submenu;
  place.menu->items.erase(place.iterator());
  DestroyMenu(submenu);
  return true;
}

std::int32_t GetMenuItemCount(HMENU menu) {
  const auto lock = lockGdi();
  const auto* object = find<MenuObject>(menu);
  return object ? static_cast<std::int32_t>(object->items.size()) : -1;
}

HMENU GetSubMenu(HMENU menu, std::int32_t position) {
  const auto lock = lockGdi();
  // A negative position turns into a huge one, -1 into 4294967295, and so finds nothing.
  const ItemPlace place = findItem(menu, static_cast<std::uint32_t>(position), true);
  return place ? place.iterator()->submenu : nullptr;
}

bool GetMenuItemInfoA(HMENU menu, std::uint32_t item, bool byPosition, MENUITEMINFOA* info) {
  const auto lock = lockGdi();
  const ItemPlace place = findItem(menu, item, byPosition);
  if (!place) return false;
  const MenuItem& found = *place.iterator();
  if (info->fMask & MIIM_TYPE) {
    info->fType = found.flags & typeFlags;
    // Without a buffer, cch receives the length of the text, so a caller can ask for that first.
    // With one, cch goes in as the limit for copyText and comes back as its result.
    info->cch = static_cast<std::uint32_t>(info->dwTypeData
                                               ? copyText(found.text, info->dwTypeData, info->cch)
                                               : std::ssize(found.text));
  }
  if (info->fMask & MIIM_STATE) info->fState = found.flags & stateFlags;
  if (info->fMask & MIIM_ID) info->wID = found.id;
  if (info->fMask & MIIM_SUBMENU) info->hSubMenu = found.submenu;
  if (info->fMask & MIIM_DATA) info->dwItemData = found.data;
  return true;
}

// ---- A window's bar

HMENU GetMenu(HWND window) {
  // A window keeps its handle when the menu is destroyed, so the handle is checked at each
  // request.
  return withWindow(window, [](WindowObject& w) { return IsMenu(w.menu) ? w.menu : nullptr; });
}

bool SetMenu(HWND window, HMENU menu) {
  const bool taken = withWindow(window, [menu](WindowObject& w) {
    // A null menu is accepted and takes the bar away; a handle that is no menu leaves the old bar
    // in place.
    if (w.has(WS_CHILD) || w.stock || (menu && !IsMenu(menu))) return false;
    w.menu = menu;
    return true;
  });
  return taken && DrawMenuBar(window);
}

bool DrawMenuBar(HWND window) {
  // The widths are asked for first, so that the change of frame already finds them.
  measureBarItems(window);
  return SetWindowPos(window, nullptr, 0, 0, 0, 0, keepsItsPlace | SWP_FRAMECHANGED);
}

bool HiliteMenuItem(HWND window, HMENU menu, std::uint32_t item, std::uint32_t flags) {
  const auto lock = lockGdi();
  const auto change = [flags](MenuItem& each) {
    each.flags = (each.flags & ~MF_HILITE) | (flags & MF_HILITE);
  };
  // UINT32_MAX means all items of the bar; without MF_HILITE in the flags this clears every
  // highlight at once.
  if (auto* bar = find<MenuObject>(menu); bar && item == UINT32_MAX) {
    std::ranges::for_each(bar->items, change);
  } else if (const ItemPlace place = findItem(menu, item, flags & MF_BYPOSITION)) {
    change(*place.iterator());
  } else {
    return false;
  }
  withWindow(window, refreshFrame);
  return true;
}

// ---- Owner-drawn items

/// Their positions, each with what the window is to be told.
static std::vector<std::pair<std::uint32_t, DRAWITEMSTRUCT>> ownerDrawnItems(HWND window) {
  // The items are copied out, so that callers can send messages about them after the walk, when a
  // window procedure may change the menu.
  std::vector<std::pair<std::uint32_t, DRAWITEMSTRUCT>> found;
  withWindow(window, [&](WindowObject& w) {
    const auto* bar = find<MenuObject>(w.menu);
    if (!bar) return;
    const RECT area = partsOf(w).menuBar;
    for (int index = 0; const MenuItem& each : bar->items) {
      const std::uint32_t state = index == bar->selected ? ODS_SELECTED : 0;
      if (each.flags & MF_OWNERDRAW)
        found.push_back({static_cast<std::uint32_t>(index),
                         {ODT_MENU, 0, static_cast<std::int32_t>(each.id), ODA_DRAWENTIRE, state,
                          reinterpret_cast<HWND>(w.menu), nullptr,
                          moved(each.place, area.left, area.top + 1), each.data}});
      // Plain items count too: with owner-drawn items second and fourth, the positions are 1 and
      // 3, as findItem expects them.
      ++index;
    }
  });
  return found;
}

bool measureBarItems(HWND window) {
  const auto items = ownerDrawnItems(window);
  for (const auto& [position, item] : items) {
    // A width of 0 and the height of a menu row stand unless the window fills in others. Only the
    // width is read back.
    MEASUREITEMSTRUCT measure{ODT_MENU, 0, item.itemID, 0, metric::menuRow, item.itemData};
    SendMessageA(window, WM_MEASUREITEM, 0, reinterpret_cast<LPARAM>(&measure));
    const auto lock = lockGdi();
    // The window may have changed its menu while it answered, so the item is looked up afresh. The
    // lock is taken only after the message has been sent.
    if (const ItemPlace place = findItem(GetMenu(window), position, true))
      place.iterator()->measuredWidth = measure.itemWidth;
  }
  return !items.empty();
}

void sendBarItemsToDraw(HWND window) {
  for (auto& [position, item] : ownerDrawnItems(window)) {
    const WindowContext context(GetWindowDC(window));
    // The list was made without a drawing context, so each item gets its own just before it is
    // sent.
    item.hDC = context;
    SendMessageA(window, WM_DRAWITEM, 0, reinterpret_cast<LPARAM>(&item));
  }
}

}  // namespace lumenfold::platform
