/*
 * Turns what a source says of a resource into the bytes that the resource holds. findNotation
 * looks a keyword up in the table at the end, whose entry names the resource type and the function
 * that reads the rest. Such a function takes tokens from the SourceReader, gathers the values,
 * writes them in their stored order to a ResourceData and hands the result to the resource. Where
 * words may come in any order, they are described as properties, and writing waits until the
 * closing brace. Lines are noted before a token is taken, so that errors point at it.
 */
#include "notations.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <span>
#include <variant>

#include "images.h"
#include "resource_data.h"

namespace lumenfold::resource_compiler {
namespace {

using Kind = Token::Kind;

// Remembers whether it was read, as four zeros could also have been given on purpose.
struct Bounds {
  std::uint16_t sides[4] = {};  // top, left, bottom, right
  bool areGiven = false;
  void read(SourceReader& in) {
    for (std::uint16_t& side : sides) side = in.shortNumber();
    areGiven = true;
  }
  void write(ResourceData& data) const {
    for (const std::uint16_t side : sides) data.word(side);
  }
};

/// What a word in braces fills: a record, a number, a mark, or something of its own.
struct Property {
  std::string_view word;
  // The type of the pointer decides what is read: it sets the range of a number, and a mark takes
  // no value at all. What is pointed to must live until the reading is done.
  std::variant<Bounds*, std::uint8_t*, std::uint16_t*, std::uint32_t*, bool*, std::function<void()>>
      value;
};

void readValue(SourceReader& in, const Property& property) {
  const auto& value = property.value;
  if (const auto* bounds = std::get_if<Bounds*>(&value)) return (*bounds)->read(in);
  if (const auto* byte = std::get_if<std::uint8_t*>(&value)) {
    **byte = static_cast<std::uint8_t>(in.number(0, 0xFF));
  } else if (const auto* number = std::get_if<std::uint16_t*>(&value)) {
    **number = in.shortNumber();
  } else if (const auto* longNumber = std::get_if<std::uint32_t*>(&value)) {
    **longNumber = in.longNumber();
  } else if (const auto* mark = std::get_if<bool*>(&value)) {
    **mark = true;
  } else {
    // For values that need more than one token or a check of their own, the function reads them
    // itself.
    std::get<std::function<void()>>(value)();
  }
}

/// Whether the next word was one of the properties.
bool readProperty(SourceReader& in, std::span<const Property> properties) {
  if (!in.sees(Kind::word)) return false;
  // The word is only looked at here and taken once it is known, so a caller can still report it or
  // read it as something else.
  const auto property = std::ranges::find(properties, in.peek().text, &Property::word);
  if (property == properties.end()) return false;
  in.take();
  readValue(in, *property);
  return true;
}

/// Bounds are never left out.
void readProperties(SourceReader& in, std::initializer_list<Property> properties) {
  const int start = in.peek().line;
  in.open();
  // The order is free, and a word that is given twice overwrites its earlier value.
  while (!in.skip(Kind::close)) {
    if (readProperty(in, properties)) continue;
    const int line = in.peek().line;
    in.fail("there is no " + in.word() + " here", line);
  }
  // Can be checked only after the closing brace. The error names the line where the braces began,
  // as there is no word to point at.
  for (const Property& each : properties)
    if (const auto* bounds = std::get_if<Bounds*>(&each.value); bounds && !(*bounds)->areGiven)
      in.fail("the bounds are missing", start);
}

// ---- Texts and bytes ---------------------------------------------------------------------------

std::string shortText(SourceReader& in) {
  const int line = in.peek().line;
  std::string text = in.text();
  // The length of a counted text has to fit into one byte.
  if (text.size() > 255) in.fail("the text has more than 255 characters", line);
  return text;
}

void readString(SourceReader& in, ResourceCompiler&, Resource& resource) {
  ResourceData data;
  data.countedText(shortText(in));
  resource.data = data.take();
}

void readStrings(SourceReader& in, ResourceCompiler&, Resource& resource) {
  // The count comes first in the data but is known only at the end, so the texts are gathered on
  // their own.
  ResourceData texts, data;
  std::uint32_t count = 0;
  for (in.open(); !in.skip(Kind::close); ++count) texts.countedText(shortText(in));
  data.word(count);
  data.append(texts);
  resource.data = data.take();
}

void readText(SourceReader& in, ResourceCompiler&, Resource& resource) {
  ResourceData data;
  // Texts that follow each other are joined with nothing between them. At least one is needed.
  do {
    data.characters(in.text());
  } while (in.sees(Kind::text));
  resource.data = data.take();
}

int hexadecimalDigit(char c) {
  const std::string_view digits = "0123456789abcdef";
  // Setting bit 0x20 turns capital letters into small ones and leaves the digits as they are,
  // since they have it already.
  const std::size_t value = digits.find(static_cast<char>(c | 0x20));
  return value == digits.npos ? -1 : static_cast<int>(value);
}

void readHexadecimal(SourceReader& in, ResourceData& data) {
  const int line = in.peek().line;
  const std::string digits = in.word();
  for (std::size_t i = 0; i < digits.size(); i += 2) {
    const int high = hexadecimalDigit(digits[i]);
    // A digit without a partner gets -1 here, so an odd number of digits is refused like a wrong
    // character. "4A" gives 4 * 16 + 10 = 74.
    const int low = i + 1 < digits.size() ? hexadecimalDigit(digits[i + 1]) : -1;
    if (high < 0 || low < 0) in.fail(digits + " is not made of pairs of hexadecimal digits", line);
    data.byte(static_cast<std::uint32_t>(high * 16 + low));
  }
}

/// A row of a one-bit image: # is set, everything else is not. Rows fill whole bytes.
void readPixelRow(SourceReader& in, ResourceData& data) {
  const std::string row = in.text();
  for (std::size_t i = 0; i < row.size(); i += 8) {
    std::uint32_t bits = 0;
    // The leftmost pixel becomes the highest bit, and places past the end of the text count as not
    // set: "#..#" gives 0x90.
    for (std::size_t j = i; j < i + 8; ++j) bits = bits << 1 | (j < row.size() && row[j] == '#');
    data.byte(bits);
  }
}

void readData(SourceReader& in, ResourceCompiler&, Resource& resource) {
  constexpr std::string_view modes[] = {"hex", "bytes", "shorts", "longs", "pixels", "counted"};
  ResourceData data;
  // A mode holds until the next one is named, within this resource.
  std::string_view mode = "hex";
  in.open();
  while (!in.skip(Kind::close)) {
    if (in.sees(Kind::word)) {
      // Modes are looked for first, since hexadecimal data are words too. No mode is spelled with
      // hexadecimal digits alone, so none can be mistaken for data.
      const auto named = std::ranges::find(modes, in.peek().text);
      if (named != std::end(modes)) {
        mode = *named;
        in.take();
        continue;
      }
    }
    // The kind of token comes before the mode: a code is four bytes in every mode, and a text is
    // plain characters unless the mode is pixels or counted. The number modes matter for the rest.
    if (in.sees(Kind::code))
      data.longWord(in.code());
    else if (in.sees(Kind::text) && mode == "pixels")
      readPixelRow(in, data);
    else if (in.sees(Kind::text) && mode == "counted")
      data.countedText(shortText(in));
    else if (in.sees(Kind::text))
      data.characters(in.text());
    else if (mode == "bytes")
      data.byte(static_cast<std::uint32_t>(in.number(-0x80, 0xFF)));
    else if (mode == "shorts")
      data.word(in.shortNumber());
    else if (mode == "longs")
      data.longWord(in.longNumber());
    else
      readHexadecimal(in, data);
  }
  resource.data = data.take();
}

// ---- Components --------------------------------------------------------------------------------

struct ResourceSpec {
  // A type of 0 means that nothing was given.
  FourCharacterCode type = 0;
  std::int16_t id = 0;
};

/// A resource by its type and id, or a text, which becomes a resource that equal texts share.
ResourceSpec readSpec(SourceReader& in, ResourceCompiler& compiler, std::int16_t owner,
                      FourCharacterCode typeOfTexts) {
  // Noted before the tokens are taken, so that it names where the reference stands.
  std::string place = in.place(in.peek().line);
  if (in.sees(Kind::text)) {
    ResourceData data;
    // The name of an entry point ends with a zero byte, while other texts have their length in
    // front.
    if (typeOfTexts == "dlle"_4cc) {
      data.characters(in.text());
      data.byte(0);
    } else {
      data.countedText(shortText(in));
    }
    return {typeOfTexts, compiler.share(typeOfTexts, owner, data.take(), std::move(place))};
  }
  ResourceSpec spec;
  spec.type = in.code();
  spec.id = in.id();
  // The resource may be defined elsewhere, so only the reference is passed on here, with its
  // place.
  compiler.need(spec.type, spec.id, std::move(place));
  return spec;
}

void readComponent(SourceReader& in, ResourceCompiler& compiler, Resource& resource) {
  constexpr std::uint32_t hasPlatformEntries = 8, thisPlatform = 4;
  FourCharacterCode type = 0, subtype = 0, manufacturer = 0;
  std::uint32_t flags = 0, version = 0, registration = 1;
  std::uint16_t iconFamily = 0;
  ResourceSpec entry, name, info, icon;
  const auto reads = [&](ResourceSpec& spec, FourCharacterCode typeOfTexts) {
    // The function runs after reads has returned, so it needs its own copy of typeOfTexts. The
    // spec is a variable of readComponent and is still there.
    return [&, typeOfTexts] { spec = readSpec(in, compiler, resource.id, typeOfTexts); };
  };
  const int line = in.peek().line;
  readProperties(in, {{"kind",
                       [&] {
                         type = in.code();
                         subtype = in.code();
                         manufacturer = in.code();
                       }},
                      {"entry", reads(entry, "dlle"_4cc)},
                      {"name", reads(name, "STR "_4cc)},
                      {"info", reads(info, "STR "_4cc)},
                      {"icon", reads(icon, "STR "_4cc)},
                      {"icons", &iconFamily},
                      {"flags", &flags},
                      {"version", &version},
                      {"registration", &registration}});
  // Kind and entry may stand anywhere in the braces, so their absence shows only now.
  if (type == 0) in.fail("the component has no kind", line);
  if (entry.type == 0) in.fail("the component has no entry", line);

  ResourceData data;
  // The two zeros are the flags and their mask. The flags that were given follow further down, in
  // the entry for the platform.
  for (const std::uint32_t each : {type, subtype, manufacturer, 0u, 0u}) data.longWord(each);
  // The empty one fills the place of a code resource for all platforms, as the real entry is
  // written with its platform below.
  for (const ResourceSpec& each : {ResourceSpec(), name, info, icon}) {
    data.longWord(each.type);
    data.word(static_cast<std::uint16_t>(each.id));
  }
  data.longWord(version);
  // Always marks that platform entries follow, whatever the source gives: the default 1 becomes 9.
  data.longWord(registration | hasPlatformEntries);
  data.word(iconFamily);
  // The number of platform entries, each made of flags, a resource and a platform.
  data.longWord(1);
  data.longWord(flags);
  data.longWord(entry.type);
  data.word(static_cast<std::uint16_t>(entry.id));
  data.word(thisPlatform);
  resource.data = data.take();
}

// ---- Dialogs, controls, menus ------------------------------------------------------------------

void readDialog(SourceReader& in, ResourceCompiler&, Resource& resource) {
  const std::string title = shortText(in);
  Bounds bounds;
  // Unless the source names another, the item list has the same id as the dialog.
  std::uint16_t window = 0, position = 0, items = static_cast<std::uint16_t>(resource.id);
  std::uint32_t reference = 0;
  bool isHidden = false, hasCloseBox = false;
  readProperties(in, {{"bounds", &bounds},
                      {"window", &window},
                      {"items", &items},
                      {"reference", &reference},
                      {"position", &position},
                      {"hidden", &isHidden},
                      {"closebox", &hasCloseBox}});
  ResourceData data;
  bounds.write(data);
  data.word(window);
  // A truth value is the upper byte of a word, so 0x100 means visible. The source marks the
  // exception, hidden.
  data.word(isHidden ? 0 : 0x100);
  data.word(hasCloseBox ? 0x100 : 0);
  data.longWord(reference);
  data.word(items);
  data.countedText(title);
  // The position must begin at an even place. The fields before the title take 20 bytes and "Open"
  // takes 5 with its length, so one byte is added.
  data.evenOut();
  data.word(position);
  resource.data = data.take();
}

void readAlert(SourceReader& in, ResourceCompiler&, Resource& resource) {
  Bounds bounds;
  // As with dialogs, the item list has the id of the alert unless another is given.
  std::uint16_t stages = 0x5555, position = 0, items = static_cast<std::uint16_t>(resource.id);
  readProperties(
      in, {{"bounds", &bounds}, {"items", &items}, {"stages", &stages}, {"position", &position}});
  ResourceData data;
  bounds.write(data);
  for (const std::uint16_t each : {items, stages, position}) data.word(each);
  resource.data = data.take();
}

struct ItemKind {
  std::string_view word;
  std::uint8_t kind;
  Kind holds;  // a text, a word for an id, or nothing
};
// The numbers stay below 0x80, the bit that readItem adds for a disabled item.
constexpr ItemKind itemKinds[] = {
    {"button", 4, Kind::text},  {"checkbox", 5, Kind::text}, {"radio", 6, Kind::text},
    {"control", 7, Kind::word}, {"text", 8, Kind::text},     {"edit", 16, Kind::text},
    {"icon", 32, Kind::word},   {"picture", 64, Kind::word}, {"user", 0, Kind::end},
};

void readItem(SourceReader& in, ResourceData& items) {
  constexpr std::uint8_t disabled = 0x80;
  // Comes before the word for the item, not after it as a property would.
  const bool isDisabled = in.skip("disabled");
  const int line = in.peek().line;
  const std::string word = in.word();
  const auto item = std::ranges::find(itemKinds, word, &ItemKind::word);
  if (item == std::end(itemKinds)) in.fail("there is no " + word + " here", line);
  Bounds bounds;
  // The four sides follow the word directly, without a word or braces of their own.
  bounds.read(in);
  items.zeros(4);
  bounds.write(items);
  items.byte(item->kind | (isDisabled ? disabled : 0u));
  if (item->holds == Kind::text) {
    items.countedText(shortText(in));
  } else if (item->holds == Kind::word) {
    // An id is stored like a text of two bytes, so the length comes first.
    items.byte(2);
    items.word(static_cast<std::uint16_t>(in.id()));
  } else {
    items.byte(0);
  }
  // Each item begins at an even place. A button "Yes" takes 4 + 8 + 1 + 4 = 17 bytes and is filled
  // up to 18.
  items.evenOut();
}

void readItems(SourceReader& in, ResourceCompiler&, Resource& resource) {
  ResourceData items;
  std::uint32_t count = 0;
  for (in.open(); !in.skip(Kind::close); ++count) readItem(in, items);
  ResourceData data;
  // The list stores its count less 1. With no items this wraps to all ones, which is -1 in 16
  // bits.
  data.word(count - 1);
  data.append(items);
  resource.data = data.take();
}

void readControl(SourceReader& in, ResourceCompiler&, Resource& resource) {
  const std::string title = shortText(in);
  Bounds bounds;
  std::uint16_t value = 0, minimum = 0, maximum = 1, definition = 0;
  std::uint32_t reference = 0;
  bool isHidden = false;
  readProperties(in, {{"bounds", &bounds},
                      {"value", &value},
                      {"minimum", &minimum},
                      {"maximum", &maximum},
                      {"definition", &definition},
                      {"reference", &reference},
                      {"hidden", &isHidden}});
  ResourceData data;
  bounds.write(data);
  data.word(value);
  data.word(isHidden ? 0 : 0x100);
  // The maximum is stored before the minimum.
  for (const std::uint16_t each : {maximum, minimum, definition}) data.word(each);
  data.longWord(reference);
  data.countedText(title);
  resource.data = data.take();
}

// The menu has 32 bits for what is enabled, and bit 0 is the menu's own, which leaves bits 1 to 31
// for items.
constexpr int lastItemWithBit = 31;

std::uint8_t readCharacter(SourceReader& in) {
  const int line = in.peek().line;
  const std::string text = in.text();
  if (text.size() != 1) in.fail("one character is wanted here", line);
  return static_cast<std::uint8_t>(text[0]);
}

/// The number counts from 1. Answers whether the item is enabled.
bool readMenuItem(SourceReader& in, ResourceData& items, int number) {
  const int line = in.peek().line;
  const bool isSeparator = in.skip("separator");
  if (!isSeparator && !in.skip("item")) in.fail("there is no " + in.word() + " here", line);
  // A separator is stored as an item with the text "-" that is disabled from the start.
  const std::string text = isSeparator ? "-" : shortText(in);
  // The length of an empty text would be 0, and that is the byte that ends the menu.
  if (text.empty()) in.fail("the item has no text", line);
  items.countedText(text);
  std::uint8_t icon = 0, mark = 0, key = 0;
  bool isDisabled = isSeparator, styles[5] = {};
  const Property properties[] = {
      {"icon", &icon},           {"mark", &mark},         {"key", [&] { key = readCharacter(in); }},
      {"disabled", &isDisabled}, {"bold", &styles[0]},    {"italic", &styles[1]},
      {"underline", &styles[2]}, {"outline", &styles[3]}, {"shadow", &styles[4]}};
  // An item has no braces. Its properties end at the first token that is none of them, such as the
  // next item or the closing brace.
  while (readProperty(in, properties)) {
  }
  // Separators are exempt, so they may stand at any place in a long menu.
  if (isDisabled && !isSeparator && number > lastItemWithBit)
    in.fail("only the first 31 items can be disabled", line);
  items.byte(icon);
  items.byte(key);
  items.byte(mark);
  std::uint32_t style = 0;
  // Goes from the last style to the first, so bold ends in bit 0 and shadow in bit 4. Bold and
  // underline give 1 + 4 = 5.
  for (int i = 4; i >= 0; --i) style = style << 1 | styles[i];
  items.byte(style);
  return !isDisabled;
}

void readMenu(SourceReader& in, ResourceCompiler&, Resource& resource) {
  const std::string title = shortText(in);
  ResourceData items;
  std::uint32_t enabled = 0xFFFFFFFF;  // bit 0 is the menu's own
  in.open();
  // Disabling item 3 clears bit 3 and leaves 0xFFFFFFF7. Separators past item 31 have no bit, and
  // a shift by 32 or more would be undefined.
  for (int number = 1; !in.skip(Kind::close); ++number)
    if (!readMenuItem(in, items, number) && number <= lastItemWithBit) enabled &= ~(1u << number);
  ResourceData data;
  data.word(static_cast<std::uint16_t>(resource.id));
  data.zeros(8);
  data.longWord(enabled);
  data.countedText(title);
  data.append(items);
  // A zero where the next item's length would be ends the list.
  data.byte(0);
  resource.data = data.take();
}

// The keyword chooses both the type and the reader. Only "data" has type 0, since bytes alone
// imply no type.
constexpr Notation notations[] = {
    {"string", "STR "_4cc, readString},       {"strings", "STR#"_4cc, readStrings},
    {"text", "TEXT"_4cc, readText},           {"data", 0, readData},
    {"component", "thng"_4cc, readComponent}, {"dialog", "DLOG"_4cc, readDialog},
    {"alert", "ALRT"_4cc, readAlert},         {"items", "DITL"_4cc, readItems},
    {"control", "CNTL"_4cc, readControl},     {"menu", "MENU"_4cc, readMenu},
    {"strip", "mcpm"_4cc, readStrip},         {"pattern", "ppat"_4cc, readPattern},
    {"picture", "PICT"_4cc, readPicture},     {"coloricon", "cicn"_4cc, readColorIcon},
};

}  // namespace

// The pointer leads into the constant table and stays valid throughout. An unknown keyword gives
// null, which callers must check.
const Notation* findNotation(std::string_view keyword) {
  const auto found = std::ranges::find(notations, keyword, &Notation::keyword);
  return found == std::end(notations) ? nullptr : &*found;
}

}  // namespace lumenfold::resource_compiler
