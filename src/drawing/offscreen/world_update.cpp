// Changing an offscreen world's size, format or colours. A change of pixels makes a new world,
// which takes over the old one's drawing state and, when asked, its picture.

#include <lumenfold/shapes.h>
#include <lumenfold/transfers.h>

#include <algorithm>
#include <utility>

#include "drawing/colors/colors.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/offscreen/offscreen_worlds.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/pattern_types.h"
#include "drawing/ports/pixel_formats.h"
#include "drawing/ports/pixel_maps.h"
#include "drawing/ports/ports.h"
#include "drawing/screen/screen_access.h"
#include "frame/memory.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

// What the world is to become, once planUpdate has settled what the caller left open. changesOf
// compares it with the world as it is, and the functions that carry out the change take their
// values from it.
struct WorldUpdate {
  FourCharacterCode format;
  int bits;
  Rectangle bounds;
  ColorLookupTable** colors;  // null: the standard ones
  std::uint32_t flags;
  std::int16_t alignment;

  bool keepsPicture() const { return flags & (worldClip | worldStretch); }
};

bool areKnownFlags(std::uint32_t flags) {
  // Clip and stretch exclude each other, and dither is only good with one of them. Dither alone
  // leaves 0 here while the flags themselves are not 0, so it is refused.
  const std::uint32_t fit = flags & ~worldDither;
  return fit == worldClip || fit == worldStretch || flags == 0;
}

// Refers to the field in the device's own record, so that moveWorld and remakeWorld can also
// assign through it.
std::int16_t& alignmentOf(const DrawingPort& world) {
  return (*(*(*world.color.extras)->worldDevice)->access)->alignment;
}

// A given device overrides both format and colours, even a format that is not 0. With neither
// device nor format, the deepest screen under the bounds takes the device's part, and the bounds
// move to 0, 0.
ErrorCode planUpdate(const DrawingPort& world, FourCharacterCode format, const Rectangle& bounds,
                     ColorLookupTable** colors, GraphicsDevice** device, std::uint32_t flags,
                     WorldUpdate& plan) {
  if (isEmpty(bounds) || !areKnownFlags(flags)) return parameterError;
  plan = {.format = format,
          .bounds = bounds,
          .colors = colors,
          .flags = flags,
          .alignment = alignmentOf(world)};
  if (format == 0 && !device) {
    device = GetDeepestDeviceInRect(&bounds);
    if (!device) return parameterError;
    plan.bounds = offset(bounds, -bounds.left, -bounds.top);
    plan.alignment = alignmentOn(device, bounds);
    if (isEmpty(plan.bounds)) return parameterError;  // too large for that
  }
  if (device) {
    const PixelMap& map = mapOf(device);
    plan.format = formatOf(map);
    plan.colors = map.colorTable;
  }
  // A table of one entry counts as none, as it does when a world is made.
  if (plan.colors && (*plan.colors)->lastIndex <= 0) plan.colors = nullptr;
  plan.bits = bitsPerPixel(plan.format);
  return plan.bits ? noError : depthError;
}

/// What differs between a world and the plan, as the flags that the caller gets.
std::uint32_t changesOf(const DrawingPort& world, const WorldUpdate& plan) {
  const PixelMap& map = **world.color.map;
  std::uint32_t changes = 0;
  const int width = widthOf(plan.bounds), height = heightOf(plan.bounds);
  // Only the size counts. Bounds of the same size elsewhere are no change here, and moveWorld sees
  // to them.
  if (width != widthOf(map.bounds) || height != heightOf(map.bounds)) {
    if (wordRowBytes(width, plan.bits) != map.bytesPerRow()) changes |= worldRowBytesChanged;
    // A new size is reported as a stretch unless clipping was asked for, even when the caller
    // passed no flags at all.
    changes |= plan.flags & worldClip ? worldClip : worldStretch;
  }
  if (plan.alignment != alignmentOf(world)) changes |= worldAlignmentChanged;
  if (plan.format != map.format) changes |= worldFormatChanged | (plan.flags & worldDither);
  const bool indexed = plan.bits < 16;  // others have no use for the given colours
  // Tables are compared by seed, not entry by entry. Without given colours, the seed is the one
  // that the format's standard table would have.
  const std::uint32_t seed =
      indexed && plan.colors ? (*plan.colors)->seed : standardColorSeed(plan.format);
  if (seed != (*map.colorTable)->seed) changes |= worldColorsChanged;
  return changes;
}

