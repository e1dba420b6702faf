// Putting streams together by hand.
#pragma once

#include <cstdint>
#include <random>
#include <vector>

using Bytes = std::vector<std::uint8_t>;

inline Bytes operator+(Bytes a, const Bytes& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

// Bits above the asked size are dropped; bigEndian(3, 0x1234) gives 00 12 34.
inline Bytes bigEndian(int size, std::size_t value) {
  Bytes bytes;
  while (size-- > 0) bytes.push_back(static_cast<std::uint8_t>(value >> 8 * size));
  return bytes;
}

// A number that runs past the end throws, through at().
inline int numberAt(const Bytes& bytes, std::size_t place, int size) {
  int value = 0;
  while (size-- > 0) value = value << 8 | bytes.at(place++);
  return value;
}

// One generator with the default seed serves the calls, so they continue a sequence that a new run
// repeats.
inline Bytes randomBytes(std::size_t count) {
  static std::mt19937 random;
  Bytes bytes(count);
  for (std::uint8_t& byte : bytes) byte = static_cast<std::uint8_t>(random());
  return bytes;
}

/// One byte, then the size of the whole in three.
inline Bytes sized(int first, const Bytes& rest) {
  return bigEndian(1, first) + bigEndian(3, rest.size() + 4) + rest;
}
