// What a public call costs, beside locking and unlocking an uncontended mutex.

#include <benchmark/benchmark.h>
#include <lumenfold/lumenfold.h>

#include <cstdlib>
#include <mutex>
#include <vector>

using namespace lumenfold;

// Times library calls made from outside and from within a component, and allocating handles
// against malloc, each in a loop of its own. The library starts while this static is initialised,
// before main runs any benchmark. The nested case registers a component whose routine receives the
// benchmark state as an argument and runs the outermost case's loop itself.
static const int started = LibraryInitialize(0);

static void mutexPair(benchmark::State& state) {
  std::mutex mutex;
  for (auto _ : state) {
    mutex.lock();
    // Makes the compiler treat memory as changed, so the lock and unlock can't be merged or
    // dropped.
    benchmark::ClobberMemory();
    mutex.unlock();
  }
}
BENCHMARK(mutexPair);

static void outermostCall(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(GetClientWordGlobal());
}
BENCHMARK(outermostCall);

/// A component runs inside a public call, so the calls that it makes itself are nested ones.
static Word callFromInside(const ComponentParamBlock* request, Word) {
  if (request->selector < 0) return 0;  // opening and closing
  // The whole timed loop runs inside one component call, so the cost of CallComponent itself falls
  // outside the measurement.
  outermostCall(*fromWord<benchmark::State*>(request->arguments[0]));
  return 0;
}

static void nestedCall(benchmark::State& state) {
  const ComponentDescription description = {"calz"_4cc, "benc"_4cc};
  const ComponentReference component =
      RegisterComponentEntry(&description, callFromInside, 0, nullptr, nullptr, nullptr);
  const InstanceReference instance = OpenComponentInstance(component);
  const ComponentParamBlock request = {
      .parameterSize = 4, .selector = 1, .arguments = {toWord(&state)}};
  CallComponent(instance, &request);
  DestroyComponentEntry(component);
}
BENCHMARK(nestedCall);

static void mallocPair(benchmark::State& state) {
  std::vector<void*> alive(static_cast<std::size_t>(state.range(0)));
  for (void*& each : alive) each = std::malloc(100);
  for (auto _ : state) {
    void* block = std::malloc(100);
    // Without this the compiler may remove the malloc and free as a pair without effect.
    benchmark::DoNotOptimize(block);
    std::free(block);
  }
  for (void* each : alive) std::free(each);
}
BENCHMARK(mallocPair)->Arg(10)->Arg(1000000);

static void handlePair(benchmark::State& state) {
  std::vector<Handle> alive(static_cast<std::size_t>(state.range(0)));
  // 10 or 1,000,000 live handles show whether a new one costs more in a crowded heap.
  for (Handle& each : alive) each = AllocateHandle(100);
  for (auto _ : state) DestroyHandle(AllocateHandle(100));
  for (Handle each : alive) DestroyHandle(each);
}
BENCHMARK(handlePair)->Arg(10)->Arg(1000000);
