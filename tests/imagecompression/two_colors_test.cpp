// What needs no model: a transparent image changes nothing, and an opaque one of one colour leaves
// only that colour and the ground's, whatever the codec, the destination, the matrix, the mode, the
// accuracy, the matte and the memory.

#include <lumenfold/platform/desktop.h>

#include <deque>
#include <numbers>

#include "drawing/ports/pixel_formats.h"
#include "images.h"
#include "support/jpeg_streams.h"
#include "support/run_length_extension.h"
#include "support/test_windows.h"

namespace {

namespace desktop = platform::desktop;

// Each shape below keeps the 21 by 14 image inside this field with a margin around it. The tests
// rely on that margin: tryOpaqueImages reads the ground's colour from the pixel at 0, 0.
constexpr int width = 21, height = 14;
const Rectangle field = rectAt(0, 0, 64, 52);

// Multiplying by 257 repeats the byte in both halves of the 16-bit channel, so 0xFF becomes 0xFFFF
// and 0x12 becomes 0x1212.
RGBTriple tripleOf(std::uint32_t rgb) {
  const auto wide = [](int x) { return static_cast<std::uint16_t>(x * 257); };
  return {wide(redOf(rgb)), wide(greenOf(rgb)), wide(blueOf(rgb))};
}

// Draws in the current port and leaves its foreground black, whatever it was before.
void paint(const Rectangle& area, std::uint32_t rgb) {
  const RGBTriple color = tripleOf(rgb), black{};
  SetForegroundRGB(&color);
  PaintRectangle(&area);
  SetForegroundRGB(&black);
}

// ---- Images of one colour ----------------------------------------------------------------------

std::string nameOf(FourCharacterCode code) {
  // A plain depth such as 32 has an empty top byte and is written as a number; a code such as
  // "cvid" is spelled out, highest byte first.
  if (code >> 24 == 0) return std::to_string(code);
  std::string text;
  for (const int shift : {24, 16, 8, 0}) text += static_cast<char>(code >> shift);
  return text;
}

/// An uncompressed format is a codec type too.
struct Sample {
  // Paints a world in the wanted colour, sets its alpha bytes, then takes the world's bytes as
  // they are or compresses them. The description gets its data size last, once the data exists.
  Sample(FourCharacterCode type, int depth, std::uint32_t rgb, std::uint8_t alpha)
      : description(type, width, height, depth),
        hasAlpha(depth == 32),
        isExact(type == runLengthCodecType || type == rawCodecType || bitsPerPixel(type) != 0) {
    const bool uncompressed = isExact && type != runLengthCodecType;
    // For the raw type the depth itself is the pixel format, so 16 bits means a world of format
    // 16. The real codecs, run-length included, start from a 32-bit world whatever depth they
    // compress to.
    const FourCharacterCode format = type == rawCodecType ? static_cast<FourCharacterCode>(depth)
                                     : uncompressed       ? type
                                                          : 32;
    // No port is set before painting, so this counts on the new world being the current port, and
    // on the former port being current again once the constructor is done.
    const plain::World world(format, rectAt(0, 0, width, height));
    paint(world.pixels().bounds, rgb);
    const PixelMap& map = **mapOf(world);
    const std::span bytes(map.base, static_cast<std::size_t>(map.bytesPerRow() * height));
    const bool alphaFirst = format == 32 || format == pixelFormat::abgr;
    // Has to follow the painting, which covers whole pixels. Alpha is byte 0 of each four in
    // formats 32 and abgr, and byte 3 in bgra and rgba. A 24-bit codec sample also comes from a
    // 32-bit world, but keeps its alpha bytes as painted.
    if (hasAlpha)
      for (std::size_t i = alphaFirst ? 0 : 3; i < bytes.size(); i += 4) bytes[i] = alpha;
    if (type == jpegType) {
      data = jpegOf(TestImage(width, height, rgb));
    } else if (uncompressed) {
      // The span covers bytesPerRow times height, so any padding at the end of the rows goes into
      // the data too.
      data = {bytes.begin(), bytes.end()};
    } else {
      data = Still(mapOf(world), type, static_cast<std::int16_t>(depth)).data;
    }
    description->dataSize = static_cast<std::int32_t>(data.size());
  }

  std::string name() const {
    return nameOf(description->codecType) + " of " + std::to_string(description->depth) + " bits";
  }

