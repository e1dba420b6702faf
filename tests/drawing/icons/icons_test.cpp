/*
 * Draws icons into small offscreen worlds and reads back single pixels to find out which image was
 * chosen, where it landed and how it was changed. Families are built in memory from members filled
 * with one known colour index, or come from resources compiled out of text during the test. The
 * same families then answer questions about hits, caches and labels, and colour icons are tried
 * both whole and damaged. A World has to exist before anything is drawn or read, as drawing goes
 * to its port. At the end, pictures are recorded and played back to compare them with direct
 * drawing.
 */
#include "drawing/icons/icons.h"

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <string>
#include <vector>

#include "drawing/colors/colors.h"
#include "support/compiled_resources.h"
#include "support/plain_pixels.h"

using namespace lumenfold;
using plain::World;

namespace {

constexpr Rectangle page{0, 0, 64, 64};
constexpr RGBTriple white{0xFFFF, 0xFFFF, 0xFFFF}, blue{0x2222, 0x4444, 0xEEEE};

// The caller owns the new handle and must destroy it or give it to a family that is disposed of
// with its members.
Handle handleOf(const std::string& bytes) {
  Handle handle = nullptr;
  NewHandleFromBytes(bytes.data(), &handle, static_cast<std::int32_t>(bytes.size()));
  return handle;
}

// Takes h before v, while points and rectangles in braces have v first.
RGBTriple colorAt(int h, int v) {
  RGBTriple color;
  GetPixelColor(static_cast<std::int16_t>(h), static_cast<std::int16_t>(v), &color);
  return color;
}

std::size_t imageSize(int place, int depth) {
  // Relies on iconFamilyTypes running in threes, large, small and mini, with depths 1, 4 and 8 in
  // each. Place 4 at depth 4 is a small icon: 256 * 4 / 8 = 128 bytes.
  constexpr std::size_t pixels[] = {32 * 32, 16 * 16, 16 * 12};
  return pixels[place / 3] * static_cast<std::size_t>(depth) / 8;
}

/// A family whose colour members are full of one index each; one-bit members are black.
class Family {
 public:
  explicit Family(std::initializer_list<FourCharacterCode> types) {
    NewIconFamily(&family_);
    for (const FourCharacterCode type : types) {
      // The type has to be one of iconFamilyTypes; another would give a place past the end of the
      // size table.
      const auto place =
          static_cast<int>(std::ranges::find(iconFamilyTypes, type) - iconFamilyTypes);
      constexpr int depths[] = {1, 4, 8};
      const int depth = depths[place % 3];
      // A one-bit member holds two images, the icon and then its mask, so it is twice as long.
      const std::size_t size = imageSize(place, depth) * (depth == 1 ? 2 : 1);
      // One byte is two pixels of index 3 at 4 bits, but a single pixel of index 0x23 at 8 bits.
      // Different indexes let a test tell from the colour which member was drawn.
      const char fill = depth == 1 ? '\xFF' : depth == 4 ? '\x33' : '\x23';
      EXPECT_EQ(SetIconFamilyMember(handleOf(std::string(size, fill)), family_, type), noError);
    }
  }
  // The second argument asks for the members to go along with the family.
  ~Family() { DisposeIconFamily(family_, true); }
  Family(const Family&) = delete;
  operator IconFamily**() const { return family_; }

 private:
  IconFamily** family_;
};

/// As near as the standard tables come to each other's colours.
bool close(const RGBTriple& a, const RGBTriple& b) {
  // An eighth of the full range for each component. An exact comparison would fail where a colour
  // is replaced by the nearest one in another table.
  constexpr int limit = 0x2000;
  return std::abs(a.red - b.red) < limit && std::abs(a.green - b.green) < limit &&
         std::abs(a.blue - b.blue) < limit;
}

RGBTriple standardColor(std::int16_t depth, int index) {
  ColorLookupTable** table = GetColorTableResource(depth);
  // Copied out first, since the entry goes away with the table.
  const RGBTriple color = (*table)->entries[index].color;
  DisposeColorTable(table);
  return color;
}

}  // namespace

// ---- Families ----------------------------------------------------------------------------------

