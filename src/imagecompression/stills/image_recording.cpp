// Images in an open picture. Both opcodes are big-endian throughout:
//
//   0x8200, a compressed image              0x8201, before a bits opcode
//    4  length of all that follows           4  length of all that follows
//    2  version, 0                           2  version, 0
//   36  matrix                              36  matrix
//    4  size of the matte                    4  size of the matte
//    8  its rectangle                        8  its rectangle
//    2  transfer mode                           the matte: description, data
//    8  source rectangle                        a byte, to an even length
//    4  accuracy
//    4  size of the mask region
//       the matte: description, data
//       the mask region
//       the image: description, data
//       a byte, to an even length

#include <lumenfold/codec_search.h>

#include <vector>

#include "drawing/pictures/picture_recorder.h"
#include "drawing/ports/ports.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "imagecompression/stills/stills.h"
#include "imagecompression/transfers/transfers.h"
#include "storage/record_byte_order.h"

namespace lumenfold {
namespace {

// Writes images into the open picture: compressed ones whole, with matte, mask and data in one
// opcode, and pixels as a matrix and matte followed by what a bits procedure records. The length
// stands at the head of an opcode, so descriptions, data sizes and mattes are all prepared before
// the first byte is written. A StoredImage carries the result from prepareImage to writeImage, and
// a StoredMatte does the same for a matte while owning what had to be compressed for it. Once the
// header is out, a failed load is filled with zeros so that the length stays true.
constexpr std::uint16_t emptyOpcode = 0x0000;
// The common part is 2 for the version, 36 for the matrix, 4 for the matte's size and 8 for its
// rectangle, 50 in all. A compressed image adds 2 for the mode, 8 for the source, 4 for the
// accuracy and 4 for the mask's size, which makes 68. Both must change with the fields written
// below.
constexpr std::int32_t commonHeaderSize = 50, imageHeaderSize = 68;  // behind the length

// ---- An image's description and data -----------------------------------------------------------

struct StoredImage {
  std::vector<std::uint8_t> description;  // big-endian
  // Borrowed, not owned. With a loading procedure it points at the first piece only, and
  // bufferSize tells how much can be loaded at a time.
  const std::uint8_t* data = nullptr;
  std::int32_t dataSize = 0, bufferSize = 0;
  DataLoadingProcRecord loading{};

