// What the engine does around the pixels: refusals, clients' choosers, bits procedures, odd input.

#include <gtest/gtest.h>

#include "blit/family_table.h"
#include "blit/rows/row_pipeline.h"
#include "blit/rows/transfer_colors.h"
#include "blit/shapes/shapes.h"
#include "frame/globals.h"
#include "support/plain_pixels.h"

using namespace lumenfold;
using namespace lumenfold::plain;

namespace {

// Exercises the engine through its drawing calls and checks what happens around the plain moving
// of pixels. A typical test builds a world, whose port receives the drawing, sends a small image
// to it with TransferBits and then looks at single pixels, an error code or a log of callbacks.
// Tests that change shared state, such as installed choosers, the device list or the current port,
// put it back before they end. Where row bytes or regions are deliberately wrong, no pixel is
// compared: getting through without a memory report is the result.
constexpr Rectangle bounds{0, 0, 8, 8};

std::vector<int> calls;

bool takeNothing(EngineContext&) {
  calls.push_back(1);
  return false;
}
// A chooser that returns true takes over the drawing: the loop routine left in the context runs
// instead of the library's. It writes only column 0, in a color that a black copy can't produce.
bool takeRows(EngineContext& context) {
  calls.push_back(2);
  context.loopRoutine = [](EngineContext& c) {
    for (int row = c.topRow; row < c.bottomRow; ++row) c.dstPixels.write(row, 0, 0x00ABCDEF, ~0u);
  };
  context.finishArgument = 5;
  return true;
}
// It is called again until it returns true, which depends on the length of the log. With 3, 1 and
// 2 logged, the first 5 makes four entries, not more than four, so a second call follows. Without
// the 3 there are three calls. Hence the log must be cleared before each copy.
bool finishTwice(std::uint32_t argument) {
  calls.push_back(static_cast<int>(argument));
  return calls.size() > 4;
}
void refuse(EngineContext&) {
  calls.push_back(3);
  declineClientChoice();
}

// What the first two words mean depends on the request: installChooser reads the chooser from the
// first and its finish procedure, or 0, from the second, while installRoutine reads the routine
// from the second. The third word is the family.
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
  const World world(32, bounds);
  EngineControlBlock first = block(address(takeRows), address(finishTwice), sameDepthCopyFamily);
  EngineControlBlock second = block(address(takeNothing), 0, sameDepthCopyFamily);
  EngineControlBlock third = block(0, address(refuse), sameDepthCopyFamily);
  EXPECT_EQ(engineFamilyControl(EngineControl::installChooser, &first), 0);
  EXPECT_EQ(engineFamilyControl(EngineControl::installChooser, &second), 0);
  EXPECT_EQ(engineFamilyControl(EngineControl::installRoutine, &third), 0);
  calls.clear();
  copyBlack(world);
  // The installed routine runs first and declines. Then the choosers are asked from the newest to
  // the oldest: takeNothing passes, takeRows accepts and its loop paints, and finishTwice gets the
  // argument 5 twice.
  EXPECT_EQ(calls, (std::vector{3, 1, 2, 5, 5}));
  EXPECT_EQ(world.pixels().get(0, 7), 0xABCDEFu);

  // A non-null argument turns the clients' choice on and null turns it off; this gives -1 because
  // it is on already. While it is off, the copy calls none of the callbacks and the library's
  // black appears.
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
  calls.clear();
  copyBlack(world);
  EXPECT_EQ(calls, (std::vector{1, 2, 5, 5, 5}));
  // The choosers have to go before the test ends, since later copies of this family would ask them
  // too. Removing one a second time finds nothing and gives -1.
  EXPECT_EQ(engineFamilyControl(EngineControl::removeChooser, &first), 0);
  EXPECT_EQ(engineFamilyControl(EngineControl::removeChooser, &second), 0);
  EXPECT_EQ(engineFamilyControl(EngineControl::removeChooser, &second), -1);
  second.words[2] = engineFamilyCount;
  EXPECT_EQ(engineFamilyControl(EngineControl::installChooser, &second), -1);
}

