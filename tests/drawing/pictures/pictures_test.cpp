/*
 * Checks that recorded drawing calls are stored in the expected bytes and opcodes, and that
 * playing them gives the same pixels as drawing directly. Scene functions draw into whatever port
 * is current. PicturePlaying runs a scene on one canvas for the expected pixels, then records and
 * plays it on a second canvas of the same depth. The PictureRecording tests look at single
 * properties, by walking opcodes or comparing pixels. A newly built Canvas is relied on to be the
 * current port, so the order of declarations matters.
 */
#include "support/pictures.h"

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <functional>
#include <random>
#include <string>

#include "frame/globals.h"
#include "support/picture_walker.h"

using namespace lumenfold;

namespace {

std::vector<unsigned> opcodesOf(const Picture& picture) {
  std::vector<unsigned> result;
  for (const PictureOpcode& each : PictureWalker(bytesOf(picture.handle)).opcodes)
    result.push_back(each.opcode);
  return result;
}

struct Scene {
  const char* name;
  std::function<void()> draw;
  bool scales = true;  // lines and frames of a wider pen do, copies of pixels don't
};

PixelPattern** newPattern(int pixelSize) {
  PixelPattern** const pattern = NewPixelPattern();
  PixelMap& map = **(*pattern)->map;
  // Eight pixels of pixelSize bits take pixelSize bytes, so 32 bits give 256 bytes for the eight
  // rows. The top bit set below is a flag beside the count: 32 is stored as 0x8020.
  const int rowBytes = pixelSize;
  map.rowBytes = static_cast<std::uint16_t>(rowBytes | 0x8000);
  map.bounds = {0, 0, 8, 8};
  map.pixelSize = static_cast<std::uint16_t>(pixelSize);
  map.pixelType = pixelSize > 8 ? 16 : 0;
  map.componentCount = pixelSize > 8 ? 3 : 1;
  map.componentSize = static_cast<std::uint16_t>(pixelSize > 8 ? 8 : pixelSize);
  map.format = static_cast<std::uint32_t>(pixelSize);
  const Handle data = (*pattern)->data;
  ResizeHandle(data, rowBytes * 8);
  for (int i = 0; i < rowBytes * 8; ++i)
    static_cast<std::uint8_t*>(*data)[i] =
        static_cast<std::uint8_t>(pixelSize > 8 && i % 4 == 0 ? 0 : i * 37);
  return pattern;
}

void shapes() {
  const Rectangle a{5, 6, 40, 50}, b{10, 20, 55, 78};
  const BitPattern8 stripes{{0xF0, 0xF0, 0x0F, 0x0F, 0xF0, 0xF0, 0x0F, 0x0F}};
  PaintRectangle(&a);
  FillOvalShape(&b, &stripes);
  InvertRoundRectangle(&a, 12, 10);
  PaintArcShape(&b, 30, 100);
  SetPenSize(3, 2);
  FrameRectangle(&b);
  SetBackPattern(&stripes);
  EraseRoundRectangle(&b, 9, 20);
  MovePenTo(3, 50);
  DrawLineTo(70, 4);
  DrawLineTo(75, 9);
  ResetPen();
}

void polygonAndRegion() {
  ScanRegion** const region = NewEmptyRegion();
  StartRegionRecording();
  // inner lies wholly inside the oval, so the outlines never meet: its farthest corner (15, 20) is
  // 14/21 and 19/31 of the half axes from the centre, and the squares add up to 0.82.
  const Rectangle outer{8, 8, 50, 70}, inner{15, 20, 40, 45};
  FrameOvalShape(&outer);
  FrameRectangle(&inner);
  StopRegionRecording(region);
  Polygon** const polygon = OpenPolygon();
  MovePenTo(10, 55);
  DrawLineTo(40, 2);
  DrawLineTo(72, 50);
  DrawLineTo(10, 55);
  ClosePolygon();
  PaintRegion(region);
  InvertPolygon(polygon);
  // compare() plays the picture after these handles are gone, so the recording must hold its own
  // copy of both outlines.
  DisposePolygon(polygon);
  DisposeRegionHandle(region);
}

void colors() {
  const RGBTriple red{0xFFFF, 0x2000, 0}, blue{0, 0x4000, 0xFFFF};
  const Rectangle a{2, 2, 30, 40}, b{20, 20, 58, 70};
  SetForegroundRGB(&red);
  SetBackgroundRGB(&blue);
  const BitPattern8 grey{{0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55}};
  FillRectangle(&a, &grey);
  SetPenMode(addOverMode);
  PaintOvalShape(&b);
  SetPenMode(patternCopy);
  const RGBTriple black{}, white{0xFFFF, 0xFFFF, 0xFFFF};
  SetForegroundRGB(&black);
  SetBackgroundRGB(&white);
}

template <int pixelSize>
void pixelPattern() {
  PixelPattern** const pattern = newPattern(pixelSize);
  const Rectangle a{3, 5, 44, 61};
  FillRectangleColorPattern(&a, pattern);
  FillOvalShapeColorPattern(&a, pattern);
  const RGBTriple green{0x1000, 0xC000, 0x3000};
  // The handle stays the same but its contents change, so the two fills above must have been
  // recorded with the old pixels.
  MakeRGBPattern(pattern, &green);
  const Rectangle b{30, 40, 59, 79};
  FillRectangleColorPattern(&b, pattern);
  DisposePixelPattern(pattern);
}

/// From the port itself: what is there, moved and through a region.
void copies() {
  Canvas source(8, {0, 0, 20, 30});
  source.makeCurrent();
  const RGBTriple orange{0xFFFF, 0x8000, 0};
  const Rectangle r{3, 3, 17, 20}, to{5, 10, 25, 40}, small{30, 5, 33, 6}, part{4, 4, 7, 5};
  SetForegroundRGB(&orange);
  PaintOvalShape(&r);
  const BitmapRecord* const pixels = &source.port()->bitmap;
  DrawingPort* const port = source.before();
  SetCurrentPort(port);
  // No copy scales, as each pair of rectangles has equal sides. over reaches past the source at
  // the top and the right: only its rows 0 to 11 and columns 10 to 29 have pixels, which belong at
  // rows 44 to 55 and columns 38 to 57 of the port.
  const Rectangle all{0, 0, 20, 30}, wide{35, 5, 55, 35}, over{-4, 10, 12, 50},
      right{40, 38, 56, 78};
  ScanRegion** const region = NewEmptyRegion();
  StartRegionRecording();
  FrameOvalShape(&wide);
  StopRegionRecording(region);
  TransferBits(pixels, &port->bitmap, &all, &to, sourceCopy, nullptr);
  TransferBits(pixels, &port->bitmap, &part, &small, sourceCopy, nullptr);
  TransferBits(pixels, &port->bitmap, &all, &wide, sourceCopy, region);
  TransferBits(pixels, &port->bitmap, &over, &right, sourceCopy, nullptr);
  DisposeRegionHandle(region);
}

/// Each request is for one operation.
void highlights() {
  const Rectangle a{3, 5, 30, 44}, b{20, 30, 55, 70};
  const auto request = [] {
    globals().highlightModeFlags &= static_cast<std::uint8_t>(~highlightUsedUp);
  };
  PaintRectangle(&a);
  request();
  InvertRectangle(&a);
  InvertOvalShape(&b);
  request();
  // Whether this text takes the pending request or leaves it, the picture must do the same when
  // played, or b is inverted differently.
  MovePenTo(500, 500);
  DrawTextNative("x", 0, 1);
  InvertRectangle(&b);
}

void clippedAndMoved() {
  const Rectangle clip{10, 10, 50, 60}, everything{-100, -100, 200, 200};
  const BitPattern8 stripes{{0xC0, 0x60, 0x30, 0x18, 0x0C, 0x06, 0x03, 0x81}};
  ClipPortToRect(&clip);
  SetPenPattern(&stripes);
  PaintRectangle(&everything);
  SetPortOrigin(13, 7);
  PaintOvalShape(&clip);
  // compare() plays the picture in this same port, so an origin, clip or pen left changed would
  // still be in force then.
  SetPortOrigin(0, 0);
  ClipPortToRect(&everything);
  ResetPen();
}

}  // namespace

