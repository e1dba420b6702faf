/*
 * Checks how offscreen worlds and screen pixel buffers are made, refused, updated and disposed of,
 * mostly by reading the port, device, pixel map and colour table back after a call. Tests that use
 * the World helper hand the address of its port field to UpdateOffscreenWorld, which may put
 * another port there, so a pointer kept from before an update serves for comparing only. The
 * current port and device are state shared by the tests: a test that makes a World current puts
 * another port in its place before the World is destroyed.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <thread>
#include <vector>

using namespace lumenfold;

namespace {

// The edges are top, left, bottom and right, so this is 20 rows of 30 pixels. A row of 30 pixels
// does not fill whole 32-bit units at 8 bits or less, which brings the rounding of row lengths
// into play.
constexpr Rectangle bounds{0, 0, 20, 30};

// Owns whatever port is in its field at the end, also one that an update has put there. After a
// failure the port is null and the destructor does nothing, so a test has to look at error before
// it calls map() or device(), which follow handles of the port.
struct World {
  DrawingPort* port = nullptr;
  ErrorCode error;

  explicit World(FourCharacterCode format, const Rectangle& rect = bounds,
                 ColorLookupTable** colors = nullptr) {
    error = NewOffscreenWorld(&port, format, &rect, colors, nullptr, 0);
  }
  ~World() {
    if (port) DisposeOffscreenWorld(port);
  }
  // Follows the handle anew at each call, so after an update it gives the map of the port that is
  // in the field by then. A reference kept from an earlier call has no such promise.
  const PixelMap& map() const { return **GetOffscreenPixelMap(port); }
  const GraphicsDevice& device() const { return **GetOffscreenDevice(port); }
};

struct FormatCase {
  FourCharacterCode format;
  int bits;
  // Seed expected in the world's colour table. Formats 33 and 34 share the seeds of 1 and 2, while
  // 36 and 40 have their own; the formats without an index have 15 at 16 bits and 24 above.
  std::uint32_t seed;
  // Highest index of the colour table, not the number of entries: 2 to the power of bits, less 1,
  // for up to 8 bits, as 15 for 4 bits. Formats of 16 bits or more expect 0.
  int lastIndex;
};

const FormatCase formats[] = {
    {1, 1, 1, 1},
    {2, 2, 2, 3},
    {4, 4, 4, 15},
    {8, 8, 8, 255},
    {33, 1, 1, 1},
    {34, 2, 2, 3},
    {36, 4, 36, 15},
    {40, 8, 40, 255},
    {16, 16, 15, 0},
    {pixelFormat::little555, 16, 15, 0},
    {pixelFormat::little565, 16, 15, 0},
    {24, 24, 24, 0},
    {pixelFormat::bgr24, 24, 24, 0},
    {32, 32, 24, 0},
    {pixelFormat::bgra, 32, 24, 0},
    {pixelFormat::abgr, 32, 24, 0},
    {pixelFormat::rgba, 32, 24, 0},
};

}  // namespace

TEST(OffscreenWorlds, HavePixelsAndColorsOfEveryFormat) {
  DrawingPort* before = GetCurrentPort(nullptr);
  for (const FormatCase& each : formats) {
    SCOPED_TRACE(each.format);
    const World world(each.format);
    ASSERT_EQ(world.error, noError);
    // Making a world must not make it current.
    EXPECT_EQ(GetCurrentPort(nullptr), before);
    const PixelMap& map = world.map();
    EXPECT_EQ(map.pixelSize, each.bits);
    EXPECT_EQ(map.format, each.format);
    EXPECT_EQ(map.bounds, bounds);
    // The row length carries the mark 0x8000 and is rounded up to 4 bytes: 30 pixels of 8 bits
    // give 271 / 32 = 8 units, thus 32 bytes, and 30 pixels of 24 bits give 751 / 32 = 23 units,
    // thus 92 bytes.
    EXPECT_EQ(map.rowBytes, 0x8000 | (30 * each.bits + 31) / 32 * 4);
    EXPECT_EQ((*map.colorTable)->seed, each.seed);
    EXPECT_EQ((*map.colorTable)->lastIndex, each.lastIndex);
    EXPECT_EQ(world.device().type, each.bits >= 16 ? 2 : 0);
    EXPECT_EQ(world.port->portRect, bounds);
    EXPECT_EQ((*world.port->visibleRegion)->box, bounds);
    std::memset(map.base, 0xA5, 20 * map.bytesPerRow());  // all of it is there
  }
}

TEST(OffscreenWorlds, RefuseWhatCannotBe) {
  std::uint8_t pixels[64];
  DrawingPort* port = nullptr;
  // Takes the rectangle by value so that a braced list can be passed and its address handed on.
  // The port variable is shared by the calls, which lets one check at the end cover it.
  const auto make = [&](FourCharacterCode format, Rectangle rect, void* memory, int rowBytes) {
    return NewOffscreenWorldExtended(&port, format, &rect, nullptr, nullptr, 0, memory, rowBytes);
  };
  EXPECT_EQ(make(3, bounds, nullptr, 0), depthError);
  EXPECT_EQ(make("jpeg"_4cc, bounds, pixels, 0), depthError);
  // Bottom equals top: a rectangle without rows is refused.
  EXPECT_EQ(make(32, {0, 0, 0, 10}, nullptr, 0), parameterError);
  // Four pixels of 32 bits need 16 bytes, so rows of 15 in the caller's memory are one byte too
  // short.
  EXPECT_EQ(make(32, {0, 0, 4, 4}, pixels, 15), parameterError);
  // 4096 pixels of 4 bytes make 16384, or 0x4000, bytes a row.
  EXPECT_EQ(make(32, {0, 0, 1, 4096}, nullptr, 0), parameterError);  // row bytes without a mark
  // From -32768 to 32767 there are 65535 rows, more than a signed 16-bit edge can hold once the
  // top is moved to 0, as happens with format 0.
  EXPECT_EQ(make(0, {-32768, 0, 32767, 1}, nullptr, 0), parameterError);
  // With format 0 the rectangle is a place on the screen, and this one lies wholly at negative
  // coordinates.
  EXPECT_EQ(make(0, {-20, -20, -10, -10}, nullptr, 0), parameterError);
  EXPECT_EQ(GetDrawingError(), parameterError);
  const Rectangle good = bounds;
  // The flag says that a device is given, but the device argument is null.
  EXPECT_EQ(NewOffscreenWorld(&port, 32, &good, nullptr, nullptr, worldUsesGivenDevice),
            parameterError);
  EXPECT_EQ(port, nullptr);
}

TEST(OffscreenWorlds, RefuseNativeBitmapsOfUnknownLayout) {
  DrawingPort* port = nullptr;
  int bitmap, context;
  // A missing context is refused before the bitmap's layout matters. With both pointers present
  // the answer becomes depthError; the two ints have no value and lend only their addresses.
  EXPECT_EQ(NewOffscreenWorldForNativeBitmap(&port, nullptr, nullptr, 0, &bitmap, nullptr),
            parameterError);
  EXPECT_EQ(NewOffscreenWorldForNativeBitmap(&port, nullptr, nullptr, 0, &bitmap, &context),
            depthError);
}

// Two worlds share one block of 4 rows of 16 bytes that belongs to the vector. Disposing of the
// first must leave the block alone, or the second would draw into freed memory and the vector
// would free it again.
TEST(OffscreenWorlds, DrawIntoTheCallersMemoryAndLeaveIt) {
  std::vector<std::uint32_t> pixels(16);
  const Rectangle rect{0, 0, 4, 4};
  DrawingPort *first = nullptr, *second = nullptr;
  for (DrawingPort** port : {&first, &second})
    ASSERT_EQ(NewOffscreenWorldExtended(port, pixelFormat::bgra, &rect, nullptr, nullptr, 0,
                                        pixels.data(), 16),
              noError);
  EXPECT_EQ(GetOffscreenPixelsAddress(GetOffscreenPixelMap(first)), pixels.data());
  DisposeOffscreenWorld(first);
  GraphicsDevice** device = GetOffscreenDevice(second);
  EXPECT_EQ((*(*device)->map)->base, reinterpret_cast<std::uint8_t*>(pixels.data()));
  DisposeOffscreenWorld(second);
}

TEST(OffscreenWorlds, ReplaceThemselvesWhereTheyWereCurrent) {
  DrawingPort* before = GetCurrentPort(nullptr);
  DrawingPort* world = nullptr;
  ASSERT_EQ(NewOffscreenWorld(&world, 8, &bounds, nullptr, nullptr, 0), noError);
  // A null device stands for the world's own one, as the next check shows.
  SetCurrentPortAndDevice(world, nullptr);
  EXPECT_EQ(GetCurrentDevice(), GetOffscreenDevice(world));
  // The world is disposed of while it is current. Port and device must both move away from it, the
  // device to the main screen, so that later drawing does not reach freed memory.
  DisposeOffscreenWorld(world);
  EXPECT_NE(GetCurrentPort(nullptr), world);
  EXPECT_EQ(GetCurrentDevice(), GetMainScreenDevice());
  SetCurrentPort(before);

  DisposeOffscreenWorld(before);  // an ordinary port is no world
  // DisposeOffscreenWorld returns nothing, so a refusal shows only in the drawing error.
  EXPECT_EQ(GetDrawingError(), parameterError);
}

// With format 0 the rectangle tells where on the screen the world will be shown. The world itself
// begins at 0, 0 and keeps the size: 20 - 10 = 10 rows and 50 - 10 = 40 columns.
TEST(OffscreenWorlds, TakeTheScreensFormatAndOrigin) {
  const World world(0, {10, 10, 20, 50});
  ASSERT_EQ(world.error, noError);
  EXPECT_EQ(world.map().format, (*(*GetMainScreenDevice())->map)->format);
  EXPECT_EQ(world.map().bounds, (Rectangle{0, 0, 10, 40}));
}

TEST(ScreenBuffers, LockMoveAndPurgeTheirPixels) {
  GraphicsDevice** device;
  PixelMap** map;
  const Rectangle rect{0, 0, 480, 640};
  // The 1 asks for pixels that may be purged. The device that comes back is the screen's own, so
  // only the map is disposed of at the end.
  ASSERT_EQ(NewScreenPixelBuffer(&rect, 1, &device, &map), noError);
  EXPECT_EQ(device, GetMainScreenDevice());
  EXPECT_EQ(GetOffscreenPixelsState(map), handlePurgeable);
  // Locking has to succeed before the base may be written through. It adds a flag to the state and
  // leaves the purgeable one in place.
  ASSERT_TRUE(LockOffscreenPixels(map));
  std::memset((*map)->base, 1, 640u * 480 * (*map)->pixelSize / 8);
  EXPECT_EQ(GetOffscreenPixelsState(map), handlePurgeable | handleLocked);
  // Unlocked first, so that the purge may take the pixels. After that a lock answers false, yet
  // the map still exists and has to be disposed of.
  UnlockOffscreenPixels(map);
  PurgeHandles(purgeEverything);
  EXPECT_FALSE(LockOffscreenPixels(map));
  DisposeScreenPixelBuffer(map);

  ASSERT_EQ(NewScreenPixelBuffer(&rect, 0, &device, &map), noError);
  // Fetched before the storage is marked, to have an address with which the base can be compared
  // afterwards.
  void* const pixels = GetOffscreenPixelsAddress(map);
  MarkPixelStorageUnmanaged(map);
  EXPECT_EQ((*map)->base, pixels);  // what the base is now taken for
  DisposeScreenPixelBuffer(map);
}

// Goes from changes that keep the pixels to requests that fail, and checks that the port stays the
// same one throughout. An answer of 0 means that nothing worth telling has changed, even where the
// bounds have moved.
TEST(UpdateOffscreenWorld, ChangesOnlyWhatDiffers) {
  World world(8);
  const auto update = [&](FourCharacterCode format, Rectangle rect, std::uint32_t flags = 0,
                          ColorLookupTable** colors = nullptr) {
    return UpdateOffscreenWorld(&world.port, format, &rect, colors, nullptr, flags);
  };
  DrawingPort* const first = world.port;
  const std::uint8_t* const pixels = world.map().base;
  EXPECT_EQ(update(8, bounds), 0u);
  EXPECT_EQ(update(8, {5, 5, 25, 35}), 0u);  // elsewhere, the same pixels
  EXPECT_EQ(world.map().bounds, (Rectangle{5, 5, 25, 35}));
  // The port's rectangle and the device's have to move together with the map's bounds.
  EXPECT_EQ(world.port->portRect, world.device().rect);

  ColorLookupTable** greys = GetColorTableResource(40);
  // Only the table differs here. The caller's table is disposed of right after, so the seeds read
  // below must come from a table that the world holds itself. The inverse table has to follow,
  // since it leads from colours back to indices of that table.
  EXPECT_EQ(update(8, {5, 5, 25, 35}, 0, greys), worldColorsChanged);
  DisposeColorTable(greys);
  EXPECT_EQ((*world.map().colorTable)->seed, 40u);
  EXPECT_EQ((*world.device().inverseTable)->seed, 40u);
  EXPECT_EQ(world.port, first);
  EXPECT_EQ(world.map().base, pixels);

  // One 32-bit answer carries either change flags or a negative error, so it has to be read as
  // signed before it is compared with an error code.
  const auto error = [&](std::uint32_t answer) { return static_cast<std::int32_t>(answer); };
  // Dithering is refused when neither worldClip nor worldStretch is asked for with it.
  EXPECT_EQ(error(update(8, bounds, worldDither)), parameterError);
  EXPECT_EQ(error(update(3, bounds)), depthError);
  EXPECT_EQ(error(update(32, {0, 0, 1, 4096})), parameterError);
  EXPECT_EQ(world.port, first);
}

// Gives a world a table with the same colours in reverse order. Indices that stayed as they were
// would now show other colours, so the update has to translate each pixel for the picture to look
// the same.
TEST(UpdateOffscreenWorld, ShowsTheSameInOtherColors) {
  DrawingPort* const before = GetCurrentPort(nullptr);
  for (const FourCharacterCode format : {2, 4, 8}) {
    World world(format);
    const int last = (*world.map().colorTable)->lastIndex;
    std::vector<RGBTriple> shown;
    for (int i = 0; i <= last; ++i) {
      // Puts index i at column i % 30 of row i / 30, leftmost pixel in the highest bits. With 4
      // bits and i = 5 the bit offset is 20: byte 2, shift 8 - 4 - 4 = 0. The |= relies on pixels
      // that start as 0.
      world.map().base[i / 30 * world.map().bytesPerRow() + i % 30 * format / 8] |=
          static_cast<std::uint8_t>(i << (8 - format - i % 30 * format % 8));
      shown.push_back((*world.map().colorTable)->entries[i].color);
    }
    ColorLookupTable** const colors = GetColorTableResource(static_cast<std::int16_t>(format));
    // The end is last + 1 because lastIndex is itself a valid index. The new seeds, 5002, 5004 and
    // 5008, tell the reversed tables from those the worlds were made with.
    std::reverse((*colors)->entries, (*colors)->entries + last + 1);
    (*colors)->seed = 5000 + format;
    EXPECT_EQ(UpdateOffscreenWorld(&world.port, format, &bounds, colors, nullptr, 0),
              worldColorsChanged);
    DisposeColorTable(colors);
    SetCurrentPortAndDevice(world.port, nullptr);
    for (int i = 0; i <= last; ++i) {
      RGBTriple color;
      GetPixelColor(static_cast<std::int16_t>(i % 30), static_cast<std::int16_t>(i / 30), &color);
      EXPECT_EQ(color, shown[i]) << format << ": " << i;
    }
    SetCurrentPortAndDevice(before, nullptr);
  }
}

// Format 0 asks for the screen's format, and a change is expected from each of the four, so the
// screen's own format must be none of them. Full red and white are used because they survive the
// change of depth exactly.
TEST(UpdateOffscreenWorld, ShowsTheSameInTheScreensFormat) {
  const RGBTriple red{0xFFFF, 0, 0}, white{0xFFFF, 0xFFFF, 0xFFFF};
  const Rectangle left{0, 0, 20, 10};
  for (const FourCharacterCode format : {8, 16, 24, 32}) {
    World world(format);
    // Reads from the current port. The world was current before the update, so this works
    // afterwards only if the port that replaced it became current too.
    const auto colorAt = [&](std::int16_t h) {
      RGBTriple color;
      GetPixelColor(h, 5, &color);
      return color;
    };
    SetCurrentPortAndDevice(world.port, nullptr);
    EraseRectangle(&bounds);
    SetForegroundRGB(&red);
    PaintRectangle(&left);
    // Masked, since other flags may come along depending on the format.
    EXPECT_EQ(UpdateOffscreenWorld(&world.port, 0, &bounds, nullptr, nullptr, 0) &
                  (worldFormatChanged | worldRemade),
              worldFormatChanged | worldRemade);
    EXPECT_EQ(colorAt(5), red) << format;
    EXPECT_EQ(colorAt(15), white) << format;
    SetCurrentPortAndDevice(nullptr, nullptr);
  }
}

TEST(UpdateOffscreenWorld, TellsOfAnotherAlignmentOnTheScreen) {
  World world(0, {10, 10, 20, 50});
  const auto update = [&](const Rectangle& place) {
    return UpdateOffscreenWorld(&world.port, 0, &place, nullptr, nullptr, 0);
  };
  DrawingPort* const first = world.port;
  EXPECT_EQ(update({30, 10, 40, 50}), 0u);
  // The left edge goes from 10 to 13, which shifts the pixels against the screen's; moving down by
  // 20 alone was no change. The same place again answers 0, so the world remembers where it was
  // last shown.
  EXPECT_EQ(update({30, 13, 40, 53}), worldAlignmentChanged);
  EXPECT_EQ(update({30, 13, 40, 53}), 0u);
  EXPECT_EQ(world.port, first);
  EXPECT_EQ(world.port->portRect, (Rectangle{0, 0, 10, 40}));
}

TEST(UpdateOffscreenWorld, HandsTheDrawingStateToTheNewWorld) {
  World world(8);
  DrawingPort* before = GetCurrentPort(nullptr);
  SetCurrentPortAndDevice(world.port, nullptr);
  const RGBTriple red{0xFFFF, 0, 0};
  SetForegroundRGB(&red);
  SetPenSize(3, 5);
  PixelPattern** pattern = NewPixelPattern();
  SetPenPixelPattern(pattern);

  const Rectangle larger{0, 0, 40, 60};
  std::uint32_t changes = 0;
  // The update runs on another thread, while the port and device checked below are those current
  // on this one. The join comes first, so the answer and the new port are complete when they are
  // read.
  std::thread([&] {
    changes = UpdateOffscreenWorld(&world.port, 32, &larger, nullptr, nullptr, 0);
  }).join();
  // Rows grow from 32 bytes to 60 * 4 = 240, and the size, format and colours differ as well.
  EXPECT_EQ(changes, worldRemade | worldRowBytesChanged | worldStretch | worldFormatChanged |
                         worldColorsChanged);
  EXPECT_EQ(GetCurrentPort(nullptr), world.port);
  EXPECT_EQ(GetCurrentDevice(), GetOffscreenDevice(world.port));
  EXPECT_EQ(world.map().bounds, larger);
  EXPECT_EQ(world.port->foregroundColor, red);
  EXPECT_EQ(world.port->foregroundValue, 0xFF0000u);
  // SetPenSize takes the width first, whereas PointVH holds the vertical part first.
  EXPECT_EQ(world.port->penSize, (PointVH{5, 3}));
  EXPECT_EQ(world.port->penPixelPattern, pattern);
  // Disposing of the pattern must also clear it from the port, or the new world would keep a
  // handle to something gone.
  DisposePixelPattern(pattern);
  EXPECT_EQ(world.port->penPixelPattern, nullptr);
  SetCurrentPortAndDevice(before, nullptr);
}

TEST(UpdateOffscreenWorld, KeepsThePictureWhenAsked) {
  World world(8);
  DrawingPort* before = GetCurrentPort(nullptr);
  SetCurrentPortAndDevice(world.port, nullptr);
  const RGBTriple red{0xFFFF, 0, 0}, blue{0, 0, 0xFFFF};
  SetPixelColor(3, 4, &red);
  SetPixelColor(29, 0, &blue);
  SetForegroundRGB(&blue);
  const Rectangle clip{0, 0, 1, 1};
  // Set after the pixels are drawn, as it would keep them out. It moves with the origin but must
  // not limit what the update copies.
  ClipPortToRect(&clip);
  // 10 rows by 50 columns at another origin. With worldClip the picture keeps its scale and its
  // top left corner goes to 100, 100, so pixel 3, 4 is found at 103, 104.
  const Rectangle moved{100, 100, 110, 150};
  const std::uint32_t changes =
      UpdateOffscreenWorld(&world.port, 32, &moved, nullptr, nullptr, worldClip);
  EXPECT_TRUE(changes & worldRemade);
  EXPECT_EQ((*world.port->clipRegion)->box, (Rectangle{100, 100, 101, 101}));
  EXPECT_EQ(world.port->foregroundValue, 0xFFu);
  RGBTriple color;
  GetPixelColor(103, 104, &color);
  EXPECT_EQ(color, red);
  GetPixelColor(129, 100, &color);
  EXPECT_EQ(color, blue);
  SetCurrentPortAndDevice(before, nullptr);
}

// The world's port is lent the map of a purgeable buffer, whose pixels are then purged. With no
// picture to copy, the update has to fail and leave the port in place.
TEST(UpdateOffscreenWorld, LeavesAWorldWhosePictureIsPurged) {
  World world(32);
  DrawingPort* const before = GetCurrentPort(nullptr);
  DrawingPort* const port = world.port;
  PixelMap** const own = port->color.map;
  GraphicsDevice** device = nullptr;
  PixelMap** buffer = nullptr;
  constexpr Rectangle bounds{0, 0, 10, 30}, larger{0, 0, 20, 30};
  ASSERT_EQ(NewScreenPixelBuffer(&bounds, 1, &device, &buffer), noError);
  SetCurrentPort(port);
  SetPortPixelMap(buffer);
  PurgeHandles(purgeEverything);
  EXPECT_EQ(static_cast<ErrorCode>(
                UpdateOffscreenWorld(&world.port, 32, &larger, nullptr, nullptr, worldClip)),
            inverseTableError);
  EXPECT_EQ(world.port, port);
  // The world gets its own map back before either is disposed of; otherwise its port would hold
  // the buffer's map.
  SetPortPixelMap(own);
  SetCurrentPort(before);
  DisposeScreenPixelBuffer(buffer);
}

TEST(UpdateOffscreenWorld, FitsThePictureAsACopyWould) {
  struct Case {
    FourCharacterCode from, to;
    std::uint32_t flags;
    Rectangle bounds, source, drawn;  // what is copied, and where it comes to lie
  };
  // 40 x 45, 11 x 17 and 12 x 64 pixels, against the 20 x 30 of the first world. Stretching fills
  // them; clipping keeps the common part, so 20 x 30 at -5, 10 ends at 15, 40, and the wide one
  // keeps 12 rows of 30.
  constexpr Rectangle larger{-5, 10, 35, 55}, smaller{3, 3, 14, 20}, wide{0, 0, 12, 64};
  const Case cases[] = {
      {32, 32, worldStretch, larger, bounds, larger},
      {32, 8, worldStretch, smaller, bounds, smaller},
      {8, 8, worldStretch, wide, bounds, wide},
      {32, 1, worldStretch | worldDither, larger, bounds, larger},
      {32, 16, worldStretch | worldDither, bounds, bounds, bounds},
      {32, 8, worldClip | worldDither, larger, bounds, {-5, 10, 15, 40}},
      {16, 4, worldClip | worldDither, wide, {0, 0, 12, 30}, {0, 0, 12, 30}},
  };
  DrawingPort* const before = GetCurrentPort(nullptr);
  for (const Case& each : cases) {
    SCOPED_TRACE(testing::Message() << each.from << " to " << each.to << std::hex << each.flags);
    World world(each.from);
    const World expected(each.to, each.bounds);
    SetCurrentPortAndDevice(world.port, nullptr);
    for (std::int16_t v = 0; v < 20; ++v) {
      for (std::int16_t h = 0; h < 30; ++h) {
        // A different slope for each component. The largest values are 58000, 57000 and 55100, so
        // none overflows 16 bits.
        const RGBTriple color{static_cast<std::uint16_t>(h * 2000),
                              static_cast<std::uint16_t>(v * 3000),
                              static_cast<std::uint16_t>(h * v * 100)};
        SetPixelColor(h, v, &color);
      }
    }
    // The expected world is filled by TransferBits from the picture before the update, because the
    // update may do away with the old port.
    SetCurrentPortAndDevice(expected.port, nullptr);
    EraseRectangle(&each.bounds);
    TransferBits(&world.port->bitmap, &expected.port->bitmap, &each.source, &each.drawn,
                 each.flags & worldDither ? ditherCopy : sourceCopy, nullptr);

    const std::uint32_t changes =
        UpdateOffscreenWorld(&world.port, each.to, &each.bounds, nullptr, nullptr, each.flags);
    EXPECT_TRUE(changes & worldRemade);
    EXPECT_EQ(changes & worldDither, each.from != each.to ? each.flags & worldDither : 0);
    RGBTriple color, same;
    int colors = 0;
    for (std::int16_t v = each.drawn.top; v < each.drawn.bottom; ++v) {
      for (std::int16_t h = each.drawn.left; h < each.drawn.right; ++h) {
        SetCurrentPortAndDevice(world.port, nullptr);
        GetPixelColor(h, v, &color);
        SetCurrentPortAndDevice(expected.port, nullptr);
        GetPixelColor(h, v, &same);
        ASSERT_EQ(color, same) << h << ", " << v;
        // Counts pixels that are not white, since two blank worlds would agree as well.
        colors += color != RGBTriple{0xFFFF, 0xFFFF, 0xFFFF};
      }
    }
    EXPECT_GT(colors, 50);  // there is a picture
    SetCurrentPortAndDevice(before, nullptr);
  }
}
