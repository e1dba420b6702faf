// What the three panels have in common.
#pragma once

#include <lumenfold/component_tables.h>
#include <lumenfold/settings_panels.h>
#include <lumenfold/user_data.h>

#include <optional>

#include "controller/dialog_tools.h"
#include "storage/byte_order.h"

namespace lumenfold {

// Loads a panel's item list from a resource, routes requests to the panel's methods through a
// selector table, and writes and reads lists of settings. The writer stores numbers big-endian and
// the reader loads them in the same way, so a list doesn't depend on the machine's byte order.
inline constexpr FourCharacterCode itemListType = "DITL"_4cc;

template <std::int16_t ItemListId>
struct SettingsPanel {
  std::int32_t getItems(Handle* out) {
    *out = LoadResourceById(itemListType, ItemListId);
    // A null handle is a failure even when no error has been recorded, so it then becomes
    // resourceNotFoundError.
    if (!*out) return LastResourceError() != noError ? LastResourceError() : resourceNotFoundError;
    // Once detached, the handle belongs to the caller and outlives the resource file.
    DetachResourceHandle(*out);
    return LastResourceError();
  }
  std::int32_t getTitle(CountedText) { return parameterError; }
};

template <typename Panel, typename... Lines>
using PanelTable = ComponentSelectorTable<
    Panel, 0x10006, Answers<PanelGetItems, &Panel::getItems>, Accepts<PanelCanRun>,
    Accepts<PanelHandleEvent>, Answers<PanelInstall, &Panel::install>,
    Answers<PanelItemHit, &Panel::itemHit>, Answers<PanelGetSettings, &Panel::getSettings>,
    Answers<PanelSetSettings, &Panel::setSettings>, Lines...>;

/// A list of settings in the making; it keeps its first error.
class PanelSettingsWriter {
 public:
  PanelSettingsWriter() : error_(UserDataNew(&list_)) {}
  ~PanelSettingsWriter() {
    if (list_) UserDataDispose(list_);
  }
  PanelSettingsWriter(const PanelSettingsWriter&) = delete;

  template <std::integral T>
  void add(FourCharacterCode type, T value) {
    std::uint8_t stored[sizeof value];
    storeBigEndian(stored, value);
    // After a failure nothing more is added, so finish reports the first error and not a later
    // one.
    if (error_ == noError) error_ = UserDataSetItem(list_, stored, sizeof stored, type, 1);
  }

  // On success the list passes to the caller and the destructor finds null. After an error the
  // caller gets null, and the destructor disposes of the unfinished list.
  ErrorCode finish(UserData* out) {
    *out = error_ == noError ? std::exchange(list_, nullptr) : nullptr;
    return error_;
  }

 private:
  UserData list_ = nullptr;
  ErrorCode error_;
};

/// Calls `take(type, value)` for the list's 16-bit settings, in its order.
template <typename Take>
void forEachPanelSetting(UserData list, Take take) {
  // Type 0 starts the walk, and getting 0 back ends it.
  for (FourCharacterCode type = 0; (type = UserDataGetNextType(list, type)) != 0;) {
    std::uint8_t stored[2];
    if (UserDataCopyItemData(list, stored, sizeof stored, type, 1) == noError)
      take(type, loadBigEndian<std::uint16_t>(stored));
  }
}

}  // namespace lumenfold
