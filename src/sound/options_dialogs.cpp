// TODO: the dialogs themselves, when there is a dialog manager. Until then nobody confirms one.

#include "sound/options_dialogs.h"

namespace lumenfold {

bool askForBuffering(const SettingsPreference&, DeviceSettings&) { return false; }

bool askForByteOrder(InstanceReference, FourCharacterCode, bool&) { return false; }

}  // namespace lumenfold
