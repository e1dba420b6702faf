// Documents are open here, and another program does something to their files. What is saved then is
// there afterwards, or the answer says that it isn't; and what nobody else has touched can be
// saved.

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <signal.h>

#include "platform/system/folders.h"
#include "storage/files/fork_lock.h"
#include "storage/preference_loans.h"
#include "support/other_program.h"
#include "support/temporary_folder.h"
#include "support/test_movies.h"

namespace lumenfold {
namespace {

namespace fs = std::filesystem;

// ---- Documents, in the working folder ----------------------------------------------------------

enum Kind { film, filmInDataFork, resourceFile, preferences, kindCount };
// In the order of Kind, which is the index. The last one is never opened under this name; it only
// appears in messages.
constexpr const char* names[] = {"film.mov", "data.mov", "file", "(the preferences)"};
// Only the two kinds of film have an entry, so a Film must not be made for another kind.
constexpr std::int16_t movieIds[] = {128, movieInDataFork};

// One program's view of a file, taken when the object is made. The letter passed to save() is a
// signature that has() looks for later, and 0 asks only whether the file is whole. Several can be
// open on the same file, and then the older ones stand for a program that doesn't know what has
// happened since.
class Document {
 public:
  virtual ~Document() = default;
  // Does nothing unless a kind has something to add before it is saved; only Film does.
  virtual void edit(char) {}
  virtual ErrorCode save(char who) = 0;
  /// Whether it is whole, and what somebody has saved is in it.
  virtual bool has(char who) = 0;
};

// The movie is read once, at the start, and keeps that state while the file changes under it. The
// file itself is either held open the whole time or opened by name for each save.
class Film : public Document {
 public:
  Film(Kind kind, bool staysOpen) : spec_(names[kind]), id_(movieIds[kind]) {
    // Needed where the file loses its name meanwhile: a save that opened it by name would no
    // longer find it. Otherwise held_ stays 0, and save() goes by that.
    if (staysOpen) MovieFileOpen(&spec_, &held_, FilePermission::readWrite);
  }
  ~Film() override { MovieFileClose(held_); }

  // The letter becomes the colour of the new track, from which has() can work out what its frames
  // must look like.
  void edit(char who) override { addVideoTrack(movie_, {.blue = std::uint8_t(who)}); }
  ErrorCode save(char who) override {
    // The volume is the signature that has() reads.
    MovieSetPreferredVolume(movie_, who);  // without a change of length
    FileReference file = 0;
    if (!held_)
      if (const ErrorCode error = MovieFileOpen(&spec_, &file, FilePermission::readWrite))
        return error;
    // One of the two is 0: file is opened only when nothing is held.
    const ErrorCode error = MovieFileUpdateResource(movie_, held_ ? held_ : file, id_, nullptr);
    // Closes what was opened for this save; a held file stays open for the next one.
    MovieFileClose(file);
    return error;
  }
  bool has(char who) override {
    for (int track = MovieGetTrackCount(movie_); track > 0; --track) {
      // Frames last 60 units, so 540 is the start of frame 9. Its blue is taken from the frame
      // itself, at byte 3, and the whole frame is then compared with what that colour gives. So a
      // track passes whoever added it, but not with samples that are cut off or mixed up.
      const std::string frame = sampleAt(MovieGetTrackByIndex(movie_, track), 540);
      if (frame != frameBytes({.blue = std::uint8_t(frame.at(3))}, 9)) return false;
    }
    // A movie that couldn't be opened is not whole, even if the loop found no track to object to.
    return movie_ && (who == 0 || MovieGetPreferredVolume(movie_) == who);
  }

 private:
  const FileSpec spec_;
  const std::int16_t id_;
  FileReference held_ = 0;
  // Has to stand behind spec_, as members are initialised in this order. The movie is read before
  // the constructor's body opens the file to hold it.
  const OwnedMovie movie_ = openMovie(spec_);
};

/// Each has a resource of his own. Between them lies one that grows with the first.
class ResourceFile : public Document {
 public:
  // Open from here to the destructor, so this kind needs no staysOpen.
  ResourceFile() : file_(OpenResourceFileByName(CountedString(names[resourceFile]))) {}
  ~ResourceFile() override { CloseResourceFile(file_); }

