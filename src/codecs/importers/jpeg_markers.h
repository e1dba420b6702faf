// The walk over a JPEG stream's markers up to its first scan: can it be drawn, and what does it say
// about itself? It needs nothing of the library but its arithmetic.
//
// The decoder has a walk of its own, which reads the tables on its way and refuses what it can't
// decode. This one describes such images too, and takes some for drawable (4:1:1, damaged tables):
// a single walk would change which files clients are told to be images.
#pragma once

#include <lumenfold/types.h>

#include <functional>
#include <optional>
#include <span>
#include <vector>

namespace lumenfold {

struct JpegSummary {
  bool valid = false;
  std::int16_t width = 0, height = 0;
  int components = 0;
  FixedPoint horizontalResolution = 72 * fixedOne, verticalResolution = 72 * fixedOne;
  std::optional<std::vector<std::uint8_t>> comment;  // the first
};

/// Fills all of the span from the offset on, or answers false.
using JpegBytes = std::function<bool(std::uint32_t offset, std::span<std::uint8_t> out)>;

JpegSummary WalkJpegMarkers(std::uint32_t size, const JpegBytes& read);

}  // namespace lumenfold