TEST(IconFamilies, DrawTheMemberThatSuitsSizeAndDevice) {
  struct Case {
    std::int16_t width, height;
    std::initializer_list<FourCharacterCode> members;
    FourCharacterCode format;
    int colors, index;  // the table and the place in it that shows; 1, 1: black
  };
  // Leaves out 'ics8' and 'icm4' on purpose, so that some cases have to settle for another depth.
  const std::initializer_list<FourCharacterCode> all = {
      "ICN#"_4cc, "icl4"_4cc, "icl8"_4cc, "ics#"_4cc, "ics4"_4cc, "icm#"_4cc, "icm8"_4cc};
  const Case cases[] = {
      {32, 32, all, 8, 8, 0x23},
      {32, 32, all, 32, 8, 0x23},
      {32, 32, all, 4, 4, 3},
      {32, 32, all, 2, 1, 1},
      {32, 32, all, 1, 1, 1},
      {20, 20, all, 8, 4, 3},      // small, which has no 8 bits
      {20, 10, all, 8, 8, 0x23},   // mini
      {40, 10, all, 32, 8, 0x23},  // large
      {48, 48, {"ics#"_4cc, "ics8"_4cc}, 32, 8, 0x23},
      {32, 32, {"ICN#"_4cc}, 32, 1, 1},
      {16, 16, {"ICN#"_4cc, "icl8"_4cc, "ics8"_4cc}, 8, 8, 0x23},  // no mask of its own: the large
                                                                   // one
  };
  for (const Case& each : cases) {
    SCOPED_TRACE(&each - cases);
    const World world(each.format, page);
    const Family family(each.members);
    EraseRectangle(&page);
    const Rectangle rect{5, 5, static_cast<std::int16_t>(5 + each.height),
                         static_cast<std::int16_t>(5 + each.width)};
    EXPECT_EQ(PlotIconFamily(&rect, 0, 0, family), noError);
    const RGBTriple expected = standardColor(static_cast<std::int16_t>(each.colors), each.index);
    EXPECT_TRUE(close(colorAt(5, 5), expected));
    // The opposite corners show that the image was stretched over the whole rectangle, and the
    // white pixels beside them that it went no further.
    EXPECT_TRUE(close(colorAt(rect.right - 1, rect.bottom - 1), expected));
    EXPECT_EQ(colorAt(rect.right, rect.bottom - 1), white);
    EXPECT_EQ(colorAt(4, 5), white);
  }
  // Colours alone are not enough: without a one-bit member there is no mask to draw through.
  const Family empty({"icl8"_4cc});
  const Rectangle rect{0, 0, 32, 32};
  EXPECT_EQ(PlotIconFamily(&rect, 0, 0, empty), noIconMemberError);
}

/// A member shorter than its image is as good as none.
TEST(IconFamilies, PassOverShortMembers) {
  const World world(32, page);
  const Family family({"ICN#"_4cc, "icl8"_4cc, "icl4"_4cc});
  Handle member = nullptr;
  GetIconFamilyMember(&member, family, "icl8"_4cc);
  // One byte short of 1024. The family holds this same handle, so it meets the short member at the
  // next drawing, which then takes 'icl4'.
  ResizeHandle(member, 32 * 32 - 1);
  EraseRectangle(&page);
  const Rectangle rect{0, 0, 32, 32};
  PlotIconFamily(&rect, 0, 0, family);
  // Compares the upper 8 bits, as a 32-bit port keeps no more of a component.
  EXPECT_EQ(colorAt(9, 9).red >> 8, standardColor(4, 3).red >> 8);
  GetIconFamilyMember(&member, family, "ICN#"_4cc);
  // Not even the first image of 128 bytes is whole. The sound 'icl4' cannot help, since the mask
  // is gone.
  ResizeHandle(member, 127);
  EXPECT_EQ(PlotIconFamily(&rect, 0, 0, family), noIconMemberError);
  const Handle icon = handleOf(std::string(127, '\xFF'));
  EraseRectangle(&page);
  DrawMonochromeIcon(&rect, icon);
  EXPECT_EQ(PlotIconHandle(&rect, 0, 0, icon), noIconMemberError);
  // One look covers both calls before it: neither the void one nor the one that reports an error
  // may leave a mark.
  EXPECT_EQ(colorAt(9, 9), white);
  DestroyHandle(icon);
}

