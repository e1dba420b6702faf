// Single images: compressing one, drawing one into the current port, converting one.
#pragma once

#include <lumenfold/image_types.h>
#include <lumenfold/matrix.h>
#include <lumenfold/ports.h>

namespace lumenfold {

// A null source rectangle is the whole image. EstimateMaxCompressedSize says how much room the data
// needs, if it is asked for the same depth: CompressStillImage takes the source's, so ask for 0.
// The description, a handle of any size, is filled in and tells how much was used.
inline constexpr Operation<0x03, 6,
                           ErrorCode(PixelMap**, const Rectangle* source, std::uint32_t quality,
                                     FourCharacterCode type, ImageDescription**, void* data)>
    CompressStillImage;
inline constexpr Operation<0x03, 7,
                           ErrorCode(PixelMap**, const Rectangle* source, std::int16_t depth,
                                     std::uint32_t quality, FourCharacterCode type, CodecChoice,
                                     ColorLookupTable**, std::uint16_t flags,
                                     std::int32_t bufferSize, const FlushProcRecord*,
                                     const ProgressProcRecord*, ImageDescription**, void* data)>
    CompressStillImageWithOptions;

// Both draw into the current port, or into its open picture; the pixel map only must not be null.
// DrawImageScaledToRect answers 0 and draws nothing where the source's left or top, times its
// enlargement, lies beyond 32,767: draw such a part at its own size into an offscreen world, and
// enlarge that.
inline constexpr Operation<0x03, 8,
                           ErrorCode(const void* data, ImageDescription**, PixelMap**,
                                     const Rectangle* source, const Rectangle* destination,
                                     std::int16_t mode, ScanRegion** mask)>
    DrawImageScaledToRect;
/// The image shows where the matte is dark, and in dots where it is grey: soft edges want alpha
/// (straightAlphaMode). The matrix maps the whole image, also with a source rectangle.
inline constexpr Operation<
    0x03, 9,
    ErrorCode(const void* data, ImageDescription**, PixelMap**, const Rectangle* source,
              const TransformMatrix*, std::int16_t mode, ScanRegion** mask, PixelMap** matte,
              const Rectangle* matteRect, std::uint32_t accuracy, CodecChoice,
              std::int32_t bufferSize, const DataLoadingProcRecord*, const ProgressProcRecord*)>
    DrawImageWithMatrixAndMatte;

/// Both descriptions may be the same. The new data needs room as for CompressStillImage.
inline constexpr Operation<0x03, 48,
                           ErrorCode(ImageDescription** source, const void* sourceData,
                                     std::int16_t depth, ColorLookupTable**, std::uint32_t accuracy,
                                     std::uint32_t quality, FourCharacterCode type, CodecChoice,
                                     ImageDescription** destination, void* destinationData)>
    ConvertCompressedImage;
/// For codecs that can cut a rectangle out of their data; none of the library's own does.
inline constexpr Operation<0x03, 45,
                           ErrorCode(ImageDescription**, const void* data, std::int32_t size,
                                     const DataLoadingProcRecord*, void* output,
                                     std::int32_t outputSize, const FlushProcRecord*,
                                     Rectangle* inOut, const ProgressProcRecord*)>
    TrimCompressedImage;

// ---- For a port's own procedures ---------------------------------------------------------------

/// A compressed image where a pixel map may stand. The base is its data.
struct DecompressParams : BitmapRecord {
  std::uint16_t marker;  // 0xFFFF, where a pixel map has its storage state
  ImageDescription** description;
  ProgressProcRecord progress;
  std::int16_t depth;
  DataLoadingProcRecord dataLoading;
  std::int32_t dataSize;
};

inline constexpr Operation<0x03, 56,
                           ErrorCode(DecompressParams* out, ImageDescription**, const void* data,
                                     std::int32_t size, const DataLoadingProcRecord*,
                                     const ProgressProcRecord*)>
    FillDecompressParams;
/// parameterError for a bitmap or pixel map. Every place may be null.
inline constexpr Operation<0x03, 55,
                           ErrorCode(const BitmapRecord* image, ImageDescription***,
                                     const std::uint8_t** data, std::int32_t* size,
                                     DataLoadingProcRecord*, ProgressProcRecord*)>
    ReadDecompressParams;

/// In the mode of an image procedure: normal accuracy is enough.
inline constexpr std::int16_t normalAccuracyMode = 0x80;
/// Flags of an image procedure: decoded pixels go to the port's bits procedure when it has one of
/// its own, and even when that is the standard one.
inline constexpr std::int16_t honorBitsProc = 1, honorStandardBitsProc = 2;

/// Image and matte are each a pixel map or a DecompressParams.
using ImageProcSignature = ErrorCode(const BitmapRecord* image, const Rectangle* source,
                                     const TransformMatrix*, std::int16_t mode, ScanRegion** mask,
                                     const BitmapRecord* matte, const Rectangle* matteRect,
                                     std::int16_t flags);
/// The standard procedure of ColorDrawingProcRecord::compressedImage.
inline constexpr Operation<0x03, -79, ImageProcSignature> DrawImageProc;
inline constexpr Operation<0x03, 12, ImageProcSignature> CallImageDrawingProc;

using BitsProc = decltype(DrawingProcRecord::bits);

/// Decodes into the current port, whose pixel map is the one given, or hands the decoded bands to
/// the procedure, unclipped. Neither this nor the next one is recorded in a picture.
inline constexpr Operation<0x03, 61,
                           ErrorCode(
                               const void* data, ImageDescription**, PixelMap** destination,
                               const Rectangle* source, const TransformMatrix*, std::int16_t mode,
                               ScanRegion** mask, PixelMap** matte, const Rectangle* matteRect,
                               std::uint32_t accuracy, CodecChoice, std::int32_t bufferSize,
                               const DataLoadingProcRecord*, const ProgressProcRecord*, BitsProc)>
    DrawImageThroughCodec;

/// A transfer within the current port that tries the uncompressed codec first.
inline constexpr Operation<0x03, 63,
                           ErrorCode(const PixelMap* source, const BitmapRecord* destination,
                                     const Rectangle* from, const Rectangle* to, std::int16_t mode,
                                     ScanRegion** mask)>
    TransferPixMapToDestination;
/// Changes the region itself.
inline constexpr Operation<0x03, 57, ErrorCode(const TransformMatrix*, ScanRegion**)>
    MapRegionThroughMatrix;

}  // namespace lumenfold
