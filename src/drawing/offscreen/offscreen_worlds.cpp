// Making and disposing of offscreen worlds: a colour port, its pixels, and a device for both.

#include "drawing/offscreen/offscreen_worlds.h"

#include <algorithm>

#include "drawing/colors/colors.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/pixel_formats.h"
#include "drawing/ports/pixel_maps.h"
#include "drawing/ports/ports.h"
#include "drawing/screen/native_bitmaps.h"
#include "drawing/screen/screen_access.h"
#include "frame/memory.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

// A table of one entry, whose last index is 0, counts as none, the same as a null handle. Callers
// then turn to other colours.
bool hasColors(ColorLookupTable** table) { return table && (*table)->lastIndex > 0; }

/// Fresh pixels come in these formats; a caller's own may have any that has a depth.
bool isDrawable(FourCharacterCode format) {
  // These have a depth, so the test on bits alone would let them through. They are turned down
  // only for pixels that a world is to allocate itself.
  constexpr FourCharacterCode others[] = {"yuvs"_4cc, "yuvu"_4cc, "cmyk"_4cc, pixelFormat::big565};
  return bitsPerPixel(format) != 0 &&
         std::find(std::begin(others), std::end(others), format) == std::end(others);
}

// ---- What the request comes to -----------------------------------------------------------------

struct WorldPlan {
  FourCharacterCode format;
  int bits;
  Rectangle bounds;
  std::int32_t rowBytes;
  std::int16_t alignment;
  ColorLookupTable** colors;  // given
  GraphicsDevice** reference;
};

// Overwrites the format, bounds and row bytes in the request, which is makeWorld's own copy, with
// those of the bitmap. From then on planWorld treats it like any request that names its format.
ErrorCode readNativeBitmap(WorldRequest& request) {
  const NativeBitmapInfo info = describeNativeBitmap(request.nativeBitmap, request.nativeContext);
  if (bitsPerPixel(info.format) == 0) return depthError;
  request.format = info.format;
  request.bounds = info.bounds;
  request.rowBytes = info.rowBytes;
  // The caller's colours win over the bitmap's. The table in info has to be disposed of by
  // someone: here when it is not needed, otherwise in makeWorld once the device has been made.
  if (!hasColors(request.colors)) {
    request.colors = info.colors;
  } else if (info.colors) {
    DisposeColorTable(info.colors);
  }
  return noError;
}

// A named format keeps the bounds as given and leaves the alignment at 0. Format 0 takes the
// format of the deepest screen under the bounds, moves the bounds to begin at 0, 0 and remembers
// in the alignment where they lay on that screen.
ErrorCode chooseFormat(const WorldRequest& request, WorldPlan& plan) {
  plan.format = request.format;
  plan.bounds = request.bounds;
  if (request.format != 0) {
    // Only pixels that nobody supplies are limited to the drawable formats: "yuvs" passes with the
    // caller's own pixels, but gives depthError without them.
    const bool fresh = !request.pixels && !request.nativeBitmap;
    if (bitsPerPixel(request.format) == 0 || (fresh && !isDrawable(request.format)))
      return depthError;
    // The reference lends the new device its resolution, and its colours when the format has no
    // standard table.
    plan.reference = request.flags & worldUsesGivenDevice ? request.device : currentDevice();
    return plan.reference ? noError : parameterError;
  }
  plan.reference = GetDeepestDeviceInRect(&request.bounds);
  if (!plan.reference) return parameterError;
  const PixelMap& screen = mapOf(plan.reference);
  plan.format = formatOf(screen);
  plan.bounds = offset(request.bounds, -request.bounds.left, -request.bounds.top);
  // Measured from the request's bounds, since the plan's have just lost their place. With a left
  // edge of 130 on a screen that begins at 100, the plan begins at 0 and the alignment is 30.
  plan.alignment = alignmentOn(plan.reference, request.bounds);
  return noError;
}

