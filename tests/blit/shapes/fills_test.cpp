// Patterns in rectangles, in every format and mode, against a plain calculation.

#include <gtest/gtest.h>

#include <algorithm>

#include "blit/shapes/shapes.h"
#include "blit/transfers/transfer_core.h"
#include "support/plain_pixels.h"

using namespace lumenfold;
using namespace lumenfold::plain;

namespace {

// Checks rectangle fills by computing each expected pixel separately and comparing it with what
// the engine drew. A test sets colors, pattern and mode on the current port, fills the world with
// random pixels and hands drawsAs two functions: one gives the new value of a pixel from its place
// and old value, the other draws. The second half builds pixel patterns out of images and predicts
// them from an ordinary copy of the same image. The expected colors are looked up after the world
// is made, because they depend on its format.
constexpr Rectangle bounds{-3, -13, 14, 61};
constexpr BitPattern8 blackPattern{{0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}},
    greyPattern{{0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55}}, whitePattern{};

BitPattern8 randomPattern(std::mt19937& random) {
  if (random() % 6 == 0) return blackPattern;
  if (random() % 6 == 0) return whitePattern;
  if (random() % 6 == 0) return greyPattern;
  BitPattern8 pattern;
  const bool stripes = random() % 4 == 0;
  for (std::uint8_t& row : pattern.rows)
    row = static_cast<std::uint8_t>(stripes ? random() % 2 * 0xFF : random());
  return pattern;
}

// Patterns repeat from coordinate 0, not from the edge of the bitmap, and masking with 7 also
// works for negative coordinates: column -13 gives 3. The leftmost pixel is the top bit, so that
// is bit 4 of the row.
bool isSet(const BitPattern8& pattern, int h, int v) {
  return pattern.rows[v & 7] >> (7 - (h & 7)) & 1;
}

// The % of C++ keeps the sign of the dividend: -13 % 5 is -3. Adding b and reducing again gives 2,
// the place within a cell of five.
constexpr int remainder(int a, int b) { return (a % b + b) % b; }

}  // namespace

TEST(PatternFills, DrawBitsInEveryFormatAndBooleanMode) {
  std::mt19937 random(21);
  constexpr RGBTriple darks[] = {{0, 0, 0}, {0x6000, 0x0800, 0x1000}};
  constexpr RGBTriple lights[] = {{0xFFFF, 0xFFFF, 0xFFFF}, {0xC000, 0xFFFF, 0xE000}};
  for (const FormatCase& format : formats) {
    if (format.format == pixelFormat::big565) continue;  // worlds have no such pixels
    const World world(format.format, bounds);
    for (int round = 0; round < 80; ++round) {
      world.pixels().fill(random);
      const RGBTriple fore = darks[random() % 2], back = lights[random() % 2];
      SetForegroundRGB(&fore);
      SetBackgroundRGB(&back);
      const std::uint32_t ink = ColorToPixelValue(&fore), paper = ColorToPixelValue(&back);
      const BitPattern8 pattern = randomPattern(random);
      const int mode = round % 8;
      SetPenPattern(&pattern);
      SetPenMode(static_cast<std::int16_t>(mode));
      // In every fifth round the clip and the rectangle are the whole bounds, so nothing is cut.
      // The other rounds use random clips, and rectangles that may reach beyond the pixels.
      const bool everything = round % 5 == 0;
      PixelSet visible = randomSet(random, bounds, everything ? 0 : round % 3 * 2 + 1);
      if (everything) visible.toggle(bounds);
      const Clip clip{visible};
      SetPortClipRegion(clip.region);
      const Rectangle rect = everything ? bounds : randomRectangle(random, {-9, -20, 20, 80});
      ASSERT_TRUE(drawsAs(
          world,
          [&](int h, int v, std::uint32_t old) {
            if (!contains(rect, h, v) || !clip.set.has(h, v)) return old;
            // Modes from notSourceCopy on use the inverted pattern, so a clear bit counts as set
            // there. Copying is the only operation that also paints the unset pixels, with the
            // background color. The others leave them alone and paint set pixels with the
            // foreground, their own inverse or the background.
            const bool set = isSet(pattern, h, v) != (mode >= notSourceCopy);
            if (mode % 4 == sourceCopy) return set ? ink : paper;
            if (!set) return old;
            return mode % 4 == sourceOr ? ink : mode % 4 == sourceXor ? ~old : paper;
          },
          [&] { PaintRectangle(&rect); }))
          << "format " << format.format << " mode " << mode << " round " << round;
    }
  }
}

