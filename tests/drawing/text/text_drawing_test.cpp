// Text in ports, compared with what the same native font draws on a plain white page.

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/desktop.h>
#include <lumenfold/platform/gdi.h>
#include <lumenfold/platform/windows.h>

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "drawing/screen/screen_access.h"
#include "drawing/text/fonts.h"
#include "frame/operations.h"
#include "support/native_windows.h"
#include "support/picture_walker.h"

using namespace lumenfold;

namespace {

constexpr RGBTriple white{0xFFFF, 0xFFFF, 0xFFFF}, black{0, 0, 0}, red{0xFFFF, 0, 0},
    yellow{0xFFFF, 0xFFFF, 0};
constexpr std::int16_t width = 150, height = 40;
// PointVH holds v before h, so the pen starts 9 pixels from the left edge on a baseline 25 rows
// down.
constexpr PointVH pen{25, 9};

/// The page as the window system draws it: true where there is ink.
std::vector<bool> nativeInk(const platform::LOGFONTA& font, std::string_view text,
                            platform::POINT place = {pen.h, pen.v}) {
  const platform::HDC context = platform::CreateCompatibleDC(nullptr);
  platform::BITMAPINFO info{};
  info.bmiHeader.biWidth = width;
  // A negative height lays the rows out from the top down, so pixel (h, v) is at index v * width +
  // h, the order in which the ports are read back.
  info.bmiHeader.biHeight = -height;
  // At 32 bits a pixel the rows need no padding, so width * height words cover the whole bitmap.
  info.bmiHeader.biBitCount = 32;
  void* bits;
  const auto bitmap =
      platform::CreateDIBSection(context, &info, platform::DIB_RGB_COLORS, &bits, nullptr, 0);
  const auto before = platform::SelectObject(context, bitmap);
  const auto fontBefore = platform::SelectObject(context, platform::CreateFontIndirectA(&font));
  const std::span pixels(static_cast<std::uint32_t*>(bits), width * height);
  std::ranges::fill(pixels, 0xFFFFFF);
  // Ports place text by its baseline, while GDI by default takes y as the top of the character
  // cell.
  platform::SetTextAlign(context, platform::TA_BASELINE);
  platform::TextOutA(context, place.x, place.y, text.data(),
                     static_cast<std::int32_t>(text.size()));
  std::vector<bool> ink;
  // The top byte is not part of the colour and is masked off. Whatever is not pure white counts as
  // ink.
  for (const std::uint32_t pixel : pixels) ink.push_back((pixel & 0xFFFFFF) != 0xFFFFFF);
  // GDI objects must not be deleted while a context still holds them. Selecting the former font
  // hands back the one made above, which can then go; the bitmap is likewise put out of the
  // context before it is deleted.
  platform::DeleteObject(platform::SelectObject(context, fontBefore));
  platform::SelectObject(context, before);
  platform::DeleteObject(bitmap);
  platform::DeleteDC(context);
  return ink;
}

platform::LOGFONTA fontOf(const char* face, int size) {
  platform::LOGFONTA font;
  // A negative height asks for the height of the characters without their internal leading, a
  // positive one for that of the whole cell, and 0 for a default size.
  font.lfHeight = size;
  std::string_view(face).copy(font.lfFaceName, sizeof font.lfFaceName - 1);
  return font;
}

/// A white world, current, with (0, 0) at its top left.
class TextDrawing : public testing::Test {
 protected:
  // The port and device found here come back in TearDown before the world is disposed of, so that
  // no later test draws into a dead port.
  void SetUp() override { GetCurrentPortAndDevice(&port_, &device_); }
  void TearDown() override {
    SetCurrentPortAndDevice(port_, device_);
    if (world) DisposeOffscreenWorld(world);
  }
  // Each call replaces the world and its port, so fonts, modes, clip and origin set earlier are
  // gone, and tests choose theirs after it. A failed assertion leaves this function but not the
  // test that called it.
  void open(FourCharacterCode format) {
    if (world) DisposeOffscreenWorld(world);
    const Rectangle bounds{0, 0, height, width};
    ASSERT_EQ(NewOffscreenWorld(&world, format, &bounds, nullptr, nullptr, 0), noError);
    SetCurrentPortAndDevice(world, nullptr);
    EraseRectangle(&bounds);
    MovePenTo(pen.h, pen.v);
  }
  // Reads the current port in its local coordinates. A test that moves the origin has to set it
  // back before it compares pages.
  static RGBTriple at(int h, int v) {
    RGBTriple color{};
    GetPixelColor(static_cast<std::int16_t>(h), static_cast<std::int16_t>(v), &color);
    return color;
  }
  static bool same(const RGBTriple& a, const RGBTriple& b) {
    // Only the top five bits of each channel count, since the 555 format stores no more. 0xFFFF
    // and 0xF800 both give 31 and are the same; 0xF7FF gives 30 and differs.
    return a.red >> 11 == b.red >> 11 && a.green >> 11 == b.green >> 11 &&
           a.blue >> 11 == b.blue >> 11;
  }
  template <typename Expected>
  static void expectPage(Expected expected) {
    // Wrong pixels are counted and reported once, where an expectation for each could print 6000
    // failures for one page.
    int wrong = 0;
    for (int v = 0; v < height; ++v)
      for (int h = 0; h < width; ++h) wrong += !same(at(h, v), expected(h, v));
    EXPECT_EQ(wrong, 0) << "pixels of another colour";
  }
  static void expectInk(const std::vector<bool>& ink) {
    expectPage([&](int h, int v) { return ink[std::size_t(v * width + h)] ? black : white; });
  }

