// Pixel patterns and colour cursors. A 'ppat' or 'crsr' resource is big-endian, its offsets count
// from its start:
//
//    0  type (2)                                stored pixel map (50 bytes)
//    2  offset of the stored pixel map (4)        0  base, not used (4)
//    6  offset of the pixels (4)                  4  row bytes (2), bounds (8)
//   10  expanded data, 0 (4)                     14  storage, pack type (2 each), pack size (4)
//   14  expanded depth (2)                       22  horizontal, vertical resolution (4 each)
//   16  expansion info, 0 (4)                    30  pixel type, pixel size (2 each)
//   20  'ppat': one-bit pattern (8)              34  component count, size (2 each)
//   20  'crsr': image, mask (32 each),           38  pixel format (4)
//       hot spot (4, host order by now),         42  offset of the stored colour table (4)
//       not used (4), colour seed (4)            46  link, not used (4)
//
// The colour table: seed (4), flags, last index (2 each), entries of value, red, green, blue (2
// each). The pixels reach to its offset.

#include <lumenfold/resources.h>

#include "drawing/colors/colors.h"
#include "drawing/geometry/stored_rectangles.h"
#include "drawing/ports/drawing_state.h"
#include "drawing/ports/pattern_types.h"
#include "drawing/ports/pixel_maps.h"
#include "drawing/ports/ports.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "storage/byte_order.h"

