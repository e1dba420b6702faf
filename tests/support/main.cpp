// Every test program starts the library once for all its tests; a test of start-up itself may stop
// and start it as it likes.

#include <gtest/gtest.h>
#include <lumenfold/startup.h>

#include <cstdlib>

int main(int argc, char** argv) {
  setenv("LUMENFOLD_DESKTOP", "memory", 1);  // no window opens, no sound is heard
  testing::InitGoogleTest(&argc, argv);
  lumenfold::LibraryInitialize(0);
  const int result = RUN_ALL_TESTS();
  while (lumenfold::LibraryTerminate() > 0) {
  }
  return result;
}