  // Null until a test calls open. The fixture owns it.
  DrawingPort* world = nullptr;

 private:
  DrawingPort* port_;
  GraphicsDevice** device_;
};

const CountedString sample("Quartz & jig");

}  // namespace

TEST_F(TextDrawing, LooksTheSameAtEveryDepthAndIsAsWideAsMeasured) {
  for (const FourCharacterCode format :
       {1u, 2u, 4u, 8u, 40u, 16u, pixelFormat::little555, pixelFormat::little565, 24u,
        pixelFormat::bgr24, 32u, pixelFormat::bgra, pixelFormat::abgr, pixelFormat::rgba}) {
    SCOPED_TRACE(format);
    open(format);
    SetPortTextFont(20);
    SetPortTextSize(15);
    DrawStringNative(sample);
    // The native height is six fifths of the port's text size, cut to a whole number: 15 gives 18
    // here, and elsewhere 12 gives 14 and 9 gives 10. The reference has to be made with that
    // height, not with the port's size.
    expectInk(nativeInk(fontOf("Liberation Serif", -18), sample.view()));
    PointVH after;
    GetPenLocation(&after);
    // The pen must end where measuring says it will, or text drawn in several runs would overlap
    // or leave gaps.
    EXPECT_EQ(after.h - pen.h, MeasureStringWidth(sample));
    EXPECT_EQ(after.v, pen.v);
  }
}

