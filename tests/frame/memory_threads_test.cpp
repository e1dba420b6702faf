/*
 * Four threads create, resize, measure and destroy 500 handles apiece at the same time, so that
 * unguarded sharing in the allocator can show up as a wrong length or a crash.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <thread>
#include <vector>

using namespace lumenfold;

TEST(MemoryThreads, AllocateAtTheSameTime) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([i] {
      for (int round = 0; round < 500; ++round) {
        const Handle handle = AllocateHandle(round);
        ResizeHandle(handle, round + i);
        EXPECT_EQ(GetHandleLength(handle), round + i);
        DestroyHandle(handle);
      }
    });
  }
  for (std::thread& each : threads) each.join();
}
