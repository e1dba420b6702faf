// How a picture begins, big-endian; in a file, 512 bytes stand before it:
//
//    0  the low 16 bits of its size      16  -2: the header is an extended one
//    2  frame                            20  resolutions, 4 bytes each
//   10  version opcode, version          28  the rectangle in whose coordinates it draws
//   14  header opcode

#include "imagecompression/pictures/pictures.h"

#include <lumenfold/shapes.h>

#include "drawing/colors/colors.h"
#include "drawing/geometry/stored_rectangles.h"
#include "drawing/ports/pixel_maps.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "imagecompression/files.h"
#include "storage/byte_order.h"

namespace lumenfold {
namespace {

constexpr std::int16_t extendedHeader = -2;
using PictureHead = std::array<std::uint8_t, 40>;

PictureHeaderParams plainHeaderOf(const Rectangle& frame) {
  return {frame, screenResolution, screenResolution, extendedHeader, 0, 0};
}

// Only the frame is required. The plain header goes into out first and gives way only to an
// extended one that could be read to its end, so a picture with an older or shortened head still
// yields noError and a usable layout.
ErrorCode parseLayout(std::span<const std::uint8_t> picture, PictureLayout& out) {
  constexpr std::uint16_t firstExtendedVersion = 0x0201, headerOpcode = 0x0C00;
  BigEndianReader in(picture);
  in.skip(2);
  out.frame = readRectangle(in);
  if (in.failed()) return parameterError;
  out.header = plainHeaderOf(out.frame);
  in.skip(2);
  // Each test reads the next word, so their order is that of the bytes: the version at 12, the
  // header opcode at 14, the kind of header at 16. The first that fails ends the parse with the
  // plain header.
  if (in.u16() < firstExtendedVersion || in.u16() != headerOpcode || in.i16() != extendedHeader)
    return noError;
  in.skip(2);
  PictureHeaderParams header = out.header;
  header.horizontalResolution = in.i32();
  header.verticalResolution = in.i32();
  header.sourceRect = readRectangle(in);
  if (!in.failed()) out.header = header;
  return noError;
}

// Either result may be null, but not both. The header is built from the frame alone, so the
// resolutions and drawing rectangle of an extended header don't reach the caller.
ErrorCode readPictureFileHeader(FileReference file, Rectangle* frame, PictureHeaderParams* header) {
  if (!frame && !header) return parameterError;
  PictureLayout layout;
  if (const ErrorCode error = readPictureLayout(nullptr, file, layout)) return error;
  if (frame) *frame = layout.frame;
  if (header) *header = plainHeaderOf(layout.frame);
  return noError;
}

bool colorTableIsGrey(ColorLookupTable** table) {
  if (!table || !*table) return false;
  const std::uint32_t seed = (*table)->seed;
  constexpr std::uint32_t greySeeds[] = {1, pixelFormat::grey1, pixelFormat::grey2,
                                         pixelFormat::grey4, pixelFormat::grey8};
  // A known grey seed settles it without a look at the entries, and so does a table of at most one
  // entry. Any other table is grey only if red, green and blue are equal in each entry.
  if (std::ranges::count(greySeeds, seed) != 0 || (*table)->lastIndex < 1) return true;
  return std::ranges::all_of(entriesOf(table), [](const ColorEntry& entry) {
    return entry.color.red == entry.color.green && entry.color.green == entry.color.blue;
  });
}

ErrorCode newScratchOffscreen(DrawingPort** out, std::int16_t depth, const Rectangle* bounds,
                              ColorLookupTable** colors, GraphicsDevice** device,
                              std::uint32_t flags) {
  // For a grey depth this table replaces the caller's colors, unless it can't be had. It is owned
  // here and must outlive both attempts below, which use it.
  const OwnedRecord<ColorLookupTable> greys(isGreyDepth(depth) ? GetColorTableResource(depth)
                                                               : nullptr);
  if (greys) colors = greys.get();
  const auto bits =
      static_cast<FourCharacterCode>(depth == 0 || depth == 24 ? 32 : bitsOfDepth(depth));
  // The pixels are first asked for as purgeable; whatever goes wrong with that, a second attempt
  // without the flag decides the result.
  if (NewOffscreenWorld(out, bits, bounds, colors, device, flags | worldPixelsPurgeable) == noError)
    return noError;
  return NewOffscreenWorld(out, bits, bounds, colors, device, flags);
}

constexpr Implementation operations[] = {
    implements<ReadPictureFileHeader, readPictureFileHeader>(),
    implements<ColorTableIsGrey, colorTableIsGrey>(),
    implements<NewScratchOffscreen, newScratchOffscreen>(),
};
const OperationList pictureOperations{operations};

}  // namespace

PictureStart pictureStartOf(std::uint16_t size, const Rectangle& frame) {
  PictureStart start;
  BigEndianWriter out(start);
  out.u16(size);
  writeRectangle(out, frame);
  return start;
}

ErrorCode readPictureLayout(RecordedPicture** picture, FileReference file, PictureLayout& out) {
  if (picture) return parseLayout(bytesOf(asHandle(picture)), out);
  const FilePositionScope position(file);
  PictureHead head;
  const ErrorCode error = readFileAt(file, pictureFileHeaderSize, head);
  // The head is the 40 bytes behind the first 512, so a file of under 552 bytes is refused as a
  // bad parameter rather than with a file error.
  if (error != noError) return error == endOfFileError ? parameterError : error;
  return parseLayout(head, out);
}

OwnedWorld enterScratchWorld(std::int16_t depth, const Rectangle& bounds, ColorLookupTable** colors,
                             ErrorCode& error) {
  DrawingPort* world = nullptr;
  error = NewScratchOffscreen(&world, depth, &bounds, colors, nullptr, 0);
  if (error != noError) return nullptr;
  // NewScratchOffscreen prefers purgeable pixels, so they are pinned and locked before anything
  // draws into them. The world then stays current, which is why callers hold a CurrentPortScope
  // around this call.
  MakeOffscreenPixelsUnpurgeable(world->color.map);
  LockOffscreenPixels(world->color.map);
  SetCurrentPortAndDevice(world, nullptr);
  EraseRectangle(&bounds);
  return OwnedWorld(world);
}

}  // namespace lumenfold
