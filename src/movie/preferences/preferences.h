// The preferences, and the hooks through which lower folders reach them and the special folders.
#pragma once

#include <lumenfold/preferences.h>

namespace lumenfold {

void startPreferences();
void stopPreferences();

/// The item that holds the permanent access keys.
inline constexpr FourCharacterCode accessKeysItem = "akey"_4cc;

}  // namespace lumenfold