TEST_F(TextDrawing, TakesFontFacesSizesAndQuality) {
  struct {
    std::int16_t font, size;
    std::uint8_t faces;
    platform::LOGFONTA native;
  } cases[] = {
      {0, 12, 0, fontOf("System", -14)},
      {1, 10, 0, fontOf("MS Sans Serif", -12)},
      {77, 10, 0, fontOf("System", -12)},  // no such font
      {4, 10, 0, fontOf("Liberation Mono", -12)},
      {22, 9, boldFace, fontOf("Liberation Mono", -10)},
      {21, 14, italicFace | underlineFace, fontOf("Liberation Sans", -16)},
      {21, 0, 0, fontOf("Liberation Sans", 0)},
  };
  // fontOf sets just height and name, so the weight and styles are added afterwards, by index: 4
  // is the bold row, 5 the italic and underlined one. A row put in before them shifts both.
  cases[4].native.lfWeight = 700;
  cases[5].native.lfItalic = cases[5].native.lfUnderline = 1;
  for (const auto& each : cases) {
    SCOPED_TRACE(each.font);
    open(8);
    SetPortTextFont(each.font);
    SetPortTextSize(each.size);
    SetPortTextFace(each.faces);
    // Starts at byte 2 and takes 4 bytes, which is "jig" and the carriage return. The expected ink
    // is that of "jig" alone, so the two dots are skipped and the return leaves no mark.
    DrawTextNative("..jig\r", 2, 4);
    expectInk(nativeInk(each.native, "jig"));
    platform::LOGFONTA made;
    // The caller gets a font of its own to delete. Its height is compared too, so size 0 has to
    // arrive as native height 0 and not as a size that merely looks alike.
    void* font = GetPortNativeFont(world);
    platform::GetObjectA(font, sizeof made, &made);
    EXPECT_EQ(made.lfHeight, each.native.lfHeight);
    platform::DeleteObject(font);
  }
}

TEST_F(TextDrawing, PutsColoursWhereTheModeSays) {
  for (const FourCharacterCode format : {8u, 32u}) {
    open(format);
    // No font is chosen in this test, and the port of a new world writes in System.
    const std::vector<bool> ink = nativeInk(fontOf("System", -14), "jig");
    SetPortTextSize(12);
    SetForegroundRGB(&red);
    SetBackgroundRGB(&yellow);
    DrawTextNative("jig", 0, 3);
    // In the mode that a new port starts with, the ground between the letters stays white although
    // the background colour is yellow.
    expectPage([&](int h, int v) { return ink[std::size_t(v * width + h)] ? red : white; });

    // Copying also fills the box behind the text with the background colour. The page is not
    // erased first, so the red letters have to land exactly on those drawn before.
    SetPortTextMode(sourceCopy);
    MovePenTo(pen.h, pen.v);
    DrawTextNative("jig", 0, 3);
    FontInfo info;
    GetPortFontMetrics(&info);
    // The box runs from the pen to the measured width and from the ascent above the baseline to
    // the descent below it. The right and bottom edges lie outside it.
    const int end = pen.h + MeasureTextSpan("jig", 0, 3);
    expectPage([&](int h, int v) {
      if (ink[std::size_t(v * width + h)]) return red;
      const bool behind =
          h >= pen.h && h < end && v >= pen.v - info.ascent && v < pen.v + info.descent;
      return behind ? yellow : white;
    });

    SetPortTextMode(grayishTextMode);
    MovePenTo(pen.h, pen.v);
    DrawTextNative("jig", 0, 3);
    // The index of the first inked pixel is split into column and row: 3009 would be column 9 of
    // row 20, as 20 * 150 + 9.
    const auto inked = std::ranges::find(ink, true) - ink.begin();
    const RGBTriple gray = at(int(inked % width), int(inked / width));
    EXPECT_NEAR(gray.red, 0x8080, 0x0900);  // as near as the colours allow
    // Red and yellow have no blue, so equal red and blue show that the gray is mixed from neither
    // of the port's colours.
    EXPECT_EQ(gray.red, gray.blue);
    RGBTriple fore;
    // The gray must not stay behind as the port's foreground colour.
    GetForegroundRGB(&fore);
    EXPECT_EQ(fore.red, red.red);
  }
}

