// A port's text settings and the text drawn with them.

#include <lumenfold/absent_services.h>
#include <lumenfold/fixed_math.h>
#include <lumenfold/platform/gdi.h>
#include <lumenfold/shapes.h>
#include <lumenfold/text_drawing.h>
#include <lumenfold/transfers.h>

#include <algorithm>
#include <cmath>

#include "drawing/geometry/rectangles.h"
#include "drawing/pictures/picture_recorder.h"
#include "drawing/ports/ports.h"
#include "drawing/text/fonts.h"
#include "drawing/text/text_canvas.h"
#include "drawing/text/text_measures.h"
#include "frame/hooks.h"
#include "frame/operations.h"
#include "frame/text.h"

namespace lumenfold {
namespace {

// ---- Settings ----------------------------------------------------------------------------------

template <auto Field, typename Value>
void set(Value value) {
  using Stored = std::remove_cvref_t<decltype(std::declval<DrawingPort&>().*Field)>;
  // With no current port the setting is dropped. The cast goes to the field's own type, so a
  // signed value from the client may land in an unsigned field.
  if (DrawingPort* port = currentPort()) port->*Field = static_cast<Stored>(value);
}

// The character extra is stored as a part of the size, so a new size makes the old value
// meaningless and clears it. A client sets the size first and the extra after it.
void setPortTextSize(std::int16_t size) {
  DrawingPort* port = currentPort();
  if (!port) return;
  if (port->isColor()) port->color.characterExtra = 0;
  port->textSize = static_cast<std::uint16_t>(size);
}

// A size of 0 asks for a default: font 0 tries its own global first, then all fonts try the common
// one, then 12 is used. The result is never 0, so setPortCharExtra can divide by it.
int effectiveTextSize(const DrawingPort& port) {
  constexpr int usualSize = 12;
  const LibraryGlobalBlock& all = globals();
  if (port.textSize != 0) return port.textSize;
  if (port.font == 0 && all.fontZeroSize != 0) return all.fontZeroSize;
  return all.defaultFontSize != 0 ? all.defaultFontSize : usualSize;
}

/// Kept as a part of the text's size, with 12 fractional bits.
void setPortCharExtra(FixedPoint extra) {
  DrawingPort* port = currentPort();
  if (!port || !port->isColor()) return;
  // The quotient has 16 fractional bits and the shift leaves 12. An extra of 1.0 at size 12 gives
  // 5461, and 5461 >> 4 is 341, about a twelfth of 4096.
  port->color.characterExtra =
      static_cast<std::int16_t>(DivideFixed(extra, effectiveTextSize(*port) * fixedOne) >> 4);
}

// ---- Drawing -----------------------------------------------------------------------------------

/// Numerator over denominator; parts that say nothing leave the size as it is.
double scaleOf(std::int16_t numerator, std::int16_t denominator) {
  // The leading double keeps the fraction: 3 over 2 gives 1.5, where integers would give 1.
  return numerator == 0 || denominator == 0 ? 1 : double{1} * numerator / denominator;
}

/// Scales a context's text, and moves it, for a scope.
class TransformScope {
 public:
  TransformScope(platform::HDC context, double scaleH, double scaleV, platform::POINT place = {})
      : context_(context) {
    // GDI accepts a world transform only in the advanced mode, so the mode is set first.
    platform::SetGraphicsMode(context, platform::GM_ADVANCED);
    const platform::XFORM transform{.eM11 = static_cast<float>(scaleH),
                                    .eM22 = static_cast<float>(scaleV),
                                    .eDx = static_cast<float>(place.x),
                                    .eDy = static_cast<float>(place.y)};
    platform::SetWorldTransform(context, &transform);
  }
  // The measuring context outlives the scope, so it must get its plain scale back. The identity
  // comes before the mode, because GDI won't return to the compatible mode while another transform
  // is set.
  ~TransformScope() {
    const platform::XFORM identity;
    platform::SetWorldTransform(context_, &identity);
    platform::SetGraphicsMode(context_, platform::GM_COMPATIBLE);
  }
  TransformScope(const TransformScope&) = delete;