TEST(PictureRecording, BeginsWithFrameAndVersion) {
  const Rectangle r{1, 2, 61, 82};
  // The frame as four big-endian words: 61 is 0x3D, 82 is 0x52. The _bytes suffix keeps the zeros,
  // at which a plain C string would end.
  const std::string stored = "\0\1\0\2\0\x3D\0\x52"_bytes;
  {
    Canvas canvas(0);
    RecordedPicture** const picture = BeginPictureRecording(&r);
    EXPECT_EQ(BeginPictureRecording(&r), nullptr);
    // Two bytes of size, 8 of frame and 2 of version make 12, so the size counts itself; the end
    // opcode makes it 13.
    EXPECT_EQ(bytesOf(picture).substr(0, 12), "\0\x0C"_bytes + stored + "\x11\1");
    EndPictureRecording();
    EXPECT_EQ(bytesOf(picture), "\0\x0D"_bytes + stored + "\x11\1\xFF");
    DisposePicture(picture);
  }
  Canvas canvas(32);
  const Picture picture([] {}, r);
  // A colour port records version 2, whose opcodes take two bytes: 10 bytes of size and frame, 4
  // of version, 26 of header and 2 of end make 42, or 0x2A. The header gives 72 dots per inch
  // (0x48) in both directions.
  EXPECT_EQ(bytesOf(picture.handle),
            "\0\x2A"_bytes + stored + "\0\x11\2\xFF\x0C\0\xFF\xFE\0\0\0\x48\0\0\0\x48\0\0"_bytes +
                stored + "\0\0\0\0\0\xFF"_bytes);
}

