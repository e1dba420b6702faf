/*
 * Runs the library on desktops of chosen size, depth and access and checks the pixels they show.
 * The fixture stops the library, sets up the desktop and starts it again, since the way to the
 * screen (DirectDraw, DCI or GDI) is found at the start. Several tests repeat their steps on all
 * three ways and expect equal results. Others change the mode, palette or surface while the
 * library runs; an access begun then has to be ended even if beginning it returned an error. The
 * last tests cover system bitmaps that hold the pixels of offscreen worlds.
 */
#include "drawing/screen/display.h"

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/desktop.h>
#include <lumenfold/platform/direct_draw.h>
#include <lumenfold/platform/gdi.h>
#include <lumenfold/platform/windows.h>

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "drawing/ports/drawing_state.h"
#include "drawing/screen/screen_access.h"
#include "frame/hooks.h"
#include "support/test_windows.h"

using namespace lumenfold;
namespace desktop = platform::desktop;

namespace {

std::uint32_t wayToTheScreen() {
  using namespace accessFlag;
  return (*(*GetMainScreenDevice())->access)->flags & (directDraw | dci | gdi);
}
// Follows the handles at each call, so checks after a restart or a change of mode see the present
// map.
const PixelMap& screenMap() { return **(*GetMainScreenDevice())->map; }

constexpr std::uint32_t ways[] = {accessFlag::directDraw, accessFlag::dci, accessFlag::gdi};

/// What the user prefers, in the newer form or the older one.
struct Preference {
  // Each item becomes a child atom with one byte of data, while oldForm is the data of the
  // display's atom itself.
  std::vector<std::pair<FourCharacterCode, std::uint8_t>> items;
  std::vector<std::uint8_t> oldForm;
};

// Stores the preference through the running library; it takes effect at the next start. An empty
// one writes a display atom without data or children, which replaces what an earlier case left
// behind.
void prefer(const Preference& preference) {
  AtomContainer item;
  AtomReference display;
  AtomContainerNew(&item);
  AtomInsertChild(item, rootAtom, "disp"_4cc, 1, 0, std::ssize(preference.oldForm),
                  preference.oldForm.data(), &display);
  for (const auto& [type, value] : preference.items)
    AtomInsertChild(item, display, type, 1, 0, 1, &value, nullptr);
  EXPECT_EQ(PreferencesSetItem("disp"_4cc, item), 0);
  AtomContainerDispose(item);
}

/// Starts the library anew on a desktop of its own, and leaves things as they were.
class Display : public testing::Test {
 protected:
  Display() : before_(desktop::mode()) {}
  ~Display() override {
    if (hooks::readPreference) prefer({});  // while the library runs
    // The desktop goes back to its former state while the library is stopped, so that the start
    // below finds the original mode and both direct ways open to the tests that follow.
    LibraryTerminate();
    desktop::setScreenSaver(false);
    desktop::setDirectAccess(true, true);
    desktop::setMode(before_);
    LibraryInitialize(0);
  }
  static std::int16_t restart(std::int32_t flags = 0) {
    LibraryTerminate();
    return LibraryInitialize(flags);
  }
  // Void because ASSERT_EQ returns from the function it is in; callers need
  // ASSERT_NO_FATAL_FAILURE to stop as well. Asking for GDI closes both direct ways, asking for
  // DCI closes only DirectDraw, and the last check makes sure that the start really took the
  // wanted way.
  static void restart(const desktop::Mode& mode, std::uint32_t way) {
    LibraryTerminate();
    desktop::setMode(mode);
    desktop::setDirectAccess(way == accessFlag::directDraw, way == accessFlag::dci);
    ASSERT_EQ(LibraryInitialize(0), 0);
    ASSERT_EQ(wayToTheScreen(), way);
  }

 private:
  desktop::Mode before_;
};

void erase(const Rectangle& r) {
  const RGBTriple white{0xFFFF, 0xFFFF, 0xFFFF};
  SetBackgroundRGB(&white);
  EraseRectangle(&r);
}

}  // namespace

// ---- Which way ---------------------------------------------------------------------------------

