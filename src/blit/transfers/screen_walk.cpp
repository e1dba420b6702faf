// The walk over screens: a copy from or to the screen is done once for each device that it touches,
// with that device's colours.

#include <algorithm>
#include <vector>

#include "blit/transfers/transfer_core.h"
#include "drawing/colors/colors.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/ports.h"
#include "frame/globals.h"

namespace lumenfold {
namespace {

using Device = GraphicsDevice**;

// The screen flag is the one test here; the order is that of the device list.
std::vector<Device> activeDevices() {
  std::vector<Device> devices;
  for (Device device = globals().deviceList; device; device = (*device)->next)
    if (hasFlag(**device, deviceFlag::screen)) devices.push_back(device);
  return devices;
}

/// Each run finds the highlight mode and the colours as the first one did.
class RepeatedTransfer {
 public:
  explicit RepeatedTransfer(const TransferRequest& request)
      : request_(request),
        port_(*currentPort()),
        fore_(port_.foregroundValue),
        back_(port_.backgroundValue),
        highlightFlags_(globals().highlightModeFlags),
        device_(currentDevice()) {}
  // Refreshing the colours for other devices changes the port's pixel values, so the client's are
  // put back at the end.
  ~RepeatedTransfer() {
    port_.foregroundValue = fore_;
    port_.backgroundValue = back_;
  }
  RepeatedTransfer(const RepeatedTransfer&) = delete;

  void run(Device destination, Device source) {
    // An earlier run may have changed the flags, so they are reset before the transfer.
    globals().highlightModeFlags = highlightFlags_;
    const CurrentDeviceScope scope(destination);
    // The pixel values still suit the device of the run before, or at first the current one, so a
    // repeated destination needs no refresh.
    if (destination != device_) refreshPortColors(port_);
    device_ = destination;
    transferOnDevice(request_, source);
  }

 private:
  const TransferRequest& request_;
  DrawingPort& port_;
  std::uint32_t fore_, back_;
  std::uint8_t highlightFlags_;
  Device device_;  // whose pixel values the port has
};

// Local coordinates become global by taking away the origin of the bounds: with bounds.left at
// -100, column 10 becomes 110.
Rectangle globalRectangle(const Rectangle& r, const BitmapRecord* any) {
  const Rectangle& bounds = resolvePortBitmap(any)->bounds;
  return offset(r, -bounds.left, -bounds.top);
}

/// Where the destination lies from the source. Devices are ordered so that none is drawn over
/// before its pixels have been copied on.
struct Direction {
  bool overlaps, up, left;
};

// Without overlap no device has precedence and the list's order stays. When the copy moves up, a
// device whose bottom is 480 goes before one whose top is 480; when it doesn't, the lower one goes
// first. Columns work alike.
bool precedes(const Rectangle& added, const Rectangle& earlier, Direction direction) {
  if (!direction.overlaps) return false;
  const bool rows = direction.up ? added.bottom <= earlier.top : earlier.bottom <= added.top;
  const bool columns = direction.left ? earlier.left >= added.right : added.left >= earlier.right;
  return rows || columns;
}

std::vector<Device> devicesTouching(const Rectangle& area, Direction direction) {
  std::vector<Device> sorted;
  for (Device device : activeDevices()) {
    const Rectangle& rect = (*device)->rect;
    if (isEmpty(intersection(rect, area))) continue;
    const auto place = std::ranges::find_if(
        sorted, [&](Device earlier) { return precedes(rect, (*earlier)->rect, direction); });
    // Goes in before the first device that it must precede, or at the end when there is none.
    sorted.insert(place, device);
  }
  return sorted;
}

void transferScreenToScreen(const TransferRequest& request) {
  const Rectangle from = globalRectangle(request.sourceRect, request.source);
  const Rectangle to = globalRectangle(request.destinationRect, request.destination);
  // Rectangles that merely touch count as overlapping, which affects nothing but the order of the
  // devices.
  const Direction direction{from.left <= to.right && to.left <= from.right &&
                                from.top <= to.bottom && to.top <= from.bottom,
                            to.top < from.top, to.left < from.left};
  RepeatedTransfer each(request);
  for (Device source : devicesTouching(from, direction))
    for (Device destination : devicesTouching(to, direction))
      if (source == destination || isEmpty(intersection((*source)->rect, (*destination)->rect)))
        each.run(destination, source);
}

void transferOverDevices(const TransferRequest& request) {
  const bool fromScreen = isOnScreen(request.source), toScreen = isOnScreen(request.destination);
  const Device first = globals().deviceList;
  // With neither bitmap on the screen, or with fewer than two devices in the list, one transfer is
  // enough and the port's colours need no care.
  if ((!fromScreen && !toScreen) || !first || !(*first)->next) {
    if (!toScreen) return transferOnDevice(request, first);
    const CurrentDeviceScope scope(first);
    return transferOnDevice(request, first);
  }
  // Stands for the side that isn't on the screen: the source's device when drawing to screens, the
  // destination's when reading from them.
  const Device current = currentDevice();
  if (fromScreen && toScreen) return transferScreenToScreen(request);
  RepeatedTransfer each(request);
  for (Device device : activeDevices()) {
    if (toScreen) {
      each.run(device, current);
    } else {
      each.run(current, device);
    }
  }
}

}  // namespace

ErrorCode transferEverywhere(const TransferRequest& request) {
  if (isMissingBitmap(request.source) || isMissingBitmap(request.destination))
    return parameterError;
  // The caller's request stays unchanged. The copy must outlive the walk, since RepeatedTransfer
  // keeps a reference to it.
  TransferRequest sourceMode = request;
  sourceMode.mode &= ~patternCopy;
  transferOverDevices(sourceMode);
  // Copies of the library's own leave the highlight mode for the client's.
  if (!request.plainColors) globals().highlightModeFlags |= highlightUsedUp;
  return noError;
}

}  // namespace lumenfold
