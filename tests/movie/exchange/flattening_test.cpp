/*
 * Flattens a movie, that is, copies it with the samples it refers to into one file or handle, and
 * checks that the copy shows the same and depends on nothing else. The fixture edits its movie
 * together from two files in a temporary folder; flatten() writes flat.mov, outline() lists the
 * atoms found on disk, and showing() samples whole movies for comparison. What a copy should show
 * is recorded before the sources are moved or deleted. The last tests hold the clock still and
 * drive progress procedures, one of which stops the flattening.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/clock.h>

#include "frame/owned_handle.h"
#include "support/plain_movie_reader.h"
#include "support/stand_ins.h"
#include "support/temporary_folder.h"
#include "support/test_movies.h"

namespace lumenfold {
namespace {

/// What each track shows in each unit of time.
std::vector<std::string> showing(Movie movie) {
  std::vector<std::string> samples;
  // Tracks count from 1 and times from 0, so a movie of 2 tracks and 1770 units gives 3540
  // samples, track by track. For a flattening that failed the tests expect an empty list.
  for (int index = 1; index <= MovieGetTrackCount(movie); ++index)
    for (TimeValue time = 0; time < MovieGetDuration(movie); ++time)
      samples.push_back(sampleAt(MovieGetTrackByIndex(movie, index), time));
  return samples;
}

/// "Compresses" by turning every bit.
struct Inverter {
  // Turning a bit twice restores it, 0x41 to 0xBE and back to 0x41, so one loop serves both
  // directions. The answer is an error code, not a length.
  std::int32_t expand(const void* from, std::int32_t count, void* to, std::int32_t) {
    for (int i = 0; i < count; ++i) static_cast<char*>(to)[i] = ~static_cast<const char*>(from)[i];
    return 0;
  }
  std::int32_t compress(const void* from, std::int32_t count, void* to, std::int32_t room) {
    expand(from, count, to, room);
    // Unlike expand(), this answers with the number of bytes made, which is the number it was
    // given.
    return count;
  }
  // The comma operator stores the size first and then yields 0, for no error.
  std::int32_t largest(std::int32_t count, std::int32_t* size) { return *size = count, 0; }
};

// Members are made in the order they stand in and the constructor's body runs last, so the folder
// exists before any file is named in it. They go in reverse: the movie is disposed of while the
// folder and the client still exist.
class Flattening : public testing::Test {
 protected:
  /// An edited movie whose samples lie in two files.
  Flattening() {
    FileMovie first(folder.spec("1.mov")), second(folder.spec("2.mov"));
    addVideoTrack(first, {.frames = 30, .syncEvery = 4, .blue = 1});
    addSoundTrack(first, {.frames = 27000, .rate = 9000});
    addVideoTrack(second, {.frames = 10, .syncEvery = 4, .blue = 2});
    // 1700 units come first, 200 go in at 700 and 130 are cut out at 1000, which leaves 1770.
    // Starting at 90 and 150, within pictures of 60 units, gives edits that begin in the middle of
    // a picture.
    MovieInsertSegment(first, movie, 90, 1700, 0);
    MovieInsertSegment(second, movie, 150, 200, 700);
    MovieDeleteSegment(movie, 1000, 130);
  }

  // The result is owned, so a call whose answer is dropped disposes of the new movie at once and
  // leaves just the file.
  OwnedMovie flatten(std::uint32_t flags, std::uint32_t creation = 0) {
    return OwnedMovie(MovieFlattenToNew(movie, flags, &flat, 0, 0, creation));
  }
  std::string outline() const { return plain::top(folder.read("flat.mov")).outline(); }

  const MovieClientScope client;
  const TemporaryFolder folder;
  const FileSpec flat = folder.spec("flat.mov");
  OwnedMovie movie{MovieNew(0)};
};

TEST_F(Flattening, TheFileStandsAloneAndCanGrow) {
  const auto expected = showing(movie);
  const std::int32_t edits = TrackGetEditCount(MovieGetTrackByIndex(movie, 1));
  EXPECT_EQ(showing(flatten(flattenWithMovieAtom)), expected);
  EXPECT_EQ(outline(), "moov free mdat");
  // Without the movie, its two sources and the old name, the samples can come from nowhere but
  // moved.mov itself.
  movie.dispose();
  for (const char* source : {"1.mov", "2.mov"}) std::filesystem::remove(folder.host(source));
  std::filesystem::rename(folder.host("flat.mov"), folder.host("moved.mov"));

  const FileSpec moved = folder.spec("moved.mov");
  const OwnedMovie opened = openMovie(moved);
  EXPECT_EQ(showing(opened), expected);
  EXPECT_EQ(TrackGetEditCount(MovieGetTrackByIndex(opened, 1)), edits);
  addVideoTrack(opened, {.blue = 9});
  FileReference file;
  MovieFileOpen(&moved, &file, FilePermission::readWrite);
  EXPECT_EQ(MovieFileUpdateResource(opened, file, movieInDataFork, nullptr), 0);
  MovieFileClose(file);
  // The old movie atom at the front has become a free one; the added samples and the new movie
  // atom stand behind the data that was there.
  EXPECT_EQ(plain::top(folder.read("moved.mov")).outline(), "free free mdat mdat moov mdat");
  // The added track is the third, after one of video and one of sound. Its picture 9 lasts from
  // 540 to 599.
  EXPECT_EQ(sampleAt(MovieGetTrackByIndex(openMovie(moved), 3), 599), frameBytes({.blue = 9}, 9));
}

TEST_F(Flattening, TracksGoOnSteeringOthersWhenOneBeforeThemWasDeleted) {
  const MemoryMovie steered;
  addSoundTrack(steered);
  addInput(addVideoTrack(steered), matrixInput, {bytesOfValue(identityMatrix)}, 600);
  // The sound track comes before the others, so removing it moves them down by one: the video
  // track that was second is track 1 in the copy, and its input must still work there.
  TrackDispose(MovieGetTrackByIndex(steered, 1));
  const OwnedMovie copy(MovieFlattenToNew(steered, 0, &flat, 0, 0, 0));
  MovieSetActive(copy, true);
  TaskMovies(copy, 0);
  TransformMatrix given;
  EXPECT_EQ(MediaHandlerGetInputMatrix(TrackGetMediaHandler(MovieGetTrackByIndex(copy, 1)), nullptr,
                                       &given),
            noError);
}

TEST_F(Flattening, TracksTakeTurnsEveryHalfSecond) {
  const MemoryMovie source;
  for (const std::uint8_t blue : {1, 2, 3}) addVideoTrack(source, {.frames = 12, .blue = blue});
  const auto order = [&](std::uint32_t flags) {
    const OwnedMovie made(MovieFlattenToNew(source, flags, &flat, 0, 0, createDeletingFirst));
    // Kept in a variable because data only views these bytes.
    const std::string file = folder.read("flat.mov");
    const std::string_view data = plain::top(file).find("mdat", 1).payload;
    std::string blues;
    // A picture takes 8 x 6 pixels of 4 bytes, 192 in all, with blue in the last byte of a pixel.
    // Byte 3 of each picture therefore gives one digit per picture.
    for (std::size_t at = 3; at < data.size(); at += 192) blues += char('0' + data[at]);
    return blues;
  };
  // Pictures last 60 of 600 units a second, so half a second holds 5 of them: each track gets runs
  // of 5, 5 and the remaining 2. A factor of 2 makes that 10 and 2.
  EXPECT_EQ(order(0), "111112222233333111112222233333112233");
  EXPECT_EQ(order(flattenInterleaveFactor(2)), "111111111122222222223333333333112233");
  EXPECT_EQ(order(flattenWithoutInterleaving), "111111111111222222222222333333333333");
  // With these load settings the 12 pictures of track 3 come first in one run, before those of
  // track 2. Track 1 is left out because it is disabled.
  TrackSetLoadSettings(MovieGetTrackByIndex(source, 3), -1, 0, 1, 0);
  TrackSetEnabled(MovieGetTrackByIndex(source, 1), false);
  EXPECT_EQ(order(flattenEnabledTracksOnly), "333333333333222222222222");
}

TEST_F(Flattening, AnExistingFileIsExtended) {
  const auto expected = showing(movie);
  for (const auto& [flags, atoms] :
       {std::pair{0u, "mdat free mdat moov"}, {flattenMeasuringFirst, "mdat moov free mdat"}}) {
    // A size of 0 marks an atom that reaches to the end of the file. Nothing can follow it until
    // its true size is filled in, 5008 here, and the 5000 bytes must survive that.
    folder.write("flat.mov", std::string(4, 0) + "mdat" + std::string(5000, 'x'));
    flatten(flattenWithMovieAtom | flags);
    EXPECT_EQ(outline(), atoms);
    EXPECT_EQ((plain::top(folder.read("flat.mov")) / "mdat").payload, std::string(5000, 'x'));
    EXPECT_EQ(showing(openMovie(flat)), expected);
  }
}

TEST_F(Flattening, ToAResourceAndToAHandle) {
  std::int16_t id = 0;
  // An id of 0 leaves the choice of the number to the call, which reports it back.
  MovieFlattenToFile(movie, 0, &flat, 0, 0, 0, &id, nullptr);
  EXPECT_EQ(TakeMovieError(), 0);
  EXPECT_EQ(id, 128);
  EXPECT_EQ(showing(openMovie(flat)), showing(movie));

  const OwnedHandle data(AllocateHandle(0)), reference(newHandleReference(data));
  const FlattenDestination to = {handleReferenceType, reference};
  const OwnedMovie made(MovieFlattenToNew(movie, flattenToDataReference | flattenWithMovieAtom, &to,
                                          0, 0, createDeletingFirst));
  const auto expected = showing(movie);
  EXPECT_EQ(showing(made), expected);
  folder.write("bytes.mov", contentsOf(data));  // they don't depend on the handle
  // This has to come after made was shown, which still reads from the handle.
  ResizeHandle(data, 0);
  EXPECT_EQ(showing(openMovie(folder.spec("bytes.mov"))), expected);
}

TEST_F(Flattening, CompressedSoundIsCopiedInWholePackets) {
  constexpr int packetFrames = 64, packetBytes = 34, packets = 200;
  SoundDescription description = describeSound({.rate = 12000});
  description.format = "ima4"_4cc;
  const std::string bytes = soundBytes(0, packets * packetBytes / 2);
  const MemoryMovie source;
  addVideoTrack(source, {.frames = 1});
  addTrack(source, soundMediaType, 12000, 0, 0,
           [&](Media media) { addSamples(media, description, bytes, 1, packets * packetFrames); });
  // 10 of 600 units are 200 of 12,000 frames, and 200 = 3 x 64 + 8. A packet cannot be split, so
  // the copy starts with the fourth one and its edit skips the 8 frames.
  MovieDeleteSegment(source, 0, 10);  // three packets and 8 frames
  const OwnedMovie made(MovieFlattenToNew(source, 0, &flat, 0, 0, 0));
  const Track sound = MovieGetTrackByIndex(made, 2);
  EXPECT_EQ(TrackGetEditCount(sound), 1);
  EXPECT_EQ(TrackMapToMediaTime(0, sound), 8);
  std::string data(plain::top(folder.read("flat.mov")).find("mdat", 1).payload);
  const std::string frame = frameBytes({}, 0);
  // The one picture lies somewhere among the sound. With it taken out, the rest must be the sound
  // without its first 3 x 34 = 102 bytes.
  EXPECT_TRUE(data.erase(data.find(frame), frame.size()) == bytes.substr(3 * packetBytes));
}

TEST_F(Flattening, ASampleThatMemoryCannotHoldIsCopiedInPieces) {
  const TestVideo large = {.frames = 1, .width = 400, .height = 300};
  FileMovie source(folder.spec("large.mov"));
  addVideoTrack(source, large);
  {
    // The picture takes 400 x 300 x 4 = 480,000 bytes while 300,000 are free. The block gives the
    // ballast back before the check, which needs the whole picture in memory.
    const OwnedHandle ballast(AllocateHandle(GetFreeMemoryBytes() - 300'000));
    OwnedMovie(MovieFlattenToNew(source, flattenWithMovieAtom, &flat, 0, 0, 0));
  }
  EXPECT_TRUE(sampleAt(MovieGetTrackByIndex(openMovie(flat), 1), 0) == frameBytes(large, 0));
}

TEST_F(Flattening, NeverDeletesItsOwnSource) {
  const std::string before = folder.read("2.mov");
  const FileSpec source = folder.spec("2.mov");
  EXPECT_EQ(MovieFlattenToNew(movie, 0, &source, 0, 0, createDeletingFirst), nullptr);
  EXPECT_EQ(TakeMovieError(), parameterError);
  EXPECT_EQ(folder.read("2.mov"), before);

  // Opened through the link, the movie has its samples in flat.mov under another name, so
  // comparing names alone would not show that the target is also the source.
  std::filesystem::create_symlink("flat.mov", folder.host("link.mov"));
  flatten(flattenWithMovieAtom);
  const OwnedMovie throughLink = openMovie(folder.spec("link.mov"));
  EXPECT_EQ(MovieFlattenToNew(throughLink, 0, &flat, 0, 0, createDeletingFirst), nullptr);
  EXPECT_EQ(showing(openMovie(flat)), showing(movie));
}

TEST_F(Flattening, AnEarlierFileStaysWhenAClipIsAwayAndNotInMemory) {
  const auto expected = showing(flatten(flattenWithMovieAtom));
  const TestHandle stored;
  ASSERT_EQ(MovieWriteToHandle(movie, stored), 0);
  for (const bool isInMemory : {false, true}) {
    // The movie is replaced by one fresh from the handle, so that nothing an earlier flattening
    // may have read is in memory unless it is loaded here.
    ASSERT_EQ(MovieNewFromHandle(movie.place(), stored, newMovieActive, nullptr), 0);
    if (isInMemory) MovieLoadRange(movie, 0, MovieGetDuration(movie), loadAndKeep);
    MovieSetActive(movie, false);  // closes its files
    std::filesystem::rename(folder.host("2.mov"), folder.host("away"));
    folder.write("flat.mov", "before");
    const OwnedMovie made = flatten(flattenWithMovieAtom, createDeletingFirst);
    EXPECT_EQ(TakeMovieError() == noError, isInMemory);
    EXPECT_EQ(showing(made), isInMemory ? expected : std::vector<std::string>());
    // Without the clip's samples the flattening has to fail before the old file is deleted,
    // although the caller asked for deleting first.
    EXPECT_EQ(folder.read("flat.mov") == "before", !isInMemory);
    std::filesystem::rename(folder.host("away"), folder.host("2.mov"));
  }
}

TEST_F(Flattening, TheMovieAtomCanBeCompressed) {
  EXPECT_EQ(flatten(flattenWithMovieAtom | flattenCompressingMovieAtom), nullptr);
  EXPECT_EQ(TakeMovieError(), noComponentError);
  const StandIn<Inverter, Answers<DataCompressorCompress, &Inverter::compress>,
                Answers<DataCompressorGetLargestSize, &Inverter::largest>>
      compressor(dataCompressorType, "turn"_4cc);
  flatten(flattenWithMovieAtom | flattenCompressingMovieAtom);
  const std::string file = folder.read("flat.mov");
  EXPECT_EQ((plain::top(file) / "moov" / "cmov" / "dcom").payload, "turn");
  ErrorCode error;
  openMovie(flat, 0, &error);
  EXPECT_EQ(error, noComponentError);
  const StandIn<Inverter, Answers<DataExpanderExpand, &Inverter::expand>> expander(dataExpanderType,
                                                                                   "turn"_4cc);
  EXPECT_EQ(showing(openMovie(flat)), showing(movie));
}

// ---- Progress ----------------------------------------------------------------------------------

std::string messages;
ErrorCode noteMessage(Movie, std::int16_t message, std::int16_t, FixedPoint, Word answer) {
  // Messages 0, 1 and 2 become o, u and c, for opening, updating and closing. The answer is the
  // word the procedure was set with: 0 lets the operation go on, an error stops it.
  messages += "ouc"[message];
  return answer;
}

TEST_F(Flattening, OnlyALongOperationShowsItsProgress) {
  const platform::StoppedClock clock;
  MovieSetProgressProc(movie, noteMessage, 0);
  // Both time and progress count: after 1400 it is too early even with 10 of 100 done; after 1600
  // progress is shown with 50 done but no longer with 51.
  for (const auto& [wait, done, told] :
       {std::tuple{1400, 10, ""}, {1600, 51, ""}, {1600, 50, "ouuc"}}) {
    messages.clear();
    ASSERT_EQ(MovieProgressBegin(movie, progressCopy, 100), 0);
    EXPECT_EQ(MovieProgressBegin(movie, progressCut, 100), parameterError);
    platform::putClockForward(wait);
    MovieReportProgress(movie, done);
    // A step back to 0 is passed on once progress is shown, which gives the second u, but it does
    // not bring it up late: with 51 reported first, nothing is told.
    MovieReportProgress(movie, 0);
    MovieProgressEnd(movie);
    EXPECT_EQ(messages, told);
  }
}

TEST_F(Flattening, WhatAProgressProcedureAsksInVainIsNoErrorOfTheOperation) {
  const platform::StoppedClock clock;
  const auto askInVain = [](Movie asked, std::int16_t, std::int16_t, FixedPoint, Word) {
    EXPECT_EQ(UserDataGetItem(MovieGetUserData(asked), nullptr, "none"_4cc, 1),
              userDataNotFoundError);
    return noError;
  };
  MovieSetProgressProc(movie, askInVain, 0);
  // Stands for a long operation around the flattening, so that the procedure is called during it
  // once the clock is 2000 ahead.
  MovieProgressBegin(movie, progressExport, 1'000'000);
  platform::putClockForward(2000);
  EXPECT_NE(flatten(flattenWithMovieAtom), nullptr);
  EXPECT_EQ(TakeMovieError(), noError);
  MovieProgressEnd(movie);
}

TEST_F(Flattening, ACancelledOneLeavesTheFileAsItWas) {
  const platform::StoppedClock clock;
  MovieSetProgressProc(movie, noteMessage, cancelledError);
  MovieProgressBegin(movie, progressExport, 1'000'000);  // the flattening is part of a long one
  // The length is given because the literal starts with zeros and would otherwise count as empty:
  // 4 + 4 + 7 = 15 bytes. Extending a file with such an open-ended atom means filling in its size,
  // which must not remain after cancelling.
  for (const std::string& before :
       {std::string("before"), std::string("\0\0\0\0mdatsamples", 15)}) {
    platform::putClockForward(2000);
    folder.write("flat.mov", before);
    EXPECT_EQ(flatten(flattenWithMovieAtom), nullptr);
    EXPECT_EQ(TakeMovieError(), progressStoppedError);
    EXPECT_EQ(folder.read("flat.mov"), before);
  }
  MovieProgressEnd(movie);
}

}  // namespace
}  // namespace lumenfold
