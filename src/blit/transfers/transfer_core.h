// The road of every copy: entry points, the walk over screens, and the core that clips a request,
// prepares its colours and hands it to a family.
#pragma once

#include "blit/engine_context.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/ports.h"

namespace lumenfold {

/// Gives a port its pixel values and the thread its device back; nobody disposes of these
/// meanwhile. It lies around every pixel that a client sets, so it is quicker than a
/// CurrentPortScope.
class DrawingColorsScope {
 public:
  explicit DrawingColorsScope(DrawingPort& port)
      : port_(port), fore_(port.foregroundValue), back_(port.backgroundValue) {}
  ~DrawingColorsScope() {
    port_.foregroundValue = fore_;
    port_.backgroundValue = back_;
    setThreadCurrentDevice(device_);
  }
  DrawingColorsScope(const DrawingColorsScope&) = delete;

 private:
  GraphicsDevice** const device_ = threadCurrentDevice();
  DrawingPort& port_;
  std::uint32_t fore_, back_;
};

/// Copies on one device; the source device describes the source when that is the screen. What can't
/// be drawn is dropped silently.
void transferOnDevice(const TransferRequest& request, GraphicsDevice** sourceDevice);

/// Copies wherever the request's ends lie. Answers parameterError without a source or destination.
ErrorCode transferEverywhere(const TransferRequest& request);

/// A device whose colours are those of the pixels: the given one, or the transfer device made up to
/// describe them, which then is the thread's current one.
GraphicsDevice** deviceForPixels(const PixelMapDescriptor& pixels, GraphicsDevice** device);

/// What clients pass for no bitmap: null, or the bitmap field of a port that is none.
inline bool isMissingBitmap(const BitmapRecord* any) {
  const Word port = reinterpret_cast<Word>(any) - offsetof(DrawingPort, bitmap);
  return !any || !isPort(fromWord<const DrawingPort*>(port));
}

/// Whether a bitmap is the one that the port draws into.
bool isPortBitmap(const BitmapRecord& resolved, const DrawingPort& port);

}  // namespace lumenfold
