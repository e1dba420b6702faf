// The sound media handler. A sample is one frame of sound, whatever the format; the sample table
// gives each the size 1, and the bytes are calculated from the description.
#pragma once

#include "handlers/playing_handler.h"
#include "handlers/sound/play_list.h"
#include "handlers/track_inputs.h"

namespace lumenfold {

// Movie times are turned into play positions that grow in the direction of play, so the queue is
// handled alike forward and backward. cursor_ and playList_ describe the same queue and must be
// cleared together, which stop does. Whatever alters the direction, the scales or the data must
// drop the queue before new sound is added.
class SoundHandler : public PlayingHandler {
 public:
  // ---- sound_handler.cpp -----------------------------------------------------------------------
  std::int32_t open(InstanceReference self);
  ~SoundHandler();
  std::int32_t initialize(Media, Handle reference, FourCharacterCode type);
  // Can be called again for a handler in use: it drops what is queued and takes all settings
  // afresh.
  std::int32_t setUp(const MediaHandlerSetupRecord*);
  std::int32_t readInformation(AtomReaderCursor*, Media);
  std::int32_t writeInformation(AtomWriter*);
  std::int32_t setVolume(std::int16_t);
  std::int32_t setBalance(std::int16_t);
  std::int32_t getBalance(std::int16_t*);
  std::int32_t setHints(std::uint32_t hints, std::uint32_t mask);
  std::int32_t takeSettings(InstanceReference, Media);
  std::int32_t isCompatible(std::uint8_t*, Media, InstanceReference);
  std::int32_t getLead(TimeValue*);
  std::int32_t getPlaybackMargin(FixedPoint*);
  std::int32_t getLookAhead(std::int32_t* milliseconds);
  std::int32_t getLastIdleResult(std::int32_t*);
  std::int32_t getErrorTime(TimeValue*);
  std::int32_t hasCharacteristic(FourCharacterCode, std::uint8_t*);
  std::int32_t getName(CountedText, std::int32_t, std::int32_t* language);
  std::int32_t setInputMap(AtomContainer);
  std::int32_t setInputData(std::int32_t input, std::int32_t, Handle, const void* data,
                            std::int32_t size, const CodecCompletionProc*, Word, Word);
  std::int32_t referencesChanged();
  std::int32_t setAttachedHandle(Handle);

  // ---- sound_samples.cpp -----------------------------------------------------------------------
  std::int32_t descriptionToNative(Handle);
  std::int32_t descriptionToStored(Handle);
  std::int32_t addSampleReference(std::int32_t offset, std::int32_t size, TimeValue duration,
                                  Handle description, std::int32_t count, std::uint16_t flags,
                                  TimeValue*);
  std::int32_t addSampleReferences(Handle description, std::uint16_t flags, TimeValue*,
                                   TimeValue* addedDuration, std::int32_t first, std::int32_t last,
                                   SampleReferenceRecord*, std::int32_t* used);
  std::int32_t getChunkSizes(std::int32_t* preferred, std::int32_t* maximum);
  std::int32_t findSampleAt(TimeValue, SampleTiming*);
  std::int32_t getBytes(std::int32_t first, std::int32_t count, std::int32_t* size);
  std::int32_t getPacketSamples(std::int32_t sample, std::int32_t descriptionIndex,
                                std::int32_t* count);
  std::int32_t getGroupBytes(std::int32_t descriptionIndex, std::int32_t count, std::int32_t,
                             std::int32_t* size);
  std::int32_t getBlock(std::int32_t chunk, Handle*, std::int32_t size);
  std::int32_t copyCachedBytes(Handle to, std::int32_t, std::int32_t, const ChunkPlace*,
                               std::int32_t offsetInChunk, std::int32_t offsetInHandle,
                               std::int32_t size);
  std::int32_t loadRange(TimeValue, TimeValue duration, std::int32_t flags);

