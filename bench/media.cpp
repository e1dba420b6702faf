// Sample tables, reading and playing, each beside what it can't be quicker than.

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <lumenfold/lumenfold.h>
#include <unistd.h>

#include <filesystem>
#include <numeric>
#include <random>

#include "support/test_movies.h"

using namespace lumenfold;

// Measures building sample tables, finding samples by time, reading samples and playing a film.
// Lookups are set beside a binary search over equivalent start times, sample reads beside pread,
// and playing beside reading and decoding the same frames by hand. The Film type supplies a real
// file for the last two pairs, and one offscreen world serves both playing cases.
static const bool started =
    LibraryInitialize(startWithoutSound) >= 0 && RegisterMovieClient() == noError;

/// Each sample is a time run of its own: they last 1, 2, 1, 2 ...
static Media addRuns(Movie movie, int count) {
  const Media media =
      TrackNewMedia(MovieNewTrack(movie, 0, 0, 0), genericMediaType, 600, nullptr, 0);
  const TestHandle description(bytesOfValue(SampleDescription{16}));
  // Alternating durations keep neighbours from sharing a run. The sizes 10 to 14 also leave gaps
  // between the offsets, which are 16 apart.
  for (int i = 0; i < count; ++i)
    MediaAddSampleReference(media, 16 * i, 10 + i % 5, 1 + i % 2, description, 1, 0, nullptr);
  return media;
}

/// As many samples in all, whatever the number in one media.
static void addSamples(benchmark::State& state) {
  // 100 movies of 1000 samples or one of 100,000. The temporary movie lives until addRuns returns,
  // so making and disposing of it is timed as well.
  for (auto _ : state)
    for (int added = 0; added < 100000; added += state.range(0))
      addRuns(MemoryMovie(), state.range(0));
}
BENCHMARK(addSamples)->Arg(1000)->Arg(100000);

static void timeToSampleInOrder(benchmark::State& state) {
  const MemoryMovie movie;
  const Media media = addRuns(movie, state.range(0));
  const TimeValue duration = MediaGetDuration(media);
  std::int32_t time = 0, sample = 0;
  // Steps by one and wraps before the end: 1000 samples last 1500, so 1499 is followed by 0.
  for (auto _ : state)
    MediaTimeToSample(media, time = time + 1 < duration ? time + 1 : 0, &sample, nullptr, nullptr);
}
BENCHMARK(timeToSampleInOrder)->Arg(1000)->Arg(1000000);

// Two samples last 3 together, so a million last 1,500,000; random times taken modulo this stay
// below the end.
constexpr int manyRuns = 1000000, manyRunsLast = manyRuns / 2 * 3;

static void timeToSampleAtRandom(benchmark::State& state) {
  const MemoryMovie movie;
  const Media media = addRuns(movie, manyRuns);
  // The default seed gives the same sequence of times in every run, and the same as in upperBound.
  std::minstd_rand random;
  std::int32_t sample = 0;
  for (auto _ : state) MediaTimeToSample(media, random() % manyRunsLast, &sample, nullptr, nullptr);
}
BENCHMARK(timeToSampleAtRandom);

static void upperBound(benchmark::State& state) {
  std::vector<std::array<std::int32_t, 4>> runs;
  // Start times of the runs that addRuns makes: 0, 1, 3, 4, 6, 7 and so on. The time is the first
  // of four numbers, so the search strides over 16-byte entries.
  for (int i = 0; i < manyRuns; ++i) runs.push_back({i / 2 * 3 + i % 2});
  std::minstd_rand random;
  for (auto _ : state)
    benchmark::DoNotOptimize(
        std::upper_bound(runs.begin(), runs.end(), random() % manyRunsLast,
                         [](std::int32_t time, const auto& run) { return time < run[0]; }));
}
BENCHMARK(upperBound);

