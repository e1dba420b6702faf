// The file that a flattening, an import or an export writes.
#pragma once

#include <lumenfold/movie_files.h>

namespace lumenfold {

/// Whether samples of the movie lie in the data that a reference names.
bool holdsSamplesOf(const MovieRecord& movie, Handle reference, FourCharacterCode type);

/// The length of its data fork; -1 when there is no such file.
std::int64_t fileLength(const FileSpec& file);

/// After a failure, deletes a file that took another's place at the caller's wish.
inline void discardOutput(const FileSpec& file, std::uint32_t creationFlags) {
  if (creationFlags & createDeletingFirst) DeleteFile(&file);
}

}  // namespace lumenfold