TEST_F(TextDrawing, StaysInTheClipRegionAndLeavesAHiddenPenDry) {
  open(32);
  SetPortTextSize(20);
  SetPortOrigin(-30, 10);  // all coordinates differ from those of the pixels
  ScanRegion** clip = NewEmptyRegion();
  ScanRegion** hole = NewEmptyRegion();
  // Rectangles are given as top, left, bottom, right. With the top left pixel now at h = -30, v =
  // 10, the outer one covers pixel columns 0 to 89 and rows 0 to 34, the inner one columns 20 to
  // 39 and rows 10 to 19.
  const Rectangle outer{10, -30, 45, 60}, inner{20, -10, 30, 10};
  SetRegionToRect(clip, &outer);
  SetRegionToRect(hole, &inner);
  SubtractRegions(clip, hole, clip);
  SetPortClipRegion(clip);
  // The same shift brings the pen to pixel (9, 25), where nativeInk draws.
  MovePenTo(pen.h - 30, pen.v + 10);
  DrawTextNative("MMMMMM", 0, 6);
  const std::vector<bool> ink = nativeInk(fontOf("System", -24), "MMMMMM");
  // Local coordinates equal those of the pixels again, as expectPage needs.
  SetPortOrigin(0, 0);
  expectPage([&](int h, int v) {
    // The bottom edge of the clip, row 35, needs no test: the letters M stand on the baseline at
    // row 25 and do not reach below it.
    const bool clipped = h >= 90 || (v >= 10 && v < 20 && h >= 20 && h < 40);
    return ink[std::size_t(v * width + h)] && !clipped ? black : white;
  });
  DisposeRegionHandle(clip);
  DisposeRegionHandle(hole);

  open(32);
  // A hidden pen leaves no ink but still moves on by the width of the text.
  DecrementPenVisibility();
  DrawStringNative(sample);
  expectPage([](int, int) { return white; });
  EXPECT_EQ(world->penLocation.h, pen.h + MeasureStringWidth(sample));
}

TEST_F(TextDrawing, ReachesOneBitPorts) {
  // 20 bytes hold 160 pixels, enough for a row of 150, and keep the row length even.
  std::uint8_t bits[20 * height] = {};
  const BitmapRecord bitmap{bits, 20, {0, 0, height, width}};
  DrawingPort port{};
  InitializeDrawingPort(&port);
  // Takes no port, so it relies on InitializeDrawingPort having made the new one current.
  SetPortBitmap(&bitmap);
  MovePenTo(pen.h, pen.v);
  SetPortTextSize(12);
  DrawStringNative(sample);
  const std::vector<bool> ink = nativeInk(fontOf("System", -14), sample.view());
  int wrong = 0;
  // The highest bit of a byte is its leftmost pixel and a set bit is black: column 10 is in byte
  // 1, shifted down by 5.
  for (int v = 0; v < height; ++v)
    for (int h = 0; h < width; ++h)
      wrong += (bits[v * 20 + h / 8] >> (7 - h % 8) & 1) != ink[std::size_t(v * width + h)];
  EXPECT_EQ(wrong, 0);
  ReleaseDrawingPort(&port);
}

// ---- Windows

TEST_F(TextDrawing, ShowsInAWindowAsFarAsThatIsSeen) {
  namespace desktop = platform::desktop;
  const auto open = [](int x, int y) {
    return platform::CreateWindowExA(0, platform::paperClass(), "",
                                     platform::WS_POPUP | platform::WS_VISIBLE, x, y, width, height,
                                     nullptr, nullptr, nullptr, nullptr);
  };
  const platform::HWND window = open(200, 100);
  // The later window lies on top and starts 30 pixels further right, so just columns 0 to 29 of
  // the text can be seen. The white expected beyond them is the cover's.
  const platform::HWND cover = open(200 + 30, 100);
  ToolboxWindow& port = *AttachPortToNativeWindow(window, nullptr, 0);
  SetCurrentPort(&port);
  MovePenTo(pen.h, pen.v);
  SetPortTextSize(12);
  // The window has just come into view, and the client holds the screen.
  platform::ShowWindow(window, platform::SW_HIDE);
  // The default procedure now gets the window's messages, so the window returns to the screen
  // while the port keeps the empty visible region of a hidden one, as the assertion below
  // confirms. Text has to appear all the same.
  platform::SetWindowLongA(window, platform::GWL_WNDPROC, toWord(platform::DefWindowProcA));
  platform::ShowWindow(window, platform::SW_SHOWNOACTIVATE);
  ASSERT_TRUE(RegionIsEmpty(port.visibleRegion));
  DrawStringNative(sample);
  // The second drawing, within screen access, falls on the first. Both ways of drawing must give
  // the same pixels.
  MovePenTo(pen.h, pen.v);
  BeginScreenAccess(&port);
  DrawStringNative(sample);
  EXPECT_EQ((*(*GetMainScreenDevice())->access)->lockCount, 0);  // the window system draws unlocked
  EndScreenAccess(&port);
  const std::vector<bool> ink = nativeInk(fontOf("System", -14), sample.view());
  const desktop::Image seen = desktop::picture();
  int wrong = 0;
  for (int v = 0; v < height; ++v)
    for (int h = 0; h < width; ++h)
      wrong +=
          seen.at(200 + h, 100 + v) != (ink[std::size_t(v * width + h)] && h < 30 ? 0u : 0xFFFFFFu);
  EXPECT_EQ(wrong, 0);
  DetachPortFromNativeWindow(&port);
  platform::DestroyWindow(cover);
  platform::DestroyWindow(window);
}

