/*
 * Checks colour tables, the matching of colours to pixel values, the inverse tables behind it, and
 * the colours of devices and ports. Most tests first make a World of some pixel format; the calls
 * under test name no target and work on the current one, so the World has to live as long as they
 * are made. Errors are not returned but read with GetDrawingError right after the call. Tables and
 * inverse tables are handles that the tests dispose of themselves.
 */
#include "drawing/colors/colors.h"

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <algorithm>
#include <climits>
#include <random>
#include <set>

#include "frame/globals.h"
#include "support/plain_pixels.h"

using namespace lumenfold;
using plain::World;

namespace {

constexpr RGBTriple white{0xFFFF, 0xFFFF, 0xFFFF}, black{0, 0, 0};

// The caller disposes of the table. It gets a fresh seed, because a seed identifies the contents
// of a table and an inverse table is matched to its colours by it. lastIndex is one less than the
// count, and each value is 0, which marks no entry as reserved.
ColorLookupTable** tableOf(std::initializer_list<RGBTriple> colors) {
  ColorLookupTable** table = newColorTable(static_cast<int>(colors.size()));
  (*table)->seed = NewColorSeed();
  (*table)->lastIndex = static_cast<std::int16_t>(colors.size() - 1);
  std::size_t i = 0;
  for (const RGBTriple& color : colors) (*table)->entries[i++] = {0, color};
  return table;
}

}  // namespace

TEST(ColorTables, StandardOnesNeedNoResource) {
  struct Case {
    std::int16_t id;
    int entries;
    std::uint32_t seed;
    int index;
    RGBTriple color;
  };
  // In the table with id 8, the colours before the ramps step down by 0x3333, blue fastest: index
  // = 36 * red steps + 6 * green steps + blue steps. So 7 = 6 + 1 is one step down in green and
  // blue, and 214 = 180 + 30 + 4 leaves only a blue of 0x3333. The greens start at 225.
  const Case cases[] = {
      {1, 2, 1, 0, white},
      {2, 4, 2, 1, {0xACAC, 0xACAC, 0xACAC}},
      {4, 16, 4, 3, {0xDD6B, 0x08C2, 0x06A2}},
      {5, 16, 5, 2, {0x7FFE, 0, 0}},
      {8, 256, 8, 7, {0xFFFF, 0xCCCC, 0xCCCC}},
      {8, 256, 8, 214, {0, 0, 0x3333}},
      {8, 256, 8, 225, {0, 0xEEEE, 0}},
      {8, 256, 8, 255, black},
      {9, 256, 9, 245, {0x6EEE, 0x6EEE, 0x6EEE}},
      {33, 2, 1, 1, black},
      {36, 16, 36, 1, {0xEEEE, 0xEEEE, 0xEEEE}},
      {40, 256, 40, 255, black},
      {127, 8, 127, 7, white},
  };
  for (const Case& each : cases) {
    SCOPED_TRACE(each.id);
    ColorLookupTable** table = GetColorTableResource(each.id);
    ASSERT_TRUE(table);
    EXPECT_EQ(GetDrawingError(), noError);
    EXPECT_EQ((*table)->lastIndex, each.entries - 1);
    EXPECT_EQ((*table)->seed, each.seed);
    EXPECT_EQ((*table)->entries[each.index].color, each.color);
    DisposeColorTable(table);
  }
  // An unknown id gives null and sets the error; it does not fall back on another table.
  for (const std::int16_t id : {0, 3, 128, -1}) {
    EXPECT_FALSE(GetColorTableResource(id));
    EXPECT_EQ(GetDrawingError(), noColorTableError);
  }
}

TEST(ColorTables, HaveTheHighlightColorWhenAsked) {
  ASSERT_EQ(globals().highlightColor, (RGBTriple{0x3333, 0xFFFF, 0xFFFF}));
  const struct {
    std::int16_t id;
    int index;
    RGBTriple color;
  } cases[] = {{66, 1, {0x7FFF, 0x7FFF, 0x7FFF}},
               {66, 2, {0x3333, 0xFFFF, 0xFFFF}},
               {68, 7, {0x1ABA, 0xD5A9, 0xF57F}}};  // between a blue and the highlight colour
  for (const auto& each : cases) {
    ColorLookupTable** table = GetColorTableResource(each.id);
    // These tables depend on the current highlight colour, so they carry a new seed and not a
    // fixed one like the standard tables.
    EXPECT_GE((*table)->seed, 1023u);
    EXPECT_EQ((*table)->entries[each.index].color, each.color) << each.id;
    DisposeColorTable(table);
  }
  EXPECT_EQ(globals().highlightColor, (RGBTriple{0x3333, 0xFFFF, 0xFFFF}));
}

