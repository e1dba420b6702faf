// The built-in ways to draw a cell: as text, or as a small picture with a label.

#include "drawing/colors/colors.h"
#include "drawing/geometry/rectangles.h"
#include "frame/memory.h"
#include "toolbox/controls/child_windows.h"
#include "toolbox/controls/port_scopes.h"
#include "toolbox/lists/list_manager.h"

namespace lumenfold {

using namespace platform;

namespace {

/// A copy, cut to what the list holds.
std::string dataOf(ListHandle list, std::int16_t offset, std::int16_t length) {
  const std::span<const std::uint8_t> all = bytesOf((*list)->cellData);
  // The sum is an int, so two large 16-bit values cannot wrap around. An offset of -1, as
  // listFindCell gives for a missing cell, yields an empty string.
  if (offset < 0 || length < 0 || offset + length > std::ssize(all)) return {};
  return {all.begin() + offset, all.begin() + offset + length};
}

void drawTextCell(const DRAWITEMSTRUCT& row, bool selected, const Rectangle& local, int indent,
                  const std::string& text) {
  // The port's origin on the screen, less the corner of the box, turns port coordinates into those
  // of the box's device context. With the origin at 100 and the box at 120, a local 30 becomes 10.
  PointVH origin{};
  LocalToGlobalPoint(&origin);
  const Rectangle box = clientOnScreen(row.hwndItem);
  RECT area = toNative(offset(local, origin.h - box.left, origin.v - box.top));
  FillRect(row.hDC, &area,
           selected ? GetSysColorBrush(COLOR_HIGHLIGHT)
                    : static_cast<HBRUSH>(GetStockObject(WHITE_BRUSH)));
  // The context is the box's, so mode, colour and font go back to what they were before it is used
  // further.
  const std::int32_t modeBefore = SetBkMode(row.hDC, TRANSPARENT);
  const COLORREF colorBefore =
      SetTextColor(row.hDC, GetSysColor(selected ? COLOR_HIGHLIGHTTEXT : COLOR_WINDOWTEXT));
  const HGDIOBJ fontBefore = SelectObject(row.hDC, fontOf(row.hwndItem));
  // Only now, after the fill, so that the highlight also covers the indent.
  area.left += indent;
  DrawTextA(row.hDC, text.data(), text.size(), &area, DT_SINGLELINE | DT_VCENTER | DT_NOPREFIX);
  SelectObject(row.hDC, fontBefore);
  SetTextColor(row.hDC, colorBefore);
  SetBkMode(row.hDC, modeBefore);
}

void drawCellImage(Handle image, const Rectangle& place) {
  const Rectangle bounds = offset(place, -place.left, -place.top);
  // One bit for each pixel: 32 pixels make 4 bytes a row, and 32 rows need 128 bytes. A shorter
  // image is not drawn.
  const auto rowBytes = static_cast<std::uint16_t>(widthOf(bounds) / 8);
  if (std::ssize(bytesOf(image)) < rowBytes * heightOf(bounds)) return;
  // The record below points straight into the block, which must not move while it is drawn.
  const LockedHandle locked(image);
  const BitmapRecord bits{static_cast<std::uint8_t*>(*image), rowBytes, bounds};
  DefaultBitsProc(&bits, &bounds, &place, sourceCopy, nullptr);
}

void drawPictureCell(bool selected, const Rectangle& area, const std::string& data) {
  constexpr int imageSize = 32, lift = 5, labelBelow = 12;
  constexpr std::int16_t labelFont = 1, labelSize = 9;
  const ColorsScope colors(
      selected ? colorOfNative(GetSysColor(COLOR_HIGHLIGHTTEXT)) : ColorsScope::black,
      selected ? colorOfNative(GetSysColor(COLOR_HIGHLIGHT)) : ColorsScope::white);
  EraseRectangle(&area);
  const int middle = (area.left + area.right) / 2;
  // In an area 100 wide and 60 high the picture gets left 50 - 16 = 34 and top 30 - 16 - 5 = 9. It
  // ends at 41, and the label is placed at 41 + 12 = 53.
  const Rectangle place = offset({0, 0, imageSize, imageSize}, middle - imageSize / 2,
                                 (area.top + area.bottom) / 2 - imageSize / 2 - lift);
  Handle image = nullptr;
  // The data begins with the handle itself. It is copied out because the bytes of a string need
  // not be aligned for it; shorter data leaves the handle null.
  if (data.size() >= sizeof image) std::memcpy(&image, data.data(), sizeof image);
  drawCellImage(image, place);

  // The label is a length byte and its characters. The cast keeps lengths above 127 positive, and
  // substr cuts a length that goes beyond the data.
  if (data.size() <= pictureCellLabel) return;
  const std::string label =
      data.substr(pictureCellLabel + 1, static_cast<std::uint8_t>(data[pictureCellLabel]));
  const TextScope text(labelFont, labelSize);
  drawTextAt(middle - measure(label) / 2, place.bottom + labelBelow, label);
}

}  // namespace

std::int32_t textCellDefinition(std::int16_t message, bool selected, const Rectangle* area,
                                ListCell, std::int16_t offset, std::int16_t length,
                                ListHandle list) {
  if (message == listMessage::initialize) (*list)->indent = {0, 4};
  if (message == listMessage::drawCell)
    drawTextCell(*fromWord<const DRAWITEMSTRUCT*>(toWord((*list)->definition)), selected, *area,
                 (*list)->indent.h, dataOf(list, offset, length));
  return 0;
}

std::int32_t pictureCellDefinition(std::int16_t message, bool selected, const Rectangle* area,
                                   ListCell, std::int16_t offset, std::int16_t length,
                                   ListHandle list) {
  if (message == listMessage::initialize) (*list)->indent = {0, 1};
  if (message != listMessage::drawCell) return 0;
  // Unlike the text cell, which draws into the row's own context, this one draws through the
  // window's port.
  const WindowPortScope port((*list)->window);
  drawPictureCell(selected, inset(*area, (*list)->indent.h, (*list)->indent.v),
                  dataOf(list, offset, length));
  return 0;
}

}  // namespace lumenfold
