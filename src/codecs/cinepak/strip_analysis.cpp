/*
 * Chooses for each block of a strip whether it is skipped, gets one vector or gets four, and
 * gathers the vectors that the codebooks are to be trained on. analyzeStrip measures the blocks
 * first, then turns the caller's qualities into thresholds, which a key strip fits in one step by
 * partial sorting and an inter strip by repeated trial. Only then are the blocks coded, the
 * skipped ones overwritten with their old pixels, and the vectors collected. The codebook targets
 * come last, since they share what those vectors leave of the budget.
 */
#include "codecs/cinepak/strip_analysis.h"

#include <algorithm>
#include <cmath>

#include "codecs/cinepak/format.h"

namespace lumenfold::cinepak {
namespace {

/// What a block loses with one vector. Of equal errors the flatter block's counts less, and among
/// equal ones that of the first.
struct V1Loss {
  // The defaulted comparison takes the fields in this order. place makes even identical blocks
  // differ, so a limit can fall between any two of them.
  int error, blurring = 0, place = 0;
  friend auto operator<=>(const V1Loss&, const V1Loss&) = default;
};

struct BlockMeasures {
  int difference;
  V1Loss v1Loss;
};

/// A block is coded from this temporal difference on, and gets four vectors from this V1 loss on.
struct Thresholds {
  static constexpr int leastTemporal = 4, mostTemporal = 200;
  V1Loss spatial;
  int temporal;

  // The lower the quality, the higher the threshold: 1024 gives 0 and 4, while 512 gives 256 and
  // 512 * 512 / 2048 + 4 = 132.
  explicit Thresholds(Qualities qualities)
      : spatial{(bestQuality - qualities.spatial) / 2},
        temporal((bestQuality - qualities.temporal) * (bestQuality - qualities.temporal) / 2048 +
                 leastTemporal) {}