TEST(PatternFills, ComputeWithThePatternsColors) {
  std::mt19937 random(22);
  constexpr RGBTriple fore{0xFFFF, 0, 0}, back{0xFFFF, 0xFFFF, 0xFFFF}, highlight{0, 0xFFFF, 0};
  for (const FormatCase& format : {FormatCase{4, 4}, {8, 8}, {16, 16}, {32, 32}}) {
    const World world(format.format, bounds);
    SetForegroundRGB(&fore);
    SetBackgroundRGB(&back);
    SetHighlightColor(&highlight);
    const std::uint32_t ink = ColorToPixelValue(&fore), paper = ColorToPixelValue(&back),
                        marked = ColorToPixelValue(&highlight);
    for (int round = 0; round < 30; ++round) {
      world.pixels().fill(random);
      // Highlighting swaps only pixels that are exactly the background or the highlight color.
      // Random 32 bit pixels would hardly ever be either, so one row gets both.
      for (int h = 0; h < 40; ++h) world.pixels().set(h, 3, h % 3 ? paper : marked);
      const BitPattern8 pattern = randomPattern(random);
      const int mode = round % 2 ? transparentMode : highlightMode;
      SetPenPattern(&pattern);
      SetPenMode(static_cast<std::int16_t>(mode));
      ASSERT_TRUE(drawsAs(
          world,
          [&](int h, int v, std::uint32_t old) {
            if (!isSet(pattern, h, v)) return old;
            if (mode == transparentMode) return ink;
            return old == paper ? marked : old == marked ? paper : old;
          },
          [&] { PaintRectangle(&bounds); }))
          << "format " << format.format << " mode " << mode;
    }
  }
}

TEST(PatternFills, TakeThePatternOfTheVerb) {
  const World world(8, bounds);
  SetBackPattern(&greyPattern);
  PaintRectangle(&bounds);
  EXPECT_EQ(world.pixels().get(0, 0), 0xFFu);
  // Erasing takes the background pattern, whose first row 0xAA sets column 0 and clears column 1.
  // The paint before it used the port's own black pen, and inverting afterwards ignores both
  // patterns and flips the two pixels.
  EraseRectangle(&bounds);
  EXPECT_EQ(world.pixels().get(0, 0), 0xFFu);
  EXPECT_EQ(world.pixels().get(1, 0), 0u);
  InvertRectangle(&bounds);
  EXPECT_EQ(world.pixels().get(0, 0), 0u);
  EXPECT_EQ(world.pixels().get(1, 0), 0xFFu);
  SetPenMode(20);  // no such mode: nothing is drawn
  PaintRectangle(&bounds);
  EXPECT_EQ(world.pixels().get(0, 0), 0u);
}

TEST(PatternFills, InvertTwiceWithoutATrace) {
  std::mt19937 random(25);
  constexpr Rectangle inner{-1, -10, 12, 43};
  for (const FormatCase& format : formats) {
    if (format.format == pixelFormat::big565) continue;
    const World world(format.format, bounds);
    const Pixels& pixels = world.pixels();
    const std::span memory(pixels.base, static_cast<std::size_t>(pixels.rowBytes * 17));
    // Random bytes also reach bits that show no color, such as the top byte of a 32 bit pixel. Two
    // inversions must bring those back too. Checking for a change in between rules out an invert
    // that does nothing.
    std::ranges::generate(memory, [&] { return static_cast<std::uint8_t>(random()); });
    const std::vector<std::uint8_t> before(memory.begin(), memory.end());
    const auto restores = [&](auto invert) {
      invert(&inner);
      const bool changed = !std::ranges::equal(memory, before);
      invert(&inner);
      return changed && std::ranges::equal(memory, before);
    };
    EXPECT_TRUE(restores(InvertRectangle) && restores(InvertOvalShape)) << format.format;
  }
}

