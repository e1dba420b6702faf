/*
 * Chooses the component that sound goes out through, and opens and closes instances of it. The
 * choice is kept in the globals and as a preference, with the usual device as the fallback.
 * Channels share an instance: openSoundOutputDevice() looks for one in their playback states
 * before it opens another, and closeSoundOutputDevice() leaves it open while a channel refers to
 * it. Requests about a device go through the same two functions. A hardware volume set while there
 * are no channels waits until an instance is next opened.
 */
#include "sound/output/device_choice.h"

#include <lumenfold/capabilities.h>
#include <lumenfold/sound_output.h>

#include "components/component_names.h"
#include "components/searching.h"
#include "frame/operations.h"
#include "sound/channels/channel.h"
#include "sound/manager.h"
#include "sound/preferences.h"
#include "storage/resources/resource_files.h"

namespace lumenfold {
namespace {

constexpr FourCharacterCode preferenceType = "odev"_4cc;
constexpr std::string_view preferenceName = "Output Device";

/// Stored in host order.
struct OutputDevicePreference {
  std::uint32_t version;
  ComponentDescription description;
  CountedString name;
};
// The preference is read and written as these raw bytes, and data of another length counts as no
// preference.
static_assert(sizeof(OutputDevicePreference) == 280);

ComponentReference defaultDevice() {
  std::int32_t subtype = 0;
  if (GetCapability(usualDeviceCapability, &subtype) != noError) return 0;
  const ComponentDescription wanted = {soundOutputType, static_cast<FourCharacterCode>(subtype),
                                       ownManufacturer};
  return FindNextMatchingComponent(0, &wanted);
}

/// 0 when the preference names a device that isn't there.
ComponentReference storedOrDefaultDevice() {
  std::vector<std::uint8_t> bytes;
  OutputDevicePreference stored;
  if (readSoundPreference(preferenceType, preferenceName, bytes) || bytes.size() != sizeof stored)
    return defaultDevice();
  std::memcpy(&stored, bytes.data(), sizeof stored);
  if (stored.description.subtype == 0 || stored.name.view().empty()) return 0;
  const ComponentDescription wanted = {soundOutputType, stored.description.subtype,
                                       stored.description.manufacturer};
  ComponentReference each = 0;
  // Several components can share a subtype and a manufacturer, so the name decides. A search that
  // runs out of components leaves 0.
  do each = FindNextMatchingComponent(each, &wanted);
  while (each && nameOfComponent(each) != stored.name.view());
  return each;
}

ErrorCode getSoundOutputDevice(ComponentReference* out) {
  if (!soundGlobals()) return noSoundHardwareError;
  ComponentReference& preferred = soundGlobals()->preferredDevice;
  // The field stays 0 when the stored device is absent, so the next call looks for it again; until
  // then the default device stands in.
  if (!preferred) preferred = storedOrDefaultDevice();
  *out = preferred ? preferred : defaultDevice();
  return *out ? noError : noSoundOutputDeviceError;
}

ErrorCode setSoundOutputDevice(ComponentReference device) {
  if (!soundGlobals()) return noSoundHardwareError;
  soundGlobals()->preferredDevice = device;  // kept: also one that is refused below
  // A volume that still waits was meant for the device chosen before.
  soundGlobals()->pendingHardwareVolume.reset();
  OutputDevicePreference stored = {SoundManagerVersion()};
  if (const auto error =
          GetComponentDescription(device, &stored.description, nullptr, nullptr, nullptr))
    return error;
  stored.name = CountedString(nameOfComponent(device));
  return writeSoundPreference(preferenceType, preferenceName, &stored, sizeof stored);
}

/// The instance that channels play through, where the field has this value; else 0.
InstanceReference deviceInUse(std::int32_t ChannelPlaybackState::*field, std::int32_t value) {
  for (const SoundChannel* each = soundGlobals()->firstChannel; each; each = each->nextChannel)
    if (each->playbackState->*field == value) return each->playbackState->device;
  return 0;
}

std::int32_t startDevice(InstanceReference device, bool prepare) {
  // A failed preparation returns before the waiting volume is taken, so that is kept for the next
  // opening. The exchange makes sure it is applied just once.
  if (const std::int32_t error = prepare ? SoundPrepareOutput(device, 0) : noError) return error;
  if (const auto volume = std::exchange(soundGlobals()->pendingHardwareVolume, std::nullopt))
    SoundSetInfo(device, 0, soundHardwareVolumeInfo, *volume);
  return noError;
}

// One body for reading and for setting. It opens the device without a source, so no output is
// prepared, and closing spares an instance that channels play through.
template <const auto& Request, typename Value>
ErrorCode askDevice(ComponentReference component, FourCharacterCode info, Value value) {
  InstanceReference device = 0;
  if (const ErrorCode error = openSoundOutputDevice(component, &device)) return error;
  const std::int32_t result = Request(device, 0, info, value);
  closeSoundOutputDevice(device);
  return static_cast<ErrorCode>(result);
}

ErrorCode getDefaultOutputVolume(std::uint32_t* out) {
  if (!soundGlobals()) return noSoundHardwareError;
  std::uint32_t& volume = soundGlobals()->defaultVolume;
  // All bits set stands for no volume yet; full volume then goes into both the upper and the lower
  // 16 bits.
  if (volume == ~std::uint32_t{0}) volume = fullSoundVolume << 16 | fullSoundVolume;
  *out = volume;
  return noError;
}

ErrorCode setDefaultOutputVolume(std::uint32_t volume) {
  if (!soundGlobals()) return noSoundHardwareError;
  soundGlobals()->defaultVolume = volume;
  return noError;
}

ErrorCode getHardwareVolume(std::uint32_t* out) {
  // If this opens a new instance, a waiting volume is set on it before the question is asked.
  return GetOutputDeviceInfo(0, soundHardwareVolumeInfo, out);
}

ErrorCode setHardwareVolume(std::uint32_t volume) {
  if (!soundGlobals()) return noSoundHardwareError;
  if (soundGlobals()->firstChannel) return SetOutputDeviceInfo(0, soundHardwareVolumeInfo, volume);
  soundGlobals()->pendingHardwareVolume = volume;
  return noError;
}

constexpr Implementation operations[] = {
    implements<GetSoundOutputDevice, getSoundOutputDevice>(),
    implements<SetSoundOutputDevice, setSoundOutputDevice>(),
    implements<GetOutputDeviceInfo, askDevice<SoundGetInfo, void*>>(),
    implements<SetOutputDeviceInfo, askDevice<SoundSetInfo, Word>>(),
    implements<GetDefaultOutputVolume, getDefaultOutputVolume>(),
    implements<SetDefaultOutputVolume, setDefaultOutputVolume>(),
    implements<GetHardwareVolume, getHardwareVolume>(),
    implements<SetHardwareVolume, setHardwareVolume>(),
};
const OperationList choiceOperations{operations};

}  // namespace

ErrorCode openSoundOutputDevice(ComponentReference component, InstanceReference* out,
                                SoundSourceId* source) {
  if (!soundGlobals()) return noSoundHardwareError;
  const ResourceSettingsScope resourceFile;
  if (const ErrorCode error = component ? noError : getSoundOutputDevice(&component)) return error;
  // An instance that channels already use is taken as it is; startDevice() is for new ones.
  InstanceReference device = deviceInUse(&ChannelPlaybackState::deviceComponent, component);
  std::int32_t error = noError;
  if (!device) {
    device = OpenComponentInstance(component);
    if (!device) return noHandlerComponentError;
    error = startDevice(device, source != nullptr);
  }
  if (!error && source) error = SoundAddSource(device, source);
  // A new instance isn't in a channel's playback state yet, so this closes it, while a shared one
  // stays open. *out is left alone on failure.
  if (error)
    closeSoundOutputDevice(device);
  else
    *out = device;
  return static_cast<ErrorCode>(error);
}

void closeSoundOutputDevice(InstanceReference device) {
  // A channel that gives up the device has to change its playbackState->device first, or the
  // instance still counts as in use.
  if (!deviceInUse(&ChannelPlaybackState::device, device)) CloseComponentInstance(device);
}

}  // namespace lumenfold
