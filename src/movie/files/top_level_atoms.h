// A movie file's data fork is a run of atoms:
//
//   mdat   samples. With size 0 it reaches to the fork's end, so that more can be appended
//   moov   a movie; the first one is the fork's
//   free   room that a movie has left
#pragma once

#include <lumenfold/movie_files.h>

#include "storage/atoms.h"

namespace lumenfold {

inline constexpr FourCharacterCode mediaDataAtom = "mdat"_4cc, freeAtom = "free"_4cc;

/// Neither reports an error. The handler must be open for reading.
ErrorCode sourceOfFork(FileReference fork, ByteSource* out);
ErrorCode sourceOfDataHandler(InstanceReference handler, ByteSource* out);

/// The first one; noMovieFoundError when there is none.
ErrorCode findMovieAtom(const ByteSource& source, TopLevelAtom* out);

}  // namespace lumenfold
