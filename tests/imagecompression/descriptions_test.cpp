// Image descriptions, pixel formats, and the search for codecs.

#include "imagecompression/format_lists.h"
#include "images.h"
#include "support/handles.h"

namespace {

// The handle is destroyed as soon as the extension is added, so a test that reads the bytes back
// also shows that the description holds its own copy.
void add(const TestDescription& description, FourCharacterCode type, std::string_view bytes) {
  const Handle data = newHandle(bytes);
  EXPECT_EQ(AddDescriptionExtension(description, data, type), noError);
  DestroyHandle(data);
}

// Indexes count from 1, and type 0 matches an atom of any type. The bytes come back without the
// atom's size and type. A failed copy leaves nothing to destroy and shows as "(none)".
std::string extension(const TestDescription& description, FourCharacterCode type, int index) {
  Handle data = nullptr;
  if (CopyDescriptionExtension(description, &data, type, index) != noError) return "(none)";
  const std::string bytes = contentsOf(data);
  DestroyHandle(data);
  return bytes;
}

TEST(Descriptions, ExtensionsAreAtomsBehindTheRecordAndItsColors) {
  const TestDescription description(rawCodecType, 4, 4, 8);
  add(description, "aaaa"_4cc, "one");
  // The record takes 86 bytes. The atom after it has a big-endian size of octal 13, which is 11:
  // four bytes of size, four of type and three of data. Four zero bytes end the list, 15 in all.
  // The explicit length keeps the string from ending at its first zero.
  EXPECT_EQ(contentsOf(description.handle()).substr(86),
            std::string("\0\0\0\13aaaaone\0\0\0\0", 15));
  add(description, "bbbb"_4cc, "two");
  // A second atom of a type already there is kept beside the first; the index tells them apart.
  add(description, "aaaa"_4cc, "three");
  add(description, "cccc"_4cc, "four");
  std::mt19937 random;
  ColorLookupTable **colors = plain::randomColors(random, 8), **copy = nullptr;
  ASSERT_EQ(SetDescriptionColorTable(description, colors), noError);
  // The color table goes between the record and the atoms. With an 8-byte header and 256 entries
  // of 8 bytes it moves the first atom from 86 to 86 + 2056 = 2142.
  EXPECT_EQ(FindDescriptionExtension(description, 0, 1), 2142);
  EXPECT_EQ(extension(description, "aaaa"_4cc, 2), "three");
  ASSERT_EQ(GetDescriptionColorTable(description, &copy), noError);
  // The first four bytes are the seed, which must differ because the copy is a table of its own;
  // all that follows must be equal.
  EXPECT_EQ(contentsOf(asHandle(copy)).substr(4), contentsOf(asHandle(colors)).substr(4));
  EXPECT_NE((*copy)->seed, (*colors)->seed);

  std::vector<FourCharacterCode> types;
  // Starting from 0 gives the first type, and 0 comes back after the last. "aaaa" has two atoms
  // but is listed once.
  for (FourCharacterCode type = 0; NextDescriptionExtensionType(description, &type), type != 0;)
    types.push_back(type);
  EXPECT_EQ(types, (std::vector{"aaaa"_4cc, "bbbb"_4cc, "cccc"_4cc}));
  EXPECT_EQ(RemoveDescriptionExtension(description, "bbbb"_4cc, 2), extensionNotFoundError);
  EXPECT_EQ(RemoveDescriptionExtension(description, "aaaa"_4cc, 1), noError);
  (*colors)->seed = 8;
  // A table with the seed 8 is recorded by that number alone, so the 2056 bytes embedded before
  // must go. What is left is the record, the atoms "two", "three" and "four" with 8 bytes of
  // header each, and the end mark: 126 bytes.
  SetDescriptionColorTable(description, colors);
  EXPECT_EQ(description->colorTableId, 8);
  EXPECT_EQ(description->size, 86 + 11 + 13 + 12 + 4);
  EXPECT_EQ(extension(description, 0, 1), "two");
  DisposeColorTable(colors);
  DisposeColorTable(copy);
}

TEST(Descriptions, DamagedOnesEndAtTheirLastSoundAtom) {
  const std::string sound("\0\0\0\11soun!", 9);
  // After one sound atom of 9 bytes comes nothing, a size of 4 that is less than the atom's own
  // header, a size far past the end, or two bytes that cannot even hold a size.
  for (const std::string& tail : {std::string(), std::string("\0\0\0\4tiny", 8),
                                  std::string("\x7F\0\0\0huge"), std::string("\xFF\xFF")}) {
    const TestDescription description(rawCodecType, 4, 4);
    AppendBytesToHandle((sound + tail).data(), description.handle(), 9 + std::ssize(tail));
    // The record now claims far more than the handle holds, so the walk through the atoms has to
    // be bounded by the handle as well.
    description->size = 1000;
    add(description, "next"_4cc, "?");
    std::int32_t count = 0;
    CountDescriptionExtensions(description, 0, &count);
    // The new atom takes the place of the damaged tail right behind the sound one. Otherwise it
    // could not be reached and the count would stay at 1.
    EXPECT_EQ(count, 2);
    EXPECT_EQ(extension(description, 0, 1) + extension(description, 0, 2), "!?");
  }
  const TestDescription cut(rawCodecType, 4, 4, 8);
  // The id promises a table behind the record, but no bytes follow it.
  cut->colorTableId = colorTableFollowsId;
  ColorLookupTable** colors = nullptr;
  EXPECT_EQ(GetDescriptionColorTable(cut, &colors), parameterError);
  EXPECT_EQ(SetDescriptionColorTable(cut, nullptr), parameterError);
  // One byte less than the record itself.
  ResizeHandle(cut.handle(), 85);
  EXPECT_EQ(GetDescriptionColorTable(cut, &colors), parameterError);
}

TEST(Descriptions, LeadToWorldsAndBack) {
  // Depth 40 is grey with 8 bits: it becomes an indexed world of format 8, and the way back finds
  // the grey colors again as id 40. Formats without a color table come back with -1. A pixel
  // format used as codec type needs no depth and returns as itself.
  const struct {
    FourCharacterCode type;
    int depth;
    FourCharacterCode format, typeBack;
    int colorsBack;
  } cases[] = {{"jpeg"_4cc, 40, 8, rawCodecType, 40},
               {rawCodecType, 4, 4, rawCodecType, 4},
               {rawCodecType, 32, 32, rawCodecType, -1},
               {pixelFormat::little555, 0, pixelFormat::little555, pixelFormat::little555, -1}};
  for (const auto& each : cases) {
    DrawingPort* world = nullptr;
    ASSERT_EQ(NewOffscreenForDescription(&world, TestDescription(each.type, 9, 5, each.depth), 0),
              0);
    const PixelMap map = **world->color.map;
    EXPECT_EQ(map.format, each.format);
    EXPECT_EQ(map.componentCount == 4, each.depth == 32);
    ImageDescription** back = nullptr;
    ASSERT_EQ(NewDescriptionForPixMap(world->color.map, &back), noError);
    const ImageDescription described = **back;
    EXPECT_EQ(+described.codecType, each.typeBack);
    EXPECT_EQ(+described.colorTableId, each.colorsBack);
    // Five rows, counted with whatever padding the world has at the end of each.
    EXPECT_EQ(+described.dataSize, 5 * map.bytesPerRow());
    DestroyHandle(asHandle(back));
    DisposeOffscreenWorld(world);
  }
}

TEST(PixelFormats, InformationFillsNoMoreThanThereIs) {
  // The caller states in `size` how much room there is. Sizes of 8 and less do not reach the field
  // for bits per pixel, which keeps its zero, yet the call succeeds. 1000 must work like 16 for
  // this field.
  for (const std::int32_t size : {-5, 0, 8, 16, 1000}) {
    PixelFormatInfo info{.size = size};
    EXPECT_EQ(GetPixelFormatInfo("yuvs"_4cc, &info), noError);
    EXPECT_EQ(info.bitsPerPixel, size >= 16 ? 16 : 0);
  }
  EXPECT_EQ(PixelFormatBitsPerPixel("jpeg"_4cc), 0);
  // The cursor moves past what is written, so the second call goes on where the first ended.
  // Together they fill exactly the five places, and the format asked for is not listed twice.
  FourCharacterCode list[5], *cursor = list;
  AppendFormatsFor32Bit(cursor, pixelFormat::abgr);
  AppendFormatsFor32Bit(cursor, pixelFormat::little565);
  EXPECT_EQ(std::vector(list, cursor),
            (std::vector{"ABGR"_4cc, "BGRA"_4cc, 32u, "RGBA"_4cc, "L565"_4cc}));
}

TEST(FileExtensions, BecomeCodes) {
  // Letters become capitals, a short extension is filled up with a space, and what follows a
  // semicolon is dropped. Five letters do not fit a code and give 0, as does a name without a dot.
  const std::pair<std::string, FourCharacterCode> cases[] = {
      {"a.b", 0},
      {"sky.jpeg", "JPEG"_4cc},
      {"sky.Jpg;1", "JPG "_4cc},
      {"sky.photo", 0},
      {"plain", 0},
      {std::string(200, 'x') + ".mov", "MOV "_4cc}};
  for (const auto& [name, code] : cases) {
    // Starting from 1 makes sure that an expected 0 was really written.
    FourCharacterCode type = 1;
    FileTypeFromExtension(CountedString(name), 0, &type);
    EXPECT_EQ(type, code) << name;
  }
}

// ---- Codecs ------------------------------------------------------------------------------------

TEST(CodecSearch, EachChoiceHasItsOwnRuleForEquals) {
  // The codecs are registered in this order. For the fastest, `first` and `second` tie at 10 and
  // the later one wins; for the most accurate, `second` and `third` tie at 9 and the earlier one
  // wins.
  TestCodec first(10, testCodecType, compressorType), second(10, testCodecType, compressorType),
      third(20, testCodecType, compressorType);
  second.info.compressionAccuracy = third.info.compressionAccuracy = 9;
  third.info.compressionLevel = 1;
  const std::pair<CodecChoice, const TestCodec*> cases[] = {{CodecChoiceAny, &first},
                                                            {CodecChoiceFastest, &second},
                                                            {CodecChoiceMostAccurate, &second},
                                                            {CodecChoiceSmallest, &third}};
  for (const auto& [choice, codec] : cases) {
    // Both start with values other than those expected. The decompressor must become 0, as the
    // three codecs only compress.
    ComponentReference compressor = 0, decompressor = 1;
    EXPECT_EQ(FindCodecComponents(testCodecType, choice, &compressor, &decompressor), noError);
    EXPECT_EQ(std::pair(compressor, decompressor), std::pair(codec->component, 0));
  }
  for (const std::int16_t byComponent : {0, 1}) {
    CodecList* list = nullptr;
    ASSERT_EQ(ListCompressors(&list, byComponent), noError);
    // By component each of the three codecs has an entry; otherwise they share one for their type,
    // and no component's name is given.
    EXPECT_EQ(std::ranges::count(*list, testCodecType, &CodecListEntry::type), byComponent ? 3 : 1);
    const CodecListEntry& raw = *std::ranges::find(*list, rawCodecType, &CodecListEntry::type);
    EXPECT_EQ(textOf(raw.typeName), "None");
    EXPECT_EQ(raw.name != nullptr, byComponent);
    DisposeCompressorList(list);
  }
}

TEST(CodecSearch, InformationIsNativeAndFollowsTheRegistry) {
  CodecInfoRecord info{};
  ASSERT_EQ(LookUpCodecInfo(&info, "cvid"_4cc, CodecChoiceAny), noError);
  EXPECT_EQ(info.compressionSpeed, 200);
  // The codec of each round is gone before the next is registered, so an answer kept from the
  // first round would show 3 instead of 4. After the loop no codec of the type remains.
  for (const std::uint16_t speed : {3, 4}) {
    const TestCodec codec(speed);
    ASSERT_EQ(LookUpCodecInfo(&info, testCodecType, CodecChoiceAny), noError);
    EXPECT_EQ(info.decompressionSpeed, speed);
  }
  EXPECT_EQ(LookUpCodecInfo(&info, testCodecType, CodecChoiceAny), noCodecError);
}

TEST(CodecSearch, TheNearestDepthIsTheNextDeeperOne) {
  constexpr std::uint32_t two = 2, eight = 8, thirtyTwo = 0x20, twentyFour = 0x40, grey1 = 0x80,
                          grey8 = 0x400;
  // Depths above 32 are grey: 33 has one bit, 40 has eight. A missing depth goes to the next
  // deeper one, 16 to 32, and if there is none, to a shallower one, 32 to 24. Color prefers color,
  // so 4 takes 24 before 40, and grey without a grey depth turns to color, 40 to 8. 3 is no depth
  // at all and gives 0.
  const std::tuple<std::uint32_t, int, int> cases[] = {{eight | thirtyTwo, 16, 32},
                                                       {eight | thirtyTwo, 4, 8},
                                                       {eight | thirtyTwo, 40, 8},
                                                       {grey1 | grey8, 1, 33},
                                                       {grey1 | grey8, 2, 40},
                                                       {two, 32, 2},
                                                       {eight | twentyFour, 32, 24},
                                                       {twentyFour | grey8, 36, 40},
                                                       {twentyFour | grey8, 4, 24},
                                                       {two, 3, 0},
                                                       {0, 8, 0}};
  for (const auto& [flags, asked, picked] : cases)
    EXPECT_EQ(PickCodecDepth(flags, static_cast<std::int16_t>(asked)), picked) << asked;
}

}  // namespace
