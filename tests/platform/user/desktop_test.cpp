// The desktop as somebody in front of it sees it: windows, direct access, the cursor, the printer.

#include <gtest/gtest.h>
#include <lumenfold/platform/desktop.h>
#include <lumenfold/platform/direct_draw.h>
#include <lumenfold/platform/gdi.h>
#include <lumenfold/platform/input.h>
#include <lumenfold/platform/windows.h>
#include <png.h>

#include <cstring>
#include <filesystem>

#include "platform/gdi/dci.h"
#include "platform/gdi/printer.h"
#include "platform/system/modules.h"
#include "platform/user/screen_copy.h"
#include "support/native_windows.h"

using namespace lumenfold::platform;

namespace {

// As pictures have them, 0xRRGGBB: ground shows where no window is, paper is a window that has not
// been painted. RGB() puts the bytes the other way round.
constexpr std::uint32_t ground = 0x56707F, paper = 0xFFFFFF, red = 0xFF0000;

struct TestWindow {
  HWND window;
  TestWindow(int x, int y, int width, int height, HWND parent = nullptr)
      : window(CreateWindowExA(0, paperClass(), "", WS_VISIBLE | (parent ? WS_CHILD : WS_POPUP), x,
                               y, width, height, parent, nullptr, nullptr, nullptr)) {}
  ~TestWindow() { DestroyWindow(window); }
  void paint(COLORREF color) const {
    const HDC context = GetDC(window);
    const HBRUSH brush = CreateSolidBrush(color);
    // Far larger than the windows here, so only clipping to what shows keeps the paint inside.
    const RECT all{-100, -100, 1000, 1000};
    FillRect(context, &all, brush);
    DeleteObject(brush);
    ReleaseDC(window, context);
  }
};

template <typename Procedure>
Procedure entry(const char* module, const char* name) {
  return reinterpret_cast<Procedure>(GetProcAddress(LoadLibraryA(module), name));
}

class Desktop : public testing::Test {
 protected:
  void TearDown() override {
    // These settings belong to the desktop, not to the test object, and TearDown runs after a
    // failed ASSERT as well; otherwise the next test would start with what this one left.
    desktop::setMode({});
    desktop::setScreenSaver(false);
    desktop::setDirectAccess(true, true);
    desktop::setPrinter({});
  }
};

}  // namespace

TEST_F(Desktop, WindowsDrawOnlyWhereTheyShow) {
  const TestWindow below(10, 10, 100, 100), above(50, 50, 100, 100);
  // A child's place counts from its parent: x begins at 10 - 5 = 5 on the screen, but what lies
  // left of the parent is cut off. So (10, 30) is blue and (9, 30) is ground.
  const TestWindow child(-5, 20, 30, 30, below.window);
  below.paint(RGB(255, 0, 0));
  child.paint(RGB(0, 0, 255));
  const auto colorAt = [](int x, int y) { return desktop::picture().at(x, y); };
  EXPECT_EQ(colorAt(9, 10), ground);
  EXPECT_EQ(colorAt(10, 10), red);
  EXPECT_EQ(colorAt(50, 50), paper);
  EXPECT_EQ(colorAt(10, 30), 0x0000FFu);
  EXPECT_EQ(colorAt(9, 30), ground);

  // A context held while windows move draws where its window shows now.
  const HDC context = GetDC(below.window);
  SetWindowPos(below.window, nullptr, 200, 10, 0, 0, SWP_NOSIZE | SWP_NOZORDER);
  EXPECT_EQ(colorAt(10, 10), ground);
  EXPECT_EQ(colorAt(200, 10), red);  // what showed has moved along
  // Point (1, 1) counts from the window's new corner (200, 10), so (201, 11) changes.
  SetPixel(context, 1, 1, RGB(0, 255, 0));
  EXPECT_EQ(colorAt(201, 11), 0x00FF00u);
  // Hiding the parent hides the child as well, and drawing through the held context then leaves no
  // trace.
  ShowWindow(below.window, SW_HIDE);
  EXPECT_FALSE(IsWindowVisible(child.window));
  EXPECT_EQ(colorAt(201, 11), ground);
  SetPixel(context, 1, 1, RGB(0, 255, 0));
  EXPECT_EQ(colorAt(201, 11), ground);
  ReleaseDC(below.window, context);

  DestroyWindow(below.window);
  EXPECT_FALSE(IsWindow(child.window));
  EXPECT_EQ(GetDC(below.window), nullptr);
}

