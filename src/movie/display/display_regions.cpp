// What a movie covers at a time, and which part of it each track has: front to back, a track gets
// what the opaque ones before it have left.

#include <lumenfold/movie_editing.h>
#include <lumenfold/movies.h>
#include <lumenfold/track_references.h>
#include <lumenfold/tracks.h>

#include "frame/math/fixed_math.h"
#include "frame/math/rescaling.h"
#include "imagecompression/transfers/source_pixels.h"
#include "imagecompression/transfers/transfers.h"
#include "movie/core/record_operations.h"
#include "movie/core/telling_handlers.h"
#include "movie/display/display.h"

namespace lumenfold {
namespace {

// The first matrix acts first. Doubling followed by a move of 10 takes 3 to 16; the other way
// round it would be 26.
TransformMatrix followedBy(TransformMatrix first, const TransformMatrix& second) {
  MultiplyMatrices(&second, &first);
  return first;
}

Region mapped(Region region, const TransformMatrix& matrix) {
  // An empty or null region comes back as it is. The region is taken over, so a caller that needs
  // the original passes a copy.
  if (hasArea(region)) MapRegionByMatrix(&matrix, region);
  return region;
}

Rectangle mapped(Rectangle box, const TransformMatrix& matrix) {
  MapShortRect(&matrix, &box, nullptr);
  return box;
}

Rectangle boxAroundMappedCorners(const Rectangle& box, const TransformMatrix& matrix) {
  const FixedPoint left = toFixed(box.left), top = toFixed(box.top), right = toFixed(box.right),
                   bottom = toFixed(box.bottom);
  // All four corners are needed because turning may make any of them the outermost. A box 100 wide
  // and 50 high, turned by a quarter about its top left corner, may reach from -50 to 0 across and
  // from 0 to 100 down.
  FixedPointXY corners[] = {{left, top}, {right, top}, {right, bottom}, {left, bottom}};
  MapFixedPoints(&matrix, corners, 4);
  const auto [leftmost, rightmost] = std::ranges::minmax(corners, {}, &FixedPointXY::x);
  const auto [topmost, lowest] = std::ranges::minmax(corners, {}, &FixedPointXY::y);
  return {fixedToShortRounded(topmost.y), fixedToShortRounded(leftmost.x),
          fixedToShortRounded(lowest.y), fixedToShortRounded(rightmost.x)};
}

void settleReferences(MovieRecord& movie) {
  if (movie.tracksChanged) MovieNotifyReferencesChanged(movie.self);
}

/// In the track's own space.
struct Source {
  Region region;
  Rectangle box = {};
};

Source sourceOf(TrackRecord& track, TimeValue time, bool shaped) {
  Source source;
  // A track without size, or one that uses other tracks, gets an empty box and an empty region. A
  // null region is different: it means that memory was short.
  if (track.hasSize() && !track.display.usesOtherTracks)
    source.box = {0, 0, fixedToShortRounded(track.header.height),
                  fixedToShortRounded(track.header.width)};
  source.region = Region::of(source.box);
  if (!source.region) return source;
  const bool asks = shaped && !movieOf(track).display.suppressMediaQueries;
  // -1 stands for not asking at all. A negative answer from the mapping has the same effect: the
  // handler isn't asked, and the whole box remains.
  if (const TimeValue mediaTime = asks ? TrackMapToMediaTime(time, track.self) : -1;
      mediaTime >= 0) {
    // The handler finds the box in the region and may change it. The result is cut to the box
    // again, so it can't claim pixels outside the track.
    tellHandler(track.handler(), MediaHandlerGetSourceRegion, source.region, mediaTime);
    IntersectRegions(source.region, Region::of(source.box), source.region);
  }
  if (track.clip) {
    IntersectRegions(source.region, track.clip, source.region);
    source.box = intersection(source.box, boxOf(track.clip));
  }
  return source;
}

bool isActiveInSpan(TrackRecord& track, std::uint16_t usage, TimeValue time, TimeValue duration) {
  if (!hasFlags(track, usage)) return false;
  const MovieRecord& movie = movieOf(track);
  if (time == currentMovieTime) time = MovieGetTime(movie.self, nullptr);
  TimeValue end = endOfSpan(time, duration);
  // In a movie with a play segment only the part of the span within the segment counts.
  if (movie.segment.isSet()) {
    time = std::max(time, movie.segment.start);
    end = std::min(end, movie.segment.end);
  }
  const TimeValue length = track.header.duration;
  // At the very end of a track only one that lasts as long as its movie is still active, so the
  // last image stays when a movie stops. In a movie of 600, a track of 600 is active at 600, but
  // one of 300 isn't at 300.
  if (length <= 0 || time > length || (time == length && length != movie.header.duration) ||
      end < 0)
    return false;
  // No edit begins at the track's length, so that time is looked up one unit earlier, in the last
  // edit.
  const std::int32_t first = TrackGetEditIndexAtTime(track.self, std::clamp(time, 0, length - 1));
  // The end doesn't belong to the span: for an end of 150 the edit at 149 is the last. A span
  // without length looks up its one time.
  const std::int32_t last =
      TrackGetEditIndexAtTime(track.self, std::min(end != time ? end - 1 : end, length - 1));
  // Edit numbers start at 1. From 2 to 3, the elements at 1 and 2 are looked at. One edit that
  // isn't empty is enough.
  return first >= 1 && first <= last &&
         std::any_of(track.edits.begin() + (first - 1), track.edits.begin() + last,
                     [](const EditEntry& edit) { return !isEmpty(edit); });
}

/// What a track draws of its region: a turned image leaves out some pixels at its edges.
Region drawnPixels(const TrackRecord& track, Region region, const TransformMatrix& matrix) {
  const int kind = ClassifyMatrix(&matrix);
  Region drawn = Region::empty();
  // Matrices below linearKind lose no pixels at the edges. Without memory the whole region is
  // returned too, which claims rather too much than too little.
  if (kind < linearKind || !hasArea(region) || !drawn) return region;
  const Rectangle image = {0, 0, fixedToShortRounded(track.header.height),
                           fixedToShortRounded(track.header.width)};
  const Rectangle part = boxOf(region);
  const SourcePixels pixels(matrix, kind, image, seenFrom(image, image), part);
  const auto parts = regionsOfTurnedImage(pixels, part);
  if (parts.empty()) return region;  // without memory
  for (const auto& each : parts) {
    IntersectRegions(each.get(), region, each.get());
    UnionRegions(drawn, each.get(), drawn);
    // A part has pixels but the union has none, so the union has failed. `region` itself is still
    // whole, because the intersections were written into the parts.
    if (!hasArea(drawn) && !RegionIsEmpty(each.get())) return region;  // too complex
  }
  return drawn;
}

// `store` writes the results into the movie and its tracks; without it they are only worked out.
// `shaped` asks the media handlers for their regions and uses their matrices as well.
struct Question {
  std::uint16_t usage;
  TimeValue time, duration;
  bool store, shaped;
};

// Works out one answer and is then used up, since compute moves its regions out. The whole area is
// measured first, because each track is cut to it. Then the tracks are placed from front to back;
// this order matters, as each one takes from covered_ what those before it have hidden and adds
// its own part.
class DisplayLayout {
 public:
  DisplayLayout(MovieRecord& movie, const Question& question)
      : movie_(movie),
        asked_(question),
        frontToBack_(movie.display.drawingList.rbegin(), movie.display.drawingList.rend()) {
    // An empty box at the movie's offset, so that a movie without visible tracks still has a
    // place.
    const std::int16_t left = fixedToShortRounded(movie.header.matrix.m[2][0]);
    const std::int16_t top = fixedToShortRounded(movie.header.matrix.m[2][1]);
    box_ = {top, left, top, left};
  }

