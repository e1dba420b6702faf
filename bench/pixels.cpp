// 1024 x 768 pixels: copies within a depth beside memcpy of the same rows, between depths beside
// pixman, and through clip regions; fills beside memset.

#include <benchmark/benchmark.h>
#include <lumenfold/lumenfold.h>
#include <pixman.h>

#include <algorithm>
#include <span>
#include <vector>

using namespace lumenfold;

namespace {

// Measures pixel throughput of transfers, fills and inversions between offscreen worlds, with
// memcpy, memset, plain loops and pixman as yardsticks. World owns the pixels and PixmanImage is a
// view of them, so both libraries work on the same kind of memory. Transfers pass through
// copyBits, which sets the current port before timing, and most cases end in countPixels to report
// a rate.
const int started = LibraryInitialize(0);
constexpr int width = 1024, height = 768;
constexpr Rectangle screen{0, 0, height, width};

struct World {
  explicit World(FourCharacterCode format) {
    NewOffscreenWorld(&port, format, &screen, nullptr, nullptr, 0);
    map = *GetOffscreenPixelMap(port);
    rowBytes = map->bytesPerRow();
    // Since 7 is odd, any 256 bytes in a row hold all 256 values, so the pixels are neither
    // uniform nor blank. Padding at the ends of rows is filled too.
    for (std::size_t i = 0; i < rowBytes * height; ++i)
      map->base[i] = static_cast<std::uint8_t>(i * 7);
  }
  ~World() { DisposeOffscreenWorld(port); }
  // A copy would dispose of the same port a second time.
  World(const World&) = delete;

