// Files are chosen in the system's dialog, with and without a client's items.

#include <lumenfold/file_dialogs.h>
#include <lumenfold/movie_exchange.h>

#include "drawing/geometry/rectangles.h"
#include "support/belongings.h"
#include "support/compiled_resources.h"
#include "support/dialog_user.h"
#include "support/file_dialog_user.h"
#include "support/stand_ins.h"
#include "support/test_windows.h"
#include "toolbox/file_dialogs/native_layout.h"
#include "toolbox/file_dialogs/type_filters.h"

namespace lumenfold {
namespace {

using platform::fileDialogCancel, platform::fileDialogList, platform::fileDialogName,
    platform::fileDialogOk, platform::VK_ESCAPE, platform::VK_RETURN;

/// Ten standard items in the middle, and one of the client's on each side, among them and far away.
std::string customDialog(int id, int standardItems = 10) {
  std::string source = "dialog " + std::to_string(id) + " \"\" { bounds 50 50 200 300 }\nitems " +
                       std::to_string(id) + " {\n";
  for (int item = 0; item < standardItems; ++item) source += "button 30 90 90 160 \"Open\"\n";
  return source + R"(checkbox 40 45 60 88 "Left"  button 40 165 64 245 "Right"
                     edit 4 90 24 160 ""  button 40 100 64 150 "Among"  user 130 10 150 60
                     text 1000 10 1020 60 "Away" })";
}
// The numbers follow the order in which customDialog writes the items after ten standard ones, so
// they fit dialogs 128 and -19133, but not 129, where "Left" is item 3. The far "Away" text is 16
// and has no name here.
enum Item { left = 11, right, above, among, below };

using Calls = std::vector<int>;
/// Notes each item that differs from the one before, and the first idle call.
struct Listener {
  static std::int16_t hook(std::int16_t item, ToolboxDialog* dialog, void* data) {
    // For this item data points to the four bytes of an extension, not to the Listener, so it must
    // be dealt with before the cast. memcpy returns its destination, hence the result is 1.
    if (item == fileDialogItem::defaultExtension) return std::memcpy(data, "txt ", 4) != nullptr;
    auto& self = *static_cast<Listener*>(data);
    self.dialog = dialog;
    // Idle goes in only if the list doesn't hold it yet, since the number of idle calls depends on
    // time. Any other item goes in at every call, so a test can compare the whole list.
    if (item != fileDialogItem::idle || std::ranges::count(self.calls, item) == 0)
      self.calls.push_back(item);
    return 0;  // which changes nothing
  }
  static bool fileFilter(FileParamBlock* block, void* data) {
    static_cast<Listener*>(data)->types.push_back(block->catalog.information.type);
    return true;  // nor does this
  }
  Calls calls;
  std::vector<FourCharacterCode> types;
  ToolboxDialog* dialog = nullptr;
};

class FileDialogs : public testing::Test {
 protected:
  FileDialogs() {
    for (const char* name : {"a.txt", "reels/notes.txt", "reels/one.mov", "reels/two.MOV"})
      folder.write(name, "data");
    std::filesystem::current_path(folder.host(""));
  }
  // This body runs before the members are destroyed, so the working directory has left the
  // temporary folder by the time the folder's destructor runs.
  ~FileDialogs() override { std::filesystem::current_path(home); }

  // The dialog runs inside user.during and plays the steps queued before the call, so tests write
  // their script first. A count of 1 passes only MooV, 3 the whole list.
  void open(std::int16_t dialogId, std::int16_t typeCount = 1) {
    constexpr FourCharacterCode types[] = {"MooV"_4cc, "TEXT"_4cc, "PICT"_4cc};
    user.during([&] {
      OpenFileDialogCustomFull(Listener::fileFilter, typeCount, types, &reply, dialogId, {},
                               Listener::hook, nullptr, nullptr, nullptr, &listener);
    });
  }
  static Word ask(platform::FileDialogControl control, std::uint32_t message) {
    return platform::SendMessageA(fileDialogChild(control), message, 0, 0);
  }

  const std::filesystem::path home = std::filesystem::current_path();
  TemporaryFolder folder;
  CompiledResources file{customDialog(128) + customDialog(-19133) + customDialog(129, 2)};
  DesktopUser user;
  TestWindow owner{{20, 20, 120, 180}};
  Listener listener;
  FileDialogReply reply;
};

