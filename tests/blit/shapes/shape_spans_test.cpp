// Lines, ovals, arcs and polygons: known spans, and geometry that they have to follow.

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>

#include "blit/family_table.h"
#include "drawing/geometry/rectangles.h"
#include "support/plain_pixels.h"

using namespace lumenfold;
using namespace lumenfold::plain;

namespace {

using Draw = std::function<void()>;

/// The pixels that a shape covers in an empty world.
class Drawn {
 public:
  // The world is declared before the reference to the drawing function, so it exists when the
  // constructor draws. The shape is drawn just this once; the other methods only read pixels.
  Drawn(const Rectangle& bounds, const Draw& draw) : world_(8, bounds), draw_(draw) { draw_(); }

  bool has(int h, int v) const { return world_.pixels().get(h, v) != 0; }
  const Rectangle& bounds() const { return world_.pixels().bounds; }

  std::vector<ColumnSpan> spansOf(int v) const {
    std::vector<ColumnSpan> spans;
    for (int h = bounds().left; h < bounds().right; ++h) {
      if (!has(h, v)) continue;
      // A new span starts empty at h, and the next line extends it by one. Pixels 3, 4, 5 and 8
      // give {3, 6} and {8, 9}: the right end is exclusive, and a gap starts another span.
      if (spans.empty() || spans.back().right != h) spans.push_back({h, h});
      ++spans.back().right;
    }
    return spans;
  }

 private:
  World world_;
  const Draw& draw_;
};

struct Point {
  double x, y;
};

double distanceToSegment(Point p, Point a, Point b) {
  const double dx = b.x - a.x, dy = b.y - a.y, square = dx * dx + dy * dy;
  // t is the nearest place along the segment, held between its ends. Where both ends coincide
  // there is no direction to divide by, and the result is the distance to that point.
  const double t =
      square > 0 ? std::clamp(((p.x - a.x) * dx + (p.y - a.y) * dy) / square, 0.0, 1.0) : 0;
  return std::hypot(p.x - a.x - t * dx, p.y - a.y - t * dy);
}

/// How far pixels may be from what geometry says of their centres.
constexpr double blur = 1.6;

/// Whether places around have the same answer.
template <typename Inside>
bool isFarFromEdges(const Inside& inside, Point p) {
  const bool here = inside(p);
  // Samples a square around the point in steps of 0.4. Anything narrower than a step can slip
  // through, so callers with thin shapes measure the distance to the edges as well.
  for (double dx = -blur; dx <= blur; dx += blur / 4)
    for (double dy = -blur; dy <= blur; dy += blur / 4)
      if (inside({p.x + dx, p.y + dy}) != here) return false;
  return true;
}

/// Whether a shape has the pixels that geometry says, except where its edges are near.
template <typename Inside, typename Sure>
::testing::AssertionResult follows(const Drawn& drawn, const Inside& inside, const Sure& isSure) {
  const Rectangle& bounds = drawn.bounds();
  for (int v = bounds.top; v < bounds.bottom; ++v) {
    for (int h = bounds.left; h < bounds.right; ++h) {
      const Point p{h + 0.5, v + 0.5};
      // Geometry is asked at the pixel's centre. A difference counts only where the answer is
      // sure, which is evaluated last because it may take many samples.
      if (drawn.has(h, v) != inside(p) && isSure(p))
        return ::testing::AssertionFailure() << "at " << h << ", " << v;
    }
  }
  return ::testing::AssertionSuccess();
}
template <typename Inside>
::testing::AssertionResult follows(const Drawn& drawn, const Inside& inside) {
  return follows(drawn, inside, [&](Point p) { return isFarFromEdges(inside, p); });
}

/// Through any clip, on any pixels and when it inverts, a shape covers the same pixels once.
void expectSamePixelsEverywhere(std::mt19937& random, const Rectangle& bounds, const Draw& draw) {
  const Drawn drawn(bounds, draw);
  for (const FormatCase& format : {FormatCase{1, 1}, {8, 8}, {16, 16}, {24, 24}, {32, 32}}) {
    const World world(format.format, bounds);
    world.pixels().fill(random);
    const Clip clip{randomSet(random, bounds, between(random, 0, 2) * 2 + 1)};
    SetPortClipRegion(clip.region);
    const bool plain = random() % 2;
    const BitPattern8 stripes{{0xFF, 0xFF, 0, 0, 0xFF, 0, 0xFF, 0}};
    // Xor reveals pixels that are drawn twice, since the second time brings the old value back.
    // The drawing function must therefore leave the pen mode and pattern alone. The stripes fill
    // whole rows, so the expected value depends on v only.
    SetPenMode(patternXor);
    if (!plain) SetPenPattern(&stripes);
    EXPECT_TRUE(drawsAs(
        world,
        [&](int h, int v, std::uint32_t old) {
          const bool covered = drawn.has(h, v) && clip.set.has(h, v);
          return covered && (plain || stripes.rows[v & 7]) ? ~old : old;
        },
        draw))
        << "format " << format.format;
  }
}

PointVH randomPoint(std::mt19937& random, const Rectangle& r) {
  return {static_cast<std::int16_t>(between(random, r.top, r.bottom)),
          static_cast<std::int16_t>(between(random, r.left, r.right))};
}

constexpr Rectangle canvas{-20, -30, 50, 60};

}  // namespace

