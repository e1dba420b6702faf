// Panels put the settings of a capture channel into a dialog of their host's:
//
//   PanelGetItems(panel, &items);
//   const std::int16_t offset = DialogCountItems(dialog);
//   DialogAppendItems(dialog, items, appendMethod::overlay);
//   PanelInstall(panel, channel, dialog, offset);
//
// The library exports the entry points of three and registers none: a host does that, and brings
// their resources, the channels and the digitizer. Items count from the offset.
//
// SCComponentDispatch, sound compression. 'DITL' -19194: 2 a pop-up whose first item means none.
//   Strings 3 and 4 of 'STR#' -19195 name 'TES3' and 'TES6' when no compressor does.
//   Settings: 'scmp', the format.
// VIComponentDispatch, a digitizer's image. 'DITL' -19195: 8 a button for the defaults; 9 to 15
//   sliders from 0 to 256 for hue, saturation, brightness, contrast, sharpness, black and white.
//   Settings, 16 bits each: 'hue ', 'satr', 'brit', 'trst', 'shrp', 'blkl', 'whtl'.
// VSComponentDispatch, video source. 'DITL' -19196: 5, 6 and 7 pop-ups for device, input and the
//   three standards; 8 and 9 radio buttons for the filter, off and on. 'STR#' -19196 names the
//   input formats 1 to 7, and all others. Settings, 16 bits each: 'vinp', 'vstd' (1 to 3), 'vflt'.
#pragma once

#include <lumenfold/dialogs.h>
#include <lumenfold/menus.h>
#include <lumenfold/movie_types.h>