// ---- Scale, pieces and procedures

TEST_F(TextDrawing, GrowsWithItsScale) {
  open(32);
  SetPortTextFont(21);
  SetPortTextSize(10);
  FontInfo info{};
  PointVH numerator{2, 2}, denominator{1, 1};
  // The width comes back unscaled while the font metrics come back scaled, as the expectations
  // below show.
  const std::int16_t plain = MeasureTextScaled(3, "jig", &numerator, &denominator, &info);
  StandardTextProc(3, "jig", numerator, denominator);
  // Size 10 times 2 is 20, and six fifths of that is 24.
  expectInk(nativeInk(fontOf("Liberation Sans", -24), "jig"));
  // Letters made for the doubled size need not be exactly twice as wide as the small ones, hence
  // the tolerance.
  EXPECT_NEAR(world->penLocation.h - pen.h, 2 * plain, 2);
  FontInfo unscaled;
  GetPortFontMetrics(&unscaled);
  EXPECT_EQ(info.ascent, 2 * unscaled.ascent);
  EXPECT_EQ(info.descent, 2 * unscaled.descent);

  MovePenTo(pen.h, pen.v);
  // With v first, {1, 100} shrinks just the width, to a hundredth. Three letters may then move the
  // pen by one pixel each at most.
  StandardTextProc(3, "jig", {1, 1}, {1, 100});  // to less than a pixel for each letter
  EXPECT_LE(world->penLocation.h - pen.h, 3);
}

TEST_F(TextDrawing, IsRecordedPieceByPieceWhereEachBegins) {
  open(1);
  const Rectangle frame{0, 0, 100, 100};
  const Handle picture = asHandle(BeginPictureRecording(&frame));
  const std::string text(600, 'i');
  DrawTextNative(text.data(), 0, 600);
  EndPictureRecording();
  std::vector<std::pair<std::size_t, int>> pieces;
  for (const auto& [opcode, data] :
       PictureWalker({static_cast<char*>(*picture), std::size_t(GetHandleLength(picture))})
           .opcodes) {
    // Plain char may be signed, and a count such as 254 would then come out negative.
    const auto byte = [&data = data](std::size_t i) { return static_cast<unsigned char>(data[i]); };
    // This form carries a full position, v and then h in two bytes each, followed by the count.
    if (opcode == 0x28) pieces.push_back({byte(4), byte(2) << 8 | byte(3)});
    // This form carries a one-byte distance from where the piece before it began, so that start is
    // added. 254 letters of two pixels or more are wider than a byte can tell and need the long
    // form.
    if (opcode == 0x29) pieces.push_back({byte(1), pieces.back().second + byte(0)});
    // Read as a first piece: its one-byte h is taken as the position itself, with nothing added.
    if (opcode == 0x2B) pieces.push_back({byte(2), byte(0)});
  }
  DestroyHandle(picture);
  const int letter = MeasureCharacter('i');
  const std::vector<std::pair<std::size_t, int>> expected{
      {254, pen.h}, {254, pen.h + 254 * letter}, {92, pen.h + 508 * letter}};
  EXPECT_EQ(pieces, expected);
}

