// What other folders need to know of how the library was started.
#pragma once

#include <cstdint>
#include <string_view>

namespace lumenfold {

/// The client wants no direct screen access. Set at every start; the screen device may set it too.
inline std::int16_t drawThroughGdiOnly = 0;

/// The library's version number: major and minor version, stage and build, a byte each.
std::uint32_t libraryVersion();
/// The same of a text such as "3.0f2": stages are d, a, b and f.
std::uint32_t versionNumber(std::string_view fileVersion);

}  // namespace lumenfold
