// Callbacks between their time base and its clock. The clock does the watching; here it is told
// what to watch for and what has changed, and says when a callback is due.

#include <algorithm>
#include <unordered_map>

#include "components/answers.h"
#include "movie/time/time_base_operations.h"

namespace lumenfold {
namespace {

/// Each under its own address and under that of its clock's record.
std::unordered_map<TimeCallback, SharedCallback> liveCallbacks;

// The lock is a parameter to show that the caller holds it. An address that is no longer live
// gives null without being followed, and the shared pointer keeps the record alive when the lock
// is let go.
SharedCallback findCallback(TimeLock&, TimeCallback given) {
  const auto found = liveCallbacks.find(given);
  return found == liveCallbacks.end() ? nullptr : found->second;
}

// The lock is open while the clock works, so the callback may have changed on return and callers
// must look again. Clock and record are copied first for the same reason, and the visit lets
// `takeClock` wait until the clock is done. Without a clock's record there is nothing to ask,
// which counts as success.
template <typename Request, typename... Arguments>
std::int32_t askClock(TimeLock& lock, CallbackRecord& callback, const Request& request,
                      Arguments... arguments) {
  const InstanceReference clock = callback.clock;
  const TimeCallback record = callback.clockRecord;
  if (!record) return noError;
  const Visitors::Visit visit(callback.visitors, lock);
  return request.callUnlocked(clock, record, arguments...);
}

// A deferred callback is already due, so its clock has nothing more to watch for.
bool needsWatching(const CallbackRecord& callback) { return callback.armed && !callback.deferred; }

/// Tells the clock to watch or to stop. When the callback changes while the clock is at it, the two
/// requests may have arrived in either order: the clock is told again, from the beginning.
std::int32_t tellClock(TimeLock& lock, CallbackRecord& callback) {
  std::uint32_t told = ++callback.changeCount;
  for (bool again = false;; again = true) {
    // The first round cancels only when watching should end; each later one clears whatever the
    // crossed requests left behind.
    if (again || !needsWatching(callback)) askClock(lock, callback, ClockCancel);
    std::int32_t answer = noError;
    // The cancel opened the lock. If the callback changed meanwhile, scheduling is left to the
    // next round.
    if (told == callback.changeCount && needsWatching(callback))
      answer = askClock(lock, callback, ClockSchedule, static_cast<std::uint16_t>(callback.flags),
                        callback.value, callback.scale);
    // If `told` is 5 and another call has raised the count to 6, 5 is compared with 6 and the loop
    // runs again with 6. The answer returned is that of the round in which nothing changed.
    if (std::exchange(told, callback.changeCount) == callback.changeCount) return answer;
  }
}

// The record is taken off the callback first, so that no new request can reach it; then those
// under way are waited for, and only then is it disposed of. `armed` stays as it is, which lets
// `giveClockToCallbacks` resume the watch with another clock.
void takeClock(TimeLock& lock, CallbackRecord& callback) {
  const InstanceReference clock = callback.clock;
  const TimeCallback record = std::exchange(callback.clockRecord, nullptr);
  liveCallbacks.erase(record);
  callback.active = false;
  callback.visitors.waitForOthers(lock);
  if (!record) return;
  // Read while the lock is still held; beyond the next line other threads may change the callback.
  const bool watched = needsWatching(callback);
  const TimeUnlocked unlocked(lock);
  if (watched) ClockCancel.callUnlocked(clock, record);
  ClockDisposeCallback.callUnlocked(clock, record);
}

/// False when there is no clock, or it refuses the type.
bool giveClock(TimeLock& lock, const SharedCallback& callback) {
  // The clock is that of the root, so slaves share their master's.
  const std::shared_ptr<ClockUse> clock = rootOf(*callback->base).clock;
  if (!clock) return false;
  TimeCallback record = nullptr;
  {
    const Visitors::Visit visit(clock->visitors, lock);
    record = ClockNewCallback.callUnlocked(clock->instance, callback->base.get(), callback->type);
  }
  // An error can come back in the place of the address, so both codes are ruled out before the
  // record is written to.
  const auto answer = static_cast<std::int32_t>(toWord(record));
  if (!record || answer == badInstanceResult || answer == badSelectorResult) return false;
  // The links lead from the clock's record to this callback and back, so that either address leads
  // to the other.
  record->callback = callback.get();
  record->clockRecord = callback->clockRecord = record;
  callback->clock = clock->instance;
  // The callback may have been disposed of while the lock was open. Its new record then goes
  // straight back, as nobody else would dispose of it.
  if (callback->disposed)
    takeClock(lock, *callback);
  else
    liveCallbacks.emplace(record, callback);
  return true;
}

// A copy, because the loops over it open the lock and the time bases' own lists may change
// meanwhile.
std::vector<SharedCallback> callbacksOf(const std::vector<SharedTimeBase>& bases) {
  std::vector<SharedCallback> all;
  for (const SharedTimeBase& base : bases)
    all.insert(all.end(), base->callbacks.begin(), base->callbacks.end());
  return all;
}

// Asked anew right before each notice, since the notice before it may have let another thread
// clear the mark or take the clock away.
bool wantsNotice(const CallbackRecord& callback, std::uint32_t notice) {
  return callback.active && callback.clockRecord && (callback.clockRecord->notices & notice);
}

/// Those that wait for a jump hear of it before the others.
void noticeNewTime(TimeLock& lock, std::vector<SharedCallback> callbacks) {
  std::stable_partition(callbacks.begin(), callbacks.end(), [](const SharedCallback& callback) {
    return (callback->type & callbackKindMask) == callbackOnTimeJump;
  });
  for (const SharedCallback& each : callbacks)
    if (wantsNotice(*each, noticeTimeChanges)) askClock(lock, *each, ClockTimeChanged);
}

// ---- Operations --------------------------------------------------------------------------------

TimeCallback newCallback(TimeLock& lock, const SharedTimeBase& base, std::uint16_t type) {
  const auto callback = std::make_shared<CallbackRecord>();
  callback->callback = callback.get();
  callback->base = base;
  callback->type = type;
  // Before the callback is entered anywhere, so a refusal leaves nothing to undo.
  if (!giveClock(lock, callback)) return nullptr;
  liveCallbacks.emplace(callback.get(), callback);
  base->callbacks.push_back(callback);
  return callback.get();
}

ErrorCode schedule(TimeCallback given, TimeCallbackProc procedure, Word reference,
                   std::int32_t flags, std::int32_t value, std::int32_t scale) {
  TimeLock lock;
  const SharedCallback callback = findCallback(lock, given);
  // An armed callback has to be cancelled, or have run, before it can be scheduled again.
  if (!callback || !procedure || callback->armed) return parameterError;
  callback->procedure = procedure;
  callback->reference = reference;
  callback->flags = flags;
  callback->value = value;
  callback->scale = scale;
  // Set before the clock is told, because `tellClock` schedules only what is armed.
  callback->armed = true;
  const auto error = errorOf(tellClock(lock, *callback));
  // A clock that fails leaves the callback disarmed, unless it came due in the meantime: then it
  // is waiting to run and stays armed.
  if (error && !callback->deferred) callback->armed = false;
  return error;
}

// A second cancel finds `armed` false and does nothing. A deferred callback is no longer watched,
// so it only has to leave the owner's queue.
void cancelCallback(TimeLock& lock, const SharedCallback& callback) {
  if (!std::exchange(callback->armed, false)) return;
  callback->selected = false;
  if (std::exchange(callback->deferred, false))
    std::erase(callback->base->owner->callbacks, callback);
  else
    tellClock(lock, *callback);
}

void cancel(TimeCallback given) {
  TimeLock lock;
  if (const SharedCallback callback = findCallback(lock, given)) cancelCallback(lock, callback);
}

void dispose(TimeCallback given) {
  TimeLock lock;
  if (const SharedCallback callback = findCallback(lock, given)) disposeCallback(lock, callback);
}

// Called when a callback is due. It ends the watch, then either runs the callback here or queues
// it with the owner of its time base.
void execute(TimeCallback record) {
  TimeLock lock;
  const SharedCallback callback = findCallback(lock, record);
  if (!callback || !needsWatching(*callback)) return;
  // Until it runs it counts as waiting, so that a cancel in between still holds.
  callback->deferred = true;
  // With `deferred` set this amounts to a cancel at the clock.
  tellClock(lock, *callback);
  std::vector<SharedCallback>& queue = callback->base->owner->callbacks;
  // The lock was open, so a cancel may have cleared `deferred`, or the callback may have been
  // queued already; a second entry would make it due twice.
  if (!callback->deferred || std::ranges::count(queue, callback)) return;
  // While a time base is changing, even a callback meant for the clock's thread has to wait in the
  // queue.
  if ((callback->type & callbackOnClockThread) && callback->base->busy == 0)
    runCallback(lock, callback);
  else
    queue.push_back(callback);
}

std::int16_t getType(TimeCallback given) {
  TimeLock lock;
  const SharedCallback callback = findCallback(lock, given);
  return static_cast<std::int16_t>(callback ? callback->type : 0);
}

TimeBase getTimeBase(TimeCallback given) {
  TimeLock lock;
  const SharedCallback callback = findCallback(lock, given);
  return callback ? callback->base.get() : nullptr;
}

// An unknown record is passed over and still answers with no error.
template <bool active>
ErrorCode markActive(TimeCallback record) {
  TimeLock lock;
  if (const SharedCallback callback = findCallback(lock, record)) callback->active = active;
  return noError;
}

TimeCallback firstActiveOf(std::span<const SharedCallback> callbacks) {
  const auto found = std::ranges::find(callbacks, true, &CallbackRecord::active);
  // The clock's own address is handed out; `getNextActive` can find the callback by it, as both
  // addresses are keys.
  return found == callbacks.end() ? nullptr : (*found)->clockRecord;
}

TimeCallback getFirstActive(TimeLock&, const SharedTimeBase& base) {
  return firstActiveOf(base->callbacks);
}

TimeCallback getNextActive(TimeCallback record) {
  TimeLock lock;
  const SharedCallback callback = findCallback(lock, record);
  if (!callback) return nullptr;
  const std::span<const SharedCallback> all = callback->base->callbacks;
  // The search goes on right behind the given callback, and an empty rest gives null.
  return firstActiveOf(all.subspan(std::ranges::find(all, callback) - all.begin() + 1));
}

constexpr Implementation operations[] = {
    implements<TimeCallbackNew, onTimeBase<newCallback>>(),
    implements<TimeCallbackDispose, dispose>(),
    implements<TimeCallbackSchedule, schedule>(),
    implements<TimeCallbackCancel, cancel>(),
    implements<TimeCallbackExecute, execute>(),
    implements<TimeCallbackGetType, getType>(),
    implements<TimeCallbackGetTimeBase, getTimeBase>(),
    implements<TimeCallbackMarkActive, markActive<true>>(),
    implements<TimeCallbackClearActive, markActive<false>>(),
    implements<TimeBaseGetFirstCallback, onTimeBase<getFirstActive>>(),
    implements<TimeBaseGetNextCallback, getNextActive>(),
};
const OperationList callbackOperations{operations};

}  // namespace

// `disposed` comes first, so that a `giveClock` waiting for its clock hands the new record back.
// Taking both addresses out stops further lookups before the cancel opens the lock. The parameter
// is a copy of the shared pointer and keeps the record alive once the lists have dropped it.
void disposeCallback(TimeLock& lock, SharedCallback callback) {
  callback->disposed = true;
  liveCallbacks.erase(callback.get());
  liveCallbacks.erase(callback->clockRecord);
  std::erase(callback->base->callbacks, callback);
  cancelCallback(lock, callback);
  takeClock(lock, *callback);
}

void runIfDue(TimeCallback given) {
  TimeLock lock;
  const SharedCallback callback = findCallback(lock, given);
  // Leaving the queue decides who runs it: of two calls for one entry, only the one that removes
  // it goes on.
  if (callback && std::erase(callback->base->owner->callbacks, callback) > 0)
    runCallback(lock, callback);
}

void takeClockFromCallbacks(TimeLock& lock, const SharedTimeBase& base) {
  for (const SharedCallback& callback : callbacksOf(withSlaves(base))) takeClock(lock, *callback);
}

void giveClockToCallbacks(TimeLock& lock, const SharedTimeBase& base) {
  for (const SharedCallback& callback : callbacksOf(withSlaves(base))) {
    // A callback that a clock refuses stays without one and gets another chance at the next call.
    if (callback->clockRecord || !giveClock(lock, callback)) continue;
    // Those armed before the change of clock are scheduled again; deferred ones keep their place
    // in the queue.
    if (needsWatching(*callback)) tellClock(lock, *callback);
  }
}

// Marks the time base and its slaves as busy, which makes `execute` queue what comes due until
// `end`.
TimeBaseChange::TimeBaseChange(TimeLock& lock, const SharedTimeBase& base)
    : lock_(lock), concerned_(withSlaves(base)) {
  for (const SharedTimeBase& each : concerned_) {
    ++each->busy;
    each->timeIsKnown = false;
  }
}

void TimeBaseChange::end() {
  // The list is emptied as it is taken, so a second call lowers no count twice.
  for (const SharedTimeBase& each : std::exchange(concerned_, {})) --each->busy;
}

// Has to come before `end`, which empties the list used here. Clocks hear of start and stop first,
// then of the time, then of the rate.
void TimeBaseChange::announce(TimeChanges changes) {
  // Once more, since the time may have been worked out again since the change began.
  for (const SharedTimeBase& each : concerned_) each->timeIsKnown = false;
  const std::vector<SharedCallback> callbacks = callbacksOf(concerned_);
  for (const SharedCallback& each : callbacks)
    if ((changes.start || changes.stop) && wantsNotice(*each, noticeStartStopChanges))
      askClock(lock_, *each, ClockStartStopChanged, changes.start, changes.stop);
  if (changes.time) noticeNewTime(lock_, callbacks);
  for (const SharedCallback& each : callbacks)
    if (changes.rate && wantsNotice(*each, noticeRateChanges))
      askClock(lock_, *each, ClockRateChanged);

  const SharedTimeBase base = concerned_.front();
  end();
  // Changes may be nested. The deferred work runs when the last one ends and the count is back at
  // 0.
  if (base->busy == 0) runDeferredWork(lock_, *base->owner, deferredForClock);
}

}  // namespace lumenfold
