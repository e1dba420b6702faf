/*
 * Spreads the 256 bits of a cursor image into pixels of the wanted depth. Indexed pixels are
 * gathered several to a native number, direct ones are stored singly as black or white, and only
 * the direct ones heed `invert`. At one bit a plain copy is enough.
 */
#include "blit/pixels/one_bit_images.h"

#include <cstring>

namespace lumenfold {

// The first pixel ends up highest in its number: at depth 2 an image byte of 0xA0 gives 0xCC00.
template <typename Value>
static void expandBits(const std::uint8_t* image, void* pixels, int bitsPerPixel) {
  constexpr int bitsPerValue = 8 * sizeof(Value);
  auto* to = static_cast<Value*>(pixels);
  for (int bit = 0; bit < 256;) {
    Value value = 0;
    for (int filled = 0; filled < bitsPerValue; filled += bitsPerPixel, ++bit) {
      const bool set = image[bit / 8] >> (7 - bit % 8) & 1;
      value = static_cast<Value>(value << bitsPerPixel | (set ? (1u << bitsPerPixel) - 1 : 0));
    }
    *to++ = value;
  }
}

template <typename Value>
static void expandToColors(const std::uint8_t* image, void* pixels, Value white, bool invert) {
  auto* to = static_cast<Value*>(pixels);
  for (int i = 0; i < 256; ++i) {
    // The image is read as native 32-bit words, top bit first.
    const int bit = 31 - i % 32;
    // Pixel 0 is thus bit 7 of byte 3, and pixel 31 is bit 0 of byte 0.
    const bool set = image[i / 32 * 4 + bit / 8] >> bit % 8 & 1;
    *to++ = set == invert ? white : Value{0};
  }
}

void expandOneBitImage(const std::uint8_t* image, void* pixels, int depth, bool invert) {
  switch (depth) {
    case 1:
      std::memcpy(pixels, image, 32);
      break;
    case 2:
      expandBits<std::uint16_t>(image, pixels, 2);
      break;
    case 4:
      expandBits<std::uint32_t>(image, pixels, 4);
      break;
    case 8:
      expandBits<std::uint32_t>(image, pixels, 8);
      break;
    case 16:
      expandToColors<std::uint16_t>(image, pixels, 0x7FFF, invert);
      break;
    case 24:
    case 32:
      expandToColors<std::uint32_t>(image, pixels, 0xFFFFFF, invert);
      break;
    default:
      break;
  }
}

}  // namespace lumenfold
