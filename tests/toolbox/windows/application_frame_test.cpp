// A client in the toolbox's style, from its frame to its last window. A process has one frame, and
// that hides only once: so this is one life, told in steps, and whoever begins otherwise is
// another.

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/clipboard.h>
#include <lumenfold/platform/menus.h>

#include "support/other_program.h"
#include "support/test_windows.h"

using namespace lumenfold;
using namespace platform;
using Choices = std::vector<MenuChoice>;
using Paths = std::vector<std::string>;

namespace {

// A plain function pointer carries no context, so the callback collects its paths here; whoever
// checks them later must first clear what earlier steps left.
Paths opened;
void openDocument(const FileSpec* spec) { opened.emplace_back(textOf(spec->name)); }

constexpr MenuChoice quit = menuChoice(1, 2);

// The fixture is built anew for each test, but the frame and `opened` belong to the process. A
// second TEST_F here would get 0 from CreateApplicationFrame and stop in start().
class Application : public testing::Test {
 protected:
  // Handles the waiting events and tracks a menu for each press in the bar, so the choices come
  // back in the order they were made.
  Choices choices() {
    Choices made;
    user.handleEvents([&](const ToolboxEvent& event) {
      ToolboxWindow* found = nullptr;
      if (event.what == mouseDownEvent && FindWindowAtPoint(event.where, &found) == inMenuBar)
        made.push_back(MenuSelectAtPoint(event.where));
    });
    return made;
  }

  // An ASSERT leaves only this function, so the caller wraps it in ASSERT_NO_FATAL_FAILURE.
  void start() {
    folder.write("My Films/First.mov", "");
    folder.write("Second.mov", "");
    // The first path has a space in it and differs in case from the file written, yet must be
    // opened under its name on disk. The "x" in the record must open nothing.
    desktop::setCommandLine("player  " + folder.path("My Films\\FIRST.MOV") + " " +
                            folder.path("Second.mov"));
    const ApplicationFrameRecord record{.commandLine = "x", .openDocument = openDocument};
    ASSERT_EQ(CreateApplicationFrame(&record), 1);
    EXPECT_EQ(CreateApplicationFrame(&record), 0);
    frame = GetActiveWindow();
    // The first entry fixes the tuple type for the other two. Items count from 1 and the dividing
    // line counts too: Cut is 2,1, Copy is 2,2 and starts disabled, Paste is 2,4.
    for (const auto& [id, title, items] : {std::tuple(1, "File", "Open/O;Quit/Q"),
                                           {2, "Edit", "Cut/X;Copy(;-;Paste/V"},
                                           {3, "Windows and More", "Tile"}}) {
      const MenuHandle menu = MenuCreate(id, CountedString(title));
      MenuAppendItems(menu, CountedString(items));
      MenuInsertIntoBar(menu, 0);
    }
    RedrawMenuBar();
    EXPECT_EQ(SetQuitMenuItem(0, 3), parameterError);
    SetQuitMenuItem(1, 2);
    // A request to close the frame must arrive as the menu choice named just above, not as an
    // event of its own.
    desktop::requestClose();
    EXPECT_EQ(choices(), Choices{quit});
    EXPECT_EQ(opened, (Paths{folder.path("My Films/First.mov"), folder.path("Second.mov")}));
    EXPECT_EQ(GetFrontWindow(), nullptr);
  }

  void chooseFromMenus(const TestWindow& window) {
    // Points give the vertical first: -10 lies above the contents, in the bar, and the positive
    // ones below lie in the opened menu.
    const POINT file = pointIn(window, {-10, 15}), edit = pointIn(window, {-10, 50});
    const POINT cut = pointIn(window, {12, 70}), copy = pointIn(window, {32, 70}),
                paste = pointIn(window, {60, 70});
    // The drag takes Paste. The click then opens File, the move passes on to Edit, and the second
    // click takes Cut.
    user.drag(edit, paste).click(file).moveTo(edit).click(cut);
    EXPECT_EQ(choices(), (Choices{menuChoice(2, 4), menuChoice(2, 1)}));
    // Both choices are made before choices() runs, and must be kept in order until it asks.
    user.drag(edit, paste).drag(edit, cut);
    user.finish();  // nobody asks meanwhile
    EXPECT_EQ(choices(), (Choices{menuChoice(2, 4), menuChoice(2, 1)}));
    // Alt+E and P take Paste. Alt alone and Down open File, Left goes round to the last menu, and
    // Return takes Tile, which is 3,1.
    user.key('E', {VK_MENU}).key('P').key(VK_MENU).key(VK_DOWN).key(VK_LEFT).key(VK_RETURN);
    EXPECT_EQ(choices(), (Choices{menuChoice(2, 4), menuChoice(3, 1)}));
    // None of these may choose: Copy is disabled, Escape leaves the menu, a second click on File
    // closes it, and no menu answers to Y.
    user.drag(edit, copy)
        .click(edit)
        .click(copy)
        .key(VK_ESCAPE)
        .click(file)
        .click(file)
        .key('Y', {VK_MENU});
    EXPECT_EQ(choices(), Choices{});
    MenuEnableItem(MenuFindById(2), 2);  // the bar is built anew as it opens
    user.drag(edit, copy);
    EXPECT_EQ(choices(), Choices{menuChoice(2, 2)});
  }

