// Texts cut to a width in pixels, and lines broken at it.

#include <lumenfold/text_utilities.h>

#include "frame/hooks.h"
#include "frame/operations.h"
#include "frame/text.h"

namespace lumenfold {
namespace {

int widthOf(const char* text, int first, int count) {
  if (!hooks::textWidth || count < 1) return 0;
  return hooks::textWidth(text, static_cast<std::int16_t>(first), static_cast<std::int16_t>(count));
}

// ---- Truncation

constexpr std::string_view dots = "...";
constexpr int dotCount = static_cast<int>(dots.size());

/// The text from `from` up to `to` gives way to the dots.
int replaceByDots(char* text, int length, int from, int to) {
  std::memmove(text + from + dotCount, text + to, static_cast<std::size_t>(length - to));
  dots.copy(text + from, dots.size());
  return from + dotCount + length - to;
}

int truncateAtTheEnd(char* text, int length, int room) {
  int kept = 0;
  while (kept < length - dotCount && widthOf(text, 0, kept + 1) <= room) ++kept;
  return replaceByDots(text, length, kept, length);
}

int truncateInTheMiddle(char* text, int length, int half) {
  // From the ends inwards: so a long text is not measured again and again.
  int head = 0, tail = length;
  while (head < length - 1 && widthOf(text, 0, head + 1) <= half) ++head;
  while (tail > head + 1 && widthOf(text, tail - 1, length - tail + 1) <= half) --tail;
  // What goes must be as long as the dots: the text may not outgrow its place.
  while (tail - head < dotCount) tail < length ? ++tail : --head;
  return replaceByDots(text, length, head, tail);
}

std::int16_t truncateTextToWidth(std::int16_t width, void* text, std::int16_t* length,
                                 std::int16_t mode) {
  auto* characters = static_cast<char*>(text);
  if (width == 0 || *length < dotCount || widthOf(characters, 0, *length) <= width) return 0;
  const int dotsWidth = widthOf(dots.data(), 0, dotCount);
  const bool inMiddle = mode == truncateInMiddle;
  const int room = (inMiddle ? width / 2 : width) - dotsWidth;
  if (room < 0) return 0;
  *length = static_cast<std::int16_t>(inMiddle ? truncateInTheMiddle(characters, *length, room)
                                               : truncateAtTheEnd(characters, *length, room));
  return 1;
}

std::int16_t truncateCountedTextToWidth(std::int16_t width, CountedText text, std::int16_t mode) {
  std::int16_t length = text[0];
  const std::int16_t truncated = truncateTextToWidth(width, text + 1, &length, mode);
  text[0] = static_cast<std::uint8_t>(length);
  return truncated;
}

// ---- Line breaks

/// How many characters a width has room for, and how wide they are.
struct Fit {
  int count, width;
};

Fit fitOf(const char* text, int length, FixedPoint room) {
  // Doubling, then halving: so a line is measured a few times, not once for each character.
  const auto measure = [text](int count) { return Fit{count, widthOf(text, 0, count)}; };
  const auto fits = [room](Fit fit) { return std::int64_t{fit.width} * fixedOne <= room; };
  Fit within{0, 0}, beyond = measure(std::min(32, length));
  while (fits(beyond)) {
    within = beyond;
    if (within.count == length) return within;
    beyond = measure(std::min(within.count * 2, length));
  }
  while (beyond.count - within.count > 1) {
    const Fit middle = measure((within.count + beyond.count) / 2);
    (fits(middle) ? within : beyond) = middle;
  }
  return within;
}

/// The run of other characters than blanks around an offset, and the blank in front of it.
struct WordEnds {
  int start, end;
};
WordEnds wordAt(const char* text, int length, int offset) {
  int start = std::clamp(offset, 0, std::max(length, 0)), end = start;
  const bool atBlank = start < length && text[start] == ' ';
  if (!atBlank) {
    while (start > 0 && (start == length || text[start] != ' ')) --start;
    while (end < length && text[end] != ' ') ++end;
  }
  return {start, end};
}

void findWordBounds(const void* text, std::int16_t length, std::int16_t offset, Word, Word, Word,
                    Word, TextRange* out) {
  const WordEnds word = wordAt(static_cast<const char*>(text), length, offset);
  *out = {static_cast<std::int16_t>(word.start), static_cast<std::int16_t>(word.end)};
}

LineBreak findLineBreak(const void* text, std::int32_t length, std::int32_t start, std::int32_t end,
                        std::int32_t, FixedPoint* width, std::int32_t* offset) {
  const auto* characters = static_cast<const char*>(text);
  const bool firstPiece = *offset != 0;
  if (length < 1) {
    *offset = 0;
    return textFits;
  }
  start = std::max(start, 0);
  end = std::min(end, length);
  if (end - start < 1) {
    *offset = end;
    return textFits;
  }
  if (*width < 0) {  // a line takes one character at least
    *offset = firstPiece ? start + 1 : start;
    return firstPiece ? breaksAtCharacter : breaksAtWord;
  }
  const std::string_view range(characters + start, static_cast<std::size_t>(end - start));
  const std::size_t lineEnd = range.find('\r');
  const bool endsLine = lineEnd != range.npos;
  const int count = static_cast<int>(endsLine ? lineEnd : range.size());
  const Fit fit = fitOf(range.data(), count, *width);
  if (fit.count == count) {
    *offset = start + count + endsLine;
    *width -= fit.width * fixedOne;
    return endsLine ? breaksAtWord : textFits;
  }
  // A word that begins before the line doesn't take the break back there.
  const int beyond = start + fit.count;
  const int word = std::max(wordAt(characters, length, beyond).start, start);
  if (word == start && firstPiece) {
    *offset = std::max(beyond, start + 1);
    return breaksAtCharacter;
  }
  *offset = word;
  return breaksAtWord;
}

constexpr Implementation operations[] = {
    implements<TruncateTextToWidth, truncateTextToWidth>(),
    implements<TruncateCountedTextToWidth, truncateCountedTextToWidth>(),
    implements<FindWordBounds, findWordBounds>(),
    implements<FindLineBreak, findLineBreak>(),
};
const OperationList textWidthOperations{operations};

}  // namespace
}  // namespace lumenfold
