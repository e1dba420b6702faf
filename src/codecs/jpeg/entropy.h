// From Huffman codes to the coefficients of one block. Every routine answers false for bad data.
#pragma once

#include "codecs/jpeg/format.h"
#include "codecs/jpeg/source.h"

namespace lumenfold::jpeg {

class HuffmanTable {
 public:
  static constexpr int lookupBits = 11;

  /// What the next bits say. Where a short AC code and its number both fit, `value` is that number.
  struct Entry {
    std::uint8_t length;  // of both; 0: the code is longer, or there is none
    std::uint8_t symbol;
    std::int16_t value;
  };

  /// Costs nothing when they are the same codes again, as in every frame of a film.
  bool define(const HuffmanCodes& codes, bool withValues);
  bool isDefined() const { return defined_; }

  /// The reader is filled. Length 0 is bad data.
  Entry look(const BitReader& bits) const {
    const Entry entry = entries_[bits.peek(lookupBits)];
    return entry.length ? entry : findLong(bits.peek(16));
  }

 private:
  Entry findLong(unsigned next16) const;

  HuffmanCodes codes_;
  bool defined_ = false;
  std::array<Entry, 1 << lookupBits> entries_{};
};

/// Dequantised for the inverse transform, column by column.
struct CoefficientBlock {
  alignas(32) std::int16_t values[64];
  bool isFlat;  // only the first is not 0
};

/// What the blocks of one component are decoded with.
struct BlockCoding {
  const HuffmanTable *dc = nullptr, *ac = nullptr;
  const Quantisers* quantisers = nullptr;  // scaled
  std::int16_t predictor = 0;
};

bool decodeBlock(BitReader& bits, BlockCoding& coding, CoefficientBlock& out);
bool skipBlock(BitReader& bits, BlockCoding& coding);

// ---- Progressive images

/// As coded, in the order of the stream.
using StoredBlock = std::array<std::int16_t, 64>;

/// One pass over some coefficients, or over one more bit of them.
struct ProgressiveScan {
  int first, last;
  int shift;
  bool refines;
  int blocksWithoutNews = 0;

  bool decodeBlock(BitReader& bits, BlockCoding& coding, StoredBlock& block);

 private:
  bool beginAc(BitReader& bits, const HuffmanTable& table, StoredBlock& block);
  bool refineAc(BitReader& bits, const HuffmanTable& table, StoredBlock& block);
  int passZeros(BitReader& bits, StoredBlock& block, int from, int zeros) const;
  void readRunOfBlocks(BitReader& bits, int size);
};

bool dequantise(const StoredBlock& block, const Quantisers& quantisers, CoefficientBlock& out);

}  // namespace lumenfold::jpeg
