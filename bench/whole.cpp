// What a user meets: four seconds of a 640 x 480 movie with sound in a window, beside reading and
// decoding the same alone; what a stopped player costs; and the time until a program shows a first
// frame.

#include <benchmark/benchmark.h>
#include <lumenfold/lumenfold.h>
#include <spawn.h>
#include <sys/wait.h>

#include <map>

#include "support/sound_films.h"
#include "support/temporary_folder.h"
#include "support/test_windows.h"

using namespace lumenfold;

namespace {

// Plays generated films through the library in a window, and reads and decodes the same files by
// hand for comparison. Two further benchmarks watch a player whose movie was never started and
// time whole child processes. All get their film from folderOf, which also starts the library on
// its first call and so has to come before any other use of it. Most are measured by the processor
// time of the whole process, since they spend much of their time waiting or have work done on
// other threads.
constexpr SoundFilm stillCamera = {.width = 640, .height = 480, .frames = 60};
constexpr SoundFilm panning = {.width = 640, .height = 480, .frames = 60, .pan = 5};

// Writes a film on first use and finds it again later. The key is the film's address, so a film
// must be one lasting object, like the two constants above; an equal copy would get a folder of
// its own.
const TemporaryFolder& folderOf(const SoundFilm& film) {
  [[maybe_unused]] static const bool failed = LibraryInitialize(0) || RegisterMovieClient();
  static std::map<const SoundFilm*, TemporaryFolder> folders;
  const TemporaryFolder& folder = folders[&film];
  if (!folder.has("film.mov")) film.write(folder.spec("film.mov"));
  return folder;
}

void play(benchmark::State& state, const SoundFilm& film) {
  const FileSpec spec = folderOf(film).spec("film.mov");
  // Declared before the window and the movie, and so destroyed after both.
  const platform::StoppedClock clock;
  const TestWindow window({40, 40, std::int16_t(40 + film.height), std::int16_t(40 + film.width)});
  SetCurrentPort(window);
  const OwnedMovie movie = openMovie(spec, newMovieActive);
  setLooping(movie);
  MovieStart(movie);
  // One pass lasts as long as the film: 60 frames at 15 a second would be 4000 milliseconds.
  // Looping lets the next pass go on without a new start.
  for (auto _ : state) playFor(movie, 1000 * film.frames / film.framesPerSecond);
  mustWork(MovieGetTrackIdleError(movie, nullptr), "playing");
}
BENCHMARK_CAPTURE(play, panning, panning)->MeasureProcessCPUTime();
BENCHMARK_CAPTURE(play, stillCamera, stillCamera)->MeasureProcessCPUTime();

void readAndDecode(benchmark::State& state, const SoundFilm& film) {
  const TemporaryFolder& folder = folderOf(film);
  const OwnedMovie movie = openMovie(folder.spec("film.mov"));
  const Media video = TrackGetMedia(MovieGetTrackByIndex(movie, 1));
  const TestHandle description;
  std::vector<std::int32_t> sizes(film.frames);
  // Collects the size of each frame, and the description that the player needs, before timing
  // starts; the loop then reads the file without the library's help.
  for (int frame = 0; frame < film.frames; ++frame)
    MediaGetSample(video, TestHandle(), 0, &sizes[frame], frame, nullptr, nullptr, description,
                   nullptr, 1, nullptr, nullptr);
  FilmPlayer player(reinterpret_cast<ImageDescription**>(Handle(description)), pixelFormat::bgra);

  const SoundBufferDescription from = {0, "ima4"_4cc, 2, 16, sampleRateOf(film.soundRate)};
  // Only the format differs; channels and rate stay the same, so the converter decodes and does
  // not resample.
  SoundBufferDescription to = from;
  to.format = "sowt"_4cc;
  SoundConverter converter;
  mustWork(OpenSoundConverter(&from, &to, &converter), "a converter");
  // Has to hold the largest frame and also the whole sound, which is read in one piece.
  std::vector<std::uint8_t> bytes(1 << 20);
  std::vector<std::int16_t> samples(2 * film.packets() * film.packetFrames);

  for (auto _ : state) {
    std::ifstream file(folder.host("film.mov"), std::ios::binary);
    file.seekg(8);  // the samples follow each other
    // Relies on the file's layout: all frames in order from byte 8, and the sound directly after
    // the last of them.
    for (const std::int32_t size : sizes) {
      file.read(reinterpret_cast<char*>(bytes.data()), size);
      // Passes just this frame's bytes, since the buffer may still hold the end of a longer one.
      mustWork(player.show(std::span(bytes).first(size)), "decoding");
    }
    file.read(reinterpret_cast<char*>(bytes.data()), film.packets() * film.packetBytes);
    std::uint32_t packets, size;
    ConvertSoundBuffer(converter, bytes.data(), film.packets(), samples.data(), &packets, &size);
  }
  CloseSoundConverter(converter);
}
BENCHMARK_CAPTURE(readAndDecode, panning, panning)->MeasureProcessCPUTime();
BENCHMARK_CAPTURE(readAndDecode, stillCamera, stillCamera)->MeasureProcessCPUTime();

/// A second by the machine's clock, of a player's loop or of a loop that never rests.
void stoppedPlayer(benchmark::State& state, bool rests) {
  const FileSpec spec = folderOf(stillCamera).spec("film.mov");
  // 640 x 520, which leaves 40 rows below the box of the picture.
  const TestWindow window({40, 40, 560, 680});
  SetCurrentPort(window);
  const OwnedMovie movie = openMovie(spec, newMovieActive);
  constexpr Rectangle box{0, 0, 480, 640};
  const InstanceReference controller = MovieControllerNew(movie, &box, placeAtTopLeft);
  for (auto _ : state) {
    const std::uint64_t end = platform::clockMilliseconds() + 1000;
    for (ToolboxEvent event; platform::clockMilliseconds() < end;) {
      // Without rest the loop does nothing but read the clock, which shows what a fully busy
      // thread costs in the same second.
      if (!rests) continue;
      EventGetNext(eventMask::all, &event);
      // An update event that the controller leaves alone is answered here; otherwise the window
      // would stay marked for updating and the event would come again.
      if (MovieControllerHandleEvent(controller, &event) || event.what != updateEvent) continue;
      WindowBeginUpdate(event.window());
      WindowEndUpdate(event.window());
    }
  }
  MovieControllerDispose(controller);
}
// One pass already takes a full second, so a single one is enough.
BENCHMARK_CAPTURE(stoppedPlayer, loop, true)->MeasureProcessCPUTime()->Iterations(1);
BENCHMARK_CAPTURE(stoppedPlayer, busy, false)->MeasureProcessCPUTime()->Iterations(1);

void start(benchmark::State& state, const char* name) {
  // Looks for the program beside this one, whatever the current folder is.
  std::string program = std::filesystem::read_symlink("/proc/self/exe").replace_filename(name);
  std::string path = folderOf(panning).path("film.mov");
  char* const arguments[] = {program.data(), path.data(), nullptr};
  for (auto _ : state) {
    pid_t child;
    // Stays 1 if the child can't be spawned, so that mustWork sees a failure; otherwise waitpid
    // replaces it with the child's status.
    int status = 1;
    if (posix_spawn(&child, arguments[0], nullptr, nullptr, arguments, environ) == 0)
      waitpid(child, &status, 0);
    mustWork(status, name);
  }
}
// The work happens in a child while this process waits, so elapsed time is what counts. The empty
// program shows how much of it is the mere start of a process.
BENCHMARK_CAPTURE(start, empty, "empty")->UseRealTime();
BENCHMARK_CAPTURE(start, firstFrame, "first_frame")->UseRealTime();

}  // namespace
