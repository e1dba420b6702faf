/*
 * Draws into contexts: blits between rasters, scrolling, rectangle fills, single pixels and lines,
 * together with the modes that steer them. A drawing call takes the lock, finds its context, adds
 * the canvas origin and hands over to the pixel routines with the clip. Blits, pictures in memory
 * and scrolling meet in transfer, while pattern fills and lines meet in fill. Both of these take a
 * truth table that says how pattern, source and destination mix. Handles are looked up under the
 * lock, and one that isn't a context makes the call fail.
 */
#include <lumenfold/platform/gdi_drawing.h>

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "platform/gdi/surface_lock.h"

namespace lumenfold::platform {
namespace {

constexpr TruthTable truthTable(std::uint32_t operation) {
  // The table is the third byte from the right: SRCCOPY, 0x00CC0020, gives 0xCC.
  return static_cast<TruthTable>(operation >> 16);
}

/// A pen's mixing mode as a truth table; the modes number the 16 of pen and destination from 1 on.
TruthTable truthTableOfPen(std::int32_t mode) {
  // The two low bits are the results without the pen, the next two those with it, each for a
  // destination bit of 0 and 1. Both pairs are written twice, because the source makes no
  // difference. Mode 13, which copies the pen, gives 12 and so 0xF0; mode 7 gives 6 and so 0x5A.
  const auto bits = static_cast<unsigned>(mode - 1);
  const unsigned without = bits & 3, with = bits >> 2 & 3;
  return static_cast<TruthTable>(with << 6 | with << 4 | without << 2 | without);
}

// Compares the memory of the whole rasters, not of the boxes in them. With a negative row step,
// row 0 has the highest address, hence the min and max. The ends are exclusive.
bool overlap(const Raster& one, const Raster& other) {
  const auto range = [](const Raster& raster) {
    const std::uint8_t *first = raster.row(0), *last = raster.row(raster.height - 1);
    return std::pair(std::min(first, last), std::max(first, last) + std::abs(raster.rowBytes));
  };
  const auto a = range(one), b = range(other);
  return a.first < b.second && b.first < a.second;
}

struct Box {
  std::int32_t x, y, width, height;
};

/// Both boxes in the coordinates of their rasters.
void transfer(const Canvas& to, const Box& target, const Raster& from, const Box& source,
              TruthTable operation, std::uint32_t pattern) {
  const Raster& raster = to.raster;
  // Each axis gets the sizes of both rasters; from first() up to last() is the part of the target
  // that can be drawn.
  const Axis columns(target.x, target.width, raster.width, source.x, source.width, from.width);
  const Axis rows(target.y, target.height, raster.height, source.y, source.height, from.height);
  if (columns.first() >= columns.last() || rows.first() >= rows.last()) return;
  if (!overlap(raster, from))
    return copyPixels(raster, to.clip, columns, rows, from, operation, pattern);
  // The source is copied first: what is drawn must not change what is still to be read.
  const int one = rows[rows.first()], other = rows[rows.last() - 1];
  // A mirrored blit reads its rows backwards, so either end can be the smaller. Only the rows in
  // use are copied: if 40 to 49 are read, the copy has 10 rows, and the source box moves up by 40.
  const int top = std::min(one, other), count = std::abs(one - other) + 1;
  BitmapObject copy(from.width, count, from.layout, false);
  // Indexed pixels mean nothing without their table, so the copy uses the source's.
  copy.raster.colors = from.colors;
  // The steps can differ in sign and padding, so the smaller size bounds what is copied.
  const auto length =
      static_cast<std::size_t>(std::min(std::abs(from.rowBytes), copy.raster.rowBytes));
  for (int y = 0; y < count; ++y) std::copy_n(from.row(top + y), length, copy.raster.row(y));
  const Axis copiedRows(target.y, target.height, raster.height, source.y - top, source.height,
                        count);
  copyPixels(raster, to.clip, columns, copiedRows, copy.raster, operation, pattern);
}

/// The selected brush as a pixel; a null brush leaves the destination to the operation alone.
std::uint32_t brushPixel(const ContextObject& context, const Raster& raster) {
  const LOGBRUSH& brush = context.brush->brush;
  return brush.lbStyle == BS_SOLID ? pixelOf(context, raster, brush.lbColor) : 0;
}

Box placed(const Canvas& canvas, std::int32_t x, std::int32_t y, std::int32_t width,
           std::int32_t height) {
  return {x + canvas.origin.x, y + canvas.origin.y, width, height};
}

// The area is in the context's coordinates; place moves it to the raster's.
void fill(ContextObject& context, const RECT& area, TruthTable operation, std::uint32_t pattern) {
  const Canvas canvas = canvasOf(context);
  fillPixels(canvas.raster, canvas.clip, canvas.place(area), operation, pattern);
}

}  // namespace

// ---- Blits

bool BitBlt(HDC destination, std::int32_t x, std::int32_t y, std::int32_t width,
            std::int32_t height, HDC source, std::int32_t sourceX, std::int32_t sourceY,
            std::uint32_t operation) {
  // When the operation needs no source, the source handle isn't looked at and may be null.
  if (!usesSource(truthTable(operation)))
    return PatBlt(destination, x, y, width, height, operation);
  return StretchBlt(destination, x, y, width, height, source, sourceX, sourceY, width, height,
                    operation);
}

bool StretchBlt(HDC destination, std::int32_t x, std::int32_t y, std::int32_t width,
                std::int32_t height, HDC source, std::int32_t sourceX, std::int32_t sourceY,
                std::int32_t sourceWidth, std::int32_t sourceHeight, std::uint32_t operation) {
  const auto lock = lockCanvas(destination, source);
  auto *to = find<ContextObject>(destination), *from = find<ContextObject>(source);
  if (!to || !from) return false;
  const Canvas canvas = canvasOf(*to), origin = canvasOf(*from);
  transfer(canvas, placed(canvas, x, y, width, height), origin.raster,
           placed(origin, sourceX, sourceY, sourceWidth, sourceHeight), truthTable(operation),
           brushPixel(*to, canvas.raster));
  return true;
}

std::int32_t StretchDIBits(HDC destination, std::int32_t x, std::int32_t y, std::int32_t width,
                           std::int32_t height, std::int32_t sourceX, std::int32_t sourceY,
                           std::int32_t sourceWidth, std::int32_t sourceHeight, const void* bits,
                           const BITMAPINFO* info, std::uint32_t usage, std::uint32_t operation) {
  const auto lock = lockCanvas(destination);
  auto* to = find<ContextObject>(destination);
  const auto from = info && usage == DIB_RGB_COLORS ? bitmapOver(*info, bits) : nullptr;
  if (!to || !from) return 0;
  const Raster& raster = from->raster;
  // A bottom-up picture counts sourceY from its lowest row, the raster counts from the top. Of 100
  // rows, the 20 from 10 on begin at 100 - 10 - 20 = 70.
  if (info->bmiHeader.biHeight > 0) sourceY = raster.height - sourceY - sourceHeight;
  const Canvas canvas = canvasOf(*to);
  transfer(canvas, placed(canvas, x, y, width, height), raster,
           {sourceX, sourceY, sourceWidth, sourceHeight}, truthTable(operation),
           brushPixel(*to, canvas.raster));
  // The rows of the whole picture, not those drawn; 0 is kept for failure.
  return raster.height;
}

// The bits hold only the rows from firstRow on, while the header tells the height of the whole
// picture. A bitmap of just these rows is laid over them, and the source box is shifted to match.
std::int32_t SetDIBitsToDevice(HDC destination, std::int32_t x, std::int32_t y, std::uint32_t width,
                               std::uint32_t height, std::int32_t sourceX, std::int32_t sourceY,
                               std::uint32_t firstRow, std::uint32_t rows, const void* bits,
                               const BITMAPINFO* info, std::uint32_t usage) {
  if (!info) return 0;
  const std::int64_t whole = std::abs(std::int64_t{info->bmiHeader.biHeight});
  if (firstRow >= whole || rows == 0 || width > 0x7FFFFFFF || height > 0x7FFFFFFF) return 0;
  // Rows beyond the end of the picture are left out: from row 90 of 100, 20 become 10.
  rows = static_cast<std::uint32_t>(std::min<std::int64_t>(rows, whole - firstRow));
  const auto lock = lockCanvas(destination);
  BITMAPINFO given = *info;  // of the rows that are there
  const bool bottomUp = info->bmiHeader.biHeight > 0;
  const auto count = static_cast<std::int32_t>(rows);
  // The sign carries the order of the rows, so it has to survive the new height.
  given.bmiHeader.biHeight = bottomUp ? count : -count;
  auto* to = find<ContextObject>(destination);
  const auto from = usage == DIB_RGB_COLORS ? bitmapOver(given, bits) : nullptr;
  if (!to || !from) return 0;
  // Counted from the top, the picture's row `top` is the first one given.
  const std::int64_t top = bottomUp ? whole - firstRow - rows : firstRow;
  const std::int64_t wanted = bottomUp ? whole - sourceY - height : sourceY;
  const Canvas canvas = canvasOf(*to);
  const auto columns = static_cast<std::int32_t>(width), lines = static_cast<std::int32_t>(height);
  transfer(canvas, placed(canvas, x, y, columns, lines), from->raster,
           {sourceX, static_cast<std::int32_t>(wanted - top), columns, lines}, copySource, 0);
  return count;
}

bool ScrollDC(HDC context, std::int32_t x, std::int32_t y, const RECT* scroll, const RECT* clip,
              HRGN update, RECT* updateBox) {
  const auto lock = lockCanvas(context);
  auto* dc = find<ContextObject>(context);
  if (!dc) return false;
  const Canvas canvas = canvasOf(*dc);
  // Stands for no limit, yet leaves room in 32 bits for the usual offsets and origins to be added.
  constexpr std::int32_t far = 1 << 27;
  const RECT everywhere{-far, -far, far, far};
  const RECT limit = clip ? *clip : everywhere;
  const RECT from = intersect(scroll ? *scroll : limit, limit);
  const RECT to = intersect({from.left + x, from.top + y, from.right + x, from.bottom + y}, limit);
  // What the move leaves behind: 100 columns moved right by 10 within an equal clip uncover
  // columns 0 to 9. This is reported even when nothing is left to copy.
  const Region uncovered = Region::combine(Region(from), Region(to), RGN_DIFF);
  if (auto* region = find<RegionObject>(update)) region->region = uncovered;
  if (updateBox) *updateBox = uncovered.box();
  if (isEmpty(to)) return true;
  const RECT target = canvas.place(to);
  const Box box{target.left, target.top, target.right - target.left, target.bottom - target.top};
  // The source is the clipped target moved back. Both lie in the same raster, so transfer works
  // from a copy of the rows.
  transfer(canvas, box, canvas.raster, {box.x - x, box.y - y, box.width, box.height}, copySource,
           0);
  return true;
}

// ---- Fills

bool PatBlt(HDC context, std::int32_t x, std::int32_t y, std::int32_t width, std::int32_t height,
            std::uint32_t operation) {
  const auto lock = lockCanvas(context);
  auto* dc = find<ContextObject>(context);
  if (!dc || usesSource(truthTable(operation))) return false;
  const TruthTable table = truthTable(operation);
  // The upper half of the table holds the results with the pattern, the lower half those without.
  // PATCOPY, 0xF0, differs in the two; DSTINVERT, 0x55, doesn't, and so works with any brush.
  const bool usesPattern = ((table >> 4 ^ table) & 0xF) != 0;
  // A brush that isn't solid has nothing to give to such an operation: the call succeeds and draws
  // nothing.
  if (usesPattern && dc->brush->brush.lbStyle != BS_SOLID) return true;
  fill(*dc, {x, y, x + width, y + height}, table, brushPixel(*dc, canvasOf(*dc).raster));
  return true;
}

std::int32_t FillRect(HDC context, const RECT* rectangle, HBRUSH brush) {
  const auto lock = lockCanvas(context);
  auto* dc = find<ContextObject>(context);
  if (!dc || !rectangle) return 0;
  // A brush without a colour leaves the pixels alone, which still counts as success.
  if (const auto color = brushColor(brush))
    fill(*dc, *rectangle, copyPattern, pixelOf(*dc, canvasOf(*dc).raster, *color));
  return 1;
}

std::int32_t FrameRect(HDC context, const RECT* rectangle, HBRUSH brush) {
  if (!rectangle) return 0;
  const RECT& r = *rectangle;
  const auto lock = lockCanvas(context);
  // Top and bottom take the full width and the other sides only the rows between, so the sides
  // don't share their corners. FillRect takes the lock again while it is held here.
  for (const RECT& side :
       {RECT{r.left, r.top, r.right, r.top + 1}, RECT{r.left, r.bottom - 1, r.right, r.bottom},
        RECT{r.left, r.top + 1, r.left + 1, r.bottom - 1},
        RECT{r.right - 1, r.top + 1, r.right, r.bottom - 1}})
    if (!FillRect(context, &side, brush)) return 0;
  return 1;
}

// ---- Single pixels

COLORREF GetPixel(HDC context, std::int32_t x, std::int32_t y) {
  const auto lock = lockCanvas(context);
  auto* dc = find<ContextObject>(context);
  if (!dc) return CLR_INVALID;
  const Canvas canvas = canvasOf(*dc);
  const RECT point = canvas.place({x, y, x + 1, y + 1});
  // Only the raster's bounds count for reading; the clip is not consulted, unlike in SetPixel.
  if (isEmpty(intersect(point, canvas.raster.bounds()))) return CLR_INVALID;
  std::uint32_t pixel = 0;
  readPixels(canvas.raster, point.left, point.top, 1, &pixel);
  return swapColor(ColorCodec(canvas.raster).toColor(pixel));
}

COLORREF SetPixel(HDC context, std::int32_t x, std::int32_t y, COLORREF color) {
  const auto lock = lockCanvas(context);
  auto* dc = find<ContextObject>(context);
  if (!dc) return CLR_INVALID;
  const Canvas canvas = canvasOf(*dc);
  const RECT point = canvas.place({x, y, x + 1, y + 1});
  const std::uint32_t pixel = pixelOf(*dc, canvas.raster, color);
  // Written at most once, by the first part of the clip that holds the point. The answer is made
  // from the pixel, so it is the colour that the raster can hold, which may differ from the one
  // asked for.
  for (const RECT& part : canvas.clip)
    if (!isEmpty(intersect(point, part))) {
      writePixels(canvas.raster, point.left, point.top, 1, &pixel);
      return swapColor(ColorCodec(canvas.raster).toColor(pixel));
    }
  return CLR_INVALID;
}

// ---- Lines

bool MoveToEx(HDC context, std::int32_t x, std::int32_t y, POINT* previous) {
  const auto lock = lockGdi();
  auto* dc = find<ContextObject>(context);
  if (!dc) return false;
  if (previous) *previous = dc->position;
  dc->position = {x, y};
  return true;
}

/// One fill for each run of pixels that lie in a row or column; dots are single pixels.
static void drawLine(ContextObject& context, POINT from, POINT to, TruthTable operation,
                     std::uint32_t pixel, bool dotted) {
  // The difference of two 32-bit places may not fit in 32 bits.
  const std::int64_t dx = std::int64_t{to.x} - from.x, dy = std::int64_t{to.y} - from.y;
  // The longer direction is walked pixel by pixel; on a tie the line counts as flat. The end point
  // isn't drawn, so a line from a point to itself has no steps and draws nothing.
  const bool flat = std::abs(dx) >= std::abs(dy);
  const std::int64_t steps = std::max(std::abs(dx), std::abs(dy));
  const int along = (flat ? dx : dy) < 0 ? -1 : 1;
  // Fills the steps from first to last - 1 as one rectangle. Backwards the places are negative and
  // the ends change sides: steps 0 to 2 start at -3 + 1 = -2 and end before 1.
  const auto run = [&](std::int64_t first, std::int64_t last, std::int64_t aside) {
    const auto start = static_cast<std::int32_t>(along > 0 ? first : -last + 1);
    const auto end = start + static_cast<std::int32_t>(last - first);
    const auto side = static_cast<std::int32_t>(aside);
    fill(context,
         flat ? RECT{from.x + start, from.y + side, from.x + end, from.y + side + 1}
              : RECT{from.x + side, from.y + start, from.x + side + 1, from.y + end},
         operation, pixel);
  };
  // How far the line has moved sideways, to the nearest pixel, with an exact half rounded towards
  // the start. For 4 across and 2 down, steps 0 to 3 give 0, 0, 1, 1, so the line takes two fills
  // of two pixels. It divides by the steps, so it may be called only when there are some.
  const auto asideAt = [&](std::int64_t step) {
    const std::int64_t across = flat ? dy : dx;
    const std::int64_t distance = (2 * std::abs(across) * step + steps - 1) / (2 * steps);
    return across < 0 ? -distance : distance;
  };
  constexpr std::int64_t farthest = 0x10000;  // beyond any raster that a line crosses
  std::int64_t begun = 0;
  for (std::int64_t step = 0; step < std::min(steps, farthest); ++step) {
    // A run ends where the next pixel lies aside, and at the end of the line. With dots each pixel
    // is a run of its own.
    const bool ends = step + 1 == steps || dotted || asideAt(step + 1) != asideAt(step);
    if (!ends) continue;
    // A dot is drawn where the steps along and aside add up to an even number, so the pattern
    // begins with a dot at the line's start.
    if (!dotted || ((step ^ asideAt(step)) & 1) == 0) run(begun, step + 1, asideAt(step));
    begun = step + 1;
  }
}

bool LineTo(HDC context, std::int32_t x, std::int32_t y) {
  const auto lock = lockCanvas(context);
  auto* dc = find<ContextObject>(context);
  if (!dc) return false;
  const LOGPEN& pen = dc->pen->pen;
  // A null pen draws nothing, but the position moves all the same. The pen's width isn't used:
  // lines are one pixel thick.
  if (pen.lopnStyle != PS_NULL)
    drawLine(*dc, dc->position, {x, y}, truthTableOfPen(dc->drawMode),
             pixelOf(*dc, canvasOf(*dc).raster, pen.lopnColor), pen.lopnStyle == PS_DOT);
  dc->position = {x, y};
  return true;
}

bool DrawFocusRect(HDC context, const RECT* rectangle) {
  const auto lock = lockCanvas(context);
  auto* dc = find<ContextObject>(context);
  if (!dc || !rectangle || isEmpty(*rectangle)) return false;
  // The rectangle's right and bottom are exclusive; its last pixels lie one before them.
  const std::int32_t right = rectangle->right - 1, bottom = rectangle->bottom - 1;
  const POINT corners[] = {{rectangle->left, rectangle->top},
                           {right, rectangle->top},
                           {right, bottom},
                           {rectangle->left, bottom},
                           {rectangle->left, rectangle->top}};
  // Each side leaves out its end, where the next one begins. In a rectangle more than one pixel
  // wide and high, no corner is therefore inverted twice, which would undo it. Drawing the same
  // rectangle again restores the pixels.
  for (int side = 0; side < 4; ++side)
    drawLine(*dc, corners[side], corners[side + 1], truthTable(DSTINVERT), 0, true);
  return true;
}

// ---- Modes

template <auto ContextObject::*setting, typename Value>
static Value change(HDC context, Value value) {
  // Gives back the value from before. For a handle that isn't a context the answer is 0, which
  // can't be told from an earlier setting of 0.
  const auto lock = lockGdi();
  auto* dc = find<ContextObject>(context);
  return dc ? std::exchange(dc->*setting, value) : Value{};
}

std::int32_t SetROP2(HDC context, std::int32_t mode) {
  // truthTableOfPen relies on this range. No mode has the number 0, so it can stand for failure.
  return mode < 1 || mode > 16 ? 0 : change<&ContextObject::drawMode>(context, mode);
}
std::int32_t SetStretchBltMode(HDC context, std::int32_t mode) {
  return change<&ContextObject::stretchMode>(context, mode);
}
std::int32_t SetBkMode(HDC context, std::int32_t mode) {
  return change<&ContextObject::backMode>(context, mode);
}
COLORREF SetBkColor(HDC context, COLORREF color) {
  return change<&ContextObject::backColor>(context, color);
}
COLORREF SetTextColor(HDC context, COLORREF color) {
  return change<&ContextObject::textColor>(context, color);
}
std::uint32_t SetTextAlign(HDC context, std::uint32_t alignment) {
  return change<&ContextObject::textAlign>(context, alignment);
}
std::int32_t SetGraphicsMode(HDC context, std::int32_t mode) {
  return change<&ContextObject::graphicsMode>(context, mode);
}

COLORREF GetBkColor(HDC context) {
  const auto lock = lockGdi();
  const auto* dc = find<ContextObject>(context);
  // 0 would be black, a colour like others, so failure has a value of its own.
  return dc ? dc->backColor : CLR_INVALID;
}

}  // namespace lumenfold::platform
