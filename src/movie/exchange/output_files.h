// The file that a flattening, an import or an export writes.
#pragma once

#include <lumenfold/movie_files.h>

namespace lumenfold {

/// Whether samples of the movie lie in the data that a reference names.
bool holdsSamplesOf(const MovieRecord& movie, Handle reference, FourCharacterCode type);

/// The length of its data fork; -1 when there is no such file.
std::int64_t fileLength(const FileSpec& file);

/// Whether nothing of what a file has now is left once it is created with these flags.
bool isMadeAnew(const FileSpec& file, std::uint32_t creationFlags);

}  // namespace lumenfold