TEST(PictureRecording, TakesItsFrameFromTheResolution) {
  for (const int depth : {0, 32}) {
    Canvas canvas(depth);
    // The resolution is 144 across and 0 down. The stored frame starts at 0 and is 200 * 72 / 144
    // = 100 (0x64) wide and 300 (0x12C) high, while the header keeps the rectangle as it was
    // given.
    const PictureHeaderParams params{{10, 10, 310, 210}, 144 * fixedOne, 0, 0, 0, 0};
    const Picture picture{BeginPictureRecordingWithHeader(&params)};
    EndPictureRecording();
    // 72 dots take the place of a resolution of 0.
    EXPECT_EQ(bytesOf(picture.handle).substr(2, 8), "\0\0\0\0\1\x2C\0\x64"_bytes);
    EXPECT_EQ(bytesOf(picture.handle).substr(20, 16),
              "\0\x90\0\0\0\x48\0\0\0\x0A\0\x0A\1\x36\0\xD2"_bytes);
    // The first 0 is the high byte of the version opcode 0x0011, which the walker reports by
    // itself.
    EXPECT_EQ(opcodesOf(picture), (std::vector<unsigned>{0, 0x11, 0x0C00, 0xFF}));
  }
}

TEST(PictureRecording, WritesOnlyWhatChanges) {
  Canvas canvas(0);
  const Picture picture([] {
    const Rectangle r{1, 2, 30, 40};
    FrameRectangle(&r);
    FrameRectangle(&r);
    PaintOvalShape(&r);
    MovePenTo(5, 5);
    DrawLineTo(300, 5);
    DrawLineTo(310, 8);
    DecrementPenVisibility();
    PaintRectangle(&r);
    IncrementPenVisibility();
    RecordPictureComment(7, 0, nullptr);
    const Handle data = AllocateClearedHandle(5);
    RecordPictureComment(8, 5, data);
    DestroyHandle(data);
  });
  // After version and clip, the second frame (0x38) and the oval (0x59) use the forms that repeat
  // the last rectangle, whichever shape had it. The first line spans 295, too far for a signed
  // byte, and stores both ends (0x20); the next moves by 10 and 3 and fits the short form 0x23.
  // Painting with a hidden pen leaves nothing. Comments are 0xA0 without data, 0xA1 with it.
  EXPECT_EQ(opcodesOf(picture),
            (std::vector<unsigned>{0x11, 0x01, 0x30, 0x38, 0x59, 0x20, 0x23, 0xA0, 0xA1, 0xFF}));
}

TEST(PictureRecording, KeepsTextInPieces) {
  Canvas canvas(32);
  const std::string text(600, 'i');
  const Picture picture([&] {
    MovePenTo(10, 20);
    DrawTextNative("Hello", 0, 5);
    MovePenTo(10, 20);
    DrawTextNative("again", 0, 5);
    DrawTextNative(text.data(), 0, 600);
  });
  std::string all;
  for (const PictureOpcode& each : PictureWalker(bytesOf(picture.handle)).opcodes) {
    // Before the count byte stands the position: a whole point in 0x28, two one-byte offsets in
    // 0x2B, one in 0x29 and 0x2A.
    const std::size_t place = each.opcode == 0x28 ? 4 : each.opcode == 0x2B ? 2 : 1;
    if (each.opcode >= 0x28 && each.opcode <= 0x2B) all += each.data.substr(place + 1);
  }
  EXPECT_EQ(all, "Helloagain" + text);
}