// ---- Lines -------------------------------------------------------------------------------------

namespace {

void drawLine(PointVH from, PointVH to) {
  MovePenTo(from.h, from.v);
  DrawLineTo(to.h, to.v);
}

/// Whether a pen that goes from one point to the other comes over a place.
bool isUnderPen(PointVH a, PointVH b, PointVH pen, Point p) {
  // Narrows the times between 0 and 1 at which the pen covers the place, one axis after the other.
  // Going from 0 to 10 with a pen of size 2, it covers 5.5 from t = 0.35 to 0.55. The place is
  // passed if some time is left after both axes. On an axis without movement the pen either covers
  // the place all the time or never, and -1 makes the range empty.
  double first = 0, last = 1;
  const auto cut = [&](double start, double way, double size, double place) {
    // start + t * way <= place < start + t * way + size
    if (way == 0) {
      if (place < start || place > start + size) last = -1;
      return;
    }
    const double t0 = (place - start) / way, t1 = (place - size - start) / way;
    first = std::max(first, std::min(t0, t1));
    last = std::min(last, std::max(t0, t1));
  };
  cut(a.h, b.h - a.h, pen.h, p.x);
  cut(a.v, b.v - a.v, pen.v, p.y);
  return first <= last;
}

}  // namespace

TEST(PenLines, CoverWhatThePenPasses) {
  std::mt19937 random(31);
  for (int round = 0; round < 150; ++round) {
    const PointVH a = randomPoint(random, canvas), b = randomPoint(random, canvas);
    const PointVH pen{static_cast<std::int16_t>(between(random, 1, 9)),
                      static_cast<std::int16_t>(between(random, 1, 9))};
    const Draw draw = [&] {
      SetPenSize(pen.h, pen.v);
      drawLine(a, b);
    };
    EXPECT_TRUE(follows(Drawn(canvas, draw), [&](Point p) { return isUnderPen(a, b, pen, p); }))
        << a.h << ", " << a.v << " to " << b.h << ", " << b.v << " with " << pen.h << " x "
        << pen.v;
    if (round < 40) expectSamePixelsEverywhere(random, canvas, draw);
  }
}

