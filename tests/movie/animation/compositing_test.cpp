/*
 * Drives a compositing world through its public calls and reads single pixels back to see what was
 * drawn where. The fixture registers a test codec as tile copier; its hook, copyTiles, copies the
 * tiles marked in the mask it receives, so a test learns which parts an update sent to the screen.
 * Each test creates its world, adds 8 by 8 squares of one colour, updates and looks. Painting the
 * screen with a marker colour beforehand shows what an update left alone.
 */
#include <gtest/gtest.h>
#include <lumenfold/compositing.h>

#include "movie/display/regions.h"
#include "support/coded_films.h"
#include "support/test_codec.h"

namespace lumenfold {
namespace {

constexpr std::uint32_t blue = 0x0000FF, red = 0xFF0000, green = 0x00FF00, untouched = 0x123456;
constexpr RGBTriple blueTriple{0, 0, 0xFFFF};

std::uint8_t* pixelOf(const PixelMap& map, int h, int v) {
  return map.base + v * map.bytesPerRow() + 4 * h;
}
// Skips pixel[0] and joins the other three bytes as 0xRRGGBB, the form of the colour constants
// above.
std::uint32_t colorAt(const ImageWorld& world, int h, int v) {
  const std::uint8_t* pixel = pixelOf(world.map(), h, v);
  return pixel[1] << 16 | pixel[2] << 8 | pixel[3];
}
// Writes the high byte first, so red, 0xFF0000, becomes 00 FF 00 00 in every pixel. The span has
// to begin at a pixel, because the byte is chosen by at % 4.
void fill(std::span<std::uint8_t> bytes, std::uint32_t color) {
  for (std::size_t at = 0; at < bytes.size(); ++at) bytes[at] = color >> (24 - at % 4 * 8);
}

/// Taller than 32 small tiles, though it is narrow.
class Compositing : public testing::Test {
 protected:
  Compositing() {
    copier.draws = false;
    copier.duringBand = [this](CodecDecompressParams& band) { copyTiles(band); };
    fill(redImage, red);
    fill(greenImage, green);
  }
  // The body runs before the members are destroyed, so the world goes while its copier and both
  // ports still exist.
  ~Compositing() override { CompositingWorldDispose(world); }

  void copyTiles(const CodecDecompressParams& band) {
    ASSERT_EQ(band.sources->sourceType, tileMaskSource);
    // Kept in the fixture so that a test can check the tile size and row count after an update.
    tiles = **reinterpret_cast<TileMaskDescription**>(band.sources->sourceDescription);
    const auto* rows = reinterpret_cast<const std::uint32_t*>(band.sources->sourceData);
    const PixelMap& to = band.destinationPixMap;
    for (int v = 0; v < 600; ++v)
      for (int h = 0; h < 96; ++h) {
        // Each row of tiles has one 32-bit word whose top bit is the leftmost tile. With tiles of
        // 32, h = 70 is in column 2, so the third bit from the top decides.
        if (!(rows[v / tiles.tileSize] << h / tiles.tileSize >> 31)) continue;
        // A source of just this size is a background colour and not an image. Blue is the one
        // colour the tests pass, so it is written directly.
        if (band.bufferSize == sizeof(RGBTriple)) {
          fill({pixelOf(to, h, v), 4}, blue);
        } else {
          // The source rows are taken to be as long as those of buffer, so another world used as a
          // source needs the same width and depth.
          std::memcpy(pixelOf(to, h, v), band.data + v * buffer.map().bytesPerRow() + 4 * h, 4);
        }
      }
  }

  static TransformMatrix at(int h, int v) {
    TransformMatrix matrix = identityMatrix;
    OffsetMatrix(&matrix, h * fixedOne, v * fixedOne);
    return matrix;
  }
  CompositingItem* add(const void* image, int h, int v, std::int16_t layer) {
    const TransformMatrix place = at(h, v);
    CompositingItem* item = nullptr;
    EXPECT_EQ(CompositingItemNew(&item, world, square, image, &place, true, layer), 0);
    return item;
  }
  std::uint32_t update(std::uint32_t flags = 0) {
    // No result that the tests expect is 99, so a call that leaves the result unset shows up.
    std::uint32_t result = 99;
    EXPECT_GE(CompositingWorldUpdate(world, flags, &result), 0);
    return result;
  }