  const TestDescription description;
  // These decide which samples tryTransparentImages can use: alpha modes need hasAlpha, and the
  // transparent mode needs isExact, because a lossy codec may return a colour slightly off the
  // key.
  const bool hasAlpha, isExact;
  std::vector<std::uint8_t> data;
};

// Builds thirteen samples: four raw, four of other pixel formats, two run-length and three lossy.
// Of these, raw 32, bgra, rgba and run-length 32 have alpha. A deque constructs each one in place
// and does not move the earlier ones as it grows, so Sample need not be movable.
std::deque<Sample> samples(std::uint32_t rgb, std::uint8_t alpha = 255) {
  using namespace pixelFormat;
  // Must come before the run-length samples, which are compressed here. Doing it on every call
  // means it also happens after InAWindow has closed and reopened the library.
  registerRunLengthCodec();
  std::deque<Sample> all;
  for (const int depth : {8, 16, 24, 32}) all.emplace_back(rawCodecType, depth, rgb, alpha);
  for (const FourCharacterCode format : {little565, bgr24, bgra, rgba})
    all.emplace_back(format, bitsPerPixel(format), rgb, alpha);
  for (const int depth : {16, 32}) all.emplace_back(runLengthCodecType, depth, rgb, alpha);
  for (const FourCharacterCode type : {"yuv2"_4cc, "cvid"_4cc, jpegType})
    all.emplace_back(type, 24, rgb, alpha);
  return all;
}

// ---- Where they show ---------------------------------------------------------------------------

struct Shape {
  std::string name;
  TransformMatrix matrix;
  // Row by row, so entry v * 64 + h belongs to the pixel at h, v; negative outside the image.
  std::vector<float> depths;  // how far each pixel of the field lies within the image's edges

