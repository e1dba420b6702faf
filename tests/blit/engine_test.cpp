// What the engine does around the pixels: refusals, clients' choosers, bits procedures, odd input.

#include <gtest/gtest.h>

#include "blit/family_table.h"
#include "blit/shape_context.h"
#include "blit/transfer_colors.h"
#include "support/plain_pixels.h"

using namespace lumenfold;
using namespace lumenfold::plain;

namespace {

constexpr Rectangle bounds{0, 0, 8, 8};

std::vector<int> calls;

std::uint32_t takeNothing(EngineContext&) {
  calls.push_back(1);
  return 0;
}
std::uint32_t fillRows(EngineContext& context) {
  calls.push_back(2);
  context.loopRoutine = [](EngineContext& c) {
    for (int row = c.topRow; row < c.bottomRow; ++row)
      c.dstPixels.write(row, 0, 0x00ABCDEF, c.leftMask);
    return 0;
  };
  context.finishArgument = 5;
  return 1;
}
std::int32_t finishTwice(std::uint32_t argument) {
  calls.push_back(static_cast<int>(argument));
  return calls.size() > 4;
}
void refuse(EngineContext&) {
  calls.push_back(3);
  declineClientChoice();
}

EngineControlBlock block(Word first, Word second, Word family) {
  return {{first, second, family, 0, 0, 0}};
}
template <typename Routine>
Word address(Routine* routine) {
  return reinterpret_cast<Word>(routine);
}

void copyBlack(const World& world) {
  const Image source(bounds, 32, 32, nullptr);
  TransferBits(source.bitmap(), &world.port()->bitmap, &bounds, &bounds, sourceCopy, nullptr);
}

}  // namespace

TEST(EngineFamilies, LetClientsChooseBeforeTheLibrary) {
  const World world(32, 32, bounds);
  EngineControlBlock first = block(address(fillRows), address(finishTwice), sameDepthCopyFamily);
  EngineControlBlock second = block(address(takeNothing), 0, sameDepthCopyFamily);
  EngineControlBlock third = block(0, address(refuse), sameDepthCopyFamily);
  EXPECT_EQ(engineFamilyControl(EngineControl::installChooser, &first), 0);
  EXPECT_EQ(engineFamilyCapacity(), 14u);
  EXPECT_EQ(engineFamilyControl(EngineControl::installChooser, &second), 0);
  EXPECT_EQ(engineFamilyControl(EngineControl::installRoutine, &third), 0);
  calls.clear();
  copyBlack(world);
  EXPECT_EQ(calls, (std::vector{3, 1, 2, 5, 5}));
  EXPECT_EQ(world.pixels().get(0, 7), 0xABCDEFu);

  EXPECT_EQ(engineFamilyControl(EngineControl::enableClientChoice, &first), -1);
  EXPECT_EQ(engineFamilyControl(EngineControl::enableClientChoice, nullptr), 0);
  EXPECT_EQ(engineFamilyControl(EngineControl::installChooser, &first), -1);
  calls.clear();
  copyBlack(world);
  EXPECT_TRUE(calls.empty());
  EXPECT_EQ(world.pixels().get(0, 7), 0u);
  EXPECT_EQ(engineFamilyControl(EngineControl::enableClientChoice, &first), 0);

  EngineControlBlock standard{};
  EXPECT_EQ(engineFamilyControl(EngineControl::defaultRoutine, &standard), 0);
  standard.words[2] = sameDepthCopyFamily;
  EXPECT_EQ(engineFamilyControl(EngineControl::installRoutine, &standard), 0);
  EXPECT_EQ(engineFamilyEntries(sameDepthCopyFamily), 3u);
  EXPECT_EQ(engineFamilyControl(EngineControl::removeChooser, &first), 0);
  EXPECT_EQ(engineFamilyControl(EngineControl::removeChooser, &second), 0);
  EXPECT_EQ(engineFamilyControl(EngineControl::removeChooser, &second), -1);
  EXPECT_EQ(engineFamilyCapacity(), 7u);
  second.words[2] = engineFamilyCount;
  EXPECT_EQ(engineFamilyControl(EngineControl::installChooser, &second), -1);
}

TEST(EngineFamilies, TellClientsWhatTheScreenLoses) {
  static std::vector<Word> told;
  told.clear();
  const auto watch = [](int left, int top, int right, int bottom, Word value) {
    told.insert(told.end(), {left, top, right, bottom, value});
  };
  const ScreenWatcher watcher = watch;
  EngineControlBlock client{
      {address(watcher), 42, toWord(PointVH{10, 20}), toWord(PointVH{30, 40}), 0, 0}};
  ASSERT_EQ(engineFamilyControl(EngineControl::createClient, &client), 0);
  notifyScreenWatchers({0, 0, 10, 100});
  EXPECT_TRUE(told.empty());
  notifyScreenWatchers({0, 0, 11, 100});
  EXPECT_EQ(told, (std::vector<Word>{0, 0, 100, 11, 42}));
  EXPECT_EQ(engineFamilyControl(EngineControl::deleteClient, &client), 0);
  EXPECT_EQ(engineFamilyControl(EngineControl::deleteClient, &client), -1);
}

