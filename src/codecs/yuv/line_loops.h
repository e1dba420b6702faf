// One row at a time, without scaling: for data that is loaded piece by piece, and to compress.
#pragma once

#include "codecs/yuv/block_loops.h"

namespace lumenfold::yuv {

struct LineTables {
  const std::uint8_t* gamma;     // for the luma of 8-bit destinations
  const std::uint32_t* inverse;  // the words of the destination's colour index table
};

/// Draws these columns of a stored row. `to` is where column 0 goes.
using LineLoop = void (*)(const std::uint8_t* row, Span columns, std::uint8_t* to,
                          const LineTables& tables);

void YuvLine32(const std::uint8_t* row, Span columns, std::uint8_t* to, const LineTables&);
void YuvLineGrey8(const std::uint8_t* row, Span columns, std::uint8_t* to, const LineTables&);
void YuvLineDither8(const std::uint8_t* row, Span columns, std::uint8_t* to, const LineTables&);

/// From pixels of format 32. Where the source has fewer than the row needs, its last is repeated.
void YuvEncodeRow(const std::uint8_t* source, int sourceWidth, std::uint8_t* row, int width);

}  // namespace lumenfold::yuv
