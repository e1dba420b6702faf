/*
 * Opens and ends direct access to the pixels a sequence draws into, hands a codec a pixel map for
 * them, and tells whether the destination has changed since it was last remembered. A begin picks
 * a port by the drawing path and puts an entry on the thread's own list; an end removes that
 * sequence's newest entry, and a scope removes whatever was added after it. rememberVisiblePart
 * stores the region and bounds under sequenceMutex, and a later direct begin compares them with
 * the port.
 */
#include "imagecompression/sequences/screen_access.h"

#include <lumenfold/display.h>

#include <atomic>

#include "drawing/geometry/mapping.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/pixel_maps.h"
#include "drawing/ports/ports.h"
#include "drawing/screen/screen_access.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

// The pointer is only compared here and not followed, so an entry may outlast its sequence.
struct OpenAccess {
  ImageSequence sequence;
  bool holdsScreen;  // it has begun an access of the drawing layer
};
thread_local std::vector<OpenAccess> openAccesses;  // oldest first

/// Only access keeps the port's pixels where they are, so it is not asked whose they are before.
ErrorCode openPort(Sequence& sequence, DrawingPort* port) {
  // Only the outermost entry of a sequence on this thread holds the screen. Begin, begin, end, end
  // gives the flags true and false; the false one goes first and ends nothing, the true one ends
  // the single screen access.
  const bool nested = std::ranges::any_of(openAccesses, [&](const OpenAccess& each) {
    return each.sequence == &sequence && each.holdsScreen;
  });
  const bool holdsScreen = !nested && port == sequence.port && sequence.portIsOnScreen;
  // The entry is added before the result is known, so it stays when BeginScreenAccess answers with
  // an error, and an end still finds its match.
  openAccesses.push_back({&sequence, holdsScreen});
  return holdsScreen ? BeginScreenAccess(port) : noError;
}

ErrorCode close(std::vector<OpenAccess>::iterator access) {
  // Read before erase, which destroys the entry.
  const bool heldScreen = access->holdsScreen;
  openAccesses.erase(access);
  return heldScreen ? endSurfaceAccess(globals().mainDevice) : noError;
}

std::span<const std::uint8_t> bytesOfRegion(ScanRegion** region) {
  return {reinterpret_cast<const std::uint8_t*>(*region), (*region)->size};
}

// The order decides which notice wins: a window both resized and covered differently answers
// windowUncoveredNotice. An empty stored region, as in a fresh record, differs from a region that
// has bytes.
ErrorCode changeSinceLastFrame(Sequence& sequence) {
  const Rectangle bounds = (*sequence.port->color.map)->bounds;
  const SequenceLock lock(sequenceMutex);
  const FrameReports& last = sequence.reports;
  if (!std::ranges::equal(bytesOfRegion(sequence.port->visibleRegion), last.visibleRegion))
    return windowUncoveredNotice;
  if (!sameSize(bounds, last.portBounds)) return windowResizedNotice;
  return bounds != last.portBounds ? windowMovedNotice : noError;
}

// Works on a copy, so the port keeps its own map. The order matters: a moved window's bounds must
// be in place before pixelsOfDevice takes its left and top, and widenToScreen recognises the
// screen by the base that pixelAddress then replaces.
PixelMap pixelsForCodec(const DrawingPort& port, bool windowMoved, GraphicsDevice** otherScreen) {
  PixelMap map = **port.color.map;
  if (windowMoved) map.bounds = boundsInMovedWindow(port);
  if (otherScreen) map = pixelsOfDevice(otherScreen, map.bounds);
  widenToScreen(map);
  map.base = pixelAddress(map);
  map.rowBytes &= ~colorPortVersion;
  if (map.storage == handleStorage) map.storage = lockedStorage;
  return map;
}

bool hasScreen() { return (*(*globals().mainDevice)->access)->drawing.isMine(); }

