// Decides how each block of a strip is coded, so that the strip meets its budget.
#pragma once

#include "codecs/cinepak/planes.h"

namespace lumenfold::cinepak {

inline constexpr int bestQuality = 1024;

/// Where the thresholds begin. A strip lowers them as far as its budget makes it.
struct Qualities {
  int spatial, temporal;
};

enum class BlockCoding : std::uint8_t { skipped, v1, v4 };

struct StripTask {
  ArgbPixels source, previous;  // blocks are skipped only when there is a previous frame
  int top, width, height;
  int budget;      // bytes
  int entryBytes;  // 4 without chroma, 6 with
  bool updates;    // the codebooks are sent as changes

  bool inter() const { return previous.base != nullptr; }
};

struct StripAnalysis {
  FrameVector<BlockCoding> blocks;
  FrameVector<Vector> v4Vectors, v1Vectors;  // in the order of their blocks
  int v4Target = 0, v1Target = 0;            // entries that the budget has room for
  int similarity = 0;                        // the skipped blocks' share of 256
  std::int64_t activity = 0;                 // the sum of the blocks' temporal differences
};

StripAnalysis analyzeStrip(const StripTask& task, Qualities& qualities);

}  // namespace lumenfold::cinepak
