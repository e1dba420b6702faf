/*
 * Plays recorded and handmade pictures and compares the pixels, the drawing error or the port with
 * what is expected. Shapes are recorded in the frame and played into other rectangles, while byte
 * strings built by pictureBytes and bits reach opcodes, packed rows and damaged data directly.
 * Drawing goes to the canvas made last, so the order in which canvases are made and drawn into
 * matters.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <functional>
#include <string>
#include <vector>

#include "support/pictures.h"

using namespace lumenfold;

namespace {

/// Draws as if in the frame, mapped by plain utilities to somewhere else.
struct Mapped {
  Rectangle to;

  Rectangle operator()(Rectangle r) const {
    MapRectBetweenRects(&r, &frame, &to);
    return r;
  }
  PointVH operator()(PointVH p) const {
    MapPoint(&p, &frame, &to);
    return p;
  }
  // Scales without moving, as fits pen sizes and corner diameters; the call operators also add the
  // origin of the target.
  PointVH size(PointVH p) const {
    ScalePoint(&p, &frame, &to);
    return p;
  }

  void draw() const {
    const Rectangle clip = (*this)(Rectangle{3, 4, 55, 77}), a = (*this)(Rectangle{5, 6, 40, 50}),
                    b = (*this)(Rectangle{10, 20, 55, 78});
    ClipPortToRect(&clip);
    const PointVH pen = size({2, 3}), corner = size({9, 12});
    SetPenSize(pen.h, pen.v);
    FrameRectangle(&a);
    FrameOvalShape(&b);
    InvertRoundRectangle(&b, corner.h, corner.v);
    PaintArcShape(&a, 45, 200);
    const PointVH from = (*this)(PointVH{50, 2}), end = (*this)(PointVH{7, 70});
    MovePenTo(from.h, from.v);
    DrawLineTo(end.h, end.v);
    ResetPen();
    ScanRegion** const region = NewEmptyRegion();
    // The hole lies wholly inside the part, so the XOR cuts it out. The finished region is then
    // mapped as one, which is what playing a picture has to match.
    const Rectangle part{20, 30, 45, 60}, hole{25, 40, 35, 50};
    SetRegionToRect(region, &part);
    ScanRegion** const inner = NewEmptyRegion();
    SetRegionToRect(inner, &hole);
    XorRegions(region, inner, region);
    MapRegionBetweenRects(region, &frame, &to);
    InvertRegion(region);
    DisposeRegionHandle(region);
    DisposeRegionHandle(inner);
    // Opens the clip again, so that later drawing in the same port is not held back by it.
    ClipPortToRect(&wideOpenRectangle);
  }
};

/// A version 1 picture with a clip region that is wide open.
std::string pictureBytes(const std::string& opcodes) {
  // The _bytes suffix matters because the strings contain zero bytes, where a plain C string would
  // end. These two pieces are 10 + 11 = 21 bytes, a number that the test of even places counts on.
  return "\0\0\0\0\0\0\0\x3C\0\x50"_bytes + "\x01\0\x0A\x80\1\x80\1\x7F\xFF\x7F\xFF"_bytes +
         opcodes;
}
// The first one paints the rectangle 0, 0, 4, 4. Put after other opcodes it proves that the reader
// found its way past them, as pixel 3, 3 is then black.
const std::string paintCorner = "\x31\0\0\0\0\0\4\0\4"_bytes, toVersion2 = "\x11\2\xFF"_bytes;

/// A pixel map with its bounds, up to the rows: opcode, map, rectangles, mode.
std::string bits(int rowBytes, const Rectangle& bounds, int packType, int pixelSize,
                 int components) {
  std::string result = "\x9A\0\0\0\xFF"_bytes;
  // Appends the highest byte first: with size 2 the shifts are 8 and 0. Negative edges come out in
  // two's complement.
  const auto add = [&result](int value, int size = 2) {
    while (size-- > 0) result += static_cast<char>(value >> 8 * size);
  };
  const auto addRect = [&add](const Rectangle& r) {
    for (const int edge : {r.top, r.left, r.bottom, r.right}) add(edge);
  };
  // The mark 0x8000 is added here, so callers pass the plain row length.
  add(rowBytes | 0x8000);
  addRect(bounds);
  for (const int value : {1, packType}) add(value);
  for (const int value : {0, 0x480000, 0x480000}) add(value, 4);
  for (const int value : {pixelSize > 8 ? 16 : 0, pixelSize, components, 8}) add(value);
  result += std::string(12, '\0');
  addRect(bounds);
  addRect(bounds);
  add(0);
  return result;
}

}  // namespace

TEST(ScaledPictures, MatchTheMappedShapes) {
  // Holds each of the target rectangles with room around it, so drawing that strays outside a
  // target is compared as well.
  const Rectangle place{-10, -10, 150, 170};
  for (const FourCharacterCode format : {FourCharacterCode{0}, FourCharacterCode{32}}) {
    for (const Rectangle& to :
         {frame, Rectangle{0, 0, 120, 160}, Rectangle{7, 9, 37, 49}, Rectangle{3, -5, 140, 60}}) {
      SCOPED_TRACE(testing::Message() << format << ": " << to.bottom << " x " << to.right);
      Canvas direct(format, place);
      Mapped{to}.draw();
      const std::string expected = direct.pixels();
      Canvas played(format, place);
      // Recorded at the frame's own size while the second canvas is current. Recording must leave
      // no pixels there, or they would spoil the comparison.
      const Picture picture([] { Mapped{frame}.draw(); }, frame);
      PlayPictureInRect(picture.handle, &to);
      EXPECT_EQ(GetDrawingError(), noError);
      // Compared inside EXPECT_TRUE, so that a failure does not print whole images.
      EXPECT_TRUE(played.pixels() == expected);
    }
  }
}

// Each case puts some opcodes before the painted corner. If the length of their data were taken
// wrongly, the reader would go on at the wrong byte and miss the corner or report an error.
TEST(PictureOpcodes, HaveTheirLengths) {
  const struct {
    const char* name;
    std::string opcodes;
  } cases[] = {
      {"16-bit length", "\xD5\0\3abc\x24\0\1a\x2F\0\0\x92\0\2ab\xA7\0\1a"_bytes},
      {"32-bit length", "\xE5\0\0\0\3abc"_bytes},
      {"without data", "\0\x17\x18\x19\xB0\xCF\x78\x8F"_bytes},
      {"verbs that draw nothing",
       "\x35\0\0\0\0\0\x20\0\x20\x3D\x67\0\0\0\0\0\x20\0\x20\0\0\0\0"_bytes},
      {"short font name and glyph state", "\x2C\0\1a\x2E\0\2ab\x2C\0\4\0\x15\xFFz"_bytes},
      {"text", "\x28\0\x30\0\x30\5hello\x29\1\1a\x2A\1\1a\x2B\1\1\1a"_bytes},
      {"empty pixel map", bits(16, {5, 5, 5, 9}, 0, 32, 3)},
      {"unknown pack type", bits(8, {0, 0, 1, 2}, 7, 32, 3) + "\2ab"_bytes},
  };
  for (const auto& [name, opcodes] : cases) {
    SCOPED_TRACE(name);
    Canvas expected(32);
    const Rectangle corner{0, 0, 4, 4};
    PaintRectangle(&corner);
    Canvas canvas(32);
    const Picture picture(pictureBytes(opcodes + paintCorner + "\xFF"));
    PlayPictureInRect(picture.handle, &frame);
    EXPECT_EQ(GetDrawingError(), noError);
    RGBTriple color;
    GetPixelColor(3, 3, &color);
    EXPECT_EQ(color, RGBTriple{});
    EXPECT_TRUE(canvas.pixels() == expected.pixels());
  }
}

// The padding is worked out from the 21 bytes of the header and the 3 that switch the version: 24
// is even, so none is added here. The zero before the corner makes its opcode two bytes long.
TEST(PictureOpcodes, BeginAtEvenPlacesInVersion2) {
  // A face's single byte wants a byte after it; then 72 bytes, none, and a 32-bit length.
  const std::string wide = toVersion2 + std::string((21 + 3) % 2, '\0') + "\0\4\1\0\x24\0"_bytes +
                           std::string(72, 'x') + "\x80\0\x81\0\0\0\0\1a\0"_bytes + "\0"_bytes +
                           paintCorner + "\0\xFF"_bytes;
  Canvas canvas(32);
  const Picture picture(pictureBytes(wide));
  PlayPictureInRect(picture.handle, &frame);
  EXPECT_EQ(GetDrawingError(), noError);
  RGBTriple color;
  GetPixelColor(3, 3, &color);
  EXPECT_EQ(color, RGBTriple{});
}

TEST(PicturePixels, SkipTheNoOperationByte) {
  // Two pixels of three components: a literal, nothing, a run
  const std::string row = "\x06\x80\x01\xFF\xFF\xFD\x00"_bytes;
  // In the row, 6 counts the bytes that follow. 0x80 is skipped, 0x01 brings two literal bytes of
  // 0xFF, and 0xFD repeats 0 four times. The components lie one after the other, so both pixels
  // have full red and no green or blue.
  Canvas canvas(32);
  const Picture picture(pictureBytes(bits(8, {0, 0, 1, 2}, 4, 32, 3) + row + "\xFF"));
  PlayPictureInRect(picture.handle, &frame);
  EXPECT_EQ(GetDrawingError(), noError);
  RGBTriple color;
  GetPixelColor(1, 0, &color);
  EXPECT_EQ(color, (RGBTriple{0xFFFF, 0, 0}));
}

TEST(DamagedPictures, EndWithAnErrorAndLeaveThePortAlone) {
  // Two rows of four pixels. At 32 bits a row needs 16 bytes, which the 8 of "short rows" cannot
  // hold.
  const Rectangle some{0, 0, 2, 4};
  // The cut at 51 keeps what bits writes before its last two rectangles and the mode: 5 + 2 + 8 +
  // 4 + 12 + 8 + 12 bytes. The colour table follows at that point.
  const struct {
    const char* name;
    std::string opcodes;
    ErrorCode error;
  } cases[] = {
      {"no end", "", endOfFileError},
      {"length beyond the end", "\xE5\x7F\xFF\xFF\xFF"_bytes, endOfFileError},
      {"tiny region", "\x81\0\4\0\0\0\0\0\0\0\0"_bytes, parameterError},
      {"odd region", "\x81\0\x0B\0\0\0\0\0\0\0\0\0"_bytes, parameterError},
      {"region without end mark", "\x81\0\x10\0\0\0\0\0\1\0\1\0\0\0\0\0\1"_bytes, parameterError},
      {"tiny polygon", "\x71\0\2"_bytes, parameterError},
      {"reversed bounds", bits(16, {2, 0, 0, 4}, 1, 32, 3), parameterError},
      {"short rows", bits(8, some, 1, 32, 3), parameterError},
      {"odd pixel size", bits(64, some, 1, 31, 3), parameterError},
      {"five components", bits(16, some, 4, 32, 5), parameterError},
      {"rows that are cut", bits(16, some, 4, 32, 3) + "\x09zz"_bytes, endOfFileError},
      {"huge colour table", bits(4, some, 0, 8, 1).substr(0, 51) + "\0\0\0\0\0\0\x7F\xFF"_bytes,
       endOfFileError},
      {"negative colour table", bits(4, some, 0, 8, 1).substr(0, 51) + "\0\0\0\0\0\0\x80\0"_bytes,
       parameterError},
  };
  for (const FourCharacterCode format : {FourCharacterCode{0}, FourCharacterCode{32}}) {
    Canvas canvas(format);
    // A bytewise copy of the port, compared after each case. It shows that fields changed during
    // playing were put back, though not what lies behind their handles.
    DrawingPort before;
    std::memcpy(static_cast<void*>(&before), canvas.port(), sizeof before);
    for (const auto& [name, opcodes, error] : cases) {
      const Picture picture(pictureBytes(opcodes));
      PlayPictureInRect(picture.handle, &frame);
      EXPECT_EQ(GetDrawingError(), error) << name;
      EXPECT_EQ(std::memcmp(&before, canvas.port(), sizeof before), 0) << name;
    }
  }
}

TEST(PictureProcedures, AreTheStandardOnesWhereARecordIsEmpty) {
  Canvas expected(32);
  // Takes the port from GetCurrentPort, so the same steps serve for both canvases and for
  // recording.
  const auto draw = [] {
    const Rectangle r{5, 5, 20, 30}, to{30, 5, 50, 60};
    PaintOvalShape(&r);
    const DrawingPort* const port = GetCurrentPort(nullptr);
    TransferBits(&port->bitmap, &port->bitmap, &r, &to, sourceCopy, nullptr);
    RecordPictureComment(1, 0, nullptr);
  };
  draw();
  Canvas canvas(32);
  // All entries are null, and each must fall back to the standard procedure, when drawing as well
  // as when recording, playing and writing text.
  ColorDrawingProcRecord procedures{};
  canvas.port()->procedures = &procedures;
  draw();
  EXPECT_TRUE(canvas.pixels() == expected.pixels());
  const Picture picture(draw);
  EraseRectangle(&frame);
  PlayPictureInRect(picture.handle, &frame);
  EXPECT_EQ(GetDrawingError(), noError);
  MovePenTo(100, 100);
  DrawTextNative("a", 0, 1);
  // The record is declared after the canvas and is gone first, so the port must let go of it here.
  canvas.port()->procedures = nullptr;
}

TEST(PictureProcedures, GetWhatThePictureHolds) {
  // Static because the procedures are lambdas without captures, which is what lets them become
  // plain function pointers. The list is cleared in case the test runs more than once in a
  // process.
  static std::vector<int> seen;
  static RecordedPicture** inner;
  seen.clear();
  Canvas canvas(32);
  const Picture nested(pictureBytes(paintCorner + "\xFF"));
  inner = nested.handle;
  ColorDrawingProcRecord procedures;
  // Fills the record first, so that only the two entries set below differ from the standard.
  GetDefaultColorDrawingProcs(&procedures);
  procedures.pictureComment = [](std::int16_t kind, std::int16_t size, Handle data) {
    seen.insert(seen.end(), {kind, size, data ? *static_cast<char*>(*data) : 0});
    // Plays another picture from within the first. The inner one holds no comment, so this does
    // not call itself again, and the outer one must then still find its next opcode.
    PlayPictureInRect(inner, &frame);  // the outer one goes on where it was
  };
  procedures.pictureOpcode = [](Rectangle*, const Rectangle*, std::uint16_t opcode, std::uint16_t) {
    seen.push_back(opcode);
  };
  canvas.port()->procedures = &procedures;
  // A comment of kind 7 with the two bytes "ab", then the switch to version 2. That makes 21 + 7 +
  // 3 = 31 bytes, so one zero byte is needed before opcode 0x8007 can begin at an even place.
  const Picture picture(pictureBytes("\xA1\0\7\0\2ab"_bytes + toVersion2 + "\0\x80\7\0\xFF"_bytes));
  PlayPictureInRect(picture.handle, &frame);
  canvas.port()->procedures = nullptr;
  EXPECT_EQ(GetDrawingError(), noError);
  EXPECT_EQ(seen, (std::vector<int>{7, 2, 'a', 0x8007}));
  RGBTriple color;
  GetPixelColor(3, 3, &color);
  EXPECT_EQ(color, RGBTriple{});
}
