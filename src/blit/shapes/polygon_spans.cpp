// Polygons, filled by the even-odd rule.

#include <algorithm>

#include "blit/shapes/pattern_fills.h"
#include "blit/shapes/shapes.h"
#include "drawing/geometry/polygons.h"
#include "drawing/ports/ports.h"
#include "drawing/shapes/shape_edges.h"

namespace lumenfold {
namespace {

struct Edge {
  // The top row belongs to the edge, the bottom row doesn't: where one edge goes on downwards into
  // the next, the row of their common point is crossed once.
  int top, bottom;             // rows that it crosses
  std::int64_t column, slope;  // 16.16, at the current row
};

/// The edges that cross rows of the clip rectangle, the highest first.
std::vector<Edge> edgesOf(std::span<const PointVH> points, const Rectangle& clip) {
  std::vector<Edge> edges;
  const auto same = [](PointVH a, PointVH b) { return a.v == b.v && a.h == b.h; };
  // A repeated first point is dropped, as the walk closes the outline itself by starting from the
  // last point.
  if (points.size() > 1 && same(points.front(), points.back()))
    points = points.first(points.size() - 1);
  if (points.size() < 3) return edges;
  edges.reserve(points.size());
  PointVH previous = points.back();
  for (const PointVH point : points) {
    const auto [upper, lower] =
        previous.v < point.v ? std::pair{previous, point} : std::pair{point, previous};
    previous = point;
    if (upper.v == lower.v || lower.v <= clip.top || upper.v >= clip.bottom) continue;
    const std::int64_t slope = edgeSlope(upper, lower);
    // Rows above the clip rectangle are skipped at one go: from row -5 with the clip at 0, the
    // column moves on by 5 slopes.
    const int hidden = std::max(clip.top - upper.v, 0);
    edges.push_back(
        {upper.v + hidden, lower.v, firstCrossing(upper, slope) + hidden * slope, slope});
  }
  std::ranges::sort(edges, {}, &Edge::top);
  return edges;
}

/// Nearly in order already: each edge goes back past the few that it has crossed.
void sortByColumn(std::vector<Edge>& edges) {
  for (std::size_t i = 1; i < edges.size(); ++i)
    for (std::size_t k = i; k > 0 && edges[k].column < edges[k - 1].column; --k)
      std::swap(edges[k], edges[k - 1]);
}

}  // namespace

void drawPolygonSpans(ShapeVerb verb, Polygon** polygon) {
  EngineContext context;
  if (!prepareShapeContext(context, verb, (*polygon)->box) ||
      prepareFillPattern(context) != noError)
    return;
  const Rectangle clip = context.clipRect;
  const std::vector<Edge> edges = edgesOf(pointsOf(polygon), clip);
  if (edges.empty()) return;
  SpanFill fill(context);
  std::vector<Edge> crossed;
  auto next = edges.begin();
  for (int row = next->top; row < clip.bottom; ++row) {
    std::erase_if(crossed, [row](const Edge& edge) { return edge.bottom <= row; });
    // Between separate parts no edge is crossed, so the loop leaps to the row of the next one.
    if (crossed.empty()) {
      if (next == edges.end()) break;
      row = next->top;
    }
    while (next != edges.end() && next->top == row) crossed.push_back(*next++);
    sortByColumn(crossed);
    // Sorted, the crossings alternate between entering and leaving: of four, 0 to 1 and 2 to 3 are
    // filled.
    for (std::size_t i = 0; i + 1 < crossed.size(); i += 2)
      fill.fill(row, crossed[i].column, crossed[i + 1].column);
    // Only after the row is filled, since the columns stand for the current row.
    for (Edge& edge : crossed) edge.column += edge.slope;
  }
  runEngineFinish(context.finishArgument);
}

}  // namespace lumenfold
