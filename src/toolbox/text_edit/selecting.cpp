// The selection under mouse and arrow keys.

#include "toolbox/text_edit/selecting.h"

#include <lumenfold/os_utilities.h>
#include <lumenfold/platform/clock.h>
#include <lumenfold/platform/input.h>
#include <lumenfold/text_utilities.h>

#include <cstdlib>

#include "drawing/geometry/rectangles.h"
#include "frame/operations.h"
#include "frame/threads/library_lock.h"
#include "toolbox/events/events.h"
#include "toolbox/text_edit/showing.h"
#include "toolbox/text_edit/style_runs.h"

namespace lumenfold::text_edit {
namespace {

// The first toggle must still see the old selection to take its highlight away, and the second
// draws the new one. An unchanged selection returns early and doesn't flicker.
void changeSelection(const OpenText& edit, Span wanted) {
  if (wanted.start == edit->selectionStart && wanted.end == edit->selectionEnd) return;
  toggleHighlight(edit);
  edit.select(wanted.start, wanted.end);
  toggleHighlight(edit);
}

// The selection becomes the smallest span holding both the anchor and what was reached. With an
// anchor of 10 to 14, reaching 3 selects 3 to 14 and reaching 20 selects 10 to 20.
void extendTo(const OpenText& edit, Span reached) {
  changeSelection(edit, {std::min<int>(reached.start, edit.companion().anchorStart),
                         std::max<int>(reached.end, edit.companion().anchorEnd)});
}

/// Blanks, returns and a change of style end a word.
Span wordAt(const OpenText& edit, int offset) {
  const ToolboxTextEdit& record = **edit.handle();
  const std::string_view text = edit.text();
  // The right half of a word's last letter already gives the offset of the blank behind it.
  if (offset > 0 && offset < edit->length && text[offset] == ' ' && text[offset - 1] != '\r' &&
      text[offset - 1] != ' ')
    --offset;
  Span span = edit.isStyled() ? spanOfRun(record, runAt(record, offset)) : Span{0, edit->length};
  // Without a return in front, rfind gives npos, and adding 1 wraps it to 0, the start of the
  // text. In "ab\rcd" with offset 4 the return is at 2, so the span starts at 3; no return
  // follows, so the end stays at 5.
  span.start = std::max(span.start, static_cast<int>(text.substr(0, offset).rfind('\r') + 1));
  span.end = static_cast<int>(std::min<std::size_t>(span.end, text.find('\r', offset)));
  TextRange word{};
  // Offsets go in and come out relative to the span's start, which is added again below. A blank
  // at the front of the found range is left out of the word.
  FindWordBounds(text.data() + span.start, in16Bits(span.length()), in16Bits(offset - span.start),
                 edit->lineEnd, 0, 0, 0, &word);
  const bool blankInFront = word.start < word.end && text[span.start + word.start] == ' ';
  return {span.start + word.start + blankInFront, span.start + word.end};
}

// ---- The mouse

/// The end of the selection that stays when a click extends it: the one further away.
int chooseAnchor(Span selection, Span clicked) {
  // For a selection of 10 to 20, an empty click at 17 is 3 from the end and 7 from the start, so
  // 10 stays; at 12, 20 stays. A tie at 15 keeps the end. A clicked word of 16 to 18 is judged
  // from the middle, 15: its end is 3 away and its start 1, so 10 stays.
  if (clicked.end > selection.end) return selection.start;
  if (clicked.start < selection.start) return selection.end;
  const int middle = (selection.start + selection.end) / 2;
  const bool nearerEnd = clicked.isEmpty()
                             ? selection.end - clicked.start < clicked.start - selection.start
                             : std::abs(clicked.end - middle) > std::abs(clicked.start - middle);
  return nearerEnd ? selection.start : selection.end;
}

Span clickedRange(const OpenText& edit, int offset, bool byWords) {
  return byWords ? wordAt(edit, offset) : Span{offset, offset};
}

/// A record in which the mouse is followed. Between two looks at the mouse others work, and may
/// dispose of the record or close its window.
class FollowedText {
 public:
  // The companion's address is kept apart from the record, because it must still be readable when
  // the record has gone. The raised count keeps dispose from freeing it.
  explicit FollowedText(TextEditHandle handle) : handle_(handle), companion_((*handle)->companion) {
    ++(*companion_)->followers;
    SetCurrentPort((*handle)->port);
    port_ = currentPort();
  }
  // If the record was disposed of meanwhile, the last follower to leave frees the companion.
  ~FollowedText() {
    --(*companion_)->followers;
    destroyUnlessFollowed(companion_);
  }
  FollowedText(const FollowedText&) = delete;

