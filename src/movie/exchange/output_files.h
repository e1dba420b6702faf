// The file that a flattening, an import or an export writes.
#pragma once

#include <lumenfold/movie_files.h>

namespace lumenfold {

/// Whether a media handler's data reference of that index leads to the same data as another.
bool refersTo(InstanceReference mediaHandler, std::int16_t index, Handle reference,
              FourCharacterCode type);

/// Whether samples of the movie lie in the data that a reference names.
bool holdsSamplesOf(const MovieRecord& movie, Handle reference, FourCharacterCode type);
/// Whether it would look for samples there, but can't open the data.
bool lacksSamplesOf(const MovieRecord& movie, Handle reference, FourCharacterCode type);

/// The length of its data fork; -1 when there is no such file.
std::int64_t fileLength(const FileSpec& file);

/// Whether nothing of what a file has now is left once it is created with these flags.
bool isMadeAnew(const FileSpec& file, std::uint32_t creationFlags);

}  // namespace lumenfold
