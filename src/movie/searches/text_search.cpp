// Each text track's handler finds its own next match; the nearest of these is the movie's.
#include <lumenfold/media_handlers.h>
#include <lumenfold/movie_editing.h>
#include <lumenfold/movie_presentation.h>
#include <lumenfold/movie_searches.h>
#include <lumenfold/movies.h>
#include <lumenfold/tracks.h>

#include <optional>

#include "components/answers.h"
#include "movie/core/record_operations.h"

namespace lumenfold {
namespace {

using namespace findTextFlag;

// Keeps the movie's order, on which the wrap and the choice between equal matches in `findNearest`
// depend. A track without a handler counts as having no text.
std::vector<Track> textTracksOf(const MovieRecord& movie, bool onlyEnabled) {
  std::vector<Track> found;
  for (const Track track : movie.tracks) {
    std::uint8_t hasText = 0;
    if (const InstanceReference handler = (*track)->handler())
      MediaHandlerHasCharacteristic(handler, textCharacteristic, &hasText);
    if (hasText && (!onlyEnabled || TrackIsEnabled(track))) found.push_back(track);
  }
  return found;
}

struct Match {
  Track track;
  TimeValue time, duration;  // of its sample
  std::int32_t offset;

  // In 64 bits, because time and duration together may exceed a time value.
  std::int64_t end() const { return std::int64_t{time} + duration; }
};

// One request, unchanged while it is put to track after track. What differs between tracks is
// worked out in `findIn`.
struct TextSearch {
  const void* text;
  std::int32_t size;
  std::uint32_t flags;  // the client's, without the two that an offset sets
  TimeValue start, movieDuration;
  std::int32_t startOffset;  // negative: none

  bool goesBack() const { return flags & backwards; }

  std::optional<Match> ask(Track track, TimeValue from, std::uint32_t moreFlags) const {
    // Flags above the low 16 bits steer this search and are held back from the handler.
    constexpr std::uint32_t handlersFlags = 0xFFFF;
    // The offset goes both ways: the handler gets the place to start from and leaves that of the
    // match. Without a start offset it gets 0.
    Match match{track, -1, 0, std::max(startOffset, 0)};
    const auto error =
        errorOf(TextMediaFind((*track)->handler(), text, size, (flags | moreFlags) & handlersFlags,
                              from, &match.time, &match.duration, &match.offset));
    return error || match.time < 0 ? std::nullopt : std::optional(match);
  }

  /// The first track goes on at the offset. Those behind it have not been searched at this time
  /// yet, those before it have.
  enum class Place { first, behind, before };

  std::optional<Match> findIn(Track track, Place place) const {
    TimeValue from = start;
    bool withCurrent = startOffset >= 0 && place != Place::before;
    // Going back from a time without media, the search starts at the edit boundary before it, or
    // at the start itself if there is none. There is then no current sample to include.
    if (goesBack() && TrackMapToMediaTime(start, track) < 0) {
      TrackFindNextBoundary(track, boundaryOfEdit, start, -fixedOne, &from, nullptr);
      if (from < 0) from = start;
      withCurrent = false;
    }
    std::optional<Match> match =
        ask(track, from,
            (withCurrent ? includingCurrentSample : 0) |
                (startOffset >= 0 && place == Place::first ? fromOffset : 0));
    // With one track, even a match in the current sample stands, as a search that wraps round may
    // end there.
    if (flags & oneTrackOnly) return match;
    // A track behind the first may use its current sample only if that begins at the start time,
    // or ends there going back, give or take one unit. From 100, a sample that began at 90 doesn't
    // count, so the track is asked again without it.
    if (match && withCurrent && place != Place::first &&
        std::abs((goesBack() ? match->end() : match->time) - from) > 1) {
      withCurrent = false;
      match = ask(track, from, 0);
    }
    // A sample around the start that wasn't to be included comes up when the handler has gone all
    // the way round.
    const bool isCurrent = match && match->time <= start && start < match->end();
    return isCurrent && !withCurrent ? std::nullopt : match;
  }

  /// The lower, the sooner a search that wraps round gets there.
  std::int64_t rankOf(const Match& match) const {
    // From 100 in a movie of 1000, forward, 150 ranks 150 and 40 ranks 1040. Backward, a match
    // ending at 90 ranks -1090, ahead of one ending at 520 with -520.
    const std::int64_t lap = match.time < start ? movieDuration : 0;
    return goesBack() ? -(match.end() + lap) : match.time + lap;
  }

  std::optional<Match> findNearest(const std::vector<Track>& tracks, std::size_t first) const {
    if (flags & oneTrackOnly) return findIn(tracks[first], Place::first);
    std::vector<std::optional<Match>> matches(tracks.size());
    for (std::size_t step = 0; step < tracks.size(); ++step) {
      // With three tracks and `first` at 1, the order is 1, 2, 0, and track 0 counts as searched
      // before.
      const std::size_t at = (first + step) % tracks.size();
      matches[at] = findIn(tracks[at], at == first  ? Place::first
                                       : at > first ? Place::behind
                                                    : Place::before);
    }
    // Matches lie in track order and a later one must rank strictly lower, so of equals the
    // earlier track wins.
    std::optional<Match> best;
    for (const std::optional<Match>& each : matches)
      if (each && (!best || rankOf(*each) < rankOf(*best))) best = each;
    return best;
  }

  void show(const MovieRecord& movie, const Match& match) const {
    // Going back, the movie moves to the sample's last unit, since its end already belongs to what
    // follows.
    if (!(flags & withoutMoving))
      MovieSetTimeValue(movie.self,
                        goesBack() ? static_cast<TimeValue>(match.end() - 1) : match.time);
    if (!(flags & withoutHighlight)) {
      // Old highlights go from disabled text tracks too, before the new one is set.
      for (const Track each : textTracksOf(movie, false))
        TextMediaHighlight((*each)->handler(), -1, -1, -1, 0);
      TextMediaHighlight((*match.track)->handler(), match.time, match.offset, match.offset + size,
                         0);
    }
    TaskMovies(movie.self, 0);
  }
};

// `track`, `time` and `offset` are read as the place to start and then overwritten with the match.
// On an error they keep what the client put there.
ErrorCode findText(MovieRecord& movie, const void* text, std::int32_t size, std::uint32_t flags,
                   Track* track, TimeValue* time, std::int32_t* offset) {
  const std::vector<Track> tracks = textTracksOf(movie, flags & onlyEnabledTracks);
  if (tracks.empty()) return noTextTrackError;
  // No track, or one that isn't among those searched, starts the search at the first text track.
  const auto given = std::find(tracks.begin(), tracks.end(), track ? *track : nullptr);
  const TextSearch search{text,
                          size,
                          flags & ~(includingCurrentSample | fromOffset),
                          time && *time >= 0 ? *time : MovieGetTime(movie.self, nullptr),
                          movie.header.duration,
                          offset ? *offset : -1};
  const std::optional<Match> match = search.findNearest(
      tracks, given == tracks.end() ? 0 : static_cast<std::size_t>(given - tracks.begin()));
  if (!match) return textNotFoundError;
  search.show(movie, *match);
  giveOut(track, match->track);
  giveOut(time, match->time);
  giveOut(offset, match->offset);
  return noError;
}

constexpr Implementation operations[] = {reporting<MovieFindText, findText>()};
const OperationList textSearchOperations{operations};

}  // namespace
}  // namespace lumenfold
