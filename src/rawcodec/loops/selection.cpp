// Which transfers have a loop, and how it is put together.
#include "drawing/ports/pixel_formats.h"
#include "rawcodec/loops/blends.h"
#include "rawcodec/loops/walks.h"

namespace lumenfold::raw {
namespace {

// Sets of formats
enum : unsigned {
  // Each value is a bit of its own, so that one family can name several kinds of format.
  indexed = 1,
  any16 = 2,
  rgb24 = 4,
  bgr24 = 8,
  argb32 = 16,
  other32 = 32,
  grey = 64,
  any24 = rgb24 | bgr24,
  any32 = argb32 | other32,
};

constexpr unsigned setOf(FourCharacterCode format) {
  switch (format) {
    case 8:
      return indexed;
    case 16:
    case pixelFormat::little555:
    case pixelFormat::little565:
      return any16;
    case 24:
      return rgb24;
    case pixelFormat::bgr24:
      return bgr24;
    case 32:
      return argb32;
    case pixelFormat::bgra:
    case pixelFormat::abgr:
    case pixelFormat::rgba:
      return other32;
    case pixelFormat::grey8:
      return grey;
    default:
      // The empty set meets no family, so hasLoop turns unknown formats down.
      return 0;
  }
}

/// Every pair is copied one to one; beyond that:
struct Family {
  unsigned sources, destinations;
  bool scales, doubles;
};

// No pair of formats may stand in two families, since hasLoop answers from the first that fits.
constexpr Family families[] = {
    {indexed | any32, indexed | any16 | any24 | any32, true, true},
    {any16, indexed | any16, true, true},
    {rgb24, rgb24, true, true},
    {bgr24, bgr24, true, true},
    {rgb24, indexed, true, false},
    {any24, any16 | any32, true, false},
    {argb32, grey, false, false},
};

bool hasLoop(const TransferWish& wish) {
  for (const Family& family : families) {
    if (!(family.sources & setOf(wish.source)) || !(family.destinations & setOf(wish.destination)))
      continue;
    if (wish.geometry == Geometry::oneToOne) return true;
    // Scaled and general geometry share one flag. 24 into 16 bits, for example, has a loop for
    // scaling but none for doubling.
    return wish.geometry == Geometry::doubling ? family.doubles : family.scales;
  }
  return false;
}

// A mask outranks the geometry. 24-bit sources cycle through the four indices; they have no
// doubling loop into 8 bits, so that case needs no cycle.
Dither ditherIntoIndices(const PixelTransferLoop& loop) {
  const bool cycles = loop.conversion.sourceSize == 3;
  if (loop.masked) return cycles ? Dither::cycleOfMask : Dither::cellOfMask;
  if (loop.geometry == Geometry::oneToOne)
    return cycles ? Dither::cycleFromTop : Dither::cellFromTopLeft;
  if (loop.geometry == Geometry::doubling) return Dither::cellOfDoubling;
  if (cycles) return Dither::cycleFromBottom;
  return loop.conversion.sourceSize == 2 ? Dither::cellFromTopRight : Dither::cellFromBottomRight;
}

// Needs the loop's mask, geometry and conversion to be set already. An inverse look-up gets a kind
// even when no dither is wanted, because some index of the cell must be picked. Into 16 bits only
// 24-bit and 32-bit sources are dithered.
void chooseDither(PixelTransferLoop& loop, bool wanted) {
  Conversion& conversion = loop.conversion;
  if (conversion.lookup == Lookup::inverse) {
    loop.dither = wanted ? ditherIntoIndices(loop) : Dither::nearestOfCell;
  } else if (wanted && conversion.sourceSize > 2 && conversion.destinationSize == 2) {
    const bool byColumn = loop.masked || loop.geometry == Geometry::oneToOne;
    loop.dither = byColumn ? Dither::matrixByColumn : Dither::matrixBySourcePixel;
    conversion.addsDither = true;
  }
}

PixelTransferLoop SelectAlphaTransferLoop(const TransferWish& wish) {
  if (wish.masked || wish.geometry != Geometry::oneToOne) return {};
  const auto blend = blendBetween(wish.source, wish.destination, withoutDither(wish.mode));
  if (!blend) return {};
  // The inverse table needs shifts whatever the mode says, so the dither bit that was removed for
  // the search plays no part here.
  const bool dithers = blend->lookup == Lookup::inverse;
  return {walkOneToOne, *blend, dithers ? Dither::cycleFromBottom : Dither::none};
}

}  // namespace

// The class is tested before the matrix is read, and a missing matrix below linearKind counts as
// one to one. Negative scales are general, and doubling must be exact in both directions: 2 across
// and 1 down is merely scaled.
Geometry geometryOf(const TransformMatrix* matrix, int matrixClass) {
  if (matrixClass >= linearKind) return Geometry::general;
  if (matrixClass < scaleKind || !matrix) return Geometry::oneToOne;
  const FixedPoint across = matrix->m[0][0], down = matrix->m[1][1];
  if (across < 0 || down < 0) return Geometry::general;
  return across == 2 * fixedOne && down == 2 * fixedOne ? Geometry::doubling : Geometry::scaled;
}

// An empty loop is the answer for a transfer that has none here. Only plain and dithered copies
// get past the second test; other modes are looked up as blends.
PixelTransferLoop SelectPixelTransferLoop(const TransferWish& wish) {
  if (wish.needsWindowSystem) return {};
  if (withoutDither(wish.mode) != sourceCopy) return SelectAlphaTransferLoop(wish);
  if (!hasLoop(wish)) return {};

  // A mask asks for no other loop: a frame looks the same whatever hides a part of it. A general
  // loop finds the mask in its offset table, if it gets one.
  PixelTransferLoop loop{.geometry = wish.geometry};
  loop.masked = wish.masked && wish.geometry != Geometry::general;
  // The geometry's value is the index, so this order must match that of the Geometry enumerators.
  constexpr std::array walks{walkOneToOne, walkDoubling, walkBySteps, walkGeneral};
  loop.walk = walks[static_cast<std::size_t>(loop.geometry)];
  loop.conversion = conversionBetween(wish.source, wish.destination, wish.translates);
  chooseDither(loop, wish.mode == ditherCopy);
  return loop;
}

}  // namespace lumenfold::raw
