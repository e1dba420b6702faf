// The pixels of a transfer's source, a number each whatever their depth.
#pragma once

#include "blit/engine_context.h"

namespace lumenfold {

/// Rows and columns count from the source's first pixel; both may lie outside.
class SourceReader {
 public:
  explicit SourceReader(const EngineContext& context)
      : rows_(context.srcPixels), grid_{0, context.srcMap.depthShift} {}

  void read(int row, int left, int right, std::uint32_t* pixels);

  /// Indices of 8 bits lie in memory as they are: they need no unpacking. Null when these don't.
  const std::uint8_t* indices(int row, int left, int right) const {
    return grid_.depthShift == 3 ? rows_.bytes(row, left * 8, right * 8) : nullptr;
  }

 private:
  PixelRows rows_;
  WordGrid grid_;
  std::vector<std::uint32_t> packed_;
};

}  // namespace lumenfold
