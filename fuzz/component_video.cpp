// Descriptions, rectangles and matrices of component video come from files.

#include "fuzzed_bands.h"

using namespace lumenfold;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  FuzzedBands(data, size).sendTo("yuv2"_4cc, 24);
  return 0;
}
