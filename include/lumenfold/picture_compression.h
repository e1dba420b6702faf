// Whole pictures and picture files: compressing their pixels, thumbnails, drawing from the disk.
//
// A picture file is 512 bytes that nobody reads, and then a picture. Files are open data forks.
// Progress may be null or, except within a region, defaultProgress().
#pragma once

#include <lumenfold/files.h>
#include <lumenfold/image_types.h>
#include <lumenfold/pictures.h>

namespace lumenfold {

inline constexpr std::int32_t pictureFileHeaderSize = 512;

// ---- Compressing -------------------------------------------------------------------------------

// The pixels of the source become compressed images of the destination, a handle of any size or a
// file, which may be the source's; an error can leave any other file empty. Codec type 0 or 'raw '
// does the opposite. Images that are compressed stay as they are, unless they are to be compressed
// again. Depth 0: that of the pixels.
inline constexpr Operation<0x03, 36,
                           ErrorCode(RecordedPicture** source, RecordedPicture** destination,
                                     std::uint32_t quality, FourCharacterCode type)>
    RecompressPicture;
inline constexpr Operation<0x03, 37,
                           ErrorCode(RecordedPicture** source, RecordedPicture** destination,
                                     std::int16_t depth, ColorLookupTable**, std::uint32_t quality,
                                     std::int16_t dither, std::int16_t compressAgain,
                                     const ProgressProcRecord*, FourCharacterCode type,
                                     CodecChoice)>
    RecompressPictureWithOptions;
inline constexpr Operation<0x03, 38,
                           ErrorCode(FileReference source, FileReference destination,
                                     std::uint32_t quality, FourCharacterCode type)>
    RecompressPictureFile;
inline constexpr Operation<0x03, 39,
                           ErrorCode(FileReference source, FileReference destination,
                                     std::int16_t depth, ColorLookupTable**, std::uint32_t quality,
                                     std::int16_t dither, std::int16_t compressAgain,
                                     const ProgressProcRecord*, FourCharacterCode type,
                                     CodecChoice)>
    RecompressPictureFileWithOptions;

// ---- Drawing into the current port -------------------------------------------------------------

/// What becomes of the copies in a picture; 0 leaves them as they were recorded.
inline constexpr std::int16_t alwaysDither = 1, neverDither = 2;

/// One of the places may be null. The header has the frame, at 72 dots per inch.
inline constexpr Operation<0x03, 40,
                           ErrorCode(FileReference, Rectangle* frame, PictureHeaderParams*)>
    ReadPictureFileHeader;
/// The picture need not fit into memory.
inline constexpr Operation<
    0x03, 41, ErrorCode(FileReference, const Rectangle* frame, const ProgressProcRecord*)>
    DrawPictureFromFile;
/// Clips to the region, and spends no work on what lies outside.
inline constexpr Operation<0x03, 46,
                           ErrorCode(RecordedPicture**, const Rectangle* frame, ScanRegion**,
                                     std::int16_t dither, const ProgressProcRecord*)>
    DrawPictureInsideRegion;
inline constexpr Operation<0x03, 47,
                           ErrorCode(FileReference, const Rectangle* frame, ScanRegion**,
                                     std::int16_t dither, const ProgressProcRecord*)>
    DrawPictureFileInsideRegion;

// ---- Thumbnails --------------------------------------------------------------------------------

// A picture of at most 80 by 80 pixels, in a handle of the caller's. Depth 0: that of the source.
inline constexpr Operation<0x03, 42,
                           ErrorCode(RecordedPicture**, std::int16_t depth,
                                     RecordedPicture** thumbnail, const ProgressProcRecord*)>
    BuildPictureThumbnail;
inline constexpr Operation<0x03, 43,
                           ErrorCode(FileReference, std::int16_t depth, RecordedPicture** thumbnail,
                                     const ProgressProcRecord*)>
    BuildPictureFileThumbnail;
inline constexpr Operation<0x03, 44,
                           ErrorCode(PixelMap**, const Rectangle* partOrNull, std::int16_t depth,
                                     RecordedPicture** thumbnail, const ProgressProcRecord*)>
    BuildPixMapThumbnail;

}  // namespace lumenfold
