// What the fuzzers do with a movie that has opened: query it, edit it, and write it.
#pragma once

#include <lumenfold/movie_exchange.h>
#include <lumenfold/startup.h>
#include <lumenfold/track_references.h>
#include <lumenfold/user_data.h>

#include <cstdlib>
#include <vector>

#include "frame/owned_handle.h"
#include "support/test_movies.h"

namespace lumenfold {

// Starts the library as a movie client and takes an opened movie through queries, edits and
// writing. The start returns true so that it can initialize a static variable and thus run once in
// a process. useMovie fixes the order: edits are undone from a snapshot, so writing gets the movie
// as it was opened, and writing comes last because it cuts the movie short.
inline bool startAsMovieClient(std::int32_t flags = startWithoutSound) {
  if (LibraryInitialize(flags) < 0 || RegisterMovieClient() != 0) std::abort();
  return true;
}

// Searches from the middle in both directions, then looks at the tracks from the last to the
// first, as their indexes start at 1. Results are dropped; the calls just have to cope.
inline void queryMovie(Movie movie) {
  const TimeValue duration = MovieGetDuration(movie);
  TimeValue time, length;
  for (const std::uint16_t kind :
       {boundaryOfSample, boundaryOfDescription, boundaryOfEdit, boundaryOfSyncSample})
    for (const FixedPoint rate : {fixedOne, -fixedOne})
      MovieFindNextBoundary(movie, kind, 0, nullptr, duration / 2, rate, &time, &length);
  MovieGetDataSizeInRange(movie, 0, duration);
  MovieGetLoadedTime(movie, &time);
  UserDataGetNextType(MovieGetUserData(movie), 0);
  for (std::int32_t index = MovieGetTrackCount(movie); index > 0; --index) {
    const Track track = MovieGetTrackByIndex(movie, index);
    TrackFindNextBoundary(track, boundaryOfSample, TrackGetDuration(track), -fixedOne, &time,
                          &length);
    TrackGetPlayRange(track, &time, &length);
    TrackGetReference(track, TrackGetNextReferenceType(track, 0), 1);
  }
}

// With a duration of 900, the part from 300 to 600 is inserted at 1, the 300 units from 1 are
// squeezed into 7, and the first 300 are cut and pasted.
inline void editMovie(Movie movie) {
  const TimeValue third = MovieGetDuration(movie) / 3;
  const MovieEditSnapshot before = MovieSnapshotEdits(movie);
  MovieInsertSegment(movie, movie, third, third, 1);
  MovieScaleSegment(movie, 1, third, 7);
  MovieSetSelection(movie, 0, std::min(third, 500));
  const OwnedMovie cut(MovieCutSelection(movie));
  MoviePaste(movie, cut);
  // Brings the times close to the 32-bit limit, for the queries that follow.
  MovieInsertEmptySegment(movie, 2, 0x70000000);
  queryMovie(movie);
  MovieRestoreEditSnapshot(movie, before);
  MovieDisposeEditSnapshot(before);
}

inline void writeMovie(Movie movie) {
  const OwnedHandle written(AllocateHandle(0));
  MovieWriteToHandle(movie, written);
  // Flattening takes as long as the movie claims to be.
  MovieDeleteSegment(movie, 1000, 0x7FFFFFFF);
  // Even a short stretch may refer to much data, so a larger movie isn't flattened.
  if (MovieGetDataSizeInRange(movie, 0, 1000) > 100'000) return;
  // Flattening writes to the same block that received the movie above, so the block has to outlive
  // the reference.
  const OwnedHandle reference(newHandleReference(written));
  const FlattenDestination to = {handleReferenceType, reference};
  OwnedMovie(MovieFlattenToNew(movie, flattenWithMovieAtom | flattenToDataReference, &to, 0, 0,
                               createDeletingFirst));
}

inline void useMovie(Movie movie) {
  if (!movie) return;
  queryMovie(movie);
  editMovie(movie);
  writeMovie(movie);
}

}  // namespace lumenfold

/// A chunk may claim 2 GB. The block for it is never touched, since its data can't be read.
extern "C" [[gnu::used]] inline int LLVMFuzzerInitialize(int* count, char*** arguments) {
  // The arguments are used after this function returns, so the text and the array are static.
  static char limit[] = "-malloc_limit_mb=4096";
  static std::vector<char*> all(*arguments, *arguments + *count);
  // Comes before the array's address is taken, since growing may move it.
  all.push_back(limit);
  *arguments = all.data();
  ++*count;
  return 0;
}
