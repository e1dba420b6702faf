// Trailers and containers: a fork that is found lies within its file.

#include "storage/files/containers.h"

#include <algorithm>
#include <cstdlib>

using namespace lumenfold;

// Looks for both kinds of fork with both finders and aborts if a range that was found leaves the
// file or has a negative length. The trailer finder gets the last bytes of the input and the
// container finder the first, at most containerWindow of them; finding nothing is fine.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::span bytes(data, size);
  const std::size_t window = std::min(size, containerWindow);
  const auto fileSize = static_cast<std::int64_t>(size);
  for (const FourCharacterCode kind : {dataForkKind, resourceForkKind}) {
    for (const auto& find : {findTrailerFork, findContainerFork}) {
      const bool atEnd = find == findTrailerFork;
      ForkRange range;
      if (find(atEnd ? bytes.last(window) : bytes.first(window), fileSize, kind, &range) != noError)
        continue;
      if (range.start < 0 || range.length() < 0 || range.end > fileSize) std::abort();
    }
  }
  return 0;
}