  /// As far as memory lasts; null when it is to be stored and isn't complete.
  Region compute() {
    // The first failure ends the work.
    bool complete = movieBounds_ && wholeArea_ && covered_ && shown_ && measureWholeArea();
    for (std::size_t i = 0; complete && i < frontToBack_.size(); ++i) complete = place(i);
    if (!complete) reportMovieError(memoryFullError);
    if (asked_.store) {
      // Boxes from an incomplete layout would be too small, so the old ones stay. The regions
      // below are replaced in either case.
      if (complete && !movie_.display.boxValid) storeBoxes();
      replaceRegion(movie_.display.movieBounds, std::move(movieBounds_));
      replaceRegion(movie_.composition.region, std::move(composed_));
    }
    return complete || !asked_.store ? std::move(shown_) : Region();
  }

 private:
  /// What the tracks cover at any time, within the movie's stored clip.
  bool measureWholeArea() {
    for (const Track each : frontToBack_) {
      TrackRecord& track = **each;
      // A track must be enabled and also belong to the usage asked for; hasFlags wants both.
      if (!hasFlags(track, asked_.usage | trackEnabled) || !track.hasSize() ||
          track.display.usesOtherTracks)
        continue;
      const Region source = sourceOf(track, asked_.time, false).region;
      const TransformMatrix matrix = followedBy(track.header.matrix, movie_.header.matrix);
      // Two copies, because each mapping uses up its region: one with the track's matrix alone,
      // one with the movie's as well.
      const Region inMovie = mapped(Region::copyOf(source), track.header.matrix);
      const Region inPort = mapped(Region::copyOf(source), matrix);
      if (!inMovie || !inPort) return false;
      UnionRegions(movieBounds_, inMovie, movieBounds_);
      UnionRegions(wholeArea_, inPort, wholeArea_);
      if (hasArea(source))
        enlarge(wholeBox_, ClassifyMatrix(&matrix) < linearKind
                               ? boxOf(inPort)
                               : boxAroundMappedCorners(boxOf(source), matrix));
    }
    if (!movie_.storedClip) return true;
    // The stored clip is in the movie's space, so it is mapped to the port before it cuts the area
    // and its box. movieBounds_ isn't cut.
    const Region clip = mapped(Region::copyOf(movie_.storedClip), movie_.header.matrix);
    if (!clip) return false;
    IntersectRegions(wholeArea_, clip, wholeArea_);
    wholeBox_ = intersection(wholeBox_, boxOf(wholeArea_));
    return true;
  }

