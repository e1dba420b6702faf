/*
 * Lets two threads start, use and stop the library three times each, side by side, beginning with
 * the library stopped and leaving it started for the tests that follow.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <thread>

using namespace lumenfold;

TEST(StartupThreads, EachThreadMayStartAndStopTheLibrary) {
  LibraryTerminate();
  const auto useLibrary = [] {
    for (int round = 0; round < 3; ++round) {
      EXPECT_EQ(LibraryInitialize(0), 0);
      const Handle handle = AllocateHandle(10);
      EXPECT_EQ(GetHandleLength(handle), 10);
      DestroyHandle(handle);
      LibraryTerminate();
    }
  };
  std::thread other(useLibrary);
  useLibrary();
  other.join();
  EXPECT_EQ(LibraryInitialize(0), 0);
}
