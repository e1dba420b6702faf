// What a file dialog offers under "Files of type".
#pragma once

#include <lumenfold/types.h>

#include <span>
#include <string>

namespace lumenfold {

/// An entry for each type and one for all files, as the platform wants them: a name and patterns,
/// each with a zero behind it.
std::string fileTypeFilter(std::span<const FourCharacterCode> types);

}  // namespace lumenfold
