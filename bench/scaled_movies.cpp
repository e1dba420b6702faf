// A movie whose frames of 1280 x 720 are shown at so many tenths of their size, beside decoding
// them and letting pixman scale that smoothly.

#include <benchmark/benchmark.h>
#include <lumenfold/lumenfold.h>
#include <pixman.h>

#include <map>
#include <optional>

#include "support/coded_films.h"
#include "support/jpeg_streams.h"
#include "support/test_movies.h"

using namespace lumenfold;

namespace {

// Times two ways to show the same coded frames at a size given in tenths. Both benchmarks take
// their frames from filmOf, which codes a film once for each type and keeps it. One puts the
// frames into a movie in memory and lets the library decode and scale; the other decodes at full
// size and hands the result to pixman. Coding and setup stay outside the timed loops.
const bool started = LibraryInitialize(startWithoutSound) >= 0 && RegisterMovieClient() == noError;
constexpr int width = 1280, height = 720, frameCount = 2;
constexpr FourCharacterCode componentVideo = "yuv2"_4cc, cinepak = "cvid"_4cc;

struct Film {
  explicit Film(FourCharacterCode type) {
    // For JPEG the maker stays empty, and the choices below go by that: jpegOf codes each picture
    // by itself and describeJpeg supplies the description.
    if (type != jpegType) maker.emplace(type, width, height);
    for (int number = 0; number < frameCount; ++number) {
      const TestImage picture = movingPicture(width, height, number);
      frames.push_back(maker ? maker->add(picture) : jpegOf(picture));
    }
    description = maker ? maker->description : describeJpeg(width, height, 0);
  }

  std::optional<FilmMaker> maker;
  std::vector<std::vector<std::uint8_t>> frames;
  ImageDescription** description;
};

// A Film is built only if its type is not in the map yet, so later sizes and the other benchmark
// reuse it. Adding to a std::map leaves references to earlier films valid.
const Film& filmOf(FourCharacterCode type) {
  static std::map<FourCharacterCode, Film> films;
  return films.try_emplace(type, type).first->second;
}

// Multiplies before dividing, so that whole numbers suffice: 1280 * 7 / 10 is 896 and 720 * 7 / 10
// is 504.
int scaled(int size, const benchmark::State& state) {
  return static_cast<int>(size * state.range() / 10);
}

void movie(benchmark::State& state, FourCharacterCode type) {
  const Film& film = filmOf(type);
  const MemoryMovie movie(newMovieActive);
  addTrack(movie, videoMediaType, 600, width, height, [&](Media media) {
    for (const auto& frame : film.frames)
      addSamples(media, **film.description, std::string(frame.begin(), frame.end()), 600);
  });
  const ImageWorld world(pixelFormat::bgra, scaled(width, state), scaled(height, state));
  MovieSetPortAndDevice(movie, world.port, nullptr);
  MovieSetBox(movie, &world.bounds);
  int number = 0;
  for (auto _ : state) {
    // The remainder is taken before the product, so the times alternate between 0 and 600, and
    // each pass asks for another frame than the one before.
    MovieSetTimeValue(movie, number++ % frameCount * 600);
    TaskMovies(movie, 0);
  }
  mustWork(MovieGetTrackIdleError(movie, nullptr), "playing");
}

void decodeAndScale(benchmark::State& state, FourCharacterCode type) {
  const Film& film = filmOf(type);
  FilmPlayer player(film.description, pixelFormat::bgra);
  TestImage picture(width, height);
  const ImageWorld world(pixelFormat::bgra, scaled(width, state), scaled(height, state));
  // Wraps the pixels without copying them. Right and bottom serve as width and height, so the
  // bounds must begin at 0, 0.
  const auto imageOver = [](void* pixels, const Rectangle& bounds, int rowBytes) {
    return pixman_image_create_bits(PIXMAN_x8r8g8b8, bounds.right, bounds.bottom,
                                    static_cast<std::uint32_t*>(pixels), rowBytes);
  };
  // The source has to be the memory that the loop decodes into: the test image for JPEG, the
  // player's world for the other types.
  pixman_image_t* const from = type == jpegType
                                   ? imageOver(picture.pixels.data(), picture.bounds(), 4 * width)
                                   : imageOver(player.world.map().base, player.world.bounds,
                                               player.world.map().bytesPerRow());
  pixman_image_t* const to = imageOver(world.map().base, world.bounds, world.map().bytesPerRow());
  pixman_transform_t backwards;
  // pixman maps destination positions back to the source, so the step is the inverse of the scale:
  // 0.5 for 20 tenths, about 1.43 for 7.
  const pixman_fixed_t step = pixman_double_to_fixed(10.0 / state.range());
  pixman_transform_init_scale(&backwards, step, step);
  pixman_image_set_transform(from, &backwards);
  pixman_image_set_filter(from, PIXMAN_FILTER_BILINEAR, nullptr, 0);
  int number = 0;
  for (auto _ : state) {
    const auto& frame = film.frames[number++ % frameCount];
    type == jpegType ? JpegReader(frame).readInto(picture) : mustWork(player.show(frame));
    // At 10 tenths there is nothing to scale, so only decoding is timed.
    if (state.range() != 10)
      pixman_image_composite32(PIXMAN_OP_SRC, from, nullptr, to, 0, 0, 0, 0, 0, 0,
                               world.bounds.right, world.bounds.bottom);
  }
  pixman_image_unref(from);
  pixman_image_unref(to);
}

void scales(benchmark::internal::Benchmark* each) {
  for (const int tenths : {10, 7, 15, 20}) each->Arg(tenths);
}
BENCHMARK_CAPTURE(movie, jpeg, jpegType)->Apply(scales);
BENCHMARK_CAPTURE(decodeAndScale, jpeg, jpegType)->Apply(scales);
BENCHMARK_CAPTURE(movie, componentVideo, componentVideo)->Apply(scales);
BENCHMARK_CAPTURE(decodeAndScale, componentVideo, componentVideo)->Apply(scales);
BENCHMARK_CAPTURE(movie, cinepak, cinepak)->Apply(scales);
BENCHMARK_CAPTURE(decodeAndScale, cinepak, cinepak)->Apply(scales);

}  // namespace
