/*
 * Exercises palettes from their resources up to the pixels that a desktop shows. The tests build a
 * palette with paletteWith, attach it to a port and read back entries, pixel values or the drawing
 * error. Off-screen worlds serve for calls that need no window. The IndexedDesktop fixture
 * restarts the library at 8 bits with two windows, where a palette first has to be activated, or
 * messages dispatched, before the picture and the update regions tell the result. The current
 * port, the drawing error and the application's palette are shared by the whole library, so the
 * order of calls within a test matters.
 */
#include "drawing/colors/palettes.h"

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/desktop.h>

#include <vector>

#include "drawing/colors/colors.h"
#include "frame/globals.h"
#include "support/compiled_resources.h"
#include "support/desktop_user.h"
#include "support/native_windows.h"
#include "support/plain_pixels.h"
#include "support/test_windows.h"

using namespace lumenfold;
using plain::World;
namespace desktop = platform::desktop;

namespace {

// Both bytes of each component are equal, so a pixel value can be read off directly: orange is
// 0xFF8811 and teal 0x117777. The animation test relies on this too, as it tells high bytes from
// low ones.
constexpr RGBTriple white{0xFFFF, 0xFFFF, 0xFFFF}, black{}, orange{0xFFFF, 0x8888, 0x1111},
    teal{0x1111, 0x7777, 0x7777};
// Rectangles run top, left, bottom, right. This one covers the pixel (3, 3) that the tests sample.
constexpr Rectangle bounds{0, 0, 8, 8};

// Creates the palette without a colour table and then sets entry after entry, with tolerance 0.
// The caller has to free it.
ColorPalette** paletteWith(const std::vector<RGBTriple>& colors, std::uint16_t usage = 0) {
  ColorPalette** palette = ColorPaletteNew(static_cast<std::int16_t>(colors.size()), nullptr, 0, 0);
  std::int16_t i = 0;
  for (const RGBTriple& color : colors) {
    SetPaletteEntryColor(palette, i, &color);
    // The index moves on only here, so that both calls address the same entry.
    SetPaletteEntryUsage(palette, i++, usage, 0);
  }
  return palette;
}

// An index outside the palette gives black, because the getter leaves its output alone then. Where
// black is expected, the entry count has to be checked as well.
RGBTriple colorOf(ColorPalette** palette, std::int16_t index) {
  RGBTriple color{};
  GetPaletteEntryColor(palette, index, &color);
  return color;
}

}  // namespace

// ---- Resources ---------------------------------------------------------------------------------

