// The life of a movie, and finding its tracks.

#include <lumenfold/movie_atoms.h>
#include <lumenfold/movie_editing.h>
#include <lumenfold/movies.h>
#include <lumenfold/resources.h>

#include "movie/core/record_handles.h"
#include "movie/core/record_operations.h"
#include "movie/core/telling_handlers.h"
#include "movie/display/display.h"

namespace lumenfold {
namespace {

// Creates, fills and ends movie records, looks up their tracks, and ties these routines to the
// public operations in one table. Creation runs from newMovie through the MovieRecordNew operation
// to newMovieRecord and fillMovie; a fill that fails and an ordinary disposal both end in
// freeMovie. The counter below numbers the records, and the watches at the end compare that number
// to tell a movie from a later one in the same handle.
std::uint64_t lastSerialNumber = 0;

// Also runs on a record that fillMovie left half done, so the time base may be null and the movie
// may not be in the table.
void freeMovie(MovieRecord& movie) {
  // Set before anything is torn down: a nested disposeMovie then reports an invalid movie instead
  // of freeing it twice.
  movie.disposing = true;
  // The list holds handles of the tracks that are freed next.
  movie.display.drawingList.clear();
  while (!movie.tracks.empty()) freeTrack(**movie.tracks.back());
  while (!movie.allTracks.empty()) freeTrack(**movie.allTracks.back());
  disposeDisplay(movie);
  MovieReleaseEditCaches(movie.self);
  MovieDisposeTimeCallbacks(movie.self);
  replaceRegion(movie.storedClip);
  destroyRecord(movie.defaultDataReference);
  destroyRecord(movie.colorTable);
  destroyRecord(movie.userData);
  movie.loadState.reset();
  TimeBaseDispose(movie.timeBase);
  MovieTableRemove(movie.self);
  // Destroys the record itself, so the reference is dead from here on and this must stay last.
  freeRecordInHandle(movie);
}

ErrorCode disposeMovie(Movie movie) {
  if (!movie) return reportNull(movie);
  MovieClient* client = currentMovieClient();
  if (!client) return noError;
  // The table is asked first, because a stale handle must not be dereferenced to read its flag.
  if (!MovieTableIndexOf(movie) || (*movie)->disposing) return reportNull(movie);
  ++client->useCount;  // a handler that unregisters as it closes must not end the client
  freeMovie(**movie);
  --client->useCount;
  return noError;
}

// Stops at the first error and leaves the cleaning up to newMovieRecord. Without a cursor the
// movie stays empty.
ErrorCode fillMovie(MovieRecord& movie, AtomReaderCursor* cursor) {
  movie.timeBase = TimeBaseNew();
  if (!movie.timeBase) return currentMovieClient() ? memoryFullError : noMovieClientError;
  if (const ErrorCode error = MovieTableAdd(movie.self)) return error;
  // The outcome of the next call is read from the error word, so an error already standing there
  // must not count as its failure.
  const ErrorCode earlier = movieErrorWord();
  MovieSetPortAndDevice(movie.self, nullptr, nullptr);
  if (movieErrorWord() != earlier) return movieErrorWord();
  if (const ErrorCode error = cursor ? MovieReadAtoms(cursor, movie.self) : noError) return error;

  // Used only after the atoms are read, so that the time base gets the header as it is then. A
  // duration of 1200 at a scale of 600 puts the stop at 2 seconds.
  const MovieHeader& header = movie.header;
  const ScaledTime start{0, header.timeScale, movie.timeBase};
  const ScaledTime stop{header.duration, header.timeScale, movie.timeBase};
  TimeBaseSetStartTime(movie.timeBase, &start);
  TimeBaseSetStopTime(movie.timeBase, &stop);
  TimeBaseSetTimeValue(movie.timeBase, header.currentTime, header.timeScale);
  return noError;
}

Movie newMovieRecord(AtomReaderCursor* cursor, Word, TimeScale scale) {
  MovieRecord* movie = newRecordInHandle<MovieRecord>();
  // Stands for the case that no record was allocated; otherwise fillMovie's result replaces it.
  ErrorCode error = memoryFullError;
  if (movie) {
    // The first movie gets 1. A number spent on a movie that fails to fill is not given out again.
    movie->serialNumber = ++lastSerialNumber;
    movie->header.timeScale = scale;
    error = fillMovie(*movie, cursor);
    if (!error) return movie->self;
    freeMovie(*movie);
  }
  reportMovieError(error);
  return nullptr;
}

/// A resource of one byte says that making a movie registers the process.
bool registersByItself() {
  const Handle marker = LoadResourceById("CN94"_4cc, 0);
  return marker && GetHandleLength(marker) == 1;
}

Movie newMovie(std::uint32_t flags) {
  if (!currentMovieClient() && registersByItself()) RegisterMovieClient();
  const Movie movie = MovieRecordNew(nullptr, 0, defaultMovieTimeScale);
  if (!movie) return nullptr;
  MovieSetActive(movie, flags & newMovieActive);
  (*movie)->creationFlag = flags & newMovieFlagged;
  return movie;
}

// markChanged counts a media's change in its track and movie too, so all three levels are reset
// together.
void clearChanged(MovieRecord& movie) {
  movie.changeCount = 0;
  forEachTrack(movie, [](TrackRecord& track) {
    track.changeCount = 0;
    if (track.media) (*track.media)->changeCount = 0;
  });
}

// ---- Its tracks --------------------------------------------------------------------------------

Track reportNoTrack(ErrorCode error) {
  reportMovieError(error);
  return nullptr;
}

// Counts from 1: with three tracks, index 3 gives element 2, while 0 and 4 report an error.
Track trackByIndex(MovieRecord& movie, std::int32_t index) {
  if (index < 1 || index > std::ssize(movie.tracks)) return reportNoTrack(trackIndexError);
  return movie.tracks[static_cast<std::size_t>(index - 1)];
}

// Reports nothing when it finds none; trackById adds the error.
Track findTrackById(Movie movie, std::uint32_t id) {
  if (!movie) return nullptr;
  for (const Track track : (*movie)->tracks)
    if ((*track)->header.id == id) return track;
  return nullptr;
}

Track trackById(MovieRecord& movie, std::uint32_t id) {
  const Track track = findTrackById(movie.self, id);
  return track ? track : reportNoTrack(trackIdNotFoundError);
}

bool isOfKind(const TrackRecord& track, FourCharacterCode kind, std::uint32_t flags) {
  if ((flags & enabledTracksOnly) && !track.enabled()) return false;
  if (!track.media || !(track.header.versionAndFlags & movieOf(track).usage)) return false;
  if (flags & kindIsMediaType) return mediaTypeOf(track) == kind;
  // Stays 0, and so answers no, if neither kind flag is set or nothing is stored here.
  std::uint8_t has = 0;
  if (flags & kindIsCharacteristic)
    tellHandler(track.handler(), MediaHandlerHasCharacteristic, kind, &has);
  return has;
}

// Here n counts matches, not tracks, as it drops only after isOfKind agrees. With n = 2 and tracks
// of kinds A, B, A, the third is returned. Too few matches give null without an error.
Track findTrackOfKind(MovieRecord& movie, std::uint32_t n, FourCharacterCode kind,
                      std::uint32_t flags) {
  const bool both = (flags & kindIsMediaType) && (flags & kindIsCharacteristic);
  if (kind == 0 || n == 0 || flags == 0 || both) return reportNoTrack(parameterError);
  for (const Track track : movie.tracks)
    if (isOfKind(**track, kind, flags) && --n == 0) return track;
  return nullptr;
}

ErrorCode visitTracks(MovieRecord& movie, TrackVisitor visit, Word reference) {
  if (!visit) return parameterError;
  return forEachTrack(movie, [=](TrackRecord& track) { return visit(track.self, reference); });
}

// A track without a media is passed over as a success.
ErrorCode visitMedia(MovieRecord& movie, MediaVisitor visit, Word reference) {
  if (!visit) return parameterError;
  return forEachTrack(movie, [=](TrackRecord& track) {
    return track.media ? visit(track.media, reference) : noError;
  });
}

constexpr Implementation operations[] = {
    implements<MovieNew, newMovie>(),
    implements<MovieRecordNew, newMovieRecord>(),
    implements<MovieDispose, disposeMovie>(),
    implements<MovieIsValid, isRecordHandle<MovieRecord, "moov"_4cc>>(),
    reporting<MovieClearChanged, clearChanged>(),
    answering<MovieHasChanged>([](MovieRecord& movie) { return movie.changeCount != 0; }),
    answering<MovieGetChangeCount, &MovieRecord::changeCount>(),
    answering<MovieGetCreationTime>([](MovieRecord& movie) { return movie.header.creationTime; }),
    answering<MovieGetModificationTime>(
        [](MovieRecord& movie) { return movie.header.modificationTime; }),
    answering<MovieGetHeaderVersion>([](MovieRecord& movie) {
      // The version is the top byte, with its sign: 0x01000002 gives 1.
      return static_cast<std::int32_t>(movie.header.versionAndFlags) >> 24;
    }),
    answering<MovieGetTrackCount>(
        [](MovieRecord& movie) { return static_cast<std::int32_t>(movie.tracks.size()); }),
    answering<MovieGetTrackByIndex, trackByIndex>(),
    answering<MovieGetTrackById, trackById>(),
    implements<MovieFindTrackById, findTrackById>(),
    answering<MovieFindTrackOfKind, findTrackOfKind>(),
    reporting<MovieForEachTrack, visitTracks>(),
    reporting<MovieForEachMedia, visitMedia>(),
};
const OperationList movieOperations{operations};

}  // namespace

// The table lookup must come before the handle is followed. If movie 5 is gone and movie 6 has its
// handle, the numbers differ and the answer is false.
bool MovieWatch::alive() const {
  return MovieTableIndexOf(movie_) != 0 && (*movie_)->serialNumber == serial_;
}

// Each test guards the next: the movie must live before its list is read, and the track must be
// listed before its id is. A track that only a snapshot holds is not in that list.
bool TrackWatch::alive() const {
  return !track_ || (movie_.alive() && std::ranges::count((*movie_.handle())->tracks, track_) > 0 &&
                     (*track_)->header.id == id_);
}

}  // namespace lumenfold
