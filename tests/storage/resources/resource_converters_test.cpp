// What each converter does with a resource's bytes, and that writing undoes reading.

#include "storage/resources/resource_converters.h"

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <string>

#include "frame/memory.h"
#include "storage/byte_order.h"
#include "storage/resources/compressed_resources.h"
#include "support/handles.h"

using namespace lumenfold;

// Works on a handle, as converters change the bytes in place and may change their number. The
// error isn't looked at: callers compare the bytes that come out, also for types without a
// converter.
static std::string convert(FourCharacterCode type, std::string_view bytes,
                           ResourceDirection direction) {
  const Handle handle = newHandle(bytes);
  convertResource(type, handle, direction);
  std::string converted = contentsOf(handle);
  DestroyHandle(handle);
  return converted;
}

/// Hexadecimal bytes as they are stored and as they are in memory, where the bytes of a number in
/// brackets are the other way round.
struct Fields {
  std::string stored, host;
  // Digits go to both texts. An opening bracket marks where the number starts in the host text,
  // and the closing one reverses everything from there: "[0102] 03" is stored as 01 02 03 and held
  // as 02 01 03. The index moves on by two for each pair of digits, and spaces are skipped.
  explicit Fields(std::string_view source) {
    std::size_t numberStart = 0;
    for (std::size_t i = 0; i < source.size(); ++i) {
      if (source[i] == '[') numberStart = host.size();
      if (source[i] == ']') std::reverse(host.begin() + std::ptrdiff_t(numberStart), host.end());
      if (!std::isxdigit(static_cast<unsigned char>(source[i]))) continue;
      stored += static_cast<char>(std::stoi(std::string(source.substr(i++, 2)), nullptr, 16));
      host += stored.back();
    }
  }
};

// One line of fields gives both the input and the expected result, in either direction, so the two
// can't drift apart.
struct Case {
  FourCharacterCode type;
  std::string fields;
};

static std::string times(int count, const std::string& text) {
  std::string all;
  while (count-- > 0) all += text;
  return all;
}

// Four 16-bit numbers with eight different bytes, so a number that is swapped twice, skipped or
// joined with its neighbour shows up.
static const std::string bounds = "[0102][0304][0506][0708]";

// Bytes outside brackets must come through unchanged, including what follows the last known field.
// Counts steer how far a converter goes: in MBAR 2 covers two numbers and leaves 0082 alone, and
// in clut the count is one less than the entries, so 1 means two and FFFF none. The last two types
// have no numbers to turn.
static const Case cases[] = {
    {"CURS"_4cc, times(64, "A1") + "[0102][0304]"},
    {"crsr"_4cc, times(84, "A1") + "[0102][0304] 0506"},
    {"ALRT"_4cc, bounds + "[090A] 5566 [0B0C]"},
    {"ALRT"_4cc, bounds + "[090A] 5566"},
    {"WIND"_4cc, bounds + "[090A] 0100 0100 [01020304] 02 4142 00 [300A]"},
    {"MENU"_4cc, "[0001][0002][0003][0004][0005][01020304] 01 41 00"},
    {"MBAR"_4cc, "[0002][0080][0081] 0082"},
    {"clut"_4cc, "[01020304][8000][0001]" + times(2, bounds) + "0102"},
    {"clut"_4cc, "[01020304][8000][FFFF] 0102"},
    {"cicn"_4cc,  // a pixel map of 2 rows, mask and image of 2 bytes a row, then the colours
     "A1A2A3A4 [8004][0000][0000][0002][0008][0000][0000][00000001][00480000][00480000]"
     "[0000][0004][0001][0004][00000005] B1B2B3B4 C1C2C3C4"
     "A1A2A3A4 [0002][0000][0000][0002][0008] A1A2A3A4 [0002][0000][0000][0002][0008]"
     "A1A2A3A4 1112 1314 1516 1718 [01020304][0000][0000]" +
         bounds + "1234"},
    {"thng"_4cc, times(5, "[01020304]") + times(4, "[41424344][0506]")},
    {"thng"_4cc, times(5, "[01020304]") + times(4, "[41424344][0506]") +
                     "[00020001][00000019][0007][00000001] [01020304][646C6C65][0009][0004]"},
    {"thga"_4cc, times(5, "[01020304]") + times(4, "[41424344][0506]") + times(5, "[01020304]")},
    {"cdci"_4cc, times(32, "41") + "[0001][0002]" + times(4, "[01020304]") + "6464 [0102][0304]" +
                     "6464" + times(4, "[0102]") + "[01020304]"},
    {"pnot"_4cc, "[01020304][0506][50494354][0708]"},
    {"styl"_4cc, "[0001] [01020304][0102][0304][0506] 0700 [0102][0304][0506][0708] 99"},
    {"vers"_4cc, "[01020304][0506] 0142"},
    {"fttl"_4cc, "[6D6F7600][4D6F6F56][01020304] [00000000] 01020304"},
    {"snd "_4cc,  // two commands that share a header of 8-bit samples
     "[0001][0001][0005][00000080][0002] [8051][0000][0000001E] [8050][0000][0000001E] 0000"
     "[00000000][00000002][56220000][00000000][00000002] 003C 8081"},
    {"snd "_4cc,  // 16-bit samples in two channels
     "[0001][0000][0001] [8051][0000][0000000E]"
     "[00000000][00000002][56220000][00000000][00000002] FF3C [00000002][400DAC44000000000000]"
     "[00000000][00000000][00000000][0010][0000][00000000][00000000][00000000]"
     "[0102][0304][0506][0708] 090A"},
    {"snd "_4cc,  // two synthesizers
     "[0001][0002][0005][00000080][0001][00000004][0001] [0028][0102][00000045]"},
    {"snd "_4cc,  // format 2: the header follows the commands, wherever they point
     "[0002][0001][0001] [8051][0000][00000014]"
     "[00000000][00000002][56220000][00000000][00000002] 003C 8081"},
    {"ICON"_4cc, "01020304"},
    {"none"_4cc, "01020304"},
};