TEST(PaletteResources, AreReadInTheByteOrderThatFitsTheirSize) {
  // Two entries: white and orange, each with usage 2 and tolerance 0x100. The first one's flags
  // would say that the library may free it.
  const CompiledResources file(R"(
    data 'pltt' 1 { shorts 2 0 0x8800 0 0 0 0 0  0xFFFF 0xFFFF 0xFFFF 2 0x100 0 0 0
                    0xFFFF 0x8888 0x1111 2 0x100 0 0 0 }
    data 'pltt' 2 { 0200 0000 0000 0000 0000 0000 0000 0000  FFFF FFFF FFFF 0200 0001 0000 0000 0000
                    FFFF 8888 1111 0200 0001 0000 0000 0000 }
    data 'pltt' 3 { 0100 0000 0000 0000 0000 0000 0000 0000  FFFF FFFF FFFF 0200 0001 0000 0000 0000
                    FFFF 8888 1111 0200 0001 0000 0000 0000 }
    data 'pltt' 4 { 0300 0000 0000 0000 0000 0000 0000 0000  FFFF FFFF FFFF 0200 0001 0000 0000 0000
                    FFFF 8888 1111 0200 0001 0000 0000 0000 }
    data 'pltt' 5 { FFFF 0000 0000 0000 0000 0000 0000 0000 }
    data 'pltt' 6 { 0000 00 }
  )");
  // Both hold the same palette. In the second the count bytes 02 00 mean 2 or 512, and only 2 fits
  // the 48 bytes: 16 of header and 16 for each entry.
  for (const std::int16_t id : {1, 2}) {
    SCOPED_TRACE(id);
    ColorPalette** palette = GetPaletteResource(id);
    ASSERT_TRUE(palette);
    EXPECT_EQ((*palette)->entryCount, 2);
    EXPECT_EQ(colorOf(palette, 0), white);
    EXPECT_EQ(colorOf(palette, 1), orange);
    std::uint16_t usage = 0, tolerance = 0;
    GetPaletteEntryUsage(palette, 1, &usage, &tolerance);
    EXPECT_EQ(usage, paletteUsage::tolerant);
    EXPECT_EQ(tolerance, 0x100);
    // The flag must not be taken over from the stored data, since this palette belongs to the
    // caller, who frees it next.
    EXPECT_FALSE((*palette)->flags & paletteFlag::loadedByLibrary);
    FreeColorPalette(palette);
  }
  // The count bytes 01 00 mean 1 or 256, which would take 32 or 4112 bytes, not the 48 there are.
  // One entry lies within the data, so it is read and the rest is ignored.
  ColorPalette** longer = GetPaletteResource(3);  // neither order fits, and the host's is possible
  ASSERT_TRUE(longer);
  EXPECT_EQ((*longer)->entryCount, 1);
  FreeColorPalette(longer);
  // Number 4 claims at least 3 entries, which take 64 bytes of the 48 there are. The count of 5 is
  // FFFF in either order, and 6 ends after three bytes, before its header does.
  for (const std::int16_t id : {4, 5, 6}) {
    EXPECT_FALSE(GetPaletteResource(id)) << id;
    EXPECT_EQ(GetDrawingError(), parameterError);
  }
  EXPECT_FALSE(GetPaletteResource(7));
}

// ---- Entries -----------------------------------------------------------------------------------

TEST(PaletteEntries, OutsideThePaletteAreRefused) {
  ColorPalette** palette = paletteWith({white, orange});
  // The values just below and just above the valid range 0 to 1, and one far beyond it.
  for (const std::int16_t index : {-1, 2, 300}) {
    // None of these values occurs in the palette, whose usages and tolerances are 0, so a getter
    // that wrote to its outputs in spite of the error would be noticed.
    RGBTriple color = teal;
    std::uint16_t usage = 7, tolerance = 8;
    GetPaletteEntryColor(palette, index, &color);
    EXPECT_EQ(GetDrawingError(), parameterError);
    GetPaletteEntryUsage(palette, index, &usage, &tolerance);
    EXPECT_EQ(GetDrawingError(), parameterError);
    EXPECT_EQ(color, teal);
    EXPECT_EQ(usage, 7);
    EXPECT_EQ(tolerance, 8);
    SetPaletteEntryColor(palette, index, &color);
    EXPECT_EQ(GetDrawingError(), parameterError);
    SetPaletteEntryUsage(palette, index, 0, 0);
    EXPECT_EQ(GetDrawingError(), parameterError);
  }
  FreeColorPalette(palette);
}