TEST_F(TextDrawing, GoesThroughThePortsOwnProcedures) {
  // The procedures below are plain function pointers and cannot capture, so they report through
  // statics. These outlive the test and are cleared for a repeated run.
  static std::string drawn;
  static int measured;
  drawn.clear();
  measured = 0;
  open(8);
  DrawingProcRecord procedures;
  GetDefaultDrawingProcs(&procedures);
  EXPECT_EQ(procedures.text, StandardTextProc.enter);
  EXPECT_EQ(procedures.measureText, MeasureTextScaled.enter);
  procedures.text = [](std::int16_t count, const void* text, PointVH numerator, PointVH) {
    drawn.append(static_cast<const char*>(text), std::size_t(count));
    // Writes the scale's numerator behind the text, so "x1" tells of one call with "x" at scale 1.
    drawn += static_cast<char>('0' + numerator.h);
  };
  procedures.measureText = [](std::int16_t count, const void*, PointVH* numerator, PointVH*,
                              FontInfo*) -> std::int16_t {
    ++measured;
    // The caller has to apply the scale that the procedure leaves behind: two characters give 20,
    // and three times that is the 60 expected below.
    numerator->h = 3;
    return static_cast<std::int16_t>(10 * count);
  };
  world->procedures = &procedures;
  DrawCharacter('x');
  // The leading p is a mark here, not a count of 112: the procedure is handed just "Literal". A p
  // alone is an empty text and does not reach the procedure at all.
  DrawStringNative(reinterpret_cast<ConstCountedText>("pLiteral"));
  DrawStringNative(reinterpret_cast<ConstCountedText>("p"));
  EXPECT_EQ(drawn, "x1Literal1");
  EXPECT_EQ(MeasureTextSpan("abc", 1, 2), 60);
  EXPECT_EQ(MeasureTextSpan("abc", 1, 0), 0);
  // Neither drawing nor the empty span asked for a measurement.
  EXPECT_EQ(measured, 1);
  // The record is local to this test, but the world lives on until TearDown and must not keep a
  // pointer to it.
  world->procedures = nullptr;
}

TEST_F(TextDrawing, IsMeasuredInTheFontThatThePortHasNow) {
  open(32);
  SetPortTextFont(20);
  SetPortTextSize(24);
  const std::int16_t large = MeasureTextSpan("width", 0, 5);
  // Putting the whole record back bypasses SetPortTextSize. Measuring therefore has to go by the
  // port's present fields, not by the last size that was set.
  const DrawingPort saved = *world;
  SetPortTextSize(9);
  const std::int16_t small = MeasureTextSpan("width", 0, 5);
  *world = saved;  // as after playing a picture
  EXPECT_EQ(MeasureTextSpan("width", 0, 5), large);
  EXPECT_LT(small * 2, large);
  EXPECT_EQ(MeasureStringWidth(reinterpret_cast<ConstCountedText>("pwidth")), large);

  SetPortTextFont(-1);
  SetPortTextSize(24);
  SetPortTextMode(sourceOr);
  // With font -1 the text is UTF-16 and the count is still in bytes: five letters make 10.
  const std::int16_t wide = MeasureTextSpan(u"width", 0, 10);
  // Nothing has been drawn since open, and measuring leaves the pen alone, so the page is still
  // white and the pen at its start.
  DrawTextNative(u"width", 0, 10);
  EXPECT_EQ(world->penLocation.h, pen.h + wide);
  expectInk(nativeInk(fontOf("Liberation Sans", -28), "width"));
}