ErrorCode beginCodecScreenAccess(Sequence& sequence, PixelMap* out, std::uint8_t flags) {
  const DrawingPath path = sequence.drawingPath;
  const bool asked = flags & beginDestinationAccess, direct = path == DrawingPath::direct;
  DrawingPort* port = asked || direct                 ? sequence.port
                      : path == DrawingPath::buffered ? sequence.buffer.world
                                                      : nullptr;
  // Path none without beginDestinationAccess ends here, before openPort, so there is no entry to
  // end.
  if (!port || !port->isColor()) return parameterError;
  ErrorCode result = openPort(sequence, port);
  if (result == surfaceRefusedError && !hasScreen()) return result;  // the port may be changing
  // A port that is no window's has its regions; one whose window is gone has lost them.
  if (result == noNativeWindowNotice && port->visibleRegion) result = noError;
  if (out)
    *out = pixelsForCodec(*port, result == windowMovedNotice,
                          asked || direct ? sequence.otherScreen.load() : nullptr);
  const bool failed =
      result == surfaceRefusedError || result == noNativeWindowNotice || result == surfaceLostError;
  // Only a direct access that didn't ask for the destination is compared with the last frame.
  if (failed || asked || !direct) return result;
  // The lower notice is the graver one: a window that had moved may be covered by now.
  return std::min(result, changeSinceLastFrame(sequence));
}

ErrorCode endCodecScreenAccess(Sequence& sequence, std::uint8_t flags) {
  if (sequence.drawingPath == DrawingPath::none && !(flags & endDestinationAccess))
    return parameterError;
  return endSequenceAccess(&sequence);
}

constexpr Implementation operations[] = {
    implements<BeginCodecScreenAccess, onSequence<beginCodecScreenAccess>>(),
    implements<EndCodecScreenAccess, onSequence<endCodecScreenAccess>>(),
};
const OperationList sequenceAccessOperations{operations};

}  // namespace

ErrorCode endSequenceAccess(ImageSequence sequence) {
  const auto newest = std::ranges::find(openAccesses.rbegin(), openAccesses.rend(), sequence,
                                        &OpenAccess::sequence);
  // base() points one past the entry found. With A, B, A open, ending A finds the third, base() is
  // the end, and one less is the third again.
  return newest != openAccesses.rend() ? close(newest.base() - 1) : noError;
}

SequenceAccessScope::SequenceAccessScope() : openBefore_(openAccesses.size()) {}

// Counts rather than iterators, which a growing vector would invalidate. With 2 open before, 3
// begun and 1 ended since, 4 are open and the newest 2 are closed.
SequenceAccessScope::~SequenceAccessScope() {
  while (openAccesses.size() > openBefore_) close(openAccesses.end() - 1);
}

ErrorCode SequenceAccessScope::begin(Sequence& sequence, std::uint8_t flags) {
  return beginCodecScreenAccess(sequence, nullptr, flags);
}

bool isFatalForAccess(ErrorCode answer) {
  return (answer == surfaceRefusedError || answer == surfaceLostError) &&
         !isReachable(globals().mainDevice);
}

void widenToScreen(PixelMap& map) {
  // A film's frame may come here, without the lock, while the screen's mode changes.
  if (map.base != std::atomic_ref(globals().screenBase).load() || !globals().mainDevice) return;
  // Keeps the port's origin and takes the size of the main screen. Left -40 and top -60 on a
  // screen of 1920 by 1080 that starts at 0, 0 give right 1880 and bottom 1020.
  map.bounds = offset(mapOf(globals().mainDevice).bounds, map.bounds.left, map.bounds.top);
}

PixelMap pixelsOfDevice(GraphicsDevice** device, const Rectangle& portBounds) {
  PixelMap map = mapOf(device);
  map.bounds = offset(map.bounds, portBounds.left, portBounds.top);
  map.storage = reachableStorage;
  return map;
}

void rememberVisiblePart(Sequence& sequence) {
  const auto visible = bytesOfRegion(sequence.port->visibleRegion);
  const Rectangle bounds = (*sequence.port->color.map)->bounds;
  FrameReports& last = sequence.reports;
  // Spares the lock and the copy when nothing has changed. Reading here without sequenceMutex
  // relies on no other thread writing these two fields meanwhile.
  if (std::ranges::equal(visible, last.visibleRegion) && bounds == last.portBounds) return;
  const SequenceLock lock(sequenceMutex);
  last.visibleRegion.assign(visible.begin(), visible.end());
  last.portBounds = bounds;
}

}  // namespace lumenfold
