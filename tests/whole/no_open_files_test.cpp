// For a moment the process can't open another file: what needs one is refused and hangs nobody, and
// afterwards it works.

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include "extension/echo.h"
#include "support/temporary_folder.h"
#include "support/test_movies.h"
#include "support/test_sounds.h"
#include "support/used_up_files.h"

namespace lumenfold {
namespace {

// Every call is made twice: first while no descriptor is free, then when there are some again. The
// second must work, so a failure may leave nothing behind, such as a half-made file or a
// remembered refusal, that spoils the next try.
TEST(AProcessWithoutFreeDescriptors, GetsLaterWhatItIsRefused) {
  const MovieClientScope client;
  const TemporaryFolder folder;
  const FileSpec film = folder.spec("film.mov"), resources = folder.spec("resources"),
                 made = folder.spec("made");
  {
    FileMovie movie(film);
    addVideoTrack(movie);
    addSoundTrack(movie);
    movie.save();
  }
  CreateResourceFileFromSpec(&resources, 0, 0, 0);

  const auto opens = [&](const FileSpec& file) {
    const OwnedMovie movie = openMovie(file, newMovieWithoutAsking);
    // A film counts as open only if its data can be read too: track 1 is the picture, and time 60
    // is its second frame.
    return movie && sampleAt(MovieGetTrackByIndex(movie, 1), 60) == frameBytes({}, 1);
  };
  struct Call {
    const char* name;
    std::function<bool()> works;
  };
  const Call calls[] = {
      {"a file",
       [&] {
         FileReference file = 0;
         return OpenFileSpecDataFork(&film, FilePermission::read, &file) == noError &&
                CloseFileRef(file) == noError;
       }},
      {"a new file",
       [&] {
         // Deleted again, so that the next call finds the name free.
         return CreateFileFromSpec(&made, 0, 0, 0) == noError && DeleteFileSpec(&made) == noError;
       }},
      {"a resource file",
       [&] {
         const ResourceFileRef file = OpenResourceFileFromSpec(&resources, FilePermission::read);
         if (file > 0) CloseResourceFile(file);
         return file > 0;
       }},
      {"a film", [&] { return opens(film); }},
      {"a flattened film",
       [&] {
         const OwnedMovie movie = openMovie(film, newMovieWithoutAsking);
         if (!movie) return false;
         // The movie this returns is let go at once, and the file is judged by opening it afresh.
         MovieDispose(
             MovieFlattenToNew(movie, flattenWithMovieAtom, &made, 0, 0, createDeletingFirst));
         return opens(made);
       }},
      {"a film that plays",
       [&] {
         const OwnedMovie movie = openMovie(film, newMovieWithoutAsking);
         if (!movie) return false;
         const platform::StoppedClock stopped;
         MovieStart(movie);
         // A track that can't get its samples may never let the movie finish, so its error ends
         // the loop too, and the call then counts as not working.
         while (!MovieIsDone(movie) && !MovieGetTrackIdleError(movie, 0)) {
           TaskMovies(movie, 0);
           DelayTicks(1, nullptr);
         }
         return MovieIsDone(movie);
       }},
      {"an extension",
       [] {
         const OwnedInstance echo(OpenFirstMatchingInstance("echo"_4cc, 0));
         CountedString text;
         return echo != 0 && EchoText(echo, CountedString("you"), text) == noError;
       }},
      {"a font",
       [] {
         constexpr std::int16_t rareSize = 47;
         SetPortTextSize(rareSize);
         return MeasureTextSpan("Text", 0, 4) > rareSize;
       }},
  };
  for (const Call& each : calls) {
    SCOPED_TRACE(each.name);
    {
      // Gone at the end of this block, before the second call. What the first one returns isn't
      // looked at: it only has to come back.
      const UsedUpFiles none;
      each.works();
    }
    EXPECT_TRUE(each.works());
  }
}

TEST(AProcessWithoutFreeDescriptors, SaysWhySamplesCannotBeCopied) {
  const MovieClientScope client;
  const TemporaryFolder folder;
  const FileSpec file = folder.spec("film.mov");
  {
    FileMovie made(file);
    addVideoTrack(made);
    made.save();
  }
  const OwnedMovie film = openMovie(file);
  const MemoryMovie copy;
  addTrack(copy, videoMediaType, 600, 8, 6, [&](Media media) {
    // The film is open already, and descriptors run out only for the copying itself, so the error
    // must come from there and reach the caller under its own name.
    const UsedUpFiles none;
    EXPECT_EQ(TrackInsertSegment(MovieGetTrackByIndex(film, 1), MediaGetTrack(media), 0, 600, 0),
              tooManyFilesError);
  });
}

}  // namespace
}  // namespace lumenfold
