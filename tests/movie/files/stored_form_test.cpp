// What the library writes, read by the plain reader; and what it reads, written by hand.

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <set>

#include "frame/owned_handle.h"
#include "support/plain_movie_reader.h"
#include "support/run_length_extension.h"
#include "support/stored_atoms.h"
#include "support/temporary_folder.h"
#include "support/test_movies.h"

namespace lumenfold {
namespace {

using namespace stored;

std::string atomOf(Movie movie) {
  const OwnedHandle handle(AllocateHandle(0));
  EXPECT_EQ(MovieWriteToHandle(movie, handle), 0);
  return contentsOf(handle);
}

// Movies come in through open() as bare atoms or through openFile() as a file, and go out through
// atomOf(). The tests compare those bytes with atoms put together by hand.
class StoredForm : public testing::Test {
 protected:
  StoredForm() { registerRunLengthCodec(); }  // for mattes

  ErrorCode open(const std::string& bytes) {
    return MovieNewFromHandle(movie.place(), OwnedHandle(newHandle(bytes)),
                              newMovieWithoutResolving, nullptr);
  }
  // Writes to the same name each time, so a movie whose locator is that of "top.mov" names itself.
  ErrorCode openFile(const std::string& bytes) {
    folder.write("top.mov", bytes);
    const FileSpec spec = folder.spec("top.mov");
    return MovieNewFromDataFork(movie.place(), &spec, 0, nullptr);
  }
  Track track(int index = 1) const { return MovieGetTrackByIndex(movie, index); }

  std::string locatorOf(const std::string& name) const {
    const FileSpec spec = folder.spec(name);
    OwnedHandle locator;
    MakeFileLocator(&spec, locator.place(), false);
    return contentsOf(locator);
  }
  // The locator's length stands before it, after the flags and the kind. The conditions follow
  // inside the same atom, so they bind this choice alone.
  std::string choice(const std::string& name, const std::string& conditions = "") const {
    const std::string locator = locatorOf(name);
    return atom("rmda",
                atom("rdrf", longs({0, "alis"_4cc, std::ssize(locator)}) + locator) + conditions);
  }

  /// With every atom that the writer knows.
  static void furnish(Movie movie) {
    // Seven frames of 60 units make 420, and the empty segment of 30 put in at 120 makes the track
    // 450 long. The tests below count on these numbers and on video being track 1 and sound track
    // 2.
    const Track video = addVideoTrack(movie, {.frames = 7, .syncEvery = 3});
    const Track sound = addSoundTrack(movie, {.frames = 5000});
    TrackInsertEmptySegment(video, 120, 30);
    TrackSetLayer(video, -2);
    TrackSetLoadSettings(video, 10, 20, 2, 0x100);
    TrackAddReference(video, sound, "sync"_4cc, nullptr);
    TrackSetAttachedHandle(video, OwnedHandle(newHandle("place")));
    const Rectangle box = {1, 2, 5, 7};
    ScanRegion** clip = NewEmptyRegion();
    SetRegionToRect(clip, &box);
    TrackSetClipRegion(video, clip);
    MovieSetStoredClip(movie, clip);
    DisposeRegionHandle(clip);
    DrawingPort* world;
    NewOffscreenWorld(&world, 8, &box, nullptr, nullptr, 0);
    PixelMap** pixels = GetOffscreenPixelMap(world);
    LockOffscreenPixels(pixels);
    // The box is 4 rows high, from 1 to 5, so 4 times the row's bytes fill it. The pixels must be
    // locked before their base is used, and both the matte and the colour table are taken from
    // them before the world that owns them is disposed of.
    for (int i = 0; i < 4 * (*pixels)->bytesPerRow(); ++i) (*pixels)->base[i] = i;
    EXPECT_EQ(TrackSetMatte(video, pixels), 0);
    MovieSetColorTable(movie, (*pixels)->colorTable);
    DisposeOffscreenWorld(world);
    OwnedHandle inputs;
    AtomContainerNew(inputs.place());
    MediaSetInputMap(TrackGetMedia(video), inputs);
    MediaSetLanguage(TrackGetMedia(video), 3);
    for (const UserData list :
         {MovieGetUserData(movie), TrackGetUserData(video), MediaGetUserData(TrackGetMedia(video))})
      UserDataSetItem(list, "odd", 3, "note"_4cc, 1);
    // Each byte differs, and so do the times from 11 to 16 below, so that a swapped order or a
    // mixed-up field shows in the stored form.
    MovieSetBufferHints(movie, 0x01020304);
    MovieSetPreferredRate(movie, 0x18000);
    MovieSetPreviewTime(movie, 11, 12);
    MovieSetPosterTime(movie, 13);
    MovieSetSelection(movie, 14, 15);
    MovieSetTimeValue(movie, 16);
  }

