// The life of a track, and its settings.

#include <lumenfold/movie_atoms.h>
#include <lumenfold/movie_editing.h>
#include <lumenfold/movies.h>
#include <lumenfold/tracks.h>

#include "movie/core/media_attachment.h"
#include "movie/core/record_handles.h"
#include "movie/core/record_operations.h"
#include "movie/core/telling_handlers.h"
#include "movie/display/display.h"
#include "movie/editing/track_references.h"
#include "storage/atoms.h"

namespace lumenfold {
namespace {

Track newTrackRecord(MovieRecord& movie) {
  TrackRecord* track = newRecordInHandle<TrackRecord>();
  if (!track) {
    reportMovieError(memoryFullError);
    return nullptr;
  }
  track->movie = movie.self;
  track->header.id = movie.header.nextTrackId++;
  movie.tracks.push_back(track->self);
  movie.allTracks.push_back(track->self);
  return track->self;
}

Track newTrack(MovieRecord& movie, FixedPoint width, FixedPoint height, std::int16_t volume) {
  const Track track = newTrackRecord(movie);
  if (!track) return nullptr;
  TrackSetDimensions(track, width, height);
  TrackSetVolume(track, volume);
  return track;
}

/// The places that name the id become empty. That is no change of the track: they led nowhere
/// anyway.
void forgetReferencesTo(std::uint32_t id, TrackRecord& track) {
  ReferenceLists lists = referencesOf(track);
  for (ReferenceList& list : lists) std::ranges::replace(list.ids, id, 0u);
  std::ranges::copy(packReferences(lists), bytesOf(track.references).begin());
}

std::int32_t releaseTrack(TrackRecord& track) {
  if (--track.referenceCount > 0) return track.referenceCount;
  for (const Track other : movieOf(track).tracks) forgetReferencesTo(track.header.id, **other);
  freeTrack(track);
  return 0;
}

std::uint32_t indexInMovie(TrackRecord& track) {
  const std::vector<Track>& tracks = movieOf(track).tracks;
  return static_cast<std::uint32_t>(tracks.rend() -
                                    std::find(tracks.rbegin(), tracks.rend(), track.self));
}

ErrorCode disposeTrack(TrackRecord& track) {
  if (!indexInMovie(track)) return trackNotInMovieError;
  MovieRecord& movie = movieOf(track);
  const bool wasAlternate = track.header.alternateGroup != 0;
  TrackSetEnabled(track.self, false);
  std::erase(movie.tracks, track.self);
  releaseTrack(track);
  MovieUpdateDuration(movie.self);
  rebuildDrawingList(movie);
  if (wasAlternate) MovieCountAlternateGroups(movie.self);
  markChanged(movie);
  movie.tracksChanged = true;
  return noError;
}

Media getMedia(TrackRecord& track) {
  if (!track.media) reportMovieError(invalidMediaError);
  return track.media;
}

// ---- Settings ----------------------------------------------------------------------------------

void noteEnabling(TrackRecord& track) {
  MovieRecord& movie = movieOf(track);
  movie.tracksChanged = true;
  if (track.enabled()) tellHandler(track.handler(), MediaHandlerSetRate, movie.effectiveRate);
  if (movie.active) tellHandler(track.handler(), MediaHandlerSetEnabled, track.enabled());
  if (track.enabled()) return;
  replaceRegion(track.display.region);
  replaceRegion(track.display.bounds);
  track.display.boundsValid = false;
}

void setFlags(TrackRecord& track, std::uint32_t value, std::uint32_t mask) {
  const std::uint32_t changed = (track.header.versionAndFlags ^ value) & mask;
  if (!changed) return;
  track.header.versionAndFlags ^= changed;
  if (!(value & withoutCountingChange)) markChanged(track);
  rebuildDrawingList(movieOf(track));
  if (changed & trackUsageMask) tellUsage(track);
  if (changed & trackEnabled) noteEnabling(track);
}

ErrorCode setEnabled(TrackRecord& track, bool enabled) {
  if (track.enableRefused) return enabled ? cannotEnableTrackError : noError;
  setFlags(track, enabled ? trackEnabled : 0, trackEnabled);
  return noError;
}

void getDimensions(TrackRecord& track, FixedPoint* width, FixedPoint* height) {
  giveOut(width, track.header.width);
  giveOut(height, track.header.height);
}

void noteNewShape(TrackRecord& track) {
  track.display.boundsValid = false;
  markShapeStale(movieOf(track));
  markChanged(track);
}

ErrorCode setDimensions(TrackRecord& track, FixedPoint width, FixedPoint height) {
  if (width == track.header.width && height == track.header.height) return noError;
  track.header.width = width;
  track.header.height = height;
  noteNewShape(track);
  return tellHandler(track.handler(), MediaHandlerSetDimensions, width, height);
}

ErrorCode setVolume(TrackRecord& track, std::int16_t volume) {
  if (std::exchange(track.header.volume, volume) == volume) return noError;
  markChanged(track);
  return tellHandler(track.handler(), MediaHandlerSetVolume, effectiveVolume(track));
}

void setClip(TrackRecord& track, ScanRegion** clip) {
  if (RegionsSame(track.clip, clip)) return;
  replaceRegion(track.clip, Region(copyOfRegion(clip)));
  noteNewShape(track);
}

PixelMap** getMatte(TrackRecord& track) {
  PixelMap** copy = nullptr;
  if (track.matte) reportMovieError(PixelMapDuplicate(track.matte, &copy));
  return copy;
}

ErrorCode setMatte(TrackRecord& track, PixelMap** matte) {
  PixelMap** copy = nullptr;
  if (const ErrorCode error = matte ? PixelMapDuplicate(matte, &copy) : noError; error && !copy)
    return error;
  PixelMap** old = std::exchange(track.matte, copy);
  movieOf(track).display.recompute = true;
  markChanged(track);
  const ErrorCode error = tellHandler(track.handler(), MediaHandlerSetMatte, copy);
  if (old) MatteDispose(old);  // only now: the handler has drawn with it so far
  return error;
}

ErrorCode copyAttachedHandle(TrackRecord& track, Handle* out) {
  if (!out) return parameterError;
  *out = track.attachedHandle ? newHandleCopy(track.attachedHandle) : nullptr;
  return track.attachedHandle && !*out ? memoryFullError : noError;
}

ErrorCode setAttachedHandle(TrackRecord& track, Handle handle) {
  markChanged(track);
  const Handle copy = handle ? newHandleCopy(handle) : nullptr;
  if (handle && !copy) return memoryFullError;  // the old one stays, as the handler still has it
  const Handle old = std::exchange(track.attachedHandle, copy);
  tellHandler(track.handler(), MediaHandlerSetAttachedHandle, copy);
  destroyRecord(old);
  return noError;
}

constexpr Implementation operations[] = {
    answering<TrackRecordNew, newTrackRecord>(),
    answering<MovieNewTrack, newTrack>(),
    answering<TrackRelease, releaseTrack>(),
    reporting<TrackDispose, disposeTrack>(),
    implements<TrackIsValid, isRecordHandle<TrackRecord, "trak"_4cc>>(),
    answering<TrackIndexInMovie, indexInMovie>(),
    answering<TrackGetMovie, &TrackRecord::movie>(),
    answering<TrackGetMedia, getMedia>(),
    answering<TrackGetMediaHandler, &TrackRecord::handler>(),
    answering<TrackGetId>([](TrackRecord& track) { return track.header.id; }),
    answering<TrackGetCreationTime>([](TrackRecord& track) { return track.header.creationTime; }),
    answering<TrackGetModificationTime>(
        [](TrackRecord& track) { return track.header.modificationTime; }),
    answering<TrackMarkChanged>([](TrackRecord& track) { markChanged(track); }),
    answering<TrackGetChangeCount, &TrackRecord::changeCount>(),

    answering<TrackGetFlags>(
        [](TrackRecord& track) { return track.header.versionAndFlags & atomFlagsMask; }),
    answering<TrackSetFlags, setFlags>(),
    answering<TrackIsEnabled, &TrackRecord::enabled>(),
    reporting<TrackSetEnabled, setEnabled>(),
    answering<TrackGetStoredEnabled, &TrackRecord::storedEnabled>(),
    answering<TrackGetUsage>(
        [](TrackRecord& track) { return track.header.versionAndFlags & trackUsageMask; }),
    answering<TrackSetUsage>(
        [](TrackRecord& track, std::uint32_t usage) { setFlags(track, usage, trackUsageMask); }),
    answering<TrackGetDimensions, getDimensions>(),
    reporting<TrackSetDimensions, setDimensions>(),
    answering<TrackGetVolume>([](TrackRecord& track) { return track.header.volume; }),
    reporting<TrackSetVolume, setVolume>(),
    answering<TrackGetClipRegion>([](TrackRecord& track) { return copyOfRegion(track.clip); }),
    answering<TrackSetClipRegion, setClip>(),
    answering<TrackGetMatte, getMatte>(),
    reporting<TrackSetMatte, setMatte>(),
    reporting<TrackCopyAttachedHandle, copyAttachedHandle>(),
    reporting<TrackSetAttachedHandle, setAttachedHandle>(),
};
const OperationList trackOperations{operations};

}  // namespace

void freeTrack(TrackRecord& track) {
  MovieRecord& movie = movieOf(track);
  for (std::vector<Track>* list : {&movie.tracks, &movie.allTracks, &movie.display.drawingList})
    std::erase(*list, track.self);
  if (track.media) freeMedia(**track.media);
  for (ScanRegion*** region : {&track.clip, &track.display.region, &track.display.bounds})
    replaceRegion(*region);
  for (const Handle handle : {track.userData, track.references, track.attachedHandle})
    destroyRecord(handle);
  if (track.matte) MatteDispose(track.matte);
  freeRecordInHandle(track);
}

std::int16_t effectiveVolume(const TrackRecord& track) {
  const int own = track.header.volume, ofMovie = movieOf(track).volume;
  if (own <= 0 || ofMovie <= 0) return 0;
  return static_cast<std::int16_t>(std::min<int>(own * ofMovie / fullMovieVolume, INT16_MAX));
}

}  // namespace lumenfold