 private:
  platform::HDC context_;
};

// Port coordinates have 16 bits. Values beyond them stop at the edge, and fractions are cut off;
// without the clamp the cast would be undefined for large values.
std::int16_t coordinate(double value) {
  return static_cast<std::int16_t>(std::clamp(value, -32767.0, 32767.0));
}

/// Up to 255 bytes, from the pen's place on.
void drawPiece(DrawingPort& port, const void* text, int count, double scaleH, double scaleV) {
  // The size is needed before paintText is called, so the text is measured first in the shared
  // measuring context, under the same scale as it is drawn with. The inner block ends that scope
  // before any drawing starts.
  int width, height;
  {
    const platform::HDC context = measuringContext(port);
    const TransformScope transform(context, scaleH, scaleV);
    // GDI answers in units from before the transform, so the scale is applied here: 100 at 3 over
    // 2 becomes 150.
    width = static_cast<int>(textWidth(context, port, text, count) * scaleH);
    platform::TEXTMETRICA metrics{};
    platform::GetTextMetricsA(context, &metrics);
    // The added 1 makes up for the cut fraction: 13 at 1.5 is 19.5, which becomes 20. The scale
    // may be negative, the height may not.
    height = static_cast<int>(metrics.tmHeight * std::abs(scaleV)) + 1;
  }
  // With the pen at h 50, v 100, a width of 80 and a height of 16, the area runs from 34 to 146
  // across and from 84 to 116 down. A negative width extends it to the left of the pen.
  const PointVH pen = port.penLocation;
  // Letters may reach out of their own width: slanted ones do.
  const Rectangle area{coordinate(pen.v - height), coordinate(pen.h + std::min(width, 0) - height),
                       coordinate(pen.v + height), coordinate(pen.h + std::max(width, 0) + height)};
  const bool opaque = port.textMode != sourceOr;
  paintText(port, area, opaque, [&](platform::HDC context, platform::POINT origin) {
    // The pen's place goes into the transform and the text is put out at (0, 0). Passed as text
    // coordinates instead, the place would be scaled along with the letters.
    const TransformScope transform(context, scaleH, scaleV, {origin.x + pen.h, origin.y + pen.v});
    if (has16BitText(port)) {
      platform::TextOutW(context, 0, 0, sixteenBitText(text, count).data(), count / 2);
    } else {
      const auto* characters = static_cast<const char*>(text);
      // A carriage return at the end isn't drawn, though the width measured above includes it.
      // Looking at the last byte needs a count of at least 1, which standardTextProc's loop
      // ensures.
      const bool endsLine = characters[count - 1] == '\r';
      platform::TextOutA(context, 0, 0, characters, endsLine ? count - 1 : count);
    }
  });
  // The pen moves only after paintText, which may call the painter twice: both calls must start
  // from the same place.
  port.penLocation.h = coordinate(pen.h + width);
}

/// The bytes of the next piece: as many as a picture can keep together, no character cut in two.
int nextPiece(const char* text, int count) {
  constexpr int longest = 255;
  if (count <= longest) return count;
  // From here the cut steps back while it would split a character. It stops at 1, so each piece
  // makes progress and the caller's loop ends. 300 single-byte characters come out as 254 and 46.
  int cut = longest - 1;
  while (cut > 1 && CharacterBoundaryTest(text, static_cast<std::int16_t>(cut)) > 0) --cut;
  return cut;
}

void standardTextProc(std::int16_t count, const void* text, PointVH numerator,
                      PointVH denominator) {
  DrawingPort* port = currentPort();
  if (!port) return;
  const double scaleH = scaleOf(numerator.h, denominator.h);
  const double scaleV = scaleOf(numerator.v, denominator.v);
  const auto* rest = static_cast<const char*>(text);
  for (int left = count, piece; left > 0; left -= piece, rest += piece) {
    piece = nextPiece(rest, left);
    // Recording comes before drawing, because drawPiece moves the pen on to the next piece.
    recordText({rest, static_cast<std::size_t>(piece)}, numerator, denominator);
    drawPiece(*port, rest, piece, scaleH, scaleV);
  }
  globals().highlightModeFlags |= highlightUsedUp;
}

// Characters, strings and text runs all pass through the port's own text procedure, so a client's
// replacement sees them. Its count has 16 bits: of 40000 bytes the first 32767 are drawn.
void drawThroughPort(const char* text, std::size_t count) {
  const DrawingPort* port = currentPort();
  const auto limited = static_cast<std::int16_t>(std::min<std::size_t>(count, 0x7FFF));
  if (port && limited > 0)
    procedureOf<&DrawingProcRecord::text> (*port)(limited, text, {1, 1}, {1, 1});
}

void drawCharacter(char character) { drawThroughPort(&character, 1); }

void drawString(ConstCountedText string) {
  const std::string_view text = textOfLiteral(string);
  drawThroughPort(text.data(), text.size());
}

void drawText(const void* text, std::int16_t first, std::int16_t count) {
  // The check precedes the cast, as a negative count would turn into a huge unsigned one.
  if (count > 0)
    drawThroughPort(static_cast<const char*>(text) + first, static_cast<std::size_t>(count));
}

// This draws by itself, without the port's text procedure, and leaves the pen where it is. The box
// is erased even if there is no text.
void drawTextBox(const void* text, std::int32_t length, const Rectangle* box,
                 std::int16_t justification) {
  DrawingPort* port = currentPort();
  if (!port) return;
  const Rectangle area = *box;
  EraseRectangle(&area);
  if (length < 1) return;
  // 1 centres and -1 aligns right; other values align left.
  const std::uint32_t side = justification == 1    ? platform::DT_CENTER
                             : justification == -1 ? platform::DT_RIGHT
                                                   : platform::DT_LEFT;
  paintText(*port, area, true, [&](platform::HDC context, platform::POINT origin) {
    platform::RECT place{area.left + origin.x, area.top + origin.y, area.right + origin.x,
                         area.bottom + origin.y};
    // Lines break between words at the box's width, and an ampersand is drawn as it stands instead
    // of underlining the next letter.
    platform::DrawTextA(
        context, static_cast<const char*>(text), length, &place,
        platform::DT_WORDBREAK | platform::DT_NOPREFIX | platform::DT_VCENTER | side);
  });
}

void nothing(Word, Word, Word) {}

constexpr Implementation operations[] = {
    implements<SetPortTextFont, set<&DrawingPort::font, std::int16_t>>(),
    implements<SetPortTextFace, set<&DrawingPort::face, std::uint8_t>>(),
    implements<SetPortTextMode, set<&DrawingPort::textMode, std::int16_t>>(),
    implements<SetPortSpaceExtra, set<&DrawingPort::spaceExtra, FixedPoint>>(),
    implements<SetPortTextSize, setPortTextSize>(),
    implements<SetPortCharExtra, setPortCharExtra>(),
    implements<DrawCharacter, drawCharacter>(),
    implements<DrawStringNative, drawString>(),
    implements<DrawTextNative, drawText>(),
    implements<StandardTextProc, standardTextProc>(),
    implements<DrawTextBox, drawTextBox>(),
    implements<FontNoOp12, nothing>(),
};
// The constructor enters the routines into the dispatcher's table while the library loads, and
// aborts if a selector already has one.
const OperationList textOperations{operations};

}  // namespace

// Zero sizes let effectiveTextSize fall back to 12 until something sets them.
void startText() {
  globals().fontZeroSize = 0;
  globals().defaultFontSize = 0;
  buildFontList();
  drawingState().procedures.text = StandardTextProc;
  drawingState().procedures.measureText = MeasureTextScaled;
  hooks::textWidth = MeasureTextSpan;
}

// The hook goes first: a measurement through it would open the context again after it was closed.
void stopText() {
  hooks::textWidth = nullptr;
  closeMeasuringContext();
  freeFontList();
}

}  // namespace lumenfold