TEST(EngineFamilies, KeepTheRectanglesOfTheirClients) {
  EngineControlBlock client{{0, 42, toWord(PointVH{10, 20}), toWord(PointVH{30, 40}), 0, 0}};
  ASSERT_EQ(engineFamilyControl(EngineControl::createClient, &client), 0);
  const auto* rectangle = reinterpret_cast<const Rectangle*>(client.words[4]);
  EXPECT_EQ(*rectangle, (Rectangle{10, 20, 30, 40}));
  // The block changes only in its top left corner. The other corner stays at 30, 40, so a move
  // sets the corners and doesn't preserve the size.
  client.words[2] = toWord(PointVH{-5, -6});
  EXPECT_EQ(engineFamilyControl(EngineControl::moveClient, &client), 0);
  EXPECT_EQ(*rectangle, (Rectangle{-5, -6, 30, 40}));
  EXPECT_EQ(engineFamilyControl(EngineControl::deleteClient, &client), 0);
  EXPECT_EQ(engineFamilyControl(EngineControl::deleteClient, &client), -1);
  EXPECT_EQ(engineFamilyControl(EngineControl::moveClient, &client), -1);
}

TEST(TransferEntries, RefuseMissingBitmapsAndUnknownModes) {
  const World world(32, bounds);
  // This is the address that &port->bitmap yields for a null port: not null itself, but just as
  // unreadable. A comparison with nullptr alone would let it through.
  const auto* nullPortBitmap = reinterpret_cast<const BitmapRecord*>(offsetof(DrawingPort, bitmap));
  for (const BitmapRecord* missing : {static_cast<const BitmapRecord*>(nullptr), nullPortBitmap}) {
    CopyMaskedBits(missing, nullptr, &world.port()->bitmap, &bounds, nullptr, &bounds);
    EXPECT_EQ(GetDrawingError(), parameterError);
  }
  for (const auto& [mode, valid] : {std::pair{72, true}, {39, true}, {16, false}, {160, false}})
    EXPECT_EQ(isValidTransferMode(mode), valid) << mode;
}

TEST(TransferEntries, GoThroughThePortsBitsProcedure) {
  const World world(32, bounds);
  const Image source(bounds, 32, 32, nullptr);
  static int seen;
  // Static, because the procedure must be a lambda without captures. It stores the mode plus one,
  // which keeps a mode of 0 apart from no call at all.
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
  // The record is a local that is destroyed before the world, so the port must not keep pointing
  // to it.
  world.port()->procedures = nullptr;
}

TEST(TransferEntries, GiveProceduresOfOneBitPortsTheWholeBitmap) {
  static std::uint8_t firstByte;
  firstByte = 0;
  std::uint8_t pixels[2] = {};
  constexpr Rectangle from{0, 0, 1, 8}, to{0, 8, 1, 16};
  DrawingPort port{};
  DrawingPort* const before = GetCurrentPort(nullptr);
  InitializeDrawingPort(&port);
  port.bitmap = {pixels, sizeof pixels, {0, 0, 1, 16}};
  DrawingProcRecord procedures;
  GetDefaultDrawingProcs(&procedures);
  procedures.bits = [](const BitmapRecord* source, const Rectangle*, const Rectangle*, std::int16_t,
                       ScanRegion**) { firstByte = source->base[0]; };
  port.procedures = &procedures;
  const Image black(from, 32, 32, nullptr);
  // The clip admits only four of the eight target columns. The procedure must still see all eight
  // black pixels as set bits, which is 0xFF. If the clip took part in the conversion to one bit,
  // half of them would be missing.
  PixelSet half(to);
  half.toggle({0, 12, 1, 16});
  const Clip clip{half};  // where it is drawn, not where it comes from
  TransferBits(black.bitmap(), &port.bitmap, &from, &to, sourceCopy, clip.region);
  EXPECT_EQ(firstByte, 0xFF);
  SetCurrentPort(before);
  ReleaseDrawingPort(&port);
}

TEST(TransferEntries, HighlightOnce) {
  constexpr RGBTriple highlight{0xFFFF, 0xFFFF, 0};
  const World world(32, bounds);
  const Image black(bounds, 32, 32, nullptr);
  world.pixels().set(0, 0, 0xFFFFFF);
  SetHighlightColor(&highlight);
  // Cleared flags ask for highlighting in one transfer, which uses them up. The first xor
  // therefore swaps the white background 0xFFFFFF for the highlight color 0xFFFF00, and the
  // second, an ordinary one, inverts that to 0x0000FF.
  globals().highlightModeFlags = 0;
  for (const std::uint32_t shown : {0xFFFF00u, 0x0000FFu}) {  // then it inverts
    TransferBits(black.bitmap(), &world.port()->bitmap, &bounds, &bounds, sourceXor, nullptr);
    EXPECT_EQ(world.pixels().get(0, 0), shown);
  }
}

