// Reads resources and tables as they lie in memory once loaded: numbers in host order.
#pragma once

#include "frame/memory.h"
#include "storage/byte_order.h"

namespace lumenfold {

/// Nothing may allocate a handle while it is in use. Fields read after a failure are zeros.
class LoadedReader : public ByteCursor<const std::uint8_t> {
 public:
  explicit LoadedReader(Handle handle) : ByteCursor(bytesOf(handle)) {}

  template <typename Field>
  Field field() {
    Field value{};
    if (const auto bytes = take(sizeof value); !bytes.empty())
      std::memcpy(&value, bytes.data(), sizeof value);
    return value;
  }
  std::int16_t word() { return field<std::int16_t>(); }
};

}  // namespace lumenfold
