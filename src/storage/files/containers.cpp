/*
 * Finds where a fork lies in a file that holds several, judging by bytes of the file's end or
 * start that the caller has read. A trailer is walked backwards from its tag, a container forwards
 * from its header. Both give a range of file positions, summed in 64 bits so that offset plus
 * length can't wrap, and hold it against fileSize first.
 */
#include "storage/files/containers.h"

#include <algorithm>

#include "frame/text.h"
#include "storage/byte_order.h"

namespace lumenfold {
namespace {

// An entry is as long as the tag: three 4-byte numbers, 12 bytes.
constexpr std::size_t entrySize = trailerTag.size();

constexpr std::uint32_t twoForkMagic = 0x00051600;
constexpr std::uint32_t resourceForkMagic = 0x00051607;
constexpr std::size_t containerHeaderSize = 26;

}  // namespace

bool hasTrailer(std::span<const std::uint8_t> tail) {
  return tail.size() >= 2 * entrySize &&
         equalsIgnoringCase(charactersOf(tail.last(entrySize)), trailerTag);
}

ErrorCode findTrailerFork(std::span<const std::uint8_t> tail, std::int64_t fileSize,
                          FourCharacterCode kind, ForkRange* out) {
  if (!hasTrailer(tail)) return noTrailerError;
  std::span<const std::uint8_t> rest = tail.first(tail.size() - entrySize);
  std::int64_t firstOther = fileSize - static_cast<std::int64_t>(entrySize);
  while (true) {
    if (rest.size() < entrySize) return noTrailerError;
    BigEndianReader entry(rest.last(entrySize));
    const FourCharacterCode found = entry.u32();
    const std::int64_t start = entry.u32();
    const std::int64_t end = start + entry.u32();
    if (found == 0) break;
    if (found == kind) {
      if (end > fileSize) return trailerBeyondFileError;
      *out = {start, end};
      return noError;
    }
    // In a file of 1000 bytes whose one other fork starts at 600, this falls from 988 to 600, and
    // the data fork becomes 0 to 600.
    firstOther = std::min(firstOther, start);
    rest = rest.first(rest.size() - entrySize);
  }
  if (kind != dataForkKind) return noTrailerEntryError;
  *out = {0, firstOther};  // no entry of its own: the data is what lies before the other forks
  return noError;
}

bool isTwoForkContainer(std::span<const std::uint8_t> head) {
  return head.size() >= containerHeaderSize && BigEndianReader(head).u32() == twoForkMagic;
}

ErrorCode findContainerFork(std::span<const std::uint8_t> head, std::int64_t fileSize,
                            FourCharacterCode kind, ForkRange* out) {
  BigEndianReader in(head);
  const std::uint32_t magic = in.u32();
  in.seek(containerHeaderSize - 2);
  const std::uint16_t count = in.u16();
  if (in.failed() || (magic != twoForkMagic && magic != resourceForkMagic))
    return notAContainerError;
  const bool wantsData = kind == dataForkKind;
  // A resource-only container has no data fork to give, and kinds other than these two have no id
  // to look for.
  if (wantsData ? magic == resourceForkMagic : kind != resourceForkKind)
    return noForkKindInContainerError;
  const std::uint32_t wantedId = wantsData ? 1 : 2;
  for (int i = 0; i < count; ++i) {
    const std::uint32_t id = in.u32();
    const std::int64_t start = in.u32();
    const std::int64_t end = start + in.u32();
    // Numbers past the head read as 0, so an entry cut off there must not be used.
    if (in.failed()) break;
    if (id != wantedId) continue;
    // A fork that starts past the end is refused; one that merely ends there is cut to fileSize.
    if (start > fileSize) break;
    *out = {start, std::min(end, fileSize)};
    return noError;
  }
  return noContainerEntryError;
}

}  // namespace lumenfold
