// What the media dialogs share: items, pop-up menus, names and a component's resource file.
#pragma once

#include <lumenfold/dialogs.h>
#include <lumenfold/menus.h>

#include <string>
#include <vector>

#include "components/component_names.h"
#include "storage/resources/resource_files.h"

namespace lumenfold {

/// Names an item. One that isn't there reads as empty, and doesn't change.
class DialogItemRef {
 public:
  DialogItemRef(ToolboxDialog* dialog, int number)
      : dialog_(dialog), number_(static_cast<std::int16_t>(number)) {}

  ControlHandle control() const;
  /// Without itemKind::disabled.
  std::int16_t kind() const;
  Rectangle bounds() const;
  void setBounds(const Rectangle& bounds) const;
  void setDrawer(UserItemProc draw) const;

  /// Of a text item; any other's title.
  std::string text() const;
  void setText(std::string_view text) const;
  void selectText() const { DialogSelectEditText(dialog_, number_, 0, INT16_MAX); }

  int value() const { return ControlGetValue(control()); }
  void setValue(int value) const;
  bool isActive() const { return control() && (*control())->hilite == activeHilite; }
  void setActive(bool on) const { ControlSetHilite(control(), on ? activeHilite : inactiveHilite); }

  // Of a pop-up menu
  MenuHandle menu() const;
  /// Answers the menu that it had, whose owner stays the same.
  MenuHandle exchangeMenu(MenuHandle menu) const;
  /// After a change of the menu's items.
  void showMenu(int chosen) const;
  std::string chosenText() const;

 private:
  bool isText() const;

  ToolboxDialog* dialog_;
  std::int16_t number_;
};

std::string menuItemText(MenuHandle menu, int item);
/// The first item with this text, or 0.
int findMenuItem(MenuHandle menu, std::string_view text);
/// No character of the text has a meaning, as it has for MenuAppendItems.
void appendMenuItem(MenuHandle menu, std::string_view text);
void deleteMenuItems(MenuHandle menu);

/// Of a 'STR#' in the open files; empty when there is none.
std::string listedString(std::int16_t id, int index);

struct NamedFormat {
  std::string name;
  FourCharacterCode format;
};
/// All registered ones but those for plain 16-bit samples, in the order of the registry.
std::vector<NamedFormat> offeredSoundCompressors();
/// 0 when there is none; subtype 0 is no wildcard here.
ComponentReference findComponentOf(FourCharacterCode type, FourCharacterCode subtype);

/// A component's resource file is open, and current, while it lives.
class ComponentResourcesScope {
 public:
  explicit ComponentResourcesScope(ComponentReference component)
      : file_(OpenComponentFileRef(component)) {
    if (isOpen()) SelectResourceFile(file_);
  }
  ~ComponentResourcesScope() { CloseComponentFileRef(file_); }
  ComponentResourcesScope(const ComponentResourcesScope&) = delete;

  bool isOpen() const { return file_ > 0; }

 private:
  const ResourceSettingsScope before_;
  const ResourceFileRef file_;
};

#pragma pack(push, 2)
/// How a loaded 'DLOG' begins.
struct DialogResourceStart {
  Rectangle bounds;
  std::int16_t frame;
};
#pragma pack(pop)
/// What is changed here holds for the next LoadDialogById. Null when it is missing.
DialogResourceStart* loadDialogResource(std::int16_t id);

/// Whether the system has announced a capability with these bits.
bool hasCapabilityBits(FourCharacterCode capability, std::int32_t bits);

}  // namespace lumenfold
