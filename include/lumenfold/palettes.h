// Palettes: the colours that a window wants. The front window's palette goes into the colour table
// of an indexed screen. That table keeps ten colours of its own at either end, which replace
// some of the palette's, unless the palette has 256 colours with the same ones at its ends.
// GetDrawingError answers how an operation went.
#pragma once

#include <lumenfold/colors.h>
#include <lumenfold/devices.h>

namespace lumenfold {

namespace paletteUsage {
inline constexpr std::uint16_t tolerant = 0x0002;
/// Each component holds two values of 8 bits: the high one is matched to a pixel value, the low one
/// is what animation shows.
inline constexpr std::uint16_t animated = 0x0004;
/// The entry's place is its pixel value, on screens with a colour table only.
inline constexpr std::uint16_t explicitIndex = 0x0008;
inline constexpr std::uint16_t white = 0x0010, black = 0x0020;  // with fewer than 8 colours
}  // namespace paletteUsage

struct PaletteEntry {
  RGBTriple color;
  std::uint16_t usage;
  std::uint16_t tolerance;
  std::uint16_t privateWords[3];
};

struct ColorPalette {
  std::int16_t entryCount;
  DrawingPort* owner;   // the colour port that it was last given to
  std::uint16_t flags;  // the low 12 bits are the library's
  PaletteEntry entries[];
};

namespace paletteFlag {
inline constexpr std::uint16_t loadedByLibrary = 0x1000, changed = 0x2000;
/// Redraw the palette's windows when the screen's colours change.
inline constexpr std::uint16_t updatesBackWindows = 0x4000, updatesFrontWindow = 0x8000;
}  // namespace paletteFlag

/// Given as a port: the application, whose palette serves ports without one.
inline DrawingPort* const applicationPort = reinterpret_cast<DrawingPort*>(Word{-1});
/// Given as a palette: the application's.
inline ColorPalette** const applicationPalette = reinterpret_cast<ColorPalette**>(Word{-1});

/// A port's colour as a client chose it.
struct ColorSpec {
  std::uint16_t isPaletteEntry;
  union {
    std::int16_t entry;
    RGBTriple color;
  };
};

inline constexpr Operation<0x19, 1, void()> InitializePalettes;
/// The colours are copied; without a table they are black.
inline constexpr Operation<0x19, 2,
                           ColorPalette**(std::int16_t count, ColorLookupTable**,
                                          std::uint16_t usage, std::uint16_t tolerance)>
    ColorPaletteNew;
/// A copy for the caller.
inline constexpr Operation<0x19, 3, ColorPalette**(std::int16_t id)> GetPaletteResource;
/// Its windows have none then.
inline constexpr Operation<0x19, 4, void(ColorPalette**)> FreeColorPalette;

/// For a window that is in front already when it gets a palette or new colours: else they show when
/// it comes to the front next.
inline constexpr Operation<0x19, 5, void(DrawingPort*)> ActivatePortPalette;
/// The palette stays the caller's, and may serve several windows. These are redrawn while they are
/// in front, with `all` also in the back.
inline constexpr Operation<0x19, 6, void(DrawingPort*, ColorPalette**, std::uint8_t all)>
    SetPortPalette;
/// The same; negative updates hold the back windows' flag in bit 13, the front window's in bit 14.
inline constexpr Operation<0x19, 7, void(DrawingPort*, ColorPalette**, std::int16_t updates)>
    SetPortPaletteUpdates;
inline constexpr Operation<0x19, 8, ColorPalette**(DrawingPort*)> GetPortPalette;

/// Only the colours. The destination grows when it has too few entries.
inline constexpr Operation<0x19, 9,
                           void(ColorPalette** source, ColorPalette** destination,
                                std::int16_t sourceEntry, std::int16_t destinationEntry,
                                std::int16_t count)>
    CopyPaletteEntries;
inline constexpr Operation<0x19, 10, void(std::int16_t entry)> SetForegroundPaletteEntry;
inline constexpr Operation<0x19, 11, void(std::int16_t entry)> SetBackgroundPaletteEntry;
/// Changes the palette, but nothing on the screen: SetDeviceEntries does that. The drawing error is
/// noPaletteError even so.
inline constexpr Operation<0x19, 12, void(DrawingPort*, std::int16_t entry, const RGBTriple*)>
    AnimatePaletteEntry;
inline constexpr Operation<0x19, 13,
                           void(DrawingPort*, ColorLookupTable**, std::int16_t tableEntry,
                                std::int16_t paletteEntry, std::int16_t count)>
    AnimatePaletteEntries;
inline constexpr Operation<0x19, 14, void(ColorPalette**, std::int16_t entry, RGBTriple* out)>
    GetPaletteEntryColor;
inline constexpr Operation<0x19, 15, void(ColorPalette**, std::int16_t entry, const RGBTriple*)>
    SetPaletteEntryColor;
inline constexpr Operation<0x19, 16,
                           void(ColorPalette**, std::int16_t entry, std::uint16_t* usage,
                                std::uint16_t* tolerance)>
    GetPaletteEntryUsage;
inline constexpr Operation<0x19, 17,
                           void(ColorPalette**, std::int16_t entry, std::uint16_t usage,
                                std::uint16_t tolerance)>
    SetPaletteEntryUsage;
/// In both, the second gets as many entries as the first has.
inline constexpr Operation<0x19, 18,
                           void(ColorLookupTable**, ColorPalette**, std::uint16_t usage,
                                std::uint16_t tolerance)>
    ColorTableToPalette;
inline constexpr Operation<0x19, 19, void(ColorPalette**, ColorLookupTable**)> PaletteToColorTable;
/// Of the current port's palette, on the current device.
inline constexpr Operation<0x19, 20, std::uint32_t(std::int16_t entry)> PaletteEntryToPixelValue;
inline constexpr Operation<0x19, 21, void(GraphicsDevice**)> RestoreDeviceColorTable;
inline constexpr Operation<0x19, 22, void(ColorPalette**, std::int16_t count)> ResizeColorPalette;

inline constexpr Operation<0x19, 23, void(ColorSpec* out)> GetForegroundColorSpec;
inline constexpr Operation<0x19, 24, void(ColorSpec* out)> GetBackgroundColorSpec;
inline constexpr Operation<0x19, 25, void(const ColorSpec*)> SetForegroundColorSpec;
inline constexpr Operation<0x19, 26, void(const ColorSpec*)> SetBackgroundColorSpec;

/// Screens keep their depth: the first does nothing, the second answers parameterError.
inline constexpr Operation<0x19, 27,
                           ErrorCode(GraphicsDevice**, std::int16_t depth, std::int16_t which,
                                     std::int16_t flags)>
    SetDeviceDepth;
inline constexpr Operation<0x19, 28,
                           ErrorCode(GraphicsDevice**, std::int16_t depth, std::int16_t which,
                                     std::int16_t flags)>
    HasDeviceDepth;
inline constexpr Operation<0x19, 29, std::int16_t()> GetPaletteVersion;
/// 1: its windows in the back are redrawn, 2: the front one is, 3: both.
inline constexpr Operation<0x19, 30, void(ColorPalette**, std::uint16_t updates)> SetPaletteUpdates;
inline constexpr Operation<0x19, 31, std::uint16_t(ColorPalette**)> GetPaletteUpdates;

/// Finds a colour between two that the device can show apart from both; it replaces the foreground.
inline constexpr Operation<
    0x19, 32, std::uint8_t(GraphicsDevice**, const RGBTriple* background, RGBTriple* foreground)>
    FindMidpointColor;

}  // namespace lumenfold
