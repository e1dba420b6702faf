/*
 * Checks reading pixel patterns, colour tables and colour cursors from resource bytes, and who
 * owns the handles that result. StoredPattern builds a big-endian resource whose offsets each test
 * can override, to get a direct pattern, a cursor with a longer header or a damaged one. The bytes
 * go either straight to readPixelPattern or through a resource file that is closed and opened
 * again. What was read is then inspected and disposed by the test itself.
 */
#include "drawing/ports/pixel_maps.h"

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <vector>

#include "drawing/ports/drawing_state.h"
#include "storage/byte_order.h"
#include "support/temporary_folder.h"

using namespace lumenfold;

namespace {

using Bytes = std::vector<std::uint8_t>;

/// A resource of 2 x 2 pixels of 8 bits with two colours, or of 16 bits without a table.
struct StoredPattern {
  // The parts follow one another: a header of 28 bytes, a map of 50 up to 78, 4 bytes of pixels up
  // to 82, then a table of 8 + 2 * 8 bytes that ends at 106. A direct pattern's 8 bytes of pixels
  // run into the table's place, which it leaves unused.
  std::uint32_t header = 28, mapOffset = 28, dataOffset = 78;
  std::uint32_t tableOffset = 82;
  bool direct = false;
  std::int16_t lastIndex = 1;

  Bytes bytes() const {
    Bytes result(header + 50 + 4 + 8 + 16);
    BigEndianWriter out(result);
    out.u16(1);
    out.u32(mapOffset);
    out.u32(dataOffset);
    out.u32(0);
    out.u16(0);
    out.u32(0);
    out.u32(0x01020304);
    out.u32(0x05060708);
    out.seek(mapOffset);
    out.u32(0);
    out.u16(0x8000 | (direct ? 4 : 2));
    for (const std::uint16_t edge : {0, 0, 2, 2}) out.u16(edge);
    out.zeros(16);
    out.u16(direct ? 16 : 0);
    out.u16(direct ? 16 : 8);
    out.zeros(8);
    out.u32(tableOffset);
    out.u32(0);
    out.seek(dataOffset);
    for (const std::uint8_t pixel : {1, 0, 0, 1}) out.u8(pixel);
    if (direct) return result;
    out.seek(tableOffset);
    out.u32(5);
    out.u16(0);
    out.i16(lastIndex);
    for (const std::uint16_t word : {0, 1, 2, 3, 1, 4, 5, 6}) out.u16(word);
    return result;
  }
};

}  // namespace

TEST(PixelPatterns, ReadIndexedAndDirectPixels) {
  PixelPattern** pattern = readPixelPattern(StoredPattern{}.bytes());
  ASSERT_TRUE(pattern);
  EXPECT_EQ((*pattern)->oneBitPattern, (BitPattern8{{1, 2, 3, 4, 5, 6, 7, 8}}));
  EXPECT_EQ((*(*pattern)->map)->bounds, (Rectangle{0, 0, 2, 2}));
  EXPECT_EQ(GetHandleLength((*pattern)->data), 4);
  EXPECT_EQ(static_cast<std::uint8_t*>(*(*pattern)->data)[3], 1);
  ColorLookupTable** colors = (*(*pattern)->map)->colorTable;
  // The stored seed is 5, so reading must have given the table a new one.
  EXPECT_GE((*colors)->seed, 1023u);
  EXPECT_EQ((*colors)->entries[1].color, (RGBTriple{4, 5, 6}));
  DisposePixelPattern(pattern);

  PixelPattern** direct = readPixelPattern(StoredPattern{.tableOffset = 0, .direct = true}.bytes());
  ASSERT_TRUE(direct);
  EXPECT_FALSE((*(*direct)->map)->colorTable);
  EXPECT_EQ(GetHandleLength((*direct)->data), 8);
  PixelPattern** copy = NewPixelPattern();
  CopyPixelPattern(direct, copy);
  EXPECT_EQ((*(*copy)->map)->pixelSize, 16);
  DisposePixelPattern(copy);
  DisposePixelPattern(direct);
}

