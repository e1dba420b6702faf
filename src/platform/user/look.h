// The look of frames, menus and controls: flat faces in the system colours, thin outlines, small
// glyphs, one font. These may be called with or without the GDI lock.
#pragma once

#include <lumenfold/platform/gdi.h>

#include <string_view>

namespace lumenfold::platform {

/// What GetSystemMetrics answers.
namespace metric {
inline constexpr int caption = 19, menuRow = 19, sizingFrame = 4, dialogFrame = 3, border = 1,
                     edge = 2, scrollBar = 16;
}

constexpr int widthOf(const RECT& r) { return r.right - r.left; }
constexpr int heightOf(const RECT& r) { return r.bottom - r.top; }
constexpr RECT inset(const RECT& r, int by) {
  return {r.left + by, r.top + by, r.right - by, r.bottom - by};
}
constexpr RECT moved(const RECT& r, int x, int y) {
  return {r.left + x, r.top + y, r.right + x, r.bottom + y};
}
constexpr bool contains(const RECT& r, POINT p) {
  return p.x >= r.left && p.x < r.right && p.y >= r.top && p.y < r.bottom;
}

namespace look {

void fill(HDC context, const RECT& area, SystemColor color);
void fill(HDC context, const RECT& area, COLORREF color);
void outline(HDC context, const RECT& area, SystemColor color);

/// All are metric::edge wide, and leave what lies within alone.
enum class Bevel {
  raised,   // a button
  pressed,  // the same, held down
  sunken,   // a field
  etched,   // a group
};
void drawBevel(HDC context, const RECT& area, Bevel bevel);

enum class Glyph { close, minimize, maximize, restore, check, dot, up, down, left, right };
/// In the middle of the area.
void drawGlyph(HDC context, const RECT& area, Glyph glyph, SystemColor color);

/// Never deleted.
HFONT plainFont();
HFONT boldFont();

/// One line, in the middle of the area's height and cut to the area. The format adds DT_... flags;
/// without DT_NOPREFIX an & underlines the next letter.
void drawLabel(HDC context, const RECT& area, std::string_view text, SystemColor color,
               std::uint32_t format = DT_LEFT, HFONT font = plainFont());
int labelWidth(std::string_view text, std::uint32_t format = DT_LEFT, HFONT font = plainFont());

}  // namespace look
}  // namespace lumenfold::platform
