/*
 * Sorts colour vectors into cells around a codebook's entries and moves the entries to the means
 * of their cells. A pass runs through assignWith: a chooser picks an entry for each vector while
 * the old entries stand, then entries, cells and total error are replaced. The chooser is a full
 * search or a walk through neighbour lists, which listNeighbours must have built and resize drops.
 * Splitting and removing entries also rewrite the chosen indices, which have to keep in step with
 * the cells.
 */
#include "codecs/cinepak/clustering.h"

#include <lumenfold/platform/processor.h>

#include <algorithm>
#include <cstring>
#include <limits>

#include "codecs/cinepak/format.h"

#if LUMENFOLD_X86
#include <immintrin.h>
#endif

namespace lumenfold::cinepak {
namespace {

constexpr std::size_t neighbourCount = 32, fewestVectorsForNeighbours = 256;
// Limits four times a squared distance, so a vector farther than 4096 from its entry gets a full
// search. It must stay below largestError: listed distances are capped there, and a capped one has
// to end the walk.
constexpr int widestNeighbourSearch = 16384;

struct Choice {
  int index, distance;
};

/// Finds the first of the entries that lie nearest to a vector.
class FullSearch {
 public:
  explicit FullSearch(std::span<const Vector> entries) : entries_(entries) {
#if LUMENFOLD_X86
    if (platform::vectors() != platform::Vectors::wide) return;
    // The last entry fills the last group: its copies never come first.
    groupCount_ = (entries.size() + 7) / 8;
    for (std::size_t i = 0; i < 8 * groupCount_; ++i) {
      const Pairs pairs = pairsOf(entries[std::min(i, entries.size() - 1)]);
      for (int pair = 0; pair < 3; ++pair) groups_[i / 8][pair][i % 8] = pairs.words[pair];
    }
#endif
  }

  Choice nearest(const Vector& vector) const {
#if LUMENFOLD_X86
    if (groupCount_ != 0) return nearestWide(vector);
#endif
    Choice best{0, std::numeric_limits<int>::max()};
    for (int index = 0; const Vector& entry : entries_) {
      if (const int d = distance(vector, entry); d < best.distance) best = {index, d};
      ++index;
    }
    return best;
  }

 private:
  std::span<const Vector> entries_;

#if LUMENFOLD_X86
  /// Two components in each word, the chroma doubled so that its squares count four times.
  struct Pairs {
    std::int32_t words[3];
  };
  static Pairs pairsOf(const Vector& a) {
    // Doubled chroma reaches at most 510 and fits a signed half. U of 100 against 97 differs by 6
    // here, and 36 is 4 * 3 * 3, as in distance.
    return {{a.y0 | a.y1 << 16, a.y2 | a.y3 << 16, a.u << 1 | a.v << 17}};
  }

  /// Distance and index share a word, so that one minimum finds both.
  LUMENFOLD_WIDE_VECTORS Choice nearestWide(const Vector& vector) const {
    using Halves [[gnu::vector_size(32)]] = std::int16_t;
    using Words [[gnu::vector_size(32)]] = std::int32_t;
    const Pairs pairs = pairsOf(vector);
    const auto top = Halves(Words{} + pairs.words[0]), bottom = Halves(Words{} + pairs.words[1]),
               chroma = Halves(Words{} + pairs.words[2]);
    Words indices = {0, 1, 2, 3, 4, 5, 6, 7}, best = Words{} + std::numeric_limits<int>::max();
    for (std::size_t g = 0; g < groupCount_; ++g, indices += 8) {
      const auto* group = reinterpret_cast<const Halves*>(groups_[g]);
      const auto a = __m256i(group[0] - top), b = __m256i(group[1] - bottom),
                 c = __m256i(group[2] - chroma);
      const Words distances = Words(_mm256_madd_epi16(a, a)) + Words(_mm256_madd_epi16(b, b)) +
                              Words(_mm256_madd_epi16(c, c));
      // The index fills the low eight bits, so the lower index wins a tie, as in the plain loop.
      // The largest distance, 12 * 255 * 255 = 780300, still fits a positive word after the shift.
      best = Words(_mm256_min_epi32(__m256i(best), __m256i(distances << 8 | indices)));
    }
    int least = best[0];
    for (int lane = 1; lane < 8; ++lane) least = best[lane] < least ? best[lane] : least;
    return {least & 255, least >> 8};
  }

  std::size_t groupCount_ = 0;
  alignas(32) std::int32_t groups_[codebookSize / 8][3][8];  // eight entries, pair by pair
#endif
};

/// Gathers the vectors of one cell.
struct CellSums {
  Cell cell;
  std::int64_t y0 = 0, y1 = 0, y2 = 0, y3 = 0, u = 0, v = 0;

