// Draws a frame's columns at gamma 1, eight or sixteen at a time. Their samples lie at the same
// places in every row, which are worked out once:
//
//   const WideColumns wide(blit, columns);
//   if (wide) wide.draw<LayoutBgra>(first, second, dither, to);   // for each row
#pragma once

#include <lumenfold/platform/processor.h>

#if LUMENFOLD_X86
#include <immintrin.h>

#include <new>

#include "blit/pixels/pixel_layouts.h"
#include "codecs/yuv/block_loops.h"
#include "codecs/yuv/tables.h"

namespace lumenfold::yuv {

/// What a chroma sum adds to the luma sum, as the tables have it: times a whole number and a
/// fraction in 16 bits, and rounded towards zero.
struct ChromaFactor {
  std::int16_t whole, fraction;

  constexpr int times(int sum) const {
    return whole * sum + (fraction * sum >> 16) + (sum < 0 ? 1 : 0);
  }
};
inline constexpr ChromaFactor bluePerU{2, -14942}, redPerV{1, 26345}, lessGreenPerU{0, 22554},
    lessGreenPerV{1, -18734};
static_assert([] {
  for (int sum = -256; sum < 255; ++sum) {
    const auto u = yccOffsets.ofU(sum), v = yccOffsets.ofV(sum);
    if (u.own != bluePerU.times(sum) || u.green != -lessGreenPerU.times(sum) ||
        v.own != redPerV.times(sum) || v.green != -lessGreenPerV.times(sum))
      return false;
  }
  return true;
}());

class WideColumns {
 public:
  /// Those of the groups that are drawn; none when they are too few or their samples too far apart.
  WideColumns(const YuvBlitRecord& blit, Span groups) {
    for (columnsInHalf_ = 8; columnsInHalf_ >= 4; columnsInHalf_ /= 2)
      if (findSamples(blit, groups)) return;
    count_ = 0;
  }

  explicit operator bool() const { return count_ != 0; }

  /// Of one row, from the two rows that its samples are in. The dither begins with the groups.
  template <typename Layout>
  LUMENFOLD_WIDE_VECTORS void draw(const std::uint8_t* first, const std::uint8_t* second,
                                   const std::array<int, 4>& dither, std::uint8_t* to) const {
    columnsInHalf_ == 8 ? drawVectors<Layout, 8>(first, second, dither, to)
                        : drawVectors<Layout, 4>(first, second, dither, to);
  }

 private:
  using Words [[gnu::vector_size(32)]] = std::int16_t;
  static constexpr int halfSize = 16;  // bytes

  /// Each half of a vector takes the samples of its columns from 16 bytes of a stored row.
  struct Samples {
    Words lumas;             // the place of each in those bytes; the upper bytes make zeros
    std::int32_t halves[2];  // where those bytes are in the row
  };
  struct Vector {
    Samples first, second;
    int column, ditherPlace;
  };
  struct Sums {
    Words luma, u, v;
  };

  bool findSamples(const YuvBlitRecord& blit, Span groups) {
    const Span columns = groups & blit.drawnColumns;
    const int size = 2 * columnsInHalf_, lastColumn = columns.end - size;
    if (lastColumn < columns.first) return false;
    count_ = (columns.end - columns.first + size - 1) / size;
    vectors_.reset(new (std::nothrow) Vector[static_cast<std::size_t>(count_)]);
    if (!vectors_) return false;
    for (int i = 0; i < count_; ++i) {
      Vector& vector = vectors_[i];
      vector.column = std::min(columns.first + i * size, lastColumn);  // it may overlap
      vector.ditherPlace = (vector.column - groups.first) & 3;
      if (!find(vector.first, blit, vector.column, 0) ||
          !find(vector.second, blit, vector.column, blit.columns.halfStep()))
        return false;
    }
    return true;
  }

  /// False when they don't fit.
  bool find(Samples& samples, const YuvBlitRecord& blit, int column, FixedPoint further) const {
    const int width = blit.source.width;
    for (int half = 0; half < 2; ++half, column += columnsInHalf_) {
      int lumas[8];
      for (int i = 0; i < 8; ++i) {
        const std::int64_t place = blit.columns.at(column + std::min(i, columnsInHalf_ - 1));
        lumas[i] =
            2 * static_cast<int>(std::clamp<std::int64_t>((place + further) >> 16, 0, width - 1));
      }
      const auto [lowest, highest] = std::minmax(lumas[0], lumas[7]);
      const int start = std::min(lowest & ~3, rowBytesOf(width) - halfSize);
      if (start < 0 || highest - start >= halfSize) return false;
      samples.halves[half] = start;
      for (int i = 0; i < 8; ++i)
        samples.lumas[8 * half + i] = static_cast<std::int16_t>(0x8000 | (lumas[i] - start));
    }
    return true;
  }

