// Every test program starts the library once for all its tests; a test of start-up itself may stop
// and start it as it likes.

#include <gtest/gtest.h>
#include <lumenfold/startup.h>

#include "platform/system/folders.h"
#include "support/temporary_folder.h"

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  const TemporaryFolder preferences;
  lumenfold::platform::setPreferencesFolder(preferences.host("").string());
  lumenfold::LibraryInitialize(0);
  const int result = RUN_ALL_TESTS();
  while (lumenfold::LibraryTerminate() > 0) {
  }
  return result;
}