TEST(ColorTables, SeedsNeverRepeatAndStayOffTheStandardOnes) {
  std::set<std::uint32_t> seeds;
  for (int i = 0; i < 100; ++i) EXPECT_TRUE(seeds.insert(NewColorSeed()).second);
  // The standard tables tested above have seeds up to 127, so new ones from 1023 on cannot meet
  // them.
  EXPECT_GE(*seeds.begin(), 1023u);
}

TEST(ColorMatching, PacksDirectColors) {
  const RGBTriple color{0x1234, 0x5678, 0x9ABC};
  RGBTriple back;
  {
    const World world(32);
    EXPECT_EQ(ColorToPixelValue(&white), 0xFFFFFFu);
    // Each component keeps its high byte: 0x12, 0x56, 0x9A. On the way back the byte is repeated,
    // 0x12 to 0x1212, so that 0xFF becomes full 0xFFFF.
    EXPECT_EQ(ColorToPixelValue(&color), 0x12569Au);
    PixelIndexToColor(0x12569A, &back);
    EXPECT_EQ(back, (RGBTriple{0x1212, 0x5656, 0x9A9A}));
  }
  const World world(16);
  EXPECT_EQ(ColorToPixelValue(&white), 0x7FFFu);
  PixelIndexToColor(0x7FFF, &back);
  EXPECT_EQ(back, white);
  // The value 1 in each of three five-bit fields. The bits are repeated to fill 16: 00001 00001
  // 00001 0 is 0x0842.
  PixelIndexToColor(0x421, &back);
  EXPECT_EQ(back, (RGBTriple{0x0842, 0x0842, 0x0842}));
  EXPECT_TRUE(IsRealizableColor(&color));
}

TEST(ColorMatching, FindsEveryEntryOfItsTable) {
  for (const FourCharacterCode format : {1, 2, 4, 8, 33, 34, 36, 40}) {
    SCOPED_TRACE(format);
    const World world(format);
    for (int i = 0; i <= (*world.colors())->lastIndex; ++i) {
      const RGBTriple color = (*world.colors())->entries[i].color;
      const std::uint32_t value = ColorToPixelValue(&color);
      // Compares colours and not indices, since a table may hold the same colour twice and either
      // entry is right.
      EXPECT_EQ((*world.colors())->entries[value].color, color) << i;
    }
  }
}

TEST(ColorMatching, StaysNearTheNearestEntry) {
  const World world(8);
  // A fixed start value gives the same 2000 colours on each run.
  std::mt19937 random(3);
  for (int i = 0; i < 2000; ++i) {
    const RGBTriple color{static_cast<std::uint16_t>(random()),
                          static_cast<std::uint16_t>(random()),
                          static_cast<std::uint16_t>(random())};
    // The sum of the differences in the three components. A cell is 0x10000 / 16 = 0x1000 wide in
    // each, which makes 0x3000 for all three, the allowance below.
    const auto distance = [&](const ColorEntry& entry) {
      return std::abs(entry.color.red - color.red) + std::abs(entry.color.green - color.green) +
             std::abs(entry.color.blue - color.blue);
    };
    int nearest = INT_MAX;
    for (const ColorEntry& each : entriesOf(world.colors()))
      nearest = std::min(nearest, distance(each));
    // Cells have 16 levels a component: the answer is off by a cell or so.
    EXPECT_LE(distance((*world.colors())->entries[ColorToPixelValue(&color)]), nearest + 0x3000);
  }
}

TEST(InverseTables, KeepEntriesThatShareACellApart) {
  // Both have the same highest five bits in each component: 0xF8 and 0xFF start with 11111, and
  // 0x01 starts with zeros. They therefore share a cell at resolutions 3, 4 and 5.
  const RGBTriple nearlyRed{0xF800, 0x0100, 0}, red{0xFFFF, 0, 0};
  ColorLookupTable** colors = tableOf({white, red, nearlyRed, black});
  InverseColorTable** inverse = newInverseTable();
  for (const std::int16_t resolution : {3, 4, 5}) {
    BuildInverseTable(colors, inverse, resolution);
    ASSERT_EQ(GetDrawingError(), noError);
    EXPECT_EQ((*inverse)->seed, (*colors)->seed);
    const InverseTableTail& tail = tailOf(**inverse);
    EXPECT_EQ(tail.sharedCells, 1);
    // The cell holds the first of the two, entry 1, and the links form a ring, 1 to 2 and back to
    // 1, through which a search reaches the other.
    EXPECT_EQ((*inverse)->cells[cellOf(red, resolution)], 1);
    EXPECT_EQ(tail.links[1], 2);
    EXPECT_EQ(tail.links[2], 1);
  }
  BuildInverseTable(colors, inverse, 6);
  EXPECT_EQ(GetDrawingError(), inverseResolutionError);
  DisposeColorTable(colors);
  DestroyHandle(asHandle(inverse));
}

