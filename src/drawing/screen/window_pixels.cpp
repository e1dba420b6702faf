/*
 * Moves screen pixels through GDI where their memory can't be addressed. The word functions share
 * one cached row bitmap: reading brings a piece of a row into it, writing changes the piece there
 * and blits it back. Before each use rowOf checks that the row still suits the map and aims it at
 * the current port's window. Plain copies take another path: transferThroughWindowSystem tests the
 * request, the source and the clip in turn, and draws only when one GDI call can do it all.
 */
#include "drawing/screen/window_pixels.h"

#include <lumenfold/platform/gdi.h>
#include <lumenfold/platform/windows.h>
#include <lumenfold/windows.h>

#include <algorithm>
#include <memory>
#include <optional>
#include <utility>

#include "blit/rows/transfer_colors.h"
#include "blit/transfers/transfer_core.h"
#include "drawing/colors/brightness.h"
#include "drawing/colors/colors.h"
#include "drawing/geometry/mapping.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/geometry/region_scan.h"
#include "drawing/ports/pixel_formats.h"
#include "drawing/ports/pixel_maps.h"
#include "drawing/ports/ports.h"
#include "drawing/screen/screen_access.h"
#include "platform/user/windows/arrangement.h"

namespace lumenfold {
namespace {

/// The desktop's context.
class ScreenContext {
 public:
  ScreenContext() : context_(platform::GetDC(nullptr)) {}
  ~ScreenContext() { platform::ReleaseDC(nullptr, context_); }
  ScreenContext(const ScreenContext&) = delete;
  operator platform::HDC() const { return context_; }

 private:
  platform::HDC context_;
};

/// Where drawing into a map goes. Nothing holds windows still on this way, so a window's pixels go
/// through its own context: they never land on another one.
class TargetContext {
 public:
  TargetContext() = default;
  ~TargetContext() { platform::ReleaseDC(window_, context_); }
  TargetContext(const TargetContext&) = delete;
  operator platform::HDC() const { return context_; }

  // Takes the current port's window when that port is on the screen and its pixels have the map's
  // top left corner; otherwise the whole desktop, as a null window. The context is kept while the
  // window stays the same, so a run of rows gets it once.
  void aimAt(const PixelMapDescriptor& map) {
    const DrawingPort* port = currentPort();
    const bool isPorts = port && isOnScreen(&port->bitmap) &&
                         pixelsOf(*port)->bounds.top == map.bounds.top &&
                         pixelsOf(*port)->bounds.left == map.bounds.left;
    const platform::HWND window = isPorts ? GetNativeWindowHandle(port) : nullptr;
    if (!context_ || window != window_) {
      platform::ReleaseDC(window_, context_);
      context_ = platform::getContextOverChildren(window_ = window);
    }
    // Found anew at each call, as the window may have moved. ClientToScreen converts the point in
    // place, so it must start from zero to end as the client area's corner.
    origin = {};
    platform::ClientToScreen(window, &origin);
  }

  platform::POINT origin{};  // of the context, on the screen

 private:
  platform::HWND window_ = nullptr;
  platform::HDC context_ = nullptr;
};

/// A rectangle from the pixels' own top left.
struct Area {
  Area(const Rectangle& r, const Rectangle& bounds)
      : x(r.left - bounds.left), y(r.top - bounds.top), width(widthOf(r)), height(heightOf(r)) {}
  int x, y, width, height;
};

// ---- Rows --------------------------------------------------------------------------------------

/// A bitmap of one row in the screen's format.
class ScreenRow {
 public:
  explicit ScreenRow(const PixelMapDescriptor& map)
      : format_(map.pixelFormat),
        seed_(seedOf(map.colorTable)),
        width_(widthOf(map.bounds)),
        height_(heightOf(map.bounds)),
        depthShift_(map.depthShift) {
    std::uint8_t* const pixels = bitmap_.make(format_, width_, 1, map.colorTable);
    const std::int64_t rowBytes = wordRowBytes(width_, bitsPerPixel(format_));
    // Points into the bitmap's memory and is good only as long as bitmap_; without a bitmap it
    // stays as it was constructed.
    if (pixels) words = {pixels, rowBytes, rowBytes, format_, 1 << depthShift_};
  }
  // Colours are compared by the table's seed. The bitmap was made with the old table, so another
  // seed asks for a new row.
  bool suits(const PixelMapDescriptor& map) const {
    return map.pixelFormat == format_ && widthOf(map.bounds) == width_ &&
           heightOf(map.bounds) == height_ && seedOf(map.colorTable) == seed_;
  }

