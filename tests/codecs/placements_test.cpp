// Every variant of every format through the manager: mirrored, loaded in pieces, into greys, in
// bands. Random places and windows are in imagecompression/every_codec_test.cpp.

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include "imagecompression/images.h"
#include "support/band_requests.h"
#include "support/coded_films.h"
#include "support/jpeg_streams.h"
#include "support/run_length_extension.h"

using namespace lumenfold;

namespace {

// Compares each codec variant with the raw codec over a table of places and pixel formats.
// compress codes a generated picture and a FilmPlayer decodes it at 32 bits; those pixels become
// an uncompressed image, so the comparison measures placing and conversion rather than coding
// loss. drawn shows either image in the same way, and blurred evens out the dither before the
// difference is taken. A second test draws larger pictures with little memory and expects the
// pixels of a whole frame.
constexpr int width = 40, height = 36, canvas = 96;

struct Format {
  const char* name;
  FourCharacterCode type;
  // Also selects the variant: 40 is 8-bit grey, and 32 with JPEG asks for a progressive stream.
  std::int16_t depth;
};

struct Place {
  const char* name;
  TransformMatrix matrix = scaledAndMoved(1, 1, 6, 3);
  // Without a value the whole picture is used and nothing is clipped. A hole counts only together
  // with a clip, from which it is cut.
  std::optional<Rectangle> source, clip, hole;
  bool loads = false;
};

const Place places[] = {
    {"moved"},
    {.name = "over the top left", .matrix = scaledAndMoved(1, 1, -9, -19)},
    {.name = "a part, clipped",
     .source = Rectangle{0, 0, 21, 27},
     .clip = Rectangle{9, 11, 35, 37}},
    {.name = "with a hole", .clip = Rectangle{7, 9, 90, 90}, .hole = Rectangle{12, 15, 25, 30}},
    {.name = "doubled, clipped", .matrix = scaledAndMoved(2, 2), .clip = Rectangle{9, 11, 55, 47}},
    {.name = "halved", .matrix = scaledAndMoved(0.5, 0.5, 4, 2)},
    {.name = "mirrored", .matrix = scaledAndMoved(-1, -1, 50, 41)},
    {.name = "loaded", .loads = true},
    {.name = "loaded, a part", .source = Rectangle{18, 5, 33, 31}, .loads = true},
    {.name = "loaded, doubled", .matrix = scaledAndMoved(2, 2), .loads = true},
};

TestImage shades() {
  return paintedImage(width, height, [](int x, int y) {
    return rgbOf(40 + 5 * x, 60 + 5 * y, 220 - 2 * x - 2 * y);
  });
}

void compress(const Format& format, DescribedImage& into) {
  const TestImage picture = format.depth == 40 ? greyOf(shades()) : shades();
  if (format.type == jpegType) {
    JpegOptions options{.progressive = format.depth == 32};
    if (format.depth == 40) options.sampling = {0x11};
    into.data = jpegOf(picture, options);
    return;
  }
  const ImageWorld source(32, width, height);
  storeImage(picture, source.map());
  // Ample for 40 x 36 pixels, which take 5760 bytes at 32 bits; the vector is cut to the coded
  // size afterwards.
  into.data.resize(20000);
  mustWork(CompressStillImageWithOptions(source.handle(), &source.bounds, format.depth,
                                         losslessQuality, format.type, CodecChoiceAny, nullptr, 0,
                                         0, nullptr, nullptr, into.description, into.data.data()));
  into.data.resize((*into.description)->dataSize);
}

/// On black.
TestImage drawn(const DescribedImage& image, const Place& place, FourCharacterCode format) {
  const ImageWorld world(format, canvas, canvas);
  // At 8 bits the highest value is black, while in the deeper formats black is zero.
  if (world.map().pixelSize <= 8) std::ranges::fill(world.bytes(), 0xFF);
  ScanRegion **clip = NewEmptyRegion(), **hole = NewEmptyRegion();
  if (place.clip) SetRegionToRect(clip, &*place.clip);
  if (place.hole) SetRegionToRect(hole, &*place.hole);
  SubtractRegions(clip, hole, clip);
  // An empty region would clip everything away, so a place without a clip passes null instead.
  const ShownImage shown(image, world.port, place.matrix, ditherCopy, place.clip ? clip : nullptr);
  if (place.source) SequenceSetSourceRect(shown.sequence, &*place.source);

  std::vector<std::uint8_t> padded = image.data;  // codecs may ask for more than is left
  // The addition equals the size of the loading buffer, so reading up to 8192 bytes past the data
  // stays inside the vector.
  padded.resize(padded.size() + 8192);
  // All the data is in memory from the start, so the procedure has nothing to load and just
  // agrees.
  const DataLoadingProcRecord allThere{
      [](const std::uint8_t**, std::int32_t, Word) { return noError; }};
  if (place.loads) SequenceSetDataLoadingProc(shown.sequence, &allThere, 8192);
  EXPECT_EQ(place.loads
                ? RunDecompressionFrame(shown.sequence, padded.data(), 0, 0, nullptr, nullptr)
                : shown.draw(),
            noError);
  DisposeRegionHandle(clip);
  DisposeRegionHandle(hole);
  return world.image();
}

/// Means of 4 x 4 pixels, in which one dither is like another.
TestImage blurred(const TestImage& image) {
  return paintedImage(image.width / 4, image.height / 4, [&](int x, int y) {
    int red = 0, green = 0, blue = 0;
    for (int i = 0; i < 16; ++i) {
      // i walks through the square row by row: i = 6 is column 2 of row 1.
      const std::uint32_t rgb = image.at(4 * x + i % 4, 4 * y + i / 4);
      red += redOf(rgb), green += greenOf(rgb), blue += blueOf(rgb);
    }
    return rgbOf(red / 16, green / 16, blue / 16);
  });
}

struct Placements : testing::TestWithParam<Format> {};

TEST_P(Placements, ShowWhatTheUncompressedPictureShows) {
  registerRunLengthCodec();
  DescribedImage image(GetParam().type, GetParam().depth, width, height);
  compress(GetParam(), image);
  FilmPlayer player(image.description, 32);
  ASSERT_EQ(player.show(image.data), noError);
  DescribedImage plain(rawCodecType, 24, width, height);
  // Raw 24-bit data is red, green, blue for each pixel, here in rows of 40 x 3 = 120 bytes without
  // padding.
  for (const std::uint32_t rgb : player.world.image().pixels)
    for (const auto channel : {redOf, greenOf, blueOf}) plain.data.push_back(channel(rgb));
  // Below, the decoded picture is its own reference, so this check is what ties it to the source
  // picture.
  EXPECT_GT(psnr(player.world.image(), GetParam().depth == 40 ? greyOf(shades()) : shades()), 20);

  using namespace pixelFormat;
  for (const Place& place : places)
    for (const FourCharacterCode format : {bgra, bgr24, little565, 8u, grey8}) {
      SCOPED_TRACE(testing::Message() << place.name << ", format " << format);
      const TestImage ours = drawn(image, place, format), wanted = drawn(plain, place, format);
      // A small set of colors or greys leaves larger errors even in the means, so these cases get
      // the wider limit.
      const bool hasIndices = format == 8 || format == grey8 || GetParam().depth == 8;
      EXPECT_LE(largestDifference(blurred(ours), blurred(wanted)), hasIndices ? 35 : 14);
    }
}

const Format formats[] = {{"Jpeg", jpegType, 24},
                          {"ProgressiveJpeg", jpegType, 32},
                          {"GreyJpeg", jpegType, 40},
                          {"Cinepak", "cvid"_4cc, 24},
                          {"GreyCinepak", "cvid"_4cc, 40},
                          {"IndexedCinepak", "cvid"_4cc, 8},
                          {"ComponentVideo", "yuv2"_4cc, 24},
                          {"RunLength8", runLengthCodecType, 8},
                          {"RunLength16", runLengthCodecType, 16},
                          {"RunLength24", runLengthCodecType, 24},
                          {"RunLength32", runLengthCodecType, 32},
                          {"GreyRunLength", runLengthCodecType, 40}};
// GoogleTest accepts only letters, digits and underscores here, so the names in formats have no
// spaces, unlike those in places.
INSTANTIATE_TEST_SUITE_P(Formats, Placements, testing::ValuesIn(formats),
                         [](const auto& each) { return each.param.name; });

TEST(Bands, GiveThePixelsOfAWholeFrame) {
  registerRunLengthCodec();
  const TestImage picture = photograph(150, 170);
  const ImageWorld source(pixelFormat::bgra, 150, 170);
  storeImage(picture, source.map());
  DescribedImage baseline(jpegType, 24, 150, 170, jpegOf(picture, {.restartInterval = 7})),
      progressive(jpegType, 24, 150, 170, jpegOf(picture, {.progressive = true})),
      runs(runLengthCodecType, 24, 0, 0, std::vector<std::uint8_t>(120'000));
  // Drawn before memory is limited, as the reference for both JPEG streams: the same picture has
  // the same coefficients whether it is coded as baseline or progressive.
  FilmPlayer whole(baseline.description, 32);
  ASSERT_EQ(whole.show(baseline.data), noError);

  const ImageWorld world(24, 150, 170);
  // Even at three bytes a pixel, 150 x 170 pixels take 76,500 bytes. The limit also holds for the
  // compression that follows.
  const ScarceMemory scarce(60'000);  // less than a buffer for the whole picture
  ASSERT_EQ(CompressStillImageWithOptions(source.handle(), nullptr, 24, losslessQuality,
                                          runLengthCodecType, CodecChoiceAny, nullptr, 0, 0,
                                          nullptr, nullptr, runs.description, runs.data.data()),
            noError);
  EXPECT_EQ(runs.data[5], 0);  // no range of lines in the header: coded in bands
  for (const DescribedImage* image : {&baseline, &progressive, &runs}) {
    // Pixels left by the image before could otherwise hide a band that was not drawn.
    std::ranges::fill(world.bytes(), 0);
    ASSERT_EQ(ShownImage(*image, world.port).draw(), noError);
    // The run-length data is lossless and must give the source itself, whereas the JPEG streams
    // can only match another decoding.
    EXPECT_TRUE(world.image() == (image == &runs ? picture : whole.world.image()));
  }
}

}  // namespace