TEST(InverseTables, LeaveOutReservedEntriesAndThoseBeyondAByte) {
  ColorLookupTable** colors = newColorTable(300);
  (*colors)->lastIndex = 299;
  for (std::size_t i = 0; i < 300; ++i)
    (*colors)->entries[i] = {0, {static_cast<std::uint16_t>(i * 200), 0, 0xFFFF}};
  (*colors)->entries[7].value = 0x40;
  InverseColorTable** inverse = newInverseTable();
  BuildInverseTable(colors, inverse, 5);
  const std::uint8_t* cells = (*inverse)->cells;
  // There are 2 to the power of 15 cells, five bits for each component, and each is one byte.
  // Entry 7 is reserved through its value 0x40. Entry 263 would also read as 7 if its index were
  // cut to a byte, so a count of 0 rules out both.
  EXPECT_EQ(std::count(cells, cells + 32768, 7), 0);
  DisposeColorTable(colors);
  DestroyHandle(asHandle(inverse));
}

TEST(InverseTables, MapGreysByBrightness) {
  const World world(36);
  EXPECT_EQ(ColorToPixelValue(&black), 15u);
  EXPECT_EQ(ColorToPixelValue(&white), 0u);
  // Of 15 steps, 9/16 is about 8.4, so step 8 is nearest. The index counts down from white at 0:
  // 15 - 8 = 7.
  const RGBTriple green{0, 0xFFFF, 0};  // 9/16 of white
  EXPECT_EQ(ColorToPixelValue(&green), 7u);

  // No black and no white: the darkest and the brightest stand in.
  ColorLookupTable** greys =
      tableOf({{0x4000, 0x4000, 0x4000}, {0x9000, 0x9000, 0x9000}, {0x6000, 0x6000, 0x6000}});
  const World few(2, {0, 0, 8, 8}, greys);
  DisposeColorTable(greys);
  EXPECT_EQ(ColorToPixelValue(&black), 0u);
  EXPECT_LE(ColorToPixelValue(&white), 2u);
}

TEST(ColorProcedures, AnswerBeforeTheTable) {
  const World world(8);
  // It writes 77 for each colour but accepts only a red of 0x1111. White must still come out as 0,
  // so the value counts only if the procedure returns nonzero.
  const ColorSearchProc search = [](RGBTriple* color, std::uint32_t* value) -> std::uint8_t {
    *value = 77;
    return color->red == 0x1111;
  };
  const ColorComplementProc complement = [](RGBTriple* color) -> std::uint8_t {
    color->red = 5;
    return 1;
  };
  AddColorSearchProc(search);
  AddColorComplementProc(complement);
  RGBTriple color{0x1111, 0, 0};
  EXPECT_EQ(ColorToPixelValue(&color), 77u);
  EXPECT_EQ(ColorToPixelValue(&white), 0u);
  ComplementColor(&color);
  EXPECT_EQ(color.red, 5);
  RemoveColorSearchProc(search);
  RemoveColorComplementProc(complement);
  // Without the procedures each component is subtracted from 0xFFFF: 0x1111 gives 0xEEEE, 0 gives
  // 0xFFFF and 0xFFFF gives 0.
  color = {0x1111, 0, 0xFFFF};
  EXPECT_NE(ColorToPixelValue(&color), 77u);
  ComplementColor(&color);
  EXPECT_EQ(color, (RGBTriple{0xEEEE, 0xFFFF, 0}));
}

