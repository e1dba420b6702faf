// When a movie's regions must be worked out again: after a change of its geometry, and when its
// time passes the next moment at which a track appears, disappears or changes its shape.

#include <lumenfold/movie_searches.h>
#include <lumenfold/movies.h>

#include "frame/math/rescaling.h"
#include "movie/core/record_operations.h"
#include "movie/core/telling_handlers.h"
#include "movie/display/composition.h"
#include "movie/display/display.h"

namespace lumenfold {
namespace {

constexpr TimeValue never = -1;

bool playsBackward(const MovieRecord& movie) { return movie.effectiveRate < 0; }

TimeValue sooner(const MovieRecord& movie, TimeValue a, TimeValue b) {
  if (a == never || b == never) return std::max(a, b);
  return playsBackward(movie) ? std::max(a, b) : std::min(a, b);
}

bool hasCome(const MovieRecord& movie, TimeValue change, TimeValue time) {
  return change != never && (playsBackward(movie) ? change > time : change <= time);
}

/// The neighbouring edits around a time that all show something, or all nothing. Before and behind
/// its edits a track is empty.
struct Stretch {
  TimeValue start = 0, end = never;
  bool empty = true;
};

Stretch stretchAround(const TrackRecord& track, TimeValue time) {
  Stretch stretch;
  TimeValue at = 0;
  for (const EditEntry& edit : track.edits) {
    const bool empty = isEmpty(edit);
    if (edit.duration > 0 && empty != stretch.empty) {
      if (at > time) return {stretch.start, at, stretch.empty};
      stretch = {at, never, empty};
    }
    at = std::min(endOfSpan(at, edit.duration), track.header.duration);
  }
  if (stretch.empty) return stretch;
  return time < at ? Stretch{stretch.start, at, false} : Stretch{at, never, true};
}

/// Finds out whether the track is opaque now, and until when it stays as it is.
void lookAhead(TrackRecord& track, TimeValue time) {
  const MovieRecord& movie = movieOf(track);
  TrackDisplay& display = track.display;
  const bool wasOpaque = std::exchange(display.opaque, true);
  display.nextChange = never;
  if (!track.hasSize() || !hasFlags(track, movie.usage | trackEnabled)) return;
  const Stretch stretch = stretchAround(track, time);
  display.nextChange = playsBackward(movie) ? stretch.start : stretch.end;
  if (movie.display.suppressMediaQueries) {
    display.opaque = wasOpaque || stretch.empty;  // its handler's last word holds
    return;
  }

  TimeValue ofMedia = never;
  tellHandler(track.handler(), MediaHandlerGetNextChange, &ofMedia);
  display.nextChange = sooner(movie, display.nextChange, ofMedia);
  if (stretch.empty) return;
  std::uint32_t flags = drawsOpaque;
  tellHandler(track.handler(), MediaHandlerGetDrawFlags, &flags);
  display.opaque = flags & drawsOpaque;
  display.seeThrough = flags & drawsSeeThrough;
}

/// An edit may have made the movie shorter than its play segment. Of one that begins behind the
/// movie nothing shows, so no picture can stay.
TimeValue endOfPlaying(const MovieRecord& movie) {
  const PlaySegment range = playRangeOf(movie);
  const TimeValue duration = movie.header.duration;
  return range.start < duration ? std::min(range.end, duration) : range.end;
}

/// The picture of the last moment stays when the movie has reached its end.
bool changeIsDue(const MovieRecord& movie, TimeValue time) {
  const TimeValue end = endOfPlaying(movie);
  return hasCome(movie, movie.display.nextChange, time) && (playsBackward(movie) || time < end);
}

/// At the end the last moment's picture stays.
TimeValue momentShown(MovieRecord& movie, TimeValue time) {
  if (time == currentMovieTime) time = MovieGetTime(movie.self, nullptr);
  return time == endOfPlaying(movie) && time > 0 ? time - 1 : time;
}

/// Changes are only known from the moment on for which the display was made.
bool wentBack(const MovieRecord& movie, TimeValue time) {
  return playsBackward(movie) ? time > movie.display.madeFor : time < movie.display.madeFor;
}

void settleComposition(MovieRecord& movie) {
  MovieComposition& composition = movie.composition;
  if (composition.inUse) {
    movie.display.recompute = true;  // the next turn comes here again
    return;
  }
  composition.bufferWanted = composition.region != nullptr;
  if (composition.bufferWanted && composition.clientWorld.port) {
    composition.needed = true;
  } else if (composition.bufferWanted) {
    if (movie.display.boxValid) updateCompositionBuffer(movie);  // else it would come here again
  } else if (std::exchange(composition.needed, false)) {
    releaseCompositionBuffer(movie, true);
  }
}

bool noteRateDirection(MovieRecord& movie, FixedPoint rate) {
  if ((rate < 0) != playsBackward(movie)) movie.display.recompute = true;
  return rate < 0;
}

// ---- The drawing list --------------------------------------------------------------------------

void setUsesOtherTracks(TrackRecord& track, std::uint32_t flag) {
  const bool uses = flag & 1;
  if (std::exchange(track.display.usesOtherTracks, uses) == uses) return;
  rebuildDrawingList(movieOf(track));
  markGeometryStale(track);
}

template <bool next>
Track getListedTrack(Movie movie, Track track) {
  if (!movie && track) movie = (*track)->movie;
  if (!movie || (track && (*track)->movie != movie)) {
    reportMovieError(movie ? trackNotInMovieError : invalidMovieError);
    return nullptr;
  }
  if (!track && (next || (*movie)->display.recompute)) recomputeDisplay(**movie);
  const auto after = [track](auto first, auto end) -> Track {
    if (track) first = std::find(first, end, track);
    if (track && first != end) ++first;
    return first == end ? nullptr : *first;
  };
  const std::vector<Track>& list = (*movie)->display.drawingList;
  return next ? after(list.begin(), list.end()) : after(list.rbegin(), list.rend());
}

constexpr Implementation operations[] = {
    answering<MovieRecomputeDisplay, recomputeDisplay>(),
    answering<MovieNoteRateDirection, noteRateDirection>(),
    answering<TrackMarkMovieGeometryDirty>(
        [](TrackRecord& track) { movieOf(track).display.recompute = true; }),
    answering<MovieRebuildTrackList, rebuildDrawingList>(),
    answering<TrackSetUsesOtherTracks, setUsesOtherTracks>(),
    implements<MovieGetNextListedTrack, getListedTrack<true>>(),
    implements<MovieGetPreviousListedTrack, getListedTrack<false>>(),
};
const OperationList recomputingOperations{operations};

}  // namespace

bool displayIsCurrent(MovieRecord& movie) {
  const TimeValue time = momentShown(movie, currentMovieTime);
  return !movie.display.recompute && !wentBack(movie, time) && !changeIsDue(movie, time);
}

void recomputeDisplay(MovieRecord& movie, TimeValue time) {
  MovieDisplay& display = movie.display;
  time = momentShown(movie, time);
  if (wentBack(movie, time)) display.recompute = true;
  if (movie.composition.bufferWanted && !movie.composition.buffer.port) display.recompute = true;
  if (!display.recompute && !changeIsDue(movie, time)) return;

  const bool all = display.recompute;
  display.madeFor = time;
  display.nextChange = never;
  forEachTrack(movie, [&](TrackRecord& track) {
    if (all || hasCome(movie, track.display.nextChange, time)) lookAhead(track, time);
    display.nextChange = sooner(movie, display.nextChange, track.display.nextChange);
  });
  MovieStoreDisplayRegions(movie.self, time);
  display.redraw = true;
  settleComposition(movie);
}

void changeUsage(MovieRecord& movie, std::uint16_t usage, TimeValue start, TimeValue duration) {
  movie.usage = usage;
  MovieSetPlaySegment(movie.self, start, duration);
  forEachTrack(movie, tellUsage);  // also when the segment is the same
  rebuildDrawingList(movie);
}

void rebuildDrawingList(MovieRecord& movie) {
  markShapeStale(movie);
  std::vector<Track>& list = movie.display.drawingList;
  list.clear();
  for (const Track track : movie.tracks)
    if ((*track)->enabled() && ((*track)->header.versionAndFlags & movie.usage) &&
        (*track)->handler())
      list.push_back(track);
  std::ranges::stable_sort(list, std::greater{}, [](Track track) {
    return std::pair{(*track)->display.usesOtherTracks, (*track)->header.layer};
  });
}

}  // namespace lumenfold
