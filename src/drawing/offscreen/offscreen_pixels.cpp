// The pixels of offscreen worlds and screen buffers: locking, purging, addresses.

#include "drawing/colors/colors.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/offscreen/offscreen_worlds.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/pixel_formats.h"
#include "drawing/ports/pixel_maps.h"
#include "drawing/ports/ports.h"
#include "frame/memory.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

// Looks after the pixels behind pixel maps, whose base changes its meaning with the storage field:
// with handleStorage it is the handle itself, with lockedStorage the address of the locked block.
// Locking and unlocking turn one into the other, so base and storage must change together.
// Purging, state and disposal go through pixelHandle, which understands both forms. Screen buffers
// are made here as maps that start with handleStorage. Functions that call isMissing report a null
// map as a parameterError.
bool isMissing(PixelMap** map) {
  if (!map) setDrawingError(parameterError);
  return !map;
}

/// The handle that holds the pixels; null when they lie elsewhere.
Handle pixelHandle(const PixelMap& map) {
  if (map.storage == handleStorage) return reinterpret_cast<Handle>(map.base);
  // A locked map holds only the block's address, so its handle is found from the block. Other
  // kinds of storage have no handle to manage.
  return map.storage == lockedStorage ? HandleFromBlockPointer(map.base) : nullptr;
}

std::uint8_t lockOffscreenPixels(PixelMap** map) {
  // Pixels that aren't in an unlocked handle need no locking, so this counts as success. A null
  // map also returns 1, with the drawing error set.
  if (isMissing(map) || (*map)->storage != handleStorage) return 1;
  const Handle pixels = pixelHandle(**map);
  if (!pixels || !*pixels) return 0;  // purged
  // Locked before the address is taken, since an unlocked block could move away from it.
  LockHandle(pixels);
  (*map)->base = static_cast<std::uint8_t*>(*pixels);
  (*map)->storage = lockedStorage;
  return 1;
}

void unlockOffscreenPixels(PixelMap** map) {
  // Locks aren't counted: a single unlock undoes any number of locks, and one on an unlocked map
  // does nothing.
  if (isMissing(map) || (*map)->storage != lockedStorage) return;
  // The handle has to be found while base still holds the block's address.
  const Handle pixels = pixelHandle(**map);
  if (!pixels) return;
  UnlockHandle(pixels);
  (*map)->base = reinterpret_cast<std::uint8_t*>(pixels);
  (*map)->storage = handleStorage;
}

// The memory operation is a template argument, so one body serves for both purgeable and
// unpurgeable. Locked maps are changed too, while maps without a handle are left alone.
template <const auto& Change>
void changePixelHandle(PixelMap** map) {
  if (isMissing(map)) return;
  if (const Handle pixels = pixelHandle(**map)) Change(pixels);
}

std::uint8_t getOffscreenPixelsState(PixelMap** map) {
  const Handle pixels = isMissing(map) ? nullptr : pixelHandle(**map);
  // No handle gives 0, the same as a handle with no flags set.
  return pixels ? GetHandleFlags(pixels) : 0;
}

// Only the purgeable and locked bits are used, so a state from getOffscreenPixelsState can be put
// back as it is. Locking fails quietly when the pixels have been purged.
void setOffscreenPixelsState(PixelMap** map, std::uint8_t state) {
  if (isMissing(map)) return;
  if (const Handle pixels = pixelHandle(**map)) {
    if (state & handlePurgeable) {
      MarkHandlePurgeable(pixels);
    } else {
      MarkHandleUnpurgeable(pixels);
    }
  }
  if (state & handleLocked) {
    lockOffscreenPixels(map);
  } else {
    unlockOffscreenPixels(map);
  }
}

void* getOffscreenPixelsAddress(PixelMap** map) {
  return isMissing(map) ? nullptr : pixelAddress(**map);
}

std::uint8_t offscreenPixelsAlwaysReachable(PixelMap**) { return 1; }

void markColorTableChanged(ColorLookupTable** colors) {
  // A new seed makes the table differ for whoever compares seeds to notice changes.
  if (colors) (*colors)->seed = newColorSeed();
}

/// From here on the base is an address: pixels in a handle are locked for good.
void markPixelStorageUnmanaged(PixelMap** map) {
  // Maps that had no handle storage are marked as well, because locking reports success for them;
  // purged ones stay as they were. Once marked, pixelHandle finds no handle, so the map can't be
  // unlocked or purged through these functions.
  if (map && lockOffscreenPixels(map)) (*map)->storage = unmanagedStorage;
}

std::uint8_t pixelMapOnDevice(PixelMap** map) {
  if (isMissing(map)) return 0;
  if ((*map)->storage == reachableStorage) return 1;
  if ((*map)->storage != plainStorage) return 0;
  // A plain map belongs to a device when its base is that of the device's own map. The first
  // screen that matches decides.
  for (GraphicsDevice** each = globals().deviceList; each; each = (*each)->next)
    if (hasFlag(**each, deviceFlag::screen) && mapOf(each).base == (*map)->base)
      return hasFlag(**each, deviceFlag::onDevice);
  return 0;
}