  ErrorCode save(char who) override {
    // Without the resource there is nothing to write, and the last error tells why.
    if (!change(who)) return LastResourceError();
    UpdateResourceFile(file_);
    return LastResourceError();
  }
  /// All else in the file stays as it is.
  ErrorCode writeAtOnce(char who) {
    WriteChangedResource(change(who));
    // Fetched before the next call can replace it.
    const ErrorCode error = LastResourceError();
    // Keeps the closing in the destructor from writing the rest of the file after all.
    SetResourceFileAttributes(file_, resourceFileReadOnly);
    return error;
  }
  bool has(char who) override {
    // Several of these may be open at once, and the lookups go to the current file.
    SelectResourceFile(file_);
    for (const char each : {'a', 'b'}) {
      const std::string text = contentsOf(LoadResourceByIdInCurrentFile("TEST"_4cc, each));
      // Both resources are checked, whoever is asked for: one that has grown over its neighbour
      // would leave foreign letters there. They start with one byte and have 100 once saved, so
      // the length tells whether this one was saved.
      if (text != std::string(text.size(), each) || (each == who && text.size() < 100))
        return false;
    }
    return true;
  }

 private:
  // Marks the resource whose ID is the letter's code, and leaves the writing to the caller, who
  // does it for the whole file or for this resource alone.
  Handle change(char who) {
    SelectResourceFile(file_);
    const Handle resource = LoadResourceByIdInCurrentFile("TEST"_4cc, who);
    if (!resource) return nullptr;
    ResizeHandle(resource, 100);
    // The block may have moved when it grew, so the handle is followed only now.
    std::memset(*resource, who, 100);
    MarkResourceChanged(resource);
    return resource;
  }

