// A resource may be stored compressed: a header of 18 bytes, then the compressed bytes. They are
// read into the end of the handle and expanded in place towards its start. Unlike everything else
// in a resource file the header is little-endian:
//
//   0   tag 0xA89F6572
//   4   length of the header
//   6   version: 8, or 9 for everything else
//   7   bit 0: the data is compressed
//   8   expanded size
//   12  version 8: size of the work buffer in 256ths of the handle, less one (1 byte); bytes needed
//       beyond the expanded size (1); decompressor (2); 0 (2)
//       version 9: decompressor (2); bytes needed beyond the expanded size (2); two of no meaning
#pragma once

#include <lumenfold/memory.h>

#include <span>

namespace lumenfold {

/// Whether a resource's stored data begins with the header.
bool isCompressedResource(std::span<const std::uint8_t> item);

/// Expands an item into a handle, which takes the size that the data needs. The result is still in
/// stored byte order.
ErrorCode expandResource(std::span<const std::uint8_t> item, Handle into);

/// Routines that expand. They are the library's own: what a file holds is never run.
struct ResourceDecompressor {
  std::int16_t id;
  /// The source lies at the end of the destination. False when the source is damaged.
  bool (*expand)(std::span<const std::uint8_t> source, std::span<std::uint8_t> destination,
                 std::span<std::uint8_t> workBuffer);
};
void addResourceDecompressor(const ResourceDecompressor& decompressor);

}  // namespace lumenfold