TEST(IconFamilies, ComeFromResourcesThatStayWithTheirFile) {
  // Eight black pixels and 24 white ones make 4 bytes. The 32 rows are used twice, for image and
  // mask, which gives the 256 bytes expected below.
  const std::string row = " \"########........................\"";
  std::string rows;
  for (int i = 0; i < 32; ++i) rows += row;
  const CompiledResources file("data 'ICN#' 200 { pixels" + rows + rows + " }\n" +
                               "data 'ics#' 200 { pixels \"#\" }\ndata 'icl8' 201 { 00 }");
  IconFamily** family = nullptr;
  ASSERT_EQ(GetIconFamily(&family, 200, iconSelector::all), noError);
  Handle large = nullptr, small = nullptr;
  GetIconFamilyMember(&large, family, "ICN#"_4cc);
  GetIconFamilyMember(&small, family, "ics#"_4cc);
  EXPECT_TRUE(large);
  EXPECT_FALSE(small);  // 'icl4' came before it, and there is none
  EXPECT_EQ(DisposeIconFamily(family, true), noError);
  // Disposing of the family must spare handles that belong to a resource file. Loading the
  // resource again has to give the same handle, still at its full length.
  EXPECT_EQ(LoadResourceById("ICN#"_4cc, 200), large);
  EXPECT_EQ(GetHandleLength(large), 256);

  const World world(8, page);
  EraseRectangle(&page);
  const Rectangle rect{0, 0, 32, 32};
  EXPECT_EQ(PlotIconFromResource(&rect, 0, 0, 200), noError);
  EXPECT_EQ(colorAt(7, 31), RGBTriple{});
  EXPECT_EQ(colorAt(8, 31), white);
  EXPECT_EQ(PlotIconFromResource(&rect, 0, 0, 199), noIconMemberError);
}

TEST(IconFamilies, HaveLabelsAndKnowTheirTypes) {
  const Family family({"ICN#"_4cc, "icl8"_4cc});
  EXPECT_EQ(SetIconFamilyLabel(family, 8), parameterError);
  EXPECT_EQ(SetIconFamilyLabel(nullptr, 1), parameterError);
  EXPECT_EQ(SetIconFamilyLabel(family, 2), noError);
  EXPECT_EQ(GetIconFamilyLabel(family), 2);
  Handle member = nullptr;
  EXPECT_EQ(GetIconFamilyMember(&member, family, "ICON"_4cc), parameterError);
  std::vector<FourCharacterCode> seen;
  // The function takes no captures, so the vector travels as a number in data. It is called even
  // for 'ics#', which this family lacks, and its result of -7 ends the walk before the mini
  // member.
  ForEachIconFamilyMember(
      family, iconSelector::large8 | iconSelector::small1 | iconSelector::mini4,
      [](FourCharacterCode type, Handle*, Word data) -> ErrorCode {
        reinterpret_cast<std::vector<FourCharacterCode>*>(data)->push_back(type);
        return type == "ics#"_4cc ? -7 : 0;
      },
      reinterpret_cast<Word>(&seen));
  EXPECT_EQ(seen, (std::vector{"icl8"_4cc, "ics#"_4cc}));

  // Its label tints it, unless the call names another one.
  const World world(32, page);
  const Rectangle rect{0, 0, 32, 32};
  const RGBTriple plainColor = standardColor(8, 0x23);
  // Label 2 is the family's own and is used when the transform names none; label 5 in the
  // transform takes its place.
  for (const int label : {2, 5}) {
    PlotIconFamily(&rect, 0, label == 2 ? std::int16_t{0} : iconTransform::labelled(label), family);
    RGBTriple tint;
    CountedString name;
    EXPECT_EQ(GetIconLabel(static_cast<std::int16_t>(label), &tint, name), noError);
    EXPECT_FALSE(name.view().empty());
    // The product of two 16-bit components has 32 bits, and the shift keeps the top 8: 0x8000
    // times 0x8000 gives 0x40. The wider type is needed because the product can exceed an int.
    EXPECT_EQ(colorAt(3, 3).red >> 8, plainColor.red * std::uint64_t{tint.red} >> 24);
    EXPECT_EQ(colorAt(3, 3).blue >> 8, plainColor.blue * std::uint64_t{tint.blue} >> 24);
  }
  EXPECT_EQ(GetIconLabel(8, nullptr, nullptr), parameterError);
}

