// A media handler with two objects, side by side and 100 pixels wide, and the actions for them.
#pragma once

#include <map>

#include "support/controlled_movies.h"

namespace lumenfold {

// Builds trees of action atoms and runs a scripted media handler that hands them out when events
// arrive. A test fills `answers` by event type; getActions logs the event and has newActions turn
// the matching list into a fresh container. Property calls meet in one map, which the test can
// read or preset through WiredHandler::of. addWiredTrack registers the handler's dispatch before
// it makes the track, so it comes before any use of of().
struct ActionAtom {
  FourCharacterCode type;
  std::string data;  // those of a target go into the 'targ' atom
};
using Action = std::pair<std::uint32_t, std::vector<ActionAtom>>;

inline ActionAtom parameter(std::int64_t value, int size) {
  return {"parm"_4cc, bigEndian(value, size)};
}
inline ActionAtom withFlags(std::uint32_t flags) { return {"flag"_4cc, bigEndian(flags, 4)}; }

/// The root is the event's atom.
inline AtomContainer newActions(const std::vector<Action>& actions) {
  AtomContainer container = nullptr;
  AtomContainerNew(&container);
  const auto add = [&](AtomReference parent, FourCharacterCode type, const std::string& data = {}) {
    AtomReference atom = 0;
    AtomInsertChild(container, parent, type, 0, 0, std::ssize(data), data.data(), &atom);
    return atom;
  };
  for (const auto& [code, atoms] : actions) {
    const AtomReference action = add(rootAtom, "actn"_4cc);
    add(action, "whic"_4cc, bigEndian(code, 4));
    // Each action gets a target atom, even if no atom in its list goes there.
    const AtomReference target = add(action, "targ"_4cc);
    for (const ActionAtom& atom : atoms) {
      // The shift keeps a type's first two characters and the remainder keeps the last two of the
      // pattern, so types starting with "tr" or "sp" go under the target. "parm" starts with "pa"
      // and stays directly under the action.
      const bool isTarget =
          atom.type >> 16 == "__tr"_4cc % 0x10000 || atom.type >> 16 == "__sp"_4cc % 0x10000;
      add(isTarget ? target : action, atom.type, atom.data);
    }
  }
  // Not disposed of here: it passes to the caller.
  return container;
}

struct WiredHandler {
  static constexpr FourCharacterCode type = "wire"_4cc;
  std::string log;
  std::map<FourCharacterCode, std::vector<Action>> answers;
  std::map<std::pair<ObjectId, int>, Word> properties;  // of 16 bits, or a matrix's shift
  ObjectEventProc eventProc = nullptr;
  bool prerollsSlowly = false;
  std::function<void(ErrorCode)> finishPreroll;
  InstanceReference self = 0;

