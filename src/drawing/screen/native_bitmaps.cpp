/*
 * Keeps offscreen pixels in GDI bitmaps where it can, so that the window system can copy them, and
 * in plain memory otherwise. A NativeBitmap pairs a memory context with the bitmap selected into
 * it; make creates one, adopt takes a client's and release undoes either. attachOffscreenPixels
 * picks the source of the pixels, and detachOffscreenPixels works out from the bitmap and the
 * access flags how to give them back. A shared count of bitmap bytes limits how much goes into
 * bitmaps. Further functions describe a client's bitmap and hand out the native objects behind a
 * port.
 */
#include "drawing/screen/native_bitmaps.h"

#include <lumenfold/platform/gdi.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <utility>

#include "drawing/colors/colors.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/pixel_formats.h"
#include "drawing/ports/pixel_maps.h"
#include "drawing/ports/ports.h"
#include "drawing/screen/display.h"
#include "drawing/screen/screen_access.h"
#include "frame/memory.h"
#include "frame/operations.h"

namespace lumenfold {

/// Of all bitmaps that are in a context here.
static std::atomic<std::int64_t> bytesOfBitmaps = 0;

// The product is made in 64 bits. A bitmap 100 pixels wide and 50 high with 32 bits a pixel has
// rows of 400 bytes and counts 20000. If GetObjectA fails, the cleared record gives 0.
static std::int64_t sizeOf(platform::HBITMAP bitmap) {
  platform::BITMAP record{};
  platform::GetObjectA(bitmap, sizeof record, &record);
  return std::int64_t{record.bmWidthBytes} * std::abs(record.bmHeight);
}

// ---- A bitmap in its context -------------------------------------------------------------------

void NativeBitmap::openContext() {
  // Keeps a context that is already there, so make may follow an earlier openContext.
  if (!context_) context_ = platform::CreateCompatibleDC(nullptr);
}

// Each select must be matched by one release, which takes the same size off the count again. The
// context's former bitmap is remembered, because ours can't be deleted while it is selected.
void NativeBitmap::select(platform::HBITMAP bitmap) {
  bitmap_ = bitmap;
  bytesOfBitmaps += sizeOf(bitmap);
  previous_ = platform::SelectObject(context_, bitmap);
}

std::uint8_t* NativeBitmap::make(FourCharacterCode format, int width, int height,
                                 ColorLookupTable** colors) {
  openContext();
  const platform::BITMAPINFO info = bitmapInfoFor(format, width, height, colors);
  void* pixels = nullptr;
  // Without a file mapping the system allocates the pixels itself, and they live as long as the
  // bitmap does.
  const platform::HBITMAP made =
      platform::CreateDIBSection(context_, &info, platform::DIB_RGB_COLORS, &pixels, nullptr, 0);
  // On failure nothing is selected or counted, but the context stays, and the caller can turn to
  // plain memory.
  if (pixels) select(made);
  return static_cast<std::uint8_t*>(pixels);
}

std::uint8_t* NativeBitmap::adopt(platform::HBITMAP bitmap, platform::HDC context) {
  platform::BITMAP record{};
  platform::GetObjectA(bitmap, sizeof record, &record);
  // Only a DIB section has pixels at an address. Another bitmap is refused before anything is
  // taken over, and so remains the client's.
  if (!record.bmBits) return nullptr;
  // From here on the context and the bitmap belong to this object, and release deletes both. No
  // context may be open yet, as this one takes its place.
  context_ = context;
  select(bitmap);
  return static_cast<std::uint8_t*>(record.bmBits);
}

void NativeBitmap::setColors(FourCharacterCode format, ColorLookupTable** colors) {
  const int bits = bitsPerPixel(format);
  if (!bitmap_ || bits > 8) return;
  // The size 1 x 1 is a filler: just the colours of the description are used.
  const platform::BITMAPINFO info = bitmapInfoFor(format, 1, 1, colors);
  // A format of 4 bits gets 1 << 4 = 16 colours.
  platform::SetDIBColorTable(context_, 0, 1u << bits, info.bmiColors);
}

// Goes backwards through what select did: the former bitmap returns to the context, the size is
// taken while the bitmap can still be asked, then the bitmap goes, and the context last. Both
// handles end as null, so a second call does nothing.
void NativeBitmap::release() {
  if (bitmap_) {
    platform::SelectObject(context_, previous_);
    bytesOfBitmaps -= sizeOf(bitmap_);
    platform::DeleteObject(std::exchange(bitmap_, nullptr));
  }
  if (context_) platform::DeleteDC(std::exchange(context_, nullptr));
}

// ---- Describing bitmaps ------------------------------------------------------------------------

platform::BITMAPINFO bitmapInfoFor(FourCharacterCode format, int width, int height,
                                   ColorLookupTable** colors) {
  platform::BITMAPINFO info;
  const int bits = bitsPerPixel(format);
  info.bmiHeader.biWidth = width;
  // A negative height tells GDI that the first row in memory is the top one, as in a pixel map.
  info.bmiHeader.biHeight = -height;
  info.bmiHeader.biBitCount = static_cast<std::uint16_t>(bits);
  if (bits >= 16) {
    // GDI's plain 24-bit layout is already blue, green, red, so it needs no masks.
    if (format == pixelFormat::bgr24) return info;
    const auto* layout = std::ranges::find(screenPixelLayouts, format, &ScreenPixelLayout::format);
    // Other direct formats name the place of each component by a mask, since 16 bits may be split
    // 5-5-5 or 5-6-5.
    info.bmiHeader.biCompression = platform::BI_BITFIELDS;
    if (layout == std::end(screenPixelLayouts)) return info;
    info.bmiMasks[0] = layout->redMask;
    info.bmiMasks[1] = layout->greenMask;
    info.bmiMasks[2] = layout->blueMask;
    return info;
  }
  const std::span<const ColorEntry> entries = entriesOf(colors);
  // Without a colour table index 0 is at least white.
  if (entries.empty()) info.bmiColors[0] = {0xFF, 0xFF, 0xFF, 0};
  // Components have 16 bits here and 8 in GDI; the high byte is kept, so 0x8000 becomes 0x80.
  const auto highByte = [](std::uint16_t c) { return static_cast<std::uint8_t>(c >> 8); };
  // Stops at what the pixels can name: a table of 256 entries gives a 4-bit bitmap its first 16.
  for (std::size_t i = 0; i < std::min(entries.size(), std::size_t{1} << bits); ++i) {
    const RGBTriple& c = entries[i].color;
    info.bmiColors[i] = {highByte(c.blue), highByte(c.green), highByte(c.red), 0};
  }
  return info;
}

/// The colours of a DIB section, which is in the context for as long as they are read.
static ColorLookupTable** readColors(platform::HBITMAP bitmap, platform::HDC context, int bits) {
  // Room for the deepest indexed format, 8 bits; the caller doesn't ask for deeper ones.
  platform::RGBQUAD colors[256];
  // GDI reads the colours through a context, so the bitmap is selected for this one call and the
  // former one put back at once.
  const platform::HGDIOBJ previous = platform::SelectObject(context, bitmap);
  const std::uint32_t count = platform::GetDIBColorTable(context, 0, 1u << bits, colors);
  platform::SelectObject(context, previous);
  ColorLookupTable** table = newColorTable(1 << bits);
  if (!table) return nullptr;
  (*table)->seed = newColorSeed();  // a low one would name a standard table
  // GDI may return fewer colours than were asked for; the entries after them stay as newColorTable
  // made them.
  for (std::uint32_t i = 0; i < count; ++i)
    (*table)->entries[i].color =
        colorOfBytes(colors[i].rgbRed, colors[i].rgbGreen, colors[i].rgbBlue);
  return table;
}

NativeBitmapInfo describeNativeBitmap(void* bitmap, void* context) {
  platform::DIBSECTION section{};
  // The number of bytes filled in tells the kinds apart: a whole DIBSECTION for a DIB section,
  // just the BITMAP part for a device-dependent bitmap, and 0 for something that is no bitmap.
  const std::int32_t known = platform::GetObjectA(bitmap, sizeof section, &section);
  const platform::BITMAP& record = section.dsBm;
  if (known < static_cast<std::int32_t>(sizeof record)) return {};
  const std::int32_t width = record.bmWidth, height = std::abs(record.bmHeight);
  constexpr std::int32_t largest = 0x7FFF;
  // The bounds have 16-bit coordinates, so a larger bitmap is turned away before the casts below
  // could cut its size short.
  if (width > largest || height > largest) return {};
  NativeBitmapInfo info{
      .rowBytes = record.bmWidthBytes,
      .bounds = {0, 0, static_cast<std::int16_t>(height), static_cast<std::int16_t>(width)}};
  if (known < static_cast<std::int32_t>(sizeof section)) {
    // Such a bitmap has no masks to look at, so its depth alone must decide the format.
    info.format = usualFormat(record.bmBitsPixel);
    return info;
  }
  const auto& [red, green, blue] = section.dsBitfields;
  const ScreenPixelLayout* layout = findScreenLayout(record.bmBitsPixel, red, green, blue);
  // With an unknown layout the size and the row length are still answered, but no format is set.
  if (!layout) return info;
  info.format = layout->format;
  // Formats up to 8 bits need their table as well. It is a new one, made for this answer.
  if (layout->depth <= 8)
    info.colors = readColors(static_cast<platform::HBITMAP>(bitmap),
                             static_cast<platform::HDC>(context), layout->depth);
  return info;
}

// ---- Offscreen pixels --------------------------------------------------------------------------

/// Formats that the window system copies quickly.
static bool isNativeFormat(FourCharacterCode format) {
  constexpr FourCharacterCode native[] = {
      1, 4, 8, pixelFormat::bgra, pixelFormat::little555, pixelFormat::little565};
  return std::ranges::find(native, format) != std::end(native);
}

/// The memory manager doesn't count bitmaps: when they hold much, pixels come from that.
static void* makePixels(NativeBitmap& bitmap, const OffscreenPixelSource& source) {
  constexpr std::int64_t mostBytesOfBitmaps = 256 << 20;
  const int bits = bitsPerPixel(source.format);
  // A DIB section lays out its own rows, so a source that asks for another row length has to get
  // plain memory.
  const bool usualRows = source.rowBytes == wordRowBytes(source.width, bits);
  // The limit is 268435456 bytes. Pixels of 1024 x 768 at 32 bits take 3145728, so 85 such bitmaps
  // fit and the 86th goes to plain memory.
  const bool fits =
      bytesOfBitmaps + std::int64_t{source.rowBytes} * source.height <= mostBytesOfBitmaps;
  // Opened even if the pixels end up in plain memory, so that getPortMemoryDC has a context to
  // answer with.
  bitmap.openContext();
  // The user's preference matters just for formats that aren't native. If make fails, the plain
  // memory below is used.
  if (usualRows && fits && (isNativeFormat(source.format) || !prefersPlainOffscreenPixels()))
    if (void* pixels = bitmap.make(source.format, source.width, source.height, source.colors))
      return pixels;
  return AllocateClearedPointer(source.rowBytes * source.height);
}

ErrorCode attachOffscreenPixels(GraphicsDevice** device, const OffscreenPixelSource& source) {
  // The two would name different places for the same pixels.
  if (source.nativeBitmap && source.pixels) return parameterError;
  ScreenAccessRecord& access = **(*device)->access;
  // Marks memory that detachOffscreenPixels must leave alone. An adopted bitmap isn't marked, as
  // it has become ours to delete.
  access.flags = source.pixels ? accessFlag::clientOwned : 0;
  void* pixels = source.pixels;
  if (source.nativeBitmap) {
    pixels = access.bitmap.adopt(static_cast<platform::HBITMAP>(source.nativeBitmap),
                                 static_cast<platform::HDC>(source.nativeContext));
  } else if (pixels) {
    access.bitmap.openContext();
  } else {
    pixels = makePixels(access.bitmap, source);
  }
  // The map is written after this, so a failure leaves its base and storage as they were.
  if (!pixels) return memoryFullError;
  mapOf(device).base = static_cast<std::uint8_t*>(pixels);
  mapOf(device).storage = reachableStorage;
  return noError;
}

void detachOffscreenPixels(GraphicsDevice** device) {
  ScreenAccessRecord& access = **(*device)->access;
  // Taken out of the map first, so a second call finds null and frees nothing.
  std::uint8_t* const base = std::exchange(mapOf(device).base, nullptr);
  // Has to be worked out before release, which clears the bitmap: afterwards a DIB section's
  // pixels would look like plain memory and be freed a second time.
  const bool plain = !access.bitmap.bitmap() && !(access.flags & accessFlag::clientOwned);
  access.bitmap.release();
  if (base && plain) DisposePointerBlock(base);
}

// ---- The native objects behind a port ----------------------------------------------------------

namespace {

// Goes from the port to its pixel map, on to the link and the device, and ends with null where a
// step is lacking: no port, a plain bitmap, or a map without a device.
ScreenAccessRecord* accessOf(const DrawingPort* port) {
  if (!port) return nullptr;
  const BitmapRecord& pixels = *pixelsOf(*port);
  if (!isPixelMap(pixels)) return nullptr;
  PixelMapLink** link = static_cast<const PixelMap&>(pixels).link;
  return link && (*link)->device ? *(*(*link)->device)->access : nullptr;
}

/// Whoever asks may copy from it, and then wants the colours that the pixels have now.
void* getPortMemoryDC(DrawingPort* given) {
  const DrawingPort* port = meantPort(given);
  ScreenAccessRecord* access = accessOf(port);
  if (!access) return nullptr;
  const auto& map = static_cast<const PixelMap&>(*pixelsOf(*port));
  // GDI has its own copy of the colours, which doesn't follow changes to the map's table, so it is
  // written anew each time the context is asked for. Above 8 bits, or without a bitmap, setColors
  // does nothing.
  access->bitmap.setColors(map.format, map.colorTable);
  return access->bitmap.context();
}

// The bitmap stays the device's, so the caller must not delete it. Null also when the pixels lie
// in plain or client memory.
void* getPortDIBSection(DrawingPort* port) {
  const ScreenAccessRecord* access = accessOf(meantPort(port));
  return access ? access->bitmap.bitmap() : nullptr;
}

// Answers the table kept in the access record, which is another field than the map's own
// colorTable.
ColorLookupTable** getPortRealisedColorTable(DrawingPort* port) {
  const ScreenAccessRecord* access = accessOf(meantPort(port));
  return access ? access->realisedColors : nullptr;
}

constexpr Implementation operations[] = {
    implements<GetPortMemoryDC, getPortMemoryDC>(),
    implements<GetPortDIBSection, getPortDIBSection>(),
    implements<GetPortRealisedColorTable, getPortRealisedColorTable>(),
};
const OperationList nativeBitmapOperations{operations};

}  // namespace
}  // namespace lumenfold