TEST_F(FileDialogs, AFileIsPickedInASubFolder) {
  const platform::RECT ownerFrame = owner.frame();
  // Row 0 is the folder "reels". The reply is looked at while the dialog is still open: a mere
  // selection must already set isFolder.
  user.clickAt(fileDialogRow(0)).then([&] { EXPECT_TRUE(reply.isFolder); }).key(VK_RETURN);
  user.then([] { EXPECT_EQ(ask(fileDialogList, platform::LB_GETCOUNT), 2); });
  user.clickAt(fileDialogRow(1)).clickAt(fileDialogPoint(fileDialogOk));
  open(0);
  EXPECT_EQ(std::tuple(reply.good, reply.file.path(), reply.type, reply.isFolder),
            std::tuple(1, folder.path("reels/two.MOV"), "MooV"_4cc, 0));
  EXPECT_EQ(listener.calls.front(), -1);
  EXPECT_EQ(Calls(listener.calls.end() - 3, listener.calls.end()), (Calls{10, 7, 1}));
  EXPECT_EQ(listener.dialog, nullptr);
  EXPECT_EQ(listener.types.back(), "MooV"_4cc);
  EXPECT_EQ(owner.frame(), ownerFrame);

  // The same reply is used again, so cancelling must clear the path that the first round left in
  // it.
  user.clickAt(fileDialogPoint(fileDialogCancel));
  open(0);
  EXPECT_EQ(std::tuple(reply.good, reply.file.path()), std::tuple(0, ""));
}

TEST_F(FileDialogs, TypesBecomeEntries) {
  const auto filterOf = [](std::vector<FourCharacterCode> types) {
    std::string filter = fileTypeFilter(types);
    std::ranges::replace(filter, '\0', '|');
    return filter;
  };
  EXPECT_EQ(filterOf({"ab d"_4cc, "Midi"_4cc}),
            "<unknown>(*.ab)|*.ab|<unknown>(*.kar,*.mid)|*.kar;*.mid|All Files (*.*)|*.*|");
  EXPECT_TRUE(filterOf({"MooV"_4cc}).starts_with("Movie Files|*.mov;*.lf"));
  {
    struct Nothing {};
    const StandIn<Nothing> importer(movieImporterType, "xyz "_4cc, importerByExtension);
    EXPECT_EQ(filterOf({"MooV"_4cc}), "Movie Files|*.mov;*.lf;*.xyz|All Files (*.*)|*.*|");
  }
  // Each of the hundred entries has a name and a pattern, each ended by a bar: 200, and "All
  // Files" adds 2. Equal types aren't merged and nothing is cut off.
  EXPECT_EQ(std::ranges::count(filterOf(std::vector(100, "Midi"_4cc)), '|'), 202);

  // Without a resource, three types give three entries and "All Files", and -1 gives "All Files"
  // alone. With dialog -19133 the number is 2 for both counts.
  for (const auto& [id, count, entries] :
       {std::tuple{0, 3, 4}, {0, -1, 1}, {-19133, 3, 2}, {-19133, -1, 2}}) {
    Word shown = 0;
    user.then([&] { shown = ask(platform::fileDialogTypes, platform::CB_GETCOUNT); })
        .key(VK_ESCAPE);
    open(static_cast<std::int16_t>(id), static_cast<std::int16_t>(count));
    EXPECT_EQ(shown, entries) << id << ' ' << count;
  }
}

TEST_F(FileDialogs, KeepOthersOutBehindAnAlertOfTheClientsToo) {
  const CompiledResources alert(R"(alert 200 { bounds 100 300 190 600 }
                                   items 200 { button 56 220 80 290 "OK" })");
  TestWindow other({140, 20, 240, 180});
  static bool asked;
  asked = false;
  // The first Return answers the alert that the hook raises. Its end mustn't enable the windows
  // again, because the file dialog is still up.
  user.wait(300).key(VK_RETURN).wait(100).then([&] {
    for (const TestWindow* each : {&owner, &other})
      EXPECT_FALSE(platform::IsWindowEnabled(each->native()));
  });
  user.click({1000, 700}).click(pointIn(other, {30, 30})).key(VK_ESCAPE);
  const FileDialogHook hook = [](std::int16_t item, ToolboxDialog*, void*) -> std::int16_t {
    // The flag is set before the alert starts, so idle calls that come while it is up don't raise
    // another.
    if (item == fileDialogItem::idle && !std::exchange(asked, true)) AlertRunStopIcon(200, nullptr);
    return item;
  };
  user.during([&] {
    OpenFileDialogCustomFull(nullptr, -1, nullptr, &reply, 128, {}, hook, nullptr, nullptr, nullptr,
                             nullptr);
  });
  EXPECT_TRUE(asked);
  for (const TestWindow* each : {&owner, &other})
    EXPECT_TRUE(platform::IsWindowEnabled(each->native()));
}

