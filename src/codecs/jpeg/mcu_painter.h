// From the samples of one MCU to a destination's pixels. Chroma is repeated, not smoothed.
#pragma once

#include "codecs/jpeg/segments.h"
#include "codecs/jpeg/transform.h"
#include "imagecompression/area.h"

namespace lumenfold::jpeg {

inline constexpr int mostBlocksInMcu = 12;

/// Where some lines of the image go. Formats of 32 and 16 bits and the two of YUV are known; any
/// other gets grey indices, white first.
struct Target {
  std::uint8_t* address;  // of the first line's first pixel, which may lie outside the window
  std::ptrdiff_t rowBytes;
  FourCharacterCode format;
  bool doubled;  // into 16 bits only
  int startLine, stopLine;
  Area window;    // of the image's pixels; no others are written
  bool dithered;  // 16 bits only
};

/// How samples become 32-bit pixels.
struct Coloring {
  Sampling mcu;
  std::array<Sampling, 3> sampling;
  bool hasChroma;
  bool wholeChroma;  // it is rounded to whole levels first
  int redShift, greenShift, blueShift;
  int chromaZero;  // of YUV: 0 where chroma is signed
};

class McuPainter {
 public:
  McuPainter(const Frame& frame, const Target& target);

  /// The blocks in the order of the stream, for the MCU at this place.
  void paint(std::span<const CoefficientBlock> blocks, const Area& place);

 private:
  using Colorize = void (*)(const Coloring&, const SampleBlock*, std::uint8_t*, std::ptrdiff_t);
  using Narrow = void (*)(const std::uint32_t*, int count, std::uint8_t*);

  void write(std::uint8_t* to, std::ptrdiff_t rowBytes);

  Target target_;
  Coloring coloring_;
  int pixelBytes_ = 1;  // of one pixel of the image, however it is doubled
  BlockTransform transform_;
  Colorize colorize_;
  Narrow narrow_ = nullptr;
  SampleBlock samples_[mostBlocksInMcu];
};

}  // namespace lumenfold::jpeg
