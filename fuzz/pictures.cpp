// Pictures of somebody else's making, played into ports of several depths, at usual and at the
// largest size, and into a picture that is recorded meanwhile. The port is afterwards as it was.
// Players don't look at a picture's size word: it chooses the port and the size here.

#include <lumenfold/lumenfold.h>

#include <cstdlib>
#include <cstring>

#include "worlds.h"

using namespace lumenfold;

static constexpr Rectangle canvas{-3, -5, 37, 60};

static DrawingPort* newOneBitPort() {
  static std::uint8_t pixels[10 * 40];
  static DrawingPort port;
  InitializeDrawingPort(&port);
  const BitmapRecord bitmap{pixels, 10, canvas};
  SetPortBitmap(&bitmap);
  SetRegionToRect(port.visibleRegion, &canvas);
  return &port;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const std::int16_t started = LibraryInitialize(startWithoutSound);
  static DrawingPort* const ports[] = {newOneBitPort(), newWorld(1, canvas), newWorld(8, canvas),
                                       newWorld(32, canvas)};
  if (started < 0 || size < 10) return 0;
  DrawingPort* const port = ports[data[1] % 4];
  SetCurrentPortAndDevice(port, nullptr);
  const Handle picture = AllocateHandle(static_cast<std::int32_t>(size));
  std::memcpy(*picture, data, size);
  const bool record = data[1] & 4;
  const Rectangle destination = data[1] & 8 ? wideOpenRectangle : Rectangle{0, 0, 30, 50};
  const Handle copy = record ? asHandle(BeginPictureRecording(&destination)) : nullptr;
  DrawingPort before;
  std::memcpy(static_cast<void*>(&before), port, sizeof before);
  PlayPictureInRect(reinterpret_cast<RecordedPicture**>(picture), &destination);
  if (std::memcmp(&before, port, sizeof before) != 0) std::abort();
  if (record) {
    EndPictureRecording();
    DestroyHandle(copy);
  }
  DestroyHandle(picture);
  return 0;
}
