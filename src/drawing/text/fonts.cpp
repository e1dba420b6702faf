/*
 * Keeps the list of fonts and turns a port's font number, size and style into a native font.
 * buildFontList fills the list with two fixed entries and then with the families that the system
 * enumerates; until it has run, and after freeFontList, the list is empty. Numbers are looked up
 * from the front and names from the back, so the order of entries decides between duplicates.
 * Numbers missing from the list are sought among the older ones, and buildNativeFont falls back on
 * the first entry, then on a stock font.
 */
#include "drawing/text/fonts.h"

#include <lumenfold/memory.h>
#include <lumenfold/text_drawing.h>

#include <algorithm>
#include <optional>
#include <vector>

#include "drawing/ports/ports.h"
#include "frame/operations.h"
#include "frame/text.h"

namespace lumenfold {
namespace {

// Ties a number to two names: the one that programs see and the family that the system is asked
// for.
struct KnownFont {
  std::int16_t number;
  const char* toolboxName;
  const char* nativeName;
};

/// Numbers that ports and pictures keep, so a family must always have the same one. The first two
/// are there on every system.
constexpr KnownFont knownFonts[] = {
    {0, "System", "System"},
    {1, "Application", "MS Sans Serif"},
    {20, "Serif", "Liberation Serif"},
    {21, "Sans Serif", "Liberation Sans"},
    {22, "Typewriter", "Liberation Mono"},
    {23, "Narrow", "Liberation Sans Narrow"},
    {-1, "Unicode", "Unicode Sans"},
};

/// Numbers that older pictures have. No family of the system's goes by them, and no list of fonts
/// has them: their text is drawn in what comes closest.
constexpr KnownFont olderFonts[] = {
    {2, "Text Serif", "Liberation Serif"},  {3, "Text Sans", "Liberation Sans"},
    {4, "Text Mono", "Liberation Mono"},    {5, "Text Narrow", "Liberation Sans Narrow"},
    {6, "Title Serif", "Liberation Serif"}, {7, "Title Sans", "Liberation Sans"},
    {8, "Title Mono", "Liberation Mono"},   {9, "Title Narrow", "Liberation Sans Narrow"},
    {10, "Note Serif", "Liberation Serif"}, {11, "Note Sans", "Liberation Sans"},
    {12, "Note Mono", "Liberation Mono"},
};
// Given out in the order of enumeration, so the same family may have another number on another
// system.
constexpr std::int16_t firstUnknownNumber = 101;  // other families count on from here

// Shared by all lookups. Pointers, spans and string views into it hold only until the list is
// built anew or freed.
std::vector<FontEntry> fonts;

// Called by the system once for each family. The parameter is the address of buildFontList's
// counter, which only unknown families advance.
std::int32_t addFamily(const platform::ENUMLOGFONTA* font, const platform::TEXTMETRICA*,
                       std::uint32_t, std::intptr_t parameter) {
  auto& nextNumber = *reinterpret_cast<std::int16_t*>(parameter);
  const char* name = font->elfLogFont.lfFaceName;
  const auto known = std::ranges::find_if(knownFonts, [name](const KnownFont& each) {
    return equalsIgnoringCase(each.nativeName, name);
  });
  if (known != std::end(knownFonts)) {
    // A family that is also one of the two fixed entries is added a second time, under the same
    // number.
    fonts.push_back({known->number, known->toolboxName, name});
  } else {
    fonts.push_back({nextNumber++, "", name});
  }
  // Anything but 0 asks for the next family.
  return 1;
}

struct FontNames {
  std::string_view toolbox, native;
};

// The list goes first, then the older numbers. The views point into the list or at constant text,
// so nothing is copied.
std::optional<FontNames> findFont(std::int16_t number) {
  if (const auto font = std::ranges::find(fonts, number, &FontEntry::number); font != fonts.end())
    return FontNames{font->toolboxName, font->nativeName};
  const auto older = std::ranges::find(olderFonts, number, &KnownFont::number);
  if (older == std::end(olderFonts)) return std::nullopt;
  return FontNames{older->toolboxName, older->nativeName};
}

// Searches from the back, so that an enumerated family is preferred to the fixed entry of the same
// name.
template <typename Condition>
const FontEntry* findLast(Condition holds) {
  const auto found = std::find_if(fonts.rbegin(), fonts.rend(), holds);
  return found == fonts.rend() ? nullptr : &*found;
}

std::string_view faceNameOf(const DrawingPort& port) {
  if (fonts.empty()) return {};
  // A negative number asks for 16-bit text, and any font with a negative number will do. Without
  // one, the search goes on as for other ports.
  if (has16BitText(port)) {
    if (const FontEntry* font = findLast([](const FontEntry& each) { return each.number < 0; }))
      return font->nativeName;
  }
  const auto font = findFont(static_cast<std::int16_t>(port.font));
  // An unknown number gets the first entry, which buildFontList makes the system font.
  return font ? font->native : fonts[0].nativeName;
}

}  // namespace

std::span<const FontEntry> fontList() { return fonts; }

void buildFontList() {
  fonts.clear();
  // These two must come first: faceNameOf relies on entry 0, and they exist even if nothing is
  // enumerated.
  for (const KnownFont& font : std::span(knownFonts).first(2))
    fonts.push_back({font.number, font.toolboxName, font.nativeName});
  // A local is enough, since the enumeration is over before the call returns.
  std::int16_t nextNumber = firstUnknownNumber;
  const platform::HDC context = platform::CreateCompatibleDC(nullptr);
  platform::EnumFontFamiliesA(context, nullptr, addFamily,
                              reinterpret_cast<std::intptr_t>(&nextNumber));
  platform::DeleteDC(context);
}

void freeFontList() { fonts = {}; }

std::int16_t findFontNumber(std::string_view name) {
  const FontEntry* font = findLast([name](const FontEntry& each) {
    return equalsIgnoringCase(each.nativeName, name) || equalsIgnoringCase(each.toolboxName, name);
  });
  if (font) return font->number;
  // Older fonts answer to their toolbox names only, and only when the list has no match.
  const auto older = std::ranges::find_if(olderFonts, [name](const KnownFont& each) {
    return equalsIgnoringCase(each.toolboxName, name);
  });
  return older != std::end(olderFonts) ? older->number : std::int16_t{0};
}

ErrorCode appendNativeFontNames(Handle to) {
  std::string names;
  for (const FontEntry& font : fonts) {
    // One byte is enough for the length, as the system's face names have at most 31 characters.
    names += static_cast<char>(font.nativeName.size());
    names += font.nativeName;
  }
  const std::int32_t before = GetHandleLength(to);
  ResizeHandle(to, before + static_cast<std::int32_t>(names.size()));
  if (const ErrorCode error = GetMemoryErrorWord()) return error;
  // The handle is followed only after the resize, which may move the block, and after the error
  // check, as without the room this would write past its end.
  names.copy(static_cast<char*>(*to) + before, names.size());
  return noError;
}

platform::HFONT buildNativeFont(const DrawingPort& port) {
  constexpr std::uint8_t smoothText = 3;
  platform::LOGFONTA font;
  // Sizes count points of 1/72 inch; the screen has 1.2 times as many pixels to the inch.
  font.lfHeight = -(port.textSize * 12 / 10);
  // A weight of 0 leaves the choice to the system.
  font.lfWeight = port.face & boldFace ? 700 : 0;
  font.lfItalic = (port.face & italicFace) != 0;
  font.lfUnderline = (port.face & underlineFace) != 0;
  font.lfCharSet = platform::DEFAULT_CHARSET;
  font.lfQuality = port.textQuality == smoothText ? platform::ANTIALIASED_QUALITY : 0;
  faceNameOf(port).copy(font.lfFaceName, sizeof font.lfFaceName - 1);
  const platform::HFONT made = platform::CreateFontIndirectA(&font);
  // Callers may delete the result either way, because deleting a stock object does no harm.
  return made ? made
              : static_cast<platform::HFONT>(platform::GetStockObject(platform::SYSTEM_FONT));
}

namespace {

void getFontNameByNumber(std::int16_t number, CountedText out) {
  const auto font = findFont(number);
  // Gives the toolbox name, so a family known only to the system yields an empty text, just like
  // an unknown number.
  storeCounted(out, font ? font->toolbox : "");
}

bool fontFeaturePresent() { return true; }

// The caller owns the font. Null when no port is meant.
void* getPortNativeFont(const DrawingPort* given) {
  const DrawingPort* port = meantPort(given);
  return port ? buildNativeFont(*port) : nullptr;
}

constexpr Implementation operations[] = {
    implements<GetFontNameByNumber, getFontNameByNumber>(),
    implements<FontFeaturePresent, fontFeaturePresent>(),
    implements<GetPortNativeFont, getPortNativeFont>(),
};
const OperationList fontOperations{operations};

}  // namespace
}  // namespace lumenfold
