// A movie file's data fork is a run of atoms:
//
//   mdat   samples. With size 0 it reaches to the fork's end, so that more can be appended
//   moov   a movie; the first one is the fork's
//   free   room that a movie has left
#pragma once

#include <lumenfold/movie_files.h>

#include <array>
#include <functional>
#include <optional>
#include <span>
#include <vector>

namespace lumenfold {

inline constexpr FourCharacterCode mediaDataAtom = "mdat"_4cc, freeAtom = "free"_4cc;

/// Bytes that can be read anywhere: a fork, a resource, a data handler's data.
struct ByteSource {
  std::int32_t size = 0;
  std::function<ErrorCode(std::int32_t offset, std::span<std::uint8_t> to)> read;

  ErrorCode readHeader(std::int32_t offset, AtomHeader* out) const;
};

/// Neither reports an error. The handler must be open for reading.
ErrorCode sourceOfFork(FileReference fork, ByteSource* out);
ErrorCode sourceOfDataHandler(InstanceReference handler, ByteSource* out);

struct TopLevelAtom : AtomHeader {
  std::int32_t offset;
};

struct TopLevel {
  std::vector<TopLevelAtom> atoms;        // those with a size
  std::optional<TopLevelAtom> openEnded;  // the one without, which is the last
  std::int32_t end = 0;                   // where another atom would be found
};

/// Up to the end of the bytes, or through the first atom of a type. A size that leads nowhere is
/// noMovieFoundError.
ErrorCode walkTopLevel(const ByteSource& source, TopLevel* out, FourCharacterCode until = 0);

/// The first one; noMovieFoundError when there is none.
ErrorCode findMovieAtom(const ByteSource& source, TopLevelAtom* out);

std::array<std::uint8_t, 8> storedAtomHeader(std::uint32_t size, FourCharacterCode type);

}  // namespace lumenfold
