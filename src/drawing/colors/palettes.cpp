// Palettes as a whole: made, loaded, given to ports and freed.

#include "drawing/colors/palettes.h"

#include <lumenfold/resources.h>

#include <algorithm>
#include <vector>

#include "drawing/colors/brightness.h"
#include "drawing/colors/colors.h"
#include "drawing/ports/drawing_state.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "storage/byte_order.h"
#include "storage/resources/resource_files.h"

namespace lumenfold {
namespace {

/// Every palette has a place here, which its flags tell.
std::vector<ColorPalette**> places;
// A place takes the low 12 bits of a palette's flags, so there are at most 4096 places, 0 to 4095.
constexpr std::uint16_t placeMask = 0x0FFF;
// The place and the bit above it. Palette flags that come from outside must keep these bits clear,
// or they would spoil the place.
constexpr std::uint16_t libraryFlags = 0x1FFF;
constexpr std::uint16_t allUpdates =
    paletteFlag::updatesFrontWindow | paletteFlag::updatesBackWindows;

/// White and black, for when the application has no palette.
ColorPalette** fallbackPalette = nullptr;

// Reuses the first empty place before the list grows. Places are never closed up, because each
// palette's flags hold its index into the list.
ErrorCode registerPalette(ColorPalette** palette) {
  auto place = std::find(places.begin(), places.end(), nullptr);
  if (place == places.end()) {
    // With 4096 places taken, the next index would be 0x1000, which no longer fits the mask.
    if (places.size() > placeMask) return memoryFullError;
    place = places.insert(place, nullptr);
  }
  *place = palette;
  std::uint16_t& flags = (*palette)->flags;
  flags = static_cast<std::uint16_t>((flags & ~libraryFlags) | (place - places.begin()));
  return noError;
}

/// With cleared entries; null, with the error as the result.
ColorPalette** newPalette(int count) {
  // Checked before paletteSize, where a negative count would give a wrong size.
  if (count < 0) {
    setDrawingError(parameterError);
    return nullptr;
  }
  ColorPalette** palette = newClearedRecord<ColorPalette>(paletteSize(count));
  if (palette) {
    (*palette)->entryCount = static_cast<std::int16_t>(count);
    if (registerPalette(palette) == noError) return palette;
    // Destroyed directly, not through freeColorPalette: without a place, no port or global can
    // know this palette yet.
    DestroyHandle(asHandle(palette));
  }
  setDrawingError(memoryFullError);
  return nullptr;
}

// Usage and tolerance go to all entries, colours only to as many as both sides have. With 4
// entries and 2 colours, entries 2 and 3 take no colour from the table.
ColorPalette** colorPaletteNew(std::int16_t count, ColorLookupTable** colors, std::uint16_t usage,
                               std::uint16_t tolerance) {
  ColorPalette** palette = newPalette(count);
  if (!palette) return nullptr;
  const std::span<PaletteEntry> entries = entriesOf(palette);
  for (PaletteEntry& each : entries) each = {.usage = usage, .tolerance = tolerance};
  const std::span<const ColorEntry> given = entriesOf(colors);
  for (std::size_t i = 0; i < std::min(entries.size(), given.size()); ++i) {
    // Only the high byte of each component is used: 0x12FF counts as 0x12.
    const RGBTriple& color = given[i].color;
    entries[i].color = colorOfBytes(color.red >> 8, color.green >> 8, color.blue >> 8);
  }
  return palette;
}

// Removes the references in ports, in the globals and in the list of places before the handle
// goes, so that none of them dangles. The fallback pointer is not among them; stopPalettes clears
// that itself.
void freeColorPalette(ColorPalette** palette) {
  if (!palette) return;
  for (const DrawingPort* port : drawingState().ports)
    if (port->isColor() && port->color.extras && (*port->color.extras)->palette == palette)
      (*port->color.extras)->palette = nullptr;
  if (globals().defaultPalette == palette) globals().defaultPalette = nullptr;
  // The place becomes null instead of being erased, which would shift the places of later
  // palettes. registerPalette fills the gap.
  std::replace(places.begin(), places.end(), palette, static_cast<ColorPalette**>(nullptr));
  DestroyHandle(asHandle(palette));
}

// ---- 'pltt' resources --------------------------------------------------------------------------
//
//   0  i16 entry count
//   2  u32 owner, unused; its low half tells which windows are updated
//   6  u16 flags          8  u32 unused        12  u32 unused
//  16  entries: u16 red, green, blue, usage, tolerance, 3 unused
//
// Most files hold them in the host's byte order, some in that of all other resources.

constexpr std::size_t storedBlockSize = 16;  // of the header and of an entry

// Reads a stored palette in place, without copying. The bytes must stay where they are for as long
// as this object is used.
class StoredPalette {
 public:
  explicit StoredPalette(std::span<const std::uint8_t> bytes) : bytes_(bytes) {
    // The byte order is found by size: the host's order is right if count plus one blocks of 16
    // bytes fill the data exactly. Two entries make 48 bytes; a count stored as 00 02 reads as 512
    // on a little-endian host, asks for 8208 bytes and so leads to the big-endian try. If neither
    // fits exactly, the host's order stays.
    if (bytes_.size() < storedBlockSize || fills()) return;
    bigEndian_ = true;
    if (!fills()) bigEndian_ = false;
  }

