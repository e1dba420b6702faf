/*
 * Turns pixel maps, rows and pixel patterns into the big-endian bytes that pictures hold, and
 * unpacks rows again. storedRowsOf derives from a map how its rows are stored, and the StoredRows
 * it returns steers packing and unpacking alike. The pack type and component count of a map
 * therefore have to be final before its record is written or its rows are packed, or the two would
 * disagree. Packed rows go to the open picture, or to a vector in the case of a pattern. Nothing
 * is kept between calls.
 */
#include "drawing/pictures/picture_pixels.h"

#include <algorithm>

#include "drawing/colors/colors.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/geometry/stored_rectangles.h"
#include "drawing/pictures/picture_recorder.h"
#include "drawing/pictures/run_length.h"
#include "drawing/ports/pattern_types.h"
#include "drawing/ports/pixel_maps.h"
#include "frame/memory.h"
#include "storage/byte_order.h"

namespace lumenfold {

StoredRows storedRowsOf(const BitmapRecord& pixels) {
  constexpr std::size_t fewestPackedBytes = 8;
  const std::size_t rowBytes = pixels.bytesPerRow();
  // Narrow rows are never packed, whatever the map's pack type says, so this test comes first.
  if (rowBytes < fewestPackedBytes) return {RowPacking::none, rowBytes, 0};
  // Has to stand before the cast: without the flag the record is a plain bitmap and has none of
  // the pixel map's fields.
  if (!(pixels.rowBytes & pixelMapFlag)) return {RowPacking::bytes, rowBytes, 0};
  const auto& map = static_cast<const PixelMap&>(pixels);
  if (map.pixelType != directPixels) return {RowPacking::bytes, rowBytes, 0};
  // Keeps the number within the enum: pack type 9 becomes unknown, while 0 to 4 stay what they
  // are.
  const int packType = std::min<int>(map.packType, static_cast<int>(RowPacking::unknown));
  return {static_cast<RowPacking>(packType), rowBytes, map.componentCount};
}

// Chooses a type that storedRowsOf reads back as the packing really used. A wide 32-bit map with
// pack type 0 is recorded as components, while one with withoutPad keeps it; 16-bit maps that
// aren't stored plain get words.
std::uint16_t recordedPackType(const PixelMap& map) {
  constexpr auto number = [](RowPacking packing) { return static_cast<std::uint16_t>(packing); };
  if (map.bytesPerRow() < 8) return number(RowPacking::none);
  if (map.packType == number(RowPacking::none)) return map.packType;
  if (map.pixelSize == 16) return number(RowPacking::words);
  return map.packType == number(RowPacking::withoutPad) ? map.packType
                                                        : number(RowPacking::components);
}

std::array<std::uint8_t, 46> storedPixelMap(const PixelMap& map, std::uint16_t version) {
  // Zeroed because the writes below end after 38 bytes and leave the last 8 untouched.
  std::array<std::uint8_t, 46> bytes{};
  BigEndianWriter out(bytes);
  out.u16(map.rowBytes | pixelMapFlag);
  writeRectangle(out, map.bounds);
  out.u16(version);
  out.u16(map.packType);
  out.i32(map.packSize);
  out.i32(map.horizontalResolution);
  out.i32(map.verticalResolution);
  out.u16(map.pixelType);
  out.u16(map.pixelSize);
  out.u16(map.componentCount);
  out.u16(map.componentSize);
  out.u32(map.format);
  return bytes;
}

// ---- Rows --------------------------------------------------------------------------------------

/// Byte 4 - components + i of every pixel is in plane i.
template <typename Function>
static void forEachComponentByte(const StoredRows& rows, Function function) {
  const std::size_t pixels = rows.rowBytes / 4;
  // With 16 row bytes and 3 components there are 4 pixels; for pixel 1 in plane 2 the plane index
  // is 2 * 4 + 1 = 9 and the row index 4 + 4 - 3 + 2 = 7. Byte 0 of each pixel is passed over.
  // There may be at most 4 components, or the row index of the first pixel would fall before the
  // row.
  for (std::size_t plane = 0; plane < rows.components; ++plane)
    for (std::size_t i = 0; i < pixels; ++i)
      function(plane * pixels + i, 4 * i + 4 - rows.components + plane);
}

void packPictureRow(const StoredRows& rows, const std::uint8_t* row,
                    std::vector<std::uint8_t>& out) {
  std::span<const std::uint8_t> plain(row, rows.rowBytes);
  if (rows.packing == RowPacking::none) {
    out.insert(out.end(), plain.begin(), plain.end());
    return;
  }
  if (rows.packing == RowPacking::withoutPad) {
    // Drops the first byte of each pixel, so 16 bytes become 12. The end is computed from data(),
    // because indexing one past the last byte would be out of range.
    for (std::size_t i = 0; i + 4 <= plain.size(); i += 4)
      out.insert(out.end(), &plain[i + 1], plain.data() + i + 4);
    return;
  }
  std::vector<std::uint8_t> planes;
  if (rows.packing == RowPacking::components) {
    planes.resize(rows.plainSize());
    forEachComponentByte(rows, [&](std::size_t to, std::size_t from) { planes[to] = plain[from]; });
    // The span now points into planes, which therefore has to live until the row is packed.
    plain = planes;
  }
  const std::size_t start = out.size(), data = start + rows.lengthSize();
  // Makes room for the longest possible result, which is trimmed below. Growing may move the
  // vector, so pointers into it are taken only afterwards.
  out.resize(data + packedSizeLimit(plain.size()));
  const std::uint8_t* const end = rows.packing == RowPacking::words
                                      ? packRunLength<2>(plain, &out[data])
                                      : packRunLength(plain, &out[data]);
  out.resize(static_cast<std::size_t>(end - out.data()));
  const std::size_t length = out.size() - data;
  // Written last, as the length is known only after packing. A length of 300 in two bytes is
  // stored as 0x01, 0x2C.
  BigEndianWriter prefix(&out[start], rows.lengthSize());
  if (rows.lengthSize() == 2) prefix.u8(static_cast<std::uint8_t>(length >> 8));
  prefix.u8(static_cast<std::uint8_t>(length));
}

template <std::size_t unit>
static void unpackRuns(std::span<const std::uint8_t> packed, std::span<std::uint8_t> row) {
  constexpr int noOperation = -128;
  while (!packed.empty() && !row.empty()) {
    // A header of 0 or more announces that many units plus one, to be copied; a negative one
    // repeats the next unit. FD 07 02 01 05 09 in units of one byte gives 07 four times, then 01
    // 05 09.
    const int header = static_cast<std::int8_t>(packed[0]);
    packed = packed.subspan(1);
    if (header == noOperation) continue;
    const bool repeats = header < 0;
    // A repeat needs its whole unit and ends the row without it. A copied run is instead cut to
    // the bytes that are left.
    if (repeats && packed.size() < unit) return;
    const std::size_t wanted = static_cast<std::size_t>(std::abs(header) + 1) * unit;
    // Runs are also cut at the end of the row, so surplus packed data is dropped.
    const std::size_t count = std::min({wanted, row.size(), repeats ? wanted : packed.size()});
    for (std::size_t i = 0; i < count; ++i) row[i] = packed[repeats ? i % unit : i];
    packed = packed.subspan(repeats ? unit : count);
    row = row.subspan(count);
  }
}

void unpackPictureRow(const StoredRows& rows, std::span<const std::uint8_t> packed,
                      std::span<std::uint8_t> row) {
  if (rows.packing == RowPacking::bytes) return unpackRuns<1>(packed, row);
  if (rows.packing == RowPacking::words) return unpackRuns<2>(packed, row);
  // The other packings have no run lengths to undo, and the row is left as it was.
  if (rows.packing != RowPacking::components) return;
  std::vector<std::uint8_t> planes(rows.plainSize());
  unpackRuns<1>(packed, planes);
  // The same index pairs as in packing, with their roles swapped. With 3 components byte 0 of each
  // pixel isn't written and keeps the zero of the cleared row.
  forEachComponentByte(rows, [&](std::size_t from, std::size_t to) { row[to] = planes[from]; });
}

template <typename Function>
static void forEachRow(const PixelMap& map, const std::uint8_t* pixels, Function function) {
  const std::size_t rowBytes = map.bytesPerRow();
  // An empty or inverted rectangle has no rows, and then the pixel pointer isn't used.
  for (int row = 0; row < heightOf(map.bounds); ++row, pixels += rowBytes) function(pixels);
}

void writePixelRows(const PixelMap& map, const std::uint8_t* pixels) {
  const StoredRows rows = storedRowsOf(map);
  std::vector<std::uint8_t> packed;
  forEachRow(map, pixels, [&](const std::uint8_t* row) {
    // One buffer serves all rows; without clearing it, each row would be written again with those
    // after it.
    packed.clear();
    packPictureRow(rows, row, packed);
    writePictureBytes(packed);
  });
}

// ---- Patterns ----------------------------------------------------------------------------------

namespace {

// Each value takes as many bytes as its type has, so the casts at the calls decide the stored
// layout.
template <typename... Values>
void append(std::vector<std::uint8_t>& bytes, Values... values) {
  const std::size_t start = bytes.size();
  bytes.resize(start + (sizeof(Values) + ...));
  BigEndianWriter out(&bytes[start], bytes.size() - start);
  (out.number(values), ...);
}

/// Readers expect one behind direct pixels, too.
void appendColorTable(std::vector<std::uint8_t>& bytes, ColorLookupTable** table) {
  constexpr ColorEntry black{};
  // Stands in for a missing or empty table. There is thus at least one entry, and the last index,
  // size minus one, can't wrap.
  std::span<const ColorEntry> entries(&black, 1);
  if (table && !entriesOf(table).empty()) entries = entriesOf(table);
  append(bytes, table ? (*table)->seed : 0, table ? (*table)->flags : std::uint16_t{0},
         static_cast<std::uint16_t>(entries.size() - 1));
  for (const ColorEntry& entry : entries)
    append(bytes, entry.value, entry.color.red, entry.color.green, entry.color.blue);
}

}  // namespace

std::vector<std::uint8_t> storedPixelPattern(PixelPattern** pattern) {
  std::vector<std::uint8_t> bytes;
  append(bytes, (*pattern)->type);
  const BitPattern8& bits = (*pattern)->oneBitPattern;
  for (const std::uint8_t row : bits.rows) append(bytes, row);
  // A copy, so that the corrections below don't reach the pattern itself.
  PixelMap map = **(*pattern)->map;
  if ((*pattern)->type == patternType::oneColor) {
    const RGBTriple color = colorOfPattern(pattern);
    append(bytes, color.red, color.green, color.blue);
    return bytes;
  }
  const auto data = bytesOf((*pattern)->data);
  const std::size_t rowBytes = map.bytesPerRow();
  // Data too short for all rows is stored as a map of height zero: 32 row bytes and 8 rows need
  // 256 bytes, and with 200 no row is written. The lower limit of 0 keeps a negative height from
  // becoming a huge size.
  if (data.size() < rowBytes * static_cast<std::size_t>(std::max(heightOf(map.bounds), 0)))
    map.bounds.bottom = map.bounds.top;
  if (map.pixelType == directPixels) {
    constexpr std::uint16_t redGreenBlue = 3, all = 4;
    // Set before the map is stored and before storedRowsOf is asked, since both go by the pack
    // type.
    map.packType = recordedPackType(map);
    // Patterns from files may claim anything.
    if (map.componentCount < 1 || map.componentCount > all) map.componentCount = redGreenBlue;
  }
  const auto stored = storedPixelMap(map, 0);
  bytes.insert(bytes.end(), stored.begin(), stored.end());
  appendColorTable(bytes, map.colorTable);
  const StoredRows rows = storedRowsOf(map);
  forEachRow(map, data.data(), [&](const std::uint8_t* row) { packPictureRow(rows, row, bytes); });
  return bytes;
}

}  // namespace lumenfold