/// Into a world, whatever its own clip and colours are.
void copyPixels(const BitmapRecord& source, const Rectangle& from, DrawingPort& world,
                const Rectangle& to, std::int16_t mode) {
  const CurrentPortScope restore;
  // Null will do for the device, because setting a world as the port brings its own.
  SetCurrentPortAndDevice(&world, nullptr);
  const BlackOnWhiteScope keepColors(world);
  // The drawing globals' region only stands in during the transfer. The world's own handle goes
  // back afterwards, as the shared one must not be disposed of or changed along with the port.
  ScanRegion** const clip = std::exchange(world.clipRegion, drawingGlobals().wideOpenRegion);
  TransferBits(&source, &world.bitmap, &from, &to, mode, nullptr);
  world.clipRegion = clip;
}

// ---- Colours only ------------------------------------------------------------------------------

/// Each pixel gets the value that its colour has among the new ones.
ErrorCode changeColors(DrawingPort& world, const WorldUpdate& plan) {
  GraphicsDevice** device = (*world.color.extras)->worldDevice;
  ColorLookupTable** colors = worldColors(plan.format, plan.colors, globals().mainDevice);
  if (!colors) return drawingError();
  // The new table is not in the world yet, so on failure it is disposed of here and the old one
  // stays in use.
  if (!fillInverseTable((*device)->inverseTable, colors, (*device)->resolution)) {
    const ErrorCode error = drawingError();
    DisposeColorTable(colors);
    return error;
  }
  // A copy of the map that has the same pixel address but keeps the old table. It serves as the
  // source below, after the world itself has turned to the new colours.
  PixelMap before = **world.color.map;
  // The port's map and the device's share one table, so both must change together.
  mapOf(device).colorTable = (*world.color.map)->colorTable = colors;
  {
    const CurrentDeviceScope during(device);
    refreshPortColors(world);
  }
  // Copies the pixels onto themselves: read by the old table, written by the new. If a red is
  // entry 5 in the old colours and entry 9 in the new, its pixels go from 5 to 9. The old table is
  // needed until this is done.
  copyPixels(before, before.bounds, world, before.bounds, sourceCopy);
  DisposeColorTable(before.colorTable);
  return noError;
}

/// The same pixels under other coordinates.
void moveWorld(DrawingPort& world, const WorldUpdate& plan) {
  // Only for bounds of the present size, as the pixels and their row bytes stay. The alignment is
  // set even when the bounds are equal. Otherwise the port's map, the device's map, both
  // rectangles and the visible region must all get the same bounds.
  const Rectangle& bounds = plan.bounds;
  GraphicsDevice** device = (*world.color.extras)->worldDevice;
  alignmentOf(world) = plan.alignment;
  if (bounds == (*world.color.map)->bounds) return;
  (*world.color.map)->bounds = mapOf(device).bounds = (*device)->rect = world.portRect = bounds;
  SetRegionToRect(world.visibleRegion, &bounds);
}

// ---- A new world in the old one's place --------------------------------------------------------

/// A client's pattern is shared, the library's own is copied.
void copyPattern(DrawingPort& to, PatternField field, PixelPattern** pattern) {
  // Null also takes the other way and is passed on as it is.
  if (pattern && (*pattern)->type == patternType::bits) {
    setPatternField(to, field, (*pattern)->oneBitPattern);
  } else {
    setPatternField(to, field, pattern);
  }
}

