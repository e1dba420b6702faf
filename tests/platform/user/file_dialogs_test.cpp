/*
 * Drives the open and save dialogs with queued clicks and keys, which are played while the dialog
 * call runs, then checks the call's answer and the path it leaves. The fixture makes a folder with
 * files to find and a request whose buffer starts out with that folder. Buffer and request outlive
 * a call, so a later dialog begins where the one before it ended.
 */
#include "platform/user/file_dialogs.h"

#include <gtest/gtest.h>

#include "support/desktop_user.h"
#include "support/file_dialog_user.h"
#include "support/temporary_folder.h"

using namespace lumenfold::platform;
using lumenfold::fileDialogPoint;
using lumenfold::fileDialogRow;

namespace {

class FileDialogs : public testing::Test {
 protected:
  FileDialogs() {
    for (const char* name : {"a.txt", "b.MOV", "films/c.mov"}) folder.write(name, "x");
    // The copy adds no terminator, so one byte of the zeroed buffer is left for it.
    folder.path("").copy(path, sizeof path - 1);
  }

  TemporaryFolder folder;
  lumenfold::DesktopUser user;
  char path[100] = {};
  OPENFILENAMEA request{
      .lpstrFilter = "Movies\0*.avi;*.mov\0All\0*.*\0", .lpstrFile = path, .nMaxFile = sizeof path};
};

TEST_F(FileDialogs, AFileIsChosenByTypeAndFolder) {
  user.clickAt(fileDialogRow(0))
      .key(VK_RETURN)
      .clickAt(fileDialogRow(0))
      .clickAt(fileDialogPoint(fileDialogOk));
  EXPECT_TRUE(user.during([&] { return GetOpenFileNameA(&request); }));
  EXPECT_EQ(path, folder.path("films/c.mov"));

  // The last answer lies in films, so that's where this dialog opens. One level up, row 0 is films
  // and row 1 is b.MOV: the filter ignores case and hides a.txt.
  user.clickAt(fileDialogPoint(fileDialogUp)).clickAt(fileDialogRow(1)).key(VK_RETURN);
  EXPECT_TRUE(user.during([&] { return GetOpenFileNameA(&request); }));
  EXPECT_EQ(path, folder.path("b.MOV"));

  user.key(VK_TAB).key(VK_DOWN).clickAt(fileDialogRow(1)).key(VK_RETURN);
  EXPECT_TRUE(user.during([&] { return GetOpenFileNameA(&request); }));
  EXPECT_EQ(path, folder.path("a.txt"));

  // The first Return is refused, the second puts the message away, and Escape cancels the dialog.
  user.type("missing").key(VK_RETURN).key(VK_RETURN).key(VK_ESCAPE);
  EXPECT_FALSE(user.during([&] { return GetOpenFileNameA(&request); }));
}

TEST_F(FileDialogs, SavingAsksBeforeItOverwritesAndRefusesWhatDoesNotFit) {
  request.Flags = OFN_OVERWRITEPROMPT;
  request.lpstrDefExt = "txt ";
  user.type(std::string(90, 'n')).key(VK_RETURN).key(VK_RETURN).key(VK_HOME, {VK_SHIFT});
  // With the default extension, "a" means the existing a.txt, and Escape declines to overwrite it.
  // The longer spelling leads to the same file, and the last Return agrees.
  user.type("a")
      .key(VK_RETURN)
      .key(VK_ESCAPE)
      .key(VK_BACK)
      .type("films/../a")
      .key(VK_RETURN)
      .key(VK_RETURN);
  EXPECT_TRUE(user.during([&] { return GetSaveFileNameA(&request); }));
  EXPECT_EQ(path, folder.path("a.txt"));
}

/// Texts are in code page 1252, and the host's names in UTF-8.
TEST_F(FileDialogs, NamesAreShownAndTypedAsTextsAndStayTheHosts) {
  const std::string place = "Été/", umlauts = "Grüße.mov", cyrillic = "Кино.mov",
                    notUtf8 = "Z\374rich.mov";
  for (const std::string& name : {umlauts, cyrillic, notUtf8}) folder.write(place + name, "x");
  const auto rows = [] {
    std::vector<std::string> found;
    const HWND list = lumenfold::fileDialogChild(fileDialogList);
    for (int row = 0; row < SendMessageA(list, LB_GETCOUNT, 0, 0); ++row) {
      char text[100] = {};
      SendMessageA(list, LB_GETTEXT, row, reinterpret_cast<LPARAM>(text));
      found.emplace_back(text);
    }
    return found;
  };
  const auto choose = [&](bool (*dialog)(OPENFILENAMEA*), const std::string& offered) {
    // The former path may be longer, and copy wouldn't end the new one.
    std::ranges::fill(path, 0);
    folder.path(place + offered).copy(path, sizeof path - 1);
    return user.during([&] { return dialog(&request); }) ? std::string(path) : "";
  };

  // Four Cyrillic letters have no place in the code page, so each shows as a question mark.
  const std::vector<std::string> shown{"Gr\374\337e.mov", "Z\374rich.mov", "????.mov"};
  user.then([&] { EXPECT_EQ(rows(), shown); });
  for (const auto& [row, name] : {std::pair(0, umlauts), {1, notUtf8}, {2, cyrillic}}) {
    user.clickAt(fileDialogRow(row)).key(VK_RETURN);
    EXPECT_EQ(choose(GetOpenFileNameA, ""), folder.path(place + name));
  }

  request.Flags = OFN_OVERWRITEPROMPT;
  // Typed with a small g, it still means the existing file, whose own spelling is expected back.
  user.type("gr\374\337e.mov").key(VK_RETURN).then([] {
    EXPECT_EQ(lumenfold::fileDialogChild(fileDialogList), nullptr) << "a question comes first";
  });
  user.key(VK_RETURN);
  EXPECT_EQ(choose(GetSaveFileNameA, ""), folder.path(place + umlauts));
  user.key(VK_RETURN).key(VK_RETURN);
  EXPECT_EQ(choose(GetSaveFileNameA, cyrillic), folder.path(place + cyrillic)) << "as offered";

  // Letters that the field can't show keep their meaning until they are changed themselves.
  user.key(VK_HOME).key(VK_DELETE).type("\337").key(VK_RIGHT).key(VK_RIGHT).type("2").key(VK_BACK);
  user.type("3").key(VK_RETURN);
  EXPECT_EQ(choose(GetSaveFileNameA, cyrillic), folder.path(place + "ßин3о.mov"));
  // Once changed, a name that wasn't UTF-8 comes back in UTF-8.
  user.key(VK_HOME).type("1").key(VK_RETURN);
  EXPECT_EQ(choose(GetSaveFileNameA, notUtf8), folder.path(place + "1Zürich.mov"));
}

}  // namespace
