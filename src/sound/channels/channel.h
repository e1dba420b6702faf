// The inside of a sound channel. Its commands run on the client's thread, on the feeding thread
// when a sound or a duration ends, and on the timer thread when a wait ends that nothing was heard
// before: always under the sound lock.
#pragma once

#include <lumenfold/errors.h>
#include <lumenfold/os_utilities.h>
#include <lumenfold/sound_channels.h>

#include <array>
#include <optional>
#include <vector>

namespace lumenfold {

inline constexpr int loadOfChannel = 7;  // percent, as clients are told

/// A sound header, checked.
struct SampledSound {
  SoundBufferDescription description = {};  // all of it
  CompressionInfo packing;
  std::int32_t loopStart = 0, loopEnd = 0;  // in frames of whole packets; both 0 without a loop
  std::uint8_t baseNote = 0;
};

struct ChannelPlaybackState {
  enum class Playing {
    nothing,
    sound,
    note,
    releasedNote,
    noteTail,      // what lies behind the loop
    awaitsBuffer,  // double buffering
    buffer,
  };

  /// Of a note, rest or wait. The mixer counts it while anything is heard; else it is a timer task.
  struct Timer : TimerTask {
    ChannelPlaybackState* owner;
    bool runs, countedInMix, endsNote;
    std::uint64_t end;  // of a task, in microseconds of the clock
    bool goesOn;        // from there, and not from the present moment
  };

  /// What the note and wave table synthesizers play from.
  struct Tone {
    std::array<std::uint8_t, 256> wave;
    std::int16_t timbre, wantedTimbre;
    std::uint32_t step, phase;  // within the wave, 16.16
    std::array<std::uint8_t, 1024> samples;
  };

  struct DoubleBuffering {
    DoubleBufferHeader header;
    CompressionInfo packing;
    int turn;  // the buffer that plays, or is next
    std::vector<std::uint8_t> silence;
  };

  SoundChannel& channel;
  bool ownsChannel = false;
  ComponentReference deviceComponent = 0;
  InstanceReference device = 0;
  SoundSourceId source = 0;

  std::uint32_t initFlags = 0;
  std::int16_t synthesizer = 0;
  std::uint32_t quality = 1, rateMultiplier = fixedOne;
  std::uint16_t amplitude = 255, leftVolume = fullSoundVolume, rightVolume = fullSoundVolume;
  bool leftMuted = false, rightMuted = false;

  // Each of these holds the queue up, as does the timer.
  bool busy = false;  // with a sound that it waits for
  bool paused = false, countsDown = false;
  ChannelCommand countdown = {};  // while it counts down; other commands may run at once meanwhile

  Playing playing = Playing::nothing;
  SourceBufferRequest request;
  /// Within a completion or a common start the request is held back: whoever runs that sends it.
  bool holdsRequests = false, requestIsHeld = false;

  Timer timer = {};
  /// Of callbacks that have queued what led to the next, all in one moment.
  int callbacksInRow = 0;
  std::int64_t framesAtCallback = 0;  // mixed until the last one
  SampledSound sound;                 // the last one played or installed
  Tone tone = {};
  DoubleBuffering buffering = {};

  // channels.cpp
  bool isBusy() const { return busy || timer.runs; }
  bool isBlocked() const { return isBusy() || paused || countsDown; }
  bool enqueue(const ChannelCommand&, bool asFirst = false);
  void flushQueue();
  /// Until it is empty or held up; answers the last command's result.
  ErrorCode runQueue();
  /// True when a command has left a request for the caller to start.
  bool runQueueHoldingRequests();

  // commands.cpp
  ErrorCode execute(const ChannelCommand&);
  void callBack();
  void takeInitFlags(std::uint32_t);
  ErrorCode setSynthesizer(std::int16_t);
  ErrorCode quiet();
  void startTimer(std::int16_t halfMilliseconds);
  void cancelTimer();
  bool countInMix(std::uint64_t microseconds);
  bool isAnythingHeard() const;
  void takeWaitsIntoMix() const;
  std::uint16_t effectiveLeft() const;
  std::uint16_t effectiveRight() const;

  // playing.cpp
  ErrorCode describe(const void* header, SampledSound&) const;
  ErrorCode prepareSound(const SoundBufferDescription&);
  ErrorCode installSound(const void* header);
  ErrorCode checkInstalledSound() const;
  ErrorCode playSound(const void* header, bool atMiddleC, const ScheduledSound* = nullptr);
  ErrorCode playDoubleBuffer(const DoubleBufferHeader&);
  ErrorCode keepDeviceRunning();
  void renewRequest(const SoundBufferDescription&, SourceBufferRequest::Routine moreData,
                    SourceBufferRequest::Routine completion);
  ErrorCode sendRequest(std::uint32_t actions = 0);

  // notes.cpp
  void startTones();
  ErrorCode playNote(int note, std::optional<std::int16_t> duration);
  ErrorCode setWaveTable(const std::uint8_t* period, std::int16_t length);
  /// The channel's rate multiplier, raised by so many semitones.
  std::uint32_t multiplierFor(int semitones) const;
};

inline ChannelPlaybackState& senderOf(SourceBufferRequest** request) {
  return *fromWord<SoundChannel*>((*request)->userValue)->playbackState;
}

/// Null unless the channel is open. Under the sound lock or the library lock.
ChannelPlaybackState* findChannel(const SoundChannel*);

/// Without a word to its client. The caller has the library lock and not the sound lock.
void destroyChannel(SoundChannel&);

}  // namespace lumenfold
