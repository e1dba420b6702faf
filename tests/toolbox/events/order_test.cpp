// What a person does arrives once, in his order, and where it is meant to: before a dialog, in it,
// beside it, and while the program is busy behind it.

#include <gtest/gtest.h>
#include <lumenfold/application_frame.h>
#include <lumenfold/file_dialogs.h>
#include <lumenfold/platform/controls.h>
#include <lumenfold/system_services.h>

#include "support/compiled_resources.h"
#include "support/dialog_user.h"
#include "support/native_windows.h"
#include "support/test_windows.h"

namespace lumenfold {
namespace {

using namespace platform;

// Bounds are top, left, bottom, right. The fields of dialog 129 lie where the form test puts its
// controls in a document, so one click position serves both.
constexpr char resources[] = R"(
dialog 128 "" { bounds 200 500 300 760 window 5 }
items 128 {
  button 60 180 84 250 "OK"
  button 60 100 84 170 "Cancel"
  edit 10 100 30 240 ""
}
dialog 129 "" { bounds 200 500 300 760 window 5 }
items 129 { edit 10 10 30 110 ""  edit 50 10 70 110 "" }
alert 128 { bounds 200 500 300 760 items 130 stages 0x0000 }
items 130 { button 60 180 84 250 "OK"  button 60 100 84 170 "Cancel" }
)";
// Items count from 1 in the order of the list in resource 128.
enum Item { ok = 1, cancel, field };

/// What the documents hear: letters as typed, > down, / return, # delete, ^ a command, * a click,
/// + a button.
std::string heard;

// Letters are heard here and commands, clicks and special keys in note(), so a plain letter isn't
// written twice. The test for > ' ' drops the control characters that Return, Tab or Control with
// a letter produce. A nonzero lParam tells a control's click from a menu command.
LRESULT documentProcedure(HWND window, std::uint32_t message, WPARAM wParam, LPARAM lParam) {
  if (message == WM_CHAR && wParam > ' ') heard += static_cast<char>(wParam);
  if (message == WM_COMMAND && lParam && HIWORD(wParam) == BN_CLICKED) heard += '+';
  return DefWindowProcA(window, message, wParam, lParam);
}

// Plain letters add nothing here; Control with O adds "^O".
void note(const ToolboxEvent& event) {
  const bool isCommand = event.modifiers & eventModifier::control;
  if (event.what == mouseDownEvent) heard += '*';
  if (event.what != keyDownEvent) return;
  if (isCommand) heard += {'^', static_cast<char>(event.message)};
  if (event.message == keyWord::down) heard += '>';
  if (event.message == VK_RETURN) heard += '/';
  if (event.message == keyWord::forwardDelete) heard += '#';
}

// The default and cancel items let Return and Escape end the dialog, and selecting the field gives
// it the typing.
ToolboxDialog* openDialog() {
  ToolboxDialog* const dialog = DialogCreateFromResource(128, nullptr, inFront);
  DialogSetDefaultItem(dialog, ok);
  DialogSetCancelItem(dialog, cancel);
  DialogSelectEditText(dialog, field, 0, 0);
  return dialog;
}

void runModalDialog() {
  ToolboxDialog* const dialog = openDialog();
  // Hits on other items, such as the edit field, come back as well, so the loop goes on until OK
  // or Cancel.
  for (std::int16_t item = 0; item != ok && item != cancel;) DialogRunModal(nullptr, &item);
  DialogDispose(dialog);
}

/// In the client's event loop.
void runMovableDialog() {
  // The filter has no captures and can reach done only if it is static. It therefore outlives a
  // run and must be reset, or a second dialog would close at once.
  static bool done;
  done = false;
  ToolboxDialog* const dialog = openDialog();
  DialogSetEventFilter(dialog, [](ToolboxEvent*, ToolboxDialog*, std::int16_t item) {
    done |= item == ok || item == cancel;
  });
  DialogBeginMovableModal(dialog);
  // A mouse down that gets through to this loop is written down, so a click that the dialog should
  // have kept shows up in heard.
  for (ToolboxEvent event; !done;)
    if (EventGetNext(eventMask::all & ~eventMask::update, &event) && event.what == mouseDownEvent)
      heard += '*';
  DialogDispose(dialog);
}

/// With the client's own window and message loop. Its keys come to that loop.
void runNativeDialog(bool pumps) {
  // Taken before the dialog exists, since showing that may change the active window. The second
  // entry is the next window down, so both documents can be disabled.
  const HWND owner = GetActiveWindow(), others[] = {owner, GetWindow(owner, GW_HWNDNEXT)};
  const HWND dialog = CreateWindowExA(0, paperClass(), "", WS_POPUP | WS_VISIBLE, 500, 200, 260,
                                      100, owner, nullptr, nullptr, nullptr);
  const HWND text = CreateWindowExA(0, "EDIT", "", WS_CHILD | WS_VISIBLE, 10, 10, 100, 20, dialog,
                                    nullptr, nullptr, nullptr);
  for (const HWND each : others) EnableWindow(each, false);
  SetFocus(text);
  // The condition is tested after the dispatch, so Escape is still delivered before the loop ends.
  for (MSG message{}; !(message.message == WM_KEYDOWN && message.wParam == VK_ESCAPE);) {
    if (pumps) {
      PumpOneMessage();
      // PumpOneMessage doesn't fill in message, so the loop's own condition can't become true here
      // and the key state has to end it.
      if (GetKeyState(VK_ESCAPE) < 0) break;
      continue;
    }
    GetMessageA(&message, nullptr, 0, 0);
    TranslateMessage(&message);
    DispatchMessageA(&message);
  }
  // Must come before DestroyWindow: with its owner still disabled, Windows would activate some
  // other window.
  for (const HWND each : others) EnableWindow(each, true);
  DestroyWindow(dialog);
}

// At namespace scope because the covers are plain function pointers, whose lambdas can't capture.
FileDialogReply reply;
RGBTriple color;

/// In a document, one below the other.
ControlHandle addControl(ToolboxWindow* document, int row,
                         std::int16_t kind = controlDefinition::editText) {
  // Row 1 spans 140 to 160 down and 10 to 110 across, so a click at v 150, h 50 hits it.
  const Rectangle place{static_cast<std::int16_t>(100 + 40 * row), 10,
                        static_cast<std::int16_t>(120 + 40 * row), 110};
  return ControlCreate(document, &place, nullptr, true, 0, 0, 1, kind, 0);
}

/// As a program does that is busy.
void lookForEscape() {
  // The answers don't matter here; the polls are there to meet the input that was queued before
  // them.
  for (int turn = 0; turn < 60; ++turn) EventCheckUserCancel(nullptr);
}

// Bypasses the scripted user, so the input is there at once, while a handler is still running.
// VK_LBUTTON makes it a click at the pointer.
void strike(int key) {
  desktop::pressKey(key);
  desktop::releaseKey(key);
}

class Order : public testing::Test {
 protected:
  /// Without a frame, polling pumps nothing.
  static void SetUpTestSuite() {
    const ApplicationFrameRecord record{};
    ASSERT_EQ(CreateApplicationFrame(&record), 1);
  }
  static void TearDownTestSuite() { DestroyApplicationFrame(); }

