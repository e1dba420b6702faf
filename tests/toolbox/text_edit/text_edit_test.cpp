/*
 * Tests text edit records, plain and styled, by typing, clicking, scrolling and pasting into them.
 * The main tool is a comparison of pictures: what a record has drawn step by step must equal what
 * it draws on an erased page. Other tests keep a model of text and styles, or compare offsets and
 * line starts with numbers worked out from the text. Where time matters the clock is stopped and
 * moved by hand, and mouse movements come from a script or a timer while the click is being
 * tracked.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/clock.h>
#include <lumenfold/platform/desktop.h>
#include <lumenfold/platform/input.h>

#include <functional>
#include <random>
#include <string>
#include <vector>

#include "support/desktop_user.h"
#include "support/plain_pixels.h"
#include "support/test_windows.h"

using namespace lumenfold;
using namespace lumenfold::plain;
namespace desktop = platform::desktop;

namespace {

constexpr Rectangle page{0, 0, 160, 150};
constexpr RGBTriple red{0xFFFF, 0, 0};
using Selection = std::pair<int, int>;

/// A record in a world of its own.
class Editor {
 public:
  // The world is built before this body runs, so the page is there to be erased and the text size
  // can be set before the record is created. The record has one rectangle for both layout and
  // view.
  explicit Editor(bool styled, const std::string& text = "", Rectangle view = page) {
    EraseRectangle(&page);
    SetPortTextSize(12);
    edit = styled ? TextEditStyledNew(&view, &view) : TextEditNew(&view, &view);
    TextEditSetText(text.data(), static_cast<std::int32_t>(text.size()), edit);
    TextEditUpdate(&view, edit);
  }
  ~Editor() {
    // Disposing of the record leaves its text alone. The handle has to be read while the record
    // exists, and is destroyed after it.
    const Handle text = TextEditGetTextHandle(edit);
    TextEditDispose(edit);
    DestroyHandle(text);
  }
  operator TextEditHandle() const { return edit; }
  ToolboxTextEdit* operator->() const { return *edit; }

  std::string text() const {
    return {static_cast<char*>(*(*edit)->text), std::size_t(GetHandleLength((*edit)->text))};
  }
  Selection selection() const { return {(*edit)->selectionStart, (*edit)->selectionEnd}; }
  // One entry more than there are lines: the last is where the final line ends.
  std::vector<int> starts() const {
    return {(*edit)->lineStarts, (*edit)->lineStarts + (*edit)->lineCount + 1};
  }
  TextStyle styleAt(int offset) const {
    TextStyle style{};
    std::int16_t height, ascent;
    TextEditGetStyleAt(static_cast<std::int16_t>(offset), &style, &height, &ascent, edit);
    return style;
  }
  // Copies all rows of the page as bytes, also outside the view, so that stray drawing is noticed.
  std::string pixels() const {
    const Pixels& all = world_.pixels();
    return {all.at(0, 0), all.at(0, page.bottom)};
  }
  /// What the record looks like when it is drawn anew.
  std::string freshPixels() const {
    // Draws over the same page that pixels() reads. A test has to copy the old pixels before it
    // calls this, or it would compare the new picture with itself.
    SetCurrentPortAndDevice(world_.port(), nullptr);
    EraseRectangle(&page);
    TextEditUpdate(&page, edit);
    return pixels();
  }
  PointVH middleOf(int offset) const {
    // The point lies at the foot of the line, so five pixels up is inside it.
    const PointVH foot = TextEditPointAtOffset(static_cast<std::int16_t>(offset), edit);
    return {static_cast<std::int16_t>(foot.v - 5), foot.h};
  }
  void type(std::string_view keys) const {
    for (const char key : keys) TextEditKey(key, edit);
  }

 private:
  World world_{32, page};
  TextEditHandle edit;
};

std::string randomText(std::mt19937& random, std::size_t length) {
  std::string text(length, 0);
  // Three times in four the choice is among eleven letters and two blanks; otherwise a third blank
  // and the return join in. About one character in sixty is a return.
  for (char& c : text) c = "aeimnorsuwx   \r"[random() % (random() % 4 ? 13 : 15)];
  return text;
}

// The parameter tells whether the record is styled, so each of these tests runs twice.
class PlainAndStyled : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(TextEdit, PlainAndStyled, testing::Bool());

TEST_P(PlainAndStyled, RandomEditsEqualAStringAndAFreshLayout) {
  std::mt19937 random(5);
  std::string text = randomText(random, 90);
  const Editor edit(GetParam(), text);
  // One style for each character of the model, changed in step with the text.
  std::vector<TextStyle> styles(text.size(), edit.styleAt(0));
  for (int step = 0; step < 400; ++step) {
    const int length = static_cast<int>(text.size());
    int start = random() % (length + 1);
    // At least one selection in three is empty. Others reach up to 6 characters, or up to 58 once
    // the text is longer than 120, which keeps it from growing without end.
    const int end =
        std::min<int>(length, start + random() % 3 * (random() % (length > 120 ? 30 : 4)));
    TextEditSetSelection(start, end, edit);
    const auto replace = [&](int from, const std::string& added) {
      // New text takes the style of the first character it replaces or, when nothing is replaced,
      // of the character before it.
      const TextStyle style = styles[from < end ? from : std::max(from - 1, 0)];
      text.replace(from, end - from, added);
      styles.erase(styles.begin() + from, styles.begin() + end);
      styles.insert(styles.begin() + from, added.size(), style);
    };
    if (const int choice = random() % 5; choice < 2) {
      const std::string key = randomText(random, 1);
      TextEditKey(editRight, edit);  // forgets the style that a deletion left
      TextEditSetSelection(start, end, edit);
      edit.type(key);
      replace(start, key);
    } else if (choice == 2 && length > 40) {
      TextEditKey(editBackspace, edit);
      // Without a selection, Backspace takes the character before the caret; at offset 0 both ends
      // are 0 and nothing goes.
      replace(start == end ? std::max(start - 1, 0) : start, "");
    } else if (choice == 3) {
      const std::string added = randomText(random, 1 + random() % 12);
      TextEditInsert(added.data(), static_cast<std::int32_t>(added.size()), edit);
      // The selection stays as it was and the added text goes behind it, not in front and not in
      // its place.
      EXPECT_EQ(edit.selection(), Selection(start, end));
      replace(end, added);
    } else if (GetParam() && start < end) {
      const TextStyle style{.face = std::uint8_t(random() % 2),
                            .size = std::int16_t(10 + random() % 3 * 3),
                            .color = red};
      TextEditSetStyle(styleFace | styleSize | styleColor, &style, true, edit);
      std::fill(styles.begin() + start, styles.begin() + end, style);
    }
    ASSERT_EQ(edit.text(), text) << step;
    for (std::size_t i = 0; i < text.size(); ++i) ASSERT_EQ(edit.styleAt(i), styles[i]) << step;
    // Lines and picture are noted first. A full layout must then change neither, or the step
    // before has updated too little.
    const std::vector<int> starts = edit.starts();
    const std::string pixels = edit.pixels();
    TextEditRecalculate(edit);
    ASSERT_EQ(starts, edit.starts()) << step;
    ASSERT_TRUE(pixels == edit.freshPixels()) << step;
  }
}

/// Caret and highlight are inversions: one that is forgotten or done twice stays on the screen.
TEST_P(PlainAndStyled, AnActiveRecordLeavesNoMarksWhateverIsDone) {
  std::mt19937 random(7);
  // The view is smaller than the page, so marks drawn outside it are found too.
  const Editor edit(GetParam(), randomText(random, 150), {10, 10, 80, 130});
  TextEditSetAutoView(true, edit);
  TextEditActivate(edit);
  // Gives 0 up to limit - 1, from the seeded generator, so a failing step comes again in the next
  // run.
  const auto below = [&](int limit) { return static_cast<std::int16_t>(random() % limit); };
  const std::function<void()> deeds[] = {
      [&] { edit.type(randomText(random, 1)); },
      [&] { TextEditKey(editBackspace, edit); },
      [&] { TextEditKey(editLeft + below(4), edit); },
      [&] {
        // The key stays down over later steps, so arrows and clicks are tried with and without it.
        // It is released after the loop for the sake of later tests.
        below(2) ? desktop::pressKey(platform::VK_SHIFT) : desktop::releaseKey(platform::VK_SHIFT);
      },
      [&] {
        // Reaches past the view on its lower and right sides.
        TextEditClick({below(90), below(140)}, below(2), edit);
      },
      [&] { TextEditCut(edit); },
      [&] { below(2) ? TextEditStyledPaste(edit) : TextEditPaste(edit); },
      [&] { TextEditInsert("some more\rwords ", 16, edit); },
      [&] { TextEditPinnedScroll(0, below(60) - 30, edit); },
      [&] { below(3) ? TextEditActivate(edit) : TextEditDeactivate(edit); },
      [&] {
        const TextStyle style{.size = std::int16_t(9 + below(10))};
        TextEditSetStyle(styleSize, &style, true, edit);
      }};
  for (int step = 0; step < 200; ++step) {
    const int deed = below(std::size(deeds));
    deeds[deed]();
    const std::string pixels = edit.pixels();
    ASSERT_TRUE(pixels == edit.freshPixels()) << "step " << step << ", deed " << deed;
  }
  desktop::releaseKey(platform::VK_SHIFT);
}

TEST_P(PlainAndStyled, LinesBreakAtBlanksAndReturnsAndOffsetsHavePoints) {
  const Editor edit(GetParam(), "The quick brown fox jumps over the dog\rnext\r");
  // The text has 44 characters, and the return at 43 ends the third line without adding to the
  // count. Offset 44 nevertheless has its place on a fourth line, four heights down.
  ASSERT_EQ(edit->lineCount, 3);
  EXPECT_EQ(edit.text()[edit->lineStarts[1]], 'j');
  // The return is at 38 and belongs to the line it ends, so the next line starts at 39.
  EXPECT_EQ(edit->lineStarts[2], 39);
  const int height = TextEditLinesHeight(0, 0, edit);
  EXPECT_EQ(TextEditLinesHeight(99, 1, edit), 2 * height);
  EXPECT_EQ(TextEditPointAtOffset(44, edit), (PointVH{std::int16_t(4 * height), 1}));
  for (const std::int16_t justification : {justifyLeft, justifyCenter, justifyRight}) {
    TextEditSetJustification(justification, edit);
    // 2 is no justification and must leave the one just set.
    TextEditSetJustification(2, edit);
    EXPECT_EQ(edit->justification, justification);
    // A point taken from an offset has to lead back to the same offset.
    for (int offset = 0; offset <= 44; ++offset)
      EXPECT_EQ(TextEditOffsetAtPoint(edit.middleOf(offset), edit), offset) << justification;
  }
}

TEST_P(PlainAndStyled, LinesHoldAsManyWholeWordsAsFit) {
  constexpr std::int16_t margin = 2;
  const std::string text = "Jumping over  the lazy dog, a fox laughs";
  for (std::int16_t width = 69; width < 150; width += 3) {
    const Editor edit(GetParam(), text, {0, 0, 160, width});
    // Three bold letters at each place change the widths in the middle of a line, so a break
    // measured in one face alone would go wrong.
    for (const int start : {2, 9, 19, 36}) {  // within words, if at all
      const TextStyle bold{.face = boldFace};
      TextEditSetSelection(start, start + 3, edit);
      TextEditSetStyle(styleFace, &bold, false, edit);
    }
    TextEditRecalculate(edit);
    // Adds up single characters, each in its own face. The end may be npos, when no blank follows
    // the last word, and is cut to the text's length.
    const auto widthOf = [&](int from, std::size_t to) {
      int all = 0;
      for (auto at = static_cast<std::size_t>(from); at < std::min(to, text.size()); ++at) {
        SetPortTextFace(edit.styleAt(static_cast<int>(at)).face);
        all += MeasureTextSpan(&text[at], 0, 1);
      }
      return all;
    };
    const std::vector<int> starts = edit.starts();
    // The last line is left out, as it ends with the text and not at a break.
    for (std::size_t line = 1; line + 1 < starts.size(); ++line) {
      const int start = starts[line - 1], next = starts[line];
      // All blanks between two words stay on the upper line, also the double one after "over".
      EXPECT_TRUE(text[next - 1] == ' ' && text[next] != ' ') << width << " at " << next;
      // Blanks at the end don't count towards the width. With the next word added the line would
      // be too wide, so the break comes neither early nor late.
      EXPECT_LE(widthOf(start, text.find_last_not_of(' ', next - 1) + 1), width - margin);
      EXPECT_GT(widthOf(start, text.find(' ', next)), width - margin);
    }
  }
}

TEST_P(PlainAndStyled, ABlankOverTheEdgeMakesNoEmptyLine) {
  const std::string text = "word word  \rword";
  for (std::int16_t width = 40; width < 100; ++width) {
    const Editor edit(GetParam(), text, {0, 0, 160, width});
    // A line that began with the return would be the empty one. The last start is the text's
    // length, where a string yields a zero character.
    for (const int start : edit.starts()) EXPECT_NE(text[static_cast<std::size_t>(start)], '\r');
  }
}

TEST_P(PlainAndStyled, TheMouseSelects) {
  // Without it, the time between two clicks would depend on the machine, and with it what counts
  // as a double click.
  const platform::StoppedClock clock;
  const Editor edit(GetParam(), "one two three\rfour five");
  TextEditActivate(edit);
  // The way lists the offsets that the mouse is dragged over. Without one the button isn't
  // pressed, and the click is over at once.
  const auto click = [&](int offset, bool extend, std::vector<int> way = {}) {
    if (!way.empty()) desktop::pressMouse();
    std::size_t looks = 0;
    std::vector<PointVH> points;
    for (const int each : way) points.push_back(edit.middleOf(each));
    desktop::setInputScript([&] {
      // Each point is held for six looks at the input; after the last one the button is released,
      // which ends the tracking.
      const std::size_t leg = looks++ / 6;
      leg < points.size() ? desktop::moveMouse(points[leg].h, points[leg].v)
                          : desktop::releaseMouse();
    });
    TextEditClick(edit.middleOf(offset), extend, edit);
    // The script refers to variables of this call and must not outlive it.
    desktop::setInputScript({});
    const std::string pixels = edit.pixels();
    EXPECT_TRUE(pixels == edit.freshPixels()) << offset;
    return edit.selection();
  };
  EXPECT_EQ(click(5, false), Selection(5, 5));
  EXPECT_EQ(click(5, false), Selection(4, 7)) << "a double click";
  platform::putClockForward(2000);
  // Two seconds later the same place counts as a single click again.
  EXPECT_EQ(click(5, false), Selection(5, 5));
  EXPECT_EQ(click(16, true), Selection(5, 16));
  // The start moves in to 7 while the end stays at 16.
  EXPECT_EQ(click(7, true), Selection(7, 16));
  // The drag goes right to 20 and back to 2. Offset 6, where it began, stays one end throughout.
  EXPECT_EQ(click(6, false, {20, 2}), Selection(2, 6));
  click(15, false);
  EXPECT_EQ(click(15, false, {9}), Selection(8, 18)) << "by words, and a return ends one";
  click(3, false);
  EXPECT_EQ(click(3, false), Selection(0, 3)) << "at the word's right edge";
}

TEST_P(PlainAndStyled, ASelectionEndsWhereTheMouseLetsGoWhileATimerAddsLines) {
  // The timer's procedure can't capture, so the record and the count are static.
  static const Editor* log;
  static int turns;
  const platform::StoppedClock clock;
  const TestWindow window({200, 200, 300, 300});
  const Editor edit(GetParam(), "one two three\rfour five");
  log = &edit, turns = 0;
  platform::SetTimer(window.native(), 1, 10, [](auto...) {
    const auto [start, end] = log->selection();
    // An offset beyond the text is cut to its end, so the lines are appended. The selection is put
    // back so that the tracking goes on from its own.
    TextEditSetSelection(1000, 1000, *log);
    TextEditInsert("\rnews", 5, *log);
    TextEditSetSelection(start, end, *log);
    // The third turn drags to 2, before the starting point, and the sixth to 16.
    const PointVH place = log->middleOf(++turns == 3 ? 2 : 16);
    if (turns == 3 || turns == 6) desktop::moveMouse(place.h, place.v);
    // The mouse moves on right after the release. The selection must end at 16, where the button
    // came up, and not at the corner.
    if (turns == 6) desktop::releaseMouse(), desktop::moveMouse(0, 0);
  });
  desktop::pressMouse();
  TextEditClick(edit.middleOf(8), false, edit);
  EXPECT_EQ(edit.selection(), Selection(8, 16));
}

TEST_P(PlainAndStyled, AScrollingSelectionEndsWithTheButtonWhileATimerWorks) {
  static Selection atRelease;
  static const Editor* text;
  static int turns;
  const platform::StoppedClock clock;
  const TestWindow window({200, 200, 300, 300});
  // Nothing but returns, so that each offset is a line and the text is far taller than the view.
  const Editor edit(GetParam(), std::string(200, '\r'));
  text = &edit, turns = 0;
  TextEditSetAutoView(true, edit);
  platform::SetTimer(window.native(), 1, 10, [](auto...) {
    // Far below the view, which makes the record scroll and extend the selection for as long as
    // the button is down.
    if (++turns == 3) desktop::moveMouse(210, 900);
    if (turns != 9) return;
    // Noted before the button comes up: whatever is selected after this moment would be too much.
    atRelease = text->selection();
    desktop::moveMouse(211, 901), desktop::releaseMouse();
  });
  desktop::pressMouse();
  TextEditClick(edit.middleOf(2), false, edit);
  EXPECT_GT(atRelease.second, 10);
  EXPECT_EQ(edit.selection(), atRelease);
}

TEST_P(PlainAndStyled, ArrowsMoveAndExtend) {
  const Editor edit(GetParam(), "aaaa bbbb\ra\raaaa bbbb");
  TextEditActivate(edit);
  const auto press = [&](std::vector<int> held, std::int16_t arrow) {
    for (const int key : held) desktop::pressKey(key);
    TextEditKey(arrow, edit);
    for (const int key : held) desktop::releaseKey(key);
    const std::string pixels = edit.pixels();
    EXPECT_TRUE(pixels == edit.freshPixels());
    return edit.selection();
  };
  using namespace platform;
  TextEditSetSelection(3, 3, edit);
  // The second line has one letter, so the caret stops at its end, 11. The next press returns to
  // column 3 of the last line: 12 + 3 is 15.
  EXPECT_EQ(press({}, editDown), Selection(11, 11));
  EXPECT_EQ(press({}, editDown), Selection(15, 15)) << "the column outlives a short line";
  // Below the last line there is nothing, so the caret goes to the end of the text.
  EXPECT_EQ(press({}, editDown), Selection(21, 21));
  // With Control and Alt the caret goes to the start of the word.
  EXPECT_EQ(press({VK_CONTROL, VK_MENU}, editLeft), Selection(17, 17));
  EXPECT_EQ(press({VK_SHIFT}, editLeft), Selection(16, 17));
  // The moving end goes from 16, in column 4, up to the end of the short line, and 17 stays.
  EXPECT_EQ(press({VK_SHIFT}, editUp), Selection(11, 17));
  EXPECT_EQ(press({}, editRight), Selection(11, 11)) << "at the end that moved";
  TextEditSetSelection(2, 6, edit);
  EXPECT_EQ(press({}, editRight), Selection(6, 6));
  EXPECT_EQ(press({}, editUp), Selection(0, 0));
  for (const std::int16_t arrow : {editLeft, editRight}) {
    // An end of -1 selects everything.
    TextEditSetSelection(0, -1, edit);
    EXPECT_EQ(press({}, arrow).first, arrow == editLeft ? 0 : 21) << "out of all that is selected";
  }

  // The shift key counts as it was when the arrow was pressed.
  desktop::pressKey(VK_SHIFT);
  dispatchMessages();
  // The arrow is posted with Shift down and taken out after its release. The selection must still
  // be extended, from 21 back to 20.
  EventPostPlain(keyDownEvent, editLeft);
  desktop::releaseKey(VK_SHIFT);
  ToolboxEvent event;
  EXPECT_TRUE(EventGetNext(eventMask::keyDown, &event));
  TextEditKey(static_cast<std::int16_t>(event.message), edit);
  EXPECT_EQ(edit.selection(), Selection(20, 21));
  EventGetNext(0, &event);
}

TEST_P(PlainAndStyled, ScrollsAndKeepsTheSelectionInView) {
  const Editor edit(GetParam(), "", {0, 0, 50, 150});
  TextEditSetAutoView(true, edit);
  TextEditActivate(edit);
  edit.type("1\r2\r3\r4\r5\r6\r7");
  // The foot of the last line is at the view's lower edge: typing has scrolled just far enough.
  EXPECT_EQ(TextEditPointAtOffset(13, edit).v, 50);
  TextEditSetSelection(2, 9, edit);
  for (const std::int16_t dv : {-10, 7, 500}) {
    const int before = edit->destination.top;
    TextEditPinnedScroll(0, dv, edit);
    // The last line already stands at the bottom, so -10 moves nothing; 7 moves by 7, and 500
    // stops where the text's top meets the view's.
    EXPECT_EQ(edit->destination.top, std::min(0, before + std::max<int>(dv, 0)));
    const std::string pixels = edit.pixels();
    EXPECT_TRUE(pixels == edit.freshPixels()) << dv;
  }
  const int before = edit->destination.top;
  // The button is up, so a mouse below the view must not make the click scroll.
  desktop::moveMouse(20, 100);  // below the view, after the click
  TextEditClick({10, 10}, false, edit);
  EXPECT_EQ(edit->destination.top, before);
  TextEditSetSelection(2, 9, edit);
  // This scroll isn't pinned and takes the selection out of the view. Showing it again puts its
  // first line at the top, with its foot one height down.
  TextEditScroll(0, -200, edit);
  TextEditShowSelection(edit);
  EXPECT_EQ(TextEditPointAtOffset(2, edit).v, TextEditLinesHeight(0, 0, edit));
}

TEST_P(PlainAndStyled, ScrollsNoFurtherThanCoordinatesReach) {
  std::string text;
  // 20000 characters fit the record, but 4000 lines are taller than 16-bit coordinates can tell.
  for (int line = 0; line < 4000; ++line) text += "line\r";
  const Editor edit(GetParam(), text, {0, 0, 50, 150});
  TextEditSetAutoView(true, edit);
  TextEditSetSelection(0x7FFF, 0x7FFF, edit);
  // The second call begins at the limit and must not step over it and wrap round.
  for (int i = 0; i < 2; ++i) {
    TextEditShowSelection(edit);
    EXPECT_EQ(edit->destination.top, -0x7FFF);
  }
  const std::string pixels = edit.pixels();
  EXPECT_TRUE(pixels == edit.freshPixels());
  TextEditPinnedScroll(0, 0x7FFF, edit);
  EXPECT_EQ(edit->destination, (Rectangle{0, 0, 50, 150}));
}

TEST_P(PlainAndStyled, TheCaretBeginsANewLineBehindAReturnAndEndsTheOldOneWhereItWraps) {
  const platform::StoppedClock clock;
  const Editor edit(GetParam(), "ab\r" + std::string(30, 'w'));
  TextEditActivate(edit);
  const auto pressAt = [&edit](int offset, std::int16_t key) {
    TextEditSetSelection(offset, offset, edit);
    TextEditKey(key, edit);
  };
  // The second line holds as many letters as fit, and the rest wraps at this offset.
  const int wrap = edit->lineStarts[2], height = TextEditLinesHeight(0, 0, edit);
  const std::pair<std::function<void()>, Selection> cases[] = {
      {[&] { TextEditClick(edit.middleOf(3), false, edit); }, {3, 1}},
      {[&] { pressAt(2, editRight); }, {3, 1}},
      {[&] { pressAt(4, editLeft); }, {3, 1}},
      {[&] { pressAt(wrap - 1, editRight); }, {wrap, 1}},
      {[&] { pressAt(4, editBackspace); }, {3, 1}}};
  for (const auto& each : cases) {
    each.first();
    // The text isn't scrolled, so dividing by the height gives the line's number.
    EXPECT_EQ(Selection(edit->selectionStart, edit->caret.top / height), each.second)
        << &each - cases;
  }
}

TEST_P(PlainAndStyled, TheCaretIsInSightAtTheTextsEnd) {
  const platform::StoppedClock clock;
  for (const std::int16_t justification : {justifyLeft, justifyCenter, justifyRight})
    for (const std::string& text : {std::string("word"), "word" + std::string(60, ' ')}) {
      const Editor edit(GetParam(), text);
      TextEditSetJustification(justification, edit);
      // The picture without a caret. Any difference from it at the end can only be the caret, as
      // an empty selection has no highlight.
      const std::string bare = edit.freshPixels();
      TextEditActivate(edit);
      TextEditSetSelection(0, 0, edit);
      TextEditSetSelection(100, 100, edit);
      EXPECT_FALSE(edit.pixels() == bare) << justification << " with " << text.size();
    }
}

TEST(TextEdit, TheOutlineOfAnInactiveSelectionKeepsToTheViewWhenItScrolls) {
  const Editor edit(false, "a line that is wider than its view\rand another one\rmore");
  // Narrowed after the layout, so the lines are cut at the view's edge and the outline with them.
  edit->view.right = 60;
  TextEditFeatureFlag(outlineFeature, setFeature, edit);
  TextEditSetSelection(3, 45, edit);
  // Starts from a complete picture, so that the first comparison tests the scroll alone.
  edit.freshPixels();
  for (const auto& [dh, dv] : {std::pair{-30, 0}, {10, -5}, {0, 5}, {-40, -8}, {60, 8}}) {
    TextEditPinnedScroll(static_cast<std::int16_t>(dh), static_cast<std::int16_t>(dv), edit);
    const std::string scrolled = edit.pixels();
    EXPECT_TRUE(scrolled == edit.freshPixels()) << dh << ", " << dv;
  }
}

TEST(TextEdit, ShowsCaretHighlightAndOutlineOnlyWhenItShould) {
  const platform::StoppedClock clock;
  const Editor edit(false, "1\r2\r3\r4\r5\r6\rsome text");
  const std::string bare = edit.pixels();
  TextEditActivate(edit);
  TextEditIdle(edit);
  // The first idle call has hidden the caret that the activation showed. The second comes at the
  // same stopped time and must not turn it on again.
  EXPECT_TRUE(edit.pixels() == bare);
  TextEditIdle(edit);
  EXPECT_TRUE(edit.pixels() == bare) << "too early";
  platform::putClockForward(600);
  TextEditIdle(edit);
  EXPECT_FALSE(edit.pixels() == bare);

  TextEditSetSelection(0, -1, edit);
  const std::string highlighted = edit.pixels();
  constexpr Rectangle corner{1, 0, 5, 5};
  // Redraws one corner. Highlight that was inverted twice, or lost in other lines, would change
  // the picture.
  TextEditUpdate(&corner, edit);
  EXPECT_TRUE(edit.pixels() == highlighted) << "lines that aren't drawn keep their highlight";
  TextEditDeactivate(edit);
  EXPECT_TRUE(edit.pixels() == bare);
  TextEditActivate(edit);
  // Returns the setting before the call, which was off; so the deactivation above left the bare
  // text and the next one leaves an outline.
  EXPECT_EQ(TextEditFeatureFlag(outlineFeature, setFeature, edit), 0);
  TextEditDeactivate(edit);
  EXPECT_TRUE(edit.pixels() != bare && edit.pixels() != highlighted);
  TextEditActivate(edit);
  EXPECT_TRUE(edit.pixels() == highlighted);
}

TEST(TextEdit, TheCaretGoesOnBlinkingWhereTheTicksWrap) {
  const platform::StoppedClock clock;
  const Editor edit(false);
  TextEditActivate(edit);
  // A tick is a sixtieth of a second, a little over 16 milliseconds, so the steps fall short and
  // can't jump past the wrap. The longest one times 16 is 0xFFFFFFF0, which still fits 32 bits.
  constexpr std::uint32_t before = 50, longest = 0x0FFFFFFF, lessThanATick = 16;
  // Subtracting from 0 without a sign gives the ticks left until the count wraps. The loop stops
  // with 50 or fewer, so the first second of 60 ticks crosses it.
  for (std::uint32_t left; (left = 0 - GetTickCount60()) > before;)
    platform::putClockForward(std::min(left - before, longest) * lessThanATick);
  for (int second = 0; second < 4; ++second) {
    const bool shown = edit->caretVisible;
    TextEditIdle(edit);
    EXPECT_NE(edit->caretVisible, shown) << second;
    platform::putClockForward(1000);
  }
}

TEST(TextEdit, CutAndPasteCarryStylesBetweenRecords) {
  const Editor from(true, "plain bold end"), to(true, "<>"), plain(false);
  const TextStyle bold{.face = boldFace}, italic{.face = italicFace};
  TextEditSetSelection(6, 10, from);
  TextEditSetStyle(styleFace, &bold, true, from);
  // Takes "n bold e", with plain letters on both sides of the bold ones.
  TextEditSetSelection(4, 12, from);
  TextEditCut(from);
  EXPECT_EQ(from.text(), "plaind");
  EXPECT_EQ(TextEditCountStyles(0, 6, from), 1);
  // A plain record takes the same text and no styles.
  TextEditPaste(plain);
  EXPECT_EQ(plain.text(), "n bold e");

  TextEditSetSelection(1, 1, to);
  TextEditStyledPaste(to);
  EXPECT_EQ(to.text(), "<n bold e>");
  // The text was pasted at 1, so its bold letters, 2 to 5 of the piece, are now 3 to 6.
  for (int i = 0; i < 10; ++i) EXPECT_EQ(to.styleAt(i).face, i >= 3 && i < 7 ? boldFace : 0) << i;

  // Toggling sets a face unless all have it; at an insertion point it is for the next key.
  TextEditSetSelection(0, 5, to);
  std::int16_t mode = styleAll;
  TextStyle common;
  EXPECT_FALSE(TextEditContinuousStyle(&mode, &common, to));
  // Some of the five characters are bold and some aren't, so the face is taken out of the mode.
  EXPECT_EQ(mode, styleAll & ~styleFace);
  // The first toggle makes all five bold and the second makes them plain.
  for (const int face : {1, 0}) {
    TextEditSetStyle(styleFace | styleToggleFace, &bold, true, to);
    EXPECT_EQ(to.styleAt(0).face + to.styleAt(4).face, 2 * face);
  }
  TextEditSetSelection(0, -1, to);
  TextEditReplaceStyle(styleFace, &bold, &italic, true, to);
  // Only what was bold turns italic: offset 5 does, while offset 0 keeps its plain face.
  EXPECT_EQ(to.styleAt(0).face * 10 + to.styleAt(5).face, italicFace);
  TextEditSetSelection(1, 1, to);
  TextEditSetStyle(styleFace, &bold, true, to);
  to.type("xy");
  // The "y" at 2 took the waiting style, and the old letter at 3 did not.
  EXPECT_EQ(to.styleAt(2).face * 10 + to.styleAt(3).face, boldFace * 10);

  // There, each choice keeps those before it.
  const TextStyle large{.size = 24};
  // Toggled once the face is bold, and twice it is plain again; the size set before must last
  // through both, and through the colour set afterwards.
  for (const int toggles : {1, 2}) {
    TextEditSetSelection(0, 0, to);
    TextEditSetSelection(1, 1, to);
    TextEditSetStyle(styleSize, &large, true, to);
    for (int i = 0; i < toggles; ++i)
      TextEditSetStyle(styleFace | styleToggleFace, &bold, true, to);
    TextEditSetStyle(styleColor, &large, true, to);
    to.type("z");
    EXPECT_EQ(to.styleAt(1).size, 24);
    EXPECT_EQ(to.styleAt(1).face & boldFace, toggles == 1 ? boldFace : 0);
  }
}

TEST(TextEdit, AKeyOverASelectionTakesTheStyleOfItsFirstLetterAlsoAfterACopy) {
  const platform::StoppedClock clock;
  const Editor edit(true, "plain BOLD");
  const TextStyle bold{.face = boldFace};
  TextEditSetSelection(6, 10, edit);
  TextEditSetStyle(styleFace, &bold, true, edit);
  TextEditSetSelection(6, 8, edit);
  TextEditCopy(edit);
  desktop::pressMouse();
  // Five looks hold the mouse at offset 2 and the sixth releases it, so the selection is made
  // backwards, from 8 to 2.
  desktop::setInputScript([&, to = edit.middleOf(2), looks = 0]() mutable {
    ++looks < 6 ? desktop::moveMouse(to.h, to.v) : desktop::releaseMouse();
  });
  TextEditClick(edit.middleOf(8), false, edit);
  desktop::setInputScript({});
  edit.type("x");
  EXPECT_EQ(edit.text(), "plxLD");
  // Offset 2 was plain. Neither the copied bold letters nor the place where the drag began may
  // decide the style.
  EXPECT_EQ(edit.styleAt(2).face, 0);
}

TEST(TextEdit, PlainTextIsPastedInOneStyleAlsoAfterACopyOfSeveral) {
  const Editor edit(true, "plain BOLD end");
  const TextStyle bold{.face = boldFace};
  TextEditSetSelection(6, 10, edit);
  TextEditSetStyle(styleFace, &bold, true, edit);
  for (const auto& [start, end] : {Selection{2, 2}, {0, 4}, {9, 9}}) {
    TextEditSetSelection(3, 13, edit);
    // In the first round this copy has plain and bold letters, so the record's own styles no
    // longer belong to the text put on the scrap below.
    TextEditCopy(edit);
    ScrapClear();  // as another program does
    ScrapPutData(12, "TEXT"_4cc, "other things");
    TextEditSetSelection(start, end, edit);
    // Read before the paste, since afterwards the pasted text stands there.
    const int face = edit.styleAt(start).face;
    TextEditStyledPaste(edit);
    for (int i = 0; i < 12; ++i) EXPECT_EQ(edit.styleAt(start + i).face, face) << i;
  }
}

TEST(TextEdit, AKeyOverASelectionBringsNoStyleBackThatWasTakenOff) {
  const TextStyle plain{}, bold{.face = boldFace};
  for (const bool byScrap : {false, true}) {
    const Editor edit(true, "some plain words");
    TextEditSetSelection(5, 10, edit);
    // Taken while the word is still plain, so that putting it back removes the bold face.
    StyleScrap** const scrap = TextEditCopyStyleScrap(edit);
    TextEditSetStyle(styleFace, &bold, true, edit);
    // Copies the word while bold; this is the style that must not return with the key.
    TextEditCopy(edit);
    if (byScrap)
      TextEditSetStyleScrap(5, 10, scrap, true, edit);
    else
      TextEditSetStyle(styleFace, &plain, true, edit);
    DestroyHandle(reinterpret_cast<Handle>(scrap));
    edit.type("x");
    EXPECT_EQ(edit.text(), "some x words");
    EXPECT_EQ(edit.styleAt(5).face, 0) << byScrap;
  }
}

TEST(TextEdit, PastesAllOrNothing) {
  const Editor source(true, std::string(1000, 'a'));
  const std::string text(32000, 'i');
  for (const bool styled : {false, true}) {
    const Editor edit(styled, text);
    // With nothing to paste, the selected ten characters must stay too.
    TextEditInitialize();  // empties the private scrap
    TextEditSetSelection(5, 15, edit);
    TextEditPaste(edit);
    EXPECT_EQ(edit.text(), text);
    TextEditSetSelection(0, -1, source);
    TextEditCopy(source);
    // The unary plus turns both lambdas into function pointers, which gives the list one type.
    for (const auto paste : {+[](TextEditHandle to) { TextEditPaste(to); },
                             +[](TextEditHandle to) { TextEditStyledPaste(to); }}) {
      paste(edit);
      // 32000 - 10 + 1000 is 32990, more than the 32767 a record holds, so the paste is refused as
      // a whole and the selection stays.
      EXPECT_TRUE(edit.text() == text);
      EXPECT_EQ(edit.selection(), Selection(5, 15));
    }
    TextEditSetSelection(0, 300, edit);
    TextEditPaste(edit);
    // With 300 characters replaced the sum is 32700, and the same paste succeeds.
    EXPECT_EQ(edit.text().size(), 32700u);
  }
}

TEST(TextEdit, CutsNothingThatTheClipboardDoesNotTake) {
  const Editor edit(false, "kept");
  TextEditSetSelection(0, 4, edit);
  // While another holds the clipboard the copy fails, and a cut that deleted anyway would lose the
  // text.
  desktop::holdClipboard(true);
  TextEditCut(edit);
  desktop::holdClipboard(false);
  EXPECT_EQ(edit.text(), "kept");
  TextEditCut(edit);
  EXPECT_EQ(edit.text(), "");
}

TEST(TextEdit, RefusesTooMuchTextAndDamagedStyles) {
  const Editor edit(true, std::string(40000, 'i'));
  // Text set by call is cut to the limit, while a key beyond it is refused.
  EXPECT_EQ(edit.text().size(), 32767u);
  edit.type("x");
  EXPECT_EQ(edit.text(), std::string(32767, 'i'));

  TextEditSetText("ab", 2, edit);
  StyleScrap** const scrap = TextEditCopyStyleScrap(edit);
  (*scrap)->elements[0].style.color = red;
  // Pairs of a count and a first start; only one element that begins at 0 fits the scrap. The good
  // pair comes last, after each damaged one had its chance to colour the text.
  for (const auto& [count, start] : {std::pair{2, 0}, {1, 1}, {-1, 0}, {1, 0}}) {
    (*scrap)->count = static_cast<std::int16_t>(count);
    (*scrap)->elements[0].start = start;
    TextEditInsertStyled("cd", 2, scrap, edit);
    // An insertion leaves the caret at 2, so the newest letters stand at 2 and 3. With a damaged
    // scrap they arrive without its red.
    EXPECT_EQ(edit.styleAt(3).color == red, count == 1 && start == 0);
  }
  DestroyHandle(asHandle(scrap));
}

TEST(TextEdit, DrawsThroughTheClientsHook) {
  const Editor edit(false, "one\rtwo");
  static std::string drawn;
  const TextEditDrawHook note = [](const void* text, std::int16_t first, std::int16_t count,
                                   ToolboxTextEdit*, TextEditHandle) {
    drawn += std::string(static_cast<const char*>(text) + first, count) + "|";
  };
  auto hook = reinterpret_cast<AnyRoutine>(note);
  // There is no hook of this number, so the variable must come back unchanged.
  TextEditExchangeHook(6, &hook, edit);
  EXPECT_EQ(hook, reinterpret_cast<AnyRoutine>(note));
  TextEditExchangeHook(drawHook, &hook, edit);
  TextEditUpdate(&page, edit);
  // One call for each line, with the return counted in the line it ends.
  EXPECT_EQ(drawn, "one\r|two|");
}

}  // namespace
