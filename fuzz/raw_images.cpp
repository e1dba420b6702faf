// Descriptions, rectangles and matrices of uncompressed images come from files.

#include "fuzzed_bands.h"

using namespace lumenfold;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  FuzzedBands bands(data, size);
  const FourCharacterCode type = bands.in.PickValueInArray(
      {rawCodecType, rawCodecType, pixelFormat::bgra, pixelFormat::bgr24, pixelFormat::little565});
  bands.sendTo(type, bands.in.PickValueInArray({32, 24, 16, 8, 4, 1, 40, 34, 0, 7, -1}));
  return 0;
}