  // Undoes the constructor, so that raised thresholds can go back to the caller: a temporal 132
  // gives sqrt(128 * 2048) = 512, and so quality 512.
  Qualities qualities() const {
    const auto loss = static_cast<int>(std::lround(std::sqrt((temporal - leastTemporal) * 2048.0)));
    return {std::clamp(bestQuality - 2 * spatial.error, 0, bestQuality),
            std::max(bestQuality - loss, 0)};
  }
  BlockCoding codingOf(const BlockMeasures& block, bool inter) const {
    if (inter && block.difference < temporal) return BlockCoding::skipped;
    return block.v1Loss >= spatial ? BlockCoding::v4 : BlockCoding::v1;
  }
};

int vectorBytes(int blocks, int v1Blocks, int v4Blocks, bool inter) {
  // An inter strip has a bit for each block and one more for each block that is coded; a key strip
  // needs bits only if some block has four vectors. With 80 blocks, 40 of V1 and 8 of V4, an inter
  // strip takes 128 / 8 + 32 + 40 = 88 bytes.
  const int flags = inter ? blocks + v1Blocks + v4Blocks : v4Blocks > 0 ? blocks : 0;
  return flags / 8 + 4 * v4Blocks + v1Blocks;
}

/// How many blocks must do with one vector, so that the rest of the budget holds the codebooks.
int fewestV1Blocks(const StripTask& task, int blocks) {
  int codebookBytes =
      std::min(2 * codebookSize * task.entryBytes, task.budget / (task.updates ? 3 : 2));
  for (;;) {
    // N blocks, v of them V1, take N / 8 + 4 (N - v) + v bytes. Solved for v, that is 11 N / 8
    // less a third of the room: 160 blocks and 600 bytes give 220 - 200 = 20, and 20 + 560 + 20 is
    // 600 again.
    const int v1Blocks = std::clamp(11 * blocks / 8 - (task.budget - codebookBytes) / 3, 0, blocks);
    const int affordable = codebookBytes / task.entryBytes;
    const auto entriesFor = [=](std::int64_t share) {
      return std::min(static_cast<int>(share * affordable / blocks), codebookSize);
    };
    const int entries = entriesFor(blocks - v1Blocks) + entriesFor(v1Blocks);
    // A codebook can't exceed codebookSize, so part of its share may go unused. The next round
    // gives that to the vectors; each round drops at least 9 entries, which ends the loop.
    if (entries + 8 >= affordable) return v1Blocks;
    codebookBytes = entries * task.entryBytes;
  }
}

// Works on its own copy of the blocks, because nth_element reorders them and the caller finds
// blocks by index.
void fitKeyStrip(const StripTask& task, FrameVector<BlockMeasures> blocks, Thresholds& thresholds) {
  const int count = static_cast<int>(blocks.size());
  if (count / 8 + codebookSize * task.entryBytes + count > task.budget) {
    thresholds.spatial = {largestError};
    return;
  }
  // Errors beyond the scale can't be compared: those blocks get four vectors, whatever it costs.
  V1Loss limit{largestError};
  if (const int v1Blocks = fewestV1Blocks(task, count); v1Blocks < count) {
    const auto firstV4 = blocks.begin() + v1Blocks;
    std::ranges::nth_element(blocks, firstV4, {}, &BlockMeasures::v1Loss);
    // The least loss that still gets four vectors becomes the limit. codingOf compares with >=, so
    // the v1Blocks blocks before it stay below.
    limit = std::min(limit, firstV4->v1Loss);
  }
  thresholds.spatial = std::max(thresholds.spatial, limit);
}

/// Raises both thresholds by the share by which the vectors exceed their room, and a little more.
void fitInterStrip(const StripTask& task, const FrameVector<BlockMeasures>& blocks,
                   Thresholds& thresholds) {
  constexpr int mostRounds = 20, firstSpatial = 32;
  const int room = task.budget - std::min(2 * codebookSize * task.entryBytes, task.budget / 5);
  for (int round = 0; round < mostRounds; ++round) {
    int v1Blocks = 0, v4Blocks = 0;
    for (const BlockMeasures& block : blocks) {
      const BlockCoding coding = thresholds.codingOf(block, true);
      v1Blocks += coding == BlockCoding::v1, v4Blocks += coding == BlockCoding::v4;
    }
    const std::int64_t bytes =
        vectorBytes(static_cast<int>(blocks.size()), v1Blocks, v4Blocks, true);
    const std::int64_t percent = bytes * 100 / room;
    if (percent <= 100) return;
    const auto raised = [=](int threshold, std::int64_t most) {
      // Dividing by 95 and not 100 overshoots a little, and 47 rounds: at 125 percent a threshold
      // of 40 becomes 5047 / 95 = 53.
      return static_cast<int>(std::min((threshold * percent + 47) / 95, most));
    };
    thresholds.temporal = raised(thresholds.temporal, Thresholds::mostTemporal);
    int& spatial = thresholds.spatial.error;
    // Zero would stay zero whatever the percentage, so it starts from firstSpatial.
    spatial = raised(spatial ? spatial : firstSpatial, largestError);
    if (spatial == largestError) return;
  }
}

/// The codebooks share what the vectors leave of the budget, as the blocks do.
void setCodebookTargets(const StripTask& task, StripAnalysis& strip) {
  const int v4Blocks = static_cast<int>(strip.v4Vectors.size() / 4);
  const int v1Blocks = static_cast<int>(strip.v1Vectors.size());
  if (v4Blocks + v1Blocks == 0) return;
  const int left = task.budget - vectorBytes(static_cast<int>(strip.blocks.size()), v1Blocks,
                                             v4Blocks, task.inter());
  const int entries = std::max(left / task.entryBytes, task.updates ? 32 : 64);
  int v4 = static_cast<int>(std::int64_t{entries} * v4Blocks / (v4Blocks + v1Blocks));
  int v1 = entries - v4;
  // What one codebook can't hold goes to the other: of 400 entries with a V4 share of 360, V4 ends
  // at 256 and V1 gets 144.
  if (v4 > codebookSize) v1 = entries - codebookSize;
  if (v1 > codebookSize) v4 = entries - codebookSize;
  strip.v4Target = std::clamp(v4, 8, codebookSize);
  strip.v1Target = std::clamp(v1, 8, codebookSize);
}

void collectVectors(const YuvPlanes& planes, const YuvPlanes& halved, StripAnalysis& strip) {
  const int columns = halved.u.width;
  for (int i = 0; i < std::ssize(strip.blocks); ++i) {
    const int column = i % columns, row = i / columns;
    if (strip.blocks[i] == BlockCoding::v1) strip.v1Vectors.push_back(halved.vectorAt(column, row));
    if (strip.blocks[i] != BlockCoding::v4) continue;
    for (int quarter = 0; quarter < 4; ++quarter)
      strip.v4Vectors.push_back(planes.vectorAt(2 * column + quarter % 2, 2 * row + quarter / 2));
  }
}

}  // namespace

StripAnalysis analyzeStrip(const StripTask& task, Qualities& qualities) {
  const bool inter = task.inter();
  YuvPlanes planes = planesOf(task.source, task.top, task.width, task.height);
  YuvPlanes halved = planes.halved();
  const YuvPlanes before =
      inter ? planesOf(task.previous, task.top, task.width, task.height) : YuvPlanes{};
  const int columns = task.width / blockSide, count = columns * (task.height / blockSide);

  StripAnalysis strip;
  FrameVector<BlockMeasures> measures(count);
  for (int i = 0; i < count; ++i) {
    const int column = i % columns, row = i / columns;
    measures[i] = {
        inter ? temporalDifference(planes, before, column, row, task.entryBytes > 4) : 0,
        {v1Error(planes, halved, column, row), blurring(planes, halved, column, row), i}};
    strip.activity += measures[i].difference;
  }

  Thresholds thresholds(qualities);
  inter ? fitInterStrip(task, measures, thresholds) : fitKeyStrip(task, measures, thresholds);
  qualities = thresholds.qualities();

  // A V1 vector is filtered from the pixels around its block: those that the decoder will show.
  std::int64_t skipped = 0;
  for (int i = 0; i < count; ++i) {
    // The codings rest on measures already taken, so overwriting planes in this loop can't change
    // those of later blocks.
    strip.blocks.push_back(thresholds.codingOf(measures[i], inter));
    if (strip.blocks.back() != BlockCoding::skipped) continue;
    copyBlock(before, planes, i % columns, i / columns);
    ++skipped;
  }
  if (skipped != 0) halved = planes.halved();
  strip.similarity = static_cast<int>(skipped * 256 / count);

  collectVectors(planes, halved, strip);
  setCodebookTargets(task, strip);
  return strip;
}

}  // namespace lumenfold::cinepak
