/*
 * Pins down what the text routines do with counted strings, whose first byte holds their length:
 * conversion, comparison, numbers, dates, lower case, truncation and line breaks. Most tests walk
 * through a table of cases. The helpers at the top turn results into ordinary strings for
 * comparing, and the fixture puts a measuring procedure of its own into the current port, so that
 * widths are the same whatever fonts there are.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <string>
#include <vector>

using namespace lumenfold;

namespace {

std::string written(std::int32_t number) {
  CountedString text;
  NumberToString(number, text);
  return std::string(text.view());
}

std::string formatted(double value) {
  Extended80 number;
  // The formatter takes the 80-bit form only, so the double is converted first.
  DoubleToExtended80(&value, &number);
  CountedString text;
  FormatExtendedNumber(&number, nullptr, nullptr, text);
  return std::string(text.view());
}

/// Every character is 10 pixels wide, a dot 5.
struct TextWidths : testing::Test {
  // The port keeps a pointer to this record, so the destructor has to clear that pointer before
  // the record goes.
  DrawingProcRecord procedures{};
  TextWidths() {
    procedures.measureText = [](std::int16_t count, const void* text, PointVH*, PointVH*,
                                FontInfo*) {
      const std::string_view measured(static_cast<const char*>(text),
                                      static_cast<std::size_t>(count));
      std::int16_t width = 0;
      for (const char c : measured) width = static_cast<std::int16_t>(width + (c == '.' ? 5 : 10));
      return width;
    };
    GetCurrentPort(nullptr)->procedures = &procedures;
  }
  ~TextWidths() override { GetCurrentPort(nullptr)->procedures = nullptr; }
};

}  // namespace

TEST(Text, CountedAndZeroTerminatedStrings) {
  char buffer[8] = "abc";
  // Both forms need four bytes here: the letters move up by one, over the terminating zero, to
  // make room for the length in front. The way back does the reverse.
  EXPECT_EQ(CToCountedStringInPlace(buffer), reinterpret_cast<CountedText>(buffer));
  EXPECT_EQ(std::memcmp(buffer, "\3abc", 4), 0);
  CountedToCStringInPlace(buffer);
  EXPECT_STREQ(buffer, "abc");

  CountedString text;
  // One byte can't hold a length above 255, so the other 45 characters are dropped.
  CToCountedStringCopy(text, std::string(300, 'x').c_str());
  EXPECT_EQ(text.view(), std::string(255, 'x'));
  char copy[256];
  CountedToCStringCopy(copy, CountedString("abc"));
  EXPECT_STREQ(copy, "abc");

  std::uint8_t literal[] = "pTitle", empty[] = "p", other[] = "\2ab";
  CountedString longOne(std::string(112, 'x'));  // its length is the letter p, too
  // With a mark instead of a zero behind its 112 characters, nothing ends this text early, and the
  // 112 must be kept as a real length. In the literals below, the p is replaced by the number of
  // characters up to the zero.
  longOne.bytes[113] = '!';
  EXPECT_EQ(FixCountedStringLiteral(longOne)[0], 112);
  EXPECT_EQ(FixCountedStringLiteral(literal)[0], 5);
  EXPECT_EQ(FixCountedStringLiteral(empty)[0], 0);
  EXPECT_EQ(FixCountedStringLiteral(other)[0], 2);
  EXPECT_EQ(FixCountedStringLiteral(nullptr), nullptr);

  const Handle handle = NewStringHandle(CountedString("abc"));
  // The length byte and three letters; no zero is stored.
  EXPECT_EQ(GetHandleLength(handle), 4);
  EXPECT_EQ(std::memcmp(*handle, "\3abc", 4), 0);
  DestroyHandle(handle);
}

TEST(Text, Comparisons) {
  // The three answers differ. The order is -1, 0 or 1 without regard to case; ignoringCase only
  // tells equal, 0, from different, 1; exact is an order in which case counts, so that "abc" comes
  // after "ABC". The byte E9 comes after z, so bytes are compared as unsigned. The last case
  // differs in its 255th character, the last that a counted string can hold.
  const struct {
    std::string a, b;
    int order, ignoringCase, exact;
  } cases[] = {{"abc", "abd", -1, 1, -1},
               {"ab", "abc", -1, 1, -1},
               {"abc", "ABC", 0, 0, 1},
               {"", "", 0, 0, 0},
               {"b", "A", 1, 1, 1},
               {"\xE9", "z", 1, 1, 1},
               {std::string(254, 'x') + "a", std::string(254, 'x') + "b", -1, 1, -1}};
  const std::string a(256, 'a'), b(256, 'b');
  // Too long for counted strings, and so not in the table. A length cut to its low byte would be 0
  // here and make the two equal.
  EXPECT_EQ(CompareTextOrder(a.data(), b.data(), 256, 256), -1);

  for (const auto& [a, b, order, ignoringCase, exact] : cases) {
    SCOPED_TRACE(a + " and " + b);
    const CountedString x(a), y(b);
    const auto lengthOfA = static_cast<std::int16_t>(a.size());
    const auto lengthOfB = static_cast<std::int16_t>(b.size());
    // The first length goes into the upper half: 2 and 3 give 0x20003.
    const auto packed = static_cast<std::uint32_t>(lengthOfA << 16 | lengthOfB);
    EXPECT_EQ(CompareTextOrder(a.data(), b.data(), lengthOfA, lengthOfB), order);
    EXPECT_EQ(CompareTextIgnoringCase(a.data(), b.data(), lengthOfA, lengthOfB), ignoringCase);
    EXPECT_EQ(CompareTextPackedLengths(a.data(), b.data(), packed), ignoringCase);
    EXPECT_EQ(CompareCountedTextIgnoringCase(x, y), ignoringCase);
    EXPECT_EQ(CompareCountedStringsExact(x, y), exact);
    EXPECT_EQ(CompareCountedStrings(x, y, true), exact);
    EXPECT_EQ(CompareCountedStrings(x, y, false), order);
    // This one answers with a truth value, the reverse of the comparisons, where 0 means equal.
    EXPECT_EQ(CountedStringsEqual(x, y, false, false), !ignoringCase);
    EXPECT_EQ(CountedStringsEqual(x, y, true, false), !exact);
  }
  const std::uint8_t literal[] = "pAbc";
  EXPECT_TRUE(CountedStringsEqual(literal, CountedString("abc"), false, false));
  const std::vector<std::uint8_t> endless(256, 'p');  // no zero: the text ends where p says
  EXPECT_TRUE(
      CountedStringsEqual(endless.data(), CountedString(std::string(112, 'P')), false, false));
}

TEST(Text, Numbers) {
  EXPECT_EQ(written(-5), "-5");
  EXPECT_EQ(written(0), "0");
  // One above the lowest 32-bit integer.
  EXPECT_EQ(written(smallestFixed), "-2147483647");
  const struct {
    const char* text;
    std::int32_t number;
  } cases[] = {{"-12a3", -12}, {"+", 0}, {"+7", 7}, {"4294967297", 1}, {" 1", 0}};
  for (const auto& [text, number] : cases) {
    // Not 0, so that an answer of 0 shows that the value was really written. Reading stops at the
    // first character that is no digit, a leading blank included, and a number too large wraps:
    // 4294967297 is 2^32 + 1 and gives 1.
    std::int32_t value = 99;
    StringToNumber(CountedString(text), &value);
    EXPECT_EQ(value, number) << text;
  }
  EXPECT_EQ(formatted(44100), "44100");
  EXPECT_EQ(formatted(2.5), "2.5");
  EXPECT_EQ(formatted(-0.5), "-0.5");
  // Too large for 32 bits, so the greatest integer stands in for it.
  EXPECT_EQ(formatted(1e30), "2147483647");
}

TEST(Text, DatesFitTheirBuffer) {
  // In seconds: 35064 days of 86400, which puts zero at the beginning of 1904.
  constexpr std::uint32_t newYear2000 = 3029529600;
  CountedString text;
  // The length byte goes in as the room that the text may take and comes out as its length, so it
  // must be set again before each call.
  text.bytes[0] = 255;
  FormatDateString(newYear2000, 0, text);
  EXPECT_EQ(text.view(), "Saturday, January 1, 2000");
  text.bytes[0] = 255;
  FormatTimeString(newYear2000 + 13 * 3600 + 62, 0, text);
  EXPECT_EQ(text.view(), "1:01:02 PM");
  // "1:01:02 PM" has 10 characters and needs 11 bytes with its zero. What doesn't fit is left out
  // whole, not cut.
  text.bytes[0] = 10;  // one short, with the zero at the end
  FormatTimeString(newYear2000 + 13 * 3600 + 62, 0, text);
  EXPECT_EQ(text.view(), "");
}

TEST(Text, LowerCase) {
  char text[] = "A\xC9z";
  // With -1 the text is left alone. With 0 only the ASCII letters change, so C9 stays; the
  // platform's routine below turns it into E9 as well.
  LowercaseAsciiText(text, 3, -1);
  EXPECT_STREQ(text, "A\xC9z");
  LowercaseAsciiText(text, 3, 0);
  EXPECT_STREQ(text, "a\xC9z");
  LowercaseTextPlatform(text, 3);
  EXPECT_STREQ(text, "a\xE9z");
}

TEST_F(TextWidths, TruncatedTextNeverGrows) {
  // The dots take 15 pixels, and the result may have no more characters than the text had. At 79
  // pixels, six letters and the dots would fit with 75, but would be nine characters instead of
  // eight, so five letters stay. At 40 there is room for two. At 70 in the middle, 55 pixels are
  // left, and two letters on each side use 40 of them. "ab" stays as it is, since the dots alone
  // are longer.
  const struct {
    const char* text;
    std::int16_t width, mode;
    const char* result;  // null: as it was
  } cases[] = {{"abcdefgh", 80, truncateAtEnd, nullptr},
               {"abcdefgh", 79, truncateAtEnd, "abcde..."},
               {"abcdefgh", 40, truncateAtEnd, "ab..."},
               {"abcdefgh", 14, truncateAtEnd, nullptr},  // not even the dots fit
               {"abcdefgh", 0, truncateAtEnd, nullptr},
               {"ab", 15, truncateAtEnd, nullptr},
               {"abcd", 35, truncateAtEnd, "a..."},
               {"abcdefgh", 70, truncateInMiddle, "ab...gh"},
               {"abcdefgh", 80, truncateInMiddle, nullptr},
               {"abcdefgh", 28, truncateInMiddle, nullptr},
               {"abcd", 39, truncateInMiddle, "..."}};
  for (const auto& [text, width, mode, result] : cases) {
    SCOPED_TRACE(testing::Message() << text << ' ' << width << ' ' << mode);
    CountedString counted(text);
    const std::size_t length = counted.view().size();
    // A mark right behind the text, to show that nothing is written past its old end.
    counted.bytes[length + 1] = '!';
    EXPECT_EQ(TruncateCountedTextToWidth(width, counted, mode), result != nullptr);
    EXPECT_EQ(counted.view(), result ? result : text);
    EXPECT_EQ(counted.bytes[length + 1], '!');
  }
}

TEST_F(TextWidths, LinesBreakAtBlanksAndReturns) {
  // A blank at the break needs no room: 30 pixels are enough for "one", and the offset is that of
  // the blank. A return has no width either, but the offset lies behind it. If not even a word
  // fits, a line's first piece is cut between characters and takes at least one, so that layout
  // always gets on; a later piece answers 0 and leaves the word to the next line.
  const struct {
    const char* text;
    int width, offset;  // offset: whether this is a line's first piece
    LineBreak answer;
    int at;
  } cases[] = {{"one two", 100, 1, textFits, 7},         {"one two", 70, 1, textFits, 7},
               {"one two", 69, 1, breaksAtWord, 3},      {"one two", 30, 1, breaksAtWord, 3},
               {"one two", 29, 1, breaksAtCharacter, 2}, {"one two\r", 70, 1, breaksAtWord, 8},
               {"onetwo", 0, 1, breaksAtCharacter, 1},   {"onetwo", 25, 0, breaksAtWord, 0},
               {"one\rtwo", 100, 1, breaksAtWord, 4},    {"onetwo", -1, 1, breaksAtCharacter, 1},
               {"onetwo", -1, 0, breaksAtWord, 0},       {"", 100, 1, textFits, 0}};
  for (const auto& [text, width, first, answer, at] : cases) {
    SCOPED_TRACE(testing::Message() << text << ' ' << width << ' ' << first);
    FixedPoint room = width * fixedOne;
    // Goes in as the flag for a first piece and comes out as the place of the break.
    std::int32_t offset = first;
    const auto length = static_cast<std::int32_t>(std::strlen(text));
    EXPECT_EQ(FindLineBreak(text, length, 0, length, 0, &room, &offset), answer);
    EXPECT_EQ(offset, at);
    if (answer == textFits && length) {
      // Text that fits takes its 70 pixels off the room: 100 leaves 30.
      EXPECT_EQ(room, (width - 70) * fixedOne);
    }
  }
  // A line that begins inside the text never ends before it does.
  for (const auto& [width, first, at] :
       {std::tuple{25, 1, 7}, {25, 0, 5}, {-1, 1, 6}, {-1, 0, 5}}) {
    // The piece begins at 5, inside "twothree". 25 pixels hold two characters, so a first piece
    // ends at 7, and one without any room at 6. A later piece stays at 5 and doesn't go back to
    // the blank at 3.
    FixedPoint room = width * fixedOne;
    std::int32_t offset = first;
    EXPECT_EQ(FindLineBreak("one twothree", 12, 5, 12, 0, &room, &offset),
              first ? breaksAtCharacter : breaksAtWord);
    EXPECT_EQ(offset, at);
  }
  TextRange word;
  // Offset 5 is in "two", and its bounds are the blanks on either side, at 3 and 7. An offset on a
  // blank itself gives an empty range.
  FindWordBounds("one two six", 11, 5, 0, 0, 0, 0, &word);
  EXPECT_EQ(word, (TextRange{3, 7}));
  FindWordBounds("one two six", 11, 3, 0, 0, 0, 0, &word);
  EXPECT_EQ(word, (TextRange{3, 3}));
}
