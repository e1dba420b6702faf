// Which pattern and mode a shape is drawn with, and patterns of 8 x 8 bits as destination pixels.

#include "blit/shapes/fill_patterns.h"

#include <algorithm>

#include "blit/pixels/pixel_values.h"
#include "blit/rows/transfer_colors.h"
#include "blit/shapes/shapes.h"
#include "drawing/ports/pattern_types.h"
#include "drawing/ports/ports.h"

namespace lumenfold {
namespace {

/// A pen draws its pattern in whatever mode it has; source modes count as pattern modes.
std::int32_t patternModeOfPen(std::uint16_t penMode) {
  constexpr std::int32_t highlightBit = 16;
  const std::int32_t mode = (penMode & ~(ditherCopy | privateModeBits)) | patternCopy;
  if (!isValidTransferMode(mode)) return drawNothing;
  return mode & highlightBit ? highlightMode | patternCopy : mode;
}

struct PatternPlace {
  BitPattern8 DrawingPort::*bits;
  PixelPattern** DrawingPort::*pixels;
};

PatternPlace patternPlaceOf(ShapeVerb verb) {
  if (verb == eraseShape) return {&DrawingPort::backPattern, &DrawingPort::backPixelPattern};
  if (verb == fillShape) return {&DrawingPort::fillPattern, &DrawingPort::fillPixelPattern};
  return {&DrawingPort::penPattern, &DrawingPort::penPixelPattern};
}

bool allRowsAre(const BitPattern8& pattern, std::uint8_t row) {
  return std::ranges::all_of(pattern.rows, [row](std::uint8_t each) { return each == row; });
}

/// What set and clear bits become, repeated over 32 bits.
struct Inks {
  std::uint32_t set, clear;
};

Inks inksFor(const EngineContext& context) {
  const bool arithmetic = context.mode & blendMode;
  const int kind = context.mode & 3;
  if (arithmetic || kind == sourceCopy) return {context.forePixels, context.backPixels};
  // The other modes only ask where the pattern is set. Black is 0 in direct pixels; exclusive or
  // needs the bits that it is to invert.
  if (context.dstMap.isIndexed()) return {~0u, 0};
  const std::uint32_t white = context.dstMap.depthShift == 4 ? 0x7FFF7FFF : 0xFFFFFF;
  return kind == sourceXor ? Inks{white, 0} : Inks{0, white};
}

/// The row's words, or one where they are all alike.
void expandBits(FillPattern& pattern, const WordGrid& grid, const Inks& inks) {
  const int bitsPerPixel = 1 << grid.depthShift;
  const std::uint32_t setPixel = ~0u >> (32 - bitsPerPixel);
  const int wordsPerRow = std::max(bitsPerPixel * 8 / 32, 1);
  const int columns = wordsPerRow * 32 / bitsPerPixel;
  pattern.wordsPerRow = wordsPerRow;
  pattern.words.resize(static_cast<std::size_t>(8 * wordsPerRow));
  std::uint32_t* words = pattern.words.data();
  bool alike = true;
  for (const std::uint8_t row : pattern.bits.rows) {
    std::uint32_t pixels[32];
    for (int i = 0; i < columns; ++i)
      pixels[i] = row >> (7 - ((grid.left + pattern.origin.h + i) & 7)) & 1 ? setPixel : 0;
    packPixels(grid.depthShift, pixels, static_cast<std::size_t>(columns), 0, words);
    for (int i = 0; i < wordsPerRow; ++i, ++words) {
      *words = (*words & inks.set) | (~*words & inks.clear);
      alike &= *words == words[-i];
    }
  }
  if (wordsPerRow == 1 || !alike) return;
  for (int row = 0; row < 8; ++row)
    pattern.words[static_cast<std::size_t>(row)] =
        pattern.words[static_cast<std::size_t>(row * wordsPerRow)];
  pattern.words.resize(8);
  pattern.wordsPerRow = 1;
}

}  // namespace

void chooseShapePattern(EngineContext& context, ShapeVerb verb) {
  const DrawingPort& port = *context.port;
  FillPattern& pattern = context.pattern;
  pattern = {.origin = drawingState().patternOrigin};
  if (verb == invertShape) {
    context.mode = patternXor;
    pattern.solid = true;
    return;
  }
  const bool withPen = verb == frameShape || verb == paintShape;
  context.mode = withPen ? patternModeOfPen(port.penMode) : std::int32_t{patternCopy};
  const PatternPlace place = patternPlaceOf(verb);
  if (context.isColorPort) {
    pattern.pixels = port.*place.pixels;
    if (!pattern.pixels) {
      context.mode = drawNothing;
      return;
    }
    pattern.type = (*pattern.pixels)->type;
    pattern.bits = (*pattern.pixels)->oneBitPattern;
  } else {
    pattern.bits = port.*place.bits;
  }
  if (pattern.type != patternType::bits || context.mode == drawNothing) return;
  // White all over is black all over with the inverse mode.
  const bool white = allRowsAre(pattern.bits, 0) && !(context.mode & blendMode);
  if (white) context.mode ^= notSourceCopy;
  pattern.solid = white || allRowsAre(pattern.bits, 0xFF);
}

ErrorCode prepareFillPattern(EngineContext& context) {
  FillPattern& pattern = context.pattern;
  if (pattern.type != patternType::bits) return expandPixelPattern(context);
  Inks inks = inksFor(context);
  if (context.mode & notSourceCopy && !(context.mode & blendMode)) {
    context.mode &= ~notSourceCopy;
    std::swap(inks.set, inks.clear);
  }
  if (pattern.solid) {
    pattern.words = {inks.set};
    pattern.wordsPerRow = 1;
  } else {
    expandBits(pattern, context.dstMap.grid(), inks);
  }
  return noError;
}

}  // namespace lumenfold
