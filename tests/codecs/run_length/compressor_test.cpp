// The compressor's bytes, asked for as the manager asks.

#include <gtest/gtest.h>

#include "codecs/run_length/plain_reader.h"
#include "support/direct_bands.h"
#include "support/plain_pixels.h"
#include "support/run_length_extension.h"
#include "support/test_images.h"

using namespace lumenfold;

namespace {

// Drives the run-length compressor by its component calls, without a sequence, and checks the
// bytes it writes. A Compression registers and opens the codec, owns a source and a previous image
// of the same layout, and preflights once; frame then sizes a buffer, codes the picture in one or
// more bands and returns the data. Tests alter the images or the request between calls, so the
// state of one frame, above all the previous image, carries over to the next. Results are compared
// with bytes from wholeFrame or read back by PlainRunLength.
class Compression {
 public:
  Compression(int width, int height, int depth)
      : instance((registerRunLengthCodec(),
                  OpenFirstMatchingInstance(compressorType, runLengthCodecType))),
        description(runLengthCodecType, width, height, depth),
        source(TestImage(width, height).bounds(), depth == 24 ? 32 : depth,
               depth == 24 ? 32 : depth, nullptr),
        previous(source.map().bounds, source.map().format, source.map().pixelSize, nullptr) {
    request = {.description = description,
               .callFlags = compressFlag::keepSourceAsPrevious,
               .capabilities = &capabilities,
               .sourcePixMap = source.map(),
               .previousPixMap = previous.map(),
               .spatialQuality = losslessQuality};
    EXPECT_EQ(CodecPreflightCompress(instance, &request), noError);
  }

  /// Into a buffer that is no larger than the codec has asked for.
  Bytes frame(std::uint32_t temporalQuality = 0, int bandHeight = 999) {
    const Rectangle all = source.map().bounds;
    std::int32_t room = 0;
    CodecGetMaxCompressionSizeWithSources(instance, nullptr, &all, (*request.description)->depth, 0,
                                          request.sources, &room);
    // With a flush procedure the data leaves in pieces, so the buffer gets just the size that the
    // request promises.
    Bytes data(request.flushProc.procedure ? request.bufferSize : room);
    request.data = data.data();
    request.temporalQuality = temporalQuality;
    result = noError;
    for (int top = 0; top < all.bottom && result == noError; top += bandHeight) {
      request.startLine = top;
      // Five lines in bands of 2 become 0 to 2, 2 to 4 and 4 to 5, and only the last of these
      // carries lastBand.
      request.stopLine = std::min<int>(top + bandHeight, all.bottom);
      // The base address stays at the first row and the bounds select the rows of a band, so the
      // top of both maps has to move with startLine.
      request.sourcePixMap.bounds.top = request.previousPixMap.bounds.top = std::int16_t(top);
      request.conditionFlags = (top == 0 ? codecCondition::firstBand : 0) |
                               (request.stopLine == all.bottom ? codecCondition::lastBand : 0);
      result = CodecBandCompress(instance, &request);
    }
    // The codec leaves the coded size in the description.
    data.resize((*request.description)->dataSize);
    return data;
  }