TEST(PictureRecording, GoesOnAfterErrorsOfOtherCalls) {
  Canvas canvas(32);
  const RGBTriple red{0xFFFF, 0, 0};
  const Picture picture([&] {
    SetForegroundRGB(&red);
    TransferBits(nullptr, &canvas.port()->bitmap, &frame, &frame, sourceCopy, nullptr);
    EXPECT_NE(GetDrawingError(), noError);
    DrawTextNative("text", 0, 4);
    const Rectangle nothing{5, 5, 5, 9};
    TransferBits(&canvas.port()->bitmap, &canvas.port()->bitmap, &nothing, &frame, sourceCopy,
                 nullptr);
    EXPECT_EQ(GetDrawingError(), noError);
  });
  const std::vector<unsigned> opcodes = opcodesOf(picture);
  EXPECT_EQ(std::ranges::count(opcodes, 0x1Au), 1);
  EXPECT_EQ(std::ranges::count(opcodes, 0x29u), 1);
}

TEST(PictureRecording, SurvivesPatternsThatLie) {
  Canvas canvas(32);
  PixelPattern** const pattern = newPattern(32);
  FillRectangleColorPattern(&frame, pattern);
  const std::string expected = canvas.pixels();
  // The expected pixels stay the same for each count, so neither recording nor playing may size
  // the data by componentCount.
  for (const std::uint16_t count : {0, 5, 0xFFFF}) {
    (*(*pattern)->map)->componentCount = count;
    const Picture picture([&] { FillRectangleColorPattern(&frame, pattern); });
    EraseRectangle(&frame);
    PlayPictureInRect(picture.handle, &frame);
    EXPECT_EQ(GetDrawingError(), noError) << count;
    EXPECT_TRUE(canvas.pixels() == expected) << count;
  }
  const RGBTriple green{0x1000, 0xC000, 0x3000};
  MakeRGBPattern(pattern, &green);
  ColorLookupTable** const colors = (*(*pattern)->map)->colorTable;
  (*colors)->lastIndex = 0;
  // The table's 8 bytes of header and one entry of 8 make 16.
  ResizeHandle(asHandle(colors), 16);  // without the green entry
  const Picture picture([&] { FillRectangleColorPattern(&frame, pattern); });
  PlayPictureInRect(picture.handle, &frame);
  EXPECT_EQ(GetDrawingError(), noError);
  DisposePixelPattern(pattern);
}

TEST(PictureRecording, KeepsRegionsOfEverySize) {
  constexpr Rectangle bounds{0, 0, 200, 256};
  std::vector<std::uint8_t> bits(200 * 32);
  std::mt19937 random(3);
  // The mask keeps every other bit, so no two dots touch within a row and each is a run of its
  // own, which makes the region large. The fixed seed repeats the same dots.
  for (std::uint8_t& byte : bits) byte = random() & 0x55;
  const BitmapRecord dots{bits.data(), 32, bounds};
  ScanRegion** const region = NewEmptyRegion();
  ASSERT_EQ(BitmapToRegion(region, &dots), noError);
  ASSERT_GT((*region)->size, 0x8000);  // more than a procedure's 16-bit count says
  Canvas direct(8, bounds);
  PaintRegion(region);
  Canvas played(8, bounds);
  const Picture picture([region] { PaintRegion(region); }, bounds);
  PlayPictureInRect(picture.handle, &bounds);
  EXPECT_TRUE(played.pixels() == direct.pixels());
  DisposeRegionHandle(region);
}

TEST(PictureRecording, EndsWithItsPort) {
  DrawingPort port;
  DrawingPort* const before = GetCurrentPort(nullptr);
  InitializeColorDrawingPort(&port);
  const Picture picture(BeginPictureRecording(&frame));
  PaintRectangle(&frame);
  // No end call is made: releasing the port has to finish its open picture with the end opcode.
  ReleaseColorDrawingPort(&port);
  EXPECT_EQ(opcodesOf(picture).back(), 0xFFu);
  SetCurrentPort(before);
}

