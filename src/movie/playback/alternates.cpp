/*
 * Decides which track of an alternate group is enabled. chooseInGroup does the work, narrowing the
 * group by language, then by depth, then by speed; its callers settle which groups it visits and
 * how strictly the language counts. Group numbers lie in the track headers, with 0 for no group,
 * and alternateGroupCount is derived from them. That count limits chooseInAllGroups, so
 * countGroups must run after a group number changes and before the choosing.
 */
#include "movie/playback/alternates.h"

#include <lumenfold/movie_display.h>
#include <lumenfold/movies.h>
#include <lumenfold/tracks.h>

#include <bit>

#include "movie/core/record_operations.h"
#include "movie/core/telling_handlers.h"

namespace lumenfold {
namespace {

// ---- Groups ------------------------------------------------------------------------------------

std::int16_t& groupOf(Track track) { return (*track)->header.alternateGroup; }

Track nextAlternate(TrackRecord& track) {
  const std::vector<Track>& tracks = movieOf(track).tracks;
  // The index counts from 1, so in the vector it points at the track behind. For the second of
  // three tracks the search visits the third, the first, and last the track itself, which is the
  // answer when it has no alternate.
  const std::size_t behind = TrackIndexInMovie(track.self);
  for (std::size_t i = 0; groupOf(track.self) != 0 && i < tracks.size(); ++i) {
    const Track other = tracks[(behind + i) % tracks.size()];
    if (groupOf(other) == groupOf(track.self)) return other;
  }
  return track.self;
}

// Finds the smallest group number above `after`, or 0 when there is none, so a walk starts with 0
// and ends at 0. Groups 3, 1, 3 come as 1, 3, 0. Tracks with enableRefused don't count, and a
// group that has no others is passed over.
std::int16_t nextGroup(MovieRecord& movie, std::int16_t after, Track* first) {
  Track found = nullptr;
  for (const Track track : movie.tracks)
    if (!(*track)->enableRefused && groupOf(track) > after &&
        (!found || groupOf(track) < groupOf(found)))
      found = track;
  giveOut(first, found);
  return found ? groupOf(found) : std::int16_t{0};
}

// Unlike nextGroup this counts tracks with enableRefused too.
std::int32_t groupInfo(MovieRecord& movie, std::int16_t group, Track* first) {
  const auto found = std::ranges::find(movie.tracks, group, groupOf);
  giveOut(first, found == movie.tracks.end() ? nullptr : *found);
  return static_cast<std::int32_t>(std::ranges::count(movie.tracks, group, groupOf));
}

void countGroups(MovieRecord& movie) {
  movie.alternateGroupCount = 0;
  for (std::int16_t group = 0; (group = nextGroup(movie, group, nullptr));)
    ++movie.alternateGroupCount;
}

std::int16_t freeGroup(MovieRecord& movie) {
  // Starting from 0 makes the first group of a movie 1, as 0 means none.
  std::int16_t largest = 0;
  for (const Track track : movie.tracks) largest = std::max(largest, groupOf(track));
  return static_cast<std::int16_t>(largest + 1);
}

// ---- Choosing ----------------------------------------------------------------------------------

using Tracks = std::vector<TrackRecord*>;

// A track without media gets a default header, so the functions below need no test for it.
MediaHeader mediaHeaderOf(const TrackRecord* track) {
  return track->media ? (*track->media)->header : MediaHeader{};
}

/// Each bit has the value of a depth that the track suits.
unsigned depthsOf(const TrackRecord* track) { return mediaHeaderOf(track).quality & 0x3F; }
// The level lies in the two bits above the depths: quality 0x98 means depths 8 and 16 with level
// 2.
int qualityLevelOf(const TrackRecord* track) { return mediaHeaderOf(track).quality >> 6 & 3; }

Tracks inLanguage(Tracks tracks, std::int16_t language) {
  std::erase_if(
      tracks, [=](const TrackRecord* track) { return mediaHeaderOf(track).language != language; });
  return tracks;
}

/// The best of those that the machine is fast enough for, else the one that comes nearest.
TrackRecord* chooseBySpeed(const Tracks& tracks, TrackRecord* choice) {
  // Pairs compare by level first, then by margin. Any track with a margin above one beats those
  // without, which all have level -1 and compete by margin alone. A margin of 0 or less at that
  // level doesn't displace the choice passed in.
  std::pair<int, FixedPoint> best{-1, 0};  // the level counts only when it is fast enough
  for (TrackRecord* track : tracks) {
    FixedPoint margin = 0;
    tellHandler(track->handler(), MediaHandlerGetPlaybackMargin, &margin);
    const std::pair merit{margin > fixedOne ? qualityLevelOf(track) : -1, margin};
    if (merit <= best) continue;
    best = merit;
    choice = track;
  }
  return choice;
}

TrackRecord* chooseByDepth(MovieRecord& movie, Tracks tracks, TrackRecord* choice) {
  constexpr unsigned anyDepth = 32;  // the deepest there is
  const auto target =
      static_cast<unsigned>(MovieGetTargetDepthAndDevice(movie.self, nullptr, nullptr));
  // A mask of all depths up to the target's: 24 is rounded down to 16 and gives 31, which admits
  // 1, 2, 4, 8 and 16. A target of 0 gives 63, so all six depths.
  const unsigned fitting = std::bit_floor(target ? target : anyDepth) * 2 - 1;
  unsigned best = 0;
  for (TrackRecord* track : tracks) {
    const unsigned deepest = std::bit_floor(depthsOf(track) & fitting);
    // While nothing fits, a track that names only deeper depths is taken for want of a better one.
    // For a target of 8, a track with 16 and 32 is chosen until one with 8 comes along.
    if (deepest > best || (best == 0 && depthsOf(track) != 0)) choice = track;
    best = std::max(best, deepest);
  }
  // Tracks that name no depth stay in, next to those that have the best one. If best is still 0,
  // all that name a depth drop out, and the choice made above stands unless several without a
  // depth are left.
  std::erase_if(tracks, [=](const TrackRecord* track) {
    return depthsOf(track) != 0 && !(depthsOf(track) & best);
  });
  return tracks.size() > 1 ? chooseBySpeed(tracks, choice) : choice;
}

// Enables one track of the group and disables its other members, or leaves the group as it is.
// Tracks with enableRefused are neither chosen nor touched.
void chooseInGroup(MovieRecord& movie, std::int16_t group, bool languageRequired,
                   bool mayBeEmpty = true) {
  Tracks members;
  for (const Track track : movie.tracks)
    if (groupOf(track) == group && !(*track)->enableRefused) members.push_back(*track);
  const auto enabled = std::ranges::find_if(members, &TrackRecord::enabled);
  Tracks suitable = members;
  if (!mayBeEmpty) std::erase_if(suitable, [](auto* track) { return track->edits.empty(); });
  const Tracks matches = inLanguage(suitable, movie.language);
  // A group in which nothing is enabled stays off: choosing replaces an enabled track, but doesn't
  // switch a group on.
  if (enabled == members.end() || (languageRequired && matches.empty())) return;

  // Without a match, the enabled track's language takes the place of the movie's, so depth and
  // speed still decide among its versions. A single match needs no further comparison.
  TrackRecord* choice = matches.empty() ? *enabled : matches.back();
  if (matches.size() != 1)
    choice = chooseByDepth(movie, inLanguage(suitable, mediaHeaderOf(choice).language), choice);
  for (const TrackRecord* track : members)
    TrackSetFlags(track->self, withoutCountingChange | (track == choice ? trackEnabled : 0),
                  trackEnabled);
}

void chooseInAllGroups(MovieRecord& movie, bool languageRequired) {
  std::int16_t group = 0;
  // The count is read once, at the start. If it is out of date and too low, the groups with the
  // highest numbers are left out.
  for (int left = movie.alternateGroupCount; left > 0 && (group = nextGroup(movie, group, nullptr));
       --left)
    chooseInGroup(movie, group, languageRequired);
}

void selectAlternates(MovieRecord& movie) { chooseInAllGroups(movie, false); }

// The language is kept even if no track has it; groups without a match don't change.
void setLanguage(MovieRecord& movie, std::int16_t language) {
  movie.language = language;
  movie.languageIsSet = true;
  chooseInAllGroups(movie, true);
}

// Switching it off leaves the enabled tracks as they are.
void setAutoAlternates(MovieRecord& movie, bool on) {
  movie.choosesAlternates = on;
  if (on) selectAlternates(movie);
}

// Brings two whole groups together under the number of `track`: if it is in 2 and the other in 5,
// all of 5 become 2. A track without a group takes the other's number, or a new one if neither has
// any. When the other has none, it moves alone; otherwise every track with 0 would come along.
void joinGroups(MovieRecord& movie, Track track, Track other) {
  const std::int16_t theirs = groupOf(other);
  if (groupOf(track) == 0) groupOf(track) = theirs ? theirs : freeGroup(movie);
  const std::int16_t joined = groupOf(track);
  for (const Track each : movie.tracks)
    if (each == other || (theirs && groupOf(each) == theirs)) groupOf(each) = joined;
}

// A null `other` takes the track out of its group.
ErrorCode setAlternate(TrackRecord& track, Track other) {
  if (other && (*other)->movie != track.movie) return invalidMovieError;
  MovieRecord& movie = movieOf(track);
  if (other)
    joinGroups(movie, track.self, other);
  else
    groupOf(track.self) = 0;
  countGroups(movie);
  markChanged(track);
  if (movie.choosesAlternates) selectAlternates(movie);
  return noError;
}

constexpr Implementation operations[] = {
    answering<TrackGetNextAlternate, nextAlternate>(),
    reporting<TrackSetAlternate, setAlternate>(),
    answering<MovieCountAlternateGroups, countGroups>(),
    answering<MovieGetNextAlternateGroup, nextGroup>(),
    answering<MovieGetAlternateGroupInfo, groupInfo>(),
    answering<MovieGetFreeAlternateGroup, freeGroup>(),
    answering<MovieSetAutoAlternates, setAutoAlternates>(),
    answering<MovieSelectAlternates, selectAlternates>(),
    answering<MovieSetLanguage, setLanguage>(),
};
const OperationList alternateOperations{operations};

}  // namespace

// Here the language is a condition and tracks without edits can't be chosen, so the group may stay
// as it is.
void selectAlternateIn(MovieRecord& movie, std::int16_t group) {
  constexpr bool languageRequired = true, mayBeEmpty = false;
  chooseInGroup(movie, group, languageRequired, mayBeEmpty);
}

void enableAsOpened(TrackRecord& track) {
  if (track.storedEnabled)
    TrackSetFlags(track.self, withoutCountingChange | trackEnabled, trackEnabled);
  const std::int16_t group = track.header.alternateGroup;
  if (group <= 0) return;
  MovieRecord& movie = movieOf(track);
  // Counted anew because nextGroup skips tracks with enableRefused, and this group may have had no
  // others.
  countGroups(movie);
  if (movie.choosesAlternates) chooseInGroup(movie, group, false);
}

}  // namespace lumenfold
