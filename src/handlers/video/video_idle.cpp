// The video handler's idle: which frame is wanted, and the shortest way to it.
#include <lumenfold/movie_display.h>
#include <lumenfold/movie_editing.h>
#include <lumenfold/regions.h>
#include <lumenfold/tracks.h>

#include "handlers/video/video_handler.h"

namespace lumenfold {
namespace {

// Ticks that an idle may take.
constexpr std::int32_t playingBudget = 6, catchUpBudget = 4, generousBudget = 600;
/// More frames than these are not shown on the way to the wanted one.
constexpr std::int32_t longestShownCatchUp = 100;
/// An idle that has drawn looks only this part as far ahead.
constexpr std::int32_t partOfLookAhead = 8;

}  // namespace

VideoHandler::Budget::Budget(std::int32_t ticks)
    : start_(ticks > 0 ? GetTickCount60() : 0), ticks_(ticks) {}

bool VideoHandler::Budget::isSpent() const {
  return ticks_ > 0 && GetTickCount60() - start_ > static_cast<std::uint32_t>(ticks_);
}

// ---- Which frame -------------------------------------------------------------------------------

/// A sample without bytes stands for a frame that was missed: the one before it still shows.
bool VideoHandler::isMissed(std::int32_t sample) const {
  std::int32_t size = 0;
  return SampleTableGetBytes(delegate, sample, 1, &size) == noError && size == 0;
}

std::int32_t VideoHandler::notMissed(std::int32_t sample) const {
  while (sample > 0 && isMissed(sample)) --sample;
  return sample;
}

/// Nothing can be decoded from a missed frame, though a media may count it as a key frame.
std::int32_t VideoHandler::findKeyFrames(std::int32_t sample, SyncState& sync) const {
  if (const std::int32_t error = findSyncState(delegate, sample, sync)) return error;
  SyncState beyond;
  while (sync.previous > 1 && isMissed(sync.previous) &&
         findSyncState(delegate, sync.previous - 1, beyond) == noError)
    sync.previous = beyond.previous;
  while (sync.next > sample && isMissed(sync.next) &&
         findSyncState(delegate, sync.next, beyond) == noError && beyond.next > sync.next)
    sync.next = beyond.next;
  return noError;
}

/// 0 where the track has no media.
std::int32_t VideoHandler::sampleAt(TimeValue movieTime) const {
  const TimeValue mediaTime = TrackMapToMediaTime(movieTime, track_);
  SampleTiming timing = {};
  if (mediaTime >= 0) SampleTableTimeToSample(delegate, mediaTime, &timing);
  return notMissed(timing.sample);
}

/// Whose picture belongs in the port: later than the movie's time for a track that leans ahead.
TimeValue VideoHandler::shownTime(TimeValue movieTime) const {
  const auto edit = leanAhead() > 0 ? editAt(movieTime) : std::nullopt;
  if (!edit) return movieTime;
  const TimeValue last = std::min(edit->span.end, playRange_.end) - 1;
  return std::max(movieTime,
                  std::min(clampedTo32Bits(std::int64_t{movieTime} + leanAhead()), last));
}

/// While scrubbing, a key frame on the way to a sample is shown first, because that is quick. None
/// when the edit doesn't have it, or the port shows something as near.
std::optional<SampleTiming> VideoHandler::keyFrameFor(std::int32_t sample, const TrackEdit& edit,
                                                      TimeValue movieTime) const {
  SyncState sync, shown;
  SampleTiming keyFrame;
  if (findKeyFrames(sample, sync) != noError) return {};
  const bool goesBack = !sync.isSync && sync.next > sample && movieTime < pictures_.lastShownTime();
  if (SampleTableSampleToTime(delegate, goesBack ? sync.next : sync.previous, &keyFrame)) return {};
  if (findKeyFrames(pictures_.inPort(), shown) == noError &&
      (shown.previous == sync.previous || shown.previous == keyFrame.sample))
    return {};
  const bool inEdit = keyFrame.time + keyFrame.duration > edit.mediaTime &&
                      keyFrame.time <= edit.mediaTimeAt(edit.span.end - 1);
  return inEdit ? std::optional(keyFrame) : std::nullopt;
}

/// A track with an empty clip still decodes in a movie that shows nothing at all.
bool VideoHandler::isHiddenByOthers() {
  if (!clip_ || !RegionIsEmpty(clip_.get()) || !consumers_.empty()) return false;
  if (othersHaveSize_) return *othersHaveSize_;
  othersHaveSize_ = false;
  for (Track track = nullptr; (track = MovieGetNextListedTrack(movie_, track));) {
    FixedPoint width = 0, height = 0;
    if (TrackIsEnabled(track)) TrackGetDimensions(track, &width, &height);
    if (width != 0 || height != 0) othersHaveSize_ = true;
  }
  return *othersHaveSize_;
}

// ---- The way to it -----------------------------------------------------------------------------

void VideoHandler::noteShown(std::int32_t sample, TimeValue movieTime) {
  pictures_.shown(sample, movieTime);
  ++framesShown_;
}

bool VideoHandler::showHeldFrame() {
  if (!sequence_ || !consumers_.empty() || codecAnswer_ & frameOutFlag::inBands || drawsByTime())
    return false;
  constexpr std::uint16_t fromBuffer =
      frameFlag::useBuffer | frameFlag::transferOnly | frameFlag::noNewBuffer;
  const FrameTimeRecord time = {0, movieScale_, nullptr, 0, 0, sizeof time, pictures_.inBuffer()};
  std::uint16_t answer = 0;
  return decode({descriptionIndex_, description_, nullptr, 0}, fromBuffer, time, nullptr, answer) ==
         noError;
}

/// Frames on the way may be seen only while the movie plays, and only if they are not too many,
/// belong to the edit, and don't take the picture back in time.
bool VideoHandler::mayDecodeInPort(std::int32_t wanted, const SyncState& sync,
                                   TimeValue movieTime) const {
  if (!consumers_.empty()) return true;
  if (codecWantsBuffer() && !allAreSyncSamples()) return false;
  if (sync.isSync || wanted == pictures_.inPort() + 1) return true;
  if (rate_ <= 0 || wanted - sync.previous > longestShownCatchUp) return false;
  if (pictures_.inPort() >= sync.previous && pictures_.inPort() < wanted) return true;
  const auto edit = editAt(movieTime);
  SampleTiming keyFrame;
  if (!edit || SampleTableSampleToTime(delegate, sync.previous, &keyFrame) != noError) return false;
  if (sampleAt(std::max(edit->span.start, playRange_.start)) > sync.previous) return false;
  return !drawsOnScreen() || edit->movieTimeAt(keyFrame.time) >= pictures_.lastShownTime();
}

/// On the screen, a film goes on without a damaged frame. Elsewhere its last picture stays until
/// the next key frame: kept.
std::int32_t VideoHandler::runPass(Pass& pass) {
  const std::int32_t known = pass.inBuffer ? pictures_.inBuffer() : pictures_.inPort();
  const bool resumes = known >= pass.sync.previous && known < pass.wanted &&
                       (!codecNeedsOrder_ || known == pictures_.inCodec());
  const std::int32_t first = resumes ? known + 1 : pass.sync.previous;
  for (std::int32_t sample = first; sample <= pass.wanted; ++sample) {
    if (sample != first && pass.budget.isSpent()) break;  // the next idle goes on from here
    if (isMissed(sample)) continue;
    const bool shows = pass.inBuffer ? sample == pass.wanted && pass.showsWanted : true;
    std::uint16_t flags = pass.inBuffer ? frameFlag::useBuffer : frameFlag::refuseBuffer;
    if (sample != pass.wanted) flags |= frameFlag::catchUp;
    if (!shows) flags |= frameFlag::decodeOnly;
    if (pass.inBuffer && resumes) flags |= frameFlag::noNewBuffer;
    std::uint16_t answer = 0;
    const std::int32_t error = decodeNow(sample, pass.movieTime, flags, answer);
    const bool canGoOn = sample != pass.wanted && sample != pass.sync.previous && drawsOnScreen();
    if (error == badCodecDataError && canGoOn) continue;
    if (error) {
      pass.failed = sample;
      return error;
    }
    if (answer & frameOutFlag::usedBuffer) pass.inBuffer = true;
    if (shows) {
      noteShown(sample, pass.movieTime);
      pass.drew = true;
    }
  }
  return noError;
}

/// Without a damaged key frame too: those behind it are decoded from what lies before.
bool VideoHandler::beginsBeforeKeyFrame(Pass& pass) const {
  SyncState before;
  if (pass.failed != pass.sync.previous || pass.failed == pass.wanted || !drawsOnScreen() ||
      findKeyFrames(pass.failed - 1, before) != noError)
    return false;
  pass.sync.previous = before.previous;
  return true;
}

std::int32_t VideoHandler::catchUp(std::int32_t wanted, TimeValue movieTime, bool shows,
                                   Budget budget, bool& drew) {
  SyncState sync;
  if (const std::int32_t error = findKeyFrames(wanted, sync)) return error;
  Pass pass = {wanted, sync, shows, false, budget, movieTime};
  const auto run = [&] {
    pass.inBuffer = !shows || !mayDecodeInPort(wanted, pass.sync, movieTime);
    std::int32_t error = runPass(pass);
    // The codec can't draw straight into the port, or the buffer is a new one without the held
    // frame.
    for (int retries = 2; error == codecRestartError && retries > 0; --retries) {
      pass.inBuffer = true;
      error = runPass(pass);
    }
    return error;
  };
  std::int32_t error = run();
  if (error == badCodecDataError && beginsBeforeKeyFrame(pass)) error = run();
  drew = pass.drew;
  return error == nothingVisibleError ? noError : error;
}

std::int32_t VideoHandler::show(std::int32_t sample, TimeValue movieTime, Budget budget,
                                std::uint32_t& answer) {
  bool drew = sample == pictures_.inBuffer() && showHeldFrame();
  if (drew) noteShown(sample, movieTime);
  const std::int32_t error = drew ? noError : catchUp(sample, movieTime, true, budget, drew);
  if (drew) answer |= idleDrew;
  return error;
}

/// It stays when a frame fails, also where it has to be drawn anew.
void VideoHandler::keepLastPicture(TimeValue movieTime, std::uint32_t& answer) {
  if (pictures_.inPort() == 0 && pictures_.lastShown() != 0)
    show(pictures_.lastShown(), movieTime, Budget(), answer);
}

VideoHandler::Budget VideoHandler::budgetFor(std::uint32_t flags) const {
  if (rate_ == 0 && stoppedBudget_ > 0) return Budget(stoppedBudget_);
  if (flags & idleMustDraw) return Budget(queue_.empty() ? 0 : generousBudget);
  if (rate_ == 0) return Budget(hints_ & hintKeyFramesOnly ? playingBudget : generousBudget);
  return Budget(queue_.empty() ? catchUpBudget : playingBudget);
}

std::int32_t VideoHandler::drawAt(TimeValue time, std::uint32_t flags, std::uint32_t& answer) {
  if (schedulesFrames() && (pictures_.inPort() != 0 || !consumers_.empty()) &&
      !(flags & idleOnlyAsking)) {
    scheduleFrames(presentTime());
    if (consumers_.empty() && queue_.framesInFlight() > 0) return noError;
    time = presentTime();  // frames may have been shown since the task began
    const auto queued = queue_.covering(shownTime(time));
    if (queued != queue_.end() && (queued->state == QueuedFrame::inFlight ||
                                   (queued->state == QueuedFrame::done && pictures_.inPort() != 0)))
      return noError;
    // Behind a late turn, all that an effect has in its queue may be over: the picture comes anew.
    if (queue_.framesInFlight() > 0) pictures_.portLost();
  }
  const TimeValue shown = shownTime(time);
  const std::int32_t wanted = sampleAt(shown);
  if (wanted == 0) return noError;
  const bool isOutdated = drawsByTime() && time != pictures_.lastShownTime();
  if (wanted == pictures_.inPort() && !isOutdated) {
    markDoneUpTo(shown);
    return noError;
  }
  if (flags & idleOnlyAsking) {
    answer |= idleWouldDraw;
    return noError;
  }
  if (isOutdated) pictures_.outdated();
  flushSequence();
  const Budget budget = budgetFor(flags);
  if (!queue_.empty() && queue_.covering(shown) == queue_.end()) flushQueue(true);

  if (const auto edit = hints_ & hintKeyFramesOnly && rate_ >= 0 ? editAt(time) : std::nullopt)
    if (const auto key = keyFrameFor(wanted, *edit, time); key && key->sample != wanted) {
      const std::int32_t error = show(key->sample, edit->movieTimeAt(key->time), budget, answer);
      if (error != badCodecDataError) return error;
    }
  const std::int32_t error = show(wanted, time, budget, answer);
  if (wanted == pictures_.inPort()) markDoneUpTo(shown);
  return error;
}

// ---- The idle ----------------------------------------------------------------------------------

void VideoHandler::keepQueueGoing(TimeValue time, bool drew, Budget budget) {
  if (rate_ == 0) {
    if (!prerolled_ && consumers_.empty()) rest();
    return;
  }
  prerolled_ = false;
  const TimeValue lookAhead = std::max(atRate(findLookAheadUnit(), rate_), 1);
  prefetch(time, drew ? std::max(lookAhead / partOfLookAhead, 1) : lookAhead, rate_ > 0, budget);
  if (schedulesFrames() && pictures_.inPort() != 0) scheduleFrames(presentTime());
}

std::int32_t VideoHandler::idle(std::uint32_t flags, std::uint32_t* out, TimeValue movieTime,
                                const ScaledTime* timeBaseTime) {
  const Budget budget(playingBudget);
  tell(out, 0);
  collectReports();
  if (playRange_.start < 0) withdrawFromConsumers();
  if (playRange_.start < 0 || isHiddenByOthers()) return noError;
  MediaHandlerIdle(delegate, flags, nullptr, movieTime, timeBaseTime);

  synchronous_ = flags & idleSynchronous || !drawsOnScreen();
  // The frames behind one that couldn't be decoded may depend on it.
  const std::int32_t frameError = std::exchange(frameError_, noError);
  if (synchronous_ || flags & idleMustDraw || frameError) flushSequence();
  if (flags & idleMustDraw) {
    pictures_.portLost();
    if (codecAnswer_ & frameOutFlag::inBands) pictures_.bufferLost();
  }
  const TimeValue time = flags & idleAtEnd && movieTime > 0 ? movieTime - 1 : movieTime;
  std::uint32_t answer = 0;
  std::int32_t result = noError;
  if (TrackMapToMediaTime(time, track_) < 0) {
    pictures_.erased();
    withdrawFromConsumers();
  } else {
    result = drawAt(time, flags, answer);
    if (result == memoryFullError) {
      flushQueue(false);
      result = drawAt(time, flags, answer);
    }
    if (result != noError) keepLastPicture(time, answer);
  }
  keepQueueGoing(time, answer & idleDrew, budget);
  for (auto& input : imageInputs_) input.second.releasePassedImages(movieTime, rate_ >= 0);
  tell(out, answer);
  return lastIdleResult_ = result ? result : frameError;
}

}  // namespace lumenfold
