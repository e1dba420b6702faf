// Graphics devices: the places that pixels can go, screens and offscreen worlds alike.
#pragma once

#include <lumenfold/colors.h>
#include <lumenfold/pixel_maps.h>

namespace lumenfold {

struct DeviceColorProcChain;  // client procedures, newest first
struct ScreenAccessRecord;    // direct access to the device's surface

inline constexpr std::uint16_t indexedDevice = 0, directDevice = 2;  // GraphicsDevice::type

/// GraphicsDevice::mode.
namespace deviceMode {
inline constexpr std::int32_t none = -1, oneBit = 128, color = 131;
}

struct GraphicsDevice {
  std::int16_t reference;
  std::uint16_t clientId;
  std::uint16_t type;
  InverseColorTable** inverseTable;
  std::uint16_t resolution;  // of the inverse table; 0: the usual 4
  DeviceColorProcChain** searchChain;
  DeviceColorProcChain** complementChain;
  std::uint16_t flags;
  PixelMap** map;
  Word referenceValue;  // the owner's
  GraphicsDevice** next;
  Rectangle rect;  // global
  std::int32_t mode;
  std::uint16_t cursorWord, cursorDepth;
  Handle cursorBuffers[2];
  ScreenAccessRecord** access;
};

namespace deviceFlag {
inline constexpr int color = 0, onDevice = 8, ownsRect = 10, mainScreen = 11, listed = 13,
                     offscreen = 14, screen = 15;
}

using DeviceProc = void (*)(std::int16_t pixelSize, std::int16_t flags, GraphicsDevice**,
                            Word data);

/// Describes the screen's pixels, or no pixels yet with `deviceMode::none`. Null without memory; a
/// screen that can't be used leaves an error as the drawing result and a device without pixels.
inline constexpr Operation<0x1e, 185, GraphicsDevice**(std::int16_t reference, std::int32_t mode)>
    NewGraphicsDevice;
inline constexpr Operation<0x1e, 184,
                           ErrorCode(std::int16_t reference, std::int32_t mode, GraphicsDevice**)>
    InitGraphicsDevice;
inline constexpr Operation<0x1e, 186, void(GraphicsDevice**)> DisposeGraphicsDevice;
inline constexpr Operation<0x1e, 187, void(GraphicsDevice**)> SetCurrentDevice;
inline constexpr Operation<0x1e, 188, GraphicsDevice**()> GetCurrentDevice;
inline constexpr Operation<0x1e, 179, GraphicsDevice**()> GetDeviceListHead;
inline constexpr Operation<0x1e, 180, GraphicsDevice**()> GetMainScreenDevice;
inline constexpr Operation<0x1e, 181, GraphicsDevice**(GraphicsDevice**)> GetNextDeviceInList;
inline constexpr Operation<0x1e, 182, std::uint8_t(GraphicsDevice**, std::int16_t bit)>
    TestDeviceFlag;
inline constexpr Operation<0x1e, 183, void(GraphicsDevice**, std::int16_t bit, std::uint8_t on)>
    SetDeviceFlag;
inline constexpr Operation<0x1e, 177, GraphicsDevice**(const Rectangle* global)>
    GetDeepestDeviceInRect;
/// Options: 1 each device by itself, 2 merge whatever the colour tables, 4 leave the visible
/// region.
inline constexpr Operation<0x1e, 207,
                           void(ScanRegion**, DeviceProc, Word data, std::uint32_t options)>
    ForEachDeviceInRegion;
inline constexpr Operation<0x1e, 208,
                           void(ScanRegion**, DeviceProc, Word data, std::uint32_t options)>
    ForEachDeviceInRegionAlt;

}  // namespace lumenfold
