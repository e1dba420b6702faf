// Codes rows of big-endian pixels; those of depth 24 lie in 32 bits.
#pragma once

#include <vector>

#include "codecs/run_length/format.h"

namespace lumenfold::run_length {

/// The squared distance up to which two colours count as one; groups of pixels are always exact.
int toleranceOf(std::uint32_t quality, int depth);

struct Tolerances {
  int spatial = 0;   // within a run
  int temporal = 0;  // against the previous frame
};

class LineEncoder {
 public:
  LineEncoder(RowShape shape, Tolerances tolerances, bool updatesPrevious);

  /// Writes a whole line at `out`, which has room for the longest, and moves past it. Without a
  /// previous row every unit is coded. Answers how many were.
  int encode(const std::uint8_t* row, std::uint8_t* previous, std::uint8_t*& out);
  void writeEndMark(std::uint8_t*& out) const;

 private:
  using Unit = std::uint32_t;

  void load(const std::uint8_t* row, std::vector<Unit>& units) const;
  void storeUnits(std::uint8_t* row, int first, int end) const;
  bool isNear(Unit a, Unit b, int tolerance) const;

  void writeSkip(int count, bool endsRow);
  void writeStretch(int first, int end);
  void writeCode(int code, int first, int unitCount);

  RowShape shape_;
  Tolerances tolerances_;
  bool updatesPrevious_;
  int sourceUnitBytes_, rowBits_;
  Unit unitMask_;  // what is kept of a source unit
  std::vector<Unit> units_, previousUnits_;

  std::uint8_t *lineStart_ = nullptr, *out_ = nullptr;
  int skipOfNextCode_ = 0;  // with one bit to the pixel
};

}  // namespace lumenfold::run_length
