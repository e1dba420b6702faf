#include "notations.h"

#include <algorithm>
#include <iterator>

#include "resource_data.h"

namespace lumenfold::resource_compiler {
namespace {

using Kind = Token::Kind;

/// Reads lines up to the closing brace; each begins with a word.
template <typename ReadLine>
void readBlock(SourceReader& in, ReadLine readLine) {
  in.open();
  while (!in.skip(Kind::close)) {
    const int line = in.peek().line;
    const std::string word = in.word();
    if (!readLine(word)) in.fail("there is no " + word + " here", line);
  }
}

// ---- Texts and bytes ---------------------------------------------------------------------------

std::string shortText(SourceReader& in) {
  const int line = in.peek().line;
  std::string text = in.text();
  if (text.size() > 255) in.fail("the text has more than 255 characters", line);
  return text;
}

void readString(SourceReader& in, ResourceCompiler&, Resource& resource) {
  ResourceData data;
  data.countedText(shortText(in));
  resource.data = data.take();
}

void readStrings(SourceReader& in, ResourceCompiler&, Resource& resource) {
  ResourceData texts, data;
  std::uint32_t count = 0;
  for (in.open(); !in.skip(Kind::close); ++count) texts.countedText(shortText(in));
  data.word(count);
  resource.data = data.take();
  const auto bytes = texts.take();
  resource.data.insert(resource.data.end(), bytes.begin(), bytes.end());
}

void readText(SourceReader& in, ResourceCompiler&, Resource& resource) {
  ResourceData data;
  do {
    data.characters(in.text());
  } while (in.sees(Kind::text));
  resource.data = data.take();
}

int hexadecimalDigit(char c) {
  const std::string_view digits = "0123456789abcdef";
  const std::size_t value = digits.find(static_cast<char>(c | 0x20));
  return value == digits.npos ? -1 : static_cast<int>(value);
}

void readHexadecimal(SourceReader& in, ResourceData& data) {
  const int line = in.peek().line;
  const std::string digits = in.word();
  for (std::size_t i = 0; i < digits.size(); i += 2) {
    const int high = hexadecimalDigit(digits[i]);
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
    for (std::size_t j = i; j < i + 8; ++j) bits = bits << 1 | (j < row.size() && row[j] == '#');
    data.byte(bits);
  }
}

void readData(SourceReader& in, ResourceCompiler&, Resource& resource) {
  constexpr std::string_view modes[] = {"hex", "bytes", "shorts", "longs", "pixels", "counted"};
  ResourceData data;
  std::string_view mode = "hex";
  in.open();
  while (!in.skip(Kind::close)) {
    if (in.sees(Kind::word)) {
      const auto named = std::ranges::find(modes, in.peek().text);
      if (named != std::end(modes)) {
        mode = *named;
        in.take();
        continue;
      }
    }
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
  FourCharacterCode type = 0;
  std::int16_t id = 0;
};

/// A resource by its type and id, or a text, which becomes a resource that equal texts share.
ResourceSpec readSpec(SourceReader& in, ResourceCompiler& compiler, std::int16_t owner,
                      FourCharacterCode typeOfTexts) {
  if (in.sees(Kind::text)) {
    ResourceData data;
    if (typeOfTexts == "dlle"_4cc) {
      data.characters(in.text());
      data.byte(0);
    } else {
      data.countedText(shortText(in));
    }
    return {typeOfTexts, compiler.share(in, typeOfTexts, owner, data.take())};
  }
  ResourceSpec spec;
  spec.type = in.code();
  spec.id = in.id();
  compiler.need(in, spec.type, spec.id);
  return spec;
}

void readComponent(SourceReader& in, ResourceCompiler& compiler, Resource& resource) {
  constexpr std::uint32_t hasPlatformEntries = 8, thisPlatform = 4;
  FourCharacterCode type = 0, subtype = 0, manufacturer = 0;
  std::uint32_t flags = 0, version = 0, registration = hasPlatformEntries | 1;
  std::int16_t iconFamily = 0;
  ResourceSpec entry, name, info, icon;
  const int line = in.peek().line;
  readBlock(in, [&](const std::string& word) {
    if (word == "kind") {
      type = in.code();
      subtype = in.code();
      manufacturer = in.code();
    } else if (word == "flags") {
      flags = in.longNumber();
    } else if (word == "version") {
      version = in.longNumber();
    } else if (word == "registration") {
      registration = in.longNumber() | hasPlatformEntries;
    } else if (word == "entry") {
      entry = readSpec(in, compiler, resource.id, "dlle"_4cc);
    } else if (word == "name") {
      name = readSpec(in, compiler, resource.id, "STR "_4cc);
    } else if (word == "info") {
      info = readSpec(in, compiler, resource.id, "STR "_4cc);
    } else if (word == "icon") {
      icon = readSpec(in, compiler, resource.id, "STR "_4cc);
    } else if (word == "icons") {
      iconFamily = in.id();
    } else {
      return false;
    }
    return true;
  });
  if (type == 0) in.fail("the component has no kind", line);
  if (entry.type == 0) in.fail("the component has no entry", line);

  ResourceData data;
  for (const std::uint32_t each : {type, subtype, manufacturer, 0u, 0u}) data.longWord(each);
  for (const ResourceSpec& each : {ResourceSpec(), name, info, icon}) {
    data.longWord(each.type);
    data.word(static_cast<std::uint16_t>(each.id));
  }
  data.longWord(version);
  data.longWord(registration);
  data.word(static_cast<std::uint16_t>(iconFamily));
  data.longWord(1);
  data.longWord(flags);
  data.longWord(entry.type);
  data.word(static_cast<std::uint16_t>(entry.id));
  data.word(thisPlatform);
  resource.data = data.take();
}

// ---- Dialogs, controls, menus ------------------------------------------------------------------

struct Bounds {
  std::uint16_t sides[4] = {};  // top, left, bottom, right
  void read(SourceReader& in) {
    for (std::uint16_t& side : sides) side = in.shortNumber();
  }
  void write(ResourceData& data) const {
    for (const std::uint16_t side : sides) data.word(side);
  }
};

void readDialog(SourceReader& in, ResourceCompiler&, Resource& resource) {
  const std::string title = shortText(in);
  Bounds bounds;
  std::uint16_t window = 0, position = 0;
  std::uint32_t reference = 0;
  std::int16_t items = resource.id;
  bool isVisible = true, hasCloseBox = false;
  readBlock(in, [&](const std::string& word) {
    if (word == "bounds")
      bounds.read(in);
    else if (word == "window")
      window = in.shortNumber();
    else if (word == "items")
      items = in.id();
    else if (word == "reference")
      reference = in.longNumber();
    else if (word == "position")
      position = in.shortNumber();
    else if (word == "hidden")
      isVisible = false;
    else if (word == "closebox")
      hasCloseBox = true;
    else
      return false;
    return true;
  });
  ResourceData data;
  bounds.write(data);
  data.word(window);
  data.word(isVisible ? 0x100 : 0);
  data.word(hasCloseBox ? 0x100 : 0);
  data.longWord(reference);
  data.word(static_cast<std::uint16_t>(items));
  data.countedText(title);
  data.evenOut();
  data.word(position);
  resource.data = data.take();
}

void readAlert(SourceReader& in, ResourceCompiler&, Resource& resource) {
  Bounds bounds;
  std::uint16_t stages = 0x5555, position = 0;
  std::int16_t items = resource.id;
  readBlock(in, [&](const std::string& word) {
    if (word == "bounds")
      bounds.read(in);
    else if (word == "items")
      items = in.id();
    else if (word == "stages")
      stages = in.shortNumber();
    else if (word == "position")
      position = in.shortNumber();
    else
      return false;
    return true;
  });
  ResourceData data;
  bounds.write(data);
  data.word(static_cast<std::uint16_t>(items));
  data.word(stages);
  data.word(position);
  resource.data = data.take();
}

struct ItemKind {
  std::string_view word;
  std::uint8_t kind;
  Kind holds;  // a text, a word for an id, or nothing
};
constexpr ItemKind itemKinds[] = {
    {"button", 4, Kind::text},  {"checkbox", 5, Kind::text}, {"radio", 6, Kind::text},
    {"control", 7, Kind::word}, {"text", 8, Kind::text},     {"edit", 16, Kind::text},
    {"icon", 32, Kind::word},   {"picture", 64, Kind::word}, {"user", 0, Kind::end},
};

void readItems(SourceReader& in, ResourceCompiler&, Resource& resource) {
  constexpr std::uint8_t disabled = 0x80;
  ResourceData items;
  std::uint32_t count = 0;
  readBlock(in, [&](const std::string& firstWord) {
    const bool isDisabled = firstWord == "disabled";
    const std::string word = isDisabled ? in.word() : firstWord;
    const auto item = std::ranges::find(itemKinds, word, &ItemKind::word);
    if (item == std::end(itemKinds)) return false;
    Bounds bounds;
    bounds.read(in);
    items.zeros(4);
    bounds.write(items);
    items.byte(item->kind | (isDisabled ? disabled : 0u));
    if (item->holds == Kind::text) {
      items.countedText(shortText(in));
    } else if (item->holds == Kind::word) {
      items.byte(2);
      items.word(static_cast<std::uint16_t>(in.id()));
    } else {
      items.byte(0);
    }
    items.evenOut();
    ++count;
    return true;
  });
  ResourceData data;
  data.word(count - 1);
  resource.data = data.take();
  const auto bytes = items.take();
  resource.data.insert(resource.data.end(), bytes.begin(), bytes.end());
}

void readControl(SourceReader& in, ResourceCompiler&, Resource& resource) {
  const std::string title = shortText(in);
  Bounds bounds;
  std::uint16_t value = 0, minimum = 0, maximum = 1, definition = 0;
  std::uint32_t reference = 0;
  bool isVisible = true;
  readBlock(in, [&](const std::string& word) {
    if (word == "bounds")
      bounds.read(in);
    else if (word == "value")
      value = in.shortNumber();
    else if (word == "minimum")
      minimum = in.shortNumber();
    else if (word == "maximum")
      maximum = in.shortNumber();
    else if (word == "definition")
      definition = in.shortNumber();
    else if (word == "reference")
      reference = in.longNumber();
    else if (word == "hidden")
      isVisible = false;
    else
      return false;
    return true;
  });
  ResourceData data;
  bounds.write(data);
  data.word(value);
  data.word(isVisible ? 0x100 : 0);
  data.word(maximum);
  data.word(minimum);
  data.word(definition);
  data.longWord(reference);
  data.countedText(title);
  resource.data = data.take();
}

void readMenu(SourceReader& in, ResourceCompiler&, Resource& resource) {
  constexpr std::string_view styles[] = {"bold", "italic", "underline", "outline", "shadow"};
  const std::string title = shortText(in);
  ResourceData items;
  std::uint32_t enabled = 0xFFFFFFFF;
  unsigned count = 0;
  readBlock(in, [&](const std::string& word) {
    const bool isSeparator = word == "separator";
    if (word != "item" && !isSeparator) return false;
    ++count;
    items.countedText(isSeparator ? "-" : shortText(in));
    std::uint32_t icon = 0, key = 0, mark = 0, style = 0;
    bool isEnabled = !isSeparator;
    for (;;) {
      const auto named =
          in.sees(Kind::word) ? std::ranges::find(styles, in.peek().text) : std::end(styles);
      if (named != std::end(styles)) {
        style |= 1u << (named - styles);
        in.take();
      } else if (in.skip("disabled")) {
        isEnabled = false;
      } else if (in.skip("icon")) {
        icon = static_cast<std::uint32_t>(in.number(0, 255));
      } else if (in.skip("mark")) {
        mark = static_cast<std::uint32_t>(in.number(0, 255));
      } else if (in.skip("key")) {
        const std::string character = in.text();
        key = character.empty() ? 0 : static_cast<unsigned char>(character[0]);
      } else {
        break;
      }
    }
    for (const std::uint32_t each : {icon, key, mark, style}) items.byte(each);
    if (!isEnabled && count < 32) enabled &= ~(1u << count);
    return true;
  });
  ResourceData data;
  data.word(static_cast<std::uint16_t>(resource.id));
  data.zeros(8);
  data.longWord(enabled);
  data.countedText(title);
  resource.data = data.take();
  const auto bytes = items.take();
  resource.data.insert(resource.data.end(), bytes.begin(), bytes.end());
  resource.data.push_back(0);
}

constexpr Notation notations[] = {
    {"string", "STR "_4cc, readString},       {"strings", "STR#"_4cc, readStrings},
    {"text", "TEXT"_4cc, readText},           {"data", 0, readData},
    {"component", "thng"_4cc, readComponent}, {"dialog", "DLOG"_4cc, readDialog},
    {"alert", "ALRT"_4cc, readAlert},         {"items", "DITL"_4cc, readItems},
    {"control", "CNTL"_4cc, readControl},     {"menu", "MENU"_4cc, readMenu},
};

}  // namespace

const Notation* findNotation(std::string_view keyword) {
  const auto found = std::ranges::find(notations, keyword, &Notation::keyword);
  return found == std::end(notations) ? nullptr : &*found;
}

}  // namespace lumenfold::resource_compiler
