// Wired movies: tracks whose media handlers know objects, which answer the mouse with actions that
// the movie controller runs. The library has no such handler; this is for those who bring one.
//
// An event's atom has 'actn' children, and each of those these, big-endian:
//
//   'whic'                  the action's code (4 bytes)
//   'parm'                  its parameters, by index
//   'flag', 'minv', 'maxv'  flags and limits of the parameter whose index is their id
//   'targ'                  another track than the event's: 'trty' with 'trin', 'trna', 'trid' or
//                           'trin'; another object: 'spna', 'spid' or 'spin'
#pragma once

#include <lumenfold/atom_containers.h>
#include <lumenfold/components.h>
#include <lumenfold/movie_types.h>

namespace lumenfold {

inline constexpr FourCharacterCode wiredCharacteristic = "actn"_4cc;
/// A movie with such a track has no time that the user could choose.
inline constexpr FourCharacterCode timelessCharacteristic = "noti"_4cc;

using ObjectId = std::int32_t;  // 0 is none

namespace objectEvent {
inline constexpr FourCharacterCode press = "clik"_4cc, release = "cend"_4cc,
                                   releaseInside = "trig"_4cc, enter = "entr"_4cc,
                                   leave = "exit"_4cc;
}

struct ObjectEventRecord {
  std::uint32_t version;  // 0
  FourCharacterCode type;
  PointVH where;
};

/// The parameter of the controller's actions runEventActions and runOneAction.
struct WiredActionRequest {
  AtomContainer container;
  AtomReference atom;
  Track track;
  ObjectId object;
};

namespace wiredAction {
enum Code : std::uint32_t {
  setMovieVolume = 1024,
  setRate,
  setLooping,
  goToTime,
  goToChapter,
  goToStart,
  goToEnd,
  stepForward,
  stepBackward,
  setSelection,
  selectChapters,
  setPlaySelection,
  setLanguage,
  setTrackVolume = 2048,
  setBalance,
  setTrackEnabled,
  setTrackMatrix,
  setTrackLayer,
  setTrackClip,
  setObjectMatrix = 3072,
  setImageIndex,
  setVisible,
  setObjectLayer,
  setGraphicsMode,
  openWebAddress,
  passPointer,
  passPoint,
  setPanAngle = 4096,
  setTiltAngle,
  setFieldOfView,
  showDefaultView,
  goToNode,
  playNote = 5120,
};
}  // namespace wiredAction

/// A relative parameter is added to the current value and stops at its limits, unless it wraps. A
/// toggled one needs no atom.
inline constexpr std::uint32_t parameterIsRelative = 2, parameterWraps = 4, parameterToggles = 8;

// ---- What the handler of a wired track is asked ------------------------------------------------

inline constexpr std::uint32_t objectHitFlags = 0x16;
inline constexpr ComponentRequest<0x546, std::int32_t(std::uint32_t flags, PointVH, ObjectId* out)>
    MediaHandlerHitTest;
inline constexpr ComponentRequest<0x547, std::int32_t(ObjectId, std::uint32_t flags, PointVH,
                                                      std::uint8_t* inside)>
    MediaHandlerHitTestObject;
/// 0 when there are actions. The container becomes the caller's. Without actions for `press`, an
/// object isn't pressed: of a release it hears nothing.
inline constexpr ComponentRequest<0x548, std::int32_t(const ObjectEventRecord*, ObjectId,
                                                      AtomContainer*, AtomReference* event)>
    MediaHandlerGetEventActions;
inline constexpr ComponentRequest<0x549, std::int32_t(ObjectId)> MediaHandlerReleaseObject;
/// For events that the handler raises itself. Null takes the procedure back. Call it from a
/// DeferredTask: an action may close the player.
using ObjectEventProc = std::int32_t (*)(Word reference, Track, ObjectId, const ObjectEventRecord*);
inline constexpr ComponentRequest<0x54B, std::int32_t(ObjectEventProc, Word reference)>
    MediaHandlerSetEventProc;

inline constexpr ComponentRequest<0x104, std::int32_t(std::int16_t* out)> ObjectMediaCountObjects;
inline constexpr ComponentRequest<0x105, std::int32_t(std::int16_t* out)> ObjectMediaCountImages;
inline constexpr ComponentRequest<0x108, std::int32_t(std::int16_t index, CountedText out)>
    ObjectMediaGetName;
inline constexpr ComponentRequest<0x10E, std::int32_t(std::int16_t index, ObjectId* out)>
    ObjectMediaGetId;

/// The 16-bit ones are set by value, the others by address; all are read through an address.
namespace objectProperty {
inline constexpr std::int32_t matrix = 1, visible = 4, layer = 5, graphicsMode = 6, pointer = 30,
                              imageIndex = 100;
}
struct ObjectGraphicsMode {
  std::int32_t mode;
  RGBTriple opColor;
};
inline constexpr ComponentRequest<0x10A, std::int32_t(ObjectId, std::int32_t property, Word value)>
    ObjectMediaSetProperty;
inline constexpr ComponentRequest<0x10B, std::int32_t(ObjectId, std::int32_t property, void* out)>
    ObjectMediaGetProperty;
inline constexpr ComponentRequest<0x10D,
                                  std::int32_t(ObjectId, std::int32_t property, const PointVH*)>
    ObjectMediaPassToCodec;

// ---- What the handler of a music track, and the components behind it, are asked ----------------

inline constexpr ComponentRequest<0x101,
                                  std::int32_t(std::int32_t description, InstanceReference* out)>
    MusicMediaGetPlayer;
inline constexpr ComponentRequest<0x102, std::int32_t(std::int32_t description)>
    MusicMediaCountVoices;
inline constexpr ComponentRequest<0x17, InstanceReference()> MusicPlayerGetInstrument;
inline constexpr ComponentRequest<8, std::int32_t(std::int32_t index, Word* voice)>
    MusicPlayerGetVoice;
inline constexpr ComponentRequest<13,
                                  std::int32_t(Word voice, std::int32_t pitch, std::int32_t force)>
    InstrumentPlayNote;

}  // namespace lumenfold
