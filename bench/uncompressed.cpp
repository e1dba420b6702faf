// Frames of 1024 x 768 destination pixels through RunDecompressionFrame: uncompressed ones and
// component video, each below its baseline from memcpy or pixman.

#include <benchmark/benchmark.h>
#include <lumenfold/lumenfold.h>
#include <pixman.h>

#include "support/band_requests.h"
#include "support/test_images.h"

using namespace lumenfold;

namespace {

// Times one frame drawn by the library's decompression, and the same scene through memcpy or
// pixman. A Scene holds a noise image and an offscreen world to draw it into; draw and pixman take
// one each, so the pairs registered at the end differ only in who does the work. The macro puts
// its arguments into the call, so a Scene is built anew whenever a benchmark function runs, before
// the timed loop starts.
const int started = LibraryInitialize(0);
constexpr int width = 1024, height = 768;
constexpr auto bgra = pixelFormat::bgra, little555 = pixelFormat::little555;

/// Noise, so that every alpha occurs and no branch is foreseen.
struct Scene {
  // The destination size is fixed and the source is derived from it. An enlargement of 2 gives 512
  // x 384; 1.5 gives 683 x 512, as the 682.67 columns are rounded up so that the source still
  // reaches the right edge.
  Scene(FourCharacterCode type, int bits, FourCharacterCode destination, double enlargement = 1)
      : scale(enlargement),
        columns(static_cast<int>(std::ceil(width / scale))),
        rows(static_cast<int>(height / scale)),
        rowBytes(columns * bits / 8),
        image(type, bits, columns, rows, std::vector<std::uint8_t>(rowBytes * rows)) {
    for (int i = 0; i < image.size(); ++i)
      image.data[i] = static_cast<std::uint8_t>(noiseAt(i, 0, 0));
    // Wide enough for the whole enlarged source: 683 columns times 1.5 are 1024.5, so this world
    // is 1025 pixels wide.
    const Rectangle bounds{0, 0, height, static_cast<std::int16_t>(std::ceil(columns * scale))};
    NewOffscreenWorld(&world, destination, &bounds, nullptr, nullptr, 0);
    map = **GetOffscreenPixelMap(world);
  }
  ~Scene() { DisposeOffscreenWorld(world); }

  // The order of these members matters: each initializer above uses earlier ones, from the scale
  // through columns and rows to the row bytes and the image.
  double scale;
  int columns, rows, rowBytes;
  DescribedImage image;
  DrawingPort* world = nullptr;
  PixelMap map;
};

void draw(benchmark::State& state, const Scene& scene, std::int16_t mode = sourceCopy) {
  // Prepared once, so that the loop times only the drawing of a frame.
  const ShownImage shown(scene.image, scene.world, scaledAndMoved(scene.scale, scene.scale), mode);
  for (auto _ : state)
    if (shown.draw() != noError) state.SkipWithError("the frame was not drawn");
}

// Takes the scene as an rvalue, not const like draw, because pixman wants writable pointers even
// to the source's bytes.
void pixman(benchmark::State& state, Scene&& scene, pixman_format_code_t from,
            pixman_format_code_t to, pixman_op_t op = PIXMAN_OP_SRC,
            pixman_filter_t filter = PIXMAN_FILTER_NEAREST) {
  const auto words = [](std::uint8_t* bytes) { return reinterpret_cast<std::uint32_t*>(bytes); };
  pixman_image_t* source = pixman_image_create_bits(from, scene.columns, scene.rows,
                                                    words(scene.image.data.data()), scene.rowBytes);
  pixman_image_t* destination =
      pixman_image_create_bits(to, width, height, words(scene.map.base), scene.map.bytesPerRow());
  pixman_transform_t backwards;
  // The transform leads from destination to source, hence the inverse: 0.5 for a doubled image,
  // about 0.667 for 1.5.
  const pixman_fixed_t step = pixman_double_to_fixed(1 / scene.scale);
  pixman_transform_init_scale(&backwards, step, step);
  pixman_image_set_transform(source, &backwards);
  pixman_image_set_filter(source, filter, nullptr, 0);
  for (auto _ : state)
    pixman_image_composite32(op, source, nullptr, destination, 0, 0, 0, 0, 0, 0, width, height);
  pixman_image_unref(source);
  pixman_image_unref(destination);
}

void copyBytes(benchmark::State& state) {
  const Scene scene(bgra, 32, bgra);
  for (auto _ : state) {
    // Copies 1024 * 768 * 4 = 3,145,728 bytes at once, the least that a frame of this size can
    // cost.
    std::memcpy(scene.map.base, scene.image.data.data(), scene.image.data.size());
    benchmark::ClobberMemory();
  }
}
BENCHMARK(copyBytes);
BENCHMARK_CAPTURE(draw, sameFormat, Scene(bgra, 32, bgra));
BENCHMARK_CAPTURE(draw, argbToBgra, Scene(rawCodecType, 32, bgra));

BENCHMARK_CAPTURE(pixman, to555, Scene(bgra, 32, little555), PIXMAN_x8r8g8b8, PIXMAN_x1r5g5b5);
BENCHMARK_CAPTURE(draw, to555, Scene(rawCodecType, 32, little555));
BENCHMARK_CAPTURE(draw, to555Dithered, Scene(rawCodecType, 32, little555), ditherCopy);

// Doubling is set beside pixman's bilinear filter; the enlargement by 1.5 below is set beside its
// default here, the nearest pixel.
BENCHMARK_CAPTURE(pixman, doubled, Scene(bgra, 32, bgra, 2), PIXMAN_x8r8g8b8, PIXMAN_x8r8g8b8,
                  PIXMAN_OP_SRC, PIXMAN_FILTER_BILINEAR);
BENCHMARK_CAPTURE(draw, doubled, Scene(bgra, 32, bgra, 2));

BENCHMARK_CAPTURE(pixman, scaled, Scene(bgra, 32, bgra, 1.5), PIXMAN_x8r8g8b8, PIXMAN_x8r8g8b8);
BENCHMARK_CAPTURE(draw, scaled, Scene(bgra, 32, bgra, 1.5));

// OVER reads the alpha that the x8 formats ignore. pixman takes colors as already multiplied by
// alpha, which noise is not, so compare the times and not the pixels.
BENCHMARK_CAPTURE(pixman, blended, Scene(bgra, 32, bgra), PIXMAN_a8r8g8b8, PIXMAN_x8r8g8b8,
                  PIXMAN_OP_OVER);
BENCHMARK_CAPTURE(draw, blended, Scene(bgra, 32, bgra), straightAlphaMode);

// 16 bits a pixel make rows of 2048 bytes, half of those in the 32-bit scenes.
BENCHMARK_CAPTURE(pixman, componentVideo, Scene("yuv2"_4cc, 16, bgra), PIXMAN_yuy2,
                  PIXMAN_x8r8g8b8);
BENCHMARK_CAPTURE(draw, componentVideo, Scene("yuv2"_4cc, 16, bgra));

}  // namespace
