// The opcodes of played pictures that have pixels: patterns and copies.

#include <lumenfold/memory.h>
#include <lumenfold/transfers.h>

#include <algorithm>

#include "drawing/pictures/picture_player.h"
#include "drawing/ports/pattern_types.h"
#include "frame/memory.h"

namespace lumenfold {

// ---- Patterns ----------------------------------------------------------------------------------

/// The port's patterns are the player's: it frees the one that goes.
void PicturePlayer::setPattern(PatternField field, PixelPattern** pattern) {
  // Without colour the handle goes to setPatternField and is freed right after, so callers give up
  // the pattern in either branch.
  if (!port_.isColor()) {
    if (pattern) setPatternField(port_, field, pattern);
    DisposePixelPattern(pattern);
    return;
  }
  // The new handle, or null, is in the port before the old one is freed.
  DisposePixelPattern(std::exchange(pixelPatternOf(port_, field), pattern));
}

/// Reads map, colours and rows into a new pattern.
static void readPatternPixels(PixelPattern** pattern) {
  PixelMap stored = readPixelMap(ColorTableFollows::always);
  const StoredRows rows = storedRowsOf(stored);
  const int height = heightOf(stored.bounds);
  // A table that was read replaces the pattern's own, otherwise the pattern's own is kept. This
  // comes before the check for errors, so the table already belongs to the pattern if that check
  // returns.
  if (stored.colorTable) {
    DestroyHandle(asHandle(std::exchange((*(*pattern)->map)->colorTable, stored.colorTable)));
  } else {
    stored.colorTable = (*(*pattern)->map)->colorTable;
  }
  if (drawingError() != noError) return;
  stored.link = (*(*pattern)->map)->link;
  **(*pattern)->map = stored;
  const Handle data = (*pattern)->data;
  const std::int64_t size = std::int64_t{height} * static_cast<std::int64_t>(rows.rowBytes);
  ResizeHandle(data, static_cast<std::int32_t>(size));
  if (const ErrorCode error = GetMemoryErrorWord()) return setDrawingError(error);
  // The rows are read through a plain pointer into the block, which must not move meanwhile.
  const LockedHandle locked(data);
  readPixelRows(rows, height, static_cast<std::uint8_t*>(*data));
}

void PicturePlayer::readPixelPattern(PatternField field) {
  const auto type = readPicture<std::uint16_t>();
  const auto bits = readPicture<BitPattern8>();
  if (failed()) return;
  PixelPattern** const pattern = NewPixelPattern();
  if (!pattern) return;
  (*pattern)->oneBitPattern = bits;
  // These two types have a pixel map and its rows behind the 8 bytes; anything else is read as one
  // RGB colour.
  if (type == patternType::pixels || type == patternType::ditheredPixels) {
    (*pattern)->type = type;
    readPatternPixels(pattern);
  } else {
    const auto color = readPicture<RGBTriple>();
    if (!failed()) MakeRGBPattern(pattern, &color);
  }
  if (!failed()) return setPattern(field, pattern);
  // Disposing may change the drawing result, so the error is kept and put back afterwards.
  const ErrorCode error = drawingError();
  DisposePixelPattern(pattern);
  setDrawingError(error);
}

// ---- Pixels ------------------------------------------------------------------------------------

void PicturePlayer::drawBits(bool hasPlaceholder, bool hasMask) {
  if (hasPlaceholder) skipPictureData(4);
  PixelMap map = readPixelMap(ColorTableFollows::indexedPixels);
  const auto from = readPicture<Rectangle>(), to = readPicture<Rectangle>();
  const auto mode = readPicture<std::int16_t>();
  ScanRegion** const mask = hasMask ? readPictureRegion() : nullptr;
  if (mask) MapRegionBetweenRects(mask, &frame_, &destination_);
  readPixelBands(map, from, [&](const Rectangle& band) {
    // Each band is mapped by the whole source rectangle, not by its own, so that neighbouring
    // bands meet in the destination.
    const Rectangle bandTo = mapRectangle(band, from, mapped(to));
    TransferBits(&map, &port_.bitmap, &band, &bandTo, mode, mask);
  });
  // Both records were made for this one copy and are released after a failed read too.
  destroyRecord(mask);
  destroyRecord(map.colorTable);
}

namespace {

/// Memory for as many rows as there is room for.
class BandMemory {
 public:
  // Asks for all rows first, then for half as many, rounded up, down to ten: 100, 50, 25, 13, 10.
  // If that fails too, pixels stays null. A height of ten or less gets a single attempt.
  BandMemory(std::size_t rowBytes, int height) : rows(height) {
    constexpr int fewestRows = 10;
    while (!(pixels = AllocatePointer(static_cast<std::int32_t>(rowBytes) * rows)) &&
           rows > fewestRows)
      rows = std::max((rows + 1) / 2, fewestRows);
  }
  ~BandMemory() {
    if (pixels) DisposePointerBlock(pixels);
  }
  BandMemory(const BandMemory&) = delete;

  int rows;
  void* pixels;
};

}  // namespace

void readPixelBands(PixelMap& map, const Rectangle& from,
                    const std::function<void(const Rectangle& band)>& draw) {
  if (drawingError() != noError) return;
  // Nothing to draw, but the stored rows must still be passed to reach the next opcode.
  if (isEmpty(map.bounds)) return skipPixelRows(storedRowsOf(map), heightOf(map.bounds));
  // Taken before the loop narrows map.bounds to one band after another.
  const StoredRows stored = storedRowsOf(map);
  const Rectangle whole = map.bounds;
  const BandMemory memory(stored.rowBytes, heightOf(whole));
  if (!memory.pixels) return setDrawingError(memoryFullError);
  map.base = static_cast<std::uint8_t*>(memory.pixels);
  // With 100 rows and memory for 40, the bands are 0 to 40, 40 to 80 and 80 to 100. Each starts at
  // map.base, which is valid only until this function returns.
  for (int top = whole.top; top < whole.bottom && drawingError() == noError; top += memory.rows) {
    map.bounds.top = static_cast<std::int16_t>(top);
    map.bounds.bottom = static_cast<std::int16_t>(std::min(top + memory.rows, int{whole.bottom}));
    if (!readPixelRows(stored, heightOf(map.bounds), map.base)) return;
    Rectangle band = from;
    // Rows outside the source rectangle are read all the same, to keep the place in the data, but
    // not drawn.
    band.top = std::max(from.top, map.bounds.top);
    band.bottom = std::min(from.bottom, map.bounds.bottom);
    if (!isEmpty(band)) draw(band);
  }
}

}  // namespace lumenfold