  // Must hold before entry() is used, which checks no bounds. Less strict than fills(): bytes
  // after the last entry are allowed here. The length is tested first because count() reads the
  // first two bytes.
  bool isSound() const {
    return bytes_.size() >= storedBlockSize && count() >= 0 && size() <= bytes_.size();
  }
  std::int16_t count() const { return static_cast<std::int16_t>(word(0)); }
  std::uint16_t flags() const {
    // Read as signed: above zero means all updates, zero none. A negative word is doubled, which
    // drops its sign bit and moves the others up: 0xE000 is -8192, doubled -16384, or 0xC000. The
    // mask keeps the low 13 bits clear for the place.
    const auto updates = static_cast<std::int16_t>(word(4));
    return updates > 0 ? allUpdates : static_cast<std::uint16_t>(updates * 2 & ~libraryFlags);
  }
  PaletteEntry entry(std::size_t index) const {
    // The header takes up one block, so entry 0 starts at byte 16 and entry 1 at byte 32.
    const std::size_t at = (index + 1) * storedBlockSize;
    return {{word(at), word(at + 2), word(at + 4)}, word(at + 6), word(at + 8), {}};
  }

 private:
  std::uint16_t word(std::size_t at) const {
    if (bigEndian_) return loadBigEndian<std::uint16_t>(&bytes_[at]);
    std::uint16_t value;
    // Copied bytewise because the data need not be aligned for 16-bit reads.
    std::memcpy(&value, &bytes_[at], sizeof value);
    return value;
  }
  std::size_t size() const { return (static_cast<std::size_t>(count()) + 1) * storedBlockSize; }
  bool fills() const { return count() >= 0 && size() == bytes_.size(); }

