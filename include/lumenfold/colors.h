// Colour tables, colour matching and the port's two colours.
#pragma once

#include <lumenfold/calls.h>

namespace lumenfold {

struct ColorEntry {
  std::uint16_t value;  // device tables: bit 7 protected, bit 6 reserved, high byte the owner's id
  RGBTriple color;
};

struct ColorLookupTable {
  std::uint32_t seed;  // names the contents: whoever changes them takes a NewColorSeed
  std::uint16_t flags;
  std::int16_t lastIndex;
  ColorEntry entries[];
};

inline constexpr std::uint16_t entriesInIndexOrder = 0x8000;
inline constexpr std::uint16_t entriesNamePaletteEntries = 0x4000;

/// Maps each cell of the RGB cube to the table entry nearest to it. `cells` has
/// 2^(3 * resolution) bytes; an InverseTableTail follows them.
struct InverseColorTable {
  std::uint32_t seed;
  std::uint16_t resolution;  // bits of a component, 3 to 5
  std::uint8_t cells[];
};

struct InverseTableTail {
  std::int16_t sharedCells;  // entries that found their cell taken
  std::uint16_t flags;       // bit 15: grey table
  std::uint16_t reserved;
  std::uint8_t links[256];  // next entry of the same cell; grey table: level to index
  std::uint8_t greyLevels[256];
};

/// Client procedures that match or complement colours; they answer whether they did.
using ColorSearchProc = std::uint8_t (*)(RGBTriple* color, std::uint32_t* pixelValue);
using ColorComplementProc = std::uint8_t (*)(RGBTriple* color);

/// The colour constants of one-bit ports.
enum ColorConstant : std::int32_t {
  blackColor = 33,
  yellowColor = 69,
  magentaColor = 137,
  redColor = 205,
  cyanColor = 273,
  greenColor = 341,
  blueColor = 409,
  whiteColor = 30,
};

/// Which entries of a device's table are meant: the last place, then the indices.
struct ColorEntryRequest {
  std::int16_t last;
  std::int16_t indices[];
};

// The current port's two colours
inline constexpr Operation<0x1e, 34, void(std::int32_t constant)> SetForeColorConstant;
inline constexpr Operation<0x1e, 35, void(std::int32_t constant)> SetBackColorConstant;
/// On 1 and 2 bits, a colour that would look like the background is drawn as its opposite. For such
/// a page draw in 32 bits, and copy with ditherCopy.
inline constexpr Operation<0x1e, 155, void(const RGBTriple*)> SetForegroundRGB;
inline constexpr Operation<0x1e, 156, void(const RGBTriple*)> SetBackgroundRGB;
inline constexpr Operation<0x1e, 160, void(RGBTriple* out)> GetForegroundRGB;
inline constexpr Operation<0x1e, 161, void(RGBTriple* out)> GetBackgroundRGB;

inline constexpr Operation<0x1e, 167, void(ColorLookupTable**)> DisposeColorTable;
/// A table of the caller's own: a resource's, or else the standard one that the number names, such
/// as 8 for the colours of 8 bits. Null, with the drawing error, when there is none.
inline constexpr Operation<0x1e, 168, ColorLookupTable**(std::int16_t id)> GetColorTableResource;
inline constexpr Operation<0x1e, 178, std::uint32_t()> NewColorSeed;

// What colours are on the current device
/// On 16 bits five of each colour, also where the screen's own pixels have six of green.
inline constexpr Operation<0x1e, 189, std::uint32_t(const RGBTriple*)> ColorToPixelValue;
inline constexpr Operation<0x1e, 190, void(std::uint32_t pixelValue, RGBTriple* out)>
    PixelIndexToColor;
inline constexpr Operation<0x1e, 191, void(RGBTriple*)> ComplementColor;
inline constexpr Operation<0x1e, 192, std::uint8_t(const RGBTriple*)> IsRealizableColor;
inline constexpr Operation<
    0x1e, 193, void(ColorLookupTable**, std::int16_t resolution, std::uint8_t matchInsideTable)>
    ComputeTablePixelValues;
/// Null table or inverse table: the current device's. Resolution 0: the device's, or 4.
inline constexpr Operation<0x1e, 194,
                           void(ColorLookupTable**, InverseColorTable**, std::int16_t resolution)>
    BuildInverseTable;

/// The current device asks the newest procedure first.
inline constexpr Operation<0x1e, 195, void(ColorSearchProc)> AddColorSearchProc;
inline constexpr Operation<0x1e, 196, void(ColorComplementProc)> AddColorComplementProc;
inline constexpr Operation<0x1e, 197, void(ColorSearchProc)> RemoveColorSearchProc;
inline constexpr Operation<0x1e, 198, void(ColorComplementProc)> RemoveColorComplementProc;

// Entries of the current device's own table, which must be an indexed one
inline constexpr Operation<0x1e, 199, void(std::int16_t id)> SetDeviceClientId;
inline constexpr Operation<0x1e, 200, void(std::int16_t index, std::uint8_t protect)>
    ProtectDeviceEntry;
inline constexpr Operation<0x1e, 201, void(std::int16_t index, std::uint8_t reserve)>
    ReserveDeviceEntry;
/// `last` is the last place in the array. With a start of -1 each goes where its value says. The
/// screen keeps ten colours of its own at either end, and moves the others when those are to
/// change: to fade, change entries 10 to 245.
inline constexpr Operation<0x1e, 202, void(std::int16_t start, std::int16_t last, ColorEntry*)>
    SetDeviceEntries;
/// Null is the device's table: the source when saving, the destination when restoring. What is
/// saved into takes the size that it needs.
inline constexpr Operation<
    0x1e, 203, void(ColorLookupTable** source, ColorLookupTable** destination, ColorEntryRequest*)>
    SaveDeviceEntries;
inline constexpr Operation<
    0x1e, 204, void(ColorLookupTable** source, ColorLookupTable** destination, ColorEntryRequest*)>
    RestoreDeviceEntries;

}  // namespace lumenfold