TEST_F(Display, IsReachedAsFlagsPreferenceAndTheSystemAllow) {
  struct Case {
    std::int32_t flags;
    Preference preference;
    bool directDraw, dci;
    std::uint32_t way;
  };
  // With dddr set, DirectDraw is passed over and DCI is next; with dgdi as well only GDI remains.
  // In the old form the third byte acts like dddr, and the second leads to GDI even where DCI is
  // offered.
  const Case cases[] = {
      {0, {}, true, true, accessFlag::directDraw},
      {0, {}, false, true, accessFlag::dci},
      {0, {}, false, false, accessFlag::gdi},
      {startWithoutDirectScreenAccess, {}, true, true, accessFlag::gdi},
      {0, {{{"fgdi"_4cc, 1}}, {}}, true, true, accessFlag::gdi},
      {0, {{{"dddr"_4cc, 1}}, {}}, true, true, accessFlag::dci},
      {0, {{{"dddr"_4cc, 1}, {"dgdi"_4cc, 1}}, {}}, true, true, accessFlag::gdi},
      {0, {{}, {0, 0, 1, 0, 0}}, true, true, accessFlag::dci},
      {0, {{}, {0, 1, 0, 0, 0}}, false, true, accessFlag::gdi},
  };
  for (const Case& each : cases) {
    SCOPED_TRACE(&each - cases);
    prefer(each.preference);
    desktop::setDirectAccess(each.directDraw, each.dci);
    ASSERT_EQ(restart(each.flags), 0);
    EXPECT_EQ(wayToTheScreen(), each.way);
    // Through GDI the pixels have no address, so the base is -1 there and a real one otherwise.
    EXPECT_EQ(screenMap().base == reinterpret_cast<std::uint8_t*>(Word{-1}),
              each.way == accessFlag::gdi);
  }
}

TEST_F(Display, PreferenceKeepsOddFormatsOutOfNativeBitmaps) {
  constexpr Rectangle bounds{0, 0, 10, 10};
  for (const bool plain : {false, true}) {
    prefer({{{"uwfo"_4cc, plain}}, {}});
    ASSERT_EQ(restart(), 0);
    for (const FourCharacterCode format : {FourCharacterCode{16}, pixelFormat::little565}) {
      DrawingPort* world = nullptr;
      ASSERT_EQ(NewOffscreenWorld(&world, format, &bounds, nullptr, nullptr, 0), 0);
      // With uwfo set to 1 the 16-bit world has no native bitmap while little565 keeps its own;
      // with 0 both have one.
      EXPECT_EQ(GetPortDIBSection(world) == nullptr, plain && format == 16);
      DisposeOffscreenWorld(world);
    }
  }
}

// ---- The same drawing on every way -------------------------------------------------------------

