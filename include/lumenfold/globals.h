// The toolbox's process-wide settings, as far as clients read and change them. Handles, regions and
// records that are answered stay the library's.
#pragma once

#include <lumenfold/calls.h>

namespace lumenfold {

// Declared without a definition because only a pointer to it is answered here; code that reads its
// fields or needs its size has to include the full type.
struct ToolboxWindow;

/// State that subsystems hang on the block; its fields are their own.
struct ExtendedGlobals {
  // All five are untyped, so the compiler can't catch a cast to the wrong subsystem's type. None
  // has an initial value: a record declared locally holds indeterminate pointers until they are
  // set.
  void* capabilityTable;
  void* sound;
  void* imageCompression;
  void* drawing;
  void* movies;
};

// The second numbers follow no order, since the list is grouped by subject; look through the whole
// list before taking one for a new entry.
inline constexpr Operation<0x14, 11, Word()> GetCurrentZoneTokenGlobal;
inline constexpr Operation<0x14, 93, Word()> GetApplicationZoneTokenGlobal;
inline constexpr Operation<0x14, 96, void(Word token)> SetSharedZoneTokenGlobal;
inline constexpr Operation<0x14, 18, void(Word value)> SetClientLongGlobal;
inline constexpr Operation<0x14, 75, std::int16_t()> GetClientWordGlobal;
// Signed 16 bits, as in the getter: 40000 becomes -25536 and reads back negative.
inline constexpr Operation<0x14, 76, void(std::int16_t value)> SetClientWordGlobal;
/// Reads the clock, keeps the tick count and answers it.
inline constexpr Operation<0x14, 25, std::uint32_t()> UpdateTickCountGlobal;
inline constexpr Operation<0x14, 107, std::int32_t()> GetDoubleClickTimeGlobal;
inline constexpr Operation<0x14, 366, std::int16_t()> GetSystemVersionGlobal;
inline constexpr Operation<0x14, 367, ExtendedGlobals*()> GetExtendedGlobalsRecord;

inline constexpr Operation<0x14, 141, void*()> GetScreenBaseAddressGlobal;
inline constexpr Operation<0x14, 143, GraphicsDevice**()> GetMainDeviceGlobal;
inline constexpr Operation<0x14, 145, GraphicsDevice**()> GetDeviceListGlobal;
inline constexpr Operation<0x14, 311, GraphicsDevice**()> GetThreadCurrentDeviceEntry;
inline constexpr Operation<0x14, 369, GraphicsDevice**()> GetCursorDeviceGlobal;
inline constexpr Operation<0x14, 149, std::uint8_t()> GetCursorBusyFlag;
inline constexpr Operation<0x14, 372, std::int16_t()> GetCursorShieldCountGlobal;
inline constexpr Operation<0x14, 373, void(const Rectangle*)> SetCursorShieldRectGlobal;
// Rectangles and colours are written to storage the caller provides, unlike the devices and
// regions, which are answered as pointers to the library's own.
inline constexpr Operation<0x14, 370, void(Rectangle* out)> GetShieldAuxRectGlobal;
inline constexpr Operation<0x14, 371, std::uint8_t()> GetScreenStateByteGlobal;
inline constexpr Operation<0x14, 374, void(ErrorCode)> SetDrawingErrorGlobal;
inline constexpr Operation<0x14, 375, void(RGBTriple* out)> GetDefaultForeColorGlobal;
inline constexpr Operation<0x14, 376, void(RGBTriple* out)> GetDefaultBackColorGlobal;

inline constexpr Operation<0x14, 191, ToolboxWindow*()> GetWindowListGlobal;
inline constexpr Operation<0x14, 198, ScanRegion**()> GetDesktopRegionGlobal;
inline constexpr Operation<0x14, 225, Handle()> GetMenuListGlobal;
inline constexpr Operation<0x14, 301, std::int16_t()> GetMenuBarHeightGlobal;
inline constexpr Operation<0x14, 302, void(std::int16_t)> SetMenuBarHeightGlobal;
inline constexpr Operation<0x14, 194, std::int16_t()> GetFullScreenSavedWordGlobal;
inline constexpr Operation<0x14, 195, void(std::int16_t)> SetFullScreenSavedWordGlobal;

inline constexpr Operation<0x14, 241, std::int16_t()> GetSystemResourceFileGlobal;
inline constexpr Operation<0x14, 245, std::uint8_t()> GetResourceLoadFlagGlobal;
// The answer is the recorded error itself, so it doesn't tell separately whether this call went
// well.
inline constexpr Operation<0x14, 247, ErrorCode()> GetResourceErrorGlobal;

// A Word, not a typed pointer: both sides have to agree on what it holds.
inline constexpr Operation<0x14, 279, Word()> GetImageCompressionGlobalsGlobal;
inline constexpr Operation<0x14, 280, void(Word)> SetImageCompressionGlobalsGlobal;
// The parameter has 8 bits, so 256 would arrive as 0; reduce a wider count or mask to 0 or 1
// first.
inline constexpr Operation<0x14, 368, void(std::uint8_t)> SetSoundActiveGlobal;

}  // namespace lumenfold
