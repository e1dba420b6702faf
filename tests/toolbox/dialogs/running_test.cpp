// Dialogs and alerts in the hands of a user.

#include <lumenfold/application_frame.h>
#include <lumenfold/dialogs.h>
#include <lumenfold/file_dialogs.h>
#include <lumenfold/system_services.h>

#include "support/belongings.h"
#include "support/compiled_resources.h"
#include "support/dialog_user.h"
#include "support/native_windows.h"
#include "support/test_windows.h"

namespace lumenfold {
namespace {

using platform::IsWindowEnabled, platform::VK_ESCAPE, platform::VK_RETURN, platform::VK_SHIFT,
    platform::VK_TAB;

constexpr char resources[] = R"(
dialog 128 "Run" { bounds 200 200 400 460 window 5 }
items 128 {
  button 160 180 184 250 "OK"
  button 160 100 184 170 "Cancel"
  disabled text 10 10 26 90 "Name"
  edit 10 100 30 240 ""
  disabled checkbox 40 10 60 90 "Grey"
  checkbox 40 100 60 190 "Loop"
  user 70 10 100 90
  disabled user 70 100 100 190
}
alert 200 { bounds 100 300 190 600 stages 0x8180 }
alert 201 { bounds 100 300 190 600 items 200 position 0x300A }
alert 202 { bounds 100 300 190 600 items 999 }
data 'ALRT' 203 { shorts 100 300 190 600 200 }
items 200 {
  button 56 220 80 290 "Yes"
  button 56 140 80 210 "No"
  disabled text 12 56 48 290 "^0^1^2^3"
}
dialog 300 "" { bounds 10 10 50 50 window 1 }
items 300 { }
items 400 { control 110 10 130 190 400 }
control 400 "" { bounds 0 0 20 180 minimum 400 definition 1008 }
menu 400 "" { item "Small" item "Large" }
)";
// The numbers follow the order of items 128, so an item put in between shifts all that follow.
// Tests that append the pop-up of list 400 reach it as greyUserItem + 1, which is 9.
enum Item { ok = 1, cancel, label, name, grey, loop, userItem, greyUserItem };
using Hits = std::vector<int>;

/// For procedures that have no data of their own.
std::function<bool(ToolboxEvent&, std::int16_t&)> onEvent;
bool filter(ToolboxDialog*, ToolboxEvent* event, std::int16_t* item) {
  // A filter is a bare function pointer, so this one hands its event on to onEvent. An empty
  // std::function would throw, and an old one may refer to locals of a test that has ended, so a
  // test that uses the filter must set onEvent first.
  return onEvent(*event, *item);
}

class Running : public testing::Test {
 protected:
  Running() {
    DialogSetDefaultItem(dialog, ok);
    DialogSetCancelItem(dialog, cancel);
    dispatchMessages();
    WindowBeginUpdate(behind);  // else a filter would never be idle
    WindowEndUpdate(behind);
  }
  ~Running() override { DialogDispose(dialog); }

  /// As clients do: again and again, until a button ends it.
  Hits run(ModalFilter modalFilter = nullptr) {
    return user.during([&] {
      Hits hits;
      // The hit is noted after each turn, so the ok or cancel that ends the loop is in the list
      // too. A script that leads to neither would leave the loop running.
      for (std::int16_t item = 0; item != ok && item != cancel; hits.push_back(item))
        DialogRunModal(modalFilter, &item);
      return hits;
    });
  }
  int alert(std::int16_t id, AlertSignature* operation = AlertRunNoIcon) {
    return user.during([&] { return operation(id, nullptr); });
  }
  int focusedItem() {
    const ControlHandle focused = ControlFindByNativeWindow(platform::GetFocus());
    for (int item = ok; item <= greyUserItem; ++item)
      if (itemControl(dialog, item) == focused) return item;
    return 0;
  }