TEST(IconFamilies, KeepTheStandardColorsWhenAFileHasOthers) {
  const World world(32, page);
  const Family family({"ICN#"_4cc, "icl8"_4cc});
  const Rectangle rect{0, 0, 32, 32};
  // Has to be read before the file below is opened, because that file has its own table under the
  // same number.
  const RGBTriple standard = standardColor(8, 0x23);
  RGBTriple tint;
  GetIconLabel(6, &tint, nullptr);
  // The last short is the index of the last entry, so 0xFFFF, or -1, makes a table without
  // entries. A label worked out from it would have no colours to tint.
  const CompiledResources file("data 'clut' 8 { longs 0 shorts 0 0xFFFF }");
  PlotIconFamily(&rect, 0, iconTransform::labelled(6), family);
  EXPECT_EQ(colorAt(3, 3).red >> 8, standard.red * std::uint64_t{tint.red} >> 24);
}

TEST(IconCaches, LoadWhatDrawingNeedsOnce) {
  // The loader is a plain function and cannot capture, so the list is static. It is cleared
  // because it outlives the test when tests are repeated in one process.
  static std::vector<FourCharacterCode> loaded;
  loaded.clear();
  const IconLoader load = [](FourCharacterCode type, Word data) -> Handle {
    EXPECT_EQ(data, 77);
    loaded.push_back(type);
    // The 128 bytes suit both types asked for: 'ics4' needs all of them, 'ics#' the first 64.
    return type == "ics8"_4cc ? nullptr
                              : handleOf(std::string(64, '\x44') + std::string(64, '\x44'));
  };
  const World world(8, page);
  IconCache** cache = nullptr;
  ASSERT_EQ(NewIconCache(&cache, load, 77), noError);
  // A cache can be passed wherever a family is expected, with the same handle.
  auto** family = reinterpret_cast<IconFamily**>(cache);
  const Rectangle rect{0, 0, 16, 16};
  EXPECT_EQ(LoadIconCache(&rect, 0, 0, cache), noError);
  // The mask comes first, then the deepest image for the port. The loader has no 'ics8', so 'ics4'
  // is asked for in its place.
  EXPECT_EQ(loaded, (std::vector{"ics#"_4cc, "ics8"_4cc, "ics4"_4cc}));
  loaded.clear();
  EXPECT_EQ(PlotIconFamily(&rect, 0, 0, family), noError);
  // What was loaded stays in the cache, but a refusal is not remembered, so 'ics8' is asked for
  // again at each drawing.
  EXPECT_EQ(loaded, std::vector{"ics8"_4cc});  // there was none
  Word data = 0;
  EXPECT_EQ(GetIconCacheData(cache, &data), noError);
  EXPECT_EQ(data, 77);
  EXPECT_EQ(GetIconCacheData(cache, nullptr), parameterError);
  DisposeIconFamily(family, true);

  const Family plainFamily({"ICN#"_4cc});
  // The cast compiles for an ordinary family too, so the cache calls have to recognise by
  // themselves that this is none.
  auto** notACache = reinterpret_cast<IconCache**>(static_cast<IconFamily**>(plainFamily));
  EXPECT_EQ(LoadIconCache(&rect, 0, 0, notACache), parameterError);
  EXPECT_EQ(SetIconCacheLoader(notACache, load), parameterError);
}

// ---- Looks and places --------------------------------------------------------------------------

