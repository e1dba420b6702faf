/*
 * Saves movies into data forks, resource forks and handles, opens them again and checks that the
 * same pictures, sounds and notes come back, also when files were renamed, replaced, deleted or
 * filled up in between. Many tests make a film in the fixture's temporary folder, change its file
 * behind the movie's back, and then look at both the answers and the bytes on disk. SmallDisk and
 * the statvfs() at the end work together: while such an object is alive, the free space reported
 * is computed from its folder.
 */
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <sys/stat.h>
#include <sys/statvfs.h>

#include "frame/owned_handle.h"
#include "movie/files/lost_files.h"
#include "support/compiled_resources.h"
#include "support/plain_movie_reader.h"
#include "support/stored_atoms.h"
#include "support/temporary_folder.h"
#include "support/test_movies.h"
#include "support/used_up_files.h"

namespace lumenfold {
namespace {

using stored::atom;
using stored::longs;

// The question for a lost file is a global hook, so it is taken out for the length of each test
// and put back afterwards. A test that expects or forbids a question sets its own and need not
// clean up.
class MovieFiles : public testing::Test {
 protected:
  MovieFiles() { askForLostFile = nullptr; }
  ~MovieFiles() override { askForLostFile = askUserForLostFile; }

  // Video pictures last 60 units, so deleting 120 units at 60 removes pictures 1 and 2 and leaves
  // the track in two edits. expectFilled() relies on just this gap.
  static void fill(Movie movie) {
    TrackDeleteSegment(addVideoTrack(movie), 60, 120);
    addSoundTrack(movie);
    UserDataSetItem(MovieGetUserData(movie), "note", 4, "note"_4cc, 1);
  }

  static void expectFilled(Movie movie) {
    ASSERT_EQ(MovieGetTrackCount(movie), 2);
    const Track video = MovieGetTrackByIndex(movie, 1);
    EXPECT_EQ(TrackGetEditCount(video), 2);
    // The gap shifts what comes after it by two: time 0 shows picture 0, time 60 shows picture 3
    // and time 420 shows picture 9, the last.
    for (int i = 0; i < 8; ++i)
      EXPECT_EQ(sampleAt(video, 60 * i), frameBytes({}, i == 0 ? 0 : i + 2));
    // 300 of 600 units are half a second, which is frame 4000 of sound at 8000 frames a second.
    EXPECT_EQ(sampleAt(MovieGetTrackByIndex(movie, 2), 300), soundBytes(4000, 1));
    EXPECT_EQ(UserDataCountItems(MovieGetUserData(movie), "note"_4cc), 1);
  }

  // The note is the tests' handle on the size of the movie atom: each byte more or less in it
  // changes the atom by one, with the tracks left alone. Setting item 1 again replaces it.
  static void setNote(Movie movie, std::size_t size) {
    UserDataSetItem(MovieGetUserData(movie), std::string(size, 'x').data(), size, "note"_4cc, 1);
  }
  // A movie's note is copied into a handle that starts empty, so a length of 0 also stands for a
  // note that could not be read.
  static std::size_t noteSize(Movie movie) {
    const OwnedHandle note(AllocateHandle(0));
    UserDataGetItem(MovieGetUserData(movie), note, "note"_4cc, 1);
    return GetHandleLength(note);
  }

  std::string outline() const { return plain::top(folder.read("a.mov")).outline(); }
  // Makes a new locator at each call, owned by the caller. Passed as a temporary, it lasts until
  // the call that uses it is over.
  OwnedHandle locator() const {
    OwnedHandle made;
    MakeFileLocator(&spec, made.place(), false);
    return made;
  }
  // The caller closes what it gets. A failed opening is noted by the test but does not stop it, as
  // a fatal assertion may only stand in a function that returns nothing.
  FileReference openForWriting() const {
    FileReference file = 0;
    EXPECT_EQ(MovieFileOpen(&spec, &file, FilePermission::readWrite), 0);
    return file;
  }

  // Brings a fork to within room bytes of its limit of 0x7FFFFFFF without writing two gigabytes.
  static void leaveRoom(FileReference file, std::int32_t room = 1'000'000) {
    std::int32_t count = 4;
    // The four bytes start an atom for media data that is open-ended, so the length added below
    // counts as part of it and the fork can still be walked. The flush puts its header on disk
    // before the length is changed.
    ASSERT_EQ(MovieFileAppendMediaData(file, &count, "data", nullptr), noError);
    ASSERT_EQ(MovieFileFlush(file), noError);
    ASSERT_EQ(SetFileLength(file, 0x7FFFFFFF - room), noError);
  }

  /// "top.mov" has two tracks whose samples lie in "a.mov", and maybe one with samples of its own.
  void makeDependentMovie(bool withOwnSamples) {
    // The movie in "a.mov" is not saved, only its samples get there. The inserted 600 units cover
    // the whole sound, which is longer than the shortened video.
    FileMovie data(spec), top(folder.spec("top.mov"));
    fill(data);
    ASSERT_EQ(MovieInsertSegment(data, top, 0, 600, 0), 0);
    if (withOwnSamples) addVideoTrack(top);
    top.save();
  }

  const MovieClientScope client;
  const TemporaryFolder folder;
  const FileSpec spec = folder.spec("a.mov");
};

/// While one is alive, disks tell what they would have left if they held this folder alone.
struct SmallDisk {
  // Registers itself as the one disk that statvfs() asks. There is a single slot, so two must not
  // be alive together, and copying is forbidden because the copy's end would clear the slot for
  // the original.
  SmallDisk(const TemporaryFolder& folder, std::int64_t room) : size(room), holds(&folder) {
    present = this;
  }
  ~SmallDisk() { present = nullptr; }
  SmallDisk(const SmallDisk&) = delete;

  // Counts blocks in use, which stat() tells in units of 512 bytes, rather than file lengths, so
  // that the holes of a sparse file cost nothing. Files that vanish during the walk are skipped.
  // The result is negative once more is taken than the disk holds.
  std::int64_t left() const {
    std::int64_t taken = 0;
    for (const auto& each : std::filesystem::directory_iterator(holds->host("")))
      if (struct stat status; stat(each.path().c_str(), &status) == 0)
        taken += status.st_blocks * 512;
    return size - taken;
  }