// The chains are swapped, not copied, so that none hangs on both devices when remakeWorld disposes
// of the old one.
void copyDeviceState(GraphicsDevice** from, GraphicsDevice** to) {
  std::swap((*to)->searchChain, (*from)->searchChain);
  std::swap((*to)->complementChain, (*from)->complementChain);
  (*to)->referenceValue = (*from)->referenceValue;
}

void copyResolution(const PixelMap& from, PixelMap& to) {
  to.packType = from.packType;
  to.packSize = from.packSize;
  to.horizontalResolution = from.horizontalResolution;
  to.verticalResolution = from.verticalResolution;
}

// The new world must keep its own device, the ownership of it and its purgeable mark. With the old
// values it would point to a device that is about to be disposed of.
void copyExtras(const ColorPortExtras& from, ColorPortExtras& to) {
  ColorPortExtras copy = from;
  copy.worldDevice = to.worldDevice;
  copy.ownsDevice = to.ownsDevice;
  copy.pixelsPurgeable = to.pixelsPurgeable;
  to = copy;
}

void copyDrawingState(const DrawingPort& from, DrawingPort& to, bool clipped) {
  to.color.characterExtra = from.color.characterExtra;
  to.color.penFraction = from.color.penFraction;
  CopyRegion(from.clipRegion, to.clipRegion);
  if (clipped) {
    // The clip keeps its size and its distance from the port's corner: from a left edge of 10 to
    // one of 0, it moves by -10.
    OffsetRegion(to.clipRegion, static_cast<std::int16_t>(to.portRect.left - from.portRect.left),
                 static_cast<std::int16_t>(to.portRect.top - from.portRect.top));
  } else {
    // The clip is scaled with the port: when the width doubles from 100 to 200, an edge 50 from
    // the left comes to lie at 100.
    MapRegionBetweenRects(to.clipRegion, &from.portRect, &to.portRect);
  }
  copyPattern(to, PatternField::back, from.backPixelPattern);
  copyPattern(to, PatternField::pen, from.penPixelPattern);
  copyPattern(to, PatternField::fill, from.fillPixelPattern);
  to.penLocation = from.penLocation;
  to.penSize = from.penSize;
  to.penMode = from.penMode;
  to.font = from.font;
  to.face = from.face;
  to.textMode = from.textMode;
  to.textSize = from.textSize;
  to.spaceExtra = from.spaceExtra;
  to.colorBit = from.colorBit;
  to.patternStretch = from.patternStretch;
  to.procedures = from.procedures;
  // Has to keep the new world's device, which is read from these extras just below.
  copyExtras(**from.color.extras, **to.color.extras);
  GraphicsDevice** oldDevice = (*from.color.extras)->worldDevice;
  GraphicsDevice** newDevice = (*to.color.extras)->worldDevice;
  copyResolution(**from.color.map, **to.color.map);
  copyResolution(mapOf(oldDevice), mapOf(newDevice));
  copyDeviceState(oldDevice, newDevice);
  to.foregroundColor = from.foregroundColor;
  to.backgroundColor = from.backgroundColor;
  // The colours are worked out again for the new device, which therefore has to be current.
  const CurrentDeviceScope during(newDevice);
  refreshPortColors(to);
}

void copyPicture(const DrawingPort& from, DrawingPort& to, std::uint32_t flags) {
  Rectangle sourceRect = from.portRect, destinationRect = to.portRect;
  // Clipping cuts both rectangles to their common size from the top left, so nothing is scaled:
  // 100 by 80 into 60 by 120 copies 60 by 80. Without it the whole port is fitted to the new one.
  if (flags & worldClip) {
    const int width = std::min(widthOf(sourceRect), widthOf(destinationRect));
    const int height = std::min(heightOf(sourceRect), heightOf(destinationRect));
    for (Rectangle* each : {&sourceRect, &destinationRect}) {
      each->right = static_cast<std::int16_t>(each->left + width);
      each->bottom = static_cast<std::int16_t>(each->top + height);
    }
  }
  copyPixels(from.bitmap, sourceRect, to, destinationRect,
             flags & worldDither ? ditherCopy : sourceCopy);
}