/// Transfers and shapes in colours that an 8-bit desktop has in its palette.
static void drawScene() {
  DrawingPort* const port = GetCurrentPort(nullptr);
  constexpr Rectangle all{0, 0, 120, 200};
  erase(all);
  const RGBTriple colors[] = {{0x3333, 0x9999, 0xFFFF}, {0xCCCC, 0x3333, 0x6666}, {}};
  SetForegroundRGB(&colors[0]);
  constexpr Rectangle box{3, 5, 50, 71}, oval{20, 40, 100, 150}, odd{61, 1, 62, 2};
  PaintRectangle(&box);
  SetForegroundRGB(&colors[1]);
  FrameOvalShape(&oval);
  PaintRectangle(&odd);
  MovePenTo(7, 110);
  DrawLineTo(190, 13);
  InvertRectangle(&oval);
  MovePenTo(60, 118);
  SetPortTextSize(18);
  DrawTextNative("Lumenfold", 0, 9);
  // Black again, as another foreground would tint what the transfers copy.
  SetForegroundRGB(&colors[2]);

  for (const FourCharacterCode format :
       {FourCharacterCode{1}, FourCharacterCode{8}, FourCharacterCode{32}, pixelFormat::bgra}) {
    constexpr Rectangle bounds{0, 0, 30, 37};
    DrawingPort* world = nullptr;
    ASSERT_EQ(NewOffscreenWorld(&world, format, &bounds,
                                format == 8 ? screenMap().colorTable : nullptr, nullptr, 0),
              0);
    // Port and device are kept together, because drawing into the world switches both.
    GraphicsDevice** const device = GetCurrentDevice();
    SetCurrentPortAndDevice(world, nullptr);
    EraseRectangle(&bounds);
    SetForegroundRGB(&colors[format % 2]);
    constexpr Rectangle part{4, 4, 20, 33};
    PaintOvalShape(&part);
    const RGBTriple black{};
    SetForegroundRGB(&black);
    SetCurrentPortAndDevice(port, device);
    ScanRegion** round = NewEmptyRegion();
    // While a region is recorded, the frame below adds its outline to the region instead of
    // drawing it.
    StartRegionRecording();
    constexpr Rectangle place{70, 90, 100, 127};
    FrameOvalShape(&place);
    StopRegionRecording(round);
    // Varies the height with the format: 1 and 8 give 9, and 32 gives 32 % 7 * 9 = 36.
    const auto shift = static_cast<std::int16_t>(format % 7 * 9);
    const Rectangle to{shift, 150, static_cast<std::int16_t>(30 + shift), 187};
    // The rectangles to, place and second have the world's size, 30 by 37, and are filled pixel by
    // pixel; box stretches the world to 47 by 66, and the copy back shrinks 30 by 37 to 16 by 29.
    TransferBits(&world->bitmap, &port->bitmap, &bounds, &to, sourceCopy, nullptr);
    TransferBits(&world->bitmap, &port->bitmap, &bounds, &place, sourceCopy, round);
    TransferBits(&world->bitmap, &port->bitmap, &bounds, &box, sourceOr, nullptr);
    TransferBits(&port->bitmap, &world->bitmap, &place, &part, sourceCopy, nullptr);  // and back
    const Rectangle second{shift, 10, static_cast<std::int16_t>(30 + shift), 47};
    TransferBits(&world->bitmap, &port->bitmap, &bounds, &second, sourceXor, nullptr);
    DisposeRegionHandle(round);
    DisposeOffscreenWorld(world);
  }
  constexpr Rectangle from{10, 10, 60, 90}, to{17, 15, 67, 95};
  // Source and target overlap, 7 rows and 5 columns apart, so pixels must not be overwritten
  // before they have been read.
  TransferBits(&port->bitmap, &port->bitmap, &from, &to, sourceCopy, nullptr);
  constexpr Rectangle grown{12, 13, 92, 123};  // over its own source
  TransferBits(&port->bitmap, &port->bitmap, &from, &grown, sourceOr, nullptr);
  ScrollRectangle(&all, -9, 3, nullptr);
}

/// As if the screen's memory were banked: only GDI may write there, between locks.
static void pretendBankedMemory() {
  (*(*GetMainScreenDevice())->access)->flags |= accessFlag::windowSystemOnly;
  (*screenMap().link)->flags |= linkNeedsWindowSystem;
}

TEST_F(Display, ShowsTheSamePixelsOnEveryWay) {
  for (const int bits : {8, 16, 24, 32}) {
    SCOPED_TRACE(bits);
    std::vector<std::uint32_t> first;
    // Stands for a fourth run, DCI with the flags of banked memory set by hand; 0 can't be
    // mistaken for the flag of a way.
    constexpr std::uint32_t banked = 0;
    for (const std::uint32_t way : {ways[0], ways[1], ways[2], banked}) {
      SCOPED_TRACE(way);
      // At 8, 16 and 24 bits a row of 211 pixels takes 211, 422 or 633 bytes, none a multiple of
      // four, so mistakes in the row length would show as differences.
      ASSERT_NO_FATAL_FAILURE(restart({.width = 211, .height = 130, .bitsPerPixel = bits},
                                      way == banked ? accessFlag::dci : way));
      if (way == banked) pretendBankedMemory();
      drawScene();
      desktop::Image image = desktop::picture();
      // Only the upper five bits of each channel count at this depth, since the ways may fill the
      // lower ones differently.
      if (bits == 16)
        for (std::uint32_t& pixel : image.pixels) pixel &= 0xF8F8F8;
      if (first.empty()) first = image.pixels;
      std::size_t different = 0;
      for (std::size_t i = 0; i < first.size(); ++i) different += first[i] != image.pixels[i];
      EXPECT_EQ(different, 0u);
    }
  }
}

