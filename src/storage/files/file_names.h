// Files by name: what is known of them, and what happens to a file and its resource fork together.
#pragma once

#include <lumenfold/files.h>

#include <string_view>

namespace lumenfold {

/// By its extension: the listed type, else the extension itself in capitals, else four '?'.
FourCharacterCode fileTypeOf(std::string_view path);

/// Fills the catalog form of a block from its name.
ErrorCode readCatalog(FileParamBlock* block);
ErrorCode readFileInformation(std::string_view path, FileInformation* out);

ErrorCode createDataFile(std::string_view path);
ErrorCode deleteWithFork(std::string_view path);
ErrorCode renameWithFork(std::string_view path, std::string_view newPath);

}  // namespace lumenfold
