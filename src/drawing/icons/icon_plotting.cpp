// Icons whose members come from resources, families, caches or a client's procedure: drawn, hit,
// and turned into regions.

#include <lumenfold/resources.h>

#include "drawing/colors/colors.h"
#include "drawing/colors/palettes.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/geometry/work_region.h"
#include "drawing/icons/icons.h"
#include "drawing/ports/pixel_maps.h"
#include "drawing/ports/ports.h"
#include "frame/memory.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

// ---- Where members come from -------------------------------------------------------------------

MemberFinder membersOf(std::int16_t id) {
  // The id is the same for all places; only the type changes with the place.
  return [id](std::size_t place) { return LoadResourceById(iconFamilyTypes[place], id); };
}

MemberFinder membersOf(IconLoader loader, Word data) {
  // Loader and data are captured by value because the finder outlives this call. A null loader
  // acts like an icon without members.
  return [=](std::size_t place) { return loader ? loader(iconFamilyTypes[place], data) : nullptr; };
}

/// A cache keeps what it has loaded.
MemberFinder membersOf(IconFamily** family) {
  return [family](std::size_t place) -> Handle {
    if (!family) return nullptr;
    const Handle member = (*family)->members[place];
    // A plain family answers with its slot even when that is null; only a cache goes on to its
    // loader.
    if (member || !(*family)->isCache) return member;
    // The cast is valid only after the isCache test above, since a plain family has no loader or
    // data behind its slots.
    const IconCache& cache = static_cast<IconCache&>(**family);
    const Handle loaded = membersOf(cache.loader, cache.data)(place);
    // The record is reached through its handle again because the loader may have moved it. When
    // the loader finds nothing, null is stored, and the next request asks it once more.
    return (*family)->members[place] = loaded;
  };
}

/// An icon that is one size's one-bit member, or either of two.
template <std::size_t... places>
MemberFinder onlyMember(Handle icon) {
  // With places 3 and 6, the small and mini one-bit members are both this handle, and any other
  // place gives null. So no colour member is ever found for such an icon.
  return [icon](std::size_t place) { return ((place == places) || ...) ? icon : nullptr; };
}

// ---- Drawing -----------------------------------------------------------------------------------

struct Request {
  // A copy of the caller's rectangle, which finding the shape and aligning it both change.
  Rectangle destination;
  std::int16_t alignment;
  IconLook look;
  bool loadOnly = false;
};

/// The deepest colour member that the device has colours for.
std::optional<ColorImage> findColorImage(const MemberFinder& find, const IconShape& shape,
                                         const IconLook& look, int deviceDepth,
                                         GraphicsDevice** device) {
  constexpr int largestError = 0x4000, meanError = 0x2000;
  for (const int depth : {8, 4}) {
    // Eight bits are tried first, but only on devices at least that deep. Four bits have no such
    // limit and depend on the colour test alone.
    if (depth == 8 && deviceDepth < 8) continue;
    ColorLookupTable** colors = iconColors(depth, look);
    // Tested before the member is asked for, so that a cache or a client's loader isn't made to
    // fetch an image that can't be used.
    if (!colors || !colorTableFitsDevice(device, colors, largestError, meanError)) continue;
    // Members lie in threes for each size: one bit, four bits, eight bits. For a small icon, size
    // 1, the eight-bit member is at 3 * 1 + 2 = 5 and the four-bit one at 4.
    const auto place = static_cast<std::size_t>(3 * shape.size + (depth == 8 ? 2 : 1));
    const std::span<const std::uint8_t> bytes = bytesOfMember(find(place));
    // A large icon of 4 bits has 32 * 4 / 8 = 16 bytes in a row and 16 * 32 = 512 in all.
    const int rowBytes = widthOf(shape.bounds) * depth / 8;
    const auto size = static_cast<std::size_t>(rowBytes * heightOf(shape.bounds));
    // A member that is too short counts as absent, so the search goes on with the lower depth.
    if (bytes.size() < size) continue;
    // The pixels are copied because the member's bytes can move at the next allocation, while the
    // image is used after this function has returned.
    ColorImage image{{}, {bytes.begin(), bytes.begin() + static_cast<std::ptrdiff_t>(size)}};
    image.map.rowBytes = static_cast<std::uint16_t>(rowBytes | pixelMapFlag);
    image.map.bounds = shape.bounds;
    image.map.horizontalResolution = image.map.verticalResolution = screenResolution;
    setPixelLayout(image.map, 0, depth);
    image.map.colorTable = colors;
    return image;
  }
  return std::nullopt;
}

ErrorCode plot(Request request, const MemberFinder& find) {
  IconShape shape;
  // This can change the height of the destination, so the tests and the drawing below have to come
  // after it. A missing shape is an error even when nothing would be drawn.
  if (const ErrorCode error = findIconShape(find, request.destination, shape)) return error;
  const BitmapRecord mask = shape.mask.bitmap(shape.bounds);
  const WorkRegion covered;
  // The order matters: placeIcon may scale the mask in the current port, so the port is tested
  // first. No port, an empty destination or an empty mask means there is nothing to draw, which
  // isn't an error.
  if (!currentPort() || isEmpty(request.destination) ||
      !placeIcon(mask, request.alignment, Coverage::drawn, request.destination, covered))
    return noError;
  drawIcon({.image = shape.image.bitmap(shape.bounds),
            .mask = mask,
            .destination = request.destination,
            .covered = covered,
            .changesPixels = scalesPixels(request.destination),
            .colorImage =
                [&](int depth, GraphicsDevice** device) {
                  // Shape and request are captured by reference, so this may only be called while
                  // drawIcon runs.
                  return findColorImage(find, shape, request.look, depth, device);
                },
            .loadOnly = request.loadOnly},
           request.look);
  return noError;
}