ErrorCode planWorld(const WorldRequest& request, WorldPlan& plan) {
  if (isEmpty(request.bounds)) return parameterError;
  if (const ErrorCode error = chooseFormat(request, plan)) return error;
  if (isEmpty(plan.bounds)) return parameterError;  // too large to begin at 0, 0
  plan.bits = bitsPerPixel(plan.format);
  plan.colors = hasColors(request.colors) ? request.colors : nullptr;
  const std::int64_t width = widthOf(plan.bounds);
  // Reckoned in 64 bits, so that a caller's large value is judged before it is narrowed.
  const std::int64_t rowBytes =
      request.rowBytes ? request.rowBytes : wordRowBytes(width, plan.bits);
  // A row must hold its pixels, rounded up to whole bytes: 10 pixels of 1 bit need (10 + 7) / 8 =
  // 2. Negative values fail the same test. The upper limit matters because newWorldDevice puts the
  // value into 16 bits along with pixelMapFlag.
  if (rowBytes < (width * plan.bits + 7) / 8 || rowBytes >= rowBytesEnd) return parameterError;
  plan.rowBytes = static_cast<std::int32_t>(rowBytes);
  return noError;
}

// ---- The device --------------------------------------------------------------------------------

/// The device without its pixels; null, with the result set, when there is no memory.
GraphicsDevice** newWorldDevice(const WorldPlan& plan) {
  GraphicsDevice** device = newBareDevice();
  if (!device) return nullptr;
  const std::uint16_t resolution = resolutionOf(**plan.reference);
  const bool direct = plan.bits >= 16;
  (*device)->type = direct ? directDevice : indexedDevice;
  (*device)->mode = deviceMode::none;
  (*device)->resolution = resolution;
  (*device)->flags = 1 << deviceFlag::offscreen | (plan.bits == 1 ? 0 : 1 << deviceFlag::color);
  (*device)->rect = plan.bounds;
  (*(*device)->access)->alignment = plan.alignment;

  PixelMap& map = mapOf(device);
  map.rowBytes = static_cast<std::uint16_t>(plan.rowBytes) | pixelMapFlag;
  map.bounds = plan.bounds;
  map.storage = reachableStorage;
  map.horizontalResolution = map.verticalResolution = screenResolution;
  setPixelLayout(map, plan.format, plan.bits);
  (*map.link)->device = device;
  // Direct pixels hold their colours themselves, so the table that came with the bare device stays
  // and only gets its seed. The inverse table is not filled. changesOf later compares this seed
  // with that of standardColorSeed, which comes from the same function.
  if (direct) {
    (*map.colorTable)->seed = directColorSeed(plan.bits);
    return device;
  }
  ColorLookupTable** colors = worldColors(plan.format, plan.colors, plan.reference);
  if (colors) {
    // The map is asked for again, because worldColors has allocated memory since the reference
    // above was taken through its handles. Once the new table is in the map it goes with the
    // device, so the failure path below disposes of the device alone.
    DisposeColorTable(mapOf(device).colorTable);
    mapOf(device).colorTable = colors;
    if (fillInverseTable((*device)->inverseTable, colors, resolution)) return device;
  }
  // Read before the disposal, which could change it, and set again afterwards. It must not end as
  // noError: makeWorld takes its error from there and would go on with a null device.
  const ErrorCode error = drawingError();
  DisposeGraphicsDevice(device);
  setDrawingError(error != noError ? error : memoryFullError);
  return nullptr;
}

// For devices that addOffscreenDevice has put in the list and that have their pixels. Takes back
// makeWorld's steps in reverse order, the record last because the two others still need it.
void disposeWorldDevice(GraphicsDevice** device) {
  removeOffscreenDevice(device);
  detachOffscreenPixels(device);
  DisposeGraphicsDevice(device);
}

// ---- The port ----------------------------------------------------------------------------------

/// Its record lies in a locked handle.
DrawingPort* newPortRecord() {
  const Handle record = AllocateClearedHandle(sizeof(DrawingPort));
  if (!record) return nullptr;
  // The rest of the code holds the port by plain pointer, so the block must not move.
  // disposePortRecord finds the handle again from that pointer.
  LockHandle(record);
  return static_cast<DrawingPort*>(*record);
}

void disposePortRecord(DrawingPort* port) { DestroyHandle(HandleFromBlockPointer(port)); }

