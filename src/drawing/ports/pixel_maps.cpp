/*
 * Makes, copies and frees pixel maps together with the colour table and link that each owns. A new
 * map takes its description from the current device but gets handles of its own, and a copy fills
 * the handles that the destination has, so the two maps share no table. Both ways of copying run
 * through copyFields and copyHandleContents and leave the first error in the drawing error. Blocks
 * may move at an allocation, so results are stored into records after it.
 */
#include "drawing/ports/pixel_maps.h"

#include "drawing/colors/colors.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/drawing_state.h"
#include "frame/memory.h"
#include "frame/operations.h"

namespace lumenfold {

void setPixelLayout(PixelMap& map, FourCharacterCode format, int pixelSize) {
  const bool direct = pixelSize >= 16;
  map.format = format;
  map.pixelSize = static_cast<std::uint16_t>(pixelSize);
  map.pixelType = direct ? 16 : 0;
  map.componentCount = direct ? 3 : 1;
  // Direct pixels have three components: 16 bits give 5 each, 24 and 32 give 8. An indexed pixel
  // is one component as wide as itself.
  map.componentSize = static_cast<std::uint16_t>(!direct ? pixelSize : pixelSize == 16 ? 5 : 8);
}

PixelMapLink** newPixelMapLink() {
  PixelMapLink** link = newClearedRecord<PixelMapLink>();
  if (link) (*link)->size = sizeof(PixelMapLink);
  return link;
}

ErrorCode copyHandleContents(Handle source, Handle* destination) {
  if (!source) return noError;
  const std::int32_t length = GetHandleLength(source);
  if (!*destination) *destination = AllocateEmptyHandle();
  if (!*destination) return memoryFullError;
  ResizeHandle(*destination, length);
  if (const ErrorCode error = GetMemoryErrorWord()) return error;
  if (length > 0) std::memcpy(**destination, *source, static_cast<std::size_t>(length));
  return noError;
}

std::uint8_t* pixelAddress(const PixelMap& map) {
  // With handle storage the base is the handle itself, so one more step leads to the pixels, and
  // the address holds only until that block moves.
  return map.storage == handleStorage && map.base ? *reinterpret_cast<std::uint8_t**>(map.base)
                                                  : map.base;
}

namespace {

void disposePixelMap(PixelMap** map) {
  if (!map) return;
  destroyRecord((*map)->colorTable);
  destroyRecord((*map)->link);
  destroyRecord(map);
}

PixelMap** newPixelMap() {
  PixelMap** map = newClearedRecord<PixelMap>();
  ColorLookupTable** colors = map ? newClearedRecord<ColorLookupTable>(colorTableSize(2)) : nullptr;
  PixelMapLink** link = colors ? newPixelMapLink() : nullptr;
  // Each allocation above is tried only if the one before worked, so a link means that all three
  // are there.
  if (!link) {
    destroyRecord(colors);
    destroyRecord(map);
    setDrawingError(memoryFullError);
    return nullptr;
  }
  const PixelMap& model = mapOf(currentDevice());
  **map = model;
  (*map)->storage = plainStorage;
  (*map)->horizontalResolution = (*map)->verticalResolution = screenResolution;
  (*map)->colorTable = colors;
  (*map)->link = link;
  if (model.link) (*link)->flags = (*model.link)->flags & ~linkNeedsWindowSystem;
  return map;
}

/// The destination keeps its own handles; what is in them becomes the source's.
ErrorCode copyFields(PixelMap source, PixelMap* destination) {
  ColorLookupTable** colors = destination->colorTable;
  PixelMapLink** link = destination->link;
  ErrorCode error = copyHandleContents(source.colorTable, &colors);
  if (error == noError) error = copyHandleContents(source.link, &link);
  source.colorTable = colors;
  source.link = link;
  *destination = source;
  return error;
}

void copyPixelMapRecord(const PixelMap* source, PixelMap* destination) {
  setDrawingError(copyFields(*source, destination));
}

void copyPixelMap(PixelMap** source, PixelMap** destination) {
  if (!source || !destination || source == destination) return;
  PixelMap result = **destination;  // the handles' blocks may move meanwhile
  // The result is stored after an error as well: a handle that was missing and has just been made
  // would otherwise have no owner.
  setDrawingError(copyFields(**source, &result));
  **destination = result;
}

constexpr Implementation operations[] = {
    implements<NewPixelMap, clearing<newPixelMap>>(),
    implements<DisposePixelMap, clearing<disposePixelMap>>(),
    implements<CopyPixelMap, clearing<copyPixelMap>>(),
    implements<CopyPixelMapRecord, clearing<copyPixelMapRecord>>(),
};
const OperationList pixelMapOperations{operations};

}  // namespace
}  // namespace lumenfold
