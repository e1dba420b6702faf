// Where a stored picture says that it lies.
#pragma once

#include <lumenfold/types.h>

#include "drawing/geometry/stored_rectangles.h"

namespace lumenfold {

/// It follows the picture's size word. All zeros when the bytes end before it does.
inline Rectangle storedPictureFrame(std::span<const std::uint8_t> picture) {
  BigEndianReader in(picture);
  in.skip(sizeof(std::uint16_t));
  const Rectangle frame = readRectangle(in);
  return in.failed() ? Rectangle{} : frame;
}

}  // namespace lumenfold
