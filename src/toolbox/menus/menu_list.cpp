// The menu list: the menus of the bar, then the sub-menus. Clients may read its handle.

#include <lumenfold/resources.h>

#include <algorithm>
#include <utility>

#include "frame/globals.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "toolbox/loaded_reader.h"
#include "toolbox/menus/menus.h"
#include "toolbox/menus/native_menus.h"

namespace lumenfold {
namespace {

/// Null before the manager has started.
Handle listHandle() { return toWord(globals().menuList) == -1 ? nullptr : globals().menuList; }

// A decoded copy of the list. Changes to the vectors reach the handle that clients read only
// through store().
struct MenuList {
  std::vector<MenuHandle> bar, subMenus;

  MenuList() {
    LoadedReader in(listHandle());
    for (std::vector<MenuHandle>* menus : {&bar, &subMenus})
      for (int count = in.field<MenuListRun>().count; count > 0; --count) {
        // The count may promise more than the handle holds, so the first entry that is cut off
        // ends the reading, that of the sub-menus included. A missing header reads as a count of
        // 0.
        const auto entry = in.field<MenuListRun::Entry>();
        if (in.failed()) return;
        menus->push_back(MenuHandle{entry.menu});
      }
  }

  /// Without memory the list stays as it was.
  void store() const {
    std::string bytes;
    const auto add = [&bytes](const auto& record) {
      bytes.append(reinterpret_cast<const char*>(&record), sizeof record);
    };
    for (const std::vector<MenuHandle>* menus : {&bar, &subMenus}) {
      // An empty run still gets its header, since the reader finds the sub-menus only by going
      // through the bar's run first.
      add(MenuListRun{static_cast<std::uint16_t>(menus->size()), 0});
      for (const MenuHandle menu : *menus) add(MenuListRun::Entry{menu, 0});
    }
    if (listHandle())
      SetHandleBytes(bytes.data(), listHandle(), static_cast<std::int32_t>(bytes.size()));
  }

  /// The first one, in the bar or else among the sub-menus; null when there is none.
  template <typename Condition>
  MenuHandle takeOut(Condition condition) {
    for (std::vector<MenuHandle>* menus : {&bar, &subMenus}) {
      const auto place = std::ranges::find_if(*menus, condition);
      if (place == menus->end()) continue;
      // Copied before erase, which makes the iterator useless.
      const MenuHandle found = *place;
      menus->erase(place);
      return found;
    }
    return nullptr;
  }
};

// The record is read only after isMenu has vouched for it, so a damaged entry simply doesn't
// match.
auto withId(std::int16_t id) {
  return [id](MenuHandle menu) { return isMenu(menu) && (*menu)->id == id; };
}

// Position 0, a negative one or one past the end appends. In a bar of three menus, 1 puts the new
// one before the second, while 3 puts it last.
void insertIntoBar(MenuHandle menu, std::int16_t position) {
  if (!menu) return;
  MenuList list;
  std::vector<MenuHandle>& menus = position == asSubMenu ? list.subMenus : list.bar;
  const bool within = position > 0 && position < std::ssize(menus);
  menus.insert(within ? menus.begin() + position : menus.end(), menu);
  list.store();
}

void removeFromBar(std::int16_t id) {
  MenuList list;
  if (list.takeOut(withId(id))) list.store();
}

// Takes the menu out of a temporary copy that is not stored, so the list itself stays whole.
MenuHandle findById(std::int16_t id) { return MenuList().takeOut(withId(id)); }

Handle getBarResource(std::int16_t id) {
  const Handle resource = LoadResourceById("MBAR"_4cc, id);
  return bytesOf(resource).size() >= sizeof(std::int16_t) ? resource : nullptr;
}

void installBarList(Handle resource) {
  LoadedReader in(resource);
  std::vector<std::int16_t> ids;  // loading a menu may move the resource
  // Stops at the last whole id, even if the count is higher.
  for (int count = in.word(); count > 0 && in.remaining() >= sizeof ids[0]; --count)
    ids.push_back(in.word());
  for (const std::int16_t id : ids) insertIntoBar(MenuGetResource(id), 0);
}

void startMenuManager() {
  // Two cleared headers are a valid empty list: no menus in the bar and no sub-menus. A list that
  // exists already is kept.
  if (!listHandle()) globals().menuList = AllocateClearedHandle(2 * sizeof(MenuListRun));
  makeLogo();
}

constexpr Implementation operations[] = {
    implements<MenuInsertIntoBar, insertIntoBar>(),
    implements<MenuRemoveFromBar, removeFromBar>(),
    implements<MenuFindById, findById>(),
    implements<GetMenuList, listHandle>(),
    implements<MenuGetBarResource, getBarResource>(),
    implements<MenuInstallBarList, installBarList>(),
    implements<StartMenuManager, startMenuManager>(),
};
const OperationList menuListOperations{operations};

}  // namespace

void stopMenuManager() {
  freeNativeMenuState();
  destroyRecord(listHandle());
  globals().menuList = nullptr;
}

std::vector<MenuHandle> menusOfBar() { return MenuList().bar; }

// Compares handles, not ids: another menu with the same id stays in the list.
void removeFromMenuList(MenuHandle menu) {
  MenuList list;
  if (list.takeOut([menu](MenuHandle each) { return each == menu; })) list.store();
}

}  // namespace lumenfold
