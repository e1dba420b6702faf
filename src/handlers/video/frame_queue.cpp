/*
 * Holds video frames from queueing until the codec has reported on them. Frames move between the
 * lists frames_, setAside_ and spare_ by splicing, which keeps their addresses valid for the
 * codec's completion calls. The completion procedure only adds a report under the mutex;
 * collectReports later applies the reports to the frames. Removed frames that are still in flight
 * wait in setAside_ for their report.
 */
#include "handlers/video/frame_queue.h"

namespace lumenfold {

FrameQueue::Position FrameQueue::covering(TimeValue time) {
  return std::find_if(begin(), end(), [&](const QueuedFrame& frame) { return frame.covers(time); });
}

bool FrameQueue::makeRoom(bool keepCached) {
  if (frames_.size() < capacity) return true;
  const Position done = std::find_if(
      begin(), end(), [](const QueuedFrame& frame) { return frame.state == QueuedFrame::done; });
  // Frames ahead of the first done one go with it, even if they are still waiting or in flight.
  if (done != end()) remove(begin(), std::next(done), keepCached);
  return frames_.size() < capacity;
}

void FrameQueue::push(QueuedFrame frame) {
  if (spare_.empty()) spare_.emplace_back();
  frames_.splice(end(), spare_, spare_.begin());
  // Set before the move, which overwrites the whole reused frame; frameEnded finds its queue
  // through this pointer.
  frame.queue = this;
  back() = std::move(frame);
}

void FrameQueue::remove(Position first, Position last, bool keepCached) {
  // One deadline serves all the frames, so removing several does not multiply the wait.
  const auto deadline = std::chrono::steady_clock::now() + longestWait;
  while (first != last) {
    const Position frame = first++;
    if (frame->chunk) frame->chunk->keepCached = keepCached;
    if (frame->state == QueuedFrame::inFlight) {
      std::unique_lock lock(mutex_);
      const auto isAbout = [&](const Report& report) { return report.frame == &*frame; };
      reported_.wait_until(lock, deadline, [&] { return std::ranges::any_of(reports_, isAbout); });
      // The frame leaves the count here, reported or not, which is why collectReports lowers it
      // only for frames not set aside.
      --inFlight_;
      setAside_.splice(setAside_.end(), frames_, frame);
    } else {
      frame->chunk.reset();
      spare_.splice(spare_.end(), frames_, frame);
    }
  }
}

void FrameQueue::dropBorrowedChunks() {
  for (QueuedFrame& frame : setAside_)
    if (frame.chunk && frame.chunk->borrowed) frame.chunk.reset();
}

void FrameQueue::forgetFlights() {
  for (QueuedFrame& frame : frames_) takeBack(frame);
  for (QueuedFrame& frame : setAside_) {
    frame.state = QueuedFrame::waiting;
    frame.chunk.reset();
  }
  spare_.splice(spare_.end(), setAside_);
}

CodecCompletionProc FrameQueue::launch(QueuedFrame& frame) {
  frame.state = QueuedFrame::inFlight;
  ++inFlight_;
  return {frameEnded, toWord(&frame)};
}

void FrameQueue::takeBack(QueuedFrame& frame) {
  if (frame.state != QueuedFrame::inFlight) return;
  frame.state = QueuedFrame::waiting;
  --inFlight_;
}

void FrameQueue::frameEnded(ErrorCode result, std::uint16_t flags, Word reference) {
  // A call without an error or the drawn flag does not end the flight.
  if (result == noError && !(flags & completionFlag::drawn)) return;
  auto* frame = fromWord<QueuedFrame*>(reference);
  FrameQueue& self = *frame->queue;
  const std::lock_guard lock(self.mutex_);
  self.reports_.push_back({frame, result, flags});
  self.reported_.notify_all();
}

std::vector<FrameQueue::Report> FrameQueue::collectReports() {
  std::vector<Report> reports, fresh;
  {
    const std::lock_guard lock(mutex_);
    reports.swap(reports_);
  }
  for (const Report& report : reports) {
    QueuedFrame& frame = *report.frame;
    // The frame was taken back after its report came in, so the report no longer counts.
    if (frame.state != QueuedFrame::inFlight) continue;
    frame.state = report.result == noError ? QueuedFrame::done : QueuedFrame::waiting;
    fresh.push_back(report);
    const Position aside = std::find_if(setAside_.begin(), setAside_.end(),
                                        [&](const QueuedFrame& other) { return &other == &frame; });
    if (aside == setAside_.end()) {
      --inFlight_;
    } else {
      frame.chunk.reset();
      spare_.splice(spare_.end(), setAside_, aside);
    }
  }
  return fresh;
}

}  // namespace lumenfold
