/*
 * Calls one instance from a thread that takes no lock, while the main thread registers 200 more
 * components and opens and closes their instances. A second thread, marked as an interrupt thread,
 * takes the same instance's error meanwhile. As the counter goes up by one with each request, a
 * call that is lost, doubled or sent to another instance shows as a wrong number, and a closed
 * reference has to go on failing.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <lumenfold/threads.h>

#include <thread>
#include <vector>

#include "platform/system/system.h"

using namespace lumenfold;

inline constexpr ComponentRequest<1, std::int32_t()> CountCalls;

struct Counter {
  std::int32_t calls = 0;
  std::int32_t countCalls() { return ++calls; }
};

static Word counter(const ComponentParamBlock* request, Word storage) {
  using Table = ComponentSelectorTable<Counter, 1, Answers<CountCalls, &Counter::countCalls>>;
  return Table::answer(request, storage);
}

// As a sound thread does, while the application opens and registers so much that both tables grow.
TEST(ComponentCalls, NeedNoLockWhileOthersComeAndGo) {
  const ComponentDescription description = {"test"_4cc, "call"_4cc};
  const auto registerCounter = [&] {
    return RegisterComponentEntry(&description, counter, registerGlobally, nullptr, nullptr,
                                  nullptr);
  };
  const OwnedInstance called(OpenComponentInstance(registerCounter()));
  const InstanceReference closed = OpenComponentInstance(registerCounter());
  CloseComponentInstance(closed);  // the next one gets its slot
  constexpr std::int32_t calls = 20000;
  std::thread caller([&] {
    for (std::int32_t i = 1; i <= calls; ++i) {
      // The count needs no atomic, since this thread alone calls the instance until both threads
      // are joined.
      ASSERT_EQ(CountCalls.callUnlocked(called), i);
      if (i % 100 != 0) continue;
      ASSERT_EQ(CountCalls.callUnlocked(closed), badInstanceResult);
    }
  });
  std::thread codec([&] {  // at interrupt level, which passes without the lock
    RegisterInterruptThread(platform::GetCurrentThreadId(), nullptr);
    for (std::int32_t i = 0; i < calls; ++i) ASSERT_EQ(TakeInstanceError(called), noError);
  });
  std::vector<OwnedInstance> others;
  for (int i = 0; i < 200; ++i) {
    others.emplace_back(OpenComponentInstance(registerCounter()));
    CountCalls(others.back());
    // Closes each third one at once (i = 0, 3, up to 198, so 67 of them) and leaves 133 open.
    if (i % 3 == 0) others.pop_back();
  }
  caller.join();
  codec.join();
  EXPECT_EQ(CountCalls(called), calls + 1);
}
