// Cinepak frames come with movies and pictures.

#include "decoded_frames.h"

using namespace lumenfold;

// Has the Cinepak decompressor decode the input twice through FuzzedFrame, skipping inputs that
// hold no more than the choice bytes.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  [[maybe_unused]] static const auto started = LibraryInitialize(0);
  constexpr int depths[] = {24, 8, 40};
  if (size > FuzzedFrame::choiceBytes) FuzzedFrame("cvid"_4cc, depths, {data, size}).decodeTwice();
  return 0;
}