TEST(PaletteEntries, GrowShrinkAndCopy) {
  ColorPalette** palette = paletteWith({white, orange, teal});
  // Growing keeps the three entries and adds black ones at the end.
  ResizeColorPalette(palette, 5);
  EXPECT_EQ((*palette)->entryCount, 5);
  EXPECT_EQ(colorOf(palette, 2), teal);
  EXPECT_EQ(colorOf(palette, 4), black);

  ColorPalette** other = paletteWith({black}, paletteUsage::tolerant);
  // Copying starts at entry 1 of five, so the length of 100 is cut to 4, and the destination grows
  // from one entry to four to take them.
  CopyPaletteEntries(palette, other, 1, 0, 100);  // four are left from there on
  EXPECT_EQ((*other)->entryCount, 4);
  EXPECT_EQ(colorOf(other, 0), orange);
  EXPECT_EQ(colorOf(other, 1), teal);
  // The source entry has usage 0, yet the destination keeps its own: the copy brings the colour
  // only.
  EXPECT_EQ((*other)->entries[0].usage, paletteUsage::tolerant);

  // Entries 0 to 2 go to 1 to 3, so the ranges overlap. Copying upwards one by one would spread
  // white over all of them; entry 3 is teal only if the source is read before it is overwritten.
  CopyPaletteEntries(palette, palette, 0, 1, 3);  // onto itself
  EXPECT_EQ(colorOf(palette, 1), white);
  EXPECT_EQ(colorOf(palette, 3), teal);
  // The end would be 32769, more than a 16-bit index can hold, so this has to be refused and not
  // wrapped round.
  CopyPaletteEntries(palette, other, 0, 32767, 2);
  EXPECT_EQ(GetDrawingError(), parameterError);
  ResizeColorPalette(palette, -3);
  EXPECT_EQ(GetDrawingError(), parameterError);
  EXPECT_EQ((*palette)->entryCount, 5);
  FreeColorPalette(palette);
  FreeColorPalette(other);
}

TEST(PaletteEntries, BecomeAColorTableAndReturn) {
  ColorPalette** palette = paletteWith({white, orange, teal});
  // The table's own colours don't matter here. It is only a handle to fill, and takes on the
  // palette's three entries.
  ColorLookupTable** table = GetColorTableResource(1);
  PaletteToColorTable(palette, table);
  ASSERT_EQ(entriesOf(table).size(), 3u);
  EXPECT_EQ((*table)->entries[1].color, orange);
  EXPECT_GE((*table)->seed, 1023u);
  // Starts empty, so that the three entries found later must come from the conversion, which also
  // gives them the usage and tolerance passed to it.
  ColorPalette** back = ColorPaletteNew(0, nullptr, 0, 0);
  ColorTableToPalette(table, back, paletteUsage::tolerant, 9);
  EXPECT_EQ((*back)->entryCount, 3);
  EXPECT_EQ(colorOf(back, 2), teal);
  EXPECT_EQ((*back)->entries[2].tolerance, 9);
  DisposeColorTable(table);
  FreeColorPalette(back);
  FreeColorPalette(palette);
}

TEST(PaletteEntries, ShowAnimationInTheirLowBytes) {
  const World world(8, bounds);
  ColorPalette** palette = paletteWith({orange, teal}, paletteUsage::animated);
  // Animation names a port and not a palette, so the palette has to be attached first.
  SetPortPalette(world.port(), palette, 0);
  // The entry keeps its own colour in the high bytes and takes the animated one into the low
  // bytes: green 0x8888 becomes 0x88FF.
  AnimatePaletteEntry(world.port(), 0, &white);
  EXPECT_EQ(colorOf(palette, 0), (RGBTriple{0xFFFF, 0x88FF, 0x11FF}));
  ColorLookupTable** table = GetColorTableResource(1);
  // From entry 1 on the palette has just one entry, so the length of 50 is cut without an error.
  // The table's colour there is black, which turns 0x7777 into 0x7700.
  AnimatePaletteEntries(world.port(), table, 1, 1, 50);
  EXPECT_EQ(GetDrawingError(), noError);
  EXPECT_EQ(colorOf(palette, 1), (RGBTriple{0x1100, 0x7700, 0x7700}));
  // A start past the end is an error, unlike a length that is too long.
  AnimatePaletteEntries(world.port(), table, 2, 0, 1);
  EXPECT_EQ(GetDrawingError(), noPaletteError);
  // Setting the usage makes the low bytes the entry's real colour: 0x88FF becomes 0xFFFF, so white
  // replaces orange for good.
  SetPaletteEntryUsage(palette, 0, paletteUsage::animated, 0);  // what shows is matched from now on
  EXPECT_EQ(colorOf(palette, 0), white);
  DisposeColorTable(table);
  FreeColorPalette(palette);
}