namespace lumenfold {

// ---- What a panel answers

/// The item list is the caller's.
inline constexpr ComponentRequest<512, std::int32_t(Handle* out)> PanelGetItems;
/// None of the three has one.
inline constexpr ComponentRequest<513, std::int32_t(CountedText out)> PanelGetTitle;
inline constexpr ComponentRequest<514, std::int32_t(InstanceReference channel)> PanelCanRun;
using PanelPlacement = std::int32_t(InstanceReference channel, ToolboxDialog*, std::int16_t offset);
inline constexpr ComponentRequest<515, PanelPlacement> PanelInstall;
inline constexpr ComponentRequest<516, std::int32_t(InstanceReference channel, ToolboxDialog*,
                                                    std::int16_t offset, const ToolboxEvent*)>
    PanelHandleEvent;
/// The item is the dialog's, with the offset in it.
inline constexpr ComponentRequest<517, std::int32_t(InstanceReference channel, ToolboxDialog*,
                                                    std::int16_t offset, std::int16_t item)>
    PanelItemHit;
/// Before its items go.
inline constexpr ComponentRequest<518, PanelPlacement> PanelRemove;
/// The video source panel needs one that answers the two host requests below.
inline constexpr ComponentRequest<519, std::int32_t(InstanceReference host)> PanelSetClient;
/// One big-endian item for each setting that the channel has. The list is the caller's.
inline constexpr ComponentRequest<521, std::int32_t(InstanceReference channel, UserData* out)>
    PanelGetSettings;
inline constexpr ComponentRequest<522, std::int32_t(InstanceReference channel, UserData)>
    PanelSetSettings;

// ---- What the panels ask of channels and hosts

inline constexpr ComponentRequest<257, InstanceReference()> CaptureGetSoundInput;
inline constexpr ComponentRequest<263, std::int32_t(Word zero, Word alsoZero, FourCharacterCode)>
    CaptureSetSoundFormat;
inline constexpr ComponentRequest<264,
                                  std::int32_t(Word zero, Word alsoZero, FourCharacterCode* out)>
    CaptureGetSoundFormat;
/// Of the sound input: a SoundInfoList of formats.
inline constexpr FourCharacterCode inputCompressionListInfo = "cmav"_4cc;

struct CaptureDeviceList {
  struct Entry {
    std::uint8_t beforeName[8], name[64], behindName[8];  // the name is counted
  };
  std::int16_t count, current;  // from 0
  Entry entries[];
};

inline constexpr ComponentRequest<18, std::int32_t()> CaptureRefresh;
/// The kind is 0 for the list of a menu, and 2 when only the names matter.
inline constexpr ComponentRequest<143, std::int32_t(std::int32_t kind, CaptureDeviceList*** out)>
    CaptureGetDevices;
inline constexpr ComponentRequest<144, std::int32_t(ConstCountedText name)> CaptureSelectDevice;
inline constexpr ComponentRequest<257, std::int32_t(Word zero)> CaptureBeforeNewStandard;
inline constexpr ComponentRequest<263, InstanceReference()> CaptureGetDigitizer;
inline constexpr ComponentRequest<265, std::int32_t()> CaptureAfterNewStandard;

inline constexpr ComponentRequest<34, std::int32_t(CaptureDeviceList**)> HostDisposeDevices;
inline constexpr ComponentRequest<35, std::int32_t(CaptureDeviceList**, MenuHandle)>
    HostFillDeviceMenu;

// ---- And of a digitizer. Inputs and standards count from 0.

template <int Selector>
using DigitizerLevelRequest = ComponentRequest<Selector, std::int32_t(std::uint16_t* level)>;
inline constexpr DigitizerLevelRequest<19> DigitizerGetHue;
inline constexpr DigitizerLevelRequest<15> DigitizerSetHue;
inline constexpr DigitizerLevelRequest<21> DigitizerGetSaturation;
inline constexpr DigitizerLevelRequest<17> DigitizerSetSaturation;
inline constexpr DigitizerLevelRequest<13> DigitizerGetBrightness;
inline constexpr DigitizerLevelRequest<12> DigitizerSetBrightness;
inline constexpr DigitizerLevelRequest<18> DigitizerGetContrast;
inline constexpr DigitizerLevelRequest<14> DigitizerSetContrast;
inline constexpr DigitizerLevelRequest<20> DigitizerGetSharpness;
inline constexpr DigitizerLevelRequest<16> DigitizerSetSharpness;
inline constexpr DigitizerLevelRequest<56> DigitizerGetBlackLevel;
inline constexpr DigitizerLevelRequest<55> DigitizerSetBlackLevel;
inline constexpr DigitizerLevelRequest<58> DigitizerGetWhiteLevel;
inline constexpr DigitizerLevelRequest<57> DigitizerSetWhiteLevel;
inline constexpr ComponentRequest<
    59, std::int32_t(std::uint16_t* black, std::uint16_t* white, std::uint16_t* brightness,
                     std::uint16_t* hue, std::uint16_t* saturation, std::uint16_t* contrast,
                     std::uint16_t* sharpness)>
    DigitizerGetDefaults;

/// In the flags of these two, a bit for each standard.
inline constexpr ComponentRequest<25, std::int32_t(std::uint32_t* flags)> DigitizerGetStandards;
inline constexpr ComponentRequest<26, std::int32_t(std::uint32_t* flags, std::uint32_t* other)>
    DigitizerGetCurrentFlags;
inline constexpr ComponentRequest<64, std::int32_t(std::int16_t)> DigitizerSetStandard;
inline constexpr ComponentRequest<41, std::int32_t(std::int16_t)> DigitizerSetFilter;
inline constexpr ComponentRequest<42, std::int32_t(std::int16_t* out)> DigitizerGetFilter;
inline constexpr ComponentRequest<60, std::int32_t(std::int16_t* out)> DigitizerCountInputs;
inline constexpr ComponentRequest<61, std::int32_t(std::int16_t input, std::int16_t* out)>
    DigitizerGetInputFormat;
inline constexpr ComponentRequest<92, std::int32_t(std::int16_t input, CountedText out)>
    DigitizerGetInputName;
inline constexpr ComponentRequest<62, std::int32_t(std::int16_t)> DigitizerSetInput;
inline constexpr ComponentRequest<63, std::int32_t(std::int16_t* out)> DigitizerGetInput;

}  // namespace lumenfold
