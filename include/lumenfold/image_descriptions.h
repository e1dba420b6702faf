// What can be done with an image description, and what a pixel format code says.
//
// Behind a description's record stand its colour table, when its id is 0, and then its extensions:
// big-endian atoms, ended by a size of 0.
#pragma once

#include <lumenfold/image_types.h>
#include <lumenfold/sample_descriptions.h>

namespace lumenfold {

/// A copy for the caller; null, and no error, for direct colours.
inline constexpr Operation<0x03, 30, ErrorCode(ImageDescription**, ColorLookupTable*** out)>
    GetDescriptionColorTable;
/// A standard table is stored by its id, any other is copied. Null: none.
inline constexpr Operation<0x03, 31, ErrorCode(ImageDescription**, ColorLookupTable**)>
    SetDescriptionColorTable;

// Extensions are counted from 1 among those of their type; type 0 is any.
inline constexpr Operation<0x03, 33, ErrorCode(ImageDescription**, Handle data, FourCharacterCode)>
    AddDescriptionExtension;
/// Where the atom begins in the description, or 0.
inline constexpr Operation<0x03, -64,
                           std::int32_t(ImageDescription**, FourCharacterCode, std::int32_t index)>
    FindDescriptionExtension;
inline constexpr Operation<
    0x03, 32, ErrorCode(ImageDescription**, Handle* out, FourCharacterCode, std::int32_t index)>
    CopyDescriptionExtension;
inline constexpr Operation<0x03, 58,
                           ErrorCode(ImageDescription**, FourCharacterCode, std::int32_t index)>
    RemoveDescriptionExtension;
inline constexpr Operation<0x03, 59,
                           ErrorCode(ImageDescription**, FourCharacterCode, std::int32_t* count)>
    CountDescriptionExtensions;
/// From 0 to 0 through the types, in the order in which they first appear.
inline constexpr Operation<0x03, 60, ErrorCode(ImageDescription**, FourCharacterCode* inOut)>
    NextDescriptionExtensionType;

/// Describes the pixels as they lie, as an uncompressed image. The caller destroys the handle.
inline constexpr Operation<0x03, 122, ErrorCode(PixelMap**, ImageDescription*** out)>
    NewDescriptionForPixMap;
/// A world with the image's size, format and colours.
inline constexpr Operation<0x03, 82,
                           ErrorCode(DrawingPort** out, ImageDescription**, std::uint32_t flags)>
    NewOffscreenForDescription;

// ---- Pixel formats -----------------------------------------------------------------------------

struct PixelFormatInfo {
  std::int32_t size = sizeof(PixelFormatInfo);  // says how much is filled in
  std::uint32_t reserved = 0;
  std::int16_t bitsPerPixel = 0;
  std::uint8_t moreReserved[6] = {};
};

/// codecUnsupportedError for an unknown format.
inline constexpr Operation<0x03, 131, ErrorCode(FourCharacterCode format, PixelFormatInfo*)>
    GetPixelFormatInfo;
/// 0 for an unknown format.
inline constexpr Operation<0x03, 134, std::int16_t(FourCharacterCode format)>
    PixelFormatBitsPerPixel;

/// As NewOffscreenWorld and UpdateOffscreenWorld.
inline constexpr Operation<0x03, 128,
                           ErrorCode(DrawingPort** out, FourCharacterCode format,
                                     const Rectangle* bounds, ColorLookupTable**, GraphicsDevice**,
                                     std::uint32_t flags)>
    NewOffscreenWithPixelFormat;
inline constexpr Operation<0x03, 129,
                           std::uint32_t(DrawingPort** world, FourCharacterCode format,
                                         const Rectangle* bounds, ColorLookupTable**,
                                         GraphicsDevice**, std::uint32_t flags)>
    UpdateOffscreenWithPixelFormat;

/// The extension of a name, in capitals and filled up with blanks; 0 when it has none of at most
/// four characters.
inline constexpr Operation<0x03, 97, ErrorCode(ConstCountedText name, Word, FourCharacterCode* out)>
    FileTypeFromExtension;

}  // namespace lumenfold
