// What the actions of wired movies do.

#include <lumenfold/media.h>
#include <lumenfold/media_handlers.h>
#include <lumenfold/movie_display.h>
#include <lumenfold/tracks.h>
#include <lumenfold/user_data.h>

#include "controller/bar/bar.h"
#include "controller/editing/editing.h"
#include "controller/panorama/panorama.h"
#include "controller/playback.h"
#include "controller/tracks/chapters.h"
#include "controller/wired/parameters.h"
#include "controller/wired/wired.h"
#include "frame/memory.h"

namespace lumenfold::controller {
namespace {

namespace code = wiredAction;
using Result = std::int32_t;
using Short = std::int16_t;

// The target's atom holds the atoms that name a track or an object; the code and the target itself
// lie directly in the action's atom.
constexpr FourCharacterCode trackIndexAtom = "trin"_4cc, trackTypeAtom = "trty"_4cc,
                            trackNameAtom = "trna"_4cc, trackIdAtom = "trid"_4cc,
                            objectNameAtom = "spna"_4cc, objectIdAtom = "spid"_4cc,
                            objectIndexAtom = "spin"_4cc, codeAtom = "whic"_4cc,
                            targetAtom = "targ"_4cc;

/// Uses a parameter, if it could be read.
template <typename T, typename Use>
Result with(const std::optional<T>& parameter, Use use) {
  if (!parameter) return parameterError;
  // A use that returns nothing counts as success; any other passes its own result on as the
  // action's.
  if constexpr (std::is_void_v<decltype(use(*parameter))>) {
    use(*parameter);
    return noError;
  } else {
    return use(*parameter);
  }
}

// The limits span all 32-bit values, so that the matrix's range is left open for tracks and
// objects alike.
Relative<TransformMatrix> anyMatrixFrom(const TransformMatrix& current) {
  Relative<TransformMatrix> to{current, {}, {}};
  for (auto& row : to.least.m) std::ranges::fill(row, INT32_MIN);
  for (auto& row : to.most.m) std::ranges::fill(row, INT32_MAX);
  return to;
}

// ---- Targets -----------------------------------------------------------------------------------

Track trackNamed(Movie movie, std::string_view name) {
  // The wanted name comes from counted text, which holds at most 255 characters, so a longer
  // stored name is compared by its first 255. Case matters here, unlike in chapterNamed.
  constexpr std::size_t longestName = 255;
  const OwnedHandle stored(AllocateHandle(0));
  for (const Track track : tracksOf(movie))
    if (UserDataGetItem.clearingError(TrackGetUserData(track), stored, "name"_4cc, 1) == noError &&
        charactersOf(bytesOf(stored)).substr(0, longestName) == name)
      return track;
  return nullptr;
}

// The first kind of target present decides: type, name, id, then index alone. With a type, the
// index counts among tracks of that type, so type 'vide' with index 2 is the second video track,
// and a missing index means the first. A name that isn't found gives null without trying the id.
Track trackOf(Movie movie, AtomView target) {
  const auto index = target.child(trackIndexAtom).value<std::int32_t>();
  if (const auto type = target.child(trackTypeAtom).value<FourCharacterCode>())
    return MovieFindTrackOfKind(movie, index.value_or(1), *type, kindIsMediaType);
  if (const auto name = target.child(trackNameAtom).text()) return trackNamed(movie, name->view());
  if (const auto id = target.child(trackIdAtom).value<std::uint32_t>())
    return MovieFindTrackById(movie, *id);
  return index ? MovieGetTrackByIndex(movie, *index) : nullptr;
}

// 0 stands for no object, as in WiredObject, so a failure needs no separate report.
ObjectId objectAt(InstanceReference handler, Short index) {
  ObjectId id = 0;
  return ObjectMediaGetId(handler, index, &id) == noError ? id : 0;
}

// Name goes before id, and id before index. A name that matches nothing gives 0 even if an id is
// there too; runWiredAction then falls back to the request's object.
ObjectId objectOf(InstanceReference handler, AtomView target) {
  if (const auto wanted = target.child(objectNameAtom).text()) {
    Short count = 0;
    ObjectMediaCountObjects(handler, &count);
    // Objects are numbered from 1, but the loop counts from 0: with 32767 objects, a Short that
    // had to exceed the count to end the loop would overflow.
    for (Short before = 0; before < count; ++before) {
      const auto index = static_cast<Short>(before + 1);
      CountedString name;
      if (ObjectMediaGetName(handler, index, name) == noError && name.view() == wanted->view())
        return objectAt(handler, index);
    }
    return 0;
  }
  if (const auto id = target.child(objectIdAtom).value<ObjectId>()) return *id;
  const auto index = target.child(objectIndexAtom).value<Short>();
  return index ? objectAt(handler, *index) : 0;
}

// ---- The movie ---------------------------------------------------------------------------------

void setLooping(Controller& c, std::int32_t flags) {
  // Bit 0 is looping and bit 1 palindrome, so 3 asks for both and 0 for neither. Each action is
  // performed only where its state differs, which spares the filter actions that change nothing.
  const bool loops = flags & 1, turns = flags & 2;
  if (loops != c.playback.looping) perform(c, action::setLooping, loops);
  if (turns != c.playback.palindrome) perform(c, action::setPalindrome, turns);
}

// Names missing from the parameters are an error, but names that no chapter bears are not: the
// selection then stays as it is.
Result selectChapters(Controller& c, const ActionParameters& given) {
  const auto firstName = given[1].text(), secondName = given[2].text();
  if (!firstName || !secondName) return parameterError;
  const Chapter* first = chapterNamed(c.chapters, *firstName);
  const Chapter* second = chapterNamed(c.chapters, *secondName);
  if (first && second) selectBetween(c, first->start, second->start);
  return noError;
}

Result actOnMovie(Controller& c, std::uint32_t which, const ActionParameters& given) {
  // Makes a use for with() that performs the given action with the parameter read. It returns
  // nothing, so the result is noError whatever the filter decides.
  const auto performing = [&c](action::Number number) {
    return [&c, number](auto value) { perform(c, number, value); };
  };
  // Read ahead for several cases; it stays an optional, so a case that doesn't use it isn't
  // disturbed when it is absent.
  const auto number = given[1].value<std::int32_t>();
  switch (which) {
    case code::setMovieVolume:
      // A relative change starts from the present volume, and 0 and fullMovieVolume go along as
      // its limits.
      return with(given.relative<Short>({volumeOf(c), 0, fullMovieVolume}),
                  performing(action::setVolume));
    case code::setRate:
      // Starts from the controller's rate, because the movie's own is 0 while frames are stepped
      // through.
      return with(given.relative<FixedPoint>({c.playback.rate}), performing(action::play));
    case code::setLooping:
      return with(number, [&](auto flags) { setLooping(c, flags); });
    case code::goToTime:
      return with(number, [&](auto time) { goTo(c, time); });
    case code::goToChapter:
      return with(given[1].text(), [&](const CountedString& name) {
        // An unknown chapter leaves the movie where it is and still counts as success.
        if (const Chapter* chapter = chapterNamed(c.chapters, name)) goTo(c, chapter->start);
      });
    case code::goToStart:
    case code::goToEnd:
      // Stopped first, so that the movie stays at the start or end instead of playing on from
      // there.
      stop(c);
      goTo(c, which == code::goToEnd ? c.duration : 0);
      return noError;
    case code::stepForward:
    case code::stepBackward:
      perform(c, action::step, which == code::stepForward ? 1 : -1);
      return noError;
    case code::setSelection:
      // Checked before the second parameter, since the use below dereferences it.
      if (!number) return parameterError;
      return with(given[2].value<TimeValue>(), [&](auto end) { selectBetween(c, *number, end); });
    case code::selectChapters:
      return selectChapters(c, given);
    case code::setPlaySelection:
      return with(given.toggled<std::uint8_t>(c.playback.selectionOnly),
                  performing(action::setPlaySelection));
    case code::setLanguage:
      return with(number,
                  [&](auto language) { MovieSetLanguage(c.movie, static_cast<Short>(language)); });
    default:
      return parameterError;
  }
}

// ---- Tracks and objects ------------------------------------------------------------------------

Result reshapeTrack(Track track, std::uint32_t which, const ActionParameters& given) {
  // Handles the three codes that actOnTrack sends here; whatever is neither enabling nor clipping
  // is taken as the matrix. Only enabling can report an error of its own, the others fail just for
  // an unreadable parameter.
  if (which == code::setTrackEnabled)
    return with(given.toggled<std::uint8_t>(TrackIsEnabled(track)),
                [=](bool enabled) { return TrackSetEnabled.clearingError(track, enabled); });
  if (which == code::setTrackClip)
    return with(given[1].region(), [=](const Region& clip) { TrackSetClipRegion(track, clip); });
  TransformMatrix current;
  TrackGetMatrix(track, &current);
  return with(given.relative(anyMatrixFrom(current)),
              [=](auto matrix) { TrackSetMatrix(track, &matrix); });
}

Result actOnTrack(Controller& c, Track track, std::uint32_t which, const ActionParameters& given) {
  constexpr Short farthestBalance = 128;
  switch (which) {
    case code::setTrackVolume:
      return with(given.relative<Short>({TrackGetVolume(track), 0, fullMovieVolume}),
                  [=](Short volume) { TrackSetVolume(track, volume); });
    // Balance belongs to the media handler, not the track, so both reading and setting it can
    // fail, and either error becomes the result. The limits lie equally far on both sides of 0.
    case code::setBalance: {
      const InstanceReference handler = TrackGetMediaHandler(track);
      Short current = 0;
      if (const Result error = MediaHandlerGetBalance(handler, &current)) return error;
      return with(given.relative<Short>({current, -farthestBalance, farthestBalance}),
                  [=](Short balance) { return MediaHandlerSetBalance(handler, balance); });
    }
    case code::setTrackLayer:
      return with(given.relative<Short>({TrackGetLayer(track)}),
                  [=](Short layer) { TrackSetLayer(track, layer); });
    case code::setTrackEnabled:
    case code::setTrackMatrix:
    case code::setTrackClip: {
      // These three can change what the movie covers, so its place is recorded before the change
      // for settle to work from. After an error settle is not called.
      const Place before(c.movie);
      const Result result = reshapeTrack(track, which, given);
      if (result == noError) settle(c, before);
      return result;
    }
    default:
      return parameterError;
  }
}

// An object is known by its id within one handler, so the two travel together. Nothing is owned
// here.
struct Object {
  InstanceReference handler;
  ObjectId id;