  /// A window's own procedure gets what is dropped on its contents.
  static void receiveInContents(const TestWindow& window, const std::string& hostPath) {
    const POINT place = pointIn(window, {5, 5});
    EXPECT_TRUE(desktop::dropFiles(place.x, place.y, {hostPath}));
    MSG message;
    while (PeekMessageA(&message, nullptr, WM_DROPFILES, WM_DROPFILES, PM_REMOVE)) {
      ToolboxEvent event;
      TranslateNativeMessage(&message, &event);
      // Translating the message must leave the drop whole, so its one file can still be counted;
      // DragFinish frees it and so comes last.
      const auto drop = reinterpret_cast<HDROP>(message.wParam);
      EXPECT_EQ(DragQueryFileA(drop, numberOfFiles, nullptr, 0), 1u);
      DragFinish(drop);
    }
  }

  void receiveDocuments(const TestWindow& window) {
    receiveInContents(window, folder.host("Second.mov"));
    opened.clear();
    const std::string second = folder.path("Second.mov");
    // The contents' drop goes to the window's own procedure, so only the caption's opens a
    // document, and the missing "None" is passed over.
    for (const POINT place : {pointIn(window, {5, 5}), window.caption()})
      EXPECT_TRUE(
          desktop::dropFiles(place.x, place.y, {folder.host("Second.mov"), folder.host("None")}));
    dispatchMessages();
    SendDocumentsToWindow(window.native(), ("player " + second).c_str());
    // The first word counts as the program, so a path alone names no document. With the caption's
    // drop and the line before, that makes two.
    SendDocumentsToWindow(window.native(), second.c_str());
    // size() leaves out the closing zero, so the receiver gets text without an end and must open
    // nothing.
    const COPYDATASTRUCT unended{0, static_cast<std::uint32_t>(second.size()), second.c_str()};
    SendMessageA(window.native(), WM_COPYDATA, 666, toWord(&unended));
    EXPECT_EQ(opened, (Paths{second, second}));
  }

  /// Meanwhile a timer draws elsewhere, and leaves that port current.
  void selectText(const TestWindow& window) {
    SetCurrentPort(window);
    constexpr lumenfold::Rectangle place{0, 0, 60, 200};
    constexpr std::string_view words = "Many words";
    const TextEditHandle edit = TextEditNew(&place, &place);
    TextEditSetText(words.data(), words.size(), edit);
    // Firing every 20 ms during the 500 ms wait, it changes the port many times while
    // TextEditClick tracks the mouse. The selection must still reach the end, at 10.
    SetTimer(window.native(), 1, 20, [](HWND, std::uint32_t, std::uintptr_t, std::uint32_t) {
      SetCurrentPort(GetDesktopPort(nullptr));
    });
    user.press(pointIn(window, {5, 0})).wait(500).moveTo(pointIn(window, {5, 190})).release();
    user.handleEvents([&](const ToolboxEvent& event) {
      if (event.what == mouseDownEvent) TextEditClick({5, 0}, false, edit);
    });
    KillTimer(window.native(), 1);
    EXPECT_EQ((*edit)->selectionEnd, words.size());
    DestroyHandle(TextEditGetTextHandle(edit));
    TextEditDispose(edit);
  }

  DesktopUser user;
  TemporaryFolder folder;
  HWND frame = nullptr;
};

}  // namespace

