/*
 * Checks by which way the library reaches the screen, DirectDraw, DCI or GDI, and that drawing
 * gives the same pixels on each. The Display fixture sets the desktop's mode, its direct access
 * and a faked preference, and restarts the library so that it chooses anew. The choice is then
 * read from the main device's access flags. For the comparison, one scene is drawn on every way
 * and the desktop's pictures are held against the first.
 */
#include "drawing/display.h"

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "drawing/screen_access.h"
#include "frame/hooks.h"
#include "platform/desktop.h"
#include "platform/direct_draw.h"
#include "platform/gdi.h"
#include "platform/windows.h"

using namespace lumenfold;
namespace desktop = platform::desktop;

namespace {

std::uint32_t wayToTheScreen() {
  using namespace accessFlag;
  return (*(*GetMainScreenDevice())->access)->flags & (directDraw | dci | gdi);
}
// The reference leads into the library's own device record, so it isn't to be kept across a
// restart.
const PixelMap& screenMap() { return **(*GetMainScreenDevice())->map; }

constexpr std::uint32_t ways[] = {accessFlag::directDraw, accessFlag::dci, accessFlag::gdi};

/// What the user prefers, in the newer form or the older one.
struct Preference {
  std::vector<std::pair<FourCharacterCode, std::uint8_t>> items;
  std::vector<std::uint8_t> oldForm;
};
// Lies outside the fixture because the hook is a plain function and has no other way to reach it.
// Each test starts with it cleared.
Preference preference;

// Stands in for the stored preferences. A path of one code asks for the older form, which is
// copied as far as it fits and is absent when empty. A path of two codes asks for one item of the
// newer form.
bool readPreference(std::span<const FourCharacterCode> path, std::span<std::uint8_t> out) {
  EXPECT_EQ(path[0], "disp"_4cc);
  if (path.size() == 1) {
    std::copy_n(preference.oldForm.begin(), std::min(preference.oldForm.size(), out.size()),
                out.begin());
    return !preference.oldForm.empty();
  }
  // An item that isn't listed leaves the output as the caller set it, and the call still succeeds.
  for (const auto& [type, value] : preference.items)
    if (type == path[1]) out[0] = value;
  return true;
}

/// Starts the library anew on a desktop of its own, and leaves things as they were.
class Display : public testing::Test {
 protected:
  // The library is already running at this point, so the hook counts from the restart in each
  // test.
  Display() : before_(desktop::mode()) {
    preference = {};
    hooks::readPreference = readPreference;
  }
  // The desktop is put back while the library is down, so that it starts for later tests under the
  // usual conditions.
  ~Display() override {
    LibraryTerminate();
    hooks::readPreference = nullptr;
    desktop::setScreenSaver(false);
    desktop::setDirectAccess(true, true);
    desktop::setMode(before_);
    LibraryInitialize(0);
  }
  static std::int16_t restart(std::int32_t flags = 0) {
    LibraryTerminate();
    return LibraryInitialize(flags);
  }
  // A failed assertion only leaves this function, so the caller has to check for fatal failures
  // before it draws.
  static void restart(const desktop::Mode& mode, std::uint32_t way) {
    LibraryTerminate();
    desktop::setMode(mode);
    // At most one direct way is allowed; for GDI both are refused, and it is what remains.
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
  // Where both direct ways are allowed and another is expected, the flags or the preference must
  // have ruled them out. In the older form a 1 in the third byte leads to DCI, and one in the
  // second to GDI.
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
    preference = each.preference;
    desktop::setDirectAccess(each.directDraw, each.dci);
    ASSERT_EQ(restart(each.flags), 0);
    EXPECT_EQ(wayToTheScreen(), each.way);
    // With GDI the screen has no memory to write to, which an address of -1 stands for. On the
    // direct ways it must be a different one.
    EXPECT_EQ(screenMap().base == reinterpret_cast<std::uint8_t*>(Word{-1}),
              each.way == accessFlag::gdi);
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
  // The odd rectangle is a single pixel, at row 61 and column 1.
  constexpr Rectangle box{3, 5, 50, 71}, oval{20, 40, 100, 150}, odd{61, 1, 62, 2};
  PaintRectangle(&box);
  SetForegroundRGB(&colors[1]);
  FrameOvalShape(&oval);
  PaintRectangle(&odd);
  MovePenTo(7, 110);
  DrawLineTo(190, 13);
  InvertRectangle(&oval);
  SetForegroundRGB(&colors[2]);

  for (const FourCharacterCode format :
       {FourCharacterCode{1}, FourCharacterCode{8}, FourCharacterCode{32}, pixelFormat::bgra}) {
    // A width of 37 ends within a byte at one bit: four full bytes and five bits.
    constexpr Rectangle bounds{0, 0, 30, 37};
    DrawingPort* world = nullptr;
    ASSERT_EQ(NewOffscreenWorld(&world, format, &bounds,
                                format == 8 ? screenMap().colorTable : nullptr, nullptr, 0),
              0);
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
    // What is framed up to the stop becomes the region, which then clips the second transfer to an
    // oval.
    StartRegionRecording();
    constexpr Rectangle place{70, 90, 100, 127};
    FrameOvalShape(&place);
    StopRegionRecording(round);
    // Moves the copies apart: formats 1 and 8 give 9, and 32 gives 36. The most is 54, so the
    // bottom at 84 stays within the scene.
    const auto shift = static_cast<std::int16_t>(format % 7 * 9);
    const Rectangle to{shift, 150, static_cast<std::int16_t>(30 + shift), 187};
    TransferBits(&world->bitmap, &port->bitmap, &bounds, &to, sourceCopy, nullptr);
    TransferBits(&world->bitmap, &port->bitmap, &bounds, &place, sourceCopy, round);
    TransferBits(&world->bitmap, &port->bitmap, &bounds, &box, sourceOr, nullptr);
    DisposeRegionHandle(round);
    DisposeOffscreenWorld(world);
  }
  // Source and target overlap, seven rows and five columns apart, so pixels must be read before
  // they are overwritten.
  constexpr Rectangle from{10, 10, 60, 90}, to{17, 15, 67, 95};
  TransferBits(&port->bitmap, &port->bitmap, &from, &to, sourceCopy, nullptr);
}

TEST_F(Display, ShowsTheSamePixelsOnEveryWay) {
  for (const int bits : {8, 16, 24, 32}) {
    SCOPED_TRACE(bits);
    std::vector<std::uint32_t> first;
    for (const std::uint32_t way : ways) {
      SCOPED_TRACE(way);
      // An odd width makes rows that don't end on a four-byte boundary: 211 pixels of 24 bits are
      // 633 bytes.
      ASSERT_NO_FATAL_FAILURE(restart({.width = 211, .height = 130, .bitsPerPixel = bits}, way));
      drawScene();
      desktop::Image image = desktop::picture();
      // Sixteen bits hold as few as five per colour, and the ways may fill the low bits
      // differently, so only the top five are compared.
      if (bits == 16)
        for (std::uint32_t& pixel : image.pixels) pixel &= 0xF8F8F8;
      if (first.empty()) first = image.pixels;
      // Counting gives one number on failure, where comparing the vectors would print thousands of
      // pixels.
      std::size_t different = 0;
      for (std::size_t i = 0; i < first.size(); ++i) different += first[i] != image.pixels[i];
      EXPECT_EQ(different, 0u);
    }
  }
}