// ---- Palettes of ports -------------------------------------------------------------------------

TEST(PortPalettes, ServeThePortElseTheApplication) {
  const World world(32, bounds);
  ColorPalette** own = paletteWith({teal});
  ColorPalette** application = GetPortPalette(applicationPort);
  ASSERT_TRUE(application);
  EXPECT_EQ(colorOf(application, 0), white);
  EXPECT_EQ(colorOf(application, 1), black);
  EXPECT_FALSE(GetPortPalette(world.port()));
  // This call names no port and answers for the current one, the world. It has no palette yet, so
  // entry 0 of the application's serves, which is white.
  EXPECT_EQ(PaletteEntryToPixelValue(0), 0xFFFFFFu);
  SetPortPalette(world.port(), own, 1);
  EXPECT_EQ(GetPortPalette(world.port()), own);
  EXPECT_EQ(PaletteEntryToPixelValue(0), 0x117777u);
  // A port with a palette of its own doesn't fall back on the application's for an entry that is
  // missing. Black there would be 0 as well, so only the error tells the two apart.
  EXPECT_EQ(PaletteEntryToPixelValue(1), 0u);
  EXPECT_EQ(GetDrawingError(), noPaletteError);

  FreeColorPalette(own);  // the world isn't in the window list, and doesn't keep it either
  // The port must not hand out the freed handle; it counts as having no palette again.
  EXPECT_FALSE(GetPortPalette(world.port()));
  EXPECT_EQ(PaletteEntryToPixelValue(0), 0xFFFFFFu);
}

TEST(PortPalettes, TellWhenTheirWindowsAreRedrawn) {
  const World world(32, bounds);
  ColorPalette** palette = paletteWith({teal});
  // Attaches the palette anew with the given value and returns how the library has stored it, as a
  // number from 0 to 3.
  const auto updatesAfter = [&](std::int16_t updates) {
    SetPortPaletteUpdates(world.port(), palette, updates);
    return GetPaletteUpdates(palette);
  };
  // The plain values 0 and 1 act as no and yes: 2 is always set, and yes adds 1.
  EXPECT_EQ(updatesAfter(0), 2);
  EXPECT_EQ(updatesAfter(1), 3);
  // With the top bit set, the two bits below it are the answer: 0xA000 has bit 13, giving 1, and
  // 0xC000 has bit 14, giving 2.
  EXPECT_EQ(updatesAfter(std::int16_t(0xA000)), 1);
  EXPECT_EQ(updatesAfter(std::int16_t(0xC000)), 2);
  for (const std::uint16_t updates : {0, 1, 2, 3}) {
    SetPaletteUpdates(palette, updates);
    EXPECT_EQ(GetPaletteUpdates(palette), updates);
  }
  FreeColorPalette(palette);
}

/// Given again, the application's palette stays, also one that the library would free.
TEST(PortPalettes, TheApplicationsOwnMayBeGivenBack) {
  const CompiledResources file(
      "data 'pltt' 0 { 0100 0000 0000 0000 0000 0000 0000 0000 1111 7777 7777 0000 0000 0000 0000 "
      "0000 }");
  SetPortPalette(applicationPort, nullptr, 0);
  // The file number is set only while InitializePalettes runs, so that no later call looks into a
  // file that belongs to this test.
  globals().paletteResourceFile = file.file();
  InitializePalettes();
  globals().paletteResourceFile = -1;
  ColorPalette** loaded = globals().defaultPalette;
  ASSERT_TRUE(loaded);
  EXPECT_TRUE((*loaded)->flags & paletteFlag::loadedByLibrary);
  // The old palette and the new one are the same handle here. Freeing the old one before taking
  // the new would leave the port with a freed palette, so its colour is read again below.
  SetPortPalette(applicationPort, loaded, 0);
  EXPECT_EQ(GetPortPalette(applicationPort), loaded);
  EXPECT_EQ(colorOf(loaded, 0), teal);
  FreeColorPalette(loaded);
}

