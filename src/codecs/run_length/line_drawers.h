// Turns coded lines into pixels: one routine for each depth, destination and way of drawing.
#pragma once

#include <lumenfold/image_types.h>

#include "codecs/destination.h"
#include "codecs/run_length/line_walk.h"
#include "codecs/run_length/mask_spans.h"

namespace lumenfold::run_length {

/// Of the alpha modes, the weighted one is left to the manager.
constexpr bool blendsByAlpha(int mode) {
  return mode >= straightAlphaMode && mode <= blackAlphaMode;
}

struct DrawingStyle {
  int depth;  // of the stream
  FourCharacterCode format;
  int mode = 0;  // without the dither bit
  bool dithered = false;
  bool doubled = false, masked = false;  // as far as the three below allow
  bool translated = false;               // 8 bits into 8 bits with other colours

  constexpr bool isDoubled() const { return doubled && depth >= 16 && !blendsByAlpha(mode); }
  constexpr bool isMasked() const { return masked && depth == 16 && !doubled; }
};

/// Where one line goes. A doubled one fills the next row too.
struct LineTarget {
  std::uint8_t* row;
  std::ptrdiff_t rowBytes;
  RowShape shape;
  int phase;  // of a dither: the lines drawn before this one
  ColorTranslation translation;
  std::span<const MaskSpan> mask;
};

using LineDrawer = LineEnd (*)(CodedBytes&, const LineTarget&);

/// Null when there is none for the style, or when it needs a translation that this one isn't.
LineDrawer chooseLineDrawer(const DrawingStyle& style, ColorTranslation translation);

LineEnd skipLine(CodedBytes& bytes, const RowShape& shape);
/// Sets the bits of the pixels that the line draws, in a row of `width` bits.
LineEnd markLine(CodedBytes& bytes, const RowShape& shape, std::uint8_t* bits, int width);
/// What the line draws at a column: the value in 8 bits, else 1; 0 when it draws nothing there.
LineEnd searchLine(CodedBytes& bytes, const RowShape& shape, int column, std::uint8_t& found);

}  // namespace lumenfold::run_length
