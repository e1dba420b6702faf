/*
 * Reads and changes dialog items by dialog and number, along with the menus, strings, components
 * and resources that dialogs need. An item keeps no state of its own: each call looks up the
 * control, kind or box again, so it sees what the dialog holds at that moment. Text items are
 * handled through the dialog calls, others through their control's title. Pop-up menus are reached
 * through the control's private data, and after their items change showMenu has to follow, so that
 * the control's range fits.
 */
#include "controller/dialog_tools.h"

#include <lumenfold/capabilities.h>
#include <lumenfold/sound_components.h>

#include "components/searching.h"
#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "storage/byte_order.h"

namespace lumenfold {

// ---- Items

ControlHandle DialogItemRef::control() const {
  ControlHandle control = nullptr;
  DialogGetItemControl(dialog_, number_, &control);
  return control;
}

// Keeps the disabled bit, which has to be passed back when an item is written; kind() strips it
// for comparisons. The starting value makes an item that isn't found count as a user item.
static std::int16_t flaggedKind(ToolboxDialog* dialog, std::int16_t item) {
  std::int16_t kind = itemKind::user;
  DialogGetItemInfo(dialog, item, &kind, nullptr, nullptr);
  return kind;
}

std::int16_t DialogItemRef::kind() const {
  return flaggedKind(dialog_, number_) & ~itemKind::disabled;
}

Rectangle DialogItemRef::bounds() const {
  Rectangle bounds{};
  DialogGetItemInfo(dialog_, number_, nullptr, nullptr, &bounds);
  return bounds;
}

void DialogItemRef::setBounds(const Rectangle& bounds) const {
  // The call sets kind, handle and box together, so the present kind and control are handed back
  // along with the new box.
  DialogSetItemInfo(dialog_, number_, flaggedKind(dialog_, number_), control(), &bounds);
}

void DialogItemRef::setDrawer(UserItemProc draw) const {
  // In other kinds the same place holds a control or text handle, which the procedure would
  // overwrite.
  if (kind() != itemKind::user) return;
  const Rectangle place = bounds();
  DialogSetItemInfo(dialog_, number_, flaggedKind(dialog_, number_), draw, &place);
}

bool DialogItemRef::isText() const {
  const std::int16_t own = kind();
  return own == itemKind::staticText || own == itemKind::rightAlignedText ||
         own == itemKind::editText;
}

std::string DialogItemRef::text() const {
  CountedString text;
  isText() ? DialogGetItemText(control(), text) : ControlGetTitle(control(), text);
  return std::string(text.view());
}

void DialogItemRef::setText(std::string_view text) const {
  const CountedString counted(text);
  isText() ? DialogSetItemText(control(), counted) : ControlSetTitle(control(), counted);
}

void DialogItemRef::setValue(int value) const {
  // Clamping comes before narrowing: 40000 becomes 32767, where a bare cast would give -25536.
  ControlSetValue(control(), static_cast<std::int16_t>(std::clamp(value, INT16_MIN, INT16_MAX)));
}

// ---- Menus

static MenuHandle* menuFieldOf(ControlHandle control) {
  // Only a pop-up control's data begins with a menu handle, so the kind is checked before the data
  // is read. The answer points into that data, which lets exchangeMenu replace the menu in place.
  if (!control || (*control)->kindSubtype != controlKind::popUpMenu) return nullptr;
  return static_cast<MenuHandle*>(*(*control)->data);
}

MenuHandle DialogItemRef::menu() const {
  const MenuHandle* field = menuFieldOf(control());
  return field ? *field : nullptr;
}

MenuHandle DialogItemRef::exchangeMenu(MenuHandle menu) const {
  MenuHandle* field = menuFieldOf(control());
  return field ? std::exchange(*field, menu) : nullptr;
}

void DialogItemRef::showMenu(int chosen) const {
  // The maximum goes first because a control keeps its value within its range. When a menu grows
  // from 3 items to 8, choosing 7 would otherwise be cut to 3.
  ControlSetMaximum(control(), MenuCountItems(menu()));
  setValue(chosen);
}

std::string DialogItemRef::chosenText() const { return menuItemText(menu(), value()); }

std::string menuItemText(MenuHandle menu, int item) {
  CountedString text;
  MenuGetItemText(menu, static_cast<std::int16_t>(item), text);
  return std::string(text.view());
}

int findMenuItem(MenuHandle menu, std::string_view text) {
  // Items count from 1, which leaves 0 free to mean that none was found. The comparison is exact,
  // including case.
  for (int item = 1, count = MenuCountItems(menu); item <= count; ++item)
    if (menuItemText(menu, item) == text) return item;
  return 0;
}

void appendMenuItem(MenuHandle menu, std::string_view text) {
  // A blank item is appended and then renamed, because MenuSetItemText takes the characters
  // literally. The new item is the last one, so the count is its number.
  MenuAppendItems(menu, CountedString(" "));
  // An empty text would end the menu.
  if (!text.empty()) MenuSetItemText(menu, MenuCountItems(menu), CountedString(text));
}

void deleteMenuItems(MenuHandle menu) {
  // Deleting renumbers the items that follow, so it goes from the end. Counting up through three
  // items would leave the second one behind.
  for (std::int16_t item = MenuCountItems(menu); item > 0; --item) MenuDeleteItem(menu, item);
}

// ---- Names and resources

std::string listedString(std::int16_t id, int index) {
  CountedString text;
  GetIndexedStringResource(text, id, static_cast<std::int16_t>(index));
  return std::string(text.view());
}

std::vector<NamedFormat> offeredSoundCompressors() {
  std::vector<NamedFormat> found;
  for (const ComponentReference each : matchingComponents({soundCompressorType})) {
    const FourCharacterCode format = descriptionOf(each).subtype;
    if (format != bigEndianSound && format != littleEndianSound)
      found.push_back({nameOfComponent(each), format});
  }
  return found;
}

ComponentReference findComponentOf(FourCharacterCode type, FourCharacterCode subtype) {
  return subtype != 0 ? firstComponent({type, subtype}) : 0;
}

DialogResourceStart* loadDialogResource(std::int16_t id) {
  const auto bytes = bytesOf(LoadResourceById("DLOG"_4cc, id));
  // A resource that is too short for the record counts as missing. The pointer leads into the
  // loaded resource itself, not to a copy, so the caller must not free it.
  if (bytes.size() < sizeof(DialogResourceStart)) return nullptr;
  return reinterpret_cast<DialogResourceStart*>(bytes.data());
}

bool hasCapabilityBits(FourCharacterCode capability, std::int32_t bits) {
  std::int32_t value = 0;
  // Every requested bit must be set: with a value of 5, bits 4 pass but bits 6 fail.
  return GetCapability(capability, &value) == noError && (value & bits) == bits;
}

}  // namespace lumenfold