TEST(PenLines, OfOnePixelReachBothEndsWithoutGaps) {
  std::mt19937 random(32);
  for (int round = 0; round < 300; ++round) {
    // The limits stop one short of the canvas, so both ends have a pixel in it. Every fifth line
    // instead runs at exactly 45 degrees down to the left; its end may leave the canvas, and such
    // a line is skipped below.
    PointVH a = randomPoint(random, {-20, -30, 49, 59}),
            b = randomPoint(random, {-20, -30, 49, 59});
    if (round % 5 == 0)
      b = {static_cast<std::int16_t>(a.v + 9), static_cast<std::int16_t>(a.h - 9)};
    const Draw draw = [&] { drawLine(a, b); };
    const Drawn drawn(canvas, draw);
    if (!contains(canvas, b.h, b.v)) continue;
    EXPECT_TRUE(drawn.has(a.h, a.v) && drawn.has(b.h, b.v));
    const int rows = std::abs(a.v - b.v), columns = std::abs(a.h - b.h);
    ColumnSpan previous{};
    for (int v = std::min(a.v, b.v); v <= std::max(a.v, b.v); ++v) {
      const auto spans = drawn.spansOf(v);
      ASSERT_EQ(spans.size(), 1u) << v;
      EXPECT_TRUE(columns > rows || spans[0].right - spans[0].left == 1) << v;
      // Spans of neighbouring rows must at least meet at a corner. After {3, 4} a span {4, 5} is
      // fine, since 4 <= 4, while {5, 6} would leave a gap. Each row also has just one span, which
      // is a single pixel unless the line is wider than it is high.
      EXPECT_TRUE(v == std::min(a.v, b.v) ||
                  (spans[0].left <= previous.right && previous.left <= spans[0].right))
          << v;
      previous = spans[0];
    }
  }
}

TEST(PenLines, AreRectanglesWhenTheyAreStraight) {
  for (const auto& ends : {std::pair{PointVH{2, 3}, PointVH{2, 9}}, {{2, 9}, {2, 3}}}) {
    const PointVH a = ends.first, b = ends.second;
    const Draw draw = [&] {
      // The pen hangs to the right of and below its position. Going from column 3 to 9 with a
      // width of 3 covers 3 to 12, and a height of 4 covers rows 2 to 5, in either direction.
      SetPenSize(3, 4);
      drawLine(a, b);
    };
    const Drawn drawn(canvas, draw);
    for (int v = 0; v < 8; ++v)
      EXPECT_EQ(drawn.spansOf(v),
                v >= 2 && v < 6 ? std::vector<ColumnSpan>({{3, 12}}) : std::vector<ColumnSpan>());
  }
}

TEST(PenLines, HoldWithTallPensAndFlatSlopes) {
  constexpr PointVH a{0, 0}, b{1, 1000}, pen{40, 1};
  const Draw draw = [&] {
    SetPenSize(pen.h, pen.v);
    drawLine(a, b);
  };
  EXPECT_TRUE(
      follows(Drawn({0, 0, 45, 1010}, draw), [&](Point p) { return isUnderPen(a, b, pen, p); }));

  const Draw drawBeyondThePlane = [] {
    // The lower edge would be 2 + 32767, which is more than 16 bits can hold. The last row of the
    // canvas must still be covered, from 3 to 9 + 1.
    SetPenSize(1, INT16_MAX);
    drawLine({2, 3}, {2, 9});
  };
  const Drawn column(canvas, drawBeyondThePlane);
  EXPECT_EQ(column.spansOf(canvas.bottom - 1), (std::vector<ColumnSpan>{{3, 10}}));
}

TEST(PenLines, AndFramesAskTheFamiliesOnlyForWhatIsNotPlain) {
  static std::vector<EngineFamily> asked;
  const World world(8, canvas);
  std::vector<EngineControlBlock> blocks;
  const auto watch = [&]<EngineFamily Family>() {
    // The chooser notes the family and passes, so the library still does the drawing. The family
    // is a template argument and the list is static, so nothing is captured and the lambda
    // converts to a function pointer.
    const EngineChooser chooser = [](EngineContext&) {
      asked.push_back(Family);
      return false;
    };
    blocks.push_back({{reinterpret_cast<Word>(chooser), 0, Family, 0, 0, 0}});
    engineFamilyControl(EngineControl::installChooser, &blocks.back());
  };
  watch.operator()<lineFamily>();
  watch.operator()<patternFillFamily>();
  watch.operator()<spanFillFamily>();
  const auto familiesOf = [](PointVH end) {
    asked.clear();
    drawLine({0, 0}, end);
    return asked;
  };
  using Families = std::vector<EngineFamily>;
  EXPECT_EQ(familiesOf({0, 9}), Families{lineFamily});
  EXPECT_EQ(familiesOf({5, 9}), Families{lineFamily});
  const auto familiesOfFrame = [] {
    constexpr Rectangle frame{0, 0, 9, 9};
    asked.clear();
    FrameRectangle(&frame);
    return asked;
  };
  EXPECT_EQ(familiesOfFrame(), Families(4, lineFamily));
  // A pen that is two wide and one high leaves only two of the four sides to the line family. The
  // others are filled as rectangles.
  SetPenSize(2, 1);
  EXPECT_EQ(familiesOfFrame(),
            (Families{lineFamily, lineFamily, patternFillFamily, patternFillFamily}));
  SetPenSize(1, 1);
  SetPenMode(notPatternOr);
  EXPECT_EQ(familiesOf({5, 9}), Families{});  // nothing to draw
  SetPenMode(blendMode);
  // Blending isn't settled within the line family, although that is asked first. A straight line
  // goes on as a rectangle to the pattern fills and a slanted one as spans.
  EXPECT_EQ(familiesOf({0, 9}), (Families{lineFamily, patternFillFamily}));
  EXPECT_EQ(familiesOf({5, 9}), (Families{lineFamily, spanFillFamily}));
  for (EngineControlBlock& block : blocks)
    engineFamilyControl(EngineControl::removeChooser, &block);
}