TEST(PortPalettes, GiveThePortItsColors) {
  const World world(32, bounds);
  ColorPalette** palette = paletteWith({teal, orange});
  SetPortPalette(world.port(), palette, 0);
  // The port remembers the number of the entry beside the colour, which the colour specification
  // then reports.
  SetForegroundPaletteEntry(1);
  ColorSpec spec;
  GetForegroundColorSpec(&spec);
  EXPECT_TRUE(spec.isPaletteEntry);
  EXPECT_EQ(spec.entry, 1);
  PaintRectangle(&bounds);
  EXPECT_EQ(world.pixels().get(3, 3), 0xFF8811u);

  // Puts another colour in place, so that orange can only come back through the specification.
  SetForegroundRGB(&white);
  SetForegroundColorSpec(&spec);
  RGBTriple color;
  GetForegroundRGB(&color);
  EXPECT_EQ(color, orange);
  SetPaletteEntryColor(palette, 1, &teal);
  // Changing the palette doesn't by itself say that the port's pixel value follows. Refreshing
  // looks up the remembered entry 1 again and finds teal.
  refreshPortColors(*world.port());
  EXPECT_EQ(world.port()->foregroundValue, 0x117777u);
  GetBackgroundColorSpec(&spec);
  EXPECT_FALSE(spec.isPaletteEntry);
  EXPECT_EQ(spec.color, white);
  FreeColorPalette(palette);
}

TEST(PortPalettes, ChooseBlackAndWhiteForAFewColors) {
  const World world(1, bounds);
  ColorPalette** palette = paletteWith({black, white});
  // The usages contradict the colours on purpose. At one bit the usage decides, so the black entry
  // gives 0, which is white, and the white entry gives 1.
  SetPaletteEntryUsage(palette, 0, paletteUsage::white, 0);
  SetPaletteEntryUsage(palette, 1, paletteUsage::black, 0);
  SetPortPalette(world.port(), palette, 0);
  EXPECT_EQ(PaletteEntryToPixelValue(0), 0u);
  EXPECT_EQ(PaletteEntryToPixelValue(1), 1u);
  FreeColorPalette(palette);
}

// ---- What devices show -------------------------------------------------------------------------

TEST(DeviceColors, FitWhenNoneIsFarOff) {
  const World world(4, bounds);
  ColorLookupTable** table = GetColorTableResource(127);
  (*table)->seed = NewColorSeed();
  EXPECT_TRUE(colorTableFitsDevice(nullptr, table, 0x4000, 0x2000));
  (*table)->entries[3].color = {0x8000, 0xFFFF, 0x8000};  // no such green
  EXPECT_FALSE(colorTableFitsDevice(nullptr, table, 0x4000, 0x2000));
  // Entries marked like this are left out of the comparison, the impossible green too, so the
  // table fits again.
  for (ColorEntry& each : entriesOf(table)) each.value = fixedTableEntry;
  EXPECT_TRUE(colorTableFitsDevice(nullptr, table, 0x4000, 0x2000));  // there is nothing to measure
  DisposeColorTable(table);
}

TEST(DeviceColors, HaveAMidpointWhenThereAreEnough) {
  for (const auto& [format, found] : {std::pair{1, false}, {8, true}, {32, true}}) {
    const World world(static_cast<FourCharacterCode>(format), bounds);
    // Goes in as one end of the range and comes out as the middle. At one bit there is nothing
    // between black and white, and the colour must stay outside the middle range checked below.
    RGBTriple color = black;
    EXPECT_EQ(FindMidpointColor(nullptr, &white, &color), found) << format;
    EXPECT_EQ(color.red > 0x6000 && color.red < 0xA000, found);
  }
}

