/*
 * Implements the font and text services over ScaledFont: listing families, making font objects,
 * measuring text and drawing it. A text call locks, finds the context and builds a TextFont, which
 * uses the context's transform to choose the pixel size. Strings become whole characters before
 * they are measured or drawn, and metrics go back through the inverse scale into logical units.
 * The ScaledFont behind a TextFont lasts only until scaledFont is called again, so a TextFont must
 * not be kept beyond its call.
 */
#include <lumenfold/platform/fonts.h>

#include <cmath>
#include <cstring>

#include "platform/gdi/surface_lock.h"
#include "platform/gdi/text_run.h"
#include "platform/system/locale.h"

namespace lumenfold::platform {

// ---- Choosing

static TEXTMETRICA metricsOf(const LOGFONTA& font, const TextFont* text, ScaledFont& scaled) {
  // Without a TextFont, as when families are listed, pixels are passed on as they are.
  const auto x = [text](int pixels) { return text ? text->logicalX(pixels) : pixels; };
  const auto y = [text](int pixels) { return text ? text->logicalY(pixels) : pixels; };
  TEXTMETRICA metrics{};
  metrics.tmAscent = y(scaled.ascent);
  metrics.tmHeight = y(scaled.ascent + scaled.descent);
  // The difference, not the descent converted by itself: with both rounded, ascent and descent
  // could miss the height by one.
  metrics.tmDescent = metrics.tmHeight - metrics.tmAscent;
  metrics.tmInternalLeading = y(scaled.internalLeading);
  metrics.tmExternalLeading = y(scaled.externalLeading);
  metrics.tmAveCharWidth = x(scaled.averageWidth);
  metrics.tmMaxCharWidth = x(scaled.largestWidth);
  metrics.tmWeight = font.lfWeight ? font.lfWeight : 400;
  metrics.tmItalic = font.lfItalic;
  metrics.tmUnderlined = font.lfUnderline;
  // In GDI this flag means the opposite of its name: when set, the pitch is variable.
  metrics.tmPitchAndFamily = familyOf(font.lfFaceName).fixedPitch ? 0 : TMPF_FIXED_PITCH;
  metrics.tmCharSet = font.lfCharSet;
  return metrics;
}

// Gives back what the procedure returned last, or 1 when no family matched. A null family lists
// them all, and a 0 from the procedure ends the list.
std::int32_t EnumFontFamiliesA(HDC, const char* family, FONTENUMPROCA procedure,
                               std::intptr_t parameter) {
  std::int32_t result = 1;
  for (const FontFamily& known : fontFamilies()) {
    if (family && !equalsIgnoringCase(family, known.name)) continue;
    ENUMLOGFONTA font{};
    // The structure is zeroed and the last byte left alone, so a name that is cut still ends in 0.
    std::strncpy(font.elfLogFont.lfFaceName, known.name, sizeof font.elfLogFont.lfFaceName - 1);
    std::strncpy(font.elfFullName, known.name, sizeof font.elfFullName - 1);
    std::strncpy(font.elfStyle, "Regular", sizeof font.elfStyle - 1);
    TEXTMETRICA metrics;
    {
      const auto lock = lockGdi();  // not while the procedure runs
      metrics = metricsOf(font.elfLogFont, nullptr, scaledFont(font.elfLogFont));
    }
    // Set after measuring: until here the height was 0, which scaledFont takes as 16.
    font.elfLogFont.lfHeight = metrics.tmHeight;
    result = procedure(&font, &metrics, TRUETYPE_FONTTYPE, parameter);
    if (result == 0) break;
  }
  return result;
}

HFONT CreateFontIndirectA(const LOGFONTA* font) {
  if (!font) return nullptr;
  const auto lock = lockGdi();
  auto object = std::make_shared<FontObject>();
  object->font = *font;
  // The caller's name may fill the whole array, but the comparison in familyOf needs an end.
  object->font.lfFaceName[sizeof font->lfFaceName - 1] = 0;
  return addObject<HFONT>(std::move(object));
}

HFONT CreateFontA(std::int32_t height, std::int32_t width, std::int32_t escapement,
                  std::int32_t orientation, std::int32_t weight, std::uint32_t italic,
                  std::uint32_t underline, std::uint32_t strikeOut, std::uint32_t charSet,
                  std::uint32_t outPrecision, std::uint32_t clipPrecision, std::uint32_t quality,
                  std::uint32_t pitchAndFamily, const char* faceName) {
  const auto byte = [](std::uint32_t value) { return static_cast<std::uint8_t>(value); };
  LOGFONTA font{height,
                width,
                escapement,
                orientation,
                weight,
                byte(italic),
                byte(underline),
                byte(strikeOut),
                byte(charSet),
                byte(outPrecision),
                byte(clipPrecision),
                byte(quality),
                byte(pitchAndFamily)};
  if (faceName) std::strncpy(font.lfFaceName, faceName, sizeof font.lfFaceName - 1);
  return CreateFontIndirectA(&font);
}

// ---- Characters

static std::u32string charactersOf(const char16_t* text, std::int32_t count) {
  std::u32string characters;
  for (std::int32_t i = 0; i < count; ++i) {
    char32_t character = text[i];
    // High halves shifted right by 10 give 0x36, low ones 0x37. D83D DE00 becomes 0x10000 + 0xF400
    // + 0x200 = 0x1F600. A half without its partner is passed on as it is.
    const bool pair = character >> 10 == 0x36 && i + 1 < count && text[i + 1] >> 10 == 0x37;
    if (pair) character = 0x10000 + ((character & 0x3FF) << 10) + (text[++i] & 0x3FF);
    characters.push_back(character);
  }
  return characters;
}

// ---- In a context's font

static XFORM transformOf(const ContextObject& context) {
  // A transform set earlier stays in the context, but text ignores it outside the advanced mode.
  return context.graphicsMode == GM_ADVANCED ? context.transform : XFORM{};
}

// The font is chosen by the scales of transform_, so that member has to be initialised before
// font_.
TextFont::TextFont(ContextObject& context)
    : context_(context),
      transform_(transformOf(context)),
      font_(scaledFont(context.font->font, transform_.eM11, transform_.eM22)) {}

// A mirroring scale must not make a length negative, hence the abs. At a scale of 2, 7 pixels are
// 3.5 and round to 4.
int TextFont::logicalX(int pixels) const {
  return static_cast<int>(std::lround(pixels / std::abs(transform_.eM11)));
}
int TextFont::logicalY(int pixels) const {
  return static_cast<int>(std::lround(pixels / std::abs(transform_.eM22)));
}

// The area is in pixels of the raster, with the origin already added; only the clip is still
// applied.
void TextFont::fill(const RECT& area, COLORREF color) {
  const Canvas canvas = canvasOf(context_);
  fillPixels(canvas.raster, canvas.clip, area, copyPattern,
             pixelOf(context_, canvas.raster, color));
}

// Here y is the base line. The background has to go first, or it would cover the lines and glyphs.
void TextFont::draw(std::u32string_view text, std::int32_t x, std::int32_t y) {
  const Canvas canvas = canvasOf(context_);
  const auto place = [](double value) { return static_cast<int>(std::lround(value)); };
  int left = canvas.origin.x + place(x * transform_.eM11 + transform_.eDx);
  const int base = canvas.origin.y + place(y * transform_.eM22 + transform_.eDy);
  const int width = font_.widthOf(text);
  if (context_.backMode == OPAQUE)
    fill({left, base - font_.ascent, left + width, base + font_.descent}, context_.backColor);
  const LOGFONTA& font = context_.font->font;
  const auto drawLine = [&](int top) {
    fill({left, top, left + width, top + font_.lineThickness}, context_.textColor);
  };
  if (font.lfUnderline) drawLine(base + font_.underline);
  // A third of the ascent above the base line: 4 pixels for an ascent of 13.
  if (font.lfStrikeOut) drawLine(base - font_.ascent / 3);
  const std::uint32_t color = colorOf(context_, context_.textColor);
  for (const char32_t character : text) {
    const Glyph& glyph = font_.glyph(character);
    // A blank has no picture but still moves the pen.
    if (glyph.width > 0)
      paintMask(canvas.raster, canvas.clip, left + glyph.left, base - glyph.top, glyph.width,
                glyph.height, glyph.coverage.data(), color);
    left += font_.advance(character);
  }
}

// ---- Services

bool GetTextMetricsA(HDC context, TEXTMETRICA* metrics) {
  const auto lock = lockGdi();
  auto* dc = find<ContextObject>(context);
  if (!dc || !metrics) return false;
  TextFont font(*dc);
  *metrics = metricsOf(dc->font->font, &font, font.pixels());
  return true;
}

template <typename Character>
static bool measureText(HDC context, const Character* text, std::int32_t count, SIZE* size) {
  const auto lock = lockGdi();
  auto* dc = find<ContextObject>(context);
  // Null text is accepted when the count is 0: the width is then 0, and the height still the
  // font's.
  if (!dc || !size || count < 0 || (!text && count > 0)) return false;
  TextFont font(*dc);
  *size = {font.widthOf(charactersOf(text, count)), font.height()};
  return true;
}

template <typename Character>
static bool drawText(HDC context, std::int32_t x, std::int32_t y, const Character* text,
                     std::int32_t count) {
  const auto lock = lockCanvas(context);
  auto* dc = find<ContextObject>(context);
  if (!dc || count < 0 || (!text && count > 0)) return false;
  TextFont font(*dc);
  // TA_BASELINE, 24, contains the bit of TA_BOTTOM, 8, so the whole value is compared. Without it,
  // y is taken as the top of the line and the ascent leads down to the base line.
  const bool onBaseLine = (dc->textAlign & TA_BASELINE) == TA_BASELINE;
  font.draw(charactersOf(text, count), x, onBaseLine ? y : y + font.ascent());
  return true;
}

bool GetTextExtentPoint32A(HDC context, const char* text, std::int32_t count, SIZE* size) {
  return measureText(context, text, count, size);
}
bool GetTextExtentPoint32W(HDC context, const char16_t* text, std::int32_t count, SIZE* size) {
  return measureText(context, text, count, size);
}
bool TextOutA(HDC context, std::int32_t x, std::int32_t y, const char* text, std::int32_t count) {
  return drawText(context, x, y, text, count);
}
bool TextOutW(HDC context, std::int32_t x, std::int32_t y, const char16_t* text,
              std::int32_t count) {
  return drawText(context, x, y, text, count);
}

bool SetWorldTransform(HDC context, const XFORM* transform) {
  const auto lock = lockGdi();
  auto* dc = find<ContextObject>(context);
  if (!dc || !transform || dc->graphicsMode != GM_ADVANCED) return false;
  // Measures are divided by these scales on the way back to logical units, so 0 is refused.
  if (!(transform->eM11 != 0) || !(transform->eM22 != 0)) return false;
  dc->transform = *transform;
  return true;
}

}  // namespace lumenfold::platform