  CompiledResources file{resources};
  DesktopUser user;
  TestWindow behind{{20, 20, 120, 180}};
  // Made after behind, so it lies in front of it. Tests that dispose of it set it to null or make
  // a new one, or the destructor would dispose of it twice.
  ToolboxDialog* dialog = DialogCreateFromResource(128, nullptr, inFront);
};

TEST_F(Running, ClicksHitEnabledItemsAndNothingBehind) {
  user.click(pointIn(behind, {30, 30}));
  for (const int item : {label, grey, loop, userItem, greyUserItem, name})
    user.clickAt(dialogItem(item));
  user.type("Hi").clickAt(dialogItem(cancel));
  // The label and the two grey items give no hit, nor does the click behind. Name is hit by its
  // click and by each of the two characters.
  EXPECT_EQ(run(), (Hits{loop, userItem, name, name, name, cancel}));
  EXPECT_EQ(itemText(dialog, name), "Hi");
  // The modal loop only reports the check box; its value is the client's to change.
  EXPECT_EQ(ControlGetValue(itemControl(dialog, loop)), 0);
  EXPECT_FALSE(IsWindowEnabled(behind.native()));
  DialogClose(dialog);
  EXPECT_TRUE(IsWindowEnabled(behind.native()));
  EXPECT_EQ(platform::GetActiveWindow(), behind.native());

  std::int16_t untouched = 77;
  // With no dialog in front the call returns and leaves the item alone.
  DialogRunModal(nullptr, &untouched);  // an ordinary window is in front
  EXPECT_EQ(untouched, 77);
}

TEST_F(Running, ReturnAndEscapeHitTheirItemsWhileTheseAreActive) {
  user.key(VK_RETURN);
  EXPECT_EQ(run(), Hits{ok});
  ControlSetHilite(itemControl(dialog, ok), inactiveHilite);
  user.key(VK_RETURN).key(VK_ESCAPE);
  EXPECT_EQ(run(), Hits{cancel});
}

TEST_F(Running, AReturnKeyThatIsHeldDownHitsOneDialogOnly) {
  user.hold(VK_RETURN);
  EXPECT_EQ(run(), Hits{ok});
  // Pressing again without letting go is what a key does that repeats. The alert mustn't take it
  // for its default item, 1; only the click answers.
  user.hold(VK_RETURN).letGo(VK_RETURN).clickAt(dialogItem(2));
  EXPECT_EQ(alert(200), 2);
}

TEST_F(Running, ControlWithPeriodCancelsAndDeleteOnlyDeletes) {
  constexpr int period = 0xBE;
  DialogSetItemText(itemControl(dialog, name), CountedString("ab"));
  user.clickAt(dialogItem(name)).key(platform::VK_HOME);
  // VK_DELETE has the value 0x2E, which is also the character code of a period, so the two are
  // easily confused while Control is down. Home has put the caret before "a", so Delete leaves "b"
  // and the dialog stays open.
  user.key(platform::VK_DELETE, {platform::VK_CONTROL}).key(period, {platform::VK_CONTROL});
  EXPECT_EQ(run(), (Hits{name, name, cancel}));
  EXPECT_EQ(itemText(dialog, name), "b");
}

/// Each character ends the modal loop, and the client runs it again.
TEST_F(Running, WhatIsTypedAtOnceArrivesWhole) {
  DialogSelectEditText(dialog, name, 0, 0);
  onEvent = [](ToolboxEvent&, std::int16_t&) { return false; };
  // All characters are queued in one step. The modal loop ends at each one and once more at the
  // line break, and "jumps" is still waiting when run returns.
  user.wait(200).then([] { platform::desktop::typeText("Fox\njumps"); });
  EXPECT_EQ(run(filter), (Hits{name, name, name, ok}));
  EXPECT_EQ(itemText(dialog, name), "Fox");

  dispatchMessages();  // the rest
  DialogSetItemText(itemControl(dialog, name), CountedString());
  HideWindowRecord(dialog);
  ShowWindowRecord(dialog);
  platform::desktop::typeText("lost\n");
  user.wait(200).key(VK_ESCAPE);
  EXPECT_EQ(run(), Hits{cancel}) << "what is typed before it shows is for others";
}

TEST_F(Running, AListThatHasDroppedDownKeepsReturnAndEscape) {
  constexpr int popUp = greyUserItem + 1;
  DialogAppendItems(dialog, LoadResourceById("DITL"_4cc, 400), appendMethod::overlay);
  user.clickAt(dialogItem(popUp)).key(VK_ESCAPE);
  // The Escape in the line above only closes the list. In this round Return chooses "Large", value
  // 2, and isn't the dialog's; only the last Escape, with the list closed, cancels.
  user.clickAt(dialogItem(popUp)).key(platform::VK_DOWN).key(VK_RETURN).key(VK_ESCAPE);
  EXPECT_EQ(run(), (Hits{popUp, cancel}));
  EXPECT_EQ(ControlGetValue(itemControl(dialog, popUp)), 2);
}

TEST_F(Running, TabWalksTheControlsThatTakeTheFocus) {
  Hits focused;
  const auto note = [&] { focused.push_back(focusedItem()); };
  for (int step = 0; step < 4; ++step) user.key(VK_TAB).then(note);
  user.key(VK_TAB, {VK_SHIFT}).then(note).then([] {  // and once more, by somebody quick
    // Shift and Tab are pressed and let go in one step, before the dialog handles either. The Tab
    // must still count as one with Shift, though the key is up by then.
    for (const int key : {VK_SHIFT, VK_TAB}) platform::desktop::pressKey(key);
    for (const int key : {VK_TAB, VK_SHIFT}) platform::desktop::releaseKey(key);
  });
  user.wait(100).then(note);
  user.key(VK_RETURN);
  run();
  // The focus starts on ok. Tab passes over the label, the user items and the grey check box and
  // comes round to ok after four steps.
  EXPECT_EQ(focused, (Hits{cancel, name, loop, ok, loop, name}));
}

TEST_F(Running, TabEndsWhenTheFocusIsOnNoItem) {
  ToolboxDialog* const empty = DialogCreateFromResource(300, nullptr, inFront);
  const Rectangle bounds{5, 5, 25, 35};
  // This field is a control of the window, but no item, and list 300 is empty. A search for the
  // next item has nothing to find and must stop.
  ControlCreate(empty, &bounds, nullptr, true, 0, 0, 1, controlDefinition::editText, 0);
  WindowBeginUpdate(dialog);
  WindowEndUpdate(dialog);
  // The assignment is also the result: 0 lets the event through, and ok, once the script has been
  // played, ends the loop.
  onEvent = [&](ToolboxEvent&, std::int16_t& item) { return (item = user.isDone() ? ok : 0); };
  user.key(VK_TAB);
  EXPECT_EQ(run(filter), Hits{ok});
  ControlDisposeAll(empty);
  DialogDispose(empty);
}

TEST_F(Running, AFilterSwallowsCharactersAndEndsTheLoopWhenIdle) {
  DialogSelectEditText(dialog, name, 0, 0);
  // The "4" and "2" pass and hit name. "x" is swallowed without a hit. "!" is swallowed too, but
  // the item set for it is reported as a hit of loop. At the end an idle event sets cancel, which
  // ends the loop although the result is false.
  onEvent = [&](ToolboxEvent& event, std::int16_t& item) {
    if (event.what == nullEvent && user.isDone()) item = cancel;
    if (event.what != keyDownEvent) return false;
    EXPECT_EQ(dialog->currentEditItem, name - 1);
    if (event.message == '!') item = loop;
    return event.message < '0' || event.message > '9';
  };
  user.type("4x!2");
  EXPECT_EQ(run(filter), (Hits{name, loop, name, cancel}));
  EXPECT_EQ(itemText(dialog, name), "42");
}

TEST_F(Running, AFilterEndsTheLoopThoughAWindowBehindWantsAnUpdate) {
  SetCurrentPort(behind);
  WindowInvalidateRect(&behind->portRect);
  int turns = 0;
  onEvent = [&](ToolboxEvent& event, std::int16_t& item) {
    // Only null events are counted. The fifth sets the item; if more than 20 come, the loop has
    // gone on in spite of it and the throw ends the test.
    if (event.what == nullEvent && ++turns == 5) item = cancel;
    return turns > 20 ? throw std::runtime_error("it goes on") : false;
  };
  EXPECT_EQ(run(filter), Hits{cancel});
}

TEST_F(Running, ADialogStaysModalUnderAnAlertThatHasGone) {
  bool raised = false;
  onEvent = [&](ToolboxEvent&, std::int16_t&) {
    if (std::exchange(raised, true)) return false;
    EXPECT_EQ(AlertRunStopIcon(200, nullptr), 2);
    return false;
  };
  // The first click goes to a point worked out now, where loop lies, and must do nothing while the
  // alert is up. dialogItem is looked up when its step is played, so 2 means the alert's item.
  user.click(itemMiddle(dialog, loop)).clickAt(dialogItem(2));
  user.click(pointIn(behind, {30, 30})).clickAt(dialogItem(loop)).key(VK_RETURN);
  EXPECT_EQ(run(filter), (Hits{loop, ok}));
  EXPECT_FALSE(IsWindowEnabled(behind.native()));
}

TEST_F(Running, ClosingTheDesktopEndsADialogAndThenAsksAboutEachWindowBehind) {
  const TestWindow other({140, 20, 240, 180});
  WindowBeginUpdate(other);
  WindowEndUpdate(other);
  std::vector<ToolboxWindow*> closed;
  const auto closeIfWanted = [&](const ToolboxEvent& event) {
    ToolboxWindow* window = nullptr;
    if (event.what != mouseDownEvent || FindWindowAtPoint(event.where, &window) != inCloseBox)
      return;
    if (AlertRunStopIcon(201, filter) != 1) return;
    HideWindowRecord(window);
    closed.push_back(window);
  };
  onEvent = [](ToolboxEvent&, std::int16_t& item) {
    if (platform::desktop::closeRequested()) item = cancel;
    return false;
  };
  user.clickAt(dialogItem(loop)).then(platform::desktop::requestClose);
  // The window other was made after the dialog and so lies in front of it, and DialogRunModal does
  // nothing while an ordinary window is in front.
  BringWindowToFront(dialog);
  EXPECT_EQ(run(filter), (Hits{loop, cancel}));
  DialogClose(dialog);

  user.wait(300).clickAt(dialogItem(2));
  // No new request is made: the one that ended the dialog goes on to the windows, as a mouse-down
  // in a close box. "No" to the first question ends the round for both.
  user.handleEvents(closeIfWanted);
  EXPECT_EQ(closed, std::vector<ToolboxWindow*>{}) << "the user has cancelled";

  user.then(platform::desktop::requestClose).wait(300).key(VK_RETURN).wait(300).key(VK_RETURN);
  user.handleEvents(closeIfWanted);
  EXPECT_EQ(closed, (std::vector<ToolboxWindow*>{behind, other}));
}

TEST_F(Running, WhoWorksOnInADialogTakesTheDesktopsClosingBack) {
  user.wait(100).then(platform::desktop::requestClose).wait(300).clickAt(dialogItem(ok));
  EXPECT_EQ(run(), Hits{ok}) << "it has no ear for that";
  DialogClose(dialog);
  user.wait(300);
  // A request still standing would arrive as a mouse-down in a close box, as in the test before.
  EXPECT_TRUE(user.events(eventMask::mouseDown).empty());
}

TEST_F(Running, TheCursorThatAHitSetsOutlivesTheDialog) {
  const platform::HCURSOR own = platform::LoadCursorA(nullptr, platform::IDC_IBEAM);
  user.clickAt(dialogItem(ok));
  run();
  platform::SetCursor(own);
  DialogClose(dialog);
  user.moveTo(pointIn(behind, {30, 30}));
  user.finish();
  EXPECT_EQ(platform::GetCursor(), own);
}

TEST_F(Running, ClosingTheDesktopClosesAnOpenListToo) {
  constexpr int popUp = greyUserItem + 1;
  DialogAppendItems(dialog, LoadResourceById("DITL"_4cc, 400), appendMethod::overlay);
  onEvent = [](ToolboxEvent&, std::int16_t& item) {
    if (platform::desktop::closeRequested()) item = cancel;
    return false;
  };
  user.clickAt(dialogItem(popUp)).wait(100).then(platform::desktop::requestClose);
  const Hits hits = run(filter);
  EXPECT_EQ(hits.back(), cancel);
}

TEST_F(Running, KeepsOutTheWindowWhoseChildTheClientDrawsIn) {
  DialogDispose(std::exchange(dialog, nullptr));
  const platform::HWND child = platform::CreateWindowExA(
      0, platform::paperClass(), "", platform::WS_CHILD | platform::WS_VISIBLE, 10, 10, 50, 50,
      behind.native(), nullptr, nullptr, nullptr);
  const auto pickColor = [] {
    RGBTriple color{};
    return int{PickColor({}, nullptr, &color, &color)};
  };
  const std::function<int()> questions[] = {[this] { return alert(200); },
                                            [&] { return user.during(pickColor); }};
  for (const auto& ask : questions) {
    SCOPED_TRACE(&ask - questions);
    ToolboxWindow* const view = AttachPortToNativeWindow(child, nullptr, attachAsClientWindow);
    ASSERT_EQ(GetFrontWindow(), view);
    // The port lies on the child, but a click can reach the whole top window, so it is the parent
    // that must be disabled.
    user.wait(100).then([&] { EXPECT_FALSE(IsWindowEnabled(behind.native())); });
    user.click(behind.closeBox()).key(VK_RETURN);
    EXPECT_EQ(ask(), 1);
    EXPECT_TRUE(IsWindowEnabled(behind.native()));
    EXPECT_EQ(platform::GetActiveWindow(), behind.native());
    EXPECT_TRUE(user.events(eventMask::mouseDown).empty());
    DetachPortFromNativeWindow(view);
  }
}

TEST_F(Running, TheFrontWindowGetsTheKeysWhenTheDialogsOwnerIsAway) {
  const Rectangle place{60, 60, 160, 220};
  for (void (*const takeAway)(ToolboxWindow*) : {+HideWindowRecord, +DestroyNativeWindow}) {
    DialogDispose(dialog);
    ToolboxWindow* const owner = CreateNativeWindow(nullptr, &place, CountedString("Note"), true,
                                                    windowFrame::titled, inFront, true, 0);
    dialog = DialogCreateFromResource(128, nullptr, inFront);
    user.clickAt(dialogItem(ok));
    run();
    // The owner goes first, and only then the dialog, so the activation can't simply be handed
    // back to the owner.
    takeAway(owner);
    DialogDispose(std::exchange(dialog, nullptr));
    EXPECT_EQ(platform::GetActiveWindow(), behind.native());
    if (takeAway == +HideWindowRecord) DestroyNativeWindow(owner);
  }
}

TEST_F(Running, AFilterMayDisposeOfItsDialog) {
  onEvent = [&](ToolboxEvent&, std::int16_t&) {
    DialogDispose(std::exchange(dialog, nullptr));
    return true;
  };
  std::int16_t item = -1;
  user.during([&] { DialogRunModal(filter, &item); });
  // Zero instead of the -1 from before: the loop notices that its dialog has gone and reports no
  // item.
  EXPECT_EQ(item, 0);
  EXPECT_TRUE(IsWindowEnabled(behind.native()));

  dialog = DialogCreateFromResource(128, nullptr, inFront);
  // This time the filter runs for the alert, but disposes of the dialog behind it, and the alert
  // ends without an answer too.
  EXPECT_EQ(user.during([] { return AlertRunStopIcon(200, filter); }), 0) << "it was the alert's";
  EXPECT_TRUE(IsWindowEnabled(behind.native()));
}

TEST_F(Running, AFilterMayOpenAnotherDialogInItsDialogsStorage) {
  DialogDispose(std::exchange(dialog, nullptr));
  ToolboxDialog storage;
  ToolboxDialog* next = nullptr;
  const auto open = [&] { return DialogCreateFromResource(128, &storage, inFront); };
  onEvent = [&](ToolboxEvent&, std::int16_t&) {
    // The new dialog lies at the same address as the old one, so comparing pointers can't tell
    // them apart. The loop must still end with 0, and not go on with the new dialog.
    if (!next) DialogClose(frontDialog()), next = open();
    return true;
  };
  open();
  std::int16_t item = -1;
  user.during([&] { DialogRunModal(filter, &item); });
  EXPECT_EQ(item, 0);
  user.clickAt(dialogItem(loop)).clickAt(dialogItem(ok));
  EXPECT_EQ(run(), (Hits{loop, ok}));
  DialogClose(next);
  EXPECT_TRUE(IsWindowEnabled(behind.native()));

  onEvent = [&](ToolboxEvent&, std::int16_t&) {
    // The front dialog is the alert itself. The new dialog goes into the fixture's pointer, which
    // disposes of it at the end.
    DialogDispose(frontDialog());
    dialog = DialogCreateFromResource(128, nullptr, inFront);
    return true;
  };
  EXPECT_EQ(user.during([] { return AlertRunStopIcon(200, filter); }), 0);
  EXPECT_EQ(GetFrontWindow(), dialog);
}

TEST_F(Running, HitsOfAModelessDialogReachItsFilter) {
  static std::vector<std::pair<int, int>> seen;
  seen.clear();
  DialogSetEventFilter(dialog, [](ToolboxEvent* event, ToolboxDialog*, std::int16_t item) {
    if (seen.empty() || seen.back() != std::pair<int, int>(event->what, item))
      seen.emplace_back(event->what, item);
  });
  platform::InvalidateRect(GetNativeWindowHandle(dialog), nullptr, true);
  user.clickAt(dialogItem(loop)).clickAt(dialogItem(name)).type("a").key(VK_RETURN);
  user.finish();
  // Runs of equal entries count once. There is just one mouse-down, for loop, so the click in the
  // field isn't reported as one, and Return hits nothing in a modeless dialog.
  EXPECT_EQ(seen, (decltype(seen){{updateEvent, 0}, {mouseDownEvent, loop}, {keyDownEvent, name}}));

  ToolboxDialog* addressed = nullptr;
  std::int16_t item = 0;
  const ToolboxEvent key{keyDownEvent, 'A'}, update{updateEvent, toWord(dialog)},
      otherUpdate{updateEvent, toWord<ToolboxWindow*>(behind)};
  EXPECT_TRUE(DialogHandleEvent(&key, &addressed, &item));
  EXPECT_EQ(std::pair(addressed, +item), std::pair(dialog, +name));
  EXPECT_FALSE(DialogWantsEvent(&otherUpdate));
  EXPECT_TRUE(DialogWantsEvent(&update));
  EXPECT_FALSE(DialogHandleEvent(&update, &addressed, &item));
  EXPECT_TRUE(RegionIsEmpty(dialog->updateRegion));

  static Hits hits;
  DialogSetEventFilter(dialog, [](ToolboxEvent* event, ToolboxDialog*, std::int16_t hit) {
    if (event->what == mouseDownEvent) hits.push_back(hit);
  });
  DialogBeginMovableModal(dialog);  // although it is in front already
  user.click(pointIn(behind, {30, 30})).key(VK_ESCAPE).clickAt(dialogItem(ok));
  user.finish();
  // While the dialog is modal, Escape reaches the filter as a mouse-down on the cancel item; the
  // click behind gives nothing.
  EXPECT_EQ(hits, (Hits{cancel, ok}));
  DialogClose(dialog);
  EXPECT_TRUE(IsWindowEnabled(behind.native()));
}

TEST_F(Running, AFieldIsHitByEachClickThatComesFromAnotherWindow) {
  static Hits hits;
  hits.clear();
  DialogSetEventFilter(dialog, [](ToolboxEvent* event, ToolboxDialog*, std::int16_t hit) {
    if (event->what != updateEvent) hits.push_back(hit);
  });
  for (int time = 0; time < 2; ++time)
    user.clickAt([&] { return itemMiddle(dialog, name); }).click(pointIn(behind, {30, 30}));
  user.finish();
  EXPECT_EQ(hits, (Hits{name, name}));
}

TEST_F(Running, AnAlertAtAFieldsFocusLeavesTheNextClickAlone) {
  static Hits hits;
  hits.clear();
  DialogSetEventFilter(dialog, [](ToolboxEvent* event, ToolboxDialog*, std::int16_t hit) {
    if (event->what == updateEvent) return;
    hits.push_back(hit);
    // The alert comes up while the click on the field is still being handled, and only at the
    // first hit. The click on loop after it must not be lost.
    if (hits.size() == 1) AlertRunStopIcon(200, nullptr);
  });
  user.clickAt(dialogItem(name)).key(VK_RETURN).clickAt(dialogItem(loop));
  user.finish();
  EXPECT_EQ(hits, (Hits{name, loop}));
}

/// The client asks something at each hit of the field.
TEST_F(Running, AFieldHasTheFocusBackWhenWhatLayOverItHasGone) {
  static ToolboxDialog* other;
  static FileDialogReply reply;
  static RGBTriple color;
  const struct {
    int answer;
    void (*ask)();
  } cases[] = {{VK_RETURN, [] { AlertRunStopIcon(200, nullptr); }},
               {VK_ESCAPE,
                [] {
                  other = DialogCreateFromResource(128, nullptr, inFront);
                  DialogSetCancelItem(other, cancel);
                  DialogRunModal(nullptr, nullptr);
                  DialogDispose(other);
                }},
               {VK_ESCAPE, [] { OpenFileDialog(nullptr, 0, nullptr, &reply); }},
               {VK_ESCAPE, [] { PickColor({}, CountedString(), &color, &color); }}};
  for (const auto& [answer, ask] : cases) {
    DialogSetItemText(itemControl(dialog, name), CountedString());
    user.clickAt(dialogItem(loop)).clickAt(dialogItem(name)).key(answer);
    // Three answers for three hits of name: the click, "a" and "b". If the focus didn't come back
    // each time, a letter would be missing from "ab". The last Escape then reaches the dialog
    // itself.
    user.type("a").key(answer).type("b").key(answer).key(VK_ESCAPE);
    const Hits hits = user.during([&] {
      Hits all;
      for (std::int16_t item = 0; item != cancel; all.push_back(item)) {
        DialogRunModal(nullptr, &item);
        if (item == name) ask();
      }
      return all;
    });
    EXPECT_EQ(hits, (Hits{loop, name, name, name, cancel}));
    EXPECT_EQ(itemText(dialog, name), "ab");
  }

  DialogDispose(std::exchange(dialog, nullptr));
  const Rectangle place{10, 10, 30, 90};
  const ControlHandle field =
      ControlCreate(behind, &place, nullptr, true, 0, 0, 1, controlDefinition::editText, 0);
  user.click(pointIn(behind, {20, 20}));
  user.finish();
  user.key(VK_RETURN);
  alert(200);
  user.type("c");
  user.finish();
  CountedString typed;
  DialogGetItemText(field, typed);
  EXPECT_EQ(typed.view(), "c");
  ControlDispose(field);
}

TEST_F(Running, AFieldIsOfUseAgainWhateverHappenedToItUnderAnAlert) {
  const auto alertThat = [&](std::function<void()> change) {
    // The change runs at every event that the filter sees, so it must bear being repeated. Hiding
    // and making inactive do.
    onEvent = [=](ToolboxEvent&, std::int16_t&) { return change(), false; };
    user.wait(200).key(VK_RETURN);
    user.during([] { AlertRunStopIcon(200, filter); });
  };
  DialogSelectEditText(dialog, name, 0, 0);
  alertThat([&] { HideWindowRecord(dialog); });
  ShowWindowRecord(dialog);
  EXPECT_EQ(focusedItem(), name);

  alertThat([&] { ControlSetHilite(itemControl(dialog, name), inactiveHilite); });
  ControlSetHilite(itemControl(dialog, name), 0);
  // The field was inactive when the alert went, so it didn't get the focus back; the click gives
  // it anew and is a hit.
  user.clickAt(dialogItem(name)).key(VK_ESCAPE);
  EXPECT_EQ(run(), (Hits{name, cancel})) << "the client is told of the click";
}

TEST_F(Running, ADocumentThatIsSentLeavesTheDialogModal) {
  static std::optional<TestWindow> document;
  const ApplicationFrameRecord frame{.openDocument = [](const FileSpec*) {
    document.emplace(Rectangle{450, 20, 500, 200});
  }};
  ASSERT_TRUE(CreateApplicationFrame(&frame));
  BringWindowToFront(dialog);
  DialogBeginMovableModal(dialog);
  const TemporaryFolder folder;
  folder.write("sent", "");
  SendDocumentsToWindow(behind.native(), ("program " + folder.path("sent")).c_str());
  // The callback opens its window while the dialog is modal; it must start behind the dialog and
  // disabled, and be enabled when the dialog closes.
  ASSERT_TRUE(document);
  EXPECT_EQ(GetFrontWindow(), dialog);
  EXPECT_FALSE(IsWindowEnabled(document->native()));
  DialogClose(dialog);
  EXPECT_TRUE(IsWindowEnabled(document->native()));
  document.reset();
  DestroyApplicationFrame();
}

TEST_F(Running, CancelKeysAreTakenOnce) {
  for (const auto& [event, cancels] : {std::pair{ToolboxEvent{keyDownEvent, 27}, true},
                                       {{keyUpEvent, 27}, false},
                                       {{keyDownEvent, '.'}, false},
                                       {{keyDownEvent, '.', 0, {}, eventModifier::control}, true}})
    EXPECT_EQ(EventIsCancel(&event), cancels);
  dispatchMessages();
  EventFlush(eventMask::all, 0);
  EXPECT_FALSE(EventCheckUserCancel(nullptr));
  platform::desktop::pressKey(VK_ESCAPE);
  ToolboxEvent event{};
  // The press is taken out of the queue: the second question finds nothing, nor does EventGetNext.
  EXPECT_TRUE(EventCheckUserCancel(&event));
  EXPECT_EQ(event.message, 27);
  EXPECT_FALSE(EventCheckUserCancel(nullptr));
  EXPECT_FALSE(EventGetNext(eventMask::keyDown, &event));
  platform::desktop::releaseKey(VK_ESCAPE);
  EXPECT_FALSE(EventCheckUserCancel(nullptr)) << "it has only been let go";
  platform::desktop::pressKey('A');
  platform::desktop::releaseKey('A');
  platform::desktop::pressKey(VK_ESCAPE);
  EXPECT_FALSE(EventCheckUserCancel(nullptr)) << "another key came first";
}

// ---- Alerts

TEST_F(Running, TheStageOfAnAlertChoosesItsDefaultItem) {
  Hits hits, stages;
  for (const std::int16_t id : {201, 200, 200, 200, 200, 200, 201, 200}) {
    // Escape mustn't answer these alerts; Return then hits the default item of the stage.
    user.key(VK_ESCAPE).key(VK_RETURN);
    hits.push_back(alert(id));
    stages.push_back(DialogGetAlertStage());
  }
  EXPECT_EQ(hits, (Hits{1, 1, 2, 1, 2, 2, 1, 1}));
  // Five alerts 200 in a row reach the stages 0 to 4, and the last two choose alike. Alert 201 in
  // between starts the count again.
  EXPECT_EQ(stages, (Hits{0, 0, 1, 2, 3, 4, 0, 0}));
  for (const std::int16_t missing : {202, 203, 999}) EXPECT_EQ(alert(missing), 0);
}

TEST_F(Running, WhereNobodyCanAnswerOnlyAFilterDoes) {
  platform::desktop::setInputScript({});  // the user has gone
  unsetenv("LUMENFOLD_DESKTOP");
  EXPECT_EQ(AlertRunStopIcon(200, nullptr), 0);
  const ModalFilter filter = [](ToolboxDialog*, ToolboxEvent*, std::int16_t* item) {
    *item = 2;
    return true;
  };
  EXPECT_EQ(AlertRunStopIcon(200, filter), 2);
  // The variable belongs to the whole process, so later tests need it back.
  setenv("LUMENFOLD_DESKTOP", "memory", 1);
}

TEST_F(Running, AlertsShowTheirIconAndTexts) {
  DialogSetParamTexts(CountedString("a"), CountedString("b"), CountedString("c"),
                      CountedString("d"));
  std::set<std::vector<std::uint32_t>> icons;
  for (AlertSignature* operation : {+AlertRunNoIcon.enter, +AlertRunStopIcon.enter,
                                    +AlertRunInfoIcon.enter, +AlertRunExclamationIcon.enter}) {
    user.wait(100).then([&] {
      EXPECT_EQ(itemText(frontDialog(), 3), "abcd");
      EXPECT_EQ(DialogCountItems(frontDialog()), 3);
      const auto picture = platform::desktop::picture();
      const platform::POINT corner = pointIn(frontDialog(), {20, 10});
      std::vector<std::uint32_t> pixels;
      // 32 by 32 pixels are read row by row: at = 33 is column 1 of row 1.
      for (int at = 0; at < 32 * 32; ++at)
        pixels.push_back(picture.at(corner.x + at % 32, corner.y + at / 32));
      icons.insert(pixels);
    });
    user.clickAt(dialogItem(2));
    EXPECT_EQ(alert(201, operation), 2);
  }
  // Each operation, also the one without an icon, must give a picture of its own; equal ones would
  // fall together in the set.
  EXPECT_EQ(icons.size(), 4u);
}

TEST(Dialogs, AThousandLeaveNothingBehind) {
  const CompiledResources file(R"(dialog 1 "" { bounds 0 0 30 40 window 2 hidden }
                                  alert 1 { bounds 0 0 30 40 }
                                  items 1 { button 0 0 24 30 "" })");
  const platform::StoppedClock noWaiting;
  // The assignment also gives true, so the alert ends at its first event.
  onEvent = [](ToolboxEvent&, std::int16_t& item) { return (item = 1); };
  const auto twentyAndAnAlert = [] {
    for (int count = 0; count < 20; ++count)
      DialogDispose(DialogCreateFromResource(1, nullptr, inFront));
    return AlertRunStopIcon(1, filter);
  };
  twentyAndAnAlert();
  const auto before = belongings();
  // 50 rounds of 20 make the thousand. One round goes before the count is taken, so that what is
  // made once and kept doesn't matter.
  for (int round = 0; round < 50; ++round) ASSERT_EQ(twentyAndAnAlert(), 1);
  EXPECT_EQ(belongings(), before);
}

}  // namespace
}  // namespace lumenfold
