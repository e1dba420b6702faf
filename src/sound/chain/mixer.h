// The mixer: a list of sources, each with a converter chain of its own, added up into one buffer.
// It has no lock; its owner lets one thread in at a time. A request's routines may call it again.
#pragma once

#include <lumenfold/movie_types.h>

#include <memory>
#include <span>
#include <vector>

#include "sound/chain/formats.h"
#include "sound/chain/mixing.h"

namespace lumenfold {

/// For the whole mixer: how many microseconds after the next pull its frames will be heard; less
/// than 0 if they should have been already. A device pulls ahead, and sources that start at a time
/// must not depend on how far.
inline constexpr FourCharacterCode soundAheadInfo = "ahed"_4cc;

/// Of a device: whether its mixer is pulled, or what it has pulled is still heard. The mixer of a
/// client's own device answers only while it is pulled.
inline constexpr FourCharacterCode soundIsHeardInfo = "hear"_4cc;

/// For one source: a MixProgress.
inline constexpr FourCharacterCode mixProgressInfo = "mixd"_4cc;
struct MixProgress {
  std::int64_t frames = 0;  // until now
  SampleRate rate = 0;
};

/// A flag of what is played: it continues the request before. What that was too short to leave out,
/// having started late, is left out of this; and if that was stopped, so is what is still heard of
/// it.
inline constexpr std::uint32_t soundContinues = 0x200;

/// For one source: a SoundAlarm, which the mixer copies, or null to take it back. It rings when so
/// much more of the source's time has been mixed, silence included, and only once. What it starts
/// is heard from that very place on.
inline constexpr FourCharacterCode soundAlarmInfo = "alrm"_4cc;
struct SoundAlarm {
  std::uint32_t microseconds = 0;
  void (*ring)(Word owner) = nullptr;
  Word owner = 0;
};

/// Its address is its id.
struct MixerSource {
  enum class State { removed, idle, scheduled, playing };

  InstanceReference head = 0;
  bool headIsFilter = false;
  SoundBufferDescription builtFor = {};

  State state = State::idle;
  State nextState = State::idle;              // from the next pull on
  SourceBufferRequest* request = nullptr;     // until it is complete
  SoundBufferDescription* current = nullptr;  // what is left of the chain's last answer

  mixing::Volumes volumes;
  mixing::VolumeTables tables;

  InstanceReference clock = 0;
  ScaledTime startTime = {};
  SoundBufferDescription leadIn = {};          // the silence before that time
  std::int64_t framesToSkip = 0;               // when it has passed
  std::int64_t stoppedAt = 0, heardUntil = 0;  // by the clock

  SoundAlarm alarm;
  std::int64_t framesToAlarm = 0;
  std::int64_t partOfFrame = 0;  // what the alarms so far were short of their time

  void setState(State both) { state = nextState = both; }
  bool hasAlarm() const { return alarm.ring != nullptr; }
  void setVolumes(mixing::Volumes);
  bool hasFrames() const { return state == State::playing && current && current->frameCount > 0; }
  bool hasFramesOf(int sampleBytes) const {
    return hasFrames() && sampleBytesOf(*current) == sampleBytes;
  }
};

class Mixer {
 public:
  Mixer();
  ~Mixer();
  Mixer(const Mixer&) = delete;

  /// Takes down every chain that has this stage, whosever mixer it plays in. Its sound ends.
  static void dropChainsWith(InstanceReference stage);

  // mixer.cpp
  std::int32_t proposeFormat(const SoundBufferDescription*, SoundBufferDescription**);
  std::int32_t addSource(SoundSourceId*);
  std::int32_t removeSource(SoundSourceId);
  std::int32_t setSource(SoundSourceId, InstanceReference);
  std::int32_t getSource(SoundSourceId, InstanceReference*);
  std::int32_t getInfo(SoundSourceId, FourCharacterCode, void*);
  std::int32_t setInfo(SoundSourceId, FourCharacterCode, Word);
  std::int32_t startSources(std::int16_t count, const SoundSourceId*);
  std::int32_t stopSources(std::int16_t count, const SoundSourceId*);
  std::int32_t pauseSources(std::int16_t count, const SoundSourceId*);
  std::int32_t setSourceBuffer(SoundSourceId, SourceBufferRequest*, std::uint32_t actions);

  // mixer_pull.cpp
  std::int32_t nextBuffer(SoundBufferDescription**);

 private:
  MixerSource* find(SoundSourceId) const;
  void dropFrames(MixerSource&);
  void release(MixerSource&);
  void closeChain(MixerSource&);
  std::int32_t setNextStates(std::span<const SoundSourceId>, MixerSource::State);
  std::int32_t fitChain(MixerSource&, SoundBufferDescription input);
  std::int32_t play(MixerSource&, SourceBufferRequest&, std::uint32_t actions);
  std::int32_t schedule(MixerSource&, const SourceBufferRequest&);
  std::int32_t insertFilter(MixerSource&, const PreMixFilter&);
  void setAlarm(MixerSource&, const SoundAlarm&) const;
  void setRate(SampleRate);

  std::int32_t openClock(MixerSource&);
  std::int32_t useClock(MixerSource&, InstanceReference);
  void releaseClock(MixerSource&);
  void noteStop(MixerSource&) const;
  void reckonLeadIn(MixerSource&, const ScaledTime& now);

  void stepClock();
  bool fetch(MixerSource&);
  void complete(MixerSource&);
  void startHere(MixerSource&);
  std::int32_t nextStretch() const;
  void spend(MixerSource&, std::int32_t frames);
  void ringIfDue(MixerSource&);
  void fetchAll();
  MixerSource* loneSource() const;
  bool passThrough();
  void mix();
  bool mixBytes(std::span<std::uint8_t> stereo);
  void mixWords(std::int32_t frames);
  void padWithSilence();

  std::vector<std::unique_ptr<MixerSource>> sources_;
  SoundBufferDescription format_ = {};  // as proposed; its frames are those of one pull
  SoundBufferDescription answer_ = {};
  const MixerSource* passedThrough_ = nullptr;  // whose own samples the answer points at
  const MixerSource* completing_ = nullptr;     // what it plays next follows without a gap
  bool pulling_ = false, pulledBefore_ = false;
  bool startsMore_ = false;        // since all sources were asked for frames
  bool sidesDiffer_ = false;       // of the 8-bit mix
  std::int32_t place_ = 0;         // in the pull: what the sources start now is heard from there on
  std::int64_t pulledFrames_ = 0;  // before this pull

  InstanceReference clock_ = 0;
  bool ownsClock_ = false, clockFollowsHardware_ = false;
  Word microsecondsAhead_ = 0;
  ScaledTime pullHeardAt_ = {};   // by the clock: its first frame
  std::int64_t pulledUntil_ = 0;  // by the clock: when all will have been heard

  // Room for one pull, in stereo
  std::vector<mixing::ByteSource> byteSources_;
  std::vector<std::uint8_t> bytes_;
  std::vector<std::int32_t> sums_;
  std::vector<std::int16_t> words_;
};

}  // namespace lumenfold
