/*
 * Checks cursors by comparing desktop pictures taken with and without the cursor, and by comparing
 * the system's cursor handles before and after a call to tell whether a new one was made.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/desktop.h>
#include <lumenfold/platform/input.h>

using namespace lumenfold;
namespace desktop = platform::desktop;

namespace {

/// Two rows, each with four pixels of every kind: clear, black, inverting, white.
constexpr CursorImage sample{
    .image = {0x0F, 0xF0, 0x0F, 0xF0}, .mask = {0x0F, 0x0F, 0x0F, 0x0F}, .hotSpot = {1, 2}};

}  // namespace

TEST(Cursors, ShowTheirFourKindsOfPixelsAroundTheHotSpot) {
  // The pair has to leave the cursor showing, or the picture with it would match the one without.
  ShowMouseCursor();
  HideMouseCursor();
  desktop::moveMouse(400, 300);
  SetCursorImage(&sample);
  const desktop::Image without = desktop::picture(), with = desktop::picture(true);
  int wrong = 0;
  for (int v = 0; v < 40; ++v)
    for (int h = 0; h < 40; ++h) {
      // The hot spot, row 1 and column 2, lies on the mouse, so the image starts at (398, 299).
      const int x = 400 - 2 + h, y = 300 - 1 + v;
      const std::uint32_t screen = without.at(x, y);
      // Image and mask bits choose the kind: 0/0 keeps the screen, 1/1 is black, 1/0 inverts and
      // 0/1 is white, in runs of four columns.
      const std::uint32_t byKind[] = {screen, 0x000000, screen ^ 0xFFFFFF, 0xFFFFFF};
      const int kind = v < 2 && h < 16 ? h / 4 : 0;
      wrong += with.at(x, y) != byKind[kind];
    }
  EXPECT_EQ(wrong, 0);
  EXPECT_EQ(GetCursorBusyFlag(), 0);
}

TEST(Cursors, AreMadeAnewOnlyWhenTheyChangeOrTheMouseHasMoved) {
  desktop::moveMouse(10, 10);
  SetCursorImage(&sample);
  const platform::HCURSOR first = platform::GetCursor();
  SetCursorImage(&sample);
  EXPECT_EQ(platform::GetCursor(), first);
  desktop::moveMouse(11, 10);
  SetCursorImage(&sample);
  EXPECT_NE(platform::GetCursor(), first);

  CursorImage shifted = sample;
  shifted.hotSpot.h = 5;
  const platform::HCURSOR second = platform::GetCursor();
  SetCursorImage(&shifted);
  EXPECT_NE(platform::GetCursor(), second);

  ColorCursor cursor{.oneBitCursor = {.image = {1}, .mask = {1}}};
  ColorCursor* record = &cursor;
  const platform::HCURSOR before = platform::GetCursor();
  SetColorCursor(&record);
  EXPECT_NE(platform::GetCursor(), before);
}

TEST(Cursors, HideAsOftenAsTheyWereHidden) {
  desktop::moveMouse(400, 300);
  SetCursorImage(&sample);
  const auto shows = [] { return desktop::picture(true).pixels != desktop::picture().pixels; };
  HideMouseCursor();
  HideMouseCursor();
  ShowMouseCursor();
  // Two hides need two shows, so after the first the cursor is still hidden.
  EXPECT_FALSE(shows());
  ShowMouseCursor();
  EXPECT_TRUE(shows());
}
