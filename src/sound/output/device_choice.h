// Channels that play through one device share one instance of it. Under the library lock.
#pragma once

#include <lumenfold/sound_components.h>

namespace lumenfold {

/// The subtype of the device that plays unless another one is chosen.
inline constexpr FourCharacterCode usualDeviceCapability = "snhw"_4cc;

/// Device 0 is the chosen one. With `source`, the device is made ready to play, and gets one more.
ErrorCode openSoundOutputDevice(ComponentReference, InstanceReference* out,
                                SoundSourceId* source = nullptr);

/// Unless a channel plays through it. Waits until what it has queued is played.
void closeSoundOutputDevice(InstanceReference);

}  // namespace lumenfold