  TestCodec copier{100, tileCopierType};
  TileMaskDescription tiles{};
  const ImageWorld screen{32, 96, 600}, buffer{32, 96, 600};
  const TestDescription square{rawCodecType, 8, 8, 32};
  std::array<std::uint8_t, 8 * 8 * 4> redImage, greenImage;
  CompositingWorld* world = nullptr;
};

TEST_F(Compositing, OnlyChangedTilesReachThePortWithLowLayersInFront) {
  ASSERT_EQ(CompositingWorldNew(&world, screen.port, buffer.port, &blueTriple, nullptr), 0);
  CompositingItem* const front = add(redImage.data(), 4, 580, 1);
  add(greenImage.data(), 8, 580, 2);
  EXPECT_EQ(update(askWhetherUpdateIsDue), worldUpdateIsDue);
  EXPECT_EQ(update(), worldWasComposed);
  // 600 rows in tiles of 32 make 18.75, rounded up to 19.
  EXPECT_EQ(std::pair(tiles.tileSize, tiles.rowCount), std::pair(32, 19));
  // Red covers columns 4 to 11 and green 8 to 15. Column 10 is in both, and layer 1 wins over
  // layer 2.
  EXPECT_EQ(colorAt(screen, 10, 582), red);
  EXPECT_EQ(colorAt(screen, 14, 582), green);
  EXPECT_EQ(colorAt(screen, 95, 599), blue);
  EXPECT_EQ(update(), 0u);

  fill(screen.bytes(), untouched);
  const TransformMatrix moved = at(70, 10);
  CompositingItemSetProperty(front, itemProperty::matrix, toWord(&moved));
  CompositingWorldSetFlags(world, 0, compositingFlag::suspended);
  update();
  // Red has left tile column 0, row 18, for column 2, row 0, and just these two tiles are copied.
  // Column 63 is one pixel left of the new tile and row 32 one below it, so both keep the marker.
  EXPECT_EQ(colorAt(screen, 72, 12), red);
  EXPECT_EQ(colorAt(screen, 10, 582), green);
  EXPECT_EQ(colorAt(screen, 5, 582), blue);
  EXPECT_EQ(colorAt(screen, 63, 12), untouched);
  EXPECT_EQ(colorAt(screen, 72, 32), untouched);

  // Setting the matrix it already has is no change, so no update falls due.
  CompositingItemSetProperty(front, itemProperty::matrix, toWord(&moved));
  EXPECT_EQ(update(askWhetherUpdateIsDue), 0u);
  // The last argument chooses which flags change and the one before gives their new values. The
  // item's removal is remembered while updates are suspended and painted once the flag is cleared.
  CompositingWorldSetFlags(world, compositingFlag::suspended, compositingFlag::suspended);
  CompositingItemDispose(front);
  EXPECT_EQ(update(), 0u);
  CompositingWorldSetFlags(world, 0, compositingFlag::suspended);
  update();
  EXPECT_EQ(colorAt(screen, 72, 12), blue);
}

TEST_F(Compositing, BackgroundItemsGoIntoTheBackgroundWorldAtOnce) {
  const ImageWorld background(32, 96, 600), small(32, 96, 60);
  EXPECT_EQ(CompositingWorldNew(&world, screen.port, buffer.port, nullptr, nullptr), -50);
  // A background world must match the others in size; this one is 60 rows high instead of 600.
  EXPECT_EQ(CompositingWorldNew(&world, screen.port, buffer.port, nullptr, small.port), -2066);
  ASSERT_EQ(CompositingWorldNew(&world, screen.port, buffer.port, &blueTriple, background.port), 0);
  CompositingItem* const item = add(redImage.data(), 0, 0, backgroundLayer);
  // Items of this layer are drawn when they are added, before any update, and hiding one below
  // restores the colour at once.
  EXPECT_EQ(colorAt(background, 2, 2), red);
  EXPECT_EQ(colorAt(buffer, 2, 2), 0u);
  update();
  CompositingItemSetProperty(item, itemProperty::data, toWord(greenImage.data()));
  update();
  EXPECT_EQ(colorAt(screen, 2, 2), green);
  CompositingItemSetProperty(item, itemProperty::visible, 0);
  EXPECT_EQ(colorAt(background, 2, 2), blue);
  EXPECT_EQ(CompositingItemSetProperty(item, 8, 0), -2065);
  // The background is local to this test and would be gone before the fixture's destructor ran, so
  // the world is disposed of here and the member set to null.
  CompositingWorldDispose(std::exchange(world, nullptr));
}

TEST_F(Compositing, AClipThatTheCopierCannotFollowStartsOverThroughABuffer) {
  ASSERT_EQ(CompositingWorldNew(&world, screen.port, buffer.port, &blueTriple, nullptr), 0);
  CompositingItem* const item = add(redImage.data(), 0, 0, 1);
  update();
  fill(screen.bytes(), untouched);
  const Region clip = Region::of({0, 0, 600, 96});
  // Rectangles are top, left, bottom, right, so this cuts columns 4 to 7 out of rows 0 to 7. As
  // copyTiles ignores clips, the marker survives at column 6 only if the tiles reach the screen by
  // another way.
  SubtractRegions(clip, Region::of({0, 4, 8, 8}), clip);
  ASSERT_EQ(CompositingWorldSetClip(world, clip), 0);
  for (const auto& [image, color] : {std::pair(&greenImage, green), {&redImage, red}}) {
    CompositingItemSetProperty(item, itemProperty::data, toWord(image->data()));
    EXPECT_EQ(update(), worldWasComposed);
    EXPECT_EQ(colorAt(screen, 2, 2), color);
    EXPECT_EQ(colorAt(screen, 6, 2), untouched);
    EXPECT_EQ(colorAt(screen, 95, 599), blue);
  }
}

TEST_F(Compositing, UnfinishedItemsComeAgainAndGlassNeedsItsSurroundings) {
  TestCodec glass(100, "glas"_4cc);
  bool unfinished = true;
  glass.duringBand = [&](CodecDecompressParams& band) { band.codecReportByte = unfinished; };
  square->codecType = "glas"_4cc;
  ASSERT_EQ(CompositingWorldNew(&world, screen.port, buffer.port, &blueTriple, nullptr), 0);
  add(redImage.data(), 40, 50, 1);
  update();
  fill(screen.bytes(), untouched);
  CompositingWorldSetFlags(world, compositingFlag::accumulatePartial, ~0u);
  // The item lies in tile column 1, row 1, yet the copy reaches column 0 and row 95: the tiles
  // around it are drawn again too. Row 96 begins the next tile and stays as it was.
  EXPECT_EQ(update(), worldWasComposed);
  EXPECT_EQ(colorAt(screen, 0, 95), blue);
  EXPECT_EQ(colorAt(screen, 0, 96), untouched);
  // The item still reports itself unfinished, but with this flag set it isn't drawn again until
  // the flag is cleared. That gives the three bands counted below.
  EXPECT_EQ(update(), 0u);

  unfinished = false;
  CompositingWorldSetFlags(world, 0, ~0u);
  EXPECT_EQ(update(), worldWasComposed);
  EXPECT_EQ(update(), 0u);
  EXPECT_EQ(glass.bands, 3);
  CompositingWorldDispose(std::exchange(world, nullptr));
}

// Without the fixture no test codec is registered as tile copier. The update still succeeds and
// composes into the buffer, but nothing reaches the screen.
TEST(CompositingWithoutCopier, DrawsIntoTheBufferAlone) {
  const ImageWorld screen(32, 8, 8), buffer(32, 8, 8);
  const TestDescription square(rawCodecType, 8, 8, 32);
  std::array<std::uint8_t, 8 * 8 * 4> image;
  fill(image, red);
  fill(screen.bytes(), untouched);
  CompositingWorld* world = nullptr;
  CompositingItem* item = nullptr;
  ASSERT_EQ(CompositingWorldNew(&world, screen.port, buffer.port, &blueTriple, nullptr), 0);
  CompositingItemNew(&item, world, square, image.data(), nullptr, true, 0);
  EXPECT_EQ(CompositingWorldSetFlags(world, compositingFlag::highQuality, ~0u), 0);
  EXPECT_EQ(CompositingWorldSetMatrix(world, nullptr), 0);
  EXPECT_EQ(CompositingWorldSetClip(world, nullptr), 0);
  EXPECT_EQ(CompositingWorldUpdate(world, 0, nullptr), 0);
  EXPECT_EQ(colorAt(buffer, 2, 2), red);
  EXPECT_EQ(colorAt(screen, 2, 2), untouched);
  CompositingWorldDispose(world);
}

TEST_F(Compositing, HitTestsGoFromFrontToBackThroughTheWorldsMatrix) {
  ASSERT_EQ(CompositingWorldNew(&world, screen.port, buffer.port, &blueTriple, nullptr), 0);
  CompositingItem* const back = add(greenImage.data(), 4, 0, 1);
  // Of two items in the same layer, the one added later is in front.
  CompositingItem* const front = add(redImage.data(), 0, 0, 1);
  const TransformMatrix shift = at(20, 0);
  CompositingWorldSetMatrix(world, &shift);
  const auto hit = [this](std::uint32_t flags, std::int16_t h) {
    CompositingItem* found = nullptr;
    EXPECT_EQ(CompositingWorldHitTest(world, flags, {2, h}, &found), 0);
    return found;
  };
  // The world's matrix moves front to columns 20 to 27 and back to 24 to 31. Column 25 hits both,
  // 30 just the back one, and 5 neither, though it was inside front before the shift.
  EXPECT_EQ(hit(hitTestFlag::bounds, 25), front);
  EXPECT_EQ(hit(hitTestFlag::precise, 30), back);
  EXPECT_EQ(hit(hitTestFlag::bounds, 5), nullptr);
  CompositingItemSetProperty(front, itemProperty::visible, 0);
  EXPECT_EQ(hit(hitTestFlag::bounds, 25), back);
  EXPECT_EQ(hit(hitTestFlag::bounds | hitTestFlag::invisibleToo, 25), front);
  std::uint8_t isHit = 0;
  // Flags that name neither bounds nor precise are refused.
  EXPECT_EQ(CompositingItemHitTest(back, 0, {2, 5}, &isHit), -50);
}

}  // namespace
}  // namespace lumenfold
