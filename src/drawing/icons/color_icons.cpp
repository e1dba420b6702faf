// Single icons: one-bit ones of 32 x 32, and colour icons of any size.

#include <lumenfold/resources.h>
#include <lumenfold/transfers.h>

#include "drawing/colors/colors.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/geometry/stored_rectangles.h"
#include "drawing/geometry/work_region.h"
#include "drawing/icons/icons.h"
#include "drawing/ports/pixel_maps.h"
#include "drawing/ports/ports.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "storage/byte_order.h"
#include "storage/resources/resource_converters.h"

namespace lumenfold {
namespace {

// Loads, draws and disposes of colour icons, and loads and draws one-bit icons. For a colour icon,
// getColorIcon hands a big-endian copy of the resource to readColorIcon, which builds one record
// with the bits of mask and image at its end and the pixels in a handle of their own. Drawing
// opens the icon first, which locks both handles and fills in addresses; then it is either copied
// through its mask or, with an alignment or transform, placed and passed to drawIcon. The record
// owns its colour table and pixels, so these go before it.
void disposeColorIcon(ColorIconRecord** icon) {
  if (!icon) return;
  DisposeColorTable((*icon)->map.colorTable);
  if ((*icon)->pixels) DestroyHandle((*icon)->pixels);
  DestroyHandle(asHandle(icon));
}

// ---- 'cicn' resources --------------------------------------------------------------------------
//
//   0  the pixel map, 50 bytes
//  50  the mask:  u32 0, u16 row bytes, bounds
//  64  the image of one bit: the same
//  78  u32 0
//  82  the rows of the mask, then those of the image, as many as the pixel map has
//      the colour table, then the pixel map's rows

BitmapRecord readBitmap(BigEndianReader& in) {
  BitmapRecord bitmap{};
  in.skip(4);
  bitmap.rowBytes = in.u16();
  bitmap.bounds = readRectangle(in);
  return bitmap;
}

ColorIconRecord** getColorIcon(std::int16_t id) {
  const Handle resource = LoadResourceById("cicn"_4cc, id);
  if (!resource || !*resource) {
    setDrawingError(LastResourceError());
    return nullptr;
  }
  // The conversion below rewrites the bytes in place, so it works on a copy and the loaded
  // resource stays as it is for its other users.
  const Handle stored = newHandleCopy(resource);
  if (!stored) {
    setDrawingError(memoryFullError);
    return nullptr;
  }
  convertResource("cicn"_4cc, stored, ResourceDirection::toStored);
  // The reader gets a span into this block and allocates memory while using it; an unlocked block
  // could move meanwhile. The finished icon keeps nothing of the block, so it can go right
  // afterwards.
  LockHandle(stored);
  ColorIconRecord** icon = readColorIcon(bytesOf(stored));
  DestroyHandle(stored);
  return icon;
}

// ---- Drawing -----------------------------------------------------------------------------------

/// Whether an image has pixels and they lie within so many rows.
bool isWhole(const BitmapRecord& image, int depth, int rows) {
  // The width is compared in bits: 20 pixels of 4 bits need 80, so 10 row bytes are enough and 9
  // are not.
  return !isEmpty(image.bounds) && heightOf(image.bounds) <= rows &&
         std::int64_t{widthOf(image.bounds)} * depth <= 8 * image.bytesPerRow();
}

/// An icon's images with their addresses, while it lives.
class OpenColorIcon {
 public:
  explicit OpenColorIcon(ColorIconRecord** icon)
      : lockedIcon_(asHandle(icon)), lockedPixels_((*icon)->pixels), icon_(**icon) {
    // The addresses go into the record itself and hold only while both handles are locked, so each
    // opening sets them anew.
    icon_.map.base = static_cast<std::uint8_t*>(*icon_.pixels);
    icon_.mask.base = icon_.bits;
    // The mask takes as many rows as the pixel map has, whatever its own bounds say: with 4 row
    // bytes and 32 rows, the image starts at byte 128.
    icon_.image.base = icon_.bits + icon_.mask.rowBytes * rows();
  }

