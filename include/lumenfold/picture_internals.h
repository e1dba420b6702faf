// The steps and drawing procedures of the image manager's work on pictures. They are operations so
// that system software can reach them; an application needs none of them. A procedure does nothing
// outside the operation that installs it.
#pragma once

#include <lumenfold/picture_compression.h>
#include <lumenfold/still_images.h>

namespace lumenfold {

using BitsProcSignature = std::remove_pointer_t<BitsProc>;

// ---- Playing: a picture, or else a file --------------------------------------------------------

/// With neither, the procedure has the file. It is called with a pointer to a 32-bit length and 0
/// for the length, with null to go to a position, else to read that many bytes to *data.
inline constexpr Operation<0x03, -27,
                           ErrorCode(RecordedPicture**, FileReference, const Rectangle* destination,
                                     std::int32_t dither, const ProgressProcRecord*,
                                     const DataLoadingProcRecord*)>
    PlayPictureSource;

/// With a count of 0, the data of a request to pass over bytes. Whoever does it changes the code.
struct PictureSeekRequest {
  static constexpr FourCharacterCode asked = "seek"_4cc, done = "kees"_4cc;
  FourCharacterCode code;
  std::int32_t distance;
};
inline constexpr Operation<0x03, -52, void(void* destination, std::int16_t count)>
    PictureFileGetProc;
inline constexpr Operation<0x03, -53, void(void* destination, std::int16_t count)>
    PictureHandleGetProc;

inline constexpr Operation<0x03, -37, BitsProcSignature> ForceDitherBitsProc;
inline constexpr Operation<0x03, -36, ImageProcSignature> ForceDitherImageProc;
inline constexpr Operation<0x03, -35, BitsProcSignature> NoDitherBitsProc;
inline constexpr Operation<0x03, -34, ImageProcSignature> NoDitherImageProc;

using PictureOpcodeSignature = void(Rectangle* frame, const Rectangle* destination,
                                    std::uint16_t opcode, std::uint16_t version);
inline constexpr Operation<0x03, -84, PictureOpcodeSignature> DrawCompressedImageOpcode;
inline constexpr Operation<0x03, -85, PictureOpcodeSignature> DrawMatrixPixMapOpcode;

// ---- Within a region ---------------------------------------------------------------------------

inline constexpr Operation<0x03, -26,
                           ErrorCode(RecordedPicture**, FileReference, const Rectangle* frame,
                                     ScanRegion**, std::int16_t dither, const ProgressProcRecord*)>
    DrawPictureInsideRegionCore;
inline constexpr Operation<
    0x03, -47, void(std::int16_t count, const void* text, PointVH numerator, PointVH denominator)>
    TrimTextProc;
inline constexpr Operation<0x03, -46, void(PointVH end)> TrimLineProc;
inline constexpr Operation<0x03, -45, void(std::uint8_t verb, const Rectangle*)> TrimRectProc;
inline constexpr Operation<0x03, -44,
                           void(std::uint8_t verb, const Rectangle*, std::int16_t ovalWidth,
                                std::int16_t ovalHeight)>
    TrimRoundRectProc;
inline constexpr Operation<0x03, -43, void(std::uint8_t verb, const Rectangle*)> TrimOvalProc;
inline constexpr Operation<0x03, -42,
                           void(std::uint8_t verb, const Rectangle*, std::int16_t startAngle,
                                std::int16_t arcAngle)>
    TrimArcProc;
inline constexpr Operation<0x03, -41, void(std::uint8_t verb, Polygon**)> TrimPolyProc;
inline constexpr Operation<0x03, -40, void(std::uint8_t verb, ScanRegion**)> TrimRegionProc;
inline constexpr Operation<0x03, -39, BitsProcSignature> TrimBitsProc;
inline constexpr Operation<0x03, -38, ImageProcSignature> TrimImageProc;

// ---- Compressing -------------------------------------------------------------------------------

inline constexpr Operation<0x03, -25,
                           ErrorCode(RecordedPicture** source, FileReference sourceFile,
                                     RecordedPicture** destination, FileReference destinationFile,
                                     std::int16_t depth, ColorLookupTable**, std::uint32_t quality,
                                     std::uint8_t compressAgain, std::uint8_t dither,
                                     const ProgressProcRecord*, FourCharacterCode type,
                                     ComponentReference, InstanceReference)>
    RecompressPictureCore;
inline constexpr Operation<0x03, -33, BitsProcSignature> CompressingBitsProc;
inline constexpr Operation<0x03, -32, ImageProcSignature> RecompressingImageProc;
inline constexpr Operation<0x03, -72, ImageProcSignature> ExpandingImageProc;
inline constexpr Operation<0x03, -49,
                           ErrorCode(const Rectangle* source, const Rectangle* destination)>
    CompressSourceBandProc;
inline constexpr Operation<0x03, -54, void(const void* source, std::int16_t count)>
    PictureFilePutProc;

/// An empty file beside an open one, open for reading and writing; or a negative error.
inline constexpr Operation<0x03, -29, FileReference(FileReference beside, FileSpec* out)>
    CreateSiblingTemporaryFile;

/// Compressed data for which there is no room in memory: the refcon of the next two.
struct TemporaryFileRecord {
  FileReference file;
  std::uint8_t* block;
  const std::uint8_t* validEnd;
  std::int32_t blockSize, unread;
};
using FlushProcSignature = ErrorCode(const std::uint8_t* data, std::int32_t count, Word refcon);
inline constexpr Operation<0x03, -50, FlushProcSignature> TempFileUnloadProc;
inline constexpr Operation<0x03, -51,
                           ErrorCode(const std::uint8_t** data, std::int32_t count, Word refcon)>
    TempFileLoadProc;
inline constexpr Operation<0x03, -90, FlushProcSignature> DiscardUnloadProc;

struct BoundedBlockRecord {
  std::int32_t used, limit;
  std::uint8_t* base;
};
inline constexpr Operation<0x03, -48, FlushProcSignature> BoundedBlockUnloadProc;

struct SubRangeRecord {
  FixedPoint low, high;
  const ProgressProcRecord* outer;
};
inline constexpr Operation<0x03, -91, ErrorCode(std::int16_t message, FixedPoint, Word subRange)>
    SubRangeProgressProc;

inline constexpr Operation<0x03, -93, bool(ColorLookupTable**)> ColorTableIsGrey;
/// Takes the depths of image descriptions.
inline constexpr Operation<0x03, -86,
                           ErrorCode(DrawingPort** out, std::int16_t depth, const Rectangle* bounds,
                                     ColorLookupTable**, GraphicsDevice**, std::uint32_t flags)>
    NewScratchOffscreen;

// ---- Thumbnails: of a picture, else of a pixel map, else of a file -----------------------------

inline constexpr Operation<0x03, -28,
                           ErrorCode(RecordedPicture**, RecordedPicture*** out, FileReference,
                                     PixelMap**, const Rectangle* part, std::int16_t depth,
                                     const ProgressProcRecord*)>
    BuildThumbnailCore;
inline constexpr Operation<0x03, -31, BitsProcSignature> DepthScanBitsProc;
inline constexpr Operation<0x03, -30, ImageProcSignature> DepthScanImageProc;

}  // namespace lumenfold