// ---- The desktop's colours ---------------------------------------------------------------------

namespace {

/// Two windows on a desktop of 8 bits, the first one active and at the screen's top left.
class IndexedDesktop : public testing::Test {
 protected:
  // The mode is read before the body runs, because restart changes it.
  IndexedDesktop() : before_(desktop::mode()) {
    restart({.bitsPerPixel = 8});
    // The back window is made first, so that the front one, made after it and in front, ends up on
    // top and active.
    for (const auto& [window, place] : {std::pair(&back, Rectangle{200, 0, 300, 100}),
                                        std::pair(&front, Rectangle{-1, -1, 100, 100})})
      CreateNativeWindow(window, &place, nullptr, true, windowFrame::plain, inFront, false, 0);
    // Drops the updates that creating the windows caused, so that a test sees only its own.
    takeRedrawn();
  }
  // The windows have to go while the library that made them still runs, before restart terminates
  // it.
  ~IndexedDesktop() override {
    for (ToolboxWindow* each : {&front, &back}) DestroyNativeWindow(each);
    restart(before_);
  }
  /// The windows that have got something to draw since the last time.
  std::vector<const DrawingPort*> takeRedrawn() {
    // The front window is looked at first, so expected lists name it first, whichever was
    // invalidated earlier.
    std::vector<const DrawingPort*> redrawn;
    for (ToolboxWindow* each : {&front, &back}) {
      if (!RegionIsEmpty(each->updateRegion)) redrawn.push_back(each);
      SetRegionEmpty(each->updateRegion);
    }
    return redrawn;
  }
  // Changes the mode while the library is down, so it starts on the new one and needn't learn of
  // it from a message.
  static void restart(const desktop::Mode& mode) {
    LibraryTerminate();
    desktop::setMode(mode);
    LibraryInitialize(0);
  }

  // The records live in the fixture and the library works on them in place, so they must outlast
  // the windows.
  ToolboxWindow front{}, back{};

 private:
  desktop::Mode before_;
};

/// What the desktop shows where the port paints with a colour.
std::uint32_t shownWhenPainted(DrawingPort* port, const RGBTriple& color) {
  // The pixel read is the screen's (3, 3), which lies under the front window only, so that is the
  // port to pass. The port stays current afterwards.
  SetCurrentPort(port);
  SetForegroundRGB(&color);
  PaintRectangle(&bounds);
  return desktop::picture().at(3, 3);
}

// As pixels these are 0x17429B and 0x7124B9. An 8-bit desktop shows them exactly only if a palette
// has brought them in.
constexpr RGBTriple rare{0x1717, 0x4242, 0x9B9B}, rarer{0x7171, 0x2424, 0xB9B9};

}  // namespace

TEST_F(IndexedDesktop, ShowsTheFrontWindowsPalette) {
  // Without this the exact match further down would prove nothing.
  ASSERT_NE(shownWhenPainted(&front, rare), 0x17429Bu);
  ColorPalette** palette = paletteWith({white, black, rare});
  ColorPalette** other = paletteWith({rarer});
  SetPortPalette(&front, palette, 0);
  // An updates value of 1 is stored as 3, so this window is redrawn for changes made while it is
  // behind. The front one, with 0, has 2 and is redrawn only for its own.
  SetPortPalette(&back, other, 1);
  ActivatePortPalette(&front);
  EXPECT_EQ(shownWhenPainted(&front, rare), 0x17429Bu);
  EXPECT_EQ(shownWhenPainted(&front, rarer), 0x7124B9u);  // there is room for it too
  EXPECT_EQ(shownWhenPainted(&front, white), 0xFFFFFFu);
  EXPECT_EQ(takeRedrawn(), (std::vector<const DrawingPort*>{&front, &back}));

  ActivatePortPalette(&front);  // nothing changes
  EXPECT_TRUE(takeRedrawn().empty());
  ActivatePortPalette(&back);  // not the active window
  EXPECT_TRUE(takeRedrawn().empty());
  SetPaletteEntryColor(palette, 2, &teal);
  // Takes away the part of 3 that asks for redrawing behind another window, so the next change
  // reaches the front window alone.
  SetPaletteUpdates(other, 2);
  ActivatePortPalette(&front);
  EXPECT_EQ(takeRedrawn(), (std::vector<const DrawingPort*>{&front}));
}

