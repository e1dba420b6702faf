// Where the items of a menu lie, and how they look.

#include <algorithm>

#include "platform/user/menus/menu_state.h"

namespace lumenfold::platform {
namespace {

constexpr int barMargin = 7;  // on each side of a title

// A pop-up's item, from left to right: mark, text, gap, key text, arrow.
constexpr int markWidth = 22, keyGap = 20, arrowWidth = 16;
constexpr int itemHeight = 20, separatorHeight = 7;
constexpr int popUpSide = 1, popUpEnd = 3;  // the outline, with some room above and below

// Text up to the tab, or all of it when there is none: "Open\tCtrl+O" gives "Open". The view
// points into the item, so it is valid only as long as the item's text stays unchanged.
std::string_view labelOf(const MenuItem& item) {
  return std::string_view(item.text).substr(0, item.text.find('\t'));
}

std::string_view keyTextOf(const MenuItem& item) {
  const std::size_t tab = item.text.find('\t');
  return tab == std::string::npos ? "" : std::string_view(item.text).substr(tab + 1);
}

/// Fills the place of a selected item, and answers the colour of what stands on it.
SystemColor prepareItem(HDC context, const MenuItem& item, const RECT& place, bool selected) {
  // A grey item that is selected gets a pale bar and keeps its grey text. One that isn't selected
  // gets no fill, so the menu's background must be there already.
  const bool grey = item.flags & MF_GRAYED;
  if (selected) look::fill(context, place, grey ? COLOR_3DLIGHT : COLOR_HIGHLIGHT);
  return grey ? COLOR_GRAYTEXT : selected ? COLOR_HIGHLIGHTTEXT : COLOR_MENUTEXT;
}

void drawPopUpItem(HDC context, const MenuItem& item, bool selected) {
  const RECT& place = item.place;
  if (item.isSeparator()) {
    // The line is one pixel high, 3 below the top of the 7 that a separator takes.
    const int middle = place.top + separatorHeight / 2;
    return look::fill(context, {place.left + 6, middle, place.right - 6, middle + 1},
                      COLOR_SCROLLBAR);
  }
  const SystemColor ink = prepareItem(context, item, place, selected);
  // Label and key text share this rectangle, one from the left and one from the right. They don't
  // meet because layOutPopUp adds keyGap to the width.
  const RECT text{place.left + markWidth, place.top, place.right - arrowWidth, place.bottom};
  if (item.flags & MF_CHECKED)
    look::drawGlyph(context, {place.left, place.top, text.left, place.bottom}, look::Glyph::check,
                    ink);
  look::drawLabel(context, text, labelOf(item), ink);
  // An & in the key text is shown as it is, just as layOutPopUp measures it.
  look::drawLabel(context, text, keyTextOf(item), ink, DT_RIGHT | DT_NOPREFIX);
  if (item.submenu)
    look::drawGlyph(context, {text.right, place.top, place.right, place.bottom}, look::Glyph::right,
                    ink);
}

}  // namespace

void layOutBar(MenuObject& bar, int width) {
  POINT next{};
  for (MenuItem& item : bar.items) {
    const int content =
        item.flags & MF_OWNERDRAW ? item.measuredWidth : look::labelWidth(labelOf(item));
    const int room = content + 2 * barMargin;
    // With a width of 100 and titles that need 54 each, the second would end at 108 and starts a
    // new row. A title wider than the whole bar stays where it is if it is the first in its row,
    // so no row is left empty.
    if (next.x > 0 && next.x + room > width) next = {0, next.y + metric::menuRow};
    item.place = {next.x, next.y, next.x + room, next.y + metric::menuRow};
    next.x += room;
  }
  bar.size = {width, next.y + metric::menuRow};
}

/// What is too long for the screen goes on in another column.
void layOutPopUp(MenuObject& menu) {
  int labels = 0, keys = 0;
  for (const MenuItem& item : menu.items) {
    labels = std::max(labels, look::labelWidth(labelOf(item)));
    if (!keyTextOf(item).empty())
      keys = std::max(keys, keyGap + look::labelWidth(keyTextOf(item), DT_NOPREFIX));
  }
  // All columns are this wide. Labels of 60 and key texts of 40 give 22 + 60 + (20 + 40) + 16 =
  // 158.
  const int width = markWidth + labels + keys + arrowWidth;
  POINT next{popUpSide, popUpEnd};
  int bottom = popUpEnd;
  for (MenuItem& item : menu.items) {
    const int height = item.isSeparator() ? separatorHeight : itemHeight;
    // On a screen 480 high, 23 items of 20 fit in a column; the next would end at 483 and moves
    // over. The first item of a column is never moved, however low the screen.
    if (next.y > popUpEnd && next.y + height + popUpEnd > screen().mode.height)
      next = {next.x + width, popUpEnd};
    item.place = {next.x, next.y, next.x + width, next.y + height};
    next.y += height;
    bottom = std::max(bottom, next.y);
  }
  // The height is that of the longest column, not of the last one.
  menu.size = {next.x + width + popUpSide, bottom + popUpEnd};
}

void drawBar(HDC context, const MenuObject& bar, const RECT& area) {
  if (isEmpty(area)) return;
  look::fill(context, area, COLOR_3DLIGHT);
  look::fill(context, {area.left, area.bottom - 1, area.right, area.bottom}, COLOR_SCROLLBAR);
  for (int index = 0; const MenuItem& item : bar.items) {
    // The index is counted up before anything can skip the item, so it stays in step with the list
    // even when titles are cut off.
    const bool selected = index++ == bar.selected || item.flags & MF_HILITE;
    // Places count from the bar's corner, and the window may show less of the bar than was laid
    // out.
    const RECT place = intersect(moved(item.place, area.left, area.top), area);
    if (isEmpty(place)) continue;
    const SystemColor ink = prepareItem(context, item, place, selected);
    look::drawLabel(context, {place.left + barMargin, place.top, place.right, place.bottom},
                    labelOf(item), ink);
  }
}

// Relies on the places and the size from layOutPopUp, and draws from the window's own top left
// corner.
void drawPopUp(HDC context, const MenuObject& menu) {
  const RECT whole{0, 0, menu.size.cx, menu.size.cy};
  look::fill(context, inset(whole, 1), COLOR_WINDOW);
  look::outline(context, whole, COLOR_3DDKSHADOW);
  // Separators are counted too, as the selected index refers to the whole list.
  for (int index = 0; const MenuItem& item : menu.items)
    drawPopUpItem(context, item, index++ == menu.selected);
}

}  // namespace lumenfold::platform