  const ResourceFileRef file_;
};

// Holds nothing between calls: each one goes to the stored preferences afresh. So no event makes
// its save fail.
class Preferences : public Document {
 public:
  ErrorCode save(char who) override {
    // The letter takes the place of the zero byte, which gives an item of its own to each writer:
    // 'prea' for a, 'preb' for b.
    return savePreferenceItem("pre\0"_4cc | who, std::array<std::uint8_t, 4>{1, 2, 3, 4});
  }
  bool has(char who) override { return who == 0 || !loadPreferenceItem("pre\0"_4cc | who).empty(); }
};

std::unique_ptr<Document> open(Kind kind, bool staysOpen = false) {
  if (kind == preferences) return std::make_unique<Preferences>();
  if (kind == resourceFile) return std::make_unique<ResourceFile>();
  return std::make_unique<Film>(kind, staysOpen);
}

// Writes into the current folder and the current preferences folder, so begin() sets both first.
void createAll() {
  for (const Kind kind : {film, filmInDataFork}) {
    FileMovie made(FileSpec(names[kind]), kind == film ? 0 : createWithoutResourceFork);
    addVideoTrack(made);
    made.save(movieIds[kind]);
  }
  CreateResourceFileByName(CountedString(names[resourceFile]));
  const ResourceFileRef file = OpenResourceFileByName(CountedString(names[resourceFile]));
  // One byte each, under the letter's code as ID. The first save makes 100 of it.
  for (const char each : {'a', 'b'})
    AddResourceToCurrentFile(newHandle({&each, 1}), "TEST"_4cc, each, CountedString());
  CloseResourceFile(file);
  // Makes sure that the preferences exist before anything happens to the files, under a letter
  // that no test asks for.
  Preferences().save('x');
}

// In the order of Kind, because the tests fill a vector in this order and then use the kind as its
// index.
constexpr Kind kinds[] = {film, filmInDataFork, resourceFile, preferences};

// ---- What another program does meanwhile -------------------------------------------------------

void forEachFile(const fs::path& folder, auto use) {
  // Collected first, as the callers rename, remove and add files, and a folder that changes while
  // it is read may show a file twice or not at all. The normal form turns "./file" into "file",
  // which can be put behind "old" or "new".
  std::vector<fs::path> files;
  for (const auto& each : fs::directory_iterator(folder))
    if (each.is_regular_file()) files.push_back(each.path().lexically_normal());
  for (const fs::path& file : files) use(file);
}

/// In the place of each file.
void putCopies(const std::string& behind) {
  forEachFile(".", [&](const fs::path& file) {
    // Built in another folder and then moved over the old name, so the name leads to a different
    // file with the same bytes. Text behind them changes the length as well.
    fs::copy_file(file, "new/copy");
    // The stream is a temporary, so it is written out and closed before the renaming.
    std::ofstream("new/copy", std::ios::app) << behind;
    fs::rename("new/copy", file);
  });
}

// Opens each document afresh, so these saves know the current state and must succeed.
void saveAll() {
  for (const Kind kind : kinds) EXPECT_EQ(open(kind)->save('b'), noError);
}

// As saveAll, but the films get another track first and so their files grow.
void extendAll() {
  for (const Kind kind : kinds) {
    const auto document = open(kind);
    document->edit('b');
    EXPECT_EQ(document->save('b'), noError);
  }
}

// What happens between opening and saving, and what the program that had the documents open must
// be told. The answers are in the order of Kind, and those left out are 0, for success.
struct Event {
  const char* name;
  void (*happens)();
  std::array<ErrorCode, kindCount> answers;
  char leaves = 0;  // who has saved there
  // The films keep their files open, and the test doesn't look for them by name afterwards.
  bool staysOpen = false;
};
constexpr ErrorCode no = resourceMapReadOnlyError;
// The other program is told only an index into this table. "Another identity" and "replaced"
// differ in nothing but the bytes put behind the copies: the films may still be saved over an
// equal copy, but not over one that is longer.
const Event events[] = {
    {"nothing", [] {}, {}},
    {"saved", saveAll, {no, no, no, 0}, 'b'},
    {"extended", extendAll, {no, no, no, 0}, 'b'},
    {"saved in place",
     [] {
       // A second name for each file, so that there is a link to lose if a save put a new file in
       // its place. The plus keeps it apart from the copy that begin() has put into the same
       // folder.
       forEachFile(".",
                   [](const fs::path& file) { fs::create_hard_link(file, "old" / file += "+"); });
       saveAll();
     },
     {no, no, no, 0},
     'b'},
    {"written in part", [] { EXPECT_EQ(ResourceFile().writeAtOnce('b'), noError); }, {0, 0, no, 0}},
    {"another identity, as after a new mount", [] { putCopies(""); }, {0, 0, no, 0}},
    {"replaced", [] { putCopies("more"); }, {no, no, no, 0}},
    {"replaced by an older copy",
     [] { forEachFile("old", [](const fs::path& file) { fs::rename(file, file.filename()); }); },
     {no, no, no, 0}},
    {"renamed",
     [] { forEachFile(".", [](const fs::path& file) { fs::rename(file, "new" / file); }); },
     {},
     0,
     true},
    {"deleted",
     [] { forEachFile(".", [](const fs::path& file) { fs::remove(file); }); },
     {no, no, no, 0},
     0,
     true},
};

// ---- Tests -------------------------------------------------------------------------------------

constexpr const char* numberVariable = "LUMENFOLD_NUMBER";

// Each begin() starts over in a fresh folder, which is both the working folder and the place of
// the preferences, so that an event reaches all kinds through the files of one folder.
class ChangedMeanwhile : public testing::Test {
 protected:
  // Runs before the members are destroyed, so the program has left the folder when that goes.
  ~ChangedMeanwhile() override { fs::current_path(before_); }

  /// The number tells the other program what it is to do.
  void begin(int number) {
    folder.emplace();
    fs::current_path(folder->host(""));
    platform::setPreferencesFolder(folder->host("").string());
    // Has to come before the copies below, which are the older state that an event puts back.
    createAll();
    for (const char* each : {"old", "new"}) fs::create_directory(each);
    forEachFile(".", [](const fs::path& file) { fs::copy_file(file, "old" / file); });
    // The environment is handed on to programs started later, and beginOther() reads the number
    // there.
    setenv(numberVariable, std::to_string(number).c_str(), true);
  }

