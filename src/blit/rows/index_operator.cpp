/*
 * Combines colours and turns the results back into indices of the destination. Colours go through
 * combineColors, which leaves unchanged pixels their index, gives the operand its known index and
 * sends the rest through findIndices. Sources that are indices go through combineIndices, which
 * looks up pairs and calls combineColors only to fill a row of that table when its source index
 * first turns up. The table is shared through a thread-local pointer, so a later operator of the
 * same kind finds the rows already worked out.
 */
#include "blit/rows/index_operator.h"

#include <algorithm>
#include <numeric>

#include "blit/pixels/pixel_layouts.h"

namespace lumenfold {
namespace {

constexpr int slotBits = 10;
constexpr std::size_t slotCount = 1 << slotBits;
constexpr std::uint32_t noColor = ~0u;

// The product wraps at 32 bits and its top ten bits are kept, so the slot is between 0 and 1023.
constexpr std::size_t firstSlotOf(std::uint32_t color) {
  return color * 0x9E3779B1u >> (32 - slotBits);
}

}  // namespace

HiddenColors::HiddenColors(const IndexTable& colors, std::size_t count, ConvertPixels nearest,
                           const ColorLookup& inverse) {
  IndexTable found = colors;
  // The conversion works in place, so it runs on a copy and `colors` remains to compare with.
  nearest(inverse, found.data(), count);
  for (std::uint32_t i = 0; i < count; ++i) {
    // An index counts as hidden only if the colour found differs: a duplicate that leads to
    // another index of the same colour loses nothing.
    if (colors[found[i]] == colors[i]) continue;
    // The slots are made for the first hidden colour, so an empty vector means that there are
    // none. With 8-bit pixels at most 256 of the 1024 fill, which leaves the free slot that ends
    // each probe.
    if (slots_.empty()) slots_.resize(slotCount, {noColor, 0});
    std::size_t slot = firstSlotOf(colors[i]);
    while (slots_[slot].color != noColor) slot = (slot + 1) % slotCount;
    slots_[slot] = {colors[i], i};
  }
}

// Needs a table with slots, so callers ask isEmpty first. If two indices share a hidden colour,
// the lower one is found, as it was put in first.
std::uint32_t HiddenColors::indexOf(std::uint32_t color, std::uint32_t otherwise) const {
  std::size_t slot = firstSlotOf(color);
  for (; slots_[slot].color != noColor; slot = (slot + 1) % slotCount)
    if (slots_[slot].color == color) return slots_[slot].index;
  return otherwise;
}

IndexOperator::IndexOperator(const TransferOperator& chosen, const PixelMapDescriptor& destination,
                             ConvertPixels nearest, const ColorLookup& inverse)
    : operator_(chosen),
      colors_(packedColorsOfIndices(destination, 8)),
      nearest_(nearest),
      inverse_(inverse),
      hidden_(colors_, std::size_t{1} << destination.pixelSize, nearest, inverse) {}

// On entry `colors` holds the source's colours, on return indices; `under` is only read.
void IndexOperator::combineColors(std::uint32_t* colors, const std::uint32_t* under,
                                  std::size_t count) {
  for (auto* row : {&underColors_, &changed_, &places_}) row->resize(count);
  lookUpIndices(colors_.data(), under, count, underColors_.data());
  operator_.combine(operator_.constants, colors, underColors_.data(), count);
  const std::uint32_t operand = operator_.constants.a, operandIndex = *operator_.operandIndex;
  std::size_t changes = 0;
  for (std::size_t i = 0; i < count; ++i) {
    const std::uint32_t color = colors[i] & rgbBits;
    const bool stays = color == underColors_[i];
    // A pixel that stays keeps its very index, even where another index shows the same colour. For
    // others the operand's index is provisional, and the last loop replaces it unless the result
    // is the operand.
    colors[i] = stays ? under[i] : operandIndex;
    // Written for each pixel but kept only when `changes` advances, which saves a branch. As
    // `changes` never exceeds i, the rows are long enough.
    changed_[changes] = color;
    places_[changes] = static_cast<std::uint32_t>(i);
    changes += !stays && color != operand;
  }
  findIndices(changed_.data(), changes);
  for (std::size_t i = 0; i < changes; ++i) colors[places_[i]] = changed_[i];
}

void IndexOperator::findIndices(std::uint32_t* colors, std::size_t count) {
  // The conversion overwrites the colours, and they are needed afterwards to see which ones it
  // missed.
  if (!hidden_.isEmpty()) wanted_.assign(colors, colors + count);
  nearest_(inverse_, colors, count);
  if (hidden_.isEmpty()) return;
  for (std::size_t i = 0; i < count; ++i)
    if (colors_[colors[i]] != wanted_[i]) colors[i] = hidden_.indexOf(wanted_[i], colors[i]);
}

/// What an operator makes of two indices.
struct IndexPairs {
  // What the results depend on. Anything new that affects them belongs here too, or a table would
  // be reused for a different operator.
  struct Kind {
    IndexTable colors;
    CombineRow combine;
    std::uint32_t operand, operandIndex, inverseSeed;
    int resolution;
    bool operator==(const Kind&) const = default;
  } kind;