  bool place(std::size_t index) {
    TrackRecord& track = **frontToBack_[index];
    TrackDisplay& display = track.display;
    // The old region goes before the new one is made. The bounds stay as long as they are marked
    // valid, since they don't depend on the time.
    if (asked_.store) replaceRegion(display.region);
    if (asked_.store && !display.boundsValid) replaceRegion(display.bounds);
    // Must come before the choice of a matrix, as it brings both up to date.
    updateMatrices(track);
    const TransformMatrix& matrix = asked_.shaped ? display.fullMatrix : display.matrix;
    auto [region, box] = sourceOf(track, asked_.time, asked_.shaped);
    if (!region) return false;
    // Also for a track that isn't active now: its bounds and its share of the boxes hold for the
    // whole movie.
    if (asked_.store && !isEmpty(box)) storeBounds(track, box, matrix);
    if (!isEmpty(box) &&
        isActiveInSpan(track, asked_.usage | trackEnabled, asked_.time, asked_.duration))
      region = show(track, mapped(std::move(region), matrix), matrix);
    else
      SetRegionEmpty(region);

    if (!asked_.store) return true;
    // Stored before the way is chosen, because chooseWayToPort compares it with the regions of the
    // tracks in front.
    display.region = region.release();
    chooseWayToPort(index);
    return true;
  }

  void storeBounds(TrackRecord& track, const Rectangle& box, const TransformMatrix& matrix) {
    TrackDisplay& display = track.display;
    // Marked valid only if the region could be made, so a lack of memory is made good at a later
    // turn.
    if (!display.boundsValid) {
      const Region whole = mapped(sourceOf(track, asked_.time, false).region, matrix);
      replaceRegion(display.bounds, Region::clipped(whole, wholeArea_));
      display.boundsValid = display.bounds != nullptr;
    }
    enlarge(naturalBox_, mapped(box, track.header.matrix));
    enlarge(box_, mapped(box, display.matrix));
  }

  Region show(const TrackRecord& track, Region region, const TransformMatrix& matrix) {
    const TrackDisplay& display = track.display;
    // If an opaque track in front covers 0 to 100 and this one reaches from 0 to 200, only 100 to
    // 200 is left to it.
    SubtractRegions(region, covered_, region);
    IntersectRegions(region, wholeArea_, region);
    // The frame of a picture, for one, is the whole box.
    if (asked_.store) region = drawnPixels(track, std::move(region), matrix);
    // The first track that isn't opaque and has something to show creates the region. As long as
    // it is null, every track goes directly to the port.
    if (!display.opaque && hasArea(region) && !composed_) composed_ = Region::empty();
    // Only what an opaque track really draws in the movie's port hides the tracks behind. Edge
    // pixels that a turned image leaves out stay free for them, and a track with its own port
    // hides nothing.
    if (display.opaque && !display.seeThrough && !display.own.port)
      UnionRegions(covered_, region, covered_);
    UnionRegions(shown_, region, shown_);
    return region;
  }

  /// A track is composed when it isn't opaque, or lies behind one that isn't.
  void chooseWayToPort(std::size_t index) {
    TrackDisplay& display = (*frontToBack_[index])->display;
    const auto blendsWithIt = [&](Track other) {
      return !(*other)->display.opaque && meet((*other)->display.region, display.region);
    };
    // The span includes the track itself, so one that isn't opaque meets its own region and is
    // composed. Tracks further back aren't looked at; they still have to be placed.
    const bool direct =
        !composed_ || std::ranges::none_of(std::span(frontToBack_).first(index + 1), blendsWithIt);
    // The composed region loses what this track draws directly, so that moving the buffer to the
    // port doesn't paint over it.
    if (composed_ && direct) SubtractRegions(composed_, display.region, composed_);
    if (!direct) UnionRegions(composed_, display.region, composed_);
    // Only a change between buffer and port is marked.
    if (std::exchange(display.direct, direct) != direct)
      display.portChanged = movie_.display.portsChanged = true;
  }

