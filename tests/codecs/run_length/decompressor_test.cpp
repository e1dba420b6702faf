// The decompressor's answers to the band protocol.

#include <gtest/gtest.h>

#include "codecs/run_length/plain_reader.h"
#include "codecs/run_length/random_lines.h"
#include "drawing/ports/pixel_formats.h"
#include "support/direct_bands.h"
#include "support/plain_pixels.h"
#include "support/run_length_extension.h"
#include "support/test_images.h"

using namespace lumenfold;

namespace {

// Sends hand-made requests to the run-length codec and checks the formats it offers, the pixels it
// draws, the mask bits it sets and the errors it answers. A test builds the fixture, changes
// fields of request, calls preflight, decode or decodeNextBand, and then looks at shown, the image
// that the request draws into. Expected pixels come from a decode of the whole frame, from
// PlainRunLength or from values worked out by hand. The request keeps its fields between calls, so
// a loop over bands sets just the lines, the place and the flags anew.
struct Decompression : DirectBands {
  // The comma expression registers the codec before the base class is given its type. The image is
  // a member and is built after the base, so the request can be aimed at it no earlier than in the
  // body.
  Decompression(int width, int height, int depth, FourCharacterCode format, int scale = 1)
      : DirectBands((registerRunLengthCodec(), runLengthCodecType), width, height, depth),
        shown(TestImage(width * scale, height * scale).bounds(), format, bitsPerPixel(format),
              nullptr) {
    aimAt(shown.map());
    request.scaleCode = scale == 2 ? scaleCodeDouble : scaleCodeSame;
  }
  plain::Image shown;
};

/// Hands out exactly the bytes that are asked for, each time in a new place.
struct Loader {
  // The second initialiser reads file, so file has to be declared first and must hold at least 14
  // bytes.
  Bytes file, loaded = Bytes(file.begin(), file.begin() + 14);
  std::size_t place = 0;

