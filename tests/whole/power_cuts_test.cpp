// A film is saved now and then while it is recorded, and the power fails, the program is killed or
// the disk is full. Then it is there as it was saved last.

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <signal.h>
#include <sys/stat.h>

#include <list>
#include <map>
#include <set>

#include "support/other_program.h"
#include "support/stored_atoms.h"
#include "support/temporary_folder.h"
#include "support/test_movies.h"

namespace lumenfold {
namespace {

namespace fs = std::filesystem;
using Files = std::map<std::string, std::string>;  // by name

/// What a power cut leaves of a folder. While a program waits for a file, what it has overwritten
/// since the last wait comes to the disk in any order, and a new length behind it. A wait for the
/// folder brings the names there. Of a program that is killed all is there, but half of a write.
class Disk {
 public:
  // The folder as it is now counts as being on the disk; pwrite and fsync below report to this
  // object from here on, until it is gone.
  explicit Disk(const TemporaryFolder& folder) : folder_(folder) {
    for (const auto& [name, contents] : filesNow())
      contents_[numberOf(folder.host(name))] = contents;
    noteNames(folder.host(""));
    present = this;
  }
  ~Disk() { present = nullptr; }
  Disk(const Disk&) = delete;

  // Names and contents are each as of their last wait. So a file renamed over another still shows
  // the old contents until the folder is waited for, and one never waited for itself is missing.
  Files files() const {
    Files files;
    for (const auto& [name, number] : names_)
      if (contents_.contains(number)) files[name] = contents_.at(number);
    return files;
  }
  /// Whatever a cut or a kill could have left since this was asked last.
  std::set<Files> takeCuts() { return std::exchange(cuts_, {}); }

  /// When half of it is written.
  void write(int file, std::string_view bytes, std::size_t offset) {
    // Kept by the file's number, not its name, and copied, for the caller's bytes may be gone by
    // the next wait.
    writes_[numberOf(pathOf(file))].emplace_back(offset, bytes);
    // The real file already has the first half of this write, so the folder as it is shows what a
    // kill would leave.
    cuts_.insert(filesNow());
  }

  // Plays through the writes since the last wait, one by one upon the old contents, then all
  // together at the old length, and takes over the real file last.
  void waitFor(int file) {
    const fs::path path = pathOf(file);
    if (fs::is_directory(path)) return noteNames(path);
    std::string& contents = contents_[numberOf(path)];
    const std::string before = contents;
    std::string all = before;
    for (const auto& [offset, bytes] : std::exchange(writes_[numberOf(path)], {})) {
      // What lies behind the old end can't be seen before the new length is on the disk. Of 50
      // bytes written at 80 into a file of 100, only 20 count here, tried as 10 and as 20.
      if (offset >= before.size()) continue;
      const std::string_view within = std::string_view(bytes).substr(0, before.size() - offset);
      all.replace(offset, within.size(), within);
      for (const std::size_t size : {within.size() / 2, within.size()}) {
        contents = before;
        // contents refers into contents_, and the comma has it changed before files() reads it.
        cuts_.insert((contents.replace(offset, size, within, 0, size), files()));
      }
    }
    contents = all;
    cuts_.insert(files());
    // Through /proc this is a new opening, so the place in the caller's descriptor doesn't move,
    // and a file without a name is read too.
    std::ifstream now(path, std::ios::binary);
    contents = {std::istreambuf_iterator<char>(now), {}};
  }

  static inline Disk* present = nullptr;

 private:
  static fs::path pathOf(int file) { return "/proc/self/fd/" + std::to_string(file); }
  static ino_t numberOf(const fs::path& path) {
    struct stat status = {};
    ::stat(path.c_str(), &status);
    return status.st_ino;
  }
  Files filesNow() const {
    Files files;
    for (const auto& entry : fs::directory_iterator(folder_.host("")))
      files[entry.path().filename()] = folder_.read(entry.path().filename());
    return files;
  }
  void noteNames(const fs::path& folder) {
    names_.clear();
    for (const auto& entry : fs::directory_iterator(folder))
      names_[entry.path().filename()] = numberOf(entry);
  }

  const TemporaryFolder& folder_;
  std::map<std::string, ino_t> names_;
  std::map<ino_t, std::string> contents_;
  std::map<ino_t, std::vector<std::pair<std::size_t, std::string>>> writes_;
  std::set<Files> cuts_;
};

/// How long files can grow on a full disk.
std::size_t endOfDisk = std::string::npos;

struct Place {
  const char* name;
  std::uint32_t creationFlags;
  std::int16_t id;
};
constexpr Place places[] = {{"data.mov", createWithoutResourceFork, movieInDataFork},
                            {"both.mov", 0, movieInDataFork},
                            {"resource.mov", 0, 128}};

/// Its data stays open.
class Recording {
 public:
  Recording(const FileSpec& spec, const Place& place)
      : film_(spec, place.creationFlags),
        id_(place.id),
        track_(MovieNewTrack(film_, 8 * fixedOne, 6 * fixedOne, 0)),
        media_(TrackNewMedia(track_, videoMediaType, 600, nullptr, 0)) {
    mustWork(MediaOpenDataHandlers(media_), "opening the data");
  }