// The types of the source arguments choose the membersOf overload: an id, a family, or a loader
// with its data.
template <typename... Source>
ErrorCode plotFrom(const Rectangle* rect, std::int16_t alignment, std::int16_t transform,
                   Source... source) {
  return plot({*rect, alignment, IconLook(transform)}, membersOf(source...));
}

ErrorCode plotFamily(const Rectangle* rect, std::int16_t alignment, std::int16_t transform,
                     IconFamily** family) {
  constexpr std::int16_t labelBits = iconTransform::labelled(15);
  // A label in the transform wins over the family's own. The mask keeps other bits of the label
  // field from changing the state or the selection.
  if (family && !(transform & labelBits))
    transform = static_cast<std::int16_t>(transform | ((*family)->label & labelBits));
  return plotFrom(rect, alignment, transform, family);
}

template <std::size_t... places>
ErrorCode plotHandle(const Rectangle* rect, std::int16_t alignment, std::int16_t transform,
                     Handle icon) {
  return plot({*rect, alignment, IconLook(transform)}, onlyMember<places...>(icon));
}

ErrorCode loadIconCache(const Rectangle* rect, std::int16_t alignment, std::int16_t transform,
                        IconCache** cache) {
  if (!cache || !(*cache)->isCache) return parameterError;
  // This runs the normal plotting path without drawing, so just the members that this rectangle
  // and look need are fetched, and membersOf keeps them in the cache. Without a current port, plot
  // returns before any colour member is asked for.
  return plot({*rect, alignment, IconLook(transform), true},
              membersOf(reinterpret_cast<IconFamily**>(cache)));
}

// ---- What an icon covers -----------------------------------------------------------------------

ErrorCode coveredBy(const MemberFinder& find, const Rectangle& rect, std::int16_t alignment,
                    Coverage coverage, ScanRegion** out) {
  IconShape shape;
  // Finding and placing the shape move the destination, so they work on a copy and the caller's
  // rectangle stays as it was.
  Rectangle destination = rect;
  const ErrorCode error = findIconShape(find, destination, shape);
  // Without a shape, or with an empty mask, the region is emptied so that the caller doesn't keep
  // its former contents. The empty mask still returns noError.
  if (error != noError ||
      !placeIcon(shape.mask.bitmap(shape.bounds), alignment, coverage, destination, out))
    SetRegionEmpty(out);
  return error;
}

template <typename... Source>
ErrorCode toRegion(ScanRegion** region, const Rectangle* icon, std::int16_t alignment,
                   Source... source) {
  // A region for the client is the mask's region mapped to the destination, while the hit tests
  // below ask for exactly the drawn pixels.
  return coveredBy(membersOf(source...), *icon, alignment, Coverage::mapped, region);
}

template <typename... Source>
std::uint8_t hasPoint(PointVH point, const Rectangle* icon, std::int16_t alignment,
                      Source... source) {
  // A point outside the rectangle as given is refused here, before any member is loaded.
  if (!isInside(point, *icon)) return false;
  const WorkRegion covered;
  return covered &&
         coveredBy(membersOf(source...), *icon, alignment, Coverage::drawn, covered) == noError &&
         PointInRegion(point, covered);
}

template <typename... Source>
std::uint8_t meetsRect(const Rectangle* tested, const Rectangle* icon, std::int16_t alignment,
                       Source... source) {
  const Rectangle common = intersection(*tested, *icon);
  if (isEmpty(common)) return false;
  // When the tested rectangle takes in the whole icon rectangle, the answer is true without a look
  // at the mask. Only a partial overlap needs the covered region.
  if (common == *icon) return true;
  const WorkRegion covered;
  return covered &&
         coveredBy(membersOf(source...), *icon, alignment, Coverage::drawn, covered) == noError &&
         RectIntersectsRegion(&common, covered);
}

// The template arguments are written out because they alone decide which source an operation reads
// from.
constexpr Implementation operations[] = {
    implements<PlotIconFromResource, plotFrom<std::int16_t>>(),
    implements<PlotIconFamily, plotFamily>(),
    implements<PlotIconFromProcedure, plotFrom<IconLoader, Word>>(),
    implements<LoadIconCache, loadIconCache>(),
    implements<PlotIconHandle, plotHandle<0>>(),
    implements<PlotSmallIconHandle, plotHandle<3, 6>>(),
    implements<PointInIconFromResource, hasPoint<std::int16_t>>(),
    implements<PointInIconFamily, hasPoint<IconFamily**>>(),
    implements<PointInIconFromProcedure, hasPoint<IconLoader, Word>>(),
    implements<RectInIconFromResource, meetsRect<std::int16_t>>(),
    implements<RectInIconFamily, meetsRect<IconFamily**>>(),
    implements<RectInIconFromProcedure, meetsRect<IconLoader, Word>>(),
    implements<IconFromResourceToRegion, toRegion<std::int16_t>>(),
    implements<IconFamilyToRegion, toRegion<IconFamily**>>(),
    implements<IconFromProcedureToRegion, toRegion<IconLoader, Word>>(),
};
const OperationList iconPlottingOperations{operations};

}  // namespace
}  // namespace lumenfold
