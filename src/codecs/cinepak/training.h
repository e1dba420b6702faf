// Makes a strip's codebook: from nothing, or by changing as little as it may of the one that the
// decoder holds.
#pragma once

#include <array>
#include <bitset>
#include <functional>

#include "codecs/cinepak/clustering.h"
#include "codecs/cinepak/format.h"

namespace lumenfold::cinepak {

inline constexpr int mostRefinements = 16;

struct Training {
  std::span<const Vector> vectors;
  int target;        // entries that may be sent
  double leastGain;  // a refinement that lowers the error by a smaller share is the last
  /// Called before each refinement, with its number from 0; false ends them.
  std::function<bool(int round)> goesOn;
};

struct TrainedCodebook {
  FrameVector<Vector> entries;
  std::bitset<codebookSize> sent;
  FrameVector<std::uint8_t> chosen;  // each vector's entry
};

/// What the decoder has of one codebook.
class HeldCodebook {
 public:
  HeldCodebook();

  /// Both count on the result being sent, and note what the decoder then holds.
  TrainedCodebook replace(Clustering whole);
  TrainedCodebook update(const Training& training);

 private:
  static constexpr std::int16_t notHeld = -1;

  std::bitset<codebookSize> freeUnusedEntries(const Clustering& clustering, int most) const;
  std::bitset<codebookSize> retrainWorstEntries(Clustering& clustering,
                                                const Training& training) const;
  TrainedCodebook send(Clustering clustering, std::bitset<codebookSize> changed);

  std::array<Vector, codebookSize> entries_;
  std::array<std::int16_t, codebookSize> ages_;  // updates since the key frame; wraps
  std::size_t count_ = 0;
};

struct HeldCodebooks {
  HeldCodebook v4, v1;
};

/// A first codebook of at most `target` entries: begins with one cell and splits the worst again
/// and again, so that a small thing gets as many as its colours need.
Clustering initialCodebook(std::span<const Vector> vectors, int target);
void refine(Clustering& clustering, const Training& training);

}  // namespace lumenfold::cinepak
