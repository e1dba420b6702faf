/*
 * Measures text and fonts with one device context that is kept between calls and holds the font of
 * the port measured last. Each measurement goes through measuringContext, which rebuilds the font
 * only if the port's settings differ from the remembered ones. Spans and single characters ask the
 * port's measuring procedure and apply the ratio it hands back, while strings and font metrics go
 * straight to the context. Results for clients are clamped to 16 bits. Drawing code borrows the
 * same context, so a change made to it must be undone.
 */
#include "drawing/text/text_measures.h"

#include <lumenfold/platform/gdi.h>
#include <lumenfold/text_drawing.h>

#include <algorithm>

#include "drawing/ports/ports.h"
#include "drawing/text/fonts.h"
#include "frame/operations.h"
#include "frame/text.h"

namespace lumenfold {
namespace {

/// The settings that a font is made of. Ports change them without notice, by being put back as a
/// whole, too: they are compared whenever something is measured.
struct FontSettings {
  // Whatever else buildNativeFont comes to read from a port belongs here too, or a stale font
  // stays selected.
  std::uint16_t font, size;
  std::uint8_t face, quality;
  friend bool operator==(const FontSettings&, const FontSettings&) = default;
};

// Null until the first measurement and again after closing; the settings below count only while it
// is set.
platform::HDC context = nullptr;
FontSettings settings;

// SelectObject returns the font selected before, which is deleted. The order matters, since GDI
// can't delete a font that is still selected.
void selectFont(platform::HFONT font) {
  platform::DeleteObject(platform::SelectObject(context, font));
}

}  // namespace

platform::HDC measuringContext(const DrawingPort& port) {
  const FontSettings wanted{port.font, port.textSize, port.face, port.textQuality};
  if (context && settings == wanted) return context;
  if (!context) context = platform::CreateCompatibleDC(nullptr);
  selectFont(buildNativeFont(port));
  settings = wanted;
  return context;
}

void closeMeasuringContext() {
  if (!context) return;
  // Selecting the stock font releases the last font of our own, which deleting the context alone
  // would leave behind.
  selectFont(static_cast<platform::HFONT>(platform::GetStockObject(platform::SYSTEM_FONT)));
  platform::DeleteDC(context);
  context = nullptr;
}

std::u16string sixteenBitText(const void* text, int byteCount) {
  // An odd last byte is dropped: 5 bytes give 2 characters.
  std::u16string characters(static_cast<std::size_t>(byteCount / 2), 0);
  std::memcpy(characters.data(), text, characters.size() * 2);
  return characters;
}

int textWidth(platform::HDC dc, const DrawingPort& port, const void* text, int byteCount) {
  platform::SIZE size{};
  if (has16BitText(port)) {
    const std::u16string characters = sixteenBitText(text, byteCount);
    platform::GetTextExtentPoint32W(dc, characters.data(), byteCount / 2, &size);
  } else {
    platform::GetTextExtentPoint32A(dc, static_cast<const char*>(text), byteCount, &size);
  }
  return size.cx;
}

namespace {

// 40000 becomes 32767, where a bare cast would give -25536.
std::int16_t limited(std::int64_t value) {
  return static_cast<std::int16_t>(std::clamp<std::int64_t>(value, -0x8000, 0x7FFF));
}

// The returned width is unscaled, and the caller applies the ratio. Only the heights are scaled
// here, and only if the caller wants them.
std::int16_t measureTextScaled(std::int16_t count, const void* text, PointVH* numerator,
                               PointVH* denominator, FontInfo* out) {
  const DrawingPort* port = currentPort();
  if (count < 1 || !port) return 0;
  const platform::HDC dc = measuringContext(*port);
  platform::TEXTMETRICA metrics;
  if (out && platform::GetTextMetricsA(dc, &metrics)) {
    const auto scaled = [&](std::int64_t length) {
      // An ascent of 12 at 3 over 2 becomes 18. A denominator of 0 leaves the length as it is.
      return limited(denominator->v == 0 ? length : length * numerator->v / denominator->v);
    };
    out->ascent = scaled(metrics.tmAscent);
    out->descent = scaled(metrics.tmDescent);
  }
  return limited(textWidth(dc, *port, text, count));
}

std::int16_t measureTextSpan(const void* text, std::int16_t first, std::int16_t count) {
  const DrawingPort* port = currentPort();
  if (count < 1 || !port) return 0;
  PointVH numerator{1, 1}, denominator{1, 1};
  FontInfo info{};
  const std::int64_t width = procedureOf<&DrawingProcRecord::measureText>(*port)(
      count, static_cast<const char*>(text) + first, &numerator, &denominator, &info);
  // The procedure may say that the port's text is scaled.
  if (numerator.h == denominator.h || denominator.h == 0) return limited(width);
  // A width of 100 at 3 over 2 gives 150. The 64-bit width keeps the product from overflowing.
  return limited(width * numerator.h / denominator.h);
}

std::int16_t measureCharacter(char character) { return measureTextSpan(&character, 0, 1); }

// The port's measuring procedure isn't asked, so no ratio from it applies.
std::int16_t measureStringWidth(ConstCountedText string) {
  const DrawingPort* port = currentPort();
  if (!port) return 0;
  const std::string_view text = textOfLiteral(string);
  return limited(
      textWidth(measuringContext(*port), *port, text.data(), static_cast<int>(text.size())));
}

void getPortFontMetrics(FontInfo* out) {
  *out = {};
  const DrawingPort* port = currentPort();
  platform::TEXTMETRICA metrics;
  // Without a port or metrics the caller gets the zeros set above.
  if (!port || !platform::GetTextMetricsA(measuringContext(*port), &metrics)) return;
  out->ascent = limited(metrics.tmAscent);
  out->descent = limited(metrics.tmDescent);
  out->leading = limited(metrics.tmExternalLeading);
}

constexpr Implementation operations[] = {
    implements<MeasureTextScaled, measureTextScaled>(),
    implements<MeasureTextSpan, measureTextSpan>(),
    implements<MeasureCharacter, measureCharacter>(),
    implements<MeasureStringWidth, measureStringWidth>(),
    implements<GetPortFontMetrics, getPortFontMetrics>(),
};
const OperationList textMeasureOperations{operations};

}  // namespace
}  // namespace lumenfold
