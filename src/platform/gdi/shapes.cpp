/*
 * Fills a polygon row by row between sorted pairs of crossings, then draws its outline over the
 * rim, all under one lock. A rectangle is a polygon of four corners.
 */
#include "platform/gdi/shapes.h"

#include <algorithm>

#include "platform/gdi/surface_lock.h"

namespace lumenfold::platform {
namespace {

/// Even and odd, along the top edge of a row.
void fillRow(HDC context, std::span<const POINT> corners, std::int32_t y, HBRUSH brush) {
  std::vector<std::int32_t> crossings;
  POINT from = corners.back();
  for (const POINT to : corners) {
    // An edge counts from its upper end to just above its lower one, so a level edge never crosses
    // and the divisor is never zero. The edge from 0,0 to 10,4 meets row 2 at 2 * 10 / 4 = 5.
    if ((from.y <= y) != (to.y <= y))
      crossings.push_back(from.x + static_cast<std::int32_t>(std::int64_t{y - from.y} *
                                                             (to.x - from.x) / (to.y - from.y)));
    from = to;
  }
  std::sort(crossings.begin(), crossings.end());
  for (std::size_t i = 0; i + 1 < crossings.size(); i += 2) {
    const RECT span{crossings[i], y, crossings[i + 1], y + 1};
    FillRect(context, &span, brush);
  }
}

}  // namespace

bool Polygon(HDC context, const POINT* corners, std::int32_t count) {
  const auto lock = lockCanvas(context);
  ContextObject* const dc = find<ContextObject>(context);
  if (!dc || !corners || count < 2) return false;
  const std::span all(corners, static_cast<std::size_t>(count));
  const auto [highest, lowest] =
      std::minmax_element(all.begin(), all.end(), [](POINT a, POINT b) { return a.y < b.y; });
  for (std::int32_t y = highest->y; y < lowest->y; ++y)
    fillRow(context, all, y, static_cast<HBRUSH>(dc->brush->handle));
  POINT pen;
  // Starting at the last corner closes the outline; the context's own position is kept in `pen`
  // and put back afterwards.
  MoveToEx(context, all.back().x, all.back().y, &pen);
  for (const POINT corner : all) LineTo(context, corner.x, corner.y);
  return MoveToEx(context, pen.x, pen.y, nullptr);
}

bool Rectangle(HDC context, std::int32_t left, std::int32_t top, std::int32_t right,
               std::int32_t bottom) {
  // For 0, 0, 10, 5 the fill covers columns 0 to 8 of rows 0 to 3, and the outline runs along
  // column 9 and row 4. An empty rectangle succeeds without drawing.
  const POINT corners[] = {
      {left, top}, {right - 1, top}, {right - 1, bottom - 1}, {left, bottom - 1}};
  return right <= left || bottom <= top || Polygon(context, corners, 4);
}

}  // namespace lumenfold::platform
