// Where lines break and lie. Behind a final return there is one line more than the record counts;
// it is empty.
#pragma once

#include "toolbox/text_edit/open_text.h"

namespace lumenfold::text_edit {

/// The line that an offset belongs to where one wraps into the next. Behind a return or a blank it
/// is always the later one.
enum class Side { earlier, later };

/// What an edit has done: the characters that are new, and by how much those behind have moved.
struct Change {
  Span text;
  int growth = 0;
  bool reachesEnd = false;  // anything behind may have changed too
};

/// Makes line starts and heights grow, by many at a time; false without memory.
bool makeRoomForLines(const OpenText& edit, int lines);

/// Breaks the lines that the change touches; answers the first and the last that look different.
struct LineRange {
  int first, last;
};
LineRange layOutLines(const OpenText& edit, const Change& change);
inline void layOutAllLines(const OpenText& edit) { layOutLines(edit, {{0, 0}, 0, true}); }

Span spanOfLine(const OpenText& edit, int line);
int lineOfOffset(const OpenText& edit, int offset, Side side);
/// -1 above the text, the line count or more below it.
int lineOfVertical(const OpenText& edit, int v);

LineHeightEntry heightOfLine(const OpenText& edit, int line);
int topOfLine(const OpenText& edit, int line);
inline int bottomOfLine(const OpenText& edit, int line) {
  return topOfLine(edit, line) + heightOfLine(edit, line).height;
}
/// As wide as the destination.
Rectangle band(const OpenText& edit, int top, int bottom);

int widthOf(const OpenText& edit, Span span);
/// Where the line's text begins.
int leftOfLine(const OpenText& edit, int line);

PointVH pointOfOffset(const OpenText& edit, int offset, Side side);
/// Notes in the record whether the point lies behind the line's end.
int offsetOfPoint(const OpenText& edit, PointVH point);

bool hitTest(std::int16_t count, std::int16_t distance, Word, const void* text, ToolboxTextEdit*,
             TextEditHandle, std::int16_t* width, std::int16_t* offset, bool* leadingEdge);

}  // namespace lumenfold::text_edit
