#include "handlers/sound/track_channel.h"

#include <lumenfold/media.h>
#include <lumenfold/sample_descriptions.h>

#include <bit>
#include <vector>

#include "handlers/handler_tools.h"
#include "sound/chain/formats.h"
#include "sound/chain/mixer.h"
#include "sound/channels/sound_header.h"
#include "sound/codecs/format_atoms.h"
#include "storage/atoms.h"
#include "storage/byte_order.h"

namespace lumenfold {
namespace {

constexpr std::int16_t highestLoad = 75;  // percent
constexpr FourCharacterCode placementInfo = "3dif"_4cc;

constexpr std::uint32_t bitsOf(float value) { return std::bit_cast<std::uint32_t>(value); }
constexpr SoundPlacement usualPlacement = {0,         0, 0, bitsOf(100), bitsOf(-5), bitsOf(-5), 0,
                                           bitsOf(1), 0, 0, 0,           0,          bitsOf(1)};

}  // namespace

AddressedSoundHeader soundHeaderFor(const SoundFormat& format) {
  SoundHeader header = {};
  header.samplePointer = samplesAtAddress;
  header.channelCount = static_cast<std::uint32_t>(format.channelCount);
  header.sampleRate = format.sampleRate;
  header.baseNote = middleC;
  if (format.code == offsetBinarySound) {
    header.encoding = extendedSoundEncoding;
    header.extendedSampleSize = static_cast<std::uint16_t>(format.sampleSize);
  } else {
    header.encoding = compressedSoundEncoding;
    header.format = format.code;
    header.compressionId = format.compressionId;
    header.packetBits = static_cast<std::uint16_t>(std::int64_t{format.bytesPerChannel} * 8);
    header.compressedSampleSize = static_cast<std::uint16_t>(format.sampleSize);
  }
  return {header, nullptr};
}

ErrorCode TrackChannel::open() {
  if (channel_) return noError;
  refused = true;
  if (!abilities.volumeAnd16Bits) {
    ChannelCommand query = {queryTotalLoadCommand, 0, toWord(initFlags())};
    if (QuerySynthesizer(sampledSynthesizer, &query) == noError &&
        query.shortParameter >= highestLoad)
      return noSoundHardwareError;
  }
  SoundChannel* channel = nullptr;
  const bool onDevice = abilities.volumeAnd16Bits && output != 0;
  if (const ErrorCode error = SoundChannelOpenRetrying(
          &channel, onDevice ? sampledSynthesizerOnDevice : sampledSynthesizer,
          onDevice ? output : static_cast<std::int32_t>(initFlags()), callback_))
    return error;
  refused = false;
  channel_ = channel;
  if (placement_) sendPlacement();
  sendLevel();
  run({getClockCommand, 0, toWord(&clock_)});
  if (!clock_) {
    run({switchClockCommand, true, toWord(&clock_)});
    run({getClockCommand, 0, toWord(&clock_)});
  }
  return noError;
}

SoundChannel* TrackChannel::takeAside() {
  clock_ = 0;
  hasPlacementStage_ = false;
  return std::exchange(channel_, nullptr);
}

void TrackChannel::close() {
  if (!channel_) return;
  DisposeSoundChannel(takeAside(), true);
  refused = false;
}

bool TrackChannel::isBusy() const {
  SoundChannelStatus status = {};
  return GetChannelStatus(channel_, sizeof status, &status) == noError && status.busy;
}

SampleRate TrackChannel::mixedRate() const {
  MixProgress mix;
  return GetChannelInfo(channel_, mixProgressInfo, &mix) == noError ? mix.rate : 0;
}

// ---- Volume and place --------------------------------------------------------------------------

void TrackChannel::setLevel(std::int32_t level, std::int16_t balance, bool interpolate) {
  level_ = level;
  balance_ = balance;
  interpolate_ = interpolate || abilities.volumeAnd16Bits;
  if (channel_) sendLevel();
}

void TrackChannel::sendLevel() const {
  if (level_ < 0) return;
  if (!abilities.volumeAnd16Bits) {
    run({setAmplitudeCommand,
         static_cast<std::int16_t>(std::min<std::int32_t>(level_, fullMovieVolume))});
    const std::uint32_t side = balance_ <= -fullBalance  ? channelLeftOnly
                               : balance_ >= fullBalance ? channelRightOnly
                                                         : 0;
    run({reinitCommand, 0, toWord(initFlags() + side)});
    return;
  }
  const auto sideVolume = [&](std::int32_t lowering) {
    const std::int64_t volume =
        level_ - std::int64_t{std::clamp(lowering, 0, fullBalance)} * level_ / fullBalance;
    return volume == fullMovieVolume
               ? fullSoundVolume
               : std::min<std::int64_t>(volume, std::numeric_limits<std::uint16_t>::max());
  };
  run({setVolumeCommand, 0, sideVolume(-balance_) << 16 | sideVolume(balance_)});
}

void TrackChannel::setPlacement(const std::optional<SoundPlacement>& placement) {
  placement_ = placement;
  if (channel_) sendPlacement();
}

void TrackChannel::sendPlacement() {
  if (placement_ && !hasPlacementStage_) {
    const PreMixFilter stage = {{"snfx"_4cc, "snd3"_4cc, 0, 0, 0}, 0, nullptr};
    hasPlacementStage_ = SetChannelInfo(channel_, soundPreMixFilterInfo, toWord(&stage)) == noError;
  }
  if (hasPlacementStage_)
    SetChannelInfo(channel_, placementInfo,
                   toWord(placement_ ? placement_->data() : usualPlacement.data()));
}

// ---- Formats -----------------------------------------------------------------------------------

void TrackChannel::sendDescription(Handle description) const {
  if (!handleHolds(description, 0, sizeof(SoundDescriptionVersion1))) return;
  const LockedHandle locked(description);
  const auto& sound = *static_cast<const SoundDescriptionVersion1*>(*description);
  if (sound.version != 0 && sound.samplesPerPacket != 0) {
    CompressionInfo info = {sizeof info,
                            sound.format,
                            compressionByFormat,
                            static_cast<std::uint16_t>(sound.samplesPerPacket),
                            static_cast<std::uint16_t>(sound.bytesPerPacket),
                            static_cast<std::uint16_t>(sound.bytesPerFrame),
                            static_cast<std::uint16_t>(sound.bytesPerSample)};
    SetChannelInfo(channel_, soundCompressionInfo, toWord(&info));
  }
  for (const StoredAtom& each : atomsIn(bytesOf(description), sizeof sound)) {
    if (each.type == soundFormatAtomsInfo)
      SetChannelInfo(channel_, each.type, toWord(terminatedAtoms(each.payload).data()));
    if (each.type == "flap"_4cc) SetChannelInfo(channel_, each.type, toWord(each.payload.data()));
  }
}

std::int32_t TrackChannel::prepareFor(const AddressedSoundHeader& header, Handle description,
                                      const SoundFormat& format) {
  run({installSoundCommand, 0, toWord(&header)});
  if (placement_ && !hasPlacementStage_) sendPlacement();  // a busy channel has refused the stage
  if (!isPlainSound(format.code))  // the decompressor may have the settings of another description
    SetChannelInfo(channel_, soundFormatAtomsInfo, toWord(terminatedAtoms({}).data()));
  sendDescription(description);
  if (isPlainSound(format.code)) return format.bytesPerPacket;
  CompressionInfo info;
  if (GetChannelInfo(channel_, soundCompressionInfo, &info) != noError ||
      info.format != format.code)
    FindSoundDecompressor(compressionByFormat, format.code,
                          static_cast<std::uint16_t>(format.channelCount),
                          static_cast<std::uint16_t>(format.sampleSize), &info);
  fitToChannels(info, format.channelCount);
  return info.bytesPerFrame;
}

}  // namespace lumenfold