  // Pixels keep their columns in the bitmap, so word numbers mean the same there as on the screen.
  // A row outside the screen has nothing to copy; without the zeros, an earlier call's pixels
  // would be read.
  void load(int row, int word, std::size_t count) const {
    if (row < 0 || row >= height_) return words.fill(0, word, count, 0);
    const auto [left, length] = columns(word, count);
    platform::BitBlt(bitmap_.context(), left, 0, length, 1, screen_, left, row, platform::SRCCOPY);
  }
  // Rows and columns count from the screen's corner, the context from the window's: with the
  // client area at (100, 50), column 120 of row 60 lands at (20, 10).
  void show(int row, int word, std::size_t count) const {
    const auto [left, length] = columns(word, count);
    platform::BitBlt(target, left - target.origin.x, row - target.origin.y, length, 1,
                     bitmap_.context(), left, 0, platform::SRCCOPY);
  }
  /// Every row of the area becomes the same.
  void repeat(const Area& area) const {
    platform::StretchBlt(target, area.x - target.origin.x, area.y - target.origin.y, area.width,
                         area.height, bitmap_.context(), area.x, 0, area.width, 1,
                         platform::SRCCOPY);
  }

  PixelRows words;
  TargetContext target;

 private:
  // Turns 32-bit words into pixels, cut to the screen's width. At 8 bits the shift is 3: word 2
  // with count 3 gives left 64 >> 3 = 8 and right 160 >> 3 = 20, so 12 pixels, or 10 when the
  // screen is 18 wide. A piece wholly outside gets length 0.
  std::pair<int, int> columns(int word, std::size_t count) const {
    const int left = word * 32 >> depthShift_;
    const int right = (word + static_cast<int>(count)) * 32 >> depthShift_;
    const int first = std::clamp(left, 0, width_);
    return {first, std::clamp(right, first, width_) - first};
  }

