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

  user.clickAt(fileDialogPoint(fileDialogUp)).clickAt(fileDialogRow(1)).key(VK_RETURN);
  EXPECT_TRUE(user.during([&] { return GetOpenFileNameA(&request); }));
  EXPECT_EQ(path, folder.path("b.MOV"));

  user.key(VK_TAB).key(VK_DOWN).clickAt(fileDialogRow(1)).key(VK_RETURN);
  EXPECT_TRUE(user.during([&] { return GetOpenFileNameA(&request); }));
  EXPECT_EQ(path, folder.path("a.txt"));

  user.type("missing").key(VK_RETURN).key(VK_RETURN).key(VK_ESCAPE);
  EXPECT_FALSE(user.during([&] { return GetOpenFileNameA(&request); }));
}

TEST_F(FileDialogs, SavingAsksBeforeItOverwritesAndRefusesWhatDoesNotFit) {
  request.Flags = OFN_OVERWRITEPROMPT;
  request.lpstrDefExt = "txt ";
  user.type(std::string(90, 'n')).key(VK_RETURN).key(VK_RETURN).key(VK_HOME, {VK_SHIFT});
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

}  // namespace