TEST(IconLooks, AreMadeOfTheOneBitImageWithoutColors) {
  // In a port of one bit, each row of a black icon as hexadecimal digits of its first 16 pixels
  struct Case {
    std::int16_t transform;
    std::uint32_t first, second, third;
  };
  // Disabled keeps every other pixel, shifted by one from row to row. Offline lays black dots over
  // the icon, which cannot be seen on black. Open leaves the outline, 0x8001 being the first and
  // last pixel, and selected turns black into white.
  const Case cases[] = {{0, 0xFFFF, 0xFFFF, 0xFFFF},
                        {iconTransform::disabled, 0xAAAA, 0x5555, 0xAAAA},
                        {iconTransform::offline, 0xFFFF, 0xFFFF, 0xFFFF},
                        {iconTransform::open, 0xFFFF, 0x8001, 0x8001},
                        {iconTransform::selected, 0, 0, 0}};
  const Family family({"ics#"_4cc});
  const Rectangle rect{0, 0, 16, 16};
  for (const Case& each : cases) {
    SCOPED_TRACE(each.transform);
    const World world(1, page);
    EraseRectangle(&page);
    PlotIconFamily(&rect, 0, each.transform, family);
    const auto row = [&](int v) {
      // The pixel at h = 0 ends up in the highest of 16 bits, so the number reads from left to
      // right like the row.
      std::uint32_t bits = 0;
      for (int h = 0; h < 16; ++h) bits = bits << 1 | world.pixels().get(h, v);
      return bits;
    };
    EXPECT_EQ(row(0), each.first);
    EXPECT_EQ(row(1), each.second);
    EXPECT_EQ(row(2), each.third);
  }
}

TEST(IconLooks, AreColoredWithSixteenColorsWhenNoneHasToChange) {
  const World world(4, page);
  const Family family({"ICN#"_4cc, "icl4"_4cc});
  const Rectangle rect{0, 0, 32, 32};
  PlotIconFamily(&rect, 0, iconTransform::offline, family);
  // Exact equality works here, unlike in the tests that use close, because image and port both
  // have the 4-bit standard colours.
  EXPECT_EQ(colorAt(1, 0), standardColor(4, 3));  // between its dots
  EXPECT_EQ(colorAt(0, 0), RGBTriple{});
}

TEST(IconLooks, KeepThePortsColorsAndPen) {
  const World world(32, page);
  const Family family({"ICN#"_4cc, "icl8"_4cc});
  SetForegroundRGB(&blue);
  // A copy, not a reference, as the drawing works on the port itself.
  const DrawingPort before = *world.port();
  // Larger than the 32 x 32 icon, so the stretched drawing has to put things back as well.
  const Rectangle rect{0, 0, 40, 40};
  for (const int transform : {0, 1, 2, 3, 0x4000, 0x4103}) {
    PlotIconFamily(&rect, 0, static_cast<std::int16_t>(transform), family);
    EXPECT_EQ(world.port()->foregroundColor, blue);
    EXPECT_EQ(world.port()->foregroundValue, before.foregroundValue);
    EXPECT_EQ(world.port()->backgroundValue, before.backgroundValue);
    EXPECT_EQ(world.port()->penMode, before.penMode);
  }
}

TEST(IconPlaces, FollowTheAlignmentOfWhatShows) {
  // The mask has one block of 4 x 8 pixels, at (10, 2)
  std::string bits(128, '\0');
  // Byte 1 of a row covers columns 8 to 15, and 0x3C sets the middle four, 10 to 13.
  for (int v = 2; v < 10; ++v) bits[static_cast<std::size_t>(v) * 4 + 1] = 0x3C;
  const Handle icon = handleOf(bits + bits);
  struct Case {
    std::int16_t alignment, left, top;
  };
  using namespace iconAlignment;
  // The visible block is what gets aligned, not the 32 x 32 image. Centred, it goes to (32 - 4) /
  // 2 = 14 and (32 - 8) / 2 = 12; at the right and bottom edges, to 28 and 24. Without alignment
  // it keeps its own place.
  const Case cases[] = {{0, 10, 2},           {top, 10, 0},          {bottom, 10, 24},
                        {left, 0, 2},         {right, 28, 2},        {middle | center, 14, 12},
                        {top | right, 28, 0}, {bottom | left, 0, 24}};
  const Rectangle rect{20, 20, 52, 52};
  for (const Case& each : cases) {
    SCOPED_TRACE(each.alignment);
    const World world(32, page);
    EraseRectangle(&page);
    PlotIconHandle(&rect, each.alignment, 0, icon);
    const int h = 20 + each.left, v = 20 + each.top;
    // Two opposite corners of the block are black and the pixels just outside its four sides
    // white, which fixes both its place and its size.
    EXPECT_EQ(colorAt(h, v), RGBTriple{});
    EXPECT_EQ(colorAt(h + 3, v + 7), RGBTriple{});
    EXPECT_EQ(colorAt(h - 1, v), white);
    EXPECT_EQ(colorAt(h, v - 1), white);
    EXPECT_EQ(colorAt(h + 4, v), white);
    EXPECT_EQ(colorAt(h, v + 8), white);
  }
  DestroyHandle(icon);
}

