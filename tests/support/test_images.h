// Pictures for tests, benchmarks and fuzzers, and the measure of how near two of them are:
//
//   const TestImage wanted = photograph(64, 48);
//   storeImage(wanted, **GetOffscreenPixelMap(source));   // compress it, draw it
//   EXPECT_GT(psnr(wanted, imageOf(**GetOffscreenPixelMap(shown))), 30);
#pragma once

#include <lumenfold/colors.h>
#include <lumenfold/pixel_maps.h>

#include <array>
#include <cmath>
#include <limits>
#include <vector>

namespace lumenfold {

constexpr std::uint32_t rgbOf(int red, int green, int blue) {
  const auto limited = [](int x) { return x < 0 ? 0u : x > 255 ? 255u : static_cast<unsigned>(x); };
  return limited(red) << 16 | limited(green) << 8 | limited(blue);
}
constexpr int redOf(std::uint32_t rgb) { return rgb >> 16 & 255; }
constexpr int greenOf(std::uint32_t rgb) { return rgb >> 8 & 255; }
constexpr int blueOf(std::uint32_t rgb) { return rgb & 255; }

/// Rows of 0x00RRGGBB.
struct TestImage {
  int width = 0, height = 0;
  std::vector<std::uint32_t> pixels;

  TestImage() = default;
  TestImage(int columns, int rows, std::uint32_t rgb = 0)
      : width(columns), height(rows), pixels(static_cast<std::size_t>(columns * rows), rgb) {}

  std::uint32_t& at(int x, int y) { return pixels.data()[y * width + x]; }
  std::uint32_t at(int x, int y) const { return pixels.data()[y * width + x]; }
  Rectangle bounds() const {
    return {0, 0, static_cast<std::int16_t>(height), static_cast<std::int16_t>(width)};
  }
  friend bool operator==(const TestImage&, const TestImage&) = default;
};

/// `colorAt(x, y)` gives each pixel.
template <typename ColorAt>
TestImage paintedImage(int width, int height, ColorAt colorAt) {
  TestImage image(width, height);
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x) image.at(x, y) = colorAt(x, y);
  return image;
}

/// The same 32 scrambled bits for the same three numbers, on every machine.
constexpr std::uint32_t noiseAt(int x, int y, int seed) {
  std::uint32_t bits = static_cast<std::uint32_t>(x) * 0x9E3779B1u +
                       static_cast<std::uint32_t>(y) * 0x85EBCA77u +
                       static_cast<std::uint32_t>(seed) * 0xC2B2AE3Du;
  bits = (bits ^ bits >> 15) * 0x2C1B3C6Du;
  bits = (bits ^ bits >> 12) * 0x297A2D39u;
  return bits ^ bits >> 15;
}

inline TestImage noiseImage(int width, int height, int seed = 0) {
  return paintedImage(width, height, [=](int x, int y) { return noiseAt(x, y, seed) >> 8; });
}

/// A landscape with what a photograph has: smooth shades, soft and hard edges, texture and grain.
/// Even scenes are bright days and odd ones dark nights, so that the next scene is a cut.
inline TestImage photograph(int width, int height, int scene = 0) {
  const bool night = scene % 2 != 0;
  return paintedImage(width, height, [=](int x, int y) {
    const double u = (x + 0.5) / width, v = (y + 0.5) / height;
    double red = 90 + 210 * v, green = 150 + 140 * v, blue = 235;
    const auto cover = [&](double share, double r, double g, double b) {
      share = share < 0 ? 0 : share > 1 ? 1 : share;
      red += (r - red) * share, green += (g - green) * share, blue += (b - blue) * share;
    };
    const double sun = std::hypot((u - 0.75) * width / height, v - 0.2);
    cover(1.6 - 9 * sun, 250, 240, 190);
    const double ridge = 0.42 + 0.08 * std::sin(7 * u + scene) + 0.03 * std::sin(23 * u);
    const double rock = 14 * std::sin(40 * u + 31 * v);
    cover((v - ridge) * height, 120 + rock, 115 + rock, 140 + rock);
    const double meadow = 0.66 + 0.05 * std::sin(4 * u + 2 * scene + 1);
    const double grass = 40 * (v - meadow) * (noiseAt(x / 2, y / 3, scene) % 256) / 128;
    cover((v - meadow) * height, 70 + 70 * u + grass, 170 - 70 * v + grass, 60);
    const double light = night ? 0.3 : 1;
    const int grain = static_cast<int>(noiseAt(x, y, scene) % 5) - 2;
    return rgbOf(static_cast<int>(red * light) + grain, static_cast<int>(green * light) + grain,
                 static_cast<int>(blue * light) + grain);
  });
}