  const OwnedInstance instance;
  const PlainDescription description;
  plain::Image source, previous;
  CodecCapabilities capabilities{};
  CodecCompressParams request{};
  std::int32_t result = noError;
};

Bytes wholeFrame(int flags, int firstLine, int lineCount, const Bytes& lines) {
  // The header is 14 bytes: the size with the flags in its top byte, the 8, then first line and
  // line count, each with two zero bytes after it.
  return sized(flags, bigEndian(2, 8) + bigEndian(4, firstLine << 16) +
                          bigEndian(4, lineCount << 16) + lines);
}

TEST(RunLengthCompressor, IsNotRegisteredByStartUp) {
  // Has to come before the first Compression, whose constructor registers the codec.
  EXPECT_EQ(OpenFirstMatchingInstance(compressorType, runLengthCodecType), 0);
  CodecInfoRecord info{};
  EXPECT_EQ(CodecGetInfo(Compression(1, 1, 8).instance, &info), noError);
  EXPECT_EQ(textOf(info.name), "Run-length");
  EXPECT_EQ(info.minimumWidth, 1);
  const ComponentDescription withoutFile{compressorType, "bare"_4cc};
  const ComponentReference bare =
      RegisterComponentEntry(&withoutFile, RLE_CDComponentDispatch, 0, nullptr, nullptr, nullptr);
  // The instance is a temporary that closes at the end of this statement, before its component is
  // destroyed.
  EXPECT_EQ(CodecGetInfo(OwnedInstance(OpenComponentInstance(bare)), &info), memoryFullError);
  DestroyComponentEntry(bare);
}

TEST(RunLengthCompressor, EndsLiteralsAndRunsAtTheirLimits) {
  Compression codec(128 + 129 + 3, 1, 16);
  Bytes literal;
  // 128 different values, 129 times 500, one 0 and two 1s. The top bit is set in the source but
  // absent from the coded pixels.
  for (int x = 0; x < 260; ++x)
    codec.source.pixels().set(x, 0, 0x8000 | (x < 128 ? x : x < 257 ? 500 : x > 257));
  for (int x = 0; x < 127; ++x) literal = literal + bigEndian(2, x);
  // A literal ends at 127 pixels and a run at 128. The value 127 therefore needs a second literal,
  // and the last 500 is left over and shares a literal with the 0. Runs have negative lengths,
  // 0x80 for 128 and 0xFE for 2; 0xFF ends the line and 0 the frame.
  EXPECT_EQ(codec.frame(), wholeFrame(0x40, 0, 1,
                                      Bytes{1, 127} + literal + Bytes{1, 0, 127, 0x80, 1, 0xF4} +
                                          Bytes{2, 1, 0xF4, 0, 0, 0xFE, 0, 1, 0xFF, 0}));
  EXPECT_EQ(codec.request.similarity, 0);
}

TEST(RunLengthCompressor, CodesOnlyTheLinesAndUnitsThatHaveChanged) {
  Compression wide(600, 6, 16);
  // A temporal quality of 1024 asks for comparison with the previous image. Equal images give the
  // shortest frame.
  EXPECT_EQ(wide.frame(1024), (Bytes{0, 0, 0, 7, 0, 0, 0}));
  EXPECT_EQ(wide.request.similarity, 255 * fixedOne);
  wide.source.pixels().set(300, 1, 9);
  wide.source.pixels().set(599, 3, 8);
  EXPECT_EQ(wide.frame(1024), wholeFrame(0, 1, 3,
                                         Bytes{255, 0, 47, 1, 0, 9, 0, 255, 0xFF} + Bytes{1, 0xFF} +
                                             Bytes{255, 0, 255, 0, 92, 1, 0, 8, 0xFF, 0}));
  // keepSourceAsPrevious has brought the previous image up to date for the next comparison.
  EXPECT_EQ(wide.previous.memory(), wide.source.memory());

  // Each row has 202 units of 16 pixels, the last with only 4 pixels in use.
  Compression oneBit(201 * 16 + 4, 2, 1);
  EXPECT_EQ(oneBit.frame(1024), (Bytes{0, 0, 0, 8, 0, 0, 0x80, 0}));
  oneBit.source.memory()[400] = 0x12;
  oneBit.source.memory()[402] = 0xFF;  // half of it lies beyond the row
  // Skips count units of two bytes at 1 bit, so 127 + 73 = 200 units lead to byte 400. In the last
  // unit, 0xFF is cut to the four pixels inside the row, which leaves 0xF0.
  EXPECT_EQ(oneBit.frame(1024),
            wholeFrame(0, 0, 1, {0xFF, 0xFF, 73, 2, 0x12, 0, 0xF0, 0, 0x80, 0}));
}

TEST(RunLengthCompressor, HasRoomForTheWorstRowsOfEveryDepth) {
  for (const int depth : {1, 2, 4, 8, 16, 24, 32}) {
    for (const int width : {1, 37, 320}) {
      Compression codec(width, 3, depth);
      PlainRunLength plain(width, 3, depth);
      Bytes& memory = codec.source.memory();
      const Bytes noise = randomBytes(memory.size());
      const std::size_t unit = depth == 1 || depth == 16 ? 2 : 4;
      for (const bool key : {true, false}) {
        // The key frame is pure noise. For the delta frame every other unit is inverted, so
        // changed and unchanged units alternate and skips and short literals follow each other
        // closely.
        for (std::size_t i = 0; i < memory.size(); ++i)
          memory[i] = key || i / unit % 2 ? noise[i] : ~noise[i];
        const Bytes frame = codec.frame(key ? 0 : 1024, width == 37 ? 2 : 3);
        ASSERT_EQ(plain.read(frame), frame.size());
        // The first four bytes hold the size of the whole frame, with 0x40 in the top byte for a
        // key frame.
        EXPECT_EQ(numberAt(frame, 0, 4), (key ? 0x40000000 : 0) + frame.size());
        for (int y = 0; y < 3; ++y)
          for (int x = 0; x < width; ++x)
            ASSERT_EQ(plain.pixel(x, y) & 0xFFFFFF, codec.source.pixels().get(x, y)) << depth;
        std::copy(memory.begin(), memory.end(), codec.previous.memory().begin());
      }
    }
  }
}

TEST(RunLengthCompressor, StaysWithinTheToleranceOfItsQuality) {
  const TestImage picture = photograph(200, 30);
  // The numbers are distances in color space: a tolerance of 9 allows squares up to 81, and the
  // lower bound of 9 x 8 = 72 shows that it is really used. 1281 is 1024 + 257 and has the same
  // tolerance as 257.
  const std::pair<std::uint32_t, int> cases[] = {{0, 0},   {1, 17},  {257, 9}, {768, 2},
                                                 {896, 1}, {897, 0}, {1281, 9}};
  for (const auto& [quality, tolerance] : cases) {
    Compression codec(200, 30, 24);
    storeImage(picture, codec.source.map());
    codec.request.spatialQuality = quality;
    PlainRunLength plain(200, 30, 24);
    plain.read(codec.frame());
    int worst = 0;
    for (int i = 0; i < 200 * 30; ++i) {
      const std::uint32_t a = plain.pixel(i % 200, i / 200), b = picture.pixels[i];
      const int red = redOf(a) - redOf(b), green = greenOf(a) - greenOf(b),
                blue = blueOf(a) - blueOf(b);
      worst = std::max(worst, red * red + green * green + blue * blue);
    }
    EXPECT_LE(worst, tolerance * tolerance) << quality;
    EXPECT_GE(worst, (tolerance - 1) * tolerance) << quality;
  }
}

TEST(RunLengthCompressor, WritesThroughAFlushProcedure) {
  struct File {
    Bytes bytes;
    std::size_t place = 0;
  } file;
  Compression codec(20, 5, 32);
  storeImage(photograph(20, 5), codec.source.map());
  Bytes expected = codec.frame(0, 2);
  // Data that goes through a flush procedure is expected without the key frame flag in its first
  // byte.
  expected[0] = 0;

  codec.request.flushProc = {[](const std::uint8_t* data, std::int32_t count, Word refcon) {
                               File& to = *fromWord<File*>(refcon);
                               // Null data sets the place to count; otherwise count bytes are
                               // written and the place moves past them. This lets the codec go
                               // back to the header once the lines are out.
                               to.place = data ? to.place + count : count;
                               to.bytes.resize(std::max(to.bytes.size(), to.place));
                               if (data) std::copy_n(data, count, &to.bytes[to.place - count]);
                               return noError;
                             },
                             toWord(&file)};
  codec.request.bufferSize = 20 * 5 + 4;
  // The returned vector is only the working buffer brought to the coded size, so the content is
  // checked in the file instead.
  EXPECT_EQ(codec.frame(0, 2).size(), expected.size());
  EXPECT_EQ(file.bytes, expected);

  // 104 bytes were enough; with 103 the codec must give up rather than write past the buffer.
  --codec.request.bufferSize;
  codec.frame();
  EXPECT_EQ(codec.result, codecLoadingError);
}

TEST(RunLengthCompressor, ReadsItsOwnBytesOfItsOwnFormatOnly) {
  Compression codec(8, 1, 1);
  codec.source.memory()[0] = 0x11, codec.source.memory()[1] = 0x22;
  // A left edge of 8 makes the row begin at the second byte, 0x22. The rest of the 16-pixel unit
  // lies beyond the row and is coded as 0.
  codec.request.sourcePixMap.bounds = {0, 8, 1, 16};
  EXPECT_EQ(codec.frame(), wholeFrame(0x40, 0, 1, {0x80, 1, 0x22, 0, 0x80, 0}));

  Compression swapped(8, 1, 32);
  // This format has the same 32 bits a pixel in another byte order, so the depth alone is not
  // enough for the codec to accept it.
  swapped.request.sourcePixMap.format = pixelFormat::bgra;
  swapped.frame();
  EXPECT_EQ(swapped.result, codecError);
}

TEST(RunLengthCompressor, StoresAnImageMapThatAnswersHitTests) {
  const PlainDescription mapDescription(rawCodecType, 6, 2, 8);
  // Rows are 8 bytes long for 6 pixels; the 99s are padding that must not come back as a hit.
  const Bytes values = {0, 1, 2, 3, 4, 5, 99, 99, 7, 7, 7, 7, 7, 0, 99, 99};
  SecondarySource map{.sourceType = "imap"_4cc,
                      .sourceData = values.data(),
                      .sourceDescription = mapDescription,
                      .sourceDataSize = 16};
  Compression codec(1, 1, 32);
  std::uint8_t hit = 1;
  const auto hitAt = [&](const Bytes& frame, std::int16_t h, std::int16_t v) {
    const auto error = CodecHitTestData(codec.instance, codec.description, frame.data(),
                                        frame.size(), {v, h}, &hit);
    return error ? error : hit;
  };
  EXPECT_EQ(hitAt(codec.frame(), 0, 0), codecUnsupportedError);

  codec.request.sources = &map;
  const Bytes frame = codec.frame();
  EXPECT_EQ(PlainRunLength(1, 1, 32).read(frame), frame.size());
  std::int32_t size = 0;
  // The size of the data is passed as 0, so the codec has to find the end, map included, from the
  // frame itself.
  CodecGetCompressedImageSize(codec.instance, codec.description, frame.data(), 0, nullptr, &size);
  EXPECT_EQ(size, frame.size());
  // The map is 6 x 2 although the picture is 1 x 1. Points from -1 to past its right and lower
  // edges must answer 0.
  for (std::int16_t v = 0; v < 3; ++v)
    for (std::int16_t h = -1; h < 8; ++h)
      EXPECT_EQ(hitAt(frame, h, v), v < 2 && h >= 0 && h < 6 ? values[8 * v + h] : 0);

  Compression sixteen(4, 2, 16);
  sixteen.source.pixels().set(2, 1, 5);
  const Bytes delta = sixteen.frame(1024);
  for (std::int16_t i = 0; i < 8; ++i) {
    // 7 is neither of the expected answers, so a call that leaves the variable alone is noticed.
    // The one hit is the coded pixel: i = 6 is row 1, column 2.
    std::int32_t any = 7;
    CodecHitTestDataWithFlags(sixteen.instance, sixteen.description, delta.data(), 0,
                              {std::int16_t(i / 4), std::int16_t(i % 4)}, &any, 0);
    EXPECT_EQ(any, i == 6);
  }
}

}  // namespace
