// Boundaries with their durations, within the play segment: in a track, a movie, a media.

#include <lumenfold/tracks.h>

#include "components/answers.h"
#include "frame/math/rescaling.h"
#include "movie/core/error_reports.h"
#include "movie/core/record_operations.h"
#include "movie/editing/edit_lists.h"
#include "movie/searches/next_time.h"

namespace lumenfold {
namespace {

struct Boundary {
  TimeValue time = noBoundary, duration = 0;

  bool exists() const { return time != noBoundary; }
  // clipToSegment takes only the time from a span that lies beyond the segment, so its leftover
  // duration is told as 0 here.
  void tell(TimeValue* timeOut, TimeValue* durationOut) const {
    giveOut(timeOut, time);
    giveOut(durationOut, exists() ? duration : 0);
  }
};

struct Query {
  std::uint16_t flags;
  FixedPoint rate;

  // A rate of 0 searches forward.
  bool forward() const { return rate >= 0; }
  bool has(std::uint16_t some) const { return flags & some; }
  // boundaryMayBeHere lets the time at which a search starts be its result, too.
  Query including(bool here) const {
    return {
        static_cast<std::uint16_t>(here ? flags | boundaryMayBeHere : flags & ~boundaryMayBeHere),
        rate};
  }
  Query reversed() const { return {flags, forward() ? -fixedOne : fixedOne}; }
  TimeValue stepFrom(TimeValue time) const { return endOfSpan(time, forward() ? 1 : -1); }
  // Behind means farther along in the direction of the search: after the origin going forward,
  // before it going backward. The origin itself isn't.
  bool isBehind(TimeValue time, TimeValue origin) const {
    return forward() ? time > origin : time < origin;
  }
  /// From the end that it runs towards there is nothing more to find.
  bool isExhausted(TimeValue time, TimeValue duration) const {
    return time < 0 || time > duration ||
           (!has(boundaryMayBeHere) && time == (forward() ? duration : 0));
  }
};

/// False for a span of no use. One that lies beyond the segment loses its time.
bool clipToSegment(TrackRecord& track, const Query& query, Boundary& span) {
  const PlaySegment& segment = movieOf(track).segment;
  if (!span.exists() || query.has(boundaryIgnoringPlaySegment) || !segment.isSet()) return true;
  // Going backward, a span reaches from its time towards 0: time 50 with duration 20 covers 30 to
  // 50.
  const TimeValue start = query.forward() ? span.time : endOfSpan(span.time, -span.duration);
  const TimeValue end = query.forward() ? endOfSpan(span.time, span.duration) : span.time;
  if (query.forward() ? segment.end < start : segment.start > end) {
    span.time = noBoundary;
    return true;
  }
  // For edits and descriptions it is enough that the span overlaps the segment. For others, one
  // that sticks out is of use only going forward, and only when the same sample is found at the
  // segment's start as at the span's.
  if (start < segment.start || end > segment.end) {
    const bool overlaps = end > segment.start && start < segment.end;
    const bool usable =
        query.has(boundaryOfDescription | boundaryOfEdit)
            ? overlaps
            : overlaps && query.forward() &&
                  sampleNumberAt(track, segment.start) == sampleNumberAt(track, start);
    if (!usable) return false;
  }
  // What is left is the common part, with its time at the end where the search arrives first. For
  // an edit from 10 to 30 and a segment from 15 to 25, that is time 15 going forward and 25 going
  // backward, each with duration 10.
  const TimeValue first = std::max(start, segment.start), last = std::min(end, segment.end);
  span = {query.forward() ? first : last, last - first};
  return true;
}

// ---- In a track --------------------------------------------------------------------------------

TimeValue distanceToNext(TrackRecord& track, const Query& query, TimeValue time) {
  // The time itself must not count here, or the distance would be 0.
  TimeValue next = nextTime(track, query.including(false).flags, time, query.rate, time);
  if (next == noBoundary && time < track.header.duration && !track.edits.empty()) {
    const PlacedEdit edit = editAt(track, time);
    next = query.forward() ? edit.end() : edit.start;
  } else if (next == noBoundary) {
    next = query.forward() ? track.header.duration : TrackGetOffset(track.self);
  }
  return std::abs(time - next);
}

/// The next boundary, unless the way to it lies outside the segment.
TimeValue reachableTime(TrackRecord& track, const Query& query, TimeValue from, TimeValue origin) {
  if (query.isExhausted(from, track.header.duration)) return noBoundary;
  const TimeValue found = nextTime(track, query.flags, from, query.rate, origin);
  if (found == noBoundary) return noBoundary;
  // A way that clipToSegment refuses keeps its length, so `found` comes out unchanged. One that it
  // cuts ends at the edge of the segment: for edits, from 10 to a boundary at 40 in a segment from
  // 0 to 30 gives 30.
  Boundary way = {from, std::abs(found - from)};
  clipToSegment(track, query, way);
  if (!way.exists()) return noBoundary;
  return query.forward() ? way.time + way.duration : way.time - way.duration;
}

/// The first boundary whose span is of use. `beyond` tells of one behind the segment that ended the
/// search.
Boundary firstUsable(TrackRecord& track, Query query, TimeValue from, TimeValue origin,
                     TimeValue* beyond) {
  for (TimeValue time; (time = reachableTime(track, query, from, origin)) != noBoundary;) {
    Boundary found = {time, distanceToNext(track, query, time)};
    if (clipToSegment(track, query, found)) {
      if (!found.exists()) giveOut(beyond, time);
      return found;
    }
    if (query.isBehind(from, time)) break;
    // The search resumes one unit past the refused boundary, and with `including` so that a
    // boundary on that very unit isn't missed: after 20 going forward, 21 can be found.
    from = query.stepFrom(time);
    query = query.including(true);
  }
  return {};
}

Boundary searchTrack(TrackRecord& track, const Query& query, TimeValue time) {
  TimeValue beyond = noBoundary;
  const Boundary found = firstUsable(track, query, time, time, &beyond);
  if (beyond == noBoundary) return found;
  // The last one that the segment has, if the search hasn't passed it.
  const TimeValue last =
      firstUsable(track, query.reversed().including(true), beyond, time, nullptr).time;
  // The way back may have come to where the search began or past it; such a boundary counts only
  // if it is the starting time and that was allowed.
  const bool isNew = query.isBehind(last, time) || (last == time && query.has(boundaryMayBeHere));
  return {isNew ? last : noBoundary, 0};
}

ErrorCode findInTrack(Track handle, std::uint16_t flags, TimeValue time, FixedPoint rate,
                      TimeValue* timeOut, TimeValue* durationOut) {
  // Set first, so that each early return leaves the outputs saying that there is no boundary.
  Boundary().tell(timeOut, durationOut);
  if (!handle) return invalidTrackError;
  TrackRecord& track = **handle;
  if (time < 0 || time > track.header.duration) return invalidTimeError;
  if (!track.handler()) return invalidMediaError;
  const Query query = {flags, rate};
  // With a segment in force, whether a boundary is of use depends on the length of its span, so
  // the duration is worked out even if the caller doesn't want it.
  const bool needsDuration =
      durationOut || (movieOf(track).segment.isSet() && !query.has(boundaryIgnoringPlaySegment));
  const FreshErrorWord errors;
  const Boundary found = needsDuration ? searchTrack(track, query, time)
                                       : Boundary{reachableTime(track, query, time, time)};
  // The end of the track counts as a boundary only for edits; otherwise the outputs stay at none.
  if (found.time != track.header.duration || query.has(boundaryOfEdit))
    found.tell(timeOut, durationOut);
  return movieErrorWord();
}

// ---- In a movie --------------------------------------------------------------------------------

bool matchesTypes(const TrackRecord& track, std::int16_t count, const FourCharacterCode* types) {
  if (!track.enabled()) return false;
  if (count <= 0 || !types) return true;
  return track.media && std::any_of(types, types + count, [&](FourCharacterCode type) {
           // A type may be a media type or a characteristic; the handler is asked only when the
           // media type isn't equal.
           std::uint8_t has = type == mediaTypeOf(track);
           if (!has && track.handler()) MediaHandlerHasCharacteristic(track.handler(), type, &has);
           return has != 0;
         });
}

// Searches the matching tracks together; the nearest result among them is the movie's. It keeps
// the plain addresses of the track records, so it may live only as long as these stay where they
// are.
class MovieSearch {
 public:
  MovieSearch(const MovieRecord& movie, std::int16_t typeCount, const FourCharacterCode* types)
      : movie_(movie) {
    for (const Track track : movie.tracks)
      if (matchesTypes(**track, typeCount, types)) tracks_.push_back(*track);
  }

