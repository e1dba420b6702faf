/*
 * Checks the decoder and encoder of colour video that stores two pixels in four bytes, against
 * arithmetic written out in the tests. Pictures are built as raw bytes or compressed by the codec
 * itself, drawn into a World and read back. BlockModel predicts what drawing a whole frame gives,
 * while data that arrives through a PieceLoader takes a route with its own rounding and is held to
 * separate expectations. Further tests call the yuv loops directly, or send requests to a codec
 * instance to see its errors, shared tables and field merging.
 */
#include <lumenfold/field_merging.h>
#include <lumenfold/platform/processor.h>

#include "codecs/yuv/line_loops.h"
#include "codecs/yuv/tables.h"
#include "support/band_requests.h"
#include "support/coded_films.h"
#include "support/plain_pixels.h"
#include "support/test_images.h"

namespace lumenfold {
namespace {

using namespace pixelFormat;
using plain::World;
using Bytes = std::vector<std::uint8_t>;

constexpr FourCharacterCode yuv2 = "yuv2"_4cc;

TestImage shownIn(const World& world) { return imageOf(**GetOffscreenPixelMap(world.port())); }

DescribedImage noise(int width, int height, FourCharacterCode type = yuv2) {
  // An odd width is rounded up to a whole pair: 25 pixels take 13 groups, or 52 bytes, in each
  // row.
  Bytes bytes((width + 1) / 2 * 4 * height);
  for (std::size_t i = 0; i < bytes.size(); ++i) bytes[i] = noiseAt(i, 0, 0);
  return {type, 24, width, height, bytes};
}

// Writes the gamma as a 16.16 number, high byte first, with the top byte always 0: 2.25 becomes 0,
// 2, 0x40, 0. It changes the description behind the image's handle, which is why a const image
// will do.
void setGamma(const DescribedImage& image, FixedPoint gamma) {
  const std::uint8_t bytes[] = {0, std::uint8_t(gamma >> 16), std::uint8_t(gamma >> 8),
                                std::uint8_t(gamma)};
  Handle extension = nullptr;
  NewHandleFromBytes(bytes, &extension, sizeof bytes);
  ASSERT_EQ(AddDescriptionExtension(image.description, extension, "gama"_4cc), noError);
  DestroyHandle(extension);
}

ErrorCode compress(const TestImage& picture, DescribedImage& into, FourCharacterCode format = 32) {
  const World source(format, picture.bounds());
  PixelMap** map = GetOffscreenPixelMap(source.port());
  storeImage(picture, **map);
  // The compressor writes straight into this buffer, so it needs its full size beforehand; the
  // image may come in empty.
  into.data.resize((picture.width + 1) / 2 * 4 * picture.height);
  return CompressStillImage(map, &source.pixels().bounds, normalQuality, yuv2, into.description,
                            into.data.data());
}

/// What block mode makes of one pixel, as a value of the destination's depth.
struct BlockModel {
  // The image and the pixels are only borrowed and must outlive the model.
  const DescribedImage& image;
  double across, down, gamma;
  const plain::Pixels& pixels;

  /// The two source positions of an output column or row.
  static std::pair<int, int> samples(int index, double scale, int size, double margin) {
    const bool exact = std::abs(scale) == 1;
    // Positions are 16.16. Eight rows at scale 2 with margin 1 give a step of 7/8 / 2 = 0x7000.
    // Output row 0 then starts at 0x7000 and row 1 at 0xE000, both in source row 0.
    const FixedPoint step =
        exact ? FixedPoint(scale * fixedOne)
              : DivideFixed(DivideFixed(FixedPoint((size - margin) * fixedOne), size * fixedOne),
                            FixedPoint(scale * fixedOne));
    const int sign = scale > 0 ? 1 : -1;
    const int at =
        (scale > 0 ? 0 : size * fixedOne - 1) + (exact ? 0 : sign * 0x7000) + index * step;
    // The second position lies half a step on, but at least half a pixel. At scale 1 or -1 that
    // stays within the same pixel, so it is counted twice; in the example above, row 1 reaches
    // 0x16000 and takes source row 1 as well.
    return {at >> 16, (at + sign * std::max(std::abs(step) / 2, 0x8000)) >> 16};
  }

