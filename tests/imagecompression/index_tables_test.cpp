// Colour index tables: what they hold, and who shares them.

#include <lumenfold/movie_clients.h>

#include <numeric>

#include "images.h"

namespace {

/// For the current device.
struct Table {
  explicit Table(ColorLookupTable** source, std::uint16_t kind = 0) {
    EXPECT_EQ(MakeColorIndexTable(source, nullptr, &handle, kind, &flags), noError);
  }
  // Releases whatever handle holds by now: an update may have replaced it, and on a direct device
  // it is null.
  ~Table() { ReleaseColorIndexTable(handle); }
  Table(const Table&) = delete;

  std::uint32_t operator[](int index) const { return (*handle)->words()[index]; }
  std::uint32_t at(int red, int green, int blue) const {
    // Packs 5 bits of red, 5 of green and 4 of blue into a 14-bit index: (123, 255, 0) gives 15 <<
    // 9 | 31 << 4 | 0 = 8176, and white gives 16383.
    return (*this)[red >> 3 << 9 | green >> 3 << 4 | blue >> 4];
  }

  ColorIndexTable** handle = nullptr;
  std::uint16_t flags = 0;
};

struct Colors {
  explicit Colors(std::int16_t id) : handle(GetColorTableResource(id)) {}
  ~Colors() { DisposeColorTable(handle); }
  operator ColorLookupTable**() const { return handle; }
  ColorLookupTable** const handle;
};

TEST(IndexTables, HoldAGroupOfPixelsForEachIndex) {
  const Colors greys(40), standard(8);  // both begin with white and end with black
  const std::tuple<FourCharacterCode, std::uint32_t, std::uint32_t> cases[] = {
      {1, 0, 0xFFFFFFFF}, {8, 0, 0xFFFFFFFF}, {16, 0x7FFF7FFF, 0}, {32, 0xFFFFFF, 0}};
  for (const auto& [format, white, black] : cases) {
    const plain::World device(format);
    const Table table(greys);
    EXPECT_EQ(std::pair(table[0], table[255]), std::pair(white, black)) << format;
    EXPECT_EQ(table.flags, indexTableTranslates);
  }
  const plain::World same(8);
  EXPECT_EQ(Table(standard).flags, 0);

  const plain::World fourBits(36);
  const Table dithered(greys);
  for (int index = 0; index < 256; ++index) {
    int sum = 0;
    // Each index has two words, which hold sixteen 4-bit pixels. Their mean moves in steps of
    // 1/16, hence the tolerance of 0.07: index 128 wants 7.53, and a sum of 120 gives 7.5.
    for (int shift = 0; shift < 64; shift += 4)
      sum += dithered[2 * index + shift / 32] >> shift % 32 & 15;
    ASSERT_NEAR(sum / 16.0, index * 15 / 255.0, 0.07);
  }
}

TEST(IndexTables, DitherDirectColorsForIndexedDevicesOnly) {
  const plain::World direct(16);
  EXPECT_EQ(Table(direct.colors()).handle, nullptr);
  const plain::World device(8);
  const Table table(nullptr);
  // A 14-bit index makes 0x4000 entries of four bytes, which is 0x10000; 16 bytes come on top.
  EXPECT_EQ(GetHandleLength(asHandle(table.handle)), 0x10010);
  EXPECT_EQ(table.at(0, 0, 0), 0xFFFFFFFF);
  int red = 0;  // between two that the device has
  // Averages the red of the four pixels in one entry, looked up in the device's own colours.
  // Components have 16 bits, so the high byte is taken.
  for (int shift = 0; shift < 32; shift += 8)
    red += (*device.colors())->entries[table.at(123, 255, 0) >> shift & 255].color.red >> 8;
  EXPECT_NEAR(red / 4, 123, 8);
}

TEST(IndexTables, ASourceOfAnyLengthFillsItsOwnEntries) {
  std::mt19937 random;
  for (const FourCharacterCode format : {1, 4, 8}) {
    const plain::World device(format);
    ColorLookupTable **longer = plain::randomColors(random, 10),
                     **shorter = plain::randomColors(random, 1);
    EXPECT_NE(Table(longer).handle, nullptr);
    // An entry past the colours of the short source must read as zero. The temporary Table is
    // released at the end of its statement, before its source is disposed.
    EXPECT_EQ(Table(shorter)[200], 0u);
    DisposeColorTable(longer);
    DisposeColorTable(shorter);
  }
}

TEST(IndexTables, AreSharedUntilTheDevicesColorsChange) {
  const plain::World device(8);
  const Colors source(4);
  Table first(source);
  const Table second(source);
  EXPECT_EQ(first.handle, second.handle);
  // Both names mean one handle, so locks have to be counted: two locks and one unlock leave it
  // locked.
  LockColorIndexTable(first.handle, 1);
  LockColorIndexTable(second.handle, 1);
  LockColorIndexTable(first.handle, 0);
  EXPECT_TRUE(GetHandleFlags(asHandle(second.handle)) & handleLocked);
  UpdateColorIndexTable(source, nullptr, &first.handle, 0, &first.flags);
  EXPECT_EQ(first.flags, indexTableTranslates);
  MarkColorTableChanged(device.colors());
  UpdateColorIndexTable(source, nullptr, &first.handle, 0, &first.flags);
  EXPECT_EQ(first.flags, indexTableTranslates | indexTableIsNew);
  EXPECT_NE(first.handle, second.handle);

  std::vector<std::unique_ptr<Table>> many;
  for (int i = 0; i < 17; ++i) {
    // A source marked as changed cannot share an earlier table, so the seventeen held together use
    // up the slots.
    MarkColorTableChanged(source);
    EXPECT_NE(many.emplace_back(std::make_unique<Table>(source))->handle, nullptr);
  }
  ColorIndexTableSlot* slot = nullptr;
  EXPECT_EQ(FindColorIndexTableSlot(nullptr, &slot), -1);
  many.clear();
  ASSERT_EQ(FindColorIndexTableSlot(nullptr, &slot), noError);
  ReleaseColorIndexTableSlot(slot);
}

TEST(IndexTables, TheDitheringOneHasEvenNoiseAndARampThatHolds) {
  const plain::World device(8);
  MovieErrorSet(invalidMovieError);  // is no reason to go without the noise
  const Table table(nullptr, ditheringIndexTable);
  EXPECT_EQ(Table(nullptr, ditheringIndexTable).handle, table.handle);
  const std::span noise((*table.handle)->ditherOffsets(), 4096);
  EXPECT_EQ(std::ranges::min(noise), -24);
  EXPECT_EQ(std::ranges::max(noise), 23);
  // Whole numbers spread evenly from -24 to 23 average -0.5; 4096 is no multiple of 48, hence the
  // leeway.
  EXPECT_NEAR(std::accumulate(noise.begin(), noise.end(), 0) / 4096.0, -0.5, 0.05);
  // The index is a colour plus its noise, from 0 - 24 up to 255 + 23 = 278, so the ramp must
  // answer below zero too and clamp rather than wrap.
  for (int sum = -24; sum < 280; ++sum)
    ASSERT_EQ((*table.handle)->ditherRamp()[sum], std::clamp(sum, 0, 255));
}

}  // namespace