TEST_F(Display, CopiesThroughThePortOnTheWindowSystemsWayToo) {
  ASSERT_NO_FATAL_FAILURE(restart({.width = 100, .height = 50}, accessFlag::gdi));
  constexpr Rectangle bounds{0, 0, 10, 10}, wide{0, 0, 10, 20};
  DrawingPort *const port = GetCurrentPort(nullptr), *world = nullptr;
  ASSERT_EQ(NewOffscreenWorld(&world, pixelFormat::bgra, &bounds, nullptr, nullptr, 0), 0);
  std::fill_n((*world->color.map)->base, 400, std::uint8_t{0});
  const auto copy = [&](const Rectangle& to, int mode = sourceCopy) {
    erase(bounds);
    TransferBits(&world->bitmap, &port->bitmap, &bounds, &to, static_cast<std::int16_t>(mode),
                 nullptr);
    return desktop::picture().at(5, 5);
  };
  EXPECT_EQ(copy(bounds), 0x000000u);
  EXPECT_EQ(copy(bounds, notSourceCopy), 0xFFFFFFu);
  // Twice as wide as the source, so this one stretches; the pixel at (19, 9) is its last.
  EXPECT_EQ(copy(wide), 0x000000u);
  EXPECT_EQ(desktop::picture().at(19, 9), 0x000000u);

  const RGBTriple red{0xFFFF, 0, 0}, black{};
  SetForegroundRGB(&red);
  EXPECT_EQ(copy(bounds), 0xFF0000u);
  SetForegroundRGB(&black);

  // A hidden pen has to stop transfers too. The pixel at (15, 5) is still black from the wide
  // copy, as the erasing since then ended at column 10; the inverted copy would have turned it
  // white.
  DecrementPenVisibility();
  TransferBits(&world->bitmap, &port->bitmap, &bounds, &wide, notSourceCopy, nullptr);
  IncrementPenVisibility();
  EXPECT_EQ(desktop::picture().at(15, 5), 0x000000u);

  static int calls = 0;
  ColorDrawingProcRecord procedures;
  GetDefaultColorDrawingProcs(&procedures);
  procedures.bits = [](const BitmapRecord*, const Rectangle*, const Rectangle*, std::int16_t,
                       ScanRegion**) { ++calls; };
  // The port holds only a pointer to this local record, so it is set back to null before the
  // record goes.
  port->procedures = &procedures;
  copy(bounds);
  port->procedures = nullptr;
  EXPECT_EQ(calls, 1);
  DisposeOffscreenWorld(world);
}

TEST_F(Display, ShowsTheCallersMemoryInEveryFormat) {
  constexpr Rectangle bounds{0, 0, 5, 7};
  // Red and cyan share no channel, so red and blue swapped, or a leftover of the first colour,
  // would show.
  const RGBTriple colors[] = {{0xFFFF, 0, 0}, {0, 0xFFFF, 0xFFFF}};
  for (const std::uint32_t way : ways) {
    ASSERT_NO_FATAL_FAILURE(restart({.width = 100, .height = 50}, way));
    for (const FourCharacterCode format :
         {FourCharacterCode{16}, FourCharacterCode{24}, FourCharacterCode{32}, pixelFormat::bgra,
          pixelFormat::little555, pixelFormat::abgr}) {
      // Rows of 28 bytes fit 7 pixels of 4 bytes; the narrower formats leave the end of a row
      // unused.
      std::uint8_t memory[5 * 28];
      DrawingPort *const port = GetCurrentPort(nullptr), *world = nullptr;
      ASSERT_EQ(NewOffscreenWorldExtended(&world, format, &bounds, nullptr, nullptr, 0, memory, 28),
                noError);
      for (const RGBTriple& color : colors) {
        SetCurrentPortAndDevice(world, nullptr);
        SetForegroundRGB(&color);
        PaintRectangle(&bounds);
        SetCurrentPortAndDevice(port, nullptr);
        TransferBits(&world->bitmap, &port->bitmap, &bounds, &bounds, sourceCopy, nullptr);
        EXPECT_EQ(desktop::picture().at(6, 4), color.red ? 0xFF0000u : 0x00FFFFu)
            << way << ' ' << format;
      }
      DisposeOffscreenWorld(world);
    }
  }
}

// ---- A screen that changes ---------------------------------------------------------------------

