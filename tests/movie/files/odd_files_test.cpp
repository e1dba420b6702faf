// Files that are well formed and odd only in what they mean. Opening and playing them ends, without
// harm and without taking all memory.

#include "support/odd_files.h"

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <sys/resource.h>

#include <functional>

#include "support/controlled_movies.h"
#include "support/scarce_memory.h"
#include "support/temporary_folder.h"

namespace lumenfold {
namespace {

/// As a player does, whose file stays open meanwhile. Answers the first error.
ErrorCode play(const FileSpec& spec) {
  const PlayerWindow window;
  const platform::StoppedClock clock;
  FileReference file = 0;
  if (const ErrorCode error = MovieFileOpen(&spec, &file, FilePermission::read)) return error;
  OwnedMovie movie;
  ErrorCode result = MovieNewFromFile(movie.place(), file, nullptr, nullptr,
                                      newMovieActive | newMovieWithoutAsking, nullptr);
  if (!result) {
    MoviePreroll(movie, 0, fixedOne);
    const OwnedInstance controller(
        MovieControllerNew(movie, &static_cast<ToolboxWindow*>(window)->portRect, placeAtTopLeft));
    MovieStart(movie);
    playFor(movie, 200, 50, [&] {
      const ErrorCode error = MovieGetTrackIdleError(movie, nullptr);
      if (!result) result = error;
    });
    if (controller) MovieControllerDraw(controller, window);
  }
  MovieFileClose(file);
  return result;
}

struct OddFile {
  const char* name;
  std::function<std::string(const FileSpec&)> write;
  ErrorCode result;
};

/// Of a maker that needn't know where its file lies.
std::function<std::string(const FileSpec&)> by(std::string (*make)()) {
  return [make](const FileSpec&) { return make(); };
}

void expectResults(std::initializer_list<OddFile> files) {
  const MovieClientScope client;
  const TemporaryFolder folder;
  const FileSpec spec = folder.spec("odd.mov");
  for (const OddFile& each : files) {
    folder.write("odd.mov", each.write(spec));
    EXPECT_EQ(play(spec), each.result) << each.name;
  }
}

}  // namespace

TEST(OddFiles, NameWhatIsNotMeant) {
  expectResults({
      {"a media handler that is a codec", by(odd::mediaHandlerThatIsACodec), badMovieAtomError},
      {"a controller that is a codec", by(odd::controllerThatIsACodec), noError},
      {"greys of which there is one", by(odd::greysOfOneEntry), noError},
      {"choices of choices", odd::choicesOfChoices, badMovieAtomError},
      {"thousands of data references",
       [](const FileSpec&) { return odd::manyDataReferences(10'000); }, noError},
  });
}

/// Of the whole process until now, as the system counts it.
long mostMegabytes() {
  rusage usage = {};
  getrusage(RUSAGE_SELF, &usage);
  return usage.ru_maxrss / 1024;
}

TEST(OddFiles, TakeNoMoreMemoryThanThereIs) {
  const ScarceMemory scarce(0);
  expectResults({
      {"mattes", by(odd::hugeMattes), memoryFullError},
      {"frames", by(odd::hugeFrames), memoryFullError},
      {"a chunk that is loaded again and again", by(odd::sameChunkAgain), noError},
      {"sound that is due at once", by(odd::sameSoundAgain), noError},
      {"a frame that every track needs", by(odd::sameFrameForAll), noError},
  });
  EXPECT_LT(mostMegabytes(), 1500);
}

}  // namespace lumenfold
