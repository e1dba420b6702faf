// The Sound Manager as a whole: its output devices, their volumes, and its preferences.
#pragma once

#include <lumenfold/sound_components.h>

namespace lumenfold {

inline constexpr Operation<0x25, 11, std::uint32_t()> SoundManagerVersion;

struct SoundManagerStatus {
  std::uint16_t fullLoad, channelCount, load;  // loads in percent
};
/// The length is that of the record.
inline constexpr Operation<0x25, 16, ErrorCode(std::uint16_t length, SoundManagerStatus*)>
    GetSoundManagerStatus;

/// A word for the client's own use. Answers the address of the manager's state.
inline constexpr Operation<0x25, 17, void*(std::uint16_t* word)> GetSoundGlobalsWord;
inline constexpr Operation<0x25, 18, ErrorCode(std::uint16_t word)> SetSoundGlobalsWord;
/// No sound until the library starts again.
inline constexpr Operation<0x25, 55, ErrorCode()> DisposeSoundGlobals;

/// Records that are kept from run to run, or until the library stops where their file can't be
/// written, by type and name. The handle stays the caller's.
inline constexpr Operation<0x25, 32,
                           ErrorCode(FourCharacterCode type, ConstCountedText name, Handle data)>
    SetSoundPreference;
inline constexpr Operation<0x25, 33,
                           ErrorCode(FourCharacterCode type, ConstCountedText name, Handle data)>
    GetSoundPreference;

// ---- Output devices ----------------------------------------------------------------------------

inline constexpr FourCharacterCode waveOutDeviceSubtype = "wavo"_4cc;
inline constexpr FourCharacterCode directSoundDeviceSubtype = "dsnd"_4cc;

/// The device that new channels play through. The choice is kept as a preference.
inline constexpr Operation<0x25, 57, ErrorCode(ComponentReference*)> GetSoundOutputDevice;
inline constexpr Operation<0x25, 58, ErrorCode(ComponentReference)> SetSoundOutputDevice;

/// Device 0 is the chosen one. A new rate, sample size or channel count holds from the moment when
/// no channel uses the device, and is kept as a preference, for other programs too.
inline constexpr Operation<0x25, 36,
                           ErrorCode(ComponentReference, FourCharacterCode info, void* value)>
    GetOutputDeviceInfo;
inline constexpr Operation<0x25, 37,
                           ErrorCode(ComponentReference, FourCharacterCode info, Word value)>
    SetOutputDeviceInfo;

inline constexpr FourCharacterCode soundHardwareVolumeInfo = "hvol"_4cc;  // u32; 'pvol', 'svol' too
inline constexpr FourCharacterCode soundHardwareMuteInfo = "hmut"_4cc;    // u8; 'pmut', 'smut' too
inline constexpr FourCharacterCode soundVolumeStepsInfo = "hstp"_4cc;     // u16
inline constexpr FourCharacterCode soundHardwareBusyInfo = "hwbs"_4cc;    // u16
/// Each answers a SoundInfoList: of SampleRate, and of u16 at the present rate.
inline constexpr FourCharacterCode soundPlayableRatesInfo = "srav"_4cc;
inline constexpr FourCharacterCode soundPlayableSizesInfo = "ssav"_4cc;
inline constexpr FourCharacterCode soundPlayableChannelsInfo = "chav"_4cc;

struct SoundInfoList {
  std::int16_t count;
  Handle values;  // the caller's
};

/// Volumes are left << 16 | right, each up to fullSoundVolume. The default volume is only kept.
inline constexpr Operation<0x25, 25, ErrorCode(std::uint32_t*)> GetDefaultOutputVolume;
inline constexpr Operation<0x25, 26, ErrorCode(std::uint32_t)> SetDefaultOutputVolume;
inline constexpr Operation<0x25, 27, ErrorCode(std::uint32_t*)> GetHardwareVolume;
/// On DirectSound, the usual device, it only mutes: 0 is silence, and any other is full. While no
/// channel is open, the volume waits for the device to open.
inline constexpr Operation<0x25, 28, ErrorCode(std::uint32_t)> SetHardwareVolume;

}  // namespace lumenfold
