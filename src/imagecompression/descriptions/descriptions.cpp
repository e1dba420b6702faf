// A description's colour table, and the way between descriptions and pixel maps.

#include "imagecompression/descriptions/descriptions.h"

#include <vector>

#include "drawing/colors/colors.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/ports/pixel_formats.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "frame/owned_handle.h"

namespace lumenfold {

// The stated size is held between the bare record and the real block: 5000 in a handle of 200
// bytes gives 200, and 20 gives 86. The handle must already have passed isImageDescription, or the
// clamp's limits would be the wrong way round.
std::int32_t lengthOf(ImageDescription** description) {
  const std::int32_t stated = (*description)->size;
  return std::clamp(stated, imageDescriptionSize, GetHandleLength(asHandle(description)));
}

std::optional<std::int32_t> extensionsStartOf(ImageDescription** description) {
  if ((*description)->colorTableId != colorTableFollowsId) return imageDescriptionSize;
  const std::int32_t room = lengthOf(description) - imageDescriptionSize;
  if (room < colorTableSize(1)) return std::nullopt;
  std::int16_t lastIndex;
  const std::uint8_t* table = bytesOf(asHandle(description)).data() + imageDescriptionSize;
  // The table begins at byte 86, which is no multiple of 4, so the field is copied out rather than
  // read through a pointer to the record.
  std::memcpy(&lastIndex, table + offsetof(ColorLookupTable, lastIndex), sizeof lastIndex);
  // The count comes from the data, so it has to fit the room there is. Last index 255 means 256
  // entries, 2056 bytes, and extensions from byte 2142.
  if (lastIndex < 0 || colorTableSize(lastIndex + 1) > room) return std::nullopt;
  return imageDescriptionSize + colorTableSize(lastIndex + 1);
}

// The error is dropped on purpose: a failure and direct colours both give null.
OwnedRecord<ColorLookupTable> colorsOf(ImageDescription** description) {
  ColorLookupTable** colors = nullptr;
  GetDescriptionColorTable(description, &colors);
  return OwnedRecord<ColorLookupTable>(colors);
}

namespace {

// ---- The colour table --------------------------------------------------------------------------

ErrorCode copyOwnColors(ImageDescription** description, ColorLookupTable*** out) {
  const auto end = extensionsStartOf(description);
  if (!end) return parameterError;
  // The table's address points into the description's block, which must not move while the copy is
  // allocated.
  const LockedHandle lock(asHandle(description));
  const std::uint8_t* table = bytesOf(asHandle(description)).data() + imageDescriptionSize;
  Handle copy = nullptr;
  if (const ErrorCode error = NewHandleFromBytes(table, &copy, *end - imageDescriptionSize))
    return error;
  *out = reinterpret_cast<ColorLookupTable**>(copy);
  (**out)->seed = newColorSeed();
  return noError;
}

// An id of 0 means the table inside the description, any other id is looked up, and at last the
// depth decides. Success with a null table is possible, for direct colours.
ErrorCode getDescriptionColorTable(ImageDescription** description, ColorLookupTable*** out) {
  if (out) *out = nullptr;
  if (!out || !isImageDescription(description)) return parameterError;
  const std::int16_t id = (*description)->colorTableId, depth = (*description)->depth;
  if (id == colorTableFollowsId) return copyOwnColors(description, out);
  if (id != noColorTableId && (*out = GetColorTableResource(id))) return noError;
  // An own id that isn't found is an error, since nothing else can stand in for it. A missing
  // standard id, or none at all, goes on to the depth.
  if (id >= static_cast<int>(firstOwnColorSeed)) return parameterError;
  if (depth >= 16 && depth <= 32) return noError;
  *out = GetColorTableResource(depth);
  return *out ? noError : parameterError;
}

/// Puts other bytes in the place of the first ones behind the record.
ErrorCode replaceBehindRecord(ImageDescription** description, std::int32_t oldLength,
                              std::span<const std::uint8_t> bytes) {
  const Handle handle = asHandle(description);
  // Whatever lies behind the replaced bytes moves along, so extensions survive a change of colour
  // table. The stated size then takes in the whole block.
  if (const ErrorCode error = spliceHandle(handle, imageDescriptionSize, oldLength, bytes))
    return error;
  (*description)->size = GetHandleLength(handle);
  return noError;
}

ErrorCode insertOwnColors(ImageDescription** description, ColorLookupTable** colors) {
  const auto count = static_cast<int>(entriesOf(colors).size());
  if (count == 0) return parameterError;
  const auto given = bytesOf(asHandle(colors)).first(colorTableSize(count));
  // Works on a copy, so the caller's table keeps its own seed and last index.
  std::vector<std::uint8_t> table(given.begin(), given.end());
  auto& head = *reinterpret_cast<ColorLookupTable*>(table.data());
  // The stored table has no seed of its own; copyOwnColors gives each copy a new one.
  head.seed = 0;
  head.lastIndex = static_cast<std::int16_t>(count - 1);
  // Inserted at byte 86, ahead of the extensions. The id is set only after success, so it never
  // promises a table that isn't there.
  if (const ErrorCode error = replaceBehindRecord(description, 0, table)) return error;
  (*description)->colorTableId = colorTableFollowsId;
  return noError;
}

ErrorCode setDescriptionColorTable(ImageDescription** description, ColorLookupTable** colors) {
  if (!isImageDescription(description)) return parameterError;
  const auto end = extensionsStartOf(description);
  // With a table that doesn't fit, nobody knows where the extensions begin, so nothing is changed.
  if (!end) return parameterError;
  if (const std::int32_t oldLength = *end - imageDescriptionSize; oldLength > 0)
    if (const ErrorCode error = replaceBehindRecord(description, oldLength, {})) return error;
  (*description)->colorTableId = noColorTableId;
  if (!colors) return noError;
  const std::uint32_t seed = colorSeedOf(colors);
  // Seed 8 is stored as id 8 alone, and seed 1000 puts the whole table into the description. Seed
  // 32 belongs to direct pixels and leaves no id.
  if (seed == 0 || seed >= firstOwnColorSeed) return insertOwnColors(description, colors);
  if (!isDirectColorSeed(seed)) (*description)->colorTableId = static_cast<std::int16_t>(seed);
  return noError;
}

// ---- Pixel maps --------------------------------------------------------------------------------

ErrorCode newDescriptionForPixMap(PixelMap** pixels, ImageDescription*** out) {
  if (!pixels || !out) return parameterError;
  *out = nullptr;
  OwnedRecord<ImageDescription> description(newClearedRecord<ImageDescription>());
  if (!description) return memoryFullError;
  const PixelMap& map = **pixels;
  // A four-character format such as yuvs becomes the codec type itself, with its depth taken from
  // the format. A map with a plain depth is described as raw data of its pixel size.
  const bool named = isLayoutCode(map.format);
  **description = {
      .size = imageDescriptionSize,
      .codecType = named ? map.format : rawCodecType,
      .spatialQuality = normalQuality,
      .width = static_cast<std::int16_t>(widthOf(map.bounds)),
      .height = static_cast<std::int16_t>(heightOf(map.bounds)),
      .horizontalResolution = map.horizontalResolution,
      .verticalResolution = map.verticalResolution,
      .dataSize = map.bytesPerRow() * heightOf(map.bounds),
      .depth = static_cast<std::int16_t>(named ? bitsPerPixel(map.format) : map.pixelSize),
      .colorTableId = noColorTableId};
  if (const ErrorCode error = setDescriptionColorTable(description.get(), map.colorTable))
    return error;
  *out = description.release();
  return noError;
}

// A codec type that is itself a pixel format gives the world's format, except for the three
// listed, which go by the depth like any other codec. Grey loses its offset in both cases: 40
// becomes 8.
FourCharacterCode worldFormatFor(const ImageDescription& description) {
  constexpr FourCharacterCode notColors[] = {"yuvs"_4cc, "yuvu"_4cc, "cmyk"_4cc};
  const FourCharacterCode type = description.codecType;
  const bool isFormat =
      bitsPerPixel(type) != 0 && std::ranges::find(notColors, type) == std::end(notColors);
  if (isFormat) return isGreyDepth(type) ? type - greyDepthOffset : type;
  return static_cast<FourCharacterCode>(bitsOfDepth(description.depth));
}

ErrorCode newOffscreenForDescription(DrawingPort** out, ImageDescription** description,
                                     std::uint32_t flags) {
  if (!out || !isImageDescription(description)) return parameterError;
  ColorLookupTable** found = nullptr;
  const ErrorCode colorError = getDescriptionColorTable(description, &found);
  const OwnedRecord<ColorLookupTable> colors(found);
  // A description without usable colours still gets a world, made with a null table. Other errors,
  // such as lack of memory, end the call.
  if (colorError != noError && colorError != parameterError) return colorError;
  const Rectangle bounds = imageRectOf(description);
  const ErrorCode error = NewOffscreenWithPixelFormat(out, worldFormatFor(**description), &bounds,
                                                      colors.get(), nullptr, flags);
  // At depth 32 the fourth component counts too, so the new map has to say so.
  if (error == noError && (*description)->depth == 32) (*(*out)->color.map)->componentCount = 4;
  return error;
}

constexpr Implementation operations[] = {
    implements<GetDescriptionColorTable, getDescriptionColorTable>(),
    implements<SetDescriptionColorTable, setDescriptionColorTable>(),
    implements<NewDescriptionForPixMap, newDescriptionForPixMap>(),
    implements<NewOffscreenForDescription, newOffscreenForDescription>(),
};
const OperationList descriptionOperations{operations};

}  // namespace
}  // namespace lumenfold
