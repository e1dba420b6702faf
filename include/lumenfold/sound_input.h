// Recording, through components of type 'sinp'. The library brings no such device: its record
// "Built-in" can be listed, not opened. One recording runs at a time.
#pragma once

#include <lumenfold/sound_components.h>

namespace lumenfold {

inline constexpr FourCharacterCode soundInputType = "sinp"_4cc;

inline constexpr Operation<0x24, 1, std::uint32_t()> SoundInputVersion;

/// Counted from 1. The name may be null. Where `*icon` is not null, it is replaced by a copy of the
/// device's icon, which is the caller's.
inline constexpr Operation<0x24, 6, ErrorCode(std::int16_t index, CountedText name, Handle* icon)>
    GetIndexedSoundInputDevice;
inline constexpr Operation<0x25, 53, ErrorCode(CountedText name)> GetSoundInputDevicePref;

inline constexpr std::uint16_t openForRecording = 1;
/// The first device, when the name is null or empty.
inline constexpr Operation<0x24, 7,
                           ErrorCode(ConstCountedText name, std::uint16_t mode, InstanceReference*)>
    OpenSoundInputDevice;
/// Stops its recording. While another device records, close none: the next recording would take the
/// place of that one, which then never completes.
inline constexpr Operation<0x24, 8, ErrorCode(InstanceReference)> CloseSoundInputDevice;

struct SoundInputParamBlock {
  InstanceReference device;
  std::uint32_t byteCount;  // the larger of these two is recorded; afterwards what was
  std::uint32_t milliseconds;
  std::uint32_t bufferLength;
  void* buffer;                                       // may be null in the background
  std::int32_t (*completion)(SoundInputParamBlock*);  // on a thread of the device's choice
  void* interruptRoutine;                             // for the device
  Word userValue;
  std::int16_t error;  // 1 while it records in the background
};

/// In the background, the block stays in place until the recording has ended.
inline constexpr Operation<0x24, 9, ErrorCode(SoundInputParamBlock*, bool inBackground)>
    RecordSoundInput;
inline constexpr Operation<0x24, 17, ErrorCode(InstanceReference)> PauseSoundInput;
inline constexpr Operation<0x24, 21, ErrorCode(InstanceReference)> ResumeSoundInput;
inline constexpr Operation<0x24, 18, ErrorCode(InstanceReference)> StopSoundInput;
/// None of the places may be null.
inline constexpr Operation<0x24, 22,
                           ErrorCode(InstanceReference, std::int16_t* recordingStatus,
                                     std::uint16_t* meterLevel, std::uint32_t* totalBytes,
                                     std::uint32_t* recordedBytes, std::uint32_t* totalMilliseconds,
                                     std::uint32_t* recordedMilliseconds)>
    GetSoundInputStatus;

/// In place, by the device's settings.
inline constexpr Operation<0x24, 11, ErrorCode(InstanceReference, std::uint32_t* value)>
    SoundInputMillisecondsToBytes;
inline constexpr Operation<0x24, 12, ErrorCode(InstanceReference, std::uint32_t* value)>
    SoundInputBytesToMilliseconds;

inline constexpr Operation<0x24, 19,
                           ErrorCode(InstanceReference, FourCharacterCode info, void* value)>
    GetSoundInputInfo;
inline constexpr Operation<0x24, 20,
                           ErrorCode(InstanceReference, FourCharacterCode info, void* value)>
    SetSoundInputInfo;

// Besides soundSampleRateInfo, soundSampleSizeInfo and soundChannelCountInfo:
inline constexpr FourCharacterCode inputCompressionFactorInfo = "cmfa"_4cc;  // u32
inline constexpr FourCharacterCode inputCompressionInfo = "comp"_4cc;        // a format
inline constexpr FourCharacterCode inputLevelMeterInfo = "lmet"_4cc;     // two u16, the level first
inline constexpr FourCharacterCode inputSignedSamplesInfo = "twos"_4cc;  // u16
inline constexpr FourCharacterCode inputCompressedHeaderInfo = "cmhd"_4cc;  // a SoundHeader

inline constexpr Operation<0x24, 4, ErrorCode()> UnsupportedSoundInputOp4;
inline constexpr Operation<0x24, 5, ErrorCode()> UnsupportedSoundInputOp5;
inline constexpr Operation<0x25, 54, ErrorCode()> UnsupportedSoundOp54;

// ---- What a device answers ---------------------------------------------------------------------

struct SoundInputRequest {
  std::int32_t (*completion)(SoundInputRequest*);  // to call when a background recording ends
  void* interruptRoutine;
  std::int32_t result;  // the device writes it
  std::uint32_t byteCount;
  std::uint32_t bytesRecorded;  // and this
  void* buffer;
  Word userValue;
};

inline constexpr ComponentRequest<1, std::int32_t(SoundInputRequest*)> InputRecordInBackground;
inline constexpr ComponentRequest<2, std::int32_t(SoundInputRequest*)> InputRecord;
inline constexpr ComponentRequest<3, std::int32_t()> InputPause;
inline constexpr ComponentRequest<4, std::int32_t()> InputResume;
inline constexpr ComponentRequest<5, std::int32_t()> InputStop;
inline constexpr ComponentRequest<6, std::int32_t(std::int16_t* recordingStatus,
                                                  std::uint32_t* totalBytes,
                                                  std::uint32_t* recordedBytes)>
    InputGetStatus;
inline constexpr ComponentRequest<7, std::int32_t(FourCharacterCode info, void* value)>
    InputGetInfo;
inline constexpr ComponentRequest<8, std::int32_t(FourCharacterCode info, void* value)>
    InputSetInfo;
inline constexpr ComponentRequest<9, std::int32_t()> InputPrepareRecording;

}  // namespace lumenfold