  /// `choose` makes the new value of the current one.
  template <typename T, typename Choose>
  Result change(std::int32_t property, Choose choose) const {
    // Reads the property, lets choose derive the new value, and writes it back. If reading fails
    // or choose gives nothing, the property is left alone.
    T current = {};
    if (const Result error = ObjectMediaGetProperty(handler, id, property, &current)) return error;
    return with(choose(current), [&](T value) {
      // Integers go into the call themselves, larger values by their address. That address is of
      // the lambda's own parameter, so it is valid just until the call returns.
      if constexpr (std::is_integral_v<T>) {
        return ObjectMediaSetProperty(handler, id, property, value);
      } else {
        return ObjectMediaSetProperty(handler, id, property, toWord(&value));
      }
    });
  }

  Result pass(PointVH point) const {
    return ObjectMediaPassToCodec(handler, id, objectProperty::pointer, &point);
  }

  // Maps its own copy of the point through the object's matrix before passing it on, so the
  // caller's stays unchanged. With a matrix that only shifts right by 10, a horizontal 5 arrives
  // as 15. Without a readable matrix nothing is passed.
  Result passThroughMatrix(PointVH point) const {
    TransformMatrix matrix = identityMatrix;
    if (const Result error = ObjectMediaGetProperty(handler, id, objectProperty::matrix, &matrix))
      return error;
    MapShortPoints(&matrix, &point, 1);
    return pass(point);
  }
};

Result actOnObject(Controller& c, Object object, std::uint32_t which,
                   const ActionParameters& given) {
  namespace property = objectProperty;
  switch (which) {
    case code::setObjectMatrix:
      return object.change<TransformMatrix>(
          property::matrix, [&](auto now) { return given.relative(anyMatrixFrom(now)); });
    case code::setImageIndex: {
      // The handler is asked for the count each time, as it is the upper limit; images are
      // numbered from 1.
      Short count = 0;
      if (const Result error = ObjectMediaCountImages(object.handler, &count)) return error;
      return object.change<Short>(property::imageIndex, [&](Short now) {
        return given.relative<Short>({now, 1, count});
      });
    }
    case code::setVisible:
      return object.change<Short>(property::visible, [&](Short now) { return given.toggled(now); });
    case code::setObjectLayer:
      return object.change<Short>(property::layer,
                                  [&](Short now) { return given.relative<Short>({now}); });
    case code::setGraphicsMode:
      return object.change<ObjectGraphicsMode>(property::graphicsMode, [&](auto now) {
        // The colour's components are given 0 to 0xFFFF as their limits.
        return given.relative<ObjectGraphicsMode>({now, {}, {0, {0xFFFF, 0xFFFF, 0xFFFF}}});
      });
    case code::openWebAddress:
      return with(given[1].bytes(), [&c](const Bytes& address) {
        // The handle belongs to this scope and is gone after the action, so a filter that wants
        // the address later must copy it.
        OwnedHandle text;
        const ErrorCode error = newHandleWith(address, text.place());
        if (error == noError) perform<Handle>(c, action::openWebAddress, text);
        return error;
      });
    case code::passPointer:
      // Passes on the pointer's last known position as it stands, without the object's matrix.
      return object.pass(c.wiring.pointer);
    case code::passPoint:
      // There is no current point to start from, so a relative one counts from 0, 0. The limits
      // are those of 16-bit coordinates.
      return with(given.relative<PointVH>({{}, {INT16_MIN, INT16_MIN}, {INT16_MAX, INT16_MAX}}),
                  [&](PointVH point) { return object.passThroughMatrix(point); });
    default:
      return parameterError;
  }
}

// ---- Panoramas and music -----------------------------------------------------------------------

Result actOnPanorama(const Controller& c, Track track, std::uint32_t which,
                     const ActionParameters& given) {
  using namespace panorama;
  PanoramaInstance view = nullptr;
  // Fails for a track without a panorama, and that error is the action's result; hasPanorama
  // speaks for the movie as a whole.
  if (const Result error = LFVRGetLFVRInstance(&view, track, c.target)) return error;
  // Shared by the three angles: starts from the view's present value and asks the view for the
  // limits of that angle, before the parameter is applied. The limits are fetched anew for each
  // action instead of being remembered.
  const auto turn = [&](ViewAngle angle, auto get, auto set) -> Result {
    Relative<float> from{get(view)};
    if (const Result error = LFVRGetViewingLimits(view, angle, &from.least, &from.most))
      return error;
    return with(given.relative(from), [&](float value) { return set(view, value); });
  };
  switch (which) {
    case code::setPanAngle:
      return turn(ViewAngle::pan, LFVRGetPanAngle, LFVRSetPanAngle);
    case code::setTiltAngle:
      return turn(ViewAngle::tilt, LFVRGetTiltAngle, LFVRSetTiltAngle);
    case code::setFieldOfView:
      return turn(ViewAngle::fieldOfView, LFVRGetFieldOfView, LFVRSetFieldOfView);
    case code::showDefaultView:
      return LFVRShowDefaultView(view);
    case code::goToNode:
      return with(given[1].value<std::int32_t>(),
                  [=](auto node) { return LFVRGoToNodeID(view, node); });
    default:
      return parameterError;
  }
}

Result playNote(Track track, const ActionParameters& given) {
  std::int32_t numbers[5];  // the last one, a duration, is not used
  // Parameters count from 1, so index is raised before each read. One missing number, even the
  // unused duration, ends the action before anything sounds.
  for (int index = 0; std::int32_t & number : numbers)
    if (const Result error =
            with(given[++index].value<std::int32_t>(), [&](auto read) { number = read; }))
      return error;
  // The names follow the order of the parameters: the first is the sample description, the second
  // the voice, then pitch and force.
  const auto [description, voiceIndex, pitch, force, duration] = numbers;
  const InstanceReference handler = TrackGetMediaHandler(track);
  if (const Result error = MediaHandlerPreroll(handler, 0, fixedOne)) return error;
  // Other kinds of media give the requests below other meanings.
  FourCharacterCode type = 0;
  MediaGetHandlerDescription(TrackGetMedia(track), &type, nullptr, nullptr);
  if (type == videoMediaType || type == soundMediaType) return parameterError;
  // Descriptions count from 1: with two of them, 1 and 2 pass and 0 and 3 are refused. Checked
  // before the number goes to the handler.
  if (description < 1 || description > MediaGetSampleDescriptionCount(TrackGetMedia(track)))
    return parameterError;
  InstanceReference player = 0;
  if (const Result error = MusicMediaGetPlayer(handler, description, &player)) return error;
  const InstanceReference instrument = MusicPlayerGetInstrument(player);
  // Voices count from 1 as well, and their number depends on the description, so this check has to
  // follow the one above.
  if (voiceIndex < 1 || voiceIndex > MusicMediaCountVoices(handler, description))
    return parameterError;
  Word voice = 0;
  if (const Result error = MusicPlayerGetVoice(player, voiceIndex, &voice)) return error;
  return InstrumentPlayNote(instrument, voice, pitch, force);
}

}  // namespace

// Sorts the action by ranges of its code, so the order of the codes matters: movie actions up to
// setLanguage, tracks up to setTrackClip, objects up to passPoint, panoramas up to goToNode, then
// playNote. A new code must be placed inside its group's range, or it reaches the wrong function.
std::int32_t runWiredAction(Controller& c, const WiredActionRequest& request) {
  // The movie is null once the controller has closed, which a client's procedure may have caused
  // before this call.
  if (!request.container || !request.atom || !c.movie) return parameterError;
  const AtomView atom(request.container, request.atom), target = atom.child(targetAtom);
  const ActionParameters given(atom);
  const std::optional<std::uint32_t> which = atom.child(codeAtom).value<std::uint32_t>();
  if (!which) return parameterError;
  // A code outside the known range is passed over without an error, while an action without any
  // code is one.
  if (*which < code::setMovieVolume || *which > code::playNote) return noError;
  // Movie actions leave before a track is looked up, so they work without any target.
  if (*which <= code::setLanguage) return actOnMovie(c, *which, given);
  const bool isForPanorama = *which > code::passPoint && *which <= code::goToNode;
  // Without a panorama these actions do nothing, and a target that can't be found is then no error
  // either.
  if (isForPanorama && !c.wiring.hasPanorama) return noError;

  Track track = trackOf(c.movie, target);
  // Serves both for an action that names no track and for one whose track isn't found.
  if (!track) track = request.track;
  if (!TrackIsValid(track)) return trackNotInMovieError;
  if (*which <= code::setTrackClip) return actOnTrack(c, track, *which, given);
  if (isForPanorama) return actOnPanorama(c, track, *which, given);
  if (*which > code::goToNode)
    return *which == code::playNote ? playNote(track, given) : parameterError;

  // Handlers without objects give the requests about them other meanings.
  const InstanceReference handler =
      hasCharacteristic(track, wiredCharacteristic) ? TrackGetMediaHandler(track) : 0;
  // The object named by the target goes first, then the one the request came with. If both are 0
  // there is nothing to act on, and the action fails.
  const ObjectId named = objectOf(handler, target), id = named ? named : request.object;
  return id ? actOnObject(c, {handler, id}, *which, given) : parameterError;
}

}  // namespace lumenfold::controller
