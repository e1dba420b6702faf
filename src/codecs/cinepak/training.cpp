/*
 * Builds codebooks by splitting the worst cells and refining the result, and keeps a record of
 * what the decoder holds, so that an update can send few entries. update chooses entries to give
 * up, fills them with parts of bad cells, refines those alone and assigns the vectors once more;
 * replace takes a finished codebook. Both end in send, which marks the entries to transmit and
 * records them as held, so results must reach the decoder in the order they were made.
 */
#include "codecs/cinepak/training.h"

#include <algorithm>
#include <limits>
#include <numeric>

namespace lumenfold::cinepak {
namespace {

using EntrySet = std::bitset<codebookSize>;

constexpr std::size_t fewestVectorsToChooseFrom = 128;

/// Gives free entries, in their order, a part of the worst cells: first of those that the decoder
/// keeps, then of any. Answers how many of them got vectors.
int splitIntoFreeEntries(Clustering& clustering, const EntrySet& free) {
  int splits = 0;
  std::size_t next = 0;
  for (const bool keptOnly : {true, false}) {
    while (splits < static_cast<int>(free.count())) {
      while (!free[next]) ++next;
      const auto worst =
          clustering.worstEntry([&](std::size_t i) { return !keptOnly || !free[i]; });
      if (!worst) break;
      const Vector held = clustering.entries[*worst];
      clustering.split(*worst, next);
      // A kept entry isn't sent again, so it must have the decoder's value, whatever the split
      // made of it.
      if (!free[*worst]) clustering.entries[*worst] = held;
      // A cell of equal vectors gives none away, and is exact from then on.
      if (clustering.cells[next].count != 0) ++splits, ++next;
    }
  }
  return splits;
}

/// Refines the free entries as a codebook of their own, on the vectors that have chosen them.
void refineFreeEntries(Clustering& clustering, const EntrySet& free, const Training& training) {
  if (free.none()) return;
  FrameVector<Vector> entries, vectors;
  for (std::size_t i = 0; i < clustering.entries.size(); ++i)
    if (free[i]) entries.push_back(clustering.entries[i]);
  for (std::size_t i = 0; i < training.vectors.size(); ++i)
    if (training.vectors.size() < fewestVectorsToChooseFrom || free[clustering.chosen[i]])
      vectors.push_back(training.vectors[i]);

  Clustering part(vectors, std::move(entries));
  refine(part, training);
  // The values return in the order in which they were collected; the cells and choices don't, so
  // update has to assign again.
  for (std::size_t i = 0, next = 0; i < clustering.entries.size(); ++i)
    if (free[i]) clustering.entries[i] = part.entries[next++];
}

}  // namespace

Clustering initialCodebook(std::span<const Vector> vectors, int target) {
  if (std::ssize(vectors) <= target) return {vectors, {vectors.begin(), vectors.end()}};

  Clustering clustering(vectors, {vectors[0]});
  clustering.resize(target);
  // Marked as the worst there can be and as holding all vectors, so that the first split falls on
  // it. target must be at least 1 here.
  clustering.cells[0] = {std::numeric_limits<int>::max(), static_cast<int>(vectors.size())};
  for (int next = 1; next < target; ++next) {
    const auto worst =
        clustering.worstEntry([&](std::size_t i) { return clustering.cells[i].count > 1; });
    if (!worst) break;
    clustering.split(*worst, next);
  }
  clustering.removeUnusedEntries();
  return clustering;
}

void refine(Clustering& clustering, const Training& training) {
  std::int64_t before = clustering.assign();
  clustering.listNeighbours();
  for (int round = 0; round < mostRefinements && training.goesOn(round); ++round) {
    const std::int64_t error = clustering.assignAmongNeighbours();
    // The gain is measured against the new error: going from 1100 to 1000 is 0.1. Zero is tested
    // first because error divides.
    if (error == 0 || static_cast<double>(before - error) / error < training.leastGain) return;
    before = error;
  }
}

HeldCodebook::HeldCodebook() {
  // Entries never sent can still lie below count_, and update then starts from their values, so
  // they need some from the beginning.
  entries_.fill({128, 128, 128, 128, 128, 128});
  ages_.fill(notHeld);
}

TrainedCodebook HeldCodebook::replace(Clustering whole) {
  whole.removeUnusedEntries();
  ages_.fill(notHeld);
  return send(std::move(whole), {});
}

TrainedCodebook HeldCodebook::update(const Training& training) {
  if (training.vectors.empty()) return {};
  const std::size_t mostNew = std::min<std::size_t>(training.vectors.size(), training.target);
  if (count_ == 0) {
    Clustering clustering = initialCodebook(training.vectors, static_cast<int>(mostNew));
    refine(clustering, training);
    clustering.resize(std::max(clustering.entries.size(), mostNew));
    return send(std::move(clustering), EntrySet().set());
  }

  const FrameVector<Vector> held(entries_.begin(), entries_.begin() + count_);
  Clustering clustering(training.vectors, held);
  clustering.assign();
  // Entries that aren't retrained aren't sent either, so the choice of what to change must start
  // from the decoder's values.
  clustering.entries = held;
  clustering.resize(std::min<std::size_t>(count_ + mostNew, codebookSize));
  const EntrySet changed = retrainWorstEntries(clustering, training);
  clustering.assign();
  return send(std::move(clustering), changed);
}

/// The oldest go first.
EntrySet HeldCodebook::freeUnusedEntries(const Clustering& clustering, int most) const {
  FrameVector<std::size_t> order(clustering.entries.size());
  std::iota(order.begin(), order.end(), 0);
  std::stable_sort(order.begin(), order.end(),
                   [&](std::size_t a, std::size_t b) { return ages_[a] > ages_[b]; });
  EntrySet free;
  // Only unused entries count against most. An age goes up with each sending, from 0 at the first:
  // of ages 2, -1 and 5 the third goes first, and the one not held goes last.
  for (const std::size_t i : order)
    if (clustering.cells[i].count == 0 && most-- > 0) free.set(i);
  return free;
}

/// Answers which entries have new values.
EntrySet HeldCodebook::retrainWorstEntries(Clustering& clustering, const Training& training) const {
  EntrySet free = freeUnusedEntries(clustering, training.target);
  // With a target of 10 and 6 free entries filled by splits, the 4 worst kept entries are given up
  // as well.
  for (int made = splitIntoFreeEntries(clustering, free); made < training.target; ++made) {
    const auto worst = clustering.worstEntry([&](std::size_t i) { return !free[i]; });
    if (!worst) break;
    free.set(*worst);
  }
  refineFreeEntries(clustering, free, training);
  return free;
}

/// An entry is sent when a vector uses it and the decoder lacks it or its new value.
TrainedCodebook HeldCodebook::send(Clustering clustering, EntrySet changed) {
  EntrySet sent;
  count_ = clustering.entries.size();
  for (std::size_t i = 0; i < count_; ++i) {
    // An unused entry isn't sent, so entries_ and ages_ must go on showing what the decoder had
    // before.
    if (clustering.cells[i].count == 0 || !(changed[i] || ages_[i] == notHeld)) continue;
    sent.set(i);
    entries_[i] = clustering.entries[i];
    ages_[i] = static_cast<std::int16_t>(ages_[i] + 1);
  }
  return {std::move(clustering.entries), sent, std::move(clustering.chosen)};
}

}  // namespace lumenfold::cinepak
