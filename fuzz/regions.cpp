// Regions and polygons come with clients' files too, as records in which anything may stand. They
// are combined, moved and drawn without leaving their blocks or the pixels.

#include <lumenfold/lumenfold.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "worlds.h"

using namespace lumenfold;

// Reads the input as two region records and a polygon record and puts them through combining,
// drawing, recording and moving. The entry function makes and destroys these blocks, while the
// helpers free just the regions that they create. Drawing goes to one offscreen port of 40 by 60
// pixels, made on the first run and kept for later ones.
static constexpr Rectangle bounds{0, 0, 40, 60};

static void startWithPixels() {
  if (LibraryInitialize(startWithoutSound) < 0) std::abort();
  SetCurrentPortAndDevice(newWorld(8, bounds), nullptr);
}

/// A block with the bytes as its record, whose first word is its size.
static Handle recordOf(const std::uint8_t* data, std::size_t size) {
  // Shorter input still gives a block of ten bytes: three bytes are followed by seven zeros.
  constexpr std::size_t header = 10;
  const Handle record = AllocateClearedHandle(static_cast<std::int32_t>(std::max(size, header)));
  std::memcpy(*record, data, size);
  return record;
}

static void useRegion(ScanRegion** region, ScanRegion** other) {
  ScanRegion** const result = NewEmptyRegion();
  UnionRegions(region, other, result);
  XorRegions(other, region, result);
  SubtractRegions(region, other, result);
  // The result is an operand and the destination at once.
  IntersectRegions(result, region, result);
  RegionsEqual(region, result);
  RectIntersectsRegion(&bounds, region);
  PointInRegion({20, 20}, region);
  PaintRegion(region);
  FrameRegion(region);
  SetPortClipRegion(region);
  PaintOvalShape(&bounds);
  // Replaces the input's clip region on the shared port, or it would still clip what the next
  // input draws.
  ClipPortToRect(&bounds);
  StartRegionRecording();
  FrameRegion(region);
  StopRegionRecording(result);
  CopyRegion(region, result);
  InsetRegion(result, -1, 2);
  OffsetRegion(result, 300, -300);
  // Against the bounds, heights grow from 40 to 105 and widths shrink from 60 to 27.
  const Rectangle target{-5, 3, 100, 30};
  MapRegionBetweenRects(region, &bounds, &target);
  OffsetRegion(region, 5, 5);
  DisposeRegionHandle(result);
}

static void usePolygon(Polygon** polygon) {
  PaintPolygon(polygon);
  FramePolygon(polygon);
  ScanRegion** const region = NewEmptyRegion();
  StartRegionRecording();
  FramePolygon(polygon);
  StopRegionRecording(region);
  DisposeRegionHandle(region);
  OffsetPolygon(polygon, 3, 3);
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  [[maybe_unused]] static const bool started = (startWithPixels(), true);
  // Of 7 bytes the first record gets all and the second the last 4.
  const Handle region = recordOf(data, size), other = recordOf(data + size / 2, size - size / 2);
  useRegion(reinterpret_cast<ScanRegion**>(region), reinterpret_cast<ScanRegion**>(other));
  DestroyHandle(region);
  DestroyHandle(other);
  const Handle polygon = recordOf(data, std::min<std::size_t>(size, 200));
  usePolygon(reinterpret_cast<Polygon**>(polygon));
  DestroyHandle(polygon);
  return 0;
}