TEST(PatternFills, GiveLoopsThePatternAsPixels) {
  struct Case {
    FormatCase format;
    int mode;
    BitPattern8 pattern;
    int preparedMode, wordsPerRow;
    std::vector<std::uint32_t> firstWords;
  };
  // Row 0 of the grey pattern is 0xAA, so its 8 bit pixels are FF, 00, FF, 00 and one word serves
  // the row; 0xF0 needs two. An inverting copy is prepared as a plain one with the pattern
  // inverted. For xor the words hold the bits to flip, 0x7FFF for a set 16 bit pixel. The
  // patternOr case holds colors instead, 0 for black and 0xFFFFFF for white, in eight words per
  // row.
  const Case cases[] = {
      {{8, 8}, patternCopy, greyPattern, patternCopy, 1, {0xFF00FF00, 0x00FF00FF}},
      {{8, 8}, notPatternCopy, greyPattern, patternCopy, 1, {0x00FF00FF, 0xFF00FF00}},
      {{8, 8}, patternCopy, whitePattern, patternCopy, 1, {0}},
      {{8, 8}, patternCopy, {{0xF0}}, patternCopy, 2, {0xFFFFFFFF, 0, 0, 0}},
      {{16, 16}, patternXor, greyPattern, patternXor, 1, {0x7FFF0000, 0x00007FFF}},
      {{32, 32}, patternXor, blackPattern, patternXor, 1, {0xFFFFFF}},
      {{32, 32}, patternOr, greyPattern, patternOr, 8, {0, 0xFFFFFF}},
  };
  for (const Case& each : cases) {
    const World world(each.format.format, {0, 0, 8, 8});
    SetPenPattern(&each.pattern);
    SetPenMode(static_cast<std::int16_t>(each.mode));
    const DrawingColorsScope scope(*world.port());
    EngineContext context;
    ASSERT_TRUE(prepareShapeContext(context, paintShape, {0, 0, 8, 8}));
    ASSERT_EQ(prepareFillPattern(context), noError);
    EXPECT_EQ(context.mode, each.preparedMode);
    EXPECT_EQ(context.pattern.wordsPerRow, each.wordsPerRow);
    ASSERT_GE(context.pattern.words.size(), each.firstWords.size());
    EXPECT_TRUE(std::ranges::equal(each.firstWords,
                                   std::span(context.pattern.words).first(each.firstWords.size())));
  }
}

// ---- Pixel patterns ----------------------------------------------------------------------------

namespace {

/// A pattern with the pixels of an image.
PixelPattern** newPatternOf(const Image& image) {
  PixelPattern** pattern = NewPixelPattern();
  PixelMap& map = *(*(*pattern)->map);
  const PixelMap& from = image.map();
  if (from.colorTable) {
    // The map gets the image's own table, not a copy, so the one it was created with has to go
    // first. The table then belongs with the pattern, and the tests don't dispose of it
    // themselves.
    DisposeColorTable(map.colorTable);
    map.colorTable = from.colorTable;
  }
  map.rowBytes = from.rowBytes;
  map.bounds = from.bounds;
  map.pixelType = from.pixelType;
  map.pixelSize = from.pixelSize;
  map.format = from.format;
  const std::vector<std::uint8_t>& memory = const_cast<Image&>(image).memory();
  ResizeHandle((*pattern)->data, static_cast<std::int32_t>(memory.size()));
  // The data handle is dereferenced only after the resize, because resizing may move the block.
  std::memcpy(*(*pattern)->data, memory.data(), memory.size());
  return pattern;
}

}  // namespace

TEST(PixelPatterns, RepeatAsTheirCopiesLook) {
  std::mt19937 random(23);
  struct Case {
    int width, height, depth;
  };
  for (const Case& each :
       {Case{8, 8, 8}, {16, 4, 4}, {1, 1, 8}, {64, 2, 2}, {3, 5, 8}, {8, 8, 1}, {8, 8, 32}}) {
    const Rectangle cell{0, 0, static_cast<std::int16_t>(each.height),
                         static_cast<std::int16_t>(each.width)};
    const Image image(cell, static_cast<FourCharacterCode>(each.depth), each.depth,
                      each.depth <= 8 ? randomColors(random, each.depth) : nullptr);
    image.pixels().fill(random);
    PixelPattern** const pattern = newPatternOf(image);
    for (const FormatCase& format : formats) {
      if (format.format == pixelFormat::big565) continue;
      const World copy(format.format, cell);
      TransferBits(image.bitmap(), &copy.port()->bitmap, &cell, &cell, sourceCopy, nullptr);
      const World world(format.format, bounds);
      const bool indexed = format.depth <= 8;
      for (const int mode : {patternCopy, patternXor}) {
        SetPenPixelPattern(pattern);
        SetPenMode(static_cast<std::int16_t>(mode));
        world.pixels().fill(random);
        ASSERT_TRUE(drawsAs(
            world,
            [&](int h, int v, std::uint32_t old) {
              const std::uint32_t own =
                  copy.pixels().get(remainder(h, each.width), remainder(v, each.height));
              // Xor flips fully where the pattern is black. In an indexed format black is the
              // index with all bits set and can be used as it is; in a direct format black is 0,
              // so the inverse of the pattern's pixel does the flipping.
              return mode == patternCopy ? own : indexed ? own ^ old : ~own ^ old;
            },
            [&] { PaintRectangle(&bounds); }))
            << each.width << " x " << each.height << " of " << each.depth << " bits on "
            << format.format << " mode " << mode;
      }
    }
    DisposePixelPattern(pattern);
  }
}

