// Which types of file there are, for the file layer and the filters of the file dialogs.
#pragma once

#include <lumenfold/types.h>

#include <optional>
#include <string>
#include <vector>

namespace lumenfold {

/// Reads the table, and gives it to the file layer.
void startFileTypes();
void stopFileTypes();

/// The extensions of a type, in the table's order and filled up with zeros.
std::vector<FourCharacterCode> ListFileTypesOfKind(FourCharacterCode fileType);

/// The subtypes of the importers that are chosen by extension, in capitals and filled up with
/// blanks. Those that are not for opening files are listed only with `all`.
std::vector<FourCharacterCode> ListMovieImporterTypes(bool all);
std::vector<FourCharacterCode> ListGraphicsImporterTypes(bool all);

/// The name of the first importer of a file type.
std::optional<std::string> FindImporterInfoForFileType(FourCharacterCode fileType,
                                                       bool skipMovieImporters);

}  // namespace lumenfold
