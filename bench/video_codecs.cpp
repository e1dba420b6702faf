// Cinepak and run-length frames of 1024 x 768 into 'BGRA', beside memcpy of as many pixels; and how
// many frames of 320 x 240 the Cinepak compressor makes in a second.

#include <benchmark/benchmark.h>
#include <lumenfold/lumenfold.h>

#include "support/coded_films.h"
#include "support/direct_bands.h"

using namespace lumenfold;

namespace {

// Times decoders on a single coded frame shown again and again, and the Cinepak compressor on a
// short series of pictures. Frames and pictures are prepared before each loop, so only decoding or
// compressing counts. The copy of equally many pixels is the measure for the two decoders.
const int started = LibraryInitialize(0);
constexpr int width = 1024, height = 768;
constexpr FourCharacterCode cinepak = "cvid"_4cc;

void copyPixels(benchmark::State& state) {
  const ImageWorld from(pixelFormat::bgra, width, height), to(pixelFormat::bgra, width, height);
  const auto source = from.bytes(), destination = to.bytes();
  for (auto _ : state) {
    std::memcpy(destination.data(), source.data(), width * height * 4);
    benchmark::ClobberMemory();
  }
}
BENCHMARK(copyPixels);

void drawCinepakKeyFrame(benchmark::State& state) {
  // The first frame from a new maker has no predecessor to build on, so it can be shown repeatedly
  // by itself.
  FilmMaker maker(cinepak, width, height, {.spatialQuality = std::uint32_t(state.range())});
  const auto frame = maker.add(photograph(width, height));
  FilmPlayer player(maker.description, pixelFormat::bgra);
  for (auto _ : state) mustWork(player.show(frame));
}
BENCHMARK(drawCinepakKeyFrame)->ArgName("quality")->Arg(normalQuality)->Arg(losslessQuality);

// Builds a frame without any repeats, so that every pixel is stored in full. A row opens with a 1
// and closes with 0xFF; between them, each run is a count of at most 127 and then 4 bytes a pixel.
// 1024 pixels make eight runs of 127 and one of 8, so a row takes 1 + 9 + 4096 + 1 = 4107 bytes.
std::vector<std::uint8_t> frameOfLiterals() {
  std::vector<std::uint8_t> frame(6);  // its size is given with the request
  for (int y = 0; y < height; ++y) {
    frame.push_back(1);
    for (int x = 0; x < width; ++x) {
      if (x % 127 == 0) frame.push_back(std::uint8_t(std::min(127, width - x)));
      for (int byte = 0; byte < 4; ++byte) frame.push_back(std::uint8_t(noiseAt(x, y, byte)));
    }
    frame.push_back(0xFF);
  }
  frame.push_back(0);
  return frame;
}

void drawRunLengthLiterals(benchmark::State& state) {
  // The function may be called several times to settle the number of iterations; the static makes
  // the registration happen once.
  [[maybe_unused]] static const bool registered = (registerRunLengthEntry(), true);
  const ImageWorld world(pixelFormat::bgra, width, height);
  DirectBands codec(runLengthCodecType, width, height, 32);
  codec.aimAt(world.map());
  const auto frame = frameOfLiterals();
  for (auto _ : state) mustWork(ErrorCode(codec.decode(frame)));
}
BENCHMARK(drawRunLengthLiterals);

/// The camera pans, so that every block of every frame has changed.
void compressCinepak(benchmark::State& state) {
  constexpr int frameCount = 16;
  // Picture i starts 2 * i pixels to the right, so the last one reads up to column 319 + 30 = 349
  // of the 352.
  const TestImage scenery = photograph(320 + 2 * frameCount, 240);
  std::vector<TestImage> pictures;
  for (int i = 0; i < frameCount; ++i)
    pictures.push_back(withMovingBall(
        paintedImage(320, 240, [&](int x, int y) { return scenery.at(x + 2 * i, y); }), i));
  FilmMaker maker(cinepak, 320, 240, {.temporalQuality = state.range() ? normalQuality : 0});
  std::size_t number = 0;
  // After the sixteenth picture the series starts over, and the view jumps back by 30 pixels.
  for (auto _ : state) maker.add(pictures[number++ % frameCount]);
  // One item is one picture, so the reported rate is frames per second.
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(compressCinepak)->ArgName("inter")->Arg(0)->Arg(1);

}  // namespace