  const BitmapRecord* mask() const {
    return isWhole(icon_.mask, 1, rows()) ? &icon_.mask : nullptr;
  }
  const BitmapRecord* image() const {
    return isWhole(icon_.image, 1, rows()) ? &icon_.image : nullptr;
  }
  const PixelMap* map() const {
    // Bit n stands for depth n. Depths above 16 are sorted out before the shift, which must stay
    // below the 32 bits of the word.
    constexpr std::uint32_t drawnSizes = 1 << 1 | 1 << 2 | 1 << 4 | 1 << 8 | 1 << 16;
    const int depth = icon_.map.pixelSize;
    const bool drawn = depth == 32 || (depth <= 16 && drawnSizes >> depth & 1);
    return drawn && isWhole(icon_.map, depth, rows()) ? &icon_.map : nullptr;
  }

 private:
  // Upside-down bounds count as no rows, just as in readColorIcon, so the offset of the image
  // agrees with the bits that were stored.
  int rows() const { return std::max(heightOf(icon_.map.bounds), 0); }

  // Members are initialised in this order, so both handles are locked before the reference into
  // the record is taken, and stay so until after its last use.
  LockedHandle lockedIcon_, lockedPixels_;
  ColorIconRecord& icon_;
};

int depthOf(const DrawingPort& port) { return port.isColor() ? (*port.color.map)->pixelSize : 1; }

/// Pictures don't get copies through a mask, but they do get those through a region.
void recordColorIcon(const BitmapRecord& source, const BitmapRecord& mask, Rectangle rect) {
  const WorkRegion covered;
  if (placeIcon(mask, 0, Coverage::drawn, rect, covered))
    DefaultBitsProc(&source, &source.bounds, &rect, sourceCopy, covered);
}

void drawColorIcon(const Rectangle* rect, ColorIconRecord** icon) {
  DrawingPort* port = currentPort();
  if (!icon || !port || isEmpty(*rect)) return;
  const OpenColorIcon open(icon);
  const BitmapRecord* source = open.map();
  // The one-bit image is preferred on ports of up to 2 bits, and steps in elsewhere when the pixel
  // map can't be drawn.
  if (open.image() && (!source || depthOf(*port) <= 2)) source = open.image();
  const BitmapRecord* mask = open.mask();
  if (!source || !mask) return;
  const BlackOnWhiteScope blackOnWhite(*port);
  if (port->pictureRecording) return recordColorIcon(*source, *mask, *rect);
  CopyDeepMaskedBits(source, mask, &port->bitmap, &source->bounds, &mask->bounds, rect, sourceCopy,
                     nullptr);
}

/// Its colours changed to suit the look; nothing for an image without a table.
std::optional<ColorImage> colorImage(const PixelMap* map, const IconLook& look,
                                     ColorLookupTable**& table) {
  if (!map) return std::nullopt;
  ColorImage image{*map, {}};
  // Only indexed pixels have a table to change; deeper maps pass with the colours they have.
  if (map->pixelSize <= 8) {
    // The table is the caller's variable: the first device that needs it has it made, and the
    // others share it.
    if (!table) table = lookOfColors(map->colorTable, map->pixelSize, look);
    if (!table) return std::nullopt;
    image.map.colorTable = table;
  }
  return image;
}

ErrorCode plotColorIcon(const Rectangle* rect, std::int16_t alignment, std::int16_t transform,
                        ColorIconRecord** icon) {
  if (!icon || !currentPort()) return parameterError;
  // The plain way opens the icon itself and also takes care of pictures being recorded.
  if (alignment == 0 && transform == 0) {
    drawColorIcon(rect, icon);
    return noError;
  }
  const OpenColorIcon open(icon);
  const WorkRegion covered;
  Rectangle destination = *rect;
  if (!open.mask() || isEmpty(destination) ||
      !placeIcon(*open.mask(), alignment, Coverage::mapped, destination, covered))
    return noError;
  const IconLook look(transform);
  ColorLookupTable** table = nullptr;
  drawIcon(
      {.image = open.image() ? *open.image() : BitmapRecord{},
       .mask = *open.mask(),
       .destination = destination,
       .covered = covered,
       .changesPixels = false,
       .colorImage = [&](int, GraphicsDevice**) { return colorImage(open.map(), look, table); }},
      look);
  // The images given to drawIcon refer to this table, so it goes only after all devices are done.
  DisposeColorTable(table);
  return noError;
}

// ---- One-bit icons -----------------------------------------------------------------------------

Handle getMonochromeIcon(std::int16_t id) { return LoadResourceById("ICON"_4cc, id); }

void drawMonochromeIcon(const Rectangle* rect, Handle icon) {
  constexpr Rectangle bounds{0, 0, 32, 32};
  constexpr std::uint16_t rowBytes = 4;
  // 32 rows of 4 bytes make 128; a shorter or missing block draws nothing.
  if (bytesOfMember(icon).size() < rowBytes * std::size_t{32}) return;
  const LockedHandle locked(icon);
  const BitmapRecord bitmap{static_cast<std::uint8_t*>(*icon), rowBytes, bounds};
  DefaultBitsProc(&bitmap, &bounds, rect, sourceCopy, nullptr);
}

constexpr Implementation operations[] = {
    implements<GetColorIcon, clearing<getColorIcon>>(),
    implements<DrawColorIcon, clearing<drawColorIcon>>(),
    implements<DisposeColorIcon, clearing<disposeColorIcon>>(),
    implements<PlotColorIconTransformed, plotColorIcon>(),
    implements<GetMonochromeIcon, getMonochromeIcon>(),
    implements<DrawMonochromeIcon, drawMonochromeIcon>(),
};
const OperationList colorIconOperations{operations};

}  // namespace

// The parts must be taken in the order of the resource, since the place of each follows from the
// sizes of those before. Gives null, with the drawing error set, when the data runs short or
// memory does; otherwise the caller owns the icon.
ColorIconRecord** readColorIcon(std::span<const std::uint8_t> resource) {
  BigEndianReader in(resource);
  const PixelMap map = readPixelMap(in).map;
  const BitmapRecord mask = readBitmap(in), image = readBitmap(in);
  in.skip(4);
  // A negative height has to become 0 before it is made unsigned, or it would turn into a huge
  // count.
  const auto height = static_cast<std::uint64_t>(std::max(heightOf(map.bounds), 0));
  const std::span<const std::uint8_t> bits =
      in.take((std::uint64_t{mask.rowBytes} + image.rowBytes) * height);
  // Higher row bytes would tell other kinds of records.
  const bool named = !((mask.rowBytes | image.rowBytes) & colorPortVersion) &&
                     (map.rowBytes & colorPortVersion) != colorPortVersion;
  ColorLookupTable** colors = named && !in.failed() ? readColorTable(in) : nullptr;
  const std::span<const std::uint8_t> pixels = in.take(map.bytesPerRow() * height);
  if (!colors || in.failed()) {
    DisposeColorTable(colors);
    setDrawingError(parameterError);
    return nullptr;
  }
  ColorIconRecord** icon = newClearedRecord<ColorIconRecord>(
      static_cast<std::int32_t>(sizeof(ColorIconRecord) + bits.size()));
  Handle data = nullptr;
  if (icon) NewHandleFromBytes(pixels.data(), &data, static_cast<std::int32_t>(pixels.size()));
  // The pixels are asked for only once there is a record, so missing data stands for either
  // failure, and one branch gives back what was got.
  if (!data) {
    DisposeColorTable(colors);
    destroyRecord(icon);
    setDrawingError(memoryFullError);
    return nullptr;
  }
  // Nothing from here on can fail: the colour table and the pixels now belong to the record.
  ColorIconRecord& record = **icon;
  record.map = map;
  // The flag tells a pixel map from a bitmap, which matters when drawColorIcon passes the map on
  // as a plain bitmap record.
  record.map.rowBytes |= pixelMapFlag;
  record.map.storage = plainStorage;
  setPixelLayout(record.map, 0, map.pixelSize);
  record.map.colorTable = colors;
  record.mask = mask;
  record.image = image;
  record.pixels = data;
  std::ranges::copy(bits, record.bits);
  return icon;
}

}  // namespace lumenfold
