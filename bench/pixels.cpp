// 1024 x 768 pixels: copies within a depth beside memcpy of the same rows, between depths beside
// pixman, and through clip regions; fills beside memset.

#include <benchmark/benchmark.h>
#include <lumenfold/lumenfold.h>
#include <pixman.h>

#include <algorithm>
#include <vector>

using namespace lumenfold;

namespace {

const int started = LibraryInitialize(0);
constexpr int width = 1024, height = 768;
constexpr Rectangle screen{0, 0, height, width};

struct World {
  explicit World(FourCharacterCode format) {
    NewOffscreenWorld(&port, format, &screen, nullptr, nullptr, 0);
    map = *GetOffscreenPixelMap(port);
    rowBytes = static_cast<std::size_t>(map->rowBytes & 0x3FFF);
    for (std::size_t i = 0; i < rowBytes * height; ++i)
      map->base[i] = static_cast<std::uint8_t>(i * 7);
  }
  ~World() { DisposeOffscreenWorld(port); }
  World(const World&) = delete;

  DrawingPort* port = nullptr;
  PixelMap* map;
  std::size_t rowBytes;
};

void countPixels(benchmark::State& state) {
  state.SetItemsProcessed(state.iterations() * width * height);
}

void copyRows(benchmark::State& state) {
  const World from(pixelFormat::bgra), to(pixelFormat::bgra);
  for (auto _ : state) {
    for (std::size_t y = 0; y < height; ++y)
      std::memcpy(to.map->base + y * to.rowBytes, from.map->base + y * from.rowBytes, width * 4);
    benchmark::ClobberMemory();
  }
  countPixels(state);
}
BENCHMARK(copyRows);

template <FourCharacterCode From, FourCharacterCode To>
void transfer(benchmark::State& state) {
  const World from(From), to(To);
  SetCurrentPortAndDevice(to.port, nullptr);
  for (auto _ : state)
    TransferBits(&from.port->bitmap, &to.port->bitmap, &screen, &screen, sourceCopy, nullptr);
  countPixels(state);
}

template <FourCharacterCode From, FourCharacterCode To>
void pixman(benchmark::State& state) {
  const World from(From), to(To);
  const auto formatOf = [](FourCharacterCode format) {
    return format == pixelFormat::bgra        ? PIXMAN_x8r8g8b8
           : format == pixelFormat::little555 ? PIXMAN_x1r5g5b5
                                              : PIXMAN_c8;
  };
  const auto image = [&](const World& world, FourCharacterCode format) {
    return pixman_image_create_bits(formatOf(format), width, height,
                                    reinterpret_cast<std::uint32_t*>(world.map->base),
                                    static_cast<int>(world.rowBytes));
  };
  static pixman_indexed_t colors{};
  for (std::uint32_t i = 0; i < 256; ++i) colors.rgba[i] = i * 0x10203;
  pixman_image_t* const source = image(from, From);
  pixman_image_t* const destination = image(to, To);
  if (From == 8) pixman_image_set_indexed(source, &colors);
  for (auto _ : state)
    pixman_image_composite32(PIXMAN_OP_SRC, source, nullptr, destination, 0, 0, 0, 0, 0, 0, width,
                             height);
  countPixels(state);
  pixman_image_unref(source);
  pixman_image_unref(destination);
}

constexpr auto bgra = pixelFormat::bgra, little555 = pixelFormat::little555;
BENCHMARK(transfer<bgra, bgra>);
BENCHMARK(pixman<bgra, little555>);
BENCHMARK(transfer<bgra, little555>);
BENCHMARK(pixman<little555, bgra>);
BENCHMARK(transfer<little555, bgra>);
BENCHMARK(pixman<8, bgra>);
BENCHMARK(transfer<8, bgra>);

/// A checkered region of 8-pixel cells over the first rows, and a transfer of 64 rows through it:
/// what lies below them must not count.
void clippedCopy(benchmark::State& state) {
  const auto rows = static_cast<std::int16_t>(state.range(0));
  std::vector<std::int16_t> lines;
  for (std::int16_t v = 0; v <= rows; v = static_cast<std::int16_t>(v + 8)) {
    lines.push_back(v);
    for (std::int16_t h = 0; h <= width; h = static_cast<std::int16_t>(h + 8))
      if ((v > 0 && v < rows) || (h != 0 && h != width) || h == 0) lines.push_back(h);
    if ((lines.size() & 1) == 0) lines.pop_back();
    lines.push_back(endOfScanLine);
  }
  lines.push_back(endOfScanLine);
  const auto size = static_cast<std::int32_t>(rectangularRegionSize + lines.size() * 2);
  auto** region = reinterpret_cast<ScanRegion**>(AllocateHandle(size));
  (*region)->size = static_cast<std::uint16_t>(size);
  (*region)->box = {0, 0, rows, width};
  std::memcpy((*region)->lines, lines.data(), lines.size() * 2);
  constexpr Rectangle top{0, 0, 64, width};
  const World from(bgra), to(bgra);
  SetCurrentPortAndDevice(to.port, nullptr);
  for (auto _ : state)
    TransferBits(&from.port->bitmap, &to.port->bitmap, &top, &top, sourceCopy, region);
  DisposeRegionHandle(region);
}
BENCHMARK(clippedCopy)->Arg(64)->Arg(768);

template <FourCharacterCode Format>
void clearRows(benchmark::State& state) {
  const World world(Format);
  for (auto _ : state) {
    for (std::size_t y = 0; y < height; ++y)
      std::memset(world.map->base + y * world.rowBytes, 0, width * world.map->pixelSize / 8u);
    benchmark::ClobberMemory();
  }
  countPixels(state);
}

template <FourCharacterCode Format>
void paintRectangle(benchmark::State& state) {
  constexpr RGBTriple red{0xFFFF, 0x3000, 0x1000};
  constexpr BitPattern8 bricks{{0xFF, 0x80, 0x80, 0x80, 0xFF, 0x08, 0x08, 0x08}};
  const World world(Format);
  SetCurrentPortAndDevice(world.port, nullptr);
  SetForegroundRGB(&red);
  if (state.range(0)) SetPenPattern(&bricks);
  for (auto _ : state) PaintRectangle(&screen);
  countPixels(state);
}
BENCHMARK(clearRows<bgra>);
BENCHMARK(paintRectangle<bgra>)->ArgName("patterned")->Arg(0)->Arg(1);
BENCHMARK(clearRows<little555>);
BENCHMARK(paintRectangle<little555>)->ArgName("patterned")->Arg(0)->Arg(1);
BENCHMARK(clearRows<8>);
BENCHMARK(paintRectangle<8>)->ArgName("patterned")->Arg(0)->Arg(1);

}  // namespace