  Order() {
    // Both documents report to heard. It is cleared after the events are drained, as pumping them
    // may already have added to it.
    for (const TestWindow* each : {&other, &document})
      SetClientWindowProcedure(*each, documentProcedure);
    user.events();
    heard.clear();
  }

  CompiledResources file{resources};
  DesktopUser user;
  TestWindow other{{500, 20, 700, 180}}, document{{40, 20, 240, 180}};
};

}  // namespace

// Control with O runs the cover from inside the event handler. The script goes on meanwhile: it
// types and clicks at the cover, closes it and at once strikes keys meant for the document.
TEST_F(Order, KeysAndClicksArriveOnceWhateverLiesOverADocument) {
  const struct {
    const char* name;
    void (*run)();
    const char* typed;
    // The alert is closed by Return, which must not reach the document as a "/".
    int closes = VK_ESCAPE;
  } covers[] = {
      {"modal dialog", runModalDialog, "bc"},
      {"movable dialog", runMovableDialog, "bc"},
      {"alert", [] { AlertRunStopIcon(128, nullptr); }, "", VK_RETURN},
      {"file dialog", [] { OpenFileDialog(nullptr, 0, nullptr, &reply); }, "bc"},
      {"colour dialog", [] { PickColor({}, CountedString(), &color, &color); }, "c"},
      {"native dialog", [] { runNativeDialog(false); }, "bc"},
      {"pumped native dialog", [] { runNativeDialog(true); }, "bc"},
  };
  for (const auto& cover : covers) {
    SCOPED_TRACE(cover.name);
    heard.clear();
    std::string typed;
    const POINT beside = pointIn(other, {30, 30}), inside = pointIn(document, {30, 30});
    user.type("a").key('O', {VK_CONTROL}).wait(300);
    user.type("b").key(VK_DELETE).key('W', {VK_CONTROL}).key(VK_DOWN);
    // Reads the focused field while the cover is still open, since its text is gone once it
    // closes.
    user.click(beside).click({1000, 700}).click(inside).type("c").then([&] {
      char text[80] = "";
      GetWindowTextA(GetFocus(), text, sizeof text);
      typed = text;
    });
    user.key(cover.closes).then([&] {
      desktop::moveMouse(inside.x, inside.y);
      // Struck in the same step as the closing key's successor, without waiting for the cover to
      // return, so these keys queue up while the program is still on its way out of it.
      for (const int key :
           {int{VK_DOWN}, int{'N'}, int{VK_RETURN}, int{'E'}, int{VK_LBUTTON}, int{'U'}})
        strike(key);
    });
    user.wait(1000);
    user.handleEvents([&](const ToolboxEvent& event) {
      note(event);
      if (event.what != keyDownEvent || event.message != 'O') return;
      cover.run();
      heard += '|';
      // The Escape that closed the cover must not count again as a cancel, and polling must not
      // deliver the waiting keys early.
      for (int poll = 0; poll < 30; ++poll) {
        EXPECT_FALSE(EventCheckUserCancel(nullptr));
        IsMouseButtonDown();
      }
      heard += '|';
    });
    // "a^O" comes before the cover. Nothing typed or clicked at it appears, nor does anything
    // between the bars, where the program polls. Then follow Down, n, Return, e, the click and u,
    // once each and in order.
    EXPECT_EQ(heard, "a^O||>n/e*u");
    EXPECT_NE(typed.find(cover.typed), std::string::npos) << typed;
  }
}

