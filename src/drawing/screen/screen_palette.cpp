/*
 * Carries colours from a colour table to the hardware palette and reads back what the hardware
 * made of them. A request changes a copy of the main screen's table, which is arranged around the
 * system's own colours and realised through a window. The screen's real table is then refilled
 * from the hardware, so it describes what is shown, not what was asked for. Its seed changes only
 * when those colours differ from the ones remembered last time.
 */
#include "drawing/screen/screen_palette.h"

#include <lumenfold/platform/gdi.h>
#include <lumenfold/platform/windows.h>
#include <lumenfold/windows.h>

#include <algorithm>
#include <array>
#include <bitset>

#include "drawing/colors/colors.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/pixel_maps.h"
#include "drawing/ports/ports.h"
#include "drawing/screen/screen_access.h"
#include "frame/memory.h"

namespace lumenfold {
namespace {

using Palette = std::array<platform::PALETTEENTRY, 256>;

/// The system keeps the first and the last ten places for colours of its own.
constexpr std::size_t firstFree = 10, freeEnd = 246;
// Places 10 to 245 are free, which makes 236.
constexpr bool isStatic(std::size_t place) { return place < firstFree || place >= freeEnd; }

// Answers how many entries were read; places of the array beyond that count are not filled.
std::size_t readSystemPalette(Palette& out) {
  const platform::HDC screen = platform::GetDC(nullptr);
  const std::size_t count = platform::GetSystemPaletteEntries(screen, 0, out.size(), out.data());
  platform::ReleaseDC(nullptr, screen);
  return count;
}

RGBTriple colorOf(const platform::PALETTEENTRY& entry) {
  return colorOfBytes(entry.peRed, entry.peGreen, entry.peBlue);
}

platform::PALETTEENTRY entryFor(const RGBTriple& color) {
  // Keeps the high byte of each component: 0xABCD becomes 0xAB. PC_NOCOLLAPSE asks for a place of
  // its own instead of a match with a colour already there.
  const auto cut = [](std::uint16_t c) { return static_cast<std::uint8_t>(c >> 8); };
  return {cut(color.red), cut(color.green), cut(color.blue), platform::PC_NOCOLLAPSE};
}

bool sameColor(const platform::PALETTEENTRY& a, const platform::PALETTEENTRY& b) {
  // The flags are left out, since entryFor sets one that has nothing to do with the colour.
  return a.peRed == b.peRed && a.peGreen == b.peGreen && a.peBlue == b.peBlue;
}

/// The table's entries that come closest to the system's own colours: those needn't be shown twice.
/// Kept: they show as the system's colour even where they differ. All false when they can't be
/// found.
bool findStaticColors(ColorLookupTable** table, const Palette& system, std::bitset<256>& found) {
  constexpr int resolution = 4;
  InverseColorTable** inverse = newInverseTable();
  const bool built = inverse && buildInverseTable(table, inverse, resolution) == noError;
  // The inverse table turns a system colour into the index of the nearest entry in the table. Two
  // system colours may meet in one entry, so fewer than 20 bits may be set.
  for (std::size_t i = 0; built && i < system.size(); ++i)
    if (isStatic(i)) found.set((*inverse)->cells[cellOf(colorOf(system[i]), resolution)]);
  destroyRecord(inverse);
  return built;
}

/// What the hardware is to show for a table: its colours in their places, when the system's own are
/// in theirs, or else as many of the others as there is room for. False without memory.
bool arrangeColors(ColorLookupTable** table, const Palette& system, Palette& out) {
  const std::span<const ColorEntry> entries = entriesOf(table);
  // Places that get no new colour below keep what the hardware shows now.
  out = system;
  // Needs exactly 256 entries whose 20 static places match the system's to 8 bits per component.
  // Then entries 10 to 245 land in the places of the same number.
  bool inPlace = entries.size() == out.size();
  for (std::size_t i = 0; inPlace && i < out.size(); ++i)
    inPlace = !isStatic(i) || sameColor(entryFor(entries[i].color), system[i]);
  std::bitset<256> shown;
  if (inPlace) {
    for (std::size_t i = 0; i < out.size(); ++i) shown.set(i, isStatic(i));
  } else if (!findStaticColors(table, system, shown)) {
    return false;
  }
  std::size_t place = firstFree;
  // Otherwise entries are packed from place 10 upwards and their numbers no longer match. If 15 of
  // 256 entries pass for system colours, 241 remain for 236 places and the last 5 are dropped. The
  // entries are fetched anew because a handle's contents may have moved while the inverse table
  // was built.
  for (std::size_t i = 0; i < std::min(entries.size(), out.size()) && place < freeEnd; ++i)
    if (!shown[i]) out[place++] = entryFor(entriesOf(table)[i].color);
  return true;
}

void realise(platform::HWND window, const Palette& colors) {
  platform::LOGPALETTE logical{.palNumEntries = static_cast<std::uint16_t>(colors.size())};
  std::ranges::copy(colors, logical.palPalEntry);
  const platform::HDC context = platform::GetDC(window);
  const platform::HPALETTE palette = platform::CreatePalette(&logical);
  if (const platform::HPALETTE before = platform::SelectPalette(context, palette, false)) {
    platform::RealizePalette(context);
    // The former palette must be back in the context before the new one can be deleted.
    platform::SelectPalette(context, before, true);
  }
  platform::DeleteObject(palette);
  platform::ReleaseDC(window, context);
}

void showTable(ColorLookupTable** table) {
  DrawingPort* const port = currentPort();
  void* native = port ? GetNativeWindowHandle(port) : nullptr;
  const auto window = native ? static_cast<platform::HWND>(native) : platform::GetDesktopWindow();
  Palette system, wanted;
  // Needs a full palette of 256 and a visible window; otherwise the hardware is left as it is.
  if (readSystemPalette(system) == system.size() && platform::IsWindowVisible(window) &&
      arrangeColors(table, system, wanted))
    realise(window, wanted);
}

/// The screen's table has been read from the hardware. It keeps its seed when nothing has changed
/// since the last time.
void noteRealisedColors(GraphicsDevice** device) {
  ColorLookupTable** const table = mapOf(device).colorTable;
  ColorLookupTable**& realised = (*(*device)->access)->realisedColors;
  const auto sameColors = [](const ColorEntry& a, const ColorEntry& b) {
    return a.color == b.color;
  };
  if (realised && std::ranges::equal(entriesOf(table), entriesOf(realised), sameColors)) {
    (*table)->seed = (*realised)->seed;
    return;
  }
  (*table)->seed = newColorSeed();
  // The copy is made after the new seed is set, so it carries that seed for the next comparison.
  // If copying fails, an older copy is thrown away, as it no longer tells what is shown.
  if (copyHandleContents(table, &realised) == noError || !realised) return;
  DestroyHandle(asHandle(realised));
  realised = nullptr;
}

}  // namespace

void takeSystemPalette(ColorLookupTable** table) {
  Palette system;
  const std::size_t count = readSystemPalette(system);
  if (count == 0) return;
  // The table takes the palette's size; 256 colours give a lastIndex of 255. When resizing fails,
  // the table keeps its old colours. Only colours are written, not the entries' values.
  if (entriesOf(table).size() != count) {
    ResizeHandle(asHandle(table), colorTableSize(static_cast<int>(count)));
    if (GetMemoryErrorWord() != noError) return;
    (*table)->lastIndex = static_cast<std::int16_t>(count - 1);
  }
  for (std::size_t i = 0; i < count; ++i) (*table)->entries[i].color = colorOf(system[i]);
}

void showScreenColors(std::int16_t first, std::int16_t last, ColorEntry* entries) {
  GraphicsDevice** const screen = globals().mainDevice;
  ColorLookupTable** wanted = nullptr;
  if (copyHandleContents(mapOf(screen).colorTable, &wanted) != noError) return;
  const auto forEachGiven = [&](ColorLookupTable** table, auto act) {
    const std::span<ColorEntry> all = entriesOf(table);
    // last is inclusive: first 20 and last 2 reach places 20, 21 and 22. Places beyond the table's
    // end are skipped.
    for (int i = 0; i <= last; ++i)
      if (const int place = placeOfEntry(first, i, entries[i]); place < std::ssize(all))
        act(all[place].color, entries[i].color);
  };
  forEachGiven(wanted, [](RGBTriple& shown, const RGBTriple& given) { shown = given; });
  showTable(wanted);
  DisposeColorTable(wanted);
  // From here on the screen's table holds the hardware's colours, and the caller's entries receive
  // those found at their places.
  takeSystemPalette(mapOf(screen).colorTable);
  noteRealisedColors(screen);
  forEachGiven(mapOf(screen).colorTable,
               [](const RGBTriple& shown, RGBTriple& given) { given = shown; });
}

}  // namespace lumenfold
