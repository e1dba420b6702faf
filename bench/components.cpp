// What a call to a component costs, beside an indirect call of the routine that answers it.

#include <benchmark/benchmark.h>
#include <lumenfold/lumenfold.h>

using namespace lumenfold;

// Compares three ways to reach the same addition: through a plain function pointer, through a
// component without the lock, and through a component with it. A component call goes to adder,
// whose selector table matches AddNumbers to addNumbers and runs it on the Adder kept for the
// instance.
static const int started = LibraryInitialize(0);

inline constexpr ComponentRequest<5, std::int32_t(std::int32_t first, const std::int32_t* second)>
    AddNumbers;

struct Adder {
  std::int32_t sum = 0;
};

// Inlining would remove the call being measured. The running sum gives each call an effect: with 1
// and 2 it grows by 3.
[[gnu::noinline]] static std::int32_t addNumbers(Adder& self, std::int32_t first,
                                                 const std::int32_t* second) {
  return self.sum += first + *second;
}

static Word adder(const ComponentParamBlock* request, Word storage) {
  return ComponentSelectorTable<Adder, 1, Answers<AddNumbers, addNumbers>>::answer(request,
                                                                                   storage);
}

static InstanceReference openAdder() {
  const ComponentDescription description = {"test"_4cc, "add "_4cc};
  // Opens the very entry just registered and not one found by type, so repeated runs may register
  // the same description again.
  return OpenComponentInstance(
      RegisterComponentEntry(&description, adder, registerGlobally, nullptr, nullptr, nullptr));
}

static void indirectCall(benchmark::State& state) {
  auto* routine = addNumbers;
  // Hides the pointer's value from the compiler, which could otherwise turn this into a direct
  // call.
  benchmark::DoNotOptimize(routine);
  Adder self;
  const std::int32_t second = 2;
  for (auto _ : state) benchmark::DoNotOptimize(routine(self, 1, &second));
}
BENCHMARK(indirectCall);

static void componentCall(benchmark::State& state) {
  const OwnedInstance instance(openAdder());
  const std::int32_t second = 2;
  for (auto _ : state) benchmark::DoNotOptimize(AddNumbers.callUnlocked(instance, 1, &second));
}
BENCHMARK(componentCall);

static void lockedComponentCall(benchmark::State& state) {
  const OwnedInstance instance(openAdder());
  const std::int32_t second = 2;
  for (auto _ : state) benchmark::DoNotOptimize(AddNumbers(instance, 1, &second));
}
BENCHMARK(lockedComponentCall);
