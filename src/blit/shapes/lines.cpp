// Lines of the pen. Upright and level ones are rectangles, the others one span a row.

#include <algorithm>

#include "blit/shapes/pattern_fills.h"
#include "blit/shapes/shapes.h"
#include "drawing/ports/ports.h"
#include "drawing/shapes/shape_edges.h"

namespace lumenfold {
namespace {

/// One colour, or inverted: nothing that the other families would have to know about.
bool isPlain(const EngineContext& context) {
  return context.pattern.solid && !context.isMasked() && !(context.mode & blendMode);
}

/// The inverse modes but the copying one have nothing to draw where every bit is set.
bool drawsNothing(const EngineContext& context) {
  return isPlain(context) && (context.mode & 7) > notSourceCopy;
}

void drawStraightLine(EngineContext& context) {
  const PointVH pen = context.port->penSize;
  const bool plain = isPlain(context) && pen.v == 1 && pen.h == 1;
  context.dstRect = context.clipRect;
  if (prepareFillPattern(context) != noError) return;
  if (plain) {
    fillWithPattern(context);
  } else {
    fillClipRectangle(context);
  }
}

void drawSlantedLine(EngineContext& context) {
  const SpanFill::Loop loop = isPlain(context) ? SpanFill::Loop::builtIn : SpanFill::Loop::chosen;
  if (prepareFillPattern(context) != noError) return;
  const PointVH start = context.lineStart, pen = context.port->penSize;
  const std::int64_t slope = edgeSlope(start, context.lineEnd);
  const std::int64_t crossing = firstCrossing(start, slope);
  // A row shows all that the pen passes on its way through: as many rows as it is high.
  std::int64_t left = crossing - std::max<std::int64_t>(slope, 0) * pen.v;
  std::int64_t right = crossing + pen.h * 0x10000ll - std::min<std::int64_t>(slope, 0) * pen.v -
                       std::min<std::int64_t>(std::abs(slope), 0x10000);
  const Rectangle clip = context.clipRect;
  left += (clip.top - start.v) * slope;
  right += (clip.top - start.v) * slope;
  SpanFill fill(context, loop);
  for (int row = clip.top; row < clip.bottom; ++row, left += slope, right += slope)
    fill.fill(row, left, right);
}

}  // namespace

void drawPenLine(PointVH from, PointVH to) {
  EngineContext context;
  if (!prepareShapeContext(context, frameShape, penStrokeRectangle(from, to)) ||
      drawsNothing(context))
    return;
  context.lineStart = from.v <= to.v ? from : to;
  context.lineEnd = from.v <= to.v ? to : from;
  runEngineFamily(context, lineFamily);
  runEngineFinish(context.finishArgument);
}

bool chooseLineLoop(EngineContext& context) {
  const PointVH a = context.lineStart, b = context.lineEnd;
  context.loopRoutine = a.v != b.v && a.h != b.h ? drawSlantedLine : drawStraightLine;
  return true;
}

}  // namespace lumenfold
