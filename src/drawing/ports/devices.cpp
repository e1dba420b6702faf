// Graphics devices: making, setting up, disposing of them, and walking those that a region touches.

#include "drawing/ports/devices.h"

#include <algorithm>
#include <atomic>
#include <memory>
#include <vector>

#include "drawing/colors/color_procedures.h"
#include "drawing/colors/colors.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/ports/pixel_maps.h"
#include "drawing/ports/ports.h"
#include "drawing/screen/display.h"
#include "drawing/screen/screen_access.h"
#include "frame/memory.h"
#include "frame/operations.h"

namespace lumenfold {

GraphicsDevice** currentDevice() {
  GraphicsDevice** device = threadCurrentDevice();
  // The marker for an unset device counts like null, so it is not handed on to code that would
  // follow it as a handle.
  return device && device != unsetForThread<GraphicsDevice*>() ? device : globals().mainDevice;
}

namespace {

/// Its mutex must never move, so the handle stays locked.
ScreenAccessRecord** newScreenAccess() {
  ScreenAccessRecord** access = newClearedRecord<ScreenAccessRecord>();
  if (!access) return nullptr;
  LockHandle(asHandle(access));
  std::construct_at(*access);
  return access;
}

void disposeScreenAccess(ScreenAccessRecord** access) {
  if (!access) return;
  (*access)->drawing.take();  // nobody draws into the pixels any more
  (*access)->drawing.giveAll();
  destroyRecord((*access)->realisedColors);
  std::destroy_at(*access);
  destroyRecord(access);
}

void disposeGraphicsDevice(GraphicsDevice** device) {
  if (!device) return;
  // The access goes first, because taking its mutex waits for whoever is still drawing; the map
  // and tables below may be in use until then. newBareDevice also sends half-built devices here,
  // whose parts may be null.
  disposeScreenAccess((*device)->access);
  replaceCurrentDeviceEverywhere(device);
  if (globals().blitColorDevice == device) globals().blitColorDevice = globals().mainDevice;
  disposeColorProcedures(**device);
  destroyRecord((*device)->inverseTable);
  for (const Handle buffer : (*device)->cursorBuffers) destroyRecord(buffer);
  DisposePixelMap((*device)->map);
  destroyRecord(device);
}

}  // namespace

GraphicsDevice** newBareDevice() {
  GraphicsDevice** device = newClearedRecord<GraphicsDevice>();
  if (!device) {
    setDrawingError(memoryFullError);
    return nullptr;
  }
  // All the parts are allocated before the first is stored through the device, since an allocation
  // may move the record that *device points to.
  InverseColorTable** inverse = newInverseTable();
  PixelMap** map = newClearedRecord<PixelMap>();
  ColorLookupTable** colors = newClearedRecord<ColorLookupTable>(colorTableSize(3));
  PixelMapLink** link = newPixelMapLink();
  ScreenAccessRecord** access = newScreenAccess();
  const Handle cursors[] = {AllocateHandle(0), AllocateHandle(0)};
  (*device)->inverseTable = inverse;
  (*device)->access = access;
  (*device)->map = map;
  std::copy(std::begin(cursors), std::end(cursors), (*device)->cursorBuffers);
  if (map) {
    (*map)->colorTable = colors;
    (*map)->link = link;
  } else {
    // Without a map these two have no owner, and disposeGraphicsDevice would not find them.
    destroyRecord(colors);
    destroyRecord(link);
  }
  if (inverse && map && colors && link && access && cursors[0] && cursors[1]) return device;
  disposeGraphicsDevice(device);
  // Set after the disposal, which goes through DisposePixelMap, and that operation starts by
  // clearing the result.
  setDrawingError(memoryFullError);
  return nullptr;
}

namespace {

/// The screen's memory has moved, and the ports that draw into it move along.
void movePorts(const void* oldBase, GraphicsDevice** device) {
  // Every port becomes current in turn below; this gives the thread back its own port and device
  // at the end.
  const CurrentPortScope restore;
  setThreadCurrentDevice(globals().mainDevice);
  const PixelMap screen = mapOf(device);
  for (DrawingPort* port : drawingState().ports) {
    setThreadCurrentPort(port);
    if (!port->isColor()) {
      if (port->bitmap.base != oldBase) continue;
      port->bitmap.base = screen.base;
      port->bitmap.rowBytes = screen.bytesPerRow();
      continue;
    }
    // The depth may have changed together with the address, so the fields that describe a pixel
    // move as a set, and the port's colours are then refreshed for them. The bounds stay, for they
    // hold the port's own coordinates.
    PixelMap& map = **port->color.map;
    if (map.base != oldBase) continue;
    map.base = screen.base;
    map.rowBytes = screen.rowBytes;
    map.pixelType = screen.pixelType;
    map.pixelSize = screen.pixelSize;
    map.componentCount = screen.componentCount;
    map.format = screen.format;
    refreshPortColors(*port);
  }
  if (globals().screenBase == oldBase) std::atomic_ref(globals().screenBase) = screen.base;
  BitmapRecord& whole = drawingGlobals().screenBitmap;
  // The one-bit view divides the row bytes by the depth: 1024 bytes at 8 bits a pixel become 128,
  // which again makes 1024 pixels across.
  if (whole.base == oldBase) whole = oneBitView(screen);
}

ErrorCode chooseMode(GraphicsDevice** device, std::int32_t mode) {
  if (mode != (*device)->mode) {
    (*device)->cursorDepth = 0;
    (*device)->mode = mode;
    if (const ErrorCode error = describeScreen(device)) return error;
    (*device)->type = mapOf(device).pixelSize >= 16 ? directDevice : indexedDevice;
    (*mapOf(device).link)->device = device;
  }
  if ((*device)->type != indexedDevice) return noError;
  (*device)->resolution = usualResolution;
  return buildInverseTable(mapOf(device).colorTable, (*device)->inverseTable, usualResolution);
}

ErrorCode initGraphicsDevice(std::int16_t reference, std::int32_t mode, GraphicsDevice** device) {
  // mapOf gives plain references into the map's block, so both blocks are held in place for the
  // whole call.
  const LockedHandle lockedDevice(asHandle(device)), lockedMap(asHandle((*device)->map));
  const CurrentDeviceScope during(device);
  const AccessMutexScope alone(**(*device)->access);  // whoever draws now has the pixels' address
  // Taken before chooseMode can change the base, because movePorts finds the ports by the address
  // they had until now.
  const void* oldBase = mapOf(device).base;
  (*device)->reference = reference;
  if (mode != deviceMode::none) {
    if (const ErrorCode error = chooseMode(device, mode)) {
      setDrawingError(error);
      return error;
    }
  }
  // The flag decides which rectangle wins: a device that owns its rectangle imposes it on the map,
  // otherwise the device takes over the bounds the map has.
  if (hasFlag(**device, deviceFlag::ownsRect)) {
    mapOf(device).bounds = (*device)->rect;
  } else {
    (*device)->rect = mapOf(device).bounds;
  }
  if (drawingState().initialized && hasFlag(**device, deviceFlag::mainScreen))
    movePorts(oldBase, device);
  return noError;
}

// The device is given the mode none first, so chooseMode sees a change for any other mode that is
// asked for. If the set-up fails, the device is returned all the same and the reason is in the
// drawing error.
GraphicsDevice** newGraphicsDevice(std::int16_t reference, std::int32_t mode) {
  GraphicsDevice** device = newBareDevice();
  if (!device) return nullptr;
  (*device)->mode = deviceMode::none;
  if (mode == deviceMode::none) return device;
  if (mode != deviceMode::oneBit) (*device)->flags |= 1 << deviceFlag::color;
  initGraphicsDevice(reference, mode, device);
  return device;
}

// ---- Finding devices ---------------------------------------------------------------------------

void setCurrentDevice(GraphicsDevice** device) { setThreadCurrentDevice(device); }
GraphicsDevice** getDeviceListHead() { return globals().deviceList; }
GraphicsDevice** getMainScreenDevice() { return globals().mainDevice; }
GraphicsDevice** getNextDevice(GraphicsDevice** device) {
  return device ? (*device)->next : nullptr;
}

// Bit numbers wrap within the 16-bit word, here and in setDeviceFlag: 17 is taken as 1.
std::uint8_t testDeviceFlag(GraphicsDevice** device, std::int16_t bit) {
  return hasFlag(**device, bit & 15);
}
void setDeviceFlag(GraphicsDevice** device, std::int16_t bit, std::uint8_t on) {
  const int mask = 1 << (bit & 15);
  std::uint16_t& flags = (*device)->flags;
  flags = static_cast<std::uint16_t>(on ? flags | mask : flags & ~mask);
}

// Null when no screen shares area with the rectangle. Of equally deep screens the first in the
// list is kept, since a later one must be strictly deeper to replace it.
GraphicsDevice** getDeepestDeviceInRect(const Rectangle* global) {
  GraphicsDevice** deepest = nullptr;
  for (GraphicsDevice** each = globals().deviceList; each; each = (*each)->next) {
    if (!hasFlag(**each, deviceFlag::screen) || isEmpty(intersection((*each)->rect, *global)))
      continue;
    if (!deepest || mapOf(each).pixelSize > mapOf(deepest).pixelSize) deepest = each;
  }
  return deepest;
}

// ---- Devices under a region --------------------------------------------------------------------

constexpr std::uint32_t eachByItself = 1, mergeAnyColors = 2, leaveVisibleRegion = 4;

/// While it lives, the port sees only the part of the region that lies on the devices shown.
class RegionPart {
 public:
  RegionPart(DrawingPort& port, ScanRegion** region)
      : port_(port),
        whole_(port.visibleRegion),
        wanted_(NewEmptyRegion()),
        part_(NewEmptyRegion()) {
    IntersectRegions(region, whole_, wanted_);
    port.visibleRegion = NewEmptyRegion();
  }
  ~RegionPart() {
    // Frees the three regions made here, the port's temporary one among them; whole_ is the port's
    // own and is only put back.
    for (ScanRegion** region : {port_.visibleRegion, wanted_, part_}) DisposeRegionHandle(region);
    port_.visibleRegion = whole_;
  }
  RegionPart(const RegionPart&) = delete;

