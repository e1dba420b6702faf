// Sample descriptions say how a media's samples are to be read. Each lives in a handle, begins with
// the fields of SampleDescription and is as long as its size says. Its fields are in host order;
// extensions behind them ({size, type, data}) are big-endian and need not be aligned.
#pragma once

#include <lumenfold/types.h>

namespace lumenfold {

#pragma pack(push, 2)

struct SampleDescription {
  std::int32_t size;
  FourCharacterCode format;
  std::uint32_t reserved1;  // these two are the media handler's, and stored as 0
  std::uint16_t reserved2;
  std::int16_t dataReferenceIndex;  // from 1; 0 leaves the choice to the media
};

/// Values of ImageDescription::colorTableId; any other names a 'clut' resource.
inline constexpr std::int16_t noColorTableId = -1;
inline constexpr std::int16_t colorTableFollowsId = 0;  // right behind the record, not aligned

struct ImageDescription {
  std::int32_t size;  // with colour table, extensions and their terminator
  FourCharacterCode codecType;
  std::uint32_t reserved1;
  std::uint16_t reserved2;
  std::int16_t dataReferenceIndex;
  std::int16_t version, revision;
  FourCharacterCode vendor;
  std::uint32_t temporalQuality, spatialQuality;
  std::int16_t width, height;
  FixedPoint horizontalResolution, verticalResolution;
  std::int32_t dataSize;
  std::int16_t frameCount;
  std::uint8_t name[32];  // its length first
  std::int16_t depth;     // 1 to 32; 33 to 40 are grey
  std::int16_t colorTableId;
};

struct SoundDescription {
  std::int32_t size;
  FourCharacterCode format;
  std::uint32_t reserved1;
  std::uint16_t reserved2;
  std::int16_t dataReferenceIndex;
  std::int16_t version, revision;  // version 1: a SoundDescriptionVersion1
  FourCharacterCode vendor;
  std::int16_t channelCount;
  std::int16_t sampleSize;  // bits
  std::int16_t compressionId;
  std::int16_t packetSize;
  std::uint32_t sampleRate;  // unsigned 16.16; with another time scale, sound and picture part
};

/// Extensions may follow it.
struct SoundDescriptionVersion1 : SoundDescription {
  std::uint32_t samplesPerPacket, bytesPerPacket, bytesPerFrame, bytesPerSample;
};

#pragma pack(pop)

static_assert(sizeof(SampleDescription) == 16 && sizeof(ImageDescription) == 86 &&
              sizeof(SoundDescription) == 36 && sizeof(SoundDescriptionVersion1) == 52);

/// Any description's handle, as the media operations take it.
template <typename Description>
SampleDescription** asSampleDescription(Description** description) {
  return reinterpret_cast<SampleDescription**>(description);
}

}  // namespace lumenfold
