// One moment of a movie: its poster in its port, or any time in a picture.

#include <lumenfold/movie_editing.h>
#include <lumenfold/movie_searches.h>
#include <lumenfold/movies.h>
#include <lumenfold/tracks.h>

#include "frame/math/fixed_math.h"
#include "movie/core/record_handles.h"
#include "movie/core/record_operations.h"
#include "movie/core/telling_handlers.h"
#include "movie/display/display.h"

namespace lumenfold {
namespace {

// ---- The poster --------------------------------------------------------------------------------

/// The tracks of the poster take part for a scope that plays nothing, so no handler is told.
class PosterTracksScope {
 public:
  // The usage field is set directly, not through changeUsage, which would tell the handlers and
  // set the play segment.
  explicit PosterTracksScope(MovieRecord& movie)
      : movie_(movie), usage_(std::exchange(movie.usage, trackInPoster)) {
    // The drawing list is chosen by the movie's usage, so it must be built again after the swap.
    rebuildDrawingList(movie);
  }
  // The old usage must be back before the list is rebuilt, or the list would keep the tracks of
  // the poster.
  ~PosterTracksScope() {
    movie_.usage = usage_;
    rebuildDrawingList(movie_);
  }
  // A copy would put the old usage back a second time when it ends.
  PosterTracksScope(const PosterTracksScope&) = delete;

