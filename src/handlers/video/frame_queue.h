// The frames that a playing video track will show next, in play order.
//
// Only `frameEnded` runs on other threads. It leaves a report, and touches nothing else; whoever
// holds the library lock collects the reports. Frames never move and are never freed before the
// queue, so a report that comes late finds its frame.
#pragma once

#include <lumenfold/image_types.h>

#include <chrono>
#include <condition_variable>
#include <list>
#include <mutex>

#include "handlers/held_chunks.h"

namespace lumenfold {

class FrameQueue;

struct QueuedFrame {
  std::int32_t sample;
  SampleLocation location;
  HeldChunks::Hold chunk;
  TimeValue start, end;    // movie time; equal for a frame that is only needed to decode others
  TimeValue displayStart;  // where it would start if its edit didn't cut it
  TimeValue due;           // when the codec is to show it, once it has been asked to
  bool isSync;
  bool needsIdle;  // can't be scheduled: what comes before it isn't on the screen
  bool wrapped;    // of a loop's next pass

  enum State { waiting, inFlight, done } state = waiting;
  FrameQueue* queue = nullptr;

  bool covers(TimeValue time) const { return !wrapped && start <= time && time < end; }
};

class FrameQueue {
 public:
  using Frames = std::list<QueuedFrame>;
  using Position = Frames::iterator;

  struct Report {
    QueuedFrame* frame;
    ErrorCode result;
    std::uint16_t flags;
  };

  Position begin() { return frames_.begin(); }
  Position end() { return frames_.end(); }
  bool empty() const { return frames_.empty(); }
  QueuedFrame& back() { return frames_.back(); }
  Position covering(TimeValue time);

  std::size_t capacity = 0;
  /// When it is full, the first frame that is done goes, with all before it.
  bool makeRoom(bool keepCached);
  void push(QueuedFrame);
  /// Of the machine's time: the platform's clock may stand still.
  std::chrono::milliseconds longestWait{3000};
  /// Waits for frames in flight; one that doesn't end is kept aside with its bytes.
  void remove(Position first, Position last, bool keepCached);
  /// Frames that are kept aside can't keep the codec's own memory.
  void dropBorrowedChunks();
  /// The sequence is gone, and will report nothing more.
  void forgetFlights();

  int framesInFlight() const { return inFlight_; }
  /// The frame is in flight until this record's procedure is called, or it is taken back.
  CodecCompletionProc launch(QueuedFrame&);
  void takeBack(QueuedFrame&);
  /// The frames that have ended since the last call: done, or waiting again after an error.
  std::vector<Report> collectReports();

 private:
  static void frameEnded(ErrorCode result, std::uint16_t flags, Word frame);

  Frames frames_, setAside_, spare_;
  int inFlight_ = 0;

  std::mutex mutex_;  // guards the reports
  std::condition_variable reported_;
  std::vector<Report> reports_;
};

}  // namespace lumenfold