TEST(PixelPatterns, RefuseDamagedResources) {
  // The map at 70 would end at 120, past the 106 bytes. A last index of 300 asks for 301 entries,
  // far more than are stored, and -2 lies below the -1 that would mean an empty table.
  const StoredPattern cases[] = {
      {.mapOffset = 70},  // its end lies behind the resource's
      {.dataOffset = 90}, {.tableOffset = 108}, {.lastIndex = 300}, {.lastIndex = -2},
  };
  for (const StoredPattern& each : cases) {
    EXPECT_FALSE(readPixelPattern(each.bytes()));
    EXPECT_NE(GetDrawingError(), noError);
  }
  Bytes bytes = StoredPattern{}.bytes();
  // The table ends with the resource's last byte, so the loss of even one byte must be noticed.
  while (!bytes.empty()) {
    bytes.pop_back();
    EXPECT_FALSE(readPixelPattern(Bytes(bytes)));
  }
}

TEST(DrawingResources, AreTheCallersOwn) {
  const TemporaryFolder folder;
  const CountedString path(folder.path("colours"));
  CreateResourceFileByName(path);
  ResourceFileRef file = OpenResourceFileByName(path);
  ColorLookupTable** colors = GetColorTableResource(4);
  AddResourceToCurrentFile(asHandle(colors), "clut"_4cc, 200, CountedString());
  // The call hands out a copy, so disposing it must leave the handle that now belongs to the file
  // intact.
  DisposeColorTable(GetColorTableResource(200));  // the file has yet to save its own
  const auto add = [](const Bytes& bytes, FourCharacterCode type) {
    Handle data;
    NewHandleFromBytes(bytes.data(), &data, static_cast<std::int32_t>(bytes.size()));
    AddResourceToCurrentFile(data, type, 7, CountedString());
  };
  add(StoredPattern{}.bytes(), "ppat"_4cc);
  // The cursor's 96 byte header moves each offset up by 68. Its image starts at 20, where the
  // pattern's bytes are written; image and mask take 32 bytes each, which puts the hot spot at 84.
  Bytes cursorBytes =
      StoredPattern{.header = 96, .mapOffset = 96, .dataOffset = 146, .tableOffset = 150}.bytes();
  constexpr PointVH hotSpot{3, 5};
  std::memcpy(&cursorBytes[84], &hotSpot, sizeof hotSpot);  // in host order outside the file
  add(cursorBytes, "crsr"_4cc);
  CloseResourceFile(file);

  file = OpenResourceFileByName(path);
  colors = GetColorTableResource(200);
  PixelPattern** read = GetPixelPatternResource(7);
  EXPECT_FALSE(GetPixelPatternResource(8));
  ColorCursor** cursor = GetColorCursorResource(7);
  EXPECT_FALSE(GetColorCursorResource(8));
  // Closing the file releases its own resources; the table, pattern and cursor read before must
  // outlive it.
  CloseResourceFile(file);
  ASSERT_TRUE(colors);
  EXPECT_GE((*colors)->seed, 1023u);
  EXPECT_EQ((*colors)->lastIndex, 15);
  EXPECT_EQ((*colors)->entries[3].color, (RGBTriple{0xDD6B, 0x08C2, 0x06A2}));
  DisposeColorTable(colors);
  ASSERT_TRUE(read);
  EXPECT_EQ((*(*read)->map)->bounds, (Rectangle{0, 0, 2, 2}));
  DisposePixelPattern(read);
  ASSERT_TRUE(cursor);
  EXPECT_EQ((*cursor)->oneBitCursor.image[1], 2);
  EXPECT_EQ((*cursor)->oneBitCursor.hotSpot, hotSpot);
  DisposeColorCursor(cursor);
}

TEST(PixelMaps, KeepTheirOwnHandlesWhenCopied) {
  PixelMap **source = NewPixelMap(), **destination = NewPixelMap();
  const RGBTriple color{7, 8, 9};
  (*(*source)->colorTable)->entries[1].color = color;
  (*source)->pixelSize = 4;
  ColorLookupTable** colors = (*destination)->colorTable;
  CopyPixelMap(source, destination);
  // Contents are copied into the destination's existing table. Were the handle shared instead, the
  // two disposals below would free it twice.
  EXPECT_EQ((*destination)->colorTable, colors);
  EXPECT_EQ((*colors)->entries[1].color, color);
  EXPECT_EQ((*destination)->pixelSize, 4);
  DisposePixelMap(source);
  DisposePixelMap(destination);
}