  ScreenContext screen_;
  NativeBitmap bitmap_;
  FourCharacterCode format_;
  std::uint32_t seed_;
  int width_, height_, depthShift_;
};

std::unique_ptr<ScreenRow> screenRow;

void prepareForWindowSystem(const PixelMapDescriptor& map) {
  closeSurfaceForWindowSystem(**(*(*map.deviceLink)->device)->access);
}

// The reference holds until a later call replaces the row or closeWindowPixels drops it, so it is
// used at once and not kept. A cached row is aimed again too, since the current port may be
// another by now.
const ScreenRow& rowOf(const PixelMapDescriptor& map) {
  prepareForWindowSystem(map);
  if (!screenRow || !screenRow->suits(map)) screenRow = std::make_unique<ScreenRow>(map);
  screenRow->target.aimAt(map);
  return *screenRow;
}

// ---- Copies ------------------------------------------------------------------------------------

/// Whether a copy into the port is nothing but a copy: not recorded, hidden, coloured, or a
/// client's business.
bool drawsPlainly(const DrawingPort& port) {
  const bool blackOnWhite =
      port.isColor() ? port.foregroundColor == blackRGB && port.backgroundColor == whiteRGB
                     : port.foregroundValue == blackColor && port.backgroundValue == whiteColor;
  return blackOnWhite && port.penVisibility >= 0 && !port.pictureRecording &&
         procedureOf<&DrawingProcRecord::bits>(port) == DefaultBitsProc &&
         !hasColorSearch(currentDevice());
}

FourCharacterCode formatOf(const PixelMapDescriptor& map) {
  return map.pixelFormat ? map.pixelFormat : static_cast<FourCharacterCode>(map.pixelSize);
}

/// Source pixels as the window system takes them from memory.
std::optional<platform::BITMAPINFO> describeForWindowSystem(const PixelMapDescriptor& map) {
  const FourCharacterCode format = formatOf(map);
  const int bits = bitsPerPixel(format), height = heightOf(map.bounds);
  // Windows bitmaps have no indexed depth of 2 bits, so such maps are left to drawing's own loops,
  // like indexed maps without colours.
  const bool known =
      map.isIndexed() ? (bits == 1 || bits == 4 || bits == 8) && !entriesOf(map.colorTable).empty()
                      : std::ranges::find(screenPixelLayouts, format, &ScreenPixelLayout::format) !=
                            std::end(screenPixelLayouts);
  const int rowBytes = bits == 24 ? map.rowBytes / 2 : map.rowBytes;
  const PixelRows rows = pixelRowsOf(map);
  // Rows of a Windows bitmap are padded to 4 bytes, so other lengths can't be described. The
  // memory must also hold all the rows, or the window system would read past its end.
  if (!known || rowBytes % 4 != 0 || rowBytes == 0 || map.base == nullptr ||
      rows.end() - rows.begin() < std::ptrdiff_t{rowBytes} * height)
    return std::nullopt;
  // The description has no field for the row's length, so the width is worked out from it: an
  // 8-bit map 100 pixels wide with rows of 128 bytes is described as 128 wide.
  return bitmapInfoFor(format, rowBytes * 8 / bits, height, map.colorTable);
}

/// Drawing's own loops and the window system give the same pixels when no format changes; scaled
/// copies are the window system's anyway.
bool isWindowSystemsCopy(const TransferRequest& request, const PixelMapDescriptor& from,
                         const PixelMapDescriptor& to) {
  const bool sameDepth = from.depthShift == to.depthShift;
  const bool sameFormat = formatOf(from) == formatOf(to) &&
                          (!to.isIndexed() || seedOf(from.colorTable) == seedOf(to.colorTable));
  const bool scaled = !sameSize(request.sourceRect, request.destinationRect);
  // A sourceCopy from 32 bits to 16 is taken when scaled but refused at the same size, where the
  // format would change. A ditherCopy between these depths is refused either way.
  const bool knownMode = request.mode == sourceCopy || (request.mode == ditherCopy && sameDepth) ||
                         (request.mode == notSourceCopy && !to.isIndexed());
  return knownMode && (scaled || sameFormat) && contains(from.bounds, request.sourceRect);
}

/// The rectangle that a copy may change, in the screen's coordinates; none when it isn't one.
std::optional<Rectangle> clipOf(const TransferRequest& request, const PixelMapDescriptor& to) {
  const DrawingPort& port = *currentPort();
  ScanRegion** const regions[] = {port.visibleRegion, port.clipRegion, request.regions[0]};
  Rectangle clip = intersection(request.destinationRect, to.bounds);
  for (ScanRegion** region : regions)
    if (region) clip = intersection(clip, (*region)->box);
  switch (classifyClip(regions, clip)) {
    case ClipKind::complex:
      // No value makes the caller give the copy up; the empty rectangle below makes it count as
      // done with nothing drawn.
      return std::nullopt;
    case ClipKind::nothing:
      return Rectangle{};
    default:
      // With bounds.left at -100, a clip that starts at 10 starts at the screen's column 110.
      return offset(clip, -to.bounds.left, -to.bounds.top);
  }
}

void copyClipped(const TransferRequest& request, const PixelMapDescriptor& from,
                 const PixelMapDescriptor& to, const Rectangle& clip,
                 const std::optional<platform::BITMAPINFO>& memory) {
  TargetContext screen;
  screen.aimAt(to);
  const platform::HRGN region =
      platform::CreateRectRgn(clip.left, clip.top, clip.right, clip.bottom);
  platform::OffsetRgn(region, -screen.origin.x, -screen.origin.y);
  platform::SelectClipRgn(screen, region);
  // SelectClipRgn works with a copy, so the region can go at once.
  platform::DeleteObject(region);
  // Shifting the bounds by the origin makes the area count from the window's corner: left 10,
  // bounds from -100 and a window at 100 give 10 - (-100 + 100) = 10.
  const Area target(request.destinationRect, offset(to.bounds, screen.origin.x, screen.origin.y));
  const Area source(request.sourceRect, from.bounds);
  const std::uint32_t operation =
      request.mode == notSourceCopy ? platform::NOTSRCCOPY : platform::SRCCOPY;
  // A context's default mode merges the rows and columns it drops into their neighbours, which
  // darkens a shrunken picture; this one just leaves them out.
  if (target.width < source.width || target.height < source.height)
    platform::SetStretchBltMode(screen, platform::COLORONCOLOR);
  if (memory) {
    platform::StretchDIBits(screen, target.x, target.y, target.width, target.height, source.x,
                            source.y, source.width, source.height, from.base, &*memory,
                            platform::DIB_RGB_COLORS, operation);
  } else {
    // The source counts from the screen's corner, so it is read through the desktop's context and
    // not the window's.
    const ScreenContext whole;
    platform::StretchBlt(screen, target.x, target.y, target.width, target.height, whole, source.x,
                         source.y, source.width, source.height, operation);
  }
  // GDI may hold calls back in a batch; the copy has to be finished before the caller changes the
  // source's memory.
  platform::GdiFlush();
}

}  // namespace

void readWindowWords(const PixelMapDescriptor& map, int row, int word, std::size_t count,
                     std::uint32_t* words) {
  const ScreenRow& pixels = rowOf(map);
  pixels.load(row, word, count);
  pixels.words.read(0, word, count, words);
}

// Whole words are replaced, so nothing is loaded first; show copies only these columns, whatever
// else the bitmap holds.
void writeWindowWords(const PixelMapDescriptor& map, int row, int word, std::size_t count,
                      const std::uint32_t* words) {
  const ScreenRow& pixels = rowOf(map);
  pixels.words.write(0, word, count, words);
  pixels.show(row, word, count);
}

void fillWindowWords(const PixelMapDescriptor& map, int row, int word, std::size_t count,
                     std::uint32_t value) {
  const ScreenRow& pixels = rowOf(map);
  pixels.words.fill(0, word, count, value);
  pixels.show(row, word, count);
}

void fillWindowRectangle(const PixelMapDescriptor& map, const Rectangle& rect, std::uint32_t word) {
  const ScreenRow& pixels = rowOf(map);
  const WordGrid grid = map.grid();
  // Whole words are filled even where a side of the rectangle cuts through one; repeat then copies
  // only the pixels between the sides, stretching the single row over the full height.
  const int first = grid.wordOf(rect.left);
  pixels.words.fill(0, first, static_cast<std::size_t>(grid.wordsEnd(rect.right) - first), word);
  pixels.repeat({rect, map.bounds});
}

// The result depends on what the screen shows now, so the piece has to be loaded before it is
// changed.
void invertWindowWords(const PixelMapDescriptor& map, int row, int word, std::size_t count,
                       std::uint32_t bits) {
  const ScreenRow& pixels = rowOf(map);
  pixels.load(row, word, count);
  pixels.words.invert(0, word, count, bits);
  pixels.show(row, word, count);
}

void writeWindowWord(const PixelMapDescriptor& map, int row, int word, std::uint32_t value,
                     std::uint32_t mask) {
  const ScreenRow& pixels = rowOf(map);
  // The word may span several pixels. Those outside the mask go back to the screen with it, so
  // they must be its current ones.
  pixels.load(row, word, 1);
  pixels.words.write(0, word, value, mask);
  pixels.show(row, word, 1);
}

// Needs a current port. False leaves the copy to the caller with nothing drawn, as preparing and
// drawing come only after the last test.
bool transferThroughWindowSystem(const TransferRequest& request) {
  if (!isOnScreen(request.destination)) return false;
  GraphicsDevice** const screen = globals().mainDevice;
  const DrawingPort& port = *currentPort();
  const PixelMapDescriptor to = describePixels(request.destination, screen);
  if (!to.needsWindowSystem() || (*screen)->next || !drawsPlainly(port) ||
      !isPortBitmap(*resolvePortBitmap(request.destination), port))
    return false;
  const PixelMapDescriptor from = describePixels(request.source, screen);
  if (!isWindowSystemsCopy(request, from, to)) return false;
  std::optional<platform::BITMAPINFO> memory;
  // A source on the screen leaves memory empty, which tells copyClipped to read from the desktop
  // instead.
  if (!from.isScreen && !(memory = describeForWindowSystem(from))) return false;
  const std::optional<Rectangle> clip = clipOf(request, to);
  if (!clip) return false;
  prepareForWindowSystem(to);
  if (!isEmpty(*clip)) copyClipped(request, from, to, *clip, memory);
  return true;
}

// Gives back the bitmap and its contexts; the next access makes a new row.
void closeWindowPixels() { screenRow = nullptr; }

}  // namespace lumenfold
