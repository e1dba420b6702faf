// Text goes straight into the port's window or bitmap when the window system reaches it. Any other
// port gets it as one-bit pictures: first what is opaque, then the letters.

#include "drawing/text/text_canvas.h"

#include <lumenfold/display.h>
#include <lumenfold/platform/gdi.h>
#include <lumenfold/platform/windows.h>
#include <lumenfold/text_drawing.h>
#include <lumenfold/transfers.h>
#include <lumenfold/windows.h>

#include "blit/transfers/transfer_core.h"
#include "drawing/colors/colors.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/geometry/region_scan.h"
#include "drawing/geometry/region_sets.h"
#include "drawing/geometry/work_region.h"
#include "drawing/ports/pixel_maps.h"
#include "drawing/ports/ports.h"
#include "drawing/screen/screen_access.h"
#include "drawing/text/fonts.h"
#include "platform/user/windows/arrangement.h"

namespace lumenfold {
namespace {

using platform::COLORREF;
using platform::HDC;
using platform::HGDIOBJ;
using platform::HRGN;
using platform::POINT;

/// The context that the window system has for a port's pixels, if any.
class PortContext {
 public:
  // Ends in one of three states: a window's context, the memory context of a bitmap with direct
  // colours, or none, which sends the text the way of pictures.
  explicit PortContext(DrawingPort& port)
      : window_(static_cast<platform::HWND>(GetNativeWindowHandle(&port))) {
    if (window_) {
      if (currentPortIsOnScreen()) closeSurfaceForWindowSystem(**(*globals().mainDevice)->access);
      context_ = platform::getContextOverChildren(window_);  // the visible region spares them
      // Added to port coordinates to give those of the context: with portRect.left = 20, h = 25
      // lands at x = 5.
      origin_ = {-port.portRect.left, -port.portRect.top};
    } else if (const BitmapRecord& pixels = *pixelsOf(port);
               hasDirectColors(pixels) && GetPortDIBSection(&port)) {
      context_ = static_cast<HDC>(GetPortMemoryDC(&port));
      origin_ = {-pixels.bounds.left, -pixels.bounds.top};
    }
  }
  ~PortContext() {
    // Only a window's context was fetched here and has to be given back; the port's memory context
    // is left alone.
    if (window_) platform::ReleaseDC(window_, context_);
  }
  PortContext(const PortContext&) = delete;

  explicit operator bool() const { return context_; }
  HDC context() const { return context_; }
  POINT origin() const { return origin_; }

 private:
  /// The colours of indexed bitmaps may have changed since the window system was told them.
  static bool hasDirectColors(const BitmapRecord& pixels) {
    return isPixelMap(pixels) && static_cast<const PixelMap&>(pixels).pixelSize > 8;
  }

  platform::HWND window_;
  HDC context_ = nullptr;
  POINT origin_{};
};

/// Clips a context for a scope.
class ClipScope {
 public:
  // Takes over the clip region and deletes it at the end, so the caller must not.
  ClipScope(HDC context, HRGN clip)
      : context_(context), clip_(clip), before_(platform::CreateRectRgn(0, 0, 0, 0)) {
    // GetClipRgn copies into a region that must already exist, hence the empty one made above. It
    // answers 1 only if the context had a clip.
    wasClipped_ = platform::GetClipRgn(context, before_) == 1;
    // An existing clip is narrowed, never widened. Without one there is nothing to intersect, so
    // the new region is simply set.
    platform::ExtSelectClipRgn(context, clip, wasClipped_ ? platform::RGN_AND : platform::RGN_COPY);
  }
  ~ClipScope() {
    // A null region takes the clip away again. The context keeps a copy of what it is given, so
    // both regions can be deleted afterwards.
    platform::SelectClipRgn(context_, wasClipped_ ? before_ : nullptr);
    platform::DeleteObject(before_);
    platform::DeleteObject(clip_);
  }
  ClipScope(const ClipScope&) = delete;