TEST_F(Desktop, DirectDrawWritesToTheScreenUntilTheModeChanges) {
  const auto create = entry<DirectDrawCreateProcedure>("ddraw.dll", "DirectDrawCreate");
  ASSERT_TRUE(create);
  for (const int depth : {8, 16, 24, 32}) {
    desktop::setMode({100, 20, depth});
    IDirectDraw* object = nullptr;
    ASSERT_EQ(create(nullptr, &object, nullptr), DD_OK);
    DDSURFACEDESC description;
    description.dwFlags = DDSD_CAPS;
    description.ddsCaps = DDSCAPS_PRIMARYSURFACE;
    IDirectDrawSurface* surface = nullptr;
    ASSERT_EQ(object->CreateSurface(&description, &surface, nullptr), DD_OK);
    ASSERT_EQ(surface->Lock(nullptr, &description, DDLOCK_WAIT, nullptr), DD_OK);
    EXPECT_EQ(description.dwWidth, 100u);
    EXPECT_EQ(description.dwHeight, 20u);
    EXPECT_EQ(description.ddpfPixelFormat.dwRGBBitCount, static_cast<unsigned>(depth));
    // Row 3 begins three pitches in; depth / 8 bytes are one pixel, such as 2 bytes at 16 bits.
    // With its bits all set it shows as white at the four depths, at 8 bits through the palette.
    std::memset(static_cast<std::uint8_t*>(description.lpSurface) + 3 * description.lPitch, 0xFF,
                static_cast<std::size_t>(depth / 8));
    EXPECT_EQ(surface->Unlock(nullptr), DD_OK);
    EXPECT_EQ(surface->Unlock(nullptr), DDERR_NOTLOCKED);
    EXPECT_EQ(desktop::picture().at(0, 3), paper);

    desktop::setScreenSaver(true);
    EXPECT_TRUE(OpenDesktopA("screen-saver", 1, false, 0x40));
    EXPECT_EQ(surface->Lock(nullptr, &description, DDLOCK_WAIT, nullptr), DDERR_SURFACELOST);
    desktop::setScreenSaver(false);
    EXPECT_FALSE(OpenDesktopA("screen-saver", 1, false, 0x40));
    EXPECT_EQ(object->SetDisplayMode(80, 60, static_cast<unsigned>(depth)), DD_OK);
    EXPECT_EQ(surface->Lock(nullptr, &description, DDLOCK_WAIT, nullptr), DDERR_SURFACELOST);
    EXPECT_EQ(desktop::mode().width, 80);
    // The surface outlives the object that made it: the two are counted apart, and one release
    // ends each.
    EXPECT_EQ(object->Release(), 0u);
    EXPECT_EQ(surface->Release(), 0u);
  }
  desktop::setDirectAccess(false, true);
  IDirectDraw* object = nullptr;
  EXPECT_NE(create(nullptr, &object, nullptr), DD_OK);
}

TEST_F(Desktop, DciReachesTheSameMemory) {
  const char* module = "dciman32.dll";
  const HDC provider = entry<DCIOpenProviderProcedure>(module, "DCIOpenProvider")();
  DCISURFACEINFO* surface = nullptr;
  ASSERT_EQ(entry<DCICreatePrimaryProcedure>(module, "DCICreatePrimary")(provider, &surface), 0);
  const auto begin = entry<DCIBeginAccessProcedure>(module, "DCIBeginAccess");
  EXPECT_EQ(begin(surface, 0, 0, 1024, 768), DCI_OK);
  EXPECT_EQ(surface->dwMask[0], red);
  // lStride counts bytes from row to row, so the address is built in bytes and then used for
  // 32-bit pixels: row 5, column 9. As unsigned sums wrap, a negative stride gives the right
  // address, too.
  const auto row = surface->dwOffSurface + 5 * static_cast<std::uintptr_t>(surface->lStride);
  reinterpret_cast<std::uint32_t*>(row)[9] = red;
  entry<DCIEndAccessProcedure>(module, "DCIEndAccess")(surface);
  EXPECT_EQ(desktop::picture().at(9, 5), red);
  desktop::setMode({640, 480});
  EXPECT_LT(begin(surface, 0, 0, 1024, 768), 0);
  entry<DCIDestroyProcedure>(module, "DCIDestroy")(surface);
  entry<DCICloseProviderProcedure>(module, "DCICloseProvider")(provider);
}

