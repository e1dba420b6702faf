// A channel is one voice of sound output. It obeys commands, in the order of its queue or at once:
//
//   SoundChannel* channel = nullptr;
//   NewSoundChannel(&channel, sampledSynthesizer, 0, nullptr);
//   const ChannelCommand play{playSoundCommand, 0, toWord(&header)};
//   QueueChannelCommand(channel, &play, false);
//   DisposeSoundChannel(channel, false);  // when the queue has run out
//
// Sound plays in the background: whatever a command points at stays in place until it is over.
//
// A sound that waits in the queue must have the format and sample size of the one before it. Any
// other is skipped, though queueing it answers 0. A new channel expects 8 bits: where another
// first sound has to wait, installSoundCommand prepares the channel for it beforehand.
#pragma once

#include <lumenfold/movie_types.h>
#include <lumenfold/sound_components.h>
#include <lumenfold/wide_math.h>

namespace lumenfold {

// ---- Sound headers -----------------------------------------------------------------------------

/// A standard header ends before `frameCount`; its samples are 8-bit offset binary, mono. Those of
/// an extended one are that or native 16-bit.
inline constexpr std::uint8_t standardSoundEncoding = 0;
inline constexpr std::uint8_t compressedSoundEncoding = 0xFE;
inline constexpr std::uint8_t extendedSoundEncoding = 0xFF;

/// Describes a sampled sound, laid out as within a resource.
struct [[gnu::packed]] SoundHeader {
  std::uint32_t samplePointer;  // samplesFollowHeader or samplesAtAddress
  union {
    std::uint32_t length;        // standard: in frames
    std::uint32_t channelCount;  // the others
  };
  SampleRate sampleRate;
  std::uint32_t loopStart, loopEnd;  // in frames; only notes loop
  std::uint8_t encoding;
  std::uint8_t baseNote;
  std::uint32_t frameCount;  // compressed: in packets
  Extended80 exactRate;      // from its last byte to its first; written, never read
  std::uint8_t reserved1[4];
  FourCharacterCode format;  // compressed
  std::uint8_t reserved2[4];
  std::uint16_t extendedSampleSize;
  std::uint8_t reserved3[6];
  std::int16_t compressionId;  // compressed, as is the rest
  std::uint16_t packetBits;
  std::uint16_t synthesizer;
  std::uint16_t compressedSampleSize;
};
static_assert(sizeof(SoundHeader) == 64);
inline constexpr std::size_t standardSoundHeaderSize = 22;

inline constexpr std::uint32_t samplesFollowHeader = 0;
/// Anything but 0: the header is that of an AddressedSoundHeader.
inline constexpr std::uint32_t samplesAtAddress = 1;

/// A sound whose samples lie elsewhere. It serves wherever a header does.
struct AddressedSoundHeader {
  SoundHeader header;  // with samplesAtAddress
  const void* samples;
};

/// What playScheduledCommand plays. A device that runs has mixed up to 0.3 seconds ahead, and a
/// sound that is to start sooner starts then.
struct ScheduledSound {
  AddressedSoundHeader sound;
  std::uint16_t flags;
  std::int16_t callbackShort;  // the parameters of its callbackCommand
  Word callbackLong;
  ScaledTime startTime;  // on the channel's clock
};
inline constexpr std::uint16_t scheduledAtTime = 1;
inline constexpr std::uint16_t scheduledWithCallback = 2;

// ---- Double buffering --------------------------------------------------------------------------

struct SoundChannel;

/// The samples follow this record.
struct DoubleBuffer {
  std::uint32_t frameCount;  // in packets
  std::uint32_t flags;       // the feeding thread reads and writes them atomically
  Word userValue;
};
inline constexpr std::uint32_t doubleBufferReady = 1;
inline constexpr std::uint32_t doubleBufferIsLast = 4;

/// Two buffers that play in turn. Silence plays while the next one is not ready.
struct DoubleBufferHeader {
  std::int16_t channelCount, sampleSize, compressionId, unused;
  SampleRate sampleRate;
  DoubleBuffer* buffers[2];
  void (*done)(SoundChannel*, DoubleBuffer* played);  // on the feeding thread
  FourCharacterCode format;
};

// ---- Commands ----------------------------------------------------------------------------------

struct ChannelCommand {
  std::uint16_t number;
  std::int16_t shortParameter = 0;
  Word longParameter = 0;
};

/// Durations are in half milliseconds; note 69 is 440 Hz. Sounds, notes, rests and waits are heard
/// one behind the other without a gap. The queue runs as they are mixed, up to 0.3 seconds earlier,
/// and so do its callbacks; what those play on other channels is heard in time with it. A sampled
/// note rings on through a rest until its sound ends, unless quietCommand comes before the rest.
/// From the third on, sounds of 8 bits that play together are softened, and not all alike; those of
/// 16 bits add up.
///
/// Channels that leave a countdown together start together if their sounds are queued by then:
/// pause the queue of the last one until its sound is.
enum ChannelCommandNumber : std::uint16_t {
  idleCommand = 0,
  quietCommand = 3,
  flushQueueCommand = 4,
  reinitCommand = 5,       // long: init flags
  waitCommand = 10,        // short: duration
  pauseQueueCommand = 11,  // the sound goes on; setRateMultiplierCommand with 0 pauses that
  resumeQueueCommand = 12,
  callbackCommand = 13,
  countdownCommand = 14,  // short: channels still to come, this one included; long: names the group

