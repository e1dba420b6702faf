// Cut, copy, paste and clear, and movies on the clipboard.

#include <lumenfold/clipboard.h>
#include <lumenfold/movie_display.h>
#include <lumenfold/movie_editing.h>
#include <lumenfold/movie_files.h>
#include <lumenfold/movie_searches.h>
#include <lumenfold/movies.h>
#include <lumenfold/tracks.h>

#include "frame/math/rescaling.h"
#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "movie/atoms/atom_writer.h"
#include "movie/containers/user_data.h"
#include "movie/core/error_reports.h"
#include "movie/core/record_operations.h"
#include "movie/editing/movie_segments.h"
#include "movie/editing/progress.h"
#include "toolbox/clipboard/clipboard.h"

namespace lumenfold {
namespace {

// A null source clears the place. The copy is made first, so if that fails the place keeps the
// handle it had.
template <typename Record>
ErrorCode copyHandle(Record** source, Record**& place) {
  Handle copy = nullptr;
  if (source)
    if (const ErrorCode error = newHandleWith(bytesOf(asHandle(source)), &copy)) return error;
  replaceHandle(place, copy);
  return noError;
}

ErrorCode copyProperties(const MovieRecord& source, Movie to) {
  if (!to) return invalidMovieError;
  MovieRecord& destination = **to;
  destination.header.preferredRate = source.header.preferredRate;
  destination.header.preferredVolume = source.header.preferredVolume;
  destination.header.matrix = source.header.matrix;
  const ErrorCode error =
      inTurn([&] { return copyHandle(source.storedClip, destination.storedClip); },
             [&] { return copyUserData(source.userData, asHandle(to), destination.userData); },
             [&] { return copyHandle(source.colorTable, destination.colorTable); });
  // Both calls are made whatever the error was. The matrix has already been written into the
  // header above, which is why the second passes none and only says that it changed in place.
  MovieSetBufferHints(to, source.composition.hints);
  MovieSetMatrixWithFlags(to, nullptr, matrixChangedInPlace);
  return error;
}

// Goes from the last track to the first, so that disposing of one doesn't shift those still to be
// looked at. A track whose offset equals its duration has nothing but leading empty time, such as
// 200 of 200, or is 0 long.
void removeEmptyTracks(MovieRecord& movie) {
  for (std::size_t index = movie.tracks.size(); index-- > 0;) {
    const Track track = movie.tracks[index];
    if (TrackGetOffset(track) == (*track)->header.duration) TrackDispose(track);
  }
}

// ---- The selection -----------------------------------------------------------------------------

Movie copySelection(MovieRecord& movie, std::uint16_t operation) {
  // The time scale is set first, so that the selection goes into the copy in the units it is
  // measured in. The copy is handed out only when complete: after an error it is disposed of and
  // the result is null.
  const FreshErrorWord errors;
  const ProgressScope progress(movie, operation, [] { return totalOfMovie; });
  const Movie copy = MovieNew(0);
  if (!copy) return nullptr;
  const MovieHeader& header = movie.header;
  const ErrorCode error = inTurn([&] { return MovieSetTimeScale(copy, header.timeScale); },
                                 [&] {
                                   return insertMovieSegment(movie, **copy, header.selectionTime,
                                                             header.selectionDuration, 0, true);
                                 },
                                 [&] { return copyProperties(movie, copy); });
  if (!error) return copy;
  reportMovieError(error);
  MovieDispose(copy);
  return nullptr;
}

ErrorCode clearSelection(MovieRecord& movie) {
  const TimeValue now = MovieGetTime(movie.self, nullptr);
  // A copy of the header, because deleting changes the duration and the old one is needed below.
  const MovieHeader before = movie.header;
  const TimeValue start = before.selectionTime;
  if (const ErrorCode error = deleteMovieSegment(movie, start, before.selectionDuration))
    return error;
  removeEmptyTracks(movie);
  movie.header.selectionDuration = 0;
  // A current time behind the selection moves by as much as the movie shrank: with 200 to 500
  // cleared from 1000, 700 becomes 400. One inside it, or right at its end, goes to the start, and
  // one before it stays.
  if (endOfSpan(start, before.selectionDuration) < now) {
    MovieSetTimeValue(movie.self, endOfSpan(now, movie.header.duration - before.duration));
  } else if (now > start) {
    MovieSetTimeValue(movie.self, start);
  }
  return noError;
}

// Clears only when there is a copy, so a failed copy costs the movie nothing. If clearing fails,
// the copy is still returned and the error reported.
Movie cutSelection(MovieRecord& movie) {
  const Movie copy = copySelection(movie, progressCut);
  if (copy) reportMovieError(clearSelection(movie));
  return copy;
}

ErrorCode paste(MovieRecord& movie, Movie from) {
  if (!from) return invalidMovieError;
  // The time has to be read here, before the header's current time is overwritten below.
  const TimeValue now = MovieGetTime(movie.self, nullptr), length = (*from)->header.duration;
  const MovieHeader before = movie.header;
  const TimeValue start = before.selectionTime, end = endOfSpan(start, before.selectionDuration);
  movie.header.currentTime = end;
  const ProgressScope progress(movie, progressPaste | progressOfDestination,
                               [&] { return MovieGetDataSizeInRange(from, 0, length); });
  // Inserting behind the selection before deleting it keeps the old content if the insertion
  // fails, and leaves start valid for the deletion. With 200 to 300 selected, 50 units go in at
  // 300 and end up at 200 to 250.
  if (const ErrorCode error = insertMovieSegment(**from, movie, 0, length, end, false))
    return error;
  if (const ErrorCode error = deleteMovieSegment(movie, start, before.selectionDuration))
    return error;
  removeEmptyTracks(movie);
  // The pasted part becomes the selection. Its length is in the other movie's time scale and has
  // to be converted.
  movie.header.selectionDuration = MovieConvertDuration(from, movie.self, length);
  if (endOfSpan(start, movie.header.selectionDuration) < now)
    MovieSetTimeValue(movie.self, endOfSpan(now, movie.header.duration - before.duration));
  return noError;
}

// ---- The clipboard -----------------------------------------------------------------------------

ErrorCode putOnScrap(MovieRecord& movie, std::uint32_t flags) {
  const OwnedHandle atom(AllocateHandle(0));
  if (!atom) return memoryFullError;
  // The movie is written out in full before the scrap is cleared, so a failure here leaves the
  // clipboard as it was.
  if (const ErrorCode error = writeMovieToHandle(movie.self, atom, nullptr)) return error;
  const OtherScrap others = flags & scrapKeepsOtherTypes ? OtherScrap::stays : OtherScrap::goes;
  if (others == OtherScrap::goes) ScrapClear();
  const ScrapItem item{movieResourceType, bytesOf(atom)};
  return static_cast<ErrorCode>(putScrapItems({&item, 1}, others));
}

Movie newFromScrap(std::uint32_t flags) {
  const OwnedHandle atom(AllocateHandle(0));
  std::int32_t offset = 0;
  Movie movie = nullptr;
  // An item without any bytes counts as no data. Without the handle the scrap isn't asked, and the
  // error is then one of memory.
  if (atom && ScrapGetData(atom, movieResourceType, &offset) > 0) {
    MovieNewFromHandle(&movie, atom, flags, nullptr);
  } else {
    reportMovieError(atom ? noScrapDataError : memoryFullError);
  }
  return movie;
}

// MovieCopySelectionToNew lets its caller name the operation shown as progress, while
// MovieCopySelection and MovieCutSelection fix it. MovieNewFromScrap starts from no movie, and so
// is bound without a record.
constexpr Implementation operations[] = {
    reporting<MovieCopyProperties, copyProperties>(),
    answering<MovieRemoveEmptyTracks, removeEmptyTracks>(),
    answering<MovieCopySelectionToNew, copySelection>(),
    answering<MovieCopySelection>(
        [](MovieRecord& movie) { return copySelection(movie, progressCopy); }),
    answering<MovieCutSelection, cutSelection>(),
    reporting<MovieClearSelection, clearSelection>(),
    reporting<MoviePaste, paste>(),
    reporting<MoviePutOnScrap, putOnScrap>(),
    implements<MovieNewFromScrap, newFromScrap>(),
};
const OperationList selectionOperations{operations};

}  // namespace
}  // namespace lumenfold
