// Each call to the disk in turn fails while a movie is stored: then the error is answered, or all
// was stored; and what was there before still opens.

#include <dlfcn.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>

#include "frame/owned_handle.h"
#include "platform/system/files.h"
#include "support/temporary_folder.h"
#include "support/test_movies.h"

namespace lumenfold {
namespace {

// They differ in length and colour, so holds() can't take one for the other.
constexpr TestVideo oldVideo = {.frames = 3}, newVideo = {.frames = 8, .blue = 9};

/// Whether the file opens, and its last track has every frame of this video.
bool holds(const FileSpec& spec, const TestVideo& video) {
  const OwnedMovie movie = openMovie(spec, newMovieWithoutAsking);
  // Tells the two videos apart before any sample is read: 3 frames or 8. Where a new track was
  // added to the old one, the longer of them decides.
  if (!movie || MovieGetDuration(movie) != video.frames * video.frameDuration) return false;
  // An added track comes last, so this finds the new video in an updated movie too.
  const Track track = MovieGetTrackByIndex(movie, MovieGetTrackCount(movie));
  for (int frame = 0; frame < video.frames; ++frame)
    if (sampleAt(track, frame * video.frameDuration) != frameBytes(video, frame)) return false;
  return true;
}

// The results in braces are worked out from left to right before this is called. So a file is
// closed even when the update before it failed, and the first error still wins.
ErrorCode firstOf(std::initializer_list<ErrorCode> results) {
  for (const ErrorCode result : results)
    if (result != noError) return result;
  return noError;
}

struct Place {
  const char* name;
  std::int16_t id;
  std::uint32_t creationFlags;
};
// The tests go through both, since a movie is stored in different ways in the two forks.
constexpr Place places[] = {{"data fork", movieInDataFork, createWithoutResourceFork},
                            {"resource", 128, 0}};

/// `store(spec, place, fail)` prepares, calls `fail()`, stores the new video and answers its error.
template <typename Store>
void failEachCall(bool keepsOld, Store store) {
  const MovieClientScope client;
  // For each place the movie is stored again and again, with the failure one call later each time,
  // until no call fails. With keepsOld there is a second pass, where all later calls fail as well;
  // lasting runs up to the value of the bool.
  for (const Place& place : places)
    for (int lasting = 0; lasting <= keepsOld; ++lasting)  // then even the mending fails
      for (int call = 1, failed = true; failed; ++call) {
        SCOPED_TRACE(testing::Message() << place.name << ", call " << call << ", " << lasting);
        const TemporaryFolder folder;
        const FileSpec spec = folder.spec("a.mov");
        {
          // In a block of its own, so that the old file is closed before the new video is stored.
          FileMovie old(spec, place.creationFlags);
          addVideoTrack(old, oldVideo);
          old.save(place.id);
        }
        // The store says itself when the counting starts, so its preparations are not among the
        // calls that fail.
        const ErrorCode error =
            store(spec, place, [&] { platform::failFileCall(call, EIO, lasting); });
        // False once the call's number was not reached, and then all calls have had their turn.
        failed = platform::stopFailingFileCalls();
        if (!failed) {
          EXPECT_EQ(error, noError);
        }
        // Success may be answered even when a call failed, but then the video must be there.
        if (error == noError) {
          EXPECT_TRUE(holds(spec, newVideo));
        } else if (keepsOld) {
          // Either of them may be found after an error, but nothing between.
          EXPECT_TRUE(holds(spec, oldVideo) || holds(spec, newVideo));
        }
      }
}

TEST(FailingDisk, WhileAMovieIsSaved) {
  // The file is made anew over the old one, so nothing is asked of the old video after an error.
  failEachCall(false, [](const FileSpec& spec, Place place, auto fail) -> ErrorCode {
    fail();
    // These helpers throw instead of answering. Which error it becomes doesn't matter, only that
    // it isn't noError.
    try {
      FileMovie movie(spec, place.creationFlags);
      addVideoTrack(movie, newVideo);
      movie.save(place.id);
      return noError;
    } catch (const std::runtime_error&) {
      return inputOutputError;
    }
  });
}

TEST(FailingDisk, WhileAMovieIsUpdated) {
  failEachCall(true, [](const FileSpec& spec, Place place, auto fail) {
    const OwnedMovie movie = openMovie(spec);
    // Before the failing starts, so the calls that write these samples are not under test; the
    // update is.
    addVideoTrack(movie, newVideo);
    fail();
    FileReference file = 0;
    if (const ErrorCode error = MovieFileOpen(&spec, &file, FilePermission::readWrite))
      return error;
    return firstOf({MovieFileUpdateResource(movie, file, place.id, nullptr), MovieFileClose(file)});
  });
}

TEST(FailingDisk, WhileAMovieIsFlattened) {
  failEachCall(false, [](const FileSpec& spec, Place place, auto fail) {
    const MemoryMovie movie;
    addVideoTrack(movie, newVideo);
    fail();
    // Deletes the old file first, hence the false above. The place is passed by value, as the call
    // gets a pointer to its id.
    MovieFlattenToFile(movie, place.id == movieInDataFork ? flattenWithMovieAtom : 0, &spec, 0, 0,
                       createDeletingFirst | place.creationFlags, &place.id, nullptr);
    return TakeMovieError();
  });
}

TEST(FailingDisk, WhileAMovieIsFlattenedOverAnother) {
  failEachCall(true, [](FileSpec spec, Place place, auto fail) {
    const MemoryMovie movie;
    addVideoTrack(movie, newVideo);
    fail();
    if (place.id != movieInDataFork)
      return MovieConvertToFile(movie, nullptr, &spec, 0, 0, 0, nullptr, 0,
                                exportAsSelfContainedMovie);
    // The new movie is disposed of at once, and the error is fetched after that.
    OwnedMovie(MovieFlattenToNew(movie, flattenWithMovieAtom, &spec, 0, 0, 0));
    return TakeMovieError();
  });
}

TEST(FailingDisk, KeepsNoFilmFromBeingSavedAfterwards) {
  const MovieClientScope client;
  for (int call = 1, failed = true; failed; ++call) {
    SCOPED_TRACE(call);
    const TemporaryFolder folder;
    const FileSpec spec = folder.spec("a.mov");
    FileMovie movie(spec);
    addVideoTrack(movie, newVideo);
    platform::failFileCall(call, EIO);
    // Whether this fails doesn't matter. What counts is that the movie, which was open before, can
    // still be stored after it.
    MovieFileCreate(&spec, 0, 0, 0, nullptr, nullptr);  // its resource fork
    failed = platform::stopFailingFileCalls();
    FileReference file = 0;
    ASSERT_EQ(MovieFileOpen(&spec, &file, FilePermission::readWrite), noError);
    EXPECT_EQ(MovieFileAddResource(movie, file, nullptr, nullptr), noError);
    EXPECT_EQ(MovieFileClose(file), noError);
    EXPECT_TRUE(holds(spec, newVideo));
  }
}

TEST(FailingDisk, KeepsNoFilmThatHasGrownFromBeingSavedIntoTheFileThatIsStillOpen) {
  const MovieClientScope client;
  for (const Place& place : places) {
    const TemporaryFolder folder;
    const FileSpec spec = folder.spec("a.mov");
    FileMovie movie(spec, place.creationFlags);
    addVideoTrack(movie, newVideo);
    movie.save(place.id);
    FileReference file = 0;
    ASSERT_EQ(MovieFileOpen(&spec, &file, FilePermission::readWrite), noError);
    std::vector<std::uint8_t> note;
    // One file stays open over all turns, so whatever a failed update does wrong is carried into
    // the next one.
    for (int call = 1, failed = true; failed; ++call) {
      SCOPED_TRACE(testing::Message() << place.name << ", call " << call);
      // The note is 100 bytes longer in each turn, and the movie with it. An update therefore
      // can't just write over the last one.
      note.resize(note.size() + 100);
      UserDataSetItem(MovieGetUserData(movie), note.data(), static_cast<std::int32_t>(note.size()),
                      "note"_4cc, 1);
      platform::failFileCall(call, ENOSPC);
      MovieFileUpdateResource(movie, file, place.id, nullptr);
      failed = platform::stopFailingFileCalls();
      // The same update through the same open file, now without a failure. It has to succeed at
      // the first try.
      EXPECT_EQ(MovieFileUpdateResource(movie, file, place.id, nullptr), noError);
    }
    EXPECT_EQ(MovieFileClose(file), noError);
    EXPECT_TRUE(holds(spec, newVideo));
  }
}

/// They wait in front of the place where the copy begins.
TEST(FailingDisk, SpoilsNoSamplesOfARecordingWhenAFilmIsFlattenedIntoItsFile) {
  const MovieClientScope client;
  const MemoryMovie other;
  addVideoTrack(other, oldVideo);
  for (int call = 1, failed = true; failed; ++call) {
    SCOPED_TRACE(call);
    const TemporaryFolder folder;
    const FileSpec spec = folder.spec("a.mov");
    const FileMovie recorded(spec);
    const Track track = addTrack(recorded, videoMediaType, 600, 8, 6, [&](Media media) {
      // This sample is handed over but the recording goes on, and the flattening then goes into
      // the same file.
      addSamples(media, describeVideo(newVideo), frameBytes(newVideo, 0), 60);
      platform::failFileCall(call, ENOSPC, true);
      const OwnedMovie flat(MovieFlattenToNew(other, flattenWithMovieAtom, &spec, 0, 0, 0));
      failed = platform::stopFailingFileCalls();
      // Takes the error away, whatever it was, so that it isn't found by a later call.
      TakeMovieError();
    });
    // Only the sample of the recording is asked for; the flattening may have failed.
    EXPECT_EQ(sampleAt(track, 0), frameBytes(newVideo, 0));
  }
}

TEST(FailingDisk, LeavesNothingOfAFirstSaveThatItRefused) {
  const MovieClientScope client;
  for (int call = 1, failed = true; failed; ++call) {
    SCOPED_TRACE(call);
    const TemporaryFolder folder;
    const FileSpec spec = folder.spec("a.mov");
    FileMovie movie(spec, 0);
    addVideoTrack(movie, oldVideo);
    std::int16_t id = 0;
    platform::failFileCall(call, ENOSPC);
    const ErrorCode error = MovieFileAddResource(movie, movie.file(), &id, nullptr);
    failed = platform::stopFailingFileCalls();
    // The ID is given out with success only; after an error the variable must be as it was.
    EXPECT_EQ(id, error ? 0 : 128);
    if (!error) continue;
    // Another video takes the place of the first, and the next save must not stumble over remains
    // of the refused one.
    TrackDispose(MovieGetTrackByIndex(movie, 1));
    addVideoTrack(movie, newVideo);
    movie.save(0);
    EXPECT_TRUE(holds(spec, newVideo));
  }
}

/// The program may be killed any time.
TEST(FailingDisk, HasTheSamplesInAnotherFileOnceAFilmIsSaved) {
  const MovieClientScope client;
  for (const Place& place : places) {
    SCOPED_TRACE(place.name);
    const TemporaryFolder folder;
    folder.write("samples", "");
    const FileSpec elsewhere = folder.spec("samples");
    // Leads the media to a file other than the one of the movie, so there are two files to be
    // written out.
    OwnedHandle locator;
    ASSERT_EQ(MakeFileLocator(&elsewhere, locator.place(), false), noError);
    const FileMovie movie(folder.spec("a.mov"), place.creationFlags);
    const Track track = MovieNewTrack(movie, 8 * fixedOne, 6 * fixedOne, 0);
    const Media media = TrackNewMedia(track, videoMediaType, 600, locator, fileReferenceType);
    ASSERT_EQ(MediaOpenDataHandlers(media), noError);
    addSamples(media, describeVideo({}), frameBytes({}, 0), 60);
    // A copy, as the call wants to write to it and the places are constant.
    std::int16_t id = place.id;
    EXPECT_EQ(MovieFileAddResource(movie, movie.file(), &id, nullptr), noError);
    // Read while the movie is still open: the bytes must be in the file by now, and not wait for
    // the closing.
    EXPECT_NE(folder.read("samples").find(frameBytes({}, 0)), std::string::npos);
  }
}

/// While one is alive, each file has room up to an offset only; behind it there may be a hole.
struct SmallDisk {
  explicit SmallDisk(std::int64_t room) { end = room; }
  ~SmallDisk() { end = std::numeric_limits<std::int64_t>::max(); }
  // A copy would lift the limit when it is destroyed, while the first is still meant to be in
  // force.
  SmallDisk(const SmallDisk&) = delete;
  // One limit for the whole program, which pwrite and fallocate at the end consult. Two at a time
  // would not work, as the first to go lifts it for both.
  static inline std::int64_t end = std::numeric_limits<std::int64_t>::max();
};

TEST(FailingDisk, HasEverySampleThatItAcceptedAndNothingOfTheOthers) {
  const MovieClientScope client;
  for (const std::int16_t width : {8, 800, 8000}) {  // they wait for each other, or don't
    SCOPED_TRACE(width);
    const TestVideo video = {.width = width};
    const TemporaryFolder folder;
    const FileMovie movie(folder.spec("a.mov"));
    int frames = 0;
    const auto add = [&](Media media) {
      addSamples(media, describeVideo(video), frameBytes(video, frames), 60);
      // Not reached when addSamples throws, so this counts the accepted frames only.
      ++frames;
    };
    const Track track = addTrack(movie, videoMediaType, 600, width, video.height, [&](Media media) {
      {
        // Ends with its block, before the larger one below begins.
        const SmallDisk disk(4);  // half an atom's header
        EXPECT_THROW(add(media), std::runtime_error);
        EXPECT_EQ(std::filesystem::file_size(folder.host("a.mov")), 0u);
      }
      const SmallDisk disk(1'500'000);
      // Goes on until the disk is full; the endless loop can only be left by the exception.
      EXPECT_THROW(while (true) add(media), std::runtime_error);
      const auto size = std::filesystem::file_size(folder.host("a.mov"));
      EXPECT_THROW(add(media), std::runtime_error);
      // A further refusal leaves no trace in the file.
      EXPECT_EQ(std::filesystem::file_size(folder.host("a.mov")), size);
      // Room for 16 bytes of header and the accepted frames, and nothing for a part of a refused
      // one.
      EXPECT_LE(size, 16 + frames * frameBytes(video, 0).size());
      // Still on the full disk: what was accepted and is waiting must have its room already. They
      // are opened again because addTrack has yet to finish the track.
      mustWork(MediaCloseDataHandlers(media), "closing on the full disk");
      mustWork(MediaOpenDataHandlers(media), "opening again");
    });
    EXPECT_GT(frames, 5);
    for (int frame = 0; frame < frames; ++frame)
      ASSERT_EQ(sampleAt(track, 60 * frame), frameBytes(video, frame)) << frame;
  }
}

TEST(FailingDisk, AllocatesOnlyRoomThatItHas) {
  const TemporaryFolder folder;
  folder.write("a", "1234");
  const FileSpec spec = folder.spec("a");
  FileParamBlock block;
  ASSERT_EQ(OpenFileSpecDataFork(&spec, FilePermission::readWrite, &block.file), noError);
  const SmallDisk disk(1'000'000);
  // The file has 4 bytes, so a million more would end at 1,000,004, just past the limit. It is
  // refused as a whole, and the length stays 4.
  block.transfer = {nullptr, 1'000'000};
  EXPECT_EQ(AllocateFileSpaceByParamBlock(&block), diskFullError);
  EXPECT_EQ(block.transfer.actualCount, 0);
  EXPECT_EQ(std::filesystem::file_size(folder.host("a")), 4u);
  // Ends at 10,004, within the limit. The refusal before must not stand in the way.
  block.transfer = {nullptr, 10'000};
  EXPECT_EQ(AllocateFileSpaceByParamBlock(&block), noError);
  EXPECT_EQ(block.transfer.actualCount, 10'000);
  EXPECT_EQ(std::filesystem::file_size(folder.host("a")), 10'004u);
  CloseFileRef(block.file);
}

/// How long the file is on the disk that a program has waited for last.
std::int64_t lengthOnDisk = 0;

/// After a power cut the map would lead nowhere.
TEST(FailingDisk, HasAResourceThatHasGrownBeforeItsMapLeadsThere) {
  const TemporaryFolder folder;
  CreateResourceFileByName(CountedString(folder.path("a")));
  const ResourceFileRef file = OpenResourceFileByName(CountedString(folder.path("a")));
  const Handle resource = newHandle("old");
  AddResourceToCurrentFile(resource, "TEST"_4cc, 1, CountedString());
  // From here on there is a map that leads to the short resource.
  UpdateResourceFile(file);
  ResizeHandle(resource, 10'000);
  MarkResourceChanged(resource);
  // Writes the grown resource, and the map has to follow it. The file must have been synced at its
  // new length by then.
  WriteChangedResource(resource);
  EXPECT_EQ(LastResourceError(), noError);
  // Keeps as much as was there at the last fsync, as if the power had gone afterwards. If the map
  // led past that point, the resource couldn't be loaded whole below.
  folder.write("cut.#Res", folder.read("a.#Res").substr(0, lengthOnDisk));
  CloseResourceFile(file);
  const ResourceFileRef cut = OpenResourceFileByName(CountedString(folder.path("cut")));
  EXPECT_EQ(contentsOf(LoadResourceByIdInCurrentFile("TEST"_4cc, 1)).size(), 10'000u);
  CloseResourceFile(cut);
}

}  // namespace
}  // namespace lumenfold

// Stands in front of the C library's function for the whole program, and passes each call on to
// it; RTLD_NEXT finds the one behind this.
extern "C" int fsync(int file) {
  static const auto next = reinterpret_cast<decltype(&fsync)>(dlsym(RTLD_NEXT, "fsync"));
  struct stat status;
  // The length of whatever file was synced last, so a test must look before another file is
  // synced.
  if (::fstat(file, &status) == 0) lumenfold::lengthOnDisk = status.st_size;
  return next(file);
}

extern "C" ssize_t pwrite(int file, const void* bytes, std::size_t count, off_t offset) {
  static const auto next = reinterpret_cast<decltype(&pwrite)>(dlsym(RTLD_NEXT, "pwrite"));
  // What is left between the offset and the limit, and 0 for an offset behind it.
  const std::int64_t room = std::max<std::int64_t>(lumenfold::SmallDisk::end - offset, 0);
  // Writes as much as fits, as a real disk may: with a limit of 4, eight bytes at 0 give a short
  // count of 4, and the next try at 4 gets ENOSPC. Writing nothing is no error.
  if (room > 0 || count == 0) return next(file, bytes, std::min<std::size_t>(count, room), offset);
  errno = ENOSPC;
  return -1;
}

extern "C" int fallocate(int file, int mode, off_t offset, off_t count) {
  static const auto next = reinterpret_cast<decltype(&fallocate)>(dlsym(RTLD_NEXT, "fallocate"));
  // All or nothing, unlike pwrite. Without a SmallDisk the limit is the largest number, and the
  // call goes through.
  if (offset + count <= lumenfold::SmallDisk::end) return next(file, mode, offset, count);
  errno = ENOSPC;
  return -1;
}
