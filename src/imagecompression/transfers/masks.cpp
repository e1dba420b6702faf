// Clips as regions and as bits, and transfers through a matte.

#include "drawing/geometry/mapping.h"
#include "drawing/geometry/region_lines.h"
#include "drawing/geometry/region_scan.h"
#include "drawing/ports/ports.h"
#include "frame/math/matrix.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "imagecompression/sequences/sequence.h"
#include "imagecompression/transfers/source_pixels.h"
#include "imagecompression/transfers/transfers.h"

namespace lumenfold {
namespace {

// ---- Mask bands --------------------------------------------------------------------------------

void invertBits(std::span<std::uint8_t> row, int from, int to) {
  // Inverts single bits up to a byte boundary, then whole bytes, then the rest. From 5 to 18 that
  // is bits 5 to 7 of the first byte, the whole second one, and the top two bits of the third. A
  // run that is inverted twice is back as it was, which paintRows builds on.
  for (; from < to && from % 8 != 0; ++from) row[from / 8] ^= 0x80 >> from % 8;
  for (; from + 8 <= to; from += 8) row[from / 8] ^= 0xFF;
  for (; from < to; ++from) row[from / 8] ^= 0x80 >> from % 8;
}

/// Into a cleared band, whose first pixel has `left` and `top` in the region's coordinates. The
/// band of a huge image is mostly outside the region, and those rows are never touched.
void paintRows(ScanRegion** region, const MaskBand& band, int left, int top) {
  // This row lives on from line to line, because the region lists only what changes between its
  // rows. Rows without a change are copied as they stand.
  std::vector<std::uint8_t> row(band.rowBytes);
  const int width = widthOf(band.bounds);
  const auto columnOf = [&](int h) { return std::clamp(h - left, 0, width); };
  ScanLines lines(region);
  const Rectangle box = (*region)->box;
  const int end = std::min(box.bottom - top, heightOf(band.bounds));
  for (int v = std::max(box.top - top, 0); v < end; ++v) {
    // Also takes in the changes of region rows above the band. Without them, a band that begins in
    // the middle of the region would start with a wrong row.
    for (; lines.row() <= top + v; lines.next()) {
      const auto changes = lines.changes();
      // Changes come in pairs, the start and end of a run to invert. Clamping turns a run beside
      // the band into an empty one, and cuts one that crosses its edge.
      for (std::size_t i = 0; i + 1 < changes.size(); i += 2)
        invertBits(row, columnOf(changes[i]), columnOf(changes[i + 1]));
    }
    std::ranges::copy(row, band.base + v * band.rowBytes);
  }
}

// Leaves `base` null when memory is lacking or the bounds are empty, and callers tell success by
// that. Without a region the band is made but stays cleared. The offset leads from band
// coordinates to those of the region.
void paintBand(ScanRegion** region, MaskBand* band, PointVH offset) {
  // Loops that work in words may begin anywhere in the first one.
  constexpr int slackBits = 62;
  // Rounds down to whole longs after adding the slack, which leaves 31 to 62 spare bits behind
  // each row: a width of 1 gets 4 bytes, a width of 2 gets 8, and a width of 100 gets 20.
  band->rowBytes =
      static_cast<std::uint16_t>(std::max(widthOf(band->bounds) + slackBits, 0) / 8 & ~3);
  const std::int32_t size = band->rowBytes * std::max(heightOf(band->bounds), 0);
  // A handle of the same size is cleared and used again, which spares an allocation for each band
  // of equal height. One of another size is given up first.
  if (band->memory && std::ssize(bytesOf(band->memory)) != size) releaseMaskBand(*band);
  if (band->memory)
    std::ranges::fill(bytesOf(band->memory), 0);
  else
    band->memory = AllocateClearedHandle(size);
  band->base = nullptr;
  if (!band->memory || isEmpty(band->bounds)) return;
  LockHandle(band->memory);
  band->base = bytesOf(band->memory).data();
  if (region) paintRows(region, *band, band->bounds.left + offset.h, band->bounds.top + offset.v);
}

// ---- Mattes ------------------------------------------------------------------------------------

ErrorCode toRegion(const DrawingPort& world, ScanRegion** region) {
  const PixelMap& map = mapOf(world);
  // The world must be one bit deep. Its rows are described by their plain byte count, without the
  // flag that marks a pixel map, so that the record passes for a bitmap.
  const BitmapRecord bitmap{map.base, map.bytesPerRow(), map.bounds};
  return BitmapToRegion(region, &bitmap);
}

/// A matte is dithered at the size at which it shows. A damaged picture may claim a size that no
/// screen has, and whose dithering takes minutes: then the matte's own size serves, which may be
/// such a claim too.
Rectangle ditheringBounds(const PixelMap& matte, const Rectangle& matteRect, const Rectangle& to) {
  constexpr int widest = 4096, tallest = 2304;
  // The limit is on the area, not on each side: 8,000 by 1,000 still passes. The product is formed
  // in 64 bits because two hostile sides could overflow 32.
  if (std::int64_t{widthOf(to)} * heightOf(to) <= widest * tallest) return movedToOrigin(to);
  const Rectangle own = intersection(matteRect, matte.bounds);
  return rectOfSize(std::clamp(widthOf(own), 1, widest), std::clamp(heightOf(own), 1, tallest));
}

/// Null without memory.
const BitmapRecord* bitsOf(DitheredMatte& dithered, const PixelMap& matte, const Rectangle& part,
                           const Rectangle& bounds) {
  // Everything but the pixels that decides how the dithered bits look. If it, the size and the
  // pixels are unchanged, the bits of the last call are used again.
  const DitheredMatte::Source source{matte.bounds, part, matte.bytesPerRow(), formatOf(matte),
                                     colorSeedOf(matte.colorTable)};
  // The pixels of a matte on the screen are not compared: the span stays empty, and an empty span
  // never matches, so such a matte is dithered anew each time.
  const std::span pixels(
      matte.base, isOnScreen(&matte) ? 0 : std::size_t(source.rowBytes) * heightOf(matte.bounds));
  if (dithered.bits && dithered.bits->portRect == bounds && dithered.source == source &&
      !pixels.empty() && std::ranges::equal(pixels, dithered.pixels))
    return &dithered.bits->bitmap;
  ErrorCode error;
  // Source, pixels and bits are replaced together, so the kept bits cannot be matched with the
  // pixels of another matte. If the world can't be made, the next call finds no bits and tries
  // again.
  dithered = {source, {pixels.begin(), pixels.end()}, newWorld(1, bounds, nullptr, error)};
  if (!dithered.bits) return nullptr;
  if (copyIntoWorld(&matte, part, dithered.bits.get(), bounds, ditherCopy) != noError)
    copyIntoWorld(&matte, part, dithered.bits.get(), bounds, sourceCopy);
  return &dithered.bits->bitmap;
}

void transferThroughMask(const PixelMap* source, const PixelMap* matte, const PixelMap* destination,
                         const Rectangle* from, const Rectangle* matteRect, const Rectangle* to,
                         std::int16_t mode, ScanRegion** clip, BitsProc procedure) {
  // The standard procedure, given as null or as -1, draws through dithered bits that last for this
  // call only. Any other procedure takes no matte, so it gets the matte's shape as a region that
  // is already cut by the clip, or the bare clip if no region could be made.
  if (!procedure || toWord(procedure) == -1) {
    DitheredMatte once;
    return transferThroughMatte(once, LockedPixels(*matte).map(), *matteRect, *source, *from,
                                *destination, *to, mode, clip);
  }
  const Rectangle bounds = ditheringBounds(*matte, *matteRect, *to);
  const auto region = regionOfMatte(matte, *matteRect, bounds, *to, clip);
  setDrawingError(noError);
  procedure(source, from, to, mode, region ? region.get() : clip);
}

ErrorCode mapRegionThroughMatrix(const TransformMatrix* matrix, ScanRegion** region) {
  if (!region) return parameterError;
  const MatrixKind kind = classifyMatrix(matrix);
  if (kind == identityKind) return noError;
  // Only a complex matrix needs the general mapping. For the others it is enough to map the box
  // and stretch the region from the old box to the new one; a plain rectangle is set directly.
  if (isComplex(*matrix, kind)) return MapRegionByMatrix(matrix, region);
  const Rectangle from = (*region)->box;
  Rectangle to = from;
  MapShortRect(matrix, &to, nullptr);
  isRectangular(region) ? SetRegionToRect(region, &to) : MapRegionBetweenRects(region, &from, &to);
  return noError;
}

constexpr Implementation operations[] = {
    implements<PaintMaskBand, paintBand>(),
    implements<TransferThroughMask, transferThroughMask>(),
    implements<MapRegionThroughMatrix, mapRegionThroughMatrix>(),
};
const OperationList maskOperations{operations};

}  // namespace

// A null `clip` on success means that all of `whole` shows. Otherwise it points into `work`, which
// must therefore outlive it. Null regions among the given ones don't restrict anything.
ErrorCode findClip(const Rectangle& whole, Rectangle within,
                   std::initializer_list<ScanRegion**> regions, OwnedRecord<ScanRegion>& work,
                   ScanRegion**& clip) {
  clip = nullptr;
  within = intersection(within, whole);
  bool shaped = false;
  for (ScanRegion** region : regions) {
    if (!region) continue;
    within = intersection(within, (*region)->box);
    shaped |= !isRectangular(region);
  }
  // The usual case ends here without a region being made.
  if (within == whole && !shaped) return noError;
  if (!madeOnce(work)) return memoryFullError;
  SetRegionToRect(work.get(), &within);
  ErrorCode error = GetDrawingError();
  // Rectangular regions are already counted in `within`, so only shaped ones are intersected. The
  // first error stops the work.
  for (ScanRegion** region : regions) {
    if (error || !region || isRectangular(region)) continue;
    IntersectRegions(work.get(), region, work.get());
    error = GetDrawingError();
  }
  if (error) return error;
  // A shaped region may still cover the whole rectangle, and then no clip is needed after all.
  if (!isRectangular(work.get()) || (*work)->box != whole) clip = work.get();
  return noError;
}

// Moves the band to 0, 0 and passes the old corner as the offset, so the region stays in its own
// coordinates. The caller releases the band, even after a false answer.
bool paintMaskBand(MaskBand& band, ScanRegion** region, const Rectangle& rect) {
  band.bounds = movedToOrigin(rect);
  paintBand(region, &band, {rect.top, rect.left});
  return band.base != nullptr;
}

void releaseMaskBand(MaskBand& band) {
  destroyRecord(std::exchange(band.memory, nullptr));
  band.base = nullptr;
}

// Answers one region for each 4,096 rows, from the top down. The list is empty if any region
// fails, so a caller never gets part of an image.
std::vector<OwnedRecord<ScanRegion>> regionsOfTurnedImage(const SourcePixels& pixels,
                                                          const Rectangle& destination) {
  constexpr int rowsPerRegion = 4096;  // one holds some 5,400 that all differ
  std::vector<OwnedRecord<ScanRegion>> regions;
  for (int top = 0; top < heightOf(destination); top += rowsPerRegion) {
    InversionPoints points;
    for (int row = top; row < std::min(top + rowsPerRegion, heightOf(destination)); ++row) {
      const auto [left, right] = pixels.columnsIn(row);
      if (left == right) continue;
      // Each row adds its two ends at its top and again at its bottom. If rows 5 and 6 both run
      // from 10 to 20, the points at 6 occur twice and cancel as inversion points do, so only rows
      // that differ cost room.
      for (const int v : {row, row + 1})
        for (const int h : {left, right})
          points.push_back({static_cast<std::int16_t>(destination.top + v),
                            static_cast<std::int16_t>(destination.left + h)});
    }
    OwnedRecord<ScanRegion> region(NewEmptyRegion());
    if (!region || storePoints(std::move(points), region.get()) != noError) return {};
    regions.push_back(std::move(region));
  }
  return regions;
}

OwnedRecord<ScanRegion> regionOfMatte(const BitmapRecord* matte, const Rectangle& matteRect,
                                      const Rectangle& size, const Rectangle& destination,
                                      ScanRegion** clip) {
  ErrorCode error;
  const Rectangle bounds = movedToOrigin(size);
  const OwnedWorld bits = newWorld(1, bounds, nullptr, error);
  OwnedRecord<ScanRegion> region(NewEmptyRegion());
  if (!bits || !region) return nullptr;
  // A dithered matte may have more edges than a region can hold.
  for (const std::int16_t mode : {ditherCopy, sourceCopy}) {
    // A failed try falls through to the plain copy, whose edges are usually fewer. Null is
    // answered when that fails too.
    if (copyIntoWorld(matte, matteRect, bits.get(), bounds, mode) != noError) continue;
    if (toRegion(*bits, region.get()) != noError) continue;
    // The region is first brought to the place and size of the destination, because the clip is
    // given in those coordinates.
    MapRegionBetweenRects(region.get(), &bounds, &destination);
    if (clip) IntersectRegions(region.get(), clip, region.get());
    return region;
  }
  return nullptr;
}

void transferThroughMatte(DitheredMatte& dithered, const PixelMap& matte,
                          const Rectangle& matteRect, const PixelMap& source, const Rectangle& from,
                          const PixelMap& destination, const Rectangle& to, std::int16_t mode,
                          ScanRegion** clip) {
  // The mask may be smaller than the destination, so its own bounds are passed as its rectangle
  // and the copy stretches it. Without memory for the mask nothing is drawn.
  const Rectangle bounds = ditheringBounds(matte, matteRect, to);
  if (const BitmapRecord* const mask = bitsOf(dithered, matte, matteRect, bounds))
    CopyDeepMaskedBits(&source, mask, &destination, &from, &bounds, &to, mode, clip);
}

}  // namespace lumenfold
