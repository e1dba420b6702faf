/*
 * Calculates the film's pictures and sound from one table, so that a lantern and its bell agree in
 * time and place. For a picture, pictureAt copies a landscape that is calculated once, draws the
 * lanterns over it and then mirrors the result in the lake. For the sound, music adds bells and
 * chords to a stereo mix of doubles, lays an echo over it, and only then fades and rounds to 16
 * bits.
 */
#include "support/lanterns.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace examples::lanterns {
namespace {

constexpr double turn = 2 * std::numbers::pi;
constexpr int shore = 196;  // the row where the lake begins

/// The tune: when a lantern is lit, where from left to right, how near, and its note.
struct Lantern {
  double time, place, nearness;
  int note;
};
constexpr Lantern tune[] = {
    {0.0, 0.50, 1.0, 69}, {0.6, 0.22, 0.6, 72}, {0.9, 0.76, 0.7, 76}, {1.5, 0.10, 0.9, 74},
    {2.1, 0.88, 0.5, 72}, {2.4, 0.36, 0.8, 69}, {3.0, 0.64, 0.5, 72}, {3.3, 0.16, 0.4, 77},
    {3.9, 0.82, 1.0, 76}, {4.8, 0.44, 0.6, 79}, {5.4, 0.28, 1.0, 76}, {5.7, 0.93, 0.7, 74},
    {6.3, 0.57, 0.4, 71}, {6.6, 0.07, 0.6, 74}, {7.2, 0.70, 0.9, 72}, {7.8, 0.39, 0.5, 84},
};

// ---- The picture

struct Color {
  // From 0 to 255. Mixing two such colors stays in that range, so pictureAt can pack the parts
  // into bytes without clamping.
  float red, green, blue;
  Color towards(Color other, double share) const {
    // The clamp lets callers pass a signed distance in pixels as the share: outside a shape it is
    // negative and changes nothing, from one pixel inside it covers fully, and between them the
    // edge is soft.
    const auto part = static_cast<float>(std::clamp(share, 0.0, 1.0));
    return {red + (other.red - red) * part, green + (other.green - green) * part,
            blue + (other.blue - blue) * part};
  }
};
using Canvas = std::vector<Color>;

Color landscapeAt(int x, int y) {
  const double u = 1.0 * x / width, v = 1.0 * y / shore;
  Color color =
      Color{16, 22, 62}.towards({86, 58, 124}, v * 1.6).towards({248, 142, 96}, (v - 0.5) * 2);
  // A crescent: inside a circle of radius 17 but outside a second one of radius 15. At (70, 52)
  // the distances are 2.9 and 6.8, so the moon shows; at (84, 50) the second is -6.9 and the sky
  // stays.
  const double moon = std::hypot(x - 84, y - 50), shadow = std::hypot(x - 91, y - 46);
  color = color.towards({252, 244, 214}, std::min(17 - moon, shadow - 15));
  // About one pixel in 1201 becomes a star, the same ones in each run. The sum needs a long, as y
  // * y * 104729 nears 4 billion in the lowest rows. The stars fade out at v = 0.6, before the
  // bright horizon.
  if ((x * 7919L + y * y * 104729L + x * x * y) % 1201 == 0)
    color = color.towards({255, 255, 240}, 0.9 - 1.5 * v);
  const double far =
      150 + 15 * std::sin(5.2 * u + 0.7) + 7 * std::sin(17 * u) + 2 * std::sin(47 * u);
  // The near hills dip to about row 192 at u = 0.56 and rise to row 121 at the left edge. They are
  // painted last because they stand before the far ones.
  const double near = 192 - 62 * std::pow(std::abs(u - 0.56) * 1.9, 2.2) + 3 * std::sin(31 * u);
  return color.towards({84, 54, 104}, y - far).towards({26, 22, 52}, y - near);
}

void drawLantern(Canvas& canvas, const Lantern& lantern, double time) {
  const double age = time - lantern.time, size = 5 + 10 * lantern.nearness;
  if (age < 0) return;
  // A lantern takes a sixth of a second to light up. Its glow starts at 0.9 and settles towards
  // 0.4.
  const double lit = std::min(age * 6, 1.0), flare = 0.4 + 0.5 * std::exp(-2.5 * age);
  const double centerX = lantern.place * width + 7 * std::sin(age * 1.1 + lantern.note) + 2.5 * age;
  // The last factor is 0 at age 0 and grows slowly at first, so the lantern lifts off gently from
  // the shore and approaches a steady 24 pixels a second for the nearest.
  const double centerY = shore - size - (10 + 14 * lantern.nearness) * (age - 1 + std::exp(-age));
  // The glow ends at 3.2 sizes, so pixels farther away needn't be visited. The loops also stop at
  // the shore, as mirrorInLake fills the rows below.
  const int reach = static_cast<int>(3.2 * size);
  for (int y = std::max<int>(centerY - reach, 0); y < std::min<int>(centerY + reach, shore); ++y)
    for (int x = std::max<int>(centerX - reach, 0); x < std::min<int>(centerX + reach, width);
         ++x) {
      // From here on lengths are in lantern sizes; multiplying by `size` turns them back into
      // pixels for the one-pixel edge of the paper.
      const double dx = (x - centerX) / size, dy = (y - centerY) / size;
      const double glow = std::max(1 - std::hypot(dx, dy) / 3.2, 0.0);
      // Round at the top, narrower and open at the bottom, where the flame is.
      const double side =
          dy < -0.3 ? 0.75 - std::hypot(dx, dy + 0.3) : 0.75 - 0.2 * (dy + 0.3) - std::abs(dx);
      const Color paper =
          Color{255, 246, 190}.towards({232, 96, 36}, std::hypot(dx * 1.2, dy - 0.75) / 1.7);
      Color& pixel = canvas[y * width + x];
      pixel = pixel.towards({255, 170, 80}, lit * flare * glow * glow)
                  .towards(paper, lit * std::min({side * size, (1 - dy) * size, 1.0}));
    }
}

void mirrorInLake(Canvas& canvas, double time) {
  for (int y = shore; y < height; ++y) {
    const int depth = y - shore;
    // The logarithm crowds the ripples at the far shore, 2.5 radians a row, and spreads them to
    // 0.3 at the lower edge. With time they move towards the viewer.
    const double wave = std::sin(90 * std::log(depth + 12.0) / 3 - time * 2.6);
    const int shift = static_cast<int>(std::lround(wave * (0.6 + depth / 26.0)));
    // Three rows above the shore are squeezed into two of the lake: depth 0 shows row 195 and
    // depth 91 row 59. Only rows above the shore are read, so the lake never mirrors itself.
    const Color* const above = &canvas[std::max(shore - 1 - depth * 3 / 2, 0) * width];
    for (int x = 0; x < width; ++x)
      canvas[y * width + x] =
          above[std::clamp(x + shift, 0, width - 1)].towards({12, 18, 48}, 0.28 + depth / 300.0);
  }
}

// ---- The music

double pitchOf(int note) { return 440 * std::exp2((note - 69) / 12.0); }

/// `voice` gives the wave at an age in seconds; the place goes from 0, left, to 1.
template <typename Voice>
void play(std::vector<double>& mix, double start, double length, double place, Voice voice) {
  const auto first = static_cast<std::size_t>(start * soundRate);
  // The squares of both shares add up to 1, so a sound is equally strong wherever it stands; in
  // the middle each side gets 0.71.
  const double left = std::cos(place * turn / 4), right = std::sin(place * turn / 4);
  // Left and right alternate in the mix, hence the factor 2. What would sound past the end is cut
  // off, like the bell that starts at 7.8 seconds and lasts 3.5.
  for (std::size_t i = 0; i < length * soundRate && 2 * (first + i) < mix.size(); ++i) {
    const double value = voice(1.0 * i / soundRate);
    mix[2 * (first + i)] += value * left;
    mix[2 * (first + i) + 1] += value * right;
  }
}

void ringBell(std::vector<double>& mix, const Lantern& lantern) {
  const double pitch = turn * pitchOf(lantern.note), loudness = 0.16 + 0.1 * lantern.nearness;
  play(mix, lantern.time, 3.5, lantern.place, [=](double age) {
    const double overtones = 0.3 * std::sin(2 * pitch * age) + 0.15 * std::sin(4 * pitch * age);
    // The first 1/300 second swells from 0, since a sudden start would click. The overtones fade
    // faster than the ground note, which leaves a purer tone.
    return loudness * std::min(age * 300, 1.0) * std::exp(-2 * age) *
           (std::sin(pitch * age) + overtones * std::exp(-4 * age));
  });
}

void holdChord(std::vector<double>& mix, double start, std::initializer_list<int> notes) {
  constexpr double length = 3.2;
  double place = 0.2;
  for (const int note : notes) {
    const double pitch = turn * pitchOf(note);
    play(mix, start, length, place += 0.15, [=](double age) {
      // Half a sine wave lets the chord swell from silence and return to it. The factor 2.003 is
      // slightly more than an octave, so the upper tone drifts against the lower and the sound
      // keeps moving.
      return 0.06 * std::sin(age / length * turn / 2) *
             (std::sin(pitch * age) + 0.25 * std::sin(2.003 * pitch * age));
    });
  }
}

}  // namespace