  template <typename Layout, int ColumnsInHalf>
  LUMENFOLD_WIDE_VECTORS void drawVectors(const std::uint8_t* first, const std::uint8_t* second,
                                          const std::array<int, 4>& dither,
                                          std::uint8_t* to) const {
    constexpr int size = sizeof(typename Layout::Pixel);
    std::int16_t dithers[16 + 3];
    for (int i = 0; i < 16 + 3; ++i) dithers[i] = static_cast<std::int16_t>(dither[i & 3]);
    for (int i = 0; i < count_; ++i) {
      const Vector& vector = vectors_[i];
      const Sums a = read(first, vector.first), b = read(second, vector.second);
      Words luma;
      std::memcpy(&luma, dithers + vector.ditherPlace, sizeof luma);
      luma += a.luma + b.luma;
      const Words u = a.u + b.u - 256, v = a.v + b.v - 256;
      store<Layout, ColumnsInHalf>(to + size * vector.column, luma + times<redPerV>(v),
                                   luma - times<lessGreenPerU>(u) - times<lessGreenPerV>(v),
                                   luma + times<bluePerU>(u));
    }
  }

  /// Chroma comes 128 too high.
  LUMENFOLD_WIDE_VECTORS [[gnu::always_inline]] static Sums read(const std::uint8_t* row,
                                                                 const Samples& samples) {
    const Words signs = Words{} + static_cast<std::int16_t>(0x8000);
    const auto* const lower = reinterpret_cast<const __m128i*>(row + samples.halves[0]);
    const auto* const upper = reinterpret_cast<const __m128i*>(row + samples.halves[1]);
    const auto bytes = __m256i(Words(_mm256_loadu2_m128i(upper, lower)) ^ signs);
    const Words v = samples.lumas | 3, u = v ^ 2;
    return {Words(_mm256_shuffle_epi8(bytes, __m256i(samples.lumas))),
            Words(_mm256_shuffle_epi8(bytes, __m256i(u))),
            Words(_mm256_shuffle_epi8(bytes, __m256i(v)))};
  }

  template <ChromaFactor Factor>
  LUMENFOLD_WIDE_VECTORS [[gnu::always_inline]] static Words times(const Words& sum) {
    const __m256i fraction = _mm256_set1_epi16(Factor.fraction);
    return Factor.whole * sum + Words(_mm256_mulhi_epi16(__m256i(sum), fraction)) - (sum >> 15);
  }

  /// The level of a channel is half its sum.
  template <typename Layout, int ColumnsInHalf>
  LUMENFOLD_WIDE_VECTORS [[gnu::always_inline]] static void store(std::uint8_t* to,
                                                                  const Words& red,
                                                                  const Words& green,
                                                                  const Words& blue) {
    if constexpr (sizeof(typename Layout::Pixel) == 4) {
      __m256i bytes[4] = {};
      bytes[Layout::redByte] = __m256i(red >> 1);
      bytes[Layout::greenByte] = __m256i(green >> 1);
      bytes[Layout::blueByte] = __m256i(blue >> 1);
      const __m256i even = _mm256_packus_epi16(bytes[0], bytes[2]),
                    odd = _mm256_packus_epi16(bytes[1], bytes[3]);
      const __m256i front = _mm256_unpacklo_epi8(even, odd), back = _mm256_unpackhi_epi8(even, odd);
      const __m256i pixels = _mm256_unpacklo_epi16(front, back),
                    next = _mm256_unpackhi_epi16(front, back);
      auto* const out = reinterpret_cast<__m256i*>(to);
      if constexpr (ColumnsInHalf == 4) return _mm256_storeu_si256(out, pixels);
      _mm256_storeu_si256(out, _mm256_permute2x128_si256(pixels, next, 0x20));
      _mm256_storeu_si256(out + 1, _mm256_permute2x128_si256(pixels, next, 0x31));
    } else {
      const Words colors = fiveBitsOf(red) << 10 | fiveBitsOf(green) << 5 | fiveBitsOf(blue);
      std::uint16_t pixels[16];
      std::memcpy(pixels, &colors, sizeof pixels);
      for (std::uint16_t& pixel : pixels) pixel = Layout::encode(pixel);
      std::memcpy(to, pixels, 2 * ColumnsInHalf);
      std::memcpy(to + 2 * ColumnsInHalf, pixels + 8, 2 * ColumnsInHalf);
    }
  }

  LUMENFOLD_WIDE_VECTORS [[gnu::always_inline]] static Words fiveBitsOf(const Words& sum) {
    const __m256i level = _mm256_max_epi16(__m256i(sum >> 4), _mm256_setzero_si256());
    return Words(_mm256_min_epi16(level, _mm256_set1_epi16(31)));
  }

  int columnsInHalf_, count_ = 0;
  std::unique_ptr<Vector[]> vectors_;
};

}  // namespace lumenfold::yuv
#endif
