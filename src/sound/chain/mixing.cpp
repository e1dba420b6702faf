/*
 * Mixes sources of sound into interleaved stereo along two separate paths. Bytes are looked up in
 * their source's volume tables, added up, and limited by a curve made for that number of sources;
 * what is too much for one group is mixed in several, with the mix so far as a source of the next.
 * Words are scaled and added into 32-bit sums that stay unclamped until clampSums. Nothing here
 * clears those sums for addWords: a caller gives them their first values, for instance with
 * widenBytes, which overwrites them.
 */
#include "sound/chain/mixing.h"

#include <lumenfold/platform/processor.h>

#include <algorithm>
#include <cstring>

namespace lumenfold::mixing {
namespace {

// ---- 8 bits ------------------------------------------------------------------------------------

constexpr std::size_t mostAtOnce = 4, mostOfAKind = 3;

/// The limiter at each sixteenth of the range of sums: straight around silence, flat at the ends.
constexpr std::array<double, 17> limiterPoints = {0,   0,   1,   4,   13,  34,  64,  96, 128,
                                                  159, 191, 221, 242, 251, 254, 255, 255};

/// The harmonic mean of the slopes on both sides keeps the curve rising.
constexpr double limiterSlope(std::size_t point) {
  // A flat stretch on either side gives 0, as at point 1, with a rise of 0 before and 1 after. Two
  // flat stretches in a row would divide zero by zero.
  if (point == 0 || point + 1 == limiterPoints.size()) return 0;
  const double before = limiterPoints[point] - limiterPoints[point - 1];
  const double after = limiterPoints[point + 1] - limiterPoints[point];
  return 2 * before * after / (before + after);
}

/// By the sum of so many sources' samples.
template <std::size_t Sources>
constexpr auto limiter = [] {
  // Two sources have 512 sums and a stretch of 32, so two silent samples, 128 + 128 = 256, fall on
  // point 8 and give 128 again. The highest sum lies in stretch 15, which keeps point + 1 within
  // the points.
  constexpr std::size_t stretch = Sources * 256 / (limiterPoints.size() - 1);
  std::array<std::uint8_t, Sources* 256> table = {};
  for (std::size_t sum = 0; sum < table.size(); ++sum) {
    const std::size_t point = sum / stretch;
    const double t = static_cast<double>(sum % stretch) / stretch;
    const double rise = limiterPoints[point + 1] - limiterPoints[point];
    const double from = limiterSlope(point), to = limiterSlope(point + 1);
    table[sum] = static_cast<std::uint8_t>(
        limiterPoints[point] +
        t * (from + t * (3 * rise - 2 * from - to + t * (from + to - 2 * rise))));
  }
  return table;
}();

void fillVolumeTable(std::array<std::uint8_t, 256>& table, std::int16_t volume) {
  // A volume of 0x100 changes nothing. At 0x80, 255 becomes (127 * 128 >> 8) + 128 = 191; at 0x200
  // it would be 382 and is clamped to 255.
  for (int i = 0; i < 256; ++i)
    table[i] = static_cast<std::uint8_t>(std::clamp(((i - 128) * volume >> 8) + 128, 0, 255));
}

/// The output may be one of the sources.
template <std::size_t Count>
void mixFew(const ByteSource* sources, std::span<std::uint8_t> stereo) {
  for (std::size_t frame = 0; frame < stereo.size() / 2; ++frame) {
    std::size_t left = 0, right = 0;
    for (const ByteSource& source : std::span(sources, Count)) {
      const std::uint8_t* samples = source.samples + frame * source.channels;
      left += source.tables->left[samples[0]];
      right += source.tables->right[samples[source.channels - 1]];
    }
    if constexpr (Count > 1) {
      left = limiter<Count>[left];
      right = limiter<Count>[right];
    }
    // Written only after the frame has been read from all sources, which lets a stereo source
    // share the output's memory.
    stereo[2 * frame] = static_cast<std::uint8_t>(left);
    stereo[2 * frame + 1] = static_cast<std::uint8_t>(right);
  }
}

/// Mixes the last sources of the list, and puts the mix in their place.
void mixLast(std::size_t count, std::span<ByteSource>& sources, std::span<std::uint8_t> stereo) {
  static const VolumeTables unchanged;
  constexpr std::array mixers = {mixFew<1>, mixFew<2>, mixFew<3>, mixFew<4>};
  mixers[count - 1](sources.last(count).data(), stereo);
  // Taking the last three of five leaves three: two untouched ones and the mix. As the mix lies in
  // the output itself, it must belong to the next group, or that one would overwrite it.
  sources = sources.first(sources.size() - count + 1);
  sources.back() = {stereo.data(), 2, &unchanged};
}

// ---- 16 bits -----------------------------------------------------------------------------------

template <int Channels>
[[gnu::always_inline]] inline void addScaled(const std::uint8_t* samples, Volumes volumes,
                                             std::int32_t* __restrict sums, std::size_t frames) {
  const auto add = [](std::int32_t& sum, const std::uint8_t* at, std::int32_t volume) {
    std::int16_t sample;
    std::memcpy(&sample, at, sizeof sample);
    // Added as unsigned, so that a sum too large wraps instead of being undefined. The product
    // fits 32 bits even at the extreme, -32768 * 65535.
    sum = static_cast<std::int32_t>(static_cast<std::uint32_t>(sum) + (sample * volume >> 8));
  };
  for (std::size_t frame = 0; frame < frames; ++frame) {
    add(sums[2 * frame], samples + 2 * Channels * frame, volumes.left);
    add(sums[2 * frame + 1], samples + 2 * (Channels * frame + Channels - 1), volumes.right);
  }
}

template <int Channels>
LUMENFOLD_WIDE_VECTORS void addScaledWide(const std::uint8_t* samples, Volumes volumes,
                                          std::int32_t* sums, std::size_t frames) {
  addScaled<Channels>(samples, volumes, sums, frames);
}

template <int Channels>
void addScaledNarrow(const std::uint8_t* samples, Volumes volumes, std::int32_t* sums,
                     std::size_t frames) {
  addScaled<Channels>(samples, volumes, sums, frames);
}

std::int16_t clamped(std::int32_t sum) {
  return static_cast<std::int16_t>(std::min(std::max(sum, -32768), 32767));
}

}  // namespace

VolumeTables::VolumeTables(Volumes volumes) {
  fillVolumeTable(left, static_cast<std::int16_t>(volumes.left));
  fillVolumeTable(right, static_cast<std::int16_t>(volumes.right));
}

void mixBytes(std::span<ByteSource> sources, std::span<std::uint8_t> stereo) {
  if (sources.empty()) return std::fill(stereo.begin(), stereo.end(), 0x80);
  std::size_t monos = std::count_if(sources.begin(), sources.end(),
                                    [](const ByteSource& source) { return source.channels == 1; });
  const auto stereos = [&] { return sources.size() - monos; };
  if (sources.size() <= mostAtOnce && monos <= mostOfAKind && stereos() <= mostOfAKind)
    return mixLast(sources.size(), sources, stereo);

  // Too many for one limiter: in groups, each with the mix so far.
  if (monos >= mostOfAKind) {
    // The first three monos go to the end, where mixLast takes them. Five monos become 4 5 1 2 3,
    // then 4, 5 and the mix, which counts as stereo from here on.
    std::rotate(sources.begin(), sources.begin() + mostOfAKind, sources.end());
    mixLast(mostOfAKind, sources, stereo);
    monos -= mostOfAKind;
  }
  while (stereos() >= mostOfAKind) mixLast(mostOfAKind, sources, stereo);
  // One or two stereos are left by now, the mix last. Reversing puts the monos that came first
  // next to them.
  std::reverse(sources.begin(), sources.begin() + static_cast<std::ptrdiff_t>(monos));
  while (sources.size() > 1) {
    // Two monos and two stereos at most make a group of four; after the first round the mix is the
    // only stereo.
    const std::size_t taken = std::min<std::size_t>(monos, 2);
    mixLast(taken + stereos(), sources, stereo);
    monos -= taken;
  }
}

void foldToMono(std::span<std::uint8_t> stereo) {
  for (std::size_t frame = 0; frame < stereo.size() / 2; ++frame)
    stereo[frame] = static_cast<std::uint8_t>((stereo[2 * frame] + stereo[2 * frame + 1]) / 2);
}

void widenBytes(const std::uint8_t* samples, int channels, std::span<std::int32_t> sums) {
  // Flipping the top bit makes the byte signed, and 0x101 repeats it in both halves: 0x80 becomes
  // 0, 0xFF becomes 0x7F7F and 0x00 becomes -32640.
  for (std::size_t i = 0; i < sums.size(); ++i)
    sums[i] = static_cast<std::int16_t>((samples[channels == 1 ? i / 2 : i] ^ 0x80) * 0x101);
}

void addWords(const void* samples, int channels, Volumes volumes, std::span<std::int32_t> sums) {
  const bool wide = platform::vectors() == platform::Vectors::wide;
  const auto add = channels == 1 ? (wide ? addScaledWide<1> : addScaledNarrow<1>)
                                 : (wide ? addScaledWide<2> : addScaledNarrow<2>);
  add(static_cast<const std::uint8_t*>(samples), volumes, sums.data(), sums.size() / 2);
}

void clampSums(std::span<const std::int32_t> sums, int channels, std::int16_t* __restrict out) {
  if (channels == 2) {
    for (const std::int32_t sum : sums) *out++ = clamped(sum);
    return;
  }
  for (std::size_t frame = 0; frame < sums.size() / 2; ++frame) {
    // The mean comes before the clamp: 40000 and 20000 give 30000, where clamping first would give
    // 26383.
    const std::int32_t left = sums[2 * frame], right = sums[2 * frame + 1];
    out[frame] = clamped((left & right) + ((left ^ right) >> 1));  // the mean, without overflow
  }
}

}  // namespace lumenfold::mixing
