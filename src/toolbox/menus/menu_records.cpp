// Menus and their items. Behind the title of a ToolboxMenu stand the items, then a zero byte:
//
//   length  text...  icon  command character  mark  style
//
// A menu may be a damaged resource: an item that its handle cuts off doesn't exist.

#include <lumenfold/errors.h>
#include <lumenfold/resources.h>
#include <lumenfold/text_drawing.h>

#include <set>

#include "drawing/text/fonts.h"
#include "frame/owned_handle.h"
#include "frame/text.h"
#include "storage/byte_order.h"
#include "toolbox/idle_operations.h"
#include "toolbox/menus/menus.h"

namespace lumenfold {
namespace {

// In the order of the bytes behind an item's text, so that each name is an index into them.
enum Attribute { icon, command, mark, style, attributeCount };
// The enable flags have 32 bits: bit 0 stands for the whole menu, bit n for item n.
constexpr int lastItemWithBit = 31;
constexpr std::size_t longestText = 255;

/// Where each item begins, and where the last one ends. Empty for what is no menu.
std::vector<std::size_t> itemOffsets(MenuHandle menu) {
  if (!isMenu(menu)) return {};
  const std::span<const std::uint8_t> bytes = bytesOf(asHandle(menu));
  // The 1 is the title's length byte: behind a title of four characters, the items begin 5 bytes
  // after the fixed part.
  std::vector<std::size_t> offsets{sizeof(ToolboxMenu) + 1 + (*menu)->title[0]};
  // The last condition keeps item numbers within 16 signed bits: at most 32767 items, thus 32768
  // offsets.
  while (offsets.back() < bytes.size() && bytes[offsets.back()] != 0 &&
         offsets.size() <= INT16_MAX) {
    // Length byte, text, attributes: an item "Open" at offset 20 ends at 20 + 1 + 4 + 4 = 29,
    // where the next one begins.
    const std::size_t end = offsets.back() + 1 + bytes[offsets.back()] + attributeCount;
    if (end > bytes.size()) break;
    offsets.push_back(end);
  }
  return offsets;
}

// There is one offset more than there are items. What is no menu has no offsets at all, and the
// max makes that 0 items instead of -1.
std::int16_t countItems(MenuHandle menu) {
  return static_cast<std::int16_t>(std::max<std::size_t>(itemOffsets(menu).size(), 1) - 1);
}

/// Its bytes in the handle; none when there is no such item.
std::span<std::uint8_t> itemBytes(MenuHandle menu, std::int16_t item) {
  const std::vector<std::size_t> offsets = itemOffsets(menu);
  // Items count from 1: with four offsets there are items 1 to 3, and item 3 lies between the
  // offsets at index 2 and 3.
  if (item < 1 || item >= std::ssize(offsets)) return {};
  const auto index = static_cast<std::size_t>(item);
  return bytesOf(asHandle(menu)).subspan(offsets[index - 1], offsets[index] - offsets[index - 1]);
}

// The span must come from the handle as it lies now; the offset stays right when the handle moves,
// the span doesn't.
std::size_t offsetOf(MenuHandle menu, std::span<const std::uint8_t> item) {
  return static_cast<std::size_t>(item.data() - bytesOf(asHandle(menu)).data());
}

/// With its length byte, which is never 0: that would end the items.
std::string storedText(std::string_view shown) {
  const std::string text(shown.empty() ? " " : shown.substr(0, longestText));
  return static_cast<char>(text.size()) + text;
}

// Item 0 is the menu itself. Items above 31 have no bit, and shifting by 32 or more would be
// undefined. Callers make sure that the menu is valid and the item not negative.
void setEnabled(MenuHandle menu, int item, bool enabled) {
  if (item > lastItemWithBit) return;
  const std::uint32_t bit = 1u << item, others = (*menu)->enableFlags & ~bit;
  (*menu)->enableFlags = enabled ? others | bit : others;
}

// ---- Definitions

std::uint8_t styleOfLetter(char letter) {
  // The place in the string is the number of the style bit: B gives 1, I 2, U 4, O 8 and S 16.
  const std::size_t place = std::string_view("BIUOS").find(letter);
  return place == std::string_view::npos ? 0 : static_cast<std::uint8_t>(1 << place);
}

// The text runs up to the first sign; behind it, each sign but the bracket takes the next
// character as its value. "Save/S<B" becomes the text "Save" with command S and style 1. A
// separator's text is cut to "-".
MenuEntry parseItem(std::string_view part) {
  const bool isSeparator = part.starts_with('-') || part.starts_with("(-");
  std::size_t place = isSeparator ? 1 : std::min(part.find_first_of("!(/<^"), part.size());
  MenuEntry item{std::string(isSeparator ? "-" : part.substr(0, place))};
  for (; place < part.size(); ++place) {
    const char sign = part[place];
    if (sign == '(') item.enabled = false;
    // Moving on to the value here also keeps it from being read as a sign: in "/(" the bracket is
    // the command character and disables nothing. A sign at the very end has no value and is
    // ignored.
    if (std::string_view("!/<^").find(sign) == part.npos || ++place == part.size()) continue;
    const char value = part[place];
    if (sign == '!') item.mark = static_cast<std::uint8_t>(value);
    if (sign == '/') item.command = static_cast<std::uint8_t>(value);
    if (sign == '<') item.style |= styleOfLetter(value);
    if (sign == '^') item.icon = static_cast<std::uint8_t>(value - '0');
  }
  return item;
}

/// The enable bits of the items behind it stay where they are. False, and nothing changed, without
/// memory.
bool insertItem(MenuHandle menu, const MenuEntry& item, std::size_t after) {
  std::string bytes = storedText(item.text);
  for (const std::uint8_t each : {item.icon, item.command, item.mark, item.style})
    bytes += static_cast<char>(each);
  const std::vector<std::size_t> offsets = itemOffsets(menu);
  // Offset number "after" is where that item ends: 0 inserts before the first item, the item count
  // before the closing zero byte. What is no menu has no offsets and is refused here, before
  // setEnabled touches the record.
  if (after >= offsets.size() ||
      spliceHandle(asHandle(menu), offsets[after], 0, bytesOf(bytes)) != noError)
    return false;
  setEnabled(menu, static_cast<int>(after) + 1, item.enabled);
  return true;
}

void insertItems(MenuHandle menu, ConstCountedText definition, std::int16_t after) {
  // Clamped, so a negative number inserts at the front and a too large one at the end.
  auto place = static_cast<std::size_t>(std::clamp<std::int16_t>(after, 0, countItems(menu)));
  const std::string items(textOfLiteral(definition));  // it may lie in memory that moves
  for (std::string_view rest = items; !rest.empty();) {
    // A semicolon or a carriage return ends an item. "Cut;Copy" after item 2 makes items 3 and 4,
    // as the place moves on with each.
    const std::string_view part = rest.substr(0, rest.find_first_of(";\r"));
    // Items inserted before the failure stay.
    if (!insertItem(menu, parseItem(part), place++)) return;
    // The min is for the last part, which has no separator behind it to remove.
    rest.remove_prefix(std::min(part.size() + 1, rest.size()));
  }
}

void appendItems(MenuHandle menu, ConstCountedText definition) {
  insertItems(menu, definition, INT16_MAX);
}

void addResourceNames(MenuHandle menu, FourCharacterCode type) {
  if (type != "FONT"_4cc) return;
  std::set<std::string> added;  // several fonts may stand for one native one
  // The names go in unparsed, so signs in them stay text. In a menu with one item, the first font
  // goes in behind it as item 2, the next as item 3. In an empty menu the count keeps the first
  // font at the front.
  for (const FontEntry& font : fontList())
    if (added.insert(font.nativeName).second)
      insertItem(menu, {font.nativeName}, std::min<std::size_t>(added.size(), countItems(menu)));
}

// ---- Menus

MenuHandle create(std::int16_t id, ConstCountedText given) {
  const std::string title(textOfLiteral(given));
  // The 2 extra bytes are the title's length byte and the zero that ends the items; the record
  // comes cleared, so the new menu is validly empty.
  const MenuHandle menu = newClearedRecord<ToolboxMenu>(
      static_cast<std::int32_t>(sizeof(ToolboxMenu) + title.size() + 2));
  if (!menu) return nullptr;
  (*menu)->id = id;
  (*menu)->enableFlags = 0xFFFFFFFF;
  storeCounted((*menu)->title, title);
  return menu;
}

MenuHandle getResource(std::int16_t id) {
  const auto menu = reinterpret_cast<MenuHandle>(LoadResourceById("MENU"_4cc, id));
  return isMenu(menu) ? menu : nullptr;
}

/// A resource's file must not keep the handle.
void dispose(MenuHandle menu) {
  if (!menu) return;
  if (GetHandleFlags(asHandle(menu)) & handleIsResource) DetachResourceHandle(asHandle(menu));
  destroyRecord(menu);
}

// The width is that of the widest text plus the margins; command keys and icons add nothing. All
// rows are one line of the port's font high: with 12 + 3 + 1, five items make 80.
void computeSize(MenuHandle menu) {
  constexpr int margins = 32;
  const std::vector<MenuEntry> items = itemsOf(menu);
  int widest = 0;
  for (const MenuEntry& each : items)
    widest = std::max<int>(widest, MeasureStringWidth(CountedString(each.text)));
  FontInfo font{};
  GetPortFontMetrics(&font);
  if (!isMenu(menu)) return;
  (*menu)->width = static_cast<std::uint16_t>(widest + margins);
  (*menu)->height =
      static_cast<std::uint16_t>((font.ascent + font.descent + font.leading) * std::ssize(items));
}

// ---- Items

void deleteItem(MenuHandle menu, std::int16_t number) {
  const auto item = itemBytes(menu, number);
  // Enable bits don't move along: the item that takes the deleted one's number takes over its bit
  // too.
  if (!item.empty()) spliceHandle(asHandle(menu), offsetOf(menu, item), item.size(), {});
}

void setItemText(MenuHandle menu, std::int16_t number, ConstCountedText text) {
  const auto item = itemBytes(menu, number);
  if (item.empty() || !text) return;
  // Replaces the length byte and the text and leaves the attributes behind them. storedText makes
  // its copy before the handle is resized.
  spliceHandle(asHandle(menu), offsetOf(menu, item), item.size() - attributeCount,
               bytesOf(storedText(textOf(text))));
}

void getItemText(MenuHandle menu, std::int16_t number, CountedText out) {
  const auto item = itemBytes(menu, number);
  // Without such an item, the caller's text stays as it was.
  if (!item.empty()) storeCounted(out, textOf(item.data()));
}

template <Attribute which>
void setAttribute(MenuHandle menu, std::int16_t number, std::uint8_t value) {
  const auto item = itemBytes(menu, number);
  // Counted from the item's end, so the length of the text doesn't matter. The handle keeps its
  // size.
  if (!item.empty()) item.last(attributeCount)[which] = value;
}

// Value is also the width of what is written through the pointer: one byte for the style, two for
// the others. A missing item reads as 0.
template <Attribute which, typename Value = std::uint16_t>
Value getAttribute(MenuHandle menu, std::int16_t number, Value* out) {
  const auto item = itemBytes(menu, number);
  const Value value = item.empty() ? 0 : item.last(attributeCount)[which];
  if (out) *out = value;
  return value;
}

// An item has one mark: checking replaces another mark, and unchecking removes whatever mark there
// is.
void checkItem(MenuHandle menu, std::int16_t item, bool checked) {
  setAttribute<mark>(menu, item, checked ? checkMark : 0);
}

template <bool enabled>
void enableItem(MenuHandle menu, std::int16_t item) {
  // Item 0 is let through, as it switches the whole menu. A negative number would be an undefined
  // shift in setEnabled.
  if (isMenu(menu) && item >= 0 && item <= countItems(menu)) setEnabled(menu, item, enabled);
}

constexpr Implementation operations[] = {
    implements<MenuCreate, create>(),
    implements<MenuGetResource, getResource>(),
    implements<MenuDispose, dispose>(),
    implements<MenuComputeSize, computeSize>(),
    implements<MenuAppendItems, appendItems>(),
    implements<MenuInsertItems, insertItems>(),
    implements<MenuAddResourceNames, addResourceNames>(),
    implements<MenuDeleteItem, deleteItem>(),
    implements<MenuCountItems, countItems>(),
    implements<MenuSetItemText, setItemText>(),
    implements<MenuGetItemText, getItemText>(),
    implements<MenuSetItemMark, setAttribute<mark>>(),
    implements<MenuGetItemMark, getAttribute<mark>>(),
    implements<MenuSetItemCommand, setAttribute<command>>(),
    implements<MenuGetItemCommand, getAttribute<command>>(),
    implements<MenuSetItemIcon, setAttribute<icon>>(),
    implements<MenuGetItemIcon, getAttribute<icon>>(),
    implements<MenuSetItemStyle, setAttribute<style>>(),
    implements<MenuGetItemStyle, getAttribute<style, std::uint8_t>>(),
    implements<MenuCheckItem, checkItem>(),
    implements<MenuDisableItem, enableItem<false>>(),
    implements<MenuEnableItem, enableItem<true>>(),
};
const OperationList menuOperations{operations};
const OperationList idleMenuOperations{
    idleOperations<0x16, 1, 23, 25, 26, 27, 28, 29, 30, 33, 36, 37, 42, 46, 49, 50, 51, 52>};

}  // namespace

bool isMenu(MenuHandle menu) {
  const std::size_t size = bytesOf(asHandle(menu)).size();
  // The first comparison makes sure that the title's length byte exists before the second one
  // reads it.
  return size > sizeof(ToolboxMenu) && size > sizeof(ToolboxMenu) + (*menu)->title[0];
}

std::vector<MenuEntry> itemsOf(MenuHandle menu) {
  const std::vector<std::size_t> offsets = itemOffsets(menu);
  const std::uint8_t* const bytes = bytesOf(asHandle(menu)).data();
  std::vector<MenuEntry> items;
  for (std::size_t number = 1; number < offsets.size(); ++number) {
    // An item's attributes are the last four bytes before the next offset.
    const std::uint8_t* const attributes = bytes + offsets[number] - attributeCount;
    // Texts are copied, so the result outlives any move of the handle. Items above 31 have no bit
    // and count as enabled.
    items.push_back({std::string(textOf(bytes + offsets[number - 1])), attributes[icon],
                     attributes[command], attributes[mark], attributes[style],
                     number > lastItemWithBit || (*menu)->enableFlags >> number & 1});
  }
  return items;
}

}  // namespace lumenfold
