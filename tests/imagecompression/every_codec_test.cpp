// The library's own codecs behind the manager: whatever the place, the size, the clip and the
// destination, the image shows where it should, and nothing else changes.

#include <lumenfold/platform/desktop.h>

#include <deque>

#include "images.h"
#include "support/jpeg_streams.h"
#include "support/run_length_extension.h"
#include "support/test_windows.h"

namespace {

namespace desktop = platform::desktop;
using Bytes = std::vector<std::uint8_t>;

// Neither side is a multiple of 8, so codecs that work in blocks have to cut their last ones. The
// height must be even, because the two fields of Motion JPEG share the rows equally.
constexpr int width = 46, height = 38;
const Rectangle whole = rectAt(0, 0, width, height);

/// Smooth, so that every codec and every filter come close to it.
std::uint32_t slopeAt(double x, double y) {
  // With steps of 4, red runs from 40 to 220 over 46 columns and green from 50 to 198 over 38
  // rows, so no channel leaves its range. The coordinates are fractions because stretched images
  // are compared between the pixel centres.
  return rgbOf(static_cast<int>(40 + 4 * x), static_cast<int>(50 + 4 * y), 128);
}

/// A field of Motion JPEG A: its sizes and the way to the next one stand before the tables.
void appendField(Bytes& frame, int firstRow) {
  // A field holds every other row of the frame: the first has rows 0, 2, up to 36, the second 1,
  // 3, up to 37.
  const Bytes stream = jpegOf(
      paintedImage(width, height / 2, [=](int x, int y) { return slopeAt(x, 2 * y + firstRow); }));
  // The segment's length of 42 counts its own two bytes. With the start marker and the segment's
  // marker, two bytes each, the header takes 46.
  Bytes header{0xFF, 0xD8, 0xFF, 0xE1, 0, 42, 0, 0, 0, 0, 'm', 'j', 'p', 'g'};
  // The header adds 46 bytes, but the stream loses its own start marker of two.
  const std::size_t size = stream.size() + 44;
  // Three big-endian numbers. The third leads from the start of this field to the next one and is
  // 0 in the last field.
  for (const std::size_t number : {size, size, firstRow == 0 ? size : 0})
    for (const int shift : {24, 16, 8, 0})
      header.push_back(static_cast<std::uint8_t>(number >> shift));
  // 26 bytes are written so far; the other 20 up to the announced length stay zero.
  header.resize(46);
  frame.insert(frame.end(), header.begin(), header.end());
  frame.insert(frame.end(), stream.begin() + 2, stream.end());
}

// A compressed image with the description to play it. JPEG and Motion JPEG data is written by the
// helpers here, so the base first compresses the picture as raw pixels just to get a description,
// and the constructor then puts in the other data, type and size.
struct Sample : Still {
  Sample(FourCharacterCode type, std::int16_t depth)
      : Still(paintedImage(width, height, slopeAt),
              type == jpegType || type == "mjpa"_4cc ? rawCodecType : type, depth) {
    if (type == jpegType) data = jpegOf(paintedImage(width, height, slopeAt));
    if (type == "mjpa"_4cc) {
      // The fields are appended, so the raw pixels have to go first. The field that points to the
      // next must come before it.
      data.clear();
      for (const int firstRow : {0, 1}) appendField(data, firstRow);
      // Two bytes, cleared: the first is set to the number of fields, the second stays 0.
      const Handle twoFields = AllocateClearedHandle(2);
      *static_cast<std::uint8_t*>(*twoFields) = 2;
      AddDescriptionExtension(description, twoFields, "fiel"_4cc);
      DestroyHandle(twoFields);
    }
    description->codecType = type;
    // This has to come last, as the data may have been replaced above.
    description->dataSize = static_cast<std::int32_t>(data.size());
  }

