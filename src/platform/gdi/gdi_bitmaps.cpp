/*
 * Makes the bitmaps that drawing reads and writes, and gives access to their colour tables. A
 * header is checked and turned into a pixel layout; then a BitmapObject either gets zeroed memory
 * of its own or is laid over the caller's bits. Rows stored bottom-up are described by a negative
 * row step, so that rows count from the top in both cases. The colours come from the header at
 * first, and can be changed later through the context that a section is selected into.
 */
#include <algorithm>
#include <cstdlib>
#include <new>

#include "platform/gdi/screen.h"

namespace lumenfold::platform {

// The caller must have checked the sizes, as nothing here guards the product. A failed allocation
// throws.
BitmapObject::BitmapObject(int width, int height, const PixelLayout& layout, bool bottomUp) {
  const std::int64_t rowBytes = paddedRowBytes(width, layout.bits);
  const auto size = static_cast<std::size_t>(rowBytes * height);
  memory.reset(new std::uint8_t[size]());
  describe(width, height, layout, bottomUp, memory.get());
}

// Doesn't own the bits: borrowed ones must last as long as the object is used. The raster points
// at the object's own colours, so the object must stay in its place.
void BitmapObject::describe(int width, int height, const PixelLayout& layout, bool bottomUp,
                            std::uint8_t* bits) {
  const auto rowBytes = static_cast<std::ptrdiff_t>(paddedRowBytes(width, layout.bits));
  raster = {bits, rowBytes, width, height, layout, &colors};
  // The top row lies last in memory: with 3 rows of 8 bytes it starts at byte 16, and each lower
  // row 8 bytes earlier.
  if (bottomUp) {
    raster.top = bits + rowBytes * (height - 1);
    raster.rowBytes = -rowBytes;
  }
  if (layout.bits <= 8) colors.resize(1 << layout.bits);
  header.biWidth = width;
  header.biHeight = height;
  header.biBitCount = static_cast<std::uint16_t>(layout.bits);
  header.biSizeImage = static_cast<std::uint32_t>(rowBytes * height);
}

/// The layout that a header asks for; no bits when it is none that can be drawn.
static PixelLayout layoutOf(const BITMAPINFO& info) {
  const BITMAPINFOHEADER& header = info.bmiHeader;
  const int bits = header.biBitCount;
  const bool known = bits == 1 || bits == 4 || bits == 8 || bits == 16 || bits == 24 || bits == 32;
  const bool masked = header.biCompression == BI_BITFIELDS;
  if (!known || (!masked && header.biCompression != BI_RGB) || (masked && bits < 16)) return {};
  if (!masked) return usualLayout(bits, false);
  const PixelLayout layout{bits, info.bmiMasks[0], info.bmiMasks[1], info.bmiMasks[2]};
  return layout.indexed() ? usualLayout(bits, false) : layout;
}

static std::uint32_t colorOf(const RGBQUAD& color) {
  // Red 0x12, green 0x34 and blue 0x56 make 0x123456; the reserved byte is dropped.
  return static_cast<std::uint32_t>(color.rgbRed) << 16 | color.rgbGreen << 8 | color.rgbBlue;
}

static void takeColors(const BITMAPINFO& info, ColorTable& colors) {
  // 0 stands for a full table, and a count beyond the table is cut: 300 at 8 bits reads 256
  // entries.
  const std::uint32_t used = info.bmiHeader.biClrUsed;
  const auto limit = static_cast<std::uint32_t>(colors.size());
  const std::uint32_t count = used == 0 ? limit : std::min(used, limit);
  for (std::uint32_t i = 0; i < count; ++i) colors.set(i, colorOf(info.bmiColors[i]));
}

static std::shared_ptr<BitmapObject> bitmapOf(const BITMAPINFO& info, void* bits) {
  const BITMAPINFOHEADER& header = info.bmiHeader;
  const PixelLayout layout = layoutOf(info);
  // Widened before abs, because the lowest 32-bit height has no positive counterpart.
  const std::int64_t width = header.biWidth, height = std::abs(std::int64_t{header.biHeight});
  constexpr std::int64_t largest = 0x7FFFFFFF;
  // Dividing keeps the test itself from overflowing, and a height of 0 is ruled out before. With
  // 1000 rows, a row may have at most 2147483 bytes.
  if (layout.bits == 0 || width <= 0 || height == 0 ||
      paddedRowBytes(width, layout.bits) > largest / height)
    return nullptr;
  const bool bottomUp = header.biHeight > 0;
  const int columns = static_cast<int>(width), rows = static_cast<int>(height);
  std::shared_ptr<BitmapObject> bitmap;
  if (bits) {
    bitmap = std::make_shared<BitmapObject>();
    bitmap->describe(columns, rows, layout, bottomUp, static_cast<std::uint8_t*>(bits));
  } else {
    bitmap = std::make_shared<BitmapObject>(columns, rows, layout, bottomUp);
  }
  bitmap->header.biCompression = header.biCompression;
  // Only now, since describe has given the table its size and takeColors fills no more than that.
  if (layout.indexed()) takeColors(info, bitmap->colors);
  return bitmap;
}

// Null bits give no bitmap here, whereas bitmapOf would allocate one. The const is cast away, so
// callers must use the result only as a source.
std::shared_ptr<BitmapObject> bitmapOver(const BITMAPINFO& info, const void* bits) {
  return bits ? bitmapOf(info, const_cast<void*>(bits)) : nullptr;
}

HBITMAP CreateDIBSection(HDC, const BITMAPINFO* info, std::uint32_t usage, void** bits,
                         void* section, std::uint32_t offset) {
  // Cleared first, so that a failure leaves the caller a null pointer.
  if (bits) *bits = nullptr;
  if (!info || usage != DIB_RGB_COLORS || section || offset) return nullptr;
  const auto lock = lockGdi();
  std::shared_ptr<BitmapObject> bitmap;
  try {
    bitmap = bitmapOf(*info, nullptr);
  } catch (const std::bad_alloc&) {
    // There is no such bitmap, then.
  }
  if (!bitmap) return nullptr;
  bitmap->isSection = true;
  // Read before the bitmap is moved away. The memory remains the section's own.
  void* memory = bitmap->memory.get();
  const auto handle = addObject<HBITMAP>(std::move(bitmap));
  if (handle && bits) *bits = memory;
  return handle;
}

HBITMAP CreateCompatibleBitmap(HDC, std::int32_t width, std::int32_t height) {
  if (width <= 0 || height <= 0 || width > 0x7FFF || height > 0x7FFF) return nullptr;
  const auto lock = lockGdi();
  const BitmapObject& shown = *screen().bitmap;
  // Takes the screen's layout and colours, whatever context is given.
  auto bitmap = std::make_shared<BitmapObject>(width, height, shown.raster.layout, false);
  bitmap->colors = shown.colors;
  return addObject<HBITMAP>(std::move(bitmap));
}

/// The DIB section selected into a context, when it has colours.
static BitmapObject* indexedSection(HDC context) {
  const auto* dc = find<ContextObject>(context);
  if (!dc || !dc->bitmap || !dc->bitmap->isSection) return nullptr;
  return dc->bitmap->raster.layout.indexed() ? dc->bitmap.get() : nullptr;
}

/// How many of the entries asked for exist.
static std::uint32_t available(std::uint32_t first, std::uint32_t count, int size) {
  const auto limit = static_cast<std::uint32_t>(size);
  // The start is compared first, as the subtraction would wrap for one beyond the end. Of 256
  // entries, 10 from 250 on come to 6.
  return first < limit ? std::min(count, limit - first) : 0;
}

std::uint32_t GetDIBColorTable(HDC context, std::uint32_t first, std::uint32_t count,
                               RGBQUAD* colors) {
  const auto lock = lockGdi();
  const BitmapObject* bitmap = indexedSection(context);
  if (!bitmap || !colors) return 0;
  const std::uint32_t given = available(first, count, bitmap->colors.size());
  for (std::uint32_t i = 0; i < given; ++i) {
    const std::uint32_t color = bitmap->colors[first + i];
    colors[i] = {static_cast<std::uint8_t>(color), static_cast<std::uint8_t>(color >> 8),
                 static_cast<std::uint8_t>(color >> 16), 0};
  }
  return given;
}

std::uint32_t SetDIBColorTable(HDC context, std::uint32_t first, std::uint32_t count,
                               const RGBQUAD* colors) {
  const auto lock = lockGdi();
  BitmapObject* bitmap = indexedSection(context);
  if (!bitmap || !colors) return 0;
  const std::uint32_t taken = available(first, count, bitmap->colors.size());
  // The pixels don't change: they are indexes, and now stand for the new colours.
  for (std::uint32_t i = 0; i < taken; ++i) bitmap->colors.set(first + i, colorOf(colors[i]));
  return taken;
}

}  // namespace lumenfold::platform