  // The sum is of two lumas, hence 510. The small addition keeps a whole result from being cut to
  // the number below when the power falls just short of it; 300 with gamma 1 must give 150.
  int level(int sum) const { return 255 * std::pow(std::clamp(sum, 0, 510) / 510.0, gamma) + 1e-9; }

  std::uint32_t at(int x, int y) const {
    const int width = image.bounds().right, height = image.bounds().bottom;
    // The two directions have different margins, which make the steps slightly shorter than the
    // plain scale would.
    const auto [left, right] = samples(x, across, width, 1.5);
    const auto [upper, further] = samples(y, down, height, 1);
    int s = 0, u = 0, v = 0;
    // The second row may be at most one away from the first. Eight rows shrunk to a quarter have a
    // step of 3.5, so output row 0 would read rows 0 and 2, but takes 0 and 1.
    for (auto [column, row] :
         {std::pair{left, upper}, {right, std::clamp(further, upper - 1, upper + 1)}}) {
      // The second position can pass the edge of the image, where the last column or row is used
      // again.
      column = std::clamp(column, 0, width - 1), row = std::clamp(row, 0, height - 1);
      // A group holds luma, u, luma, v; both of its pixels share the chroma, and the column's
      // parity picks the luma.
      const std::uint8_t* group = &image.data[(row * ((width + 1) / 2) + column / 2) * 4];
      s += group[column % 2 * 2], u += std::int8_t(group[1]), v += std::int8_t(group[3]);
    }
    // A group is the pixels that fill eight bytes: two of 32 bits, four of 16 or eight of 8.
    const int group = 64 / pixels.depth, columns = pixels.bounds.right;
    // Pixels before the first address that is a multiple of 8: with the base 4 bytes past one, two
    // pixels of 16 bits.
    const int lead = (8 - toWord(pixels.base) % 8) % 8 * 8 / pixels.depth;
    // Pixels before the first whole group or after the last one are not dithered, nor is a row
    // that is too short. With 16 bits it takes 11 columns; of 25 columns without a lead, the first
    // 24 are in groups.
    const bool inGroup =
        columns >= 3 * group - 1 && x >= lead && x < lead + (columns - lead) / group * group;
    constexpr int fiveBits[2][4] = {{-1, 3, -2, 5}, {2, -5, 1, -3}};
    // Dithering shifts the luma sum before any clamping, so the three channels move together.
    // Outside 16 bits the shift is 0 or 1 in even rows and -1 or 0 in odd ones.
    if (inGroup) s += pixels.depth == 16 ? fiveBits[y % 2][(x - lead) % 4] : (x - lead) % 2 - y % 2;
    // Grey indices run from white at 0 to black at 255. The subtraction comes before the cut to an
    // integer, so a half goes the other way than in level: a sum of 301 gives 104, not 105.
    if (pixels.depth == 8) return 255 - 255 * std::pow(std::clamp(s, 0, 510) / 510.0, gamma) + 1e-9;
    // Chroma is summed over the same two samples as luma, so the usual factors fit. Each product
    // is cut towards zero by itself, and joining the two green ones first would give other values.
    const int red = level(s + int(1.402 * v)), blue = level(s + int(1.772 * u));
    const int green = level(s + int(-0.34414 * u) + int(-0.71414 * v));
    // The 16-bit formats are compared with five bits of green; the sixth bit of little565 has a
    // test of its own.
    return pixels.depth == 32 ? rgbOf(red, green, blue)
                              : red >> 3 << 10 | green >> 3 << 5 | blue >> 3;
  }
};

TEST(ComponentVideo, BlocksAreScaledMirroredAndDitheredIntoEveryFormat) {
  const struct {
    double across, down, gamma;
  } cases[] = {{1, 1, 1},      {1, 1, 2.25}, {-1, -1, 1}, {2, 1.5, 0.5},
               {0.4, 0.25, 1}, {-1.2, 1, 1}, {1, 2, 1}};
  for (const auto& each : cases) {
    // Gamma 1 also switches to the other pixel type, so both types pass through the same model.
    const DescribedImage image = noise(25, 8, each.gamma == 1 ? "yuvu"_4cc : yuv2);
    if (each.gamma != 1) setGamma(image, each.gamma * fixedOne);
    const std::int16_t width = std::lround(25 * std::abs(each.across)),
                       height = 8 * std::abs(each.down);
    // A mirrored picture extends to the left of or above its origin, so it is moved by its own
    // size to land in the world: at -1.2, 25 columns become 30 and move by 30.
    const TransformMatrix matrix = scaledAndMoved(
        each.across, each.down, each.across < 0 ? width : 0, each.down < 0 ? height : 0);
    for (const FourCharacterCode format :
         {grey8, 16u, little555, little565, 32u, abgr, bgra, rgba}) {
      const World world(format, {0, 0, height, width});
      ASSERT_EQ(ShownImage(image, world.port(), matrix).draw(), noError);
      const BlockModel model{image, each.across, each.down, each.gamma, world.pixels()};
      for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
          ASSERT_EQ(world.pixels().get(x, y), model.at(x, y))
              << "case " << &each - cases << ", format " << format << ", at " << x << ", " << y;
    }
  }
}

TEST(ComponentVideo, EveryVectorLevelGivesThePixelsOfThePlainLoop) {
  const OwnedInstance codec(OpenFirstMatchingInstance(decompressorType, yuv2));
  const DescribedImage image = noise(71, 9);
  for (const double across : {-1.5, -0.7, 0.3, 0.55, 0.7, 0.95, 1.0, 1.1, 1.5, 2.0, 3.3})
    for (const int left : {3, -9})  // the world cuts off both ends
      for (const FourCharacterCode format : {16u, little555, little565, 32u, abgr, bgra, rgba}) {
        // Returns the world's bytes after drawing with the given vectors. The limit is declared
        // first and lasts until the return, so it covers the whole drawing.
        const auto drawn = [&](platform::Vectors vectors) {
          const platform::VectorLimit limit(vectors);
          const World world(format, {0, 0, 14, 119});
          BandRequestFor request(
              image, world.port(),
              scaledAndMoved(across, 1.6, left + (across < 0 ? std::lround(-71 * across) : 0)));
          // Who wants to know the progress needs no sequence.
          request.progressProc.procedure = [](std::int16_t, FixedPoint, Word) { return noError; };
          EXPECT_EQ(request.sendTo(codec), noError);
          const plain::Pixels& pixels = world.pixels();
          // Whole rows are compared, not just the picture, so a stray write beside it counts as a
          // difference.
          return Bytes(pixels.base, pixels.base + 14 * pixels.rowBytes);
        };
        // The result without vectors is the reference; what it should look like is left to the
        // test before.
        const Bytes plain = drawn(platform::Vectors::none);
        for (const platform::Vectors vectors : platform::allVectors)
          EXPECT_TRUE(drawn(vectors) == plain) << across << " " << left << " " << format;
      }
}

TEST(ComponentVideo, SixBitGreenGetsItsLastBitOnlyInGroups) {
  Bytes white;
  for (int pair = 0; pair < 6; ++pair) white.insert(white.end(), {255, 0, 255, 0});
  const DescribedImage image(yuv2, 24, 12, 1, white);
  const World world(little565, {0, 0, 1, 13});
  // The expected columns below hold only if the row starts on a multiple of 8; otherwise the
  // groups would begin elsewhere.
  ASSERT_EQ(toWord(world.pixels().base) % 8, 0);
  ASSERT_EQ(ShownImage(image, world.port(), scaledAndMoved(1, 1, 1, 0)).draw(), noError);
  // The picture covers columns 1 to 12. Groups of four start at multiples of 4, so 4 to 11 are in
  // groups, and 1 to 3 and 12 are not. The byte read is the low one, where 0x20 is green's last
  // bit.
  for (int x = 1; x < 13; ++x)
    EXPECT_EQ(*world.pixels().at(x, 0), x >= 4 && x < 12 ? 0xFF : 0xDF) << x;
}

TEST(ComponentVideo, APictureComesBackWholeClippedAndLoaded) {
  const TestImage picture = photograph(65, 40);
  DescribedImage image(yuv2, 24, 0, 0);
  ASSERT_EQ(compress(picture, image, bgra), noError);
  // The width of 65 counts as 66, at two bytes a pixel.
  EXPECT_EQ((*image.description)->dataSize, 66 * 40 * 2);

  const World world(32, picture.bounds());
  ASSERT_EQ(ShownImage(image, world.port()).draw(), noError);
  const TestImage whole = shownIn(world);
  EXPECT_GT(psnr(whole, picture), 36);

  ScanRegion** clip = NewEmptyRegion();
  SetRegionToRectCoordinates(clip, 7, 4, 50, 30);
  // Without this, the first drawing would still stand outside the clip and hide a drawing that
  // ignores it.
  EraseRectangle(&world.pixels().bounds);
  ASSERT_EQ(ShownImage(image, world.port(), identityMatrix, 0, clip).draw(), noError);
  EXPECT_LE(largestDifference(shownIn(world), paintedImage(65, 40,
                                                           [&](int x, int y) {
                                                             return x >= 7 && x < 50 && y >= 4 &&
                                                                            y < 30
                                                                        ? whole.at(x, y)
                                                                        : 0xFFFFFF;
                                                           })),
            1);
  DisposeRegionHandle(clip);

  const ShownImage shown(image, world.port());
  // A row takes 132 bytes, so the 1024 announced bytes hold seven rows and part of an eighth, and
  // the picture must be loaded in several steps. The loader has to live until the drawing is done.
  PieceLoader loader(image.data);
  const DataLoadingProcRecord loading = loader.record();
  SequenceSetDataLoadingProc(shown.sequence, &loading, 1024);
  ASSERT_EQ(shown.draw(), noError);
  EXPECT_LE(largestDifference(shownIn(world), whole), 2);
}

// With so few colours a single pixel may be far off, so each channel is averaged over the 512
// pixels of a plain picture.
TEST(ComponentVideo, IndexedDestinationsComeNearOnAverage) {
  for (const std::uint32_t color : {0x808080u, 0xC06030u, 0x2050B0u}) {
    DescribedImage image(yuv2, 24, 0, 0);
    ASSERT_EQ(compress(TestImage(64, 8, color), image), noError);
    for (const bool byLines : {false, true}) {
      const World world(8, image.bounds());
      const ShownImage shown(image, world.port(), identityMatrix, ditherCopy);
      PieceLoader loader(image.data);
      const DataLoadingProcRecord loading = loader.record();
      if (byLines) SequenceSetDataLoadingProc(shown.sequence, &loading, 1024);
      std::uint16_t how = 0;
      ASSERT_EQ(RunDecompressionFrame(shown.sequence, image.data.data(), 0, 0, &how, nullptr),
                noError);
      EXPECT_FALSE(how & frameOutFlag::usedBuffer);
      for (const auto channel : {redOf, greenOf, blueOf}) {
        double sum = 0;
        for (const std::uint32_t pixel : shownIn(world).pixels) sum += channel(pixel);
        // Drawing from loaded lines is allowed a wider error than drawing from a whole frame.
        EXPECT_NEAR(sum / (64 * 8), channel(color), byLines ? 30 : 12)
            << std::hex << color << " " << byLines;
      }
    }
  }
}

TEST(ComponentVideo, LoadedLinesGetTheirGammaInGreys) {
  const DescribedImage image = noise(6, 3);
  setGamma(image, 2 * fixedOne);
  const World world(grey8, image.bounds());
  const ShownImage shown(image, world.port());
  PieceLoader loader(image.data);
  const DataLoadingProcRecord loading = loader.record();
  SequenceSetDataLoadingProc(shown.sequence, &loading, 1024);
  ASSERT_EQ(shown.draw(), noError);
  // Gamma 2 makes the level luma * luma / 255, cut before it is taken from 255: luma 100 gives 255
  // - 39 = 216. BlockModel would cut after the subtraction and give 215. The width is even, so
  // luma is every second byte without gaps.
  for (int i = 0; i < 18; ++i)
    EXPECT_EQ(world.pixels().get(i % 6, i / 6), 255 - image.data[2 * i] * image.data[2 * i] / 255);
}

TEST(ComponentVideo, CompressesRowByRowThroughAFlushProcedure) {
  const TestImage picture = noiseImage(5, 4);
  DescribedImage whole(yuv2, 24, 0, 0), flushed(yuv2, 24, 0, 0);
  ASSERT_EQ(compress(picture, whole), noError);
  const World source(32, picture.bounds());
  PixelMap** map = GetOffscreenPixelMap(source.port());
  storeImage(picture, **map);
  const FlushProcRecord flush{[](const std::uint8_t* data, std::int32_t count, Word refcon) {
                                Bytes& all = *fromWord<Bytes*>(refcon);
                                // A call without data adds nothing.
                                if (data) all.insert(all.end(), data, data + count);
                                return noError;
                              },
                              toWord(&flushed.data)};
  const auto compressThrough = [&](Bytes buffer) {
    return CompressStillImageWithOptions(map, nullptr, 24, normalQuality, yuv2, CodecChoiceAny,
                                         nullptr, 0, buffer.size(), &flush, nullptr,
                                         flushed.description, buffer.data());
  };
  // Five pixels need three groups, or 12 bytes, so a buffer of 11 cannot hold one row. This
  // attempt must not flush anything either, since its bytes would stay in front of those compared
  // below.
  EXPECT_EQ(compressThrough(Bytes(11)), codecLoadingError);
  ASSERT_EQ(compressThrough(Bytes(12)), noError);
  EXPECT_EQ(flushed.data, whole.data);
  EXPECT_EQ((*flushed.description)->dataSize, 48);
}

/// All 2^24 values take minutes under the sanitizers, so they are tried only when this is set.
/// Otherwise every pair of chroma values meets a few lumas, which change from pair to pair.
const int lumasTried = std::getenv("LUMENFOLD_EXHAUSTIVE") ? 256 : 6;
// Lumas lie 43 apart, which spreads six of them over the range: 0, 43, 86, 129, 172, 215 for u and
// v of 0. As 43 is odd, 256 steps reach every luma once.
constexpr int someLuma(int x, int u, int v) { return (x * 43 + 7 * u + v) & 255; }

/// `decode` makes pixels of format 32 from a stored row.
template <typename Decode>
double largestErrorOf(Decode decode) {
  // Room for 256 pixels, at two bytes stored and four decoded. The alignment puts the first group
  // at column 0.
  alignas(8) std::uint8_t row[512], pixels[1024];
  double worst = 0;
  for (int u = -128; u < 128; ++u) {
    for (int v = -128; v < 128; ++v) {
      for (int x = 0; x < lumasTried; ++x)
        row[2 * x] = someLuma(x, u, v), row[2 * x + 1] = x & 1 ? v : u;
      decode(row, pixels);
      const double offsets[3] = {1.402 * v, -0.34414 * u - 0.71414 * v, 1.772 * u};
      // Counts channels: i of 7 is green of pixel 2, byte 10 of the output, because byte 0 of each
      // pixel is skipped.
      for (int i = 0; i < 3 * lumasTried; ++i) {
        const double exact = std::clamp(row[i / 3 * 2] + offsets[i % 3], 0.0, 255.0);
        worst = std::max(worst, std::abs(pixels[i / 3 * 4 + 1 + i % 3] - exact));
      }
    }
  }
  return worst;
}

TEST(ComponentVideo, DecodersStayNearTheColorRelation) {
  const yuv::Span all{0, lumasTried};
  EXPECT_LT(largestErrorOf([&](const std::uint8_t* row, std::uint8_t* to) {
              yuv::YuvLine32(row, all, to, {});
            }),
            1);
  // The calls below get just a pointer into this table, so it must outlive them.
  const yuv::Table gamma = yuv::gammaTable(1);
  // Even and odd rows are dithered differently, so the same data is drawn as row 0 and as row 1;
  // that is also why the bound is 2 here.
  for (const int number : {0, 1}) {
    const auto decode = [&](const std::uint8_t* row, std::uint8_t* to) {
      yuv::YuvConvertFrame({.source = {row, lumasTried, 1},
                            .format = 32,
                            .destination = to,
                            .width = lumasTried,
                            .drawnColumns = all,
                            .drawnRows = {number, number + 1},
                            .table = gamma.data()});
    };
    EXPECT_LT(largestErrorOf(decode), 2);
  }
}

TEST(ComponentVideo, TheEncoderStaysNearItToo) {
  const yuv::Table gamma = yuv::gammaTable(1);
  double worst = 0;
  int worstReturn = 0;
  for (int i = 0; i < lumasTried << 16; ++i) {
    // Red is made last because it depends on the other two. With all 256 steps the loop covers
    // each of the 2^24 colours once.
    const std::uint8_t green = i >> 8, blue = i, red = someLuma(i >> 16, green, blue);
    const std::uint8_t source[4] = {0, red, green, blue};
    std::uint8_t row[4], back[4];
    yuv::YuvEncodeRow(source, 1, row, 2);
    const double y = 0.299 * red + 0.587 * green + 0.114 * blue;
    worst =
        std::max({worst, std::abs(row[0] - y), std::abs(std::int8_t(row[1]) - (blue - y) / 1.772),
                  std::abs(std::int8_t(row[3]) - (red - y) / 1.402)});
    // One column is too short for groups, so no dithering adds to the error of going there and
    // back.
    yuv::YuvConvertFrame({.source = {row, 2, 1},
                          .format = 32,
                          .destination = back,
                          .width = 1,
                          .drawnColumns = {0, 1},
                          .drawnRows = {0, 1},
                          .table = gamma.data()});
    for (int n = 1; n < 4; ++n) worstReturn = std::max(worstReturn, std::abs(back[n] - source[n]));
  }
  EXPECT_LT(worst, 1);
  EXPECT_LE(worstReturn, 3);
}

TEST(ComponentVideo, IsDitheredOnlyWhereItIsWanted) {
  for (const FourCharacterCode type : {yuv2, "cvid"_4cc}) {  // enlarged, that becomes this
    FilmMaker maker(type, 40, 32);
    for (const FourCharacterCode format : {8, 24}) {
      FilmPlayer player(maker.description, format, 3 * fixedOne / 2, sourceCopy);
      for (int grey = 5; grey < 256; grey += 10) {
        ASSERT_EQ(player.show(maker.add(TestImage(40, 32, rgbOf(grey, grey, grey)))), noError);
        const TestImage shown = player.world.image();
        // The grey itself may be off; what counts is that the enlarged picture is as flat as its
        // first pixel, which dithering would break.
        EXPECT_LE(largestDifference(shown, TestImage(60, 48, shown.at(0, 0))), 1)
            << grey << " in " << format << " bits";
      }
    }
  }
}

TEST(ComponentVideo, RefusesWhatItCannotDraw) {
  const OwnedInstance codec(OpenFirstMatchingInstance(decompressorType, yuv2));
  const DescribedImage image = noise(6, 4);
  const World world(bgra), other(bgr24);
  BandRequestFor cutShort(image, world.port()), into24(image, other.port()),
      unloaded(image, world.port());
  // The frame needs 48 bytes and now claims 47.
  --cutShort.bufferSize;
  EXPECT_EQ(cutShort.sendTo(codec), badCodecDataError);
  EXPECT_EQ(into24.sendTo(codec), codecError);
  // Besides the error, a refused destination leaves a list of formats the codec would take, with
  // bgra first.
  EXPECT_EQ(**into24.wantedFormats, bgra);
  PieceLoader loader(image.data);
  loader.failsAfter = 2;
  unloaded.dataLoadingProc = loader.record();
  EXPECT_EQ(unloaded.sendTo(codec), codecLoadingError);
  (*image.description)->depth = 32;
  // The requests share the image's description, so changing its depth has to wait until the other
  // refusals have been checked.
  EXPECT_EQ(CodecPreflightDecompress(codec, &cutShort), codecDepthError);
}

TEST(ComponentVideo, InstancesShareALimitedNumberOfTables) {
  const World world(bgra);
  // Keeps the instances open, because a table stays in use as long as an instance holds it.
  std::vector<OwnedInstance> codecs;
  const auto preflight = [&](int gamma) {
    const DescribedImage image = noise(2, 1);
    setGamma(image, gamma * fixedOne / 8);
    BandRequestFor request(image, world.port());
    return CodecPreflightDecompress(
        codecs.emplace_back(OpenFirstMatchingInstance(decompressorType, yuv2)), &request);
  };
  for (int gamma = 1; gamma <= 22; ++gamma) ASSERT_EQ(preflight(gamma), noError);
  // With 22 tables in use, a gamma that already has one can still be shared, but a new one finds
  // no place.
  EXPECT_EQ(preflight(22), noError);
  EXPECT_EQ(preflight(23), memoryFullError);
  // The first instance was the sole user of its gamma, so closing it frees a table for the one
  // refused above.
  codecs[0] = OwnedInstance();
  EXPECT_EQ(preflight(23), noError);
}

TEST(ComponentVideo, FieldsOfTwoImagesAreMerged) {
  const OwnedInstance codec(OpenFirstMatchingInstance(decompressorType, yuv2));
  // A row of two pixels is one group, filled here with a single level so that its origin shows in
  // the output.
  const auto rows = [](std::initializer_list<std::uint8_t> levels) {
    Bytes bytes;
    for (const std::uint8_t level : levels) bytes.insert(bytes.end(), 4, level);
    return bytes;
  };
  DescribedImage a(yuv2, 24, 2, 4, rows({1, 2, 3, 4})), b(yuv2, 24, 2, 4, rows({5, 6, 7, 8})),
      out(yuv2, 24, 2, 4, Bytes(16));
  const auto merge = [&](std::uint32_t fields, std::int32_t room) {
    return CodecMergeFields(codec, fields, a.data.data(), 16, a.description, b.data.data(), 16,
                            b.description, out.data.data(), &room, out.description);
  };
  ASSERT_EQ(merge(0x04 | 0x20, 16), noError);
  // Output rows 0 and 2 are the second and fourth of a, and rows 1 and 3 the first and third of b.
  EXPECT_EQ(out.data, rows({2, 5, 4, 7}));
  // The output needs 16 bytes, so 15 are refused.
  EXPECT_EQ(merge(0x01, 15), codecUnsupportedError);
  (*b.description)->height = 2;
  EXPECT_EQ(merge(0x10, 16), codecUnsupportedError);
  EXPECT_EQ(merge(0x01, 16), noError);

  FieldMergeRecord* manager = nullptr;
  // Both inputs are described by a, since b's description has just been given another height.
  ASSERT_EQ(BeginFieldMerge(&manager, a.description, a.description, out.description), noError);
  const auto mergeByManager = [&](std::uint32_t fields) {
    std::int32_t room = 16;
    // The data goes in the other way round, b first, so the same flags now give 6, 1, 8, 3.
    return MergeFields(manager, fields, b.data.data(), 16, a.data.data(), 16, out.data.data(),
                       &room);
  };
  EXPECT_EQ(mergeByManager(0x10), parameterError);
  EXPECT_EQ(mergeByManager(0x04 | 0x20), noError);
  EXPECT_EQ(out.data, rows({6, 1, 8, 3}));
  EXPECT_EQ(EndFieldMerge(manager), noError);
}

}  // namespace
}  // namespace lumenfold
