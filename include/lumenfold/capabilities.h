// Named values that tell what the system can do: GetCapability("sysv"_4cc, &version).
#pragma once

#include <lumenfold/calls.h>
#include <lumenfold/errors.h>

namespace lumenfold {

/// unknownCapabilityError, and 0 stored, when nobody has announced it.
inline constexpr Operation<0x11, 1, ErrorCode(FourCharacterCode, std::int32_t* out)> GetCapability;
/// capabilityExistsError when it is there already.
inline constexpr Operation<0x11, 4, ErrorCode(FourCharacterCode, std::int32_t value)> NewCapability;
inline constexpr Operation<0x11, 5, ErrorCode(FourCharacterCode, std::int32_t value)>
    ReplaceExistingCapability;
/// Adds or replaces.
inline constexpr Operation<0x11, 6, ErrorCode(FourCharacterCode, std::int32_t value)> SetCapability;
inline constexpr Operation<0x11, 7, ErrorCode(FourCharacterCode)> RemoveCapability;

}  // namespace lumenfold
