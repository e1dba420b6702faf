// A program's main thread waits, and the others go on. Whatever kept them out would end no wait.

#include <gtest/gtest.h>
#include <lumenfold/resources.h>

#include <latch>

#include "support/busy_threads.h"

namespace lumenfold {
namespace {

TEST(AWaitingThread, LetsAFilmPlayAndOthersWorkUntilTheyEndTheWait) {
  const TestWindow window({40, 40, 200, 300});
  const BusyThreads others(window);
  // Taken before any wait, to show that other threads still see this file as the current one while
  // a wait goes on.
  const ResourceFileRef file = CurrentResourceFileRef();
  for (const WayToWait& each : waysToWait(window)) {
    SCOPED_TRACE(each.name);
    // Started first, because this thread is then held in the wait that the new one has to end. The
    // jthread is joined at the end of each round, so its reference to the way of waiting stays
    // valid.
    const std::jthread ending([&] {
      each.begins();
      others.letAllWork();
      EXPECT_EQ(CurrentResourceFileRef(), file);  // whatever the dialog works with
      each.end();
    });
    each.wait();
  }
}

TEST(AWaitingThread, LeavesATextAloneThatAnotherOneHasClosed) {
  for (const bool closesWindow : {false, true}) {
    TestWindow window({40, 40, 200, 300});
    SetCurrentPort(window);
    constexpr Rectangle place{10, 10, 90, 250};
    const TextEditHandle edit = TextEditNew(&place, &place);
    const Handle text = TextEditGetTextHandle(edit);
    const platform::POINT press = pointIn(window, {20, 20});
    platform::desktop::moveMouse(press.x, press.y);
    platform::desktop::pressMouse();
    ToolboxEvent event;
    // Takes the press out of the queue, so that TextEditClick begins with the button already down.
    while (!EventGetNext(eventMask::mouseDown, &event)) {
    }

    std::atomic<bool> followed = false;
    // The script reports that the click is being followed. Only then does the other thread close
    // anything, so it happens in the middle of TextEditClick and not before.
    platform::desktop::setInputScript([&followed] {
      followed = true;
      followed.notify_one();
    });
    std::thread other([&] {
      followed.wait(false);
      closesWindow ? window.close() : TextEditDispose(edit);
    });
    TextEditClick({20, 20}, false, edit);  // the button stays down
    other.join();
    // The script refers to a variable of this round and must be gone before the round ends.
    platform::desktop::setInputScript({});
    platform::desktop::releaseMouse();
    // In the other case the second thread has disposed of the text already.
    if (closesWindow) TextEditDispose(edit);
    DestroyHandle(text);
  }
}

/// What it works on, another one would dispose of.
TEST(AWaitingThread, KeepsOthersOutWhileAListDrawsItsRows) {
  const TestWindow window({40, 40, 200, 300});
  constexpr Rectangle view{10, 10, 90, 250}, twoRows{0, 0, 2, 1};
  // The notice procedure is a plain function pointer and can't capture, so what it needs is static
  // and is set anew at the start of the test.
  static ListHandle list;
  list = ListCreate(&view, &twoRows, {}, textCells, window, true, false, false, false);
  static int questions;  // at the click, and when the row is drawn that it selects
  questions = 0;
  static std::thread other;
  ListSetNotifyProc(
      [](ListHandle, FourCharacterCode notice, void*) {
        // Only notices before a click are counted, since the right side is not reached for others.
        // The first is let pass, and the second starts the thread.
        if (notice != listNotice::beforeClick || ++questions != 2) return;
        std::latch begins{1};
        other = std::thread([&begins] {
          begins.count_down();
          ListDispose(list);
        });
        // Waits until the thread runs, then gives it two ticks to try to dispose of the list while
        // its row is still being drawn.
        begins.wait();
        DelayTicks(2, nullptr);
      },
      list);
  const platform::POINT row = pointIn(window, {20, 20});
  platform::desktop::moveMouse(row.x, row.y);
  platform::desktop::pressMouse();
  platform::desktop::releaseMouse();
  for (ToolboxEvent event; questions < 2;) EventGetNext(eventMask::all, &event);
  other.join();
}

}  // namespace
}  // namespace lumenfold
