#include "blit/pixels/one_bit_images.h"

#include <gtest/gtest.h>

namespace lumenfold {

TEST(ExpandOneBitImage, RepeatsBitsOrMakesColors) {
  std::uint8_t image[32] = {0x81};
  std::uint32_t pixels[256] = {};
  expandOneBitImage(image, pixels, 12, false);
  EXPECT_EQ(pixels[0], 0u);
  expandOneBitImage(image, pixels, 4, false);
  EXPECT_EQ(pixels[0], 0xF000000Fu);
  expandOneBitImage(image, pixels, 8, false);
  EXPECT_EQ(pixels[0], 0xFF000000u);
  EXPECT_EQ(pixels[1], 0x000000FFu);
  expandOneBitImage(image, pixels, 2, false);
  EXPECT_EQ(pixels[0] & 0xFFFF, 0xC003u);
  // A native word is read from its top bit down: the first byte's bits come last.
  expandOneBitImage(image, pixels, 32, false);
  EXPECT_EQ(pixels[0], 0xFFFFFFu);
  EXPECT_EQ(pixels[24], 0u);
  EXPECT_EQ(pixels[31], 0u);
  expandOneBitImage(image, pixels, 16, true);
  EXPECT_EQ(pixels[12], 0x00007FFFu);
}

}  // namespace lumenfold
