// What only a caller other than the manager asks of the JPEG decompressors.

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/processor.h>

#include "codecs/jpeg/plain_jpeg.h"
#include "support/band_requests.h"
#include "support/coded_films.h"

using namespace lumenfold;

namespace {

// Calls the JPEG codecs directly through DirectBands, without an image sequence, to check which
// requests they draw and which they refuse. The fixture codes a noise image and keeps the plain
// decoder's result as a model; drawInto sets target and matrix, lets the codec preflight and then
// decodes the current stream. A size of 18 is no multiple of 8 or 16, so units are cut at the
// right and bottom edges.
struct JpegRequests : testing::Test {
  static constexpr int size = 18;

  std::vector<std::uint8_t> stream = jpegOf(noiseImage(size, size));
  const TestImage model = plain_jpeg::decode(stream, true);
  DirectBands codec{jpegType, size, size, 24};

  std::int32_t drawInto(const PixelMap& map, const TransformMatrix& matrix = identityMatrix) {
    codec.aimAt(map);
    // Only the address is kept, often of a temporary that ends with the caller's statement, so
    // each drawing sets it again.
    codec.request.matrix = &matrix;
    codec.preflight();
    return codec.decode(stream);
  }
};

TEST_F(JpegRequests, OnlySixteenBitsAreDoubled) {
  const ImageWorld shallow(16, 2 * size, 2 * size), deep(32, 2 * size, 2 * size);
  ASSERT_EQ(drawInto(shallow.map(), scaledAndMoved(2, 2)), noError);
  EXPECT_TRUE(shallow.image() == paintedImage(2 * size, 2 * size, [&](int x, int y) {
                const std::uint32_t rgb = model.at(x / 2, y / 2);
                // Five bits are kept and their top three repeated below them: 0xB7 becomes 0xB0 |
                // 5 = 0xB5.
                return (rgb & 0xF8F8F8) | (rgb >> 5 & 0x070707);
              }));
  EXPECT_EQ(drawInto(deep.map(), scaledAndMoved(2, 2)), parameterError);
  EXPECT_EQ(drawInto(shallow.map(), scaledAndMoved(2, 1)), parameterError);
  EXPECT_EQ(drawInto(shallow.map(), scaledAndMoved(0.25, 0.25)), parameterError);
}

TEST_F(JpegRequests, GreysAndYuvGetTheLuminance) {
  const ImageWorld greys(pixelFormat::grey8, size, size), pairs(16, size, size);
  PixelMap map = pairs.map();
  for (const int samplingOfLuma : {0x22, 0x21, 0x12, 0x11})
    for (const platform::Vectors vectors : platform::allVectors) {
      const platform::VectorLimit limit(vectors);
      stream = jpegOf(noiseImage(size, size), {.sampling = {samplingOfLuma, 0x11, 0x11}});
      ASSERT_EQ(drawInto(greys.map()), noError);
      map.format = "yuvs"_4cc;
      ASSERT_EQ(drawInto(map), noError);
      // Copied because the next drawing goes over the same memory.
      const std::vector<std::uint8_t> unsignedChroma(pairs.bytes().begin(), pairs.bytes().end());
      map.format = "yuvu"_4cc;
      ASSERT_EQ(drawInto(map), noError);
      plain_jpeg::Samples samples(stream);
      for (int y = 0; y < size; ++y)
        for (int x = 0; x < size; ++x) {
          // Each pixel has a byte of luminance, then one of chroma: Cb at even x, Cr at odd x.
          const int at = y * map.bytesPerRow() + 2 * x, component = 1 + x % 2;
          // The sum of two samples in eighths, shifted by 4, is their mean in whole steps: 24 and
          // 40 give 4.
          const int luma = samples.at(x, y)[0],
                    chroma = samples.at(x & ~1, y)[component] + samples.at(x | 1, y)[component];
          ASSERT_EQ(pairs.bytes()[at], std::clamp((luma + 1028) >> 3, 0, 255));
          // White is 0 in grey8, so the luminance is stored inverted.
          ASSERT_EQ(greys.bytes()[y * greys.map().bytesPerRow() + x], 255 - pairs.bytes()[at]);
          ASSERT_EQ(unsignedChroma[at + 1], std::clamp(chroma >> 4, -128, 127) + 128);
          ASSERT_EQ(pairs.bytes()[at + 1], unsignedChroma[at + 1] ^ 0x80);
        }
    }
}

TEST_F(JpegRequests, ProgressIsToldForEachRowOfUnitsAndMayStop) {
  // Static, so that the procedure can reach it without a capture.
  static std::vector<FixedPoint> told;
  const ImageWorld world(32, size, size);
  const auto stopAt = [](std::int16_t, FixedPoint done, Word call) -> ErrorCode {
    told.push_back(done);
    // A nonzero answer stops the drawing. The count is at least 1 here, so a refcon of 0 never
    // stops it.
    return std::ssize(told) == call;
  };
  codec.request.progressProc = {stopAt, 1};
  EXPECT_EQ(drawInto(world.map()), codecCancelledError);
  EXPECT_TRUE(world.image() == TestImage(size, size));
  told.clear();
  codec.request.progressProc = {stopAt, 0};
  EXPECT_EQ(drawInto(world.map()), noError);
  // One call at the start, one after 16 of the 18 rows, one after all of them, and a closing 0.
  EXPECT_EQ(told, (std::vector{1, 16 * fixedOne / size, fixedOne, 0}));
}

TEST(MotionJpegRequests, OffsetsMustLieInTheSample) {
  const ImageWorld world(32, 8, 8);
  std::vector<std::uint8_t> header{0, 0, 0, 0, 'm', 'j', 'p', 'g'};
  // Each offset after the marker now reads 0x01010101, far beyond the 40 bytes.
  header.resize(40, 0x01);
  DirectBands codec("mjpb"_4cc, 8, 8, 24);
  codec.aimAt(world.map());
  codec.preflight();
  EXPECT_EQ(codec.decode(header), badCodecDataError);
  std::int32_t size = 0;
  EXPECT_EQ(CodecGetCompressedImageSize(codec.instance, codec.description, header.data(), 40,
                                        nullptr, &size),
            badCodecDataError);
  EXPECT_EQ(UnregisterRequest(codec.instance), noError);
}

}  // namespace