/// Return goes on to the next entry, whose text is typed into the same field. What is typed behind
/// a return that the program throws away goes with it.
TEST_F(Order, WhatIsTypedWhileTheProgramIsBusyWaitsForWhatCameBefore) {
  const Rectangle place{100, 10, 120, 110};
  const ControlHandle text =
      ControlCreate(document, &place, nullptr, true, 0, 0, 1, controlDefinition::editText, 0);
  for (const auto& [polls, flushes] :
       {std::pair{false, false}, {true, false}, {false, true}, {true, true}}) {
    SCOPED_TRACE(testing::Message() << polls << flushes);
    std::vector<std::string> entries;
    // Reads the entry and empties the field for the next one. If bcd were inserted before the
    // first Return is handled, it would be read, and cleared, together with a.
    const auto finishEntry = [&] {
      CountedString typed;
      DialogGetItemText(text, typed);
      entries.emplace_back(typed.view());
      DialogSetItemText(text, CountedString());
    };
    kCtrlFocus(ControlGetComponent(text));
    user.type("a").key(VK_TAB).wait(1000);
    // Meant for the colour dialog that the handler opens after its polls.
    if (polls) user.key(VK_ESCAPE).wait(500);
    user.handleEvents([&](const ToolboxEvent& event) {
      if (event.what != keyDownEvent) return;
      if (event.message == VK_RETURN) finishEntry();
      if (event.message != keyWord::tab) return;
      desktop::typeText("\nbcd");
      for (const int key : {VK_HOME, VK_DELETE}) strike(key);
      desktop::typeText("\ne");
      for (int turn = 0; turn < 30; ++turn)
        polls ? void(EventCheckUserCancel(nullptr)) : sleepOnClock(10);
      if (flushes) EventFlush(eventMask::all, 0);
      if (polls) PickColor({}, CountedString(), &color, &color);
    });
    finishEntry();
    // The first Return ends "a"; Home and Delete turn bcd into "cd" before the second; "e" is read
    // by the last finishEntry. A flush removes both Returns and all text behind the tab, leaving
    // "a".
    EXPECT_EQ(entries,
              flushes ? std::vector<std::string>{"a"} : (std::vector<std::string>{"a", "cd", "e"}));
  }
  ControlDispose(text);
}

