// Uncompressed images, stored and drawn through the image manager.
#include "raw_images.h"

namespace lumenfold {
namespace {

using namespace pixelFormat;
using plain::World;
using Bytes = std::vector<std::uint8_t>;

// Stores a world, or a part of it, as raw data. The depth is taken from the description that the
// image was made with, and the same description receives the size.
ErrorCode compress(const World& source, DescribedImage& into, std::uint32_t quality,
                   ColorLookupTable** colors = nullptr, const FlushProcRecord* flush = nullptr,
                   const Rectangle* part = nullptr) {
  // Room for every image in these tests: the largest, 256 by 4 on 8 bits, takes 1024 bytes. The
  // rest is cut off once dataSize is known.
  into.data.assign(4096, 0xEE);
  const ErrorCode error = CompressStillImageWithOptions(
      GetOffscreenPixelMap(source.port()), part, (*into.description)->depth, quality, rawCodecType,
      CodecChoiceAny, colors, 0, flush ? 64 : 0, flush, nullptr, into.description,
      into.data.data());
  into.data.resize((*into.description)->dataSize);
  return error;
}

// Draws into a new world of zeros, so a pixel that the codec leaves alone reads as 0 in the
// result.
TestImage drawn(const DescribedImage& image, FourCharacterCode format, const Rectangle& bounds,
                const TransformMatrix& matrix = identityMatrix, std::int16_t mode = sourceCopy,
                ScanRegion** clip = nullptr, std::uint32_t accuracy = normalQuality) {
  const World world(format, bounds);
  fillBytes(world, 0);
  EXPECT_EQ(ShownImage(image, world.port(), matrix, mode, clip, accuracy).draw(), noError);
  return shownIn(world);
}

TEST(RawImages, ComeBackAtEveryDepth) {
  // A fixed seed gives the same pixels in every run, so a failure can be repeated.
  std::mt19937 random(1);
  for (const int depth : {1, 2, 4, 8, 16, 24, 32, 33, 34, 36, 40}) {
    SCOPED_TRACE(depth);
    const World source(depth, sized(13, 5));
    source.pixels().fill(random);
    DescribedImage image(rawCodecType, depth, 0, 0), flushed(rawCodecType, depth, 0, 0);
    ASSERT_EQ(compress(source, image, normalQuality), noError);
    // Taken from the world, since 33 to 40 name grey formats and aren't numbers of bits.
    const int bits = source.pixels().depth;
    // Rows are rounded up to 4 bytes, except on 24 bits. At depth 1, 13 pixels make (13 + 31) / 32
    // = 1 unit, so 4 bytes a row and 20 in all; on 24 bits a row is 39 bytes.
    EXPECT_EQ(image.size(), 5 * (bits == 24 ? 39 : (13 * bits + 31) / 32 * 4));
    EXPECT_EQ(drawn(image, depth, image.bounds()), shownIn(source));

    Bytes rows;
    // Appends each piece to rows, which arrives as a plain word because the callback can't
    // capture. Together the pieces must be the same bytes as an image stored in one go.
    const FlushProcRecord flush{[](const std::uint8_t* data, std::int32_t count, Word to) {
                                  std::copy_n(data, count,
                                              std::back_inserter(*reinterpret_cast<Bytes*>(to)));
                                  return noError;
                                },
                                toWord(&rows)};
    ASSERT_EQ(compress(source, flushed, normalQuality, nullptr, &flush), noError);
    EXPECT_EQ(rows, image.data);
  }
}

TEST(RawImages, AnyPartOfAWorldIsStoredAtAnyDepth) {
  for (const FourCharacterCode format : {1, 2, 4, 8, 16, 24, 32}) {
    const World source(format, sized(32, 4));
    const plain::Pixels& pixels = source.pixels();
    // Each pixel has either all its color bits set or none, so the picture uses two extremes that
    // no depth has to round.
    for (int v = 0; v < 4; ++v)
      for (int h = 0; h < 32; ++h) pixels.set(h, v, noiseAt(h, v, 0) & 1 ? pixels.colorMask() : 0);
    const TestImage shown = shownIn(source);
    // The whole, then all but the first column, then 7 columns from 13 on. Below 8 bits the last
    // two begin inside a byte, so their pixels have to be shifted into place.
    for (const Rectangle& part : {sized(32, 4), Rectangle{0, 1, 4, 32}, Rectangle{2, 13, 4, 20}}) {
      for (const int depth : {1, 2, 4, 8, 16, 24, 32}) {
        DescribedImage image(rawCodecType, depth, 0, 0);
        ASSERT_EQ(compress(source, image, normalQuality, nullptr, nullptr, &part), noError);
        const auto ofPart = [&](int x, int y) { return shown.at(part.left + x, part.top + y); };
        EXPECT_EQ(drawn(image, 32, image.bounds()),
                  paintedImage(part.right - part.left, part.bottom - part.top, ofPart))
            << format << " as " << depth << ", from " << part.left;
      }
    }
  }
}

TEST(RawImages, TwoColorsOfAWorldsOwnComeBack) {
  std::mt19937 random(6);
  for (int round = 0; round < 4; ++round) {
    ColorLookupTable** const colors = plain::randomColors(random, 1);
    const World source(1, sized(13, 5), colors);
    source.pixels().fill(random);
    for (const std::uint32_t quality : {normalQuality, highestQuality}) {
      DescribedImage image(rawCodecType, 1, 0, 0);
      ASSERT_EQ(compress(source, image, quality), noError);
      // The 32-bit world knows nothing of the source's colors, so they can only come from the
      // image.
      EXPECT_EQ(drawn(image, 32, image.bounds()), shownIn(source)) << quality;
    }
    DisposeColorTable(colors);
  }
}

TEST(RawImages, ManyColorsOfAWorldsOwnKeepTheirIndices) {
  std::mt19937 random(7);
  const Rectangle bounds = sized(33, 21);
  for (const int depth : {2, 4, 8}) {
    ColorLookupTable** const colors = plain::randomColors(random, depth);
    // Both worlds share one table, so nothing needs matching and each index should pass through as
    // it is, even when a dither is asked for.
    const World source(depth, bounds, colors), shown(depth, bounds, colors);
    // Compares the stored bytes, because the shown colors would hide a changed index if two
    // entries of a random table were alike.
    const auto indicesOf = [size = shown.pixels().rowBytes * bounds.bottom](const World& world) {
      return Bytes(world.pixels().base, world.pixels().base + size);
    };
    source.pixels().fill(random);
    for (const std::uint32_t quality : {normalQuality, losslessQuality}) {
      DescribedImage image(rawCodecType, depth, 0, 0);
      ASSERT_EQ(compress(source, image, quality), noError);
      for (const std::int16_t mode : {sourceCopy, ditherCopy}) {
        fillBytes(shown, 0);
        ShownImage(image, shown.port(), identityMatrix, mode, nullptr, quality).draw();
        EXPECT_EQ(indicesOf(shown), indicesOf(source)) << depth << ", " << quality << ", " << mode;
      }
    }
    DisposeColorTable(colors);
  }
}

TEST(RawImages, IndicesBecomeTheirColorsInEveryFormat) {
  std::mt19937 random(2);
  const World source(8, sized(9, 4));
  source.pixels().fill(random);
  const TestImage colors = shownIn(source);
  for (const int depth : {8, 16, 24, 32}) {
    DescribedImage image(rawCodecType, depth, 0, 0);
    ASSERT_EQ(compress(source, image, normalQuality), noError);
    // Five bits for a channel drop the lowest three, which can cost up to 7.
    for (const FourCharacterCode format : {16u, little565, bgr24, rgba})
      EXPECT_LE(largestDifference(drawn(image, format, image.bounds()), colors), 7)
          << depth << " " << format;
  }
}

TEST(RawImages, GreysStayGreyOnEightBitsWithoutADither) {
  const TestImage ramp =
      paintedImage(256, 4, [](int x, int) { return static_cast<std::uint32_t>(x * 0x010101); });
  const World source(32, sized(256, 4));
  storeImage(ramp, mapOf(source));
  DescribedImage stored(rawCodecType, 8, 0, 0);
  ASSERT_EQ(compress(source, stored, normalQuality), noError);
  // The ramp loses its depth once in storing and once in drawing, so both ways to 8 bits are
  // covered.
  for (const TestImage& shown :
       {drawn(stored, 32, ramp.bounds()), drawn(rawImage(ramp), 8, ramp.bounds())}) {
    EXPECT_LT(largestDifference(shown, ramp), 0x11);  // the device's greys are that far apart
    // A multiple of 0x010101 has the same value in all three channels. The first check bounds the
    // error, this one forbids any tint.
    for (const std::uint32_t pixel : shown.pixels)
      EXPECT_EQ(pixel % 0x010101, 0) << std::hex << pixel;
  }
}

TEST(RawImages, IndicesAreMatchedWhenTheImageGetsOtherColors) {
  std::mt19937 random(3);
  // Passing the grey table makes compress match the random colors to greys instead of keeping
  // their indices. The result is therefore compared with a grey version of the source, and only
  // roughly.
  const World source(8, sized(9, 4)), greys(grey8);
  source.pixels().fill(random);
  DescribedImage image(rawCodecType, 8, 0, 0);
  ASSERT_EQ(compress(source, image, normalQuality, greys.colors()), noError);
  EXPECT_GT(psnr(drawn(image, bgra, image.bounds()), greyOf(shownIn(source))), 20);
}

TEST(RawImages, APixelFormatIsACodecTypeToo) {
  // The bytes are blue 1, green 2, red 3 and alpha 4, which gives 0x030201. Below, the low byte
  // comes first: 0x00, 0xF8 is 0xF800, pure red, and 0xE0, 0x07 is 0x07E0, pure green.
  EXPECT_EQ(drawn({bgra, 32, 1, 1, {1, 2, 3, 4}}, 24, sized(1, 1)).at(0, 0), 0x030201u);
  EXPECT_EQ(drawn({little565, 16, 2, 1, {0x00, 0xF8, 0xE0, 0x07}}, 16, sized(2, 1)).pixels,
            std::vector<std::uint32_t>({0xFF0000, 0x00FF00}));
}

TEST(RawImages, MirrorsAndQuarterTurnsOnlyRearrange) {
  const TestImage picture = noiseImage(7, 5);
  // Scaling by -1 puts the picture left of and above the origin, and moving it by its own 7 and 5
  // brings it back. Column 0 then shows column 6.
  EXPECT_EQ(drawn(rawImage(picture), bgra, picture.bounds(), scaledAndMoved(-1, -1, 7, 5)),
            paintedImage(7, 5, [&](int x, int y) { return picture.at(6 - x, 4 - y); }));
  TestImage turned = picture;
  for (int turn = 0; turn < 4; ++turn) {
    TransformMatrix matrix = identityMatrix;
    RotateMatrixAbout(&matrix, 90 * fixedOne, 0, 0);
    // The turn sends x, y to -y, x, so the picture lands left of the origin. Moving it by its
    // height before the turn makes its columns start at 0 again.
    OffsetMatrix(&matrix, turned.height * fixedOne, 0);
    const TestImage before = turned;
    turned = drawn(rawImage(before), bgra, sized(before.height, before.width), matrix);
    ASSERT_EQ(turned, paintedImage(before.height, before.width, [&](int x, int y) {
                return before.at(y, before.height - 1 - x);
              }));
  }
  // Four quarter turns must give back the first picture exactly, which they couldn't if any of
  // them blended pixels.
  EXPECT_EQ(turned, picture);
}

TEST(RawImages, DoublingAveragesUnderAMaskToo) {
  const TestImage picture = paintedImage(2, 2, [](int x, int y) { return 10u + 20 * x + 100 * y; });
  // The source is 10, 30 over 110, 130. Its first pixel becomes 10, then 20 as the mean with its
  // right neighbour, 60 with the lower one and 70 with all four. The others lack a neighbour on
  // one side and are just repeated.
  std::vector<std::uint32_t> doubled{10,  20,  30,  30,  60,  70,  30,  30,
                                     110, 110, 130, 130, 110, 110, 130, 130};
  EXPECT_EQ(drawn(rawImage(picture), bgra, sized(4, 4), scaledAndMoved(2, 2)).pixels, doubled);
  plain::PixelSet most(sized(4, 4));
  // The first toggle puts in all 16 pixels and the second takes the last one out again. That pixel
  // must stay 0, and the averages next to it must not change.
  most.toggle(sized(4, 4)), most.toggle({3, 3, 4, 4});
  ScanRegion** clip = most.newRegion();
  doubled.back() = 0;
  EXPECT_EQ(drawn(rawImage(picture), bgra, sized(4, 4), scaledAndMoved(2, 2), 0, clip).pixels,
            doubled);
  DisposeRegionHandle(clip);
}

std::vector<TransformMatrix> matrices() {
  // All five start as a plain move, and each is then replaced or changed: stretched, mirrored,
  // turned by 30 degrees, skewed by a half, and given a perspective.
  std::vector all(5, scaledAndMoved(1, 1, 14, 12));
  all[0] = scaledAndMoved(1.5, 0.75, 3, 4);
  all[1] = scaledAndMoved(-1, 1, 30, 4);
  RotateMatrixAbout(&all[2], 30 * fixedOne, 24 * fixedOne, 20 * fixedOne);
  SkewMatrixAbout(&all[3], fixedOne / 2, 0, 24 * fixedOne, 20 * fixedOne);
  // The divisor becomes 1 + x / 64, so at the right edge of a picture 20 wide it is 1.3125.
  all[4].m[0][2] = fractionOne / 64;
  return all;
}

TEST(RawImages, EveryPixelComesFromWhereTheMatrixSays) {
  // Each pixel tells its place, and none is black.
  const TestImage places = paintedImage(20, 16, [](int x, int y) { return rgbOf(x, y, 255); });
  for (const TransformMatrix& matrix : matrices()) {
    const TestImage shown = drawn(rawImage(places), bgra, sized(48, 40), matrix);
    // Maps a point of the picture forward, in floating point and apart from the codec. Axis 0
    // gives x and axis 1 gives y, each divided by what the third column yields.
    const auto mapped = [&](double x, double y, int axis) {
      const auto& m = matrix.m;
      return (m[0][axis] * x + m[1][axis] * y + m[2][axis]) / fixedOne /
             ((m[0][2] * x + m[1][2] * y + m[2][2]) / fractionOne);
    };
    for (int y = 0; y < shown.height; ++y) {
      for (int x = 0; x < shown.width; ++x) {
        if (shown.at(x, y) == 0) continue;
        // Red and green hold the column and row that the pixel came from, and 0.5 leads to its
        // middle. Mapped forward, that has to lie near the pixel where it was found.
        const double u = redOf(shown.at(x, y)) + 0.5, v = greenOf(shown.at(x, y)) + 0.5;
        ASSERT_LT(std::hypot(mapped(u, v, 0) - x - 0.5, mapped(u, v, 1) - y - 0.5), 2.2)
            << x << ", " << y;
      }
    }
    // The other direction: points inside the picture must show up, or an empty result would pass
    // the loop above. A margin at the edges is left out, where rounding decides.
    for (int v = 2; v < 15; ++v)
      for (int u = 2; u < 19; ++u) ASSERT_NE(shown.at(mapped(u, v, 0), mapped(u, v, 1)), 0u);
  }
}

TEST(RawImages, TurnAtAnySizeAndFarFromTheOrigin) {
  const Rectangle bounds{700, 1800, 760, 1860};
  // At 150 the image has 12 pixels a side, each far larger than the whole view. At 1/90 it has
  // about 2700, which shrink to some 30 on the screen.
  for (const double scale : {150.0, 80.0, 1 / 25.0, 1 / 90.0}) {
    SCOPED_TRACE(scale);
    // A corner of the image, turned by 2 radians, lies in the middle of what shows.
    const int size = static_cast<int>(std::max(30 / scale, 12.0));
    const double cosine = scale * std::cos(2), sine = scale * std::sin(2);
    const auto fixed = [](double v) { return static_cast<FixedPoint>(std::lround(v * fixedOne)); };
    // The turn and scale are in the upper rows. The last row puts the image's corner at 1830, 730,
    // the middle of the 60 by 60 bounds.
    const TransformMatrix matrix{{{fixed(cosine), fixed(sine), 0},
                                  {fixed(-sine), fixed(cosine), 0},
                                  {1830 * fixedOne, 730 * fixedOne, fractionOne}}};
    const TestImage shown = drawn(rawImage(TestImage(size, size, 0xFFFFFF)), bgra, bounds, matrix);
    for (int v = 0; v < 60; ++v) {
      for (int h = 0; h < 60; ++h) {
        // The middle of pixel h lies at h + 0.5 and the corner at 30, hence 29.5.
        const double x = h - 29.5, y = v - 29.5;  // from the corner
        // Turns the distance back by 2 radians, which gives the place along the image's own
        // columns and rows.
        const double column = x * std::cos(2) + y * std::sin(2),
                     row = y * std::cos(2) - x * std::sin(2);
        // The distance to the nearest edge, negative outside of the image. Pixels closer than 1.6
        // to an edge may go either way and are skipped.
        const double within = std::min({column, row, size * scale - column, size * scale - row});
        if (std::abs(within) < 1.6) continue;
        ASSERT_EQ(shown.at(h, v) != 0, within > 0) << h << ", " << v;
      }
    }
  }
}

TEST(RawImages, AThumbnailIsTheSameAnywhere) {
  const TestImage picture = noiseImage(320, 192);
  // At normal quality one pixel stands for each 32 by 32 block, its upper left one, without
  // averaging.
  const TestImage expected =
      paintedImage(10, 6, [&](int x, int y) { return picture.at(32 * x, 32 * y); });
  for (const std::int16_t place : {0, 1023, 1024, 20000}) {
    const auto end = [=](int size) { return static_cast<std::int16_t>(place + size); };
    // Bounds and matrix move by the same amount, so the picture has to stay the same to the pixel,
    // however large the coordinates become.
    EXPECT_EQ(drawn(rawImage(picture), bgra, {place, place, end(6), end(10)},
                    scaledAndMoved(1 / 32.0, 1 / 32.0, place, place)),
              expected)
        << place;
  }
}

TEST(RawImages, AClipLetsThroughItsOwnPixelsOfTheWholePicture) {
  std::mt19937 random(4);
  const DescribedImage image = rawImage(noiseImage(20, 16));
  const Rectangle bounds = sized(48, 40);
  std::vector all = matrices();
  // Only partly in view: 3 columns are cut off at the left, and of its 16 rows the last 6 fall
  // below the bounds.
  all.push_back(scaledAndMoved(1, 1, -3, 30));
  for (const TransformMatrix& matrix : all) {
    for (const FourCharacterCode format : {bgra, little565}) {
      const TestImage whole = drawn(image, format, bounds, matrix);
      plain::PixelSet set = plain::randomSet(random, bounds, 9);
      // The second pass toggles the whole bounds, which turns the set into its opposite. Between
      // them the two clips let each pixel through exactly once.
      for (int side = 0; side < 2; ++side, set.toggle(bounds)) {
        ScanRegion** clip = set.newRegion();
        EXPECT_EQ(
            drawn(image, format, bounds, matrix, sourceCopy, clip),
            paintedImage(48, 40, [&](int x, int y) { return set.has(x, y) ? whole.at(x, y) : 0; }))
            << &matrix - all.data();
        DisposeRegionHandle(clip);
      }
    }
  }
}

TEST(RawImages, AlphaBlendsIntoEveryDepthAndTheKeyColorStaysOut) {
  const DescribedImage halfRed = rawImage(TestImage(4, 4, 0xFF0000), 128);
  for (const FourCharacterCode format : {bgra, 24u, little555, 8u}) {
    const World world(format, sized(4, 4));
    // Makes the ground white. Red at alpha 128 then keeps the red channel full and leaves 127 of
    // 255 in the others, hence 0xFF7F7F.
    EraseRectangle(&world.pixels().bounds);
    ASSERT_EQ(ShownImage(halfRed, world.port(), identityMatrix, straightAlphaMode).draw(), noError);
    EXPECT_LE(largestDifference(shownIn(world), TestImage(4, 4, 0xFF7F7F)), format == 8 ? 51
                                                                            : format == little555
                                                                                ? 8
                                                                                : 0)
        << format;
  }

  const World world(32, sized(3, 1));
  fillBytes(world, 0);
  const DescribedImage image =
      rawImage(paintedImage(3, 1, [](int x, int) { return 0x102030u + x; }));
  const ShownImage shown(image, world.port());
  // Channels have 16 bits here, so this is 0x102031, the middle one of the three pixels. It is
  // left out and the 0 beneath stays, while neighbours that differ by 1 are drawn.
  const RGBTriple key{0x1000, 0x2000, 0x3100};
  SequenceSetTransferMode(shown.sequence, transparentMode, &key);
  ASSERT_EQ(shown.draw(), noError);
  EXPECT_EQ(shownIn(world).pixels, std::vector<std::uint32_t>({0x102030, 0, 0x102032}));
}

TEST(RawImages, WhatHasNoLoopIsDrawnByTheDrawingLayerButNotAtATime) {
  std::mt19937 random(5);
  const struct {
    int depth;
    FourCharacterCode destination;
    double scale;
    std::int16_t mode;
    std::uint32_t accuracy;
  } cases[] = {{4, bgra, 1, sourceCopy, normalQuality},
               {16, bgra, 1, sourceCopy, normalQuality},
               {24, little555, 2, sourceCopy, normalQuality},
               {32, bgra, 0.5, sourceCopy, highQuality},
               {32, 8, 1, ditherCopy, highQuality}};
  RegisterMovieClient();
  const TimeBase base = TimeBaseNew();
  for (const auto& each : cases) {
    SCOPED_TRACE(&each - cases);
    const World source(each.depth, sized(12, 8));
    source.pixels().fill(random);
    DescribedImage image(rawCodecType, each.depth, 0, 0);
    ASSERT_EQ(compress(source, image, normalQuality), noError);
    const Rectangle to = sized(12 * each.scale, 8 * each.scale);
    // One world is filled by TransferBits, the other through the codec, and the two must agree
    // exactly.
    const World wanted(each.destination, to), got(each.destination, to);
    SetCurrentPortAndDevice(wanted.port(), nullptr);
    TransferBits(&source.port()->bitmap, &wanted.port()->bitmap, &source.pixels().bounds, &to,
                 each.mode, nullptr);

    SetCurrentPortAndDevice(got.port(), nullptr);
    // Set only now, when the wanted picture is finished, so it can affect nothing but the codec's.
    SetForeColorConstant(redColor);  // which must not tint the image
    const TransformMatrix matrix = scaledAndMoved(each.scale, each.scale);
    const ShownImage shown(image, got.port(), matrix, each.mode, nullptr, each.accuracy);
    ASSERT_EQ(shown.draw(), noError);
    EXPECT_EQ(shownIn(got), shownIn(wanted));
    // One second ahead on the time base. The same sequence has just drawn at once without an
    // error, but has to refuse a frame for a set time.
    const FrameTimeRecord later{.value = 1, .scale = 1, .base = base, .rate = fixedOne};
    EXPECT_EQ(RunDecompressionFrameWithParams(shown.sequence, image.data.data(), image.size(), 0,
                                              nullptr, unreportedCompletion(), &later),
              cannotScheduleError);
  }
  TimeBaseDispose(base);
  UnregisterMovieClient();
}

}  // namespace
}  // namespace lumenfold
