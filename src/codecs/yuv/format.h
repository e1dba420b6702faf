// Component video, 'yuv2' and 'yuvu'. Rows follow each other without a gap, and two pixels share
// four bytes:
//
//   0  Y of the left pixel, 0 (black) to 255
//   1  U, signed
//   2  Y of the right pixel
//   3  V, signed
//
// R = Y + 1.402 V,  G = Y - 0.34414 U - 0.71414 V,  B = Y + 1.772 U
#pragma once

#include <cstddef>
#include <cstdint>

namespace lumenfold::yuv {

constexpr int evenWidth(int width) { return (width + 1) & ~1; }
constexpr int rowBytesOf(int width) { return 2 * evenWidth(width); }
constexpr std::int64_t imageSizeOf(int width, int height) {
  return std::int64_t{rowBytesOf(width)} * height;
}

inline int lumaAt(const std::uint8_t* row, int x) { return row[2 * x]; }
inline int uAt(const std::uint8_t* row, int x) {
  return static_cast<std::int8_t>(row[4 * (x >> 1) + 1]);
}
inline int vAt(const std::uint8_t* row, int x) {
  return static_cast<std::int8_t>(row[4 * (x >> 1) + 3]);
}

struct StoredImage {
  const std::uint8_t* data = nullptr;
  int width = 0, height = 0;

  const std::uint8_t* row(int y) const { return data + std::ptrdiff_t{y} * rowBytesOf(width); }
};

}  // namespace lumenfold::yuv
