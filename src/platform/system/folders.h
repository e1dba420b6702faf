// The folders that have a purpose. Paths are Windows paths that end in a backslash.
#pragma once

#include <string>
#include <string_view>

namespace lumenfold::platform {

std::string GetTempPathA();

/// That of the library's own file.
std::string preferencesFolder();

/// For tests, which must not share their preferences: from now on they lie in this host folder.
void setPreferencesFolder(std::string_view hostPath);

/// From now on only its owner can read and write the file.
bool restrictToOwner(std::string_view path);

}  // namespace lumenfold::platform
