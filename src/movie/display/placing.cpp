// What clients set of a movie's geometry: matrices, box, clips and layers.

#include <lumenfold/movies.h>

#include <set>

#include "frame/math/fixed_math.h"
#include "frame/memory.h"
#include "movie/core/record_operations.h"
#include "movie/display/display.h"

namespace lumenfold {
namespace {

// ---- Matrices ----------------------------------------------------------------------------------

template <typename Record>
void getMatrix(Record& record, TransformMatrix* out) {
  giveOut(out, record.header.matrix);
}

template <typename Record>
TransformMatrix* matrixPointer(Record& record) {
  // Writing through this pointer marks nothing stale. Whoever does so has to report it afterwards,
  // by the operation for changed geometry or by setting the matrix with matrixChangedInPlace.
  return &record.header.matrix;
}

const TransformMatrix& orIdentity(const TransformMatrix* matrix) {
  return matrix ? *matrix : identityMatrix;
}

// Only marks and drops what was derived from the matrix; nothing is computed until somebody asks.
// Every track is marked too, because its matrices are built on the movie's.
void movieGeometryChanged(MovieRecord& movie) {
  markShapeStale(movie);
  if (!movie.composition.needed) {
    replaceRegion(movie.display.movieBounds);
    replaceRegion(movie.display.bounds);
  }
  for (const Track track : movie.tracks) markGeometryStale(**track);
}

void setMovieMatrix(MovieRecord& movie, const TransformMatrix* matrix, std::uint16_t flags) {
  // With matrixChangedInPlace the record already holds the new matrix and the argument is ignored.
  // A comparison would find nothing to do and leave the geometry as it was.
  if (!(flags & matrixChangedInPlace)) {
    if (MatricesEqual(&orIdentity(matrix), &movie.header.matrix)) return;
    movie.header.matrix = orIdentity(matrix);
  }
  movieGeometryChanged(movie);
  if (!(flags & matrixChangeNotCounted)) markChanged(movie);
}

// Neither compares nor marks the track as changed. setTrackMatrix adds both and leaves the storing
// to this one.
void replaceTrackMatrix(TrackRecord& track, const TransformMatrix* matrix) {
  track.header.matrix = orIdentity(matrix);
  markGeometryStale(track);
}

void setTrackMatrix(TrackRecord& track, const TransformMatrix* matrix) {
  if (MatricesEqual(&orIdentity(matrix), &track.header.matrix)) return;
  replaceTrackMatrix(track, matrix);
  markChanged(track);
}

// ---- The box -----------------------------------------------------------------------------------

/// Only mirroring is kept, so that the box is exact whatever scale the movie had.
void forgetScaleAndPlace(MovieRecord& movie) {
  const TransformMatrix old = std::exchange(movie.header.matrix, identityMatrix);
  // Only the signs of the diagonal survive. A matrix that scales by -2.5 across and 3 down and
  // moves by 40 becomes -1 across, 1 down and no move.
  for (const int axis : {0, 1})
    if (old.m[axis][axis] < 0) movie.header.matrix.m[axis][axis] = -fixedOne;
  movieGeometryChanged(movie);
}

/// Each box begins with the matrix before the last one: an empty or tiny one leaves little of it.
void forgetLastBox(MovieRecord& movie) {
  MovieDisplay& display = movie.display;
  // A matrix other than the one that the last box left was set by somebody since, and becomes the
  // new start. Otherwise the start is the old one: a movie 320 wide, set to a box 0 wide and then
  // to one 640 wide, is scaled from 320 again and not from nothing.
  if (!MatricesEqual(&movie.header.matrix, &display.matrixOfBox))
    display.matrixBeforeBox = movie.header.matrix;
  movie.header.matrix = display.matrixBeforeBox;
  movieGeometryChanged(movie);
}

/// One that is turned over is empty: it doesn't mirror the movie.
ErrorCode setBox(MovieRecord& movie, const Rectangle* wanted) {
  if (!wanted) return nullRectangleError;
  const Rectangle box = *wanted;
  const int width = std::max(widthOf(box), 0), height = std::max(heightOf(box), 0);
  // A reference into the record, so what the next two calls do to the matrix shows here too.
  TransformMatrix& matrix = movie.header.matrix;
  forgetLastBox(movie);
  // A matrix of linearKind or above isn't started over, for that would keep the signs of its
  // diagonal and lose all else.
  if (ClassifyMatrix(&matrix) < linearKind) forgetScaleAndPlace(movie);
  const Rectangle old = currentBox(movie);
  // Going from 320 to 160 gives one half. An old size of 0 can't be divided by: the diagonal is
  // set to 0 and the factor is one, which leaves it so for the test further down.
  const auto scaleOf = [&](int axis, int size, int oldSize) {
    if (oldSize == 0) matrix.m[axis][axis] = 0;
    return oldSize == 0 ? fixedOne : divideFixed(size, oldSize);
  };
  const FixedPoint across = scaleOf(0, width, widthOf(old)),
                   down = scaleOf(1, height, heightOf(old));
  // Scaling about the old top left corner keeps that corner in place, so the move that follows is
  // just the difference of the corners. With old left 10 and new left 50 it is 40. The differences
  // wrap, as two far corners can lie further apart than a fixed number holds.
  ScaleMatrixAbout(&matrix, across, down, toFixed(old.left), toFixed(old.top));
  OffsetMatrix(&matrix, wrappingSubtract(toFixed(box.left), toFixed(old.left)),
               wrappingSubtract(toFixed(box.top), toFixed(old.top)));
  movieGeometryChanged(movie);

  // Only a zero on the diagonal is replaced, and any other scale stays. The geometry is marked
  // again, for asking for the bounds may have computed something from the matrix with the zero.
  if (!hasArea(Region(MovieGetBoundsRegion(movie.self)))) {  // tracks that come later must show
    for (const int axis : {0, 1})
      if (matrix.m[axis][axis] == 0) matrix.m[axis][axis] = fixedOne;
    movieGeometryChanged(movie);
  }
  // Kept last, after the zeros are replaced: the next call compares with just this matrix to see
  // whether somebody else has set one.
  movie.display.matrixOfBox = matrix;
  if (movie.choosesAlternates && movie.alternateGroupCount) MovieSelectAlternates(movie.self);
  return noError;
}

// ---- Clips -------------------------------------------------------------------------------------

void setStoredClip(MovieRecord& movie, ScanRegion** clip) {
  if (RegionsSame(movie.storedClip, clip)) return;
  // The movie keeps a copy, and the client's region remains the client's.
  replaceRegion(movie.storedClip, Region(copyOfRegion(clip)));
  markShapeStale(movie);
  // The matrices of the tracks stay valid, since a clip doesn't enter into them.
  for (const Track track : movie.tracks) (*track)->display.boundsValid = false;
  markChanged(movie);
}

/// What the new clip shuts out is no longer the movie's to erase.
void setDisplayClip(MovieRecord& movie, ScanRegion** clip) {
  MovieDisplay& display = movie.display;
  if (RegionsSame(display.clip, clip)) return;
  // Both regions are cut in place, and a null clip cuts nothing. The layout itself is only asked
  // for, by the flag below. Unlike the stored clip, this one doesn't mark the movie as changed.
  for (ScanRegion** region : {display.pendingUpdate, display.visible})
    if (region && clip) IntersectRegions(region, clip, region);
  replaceRegion(display.clip, Region(copyOfRegion(clip)));
  display.recompute = true;
}

// ---- Layers ------------------------------------------------------------------------------------

void setLayer(TrackRecord& track, std::int16_t layer) {
  // The new layer is stored in any case; the drawing list is rebuilt only if it differs from the
  // old one.
  if (std::exchange(track.header.layer, layer) == layer) return;
  rebuildDrawingList(movieOf(track));
  markChanged(track);
}

/// From the back to the front.
std::set<std::int16_t, std::greater<>> layersOf(const MovieRecord& movie) {
  std::set<std::int16_t, std::greater<>> layers;
  for (const Track track : movie.tracks) layers.insert((*track)->header.layer);
  return layers;
}

void getLayerRange(MovieRecord& movie, std::int16_t* smallest, std::int16_t* largest) {
  const auto layers = layersOf(movie);
  // Without tracks the range is turned over, the smallest being above the largest, which no movie
  // with tracks can give.
  giveOut(smallest, layers.empty() ? std::int16_t{INT16_MAX} : *layers.rbegin());
  giveOut(largest, layers.empty() ? std::int16_t{INT16_MIN} : *layers.begin());
}

// Moves the layers of the source in front of all of the destination's, in their old order. Source
// layers 5, 2 and 0 and a destination whose front is 1 give 5 to 0, 2 to -1 and 0 to -2. If the
// destination's front is above 5, all of the source is in front already, and null says that no
// table is needed.
Handle makeLayerShiftTable(MovieRecord& source, Movie destination) {
  if (!destination) reportNull(destination);
  if (!destination || source.tracks.empty() || (*destination)->tracks.empty()) return nullptr;
  const auto layers = layersOf(source);
  int front = *layersOf(**destination).rbegin();
  if (front > *layers.begin()) return nullptr;
  // One element, the count; the pairs of old and new layer follow it. The counting down is done in
  // int and held at INT16_MIN, so layers that would go below share that one instead of wrapping
  // round to the back.
  std::vector<std::int16_t> table{static_cast<std::int16_t>(layers.size())};
  for (const std::int16_t layer : layers)
    table.insert(table.end(), {layer, static_cast<std::int16_t>(std::max(--front, INT16_MIN))});
  Handle handle = nullptr;
  reportMovieError(NewHandleFromBytes(table.data(), &handle,
                                      static_cast<std::int32_t>(std::span(table).size_bytes())));
  return handle;
}

std::int16_t lookUpLayer(Handle table, std::int16_t layer) {
  const std::span bytes = bytesOf(table);
  const std::span words(reinterpret_cast<const std::int16_t*>(bytes.data()),
                        bytes.size() / sizeof layer);
  // Pair n is at words 2n-1 and 2n. In the table 2, 5, 0, 2, -1 layer 2 is found at word 3 and
  // gives -1. The size is tested before the count is read, so an empty table reads nothing, and a
  // count that is too large ends with the bytes. A layer that isn't listed stays as it is.
  for (std::size_t pair = 1;
       2 * pair < words.size() && pair <= static_cast<std::uint16_t>(words[0]); ++pair)
    if (words[2 * pair - 1] == layer) return words[2 * pair];
  return layer;
}

constexpr Implementation operations[] = {
    answering<MovieGetMatrix, getMatrix<MovieRecord>>(),
    answering<MovieMatrixPointer, matrixPointer<MovieRecord>>(),
    answering<MovieSetMatrix>([](MovieRecord& movie, const TransformMatrix* matrix) {
      setMovieMatrix(movie, matrix, 0);
    }),
    answering<MovieSetMatrixWithFlags, setMovieMatrix>(),
    answering<MovieGeometryChanged, movieGeometryChanged>(),
    answering<TrackGetMatrix, getMatrix<TrackRecord>>(),
    answering<TrackMatrixPointer, matrixPointer<TrackRecord>>(),
    answering<TrackSetMatrix, setTrackMatrix>(),
    answering<TrackReplaceMatrix, replaceTrackMatrix>(),
    answering<TrackGeometryChanged, markGeometryStale>(),
    answering<MovieGetBox>(
        [](MovieRecord& movie, Rectangle* out) { giveOut(out, currentBox(movie)); }),
    reporting<MovieSetBox, setBox>(),
    answering<MovieGetStoredClip>(
        [](MovieRecord& movie) { return copyOfRegion(movie.storedClip); }),
    answering<MovieSetStoredClip, setStoredClip>(),
    answering<MovieGetDisplayClipRegion>(
        [](MovieRecord& movie) { return copyOfRegion(movie.display.clip); }),
    answering<MovieSetDisplayClipRegion, setDisplayClip>(),
    answering<TrackGetLayer>([](TrackRecord& track) { return track.header.layer; }),
    answering<TrackSetLayer, setLayer>(),
    answering<MovieGetLayerRange, getLayerRange>(),
    answering<MovieMakeLayerShiftTable, makeLayerShiftTable>(),
    implements<LayerShiftTableLookup, lookUpLayer>(),
};
const OperationList placingOperations{operations};

}  // namespace

void markGeometryStale(TrackRecord& track) {
  track.display.boundsValid = track.display.matricesValid = false;
  // Stays set until sendGeometry has given the handler the new matrix.
  track.display.resendMatrix = true;
  markShapeStale(movieOf(track));
}

// The box is computed only when needed, so this call can set off a whole new layout of the movie.
Rectangle currentBox(MovieRecord& movie) {
  if (!movie.display.boxValid) {
    movie.display.recompute = true;
    recomputeDisplay(movie);
  }
  return movie.display.box;
}

}  // namespace lumenfold