TEST(IconHits, AskTheMask) {
  // A ring: what it surrounds belongs to it, as its mask is worked out
  std::string ring(32, '\0');
  for (int v = 4; v < 12; ++v) {
    // Rows 4 and 11 are filled from column 4 to 11; the rows between have those two columns alone.
    // The 32 bytes are just an image, so the mask has to be derived from it.
    ring[static_cast<std::size_t>(v) * 2] = v == 4 || v == 11 ? 0x0F : 0x08;
    ring[static_cast<std::size_t>(v) * 2 + 1] = v == 4 || v == 11 ? '\xF0' : 0x10;
  }
  IconFamily** family = nullptr;
  NewIconFamily(&family);
  SetIconFamilyMember(handleOf(ring), family, "ics#"_4cc);
  for (const std::int16_t scale : {1, 3}) {
    SCOPED_TRACE(scale);
    // Turns an icon coordinate into a page coordinate. At scale 3, column 12 is at 136.
    const auto at = [scale](int x) { return static_cast<std::int16_t>(100 + x * scale); };
    const Rectangle rect{at(0), at(0), at(16), at(16)};
    ScanRegion** region = NewEmptyRegion();
    EXPECT_EQ(IconFamilyToRegion(region, &rect, 0, family), noError);
    // A filled square and no ring: the hollow counts, so the region is a plain rectangle of its
    // smallest size.
    EXPECT_EQ((*region)->box, (Rectangle{at(4), at(4), at(12), at(12)}));
    EXPECT_EQ((*region)->size, rectangularRegionSize);
    DisposeRegionHandle(region);
    EXPECT_TRUE(PointInIconFamily({at(8), at(8)}, &rect, 0, family));
    EXPECT_FALSE(PointInIconFamily({at(3), at(8)}, &rect, 0, family));
    EXPECT_FALSE(PointInIconFamily({at(20), at(8)}, &rect, 0, family));
    // The first rectangle ends where column 4 begins and so misses the square; the second shares
    // one icon pixel with it. The third surrounds the whole icon, which also counts as a hit.
    const Rectangle corner{at(0), at(0), at(4), at(4)}, inside{at(3), at(3), at(5), at(5)},
        around{at(-1), at(-1), at(17), at(17)}, away{at(20), at(0), at(30), at(10)};
    EXPECT_FALSE(RectInIconFamily(&corner, &rect, 0, family));
    EXPECT_TRUE(RectInIconFamily(&inside, &rect, 0, family));
    EXPECT_TRUE(RectInIconFamily(&around, &rect, 0, family));
    EXPECT_FALSE(RectInIconFamily(&away, &rect, 0, family));
  }
  DisposeIconFamily(family, true);
}

/// A line one pixel wide stays when the icon shrinks, in colour too, and is hit where it shows.
TEST(IconHits, AreWhereASmallerIconIsDrawn) {
  std::string line(128, '\0');
  // Sets column 9. At half size that is column 4, and a reduction that took just the even columns
  // would lose the line.
  for (std::size_t v = 0; v < 32; ++v) line[v * 4 + 1] = 0x40;
  const World world(32, page);
  const Family family({"icl8"_4cc});
  SetIconFamilyMember(handleOf(line + line), family, "ICN#"_4cc);
  const Rectangle rect{0, 0, 16, 16};
  EraseRectangle(&page);
  PlotIconFamily(&rect, 0, 0, family);
  for (std::int16_t h = 0; h < 16; ++h) {
    // Drawing and hit testing are held to the same single column, so a click finds the icon
    // exactly where it is seen.
    EXPECT_EQ(colorAt(h, 7) != white, h == 4) << h;
    EXPECT_EQ(PointInIconFamily({7, h}, &rect, 0, family), h == 4) << h;
  }
}

// ---- Colour icons ------------------------------------------------------------------------------

