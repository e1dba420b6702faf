/*
 * Edits movies and tracks and then checks, often for each unit of time, which sample shows there.
 * The first part keeps a plain model beside the real movies: every edit is made to both, and
 * expectSame compares tracks, durations, samples and boundaries. The later tests set up one case
 * each, from rounding and time scales to undo, clipboard, languages and layers, and read the
 * result through sampleAt or editsOf. The Editing fixture opens the client before its two movies,
 * so they are gone before it ends.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <map>
#include <random>
#include <set>

#include "support/coded_films.h"
#include "support/temporary_folder.h"
#include "support/test_movies.h"

namespace lumenfold {
namespace {

using Edits = std::vector<EditEntry>;

// Edits are numbered from 1, hence the + 1 on the place in the vector. An edit that shows nothing
// comes back with a media time of -1.
Edits editsOf(Track track) {
  Edits edits(TrackGetEditCount(track));
  for (EditEntry& edit : edits)
    TrackGetEditInfo(track, &edit - edits.data() + 1, nullptr, &edit.duration, &edit.mediaTime,
                     nullptr, &edit.rate);
  return edits;
}

// ---- The plain model: for each unit of a track's time, what shows in it ------------------------

constexpr TimeValue frameLength = 5;

// The sample is kept as its bytes, so that samples from different films can be compared without
// their numbers or places in the media.
struct Unit {
  std::string sample;  // empty: nothing
  bool beginsSample = false;
};
using ModelTrack = std::vector<Unit>;

/// Tracks are known by their width, so that each has one track that can take its spans.
struct Model {
  std::map<int, ModelTrack> tracks;

  int duration() const {
    std::size_t longest = 0;
    for (const auto& [width, units] : tracks) longest = std::max(longest, units.size());
    return longest;
  }
  // Drops the empty units at the end only, as a track ends with its last sample. A track left with
  // no units stays in the map until dropEmptyTracks takes it out.
  void trim() {
    for (auto& [width, units] : tracks)
      while (!units.empty() && units.back().sample.empty()) units.pop_back();
  }
  void dropEmptyTracks() {
    std::erase_if(tracks, [](const auto& track) { return track.second.empty(); });
  }
  // Pads each track to the end of the span before cutting, so all come out exactly as long as
  // asked. A track of 35 units gives for span(30, 10) its last 5 and then 5 empty ones.
  Model span(int time, int length) const {
    Model part = *this;
    for (auto& [width, units] : part.tracks) {
      units.resize(time + length);
      units.erase(units.begin(), units.begin() + time);
    }
    return part;
  }
  // Every track of the movie grows by the length, with empty units where the part has nothing for
  // it, so that all stay in step. A place behind a track's end is reached by empty units first.
  // The part is a copy, because it is resized here.
  void insert(Model part, int length, int time) {
    for (const auto& [width, units] : part.tracks) tracks[width];
    for (auto& [width, units] : tracks) {
      part.tracks[width].resize(length);
      if (std::ssize(units) < time) units.resize(time);
      units.insert(units.begin() + time, part.tracks[width].begin(), part.tracks[width].end());
    }
    trim();
  }
  void remove(int time, int length) {
    // Both ends are held to the track's size, since a track may end before the span does, or even
    // before it begins.
    for (auto& [width, units] : tracks)
      units.erase(units.begin() + std::min<int>(time, units.size()),
                  units.begin() + std::min<int>(time + length, units.size()));
    trim();
  }
};

// A boundary is expected where a sample begins and where an edit with media begins, since a cut
// may start in the middle of a sample. Searching forward and backward must each find exactly this
// set.
void expectBoundaries(Track track, const ModelTrack& units) {
  std::set<TimeValue> expected, forward, backward;
  TimeValue start = 0;
  for (const EditEntry& edit : editsOf(track)) {
    if (edit.mediaTime >= 0) expected.insert(start);
    start += edit.duration;
  }
  for (const Unit& unit : units)
    if (unit.beginsSample) expected.insert(&unit - units.data());
  TimeValue time = 0;
  // Only the first search may answer the place it starts from, so that a boundary at 0 is found.
  // The later ones must move on.
  for (std::uint16_t here = boundaryMayBeHere;
       TrackFindNextBoundary(track, boundaryOfSample | here, time, fixedOne, &time, nullptr) == 0 &&
       time >= 0;
       here = 0)
    ASSERT_TRUE(forward.insert(time).second);
  // A time found twice makes the insertion fail and ends the test. Without that check, a search
  // that stood still would loop forever.
  for (time = units.size();
       TrackFindNextBoundary(track, boundaryOfSample, time, -fixedOne, &time, nullptr) == 0 &&
       time >= 0;)
    ASSERT_TRUE(backward.insert(time).second);
  EXPECT_EQ(forward, expected);
  EXPECT_EQ(backward, expected);
}

void expectSame(Movie movie, const Model& model) {
  ASSERT_EQ(MovieGetTrackCount(movie), std::ssize(model.tracks));
  EXPECT_EQ(MovieGetDuration(movie), model.duration());
  for (int index = 1; index <= MovieGetTrackCount(movie); ++index) {
    const Track track = MovieGetTrackByIndex(movie, index);
    FixedPoint width;
    TrackGetDimensions(track, &width, nullptr);
    // The width comes back in fixed point and is the key into the model. A width that the model
    // lacks throws here.
    const ModelTrack& units = model.tracks.at(width / fixedOne);
    ASSERT_EQ(TrackGetDuration(track), std::ssize(units));
    for (const Unit& unit : units) ASSERT_EQ(sampleAt(track, &unit - units.data()), unit.sample);
    expectBoundaries(track, units);
  }
}

class Editing : public testing::Test {
 protected:
  // Gives a film and its model the same frames, with one model unit for each unit of time. The
  // width must be new to the model, or the units would be appended to a track that is already
  // there.
  static void addBoth(Movie movie, Model& model, std::int16_t width, int frames,
                      std::uint8_t blue) {
    const TestVideo video = {frames, frameLength, 600, width, 1, 3, blue};
    addVideoTrack(movie, video);
    for (int time = 0; time < frames * frameLength; ++time)
      model.tracks[width].push_back(
          {frameBytes(video, time / frameLength), time % frameLength == 0});
  }

  const MovieClientScope client;
  const MemoryMovie movie, other;
};

TEST_F(Editing, RandomRunsAgreeWithThePlainModel) {
  for (unsigned seed = 0; seed < 6; ++seed) {
    std::mt19937 random(seed);
    const MemoryMovie movies[2];
    Model models[2], remembered;
    // The two films share only width 2. An insertion from one into the other thus has a track to
    // extend and another that it must first create.
    addBoth(movies[0], models[0], 1, 12, 1);
    addBoth(movies[0], models[0], 2, 7, 2);
    addBoth(movies[1], models[1], 2, 10, 3);
    addBoth(movies[1], models[1], 3, 4, 4);
    MovieEditSnapshot snapshot = MovieSnapshotEdits(movies[0]);
    remembered = models[0];
    for (int round = 0; round < 40; ++round) {
      const unsigned a = random() % 2, b = random() % 2, what = random() % 7;
      SCOPED_TRACE(testing::Message() << "seed " << seed << " round " << round << " kind " << what);
      const int time = random() % (models[a].duration() + 1);
      const int length = random() % (std::min(models[a].duration() - time, 30) + 1);
      // The span may run past the end of its movie, and the place may lie up to 8 units behind the
      // end of the other, so gaps come up as well.
      if (what == 0) {
        const int at = random() % (models[b].duration() + 9);
        ASSERT_EQ(MovieInsertSegment(movies[a], movies[b], time, length + 3, at), 0);
        models[b].insert(models[a].span(time, length + 3), length + 3, at);
      } else if (what == 1) {
        ASSERT_EQ(MovieDeleteSegment(movies[a], time, length), 0);
        models[a].remove(time, length);
      } else if (what == 2 && time < models[a].duration()) {
        ASSERT_EQ(MovieInsertEmptySegment(movies[a], time, 4), 0);
        models[a].insert({}, 4, time);
      } else if (what == 3 || what == 4) {
        MovieSetSelection(movies[a], time, length);
        const OwnedMovie taken(what == 3 ? MovieCopySelection(movies[a])
                                         : MovieCutSelection(movies[a]));
        Model part = models[a].span(time, length);
        // A copied movie ends with its last sample, but it keeps a track that has nothing in the
        // span, so the model is trimmed and its empty tracks stay.
        part.trim();
        expectSame(taken, part);
        if (what == 4) models[a].remove(time, length), models[a].dropEmptyTracks();
        const int at = random() % (models[b].duration() + 1);
        const int replaced = std::min<int>(random() % 6, models[b].duration() - at);
        MovieSetSelection(movies[b], at, replaced);
        ASSERT_EQ(MoviePaste(movies[b], taken), 0);
        // Pasting replaces the selection. With at = 10 and 3 units replaced, the part goes in at
        // 13, then 10 to 12 are removed, and the part lies at 10.
        models[b].insert(part, part.duration(), at + replaced);
        models[b].remove(at, replaced);
        models[b].dropEmptyTracks();
      } else if (what == 5) {
        // Undo goes back over everything since the snapshot, however many rounds ago it was taken,
        // and the snapshot can be used again.
        ASSERT_EQ(MovieRestoreEditSnapshot(movies[0], snapshot), 0);
        models[0] = remembered;
      } else if (what == 6) {
        // The new snapshot is taken before the old one is disposed, so there is one to restore in
        // any later round.
        MovieDisposeEditSnapshot(std::exchange(snapshot, MovieSnapshotEdits(movies[0])));
        remembered = models[0];
      }
      // Both movies are compared after every round, as an edit of one must leave the other alone
      // even when they share samples.
      for (const int each : {0, 1}) ASSERT_NO_FATAL_FAILURE(expectSame(movies[each], models[each]));
    }
    MovieDisposeEditSnapshot(snapshot);
  }
}

TEST_F(Editing, ScalingGivesTheNewLengthAndEachEditItsShare) {
  std::mt19937 random(3);
  // One frame as long as this covers every piece of media inserted below, the last of which begins
  // at 38,000.
  const Track track = addVideoTrack(movie, {.frames = 1, .frameDuration = 100'000});
  for (int round = 0; round < 300; ++round) {
    TrackDeleteSegment(track, 0, 0x7FFFFFFF);
    // Odd rounds use edits of 1 to 3 units. When these shrink to about half, plain rounding could
    // bring one to nothing.
    const int longest = round % 2 ? 3 : 500;
    for (int i = 0; i < 20; ++i)
      TrackInsertMedia(track, atEndOfTrack, 2000 * i, 1 + random() % longest, fixedOne);
    const Edits before = editsOf(track);
    // The new length lies between half and about twice the old one: for 100 it is 50 to 199.
    const TimeValue old = TrackGetDuration(track),
                    wanted = (old + 1) / 2 + random() % (old * 3 / 2);
    ASSERT_EQ(TrackScaleSegment(track, 0, old, wanted), 0);
    ASSERT_EQ(TrackGetDuration(track), wanted);
    TimeValue left = wanted;
    for (const EditEntry& edit : editsOf(track)) {
      const double share = double(before[edit.mediaTime / 2000].duration) * wanted / old;
      ASSERT_GT(edit.duration, 0);
      // The last edit takes what rounding has left over, so only those before it must lie within
      // one unit of their share.
      if ((left -= edit.duration) > 0) {
        ASSERT_NEAR(edit.duration, share, 1);
      }
    }
    ASSERT_EQ(left, 0);
  }
}

TEST_F(Editing, PicturesThatAreEditsOfTheirOwnKeepTheirPlacesAtAnyLength) {
  constexpr int count = 120;
  constexpr TestVideo video = {.frames = 2 * count, .frameDuration = 50};
  const struct {
    TimeValue length;  // 6000 stays
    TimeScale scale;
    bool undoes;
  } cases[] = {{4500, 600, false}, {6131, 600, false}, {8000, 600, false}, {6000, 1000, false},
               {6000, 37, false},  {6000, 1000, true}, {3000, 1000, false}};
  for (const auto& [length, scale, undoes] : cases) {
    SCOPED_TRACE(testing::Message() << length << " in " << scale << " undone " << undoes);
    const MemoryMovie film;
    const Track track = addVideoTrack(film, video);
    // Each pass removes the frame right after those already kept. Frames 1, 3, 5 and so on remain,
    // as 120 edits that do not join because their media does not.
    for (int frame = 0; frame < count; ++frame) TrackDeleteSegment(track, 50 * frame, 50);
    ASSERT_EQ(TrackGetEditCount(track), count);
    const MovieEditSnapshot snapshot = MovieSnapshotEdits(film);
    ASSERT_EQ(MovieScaleSegment(film, 0, 6000, length), noError);
    ASSERT_EQ(MovieSetTimeScale(film, scale), noError);
    // The snapshot is from before both changes, so undo must bring back the old length counted in
    // the new scale: 6000 of 600 become 10,000 of 1000.
    if (undoes) {
      ASSERT_EQ(MovieRestoreEditSnapshot(film, snapshot), noError);
    }
    MovieDisposeEditSnapshot(snapshot);
    const TimeValue end = TrackGetDuration(track);
    ASSERT_EQ(end, std::int64_t{length} * scale / 600);
    for (TimeValue time = 0; time < end; ++time) {
      // Picture n of the 120 belongs at n/120 of the length. At a scale of 37 the film has 370
      // units, so time 100 falls to picture 32, which is frame 65. One unit to either side is
      // allowed for rounding.
      const auto pictureAt = [&](TimeValue at) { return std::clamp(at, 0, end - 1) * count / end; };
      const std::string shown = sampleAt(track, time);
      ASSERT_TRUE(shown == frameBytes(video, 2 * pictureAt(time) + 1) ||
                  shown == frameBytes(video, 2 * pictureAt(time - 1) + 1) ||
                  shown == frameBytes(video, 2 * pictureAt(time + 1) + 1))
          << time;
    }
  }
}

TEST_F(Editing, StretchedSoundKeepsOnePitch) {
  const Track track = addSoundTrack(movie);
  // Of each 7 units 2 or more stay, and 43 cuts leave 385 of the 600 units in short pieces.
  // Rounding each piece by itself would give each a rate, and so a pitch, of its own.
  for (TimeValue time = 0; time < 300; time += 7) TrackDeleteSegment(track, time, 5);
  const std::int32_t pieces = TrackGetEditCount(track);
  const TimeValue old = TrackGetDuration(track);
  ASSERT_EQ(TrackScaleSegment(track, 0, old, old * 3 / 4), noError);
  EXPECT_EQ(TrackGetEditCount(track), pieces);
  for (const EditEntry& edit : editsOf(track)) EXPECT_EQ(edit.rate, editsOf(track).front().rate);
}

TEST_F(Editing, SlidesOfWholeSecondsAllShowAtDoubleSpeed) {
  // One media unit is a whole slide and lasts 600 units of the movie. At double speed each slide
  // must get exactly 300, though half a slide cannot be told in the media's own units.
  constexpr TestVideo slides = {.frameDuration = 1, .timeScale = 1};
  const Track track = addVideoTrack(movie, slides);
  ASSERT_EQ(TrackScaleSegment(track, 0, 6000, 3000), noError);
  for (TimeValue time = 0; time < 3000; ++time)
    ASSERT_EQ(sampleAt(track, time), frameBytes(slides, time / 300)) << time;
}

TEST_F(Editing, SpansAtAndBeyondTheEnds) {
  const Track track = addVideoTrack(movie);
  const Edits whole = {{600, 0, fixedOne}};
  // Scaling behind the end and adding emptiness at the end both succeed without any effect, and
  // the refused calls below must change nothing either: the edits are compared after all of them.
  EXPECT_EQ(TrackScaleSegment(track, 700, 10, 20), 0);
  EXPECT_EQ(TrackInsertEmptySegment(track, 600, 10), 0);
  EXPECT_EQ(TrackInsertEmptySegment(track, 10, 0x7FFFFFFF), invalidDurationError);
  EXPECT_EQ(TrackInsertEdit(track, 0, -1, 0, fixedOne), invalidDurationError);
  // The media is 600 long, so 590 + 11 asks for one unit too many.
  EXPECT_EQ(TrackInsertMedia(track, 0, 590, 11, fixedOne), invalidDurationError);
  EXPECT_EQ(MovieInsertSegment(movie, movie, -1, 10, 0), invalidTimeError);
  EXPECT_EQ(TrackSplitEditAt(track, -1, nullptr, nullptr), invalidTimeError);
  // A frame has 8 x 6 pixels of 4 bytes, or 192. The range is held to the track, so all ten count.
  // From 130 to 190 two frames are touched, those at 120 and 180.
  EXPECT_EQ(TrackGetDataSizeInRange(track, -50, 0x7FFFFFFF), 10 * 192);
  EXPECT_EQ(MovieGetDataSizeInRange(movie, 130, 60), 2 * 192);
  EXPECT_EQ(editsOf(track), whole);

  EXPECT_EQ(TrackDeleteSegment(track, 100, 0x7FFFFFFF), 0);
  // This piece goes on in the media just where the track ended, at 100.
  EXPECT_EQ(TrackInsertMedia(track, atEndOfTrack, 100, 100, fixedOne), 0);
  EXPECT_EQ(TrackScaleSegment(track, 100, 200, 400), 0);  // half of it is there
  EXPECT_EQ(editsOf(track), (Edits{{100, 0, fixedOne}, {200, 100, fixedOne / 2}}));
  // The track is 300 long here, so the copy at 400 leaves a gap of 100 before its 50 units.
  EXPECT_EQ(TrackDuplicateSegment(track, 0, 50, 400), 0);
  EXPECT_EQ(TrackGetDuration(track), 450);
}

TEST_F(Editing, ASnapshotHoldsMoreEditsThan16BitsCount) {
  constexpr int count = 1 << 16;
  const Track track = addVideoTrack(movie);
  TrackDeleteSegment(track, 1, 599);
  // Doubles the track at each pass, from 1 unit to 65,536. Every unit begins again at the same
  // media time, so the edits cannot join and their count is one more than 16 bits can hold.
  for (int length = 1; length < count; length *= 2) TrackDuplicateSegment(track, 0, length, length);
  const TrackEditSnapshot snapshot = TrackSnapshotEdits(track);
  TrackDeleteSegment(track, 0, count);
  EXPECT_EQ(TrackRestoreEditSnapshot(track, snapshot), 0);
  EXPECT_EQ(TrackGetEditCount(track), count);
  TrackDisposeEditSnapshot(snapshot);
}

TEST_F(Editing, ASnapshotFitsAnotherTimeScale) {
  const Track track = addVideoTrack(movie);
  MovieSetSelection(movie, 60, 540);
  const MovieEditSnapshot snapshot = MovieSnapshotEdits(movie);
  // The track is disposed after the snapshot, and the same handle must work again once the
  // snapshot is restored.
  TrackDispose(track);
  MovieSetTimeScale(movie, 1200);
  EXPECT_EQ(MovieRestoreEditSnapshot(movie, snapshot), 0);
  // The times of the snapshot were counted in 600ths. In the new scale they double, and the
  // selection from 60 for 540 becomes 120 for 1080.
  EXPECT_EQ(MovieGetDuration(movie), 1200);
  for (int frame = 0; frame < 10; ++frame)
    EXPECT_EQ(sampleAt(track, 120 * frame), frameBytes({}, frame));
  TimeValue start = 0, duration = 0;
  MovieGetSelection(movie, &start, &duration);
  EXPECT_EQ((std::pair{start, duration}), (std::pair{120, 1080}));
  MovieDisposeEditSnapshot(snapshot);
}

TEST_F(Editing, ASplitCanBeUndone) {
  const Track track = addVideoTrack(movie);
  // Each case holds the time, the index of the edit that begins there, the marker and the edits.
  // The marker counts the edits added: none at 0, one at 40, an edit of no length at 600, and
  // behind the end a gap and an empty edit.
  const std::tuple<TimeValue, int, int, Edits> cases[] = {
      {0, 1, 0, {{600, 0, fixedOne}}},
      {40, 2, 1, {{40, 0, fixedOne}, {560, 40, fixedOne}}},
      {600, 2, 1, {{600, 0, fixedOne}, {0, 600, fixedOne}}},
      {605, 3, 2, {{600, 0, fixedOne}, {5, -1, fixedOne}, {0, -1, fixedOne}}}};
  for (const auto& [time, expectedIndex, expectedMarker, edits] : cases) {
    std::int32_t index;
    SplitMarker marker;
    ASSERT_EQ(TrackSplitEditAt(track, time, &index, &marker), 0);
    EXPECT_EQ(std::tuple(index, int{marker}, editsOf(track)),
              std::tuple(expectedIndex, expectedMarker, edits));
    // Taking the split back needs the index and the marker it answered. Everything must join into
    // the one edit again.
    TrackUnsplitEdit(track, index, marker);
    EXPECT_EQ(editsOf(track), (Edits{{600, 0, fixedOne}}));
  }
}

TEST_F(Editing, SamplesComeFromTheirSyncSampleOnByReferenceOrAsCopies) {
  const Track source = addVideoTrack(movie, {.syncEvery = 4});
  for (const bool copies : {false, true}) {
    const Track track = addVideoTrack(other, {.frames = 0});
    const Media media = TrackGetMedia(track);
    if (copies) MediaOpenDataHandlers(media);
    // The span from 370 to 470 shows frames 6 and 7, but these need the sync sample at frame 4. By
    // reference, the second insertion uses the same four samples again. As copies, they are added
    // twice.
    for (int twice = 0; twice < 2; ++twice)
      ASSERT_EQ(TrackInsertSegment(source, track, 370, 100, 0), 0);
    EXPECT_EQ(MediaGetSampleCount(media), copies ? 8 : 4);  // frames 4 to 7
    // The second insertion went in at 0, so the last edit is that of the first. 370 lies 130
    // behind the start of frame 4, which is where the media taken over begins.
    EXPECT_EQ(editsOf(track).back(), (EditEntry{100, 130, fixedOne}));
    EXPECT_EQ(sampleAt(track, 99), frameBytes({}, 7));
  }
  EXPECT_EQ(TrackInsertSegment(source, addSoundTrack(other), 0, 1, 0), mediaTypesDifferError);
}

TEST_F(Editing, SamplesThatOnlyTheirDataHandlerHasAreCopied) {
  OwnedMovie source(MovieNew(0));
  const TestHandle reference(bytesOfValue(Handle{}));
  ASSERT_EQ(MovieSetDefaultDataRef(source, reference, handleReferenceType), 0);
  const Track track = addVideoTrack(source), shorter = addVideoTrack(other, {.frames = 1});
  // The selection holds frames 2, 3 and 4. Cutting and pasting them at the same place must leave
  // the film as it was.
  MovieSetSelection(source, 120, 180);
  OwnedMovie cut(MovieCutSelection(source));
  ASSERT_EQ(MoviePaste(source, cut), 0);
  // The whole film goes in before the cut piece is pasted in front of it. The track thus shows
  // frames 2 to 4 and then 0 to 9, ahead of its own single frame.
  ASSERT_EQ(TrackInsertSegment(track, shorter, 0, 600, 0), 0);
  ASSERT_EQ(MoviePaste(other, cut), 0);
  for (int frame = 0; frame < 10; ++frame)
    EXPECT_EQ(sampleAt(track, 60 * frame), frameBytes({}, frame));
  // Both sources are gone before the samples are read, so the samples must have been copied into
  // the other movie.
  source.dispose();
  cut.dispose();
  for (int frame = 0; frame < 13; ++frame)
    EXPECT_EQ(sampleAt(shorter, 60 * frame), frameBytes({}, frame < 3 ? frame + 2 : frame - 3));
}

TEST_F(Editing, NothingOfAFrameIsLeftBehindItsSpanWhereTheScalesDoNotDivide) {
  // A frame lasts 25.2 units of the movie, so most frame starts fall between two units.
  const TestVideo video = {.frameDuration = 42, .timeScale = 1000};
  const Track whole = addVideoTrack(movie, video);
  // Steps through the track that is left uncut, to find the first unit in which the frame shows.
  // The frame must be there, or the search does not end.
  const auto startOf = [&](int frame) {
    TimeValue time = 0;
    while (sampleAt(whole, time) != frameBytes(video, frame)) ++time;
    return time;
  };
  for (int frame = 0; frame < 9; ++frame) {
    const Track scaled = addVideoTrack(movie, video), cut = addVideoTrack(movie, video);
    const TimeValue start = startOf(frame), length = startOf(frame + 1) - start;
    TrackScaleSegment(scaled, start, length, 2 * length);
    TrackDeleteSegment(cut, start, length);
    // Right behind the stretched or removed span the next frame must show at once, with no unit of
    // the old one in between.
    EXPECT_EQ(sampleAt(scaled, start + 2 * length), frameBytes(video, frame + 1)) << frame;
    EXPECT_EQ(sampleAt(cut, start), frameBytes(video, frame + 1)) << frame;
  }
}

/// For each unit of its first track's time, the number of the sound frame in the unit's middle.
std::vector<int> framesHeard(Movie movie) {
  // Built once and used by all calls. It turns the bytes of a sound frame back into its number,
  // which takes for granted that no two of the 16,000 frames are alike.
  static const auto numberOf = [] {
    std::map<std::string, int> numbers;
    for (int frame = 0; frame < 16'000; ++frame) numbers[soundBytes(frame, 1)] = frame;
    return numbers;
  }();
  const Track track = MovieGetTrackByIndex(movie, 1);
  const Media media = TrackGetMedia(track);
  // Half a movie unit counted in media units: 8000 / 600 is 13, so 6 frames. Looking at the middle
  // keeps the rounding at a unit's edges out of the comparison.
  const TimeValue half = MediaGetTimeScale(media) / MovieGetTimeScale(movie) / 2;
  std::vector<int> heard;
  for (TimeValue time = 0; time < MovieGetDuration(movie); ++time)
    heard.push_back(
        numberOf.at(mediaSampleAt(media, TrackMapToMediaTimeAnywhere(time, track) + half)));
  return heard;
}

TEST_F(Editing, SoundKeepsItsPlaceWhereAPieceIsNoWholeNumberOfSamples) {
  // Each cut rounds to a whole sample, and so does each look behind a cut.
  constexpr int threeRoundings = 3, longest = 300;
  const auto expectSameSound = [](Movie movie, std::vector<int>& frames) {
    const std::vector<int> heard = framesHeard(movie);
    ASSERT_EQ(heard.size(), frames.size());
    for (std::size_t time = 0; time < heard.size(); ++time)
      ASSERT_NEAR(heard[time], frames[time], threeRoundings) << "at " << time;
    // What was heard becomes the new expectation, so the tolerance counts from the last check on
    // and small shifts do not add up over the rounds.
    frames = heard;
  };
  const struct {
    TimeScale rate;
    unsigned seed;
    bool copies;
  } cases[] = {
      {8000, 1, false}, {8000, 2, false}, {11025, 6, false}, {8000, 1, true}, {11025, 6, true}};
  for (const auto& [rate, seed, copies] : cases) {
    std::mt19937 random(seed);
    const MemoryMovie films[2];
    std::vector<int> expected[2];
    for (const int each : {0, 1}) {
      const Track track = addSoundTrack(films[each], {.frames = rate / 4, .rate = rate});
      if (copies) MediaOpenDataHandlers(TrackGetMedia(track));
      expected[each] = framesHeard(films[each]);
    }
    for (int round = 0; round < 30; ++round) {
      SCOPED_TRACE(testing::Message() << rate << " Hz, copies " << copies << " round " << round);
      const int a = random() % 2, b = random() % 2;
      // Both names may stand for the same film, so the place to paste at is drawn only after the
      // cut has shortened it.
      std::vector<int>&from = expected[a], &to = expected[b];
      const int start = random() % from.size();
      const int length = 1 + random() % std::min<int>(from.size() - start, 60);
      // A film is cut only while it has more than 75 units. A passage has 60 at most, so the film
      // cannot run empty and leave nothing to draw a start from.
      const bool cuts = std::ssize(from) > longest / 4 && random() % 2;
      std::vector<int> passage(from.begin() + start, from.begin() + start + length);
      MovieSetSelection(films[a], start, length);
      const OwnedMovie taken(cuts ? MovieCutSelection(films[a]) : MovieCopySelection(films[a]));
      if (cuts) from.erase(from.begin() + start, from.begin() + start + length);
      ASSERT_NO_FATAL_FAILURE(expectSameSound(taken, passage));
      // Keeps each film below 300 units, or half a second, so its sound frames stay few enough to
      // compare each unit in every round.
      if (std::ssize(to) + length < longest) {
        const int at = random() % (to.size() + 1);
        MovieSetSelection(films[b], at, 0);
        ASSERT_EQ(MoviePaste(films[b], taken), noError);
        to.insert(to.begin() + at, passage.begin(), passage.end());
      }
      for (const int each : {0, 1})
        ASSERT_NO_FATAL_FAILURE(expectSameSound(films[each], expected[each]));
    }
  }
}

TEST_F(Editing, ManyPiecesTakeAsLongAsOneInAFilmOfAnotherTimeScale) {
  addVideoTrack(movie);
  const Track sound = addSoundTrack(movie);
  // At time 0, units 7 to 14 are copied in front of the first 7. The passage they came from now
  // begins at 14 and is deleted there.
  for (TimeValue time = 0; time + 14 <= 600; time += 14) {  // neighbours change places
    TrackDuplicateSegment(sound, time + 7, time + 14, time);
    TrackDeleteSegment(sound, time + 14, 7);
  }
  ASSERT_GT(TrackGetEditCount(sound), 40);
  for (const TimeScale scale : {1000, 30, 24'000}) {
    const MemoryMovie made;
    MovieSetTimeScale(made, scale);
    ASSERT_EQ(MovieInsertSegment(movie, made, 0, 600, 0), noError);
    for (const int index : {1, 2})
      EXPECT_EQ(TrackGetDuration(MovieGetTrackByIndex(made, index)), scale);
  }
}

TEST_F(Editing, SharedSamplesKeepTheRateOfTheirEdit) {
  const Track source = addVideoTrack(movie), track = addVideoTrack(other, {.frames = 0});
  // Frames 0, 1 and 9 are already in the target when the whole film follows at double speed. The
  // new edit must show each for 30 units, even where it uses samples that are there.
  ASSERT_EQ(TrackInsertSegment(source, track, 0, 120, 0), 0);
  ASSERT_EQ(TrackInsertSegment(source, track, 540, 60, 120), 0);
  TrackScaleSegment(source, 0, 600, 300);
  ASSERT_EQ(TrackInsertSegment(source, track, 0, 300, 0), 0);
  for (int frame = 0; frame < 10; ++frame)
    EXPECT_EQ(sampleAt(track, 30 * frame), frameBytes({}, frame));
  EXPECT_EQ(TrackGetDuration(track), 480);
}

TEST_F(Editing, WhatIsRecordedPieceByPieceLastsAsLongAsItsMedia) {
  constexpr TimeScale scale = 1000;
  const Track track = addVideoTrack(movie, {.frames = 0, .timeScale = scale});
  const Media media = TrackGetMedia(track);
  std::mt19937 random(1);
  TimeValue inserted = 0;
  for (int second = 0; second < 600; ++second) {
    // Pieces are 985 to 1014 thousandths of a second long, so hardly one is a whole number of
    // movie units. Rounded one by one, 600 of them would drift.
    const TimeValue end = inserted + 985 + random() % 30;
    // The media is lengthened first, since media beyond its end cannot be inserted.
    MediaSetDuration(media, end);
    ASSERT_EQ(TrackInsertMedia(track, -1, inserted, end - inserted, fixedOne), noError);
    inserted = end;
  }
  EXPECT_NEAR(TrackGetDuration(track), inserted * 600.0 / scale, 1);
  // Each piece goes on where the last one ended in the media, so all must join into one edit.
  EXPECT_EQ(TrackGetEditCount(track), 1);
}

TEST_F(Editing, ASampleWithoutBytesGoesWhereverItsMovieGoes) {
  constexpr TestVideo frame = {.frames = 1};
  const Track track = addTrack(movie, videoMediaType, 600, 8, 6, [&](Media media) {
    // The middle sample lasts 60 units but has no bytes. It must keep its time and show nothing,
    // and not be skipped or filled with its neighbour.
    for (const std::string& bytes : {frameBytes(frame, 0), std::string(), frameBytes(frame, 1)})
      addSamples(media, describeVideo(frame), bytes, 60);
  });
  const auto expectAll = [&](Movie shown) {
    const Track copy = MovieGetTrackByIndex(shown, 1);
    ASSERT_TRUE(copy);
    EXPECT_EQ(sampleAt(copy, 59), frameBytes(frame, 0));
    EXPECT_EQ(sampleAt(copy, 60), "");
    EXPECT_EQ(sampleAt(copy, 120), frameBytes(frame, 1));
  };
  EXPECT_EQ(MovieLoadRange(movie, 0, 180, 0), noError);
  MovieSetSelection(movie, 0, 180);
  // The copy is taken before the cut, which leaves the movie empty until the cut is pasted back.
  const OwnedMovie copied(MovieCopySelection(movie)), cut(MovieCutSelection(movie));
  expectAll(copied);
  expectAll(cut);
  EXPECT_EQ(MoviePaste(movie, cut), noError);
  expectAll(movie);
  EXPECT_EQ(TrackInsertSegment(track, addVideoTrack(other), 0, 180, 0), noError);
  expectAll(other);
  const TemporaryFolder folder;
  const FileSpec spec = folder.spec("flat.mov");
  const OwnedMovie flat(MovieFlattenToNew(movie, 0, &spec, 0, 0, createDeletingFirst));
  expectAll(flat);
}

TEST_F(Editing, IdsAndShadowSyncSamplesGoWithTheirSamples) {
  const Track track = addVideoTrack(movie);
  const Media media = TrackGetMedia(track);
  // Samples are numbered from 1, so the ids 101, 104 and 109 stand for frames 0, 3 and 8.
  for (const std::int32_t named : {1, 4, 9}) MediaSetSampleId(media, named, 100 + named);
  MediaSetShadowSync(media, 4, 9);
  MediaSetShadowSync(media, 5, 1);  // which stays behind
  // The first 120 units hold samples 1 and 2. Once they are deleted, the link from 5 to 1 has
  // nothing to point to in a copy.
  TrackDeleteSegment(track, 0, 120);
  // Finds the samples by their ids, because their numbers change with the samples that stay behind
  // or already lie in the target. An id left behind is not found, and a link to it reads as 0.
  const auto expectLinks = [&](Movie shown) {
    const Media copy = TrackGetMedia(MovieGetTrackByIndex(shown, 1));
    std::int32_t first = 0, named = 0, shadow = 0, sync = 0;
    TimeValue time = 0;
    MediaFindSampleById(copy, 101, &first);
    EXPECT_EQ(first, 0);
    ASSERT_EQ(MediaFindSampleById(copy, 104, &named), noError);
    ASSERT_EQ(MediaFindSampleById(copy, 109, &shadow), noError);
    ASSERT_EQ(MediaSampleToTime(copy, named, &time, nullptr), noError);
    EXPECT_EQ(mediaSampleAt(copy, time), frameBytes({}, 3));
    EXPECT_EQ(MediaGetShadowSync(copy, named, &sync), noError);
    EXPECT_EQ(sync, shadow);
    EXPECT_EQ(MediaGetShadowSync(copy, named + 1, &sync), noError);
    EXPECT_EQ(sync, 0);
  };
  MovieSetSelection(movie, 0, 480);
  const OwnedMovie copied(MovieCopySelection(movie));
  expectLinks(copied);
  const TemporaryFolder folder;
  const FileSpec spec = folder.spec("flat.mov");
  expectLinks(OwnedMovie(MovieFlattenToNew(movie, 0, &spec, 0, 0, createDeletingFirst)));
  const Track present = addVideoTrack(other);
  // With the data handlers open, samples are copied instead of shared, and the ids and links must
  // come along that way too.
  MediaOpenDataHandlers(TrackGetMedia(present));
  ASSERT_EQ(TrackInsertSegment(track, present, 0, 480, 300), noError);
  expectLinks(other);
}

TEST_F(Editing, AHeldPictureStaysWhatItWas) {
  const TestVideo still = {.frames = 2, .frameDuration = 300}, next = {.frames = 3, .blue = 9};
  const Track held = addVideoTrack(movie, still);
  TrackDeleteSegment(held, 0, 600);
  // The edit asks for 3000 units from media of 600, so the second frame stays on the screen for
  // the rest.
  ASSERT_EQ(TrackInsertEdit(held, 0, 3000, 0, fixedOne), noError);
  const auto expectHeld = [&](Track track, TimeValue end, TimeValue second = 300) {
    // The comparison gives 0 or 1, which is the number of the frame expected.
    for (TimeValue time = 0; time < end; time += 10)
      ASSERT_EQ(sampleAt(track, time), frameBytes(still, time >= second)) << time;
  };
  TrackDeleteSegment(held, 1200, 60);
  EXPECT_EQ(TrackGetDuration(held), 2940);
  expectHeld(held, 2940);

  addVideoTrack(other, next);
  // The new frames are added behind the old ones in the same track. The held picture must not run
  // on into them, though the media now has samples where it used to end.
  ASSERT_EQ(MovieInsertSegment(other, movie, 0, 180, 2940), noError);
  ASSERT_EQ(MovieGetTrackCount(movie), 1);
  expectHeld(held, 2940);
  EXPECT_EQ(sampleAt(held, 2940), frameBytes(next, 0));

  addSoundTrack(movie, {.frames = 3 * 8000});
  const TemporaryFolder folder;
  const FileSpec spec = folder.spec("flat.mov");
  const OwnedMovie flat(MovieFlattenToNew(movie, 0, &spec, 0, 0, createDeletingFirst));
  ASSERT_TRUE(flat);
  expectHeld(MovieGetTrackByIndex(flat, 1), 2940);
  EXPECT_EQ(TrackGetDuration(MovieGetTrackByIndex(flat, 1)), 3120);
  EXPECT_LE(editsOf(MovieGetTrackByIndex(flat, 1)).size(), 3u);

  // Three times as long, the second picture begins at 900. The next scaling takes 9000 units back
  // to 3000, so the added frames at the end keep a third of their 180.
  ASSERT_EQ(TrackScaleSegment(held, 0, 2940, 3 * 2940), noError);
  expectHeld(held, 3 * 2940, 900);
  EXPECT_EQ(sampleAt(held, 3 * 2940), frameBytes(next, 0));
  ASSERT_EQ(TrackScaleSegment(held, 0, 3 * 2940 + 180, 2940 + 60), noError);
  expectHeld(held, 2940);
  EXPECT_EQ(sampleAt(held, 2940), frameBytes(next, 0));
  ASSERT_EQ(MediaSetTimeScale(TrackGetMedia(held), 1800), noError);
  expectHeld(held, 2940);
}

TEST_F(Editing, APictureShowsAloneForAsLongAsItIsStretched) {
  const struct {
    TimeValue frameDuration;
    TimeScale scale;
    TimeValue start, length, minutes;
  } cases[] = {{60, 600, 60, 1, 5},
               {20, 600, 39, 1, 1},
               {20, 600, 20, 20, 10},
               {20, 600, 20, 20, 60},
               {1001, 24'000, 26, 25, 2}};
  for (const auto& [frameDuration, scale, start, length, minutes] : cases) {
    SCOPED_TRACE(testing::Message() << length << " to " << minutes << " minutes");
    const TestVideo video = {.frameDuration = frameDuration, .timeScale = scale};
    const MemoryMovie film;
    const Track track = addVideoTrack(film, video);
    // The length in movie units: 5 minutes are 180,000. In the first two cases it is made from a
    // single unit.
    const TimeValue stretched = minutes * 60 * 600;
    // The stretched span lies inside frame 1, at 39 even in its last unit, so no neighbour may
    // show however slowly the media runs.
    ASSERT_EQ(TrackScaleSegment(track, start, length, stretched), noError);
    for (const int tenth : {0, 5, 7, 9})
      EXPECT_EQ(sampleAt(track, start + stretched / 10 * tenth), frameBytes(video, 1)) << tenth;
    EXPECT_EQ(sampleAt(track, start + stretched - 1), frameBytes(video, 1));
    // The second sample is frame 1. It must be found where it first shows, which can be before the
    // stretched span: in the second case at 20, while the span begins at 39.
    MediaSetSampleId(TrackGetMedia(track), 2, 7);
    TimeValue found = -1;
    EXPECT_EQ(TrackFindSampleIdTime(track, 7, 0, 1, &found), noError);
    EXPECT_NEAR(found, frameDuration * 600.0 / scale, 1);
  }
}

TEST_F(Editing, ASoundThatIsOverStaysSilentWhenAnotherFollows) {
  const Track track = addSoundTrack(movie);
  TrackDeleteSegment(track, 0, 600);
  ASSERT_EQ(TrackInsertEdit(track, 0, 1800, 0, fixedOne), noError);
  addSoundTrack(other);
  ASSERT_EQ(MovieInsertSegment(other, movie, 0, 600, 1800), noError);
  // Sound is not held as a picture is. The 1200 units without media become an empty edit, and the
  // added sound begins at media time 8000, just behind the first second.
  EXPECT_EQ(editsOf(track),
            (Edits{{600, 0, fixedOne}, {1200, -1, fixedOne}, {600, 8000, fixedOne}}));
}

TEST_F(Editing, AlternatesAndReferencesTravelTogether) {
  const Track first = addSoundTrack(movie), second = addSoundTrack(movie),
              video = addVideoTrack(movie);
  MediaSetLanguage(TrackGetMedia(second), 1);
  TrackSetAlternate(first, second);
  // The reference goes to place 2 while place 1 stays empty. Both the count and the place must
  // survive the journey.
  TrackSetReference(video, second, "sync"_4cc, 2);
  addVideoTrack(other, {.width = 1});
  // The first insertion has to bring in three tracks. The second must find them again, so four
  // remain in all.
  for (int twice = 0; twice < 2; ++twice) ASSERT_EQ(MovieInsertSegment(movie, other, 0, 60, 30), 0);
  ASSERT_EQ(MovieGetTrackCount(other), 4);
  const auto track = [&](int index) { return MovieGetTrackByIndex(other, index); };
  EXPECT_EQ(TrackGetNextAlternate(track(2)), track(3));
  EXPECT_EQ(TrackCountReferences(track(4), "sync"_4cc), 2);
  EXPECT_EQ(TrackGetReference(track(4), "sync"_4cc, 2), track(3));
  EXPECT_EQ(TrackGetDuration(track(1)), 720);  // it took nothing, and stays in step
}

/// What steers a track at a time, by the types of its inputs.
std::map<std::uint32_t, std::string> inputsAt(Track track, TimeValue time) {
  std::map<std::uint32_t, std::string> inputs;
  AtomContainer map = nullptr;
  MediaGetInputMap(TrackGetMedia(track), &map);
  // A reference's place is also the id of its input atom in the map. Sources that have no sample
  // at this time are passed over, since they steer nothing then.
  for (int place = TrackCountReferences(track, inputSourceReferenceType); place > 0; --place) {
    const Track source = TrackGetReference(track, inputSourceReferenceType, place);
    const AtomReference input = AtomFindChildById(map, rootAtom, inputAtomType, place, nullptr);
    if (!source || sampleAt(source, time).empty()) continue;
    std::uint32_t type = 0;
    AtomCopyDataOut(map, input ? AtomFindChildById(map, input, inputTypeAtomType, 1, nullptr) : 0,
                    false, sizeof type, &type, nullptr);
    // The type is stored with its highest byte first and is turned round here. Two sources of one
    // type would join their bytes, so a doubled input cannot pass for a single one.
    inputs[__builtin_bswap32(type)] += sampleAt(source, time);
  }
  AtomContainerDispose(map);
  return inputs;
}

TEST_F(Editing, ASceneIsSteeredWhereverItGoes) {
  const MemoryMovie panned, faded;
  addInput(addVideoTrack(panned), matrixInput, {"pan"}, 600);
  const Track picture = addVideoTrack(faded);
  addInput(picture, graphicsModeInput, {"fade"}, 600);
  addInput(picture, matrixInput, {"zoom"}, 600);
  const std::map<std::uint32_t, std::string> pan = {{matrixInput, "pan"}},
                                             fade = {{matrixInput, "zoom"},
                                                     {graphicsModeInput, "fade"}};
  const Track film = addVideoTrack(movie);
  // Each round puts its two scenes in front of those before, so they alternate over 360 units. The
  // four tracks are the film, one for the pan and two for the fade, and later rounds use them
  // again.
  for (int round = 0; round < 3; ++round) {
    ASSERT_EQ(MovieInsertSegment(panned, movie, 0, 60, 0), noError);
    ASSERT_EQ(MovieInsertSegment(faded, movie, 0, 60, 60), noError);
    EXPECT_EQ(inputsAt(film, 30), pan);
    EXPECT_EQ(inputsAt(film, 90), fade);
    EXPECT_EQ(MovieGetTrackCount(movie), 4);
  }
  // The scenes end at 360, and what follows is the film's own, which nothing steers.
  EXPECT_TRUE(inputsAt(film, 390).empty());

  // The tracks that steered it go with the last scene that they had, and come back by undo.
  const MovieEditSnapshot snapshot = MovieSnapshotEdits(movie);
  MovieSetSelection(movie, 0, 360);
  const OwnedMovie cut(MovieCutSelection(movie));
  // Pasted 60 units into what is left, both scenes lie 60 later than before, and their inputs have
  // to move with them.
  MovieSetSelection(movie, 60, 0);
  ASSERT_EQ(MoviePaste(movie, cut), noError);
  EXPECT_EQ(inputsAt(film, 90), pan);
  EXPECT_EQ(inputsAt(film, 150), fade);
  ASSERT_EQ(MovieRestoreEditSnapshot(movie, snapshot), noError);
  MovieDisposeEditSnapshot(snapshot);
  EXPECT_EQ(inputsAt(film, 30), pan);
  EXPECT_EQ(inputsAt(film, 90), fade);
}

TEST_F(Editing, APlainSceneStaysOutOfTracksThatOnlyFeedOthers) {
  const Track effect = addVideoTrack(movie), source = addVideoTrack(movie);
  connectInput(effect, source, videoMediaType);
  addVideoTrack(other, {.blue = 9});
  ASSERT_EQ(MovieInsertSegment(other, movie, 0, 60, 0), noError);
  EXPECT_EQ(sampleAt(effect, 0), frameBytes({.blue = 9}, 0));
  // The scene went into the effect's track. The source, though it is video too, got only empty
  // time, which keeps it in step.
  EXPECT_EQ(sampleAt(source, 0), "");
}

constexpr std::int16_t english = 0, french = 1;

/// The same sound in English and in French.
void addDubbedSound(Movie movie, TimeScale rate = 8000) {
  const Track first = addSoundTrack(movie, {.rate = rate}),
              second = addSoundTrack(movie, {.rate = rate});
  MediaSetLanguage(TrackGetMedia(second), french);
  TrackSetAlternate(second, first);
}

std::vector<std::int16_t> languagesHeard(Movie movie) {
  std::vector<std::int16_t> languages;
  // Tracks are read in the order of their index, and only those switched on count. Tracks whose
  // language was not set are reported as English here, pictures included.
  for (int index = 1; index <= MovieGetTrackCount(movie); ++index)
    if (const Track track = MovieGetTrackByIndex(movie, index); TrackIsEnabled(track))
      languages.push_back(MediaGetLanguage(TrackGetMedia(track)));
  return languages;
}

TEST_F(Editing, ASceneThatIsCopiedSpeaksTheMoviesLanguage) {
  const MemoryMovie scene;
  addDubbedSound(scene);
  for (const bool byItself : {true, false}) {
    const MemoryMovie film;
    addDubbedSound(film, 11025);
    MovieSetLanguage(film, french);
    MovieSetAutoAlternates(film, byItself);
    TrackSetEnabled(MovieGetTrackByIndex(film, 1), true);  // by hand, against the language
    TrackSetEnabled(MovieGetTrackByIndex(film, 2), false);
    MovieInsertSegment(scene, film, 0, 300, 0);
    // The film's first track was switched on by hand and stays on. The second entry is the track
    // that the scene brought: in the movie's language if alternates follow by themselves,
    // otherwise as the scene had it.
    EXPECT_EQ(languagesHeard(film), (std::vector{english, byItself ? french : english}));
  }
}

TEST_F(Editing, ASceneWithoutTheMoviesLanguageStaysHeard) {
  const MemoryMovie scene;
  addDubbedSound(scene);
  addVideoTrack(scene);
  // Empties the French track, so that the scene is left with English sound only.
  TrackDeleteSegment(MovieGetTrackByIndex(scene, 2), 0, 600);
  MovieSetLanguage(movie, french);
  MoviePaste(movie, scene);
  EXPECT_EQ(languagesHeard(movie), (std::vector{english, english}));  // the picture's, too
}

TEST_F(Editing, AFilmWhoseLanguageWasNeverSetGoesOnInThatOfItsFirstScene) {
  const MemoryMovie scene, title;
  addDubbedSound(scene);
  MovieSetLanguage(scene, french);
  addVideoTrack(title);
  for (const bool hasTitle : {false, true}) {
    for (const bool isSet : {false, true}) {
      SCOPED_TRACE(testing::Message() << hasTitle << isSet);
      const MemoryMovie film;
      if (hasTitle) MovieInsertSegment(title, film, 0, 300, 0);
      if (isSet) MovieSetLanguage(film, english);
      const MovieEditSnapshot snapshot = MovieSnapshotEdits(film);
      MovieInsertSegment(scene, film, 0, 300, 0);
      MovieSelectAlternates(film);
      // Only the last track that is on is looked at, so the title's picture in front of it does
      // not matter. A film whose language was set keeps it, while one that has none takes over
      // French from the scene.
      EXPECT_EQ(languagesHeard(film).back(), isSet ? english : french);

      MovieRestoreEditSnapshot(film, snapshot);
      MovieDisposeEditSnapshot(snapshot);
      // Sound added after the undo shows which language the film has now. French must be gone
      // together with the scene that brought it.
      addDubbedSound(film);
      EXPECT_EQ(languagesHeard(film).back(), english) << "undo takes it back";
    }
  }
}

TEST_F(Editing, UndoKeepsTheLanguageThatWasSetSinceAndWhatWasSwitchedByHand) {
  addDubbedSound(movie);
  // The change is made between the edit and its undo, so the snapshot knows nothing of it and
  // restoring must not take it back.
  const auto editAndUndo = [&](auto meanwhile) {
    const MovieEditSnapshot snapshot = MovieSnapshotEdits(movie);
    MovieDeleteSegment(movie, 0, 60);
    meanwhile();
    EXPECT_EQ(MovieRestoreEditSnapshot(movie, snapshot), noError);
    MovieDisposeEditSnapshot(snapshot);
  };
  editAndUndo([&] { MovieSetLanguage(movie, french); });
  EXPECT_EQ(languagesHeard(movie), std::vector{french});
  TrackSetEnabled(MovieGetTrackByIndex(movie, 1), true);
  editAndUndo([] {});
  EXPECT_EQ(languagesHeard(movie), (std::vector{english, french}));
}

TEST_F(Editing, WhatWouldLookDifferentGetsATrackOfItsOwn) {
  // This helper and the next are static, so the lambdas in the table can use them without a
  // capture and still turn into plain function pointers.
  static const auto setMatte = [](Track track, std::uint8_t gray) {
    const ImageWorld matte(8, 8, 6);
    std::ranges::fill(matte.bytes(), gray);
    TrackSetMatte(track, matte.handle());
  };
  static const auto setMode = [](Track track, std::int16_t mode, std::uint16_t weight) {
    const RGBTriple color{weight, weight, weight};
    MediaHandlerSetGraphicsMode(TrackGetMediaHandler(track), mode, &color);
  };
  const struct {
    const char* what;
    void (*prepare)(Track, bool isSource);
  } cases[] = {
      {"the layer", [](Track track, bool isSource) { TrackSetLayer(track, isSource); }},
      {"off", [](Track track, bool isSource) { TrackSetEnabled(track, isSource); }},
      {"the matte", [](Track track, bool isSource) { setMatte(track, isSource); }},
      {"one of two languages",
       [](Track track, bool isSource) {
         // Only the target, or a source that is to be alike, gets a second language. A source that
         // differs stands alone and so must not go into a track that is one of a pair.
         if (!isSource) TrackSetAlternate(track, addVideoTrack(TrackGetMovie(track)));
       }},
      {"the mode", [](Track track, bool isSource) { setMode(track, isSource ? 0x100 : 0, 0); }},
      {"the weight", [](Track track, bool isSource) { setMode(track, blendMode, isSource); }},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.what);
    for (const bool differs : {false, true}) {
      const MemoryMovie first, second;
      each.prepare(addVideoTrack(first), false);
      // Without a difference the source is prepared just like the target and must go into its
      // track. With one, exactly one track is added.
      each.prepare(addVideoTrack(second), differs);
      const std::int32_t before = MovieGetTrackCount(first);
      ASSERT_EQ(MovieInsertSegment(second, first, 0, 600, 600), noError);
      EXPECT_EQ(MovieGetTrackCount(first), before + differs);
    }
  }
}

// Width, layer and mode are the same here, so nothing but their order tells the two tracks apart.
// The first piece must go to the first track and the second to the second.
TEST_F(Editing, TracksThatAreAlikeKeepTheirPlaces) {
  const Track first = addVideoTrack(movie, {.blue = 1}), second = addVideoTrack(movie, {.blue = 2});
  MovieSetSelection(movie, 60, 120);
  const OwnedMovie cut(MovieCutSelection(movie));
  ASSERT_EQ(MoviePaste(movie, cut), 0);
  EXPECT_EQ(sampleAt(first, 60), frameBytes({.blue = 1}, 1));
  EXPECT_EQ(sampleAt(second, 60), frameBytes({.blue = 2}, 1));

  const Track only = addVideoTrack(other);
  ASSERT_EQ(MoviePaste(other, cut), 0);
  EXPECT_EQ(sampleAt(only, 0), frameBytes({.blue = 1}, 1));
}

TEST_F(Editing, PicturesOfOneLayerLieOverEachOtherAsInTheirScene) {
  constexpr std::int16_t title = 8, street = 16, house = 24;  // known by their widths
  const auto fromBackToFront = [](Movie film, TimeValue time) {
    std::vector<int> widths;
    for (int index = 1; index <= MovieGetTrackCount(film); ++index) {
      const Track track = MovieGetTrackByIndex(film, index);
      FixedPoint width;
      TrackGetDimensions(track, &width, nullptr);
      // A negative media time means that the track shows nothing at this time, so it is left out.
      // The order of the index stands for that from back to front, as all tracks lie in one layer.
      if (TrackMapToMediaTime(time, track) >= 0) widths.push_back(width / fixedOne);
    }
    return widths;
  };
  addVideoTrack(movie, {.frames = 5, .width = street});
  TrackSetOffset(addVideoTrack(movie, {.frames = 5, .width = house}), 300);
  addVideoTrack(movie, {.width = title});
  MovieSetSelection(movie, 0, 300);
  // Cutting the first half leaves house and title, now 300 units long. Street comes back at the
  // end and must again lie behind the title, although the title's track was there first.
  const OwnedMovie scene(MovieCutSelection(movie));
  MovieSetSelection(movie, 300, 0);
  ASSERT_EQ(MoviePaste(movie, scene), noError);
  EXPECT_EQ(fromBackToFront(movie, 0), (std::vector<int>{house, title}));
  EXPECT_EQ(fromBackToFront(movie, 300), (std::vector<int>{street, title}));

  // A picture that shows at another time holds none back.
  const MemoryMovie film;
  addVideoTrack(film, {.frames = 5, .width = house});
  const TimeValue length = MovieGetDuration(film);
  TrackSetOffset(addVideoTrack(film, {.frames = 5, .width = street}), length);
  addVideoTrack(other, {.frames = 5, .width = street});
  addVideoTrack(other, {.frames = 5, .width = title});
  TrackSetOffset(addVideoTrack(other, {.frames = 5, .width = house}), length);
  MovieSetSelection(film, 2 * length, 0);
  ASSERT_EQ(MoviePaste(film, other), noError);
  EXPECT_EQ(fromBackToFront(film, 2 * length), (std::vector<int>{street, title}));
}

TEST_F(Editing, AddedTracksLieInFrontAndFillTheSelection) {
  addVideoTrack(movie);
  const Track behind = addVideoTrack(other);
  MovieSetSelection(other, 100, 300);
  ASSERT_EQ(MovieAddTracksFrom(other, movie), 0);
  const Track added = MovieGetTrackByIndex(other, 2);
  // The film of 600 units must fill a selection of 300, so it plays at double rate behind a gap of
  // 100.
  EXPECT_EQ(editsOf(added), (Edits{{100, -1, fixedOne}, {300, 0, 2 * fixedOne}}));
  // A lower layer lies further to the front.
  EXPECT_LT(TrackGetLayer(added), TrackGetLayer(behind));
}

TEST_F(Editing, AddedTracksStayInStepWhateverTheirLengths) {
  addVideoTrack(movie);
  addVideoTrack(movie, {.frames = 5, .width = 1});
  addVideoTrack(other);
  MovieSetSelection(other, 100, 300);
  ASSERT_EQ(MovieAddTracksFrom(other, movie), 0);
  // The longer track sets the rate for both. The one of 300 units thus fills only 150, instead of
  // being stretched over the whole selection.
  EXPECT_EQ(editsOf(MovieGetTrackByIndex(other, 3)),
            (Edits{{100, -1, fixedOne}, {150, 0, 2 * fixedOne}}));
}

TEST_F(Editing, TheTimeFollowsWhatIsCleared) {
  addVideoTrack(movie);
  // A time before the cleared span stays, one inside it falls to the span's start, and one behind
  // it moves up by the 100 units that went. The movie gets shorter at each pass, but with 400
  // units left the last time of 300 still lies in it.
  for (const auto& [before, after] : {std::pair{50, 50}, {150, 100}, {300, 200}}) {
    MovieSetSelection(movie, 100, 100);
    MovieSetTimeValue(movie, before);
    ASSERT_EQ(MovieClearSelection(movie), 0);
    EXPECT_EQ(MovieGetTime(movie, nullptr), after);
  }
}

TEST_F(Editing, SnapshotsKnowTheirOwnMovieAndTrack) {
  OwnedMovie doomed(MovieNew(0));
  const Track held = MovieNewTrack(doomed, 0, 0, 0), track = addVideoTrack(movie);
  const MovieEditSnapshot stale = MovieSnapshotEdits(doomed);
  const TrackEditSnapshot edits = TrackSnapshotEdits(track);
  // A snapshot of another movie or track is refused as foreign. Once its own movie is gone it is
  // stale, and then it can be neither restored nor disposed.
  EXPECT_EQ(MovieRestoreEditSnapshot(movie, stale), foreignSnapshotError);
  EXPECT_EQ(TrackRestoreEditSnapshot(held, edits), foreignSnapshotError);
  TrackDeleteSegment(track, 0, 100);
  EXPECT_EQ(TrackRestoreEditSnapshot(track, edits), 0);
  EXPECT_EQ(MovieGetDuration(movie), 600);
  EXPECT_EQ(TrackDisposeEditSnapshot(edits), 0);

  TrackDispose(held);
  doomed.dispose();
  const OwnedMovie successor(MovieNew(0));  // it may get the same handle
  EXPECT_EQ(MovieRestoreEditSnapshot(successor, stale), staleSnapshotError);
  EXPECT_EQ(MovieDisposeEditSnapshot(stale), staleSnapshotError);
}

TEST_F(Editing, AMovieGoesThroughTheClipboardUnchanged) {
  // With no movie on the clipboard the answer is null, and the reason has to be fetched
  // separately.
  EXPECT_EQ(MovieNewFromScrap(0), nullptr);
  EXPECT_EQ(TakeMovieError(), noScrapDataError);
  const TemporaryFolder folder;
  const FileMovie made(folder.spec("a.mov"));
  Model model;
  addBoth(made, model, 1, 9, 0);
  MovieDeleteSegment(made, 3, 9);
  model.remove(3, 9);
  for (const std::uint32_t flags : {scrapKeepsOtherTypes, 0u}) {
    // The text is put there anew in each pass, as the second pass replaces all that the clipboard
    // holds. Four bytes are left with the flag and none without it.
    ScrapPutData(4, "TEXT"_4cc, "Text");
    ASSERT_EQ(MoviePutOnScrap(made, flags), 0);
    expectSame(OwnedMovie(MovieNewFromScrap(0)), model);
    EXPECT_EQ(ScrapGetData(nullptr, "TEXT"_4cc, nullptr), flags ? 4 : 0);
  }
}

TEST_F(Editing, SamplesThatOnlyTheirDataHandlerHasGoAlongWhereverTheirMovieGoes) {
  OwnedMovie source(MovieNew(0));
  const TestHandle reference(bytesOfValue(Handle{}));
  ASSERT_EQ(MovieSetDefaultDataRef(source, reference, handleReferenceType), 0);
  const Track track = addVideoTrack(source);
  addSoundTrack(source);
  const auto expectAll = [](Movie all, const char* where) {
    ASSERT_EQ(MovieGetTrackCount(all), 2) << where;
    const Track video = MovieGetTrackByIndex(all, 1), sound = MovieGetTrackByIndex(all, 2);
    for (int frame = 0; frame < 10; ++frame)
      EXPECT_EQ(sampleAt(video, 60 * frame), frameBytes({}, frame)) << where;
    // 150 units are a quarter of a second, which is sound frame 2000 at 8000 a second.
    EXPECT_EQ(sampleAt(sound, 150), soundBytes(2000, 1)) << where;
  };
  const ComponentDescription handler{mediaHandlerType, videoMediaType, 0, 0, 0};
  // The samples must still be readable after the track's media handler is exchanged, before
  // anything is copied elsewhere.
  ASSERT_EQ(MediaSetHandler(TrackGetMedia(track), FindNextMatchingComponent(0, &handler)), 0);
  expectAll(source, "with another media handler");

  ASSERT_EQ(MoviePutOnScrap(source, 0), 0);
  const TemporaryFolder folder;
  const FileSpec file = folder.spec("saved.mov");
  FileReference open = 0;
  ASSERT_EQ(
      MovieFileCreate(&file, 0, 0, createWithoutMovie | createWithoutResourceFork, &open, nullptr),
      0);
  std::int16_t id = movieInDataFork;
  ASSERT_EQ(MovieFileAddResource(source, open, &id, nullptr), 0);
  MovieFileClose(open);
  // From here on the source cannot help: the clipboard and the file must hold all the samples
  // themselves.
  source.dispose();
  const OwnedMovie pasted(MovieNewFromScrap(0));
  expectAll(pasted, "on the clipboard");
  // What was pasted is put on the clipboard again, so a movie that came from there must be able to
  // pass its samples on.
  ASSERT_EQ(MoviePutOnScrap(pasted, 0), 0);
  expectAll(OwnedMovie(MovieNewFromScrap(0)), "on the clipboard again");
  expectAll(openMovie(file), "in a file");
}

}  // namespace
}  // namespace lumenfold
