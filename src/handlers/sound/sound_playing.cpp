// Keeps the play list filled ahead of the movie's time, and the channel in step with it.
#include <lumenfold/media.h>
#include <lumenfold/movies.h>

#include "handlers/sound/sound_handler.h"

namespace lumenfold {
namespace {

// In seconds at the movie's rate.
constexpr FixedPoint prerollAhead = 0x21000;
// Within this lead the chunks are loaded without a deadline and waited for in prerollComplete. The
// rest of what a preroll queues gets ordinary deadlines.
constexpr FixedPoint prerollLead = 0xF000;
/// The device takes its samples before they are heard: so far ahead, reads can't be left to chance.
constexpr FixedPoint neededSoon = fixedOne / 2;
/// More than anybody can hear in that time. A file may claim that all of it is due at once.
constexpr std::size_t enoughChunks = 16;
constexpr std::int64_t enoughBytes = 32 << 20;

}  // namespace

// ---- Filling -----------------------------------------------------------------------------------

void SoundHandler::placeCursor(const TrackEdit& edit, TimeValue movieTime, bool wrapped) {
  // The media time and the position are both taken from the clamped time, so they name the same
  // place.
  movieTime = std::clamp(movieTime, edit.span.start, edit.span.end);
  cursor_ = {edit, edit.mediaTimeAt(movieTime), positionOf(movieTime), wrapped};
}

/// 0 unless the next pass is queued before the time wraps.
std::int64_t SoundHandler::loopLength() const {
  // Playing backward, the next pass isn't queued ahead.
  if (!loops() || !forward_) return 0;
  // In movie units, from the later of the two starts to the earlier of the two ends. A time base
  // from 600 to 3000 in a movie of 2400 loops over 1800.
  const TimeValue stop =
      std::min(TimeBaseGetStopTime(timeBase_, movieScale_, nullptr), MovieGetDuration(movie_));
  return std::max<std::int64_t>(
      std::int64_t{stop} - std::max(TimeBaseGetStartTime(timeBase_, movieScale_, nullptr), 0), 0);
}

bool SoundHandler::moveToNextEdit() {
  const TrackEdit& last = cursor_->edit;
  const bool goesOn =
      forward_ ? last.span.end < playRange_.end : last.span.start > playRange_.start;
  // The neighbour is found by number, one up or down, and entered at the end that is played first.
  if (const auto next = goesOn ? editNumbered(last.index + (forward_ ? 1 : -1)) : std::nullopt) {
    placeCursor(*next, forward_ ? next->span.start : next->span.end, cursor_->wrapped);
    return true;
  }
  // At most one further pass is queued: a cursor that has wrapped doesn't wrap again until
  // timeChanged has begun that pass.
  const auto first =
      !cursor_->wrapped && loopLength() > 0 ? editAt(playRange_.start) : std::nullopt;
  if (first) placeCursor(*first, playRange_.start, true);
  return first.has_value();
}

DataSchedule SoundHandler::scheduleFor(const SoundRun& run) const {
  // A run of the next pass is due one loop later than its movie time says. At 600 with a loop of
  // 1800 it is due at 2400.
  const std::int64_t time = timeAt(run.start) + (run.wrapped ? loopLength() : 0);
  if (prerollLead_ && !run.wrapped && run.start < *prerollLead_)
    return {{time, noDeadlineScale, timeBase_}};
  // A negative time has no deadline until the movie moves.
  const bool standing = TimeBaseGetEffectiveRate(timeBase_) == 0;
  return {{standing ? -time : time, movieScale_, timeBase_}};
}

/// Of a media time within the cursor's edit, to a part of a unit.
double SoundHandler::exactPosition(TimeValue mediaTime) const {
  const TrackEdit& edit = cursor_->edit;
  // The play list gets this beside the run's rounded ends. With 44100 media units and 600 movie
  // units a second, media time 22051 of an edit that begins at 600 lies at about 900.014, where
  // whole units would say 900.
  const double passed = (static_cast<double>(mediaTime) - edit.mediaTime) * fixedOne / edit.rate;
  const double time = edit.span.start + passed * movieScale_ / mediaScale_;
  return forward_ ? time : -time;
}

/// Queues the samples from the cursor to the end of their chunk, or to the limit.
std::int32_t SoundHandler::queueRun(TimeValue mediaLimit) {
  FillCursor& cursor = *cursor_;
  const auto sampleAt = [&](TimeValue time, SampleTiming& timing) {
    return SampleTableTimeToSample(delegate, time, &timing);
  };
  SampleTiming near, far;
  ChunkPlace place;
  // Backward, the cursor stands behind the sample to play: from 1000 it is the one that contains
  // 999.
  if (const std::int32_t error = sampleAt(forward_ ? cursor.mediaTime : cursor.mediaTime - 1, near))
    return error;
  if (const std::int32_t error = SampleTableSampleToChunk(delegate, near.sample, &place))
    return error;
  std::int64_t farSample =
      forward_ ? std::int64_t{place.firstSample} + place.sampleCount - 1 : place.firstSample;
  // If no sample is found at the limit, the run goes to the end of its chunk.
  if (sampleAt(forward_ ? mediaLimit - 1 : mediaLimit, far) == noError)
    farSample = forward_ ? std::min<std::int64_t>(farSample, far.sample)
                         : std::max<std::int64_t>(farSample, far.sample);
  if (const std::int32_t error =
          SampleTableSampleToTime(delegate, clampedTo32Bits(farSample), &far))
    return error;

  // Moves past the last sample taken, but not past the limit when that falls within a sample.
  cursor.mediaTime =
      forward_ ? std::min(far.time + far.duration, mediaLimit) : std::max(far.time, mediaLimit);
  // The last run ends with its edit, where the next begins, also when it ends within a sample.
  const TimeValue end = std::clamp(forward_ && cursor.mediaTime == mediaLimit
                                       ? cursor.edit.span.end
                                       : cursor.edit.movieTimeAt(cursor.mediaTime),
                                   playRange_.start, playRange_.end);
  // Sample numbers become offsets in the chunk, lowest first in both directions. In a chunk that
  // starts with sample 5001, the samples 5101 to 6000 give offset 100 and count 900. Rounding to
  // movie units could put the end before the start, so the end is held at the start at least.
  SoundRun run = {nullptr,
                  std::min(near.sample, far.sample) - place.firstSample,
                  std::abs(far.sample - near.sample) + 1,
                  place.descriptionIndex,
                  cursor.position,
                  std::max(positionOf(end), cursor.position),
                  exactPosition(forward_ ? far.time + far.duration : far.time),
                  cursor.edit.rate,
                  cursor.wrapped};
  // The cursor has moved on before the chunk is loaded, so a chunk that fails is passed over by
  // the next fill and not tried without end.
  cursor.position = run.end;
  const DataSchedule schedule = scheduleFor(run);
  if (const std::int32_t error = chunks_.load(place.chunk, &schedule, run.chunk)) return error;
  playList_.add(std::move(run));
  return noError;
}

std::int32_t SoundHandler::fill(PlayPosition from, std::int64_t duration) {
  // A cursor that playing has overtaken is placed anew at the present position. One that has
  // wrapped is left alone, since its position counts from the start of the next pass and is small
  // without being late.
  if (!cursor_ || (!cursor_->wrapped && cursor_->position < from)) {
    const TimeValue time = std::clamp(timeAt(from), playRange_.start, playRange_.end);
    // The end of a range is not part of it. Backward from 600, the edit wanted is the one at 599.
    const auto edit =
        editAt(std::clamp(forward_ ? time : time - 1, playRange_.start, playRange_.end - 1));
    if (!edit) return noError;
    placeCursor(*edit, time, false);
  }
  const std::int64_t pass = loopLength();
  while (cursor_->position + (cursor_->wrapped ? pass : 0) < from + duration) {
    // Both limits must be passed: many small chunks or a few large ones may still be queued.
    if (chunks_.count() > enoughChunks && chunks_.bytes() > enoughBytes) break;
    const TrackEdit& edit = cursor_->edit;
    // Where the play range cuts the edit short, the media time of the cut is the limit.
    const TimeValue limit = edit.mediaTimeAt(forward_ ? playRange_.end : playRange_.start);
    if (edit.isEmpty() || (forward_ ? cursor_->mediaTime >= limit : cursor_->mediaTime <= limit)) {
      if (!moveToNextEdit()) break;
    } else if (const std::int32_t error = queueRun(limit)) {
      // Other errors end the filling; this one means that the edit reaches beyond the media.
      if (error != invalidTimeError) return error;
      // The edit is longer than the media, if only by rounding. Backward, the sound is yet to come.
      const TimeValue mediaEnd = MediaGetDuration(media_);
      // Backward from beyond the media's end, the cursor skips to that end, and the position moves
      // along so that the gap stays silent.
      if (!forward_ && cursor_->mediaTime > mediaEnd && mediaEnd > limit) {
        cursor_->mediaTime = mediaEnd;
        cursor_->position = std::max(cursor_->position, positionOf(edit.movieTimeAt(mediaEnd)));
      } else {
        // At its limit the edit counts as finished, so the next turn of the loop moves on and
        // can't repeat the same failure.
        cursor_->mediaTime = limit;
      }
    }
  }
  return noError;
}

// ---- The channel -------------------------------------------------------------------------------

TimeBase SoundHandler::drivenTimeBase() const {
  // Without a clock in the channel there is nothing to look for, and the walk up the masters
  // doesn't begin.
  TimeBase base = channel_.clock() ? timeBase_ : nullptr;
  while (base && TimeBaseGetClock(base) != channel_.clock()) base = TimeBaseGetMaster(base);
  return base;
}

void SoundHandler::tellPlayList() {
  PlayList::Setting setting = {delegate,
                               timeBase_,
                               std::max(movieScale_, 1),
                               atRate(fixedOne, rate_),
                               forward_,
                               drivenTimeBase() != nullptr};
  // The loop is told only while playing forward; otherwise the setting has none.
  if (const std::int64_t length = loopLength(); rate_ > 0 && length > 0) {
    const PlayPosition start = std::max(TimeBaseGetStartTime(timeBase_, movieScale_, nullptr), 0);
    setting.loop = {start, start + length};
  }
  playList_.set(setting);
}

void SoundHandler::stop() {
  playList_.clear(keepsChunks());
  cursor_.reset();
}

void SoundHandler::turnTo(FixedPoint rate) {
  if (forward_ == (rate >= 0)) return;
  // Positions change their sign with forward_, so the old queue and cursor have to go before it is
  // switched.
  stop();
  forward_ = rate >= 0;
  prerolled_ = false;
}

/// A channel whose clock drives the movie stays, silent.
void SoundHandler::closeChannel() {
  stop();
  if (!drivenTimeBase()) channel_.close();
}

std::int32_t SoundHandler::getClock(InstanceReference* clock) {
  // The clock belongs to the channel, so asking for it opens one, even before any sound is played.
  const ErrorCode error = channel_.open();
  tell(clock, channel_.clock());
  return error;
}

std::int32_t SoundHandler::setOutput(ComponentReference output) {
  if (std::exchange(channel_.output, output) == output) return noError;
  stop();
  // Noted before takeAside, because afterwards the channel can't tell which clock was its own.
  const TimeBase driven = drivenTimeBase();
  const InstanceReference oldClock = channel_.clock();
  SoundChannel* const old = channel_.takeAside();
  // The movie may pick another clock here while the old one still exists.
  if (movie_ && !TimeBaseGetMaster(timeBase_)) MovieChooseMasterClock(movie_, 0);
  if (!old) return noError;
  // If the time base still runs on the old clock, it has to let go before the channel is disposed
  // of.
  if (driven && TimeBaseGetClock(driven) == oldClock) TimeBaseSetClock(driven, 0, nullptr);
  DisposeSoundChannel(old, true);
  // A new channel is opened only because there was one before; otherwise idle or preroll opens it
  // when needed.
  const ErrorCode error = channel_.open();
  tellPlayList();
  return error;
}

std::int32_t SoundHandler::getOutput(ComponentReference* output) {
  tell(output, channel_.output);
  return noError;
}

// ---- Playing -----------------------------------------------------------------------------------

/// At its time base's stop, which may lie before the end of the track, or while one that has passed
/// an end holds the time: a master, or its own where the mixer can't place the beginning by itself.
/// While the track stands none is asked: that would take a looping one from its end to its start.
bool SoundHandler::hasStopped(PlayPosition now) const {
  if (rate_ != 0 && TimeBaseGetEffectiveRate(timeBase_) == 0) return true;  // its master has gone
  // If this channel's clock drives the movie, its own time base is left out and the check starts
  // with the master.
  const TimeBase first = drivenTimeBase() ? TimeBaseGetMaster(timeBase_) : timeBase_;
  for (TimeBase base = rate_ != 0 ? first : nullptr; base; base = TimeBaseGetMaster(base)) {
    ScaledTime unheld, stop;
    const std::int32_t place = TimeBaseRefreshTime(base, &unheld);
    TimeBaseGetStopTime(base, 0, &stop);
    // The unheld time is where the base would be without its limits. Standing exactly at the stop
    // isn't yet past it.
    if (place == timeHeldAtStart || (place == timeHeldAtStop && unheld.value > stop.value))
      return true;
  }
  // Backward, the end is the time base's start; positionOf makes both directions one comparison.
  const auto end = forward_ ? TimeBaseGetStopTime(timeBase_, movieScale_, nullptr)
                            : TimeBaseGetStartTime(timeBase_, movieScale_, nullptr);
  return now >= positionOf(end) && !loops();
}

std::int32_t SoundHandler::idle(std::uint32_t flags, std::uint32_t* answer, TimeValue movieTime,
                                const ScaledTime* timeBaseTime) {
  tell(answer, 0);
  lastIdleTime_ = movieTime;
  // A negative start means that the track has nothing to play.
  if (playRange_.start < 0) return noError;
  // A preroll may have turned the queue against the movie's direction.
  if (rate_ != 0) turnTo(rate_);
  playList_.removePlayed(keepsChunks());
  const PlayPosition now = positionOf(movieTime);
  // At least one unit while moving, however slow the rate, so that fill has something to ask for.
  const std::int64_t lookAhead = rate_ != 0 ? std::max(atRate(findLookAheadUnit(), rate_), 1) : 0;
  const bool over =
      now > positionOf(forward_ ? playRange_.end : playRange_.start) + lookAhead && !loops();
  // Filling begins before the track does: with a start at 6000 and a look-ahead of 1200, from 4800
  // on.
  const bool early = now < positionOf(forward_ ? playRange_.start : playRange_.end) - lookAhead;
  const bool stopped = hasStopped(now);
  // Sound queued beyond the stopping place would go on playing, so it is dropped.
  if (stopped && cursor_ && (cursor_->wrapped || cursor_->position > now)) stop();
  if (volume_ <= 0 || gains_.valueOr(unityGain) < 0 || rate_ == 0 || over || early || stopped) {
    if (TrackChannel::refused) closeChannel();  // for the track that was refused
    return noError;
  }
  if (!channel_.get()) {
    // While a refusal stands, this track leaves the free channel to the one that was refused.
    if (TrackChannel::refused) return noError;
    if (const ErrorCode error = channel_.open()) return lastError_ = error;
  }
  prerolled_ = false;
  // Repeated at each idle, because the loop and the driven time base can change without a call to
  // this handler.
  tellPlayList();
  MediaHandlerIdle(delegate, flags, nullptr, movieTime, timeBaseTime);
  // The list is evaluated from left to right: runs are queued, then the reads that are needed soon
  // are finished, then the sound is started. Each step is taken even if an earlier one failed, and
  // the last error is the one kept.
  for (const std::int32_t error :
       {fill(now, lookAhead),
        playList_.completeReads(now + 1 + atRate(atRate(movieScale_, neededSoon), rate_)),
        playList_.start(now)})
    if (error) lastError_ = error;
  // Errors of these steps aren't returned; getLastIdleResult reports them.
  return noError;
}

std::int32_t SoundHandler::preroll(TimeValue time, FixedPoint rate) {
  prerollTime_ = -1;
  lastError_ = noError;
  if (playRange_.start < 0 || volume_ < 1) {
    closeChannel();
    return noError;
  }
  // turnTo drops the queue only when the direction changes, so it is dropped here for a preroll in
  // the same direction.
  stop();
  turnTo(rate);
  if (const ErrorCode error = channel_.open()) return error;
  tellPlayList();
  prerollTime_ = time;
  const TimeValue second = atRate(movieScale_, rate);
  // Has to be set before fill, since scheduleFor compares each run with it.
  prerollLead_ = positionOf(time) + atRate(second, prerollLead);
  const std::int32_t error = fill(positionOf(time), atRate(second, prerollAhead));
  prerolled_ = error == noError;
  return error;
}

/// So that the chain is there when the sound begins.
void SoundHandler::installFirstDescription() {
  // Static, so that the pointer given to the channel stays valid after the return.
  static constexpr std::uint8_t nothing = 0;
  Handle description = nullptr;
  SoundFormat format;
  if (SampleTableGetDescription(delegate, 1, &description) || readSoundFormat(description, format))
    return;
  AddressedSoundHeader sound = soundHeaderFor(format);
  sound.samples = &nothing;
  channel_.prepareFor(sound, description, format);
}

std::int32_t SoundHandler::prerollComplete() {
  // Taking the lead away gives later runs their deadlines again, and makes a second call do
  // nothing.
  const auto lead = std::exchange(prerollLead_, std::nullopt);
  if (!lead || !channel_.get() || prerollTime_ < 0) return noError;
  const std::int32_t error = playList_.completeReads(*lead);
  if (error) lastError_ = error;
  tellPlayList();
  // With the movie standing, the start is left to the moment it moves. If it moves already, idle
  // starts the sound and only the chain is prepared.
  if (rate_ == 0) {
    playList_.startWhenMoving(positionOf(prerollTime_));
  } else {
    installFirstDescription();
  }
  return error;
}

void SoundHandler::prerollHere() {
  if (movie_ && MediaHandlerPreroll(target_, MovieGetTime(movie_, nullptr), rate_) == noError)
    MediaHandlerPrerollComplete(target_);
}

std::int32_t SoundHandler::setRate(FixedPoint rate) {
  if (rate == 0) {
    // Must come before stop, which empties the list, and before turnTo, which may change the sign
    // of positions.
    playList_.noteStop(positionOf(MovieGetTime(movie_, nullptr)));
    stop();
    prerolled_ = false;
  }
  turnTo(rate);
  // Only a start from standing needs a preroll; going from one rate to another in the same
  // direction keeps the queue.
  const bool starts = std::exchange(rate_, rate) == 0 && rate != 0;
  tellPlayList();
  if (starts && !prerolled_) prerollHere();
  return noError;
}

std::int32_t SoundHandler::timeChanged() {
  // The jump back of a looping movie is expected: the next pass is already queued and goes on
  // without a gap.
  if (rate_ > 0 && loopLength() > 0 && playList_.beginNextPass(keepsChunks())) {
    // The pass that was ahead is now the present one, so the cursor may wrap again.
    cursor_->wrapped = false;
    const PlayPosition now = positionOf(MovieGetTime(movie_, nullptr));
    playList_.completeReads(now + 1);
    return playList_.start(now);
  }
  // After any other jump the queue belongs to the wrong time and is built anew.
  stop();
  prerolled_ = false;
  if (rate_ != 0) prerollHere();
  return noError;
}

// ---- The track ---------------------------------------------------------------------------------

void SoundHandler::refreshPlayRange() {
  const TimeSpan before = std::exchange(playRange_, findPlayRange());
  const bool hasNextPass = cursor_ && cursor_->wrapped;  // queued behind the end before
  // An end that moves further out leaves the queue valid, as fill simply goes on past the old one.
  // With the next pass already queued behind that old end, the added sound would be missing.
  if (playRange_.start != before.start || playRange_.end < before.end ||
      (playRange_.end > before.end && hasNextPass))
    stop();
  if (playRange_.start < 0) closeChannel();
}

std::int32_t SoundHandler::setEnabled(bool enabled) {
  if (!enabled) {
    closeChannel();
    prerolled_ = false;
  }
  const std::int32_t error = MediaHandlerSetEnabled(delegate, enabled);
  // Comes after the delegate has been told, so that the range is found for the new state.
  refreshPlayRange();
  return error;
}

std::int32_t SoundHandler::setDataRef(std::int16_t index, Handle reference,
                                      FourCharacterCode type) {
  // Not done through stop, which may keep chunks.
  playList_.clear(false);  // it has bytes of the old data
  cursor_.reset();
  return MediaHandlerSetDataRef(delegate, index, reference, type);
}

// What is queued from the changed time on is no longer the track's sound.
std::int32_t SoundHandler::editsChanged(TimeValue time, TimeValue duration) {
  const std::int32_t error = MediaHandlerEditsChanged(delegate, time, duration);
  // Playing forward, sound that ends at or before the changed time is still right and stays.
  if (cursor_ && (!forward_ || cursor_->wrapped || time < cursor_->position)) stop();
  // The cursor's copy of its edit may have a changed number or span, and moveToNextEdit relies on
  // both. The position is where the queued sound ends, so the edit is looked up one unit before:
  // at 1200 it is the one that holds 1199.
  if (const auto edit = cursor_ ? editAt(clampedTo32Bits(cursor_->position - 1)) : std::nullopt)
    cursor_->edit = *edit;
  refreshPlayRange();
  return error;
}

// The arguments aren't used; refreshPlayRange finds the range again by itself.
std::int32_t SoundHandler::setPlayRange(TimeValue, TimeValue) {
  refreshPlayRange();
  return noError;
}

std::int32_t SoundHandler::setMediaTimeScale(TimeScale scale) {
  // The cursor's media time is in the old scale and can't be carried over.
  if (std::exchange(mediaScale_, scale) != scale) stop();
  refreshPlayRange();
  return MediaHandlerSetMediaTimeScale(delegate, scale);
}

std::int32_t SoundHandler::setMovieTimeScale(TimeScale scale) {
  // Positions of queued runs count in movie units, so a new scale makes them wrong.
  if (std::exchange(movieScale_, scale) != scale) stop();
  refreshPlayRange();
  return noError;
}

}  // namespace lumenfold
