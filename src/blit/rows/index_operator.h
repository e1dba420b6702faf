// Operators that combine what indices show. An index between black and white says nothing by
// itself, so colours are combined, and each result becomes an index again: the one that was there
// when nothing has changed, the operand's, one of the same colour, or the nearest.
#pragma once

#include <memory>
#include <vector>

#include "blit/rows/transfer_operators.h"

namespace lumenfold {

/// Indices of the colours that a destination has and that its inverse table, which is coarse, leads
/// astray.
class HiddenColors {
 public:
  HiddenColors(const IndexTable& colors, std::size_t count, ConvertPixels nearest,
               const ColorLookup& inverse);

  bool isEmpty() const { return slots_.empty(); }
  /// Or `otherwise`.
  std::uint32_t indexOf(std::uint32_t color, std::uint32_t otherwise) const;

 private:
  struct Slot {
    std::uint32_t color, index;
  };
  std::vector<Slot> slots_;  // each colour where its hash says, or in the next free one
};

struct IndexPairs;

class IndexOperator {
 public:
  /// `nearest` makes indices of colours of x-8-8-8.
  IndexOperator(const TransferOperator& chosen, const PixelMapDescriptor& destination,
                ConvertPixels nearest, const ColorLookup& inverse);

  /// Makes indices of the source's colours and the destination's indices.
  void combineColors(std::uint32_t* colors, const std::uint32_t* under, std::size_t count);

  /// The same for a source of indices, as words of four, by a table of pairs. The thread keeps it
  /// for the next copy, which often is of the same kind.
  void combineIndices(std::uint32_t* words, const std::uint32_t* under, std::size_t count);

 private:
  void findIndices(std::uint32_t* colors, std::size_t count);
  void takePairs();
  void workOut(std::uint8_t index);

  TransferOperator operator_;
  IndexTable colors_;
  ConvertPixels nearest_;
  ColorLookup inverse_;
  HiddenColors hidden_;
  std::vector<std::uint32_t> underColors_, changed_, places_, wanted_;

  std::shared_ptr<IndexPairs> pairs_;
};

}  // namespace lumenfold