 private:
  MovieRecord& movie_;
  const std::uint16_t usage_;
};

/// A poster or a picture shows any time of the movie, also one that its play segment leaves out.
template <typename Ask>
Region regardlessOfSegment(MovieRecord& movie, Ask ask) {
  // The field is swapped directly and put back as soon as the answer is there, so the segment is
  // gone just while ask runs.
  const PlaySegment segment = std::exchange(movie.segment, {});
  Region region(ask());
  movie.segment = segment;
  return region;
}

// A box that was given wins. Otherwise the box is that of the region which the poster's tracks
// cover at the poster time, and it is empty when there is no such region.
void getPosterBox(MovieRecord& movie, Rectangle* out) {
  if (movie.display.posterBoxGiven) return giveOut(out, movie.display.posterBox);
  const PosterTracksScope poster(movie);
  giveOut(out, boxOf(regardlessOfSegment(movie, [&] {
            return MovieGetSegmentDisplayRegion(movie.self, movie.header.posterTime, 0);
          })));
}

ErrorCode setPosterBox(MovieRecord& movie, const Rectangle* box) {
  if (!box) return nullRectangleError;
  movie.display.posterBox = *box;
  movie.display.posterBoxGiven = true;
  return noError;
}

// Scaling about the top left corner leaves that corner in place, so the offset is the plain
// difference of the corners. From left 10 and width 100 to left 30 and width 200, the matrix
// scales by 2 about 10 and then moves by 20.
void moveIntoPosterBox(MovieRecord& movie) {
  const Rectangle from = currentBox(movie), to = movie.display.posterBox;
  // An empty box has no width or height to divide by.
  if (isEmpty(from)) return;
  TransformMatrix& matrix = movie.header.matrix;
  ScaleMatrixAbout(&matrix, divideFixed(widthOf(to), widthOf(from)),
                   divideFixed(heightOf(to), heightOf(from)), toFixed(from.left),
                   toFixed(from.top));
  OffsetMatrix(&matrix, wrappingSubtract(toFixed(to.left), toFixed(from.left)),
               wrappingSubtract(toFixed(to.top), toFixed(from.top)));
  // The matrix was edited in place, so none is passed. The change is not counted, as showPoster
  // puts the old matrix back.
  MovieSetMatrixWithFlags(movie.self, nullptr, matrixChangedInPlace | matrixChangeNotCounted);
}

// The movie is borrowed: its state is saved, it is switched to the poster and drawn once, and then
// everything is put back. The rate is read before the stop, and the time after it, when the movie
// no longer runs on.
void showPoster(MovieRecord& movie) {
  const Movie self = movie.self;
  const std::uint16_t usage = movie.usage;
  const FixedPoint rate = movie.rate;
  MovieStop(self);
  const TimeValue time = MovieGetTime(self, nullptr);
  const PlaySegment segment = movie.segment;
  const TransformMatrix matrix = movie.header.matrix;
  changeUsage(movie, trackInPoster, -1, 0);
  MovieSetTimeValue(self, movie.header.posterTime);
  if (movie.display.posterBoxGiven) moveIntoPosterBox(movie);
  // Serving the movie can run code that disposes of it. Then the reference is no longer valid and
  // there is nothing left to restore.
  const MovieWatch watched(movie);
  TaskMovies(self, 0);
  if (!watched.alive()) return;

  // changeUsage takes a duration while the segment stores its end: 600 to 900 is passed as 600 and
  // 300.
  changeUsage(movie, usage, segment.start, segment.end - segment.start);
  MovieSetTimeValue(self, time);
  MovieSetRate(self, rate);
  MovieSetMatrixWithFlags(self, &matrix, matrixChangeNotCounted);
}

// ---- Pictures ----------------------------------------------------------------------------------

void closePort(MoviePictureCapture& capture) {
  // Serves both a recording that failed to begin and one that ends. The port is released before
  // the saved one becomes current again.
  ReleaseColorDrawingPort(&capture.port);
  setThreadCurrentPort(capture.savedPort);
}

/// The movie is active and has no play segment while the picture is recorded.
bool beginRecording(MoviePictureCapture& capture, MovieRecord& movie, const Rectangle& bounds) {
  // The assignment also clears the picture, so the test below catches a port that failed as well
  // as a recording that did not start.
  capture = {.savedPort = threadCurrentPort(),
             .movie = movie.self,
             .savedMatrix = movie.header.matrix,
             .savedSegmentStart = movie.segment.start,
             .savedSegmentEnd = movie.segment.end,
             .wasActive = movie.active,
             .wasCapturing = movie.display.capturing};
  DrawingPort& port = capture.port;
  InitializeColorDrawingPort(&port);
  if (!GetDrawingError()) {
    ClipPortToRect(&bounds);
    CopyRegion(port.clipRegion, port.visibleRegion);
    port.portRect = (*port.color.map)->bounds = bounds;
    capture.picture = BeginPictureRecording(&bounds);
  }
  // Nothing in the movie has changed yet, so closing the port undoes enough.
  if (!capture.picture) {
    closePort(capture);
    reportMovieError(memoryFullError);
    return false;
  }
  // From here on endCapture must follow, as it puts these fields back. Rebuilding the drawing list
  // is left to the caller.
  movie.display.capturing = true;
  movie.segment = {};
  MovieSetActive(movie.self, true);
  return true;
}

bool beginCapture(MoviePictureCapture* capture, Movie given, TimeValue time) {
  if (!given || !capture) {
    reportMovieError(given ? parameterError : invalidMovieError);
    return false;
  }
  MovieRecord& movie = **given;
  // The region is worked out before the recording begins. If there is none, the movie's current
  // box bounds the picture.
  const Region shown =
      regardlessOfSegment(movie, [=] { return MovieGetSegmentDisplayRegion(given, time, 0); });
  const bool began = beginRecording(*capture, movie, shown ? boxOf(shown) : currentBox(movie));
  if (began && shown) SetPortClipRegion(shown);
  rebuildDrawingList(movie);
  return began;
}

// The picture is taken out of the capture at the end, so a second call finds none and answers null
// without touching the movie.
RecordedPicture** endCapture(MoviePictureCapture* capture) {
  if (!capture || !capture->picture) return nullptr;
  constexpr Rectangle nothing = {};
  // Another port may have become current since the recording began.
  SetCurrentPort(&capture->port);
  ClipPortToRect(&nothing);
  EndPictureRecording();
  closePort(*capture);
  MovieRecord& movie = **capture->movie;
  movie.segment = {capture->savedSegmentStart, capture->savedSegmentEnd};
  MovieSetActive(movie.self, capture->wasActive);
  MovieSetMatrixWithFlags(movie.self, &capture->savedMatrix, matrixChangeNotCounted);
  rebuildDrawingList(movie);
  // The former value is restored instead of false, so a capture within another leaves the outer
  // one marked as capturing.
  movie.display.capturing = capture->wasCapturing;
  return std::exchange(capture->picture, nullptr);
}

/// Into the current port.
ErrorCode drawTrack(TrackRecord& track, TimeValue time, std::uint32_t flags) {
  TrackDisplay& display = track.display;
  // A track with nothing to contribute is no failure, and the picture goes on without it.
  if (!track.handler() || !hasFlags(track, flags) || display.seeThrough) return noError;
  MovieRecord& movie = movieOf(track);
  const ScaledTime movieTime{time, movie.header.timeScale, movie.timeBase};
  if (!TrackIsActiveInSpan(track.self, static_cast<std::uint16_t>(flags | trackEnabled), time, 0)) {
    // A track that uses others is told to draw even when it is not active, with -1 in place of a
    // media time.
    if (display.usesOtherTracks)
      tellHandler(track.handler(), MediaHandlerDrawNow, 0, -1, &movieTime);
    return noError;
  }
  // This mapping answers -1 outside the play segment, so a time beyond it can be drawn just
  // because the capture has taken the segment away.
  const TimeValue mediaTime = TrackMapToMediaTime(time, track.self);
  if (std::exchange(display.portChanged, false)) assignDrawingPort(track);
  if (mediaTime < 0 || !(track.hasSize() || display.usesOtherTracks)) return noError;

  // Invalidating beforehand makes the handler draw its whole area into the picture. Doing it again
  // afterwards makes it draw in full the next time, since this drawing went elsewhere.
  const Region everything = Region::of(wideOpenRectangle);
  tellHandler(track.handler(), MediaHandlerInvalidate, everything);
  // The display is made for the time of the picture before the geometry is sent, so that the
  // handler gets the shape of that moment.
  recomputeDisplay(movie, time);
  sendGeometry(track, true, true);
  if (display.clipError) return display.clipError;
  const ErrorCode error =
      tellHandler(track.handler(), MediaHandlerDrawNow, 0, mediaTime, &movieTime);
  tellHandler(track.handler(), MediaHandlerInvalidate, everything);
  return error;
}

ErrorCode drawIntoPicture(TrackRecord& track, const TrackPictureRequest* request) {
  return request ? drawTrack(track, request->time, request->trackFlags) : parameterError;
}

// The list is taken by value: rebuildDrawingList clears the movie's own vector, which can happen
// while tracks draw and does happen in endCapture.
RecordedPicture** recordTracks(MoviePictureCapture& capture, const std::vector<Track> tracks,
                               TimeValue time, std::uint32_t flags) {
  ErrorCode error = noError;
  for (const Track track : tracks)
    if (!error) error = drawTrack(**track, time, flags);
  // The capture is ended after an error too, because this is what restores the movie. The
  // incomplete picture is then disposed of.
  RecordedPicture** picture = endCapture(&capture);
  if (!error) return picture;
  DisposePicture(picture);
  reportMovieError(error);
  return nullptr;
}

/// At its end a movie or a track shows its last moment.
TimeValue shownAt(TimeValue time, TimeValue duration) {
  // With a duration of 600, time 600 becomes 599. A movie without length stays at 0.
  return time == duration && time > 0 ? time - 1 : time;
}

RecordedPicture** moviePicture(MovieRecord& movie, TimeValue time, std::uint32_t flags) {
  time = shownAt(time, movie.header.duration);
  MoviePictureCapture capture;
  if (!beginCapture(&capture, movie.self, time)) return nullptr;
  return recordTracks(capture, movie.display.drawingList, time, flags);
}

// The scope outlasts the capture, so the list that endCapture rebuilds is still the poster's; the
// scope then rebuilds it for the old usage.
RecordedPicture** posterPicture(MovieRecord& movie) {
  const PosterTracksScope poster(movie);
  return moviePicture(movie, movie.header.posterTime, trackInPoster);
}

// This uses beginRecording directly, as beginCapture would take the bounds of the whole movie
// instead of the track's.
RecordedPicture** enabledTrackPicture(TrackRecord& track, TimeValue time) {
  MovieRecord& movie = movieOf(track);
  const Rectangle bounds = boxOf(regardlessOfSegment(
      movie, [&] { return TrackGetSegmentDisplayRegion(track.self, time, 0); }));
  MoviePictureCapture capture;
  if (!beginRecording(capture, movie, bounds)) return nullptr;
  rebuildDrawingList(movie);
  std::vector<Track> tracks = movie.display.drawingList;
  // Of the other tracks, those that use other tracks stay. The track itself is taken out and
  // appended, so it is drawn once and last.
  std::erase_if(
      tracks, [&](Track each) { return each == track.self || !(*each)->display.usesOtherTracks; });
  tracks.push_back(track.self);
  return recordTracks(capture, tracks, time, 0);
}

RecordedPicture** trackPicture(TrackRecord& track, TimeValue time) {
  if (time < 0 || time > track.header.duration) {
    reportMovieError(invalidTimeError);
    return nullptr;
  }
  // The drawing list and the test for activity leave out disabled tracks, so the track is enabled
  // for a while. The old bit returns even if the picture failed, and the mask keeps other flags
  // untouched.
  const std::uint32_t wasEnabled = track.header.versionAndFlags & trackEnabled;
  TrackSetFlags(track.self, withoutCountingChange | trackEnabled, trackEnabled);
  RecordedPicture** picture = enabledTrackPicture(track, shownAt(time, track.header.duration));
  TrackSetFlags(track.self, withoutCountingChange | wasEnabled, trackEnabled);
  return picture;
}

constexpr Implementation operations[] = {
    answering<MovieGetPosterBox, getPosterBox>(),
    reporting<MovieSetPosterBox, setPosterBox>(),
    reporting<MovieShowPoster, showPoster>(),
    implements<MoviePictureCaptureBegin, beginCapture>(),
    implements<MoviePictureCaptureEnd, endCapture>(),
    reporting<TrackDrawIntoPicture, drawIntoPicture>(),
    answering<MovieGetPictureWithFlags, moviePicture>(),
    answering<MovieGetPictureAtTime>([](MovieRecord& movie, TimeValue time) {
      return moviePicture(movie, time, trackEnabled | trackInMovie);
    }),
    answering<MovieGetPosterPicture, posterPicture>(),
    answering<TrackGetPictureAtTime, trackPicture>(),
};
const OperationList stillOperations{operations};

}  // namespace
}  // namespace lumenfold
