// How an image lies in its intermediate buffer.
#pragma once

#include <lumenfold/types.h>

#include <cstdint>

namespace lumenfold {

/// From the image's pixels to the buffer's, along one axis.
struct BufferScale {
  int to = 1, from = 1;

  /// Halves are cut off, as codecs that halve an image do.
  int operator()(int pixels) const {
    return static_cast<int>((std::int64_t{pixels} * to + (from - 1) / 2) / from);
  }
  int roundedUp(int pixels) const {
    return static_cast<int>((std::int64_t{pixels} * to + from - 1) / from);
  }
  friend bool operator==(const BufferScale&, const BufferScale&) = default;
};

struct BufferLayout {
  enum Kind : std::uint8_t {
    sameSize,     // whole rows of the image
    scaled,       // whole rows, at the size of the destination or one that the codec has chosen
    transformed,  // a part of the destination, as the codec would draw it there
  };

  Kind kind = sameSize;
  BufferScale horizontal, vertical;
  Rectangle drawnPart{};                  // of the destination
  int firstLine = 0, endLine = 0;         // of the image
  int width = 0, height = 0;              // for all those lines
  int minimumHeight = 1, heightStep = 0;  // of a buffer that holds one band at a time
  int lineStep = 1;                       // the same step in the image
  bool codecBlends = false;  // into a copy of the destination, which is then copied back
};

}  // namespace lumenfold