  // Members are destroyed in reverse order: the movie goes first, then the folder with its files,
  // and the client scope last.
  const MovieClientScope client;
  const TemporaryFolder folder;
  OwnedMovie movie;
};

TEST_F(StoredForm, ThePlainReaderFindsEveryFieldAndSample) {
  FileMovie made(folder.spec("a.mov"));
  furnish(made);
  made.save();
  const std::string file = folder.read("a.mov");
  EXPECT_EQ(plain::top(file).outline(), "mdat moov mdat");
  const plain::Atom moov = plain::top(file) / "moov", video = moov / "trak",
                    sound = moov.find("trak", 1);
  EXPECT_EQ(moov.outline(), "mvhd clip ctab mbfh trak trak udta");
  EXPECT_EQ(video.outline(), "tkhd load clip matt edts tref sloc mdia udta");
  EXPECT_EQ((video / "mdia").outline(), "mdhd hdlr minf udta imap");
  EXPECT_EQ(sound.outline(), "tkhd edts mdia");

  EXPECT_EQ((moov / "mvhd").at(4), MovieGetCreationTime(made));
  // The first 12 bytes are the flags and the two dates, which vary from run to run. Then come the
  // scale, the length of 450, the rate of 1.5 and the volume of 255 in the upper half of its long.
  // The last long is the next free track id, 3 after two tracks.
  EXPECT_EQ(
      (moov / "mvhd").payload.substr(12),
      longs({600, 450, 0x18000, 0xFF0000, 0, 0}) + identity() + longs({11, 12, 13, 14, 15, 16, 3}));
  EXPECT_EQ((video / "tkhd").at(0), 15u);
  // Layer -2 fills the upper half of its long, hence the factor 65536. Width 8 and height 6 are
  // fixed-point numbers with 16 bits of fraction.
  EXPECT_EQ((video / "tkhd").payload.substr(12),
            longs({1, 0, 450, 0, 0, -2 * 65536, 0}) + identity() + longs({8 << 16, 6 << 16}));
  EXPECT_EQ((sound / "tkhd").at(36, 2), 255u);
  // The media is 420 long, without the 30 of the empty segment, which belongs to the track's edits
  // alone.
  EXPECT_EQ((video / "mdia" / "mdhd").payload.substr(12), longs({600, 420, 3 << 16}));
  EXPECT_EQ((video / "mdia" / "hdlr").payload.substr(0, 12), longs({0}) + "mhlrvide");
  // Three edits: 120 from the media's start, 30 of nothing, marked by the media time -1, and the
  // other 300 from media time 120. Together they make the track's 450.
  EXPECT_EQ((video / "edts" / "elst").payload,
            longs({0, 3, 120, 0, fixedOne, 30, -1, fixedOne, 300, 120, fixedOne}));
  EXPECT_EQ((video / "load").payload, longs({10, 20, 2, 0x100}));
  EXPECT_EQ((video / "tref").payload, atom("sync", longs({2})));
  // A region that is a plain rectangle takes 10 bytes: the size itself in 2 and the box in 8.
  EXPECT_EQ((video / "clip" / "crgn").payload, word(10) + word(1) + word(2) + word(5) + word(7));
  EXPECT_EQ((video / "matt" / "kmat").payload.substr(8, 4), "rle ");
  EXPECT_EQ((moov / "ctab").at(6, 2), 255u);
  // This number is stored with its lowest byte first, unlike the others here.
  EXPECT_EQ((moov / "mbfh").payload, "\4\3\2\1");
  EXPECT_EQ((moov / "udta").payload, atom("note", "odd") + longs({0}));
  // The flag 1 with no locator after it says that the samples lie in this same file.
  EXPECT_EQ((video / "mdia" / "minf" / "dinf" / "dref").payload,
            longs({0, 1}) + atom("alis", longs({1})));

  int frame = 0;
  for (const plain::Sample& sample : plain::samplesOf(video)) {
    EXPECT_EQ(std::tuple(sample.time, sample.duration, sample.sync),
              std::tuple(60u * frame, 60u, frame % 3 == 0));
    EXPECT_EQ(file.substr(sample.offset, sample.size), frameBytes({}, frame++));
  }
  // Without this count, a reader that found no samples at all would pass the loop above.
  EXPECT_EQ(frame, 7);
  std::string heard;
  for (const plain::Sample& sample : plain::samplesOf(sound))
    heard += file.substr(sample.offset, sample.size);
  // Joined before comparing, so the test doesn't depend on how the sound is divided into samples.
  EXPECT_EQ(heard, soundBytes(0, 5000));
}

// Goes through the atoms that furnish() brings about. Reading alone must not mark the movie as
// changed, which is asked before it is written again.
TEST_F(StoredForm, WritingWhatWasReadGivesTheSameBytes) {
  const FileMovie made(folder.spec("a.mov"));
  furnish(made);
  const std::string first = atomOf(made);
  ASSERT_EQ(open(first), 0);
  EXPECT_FALSE(MovieHasChanged(movie));
  EXPECT_EQ(atomOf(movie), first);
}

TEST_F(StoredForm, AFileMadeByHandShowsAllItsMedia) {
  ASSERT_EQ(openFile(videoFile("aaaabbbbcccc")), 0);
  EXPECT_EQ(MovieGetDuration(movie), 180);
  EXPECT_EQ(MovieGetPreferredRate(movie), fixedOne);
  EXPECT_EQ(sampleAt(track(), 179), "cccc");

  // There is no edit list here, so the whole media of 180 is fitted into the track's 90 and plays
  // at twice the rate.
  ASSERT_EQ(
      open(atom("moov", movieHeader(90) + atom("trak", trackHeader(1, 90) + videoMedia(3, 8)))), 0);
  EXPECT_EQ(TrackGetEditRateAtTime(track(), 0), 2 * fixedOne);  // the track is too short for it
}

TEST_F(StoredForm, TracksAreCountedInTheirOwnScaleOrTheMoviesWhereverThatLies) {
  const std::string whole = atom("trak", trackHeader(1, 90) + videoMedia(3, 8));
  // The header comes after the track, yet its scale of 300 must count: 90 of 300 are as long as
  // the media's 180 of 600, so the rate is 1.
  ASSERT_EQ(open(atom("moov", whole + movieHeader(90, 300))), 0);
  EXPECT_EQ(TrackGetDuration(track()), 90);
  EXPECT_EQ(TrackGetEditRateAtTime(track(), 0), fixedOne);

  std::string header = trackHeader(1, 90);
  // Puts a scale of the track's own into the long after its id: 8 bytes of atom header and 16 of
  // payload lie before it. The 90 units at 300 then become 180 at the movie's 600.
  header.replace(24, 4, longs({300}));
  const std::string edits = atom("edts", atom("elst", longs({0, 1, 90, 0, fixedOne})));
  ASSERT_EQ(open(atom("moov", movieHeader(180) + atom("trak", header + edits + videoMedia(3, 8)))),
            0);
  EXPECT_EQ(TrackGetDuration(track()), 180);
}

TEST_F(StoredForm, DamageIsTold) {
  const auto withTrack = [](const std::string& more) {
    return movieHeader() + atom("trak", trackHeader(1) + more);
  };
  const auto withEdits = [&](const std::string& list) {
    return withTrack(atom("edts", atom("elst", list)));
  };
  // Each breaks one rule, such as a missing or doubled header, a scale of zero, or a size beyond
  // its atom. 0x15555556 edits of 12 bytes need 0x100000008 bytes, which is just 8 if the product
  // is cut to 32 bits. The durations 0x7FFFFFFF and 1 are each valid, but their sum no longer fits
  // a signed 32-bit number.
  const std::string damaged[] = {
      "",
      movieHeader() + movieHeader(),
      movieHeader(0, 0),
      movieHeader(0, 600, 1),
      atom("mvhd", std::string(99, 0)),
      movieHeader() + longs({7, 0}),
      movieHeader() + atom("trak", atom("udta")),
      movieHeader() + atom("clip", atom("crgn", word(12) + longs({0, 0}))),
      movieHeader() + atom("ctab", longs({0, 1, 0, 0})),
      movieHeader() + atom("mdra", atom("dref", "alis")),
      atom("cmov", atom("cmvd", longs({8})) + atom("dcom", "none")),
      withEdits(longs({0, 0x15555556, 1, 0, fixedOne})),
      withEdits(longs({0, 1, -1, 0, fixedOne})),
      withEdits(longs({0, 2, 0x7FFFFFFF, 0, fixedOne, 1, 0, fixedOne})),
      withTrack(atom("tref", longs({16, 1, 2}))),
      withTrack(atom("matt", atom("kmat", longs({0, 8, 0})))),
      withTrack(atom("mdia", atom("mdhd", longs({0, 0, 0, 0, 0, 0})))),
      withTrack(videoMedia(1, 8, "text")),
  };
  for (const std::string& each : damaged) {
    EXPECT_EQ(open(atom("moov", each)), badMovieAtomError) << &each - damaged;
    EXPECT_EQ(movie, nullptr);
  }
  // The same atoms without a "moov" around them are refused too. Below, the media of an odd kind
  // that fails in the list opens once its flag allows the generic handler.
  EXPECT_EQ(open(withTrack("")), badMovieAtomError);
  EXPECT_EQ(open(atom("moov", withTrack(videoMedia(1, 8, "text", mayUseGenericHandler)))), 0);
}

TEST_F(StoredForm, AHandleThatClaimsMoreThanItHoldsIsNotWritten) {
  const OwnedHandle output(AllocateHandle(0)), sized(AllocateClearedHandle(8));
  // Sets the lowest byte of the length at the handle's start, highest byte first, so it claims 9
  // bytes while it holds 8. The writer must refuse before it puts down anything.
  static_cast<std::uint8_t*>(*sized)[3] = 9;
  AtomWriter writer = {.output = output};
  ASSERT_EQ(AtomWriterBegin(&writer, false, false), 0);
  EXPECT_EQ(AppendSizedHandle(&writer, sized), parameterError);
  EXPECT_EQ(writer.fill, 0u);
}

TEST_F(StoredForm, OdditiesAreBorne) {
  // The inner atom claims 999 bytes where the track ends after its 8-byte header. Unknown atoms
  // before the header and at the end are passed over as well.
  const std::string overlong = atom("trak", trackHeader(0) + longs({999, "udta"_4cc}));
  ASSERT_EQ(open(atom("moov", atom("what", "?") + movieHeader() + overlong +
                                  atom("trak", trackHeader(0)) + atom("last"))),
            0);
  EXPECT_EQ(TrackGetId(track(2)), 1u);  // two without an id are numbered from 0,
  EXPECT_EQ(TrackGetId(track(1)), 2u);  // and then 0 is no id
}

TEST_F(StoredForm, ANewTrackGetsAnIdThatNobodyHas) {
  for (const std::int64_t next : {0xFFFFll, 0xFFFFFFFFll})
    for (const std::int64_t id : {1ll, 0xFFFFll, 0xFFFFFFFFll}) {
      SCOPED_TRACE(testing::Message() << next << ' ' << id);
      std::string header = movieHeader();
      // The header's last long is the next track id. Counting on from 0xFFFFFFFF would wrap to 0,
      // which is no id, and then to 1, which is taken.
      header.replace(header.size() - 4, 4, longs({next}));
      ASSERT_EQ(
          open(atom("moov", header + atom("trak", trackHeader(1)) + atom("trak", trackHeader(id)))),
          0);
      std::set<std::uint32_t> ids = {1, static_cast<std::uint32_t>(id)};
      // An insertion succeeds only for an id not yet in the set, so the three new tracks must
      // differ from the stored ones and from each other.
      for (int i = 0; i < 3; ++i)
        EXPECT_TRUE(ids.insert(TrackGetId(MovieNewTrack(movie, 0, 0, 0))).second);
      EXPECT_FALSE(ids.contains(0));
    }
}

TEST_F(StoredForm, TheOlderLayoutHasPadBytesAndAMatteInTwoParts) {
  // The sizes add up to the 86 it states: 48 in longs, 2, 32, 2 and 2. It describes 2 by 1 pixels
  // of 32 bits, hence 8 bytes of data.
  const std::string description =
      longs({86, "raw "_4cc, 0, 0, 0, 0, 0, 0, 0x20001, 72 << 16, 72 << 16, 8}) + word(1) +
      std::string(32, 0) + word(32) + word(-1);
  const std::string matte =
      atom("kmat", atom("mtid", description) + atom("mtda", longs({0x123456, 0xABCDEF})));
  // The header's 0xFF is accepted, though 1 in the same place counts as damage above, and it is
  // written back as 0. The single zero byte between the user data items is dropped in writing.
  ASSERT_EQ(open(atom("moov", movieHeader(0, 600, 0xFF) +
                                  atom("trak", trackHeader(1) + atom("matt", matte)) +
                                  atom("udta", atom("name", "odd") + '\0' + atom("more")))),
            0);
  const std::string written = atomOf(movie);
  EXPECT_EQ((plain::top(written) / "moov" / "udta").payload,
            atom("name", "odd") + atom("more") + longs({0}));
  EXPECT_EQ((plain::top(written) / "moov" / "mvhd").at(0), 0u);
  PixelMap** pixels = TrackGetMatte(track());
  ASSERT_NE(pixels, nullptr);
  // The base of this pixel map holds a handle, not a pointer to pixels. The second pixel starts at
  // byte 4 with an unused byte, so its colours are bytes 5 to 7.
  EXPECT_EQ(contentsOf(reinterpret_cast<Handle>((*pixels)->base)).substr(5, 3), "\xAB\xCD\xEF");
  MatteDispose(pixels);
}

TEST_F(StoredForm, AMovieMayNameAnotherButNotItself) {
  folder.write("real.mov", videoFile("aaaabbbb"));
  ASSERT_EQ(openFile(atom("moov", atom("mdra", atom("dref", "alis" + locatorOf("real.mov"))))), 0);
  EXPECT_EQ(sampleAt(track(), 60), "bbbb");
  EXPECT_EQ(openFile(atom("moov", atom("mdra", atom("dref", "alis" + locatorOf("top.mov"))))),
            badMovieAtomError);
  // A choice that leads back to the file itself is an error even with a good second choice beside
  // it.
  EXPECT_EQ(openFile(atom("moov", atom("rmra", choice("top.mov") + choice("real.mov")))),
            badMovieAtomError);
}

TEST_F(StoredForm, TheBestOfSeveralMoviesIsTaken) {
  // Each file's only frame holds the file's own name, so the first sample tells which one was
  // taken.
  for (const std::string name : {"slow", "fits", "fast"}) folder.write(name, videoFile(name));
  const auto rate = [](int value) { return atom("rmdr", longs({0, value})); };
  const auto needs = [](std::int64_t version) {
    return atom("rmvc", longs({0, "sysv"_4cc, version, 0}) + word(0));
  };
  // The highest rate within the limit wins, and the first case puts that limit at 2800 or more but
  // below 5600. If all are too fast, the slowest is taken. A missing file gives way to another
  // choice, one met version need out of two is enough, and if no choice meets its needs the last
  // is taken.
  const std::pair<std::string, std::string> cases[] = {
      {choice("slow", rate(1400)) + choice("fits", rate(2800)) + choice("fast", rate(5600)),
       "fits"},
      {choice("fast", rate(5600)) + choice("slow", rate(9999)), "fast"},
      {choice("slow", rate(1400)) + choice("lost", rate(2800)), "slow"},
      {choice("slow", needs(0xFFFFFFFF) + needs(1)) +
           choice("fits", rate(2800) + needs(0xFFFFFFFF)),
       "slow"},
      {choice("slow", needs(0xFFFFFFFF)) + choice("fast", needs(0xFFFFFFFF)), "fast"},
  };
  for (const auto& [choices, taken] : cases) {
    // Cleared for each case, so that an error left by one isn't blamed on the next. The case with
    // the lost file must leave none behind.
    MovieClientClearStickyError();
    ASSERT_EQ(openFile(atom("moov", atom("rmra", choices) + movieHeader(0, 1))), 0);
    EXPECT_EQ(MovieClientGetStickyError(), 0);
    EXPECT_EQ(sampleAt(track(), 0), taken);
  }
  EXPECT_EQ(openFile(atom("moov", atom("rmra", choice("lost")))), fileNotFoundError);
}

}  // namespace
}  // namespace lumenfold