std::vector<std::uint32_t> pictureAt(double time) {
  static const Canvas landscape = [] {
    Canvas canvas(width * height);
    // Only the rows above the lake are filled; mirrorInLake writes the rest for each picture.
    for (int i = 0; i < width * shore; ++i) canvas[i] = landscapeAt(i % width, i / width);
    return canvas;
  }();
  Canvas canvas = landscape;
  // Lanterns run a tenth of a second ahead, so the one lit at 0 is already 60 percent bright in
  // the first picture.
  for (const Lantern& lantern : tune) drawLantern(canvas, lantern, time + 0.1);
  mirrorInLake(canvas, time);
  std::vector<std::uint32_t> pixels;
  pixels.reserve(canvas.size());
  for (const Color& color : canvas)
    pixels.push_back(int(color.red) << 16 | int(color.green) << 8 | int(color.blue));
  return pixels;
}

std::vector<std::int16_t> music() {
  std::vector<double> mix(2 * seconds * soundRate);
  for (const Lantern& lantern : tune) ringBell(mix, lantern);
  holdChord(mix, 0, {45, 52, 60});
  holdChord(mix, 2.2, {41, 53, 57});
  holdChord(mix, 4.6, {43, 55, 59});
  holdChord(mix, 6.8, {48, 55, 64});
  // An echo from across the lake: an odd distance, so that it comes from the other side.
  constexpr std::size_t echo = 2 * (soundRate * 3 / 10) + 1;
  // Working forwards in place makes echoes echo again, at a quarter of the strength and on the
  // other side each time. The distance is 2 * 6615 + 1 = 13231 values, 0.3 seconds.
  for (std::size_t i = echo; i < mix.size(); ++i) mix[i] += 0.25 * mix[i - echo];
  std::vector<std::int16_t> samples;
  for (std::size_t i = 0; i < mix.size(); ++i) {
    // The distance to the end counts single values, two to each moment, so the fade takes the last
    // half second.
    const double fade = std::min(1.0, 1.0 * (mix.size() - i) / soundRate);
    samples.push_back(
        static_cast<std::int16_t>(32767 * std::clamp(1.3 * mix[i] * fade, -1.0, 1.0)));
  }
  return samples;
}

}  // namespace examples::lanterns
