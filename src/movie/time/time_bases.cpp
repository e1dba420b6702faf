// The life of time bases, and what drives them: a clock or a master.

#include <unordered_map>

#include "components/searching.h"
#include "frame/math/rescaling.h"
#include "movie/core/clients.h"
#include "movie/time/time_base_operations.h"

namespace lumenfold {
namespace {

// Counted from a time base upward, itself included: `setMaster` refuses when the new master brings
// ten or more above it. Slaves further down aren't counted.
constexpr int longestChain = 10;

// Callers hold plain pointers, which are only looked up here and not followed, so one that was
// disposed of is simply not found. Guarded by the time lock.
std::unordered_map<TimeBase, SharedTimeBase> liveBases;

ComponentReference findDefaultClock() {
  constexpr std::uint32_t runsByItself = 1;
  for (const FourCharacterCode kind : {"micr"_4cc, "tick"_4cc}) {
    // The flag stands in both the flags and their mask, so only components that have it set are
    // found. The order of the kinds is the order of preference.
    const ComponentDescription wanted{clockComponentType, kind, ownManufacturer, runsByItself,
                                      runsByItself};
    if (const ComponentReference found = firstComponent(wanted)) return found;
  }
  return 0;
}

/// Opens a component, or shares an instance. Null when it doesn't open.
std::shared_ptr<ClockUse> takeClock(ComponentReference given, ComponentReference component) {
  auto clock = std::make_shared<ClockUse>();
  clock->component = component;
  // If the reference isn't the component itself, it is an instance that somebody else has opened.
  // `leaveSource` detaches such a one but doesn't close it.
  clock->shared = given != component;
  clock->instance = clock->shared ? given : OpenComponentInstance(component);
  if (!clock->instance) return nullptr;
  FixedPoint rate = 0;
  clock->hasRate = ClockGetRate(clock->instance, &rate) == noError;
  // Read now, while no lock is needed; `changeSource` later takes the scale and the starting point
  // from this reading.
  ClockGetTime(clock->instance, &clock->reading);
  return clock;
}

void leaveSource(TimeLock& lock, const SharedTimeBase& base) {
  takeClockFromCallbacks(lock, base);
  // The old master is held by the exchanged pointer until the erasure is done, even if this was
  // the last reference to it.
  if (base->master) std::erase(std::exchange(base->master, nullptr)->slaves, base);
  const std::shared_ptr<ClockUse> clock = std::exchange(base->clock, nullptr);
  if (!clock) return;
  // The clock is already detached, so no new reader finds it here. Those who are still using the
  // instance must be done before it is closed.
  clock->visitors.waitForOthers(lock);
  const TimeUnlocked unlocked(lock);
  if (clock->shared)
    ClockSetTimeBase(clock->instance, nullptr);
  else
    CloseComponentInstance(clock->instance);
}

/// A time base counts in the scale of its source, and so do its slaves.
void takeScale(const SharedTimeBase& base, TimeScale scale) {
  for (const SharedTimeBase& each : withSlaves(base)) {
    // From a scale of 600 to one of 1,000,000, a time of 300 becomes 500,000. All four values are
    // converted before `scale` is overwritten, since each needs the old one.
    for (std::int64_t* time : {&each->start, &each->stop, &each->time, &each->offset})
      *time = rescale(*time, each->scale, scale);
    each->scale = scale;
  }
}

/// Exactly one of clock and master is given. The time stays what it was.
void changeSource(TimeLock& lock, const SharedTimeBase& base,
                  const std::shared_ptr<ClockUse>& clock, const SharedTimeBase& master) {
  // Kept together with the old scale, before `leaveSource` and `takeScale` change what the time is
  // derived from.
  const ScaledTime time{readTime(lock, base), base->scale, base.get()};
  TimeBaseChange change(lock, base);
  leaveSource(lock, base);
  const ScaledTime now =
      master ? ScaledTime{readTime(lock, master), master->scale, nullptr} : clock->reading;

  // All in one hold of the lock: no other thread sees the new source with the old offset.
  base->clock = clock;
  base->master = master;
  if (master) master->slaves.insert(master->slaves.begin(), base);
  // A clock that gave no reading has a scale of 0; the time base then keeps its own.
  if (now.scale) takeScale(base, now.scale);
  base->source = now.value;
  anchorAt(*base, base->time);

  if (clock) {
    const TimeUnlocked unlocked(lock);
    ClockSetTimeBase(clock->instance, base.get());
  }
  // Set once more from the saved moment, since `toOwnTime` rounds so that the way back gives the
  // old value. A time of 1 at 600 becomes 1,667 at 1,000,000, which cuts back to 1, whereas 1,666
  // would cut back to 0.
  setTime(lock, base, toOwnTime(lock, base, time));
  giveClockToCallbacks(lock, base);
  change.announce({.start = !master, .stop = !master, .time = true, .rate = true});
}

TimeBase newTimeBase() {
  const auto base = std::make_shared<TimeBaseRecord>();
  base->owner = currentDeferredWork();
  if (!base->owner) {
    reportMovieError(noMovieClientError);
    return nullptr;
  }
  const ComponentReference component = findDefaultClock();
  if (!component) return nullptr;
  // A clock that doesn't open isn't an error here: the time base is made without one.
  base->clock = takeClock(component, component);
  if (base->clock && base->clock->reading.scale) base->scale = base->clock->reading.scale;
  {
    // Entered before the clock is told of the time base, so that the clock can already use the
    // pointer in calls of its own.
    const TimeLock lock;
    liveBases.emplace(base.get(), base);
  }
  if (base->clock) ClockSetTimeBase(base->clock->instance, base.get());
  return base.get();
}

// The slaves are left without a source, not disposed of. Each is copied from the front of the list
// first, because `leaveSource` erases that very element.
void dispose(TimeLock& lock, const SharedTimeBase& base) {
  while (!base->slaves.empty()) leaveSource(lock, SharedTimeBase(base->slaves.front()));
  while (!base->callbacks.empty()) disposeCallback(lock, base->callbacks.front());
  leaveSource(lock, base);
  liveBases.erase(base.get());
}

ErrorCode setClock(TimeBase given, ComponentReference chosen, const ScaledTime*) {
  TimeLock lock;
  const SharedTimeBase base = findTimeBase(lock, given);
  // Finding, describing and opening a component all happen without the time lock, which is why
  // this doesn't go through `onTimeBase`.
  lock.unlock();
  if (!chosen) chosen = findDefaultClock();
  if (!base || !chosen) return noError;
  ComponentDescription description;
  if (const ErrorCode error =
          GetComponentDescription(chosen, &description, nullptr, nullptr, nullptr))
    return error;
  // `flagsMask` comes back holding the component's own reference. If it differs from `chosen`, an
  // open instance was given.
  const auto clock = takeClock(chosen, static_cast<ComponentReference>(description.flagsMask));
  if (!clock) return noError;
  lock.lock();
  // Its own instance, handed back to it, must not be closed in the change.
  if (base->clock && base->clock->instance == clock->instance)
    clock->shared = std::exchange(base->clock->shared, true);
  changeSource(lock, base, clock, nullptr);
  return noError;
}

void setMaster(TimeLock& lock, const SharedTimeBase& base, TimeBase given, const ScaledTime*) {
  const SharedTimeBase master = findTimeBase(lock, given);
  int above = 0;
  // Meeting the time base itself on the way up would close a circle, on which `rootOf` would never
  // end. The request is then dropped without an error.
  for (TimeBase each = master.get(); each; each = each->master.get())
    if (each == base.get() || ++above >= longestChain) return;
  if (master) changeSource(lock, base, nullptr, master);
}

TimeBase getMaster(TimeLock&, const SharedTimeBase& base) { return base->master.get(); }

InstanceReference getClock(TimeLock&, const SharedTimeBase& base) {
  // A slave has no clock of its own and gives 0; its root's clock isn't looked for.
  return base->clock ? base->clock->instance : 0;
}

constexpr Implementation operations[] = {
    implements<TimeBaseNew, newTimeBase>(),
    implements<TimeBaseDispose, onTimeBase<dispose>>(),
    implements<TimeBaseSetClock, setClock>(),
    implements<TimeBaseGetClock, onTimeBase<getClock>>(),
    implements<TimeBaseSetMaster, onTimeBase<setMaster>>(),
    implements<TimeBaseGetMaster, onTimeBase<getMaster>>(),
};
const OperationList timeBaseOperations{operations};

}  // namespace

SharedTimeBase findTimeBase(TimeLock&, TimeBase base) {
  const auto found = liveBases.find(base);
  return found == liveBases.end() ? nullptr : found->second;
}

void disposeTimeBasesOf(const DeferredWork& owner) {
  TimeLock lock;
  // Collected first, since `dispose` erases from `liveBases` and gives up the lock on the way,
  // either of which would upset the loop over the map.
  std::vector<SharedTimeBase> owned;
  for (const auto& entry : liveBases)
    if (entry.second->owner.get() == &owner) owned.push_back(entry.second);
  for (const SharedTimeBase& base : owned) dispose(lock, base);
}

std::vector<SharedTimeBase> withSlaves(const SharedTimeBase& base) {
  std::vector<SharedTimeBase> all{base};
  // Goes by index because the vector grows while it is walked. A master always precedes its
  // slaves: A with slaves B and C, where B has D, gives A, B, C, D.
  for (std::size_t i = 0; i < all.size(); ++i) {
    const TimeBase master = all[i].get();
    all.insert(all.end(), master->slaves.begin(), master->slaves.end());
  }
  return all;
}

TimeBaseRecord& rootOf(TimeBaseRecord& base) { return base.master ? rootOf(*base.master) : base; }

}  // namespace lumenfold
