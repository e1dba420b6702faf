// The notations of the resource compiler, and how it reports mistakes.

#include "resource_compiler.h"

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include "storage/resources/resource_map.h"
#include "support/temporary_folder.h"

using namespace lumenfold;
using namespace lumenfold::resource_compiler;
using namespace std::string_literals;

// Each call has a compiler of its own, so the sources of different cases can all use resource 5
// without clashing. The name given here is what the messages start with, and a SourceError passes
// through to the caller.
static std::vector<std::uint8_t> compile(std::string_view source) {
  ResourceCompiler compiler;
  compiler.compile("test.txt", source);
  return compiler.finish();
}

TEST(ResourceCompiler, WritesEachKind) {
  const std::string noTitle = "\0\0"s;
  // The sources declare their resource under ID 5, for the loop looks for no other. Data with
  // zeros in it needs the s suffix, as a plain literal would end at the first zero. The first
  // string is in two pieces because the b would be read as a further digit of \xD2. Pixels fill
  // bytes from the left: ".#" is 01, padded to 0100 0000, which is \x40.
  const struct {
    const char* source;
    FourCharacterCode type;
    std::string data;
  } cases[] = {
      {"string 5 \"A “b”…\"", "STR "_4cc, "\6A \xD2"s + "b\xD3\xC9"},
      {"strings 5 { \"one\" \"\" \"a\\x01\\\"\" }", "STR#"_4cc, "\0\3\3one\0\3a\1\""s},
      {"text 5 \"one\\n\" \"two\"", "TEXT"_4cc, "one\rtwo"},
      {"data 'abcd' 5 { 00FF 1a \"xy\" 'mov' shorts -2 0x10 longs 1 bytes 7 counted \"z\" }",
       "abcd"_4cc, "\0\xFF\x1Axymov\0\xFF\xFE\0\x10\0\0\0\1\7\1z"s},
      {"data 'ICON' 5 { pixels \"#......#\" \".#\" }", "ICON"_4cc, "\x81\x40"},
      {"piece dot { \"f8\" } strip 5 { times 2 \"4444\" at 1 1 ink 0 dot }", "mcpm"_4cc,
       "\x80\x10\0\0\0\0\0\2\0\4\x44\x44"s + std::string(14, 0) + "\x40\x24" + std::string(14, 0)},
      {"dialog 5 \"Hi!\" { bounds 1 2 3 4 window 6 hidden items -2 position 0x300A }", "DLOG"_4cc,
       "\0\1\0\2\0\3\0\4\0\6\0\0\0\0\0\0\0\0\xFF\xFE\3Hi!\x30\x0A"s},
      {"alert 5 { bounds 1 2 3 4 }", "ALRT"_4cc, "\0\1\0\2\0\3\0\4\0\5\x55\x55\0\0"s},
      {"items 5 { button 1 2 3 4 \"OK!\" disabled picture 1 2 3 4 9 }", "DITL"_4cc,
       "\0\1\0\0\0\0\0\1\0\2\0\3\0\4\4\3OK!\0\0\0\0\0\0\1\0\2\0\3\0\4\xC0\2\0\x09"s},
      {"control 5 \"C\" { bounds 1 2 3 4 value 1 maximum 9 definition 2 }", "CNTL"_4cc,
       "\0\1\0\2\0\3\0\4\0\1\1\0\0\x09\0\0\0\2\0\0\0\0\1C"s},
      {"menu 5 \"M\" { item \"A\" key \"a\" bold separator }", "MENU"_4cc,
       "\0\5\0\0\0\0\0\0\0\0\xFF\xFF\xFF\xFB\1M\1A\0a\0\1\1-\0\0\0\0\0"s},
      {"component 5 { kind 'imdc' 'raw ' 'orsl' flags 1 version 0x20001 entry \"Run\" name \"N\" }",
       "thng"_4cc,
       "imdcraw orsl\0\0\0\0\0\0\0\0\0\0\0\0\0\0STR \0\5\0\0\0\0\0\0\0\0\0\0\0\0\0\2\0\1\0\0\0\x09"
       "\0\0\0\0\0\1\0\0\0\1dlle\0\5\0\4"s},
  };
  for (const auto& each : cases) {
    const auto fork = compile(each.source);
    // The fork is read back with the library's own reader, so a case also fails when the header or
    // the map doesn't lead to the resource.
    const auto header = readResourceForkHeader(fork, fork.size());
    ASSERT_TRUE(header);
    const auto map = ResourceMap::read(std::span(fork).subspan(header->mapOffset));
    const ResourceRecord* record = map->find(each.type, 5);
    ASSERT_NE(record, nullptr) << each.source;
    // The record counts from the start of the data area; the header's offset makes that a position
    // in the fork.
    const std::size_t item = header->dataOffset + static_cast<std::size_t>(record->item);
    // Four bytes of length stand before the data, the highest first. The last of them is enough as
    // long as the expected data stays below 256 bytes: "one\rtwo" has 0 0 0 7, and is taken from
    // item + 4 up to item + 11.
    const std::string data(fork.begin() + std::ptrdiff_t(item) + 4,
                           fork.begin() + std::ptrdiff_t(item + 4 + fork[item + 3]));
    EXPECT_EQ(data, each.data) << each.source;
  }
}