TEST_F(FileDialogs, LoseNoKeysToWhatHappensMeanwhile) {
  using namespace platform;
  const CompiledResources alert(R"(alert 200 { bounds 100 300 190 600 }
                                   items 200 { button 56 220 80 290 "OK" })");
  static std::optional<TestWindow> front;
  // Timers repeat, and an alert handles messages while it waits, so each procedure first stops its
  // own timer. Otherwise a second alert could come on top of the first.
  constexpr TIMERPROC events[] = {[](HWND window, std::uint32_t, std::uintptr_t id, std::uint32_t) {
                                    KillTimer(window, id);
                                    AlertRunStopIcon(200, nullptr);
                                  },
                                  [](HWND window, std::uint32_t, std::uintptr_t id, std::uint32_t) {
                                    KillTimer(window, id);
                                    front.reset();  // and the dialog goes with it
                                  }};
  for (const TIMERPROC event : events) {
    front.emplace(Rectangle{140, 20, 240, 180});
    // The timer hangs on owner, which outlives the front window in the second round. It fires
    // after about 100 ms, well before the first key at 300.
    SetTimer(owner.native(), 1, 100, event);
    user.wait(300).key(VK_RETURN).wait(100).key(VK_ESCAPE);
    user.during([&] { OpenFileDialog(nullptr, 0, nullptr, &reply); });
    EXPECT_EQ(GetActiveWindow(), (front ? *front : owner).native());
    user.finish();
  }
  front.reset();
}

TEST_F(FileDialogs, SavingAsksBeforeItOverwrites) {
  // The first Return accepts a.txt and raises the question, and Escape leads back to the dialog.
  // The next two Returns accept the name again and say yes.
  user.key(VK_RETURN).key(VK_ESCAPE);  // "No"
  user.then([&] { EXPECT_FALSE(reply.good); }).key(VK_RETURN).key(VK_RETURN);
  reply.file.setPath("a.txt");
  user.during([&] { SaveFileDialog(CountedString("Save"), reply.file.name, &reply); });
  EXPECT_EQ(std::tuple(reply.good, reply.file.path(), reply.type),
            std::tuple(1, folder.path("a.txt"), "TEXT"_4cc));

  LegacyFileDialogReply legacy;  // doesn't ask; its hook names an extension
  const FileDialogHook hook = [](std::int16_t item, ToolboxDialog*, void* data) {
    // This form takes no data from the client, so data is null except where the call brings a
    // buffer of its own, as for the extension.
    return data ? Listener::hook(item, nullptr, data) : item;
  };
  user.type("a").key(VK_RETURN);
  user.during([&] { SaveFileDialogLegacy({}, nullptr, CountedString("Untitled"), hook, &legacy); });
  EXPECT_EQ(std::tuple(legacy.good, textOf(legacy.name)), std::tuple(1, folder.path("a.txt")));
}

TEST_F(FileDialogs, TheLegacyFormsAnswerToo) {
  constexpr FourCharacterCode text = "TEXT"_4cc;
  LegacyFileDialogReply legacy;
  user.clickAt(fileDialogRow(1)).key(VK_RETURN);
  user.during([&] { OpenFileDialogLegacy({}, nullptr, nullptr, 1, &text, nullptr, &legacy); });
  EXPECT_EQ(std::tuple(legacy.good, textOf(legacy.name), legacy.type),
            std::tuple(1, folder.path("a.txt"), text));

  user.then([] { EXPECT_EQ(DialogCountItems(frontDialog()), 16); });
  user.key(VK_RETURN).key(VK_ESCAPE).key(VK_ESCAPE);  // "No", and "Cancel"
  user.during(
      [&] { SaveFileDialogCustom({}, nullptr, legacy.name, nullptr, &legacy, 128, nullptr); });
  EXPECT_FALSE(legacy.good);
}

TEST_F(FileDialogs, AClientsItemsLieAroundTheSystemsControlsAndReachTheHook) {
  user.wait(200).then([&] {
    EXPECT_EQ(GetWindowReference(listener.dialog), "stdf"_4cc);
    EXPECT_EQ(GetNativeWindowHandle(listener.dialog), platform::GetActiveWindow());
    EXPECT_FALSE(platform::IsWindowEnabled(owner.native()));
    // Bottom and right lie just outside an item, hence the 1 taken off. The window found at both
    // corners must be the item's own control, so nothing of the system's covers it there.
    for (const int item : {left, right, above, among, below}) {
      const Rectangle bounds = itemBounds(listener.dialog, item);
      for (const PointVH corner :
           {PointVH{bounds.top, bounds.left}, PointVH{static_cast<std::int16_t>(bounds.bottom - 1),
                                                      static_cast<std::int16_t>(bounds.right - 1)}})
        EXPECT_EQ(
            ControlFindByNativeWindow(platform::WindowFromPoint(pointIn(listener.dialog, corner))),
            itemControl(listener.dialog, item))
            << item;
    }
  });
  // The edit item is clicked last, so the "x" goes into it. The expected list has it once for
  // click and character together.
  for (const int item : {left, right, among, below, above}) user.clickAt(dialogItem(item));
  user.type("x").clickAt(fileDialogRow(1)).key(VK_RETURN);
  open(128, allFileTypes);
  EXPECT_EQ(listener.calls, (Calls{-1, 100, left, right, among, below, above, 10, 7, 1, -2}));
  EXPECT_EQ(reply.file.path(), folder.path("a.txt"));
  EXPECT_TRUE(platform::IsWindowEnabled(owner.native()));
  EXPECT_EQ(GetFrontWindow(), owner);
}

