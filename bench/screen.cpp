// A picture of 1024 x 768 pixels on its way to the desktop, directly and through the window system,
// beside memcpy of the same rows; and solid fills.

#include <benchmark/benchmark.h>
#include <lumenfold/lumenfold.h>

#include <cstring>

using namespace lumenfold;

namespace {

constexpr Rectangle screen{0, 0, 768, 1024};
constexpr std::int32_t directly = 0, throughWindowSystem = startWithoutDirectScreenAccess;

/// The library, started for one way to the screen, and a picture to show.
class Picture {
 public:
  explicit Picture(std::int32_t way, FourCharacterCode format = pixelFormat::bgra) {
    LibraryInitialize(way);
    NewOffscreenWorld(&world, format, &screen, nullptr, nullptr, 0);
    const PixelMap& map = **GetOffscreenPixelMap(world);
    size = std::size_t{map.bytesPerRow()} * 768;
    pixels = map.base;
    for (std::size_t i = 0; i < size; ++i) pixels[i] = static_cast<std::uint8_t>(i * 7);
  }
  ~Picture() {
    DisposeOffscreenWorld(world);
    LibraryTerminate();
  }
  Picture(const Picture&) = delete;

  DrawingPort* world = nullptr;
  std::uint8_t* pixels;
  std::size_t size;
};

void countPixels(benchmark::State& state) {
  state.SetItemsProcessed(state.iterations() * 1024 * 768);
}

void copyRows(benchmark::State& state) {
  const Picture picture(directly);
  std::uint8_t* const to = (**(*GetMainScreenDevice())->map).base;
  for (auto _ : state) {
    for (std::size_t row = 0; row < picture.size; row += 4096)
      std::memcpy(to + row, picture.pixels + row, 4096);
    benchmark::ClobberMemory();
  }
  countPixels(state);
}
BENCHMARK(copyRows);

template <std::int32_t Way, FourCharacterCode Format>
void show(benchmark::State& state) {
  const Picture picture(Way, Format);
  DrawingPort* const port = GetCurrentPort(nullptr);
  for (auto _ : state)
    TransferBits(&picture.world->bitmap, &port->bitmap, &screen, &screen, sourceCopy, nullptr);
  countPixels(state);
}
BENCHMARK(show<directly, pixelFormat::bgra>);
BENCHMARK(show<throughWindowSystem, pixelFormat::bgra>);
BENCHMARK(show<directly, 32>);
BENCHMARK(show<throughWindowSystem, 32>);  // converted on the way, row by row

template <std::int32_t Way>
void paint(benchmark::State& state) {
  const Picture picture(Way);
  for (auto _ : state) PaintRectangle(&screen);
  countPixels(state);
}
BENCHMARK(paint<directly>);
BENCHMARK(paint<throughWindowSystem>);

}  // namespace
