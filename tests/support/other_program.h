// Another process with the same test program, which runs one of its disabled tests in a folder:
//
//   TEST(OtherProgram, DISABLED_Saves) { save(sharedFolder()); }
//   ...
//   OtherProgram("Saves", folder).finish();
#pragma once

#include <gtest/gtest.h>
#include <spawn.h>
#include <sys/wait.h>

#include "support/temporary_folder.h"

class OtherProgram {
 public:
  OtherProgram(const std::string& test, const TemporaryFolder& folder) {
    setenv(folderVariable, folder.host("").c_str(), true);
    std::string filter = "--gtest_filter=OtherProgram.DISABLED_" + test;
    std::string disabled = "--gtest_also_run_disabled_tests", brief = "--gtest_brief=1",
                name = "other";
    char* arguments[] = {name.data(), filter.data(), disabled.data(), brief.data(), nullptr};
    EXPECT_EQ(posix_spawn(&process_, "/proc/self/exe", nullptr, nullptr, arguments, environ), 0);
  }
  ~OtherProgram() { finish(); }
  void finish() { EXPECT_EQ(wait(), 0); }
  /// Its status, for one that may be killed.
  int wait() {
    int status = 0;
    if (process_) waitpid(std::exchange(process_, 0), &status, 0);
    return status;
  }

  /// The host's path, for the other one.
  static std::filesystem::path folder() { return getenv(folderVariable); }

 private:
  static constexpr const char* folderVariable = "LUMENFOLD_SHARED_FOLDER";
  pid_t process_ = 0;
};
