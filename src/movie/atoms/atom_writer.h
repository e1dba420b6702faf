// Writing atoms from spans, on top of the writer's operations:
//
//   return writeAtom(writer, "edts"_4cc, [&] { return writeLeaf(writer, "elst"_4cc, bytes); });
#pragma once

#include <lumenfold/movie_atoms.h>

#include <span>

#include "movie/core/steps.h"
#include "storage/atoms.h"

namespace lumenfold {

/// The bytes must not lie in a purgeable handle.
ErrorCode appendBytes(AtomWriter* writer, std::span<const std::uint8_t> bytes);

/// An atom around what the steps write.
template <typename... Steps>
ErrorCode writeAtom(AtomWriter* writer, FourCharacterCode type, Steps... steps) {
  std::uint32_t start = 0;
  return inTurn([&] { return BeginAtom(writer, &start, type); }, steps...,
                [&] { return EndAtom(writer, start); });
}

inline ErrorCode writeLeaf(AtomWriter* writer, FourCharacterCode type,
                           std::span<const std::uint8_t> payload) {
  return writeAtom(writer, type, [&] { return appendBytes(writer, payload); });
}

/// The whole of a handle becomes the movie's atom. The reference, which may be null, names what
/// will hold it: a file's locator, or the movie's own default reference of any type.
ErrorCode writeMovieToHandle(Movie movie, Handle to, Handle selfDataReference);

/// How many more bytes of samples a data handler can take, and the movie behind them.
std::int64_t roomForSamples(const MovieRecord& movie, InstanceReference dataHandler);

}  // namespace lumenfold