// ---- Ovals and arcs ----------------------------------------------------------------------------

namespace {

/// A place as the rectangle's oval sees it, which is then a circle around 0 of radius 1.
Point inCircle(const Rectangle& r, Point p) {
  return {(2 * p.x - r.left - r.right) / (r.right - r.left),
          (2 * p.y - r.top - r.bottom) / (r.bottom - r.top)};
}

bool isInOval(const Rectangle& r, Point p) {
  // An empty rectangle would mean a division by zero in inCircle. It does occur: the inner oval of
  // a frame vanishes when the pen is thick enough.
  if (r.left >= r.right || r.top >= r.bottom) return false;
  const Point c = inCircle(r, p);
  return std::hypot(c.x, c.y) < 1;
}

/// Degrees run clockwise from twelve o'clock.
struct ArcCase {
  Rectangle rect;
  std::int16_t start, arc;

  bool has(Point p) const {
    const Point c = inCircle(rect, p);
    // Twelve o'clock is (0, -1) as rows run down, and atan2(0, 1) gives 0; three o'clock gives 90.
    // Angles are measured in the circle, so 45 degrees points to the corner of a rectangle of any
    // proportions. Adding 720 keeps the argument of fmod positive, which would otherwise return a
    // negative remainder. The arc itself has to be positive.
    const double degrees = std::atan2(c.x, -c.y) * 180 / M_PI;
    return isInOval(rect, p) && std::fmod(degrees - start + 720, 360) < arc;
  }
  bool isFarFromRays(Point p) const {
    const Point middle{(rect.left + rect.right) / 2.0, (rect.top + rect.bottom) / 2.0};
    return std::ranges::all_of(std::array<int, 2>{start, start + arc}, [&](int degrees) {
      const double angle = degrees * M_PI / 180;
      const Point end{middle.x + std::sin(angle) * (rect.right - rect.left),
                      middle.y - std::cos(angle) * (rect.bottom - rect.top)};
      return distanceToSegment(p, middle, end) > blur;
    });
  }
  void draw(ShapeVerb verb) const { DefaultArcProc(verb, &rect, start, arc); }
};

}  // namespace

TEST(Ovals, HaveKnownSpans) {
  struct Case {
    Rectangle rect;
    std::int16_t width, height;
    std::vector<ColumnSpan> rows;
  };
  // An oval is a round rectangle whose corners are as large as itself. In the last case corners of
  // 4 by 4 cut just one pixel from each end of the first and last row.
  const Case cases[] = {
      {{0, 0, 4, 4}, 4, 4, {{1, 3}, {0, 4}, {0, 4}, {1, 3}}},
      {{0, 0, 8, 8}, 8, 8, {{2, 6}, {1, 7}, {0, 8}, {0, 8}, {0, 8}, {0, 8}, {1, 7}, {2, 6}}},
      {{0, 0, 3, 6}, 6, 3, {{1, 5}, {0, 6}, {1, 5}}},
      {{0, 0, 10, 10},
       4,
       4,
       {{1, 9}, {0, 10}, {0, 10}, {0, 10}, {0, 10}, {0, 10}, {0, 10}, {0, 10}, {0, 10}, {1, 9}}},
  };
  for (const Case& each : cases) {
    const Draw draw = [&] { PaintRoundRectangle(&each.rect, each.width, each.height); };
    const Drawn drawn(canvas, draw);
    for (int v = 0; v < each.rect.bottom; ++v)
      EXPECT_EQ(drawn.spansOf(v), std::vector{each.rows[static_cast<std::size_t>(v)]}) << v;
  }
}

