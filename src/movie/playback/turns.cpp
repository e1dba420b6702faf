// TaskMovies gives each active movie a turn: its display is brought up to its time, and each of its
// media handlers gets an idle call, in which it draws or feeds its sound.

#include <lumenfold/movies.h>
#include <lumenfold/offscreen.h>
#include <lumenfold/platform/clock.h>
#include <lumenfold/track_references.h>

#include "frame/math/rescaling.h"
#include "movie/core/record_handles.h"
#include "movie/core/record_operations.h"
#include "movie/core/telling_handlers.h"
#include "movie/display/composition.h"
#include "movie/display/display.h"

namespace lumenfold {
namespace {

/// What all idle calls of one turn are told.
class Moment {
 public:
  // The time base is read once, so that all handlers in a turn are told the same moment. It is
  // kept as it came and also in the movie's scale, no later than the movie's end: 45000 at scale
  // 90000 is 300 in a movie of scale 600.
  Moment(const MovieRecord& movie, std::uint32_t flags) : flags_(flags) {
    TimeBaseGetTime(movie.timeBase, 0, &now_);
    time_ = std::min(toTimeValue(rescale(now_.value, now_.scale, movie.header.timeScale)),
                     movie.header.duration);
    // The play segment ends behind the movie when an edit has made that shorter.
    if (time_ >= std::min(playRangeOf(movie).end, movie.header.duration)) flags_ |= idleAtEnd;
  }

  TimeValue time() const { return time_; }
  std::uint32_t flags() const { return flags_; }

  std::uint32_t idle(const TrackRecord& track, std::uint32_t moreFlags) const {
    // It starts at 0, so a handler that writes no answer counts as one that did not draw.
    std::uint32_t answer = 0;
    tellHandler(track.handler(), MediaHandlerIdle, flags_ | moreFlags, &answer, time_, &now_);
    return answer;
  }

 private:
  ScaledTime now_ = {};
  TimeValue time_;
  std::uint32_t flags_;
};

// Holds what one turn finds out on its way: the area to compose, and whether anything was drawn.
// These are not reset, so an object serves for a single call of take.
class Turn {
 public:
  // A drawComplete procedure is called right after the turn, so with one set all idle calls of the
  // turn carry idleSynchronous.
  Turn(MovieRecord& movie, std::uint32_t flags)
      : movie_(movie), moment_(movie, flags | (movie.display.drawComplete ? idleSynchronous : 0)) {}

  /// Answers whether a track drew.
  bool take() {
    // Tracks that use other tracks go first, before the display is worked out. Their answers are
    // dropped, so they do not count as drawing.
    forListed(true, [this](TrackRecord& track) { moment_.idle(track, 0); });
    const bool changedShape = updateDisplay();
    // The earlier value is put back instead of false, so that a turn within a turn does not
    // release the composition too early.
    const bool wasInUse = std::exchange(movie_.composition.inUse, true);
    drawTracks(changedShape);
    movie_.composition.inUse = wasInUse;
    // Cleared only now, because findAreaToCompose still reads it while the tracks are drawn.
    movie_.display.fullRedraw = false;
    movie_.display.drawn = true;
    return drew_;
  }

 private:
  void drawTracks(bool changedShape) {
    if (movie_.composition.needed) area_ = findAreaToCompose(changedShape);
    // False when the movie is composed and no track has anything new. The handlers still get their
    // idle calls then.
    const bool draws = !movie_.composition.needed || area_;
    if (area_) beginComposing(movie_, *area_);
    if (changedShape)
      forListed(false, [](TrackRecord& track) {
        if (track.hasSize()) sendGeometry(track, track.display.resendMatrix, true);
      });
    forListed(false, [&](TrackRecord& track) {
      const bool needsMatrix = track.hasSize() && track.display.resendMatrix;
      // The track misses this turn, but its resendMatrix stays set, so the matrix goes out in a
      // turn that does draw.
      if (needsMatrix && !draws) return;
      if (needsMatrix) sendGeometry(track, true, false);
      letDraw(track);
    });
    if (area_) endComposing(movie_, *area_, drewIntoBuffer_);
  }

  /// A handler, or a client's procedure, may change the list on the way.
  template <typename Visit>
  void forListed(bool usingOtherTracks, Visit visit) {
    const std::vector<Track>& list = movie_.display.drawingList;
    // The loop runs over a copy, and each track is looked up in the live list before its handle is
    // followed, so one that was removed on the way is not touched.
    for (const Track track : std::vector(list))
      if (std::ranges::count(list, track) && (*track)->display.usesOtherTracks == usingOtherTracks)
        visit(**track);
  }