TEST_F(IndexedDesktop, RedrawsTheWindowThatComesToTheFront) {
  // The three windows don't overlap, so bringing one forward uncovers nothing and an update has to
  // come from the colours.
  const TestWindow third({150, 300, 250, 400}, windowFrame::plain);
  ToolboxWindow* const windows[] = {&back, &front, third};
  ColorPalette** shared = paletteWith({white, black, rare});
  SetPortPalette(&front, paletteWith({white, black, rarer}), 0);
  SetPortPalette(&back, shared, 0);
  SetPortPalette(third, shared, 0);
  for (ToolboxWindow* next : windows) {
    // Whatever is pending is handled and then cleared, so that only the change of the front window
    // counts.
    dispatchMessages();
    for (const ToolboxWindow* each : windows) SetRegionEmpty(each->updateRegion);
    BringWindowToFront(next);
    dispatchMessages();
    for (const ToolboxWindow* each : windows)
      EXPECT_EQ(RegionIsEmpty(each->updateRegion), each != next);
  }
  // So is the next one when the front window goes and they share a palette that has changed.
  SetPortPalette(&front, shared, 0);
  // Nothing is activated here. The change must be noticed when the next window takes over,
  // although its palette is the same handle.
  SetPaletteEntryColor(shared, 2, &teal);
  SetRegionEmpty(front.updateRegion);
  HideWindowRecord(third);
  dispatchMessages();
  EXPECT_FALSE(RegionIsEmpty(front.updateRegion));
}

TEST_F(IndexedDesktop, TakesItsColoursBackFromAForeignWindow) {
  using namespace platform;
  SetPortPalette(&front, paletteWith({white, black, rare}), 0);
  ActivatePortPalette(&front);
  dispatchMessages();
  takeRedrawn();
  const HWND foreign = CreateWindowExA(0, paperClass(), "", WS_POPUP, 0, 0, 9, 9, nullptr, nullptr,
                                       nullptr, nullptr);
  LOGPALETTE theirs{.palNumEntries = 256};  // all black
  // Without this flag Windows would map the 256 equal colours onto a single black and leave the
  // other places alone.
  for (PALETTEENTRY& each : theirs.palPalEntry) each.peFlags = PC_NOCOLLAPSE;
  const HDC context = GetDC(foreign);
  // False lets the palette be realized as a foreground one, which may displace colours that are in
  // use.
  SelectPalette(context, CreatePalette(&theirs), false);
  RealizePalette(context);
  ReleaseDC(foreign, context);
  // Makes sure that the foreign palette has really taken the colours away.
  ASSERT_EQ(shownWhenPainted(&front, rare), 0u);
  // The library learns of the foreign palette through messages, so nothing is restored before they
  // are dispatched.
  dispatchMessages();
  EXPECT_EQ(takeRedrawn().size(), 2u);
  EXPECT_EQ(shownWhenPainted(&front, rare), 0x17429Bu);
  DestroyWindow(foreign);
}