  void record() {
    addSamples(media_, describeVideo({}), frameBytes({}, frames_), 60);
    // Frame n goes in at 60 * n of the track and the media, so the count rises only afterwards.
    mustWork(TrackInsertMedia(track_, 60 * frames_, 60 * frames_, 60, fixedOne), "inserting");
    ++frames_;
  }
  /// The note grows, stays or shrinks, and with it the movie.
  void save(int version) {
    // One for each version from 1 to 11. The volume and every byte of the note are the version, so
    // a movie pieced together from two saves gives itself away in versionOf.
    constexpr int sizes[] = {100, 200, 200, 300, 100, 500, 600, 600, 900, 400, 900};
    const std::string note(sizes[version - 1], char(version));
    UserDataSetItem(MovieGetUserData(film_), note.data(), note.size(), "note"_4cc, 1);
    MovieSetPreferredVolume(film_, version);
    std::int16_t id = id_;
    mustWork(version == 1 ? MovieFileAddResource(film_, film_.file(), &id, nullptr)
                          : MovieFileUpdateResource(film_, film_.file(), id, nullptr),
             "saving");
  }

 private:
  FileMovie film_;
  const std::int16_t id_;
  const Track track_;
  const Media media_;
  int frames_ = 0;
};

/// 0 when the film doesn't open, is of several versions, or a frame isn't what was recorded.
int versionOf(const FileSpec& spec) try {
  const OwnedMovie film = openMovie(spec);
  if (!film) return 0;
  const Track track = MovieGetTrackByIndex(film, 1);
  for (int frame = 0; frame < TrackGetDuration(track) / 60; ++frame)
    if (sampleAt(track, 60 * frame) != frameBytes({}, frame)) return 0;
  const int version = MovieGetPreferredVolume(film);
  const TestHandle note;
  UserDataGetItem(MovieGetUserData(film), note, "note"_4cc, 1);
  const std::string bytes = note.bytes();
  return std::ranges::count(bytes, char(version)) == std::ssize(bytes) ? version : 0;
} catch (const std::runtime_error&) {
  return 0;
}
int versionOf(const Files& files, const char* name) {
  const TemporaryFolder folder;
  for (const auto& [each, contents] : files) folder.write(each, contents);
  return versionOf(folder.spec(name));
}

// Saves versions 1 to 11 and after each opens every state that Disk noted: it has to be the
// version before or the new one, and nothing between. Once the save is back, only the new one will
// do.
TEST(PowerCuts, LeaveAFilmAsItWasSavedLast) {
  const MovieClientScope client;
  for (const Place& place : places) {
    const TemporaryFolder folder;
    Recording recording(folder.spec(place.name), place);
    Disk disk(folder);
    for (int version = 1; version < 12; ++version) {
      SCOPED_TRACE(testing::Message() << place.name << ' ' << version);
      // New frames come with versions 1, 5 and 9; the saves between write the movie alone.
      if (version % 4 == 1) recording.record();
      recording.save(version);
      // The cuts are taken for version 1 too, though there was no film before to fall back on, or
      // they would count against version 2.
      for (const Files& files : disk.takeCuts())
        if (version > 1) {
          const int found = versionOf(files, place.name);
          EXPECT_TRUE(found == version - 1 || found == version) << found;
        }
      EXPECT_EQ(versionOf(disk.files(), place.name), version);
    }
    if (place.id != movieInDataFork) continue;
    const MemoryMovie other;  // exported into the file that is still recorded into
    addVideoTrack(other);
    // No version reaches 99, and with no note the volume alone decides.
    MovieSetPreferredVolume(other, 99);
    const FileSpec spec = folder.spec(place.name);
    EXPECT_TRUE(OwnedMovie(MovieFlattenToNew(other, flattenWithMovieAtom, &spec, 0, 0, 0)));
    EXPECT_EQ(versionOf(disk.files(), place.name), 99);
  }
}

/// Its last atom reaches further than the file.
TEST(PowerCuts, LeaveAFileThatFurtherSamplesAndFilmsGoInto) {
  const MovieClientScope client;
  for (const char* const lastAtom : {"mdat", "moov"}) {
    SCOPED_TRACE(lastAtom);
    const TemporaryFolder folder;
    const FileSpec spec = folder.spec("a.mov");
    const auto cut = [&] {
      std::string bytes = folder.read("a.mov");
      // Eight bytes give way to twelve: a size of 1000, the type and four bytes of contents.
      bytes.replace(bytes.size() - 8, 8, stored::longs({1000}) + lastAtom + "some");
      folder.write("a.mov", bytes);
      return bytes;
    };
    const auto expectTracks = [&] {
      const OwnedMovie film = openMovie(spec);
      for (const std::uint8_t track : {1, 2})
        EXPECT_EQ(sampleAt(MovieGetTrackByIndex(film, track), 0), frameBytes({.blue = track}, 0));
      EXPECT_LT(folder.read("a.mov").size(), 20'000);
    };
    {
      FileMovie made(spec);
      addVideoTrack(made, {.blue = 1});
      made.save();
    }
    cut();
    // Two movies from one file: film is saved into it and so knows the change, while old still
    // describes the file as it was. So old's export is refused and must leave every byte.
    const OwnedMovie film = openMovie(spec), old = openMovie(spec);
    addVideoTrack(film, {.blue = 2});
    FileReference file = 0;
    MovieFileOpen(&spec, &file, FilePermission::readWrite);
    EXPECT_EQ(MovieFileUpdateResource(film, file, movieInDataFork, nullptr), 0);
    MovieFileClose(file);
    expectTracks();

    const std::string before = cut();
    EXPECT_FALSE(OwnedMovie(MovieFlattenToNew(old, flattenWithMovieAtom, &spec, 0, 0, 0)));
    EXPECT_EQ(TakeMovieError(), changedMeanwhileError);
    EXPECT_EQ(folder.read("a.mov"), before);
    EXPECT_TRUE(OwnedMovie(MovieFlattenToNew(film, flattenWithMovieAtom, &spec, 0, 0, 0)));
    expectTracks();
  }
}

// Disabled, so that it runs only when the next test starts it by name as another process.
TEST(OtherProgram, DISABLED_IsKilledWhileItRecords) {
  const MovieClientScope client;
  // All stay open up to the kill, so no destructor gets to tidy up.
  std::list<Recording> recordings;
  for (const Place& place : places) {
    Recording& recording =
        recordings.emplace_back(FileSpec((OtherProgram::folder() / place.name).string()), place);
    recording.record();
    recording.save(1);
  }
  ::raise(SIGKILL);
}

TEST(KilledPrograms, LeaveAFilmAsItWasSavedLast) {
  const MovieClientScope client;
  const TemporaryFolder folder;
  OtherProgram("IsKilledWhileItRecords", folder).wait();
  for (const Place& place : places) EXPECT_EQ(versionOf(folder.spec(place.name)), 1) << place.name;
}

TEST(FullDisks, TakeAFilmThatFitsAfterOnesThatDoNot) {
  const MovieClientScope client;
  const TemporaryFolder folder;
  const FileSpec spec = folder.spec("a.mov");
  Recording recording(spec, places[0]);
  recording.record();
  recording.save(1);
  // Version 11 has a note of 900 bytes against the 100 of version 1, while 2 and 3 have 200.
  endOfDisk = folder.read("a.mov").size() + 1200;
  EXPECT_THROW(recording.save(11), std::runtime_error);
  for (const int version : {2, 3}) {  // the second has no room for a copy
    EXPECT_NO_THROW(recording.save(version));
    EXPECT_EQ(versionOf(spec), version);
  }
  // It holds for the whole process, and the tests after this one need the room.
  endOfDisk = std::string::npos;
}

}  // namespace
}  // namespace lumenfold

// Stands before the C library's pwrite and finds that one through RTLD_NEXT. With a Disk present,
// half goes out first and is noted; then the whole is written from the same offset, which covers
// the half.
extern "C" ssize_t pwrite(int file, const void* bytes, std::size_t count, off_t offset) {
  static const auto next = reinterpret_cast<decltype(&pwrite)>(dlsym(RTLD_NEXT, "pwrite"));
  if (auto* const disk = lumenfold::Disk::present) {
    next(file, bytes, count / 2, offset);
    disk->write(file, {static_cast<const char*>(bytes), count}, offset);
  }
  const std::size_t end = lumenfold::endOfDisk;
  // With the end at 1000, 300 bytes at 900 become 100, and a write at 1000 or behind it fails.
  // Without a limit, npos lets everything through.
  if (end < offset + count) {
    if (end <= static_cast<std::size_t>(offset)) return errno = ENOSPC, -1;
    count = end - offset;
  }
  return next(file, bytes, count, offset);
}

extern "C" int fsync(int file) {
  static const auto next = reinterpret_cast<decltype(&fsync)>(dlsym(RTLD_NEXT, "fsync"));
  if (auto* const disk = lumenfold::Disk::present) disk->waitFor(file);
  return next(file);
}