TEST_F(TextDrawing, CutsTextToAWidth) {
  open(8);
  SetPortTextSize(12);
  CountedString text("A title that is much too long for its window");
  // The text is shortened in place, and 1 reports that it was cut. The lower limit of 80 catches a
  // cut that takes away more than it has to.
  EXPECT_EQ(TruncateCountedTextToWidth(100, text, truncateAtEnd), 1);
  EXPECT_EQ(text.view().substr(text.view().size() - 3), "...");
  EXPECT_LE(MeasureStringWidth(text), 100);
  EXPECT_GT(MeasureStringWidth(text), 80);
}

TEST_F(TextDrawing, KeepsCharacterExtraByTheTextsSize) {
  open(8);
  SetPortTextSize(16);
  SetPortCharExtra(fixedOne * 2);
  // The extra is kept as a share of the text size in 4096ths: 2 pixels at size 16 are 8192 / 16 =
  // 512.
  EXPECT_EQ(world->color.characterExtra, 4096 * 2 / 16);
  SetPortTextSize(0);
  EXPECT_EQ(world->color.characterExtra, 0);
  SetPortCharExtra(fixedOne);
  // The size is still 0 here and counts as 12, which gives 341 and avoids a division by zero.
  EXPECT_EQ(world->color.characterExtra, 4096 / 12);
}

TEST_F(TextDrawing, FillsABoxWithLines) {
  const auto inkColumns = [&](std::int16_t justification) {
    open(32);
    const Rectangle all{0, 0, height, width}, box{4, 20, 36, 100};
    // The page is black beforehand, so the text box shows itself by what it whitens. A pixel that
    // is not black outside the box is an error, a black one inside it is ink.
    PaintRectangle(&all);
    SetPortTextSize(10);
    DrawTextBox("Two lines & more", 16, &box, justification);
    // Starts reversed, so the first inked pixel sets both ends.
    std::pair<int, int> columns{width, 0};
    for (int v = 0; v < height; ++v)
      for (int h = 0; h < width; ++h) {
        const bool inside = h >= box.left && h < box.right && v >= box.top && v < box.bottom;
        if (!same(at(h, v), black)) {
          EXPECT_TRUE(inside);
        } else if (inside) {
          columns = {std::min(columns.first, h), std::max(columns.second, h)};
        }
      }
    return columns;
  };
  EXPECT_LE(inkColumns(0).first, 22);
  EXPECT_LE(inkColumns(-2).first, 22);
  EXPECT_GE(inkColumns(-1).second, 97);
  const auto [first, last] = inkColumns(1);
  // Centred text leaves about equal gaps to the first column of the box, 20, and to its last, 99.
  EXPECT_NEAR(first - 20, 99 - last, 3);
}

TEST(Fonts, AreFoundByNumberAndName) {
  CountedString name;
  GetFontNameByNumber(20, name);
  EXPECT_EQ(name.view(), "Serif");
  EXPECT_EQ(findFontNumber("serif"), 20);
  // The native name leads to the same number as the library's own, and case does not matter. An
  // unknown name gives 0.
  EXPECT_EQ(findFontNumber("LIBERATION SERIF"), 20);
  EXPECT_EQ(findFontNumber("nothing like it"), 0);
  for (std::int16_t older = 2; older <= 12; ++older) {
    GetFontNameByNumber(older, name);
    EXPECT_EQ(findFontNumber(name.view()), older);
  }
  GetFontNameByNumber(5000, name);
  EXPECT_EQ(name.view(), "");
  const Handle names = AllocateHandle(1);
  EXPECT_EQ(appendNativeFontNames(names), noError);
  // Read after appending, since a handle's block can move when it grows.
  const auto* bytes = static_cast<const std::uint8_t*>(*names);
  // The one byte the handle began with is kept, and the names follow it, each behind a count byte.
  // A name of 5 letters at 1 puts the next at 7.
  std::size_t place = 1;
  for (const FontEntry& font : fontList()) {
    EXPECT_EQ((std::string_view(reinterpret_cast<const char*>(bytes + place + 1), bytes[place])),
              font.nativeName);
    place += std::size_t{1} + bytes[place];
  }
  EXPECT_EQ(place, std::size_t(GetHandleLength(names)));
  DestroyHandle(names);
}
