// What clients ask of a movie's display. Most answers hold for the movie's present time.

#include <lumenfold/image_descriptions.h>
#include <lumenfold/movies.h>

#include "frame/memory.h"
#include "movie/core/record_operations.h"
#include "movie/core/telling_handlers.h"
#include "movie/display/display.h"

namespace lumenfold {
namespace {

// The recomputation comes before the record's display is handed out and returns early when nothing
// is stale, so asking repeatedly costs little. The reference leads into the live record, not to a
// copy.
MovieDisplay& presentDisplay(MovieRecord& movie) {
  recomputeDisplay(movie);
  return movie.display;
}

// A track's display is brought up to date together with that of its movie, so it is the movie that
// gets recomputed here.
TrackDisplay& presentDisplay(TrackRecord& track) {
  recomputeDisplay(movieOf(track));
  return track.display;
}

/// A copy for the caller; what is not there is empty.
ScanRegion** answerRegion(ScanRegion** region, ScanRegion** clip = nullptr) {
  // The release passes ownership to the caller, who must dispose of the region. Null comes back
  // when the copy could not be made; a missing region gives an empty one instead.
  Region copy = region ? Region::clipped(region, clip) : Region::empty();
  if (!copy) reportMovieError(memoryFullError);
  return copy.release();
}

// A null region holds no point.
bool holds(ScanRegion** region, PointVH point) { return region && PointInRegion(point, region); }

// Here null means the opposite of what it means in holds: a movie without a clip lets every point
// through.
bool clipLets(const MovieRecord& movie, PointVH point) {
  return !movie.display.clip || holds(movie.display.clip, point);
}

// The clip is tested first, so a point outside it is answered without recomputing the display.
bool pointInMovie(MovieRecord& movie, PointVH point) {
  return clipLets(movie, point) && holds(presentDisplay(movie).visible, point);
}

// The track's region does not take the movie's clip into account, hence the separate test.
bool pointInTrack(TrackRecord& track, PointVH point) {
  return clipLets(movieOf(track), point) && holds(presentDisplay(track).region, point);
}

// The region is in the track's own coordinates, before its matrix. A track that is not active at
// this moment gives an empty region, not null; the duration of 0 asks about a single moment.
ScanRegion** trackBounds(TrackRecord& track) {
  const TimeValue now = MovieGetTime(track.movie, nullptr);
  if (!TrackIsActiveInSpan(track.self, movieOf(track).usage, now, 0)) return answerRegion(nullptr);
  return TrackGetSourceRegion(track.self, now, nullptr, false);
}

// The region from trackBounds already belongs to the caller, so it can be mapped in place. The
// test for area also keeps a null region away from the mapping.
ScanRegion** trackBoundsInMovie(TrackRecord& track) {
  ScanRegion** region = trackBounds(track);
  if (hasArea(region)) MapRegionByMatrix(&track.header.matrix, region);
  return region;
}

// The span decides between a region and an empty one. The shape itself is the one the display has
// at the movie's present time.
ScanRegion** trackSegmentRegion(TrackRecord& track, TimeValue time, TimeValue duration) {
  const bool active = TrackIsActiveInSpan(track.self, movieOf(track).usage, time, duration);
  return answerRegion(active ? presentDisplay(track).bounds : nullptr);
}

// Built afresh for the span instead of read from the stored display. It passes the movie's usage,
// which is how a scope that swaps that field decides which tracks take part.
ScanRegion** movieSegmentRegion(MovieRecord& movie, TimeValue time, TimeValue duration) {
  return MovieBuildDisplayRegion(movie.self, movie.usage, time, duration, false, false);
}

ErrorCode getDisplayMatrix(TrackRecord& track, TransformMatrix* out) {
  if (!out) return parameterError;
  // The recomputation has to run before the flag is read, since the flag tells whether fullMatrix
  // may be copied as it stands.
  if (!presentDisplay(track).matricesValid) updateMatrices(track);  // it isn't in the drawing list
  *out = track.display.fullMatrix;
  return noError;
}

// ---- Colours -----------------------------------------------------------------------------------

ErrorCode copyColors(ColorLookupTable** colors, ColorLookupTable**& copy) {
  // No colours are copied as null with noError, so a null copy alone does not mean that memory ran
  // out.
  copy = colors ? reinterpret_cast<ColorLookupTable**>(newHandleCopy(asHandle(colors))) : nullptr;
  return colors && !copy ? memoryFullError : noError;
}

// Null takes the movie's own table away. The copy is made before the old table is destroyed, so a
// failure leaves the movie as it was, and even the movie's own table may be passed in.
ErrorCode setColorTable(MovieRecord& movie, ColorLookupTable** colors) {
  ColorLookupTable** copy = nullptr;
  if (const ErrorCode error = copyColors(colors, copy)) return error;
  destroyRecord(std::exchange(movie.colorTable, copy));
  markChanged(movie);
  return noError;
}

/// Of the first description that brings its own.
ErrorCode colorsOfVideo(InstanceReference handler, ColorLookupTable*** out) {
  // One description record serves for the whole loop. The caller must pass *out as null, because
  // the loop stops as soon as it holds a table.
  const auto description = newClearedRecord<ImageDescription>();
  if (!description) return memoryFullError;
  std::int32_t count = 0;
  ErrorCode error = tellHandler(handler, MediaHandlerCountDescriptions, &count);
  for (std::int32_t index = 1; index <= count && !error && !*out; ++index) {
    error = tellHandler(handler, MediaHandlerGetDescription, index, asHandle(description));
    // The handler fills a handle whose size may differ afterwards. One shorter than the structure
    // may lack the field that is read next.
    const bool whole = bytesOf(asHandle(description)).size() >= sizeof(ImageDescription);
    if (!error && whole && (*description)->colorTableId == colorTableFollowsId)
      error = GetDescriptionColorTable(description, out);
  }
  destroyRecord(description);
  return error;
}

// The movie's own table goes before that of its first video track. copyColors sets *out to null
// when the movie has none, which is what colorsOfVideo needs. With neither, the answer is null and
// noError.
ErrorCode getColorTable(MovieRecord& movie, ColorLookupTable*** out) {
  if (!out) return parameterError;
  if (const ErrorCode error = copyColors(movie.colorTable, *out); error || *out) return error;
  const Track video = MovieFindTrackOfKind(movie.self, 1, videoMediaType, kindIsMediaType);
  return video ? colorsOfVideo((*video)->handler(), out) : noError;
}

// TrackCheckOnly has an empty body, so what reporting does around a call is the whole of that
// operation.
constexpr Implementation operations[] = {
    answering<MoviePointInMovie, pointInMovie>(),
    answering<TrackPointInTrack, pointInTrack>(),
    answering<TrackGetBoundsRegion, trackBounds>(),
    answering<TrackGetMovieBoundsRegion, trackBoundsInMovie>(),
    answering<TrackGetDisplayRegion>(
        [](TrackRecord& track) { return answerRegion(presentDisplay(track).region); }),
    answering<TrackGetVisibleDisplayRegion>([](TrackRecord& track) {
      // Unlike TrackGetDisplayRegion, this answer is also cut by the movie's clip.
      return answerRegion(presentDisplay(track).region, movieOf(track).display.clip);
    }),
    answering<TrackGetSegmentDisplayRegion, trackSegmentRegion>(),
    answering<MovieGetSegmentDisplayRegion, movieSegmentRegion>(),
    answering<MovieGetDisplayRegion>(
        [](MovieRecord& movie) { return answerRegion(presentDisplay(movie).bounds); }),
    answering<MovieGetBoundsRegion>(
        [](MovieRecord& movie) { return answerRegion(presentDisplay(movie).movieBounds); }),
    answering<MovieGetNaturalBox>(
        [](MovieRecord& movie, Rectangle* out) { giveOut(out, presentDisplay(movie).naturalBox); }),
    reporting<TrackGetDisplayMatrix, getDisplayMatrix>(),
    reporting<MovieSetColorTable, setColorTable>(),
    reporting<MovieGetColorTable, getColorTable>(),
    reporting<TrackCheckOnly>([](TrackRecord&) {}),
};
const OperationList queryOperations{operations};

}  // namespace
}  // namespace lumenfold
