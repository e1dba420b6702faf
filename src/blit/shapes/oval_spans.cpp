// Ovals, rounded rectangles and arcs, row by row. A frame leaves out a smaller oval, an arc what
// lies outside its two rays.

#include <lumenfold/geometry.h>

#include <limits>

#include "blit/shapes/pattern_fills.h"
#include "blit/shapes/shapes.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/ports/ports.h"
#include "drawing/shapes/shape_edges.h"

namespace lumenfold {
namespace {

/// Places along a row, as 16.16 columns.
struct Stretch {
  std::int64_t left, right;
};
constexpr Stretch everywhere{std::numeric_limits<std::int64_t>::min(),
                             std::numeric_limits<std::int64_t>::max()};

/// Up to two stretches that don't meet.
struct Stretches {
  Stretch parts[2];
  int count;
  const Stretch* begin() const { return parts; }
  const Stretch* end() const { return parts + count; }
};

/// What an oval, or the ring of its frame, covers of each row. Rows are visited from the top.
class OvalRows {
 public:
  OvalRows(const Rectangle& rect, int width, int height, bool isFrame, PointVH pen)
      : upperEnd_(rect.top + height / 2),
        lowerStart_(rect.bottom - height + height / 2),
        isFrame_(isFrame),
        outer_(rect, width, height),
        inner_(rect, width, height, pen.h, pen.v) {}

  Stretches next(int row) {
    const bool inner = isFrame_ && row >= inner_.top && row < inner_.bottom;
    if (row < upperEnd_ || row >= lowerStart_) {  // otherwise the sides are straight
      outer_.nextRow();
      if (inner) inner_.nextRow();
    }
    // A pen wider than half of the oval leaves no hole.
    if (!inner || inner_.left >= inner_.right) return {{{outer_.left, outer_.right}}, 1};
    return {{{outer_.left, inner_.left}, {inner_.right, outer_.right}}, 2};
  }

 private:
  int upperEnd_, lowerStart_;
  bool isFrame_;
  OvalStepper outer_, inner_;
};

/// What the rays of an arc leave of each row. They start from the middle of the rectangle.
class Wedge {
 public:
  Wedge(const Rectangle& rect, int startAngle, int arcAngle)
      : middle_((rect.top + rect.bottom) >> 1),
        reflex_(arcAngle > 180),
        start_(rect, startAngle),
        end_(rect, (startAngle + arcAngle) % 360) {
    if (start_.height >= 0 && start_.height + arcAngle <= 180) {
      half_ = Half::lower;
    } else if (end_.height <= 0 && end_.height - arcAngle >= -180) {
      half_ = Half::upper;
    }
    start_.level();
    end_.level();
  }

  Stretches next(int row) {
    if (row == middle_) {  // the rays that pointed up end here, those that point down begin
      std::swap(start_, end_);
      start_.height = -start_.height;
      end_.height = -end_.height;
    }
    const std::int64_t from = start_.height < 0 ? start_.column : everywhere.left;
    const std::int64_t to = end_.height < 0 ? end_.column : everywhere.right;
    const bool both = start_.height < 0 && end_.height < 0;
    start_.column += start_.step;
    end_.column += end_.step;
    if (half_ == (row < middle_ ? Half::lower : Half::upper)) return {};
    if (both && reflex_) return {{{everywhere.left, to}, {from, everywhere.right}}, 2};
    return {{{from, to}}, 1};
  }

 private:
  enum class Half { both, upper, lower };

  struct Ray {
    Ray(const Rectangle& rect, int angle) : height(angle - 90) {
      if (height > 180) height -= 360;
      const std::int64_t ratio = std::int64_t{widthOf(rect)} * 0x10000 / heightOf(rect);
      step = (AngleToSlope(static_cast<std::int16_t>(angle)) * ratio + 0x8000) >> 16;
      column = ((rect.left + rect.right) >> 1) * 0x10000ll - step * (heightOf(rect) >> 1);
    }
    /// A ray to nine o'clock lies between the halves like one to three o'clock.
    void level() {
      if (height == 180) height = 0;
    }

    int height;  // degrees from three o'clock; below 0 in the half that is being drawn
    std::int64_t column, step;
  };

  int middle_;
  bool reflex_;
  Half half_ = Half::both;
  Ray start_, end_;
};

}  // namespace

void drawOvalShapeSpans(ShapeVerb verb, const Rectangle& rect, int ovalWidth, int ovalHeight,
                        int startAngle, int arcAngle) {
  EngineContext context;
  if (!prepareShapeContext(context, verb, rect) || prepareFillPattern(context) != noError) return;
  const Rectangle clip = context.clipRect;
  OvalRows oval(rect, ovalWidth, ovalHeight, verb == frameShape, context.port->penSize);
  std::optional<Wedge> wedge;
  if (arcAngle < 360) wedge.emplace(rect, startAngle, arcAngle);
  SpanFill fill(context);
  for (int row = rect.top; row < clip.bottom; ++row) {
    const Stretches covered = oval.next(row);
    const Stretches open = wedge ? wedge->next(row) : Stretches{{everywhere}, 1};
    if (row < clip.top) continue;
    for (const Stretch& a : covered)
      for (const Stretch& b : open)
        fill.fill(row, std::max(a.left, b.left), std::min(a.right, b.right));
  }
  runEngineFinish(context.finishArgument);
}

}  // namespace lumenfold
