// From a frame call to the frame engine: the clip, and the screens under the destination.

#include "blit/rows/transfer_colors.h"
#include "drawing/colors/colors.h"
#include "drawing/geometry/mapping.h"
#include "drawing/geometry/region_scan.h"
#include "drawing/geometry/work_region.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/ports.h"
#include "drawing/screen/screen_access.h"
#include "frame/hooks.h"
#include "frame/operations.h"
#include "imagecompression/compression/compression.h"
#include "imagecompression/frames/frame.h"
#include "imagecompression/manager.h"
#include "imagecompression/sequences/reports.h"
#include "imagecompression/sequences/screen_access.h"

namespace lumenfold {
namespace {

// Carries an image operation from its entry point to the devices it touches. An operation is
// packed into a Walk, and walkDevices sends it down the compressing or the drawing branch. Drawing
// narrows the clip, then picks an off-screen map, one screen, the deepest screen or each screen in
// turn. Walk::runOn passes the result to dispatch, which sorts by mode and calls the compressor or
// drawFrame. The walk notes that it was dispatched, so walkDevices answers the caller itself only
// when it ended earlier; dispatchImageOperation skips the walk altogether.
bool compresses(std::int16_t mode) {
  return mode == compressImageMode || mode == compressImageWithOptionsMode ||
         mode == beginCompressionMode || mode == compressFrameMode;
}

// ---- One device --------------------------------------------------------------------------------

/// Each screen decodes the frame anew.
ErrorCode rewindData(Sequence& sequence, const std::uint8_t*& data) {
  const DataLoadingProcRecord& loading = sequence.dataLoadingProc;
  // The first pass uses the data as handed in. Later ones call the procedure with no buffer and
  // size 0, then with the address of the pointer, which it may move; the second call is skipped if
  // the first fails.
  if (sequence.firstDevicePass || !loading.procedure) return noError;
  const bool fails = loading.procedure(nullptr, 0, loading.refcon) != noError ||
                     loading.procedure(&data, 1, loading.refcon) != noError;
  return fails ? codecLoadingError : noError;
}

// The request is a copy, so a rewound data pointer or a replaced operation does not reach the next
// screen's pass.
ErrorCode dispatch(Sequence& sequence, std::int16_t mode, FrameRequest request) {
  ImageOperation& operation = request.operation;
  if (compresses(mode))
    return compressFor(mode, sequence, request.destination, const_cast<std::uint8_t*>(request.data),
                       operation);
  if (mode == decompressImageMode) {
    // Only the progress procedure survives. Completion, frame time and out flags fall back to
    // their defaults, so the image is drawn unscheduled.
    operation = {.progress = operation.progress};
  } else if (mode == decompressFrameMode || mode == beginDecompressionMode) {
    operation.progress = &sequence.progressProc;
  } else {
    return parameterError;
  }
  request.examinesOnly = mode == beginDecompressionMode;
  // Without data there is nothing to examine, which counts as success.
  if (request.examinesOnly && !request.data) return noError;
  if (const ErrorCode error = rewindData(sequence, request.data)) return error;
  const ErrorCode error = drawFrame(sequence, request).error;
  // A frame on three screens passes here three times but counts once. The sum is formed in 64
  // bits, so 2147483647 wraps to the lowest value instead of overflowing.
  if (error == noError && mode == decompressFrameMode && sequence.firstDevicePass)
    sequence.frameNumber = static_cast<std::int32_t>(sequence.frameNumber + 1LL);
  return error;
}

/// The port clips nothing of the rectangle while this lives.
class OpenClipScope {
 public:
  OpenClipScope(DrawingPort& port, const Rectangle& rect) : port_(port), clip_(port.clipRegion) {
    // A rectangular clip that already holds the rectangle stays. On this exit, as when no region
    // can be made, open_ remains empty and the port keeps its own clip.
    if (isRectangular(clip_) && contains((*clip_)->box, rect)) return;
    if (!madeOnce(open_)) return;
    SetRegionToRect(open_.get(), &wideOpenRectangle);
    port.clipRegion = open_.get();
  }
  ~OpenClipScope() {
    // Runs before open_ is destroyed, so the port never points to a freed region.
    if (open_) port_.clipRegion = clip_;
  }
  OpenClipScope(const OpenClipScope&) = delete;

 private:
  DrawingPort& port_;
  ScanRegion** clip_;
  OwnedRecord<ScanRegion> open_;
};

// ---- The walk ----------------------------------------------------------------------------------

struct Walk {
  Sequence& sequence;
  std::int16_t mode;
  ImageOperation operation;
  // Null means no clip; narrowClip may put another region here.
  ScanRegion** clip;
  Rectangle rect;
  // Stays empty until the branch has its access to the screen, then takes a copy of the map.
  PixelMap pixels;
  const std::uint8_t* data;
  std::uint32_t flags;
  bool dispatched = false;  // the frame's report is in other hands

