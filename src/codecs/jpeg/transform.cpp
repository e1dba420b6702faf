/*
 * Turns blocks of coefficients into blocks of samples with a one-dimensional pass over eight
 * values, run along u and then along v. transformPlainly works number by number and transformWide
 * on eight at a time; both go through transform8, so shifts and wrapping agree to the last bit.
 * chooseTransform picks the wide one only where the processor has such vectors.
 */
#include "codecs/jpeg/transform.h"

#include <lumenfold/platform/processor.h>

namespace lumenfold::jpeg {
namespace {

template <typename T>
[[gnu::always_inline]] inline void transform8(T (&x)[8]) {
  const T s17 = x[1] + x[7], d17 = x[1] - x[7], s35 = x[3] + x[5], d53 = x[5] - x[3];
  const T s26 = x[2] + x[6], s04 = x[0] + x[4], d04 = x[0] - x[4];
  T z = d53 - d17, even = x[2] - x[6], p6 = d17, p5 = s17 - s35, p4 = d53;
  // Each product is shifted down on its own before it is added; merging the shifts would change
  // the lowest bits of the result.
  multiply(z, 6270), multiply(even, 11585);  // all have 13 bits of fraction
  multiply(p6, 8867), multiply(p5, 11585), multiply(p4, 21407);
  const T t7 = s17 + s35, t6 = (p6 >> 13) - t7 - (z >> 13), t5 = (p5 >> 13) - t6;
  const T t4 = (p4 >> 13) - t5 - (z >> 13), t12 = (even >> 13) - s26;
  const T t0 = s04 + s26, t1 = d04 + t12, t2 = d04 - t12, t3 = s04 - s26;
  x[0] = t0 + t7, x[1] = t1 + t6, x[2] = t2 + t5, x[3] = t3 + t4;
  x[4] = t3 - t4, x[5] = t2 - t5, x[6] = t1 - t6, x[7] = t0 - t7;
}

void transformPlainly(std::span<const CoefficientBlock> blocks, SampleBlock* out) {
  for (const CoefficientBlock& block : blocks) {
    std::int32_t columns[8][8];
    for (int v = 0; v < 8; ++v) {
      std::int32_t row[8];
      for (int u = 0; u < 8; ++u) row[u] = block.values[u * 8 + v];
      transform8(row);
      for (int x = 0; x < 8; ++x) columns[x][v] = row[x];
    }
    for (int x = 0; x < 8; ++x) {
      transform8(columns[x]);
      // Adding 8 makes the shift round to the nearest: 24 gives 2, 23 gives 1.
      for (int y = 0; y < 8; ++y) out->values[y * 8 + x] = (columns[x][y] + 8) >> 4;
    }
    ++out;
  }
}

[[gnu::always_inline]] inline void transpose(Lanes (&m)[8]) {
  Lanes pairs[8], quads[8];
#pragma GCC unroll 4
  for (int i = 0; i < 8; i += 2) {
    pairs[i] = __builtin_shufflevector(m[i], m[i + 1], 0, 8, 1, 9, 4, 12, 5, 13);
    pairs[i + 1] = __builtin_shufflevector(m[i], m[i + 1], 2, 10, 3, 11, 6, 14, 7, 15);
  }
#pragma GCC unroll 4
  for (int i = 0; i < 4; ++i) {
    // For i from 0 to 3 these are pairs 0 and 2, 1 and 3, 4 and 6, 5 and 7, so quads[0] holds
    // elements 0 and 4 of rows 0 to 3.
    const Lanes &a = pairs[i / 2 * 4 + i % 2], &b = pairs[i / 2 * 4 + i % 2 + 2];
    quads[2 * i] = __builtin_shufflevector(a, b, 0, 1, 8, 9, 4, 5, 12, 13);
    quads[2 * i + 1] = __builtin_shufflevector(a, b, 2, 3, 10, 11, 6, 7, 14, 15);
  }
#pragma GCC unroll 4
  for (int i = 0; i < 4; ++i) {
    m[i] = __builtin_shufflevector(quads[i], quads[i + 4], 0, 1, 2, 3, 8, 9, 10, 11);
    m[i + 4] = __builtin_shufflevector(quads[i], quads[i + 4], 4, 5, 6, 7, 12, 13, 14, 15);
  }
}

LUMENFOLD_WIDE_VECTORS void transformWide(std::span<const CoefficientBlock> blocks,
                                          SampleBlock* out) {
  using ShortLanes [[gnu::vector_size(16)]] = std::int16_t;
  for (const CoefficientBlock& block : blocks) {
    auto* const rows = reinterpret_cast<Lanes*>(out++->values);
    // The first coefficient alone passes through both passes unmultiplied to all 64 places: 100
    // becomes 108 >> 4, which is 6, everywhere.
    if (block.isFlat) {
      for (int y = 0; y < 8; ++y) rows[y] = Lanes{} + ((block.values[0] + 8) >> 4);
      continue;
    }
    Lanes m[8];
    for (int u = 0; u < 8; ++u)
      m[u] = __builtin_convertvector(reinterpret_cast<const ShortLanes*>(block.values)[u], Lanes);
    transform8(m);
    transpose(m);
    // x[0] enters each output of transform8 once and unmultiplied, so this equals adding 8 to each
    // result, as transformPlainly does.
    m[0] += 8;  // rounds all eight
    transform8(m);
    for (int y = 0; y < 8; ++y) rows[y] = m[y] >> 4;
  }
}

}  // namespace

BlockTransform chooseTransform() {
  return platform::vectors() == platform::Vectors::wide ? transformWide : transformPlainly;
}

}  // namespace lumenfold::jpeg
