// Opening, appending, flattening and looking up edits, each beside what it is measured by.

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <lumenfold/movie_exchange.h>
#include <lumenfold/startup.h>
#include <unistd.h>

#include "support/plain_movie_reader.h"
#include "support/temporary_folder.h"
#include "support/test_movies.h"

using namespace lumenfold;

// Times four jobs on movie files, each paired with a plainer way to do it: parsing a large movie
// atom, appending small samples, flattening a large film, and mapping track time to media time.
// Costly input is prepared before each timed loop. The appending and copying pairs run fixed
// numbers of turns, so both sides of a pair handle equal amounts of data.
static const int started = LibraryInitialize(startWithoutSound) + RegisterMovieClient();

// ---- Opening a million samples of differing sizes: at most 3 times the plain reader -------------

static Handle millionSamples() {
  // Built on the first call and shared by both opening cases; the written atom outlives the movie
  // it came from.
  static const Handle atom = [] {
    const MemoryMovie movie;
    addTrack(movie, videoMediaType, 600, 8, 6, [](Media media) {
      std::vector<SampleReferenceRecord> samples;
      // The step adds the size of the sample just pushed, so the data has no gaps: offsets 0, 100,
      // 201, 303. Sizes from 100 to 106 bring the last offset to about 103 million, well within 32
      // bits.
      for (std::int32_t i = 0, offset = 0; i < 1'000'000; ++i, offset += samples.back().size)
        samples.push_back({offset, 100 + i % 7, 20, 1, 0});
      const ImageDescription description = describeVideo({});
      const Handle described(newHandle(bytesOfValue(description)));
      TimeValue time, added;
      std::int32_t used;
      mustWork(MediaHandlerAddSampleReferences(MediaGetHandler(media), described, addWithoutSearch,
                                               &time, &added, 0, 999'999, samples.data(), &used),
               "adding");
    });
    const Handle written = AllocateHandle(0);
    mustWork(MovieWriteToHandle(movie, written), "writing");
    return written;
  }();
  return atom;
}

static void openPlainly(benchmark::State& state) {
  // Copied once before the loop, so the plain reader is timed on parsing alone.
  const std::string bytes = contentsOf(millionSamples());
  for (auto _ : state)
    benchmark::DoNotOptimize(plain::samplesOf(plain::top(bytes) / "moov" / "trak"));
}
BENCHMARK(openPlainly)->Unit(benchmark::kMillisecond);

static void openFromHandle(benchmark::State& state) {
  const Handle atom = millionSamples();
  // The temporary owner lives to the end of the statement, so disposing of the opened movie is
  // timed too.
  for (auto _ : state)
    mustWork(MovieNewFromHandle(OwnedMovie().place(), atom, newMovieWithoutResolving, nullptr),
             "opening");
}
BENCHMARK(openFromHandle)->Unit(benchmark::kMillisecond);

// ---- Appending 100 bytes: 5 times as fast as a write for each -----------------------------------

static constexpr char smallSample[100] = {};
// Fixes the turns for both cases, so each adds 30,000,000 bytes in all.
static constexpr int smallSamples = 300'000;

static void writeEach(benchmark::State& state) {
  const TemporaryFolder folder;
  const int file = ::creat(folder.host("a").c_str(), 0600);
  for (auto _ : state) benchmark::DoNotOptimize(::write(file, smallSample, sizeof smallSample));
  ::close(file);
}
BENCHMARK(writeEach)->Iterations(smallSamples);

static void appendEach(benchmark::State& state) {
  const TemporaryFolder folder;
  const FileMovie movie(folder.spec("a.mov"));
  for (auto _ : state) {
    // The call gets the address of count, so it is set to 100 again each turn, whatever the last
    // call left there.
    std::int32_t count = sizeof smallSample, offset;
    mustWork(MovieFileAppendMediaData(movie.file(), &count, smallSample, &offset), "appending");
  }
}
BENCHMARK(appendEach)->Iterations(smallSamples);

// ---- Flattening 256 MB of 64 KB samples: half the speed of a plain copy -------------------------

struct LargeMovie {
  // Must precede the movie: the folder is made first and destroyed last, with the movie's file
  // inside it.
  TemporaryFolder folder;
  FileMovie movie{folder.spec("large.mov")};

  LargeMovie() {
    // 4096 frames of 64 KB each make the 256 MB.
    addVideoTrack(movie, {.frames = 4096, .frameDuration = 20, .width = 128, .height = 128});
  }
};

static void copyPlainly(benchmark::State& state) {
  const LargeMovie large;
  // Holds two 64 KB frames, so the copy needs far fewer reads than there are frames.
  std::vector<char> block(128 * 1024);
  for (auto _ : state) {
    // Removes the copy of the previous turn within the timing, as flatten does through
    // createDeletingFirst.
    std::filesystem::remove(large.folder.host("copy"));
    const int from = ::open(large.folder.host("large.mov").c_str(), O_RDONLY);
    const int to = ::creat(large.folder.host("copy").c_str(), 0600);
    // Ends at 0, the end of the file, or at a negative count on failure. The fsync after it makes
    // reaching the disk part of the time.
    for (ssize_t count; (count = ::read(from, block.data(), block.size())) > 0;)
      benchmark::DoNotOptimize(::write(to, block.data(), count));
    ::fsync(to);
    ::close(to);
    ::close(from);
  }
}
BENCHMARK(copyPlainly)->Unit(benchmark::kMillisecond)->Iterations(3);

static void flatten(benchmark::State& state) {
  const LargeMovie large;
  const FileSpec copy = large.folder.spec("copy");
  // OwnedMovie takes the returned movie, so it is released in each turn.
  for (auto _ : state)
    if (!OwnedMovie(MovieFlattenToNew(large.movie, 0, &copy, 0, 0, createDeletingFirst)))
      state.SkipWithError("it can't be flattened");
}
BENCHMARK(flatten)->Unit(benchmark::kMillisecond)->Iterations(3);

// ---- Stepping through 10,000 edits: at most twice the time of one edit --------------------------

static void stepThroughEdits(benchmark::State& state) {
  constexpr TimeValue duration = 30'000;
  const MemoryMovie movie;
  const Track track = addVideoTrack(movie, {.frames = 1, .frameDuration = duration});
  // Takes out the edit that came with the film, leaving the track to the edits inserted below.
  TrackDeleteSegment(track, 0, duration);
  // The edits share 30,000 units: one of 30,000, or 10,000 of 3 each. All begin at media time 0,
  // so none continues the one before it and they can't be joined.
  for (int edit = 0; edit < state.range(0); ++edit)
    TrackInsertMedia(track, atEndOfTrack, 0, static_cast<TimeValue>(duration / state.range(0)),
                     fixedOne);
  TimeValue time = 0;
  // Moves one unit a turn and wraps at the duration, so with 10,000 edits every third step enters
  // another edit.
  for (auto _ : state)
    benchmark::DoNotOptimize(TrackMapToMediaTime(time = (time + 1) % duration, track));
}
BENCHMARK(stepThroughEdits)->Arg(1)->Arg(10'000);
