// A region from outside: its record, with every word big-endian.
#pragma once

#include "drawing/geometry/work_region.h"
#include "drawing/pictures/picture_reader.h"
#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "storage/byte_order.h"
#include "storage/record_byte_order.h"

namespace lumenfold {

/// Null when it is damaged.
inline Region loadRegion(std::span<const std::uint8_t> stored) {
  const std::size_t size = BigEndianReader(stored).u16();
  if (size < rectangularRegionSize || size % 2 || size > stored.size()) return {};
  Handle bytes = nullptr;
  if (newHandleWith(stored.first(size), &bytes)) return {};
  Region region(reinterpret_cast<ScanRegion**>(bytes));
  if (!RegionToNative(bytesOf(bytes)) || !hasSoundLines(**region)) return {};
  return region;
}

}  // namespace lumenfold