  bool updateDisplay() {
    MovieDisplay& display = movie_.display;
    // A buffer that no longer fits the port makes the display out of date even if nothing in the
    // movie has changed.
    if (!bufferFitsPort(movie_)) display.recompute = true;
    recomputeDisplay(movie_, moment_.time());
    // Read before the changes are redrawn, because drawTracks needs to know of them afterwards.
    const bool changed = display.redraw;
    if (changed) MovieRedrawDisplayChanges(movie_.self);
    if (std::exchange(display.portsChanged, false))
      forEachTrack(movie_, [](TrackRecord& track) {
        if (std::exchange(track.display.portChanged, false)) assignDrawingPort(track);
      });
    return changed;
  }

  // When the handler does not know what changed, or fails to say, the track's whole region is
  // taken. The area may then be larger than needed, but not too small.
  Rectangle boxOfChange(const TrackRecord& track, std::uint32_t answer) {
    const Region changed = answer & idleKnowsChangedRegion ? Region::empty() : Region();
    const bool known = changed && MediaHandlerGetChangedRegion(track.handler(), changed) == noError;
    return boxOf(known ? changed : track.display.region);
  }

  /// None when no track that is composed has anything new.
  std::optional<Rectangle> findAreaToCompose(bool changedShape) {
    const MovieComposition& composition = movie_.composition;
    const Rectangle whole = composition.region ? boxOf(composition.region) : movie_.display.box;
    if (changedShape || movie_.display.fullRedraw) return whole;
    std::optional<Rectangle> area;
    bool everything = false;
    forListed(false, [&](TrackRecord& track) {
      if (everything || track.display.direct || !track.hasSize()) return;
      // This call only asks; the drawing comes later in letDraw.
      const std::uint32_t answer = moment_.idle(track, idleOnlyAsking | idleSynchronous);
      const Rectangle box = boxOfChange(track, answer);
      // A track with nothing new still belongs to the area if it overlaps what has been collected
      // so far, since it has to be drawn again there. Its box then widens the area for the tracks
      // that follow.
      if (!(answer & idleWouldDraw) && !(area && meet(box, *area))) return;
      // Without valid bounds or a buffer there is no old picture to build on. The whole is
      // composed, and the remaining tracks are not asked.
      everything = !track.display.boundsValid || !composition.buffer.port;
      enlarge(area ? *area : area.emplace(), box);
    });
    return everything ? whole : area;
  }

  std::uint32_t flagsFor(const TrackRecord& track) const {
    if (track.display.direct) return 0;
    // Once something has been drawn into the buffer, or the track lies in the area composed anew,
    // its old picture cannot be relied on and it must draw.
    const bool paintedOver =
        drewIntoBuffer_ || (area_ && meet(boxOf(track.display.region), *area_));
    return paintedOver ? idleSynchronous | idleMustDraw : idleSynchronous;
  }

  void letDraw(TrackRecord& track) {
    TrackDisplay& display = track.display;
    // A failed clip is sent once more. If it fails again, the track gets no idle call in this
    // turn.
    if (display.clipError) sendGeometry(track, false, true);
    if (display.clipError) return;
    const DrawingDestination to = track.hasSize() && display.current.port
                                      ? display.current
                                      : DrawingDestination{movie_.port, movie_.device};
    const PlainDrawingScope drawing(to);
    const std::uint32_t flags = flagsFor(track);
    const bool drew = moment_.idle(track, flags) & idleDrew;
    // The request for a redraw is used up here whether or not the handler drew.
    const bool shouldHave =
        std::exchange(display.needsRedraw, false) || ((flags | moment_.flags()) & idleMustDraw);
    if (!drew) {
      // A track that had to draw and did not would leave old pixels standing, so its visible part
      // is erased. One that can be seen through is left alone.
      if (shouldHave && !display.seeThrough && hasArea(display.region))
        MovieEraseRegion(
            movie_.self, to.port, nullptr,
            toWord<ScanRegion**>(Region::clipped(display.region, movie_.display.clip)));
      return;
    }
    drew_ = true;
    drewIntoBuffer_ |= !display.direct;
    if (!display.afterDraw) return;
    const PlainDrawingScope afterwards(display.own.port ? sharedDestination(track)
                                                        : DrawingDestination{});
    display.afterDraw(track.self, display.afterDrawReference);
  }