TEST_F(Display, IsFoundAgainWhenItHasChanged) {
  for (const std::uint32_t way : ways) {
    SCOPED_TRACE(way);
    ASSERT_NO_FATAL_FAILURE(restart({.width = 100, .height = 50}, way));
    EXPECT_EQ(screenMap().componentCount, 4);
    DrawingPort* const port = GetCurrentPort(nullptr);
    EXPECT_EQ(BeginScreenAccess(port), noNativeWindowNotice);
    EXPECT_EQ(BeginScreenAccess(port), noError);
    EXPECT_EQ(EndScreenAccess(port), noError);
    EXPECT_EQ(EndScreenAccess(port), noError);
    EXPECT_EQ(EndScreenAccess(port), noError);  // one too many

    desktop::setMode({.width = 300, .height = 200, .bitsPerPixel = 8});
    constexpr Rectangle place{150, 250, 160, 260};
    GraphicsDevice** const screen = GetMainScreenDevice();
    // This call is made for its side effect: drawing makes the library notice the new mode and
    // describe the screen anew.
    PaintRectangle(&place);  // the port still ends where the old screen did
    EXPECT_EQ((*screen)->rect, (Rectangle{0, 0, 200, 300}));
    EXPECT_EQ(drawingGlobals().screenBitmap.base, screenMap().base);
    EXPECT_EQ(wayToTheScreen(), way);
    // The port is widened by hand; without this the rectangle at row 150 would still be clipped
    // away.
    SetRegionToRect(port->visibleRegion, &(*screen)->rect);
    PaintRectangle(&place);
    EXPECT_EQ(desktop::picture().at(255, 155), 0u);

    desktop::setMode({.width = 300, .height = 200, .bitsPerPixel = 16});
    EXPECT_EQ(BeginScreenAccess(port), surfaceLostError);
    // The error tells of the change, yet the access is open; by then the map already describes the
    // new mode.
    EXPECT_EQ((*(*screen)->access)->lockCount, 1);
    EXPECT_EQ(EndScreenAccess(port), noError);
    EXPECT_EQ(screenMap().format, pixelFormat::little565);
    EXPECT_EQ(screenMap().componentCount, 3);
  }
}

TEST_F(Display, ScrollsWhatShowsNow) {
  ASSERT_NO_FATAL_FAILURE(restart({.width = 300, .height = 200}, accessFlag::directDraw));
  const TestWindow window({50, 20, 100, 120});
  window.paint({});
  // A window of which the library hasn't heard covers the right half.
  const platform::HWND cover = platform::CreateWindowExA(
      0, "Static", "", platform::WS_POPUP | platform::WS_VISIBLE, window.client().left + 50, 0, 200,
      200, nullptr, nullptr, nullptr, nullptr);
  ScanRegion** update = NewEmptyRegion();
  // Moving down by 10 lays bare the top 10 rows, but only the left 50 columns of the window show
  // beside the cover, hence the region 10 by 50.
  ScrollRectangle(&window->portRect, 0, 10, update);
  platform::DestroyWindow(cover);
  EXPECT_EQ((*update)->box, (Rectangle{0, 0, 10, 50}));
  DisposeRegionHandle(update);
}

TEST_F(Display, StaysWhereItIsWithinAnAccess) {
  ASSERT_NO_FATAL_FAILURE(restart({.width = 100, .height = 50}, accessFlag::directDraw));
  DrawingPort* const port = GetCurrentPort(nullptr);
  const auto width = [] { return (*GetMainScreenDevice())->rect.right; };
  desktop::setMode({.width = 200, .height = 50});
  // Runs while the library follows the first change. It takes itself off first, or following the
  // second change would call it again.
  hooks::updateVisibleRegions = [] {  // it changes again at once
    hooks::updateVisibleRegions = nullptr;
    desktop::setMode({.width = 300, .height = 50});
  };
  for (int i = 0; i < 2; ++i) {  // whoever began first has the address that the pixels had then
    EXPECT_EQ(BeginScreenAccess(port), surfaceLostError);
    EXPECT_EQ(width(), 200);
  }
  // Both accesses have to end before the library may follow the second change, which the cycle
  // after them does.
  EndScreenAccess(port);
  EndScreenAccess(port);
  CycleScreenAccess(port);
  EXPECT_EQ(width(), 300);
}

TEST_F(Display, SurvivesTheScreenSaver) {
  ASSERT_NO_FATAL_FAILURE(restart({}, accessFlag::directDraw));
  platform::IDirectDraw *before = nullptr, *after = nullptr;
  EXPECT_EQ(GetDirectDrawObject(&before), noError);
  DrawingPort* const port = GetCurrentPort(nullptr);
  desktop::setScreenSaver(true);
  // Nothing can be recovered while the screen saver is on, so trying again gives the same error.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(BeginScreenAccess(port), surfaceLostError);
    EndScreenAccess(port);
  }
  desktop::setScreenSaver(false);
  EXPECT_EQ(BeginScreenAccess(port), noNativeWindowNotice);
  EndScreenAccess(port);
  EXPECT_EQ(wayToTheScreen(), accessFlag::directDraw);
  EXPECT_EQ(GetDirectDrawObject(&after), noError);
  EXPECT_EQ(SetDirectDrawObject(after), noError);  // its own again: nothing is released
  EXPECT_EQ(CycleScreenAccess(port), noError);
}

