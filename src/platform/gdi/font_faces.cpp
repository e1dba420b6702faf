/*
 * Turns a logical font and a scale into an opened FreeType face with its pixel measures, advances
 * and glyph pictures. scaledFont picks a file from the family table, then finds or makes the
 * ScaledFont kept for that file, size and smoothness. The constructor opens and measures the face;
 * advances and pictures are made on first request and then kept. The fonts add the bytes of their
 * pictures to one total, which decides when pictures or whole fonts are dropped, so references
 * handed out are short-lived. No lock is taken here: callers must hold it.
 */
#include "platform/gdi/font_faces.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_TRUETYPE_TABLES_H

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <map>
#include <string>
#include <tuple>
#include <utility>

#include "platform/system/locale.h"

namespace lumenfold::platform {
namespace {

constexpr const char* sansBold = "LiberationSans-Bold.ttf";
constexpr const char* sansBoldItalic = "LiberationSans-BoldItalic.ttf";
// A name that familyOf doesn't know gets the second entry, so the order matters.
constexpr FontFamily families[] = {
    {"System", {sansBold, sansBold, sansBoldItalic, sansBoldItalic}, false},
    {"MS Sans Serif",
     {"LiberationSans-Regular.ttf", sansBold, "LiberationSans-Italic.ttf", sansBoldItalic},
     false},
    {"Liberation Mono",
     {"LiberationMono-Regular.ttf", "LiberationMono-Bold.ttf", "LiberationMono-Italic.ttf",
      "LiberationMono-BoldItalic.ttf"},
     true},
    {"Liberation Sans",
     {"LiberationSans-Regular.ttf", sansBold, "LiberationSans-Italic.ttf", sansBoldItalic},
     false},
    {"Liberation Sans Narrow",
     {"LiberationSansNarrow-Regular.ttf", "LiberationSansNarrow-Bold.ttf",
      "LiberationSansNarrow-Italic.ttf", "LiberationSansNarrow-BoldItalic.ttf"},
     false},
    {"Liberation Serif",
     {"LiberationSerif-Regular.ttf", "LiberationSerif-Bold.ttf", "LiberationSerif-Italic.ttf",
      "LiberationSerif-BoldItalic.ttf"},
     false},
    {"Unicode Sans",
     {"LiberationSans-Regular.ttf", sansBold, "LiberationSans-Italic.ttf", sansBoldItalic},
     false},
};

constexpr const char* folders[] = {
    "/usr/share/fonts/truetype/liberation/", "/usr/share/fonts/truetype/liberation2/",
    "/usr/share/fonts/liberation/",          "/usr/share/fonts/liberation-fonts/",
    "/usr/share/fonts/liberation-sans/",     "/usr/share/fonts/liberation-serif/",
    "/usr/share/fonts/liberation-mono/",     "/usr/share/fonts/liberation-narrow/",
    "/usr/local/share/fonts/liberation/",
};

FT_Library freeType() {
  // Made once, on first use. When FreeType can't start, the null stays for the rest of the run and
  // openFace finds no font.
  static const FT_Library library = [] {
    FT_Library made = nullptr;
    return FT_Init_FreeType(&made) == 0 ? made : nullptr;
  }();
  return library;
}

FT_Face openFace(const char* file) {
  FT_Face face = nullptr;
  for (const char* folder : folders)
    if (freeType() && FT_New_Face(freeType(), (std::string(folder) + file).c_str(), 0, &face) == 0)
      return face;
  return nullptr;
}

/// Once: there is text, and nothing of it shows.
void complain(const char* missingFile) {
  if (static bool complained = false; !std::exchange(complained, true))
    std::fprintf(stderr,
                 "Lumenfold can't draw text. The font %s isn't installed, or doesn't open\n",
                 missingFile);
}

// Font units to pixels, to the nearest: 1000 units at size 16 in an em of 2048 are 7.8, so 8.
int scaled(long units, int size, long unitsPerEm) {
  return static_cast<int>(std::lround(static_cast<double>(units) * size / unitsPerEm));
}

/// The files' own line height, in units of the em square.
long lineUnits(FT_Face face) {
  const auto* table = static_cast<const TT_OS2*>(FT_Get_Sfnt_Table(face, FT_SFNT_OS2));
  return table ? long{table->usWinAscent} + table->usWinDescent : face->height;
}

/// The second version's were made for grey edges: on whole pixels, the bars of small letters come
/// out double.
bool hasHintsForWholePixels(FT_Face face) {
  // The revision is a 16.16 fixed-point number, so 0x20000 is 2.0. A file without the table counts
  // as having no such hints.
  const auto* table = static_cast<const TT_Header*>(FT_Get_Sfnt_Table(face, FT_SFNT_HEAD));
  return table && table->Font_Revision < 0x20000;
}

/// Of all glyph pictures together. Text as high as a page reaches the limit soon, and then draws
/// its glyphs anew.
std::size_t picturesSize = 0;
// Checked before a picture is added, not after, so the total can go beyond it.
constexpr std::size_t mostPictures = 64 << 20;

}  // namespace

std::span<const FontFamily> fontFamilies() { return families; }

const FontFamily& familyOf(const char* faceName) {
  for (const FontFamily& family : families)
    if (equalsIgnoringCase(family.name, faceName)) return family;
  return families[1];
}

// With an em of 2048 units and lines of 2288, a height of 16 becomes 16 * 2048 / 2288 = 14 pixels
// for the characters, while -16 means characters of 16.
ScaledFont::ScaledFont(const char* file, int width, int height, bool smooth)
    : file_(file), face_(openFace(file)), smooth_(smooth) {
  if (!face_) return;
  hasOwnHints_ = hasHintsForWholePixels(face_);
  // A positive height is the line's; find the characters' that fills it.
  if (height < 0)
    height = -height;
  else
    height = static_cast<int>(height * long{face_->units_per_EM} / lineUnits(face_));
  constexpr int largest = 4000;
  // At least 1, since a small line height can come out as 0 above. A width of 0 takes the final
  // height, which keeps the letters' proportions.
  height = std::clamp(height, 1, largest);
  width = width == 0 ? height : std::clamp(width, 1, largest);
  FT_Set_Pixel_Sizes(face_, static_cast<FT_UInt>(width), static_cast<FT_UInt>(height));
  measure(width, height);
}

ScaledFont::~ScaledFont() {
  forgetGlyphs();
  if (face_) FT_Done_Face(face_);
}

void ScaledFont::measure(int width, int height) {
  const long em = face_->units_per_EM;
  const auto* table = static_cast<const TT_OS2*>(FT_Get_Sfnt_Table(face_, FT_SFNT_OS2));
  // Has to come from the same table as lineUnits, because the descent is what the ascent leaves of
  // the line.
  const long above = table ? table->usWinAscent : face_->ascender;
  const long lines = lineUnits(face_);
  const auto whole = [&](long units) {  // no letter may reach out of its line
    return static_cast<int>(std::ceil(static_cast<double>(units) * height / em));
  };
  // Each is rounded up by itself: at 14 pixels and an em of 2048, 1854 units above and 434 below
  // give 13 and 3. Their sum of 16 leaves an internal leading of 2.
  ascent = whole(above);
  descent = whole(lines - above);
  internalLeading = std::max(ascent + descent - height, 0);
  externalLeading = std::max(scaled(face_->height - lines, height, em), 0);
  averageWidth = scaled(table ? table->xAvgCharWidth : em / 2, width, em);
  largestWidth = scaled(face_->max_advance_width, width, em);
  lineThickness = std::max(scaled(face_->underline_thickness, height, em), 1);
  underline = std::max(scaled(-face_->underline_position, height, em), 1);
}

// Ends the references that glyph() has returned, and keeps the shared total right. The advances
// stay.
void ScaledFont::forgetGlyphs() {
  for (const auto& [character, glyph] : glyphs_) picturesSize -= glyph.coverage.size();
  glyphs_.clear();
}

/// The outline of a character that has one. Both kinds of edges share the one made for one-bit
/// pictures, and so the widths.
FT_GlyphSlot ScaledFont::load(char32_t character, bool withOwnHints) {
  if (character == '\t') character = ' ';
  if (!face_) complain(file_);
  if (!face_ || character < 32) return nullptr;
  const FT_Int32 flags = FT_LOAD_TARGET_MONO | (withOwnHints ? 0 : FT_LOAD_FORCE_AUTOHINT);
  // The slot belongs to the face and the next load overwrites it, so callers must copy what they
  // need first.
  return FT_Load_Char(face_, character, flags) == 0 ? face_->glyph : nullptr;
}

int ScaledFont::advance(char32_t character) {
  // A new entry starts as 0 and keeps that when nothing loads, so a failed character isn't tried
  // again.
  const auto [place, isNew] = advances_.try_emplace(character);
  if (!isNew) return place->second;
  // Hinted advances count in 64ths of a pixel, linear ones in 65536ths, and half a pixel is added
  // to round: 470 gives (470 + 32) >> 6 = 7.
  if (const FT_GlyphSlot slot =
          load(character, hasOwnHints_))  // FreeType's own hints widen small text
    place->second = static_cast<int>(hasOwnHints_ ? (slot->advance.x + 32) >> 6
                                                  : (slot->linearHoriAdvance + 0x8000) >> 16);
  return place->second;
}

const Glyph& ScaledFont::glyph(char32_t character) {
  if (const auto known = glyphs_.find(character); known != glyphs_.end()) return known->second;
  // Only this font's pictures go, and before the new entry is made, so that the reference below
  // stays good.
  if (picturesSize > mostPictures) forgetGlyphs();
  Glyph& glyph = glyphs_[character];
  constexpr char32_t cent = 0xA2;  // the italic faces' own hints make a blot of it
  const bool isSpoilt = character == cent && face_ && face_->style_flags & FT_STYLE_FLAG_ITALIC;
  const FT_GlyphSlot slot = load(character, hasOwnHints_ && !isSpoilt);
  if (!slot) return glyph;
  if (FT_Render_Glyph(slot, smooth_ ? FT_RENDER_MODE_NORMAL : FT_RENDER_MODE_MONO) != 0)
    return glyph;
  const FT_Bitmap& bitmap = slot->bitmap;
  glyph.left = slot->bitmap_left;
  glyph.top = slot->bitmap_top;
  glyph.width = static_cast<int>(bitmap.width);
  glyph.height = static_cast<int>(bitmap.rows);
  glyph.coverage.reserve(std::size_t{bitmap.width} * bitmap.rows);
  for (int y = 0; y < glyph.height; ++y) {
    const std::uint8_t* row = bitmap.buffer + static_cast<std::ptrdiff_t>(y) * bitmap.pitch;
    // One-bit rows start at the highest bit: x = 10 is in byte 1, shifted down by 5.
    for (int x = 0; x < glyph.width; ++x)
      glyph.coverage.push_back(smooth_ ? row[x] : row[x / 8] >> (7 - x % 8) & 1 ? 255 : 0);
  }
  picturesSize += glyph.coverage.size();
  return glyph;
}

int ScaledFont::widthOf(std::u32string_view text) {
  int width = 0;
  for (const char32_t character : text) width += advance(character);
  return width;
}

ScaledFont& scaledFont(const LOGFONTA& font, double scaleX, double scaleY) {
  using Key = std::tuple<std::string, int, int, bool>;
  static auto& fonts = *new std::map<Key, std::unique_ptr<ScaledFont>>;
  // Bold adds 1 and italic 2, so a weight of 700 with italic takes files[3].
  const std::size_t style = (font.lfWeight >= 600 ? 1 : 0) + (font.lfItalic ? 2 : 0);
  const char* file = familyOf(font.lfFaceName).files[style];
  const int usual = 16, asked = font.lfHeight == 0 ? usual : font.lfHeight;
  // Keeps the sign of the size, by which the constructor tells a line's height from the
  // characters'.
  const auto scale = [](int size, double by) {
    return static_cast<int>(std::lround(std::clamp(size * std::abs(by), -4000.0, 4000.0)));
  };
  const int height = scale(asked, scaleY);
  // 0 lets the width follow the height. Otherwise at least 1, because 0 would be taken for that
  // case.
  const int width = scaleX == scaleY ? 0 : std::max(std::abs(scale(asked, scaleX)), 1);
  const bool smooth = font.lfQuality == ANTIALIASED_QUALITY;
  constexpr std::size_t kept = 64;
  Key key(file, width, height, smooth);
  // Ends all earlier references. A map that is merely full isn't emptied for a font it already
  // has.
  if (picturesSize > mostPictures || (fonts.size() >= kept && !fonts.contains(key))) fonts.clear();
  auto& found = fonts[std::move(key)];
  if (!found || !found->isOpen()) found = std::make_unique<ScaledFont>(file, width, height, smooth);
  return *found;
}

}  // namespace lumenfold::platform
