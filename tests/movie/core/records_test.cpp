/*
 * Checks the records of movies, tracks and media by changing them through the library and asking
 * for the results: ids, change counts, edits, time scales and samples. The tests of the fixture
 * work on its movie and mostly on tracks from addTrack, which last 600 units unless told
 * otherwise. Tests without the fixture follow, for the extensions of sound descriptions and for
 * two helpers. Where a call reports through the movie error, the test takes that error at once,
 * before another call can add its own.
 */
#include <cstring>

#include "support/handles.h"
#include "support/painted_movies.h"
#include "support/stored_atoms.h"

namespace lumenfold {
namespace {

using Records = PaintedMovie;

TEST_F(Records, TracksGetIdsThatAreNeverUsedAgainAndAreFoundByThem) {
  // The first track is the longer one, so the movie's duration falls from 900 to 600 when it goes.
  const Track first = addTrack(movie, {}, {}, 900), second = addTrack(movie);
  std::int32_t place = 0;
  TrackAddReference(second, first, "sync"_4cc, &place);
  EXPECT_EQ(MovieGetDuration(movie), 900);
  TrackDispose(first);
  EXPECT_FALSE(TrackIsValid(first));
  EXPECT_EQ(MovieGetDuration(movie), 600);
  EXPECT_EQ(TrackGetReference(second, "sync"_4cc, place), nullptr);

  // Ids and indexes part here: the new track is the second in the movie but gets id 3, because id
  // 1 is not given out again.
  const Track third = MovieNewTrack(movie, 0, 0, 0);
  EXPECT_EQ(TrackGetId(third), 3u);
  EXPECT_EQ(TrackIndexInMovie(third), 2u);
  EXPECT_EQ(MovieGetTrackById(movie, 2), second);
  EXPECT_EQ(MovieGetTrackById(movie, 1), nullptr);
  EXPECT_EQ(TakeMovieError(), trackIdNotFoundError);
  EXPECT_EQ(MovieGetTrackByIndex(movie, 3), nullptr);
  EXPECT_EQ(TakeMovieError(), trackIndexError);
  // The third track has no media, so the second is the only one that this search can find. Once
  // that is disabled, the search among enabled tracks finds nothing.
  EXPECT_EQ(MovieFindTrackOfKind(movie, 1, paintedMediaType, kindIsMediaType), second);
  TrackSetEnabled(second, false);
  EXPECT_EQ(MovieFindTrackOfKind(movie, 1, paintedMediaType, kindIsMediaType | enabledTracksOnly),
            nullptr);
  // Neither the handle of another kind of record nor the address of a local variable may pass for
  // a movie.
  EXPECT_FALSE(MovieIsValid(reinterpret_cast<Movie>(second)));
  EXPECT_FALSE(MovieIsValid(reinterpret_cast<Movie>(&place)));
}

TEST_F(Records, OnlyRealChangesCountAndTheyCountUpwards) {
  const Track track = addTrack(movie);
  const Media media = TrackGetMedia(track);
  MovieClearChanged(movie);
  // This call and the next two set what is there already, so none of them may count. The null
  // matrix has to be taken for the one that the movie has.
  MediaSetLanguage(media, 0);
  TrackSetVolume(track, fullMovieVolume);
  MovieSetMatrix(movie, nullptr);
  // The second argument holds the new bits and the third says which bits to change, so this clears
  // trackEnabled. The flag that goes with it keeps a real change out of the counts.
  TrackSetFlags(track, withoutCountingChange, trackEnabled);
  EXPECT_FALSE(TrackIsEnabled(track));
  EXPECT_FALSE(MovieHasChanged(movie));
  // One real change to the media counts once in the media, once in its track and once in the
  // movie.
  MediaSetLanguage(media, 3);
  EXPECT_EQ(MediaGetChangeCount(media), 1u);
  EXPECT_EQ(TrackGetChangeCount(track), 1u);
  EXPECT_EQ(MovieGetChangeCount(movie), 1u);
}

TEST_F(Records, AHandlerThatCannotTakeUpItsTrackLeavesItRefusedOrWithoutMedia) {
  const Track track = MovieNewTrack(movie, 0, 0, 0);
  EXPECT_EQ(TrackNewMedia(track, "none"_4cc, 600, nullptr, 0), nullptr);
  EXPECT_EQ(TakeMovieError(), noComponentError);

  // With this answer the media is made without an error, but its track is disabled and cannot be
  // enabled.
  Painter::setUpAnswer = unresolvedDataReferenceError;
  EXPECT_NE(TrackNewMedia(track, paintedMediaType, 600, nullptr, 0), nullptr);
  EXPECT_EQ(TakeMovieError(), noError);
  EXPECT_FALSE(TrackIsEnabled(track));
  EXPECT_EQ(TrackSetEnabled(track, true), cannotEnableTrackError);

  // Any such failure to set up costs the track its media: the one from the call before is gone
  // too, as TrackGetMedia shows.
  Painter::setUpAnswer = memoryFullError;
  EXPECT_EQ(TrackNewMedia(track, paintedMediaType, 600, nullptr, 0), nullptr);
  EXPECT_EQ(TakeMovieError(), memoryFullError);
  EXPECT_EQ(TrackGetMedia(track), nullptr);
  // The answer is static and would otherwise reach the tests that follow.
  Painter::setUpAnswer = noError;
}

TEST_F(Records, TheOffsetIsTheEmptyTimeInFront) {
  // An offset of 100 is an empty edit in front. Edit 1 covers 0 to 99, edit 2 covers 100 to 699,
  // and at 700 there is no edit, which gives 0.
  const Track track = addTrack(movie, {}, {}, 600, 100);
  EXPECT_EQ(TrackGetEditIndexAtTime(track, 99), 1);
  EXPECT_EQ(TrackGetEditIndexAtTime(track, 100), 2);
  EXPECT_EQ(TrackGetEditIndexAtTime(track, 700), 0);
  EXPECT_EQ(TrackSetOffset(track, -1), invalidDurationError);
  // With the 600 units of the track behind it, this offset would take the end beyond 32 bits.
  EXPECT_EQ(TrackSetOffset(track, INT32_MAX), invalidDurationError);
  // The steps change the empty edit, remove it and make it anew. The movie lasts 850, 600 and 640
  // units.
  for (const TimeValue offset : {250, 0, 40}) {
    EXPECT_EQ(TrackSetOffset(track, offset), noError);
    EXPECT_EQ(TrackGetOffset(track), offset);
    EXPECT_EQ(TrackGetEditCount(track), offset ? 2 : 1);
    EXPECT_EQ(MovieGetDuration(movie), 600 + offset);
  }
}

TEST_F(Records, AnotherTimeScaleConvertsEveryTimeOrNone) {
  const Track track = addTrack(movie, {}, {}, 600, 100);
  // The movie ends at 700, so only 10 of the 100 units are left. Doubled with everything else, the
  // selection is 1380 and 20 further down.
  MovieSetSelection(movie, 690, 100);
  MovieSetPosterTime(movie, 50);
  MovieSetTimeValue(movie, 300);
  EXPECT_EQ(MovieSetTimeScale(movie, 0), parameterError);
  // The end of the movie would be 700 * 2147483647 / 600, which is more than 32 bits hold. Nothing
  // may be converted in that case, or the exact doubles expected below would be off.
  EXPECT_EQ(MovieSetTimeScale(movie, INT32_MAX), invalidDurationError);
  EXPECT_EQ(MovieSetTimeScale(movie, 1200), noError);

  TimeValue start = 0, duration = 0, inMedia = 0;
  TrackGetEditInfo(track, 2, &start, &duration, nullptr, &inMedia, nullptr);
  // The place and length in the movie double, but the duration in the media stays 600, because the
  // media counts in a scale of its own.
  EXPECT_EQ((std::array{start, duration, inMedia}), (std::array{200, 1200, 600}));
  MovieGetSelection(movie, &start, &duration);
  EXPECT_EQ((std::array{start, duration}), (std::array{1380, 20}));
  EXPECT_EQ(MovieGetPosterTime(movie), 100);
  EXPECT_EQ(MovieGetTime(movie, nullptr), 600);
  MovieGoToEnd(movie);
  EXPECT_EQ(MovieGetTime(movie, nullptr), 1400);
  // At 1200 units a second in the movie and 600 in the media, 100 units become 50, and three times
  // that at a rate of 3.
  EXPECT_EQ(TrackMovieToMediaDuration(track, 100, 3 * fixedOne), 150);
  EXPECT_EQ(MediaToMovieDuration(TrackGetMedia(track), 150, 3 * fixedOne), 100);
}

TEST_F(Records, ATrackWithAScaleOfItsOwnGetsItsPlaceWithTheMoviesNewOne) {
  using namespace stored;
  // The duration counts in the track's own scale: 50 of 100 is half a second. The offset counts in
  // the movie's: 30 of 600 is a twentieth of a second. Mixing the two up would give other places
  // below.
  constexpr int ownScale = 100, duration = 50, pendingOffset = 30;
  const std::string track =
      atom("tkhd", longs({15, 1, 2, 1, ownScale, duration, pendingOffset, 0, 0, 0}) + identity() +
                       longs({0, 0})) +
      atom("edts", atom("elst", longs({0, 1, duration, 0, fixedOne}))) + videoMedia(5, 0);
  const Handle bytes = newHandle(atom("moov", movieHeader(duration) + atom("trak", track)));
  Movie opened = nullptr;
  ASSERT_EQ(MovieNewFromHandle(&opened, bytes, newMovieWithoutResolving, nullptr), noError);
  // The opened movie does not need the handle any more.
  DestroyHandle(bytes);
  // A scale of 1200 gives an offset of 60 and an end at 660, and 600 gives 30 and 330.
  for (const TimeScale scale : {1200, 600}) {  // the second time it is a track like any other
    EXPECT_EQ(MovieSetTimeScale(opened, scale), noError);
    EXPECT_EQ(TrackGetOffset(MovieGetTrackByIndex(opened, 1)), scale / 20);
    EXPECT_EQ(MovieGetDuration(opened), scale / 20 + scale / 2);
  }
}

TEST_F(Records, SamplesOutliveAChangeOfHandler) {
  const Track track = MovieNewTrack(movie, fixedOne, fixedOne, 0);
  const Handle store = AllocateHandle(0), data = newHandle("0123456789");
  // The reference holds the value of the handle store, so the samples go into memory and not into
  // a file.
  const Handle reference = newHandle(bytesOfValue(store));
  const Media media = TrackNewMedia(track, videoMediaType, 600, reference, "hndl"_4cc);
  const ImageDescription image{.size = sizeof image,
                               .codecType = "raw "_4cc,
                               .width = 1,
                               .height = 1,
                               .depth = 32,
                               .colorTableId = -1};
  const Handle description = newHandle(bytesOfValue(image));
  ASSERT_EQ(MediaOpenDataHandlers(media), noError);
  EXPECT_EQ(MediaSetDataRefIndex(media, 2), dataReferenceIndexError);
  EXPECT_EQ(MediaAddSample(media, data, 0, 4, 30, nullptr, 1, 0, nullptr), parameterError);
  // The samples last 30 and 34 units, which makes the 64 that are inserted below.
  for (const std::int32_t offset : {0, 4})
    ASSERT_EQ(MediaAddSample(media, data, offset, 4, 30 + offset, description, 1, 0, nullptr),
              noError);
  MediaCloseDataHandlers(media);
  MediaSetSampleId(media, 2, 77);
  TrackInsertMedia(track, 100, 0, 64, fixedOne);
  TimeValue time = 0, duration = 0;
  EXPECT_EQ(TrackFindSampleIdTime(track, 77, 0, 1, &time), noError);
  // The second sample starts at 30 in the media, and the media was inserted at 100.
  EXPECT_EQ(time, 130);

  const ComponentDescription video{mediaHandlerType, videoMediaType, 0, 0, 0},
      clock{clockComponentType, 0, 0, 0, 0};
  // A clock is a component, but not a media handler.
  EXPECT_EQ(MediaSetHandler(media, FindNextMatchingComponent(0, &clock)), wrongComponentTypeError);
  const InstanceReference old = MediaGetHandler(media);
  ASSERT_EQ(MediaSetHandler(media, FindNextMatchingComponent(0, &video)), noError);
  // Another instance has taken over, and the samples with their times have to be there still.
  EXPECT_NE(MediaGetHandler(media), old);
  EXPECT_EQ(MediaGetSampleCount(media), 2);
  EXPECT_EQ(MediaSampleToTime(media, 2, &time, &duration), noError);
  EXPECT_EQ((std::array{time, duration}), (std::array{30, 34}));
}

TEST(SoundExtensions, AreAddedReplacedRemovedAndNotTrusted) {
  const SoundDescription plain{.size = sizeof plain};
  const Handle description = newHandle(bytesOfValue(plain));
  // Gives the contents of an extension, "none" for one that is not there, or the number of the
  // error as text. That way one kind of comparison serves all three.
  const auto get = [&](FourCharacterCode type) -> std::string {
    Handle found = nullptr;
    if (const ErrorCode error = SoundDescriptionGetExtension(description, &found, type))
      return std::to_string(error);
    return found ? std::string(static_cast<char*>(*found), GetHandleLength(found)) : "none";
  };
  // A description without room for extensions is an error. Once it has had one, a missing type is
  // just "none", as the end of this part shows.
  EXPECT_EQ(get("wave"_4cc), "-8971");
  SoundDescriptionAddExtension(description, newHandle("first"), "wave"_4cc);
  SoundDescriptionAddExtension(description, newHandle("b"), "more"_4cc);
  // The old "wave" is taken out and the new one goes to the end, behind "more".
  SoundDescriptionAddExtension(description, newHandle("xy"), "wave"_4cc);
  // The extensions start at byte 52. Each has a size with the high byte first that includes the
  // eight bytes of size and type, so "b" makes 9 and "xy" makes 10.
  EXPECT_EQ(
      std::string_view(static_cast<char*>(*description) + 52, GetHandleLength(description) - 52),
      std::string_view("\0\0\0\x09moreb\0\0\0\x0Awavexy", 19));
  EXPECT_EQ(get("wave"_4cc), "xy");
  SoundDescriptionRemoveExtension(description, "more"_4cc);
  EXPECT_EQ(get("more"_4cc), "none");

  // Byte 55 is the low byte of the size of "wave", the only extension left. 0 and 7 are less than
  // its own eight bytes, and 11 is one more than there is.
  for (const char size : {0, 7, 11}) {
    static_cast<char*>(*description)[55] = size;
    EXPECT_EQ(get("wave"_4cc), "-8969");
  }
  static_cast<char*>(*description)[55] = 10;
  // The size is right again, but only the eight bytes of size and type are left of the ten.
  ResizeHandle(description, 60);
  EXPECT_EQ(get("wave"_4cc), "-8969");
}

TEST(MovieHelpers, ALengthBeyondAHandleIsNotEqual) {
  const auto equal = [](std::int32_t length, std::string_view a, std::string_view b) {
    const std::string head(reinterpret_cast<char*>(&length), sizeof length);
    return LengthPrefixedEqual(newHandle(head + std::string(a)), newHandle(head + std::string(b)));
  };
  // The length counts its own four bytes, so 6 compares just "ab" and 7 reaches the letter that
  // differs.
  EXPECT_TRUE(equal(6, "abc", "abd"));
  EXPECT_FALSE(equal(7, "abc", "abd"));
  // The second handle has only 6 bytes, so a length of 7 must not be compared at all.
  EXPECT_FALSE(equal(7, "abc", "ab"));
  EXPECT_TRUE(equal(0, "x", "y"));
}

TEST(MovieHelpers, TheFirstTextStandsInForAMissingOne) {
  AtomContainer texts;
  AtomContainerNew(&texts);
  CountedString text;
  std::int32_t found = -5;
  EXPECT_EQ(AtomGetIndexedText(texts, rootAtom, 5, &found, text), -1);
  // Index 0 comes twice, and the second text replaces the first.
  for (const auto& [index, set] : {std::pair{0, "old"}, {0, "zero"}, {2, "two"}})
    EXPECT_EQ(AtomSetIndexedText(texts, rootAtom, index, CountedString(set)), noError);
  AtomGetIndexedText(texts, rootAtom, 2, &found, text);
  EXPECT_EQ(text.view(), "two");
  AtomRemoveIndexedText(texts, rootAtom, 2);
  // Text 2 is gone, so the text at index 0 stands in, and found tells which one it was.
  AtomGetIndexedText(texts, rootAtom, 2, &found, text);
  EXPECT_EQ(text.view(), "zero");
  EXPECT_EQ(found, 0);
}

}  // namespace
}  // namespace lumenfold