  void clear() { SetRegionEmpty(port_.visibleRegion); }
  void add(const Rectangle& local) {
    SetRegionToRect(part_, &local);
    IntersectRegions(part_, wanted_, part_);
    XorRegions(port_.visibleRegion, part_, port_.visibleRegion);  // the devices are disjoint
  }

 private:
  // Declared first, so the mutex is held before the port's region is read and let go only after
  // the destructor has put that region back.
  const AccessMutexScope nobodyElseDraws_;
  DrawingPort& port_;
  ScanRegion** whole_;
  ScanRegion** wanted_;
  ScanRegion** part_;
};

constexpr std::uint16_t flagsAlike =
    1 << deviceFlag::screen | 1 << deviceFlag::listed | 1 << deviceFlag::color;

// Equal seeds stand for equal colour tables. With mergeAnyColors the tables are not compared, but
// the depth must match even then.
bool areAlike(const GraphicsDevice& a, const GraphicsDevice& b, std::uint32_t options) {
  return (a.flags & flagsAlike) == (b.flags & flagsAlike) &&
         (*a.map)->pixelSize == (*b.map)->pixelSize &&
         (options & mergeAnyColors ||
          (*(*a.map)->colorTable)->seed == (*(*b.map)->colorTable)->seed);
}

void callForDevice(DeviceProc procedure, GraphicsDevice** device, std::uint16_t flags, Word data) {
  procedure(static_cast<std::int16_t>(mapOf(device).pixelSize), static_cast<std::int16_t>(flags),
            device, data);
}

// Gathers the screens that count, then calls the procedure once for each group of alike ones, with
// the port's visible region cut down to that group's share. With eachByItself every group is a
// single device.
void forEachDeviceInRegion(ScanRegion** region, DeviceProc procedure, Word data,
                           std::uint32_t options) {
  GraphicsDevice** first = currentDevice();
  if (first == globals().mainDevice) first = globals().deviceList;
  DrawingPort* port = currentPort();
  // With a single device or without a port there is nothing to divide: the procedure gets the
  // device with all its flags, and neither the region nor the listed and screen flags are tested.
  if (!(*first)->next || !port) return callForDevice(procedure, first, (*first)->flags, data);

  const bool clip = !(options & leaveVisibleRegion);
  const Rectangle& bounds = pixelsOf(*port)->bounds;
  // Moves a device's global rectangle into the port's coordinates: if bounds.left is -100, a
  // screen that starts at 1024 starts at 924 for the port.
  const auto localRect = [&bounds](GraphicsDevice** device) {
    return offset((*device)->rect, bounds.left, bounds.top);
  };
  std::vector<GraphicsDevice**> waiting;
  for (GraphicsDevice** each = first; each; each = (*each)->next) {
    const Rectangle local = localRect(each);
    if (hasFlag(**each, deviceFlag::listed) && hasFlag(**each, deviceFlag::screen) &&
        (!clip || RectIntersectsRegion(&local, region)))
      waiting.push_back(each);
  }

  std::unique_ptr<RegionPart> part;
  if (clip) part = std::make_unique<RegionPart>(*port, region);
  while (!waiting.empty()) {
    // A copy of the handle, because belongs still compares with it while erase_if shifts the
    // vector's elements. The front device belongs to its own group, so each round shortens the
    // list and the loop ends.
    GraphicsDevice** device = waiting.front();
    std::uint16_t flags = (*device)->flags;
    const auto belongs = [&](GraphicsDevice** other) {
      return other == device || (!(options & eachByItself) && areAlike(**device, **other, options));
    };
    if (!(options & eachByItself)) flags &= flagsAlike;
    if (clip) part->clear();
    for (GraphicsDevice** each : waiting)
      if (clip && belongs(each)) part->add(localRect(each));
    std::erase_if(waiting, belongs);
    callForDevice(procedure, device, flags, data);
  }
}

// Handles only, without ownership: a device has to be removed before it is disposed of, or
// forgetOffscreenDevices would hand on a dead handle.
std::vector<GraphicsDevice**> offscreenDevices;

// Clients come in through clearing, which resets the drawing error. newGraphicsDevice calls
// initGraphicsDevice directly, so an error set there survives to its caller.
constexpr Implementation operations[] = {
    implements<NewGraphicsDevice, clearing<newGraphicsDevice>>(),
    implements<InitGraphicsDevice, clearing<initGraphicsDevice>>(),
    implements<DisposeGraphicsDevice, clearing<disposeGraphicsDevice>>(),
    implements<SetCurrentDevice, clearing<setCurrentDevice>>(),
    implements<GetCurrentDevice, clearing<currentDevice>>(),
    implements<GetDeviceListHead, clearing<getDeviceListHead>>(),
    implements<GetMainScreenDevice, clearing<getMainScreenDevice>>(),
    implements<GetNextDeviceInList, clearing<getNextDevice>>(),
    implements<TestDeviceFlag, clearing<testDeviceFlag>>(),
    implements<SetDeviceFlag, clearing<setDeviceFlag>>(),
    implements<GetDeepestDeviceInRect, clearing<getDeepestDeviceInRect>>(),
    implements<ForEachDeviceInRegion, clearing<forEachDeviceInRegion>>(),
    implements<ForEachDeviceInRegionAlt, clearing<forEachDeviceInRegion>>(),
};
const OperationList deviceOperations{operations};

}  // namespace

void addOffscreenDevice(GraphicsDevice** device) { offscreenDevices.push_back(device); }

void removeOffscreenDevice(GraphicsDevice** device) { std::erase(offscreenDevices, device); }

void forgetOffscreenDevices() {
  for (GraphicsDevice** device : offscreenDevices) replaceCurrentDeviceEverywhere(device);
  offscreenDevices = {};
}

}  // namespace lumenfold