TEST_F(Display, TakesTheModeOfAFullScreenMovie) {
  ASSERT_NO_FATAL_FAILURE(restart({}, accessFlag::directDraw));
  std::int32_t width = 640, height = 480;
  FourCharacterCode format = pixelFormat::little565;
  EXPECT_EQ(setFullScreenMode(&width, &height, &format), noError);
  EXPECT_EQ(desktop::mode().width, 640);
  EXPECT_EQ((*GetMainScreenDevice())->rect, (Rectangle{0, 0, 480, 640}));
  SetDirectDrawObject(nullptr);  // the client is done with it: the library makes its own again
  width = 800;
  EXPECT_EQ(setFullScreenMode(&width, &height, &format), noError);
  EXPECT_EQ(desktop::mode().width, 800);

  desktop::setDirectAccess(false, false);
  ASSERT_EQ(restart(), 0);
  platform::IDirectDraw* object = nullptr;
  EXPECT_EQ(GetDirectDrawObject(&object), noDirectDrawError);
  width = 640;
  // The refused call writes back the width that the desktop really has, 800 from the switch
  // before, in place of the 640 asked for.
  EXPECT_EQ(setFullScreenMode(&width, &height, &format), memoryFullError);
  EXPECT_EQ(width, 800);
}

// ---- A client's surface ------------------------------------------------------------------------

namespace {

/// Its memory ends with its last row.
class ClientSurface final : public platform::IDirectDrawSurface {
 public:
  // Reference counts aren't kept; released only records whether the library let go of a surface
  // that belongs to the client.
  std::uint32_t AddRef() override { return 2; }
  std::uint32_t Release() override {
    ++released;
    return 0;
  }
  // Rows follow each other without gaps, 320 bytes for 320 pixels at 8 bits. Setting bits to
  // another depth changes only the description.
  std::int32_t GetSurfaceDesc(platform::DDSURFACEDESC* out) override {
    out->dwWidth = 320;
    out->dwHeight = 200;
    out->lPitch = 320;
    out->ddpfPixelFormat.dwRGBBitCount = bits;
    return platform::DD_OK;
  }
  std::int32_t Lock(const platform::RECT*, platform::DDSURFACEDESC* out, std::uint32_t,
                    void*) override {
    ++locks;
    if (refuses) return platform::DDERR_UNSUPPORTED;
    // The address is handed out only here, so the library can't draw without at least one
    // successful Lock.
    out->lpSurface = memory.data();
    return platform::DD_OK;
  }
  std::int32_t Unlock(void*) override {
    --locks;
    return platform::DD_OK;
  }

  std::vector<std::uint8_t> memory = std::vector<std::uint8_t>(320 * 200, 77);
  std::uint32_t bits = 8;
  bool refuses = false;
  int locks = 0, released = 0;
};

}  // namespace