namespace {

/// 4 x 2 pixels of 8 bits: 0 1 2 1 in the first row, 2 2 2 2 in the second. The mask leaves out the
/// last column, the one-bit image has the first column only.
std::string colorIcon(std::string_view mapRows = "0x8004", std::string_view maskBounds = "0 0 2 4",
                      std::string_view lastColor = "2") {
  // The parameters are the parts that later tests spoil: the row bytes of the pixel map with its
  // flag bit, the bounds of the mask, and the index of the last colour, 2 for three colours. The
  // defaults give an icon that is whole.
  std::string source = "data 'cicn' 128 { longs 0 shorts ";
  source += mapRows;
  source += " 0 0 2 4 0 0 longs 0 0x480000 0x480000 shorts 0 8 1 8 longs 0 0 0 longs 0 shorts 2 ";
  source += maskBounds;
  source +=
      " longs 0 shorts 2 0 0 2 4 longs 0 shorts 0xE000 0xE000 0x8000 0x8000 longs 0 shorts 0 ";
  source += lastColor;
  source +=
      " 0 0xFFFF 0xFFFF 0xFFFF 1 0x2222 0x4444 0xEEEE 2 0xCCCC 0x3333 0 bytes 0 1 2 1 2 2 2 2 }";
  return source;
}

}  // namespace

TEST(ColorIcons, ShowTheirColorsThroughTheirMask) {
  const CompiledResources file(colorIcon());
  ColorIconRecord** icon = GetColorIcon(128);
  ASSERT_TRUE(icon);
  constexpr RGBTriple red{0xCCCC, 0x3333, 0};
  constexpr RGBTriple image[2][4] = {{white, blue, red, blue}, {red, red, red, red}};
  const Rectangle rect{1, 1, 3, 5}, twice{10, 10, 14, 18};
  {
    const World world(32, page);
    EraseRectangle(&page);
    DrawColorIcon(&rect, icon);
    PlotColorIconTransformed(&twice, 0, iconTransform::selected, icon);
    for (int v = 0; v < 2; ++v) {
      for (int h = 0; h < 4; ++h) {
        // Column 3 stays white in both rows although the image has colours there, because the mask
        // is 0xE000, the first three columns.
        EXPECT_EQ(colorAt(1 + h, 1 + v), h == 3 ? white : image[v][h]) << h << ' ' << v;
        // Each pixel is drawn as a block of 2 x 2 from (10, 10), and this looks at the block's
        // lower right one.
        const std::uint16_t shown = colorAt(11 + 2 * h, 11 + 2 * v).green;
        EXPECT_EQ(shown >> 8, (h == 3 ? white : darkenIconColor(image[v][h])).green >> 8);
      }
    }
  }
  const World world(1, page);
  EraseRectangle(&page);
  DrawColorIcon(&rect, icon);
  // A port of one bit shows the one-bit image, where just the first column is black. The next
  // pixel is under the mask too, but white.
  EXPECT_EQ(colorAt(1, 2), RGBTriple{});
  EXPECT_EQ(colorAt(2, 2), white);
  DisposeColorIcon(icon);
}

/// Colours may name their pixel values, and leave some out.
TEST(ColorIcons, KeepTheirColorsWhenTheyAreAligned) {
  const CompiledResources file(colorIcon());
  ColorIconRecord** icon = GetColorIcon(128);
  ASSERT_TRUE(icon);
  (*(*icon)->map.colorTable)->entries[2].value = 200;
  // Red now goes by the value 200 instead of 2, so 2, 90 and 255 have no entry in the table. The
  // values have to be looked up by name, not taken as places in it.
  constexpr std::uint8_t pixels[] = {0, 1, 200, 0, 2, 90, 255, 0};
  std::ranges::copy(pixels, static_cast<std::uint8_t*>(*(*icon)->pixels));
  const World world(32, page);
  const Rectangle plainPlace{0, 0, 2, 4}, aligned{10, 0, 12, 4};
  DrawColorIcon(&plainPlace, icon);
  PlotColorIconTransformed(&aligned, iconAlignment::top | iconAlignment::left, 0, icon);
  // The mask begins in the upper left corner, so this alignment moves nothing and both drawings
  // must agree, also for values without a colour.
  for (int i = 0; i < 8; ++i)
    EXPECT_TRUE(close(colorAt(i % 4, i / 4), colorAt(i % 4, 10 + i / 4))) << i;
  DisposeColorIcon(icon);
}