 private:
  HDC context_;
  HRGN clip_, before_;
  bool wasClipped_;
};

/// Gives a context a port's font, and colours, for a scope.
class TextLookScope {
 public:
  // Each call sets a value and returns the one before, which the member keeps for the destructor.
  // Baseline alignment makes the painter's vertical positions those of the baseline.
  TextLookScope(HDC context, const DrawingPort& port, bool opaque, COLORREF text, COLORREF back)
      : context_(context),
        font_(platform::SelectObject(context, buildNativeFont(port))),
        mode_(platform::SetBkMode(context, opaque ? platform::OPAQUE : platform::TRANSPARENT)),
        alignment_(platform::SetTextAlign(context, platform::TA_BASELINE)),
        text_(platform::SetTextColor(context, text)),
        back_(platform::SetBkColor(context, back)) {}
  ~TextLookScope() {
    platform::SetBkColor(context_, back_);
    platform::SetTextColor(context_, text_);
    platform::SetTextAlign(context_, alignment_);
    platform::SetBkMode(context_, mode_);
    // Selecting the old font returns the port's font, which can be deleted only now that no
    // context uses it.
    platform::DeleteObject(platform::SelectObject(context_, font_));
  }
  TextLookScope(const TextLookScope&) = delete;

 private:
  HDC context_;
  HGDIOBJ font_;
  std::int32_t mode_;
  std::uint32_t alignment_;
  COLORREF text_, back_;
};

// ---- Through the window system -----------------------------------------------------------------

/// What the port's regions leave of an area, in a context's coordinates.
HRGN nativeClip(const DrawingPort& port, const Rectangle& area, POINT origin) {
  const HRGN clip = platform::CreateRectRgn(0, 0, 0, 0);
  const WorkRegion region;
  // Without a work region the clip stays empty, so nothing is drawn rather than too much.
  if (!region) return clip;
  regionSetOperation(RegionOperation::intersection, port.visibleRegion, port.clipRegion, region);
  const Rectangle box = intersection((*static_cast<ScanRegion**>(region))->box, area);
  RegionScan scan(region, box.left, box.right);
  for (int row = box.top, rows; row < box.bottom; row += rows) {
    // The scan tells for how many rows its spans hold; the band is cut off at the bottom of the
    // box.
    rows = std::min(scan.stepTo(row), box.bottom - row);
    for (const ColumnSpan& span : scan.spans()) {
      // For example, columns 10 to 20 in 3 rows from row 5, with the origin at (-4, -2), become
      // the rectangle from (6, 3) to (16, 6). Right and bottom edges lie outside it.
      const HRGN part = platform::CreateRectRgn(span.left + origin.x, row + origin.y,
                                                span.right + origin.x, row + rows + origin.y);
      platform::CombineRgn(clip, clip, part, platform::RGN_OR);
      platform::DeleteObject(part);
    }
  }
  return clip;
}

COLORREF nativeColor(const RGBTriple& color) {
  // The upper byte of each 16-bit part is kept: 0xFFFF becomes 0xFF.
  return platform::RGB(color.red >> 8, color.green >> 8, color.blue >> 8);
}

void paintNatively(DrawingPort& port, const PortContext& target, const Rectangle& area, bool opaque,
                   const TextPainter& paint) {
  RGBTriple fore, back;
  GetForegroundRGB(&fore);
  GetBackgroundRGB(&back);
  // Text that is to look disabled takes the system's own gray instead of the foreground.
  const COLORREF text = port.textMode == grayishTextMode
                            ? platform::GetSysColor(platform::COLOR_GRAYTEXT)
                            : nativeColor(fore);
  // Both scopes last until after the flush and are undone in reverse, so the context is left as it
  // was found.
  const ClipScope clip(target.context(), nativeClip(port, area, target.origin()));
  const TextLookScope look(target.context(), port, opaque, text, nativeColor(back));
  paint(target.context(), target.origin());
  // The window system may hold drawing calls back. They must be done before anything else touches
  // the pixels directly.
  platform::GdiFlush();
}

// ---- As one-bit pictures -----------------------------------------------------------------------

/// Black on white, for an area of a port.
class OneBitPicture {
 public:
  // The bounds are the area itself, so a rectangle in port coordinates names the same pixels in
  // the picture as in the port.
  explicit OneBitPicture(const Rectangle& area) {
    platform::BITMAPINFO info{};
    info.bmiHeader.biWidth = widthOf(area);
    // A negative height puts the top row first in memory, which is the order of a BitmapRecord.
    info.bmiHeader.biHeight = -heightOf(area);
    info.bmiHeader.biBitCount = 1;
    info.bmiColors[0] = {0xFF, 0xFF, 0xFF, 0};
    void* bits = nullptr;
    bitmap_ =
        platform::CreateDIBSection(context_, &info, platform::DIB_RGB_COLORS, &bits, nullptr, 0);
    before_ = platform::SelectObject(context_, bitmap_);
    pixels_ = {static_cast<std::uint8_t*>(bits),
               static_cast<std::uint16_t>(wordRowBytes(widthOf(area), 1)), area};
  }
  ~OneBitPicture() {
    // A bitmap can't be deleted while a context has it selected, so the old one goes back first.
    platform::SelectObject(context_, before_);
    platform::DeleteObject(bitmap_);
    platform::DeleteDC(context_);
  }
  OneBitPicture(const OneBitPicture&) = delete;