  bool hasTracks() const { return !tracks_.empty(); }

  TimeValue nearest(const Query& query, TimeValue time, TimeValue origin) const {
    TimeValue best = noBoundary;
    for (TrackRecord* track : tracks_) {
      const TimeValue found = inTrack(*track, query, time, origin);
      if (found != noBoundary && (best == noBoundary || query.isBehind(best, found))) best = found;
    }
    return best;
  }

  Boundary firstUsable(Query query, TimeValue from) const {
    for (const TimeValue origin = from; !query.isExhausted(from, movie_.header.duration);) {
      const TimeValue time = nextChange(query, from, origin);
      if (time == noBoundary || query.isBehind(from, time)) break;
      const Boundary whole = {time, distanceToNext(query, time)};
      // The tracks can differ only in the comparison of samples, so the first that accepts the
      // span decides. A span beyond the segment is accepted without a time, and that ends the
      // search with no boundary.
      for (TrackRecord* track : tracks_)
        if (Boundary found = whole; clipToSegment(*track, query, found)) return found;
      from = query.stepFrom(time);
      query = query.including(true);
    }
    return {};
  }

 private:
  /// The end of a shorter track is a boundary; going back from that end, its last sample is next.
  TimeValue inTrack(TrackRecord& track, const Query& query, TimeValue time,
                    TimeValue origin) const {
    const TimeValue end = track.header.duration;
    const bool leavesEnd = !query.forward() && time == end &&
                           (!query.has(boundaryMayBeHere) || time == movie_.header.duration);
    // Beyond its end a track offers the end of the movie going forward and its own end going
    // backward: with a track of 60 in a movie of 100, a search from 80 gets 100 or 60.
    if (time < end || leavesEnd) return nextTime(track, query.flags, time, query.rate, origin);
    return query.forward() ? movie_.header.duration : end;
  }

