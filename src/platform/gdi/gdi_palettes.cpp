/*
 * Makes logical palettes, selects them into contexts and maps their entries to the 256 slots of
 * the hardware palette. SelectPalette comes first and records whether the palette is in the
 * background. RealizePalette then has placeFor find a slot for each entry and stores the slots in
 * places, where pixelOf looks them up. Claimed slots are marked in the screen's taken array, which
 * a foreground palette clears and a background one respects.
 */
#include <lumenfold/platform/gdi_palettes.h>

#include <algorithm>
#include <utility>

#include "platform/gdi/screen.h"
#include "platform/gdi/surface_lock.h"

namespace lumenfold::platform {

HPALETTE CreatePalette(const LOGPALETTE* palette) {
  if (!palette || palette->palNumEntries == 0 || palette->palNumEntries > 256) return nullptr;
  const auto lock = lockGdi();
  auto object = std::make_shared<PaletteObject>();
  // places stays empty until the palette is realised.
  object->entries.assign(palette->palPalEntry, palette->palPalEntry + palette->palNumEntries);
  return addObject<HPALETTE>(std::move(object));
}

std::uint32_t GetSystemPaletteEntries(HDC, std::uint32_t first, std::uint32_t count,
                                      PALETTEENTRY* entries) {
  const auto lock = lockGdi();
  if (screen().mode.bitsPerPixel != 8) return 0;
  const auto size = static_cast<std::uint32_t>(screen().palette.size());
  if (!entries) return size;
  if (first >= size) return 0;
  // first is below size here, so the subtraction can't wrap: with 256 slots, first 250 and count
  // 20 give 6.
  count = std::min(count, size - first);
  std::copy_n(screen().palette.begin() + first, count, entries);
  return count;
}

HPALETTE SelectPalette(HDC context, HPALETTE palette, bool inBackground) {
  const auto lock = lockGdi();
  auto* dc = find<ContextObject>(context);
  if (!dc || !find<PaletteObject>(palette)) return nullptr;
  const auto before = std::exchange(dc->palette, share<PaletteObject>(palette));
  dc->paletteInBackground = inBackground;
  return static_cast<HPALETTE>(before->handle);
}

// ---- Into the hardware

/// The place of an entry in the hardware palette; it may take a free one.
static std::uint8_t placeFor(const PALETTEENTRY& entry, std::size_t index) {
  Screen& shown = screen();
  // An explicit entry names a hardware slot in peRed and claims nothing.
  if (entry.peFlags & PC_EXPLICIT) return entry.peRed;
  const auto inUse = [&](std::size_t i) { return isStaticColor(i) || shown.taken[i]; };
  const auto shows = [&](std::size_t i) {
    return inUse(i) && colorOf(shown.palette[i]) == colorOf(entry);
  };
  if (index < 256 && shows(index)) return static_cast<std::uint8_t>(index);
  // Entries with either flag don't share a matching slot elsewhere; they go on to claim one.
  if (!(entry.peFlags & (PC_NOCOLLAPSE | PC_RESERVED)))
    for (std::size_t i = 0; i < 256; ++i)
      if (shows(i)) return static_cast<std::uint8_t>(i);
  // Its own index is preferred, then the first free slot.
  std::size_t place = index;
  if (place >= 256 || inUse(place))
    for (place = 0; place < 256 && inUse(place); ++place) continue;
  // With all slots in use, the nearest colour shown has to do, and nothing is claimed.
  if (place == 256) return static_cast<std::uint8_t>(shown.bitmap->colors.nearest(colorOf(entry)));
  shown.taken[place] = true;
  setHardwareColor(place, entry);
  return static_cast<std::uint8_t>(place);
}

std::uint32_t RealizePalette(HDC context) {
  const auto lock = lockCanvas(context);
  auto* dc = find<ContextObject>(context);
  // Only contexts that draw on an 8-bit screen reach the hardware.
  if (!dc || dc->bitmap || screen().mode.bitsPerPixel != 8) return 0;
  PaletteObject& palette = *dc->palette;
  if (palette.stock) return 0;
  // The foreground palette gets all slots but the static ones; a background palette makes do with
  // what is still free.
  if (!dc->paletteInBackground) screen().taken.fill(false);
  const auto shownBefore = screen().palette;
  const std::uint32_t groundBefore = groundPixel();
  const std::vector<std::uint8_t> before = std::exchange(palette.places, {});
  palette.places.resize(palette.entries.size());
  // Entries that can have their own places come first; the others take what is left.
  std::uint32_t moved = 0;
  for (const bool displaced : {false, true})
    for (std::size_t i = 0; i < palette.entries.size(); ++i) {
      // The first pass handles indices outside the static slots, the second those that collide
      // with them.
      if (isStaticColor(i) != displaced) continue;
      palette.places[i] = placeFor(palette.entries[i], i);
      // An entry without an earlier place counts as moved, so realising three new entries for the
      // first time answers 3.
      if (i >= before.size() || before[i] != palette.places[i]) ++moved;
    }
  const auto sameColor = [](const PALETTEENTRY& a, const PALETTEENTRY& b) {
    return colorOf(a) == colorOf(b);
  };
  if (!std::ranges::equal(screen().palette, shownBefore, sameColor))
    fitDesktopToPalette(groundBefore);
  // Background realising announces nothing, so a window that answers an announcement this way
  // doesn't cause another.
  if (moved > 0 && dc->window && !dc->paletteInBackground) announcePaletteChange(dc->window);
  return moved;
}

}  // namespace lumenfold::platform