TEST(Ovals, FollowTheirRectangles) {
  std::mt19937 random(33);
  for (int round = 0; round < 60; ++round) {
    const Rectangle rect = randomRectangle(random, canvas);
    const int dh = between(random, 1, 12), dv = between(random, 1, 12);
    const bool frame = round % 2;
    const Draw draw = [&] {
      SetPenSize(static_cast<std::int16_t>(dh), static_cast<std::int16_t>(dv));
      DefaultOvalProc(frame ? frameShape : paintShape, &rect);
    };
    EXPECT_TRUE(follows(Drawn(canvas, draw),
                        [&](Point p) {
                          // A frame is the oval without the one that the pen size leaves inside.
                          // With a thick pen nothing is left there, and the frame is the full
                          // oval.
                          return isInOval(rect, p) && (!frame || !isInOval(inset(rect, dh, dv), p));
                        }))
        << "round " << round;
    expectSamePixelsEverywhere(random, canvas, draw);
  }
}

TEST(Arcs, LieBetweenTheirRays) {
  std::mt19937 random(34);
  for (int round = 0; round < 200; ++round) {
    const int start = round % 3 ? between(random, 0, 359) : between(random, 0, 3) * 90;
    const int angle = round % 4 ? between(random, 1, 359) : between(random, 1, 3) * 90;
    const ArcCase arc{round < 100 ? canvas : randomRectangle(random, canvas),
                      static_cast<std::int16_t>(start), static_cast<std::int16_t>(angle)};
    const bool frame = round % 2;
    const Draw draw = [&] {
      SetPenSize(5, 5);
      arc.draw(frame ? frameShape : paintShape);
    };
    const auto inside = [&](Point p) {
      return arc.has(p) && (!frame || !isInOval(inset(arc.rect, 5, 5), p));
    };
    // Near the middle a narrow wedge can fall between the samples of isFarFromEdges, so places
    // near the rays are excluded by their distance too.
    EXPECT_TRUE(follows(Drawn(canvas, draw), inside,
                        [&](Point p) { return arc.isFarFromRays(p) && isFarFromEdges(inside, p); }))
        << "from " << arc.start << " over " << arc.arc << " round " << round;
    if (round < 50) expectSamePixelsEverywhere(random, canvas, draw);
  }
}

TEST(Arcs, StayInTheirHalfHoweverLarge) {
  constexpr Rectangle large{0, 0, 1200, 1200};
  // These arcs have rays within one degree of a main axis. At a radius of 600 a nearly horizontal
  // ray rises by only about ten rows, so a small error in its slope moves a row's end by many
  // columns.
  for (const ArcCase& arc : {ArcCase{large, 89, 271}, {large, 1, 88}, {large, 91, 178}}) {
    const Draw draw = [&] { arc.draw(paintShape); };
    const auto inside = [&](Point p) { return arc.has(p); };
    EXPECT_TRUE(follows(Drawn(large, draw), inside, [&](Point p) {
      return arc.isFarFromRays(p) && isFarFromEdges(inside, p);
    })) << arc.start;
  }
}

// ---- Polygons ----------------------------------------------------------------------------------

