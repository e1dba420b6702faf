// Single images: there and back, placed in every way, and recorded.

#include <lumenfold/platform/desktop.h>

#include "images.h"
#include "support/jpeg_streams.h"
#include "support/picture_walker.h"
#include "support/pictures.h"
#include "support/run_length_extension.h"

namespace {

// Each format goes through the raw codec and back without loss. The source's corner lies at (-3,
// 5) and the shown world's at (0, 0), so the pixels must be read and placed relative to each map's
// own bounds. Only `big565` is passed over.
TEST(Stills, UncompressedImagesGiveBackEveryColor) {
  std::mt19937 random;
  for (const auto& [format, depth] : plain::formats) {
    if (format == pixelFormat::big565) continue;
    const plain::World source(format, rectAt(-3, 5, 45, 9));
    source.pixels().fill(random);
    const TestDescription description;
    // Room for four bytes for each of the 405 pixels, 1620, and four more. The compressor gets
    // only the address and no size, so the buffer must hold the deepest format.
    std::vector<std::uint8_t> data(45 * 9 * 4 + 4);
    ASSERT_EQ(CompressStillImage(mapOf(source), nullptr, normalQuality, rawCodecType, description,
                                 data.data()),
              noError);
    EXPECT_EQ(description->depth, depth);
    const plain::World shown(format, rectAt(0, 0, 45, 9));
    ASSERT_EQ(DrawImageScaledToRect(data.data(), description, mapOf(shown), nullptr,
                                    &shown.pixels().bounds, sourceCopy, nullptr),
              noError);
    EXPECT_EQ(imageOf(shown), imageOf(source)) << format;
  }
}

// The source has a color table of its own or 32 bits a pixel. At 32 bits the part of 61 by 80
// takes 19520 bytes, which doesn't fit into 9000 at once.
TEST(Stills, APartWithColorsOfItsOwnIsCompressedInBandsWhenMemoryIsScarce) {
  std::mt19937 random;
  ColorLookupTable** colors = plain::randomColors(random, 8);
  for (const FourCharacterCode format : {8u, pixelFormat::bgra}) {
    const plain::World source(format, rectAt(0, 0, 70, 90), colors);
    source.pixels().fill(random);
    // Taken before memory gets scarce, so that the reference copy doesn't use up the little that
    // is left.
    const TestImage all = imageOf(source);
    const Rectangle part = rectAt(3, 7, 61, 80);
    const ScarceMemory scarce(9000);
    // Pixel (0, 0) of the still is pixel (3, 7) of the source. The still is decoded while memory
    // is still scarce.
    EXPECT_EQ(Still(mapOf(source), rawCodecType, 0, &part).decoded(),
              paintedImage(61, 80, [&](int x, int y) { return all.at(x + 3, y + 7); }));
  }
  // Only now, since both worlds of the loop were made with this table.
  DisposeColorTable(colors);
}

// Lossy results are judged by their signal-to-noise ratio, where higher means closer, and each
// codec has a floor of its own. A JPEG can't be made at all: the call must answer `noCodecError`.
TEST(Stills, LossyCodecsComeCloseAndThereIsNoCompressorForJpeg) {
  const TestImage photo = photograph(67, 45);
  EXPECT_GT(psnr(Still(photo, "yuv2"_4cc).decoded(), photo), 33);
  EXPECT_GT(psnr(Still(photo, "cvid"_4cc).decoded(), photo), 28);
  const plain::World source(32);
  char data[1024];
  EXPECT_EQ(
      CompressStillImage(mapOf(source), nullptr, normalQuality, jpegType, TestDescription(), data),
      noCodecError);
}

// Drawing and converting must decode the same data to the same colors. Against the photo only
// closeness can be asked for, as JPEG loses detail, but the two results must agree exactly.
TEST(Stills, AJpegIsConvertedToTheColorsThatDrawingItGives) {
  const TestImage photo = photograph(50, 35);
  const std::vector<std::uint8_t> jpeg = jpegOf(photo);
  const TestDescription description(jpegType, 50, 35);
  // The description is built from type and size alone, so the length of the data has to be filled
  // in before it is used.
  description->dataSize = static_cast<std::int32_t>(jpeg.size());
  const plain::World world(32, photo.bounds());
  ASSERT_EQ(DrawImageScaledToRect(jpeg.data(), description, mapOf(world), nullptr,
                                  &world.pixels().bounds, sourceCopy, nullptr),
            noError);
  EXPECT_GT(psnr(imageOf(world), photo), 28);
  // A blank image of the same size, compressed only to get a description and a buffer that is
  // large enough. The conversion writes over both.
  Still converted(TestImage(50, 35), rawCodecType);
  ASSERT_EQ(ConvertCompressedImage(description, jpeg.data(), 0, nullptr, normalQuality,
                                   normalQuality, rawCodecType, CodecChoiceAny,
                                   converted.description, converted.data.data()),
            noError);
  EXPECT_EQ(converted.decoded(), imageOf(world));
}

// The converted image is raw and so adds no loss: it must decode to just the pixels that the lossy
// video gives. A depth of 24 leaves eight bits for each of the three colors.
TEST(Stills, AConvertedImageKeepsEightBitsAColor) {
  const Still video(photograph(50, 35), "yuv2"_4cc);
  Still converted(TestImage(50, 35), rawCodecType);
  ASSERT_EQ(ConvertCompressedImage(video.description, video.data.data(), 0, nullptr, normalQuality,
                                   normalQuality, rawCodecType, CodecChoiceAny,
                                   converted.description, converted.data.data()),
            noError);
  EXPECT_EQ(converted.description->depth, 24);
  EXPECT_EQ(converted.decoded(), video.decoded());
}

// The similarity is a fixed-point share, with `fixedOne` for an exact match. The last part checks
// that an error from the codec's band call comes out of the measurement unchanged.
TEST(Stills, SimilarityIsTheShareOfPixelsThatAreAlike) {
  std::mt19937 random;
  for (const FourCharacterCode format : {8u, 16u, 32u, pixelFormat::bgra, pixelFormat::little555}) {
    const plain::World world(format, rectAt(0, 0, 20, 16));
    world.pixels().fill(random);
    const Rectangle top = rectAt(0, 0, 20, 4);
    // The top rows get one color before the still is made, so that erasing them later changes
    // every pixel there. Random pixels could happen to equal the erased color and spoil the exact
    // share.
    PaintRectangle(&top);
    const Still still(mapOf(world), rawCodecType);
    const auto similarity = [&] {
      // A share can't be negative, so a call that doesn't write its result is noticed.
      FixedPoint share = -1;
      EXPECT_EQ(MeasureImageSimilarity(mapOf(world), nullptr, still.description, still.data.data(),
                                       &share),
                noError);
      return share;
    };
    EXPECT_EQ(similarity(), fixedOne);
    EraseRectangle(&top);
    // 4 of the 16 rows now differ, 80 of 320 pixels, which leaves three quarters alike.
    EXPECT_EQ(similarity(), fixedOne * 3 / 4);
  }
  TestCodec failing;
  failing.bandResult = badCodecDataError;
  const TestImage image(8, 8);
  const plain::World world(32, image.bounds());
  FixedPoint share = 0;
  EXPECT_EQ(MeasureImageSimilarity(mapOf(world), nullptr, TestDescription(testCodecType, 8, 8),
                                   image.pixels.data(), &share),
            badCodecDataError);
}

// The same rectangle is compared with a still of the whole map and with a still of just that
// rectangle. In the first it has to be found at (3, 2), which is (33, 12) less the map's corner
// (30, 10); in the second it begins at (0, 0). Both must match fully.
TEST(Stills, SimilarityIsThatOfARectangleToItsOwnImageOrToTheMaps) {
  std::mt19937 random;
  const Rectangle all = rectAt(30, 10, 20, 16), part = rectAt(33, 12, 9, 8);
  const plain::World world(32, all);
  world.pixels().fill(random);
  for (const Rectangle& imaged : {all, part}) {
    const Still still(mapOf(world), rawCodecType, 0, &imaged);
    FixedPoint share = -1;
    EXPECT_EQ(
        MeasureImageSimilarity(mapOf(world), &part, still.description, still.data.data(), &share),
        noError);
    EXPECT_EQ(share, fixedOne);
  }
}

// ---- Placing -----------------------------------------------------------------------------------

/// Each pixel says where it is.
TestImage coordinates(int width, int height) {
  // Red holds the column and green the row, so sizes must stay within 256. The constant blue keeps
  // every pixel from being white, which `isTurned` takes for background.
  return paintedImage(width, height, [](int x, int y) { return rgbOf(x, y, 7); });
}

// Turns a 40 by 30 image about its middle, (20, 15), and then moves that middle to (30, 30), the
// middle of a 60 by 60 world. The turn must come first, as its centre is given in the image's own
// coordinates. The corners are 25 from the middle, so at any angle the image stays between 5 and
// 55.
TransformMatrix turned(double degrees) {
  TransformMatrix matrix = identityMatrix;
  RotateMatrixAbout(&matrix, static_cast<FixedPoint>(degrees * fixedOne), 20 * fixedOne,
                    15 * fixedOne);
  OffsetMatrix(&matrix, 10 * fixedOne, 15 * fixedOne);
  return matrix;
}

/// Of `coordinates(40, 30)`, drawn on white.
testing::AssertionResult isTurned(const TestImage& shown, const TransformMatrix& matrix) {
  // Matrix elements are fixed-point numbers with 16 bits of fraction. Here the first index is the
  // row, and row 2 holds the offsets.
  const auto m = [&](int row, int column) { return matrix.m[row][column] / 65536.0; };
  for (int v = 0; v < shown.height; ++v) {
    for (int h = 0; h < shown.width; ++h) {
      // Goes from the middle of a shown pixel back to its place in the image: first the offset is
      // taken off, then the rotation is undone with the transposed matrix. The transpose is the
      // inverse only for a pure rotation, so `matrix` must not scale.
      const double dx = h + 0.5 - m(2, 0), dy = v + 0.5 - m(2, 1);
      const double x = dx * m(0, 0) + dy * m(0, 1), y = dx * m(1, 0) + dy * m(1, 1);
      const std::uint32_t pixel = shown.at(h, v);
      // White is right only outside the image or within 1.5 pixels of its edge. Any other pixel
      // must name a column and row at most one away from the computed place, which also keeps
      // colored pixels from spilling further than that over the edge. At x = 12.3, for instance, a
      // red of 11, 12 or 13 is accepted.
      const bool right = pixel == 0xFFFFFF ? x < 1.5 || y < 1.5 || x > 38.5 || y > 28.5
                                           : std::abs(redOf(pixel) - std::floor(x)) <= 1 &&
                                                 std::abs(greenOf(pixel) - std::floor(y)) <= 1;
      if (!right) return testing::AssertionFailure() << h << ", " << v << ": " << std::hex << pixel;
    }
  }
  return testing::AssertionSuccess();
}

// Only even columns and rows are compared. What is drawn between them is left open, so the
// enlargement may repeat pixels or blend them.
TEST(Stills, ADoubledImageHasItsPixelsAtEvenPlaces) {
  const TestImage image = noiseImage(21, 13);
  const plain::World world(pixelFormat::bgra, rectAt(0, 0, 42, 26));
  ASSERT_EQ(Still(image, rawCodecType, 32).draw(world.pixels().bounds), noError);
  EXPECT_EQ(paintedImage(21, 13, [&](int x, int y) { return world.pixels().get(2 * x, 2 * y); }),
            image);
}

// The same picture is drawn once as a compressed image and once as a pixel map, and both are held
// to the same check.
TEST(Stills, TurnedImagesAndPixelMapsAreWithinAPixelOfTheirPlace) {
  const Still still(coordinates(40, 30), rawCodecType, 32);
  const plain::World pixels(32, rectAt(-7, 9, 40, 30));
  storeImage(coordinates(40, 30), **mapOf(pixels));
  const plain::World world(pixelFormat::bgra, rectAt(0, 0, 60, 60));
  for (const double degrees : {30.0, 90.0, 200.0}) {
    const TransformMatrix matrix = turned(degrees);
    EraseRectangle(&world.pixels().bounds);
    ASSERT_EQ(still.draw(matrix), noError);
    EXPECT_TRUE(isTurned(imageOf(world), matrix)) << degrees;

    // The map's bounds begin at (-7, 9), so they are first brought to (0, 0), where `turned`
    // expects the image. The product is left in the second argument, and that order matters:
    // turning first would use the wrong centre.
    TransformMatrix fromItsBounds = matrixBetween(pixels.pixels().bounds, rectAt(0, 0, 40, 30));
    MultiplyMatrices(&matrix, &fromItsBounds);
    EraseRectangle(&world.pixels().bounds);
    ASSERT_EQ(CallImageDrawingProc(*mapOf(pixels), &pixels.pixels().bounds, &fromItsBounds,
                                   sourceCopy, nullptr, nullptr, nullptr, 0),
              noError);
    EXPECT_TRUE(isTurned(imageOf(world), matrix)) << degrees;
  }
}

// The frame is turned by way of a buffer, whose upright box is larger than the turned image. If
// the whole box were copied, its corners would cover the black background with something else.
TEST(Stills, AnImageThatIsTurnedInABufferLeavesTheCornersAlone) {
  const Still still(TestImage(40, 30, 0x405060), rawCodecType, 32);
  const plain::World world(pixelFormat::bgra, rectAt(0, 0, 60, 60));
  const Playing playing(still.description);
  for (const double degrees : {30.0, 135.0, 290.0}) {
    PaintRectangle(&world.pixels().bounds);
    const TransformMatrix matrix = turned(degrees);
    SequenceSetMatrix(playing.sequence, &matrix);
    ASSERT_EQ(RunDecompressionFrameUnsized(playing.sequence, still.data.data(),
                                           frameFlag::useBuffer, nullptr, nullptr),
              noError);
    const std::vector<std::uint32_t> pixels = imageOf(world).pixels;
    const auto drawn = std::ranges::count(pixels, 0x405060u);
    // Turning keeps the area of 1200 pixels, and the tolerance is for rounding along the edges.
    // The next check is exact: each of the 3600 pixels has either the image's color or the black
    // from before.
    EXPECT_NEAR(drawn, 40 * 30, 60);
    EXPECT_EQ(drawn + std::ranges::count(pixels, 0u), 60 * 60) << degrees;
  }
}

// Three bands, each 20 columns wide, try a black, a grey and a white matte. Black lets the image
// through, white keeps the background, and grey decides pixel by pixel instead of mixing colors.
TEST(Stills, AMattePicksPixelsAndNeverBlends) {
  const TestImage image = noiseImage(60, 40);
  const plain::World matte(32, image.bounds());
  storeImage(
      paintedImage(60, 40, [](int x, int) { return x < 20   ? 0
                                                   : x < 40 ? 0x808080
                                                            : 0xFFFFFF; }),
      **mapOf(matte));
  const plain::World world(32, image.bounds());
  EraseRectangle(&world.pixels().bounds);
  ASSERT_EQ(Still(image, rawCodecType).draw(identityMatrix, mapOf(matte)), noError);
  int picked[3] = {};
  for (int y = 0; y < 40; ++y) {
    for (int x = 0; x < 60; ++x) {
      const std::uint32_t pixel = world.pixels().get(x, y);
      // A blend of image and background would be neither of the two and end the test here.
      ASSERT_TRUE(pixel == image.at(x, y) || pixel == 0xFFFFFF);
      picked[x / 20] += pixel != 0xFFFFFF;
    }
  }
  EXPECT_EQ(picked[0], 800);
  // Grey is to let about half of the band's 20 * 40 = 800 pixels through.
  EXPECT_NEAR(picked[1], 400, 40);
  EXPECT_EQ(picked[2], 0);
}

// The heights include single rows and odd numbers, where an error in scaling or banding the matte
// would shift it by a row. The rows are black or white without a pattern, so a shift shows in the
// picture.
TEST(Stills, EachRowOfAMatteLiesOnItsOwnRowOfTheImage) {
  for (const int height : {1, 2, 3, 24, 41}) {
    const TestImage image(8, height, 0x305070);
    const Still still(image, rawCodecType);
    const plain::World matte(32, image.bounds()), world(32, image.bounds());
    const Playing playing(still.description);
    // The matte is set once, before anything is stored in it. Its pixels must therefore be read
    // again for each frame.
    SequenceSetMask(playing.sequence, mapOf(matte), nullptr);
    for (const int seed : {1, 2}) {  // the client needn't say that its matte has changed
      const auto isBlack = [=](int y) { return noiseAt(0, y, seed) % 2 != 0; };
      storeImage(paintedImage(8, height, [&](int, int y) { return isBlack(y) ? 0 : 0xFFFFFF; }),
                 **mapOf(matte));
      EraseRectangle(&world.pixels().bounds);
      ASSERT_EQ(playing.show(still.data), noError);
      EXPECT_EQ(
          imageOf(world),
          paintedImage(8, height, [&](int, int y) { return isBlack(y) ? 0x305070u : 0xFFFFFFu; }))
          << height;
    }
  }
}

// At full size the matte would have 18000 * 12000 = 216 million pixels, 27 MB even at one bit
// each, while 2 MB are allowed. Only the part over the 30 by 10 world may be worked out.
TEST(Stills, AMatteOfAHugeImageNeedsNoMemoryOfThatSize) {
  const Still still(TestImage(60, 40, 0x102030), rawCodecType);
  const ImageWorld matte(32, 60, 40);
  storeImage(paintedImage(60, 40, [](int x, int) { return x < 20 ? 0 : 0xFFFFFF; }), matte.map());
  const plain::World world(32, rectAt(0, 0, 30, 10));
  // 300 times as large, with the matte's edge in the world's column 12.
  const TransformMatrix matrix = matrixBetween(matte.bounds, rectAt(12 - 6000, -500, 18000, 12000));
  // A procedure of the port's own that only passes everything on. It gives the second round
  // another way to the same pixels, which must neither need more memory nor look different.
  ColorDrawingProcRecord own;
  GetDefaultColorDrawingProcs(&own);
  own.bits = [](const BitmapRecord* source, const Rectangle* from, const Rectangle* to,
                std::int16_t mode,
                ScanRegion** mask) { DefaultBitsProc(source, from, to, mode, mask); };
  const ScarceMemory scarce(2'000'000);
  for (ColorDrawingProcRecord* procedures : {static_cast<ColorDrawingProcRecord*>(nullptr), &own}) {
    world.port()->procedures = procedures;
    EraseRectangle(&world.pixels().bounds);
    EXPECT_EQ(still.draw(matrix, matte.handle()), noError);
    // The matte changes from black to white at its column 20. Enlarged, that is 20 * 300 = 6000
    // from the left edge at 12 - 6000, and so column 12.
    EXPECT_EQ(imageOf(world),
              paintedImage(30, 10, [](int x, int) { return x < 12 ? 0x102030 : 0xFFFFFF; }));
  }
}

// The large cases cover 60 million pixels, 7.5 MB even at one bit each, and can't be buffered
// whole in 2 MB. The case of 600 by 400 needs less than 1 MB at 32 bits and shows that an ordinary
// half turn works too.
TEST(Stills, NoBufferDwarfsTheDestination) {
  const Still still(TestImage(60, 40, 0), rawCodecType);
  const struct {
    int degrees;
    int width, height;
  } cases[] = {{0, 3000, 20000}, {180, 600, 400}, {180, 3000, 20000}};
  const ScarceMemory scarce(2'000'000);
  for (const auto& [degrees, width, height] : cases) {
    const plain::World world(1, rectAt(0, 0, 30, 10));  // no codec draws into it directly
    EraseRectangle(&world.pixels().bounds);
    // The rectangle is centred on (0, 0), the point it is then turned about, so a half turn lays
    // it onto itself. It covers the world in each case, and all of the world must come out black.
    TransformMatrix matrix =
        matrixBetween(rectAt(0, 0, 60, 40), rectAt(-width / 2, -height / 2, width, height));
    RotateMatrixAbout(&matrix, degrees * fixedOne, 0, 0);
    EXPECT_EQ(still.draw(matrix), noError) << degrees << " " << height;
    EXPECT_EQ(imageOf(world), TestImage(30, 10, 0)) << degrees << " " << height;
  }
}

// `CallImageDrawingProc` takes a compressed image in the guise of a bitmap record as well as real
// pixels. The matte, too, is handed over as filled-in parameters and must work with both.
TEST(Stills, ACompressedMatteWorksForImagesAndForPixels) {
  const auto left = [](int x, int) { return x < 12 ? 0 : 0xFFFFFF; };
  const Still matte(paintedImage(20, 10, left), rawCodecType, pixelFormat::grey8);
  const Still still(TestImage(20, 10, 0x102030), rawCodecType);
  const ImageWorld pixels(32, 20, 10);
  storeImage(still.decoded(), pixels.map());
  DecompressParams image, compressedMatte;
  FillDecompressParams(&image, still.description, still.data.data(), 0, nullptr, nullptr);
  FillDecompressParams(&compressedMatte, matte.description, matte.data.data(), 0, nullptr, nullptr);
  const plain::World world(32, pixels.bounds);
  // The matte is black in columns 0 to 11, where the image shows. From column 12 on the old pixel
  // stays.
  const auto picked = [](int h, int, std::uint32_t old) { return h < 12 ? 0x102030 : old; };
  for (const BitmapRecord* each : std::array<BitmapRecord*, 2>{&image, *pixels.handle()}) {
    EraseRectangle(&pixels.bounds);
    EXPECT_TRUE(plain::drawsAs(world, picked, [&] {
      EXPECT_EQ(CallImageDrawingProc(each, &pixels.bounds, &identityMatrix, sourceCopy, nullptr,
                                     &compressedMatte, nullptr, 0),
                noError);
    }));
  }
}

// With the pen hidden, drawing still succeeds but changes nothing. The pen's visibility is a
// count, so it is raised again before the second drawing, which may change only the 3 by 3 clip.
TEST(Stills, ThePortsClipAndHiddenPenHold) {
  const Still still(TestImage(8, 8, 0x102030), rawCodecType);
  const plain::World world(32);
  const Rectangle clip = rectAt(2, 2, 3, 3);
  ClipPortToRect(&clip);
  const auto clipped = [&](int h, int v, std::uint32_t old) {
    return plain::contains(clip, h, v) ? 0x102030 : old;
  };
  const auto draw = [&] { EXPECT_EQ(still.draw(world.pixels().bounds), noError); };
  DecrementPenVisibility();
  EXPECT_TRUE(plain::drawsAs(
      world, [](int, int, std::uint32_t old) { return old; }, draw));
  IncrementPenVisibility();
  EXPECT_TRUE(plain::drawsAs(world, clipped, draw));
}

TEST(Stills, APortsOwnBitsProcedureGetsThePixelsAndTheMode) {
  // Static because the procedure is a plain function pointer, and the lambda behind it can't
  // capture anything.
  static std::vector<std::int16_t> modes;
  const TestImage image = noiseImage(20, 10);
  const Still still(image, rawCodecType);
  const plain::World world(32, image.bounds());
  EraseRectangle(&world.pixels().bounds);
  ColorDrawingProcRecord procedures;
  GetDefaultColorDrawingProcs(&procedures);
  EXPECT_NE(procedures.compressedImage, nullptr);
  procedures.bits = [](const BitmapRecord* source, const Rectangle* from, const Rectangle* to,
                       std::int16_t mode, ScanRegion** mask) {
    modes.push_back(mode);
    // Copies instead of using the mode it was given. So the mode is checked by the list, and the
    // pixels can be compared with the image directly.
    DefaultBitsProc(source, from, to, sourceCopy, mask);
  };
  world.port()->procedures = &procedures;
  EXPECT_EQ(still.draw(image.bounds(), addOverMode), noError);
  // Exactly one call is expected, with the mode unchanged.
  EXPECT_EQ(modes, std::vector<std::int16_t>{addOverMode});
  EXPECT_EQ(imageOf(world), image);
  constexpr RGBTriple red{0xFFFF, 0, 0};
  SetForegroundRGB(&red);  // which tints no image
  EXPECT_EQ(still.draw(image.bounds()), noError);
  EXPECT_EQ(imageOf(world), image);
}

// Even grey can only be shown by black and white bits in equal parts. A still is dithered without
// being asked to, while the sequence is given the mode explicitly.
TEST(Stills, AOneBitPortGetsImagesAndFramesDithered) {
  const Still grey(TestImage(80, 60, 0x808080), rawCodecType);
  for (const bool asFrame : {false, true}) {
    Canvas canvas(0);
    if (asFrame) {
      const Playing playing(grey.description);
      SequenceSetTransferMode(playing.sequence, ditherCopy, nullptr);
      EXPECT_EQ(
          RunDecompressionFrameUnsized(playing.sequence, grey.data.data(), 0, nullptr, nullptr), 0);
    } else {
      EXPECT_EQ(grey.draw(frame), noError);
    }
    int black = 0;
    // A set bit is black. The cast is needed because `std::popcount` takes only unsigned types.
    for (const char byte : canvas.pixels()) black += std::popcount(static_cast<std::uint8_t>(byte));
    EXPECT_NEAR(black, 80 * 60 / 2, 400);
  }
}

// The map is a copy of the record, so the world keeps its own. The changed storage mark alone must
// not make ordinary pixels pass for a compressed image.
TEST(Stills, AnUnmanagedPixelMapIsNoCompressedImage) {
  const plain::World world(32);
  PixelMap map = **mapOf(world);
  map.storage = unmanagedStorage;
  EXPECT_EQ(ReadDecompressParams(&map, nullptr, nullptr, nullptr, nullptr, nullptr),
            parameterError);
}

// ---- Screens -----------------------------------------------------------------------------------

/// To the right of the main screen.
struct SecondScreen {
  // Makes the offscreen world's device a screen: its map and its rectangle move to x = 1024, it
  // gets the screen flag, and it is linked behind the main device. The port's visible region is
  // then widened to span both screens, or drawing would end at the edge of the first.
  SecondScreen() {
    PixelMap& map = **(*device)->map;
    map.bounds = (*device)->rect = rectAt(1024, 0, 40, 40);
    (*device)->flags |= 1 << deviceFlag::screen;
    (*GetMainScreenDevice())->next = device;
    InitializeColorDrawingPort(&port);
    const Rectangle both = rectAt(0, 0, 1064, 40);
    SetRegionToRect(port.visibleRegion, &both);
  }
  // Takes the device out of the list again. This body runs before `pixels` is destroyed, so the
  // list doesn't keep a device whose world is gone.
  ~SecondScreen() {
    ReleaseColorDrawingPort(&port);
    (*GetMainScreenDevice())->next = nullptr;
  }
  // Puts together what a viewer would see across both screens. With `left` = 1010, columns 0 to 13
  // come from the main screen and column 14 is column 0 of the second.
  TestImage shown(int left, int width, int height) const {
    const platform::desktop::Image first = platform::desktop::picture();
    const TestImage second = pixels.image();
    return paintedImage(width, height, [&](int x, int y) {
      return left + x < 1024 ? first.at(left + x, y) : second.at(left + x - 1024, y);
    });
  }

