/*
 * Checks how long a thread keeps the screen after BeginScreenAccess: until its matching
 * EndScreenAccess, until the thread ends, or until an exception leaves a drawing call. Second
 * threads draw, change the desktop's mode or try to end the access meanwhile, and the device's
 * lockCount shows what is still held. The tests share the current port, the main screen and the
 * desktop, so what one of them changes has to be put back for the next.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/desktop.h>

#include <atomic>
#include <stdexcept>
#include <thread>

#include "drawing/screen/screen_access.h"
#include "frame/hooks.h"

using namespace lumenfold;

/// One thread holds the screen between its own calls, the other draws: neither waits for good.
TEST(ScreenAccess, OfOneThreadLetsAnotherDrawInTurn) {
  DrawingPort* const port = GetCurrentPort(nullptr);
  std::atomic<bool> drawn = false;
  constexpr int rounds = 50;
  std::thread painter([&] {
    SetCurrentPort(port);
    const RGBTriple color{0x1111, 0x2222, 0x3333};
    for (int i = 0; i < rounds; ++i) SetPixelColor(3, 3, &color);
    drawn = true;
  });
  std::uint8_t* const pixels = (*port->color.map)->base;
  const int rowBytes = (*port->color.map)->bytesPerRow();
  // Goes on past the 50 rounds until the painter is done, so the two contend for as long as it
  // draws; a painter shut out for good would hang the test here.
  for (int i = 0; i < rounds || !drawn; ++i) {
    EXPECT_EQ(BeginScreenAccess(port), noNativeWindowNotice);
    for (int k = 0; k < 8; ++k)  // the painter's pixel lies among these
      pixels[3 * rowBytes + 12 + k] = static_cast<std::uint8_t>(i);
    NewColorSeed();  // any call that wants the library lock
    EXPECT_EQ(EndScreenAccess(port), noError);
  }
  painter.join();
}

TEST(ScreenAccess, EndsWithItsThread) {
  DrawingPort* const port = GetCurrentPort(nullptr);
  // The thread ends while it still holds the screen, so the count of 1 below is the new access
  // alone.
  std::thread([port] { BeginScreenAccess(port); }).join();
  EXPECT_EQ(BeginScreenAccess(port), noNativeWindowNotice);
  EXPECT_EQ((*(*GetMainScreenDevice())->access)->lockCount, 1);
  EXPECT_EQ(EndScreenAccess(port), noError);
}

TEST(ScreenAccess, KeepsTheScreenWhereItIs) {
  namespace desktop = platform::desktop;
  DrawingPort* const port = GetCurrentPort(nullptr);
  const desktop::Mode before = desktop::mode();
  EXPECT_EQ(BeginScreenAccess(port), noNativeWindowNotice);
  std::uint8_t* const pixels = (*port->color.map)->base;
  std::atomic<bool> changed = false;
  std::thread other([&] {
    desktop::setMode({.width = 200, .height = 100, .bitsPerPixel = 16});
    changed = true;
    InitGraphicsDevice(0, 130, GetMainScreenDevice());
  });
  for (int i = 0; i < 200 || !changed; ++i) {
    NewColorSeed();  // lets the other thread in
    std::this_thread::yield();
    ASSERT_EQ((*port->color.map)->base, pixels);
  }
  // Byte 786432 lies past the 40000 that 200 by 100 pixels of 16 bits take, so this write needs
  // the old pixels to be still in place.
  pixels[1024 * 768] = 1;
  EndScreenAccess(port);
  other.join();
  EXPECT_EQ((*GetMainScreenDevice())->rect, (Rectangle{0, 0, 100, 200}));
  desktop::setMode(before);
  CycleScreenAccess(port);
}

TEST(ScreenAccess, EndsWithAnException) {
  DrawingPort* const port = GetCurrentPort(nullptr);
  ScreenAccessRecord& access = **(*GetMainScreenDevice())->access;
  BeginScreenAccess(port);
  BeginScreenAccess(port);
  std::thread([] { hooks::endScreenAccess(); }).join();  // another thread's exception
  EXPECT_EQ(access.lockCount, 2);

  ColorDrawingProcRecord procedures;
  GetDefaultColorDrawingProcs(&procedures);
  procedures.rectangle = [](std::uint8_t, const Rectangle*) { throw std::runtime_error("client"); };
  port->procedures = &procedures;
  constexpr Rectangle any{0, 0, 5, 5};
  // The exception ends both nested accesses at once: the count goes from 2 to 0.
  EXPECT_THROW(PaintRectangle(&any), std::runtime_error);
  // The port must not keep a pointer to the local procedures once the test returns.
  port->procedures = nullptr;
  EXPECT_EQ(access.lockCount, 0);
  std::thread([port] {
    EXPECT_EQ(BeginScreenAccess(port), noNativeWindowNotice);
    EndScreenAccess(port);
  }).join();
}
