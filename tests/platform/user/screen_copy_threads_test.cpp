// Somebody looks at the screen, or moves windows, while others draw straight into its memory.

#include <gtest/gtest.h>
#include <lumenfold/platform/clock.h>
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

  // Fills memory_ with the address, pitch and height that fillHalf and isFilledWith use, so both
  // belong between lock and unlock.
  void lock() { surface_->Lock(nullptr, &memory_, DDLOCK_WAIT, nullptr); }
  void unlock() { surface_->Unlock(nullptr); }
  void fillHalf(bool lower, std::uint8_t level) {
    // Counts whole rows of lPitch bytes, whatever lies at their ends included. The two halves
    // cover everything only if the height is even.
    const std::size_t half = memory_.dwHeight / 2 * static_cast<std::size_t>(memory_.lPitch);
    std::fill_n(static_cast<std::uint8_t*>(memory_.lpSurface) + (lower ? half : 0), half, level);
  }
  bool isFilledWith(std::uint8_t level) const {
    const auto* const bytes = static_cast<const std::uint8_t*>(memory_.lpSurface);
    const std::size_t size = memory_.dwHeight * static_cast<std::size_t>(memory_.lPitch);
    return std::all_of(bytes, bytes + size, [level](std::uint8_t each) { return each == level; });
  }

 private:
  IDirectDraw* object_ = nullptr;
  IDirectDrawSurface* surface_ = nullptr;
  DDSURFACEDESC memory_;
};

/// Fills the screen without a pause, each time with another colour.
class Painter {
 public:
  // Returns once the first frame is half drawn, so a test never starts before there is something
  // to disturb.
  Painter() { painting_.wait(false); }
  ~Painter() {
    done_ = true;
    thread_.join();
  }
  Painter(const Painter&) = delete;

 private:
  void paint() {
    Surface surface;
    for (std::uint8_t frame = 0; !done_; ++frame) {
      surface.lock();
      surface.fillHalf(false, frame);
      // Set between the halves and under the lock: whoever is woken here finds a picture of two
      // colours if it doesn't wait for unlock.
      painting_ = true;
      painting_.notify_one();
      surface.fillHalf(true, frame);
      // Fails if anybody else wrote into the memory during the lock.
      EXPECT_TRUE(surface.isFilledWith(frame));
      surface.unlock();
    }
  }

  std::atomic<bool> painting_ = false, done_ = false;
  // Declared last, because the thread starts at once and uses the flags above.
  std::thread thread_{[this] { paint(); }};
};

/// On a stopped clock, or whoever waits for the painter loses patience when the machine is busy.
class DirectDrawing : public testing::Test {
 protected:
  DirectDrawing() { desktop::setMode({320, 200}); }
  ~DirectDrawing() override { desktop::setMode({}); }

  const StoppedClock stopped_;
};

}  // namespace

TEST_F(DirectDrawing, IsSeenWhenItIsWhole) {
  const Painter painter;
  for (int look = 0; look < 50; ++look) {
    ScreenCopy copy;
    copy.refresh();
    const auto& pixels = copy.image().pixels;
    // One pixel of another colour would mean that the copy was taken between two halves.
    EXPECT_EQ(std::ranges::count(pixels, pixels.front()), std::ssize(pixels));
  }
}

TEST_F(DirectDrawing, IsLeftAloneByWhoeverDrawsInAWindow) {
  const Painter painter;
  const HDC context = GetDC(nullptr);
  for (int round = 0; round < 50; ++round) {
    // Odd rounds overwrite the screen and even ones invert what is there. Nothing is checked here:
    // the painter notices if any of it lands in a frame it is still drawing.
    PatBlt(context, 0, 0, 320, 200, round % 2 ? WHITENESS : DSTINVERT);
    TextOutA(context, 10, 10, "Text", 4);
    GetPixel(context, 10, 10);
  }
  ReleaseDC(nullptr, context);
}

TEST(SlowDirectDrawing, StopsNobody) {
  const HWND window = CreateWindowExA(0, paperClass(), "", WS_POPUP | WS_VISIBLE, 10, 10, 20, 20,
                                      nullptr, nullptr, nullptr, nullptr);
  Surface surface;
  // Held until the other thread has ended. If the copy or the move waited for the lock, join would
  // never return.
  surface.lock();
  surface.fillHalf(false, 1);
  surface.fillHalf(true, 1);
  std::thread([window] {
    ScreenCopy copy;
    copy.refresh();
    EXPECT_EQ(copy.image().at(500, 500), 0x010101u);
    SetWindowPos(window, nullptr, 300, 300, 0, 0, SWP_NOSIZE | SWP_NOZORDER);
  }).join();
  surface.unlock();
  // The window now covers 300 to 320 both ways, and the level drawn into the memory still shows
  // there.
  EXPECT_EQ(desktop::picture().at(310, 310), 0x010101u);
  DestroyWindow(window);
}
