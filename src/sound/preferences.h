// Sound preferences, for the library's own records.
#pragma once

#include <lumenfold/errors.h>

#include <span>
#include <vector>

namespace lumenfold {

ErrorCode readSoundPreference(FourCharacterCode type, std::string_view name,
                              std::vector<std::uint8_t>& data);
ErrorCode writeSoundPreference(FourCharacterCode type, std::string_view name, const void* data,
                               std::size_t size);

}  // namespace lumenfold