TEST_F(FileDialogs, AnItemRightBelowTheStandardOnesKeepsItsPlaceToItself) {
  std::string source = customDialog(130);
  // The new button becomes item 16 and "Away" moves to 17, so the loop below covers all the
  // client's items but that one. The button's top, 92, is two below the bottom of the standard
  // items at 90.
  source.insert(source.rfind("text"), "button 92 90 116 150 \"Below\" ");
  const CompiledResources resources(source.c_str());
  user.wait(200)
      .then([&] {
        for (int one = 11; one <= 16; ++one)
          for (int other = 11; other < one; ++other)
            EXPECT_FALSE(meet(itemBounds(listener.dialog, one), itemBounds(listener.dialog, other)))
                << one << ' ' << other;
      })
      .key(VK_ESCAPE);
  open(130, allFileTypes);
}

TEST_F(FileDialogs, TheEventFilterSeesTicksAndSwallowsCharactersOfItems) {
  static int ticks = 0;
  const FileDialogFilter digitsOnly = [](ToolboxDialog*, ToolboxEvent* event, std::int16_t*,
                                         void*) {
    ticks += event->what != keyDownEvent;
    return event->what == keyDownEvent && (event->message < '0' || event->message > '9');
  };
  // path("n") already counts one n. If it is 40 long, 216 are written, and 39 + 216 makes 255.
  const std::string name(255 - folder.path("n").size() + 1, 'n');  // the longest path that fits
  folder.write(name, "");
  user.clickAt(dialogItem(above)).type("4x2");
  user.then([] { EXPECT_EQ(itemText(frontDialog(), above), "42"); });
  // The rows are "reels", a.txt and the long name. Return isn't a digit, yet it must still accept
  // the file from the list.
  user.clickAt(fileDialogRow(2)).key(VK_RETURN);
  LegacyFileDialogReply legacy;
  user.during([&] {
    OpenFileDialogCustom({}, nullptr, nullptr, allFileTypes, nullptr, nullptr, &legacy, 128,
                         digitsOnly);
  });
  EXPECT_EQ(std::tuple(legacy.good, textOf(legacy.name), legacy.type),
            std::tuple(1, folder.path(name), "\?\?\?\?"_4cc));
  EXPECT_GT(ticks, 5);
}

TEST_F(FileDialogs, KeysCountAlsoWhenATickPumpsThem) {
  const FileDialogHook pumping = [](std::int16_t item, ToolboxDialog*, void*) {
    if (item != fileDialogItem::idle) return item;
    // The hook presses the key and fetches the message itself, so the dialog's own loop doesn't
    // get to see it; the dialog must be cancelled all the same.
    platform::desktop::pressKey(VK_ESCAPE);
    platform::desktop::releaseKey(VK_ESCAPE);
    dispatchMessages();
    return item;
  };
  user.during([&] {
    OpenFileDialogCustomFull(nullptr, 0, nullptr, &reply, 999, {}, pumping, nullptr, nullptr,
                             nullptr, nullptr);
  });
  EXPECT_FALSE(reply.good);
}

TEST_F(FileDialogs, ChildrenAreShiftedAndComeBack) {
  ToolboxDialog* const dialog = DialogCreateFromResource(129, nullptr, inFront);
  const platform::HWND child = nativeChildrenOf(GetNativeWindowHandle(dialog)).front();
  // The offset is subtracted: 30 and 90 become -10 and 50. It counts from the item's own place,
  // not from the last shift, so 0, 0 brings the child back.
  ShiftNativeChildWindows(dialog, 0, 40);
  EXPECT_EQ(nativeChildBounds(child), (Rectangle{-10, 90, 50, 160}));
  ShiftNativeChildWindows(dialog, 0, 0);
  EXPECT_EQ(nativeChildBounds(child), (Rectangle{30, 90, 90, 160}));
  EXPECT_TRUE(platform::IsWindowVisible(child));
  DialogDispose(dialog);
}

TEST_F(FileDialogs, NothingStaysBehind) {
  const auto all = [&] {
    for (const std::int16_t id : {0, 128, 129, 999}) {  // too few items; no resource
      user.wait(100).key(VK_ESCAPE);
      open(id);
    }
  };
  all();
  // The first round is left out of the comparison, since things made once and kept would look like
  // a leak.
  const auto before = belongings();
  all();
  EXPECT_EQ(belongings(), before);
}

}  // namespace
}  // namespace lumenfold
