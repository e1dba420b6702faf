// Looking up a loaded resource takes the same time in a large file as in a small one.

#include <benchmark/benchmark.h>
#include <lumenfold/lumenfold.h>

#include <cstdlib>
#include <filesystem>
#include <string>

using namespace lumenfold;

// Fills a file in a temporary folder with resources of ten bytes, numbered from 0 under one type,
// and times lookups by ID while it stays open.
static const int started = LibraryInitialize(startWithoutSound);

static void lookUpLoaded(benchmark::State& state) {
  // An array, because mkdtemp writes the real name over the X's; remove_all needs that name at the
  // end.
  char folder[] = "/tmp/lumenfold-XXXXXX";
  const CountedString path(std::string(mkdtemp(folder)) + "/resources");
  CreateResourceFileByName(path);
  const ResourceFileRef file = OpenResourceFileByName(path);
  const auto count = static_cast<std::int16_t>(state.range(0));
  for (std::int16_t id = 0; id < count; ++id)
    AddResourceToCurrentFile(AllocateClearedHandle(10), "TEST"_4cc, id, CountedString());
  if (LastResourceError()) state.SkipWithError("the file can't be filled");

  std::int16_t id = 0;
  for (auto _ : state) {
    benchmark::DoNotOptimize(LoadResourceById("TEST"_4cc, id));
    // 17 shares no factor with 50 or 5000, so every ID comes up before one repeats: 0, 17, 34, 1
    // and so on for 50.
    id = static_cast<std::int16_t>((id + 17) % count);
  }
  CloseResourceFile(file);
  std::filesystem::remove_all(folder);
}
BENCHMARK(lookUpLoaded)->Arg(50)->Arg(5000);