ErrorCode openPort(DrawingPort& port, GraphicsDevice** device, std::uint32_t flags) {
  const CurrentPortScope restore;
  // InitializeColorDrawingPort is given the port alone, so the world's device has to be the
  // current one before the call.
  setThreadCurrentDevice(device);
  InitializeColorDrawingPort(&port);
  if (const ErrorCode error = drawingError()) return error;
  port.portRect = (*device)->rect;
  SetRegionToRect(port.visibleRegion, &port.portRect);
  ColorPortExtras& extras = **port.color.extras;
  extras.worldDevice = device;
  // Tells disposeWorld to dispose of the device along with the port.
  extras.ownsDevice = 1;
  extras.pixelsPurgeable = flags & worldPixelsPurgeable ? 1 : 0;
  port.color.version |= offscreenWorldVersion;
  return noError;
}

}  // namespace

std::int16_t alignmentOn(GraphicsDevice** screen, const Rectangle& place) {
  return static_cast<std::int16_t>(place.left - (*screen)->rect.left);
}

// Must agree with the seeds that new worlds really get, since changesOf takes any difference for a
// change of colours. Indexed formats have their own number as seed, the two greys that number less
// 32, and direct ones a seed that depends on the depth.
std::uint32_t standardColorSeed(FourCharacterCode format) {
  if (format == pixelFormat::grey1 || format == pixelFormat::grey2) return format - 32;
  const int bits = bitsPerPixel(format);
  return bits >= 16 ? directColorSeed(bits) : format;
}

// The result belongs to the caller and is separate from the given table. Without a given one, the
// resource numbered like the format is tried first, then a copy of the reference's colours. Null
// means failure, with the drawing error set when it was the copy that failed.
ColorLookupTable** worldColors(FourCharacterCode format, ColorLookupTable** given,
                               GraphicsDevice** reference) {
  ColorLookupTable** colors = nullptr;
  if (!given) {
    colors = GetColorTableResource(static_cast<std::int16_t>(format));
    if (colors) return colors;
    given = mapOf(reference).colorTable;
  }
  if (const ErrorCode error = copyHandleContents(given, &colors)) {
    DisposeColorTable(colors);
    setDrawingError(error);
    return nullptr;
  }
  return colors;
}

// Equal seeds stand for equal colours, so a device in the list with the same seed spares the
// building. A table whose resolution is 0 is passed over. The resolution asked for counts only
// when building: a copy keeps that of its source.
bool fillInverseTable(InverseColorTable** inverse, ColorLookupTable** colors, int resolution) {
  for (GraphicsDevice** each = globals().deviceList; each; each = (*each)->next) {
    InverseColorTable** present = (*each)->inverseTable;
    if ((*present)->resolution != 0 && (*present)->seed == (*colors)->seed)
      return copyHandleContents(present, &inverse) == noError;
  }
  const ErrorCode error = buildInverseTable(colors, inverse, resolution);
  setDrawingError(error);
  return error == noError;
}

// Plans first, then makes the device, its pixels and the port, in that order. Each failure takes
// back just what exists by then, and out is written only at the very end.
ErrorCode makeWorld(const WorldRequest& given, DrawingPort** out) {
  WorldRequest request = given;
  WorldPlan plan{};
  if (request.nativeBitmap)
    if (const ErrorCode error = readNativeBitmap(request)) return error;
  ErrorCode error = planWorld(request, plan);
  GraphicsDevice** device = error == noError ? newWorldDevice(plan) : nullptr;
  if (error == noError && !device) error = drawingError();
  // The device has its own copy by now, so the bitmap's table can go whether or not the device was
  // made. The comparison spares a table that the caller gave.
  if (request.colors != given.colors) DisposeColorTable(request.colors);  // the bitmap's
  if (error != noError) return error;

  error = attachOffscreenPixels(device, {.format = plan.format,
                                         .width = widthOf(plan.bounds),
                                         .height = heightOf(plan.bounds),
                                         .rowBytes = plan.rowBytes,
                                         .colors = mapOf(device).colorTable,
                                         .pixels = request.pixels,
                                         .nativeBitmap = request.nativeBitmap,
                                         .nativeContext = request.nativeContext});
  // The device is not in the list yet and has no pixels, so disposeWorldDevice would undo too much
  // here. After addOffscreenDevice it is the right one.
  if (error != noError) {
    DisposeGraphicsDevice(device);
    return error;
  }
  addOffscreenDevice(device);
  DrawingPort* port = newPortRecord();
  error = port ? openPort(*port, device, request.flags) : memoryFullError;
  if (error != noError) {
    if (port) disposePortRecord(port);
    disposeWorldDevice(device);
    return error;
  }
  *out = port;
  return noError;
}