TEST(TransferEntries, RefuseMissingBitmapsAndUnknownModes) {
  const World world(32, 32, bounds);
  const BitmapRecord* nullPortBitmap = &static_cast<DrawingPort*>(nullptr)->bitmap;
  for (const BitmapRecord* missing : {static_cast<const BitmapRecord*>(nullptr), nullPortBitmap}) {
    CopyMaskedBits(missing, nullptr, &world.port()->bitmap, &bounds, nullptr, &bounds);
    EXPECT_EQ(GetDrawingError(), parameterError);
  }
  for (const auto& [mode, valid] : {std::pair{72, true}, {39, true}, {16, false}, {160, false}})
    EXPECT_EQ(isValidTransferMode(mode), valid) << mode;
}

TEST(TransferEntries, GoThroughThePortsBitsProcedure) {
  const World world(32, 32, bounds);
  const Image source(bounds, 32, 32, nullptr);
  static int seen;
  seen = 0;
  ColorDrawingProcRecord procedures;
  GetDefaultColorDrawingProcs(&procedures);
  EXPECT_EQ(procedures.bits, static_cast<decltype(procedures.bits)>(DefaultBitsProc));
  procedures.bits = [](const BitmapRecord*, const Rectangle*, const Rectangle*, std::int16_t mode,
                       ScanRegion**) { seen = mode + 1; };
  world.pixels().set(1, 1, 0x123456);
  world.port()->procedures = &procedures;
  TransferBits(source.bitmap(), &world.port()->bitmap, &bounds, &bounds, patternOr, nullptr);
  EXPECT_EQ(seen, sourceOr + 1);
  EXPECT_EQ(world.pixels().get(1, 1), 0x123456u);

  DecrementPenVisibility();
  DefaultBitsProc(source.bitmap(), &bounds, &bounds, sourceCopy, nullptr);
  EXPECT_EQ(world.pixels().get(1, 1), 0x123456u);
  IncrementPenVisibility();
  DefaultBitsProc(source.bitmap(), &bounds, &bounds, sourceCopy, nullptr);
  EXPECT_EQ(world.pixels().get(1, 1), 0u);
  world.port()->procedures = nullptr;
}

TEST(TransferEntries, ChangeNothingOutsideThePixels) {
  std::mt19937 random(1);
  constexpr FourCharacterCode formats[][2] = {{1, 1}, {8, 8}, {16, 16}, {24, 24}, {32, 32}};
  for (const auto& [format, depth] : formats) {
    for (int round = 0; round < 200; ++round) {
      // The sanitizer watches the memory; the row bytes are a lie half of the time.
      Image source(bounds, format, static_cast<int>(depth), nullptr);
      Image destination(bounds, format, static_cast<int>(depth), nullptr);
      if (round % 2) source.map().rowBytes = destination.map().rowBytes = pixelMapFlag | 2;
      const Rectangle wide{-40, -40, 60, 60};
      const Rectangle from = randomRectangle(random, wide);
      const auto dh = static_cast<std::int16_t>(random() % 50 - 25);
      const Rectangle to{from.top, static_cast<std::int16_t>(from.left + dh), from.bottom,
                         static_cast<std::int16_t>(from.right + dh)};
      TransferBits(source.bitmap(), destination.bitmap(), &from, &to,
                   static_cast<std::int16_t>(random() % 8), nullptr);
    }
  }
}

TEST(TransferEntries, SurviveDamagedRegions) {
  std::mt19937 random(2);
  const World world(8, 8, bounds);
  const Image source(bounds, 32, 32, nullptr);
  auto** region = reinterpret_cast<ScanRegion**>(AllocateHandle(60));
  for (int round = 0; round < 2000; ++round) {
    (*region)->size = static_cast<std::uint16_t>(random() % 2 ? 60 : 60000);
    (*region)->box = bounds;
    for (int i = 0; i < 25; ++i)
      (*region)->lines[i] =
          static_cast<std::int16_t>(random() % 9 == 0 ? 0x7FFF : random() % 12 - 2);
    TransferBits(source.bitmap(), &world.port()->bitmap, &bounds, &bounds, sourceCopy, region);
  }
  DisposeRegionHandle(region);
}

TEST(ExpandOneBitImage, RepeatsBitsOrMakesColors) {
  std::uint8_t image[32] = {0x81};
  std::uint32_t pixels[256] = {};
  expandOneBitImage(image, pixels, 12, false);
  EXPECT_EQ(pixels[0], 0u);
  expandOneBitImage(image, pixels, 4, false);
  EXPECT_EQ(pixels[0], 0xF000000Fu);
  expandOneBitImage(image, pixels, 8, false);
  EXPECT_EQ(pixels[0], 0xFF000000u);
  EXPECT_EQ(pixels[1], 0x000000FFu);
  expandOneBitImage(image, pixels, 2, false);
  EXPECT_EQ(pixels[0] & 0xFFFF, 0xC003u);
  // A native word is read from its top bit down: the first byte's bits come last.
  expandOneBitImage(image, pixels, 32, false);
  EXPECT_EQ(pixels[0], 0xFFFFFFu);
  EXPECT_EQ(pixels[24], 0u);
  EXPECT_EQ(pixels[31], 0u);
  expandOneBitImage(image, pixels, 16, true);
  EXPECT_EQ(pixels[12], 0x00007FFFu);
}