TEST(TransferEntries, CopyToEveryScreenThatIsTouched) {
  // A second screen to the right of the first one, with fewer colours.
  GraphicsDevice** const first = GetMainScreenDevice();
  const PixelMap& firstMap = **(*first)->map;
  const Rectangle left = (*first)->rect;
  const Rectangle right{left.top, left.right, left.bottom,
                        static_cast<std::int16_t>(left.right + 64)};
  const Image memory(right, pixelFormat::little555, 16, nullptr);
  GraphicsDevice** const second = NewGraphicsDevice(0, -1);
  PixelMap& map = **(*second)->map;
  ColorLookupTable** const colors = map.colorTable;
  PixelMapLink** const link = map.link;
  map = memory.map();
  map.colorTable = colors;
  map.link = link;
  (*second)->rect = right;
  (*second)->type = 2;
  for (const int flag : {deviceFlag::listed, deviceFlag::screen})
    SetDeviceFlag(second, static_cast<std::int16_t>(flag), 1);
  (*first)->next = second;

  const World elsewhere(32, bounds);  // a port on the screen would clip
  const Image source({0, 0, 4, 8}, 32, 32, nullptr);
  for (int h = 0; h < 8; ++h) source.pixels().set(h, 0, 0x00FF00);
  // The map has the first screen's memory but bounds across both screens. Columns from left.right
  // on aren't in that memory, so the engine has to split the transfer by device.
  PixelMap desktop = firstMap;
  desktop.bounds = {0, 0, left.bottom, right.right};
  // Eight columns across the border, four on each screen. Green stays 0x00FF00 on the first and
  // becomes 31 << 5, or 0x03E0, in the five green bits of the second.
  const Rectangle to{0, static_cast<std::int16_t>(left.right - 4), 4,
                     static_cast<std::int16_t>(left.right + 4)};
  TransferBits(source.bitmap(), &desktop, &source.pixels().bounds, &to, sourceCopy, nullptr);
  const Pixels screen{firstMap.base, firstMap.bytesPerRow(), left, firstMap.format, 32};
  EXPECT_EQ(screen.get(left.right - 1, 0), 0x00FF00u);
  EXPECT_EQ(memory.pixels().get(left.right, 0), 0x03E0u);

  // Back from both screens, and from one to the other
  const Image back({0, 0, 4, 8}, 32, 32, nullptr);
  TransferBits(&desktop, back.bitmap(), &to, &back.pixels().bounds, sourceCopy, nullptr);
  EXPECT_EQ(back.pixels().get(3, 0), 0x00FF00u);
  EXPECT_EQ(back.pixels().get(4, 0), 0x00FF00u);
  const Rectangle from{0, static_cast<std::int16_t>(left.right - 4), 4, left.right};
  const Rectangle over{100, static_cast<std::int16_t>(left.right + 20), 104,
                       static_cast<std::int16_t>(left.right + 24)};
  TransferBits(&desktop, &desktop, &from, &over, sourceCopy, nullptr);
  EXPECT_EQ(memory.pixels().get(left.right + 20, 100), 0x03E0u);

  (*first)->next = nullptr;
  // The pixels belong to the image, so the device lets go of them before it is disposed of. It is
  // also out of the device list by now, which would otherwise lead to a dead entry.
  map.base = nullptr;
  DisposeGraphicsDevice(second);
}

TEST(TransferEntries, KeepMasksInPlaceWhereTheScreenEnds) {
  const World world(32, bounds);
  const Image mask(bounds, 1, 1, nullptr);
  mask.pixels().set(5, 0, 1);
  world.pixels().set(5, 0, 0xABCDEF);
  world.pixels().set(7, 0, 0xABCDEF);
  // Source column h lands in column h + 2, and the first two source columns lie left of the
  // screen. Cutting them off must not shift the mask: its bit 5 lets source column 3 into column
  // 5. A mask that lagged by two would open column 7 instead, so that pixel is checked as well.
  constexpr Rectangle from{0, -2, 8, 6};
  const PixelMap& screen = **(*GetMainScreenDevice())->map;
  const Pixels pixels{screen.base, 0, screen.bounds, screen.format, 32};
  CopyMaskedBits(&screen, mask.bitmap(), &world.port()->bitmap, &from, &bounds, &bounds);
  EXPECT_EQ(world.pixels().get(5, 0), pixels.get(3, 0));
  EXPECT_EQ(world.pixels().get(7, 0), 0xABCDEFu);
}