  // Must stay ahead of `device`, which is initialized from its port: members are initialized in
  // the order of their declaration.
  const ImageWorld pixels{24, 40, 40};
  GraphicsDevice** const device = GetOffscreenDevice(pixels.port);
  DrawingPort port;
};

// At 1010 the image lies across both screens, at 1030 wholly on the second and at 990 wholly on
// the first. A still, a frame and a plain transfer follow each other at each place. The images
// alternate, so what the step before left behind can't pass for the new one.
TEST(Stills, ImagesAndFramesAreDrawnOnEveryScreenUnderThem) {
  SetCurrentDevice(GetMainScreenDevice());
  const SecondScreen screens;
  int seed = 0;
  for (const int left : {1010, 1030, 990}) {
    const TestImage image = noiseImage(30, 20, ++seed), next = noiseImage(30, 20, ++seed);
    ASSERT_EQ(Still(image, rawCodecType).draw(rectAt(left, 0, 30, 20)), noError);
    EXPECT_EQ(screens.shown(left, 30, 20), image) << left;

    const Still still(next, rawCodecType);
    const Playing playing(still.description);
    playing.place(next.bounds(), rectAt(left, 0, 30, 20));
    Reports reports;
    ASSERT_EQ(RunDecompressionFrameUnsized(playing.sequence, still.data.data(), 0, nullptr,
                                           &reports.record),
              noError);
    EXPECT_EQ(screens.shown(left, 30, 20), next) << left;
    // A frame is reported as done once, even if it was drawn on two screens.
    EXPECT_EQ(reports.heard.size(), 1u);

    const ImageWorld pixels(32, 30, 20);
    storeImage(image, pixels.map());
    const Rectangle to = rectAt(left, 0, 30, 20);
    TransferPixMapToDestination(*pixels.handle(), &screens.port.bitmap, &pixels.bounds, &to,
                                sourceCopy, nullptr);
    EXPECT_EQ(screens.shown(left, 30, 20), image) << left;
  }
}

// The image covers 14 columns of the main screen and 16 of the second, so one frame's data is
// needed twice. The loading procedure's calls are written down to show how the data is asked for
// in between.
TEST(Stills, EachScreenGetsTheDataFromItsStart) {
  SetCurrentDevice(GetMainScreenDevice());
  const SecondScreen screens;
  const TestCodec codec;
  const TestImage image = noiseImage(30, 20);
  Playing playing(image);
  playing.place(image.bounds(), rectAt(1010, 0, 30, 20));
  // Both are static since the procedure is a lambda without captures and has to reach them.
  static std::vector<std::int32_t> asked;
  static ErrorCode answer = noError;
  const DataLoadingProcRecord loading{[](const std::uint8_t**, std::int32_t count, Word) {
    asked.push_back(count);
    return answer;
  }};
  SequenceSetDataLoadingProc(playing.sequence, &loading, 4096);
  ASSERT_EQ(playing.show(image), noError);
  EXPECT_EQ(screens.shown(1010, 30, 20), image);
  EXPECT_EQ(asked, (std::vector{0, 1}));
  answer = endOfFileError;
  // The caller gets the codec's loading error, not the error that the procedure itself returned.
  EXPECT_EQ(playing.show(image), codecLoadingError);
}

// The port is of the old one-bit kind but lies on a color screen, and neither a still nor a frame
// may lose colors there.
TEST(Stills, AOneBitPortOnTheScreenGetsAllColors) {
  SetCurrentDevice(GetMainScreenDevice());
  DrawingPort port;
  InitializeDrawingPort(&port);
  // The port's corner gets the coordinates (-20, -10), so the local point (3, 4) is the screen's
  // (23, 14), where `shown` looks.
  SetPortOrigin(-20, -10);
  const auto shown = [] {
    const platform::desktop::Image screen = platform::desktop::picture();
    return paintedImage(9, 7, [&](int x, int y) { return screen.at(23 + x, 14 + y); });
  };
  const TestImage image = noiseImage(9, 7), next = noiseImage(9, 7, 1);
  EXPECT_EQ(Still(image, rawCodecType).draw(rectAt(3, 4, 9, 7)), noError);
  EXPECT_EQ(shown(), image);
  {
    const TestCodec codec;
    Playing playing(next);
    playing.place(next.bounds(), rectAt(3, 4, 9, 7));
    EXPECT_EQ(playing.show(next), noError);
    EXPECT_EQ(shown(), next);
  }
  ReleaseDrawingPort(&port);
}

// The test codec takes the place of the built-in one for raw data and only writes down its band.
// The transfer must reach it with the source's own pixels and the smallest rectangles that the
// clip allows.
TEST(Stills, ATransferGoesToAnUncompressedCodecThatWantsTheDestinationsDepth) {
  TestCodec codec(100, rawCodecType);
  codec.capabilities.wantedPixelSize = 32;
  codec.draws = false;
  ComponentReference own = 0;
  FindCodecComponents(rawCodecType, CodecChoiceAny, nullptr, &own);
  // From here on, calls meant for the built-in component go to the test codec. `codec` must
  // therefore live until the capture is undone at the end.
  CaptureComponentEntry(own, codec.component);
  DisposeImageSequence(NewImageSequence(0));  // the instance of earlier transfers goes with it
  const ImageWorld source(24, 20, 10);
  const plain::World world(32, rectAt(0, 0, 40, 20));
  // The set starts out empty, so toggling the rectangle adds it. Only the lower right quarter of
  // the world is left to draw.
  const plain::Clip corner{[&] {
    plain::PixelSet set(world.pixels().bounds);
    set.toggle(rectAt(20, 10, 20, 10));
    return set;
  }()};
  TransferPixMapToDestination(*source.handle(), *mapOf(world), &source.bounds,
                              &world.pixels().bounds, sourceCopy, corner.region);
  EXPECT_EQ(codec.bands, 1);
  // The codec reads directly from the source's memory, with no copy in between. As the drawing is
  // twice the size of the source, the clip's (20, 10, 20, 10) corresponds to (10, 5, 10, 5) there.
  EXPECT_EQ(codec.lastBand.data, source.map().base);
  EXPECT_EQ(codec.lastBand.sourceRect, rectAt(10, 5, 10, 5));
  EXPECT_EQ(codec.lastBand.destinationRect, rectAt(20, 10, 20, 10));
  // Drops the instance that this transfer opened, while the test codec is still there to be
  // closed.
  DisposeImageSequence(NewImageSequence(0));
  UncaptureComponentEntry(own);
}

// ---- Recording ---------------------------------------------------------------------------------

std::vector<PictureOpcode> imageOpcodesOf(const std::function<void()>& draw) {
  // Records what `draw` does and returns the opcodes from the first image opcode on, without the
  // one that ends the picture. It also checks that recording leaves the canvas as it was.
  Canvas canvas(32);
  const std::string blank = canvas.pixels();
  RecordedPicture** picture = BeginPictureRecording(&frame);
  draw();
  EndPictureRecording();
  EXPECT_EQ(canvas.pixels(), blank);
  std::vector<PictureOpcode> opcodes = PictureWalker(bytesOf(picture)).opcodes;
  DisposePicture(picture);
  const auto first = std::ranges::find_if(opcodes, [](const PictureOpcode& each) {
    // 0x9A holds direct pixels. The shift accepts both 0x8200 and 0x8201, the two opcodes for
    // image data.
    return each.opcode == 0x9A || each.opcode >> 8 == 0x82;
  });
  return {first, opcodes.end() - 1};
}

TEST(Recording, ACompressedImageIsOneOpcodeWithAnEmptyOneBehindIt) {
  const Still still(noiseImage(5, 3), rawCodecType);
  const auto opcodes = imageOpcodesOf([&] {
    EXPECT_EQ(still.draw(rectAt(4, 6, 10, 3), ditherCopy, GetCurrentPort(nullptr)->visibleRegion),
              0);
  });
  ASSERT_EQ(opcodes.size(), 2u);
  EXPECT_EQ(opcodes[0].opcode, 0x8200u);
  EXPECT_EQ(opcodes[1].opcode, 0u);
  const std::string& data = opcodes[0].data;
  // In order: the length, the fixed fields, a rectangular region as the mask, the image
  // description, 5 * 3 * 3 bytes of raw pixels, and one byte that makes the size even.
  ASSERT_EQ(data.size(), 4u + 68 + 10 + 86 + 45 + 1);
  // After two bytes of version comes the matrix's first element, 0x00020000, which is 2.0: five
  // columns drawn ten wide.
  EXPECT_EQ(data.substr(4, 6), "\0\0\0\2\0\0"_bytes);  // the version, and twice as wide
  // The transfer mode 0x40 comes first, then the source rectangle up to row 3 and column 5. The
  // last four bytes give the mask's size, 10. The mask lies at 72 to 81, so the description starts
  // at 82 and the pixels at 168.
  EXPECT_EQ(data.substr(54, 18), "\0\x40\0\0\0\0\0\3\0\5\0\0\2\0\0\0\0\x0A"_bytes);
  EXPECT_EQ(data.substr(82, 8), "\0\0\0\x56raw "_bytes);
  EXPECT_EQ(data.substr(168, 45), std::string(still.data.begin(), still.data.end()));
}

// Scaling alone fits the ordinary pixel opcode, which has a source and a destination rectangle. A
// rotation doesn't, so an opcode with the matrix goes before the pixels.
TEST(Recording, PixelsNeedAnOpcodeOfTheirOwnOnlyWhenTheyAreTurned) {
  const ImageWorld pixels(32, 8, 8);
  const auto record = [&](const TransformMatrix& matrix) {
    std::vector<unsigned> numbers;
    for (const PictureOpcode& each : imageOpcodesOf([&] {
           CallImageDrawingProc(*pixels.handle(), &pixels.bounds, &matrix, sourceCopy, nullptr,
                                nullptr, nullptr, honorBitsProc);
         }))
      numbers.push_back(each.opcode);
    return numbers;
  };
  EXPECT_EQ(record(matrixBetween(pixels.bounds, frame)), std::vector<unsigned>{0x9A});
  EXPECT_EQ(record(turned(30)), (std::vector<unsigned>{0x8201, 0x9A}));
}

// Recording a matte takes the run length codec, which isn't registered here; that drawing fails
// and adds no opcode. The second one has 20 of its 45 bytes when loading fails, and its opcode
// must still have its full length so that a reader finds the next.
TEST(Recording, AFailedLoadLeavesAWholeOpcodeAndAMatteNeedsItsCodec) {
  const Still still(TestImage(5, 3, 0x010101), rawCodecType);
  const DataLoadingProcRecord failing{
      [](const std::uint8_t**, std::int32_t, Word) { return endOfFileError; }};
  const ImageWorld matte(8, 5, 3);
  const auto opcodes = imageOpcodesOf([&] {
    EXPECT_EQ(still.draw(identityMatrix, matte.handle()), noCodecError);
    EXPECT_EQ(DrawImageWithMatrixAndMatte(still.data.data(), still.description, matte.handle(),
                                          nullptr, nullptr, sourceCopy, nullptr, nullptr, nullptr,
                                          0, 0, 20, &failing, nullptr),
              endOfFileError);
  });
  ASSERT_EQ(opcodes.size(), 2u);
  // Without a mask the pixels begin at 158, ten bytes earlier than with one. The 20 bytes that
  // were there are kept, and 25 missing ones and the padding byte are zero.
  EXPECT_EQ(opcodes[0].data.substr(158), std::string(20, 1) + std::string(26, 0));
}

// With no codec to tell the length of the data, the buffer size is all there is to go by. Zero is
// refused, and so is a buffer with a loading procedure; otherwise all 20 bytes are recorded.
TEST(Recording, AnImageThatItsCodecCantMeasureIsItsWholeBufferOrRefused) {
  ImageDescription** const description = describeJpeg(5, 3, 0, "avr "_4cc);
  const std::string data(20, 1);
  const ImageWorld world(32, 5, 3);
  const DataLoadingProcRecord loading{
      [](const std::uint8_t**, std::int32_t, Word) { return noError; }};
  const auto draw = [&](std::int32_t bufferSize, const DataLoadingProcRecord* loader) {
    return DrawImageWithMatrixAndMatte(data.data(), description, world.handle(), nullptr, nullptr,
                                       sourceCopy, nullptr, nullptr, nullptr, 0, 0, bufferSize,
                                       loader, nullptr);
  };
  const auto opcodes = imageOpcodesOf([&] {
    EXPECT_EQ(draw(0, nullptr), parameterError);
    EXPECT_EQ(draw(20, &loading), parameterError);  // the buffer is only its beginning
    EXPECT_EQ(draw(20, nullptr), noError);
  });
  ASSERT_EQ(opcodes.size(), 2u);
  EXPECT_TRUE(opcodes[0].data.ends_with(data));
  DestroyHandle(asHandle(description));
}

TEST(Recording, AnImageThatIsLoadedInPiecesIsWholeAlsoWhenItWasMeasuredBefore) {
  struct Source {
    std::vector<std::uint8_t> data, buffer;
    std::ptrdiff_t position = 0;  // of the buffer

    // Without `from`, `count` is a position to go to. Otherwise the data moves on by as much of
    // the buffer as was used: with the buffer at 512 and `*from` 200 bytes into it, the next fill
    // starts at 712. The position stops at the end of the data, and what is left there may fill
    // only the front of the buffer.
    static ErrorCode load(const std::uint8_t** from, std::int32_t count, Word word) {
      Source& source = *fromWord<Source*>(word);
      source.position = from ? source.position + (*from - source.buffer.data()) : count;
      source.position = std::min(source.position, std::ssize(source.data));
      const std::span rest = std::span(source.data).subspan(source.position);
      std::copy_n(rest.begin(), std::min(rest.size(), source.buffer.size()), source.buffer.begin());
      if (from) *from = source.buffer.data();
      return noError;
    }
  };
  const TestImage image = noiseImage(80, 60);
  const std::vector<std::uint8_t> jpeg = jpegOf(image);
  ASSERT_GT(jpeg.size(), 4096u);  // which its codec loads at once
  const ImageWorld world(32, 80, 60);
  ImageDescription** const description = describeJpeg(80, 60, 0);
  // First a buffer that has to be refilled many times, then one with room for everything and a
  // byte to spare. Both rounds use the same description.
  for (const std::size_t size : {std::size_t{512}, jpeg.size() + 1}) {
    SCOPED_TRACE(size);
    Source source{jpeg, std::vector<std::uint8_t>(size)};
    // Goes to position 0, which fills the buffer with the beginning of the data, as the drawing
    // call expects to find it.
    Source::load(nullptr, 0, toWord(&source));
    const DataLoadingProcRecord loading{Source::load, toWord(&source)};
    const auto opcodes = imageOpcodesOf([&] {
      EXPECT_EQ(
          DrawImageWithMatrixAndMatte(source.buffer.data(), description, world.handle(), nullptr,
                                      nullptr, sourceCopy, nullptr, nullptr, nullptr, 0, 0,
                                      static_cast<std::int32_t>(size), &loading, nullptr),
          noError);
    });
    ASSERT_FALSE(opcodes.empty());
    // The file must stand in the opcode in one piece, with nothing lost or repeated where two
    // loads meet.
    EXPECT_NE(opcodes[0].data.find(std::string(jpeg.begin(), jpeg.end())), std::string::npos);
  }
  DestroyHandle(asHandle(description));
}

// The matte's description and data lie between the fixed fields and the image's own description.
// So the image's codec type is found just as far behind the matte's as the matte is long.
TEST(Recording, AMatteStandsBeforeTheImageAsRunLengths) {
  registerRunLengthCodec();
  const Still still(TestImage(5, 3, 0x010101), rawCodecType);
  const plain::World matte(8, rectAt(7, 9, 5, 3));
  const auto opcodes =
      imageOpcodesOf([&] { EXPECT_EQ(still.draw(identityMatrix, mapOf(matte)), noError); });
  ASSERT_EQ(opcodes.size(), 2u);
  const std::string& data = opcodes[0].data;
  // Only the lowest byte of the size is read, which is enough as long as this small matte takes
  // fewer than 256 bytes.
  const std::size_t matteSize = static_cast<std::uint8_t>(data[45]);
  // The matte's rectangle is recorded from (0, 0), although the world's bounds begin at (7, 9).
  EXPECT_EQ(data.substr(46, 8), "\0\0\0\0\0\3\0\5"_bytes);
  EXPECT_EQ(data.substr(76, 4), "rle ");
  EXPECT_EQ(data.substr(76 + matteSize, 4), "raw ");
}

TEST(Recording, AnOldPictureTakesAPartThatBeginsWithinAWord) {
  const Still still(photograph(80, 60), "cvid"_4cc);
  // The sides are top, left, bottom and right, so the part leaves out the image's first column and
  // is 79 pixels wide.
  constexpr Rectangle part{0, 1, 60, 80};
  Canvas canvas(0);
  const std::string blank = canvas.pixels();
  const Picture picture([&] {
    EXPECT_EQ(
        DrawImageScaledToRect(still.data.data(), still.description, (*GetMainScreenDevice())->map,
                              &part, &frame, sourceCopy, nullptr),
        noError);
  });
  PlayPictureInRect(picture.handle, &frame);
  EXPECT_NE(canvas.pixels(), blank);
}

// The picture is recorded and played on a one-bit canvas and must give the very bits that drawing
// the image directly gives.
TEST(Recording, AnOldPictureHoldsAnImageAsDitheredBits) {
  const Still still(photograph(80, 60), rawCodecType);
  Canvas drawn(0);
  ASSERT_EQ(still.draw(frame), noError);
  // Made only after the still was drawn, so that the drawing above went to the first canvas and
  // this one is blank until the picture is played.
  Canvas played(0);
  const std::string blank = played.pixels();
  const Picture picture([&] { EXPECT_EQ(still.draw(frame), noError); });
  EXPECT_EQ(played.pixels(), blank);
  // Behind two bytes of size and eight of frame stands the version opcode 0x11 with a 1, which
  // marks the old format.
  EXPECT_EQ(bytesOf(picture.handle).substr(10, 2), "\x11\1");
  PlayPictureInRect(picture.handle, &frame);
  EXPECT_NE(played.pixels(), blank);
  EXPECT_EQ(played.pixels(), drawn.pixels());
}

}  // namespace
