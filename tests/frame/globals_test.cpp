/*
 * Checks what the globals read before anything is written to them, that values pass unchanged
 * through the accessors, and that the current-device entry belongs to one thread. The globals are
 * shared state, so the starting values are checked ahead of the writes.
 */
#include "frame/globals.h"

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <thread>

#include "frame/threads/threads.h"

using namespace lumenfold;

TEST(Globals, StartWithTheirValuesOrAllOnes) {
  EXPECT_EQ(GetSystemVersionGlobal(), 0x0700);
  EXPECT_EQ(GetDoubleClickTimeGlobal(), 32);
  EXPECT_EQ(GetCurrentZoneTokenGlobal(), -1);
  EXPECT_EQ(GetClientWordGlobal(), -1);
  EXPECT_EQ(globals().depth32Mode, 0xFF);
  EXPECT_EQ(globals().keyMap[7], 0);
  EXPECT_EQ(GetScreenStateByteGlobal(), 0);
  EXPECT_EQ(GetMenuBarHeightGlobal(), 0);
  Rectangle shield{1, 2, 3, 4};
  GetShieldAuxRectGlobal(&shield);
  EXPECT_EQ(shield, Rectangle{});

  SetClientWordGlobal(-300);
  EXPECT_EQ(GetClientWordGlobal(), -300);
  const std::uint32_t now = UpdateTickCountGlobal();
  EXPECT_EQ(static_cast<std::uint32_t>(globals().tickCount), now);
  globals().defaultForeColor = {1, 2, 3};
  // The second colour is a guard: a getter that wrote more than one triple would change it.
  RGBTriple colors[2] = {{}, {7, 8, 9}};
  GetDefaultForeColorGlobal(&colors[0]);
  EXPECT_EQ(colors[0], (RGBTriple{1, 2, 3}));
  EXPECT_EQ(colors[1], (RGBTriple{7, 8, 9}));
}

TEST(Globals, EachThreadHasItsOwnDevice) {
  GraphicsDevice *mine = nullptr, *other = nullptr;
  setThreadCurrentDevice(&mine);
  std::thread([&] {
    setThreadCurrentDevice(&other);
    EXPECT_EQ(GetThreadCurrentDeviceEntry(), &other);
  }).join();
  EXPECT_EQ(GetThreadCurrentDeviceEntry(), &mine);
  // Restores the unset mark, since mine dies with this test.
  setThreadCurrentDevice(unsetForThread<GraphicsDevice *>());
}
