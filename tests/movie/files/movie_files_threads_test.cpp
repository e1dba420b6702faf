// Movie files that are read on the file worker's thread while a client works on them.
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <latch>

#include "support/temporary_folder.h"
#include "support/test_movies.h"

namespace lumenfold {
namespace {

/// Reads a file's beginning again and again until it is told to stop.
class RepeatedRead : FileParamBlock {
 public:
  explicit RepeatedRead(FileReference read) {
    file = read;
    completion = [](FileParamBlock* block) { static_cast<RepeatedRead*>(block)->goOn(); };
    start();
  }
  // Waits until a completion has seen the flag, because a read still under way would use the bytes
  // and block of an object that is gone. After a failed read the latch is already down, so the
  // wait ends at once and the result tells of the failure.
  ~RepeatedRead() {
    stops_ = true;
    stopped_.wait();
    EXPECT_EQ(result, noError);
  }

 private:
  void start() {
    std::int32_t count = sizeof bytes_;
    MovieFileReadAt(file, &count, bytes_, 0, this);
  }
  // Either starts the next read or lets the latch fall, so each object has one read under way at
  // most. The destructor may go on once the latch falls, so nothing is touched after it.
  void goOn() {
    if (stops_ || result != noError)
      stopped_.count_down();
    else
      start();
  }

  char bytes_[64];
  std::atomic<bool> stops_ = false;
  std::latch stopped_{1};
};

TEST(MovieFilesThreads, MoviesAreOpenedAndSavedWhileTheFileIsRead) {
  const MovieClientScope client;
  const TemporaryFolder folder;
  const FileSpec spec = folder.spec("a.mov");
  FileMovie made(spec);
  const Track track = addVideoTrack(made);
  std::int16_t id = movieInDataFork;
  ASSERT_EQ(MovieFileAddResource(made, made.file(), &id, nullptr), 0);

  FileReference reading = 0;
  ASSERT_EQ(MovieFileOpen(&spec, &reading, FilePermission::read), 0);
  {
    // Two read through a reference of their own, two through the movie's. The block ends first, so
    // no read outlives either.
    const RepeatedRead reads[] = {RepeatedRead(reading), RepeatedRead(reading),
                                  RepeatedRead(made.file()), RepeatedRead(made.file())};
    for (int round = 0; round < 20; ++round) {
      ASSERT_TRUE(openMovie(spec));
      TrackSetVolume(track, static_cast<std::int16_t>(round));
      ASSERT_EQ(MovieFileUpdateResource(made, made.file(), id, nullptr), 0);
    }
  }
  MovieFileClose(reading);
}

}  // namespace
}  // namespace lumenfold
