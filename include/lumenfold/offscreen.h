// Offscreen worlds: colour ports with pixel memory and a device of their own.
#pragma once

#include <lumenfold/devices.h>
#include <lumenfold/ports.h>

namespace lumenfold {

/// Flags for making a world.
inline constexpr std::uint32_t worldUsesGivenDevice = 2, worldPixelsPurgeable = 4,
                               worldPixelsLocal = 0x40;
/// Flags for updating one; the answer has these and the ones below.
inline constexpr std::uint32_t worldClip = 0x10000000, worldStretch = 0x20000000,
                               worldDither = 0x40000000;
inline constexpr std::uint32_t worldColorsChanged = 0x10000, worldFormatChanged = 0x20000,
                               worldAlignmentChanged = 0x40000, worldRowBytesChanged = 0x80000,
                               worldRemade = 0x100000;

/// The caller disposes of the world. Format 0 takes that of the deepest screen under the bounds,
/// which then begin at 0, 0. A colour table is copied; null: the 'clut' resource with the format's
/// number that LoadResourceById finds, as 8 for 8 bits, else the usual one. The device counts with
/// `worldUsesGivenDevice` only.
inline constexpr Operation<0x1c, 1,
                           ErrorCode(DrawingPort** out, FourCharacterCode format,
                                     const Rectangle* bounds, ColorLookupTable**, GraphicsDevice**,
                                     std::uint32_t flags)>
    NewOffscreenWorld;
/// Given pixels stay the caller's and must outlive the world. Row bytes 0: whole 32-bit words.
inline constexpr Operation<0x1c, 25,
                           ErrorCode(DrawingPort** out, FourCharacterCode format,
                                     const Rectangle* bounds, ColorLookupTable**, GraphicsDevice**,
                                     std::uint32_t flags, void* pixels, std::int32_t rowBytes)>
    NewOffscreenWorldExtended;
inline constexpr Operation<0x17, 1,
                           ErrorCode(DrawingPort** out, ColorLookupTable**, GraphicsDevice**,
                                     std::uint32_t flags, void* nativeBitmap, void* nativeContext)>
    NewOffscreenWorldForNativeBitmap;
/// Answers what has changed, or a negative error. A world that had to be remade is another port:
/// its address comes back in the place of the old one, which is gone.
inline constexpr Operation<0x1c, 4,
                           std::uint32_t(DrawingPort** world, FourCharacterCode format,
                                         const Rectangle* bounds, ColorLookupTable**,
                                         GraphicsDevice**, std::uint32_t flags)>
    UpdateOffscreenWorld;
/// Where it was the current port, the default port and the main screen are.
inline constexpr Operation<0x1c, 5, void(DrawingPort*)> DisposeOffscreenWorld;

inline constexpr Operation<0x1c, 6, void(DrawingPort** outPort, GraphicsDevice*** outDevice)>
    GetCurrentPortAndDevice;
/// A world brings its own device; null: the main screen.
inline constexpr Operation<0x1c, 7, void(DrawingPort*, GraphicsDevice**)> SetCurrentPortAndDevice;

/// 0: the pixels have been purged, as only those of a screen buffer ever are.
inline constexpr Operation<0x1c, 2, std::uint8_t(PixelMap**)> LockOffscreenPixels;
inline constexpr Operation<0x1c, 3, void(PixelMap**)> UnlockOffscreenPixels;
inline constexpr Operation<0x1c, 8, void(ColorLookupTable**)> MarkColorTableChanged;
inline constexpr Operation<0x1c, 9, void(PixelMap**)> MarkPixelStorageUnmanaged;
inline constexpr Operation<0x1c, 10, void(Word)> OffscreenNoOp10;
inline constexpr Operation<0x1c, 11, void(Word)> OffscreenNoOp11;
inline constexpr Operation<0x1c, 12, void(PixelMap**)> MakeOffscreenPixelsPurgeable;
inline constexpr Operation<0x1c, 13, void(PixelMap**)> MakeOffscreenPixelsUnpurgeable;
inline constexpr Operation<0x1c, 14, std::uint8_t(PixelMap**)> GetOffscreenPixelsState;
inline constexpr Operation<0x1c, 15, void(PixelMap**, std::uint8_t state)> SetOffscreenPixelsState;
inline constexpr Operation<0x1c, 16, void*(PixelMap**)> GetOffscreenPixelsAddress;
/// Pixels like those of the deepest screen under the rectangle. They share its colour table, which
/// DisposePixelMap would take along: use DisposeScreenPixelBuffer.
inline constexpr Operation<0x1c, 17,
                           ErrorCode(const Rectangle* global, std::uint8_t purgeable,
                                     GraphicsDevice*** outDevice, PixelMap*** outMap)>
    NewScreenPixelBuffer;
inline constexpr Operation<0x1c, 22,
                           ErrorCode(const Rectangle* global, std::uint8_t purgeable,
                                     GraphicsDevice*** outDevice, PixelMap*** outMap)>
    NewTempScreenPixelBuffer;
inline constexpr Operation<0x1c, 18, void(PixelMap**)> DisposeScreenPixelBuffer;
inline constexpr Operation<0x1c, 19, GraphicsDevice**(DrawingPort*)> GetOffscreenDevice;
inline constexpr Operation<0x1c, 20, std::uint8_t(PixelMap**)> OffscreenPixelsAlwaysReachable;
inline constexpr Operation<0x1c, 21, std::int32_t()> GetOffscreenVersion;
inline constexpr Operation<0x1c, 23, std::uint8_t(PixelMap**)> PixelMapOnDevice;
inline constexpr Operation<0x1c, 24, PixelMap**(DrawingPort*)> GetOffscreenPixelMap;

}  // namespace lumenfold
