// Somebody looks at the screen, or moves windows, while others draw straight into its memory.

#include <gtest/gtest.h>
#include <lumenfold/platform/desktop.h>
#include <lumenfold/platform/direct_draw.h>
#include <lumenfold/platform/windows.h>

#include <algorithm>
#include <atomic>
#include <thread>

#include "platform/system/modules.h"
#include "platform/user/screen_copy.h"
#include "support/native_windows.h"

using namespace lumenfold::platform;

namespace {

/// The desktop's memory, as a client draws into it.
class Surface {
 public:
  Surface() {
    const auto create = reinterpret_cast<DirectDrawCreateProcedure>(
        GetProcAddress(LoadLibraryA("ddraw.dll"), "DirectDrawCreate"));
    create(nullptr, &object_, nullptr);
    DDSURFACEDESC wanted;
    wanted.dwFlags = DDSD_CAPS;
    wanted.ddsCaps = DDSCAPS_PRIMARYSURFACE;
    object_->CreateSurface(&wanted, &surface_, nullptr);
  }
  ~Surface() {
    surface_->Release();
    object_->Release();
  }
  Surface(const Surface&) = delete;

  void lock() { surface_->Lock(nullptr, &memory_, DDLOCK_WAIT, nullptr); }
  void unlock() { surface_->Unlock(nullptr); }
  void fill(unsigned first, unsigned last, std::uint8_t level) {
    const std::size_t rowBytes = static_cast<std::size_t>(memory_.lPitch);
    std::fill_n(static_cast<std::uint8_t*>(memory_.lpSurface) + first * rowBytes,
                (last - first) * rowBytes, level);
  }

 private:
  IDirectDraw* object_ = nullptr;
  IDirectDrawSurface* surface_ = nullptr;
  DDSURFACEDESC memory_;
};

constexpr unsigned height = 768;

}  // namespace

TEST(DirectDrawing, IsSeenWhenItIsWhole) {
  std::atomic<bool> looking = false, done = false;
  std::thread painter([&] {
    Surface surface;
    for (int frame = 1; frame <= 20; ++frame) {
      surface.lock();
      surface.fill(height / 2, height, static_cast<std::uint8_t>(frame));
      while (!looking) std::this_thread::yield();
      for (int i = 0; i < 100; ++i) std::this_thread::yield();
      surface.fill(0, height / 2, static_cast<std::uint8_t>(frame));
      surface.unlock();
    }
    done = true;
  });
  while (!done) {
    ScreenCopy copy;
    looking = true;
    copy.refresh();
    looking = false;
    const auto& pixels = copy.image().pixels;
    EXPECT_EQ(std::ranges::count(pixels, pixels.front()), std::ssize(pixels));
  }
  painter.join();
}

TEST(DirectDrawing, ThatTakesLongStopsNobody) {
  const HWND window = CreateWindowExA(0, paperClass(), "", WS_POPUP | WS_VISIBLE, 10, 10, 20, 20,
                                      nullptr, nullptr, nullptr, nullptr);
  Surface surface;
  surface.lock();
  surface.fill(0, height, 1);
  std::thread([window] {
    ScreenCopy copy;
    copy.refresh();
    EXPECT_EQ(copy.image().at(500, 500), 0x010101u);
    SetWindowPos(window, nullptr, 300, 300, 0, 0, SWP_NOSIZE | SWP_NOZORDER);
  }).join();
  surface.unlock();
  EXPECT_EQ(desktop::picture().at(310, 310), 0x010101u);
  DestroyWindow(window);
}