PixelMap** getOffscreenPixelMap(DrawingPort* given) {
  const DrawingPort* port = meantPort(given);
  if (!port) setDrawingError(parameterError);
  // A port without colour gives null and sets no error; only a missing port does.
  return port && port->isColor() ? port->color.map : nullptr;
}

// ---- Screen buffers ----------------------------------------------------------------------------

/// Pixels as the deepest screen under the rectangle has them; its colours are shared.
ErrorCode makeScreenBuffer(const Rectangle& global, bool purgeable, GraphicsDevice*** outDevice,
                           PixelMap*** outMap) {
  GraphicsDevice** device = GetDeepestDeviceInRect(&global);
  // Moved to 0, 0, the right edge is the width and the bottom the height: 100 to 420 across
  // becomes 0 to 320.
  const Rectangle bounds = offset(global, -global.left, -global.top);
  if (!device || isEmpty(bounds)) return parameterError;
  const int bits = mapOf(device).pixelSize;
  const std::int64_t rowBytes = wordRowBytes(bounds.right, bits);
  // The field for the row bytes also holds pixelMapFlag, so the count has to stay below the limit.
  if (rowBytes >= rowBytesEnd) return parameterError;
  PixelMap** map = newClearedRecord<PixelMap>();
  PixelMapLink** link = newPixelMapLink();
  const Handle pixels = AllocateClearedHandle(static_cast<std::int32_t>(rowBytes * bounds.bottom));
  if (!map || !link || !pixels) {
    // All three parts are asked for before any is tested, so whichever were made are released
    // here. The outputs haven't been written yet.
    for (const Handle part : {asHandle(map), asHandle(link), pixels}) destroyRecord(part);
    return memoryFullError;
  }
  // Made purgeable only after the last allocation, which could otherwise have purged the pixels.
  if (purgeable) MarkHandlePurgeable(pixels);
  // References into both records are taken after the allocations, since those can move the
  // records.
  const PixelMap& screen = mapOf(device);
  PixelMap& record = **map;
  record.base = reinterpret_cast<std::uint8_t*>(pixels);
  record.rowBytes = static_cast<std::uint16_t>(rowBytes) | pixelMapFlag;
  record.bounds = bounds;
  record.storage = handleStorage;
  record.horizontalResolution = record.verticalResolution = screenResolution;
  setPixelLayout(record, screen.format, bits);
  // The table is the screen's own, not a copy, so disposeScreenPixelBuffer must leave it alone.
  record.colorTable = screen.colorTable;
  record.link = link;
  *outDevice = device;
  *outMap = map;
  return noError;
}

ErrorCode newScreenPixelBuffer(const Rectangle* global, std::uint8_t purgeable,
                               GraphicsDevice*** outDevice, PixelMap*** outMap) {
  const ErrorCode error = makeScreenBuffer(*global, purgeable, outDevice, outMap);
  // Set on success too, so the drawing error always matches the result returned.
  setDrawingError(error);
  return error;
}

void disposeScreenPixelBuffer(PixelMap** map) {
  if (isMissing(map)) return;
  // Pixels and link are reached through the map, so the map's record goes last.
  destroyRecord(pixelHandle(**map));
  destroyRecord((*map)->link);
  destroyRecord(map);
}

std::int32_t getOffscreenVersion() { return 336; }
void nothing(Word) {}

// The temporary kind of screen buffer is made by the same function as the normal one, so the two
// don't differ.
constexpr Implementation operations[] = {
    implements<LockOffscreenPixels, clearing<lockOffscreenPixels>>(),
    implements<UnlockOffscreenPixels, clearing<unlockOffscreenPixels>>(),
    implements<MarkColorTableChanged, clearing<markColorTableChanged>>(),
    implements<MarkPixelStorageUnmanaged, clearing<markPixelStorageUnmanaged>>(),
    implements<OffscreenNoOp10, clearing<nothing>>(),
    implements<OffscreenNoOp11, clearing<nothing>>(),
    implements<MakeOffscreenPixelsPurgeable, clearing<changePixelHandle<MarkHandlePurgeable>>>(),
    implements<MakeOffscreenPixelsUnpurgeable,
               clearing<changePixelHandle<MarkHandleUnpurgeable>>>(),
    implements<GetOffscreenPixelsState, clearing<getOffscreenPixelsState>>(),
    implements<SetOffscreenPixelsState, clearing<setOffscreenPixelsState>>(),
    implements<GetOffscreenPixelsAddress, clearing<getOffscreenPixelsAddress>>(),
    implements<OffscreenPixelsAlwaysReachable, clearing<offscreenPixelsAlwaysReachable>>(),
    implements<GetOffscreenVersion, clearing<getOffscreenVersion>>(),
    implements<PixelMapOnDevice, clearing<pixelMapOnDevice>>(),
    implements<GetOffscreenPixelMap, clearing<getOffscreenPixelMap>>(),
    implements<NewScreenPixelBuffer, clearing<newScreenPixelBuffer>>(),
    implements<NewTempScreenPixelBuffer, clearing<newScreenPixelBuffer>>(),
    implements<DisposeScreenPixelBuffer, clearing<disposeScreenPixelBuffer>>(),
};
const OperationList offscreenPixelOperations{operations};

}  // namespace
}  // namespace lumenfold
