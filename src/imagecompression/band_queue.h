// Bands that a decompressor draws at once or at their time. The queue does the waiting, the screen
// access and the reports; the codec keeps what it needs for each band in an array of its own:
//
//   const auto slot = queue.reserve(request.frameTime);      // null: at once
//   if (!slot) return frameQueueError;
//   bands[*slot] = ...;
//   return queue.submit(*slot, request, request.frameTime);  // drawBand(slot) follows
//
// Timed bands are drawn by the thread that runs the time base's callbacks, without the library
// lock. A band belongs to whoever took it off the queue. The queue's lock is never held while
// anything outside it runs. `reserve` and `submit` are for one thread at a time.
#pragma once

#include <lumenfold/image_codecs.h>

#include <atomic>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

namespace lumenfold {

struct QueuedBand {
  int slot = 0;
  CodecCompletionProc completion = {};
  FourCharacterCode format = 0;  // of the pixels that it was prepared for
  bool accessesScreen = false;
  std::uint8_t dropClass = 0;  // the codec's, for `isTooLate`
  TimeValue time = -1;
  TimeScale scale = 0;
  FixedPoint rate = 0;
};

/// The codec's side.
class BandDrawer {
 public:
  /// The destination as it is now; null only without a sequence. The answer goes into the report.
  virtual ErrorCode drawBand(int slot, const PixelMap* destination) = 0;
  /// In place of drawBand: flushed, withdrawn, or the screen was out of reach. The report follows.
  virtual void cancelBand(int /*slot*/) {}

  /// A timed band comes while none is waiting.
  virtual void queueStarted() {}
  /// Nothing waits any more; comes on any thread, and with every flush once there is a callback.
  /// `atOnce`: it never ran, because its first band could not be scheduled.
  virtual void queueStopped(bool /*atOnce*/) {}

  /// Asked before the oldest band is scheduled, when another one has ended and at least two wait.
  /// `ended` is null when that one was not drawn but dropped by request.
  virtual bool isTooLate(const QueuedBand* /*ended*/, const QueuedBand& /*oldest*/,
                         const QueuedBand& /*next*/, const QueuedBand& /*newest*/) {
    return false;
  }
  /// In place of drawBand after that answer. The next band is then due half way between the two.
  virtual void skipLateBand(int /*slot*/) {}

 protected:
  ~BandDrawer() = default;
};

class BandQueue {
 public:
  static constexpr int capacity = 30;
  static constexpr int immediateSlot = capacity;  // of a band that is drawn at once
  static constexpr int slotCount = capacity + 1;

  /// `drawsWithoutSequence`: lacking one, bands get no screen access and no report, and don't fail.
  explicit BandQueue(BandDrawer& drawer, bool drawsWithoutSequence = false);
  BandQueue(const BandQueue&) = delete;

  /// Flushes, and waits for the callback. The codec calls it before any of its state goes.
  void close();

  /// That of the last preflight.
  void setSequence(ImageSequence sequence) { sequence_ = sequence; }
  ImageSequence sequence() const { return sequence_; }
  /// That of the first timed band; null before.
  TimeBase timeBase() const { return timeBase_; }

  /// For codecs that keep refusing bands after an abort; asked first of every band request, with
  /// its call flags. False: answer codecAbortedError.
  bool admits(std::uint16_t callFlags);

  /// Nothing when all slots are taken or the time base gives no callback.
  std::optional<int> reserve(const FrameTimeRecord* when);
  /// For a reserved slot that is not submitted.
  void release(int slot);
  /// Without a time the band is drawn and reported now, and the answer is drawBand's; 0 when the
  /// screen was out of reach. With one, an error means that the band could not be scheduled: its
  /// slot is free again, and nothing was reported.
  ErrorCode submit(int slot, const CodecDecompressParams& request, const FrameTimeRecord* when,
                   std::uint8_t dropClass = 0);

  /// Reports a request that never became a band, and follows an abort.
  void report(const CodecDecompressParams& request, ErrorCode result, std::uint16_t flags);

  // The answers to CodecBusy, CodecFlush and CodecDropQueuedFrame.
  std::int32_t busy();
  std::int32_t flush();
  std::int32_t drop(std::int32_t which);

 private:
  /// The callback's reference: it says for which band the call was asked.
  struct Alarm {
    BandQueue* queue;
    int slot;
  };

  static void onAlarm(TimeCallback, Word alarm);
  void runTimed(int slot);
  ErrorCode run(const QueuedBand& band);
  void followAbort(ErrorCode answer, ImageSequence sequence);
  void scheduleNext(const QueuedBand* ended);
  bool skipLate(const QueuedBand& late);
  ErrorCode updateCallback();
  void cancel(const QueuedBand& band, ErrorCode result, std::uint16_t flags);
  void waitForOtherThreads();

  BandDrawer& drawer_;
  const bool drawsWithoutSequence_;
  std::atomic<ImageSequence> sequence_ = nullptr;
  std::atomic<TimeCallback> callback_ = nullptr;
  std::atomic<TimeBase> timeBase_ = nullptr;
  std::atomic<bool> watchesAbort_ = false, abortPending_ = false;
  Alarm alarms_[capacity];

  std::mutex mutex_;                      // guards all below
  std::vector<QueuedBand> pending_;       // oldest first
  std::vector<int> free_;                 // longest unused first
  std::vector<std::thread::id> drawing_;  // one entry for each band that is being drawn
  bool running_ = false;
  bool oldestIsDue_ = false;  // the callback is, or is about to be, scheduled for the oldest band
  bool callbackIsStale_ = false, updatingCallback_ = false;
};

}  // namespace lumenfold