  DrawingPort* port = nullptr;
  PixelMap* map;
  std::size_t rowBytes;
};

void countPixels(benchmark::State& state) {
  // Counts 786,432 pixels a turn, the full screen, even where a case touches fewer.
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

void copyBits(benchmark::State& state, const World& source, const World& destination,
              const Rectangle& from, const Rectangle& to, std::int16_t mode) {
  // Drawing goes by the current port, so the destination is made current first; this happens once,
  // outside the loop.
  SetCurrentPortAndDevice(destination.port, nullptr);
  for (auto _ : state)
    TransferBits(&source.port->bitmap, &destination.port->bitmap, &from, &to, mode, nullptr);
  countPixels(state);
}

template <FourCharacterCode From, FourCharacterCode To>
void transfer(benchmark::State& state) {
  // The temporary worlds live until copyBits returns, so their creation and disposal stay out of
  // the timing.
  copyBits(state, World(From), World(To), screen, screen, sourceCopy);
}

/// A world's pixels as pixman sees them.
template <FourCharacterCode Format>
class PixmanImage {
 public:
  // Wraps the world's pixels without copying them, so the world must outlive the image. A format
  // other than bgra or little555 is taken as 8-bit with a palette.
  explicit PixmanImage(const World& world)
      : image_(pixman_image_create_bits(Format == pixelFormat::bgra        ? PIXMAN_x8r8g8b8
                                        : Format == pixelFormat::little555 ? PIXMAN_x1r5g5b5
                                                                           : PIXMAN_c8,
                                        width, height,
                                        reinterpret_cast<std::uint32_t*>(world.map->base),
                                        static_cast<int>(world.rowBytes))) {
    // Static because pixman keeps the pointer to the palette after the constructor ends. The
    // entries are distinct multiples: entry 2 is 0x020406.
    static pixman_indexed_t colors{};
    for (std::uint32_t i = 0; i < 256; ++i) colors.rgba[i] = i * 0x10203;
    if (Format == 8) pixman_image_set_indexed(image_, &colors);
  }
  ~PixmanImage() { pixman_image_unref(image_); }
  PixmanImage(const PixmanImage&) = delete;

  void scaleFrom(const Rectangle& from, const Rectangle& to) {
    // Pixman maps destination positions back to the source, so the factor is source size over
    // destination size: halving gives 1024 / 512 = 2. Using right and bottom as sizes requires
    // rectangles that start at 0, 0.
    pixman_transform_t scale;
    pixman_transform_init_scale(&scale, pixman_int_to_fixed(from.right) / to.right,
                                pixman_int_to_fixed(from.bottom) / to.bottom);
    pixman_image_set_transform(image_, &scale);
    pixman_image_set_filter(image_, PIXMAN_FILTER_BILINEAR, nullptr, 0);
  }
  template <typename Other>
  void drawOn(const Other& to, const Rectangle& rect) const {
    // The plain source operator without a mask overwrites the destination, as sourceCopy does.
    pixman_image_composite32(PIXMAN_OP_SRC, image_, nullptr, to.get(), 0, 0, 0, 0, 0, 0, rect.right,
                             rect.bottom);
  }
  pixman_image_t* get() const { return image_; }

 private:
  pixman_image_t* image_;
};

template <FourCharacterCode From, FourCharacterCode To>
void pixman(benchmark::State& state) {
  const World from(From), to(To);
  const PixmanImage<From> source(from);
  const PixmanImage<To> destination(to);
  for (auto _ : state) source.drawOn(destination, screen);
  countPixels(state);
}

constexpr auto bgra = pixelFormat::bgra, little555 = pixelFormat::little555;
// Has no pixman partner, since copyRows is its yardstick; the conversions below each follow
// theirs.
BENCHMARK(transfer<bgra, bgra>);
BENCHMARK(pixman<bgra, little555>);
BENCHMARK(transfer<bgra, little555>);
BENCHMARK(pixman<little555, bgra>);
BENCHMARK(transfer<little555, bgra>);
BENCHMARK(pixman<8, bgra>);
BENCHMARK(transfer<8, bgra>);

// Halving, doubling, two thirds and a quarter
constexpr Rectangle half{0, 0, height / 2, width / 2}, part{0, 0, height * 2 / 3, width * 2 / 3},
    quarter{0, 0, height / 4, width / 4};
struct Scaling {
  Rectangle from, to;
};
// The benchmark argument is an index into this table, so its order must match between the pixman
// and library cases: 0 halves, 1 doubles, 2 shrinks to 682 x 512 and 3 to 256 x 192.
constexpr Scaling scalings[] = {{screen, half}, {half, screen}, {screen, part}, {screen, quarter}};

void pixmanScaled(benchmark::State& state) {
  const auto& [from, to] = scalings[state.range(0)];
  const World source(bgra), destination(bgra);
  PixmanImage<bgra> image(source);
  // The source image alone carries the scale; the destination keeps pixman's default of none.
  image.scaleFrom(from, to);
  const PixmanImage<bgra> onto(destination);
  for (auto _ : state) image.drawOn(onto, to);
  // The rate is based on the full screen whatever the scaling, so compare it between cases with
  // the same index and not across indexes.
  countPixels(state);
}

template <FourCharacterCode From, FourCharacterCode To>
void stretchedTransfer(benchmark::State& state) {
  const auto& [from, to] = scalings[state.range(0)];
  copyBits(state, World(From), World(To), from, to, sourceCopy);
}

template <FourCharacterCode From, FourCharacterCode To>
void ditheredTransfer(benchmark::State& state) {
  copyBits(state, World(From), World(To), screen, screen, ditherCopy);
}
// Runs indexes 0 to 3, the whole scalings table; a new entry there needs a higher bound here and
// below.
BENCHMARK(pixmanScaled)->DenseRange(0, 3);
BENCHMARK(stretchedTransfer<bgra, bgra>)->DenseRange(0, 3);
BENCHMARK(stretchedTransfer<8, 8>)->DenseRange(0, 3);
BENCHMARK(ditheredTransfer<bgra, 8>);
BENCHMARK(ditheredTransfer<bgra, little555>);

/// A checkered region of 8-pixel cells over the first rows, and a transfer of 64 rows through it:
/// what lies below them must not count.
void clippedCopy(benchmark::State& state) {
  const auto rows = static_cast<std::int16_t>(state.range(0));
  std::vector<std::int16_t> lines;
  for (std::int16_t v = 0; v <= rows; v = static_cast<std::int16_t>(v + 8)) {
    lines.push_back(v);
    for (std::int16_t h = 0; h <= width; h = static_cast<std::int16_t>(h + 8))
      if ((v > 0 && v < rows) || (h != 0 && h != width) || h == 0) lines.push_back(h);
    // Finished lines leave an even total, so an odd one here means v plus an even number of
    // positions. At v = 8, the 129 positions up to 1024 would bring the total to 260, so the last
    // is dropped.
    if ((lines.size() & 1) == 0) lines.pop_back();
    lines.push_back(endOfScanLine);
  }
  lines.push_back(endOfScanLine);
  // Each line takes 130 numbers: v, 128 positions and the end mark. With 768 rows that is 97 lines
  // and a final mark, 12,611 numbers or 25,222 bytes beside the header, which fits the 16-bit size
  // field.
  const auto size = static_cast<std::int32_t>(rectangularRegionSize + lines.size() * 2);
  auto** region = reinterpret_cast<ScanRegion**>(AllocateHandle(size));
  (*region)->size = static_cast<std::uint16_t>(size);
  (*region)->box = {0, 0, rows, width};
  std::memcpy((*region)->lines, lines.data(), lines.size() * 2);
  // The same 64 rows for both region heights, so a longer time at 768 would come from region lines
  // below the transfer.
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
  // Argument 0 leaves the new port's pen as it is, and 1 paints through the brick pattern.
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

/// Nearly the whole width, so that every row has edges of its own.
template <FourCharacterCode Format>
void paintInnerRectangle(benchmark::State& state) {
  // Covers columns 3 to 1021, 1,019 pixels. At 8 bits a pixel both edges fall inside a 32-bit
  // word.
  constexpr Rectangle inner{0, 3, height, width - 2};
  const World world(Format);
  SetCurrentPortAndDevice(world.port, nullptr);
  for (auto _ : state) PaintRectangle(&inner);
  countPixels(state);
}
BENCHMARK(paintInnerRectangle<8>);
BENCHMARK(paintInnerRectangle<bgra>);

template <FourCharacterCode Format>
void invertRows(benchmark::State& state) {
  const World world(Format);
  // One span over all rows, padding included, so the compiler gets a single simple loop to speed
  // up.
  const std::span pixels(world.map->base, world.rowBytes * height);
  for (auto _ : state) {
    for (std::uint8_t& byte : pixels) byte ^= 0xFF;
    benchmark::ClobberMemory();
  }
  countPixels(state);
}
template <FourCharacterCode Format>
void invertRectangle(benchmark::State& state) {
  const World world(Format);
  SetCurrentPortAndDevice(world.port, nullptr);
  // Inverting twice restores the pixels, so the turns need no resetting between them.
  for (auto _ : state) InvertRectangle(&screen);
  countPixels(state);
}
BENCHMARK(invertRows<bgra>);
BENCHMARK(invertRectangle<bgra>);
BENCHMARK(invertRows<8>);
BENCHMARK(invertRectangle<8>);

}  // namespace
