/*
 * Describes the surfaces through which a screen's pixels are reached. It matches colour masks to a
 * known layout, measures whether memory is switched in banks, and supplies a GDI surface that is
 * drawn to by the window system alone. That surface remembers the display mode it was made for and
 * reports itself lost once the mode differs.
 */
#include "drawing/screen/screen_surfaces.h"

#include <lumenfold/platform/gdi.h>
#include <lumenfold/platform/windows.h>

#include <algorithm>
#include <chrono>

#include "drawing/ports/pixel_formats.h"
#include "drawing/ports/pixel_maps.h"

namespace lumenfold {
namespace {

// ---- Banked memory

/// The time of reading by turns from two words, in the clock's own unit. The quickest of several
/// runs: others had to wait for the processor.
auto readingTime(const volatile std::uint32_t* one, const volatile std::uint32_t* other) {
  using Clock = std::chrono::steady_clock;
  constexpr int runs = 8, reads = 1000;
  auto quickest = Clock::duration::max();
  for (int run = 0; run < runs; ++run) {
    const auto begin = Clock::now();
    // Volatile makes each read really happen, 2000 in a run, even though the values are dropped.
    for (int i = 0; i < reads; ++i) {
      (void)*one;
      (void)*other;
    }
    quickest = std::min(quickest, Clock::now() - begin);
  }
  return quickest;
}

// ---- GDI

struct ScreenMode {
  std::int32_t width, height, bits;
  friend bool operator==(const ScreenMode&, const ScreenMode&) = default;
};

ScreenMode currentMode() {
  const platform::HDC screen = platform::GetDC(nullptr);
  const auto ask = [screen](platform::DeviceCapability which) {
    return platform::GetDeviceCaps(screen, which);
  };
  // Planes count too: 4 planes of 1 bit make 4 bits.
  const ScreenMode mode{ask(platform::HORZRES), ask(platform::VERTRES),
                        ask(platform::BITSPIXEL) * ask(platform::PLANES)};
  platform::ReleaseDC(nullptr, screen);
  return mode;
}

class GdiSurface final : public ScreenSurface {
 public:
  explicit GdiSurface(const ScreenMode& mode) : mode_(mode) {
    // There is no address to draw at, and the flags below send all work through the window system.
    base = reinterpret_cast<std::uint8_t*>(Word{-1});
    rowBytes = static_cast<std::int32_t>(
        std::min<std::int64_t>(wordRowBytes(mode.width, mode.bits), rowBytesEnd - 4));
    width = mode.width;
    height = mode.height;
    if (mode.bits > 1) format = usualFormat(mode.bits);
    depth = bitsPerPixel(format);
    flags = accessFlag::windowSystemOnly | accessFlag::bracketed | accessFlag::gdi;
  }
  /// Nothing to lock: it only has to be the same screen still.
  ErrorCode lock() override {
    // The mode is compared first, so leaving an unsupported mode counts as a loss, which gets the
    // main screen reopened, and not as a refusal.
    if (currentMode() != mode_) return surfaceLostError;
    return format ? noError : surfaceRefusedError;
  }
  // Asks again, so a mode changed during drawing shows at the end of the access.
  ErrorCode unlock() override { return lock(); }

 private:
  ScreenMode mode_;
};

}  // namespace

bool describeSurface(ScreenSurface& surface, std::uint32_t bits, std::uint32_t redMask,
                     std::uint32_t greenMask, std::uint32_t blueMask) {
  const ScreenPixelLayout* layout = findScreenLayout(bits, redMask, greenMask, blueMask);
  // rowBytes must be set beforehand. On failure the surface is unchanged; on success depth may
  // differ from bits, as 15 bits give depth 16.
  if (!layout || surface.rowBytes <= 0 || surface.rowBytes >= rowBytesEnd) return false;
  surface.depth = layout->depth;
  surface.format = layout->format;
  return true;
}

bool isBankedMemory(const ScreenSurface& surface) {
  if (!surface.base) return true;
  constexpr std::int32_t bankSize = 0x10000;
  constexpr int muchSlower = 8;
  // The second word lies 65536 bytes in, so at least 65540 are needed. 320 bytes by 200 rows make
  // 64000, too few for a second bank.
  if (std::int64_t{surface.rowBytes} * surface.height < bankSize + 4) return false;
  const auto* here = reinterpret_cast<const volatile std::uint32_t*>(surface.base);
  const auto* there = reinterpret_cast<const volatile std::uint32_t*>(surface.base + bankSize);
  // Alternating between banks forces a switch at each read, while the same word twice needs none.
  // The division truncates: 800 ticks against 99 are banked, against 100 they aren't.
  return readingTime(here, there) / muchSlower > readingTime(here, here);
}

ScreenSurfacePointer openGdiScreen() {
  auto surface = std::make_unique<GdiSurface>(currentMode());
  if (surface->format == 0) {
    platform::MessageBoxA(nullptr,
                          " LFML does not support the current Display Setting. Please change your "
                          "Display Setting and restart this application.",
                          "   Display Settings Error ", platform::MB_ICONHAND);
  }
  // Handed out even after the message; its lock then refuses access.
  return surface;
}

}  // namespace lumenfold