  const MovieClientScope client;
  std::optional<TemporaryFolder> folder;

 private:
  // Taken when the fixture is made, before begin() changes the folder.
  const fs::path before_ = fs::current_path();
};

// The other side of begin(): the same folder and the same preferences, and then the number, whose
// meaning depends on the test that asks.
int beginOther() {
  fs::current_path(OtherProgram::folder());
  platform::setPreferencesFolder(OtherProgram::folder().string());
  return std::atoi(getenv(numberVariable));
}

// Not a test by itself: the prefix keeps it out of an ordinary run, and another test starts it as
// a program of its own, by the name without the prefix.
TEST(OtherProgram, DISABLED_LetsItHappen) {
  const MovieClientScope client;
  events[beginOther()].happens();
}

// Opens and edits all documents, lets the other program act, and compares what each save answers.
// Then the files are opened anew, since an answer alone doesn't show what is stored.
TEST_F(ChangedMeanwhile, AreSavedOrRefused) {
  for (const bool hasLocks : {true, false})
    for (const Event& event : events) {
      SCOPED_TRACE(testing::Message() << event.name << ", locks: " << hasLocks);
      // The event is a reference into the table, so the difference of the addresses is its index.
      begin(static_cast<int>(&event - events));
      platform::refuseFileLocks(!hasLocks);
      std::vector<std::unique_ptr<Document>> documents;
      for (const Kind kind : kinds) {
        documents.push_back(open(kind, event.staysOpen));
        EXPECT_TRUE(documents.back()->has(0)) << names[kind];
        // Before the other program starts, so that there are unsaved changes when it acts.
        documents.back()->edit('a');
      }
      OtherProgram("LetsItHappen", *folder).finish();
      for (const Kind kind : kinds)
        EXPECT_EQ(documents[kind]->save('a'), event.answers[kind]) << names[kind];
      platform::refuseFileLocks(false);
      if (event.staysOpen) continue;  // under another name by now
      for (const Kind kind : kinds) {
        const bool isRefused = event.answers[kind];
        // After a refusal the file must have what the event left there, otherwise the new save. In
        // "saved" a film is refused and has b; in "written in part" it is saved and has a, while
        // the resource file is refused and need only be whole.
        EXPECT_TRUE(open(kind)->has(isRefused ? event.leaves : 'a')) << names[kind];
        if (!isRefused) continue;
        // The refusal is for the old document and not for the file: one opened now can save, and
        // the old one is refused even after that.
        EXPECT_EQ(open(kind)->save('b'), noError) << names[kind];
        EXPECT_EQ(documents[kind]->save('a'), no) << names[kind];  // still
      }
    }
}

TEST_F(ChangedMeanwhile, AreNotReplacedBySelfContainedOnesEither) {
  begin(0);
  for (const Kind kind : {film, filmInDataFork}) {
    FileSpec spec(names[kind]);
    const OwnedMovie movie = openMovie(spec);
    // A second document in the same program is enough to change the file behind the movie's back.
    EXPECT_EQ(open(kind)->save('b'), noError);
    EXPECT_EQ(MovieConvertToFile(movie, nullptr, &spec, movieFileType, 0, 0, nullptr, 0,
                                 exportAsSelfContainedMovie),
              no);
    if (kind == filmInDataFork) {
      // This call answers with a movie, so the reason for the null has to be fetched separately.
      EXPECT_EQ(MovieFlattenToNew(movie, flattenWithMovieAtom, &spec, 0, 0, 0), nullptr);
      EXPECT_EQ(TakeMovieError(), no);
    }
    EXPECT_TRUE(open(kind)->has('b')) << names[kind];
  }
}

TEST_F(ChangedMeanwhile, CanBeSavedAfterASaveThatFailed) {
  begin(0);
  for (const Kind kind : {film, filmInDataFork}) {
    const auto document = open(kind);
    for (const bool lasting : {false, true}) {
      bool hasFailed = true;
      // Lets the first call to the disk fail, then the second, and so on, until a save gets
      // through before its turn comes. With lasting, the calls after it fail too, so nothing can
      // be put right until the failing is stopped.
      for (int call = 1; hasFailed; ++call) {
        platform::failFileCall(call, lasting ? ENOSPC : EIO, lasting);
        document->save('b');
        hasFailed = platform::stopFailingFileCalls();
        // The same document again: the failed save must not have left it believing that somebody
        // else changed the file.
        EXPECT_EQ(document->save('a'), noError) << names[kind] << ", call " << call;
      }
    }
  }
}

TEST_F(ChangedMeanwhile, GoOnWhenTheyWereOpenedThroughALink) {
  begin(0);
  // The target counts from the folder of the link, hence the two dots.
  fs::create_symlink(fs::path("..") / names[filmInDataFork], "new/link.mov");
  const OwnedMovie movie = openMovie(FileSpec("new/link.mov"));
  // Replaces the film itself; the link lies in a subfolder and still leads to the name.
  putCopies("");
  MovieSetPreferredVolume(movie, 'a');
  const FileSpec spec(names[filmInDataFork]);
  FileReference file = 0;
  MovieFileOpen(&spec, &file, FilePermission::readWrite);
  EXPECT_EQ(MovieFileUpdateResource(movie, file, movieInDataFork, nullptr), noError);
  MovieFileClose(file);
  EXPECT_NO_THROW(addVideoTrack(movie));
  // What was saved must find its samples without the link, for has() reads them.
  fs::remove("new/link.mov");
  EXPECT_TRUE(open(filmInDataFork)->has('a'));
}

/// As another program has it that sleeps in the middle of a save.
TEST_F(ChangedMeanwhile, AreBusyWhileAnotherProgramKeepsTheLock) {
  begin(0);
  std::vector<platform::FileHandle> sleepers;
  std::vector<std::unique_ptr<Document>> documents;
  for (const Kind kind : kinds) documents.push_back(open(kind));
  forEachFile(".", [&](const fs::path& file) {
    sleepers.push_back(platform::CreateFileA(file.string(), platform::FileAccess::readWrite,
                                             platform::FileCreation::existing));
    // Without these locks the rest would show nothing.
    EXPECT_EQ(platform::lockFile(sleepers.back(), platform::FileAccess::readWrite),
              platform::FileLocking::done);
  });
  {
    const platform::StoppedClock clock;
    for (const Kind kind : kinds) {
      EXPECT_TRUE(open(kind)->has(0)) << names[kind];  // reading does without
      EXPECT_EQ(documents[kind]->save('a'), fileBusyError) << names[kind];
    }
  }
  // The locks go with the handles, and the documents that were refused before can now be saved.
  for (const auto file : sleepers) platform::CloseHandle(file);
  for (const Kind kind : kinds) EXPECT_EQ(documents[kind]->save('a'), noError) << names[kind];
}

TEST_F(ChangedMeanwhile, AreNotKeptByAChildThatWasForkedDuringASave) {
  begin(1);
  const FileSpec spec(names[filmInDataFork]);
  FileReference file = 0;
  MovieFileOpen(&spec, &file, FilePermission::readWrite);
  pid_t child = 0;
  {
    // The child is made while the lock is held, and inherits the open file with it.
    const ForkLock lock(file);
    child = ::fork();
    // The child must not leave this block, or it would run the destructor of the lock and the rest
    // of the test.
    if (child == 0)
      while (true) ::pause();
  }
  MovieFileClose(file);
  // The child still lives and has its copy of the file. The other program's save must succeed all
  // the same.
  OtherProgram("LetsItHappen", *folder).finish();
  ::kill(child, SIGKILL);
  ::waitpid(child, nullptr, 0);
  EXPECT_TRUE(open(filmInDataFork)->has('b'));
}

TEST_F(ChangedMeanwhile, OpenWhileSamplesWaitHere) {
  begin(1);
  const OwnedMovie movie = openMovie(FileSpec(names[filmInDataFork]));
  addTrack(movie, videoMediaType, 600, 8, 6, [&](Media media) {
    addSamples(media, describeVideo({}), frameBytes({}, 0), 60);
    // These samples belong to a track that is not finished, and yet the other program must be able
    // to save into the same file.
    OtherProgram("LetsItHappen", *folder).finish();
    EXPECT_TRUE(open(filmInDataFork)->has('b'));
  });
}

// Started from the progress procedure below, while the flattening is under way; there its save
// must be answered with busy.
TEST(OtherProgram, DISABLED_IsKeptOut) {
  const MovieClientScope client;
  beginOther();
  const platform::StoppedClock clock;
  EXPECT_EQ(open(filmInDataFork)->save('b'), fileBusyError);
}

struct OtherSaves {
  const TemporaryFolder& folder;
  const ErrorCode answer;

