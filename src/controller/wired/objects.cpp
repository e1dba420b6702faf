// The events that objects get.

#include <lumenfold/movie_display.h>
#include <lumenfold/tracks.h>

#include "controller/input/input.h"
#include "controller/playback.h"
#include "controller/wired/wired.h"
#include "frame/memory.h"
#include "frame/system_services.h"
#include "storage/byte_order.h"
#include "toolbox/windows/native_geometry.h"

namespace lumenfold::controller {
namespace {

/// An action may take any track out of the movie.
InstanceReference handlerOf(const Controller& c, Track track) {
  // Membership is tested first, so TrackIsValid is asked only about tracks that wireUp listed.
  // Callers read the 0 as "this track is gone" and ask anew after each event, since its actions
  // may have changed the movie.
  const bool isWired = std::ranges::count(c.wiring.tracks, track) && TrackIsValid(track);
  return isWired ? TrackGetMediaHandler(track) : 0;
}

// Both the media handlers, through the procedure wireUp installs, and tell come in here. The
// reference is the address of the controller, so unwire has to take the procedures out before that
// address goes stale.
std::int32_t runEvent(Word reference, Track track, ObjectId id, const ObjectEventRecord* event) {
  Controller& c = *fromWord<Controller*>(reference);
  // Holds a share of the controller, so that actions which drop the other owners can't destroy it
  // while they run.
  const auto kept = c.shared_from_this();
  WiredActionRequest request{nullptr, rootAtom, track, id};
  const std::int32_t result = MediaHandlerGetEventActions(handlerOf(c, track), event, id,
                                                          &request.container, &request.atom);
  // No error and no container means that there is nothing to run. The noError still goes back, so
  // pressWiredObject counts such a click as taken.
  if (result != noError || !request.container) return result;
  perform(c, action::runEventActions, &request);
  // The container is freed here, so a request holds good only while perform runs.
  AtomContainerDispose(request.container);
  return noError;
}

// The event carries the pointer kept in the wiring, so a caller that has a newer point must store
// it there first.
std::int32_t tell(Controller& c, WiredObject object, FourCharacterCode type) {
  const ObjectEventRecord event{0, type, c.wiring.pointer};
  return runEvent(toWord(&c), object.track, object.id, &event);
}

// Stores the point for the events that follow, then walks the listed tracks backwards; the first
// object hit wins. An id of 0 counts as no object even when the hit test succeeds.
WiredObject objectAt(Controller& c, PointVH point) {
  c.wiring.pointer = point;
  for (Track track = MovieGetPreviousListedTrack(c.movie, nullptr); track;
       track = MovieGetPreviousListedTrack(c.movie, track)) {
    const InstanceReference handler = handlerOf(c, track);
    ObjectId id = 0;
    if (handler && TrackPointInTrack(track, point) &&
        MediaHandlerHitTest(handler, objectHitFlags, point, &id) == noError && id != 0)
      return {track, id};
  }
  return {};
}

}  // namespace

void wireUp(Controller& c) {
  Wiring& wiring = c.wiring;
  std::vector<Track> tracks = tracksOf(c.movie);
  std::erase_if(tracks, [](Track track) { return !hasCharacteristic(track, wiredCharacteristic); });
  // A track that has left may live on in a snapshot.
  for (const Track track : wiring.tracks)
    if (!std::ranges::count(tracks, track))
      MediaHandlerSetEventProc(handlerOf(c, track), nullptr, 0);
  // The order matters, because handlerOf knows only listed tracks: those that left lose their
  // procedure under the old list, and new ones can get theirs only under the new one.
  wiring.tracks = tracks;
  for (const Track track : tracks)
    MediaHandlerSetEventProc(handlerOf(c, track), runEvent, toWord(&c));
  for (WiredObject* object : {&wiring.pressed, &wiring.underPointer})
    if (!handlerOf(c, object->track)) *object = {};
}

// Handlers are released while the list still names them. The reset then forgets pressed and
// entered objects without sending them release or leave.
void unwire(Controller& c) {
  for (const Track track : c.wiring.tracks)
    MediaHandlerSetEventProc(handlerOf(c, track), nullptr, 0);
  c.wiring = {.hasPanorama = c.wiring.hasPanorama};
}

void followWiredObjects(Controller& c) {
  DrawingPort* window = c.display.window;
  // Stands before the early return, so a press also ends when no wired track or window is left.
  if (c.wiring.pressed && !IsMouseButtonDown()) releaseWiredObject(c, mouseOnScreen());
  if (c.wiring.tracks.empty() || !window) return;
  const PointVH point = localIn(window, mouseOnScreen());
  // An inactive controller, or a point outside the visible region, counts as being over nothing,
  // so the last object is told to leave.
  const bool reaches = c.active && PointInRegion(point, window->visibleRegion);
  const WiredObject object = reaches ? objectAt(c, point) : WiredObject();
  // Stored before any event is sent: an action that leads back here then compares with the new
  // object and doesn't repeat the events.
  const WiredObject before = std::exchange(c.wiring.underPointer, object);
  if (object == before) return;
  if (before) {
    tell(c, before, objectEvent::leave);
    MediaHandlerReleaseObject(handlerOf(c, before.track), before.id);
  }
  if (object) tell(c, object, objectEvent::enter);
}

bool pressWiredObject(Controller& c, PointVH point) {
  const WiredObject object = c.wiring.tracks.empty() ? WiredObject() : objectAt(c, point);
  if (!object || tell(c, object, objectEvent::press) != noError) return false;
  // The actions of the press may have removed the track. The click is still taken, but there is
  // nothing left to release.
  if (handlerOf(c, object.track)) c.wiring.pressed = object;
  return true;
}

void releaseWiredObject(Controller& c, PointVH global) {
  // Cleared first, so that actions run by the release can't release the object a second time.
  const WiredObject object = std::exchange(c.wiring.pressed, {});
  if (!object) return;
  const DrawingPort* const window = c.display.window;
  const PointVH point = c.wiring.pointer = window ? localIn(window, global) : PointVH{};
  tell(c, object, objectEvent::release);
  // Starts at 0, so a hit test that fails without an answer counts as outside.
  std::uint8_t inside = 0;
  MediaHandlerHitTestObject(handlerOf(c, object.track), object.id, objectHitFlags, point, &inside);
  if (inside) tell(c, object, objectEvent::releaseInside);
  MediaHandlerReleaseObject(handlerOf(c, object.track), object.id);
}

void runEventActions(Controller& c, const WiredActionRequest& event) {
  if (!event.container) return;
  // Atom indices count from 1. Each action gets its own copy of the request with only the atom
  // replaced; the container stays with the caller.
  const int count = AtomCountChildrenOfType(event.container, event.atom, "actn"_4cc);
  for (int index = 1; index <= count; ++index) {
    WiredActionRequest request = event;
    request.atom = AtomFindChildByIndex(event.container, event.atom, "actn"_4cc, index, nullptr);
    perform(c, action::runOneAction, &request);
  }
}

void openWebAddressIn(Handle text) {
  std::string address(charactersOf(bytesOf(text)));
  // Takes the address out of angle brackets if there are any: "see <abc> now" has them at 4 and 8
  // and gives the three characters from 5, "abc". An unclosed bracket opens nothing.
  if (const std::size_t open = address.find('<'); open != std::string::npos) {
    const std::size_t close = address.find('>', open);
    if (close == std::string::npos) return;
    address = address.substr(open + 1, close - open - 1);
  }
  if (!address.empty()) openWebAddress(address.c_str());
}

}  // namespace lumenfold::controller
