// The chain that sound travels through, and what its stages say to each other:
//
//   source -> decode or convert -> change the rate -> mix -> play
//
// Samples are pulled. A stage answers SoundNextBuffer with a description of its own, which the next
// stage consumes in place: it lowers the frame count and advances the buffer.
#pragma once

#include <lumenfold/components.h>

namespace lumenfold {

// ---- Formats -----------------------------------------------------------------------------------

/// Samples in a second, unsigned 16.16.
using SampleRate = std::uint32_t;
constexpr SampleRate sampleRateOf(std::uint16_t hertz) { return SampleRate{hertz} << 16; }
/// 22,254.5454 Hz: the rate of generated tones, and the unit of the rate commands.
inline constexpr SampleRate toneSampleRate = 0x56EE8BA3;

inline constexpr FourCharacterCode offsetBinarySound = "raw "_4cc;  // 8 bits, 0x80 is silence
inline constexpr FourCharacterCode bigEndianSound = "twos"_4cc;     // signed, 8 or 16 bits
inline constexpr FourCharacterCode littleEndianSound = "sowt"_4cc;  // 16 bits within a chain
inline constexpr FourCharacterCode integer24Sound = "in24"_4cc;
inline constexpr FourCharacterCode integer32Sound = "in32"_4cc;
inline constexpr FourCharacterCode imaSound = "ima4"_4cc;
inline constexpr FourCharacterCode aLawSound = "alaw"_4cc;
inline constexpr FourCharacterCode muLawSound = "ulaw"_4cc;
inline constexpr FourCharacterCode msAdpcmSound = "ms\0\2"_4cc;
inline constexpr FourCharacterCode threeToOneSound = "TES3"_4cc;
inline constexpr FourCharacterCode sixToOneSound = "TES6"_4cc;
inline constexpr FourCharacterCode uncompressedSound = "NONE"_4cc;  // in files and sound input

/// Compression ids.
inline constexpr std::int16_t compressionByFormat = -1;  // so does -2
inline constexpr std::int16_t noSoundCompression = 0;
inline constexpr std::int16_t compression3to1 = 3;
inline constexpr std::int16_t compression6to1 = 4;

/// How a format packs its samples.
struct CompressionInfo {
  std::int32_t recordSize = sizeof(CompressionInfo);
  FourCharacterCode format = 0;
  std::int16_t compressionId = 0;
  std::uint16_t framesPerPacket = 0;
  std::uint16_t bytesPerPacket = 0;  // of one channel
  std::uint16_t bytesPerFrame = 0;   // one packet of all channels
  std::uint16_t bytesPerSample = 0;  // decoded
  std::uint16_t reserved = 0;
};

/// For samples of 24 or 32 bits, ask for integer24Sound or integer32Sound: 'twos' and 'sowt' answer
/// as for 16.
inline constexpr Operation<0x25, 31,
                           ErrorCode(std::int16_t compressionId, FourCharacterCode format,
                                     std::uint16_t channelCount, std::uint16_t sampleSize,
                                     CompressionInfo*)>
    FindSoundDecompressor;
inline constexpr Operation<0x25, 38, ErrorCode(FourCharacterCode format, CountedText name)>
    GetSoundFormatName;

// ---- Buffers and requests ----------------------------------------------------------------------

/// A run of samples.
struct SoundBufferDescription {
  std::uint32_t flags;
  FourCharacterCode format;
  std::uint16_t channelCount;  // 1 or 2
  std::uint16_t sampleSize;    // in bits
  SampleRate sampleRate;
  std::int32_t frameCount;  // in samples also where the format packs them; 0: no more data
  const void* buffer;       // null: so many frames of silence
  Word reserved;
};

/// Flags of what is played.
inline constexpr std::uint32_t soundHasStartTime = 0x100;  // `reserved` points at a ScaledTime
inline constexpr std::uint32_t soundPlaysBackwards = 0x10000;
/// Flags of what a mixer is to produce.
inline constexpr std::uint32_t mixWithoutRateConversion = 0x2;
inline constexpr std::uint32_t mixWithoutVolumes = 0x40;
inline constexpr std::uint32_t mixInAnyLengths = 0x80;  // a lone source passes as it comes

inline constexpr std::uint16_t fullSoundVolume = 0x100;

/// What a source of a mixer plays. It stays its sender's, and in place until it is complete.
/// Closing the mixer or output device completes nothing: stop its sources first.
struct SourceBufferRequest {
  /// Runs on the thread that pulls the chain.
  using Routine = bool (*)(SourceBufferRequest** request);

