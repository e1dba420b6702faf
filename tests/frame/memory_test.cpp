#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

using namespace lumenfold;

TEST(Memory, HandlesGrowAndKeepTheirBytes) {
  const Handle handle = AllocateHandle(3);
  std::memcpy(*handle, "abc", 3);
  ResizeHandle(handle, 100000);
  EXPECT_EQ(GetHandleLength(handle), 100000);
  EXPECT_EQ(std::memcmp(*handle, "abc", 3), 0);
  DestroyHandle(handle);
  EXPECT_EQ(GetHandleLength(handle), 0);
  EXPECT_EQ(GetMemoryErrorWord(), notAHandleError);
}
