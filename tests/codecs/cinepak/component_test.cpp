// Cinepak as a client meets it, through the image manager.

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include "codecs/cinepak/plain_reader.h"
#include "drawing/ports/pixel_formats.h"
#include "support/coded_films.h"
#include "support/direct_bands.h"

using namespace lumenfold;

namespace {

constexpr FourCharacterCode cinepak = "cvid"_4cc;

// The plain reader works on whole blocks of 4 by 4, so for a film of 61 by 46 its picture is 64 by
// 48 and has to be cut before it can be compared.
TestImage topLeftOf(const TestImage& image, int width, int height) {
  return paintedImage(width, height, [&](int x, int y) { return image.at(x, y); });
}

std::vector<std::uint32_t> standardPalette() {
  ColorLookupTable** table = GetColorTableResource(8);
  std::vector<std::uint32_t> palette;
  // Colours have 16 bits per component, of which the upper 8 are kept. The order of the entries
  // gives the indices.
  for (const auto& [value, color] : std::span((*table)->entries, 256))
    palette.push_back(rgbOf(color.red >> 8, color.green >> 8, color.blue >> 8));
  DisposeColorTable(table);
  return palette;
}

TEST(Cinepak, PlaysWhatItCompressesInColourGreyAndIndices) {
  const struct {
    std::int16_t depth;
    int width, height;
    double leastPsnr;
  } cases[] = {
      {24, 80, 60, 32}, {24, 61, 46, 31}, {24, 320, 180, 34}, {40, 80, 60, 40.5}, {8, 80, 60, 24}};
  for (const auto& each : cases) {
    SCOPED_TRACE(&each - cases);
    FilmMaker maker(
        cinepak, each.width, each.height,
        {.sourceFormat = pixelFormat::bgra, .depth = each.depth, .temporalQuality = normalQuality});
    FilmPlayer player(maker.description, pixelFormat::bgra);
    PlainCinepak plain((each.width + 3) & ~3, (each.height + 3) & ~3);
    const auto palette = each.depth == 8 ? standardPalette() : std::vector<std::uint32_t>();
    for (int number = 0; number < 4; ++number) {
      // Numbers 0 and 3 are key frames: number / 3 gives scene 0 to the first three and scene 1 to
      // the last, which makes the compressor give up on an inter frame.
      const bool key = number % 3 == 0;  // the last is a new scene
      TestImage picture = movingPicture(each.width, each.height, number, number / 3);
      if (each.depth == 40) picture = greyOf(picture);
      const Bytes frame = maker.add(picture);
      EXPECT_EQ(frame[0], !key);
      EXPECT_EQ(maker.similarity == 0, key);
      ASSERT_EQ(player.show(frame), noError);
      // Both readers get every frame in turn, since an inter frame builds on the one before. They
      // must agree exactly; the distance to the source picture is then the compressor's loss
      // alone.
      plain.read(frame);
      ASSERT_TRUE(player.world.image() == topLeftOf(plain.image(palette), each.width, each.height))
          << number;
      EXPECT_GT(psnr(player.world.image(), picture), each.leastPsnr);
    }
  }
}

TEST(Cinepak, DrawsStraightIntoEveryDepthAtDoubleAndHalfSize) {
  FilmMaker maker(cinepak, 80, 64);
  const Bytes frame = maker.add(photograph(80, 64));
  PlainCinepak plain(80, 64);
  plain.read(frame);
  const TestImage full = plain.image();
  // The factor is halves / 2, so wanted is 40 by 32, 80 by 64 or 160 by 128, made by skipping or
  // repeating pixels of the full picture.
  for (const int halves : {1, 2, 4}) {
    const TestImage wanted = paintedImage(40 * halves, 32 * halves, [&](int x, int y) {
      return full.at(2 * x / halves, 2 * y / halves);
    });
    for (const FourCharacterCode format : {32u, pixelFormat::little565, 8u}) {
      FilmPlayer player(maker.description, format, halves * fixedOne / 2, ditherCopy);
      ASSERT_EQ(player.show(frame), noError);
      EXPECT_FALSE(player.outFlags & frameOutFlag::usedBuffer);
      // More than 999 dB asks for an identical picture: a single level of difference in one pixel
      // would bring the ratio below 100. The other formats lose bits, so they get lower limits.
      EXPECT_GT(psnr(player.world.image(), wanted), format == 32  ? 999
                                                    : format == 8 ? 21.5
                                                                  : 30.5)
          << halves;
    }
  }
  FilmPlayer stretched(maker.description, 32, 3 * fixedOne);
  ASSERT_EQ(stretched.show(frame), noError);
  const TestImage large = stretched.world.image();
  // Takes the middle pixel of each 3 by 3 square, which stands for one pixel of the original size.
  EXPECT_GT(psnr(paintedImage(80, 64, [&](int x, int y) { return large.at(3 * x + 1, 3 * y + 1); }),
                 full),
            28);
}

TEST(Cinepak, IsDitheredOnceAtAnySize) {
  constexpr int oneLevel = 8;  // of 32
  FilmMaker maker(cinepak, 80, 64);
  const Bytes frame =
      maker.add(paintedImage(80, 64, [](int x, int y) { return rgbOf(100 + x, 90 + y, 120); }));
  for (const FixedPoint quarters : {3, 5, 6, 12}) {
    FilmPlayer dithered(maker.description, 16, quarters * fixedOne / 4, ditherCopy),
        exact(maker.description, 32, quarters * fixedOne / 4, ditherCopy);
    ASSERT_EQ(dithered.show(frame), noError);
    ASSERT_EQ(exact.show(frame), noError);
    // With 32 levels per component, neighbours are 256 / 32 = 8 apart. Dithered once, a value
    // lands on one of the two levels around it; a second pass could take it further away.
    EXPECT_LE(largestDifference(dithered.world.image(), exact.world.image()), oneLevel) << quarters;
  }
}

TEST(Cinepak, TakesItsDataRateFromTheCodecSettings) {
  FilmMaker maker(cinepak, 96, 64);
  const CodecSettings settings{{25 * 1024, 0, 100, 1}};
  SequenceSetCodecSettings(maker.sequence, &settings);
  EXPECT_GT(maker.add(noiseImage(96, 64)).size(), 3000);  // a first frame gets three shares
  // 25 * 1024 bytes a second for 100 milliseconds make 2560 bytes a frame, of which four fifths
  // are expected.
  EXPECT_NEAR(maker.add(noiseImage(96, 64)).size(), 2560 * 0.8, 150);
}

TEST(Cinepak, AsksForWhatItCanDraw) {
  using namespace pixelFormat;
  using Formats = std::vector<FourCharacterCode>;
  const Formats sixteen{little555, little565, 16};
  const struct {
    int depth;
    FourCharacterCode format;
    std::int16_t mode;
    std::uint32_t accuracy;
    std::uint8_t scaleCode;
    Formats formats;
    std::uint32_t can;
  } cases[] = {
      {24, 8, 64, 512, scaleCodeSame, {8}, codecCan::mapColors},
      {24, 8, 64, 513, scaleCodeDouble, sixteen, codecCan::scale},
      {24, 8, 0, 512, scaleCodeSame, sixteen, 0},
      {24, rgba, 0, 512, 0, {"yuvs"_4cc, "yuvu"_4cc, rgba}, 0},
      {40, rgba, 0, 512, 0, {40}, 0},
      {8, bgr24, 0, 512, 0, {bgr24}, 0},
      {8, 16, 0, 512, scaleCodeHalf, {16}, codecCan::scale},
      {8, "yuvs"_4cc, 0, 512, scaleCodeSame, {8}, 0},
  };
  // Threefold size, mirrored. The same matrix goes with each row, while codecCan::scale is
  // expected just for the double and half scale codes.
  const TransformMatrix threefold{{{3 * fixedOne}, {0, -3 * fixedOne}, {0, 0, fractionOne}}};
  for (const auto& each : cases) {
    DirectBands codec(cinepak, 9, 6, each.depth);
    codec.request.destinationPixMap.format = each.format;
    codec.request.destinationPixMap.pixelSize = std::uint16_t(bitsPerPixel(each.format));
    codec.request.transferMode = each.mode;
    codec.request.accuracy = each.accuracy;
    codec.request.scaleCode = each.scaleCode;
    codec.request.matrix = &threefold;
    EXPECT_EQ(codec.preflight(), each.formats) << &each - cases;
    const CodecCapabilities& can = codec.capabilities;
    EXPECT_EQ(can.capabilityFlags, 0x4032000 | each.can) << &each - cases;
    // 9 by 6 has to grow by 3 and 2 to fill whole blocks, which makes 12 by 8.
    EXPECT_EQ(std::tuple(can.extendWidth, can.extendHeight, can.bandMinimum), std::tuple(3, 2, 8));
  }
}

TEST(Cinepak, RefusesFramesThatItCannotHave) {
  FilmMaker maker(cinepak, 16, 16);
  const Bytes frame = maker.add(photograph(16, 16));
  FilmPlayer player(maker.description, 32);
  // One byte short; then a first byte of 2, where the compressor writes 0 or 1. Both are refused
  // before a pixel changes, and the player still shows the sound frame afterwards.
  EXPECT_EQ(player.show(std::span(frame).first(frame.size() - 1)), badCodecDataError);
  EXPECT_EQ(player.show(Bytes{2} + Bytes(frame.begin() + 1, frame.end())), badCodecDataError);
  EXPECT_TRUE(player.world.image() == TestImage(16, 16));
  EXPECT_EQ(player.show(frame), noError);

  // The procedure brings the frame to another place.
  const ImageWorld loaded(32, 16, 16);
  DirectBands codec(cinepak, 16, 16, 24);
  codec.aimAt(loaded.map());
  // Ignores the size asked for and points data at the frame whose address came in as whole.
  codec.request.dataLoadingProc = {[](const std::uint8_t** data, std::int32_t, Word whole) {
                                     *data = fromWord<const std::uint8_t*>(whole);
                                     return noError;
                                   },
                                   toWord(frame.data())};
  const Bytes header(frame.begin(), frame.begin() + 4);
  EXPECT_EQ(codec.decode(header), codecLoadingError);
  // The header alone did not do; once bufferSize covers the whole frame, the same request draws
  // it. At the end data lies behind the frame in its new place, not behind the header.
  codec.request.bufferSize = std::int32_t(frame.size());
  EXPECT_EQ(codec.decodeNextBand(), noError);
  EXPECT_EQ(codec.request.data, frame.data() + frame.size());
  EXPECT_TRUE(loaded.image() == player.world.image());
}

TEST(Cinepak, SaysHowMuchRoomItNeedsAndStopsWhenAsked) {
  const OwnedInstance codec(OpenFirstMatchingInstance(compressorType, cinepak));
  CodecInfoRecord info{};
  ASSERT_EQ(CodecGetInfo(codec, &info), noError);
  EXPECT_EQ(std::tuple(textOf(info.name), info.formatFlags, info.minimumWidth),
            std::tuple("Cinepak", 0x2C48u, 1));
  std::int32_t room = 0;
  const Rectangle screen{0, 0, 240, 320};
  CodecGetMaxCompressionSize(codec, nullptr, &screen, 24, 0, &room);
  EXPECT_EQ(room, 29796);

  const ImageWorld source(32, 8, 8);
  const PlainDescription description(cinepak, 8, 8, 24);
  Bytes data(room);
  CodecCapabilities can{};
  CodecCompressParams request{.description = description,
                              .data = data.data(),
                              .capabilities = &can,
                              .sourcePixMap = source.map()};
  ASSERT_EQ(CodecPreflightCompress(codec, &request), noError);
  request.progressProc = {[](std::int16_t, FixedPoint, Word) -> ErrorCode { return 1; }};
  EXPECT_EQ(CodecBandCompress(codec, &request), codecCancelledError);
  request.progressProc = {};
  // The flush procedure itself reports success, so the loading error comes from the compressor,
  // for a buffer of this size.
  request.flushProc = {[](const std::uint8_t*, std::int32_t, Word) { return noError; }};
  request.bufferSize = 9412;
  EXPECT_EQ(CodecBandCompress(codec, &request), codecLoadingError);
  // Differs from the format that was preflighted. The flush procedure and bufferSize are still
  // those that failed, so the other error shows that the format is judged first.
  request.sourcePixMap.format = pixelFormat::bgra;
  EXPECT_EQ(CodecBandCompress(codec, &request), codecError);
}

}  // namespace
