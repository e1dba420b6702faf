// A movie file's data fork is a run of atoms:
//
//   mdat   samples. With size 0 it reaches to the fork's end, so that more can be appended
//   moov   a movie. It is the fork's only one; of several, the first counts
//   free   room that a movie has left
#pragma once

#include <lumenfold/movie_files.h>

#include "storage/atoms.h"

namespace lumenfold {

inline constexpr FourCharacterCode mediaDataAtom = "mdat"_4cc, freeAtom = "free"_4cc;

/// Neither reports an error. The handler must be open for reading.
ErrorCode sourceOfFork(FileReference fork, ByteSource* out);
ErrorCode sourceOfDataHandler(InstanceReference handler, ByteSource* out);
/// Of a resource's data as it is stored.
ByteSource sourceOfResource(Handle resource);
/// Of an atom in another source, as far as that reaches.
ByteSource sourceOfAtom(const ByteSource& source, const TopLevelAtom& atom);

/// The first one; noMovieFoundError when there is none.
ErrorCode findMovieAtom(const ByteSource& source, TopLevelAtom* out);

/// Whether the last atom reaches further than the fork, as a power cut leaves it. What is no film
/// at all may look so too, but for the type.
bool isCutOff(const TopLevel& top, std::int32_t endOfFork);

/// Where a movie can be written: each movie that is there, and the free atoms. Neighbouring ones
/// are one room, with the empty atoms for samples between them, and with a movie in front.
std::vector<TopLevelAtom> roomsForMovies(const TopLevel& top);

/// Frees the room of all movies, except one that was written at an offset. The new movie must be
/// whole: it is the fork's when the first of the others goes, which is the last step.
using AtomHeaderWriter = std::function<ErrorCode(const TopLevelAtom&)>;
ErrorCode retireMovies(const TopLevel& top, const AtomHeaderWriter& write,
                       std::int32_t except = -1);

}  // namespace lumenfold
