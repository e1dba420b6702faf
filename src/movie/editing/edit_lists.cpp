/*
 * Keeps the edit list of a track, which says what media, or nothing, is shown at each time of the
 * track. Lookups go through editAt, which walks on from the edit found last, and mediaTimeAfter
 * turns an offset in an edit into a media time. Insertions first fit the list to the track's
 * duration, then cut it so that an edit begins at the wanted time. Code that alters the list
 * clears cachedEdit, whose index and start would no longer match. Finally editsChanged marks the
 * display stale, updates the movie's duration and tells the media handler, unless an EditBatch
 * holds that back until it ends.
 */
#include "movie/editing/edit_lists.h"

#include <lumenfold/media_handlers.h>
#include <lumenfold/movie_searches.h>
#include <lumenfold/movies.h>
#include <lumenfold/tracks.h>

#include <numeric>

#include "components/answers.h"
#include "frame/math/rescaling.h"
#include "movie/core/record_operations.h"

namespace lumenfold {
namespace {

constexpr std::size_t spareEdits = 10;

// Summed in 64 bits, since the durations together may exceed a TimeValue.
std::int64_t totalOf(const std::vector<EditEntry>& edits) {
  return std::accumulate(
      edits.begin(), edits.end(), std::int64_t{0},
      [](std::int64_t sum, const EditEntry& edit) { return sum + edit.duration; });
}

TimeValue mediaDurationOf(const TrackRecord& track) {
  return track.media ? (*track.media)->header.duration : 0;
}

/// What is left of an edit behind so much of it.
EditEntry restOf(const TrackRecord& track, const EditEntry& edit, TimeValue offset) {
  // Behind 40 of an edit of 100 there are 60 left, and the media time moves on by what 40 amounts
  // to at the edit's rate.
  EditEntry rest = {edit.duration - offset, edit.mediaTime, edit.rate};
  if (isEmpty(edit) || offset == 0) return rest;
  rest.mediaTime = mediaTimeAfter(track, edit, offset);
  const TimeValue mediaEnd = mediaDurationOf(track);
  // The rest may begin behind the media. With media of 1000 units, a rest at 1005 shows unit 999
  // if the track is not heard; a track that is heard, or has no media, gets an empty edit.
  if (rest.mediaTime >= mediaEnd && rest.duration > 0)
    rest.mediaTime = mediaEnd > 0 && !isHeard(track) ? mediaEnd - 1 : emptyEditTime;
  return rest;
}

// The rest must be computed before the edit is shortened, as it is derived from the full duration.
void split(TrackRecord& track, std::size_t index, TimeValue offset) {
  const EditEntry rest = restOf(track, track.edits[index], offset);
  track.edits[index].duration = offset;
  track.edits.insert(track.edits.begin() + index + 1, rest);
  track.cachedEdit = {};
}

/// Makes an edit begin at a time within a list that fits, and answers its index from 0; at the end,
/// the number of edits.
std::size_t cutAt(TrackRecord& track, TimeValue time) {
  // With edits of 100 and 100, time 150 lies 50 into the edit at index 1. That one is split, and
  // the answer is 2, the index of the new rest. Time 100 needs no cut and answers 1.
  if (time >= track.header.duration) return track.edits.size();
  const PlacedEdit edit = editAt(track, time);
  if (edit.start == time) return edit.index;
  split(track, edit.index, time - edit.start);
  return edit.index + 1;
}

/// An estimate, as most neighbours are far apart and a list may have many.
bool mayContinue(const TrackRecord& track, const EditEntry& edit, const EditEntry& next) {
  if (!track.media) return true;
  const double pace = edit.rate == 0 ? 1 : static_cast<double>(edit.rate) / fixedOne;
  const double length =
      pace * edit.duration * (*track.media)->header.timeScale / movieOf(track).header.timeScale;
  // Converted times are rounded, and the leeway grows with the pace. At pace 1 it is 4, so a next
  // edit 3 units off goes on to the exact comparison and one 10 units off is rejected.
  const double roundings = 2 + 2 * std::abs(pace);
  return std::abs(static_cast<double>(next.mediaTime) - edit.mediaTime - length) < roundings;
}

// Two empty edits continue each other; an empty one and one with media do not. The estimate comes
// before the exact conversion, which has the last word.
bool continues(const TrackRecord& track, const EditEntry& edit, const EditEntry& next) {
  if (isEmpty(edit) || isEmpty(next)) return isEmpty(edit) && isEmpty(next);
  return edit.rate == next.rate && mayContinue(track, edit, next) &&
         mediaTimeAfter(track, edit, edit.duration) == next.mediaTime;
}

// ---- Operations --------------------------------------------------------------------------------

TimeValue mapAnywhere(TimeValue time, Track track) {
  if (track) return mediaTimeAt(**track, time);
  reportNull(track);
  return -1;
}

// The segment's end is outside it: for 100 to 200, time 199 is mapped and 200 answers -1. A null
// track passes through to mapAnywhere, which reports it.
TimeValue mapInSegment(TimeValue time, Track track) {
  if (track) {
    const PlaySegment& segment = movieOf(**track).segment;
    if (segment.isSet() && (time < segment.start || time >= segment.end)) return -1;
  }
  return mapAnywhere(time, track);
}

ErrorCode insertOne(TrackRecord& track, TimeValue time, TimeValue duration, TimeValue mediaTime,
                    FixedPoint rate) {
  return insertEdit(track, time, {duration, mediaTime, rate});
}

/// Unlike cutAt, this one always leaves an edit that begins at the time, and leaves the track's
/// duration alone.
ErrorCode splitAt(TrackRecord& track, TimeValue time, std::int32_t* index, SplitMarker* marker) {
  // Set first, so that after an error the marker is 0, with which unsplit does nothing.
  giveOut(marker, 0);
  if (time < 0) return invalidTimeError;
  std::vector<EditEntry>& edits = track.edits;
  const std::size_t count = edits.size();
  if (totalOf(edits) < track.header.duration) fitEditsToTrack(track);
  const std::int64_t total = totalOf(edits);
  // A time behind the list is reached by an empty edit that fills the gap.
  if (total < time) edits.push_back(emptyEdit(static_cast<TimeValue>(time - total)));

  std::size_t at = 0;
  std::int64_t start = 0;
  // Afterwards start is the end of the last edit passed. With edits of 100 and 100 and time 150,
  // at is 2 and start 200, so the edit at index 1 is split at 150 - 200 + 100 = 50. A time at the
  // very end splits off a rest of duration 0.
  for (; at < edits.size() && start < time; ++at) start += edits[at].duration;
  if (edits.empty()) {
    edits.push_back(emptyEdit(0));
  } else if (start > time || at == edits.size()) {
    split(track, at - 1, static_cast<TimeValue>(time - start + edits[at - 1].duration));
  }
  // The index given out counts from 1.
  giveOut(index, static_cast<std::int32_t>(at + 1));
  // The marker is the number of edits added, from which unsplit tells a plain cut from one that
  // also padded the list.
  giveOut(marker, static_cast<SplitMarker>(edits.size() - count));
  return noError;
}

void unsplit(TrackRecord& track, std::int32_t index, SplitMarker marker) {
  std::vector<EditEntry>& edits = track.edits;
  if (marker == 0 || index < 2 || index > std::ssize(edits)) return;
  // Here padding and a rest were appended, so the last two edits go. The list must not have grown
  // in between.
  if (marker == 2) {
    edits.resize(edits.size() - 2);
  } else {
    // The earlier half takes the duration of the later one back and keeps its own media time: 100,
    // 50, 50 with index 3 becomes 100, 100.
    edits[index - 2].duration = endOfSpan(edits[index - 2].duration, edits[index - 1].duration);
    edits.erase(edits.begin() + index - 1);
  }
  track.cachedEdit = {};
}

ErrorCode reserve(TrackRecord& track, std::int32_t more) {
  const std::size_t wanted = track.edits.size() + std::max(more, 0);
  // The whole list is compared, not just the growth, since a growing vector holds its old and its
  // new block at once.
  if (wanted * sizeof(EditEntry) > static_cast<std::size_t>(GetFreeMemoryBytes()))
    return memoryFullError;
  if (wanted > track.edits.capacity()) track.edits.reserve(wanted + spareEdits);
  return noError;
}

void trim(TrackRecord& track) {
  // The slack keeps trim from undoing what reserve has just set aside: 20 edits may keep room for
  // 50.
  if (track.edits.capacity() > 2 * track.edits.size() + spareEdits) track.edits.shrink_to_fit();
}

constexpr Implementation operations[] = {
    implements<TrackMapToMediaTime, mapInSegment>(),
    implements<TrackMapToMediaTimeAnywhere, mapAnywhere>(),
    reporting<TrackInsertEdit, insertOne>(),
    reporting<TrackSplitEditAt, splitAt>(),
    answering<TrackUnsplitEdit, unsplit>(),
    answering<TrackNormalizeEdits, normalizeEdits>(),
    reporting<TrackReserveEdits, reserve>(),
    answering<TrackTrimEditStorage, trim>(),
    answering<TrackEditsChanged, editsChanged>(),
};
const OperationList editListOperations{operations};

}  // namespace

// ---- Looking up --------------------------------------------------------------------------------

PlacedEdit editAt(TrackRecord& track, TimeValue time) {
  // The list must not be empty. A list that fits a track of some length has an edit, and the other
  // callers test for it.
  const std::vector<EditEntry>& edits = track.edits;
  CachedEdit& cached = track.cachedEdit;
  // The cached index counts from 1, and 0 means nothing is cached. An index beyond the list starts
  // over at the first edit.
  if (cached.index == 0 || cached.index > std::ssize(edits)) cached = {1, 0, 0};
  std::size_t index = cached.index - 1;
  TimeValue start = cached.start;
  while (start > time && index > 0) start -= edits[--index].duration;
  // Edits without duration are passed over, except for the last one, where the walk ends.
  while (index + 1 < edits.size() && time - start >= edits[index].duration)
    start += edits[index++].duration;

  const TimeValue toEnd = track.header.duration - start;
  PlacedEdit found = {edits[index], index, start};
  // The last edit reaches to the track's end whatever its stored duration: in a track of 500, one
  // from 400 with duration 50 is answered with 100. An edit running past the end is cut. This
  // changes the answer and not the list.
  if (index + 1 == edits.size() || found.duration > toEnd) found.duration = toEnd;
  cached = {static_cast<std::int32_t>(index + 1), start, found.end()};
  return found;
}

bool isHeard(const TrackRecord& track) {
  std::uint8_t answer = 0;
  if (track.handler())
    MediaHandlerHasCharacteristic(track.handler(), audibleCharacteristic, &answer);
  return answer;
}

// The offset is in the movie's time scale and the answer in that of the media. Callers here test
// for an empty edit first, as its media time is a mark and not a time.
TimeValue mediaTimeAfter(const TrackRecord& track, const EditEntry& edit, TimeValue offset) {
  if (!track.media) return edit.mediaTime;
  return endOfSpan(edit.mediaTime, TrackMovieToMediaDuration(track.self, offset, edit.rate));
}

// Searches for the smallest offset that reaches the media time, so the result agrees with the
// rounding of mediaTimeAfter. If one movie unit is 50 media units, a time 120 into the edit gives
// 3, because 2 reaches just 100. One that is not reached gives the edit's duration.
TimeValue offsetOfMedia(const TrackRecord& track, const EditEntry& edit, TimeValue mediaTime) {
  TimeValue first = 0, last = edit.duration;
  while (first < last) {
    const TimeValue middle = std::midpoint(first, last);
    if (mediaTimeAfter(track, edit, middle) < mediaTime) {
      first = middle + 1;
    } else {
      last = middle;
    }
  }
  return first;
}

TimeValue mediaTimeAt(TrackRecord& track, TimeValue time) {
  if (time < 0 || time >= track.header.duration || track.edits.empty() || !track.media) return -1;
  const PlacedEdit edit = editAt(track, time);
  if (isEmpty(edit)) return -1;
  // A time behind the media gives its last unit, and media without duration gives -1.
  return std::max(
      -1, std::min(mediaTimeAfter(track, edit, time - edit.start), mediaDurationOf(track) - 1));
}

std::vector<EditPiece> piecesOf(TrackRecord& track, TimeValue start, TimeValue end) {
  std::vector<EditPiece> pieces;
  // An empty list ends the loop before it starts, as editAt needs an edit.
  end = track.edits.empty() ? 0 : std::min(end, track.header.duration);
  for (TimeValue time = std::max(start, 0); time < end; time += pieces.back().duration) {
    const PlacedEdit edit = editAt(track, time);
    EditPiece piece = {restOf(track, edit, time - edit.start), emptyEditTime};
    // Measured from the edit's start, so that the media's end is rounded as it is for the whole
    // edit. For an edit from 100 to 200 asked about from 150 to 180, the length is 80 and the
    // piece lasts 100 + 80 - 150 = 30.
    const TimeValue length = std::min(edit.end(), end) - edit.start;
    piece.duration = edit.start + length - time;
    // In a coarse time scale the last unit may show a media unit that has only begun.
    if (!isEmpty(piece))
      piece.mediaEnd = std::max({mediaTimeAfter(track, edit, length),
                                 endOfSpan(mediaTimeAfter(track, edit, length - 1), 1),
                                 endOfSpan(piece.mediaTime, 1)});
    pieces.push_back(piece);
  }
  return pieces;
}

// Answers the span from the first to the last thing shown, with empty stretches between them
// included. With edits of 100 that are empty, shown, empty and shown, 0 to 400 gives 100 to 400.
PlaySegment shownBetween(const TrackRecord& track, TimeValue start, TimeValue end) {
  PlaySegment shown;
  end = std::min(end, track.header.duration);
  std::int64_t editStart = 0;
  for (const EditEntry& edit : track.edits) {
    if (editStart >= end) break;
    const bool isLast = &edit == &track.edits.back();
    const std::int64_t editEnd = isLast ? end : editStart + edit.duration;
    const std::int64_t before = std::max<std::int64_t>(start - editStart, 0);
    // The rest is tested and not the edit, since the part from the start time on may lie behind
    // the media and so show nothing.
    if (editStart + before < editEnd &&
        !isEmpty(restOf(track, edit, static_cast<TimeValue>(before))))
      shown = {shown.isSet() ? shown.start : static_cast<TimeValue>(editStart + before),
               static_cast<TimeValue>(std::min<std::int64_t>(editEnd, end))};
    editStart = editEnd;
  }
  return shown;
}

/// The piece up to a time of its media, and the rest of it as another edit.
static std::vector<EditPiece> splitAt(const TrackRecord& track, const EditPiece& piece,
                                      TimeValue mediaTime, EditPiece rest) {
  EditPiece first = piece;
  first.mediaEnd = mediaTime;
  // The two durations add up to that of the piece, so later edits do not move. A first part
  // without duration is left out.
  first.duration = offsetOfMedia(track, piece, mediaTime);
  rest.duration = piece.duration - first.duration;
  return first.duration > 0 ? std::vector{first, rest} : std::vector{rest};
}

std::vector<EditPiece> endingWith(const TrackRecord& track, const EditPiece& piece,
                                  TimeValue mediaTime) {
  std::int32_t sample = 0;
  TimeValue start = 0, duration = 0;
  // If the sample cannot be found, or the piece ends before that sample does, the piece stays
  // whole.
  if (MediaHandlerTimeToSample(track.handler(), mediaTime, &sample, &start, &duration) ||
      mediaTimeAfter(track, piece, piece.duration - 1) < endOfSpan(start, duration))
    return {piece};
  // The piece is cut where the sample begins, and an edit at the holding rate shows it for the
  // remaining time. Its duration of 0 is filled in by splitAt.
  return splitAt(track, piece, start, {{0, start, holdingRate}, endOfSpan(start, duration)});
}

std::vector<EditPiece> settled(const TrackRecord& track, const EditPiece& piece) {
  const TimeValue mediaEnd = mediaDurationOf(track);
  // The last unit decides: a piece whose last unit still falls within the media needs no change.
  if (isEmpty(piece) || mediaEnd == 0 || !track.handler() ||
      mediaTimeAfter(track, piece, piece.duration - 1) < mediaEnd)
    return {piece};
  if (!isHeard(track)) return endingWith(track, piece, mediaEnd - 1);
  // Sound cannot be held, so what lies behind the media becomes empty. With 50 media units to a
  // movie unit and media of 30000, an edit of 700 from 0 becomes 600 with sound and 100 empty.
  return splitAt(track, piece, mediaEnd, {emptyEdit(0), emptyEditTime});
}

// ---- Changing ----------------------------------------------------------------------------------

void settleEdits(TrackRecord& track) {
  std::vector<EditEntry> edits;
  for (const EditEntry& edit : track.edits)
    for (const EditPiece& part : settled(track, {edit, 0})) edits.push_back(part);
  track.edits = std::move(edits);
  track.cachedEdit = {};
}

// The ends are converted and not the durations, so roundings do not add up. Three edits of 1 taken
// from scale 3 to 10 last 10 together, where rounding each to 3 would give 9. Edits beyond the
// longest track shrink to 0.
TimeValue rescaleEdits(std::vector<EditEntry>& edits, TimeScale from, TimeScale to) {
  std::int64_t oldEnd = 0, newEnd = 0;
  for (EditEntry& edit : edits) {
    oldEnd += edit.duration;
    const std::int64_t start =
        std::exchange(newEnd, std::min(rescale(oldEnd, from, to), longestTrack));
    edit.duration = static_cast<TimeValue>(newEnd - start);
  }
  return static_cast<TimeValue>(newEnd);
}

void fitEditsToTrack(TrackRecord& track) {
  std::vector<EditEntry>& edits = track.edits;
  std::int64_t excess = totalOf(edits) - track.header.duration;
  if (excess == 0) return;
  // For edits of 100, 100 and 100 in a track of 150 the excess is 150: the last edit goes, and the
  // one before it is shortened to 50. In a track of 350 the excess is -50, so nothing goes and the
  // last edit grows to 150.
  while (!edits.empty() && excess >= edits.back().duration && excess > 0) {
    excess -= edits.back().duration;
    edits.pop_back();
  }
  if (edits.empty() && excess < 0) edits.push_back(emptyEdit(0));
  if (!edits.empty())
    edits.back().duration = static_cast<TimeValue>(edits.back().duration - excess);
  track.cachedEdit = {};
}

std::pair<std::size_t, std::size_t> cutOut(TrackRecord& track, TimeValue start, TimeValue end) {
  const std::size_t last = cutAt(track, end), count = track.edits.size();
  const std::size_t first = cutAt(track, start);
  // Cutting at the start may insert an edit before the other index, which then moves by one.
  // Cutting 20 to 60 out of one edit of 100 leaves 20, 40, 40 and answers 1 and 2; the second
  // index is exclusive.
  return {first, last + track.edits.size() - count};
}

// The checks come before the first change, so an error leaves the track as it was. The handler is
// not told here; the caller must follow with editsChanged.
ErrorCode insertEdits(TrackRecord& track, TimeValue time, const std::vector<EditEntry>& edits) {
  if (time < 0) return invalidTimeError;
  TimeValue& duration = track.header.duration;
  const std::int64_t added = totalOf(edits);
  if (std::max(duration, time) + added > longestTrack) return invalidDurationError;
  // cutAt relies on a list that fits the track.
  fitEditsToTrack(track);
  if (time > duration) {
    track.edits.push_back(emptyEdit(time - duration));
    duration = time;
  }
  const std::size_t index = cutAt(track, time);
  track.edits.insert(track.edits.begin() + index, edits.begin(), edits.end());
  duration += static_cast<TimeValue>(added);
  track.cachedEdit = {};
  return noError;
}

ErrorCode insertEdit(TrackRecord& track, TimeValue time, const EditEntry& edit) {
  if (edit.duration <= 0) return invalidDurationError;
  if (const ErrorCode error = insertEdits(track, time, {edit})) return error;
  editsChanged(track, time, edit.duration);
  return noError;
}

void normalizeEdits(TrackRecord& track) {
  fitEditsToTrack(track);
  std::vector<EditEntry>& edits = track.edits;
  std::size_t kept = 0;
  // The edit is copied because the loop writes into the same list, at or before the place it
  // reads. Comparing with the last one kept merges whole runs: empty edits of 100, 0 and 50 become
  // one of 150.
  for (const EditEntry edit : edits) {
    if (edit.duration == 0) continue;
    if (kept > 0 && continues(track, edits[kept - 1], edit)) {
      edits[kept - 1].duration += edit.duration;
    } else {
      edits[kept++] = edit;
    }
  }
  edits.resize(kept);
  track.cachedEdit = {};
  // Empty time at the end is no part of the track, so its duration shrinks too. After the merging
  // at most one such edit is left.
  if (!edits.empty() && isEmpty(edits.back())) {
    track.header.duration -= edits.back().duration;
    edits.pop_back();
    MovieUpdateDuration(track.movie);
  }
  trim(track);
}

ErrorCode editsChanged(TrackRecord& track, TimeValue time, TimeValue duration) {
  movieOf(track).display.recompute = true;
  track.cachedEdit = {};
  MovieUpdateDuration(track.movie);
  markChanged(track);
  // Within a batch the change is just noted, and an earlier note is kept. The handler hears of it
  // once, when the batch ends.
  track.editsChangedInBatch |= track.batchEditing;
  if (track.batchEditing || !track.handler()) return noError;
  return errorOf(MediaHandlerEditsChanged(track.handler(), time, duration));
}

EditBatch::~EditBatch() {
  for (TrackRecord* track : tracks_) {
    // The flag must fall first, or editsChanged would again note the change instead of telling the
    // handler. The tracks must outlive the batch, which holds plain pointers to them.
    track->batchEditing = false;
    if (std::exchange(track->editsChangedInBatch, false))
      editsChanged(*track, 0, track->header.duration);
  }
}

void EditBatch::add(TrackRecord& track) {
  // A track that is already in a batch is not added again, so the batch that took it first is the
  // one that tells its handler.
  if (!std::exchange(track.batchEditing, true)) tracks_.push_back(&track);
}

void EditBatch::addAll(const MovieRecord& movie) {
  for (const Track track : movie.tracks) add(**track);
}

}  // namespace lumenfold