  TextEditHandle handle() const { return handle_; }
  /// A closed port has been replaced as the current one.
  bool isOpen() const { return !(*companion_)->disposed && currentPort() == port_; }

  // The record may go during the sleep, so isOpen is asked after it. The handle may be used again
  // only when this answers true.
  bool isHeldAfter(std::uint32_t pause) const {
    const WaitScope waits;
    platform::sleepOnClock(pause);
    return isMouseStillHeld(ownPress_) && isOpen();
  }

 private:
  // Members are initialized in this order, so the caller's port is saved before the constructor's
  // body makes the record's port current. The number of the press ties the following to this one
  // press: a later press doesn't continue it.
  const CurrentPortScope callersPort_;
  const std::uint64_t ownPress_ = platform::numberOfLastPress();
  const TextEditHandle handle_;
  TextEditCompanion** const companion_;
  const DrawingPort* port_;
};

void followMouse(const FollowedText& followed, PointVH press, int tracked, bool byWords) {
  constexpr std::uint32_t pause = 10;  // milliseconds; also the pace of scrolling
  scrollTowards(OpenText(followed.handle()), press);
  bool scrolls = false;
  const TextEditCompanion& companion = **(*followed.handle())->companion;
  // A copy, taken before others get to work, and put back at each change of the selection.
  const Span anchor{companion.anchorStart, companion.anchorEnd};
  // The first look comes without a pause, the later ones 10 milliseconds apart. The record is
  // opened anew in each round, so it isn't kept open during the sleep.
  for (std::uint32_t rest = 0; followed.isHeldAfter(rest); rest = pause) {
    const OpenText edit(followed.handle());
    const PointVH mouse = mouseInPort();
    if (scrolls && !isInside(mouse, edit->view) && !PollMouseButton()) return;  // no line more
    const int offset = offsetOfPoint(edit, mouse);
    // Dragging to another offset forgets the click's place, so a following click there doesn't
    // count as a double click.
    if (offset != edit->lastClickOffset) edit->lastClickOffset = -1;
    const Rectangle before = edit->destination;
    scrollTowards(edit, mouse);
    scrolls = edit->destination != before;
    // The offset was found before the scrolling above, so it belongs to the text the mouse was
    // over. While it stays the same, the selection is left alone.
    if (std::exchange(tracked, offset) == offset) continue;
    // Somebody may have let the caret blink, or added text, which moves the anchor.
    hideCaret(edit);
    edit.setAnchor(anchor, false);
    extendTo(edit, clickedRange(edit, offset, byWords));
  }
}

/// Answers where the click was.
int beginSelection(const OpenText& edit, PointVH where, bool extend, bool& byWords) {
  hideCaret(edit);
  const int offset = offsetOfPoint(edit, where);
  const auto patience = static_cast<std::uint32_t>(GetDoubleClickTime());
  // A double click needs both the time and the same offset. The difference is unsigned, so it
  // stays right when the tick count wraps around.
  byWords = GetTickCount60() - edit->lastClickTime <= patience && offset == edit->lastClickOffset;
  edit->lastClickOffset = in16Bits(offset);
  // A style waiting at the insertion point is dropped once the click goes elsewhere.
  if (edit.selection().isEmpty() && offset != edit->selectionStart) setNullStyle(edit, {});

  const Span clicked = clickedRange(edit, offset, byWords);
  const int kept = chooseAnchor(edit.selection(), clicked);
  // A plain click anchors the whole clicked range, so dragging on from a double click never loses
  // the first word. An extending click anchors one end only: with 10 to 20 selected, clicking at
  // 25 keeps 10 and selects 10 to 25.
  edit.setAnchor(extend ? Span{kept, kept} : clicked, false);
  extendTo(edit, clicked);
  return offset;
}

void click(PointVH where, bool extend, TextEditHandle handle) {
  bool byWords = false;
  // This OpenText ends with the statement, so the record is closed again before the mouse is
  // followed.
  const int offset = beginSelection(OpenText(handle), where, extend, byWords);
  const FollowedText followed(handle);
  followMouse(followed, where, offset, byWords);
  if (!followed.isOpen()) return;
  const OpenText edit(handle);
  refreshNullStyle(edit);
  showCaret(edit);
  // Set when the button is up, so the time for a double click runs from the release. It also
  // replaces whatever scrollTowards left in the field.
  edit->lastClickTime = GetTickCount60();
}

// ---- The arrows

int stepSideways(const OpenText& edit, int from, int direction, bool byWords) {
  // At either end of the text the offset stays as it is. By words, the step goes to the near or
  // far edge of the word found one character further on.
  const int next = from + direction;
  if (next < 0 || next > edit->length) return from;
  if (!byWords) return next;
  return direction < 0 ? wordAt(edit, next).start : wordAt(edit, next).end;
}

// Up from the first line goes to the start of the text, down from the last line to its end.
// Otherwise the remembered column is aimed at on the target's base line, so passing a short line
// doesn't lose the column.
int stepUpOrDown(const OpenText& edit, int from, bool up) {
  const int line = lineOfOffset(edit, from, Side::later);
  if (up && line == 0) return 0;
  if (!up && line >= edit->lineCount - 1) return edit->length;
  const int target = up ? line - 1 : line + 1;
  const int baseLine = topOfLine(edit, target) + heightOfLine(edit, target).ascent;
  return offsetOfPoint(edit, {in16Bits(baseLine), edit.companion().column});
}

// The anchor of the arrow keys is given up even when the selection stays the same, so the next
// arrow starts afresh.
void setSelection(std::int32_t start, std::int32_t end, TextEditHandle handle) {
  (*(*handle)->companion)->anchorValid = false;
  if (start == (*handle)->selectionStart && end == (*handle)->selectionEnd) return;
  const OpenText edit(handle);
  hideSelection(edit);
  edit.select(start, end);
  refreshNullStyle(edit);
  showSelection(edit);
}

constexpr Implementation operations[] = {
    implements<TextEditSetSelection, setSelection>(),
    implements<TextEditClick, click>(),
};
const OperationList selectingOperations{operations};

}  // namespace

void moveSelection(const OpenText& edit, TextEditKeyCode arrow) {
  const std::uint16_t modifiers = modifiersOfTakenKey();
  const bool extends = modifiers & eventModifier::shift;
  const bool backwards = arrow == editLeft || arrow == editUp;
  const bool sideways = arrow == editLeft || arrow == editRight;
  const Span selection = edit.selection();
  const auto keepColumnOf = [&edit](int offset) {
    const std::int16_t column = pointOfOffset(edit, offset, Side::later).h;
    edit.companion().column = column;
  };

  const bool hasAnchor = edit.companion().anchorValid;
  // With a valid anchor, the end that isn't at it moves: for 10 to 20 anchored at 20, the start
  // moves. Without one, the arrow's direction decides.
  const bool startMoves = hasAnchor ? selection.start != edit.companion().anchorStart : backwards;
  const int moving = startMoves ? selection.start : selection.end;
  const int resting = startMoves ? selection.end : selection.start;
  // The column is taken here only when a series of arrows begins; up and down then keep it, and
  // sideways steps renew it below.
  if (!hasAnchor) keepColumnOf(moving);

  int reached = moving;
  if (!sideways)
    reached = stepUpOrDown(edit, moving, backwards);
  else if (extends || selection.isEmpty())
    reached =
        stepSideways(edit, moving, backwards ? -1 : 1, modifiers & eventModifier::controlWithAlt);
  // Without shift the anchor lands on the reached offset, so the selection collapses. For 4 to 9
  // without an anchor, the left arrow takes no step: moving and reached are both 4, and the caret
  // ends up there.
  const int anchor = extends ? resting : reached;
  edit.setAnchor({anchor, anchor}, true);
  extendTo(edit, {reached, reached});
  if (sideways) keepColumnOf(reached);

  if (backwards)
    scrollToOffset(edit, edit->selectionStart, Side::earlier);
  else
    scrollToOffset(edit, edit->selectionEnd, Side::later);
  refreshNullStyle(edit);
}

}  // namespace lumenfold::text_edit
