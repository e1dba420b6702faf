// The dialogs behind soundOptionsDialogInfo. Each answers whether the user has confirmed it, and
// changes nothing otherwise. They run without the sound lock, unless the client holds it.
#pragma once

#include "sound/output/device_settings.h"

namespace lumenfold {

/// Of an output device: the length of its buffers and, where it has several, their number.
bool askForBuffering(const SettingsPreference& device, DeviceSettings&);

/// Of the compressors of 24-bit and 32-bit integers.
bool askForByteOrder(FourCharacterCode format, bool& littleEndian);

}  // namespace lumenfold