  // Zero for a default object, which is how an opcode without a matte gets a matte size of 0. The
  // sum is made in 64 bits so that it can't overflow.
  std::int64_t size() const { return std::ssize(description) + dataSize; }
};

// Takes the size from the description, or has a codec measure it if that is 0. A size that stays
// negative means it is unknown and counts as a parameter error. data is a reference because the
// loading procedure may move it.
ErrorCode findDataSize(ImageDescription** description, const std::uint8_t*& data,
                       std::int32_t bufferSize, const DataLoadingProcRecord& loading,
                       std::int32_t& size) {
  if (!isImageDescription(description) || !data) return parameterError;
  size = (*description)->dataSize;
  if (size == 0) {
    // A codec that can't tell leaves it at this: without a procedure the buffer holds all.
    size = loading.procedure || bufferSize == 0 ? -1 : bufferSize;
    if (const ErrorCode error = MeasureCompressedImageSize(
            description, data, bufferSize, loading.procedure ? &loading : nullptr, &size))
      return error;
    // The codec may have read on through the procedure.
    const std::int32_t firstLoad = bufferSize > 0 ? std::min(size, bufferSize) : size;
    if (loading.procedure && size > 0 &&
        (loading.procedure(nullptr, 0, loading.refcon) ||
         loading.procedure(&data, firstLoad, loading.refcon)))
      return codecLoadingError;
  }
  return size < 0 ? parameterError : noError;
}

// Copies the description, so the sizes and the byte order are changed in the copy and not in the
// caller's record. The data isn't copied and must outlive out.
ErrorCode prepareImage(ImageDescription** description, const std::uint8_t* data,
                       std::int32_t bufferSize, const DataLoadingProcRecord& loading,
                       StoredImage& out) {
  out = {.data = data, .bufferSize = bufferSize, .loading = loading};
  if (const ErrorCode error =
          findDataSize(description, out.data, bufferSize, loading, out.dataSize))
    return error;
  const auto bytes = bytesOf(asHandle(description)).first(lengthOf(description));
  out.description.assign(bytes.begin(), bytes.end());
  // Both sizes go in while the record is still in native byte order; after the conversion below
  // its fields can't be used as numbers.
  auto& record = *reinterpret_cast<ImageDescription*>(out.description.data());
  record.size = static_cast<std::int32_t>(bytes.size());
  record.dataSize = out.dataSize;
  return ImageDescriptionToBigEndian(out.description) ? noError : parameterError;
}

/// When loading fails the rest is zeros: the length has been written already.
ErrorCode writeImage(const StoredImage& image) {
  writePictureBytes(image.description);
  const bool loads = image.loading.procedure && image.bufferSize > 0;
  // Without a procedure all the data lies in memory and is one piece.
  const std::int32_t pieceSize = loads ? image.bufferSize : image.dataSize;
  const std::uint8_t* data = image.data;
  for (std::int32_t left = image.dataSize; left > 0;) {
    const std::int32_t count = std::min(left, pieceSize);
    // The first piece is in the buffer already, so the procedure is called from the second on. For
    // 5000 bytes and a buffer of 2000 the pieces are 2000, 2000 and 1000, with two calls.
    if (left < image.dataSize) {
      if (const ErrorCode error = image.loading.procedure(&data, count, image.loading.refcon)) {
        // left still includes the piece that failed, so the bytes written add up to dataSize.
        writePictureBytes(std::vector<std::uint8_t>(static_cast<std::size_t>(left)));
        return error;
      }
    }
    writePictureBytes({data, static_cast<std::size_t>(count)});
    data += count;
    left -= count;
  }
  return noError;
}

// ---- Mattes ------------------------------------------------------------------------------------

void freeMatteImage(MatteImage& matte) {
  if (matte.ownership & matteOwnsData) DisposePointerBlock(const_cast<std::uint8_t*>(matte.data));
  if (matte.ownership & matteOwnsDescription) destroyRecord(matte.description);
  matte = {};
}

/// Without loss.
ErrorCode compressMatte(PixelMap** pixels, const Rectangle& rect, FourCharacterCode type,
                        MatteImage& out) {
  const std::uint32_t seed = colorSeedOf((*pixels)->colorTable);
  // The seed of a grey color table can itself be a grey depth. Then it is used as the depth, as
  // pixelSize alone can't tell grey from color.
  const bool grey = (*pixels)->pixelSize <= 8 && seed > pixelFormat::grey1 && isGreyDepth(seed);
  const auto depth = static_cast<std::int16_t>(grey ? seed : (*pixels)->pixelSize);
  ColorLookupTable** colors = (*pixels)->pixelSize <= 8 ? (*pixels)->colorTable : nullptr;
  std::int32_t room = 0;
  ErrorCode error =
      EstimateMaxCompressedSize(pixels, &rect, depth, losslessQuality, type, CodecChoiceAny, &room);
  if (error != noError) return error;
  void* const data = AllocatePointer(room);
  // Ownership is set before anything is checked, so one call of freeMatteImage cleans up whether
  // an allocation or the compression failed.
  out = {.description = newClearedRecord<ImageDescription>(),
         .data = static_cast<std::uint8_t*>(data),
         .ownership = matteOwnsData | matteOwnsDescription};
  error = !data || !out.description
              ? memoryFullError
              : CompressStillImageWithOptions(pixels, &rect, depth, losslessQuality, type,
                                              CodecChoiceAny, colors, 0, room, nullptr, nullptr,
                                              out.description, data);
  if (error == noError) {
    out.dataSize = (*out.description)->dataSize;
  } else {
    freeMatteImage(out);
  }
  return error;
}

/// Indexed pixels may come out smaller by the codec for graphics, where there is one.
ErrorCode compressMatteBestWay(PixelMap map, const Rectangle& rect, MatteImage& out) {
  PixelMap* pixels = &map;
  const ErrorCode error = compressMatte(&pixels, rect, "rle "_4cc, out);
  MatteImage other{};
  if (error == noCodecError || map.pixelSize >= 16 ||
      compressMatte(&pixels, rect, "smc "_4cc, other) != noError)
    return error;
  // With 900 bytes from the first and 700 from the second they are swapped and the 900 are freed.
  // If the first failed, out is empty by now and the swap takes the second whatever its size.
  if (error != noError || other.dataSize <= out.dataSize) std::swap(out, other);
  freeMatteImage(other);
  return noError;
}

// Compressed mattes are borrowed from the caller, pixels are compressed into memory that out owns.
// An empty rectangle gives noMatte, so that callers can tell it from success.
ErrorCode prepareMatteImage(const BitmapRecord* matte, Rectangle* rect, MatteImage* out) {
  constexpr ErrorCode noMatte = -1;
  if (!matte || !rect || !out) return parameterError;
  *out = {};
  if (isEmpty(*rect)) return noMatte;
  if (const DecompressParams* compressed = asCompressed(matte)) {
    *out = {compressed->description, compressed->base, compressed->dataLoading,
            compressed->dataSize};
    std::int32_t size = 0;
    const ErrorCode error =
        findDataSize(out->description, out->data, out->dataSize, out->dataLoading, size);
    // Stored in the caller's description, so that prepareImage finds a size above 0 there and
    // doesn't measure and load again.
    if (error == noError) (*out->description)->dataSize = size;
    return error;
  }
  matte = resolvePortBitmap(matte);
  if (!isPixelMap(*matte)) return parameterError;
  const ErrorCode error = compressMatteBestWay(*static_cast<const PixelMap*>(matte), *rect, *out);
  // Just the part inside the rectangle was compressed, and that image begins at 0, 0: 20 to 120
  // becomes 0 to 100. A compressed matte is kept whole, and so is its rectangle.
  if (error == noError) *rect = movedToOrigin(*rect);
  return error;
}

/// An opcode's matte; nothing at all when it has none.
class StoredMatte {
 public:
  StoredMatte() = default;
  // A copy would free the same matte twice. image also points into prepared_'s data, so the object
  // must last until the opcode is written.
  StoredMatte(const StoredMatte&) = delete;
  ~StoredMatte() { freeMatteImage(prepared_); }