  // The image point (column, row) lands on (a * column + c * row + x, b * column + d * row + y).
  // The determinant a * d - b * c must not be zero, since the depths divide by it; a mirrored
  // shape makes it negative, which is fine.
  Shape(const char* name, double a, double b, double c, double d, double x, double y) : name(name) {
    const auto fixed = [](double v) { return static_cast<FixedPoint>(std::lround(v * fixedOne)); };
    matrix = {
        {{fixed(a), fixed(b), 0}, {fixed(c), fixed(d), 0}, {fixed(x), fixed(y), fractionOne}}};
    // From a pixel's middle back into the image, and from there to the nearest edge.
    const double area = a * d - b * c, across = std::abs(area) / std::hypot(c, d),
                 down = std::abs(area) / std::hypot(a, b);
    for (int v = 0; v < field.bottom; ++v) {
      for (int h = 0; h < field.right; ++h) {
        const double dx = h + 0.5 - x, dy = v + 0.5 - y;
        // The inverse of the matrix. Turned by a quarter, the pixel 40, 10 has dx = -9.5 and dy =
        // 3.5, which gives column 3.5 and row 9.5.
        const double column = (d * dx - c * dy) / area, row = (a * dy - b * dx) / area;
        // The factors turn image units into field pixels measured at right angles to the edges,
        // which matters for skewed shapes. Doubled, the pixel 12, 8 lies at column and row 0.75,
        // so its depth is 1.5. Beyond a corner this is the distance past the farther edge line,
        // not to the corner itself.
        depths.push_back(static_cast<float>(std::min(std::min(column, width - column) * across,
                                                     std::min(row, height - row) * down)));
      }
    }
  }
};

// Built once and shared. AClippedFrameFollowsATurnedOne looks up "turned" and "at its own size" by
// name, so those names must stay.
const std::vector<Shape>& shapes() {
  constexpr double c = std::numbers::sqrt3 / 2, s = 0.5;
  static const std::vector<Shape> all{
      {"at its own size", 1, 0, 0, 1, 11, 7},
      {"doubled", 2, 0, 0, 2, 11, 7},
      {"enlarged", 1.5, 0, 0, 1.5, 11, 7},
      {"reduced", 0.7, 0, 0, 0.7, 11, 7},
      {"mirrored", -1, 0, 0, 1, 50, 7},
      {"upside down and enlarged", 1.5, 0, 0, -1.5, 11, 40},
      {"turned by a quarter", 0, 1, -1, 0, 50, 7},
      {"turned", c, s, -s, c, 20, 9},
      {"turned and enlarged", 1.5 * c, 1.5 * s, -1.5 * s, 1.5 * c, 20, 9},
      {"skewed", 1, 0, 0.5, 1, 11, 7}};
  return all;
}

// Judges each channel by itself and ignores the top byte. Between red and blue with a tolerance of
// 12, 0x800080 passes, while 0x801080 fails because its green is 16. With a equal to b this is a
// plain test of closeness.
bool isBetween(std::uint32_t rgb, std::uint32_t a, std::uint32_t b, int tolerance) {
  for (const int shift : {0, 8, 16}) {
    const int x = rgb >> shift & 255, p = a >> shift & 255, q = b >> shift & 255;
    if (x < std::min(p, q) - tolerance || x > std::max(p, q) + tolerance) return false;
  }
  return true;
}

/// Within its edges the image's colour, beyond them the ground's, along them a mixture.
testing::AssertionResult showsOnly(const TestImage& shown, const Shape& shape, std::uint32_t rgb,
                                   std::uint32_t ground, int tolerance) {
  // Scaling may blend pixels this near an edge. Doubled at 11, 7, row 9 must be exact ground at
  // column 8 (depth -2.5), may be a mixture at 9 (-1.5) and must be the image's colour at 13
  // (2.5).
  constexpr float edge = 1.6F;
  // The index pairs pixels with depths, so the image shown must have the field's size.
  for (std::size_t i = 0; i < shown.pixels.size(); ++i) {
    const std::uint32_t got = shown.pixels[i];
    const float depth = shape.depths[i];
    // Outside the band no tolerance applies: the ground must come through unchanged.
    if (depth < -edge && got == ground) continue;
    if (depth >= -edge && isBetween(got, rgb, depth > edge ? rgb : ground, tolerance)) continue;
    return testing::AssertionFailure() << std::hex << got << std::dec << " at " << i % shown.width
                                       << ", " << i / shown.width << ", " << depth << " within";
  }
  return testing::AssertionSuccess();
}

// ---- Worlds and windows ------------------------------------------------------------------------

struct Circumstances {
  // Ends the test's name, see nameOfWorld; empty for the usual circumstances.
  const char* name;
  std::uint32_t accuracy = normalQuality;
  // PlayingUnder sets up the matte, but scarce memory is left to the InAWorld fixture.
  bool hasMatte = false, inBands = false;
};

/// A sequence under circumstances that make no difference to what its images show.
class PlayingUnder : public Playing {
 public:
  PlayingUnder(const Circumstances& circumstances, ImageDescription** description)
      : Playing(description) {
    SequenceSetAccuracy(sequence, circumstances.accuracy);
    // In this 8-bit matte 0xFF is dark, and a wholly dark matte lets the whole image through, so
    // the expected picture stays the same. In a 32-bit matte dark is 0x00 instead.
    std::ranges::fill(dark_.bytes(), 0xFF);
    if (circumstances.hasMatte) SequenceSetMask(sequence, dark_.handle(), nullptr);
  }