TEST(ColorIcons, ThatAreDamagedShowNothing) {
  const World world(32, page);
  const Rectangle rect{0, 0, 32, 32};
  EraseRectangle(&page);
  // The first claims a fourth colour, whose 8 bytes use up the pixels. The second needs 2 * 5 = 10
  // bytes of pixels where 8 are left. The third claims 32,768 colours.
  for (const std::string& source : {colorIcon("0x8004", "0 0 2 4", "3"), colorIcon("0x8005"),
                                    colorIcon("0x8004", "0 0 2 4", "0x7FFF")}) {
    const CompiledResources file(source);
    EXPECT_FALSE(GetColorIcon(128));
    EXPECT_EQ(GetDrawingError(), parameterError);
  }
  // Whole, but with bounds beyond the rows that are there
  for (const std::string& source :
       {colorIcon("0x8004", "0 0 3 4"), colorIcon("0x8004", "0 0 2 17"), colorIcon("0x8003")}) {
    const CompiledResources file(source);
    ColorIconRecord** icon = GetColorIcon(128);
    ASSERT_TRUE(icon);
    // Takes away the one-bit image, which could be drawn in place of the unusable colours.
    if (source == colorIcon("0x8003")) (*icon)->image.rowBytes = 0;  // else it would do
    DrawColorIcon(&rect, icon);
    PlotColorIconTransformed(&rect, 0, iconTransform::selected, icon);
    DisposeColorIcon(icon);
  }
  // The page was erased once, before the loops, so a mark left on this diagonal by one of the
  // icons would still be there.
  for (int i = 0; i < 32; ++i) EXPECT_EQ(colorAt(i, i), white);
}

// ---- Pictures ----------------------------------------------------------------------------------

TEST(IconPictures, ShowWhatThePortWouldHaveShown) {
  const CompiledResources file(colorIcon());
  ColorIconRecord** colors = GetColorIcon(128);
  std::string bits(128, '\0');
  for (std::size_t i = 40; i < 80; ++i) bits[i] = i % 3 ? '\x5A' : '\xFF';
  // The mask covers rows 10 to 19 in full, while the image has white pixels among them. Those must
  // come out the same in the picture as on the page.
  const Handle icon =
      handleOf(bits + std::string(40, '\0') + std::string(40, '\xFF') + std::string(48, '\0'));
  const Rectangle rect{4, 4, 36, 36}, beside{40, 4, 50, 24};
  constexpr RGBTriple pale{0xEEEE, 0xFFFF, 0xDDDD};
  for (const int depth : {8, 32}) {
    for (const int transform : {0, 1, 2, 3, 0x4000}) {
      SCOPED_TRACE(testing::Message() << depth << ' ' << transform);
      const World world(static_cast<FourCharacterCode>(depth), page);
      // Colours other than black and white bring out a playback that uses the port's colours
      // differently from direct drawing.
      SetForegroundRGB(&blue);
      SetBackgroundRGB(&pale);
      ClipPortToRect(&page);
      const auto pixels = [&] {
        std::vector<std::uint32_t> all;
        for (int i = 0; i < 64 * 64; ++i) all.push_back(world.pixels().get(i % 64, i / 64));
        return all;
      };
      const auto draw = [&] {
        PlotIconHandle(&rect, 0, static_cast<std::int16_t>(transform), icon);
        DrawColorIcon(&beside, colors);
      };
      EraseRectangle(&page);
      const auto empty = pixels();
      draw();
      const auto drawn = pixels();
      EraseRectangle(&page);
      RecordedPicture** picture = BeginPictureRecording(&page);
      draw();
      EndPictureRecording();
      // While a picture is being recorded, drawing must not reach the page.
      EXPECT_EQ(pixels(), empty);
      // The rectangle is the one it was recorded with, so nothing is scaled and the pixels can be
      // compared one by one.
      PlayPictureInRect(picture, &page);
      EXPECT_EQ(pixels(), drawn);
      DisposePicture(picture);
    }
  }
  DestroyHandle(icon);
  DisposeColorIcon(colors);
}
