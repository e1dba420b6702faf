// Several threads draw, each with objects of its own, while windows move.

#include <gtest/gtest.h>
#include <lumenfold/platform/desktop.h>
#include <lumenfold/platform/gdi.h>
#include <lumenfold/platform/windows.h>

#include <thread>
#include <vector>

#include "support/native_windows.h"

using namespace lumenfold::platform;

TEST(GdiThreads, DrawTogetherOnOneDesktop) {
  // The windows of the threads lie side by side in the upper 50 rows, 200 pixels across. The
  // moving window stays between rows 200 and 274, so it never covers the corners checked at the
  // end.
  constexpr int threads = 4, rounds = 25, size = 50;
  desktop::setMode({320, 300});
  const HWND cover = CreateWindowExA(0, paperClass(), "", WS_POPUP | WS_VISIBLE, 0, 200, size, size,
                                     nullptr, nullptr, nullptr, nullptr);
  std::vector<std::thread> running;
  for (int number = 0; number < threads; ++number)
    running.emplace_back([number] {
      const HWND window = CreateWindowExA(0, paperClass(), "", WS_POPUP | WS_VISIBLE, number * size,
                                          0, size, size, nullptr, nullptr, nullptr, nullptr);
      const COLORREF color = RGB(50 * number, 255, 0);
      for (int round = 0; round < rounds; ++round) {
        const HDC context = GetDC(window), memory = CreateCompatibleDC(context);
        const HBITMAP bitmap = CreateCompatibleBitmap(context, size, size);
        const HBRUSH brush = CreateSolidBrush(color);
        const RECT all{0, 0, size, size};
        const HGDIOBJ before = SelectObject(memory, bitmap);
        FillRect(memory, &all, brush);
        // Text goes straight to the window and is then covered by the copy from memory, so each
        // round ends in the plain colour.
        TextOutA(context, 0, 0, "Text", 4);
        BitBlt(context, 0, 0, size, size, memory, 0, 0, SRCCOPY);
        // The bitmap is taken out of the context first, since it is deleted before the context is.
        SelectObject(memory, before);
        DeleteObject(brush);
        DeleteObject(bitmap);
        DeleteDC(memory);
        ReleaseDC(window, context);
      }
    });
  for (int round = 0; round < rounds; ++round) {
    SetWindowPos(cover, HWND_TOP, round * 3, 200 + round, 0, 0, SWP_NOSIZE);
    // Reads the whole desktop while the others may be drawing on it. The result does not matter
    // here.
    desktop::picture();
  }
  for (std::thread& thread : running) thread.join();
  const desktop::Image image = desktop::picture();
  for (int number = 0; number < threads; ++number)
    for (const int inside : {0, size - 1})
      EXPECT_EQ(image.at(number * size + inside, inside),
                static_cast<std::uint32_t>(50 * number) << 16 | 0xFF00);
}
