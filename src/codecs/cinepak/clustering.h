// Vector quantisation: vectors, the entries that stand for them, and the steps that improve both.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "codecs/cinepak/frame_vector.h"

namespace lumenfold::cinepak {

/// A square of 2 x 2 pixels: Y0 to Y3, then U and V with 128 added. All lie in 0 to 255.
struct Vector {
  std::int16_t y0, y1, y2, y3, u, v;
  friend bool operator==(const Vector&, const Vector&) = default;
};

/// Chroma counts four times, since it colours all four pixels.
inline int distance(const Vector& a, const Vector& b, int weightOfV = 4) {
  const int y0 = a.y0 - b.y0, y1 = a.y1 - b.y1, y2 = a.y2 - b.y2, y3 = a.y3 - b.y3;
  const int u = a.u - b.u, v = a.v - b.v;
  return y0 * y0 + y1 * y1 + y2 * y2 + y3 * y3 + 4 * u * u + weightOfV * v * v;
}

/// The sum of the luminances' squared distances from their mean.
inline int textureOf(const Vector& a) {
  const auto mean = static_cast<std::int16_t>((a.y0 + a.y1 + a.y2 + a.y3 + 2) >> 2);
  return distance(a, {mean, mean, mean, mean, a.u, a.v});
}

/// Errors of single vectors and blocks count up to here.
inline constexpr int largestError = 32767;

/// The vectors that have chosen one entry.
struct Cell {
  std::int64_t error = 0;
  int count = 0;
};

/// At most 256 entries for vectors that outlive it.
class Clustering {
 public:
  Clustering(std::span<const Vector> vectors, FrameVector<Vector> entries);

  /// Every vector chooses its nearest entry, and every entry moves to the mean of its vectors, or
  /// to zero without any. Answers the error before the move.
  std::int64_t assign();

  /// The same, searching from each vector's present entry outwards among its neighbours, as they
  /// were when `listNeighbours` was called. Without lists it is `assign`.
  std::int64_t assignAmongNeighbours();
  /// Does nothing where a full search is cheap.
  void listNeighbours();

  /// Divides the vectors of one entry between it and another, whose value is given up.
  void split(std::size_t entry, std::size_t newEntry);
  void removeUnusedEntries();
  /// New entries are zero and have no vectors.
  void resize(std::size_t entryCount);

  /// The first of the entries that `counts` with the largest error; none when all are exact.
  template <typename Counts>
  std::optional<std::size_t> worstEntry(Counts counts) const {
    std::optional<std::size_t> worst;
    std::int64_t error = 0;
    for (std::size_t i = 0; i < cells.size(); ++i)
      if (cells[i].error > error && counts(i)) error = cells[*(worst = i)].error;
    return worst;
  }

  FrameVector<Vector> entries;
  FrameVector<Cell> cells;           // one for each entry
  FrameVector<std::uint8_t> chosen;  // each vector's entry

 private:
  struct Neighbour {
    int distance, index;
  };
  template <typename Choose>
  std::int64_t assignWith(Choose choose);

  std::span<const Vector> vectors_;
  FrameVector<Neighbour> neighbours_;  // a row for each entry, the nearest first
};

}  // namespace lumenfold::cinepak
