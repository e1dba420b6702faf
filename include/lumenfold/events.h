// What mouse and keyboard do.
#pragma once

#include <lumenfold/calls.h>

namespace lumenfold {

/// Bit n % 8 of byte n / 8 is set while the key of code n is down.
struct KeyMap {
  std::uint8_t bytes[16];
  bool isDown(int keyCode) const { return bytes[keyCode / 8 & 15] >> keyCode % 8 & 1; }
};

inline constexpr Operation<0x0e, 3, bool()> IsMouseButtonDown;
/// The keys that change others: control 55, shift 56, capitals lock 57, control and alt 58, alt 59.
inline constexpr Operation<0x0e, 22, ErrorCode(KeyMap* out)> GetModifierKeyMap;

}  // namespace lumenfold
