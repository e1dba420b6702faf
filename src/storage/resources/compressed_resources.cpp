/*
 * Recognises tagged resource data and expands it into a handle. The header, in one of two layouts,
 * names the decompressor by its id, which is looked up among those added beforehand. The packed
 * bytes are put at the end of the destination itself, and the decompressor fills it from there
 * with the help of a temporary work buffer.
 */
#include "storage/resources/compressed_resources.h"

#include <lumenfold/errors.h>

#include <algorithm>
#include <vector>

#include "frame/memory.h"

namespace lumenfold {
namespace {

constexpr std::uint32_t tag = 0xA89F6572;
constexpr std::size_t headerSize = 18;

std::vector<ResourceDecompressor> decompressors;

std::uint32_t littleEndian(std::span<const std::uint8_t> bytes) {
  std::uint32_t value = 0;
  // Goes from the last byte to the first, so the bytes 72 65 9F A8 (hex) give 0xA89F6572. More
  // than four bytes would lose the upper ones.
  for (std::size_t i = bytes.size(); i > 0; --i) value = value << 8 | bytes[i - 1];
  return value;
}

struct Header {
  bool version8, compressed;
  std::int64_t expandedSize, extraBytes;
  std::uint32_t workRatio, reserved;
  std::int16_t decompressor;
};

// Reads up to byte 17 without a test, so isCompressedResource must have accepted the item. Version
// 8 has the work ratio, extra bytes and decompressor at 12, 13 and 14; otherwise the decompressor
// is at 12 and the extra bytes at 14.
Header readHeader(std::span<const std::uint8_t> item) {
  const bool version8 = item[6] == 8;
  return {
      .version8 = version8,
      .compressed = (item[7] & 1) != 0,
      .expandedSize = littleEndian(item.subspan(8, 4)),
      .extraBytes = version8 ? item[13] : littleEndian(item.subspan(14, 2)),
      .workRatio = version8 ? item[12] : 0u,
      .reserved = version8 ? littleEndian(item.subspan(16, 2)) : 0,
      .decompressor = static_cast<std::int16_t>(littleEndian(item.subspan(version8 ? 14 : 12, 2))),
  };
}

ErrorCode sizeHandle(Handle handle, std::int64_t size) {
  // Tested in 64 bits, before the cast could turn a large size negative.
  if (size > INT32_MAX) return memoryFullError;
  ReplaceHandleBlock(handle, static_cast<std::int32_t>(size));
  return GetMemoryErrorWord();
}

/// Version 9 may tag data that is not compressed; its bytes end the handle, behind 6 zeros.
ErrorCode storePlain(std::span<const std::uint8_t> data, Handle into) {
  constexpr std::size_t gap = 6;
  if (const ErrorCode error = sizeHandle(into, static_cast<std::int64_t>(data.size() + gap)))
    return error;
  const auto bytes = bytesOf(into);
  std::fill_n(bytes.begin(), gap, std::uint8_t{0});
  std::ranges::copy(data, bytes.begin() + gap);
  return noError;
}

}  // namespace

bool isCompressedResource(std::span<const std::uint8_t> item) {
  return item.size() >= headerSize && littleEndian(item.first(4)) == tag;
}

ErrorCode expandResource(std::span<const std::uint8_t> item, Handle into) {
  const Header header = readHeader(item);
  const auto source = item.subspan(headerSize);
  if (header.reserved != 0) return badCompressedResourceError;
  if (!header.version8 && !header.compressed) return storePlain(source, into);

  const auto sourceSize = static_cast<std::int64_t>(source.size());
  // With expanded size 1000, 20 extra bytes and 400 packed ones, the handle gets 1020 bytes and
  // the packed data begins at 620. The extra bytes put the input further back, away from the
  // output that grows towards it.
  const std::int64_t size =
      header.compressed ? header.expandedSize + header.extraBytes : sourceSize + 6;
  // Without this the tail taken below could be longer than the handle.
  if (sourceSize > size) return badCompressedResourceError;
  const auto decompressor =
      std::ranges::find(decompressors, header.decompressor, &ResourceDecompressor::id);
  // Looked up before the handle is touched, so an unknown id leaves its contents alone.
  if (decompressor == decompressors.end()) return resourceNotFoundError;
  if (const ErrorCode error = sizeHandle(into, size)) return error;

  // A ratio of 63 and a size of 1024 give 64 * 1024 / 256 + 2 = 258 bytes.
  const std::int64_t workSize =
      header.workRatio == 0 ? 2 : (header.workRatio + std::int64_t{1}) * size / 256 + 2;
  const Handle workBuffer = AllocateHandle(static_cast<std::int32_t>(workSize));
  if (!workBuffer) return GetMemoryErrorWord();
  const auto bytes = bytesOf(into);
  const auto tail = bytes.last(source.size());
  std::ranges::fill(bytes.first(bytes.size() - source.size()), std::uint8_t{0});
  std::ranges::copy(source, tail.begin());
  const bool expanded = decompressor->expand(tail, bytes, bytesOf(workBuffer));
  // Freed before the result is looked at, so a failed expansion doesn't keep it.
  DestroyHandle(workBuffer);
  if (!expanded) return badCompressedResourceError;
  // Cuts off the extra bytes, which were only room to work in.
  ResizeHandle(into, static_cast<std::int32_t>(std::min(header.expandedSize, size)));
  return GetMemoryErrorWord();
}

// Keeps a copy. The search takes the first match, so a later one with the same id is not reached.
void addResourceDecompressor(const ResourceDecompressor& decompressor) {
  decompressors.push_back(decompressor);
}

}  // namespace lumenfold
