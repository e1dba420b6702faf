// Time bases, the callbacks on them, and the clock components that drive both.
//
//   const TimeBase base = TimeBaseNew();
//   const TimeCallback alarm = TimeCallbackNew(base, callbackAtTime);
//   TimeCallbackSchedule(alarm, ring, 0, whenGoingForward, 3, 1);  // at 3 seconds
//   TimeBaseSetRate(base, fixedOne);                               // TaskMovies will call ring
//
// Threads at interrupt level may use all of it, except what opens or closes a clock. A time scale
// of 0 means the time base's own, which is that of its clock.
#pragma once

#include <lumenfold/components.h>
#include <lumenfold/movie_types.h>

#include <atomic>

namespace lumenfold {

// ---- Time bases --------------------------------------------------------------------------------

/// Stopped at time 0, on the default clock. The calling process must be a movie client (else null
/// and -2020); a time base that is left goes with its client.
inline constexpr Operation<2, 165, TimeBase()> TimeBaseNew;
/// Disposes of its callbacks too; its slaves stand still.
inline constexpr Operation<2, 182, void(TimeBase)> TimeBaseDispose;

/// The answer is cut to 32 bits; `out`, which may be null, gets the whole time.
inline constexpr Operation<2, 166, TimeValue(TimeBase, TimeScale, ScaledTime* out)> TimeBaseGetTime;
inline constexpr Operation<2, 167, void(TimeBase, const ScaledTime*)> TimeBaseSetTime;
inline constexpr Operation<2, 168, void(TimeBase, TimeValue, TimeScale)> TimeBaseSetTimeValue;
/// Shifts the time base so that its time 0 falls on the given moment of another one.
inline constexpr Operation<2, 296, void(TimeBase, const ScaledTime*)> TimeBaseSetZero;

/// Answers where the time is; `out`, which may be null, gets it before it is held at an end.
inline constexpr std::int32_t timeWithinRange = 0, timeHeldAtStart = 1, timeHeldAtStop = 2;
inline constexpr Operation<2, 267, std::int32_t(TimeBase, ScaledTime* out)> TimeBaseRefreshTime;

inline constexpr Operation<2, 169, FixedPoint(TimeBase)> TimeBaseGetRate;
inline constexpr Operation<2, 170, void(TimeBase, FixedPoint)> TimeBaseSetRate;
/// Times the rates of all its masters and of the clock.
inline constexpr Operation<2, 292, FixedPoint(TimeBase)> TimeBaseGetEffectiveRate;

/// A time that is held at an end goes on from there when the end moves.
inline constexpr Operation<2, 171, TimeValue(TimeBase, TimeScale, ScaledTime* out)>
    TimeBaseGetStartTime;
inline constexpr Operation<2, 172, void(TimeBase, const ScaledTime*)> TimeBaseSetStartTime;
inline constexpr Operation<2, 173, TimeValue(TimeBase, TimeScale, ScaledTime* out)>
    TimeBaseGetStopTime;
inline constexpr Operation<2, 174, void(TimeBase, const ScaledTime*)> TimeBaseSetStopTime;

/// Sound without holes wants hintLooping too, and a loop over a part of a movie
/// MovieSetPlaySegment. But a loop that ends in silence lacks up to as much sound at its beginning
/// as passes between two calls of TaskMovies. And a movie ends on a whole unit of its time scale,
/// which cuts up to 1/600 second off a tune: MovieSetTimeScale with the sound's rate, before the
/// movie has tracks, keeps all of it.
inline constexpr std::uint16_t timeBaseLoops = 1;
inline constexpr std::uint16_t timeBasePalindrome = 2;  // turns round at both ends
inline constexpr std::uint16_t timeBaseFixed = 4;       // setting the time is ignored
inline constexpr Operation<2, 177, std::int16_t(TimeBase)> TimeBaseGetFlags;
inline constexpr Operation<2, 178, void(TimeBase, std::uint16_t)> TimeBaseSetFlags;

/// A time base has a master or a clock. It keeps its time when it gets another one, so `zero` has
/// no effect: TimeBaseSetZero places it. A master that would close a ring, or make a chain of more
/// than ten, is ignored, and so is null: only TimeBaseSetClock takes a master away.
inline constexpr Operation<2, 175, TimeBase(TimeBase)> TimeBaseGetMaster;
inline constexpr Operation<2, 180, void(TimeBase, TimeBase master, const ScaledTime* zero)>
    TimeBaseSetMaster;
/// Not to be closed.
inline constexpr Operation<2, 176, InstanceReference(TimeBase)> TimeBaseGetClock;
/// A component is opened and closed by the time base; an instance stays the caller's. One that is a
/// film's sound goes with that film, and the time stands until the next call. 0: the default clock.
inline constexpr Operation<2, 179, ErrorCode(TimeBase, ComponentReference, const ScaledTime* zero)>
    TimeBaseSetClock;

// ---- Scaled times ------------------------------------------------------------------------------

/// The same moment, as another time base counts it.
inline constexpr Operation<2, 181, void(ScaledTime*, TimeBase)> ScaledTimeConvertToBase;
inline constexpr Operation<2, 183, void(ScaledTime*, TimeScale)> ScaledTimeConvertScale;
inline constexpr Operation<2, 268, void(ScaledTime* to, const ScaledTime*)> ScaledTimeAdd;
/// The difference of two moments is a span: it has no time base.
inline constexpr Operation<2, 269, void(ScaledTime* from, const ScaledTime*)> ScaledTimeSubtract;
inline constexpr Operation<2, 694, void(ScaledTime*)> ScaledTimeDetachFromBase;

// ---- Callbacks ---------------------------------------------------------------------------------

/// A callback's type is one of these kinds. It runs within TaskMovies, where it may dispose of its
/// movie, unless one of the two threads is added: there it may only dispose of itself. With
/// callbackOnClockThread, one for rate changes or jumps runs within the call that makes them.
inline constexpr std::uint16_t callbackAtTime = 1, callbackOnRateChange = 2, callbackOnTimeJump = 3,
                               callbackAtStartOrStop = 4;
inline constexpr std::uint16_t callbackKindMask = 0x3FFF;
inline constexpr std::uint16_t callbackOnClockThread = 0x8000, callbackOnServiceThread = 0xC000;

/// The flags of a schedule. At a time (then the time and its scale follow). One that has passed
/// counts as reached, also by a jump:
inline constexpr std::int32_t whenGoingForward = 1, whenGoingBackward = 2;
/// On a rate change (then the rate to compare with); none for any change. "Equal" combines with
/// either of the first two:
inline constexpr std::int32_t whenRateIsLess = 4, whenRateIsGreater = 8, whenRateIsEqual = 16,
                              whenRateDiffers = 28;
/// At the start or the stop:
inline constexpr std::int32_t whenStartIsReached = 1, whenStopIsReached = 2;

using TimeCallbackProc = void (*)(TimeCallback, Word reference);

/// Null when the clock doesn't know the type.
inline constexpr Operation<2, 235, TimeCallback(TimeBase, std::uint16_t type)> TimeCallbackNew;
/// Waits until its procedure has ended on other threads: hold no lock that the procedure takes. A
/// procedure may dispose of its own callback.
inline constexpr Operation<2, 236, void(TimeCallback)> TimeCallbackDispose;
/// For one call; -50 while the callback is scheduled already.
inline constexpr Operation<2, 184,
                           ErrorCode(TimeCallback, TimeCallbackProc, Word reference,
                                     std::int32_t flags, std::int32_t value, std::int32_t scale)>
    TimeCallbackSchedule;
inline constexpr Operation<2, 185, void(TimeCallback)> TimeCallbackCancel;
inline constexpr Operation<2, 237, std::int16_t(TimeCallback)> TimeCallbackGetType;
inline constexpr Operation<2, 238, TimeBase(TimeCallback)> TimeCallbackGetTimeBase;

/// Work for the next TaskMovies. The record stays its owner's.
struct DeferredTask {
  DeferredTask* link;
  void (*procedure)(DeferredTask*);
};
inline constexpr Operation<2, 515, ErrorCode(DeferredTask*)> DeferredTaskQueue;
/// -1 when it isn't queued.
inline constexpr Operation<2, 516, ErrorCode(DeferredTask*)> DeferredTaskDequeue;

/// Runs the waiting callbacks that belong on one thread; the client's also has the deferred tasks.
inline constexpr std::uint8_t deferredForClient = 0, deferredForClock = 1, deferredForService = 2;
inline constexpr Operation<2, 144, void(MovieClient*, std::uint8_t mode)> MovieClientRunDeferred;

// ---- Clock components --------------------------------------------------------------------------
//
// A clock tells the time and watches over the callbacks of the time bases that it drives. It keeps
// a record of its own for each, derived from TimeCallbackHeader; every operation on a callback
// takes that record as well. Requests come from any thread, and no lock of the time bases is held
// then.

inline constexpr FourCharacterCode clockComponentType = "clok"_4cc;

/// Which changes of its time base an active callback's clock wants to hear of.
inline constexpr std::uint32_t noticeRateChanges = 1, noticeTimeChanges = 2,
                               noticeStartStopChanges = 4;

struct TimeCallbackHeader {
  std::atomic<std::uint32_t> notices = 0;  // the clock sets them
  void* reserved = nullptr;
  TimeCallback callback = nullptr;  // these two are filled in by the time base
  TimeCallback clockRecord = nullptr;
};

inline constexpr ComponentRequest<1, std::int32_t(ScaledTime* out)> ClockGetTime;
/// Null refuses the type.
inline constexpr ComponentRequest<2, TimeCallback(TimeBase, std::uint16_t type)> ClockNewCallback;
/// When it returns, no other thread of the clock uses the record any more.
inline constexpr ComponentRequest<3, std::int32_t(TimeCallback)> ClockDisposeCallback;
inline constexpr ComponentRequest<4, std::int32_t(TimeCallback, std::uint16_t flags,
                                                  std::int32_t value, std::int32_t scale)>
    ClockSchedule;
inline constexpr ComponentRequest<5, std::int32_t(TimeCallback)> ClockCancel;
inline constexpr ComponentRequest<6, std::int32_t(TimeCallback)> ClockRateChanged;
inline constexpr ComponentRequest<7, std::int32_t(TimeCallback)> ClockTimeChanged;
/// Null when the time base lets the clock go.
inline constexpr ComponentRequest<8, std::int32_t(TimeBase)> ClockSetTimeBase;
inline constexpr ComponentRequest<9, std::int32_t(TimeCallback, bool start, bool stop)>
    ClockStartStopChanged;
/// Refused by a clock that runs at its own pace.
inline constexpr ComponentRequest<10, std::int32_t(FixedPoint* out)> ClockGetRate;

/// A clock marks what it watches over: only active callbacks get notices.
inline constexpr Operation<2, 297, ErrorCode(TimeCallback)> TimeCallbackMarkActive;
inline constexpr Operation<2, 298, ErrorCode(TimeCallback)> TimeCallbackClearActive;
/// The clock's records of a time base's active callbacks.
inline constexpr Operation<2, 299, TimeCallback(TimeBase)> TimeBaseGetFirstCallback;
inline constexpr Operation<2, 300, TimeCallback(TimeCallback)> TimeBaseGetNextCallback;
/// The callback is due: it is cancelled (ClockCancel), then run or queued. Hold no lock of the
/// clock, and don't touch the record afterwards: the procedure may have disposed of it.
inline constexpr Operation<2, 301, void(TimeCallback)> TimeCallbackExecute;

}  // namespace lumenfold