TEST(ResourceConverters, TurnNumbersBothWays) {
  for (const Case& each : cases) {
    const Fields fields(each.fields);
    // To the host a count can be used only after it is turned, and on the way back only before.
    // That is why both directions are checked for every case.
    EXPECT_EQ(convert(each.type, fields.stored, ResourceDirection::toHost), fields.host)
        << each.fields;
    EXPECT_EQ(convert(each.type, fields.host, ResourceDirection::toStored), fields.stored)
        << each.fields;
  }
}

TEST(ResourceConverters, StopWhereTheDataEnds) {
  for (const Case& each : cases) {
    const Fields fields(each.fields);
    // Cuts the resource at each length, even within a number or a count. What the host form looks
    // like is left open; writing it must give back exactly the bytes that were read.
    for (std::size_t length = 0; length < fields.stored.size(); ++length) {
      const std::string cut = fields.stored.substr(0, length);
      const std::string host = convert(each.type, cut, ResourceDirection::toHost);
      EXPECT_EQ(convert(each.type, host, ResourceDirection::toStored), cut) << each.fields;
    }
  }
}

TEST(ResourceConverters, TurnTextIntoNativeCharactersAndBack) {
  using namespace std::string_literals;
  // The number parts around the texts, whose stored and host forms are joined with the texts
  // below.
  const Fields dialog(bounds + "[0005] 0100 0000 [00000000][0080]"),
      control(bounds + "[0000] 0100 [0001][0000][0000][00000000]"),
      window(bounds + "[0005] 0100 0000 [00000000]"),
      menu("[0080][0000][0000][0000][0000][00FF00FF]");
  const Fields placeAndBounds("00000000" + bounds), last("[0001]"), position("[300A]"),
      id("[0080]");
  // Texts can grow, and their length bytes with them: in the first case one ellipsis becomes three
  // dots, so 5 characters become 7. What lies behind a text moves along and must still be found,
  // like the position after a title. Plain text has no length byte, and its 300 ellipses become
  // 900 dots.
  const struct {
    FourCharacterCode type;
    std::string stored, native;
  } texts[] = {
      {"STR "_4cc, "\5\x8E & \xC9"s, "\7\xE9 & ..."s},
      {"STR#"_4cc,
       last.stored + "\3\xD2"
                     "A\xD3"
                     "rest"s,
       last.host + "\3\"A\"rest"s},
      {"TEXT"_4cc, std::string(300, '\xC9') + "\xD5", std::string(900, '.') + "'"},
      {"DLOG"_4cc, dialog.stored + "\3A\x8E&"s + position.stored,
       dialog.host + "\3A\xE9&"s + position.host},
      {"WIND"_4cc, window.stored + "\2A\xC9\0"s + position.stored,
       window.host + "\4A...\0"s + position.host},
      {"CNTL"_4cc, control.stored + "\2&\x8E", control.host + "\2&\xE9"},
      // Of a menu, the texts and the command keys; a text without native letters is no end.
      {"MENU"_4cc, menu.stored + "\2\x85&\3A&\xC9\5\x85\xA5\1\1\xAA\0\0\0\0\0"s,
       menu.host + "\2\xD6&\5A&...\5\xD6\xA5\1\1 \0\0\0\0\0"s},
      {"DITL"_4cc,
       last.stored + placeAndBounds.stored + "\x84\2A\xC9"s + placeAndBounds.stored + "\x40\2"s +
           id.stored,
       last.host + placeAndBounds.host + "\x84\4A..."s + placeAndBounds.host + "\x40\2"s + id.host},
  };
  for (const auto& each : texts) {
    EXPECT_EQ(convert(each.type, each.stored, ResourceDirection::toHost), each.native);
    // Dots and straight quotes stay what they have become; everything else turns back.
    const std::string again = convert(each.type, each.native, ResourceDirection::toStored);
    EXPECT_EQ(convert(each.type, again, ResourceDirection::toHost), each.native);
    // These five characters turn into a space, dots or straight quotes, from which the original
    // can't be told. A text without them has to come back byte for byte.
    const bool isLossy = each.stored.find_first_of("\xAA\xC9\xD2\xD3\xD5") != each.stored.npos;
    EXPECT_TRUE(isLossy || again == each.stored);
  }
  // A length byte holds at most 255. That many ellipses would need 765 dots, so the text is cut to
  // 255 of them.
  const auto longest = [](char c) { return "\xFF" + std::string(255, c); };
  EXPECT_EQ(convert("STR "_4cc, longest('\xC9'), ResourceDirection::toHost), longest('.'));
}