  // The comma stores first and then yields 0 for success; many methods below have this form.
  std::int32_t open(InstanceReference instance) { return self = instance, 0; }
  std::int32_t has(FourCharacterCode what, std::uint8_t* out) {
    return *out = what == wiredCharacteristic, 0;
  }
  std::int32_t hitTest(std::uint32_t, PointVH point, ObjectId* out) {
    // Only the horizontal place counts: 150 gives 11 + 1 = 12, and 250 gives 0, no object.
    return *out = point.h < 200 ? 11 + point.h / 100 : 0, 0;
  }
  std::int32_t hitTestObject(ObjectId id, std::uint32_t, PointVH point, std::uint8_t* inside) {
    return *inside = id == 11 + point.h / 100, 0;
  }
  std::int32_t getActions(const ObjectEventRecord* event, ObjectId id, AtomContainer* out,
                          AtomReference* atom) {
    // Logged before the lookup, so events without an answer show up too. Each entry is the type's
    // four characters, the object's id and a space; release adds a bar, which shows the order of
    // the two.
    log += bigEndian(event->type, 4) + std::to_string(id) + " ";
    if (!answers.contains(event->type)) return -1;
    return *out = newActions(answers[event->type]), *atom = rootAtom, 0;
  }
  std::int32_t release(ObjectId) { return log += "| ", 0; }
  std::int32_t setEventProc(ObjectEventProc given, Word) { return eventProc = given, 0; }
  std::int32_t count(std::int16_t* out) { return *out = 2, 0; }
  std::int32_t getName(std::int16_t index, CountedText out) {
    return storeCounted(out, index == 1 ? "a" : "b"), 0;
  }
  // Indexes count from 1, so the ids are 11 and 12, the same that hitTest gives.
  std::int32_t getId(std::int16_t index, ObjectId* out) { return *out = 10 + index, 0; }
  std::int32_t set(ObjectId id, std::int32_t property, Word value) {
    // For these two properties the word is a pointer. Only one number behind it is kept, so
    // nothing in the map depends on the caller's structure afterwards.
    if (property == objectProperty::matrix) value = fromWord<TransformMatrix*>(value)->m[2][0];
    if (property == objectProperty::graphicsMode)
      value = fromWord<ObjectGraphicsMode*>(value)->opColor.red;
    return properties[{id, property}] = value, 0;
  }
  std::int32_t get(ObjectId id, std::int32_t property, void* out) {
    // A property that was never set is added here as 0 and reads as 0.
    const auto value = static_cast<std::int32_t>(properties[{id, property}]);
    if (property == objectProperty::matrix) {
      (*static_cast<TransformMatrix*>(out) = identityMatrix).m[2][0] = value;
    } else if (property == objectProperty::graphicsMode) {
      // Only red is written; the other fields stay as the caller had them.
      static_cast<ObjectGraphicsMode*>(out)->opColor.red = static_cast<std::uint16_t>(value);
    } else {
      *static_cast<std::int16_t*>(out) = static_cast<std::int16_t>(value);
    }
    return 0;
  }
  std::int32_t pass(ObjectId id, std::int32_t property, const PointVH* point) {
    // Property must be one with a plain number, since set() would take the coordinate for a
    // pointer if it were the matrix or the graphics mode.
    return set(id, property, point->h);
  }
  std::int32_t beginPreroll(TimeValue, FixedPoint, PrerollDoneProc done, Word reference) {
    // Kept in either case, but called by nothing here: with prerollsSlowly set, the test ends the
    // preroll by calling finishPreroll with an error code. It captures this handler, so it must
    // run while the instance lives.
    finishPreroll = [=, this](ErrorCode error) { done(self, error, reference); };
    return prerollsSlowly ? 0 : -1;
  }
  std::int32_t cancelPreroll(ErrorCode) { return log += "cancelled", 0; }

  static Word dispatch(const ComponentParamBlock* request, Word storage) {
    using W = WiredHandler;
    // A method is reached only through its selector in this list. Objects and images share
    // count(), so there are two of each.
    return ComponentSelectorTable<
        W, 1, Accepts<MediaHandlerInitialize>, Accepts<MediaHandlerSetUp>,
        Accepts<MediaHandlerIdle>, Answers<MediaHandlerHasCharacteristic, &W::has>,
        Answers<MediaHandlerHitTest, &W::hitTest>,
        Answers<MediaHandlerHitTestObject, &W::hitTestObject>,
        Answers<MediaHandlerGetEventActions, &W::getActions>,
        Answers<MediaHandlerReleaseObject, &W::release>,
        Answers<MediaHandlerSetEventProc, &W::setEventProc>,
        Answers<ObjectMediaCountObjects, &W::count>, Answers<ObjectMediaCountImages, &W::count>,
        Answers<ObjectMediaGetName, &W::getName>, Answers<ObjectMediaGetId, &W::getId>,
        Answers<ObjectMediaSetProperty, &W::set>, Answers<ObjectMediaGetProperty, &W::get>,
        Answers<ObjectMediaPassToCodec, &W::pass>,
        Answers<MediaHandlerBeginPreroll, &W::beginPreroll>,
        Answers<MediaHandlerCancelPreroll, &W::cancelPreroll>>::answer(request, storage);
  }

  static WiredHandler& of(Track track) {
    // The cast is unchecked: the track must be one from addWiredTrack.
    return *fromWord<WiredHandler*>(GetInstanceStorage(TrackGetMediaHandler(track)));
  }
};

/// As long as the movie.
inline Track addWiredTrack(Movie movie, int width, int height) {
  constexpr ComponentDescription description{mediaHandlerType, WiredHandler::type, "test"_4cc, 0,
                                             0};
  // Later tracks find the component registered and don't add a second one.
  if (CountMatchingComponents(&description) == 0)
    RegisterComponentEntry(&description, WiredHandler::dispatch, 0, nullptr, nullptr, nullptr);
  const Track track = MovieNewTrack(movie, width * fixedOne, height * fixedOne, 0);
  // No samples are added, so the duration is set by hand. It is the movie's at this moment: tracks
  // that give the movie its length must be added first.
  MediaSetDuration(TrackNewMedia(track, WiredHandler::type, 600, nullptr, 0),
                   MovieGetDuration(movie));
  mustWork(TrackInsertEdit(track, 0, MovieGetDuration(movie), 0, fixedOne), "a wired track");
  return track;
}

}  // namespace lumenfold