namespace lumenfold {
namespace {

constexpr Rectangle patternCell{0, 0, 8, 8};

/// Frees what patterns and cursors have in common, and the record.
template <typename Record>
void disposeParts(Record** pattern) {
  if (!pattern) return;
  DisposePixelMap((*pattern)->map);
  destroyRecord((*pattern)->data);
  destroyRecord((*pattern)->expandedData);
  destroyRecord((*pattern)->expansionInfo);
  DestroyHandle(asHandle(pattern));
}

void disposePixelPattern(PixelPattern** pattern) {
  if (!pattern) return;
  disposeParts(pattern);
  // From here the pattern's handle is only compared, no longer followed. Colour ports that have it
  // get null, so that none of these fields keeps a dead handle.
  for (DrawingPort* port : drawingState().ports) {
    if (!port->isColor()) continue;
    for (const PatternField field : patternFields)
      if (pixelPatternOf(*port, field) == pattern) pixelPatternOf(*port, field) = nullptr;
  }
}

void disposeColorCursor(ColorCursor** cursor) { disposeParts(cursor); }

/// Gives a pattern its handles besides the map; answers whether it has them all.
bool addPatternData(PixelPattern** pattern, std::int32_t dataSize) {
  const Handle data = AllocateClearedHandle(dataSize);
  const Handle expanded = AllocateHandle(0);
  const Handle info = AllocateClearedHandle(sizeof(PatternExpansion));
  // The reference is taken after the last allocation, which could have moved the record. Handles
  // that were made are stored even if another is missing, so that disposeParts can free them.
  PixelPattern& record = **pattern;
  record.data = data;
  record.expandedData = expanded;
  record.expansionInfo = info;
  // -1 is no real depth, which marks the pattern as not yet expanded for a destination.
  record.expandedDepth = -1;
  return record.map && data && expanded && info;
}

PixelPattern** newPixelPattern() {
  PixelPattern** pattern = newClearedRecord<PixelPattern>();
  if (pattern) {
    PixelMap** map = NewPixelMap();
    (*pattern)->map = map;
    (*pattern)->type = patternType::pixels;
    (*pattern)->oneBitPattern = drawingGlobals().grey;
    if (addPatternData(pattern, sizeof(BitPattern8))) return pattern;
    disposeParts(pattern);
  }
  // Set after disposeParts, since DisposePixelMap in it clears the drawing error.
  setDrawingError(memoryFullError);
  return nullptr;
}

void copyPixelPattern(PixelPattern** source, PixelPattern** destination) {
  if (!source || !destination || source == destination) return;
  (*destination)->type = (*source)->type;
  (*destination)->expandedDepth = (*source)->expandedDepth;
  (*destination)->oneBitPattern = (*source)->oneBitPattern;
  // CopyPixelMap clears and sets the drawing error itself, so its outcome is picked up at once and
  // the first error is the one reported; the remaining parts are copied even after a failure.
  CopyPixelMap((*source)->map, (*destination)->map);
  ErrorCode error = drawingError();
  for (Handle PixelPattern::*part :
       {&PixelPattern::data, &PixelPattern::expandedData, &PixelPattern::expansionInfo}) {
    Handle copy = (*destination)->*part;
    const ErrorCode partError = copyHandleContents((*source)->*part, &copy);
    (*destination)->*part = copy;
    if (error == noError) error = partError;
  }
  setDrawingError(error);
}

/// An 8 x 8 cell without pixels of its own in the map.
void setPatternMap(PixelMap& map, int pixelSize) {
  map.base = nullptr;
  // Eight pixels across take as many bytes as a pixel has bits: 2 bits make a row of 2 bytes.
  map.rowBytes = static_cast<std::uint16_t>(pixelSize);
  map.bounds = patternCell;
  map.packType = 0;
  map.packSize = 0;
  map.horizontalResolution = map.verticalResolution = screenResolution;
  setPixelLayout(map, 0, pixelSize);
}

void makeRGBPattern(PixelPattern** pattern, const RGBTriple* given) {
  if (!pattern) return;
  const RGBTriple color = *given;  // it may lie in a table that moves
  ColorLookupTable** colors = (*(*pattern)->map)->colorTable;
  const Handle data = (*pattern)->data;
  // Entries 0 to 3 are for the four pixel indices, and entry 4 keeps the colour asked for. Both
  // resizes come before any write, so a failure leaves the type and the map's description as they
  // were.
  ResizeHandle(asHandle(colors), colorTableSize(5));
  ErrorCode error = GetMemoryErrorWord();
  if (error == noError) {
    ResizeHandle(data, 16);
    error = GetMemoryErrorWord();
  }
  if (error != noError) return setDrawingError(error);

  const std::uint32_t seed = newColorSeed();
  (*colors)->seed = seed;
  (*colors)->flags = 0;
  (*colors)->lastIndex = 4;
  (*colors)->entries[4] = {4, color};  // the others come with the expansion
  // 2 x 2 cells of the indices 0 to 3
  auto* rows = static_cast<std::uint8_t*>(*data);
  // 0x11 is the indices 0 1 0 1 and 0xBB is 2 3 2 3. Bit 1 of i changes every two bytes, so the
  // two kinds of row take turns and each cell holds all four indices.
  for (int i = 0; i < 16; ++i) rows[i] = i & 2 ? 0xBB : 0x11;

  PixelMap& map = *(*(*pattern)->map);
  setPatternMap(map, 2);
  destroyRecord(map.link);
  (*(*pattern)->map)->link = nullptr;
  (*pattern)->type = patternType::oneColor;
  (*pattern)->expandedDepth = -1;
  (*pattern)->oneBitPattern = drawingGlobals().grey;
}

}  // namespace

RGBTriple colorOfPattern(PixelPattern** pattern) {
  // The entry where makeRGBPattern keeps the colour, behind the four that pixels use.
  constexpr std::size_t place = 4;
  const auto colors = entriesOf((*(*pattern)->map)->colorTable);
  return colors.size() > place ? colors[place].color : RGBTriple{};
}

// ---- Reading resources -------------------------------------------------------------------------

StoredPixelMap readPixelMap(BigEndianReader& in) {
  StoredPixelMap stored{};
  PixelMap& map = stored.map;
  // The stored base is passed over, as is the link at the end, so base, link and colour table stay
  // null and no number from the resource ends up as an address.
  in.skip(4);
  map.rowBytes = in.u16();
  map.bounds = readRectangle(in);
  map.storage = in.u16();
  map.packType = in.u16();
  map.packSize = in.i32();
  map.horizontalResolution = in.i32();
  map.verticalResolution = in.i32();
  map.pixelType = in.u16();
  map.pixelSize = in.u16();
  map.componentCount = in.u16();
  map.componentSize = in.u16();
  map.format = in.u32();
  stored.colorTableOffset = in.u32();
  in.skip(4);
  return stored;
}

ColorLookupTable** readColorTable(BigEndianReader& in) {
  in.skip(4);  // the copy takes a seed of its own
  const std::uint16_t flags = in.u16();
  const std::int16_t last = in.i16();
  constexpr std::size_t storedEntry = 8;
  // A last index of -1 is an empty table. The size is tested before anything is allocated: a last
  // index of 3 needs 32 bytes, and the entries below can then be read without further tests.
  if (in.failed() || last < -1 || in.remaining() < (last + std::size_t{1}) * storedEntry)
    return nullptr;
  ColorLookupTable** table = newColorTable(last + 1);
  if (!table) return nullptr;
  (*table)->seed = newColorSeed();
  (*table)->flags = flags;
  for (ColorEntry& entry : entriesOf(table)) {
    entry.value = in.u16();
    entry.color.red = in.u16();
    entry.color.green = in.u16();
    entry.color.blue = in.u16();
  }
  return table;
}

namespace {

/// Reads what patterns and cursors share into a cleared record. The record owns what was made, also
/// after a failure.
template <typename Record>
bool readSharedParts(std::span<const std::uint8_t> resource, Record** record) {
  BigEndianReader in(resource);
  (*record)->type = in.u16();
  // Initializers in one declaration run from left to right, so the map's offset is read before the
  // pixels' offset, as they are stored.
  const std::uint32_t mapOffset = in.u32(), dataOffset = in.u32();
  in.skip(4);
  (*record)->expandedDepth = in.i16();

  in.seek(mapOffset);
  const StoredPixelMap stored = readPixelMap(in);
  const bool indexed = stored.map.pixelType != 16;
  const auto rowBytes = std::uint64_t{stored.map.rowBytes} & 0x7FFF;
  const int height = stored.map.bounds.bottom - stored.map.bounds.top;
  // A rectangle upside down counts as having no rows. This size is used just for direct pixels
  // without a colour table: 16 row bytes and 8 rows make 128 bytes.
  std::uint64_t dataSize = rowBytes * static_cast<std::uint64_t>(std::max(height, 0));
  if (indexed || stored.colorTableOffset != 0) {
    if (stored.colorTableOffset < dataOffset) return false;
    dataSize = stored.colorTableOffset - dataOffset;
  }
  in.seek(dataOffset);
  const std::span<const std::uint8_t> pixels = in.take(dataSize);
  if (in.failed()) return false;

  // Each part is stored in the record as soon as it is made, so after a later failure refuse can
  // reach and free it.
  PixelMap** map = newClearedRecord<PixelMap>();
  (*record)->map = map;
  if (!map) return false;
  **map = stored.map;
  if (indexed) {
    in.seek(stored.colorTableOffset);
    ColorLookupTable** colors = readColorTable(in);
    (*map)->colorTable = colors;
    if (!colors) return false;
  }
  const Handle data = AllocateHandle(static_cast<std::int32_t>(pixels.size()));
  (*record)->data = data;
  const Handle expanded = AllocateClearedHandle(2);
  (*record)->expandedData = expanded;
  if (!data || !expanded) return false;
  if (!pixels.empty()) std::memcpy(*data, pixels.data(), pixels.size());
  return true;
}

template <typename Record>
Record** refuse(Record** record) {
  if (record) disposeParts(record);
  const ErrorCode error = GetMemoryErrorWord();
  // Set last, since disposeParts clears the drawing error by way of DisposePixelMap. Without a
  // memory error to report, the resource itself is blamed.
  setDrawingError(error != noError ? error : parameterError);
  return nullptr;
}

// Both kinds share their first 20 bytes. A pattern adds 8, which makes 28; a cursor adds 32, 32,
// 4, 4 and 4, which makes 96.
constexpr std::size_t patternHeader = 28, cursorHeader = 96, ownFields = 20;

}  // namespace

PixelPattern** readPixelPattern(std::span<const std::uint8_t> resource) {
  if (resource.size() < patternHeader) return refuse<PixelPattern>(nullptr);
  PixelPattern** pattern = newClearedRecord<PixelPattern>();
  if (!pattern || !readSharedParts(resource, pattern)) return refuse(pattern);
  const Handle info = AllocateClearedHandle(sizeof(PatternExpansion));
  if (!info) return refuse(pattern);
  (*pattern)->expansionInfo = info;
  (*pattern)->expandedDepth = -1;
  std::memcpy(&(*pattern)->oneBitPattern, &resource[ownFields], sizeof(BitPattern8));
  return pattern;
}

ColorCursor** readColorCursor(std::span<const std::uint8_t> resource) {
  if (resource.size() < cursorHeader) return refuse<ColorCursor>(nullptr);
  ColorCursor** cursor = newClearedRecord<ColorCursor>();
  if (!cursor || !readSharedParts(resource, cursor)) return refuse(cursor);
  // Image, mask and hot spot are taken over as bytes, without the reader, as the hot spot is in
  // host order already.
  std::memcpy(&(*cursor)->oneBitCursor, &resource[ownFields], sizeof(CursorImage));
  (*cursor)->colorSeed = newColorSeed();
  return cursor;
}

namespace {

template <auto Read>
auto readResource(FourCharacterCode type, std::int16_t id) {
  using Result = decltype(Read({}));
  const Handle resource = LoadResourceById(type, id);
  // The handle can be there with no block behind it, so both are tested; no drawing error is set
  // here for a resource that is not found.
  if (!resource || !*resource) return Result{nullptr};
  // The reader works on plain pointers into the resource while the parts are being allocated, so
  // the block must not move.
  const LockedHandle locked(resource);
  return Read({static_cast<const std::uint8_t*>(*resource),
               static_cast<std::size_t>(GetHandleLength(resource))});
}

PixelPattern** getPixelPatternResource(std::int16_t id) {
  return readResource<readPixelPattern>("ppat"_4cc, id);
}

ColorCursor** getColorCursorResource(std::int16_t id) {
  return readResource<readColorCursor>("crsr"_4cc, id);
}

// ---- Patterns in a port ------------------------------------------------------------------------

/// A pattern that the library keeps for a port: 8 bytes, black on white.
PixelPattern** newLibraryPattern() {
  PixelPattern** pattern = NewPixelPattern();
  if (!pattern) return nullptr;
  PixelMap** map = (*pattern)->map;
  ColorLookupTable** colors = (*map)->colorTable;
  // NewPixelPattern has given the map a table, so this refills that handle and nothing has to be
  // stored back. Each library pattern thus has its own copy of the greys.
  if (const ErrorCode error = copyHandleContents(drawingState().greys[0], &colors)) {
    DisposePixelPattern(pattern);
    setDrawingError(error);
    return nullptr;
  }
  setPatternMap(**map, 1);
  (*pattern)->type = patternType::bits;
  return pattern;
}

BitPattern8& oneBitField(DrawingPort& port, PatternField field) {
  return field == PatternField::pen    ? port.penPattern
         : field == PatternField::back ? port.backPattern
                                       : port.fillPattern;
}

/// One RGB colour on a one-bit port, from black to white; each row of four is drawn twice.
constexpr std::uint8_t ditherRows[8][4] = {{0xFF, 0xFF, 0xFF, 0xFF}, {0xFF, 0x77, 0xFF, 0xDD},
                                           {0x55, 0xFF, 0x55, 0xFF}, {0x55, 0xBB, 0x55, 0xEE},
                                           {0x55, 0xAA, 0x55, 0xAA}, {0x55, 0x22, 0xFF, 0x88},
                                           {0x00, 0x22, 0x00, 0x88}, {0x00, 0x00, 0x00, 0x00}};

BitPattern8 approximate(PixelPattern** pattern) {
  // makeRGBPattern gives each one-colour pattern the same grey as its one-bit pattern, which says
  // nothing of the colour, so a dither is chosen by brightness instead.
  if ((*pattern)->type != patternType::oneColor) return (*pattern)->oneBitPattern;
  const RGBTriple c = colorOfPattern(pattern);
  // The weights add up to 65534, so white comes to just under 2^32 and the top three bits are a
  // step from 0 to 7: pure green gives 4, the rows 0x55 and 0xAA.
  const std::uint64_t luminance = 19660ull * c.red + 38666ull * c.green + 7208ull * c.blue;
  const auto& rows = ditherRows[std::min<std::uint64_t>(luminance >> 29, 7)];
  BitPattern8 result;
  for (int row = 0; row < 8; ++row) result.rows[row] = rows[row & 3];
  return result;
}

}  // namespace

void setPatternField(DrawingPort& port, PatternField field, const BitPattern8& given) {
  const BitPattern8 bytes = given;  // it may lie in a handle that moves
  if (!port.isColor()) {
    oneBitField(port, field) = bytes;
    return;
  }
  PixelPattern**& place = pixelPatternOf(port, field);
  // A pattern of the library's own type is reused and overwritten. One that a client has set is
  // left to the client: it is replaced here, not freed.
  if (!place || (*place)->type != patternType::bits) {
    PixelPattern** fresh = newLibraryPattern();
    // On failure the port keeps what it had; newLibraryPattern has set the reason.
    if (!fresh) return;
    place = fresh;
  }
  (*place)->oneBitPattern = bytes;
  (*place)->expandedDepth = -1;
  // The map is one bit deep with rows of 1 byte, so the 8 bytes are the pixels as they stand.
  std::memcpy(*(*place)->data, &bytes, sizeof bytes);
}

void setPatternField(DrawingPort& port, PatternField field, PixelPattern** pattern) {
  if (!port.isColor()) {
    if (pattern) oneBitField(port, field) = approximate(pattern);
    return;
  }
  PixelPattern**& place = pixelPatternOf(port, field);
  // Setting the same pattern again must stop here, or a library pattern would be freed and then
  // stored.
  if (place == pattern) return;
  // Only a library pattern belongs to the port. DisposePixelPattern also clears the port fields
  // that hold it, so the new pattern is stored after it.
  if (place && (*place)->type == patternType::bits) DisposePixelPattern(place);
  place = pattern;
}

namespace {

constexpr Implementation operations[] = {
    implements<NewPixelPattern, clearing<newPixelPattern>>(),
    implements<DisposePixelPattern, clearing<disposePixelPattern>>(),
    implements<CopyPixelPattern, clearing<copyPixelPattern>>(),
    implements<MakeRGBPattern, clearing<makeRGBPattern>>(),
    implements<GetPixelPatternResource, clearing<getPixelPatternResource>>(),
    implements<GetColorCursorResource, clearing<getColorCursorResource>>(),
    implements<DisposeColorCursor, clearing<disposeColorCursor>>(),
};
const OperationList pixelPatternOperations{operations};

}  // namespace
}  // namespace lumenfold