  MovieRecord& movie_;
  const Moment moment_;
  std::optional<Rectangle> area_;  // that is composed anew
  bool drew_ = false, drewIntoBuffer_ = false;
};

void serviceMovie(MovieRecord& movie, std::uint32_t flags, std::uint32_t* drewOut) {
  const CurrentPortScope port;
  const MovieWatch watched(movie);
  // To read the time is to notice that a loop has wrapped or turned round. The handlers hear of
  // that before they draw.
  MovieGetTime(movie.self, nullptr);
  MovieClientRunDeferred(currentMovieClient(), deferredForClient);
  // Set first, so that the early return below also leaves an answer.
  giveOut(drewOut, 0);
  // The deferred calls above may have disposed of the movie or made it inactive.
  if (!watched.alive() || !movie.active) return;
  if (movie.tracksChanged) MovieNotifyReferencesChanged(movie.self);
  const bool drew = Turn(movie, flags).take();
  giveOut(drewOut, drew);
  const MovieDisplay& display = movie.display;
  // The procedure is called after a turn that drew, or after each turn if drawCompleteAlways is
  // set.
  if (!display.drawComplete || !(drew || (display.drawCompleteFlags & drawCompleteAlways))) return;
  if (movie.port) SetCurrentPortAndDevice(movie.port, movie.device);
  display.drawComplete(movie.self, display.drawCompleteReference);
}

/// To the end of the table or of the time. With a limit it goes on behind the movie that had the
/// last turn.
void serviceInTurn(std::uint32_t milliseconds) {
  const std::uint64_t deadline = platform::clockMilliseconds() + milliseconds;
  const MovieGlobals* layer = movieGlobals();
  const MovieClient* client = currentMovieClient();
  // With a limit and a stored index of 3 in a table of 5, the round starts at 3. Without a limit,
  // or with an index past the end, it starts at 0.
  const bool goesOn = milliseconds != 0 && client && client->nextMovie < layer->movies.size();
  std::size_t next = goesOn ? client->nextMovie : 0;
  // The table is fetched again at each step, because a turn can run client code that shortens it
  // or takes it away.
  while ((layer = movieGlobals()) && next < layer->movies.size()) {
    const Movie movie = layer->movies[next++].movie;
    if (!(*movie)->active) continue;
    serviceMovie(**movie, 0, nullptr);
    // The clock is read after the turn, so even the smallest limit lets one active movie have its
    // turn.
    if (milliseconds != 0 && platform::clockMilliseconds() >= deadline) break;
  }
  if (MovieClient* still = currentMovieClient())
    still->nextMovie = static_cast<std::uint16_t>(next < movieGlobals()->movies.size() ? next : 0);
}

void taskMovies(Movie movie, std::uint32_t milliseconds) {
  MovieClientRunDeferred(currentMovieClient(), deferredForClient);
  if (!movie) return serviceInTurn(milliseconds);
  // The handle is looked up in the table before it is followed, so one that is not listed is
  // ignored. The time limit plays no part for a single movie.
  if (MovieTableIndexOf(movie) && (*movie)->active) serviceMovie(**movie, 0, nullptr);
}

// Asks the handlers with idleOnlyAsking and stops at the first that would draw.
bool wouldDraw(MovieRecord& movie) {
  const Moment moment(movie, idleOnlyAsking);
  const CurrentPortScope port;
  if (movie.port) SetCurrentPortAndDevice(movie.port, movie.device);
  return std::ranges::any_of(std::vector(movie.display.drawingList), [&](Track track) {
    return (moment.idle(**track, 0) & idleWouldDraw) != 0;
  });
}

// A track may be given without a movie, but not the reverse mistake of neither. An answer is
// written even after an error, and it is false whenever a track is given.
void checkPendingDraw(Movie movie, Track track, Word, std::uint32_t* out) {
  if (!movie && !track) reportNull(movie);
  if (movie && track && (*track)->movie != movie) reportMovieError(trackNotInMovieError);
  giveOut(out, movie && !track && wouldDraw(**movie));
}

constexpr Implementation operations[] = {
    implements<TaskMovies, taskMovies>(),
    answering<ServiceMovie, serviceMovie>(),
    implements<MovieCheckPendingDraw, checkPendingDraw>(),
};
const OperationList turnOperations{operations};

}  // namespace
}  // namespace lumenfold