  // ---- sound_playing.cpp -----------------------------------------------------------------------
  std::int32_t idle(std::uint32_t flags, std::uint32_t* answer, TimeValue movieTime,
                    const ScaledTime*);
  // Queues sound from the given time without waiting for it; prerollComplete does the waiting.
  std::int32_t preroll(TimeValue movieTime, FixedPoint rate);
  std::int32_t prerollComplete();
  std::int32_t setRate(FixedPoint);
  std::int32_t timeChanged();
  std::int32_t setEnabled(bool);
  std::int32_t editsChanged(TimeValue, TimeValue);
  std::int32_t setDataRef(std::int16_t index, Handle, FourCharacterCode type);
  std::int32_t setPlayRange(TimeValue, TimeValue);
  std::int32_t setMediaTimeScale(TimeScale);
  std::int32_t setMovieTimeScale(TimeScale);
  std::int32_t getClock(InstanceReference*);
  std::int32_t setOutput(ComponentReference);
  std::int32_t getOutput(ComponentReference*);

 private:
  /// Where the queued sound ends.
  struct FillCursor {
    // A copy, which editsChanged must renew when the edits are numbered or placed anew.
    TrackEdit edit;
    // Forward, the next sample starts here; backward, it ends here.
    TimeValue mediaTime;
    // The same place as mediaTime, in movie units and signed by direction.
    PlayPosition position;
    // Set once the cursor has gone back to the start for the next pass; its position is then
    // smaller than the present one although it lies ahead.
    bool wrapped;
  };

  std::int32_t readHeader(AtomReaderCursor*);
  // To be called after any change to volume, balance, gain or the interpolation hint.
  void sendLevel();
  void useTrackPlacement();
  std::int32_t takeInput(std::int32_t input, const void* data, std::int32_t size);

  std::int32_t formatOf(std::int32_t descriptionIndex, SoundFormat&) const;
  std::int32_t formatAt(std::int32_t sample, SoundFormat&) const;

  // Backward, the times 600 and 500 become -600 and -500, so later is still greater. Negating in
  // 64 bits keeps the lowest 32-bit time from overflowing.
  PlayPosition positionOf(TimeValue movieTime) const {
    return forward_ ? movieTime : -std::int64_t{movieTime};
  }
  // The inverse of positionOf, valid only for the direction in which the position was made.
  TimeValue timeAt(PlayPosition position) const {
    return clampedTo32Bits(forward_ ? position : -position);
  }
  /// The time base that the channel's clock drives: the movie's, one of its masters, or none.
  TimeBase drivenTimeBase() const;
  bool hasStopped(PlayPosition now) const;
  // The play list has its own copy of rate, direction and loop, so it must be told again when one
  // of them changes.
  void tellPlayList();
  void stop();
  void closeChannel();
  void refreshPlayRange();
  void installFirstDescription();
  void prerollHere();
  // Does nothing unless the direction changes. A rate of 0 counts as forward.
  void turnTo(FixedPoint rate);

  void placeCursor(const TrackEdit&, TimeValue movieTime, bool wrapped);
  // False when nothing is left to queue; the cursor then stays where it is.
  bool moveToNextEdit();
  std::int64_t loopLength() const;
  DataSchedule scheduleFor(const SoundRun&) const;
  double exactPosition(TimeValue mediaTime) const;
  std::int32_t queueRun(TimeValue mediaLimit);
  // Queues at least up to the given position plus duration, in whole runs, unless the sound ends
  // or enough chunks are held.
  std::int32_t fill(PlayPosition from, std::int64_t duration);

  std::uint32_t headerFlags_ = 0;
  std::uint16_t headerReserved_ = 0;
  // The volume and balance of the track itself; values from inputs are kept apart, so that these
  // return when an input goes.
  std::int16_t volume_ = 0, balance_ = 0;
  InputValues<std::int16_t> gains_, balances_;
  InputValues<SoundPlacement> placements_;

  FixedPoint rate_ = 0;
  bool forward_ = true;  // of what is queued; a preroll may go against the movie
  // Tells setRate that the sound for the start is already queued, so it needn't preroll again.
  bool prerolled_ = false;
  // In movie time; -1 while there is no preroll for prerollComplete to finish.
  TimeValue prerollTime_ = -1;
  std::optional<PlayPosition> prerollLead_;  // while prerolling: what lies before it is waited for
  // Empty when nothing is queued; fill then places it at the position asked for.
  std::optional<FillCursor> cursor_;
  std::int32_t lastError_ = noError;  // since it began to play
  TimeValue lastIdleTime_ = 0;

  TrackChannel channel_{PlayList::runEnded};
  // Built from channel_, so it has to be declared after it; it is also destroyed first.
  PlayList playList_{channel_, chunks_};
};

}  // namespace lumenfold
