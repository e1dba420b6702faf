/*
 * Draws the pieces that frames, menus and controls are made of: filled areas, outlines, bevels,
 * glyphs and labels of one line. The bevels are two rings, one within the other, built from
 * outline and fill. Glyphs are stored as text and set pixel by pixel. Both fonts are made on first
 * use and then shared. drawLabel and labelWidth lay text out with the same flags, so a width fits
 * the drawn text only if both get the same format and font.
 */
#include "platform/user/look.h"

#include <cstring>

#include "platform/gdi/gdi_state.h"

namespace lumenfold::platform::look {
namespace {

/// Rows of equal length, one after the other.
struct GlyphImage {
  // The number of rows isn't stored but follows from the length: 63 characters at a width of 9
  // make 7 rows.
  int width;
  std::string_view pixels;
};

// In the order of Glyph.
constexpr GlyphImage glyphImages[] = {
    {8,
     "##....##"
     "###..###"
     ".######."
     "..####.."
     "..####.."
     ".######."
     "###..###"
     "##....##"},
    {8,
     "........"
     "........"
     "........"
     "........"
     "........"
     "........"
     "########"
     "########"},
    {8,
     "########"
     "########"
     "#......#"
     "#......#"
     "#......#"
     "#......#"
     "#......#"
     "########"},
    {8,
     "..######"
     "..#....#"
     "######.#"
     "######.#"
     "#....#.#"
     "#....###"
     "#....#.."
     "######.."},
    {9,
     ".......##"
     "......###"
     ".....###."
     "##..###.."
     "######..."
     ".####...."
     "..##....."},
    {5,
     ".###."
     "#####"
     "#####"
     "#####"
     ".###."},
    {7,
     "...#..."
     "..###.."
     ".#####."
     "#######"},
    {7,
     "#######"
     ".#####."
     "..###.."
     "...#..."},
    {4, "...#..##.#######.###..##...#"},
    {4, "#...##..###.#######.##..#..."},
};

// The outline goes first on all four sides, then the top and left are painted over. Both strips
// stop one pixel short, so the top right and bottom left corners keep the second colour.
void drawTwoTone(HDC context, const RECT& r, SystemColor topLeft, SystemColor bottomRight) {
  outline(context, r, bottomRight);
  fill(context, {r.left, r.top, r.right - 1, r.top + 1}, topLeft);
  fill(context, {r.left, r.top, r.left + 1, r.bottom - 1}, topLeft);
}

HFONT makeFont(std::int32_t weight) {
  // A negative height asks for the size of the characters without the leading above them.
  LOGFONTA description{.lfHeight = -12, .lfWeight = weight, .lfQuality = ANTIALIASED_QUALITY};
  std::strcpy(description.lfFaceName, "Liberation Sans");
  const HFONT font = CreateFontIndirectA(&description);
  find<FontObject>(font)->stock = true;
  return font;
}

}  // namespace

void fill(HDC context, const RECT& area, SystemColor color) {
  // The system's brush is shared, so it isn't deleted here, unlike the one made in the overload
  // below.
  FillRect(context, &area, GetSysColorBrush(color));
}

void fill(HDC context, const RECT& area, COLORREF color) {
  const HBRUSH brush = CreateSolidBrush(color);
  FillRect(context, &area, brush);
  DeleteObject(brush);
}

void outline(HDC context, const RECT& area, SystemColor color) {
  FrameRect(context, &area, GetSysColorBrush(color));
}

void drawBevel(HDC context, const RECT& area, Bevel bevel) {
  // With the ring on the area's own edge this makes two pixels: an area from 0 to 20 leaves 2 to
  // 18 for the content.
  const RECT inner = inset(area, 1);
  switch (bevel) {
    case Bevel::raised:
      outline(context, area, COLOR_3DDKSHADOW);
      return drawTwoTone(context, inner, COLOR_BTNHIGHLIGHT, COLOR_BTNSHADOW);
    case Bevel::pressed:
      outline(context, area, COLOR_3DDKSHADOW);
      return drawTwoTone(context, inner, COLOR_BTNSHADOW, COLOR_BTNFACE);
    case Bevel::sunken:
      outline(context, area, COLOR_BTNSHADOW);
      return drawTwoTone(context, inner, COLOR_3DLIGHT, COLOR_WINDOW);
    case Bevel::etched:
      // The inner ring has the colours of the outer one swapped, which looks like a groove.
      drawTwoTone(context, area, COLOR_BTNSHADOW, COLOR_BTNHIGHLIGHT);
      return drawTwoTone(context, inner, COLOR_BTNHIGHLIGHT, COLOR_BTNSHADOW);
  }
}

void drawGlyph(HDC context, const RECT& area, Glyph glyph, SystemColor color) {
  // The enum's value is the index, so a new glyph needs its image at the same position in the
  // table.
  const GlyphImage& image = glyphImages[static_cast<std::size_t>(glyph)];
  const int count = static_cast<int>(image.pixels.size());
  // The check mark is 9 by 7, so in an area of 16 by 16 it begins 3 pixels from the left and 4
  // from the top.
  const int left = area.left + (widthOf(area) - image.width) / 2;
  const int top = area.top + (heightOf(area) - count / image.width) / 2;
  for (int i = 0; i < count; ++i)
    if (image.pixels[static_cast<std::size_t>(i)] == '#')
      SetPixel(context, left + i % image.width, top + i / image.width, GetSysColor(color));
}

HFONT plainFont() {
  const auto lock = lockGdi();
  // The lock is taken before the static is initialised. Otherwise a thread that holds the lock
  // could wait for another's initialiser, which itself waits for the lock.
  static const HFONT font = makeFont(400);
  return font;
}

HFONT boldFont() {
  const auto lock = lockGdi();
  static const HFONT font = makeFont(700);
  return font;
}

void drawLabel(HDC context, const RECT& area, std::string_view text, SystemColor color,
               std::uint32_t format, HFONT font) {
  // What the context had before is kept and put back at the end, so callers can go on drawing with
  // their own font and colours.
  const HGDIOBJ fontBefore = SelectObject(context, font);
  const std::int32_t modeBefore = SetBkMode(context, TRANSPARENT);
  const COLORREF colorBefore = SetTextColor(context, GetSysColor(color));
  // DrawTextA takes a rectangle it may change, so it gets a copy.
  RECT place = area;
  DrawTextA(context, text.data(), static_cast<std::int32_t>(text.size()), &place,
            format | DT_SINGLELINE | DT_VCENTER);
  SetTextColor(context, colorBefore);
  SetBkMode(context, modeBefore);
  SelectObject(context, fontBefore);
}

int labelWidth(std::string_view text, std::uint32_t format, HFONT font) {
  // A memory context of its own lets callers measure text without having a window or a paint in
  // progress.
  const HDC context = CreateCompatibleDC(nullptr);
  SelectObject(context, font);
  RECT size{};
  DrawTextA(context, text.data(), static_cast<std::int32_t>(text.size()), &size,
            format | DT_SINGLELINE | DT_CALCRECT);
  DeleteDC(context);
  // The rectangle began at 0, so its right edge is the width.
  return size.right;
}

}  // namespace lumenfold::platform::look
