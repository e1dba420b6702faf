// A photograph of 1024 x 768 pixels, 4:2:0 at quality 85, into 'BGRA': ours beside libjpeg's.

#include <benchmark/benchmark.h>
#include <lumenfold/lumenfold.h>

#include "support/jpeg_streams.h"

using namespace lumenfold;

namespace {

// Decodes the same JPEG stream over and over, once through an image sequence into an offscreen
// world and once through JpegReader into a plain image. The library case starts and terminates the
// library around its own loop, so neither step is timed.
void jpegFrame(benchmark::State& state) {
  const TestImage image = photograph(1024, 768);
  const std::vector<std::uint8_t> stream = jpegOf(image);
  const Rectangle bounds = image.bounds();
  LibraryInitialize(startWithoutSound);
  DrawingPort* world = nullptr;
  NewOffscreenWorld(&world, pixelFormat::bgra, &bounds, nullptr, nullptr, 0);
  ImageSequence sequence;
  StartDecompressionSequence(&sequence, describeJpeg(1024, 768, stream.size()), world, nullptr,
                             nullptr, nullptr, sourceCopy, nullptr, 0, normalQuality,
                             CodecChoiceAny);
  for (auto _ : state)
    if (RunDecompressionFrame(sequence, stream.data(), stream.size(), 0, nullptr, nullptr) !=
        noError)
      state.SkipWithError("not drawn");
  DisposeImageSequence(sequence);
  LibraryTerminate();
}
BENCHMARK(jpegFrame);

void libjpegFrame(benchmark::State& state) {
  // The image is first the source of the stream and then the target of decoding, so it must be
  // encoded before the loop overwrites it.
  TestImage image = photograph(1024, 768);
  const std::vector<std::uint8_t> stream = jpegOf(image);
  // A new reader for each turn counts its construction and destruction too.
  for (auto _ : state) JpegReader(stream).readInto(image);
}
BENCHMARK(libjpegFrame);

}  // namespace