TEST_F(Desktop, TheCursorFollowsTheMouseAndLeavesThePixelsAlone) {
  // From the left, keep begins with bits 0011 and flip with 0110. A pixel is (screen and keep) xor
  // flip: 0 and 0 give black, 0 and 1 white, 1 and 1 the inverse, 1 and 0 the screen.
  const std::uint8_t keep[] = {0x3F, 0xFF}, flip[] = {0x60, 0};  // black, white, inverted, clear
  const HCURSOR cursor = CreateCursor(nullptr, 1, 0, 16, 1, keep, flip);
  const HCURSOR before = SetCursor(cursor);
  // The hot spot is (1, 0), so with the mouse at 21 the image begins at x = 20.
  desktop::moveMouse(21, 30);
  const desktop::Image with = desktop::picture(true), without = desktop::picture();
  const std::uint32_t expected[] = {0, paper, paper ^ ground, ground};
  for (int i = 0; i < 4; ++i) {
    EXPECT_EQ(with.at(20 + i, 30), expected[i]);
    EXPECT_EQ(without.at(20 + i, 30), ground);
  }
  // ShowCursor counts: the cursor shows from 0 up, and hiding it once gives -1. It must be shown
  // as often as hidden, or it stays away afterwards.
  EXPECT_EQ(ShowCursor(false), -1);
  EXPECT_EQ(desktop::picture(true).at(20, 30), ground);
  EXPECT_EQ(ShowCursor(true), 0);

  // The mouse moves while somebody watches it.
  desktop::setInputScript([] { desktop::moveMouse(5, 6); });
  POINT point{};
  // Asking for the position lets the script run first, so the answer is where the script has moved
  // the mouse.
  GetCursorPos(&point);
  EXPECT_EQ(point, (POINT{5, 6}));
  desktop::setInputScript({});
  EXPECT_EQ(SetCursor(before), cursor);
  EXPECT_TRUE(DestroyCursor(cursor));
}

TEST_F(Desktop, TheMachinesPointerGivesWayToACursorThatIsSetOrHidden) {
  const HCURSOR before = SetCursor(nullptr);
  ScreenCopy copy;
  copy.refresh();
  // With no cursor set and none hidden, the machine's own pointer may show; hiding counts as a
  // wish of the program just as setting one does.
  EXPECT_FALSE(copy.hasOwnCursor());
  ShowCursor(false);
  copy.refresh();
  EXPECT_TRUE(copy.hasOwnCursor());
  ShowCursor(true);
  SetCursor(LoadCursorA(nullptr, IDC_ARROW));
  copy.refresh();
  EXPECT_TRUE(copy.hasOwnCursor());
  SetCursor(before);
}

TEST_F(Desktop, PagesBecomeFilesInThePrintersFolderOnly) {
  namespace fs = std::filesystem;
  const fs::path folder = fs::path(testing::TempDir()) / "lumenfold-pages";
  fs::remove_all(folder);
  fs::create_directories(folder);
  PRINTDLGA dialog;
  dialog.Flags = PD_RETURNDC;
  EXPECT_FALSE(PrintDlgA(&dialog));  // no printer
  desktop::setPrinter({folder.string(), 40, 30, 72});
  ASSERT_TRUE(PrintDlgA(&dialog));
  EXPECT_EQ(GetDeviceCaps(dialog.hDC, HORZRES), 40);
  for (int document = 0; document < 2; ++document) {
    DOCINFOA info;
    // The slash in the name must not lead out of the folder: it becomes _, giving .._Report. The
    // second document of that name gets -2 and leaves the first in place.
    info.lpszDocName = "../Report";
    EXPECT_EQ(StartPage(dialog.hDC), -1);  // without a document
    EXPECT_GT(StartDocA(dialog.hDC, &info), 0);
    EXPECT_GT(StartPage(dialog.hDC), 0);
    PatBlt(dialog.hDC, 0, 0, 10, 10, BLACKNESS);
    EXPECT_GT(EndPage(dialog.hDC), 0);
    EXPECT_GT(EndDoc(dialog.hDC), 0);
  }
  DeleteDC(dialog.hDC);
  EXPECT_TRUE(fs::exists(folder / ".._Report-1.png"));
  EXPECT_TRUE(fs::exists(folder / ".._Report-2.png"));

  png_image png{};
  png.version = PNG_IMAGE_VERSION;
  ASSERT_TRUE(png_image_begin_read_from_file(&png, (folder / ".._Report-2.png").c_str()));
  // The format is set after the header is read and before PNG_IMAGE_SIZE, which counts from it:
  // with one byte for a grey pixel, 40 by 30 takes 1200 bytes.
  png.format = PNG_FORMAT_GRAY;
  std::vector<std::uint8_t> pixels(PNG_IMAGE_SIZE(png));
  ASSERT_TRUE(png_image_finish_read(&png, nullptr, pixels.data(), 0, nullptr));
  EXPECT_EQ(png.width, 40u);
  // The black square covers 0 to 9 both ways, so (9, 9) is its last pixel and (10, 9) is white
  // again.
  EXPECT_EQ(pixels[9 * 40 + 9], 0);
  EXPECT_EQ(pixels[9 * 40 + 10], 255);
  fs::remove_all(folder);
}
