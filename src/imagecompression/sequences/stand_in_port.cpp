/*
 * Lays a colour port over the pixels of a one-bit port. A bitmap on the screen gets a port of the
 * main device, one in memory an offscreen world at the same base address. make ends with a first
 * follow; later changes to the original's origin or regions need another.
 */
#include "imagecompression/sequences/stand_in_port.h"

#include "drawing/ports/devices.h"
#include "drawing/ports/ports.h"

namespace lumenfold {

std::unique_ptr<StandInPort> StandInPort::make(DrawingPort& original) {
  // std::make_unique can't reach the private constructor.
  std::unique_ptr<StandInPort> standIn(new StandInPort(original));
  const BitmapRecord& bitmap = original.bitmap;
  if (isOnScreen(&bitmap)) {
    const CurrentPortScope scope;
    setThreadCurrentDevice(globals().mainDevice);
    InitializeColorDrawingPort(&standIn->screenPort_);
  } else {
    DrawingPort* world = nullptr;
    NewOffscreenWorldExtended(&world, 1, &bitmap.bounds, nullptr, nullptr, 0, bitmap.base,
                              bitmap.bytesPerRow());
    standIn->world_.reset(world);
  }
  if (drawingError() != noError) return nullptr;
  standIn->follow();
  return standIn;
}

StandInPort::~StandInPort() {
  // Without a visible region screenPort_ was not set up, as when world_ is in use.
  if (screenPort_.visibleRegion) ReleaseColorDrawingPort(&screenPort_);
}

void StandInPort::follow() {
  DrawingPort& own = *port();
  (*own.color.map)->bounds = original_.bitmap.bounds;
  own.portRect = original_.portRect;
  CopyRegion(original_.visibleRegion, own.visibleRegion);
  CopyRegion(original_.clipRegion, own.clipRegion);
}

}  // namespace lumenfold