  std::int32_t recordSize = sizeof(SourceBufferRequest);
  SoundBufferDescription description = {};
  std::uint32_t rateMultiplier = fixedOne;
  std::uint16_t leftVolume = fullSoundVolume, rightVolume = fullSoundVolume;
  std::uint32_t quality = 1;  // 1 interpolates between samples
  std::uint32_t filter = 0;
  Routine moreData = nullptr;    // true when it has refilled the description
  Routine completion = nullptr;  // true when it has stored a request that follows without a gap
  Word userValue = 0;
  std::int16_t result = 0;  // soundRequestPlays, 0, soundStoppedError or why it failed
};
inline constexpr std::int16_t soundRequestPlays = 1;

// ---- The stages --------------------------------------------------------------------------------

inline constexpr FourCharacterCode soundOutputType = "sdev"_4cc;
inline constexpr FourCharacterCode soundMixerType = "mixr"_4cc;
inline constexpr FourCharacterCode soundFilterType = "sift"_4cc;
inline constexpr FourCharacterCode soundCompressorType = "scom"_4cc;
inline constexpr FourCharacterCode soundDecompressorType = "sdec"_4cc;

/// A stage's component flags: what it accepts, and 8 bits higher what it produces.
inline constexpr std::uint32_t acceptsOffsetBinary = 0x1;
inline constexpr std::uint32_t acceptsSignedBytes = 0x2;
inline constexpr std::uint32_t accepts16BitSound = 0x4;
inline constexpr std::uint32_t acceptsStereo = 0x8;
inline constexpr std::uint32_t producesStereo = acceptsStereo << 8;
/// Classes of stages, also as the flags of BuildSoundConverterChain.
inline constexpr std::uint32_t formatConverterStage = 0x10000;
inline constexpr std::uint32_t rateConverterStage = 0x20000;
inline constexpr std::uint32_t soundSourceStage = 0x40000;

/// Names a source of a mixer.
using SoundSourceId = Word;
inline constexpr std::uint32_t prepareSoundOnly = 1;  // an action: the source does not start

/// Output devices only.
inline constexpr ComponentRequest<1, std::int32_t(std::uint32_t zero)> SoundPrepareOutput;
/// The stage takes the source over, and closes it with itself.
inline constexpr ComponentRequest<2, std::int32_t(SoundSourceId, InstanceReference source)>
    SoundSetSource;
inline constexpr ComponentRequest<3, std::int32_t(SoundSourceId, InstanceReference* source)>
    SoundGetSource;
inline constexpr ComponentRequest<4, std::int32_t(SoundBufferDescription** buffer)> SoundNextBuffer;
/// What the stage is to produce. One that can't answers parameterError, and what it can.
inline constexpr ComponentRequest<5, std::int32_t(const SoundBufferDescription* wanted,
                                                  SoundBufferDescription** possible)>
    SoundProposeFormat;

/// Requests from here on travel along the chain until a stage knows them.
inline constexpr std::int16_t firstPassedSoundSelector = 256;
inline constexpr ComponentRequest<257, std::int32_t(SoundSourceId*)> SoundAddSource;
inline constexpr ComponentRequest<258, std::int32_t(SoundSourceId)> SoundRemoveSource;
inline constexpr ComponentRequest<259,
                                  std::int32_t(SoundSourceId, FourCharacterCode info, void* value)>
    SoundGetInfo;
inline constexpr ComponentRequest<260,
                                  std::int32_t(SoundSourceId, FourCharacterCode info, Word value)>
    SoundSetInfo;
inline constexpr ComponentRequest<261, std::int32_t(std::int16_t count, const SoundSourceId*)>
    SoundStartSources;
inline constexpr ComponentRequest<262, std::int32_t(std::int16_t count, const SoundSourceId*)>
    SoundStopSources;
inline constexpr ComponentRequest<263, std::int32_t(std::int16_t count, const SoundSourceId*)>
    SoundPauseSources;
inline constexpr ComponentRequest<264, std::int32_t(SoundSourceId, SourceBufferRequest*,
                                                    std::uint32_t actions)>
    SoundSetSourceBuffer;

// What SoundGetInfo and SoundSetInfo ask of a source and its chain. sound_output.h has more.
inline constexpr FourCharacterCode soundVolumeInfo = "volu"_4cc;          // u32: right << 16 | left
inline constexpr FourCharacterCode soundQualityInfo = "qual"_4cc;         // u32
inline constexpr FourCharacterCode soundRateMultiplierInfo = "rmul"_4cc;  // u32, 16.16
inline constexpr FourCharacterCode soundSampleRateInfo = "srat"_4cc;      // SampleRate
inline constexpr FourCharacterCode soundSampleSizeInfo = "ssiz"_4cc;      // u16
inline constexpr FourCharacterCode soundChannelCountInfo = "chan"_4cc;    // u16
inline constexpr FourCharacterCode soundCompressionInfo = "cmfa"_4cc;     // CompressionInfo
/// Set: a byte that switches the source's clock on or off. Get: its InstanceReference.
inline constexpr FourCharacterCode soundClockInfo = "sclk"_4cc;
/// Set: the clock that the source is to use, or 0.
inline constexpr FourCharacterCode soundGivenClockInfo = "sclc"_4cc;
/// Set: a PreMixFilter.
inline constexpr FourCharacterCode soundPreMixFilterInfo = "prmx"_4cc;
/// A codec's settings, big-endian atoms up to one of type 0. Set: their address. Get: a Handle,
/// which is the caller's.
inline constexpr FourCharacterCode soundFormatAtomsInfo = "wave"_4cc;
/// Get: a u16, 1 when there is an options dialog. Set: runs it.
inline constexpr FourCharacterCode soundOptionsDialogInfo = "optd"_4cc;

/// A stage that goes between a source's chain and the mixer.
struct PreMixFilter {
  ComponentDescription component;
  std::uint32_t reserved;  // 0
  Word* result;            // receives 0
};

/// Opens the stages that turn the input into the output, unless `last`, which it keeps up to date,
/// says that the chain at `head` does so already. Not at interrupt level.
inline constexpr Operation<0x25, 56,
                           ErrorCode(const SoundBufferDescription* input,
                                     const SoundBufferDescription* output,
                                     SoundBufferDescription* last, std::uint32_t stages,
                                     InstanceReference* head, Word ignored)>
    BuildSoundConverterChain;

/// The output's frame count says how much one pull mixes.
inline constexpr Operation<
    0x25, 47, ErrorCode(const SoundBufferDescription* output, Word reserved, InstanceReference*)>
    OpenSoundMixer;
inline constexpr Operation<0x25, 48, ErrorCode(InstanceReference)> CloseSoundMixer;

// ---- The sound clock ---------------------------------------------------------------------------

/// A clock of this subtype counts microseconds, and bends them towards what has been played.
inline constexpr FourCharacterCode soundClockSubtype = "soun"_4cc;
/// Its component flag: the output device reports to it, not the mixer.
inline constexpr std::uint32_t clockFollowsSoundHardware = 0x4;

/// So many more frames have gone to the hardware; 0 when output begins.
inline constexpr ComponentRequest<1024, std::int32_t(std::uint32_t frames, SampleRate)>
    SoundClockSync;
/// Output has paused: the next report starts afresh.
inline constexpr ComponentRequest<1025, std::int32_t()> SoundClockHalt;

}  // namespace lumenfold