/// Uncompressed frames in a file, behind its first 8 bytes.
struct Film {
  // The order of the members matters, as they are initialised from top to bottom: the movie needs
  // the path, the media needs the movie, and the file is opened for reading after the frames have
  // been added.
  const TestVideo video;
  const std::size_t frameSize = frameBytes(video, 0).size();
  const std::string path =
      std::filesystem::temp_directory_path() / ("lumenfold-" + std::to_string(getpid()) + ".mov");
  FileMovie movie{FileSpec("C:" + path)};
  const Media media = TrackGetMedia(addVideoTrack(movie, video));
  const int file = ::open(path.c_str(), O_RDONLY);
  std::string frame = frameBytes(video, 0);

  void read(int number) {
    benchmark::DoNotOptimize(
        pread(file, frame.data(), frameSize, 8 + number % video.frames * frameSize));
  }
  // The body runs before the members are destroyed, so the name is removed while the movie object
  // still exists, which POSIX allows.
  ~Film() {
    ::close(file);
    std::filesystem::remove(path);
  }
};

constexpr TestVideo quarterMegabytes = {.frames = 64, .width = 256, .height = 256};
constexpr TestVideo fullSize = {.frames = 40, .width = 640, .height = 480};

static void getSample(benchmark::State& state) {
  Film film{quarterMegabytes};
  const TestHandle data;
  int number = 0;
  // Asks for the start time of each frame in turn, the same order in which plainRead goes through
  // the file.
  for (auto _ : state)
    MediaGetSample(film.media, data, 0, nullptr,
                   number++ % film.video.frames * film.video.frameDuration, nullptr, nullptr,
                   nullptr, nullptr, 1, nullptr, nullptr);
}
BENCHMARK(getSample);

static void plainRead(benchmark::State& state) {
  Film film{quarterMegabytes};
  int number = 0;
  for (auto _ : state) film.read(number++);
}
BENCHMARK(plainRead);

static DrawingPort* fullSizeWorld() {
  // Made on first use and then shared, so both playing cases draw into the same pixels.
  static DrawingPort* world = nullptr;
  constexpr Rectangle bounds = {0, 0, fullSize.height, fullSize.width};
  if (!world) NewOffscreenWorld(&world, pixelFormat::bgra, &bounds, nullptr, nullptr, 0);
  return world;
}

// The time of all threads counts.
static void playFrames(benchmark::State& state) {
  // Declared before the film so that it outlives it. Movie time advances by putClockForward and
  // not by how long a turn really takes.
  const platform::StoppedClock clock;
  Film film{fullSize};
  MovieSetPortAndDevice(film.movie, fullSizeWorld(), nullptr);
  // The number of turns isn't known beforehand, so the movie must not run out at its end.
  setLooping(film.movie);
  MovieSetActive(film.movie, true);
  MovieStart(film.movie);
  for (auto _ : state) {
    TaskMovies(film.movie, 0);
    platform::putClockForward(100);
  }
  // Checked once after the loop, so the check adds nothing to the timed turns.
  mustWork(MovieGetTrackIdleError(film.movie, nullptr), "playing");
}
BENCHMARK(playFrames)->MeasureProcessCPUTime();

static void readAndDecodeFrames(benchmark::State& state) {
  Film film{fullSize};
  const TestHandle description(bytesOfValue(describeVideo(fullSize)));
  ImageSequence sequence = nullptr;
  StartDecompressionSequence(&sequence, reinterpret_cast<ImageDescription**>(Handle(description)),
                             fullSizeWorld(), nullptr, nullptr, nullptr, ditherCopy, nullptr, 0,
                             normalQuality, CodecChoiceFastest);
  int number = 0;
  for (auto _ : state) {
    film.read(number++);
    mustWork(
        RunDecompressionFrame(sequence, film.frame.data(), film.frameSize, 0, nullptr, nullptr),
        "decoding");
  }
  DisposeImageSequence(sequence);
}
BENCHMARK(readAndDecodeFrames)->MeasureProcessCPUTime();
