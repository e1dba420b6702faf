// Rectangles as files and resources have them: top, left, bottom, right, 16 bits each.
#pragma once

#include <lumenfold/types.h>

#include "storage/byte_order.h"

namespace lumenfold {

inline Rectangle readRectangle(BigEndianReader& in) {
  return {in.i16(), in.i16(), in.i16(), in.i16()};
}

inline void writeRectangle(BigEndianWriter& out, const Rectangle& r) {
  for (const std::int16_t edge : {r.top, r.left, r.bottom, r.right}) out.i16(edge);
}

}  // namespace lumenfold
