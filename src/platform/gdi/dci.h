// The older road to the screen's memory: six entry points of the module "dciman32.dll", each found
// under the name of its type without "Procedure".
#pragma once

#include <lumenfold/platform/gdi_types.h>

namespace lumenfold::platform {

struct DCISURFACEINFO {
  std::uint32_t dwSize;
  std::uint32_t dwMask[3];  // red, green, blue
  std::uint32_t dwBitCount;
  std::uint32_t dwWidth, dwHeight;
  std::int32_t lStride;
  std::uintptr_t dwOffSurface;  // address of the first row
};

inline constexpr std::int32_t DCI_OK = 0;
inline constexpr std::int32_t DCI_FAIL_GENERIC = -1;
inline constexpr std::int32_t DCI_ERR_SURFACEISOBSCURED = -16;

using DCIOpenProviderProcedure = HDC (*)();
using DCICloseProviderProcedure = void (*)(HDC provider);
using DCICreatePrimaryProcedure = std::int32_t (*)(HDC provider, DCISURFACEINFO** surface);
/// Negative once the desktop's mode has changed.
using DCIBeginAccessProcedure = std::int32_t (*)(DCISURFACEINFO* surface, std::int32_t x,
                                                 std::int32_t y, std::int32_t width,
                                                 std::int32_t height);
using DCIEndAccessProcedure = void (*)(DCISURFACEINFO* surface);
using DCIDestroyProcedure = void (*)(DCISURFACEINFO* surface);

}  // namespace lumenfold::platform
