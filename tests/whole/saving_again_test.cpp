// Whatever way a movie got into a file, the next one to be saved there is the one that opens.

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include "frame/owned_handle.h"
#include "support/stand_ins.h"
#include "support/temporary_folder.h"
#include "support/test_movies.h"

namespace lumenfold {
namespace {

/// The id comes in with the one to ask for, and goes out with the one that the save tells.
struct Way {
  const char* name;
  std::int16_t id;
  ErrorCode (*save)(Movie, const FileSpec& to, std::int16_t* id, std::uint32_t flags);
};

ErrorCode saveInto(const FileSpec& to, auto save) {
  FileReference file = 0;
  ErrorCode error = MovieFileOpen(&to, &file, FilePermission::readWrite);
  if (!error) error = save(file);
  // The file is closed whatever the save did, and the save's error goes before that of closing.
  const ErrorCode closing = MovieFileClose(file);
  return error ? error : closing;
}

// The flags go no further here, so createDeletingFirst doesn't change this way of saving.
ErrorCode add(Movie movie, const FileSpec& to, std::int16_t* id, std::uint32_t) {
  const ErrorCode error = MovieFileCreate(
      &to, 0, 0, *id == movieInDataFork ? createWithoutResourceFork : 0, nullptr, nullptr);
  if (error) return error;
  return saveInto(to, [&](FileReference f) { return MovieFileAddResource(movie, f, id, nullptr); });
}

/// What is there, or else a new one.
ErrorCode update(Movie movie, const FileSpec& to, std::int16_t* id, std::uint32_t flags) {
  // 0 means that no save has told an id yet, so there is nothing to update.
  if (*id == 0) return add(movie, to, id, flags);
  return saveInto(to,
                  [&](FileReference f) { return MovieFileUpdateResource(movie, f, *id, nullptr); });
}

ErrorCode flattenToNew(Movie movie, const FileSpec& to, std::int16_t*, std::uint32_t flags) {
  // The new movie itself isn't needed, only the error. The id stays as it came, movieInDataFork by
  // the table below.
  const OwnedMovie made(MovieFlattenToNew(movie, flattenWithMovieAtom, &to, 0, 0, flags));
  return TakeMovieError();
}

ErrorCode flattenToFile(Movie movie, const FileSpec& to, std::int16_t* id, std::uint32_t flags) {
  MovieFlattenToFile(movie, 0, &to, 0, 0, flags, id, nullptr);
  return TakeMovieError();
}

// The choice is a template argument, so that each export is a plain function that fits Way::save.
template <ComponentReference Choice>
ErrorCode convert(Movie movie, const FileSpec& to, std::int16_t* id, std::uint32_t flags) {
  FileSpec file = to;
  return MovieConvertToFile(movie, nullptr, &file, 0, 0, 0, id, flags, Choice);
}

/// From a movie file of its own.
ErrorCode import(Movie movie, const FileSpec& to, std::int16_t* id, std::uint32_t flags) {
  // The movie is first saved beside the target, with an id of its own, so that the caller's id
  // still says which fork the import goes to.
  const FileSpec from(std::string(to.path()) + ".from.mov");
  std::int16_t fromId = movieInDataFork;
  const ErrorCode error = add(movie, from, &fromId, 0);
  return error ? error : ImportFileAsMovieFile(&from, &to, 0, 0, id, flags, 0, nullptr, 0);
}

// Only a mark in the table: saveTwice puts 0 in its place for a first save and the first save's id
// for a second.
constexpr std::int16_t asBefore = 1;  // the id that the save before has told
constexpr Way ways[] = {
    {"added to the data fork", movieInDataFork, add},
    {"added as a resource", 0, add},
    {"updated", asBefore, update},
    {"flattened into the data fork", movieInDataFork, flattenToNew},
    {"flattened into a resource", 0, flattenToFile},
    {"exported into the data fork", movieInDataFork, convert<exportAsMovie>},
    {"exported as a resource", 0, convert<exportAsMovie>},
    {"exported with its samples", 0, convert<exportAsSelfContainedMovie>},
    {"imported into the data fork", movieInDataFork, import},
    {"imported as a resource", 0, import},
};

OwnedMovie openById(const FileSpec& spec, std::int16_t id) {
  OwnedMovie movie;
  // Nothing is saved; this only borrows the opening and closing. An error leaves the movie empty,
  // which endsWith then finds wanting.
  saveInto(spec, [&](FileReference file) {
    return MovieNewFromFile(movie.place(), file, &id, nullptr, newMovieWithoutAsking, nullptr);
  });
  return movie;
}

/// Whether its last track has all these frames.
bool endsWith(Movie movie, const TestVideo& video) try {
  // The second movie may be the first with a track added behind, so the last one tells them apart.
  const Track track = MovieGetTrackByIndex(movie, MovieGetTrackCount(movie));
  for (int frame = 0; frame < video.frames; ++frame)
    if (sampleAt(track, frame * video.frameDuration) != frameBytes(video, frame)) return false;
  return movie != nullptr;
} catch (const std::runtime_error&) {
  return false;
}

// saveTwice saves one movie, opens it by the id told, saves a second to the same place and opens
// that. A save that fails has to leave the first movie there, under its old id.
class SavingAgain : public testing::Test {
 protected:
  /// The second movie is another one, or the first with more in it.
  static void saveTwice(const Way& one, const Way& two, bool overItsOwnFile, std::uint32_t flags,
                        bool renamed = false) {
    SCOPED_TRACE(testing::Message()
                 << one.name << ", then " << two.name
                 << (overItsOwnFile ? " over its own file" : "") << (renamed ? ", renamed" : ""));
    constexpr TestVideo first = {.frames = 3, .blue = 1}, second = {.frames = 5, .blue = 2};
    const TemporaryFolder folder;
    FileSpec spec = folder.spec("a.mov");
    std::int16_t firstId = one.id == asBefore ? 0 : one.id;
    {
      const FileMovie movie(folder.spec("one.mov"));
      addVideoTrack(movie, first);
      ASSERT_EQ(one.save(movie, spec, &firstId, 0), noError);
    }
    OwnedMovie movie = openById(spec, firstId);
    ASSERT_TRUE(endsWith(movie, first));

    std::optional<FileMovie> other;
    if (!overItsOwnFile) {
      // Let go, so that the file saved over isn't the source of this movie while it is open.
      movie.dispose();
      other.emplace(folder.spec("two.mov"));
    }
    addVideoTrack(other ? Movie(*other) : Movie(movie), second);
    if (renamed) {
      // Renamed while the movie is open, so the movie knows its file by a name that is no longer
      // right.
      std::filesystem::rename(folder.host("a.mov"), folder.host("b.mov"));
      spec = folder.spec("b.mov");
    }
    std::int16_t secondId = two.id == asBefore ? firstId : two.id;
    const ErrorCode error = two.save(other ? Movie(*other) : Movie(movie), spec, &secondId, flags);
    EXPECT_TRUE(error ? endsWith(openById(spec, firstId), first)
                      : endsWith(openById(spec, secondId), second));
    // Only one refusal is allowed: deleting first a file that the movie still takes its samples
    // from.
    EXPECT_TRUE(!error || (overItsOwnFile && flags)) << error;
  }

  struct Importer {};
  /// It stands for files that are movies already.
  const StandIn<Importer> movies{movieImporterType, "MOV "_4cc, importsFiles | importerByExtension};
  const MovieClientScope client;
};

TEST_F(SavingAgain, TheLastVersionOpensWhicheverWayEachWasSaved) {
  // Ten ways after ten, each over its own file and another's: 200 runs, and none may fail without
  // flags.
  for (const Way& one : ways)
    for (const Way& two : ways)
      for (const bool overItsOwnFile : {false, true}) saveTwice(one, two, overItsOwnFile, 0);
}

TEST_F(SavingAgain, AFileIsOnlyDeletedForAMovieThatCanDoWithoutIt) {
  // The flag goes to the second save alone; the first is always ways[0], into the data fork.
  for (const Way& two : ways) {
    for (const bool overItsOwnFile : {false, true})
      saveTwice(ways[0], two, overItsOwnFile, createDeletingFirst);
    if (two.save != import) saveTwice(ways[0], two, true, createDeletingFirst, true);
  }
}

}  // namespace
}  // namespace lumenfold
