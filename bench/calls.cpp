// What a public call costs, beside locking and unlocking an uncontended mutex.

#include <benchmark/benchmark.h>
#include <lumenfold/lumenfold.h>

#include <cstdlib>
#include <mutex>
#include <vector>

using namespace lumenfold;

static const int started = LibraryInitialize(0);

static void mutexPair(benchmark::State& state) {
  std::mutex mutex;
  for (auto _ : state) {
    mutex.lock();
    benchmark::ClobberMemory();
    mutex.unlock();
  }
}
BENCHMARK(mutexPair);

static void outermostCall(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(GetClientWordGlobal());
}
BENCHMARK(outermostCall);

static void mallocPair(benchmark::State& state) {
  std::vector<void*> alive(static_cast<std::size_t>(state.range(0)));
  for (void*& each : alive) each = std::malloc(100);
  for (auto _ : state) {
    void* block = std::malloc(100);
    benchmark::DoNotOptimize(block);
    std::free(block);
  }
  for (void* each : alive) std::free(each);
}
BENCHMARK(mallocPair)->Arg(10)->Arg(1000000);

static void handlePair(benchmark::State& state) {
  std::vector<Handle> alive(static_cast<std::size_t>(state.range(0)));
  for (Handle& each : alive) each = AllocateHandle(100);
  for (auto _ : state) DestroyHandle(AllocateHandle(100));
  for (Handle each : alive) DestroyHandle(each);
}
BENCHMARK(handlePair)->Arg(10)->Arg(1000000);
