// Fills the frame queue ahead of the movie's time, and has the frames' chunks read.
#include "handlers/video/video_handler.h"

namespace lumenfold {

/// So that a whole group of frames fits, and one and a half times the look-ahead.
void VideoHandler::sizeQueue() {
  constexpr std::int64_t fewestFrames = 30, mostFrames = 100;
  std::int32_t syncGap = 0, samples = 0;
  SampleTiming last = {};
  SampleTableGetLongestSyncGap(delegate, &syncGap);
  SampleTableCountSamples(delegate, &samples);
  SampleTableSampleToTime(delegate, samples, &last);
  const double seconds = static_cast<double>(last.time + last.duration) / std::max(mediaScale_, 1);
  const double ahead = 1.5 * findLookAheadUnit() / std::max(movieScale_, 1);
  const double framesAhead =
      seconds > 0 ? std::min<double>(samples * ahead / seconds, mostFrames) : 0;
  queue_.capacity = static_cast<std::size_t>(
      std::clamp(std::max(2 * std::int64_t{syncGap}, static_cast<std::int64_t>(framesAhead)),
                 fewestFrames, mostFrames));
}

void VideoHandler::returnCodecMemory() {
  if (codecBlocks_ == 0) return;
  flushQueue(keepsChunks());
  queue_.dropBorrowedChunks();
}

/// A codec may have memory that it decodes from more quickly.
std::int32_t VideoHandler::loadChunkFor(QueuedFrame& frame, const DataSchedule& schedule) {
  const std::int32_t chunk = frame.location.place.chunk;
  firstTouchedChunk_ = firstTouchedChunk_ ? std::min(firstTouchedChunk_, chunk) : chunk;
  lastTouchedChunk_ = std::max(lastTouchedChunk_, chunk);
  frame.chunk = chunks_.find(chunk);
  if (frame.chunk) return noError;

  std::int32_t size = 0;
  void* memory = nullptr;
  if (const std::int32_t error = SampleTableGetChunk(delegate, chunk, &size, nullptr)) return error;
  const auto takenBack = [](void*, Word handler) {
    fromWord<VideoHandler*>(handler)->returnCodecMemory();
  };
  const ErrorCode refusal =
      sequence_ ? SequenceNewCodecMemory(
                      sequence_, &memory,
                      clampedTo32Bits(std::int64_t{size} + std::int64_t{sizeof(ChunkBlockHeader)}),
                      0, takenBack, toWord(this))
                : codecUnsupportedError;
  if (refusal == codecMemoryKeptError) return refusal;
  if (refusal || !memory) return chunks_.load(chunk, &schedule, frame.chunk);
  ++codecBlocks_;
  const auto giveBack = [this, memory] {
    SequenceDisposeCodecMemory(sequence_, memory);
    --codecBlocks_;
  };
  return chunks_.loadInto(memory, giveBack, chunk, &schedule, frame.chunk);
}

/// The further a frame is from its key frame, the less its read matters.
std::int32_t VideoHandler::queueFrame(QueuedFrame frame, std::int32_t distanceFromSync) {
  if (const std::int32_t error = locateSample(delegate, frame.sample, frame.location)) return error;
  DataSchedule schedule = {{0, noDeadlineScale, timeBase_}};
  if (prerollTime_ < 0) {
    const TimeValue pass = frame.wrapped ? playRange_.end - playRange_.start : 0;
    schedule.time = {rate_ >= 0 ? std::int64_t{frame.start} + pass : std::max(frame.end - pass, 0),
                     movieScale_, timeBase_};
    schedule.priority -=
        std::min<std::int32_t>(distanceFromSync, std::numeric_limits<std::uint8_t>::max()) *
        fixedOne;
  }
  if (const std::int32_t error = loadChunkFor(frame, schedule)) return error;
  queue_.push(std::move(frame));
  return noError;
}

/// The sample is the one at that time. Kept: the start of one that its edit cuts off is reckoned
/// back without the edit's rate.
VideoHandler::FrameTimes VideoHandler::timesOf(const SampleTiming& timing, const TrackEdit& edit,
                                               TimeValue time) const {
  const TimeValue start =
      std::clamp(edit.movieTimeAt(timing.time), std::min(playRange_.start, time), time);
  const TimeValue end = std::clamp(edit.movieTimeAt(timing.time + timing.duration), time + 1,
                                   std::max(playRange_.end, time + 1));
  const std::int64_t cut = std::max<std::int64_t>(std::int64_t{edit.mediaTime} - timing.time, 0);
  constexpr std::int64_t longest = std::numeric_limits<TimeValue>::max();
  const std::int64_t displayStart = start - cut * movieScale_ / std::max(mediaScale_, 1);
  return {start, end, static_cast<TimeValue>(std::max(displayStart, end - longest))};
}

std::int32_t VideoHandler::queueNextFrame(bool forward) {
  const PrefetchCursor cursor = *cursor_;
  const TrackEdit& edit = cursor.edit;
  const TimeValue time = forward ? cursor.time : cursor.time - 1;
  SampleTiming timing;
  if (const std::int32_t error = SampleTableTimeToSample(delegate, edit.mediaTimeAt(time), &timing))
    return error;
  // Backward, the frame before a missed one is due earlier.
  if (const std::int32_t sample = forward ? 0 : notMissed(timing.sample); sample != 0)
    SampleTableSampleToTime(delegate, sample, &timing);
  const FrameTimes times = timesOf(timing, edit, time);
  const TimeValue next = forward ? times.end : times.start;
  // Where playing comes in from elsewhere, the frame before a missed one isn't there yet.
  if (forward && time == std::max(edit.span.start, playRange_.start))
    timing.sample = std::max(notMissed(timing.sample), 1);
  if (isMissed(timing.sample)) {
    cursor_->time = next;
    return noError;
  }

  SyncState sync;
  if (const std::int32_t error = findKeyFrames(timing.sample, sync)) return error;
  QueuedFrame frame = {.sample = timing.sample,
                       .start = times.start,
                       .end = times.end,
                       .displayStart = times.displayStart,
                       .isSync = sync.isSync,
                       .wrapped = cursor.wrapped};
  const std::int32_t before =
      queue_.empty() ? std::max(pictures_.inPort(), pictures_.inBuffer()) : queue_.back().sample;
  const bool follows = forward && before == frame.sample - 1;
  // Behind a gap, an idle comes too late for effects: they get the frame in their queue.
  frame.needsIdle = (cursor.afterGap && consumers_.empty()) || (!sync.isSync && !follows);

  // What the frame depends on is read too, as far as there is room to spare.
  const std::int32_t needed =
      before >= sync.previous && before <= frame.sample ? before + 1 : sync.previous;
  if (forward && frame.sample - needed <= static_cast<std::int32_t>(queue_.capacity / 2)) {
    for (std::int32_t sample = needed; sample < frame.sample && queue_.makeRoom(keepsChunks());
         ++sample) {
      if (isMissed(sample)) continue;
      QueuedFrame basis = frame;
      basis.sample = sample;
      basis.end = basis.displayStart = frame.start;
      basis.isSync = sample == sync.previous;
      basis.needsIdle = true;
      if (const std::int32_t error = queueFrame(basis, sample - sync.previous)) return error;
    }
  }
  if (!queue_.makeRoom(keepsChunks())) return frameQueueError;
  if (const std::int32_t error = queueFrame(std::move(frame), timing.sample - sync.previous))
    return error;
  cursor_ = {edit, next, cursor.wrapped, false};
  return noError;
}

/// To where there is media, through empty edits and once round a loop. False at the end.
bool VideoHandler::advanceCursor(bool forward) {
  for (PrefetchCursor& cursor = *cursor_;;) {
    const TimeSpan span = cursor.edit.span;
    const bool inRange = forward ? cursor.time < playRange_.end : cursor.time > playRange_.start;
    const bool inEdit = forward ? cursor.time < span.end : cursor.time > span.start;
    if (inRange && inEdit && !cursor.edit.isEmpty()) return true;
    if (inRange) {
      const auto next = editNumbered(cursor.edit.index + (forward ? 1 : -1));
      if (!next) return false;
      cursor = {*next, forward ? span.end : span.start, cursor.wrapped, cursor.edit.isEmpty()};
    } else {
      const auto first = loops() && !cursor.wrapped
                             ? editAt(forward ? playRange_.start : playRange_.end - 1)
                             : std::nullopt;
      if (!first) return false;
      cursor = {*first, forward ? playRange_.start : playRange_.end, true, false};
    }
  }
}

void VideoHandler::prefetch(TimeValue time, TimeValue lookAhead, bool forward, Budget budget) {
  if (queue_.capacity == 0) sizeQueue();
  if (std::exchange(queuedForward_, forward) != forward) flushQueue(true);
  const auto aheadBy = [&] {
    const std::int64_t distance =
        forward ? std::int64_t{cursor_->time} - time : std::int64_t{time} + 1 - cursor_->time;
    return distance + (cursor_->wrapped ? playRange_.end - playRange_.start : 0);
  };
  if (!cursor_ || aheadBy() < 0) {
    const TimeValue from = std::clamp(time, playRange_.start, playRange_.end - 1);
    const auto edit = editAt(from);
    if (!edit) return;
    const bool passed = forward ? time >= playRange_.end : time < playRange_.start;
    const TimeValue start = forward != passed ? from : from + 1;
    // What is queued still doesn't lead to what comes now: an idle does.
    cursor_ = {*edit, start, false, !queue_.empty() || (from != time && !passed)};
  }
  while (cursor_ && advanceCursor(forward) && aheadBy() <= lookAhead && !budget.isSpent())
    if (!queue_.makeRoom(keepsChunks()) || queueNextFrame(forward) != noError) break;
}

}  // namespace lumenfold
