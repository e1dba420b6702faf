// Turns the numbers of a record between stored (big-endian) and host order where they lie. It never
// leaves its bytes: a number that doesn't lie in them whole stays as it is and reads as 0, and so
// does everything after it.
#pragma once

#include <lumenfold/resources.h>

#include <algorithm>
#include <span>
#include <string_view>

#include "storage/byte_order.h"

namespace lumenfold {

class FieldSwapper : public ByteCursor<std::uint8_t> {
 public:
  FieldSwapper(std::span<std::uint8_t> bytes, ResourceDirection direction)
      : ByteCursor(bytes), direction_(direction) {}

  ResourceDirection direction() const { return direction_; }

  /// Swaps a number and answers its value.
  template <std::integral T>
  T number() {
    const auto bytes = take(sizeof(T));
    if (bytes.empty()) return 0;
    T value;
    if (direction_ == ResourceDirection::toHost) {
      value = loadBigEndian<T>(bytes.data());
      std::memcpy(bytes.data(), &value, sizeof value);
    } else {
      std::memcpy(&value, bytes.data(), sizeof value);
      storeBigEndian(bytes.data(), value);
    }
    return value;
  }
  std::uint16_t word() { return number<std::uint16_t>(); }
  std::uint32_t longWord() { return number<std::uint32_t>(); }

  /// A number wider than the host's, such as an 80-bit float.
  void reverse(std::size_t count) {
    const auto bytes = take(count);
    std::ranges::reverse(bytes);
  }

  /// Swaps a run of fields: w a word, l a long word, . a byte that stays; a number repeats the
  /// next.
  void fields(std::string_view layout) {
    unsigned repeat = 0;
    for (const char c : layout) {
      if (c == ' ') continue;
      if (c >= '0' && c <= '9') {
        repeat = repeat * 10 + static_cast<unsigned>(c - '0');
        continue;
      }
      for (unsigned i = std::max(repeat, 1u); i > 0; --i)
        c == 'w' ? void(word()) : c == 'l' ? void(longWord()) : skip(1);
      repeat = 0;
    }
  }

 private:
  ResourceDirection direction_;
};

}  // namespace lumenfold