  ErrorCode prepare(const BitmapRecord* matte, const Rectangle* given) {
    if (!matte || !given || isEmpty(*given)) return noError;
    rect = *given;
    if (const ErrorCode error = prepareMatteImage(matte, &rect, &prepared_)) return error;
    return prepareImage(prepared_.description, prepared_.data, prepared_.dataSize,
                        prepared_.dataLoading, image);
  }

  Rectangle rect{};
  StoredImage image;

 private:
  MatteImage prepared_{};
};

// ---- The opcodes -------------------------------------------------------------------------------

void writeCommonHeader(std::uint16_t opcode, std::int64_t length, const TransformMatrix& matrix,
                       const StoredMatte& matte) {
  constexpr std::uint16_t version = 0;
  setDrawingError(noError);  // writing stops at an error, and preparing may have left one
  // An odd length is rounded up to take in the byte that padToEven adds: 151 is recorded as 152.
  // Both must be given the same length.
  recordPictureOpcode(opcode, static_cast<std::uint32_t>(length + length % 2), version);
  for (const auto& row : matrix.m) writePicture(row[0], row[1], row[2]);
  writePicture(static_cast<std::uint32_t>(matte.image.size()), matte.rect);
}

void padToEven(std::int64_t length) {
  if (length % 2 != 0) writePicture(std::uint8_t{0});
}

ErrorCode recordCompressedImage(ImageDescription** description, std::uint32_t accuracy,
                                std::int16_t mode, const Rectangle* source,
                                const TransformMatrix* matrix, ScanRegion** mask,
                                const BitmapRecord* givenMatte, const Rectangle* matteRect,
                                const std::uint8_t* data, std::int32_t bufferSize,
                                const DataLoadingProcRecord* loading) {
  // All that can fail before writing comes first, so an early return leaves no half opcode in the
  // picture.
  if (!source || !matrix) return parameterError;
  StoredImage image;
  StoredMatte matte;
  if (const ErrorCode error = prepareImage(description, data, bufferSize,
                                           loading ? *loading : DataLoadingProcRecord{}, image))
    return error;
  if (const ErrorCode error = matte.prepare(givenMatte, matteRect)) return error;
  const std::uint32_t maskSize = mask ? (*mask)->size : 0;
  // With neither matte nor mask, a description of 86 bytes and 1001 bytes of data give 68 + 86 +
  // 1001 = 1155, recorded as 1156.
  const std::int64_t length = imageHeaderSize + matte.image.size() + maskSize + image.size();
  writeCommonHeader(compressedImageOpcode, length, *matrix, matte);
  writePicture(mode, *source, accuracy, maskSize);
  // An error here doesn't stop the rest: the recorded length counts on the mask and the image, so
  // they are written in any case and the first error is returned at the end.
  const ErrorCode matteError = writeImage(matte.image);
  if (mask) writePictureRegion(mask);
  const ErrorCode imageError = writeImage(image);
  padToEven(length);
  // A player looks behind the image for what to draw when it has no decompressor.
  recordPictureOpcode(emptyOpcode);
  return matteError != noError ? matteError : imageError != noError ? imageError : drawingError();
}

ErrorCode recordMatrixPixMap(const BitmapRecord* image, std::int16_t mode, const Rectangle* source,
                             const TransformMatrix* matrix, ScanRegion** mask,
                             const BitmapRecord* givenMatte, const Rectangle* matteRect, Word,
                             BitsProc bits) {
  if (!image || !source || !matrix || !bits) return parameterError;
  if (isEmpty(*source)) return noError;  // no bits opcode would follow
  StoredMatte matte;
  if (const ErrorCode error = matte.prepare(givenMatte, matteRect)) return error;
  const std::int64_t length = commonHeaderSize + matte.image.size();
  writeCommonHeader(matrixPixelsOpcode, length, *matrix, matte);
  const ErrorCode error = writeImage(matte.image);
  padToEven(length);
  // Source and destination are the same rectangle because the matrix in the opcode before it does
  // the mapping. Nothing may be recorded between the two.
  bits(image, source, source, mode, mask);
  return error != noError ? error : drawingError();
}

constexpr Implementation operations[] = {
    implements<PrepareMatteImage, prepareMatteImage>(),
    implements<RecordCompressedImageOpcode, recordCompressedImage>(),
    implements<RecordMatrixPixMapOpcode, recordMatrixPixMap>(),
};
const OperationList imageRecordingOperations{operations};

}  // namespace
}  // namespace lumenfold