  const std::int64_t size;
  const TemporaryFolder* const holds;
  static inline const SmallDisk* present = nullptr;
};

/// Leaves so little memory free that a movie atom isn't read at once.
OwnedHandle takeNearlyAllMemory() {
  // Memory stays short just as long as the caller keeps this handle.
  return OwnedHandle(AllocateHandle(GetFreeMemoryBytes() - 200'000));
}

TEST_F(MovieFiles, ASavedMovieComesBackEveryWayWholeOrInPieces) {
  for (const std::int16_t place : {std::int16_t{0}, movieInDataFork}) {
    FileMovie made(spec, 0);
    fill(made);
    // With a note of this size the movie atom is over 100,000 bytes, which is what makes the
    // scarce memory below matter.
    setNote(made, 100'000);
    made.save(place);
    EXPECT_FALSE(MovieHasChanged(made));
    const OwnedHandle written(AllocateHandle(0));
    ASSERT_EQ(MovieWriteToHandle(made, written), 0);
    made.dispose();

    for (const bool streams : {false, true}) {
      SCOPED_TRACE(testing::Message() << place << ' ' << streams);
      // Made first in the pass, so memory is short for each of the ways of opening that follow.
      // Without streaming the handle is empty and takes nothing.
      const OwnedHandle ballast = streams ? takeNearlyAllMemory() : OwnedHandle();
      expectFilled(openMovie(spec, newMovieActive));
      OwnedMovie movie;
      std::int16_t id = 0;
      ASSERT_EQ(MovieNewFromDataRef(movie.place(), 0, &id, locator(), fileReferenceType), 0);
      // An id of 0 asks for the first movie in the file, and the call reports where it found one.
      EXPECT_EQ(id, place == 0 ? 128 : movieInDataFork);
      expectFilled(movie);
      // Starts as 1 so that the 0 expected below proves that the call wrote its answer.
      std::uint8_t changed = 1;
      ASSERT_EQ(MovieNewFromHandle(movie.place(), written, 0, &changed), 0);
      EXPECT_FALSE(changed);
      expectFilled(movie);

      // Static because the lambda has to become a plain function pointer and so can capture
      // nothing. It is set to 0 by hand in each pass, since a static is initialized only once.
      static int reads;
      reads = 0;
      const auto read = [](std::int32_t offset, std::int32_t count, void* to, Word from) {
        ++reads;
        contentsOf(fromWord<Handle>(from)).copy(static_cast<char*>(to), count, offset);
        return noError;
      };
      ASSERT_EQ(MovieNewFromReadProc(movie.place(), 0, nullptr, read, toWord<Handle>(written),
                                     nullptr, 0),
                0);
      // An atom that fits into memory comes with two reads at most; more of them show that it was
      // read in pieces.
      EXPECT_EQ(reads > 2, streams);
      expectFilled(movie);
    }
  }
}

TEST_F(MovieFiles, AFileTakesTheSamplesAlongThatLieInAHandleOfTheClients) {
  // These bytes are added to the handle behind the samples and belong to none of them. The saved
  // fork must stay smaller than this, so copying the whole handle would be noticed.
  constexpr int unused = 1'000'000;
  for (const std::string name : {"", "\x04name"})
    for (const std::int16_t place : {movieInDataFork, std::int16_t{128}})
      for (const bool isPasted : {false, true}) {
        SCOPED_TRACE(testing::Message() << name << ' ' << place << ' ' << isPasted);
        FileMovie made(spec, place == 128 ? 0 : createWithoutResourceFork);
        OwnedHandle data(AllocateHandle(0));
        // The reference holds the handle itself, followed by nothing or by a name whose first byte
        // is its length, 4.
        const TestHandle reference(bytesOfValue(Handle(data)) + name);
        ASSERT_EQ(MovieSetDefaultDataRef(made, reference, handleReferenceType), 0);
        fill(made);
        // Has to follow fill(), which appends the samples to the end of the handle.
        ResizeHandle(data, GetHandleLength(data) + unused);
        if (isPasted) {
          const OwnedHandle piece(AllocateHandle(0));
          // Writing to a handle keeps the references as they are, so the piece has tables but no
          // samples. The movie made from it must still find them in the client's handle.
          ASSERT_EQ(MovieWriteToHandle(made, piece), 0);
          EXPECT_LT(GetHandleLength(piece), 5000);  // in this process the handle is enough
          ASSERT_EQ(MovieNewFromHandle(made.place(), piece, 0, nullptr), 0);
        }
        made.save(place);
        // Frees the handle before the file is opened, so that the samples can come only from
        // there.
        data = {};
        made.dispose();
        EXPECT_LT(folder.read(place == 128 ? "a.mov.#Res" : "a.mov").size(), unused);

        OwnedMovie movie = openMovie(spec);
        expectFilled(movie);
        const FileReference file = openForWriting();
        // Saving a movie again whose samples were already taken along must not lose or misplace
        // them.
        EXPECT_EQ(MovieFileUpdateResource(movie, file, place, nullptr), 0);
        MovieFileClose(file);
        expectFilled(openMovie(spec));
      }
}

TEST_F(MovieFiles, AFileTakesAlsoSamplesAlongWithinWhichOthersLie) {
  // The second sample is the single byte "c" at offset 2, inside the first one, which covers all
  // 8. Copying has to keep the long sample in one piece instead of cutting it where the short one
  // begins or ends.
  OwnedHandle data(newHandle("abcdefgh"));
  const TestHandle reference(bytesOfValue(Handle(data))),
      description(bytesOfValue(SampleDescription{16}));
  FileMovie made(spec);
  ASSERT_EQ(MovieSetDefaultDataRef(made, reference, handleReferenceType), 0);
  addTrack(made, genericMediaType, 600, 0, 0, [&](Media media) {
    for (const auto& [offset, size] : {std::pair{0, 8}, {2, 1}})
      EXPECT_EQ(MediaAddSampleReference(media, offset, size, 1, description, 1, 0, nullptr), 0);
  });
  made.save();
  made.dispose();
  data = {};
  const OwnedMovie movie = openMovie(spec);
  EXPECT_EQ(sampleAt(MovieGetTrackByIndex(movie, 1), 0), "abcdefgh");
}

TEST_F(MovieFiles, ATrackWithoutMediaDisturbsNoOther) {
  FileMovie made(spec);
  addVideoTrack(made);
  // A track without media has no handler and no data reference. Opening the movie and giving it
  // time must both pass it over without an error.
  MovieNewTrack(made, 0, 0, 0);
  made.save();
  ErrorCode error = noError;
  const OwnedMovie movie = openMovie(spec, newMovieActive, &error);
  EXPECT_EQ(error, noError);
  EXPECT_EQ(MovieGetTrackCount(movie), 2);
  TaskMovies(movie, 0);
  EXPECT_EQ(TakeMovieError(), noError);
}

TEST_F(MovieFiles, AWholeFileInAHandleOpensWithItsSamples) {
  // The file is two samples of four bytes with a movie atom behind them, so time 60 shows the
  // second, "bbbb". The reference makes the handle the place where both atom and samples are
  // looked for.
  const OwnedHandle data(newHandle(stored::videoFile("aaaabbbb"))),
      reference(newHandleReference(data));
  OwnedMovie movie;
  ASSERT_EQ(MovieNewFromDataRef(movie.place(), 0, nullptr, reference, handleReferenceType), 0);
  EXPECT_EQ(sampleAt(MovieGetTrackByIndex(movie, 1), 60), "bbbb");
}

TEST_F(MovieFiles, AnAtomOpensWhereItLiesAlsoAfterItWasGivenUp) {
  const std::string bytes = stored::videoFile("aaaabbbb");
  // The sample atom takes 8 bytes of header and 8 of samples, so the movie atom begins at 16.
  // Offset 0 therefore has no movie, and -1 means the current position, which is set to 16 for it.
  constexpr std::int32_t start = 16;
  folder.write("a.mov", bytes);
  const FileReference file = openForWriting();
  OwnedMovie movie;
  EXPECT_EQ(MovieNewFromDataForkAt(movie.place(), file, 0, 0, nullptr), noMovieFoundError);
  SetFilePosition(file, fromStart, start);
  EXPECT_EQ(MovieNewFromDataForkAt(movie.place(), file, -1, 0, nullptr), 0);
  // Overwrites the type of the movie atom, which stands 4 bytes behind its size. Told the place
  // and the size, the call below opens the atom all the same, without looking for "moov".
  MovieFileFlushAndWrite(file, 4, "free", start + 4, nullptr);
  ASSERT_EQ(MovieNewFromDataForkAtom(movie.place(), locator(), file, start, bytes.size() - start, 0,
                                     nullptr),
            0);
  EXPECT_EQ(sampleAt(MovieGetTrackByIndex(movie, 1), 60), "bbbb");
  MovieFileClose(file);
}

TEST_F(MovieFiles, OpeningADocumentRegistersNoCodeOfItsOwn) {
  // The movie is the smallest that opens: a header of 108 bytes, 8 for size and type and 25 longs,
  // inside a movie atom of 116. It has a time scale of 600 and no tracks.
  const CompiledResources document(R"(
      component 128 { kind 'test' 'evil' 'mine' entry "Run" }
      data 'moov' 128 { longs 116 'moov' 108 'mvhd' 0 0 0 600 0 0 0 0 0
                        0x10000 0 0 0 0x10000 0 0 0 0x40000000 0 0 0 0 0 0 1 })");
  OwnedMovie movie;
  const ComponentDescription wanted = {"test"_4cc};
  ASSERT_EQ(MovieNewFromFile(movie.place(), document.file(), nullptr, nullptr, 0, nullptr), 0);
  // The movie opened, yet the component next to it in the same file must not be found. Otherwise
  // looking at a document would be enough to have its code run.
  EXPECT_EQ(CountMatchingComponents(&wanted), 0);
  ASSERT_EQ(MovieNewFromHandle(movie.place(), LoadResourceById(movieResourceType, 128), 0, nullptr),
            0);
  EXPECT_EQ(CountMatchingComponents(&wanted), 0);
  // A client that trusts the file says so.
  EXPECT_EQ(RegisterComponentResourceFile(document.file(), 0), 1);
  // Registrations last longer than a test, so this one is taken back.
  EXPECT_EQ(DestroyComponentEntry(FindNextMatchingComponent(0, &wanted)), 0);
}

TEST_F(MovieFiles, ResourcesAreNumberedUpdatedAndRemoved) {
  FileMovie made(spec, 0);
  fill(made);
  std::int16_t id = 0;
  for (const int expected : {128, 129}) {
    // The parentheses set id to 0 before its address is passed, so each call picks a free number
    // itself: 128 first, then 129.
    ASSERT_EQ(MovieFileAddResource(made, made.file(), &(id = 0), CountedString("First")), 0);
    EXPECT_EQ(id, expected);
  }
  // Grows the resource and then shrinks it to a note of one byte, with the file opened anew each
  // time, so that stale bytes or a stale length would show.
  for (const std::size_t size : {3000, 1}) {
    setNote(made, size);
    ASSERT_EQ(MovieFileUpdateResource(made, made.file(), 128, CountedString("Second")), 0);
    EXPECT_EQ(noteSize(openMovie(spec)), size);
  }
  OwnedMovie movie;
  CountedString name;
  // Asked for 0, it gives the first movie, 128, under the name that the updates gave it. The id
  // stays 128, so that the last call below asks for what has been removed by then and must not
  // fall back to 129.
  ASSERT_EQ(MovieNewFromFile(movie.place(), made.file(), &(id = 0), name, 0, nullptr), 0);
  EXPECT_EQ(name.view(), "Second");
  EXPECT_EQ(MovieFileRemoveResource(made.file(), 128), 0);
  EXPECT_EQ(MovieFileRemoveResource(made.file(), 128), resourceNotFoundError);
  EXPECT_EQ(MovieNewFromFile(movie.place(), made.file(), &id, name, 0, nullptr),
            resourceNotFoundError);
}

TEST_F(MovieFiles, AnUpdateInTheDataForkUsesTheRoomThatThereIs) {
  FileMovie made(spec);
  fill(made);
  setNote(made, 100);
  made.save();
  const FileReference file = openForWriting();
  // The place of the first atom has room for a note of 100. With 92, the 8 bytes left over are
  // just the header of a free atom. With 95 there are 5, too few for one, so the movie moves to
  // the end and its old place becomes free. With 200 it moves on again, and with 10 it returns to
  // the room in front.
  const std::pair<std::size_t, const char*> steps[] = {
      {100, "mdat moov mdat"},
      {92, "mdat moov free mdat"},
      {88, "mdat moov free mdat"},
      {95, "mdat free free mdat moov mdat"},
      {200, "mdat free free mdat free mdat moov free mdat"},
      {10, "mdat moov free free free mdat"}};
  for (const auto& [size, atoms] : steps) {
    setNote(made, size);
    ASSERT_EQ(MovieFileUpdateResource(made, file, movieInDataFork, nullptr), 0);
    EXPECT_EQ(outline(), atoms);
    EXPECT_EQ(noteSize(openMovie(spec)), size);
  }
  std::int16_t id = 128;
  EXPECT_EQ(MovieFileAddResource(made, file, &id, nullptr), resourceNotAddedError);
  EXPECT_EQ(MovieWriteAtomsToDataFork(made, file, 0, 1100), diskFullError);
  MovieFileClose(file);
}

// Each round lets a later file call of the update fail, until one runs through without reaching
// the failing call. That covers a failure at every step, however many there are.
TEST_F(MovieFiles, AFailedUpdateLeavesAWholeMovie) {
  bool failed = true;
  for (int call = 1; failed; ++call) {
    FileMovie made(spec);
    fill(made);
    setNote(made, 100);
    made.save();
    setNote(made, 50);  // it fits where the old one is
    const FileReference file = openForWriting();
    // Counting starts here, so neither making the film nor reopening it is affected; failures are
    // off again before the file is closed.
    platform::failFileCall(call, EIO);
    const ErrorCode error = MovieFileUpdateResource(made, file, movieInDataFork, nullptr);
    failed = platform::stopFailingFileCalls();
    MovieFileClose(file);
    const OwnedMovie movie = openMovie(spec);
    expectFilled(movie);
    // Three outcomes will do: the new note, with or without an error, or the old one with an
    // error. The old one without an error would be a lost change that nobody is told of.
    EXPECT_TRUE(noteSize(movie) == 50 || (error && noteSize(movie) == 100)) << call;
  }
}

// Two failures follow each other on the same open file, so that whatever the library remembers
// about its layout must stay right. The notes of 120 and 100 differ in size from the one before,
// which makes the room needed change between tries.
TEST_F(MovieFiles, AMovieCanBeSavedAfterSeveralFailures) {
  bool failed = true;
  for (int call = 1; failed; ++call) {
    FileMovie made(spec);
    fill(made);
    made.save();
    const FileReference file = openForWriting();
    const auto update = [&](int note) {
      setNote(made, note);
      return MovieFileUpdateResource(made, file, movieInDataFork, nullptr);
    };
    EXPECT_EQ(update(100), 0);
    for (const int note : {120, 100}) {
      platform::failFileCall(call, EIO);
      update(note);
      // Holds the answer of the last update only, so the loop ends when that one got through
      // untouched.
      failed = platform::stopFailingFileCalls();
    }
    // With failures off, saving must work again, however the ones before it ended.
    EXPECT_EQ(update(90), 0) << call;
    MovieFileClose(file);
    EXPECT_EQ(noteSize(openMovie(spec)), 90) << call;
  }
}

TEST_F(MovieFiles, AFileStaysSmallWhenItsMovieGrowsAndIsSavedOften) {
  // Run twice, since updating a movie and adding one to a data fork are different calls that both
  // have to reuse old room.
  const auto saveEachEntry = [&](auto save) {
    FileMovie made(spec);
    made.save();
    const FileReference file = openForWriting();
    constexpr int entries = 200, entrySize = 60;
    // The last note has 200 x 60 = 12,000 bytes, and the limit is five times that, 60,000. Leaving
    // every older movie in the file would take 60 x (1 + 2 + ... + 200) = 1,206,000 bytes for the
    // notes alone.
    for (int entry = 1; entry <= entries; ++entry) {
      std::int32_t count = 4;  // of samples, between which each movie would leave its room
      ASSERT_EQ(MovieFileAppendMediaData(file, &count, "data", nullptr), noError);
      setNote(made, entry * entrySize);
      ASSERT_EQ(save(made, file), 0);
    }
    MovieFileClose(file);
    EXPECT_EQ(noteSize(openMovie(spec)), entries * entrySize);
    EXPECT_LT(folder.read("a.mov").size(), 5 * entries * entrySize);
  };
  saveEachEntry([](Movie movie, FileReference file) {
    return MovieFileUpdateResource(movie, file, movieInDataFork, nullptr);
  });
  saveEachEntry([](Movie movie, FileReference file) {
    std::int16_t id = movieInDataFork;
    return MovieFileAddResource(movie, file, &id, nullptr);
  });
}

TEST_F(MovieFiles, ASmallerMovieIsSavedAfterOneThatWasTooLargeForItsResource) {
  FileMovie made(spec, 0);
  made.save(128);
  const FileReference file = openForWriting();
  // The first size is refused. The failure must leave nothing behind, in memory or in the fork,
  // that keeps the small movie from being saved next.
  for (const auto& [size, expected] : {std::pair{20'000'000, endOfFileError}, {10, noError}}) {
    setNote(made, size);
    EXPECT_EQ(MovieFileUpdateResource(made, file, 128, nullptr), expected);
  }
  MovieFileClose(file);
  EXPECT_EQ(noteSize(openMovie(spec)), 10);
}

TEST_F(MovieFiles, AFileIsNotDeletedForAnOpenFilmWhileOneWithSamplesThereIsChanged) {
  const auto make = [&] {
    FileMovie made(spec);  // whatever films of the older file are open
    fill(made);
    made.save();
  };
  make();
  FileReference file = 0;
  // Asks for the old file to be deleted first. That is harmless to a movie which can be opened
  // again, but not to one with unsaved changes whose samples lie in that file.
  const auto createForOpenFilm = [&] {
    return MovieFileCreate(&spec, 0, 0,
                           createDeletingFirst | createWithoutMovie | createWithoutResourceFork,
                           &file, nullptr);
  };
  {
    // The change is made in memory only. The refusal must come before the deletion, so the file
    // still opens as it was; then make() replaces it while the changed film is still open.
    const OwnedMovie film = openMovie(spec);
    MovieDeleteSegment(film, 0, 60);
    EXPECT_EQ(createForOpenFilm(), fileInUseError);
    expectFilled(openMovie(spec));
    make();
  }
  // The changed film is gone with its block, and this one has nothing to lose, so the same call
  // now succeeds.
  const OwnedMovie unchanged = openMovie(spec);
  EXPECT_EQ(createForOpenFilm(), noError);
  MovieFileClose(file);
}

TEST_F(MovieFiles, AFilmThatWasReplacedDoesNotDestroyTheNewOne) {
  for (const std::uint32_t flags : {0u, newMovieActive})
    for (const std::int16_t place : {movieInDataFork, std::int16_t{128}}) {
      SCOPED_TRACE(testing::Message() << flags << ' ' << place);
      const FileSpec edition = folder.spec("new.mov");
      {
        // The older film has one track and the edition that replaces it has the content of fill(),
        // so expectFilled() can tell them apart.
        FileMovie old(spec, place == 128 ? 0 : createWithoutResourceFork);
        addVideoTrack(old);
        old.save(place);
        FileMovie made(edition);
        fill(made);
        made.save();
      }
      const OwnedMovie old = openMovie(spec, flags);
      // Puts another file under the same name while the old movie is open. Only the data fork is
      // replaced; with place 128 the old resource file stays beside it, which is why the movie is
      // read from the data fork below.
      std::filesystem::rename(folder.host("new.mov"), folder.host("a.mov"));
      const std::string before = folder.read("a.mov");
      // New samples would go into a file that is no longer the film's own. The comparison after it
      // shows that the attempt wrote nothing, not even a header.
      EXPECT_ANY_THROW(addVideoTrack(old, {.blue = 9}));
      EXPECT_EQ(folder.read("a.mov"), before);
      const FileReference file = openForWriting();
      EXPECT_EQ(MovieFileUpdateResource(old, file, place, nullptr), resourceMapReadOnlyError);
      MovieFileClose(file);
      OwnedMovie movie;
      ASSERT_EQ(MovieNewFromDataFork(movie.place(), &spec, 0, nullptr), 0);
      expectFilled(movie);
    }
}

TEST_F(MovieFiles, AFilmThatWasReplacedShowsNothingOfTheNewOne) {
  const auto make = [](const FileSpec& file, std::uint8_t blue) {
    FileMovie made(file);
    addVideoTrack(made, {.blue = blue});
    made.save();
  };
  // An active film keeps its file open and can read it on after the name was given to another. An
  // inactive one would have to open it by name, finds the wrong file there, and must report that
  // instead of showing its pictures.
  for (const bool isActive : {false, true}) {
    SCOPED_TRACE(isActive);
    make(spec, 1);
    make(folder.spec("scratch.mov"), 2);
    make(folder.spec("new.mov"), 3);
    const OwnedMovie film = openMovie(spec, isActive ? newMovieActive : 0);
    // The film shows "a.mov" up to 600 and the clip from "scratch.mov" after that. Only the first
    // file is replaced, so time 660, picture 1 of the clip, must be right in both rounds.
    ASSERT_EQ(MovieInsertSegment(openMovie(folder.spec("scratch.mov")), film, 0, 600, 600), 0);
    std::filesystem::rename(folder.host("new.mov"), folder.host("a.mov"));

    const Track track = MovieGetTrackByIndex(film, 1);
    const ErrorCode expected = isActive ? noError : changedMeanwhileError;
    const TestHandle data;
    EXPECT_EQ(MediaGetSample(TrackGetMedia(track), data, 0, nullptr, 60, nullptr, nullptr, nullptr,
                             nullptr, 1, nullptr, nullptr),
              expected);
    if (isActive) {
      EXPECT_EQ(data.bytes(), frameBytes({.blue = 1}, 1));
    }
    EXPECT_EQ(sampleAt(track, 660), frameBytes({.blue = 2}, 1));
    const FileSpec flat = folder.spec("flat.mov");
    // Flattening needs the samples of both files, so it succeeds only where the replaced one is
    // still open.
    const OwnedMovie copy(MovieFlattenToNew(film, 0, &flat, 0, 0, createDeletingFirst));
    EXPECT_EQ(TakeMovieError(), expected);
    EXPECT_EQ(copy != nullptr, isActive);
  }
}

TEST_F(MovieFiles, AReplacedClipIsNotTakenForTheOneThatAFilmStillReads) {
  // Each call puts a new film under the same name, so the second clip has the same path as the
  // first but other pictures.
  const auto open = [&](std::uint8_t blue, std::int16_t width) {
    FileMovie made(folder.spec("new.mov"));
    addVideoTrack(made, {.width = width, .blue = blue});
    addSoundTrack(made);
    made.save();
    std::filesystem::rename(folder.host("new.mov"), folder.host("a.mov"));
    return openMovie(spec);
  };
  for (const std::int16_t width : {8, 16}) {  // of another width, pictures get a track of their own
    SCOPED_TRACE(width);
    // The film is active and holds the first file open, while the name soon leads to the second.
    // Inserting must notice this; to treat both as one file would show old pictures for new ones.
    const OwnedMovie film(MovieNew(newMovieActive)), old = open(1, 8);
    ASSERT_EQ(MovieInsertSegment(old, film, 0, 600, 0), 0);
    const OwnedMovie clip = open(2, width);
    EXPECT_EQ(MovieInsertSegment(clip, film, 0, 600, 600), changedMeanwhileError);
    // The refused insertion must leave nothing half done: there are still the one video and the
    // one sound track, at the old length.
    EXPECT_EQ(MovieGetTrackCount(film), 2);
    EXPECT_EQ(MovieGetDuration(film), 600);

    // What the film has of the old one can still be copied within it.
    MovieSetSelection(film, 60, 120);
    const OwnedMovie piece(MovieCopySelection(film));
    MovieSetSelection(film, 600, 0);
    EXPECT_EQ(MoviePaste(film, piece), 0);
    EXPECT_EQ(sampleAt(MovieGetTrackByIndex(film, 1), 660), frameBytes({.blue = 1}, 2));
  }
}

TEST_F(MovieFiles, AFilmThatWasReplacedTakesNoSceneOfItsNewVersion) {
  const auto make = [](const FileSpec& file, const TestVideo& video) {
    FileMovie made(file);
    addVideoTrack(made, video);
    made.save();
  };
  for (const std::int16_t width : {8, 16})  // of another width, pictures get a track of their own
    for (const std::uint32_t flags : {0u, newMovieActive}) {
      SCOPED_TRACE(testing::Message() << width << ' ' << flags);
      make(spec, {.blue = 1});
      make(folder.spec("new.mov"), {.width = width, .blue = 2});
      const OwnedMovie film = openMovie(spec, flags);
      std::filesystem::rename(folder.host("new.mov"), folder.host("a.mov"));
      const OwnedMovie newer = openMovie(spec);
      const Track track = MovieGetTrackByIndex(film, 1), scene = MovieGetTrackByIndex(newer, 1);
      // Three ways lead from one movie into another: a segment, all tracks, or one track's
      // segment. Each has to refuse, because film and newer name the same path for different
      // files, and each must leave the film as it was.
      EXPECT_EQ(MovieInsertSegment(newer, film, 0, 600, 600), changedMeanwhileError);
      EXPECT_EQ(MovieAddTracksFrom(film, newer), changedMeanwhileError);
      EXPECT_EQ(TrackInsertSegment(scene, track, 0, 600, 600), changedMeanwhileError);
      EXPECT_EQ(MovieGetTrackCount(film), 1);
      EXPECT_EQ(MovieGetDuration(film), 600);

      const FileSpec flat = folder.spec("flat.mov");
      // Flattened, the new version lies under a name of its own. Then nothing can be mixed up and
      // its scene is accepted.
      const OwnedMovie copy(
          MovieFlattenToNew(newer, flattenWithMovieAtom, &flat, 0, 0, createDeletingFirst));
      EXPECT_EQ(MovieInsertSegment(copy, film, 0, 600, 600), 0);
      // Pictures of the same width join the track that is there. Those 16 wide get track 2, with
      // nothing before 600.
      EXPECT_EQ(sampleAt(MovieGetTrackByIndex(film, width == 8 ? 1 : 2), 660),
                frameBytes({.width = width, .blue = 2}, 1));
    }
}

TEST_F(MovieFiles, FurtherClipsGoIntoAnActiveFilmWithoutAFileToSpare) {
  const OwnedMovie film(MovieNew(newMovieActive));
  // Takes up the files that the process may still open. It is made in the second round only, after
  // the clip was opened, so the insertion is all that has to do without.
  std::optional<UsedUpFiles> none;
  for (const char* const name : {"a.mov", "b.mov"}) {
    FileMovie made(folder.spec(name));
    addVideoTrack(made);
    made.save();
    const OwnedMovie clip = openMovie(folder.spec(name));
    if (MovieGetTrackCount(film) > 0) none.emplace();
    EXPECT_EQ(MovieInsertSegment(clip, film, 0, 600, 0), 0);
  }
  EXPECT_EQ(MovieGetDuration(film), 1200);
}

TEST_F(MovieFiles, AFilmThatWasMovedIsSavedAndADeletedOneIsRefused) {
  // In both rounds the file is open when its name goes away. Moved, it is still on the disk and
  // can be saved into; deleted, whatever is written would vanish when it is closed, so saving has
  // to fail.
  for (const bool isMoved : {true, false}) {
    SCOPED_TRACE(isMoved);
    FileMovie film(spec, createWithoutResourceFork);
    addVideoTrack(film);
    film.save(movieInDataFork);
    const FileReference file = openForWriting();
    // Removes what the round before left under this name; in the first there is nothing to remove.
    std::filesystem::remove(folder.host("away"));
    std::filesystem::rename(folder.host("a.mov"), folder.host("away"));
    if (!isMoved) std::filesystem::remove(folder.host("away"));
    EXPECT_EQ(MovieFileUpdateResource(film, file, movieInDataFork, nullptr),
              isMoved ? noError : resourceMapReadOnlyError);
    MovieFileClose(file);
  }
}

TEST_F(MovieFiles, AFilmWhoseFolderWasRenamedTakesItsSamplesAlong) {
  // The film has a track from a file beside it and one of its own, and the whole folder is
  // renamed. What appears under the old path then differs by case, and none of it may be taken for
  // the film's files.
  const auto host = [&](const char* name) { return folder.host(name); };
  const struct {
    const char* name;
    std::function<void()> happens;
  } cases[] = {{"nothing", [] {}},
               {"a copy", [&] { std::filesystem::copy(host("new"), host("old")); }},
               {"another film", [&] {
                  // Its blue of 99 is used nowhere else, so a picture taken from the wrong film
                  // would be noticed.
                  std::filesystem::create_directory(host("old"));
                  FileMovie other(folder.spec("old/a.mov"));
                  addVideoTrack(other, {.blue = 99});
                  other.save();
                }}};
  for (const std::int16_t place : {movieInDataFork, std::int16_t{128}})
    for (const auto& each : cases) {
      SCOPED_TRACE(testing::Message() << place << ", then there: " << each.name);
      std::filesystem::create_directory(host("old"));
      {
        FileMovie data(folder.spec("old/data.mov")),
            film(folder.spec("old/a.mov"), place == 128 ? 0 : createWithoutResourceFork);
        addVideoTrack(data, {.blue = 0});
        ASSERT_EQ(MovieInsertSegment(data, film, 0, 600, 0), 0);
        addVideoTrack(film, {.blue = 1});
        film.save(place);
      }
      const OwnedMovie film = openMovie(folder.spec("old/a.mov"));
      std::filesystem::rename(host("old"), host("new"));
      each.happens();
      const FileSpec renamed = folder.spec("new/a.mov");
      // The first pass saves the film as it is; the other two add a track before saving. Track n
      // has a blue of n - 1, from 0 in the file beside it to 3 in the last one added.
      for (int tracks = 2; tracks < 5; ++tracks) {
        if (tracks > 2) addVideoTrack(film, {.blue = std::uint8_t(tracks - 1)});
        FileReference file = 0;
        ASSERT_EQ(MovieFileOpen(&renamed, &file, FilePermission::readWrite), 0);
        EXPECT_EQ(MovieFileUpdateResource(film, file, place, nullptr), 0);
        EXPECT_EQ(MovieFileClose(file), 0);
      }
      // Removes whatever stands at the old path, so that a reference still leading there has
      // nothing to show.
      std::filesystem::remove_all(host("old"));
      const OwnedMovie again = openMovie(renamed);
      for (const Movie movie : {Movie(film), Movie(again)})
        for (int track = 1; track <= 4; ++track)
          EXPECT_EQ(sampleAt(MovieGetTrackByIndex(movie, track), 540),
                    frameBytes({.blue = std::uint8_t(track - 1)}, 9));
      std::filesystem::remove_all(host("new"));
    }
}

TEST_F(MovieFiles, AFilmThatWasMovedMeanwhileDestroysNoOtherVersion) {
  const FileSpec moved = folder.spec("moved.mov");
  std::int16_t place = movieInDataFork;
  // Moves both forks. A move to another disk is imitated by copying first and renaming the copy,
  // which makes it a different file for the system although its bytes are the same. After a plain
  // rename, the removal finds nothing.
  const auto move = [&](const std::string& from, const std::string& to, bool toAnotherDisk) {
    for (const std::string fork : {"", ".#Res"}) {
      const auto old = folder.host(from + fork), now = folder.host(to + fork);
      if (!std::filesystem::exists(old)) continue;
      if (toAnotherDisk) std::filesystem::copy_file(old, folder.host("copy"));
      std::filesystem::rename(toAnotherDisk ? folder.host("copy") : old, now);
      std::filesystem::remove(old);
    }
  };
  const auto save = [&](Movie movie, const FileSpec& to) {
    FileReference file = 0;
    EXPECT_EQ(MovieFileOpen(&to, &file, FilePermission::readWrite), 0);
    const ErrorCode error = MovieFileUpdateResource(movie, file, place, nullptr);
    return MovieFileClose(file), error;
  };
  // Plays another program that changes the moved film. The preferred volume of 2 marks this
  // version, and extending it adds a track whose blue equals its number.
  const auto saveAnother = [&](bool extends) {
    const OwnedMovie other = openMovie(moved);
    if (extends) addVideoTrack(other, {.blue = 2});
    MovieSetPreferredVolume(other, 2);
    EXPECT_EQ(save(other, moved), 0);
  };
  // Takes the file by value because the conversion wants a pointer it may write through.
  const auto exportTo = [](Movie movie, FileSpec to) {
    return MovieConvertToFile(movie, nullptr, &to, 0, 0, 0, nullptr, 0, exportAsSelfContainedMovie);
  };
  // Each case runs after the film was moved while open. By default the answer is a refusal and the
  // file looked at afterwards is the moved one.
  const struct {
    const char* name;
    std::int16_t place;
    bool toAnotherDisk;
    std::function<ErrorCode(Movie)> run;
    ErrorCode answer = changedMeanwhileError;
    bool inOldPlace = false;
  } cases[] = {{"exported over what was saved there", movieInDataFork, false,
                [&](Movie film) { return saveAnother(true), exportTo(film, moved); }},
               {"saved over what was saved there", movieInDataFork, true,
                [&](Movie film) { return saveAnother(true), save(film, moved); }},
               {"saved over what was saved there in the resource fork", 128, true,
                [&](Movie film) { return saveAnother(false), save(film, moved); }},
               {"saved elsewhere, and there again", movieInDataFork, false,
                [&](Movie film) {
                  // The new file becomes the film's home: the id is written into place, which
                  // save() reads, and saving there again must work although the older file was
                  // changed by someone else.
                  const FileSpec elsewhere = folder.spec("elsewhere.mov");
                  FileReference file = 0;
                  saveAnother(false);
                  MovieFileCreate(&elsewhere, 0, 0, createWithoutResourceFork, &file, nullptr);
                  EXPECT_EQ(MovieFileAddResource(film, file, &place, nullptr), 0);
                  MovieFileClose(file);
                  return save(film, elsewhere);
                },
                noError},
               {"exported to the old place, and saved there", movieInDataFork, false,
                [&](Movie film) { return exportTo(film, spec) ? noError : save(film, spec); },
                changedMeanwhileError, true},
               {"exported to the old place, moved back, and saved", movieInDataFork, false,
                [&](Movie film) {
                  // The export is complete in itself at the old path. Moving the film's real file
                  // back over it makes the film whole again under its first name, so saving must
                  // be allowed.
                  if (const ErrorCode error = exportTo(film, spec)) return error;
                  move("moved.mov", "a.mov", false);
                  return save(film, spec);
                },
                noError, true}};
  for (const auto& each : cases) {
    SCOPED_TRACE(each.name);
    place = each.place;
    {
      FileMovie made(spec, place == 128 ? 0 : createWithoutResourceFork);
      addVideoTrack(made, {.blue = 1});
      made.save(place);
    }
    const OwnedMovie film = openMovie(spec);
    // Reads a picture before the move, so that the film has used its file under the old name.
    EXPECT_EQ(sampleAt(MovieGetTrackByIndex(film, 1), 0), frameBytes({.blue = 1}, 0));
    move("a.mov", "moved.mov", each.toAnotherDisk);
    EXPECT_EQ(each.run(film), each.answer);
    const OwnedMovie there = openMovie(each.inOldPlace ? spec : moved, newMovieWithoutAsking);
    ASSERT_TRUE(there);
    // The mark is still there unless the film overwrote the other version. In the old place nobody
    // set it, so it must be missing.
    EXPECT_EQ(MovieGetPreferredVolume(there) == 2, !each.inOldPlace);
    // Tracks count from 1 and were given a blue equal to their number, so this holds for one track
    // as well as for two.
    for (int track = MovieGetTrackCount(there); track > 0; --track)
      EXPECT_EQ(sampleAt(MovieGetTrackByIndex(there, track), 0),
                frameBytes({.blue = std::uint8_t(track)}, 0));
    for (const char* name : {"a.mov", "a.mov.#Res", "moved.mov", "moved.mov.#Res"})
      std::filesystem::remove(folder.host(name));
  }
}

TEST_F(MovieFiles, AFilmThatWasConvertedInItsOwnPlaceGoesOnThere) {
  makeDependentMovie(false);
  FileSpec top = folder.spec("top.mov");
  const OwnedMovie film = openMovie(top);
  std::int16_t id = movieInDataFork;
  // The target is the file the film was opened from, and it is deleted first. The film has to be
  // bound to the new file, or the track added next would have nowhere to go.
  ASSERT_EQ(MovieConvertToFile(film, nullptr, &top, 0, 0, 0, &id, createDeletingFirst,
                               exportAsSelfContainedMovie),
            0);
  addVideoTrack(film, {.blue = 9});
  const auto save = [&](Movie movie) {
    FileReference file = 0;
    EXPECT_EQ(MovieFileOpen(&top, &file, FilePermission::readWrite), 0);
    const ErrorCode error = MovieFileUpdateResource(movie, file, movieInDataFork, nullptr);
    return MovieFileClose(file), error;
  };
  EXPECT_EQ(save(film), 0);
  const OwnedMovie again = openMovie(top);
  EXPECT_EQ(sampleAt(MovieGetTrackByIndex(again, MovieGetTrackCount(again)), 0),
            frameBytes({.blue = 9}, 0));
  // Saves once without a change and once with a new track, since the file just saved must be
  // recognized as this movie's own both times.
  EXPECT_EQ(save(again), 0);
  addVideoTrack(again);
  EXPECT_EQ(save(again), 0);
}

TEST_F(MovieFiles, AFilmThatWasConvertedInItsOwnPlaceOpensWithoutItsParts) {
  FileSpec top = folder.spec("top.mov");
  constexpr std::int16_t elsewhere = 200;
  for (const std::int16_t own : {std::int16_t{128}, movieInDataFork})
    for (std::int16_t id : {std::int16_t{0}, movieInDataFork, own, elsewhere}) {
      SCOPED_TRACE(testing::Message() << own << ", asked for " << id);
      const std::int16_t expected = id == elsewhere ? id : own;
      {
        FileMovie data(spec), made(top, own == 128 ? 0 : createWithoutResourceFork);
        fill(data);
        ASSERT_EQ(MovieInsertSegment(data, made, 0, 600, 0), 0);
        std::int16_t place = own;
        ASSERT_EQ(MovieFileAddResource(made, made.file(), &place, CountedString("Film")), 0);
        // A second movie in the resource fork, which the conversion has no business with. It is
        // looked for at the end.
        if (own == 128) made.save(129);
      }
      {
        const OwnedMovie film = openMovie(top);
        ASSERT_EQ(
            MovieConvertToFile(film, nullptr, &top, 0, 0, 0, &id, 0, exportAsSelfContainedMovie),
            0);
      }
      EXPECT_EQ(id, expected);
      // The converted film has to do without the file that its samples came from.
      std::filesystem::remove(folder.host("a.mov"));
      FileReference file = 0;
      ASSERT_EQ(MovieFileOpen(&top, &file, FilePermission::read), 0);
      // Opens the film by its number and also as the first in the file, so an old version left in
      // front of the new one would be found.
      for (std::int16_t place : {expected, std::int16_t{0}}) {
        if (place == 0 && id == elsewhere) continue;  // the old one is still the first
        OwnedMovie movie;
        CountedString name;
        ASSERT_EQ(MovieNewFromFile(movie.place(), file, &place, name, 0, nullptr), 0);
        // The gap that fill() leaves makes picture 3 follow picture 0, hence picture 3 at time 60.
        EXPECT_EQ(sampleAt(MovieGetTrackByIndex(movie, 1), 60), frameBytes({}, 3));
        EXPECT_EQ(name.view(), expected == 128 ? "Film" : "");
      }
      if (own == 128) {
        EXPECT_TRUE(LoadResourceById(movieResourceType, 129));
      }
      MovieFileClose(file);
    }
}

TEST_F(MovieFiles, OfTwoFilmsWhoseCaseDiffersEachShowsItsOwn) {
  const FileSpec other = folder.spec("A.MOV");
  // The films are made under different names and renamed afterwards, so that making one cannot
  // overwrite the other by mistake. The test needs a file system that tells "a.mov" from "A.MOV".
  for (const auto& [name, blue] : {std::pair{"1.mov", 1}, {"2.mov", 2}}) {
    FileMovie made(folder.spec(name));
    addVideoTrack(made, {.blue = std::uint8_t(blue)});
    made.save();
  }
  std::filesystem::rename(folder.host("1.mov"), folder.host("a.mov"));
  std::filesystem::rename(folder.host("2.mov"), folder.host("A.MOV"));
  const OwnedMovie first = openMovie(spec, newMovieActive),
                   second = openMovie(other, newMovieActive);
  EXPECT_EQ(sampleAt(MovieGetTrackByIndex(first, 1), 0), frameBytes({.blue = 1}, 0));
  EXPECT_EQ(sampleAt(MovieGetTrackByIndex(second, 1), 0), frameBytes({.blue = 2}, 0));
  EXPECT_FALSE(FileSpecsEqual(&spec, &other));
  // The same file named by its path on the host must still count as equal, so comparing exactly
  // must not go as far as comparing spellings of the whole path.
  const FileSpec hostSpec(folder.host("a.mov").string());
  EXPECT_TRUE(FileSpecsEqual(&spec, &hostSpec));
}

TEST_F(MovieFiles, AWriterWhoseBufferCannotGrowPassesItsBytesOn) {
  const FileMovie made(spec, 0);
  const Handle resource = AllocateHandle(0);
  AddResourceToCurrentFile(resource, movieResourceType, 128, CountedString());
  FileReference fork;
  ASSERT_EQ(OpenMovieFileRecord(locator(), FilePermission::readWrite, &fork, 0), 0);
  const OwnedHandle part(newHandle(std::string(700, 'x')));
  // Ten parts of 700 bytes and a header of 8 make 7008 bytes.
  const std::string expected = atom("many", std::string(7000, 'x'));
  for (const bool toFile : {false, true}) {
    // In the first round the writer uses the resource as its buffer; in the second it begins
    // without one, gets its own and passes the bytes on to the file. That buffer belongs to the
    // test afterwards.
    AtomWriter writer = {.output = toFile ? nullptr : resource};
    std::uint32_t start;
    ASSERT_EQ(AtomWriterBegin(&writer, !toFile, toFile), 0);
    const OwnedHandle buffer(toFile ? writer.output : nullptr);
    if (toFile) writer.file = fork;
    BeginAtom(&writer, &start, "many"_4cc);
    // A locked handle cannot move and so may be unable to grow. The writer then has to pass on
    // what it holds and start again at the front of the buffer.
    LockHandle(writer.output);
    for (int i = 0; i < 10; ++i) ASSERT_EQ(AppendAtomHandleBytes(&writer, part, 700), 0);
    // The base is past 0 once bytes have been passed on. The start of the atom is among them, so
    // EndAtom() has to write the size where those bytes went, not into the buffer.
    EXPECT_GT(writer.base, 0u);
    EXPECT_EQ(EndAtom(&writer, start), 0);
    EXPECT_EQ(AtomWriterEnd(&writer), 0);
  }
  CloseMovieFileRecord(fork);
  EXPECT_EQ(folder.read("a.mov"), expected);
  std::string stored(expected.size(), 0);
  ReadResourcePart(resource, 0, stored.data(), stored.size());
  EXPECT_EQ(stored, expected);
}

TEST_F(MovieFiles, NothingIsWrittenIntoAForkWhoseAtomsCannotBeWalked) {
  const OwnedMovie movie(MovieNew(0));
  // 5 is less than the 8 bytes of a header, and 0xFFFFFFF8 leads far behind the end; read as a
  // signed number it is -8, a step backwards. Either way the end of the atoms cannot be found, so
  // the file must keep its bytes.
  for (const std::int64_t size : {5ll, 0xFFFFFFF8ll}) {
    const std::string bytes = atom("mdat", "x") + longs({size, "mdat"_4cc});
    folder.write("a.mov", bytes);
    const FileReference file = openForWriting();
    EXPECT_EQ(MovieFileUpdateResource(movie, file, movieInDataFork, nullptr), noMovieFoundError);
    MovieFileClose(file);
    EXPECT_EQ(folder.read("a.mov"), bytes);
  }

  const std::string bytes = atom("mdat", "one") + atom("mdat", "two");
  // Lets each of the first seven file calls fail in turn. Whatever was added by then, the two
  // older atoms must stand unchanged at the front.
  for (int call = 1; call < 8; ++call) {
    folder.write("a.mov", bytes);
    const FileReference file = openForWriting();
    platform::failFileCall(call, EIO);
    MovieFileAddResource(movie, file, nullptr, nullptr);
    platform::stopFailingFileCalls();
    MovieFileClose(file);
    EXPECT_TRUE(folder.read("a.mov").starts_with(bytes)) << call;
  }
}

TEST_F(MovieFiles, AppendedBytesCanBeReadBeforeTheyAreWritten) {
  folder.write("a.mov", atom("free", "1234"));
  const FileReference file = openForWriting();
  // Opening a file twice gives the same reference and is counted: after one closing it can still
  // be used below.
  EXPECT_EQ(openForWriting(), file);
  MovieFileClose(file);
  std::int32_t count = 5, offset = 0;
  ASSERT_EQ(MovieFileAppendMediaData(file, &count, "hello", &offset), 0);
  // The free atom takes 8 + 4 = 12 bytes and the new header 8, so the samples begin at 20.
  EXPECT_EQ(offset, 20);  // inside an atom of its own

  FileReference other;
  // A second record on the same file has to see the bytes that the first still holds back.
  ASSERT_EQ(OpenMovieFileRecord(locator(), FilePermission{33}, &other, 0), 0);
  char bytes[9] = {};
  EXPECT_EQ(MovieFileReadAt(other, &(count = 3), bytes, 21, nullptr), 0);
  EXPECT_STREQ(bytes, "ell");
  // From 21 on there are just the four bytes "ello". The call reports the end of the file and sets
  // the count to what it did read.
  EXPECT_EQ(MovieFileReadAt(other, &(count = 8), bytes, 21, nullptr), endOfFileError);
  EXPECT_EQ(count, 4);
  CloseMovieFileRecord(other);

  // The size of the last atom is 0, so it reaches to the end and need not be corrected with each
  // addition.
  std::string all = atom("free", "1234") + longs({0}) + "mdathello";
  std::vector<std::int32_t> sizes(15, 100'000);  // more than room is reserved for at once
  sizes.insert(sizes.end(), {300'000, 1});
  for (const std::int32_t size : sizes) {
    // The letter depends on the length so far, so neighbouring parts mostly differ: 25 bytes give
    // z, 100,025 give d. A part written in the wrong place would show in the comparison at the
    // end.
    const std::string part(size, static_cast<char>('a' + all.size() % 26));
    ASSERT_EQ(MovieFileAppendMediaData(file, &(count = size), part.data(), &offset), 0);
    EXPECT_EQ(offset, std::ssize(all));
    all += part;
  }
  EXPECT_EQ(MovieFileClose(file), 0);
  // The opening was matched by the closing before, so the reference has no meaning any more.
  EXPECT_EQ(MovieFileClose(file), movieFileNotOpenError);
  EXPECT_TRUE(folder.read("a.mov") == all);
}

TEST_F(MovieFiles, AForkEndsAtTwoGigabytes) {
  folder.write("a.mov", longs({0}) + "mdat");
  const FileReference file = openForWriting();
  // Leaves 6 bytes. The first four fit and leave 2, so the next four must be refused as a whole
  // instead of going past the largest signed offset.
  ASSERT_EQ(SetFileLength(file, 0x7FFFFFFF - 6), 0);
  std::int32_t count;
  EXPECT_EQ(MovieFileAppendMediaData(file, &(count = 4), "four", nullptr), 0);
  EXPECT_EQ(MovieFileAppendMediaData(file, &(count = 4), "more", nullptr), diskFullError);
  EXPECT_EQ(MovieFileClose(file), 0);
}

TEST_F(MovieFiles, ARecordingIsFullWhileItsMovieStillFits) {
  FileMovie movie(spec);
  leaveRoom(movie.file());

  // Small samples of all sizes have the longest tables.
  constexpr TestVideo video = {};
  // Sizes run from 8 to 31, durations change between 1 and 2, and every other sample is no sync
  // sample. Neighbours therefore never share a table entry, and the tables grow as fast as they
  // can.
  const TestHandle description(bytesOfValue(describeVideo(video))), data(std::string(32, 'x'));
  std::int32_t recorded = 0;
  const Track track = addTrack(movie, videoMediaType, 600, 8, 6, [&](Media media) {
    const auto add = [&] {
      return MediaAddSample(media, data, 0, 8 + recorded % 24, 1 + recorded % 2, description, 1,
                            recorded % 2 ? sampleNotSync : 0, nullptr);
    };
    while (add() == noError) ++recorded;
    // The count did not change, so this is the same sample again. Being full has to last, and room
    // must not be found at a second try.
    EXPECT_EQ(add(), diskFullError);
    const MemoryMovie other;
    // References need table entries too, even without samples of their own in the file, so
    // inserting is refused as well.
    EXPECT_EQ(TrackInsertSegment(addVideoTrack(other), MediaGetTrack(media), 0, 600, 0),
              diskFullError);
    // Clears the error that the refusals left, so that it is not taken for one of the steps that
    // follow.
    TakeMovieError();
  });
  EXPECT_GT(recorded, 20'000);
  // The point of the test: the room kept back must be enough for the movie atom at its full
  // length.
  movie.save();
  const OwnedMovie opened = openMovie(spec);
  ASSERT_TRUE(opened);
  // Nothing that was accepted may be missing after opening the file again.
  EXPECT_EQ(MediaGetSampleCount(TrackGetMedia(MovieGetTrackByIndex(opened, 1))), recorded);
  EXPECT_EQ(sampleAt(MovieGetTrackByIndex(opened, 1), TrackGetDuration(track) - 1).front(), 'x');
}

TEST_F(MovieFiles, ARecordingThatIsSavedNowAndThenLosesNothingWhenItsFileIsFull) {
  const TestHandle description(bytesOfValue(describeVideo({}))), data(std::string(32, 'x'));
  // The file is saved after this many samples. Each saved movie may stand between samples and
  // needs room while the one before is still valid, so the estimate has to hold for different
  // spacings.
  for (const int interval : {64, 98, 132}) {
    SCOPED_TRACE(interval);
    FileMovie movie(spec);
    leaveRoom(movie.file());
    const auto save = [&] {
      return MovieFileUpdateResource(movie, movie.file(), movieInDataFork, nullptr);
    };
    int recorded = 0;
    addTrack(movie, videoMediaType, 600, 8, 6, [&](Media media) {
      while (MediaAddSample(media, data, 0, 8 + recorded % 24, 1 + recorded % 2, description, 1, 0,
                            nullptr) == noError)
        if (++recorded % interval == 0) {
          ASSERT_EQ(save(), noError);
        }
      // Makes sure that there were at least ten savings before the file was full.
      EXPECT_GT(recorded, 10 * interval);
      // The last samples came after the last saving, and there must still be room for the movie
      // that includes them.
      EXPECT_EQ(save(), noError);
    });
  }
}

TEST_F(MovieFiles, ASampleIsRefusedWhenAllOthersNeedTheirOwnTableEntriesForIt) {
  const TestHandle description(bytesOfValue(describeVideo({}))), data(std::string(32, 'x'));
  // All samples before are alike: one common size, and no list of sync samples. One sample of 21
  // bytes needs a size entry for every sample, 4 x 39,001 = 156,004 bytes; one that is no sync
  // sample needs the list of all others.
  for (const auto& [size, flags] : {std::pair{21, 0}, {20, int{sampleNotSync}}}) {
    FileMovie movie(spec);
    leaveRoom(movie.file());
    addTrack(movie, videoMediaType, 600, 8, 6, [&](Media media) {
      const auto add = [&](std::int32_t bytes, int sampleFlags) {
        return MediaAddSample(media, data, 0, bytes, 1, description, 1,
                              static_cast<std::uint16_t>(sampleFlags), nullptr);
      };
      // These take 39,000 x 20 = 780,000 of the 1,000,000 bytes that were left.
      for (int i = 0; i < 39'000; ++i) ASSERT_EQ(add(20, 0), noError);
      EXPECT_EQ(add(size, flags), diskFullError);
      // A sample like the others costs hardly any table room, so it still fits. The refusal above
      // must not have changed what is counted.
      EXPECT_EQ(add(20, 0), noError);
    });
    EXPECT_NO_THROW(movie.save());
  }
}

TEST_F(MovieFiles, ASoundIsRecordedUntilItsFileIsFull) {
  const TestHandle image(bytesOfValue(describeVideo({}))), sound(bytesOfValue(describeSound({}))),
      data(std::string(4000, 'x'));
  FileMovie movie(spec);
  leaveRoom(movie.file());
  int sounds = 0;
  // Sound comes first, then pictures until they are refused, then sound again, with both media
  // open together. Each must count the tables of the other as well as its own.
  addTrack(movie, soundMediaType, 8000, 0, 0, [&](Media heard) {
    const auto addSound = [&] {
      return MediaAddSample(heard, data, 0, 400, 1, sound, 200, 0, nullptr);
    };
    while (sounds < 1500 && addSound() == noError) ++sounds;
    addTrack(movie, videoMediaType, 600, 8, 6, [&](Media seen) {
      while (MediaAddSample(seen, data, 0, 100, 1, image, 1, 0, nullptr) == noError) {
      }
    });
    while (addSound() == noError) {
    }
  });
  // The loop ended at its limit and not because the file was full, so 1500 x 400 = 600,000 bytes
  // of sound were in place before the first picture.
  EXPECT_EQ(sounds, 1500);
  EXPECT_NO_THROW(movie.save());
}

TEST_F(MovieFiles, ManyTracksShareTheRoomOfTheirFile) {
  const TestHandle image(bytesOfValue(describeVideo({}))), data(std::string(4000, 'x'));
  FileMovie movie(spec);
  leaveRoom(movie.file(), 8'000'000);
  std::vector<Media> all;
  for (int i = 0; i < 40; ++i)
    all.push_back(TrackNewMedia(MovieNewTrack(movie, 8 * fixedOne, 6 * fixedOne, 0), videoMediaType,
                                600, nullptr, 0));
  // Opens the handlers of all media before the first sample goes in, so that the 40 tracks really
  // record side by side.
  for (const Media media : all) ASSERT_EQ(MediaOpenDataHandlers(media), noError);
  const auto add = [&](Media media) {
    return MediaAddSample(media, data, 0, 4000, 1, image, 1, 0, nullptr);
  };
  // Takes one sample for each track per round and ends at the first refusal. 8,000,000 bytes hold
  // 2000 samples of 4000, so 50 rounds at most.
  while (std::ranges::all_of(all, [&](Media media) { return add(media) == noError; })) {
  }
  EXPECT_NO_THROW(movie.save());
}

TEST_F(MovieFiles, ARecordingLeavesRoomForItsMovieWhenSamplesWerePastedMeanwhile) {
  const TestHandle image(bytesOfValue(describeVideo({}))), data(std::string(40'000, 'x'));
  MemoryMovie clip;
  // One large sample, to be pasted over and over. At 40,000 bytes each, 200 of them would use up
  // the 8,000,000 bytes.
  const Track pasted = addTrack(clip, videoMediaType, 600, 8, 6, [&](Media media) {
    ASSERT_EQ(MediaAddSample(media, data, 0, 40'000, 1, image, 1, 0, nullptr), noError);
  });
  FileMovie movie(spec);
  leaveRoom(movie.file(), 8'000'000);
  const Track track = addTrack(movie, videoMediaType, 600, 8, 6, [&](Media media) {
    const auto add = [&] { return MediaAddSample(media, data, 0, 4000, 1, image, 1, 0, nullptr); };
    // The recording has begun before anything is pasted, so what it reckoned with at first is out
    // of date when it goes on.
    ASSERT_EQ(add(), noError);
    while (TrackInsertSegment(pasted, MediaGetTrack(media), 0, 1, 0) == noError) {
    }
    TakeMovieError();
    while (add() == noError) {
    }
  });
  // Each pasted sample lasts one unit, so more than 150 units show that the pasting went far
  // enough to matter.
  EXPECT_GT(TrackGetDuration(track), 150);
  EXPECT_NO_THROW(movie.save());
}

TEST_F(MovieFiles, RecordingsLeaveRoomForAllTheirMoviesOnTheDisk) {
  // Both files are far below two gigabytes, so it is the disk that gets full here. What it has
  // left changes with each file in the folder.
  const SmallDisk disk(folder, 1'500'000);
  FileMovie films[] = {FileMovie(spec), FileMovie(folder.spec("b.mov"))};
  const TestHandle description(bytesOfValue(describeVideo({}))), data(std::string(80, 'x'));
  std::vector<Media> all;
  for (const FileMovie& film : films) {
    all.push_back(TrackNewMedia(MovieNewTrack(film, 8 * fixedOne, 6 * fixedOne, 0), videoMediaType,
                                600, nullptr, 0));
    ASSERT_EQ(MediaOpenDataHandlers(all.back()), noError);
  }
  int recorded = 0;
  const auto add = [&](Media media) {
    // Sizes run from 8 to 79 and durations change, which again gives the tables an entry for each
    // sample.
    const bool isTaken = MediaAddSample(media, data, 0, 8 + recorded % 72, 1 + recorded % 2,
                                        description, 1, 0, nullptr) == noError;
    recorded += isTaken;
    return isTaken;
  };
  // Counting gives both films a turn in every round, where a search would stop at the first
  // success. It ends when neither takes a sample, or at 50,000 in case the disk never gets full.
  while (recorded < 50'000 && std::ranges::count_if(all, add) > 0) {
  }
  EXPECT_GT(recorded, 10'000);
  // The first saving must leave the second film the room that it needs.
  for (FileMovie& film : films) film.save();
  std::uintmax_t taken = 0;
  for (const auto& each : std::filesystem::directory_iterator(folder.host("")))
    taken += each.file_size();
  EXPECT_LE(taken, disk.size);
}

TEST_F(MovieFiles, AFlattenedFilmNeedsNoMoreRoomThanItsSamplesTake) {
  const TestHandle image(bytesOfValue(describeVideo({}))), data(std::string(32, 'x'));
  FileMovie movie(folder.spec("source.mov"));
  addTrack(movie, videoMediaType, 600, 8, 6, [&](Media media) {
    // 1000 samples of 8 bytes and 1000 of 9 make 17,000 bytes, and 18,000 are left in the fork.
    // The changing sizes and durations make the tables long, but without the flag for it the movie
    // atom does not go into this fork.
    for (int i = 0; i < 2000; ++i)
      ASSERT_EQ(MediaAddSample(media, data, 0, 8 + i % 2, 1 + i % 2, image, 1, 0, nullptr),
                noError);
  });
  {
    // The block closes the file before the flattening opens it.
    const FileMovie full(spec);
    leaveRoom(full.file(), 18'000);
  }
  EXPECT_TRUE(OwnedMovie(MovieFlattenToNew(movie, 0, &spec, 0, 0, 0)));
}

TEST_F(MovieFiles, AMovieThatMovedWithItsDataOpensWithoutAQuestion) {
  makeDependentMovie(false);
  std::filesystem::create_directory(folder.host("new"));
  for (const std::string name : {"a.mov", "top.mov"})
    std::filesystem::rename(folder.host(name), folder.host("new/" + name));
  // A question would be a mistake, so it fails the test. It then answers as if cancelled, so that
  // the opening ends.
  askForLostFile = [](const LostFile&, FileSpec*) { return ADD_FAILURE(), cancelledError; };
  const FileSpec moved = folder.spec("new/top.mov");
  OwnedMovie movie;
  std::uint8_t changed = 0;
  ASSERT_EQ(MovieNewFromDataFork(movie.place(), &moved, 0, &changed), 0);
  // The clip was found at another place than the one stored, and the caller is told so that the
  // movie can be saved with the new one.
  EXPECT_TRUE(changed);
  EXPECT_EQ(sampleAt(MovieGetTrackByIndex(movie, 1), 0), frameBytes({}, 0));
}

TEST_F(MovieFiles, AFilmThatIsSavedElsewhereKeepsItsFilesAndNoNamesakes) {
  makeDependentMovie(false);
  const OwnedMovie film = openMovie(folder.spec("top.mov"));
  std::filesystem::create_directory(folder.host("new"));
  // Saves the movie as a new file and tells whether that opens while "a.mov" is away, which it can
  // do only with the file of the same name in the folder "new". Before it returns, it puts "a.mov"
  // back and checks that the first picture is the right one.
  const auto colorAfterSaving = [&](Movie saved, const char* name) {
    FileReference file = 0;
    std::int16_t id = movieInDataFork;
    const FileSpec spec = folder.spec(name);
    EXPECT_EQ(MovieFileCreate(&spec, 0, 0, createWithoutResourceFork, &file, nullptr), 0);
    EXPECT_EQ(MovieFileAddResource(saved, file, &id, nullptr), 0);
    EXPECT_EQ(MovieFileClose(file), 0);
    std::filesystem::rename(folder.host("a.mov"), folder.host("away"));
    const OwnedMovie alone = openMovie(spec, newMovieWithoutAsking);
    const bool isOnItsOwn = alone != nullptr;
    std::filesystem::rename(folder.host("away"), folder.host("a.mov"));
    const OwnedMovie again = openMovie(spec);
    EXPECT_EQ(sampleAt(MovieGetTrackByIndex(again, 1), 0), frameBytes({}, 0));
    return isOnItsOwn;
  };
  // The long tail gives two files of the same length that agree at the beginning and at the end,
  // so that only a look at the middle tells them apart.
  const std::string silence(200'000, 0);
  folder.write("a.mov", folder.read("a.mov") + silence + "a");
  std::filesystem::copy_file(folder.host("a.mov"), folder.host("new/a.mov"));
  // An exact copy beside the new file may stand in for the clip.
  EXPECT_TRUE(colorAfterSaving(film, "new/beside a copy.mov"));
  // Changes 100,000 bytes in the middle of the copy. The samples at the front are still equal, yet
  // it is another file and must not be used in place of the clip.
  folder.write("new/a.mov", folder.read("new/a.mov").replace(100'000, 100'000, 100'000, 'b'));
  EXPECT_FALSE(colorAfterSaving(film, "new/beside another take.mov"));
  FileMovie other(folder.spec("new/a.mov"));
  addVideoTrack(other, {.blue = 9});
  other.save();
  // The answer is of no interest here; the check inside is that the blue of 9 does not appear.
  colorAfterSaving(film, "new/beside another film.mov");
  // A renamed one whose own data fork is empty, as any new file's.
  {
    FileMovie made(folder.spec("b.mov"), 0);
    ASSERT_EQ(MovieInsertSegment(film, made, 0, 600, 0), 0);
    made.save(128);
  }
  const OwnedMovie renamed = openMovie(folder.spec("b.mov"));
  std::filesystem::rename(folder.host("b.mov"), folder.host("renamed.mov"));
  colorAfterSaving(renamed, "new/renamed meanwhile.mov");
}

TEST_F(MovieFiles, ARenamedFilmKeepsItsFilesWhereverElseItIsSaved) {
  // In the first case the film changes its name and its namesake of the clip lies beside it; in
  // the second the folder that holds both film and clip is renamed, and the namesake lies where
  // the film is exported to.
  const struct {
    const char *data, *namesake, *from, *to, *renamed;
  } cases[] = {{"data/a.mov", "films/a.mov", "films/top.mov", "films/new.mov", "films/new.mov"},
               {"films/a.mov", "data/a.mov", "films", "moved", "moved/top.mov"}};
  for (const auto& each : cases)
    for (const std::int16_t place : {movieInDataFork, std::int16_t{128}})
      for (const bool isRenamedFirst : {true, false}) {
        SCOPED_TRACE(testing::Message() << each.to << ' ' << place << ' ' << isRenamedFirst);
        // A fresh folder for each round keeps renamed files from getting in the way of the next.
        const TemporaryFolder disk;
        std::filesystem::create_directory(disk.host("data"));
        std::filesystem::create_directory(disk.host("films"));
        {
          FileMovie data(disk.spec(each.data)), namesake(disk.spec(each.namesake)),
              film(disk.spec("films/top.mov"), place == 128 ? 0 : createWithoutResourceFork);
          addVideoTrack(data);
          addVideoTrack(namesake, {.blue = 9});
          ASSERT_EQ(MovieInsertSegment(data, film, 0, 600, 0), 0);
          film.save(place);
        }
        const OwnedMovie film = openMovie(disk.spec("films/top.mov"));
        // Renames whichever forks exist. For a folder there is no second file, and what lies in it
        // comes along.
        const auto rename = [&] {
          for (const std::string fork : {"", ".#Res"})
            if (std::filesystem::exists(disk.host(each.from + fork)))
              std::filesystem::rename(disk.host(each.from + fork), disk.host(each.to + fork));
        };
        if (isRenamedFirst) rename();
        // Exporting without the samples writes references as seen from the folder "data". That
        // must not change how the film itself names its clip when it is saved afterwards.
        FileSpec elsewhere = disk.spec("data/elsewhere.mov");
        EXPECT_EQ(MovieConvertToFile(film, nullptr, &elsewhere, 0, 0, 0, nullptr, 0, exportAsMovie),
                  0);
        if (!isRenamedFirst) rename();
        const FileSpec renamed = disk.spec(each.renamed);
        FileReference file = 0;
        ASSERT_EQ(MovieFileOpen(&renamed, &file, FilePermission::readWrite), 0);
        EXPECT_EQ(MovieFileUpdateResource(film, file, place, nullptr), 0);
        EXPECT_EQ(MovieFileClose(file), 0);
        const OwnedMovie again = openMovie(renamed);
        // The open film and the one read back must both show the clip and not the namesake, which
        // has a blue of 9.
        for (const Movie movie : {Movie(film), Movie(again)})
          EXPECT_EQ(sampleAt(MovieGetTrackByIndex(movie, 1), 0), frameBytes({}, 0));
      }
}

TEST_F(MovieFiles, ARenamedFilmIsFlattenedUnderItsOldNameOnlyWhenItsSamplesAreOpen) {
  for (const std::uint32_t flags : {0u, createDeletingFirst})
    for (const bool isShown : {false, true}) {
      SCOPED_TRACE(testing::Message() << flags << ' ' << isShown);
      {
        FileMovie made(spec);
        addVideoTrack(made);
        made.save();
      }
      const OwnedMovie film = openMovie(spec);
      // Reading a sample leaves the file open, and then its new name does not matter. Otherwise
      // the film knows only the old name, under which the target is about to be made, and must not
      // take that for its source.
      if (isShown) sampleAt(MovieGetTrackByIndex(film, 1), 0);
      std::filesystem::rename(folder.host("a.mov"), folder.host("b.mov"));
      const OwnedMovie flat(MovieFlattenToNew(film, 0, &spec, 0, 0, flags));
      EXPECT_EQ(TakeMovieError(), isShown ? noError : changedMeanwhileError);
      if (flat) {
        EXPECT_EQ(sampleAt(MovieGetTrackByIndex(flat, 1), 0), frameBytes({}, 0));
      }
    }
}

/// As a program saves it that has the old version or the new one there, whenever it is killed.
TEST_F(MovieFiles, AFilmIsFlattenedIntoANewFileAndRenamedAgainAndAgain) {
  for (const bool converts : {false, true}) {
    SCOPED_TRACE(converts);
    OwnedMovie film(MovieNew(0));
    {
      const MemoryMovie first;
      addVideoTrack(first);
      *film.place() =
          MovieFlattenToNew(first, flattenWithMovieAtom, &spec, 0, 0, createDeletingFirst);
    }
    // Active, the film keeps its file open. With plain flattening the second rename puts another
    // file over the one its samples lie in, which then has no name left but can still be read.
    MovieSetActive(film, true);
    for (int time = 0; time < 3; ++time) {
      std::filesystem::rename(folder.host("a.mov"), folder.host("film.mov"));
      FileSpec part = spec;
      if (converts)
        EXPECT_EQ(MovieConvertToFile(film, nullptr, &part, 0, 0, 0, nullptr, createDeletingFirst,
                                     exportAsSelfContainedMovie),
                  0);
      else
        OwnedMovie(MovieFlattenToNew(film, flattenWithMovieAtom, &part, 0, 0, createDeletingFirst));
      EXPECT_EQ(TakeMovieError(), 0);
      EXPECT_EQ(sampleAt(MovieGetTrackByIndex(openMovie(spec), 1), 60), frameBytes({}, 1));
    }
  }
}

TEST_F(MovieFiles, AFilmWhoseFileIsGoneReplacesNoOtherAlsoWhenItWasRenamedBefore) {
  const auto make = [](const FileSpec& file, std::uint8_t blue) {
    FileMovie made(file);
    addVideoTrack(made, {.blue = blue});
    made.save();
  };
  make(spec, 1);
  const OwnedMovie film = openMovie(spec);
  // Saves the same open film into whatever file is given and reports the error after closing, so
  // that each try starts with a file opened anew.
  const auto saveIn = [&](const FileSpec& to) {
    FileReference file = 0;
    EXPECT_EQ(MovieFileOpen(&to, &file, FilePermission::readWrite), 0);
    const ErrorCode error = MovieFileUpdateResource(film, file, movieInDataFork, nullptr);
    return MovieFileClose(file), error;
  };
  const FileSpec renamed = folder.spec("renamed.mov"), other = folder.spec("other.mov");
  std::filesystem::rename(folder.host("a.mov"), folder.host("renamed.mov"));
  // Saving under the new name is allowed, since it is the same file. The film must not conclude
  // from this that it may write into any other file.
  EXPECT_EQ(saveIn(renamed), noError);
  std::filesystem::remove(folder.host("renamed.mov"));
  make(other, 9);
  // The film's own file is gone and this one has other pictures, so it must be refused and keep
  // what it has.
  EXPECT_EQ(saveIn(other), changedMeanwhileError);
  EXPECT_EQ(sampleAt(MovieGetTrackByIndex(openMovie(other), 1), 0), frameBytes({.blue = 9}, 0));
}

TEST_F(MovieFiles, ALostFileIsAskedForOnce) {
  // Static because the hook is a plain function and can capture nothing. They are set anew for
  // each case.
  static int questions;
  static ErrorCode answer;
  static FileSpec found;
  askForLostFile = [](const LostFile& lost, FileSpec* out) {
    EXPECT_EQ(lost.name + " on " + lost.place, "a.mov on C");
    ++questions;
    *out = found;
    return answer;
  };
  // The columns are: whether the movie has samples of its own, flags, the answer to the question,
  // how often it is asked, what opening returns, and what is reported afterwards. With -2000 a
  // movie opens if it has a track of its own to show; -128 stops it even then. Without asking, the
  // loss is still reported; without resolving, it is not noticed.
  struct {
    bool ownSamples;
    std::uint32_t flags;
    ErrorCode answer;
    int questions;
    ErrorCode result, reported;
  } cases[] = {{false, 0, 0, 1, 0, 0},
               {true, 0, -2000, 1, 0, -2000},
               {false, 0, -2000, 1, -2000, -2000},
               {true, 0, -128, 1, -128, -128},
               {true, newMovieWithoutAsking, 0, 0, 0, -2000},
               {false, newMovieWithoutResolving, 0, 0, 0, 0}};
  for (const auto& each : cases) {
    SCOPED_TRACE(&each - cases);
    makeDependentMovie(each.ownSamples);
    std::filesystem::rename(folder.host("a.mov"), folder.host("b.mov"));
    std::tie(questions, answer, found) = std::tuple(0, each.answer, folder.spec("b.mov"));
    const FileSpec top = folder.spec("top.mov");
    OwnedMovie movie;
    EXPECT_EQ(MovieNewFromDataFork(movie.place(), &top, each.flags | newMovieActive, nullptr),
              each.result);
    EXPECT_EQ(TakeMovieError(), each.reported);
    // Two tracks lack the same file, and still there is one question.
    EXPECT_EQ(questions, each.questions);
    EXPECT_EQ(movie != nullptr, each.result == 0);
    if (&each == cases) {
      // Only in the first case was the renamed file named in the answer, so its sound can be read
      // from there.
      EXPECT_EQ(sampleAt(MovieGetTrackByIndex(movie, 2), 0), soundBytes(0, 1));
    }
  }
}

TEST_F(MovieFiles, ATrackWhoseFileIsAwayIsOnAgainWhenThatIsBack) {
  const FileSpec top = folder.spec("top.mov");
  makeDependentMovie(true);
  std::filesystem::rename(folder.host("a.mov"), folder.host("away"));
  {
    const OwnedMovie movie = openMovie(top, newMovieActive);
    ASSERT_TRUE(movie);
    // The track is off just because its file is away. Saving in this state must not store that as
    // the user's choice, or it would stay off for good.
    EXPECT_FALSE(TrackIsEnabled(MovieGetTrackByIndex(movie, 1)));
    FileReference file = 0;
    MovieFileOpen(&top, &file, FilePermission::readWrite);
    EXPECT_EQ(MovieFileUpdateResource(movie, file, movieInDataFork, nullptr), 0);
    MovieFileClose(file);
  }
  std::filesystem::rename(folder.host("away"), folder.host("a.mov"));
  const OwnedMovie movie = openMovie(top, newMovieActive);
  EXPECT_TRUE(TrackIsEnabled(MovieGetTrackByIndex(movie, 1)));
  EXPECT_EQ(sampleAt(MovieGetTrackByIndex(movie, 1), 0), frameBytes({}, 0));
}

TEST_F(MovieFiles, ATrackIsOnAgainOnceItIsToldWhereItsClipLies) {
  const FileSpec top = folder.spec("top.mov"), moved = folder.spec("moved.mov");
  {
    FileMovie clip(spec), film(top);
    // The two sound tracks are alternates, so only the one in the movie's language is to be on.
    // Their languages are 0 and 1.
    const Track english = addSoundTrack(clip), french = addSoundTrack(clip);
    MediaSetLanguage(TrackGetMedia(french), 1);
    TrackSetAlternate(french, english);
    ASSERT_EQ(MovieInsertSegment(clip, film, 0, 600, 0), 0);
    clip.save();
    film.save();
  }
  std::filesystem::rename(folder.host("a.mov"), folder.host("moved.mov"));
  OwnedHandle locator;
  ASSERT_EQ(MakeFileLocator(&moved, locator.place(), false), 0);
  for (const auto& [language, undoes] : {std::pair{0, false}, {0, true}, {1, false}, {1, true}}) {
    // Opened without resolving, both tracks still refer to the old name, and the loop below tells
    // each of them the new one.
    const OwnedMovie film = openMovie(top, newMovieWithoutResolving);
    MovieSetLanguage(film, static_cast<std::int16_t>(language));
    // Taken before the references are repaired, so restoring it also goes back over that. The
    // choice of the track by language has to come out the same.
    const MovieEditSnapshot snapshot = MovieSnapshotEdits(film);
    for (const int track : {1, 2})
      EXPECT_EQ(MediaSetDataRef(TrackGetMedia(MovieGetTrackByIndex(film, track)), 1, locator,
                                fileReferenceType),
                0);
    if (undoes) MovieRestoreEditSnapshot(film, snapshot);
    MovieDisposeEditSnapshot(snapshot);
    for (const int track : {1, 2})
      EXPECT_EQ(TrackIsEnabled(MovieGetTrackByIndex(film, track)), track == language + 1)
          << language << undoes;
  }
}

TEST_F(MovieFiles, ATrackWhoseFileWasAwayIsOnInOtherFilms) {
  makeDependentMovie(true);
  std::filesystem::rename(folder.host("a.mov"), folder.host("away"));
  // The file is away only while the movie is opened. It is back for the rest, but this movie goes
  // on with the tracks that it turned off.
  const OwnedMovie film = openMovie(folder.spec("top.mov"), newMovieWithoutAsking);
  std::filesystem::rename(folder.host("away"), folder.host("a.mov"));
  MovieSetSelection(film, 0, 300);
  const FileSpec file = folder.spec("flat.mov");
  // Each of these takes tracks that are off for now to another movie, where the reason no longer
  // holds, so they must be on there.
  const OwnedMovie piece(MovieCopySelection(film)),
      flat(MovieFlattenToNew(film, 0, &file, 0, 0, 0));
  const MemoryMovie other, clip;
  for (const Movie movie : {Movie(other), Movie(clip)}) {
    addVideoTrack(movie);
    addSoundTrack(movie);
  }
  ASSERT_EQ(MovieInsertSegment(film, other, 0, 300, 600), 0);
  const std::int32_t others = MovieGetTrackCount(other);
  // The second scene continues the first and must go into the same tracks. Telling tracks apart by
  // whether they are on would have added new ones.
  ASSERT_EQ(MovieInsertSegment(film, other, 300, 300, 900), 0);
  EXPECT_EQ(MovieGetTrackCount(other), others);
  for (const Movie movie : {Movie(flat), Movie(other)})
    for (int track = MovieGetTrackCount(movie); track > 0; --track)
      EXPECT_TRUE(TrackIsEnabled(MovieGetTrackByIndex(movie, track)));

  // A piece goes back into its tracks; what can be heard goes into none that is off for now.
  const std::int32_t tracks = MovieGetTrackCount(film);
  ASSERT_EQ(MovieInsertSegment(piece, film, 0, 300, 600), 0);
  EXPECT_EQ(MovieGetTrackCount(film), tracks);
  ASSERT_EQ(MovieInsertSegment(clip, film, 0, 600, 900), 0);
  // The clip's pictures join the film's own video track, which is on. Its sound finds only a track
  // that is off, and so gets one of its own.
  ASSERT_EQ(MovieGetTrackCount(film), tracks + 1);
  EXPECT_TRUE(TrackIsEnabled(MovieGetTrackByIndex(film, tracks + 1)));
}

TEST_F(MovieFiles, ASceneIsSeenWhereItGoesWhileAnotherClipIsAway) {
  {
    FileMovie film(folder.spec("film.mov"));
    for (const std::string name : {"a.mov", "b.mov"}) {
      FileMovie clip(folder.spec(name));
      addVideoTrack(clip);
      clip.save();
      // Both clips go into one track, "a.mov" up to 600 and "b.mov" from there to 1200, so one
      // missing file concerns a track that still has pictures to show.
      ASSERT_EQ(MovieInsertSegment(clip, film, 0, 600, name == "a.mov" ? 0 : 600), 0);
    }
    film.save();
  }
  const OwnedMovie before = openMovie(folder.spec("film.mov"));
  std::filesystem::remove(folder.host("a.mov"));
  const OwnedMovie film = openMovie(folder.spec("film.mov"), newMovieWithoutAsking);
  // 900 to 1200 comes from "b.mov", which is there. The piece must fit back into the film's one
  // track although the clip beside it is missing.
  MovieSetSelection(film, 900, 300);
  const OwnedMovie piece(MovieCopySelection(film));
  EXPECT_EQ(MovieInsertSegment(piece, film, 0, 300, 600), 0);
  EXPECT_EQ(MovieGetTrackCount(film), 1);

  const MemoryMovie other;
  // This movie was opened while both files were there, and the part taken needs only the one that
  // still is.
  EXPECT_EQ(MovieInsertSegment(before, other, 900, 300, 0), 0);
  EXPECT_TRUE(TrackIsEnabled(MovieGetTrackByIndex(other, 1)));
}

TEST_F(MovieFiles, AFilmShowsWithoutAClipOfWhichNothingIsLeftInIt) {
  for (const bool isShown : {false, true}) {
    SCOPED_TRACE(isShown);
    {
      FileMovie film(folder.spec("film.mov"));
      for (const std::string name : {"a.mov", "b.mov"}) {
        FileMovie clip(folder.spec(name));
        addVideoTrack(clip, {.syncEvery = 4, .blue = std::uint8_t(name[0])});
        addSoundTrack(clip);
        clip.save();
        // Each clip goes in at 0, so "b.mov", the later one, comes first and "a.mov" follows from
        // 600 on.
        ASSERT_EQ(MovieInsertSegment(clip, film, 0, 600, 0), 0);
      }
      // Deleting 600 units leaves nothing of "b.mov", though the media may still refer to it;
      // deleting 599 leaves one unit. A single unit that is shown is enough to need the file.
      MovieDeleteSegment(film, 0, isShown ? 599 : 600);
      film.save();
    }
    std::filesystem::remove(folder.host("b.mov"));
    const OwnedMovie film =
        openMovie(folder.spec("film.mov"), newMovieActive | newMovieWithoutAsking);
    for (const int track : {1, 2})
      EXPECT_EQ(TrackIsEnabled(MovieGetTrackByIndex(film, track)), !isShown) << track;
    if (isShown) continue;
    // Playing, reading a picture and flattening must all leave the missing file alone, since no
    // edit shows it.
    playFor(film, 100);
    EXPECT_EQ(MovieGetTrackIdleError(film, nullptr), noError);
    EXPECT_EQ(sampleAt(MovieGetTrackByIndex(film, 1), 60), frameBytes({.blue = 'a'}, 1));
    const FileSpec flat = folder.spec("flat.mov");
    EXPECT_TRUE(OwnedMovie(MovieFlattenToNew(film, 0, &flat, 0, 0, 0)));
  }
}

TEST_F(MovieFiles, NobodyIsAskedOnBehalfOfAMovieThatAnotherNames) {
  makeDependentMovie(false);
  std::filesystem::remove(folder.host("a.mov"));
  const FileSpec top = folder.spec("top.mov");
  OwnedHandle named;
  MakeFileLocator(&top, named.place(), false);
  // This movie has no tracks, only a reference to "top.mov", which in turn needs the deleted
  // "a.mov". The wish not to be asked is given for the outer one and has to hold for the inner one
  // too.
  folder.write("b.mov", atom("moov", atom("mdra", atom("dref", "alis" + contentsOf(named)))));
  askForLostFile = [](const LostFile&, FileSpec*) { return ADD_FAILURE(), cancelledError; };
  ErrorCode error;
  openMovie(folder.spec("b.mov"), newMovieWithoutAsking, &error);
  EXPECT_EQ(error, unresolvedDataReferenceError);
}

TEST_F(MovieFiles, LinksAreRemovedAtBothEnds) {
  const FileSpec other = folder.spec("b.mov");
  const FileMovie a(spec, 0);
  const auto addLink = [](const char* direction, const FileSpec& target, const std::string& tail,
                          int id) {
    OwnedHandle locator;
    MakeFileLocator(&target, locator.place(), false);
    // Takes the first 4 bytes of the locator for the direction and adds a tail. The resource goes
    // into the current file, so the links of the first movie have to be made before the second
    // file is opened.
    AddResourceToCurrentFile(newHandle(direction + contentsOf(locator).substr(4) + tail),
                             "alis"_4cc, id, CountedString());
  };
  const auto tail = [](char id) { return std::string("voom") + id + std::string(3, 0); };
  addLink("fore", other, tail(5), 1);
  addLink("fore", other, tail(6), 2);
  // This tail breaks off after three bytes, so no number can be read from it. It has to be passed
  // over and stay where it is.
  addLink("fore", other, "voo", 3);
  const FileMovie b(other, 0);
  addLink("back", spec, tail(5), 1);
  addLink("back", spec, tail(6), 2);
  EXPECT_EQ(ResourceFileRemoveForwardMovieLinks(a.file(), 5), 0);
  // Resources are counted in both files, 3 + 2 = 5 at first. Link 5 goes from both ends, which
  // leaves 3.
  EXPECT_EQ(CountResourcesOfType("alis"_4cc), 3);
  EXPECT_EQ(ResourceFileRemoveBackwardMovieLinks(b.file()), 0);
  // Removing the rest from the other side takes link 6 out of both files. The broken one is left.
  EXPECT_EQ(CountResourcesOfType("alis"_4cc), 1);
}

}  // namespace
}  // namespace lumenfold

// Takes the place of the system's function for the whole test program. The real one is looked up
// once as the next of that name and called first, so the other fields are true; the room is
// changed only while a SmallDisk is alive, and then for any path.
extern "C" int statvfs(const char* path, struct statvfs* status) noexcept {
  static const auto next = reinterpret_cast<decltype(&statvfs)>(dlsym(RTLD_NEXT, "statvfs"));
  const int result = next(path, status);
  // Room is told in blocks: 1,000,000 bytes with blocks of 4096 give 244. The larger of the two
  // values makes it at least one block, also when more is taken than the disk holds and left() is
  // negative.
  if (const auto* disk = lumenfold::SmallDisk::present)  // one that tells of none doesn't know
    status->f_bavail = std::max<std::int64_t>(disk->left(), status->f_frsize) / status->f_frsize;
  return result;
}