  void add(const Vector& a, int error) {
    cell.error += error, ++cell.count;
    y0 += a.y0, y1 += a.y1, y2 += a.y2, y3 += a.y3, u += a.u, v += a.v;
  }
  Vector mean() const {
    if (cell.count == 0) return {};
    // Rounds to the nearest: 3 and 4 give (7 + 1) / 2 = 4.
    const auto of = [n = cell.count](std::int64_t sum) {
      return static_cast<std::int16_t>((sum + n / 2) / n);
    };
    return {of(y0), of(y1), of(y2), of(y3), of(u), of(v)};
  }
};

}  // namespace

Clustering::Clustering(std::span<const Vector> vectors, FrameVector<Vector> firstEntries)
    : entries(std::move(firstEntries)),
      cells(entries.size()),
      chosen(vectors.size()),
      vectors_(vectors) {}

// The chooser also gets the vector's previous index, which is overwritten right after. The entries
// may not move inside the first loop, since the choosers still measure against them.
template <typename Choose>
std::int64_t Clustering::assignWith(Choose choose) {
  FrameVector<CellSums> sums(entries.size());
  std::uint8_t* index = chosen.data();
  for (const Vector& vector : vectors_) {
    const Choice choice = choose(vector, *index);
    *index++ = static_cast<std::uint8_t>(choice.index);
    sums[choice.index].add(vector, choice.distance);
  }
  std::int64_t total = 0;
  for (std::size_t i = 0; i < entries.size(); ++i) {
    entries[i] = sums[i].mean();
    cells[i] = sums[i].cell;
    total += cells[i].error;
  }
  return total;
}

std::int64_t Clustering::assign() {
  const FullSearch search(entries);
  return assignWith([&](const Vector& vector, int) {
    const Choice choice = search.nearest(vector);
    return Choice{choice.index, std::min(choice.distance, largestError)};
  });
}

void Clustering::listNeighbours() {
  neighbours_.clear();
  if (vectors_.size() < fewestVectorsForNeighbours || entries.size() <= neighbourCount) return;
  for (const Vector& entry : entries) {
    int keys[codebookSize], *end = keys;  // the distance above the index
    for (int index = 0; const Vector& other : entries) {
      // V weighs 2 here instead of 4, so a listed distance is never above the full one and can't
      // end a walk too early. The cap keeps the key within an int once the index is added below
      // it.
      if (&other != &entry) *end++ = std::min(distance(entry, other, 2), largestError) << 8 | index;
      ++index;
    }
    std::partial_sort(keys, keys + neighbourCount, end);
    for (std::size_t i = 0; i < neighbourCount; ++i)
      neighbours_.push_back({keys[i] >> 8, keys[i] & 255});
  }
}

// An entry that is more than twice as far from the present one as the vector is can't be nearer.
std::int64_t Clustering::assignAmongNeighbours() {
  if (neighbours_.empty()) return assign();
  const FullSearch search(entries);
  const Vector* book = entries.data();
  return assignWith([&](const Vector& vector, int present) {
    Choice best{present, distance(vector, book[present])};
    // Distances are squared, so twice as far is four times as much: at 100 from the present entry,
    // one listed beyond 400 can't win. This is exact only while the entries stand where they were
    // listed.
    const int bound = 4 * best.distance;
    if (bound > widestNeighbourSearch) return search.nearest(vector);
    const Neighbour* neighbour = neighbours_.data() + present * neighbourCount;
    for (const Neighbour* last = neighbour + neighbourCount - 1; neighbour->distance <= bound;
         ++neighbour) {
      // The whole row lies within the bound, so nearer entries may exist that it doesn't list. On
      // a tie the vector keeps its present entry.
      if (neighbour == last) {
        const Choice nearest = search.nearest(vector);
        return nearest.distance < best.distance ? nearest : best;
      }
      const int d = distance(vector, book[neighbour->index]);
      if (d < best.distance) best = {neighbour->index, d};
    }
    return best;
  });
}

// The first member that differs from the old entry becomes the seed, and members strictly nearer
// to it leave. If all equal the entry, none leaves and the new entry becomes zero with an empty
// cell. The errors are measured from the old entry and the seed, not from the new means.
void Clustering::split(std::size_t entry, std::size_t newEntry) {
  const Vector old = entries[entry];
  Vector seed = old;
  CellSums staying, leaving;
  std::uint8_t *first = chosen.data(), *end = first + chosen.size();
  for (std::uint8_t* member = first; member != end; ++member) {
    member = static_cast<std::uint8_t*>(std::memchr(member, static_cast<int>(entry), end - member));
    if (!member) break;
    const Vector& vector = vectors_[member - first];
    if (seed == old) seed = vector;  // the first that differs; those before it stay in any case
    const int toOld = distance(vector, old), toSeed = distance(vector, seed);
    if (toSeed < toOld) {
      leaving.add(vector, toSeed);
      *member = static_cast<std::uint8_t>(newEntry);
    } else {
      staying.add(vector, toOld);
    }
  }
  entries[entry] = staying.mean(), cells[entry] = staying.cell;
  entries[newEntry] = leaving.mean(), cells[newEntry] = leaving.cell;
}

void Clustering::removeUnusedEntries() {
  std::uint8_t newIndices[codebookSize] = {};
  std::size_t kept = 0;
  for (std::size_t i = 0; i < entries.size(); ++i) {
    if (cells[i].count == 0) continue;
    // Kept entries only move down, so copying in place overwrites nothing still needed. Counts of
    // 3, 0 and 5 turn index 2 into 1. The cells must match the chosen indices, or a used entry
    // would be lost.
    newIndices[i] = static_cast<std::uint8_t>(kept);
    entries[kept] = entries[i];
    cells[kept++] = cells[i];
  }
  resize(kept);
  for (std::uint8_t& index : chosen) index = newIndices[index];
}

void Clustering::resize(std::size_t entryCount) {
  entries.resize(entryCount);
  cells.resize(entryCount);
  // Rows are found by entry number, so lists for another number of entries can't be used. Until
  // they are made again, assignAmongNeighbours searches in full.
  neighbours_.clear();
}

}  // namespace lumenfold::cinepak
