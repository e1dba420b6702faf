// Hands the queue's frames to the codec ahead of their time, and keeps the queue true to the
// movie's rate, time and edits.
#include <lumenfold/movies.h>

#include "frame/threads/library_lock.h"
#include "handlers/video/video_handler.h"

namespace lumenfold {
namespace {

constexpr std::int32_t schedulingBudget = 5;  // ticks
/// A track that leans ahead shows its frames this part of a second early.
constexpr std::int32_t leanPart = 8;

}  // namespace

TimeValue VideoHandler::leanAhead() const {
  if (rate_ <= 0 || hints_ & hintNoLeanAhead || displayFlags_ & displayWithoutLeanAhead) return 0;
  return atRate(movieScale_, rate_) / leanPart;
}

/// The last moment stands for the end.
TimeValue VideoHandler::presentTime() const {
  const TimeValue time = MovieGetTime(movie_, nullptr);
  return time == playRange_.end ? time - 1 : time;
}

// ---- The queue ---------------------------------------------------------------------------------

void VideoHandler::collectReports() {
  for (const FrameQueue::Report& report : queue_.collectReports()) {
    if (report.result != noError) {
      if (report.frame->due == lastDueTime_) lastDueTime_ = -1;  // frames may take its time anew
      if (report.flags & completionFlag::screenMissed) {  // an idle finds the way back from there
        pictures_.outdated();
        codecAborted_ = true;
      } else if (report.result != frameWithdrawnError) {
        frameError_ = report.result;
        report.frame->needsIdle = true;
      }
      continue;
    }
    const std::int32_t sample = report.frame->sample;
    noteShown(sample, report.frame->start);
    if (report.flags & completionFlag::dropped) {
      pictures_.dropped(sample);
    } else {
      pictures_.decoded(sample, report.flags & completionFlag::fromChain);
    }
  }
}

void VideoHandler::flushQueue(bool keepCached) {
  flushSequence();
  queue_.remove(queue_.begin(), queue_.end(), keepCached || keepsChunks());
  collectReports();
  cursor_.reset();
  prerolled_ = false;
}

/// A standing movie leaves its chunks to the cache, where it will find them if memory lasts.
void VideoHandler::rest() {
  if (!queue_.empty()) flushQueue(true);
}

void VideoHandler::markDoneUpTo(TimeValue shown) {
  const auto frame = queue_.covering(shown);
  if (frame == queue_.end() || frame->state == QueuedFrame::inFlight) return;
  frame->state = QueuedFrame::done;
  // One that was drawn in time, but before an older one: it has to come again.
  for (auto later = std::next(frame); later != queue_.end(); ++later)
    if (later->state == QueuedFrame::done) later->state = QueuedFrame::waiting;
  // Forward, the frames before it are decoded; backward, no coming frame depends on them.
  queue_.remove(queue_.begin(), frame, keepsChunks());
}

bool VideoHandler::isReadyToSchedule(QueuedFrame& frame, TimeValue shown) {
  if (frame.needsIdle || frame.wrapped || !frame.chunk->isLoaded()) return false;
  const bool late = rate_ > 0 ? frame.end <= shown : frame.start > shown;
  const bool early = !late && !frame.covers(shown);
  // Effects keep what an idle gave them until its time is over: their queue replaces it at once.
  if (consumers_.empty() ? late : early && queue_.framesInFlight() == 0) return false;
  if (frame.isSync || queue_.framesInFlight() > 0) return true;
  const std::int32_t inPort = pictures_.inPort();
  return frame.sample == inPort + 1 && (!codecNeedsOrder_ || pictures_.inCodec() == inPort);
}

std::int32_t VideoHandler::scheduleFrame(QueuedFrame& frame) {
  const SampleLocation& location = frame.location;
  InputImage image = {location.place.descriptionIndex, nullptr,
                      frame.chunk->bytesAt(location.offsetInChunk, location.size), location.size};
  SampleTableGetDescription(delegate, image.descriptionIndex, &image.description);
  if (!image.data || !isImageDescription(image.description)) return badMovieAtomError;

  const TimeValue due =
      rate_ > 0 ? std::max(frame.start - leanAhead(), lastDueTime_ + 1) : frame.end;
  const FrameTimeRecord time = {due,
                                movieScale_,
                                timeBase_,
                                frame.end - frame.start,
                                rate_,
                                sizeof time,
                                frame.sample,
                                frameHasVirtualStart,
                                {frame.displayStart, frame.end - frame.displayStart}};
  const bool inBuffer = !frame.isSync && codecWantsBuffer();
  const CodecCompletionProc completion = queue_.launch(frame);
  std::uint16_t answer = 0;
  const std::int32_t error = decode(
      image, inBuffer ? frameFlag::noNewBuffer | frameFlag::useBuffer : frameFlag::noNewBuffer,
      time, &completion, answer);
  if (error) {
    queue_.takeBack(frame);
    collectReports();
    return error;
  }
  lastDueTime_ = frame.due = due;
  pictures_.bufferLost();
  return noError;
}

/// Stops at the first frame that can't be scheduled, which is left to an idle. When that has called
/// off those before it, as they were made for another place, they begin again.
void VideoHandler::scheduleFrames(TimeValue time) {
  const TimeValue shown = shownTime(time);
  collectReports();
  const Budget budget(schedulingBudget);
  for (QueuedFrame& frame : queue_) {
    if (frame.state != QueuedFrame::waiting) continue;
    if (budget.isSpent() || !isReadyToSchedule(frame, shown)) break;
    const int before = queue_.framesInFlight();
    const std::int32_t error = scheduleFrame(frame);
    if (error == frameQueueError && before > 0 && queue_.framesInFlight() == 0)
      return scheduleFrames(time);
    if (error == cannotScheduleError) stalled_ = true;
    if (error) break;
  }
}

// A read that ends on the service thread has its frames scheduled at once, unless somebody is at
// work in the library: then an idle is not far.
void VideoHandler::readEnded(void* bytes, Word handler, ErrorCode result) {
  noteChunkRead(headerBefore<ChunkBlockHeader>(bytes), result);
  if (result != noError || !isInterruptThread()) return;
  const std::unique_lock lock(libraryMutex, std::try_to_lock);
  if (!lock) return;
  VideoHandler& self = *fromWord<VideoHandler*>(handler);
  if (self.busy == 0 && self.schedulesFrames() && self.pictures_.inPort() != 0)
    self.scheduleFrames(self.presentTime());
}

// ---- Starting and stopping ---------------------------------------------------------------------

std::int32_t VideoHandler::preroll(TimeValue time, FixedPoint rate) {
  flushQueue(true);
  if (playRange_.start < 0 || (rate < 0 ? time < playRange_.start : time > playRange_.end))
    return noError;
  sizeQueue();
  prerollTime_ = std::max(time, 0);
  prefetch(time, atRate(movieScale_, rate), rate >= 0, Budget());
  prerolled_ = true;
  return noError;
}

std::int32_t VideoHandler::prerollComplete() {
  const TimeValue time = std::exchange(prerollTime_, -1);
  if (time < 0) return noError;
  for (QueuedFrame& frame : queue_)
    if (chunks_.complete(*frame.chunk) != noError) break;

  std::int32_t error = noError;
  if (const std::int32_t sample = sampleAt(time); sample != 0 && consumers_.empty()) {
    SampleData data;
    SyncState sync;
    error = loadSample(sample, data);
    if (!error && !acceptsDescription(data.image)) error = startSequence(data.image);
    if (!error) error = findKeyFrames(sample, sync);
    const bool isNear = sync.isSync || sample == pictures_.inPort() ||
                        sample == pictures_.inPort() + 1 || sample == pictures_.inBuffer();
    if (bool drew = false; !error && !isNear) error = catchUp(sample, time, false, Budget(), drew);
  }
  const std::int32_t first = std::exchange(firstTouchedChunk_, 0),
                     last = std::exchange(lastTouchedChunk_, 0);
  if (last != 0 && !keepsChunks()) ChunkCacheAct(delegate, first, last, chunksRelease, nullptr, 0);
  return error == nothingVisibleError ? noError : error;
}

std::int32_t VideoHandler::setRate(FixedPoint rate) {
  if (std::exchange(rate_, rate) == rate) return noError;
  if (rate == 0 || queuedForward_ != (rate > 0)) flushQueue(true);
  flushSequence();
  stalled_ = false;
  // The standing frame is drawn now when it was dropped, and consumers get it anew.
  if (rate == 0 && (pictures_.portMissesDropped() || !consumers_.empty())) pictures_.portLost();
  sendOptions();
  return noError;
}

// What is queued stays when the movie goes on from there, as it does when a loop wraps. A consumer
// gets the frame of the new time first, and those behind it anew. That frame may be the one that
// was dropped.
std::int32_t VideoHandler::timeChanged() {
  flushSequence();
  if (rate_ != 0 && pictures_.portMissesDropped()) pictures_.portLost();
  if (rate_ > 0) pictures_.timeJumped();
  if (!consumers_.empty() || drawsByTime()) pictures_.outdated();
  if (queue_.empty() || !cursor_ || !consumers_.empty()) {
    flushQueue(true);
    return noError;
  }
  const TimeValue time = presentTime();
  if (queue_.covering(time) == queue_.end() && cursor_->wrapped) {
    const auto nextPass = std::find_if(queue_.begin(), queue_.end(),
                                       [](const QueuedFrame& frame) { return frame.wrapped; });
    queue_.remove(queue_.begin(), nextPass, keepsChunks());
    for (QueuedFrame& frame : queue_) frame.wrapped = false;
    cursor_->wrapped = false;
  }
  if (queue_.covering(time) == queue_.end()) flushQueue(keepsChunks());
  for (QueuedFrame& frame : queue_) frame.state = QueuedFrame::waiting;
  if (!queue_.empty()) queue_.covering(time)->needsIdle = true;
  return noError;
}

// ---- The track ---------------------------------------------------------------------------------

std::int32_t VideoHandler::setEnabled(bool enabled) {
  if (!enabled) {
    flushQueue(false);
    withdrawFromConsumers();
    setPort(port_, device_);
    pictures_.erased();
  }
  const std::int32_t error = MediaHandlerSetEnabled(delegate, enabled);
  playRange_ = findPlayRange();
  return error;
}

std::int32_t VideoHandler::editsChanged(TimeValue time, TimeValue duration) {
  const std::int32_t error = MediaHandlerEditsChanged(delegate, time, duration);
  flushQueue(true);
  if (drawsByTime()) pictures_.outdated();
  queue_.capacity = 0;
  playRange_ = findPlayRange();
  return error;
}

std::int32_t VideoHandler::setPlayRange(TimeValue, TimeValue) {
  if (const TimeSpan before = std::exchange(playRange_, findPlayRange()); before != playRange_) {
    flushQueue(true);
    if (drawsByTime()) pictures_.outdated();
  }
  return noError;
}

std::int32_t VideoHandler::setMediaTimeScale(TimeScale scale) {
  flushQueue(true);
  mediaScale_ = scale;
  return MediaHandlerSetMediaTimeScale(delegate, scale);
}

std::int32_t VideoHandler::setMovieTimeScale(TimeScale scale) {
  flushQueue(true);
  movieScale_ = scale;
  playRange_ = findPlayRange();
  return noError;
}

}  // namespace lumenfold
