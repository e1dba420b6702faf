// Aligning rectangles and windows to the screens under them, and what else is asked of a screen.

#include "imagecompression/alignment/alignment.h"

#include <lumenfold/offscreen.h>
#include <lumenfold/palettes.h>
#include <lumenfold/screen_alignment.h>

#include "drawing/geometry/rectangles.h"
#include "drawing/ports/ports.h"
#include "frame/operations.h"
#include "imagecompression/descriptions/descriptions.h"

namespace lumenfold {
namespace {

/// A left edge is to be a multiple of so many pixels.
int stepOf(int pixelSize) {
  constexpr int widestStep = 16, wideAccessMode = 4;
  if (pixelSize == 32) return globals().depth32Mode >= wideAccessMode ? 4 : 1;
  // A size of 8 gives 4, 16 gives 2, and 1 gives 32, which is held to 16; sizes that don't divide
  // 32, such as 24, give 1. The step is thus a power of two, which the mask in `alignScreenRect`
  // needs.
  return pixelSize > 0 && 32 % pixelSize == 0 ? std::min(32 / pixelSize, widestStep) : 1;
}

void alignScreenRect(Rectangle* rect, const AlignmentProcRecord* client) {
  int step = 1, screens = 0, screenRight = 0;
  for (GraphicsDevice** device = GetDeviceListHead(); device;
       device = GetNextDeviceInList(device)) {
    if (isEmpty(intersection((*device)->rect, *rect))) continue;
    // Of powers of two the largest is a multiple of the others, so one step suits every screen
    // that the rectangle touches. If it touches none, the step stays 1 and the rectangle isn't
    // shifted here.
    step = std::max(step, stepOf((*(*device)->map)->pixelSize));
    screenRight = (*device)->rect.right;
    ++screens;
  }
  // With a step of 4, a left edge of 13 goes back 1 to 12, and 15 goes forth 1 to 16, unless that
  // crosses the right edge of its one screen; then it goes back 3. Ties go back. The mask also
  // works left of zero: -3 gives 1, and so -4.
  const int back = rect->left & (step - 1), forth = step - back;
  const bool leavesScreen = screens == 1 && rect->right + forth > screenRight;
  *rect = offset(*rect, back <= forth || leavesScreen ? -back : forth, 0);
  // Comes last, so what the client makes of the aligned rectangle stands.
  if (client && client->procedure) client->procedure(rect, client->refcon);
}

void alignWindow(ToolboxWindow* window, bool toFront, const Rectangle* part,
                 const AlignmentProcRecord* client) {
  if (!window) return;
  const CurrentPortScope scope;
  SetCurrentPortAndDevice(window, GetMainScreenDevice());
  const Rectangle before = globalRectOf(*window, part);
  Rectangle after = before;
  AlignScreenRect(&after, client);
  // Only the top left is compared. When it is unchanged the window isn't touched, and `toFront`
  // has no effect.
  if (after.left != before.left || after.top != before.top)
    moveWindowBy(*window, after.left - before.left, after.top - before.top, toFront);
}

ErrorCode getCurrentDeviceRect(GraphicsDevice*** out, Rectangle* rect) {
  GraphicsDevice** const device = GetCurrentDevice();
  if (out) *out = device;
  if (rect) *rect = device ? (*device)->rect : Rectangle{};
  return noError;
}

bool hasDriver(GraphicsDevice** device) { return device && (*device)->reference != 0; }

// `scale` is left as it was when the device has no driver; otherwise it is set even on failure,
// then to 0.
ErrorCode deviceHasScale(GraphicsDevice** device, std::int16_t depth, FixedPoint* scale) {
  if (!hasDriver(device)) return notIndexedDeviceError;
  const bool grey = depth > greyDepthOffset;
  const bool supported =
      HasDeviceDepth(device, static_cast<std::int16_t>(grey ? depth - greyDepthOffset : depth), 1,
                     grey) != 0;
  *scale = supported ? fixedOne : 0;
  return supported ? noError : depthError;
}

ErrorCode getDeviceScale(GraphicsDevice** device, FixedPoint* scale, std::int16_t* flags) {
  if (!hasDriver(device)) return notIndexedDeviceError;
  if (flags) *flags = 0;
  *scale = fixedOne;
  return noError;
}

ErrorCode setDeviceScale(GraphicsDevice** device, FixedPoint scale, std::int16_t) {
  if (!hasDriver(device)) return notIndexedDeviceError;
  return scale == fixedOne ? noError : parameterError;
}

ErrorCode succeed(Word, Word) { return noError; }

constexpr Implementation operations[] = {
    implements<AlignScreenRect, alignScreenRect>(),
    implements<AlignWindow, alignWindow>(),
    implements<GetCurrentDeviceRect, getCurrentDeviceRect>(),
    implements<DeviceHasScale, deviceHasScale>(),
    implements<GetDeviceScale, getDeviceScale>(),
    implements<SetDeviceScale, setDeviceScale>(),
    implements<ImageManagerNoOp88, succeed>(),
    implements<ImageManagerNoOp89, succeed>(),
};
const OperationList alignmentOperations{operations};

}  // namespace

Rectangle globalRectOf(ToolboxWindow& window, const Rectangle* part) {
  const CurrentPortScope scope;
  SetCurrentPort(&window);
  // The local point (0, 0) gives the shift between the two coordinate systems. It need not be the
  // corner of `portRect`, so a part and the whole content can both be shifted by it.
  PointVH origin{};
  LocalToGlobalPoint(&origin);
  return offset(part ? *part : window.portRect, origin.h, origin.v);
}

void moveWindowBy(ToolboxWindow& window, int dh, int dv, bool toFront) {
  const Rectangle moved = offset(globalRectOf(window, nullptr), dh, dv);
  MoveWindowTo(&window, moved.left, moved.top, toFront);
}

}  // namespace lumenfold
