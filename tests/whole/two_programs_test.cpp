// Two programs with the same files: what either was told to be saved is there in the end.

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include "frame/owned_handle.h"
#include "platform/system/folders.h"
#include "support/other_program.h"
#include "support/temporary_folder.h"
#include "support/test_movies.h"

namespace lumenfold {
namespace {

// Both counts must stay small: changes below 256, to fit the low byte that itemOf gives it, and
// below 1000, to keep the resource ids of the two programs apart.
constexpr int changes = 25, tracksEach = 8;

// The folder comes from OtherProgram, so the same helpers find the same files whether the test
// itself runs them or the program that it starts.
std::string sharedPath(const char* name) {
  return platform::windowsPath((OtherProgram::folder() / name).string());
}

// ---- Changes, told apart by who makes them -----------------------------------------------------

FourCharacterCode itemOf(int who, int change) {
  // The number of the program goes into the third character and the change into the fourth, so no
  // two items share a code. Change 24 of program 1 adds 0x118 to "pr00", which gives "pr1H".
  return "pr00"_4cc + static_cast<FourCharacterCode>(who << 8 | change);
}

// Each change is an item of its own, so the last writer can't hide a lost one: after both programs
// have run, all 50 codes must be found.
void setPreferences(int who) {
  for (int change = 0; change < changes; ++change) {
    OwnedHandle given;
    AtomContainerNew(given.place());
    AtomInsertChild(given, rootAtom, itemOf(who, change), 1, 0, 4, "data", nullptr);
    ASSERT_EQ(PreferencesSetItem(itemOf(who, change), given), 0);
  }
}

/// A file that the other program has saved meanwhile must be opened anew.
void addResources(int who) {
  const CountedString name(sharedPath("file"));
  // The error starts as the one that asks for another try, so each change is tried at least once
  // and repeated until noError, which is 0, ends the inner loop.
  for (int change = 0; change < changes; ++change)
    for (ErrorCode error = resourceMapReadOnlyError; error;) {
      const ResourceFileRef file = OpenResourceFileByName(name);
      ASSERT_GT(file, 0);
      // Ids run from 0 to 24 for program 0 and from 1000 to 1024 for program 1, so neither adds
      // what the other one has.
      AddResourceToCurrentFile(newHandle("data"), "TEST"_4cc,
                               static_cast<std::int16_t>(who * 1000 + change), CountedString());
      UpdateResourceFile(file);
      // The error is read before the file is closed, so that closing can't replace it. The check
      // comes after closing, because a failed ASSERT leaves the function at once.
      error = LastResourceError();
      CloseResourceFile(file);
      ASSERT_TRUE(error == noError || error == resourceMapReadOnlyError) << error;
    }
}

/// Each is written at once, some longer than they were, and the rest of the file stays as it is.
void writeResources(int who) {
  const CountedString name(sharedPath("file"));
  for (int change = 0; change < changes; ++change)
    for (ErrorCode error = resourceMapReadOnlyError; error;) {
      const ResourceFileRef file = OpenResourceFileByName(name);
      // The resource must exist already. It is loaded anew on each try, since the handle belongs
      // to the file that was opened in this round.
      const Handle resource =
          LoadResourceByIdInCurrentFile("WRIT"_4cc, static_cast<std::int16_t>(who * 1000 + change));
      ASSERT_TRUE(resource);
      // The lengths go 3, 4, 5 and round again, while only the first three bytes are set. Whoever
      // checks the contents must therefore compare no more than those three.
      ResizeHandle(resource, 3 + change % 3);
      std::memcpy(*resource, "new", 3);
      MarkResourceChanged(resource);
      WriteChangedResource(resource);
      error = LastResourceError();
      // The file is made read-only before it is closed, so that the outcome rests on
      // WriteChangedResource and not on an update at closing.
      SetResourceFileAttributes(file, resourceFileReadOnly);
      CloseResourceFile(file);
      ASSERT_TRUE(error == noError || error == resourceMapReadOnlyError) << error;
    }
}

// Adds one track without trying again, so the programs must take turns. The movie is read anew in
// each call and thus includes what was saved before.
void addTrackToMovie(std::uint8_t who) {
  const MovieClientScope client;
  const FileSpec spec(sharedPath("a.mov"));
  FileReference file = 0;
  ASSERT_EQ(MovieFileOpen(&spec, &file, FilePermission::readWrite), 0);
  const OwnedMovie movie = openMovie(spec);
  addVideoTrack(movie, {.blue = who});
  ASSERT_EQ(MovieFileUpdateResource(movie, file, movieInDataFork, nullptr), 0);
  MovieFileClose(file);
}

/// What the other program has saved meanwhile is not written over: the movie must be opened anew.
/// The file is open throughout, or only to read and to save.
void addTracksToMovie(const char* name, std::int16_t id, std::uint8_t who, bool keepsOpen) {
  const MovieClientScope client;
  const FileSpec spec(sharedPath(name));
  for (int track = 0; track < tracksEach; ++track)
    for (ErrorCode error = resourceMapReadOnlyError; error;) {
      // Both references belong to one try. In the program that doesn't keep the file open, held
      // stays 0.
      FileReference held = 0, file = 0;
      if (keepsOpen) MovieFileOpen(&spec, &held, FilePermission::readWrite);
      const OwnedMovie movie = openMovie(spec);
      ASSERT_TRUE(movie);
      // The shade of blue tells later who added the track. If saving is refused, the track goes
      // with this movie, and the next try adds it to a fresh one, so none is counted twice.
      addVideoTrack(movie, {.blue = who});
      ASSERT_EQ(MovieFileOpen(&spec, &file, FilePermission::readWrite), 0);
      error = MovieFileUpdateResource(movie, file, id, nullptr);
      MovieFileClose(file);
      MovieFileClose(held);
      ASSERT_TRUE(error == noError || error == resourceMapReadOnlyError) << error;
    }
}

// Program 1 holds the files open from before it reads until after it saves, and the other one
// doesn't, so both ways of working meet on the same file.
void addTracksToMovies(std::uint8_t who) {
  addTracksToMovie("data.mov", movieInDataFork, who, who == 1);
  addTracksToMovie("resource.mov", 128, who, who == 1);
}

// GoogleTest passes over tests with this prefix in an ordinary run. The tests below name them
// without it when they start the other program.
TEST(OtherProgram, DISABLED_AddsTracks) { addTracksToMovies(1); }
TEST(OtherProgram, DISABLED_Changes) {
  // Must come before the first preference is set, and must name the folder that the test uses, or
  // the programs would not share one file.
  platform::setPreferencesFolder(OtherProgram::folder().string());
  setPreferences(1);
  addResources(1);
  writeResources(1);
}
TEST(OtherProgram, DISABLED_AddsATrack) { addTrackToMovie(1); }

// ---- Tests -------------------------------------------------------------------------------------

TEST(TwoPrograms, ChangeResourcesAndPreferencesAtOnce) {
  const TemporaryFolder folder;
  platform::setPreferencesFolder(folder.host("").string());
  const CountedString name(folder.path("file"));
  CreateResourceFileByName(name);
  // Visits the ids that writeResources works out, 0 to 24 and 1000 to 1024. The two calculations
  // must stay alike.
  const auto forEachChange = [](auto use) {
    for (int who = 0; who < 2; ++who)
      for (int change = 0; change < changes; ++change)
        use(static_cast<std::int16_t>(who * 1000 + change));
  };
  // All resources to be rewritten are made before the other program starts, since writeResources
  // only changes what it finds.
  const ResourceFileRef made = OpenResourceFileByName(name);
  forEachChange([](std::int16_t id) {
    AddResourceToCurrentFile(newHandle("old"), "WRIT"_4cc, id, CountedString());
  });
  CloseResourceFile(made);
  OtherProgram other("Changes", folder);
  // The other program adds resources before it rewrites any, and here it is the other way round,
  // so that adding in one can meet rewriting in the other.
  setPreferences(0);
  writeResources(0);
  addResources(0);
  // Nothing is checked before the other program has ended, as its last changes could still be
  // missing.
  other.finish();
  const ResourceFileRef file = OpenResourceFileByName(name);
  forEachChange([](std::int16_t id) {
    EXPECT_EQ(contentsOf(LoadResourceByIdInCurrentFile("WRIT"_4cc, id)).substr(0, 3), "new") << id;
  });
  // Saving an outdated map over a newer one would drop resources, and the count would fall below
  // 50.
  EXPECT_EQ(CountResourcesOfTypeInCurrentFile("TEST"_4cc), 2 * changes);
  CloseResourceFile(file);
  for (int who = 0; who < 2; ++who)
    for (int change = 0; change < changes; ++change) {
      OwnedHandle copy;
      EXPECT_EQ(PreferencesGetItem(itemOf(who, change), copy.place()), 0);
      EXPECT_GT(contentsOf(copy).size(), 32u) << who << ' ' << change;
    }
}

TEST(TwoPrograms, ChangeMovieFilesAtOnce) {
  const MovieClientScope client;
  const TemporaryFolder folder;
  // The id also chooses how the file is made: 0 stands for a movie in the resource fork, and
  // anything else leaves that fork out.
  const std::pair<const char*, std::int16_t> files[] = {{"data.mov", movieInDataFork},
                                                        {"resource.mov", 0}};
  for (const auto& [name, id] : files) {
    FileMovie made(folder.spec(name), id == 0 ? 0 : createWithoutResourceFork);
    addVideoTrack(made);
    made.save(id);
  }
  OtherProgram other("AddsTracks", folder);
  // This program is 2 and the other one is 1, because blue 0 marks the track that was there at the
  // start.
  addTracksToMovies(2);
  other.finish();
  for (const auto& [name, id] : files) {
    SCOPED_TRACE(name);
    const OwnedMovie movie = openMovie(folder.spec(name));
    ASSERT_EQ(MovieGetTrackCount(movie), 1 + 2 * tracksEach);
    // Counts the tracks by their shade of blue. Each comparison adds 0 or 1, so the total of 17
    // has to divide into 1, 8 and 8.
    std::array<int, 3> tracksOf = {};
    for (int track = 1; track <= 1 + 2 * tracksEach; ++track)
      for (std::uint8_t who = 0; who < 3; ++who)
        tracksOf[who] +=
            sampleAt(MovieGetTrackByIndex(movie, track), 540) == frameBytes({.blue = who}, 9);
    EXPECT_EQ(tracksOf, (std::array{1, tracksEach, tracksEach}));
  }
}

TEST(TwoPrograms, ChangeAMovieFileInTurn) {
  const MovieClientScope client;
  const TemporaryFolder folder;
  const FileSpec spec = folder.spec("a.mov");
  {
    FileMovie made(spec);
    addVideoTrack(made);
    made.save();
  }
  FileReference held = 0;  // throughout
  ASSERT_EQ(MovieFileOpen(&spec, &held, FilePermission::readWrite), 0);
  for (int turn = 0; turn < 2; ++turn) {
    // The other program has ended before this one adds its track, so no save is refused and the
    // order of the tracks is certain.
    OtherProgram("AddsATrack", folder).finish();
    addTrackToMovie(2);
  }
  MovieFileClose(held);
  const OwnedMovie movie = openMovie(spec);
  ASSERT_EQ(MovieGetTrackCount(movie), 5);
  for (int track = 1; track <= 5; ++track) {
    // The first track is the original, even ones are the other program's and the later odd ones
    // are this program's: 0, 1, 2, 1, 2.
    const std::uint8_t blue = track == 1 ? 0 : track % 2 == 0 ? 1 : 2;
    EXPECT_EQ(sampleAt(MovieGetTrackByIndex(movie, track), 540), frameBytes({.blue = blue}, 9));
  }
}

}  // namespace
}  // namespace lumenfold