  static TimeValue syncTimeAt(TrackRecord& track, TimeValue time) {
    TimeValue sync = mediaTimeAt(track, time);
    if (sync >= 0) MediaHandlerGetSyncTime(track.handler(), sync, &sync);
    return sync;
  }

  bool showsChange(const Query& query, TimeValue a, TimeValue b) const {
    // For other kinds of boundaries a different time is change enough; for samples, some track has
    // to show another one.
    if (!query.has(boundariesOfSamples)) return a != b;
    const auto shown = query.has(boundaryOfSyncSample) ? syncTimeAt : sampleNumberAt;
    return std::ranges::any_of(
        tracks_, [&](TrackRecord* track) { return shown(*track, a) != shown(*track, b); });
  }

  TimeValue nextChange(const Query& query, TimeValue time, TimeValue origin) const {
    // The starting time is allowed at first, and a result that shows the same samples as `time` is
    // given up for one beyond it. Asked at 40, with a boundary at 40, the first search finds 40,
    // nothing changes, and the second leaves 40 out.
    const TimeValue found = nearest(query.including(true), time, origin);
    if (query.has(boundaryMayBeHere) || found == noBoundary) return found;
    return showsChange(query, found, time) ? found : nearest(query, time, origin);
  }

  TimeValue distanceToNext(const Query& query, TimeValue time) const {
    TimeValue next = nearest(query.including(false), time, time);
    if (next == noBoundary) {
      const PlaySegment all = playRangeOf(movie_);
      next = query.forward() ? all.end : std::max(all.start, 0);
    }
    return std::abs(endOfSpan(next, -time));
  }

