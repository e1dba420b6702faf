/*
 * Keeps regions behind handles and uses them to clip contexts. Regions are copied as values, into
 * a result, into a context or back out, so changing or deleting a source handle later leaves the
 * clip as it was. A new clip also marks the context's cached drawable area as stale, and canvasOf
 * works it out again at the next use.
 */
#include <lumenfold/platform/gdi_regions.h>

#include <algorithm>
#include <cstring>

#include "platform/gdi/gdi_state.h"

namespace lumenfold::platform {

/// Corners in any order.
static Region regionOf(std::int32_t left, std::int32_t top, std::int32_t right,
                       std::int32_t bottom) {
  // Left 10 and right 2 become 2 and 10.
  return Region(
      {std::min(left, right), std::min(top, bottom), std::max(left, right), std::max(top, bottom)});
}

HRGN CreateRectRgn(std::int32_t left, std::int32_t top, std::int32_t right, std::int32_t bottom) {
  const auto lock = lockGdi();
  auto object = std::make_shared<RegionObject>();
  object->region = regionOf(left, top, right, bottom);
  return addObject<HRGN>(std::move(object));
}

bool SetRectRgn(HRGN region, std::int32_t left, std::int32_t top, std::int32_t right,
                std::int32_t bottom) {
  const auto lock = lockGdi();
  auto* object = find<RegionObject>(region);
  if (object) object->region = regionOf(left, top, right, bottom);
  return object != nullptr;
}

std::int32_t CombineRgn(HRGN result, HRGN first, HRGN second, std::int32_t how) {
  const auto lock = lockGdi();
  auto* to = find<RegionObject>(result);
  const auto* a = find<RegionObject>(first);
  // A copy ignores the second handle, which may then be null; the first stands in to pass the
  // check below.
  const auto* b = how == RGN_COPY ? a : find<RegionObject>(second);
  if (!to || !a || !b || how < RGN_AND || how > RGN_COPY) return ERROR;
  // The combination is complete before it is assigned, so the result may also be one of the
  // sources.
  to->region = Region::combine(a->region, b->region, how);
  return to->region.kind();
}

std::int32_t OffsetRgn(HRGN region, std::int32_t x, std::int32_t y) {
  const auto lock = lockGdi();
  auto* object = find<RegionObject>(region);
  if (!object) return ERROR;
  object->region.offset(x, y);
  return object->region.kind();
}

bool EqualRgn(HRGN first, HRGN second) {
  const auto lock = lockGdi();
  const auto *a = find<RegionObject>(first), *b = find<RegionObject>(second);
  // Comparing the lists is enough because equal areas have equal rectangles.
  return a && b && a->region == b->region;
}

std::uint32_t GetRegionData(HRGN region, std::uint32_t size, RGNDATA* data) {
  const auto lock = lockGdi();
  const auto* object = find<RegionObject>(region);
  if (!object) return 0;
  const auto rectangles = object->region.rectangles();
  const auto bytes = static_cast<std::uint32_t>(rectangles.size_bytes());
  const auto needed = static_cast<std::uint32_t>(sizeof(RGNDATA)) + bytes;
  // Without a large enough buffer nothing is written, and the answer tells the size to allocate.
  if (!data || size < needed) return needed;
  data->rdh = {sizeof(RGNDATAHEADER), 1, static_cast<std::uint32_t>(rectangles.size()), bytes,
               object->region.box()};
  // An empty region may have a null data pointer, which memcpy must not get.
  if (bytes) std::memcpy(data->rectangles(), rectangles.data(), bytes);
  return needed;
}

// ---- Clipping

std::int32_t SelectClipRgn(HDC context, HRGN region) {
  return ExtSelectClipRgn(context, region, RGN_COPY);
}

std::int32_t ExtSelectClipRgn(HDC context, HRGN region, std::int32_t how) {
  const auto lock = lockGdi();
  auto* dc = find<ContextObject>(context);
  const auto* given = find<RegionObject>(region);
  // A null region is allowed only with RGN_COPY, where it removes the clip. A handle that is not
  // null but names no region is an error in each mode.
  if (!dc || (!given && (region || how != RGN_COPY))) return ERROR;
  dc->drawableOf = 0;
  if (!given) {
    dc->clip.reset();
    return SIMPLEREGION;
  }
  // Without a clip region, all that the coordinates reach is drawn on.
  constexpr std::int32_t far = 1 << 27;
  const Region everywhere({-far, -far, far, far});
  // With no clip set, RGN_DIFF therefore leaves everything but the given region.
  dc->clip = how == RGN_COPY ? given->region
                             : Region::combine(dc->clip.value_or(everywhere), given->region, how);
  return dc->clip->kind();
}

std::int32_t GetClipRgn(HDC context, HRGN region) {
  const auto lock = lockGdi();
  const auto* dc = find<ContextObject>(context);
  auto* to = find<RegionObject>(region);
  // -1 means a bad handle; 0 means no clip, with the region left untouched; 1 means the clip was
  // copied.
  if (!dc || !to) return -1;
  if (!dc->clip) return 0;
  to->region = *dc->clip;
  return 1;
}

}  // namespace lumenfold::platform
