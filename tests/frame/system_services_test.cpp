/*
 * Tries out the system services against a simulated user shell, so that no real browser or task
 * bar is touched. The fixture gives each test a reference to the shell that the whole process
 * shares, and puts its earlier state back when the test ends. The last two tests need no shell:
 * one catches what a debugger break writes to standard error, the other checks where a window is
 * placed.
 */
#include "frame/system_services.h"

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <string>
#include <vector>

#include "platform/system/shell.h"

using namespace lumenfold;

namespace {

/// A shell whose user does what the test says.
struct Shell : testing::Test {
  // A copy, taken before a test can change anything through the reference below.
  platform::UserShell before = platform::userShell();
  platform::UserShell& shell = platform::userShell();
  ~Shell() override { platform::userShell() = before; }
};

}  // namespace

TEST_F(Shell, WebAddressesReachTheBrowserAsOneArgument) {
  using Arguments = std::vector<std::string>;
  std::vector<Arguments> started;
  shell.startProgram = [&](const Arguments& arguments) {
    started.push_back(arguments);
    return arguments[0] != "broken";
  };
  // The first and third entries start nothing. BROKEN.EXE is tried under its bare lower-case name
  // and refuses, BROWSER.EXE accepts, and so the last entry is not reached.
  shell.webPageCommands = {"rundll32.exe shell,open", "\"C:\\BROKEN.EXE\"", "no program",
                           "\"C:\\Program Files\\BROWSER.EXE\" -new \"%1\"", "C:\\other.exe"};
  EXPECT_TRUE(openWebAddress("http://host/a b?c=$(d)"));
  const std::vector<Arguments> expected = {{"broken", "http://host/a b?c=$(d)"},
                                           {"browser", "http://host/a b?c=$(d)"}};
  EXPECT_EQ(started, expected);

  started.clear();
  // Empty, like an option, with a quote, with a line break: each must be refused before
  // startProgram is called.
  for (const char* address : {"", "--option", "http://host/\" -x", "http://host/\n"})
    EXPECT_FALSE(openWebAddress(address)) << address;
  EXPECT_FALSE(openWebAddress(nullptr));
  EXPECT_TRUE(started.empty());
}

TEST_F(Shell, ProgramsThatDoNotExistDoNotStart) {
  EXPECT_FALSE(platform::CreateProcessA("c:\\no-such-program-here.exe \"x\""));
  EXPECT_TRUE(platform::CreateProcessA("c:\\true.exe"));
}

TEST_F(Shell, TheTaskBarMayBeAbsentOrHidden) {
  EXPECT_FALSE(TaskBarPresent());
  EXPECT_FALSE(ShowTaskBar(true));
  shell.taskBar = true;
  EXPECT_TRUE(ShowTaskBar(false));
  EXPECT_EQ(shell.taskBar, false);
  EXPECT_TRUE(TaskBarPresent());
}

TEST(SystemServices, WithoutADebuggerABreakIsNothing) {
  // The first byte is the letter p instead of a length. The call puts the length there, and
  // "Stopped here" has 12 characters.
  std::uint8_t message[] = "pStopped here";
  testing::internal::CaptureStderr();
  DebugMessageBreak(message);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "Stopped here\n");
  EXPECT_EQ(message[0], 12);
  DebuggerBreakOperation();
}

TEST(SystemServices, WindowsStandAThirdDownTheScreen) {
  // The window is 120 high and 200 wide: (480 - 120) / 3 = 120 down, (640 - 200) / 2 = 220 across.
  EXPECT_EQ(centredPlace({0, 0, 480, 640}, {20, 10, 140, 210}), (PointVH{120, 220}));
}
