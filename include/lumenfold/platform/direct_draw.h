// Direct access to the screen's memory. <lumenfold/display.h> lends the library's object, and takes
// one of the client's own, or its surface.
#pragma once

#include <lumenfold/platform/gdi_types.h>

namespace lumenfold::platform {

inline constexpr std::int32_t DD_OK = 0;
inline constexpr std::int32_t DDERR_INVALIDPARAMS = static_cast<std::int32_t>(0x80070057);
inline constexpr std::int32_t DDERR_UNSUPPORTED = static_cast<std::int32_t>(0x80004001);
inline constexpr std::int32_t DDERR_NOTLOCKED = static_cast<std::int32_t>(0x88760248);
inline constexpr std::int32_t DDERR_SURFACELOST = static_cast<std::int32_t>(0x887601C2);

inline constexpr std::uint32_t DDSD_CAPS = 1;
inline constexpr std::uint32_t DDSD_HEIGHT = 2;
inline constexpr std::uint32_t DDSD_WIDTH = 4;
inline constexpr std::uint32_t DDSD_PITCH = 8;
inline constexpr std::uint32_t DDSD_PIXELFORMAT = 0x1000;
inline constexpr std::uint32_t DDSCAPS_PRIMARYSURFACE = 0x200;
inline constexpr std::uint32_t DDSCL_NORMAL = 8;
inline constexpr std::uint32_t DDLOCK_WAIT = 1;

struct DDPIXELFORMAT {
  std::uint32_t dwSize, dwFlags, dwFourCC, dwRGBBitCount, dwRBitMask, dwGBitMask, dwBBitMask;
};

struct DDSURFACEDESC {
  std::uint32_t dwSize = sizeof(DDSURFACEDESC);
  std::uint32_t dwFlags = 0;
  std::uint32_t dwHeight = 0;
  std::uint32_t dwWidth = 0;
  std::int32_t lPitch = 0;
  void* lpSurface = nullptr;
  DDPIXELFORMAT ddpfPixelFormat = {};
  std::uint32_t ddsCaps = 0;
};

/// Clients may bring surfaces of their own. Release answers how many references are left.
class IDirectDrawSurface {
 public:
  virtual std::uint32_t AddRef() = 0;
  virtual std::uint32_t Release() = 0;
  virtual std::int32_t GetSurfaceDesc(DDSURFACEDESC* description) = 0;
  /// Null: the whole surface. Its address is the same at every lock, until it is lost.
  virtual std::int32_t Lock(const RECT* area, DDSURFACEDESC* description, std::uint32_t flags,
                            void* event) = 0;
  virtual std::int32_t Unlock(void* address) = 0;

 protected:
  ~IDirectDrawSurface() = default;
};

class IDirectDraw {
 public:
  virtual std::uint32_t AddRef() = 0;
  virtual std::uint32_t Release() = 0;
  virtual std::int32_t SetCooperativeLevel(HWND window, std::uint32_t flags) = 0;
  /// The primary surface is the desktop's memory. It may be released after its object.
  virtual std::int32_t CreateSurface(const DDSURFACEDESC* wanted, IDirectDrawSurface** surface,
                                     void* aggregate) = 0;
  /// Surfaces made before are lost then.
  virtual std::int32_t SetDisplayMode(std::uint32_t width, std::uint32_t height,
                                      std::uint32_t bitsPerPixel) = 0;

 protected:
  ~IDirectDraw() = default;
};

/// "DirectDrawCreate" of the module "ddraw.dll". Only the default driver (null) exists.
using DirectDrawCreateProcedure = std::int32_t (*)(const void* driver, IDirectDraw** object,
                                                   void* aggregate);

}  // namespace lumenfold::platform
