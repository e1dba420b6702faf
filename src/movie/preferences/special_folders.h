// What stands behind LocateSpecialFolder.
#pragma once

#include <lumenfold/types.h>

namespace lumenfold {

inline constexpr FourCharacterCode preferencesFolderKind = "pref"_4cc;
inline constexpr FourCharacterCode temporaryFolderKind = "temp"_4cc;
inline constexpr std::size_t longestFolderPath = 260;  // with its closing zero

/// The path is told also of a folder that is missing (fileNotFoundError).
ErrorCode FindSpecialFolder(std::int16_t volume, FourCharacterCode kind, bool create,
                            std::int16_t* volumeOut, std::int32_t* directory, char* path);

}  // namespace lumenfold