  HDC context() const { return context_; }
  const BitmapRecord& pixels() const { return pixels_; }
  void clear() {
    std::memset(pixels_.base, 0, std::size_t{pixels_.rowBytes} * heightOf(pixels_.bounds));
  }

 private:
  // Made by its initializer, so that it exists when the constructor's body creates the bitmap.
  HDC context_ = platform::CreateCompatibleDC(nullptr);
  platform::HBITMAP bitmap_;
  HGDIOBJ before_;
  BitmapRecord pixels_;
};

/// Lends the port the colour of text that can't be chosen.
class GrayTextScope {
 public:
  // The colour is saved even if nothing is changed, so the destructor can put it back without
  // asking.
  explicit GrayTextScope(DrawingPort& port) : port_(port), color_(port.foregroundColor) {
    if (port.textMode != grayishTextMode || !port.isColor()) return;
    port.foregroundColor = colorOfNative(platform::GetSysColor(platform::COLOR_GRAYTEXT));
    // The new foreground takes effect only once the port's derived colours have been worked out
    // again.
    refreshPortColors(port);
  }
  ~GrayTextScope() { port_.foregroundColor = color_; }
  GrayTextScope(const GrayTextScope&) = delete;

 private:
  DrawingPort& port_;
  RGBTriple color_;
};

void paintAsPictures(DrawingPort& port, const Rectangle& area, bool opaque,
                     const TextPainter& paint) {
  const DrawingColorsScope colors(port);
  const GrayTextScope gray(port);
  OneBitPicture picture(area);
  // Without memory for the picture the text is left out.
  if (!picture.pixels().base) return;
  const POINT origin{-area.left, -area.top};
  // Paints the text into the picture and transfers that to the port. With whole set, background
  // and letters are both black, so the full cells are marked; otherwise only the letters are.
  const auto draw = [&](bool whole, std::int32_t mode) {
    const COLORREF black = platform::RGB(0, 0, 0);
    const TextLookScope look(picture.context(), port, whole, black, black);
    paint(picture.context(), origin);
    transferEverywhere({.source = &picture.pixels(),
                        .destination = &port.bitmap,
                        .sourceRect = area,
                        .destinationRect = area,
                        .mode = mode});
  };
  if (opaque) {
    draw(true, sourceClear);
    // The first pass left the cells black. Letters painted over them could not be told apart, and
    // the second pass would fill the cells.
    picture.clear();
  }
  draw(false, sourceOr);
}

}  // namespace

void paintText(DrawingPort& port, const Rectangle& area, bool opaque, const TextPainter& paint) {
  if (port.penVisibility < 0) return;
  const ScreenAccessScope access;  // brings the visible region up to date, too
  // Only the boxes are compared here, which is enough to skip text that can't be seen. The exact
  // shape of the regions is left to the drawing.
  Rectangle seen = intersection(area, (*port.clipRegion)->box);
  seen = intersection(seen, (*port.visibleRegion)->box);
  if (isEmpty(seen)) return;
  // The context lives until paintNatively has returned, so its scopes have restored it before it
  // is released.
  if (const PortContext target(port); target)
    return paintNatively(port, target, seen, opaque, paint);
  // Keeps the picture no larger than the pixels that the port really has.
  seen = intersection(seen, pixelsOf(port)->bounds);
  if (!isEmpty(seen)) paintAsPictures(port, seen, opaque, paint);
}

}  // namespace lumenfold