namespace {

// Builds the record that PaintPolygon takes: the size in bytes, the box around the points and the
// points themselves in one handle. There must be at least one point, since the box is taken from
// the smallest and largest coordinates.
class PolygonOf {
 public:
  explicit PolygonOf(const std::vector<PointVH>& points) {
    const auto size = static_cast<std::int32_t>(sizeof(Polygon) + points.size() * sizeof(PointVH));
    polygon_ = reinterpret_cast<Polygon**>(AllocateHandle(size));
    (*polygon_)->size = static_cast<std::uint16_t>(size);
    const auto [top, bottom] = std::ranges::minmax(points, {}, &PointVH::v);
    const auto [left, right] = std::ranges::minmax(points, {}, &PointVH::h);
    (*polygon_)->box = {top.v, left.h, bottom.v, right.h};
    std::ranges::copy(points, (*polygon_)->points);
  }
  ~PolygonOf() { DestroyHandle(reinterpret_cast<Handle>(polygon_)); }
  // A copy would destroy the same handle a second time.
  PolygonOf(const PolygonOf&) = delete;

  void draw() const { PaintPolygon(polygon_); }

 private:
  Polygon** polygon_;
};

using Edge = std::pair<PointVH, PointVH>;

std::vector<Edge> edgesOf(const std::vector<PointVH>& points) {
  // Starts with the edge from the last point back to the first. If the list is closed already,
  // that edge has no length and crosses nothing in isEnclosed.
  std::vector<Edge> edges{{points.back(), points.front()}};
  for (std::size_t i = 1; i < points.size(); ++i) edges.push_back({points[i - 1], points[i]});
  return edges;
}

bool isEnclosed(const std::vector<Edge>& edges, Point p) {
  return std::ranges::count_if(edges,
                               [p](const Edge& edge) {
                                 const auto& [a, b] = edge;
                                 // Counts the edges that a ray to the right crosses; an odd number
                                 // means inside. Comparing both ends with > gives a shared corner
                                 // to only one of two edges that pass through its height, and it
                                 // skips level edges, so the division is never by zero. In the
                                 // triangle below, the place x = 0.5, y = 1.5 has only the slanted
                                 // edge to its right, at 1.5, and is inside.
                                 return (a.v > p.y) != (b.v > p.y) &&
                                        p.x < a.h + (p.y - a.v) * (b.h - a.h) / (b.v - a.v);
                               }) %
         2;
}

}  // namespace

TEST(Polygons, HaveKnownSpans) {
  for (const bool closed : {false, true}) {
    std::vector<PointVH> points{{0, 0}, {4, 4}, {4, 0}};
    if (closed) points.push_back(points[0]);
    const PolygonOf triangle(points);
    const Draw draw = [&] { triangle.draw(); };
    const Drawn drawn(canvas, draw);
    for (int v = 0; v < 4; ++v) EXPECT_EQ(drawn.spansOf(v), (std::vector<ColumnSpan>{{0, v + 1}}));
  }
  // Out and back along the same line encloses nothing, so no row may get a pixel from it.
  const PolygonOf line({{0, 0}, {9, 9}, {0, 0}});
  const Draw draw = [&] { line.draw(); };
  EXPECT_TRUE(Drawn(canvas, draw).spansOf(3).empty());
}

TEST(Polygons, FillWhatTheirEdgesEncloseAnOddNumberOfTimes) {
  std::mt19937 random(35);
  for (int round = 0; round < 150; ++round) {
    std::vector<PointVH> points(static_cast<std::size_t>(between(random, 3, 9)));
    for (PointVH& point : points) point = randomPoint(random, {-40, -50, 70, 90});
    const PolygonOf polygon(points);
    const Draw draw = [&] { polygon.draw(); };
    const std::vector<Edge> edges = edgesOf(points);
    EXPECT_TRUE(follows(
        Drawn(canvas, draw), [&](Point p) { return isEnclosed(edges, p); },
        [&](Point p) {
          // The distance is measured to each edge, also to those that cross the inside, because
          // random edges can enclose slivers too thin for sampling.
          return std::ranges::all_of(edges, [p](const Edge& edge) {
            const auto& [a, b] = edge;
            return distanceToSegment(p, {1.0 * a.h, 1.0 * a.v}, {1.0 * b.h, 1.0 * b.v}) > blur;
          });
        }))
        << "round " << round;
    if (round < 40) expectSamePixelsEverywhere(random, canvas, draw);
  }
}