TEST(DeviceEntries, AreProtectedReservedAndSet) {
  const World world(4);
  ColorEntry entry{0, {1, 2, 3}};
  ProtectDeviceEntry(3, 1);
  EXPECT_EQ(GetDrawingError(), noError);
  ProtectDeviceEntry(3, 1);
  EXPECT_EQ(GetDrawingError(), colorProtectedError);
  // The second argument is the count less one, so 0 sets a single entry.
  SetDeviceEntries(3, 0, &entry);
  EXPECT_EQ(GetDrawingError(), colorProtectedError);
  ProtectDeviceEntry(3, 0);
  SetDeviceEntries(3, 0, &entry);
  EXPECT_EQ(GetDrawingError(), noError);
  EXPECT_EQ((*world.colors())->entries[3].color, entry.color);

  SetDeviceClientId(9);
  ReserveDeviceEntry(5, 1);
  // The owner's id sits in the high byte and 0x40 marks the entry as reserved: 0x0940. Client 9
  // may still set it, client 8 may not.
  EXPECT_EQ((*world.colors())->entries[5].value, 9 << 8 | 0x40);
  SetDeviceEntries(5, 0, &entry);  // its own
  EXPECT_EQ(GetDrawingError(), noError);
  SetDeviceClientId(8);
  SetDeviceEntries(5, 0, &entry);
  EXPECT_EQ(GetDrawingError(), colorProtectedError);
  ReserveDeviceEntry(16, 1);
  EXPECT_EQ(GetDrawingError(), colorIndexError);
  // Two entries, 15 and 16, and the second lies beyond the 16 of this table.
  SetDeviceEntries(15, 1, &entry);
  EXPECT_EQ(GetDrawingError(), colorIndexError);
}

TEST(DeviceEntries, AreSavedAndRestoredByTheirIndices) {
  const World world(8);
  // Laid out like a ColorEntryRequest: the last position, then the indices. Index 999 does not
  // exist in a table of 256; saving reports it and overwrites it with -1, but still saves the
  // others.
  struct {
    std::int16_t last = 2, indices[3] = {200, 999, 70};
  } list;
  auto* request = reinterpret_cast<ColorEntryRequest*>(&list);
  const RGBTriple at200 = (*world.colors())->entries[200].color;
  const RGBTriple at70 = (*world.colors())->entries[70].color;
  ColorLookupTable** saved = newColorTable(1);
  SaveDeviceEntries(nullptr, saved, request);
  EXPECT_EQ(GetDrawingError(), colorIndexError);
  EXPECT_EQ(list.indices[1], -1);
  EXPECT_EQ((*saved)->entries[0].color, at200);

  // Entries 0 and 2 are positions in the request, not indices it names. If restoring went by
  // position it would change entry 0, which must keep its new colour. The -1 is passed over
  // without an error.
  for (const int i : {0, 2, 70, 200}) (*world.colors())->entries[i].color = {1, 1, 1};
  RestoreDeviceEntries(saved, nullptr, request);
  EXPECT_EQ(GetDrawingError(), noError);
  EXPECT_EQ((*world.colors())->entries[200].color, at200);
  EXPECT_EQ((*world.colors())->entries[70].color, at70);
  EXPECT_EQ((*world.colors())->entries[0].color, (RGBTriple{1, 1, 1}));
  DisposeColorTable(saved);
}

TEST(PortColors, AreConstantsOnOneBitPorts) {
  SetCurrentPort(nullptr);
  DrawingPort* defaultPort = GetCurrentPort(nullptr);
  DrawingPort port{};
  InitializeDrawingPort(&port);
  // Only blue reaches 0x8000, and 0x7FFF just misses it, so the colour is reduced to the blue
  // constant. Reading it back gives that constant's colour, not the one that was set.
  const RGBTriple bluish{0x1000, 0x7FFF, 0x8000};
  SetForegroundRGB(&bluish);
  EXPECT_EQ(port.foregroundValue, static_cast<std::uint32_t>(blueColor));
  RGBTriple color;
  GetForegroundRGB(&color);
  EXPECT_EQ(color, (RGBTriple{0, 0, 0xD400}));
  ReleaseDrawingPort(&port);
  // Initializing the port made it current; releasing it brings the default port back, so no
  // drawing call is left with a released port.
  EXPECT_EQ(GetCurrentPort(nullptr), defaultPort);

  const World world(32);
  SetForeColorConstant(redColor);
  EXPECT_EQ(world.port()->foregroundValue, 0xDD0806u);
  ColorLookupTable** table = tableOf({white, black});
  ComputeTablePixelValues(table, 4, 0);
  EXPECT_EQ((*table)->entries[0].value, 0xFFFF);
  DisposeColorTable(table);

  const World indexed(8);
  table = tableOf({white, {0x7FFF, 0, 0}, black});
  // Matched against its own colours, each entry finds itself, so the values are 0, 1 and 2 and not
  // indices of the device's table.
  ComputeTablePixelValues(table, 0, 1);  // inside the table, at the device's resolution
  EXPECT_EQ(GetDrawingError(), noError);
  for (const int i : {0, 1, 2}) EXPECT_EQ((*table)->entries[i].value, i);
  DisposeColorTable(table);
}