  std::span<const std::uint8_t> bytes_;
  bool bigEndian_ = false;
};

ColorPalette** takePalette(Handle resource) {
  if (!resource || !*resource) {
    setDrawingError(LastResourceError());
    return nullptr;
  }
  // readPalette allocates the new palette while it still reads from this block, so the block must
  // not move until it returns.
  const LockedHandle locked(resource);
  return readPalette(bytesOf(resource));
}

ColorPalette** getPaletteResource(std::int16_t id) {
  return takePalette(LoadResourceById("pltt"_4cc, id));
}

// ---- Palettes of ports -------------------------------------------------------------------------

void freeIfLibrarys(ColorPalette** palette) {
  // Palettes without this flag belong to the client and stay alive when they are replaced.
  if (palette && (*palette)->flags & paletteFlag::loadedByLibrary) freeColorPalette(palette);
}

void setApplicationPalette(ColorPalette** palette) {
  // Setting the same palette again must not free it.
  if (palette != globals().defaultPalette) freeIfLibrarys(globals().defaultPalette);
  globals().defaultPalette = palette;
  if (palette) (*palette)->flags |= allUpdates;
  // The mark goes to whatever is in effect from now on, which is the fallback when the
  // application's palette is taken away.
  if (ColorPalette** shown = palette ? palette : fallbackPalette)
    (*shown)->flags |= paletteFlag::changed;
}

// Zero means the front window only and a positive number both kinds. A negative one carries the
// bits themselves, one place too low: -1 gives both, while INT16_MIN shifted left leaves no bit in
// 16 and gives neither.
std::uint16_t updateFlags(std::int16_t updates) {
  if (updates < 0) return static_cast<std::uint16_t>(updates << 1) & allUpdates;
  return updates > 0 ? allUpdates : paletteFlag::updatesFrontWindow;
}

void setPortPaletteUpdates(DrawingPort* port, ColorPalette** palette, std::int16_t updates) {
  // For the application's palette the updates argument is ignored; it always gets all of them.
  if (port == applicationPort) return setApplicationPalette(palette);
  if (!port || !port->isColor() || !port->color.extras) return;
  ColorPalette** const previous = (*port->color.extras)->palette;
  (*port->color.extras)->palette = palette;
  // Comes after the port has its new palette. Freeing the old one also takes it from other ports
  // that still use it.
  if (previous != palette) freeIfLibrarys(previous);
  if (!palette) return;
  (*palette)->owner = port;
  (*palette)->flags =
      static_cast<std::uint16_t>(((*palette)->flags & ~allUpdates) | updateFlags(updates));
}

// An unsigned byte never turns negative, so updateFlags sees only its first two cases: 0 for the
// front window, anything else for both kinds.
void setPortPalette(DrawingPort* port, ColorPalette** palette, std::uint8_t all) {
  setPortPaletteUpdates(port, palette, all);
}

/// The client may keep what it is given: the library no longer frees it.
ColorPalette** handOut(ColorPalette** palette) {
  if (palette) (*palette)->flags &= static_cast<std::uint16_t>(~paletteFlag::loadedByLibrary);
  return palette;
}

// Clients get a copy, so that changing or freeing it leaves the library's fallback intact. The
// copy has its own place.
ColorPalette** copyFallbackPalette() {
  if (!fallbackPalette) return nullptr;
  ColorPalette** copy = newPalette((*fallbackPalette)->entryCount);
  if (!copy) return nullptr;
  std::ranges::copy(entriesOf(fallbackPalette), entriesOf(copy).begin());
  (*copy)->flags |= allUpdates;
  return copy;
}

ColorPalette** getPortPalette(DrawingPort* port) {
  if (port == applicationPort) {
    // Made on the first request and then kept, so later calls return the same palette. It stays
    // null if there is no fallback or no memory.
    if (!globals().defaultPalette) globals().defaultPalette = copyFallbackPalette();
    return handOut(globals().defaultPalette);
  }
  if (!port || !port->isColor() || !port->color.extras) return nullptr;
  return handOut((*port->color.extras)->palette);
}

// The two lowest bits of the updates land in bits 14 and 15, and higher ones fall off: 3 becomes
// 0xC000, which getPaletteUpdates shifts back to 3.
void setPaletteUpdates(ColorPalette** palette, std::uint16_t updates) {
  if (!palette) return setDrawingError(parameterError);
  (*palette)->flags = static_cast<std::uint16_t>(((*palette)->flags & ~allUpdates) | updates << 14);
}

std::uint16_t getPaletteUpdates(ColorPalette** palette) {
  return palette ? static_cast<std::uint16_t>((*palette)->flags >> 14) : std::uint16_t{0};
}

// ---- Start and end -----------------------------------------------------------------------------

void makeFallbackPalette() {
  fallbackPalette = getPaletteResource(0);
  if (!fallbackPalette) {
    // Entry 0 is set to white below; entry 1 stays black because new entries are cleared.
    fallbackPalette = newPalette(2);
    if (!fallbackPalette) return;
    (*fallbackPalette)->entries[0].color = whiteRGB;
    // A missing resource is no failure once the two-entry palette stands in for it, so its error
    // is withdrawn.
    setDrawingError(noError);
  }
  (*fallbackPalette)->flags |= allUpdates;
}

/// The application's own palette is in the file that it names for this; -1 and 0 name none.
void loadApplicationPalette() {
  const ResourceFileRef file = globals().paletteResourceFile;
  if (file == -1 || file == 0) return;
  const ResourceSettingsScope before;
  // Must come before the load below, which looks in the current file only.
  SelectResourceFile(file);
  if (const ErrorCode error = LastResourceError()) return setDrawingError(error);
  ColorPalette** palette = takePalette(LoadResourceByIdInCurrentFile("pltt"_4cc, 0));
  if (!palette) return;
  (*palette)->flags |= allUpdates | paletteFlag::loadedByLibrary;
  globals().defaultPalette = palette;
}

// May be called again: an existing fallback and application palette are kept. Without a fallback
// the default is reset and both are tried anew.
void initializePalettes() {
  if (!fallbackPalette) {
    globals().defaultPalette = nullptr;
    makeFallbackPalette();
  }
  if (!globals().defaultPalette) loadApplicationPalette();
}

constexpr Implementation operations[] = {
    implements<InitializePalettes, clearing<initializePalettes>>(),
    implements<ColorPaletteNew, clearing<colorPaletteNew>>(),
    implements<GetPaletteResource, clearing<getPaletteResource>>(),
    implements<FreeColorPalette, clearing<freeColorPalette>>(),
    implements<SetPortPalette, clearing<setPortPalette>>(),
    implements<SetPortPaletteUpdates, clearing<setPortPaletteUpdates>>(),
    implements<GetPortPalette, clearing<getPortPalette>>(),
    implements<SetPaletteUpdates, clearing<setPaletteUpdates>>(),
    implements<GetPaletteUpdates, clearing<getPaletteUpdates>>(),
};
const OperationList paletteOperations{operations};

}  // namespace

void startPalettes() { InitializePalettes(); }

void stopPalettes() {
  freeColorPalette(fallbackPalette);
  // Without this, a later initializePalettes would take the freed palette for a live one and make
  // no new one.
  fallbackPalette = nullptr;
  globals().defaultPalette = nullptr;
  places = {};
}

// The caller must keep the bytes in place, since newPalette allocates before they are read. The
// stored flags are added to those of the new palette, which already hold its place.
ColorPalette** readPalette(std::span<const std::uint8_t> resource) {
  const StoredPalette stored(resource);
  if (!stored.isSound()) {
    setDrawingError(parameterError);
    return nullptr;
  }
  ColorPalette** palette = newPalette(stored.count());
  if (!palette) return nullptr;
  (*palette)->flags |= stored.flags();
  const std::span<PaletteEntry> entries = entriesOf(palette);
  for (std::size_t i = 0; i < entries.size(); ++i) entries[i] = stored.entry(i);
  return palette;
}

ColorPalette** paletteOf(const DrawingPort& port) {
  ColorPalette** own =
      port.isColor() && port.color.extras ? (*port.color.extras)->palette : nullptr;
  return own ? own : globals().defaultPalette;
}

// Null only if the port, the application and the library all have no palette.
ColorPalette** anyPaletteOf(const DrawingPort& port) {
  ColorPalette** palette = paletteOf(port);
  return palette ? palette : fallbackPalette;
}

}  // namespace lumenfold
