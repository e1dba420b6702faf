// Run-length frames come with movies and pictures: they are drawn, masked or marked, measured, and
// searched for hits.

#include "decoded_frames.h"

using namespace lumenfold;

// Builds a run-length frame from the input, decodes it twice with an optional mask and start line,
// and then tests one point for a hit. The leading bytes choose these settings, so input without
// anything behind them is skipped.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  [[maybe_unused]] static const bool started =
      (LibraryInitialize(0), registerRunLengthEntry(), true);
  if (size <= FuzzedFrame::choiceBytes) return 0;
  constexpr int depths[] = {1, 2, 4, 8, 16, 24, 32, 40, 7};
  FuzzedFrame frame(runLengthCodecType, depths, {data, size});
  CodecDecompressParams& request = frame.codec.request;

  // Rounds up to whole bytes: a width of 13 takes 2 bytes a row.
  const int rowBytes = (frame.width + 7) / 8;
  std::vector<std::uint8_t> bits(rowBytes * frame.height, data[0]);
  BitmapRecord mask{bits.data(),
                    std::uint16_t(rowBytes),
                    {0, 0, std::int16_t(frame.height), std::int16_t(frame.width)}};
  // The mask and its condition flag come from separate bits, so either one also occurs without the
  // other.
  if (data[3] & 0x20) request.maskBits = &mask;
  if (data[3] & 0x40) request.conditionFlags |= codecCondition::hasMaskBits;
  if (data[3] & 0x80) request.startLine = frame.height / 2;
  frame.decodeTwice();

  // The point lies within 16 rows and 32 columns whatever the frame's size, so it may miss a
  // smaller frame.
  std::uint8_t hit;
  CodecHitTestData(frame.codec.instance, frame.codec.description, frame.data.data(),
                   std::int32_t(frame.data.size()),
                   {std::int16_t(data[2] % 16), std::int16_t(data[0] % 32)}, &hit);
  return 0;
}