/// In a document the tab is the client's, who moves the focus when it comes to that; in a dialog it
/// acts at once, as a click does.
TEST_F(Order, WhatIsTypedInAFormWhileTheProgramIsBusyLandsInItsFields) {
  const Rectangle places[] = {{10, 10, 30, 110}, {50, 10, 70, 110}};
  for (const auto& [inDialog, clicks] :
       {std::pair{false, false}, {false, true}, {true, false}, {true, true}}) {
    SCOPED_TRACE(testing::Message() << inDialog << clicks);
    ToolboxDialog* const dialog =
        inDialog ? DialogCreateFromResource(129, nullptr, inFront) : nullptr;
    ToolboxWindow* const form = inDialog ? dialog : document;
    if (inDialog) DialogBeginMovableModal(dialog);
    ControlHandle fields[2];
    for (int i = 0; i < 2; ++i)
      fields[i] = inDialog ? itemControl(dialog, i + 1)
                           : ControlCreate(form, &places[i], nullptr, true, 0, 0, 1,
                                           controlDefinition::editText, 0);
    kCtrlFocus(ControlGetComponent(fields[0]));
    user.key('B', {VK_CONTROL}).wait(1000);
    user.handleEvents([&](const ToolboxEvent& event) {
      // Is 0 or 1 and doubles as an index: a tab moves from the first field to the second, and
      // otherwise back to the first. A tab that came after the click would thus send Paris to the
      // wrong field.
      std::uint16_t isFirst = 0;
      kCtrlIsFocused(ControlGetComponent(fields[0]), &isFirst);
      if (event.what != keyDownEvent) return;
      if (event.message == keyWord::tab) kCtrlFocus(ControlGetComponent(fields[isFirst]));
      if (event.message == 'K') kCtrlFocus(ControlGetComponent(fields[0]));
      if (event.message != 'B') return;
      // Control is up again before Ann is typed, so the letters must count as text although they
      // are queued right behind a command.
      desktop::pressKey(VK_CONTROL);
      strike('K');
      desktop::releaseKey(VK_CONTROL);
      desktop::typeText("Ann\t");
      // 60 down and 60 across lies in the second field, which spans 50 to 70 and 10 to 110.
      const POINT place = pointIn(form, {60, 60});
      desktop::moveMouse(place.x, place.y);
      if (clicks) strike(VK_LBUTTON);
      desktop::typeText("Paris");
      lookForEscape();
    });
    for (const char* expected : {"Ann", "Paris"}) {
      CountedString typed;
      DialogGetItemText(fields[*expected == 'P'], typed);
      EXPECT_EQ(typed.view(), expected);
    }
    inDialog ? DialogDispose(dialog) : ControlDisposeAll(document);
  }
}

// The tab moves the focus only when the handler gets its event. A blank that acted earlier would
// end up in the text field, and no "+" would be heard.
TEST_F(Order, ABlankPressesTheBoxThatHasTheFocusOnceTheTabBeforeItCounts) {
  const ControlHandle text = addControl(document, 0);
  const ControlHandle box = addControl(document, 1, controlDefinition::checkBox);
  kCtrlFocus(ControlGetComponent(text));
  user.key(VK_RETURN).wait(1000);
  user.handleEvents([&](const ToolboxEvent& event) {
    if (event.what != keyDownEvent) return;
    if (event.message == keyWord::tab) kCtrlFocus(ControlGetComponent(box));
    if (event.message != VK_RETURN) return;
    desktop::typeText("a\t ");
    lookForEscape();
  });
  EXPECT_EQ(heard, "+");
  ControlDisposeAll(document);
}

// The handler for the tab takes the focus away or dims the field, polls, and then puts things
// back. The text behind the tab must wait that out: typed too early, it would be lost or its blank
// would press the button.
TEST_F(Order, WhatIsTypedBehindACommandStaysInItsField) {
  for (const bool dims : {false, true}) {
    SCOPED_TRACE(dims);
    const ControlHandle text = addControl(document, 0);
    const ControlHandle stop = addControl(document, 1, controlDefinition::pushButton);
    kCtrlFocus(ControlGetComponent(text));
    user.key(VK_RETURN).wait(1000);
    user.handleEvents([&](const ToolboxEvent& event) {
      if (event.what != keyDownEvent) return;
      if (event.message == VK_RETURN) desktop::typeText("\ta b");
      if (event.message == keyWord::tab) {
        if (dims) ControlSetHilite(text, 255);
        if (!dims) kCtrlFocus(ControlGetComponent(stop));
      }
      lookForEscape();
      // Undoes both variants before the handler returns, so the waiting text finds its field as it
      // was.
      ControlSetHilite(text, 0);
      kCtrlFocus(ControlGetComponent(text));
    });
    CountedString typed;
    DialogGetItemText(text, typed);
    EXPECT_EQ(typed.view(), "a b");
    EXPECT_EQ(heard, "");
    ControlDisposeAll(document);
  }
}