TEST(TransferEntries, TakePixelsWithoutColorTableForGreys) {
  std::mt19937 random(4);
  const World world(32, bounds);
  const Image source(bounds, 32, 32, nullptr);
  for (int h = 0; h < 8; ++h) source.pixels().set(h, 0, static_cast<std::uint32_t>(h) * 0x242424);
  for (const int depth : {1, 2, 4, 8}) {
    // Other colours, which mustn't stay behind
    ColorLookupTable** const colors = randomColors(random, depth);
    const Image other(bounds, 0, depth, colors), greys(bounds, 0, depth, nullptr);
    for (const Image* each : {&other, &greys})
      TransferBits(source.bitmap(), each->bitmap(), &bounds, &bounds, sourceCopy, nullptr);
    // Without a table, index 0 is white and the last index is black. At 2 bits the last is 3: the
    // black column 0 must give 3, and column 7 with its grey of 252 comes to 3 * 3 / 255, about 0.
    // The tolerance of one leaves the rounding open.
    const int last = (1 << depth) - 1;
    for (int h = 0; h < 8; ++h)
      EXPECT_NEAR(greys.pixels().get(h, 0), last * (255 - h * 0x24) / 255.0, 1) << depth;
    DisposeColorTable(colors);
  }
}

TEST(TransferEntries, ChangeNothingOutsideThePixels) {
  std::mt19937 random(1);
  constexpr FourCharacterCode formats[][2] = {{1, 1}, {8, 8}, {16, 16}, {24, 24}, {32, 32}};
  for (const auto& [format, depth] : formats) {
    for (int round = 0; round < 200; ++round) {
      // The sanitizer watches the memory; the row bytes are a lie half of the time.
      Image source(bounds, format, static_cast<int>(depth), nullptr);
      Image destination(bounds, format, static_cast<int>(depth), nullptr);
      // In odd rounds both maps claim two bytes per row, although eight pixels of 32 bits take 32.
      // The flag stays set, as it marks the record as a pixel map.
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
  const World world(8, bounds);
  const Image source(bounds, 32, 32, nullptr);
  auto** region = reinterpret_cast<ScanRegion**>(AllocateHandle(60));
  for (int round = 0; round < 2000; ++round) {
    (*region)->size = static_cast<std::uint16_t>(random() % 2 ? 60 : 60000);
    (*region)->box = bounds;
    // Size, box and 25 lines take 2 + 8 + 50 bytes, which fills the handle exactly. A size of
    // 60000 thus claims data far beyond it, and the lines come in no order.
    for (int i = 0; i < 25; ++i)
      (*region)->lines[i] =
          static_cast<std::int16_t>(random() % 9 == 0 ? 0x7FFF : random() % 12 - 2);
    TransferBits(source.bitmap(), &world.port()->bitmap, &bounds, &bounds, sourceCopy, region);
  }
  DisposeRegionHandle(region);
}

TEST(ShapeContext, FillsWhatThePortShows) {
  std::mt19937 random(3);
  constexpr Rectangle wide{0, 0, 12, 70};
  constexpr FourCharacterCode formats[][2] = {
      {1, 1}, {4, 4}, {8, 8}, {pixelFormat::little565, 16}, {24, 24}, {32, 32}};
  for (const auto& [format, depth] : formats) {
    const World world(format, wide);
    const Pixels& pixels = world.pixels();
    for (int round = 0; round < 50; ++round) {
      const PixelSet clip = randomSet(random, wide, round % 4 * 2 + 1);
      ScanRegion** region = clip.newRegion();
      SetPortClipRegion(region);
      const Rectangle shape = randomRectangle(random, {-9, -9, 20, 80});
      // Both values differ in each bit of a pixel, so a wrong pixel is noticed in any format, even
      // with one bit, where they are 0 and 1.
      const std::uint32_t old = random() & pixels.colorMask(), ink = ~old & pixels.colorMask();
      for (int v = 0; v < wide.bottom; ++v)
        for (int h = 0; h < wide.right; ++h) pixels.set(h, v, old);
      const DrawingColorsScope scope(*world.port());
      EngineContext context;
      if (prepareShapeContext(context, paintShape, shape)) {
        const std::uint32_t word = repeatPixel(ink, context.dstMap.depthShift);
        forEachClippedRow(context, [&](int row, std::span<const ColumnSpan> spans) {
          fillSpans(context, row, spans, word);
        });
      }
      for (int v = 0; v < wide.bottom; ++v) {
        for (int h = 0; h < wide.right; ++h) {
          const bool inside = v >= shape.top && v < shape.bottom && h >= shape.left &&
                              h < shape.right && clip.has(h, v);
          ASSERT_EQ(pixels.get(h, v), inside ? ink : old) << format << " at " << h << ", " << v;
        }
      }
      DisposeRegionHandle(region);
    }
    DecrementPenVisibility();
    EngineContext context;
    EXPECT_FALSE(prepareShapeContext(context, paintShape, wide));
  }
}