TEST_F(Display, MayBeASurfaceOfTheClients) {
  ASSERT_NO_FATAL_FAILURE(restart({}, accessFlag::directDraw));
  ClientSurface surface;
  constexpr Rectangle place{10, 10, 20, 20};
  ASSERT_EQ(UseClientDirectDrawSurface(&surface, 0), noError);
  EXPECT_EQ((*GetMainScreenDevice())->rect, (Rectangle{0, 0, 200, 320}));
  InvertRectangle(&place);
  // The middle of the rectangle: 77 inverted is 178.
  EXPECT_EQ(surface.memory[15 * 320 + 15], 77 ^ 0xFF);
  EXPECT_EQ(surface.locks, 0);

  // Without a lock nothing is drawn, and the client's calls still go together.
  surface.refuses = true;
  DrawingPort* const port = GetCurrentPort(nullptr);
  EXPECT_EQ(BeginScreenAccess(port), surfaceRefusedError);
  InvertRectangle(&place);
  TransferBits(&port->bitmap, &port->bitmap, &place, &place, notSourceCopy, nullptr);
  EXPECT_EQ(EndScreenAccess(port), noError);
  EXPECT_EQ(surface.memory[15 * 320 + 15], 77 ^ 0xFF);
  surface.refuses = false;

  ASSERT_EQ(UseClientDirectDrawSurface(&surface, surfaceNeedsNoLock), noError);
  // From here drawing has to use the address found earlier, since a lock would fail. Inverting
  // again brings 178 back to 77.
  surface.refuses = true;
  InvertRectangle(&place);
  EXPECT_EQ(surface.memory[15 * 320 + 15], 77);

  ClientSurface unknown;
  unknown.bits = 13;
  // A depth of 13 bits is refused, and the refusal also moves the screen off DirectDraw until it
  // is opened again.
  EXPECT_EQ(UseClientDirectDrawSurface(&unknown, 0), memoryFullError);
  EXPECT_NE(wayToTheScreen(), accessFlag::directDraw);
  reopenMainScreen();  // the refused surface is forgotten
  EXPECT_EQ(wayToTheScreen(), accessFlag::directDraw);
  EXPECT_EQ((*GetMainScreenDevice())->rect, (Rectangle{0, 0, 768, 1024}));
  EXPECT_EQ(surface.released + unknown.released, 0);
}

// ---- The palette -------------------------------------------------------------------------------

TEST_F(Display, ShowsNewDeviceEntries) {
  for (const std::uint32_t way : ways) {
    SCOPED_TRACE(way);
    ASSERT_NO_FATAL_FAILURE(restart({.width = 100, .height = 50, .bitsPerPixel = 8}, way));
    constexpr Rectangle place{0, 0, 10, 10};
    const ColorLookupTable& table = **screenMap().colorTable;
    const RGBTriple old = table.entries[100].color, fresh{0x1212, 0x3434, 0x5656};
    // The pixels are painted with entry 100, so changing the entry recolours them without another
    // drawing.
    SetForegroundRGB(&old);
    PaintRectangle(&place);

    ColorEntry entries[] = {{0, fresh}, {0, {0x2323, 0x2323, 0}}};
    // The count is one less than the number of entries: 1 covers both, for 100 and 101.
    SetDeviceEntries(100, 1, entries);
    EXPECT_EQ(desktop::picture().at(5, 5), 0x123456u);
    EXPECT_EQ((**screenMap().colorTable).entries[100].color, fresh);
    EXPECT_EQ((**screenMap().colorTable).lastIndex, 255);
    const std::uint32_t seed = (**screenMap().colorTable).seed;
    SetDeviceEntries(100, 1, entries);
    // Writing equal colours is no change, so the seed stays.
    EXPECT_EQ((**screenMap().colorTable).seed, seed);
    EXPECT_NE(GetPortRealisedColorTable(GetCurrentPort(nullptr)), nullptr);

    // The system's own colours stay, and the new one is found elsewhere.
    ColorEntry own{3, {0x4545, 0x8989, 0x1111}};
    const RGBTriple wanted = own.color;
    // A start of -1 means that the entry names its own index, here 3. The call writes the colour
    // really in place back into own, which is why wanted is copied before.
    SetDeviceEntries(-1, 0, &own);
    EXPECT_EQ(own.color, (RGBTriple{0x8080, 0x8080, 0}));
    SetForegroundRGB(&wanted);
    PaintRectangle(&place);
    EXPECT_EQ(desktop::picture().at(5, 5), 0x458911u);
  }
}

// ---- Native bitmaps ----------------------------------------------------------------------------

namespace {

platform::HBITMAP newSection(int bits, std::uint8_t** pixels) {
  platform::BITMAPINFO info;
  info.bmiHeader.biWidth = 20;
  // A negative height puts the top row first in memory, as in a pixel map.
  info.bmiHeader.biHeight = -10;
  info.bmiHeader.biBitCount = static_cast<std::uint16_t>(bits);
  // The order is blue, green, red, so the byte 3 becomes 0x303 in the red channel of the world's
  // table.
  info.bmiColors[7] = {1, 2, 3, 0};
  void* memory = nullptr;
  const platform::HBITMAP bitmap =
      platform::CreateDIBSection(nullptr, &info, platform::DIB_RGB_COLORS, &memory, nullptr, 0);
  *pixels = static_cast<std::uint8_t*>(memory);
  return bitmap;
}

}  // namespace