void disposeWorld(DrawingPort* world) {
  // Both are read before the port is released, since they lie in its extras. The record goes last
  // because the port itself lives in it.
  GraphicsDevice** device = (*world->color.extras)->worldDevice;
  const bool ownsDevice = (*world->color.extras)->ownsDevice;
  ReleaseColorDrawingPort(world);
  if (device && ownsDevice) disposeWorldDevice(device);
  disposePortRecord(world);
}

namespace {

// ---- Operations --------------------------------------------------------------------------------

ErrorCode makeAndReport(const WorldRequest& request, DrawingPort** out) {
  const ErrorCode error = makeWorld(request, out);
  setDrawingError(error);
  return error;
}

ErrorCode newOffscreenWorldExtended(DrawingPort** out, FourCharacterCode format,
                                    const Rectangle* bounds, ColorLookupTable** colors,
                                    GraphicsDevice** device, std::uint32_t flags, void* pixels,
                                    std::int32_t rowBytes) {
  // The empty request has empty bounds, so planWorld answers parameterError before anything is
  // written through out, which may be null here. This way the error is also reported like the
  // others.
  if (!out || !bounds) return makeAndReport({}, out);
  return makeAndReport({.format = format,
                        .bounds = *bounds,
                        .colors = colors,
                        .device = device,
                        .flags = flags,
                        .pixels = pixels,
                        .rowBytes = rowBytes},
                       out);
}

ErrorCode newOffscreenWorld(DrawingPort** out, FourCharacterCode format, const Rectangle* bounds,
                            ColorLookupTable** colors, GraphicsDevice** device,
                            std::uint32_t flags) {
  return newOffscreenWorldExtended(out, format, bounds, colors, device, flags, nullptr, 0);
}

ErrorCode newOffscreenWorldForNativeBitmap(DrawingPort** out, ColorLookupTable** colors,
                                           GraphicsDevice** device, std::uint32_t flags,
                                           void* nativeBitmap, void* nativeContext) {
  if (!out || !nativeBitmap || !nativeContext) return makeAndReport({}, out);
  // Format, bounds and row bytes are left at 0 for readNativeBitmap to fill in.
  return makeAndReport({.colors = colors,
                        .device = device,
                        .flags = flags,
                        .nativeBitmap = nativeBitmap,
                        .nativeContext = nativeContext},
                       out);
}

void disposeOffscreenWorld(DrawingPort* world) {
  // Anything but an offscreen world is left untouched and reported as parameterError.
  if (!isPort(world) || !world->isOffscreenWorld()) return setDrawingError(parameterError);
  disposeWorld(world);
  setDrawingError(noError);
}

void getCurrentPortAndDevice(DrawingPort** outPort, GraphicsDevice*** outDevice) {
  if (outPort) *outPort = threadCurrentPort();
  if (outDevice) *outDevice = currentDevice();
}

void setCurrentPortAndDevice(DrawingPort* port, GraphicsDevice** device) {
  SetCurrentPort(port);
  // A world brings its own device, whatever the caller passes. For other ports null stands for the
  // main device.
  if (isPort(port) && port->isOffscreenWorld()) device = (*port->color.extras)->worldDevice;
  setThreadCurrentDevice(device ? device : globals().mainDevice);
}

GraphicsDevice** getOffscreenDevice(DrawingPort* port) {
  return isPort(port) && port->isOffscreenWorld() ? (*port->color.extras)->worldDevice
                                                  : currentDevice();
}

constexpr Implementation operations[] = {
    implements<NewOffscreenWorld, clearing<newOffscreenWorld>>(),
    implements<NewOffscreenWorldExtended, clearing<newOffscreenWorldExtended>>(),
    implements<NewOffscreenWorldForNativeBitmap, clearing<newOffscreenWorldForNativeBitmap>>(),
    implements<DisposeOffscreenWorld, clearing<disposeOffscreenWorld>>(),
    implements<GetCurrentPortAndDevice, clearing<getCurrentPortAndDevice>>(),
    implements<SetCurrentPortAndDevice, clearing<setCurrentPortAndDevice>>(),
    implements<GetOffscreenDevice, clearing<getOffscreenDevice>>(),
};
const OperationList offscreenWorldOperations{operations};

}  // namespace
}  // namespace lumenfold