/// One frame of a film: a shaded ball bounces across a picture that stands still.
inline TestImage withMovingBall(TestImage image, int frame) {
  const double radius = image.height / 6.0 + 1;
  const double centerX = std::fmod(radius + frame * image.width / 24.0, image.width);
  const double centerY = image.height * (0.75 - 0.45 * std::abs(std::sin(frame * 0.3)));
  for (int y = 0; y < image.height; ++y) {
    for (int x = 0; x < image.width; ++x) {
      const double dx = (x - centerX) / radius, dy = (y - centerY) / radius;
      if (dx * dx + dy * dy > 1) continue;
      const int shine = static_cast<int>(130 - 100 * std::hypot(dx + 0.4, dy + 0.4));
      image.at(x, y) = rgbOf(140 + shine, 30 + shine, 25 + shine * 3 / 4);
    }
  }
  return image;
}

inline TestImage movingPicture(int width, int height, int frame, int scene = 0) {
  return withMovingBall(photograph(width, height, scene), frame);
}

inline TestImage greyOf(TestImage image) {
  for (std::uint32_t& rgb : image.pixels) {
    const int level = (77 * redOf(rgb) + 150 * greenOf(rgb) + 29 * blueOf(rgb) + 128) >> 8;
    rgb = rgbOf(level, level, level);
  }
  return image;
}

// ---- Comparing images of one size --------------------------------------------------------------

/// Peak signal-to-noise ratio over red, green and blue, in dB; infinite for equal images.
inline double psnr(const TestImage& a, const TestImage& b) {
  double squares = 0;
  for (std::size_t i = 0; i < a.pixels.size(); ++i) {
    const std::uint32_t p = a.pixels[i], q = b.pixels.at(i);
    const int red = redOf(p) - redOf(q), green = greenOf(p) - greenOf(q),
              blue = blueOf(p) - blueOf(q);
    squares += red * red + green * green + blue * blue;
  }
  if (squares == 0) return std::numeric_limits<double>::infinity();
  return 10 * std::log10(255.0 * 255 * 3 * static_cast<double>(a.pixels.size()) / squares);
}

/// The largest difference of one channel of one pixel.
inline int largestDifference(const TestImage& a, const TestImage& b) {
  int largest = 0;
  for (std::size_t i = 0; i < a.pixels.size(); ++i) {
    const std::uint32_t p = a.pixels[i], q = b.pixels.at(i);
    largest = std::max({largest, std::abs(redOf(p) - redOf(q)), std::abs(greenOf(p) - greenOf(q)),
                        std::abs(blueOf(p) - blueOf(q))});
  }
  return largest;
}

// ---- To and from pixel maps whose base is an address -------------------------------------------

/// Where red, green and blue lie in a pixel of 24 or 32 bits.
constexpr std::array<int, 3> channelBytesOf(const PixelMap& map) {
  if (map.format == pixelFormat::bgr24 || map.format == pixelFormat::bgra) return {2, 1, 0};
  if (map.pixelSize == 24 || map.format == pixelFormat::rgba) return {0, 1, 2};
  if (map.format == pixelFormat::abgr) return {3, 2, 1};
  return {1, 2, 3};
}

/// Into the top left of a map of 24 or 32 bits; alpha stays as it is.
inline void storeImage(const TestImage& image, const PixelMap& map) {
  const std::array<int, 3> places = channelBytesOf(map);
  const int red = places[0], green = places[1], blue = places[2];
  for (int y = 0; y < image.height; ++y) {
    std::uint8_t* pixel = map.base + y * map.bytesPerRow();
    for (int x = 0; x < image.width; ++x, pixel += map.pixelSize / 8) {
      const std::uint32_t rgb = image.at(x, y);
      pixel[red] = static_cast<std::uint8_t>(redOf(rgb));
      pixel[green] = static_cast<std::uint8_t>(greenOf(rgb));
      pixel[blue] = static_cast<std::uint8_t>(blueOf(rgb));
    }
  }
}

/// The colours of a whole map of any depth. Five bits are widened to eight; of a green with six
/// bits the top five count.
inline TestImage imageOf(const PixelMap& map) {
  const int depth = map.pixelSize;
  const std::array<int, 3> places = channelBytesOf(map);
  const bool little = map.format == pixelFormat::little555 || map.format == pixelFormat::little565;
  const int sixthBit = map.format == pixelFormat::little565 || map.format == pixelFormat::big565;
  const auto colorAt = [&](int x, int y) {
    const std::uint8_t* pixel = map.base + y * map.bytesPerRow() + x * depth / 8;
    if (depth > 16) return rgbOf(pixel[places[0]], pixel[places[1]], pixel[places[2]]);
    if (depth == 16) {
      const int value = pixel[little] << 8 | pixel[!little];
      const auto widened = [=](int shift) { return (value >> shift & 31) * 33 >> 2; };
      return rgbOf(widened(10 + sixthBit), widened(5 + sixthBit), widened(0));
    }
    const int index = *pixel >> (8 - depth - x * depth % 8) & ((1 << depth) - 1);
    const RGBTriple color = (*map.colorTable)->entries[index].color;
    return rgbOf(color.red >> 8, color.green >> 8, color.blue >> 8);
  };
  return paintedImage(map.bounds.right - map.bounds.left, map.bounds.bottom - map.bounds.top,
                      colorAt);
}

}  // namespace lumenfold
