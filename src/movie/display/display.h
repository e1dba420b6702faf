// What the movie layer's folders need of its display beyond the public operations.
#pragma once

#include <lumenfold/movie_clients.h>
#include <lumenfold/movie_display.h>

#include <optional>

#include "drawing/colors/colors.h"
#include "drawing/ports/ports.h"
#include "movie/core/records.h"
#include "movie/display/regions.h"

namespace lumenfold {

inline bool hasFlags(const TrackRecord& track, std::uint32_t flags) {
  return (track.header.versionAndFlags & flags) == flags;
}

/// What the movie covers must be worked out again, and so must its box.
inline void markShapeStale(MovieRecord& movie) {
  movie.display.recompute = true;
  movie.display.boxValid = false;
}
/// Null for none; a lack of memory is reported.
inline ScanRegion** copyOfRegion(ScanRegion** region) {
  ScanRegion** copy = nullptr;
  RegionCopyToNew(region, &copy);
  return copy;
}

void markGeometryStale(TrackRecord& track);

void rebuildDrawingList(MovieRecord& movie);
void recomputeDisplay(MovieRecord& movie, TimeValue time = currentMovieTime);
/// Whether the regions are those of the movie's time.
bool displayIsCurrent(MovieRecord& movie);
void updateMatrices(TrackRecord& track);
Rectangle currentBox(MovieRecord& movie);
void disposeDisplay(MovieRecord& movie);

/// The movie's buffer for a track that goes through it, else the movie's port.
DrawingDestination sharedDestination(const TrackRecord& track);
void assignDrawingPorts(MovieRecord& movie);
ErrorCode assignDrawingPort(TrackRecord& track);
void sendGeometry(TrackRecord& track, bool matrix, bool region);

/// Makes a port current, drawing black on white, for a scope. No port, or one that has gone:
/// nothing changes.
class PlainDrawingScope {
 public:
  explicit PlainDrawingScope(DrawingDestination to);

 private:
  CurrentPortScope port_;
  std::optional<BlackOnWhiteScope> colors_;
};

/// Erases part of the current port in the movie's way: with its procedure, or its background.
/// Nothing outside `within` changes.
ErrorCode eraseForMovie(MovieRecord& movie, ScanRegion** region, ScanRegion** within);

/// Other tracks take part from now on, in another play segment, and their handlers are told.
void changeUsage(MovieRecord& movie, std::uint16_t usage, TimeValue start, TimeValue duration);

}  // namespace lumenfold