TEST_F(Application, LivesFromItsFrameToItsLastWindow) {
  ASSERT_NO_FATAL_FAILURE(start());
  // Taken before any window shows, because the first visible one must appear at the frame's corner
  // and not at its own 300, 300.
  RECT framePlace{};
  GetWindowRect(frame, &framePlace);
  constexpr std::int16_t withBar = windowFrame::withMenuBar + windowFrame::sizable;
  constexpr lumenfold::Rectangle place{300, 300, 500, 700};
  ToolboxWindow* const hidden = CreateNativeWindow(nullptr, &place, CountedString("Later"), false,
                                                   windowFrame::sizable, inFront, true, 0);
  // A window made invisible does not replace the frame, so the frame can still be hidden and shown
  // again by hand.
  ShowWindow(frame, SW_HIDE);
  ShowWindow(frame, SW_SHOW);
  EXPECT_TRUE(IsWindowVisible(frame)) << "nothing else shows yet";
  TestWindow first(place, withBar), second({300, 400, 500, 800}, withBar);
  DestroyNativeWindow(hidden);
  EXPECT_FALSE(IsWindowVisible(frame));
  EXPECT_EQ((POINT{first.frame().left, first.frame().top}),
            (POINT{framePlace.left, framePlace.top}));
  EXPECT_EQ(GetMenuItemCount(GetMenu(first.native())), 3);
  chooseFromMenus(first);
  receiveDocuments(second);
  selectText(second);

  SizeWindowRecord(second, 130, 10, true);  // the bar takes two rows
  EXPECT_EQ(second->portRect, (lumenfold::Rectangle{0, 0, 10, 130}));
  // The two rows add 38 to the 23 above the bar, 61 in all; the frame grows and the contents keep
  // their height of 10.
  EXPECT_EQ(second.client().top - second.frame().top, 4 + 19 + 2 * 19);

  // Static, because a lambda that captures nothing is needed to serve as a window procedure.
  static int messages;
  SetClientWindowProcedure(first, [](HWND window, std::uint32_t number, WPARAM w, LPARAM l) {
    ++messages;
    return DefWindowProcA(window, number, w, l);
  });
  // Set back after the procedure is installed, so that only messages from closing count.
  messages = 0;
  first.close();
  EXPECT_EQ(messages, 0) << "its program has disposed of what lay in it";
  EXPECT_EQ(choices(), Choices{});
  // The dialog takes its corner from the second window, so this must be read before that window
  // closes. The casts are needed because braces refuse to narrow to 16 bits.
  const RECT corner = second.frame();
  const TestWindow dialog({std::int16_t(corner.top), std::int16_t(corner.left), 600, 800},
                          windowFrame::movableDialog, asOwnerlessDialog);
  second.close();
  // Closing the first window asked for nothing while the second stood. Now only the dialog is
  // left, and it does not hold off quitting.
  EXPECT_EQ(choices(), Choices{quit});
  EXPECT_EQ(DestroyApplicationFrame(), 1);
  // The native window outlives the frame's record, so the test destroys it itself.
  EXPECT_EQ(WindowFromNativeWindow(frame), nullptr);
  EXPECT_TRUE(DestroyWindow(frame));
}

// The prefix keeps this out of an ordinary run, since it needs a process that has no frame yet;
// the last test starts it by name.
TEST(OtherProgram, DISABLED_ShowsItsFirstWindowAtItsLargest) {
  const ApplicationFrameRecord record{};
  ASSERT_EQ(CreateApplicationFrame(&record), 1);
  constexpr lumenfold::Rectangle place{300, 300, 500, 700};
  const auto make = [&] {
    return GetNativeWindowHandle(CreateNativeWindow(nullptr, &place, CountedString("Hidden"), false,
                                                    windowFrame::sizable, inFront, true, 0));
  };
  // The first window stays hidden, so the second one made is the first to be shown.
  make();
  const HWND window = make();
  ShowWindow(window, SW_SHOWMAXIMIZED);
  RECT area{}, desktop{};
  GetWindowRect(window, &area);
  GetClientRect(GetDesktopWindow(), &desktop);
  EXPECT_EQ(area, desktop);
}

TEST(AFirstWindow, ThatIsShownAtItsLargestFillsTheDesktop) {
  OtherProgram("ShowsItsFirstWindowAtItsLargest", TemporaryFolder()).finish();
}