  // For QuerySynthesizer, which answers in the command
  queryInitFlagsCommand = 24,  // short: 1 when it knows all flags in the long
  queryVersionCommand = 25,    // long
  queryTotalLoadCommand = 26,  // short: percent, with one channel more
  queryLoadCommand = 27,       // short: percent, of one channel

  timedNoteCommand = 40,     // short: duration; long: note
  restCommand = 41,          // short: duration
  noteCommand = 42,          // long: note
  setAmplitudeCommand = 43,  // short: 0 to 255
  setTimbreCommand = 44,     // short: 0 to 255
  getAmplitudeCommand = 45,  // long: a std::uint16_t*
  setVolumeCommand = 46,     // long: right << 16 | left
  getVolumeCommand = 47,     // long: a std::uint32_t*

  switchClockCommand = 50,      // short: on or off
  getClockCommand = 51,         // long: an InstanceReference*
  playScheduledCommand = 52,    // long: a ScheduledSound*
  loadDescriptionCommand = 53,  // long: a SoundBufferDescription*, for which the chain is prepared
  setWaveTableCommand = 60,     // short: length; long: the bytes of one period

  installSoundCommand = 80,       // long: a SoundHeader*, from which notes are played
  playSoundCommand = 81,          // long: a SoundHeader*; short: 0 or playAtMiddleC
  setRateCommand = 82,            // long: 16.16, in units of toneSampleRate
  playSoundAgainCommand = 83,     // as playSoundCommand
  playDoubleBufferCommand = 84,   // long: a DoubleBufferHeader*
  getRateCommand = 85,            // long: a std::uint32_t*
  setRateMultiplierCommand = 86,  // long: 16.16
  getRateMultiplierCommand = 87,  // long: a std::uint32_t*
};

/// The sound is shifted from its base note to note 60.
inline constexpr std::int16_t playAtMiddleC = -3141;
/// In a resource's command number: the long parameter is an offset into the resource.
inline constexpr std::uint16_t commandHasOffset = 0x8000;

// ---- Channels ----------------------------------------------------------------------------------

inline constexpr std::int16_t noteSynthesizer = 1;
inline constexpr std::int16_t waveTableSynthesizer = 3;
inline constexpr std::int16_t sampledSynthesizer = 5;
/// Sampled sound through the output device that stands in place of the init flags.
inline constexpr std::int16_t sampledSynthesizerOnDevice = -1;

/// Init flags.
inline constexpr std::uint32_t channelLeftOnly = 2;
inline constexpr std::uint32_t channelRightOnly = 3;
inline constexpr std::uint32_t channelWithoutInterpolation = 4;
inline constexpr std::uint32_t channelForMono = 0x80;
inline constexpr std::uint32_t channelForStereo = 0xC0;

/// Runs on whichever thread runs the queue, and must not wait for others that use sound.
using ChannelCallback = void (*)(SoundChannel*, ChannelCommand*);

struct ChannelPlaybackState;
inline constexpr std::int16_t usualChannelQueueLength = 128;

/// A client that brings its own record sets `queueLength`, and has room for so many commands.
struct SoundChannel {
  SoundChannel* nextChannel;
  ChannelPlaybackState* playbackState;
  ChannelCallback callback;
  Word userValue;
  std::uint32_t reserved;
  ChannelCommand currentCommand;
  std::uint16_t reservedFlags;
  std::int16_t queueLength;
  std::int16_t queueHead;  // -1 when the queue is empty
  std::int16_t queueTail;
  ChannelCommand queue[usualChannelQueueLength];
};

struct SoundChannelStatus {
  std::uint32_t reserved1[3];
  bool busy;
  std::uint8_t reserved2;
  bool paused;
  std::uint8_t reserved3;
  std::uint32_t initFlags;
  std::uint32_t reserved4;
};
static_assert(sizeof(SoundChannelStatus) == 24);

/// `*channel` is the client's own record, or null for one of the library's.
inline constexpr Operation<0x25, 6,
                           ErrorCode(SoundChannel** channel, std::int16_t synthesizer,
                                     std::uint32_t initFlags, ChannelCallback)>
    NewSoundChannel;
/// At once, or when the queue has run out, for which the call waits: for ever while a sound stands
/// still at rate 0.
inline constexpr Operation<0x25, 7, ErrorCode(SoundChannel*, bool now)> DisposeSoundChannel;
/// The modifier is 0.
inline constexpr Operation<0x25, 9,
                           ErrorCode(SoundChannel*, Word modifier, std::int16_t synthesizer)>
    ReinitSoundChannel;

/// An idle channel runs the command at once, and its result is answered. While the queue is full,
/// the call waits, or with `noWait` answers soundQueueFullError.
inline constexpr Operation<0x25, 4, ErrorCode(SoundChannel*, const ChannelCommand*, bool noWait)>
    QueueChannelCommand;
/// What it starts or ends is heard up to 60 ms late: a note under a key gets longer or shorter.
inline constexpr Operation<0x25, 5, ErrorCode(SoundChannel*, const ChannelCommand*)>
    RunChannelCommandNow;
/// Queues playDoubleBufferCommand.
inline constexpr Operation<0x25, 19, ErrorCode(SoundChannel*, const DoubleBufferHeader*)>
    QueueRefillPlayCommand;

inline constexpr Operation<0x25, 10, ErrorCode(std::int16_t synthesizer, ChannelCommand*)>
    QuerySynthesizer;
inline constexpr Operation<0x25, 15,
                           ErrorCode(SoundChannel*, std::int16_t length, SoundChannelStatus*)>
    GetChannelStatus;
/// SoundGetInfo and SoundSetInfo for the channel's source.
inline constexpr Operation<0x25, 34, ErrorCode(SoundChannel*, FourCharacterCode info, void* value)>
    GetChannelInfo;
inline constexpr Operation<0x25, 35, ErrorCode(SoundChannel*, FourCharacterCode info, Word value)>
    SetChannelInfo;

// ---- Sound resources ---------------------------------------------------------------------------

/// Plays a 'snd ' resource. Without a channel it returns when the sound is over, whatever is asked.
/// Until it is over, no thread disposes of the resource; while it plays in the background, the
/// client keeps it locked too.
inline constexpr Operation<0x25, 8, ErrorCode(SoundChannel*, Handle sound, bool inBackground)>
    PlaySoundResource;
inline constexpr Operation<0x25, 29, ErrorCode(Handle sound, std::int32_t* offset)>
    GetSoundHeaderOffset;

}  // namespace lumenfold