  enum class Row : std::uint8_t { unknown, keeps, changes };
  std::array<Row, 256> rows{};  // what an index of the source does to those under it
  // Falls to 0 once each source index has been met; combineIndices then stops looking for unknown
  // rows.
  int unknownRows = 256;
  std::array<std::array<std::uint8_t, 256>, 256> results;
};

void IndexOperator::takePairs() {
  static thread_local std::shared_ptr<IndexPairs> last;
  const IndexPairs::Kind kind{
      colors_,       operator_.combine,  operator_.constants.a, *operator_.operandIndex,
      inverse_.seed, inverse_.resolution};
  if (!last || last->kind != kind) {
    // A new table instead of clearing the old one, which another operator may still hold through
    // its own pointer.
    last = std::make_shared<IndexPairs>();
    last->kind = kind;
  }
  pairs_ = last;
}

// Fills a whole row of the table with one call: the colour of `index` is combined with each of the
// 256 indices in turn. If the results equal 0 to 255 in order, this source index changes nothing.
void IndexOperator::workOut(std::uint8_t index) {
  std::array<std::uint32_t, 256> under, results;
  std::iota(under.begin(), under.end(), 0);
  results.fill(colors_[index]);
  combineColors(results.data(), under.data(), results.size());
  std::ranges::copy(results, pairs_->results[index].begin());
  pairs_->rows[index] = results == under ? IndexPairs::Row::keeps : IndexPairs::Row::changes;
  --pairs_->unknownRows;
}

// Needs at least one word, since the first is read before the loop.
void IndexOperator::combineIndices(std::uint32_t* words, const std::uint32_t* under,
                                   std::size_t count) {
  using Row = IndexPairs::Row;
  if (!pairs_) takePairs();
  const IndexPairs& pairs = *pairs_;
  const auto resultOf = [&pairs](std::uint32_t source, std::uint32_t index) {
    return std::uint32_t{pairs.results[source & 0xFF][index & 0xFF]};
  };
  const auto keepsAll = [&pairs](std::uint32_t source) {
    return pairs.rows[source & 0xFF] == Row::keeps &&
           pairs.rows[source >> 8 & 0xFF] == Row::keeps &&
           pairs.rows[source >> 16 & 0xFF] == Row::keeps && pairs.rows[source >> 24] == Row::keeps;
  };
  // Differs from the first word in any case, so that its rows are checked before they are used.
  std::uint32_t last = ~words[0];
  bool keeps = false;  // a ground that leaves what is under it
  for (std::size_t i = 0; i < count; ++i) {
    const std::uint32_t s = words[i], d = under[i];
    if (s == last) {
      // Tested only when a word repeats, so a varied source doesn't pay for it. The four rows are
      // known by then, as the word's first appearance worked them out.
      keeps = keeps || keepsAll(s);
    } else {
      keeps = false;
      for (int shift = 0; shift < 32 && pairs.unknownRows > 0; shift += 8)
        if (const auto index = static_cast<std::uint8_t>(s >> shift);
            pairs.rows[index] == Row::unknown)
          workOut(index);
    }
    last = s;
    words[i] = keeps ? d
                     : resultOf(s, d) | resultOf(s >> 8, d >> 8) << 8 |
                           resultOf(s >> 16, d >> 16) << 16 | resultOf(s >> 24, d >> 24) << 24;
  }
}

}  // namespace lumenfold