  // Gets the object back from the number that was registered with it. The other program runs
  // inside this call, so the copy can't go on meanwhile, and the answer then decides whether it
  // goes on at all.
  static ErrorCode onProgress(Movie, std::int16_t message, std::int16_t, FixedPoint, Word self) {
    const auto& [folder, answer] = *fromWord<OtherSaves*>(self);
    if (message == progressOpen) OtherProgram("IsKeptOut", folder).finish();
    return answer;
  }
};

/// Or the copy would swallow what the other one has saved, or cut it off when it is given up.
TEST_F(ChangedMeanwhile, AreBusyWhileTheyAreFlattenedInTheirPlace) {
  for (const bool isGivenUp : {false, true}) {
    begin(0);
    const FileSpec spec(names[filmInDataFork]);
    const OwnedMovie movie = openMovie(spec);
    // The movie keeps the address only, so this has to live until the flattening is over.
    OtherSaves other{*folder, isGivenUp ? cancelledError : noError};
    const platform::StoppedClock clock;
    MovieSetProgressProc(movie, OtherSaves::onProgress, toWord(&other));
    MovieProgressBegin(movie, progressExport, 1'000'000);  // the flattening is part of a long one
    platform::putClockForward(2000);
    const OwnedMovie flat(MovieFlattenToNew(movie, flattenWithMovieAtom, &spec, 0, 0, 0));
    EXPECT_EQ(TakeMovieError(), isGivenUp ? progressStoppedError : noError);
    MovieProgressEnd(movie);
    EXPECT_TRUE(open(filmInDataFork)->has(0));
    // The lock must be gone again, after a finished copy as after one given up.
    EXPECT_EQ(open(filmInDataFork)->save('b'), noError);
  }
}

TEST(OtherProgram, DISABLED_IsKilled) {
  const MovieClientScope client;
  // Here the number is not an event but the call to the disk at which the program is killed.
  platform::failFileCall(beginOther(), platform::killsProgram);
  for (const Kind kind : kinds) {
    const auto document = open(kind);
    document->edit('b');
    document->save('b');
  }
}

// Kills the other program at ever later calls until it gets to its end and answers 0. The steps
// grow, to save time: 1, 2, 3, 4, 6, 8, 11, 14.
TEST_F(ChangedMeanwhile, AreWholeWhenAnotherProgramIsKilled) {
  for (int call = 1, status = 1; status; call += 1 + call / 4) {
    SCOPED_TRACE(call);
    begin(call);
    // Counted before the kill. A killed program may leave a file behind, but after the next saves
    // there must be as many as before.
    const std::size_t files = folder->count();
    status = OtherProgram("IsKilled", *folder).wait();
    for (const Kind kind : kinds) {
      EXPECT_TRUE(open(kind)->has(0)) << names[kind];
      EXPECT_EQ(open(kind)->save('a'), noError) << names[kind];
      EXPECT_TRUE(open(kind)->has('a')) << names[kind];
    }
    EXPECT_EQ(folder->count(), files);  // nothing stays beside them
  }
}

}  // namespace
}  // namespace lumenfold
