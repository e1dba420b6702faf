// Compressed resources: the header decides about sizes, and the decompressor gets the room that it
// was promised.

#include "storage/resources/compressed_resources.h"

#include <lumenfold/lumenfold.h>

#include <algorithm>
#include <vector>

using namespace lumenfold;

/// Touches all of its three ranges.
static bool copy(std::span<const std::uint8_t> source, std::span<std::uint8_t> destination,
                 std::span<std::uint8_t> workBuffer) {
  std::ranges::fill(workBuffer, std::uint8_t{1});
  std::ranges::copy(source, destination.begin());
  return true;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const std::int16_t started = LibraryInitialize(startWithoutSound);
  static const bool added = (addResourceDecompressor({0, copy}), true);
  if (started < 0 || !added) return 0;
  std::vector<std::uint8_t> item(data, data + size);
  if (size > 11 && item[11] < 0x80) item[10] = item[11] = 0;  // huge sizes only waste time
  if (!isCompressedResource(item)) return 0;
  const Handle handle = AllocateEmptyHandle();
  expandResource(item, handle);
  DestroyHandle(handle);
  return 0;
}