TEST(ResourceCompiler, SaysWhereAMistakeIs) {
  std::string thirtyOneItems = "menu 5 \"\" {";
  for (int item = 1; item <= 31; ++item) thirtyOneItems += " item \"A\" disabled";
  const struct {
    std::string source;
    const char* message;
  } cases[] = {
      {"// fine\nstrnig 5 \"\"", "test.txt:2: there is no kind of resource called strnig"},
      {"string 5\n\n7", "test.txt:3: a text in \"\" is missing before 7"},
      {"string 40000 \"\"", "test.txt:1: 40000 is not between -32768 and 32767"},
      {"string 5 \"one\n\"", "test.txt:1: the text has no end in this line"},
      {"string 5 \"\"\nstring 5 \"\"", "test.txt:2: 'STR ' 5 is there already, from test.txt:1"},
      {"data 'abcd' 5 {\n 123 }", "test.txt:2: 123 is not made of pairs of hexadecimal digits"},
      {"items 5 {\n button 1 2 3 \"OK\" }", "test.txt:2: a number is missing before a text"},
      {"dialog 5 \"\" {\n size 1 }", "test.txt:2: there is no size here"},
      {"menu 5 \"\" {\n item \"A\" mark 256 }", "test.txt:2: 256 is not between 0 and 255"},
      {"menu 5 \"\" {\n item \"A\" key \"AB\"\n}", "test.txt:2: one character is wanted here"},
      {"pattern 5 {\n dot }", "test.txt:2: there is no piece called dot"},
      {"alert 5 {", "test.txt:1: a word is missing before the end of the file"},
      {"component 5 {\n kind 'a' 'b' 'c'\n entry 'dlle' 9\n flags 1 }",
       "test.txt:3: there is no 'dlle' 9"},
      {"string 5 \"水\"", "test.txt:1: resources have no character 水"},
      {"string 5\n\"Ω\"", "test.txt:2: resources have no character Ω"},
      {"string 5 „A“", "test.txt:1: there is no sign „ here"},
      {"menu 5 \"\" {\n item \"\" }", "test.txt:2: the item has no text"},
      {thirtyOneItems + "\n separator item \"A\" disabled }",
       "test.txt:2: only the first 31 items can be disabled"},
      {"string 5 named \"" + std::string(256, 'A') + "\"\n\"\"",
       "test.txt:1: the name has more than 255 characters"},
      {"picture 5 {\n depth 2\n \"f\" }", "test.txt:2: the depth is 1 or 4"},
      {"component 5 { kind 'a' 'b' 'c'\n entry \"Run\"\n name \"N\"\n }\nstring 5 \"\"",
       "test.txt:5: 'STR ' 5 is there already, from test.txt:3"},
      {"dialog 5 \"\" {\n window 1 }", "test.txt:1: the bounds are missing"},
      {"control 5 \"\" { }", "test.txt:1: the bounds are missing"},
      {"component 5 {\n kind 'a' 'b'\n entry \"Run\" }",
       "test.txt:3: a code in '' is missing before entry"},
  };
  for (const auto& each : cases) {
    try {
      compile(each.source);
      // Reached only when the source was accepted, which is a failure here.
      ADD_FAILURE() << each.source;
    } catch (const SourceError& error) {
      EXPECT_STREQ(error.what(), each.message);
    }
  }
}

TEST(ResourceCompiler, PutsTheForkBehindAFile) {
  const TemporaryFolder folder;
  // The byte order mark in front has to be passed over, and two resources may share a line.
  const auto fork = compile(
      "\uFEFFstring 5 named \"Greeting\" preload \"hello\"  string 6 named \"Maß ý €\" \"\"");
  const std::string contents = "contents";
  auto file = appendFork({contents.begin(), contents.end()}, fork);
  // Equal to the last byte, so the second call has to find where the contents end and the first
  // fork begins.
  EXPECT_EQ(appendFork(file, fork), file);  // the old one gives way
  folder.write("library", {file.begin(), file.end()});
  const ResourceFileRef opened = OpenResourceFileByName(CountedString(folder.path("library")));
  // The name was written with a capital G; the search doesn't mind.
  const Handle greeting = LoadResourceByNameInCurrentFile("STR "_4cc, CountedString("greeting"));
  ASSERT_NE(greeting, nullptr);
  // Six bytes: the length 5 and the five letters.
  EXPECT_EQ(std::memcmp(*greeting, "\5hello", 6), 0);
  // The source is in UTF-8, while the search uses single bytes: \xDF for ß, \xFD for ý and \x80
  // for €.
  EXPECT_NE(LoadResourceByNameInCurrentFile("STR "_4cc, CountedString("Ma\xDF \xFD \x80")),
            nullptr);
  CloseResourceFile(opened);
}