// "lost" and a Tab are already queued when the dialog opens. The x typed a second later, with the
// dialog in front, must be all its field holds.
TEST_F(Order, ADialogGetsNothingThatWasTypedBeforeIt) {
  const ControlHandle text = addControl(document, 0);
  kCtrlFocus(ControlGetComponent(text));
  std::string typed;
  user.key(VK_TAB).wait(1000).type("x");
  // Has to run before the Escape, after which runModalDialog disposes of the dialog.
  user.then([&] { typed = itemText(frontDialog(), field); });
  user.key(VK_ESCAPE);
  user.handleEvents([&](const ToolboxEvent& event) {
    if (event.what != keyDownEvent) return;
    if (event.message == VK_RETURN) {
      strike(VK_TAB);
      runModalDialog();
    }
    if (event.message != keyWord::tab) return;
    desktop::typeText("\nlost");
    lookForEscape();
  });
  EXPECT_EQ(typed, "x");
  ControlDispose(text);
}

TEST_F(Order, AClickInAnotherFieldLosesNothingOfWhatIsTypedBeforeIt) {
  const ControlHandle fields[] = {addControl(document, 0), addControl(document, 1)};
  kCtrlFocus(ControlGetComponent(fields[0]));
  user.key(VK_TAB).wait(1000);
  user.handleEvents([&](const ToolboxEvent& event) {
    if (event.what != keyDownEvent || event.message != keyWord::tab) return;
    desktop::typeText("\nab");
    // In the second field, which is row 1. The click must not overtake ab, or those letters would
    // land there too.
    const POINT second = pointIn(document, {150, 50});
    desktop::moveMouse(second.x, second.y);
    strike(VK_LBUTTON);
    desktop::typeText("cd");
    for (int turn = 0; turn < 30; ++turn) EventCheckUserCancel(nullptr);
  });
  for (const char* expected : {"ab", "cd"}) {
    CountedString typed;
    DialogGetItemText(fields[*expected == 'c'], typed);
    EXPECT_EQ(typed.view(), expected);
  }
  for (const ControlHandle each : fields) ControlDispose(each);
}

// A request to close is heard as a mouse down. The looks leave it in place, so the second request
// meets one that is still unanswered and must add nothing.
TEST_F(Order, ClosingTheDesktopTwiceWhileTheProgramIsBusyAsksOnce) {
  for (int i = 0; i < 2; ++i) {
    desktop::requestClose();
    ToolboxEvent event;
    for (int look = 0; look < 5; ++look) EventAvailableNative(eventMask::mouseDown, &event);
  }
  // One Escape ends one dialog; the spare ones let the test finish, and fail, even if both
  // requests are heard.
  for (int i = 0; i < 3; ++i) user.wait(100).key(VK_ESCAPE);
  user.handleEvents([](const ToolboxEvent& event) {
    note(event);
    if (event.what == mouseDownEvent) runNativeDialog(false);
  });
  EXPECT_EQ(heard, "*");
}

TEST_F(Order, AProgramThatPollsAndTakesNoKeysHearsOfEachRequestToClose) {
  TestWindow closed({300, 500, 400, 600});
  user.events();
  SetActiveWindow(document.native());
  closed.close();  // the client hasn't heard yet that it isn't active
  // This key is outside the mask below and stays untaken ahead of the requests, which must get
  // past it.
  strike(VK_DOWN);
  constexpr std::uint16_t mask = eventMask::mouseDown | eventMask::activate;
  for (const char* expected : {"*", "**"}) {
    desktop::requestClose();
    ToolboxEvent event;
    // Looks first and takes the event only if there is one. Since heard isn't cleared between the
    // rounds, the second request makes it "**".
    for (int look = 0; look < 10; ++look)
      if (EventAvailableNative(mask, &event) && EventGetNext(mask, &event)) note(event);
    EXPECT_EQ(heard.substr(0, 2), expected);
  }
}

// Tab makes the handler type a, Escape and b and then poll; the A polls again, which must not find
// a second cancel.
TEST_F(Order, EscapeCancelsOnceAndTakesNoOtherKeyWithIt) {
  int cancels = 0;
  user.key(VK_TAB).wait(1000);
  user.handleEvents([&](const ToolboxEvent& event) {
    if (event.what != keyDownEvent) return;
    heard += static_cast<char>(event.message);
    if (event.message != keyWord::tab && event.message != 'A') return;
    if (event.message != 'A') desktop::typeText("a\033b");
    for (int turn = 0; turn < 30; ++turn) {
      IsMouseButtonDown();
      cancels += EventCheckUserCancel(nullptr);
    }
  });
  EXPECT_EQ(cancels, 1);
  // Each letter shows twice, first in lower case from its WM_CHAR and then in upper case from its
  // key event. Escape leaves no trace, and b survives it.
  EXPECT_EQ(heard, "\taAbB");
}

}  // namespace lumenfold