  const MovieRecord& movie_;
  std::vector<TrackRecord*> tracks_;
};

ErrorCode findInMovie(Movie handle, std::uint16_t flags, std::int16_t typeCount,
                      const FourCharacterCode* types, TimeValue time, FixedPoint rate,
                      TimeValue* timeOut, TimeValue* durationOut) {
  Boundary().tell(timeOut, durationOut);
  if (!handle) return invalidMovieError;
  const TimeValue duration = (*handle)->header.duration;
  if (time < 0 || time > duration) return invalidTimeError;
  const MovieSearch search(**handle, typeCount, types);
  if (!search.hasTracks()) return trackNotInMovieError;
  const FreshErrorWord errors;
  const Boundary found = search.firstUsable({flags, rate}, time);
  if (found.time != duration || flags & boundaryOfEdit) found.tell(timeOut, durationOut);
  return movieErrorWord();
}

// ---- In a media --------------------------------------------------------------------------------

ErrorCode findInMedia(Media handle, std::uint16_t flags, TimeValue time, FixedPoint rate,
                      TimeValue* timeOut, TimeValue* durationOut) {
  Boundary().tell(timeOut, durationOut);
  // A media has no edits of its own; they belong to tracks.
  if (flags & boundaryOfEdit) return parameterError;
  if (!handle) return invalidMediaError;
  const MediaRecord& media = **handle;
  if (time < 0 || time > media.header.duration) return invalidTimeError;
  if (!media.handler) return invalidMediaError;
  const Query query = {flags, rate};
  if (query.isExhausted(time, media.header.duration)) return noError;

  const auto ask = [&](const Query& asked, TimeValue from, TimeValue* found) {
    return errorOf(
        MediaHandlerFindBoundary(media.handler, asked.flags, from, rate, found, 0, from));
  };
  Boundary found;
  if (const ErrorCode error = ask(query, time, &found.time)) return error;
  if (durationOut && found.exists()) {
    // The duration takes a second search, from the boundary found and without allowing it. If that
    // finds nothing, the media's end closes the span: a last boundary at 80 in a media of 100 has
    // duration 20.
    TimeValue next = noBoundary;
    if (const ErrorCode error = ask(query.including(false), found.time, &next)) return error;
    if (next == noBoundary) next = query.forward() ? media.header.duration : 0;
    found.duration = std::abs(next - found.time);
  }
  found.tell(timeOut, durationOut);
  return noError;
}

bool clipSpan(TrackRecord& track, std::uint16_t flags, TimeValue* time, TimeValue* duration,
              FixedPoint rate) {
  // A negative duration counts as 0. A span that loses its time keeps its duration, so callers
  // have to test the time first.
  Boundary span = {*time, std::max(*duration, 0)};
  const bool usable = clipToSegment(track, {flags, rate}, span);
  *time = span.time;
  *duration = span.duration;
  return usable;
}

TimeValue nextTimeInTracks(MovieRecord& movie, std::uint16_t flags, TimeValue time, FixedPoint rate,
                           TimeValue origin, std::int16_t typeCount,
                           const FourCharacterCode* types) {
  // The bare search: the play segment isn't looked at, and no duration is worked out.
  return MovieSearch(movie, typeCount, types).nearest({flags, rate}, time, origin);
}

constexpr Implementation operations[] = {
    reported<TrackFindNextBoundary, findInTrack>(),
    reported<MovieFindNextBoundary, findInMovie>(),
    reported<MediaFindNextBoundary, findInMedia>(),
    answering<TrackFindNextTime, nextTime>(),
    answering<MovieFindNextTimeInTracks, nextTimeInTracks>(),
    answering<TrackClipSpanToPlaySegment, clipSpan>(),
    answering<TrackMatchesMediaTypes, matchesTypes>(),
};
const OperationList boundaryOperations{operations};

}  // namespace
}  // namespace lumenfold