TEST(ResourceConverters, KeepTheOneThatIsThere) {
  // Marks the bytes with the direction, so it shows whether this converter ran.
  const ResourceConverter fill = [](Handle data, ResourceDirection direction) -> ErrorCode {
    std::ranges::fill(bytesOf(data), direction == ResourceDirection::toHost ? 'h' : 's');
    return noError;
  };
  InstallResourceConverter("MBAR"_4cc, fill);
  InstallResourceConverter("mine"_4cc, fill);
  // This one would leave the bytes as they are. The second installation for a type changes
  // nothing, so "abc" still becomes "hhh"; for MBAR the built-in converter stays in the same way.
  InstallResourceConverter("mine"_4cc, [](Handle, ResourceDirection) { return noError; });
  const Fields none("[0000]");
  EXPECT_EQ(convert("MBAR"_4cc, none.stored, ResourceDirection::toHost), none.host);
  EXPECT_EQ(convert("mine"_4cc, "abc", ResourceDirection::toHost), "hhh");
}

// ---- Compressed resources ----------------------------------------------------------------------

/// Pairs of a count and a byte.
static bool expandRuns(std::span<const std::uint8_t> source, std::span<std::uint8_t> destination,
                       std::span<std::uint8_t>) {
  // Copied first, so that writing to the destination can't change runs still to be read if the two
  // share memory.
  const std::vector<std::uint8_t> runs(source.begin(), source.end());
  std::size_t at = 0;
  // A count without a byte after it is ignored.
  for (std::size_t i = 0; i + 1 < runs.size(); i += 2)
    for (int n = runs[i]; n > 0; --n) {
      // Stops before writing behind the end. The caller turns this into
      // badCompressedResourceError.
      if (at == destination.size()) return false;
      destination[at++] = runs[i + 1];
    }
  return true;
}

TEST(CompressedResources, ExpandOrSayWhyNot) {
  addResourceDecompressor({3, expandRuns});
  // The header is 18 bytes long and its numbers have their low byte first: 05000000 is a size of
  // 5, and 0300 names the decompressor added above as 3. The runs 02 41 03 42 give two A and three
  // B, which fill these five bytes exactly. With a size of 1 the second A already has no room.
  const std::string version8 = "72659FA8 1200 08 01 05000000 10 02 0300 0000", runs = "02 41 03 42";
  const struct {
    const char* what;
    std::string item;
    ErrorCode error;
    std::string expanded;
  } items[] = {
      {"version 8", version8 + runs, noError, "AABBB"},
      {"version 9", "72659FA8 1200 09 01 05000000 0300 0000 0000" + runs, noError, "AABBB"},
      {"not compressed", "72659FA8 1200 09 00 05000000 0300 0000 0000 4142", noError,
       std::string("\0\0\0\0\0\0AB", 8)},
      {"a reserved field in use", "72659FA8 1200 08 01 05000000 10 02 0300 0100" + runs,
       badCompressedResourceError, ""},
      {"more data than the handle takes", "72659FA8 1200 08 01 01000000 10 02 0300 0000" + runs,
       badCompressedResourceError, ""},
      {"a size that wraps", "72659FA8 1200 08 01 FFFFFFFF 10 02 0300 0000" + runs, memoryFullError,
       ""},
      {"an unknown decompressor", "72659FA8 1200 08 01 05000000 10 02 0400 0000" + runs,
       resourceNotFoundError, ""},
  };
  for (const auto& each : items) {
    const std::string bytes = Fields(each.item).stored;
    const auto item = bytesOf(bytes);
    ASSERT_TRUE(isCompressedResource(item));
    const Handle handle = AllocateEmptyHandle();
    EXPECT_EQ(expandResource(item, handle), each.error) << each.what;
    // After an error nothing is promised about what the handle holds.
    if (!each.error) {
      EXPECT_EQ(contentsOf(handle), each.expanded) << each.what;
    }
    DestroyHandle(handle);
    // One byte less than the header needs, so even the right first bytes don't make it a
    // compressed resource.
    EXPECT_FALSE(isCompressedResource(item.first(17)));
  }
}
