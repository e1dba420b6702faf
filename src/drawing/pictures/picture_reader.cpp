/*
 * Pulls the bytes of the picture being played out of the current port's getPictureData procedure
 * and turns them into regions, polygons, pixel maps and rows of pixels. Everything here goes
 * through readPictureData, which moves the shared pictureReadPosition on and does nothing once
 * drawingError is set, so a function can read several fields and check for failure once. For
 * pixels, readPixelMap comes first; the StoredRows that describe its rows then go to readPixelRows
 * or skipPixelRows, which must consume the same bytes so that the next opcode is found.
 */
#include "drawing/pictures/picture_reader.h"

#include <lumenfold/memory.h>

#include <algorithm>
#include <utility>

#include "drawing/colors/colors.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/ports/pixel_formats.h"
#include "drawing/ports/pixel_maps.h"
#include "drawing/ports/ports.h"

namespace lumenfold {

// The procedure takes a signed 16-bit count, so long reads go in pieces: 40000 bytes are fetched
// as 16384, 16384 and 7232. An error set during one piece ends the loop before the next.
void readPictureData(void* destination, std::int32_t count) {
  constexpr std::int32_t largestPiece = 16384;
  const auto get = procedureOf<&DrawingProcRecord::getPictureData>(*currentPort());
  auto* to = static_cast<std::uint8_t*>(destination);
  while (count > 0 && drawingError() == noError) {
    const std::int32_t piece = std::min(count, largestPiece);
    get(to, static_cast<std::int16_t>(piece));
    drawingState().pictureReadPosition += piece;
    to += piece;
    count -= piece;
  }
}

// Skipping is reading into a scratch buffer, so the port's procedure and the read position stay in
// step: 600 bytes go as 256, 256 and 88.
void skipPictureData(std::uint32_t count) {
  std::uint8_t ignored[256];
  while (count > 0 && drawingError() == noError) {
    const std::uint32_t piece = std::min<std::uint32_t>(count, sizeof ignored);
    readPictureData(ignored, static_cast<std::int32_t>(piece));
    count -= piece;
  }
}

static bool failed() { return drawingError() != noError; }

// ---- Regions and polygons ----------------------------------------------------------------------

/// A record of 16-bit numbers that begins with its size and a box.
template <typename Record>
static Record** readSizedRecord() {
  // The size word itself takes 2 bytes and the box 8.
  constexpr std::uint16_t smallest = 10;
  const auto size = readPicture<std::uint16_t>();
  if (failed()) return nullptr;
  if (size < smallest || size % 2 != 0) {
    setDrawingError(parameterError);
    return nullptr;
  }
  const Handle handle = AllocateHandle(size);
  if (!handle) {
    // The body is passed over before the error is set, since with an error set nothing more would
    // be read.
    skipPictureData(size - 2u);
    setDrawingError(memoryFullError);
    return nullptr;
  }
  // The size counts its own word, which is already read, so a size of 10 leaves 8 bytes. If this
  // read fails the handle is still returned, and the callers must check for the error and free it.
  std::vector<std::uint8_t> stored(size - 2u);
  readPictureData(stored.data(), static_cast<std::int32_t>(stored.size()));
  auto* words = static_cast<std::uint16_t*>(*handle);
  *words++ = size;
  for (std::size_t i = 0; i < stored.size(); i += 2)
    *words++ = loadBigEndian<std::uint16_t>(&stored[i]);
  return reinterpret_cast<Record**>(handle);
}

// No words behind the box means a plain rectangle. Otherwise each line is its vertical position,
// its points and an end mark, and one more end mark closes the region: 5, 10, 20, end, end is
// accepted. Without the last mark the words run out and the answer is false.
bool hasSoundLines(const ScanRegion& region) {
  std::span<const std::int16_t> words(region.lines, (region.size - rectangularRegionSize) / 2u);
  if (words.empty()) return true;
  // Starts one below the 16-bit range, so that the first line may have any position.
  for (int last = INT16_MIN - 1; !words.empty() && words[0] != endOfScanLine;) {
    const auto end = std::find(words.begin() + 1, words.end(), endOfScanLine);
    // The distance to the end mark includes the position word, so an even number of points makes
    // it odd: 3 for 5, 10, 20, end.
    if (words[0] <= last || end == words.end() || (end - words.begin()) % 2 == 0) return false;
    last = words[0];
    words = words.subspan(static_cast<std::size_t>(end - words.begin()) + 1);
  }
  return !words.empty();
}

ScanRegion** readPictureRegion() {
  ScanRegion** const region = readSizedRecord<ScanRegion>();
  if (!region) return nullptr;
  if (!failed() && !hasSoundLines(**region)) setDrawingError(parameterError);
  if (!failed()) return region;
  // Kept across the disposal, so that the caller sees why the reading failed whatever disposal
  // does to the error.
  const ErrorCode error = drawingError();
  DisposeRegionHandle(region);
  setDrawingError(error);
  return nullptr;
}

Polygon** readPicturePolygon() {
  Polygon** const polygon = readSizedRecord<Polygon>();
  if (!polygon || !failed()) return polygon;
  DestroyHandle(asHandle(polygon));
  return nullptr;
}

// ---- Pixels ------------------------------------------------------------------------------------

static ColorLookupTable** readColorTable() {
  constexpr std::uint32_t firstOwnSeed = 256;
  const auto seed = readPicture<std::uint32_t>();
  const auto flags = readPicture<std::uint16_t>();
  const auto last = readPicture<std::int16_t>();
  if (failed()) return nullptr;
  // The count is stored as the index of the last entry, so -1 is an empty table and 255 means 256
  // entries.
  if (last < -1) {
    setDrawingError(parameterError);
    return nullptr;
  }
  ColorLookupTable** const table = newColorTable(last + 1);
  if (!table) return nullptr;
  (*table)->seed = seed < firstOwnSeed ? seed : newColorSeed();
  (*table)->flags = flags;
  // An error part way ends the loop but the table is still returned, so it reaches the caller in
  // the map and can be freed.
  for (int i = 0; i <= last && !failed(); ++i) {
    const auto value = readPicture<std::uint16_t>();
    const auto color = readPicture<RGBTriple>();
    (*table)->entries[i] = {value, color};
  }
  return table;
}

/// Maps that the library can draw.
static bool isSound(const PixelMap& map) {
  // A row must also have room for its pixels: 100 pixels of 4 bits are 400 bits and need at least
  // 50 bytes per row.
  constexpr int sizes[] = {1, 2, 4, 8, 16, 24, 32};
  const std::int64_t width = widthOf(map.bounds), height = heightOf(map.bounds);
  const int rowBytes = map.bytesPerRow();
  return width >= 0 && height >= 0 && rowBytes < rowBytesEnd &&
         std::ranges::find(sizes, map.pixelSize) != std::end(sizes) &&
         width * map.pixelSize <= std::int64_t{rowBytes} * 8;
}

PixelMap readPixelMap(ColorTableFollows follows, std::uint32_t* tableField) {
  PixelMap map{};
  map.rowBytes = readPicture<std::uint16_t>();
  map.bounds = readPicture<Rectangle>();
  // Holds for a bitmap, which has no further fields; a pixel map overwrites it below.
  map.pixelSize = 1;
  if (map.rowBytes & pixelMapFlag) {
    readPicture<std::uint16_t>();  // version
    map.packType = readPicture<std::uint16_t>();
    map.packSize = readPicture<std::int32_t>();
    map.horizontalResolution = readPicture<std::int32_t>();
    map.verticalResolution = readPicture<std::int32_t>();
    map.pixelType = readPicture<std::uint16_t>();
    map.pixelSize = readPicture<std::uint16_t>();
    map.componentCount = readPicture<std::uint16_t>();
    map.componentSize = readPicture<std::uint16_t>();
    map.format = readPicture<std::uint32_t>();
    const auto table = readPicture<std::uint32_t>();
    if (tableField) *tableField = table;
    skipPictureData(4);
    // A format that disagrees with the pixel size is replaced by the size, so later code can rely
    // on the two matching.
    if (bitsPerPixel(map.format) != map.pixelSize) map.format = map.pixelSize;
    if (follows == ColorTableFollows::always || map.pixelSize <= 8)
      map.colorTable = readColorTable();
  }
  const StoredRows rows = storedRowsOf(map);
  const bool soundRows =
      rows.packing != RowPacking::components || (rows.components >= 1 && rows.components <= 4);
  // The map is returned even after an error, and may then already hold a colour table to free.
  if (!failed() && (!isSound(map) || !soundRows)) setDrawingError(parameterError);
  return map;
}

/// Calls the function with each row's packed length.
template <typename Function>
static void forEachPackedRow(const StoredRows& rows, int count, Function function) {
  // The function must consume exactly the given length, or the next row's length would be read
  // from the wrong place.
  for (int row = 0; row < count && !failed(); ++row) {
    const std::size_t length =
        rows.lengthSize() == 1 ? readPicture<std::uint8_t>() : readPicture<std::uint16_t>();
    if (!failed()) function(row, length);
  }
}

// Each 4-byte pixel is stored as 3 bytes, and its first byte is put back as 0. With 8 bytes per
// row, the stored a b c d e f becomes 0 a b c 0 d e f.
static void readRowsWithoutPad(const StoredRows& rows, int count, std::uint8_t* out) {
  std::vector<std::uint8_t> stored(rows.rowBytes / 4 * 3);
  for (int row = 0; row < count && !failed(); ++row, out += rows.rowBytes) {
    readPictureData(stored.data(), static_cast<std::int32_t>(stored.size()));
    std::fill_n(out, rows.rowBytes, std::uint8_t{0});
    for (std::size_t from = 0, to = 1; from < stored.size(); from += 3, to += 4)
      std::copy_n(&stored[from], 3, out + to);
  }
}

// The buffer must hold count times rowBytes bytes, whatever the packing, because rows are written
// at that spacing.
bool readPixelRows(const StoredRows& rows, int count, std::uint8_t* out) {
  if (rows.packing == RowPacking::none) {
    readPictureData(out, static_cast<std::int32_t>(rows.rowBytes) * count);
  } else if (rows.packing == RowPacking::withoutPad) {
    readRowsWithoutPad(rows, count, out);
  } else {
    std::vector<std::uint8_t> packed;
    forEachPackedRow(rows, count, [&](int row, std::size_t length) {
      packed.resize(length);
      readPictureData(packed.data(), static_cast<std::int32_t>(length));
      const std::span to(out + static_cast<std::size_t>(row) * rows.rowBytes, rows.rowBytes);
      // Bytes that the unpacking leaves unwritten are then 0 instead of old contents.
      std::ranges::fill(to, std::uint8_t{0});
      unpackPictureRow(rows, packed, to);
    });
  }
  return !failed();
}

void skipPixelRows(const StoredRows& rows, int count) {
  if (rows.lengthSize() != 0) {
    forEachPackedRow(rows, count, [](int, std::size_t length) {
      skipPictureData(static_cast<std::uint32_t>(length));
    });
  } else {
    // Rows without a length have a fixed stored size: with 8 bytes per row and no pad, 10 rows
    // take 60 bytes.
    const std::size_t stored =
        rows.packing == RowPacking::withoutPad ? rows.rowBytes / 4 * 3 : rows.rowBytes;
    skipPictureData(static_cast<std::uint32_t>(stored) * static_cast<std::uint32_t>(count));
  }
}

}  // namespace lumenfold
