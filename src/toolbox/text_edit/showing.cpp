/*
 * Draws an opened record's lines, highlight and caret into its port, and scrolls them. Since
 * highlight and caret are inversions, a caller hides them while the old selection, active state
 * and layout still hold, makes its change, and shows them again. Scrolling moves the existing
 * pixels and then repaints only what was uncovered, with the clip making sure that nothing is
 * inverted twice. The record's caret rectangle and its visible flag are the shared memory of what
 * the screen shows.
 */
#include "toolbox/text_edit/showing.h"

#include <lumenfold/colors.h>
#include <lumenfold/os_utilities.h>
#include <lumenfold/shapes.h>

#include "drawing/geometry/rectangles.h"
#include "frame/operations.h"
#include "toolbox/events/events.h"
#include "toolbox/text_edit/style_runs.h"

namespace lumenfold::text_edit {
namespace {

// ---- Text

void erase(const OpenText& edit, int top, int bottom) {
  const Rectangle area = band(edit, top, bottom);
  EraseRectangle(&area);
}

// The pen is placed once per line, and each stretch goes on where the one before left it. A styled
// record sets the colour anew for each stretch. The hook can be null after an exchange; then no
// text is drawn.
void drawLine(const OpenText& edit, int line, int baseLine) {
  MovePenTo(in16Bits(leftOfLine(edit, line)), in16Bits(baseLine));
  const auto draw = reinterpret_cast<TextEditDrawHook>(edit.companion().hooks[drawHook]);
  forEachStretch(edit, spanOfLine(edit, line), [&](Span stretch) {
    if (edit.isStyled()) {
      const RGBTriple color = styleAt(edit, stretch.start).style.color;
      SetForegroundRGB(&color);
    }
    if (draw)
      draw(edit.text().data(), in16Bits(stretch.start), in16Bits(stretch.length()), *edit.handle(),
           edit.handle());
    return true;
  });
}

/// Behind the last line the ground is cleared down to `groundEnd`. Answers the area drawn.
Rectangle drawLines(const OpenText& edit, LineRange lines, int groundEnd) {
  const int start = topOfLine(edit, lines.first);
  int top = start;
  for (int line = lines.first; line <= lines.last; ++line) {
    const LineHeightEntry size = heightOfLine(edit, line);
    erase(edit, top, top + size.height);
    drawLine(edit, line, top + size.ascent);
    top += size.height;
  }
  // Asking for the top of the line behind the last gives the text's bottom. The cleared ground
  // counts as drawn, so the answered band reaches down to it.
  if (lines.last >= edit->lineCount - 1) {
    erase(edit, topOfLine(edit, edit->lineCount), groundEnd);
    top = std::max(top, groundEnd);
  }
  return band(edit, start, top);
}

// ---- The highlight

void useHighlightColor() { globals().highlightModeFlags &= ~highlightUsedUp; }

void highlightInLine(const OpenText& edit, int line, Span selected) {
  const Span all = spanOfLine(edit, line);
  const int textLeft = leftOfLine(edit, line), textRight = textLeft + widthOf(edit, all);
  Rectangle area = band(edit, topOfLine(edit, line), bottomOfLine(edit, line));
  // A line of one character, such as a lone return, keeps the whole band: measured, it could come
  // out with no width and be dropped below.
  if (all.length() != 1) {
    area.left = in16Bits(textLeft + widthOf(edit, {all.start, selected.start}));
    area.right = in16Bits(textLeft + widthOf(edit, {all.start, std::min(selected.end, all.end)}));
    if (area.left >= area.right) return;
  }
  // A highlight that touches the text's edge on either side is carried on to the view's edge,
  // unless only text is to be highlighted.
  if (!edit.has(textOnlyHighlightFeature)) {
    if (area.left <= textLeft) area.left = edit->view.left;
    if (area.right >= textRight) area.right = edit->view.right;
  }
  highlightRectangle(&area, *edit.handle());
}

void highlightLines(const OpenText& edit, Span selected) {
  const int first = lineOfOffset(edit, selected.start, Side::later);
  const int last = lineOfOffset(edit, selected.end - 1, Side::later);
  highlightInLine(edit, first, selected);
  if (edit.has(textOnlyHighlightFeature)) {
    for (int line = first + 1; line < last; ++line) highlightInLine(edit, line, selected);
  } else if (last > first + 1) {
    // The lines between the first and the last are selected across the view, so one rectangle
    // covers them.
    const Rectangle middle = band(edit, topOfLine(edit, first + 1), topOfLine(edit, last));
    highlightRectangle(&middle, *edit.handle());
  }
  if (last > first) highlightInLine(edit, last, selected);
}

// While the region is recorded, highlightRectangle frames its areas, the record being inactive,
// and the frames build one outline. Taking away the same region inset by one pixel leaves a border
// one pixel wide: of 20 by 10, the inner 18 by 8 goes. It is inverted, so a second call removes
// it. Without memory for the regions nothing is drawn.
void outlineLines(const OpenText& edit, Span selected) {
  const WorkRegion outline, inside;
  if (!outline || !inside) return;
  StartRegionRecording();
  highlightLines(edit, selected);
  StopRegionRecording(outline);
  CopyRegion(outline, inside);
  InsetRegion(inside, 1, 1);
  SubtractRegions(outline, inside, outline);
  useHighlightColor();
  InvertRegion(outline);
}

// ---- The caret

void drawCaret(const OpenText& edit) {
  const Side side = edit->caretSide ? Side::later : Side::earlier;
  const PointVH foot = pointOfOffset(edit, edit->selectionStart, side);
  const int top = topOfLine(edit, lineOfOffset(edit, edit->selectionStart, side));
  // The caret is one pixel wide and stands left of the point: at 50 it covers 49 to 50.
  // Right-justified text puts it at the point itself, held inside the destination: with a right
  // edge of 200 it starts at 199 at most.
  const int left = std::min(edit->justification == justifyRight ? foot.h : foot.h - 1,
                            edit->destination.right - 1);
  // The rectangle is stored because hideCaret inverts exactly this one, without asking the layout
  // again.
  edit->caret = {in16Bits(top), in16Bits(left), foot.v, in16Bits(left + 1)};
  invertCaret(&edit->caret, *edit.handle());
}

// ---- Updating and scrolling

void redrawArea(const OpenText& edit, const Rectangle& area) {
  const int count = edit->lineCount;
  const int top = lineOfVertical(edit, area.top), bottom = lineOfVertical(edit, area.bottom);
  const int first = top > 0 && top < count ? top - 1 : 0;
  const int last = bottom >= 0 && bottom < count ? bottom + 1 : count;
  const LineRange lines{first, lineOfOffset(edit, spanOfLine(edit, last).start, Side::later)};
  const Rectangle drawn = drawLines(edit, lines, edit->destination.bottom);
  // Elsewhere the selection still shows: inverting it again would take it away.
  clipTo({drawn.top, edit->view.left, drawn.bottom, edit->view.right});
  if (!edit.selection().isEmpty())
    toggleHighlight(edit);
  else if (edit->caretVisible)
    drawCaret(edit);
}

void scroll(const OpenText& edit, int dh, int dv) {
  constexpr int farthest = 0x7FFF;
  const Rectangle text = edit->destination;
  // The limits keep the destination within 16 bits. With its left edge at -32000, a move of -1000
  // is cut to -767. The inner 0 keeps a limit from forcing a move by itself.
  dh = std::clamp(dh, std::min(-farthest - text.left, 0), std::max(farthest - text.right, 0));
  dv = std::clamp(dv, std::min(-farthest - text.top, 0), std::max(farthest - text.bottom, 0));
  const WorkRegion uncovered, clip;
  if ((dh == 0 && dv == 0) || !uncovered || !clip) return;
  const bool hasOutline = !edit->active;  // which follows the view's edges: it can't move along
  if (hasOutline) toggleHighlight(edit);
  edit->destination = offset(edit->destination, dh, dv);
  edit->caret = offset(edit->caret, dh, dv);
  ScrollRectangle(&edit->view, in16Bits(dh), in16Bits(dv), uncovered);
  // The clip is narrowed to the uncovered strip, so redrawArea can't touch the pixels that have
  // just been moved, whose highlight moved with them.
  GetPortClipRegion(clip);
  SetPortClipRegion(uncovered);
  redrawArea(edit, Rectangle((*uncovered)->box));
  // From here the region holds the rest of the old clip. The redrawing has already drawn the
  // outline in the strip, so a second inversion there would remove it.
  SubtractRegions(clip, uncovered, uncovered);
  SetPortClipRegion(uncovered);
  if (hasOutline) toggleHighlight(edit);
  SetPortClipRegion(clip);
}

// Text moves only as far as it hides something. With the view's top at 0 and the destination's at
// -30, a move of 50 becomes 30. With the view's bottom at 100 and the last line's at 120, -50
// becomes -20; at 60 it becomes 0. Downwards the last line counts, not the destination's bottom.
void scrollPinned(const OpenText& edit, int dh, int dv) {
  const auto pinned = [](int by, int roomBefore, int roomBehind) {
    return by > 0 ? std::min(by, std::max(roomBefore, 0)) : std::max(by, std::min(roomBehind, 0));
  };
  const Rectangle view = edit->view, destination = edit->destination;
  const int bottom = bottomOfLine(edit, lineOfOffset(edit, edit->length, Side::later));
  scroll(edit, pinned(dh, view.left - destination.left, view.right - destination.right),
         pinned(dv, view.top - destination.top, view.bottom - bottom));
}

}  // namespace

// The ground's end must be measured before layOutLines replaces the old lines. If the text reached
// 140 and now ends at 110 in a destination ending at 100, the ground from 110 to 140 is cleared.
void redrawChange(const OpenText& edit, const Change& change) {
  // The text may reach below the destination; where it no longer does, it must go too.
  const int groundEnd = std::max<int>(edit->destination.bottom, topOfLine(edit, edit->lineCount));
  drawLines(edit, layOutLines(edit, change), groundEnd);
}

// The frame of an inactive record is what outlineLines collects into its region.
void highlightRectangle(const Rectangle* area, ToolboxTextEdit* record) {
  if (record->active) {
    useHighlightColor();
    InvertRectangle(area);
  } else if (hasFeature(*record, outlineFeature)) {
    FrameRectangle(area);
  }
}

void toggleHighlight(const OpenText& edit) {
  if (edit.selection().isEmpty()) return;
  if (edit->active)
    highlightLines(edit, edit.selection());
  else if (edit.has(outlineFeature))
    outlineLines(edit, edit.selection());
}

void invertCaret(const Rectangle* area, ToolboxTextEdit*) { InvertRectangle(area); }

// The caret's side is fixed at the moment it appears, so a redrawing while it is visible finds the
// same place even if lineEnd has changed since.
void showCaret(const OpenText& edit) {
  if (!edit->active || !edit.selection().isEmpty() || edit->caretVisible) return;
  edit->caretSide = edit->lineEnd;
  drawCaret(edit);
  edit->caretVisible = true;
}

// An inactive record returns at once, so the caret has to be hidden before the active field is
// cleared.
void hideCaret(const OpenText& edit) {
  if (!edit->active || !edit->caretVisible) return;
  invertCaret(&edit->caret, *edit.handle());
  edit->caretVisible = false;
}

void showSelection(const OpenText& edit) {
  toggleHighlight(edit);
  showCaret(edit);
}

void hideSelection(const OpenText& edit) {
  toggleHighlight(edit);
  hideCaret(edit);
}

void scrollToOffset(const OpenText& edit, int offset, Side side) {
  if (!edit.has(autoViewFeature)) return;
  const Rectangle view = edit->view;
  const PointVH foot = pointOfOffset(edit, offset, side);
  const int line = lineOfOffset(edit, offset, side);
  const int top = topOfLine(edit, line), bottom = bottomOfLine(edit, line);
  // A place beside the view is brought to its middle: for a view of 0 to 200 and a point at 260
  // the move is -160. Vertically the line is moved just into view: a bottom of 112 against 100
  // gives -12.
  const bool beside = foot.h < view.left || foot.h > view.right;
  scrollPinned(edit, beside ? (view.left + view.right) / 2 - foot.h : 0,
               top < view.top ? view.top - top : std::min(view.bottom - bottom, 0));
}

void scrollTowards(const OpenText& edit, PointVH mouse) {
  if (!edit.has(autoViewFeature)) return;
  int step = edit->lineHeight;
  if (edit.isStyled()) {
    // The step is the height of the line beside the mouse, or 0 where there is none.
    const int line = lineOfVertical(edit, std::min(mouse.v, edit->destination.bottom));
    step = line >= 0 && line < edit->lineCount ? heightOfLine(edit, line).height : 0;
  }
  const Rectangle view = edit->view;
  const auto towards = [step](int at, int low, int high) {
    return at < low ? step : at > high ? -step : 0;
  };
  // A mouse above the view moves the text down, so the step is positive. Sideways scrolling waits
  // until the mouse is level with the view.
  const int dv = towards(mouse.v, view.top, view.bottom);
  const int dh = dv ? 0 : towards(mouse.h, view.left, view.right);
  if (dh == 0 && dv == 0) {
    edit->lastClickTime = 0;
    return;
  }
  // Meanwhile the field holds the time at which the mouse was first found outside the view; inside
  // it is zero.
  if (edit->lastClickTime == 0) edit->lastClickTime = GetTickCount60();
  scrollPinned(edit, dh, dv);
}

namespace {

void idle(TextEditHandle handle) {
  const ToolboxTextEdit& record = **handle;
  const std::uint32_t now = GetTickCount60();
  // The unsigned difference stays right when the tick count wraps around. The test comes before
  // the record is opened, so the port isn't changed for nothing.
  if (!record.active || record.selectionStart != record.selectionEnd ||
      now - record.caretTime <= static_cast<std::uint32_t>(globals().caretBlinkTime))
    return;
  const OpenText edit(handle);
  edit->caretVisible ? hideCaret(edit) : showCaret(edit);
  edit->caretTime = now;
}

void update(const Rectangle* area, TextEditHandle handle) {
  const Rectangle wanted = *area;  // it may lie in the record
  redrawArea(OpenText(handle), wanted);
}

// Here the text may leave the view entirely; only the 16-bit limits in scroll hold it.
void scrollFreely(std::int16_t dh, std::int16_t dv, TextEditHandle handle) {
  scroll(OpenText(handle), dh, dv);
}

void scrollWithinText(std::int16_t dh, std::int16_t dv, TextEditHandle handle) {
  scrollPinned(OpenText(handle), dh, dv);
}

void scrollToSelection(TextEditHandle handle) {
  const OpenText edit(handle);
  scrollToOffset(edit, edit->selectionStart, Side::earlier);
}

constexpr Implementation operations[] = {
    implements<TextEditIdle, idle>(),
    implements<TextEditUpdate, update>(),
    implements<TextEditScroll, scrollFreely>(),
    implements<TextEditPinnedScroll, scrollWithinText>(),
    implements<TextEditShowSelection, scrollToSelection>(),
};
const OperationList showingOperations{operations};

}  // namespace
}  // namespace lumenfold::text_edit