  void storeBoxes() {
    MovieDisplay& display = movie_.display;
    // An empty box is kept as it is, for the sake of its corner.
    display.box = isEmpty(box_) ? box_ : intersection(box_, wholeBox_);
    const bool clipped = movie_.storedClip && !isEmpty(naturalBox_);
    display.naturalBox =
        clipped ? intersection(naturalBox_, boxOf(movie_.storedClip)) : naturalBox_;
    display.boxValid = true;
  }

  MovieRecord& movie_;
  const Question asked_;
  const std::vector<Track> frontToBack_;
  Region movieBounds_ = Region::empty();  // in the movie's space; the others are in the port's
  Region wholeArea_ = Region::empty();
  Region covered_ = Region::empty();  // by opaque tracks in the movie's port so far
  Region shown_ = Region::empty();
  Region composed_;  // none until a track needs it
  Rectangle wholeBox_ = {}, box_, naturalBox_ = {};
};

// ---- Operations --------------------------------------------------------------------------------

ScanRegion** computeRegion(MovieRecord& movie, std::uint16_t usage, TimeValue time,
                           TimeValue duration, bool store, bool shaped) {
  settleReferences(movie);
  return DisplayLayout(movie, {usage, time, duration, store, shaped}).compute().release();
}

ScanRegion** buildRegion(MovieRecord& movie, std::uint16_t usage, TimeValue time,
                         TimeValue duration, bool store, bool shaped) {
  ScanRegion** region = computeRegion(movie, usage, time, duration, store, shaped);
  // When stored, the region belongs to the movie and the result is only a view of it; otherwise
  // the caller must dispose of it.
  if (store) replaceRegion(movie.display.bounds, Region(region));
  return region;
}

/// What was drawn waits to be erased; what became visible since the last turn never was.
void clipDisplayRegion(MovieRecord& movie) {
  MovieDisplay& display = movie.display;
  // The old visible region is handed over whole, and the swap leaves `visible` null to be filled
  // below. An update that already waits is kept. The mark is cleared in any case.
  if (std::exchange(display.drawn, false) && !display.pendingUpdate && hasArea(display.visible))
    std::swap(display.pendingUpdate, display.visible);
  replaceRegion(display.visible, Region::clipped(display.bounds, display.clip));
  ScanRegion** composed = movie.composition.region;
  // The composed region was worked out without the display clip, so it is cut here, in place.
  if (composed && display.clip) IntersectRegions(composed, display.clip, composed);
}

void storeRegions(MovieRecord& movie, TimeValue time) {
  // Must come first: it makes the bounds that clipDisplayRegion cuts.
  buildRegion(movie, movie.usage, time, 0, true, true);
  clipDisplayRegion(movie);
  movie.display.recompute = !movie.display.bounds;  // memory was short: the next turn tries again
}

ScanRegion** getSourceRegion(TrackRecord& track, TimeValue time, Rectangle* box, bool shaped) {
  settleReferences(movieOf(track));
  Source source = sourceOf(track, time, shaped);
  giveOut(box, source.box);
  // The caller owns the region, which is null when memory was short.
  return source.region.release();
}

constexpr Implementation operations[] = {
    answering<MovieComputeDisplayRegion, computeRegion>(),
    answering<MovieBuildDisplayRegion, buildRegion>(),
    answering<MovieClipDisplayRegion, clipDisplayRegion>(),
    answering<MovieStoreDisplayRegions, storeRegions>(),
    answering<TrackGetSourceRegion, getSourceRegion>(),
    answering<TrackIsActiveInSpan, isActiveInSpan>(),
};
const OperationList displayRegionOperations{operations};

}  // namespace

void updateMatrices(TrackRecord& track) {
  TrackDisplay& display = track.display;
  TransformMatrix ofMedia = identityMatrix;
  // The handler gets the seed of the matrix we know and may answer with another one. A different
  // seed means that its matrix has changed since.
  std::int32_t seed = display.mediaMatrixSeed;
  const bool given =
      track.handler() && MediaHandlerGetInputMatrix(track.handler(), &seed, &ofMedia) == noError;
  if (std::exchange(display.mediaMatrixSeed, seed) != seed) {
    display.matricesValid = false;
    display.resendMatrix = true;
  }
  // Marks the matrices valid and stops if they already were. After a change of the track's or the
  // movie's matrix, matricesValid must be cleared, or the old products stay in use.
  if (std::exchange(display.matricesValid, true)) return;
  display.matrix = followedBy(track.header.matrix, movieOf(track).header.matrix);
  // The media's matrix acts first, then the track's, then the movie's. Without one from the
  // handler both matrices are the same.
  display.fullMatrix = given ? followedBy(ofMedia, display.matrix) : display.matrix;
}

}  // namespace lumenfold