TEST(NativeBitmaps, BecomeWorlds) {
  const std::pair<int, FourCharacterCode> layouts[] = {
      {8, 8}, {16, pixelFormat::little555}, {24, pixelFormat::bgr24}, {32, pixelFormat::bgra}};
  for (const auto& [bits, format] : layouts) {
    SCOPED_TRACE(bits);
    std::uint8_t* pixels;
    const platform::HBITMAP bitmap = newSection(bits, &pixels);
    const platform::HDC context = platform::CreateCompatibleDC(nullptr);
    DrawingPort* world = nullptr;
    ASSERT_EQ(NewOffscreenWorldForNativeBitmap(&world, nullptr, nullptr, 0, bitmap, context), 0);
    const PixelMap& map = **world->color.map;
    EXPECT_EQ(map.format, format);
    EXPECT_EQ(map.base, pixels);
    EXPECT_EQ(map.bounds, (Rectangle{0, 0, 10, 20}));
    if (bits == 8) {
      EXPECT_EQ((*map.colorTable)->entries[7].color, (RGBTriple{0x303, 0x202, 0x101}));
    }
    EXPECT_EQ(GetPortMemoryDC(world), context);
    EXPECT_EQ(GetPortDIBSection(world), bitmap);
    DisposeOffscreenWorld(world);
    EXPECT_FALSE(platform::DeleteDC(context));  // they went with the world
    EXPECT_FALSE(platform::DeleteObject(bitmap));
  }
  // One whose layout drawing doesn't know, and one whose pixels nobody can reach
  DrawingPort* world = nullptr;
  std::uint8_t* pixels;
  const platform::HDC context = platform::CreateCompatibleDC(nullptr);
  const platform::HBITMAP oneBit = newSection(1, &pixels),
                          hidden = platform::CreateCompatibleBitmap(nullptr, 5, 5);
  EXPECT_EQ(NewOffscreenWorldForNativeBitmap(&world, nullptr, nullptr, 0, oneBit, context),
            depthError);
  EXPECT_EQ(NewOffscreenWorldForNativeBitmap(&world, nullptr, nullptr, 0, hidden, context),
            memoryFullError);
  // A refused bitmap and its context stay with the caller, so deleting them here succeeds.
  EXPECT_TRUE(platform::DeleteObject(oneBit) && platform::DeleteObject(hidden) &&
              platform::DeleteDC(context));
}

TEST(NativeBitmaps, HoldThePixelsOfWorlds) {
  // 21 columns don't fill whole bytes at one bit, and (20, 9) is the last pixel, so a wrong row
  // length would show.
  constexpr Rectangle bounds{0, 0, 10, 21};
  for (const FourCharacterCode format :
       {FourCharacterCode{1}, FourCharacterCode{8}, FourCharacterCode{16}, FourCharacterCode{24},
        FourCharacterCode{32}, pixelFormat::little565, pixelFormat::abgr, pixelFormat::rgba}) {
    SCOPED_TRACE(format);
    DrawingPort* world = nullptr;
    ASSERT_EQ(NewOffscreenWorld(&world, format, &bounds, nullptr, nullptr, 0), 0);
    GraphicsDevice** const device = GetCurrentDevice();
    DrawingPort* const port = GetCurrentPort(nullptr);
    SetCurrentPortAndDevice(world, nullptr);
    EraseRectangle(&bounds);
    constexpr Rectangle place{3, 4, 5, 6};
    const RGBTriple red{0xFFFF, 0, 0};
    SetForegroundRGB(&red);
    PaintRectangle(&place);
    SetCurrentPortAndDevice(port, device);
    const auto context = static_cast<platform::HDC>(GetPortMemoryDC(world));
    EXPECT_EQ(platform::GetPixel(context, 20, 9), platform::RGB(255, 255, 255));
    // Three bits per channel are compared, as some formats may hold red inexactly; with one bit
    // red turns black.
    EXPECT_EQ(platform::GetPixel(context, 5, 4) & 0xE0E0E0,
              format == 1 ? 0 : platform::RGB(0xE0, 0, 0));
    // Entry 0 is the white background. The table is changed directly, and asking for the context
    // again carries the new colour to the native bitmap.
    if (format == 8) {
      (*(*world->color.map)->colorTable)->entries[0].color = red;
      GetPortMemoryDC(world);
      EXPECT_EQ(platform::GetPixel(context, 20, 9), platform::RGB(255, 0, 0));
    }
    DisposeOffscreenWorld(world);
  }
}