TEST(PictureRecording, KeepsCopiesAsDirectColors) {
  Canvas canvas(8);
  Canvas source(16);
  const RGBTriple magenta{0xFFFF, 0, 0xFFFF}, red{0xFFFF, 0, 0};
  SetPixelColor(3, 4, &magenta);
  canvas.makeCurrent();
  SetForegroundRGB(&red);  // colours the drawing, not what is recorded
  const Picture picture([&] {
    TransferBits(&source.port()->bitmap, &canvas.port()->bitmap, &frame, &frame, sourceCopy,
                 nullptr);
  });
  Canvas played(32);
  PlayPictureInRect(picture.handle, &frame);
  RGBTriple shown;
  GetPixelColor(3, 4, &shown);
  EXPECT_EQ(shown, magenta);
}

TEST(PictureRecording, KeepsScansOfEveryWidth) {
  constexpr Rectangle bounds{0, 0, 3, 9000};
  // 9000 one-bit pixels fill 1125 bytes, and one more keeps the row even. Packed rows of more than
  // 250 bytes store their length in a word instead of a byte.
  std::vector<std::uint8_t> bits(3 * 1126);
  std::mt19937 random(5);
  for (std::uint8_t& byte : bits) byte = random() & 0xFF;
  const BitmapRecord scan{bits.data(), 1126, bounds};
  Canvas canvas(8, bounds);
  const auto draw = [&] {
    TransferBits(&scan, &canvas.port()->bitmap, &bounds, &bounds, sourceCopy, nullptr);
  };
  draw();
  const std::string expected = canvas.pixels();
  const Picture picture(draw, bounds);
  EraseRectangle(&bounds);
  PlayPictureInRect(picture.handle, &bounds);
  EXPECT_TRUE(canvas.pixels() == expected);
}

TEST(PictureRecording, KeepsThePenAtEveryResolution) {
  Canvas canvas(32);
  const auto draw = [] {
    MovePenTo(5, 5);
    DrawLineTo(50, 30);
    SetPenSize(3, 2);
    DrawLineTo(5, 50);
  };
  draw();
  const std::string expected = canvas.pixels();
  // At 300 dots per inch the stored frame shrinks to 72/300 of this one, so playing enlarges it
  // again by about 4.17. The pen must still come out 3 by 2.
  const PictureHeaderParams params{frame, 300 * fixedOne, 300 * fixedOne, 0, 0, 0};
  // draw() left the pen at 3 by 2; without the reset, the first recorded line would be thicker
  // than the direct one.
  ResetPen();
  const Picture picture{BeginPictureRecordingWithHeader(&params)};
  draw();
  EndPictureRecording();
  EraseRectangle(&frame);
  PlayPictureInRect(picture.handle, &frame);
  EXPECT_TRUE(canvas.pixels() == expected);
}

class PicturePlaying : public testing::TestWithParam<FourCharacterCode> {
 protected:
  /// What a drawing leaves, and what its picture leaves.
  void compare(const Scene& scene) {
    SCOPED_TRACE(scene.name);
    Canvas direct(GetParam());
    scene.draw();
    const std::string expected = direct.pixels();
    Canvas recording(GetParam());
    const std::string blank = recording.pixels();
    const Picture picture(scene.draw);
    EXPECT_EQ(recording.pixels(), blank) << "recording shows nothing";
    EXPECT_NO_THROW(PictureWalker(bytesOf(picture.handle)));
    PlayPictureInRect(picture.handle, &frame);
    EXPECT_EQ(GetDrawingError(), noError);
    // Without this, a scene that draws nothing would match a picture that plays nothing.
    EXPECT_NE(expected, blank);
    EXPECT_TRUE(recording.pixels() == expected);
  }
};

TEST_P(PicturePlaying, DrawsTheSamePixels) {
  compare({"shapes", shapes});
  compare({"polygon and region", polygonAndRegion});
  compare({"clip and origin", clippedAndMoved});
  if (GetParam() == 0) return;
  compare({"colours", colors});
  compare({"copies", copies});
  compare({"highlights", highlights});
  compare({"indexed pattern", pixelPattern<8>});
  compare({"direct pattern", pixelPattern<32>});
}

INSTANTIATE_TEST_SUITE_P(OneBitAndColor, PicturePlaying, testing::Values(0, 8, 16, 32));
