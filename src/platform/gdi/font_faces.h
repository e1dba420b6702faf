// Font files at the sizes that are drawn: glyphs and their measures. Under the GDI lock.
#pragma once

#include <lumenfold/platform/fonts.h>

#include <memory>
#include <span>
#include <unordered_map>
#include <vector>

using FT_Face = struct FT_FaceRec_*;
using FT_GlyphSlot = struct FT_GlyphSlotRec_*;

namespace lumenfold::platform {

/// A family and its files, in the order regular, bold, italic, bold italic.
struct FontFamily {
  const char* name;
  const char* files[4];
  bool fixedPitch;
};
std::span<const FontFamily> fontFamilies();
const FontFamily& familyOf(const char* faceName);

struct Glyph {
  int left = 0, top = 0;  // of the picture, from the pen's place on the base line; upwards
  int width = 0, height = 0;
  std::vector<std::uint8_t> coverage;
};

/// All measures are in pixels.
class ScaledFont {
 public:
  ScaledFont(const char* file, int width, int height, bool smooth);
  ~ScaledFont();
  ScaledFont(const ScaledFont&) = delete;

  /// A file that doesn't open may do so later.
  bool isOpen() const { return face_ != nullptr; }

  /// To the next character. Control characters take no room, but for a tab, which is a blank.
  int advance(char32_t character);
  /// Good until the next call.
  const Glyph& glyph(char32_t character);
  int widthOf(std::u32string_view text);

  int ascent = 0, descent = 0, internalLeading = 0, externalLeading = 0;
  int averageWidth = 0, largestWidth = 0;
  int underline = 0, lineThickness = 1;  // the underline's distance below the base line

 private:
  void measure(int width, int height);
  FT_GlyphSlot load(char32_t character, bool withOwnHints);
  void forgetGlyphs();

  const char* file_;
  FT_Face face_;
  bool smooth_;
  bool hasOwnHints_ = false;  // else FreeType fits the outlines to the pixels
  std::unordered_map<char32_t, int> advances_;
  std::unordered_map<char32_t, Glyph> glyphs_;
};

/// The font at a scale; good until the next call.
ScaledFont& scaledFont(const LOGFONTA& font, double scaleX = 1, double scaleY = 1);

}  // namespace lumenfold::platform
