// Files that hold more than one fork.
//
// A trailer, at the very end of a file:        A container, at the start of a file:
//   ...                                          0  magic        0x00051600 both forks,
//   -36  kind, offset, length  (4 bytes each)                    0x00051607 resource fork only
//   -24  kind, offset, length                    4  20 bytes
//   -12  "mkLumenfold", 0xAA                    24  count        (2 bytes)
//                                               26  id, offset, length ...   (4 bytes each)
//
// The trailer's entries are read backwards, up to one whose kind is 0. In a container, id 1 is the
// data fork and id 2 the resource fork.
#pragma once

#include <lumenfold/errors.h>

#include <span>

namespace lumenfold {

/// How much of a file's end or start is looked at.
inline constexpr std::size_t containerWindow = 512;

/// Bytes of a file from start up to end.
struct ForkRange {
  std::int64_t start = 0, end = 0;
  std::int64_t length() const { return end - start; }
};

/// What a file with a trailer ends with, in any case.
inline constexpr std::string_view trailerTag = "mkLumenfold\xAA";

inline constexpr FourCharacterCode dataForkKind = "data"_4cc;
inline constexpr FourCharacterCode resourceForkKind = "rsrc"_4cc;

/// The tail is the file's last bytes, up to the window's size.
bool hasTrailer(std::span<const std::uint8_t> tail);
ErrorCode findTrailerFork(std::span<const std::uint8_t> tail, std::int64_t fileSize,
                          FourCharacterCode kind, ForkRange* out);

/// The head is the file's first bytes, up to the window's size.
bool isTwoForkContainer(std::span<const std::uint8_t> head);
ErrorCode findContainerFork(std::span<const std::uint8_t> head, std::int64_t fileSize,
                            FourCharacterCode kind, ForkRange* out);

}  // namespace lumenfold
