// The decoder's arithmetic once more, number by number, from the coefficients that libjpeg reads.
#pragma once

#include <algorithm>

#include "support/jpeg_streams.h"

namespace lumenfold::plain_jpeg {

using Eight = std::array<int, 8>;

// Turns a JPEG stream into pixels one at a time, so that a decoder's output can be compared with
// plain arithmetic. libjpeg supplies the quantised coefficients; sampleOf scales one block of them
// and sends its rows, then one column, through the eight-point inverse cosine transform below.
// Samples finds the block for a pixel in each component, and decode turns the results into a
// color. Only the reader and its coefficients are kept between pixels.
inline Eight transformed(const Eight& x) {
  const int s17 = x[1] + x[7], d17 = x[1] - x[7], s35 = x[3] + x[5], d53 = x[5] - x[3];
  const int s26 = x[2] + x[6], d26 = x[2] - x[6], s04 = x[0] + x[4], d04 = x[0] - x[4];
  const int z = 6270 * (d53 - d17) >> 13, t7 = s17 + s35, t12 = (11585 * d26 >> 13) - s26;
  const int t6 = (8867 * d17 >> 13) - t7 - z, t5 = (11585 * (s17 - s35) >> 13) - t6;
  const int t4 = (21407 * d53 >> 13) - t5 - z;
  const int t0 = s04 + s26, t3 = s04 - s26, t1 = d04 + t12, t2 = d04 - t12;
  return {t0 + t7, t1 + t6, t2 + t5, t3 + t4, t3 - t4, t2 - t5, t1 - t6, t0 - t7};
}

inline int sampleOf(const JCOEF* block, const UINT16* quantisers, int x, int y) {
  constexpr int c[] = {741455, 1028428, 968758, 871859, 741455, 582558, 401273, 204567};
  Eight column;
  for (int v = 0; v < 8; ++v) {
    Eight row;
    for (int u = 0; u < 8; ++u) {
      // Quantiser and transform factors make one multiplier, 64 times the quantiser at u = v = 0.
      // A quantiser of 16 gives 1024, so a lone coefficient of 1 becomes 256 in the row and 16 in
      // the result, which is 2 in eighths.
      const int q = (((c[v] * quantisers[v * 8 + u] + 0x8000) >> 16) * (c[u] >> 1) + 0x8000) >> 16;
      row[u] = (block[v * 8 + u] * std::min(q, 32767) + 2) >> 2;
    }
    column[v] = transformed(row)[x];
  }
  return (transformed(column)[y] + 8) >> 4;
}

inline std::uint32_t colorOf(int y, int cb, int cr, bool byTable) {
  const auto table = [](int factor, int chroma) {
    // Chroma is rounded from eighths to whole steps before it is multiplied: for red, a cr of 80
    // gives 113 here but 112 by the direct formula.
    return (factor * std::clamp((chroma + 4) >> 3, -256, 255) + 2048) >> 11;
  };
  const int red = byTable ? table(22970, cr) : (22970 * cr + 8192) >> 14;
  const int blue = byTable ? table(29000, cb) : (28999 * cb + 8192) >> 14;
  const int green =
      byTable ? table(-5631, cb) + table(-11703, cr) : (-22525 * cb - 46812 * cr + 32768) >> 16;
  // 1028 is 128 in eighths plus 4 for rounding.
  return rgbOf((y + 1028 + red) >> 3, (y + 1028 + green) >> 3, (y + 1028 + blue) >> 3);
}

/// Luminance, Cb and Cr of every pixel, less 128, in eighths.
class Samples {
 public:
  explicit Samples(const std::vector<std::uint8_t>& stream) : in(stream) {}

  std::array<int, 3> at(int x, int y) {
    // Zeros are neutral chroma for a stream with luminance alone.
    std::array<int, 3> samples{};
    for (int i = 0; i < in.num_components; ++i) {
      const jpeg_component_info& component = in.comp_info[i];
      const int h = x * component.h_samp_factor / in.max_h_samp_factor;
      const int v = y * component.v_samp_factor / in.max_v_samp_factor;
      const JBLOCKARRAY row = in.mem->access_virt_barray(reinterpret_cast<j_common_ptr>(&in),
                                                         planes_[i], v / 8, 1, FALSE);
      samples[i] = sampleOf(row[0][h / 8], component.quant_table->quantval, h % 8, v % 8);
    }
    return samples;
  }

  JpegReader in;

 private:
  // Must stay declared after in, from which it is initialised.
  jvirt_barray_ptr* const planes_ = jpeg_read_coefficients(&in);
};

inline TestImage decode(const std::vector<std::uint8_t>& stream, bool byTable) {
  Samples samples(stream);
  return paintedImage(samples.in.image_width, samples.in.image_height, [&](int x, int y) {
    const auto [luma, cb, cr] = samples.at(x, y);
    return colorOf(luma, cb, cr, byTable);
  });
}

}  // namespace lumenfold::plain_jpeg