ErrorCode remakeWorld(DrawingPort** world, const WorldUpdate& plan) {
  DrawingPort* old = *world;
  const bool purgeable = (*old->color.extras)->pixelsPurgeable;
  // A client may have put a buffer of its own there, whose pixels are purged.
  const PixelMap& pixels = **old->color.map;
  // Tested before anything is made, so the old world stays as it was. Without a picture to keep,
  // missing pixels do not matter.
  if (plan.keepsPicture() && pixels.base && !pixelAddress(pixels)) return inverseTableError;
  DrawingPort* fresh = nullptr;
  // The plan's format is never 0 here, so makeWorld keeps the bounds and leaves the alignment at
  // 0. That is why it is set afterwards.
  if (const ErrorCode error = makeWorld({.format = plan.format,
                                         .bounds = plan.bounds,
                                         .colors = plan.colors,
                                         .flags = purgeable ? worldPixelsPurgeable : 0},
                                        &fresh))
    return error;
  alignmentOf(*fresh) = plan.alignment;
  copyDrawingState(*old, *fresh, plan.flags & worldClip);
  if (plan.keepsPicture()) copyPicture(*old, *fresh, plan.flags);
  // Whatever has the old port or device as current must turn to the new ones before the old world
  // goes. The picture and the state have been copied by then.
  replaceCurrentPortEverywhere(old, fresh);
  replaceCurrentDeviceEverywhere((*old->color.extras)->worldDevice,
                                 (*fresh->color.extras)->worldDevice);
  disposeWorld(old);
  *world = fresh;
  return noError;
}

/// Errors come back sign-extended in the place of the changes.
std::uint32_t answer(ErrorCode error, std::uint32_t changes) {
  setDrawingError(error);
  // An error of -50 comes back as 0xFFFFFFCE.
  return error == noError ? changes : static_cast<std::uint32_t>(std::int32_t{error});
}

std::uint32_t updateOffscreenWorld(DrawingPort** world, FourCharacterCode format,
                                   const Rectangle* bounds, ColorLookupTable** colors,
                                   GraphicsDevice** device, std::uint32_t flags) {
  if (!world || !isPort(*world) || !bounds || !(*world)->isOffscreenWorld())
    return answer(parameterError, 0);
  WorldUpdate plan{};
  if (const ErrorCode error = planUpdate(**world, format, *bounds, colors, device, flags, plan))
    return answer(error, 0);
  const std::uint32_t changes = changesOf(**world, plan);
  // Holds only when the colours are the sole change. Together with a new format, size or
  // alignment, they take a new world.
  const bool recolors = changes == worldColorsChanged && plan.bits < 16;
  if (changes == 0 || changes == worldAlignmentChanged || recolors) {
    const ErrorCode error = recolors ? changeColors(**world, plan) : noError;
    if (error == noError) moveWorld(**world, plan);
    return answer(error, changes);
  }
  // At its old size a picture stays without being asked for: only the way it is stored changes.
  const bool resizes = changes & (worldClip | worldStretch);
  // Clipping at equal sizes copies the picture whole. The changes were worked out before, so the
  // caller does not see this flag.
  if (!resizes && !plan.keepsPicture()) plan.flags |= worldClip;
  return answer(remakeWorld(world, plan), changes | worldRemade);
}

constexpr Implementation operations[] = {
    implements<UpdateOffscreenWorld, clearing<updateOffscreenWorld>>(),
};
const OperationList worldUpdateOperations{operations};

}  // namespace
}  // namespace lumenfold