  static ErrorCode load(const std::uint8_t** data, std::int32_t count, Word refcon) {
    Loader& self = *fromWord<Loader*>(refcon);
    // place is the offset in file of the first loaded byte. The caller hands back its reading
    // position: if it has read 4 of the 14 bytes, place grows by 4 and the next bytes start there.
    self.place += *data - self.loaded.data();
    // Near the end of the file, resize fills up with zeros: with 50 bytes left and a count of 200,
    // 150 zeros follow.
    Bytes next(self.file.begin() + self.place, self.file.end());
    next.resize(count);
    // The copy is made while the old buffer still exists, so it gets another address. The
    // assignment then frees the old buffer, and pointers into it become invalid.
    self.loaded = Bytes(next);
    *data = self.loaded.data();
    return noError;
  }
};

TEST(RunLengthDecompressor, AsksForWhatItCanDraw) {
  using namespace pixelFormat;
  using Formats = std::vector<FourCharacterCode>;
  // A row without formats expects the depth of the data as the wanted size, the others expect 0.
  // The second and third rows differ in accuracy alone: at 513 the 8-bit destination is no longer
  // offered.
  const struct {
    int depth;
    FourCharacterCode format;
    std::int16_t mode;
    std::uint32_t accuracy;
    int scale;
    Formats formats;
    int wanted;
    std::uint32_t can;
  } cases[] = {
      {16, little565, 0, 512, 1, {little565, little555, 16}, 0, 0x4182},
      {16, 8, 0x40, 512, 2, {8}, 0, 0x4201},
      {16, 8, 0x40, 513, 2, {}, 16, 0x4200},
      {24, bgr24, 0, 512, 1, {bgra, 32, abgr, rgba}, 0, 0x4000},
      {32, 16, 0, 512, 1, {}, 32, 0x4000},
      {32, 16, 0x140, 512, 1, {16, little555, little565}, 0, 0x4010},
      {40, rgba, 0, 512, 2, {rgba, bgra, 32, abgr}, 0, 0x4000},
      {4, 8, 0, 512, 1, {}, 4, 0x200},
  };
  for (const auto& each : cases) {
    Decompression codec(8, 8, each.depth, each.format, each.scale);
    codec.request.transferMode = each.mode;
    codec.request.accuracy = each.accuracy;
    EXPECT_EQ(codec.preflight(), each.formats) << &each - cases;
    EXPECT_EQ(codec.capabilities.wantedPixelSize, each.wanted) << &each - cases;
    EXPECT_EQ(codec.capabilities.capabilityFlags, 0x32000 | each.can) << &each - cases;
  }
}

TEST(RunLengthDecompressor, DrawsTheSameInBandsAndThroughALoadingProcedure) {
  // The codec has to step over an atom of 300 random bytes first. The lines after it are 3 to 10
  // of the 13.
  const Bytes frame = sized(0x80, randomBytes(300)) + frameOfLines(3, 8, randomLines(8, 30, 24));
  for (const int scale : {1, 2}) {
    Decompression whole(30, 13, 24, 32, scale);
    ASSERT_EQ(whole.decode(frame), noError);
    // The data pointer is left on the zero that ends the lines, not behind it.
    EXPECT_EQ(whole.request.data, &frame.back());
    for (const bool loads : {false, true}) {
      Decompression codec(30, 13, 24, 32, scale);
      Loader loader{frame};
      if (loads) codec.request.dataLoadingProc = {Loader::load, toWord(&loader)};
      codec.request.data = loads ? loader.loaded.data() : frame.data();
      // 200 bytes are fewer than the atom alone holds, so the codec can't get through the frame
      // without loading several times.
      codec.request.bufferSize = loads ? 200 : std::int32_t(frame.size());
      for (const int top : {4, 6, 10, 12}) {  // the others are left out
        codec.request.startLine = top;
        codec.request.stopLine = std::min(top + 2, 13);
        codec.request.destinationRect.top = std::int16_t(scale * top);
        ASSERT_EQ(codec.decodeNextBand(), noError);
        codec.request.conditionFlags = codecCondition::newDestination;
      }
      for (int y = 0; y < 13 * scale; ++y)
        for (int x = 0; x < 30 * scale; ++x)
          ASSERT_EQ(codec.shown.pixels().get(x, y),
                    y / scale < 4 || y / scale / 2 == 4 ? 0 : whole.shown.pixels().get(x, y));
    }
  }
}

TEST(RunLengthDecompressor, LoadsMoreForALineWithManyCodes) {
  Bytes line = {1};
  // A code for each single pixel makes 5 bytes out of 4. The line takes 1 + 200 + 1 = 202 bytes
  // for 160 bytes of pixels, so a buffer of 180 would hold the pixels but not the line.
  for (int x = 0; x < 40; ++x) line = line + Bytes{1, 0, 0, 0, 9};
  for (const int bufferSize : {400, 180}) {
    Decompression codec(40, 1, 32, 32);
    Loader loader{frameOfLines(0, 1, line + Bytes{0xFF})};
    codec.request.dataLoadingProc = {Loader::load, toWord(&loader)};
    codec.request.data = loader.loaded.data();
    codec.request.bufferSize = bufferSize;
    EXPECT_EQ(codec.decodeNextBand(), bufferSize == 400 ? noError : codecLoadingError);
    EXPECT_EQ(codec.shown.pixels().get(39, 0), bufferSize == 400 ? 9 : 0);
  }
}

TEST(RunLengthDecompressor, MarksThePixelsThatItChanges) {
  for (const int depth : {8, 16, 24, 32}) {
    Decompression codec(43, 6, depth, depth == 8 ? 8 : 32);
    plain::Image marks(codec.shown.map().bounds, 1, 1, nullptr);
    codec.request.maskBits = &marks.map();
    codec.request.conditionFlags = codecCondition::firstBand | codecCondition::hasMaskBits;
    const Bytes frame = frameOfLines(1, 4, randomLines(4, 43, depth));
    ASSERT_EQ(codec.decode(frame), noError);
    EXPECT_TRUE(codec.request.conditionFlags & codecCondition::changedPixelsMarked);
    PlainRunLength plain(43, 6, depth);
    plain.read(frame);
    // Rows of 43 bits are padded to 48, and the padding must stay clear. At depth 8 the last unit
    // covers pixels 40 to 43, so wasDrawn alone would also expect a mark at 43.
    for (int i = 0; i < 48 * 6; ++i)
      ASSERT_EQ(marks.pixels().get(i % 48, i / 48), i % 48 < 43 && plain.wasDrawn(i % 48, i / 48));
  }
}

TEST(RunLengthDecompressor, RefusesDamagedFrames) {
  // The line skips nothing and repeats the unit 0x0102 four times (0xFC is -4). In good it lies on
  // row 1, so pixel (3, 1) is the last one of the run.
  const Bytes line = {1, 0xFC, 1, 2, 0xFF}, good = frameOfLines(1, 0, line);
  const struct {
    const char* name;
    Bytes frame;
    int result;
  } cases[] = {
      {"fewer lines than announced", good, noError},
      {"a line that a skip of 0 ends", frameOfLines(0, 2, Bytes{1, 0, 0} + line), noError},
      {"an atom without a size", Bytes{0x80, 0, 0, 0} + good, badCodecDataError},
      {"an atom beyond the data", Bytes{0x80, 0, 1, 0} + good, badCodecDataError},
      {"half a header", Bytes(good.begin(), good.begin() + 9), badCodecDataError},
      {"half a unit", Bytes(good.begin(), good.end() - 3), badCodecDataError},
      {"a run beyond the row", frameOfLines(0, 1, {2, 0xFC, 1, 2, 0xFF}), badCodecDataError},
      {"a line below the image", frameOfLines(1, 2, line + line), badCodecDataError},
      {"units as before, at first", Bytes{1} + Bytes(good.begin() + 1, good.end()),
       codecUnsupportedError},
  };
  for (const auto& each : cases) {
    Decompression codec(4, 2, 16, 16);
    EXPECT_EQ(codec.decode(each.frame), each.result) << each.name;
    // The same codec must still draw a sound frame after it has refused a damaged one.
    EXPECT_EQ(codec.decode(good), noError) << each.name;
    EXPECT_EQ(codec.shown.pixels().get(3, 1), 0x102) << each.name;
  }

  Decompression codec(4, 2, 16, 16);
  codec.request.transferMode = 0x100;
  EXPECT_EQ(codec.decode(good), inconsistentRequestError);
  const FrameTimeRecord when{};
  codec.request.frameTime = &when;
  // A frame with a time is refused when the request covers just a part of the image, here one line
  // of two.
  codec.request.stopLine = 1;
  EXPECT_EQ(codec.decode(good), cannotScheduleError);
}

}  // namespace