  std::string name() const {
    std::string text;
    for (const int shift : {24, 16, 8, 0})
      text += static_cast<char>(description->codecType >> shift);
    return text + " of " + std::to_string(description->depth) + " bits";
  }
};

// The run-length codec must be registered before its samples are made, since their constructor
// compresses with it. A deque builds the samples in place and does not move them as it grows.
std::deque<Sample> samples() {
  registerRunLengthCodec();
  std::deque<Sample> all;
  for (const std::int16_t depth : {8, 16, 24, 32}) all.emplace_back(rawCodecType, depth);
  for (const std::int16_t depth : {8, 24}) all.emplace_back(runLengthCodecType, depth);
  for (const FourCharacterCode type : {"yuv2"_4cc, "cvid"_4cc, jpegType, "mjpa"_4cc})
    all.emplace_back(type, 24);
  return all;
}

/// `shows(x, y)` says where the part of the image, stretched to `to`, must be; elsewhere `after`
/// must be as `before`. Dithered pixels may be far off.
template <typename Shows>
testing::AssertionResult showsSlope(const TestImage& before, const TestImage& after,
                                    const Rectangle& part, const Rectangle& to, bool indexed,
                                    Shows shows) {
  // Image pixels for each pixel of the destination: 2 at half size, 0.5 at double size.
  const double across = double(part.right - part.left) / (to.right - to.left),
               down = double(part.bottom - part.top) / (to.bottom - to.top);
  // One image pixel is a step of 4 in the slope, so the stronger the reduction, the more a filter
  // may be off: at half size 20 + 8 = 28 for direct colors.
  const int tolerance = (indexed ? 100 : 20) + static_cast<int>(4 * std::max(across, down));
  for (int v = 0; v < after.height; ++v) {
    for (int h = 0; h < after.width; ++h) {
      const bool inside = plain::contains(to, h, v) && shows(h, v);
      // Centres are mapped to centres, hence the halves. At half size the first pixel lies at 0.5
      // * 2 - 0.5 = 0.5, midway between the image's first two columns.
      const std::uint32_t wanted = inside ? slopeAt(part.left + (h + 0.5 - to.left) * across - 0.5,
                                                    part.top + (v + 0.5 - to.top) * down - 0.5)
                                          : before.at(h, v);
      const std::uint32_t got = after.at(h, v);
      const auto near = [&](auto channel) {
        return std::abs(channel(got) - channel(wanted)) <= tolerance;
      };
      // Outside, only equality will do; the tolerance holds inside, for each channel by itself.
      if (got != wanted && !(inside && near(redOf) && near(greenOf) && near(blueOf)))
        return testing::AssertionFailure()
               << (inside ? "inside" : "outside") << ", at " << h << ", " << v << std::hex << ": "
               << got << ", not " << wanted;
    }
  }
  return testing::AssertionSuccess();
}

std::string textOf(const Rectangle& r) {
  return testing::PrintToString(
      std::vector<int>{r.left, r.top, r.right - r.left, r.bottom - r.top});
}

/// The parameter says whether memory is so scarce that buffers hold one band at a time.
using EveryCodec = testing::TestWithParam<bool>;

TEST_P(EveryCodec, DrawsAnyPartAtAnySizeWithAnyClip) {
  // Sizes in quarters of the original: 8 doubles, 1 leaves a quarter. The original size is listed
  // twice and so comes up more often.
  constexpr int quarters[] = {4, 4, 8, 2, 1, 6};
  // The default seed gives the same cases in each run, so a failure can be repeated.
  std::mt19937 random;
  const Rectangle bounds = rectAt(0, 0, 70, 60);
  const std::deque<Sample> all = samples();
  for (const FourCharacterCode format : {8u, pixelFormat::little565, 24u, 32u}) {
    const plain::World world(format, bounds);
    // Made after the world and the samples, so that these are not built under the limit, and ended
    // with each format.
    std::optional<ScarceMemory> scarce;
    if (GetParam()) scarce.emplace(format == 8 ? 120'000 : 12'000);  // with room for index tables
    for (const Sample& sample : all) {
      const Playing playing(sample.description);
      // The five rounds share one sequence, so place, clip and mode change between frames that are
      // already running.
      for (int round = 0; round < 5; ++round) {
        // Two rounds of three show the whole image, the others a random part of it.
        const Rectangle part = random() % 3 ? whole : plain::randomRectangle(random, whole);
        const int size = quarters[random() % std::size(quarters)];
        // Negative corners and doubled sizes let the image hang over each edge of the world. A
        // part 3 wide at one quarter would come to 3 / 4 = 0, so at least one pixel is kept.
        const Rectangle to = rectAt(plain::between(random, -9, 25), plain::between(random, -9, 25),
                                    std::max((part.right - part.left) * size / 4, 1),
                                    std::max((part.bottom - part.top) * size / 4, 1));
        const plain::Clip clip{plain::randomSet(random, bounds, plain::between(random, 1, 4))};
        const bool clipped = random() % 2;
        playing.place(part, to);
        // Without a clip the null is set all the same, or the clip of the round before would stay.
        SequenceSetClip(playing.sequence, clipped ? clip.region : nullptr);
        const int mode = random() % 2 ? ditherCopy : sourceCopy;
        SequenceSetTransferMode(playing.sequence, mode, nullptr);
        // This wipes out the round before. The picture must be taken after it, as pixels outside
        // the image are compared with it exactly.
        PaintRectangle(&bounds);
        const TestImage before = imageOf(world);
        const ErrorCode error = playing.show(sample.data);
        SCOPED_TRACE(sample.name() + " into " + std::to_string(format) + textOf(part) + textOf(to) +
                     (clipped ? " clipped " : " ") + std::to_string(mode));
        // A random place and clip may leave nothing to draw, which is reported as an error. The
        // comparison below still runs and shows that nothing changed.
        EXPECT_TRUE(error == noError || error == nothingVisibleError) << error;
        EXPECT_TRUE(showsSlope(before, imageOf(world), part, to,
                               format == 8 || sample.description->depth == 8,
                               [&](int h, int v) { return !clipped || clip.set.has(h, v); }));
      }
    }
  }
}

INSTANTIATE_TEST_SUITE_P(, EveryCodec, testing::Bool());

TEST(ScaledImages, AreTheSameWhateverHidesAPart) {
  const Rectangle bounds = rectAt(0, 0, 100, 90);
  // One clip hides everything below a full-width band; the other is made of two overlapping
  // rectangles, so its edge also runs through the middle of rows.
  plain::PixelSet rows(bounds), corners(bounds);
  rows.toggle(rectAt(0, 0, 100, 31));
  corners.toggle(rectAt(0, 0, 50, 31));
  corners.toggle(rectAt(30, 20, 40, 37));
  const plain::Clip clips[] = {{rows}, {corners}};
  const plain::World world(pixelFormat::bgra, bounds);
  for (const Sample& sample : samples()) {
    // Quarters again, now with uneven scales such as 5 / 4. The largest, 8, makes 92 by 76 pixels,
    // which from 4, 5 still fits into the world.
    for (const int quarters : {8, 6, 5, 3, 2, -6, -3}) {
      const int size = std::abs(quarters);
      TransformMatrix matrix =
          matrixBetween(whole, rectAt(4, 5, width * size / 4, height * size / 4));
      // The horizontal scale turns negative, so the image runs left from 90: at 6 quarters column
      // 0 lands at 90 and the right edge at 90 - 69 = 21.
      if (quarters < 0) matrix.m[0][0] *= -1, matrix.m[2][0] = 90 * fixedOne;  // mirrored
      const auto drawn = [&](ScanRegion** clip) {
        // A clean ground and a new sequence each time, so that neither pixels nor state of the
        // last drawing can help this one.
        EraseRectangle(&bounds);
        const Playing playing(sample.description);
        SequenceSetMatrix(playing.sequence, &matrix);
        SequenceSetClip(playing.sequence, clip);
        EXPECT_EQ(playing.show(sample.data), noError);
        return imageOf(world);
      };
      const TestImage all = drawn(nullptr);
      for (const plain::Clip& clip : clips) {
        // The expected image is the unclipped one with white, the erased ground, wherever the clip
        // hides it. A filter must therefore read the same neighbours at the clip's edge as without
        // a clip.
        const TestImage wanted = paintedImage(all.width, all.height, [&](int x, int y) {
          return clip.set.has(x, y) ? all.at(x, y) : 0xFFFFFF;
        });
        EXPECT_LE(largestDifference(drawn(clip.region), wanted), 1)  // by the dither
            << sample.name() << ", " << quarters << " quarters";
      }
    }
  }
}

TEST(TurnedImages, AreTheSameInBands) {
  constexpr FixedPoint middleX = 30 * fixedOne, middleY = 25 * fixedOne;
  // `turned` copies the matrix before the next two lines mirror the first one, so it starts
  // upright.
  TransformMatrix mirrored = matrixBetween(whole, rectAt(5, 4, width, height)), turned = mirrored;
  mirrored.m[0][0] = -fixedOne;
  // x becomes 60 - x, so the image covers the columns from 14 to 60.
  mirrored.m[2][0] = 60 * fixedOne;
  RotateMatrixAbout(&turned, 30 * fixedOne, middleX, middleY);
  std::vector<TransformMatrix> matrices{mirrored, turned};
  // Halved and turned about 30, 25, which is the centre of the rectangle at 7, 6: 7 + 23 and 6 +
  // 19. So these images stay in the middle of the world at any angle.
  for (const int degrees : {31, 79, 169}) {
    TransformMatrix& reduced =
        matrices.emplace_back(matrixBetween(whole, rectAt(7, 6, width, height)));
    ScaleMatrixAbout(&reduced, fixedOne / 2, fixedOne / 2, middleX, middleY);
    RotateMatrixAbout(&reduced, degrees * fixedOne, middleX, middleY);
  }
  const std::deque<Sample> all = samples();
  for (const FourCharacterCode format : {pixelFormat::little565, 32u}) {
    const plain::World world(format, rectAt(0, 0, 70, 60));
    const auto shown = [&] {
      std::vector<TestImage> images;
      for (const Sample& sample : all) {
        for (const TransformMatrix& matrix : matrices) {
          EraseRectangle(&world.pixels().bounds);
          const Playing playing(sample.description);
          SequenceSetMatrix(playing.sequence, &matrix);
          EXPECT_EQ(playing.show(sample.data), noError) << sample.name();
          images.push_back(imageOf(world));
        }
      }
      return images;
    };
    const std::vector<TestImage> atOnce = shown();
    // Memory becomes scarce only after the first set is drawn and stays so until the end of this
    // format. The two sets must agree exactly, with no tolerance at the seams between bands.
    const ScarceMemory scarce(12'000);
    const std::vector<TestImage> inBands = shown();
    // There are five matrices for each sample, so image 12 is the third sample with the third
    // matrix.
    for (std::size_t i = 0; i < atOnce.size(); ++i)
      EXPECT_EQ(inBands[i], atOnce[i])
          << all[i / matrices.size()].name() << " into " << format << ", " << i % matrices.size();
  }
}

// ---- Windows -----------------------------------------------------------------------------------

enum Way { directDraw, dci, gdi };

// Runs the library on a small desktop of the given depth, reached in the given way; for `gdi` both
// kinds of direct access are off.
class InAWindow : public testing::TestWithParam<std::tuple<Way, int>> {
 protected:
  InAWindow() {
    // The mode and the access are set while the library is down, so that it meets them when it
    // starts again.
    LibraryTerminate();
    desktop::setMode({screen.right, screen.bottom, depth});
    desktop::setDirectAccess(way == directDraw, way == dci);
    mustWork(LibraryInitialize(startWithoutSound));
  }

  static TestImage picture() {
    TestImage image(screen.right, screen.bottom);
    image.pixels = desktop::picture().pixels;
    return image;
  }

  // Small enough that a window can easily reach over its edges.
  static constexpr Rectangle screen{0, 0, 110, 120};
  const Way way = std::get<Way>(GetParam());
  const int depth = std::get<int>(GetParam());
};

bool covers(const platform::RECT& area, int h, int v) {
  // Right and bottom are excluded, so an empty rectangle covers nothing; the test below uses one
  // when there is no covering window.
  return h >= area.left && h < area.right && v >= area.top && v < area.bottom;
}

TEST_P(InAWindow, FramesAndImagesFollowItAndSpareWhatCoversIt) {
  const Rectangle places[] = {rectAt(3, 2, width, height), rectAt(-4, 0, 2 * width, 2 * height),
                              rectAt(5, 5, width / 2, height / 2)};
  // Starting at a different place for each way pairs the samples with other sizes in each of the
  // three runs.
  std::size_t turn = way;
  for (const Sample& sample : samples()) {
    const Rectangle& to = places[turn++ % std::size(places)];
    const TestWindow window(rectAt(20, 30, 80, 60));
    window.paint({});
    // One sequence lives through all the states below, so it has to notice by itself that its
    // window was covered or moved.
    const Playing playing(sample.description);
    playing.place(whole, to);
    std::optional<TestWindow> cover;
    // Draws the image twice, as a frame of the sequence and as a still image, each on a fresh
    // ground. The cover is captured by reference, so each call sees the one of the moment.
    const auto check = [&](const char* state) {
      for (const bool asFrame : {true, false}) {
        SCOPED_TRACE(sample.name() + textOf(to) + state + (asFrame ? ", a frame" : ", an image"));
        window.paint({});
        const TestImage before = picture();
        EXPECT_EQ(asFrame ? playing.show(sample.data) : sample.draw(to), noError);
        // Read anew each time because the window moves; the destination is in window coordinates
        // and has to be shifted to the screen's.
        const platform::RECT client = window.client(),
                             covered = cover ? cover->frame() : platform::RECT{};
        const Rectangle onScreen = rectAt(client.left + to.left, client.top + to.top,
                                          to.right - to.left, to.bottom - to.top);
        EXPECT_TRUE(showsSlope(
            before, picture(), whole, onScreen, depth == 8 || sample.description->depth == 8,
            [&](int h, int v) { return covers(client, h, v) && !covers(covered, h, v); }));
      }
    };
    check("open");
    cover.emplace(rectAt(44, 70, 70, 30));
    check("covered");
    MoveWindowTo(window, 28, 41, false);
    check("moved under its cover");
    cover.reset();
    // The window now begins left of the screen and ends below it, at 95 + 60 = 155 of 120 rows.
    // Only the pixels on the screen are compared.
    MoveWindowTo(window, -12, 95, false);
    check("partly off the screen");
  }
}

TEST_P(InAWindow, ItsPixelsAreCompressedAndCopiedLikeAnyOthers) {
  const TestWindow window(rectAt(20, 30, 60, 50));
  window.paint({});
  const Rectangle part = rectAt(3, 2, width, height);
  ASSERT_EQ(Sample(rawCodecType, 24).draw(part), noError);
  const platform::RECT client = window.client();
  const TestImage screen = picture();
  // The measure is what the screen really shows, not the slope, so that losses from the screen's
  // own depth do not count against the copy.
  const TestImage wanted = paintedImage(width, height, [&](int x, int y) {
    return screen.at(client.left + part.left + x, client.top + part.top + y);
  });
  const auto looksAsWanted = [&](const TestImage& image, int tolerance) {
    EXPECT_LE(largestDifference(image, wanted), tolerance);
  };
  PixelMap** const pixels = window->color.map;
  // Raw pixels may lose the low bits of a channel, which at 16 bits is up to 7. The 255 for "yuv2"
  // admits any color, so there only the way through the codec is tried.
  for (const auto& [type, depth, tolerance] :
       {std::tuple(rawCodecType, 24, 8), std::tuple(rawCodecType, 32, 8),
        std::tuple(rawCodecType, 16, 8), std::tuple("yuv2"_4cc, 24, 255)}) {
    SCOPED_TRACE(std::to_string(type) + " of " + std::to_string(depth));
    looksAsWanted(Still(pixels, type, static_cast<std::int16_t>(depth), &part).decoded(),
                  tolerance);
  }
  // The same part goes straight from the window into a 32-bit world, without a codec, in both
  // modes.
  for (const std::int16_t mode : {sourceCopy, ditherCopy}) {
    const plain::World world(32, whole);
    EXPECT_EQ(TransferPixMapToDestination(*pixels, *mapOf(world), &part, &whole, mode, nullptr),
              noError);
    looksAsWanted(imageOf(world), 8);
  }
}

INSTANTIATE_TEST_SUITE_P(, InAWindow,
                         testing::Values(std::tuple(directDraw, 16), std::tuple(dci, 32),
                                         std::tuple(gdi, 8)));

}  // namespace