TEST_F(IndexedDesktop, KeepsItsGroundFramesAndControlsWhenThePaletteChanges) {
  using namespace platform;
  const TestWindow other({150, 300, 250, 400});
  for (const auto& [definition, place] :
       {std::pair{controlDefinition::scrollBar, lumenfold::Rectangle{10, 5, 26, 95}},
        {controlDefinition::icon, {40, 5, 72, 37}},
        {controlDefinition::levelSlider, {40, 40, 85, 98}}})
    ControlCreate(other, &place, nullptr, true, 0, 0, 1, definition, 0);
  // Counts the pixels whose red exceeds their green by more than 0x40. Greys have equal parts and
  // never count. Messages go first, so that controls due for redrawing are drawn.
  const auto redPixels = [&other] {
    dispatchMessages();
    const desktop::Image screen = desktop::picture();
    int count = 0;
    for (int y = other.client().top; y < other.client().bottom; ++y)
      for (int x = other.client().left; x < other.client().right; ++x)
        count += (screen.at(x, y) >> 16) > 0x40 + (screen.at(x, y) >> 8 & 0xFF);
    return count;
  };
  ASSERT_EQ(redPixels(), 0);
  const auto expectColor = [](int x, int y, SystemColor wanted) {
    const std::uint32_t shown = desktop::picture().at(x, y), color = GetSysColor(wanted);
    // The picture has blue in its lowest byte while GetSysColor has red there, so byte 0 of one is
    // compared with byte 2 of the other.
    for (const int byte : {0, 1, 2}) {
      constexpr int nearestSystemColor = 0x30;
      EXPECT_NEAR(shown >> 8 * byte & 0xFF, color >> 8 * (2 - byte) & 0xFF, nearestSystemColor);
    }
  };
  {
    const TestWindow red({150, 500, 250, 600});
    std::vector<RGBTriple> reds;
    // Windows keeps 20 of the 256 places for system colours, and these reds fill the other 236.
    // Their bytes run from 0 to 235, so the last component is 0xEBEB.
    for (int i = 0; i < 236; ++i) reds.push_back({static_cast<std::uint16_t>(i * 0x101), 0, 0});
    SetPortPalette(red, paletteWith(reds), 0);
    ActivatePortPalette(red);
    expectColor(700, 500, COLOR_BACKGROUND);
    expectColor(other.frame().left + 70, other.frame().top + 2, COLOR_INACTIVECAPTION);
    // Controls that kept their old pixel values would now show up in red.
    EXPECT_EQ(redPixels(), 0);
  }
  ControlDisposeAll(other);
  expectColor(550, 200, COLOR_BACKGROUND);  // where the window was
}

TEST_F(IndexedDesktop, TakesTheFrontWindowsPaletteWithANewMode) {
  const desktop::Mode indexed = desktop::mode();
  // The palette is attached while the desktop shows direct colours. It must take effect when the
  // indexed mode returns, with no call to activate it.
  desktop::setMode({.bitsPerPixel = 32});
  dispatchMessages();
  SetPortPalette(&front, paletteWith({white, black, rare}), 0);
  desktop::setMode(indexed);
  dispatchMessages();
  EXPECT_EQ(shownWhenPainted(&front, rare), 0x17429Bu);
}

TEST_F(IndexedDesktop, ShowsEntriesThatAreSet) {
  ColorEntry entry{0, rare};
  SetCurrentDevice(GetMainScreenDevice());
  // The count is one less than the number of entries, so 0 sets a single one.
  SetDeviceEntries(40, 0, &entry);
  EXPECT_EQ(GetDrawingError(), noError);
  EXPECT_EQ(shownWhenPainted(&front, rare), 0x17429Bu);
}

TEST_F(IndexedDesktop, GivesExplicitEntriesTheirOwnPlace) {
  ColorPalette** palette = paletteWith({white, black, rare}, paletteUsage::explicitIndex);
  SetCurrentPort(&front);
  SetPortPalette(&front, palette, 0);
  // An explicit entry gives its own number as the pixel value, whatever its colour is.
  EXPECT_EQ(PaletteEntryToPixelValue(2), 2u);
  // Together with the tolerant usage the colour decides again, so the value is the one that black
  // has on the device.
  SetPaletteEntryUsage(palette, 1, paletteUsage::explicitIndex | paletteUsage::tolerant, 0);
  EXPECT_EQ(PaletteEntryToPixelValue(1), ColorToPixelValue(&black));
}
