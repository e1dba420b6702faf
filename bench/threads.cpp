// How long a call waits while a film plays, another thread calls the library without a pause, and
// the main thread sits in each of its waits; beside the longest call that any of them makes.

#include <benchmark/benchmark.h>
#include <lumenfold/startup.h>

#include "support/busy_threads.h"

using namespace lumenfold;

static const int started = LibraryInitialize(0);

static void report(benchmark::State& state, CallingThread::Clock::duration longest) {
  state.SetIterationTime(std::chrono::duration<double>(longest).count());
}

static void longestWait(benchmark::State& state) {
  const TestWindow window({40, 40, 200, 300});
  for (auto _ : state) {
    const BusyThreads others(window);
    for (const WayToWait& each : waysToWait(window)) {
      const std::jthread ending([&] {
        each.begins();
        others.letAllWork();
        each.end();
      });
      each.wait();
    }
    report(state, others.longestWait());
  }
}
BENCHMARK(longestWait)->Iterations(1)->UseManualTime();

static void longestCall(benchmark::State& state) {
  const LongCall call;
  for (auto _ : state) {
    const CallingThread alone(std::cref(call));
    while (alone.calls() < 200) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    report(state, alone.longestCall());
  }
}
BENCHMARK(longestCall)->Iterations(1)->UseManualTime();
