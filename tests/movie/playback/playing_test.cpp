/*
 * Plays movies on a clock that the tests put forward themselves, so movie times can be compared
 * with exact figures. Behind the tracks of addTrack stand painters that record what the media
 * handler was asked and told: counts per selector, rate, volume and load ranges. A typical test
 * notes a count, changes a movie or its time, lets TaskMovies give the handlers their turn and
 * compares. The last tests check which tracks of alternate groups are enabled.
 */
#include <functional>
#include <random>

#include "support/painted_movies.h"
#include "support/test_sounds.h"

namespace lumenfold {
namespace {

using Playing = PaintedMovie;
using platform::putClockForward;
// The products outgrow 64 bits: 41,498 ms times 44,100 times 0x2C001 times 0x18000 is about
// 3.2e19, while a signed 64-bit integer ends at 9.2e18.
__extension__ using Exact = __int128;

// The expected time is computed in whole numbers and rounded only in the last division. At scale
// 600 the movie is 4200 long and starts at 1817; after 5000 ms at rate fixedOne the sum is 4817,
// which a palindrome folds back to 8400 - 4817 = 3583.
TEST_F(Playing, TimeIsStartPlusRateTimesElapsedWithinOneUnit) {
  std::mt19937 random(5);
  for (const TimeScale scale : {600, 30'000, 44'100})
    for (const FixedPoint rate : {fixedOne, -fixedOne, 0x5555, -0x2C001})
      for (const std::uint16_t flags : {std::uint16_t{0}, timeBaseLoops, timeBasePalindrome})
        for (const FixedPoint masterRate : {0, 0x18000}) {
          const Movie played = MovieNew(newMovieActive), master = MovieNew(newMovieActive);
          const TimeValue duration = 7 * scale, start = 3 * scale + 17;
          MovieSetTimeScale(played, scale);
          addTrack(played, {}, {}, duration);
          addTrack(master, {}, {}, 1'000'000);
          if (masterRate) MovieSetMasterTimeBase(played, MovieGetTimeBase(master), nullptr);
          TimeBaseSetFlags(MovieGetTimeBase(played), flags);
          MovieSetTimeValue(played, start);
          MovieSetRate(played, rate);
          MovieSetRate(master, masterRate);

          // The factor 1000 absorbs the milliseconds, and the two fixedOne factors absorb the
          // fixed-point scales of the movie's and the master's rates.
          constexpr Exact parts = Exact{1000} * fixedOne * fixedOne;  // of a unit
          const Exact length = duration * parts;
          for (std::uint32_t elapsed = 0; elapsed < 40'000;) {
            const std::uint32_t step = random() % 1500;
            putClockForward(step);
            elapsed += step;
            Exact time = start * parts +
                         Exact{elapsed} * scale * rate * (masterRate ? masterRate : fixedOne);
            const Exact period = flags == timeBasePalindrome ? 2 * length : length;
            // The % operator keeps the sign of a negative time, so the period is added and the
            // remainder taken again. Without flags the time stops at either end.
            time = flags ? (time % period + period) % period : std::clamp<Exact>(time, 0, length);
            // Only a palindrome can be past length here: the second half of its period is the way
            // back.
            if (time > length) time = period - time;
            const Exact error = MovieGetTime(played, nullptr) - time / parts;
            ASSERT_TRUE(error >= -1 && error <= 1)
                << scale << " " << rate << " " << flags << " " << masterRate << " " << elapsed;
          }
          EXPECT_EQ(MovieIsDone(played), flags == 0);
          MovieDispose(played);
          MovieDispose(master);
        }
}

TEST_F(Playing, ATimeThatIsSetReadsBackTheSame) {
  addTrack(movie, {}, {}, 600 * 3600);
  for (const TimeScale scale : {600, 30'000, 44'100}) {
    MovieSetTimeScale(movie, scale);
    // Steps grow with the time, from 1 below 50 to 73 at 3600, so small values are tried one by
    // one and an hour stays quick.
    for (TimeValue time = 0; time < 3600 * scale; time += 1 + time / 50) {
      MovieSetTimeValue(movie, time);
      ASSERT_EQ(MovieGetTime(movie, nullptr), time) << scale;
    }
  }
}

TEST_F(Playing, AMovieThatWaitedAtAnEndGoesOnFromThere) {
  const Track track = addTrack(movie);
  // The cases share one movie and build on each other: "joining" lengthens it from 600 to 1200, so
  // "lengthening" waits at 1200 and expects 1260.
  const struct {
    const char* what;
    FixedPoint rate;
    TimeValue segmentStart, segmentDuration;  // plays until it waits
    std::function<void()> release;
    // A tenth of a second is 60 units, counted from the place of waiting or, if the new segment
    // leaves that out, from the segment's nearer end: 300 + 60 = 360, or 200 - 60 = 140.
    TimeValue expected;  // a tenth of a second later
  } cases[] = {
      {"joining", fixedOne, -1, -1, [&] { TrackInsertEdit(track, 600, 600, 0, fixedOne); }, 660},
      {"lengthening", fixedOne, -1, -1, [&] { MovieScaleSegment(movie, 0, 1200, 2400); }, 1260},
      {"the play segment", fixedOne, 0, 300, [&] { MovieSetPlaySegment(movie, -1, -1); }, 360},
      {"backward", -fixedOne, 300, 300, [&] { MovieSetPlaySegment(movie, 0, 600); }, 240},
      {"a later segment", fixedOne, 0, 100, [&] { MovieSetPlaySegment(movie, 300, 200); }, 360},
      {"an earlier one", -fixedOne, 300, 200, [&] { MovieSetPlaySegment(movie, 0, 200); }, 140},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.what);
    MovieSetPlaySegment(movie, each.segmentStart, each.segmentDuration);
    each.rate > 0 ? MovieSetTimeValue(movie, 0) : MovieSetTimeValue(movie, 600);
    MovieSetRate(movie, each.rate);
    // Ten seconds are more than each case needs to reach its end. The time spent waiting there
    // must not count once the movie goes on.
    for (int second = 0; second < 10; ++second) putClockForward(1000), TaskMovies(movie, 0);
    each.release();
    putClockForward(100);
    TaskMovies(movie, 0);
    EXPECT_EQ(MovieGetTime(movie, nullptr), each.expected);
    MovieStop(movie);
  }
}

TEST_F(Playing, AMovieStartsAgainWhenTheOneThatItFollowedHasGone) {
  addTrack(movie);
  for (const bool wasPlaying : {false, true}) {
    // The leader is never started, so its follower stands still even after a MovieStart of its
    // own.
    const Movie leader = MovieNew(0);
    MovieSetMasterTimeBase(movie, MovieGetTimeBase(leader), nullptr);
    if (wasPlaying) MovieStart(movie);
    MovieDispose(leader);
    EXPECT_EQ(TimeBaseGetEffectiveRate(MovieGetTimeBase(movie)), 0);
    EXPECT_EQ(MovieStart(movie), noError);
    EXPECT_EQ(TimeBaseGetEffectiveRate(MovieGetTimeBase(movie)), fixedOne);
    const TimeValue before = MovieGetTime(movie, nullptr);
    putClockForward(100);
    EXPECT_EQ(MovieGetTime(movie, nullptr), before + 60);
    MovieStop(movie);
  }
}

TEST_F(Playing, AMovieKeepsFollowingAnotherOneWhateverBecomesOfItsSound) {
  const auto addSound = [](Movie to) {
    const Track track = MovieNewTrack(to, 0, 0, fullMovieVolume);
    TrackNewMedia(track, soundMediaType, 8000, nullptr, 0);
    return track;
  };
  const Movie front = MovieNew(0);
  addSound(front);
  const TimeBase leader = MovieGetTimeBase(front), base = MovieGetTimeBase(movie);
  const InstanceReference clock = TimeBaseGetClock(leader);
  // One sound track comes before the master is set and one after. Adding, moving to another device
  // and removing must each leave the movie with its leader.
  const Track first = addSound(movie);
  MovieSetMasterTimeBase(movie, leader, nullptr);
  const Track second = addSound(movie);
  EXPECT_EQ(TimeBaseGetMaster(base), leader) << "added";
  MediaHandlerSetSoundOutput(TrackGetMediaHandler(second), soundDevice(waveOutDeviceSubtype));
  EXPECT_EQ(TimeBaseGetMaster(base), leader) << "on another device";
  TrackDispose(first);
  EXPECT_EQ(TimeBaseGetMaster(base), leader) << "gone";
  EXPECT_EQ(TimeBaseGetClock(leader), clock) << "the other one's own";
}

TEST_F(Playing, AStartPrerollsUnlessThatHasBeenDoneForItsRateAndTime) {
  const Painter& painter = painterOf(addTrack(movie));
  // Counts the prerolls that the start itself asks for. The clock does not move meanwhile, so the
  // movie's time stays as set.
  const auto prerollsOfStart = [&](FixedPoint rate) {
    const auto before = painter.asked(MediaHandlerPreroll.selector);
    MovieSetRate(movie, rate);
    EXPECT_EQ(painter.rate, rate);
    MovieStop(movie);
    return painter.asked(MediaHandlerPreroll.selector) - before;
  };
  EXPECT_EQ(prerollsOfStart(fixedOne), 1);
  // A preroll at the raw rate 1 also covers a start at fixedOne, while one at fixedOne does not
  // cover twice that rate.
  MoviePreroll(movie, 0, 1);
  EXPECT_EQ(prerollsOfStart(fixedOne), 0);
  MoviePreroll(movie, 0, fixedOne);
  EXPECT_EQ(prerollsOfStart(2 * fixedOne), 1);
  MoviePreroll(movie, 0, fixedOne);
  MovieSetTimeValue(movie, 100);
  EXPECT_EQ(prerollsOfStart(fixedOne), 1);
}

TEST_F(Playing, HandlersHearOfVolumesAndOfWhatOthersDoToTheTimeBase) {
  const Track track = addTrack(movie);
  const Painter& painter = painterOf(track);
  TrackSetVolume(track, 100);
  MovieSetVolume(movie, 51);
  EXPECT_EQ(painter.volume, 20);
  MovieSetVolume(movie, -51);
  EXPECT_EQ(painter.volume, 0);

  // The rate changes while the handler is out of play, so it has to learn of it when track and
  // movie come back.
  MovieSetActive(movie, false);
  TrackSetEnabled(track, false);
  MovieSetRate(movie, fixedOne / 2);
  TrackSetEnabled(track, true);
  MovieSetActive(movie, true);
  EXPECT_EQ(painter.rate, fixedOne / 2);

  const TimeBase master = TimeBaseNew();
  MovieSetMasterTimeBase(movie, master, nullptr);
  MovieSetRate(movie, 2 * fixedOne);
  TaskMovies(movie, 0);
  const auto jumps = painter.asked(MediaHandlerTimeChanged.selector);
  // These calls bypass the movie. The handler learns of them by the next TaskMovies: 2 times 3
  // gives rate 6, and the new master time counts as one jump.
  TimeBaseSetRate(master, 3 * fixedOne);
  TimeBaseSetTimeValue(master, 1, 10);
  TaskMovies(movie, 0);
  EXPECT_EQ(painter.rate, 6 * fixedOne);
  EXPECT_EQ(MovieGetEffectiveRate(movie), 6 * fixedOne);
  EXPECT_EQ(painter.asked(MediaHandlerTimeChanged.selector), jumps + 1);
}

TEST_F(Playing, AHandlersClockDrivesTheMovieUntilItsTrackGoes) {
  const OwnedInstance clock(OpenFirstMatchingInstance(clockComponentType, "micr"_4cc));
  addTrack(movie);
  const Track track = addTrack(movie);
  painterOf(track).clock = clock;
  MovieStart(movie);
  putClockForward(250);
  MovieChooseMasterClock(movie, 0);
  EXPECT_EQ(TimeBaseGetClock(MovieGetTimeBase(movie)), clock);
  TrackDispose(track);
  EXPECT_NE(TimeBaseGetClock(MovieGetTimeBase(movie)), clock);
  putClockForward(250);
  // The two steps of 250 ms make 300 units, so the changes of clock in between neither lose nor
  // add time.
  EXPECT_EQ(MovieGetTime(movie, nullptr), 300);
}

TEST_F(Playing, MoviesTakeTurnsWhenTimeIsShort) {
  std::vector<Painter*> painters;
  for (const Movie each :
       {movie, MovieNew(0), MovieNew(newMovieActive), MovieNew(newMovieActive)}) {
    painters.push_back(&painterOf(addTrack(each)));
    painters.back()->idleMilliseconds = 10;
  }
  // Each digit is one movie's total of turns, in order of creation, so the totals must stay below
  // ten to be readable.
  const auto turnsAfter = [&](std::uint32_t milliseconds) {
    TaskMovies(nullptr, milliseconds);
    std::string turns;
    for (const Painter* painter : painters)
      turns += std::to_string(painter->asked(MediaHandlerIdle.selector));
    return turns;
  };
  EXPECT_EQ(turnsAfter(0), "1011");
  EXPECT_EQ(turnsAfter(5), "2011");
  EXPECT_EQ(turnsAfter(5), "2021");
  // A limited call resumes after the movie served last and stops at the end of the list, so the
  // fourth alone gets a turn although 50 ms would do for all.
  EXPECT_EQ(turnsAfter(50), "2022");
  // The first turn uses 10 of the 15 ms, so another begins; then 20 ms are gone and the fourth
  // movie has to wait.
  EXPECT_EQ(turnsAfter(15), "3032");
  EXPECT_EQ(turnsAfter(0), "4043") << "all of them, wherever the last turn ended";
}

TEST_F(Playing, AMovieThatIsNewAtEachTurnTakesItFromNoOther) {
  const Painter& painter = painterOf(addTrack(movie));
  // 0 sets no limit and 50 does. The list grows after each call, and the first movie may neither
  // miss a turn nor get two.
  for (const std::uint32_t milliseconds : {0, 0, 50, 50}) {
    const auto before = painter.asked(MediaHandlerIdle.selector);
    TaskMovies(nullptr, milliseconds);
    EXPECT_EQ(painter.asked(MediaHandlerIdle.selector), before + 1) << milliseconds;
    addTrack(MovieNew(newMovieActive));
  }
}

TEST_F(Playing, ACallbackMayDisposeOfTheMovieWhoseTurnItIs) {
  addTrack(movie);
  const TimeCallback callback = TimeCallbackNew(MovieGetTimeBase(movie), callbackOnTimeJump);
  // A procedure without captures gets the movie through its reference word. With no thread bit in
  // its type it waits for ServiceMovie, which must not use the movie afterwards.
  TimeCallbackSchedule(
      callback, [](TimeCallback, Word gone) { MovieDispose(fromWord<Movie>(gone)); }, toWord(movie),
      0, 0, 0);
  MovieGoToEnd(movie);
  ServiceMovie(movie, 0, nullptr);
  EXPECT_EQ(MovieTableIndexOf(movie), 0u);
}

TEST_F(Playing, ASongOutlivesTheWindowThatWasCurrentWhenItWasOpened) {
  DrawingPort* window = nullptr;
  const Rectangle bounds{0, 0, 4, 4};
  NewOffscreenWorld(&window, 32, &bounds, nullptr, nullptr, 0);
  MovieSetPortAndDevice(movie, window, nullptr);
  const Track song = addTrack(movie);
  TaskMovies(movie, 0);
  // The movie's port is destroyed while the movie still plays to it, and the handler has to get
  // its turns nonetheless.
  DisposeOffscreenWorld(window);
  const auto turns = painterOf(song).asked(MediaHandlerIdle.selector);
  TaskMovies(movie, 0);
  EXPECT_GT(painterOf(song).asked(MediaHandlerIdle.selector), turns);
}

TEST_F(Playing, ThePreviewPlaysItsSpanAndTracksAndLeavesAPlayingMovieAsItWas) {
  const Track inMovie = addTrack(movie), inPreview = addTrack(movie);
  TrackSetUsage(inMovie, trackInMovie);
  painterOf(inPreview).idleMilliseconds = 50;
  // 60 units last 100 ms, hence two turns of 50 ms: the preview runs at normal speed although the
  // movie's own rate is one half.
  MovieSetPreviewTime(movie, 120, 60);
  MovieSetTimeValue(movie, 400);
  MovieSetRate(movie, fixedOne / 2);
  EXPECT_EQ(MoviePlayPreview(movie, nullptr, 0), noError);
  EXPECT_EQ(painterOf(inPreview).asked(MediaHandlerIdle.selector), 2);
  EXPECT_EQ(painterOf(inMovie).asked(MediaHandlerIdle.selector), 0);
  EXPECT_FALSE(MovieIsPreviewMode(movie));
  EXPECT_EQ(MovieGetTime(movie, nullptr), 400);
  EXPECT_EQ(MovieGetRate(movie), fixedOne / 2);
  MovieStop(movie);
  EXPECT_EQ(MoviePlayPreview(movie, nullptr, 0), noError);
  EXPECT_EQ(MovieGetTime(movie, nullptr), 180) << "a stopped one stays where the preview ended";
}

TEST_F(Playing, LoadingFollowsTheEditsInStepsAndAlwaysEnds) {
  const Track track = addTrack(movie, {}, {}, 2000, 100);
  auto& loads = painterOf(track).loads;
  using Loads = std::vector<std::array<std::int32_t, 3>>;
  // The track begins at 100, so the handler sees movie times less 100. The first step ends 1200
  // units after 50, at 1250 or 1150 in the media, and the second takes the remaining 850 of 2000.
  // INT32_MAX has to be cut to the end, since adding the start to it overflows 32 bits.
  EXPECT_EQ(MovieLoadRange(movie, 50, INT32_MAX, loadAndKeep), noError);
  EXPECT_EQ(std::exchange(loads, {}),
            (Loads{{0, 1150, loadAndKeep | loadRestartProgress}, {1150, 850, loadAndKeep}}));
  EXPECT_EQ(MovieLoadRange(movie, 300, 0, loadAroundStart), noError);
  EXPECT_EQ(std::exchange(loads, {}), (Loads{{200, 0, loadAroundStart | loadRestartProgress}}));
  EXPECT_EQ(TrackLoadIntoMemory(track, 600, INT32_MAX, 0), noError);
  EXPECT_EQ(loads, (Loads{{500, 1500, loadRestartProgress}}));
}

// ---- Alternates --------------------------------------------------------------------------------

struct Alternate {
  std::int16_t language, quality;
  FixedPoint margin = 0;
};

TEST_F(Playing, TheAlternateIsChosenByLanguageThenDepthThenSpeed) {
  constexpr std::int16_t best = 0xC0;
  // Language 2 wins at any depth. Then the screen's own depth wins, or else the deepest, as 16
  // does on 32 and on 1. At equal depth the bits of best win, unless the margins are below
  // fixedOne: there 1/2 beats 1/4 with best.
  const struct {
    int depth;
    std::vector<Alternate> tracks;
    std::size_t chosen;  // in language 2
  } cases[] = {
      {8, {{1, 8}, {2, 32}, {3, 8}}, 1},
      {8, {{2, 16}, {2, 8}, {2, 1}, {1, 8}}, 1},
      {32, {{2, 8}, {2, 16}, {2, 1}}, 1},
      {1, {{2, 8}, {2, 16}}, 1},
      {16, {{1, 8}, {1, 16}, {3, 16}}, 1},
      {8, {{2, 0, 9 * fixedOne}, {2, best, 2 * fixedOne}, {2, best, fixedOne}}, 1},
      {8, {{2, 8 | best, fixedOne / 4}, {2, 8, fixedOne / 2}, {2, 4, 9 * fixedOne}}, 1},
      {8, {{2, 0, 3 * fixedOne}, {2, 0, 2 * fixedOne}}, 0},
  };
  for (const auto& each : cases) {
    DrawingPort* world = nullptr;
    const Rectangle bounds{0, 0, 4, 4};
    NewOffscreenWorld(&world, each.depth, &bounds, nullptr, nullptr, 0);
    const Movie alternating = MovieNew(0);
    MovieSetPortAndDevice(alternating, world, nullptr);
    // Choosing is off while the group is built, so that no unfinished group is judged; turning it
    // on again makes the choice.
    MovieSetAutoAlternates(alternating, false);
    MovieSetLanguage(alternating, 2);
    std::vector<Track> tracks;
    for (const Alternate& alternate : each.tracks) {
      tracks.push_back(addTrack(alternating, bounds));
      MediaSetLanguage(TrackGetMedia(tracks.back()), alternate.language);
      MediaSetQuality(TrackGetMedia(tracks.back()), alternate.quality);
      painterOf(tracks.back()).margin = alternate.margin;
      TrackSetAlternate(tracks.back(), tracks.front());
    }
    MovieSetAutoAlternates(alternating, true);
    for (std::size_t i = 0; i < tracks.size(); ++i)
      EXPECT_EQ(TrackIsEnabled(tracks[i]), i == each.chosen) << &each - cases << " " << i;
    MovieDispose(alternating);
    DisposeOffscreenWorld(world);
  }
}

TEST_F(Playing, GroupsOfAlternatesMerge) {
  Track tracks[5];
  for (Track& track : tracks) track = addTrack(movie);
  // Tracks 0 and 3 form one group, 1 and 4 another, and 2 stays alone. Linking 1 with 0 merges all
  // four into a ring, which leads from the last track back to the first and from 1 to 3, past 2.
  TrackSetAlternate(tracks[0], tracks[3]);
  TrackSetAlternate(tracks[1], tracks[4]);
  EXPECT_EQ(MovieGetNextAlternateGroup(movie, 1, nullptr), 2);
  TrackSetAlternate(tracks[1], tracks[0]);
  Track first = nullptr;
  EXPECT_EQ(MovieGetAlternateGroupInfo(movie, 2, &first), 4);
  EXPECT_EQ(TrackGetNextAlternate(tracks[4]), first);
  EXPECT_EQ(TrackGetNextAlternate(tracks[1]), tracks[3]);
  EXPECT_EQ(TrackGetNextAlternate(tracks[2]), tracks[2]);
  // One track of the merged group and the lone track 2 are enabled.
  EXPECT_EQ(std::ranges::count_if(tracks, TrackIsEnabled), 2);
}

}  // namespace
}  // namespace lumenfold
