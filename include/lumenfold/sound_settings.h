// The component that keeps the settings of a sound's compression, and asks the user for them.
//
//   const auto settings = OpenFirstMatchingInstance(settingsDialogType, soundSettingsSubtype);
//   if (StdSoundSettingsRunDialog(settings) == noError)
//     StdSoundSettingsGetSetting(settings, soundSetting::format, &format);
#pragma once

#include <lumenfold/atom_containers.h>
#include <lumenfold/components.h>

namespace lumenfold {

struct ToolboxDialog;
struct ToolboxEvent;

inline constexpr FourCharacterCode settingsDialogType = "scdi"_4cc,
                                   soundSettingsSubtype = "soun"_4cc;

/// What a request's data points to. Setting one of the first four to 0 brings its default back.
namespace soundSetting {
inline constexpr FourCharacterCode rate = "ssrt"_4cc;          // SampleRate; toneSampleRate
inline constexpr FourCharacterCode sampleSize = "ssss"_4cc;    // u16: 8 or 16; 16
inline constexpr FourCharacterCode channelCount = "sscc"_4cc;  // u16: 1 or 2; 1
/// 'raw ' or that of a compressor, else noComponentError; 'twos'. The dialog's "None" is 'raw ',
/// also with 16 bits: converters and descriptions want 'twos' or 'sowt' for those.
inline constexpr FourCharacterCode format = "ssct"_4cc;
inline constexpr FourCharacterCode preferences = "pref"_4cc;  // u32: movableSettingsDialog
inline constexpr FourCharacterCode procedures = "xprc"_4cc;   // SoundSettingsProcedures

// Handles, which are copied both ways. Null is none.
inline constexpr FourCharacterCode compressorSettings = "cdec"_4cc;  // soundFormatAtomsInfo
inline constexpr FourCharacterCode allowedFormats = "ctyl"_4cc;      // none: the dialog offers all
/// The first four and the compressor's as records in host order: {u32 size with these eight bytes,
/// code, data}, then a u32 0. None forgets them, and the allowed formats too.
inline constexpr FourCharacterCode state = "ssta"_4cc;
}  // namespace soundSetting

inline constexpr std::uint32_t movableSettingsDialog = 32;

struct SoundSettingsProcedures {
  /// Sees the dialog's events first, like a ModalFilter; true ends the filtering.
  bool (*filter)(ToolboxDialog*, ToolboxEvent*, std::int16_t* item, Word reference);
  Word unused;
  Word reference;
  std::uint8_t moreUnused[32];
};

/// cancelledError leaves the settings as they were.
inline constexpr ComponentRequest<10, std::int32_t()> StdSoundSettingsRunDialog;
/// Both answer extensionNotFoundError for an unknown code.
inline constexpr ComponentRequest<21, std::int32_t(FourCharacterCode, void* data)>
    StdSoundSettingsGetSetting;
inline constexpr ComponentRequest<22, std::int32_t(FourCharacterCode, const void* data)>
    StdSoundSettingsSetSetting;
/// Four lines for people, each ended by a return, in a handle of the caller's; null on failure.
inline constexpr ComponentRequest<26, std::int32_t(Handle* out)> StdSoundSettingsDescribe;
/// The settings, big-endian, as children of a 'soun' atom. The container is the caller's.
inline constexpr ComponentRequest<27, std::int32_t(AtomContainer* out)> StdSoundSettingsGetAtoms;
inline constexpr ComponentRequest<28, std::int32_t(AtomContainer)> StdSoundSettingsSetAtoms;

}  // namespace lumenfold