  ErrorCode runOn(const PixelMap& map, ScanRegion** within) {
    // Set ahead of the call, so a dispatch that fails counts too.
    dispatched = true;
    return dispatch(sequence, mode, {map, within, data, operation});
  }
  // Local to global coordinates: with bounds.left at -100, a local 10 becomes 110. With a clip,
  // only its bounding box counts, so a screen lying in a gap of the region may still be found.
  Rectangle globalRect() const {
    const Rectangle visible = clip ? intersection(rect, (*clip)->box) : rect;
    return offset(visible, -pixels.bounds.left, -pixels.bounds.top);
  }
};

ErrorCode narrowClip(Walk& walk) {
  if (!(walk.flags & (walkFlag::withinVisibleRegion | walkFlag::withinPortClip))) return noError;
  DrawingPort& port = *walk.sequence.port;
  ScanRegion** visible = nullptr;
  // The visible region is left out for pixels that need the window system.
  if ((walk.flags & walkFlag::withinVisibleRegion) && !needsWindowSystem(walk.pixels))
    visible = port.visibleRegion;
  ScanRegion** portClip = walk.flags & walkFlag::withinPortClip ? port.clipRegion : nullptr;
  if (const ErrorCode error = findClip(walk.rect, walk.rect, {walk.clip, visible, portClip},
                                       walk.sequence.deviceClipRegion, walk.clip))
    return error;
  // With no region the whole rectangle shows, so that is what gets tested. An empty result ends
  // the walk before any dispatch.
  return isEmpty(walk.clip ? (*walk.clip)->box : walk.rect) ? nothingVisibleError : noError;
}

ErrorCode runOnScreen(Walk& walk, GraphicsDevice** screen, ScanRegion** clip) {
  Sequence& sequence = walk.sequence;
  DrawingPort& port = *sequence.port;
  const bool isMain = screen == globals().mainDevice;
  sequence.device = screen;
  sequence.otherScreen = isMain ? nullptr : screen;
  // The exchange stores this screen's state and yields the last one's. If only one of the two has
  // a color search, the codec's earlier answer no longer holds. Sequences with a parent skip this.
  if (!sequence.parentSequence && std::exchange(sequence.detour.deviceSearchesColors,
                                                hasColorSearch(screen)) != hasColorSearch(screen))
    sequence.preflightPending = true;
  const CurrentDeviceScope scope(screen);
  // Refreshing the port colors for another screen may change these values, so they are put back
  // before the next screen has its turn.
  const std::uint32_t foreground = port.foregroundValue, background = port.backgroundValue;
  if (!isMain && (walk.flags & walkFlag::matchPortColors)) refreshPortColors(port);
  const ErrorCode error = walk.runOn(pixelsOfDevice(screen, walk.pixels.bounds), clip);
  port.foregroundValue = foreground;
  port.backgroundValue = background;
  return error;
}

/// The drawing layer takes the buffer to all screens.
ErrorCode runOnDeepestScreen(Walk& walk, GraphicsDevice** deepest) {
  PixelMap map = mapOf(deepest);
  // Pixel format and colors stay those of the deepest screen, while the bitmap part, bounds
  // included, comes from the destination.
  static_cast<BitmapRecord&>(map) = walk.pixels;
  map.link = walk.pixels.link;
  walk.sequence.device = deepest;
  walk.sequence.detour.allDevicesAtOnce = true;
  const CurrentDeviceScope scope(deepest);
  return walk.runOn(map, walk.clip);
}

ErrorCode runOnEachScreen(Walk& walk, std::span<GraphicsDevice** const> screens) {
  Sequence& sequence = walk.sequence;
  // Withheld from the single passes, or a caller with two screens would hear of completion twice.
  // It is told once, after the loop.
  const CodecCompletionProc* completion = std::exchange(walk.operation.completion, nullptr);
  const WorkRegion clip;
  // If there is no region, the loop stops at its first check and the caller still gets the error.
  ErrorCode error = clip ? noError : memoryFullError;
  for (GraphicsDevice** screen : screens) {
    if (error != noError) break;
    // The reverse of globalRect: with bounds.left at -100, a screen starting at global 1024 starts
    // at local 924.
    const Rectangle local =
        offset((*screen)->rect, walk.pixels.bounds.left, walk.pixels.bounds.top);
    SetRegionToRect(clip, &local);
    if (walk.clip) IntersectRegions(clip, walk.clip, clip);
    error = runOnScreen(walk, screen, clip);
    // From here on dispatch rewinds the data and leaves the frame number alone.
    sequence.firstDevicePass = false;
    if (sequence.callFlags & frameFlag::decodeOnly) break;
  }
  // The next frame starts with a first pass again. Marking the walk dispatched, even if no pass
  // ran, keeps walkDevices from clearing the out flags afterwards.
  sequence.firstDevicePass = walk.dispatched = true;
  tellCaller(completion, error);
  return error;
}

ErrorCode runOnScreens(Walk& walk) {
  Sequence& sequence = walk.sequence;
  // A sequence with a parent stays on the device it was given and looks for no others.
  if (sequence.parentSequence) return runOnScreen(walk, sequence.device, walk.clip);
  const auto screens = screensUnder(walk.globalRect());
  if (screens.empty()) return nothingVisibleError;
  // Beginning only examines, so runCodec must not take the screen for it.
  sequence.onScreen = walk.mode != beginDecompressionMode;
  sequence.screenRect = walk.globalRect();
  // Moving from one screen to two turns false into true and asks for a new preflight; the next
  // frame on two screens finds true and does not.
  if (std::exchange(sequence.spansDevices, screens.size() > 1) != (screens.size() > 1))
    sequence.preflightPending = true;
  if (screens.size() == 1) return runOnScreen(walk, screens.front(), walk.clip);
  // The first screen of the list is taken as the deepest.
  if (walk.flags & walkFlag::deepestDeviceOnly) return runOnDeepestScreen(walk, screens.front());
  // With several screens and neither flag, nothing is dispatched and walkDevices reports success.
  return walk.flags & walkFlag::everyDevice ? runOnEachScreen(walk, screens) : noError;
}

ErrorCode walkForDrawing(Walk& walk, PixelMap** destination) {
  Sequence& sequence = walk.sequence;
  SequenceAccessScope access;
  if (!walk.operation.frameTime) {
    // Before the screen is taken: a frame that is being drawn can't finish without it.
    if (sequence.reports.outstanding || sequence.reports.maybeBusy) finishFrames(sequence);
    if (isOnScreen(*destination))
      if (const ErrorCode answer = access.begin(sequence, beginDestinationAccess);
          isFatalForAccess(answer))
        return answer;
  } else if (isOnScreen(*destination) && hooks::noticeWindowChange) {
    hooks::noticeWindowChange(sequence.port);
  }
  walk.pixels = **destination;  // only now: the window may have been found elsewhere
  if (const ErrorCode error = narrowClip(walk)) return error;
  std::optional<OpenClipScope> openClip;
  // Must come after narrowClip, which may still read the port's own clip. The optional keeps the
  // clip open through the dispatch.
  if (walk.flags & walkFlag::openPortClip) openClip.emplace(*sequence.port, walk.rect);
  sequence.onScreen = false;
  // With a detour procedure even an on-screen destination goes out whole, not split by screen.
  if (isOnScreen(&walk.pixels) && !sequence.detour.procedure) return runOnScreens(walk);
  return walk.runOn(walk.pixels, walk.clip);
}

/// A source on several screens is gathered in the buffer, by the drawing layer.
ErrorCode walkForCompressing(Walk& walk, PixelMap** source) {
  const bool onScreen = isOnScreen(*source);
  const ScreenAccessScope access(onScreen);
  walk.pixels = **source;
  const auto screens = onScreen ? screensUnder(walk.globalRect()) : std::vector<GraphicsDevice**>();
  if (onScreen && screens.empty()) return nothingVisibleError;
  walk.sequence.spansDevices = screens.size() > 1;
  // A source on one screen is read through that screen's own map.
  if (screens.size() == 1) walk.pixels = pixelsOfDevice(screens.front(), walk.pixels.bounds);
  return walk.runOn(walk.pixels, nullptr);
}

ErrorCode walkDevices(Walk walk, PixelMap** pixels) {
  // The old value is put back at the end, so a walk nested in another leaves the outer one marked
  // as drawing.
  const bool wasDrawing = std::exchange(walk.sequence.drawing, true);
  if (const DrawingPort* port = walk.sequence.port)
    walk.sequence.portIsOnScreen = isOnScreen(&port->bitmap);
  const ErrorCode error = !walk.sequence.port     ? parameterError
                          : compresses(walk.mode) ? walkForCompressing(walk, pixels)
                                                  : walkForDrawing(walk, pixels);
  walk.sequence.drawing = wasDrawing;
  if (walk.dispatched) return error;
  // Nothing was dispatched, so the out flags and the completion are settled here.
  if (walk.operation.outFlags) *walk.operation.outFlags = 0;
  tellCaller(walk.operation.completion, error);
  return error;
}

// ---- Operations --------------------------------------------------------------------------------

ErrorCode runImageOperation(const ImageOperation* operation, std::int16_t mode,
                            ImageSequence reference, ScanRegion** clip, const Rectangle* rect,
                            PixelMap** pixels, const void* data, std::uint32_t flags) {
  const SharedSequence sequence = findSequence(reference);
  // Clip and data may be null.
  if (!sequence || !operation || !rect || !pixels) return parameterError;
  return walkDevices(
      {*sequence, mode, *operation, clip, *rect, {}, static_cast<const std::uint8_t*>(data), flags},
      pixels);
}

ErrorCode dispatchImageOperation(const ImageOperation* operation, std::int16_t mode,
                                 ImageSequence reference, ScanRegion** clip, const PixelMap* pixels,
                                 const void* data) {
  const SharedSequence sequence = findSequence(reference);
  if (!sequence || !operation || !pixels) return parameterError;
  return dispatch(*sequence, mode,
                  {*pixels, clip, static_cast<const std::uint8_t*>(data), *operation});
}

void takeFrameTime(Sequence& sequence, const FrameTimeRecord& time, ImageOperation& operation) {
  // A field is read only if the record extends past its start; a size equal to the offset does not
  // reach it. The comparison keeps the sign, so a negative size reaches nothing.
  const auto reaches = [&](std::size_t offset) {
    return std::cmp_greater(time.recordSize, offset);
  };
  // Without a time base the frame is unscheduled, though its number and virtual start are still
  // taken.
  if (time.base) operation.frameTime = &time;
  if (reaches(offsetof(FrameTimeRecord, frameNumber)) && time.frameNumber != 0)
    sequence.frameNumber = time.frameNumber;
  // Points into the caller's record, which must last as long as the operation uses it.
  if (reaches(offsetof(FrameTimeRecord, virtualStart)) && (time.frameFlags & frameHasVirtualStart))
    operation.virtualStart = &time.virtualStart;
}

ErrorCode runFrameWithParams(Sequence& sequence, const void* data, std::int32_t size,
                             std::uint16_t flags, std::uint16_t* outFlags,
                             const CodecCompletionProc* completion, const FrameTimeRecord* time) {
  constexpr std::uint32_t walkFlags = walkFlag::everyDevice | walkFlag::withinVisibleRegion |
                                      walkFlag::openPortClip | walkFlag::matchPortColors;
  if (!sequence.ownedDescription) return parameterError;
  if (flags & frameFlag::keepBuffer) flags |= frameFlag::useBuffer;
  sequence.callFlags = flags;
  // The size of a loading procedure's buffer stays; that of an earlier frame says nothing.
  if (size != 0 || !sequence.dataLoadingProc.procedure) sequence.dataSize = size;
  if (sequence.standIn) sequence.standIn->follow();
  ImageOperation operation{completion, outFlags};
  if (time) takeFrameTime(sequence, *time, operation);
  // Must precede the two setters, so that the caller's port and device are what it restores.
  const CurrentPortScope scope;
  setThreadCurrentPort(sequence.port);
  setThreadCurrentDevice(sequence.device);
  const ModeColorScope color(sequence.transferMode, sequence.opColor);
  imageManager.aborting = false;
  return walkDevices({sequence,
                      decompressFrameMode,
                      operation,
                      sequence.clipRegion,
                      sequence.destinationRect,
                      {},
                      static_cast<const std::uint8_t*>(data),
                      walkFlags},
                     sequence.port->color.map);
}

ErrorCode runFrame(Sequence& sequence, const void* data, std::int32_t size, std::uint16_t flags,
                   std::uint16_t* outFlags, const CodecCompletionProc* completion) {
  return runFrameWithParams(sequence, data, size, flags, outFlags, completion, nullptr);
}

ErrorCode runFrameUnsized(Sequence& sequence, const void* data, std::uint16_t flags,
                          std::uint16_t* outFlags, const CodecCompletionProc* completion) {
  // Size 0 keeps the known data size when there is a loading procedure, and otherwise clears it.
  return runFrameWithParams(sequence, data, 0, flags, outFlags, completion, nullptr);
}

constexpr Implementation operations[] = {
    implements<RunImageOperation, runImageOperation>(),
    implements<DispatchImageOperation, dispatchImageOperation>(),
    implements<RunDecompressionFrameWithParams, onSequence<runFrameWithParams>>(),
    implements<RunDecompressionFrame, onSequence<runFrame>>(),
    implements<RunDecompressionFrameUnsized, onSequence<runFrameUnsized>>(),
};
const OperationList deviceWalkOperations{operations};

}  // namespace
}  // namespace lumenfold
