// Strings: counted ones (a length byte, then the text) and zero-terminated ones, numbers, dates,
// and text cut to a width in pixels.
#pragma once

#include <lumenfold/wide_math.h>

namespace lumenfold {

// Between counted and zero-terminated strings
inline constexpr Operation<0x28, 23, CountedText(void* buffer)> CToCountedStringInPlace;
inline constexpr Operation<0x28, 24, void(void* buffer)> CountedToCStringInPlace;
inline constexpr Operation<0x28, 25, void(CountedText to, const char* source)> CToCountedStringCopy;
inline constexpr Operation<0x28, 26, std::int32_t(char* to, ConstCountedText source)>
    CountedToCStringCopy;
/// A string written as a literal "pText" has the letter p where its length belongs: puts it right.
/// The letter is the number 112, so of a longer literal only 112 characters count, here and
/// wherever a literal is taken.
inline constexpr Operation<0x28, 27, CountedText(CountedText)> FixCountedStringLiteral;
/// The caller's.
inline constexpr Operation<0x28, 2, Handle(ConstCountedText)> NewStringHandle;
/// The 'STR ' resource of that id, which stays its file's.
inline constexpr Operation<0x28, 4, Handle(std::int16_t id)> GetStringResource;

// Comparisons: -1, 0 or 1 where there is an order; 0 for equal and 1 for different otherwise. They
// go by the characters' numbers, and only A to Z are the same in both cases. For letters like É,
// let LowercaseTextPlatform change both texts first.
inline constexpr Operation<0x28, 28, std::int16_t(ConstCountedText, ConstCountedText)>
    CompareCountedStringsExact;
inline constexpr Operation<0x28, 35, std::int16_t(ConstCountedText, ConstCountedText, bool exact)>
    CompareCountedStrings;
inline constexpr Operation<0x28, 31, std::int16_t(ConstCountedText, ConstCountedText)>
    CompareCountedTextIgnoringCase;
inline constexpr Operation<0x28, 32,
                           std::int16_t(const void* a, const void* b, std::int16_t lengthOfA,
                                        std::int16_t lengthOfB)>
    CompareTextIgnoringCase;
/// The length of a in the high half, that of b in the low half.
inline constexpr Operation<0x28, 39,
                           std::int16_t(const void* a, const void* b, std::uint32_t lengths)>
    CompareTextPackedLengths;
/// Also 1 when both have a zero byte at the same place and are equal before it: sort by < 0.
inline constexpr Operation<0x28, 33,
                           std::int16_t(const void* a, const void* b, std::int16_t lengthOfA,
                                        std::int16_t lengthOfB)>
    CompareTextOrder;
/// Also takes "pText" literals. The last argument has no meaning.
inline constexpr Operation<0x28, 34,
                           bool(ConstCountedText, ConstCountedText, bool caseSensitive, bool)>
    CountedStringsEqual;

// Numbers, dates and times
inline constexpr Operation<0x28, 36, void(std::int32_t, CountedText out)> NumberToString;
inline constexpr Operation<0x28, 37, void(ConstCountedText, std::int32_t* out)> StringToNumber;
/// The whole part and, unless it is 0, one decimal.
inline constexpr Operation<0x28, 40,
                           std::int32_t(const Extended80*, const void* format, const void* parts,
                                        CountedText out)>
    FormatExtendedNumber;
/// The date in the user's long form; the buffer's first byte says how many bytes it takes.
inline constexpr Operation<
    0x28, 29, void(std::uint32_t secondsSince1904, std::int16_t format, CountedText buffer)>
    FormatDateString;
inline constexpr Operation<
    0x28, 30, void(std::uint32_t secondsSince1904, std::int16_t format, CountedText buffer)>
    FormatTimeString;

/// A to Z become a to z; code is 0, or nothing happens.
inline constexpr Operation<0x28, 9, void(void* text, std::int16_t length, std::int16_t code)>
    LowercaseAsciiText;
/// All letters of code page 1252.
inline constexpr Operation<0x28, 16, void(void* text, std::int16_t length)> LowercaseTextPlatform;

// Widths in pixels, in the current port's font

/// Where TruncateTextToWidth puts the three dots. In the middle they take their room twice.
inline constexpr std::int16_t truncateAtEnd = 0;
inline constexpr std::int16_t truncateInMiddle = 16384;

/// 1 when the text was too wide and has been cut, else 0.
inline constexpr Operation<
    0x28, 7, std::int16_t(std::int16_t width, void* text, std::int16_t* length, std::int16_t mode)>
    TruncateTextToWidth;
inline constexpr Operation<0x28, 6,
                           std::int16_t(std::int16_t width, CountedText, std::int16_t mode)>
    TruncateCountedTextToWidth;

struct TextRange {
  std::int16_t start, end;
  friend bool operator==(const TextRange&, const TextRange&) = default;
};
/// The run of other characters than blanks around the offset, with the blank in front of it;
/// nothing at a blank. The four words have no meaning.
inline constexpr Operation<0x28, 8,
                           void(const void* text, std::int16_t length, std::int16_t offset, Word,
                                Word, Word, Word, TextRange* out)>
    FindWordBounds;

/// What FindLineBreak answers.
enum LineBreak : std::int16_t {
  breaksAtWord = 0,
  breaksAtCharacter = 1,
  textFits = 2,  // the whole range is on the line
};
/// Where a line of the given width ends. offset is not 0 for a line's first piece on entry; on
/// return it holds the break: the blank in front of the word that doesn't fit, or what follows a
/// return. A piece that fits takes its width off the line's.
inline constexpr Operation<0x28, 5,
                           LineBreak(const void* text, std::int32_t length, std::int32_t start,
                                     std::int32_t end, std::int32_t flags, FixedPoint* width,
                                     std::int32_t* offset)>
    FindLineBreak;

// Without an effect, for callers that still use it
inline constexpr Operation<0x28, 38, std::int32_t(Word, Word, Word)> ReturnZeroTextOp;

}  // namespace lumenfold