TEST(PixelPatterns, MixOneColorOfTwoByTwo) {
  constexpr RGBTriple wanted{0x9000, 0x5500, 0x2100};
  PixelPattern** const pattern = NewPixelPattern();
  MakeRGBPattern(pattern, &wanted);
  // 8 bits come twice, the second time after the same pattern has served other depths, so pixels
  // prepared for one of those would show up here.
  for (const FormatCase& format : {FormatCase{32, 32}, {8, 8}, {16, 16}, {4, 4}, {8, 8}}) {
    const World world(format.format, bounds);
    SetPenPixelPattern(pattern);
    PaintRectangle(&bounds);
    const Pixels& pixels = world.pixels();
    int sum = 0;
    for (int v = 0; v < 2; ++v) {
      for (int h = 0; h < 2; ++h) {
        RGBTriple shown;
        PixelIndexToColor(pixels.get(h, v), &shown);
        sum += shown.red;
        EXPECT_EQ(pixels.get(h, v), pixels.get(h + 2, v + 4));
      }
    }
    EXPECT_NEAR(sum / 4, wanted.red, format.depth == 4 ? 0x2000 : 0x1000) << format.format;
  }
  DisposePixelPattern(pattern);
}

TEST(PixelPatterns, AreDitheredWhenTheyAskForIt) {
  const Image image({0, 0, 8, 8}, 32, 32, nullptr);
  for (int i = 0; i < 64; ++i) image.pixels().set(i % 8, i / 8, 0x808080);
  PixelPattern** const pattern = newPatternOf(image);
  (*pattern)->type = 3;
  const World world(1, bounds);
  SetPenPixelPattern(pattern);
  PaintRectangle(&bounds);
  int set = 0;
  for (int i = 0; i < 64; ++i) {
    set += static_cast<int>(world.pixels().get(i % 8, i / 8));
    EXPECT_EQ(world.pixels().get(i % 8, i / 8), world.pixels().get(i % 8 + 16, i / 8));
  }
  // A grey of 0x80 is about half white, so 24 to 40 of the 64 pixels should be set. Without
  // dithering the result would be 0 or 64.
  EXPECT_NEAR(set, 32, 8);
  DisposePixelPattern(pattern);
}

TEST(PixelPatterns, DrawNothingWhenTheirDataIsShort) {
  std::mt19937 random(24);
  const Image image({0, 0, 8, 8}, 8, 8, randomColors(random, 8));
  PixelPattern** const pattern = newPatternOf(image);
  PixelMap& map = *(*(*pattern)->map);
  const PixelMap whole = map;
  const auto drawsNothing = [&] {
    const World world(16, bounds);
    SetPenPixelPattern(pattern);
    world.pixels().fill(random);
    return drawsAs(
        world, [](int, int, std::uint32_t old) { return old; }, [&] { PaintRectangle(&bounds); });
  };
  // An empty cell comes first. Nine columns or nine rows then ask for more than the data of eight
  // by eight pixels holds. Restoring the whole map in between keeps the faults apart, so that each
  // has to be noticed by itself.
  map.bounds.right = 0;
  EXPECT_TRUE(drawsNothing());
  map.bounds.right = 9;
  EXPECT_TRUE(drawsNothing());
  map = whole;
  map.bounds.bottom = 9;
  EXPECT_TRUE(drawsNothing());
  map = whole;
  map.pixelSize = 0;
  EXPECT_TRUE(drawsNothing());
  map.pixelSize = 24;  // and no format of such pixels
  EXPECT_TRUE(drawsNothing());
  map = whole;
  (*pattern)->type = 7;
  EXPECT_TRUE(drawsNothing());
  (*pattern)->type = 1;
  // The undamaged pattern must draw, which shows that the fills above stayed away because of the
  // damage and not for some other reason.
  EXPECT_FALSE(drawsNothing());
  DisposePixelPattern(pattern);
}