 private:
  // A member, so that the matte outlives the constructor and is still there when frames are shown.
  const ImageWorld dark_{8, width, height};
};

/// `look` answers what the field shows, in the current port.
template <typename Look>
void tryOpaqueImages(std::uint32_t rgb, std::uint32_t ground, int tolerance, Look look,
                     const Circumstances& circumstances = {}) {
  // The key is a green that none of the tested images contain, so the transparent mode leaves
  // nothing out. White is the operand for the other modes; in blendMode it has to give the image
  // its full weight.
  const RGBTriple white{0xFFFF, 0xFFFF, 0xFFFF}, key{0x1000, 0xFFFF, 0x1000};
  for (const Sample& sample : samples(rgb)) {
    // One sequence plays every shape and mode in turn, so a setting left over from the frame
    // before would show up too.
    const PlayingUnder playing(circumstances, sample.description);
    for (const Shape& shape : shapes()) {
      // The unary plus makes each constant an int, as a braced list needs a single element type.
      for (const int mode : {+sourceCopy, +ditherCopy, +straightAlphaMode, +whiteAlphaMode,
                             +blackAlphaMode, +weightedAlphaMode, +blendMode, +transparentMode}) {
        SCOPED_TRACE(sample.name() + " " + shape.name + ", mode " + std::to_string(mode));
        paint(field, ground);
        // Read back rather than taken from the argument, since a world of few colours may show the
        // ground as its nearest one.
        const std::uint32_t before = look().at(0, 0);
        SequenceSetTransferMode(playing.sequence, static_cast<std::int16_t>(mode),
                                mode == transparentMode ? &key : &white);
        SequenceSetMatrix(playing.sequence, &shape.matrix);
        EXPECT_EQ(playing.show(sample.data), noError);
        EXPECT_TRUE(showsOnly(look(), shape, rgb, before, tolerance));
      }
    }
  }
}

template <typename Look>
void tryTransparentImages(Look look, const Circumstances& circumstances = {}) {
  const RGBTriple white{0xFFFF, 0xFFFF, 0xFFFF};
  for (const int mode : {+straightAlphaMode, +whiteAlphaMode, +blackAlphaMode, +weightedAlphaMode,
                         +transparentMode}) {
    // A transparent pixel must add nothing in its mode: white where colours are premultiplied with
    // white or where white is the key, black otherwise.
    const bool isWhite = mode == whiteAlphaMode || mode == transparentMode;
    for (const Sample& sample : samples(isWhite ? 0xFFFFFF : 0, 0)) {
      if (!(mode == transparentMode ? sample.isExact : sample.hasAlpha)) continue;
      const PlayingUnder playing(circumstances, sample.description);
      SequenceSetTransferMode(playing.sequence, static_cast<std::int16_t>(mode), &white);
      for (const Shape& shape : shapes()) {
        SCOPED_TRACE(sample.name() + " " + shape.name + ", mode " + std::to_string(mode));
        paint(field, 0xFFFFFF);
        // Columns one pixel wide, red on the even ones and white between, so that even a slight
        // blend or shift changes a pixel.
        for (int h = 0; h < field.right; h += 2) paint(rectAt(h, 0, 1, field.bottom), 0xFF0000);
        const TestImage before = look();
        SequenceSetMatrix(playing.sequence, &shape.matrix);
        EXPECT_EQ(playing.show(sample.data), noError);
        // Zero, without tolerance: at alpha 0, or on the key colour, not even rounding may touch
        // the ground.
        EXPECT_EQ(largestDifference(look(), before), 0);
      }
    }
  }
}

// Coarser depths round further from the wanted colour. A 16-bit pixel with five bits to a channel
// moves in steps of about 8 out of 255.
constexpr int toleranceAt(int depth) { return depth <= 8 ? 100 : depth == 16 ? 20 : 12; }

class InAWorld : public testing::TestWithParam<std::tuple<FourCharacterCode, Circumstances>> {
 protected:
  InAWorld() {
    // The world is a member, built before this body runs, so it is allocated before memory gets
    // scarce. Being declared last, scarce is also the first member to go.
    if (circumstances.inBands) scarce.emplace(8'000);
  }

  // Members are initialised in the order they are declared: the world needs the format, and the
  // depth needs the world. The depth is asked of the world because a format may be a code rather
  // than a number of bits.
  const FourCharacterCode format = std::get<0>(GetParam());
  const Circumstances& circumstances = std::get<1>(GetParam());
  const plain::World world{format, field};
  const int depth = world.pixels().depth;
  const std::function<TestImage()> look = [this] { return imageOf(world); };
  std::optional<ScarceMemory> scarce;
};

TEST_P(InAWorld, AnOpaqueImageLeavesTwoColors) {
  // Worlds of greys or of fewer than 8 bits get black and white instead of red on blue, with the
  // ground the inverse of the image.
  const bool colored = depth >= 8 && format != pixelFormat::grey8;
  // In the transparent mode, white on black would show nothing on one bit.
  const std::uint32_t rgb = colored ? 0xFF0000 : depth == 1 ? 0 : 0xFFFFFF;
  tryOpaqueImages(rgb, colored ? 0x0000FF : 0xFFFFFF - rgb, toleranceAt(depth), look,
                  circumstances);
}

TEST_P(InAWorld, ATransparentImageLeavesAllColors) { tryTransparentImages(look, circumstances); }

// Checks the error codes alone; no pixels are compared.
TEST_P(InAWorld, AClippedFrameFollowsATurnedOne) {
  const plain::Clip clip{[] {
    plain::PixelSet set(field);
    set.toggle(rectAt(14, 9, 10, 20));
    return set;
  }()};
  for (const Sample& sample : samples(0)) {
    const Playing playing(sample.description);
    paint(field, 0xFFFFFF);
    for (const char* const name : {"turned", "at its own size"}) {
      const Shape& shape = *std::ranges::find(shapes(), std::string(name), &Shape::name);
      SequenceSetMatrix(playing.sequence, &shape.matrix);
      EXPECT_EQ(playing.show(sample.data), noError) << sample.name() << " " << name;
      // Set after the first frame, so the turned one is drawn without this clip and the upright
      // one with it, in the same sequence.
      SequenceSetClip(playing.sequence, clip.region);
    }
  }
}

// The test framework wants unique names of letters, digits and underscores: format 8 played finely
// becomes "Of8Finely".
std::string nameOfWorld(const testing::TestParamInfo<InAWorld::ParamType>& info) {
  const auto& [format, circumstances] = info.param;
  return "Of" + nameOf(format) + circumstances.name;
}

constexpr Circumstances asUsual{""}, finely{"Finely", losslessQuality},
    roughlyUnderAMatte{"RoughlyUnderAMatte", lowQuality, true},
    underAMatteInBands{"UnderAMatteInBands", normalQuality, true, true};
INSTANTIATE_TEST_SUITE_P(Indexed, InAWorld,
                         testing::Combine(testing::Values(1, 2, 4, 8, pixelFormat::grey2,
                                                          pixelFormat::grey4, pixelFormat::grey8),
                                          testing::Values(asUsual, finely, roughlyUnderAMatte)),
                         nameOfWorld);
INSTANTIATE_TEST_SUITE_P(
    Direct, InAWorld,
    testing::Combine(testing::Values(16, pixelFormat::little565, 24, pixelFormat::bgr24, 32,
                                     pixelFormat::bgra),
                     testing::Values(asUsual, finely, roughlyUnderAMatte, underAMatteInBands)),
    nameOfWorld);

TEST(AlphaImages, MayBeEnlargedBeyondTheLargestBuffer) {
  const plain::World world(32, field);
  const Sample sample(pixelFormat::bgra, 32, 0xFF0000, 255);
  const Playing playing(sample.description);
  SequenceSetTransferMode(playing.sequence, straightAlphaMode, nullptr);
  for (const double scale : {190, 250}) {  // too many pixels for one buffer, and too wide for any
    // Puts the image's middle, 10.5, 7, on the field's middle, 32, 26. Upright at 190 the origin
    // is -1963, -1304 and the image measures 3990 by 2660, so it covers the field and every pixel
    // must be red.
    const auto aboutTheMiddle = [=](const char* name, double a, double b, double c, double d) {
      return Shape(name, a * scale, b * scale, c * scale, d * scale,
                   32 - (a * width + c * height) * scale / 2,
                   26 - (b * width + d * height) * scale / 2);
    };
    for (const Shape& shape :
         {aboutTheMiddle("upright", 1, 0, 0, 1), aboutTheMiddle("mirrored", -1, 0, 0, 1),
          aboutTheMiddle("turned by a quarter", 0, 1, -1, 0)}) {
      paint(field, 0x0000FF);
      SequenceSetMatrix(playing.sequence, &shape.matrix);
      EXPECT_EQ(playing.show(sample.data), noError);
      EXPECT_EQ(imageOf(world), TestImage(field.right, field.bottom, 0xFF0000))
          << shape.name << " " << scale;
    }
  }
}

TEST(AlphaImages, AreScaledLikeThoseWithout) {
  const plain::World world(32, field);
  TestImage image = noiseImage(width, height);
  // Makes every pixel opaque, so that straight alpha and a plain copy must agree bit for bit.
  for (std::uint32_t& pixel : image.pixels) pixel |= 0xFF000000;
  Playing playing(TestDescription(pixelFormat::bgra, width, height, 32));
  for (const Rectangle& part : {rectAt(0, 0, width, height), rectAt(7, 5, 9, 7)}) {
    // Square targets scale the two directions differently. The whole image at 14 keeps its rows
    // and squeezes its columns from 21, while 31 enlarges both.
    for (const int size : {5, 11, 14, 31}) {
      const auto shown = [&](std::int16_t mode) {
        paint(field, 0);
        playing.place(part, rectAt(3, 4, size, size));
        SequenceSetTransferMode(playing.sequence, mode, nullptr);
        EXPECT_EQ(playing.show(image), noError);
        return imageOf(world);
      };
      EXPECT_EQ(shown(straightAlphaMode), shown(sourceCopy)) << part.left << ", " << size;
    }
  }
}

TEST(AlphaImages, ShowWhereAMatteIsDarkAtAnySize) {
  const ImageWorld matte(32, width, height);
  const Sample sample(pixelFormat::bgra, 32, 0xFF0000, 255);
  for (const FourCharacterCode format : {16, 32}) {
    const plain::World world(format, field);
    const Playing playing(sample.description);
    SequenceSetTransferMode(playing.sequence, straightAlphaMode, nullptr);
    for (const Shape& shape : shapes()) {
      for (const std::uint32_t shade : {0x000000, 0xFFFFFF}) {
        // The cast keeps the lowest byte, so the matte is filled with 0x00 or 0xFF throughout.
        std::ranges::fill(matte.bytes(), static_cast<std::uint8_t>(shade));
        SequenceSetMask(playing.sequence, matte.handle(), nullptr);
        SequenceSetMatrix(playing.sequence, &shape.matrix);
        paint(field, 0x0000FF);
        EXPECT_EQ(RunDecompressionFrame(playing.sequence, sample.data.data(),
                                        sample.description->dataSize, 0, nullptr, nullptr),
                  noError);
        // Under the white matte the expected colour is the ground itself, so the whole field must
        // stay blue. The 16-bit world is held to the closer tolerance of 32 bits.
        EXPECT_TRUE(showsOnly(imageOf(world), shape, shade == 0 ? 0xFF0000 : 0x0000FF, 0x0000FF,
                              toleranceAt(32)))
            << shape.name << " into " << format << ", through " << shade;
      }
    }
  }
}

TEST(AlphaImages, ThatTurnLeaveNoTraceOfTheFrameBefore) {
  constexpr double c = std::numbers::sqrt3 / 2, s = 0.5;
  const plain::World world(32, field);
  const Sample sample(pixelFormat::bgra, 32, 0xFF0000, 255);
  const Playing playing(sample.description);
  SequenceSetTransferMode(playing.sequence, straightAlphaMode, nullptr);
  // Both shapes fill a box of about 25.2 by 22.6 pixels but leave different corners of it empty.
  // The field is repainted in between, so any trace of the first frame could only come from the
  // sequence.
  for (const Shape& shape :
       {Shape("turned", c, s, -s, c, 20, 9), Shape("upside down", c, -s, -s, -c, 20, 43)}) {
    paint(field, 0x0000FF);
    SequenceSetMatrix(playing.sequence, &shape.matrix);
    EXPECT_EQ(playing.show(sample.data), noError);
    EXPECT_TRUE(showsOnly(imageOf(world), shape, 0xFF0000, 0x0000FF, toleranceAt(32)))
        << shape.name;
  }
}

TEST(AlphaImages, ChangeNoBitUnderTransparentPixelsAtAWorldsEdge) {
  const plain::World world(pixelFormat::little565, field);
  const PixelMap& map = **mapOf(world);
  const std::span bytes(map.base, static_cast<std::size_t>(map.bytesPerRow() * field.bottom));
  // Two such bytes make the pixel 0x2727, whose green is 111001 in binary. Passing through five
  // bits of green would lose the final 1. Both bytes are alike, so byte order plays no part.
  std::ranges::fill(bytes, 0x27);  // with the sixth bit of green
  const Sample sample(pixelFormat::bgra, 32, 0, 0);
  const Playing playing(sample.description);
  SequenceSetTransferMode(playing.sequence, straightAlphaMode, nullptr);
  // Five of the 21 columns fall off the left side.
  const Shape beyondTheEdge("beyond the left edge", 1, 0, 0, 1, -5, 7);
  SequenceSetMatrix(playing.sequence, &beyondTheEdge.matrix);
  EXPECT_EQ(playing.show(sample.data), noError);
  // Counts every byte of the rows, padding included, so a stray write there is caught as well.
  EXPECT_EQ(std::ranges::count(bytes, 0x27), std::ssize(bytes));
}

TEST(AlphaImages, KeepTheirColorsWhenWiderThanAnyBuffer) {
  constexpr int wide = 5000;
  const std::uint32_t ground = 0x60C0FF;
  const TestDescription description(pixelFormat::bgra, wide, 2, 32);
  std::vector<std::uint8_t> data;
  // The width is even, so the parity of i is that of the column in both rows. The bytes are blue,
  // green, red, alpha, which makes the colour 0x123456.
  for (int i = 0; i < 2 * wide; ++i)  // every second column is transparent
    data.insert(data.end(), {0x56, 0x34, 0x12, static_cast<std::uint8_t>(i % 2 ? 0 : 255)});
  description->dataSize = static_cast<std::int32_t>(data.size());
  for (const FourCharacterCode format : {24u, 32u}) {
    const plain::World world(format, field);
    const Playing playing(description);
    SequenceSetTransferMode(playing.sequence, straightAlphaMode, nullptr);
    for (const int scale : {1, 4}) {
      paint(field, ground);
      // Column 3000 of the image falls on the field's left edge. It is even and thus opaque, so
      // the stripes begin with the image's colour.
      playing.place(rectAt(0, 0, wide, 2), rectAt(-3000 * scale, 0, wide * scale, 2 * scale));
      EXPECT_EQ(playing.show(data), noError);
      // At scale 4, columns 0 to 3 show the image, 4 to 7 the ground, and so on down to row 7;
      // below that all is ground. The match is exact, so neighbouring columns must not blend.
      const auto striped = [=](int x, int y) {
        return y >= 2 * scale || x / scale % 2 ? ground : 0x123456;
      };
      EXPECT_EQ(imageOf(world), paintedImage(field.right, field.bottom, striped))
          << scale << " into " << format;
    }
  }
}

TEST(TurnedImages, MayHaveMoreRowsThanARegion) {
  const Rectangle large = rectAt(0, 0, 5700, 5700);
  const plain::World world(4, large);  // of a depth that takes a buffer
  paint(large, 0xFFFFFF);
  const Sample sample(rawCodecType, 24, 0, 255);
  const Playing playing(sample.description);
  // Whole-number division gives 133 and 200, so the image is 2793 by 2800 before its turn. The
  // result is a diamond around 2850, 2810 with corners near 2850, 10 and 5643, 2803.
  const FixedPoint across = 2800 / width * fixedOne, down = 2800 / height * fixedOne;
  const TransformMatrix matrix{
      {{across, across, 0}, {-down, down, 0}, {2850 * fixedOne, 10 * fixedOne, fractionOne}}};
  SequenceSetMatrix(playing.sequence, &matrix);
  EXPECT_EQ(playing.show(sample.data), noError);
  const std::uint32_t white = world.pixels().get(0, 0);
  for (int v = 0; v < large.bottom; v += 7) {
    for (int h = 0; h < large.right; h += 7) {
      // Positive inside the diamond: 2800 at its middle, -2860 at 0, 0, which is why that pixel
      // can stand for white. The shortened width moves one edge by 14 in this measure, so a band
      // of 20 on either side is skipped.
      const int within = 2800 - std::abs(h - 2850) - std::abs(v - 2810);
      if (std::abs(within) < 20) continue;
      ASSERT_EQ(world.pixels().get(h, v) != white, within > 0) << h << ", " << v;
    }
  }
}

enum Way { directDraw, dci, gdi };

class InAWindow : public testing::TestWithParam<std::tuple<Way, int>> {
 protected:
  InAWindow() {
    const auto [way, depth] = GetParam();
    // The screen's mode and the ways of reaching it are set while the library is closed, so that
    // it meets them when it starts. For gdi both kinds of direct access are off.
    LibraryTerminate();
    desktop::setMode({128, 128, depth});
    desktop::setDirectAccess(way == directDraw, way == dci);
    mustWork(LibraryInitialize(startWithoutSound));
    window.emplace(rectAt(20, 30, 90, 90));
    SetCurrentPort(*window);
  }

  // Optional because the window can be made only after the constructor's body has started the
  // library, and members are built before that body.
  std::optional<TestWindow> window;
  // Reads the screen itself, not the port, so it sees what truly arrived there. The client area's
  // corner turns field positions into screen positions, and each call takes a fresh picture.
  const std::function<TestImage()> look = [this] {
    const desktop::Image screen = desktop::picture();
    const platform::RECT client = window->client();
    return paintedImage(field.right, field.bottom,
                        [&](int x, int y) { return screen.at(client.left + x, client.top + y); });
  };
};

TEST_P(InAWindow, AnOpaqueImageLeavesTwoColors) {
  tryOpaqueImages(0xFF0000, 0x0000FF, toleranceAt(std::get<int>(GetParam())), look);
}

TEST_P(InAWindow, ATransparentImageLeavesAllColors) { tryTransparentImages(look); }

INSTANTIATE_TEST_SUITE_P(, InAWindow,
                         testing::Values(std::tuple(directDraw, 16), std::tuple(dci, 32),
                                         std::tuple(gdi, 8), std::tuple(gdi, 32)));

}  // namespace
