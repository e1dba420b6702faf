// A program's main thread waits, and the others go on. Whatever kept them out would end no wait.

#include <gtest/gtest.h>
#include <lumenfold/resources.h>

#include "support/busy_threads.h"

namespace lumenfold {
namespace {

TEST(AWaitingThread, LetsAFilmPlayAndOthersWorkUntilTheyEndTheWait) {
  const TestWindow window({40, 40, 200, 300});
  const BusyThreads others(window);
  const ResourceFileRef file = CurrentResourceFileRef();
  for (const WayToWait& each : waysToWait(window)) {
    SCOPED_TRACE(each.name);
    const std::jthread ending([&] {
      others.letAllWork();
      EXPECT_EQ(CurrentResourceFileRef(), file);  // whatever the dialog works with
      each.end();
    });
    each.wait();
  }
}

}  // namespace
}  // namespace lumenfold
