/*
 * Draws bands on the caller's thread or when a time base's callback comes, and reports how they
 * ended. `submit` runs an untimed band directly and appends a timed one to `pending_`. The
 * callback is scheduled for the oldest of these and leads to `runTimed`, which draws it and has
 * `scheduleNext` and `updateCallback` arrange the following one. `running_` says that this chain
 * is alive, and `oldestIsDue_` that its next link is wanted. Threads that draw are entered in
 * `drawing_`, which lets a flush wait for them before it cancels the bands it took.
 */
#include "imagecompression/band_queue.h"

#include <lumenfold/display.h>
#include <lumenfold/errors.h>
#include <lumenfold/image_sequences.h>
#include <lumenfold/threads.h>
#include <lumenfold/time_bases.h>

#include "drawing/ports/pixel_formats.h"

namespace lumenfold {
namespace {

constexpr std::uint16_t drawnFlags = completionFlag::finished | completionFlag::endScreenAccess;
constexpr std::uint16_t missedFlags = drawnFlags | completionFlag::screenMissed;
constexpr std::uint16_t droppedFlags = completionFlag::finished | completionFlag::dropped;

// Needs at least one element. The others keep their order, so slots in `free_` are reused in the
// order in which they came back.
template <typename Element>
Element takeFirst(std::vector<Element>& elements) {
  const Element first = elements.front();
  elements.erase(elements.begin());
  return first;
}

}  // namespace

BandQueue::BandQueue(BandDrawer& drawer, bool drawsWithoutSequence)
    : drawer_(drawer), drawsWithoutSequence_(drawsWithoutSequence) {
  pending_.reserve(capacity);
  for (int slot = 0; slot < capacity; ++slot) {
    alarms_[slot] = {this, slot};
    free_.push_back(slot);
  }
}

void BandQueue::close() {
  if (!callback_) return;
  // The flush still needs the callback, to cancel it, so disposal follows.
  flush();
  TimeCallbackDispose(callback_);
  callback_ = nullptr;
}

// ---- Taking bands in ---------------------------------------------------------------------------

bool BandQueue::admits(std::uint16_t callFlags) {
  if (callFlags & frameFlag::resumeAfterAbort) abortPending_ = false;
  if (abortPending_) return false;
  watchesAbort_ = (callFlags & frameFlag::stopAfterAbort) != 0;
  return true;
}

std::optional<int> BandQueue::reserve(const FrameTimeRecord* when) {
  if (!when) return immediateSlot;
  if (!callback_) {
    callback_ = TimeCallbackNew(when->base, callbackAtTime | callbackOnServiceThread);
    if (!callback_) return std::nullopt;
    timeBase_ = when->base;
  }
  const std::lock_guard lock(mutex_);
  if (free_.empty()) return std::nullopt;
  return takeFirst(free_);
}

void BandQueue::release(int slot) {
  const std::lock_guard lock(mutex_);
  if (slot != immediateSlot) free_.push_back(slot);
}

ErrorCode BandQueue::submit(int slot, const CodecDecompressParams& request,
                            const FrameTimeRecord* when, std::uint8_t dropClass) {
  QueuedBand band{slot, request.completionProc, formatOf(request.destinationPixMap),
                  (request.conditionFlags & codecCondition::codecAccessesScreen) != 0, dropClass};
  std::unique_lock lock(mutex_);
  if (!when) {
    drawing_.push_back(std::this_thread::get_id());
    lock.unlock();
    const ErrorCode result = run(band);
    if (!band.completion.procedure) waitForOtherThreads();
    return result;
  }

  band.time = static_cast<TimeValue>(when->value);
  band.scale = when->scale;
  band.rate = when->rate;
  pending_.push_back(band);
  // While the last band is being drawn `running_` is still true, and the `scheduleNext` of its
  // thread will find this one. Just a band that sets the queue going schedules the callback from
  // here.
  if (std::exchange(running_, true)) return noError;
  lock.unlock();
  drawer_.queueStarted();
  lock.lock();
  // A flush may have emptied the queue while the lock was open for `queueStarted`.
  oldestIsDue_ = !pending_.empty();
  lock.unlock();
  const ErrorCode error = updateCallback();
  if (error == noError) return noError;

  lock.lock();
  if (pending_.empty()) return noError;  // flushed meanwhile, and so reported
  free_.push_back(takeFirst(pending_).slot);
  running_ = oldestIsDue_ = false;
  lock.unlock();
  drawer_.queueStopped(true);
  return error;
}

// ---- Drawing -----------------------------------------------------------------------------------

void BandQueue::onAlarm(TimeCallback, Word reference) {
  const Alarm& alarm = *reinterpret_cast<const Alarm*>(reference);
  alarm.queue->runTimed(alarm.slot);
}

void BandQueue::runTimed(int slot) {
  std::unique_lock lock(mutex_);
  if (!oldestIsDue_ || pending_.front().slot != slot) return;  // taken while the call was under way
  // The band passes from `pending_` to `drawing_` under one lock, so a flush either takes it or
  // waits for it.
  const QueuedBand band = takeFirst(pending_);
  oldestIsDue_ = false;
  drawing_.push_back(std::this_thread::get_id());
  lock.unlock();

  run(band);
  scheduleNext(&band);
}

/// For a band whose thread is entered in `drawing_`. Answers as `submit` does without a time.
ErrorCode BandQueue::run(const QueuedBand& band) {
  // Read once, so that screen access, report and flush concern the same sequence even if
  // `setSequence` comes in between.
  const ImageSequence sequence = sequence_;
  ErrorCode result = noError, answer = noError;
  if (!sequence && drawsWithoutSequence_) {
    result = drawer_.drawBand(band.slot, nullptr);
  } else {
    PixelMap destination{};
    const ErrorCode access = BeginCodecScreenAccess(sequence, &destination, band.accessesScreen);
    const bool fits = formatOf(destination) == band.format;  // else the screen's mode has changed
    if (fits && (access == noError || access == windowMovedNotice)) {
      result = drawer_.drawBand(band.slot, &destination);
      answer = SignalCodecCompletion(sequence, result, drawnFlags, &band.completion);
    } else {
      drawer_.cancelBand(band.slot);
      if (watchesAbort_) abortPending_ = true;  // first: who hears of it may resume at once
      answer = SignalCodecCompletion(sequence, frameWithdrawnError, missedFlags, &band.completion);
    }
  }
  {
    const std::lock_guard lock(mutex_);
    // One entry goes, not all, as bands can nest on a thread when a completion procedure submits
    // another. Entry and slot are held until the report has returned, so a flush on another thread
    // waits for that too.
    drawing_.erase(std::find(drawing_.begin(), drawing_.end(), std::this_thread::get_id()));
    if (band.slot != immediateSlot) free_.push_back(band.slot);
  }
  followAbort(answer, sequence);
  return result;
}

void BandQueue::report(const CodecDecompressParams& request, ErrorCode result,
                       std::uint16_t flags) {
  followAbort(SignalCodecCompletion(request.sequence, result, flags, &request.completionProc),
              sequence_);
}

void BandQueue::followAbort(ErrorCode answer, ImageSequence sequence) {
  if (answer != sequenceAbortedError) return;
  if (watchesAbort_) abortPending_ = true;
  FlushImageSequence(sequence);
}

// ---- Scheduling --------------------------------------------------------------------------------

void BandQueue::scheduleNext(const QueuedBand* ended) {
  std::unique_lock lock(mutex_);
  // `isTooLate` is called without the lock, so it gets copies, and both `skipLate` and the lines
  // after it look at the queue afresh.
  if (running_ && !oldestIsDue_ && pending_.size() >= 2) {
    const QueuedBand oldest = pending_[0], next = pending_[1], newest = pending_.back();
    lock.unlock();
    if (drawer_.isTooLate(ended, oldest, next, newest) && !skipLate(oldest)) return;
    lock.lock();
  }
  const bool goesOn = running_ && !pending_.empty();
  running_ = oldestIsDue_ = goesOn;
  lock.unlock();
  updateCallback();
  if (!goesOn) drawer_.queueStopped(false);
}

/// False when the report ended in a flush.
bool BandQueue::skipLate(const QueuedBand& late) {
  {
    const std::lock_guard lock(mutex_);
    if (oldestIsDue_ || pending_.size() < 2 || pending_[0].slot != late.slot) return true;
    takeFirst(pending_);
    TimeValue& next = pending_[0].time;
    // With the late band at 100 and the next at 140 this gives 140 - 40 / 2 = 120. Going backward,
    // 100 and 60 give 80. The wider type keeps the difference from overflowing.
    next = static_cast<TimeValue>(next - (std::int64_t{next} - late.time) / 2);
  }
  drawer_.skipLateBand(late.slot);
  const ImageSequence sequence = sequence_;
  const ErrorCode answer = SignalCodecCompletion(sequence, noError, droppedFlags, &late.completion);
  release(late.slot);
  if (answer != sequenceAbortedError) return true;
  FlushImageSequence(sequence);
  return false;
}

/// Makes the callback agree with the queue. Only one thread talks to it at a time, so that an old
/// wish can't overtake a new one; a second thread leaves its change to the first.
ErrorCode BandQueue::updateCallback() {
  std::unique_lock lock(mutex_);
  callbackIsStale_ = true;
  if (std::exchange(updatingCallback_, true)) return noError;
  ErrorCode error = noError;
  while (std::exchange(callbackIsStale_, false)) {
    // `oldestIsDue_` implies that a band is pending, so `front` is valid here. The wish is read
    // anew in each round, and a round with nothing due just cancels.
    const std::optional band = oldestIsDue_ ? std::optional(pending_.front()) : std::nullopt;
    lock.unlock();
    TimeCallbackCancel(callback_);
    error = !band ? noError
                  : TimeCallbackSchedule(callback_, onAlarm, toWord(&alarms_[band->slot]),
                                         band->rate < 0 ? whenGoingBackward : whenGoingForward,
                                         band->time, band->scale);
    lock.lock();
  }
  // Cleared under the same lock that found no newer wish, so a thread that comes later starts its
  // own round.
  updatingCallback_ = false;
  return error;
}

// ---- Requests about the queue ------------------------------------------------------------------

/// A band of this thread is not waited for: its completion procedure may be the caller.
void BandQueue::waitForOtherThreads() {
  const auto isOther = [](std::thread::id each) { return each != std::this_thread::get_id(); };
  std::unique_lock lock(mutex_);
  while (std::any_of(drawing_.begin(), drawing_.end(), isOther)) {
    lock.unlock();
    YieldTimeSlice();
    lock.lock();
  }
}

void BandQueue::cancel(const QueuedBand& band, ErrorCode result, std::uint16_t flags) {
  drawer_.cancelBand(band.slot);
  ReportCodecCompletion(sequence_, result, flags, &band.completion);
  release(band.slot);
}

std::int32_t BandQueue::busy() {
  YieldTimeSlice();
  const std::lock_guard lock(mutex_);
  // The caller's own band counts too, so a completion procedure that asks gets 1. Bands that still
  // wait don't count.
  return !drawing_.empty();
}

std::int32_t BandQueue::flush() {
  if (!callback_) return noError;
  std::unique_lock lock(mutex_);
  // With both flags down, `updateCallback` just cancels, and a thread that is still drawing
  // schedules none of these bands afterwards.
  running_ = oldestIsDue_ = false;
  // Copied rather than moved out, so `pending_` keeps the room reserved for it.
  const std::vector<QueuedBand> taken = pending_;
  pending_.clear();
  lock.unlock();
  updateCallback();
  // Timed bands under way were taken off ahead of these; waiting first lets their reports go out
  // first.
  waitForOtherThreads();
  for (const QueuedBand& band : taken) cancel(band, frameWithdrawnError, completionFlag::finished);
  drawer_.queueStopped(false);
  return noError;
}

std::int32_t BandQueue::drop(std::int32_t which) {
  const bool wantsOldest = which & dropOldestFrame;
  std::unique_lock lock(mutex_);
  if (pending_.empty()) return noError;
  // The oldest is reported as dropped without an error, the newest as withdrawn. If just one band
  // waits, both choices hit it.
  const auto place = wantsOldest ? pending_.begin() : pending_.end() - 1;
  const QueuedBand band = *place;
  // While a band is being drawn nothing is due, and its thread schedules the next.
  const bool mustSchedule =
      place == pending_.begin() && (std::exchange(oldestIsDue_, false) || drawing_.empty());
  pending_.erase(place);
  lock.unlock();
  cancel(band, wantsOldest ? noError : frameWithdrawnError,
         wantsOldest ? droppedFlags : completionFlag::finished);
  // With nothing left to wait for, this also stops the queue.
  if (mustSchedule) scheduleNext(nullptr);
  return noError;
}

}  // namespace lumenfold
