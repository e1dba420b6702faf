// A track's snapshot is a handle with a TrackEditSnapshotRecord and then its edits. A movie's has a
// MovieEditSnapshotRecord and then the same for each track, in their order.

#include <lumenfold/media_handlers.h>
#include <lumenfold/movie_display.h>
#include <lumenfold/movies.h>
#include <lumenfold/tracks.h>

#include "frame/math/rescaling.h"
#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "movie/core/error_reports.h"
#include "movie/core/media_attachment.h"
#include "movie/core/record_handles.h"
#include "movie/core/record_operations.h"
#include "movie/core/telling_handlers.h"
#include "movie/editing/edit_lists.h"
#include "movie/playback/alternates.h"

namespace lumenfold {

// Heads one track's part of a snapshot; its edits follow directly behind as raw EditEntry values.
// size and editCount both measure those edits and must agree: takeRecord makes room by editCount,
// but copies and steps to the next record by size.
struct TrackEditSnapshotRecord {
  std::uint32_t size;  // with the edits
  Track track;
  MovieWatch movie;
  std::uint32_t id;
  std::int32_t editCount;
  bool enabled, refused;
  TimeValue duration;
  TimeScale timeScale;  // the movie's at that time
};

struct MovieEditSnapshotRecord {
  std::uint32_t size;
  MovieWatch movie;
  std::int32_t trackCount;
  TimeValue selectionTime, selectionDuration, currentTime;
  TimeScale timeScale;
  std::int16_t language;
};

namespace {

// A record copied out of the handle, so that the handle may move while the track is restored.
struct RecordedTrack : TrackEditSnapshotRecord {
  std::vector<EditEntry> edits;
};

// ---- One track's record ------------------------------------------------------------------------

ErrorCode appendRecord(const TrackRecord& track, Handle snapshot, std::int32_t* offset) {
  if (!snapshot || !offset || *offset < 0) return invalidSnapshotError;
  const std::size_t editBytes = track.edits.size() * sizeof(EditEntry);
  const TrackEditSnapshotRecord record = {static_cast<std::uint32_t>(sizeof record + editBytes),
                                          track.self,
                                          MovieWatch(movieOf(track)),
                                          track.header.id,
                                          static_cast<std::int32_t>(track.edits.size()),
                                          track.enabled(),
                                          track.enableRefused,
                                          track.header.duration,
                                          movieOf(track).header.timeScale};
  // Summed in 64 bits, so that a large offset plus the record can't wrap before it is compared.
  // The handle is lengthened but not shortened here; one that is long enough already keeps its
  // length.
  const std::int64_t end = std::int64_t{*offset} + record.size;
  if (end > GetHandleLength(snapshot))
    if (const ErrorCode error = setHandleLength(snapshot, end)) return error;
  // The address is taken after the handle has grown, since growing may move its block. offset goes
  // from the start of this record to its end, and stays as it was when an error has returned
  // above.
  std::uint8_t* to =
      bytesOf(snapshot).data() + std::exchange(*offset, static_cast<std::int32_t>(end));
  std::memcpy(to, &record, sizeof record);
  if (editBytes > 0) std::memcpy(to + sizeof record, track.edits.data(), editBytes);
  return noError;
}

// Copies with memcpy, as a record at a client's offset needn't be aligned. The header comes first,
// for it says how many edits follow; afterwards offset stands at the next record.
RecordedTrack takeRecord(Handle snapshot, std::int32_t* offset) {
  const std::uint8_t* from = bytesOf(snapshot).data() + *offset;
  TrackEditSnapshotRecord record;
  std::memcpy(&record, from, sizeof record);
  std::vector<EditEntry> edits(record.editCount);
  if (!edits.empty()) std::memcpy(edits.data(), from + sizeof record, record.size - sizeof record);
  *offset += static_cast<std::int32_t>(record.size);
  return {record, std::move(edits)};
}

// Converts a recorded time into the movie's present time scale, up to longestTrack. 600 recorded
// at a scale of 600 is one second, and becomes 1000 if the scale is now 1000.
TimeValue inScaleOf(const MovieRecord& movie, TimeValue time, TimeScale recorded) {
  return static_cast<TimeValue>(
      std::min(rescale(time, recorded, movie.header.timeScale), longestTrack));
}

// Shared by both kinds of restoring. Edits and duration are brought to the present scale before
// editsChanged is told of the whole span. Whether the track is enabled isn't touched here;
// restoreMovie sees to that. The record is copied from, so a snapshot can be restored again.
void restoreEdits(const RecordedTrack& record) {
  TrackRecord& track = **record.track;
  const MovieRecord& movie = movieOf(track);
  track.edits = record.edits;
  rescaleEdits(track.edits, record.timeScale, movie.header.timeScale);
  track.header.duration = inScaleOf(movie, record.duration, record.timeScale);
  if (record.timeScale != movie.header.timeScale)  // the track may have been away when it changed
    tellHandler(track.handler(), MediaHandlerSetMovieTimeScale, movie.header.timeScale);
  editsChanged(track, 0, track.header.duration);
  TrackGeometryChanged(record.track);
}

ErrorCode readRecord(Track, Handle snapshot, std::int32_t* offset) {
  if (!snapshot || !offset || *offset < 0 ||
      *offset + sizeof(TrackEditSnapshotRecord) > bytesOf(snapshot).size())
    return invalidSnapshotError;
  const RecordedTrack record = takeRecord(snapshot, offset);
  // The id is looked up in a living movie and has to lead to the same handle before record.track
  // is followed. offset has moved on by then, so even a stale record can be passed over.
  if (!record.movie.alive() || MovieFindTrackById(record.movie.handle(), record.id) != record.track)
    return staleSnapshotError;
  restoreEdits(record);
  return noError;
}

// ---- A track's snapshot ------------------------------------------------------------------------

TrackEditSnapshot snapshotTrack(TrackRecord& track) {
  OwnedHandle snapshot(AllocateHandle(0));
  std::int32_t offset = 0;
  if (const ErrorCode error = snapshot ? appendRecord(track, snapshot, &offset) : memoryFullError) {
    reportMovieError(error);
    return nullptr;
  }
  // The snapshot holds its own reference to the track until disposeTrackSnapshot gives it back. It
  // is taken last, so that a failure leaves nothing to undo.
  ++track.referenceCount;
  return reinterpret_cast<TrackEditSnapshot>(snapshot.release());
}

ErrorCode restoreTrack(Track track, TrackEditSnapshot snapshot) {
  if (!track) return invalidTrackError;
  if (!snapshot) return invalidSnapshotError;
  if ((*snapshot)->track != track) return foreignSnapshotError;
  std::int32_t offset = 0;
  if (const ErrorCode error = readRecord(track, asHandle(snapshot), &offset)) return error;
  MovieRebuildTrackList((*track)->movie);
  if (const InstanceReference handler = (*track)->handler())
    MediaHandlerSetRate(handler, movieOf(**track).rate);
  return noError;
}

ErrorCode disposeTrackSnapshot(TrackEditSnapshot snapshot) {
  if (!snapshot) return invalidSnapshotError;
  // Frees the handle on each way out from here. When the movie is gone, the track isn't released,
  // and just the memory goes.
  const OwnedHandle owned(asHandle(snapshot));
  if (!(*snapshot)->movie.alive()) return staleSnapshotError;
  TrackRelease((*snapshot)->track);
  return noError;
}

// ---- A movie's snapshot ------------------------------------------------------------------------

std::vector<RecordedTrack> tracksOf(MovieEditSnapshot snapshot) {
  std::vector<RecordedTrack> tracks;
  // The first track lies right behind the movie's record, and takeRecord moves offset on by each
  // track's size.
  for (std::int32_t offset = sizeof **snapshot; std::ssize(tracks) < (*snapshot)->trackCount;)
    tracks.push_back(takeRecord(asHandle(snapshot), &offset));
  return tracks;
}

MovieEditSnapshot snapshotMovie(MovieRecord& movie) {
  // Serves as the offset for appendRecord: it begins behind the movie's record, whose room is
  // filled in at the end, and finishes as the length of the whole.
  std::int32_t size = sizeof(MovieEditSnapshotRecord);
  OwnedHandle owned(AllocateHandle(size));
  ErrorCode error = owned ? noError : memoryFullError;
  for (const Track track : movie.tracks)
    if (!error) error = appendRecord(**track, owned, &size);
  if (error) {
    reportMovieError(error);
    return nullptr;
  }
  // Done once each record is written, so that the failure above has no references to give back.
  for (const Track track : movie.tracks) ++(*track)->referenceCount;
  const TimeValue now = MovieGetTime(movie.self, nullptr);
  const auto snapshot = reinterpret_cast<MovieEditSnapshot>(owned.release());
  **snapshot = {static_cast<std::uint32_t>(size),
                MovieWatch(movie),
                static_cast<std::int32_t>(movie.tracks.size()),
                movie.header.selectionTime,
                movie.header.selectionDuration,
                now,
                movie.header.timeScale,
                movie.language};
  return snapshot;
}

/// Tracks are released only when the table no longer has them. Those that come back have missed
/// changes of the movie's volume.
void restoreTrackTable(MovieRecord& movie, const std::vector<RecordedTrack>& records) {
  // Starts with the present tracks and loses those that were recorded. With A, B, C present and A,
  // D recorded, the table becomes A, D. D gets a reference for the table, A has one already, and B
  // and C leave.
  std::vector<Track> leaving = movie.tracks, table;
  for (const RecordedTrack& record : records) {
    table.push_back(record.track);
    if (std::erase(leaving, record.track) > 0) continue;
    ++(*record.track)->referenceCount;
    tellHandler((*record.track)->handler(), MediaHandlerSetVolume, effectiveVolume(**record.track));
  }
  for (const Track track : leaving) TrackSetEnabled(track, false);
  movie.tracks = std::move(table);
  MovieRebuildTrackList(movie.self);
  for (const Track track : leaving) TrackRelease(track);
}

ErrorCode restoreMovie(Movie handle, MovieEditSnapshot snapshot) {
  if (!handle) return invalidMovieError;
  if (!snapshot) return invalidSnapshotError;
  // Copied, as the tracks are below, so that the restoring itself doesn't read the snapshot's
  // handle.
  const MovieEditSnapshotRecord state = **snapshot;
  if (!state.movie.alive()) return staleSnapshotError;
  if (state.movie.handle() != handle) return foreignSnapshotError;

  MovieRecord& movie = **handle;
  const std::vector<RecordedTrack> records = tracksOf(snapshot);
  // The table goes first: the edits and switches that follow then act on tracks that are the
  // movie's again.
  restoreTrackTable(movie, records);
  for (const RecordedTrack& record : records) {
    restoreEdits(record);
    if (!(*record.track)->enableRefused) TrackSetEnabled(record.track, record.enabled);
  }
  MovieUpdateDuration(handle);
  MovieRebuildTrackList(handle);
  MovieCountAlternateGroups(handle);
  if (!movie.languageIsSet) movie.language = state.language;  // a scene had brought another
  // The recorded state of a track that refused enabling says little once it no longer refuses. So
  // enableAsOpened decides, after the alternate groups are counted and the language is back.
  for (const RecordedTrack& record : records)
    if (record.refused && !(*record.track)->enableRefused) enableAsOpened(**record.track);
  // Else what was enabled then is kept, as it may have been switched by hand.
  if (movie.language != state.language) MovieSetLanguage(handle, movie.language);
  // Makes the next MovieNotifyReferencesChanged tell the handlers about the restored table.
  movie.tracksChanged = true;
  movie.header.selectionTime = inScaleOf(movie, state.selectionTime, state.timeScale);
  movie.header.selectionDuration = inScaleOf(movie, state.selectionDuration, state.timeScale);
  movie.header.currentTime = inScaleOf(movie, state.currentTime, state.timeScale);
  MovieSetTimeValue(handle, movie.header.currentTime);
  return noError;
}

ErrorCode disposeMovieSnapshot(MovieEditSnapshot snapshot) {
  if (!snapshot) return invalidSnapshotError;
  const OwnedHandle owned(asHandle(snapshot));
  if (!(*snapshot)->movie.alive()) return staleSnapshotError;
  // Gives back the one reference per track that snapshotMovie took. The handle is freed after this
  // loop.
  for (const RecordedTrack& record : tracksOf(snapshot)) TrackRelease(record.track);
  return noError;
}

constexpr Implementation operations[] = {
    reporting<TrackAppendEditRecord, appendRecord>(),
    reported<TrackReadEditRecord, readRecord>(),
    answering<TrackSnapshotEdits, snapshotTrack>(),
    reported<TrackRestoreEditSnapshot, restoreTrack>(),
    reported<TrackDisposeEditSnapshot, disposeTrackSnapshot>(),
    answering<MovieSnapshotEdits, snapshotMovie>(),
    reported<MovieRestoreEditSnapshot, restoreMovie>(),
    reported<MovieDisposeEditSnapshot, disposeMovieSnapshot>(),
};
const OperationList snapshotOperations{operations};

}  // namespace
}  // namespace lumenfold
