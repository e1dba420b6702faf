/*
 * Breaks text into lines that fit the destination's width, and translates between offsets, lines
 * and points. layOutLines fills the record's line starts and, for styled text, the line heights;
 * the queries read both, so it has to run after a change before they are asked. Start n + 1 is
 * also the end of line n, so there is one more start than lines. Heights come from the record when
 * it has a fixed line height or no styles, otherwise from the stored entries, while widths are
 * measured anew at each call.
 */
#include "toolbox/text_edit/lines.h"

#include <lumenfold/text_drawing.h>
#include <lumenfold/text_utilities.h>

#include "drawing/geometry/rectangles.h"
#include "frame/operations.h"
#include "toolbox/text_edit/style_runs.h"

namespace lumenfold::text_edit {
namespace {

// The top bit of a stored height isn't part of the height, so sums and answers mask it off.
constexpr int heightBits = 0x7FFF;

constexpr bool isBreak(char c) { return c == '\r' || c == ' '; }

/// What shows behind a return, or a blank that a line wraps at, is the next line.
bool endsWithBreak(const OpenText& edit, Span line) {
  // A blank at the very end of the text doesn't count, as no line wraps there.
  const char last = line.isEmpty() ? 0 : edit.text()[line.end - 1];
  return last == '\r' || (last == ' ' && line.end < edit->length);
}

/// Without the blanks that it wraps at: they may reach over the edge.
Span shownSpanOfLine(const OpenText& edit, int line) {
  Span span = spanOfLine(edit, line);
  // A line {0, 4} of two letters and two blanks gives {0, 2}. The last line keeps its blanks,
  // since it doesn't wrap at them.
  if (span.end < edit->length)
    while (!span.isEmpty() && edit.text()[span.end - 1] == ' ') --span.end;
  return span;
}

// Only for styled text. The pointer holds until makeRoomForLines resizes the block, so it is
// fetched anew at each use.
LineHeightEntry* lineHeights(const OpenText& edit) { return *(*edit->styleRecord)->lineHeights; }

/// The stored line that holds the character at an offset.
int storedLineOf(const OpenText& edit, int offset) {
  const std::int16_t* const starts = edit->lineStarts;
  const int count = std::max<int>(edit->lineCount, 1);
  return static_cast<int>(std::upper_bound(starts + 1, starts + count, offset) - starts) - 1;
}

/// Where a line breaks when a word doesn't fit that began in an earlier stretch, or in none.
int breakBefore(const OpenText& edit, int begin, Span stretch, FixedPoint room) {
  const std::string_view text = edit.text();
  // The search takes in the stretch's first character, which may itself be the blank. A blank at
  // the line's beginning doesn't count, as nothing would stand before the break.
  const std::size_t blank = text.substr(begin, stretch.start + 1 - begin).rfind(' ');
  if (blank != text.npos && blank > 0) return begin + static_cast<int>(blank);
  // Without a blank the word is cut where the room ends. If no character of the stretch fits, the
  // answer is the stretch's start.
  int end = stretch.start;
  while (end < stretch.end && widthOf(edit, {stretch.start, end + 1}) * fixedOne <= room) ++end;
  return end;
}

// Goes through the stretches until one holds the break, and answers where the next line starts.
// When everything fits, that is the end of the text.
int findLineEnd(const OpenText& edit, int begin) {
  constexpr int margin = 2;
  FixedPoint room = in16Bits(lumenfold::widthOf(edit->destination) - margin) * fixedOne;
  int end = edit->length;
  forEachStretch(edit, {begin, edit->length}, [&](Span stretch) {
    std::int32_t offset = stretch.start == begin;
    const LineBreak kind = FindLineBreak(&edit.text()[stretch.start], edit->length - stretch.start,
                                         0, stretch.length(), 0, &room, &offset);
    if (kind != textFits)
      end = offset > 0 ? stretch.start + offset : breakBefore(edit, begin, stretch, room);
    return kind == textFits;
  });
  if (end > begin && edit.text()[end - 1] == '\r') return end;
  // The blanks that it breaks at end it, with a return behind them: the next one begins with a
  // word.
  while (end < edit->length && edit.text()[end] == ' ') ++end;
  return end < edit->length && edit.text()[end] == '\r' ? end + 1 : end;
}

LineHeightEntry tallestIn(const OpenText& edit, Span span) {
  const ToolboxTextEdit& record = **edit.handle();
  LineHeightEntry tallest{};
  // The span must not be empty, as the last run is that of its last character. Height and ascent
  // are compared apart: runs of 12 with ascent 9 and of 14 with ascent 8 give 14 and 9.
  for (int run = runAt(record, span.start), last = runAt(record, span.end - 1); run <= last;
       ++run) {
    const LineHeightEntry line = styleOfRun(record, run).line;
    tallest = {std::max(tallest.height, line.height), std::max(tallest.ascent, line.ascent)};
  }
  return tallest;
}

}  // namespace

bool makeRoomForLines(const OpenText& edit, int lines) {
  constexpr std::size_t atATime = 128, fixed = offsetof(ToolboxTextEdit, lineStarts);
  // 127 lines get 128 slots, 128 lines get 256.
  const std::size_t slots = (lines / atATime + 1) * atATime;  // the last line has an end, too
  // Blocks only grow here. Growing may move the record, so a pointer to its line starts must not
  // be kept across a call.
  const auto growTo = [](std::size_t size, Handle block) {
    return bytesOf(block).size() >= size || resizeBlock(block, size);
  };
  return growTo(fixed + slots * sizeof(std::int16_t), asHandle(edit.handle())) &&
         (!edit.isStyled() ||
          growTo(slots * sizeof(LineHeightEntry), asHandle((*edit->styleRecord)->lineHeights)));
}

LineRange layOutLines(const OpenText& edit, const Change& change) {
  const int oldCount = edit->lineCount;
  // A word that has become shorter may now fit the line before.
  const int first = std::max(storedLineOf(edit, change.text.start - 1) - 1, 0);
  edit->lineStarts[0] = 0;
  bool linesBelowMove = false;
  int line = first;
  for (int begin = edit->lineStarts[line];
       begin < edit->length && makeRoomForLines(edit, line + 1);) {
    const int end = findLineEnd(edit, begin);
    // Without progress the loop would never end.
    if (end <= begin) break;
    if (edit.isStyled()) {
      const LineHeightEntry tallest = tallestIn(edit, {begin, end});
      // Slots from the old count on hold no height of a current line, so they aren't compared.
      linesBelowMove |= line >= oldCount || lineHeights(edit)[line].height != tallest.height;
      lineHeights(edit)[line] = tallest;
    }
    ++line;
    std::int16_t* const starts = edit->lineStarts;
    // Until it is overwritten, starts[line] is the old start. If, past the change, it has moved by
    // just the growth, the breaks behind it stay the same. With starts 0, 10, 20, 30 and three
    // characters inserted at 4, a first end of 13 turns the rest into 13, 23, 33, and the line
    // count stays 3.
    if (!change.reachesEnd && end >= change.text.end && line < oldCount &&
        starts[line] + change.growth == end) {
      for (int rest = line; rest <= oldCount; ++rest) starts[rest] += change.growth;
      // A changed height shifts everything below, so the range then runs to the last line.
      return {first, linesBelowMove ? lineOfOffset(edit, edit->length, Side::later) : line};
    }
    starts[line] = in16Bits(end);
    begin = end;
  }
  edit->lineCount = in16Bits(line);
  const int last = lineOfOffset(edit, edit->length, Side::later);
  // A text that has lost lines may now end above the line where breaking began.
  return {std::min(first, last), last};
}

Span spanOfLine(const OpenText& edit, int line) {
  if (line >= edit->lineCount) return {edit->length, edit->length};
  // The starts can be older than the text, whose length OpenText takes from its block, so both
  // ends are capped.
  return {std::min(edit->lineStarts[line], edit->length),
          std::min(edit->lineStarts[line + 1], edit->length)};
}

int lineOfOffset(const OpenText& edit, int offset, Side side) {
  const int count = edit->lineCount;
  if (offset <= 0 || count == 0) return 0;
  if (offset >= edit->lineStarts[count]) return edit.text().ends_with('\r') ? count : count - 1;
  const bool belongsToLater = side == Side::later || isBreak(edit.text()[offset - 1]);
  return storedLineOf(edit, belongsToLater ? offset : offset - 1);
}

int lineOfVertical(const OpenText& edit, int v) {
  int rest = v - edit->destination.top;
  if (edit->lineCount == 0 || rest <= 0) return -1;
  // The result isn't capped and may pass the line count. The divisor of at least 1 covers a height
  // of 0.
  if (edit->lineHeight > 0 || !edit.isStyled()) return rest / std::max<int>(edit->lineHeight, 1);
  int line = 0;
  while (line < edit->lineCount && (rest -= lineHeights(edit)[line].height & heightBits) > 0)
    ++line;
  return line;
}

LineHeightEntry heightOfLine(const OpenText& edit, int line) {
  if (edit->lineHeight > 0 || !edit.isStyled()) return {edit->lineHeight, edit->fontAscent};
  if (line < edit->lineCount) {
    const LineHeightEntry stored = lineHeights(edit)[line];
    return {in16Bits(stored.height & heightBits), stored.ascent};
  }
  // The line behind the stored ones has no entry. It is as high as the null style if the selection
  // starts at the end of the text and there is one, otherwise as the style found there.
  const Elements next = edit->selectionStart == edit->length ? nullStyle(edit) : Elements{};
  return next.empty() ? styleAt(edit, edit->length).line : next.front().line;
}

int topOfLine(const OpenText& edit, int line) {
  line = std::min<int>(line, edit->lineCount);
  int top = edit->destination.top;
  if (edit->lineHeight > 0 || !edit.isStyled()) return top + line * edit->lineHeight;
  for (const LineHeightEntry above : std::span(lineHeights(edit), line))
    top += above.height & heightBits;
  return top;
}

Rectangle band(const OpenText& edit, int top, int bottom) {
  return {in16Bits(top), edit->destination.left, in16Bits(bottom), edit->destination.right};
}

int widthOf(const OpenText& edit, Span span) {
  int width = 0;
  forEachStretch(edit, span, [&](Span stretch) {
    width +=
        MeasureTextSpan(edit.text().data(), in16Bits(stretch.start), in16Bits(stretch.length()));
    return true;
  });
  return width;
}

int leftOfLine(const OpenText& edit, int line) {
  const int left = edit->destination.left;
  if (edit->justification != justifyRight && edit->justification != justifyCenter) return left;
  const int spare =
      lumenfold::widthOf(edit->destination) - widthOf(edit, shownSpanOfLine(edit, line));
  // In a destination 100 wide, text of 41 leaves 59: it starts 59 in when flush right, 29 when
  // centered. Text that is too wide starts at the left edge.
  return left + std::max(edit->justification == justifyRight ? spare : spare >> 1, 0);
}

PointVH pointOfOffset(const OpenText& edit, int offset, Side side) {
  const int line = lineOfOffset(edit, offset, side);
  const Span span = spanOfLine(edit, line);
  int h = leftOfLine(edit, line) + widthOf(edit, {span.start, std::min(offset, span.end)});
  if (span.isEmpty() && edit->justification != justifyCenter)  // the caret stays inside
    h += edit->justification == justifyRight ? -1 : 1;
  // Behind blanks that reach over the edge, the caret waits there.
  return {in16Bits(bottomOfLine(edit, line)), in16Bits(std::min<int>(h, edit->destination.right))};
}

bool hitTest(std::int16_t count, std::int16_t distance, Word, const void* text, ToolboxTextEdit*,
             TextEditHandle, std::int16_t* width, std::int16_t* offset, bool* leadingEdge) {
  const auto edge = [text](int characters) {
    return MeasureTextSpan(text, 0, in16Bits(characters));
  };
  *width = edge(count);
  // The width is set even then: offsetOfPoint takes it off the distance before it tries the next
  // stretch.
  if (distance >= *width) return false;
  int before = 0, behind = count;  // the distance lies between their edges
  // edge(before) <= distance < edge(behind) holds throughout, given a distance of 0 or more. With
  // four characters of 10 each and a distance of 17, behind falls to 2 and before rises to 1;
  // offset 2 wins, being 3 away against 7.
  while (behind - before > 1) {
    const int middle = (before + behind) / 2;
    (edge(middle) <= distance ? before : behind) = middle;
  }
  *leadingEdge = distance - edge(before) < edge(behind) - distance;
  *offset = in16Bits(*leadingEdge ? before : behind);
  return true;
}

int offsetOfPoint(const OpenText& edit, PointVH point) {
  edit->hitPoint = point;
  const int line = lineOfVertical(edit, point.v);
  edit->lineEnd = line >= edit->lineCount ? laterLine : 0;
  if (line < 0) return 0;
  if (line >= edit->lineCount) return edit->length;
  Span span = spanOfLine(edit, line);
  // A point far to the right of a line {0, 3} that wraps at a blank gives 2, since offset 3
  // belongs to the next line.
  if (endsWithBreak(edit, span)) --span.end;
  int distance = point.h - leftOfLine(edit, line);
  if (distance <= 0) return span.start;
  int found = -1;
  forEachStretch(edit, span, [&](Span stretch) {
    std::int16_t width, offset;
    bool leadingEdge;
    if (hitTest(in16Bits(stretch.length()), in16Bits(distance), 0, &edit.text()[stretch.start],
                *edit.handle(), edit.handle(), &width, &offset, &leadingEdge))
      found = stretch.start + offset;
    distance -= width;
    return found < 0;
  });
  if (found >= 0) return found;
  edit->lineEnd = laterLine;
  return span.end;
}

namespace {

// The change passed on reaches the end, which keeps layOutLines from stopping at the first break
// that matches.
void recalculate(TextEditHandle handle) { layOutAllLines(OpenText(handle)); }

std::int16_t offsetAtPoint(PointVH point, TextEditHandle handle) {
  return in16Bits(offsetOfPoint(OpenText(handle), point));
}

PointVH pointAtOffset(std::int16_t offset, TextEditHandle handle) {
  return pointOfOffset(OpenText(handle), offset, Side::later);
}

std::int32_t linesHeight(std::int32_t last, std::int32_t first, TextEditHandle handle) {
  const OpenText edit(handle);
  // Equal numbers ask for one line and aren't capped, so the empty line behind a final return can
  // be measured. Otherwise a last of 10 among 3 lines becomes 2; without lines it becomes -1,
  // which gives 0.
  if (last != first) last = std::min(last, edit->lineCount - 1);
  const int top = topOfLine(edit, std::max(first, 0));
  return last < 0 && last != first ? 0 : bottomOfLine(edit, std::max(last, 0)) - top;
}

constexpr Implementation operations[] = {
    implements<TextEditRecalculate, recalculate>(),
    implements<TextEditOffsetAtPoint, offsetAtPoint>(),
    implements<TextEditPointAtOffset, pointAtOffset>(),
    implements<TextEditLinesHeight, linesHeight>(),
};
const OperationList lineOperations{operations};

}  // namespace
}  // namespace lumenfold::text_edit
