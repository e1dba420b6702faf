// An image is decoded band by band: to be compressed by another codec, or compared with pixels.

#include "drawing/geometry/mapping.h"
#include "drawing/ports/pixel_maps.h"
#include "drawing/ports/ports.h"
#include "frame/operations.h"
#include "imagecompression/compression/compression.h"
#include "imagecompression/manager.h"
#include "imagecompression/registry/codec_choice.h"
#include "imagecompression/stills/stills.h"

namespace lumenfold {
namespace {

// Borrows the description, data and codec, which must outlast each decodePart.
struct CodedImage {
  ImageDescription** description;
  const void* data;
  InstanceReference codec;
  std::uint32_t accuracy = normalQuality;
};

/// Into the current port.
ErrorCode decodePart(const CodedImage& image, const Rectangle& from, const Rectangle& to) {
  TransformMatrix matrix = identityMatrix;
  SetMatrixRectToRect(&matrix, &from, &to);
  return DrawImageThroughCodec(image.data, image.description, currentPort()->color.map, &from,
                               &matrix, ditherCopy, nullptr, nullptr, nullptr, image.accuracy,
                               image.codec, 0, nullptr, nullptr, nullptr);
}

// ---- Conversion --------------------------------------------------------------------------------

const CodedImage* imageBeingConverted = nullptr;

// The callback's arguments have no place for the image, so it comes from imageBeingConverted.
// Outside a conversion that is null and the call is refused.
ErrorCode convertSourceBand(const Rectangle* from, const Rectangle* to) {
  if (!imageBeingConverted || !from || !to) return parameterError;
  return decodePart(*imageBeingConverted, *from, *to);
}

// A codec type that is itself a pixel layout tells its bits; otherwise, or if it yields 0, the
// depth field does.
std::int16_t bitsOf(const ImageDescription& image) {
  const int bits = isLayoutCode(image.codecType) ? bitsPerPixel(image.codecType) : 0;
  return static_cast<std::int16_t>(bits != 0 ? bits : bitsOfDepth(image.depth));
}

/// What the compressor takes for its source. It has no pixels: they come from the band source.
PixelMap outlineOf(ImageDescription** description, ColorLookupTable** colors) {
  const ImageDescription& image = **description;
  const int bits = bitsOf(image);
  PixelMap map{};
  map.rowBytes = pixelMapFlag;
  map.bounds = imageRectOf(description);
  map.storage = reachableStorage;
  map.horizontalResolution = image.horizontalResolution;
  map.verticalResolution = image.verticalResolution;
  // Every codec draws 32 bits without loss, but some reach 24 only by way of 16.
  setPixelLayout(map, 0, bits == 24 ? 32 : bits);
  // Tests the image's own bits, so a 24-bit image that was raised to 32 doesn't gain a fourth
  // component.
  if (bits == 32) map.componentCount = 4;
  map.colorTable = colors;
  return map;
}

// Sets up a temporary compressing sequence whose source is an outline without pixels.
// compressBands asks for each band through convertSourceBand, which decodes it from the old data,
// so the whole image need not be in memory at once.
ErrorCode convertCompressedImage(ImageDescription** source, const void* sourceData,
                                 std::int16_t depth, ColorLookupTable** colors,
                                 std::uint32_t accuracy, std::uint32_t quality,
                                 FourCharacterCode type, CodecChoice codec,
                                 ImageDescription** destination, void* destinationData) {
  if (reclaimableBytes() < leastMemoryForWork) return memoryFullError;
  if (!isImageDescription(source) || !sourceData || !destination || !destinationData)
    return parameterError;
  const OpenCodec decompressor(CodecChoiceAny, (*source)->codecType, decompressorKind);
  if (!decompressor) return decompressor.error();
  // Opened just to learn early whether there is such a compressor; it closes again at the end of
  // the statement. The decompressor above stays open for all the bands.
  if (const ErrorCode error = OpenCodec(codec, type, compressorKind).error()) return error;
  const auto description = copyOfRecord(source);  // the destination may be the same handle
  if (!description) return memoryFullError;
  // Held in a local because the outline may point to this table until the bands are done. Colours
  // given by the caller win over it.
  const auto imageColors = colorsOf(source);
  const PixelMap outline = outlineOf(source, colors ? colors : imageColors.get());

  const TemporarySequence sequence(type);
  sequence->compresses = true;
  sequence->requestedCodec = codec;
  sequence->callFlags = compressFlag::wasCompressed;
  sequence->description = destination;
  sequence->depth = ChooseCompressionDepth(codec, type, depth, bitsOf(**description));
  sequence->sourceRect = outline.bounds;
  sequence->compression.spatialQuality = quality;
  sequence->compression.colorTable = colors;
  const CodedImage image{description.get(), sourceData, decompressor, accuracy};
  // Puts the former value back on leaving, so the pointer doesn't outlive the local image.
  const ScopedValue converting(imageBeingConverted, &image);
  return compressBands(*sequence, {.source = outline,
                                   .data = static_cast<std::uint8_t*>(destinationData),
                                   .bandSource = ConvertSourceBandProc});
}

// ---- Similarity --------------------------------------------------------------------------------

/// Of the two rows of a world of 32 bits. Neighbours in five bits are not alike.
int countAlike(const PixelMap& rows) {
  // A pixel is alike when each of its three colour bytes differs by less than 8: 200 and 207 pass,
  // 200 and 208 don't. One byte too far off is enough to reject it. The first of the four bytes is
  // skipped.
  constexpr int tolerance = 8;
  int count = 0;
  for (int h = 0; h < widthOf(rows.bounds); ++h) {
    const std::uint8_t *a = rows.base + 4 * h, *b = a + rows.bytesPerRow();
    count +=
        std::equal(a + 1, a + 4, b + 1, [](int x, int y) { return std::abs(x - y) < tolerance; });
  }
  return count;
}

// Decodes the image in bands, lays each row beside the given one and counts the pixels alike. The
// result is their share in fixed point: three of four alike give three quarters of fixedOne.
ErrorCode measureSimilarity(PixelMap** pixels, const Rectangle* rect,
                            ImageDescription** description, const void* data,
                            FixedPoint* similarity, InstanceReference codec) {
  if (!pixels || !rect || isEmpty(*rect) || !isImageDescription(description) || !similarity)
    return parameterError;
  *similarity = 0;
  CodecInfoRecord info;
  if (CodecGetInfo(codec, &info) != noError) return noCodecError;
  const LockedPixels given(**pixels);
  // The image is that of the rectangle, or else of the whole map.
  const Rectangle imaged = sameSize(imageRectOf(description), *rect) ? *rect : given.map().bounds;
  // Bands follow the codec's minimum height, but are at least one row, or the loop below wouldn't
  // advance.
  const int width = widthOf(*rect), step = std::max<int>(info.minimumHeight, 1);
  DrawingPort* world = nullptr;
  ErrorCode error =
      NewBandOffscreen(&world, width, heightOf(*rect), step, step, formatOf(given.map()),
                       given.map().colorTable, nullptr, 0, true);
  // Takes ownership of the world before the error is looked at, so each exit releases it.
  const OwnedWorld decoded(world),
      pair = world ? newWorld(32, rectOfSize(width, 2), nullptr, error) : nullptr;
  if (error != noError) return error;
  const CurrentPortScope scope;
  // decodePart draws into the current port, so the world has to be it; the scope above restores
  // the former one.
  SetCurrentPortAndDevice(world, nullptr);
  const Rectangle row = rectOfSize(width, 1);
  // Counted in 64 bits because it is multiplied by fixedOne before the divisions.
  std::int64_t alike = 0;
  // Steps by the height the world really has. For 100 rows and a world of 32, the bands start at
  // 0, 32, 64 and 96, and the last has 4 rows.
  for (int top = rect->top; top < rect->bottom; top += world->portRect.bottom) {
    const Rectangle band =
        rectOfSize(width, std::min<int>(world->portRect.bottom, rect->bottom - top));
    // From the map's coordinates to the image's. For a rect at 30, 20 in a map that starts at 0,
    // 0, decoding begins at 30, 20 if the image is that of the map, and at 0, 0 if it is that of
    // the rect.
    const Rectangle inImage = offset(band, rect->left - imaged.left, top - imaged.top);
    error = decodePart({description, data, codec}, inImage, band);
    if (error != noError) return error;
    for (int v = 0; v < band.bottom; ++v) {
      // The given row goes into row 0 of the pair and the decoded one into row 1. Both become 32
      // bits there, so countAlike can compare them whatever the map's own format.
      copyIntoWorld(&given.map(), offset(row, rect->left, top + v), pair.get(), row, sourceCopy);
      copyIntoWorld(&world->bitmap, offset(row, 0, v), pair.get(), offset(row, 0, 1), sourceCopy);
      alike += countAlike(mapOf(*pair));
    }
  }
  *similarity = static_cast<FixedPoint>(alike * fixedOne / width / heightOf(*rect));
  return noError;
}

// ConvertSourceBandProc is listed because compressBands receives it as its band source.
constexpr Implementation operations[] = {
    implements<ConvertCompressedImage, convertCompressedImage>(),
    implements<ConvertSourceBandProc, convertSourceBand>(),
    implements<MeasureSimilarityByDecoding, measureSimilarity>(),
};
const OperationList conversionOperations{operations};

}  // namespace
}  // namespace lumenfold
