// Programs keep sound settings in their files, as a block or as atoms; the user types the rate.

#include <lumenfold/sound_settings.h>

#include "controller/sound_settings/rate_text.h"
#include "used_movies.h"

using namespace lumenfold;

// Offers the input to a sound settings component, first as a block and then as atoms, and reads
// both forms back. Its errors are ignored there, since refusing damaged settings is fine. The same
// input is also read as the text of a rate.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  [[maybe_unused]] static const bool started = startAsMovieClient();
  const std::string_view input(reinterpret_cast<const char*>(data), size);
  const OwnedInstance settings(OpenFirstMatchingInstance(settingsDialogType, soundSettingsSubtype));
  OwnedHandle stored(newHandle(input)), block, atoms;
  StdSoundSettingsSetSetting(settings, soundSetting::state, stored.place());
  StdSoundSettingsSetAtoms(settings, stored);
  StdSoundSettingsGetSetting(settings, soundSetting::state, block.place());
  StdSoundSettingsGetAtoms(settings, atoms.place());

  SoundSettingsProcedures procedures;
  // Whatever the settings said, they must not have put a filter procedure in place.
  if (StdSoundSettingsGetSetting(settings, soundSetting::procedures, &procedures) != noError ||
      procedures.filter)
    std::abort();
  // Text that is no rate gives no value, and then there is nothing to format.
  if (const auto rate = rateOfKilohertzText(input.substr(0, 255))) shortKilohertzText(*rate);
  return 0;
}
