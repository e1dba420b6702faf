/*
 * Paints list rows and a triangle button with GDI, in a device context that the caller supplies. A
 * row is either a separator line or text on a filled background, and its action and state flags
 * decide which parts are painted anew. The text step selects a font, a color and a background mode
 * and puts the former ones back before it returns. Nothing is remembered between calls, so the
 * caller passes the whole state each time.
 */
#include "toolbox/controls/kinds/pop_up_drawing.h"

#include <lumenfold/platform/gdi.h>
#include <lumenfold/text_drawing.h>

#include "platform/gdi/shapes.h"

namespace lumenfold {

using namespace platform;

namespace {

HBRUSH stockBrush(StockObject which) { return static_cast<HBRUSH>(GetStockObject(which)); }

int averageCharacterWidth(HDC context) {
  constexpr std::string_view letters = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
  TEXTMETRICA metrics{};
  GetTextMetricsA(context, &metrics);
  // Despite its name, this bit is set for fonts of variable pitch. For those the 52 letters are
  // measured and the mean is rounded: a width of 338 gives 338 / 26 = 13, then (13 + 1) / 2 = 7.
  if (!(metrics.tmPitchAndFamily & TMPF_FIXED_PITCH)) return metrics.tmAveCharWidth;
  SIZE size{};
  GetTextExtentPoint32A(context, letters.data(), letters.size(), &size);
  return (size.cx / static_cast<int>(letters.size() / 2) + 1) / 2;
}

/// For the caller to delete. Null unless the style is exactly one of three.
HFONT styledFont(HGDIOBJ plain, std::uint8_t style) {
  constexpr std::int32_t boldWeight = 700;
  if (style != boldFace && style != italicFace && style != underlineFace) return nullptr;
  LOGFONTA font;
  GetObjectA(plain, sizeof font, &font);
  if (style == boldFace) font.lfWeight = boldWeight;
  font.lfItalic |= style == italicFace;
  font.lfUnderline |= style == underlineFace;
  return CreateFontIndirectA(&font);
}

void drawItemText(const DRAWITEMSTRUCT& row, const MenuEntry& item, HGDIOBJ font) {
  const HDC context = row.hDC;
  const bool lit = (row.itemState & ODS_SELECTED) && item.enabled;
  const bool grey = !item.enabled || (row.itemState & ODS_DISABLED);
  FillRect(context, &row.rcItem, GetSysColorBrush(lit ? COLOR_HIGHLIGHT : COLOR_WINDOW));
  const COLORREF colorBefore = SetTextColor(context, GetSysColor(lit    ? COLOR_HIGHLIGHTTEXT
                                                                 : grey ? COLOR_GRAYTEXT
                                                                        : COLOR_WINDOWTEXT));
  const std::int32_t modeBefore = SetBkMode(context, TRANSPARENT);
  const HGDIOBJ fontBefore = SelectObject(context, font);
  RECT place = row.rcItem;
  // The indent is measured before the styled font is selected, so bold and plain rows begin at the
  // same place.
  place.left += averageCharacterWidth(context) / 2;
  const HFONT styled = styledFont(font, item.style);
  if (styled) SelectObject(context, styled);
  DrawTextA(context, item.text.c_str(), -1, &place, DT_SINGLELINE | DT_VCENTER | DT_NOPREFIX);
  // The styled font has to be out of the context before DeleteObject can free it.
  SelectObject(context, fontBefore);
  SetBkMode(context, modeBefore);
  SetTextColor(context, colorBefore);
  if (styled) DeleteObject(styled);
}

}  // namespace

void drawPopUpItem(const DRAWITEMSTRUCT& row, const MenuEntry& item, HFONT font) {
  const RECT& area = row.rcItem;
  if (item.isSeparator()) {
    const int middle = (area.top + area.bottom) / 2;
    const RECT line{area.left - 2, middle, area.right + 2, middle + 1};
    // A change of selection or focus doesn't alter the line, so it is drawn with the whole row
    // only.
    if (row.itemAction == ODA_DRAWENTIRE) FrameRect(row.hDC, &line, stockBrush(GRAY_BRUSH));
    return;
  }
  if (row.itemAction != ODA_FOCUS)
    drawItemText(row, item, font ? font : GetStockObject(SYSTEM_FONT));
  if (row.itemAction != ODA_SELECT && (row.itemState & ODS_FOCUS) && item.enabled)
    DrawFocusRect(row.hDC, &area);
}

void drawTriangleButton(HDC context, const RECT& area, bool pressed) {
  const auto fill = [context](RECT part, SystemColor color) {
    FillRect(context, &part, GetSysColorBrush(color));
  };
  const int right = area.right - 1, bottom = area.bottom - 1;
  FrameRect(context, &area, stockBrush(BLACK_BRUSH));
  fill({1, 1, right, bottom}, pressed ? COLOR_BTNSHADOW : COLOR_BTNHIGHLIGHT);
  // Each fill leaves an edge of the one before. Unpressed, that is one pixel of highlight at the
  // left and top, and of shadow two at the right and one at the bottom.
  fill({2, 2, right, bottom}, pressed ? COLOR_BTNFACE : COLOR_BTNSHADOW);
  if (!pressed) fill({2, 2, right - 2, bottom - 1}, COLOR_BTNFACE);

  // The area has to begin at 0, 0. In one of 15 by 15 the triangle starts at 2, 5, and pressed at
  // 3, 6.
  const int x = area.right / 2 - 5 + pressed, y = area.bottom / 2 - 2 + pressed;
  const POINT triangle[] = {{x, y}, {x + 10, y}, {x + 5, y + 5}};
  const HGDIOBJ before = SelectObject(context, stockBrush(BLACK_BRUSH));
  platform::Polygon(context, triangle, std::size(triangle));
  SelectObject(context, before);
}

}  // namespace lumenfold
