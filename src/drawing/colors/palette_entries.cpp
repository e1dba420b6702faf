// A palette's entries: read, changed, copied, animated, and used as a port's colours.

#include <algorithm>
#include <vector>

#include "drawing/colors/colors.h"
#include "drawing/colors/palettes.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/ports.h"
#include "frame/memory.h"
#include "frame/operations.h"

namespace lumenfold {

// Reads and edits palettes held in resizable handles, converts them to and from colour tables, and
// makes their entries a port's colours. Access goes through entriesOf, which keeps to both the
// stored count and the handle's length and gives an empty span for null; a span must be fetched
// anew after a resize. Failures land in the shared drawing result. An animated entry packs two
// colours into each component: the high byte is matched to pixel values and the low byte shows, a
// split that the setters, animate and pixelValueOfEntry all keep.
std::span<PaletteEntry> entriesOf(ColorPalette** palette) {
  const std::int32_t length = palette ? GetHandleLength(asHandle(palette)) : 0;
  if (length < paletteSize(0)) return {};
  const int room = (length - paletteSize(0)) / static_cast<int>(sizeof(PaletteEntry));
  return {(*palette)->entries,
          static_cast<std::size_t>(std::clamp<int>((*palette)->entryCount, 0, room))};
}

namespace {

/// Null, with the error as the result, when there is no such entry.
PaletteEntry* findEntry(ColorPalette** palette, int index) {
  const std::span<PaletteEntry> entries = entriesOf(palette);
  // The pointer leads into the handle's block, so use it before anything resizes the palette.
  if (index >= 0 && index < std::ssize(entries)) return &entries[static_cast<std::size_t>(index)];
  setDrawingError(parameterError);
  return nullptr;
}

/// False, with the error as the result, when there is no memory. New entries are cleared.
bool resizePalette(ColorPalette** palette, int count) {
  // The count is stored in 16 signed bits, so 32768 is refused before the handle is touched.
  if (count < 0 || count > INT16_MAX) {
    setDrawingError(parameterError);
    return false;
  }
  // Taken before the resize, as the old size tells which entries are new: from 2 to 5, entries 2,
  // 3 and 4 are cleared.
  const std::size_t before = entriesOf(palette).size();
  ResizeHandle(asHandle(palette), paletteSize(count));
  // On failure the stored count is left as it was.
  if (const ErrorCode error = GetMemoryErrorWord()) {
    setDrawingError(error);
    return false;
  }
  (*palette)->entryCount = static_cast<std::int16_t>(count);
  const std::span<PaletteEntry> entries = entriesOf(palette);
  if (entries.size() > before) std::ranges::fill(entries.subspan(before), PaletteEntry{});
  return true;
}

constexpr std::uint16_t highByte(std::uint16_t c) { return c & 0xFF00; }
constexpr std::uint16_t lowByte(std::uint16_t c) { return c & 0x00FF; }

template <typename Change>
constexpr RGBTriple changed(const RGBTriple& color, Change change) {
  return {change(color.red), change(color.green), change(color.blue)};
}
// 0x12AB becomes 0x1212.
constexpr std::uint16_t highByteTwice(std::uint16_t c) {
  return static_cast<std::uint16_t>(highByte(c) | c >> 8);
}
// 0x12AB becomes 0xABAB; the cast drops what the shift pushes above 16 bits.
constexpr std::uint16_t lowByteTwice(std::uint16_t c) {
  return static_cast<std::uint16_t>(lowByte(c) | c << 8);
}

bool isAnimated(const PaletteEntry& entry) { return entry.usage & paletteUsage::animated; }

void markChanged(ColorPalette** palette) { (*palette)->flags |= paletteFlag::changed; }

// ---- One entry ---------------------------------------------------------------------------------

void getPaletteEntryColor(ColorPalette** palette, std::int16_t index, RGBTriple* out) {
  // Without such an entry, the caller's colour stays untouched.
  if (const PaletteEntry* entry = findEntry(palette, index)) *out = entry->color;
}

void setPaletteEntryColor(ColorPalette** palette, std::int16_t index, const RGBTriple* color) {
  PaletteEntry* entry = findEntry(palette, index);
  if (!entry) return;
  // An animated entry starts out showing the colour that it is matched by, so the low byte given
  // by the caller is lost: 0x12AB is stored as 0x1212.
  entry->color = isAnimated(*entry) ? changed(*color, highByteTwice) : *color;
  markChanged(palette);
}

void getPaletteEntryUsage(ColorPalette** palette, std::int16_t index, std::uint16_t* usage,
                          std::uint16_t* tolerance) {
  const PaletteEntry* entry = findEntry(palette, index);
  if (!entry) return;
  *usage = entry->usage;
  *tolerance = entry->tolerance;
}

void setPaletteEntryUsage(ColorPalette** palette, std::int16_t index, std::uint16_t usage,
                          std::uint16_t tolerance) {
  PaletteEntry* entry = findEntry(palette, index);
  if (!entry) return;
  entry->usage = usage;
  entry->tolerance = tolerance;
  // Tests the usage just stored, so it must come after it. The shown byte becomes the matched one
  // as well: an entry matched by 0x12 and showing 0xAB goes on as 0xABAB. A component whose bytes
  // are equal does not change.
  if (isAnimated(*entry)) entry->color = changed(entry->color, lowByteTwice);
  markChanged(palette);
}

// ---- Many entries ------------------------------------------------------------------------------

void copyPaletteEntries(ColorPalette** source, ColorPalette** destination, std::int16_t first,
                        std::int16_t to, std::int16_t count) {
  const std::span<const PaletteEntry> from = entriesOf(source);
  if (!destination || first < 0 || to < 0) return setDrawingError(parameterError);
  // Nothing to copy is no error, and a null source ends here too, as its span is empty.
  if (count <= 0 || first >= std::ssize(from)) return;
  const auto start = from.begin() + first;
  // A copy, because source and destination may be the same palette, with ranges that overlap, and
  // because the resize below may move the entries. The count is cut to what the source has: 10
  // from place 3 of 5 entries gives 2.
  const std::vector<PaletteEntry> copied(
      start, start + std::min<std::ptrdiff_t>(count, from.end() - start));
  const int end = to + static_cast<int>(copied.size());
  // Grows but never shrinks. Three colours put at place 6 of a palette of 4 make it 9 long, with
  // entries 4 and 5 cleared.
  if (end > (*destination)->entryCount && !resizePalette(destination, end)) return;
  // Only colours go over: entries already there keep their usage and tolerance, and new ones have
  // them cleared.
  for (std::size_t i = 0; i < copied.size(); ++i)
    entriesOf(destination)[static_cast<std::size_t>(to) + i].color = copied[i].color;
  markChanged(destination);
}

void colorTableToPalette(ColorLookupTable** table, ColorPalette** palette, std::uint16_t usage,
                         std::uint16_t tolerance) {
  if (!table || !palette) return setDrawingError(parameterError);
  // The palette takes on the table's size, shorter or longer, and all its former entries are
  // replaced. The spans below are fetched after this, as the block may have moved.
  if (!resizePalette(palette, static_cast<int>(entriesOf(table).size()))) return;
  std::ranges::transform(entriesOf(table), entriesOf(palette).begin(), [&](const ColorEntry& each) {
    return PaletteEntry{.color = each.color, .usage = usage, .tolerance = tolerance};
  });
  markChanged(palette);
}

void paletteToColorTable(ColorPalette** palette, ColorLookupTable** table) {
  if (!table || !palette) return setDrawingError(parameterError);
  // An empty palette is allowed and gives a last index of -1.
  const auto count = static_cast<int>(entriesOf(palette).size());
  ResizeHandle(asHandle(table), colorTableSize(count));
  if (const ErrorCode error = GetMemoryErrorWord()) return setDrawingError(error);
  (*table)->seed = newColorSeed();
  (*table)->flags = 0;
  (*table)->lastIndex = static_cast<std::int16_t>(count - 1);
  // The last index must be set by now, since entriesOf goes by what the table says it has. The new
  // seed keeps inverse tables built for the former colours from matching this table.
  std::ranges::transform(entriesOf(palette), entriesOf(table).begin(),
                         [](const PaletteEntry& each) {
                           return ColorEntry{0, each.color};
                         });
}

void resizeColorPalette(ColorPalette** palette, std::int16_t count) {
  if (palette == applicationPalette) palette = globals().defaultPalette;
  if (!palette || (*palette)->entryCount == count) return;
  const std::span<const PaletteEntry> entries = entriesOf(palette);
  // Looks at the entries to be dropped while they still exist. When the palette grows there are
  // none, so it is not marked as changed. A negative count is taken as 0 here and refused by
  // resizePalette.
  const auto kept = static_cast<std::size_t>(std::clamp<std::ptrdiff_t>(count, 0, entries.size()));
  const bool bound = std::ranges::any_of(entries.subspan(kept), [](const PaletteEntry& each) {
    return each.usage & (paletteUsage::tolerant | paletteUsage::animated);
  });
  if (resizePalette(palette, count) && bound) markChanged(palette);
}

// ---- Animation ---------------------------------------------------------------------------------

/// The low bytes are what shows; those that are matched to pixel values stay.
void animate(PaletteEntry& entry, const RGBTriple& color) {
  // Other entries ignore animation. An animated component of 0x12AB given 0x3456 becomes 0x1234:
  // still matched by 0x12, now showing 0x34. The callers do not mark the palette as changed.
  if (!isAnimated(entry)) return;
  const auto show = [](std::uint16_t c, std::uint16_t shown) {
    return static_cast<std::uint16_t>(highByte(c) | shown >> 8);
  };
  entry.color = {show(entry.color.red, color.red), show(entry.color.green, color.green),
                 show(entry.color.blue, color.blue)};
}

std::span<PaletteEntry> entriesOfPort(DrawingPort* given) {
  const DrawingPort* port = meantPort(given);
  // A port without colour has no entries to animate, so the callers find an empty span.
  if (!port || !port->isColor()) return {};
  return entriesOf(paletteOf(*port));
}

/// The result is noPaletteError also when an entry was animated; clients expect it.
void animatePaletteEntry(DrawingPort* port, std::int16_t index, const RGBTriple* color) {
  setDrawingError(noPaletteError);
  const std::span<PaletteEntry> entries = entriesOfPort(port);
  if (index >= 0 && index < std::ssize(entries))
    animate(entries[static_cast<std::size_t>(index)], *color);
}

void animatePaletteEntries(DrawingPort* port, ColorLookupTable** table, std::int16_t tableEntry,
                           std::int16_t paletteEntry, std::int16_t count) {
  setDrawingError(noPaletteError);
  const std::span<PaletteEntry> entries = entriesOfPort(port);
  const std::span<const ColorEntry> colors = entriesOf(table);
  if (entries.empty() || paletteEntry < 0 || paletteEntry > std::ssize(entries) || tableEntry < 0 ||
      tableEntry >= std::ssize(colors))
    return;
  // The shortest of the three limits counts: 10 colours from place 12 of 16 palette entries make
  // 4. At 0 or below the loop does nothing, and the result is still noError.
  const std::ptrdiff_t animated = std::min(
      {std::ptrdiff_t{count}, std::ssize(entries) - paletteEntry, std::ssize(colors) - tableEntry});
  for (std::ptrdiff_t i = 0; i < animated; ++i)
    animate(entries[static_cast<std::size_t>(paletteEntry + i)],
            colors[static_cast<std::size_t>(tableEntry + i)].color);
  setDrawingError(noError);
}

// ---- A port's colours --------------------------------------------------------------------------

std::uint32_t paletteEntryToPixelValue(std::int16_t index) {
  // Cleared first so that setFromPalette can tell failure by the result. The value cannot show it,
  // as 0 is also a proper pixel value.
  setDrawingError(noError);
  const DrawingPort* port = currentPort();
  std::optional<std::uint32_t> value;
  if (port) value = pixelValueOfEntry(*port, index);
  if (!value) setDrawingError(noPaletteError);
  return value.value_or(0);
}

template <const PortColor& which>
void setFromPalette(std::int16_t index) {
  const std::uint32_t value = paletteEntryToPixelValue(index);
  DrawingPort* port = currentPort();
  // A missing port has already given an error, so the test of the result also guards the access to
  // the port.
  if (drawingError() != noError || !port->color.extras) return;
  ColorPortExtras& extras = **port->color.extras;
  extras.*which.entry = static_cast<std::uint16_t>(index);
  extras.flags |= which.fromPalette;
  port->*which.value = value;
  // The port keeps the colour that the device shows for the value, which may differ from the
  // entry's own.
  port->*which.color = pixelValueToColor(value);
}

template <const PortColor& which, const auto& getRGB>
void getSpec(ColorSpec* out) {
  const DrawingPort* port = currentPort();
  if (!port) return;
  *out = {};
  // The flag decides which half of the record is filled: the entry's number, with the colour left
  // cleared, or the colour alone.
  if (port->isColor() && port->color.extras && (*port->color.extras)->flags & which.fromPalette) {
    out->isPaletteEntry = 1;
    out->entry = static_cast<std::int16_t>((*port->color.extras)->*which.entry);
  } else {
    getRGB(&out->color);
  }
}

template <const PortColor& which, const auto& setRGB>
void setSpec(const ColorSpec* spec) {
  // A palette entry that cannot be used leaves the port's colour as it was, with the error as the
  // result.
  if (spec->isPaletteEntry) return setFromPalette<which>(spec->entry);
  setRGB(&spec->color);
}

// Those listed without clearing set the drawing result themselves before they do anything else
// with it.
constexpr Implementation operations[] = {
    implements<GetPaletteEntryColor, clearing<getPaletteEntryColor>>(),
    implements<SetPaletteEntryColor, clearing<setPaletteEntryColor>>(),
    implements<GetPaletteEntryUsage, clearing<getPaletteEntryUsage>>(),
    implements<SetPaletteEntryUsage, clearing<setPaletteEntryUsage>>(),
    implements<CopyPaletteEntries, clearing<copyPaletteEntries>>(),
    implements<ColorTableToPalette, clearing<colorTableToPalette>>(),
    implements<PaletteToColorTable, clearing<paletteToColorTable>>(),
    implements<ResizeColorPalette, clearing<resizeColorPalette>>(),
    implements<AnimatePaletteEntry, animatePaletteEntry>(),
    implements<AnimatePaletteEntries, animatePaletteEntries>(),
    implements<PaletteEntryToPixelValue, paletteEntryToPixelValue>(),
    implements<SetForegroundPaletteEntry, setFromPalette<foregroundOfPort>>(),
    implements<SetBackgroundPaletteEntry, setFromPalette<backgroundOfPort>>(),
    implements<GetForegroundColorSpec, clearing<getSpec<foregroundOfPort, GetForegroundRGB>>>(),
    implements<GetBackgroundColorSpec, clearing<getSpec<backgroundOfPort, GetBackgroundRGB>>>(),
    implements<SetForegroundColorSpec, clearing<setSpec<foregroundOfPort, SetForegroundRGB>>>(),
    implements<SetBackgroundColorSpec, clearing<setSpec<backgroundOfPort, SetBackgroundRGB>>>(),
};
const OperationList paletteEntryOperations{operations};

}  // namespace

std::optional<std::uint32_t> pixelValueOfEntry(const DrawingPort& port, int index) {
  const std::span<const PaletteEntry> entries =
      entriesOf(port.isColor() ? paletteOf(port) : nullptr);
  if (index < 0 || index >= std::ssize(entries)) return std::nullopt;
  const PaletteEntry& entry = entries[static_cast<std::size_t>(index)];
  const GraphicsDevice& device = **currentDevice();
  // The last index serves both as the value for black and as the mask for explicit entries.
  const auto last = static_cast<std::uint32_t>((*(*device.map)->colorTable)->lastIndex);
  // With one or two bits a pixel, the usage can name white or black outright, without any
  // matching; in a table of 4 entries black is 3. White goes first if both are set.
  if ((*device.map)->pixelSize < 3) {
    if (entry.usage & paletteUsage::white) return 0;
    if (entry.usage & paletteUsage::black) return last;
  }
  constexpr std::uint16_t kinds =
      paletteUsage::explicitIndex | paletteUsage::animated | paletteUsage::tolerant;
  const bool onIndexedScreen = device.type <= 1 && hasFlag(device, deviceFlag::screen);
  // Explicit only when the entry is neither animated nor tolerant. The index wraps in tables whose
  // size is a power of two: 300 with a last index of 255 gives 44.
  if (onIndexedScreen && (entry.usage & kinds) == paletteUsage::explicitIndex)
    return static_cast<std::uint32_t>(index) & last;
  // Animated entries are matched by their high bytes alone, so changing what they show does not
  // change the colour looked up: 0x12AB and 0x1234 both search for 0x1212.
  return colorToPixelValue(isAnimated(entry) ? changed(entry.color, highByteTwice) : entry.color);
}

}  // namespace lumenfold
