/*
 * Checks how native messages, posted events and a scripted user's keys and clicks become toolbox
 * events, and in which order a client gets them. Messages are translated directly, posted to a
 * window and pumped, or made by DesktopUser, whose events() hands back what arrived and whose
 * handleEvents() passes it to a callback. The fixture drains what opening its window caused before
 * a test body runs. Much turns on when messages are pumped, since a call that looks for events can
 * itself change the windows they name.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include "support/test_windows.h"

using namespace lumenfold;
using namespace platform;

namespace {

class Events : public testing::Test {
 protected:
  Events() { user.events(); }

  DesktopUser user;
  TestWindow window{{50, 100, 200, 300}};
  ToolboxEvent event{};
};

}  // namespace

TEST_F(Events, AreMadeOfMessages) {
  const Word record = toWord<ToolboxWindow*>(window);
  // Two different points tell where a position came from: most cases expect the one stored in the
  // message, while WM_CHAR expects that of the pointer.
  const PointVH given{7, 9}, mouse{33, 44};
  desktop::moveMouse(mouse.h, mouse.v);
  // Client point 0, 0 comes out as v 73, h 104, so a double click at x -2, y 5 must give v 78, h
  // 102; the halves of lParam are signed. For keys lParam holds the repeat count: with 'A', 3
  // gives autoKeyEvent and 0 gives nullEvent.
  const struct {
    std::uint32_t message;
    WPARAM wParam;
    LPARAM lParam;
    ToolboxEvent expected;
    int result = 0;
  } cases[] = {
      {WM_KEYDOWN, VK_SHIFT, 1, {nullEvent, 0, 0, given}},
      {WM_KEYUP, VK_SHIFT, 1, {keyUpEvent, 16, 0, given}},
      {WM_KEYDOWN, 'A', 3, {autoKeyEvent, 'A', 0, given}},
      {WM_KEYDOWN, 'A', 0, {nullEvent, 0, 0, given}},
      {WM_KEYDOWN, VK_BACK, 1, {keyDownEvent, 0x3308, 0, given}},
      {WM_KEYDOWN, VK_UP, 1, {keyDownEvent, 30, 0, given}},
      {WM_LBUTTONDBLCLK, 0, MAKELONG(-2, 5), {mouseDownEvent, 0, 0, {78, 102}}},
      {WM_LBUTTONUP, 0, 0, {mouseUpEvent, 0, 0, {73, 104}, 0x80}},
      {WM_COMMAND, 4321, 0, {mouseDownEvent, 0, 0, {78, 200}}},
      {WM_COMMAND, 1, 1, {nullEvent, 0, 0, given}},
      {WM_SYSCOMMAND, SC_CLOSE, 0, {mouseDownEvent, 0, 0, {52, 102}}, 1},
      {WM_KILLFOCUS, 0, 0, {activateEvent, record, 0, given}},
      {WM_INITMENU, 0, 0, {activateEvent, record, 0, given, 1}},
      {WM_ACTIVATEAPP, 1, 0, {applicationEvent, 0x01000001, 0, given}},
      {WM_ERASEBKGND, 0, 0, {updateEvent, record, 0, given}},
      {WM_SIZE, 0, 0, {nullEvent, 0, 0, given}},
      {WM_CHAR, 'a', 1, {nullEvent, record, 0, mouse}},
  };
  // Leaves out the time, which depends on the clock. The same event is used for all cases, so a
  // field that a call failed to set would show the value of the case before.
  const auto fields = [](const ToolboxEvent& e) {
    return std::tuple(e.what, e.message, e.where.v, e.where.h, e.modifiers);
  };
  for (const auto& each : cases) {
    MSG message{window.native(), each.message,  each.wParam,
                each.lParam,     timeGetTime(), {given.h, given.v}};
    EXPECT_EQ(TranslateNativeMessage(&message, &event), each.result);
    EXPECT_EQ(fields(event), fields(each.expected)) << each.message;
  }
  // Without a window even a key message with a repeat count of 1 becomes a null event.
  MSG foreign{nullptr, WM_KEYDOWN, 'A', 1, timeGetTime(), {given.h, given.v}};
  TranslateNativeMessage(&foreign, &event);
  EXPECT_EQ(fields(event), fields({nullEvent, 0, 0, given}));
}

// Two steps of 28 days are 4,838,400,000 ms, more than 32 bits hold, so the millisecond count has
// wrapped by the third pass. A single step is already too large for a signed int, hence 28u.
TEST_F(Events, KeepTheirTimeAfterWeeks) {
  for (int weeks = 0; weeks < 12; weeks += 4) {
    PostMessageA(window.native(), WM_KEYDOWN, 'A', 1);
    const std::uint32_t ticks = GetTickCount60();
    // Five seconds pass between posting and pumping, so a time taken on arrival would differ from
    // ticks.
    putClockForward(5000);
    dispatchMessages();
    ASSERT_TRUE(EventGetNext(eventMask::keyDown, &event));
    EXPECT_EQ(event.when, ticks);
    putClockForward(28u * 24 * 3600 * 1000);
  }
}

TEST_F(Events, CarryTheKeysThatWereHeld) {
  KeyMap held{};
  // Control and Alt stay down from here on. The press of C then carries 0x800 without the 0x100
  // that Control gave B, while the event posted at the end has both bits in 0x1900.
  user.key('A', {VK_SHIFT}).key('B', {VK_CONTROL}).hold(VK_CONTROL).hold(VK_MENU).key('C');
  user.then([&] { GetModifierKeyMap(&held); });
  const auto keys = user.events(eventMask::keyDown);
  ASSERT_EQ(keys.size(), 3u);
  EXPECT_EQ(keys[0].modifiers, 0x200);
  EXPECT_EQ(keys[1].modifiers, 0x100);
  EXPECT_EQ(keys[2].modifiers, 0x800);
  EXPECT_EQ(std::pair(held.bytes[6], held.bytes[7]), (std::pair<std::uint8_t, std::uint8_t>(0, 4)));
  QueuedEvent* posted = nullptr;
  EventPost(keyUpEvent, 1, &posted);
  EXPECT_EQ(posted->event.modifiers, 0x1900);
}

TEST_F(Events, WaitInOrderAndLoseTheOldest) {
  EXPECT_EQ(EventPostPlain(updateEvent, 0), 1);
  EXPECT_EQ(EventPostPlain(nullEvent, 0), 1);
  // Numbers 0 to 16 are posted and 1 to 16 come back below: sixteen fit, and the oldest gives way.
  for (Word number = 0; number < 17; ++number) EventPostPlain(mouseDownEvent, number);
  EventPostPlain(activateEvent, 1234);  // no window
  // Posted last, yet it comes out first and pushes no mouse down from the queue. The one before
  // it, whose message is no window, doesn't come out at all.
  EventPostPlain(activateEvent, toWord<ToolboxWindow*>(window));
  SetCurrentPort(window);
  WindowInvalidateRect(&window->portRect);

  ASSERT_TRUE(EventGetNext(eventMask::all, &event));
  EXPECT_EQ(std::tuple(event.what, event.window(), event.modifiers),
            std::tuple(activateEvent, &*window.operator->(), 1));
  for (Word number = 1; number < 17; ++number) {
    ASSERT_TRUE(EventGetNext(eventMask::all, &event));
    EXPECT_EQ(event.message, number);
  }
  // Nothing validates the window between the two calls, so its update event is reported again
  // instead of being used up.
  for (int again = 0; again < 2; ++again) {
    ASSERT_TRUE(EventGetNext(eventMask::all, &event));
    EXPECT_EQ(event.what, updateEvent);
  }
  const std::uint32_t start = GetTickCount60();
  // The update still pending doesn't match the mask, so the wait lasts its full 30 ticks and
  // leaves a time of 0.
  EXPECT_FALSE(EventWaitNext(eventMask::keyDown, &event, 30, nullptr));
  EXPECT_NEAR(GetTickCount60() - start, 30, 1);
  EXPECT_EQ(event.when, 0u);
}

TEST_F(Events, NameNoWindowThatTheirOwnPumpingCloses) {
  // Static because the window procedure below is a lambda without captures.
  static TestWindow* doomed;
  const TestWindow behind({40, 40, 100, 100});
  TestWindow front({40, 140, 100, 200});
  doomed = &front;
  dispatchMessages();
  SetClientWindowProcedure(behind, [](HWND native, std::uint32_t message, WPARAM w, LPARAM l) {
    if (message == WM_USER) doomed->close();
    return DefWindowProcA(native, message, w, l);
  });
  PostMessageA(behind.native(), WM_USER, 0, 0);
  ToolboxEvent event;
  // This call pumps WM_USER, which closes the front window while the call is looking for an
  // update. It must answer with a null event rather than name the closed window; the next call
  // finds the one behind.
  EXPECT_FALSE(EventGetNext(eventMask::update, &event));
  EXPECT_EQ(event.what, nullEvent);
  EXPECT_TRUE(EventGetNext(eventMask::update, &event));
  EXPECT_EQ(event.window(), behind);
}

TEST_F(Events, AreSeenAndFlushedBeforeTheyArePumped) {
  desktop::typeText("\t");
  EventPostPlain(keyDownEvent, 'X');
  EventPostPlain(applicationEvent, 0);
  EXPECT_FALSE(EventAvailable(eventMask::mouseDown, &event));
  // The second mask stops the flush at the first match, here the tab itself, so nothing goes. The
  // later flush stops at the key up: both key downs are gone, but the application event outlasts
  // it.
  EventFlush(eventMask::keyDown, eventMask::keyDown);
  ASSERT_TRUE(EventAvailable(eventMask::keyDown, &event));
  EXPECT_EQ(event.message, 0x3009);
  EventFlush(eventMask::all, eventMask::keyUp);
  user.wait(100);
  const auto left = user.events();
  ASSERT_EQ(left.size(), 2u);
  EXPECT_EQ(left[0].what, applicationEvent);
  EXPECT_EQ(left[1].what, keyUpEvent);
}

TEST_F(Events, TheMouseIsFollowedWithoutPumping) {
  SetCurrentPort(window);
  user.drag(pointIn(window, {10, 10}), pointIn(window, {50, 70}));
  std::vector<PointVH> way;
  user.handleEvents([&](const ToolboxEvent& taken) {
    // Polls until the button is up. Repeated positions are dropped, which leaves the start, the
    // middle (10 + 50) / 2, (10 + 70) / 2 = 30, 40 and the end.
    for (PointVH point; taken.what == mouseDownEvent && IsMouseButtonDown();) {
      EXPECT_FALSE(IsMouseStillDown());
      GetMousePosition(&point);
      if (way.empty() || way.back() != point) way.push_back(point);
    }
  });
  EXPECT_EQ(way, (std::vector<PointVH>{{10, 10}, {30, 40}, {50, 70}}));
}

TEST_F(Events, TellWhenTheUserLeavesAndComesBack) {
  // The click outside the window suspends the program, so the A that follows must yield no key
  // event.
  user.click({900, 700}).key('A').click(window.caption());
  const auto seen = user.events(eventMask::application | eventMask::keyDown);
  ASSERT_EQ(seen.size(), 2u);
  EXPECT_EQ(seen[0].message, applicationSuspended);
  EXPECT_EQ(seen[1].message, applicationResumed);
}

TEST_F(Events, TellWhenTheUserTurnsToAnotherProgramAndBack) {
  const HWND active = GetActiveWindow();
  for (const bool focused : {false, true}) {
    desktop::setFocused(focused);
    const auto seen = user.events(eventMask::application);
    ASSERT_EQ(seen.size(), 1u);
    EXPECT_EQ(seen[0].message, focused ? applicationResumed : applicationSuspended);
    EXPECT_EQ(GetActiveWindow(), focused ? active : nullptr);
  }
  // A short return may go unnoticed.
  const std::vector<bool> turns[] = {{false}, {true, false}, {true}};
  // Each list of changes happens between two looks, so the program may miss the inner ones. What
  // counts is that the old window is active at the end.
  for (const std::vector<bool>& unseen : turns) {
    for (const bool focused : unseen) desktop::setFocused(focused);
    user.events(eventMask::application);
  }
  EXPECT_EQ(GetActiveWindow(), active);
}

// The cases build on one another and aren't undone: front is first hidden, then destroyed, and
// then another window opens. Until that one exists, the fixture's window is the one to get the
// keys.
TEST_F(Events, GiveTheFrontWindowTheKeysOnTheReturnWhateverHappenedMeanwhile) {
  std::optional<TestWindow> front(Rectangle{60, 200, 210, 400}), opened;
  const struct {
    const char* name;
    std::function<void()> change;
  } cases[] = {{"hidden", [&] { HideWindowRecord(*front); }},
               {"closed", [&] { front.reset(); }},
               {"opened", [&] {
                  opened.emplace(Rectangle{70, 200, 210, 400});
                }}};
  for (const auto& each : cases) {
    SCOPED_TRACE(each.name);
    user.events();
    desktop::setFocused(false);
    user.events();
    each.change();
    // A change of windows while the program is away must not pass for a return.
    EXPECT_TRUE(user.events(eventMask::application).empty());
    desktop::setFocused(true);
    user.type("a");
    const auto seen = user.events(eventMask::application | eventMask::keyDown);
    ASSERT_EQ(seen.size(), 2u);
    EXPECT_EQ(seen[0].message, applicationResumed);
    EXPECT_EQ(GetActiveWindow(), opened ? opened->native() : window.native());
  }
}
