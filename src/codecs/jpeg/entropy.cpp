/*
 * Reads Huffman-coded blocks in two ways. Baseline blocks are dequantised while they are parsed,
 * or parsed only to get past them; progressive scans add to stored blocks, which are dequantised
 * after the last scan. Both rest on readSymbol, which gets a code and mostly its number from one
 * table lookup and falls back on a search for long codes. The DC predictor lives in the
 * BlockCoding of a component and the count of empty blocks in the ProgressiveScan, so blocks must
 * be decoded in stream order.
 */
#include "codecs/jpeg/entropy.h"

namespace lumenfold::jpeg {
namespace {

// Turns the zigzag place round, as the inverse transform wants columns: k = 1 is row 0, column 1,
// and lands at 8.
constexpr auto columnOrder = [] {
  std::array<std::uint8_t, 64> places{};
  for (std::size_t k = 0; k < 64; ++k)
    places[k] = static_cast<std::uint8_t>(zigZag[k] % 8 * 8 + zigZag[k] / 8);
  return places;
}();

constexpr int runOf(int symbol) { return symbol >> 4; }
constexpr int sizeOf(int symbol) { return symbol & 15; }

/// The lower half of the numbers of one size stands for the negative ones.
constexpr int signedValue(unsigned bits, int size) {
  const int value = static_cast<int>(bits);
  // For size 3, 010 is 2 - 7 = -5 and 101 stays 5. The size must be at least 1.
  return value - (((value >> (size - 1)) - 1) & ((1 << size) - 1));
}

/// With its value; none for the symbols of size 0.
[[gnu::always_inline]] inline HuffmanTable::Entry readSymbol(BitReader& bits,
                                                             const HuffmanTable& table) {
  bits.fill();
  HuffmanTable::Entry entry = table.look(bits);
  bits.drop(entry.length);
  // A number of size 1 or more is never 0, so a value of 0 here means that the lookup didn't
  // contain it and its bits are still to be taken.
  if (const int size = sizeOf(entry.symbol); entry.value == 0 && size != 0)
    entry.value = static_cast<std::int16_t>(signedValue(bits.take(size), size));
  return entry;
}

[[gnu::always_inline]] inline bool readDc(BitReader& bits, BlockCoding& coding) {
  const HuffmanTable::Entry entry = readSymbol(bits, *coding.dc);
  coding.predictor = static_cast<std::int16_t>(coding.predictor + entry.value);
  return entry.length != 0;
}

/// Stores coefficients, and remembers whether one was too large.
class Dequantiser {
 public:
  Dequantiser(const Quantisers& quantisers, CoefficientBlock& out)
      : quantisers_(quantisers.data()), out_(out.values) {
    // So short a memset becomes an instruction that takes longer to start than to clear.
    using Quarter [[gnu::vector_size(32)]] = std::int16_t;
    auto* const quarters = reinterpret_cast<Quarter*>(out.values);
    // Four vectors of 32 bytes cover all 64 values; they rely on the block's alignment.
    quarters[0] = quarters[1] = quarters[2] = quarters[3] = Quarter{};
  }
  void operator()(int k, int value) {
    const int scaled = (value * quantisers_[k] + 2) >> 2;
    // Values from -32768 to 32767 move to 0 to 0xFFFF. Anything outside sets a higher bit, which
    // the OR keeps, so one test at the end serves the whole block.
    reach_ |= static_cast<unsigned>(scaled + 0x8000);
    out_[columnOrder[k]] = static_cast<std::int16_t>(scaled);
  }
  bool allFit() const { return reach_ <= 0xFFFF; }

 private:
  const std::uint16_t* quantisers_;
  std::int16_t* out_;
  unsigned reach_ = 0;
};

/// Answers where the block ended, or -1.
template <typename Store>
[[gnu::always_inline]] inline int readBlock(BitReader& reader, BlockCoding& coding, Store&& store) {
  // Works on a copy, so the caller's reader moves only when the block was good. The predictor may
  // have changed even then.
  BitReader bits = reader;
  if (!readDc(bits, coding)) return -1;
  store(0, coding.predictor);
  const HuffmanTable& table = *coding.ac;
  int k = 1;
  for (; k < 64; ++k) {
    const HuffmanTable::Entry entry = readSymbol(bits, table);
    if (entry.symbol == endOfBand) {
      if (entry.length == 0) return -1;
      break;
    }
    // For sixteen zeros the run is 15 and the loop's step adds the last: from k = 1 a 0 is stored
    // at 16 and reading goes on at 17. The test below must come before the store, which would
    // write outside the block.
    k += runOf(entry.symbol);
    if (k > 63) return -1;
    store(k, entry.value);
  }
  reader = bits;
  return k;
}

}  // namespace

bool HuffmanTable::define(const HuffmanCodes& codes, bool withValues) {
  // `withValues` needn't be compared: it changes how much a single lookup gives, not what
  // readSymbol answers.
  if (defined_ && codes == codes_) return true;
  codes_ = codes;
  entries_ = {};
  defined_ = codes.forEach([&](unsigned code, int length, std::uint8_t symbol) {
    // A code of 4 bits leaves 7 spare, so it fills 128 entries. A number of size 3 then takes the
    // top 3 spare bits and the entry's length becomes 7. Codes longer than the lookup fill
    // nothing, and their length of 0 leads to findLong.
    const int spare = lookupBits - length, size = sizeOf(symbol);
    for (unsigned rest = 0; spare >= 0 && rest < 1u << spare; ++rest) {
      Entry& entry = entries_[code << spare | rest];
      entry = {static_cast<std::uint8_t>(length), symbol, 0};
      if (!withValues || size == 0 || size > spare) continue;
      entry.length = static_cast<std::uint8_t>(length + size);
      entry.value = static_cast<std::int16_t>(signedValue(rest >> (spare - size), size));
    }
  });
  return defined_;
}

HuffmanTable::Entry HuffmanTable::findLong(unsigned next16) const {
  unsigned firstCode = 0, firstSymbol = 0;
  for (int length = 1; length <= 16 && defined_; ++length) {
    // Codes of one length are consecutive, so the distance from the first gives the symbol. A
    // prefix below the first code wraps round to a huge number and fails the test.
    const unsigned count = codes_.counts[length - 1], place = (next16 >> (16 - length)) - firstCode;
    if (place < count)
      return {static_cast<std::uint8_t>(length), codes_.symbols[firstSymbol + place], 0};
    firstCode = (firstCode + count) * 2;
    firstSymbol += count;
  }
  return {};
}

bool decodeBlock(BitReader& bits, BlockCoding& coding, CoefficientBlock& out) {
  Dequantiser store(*coding.quantisers, out);
  const int end = readBlock(bits, coding, store);
  // The end is 1 only when the end code comes straight after DC.
  out.isFlat = end == 1;
  return end > 0 && store.allFit();
}

bool skipBlock(BitReader& bits, BlockCoding& coding) {
  return readBlock(bits, coding, [](int, int) {}) > 0;
}

// ---- Progressive images

bool ProgressiveScan::decodeBlock(BitReader& bits, BlockCoding& coding, StoredBlock& block) {
  if (first > 0)
    return refines ? refineAc(bits, *coding.ac, block) : beginAc(bits, *coding.ac, block);
  if (refines) {
    // DC refinement has no Huffman codes, just one bit a block. OR suits negative numbers too: -6
    // with a 1 at shift 0 becomes -5.
    block[0] = static_cast<std::int16_t>(block[0] | bits.bit() << shift);
    return true;
  }
  if (!readDc(bits, coding)) return false;
  block[0] = static_cast<std::int16_t>(coding.predictor << shift);
  return true;
}

/// The block at hand is the first of them.
void ProgressiveScan::readRunOfBlocks(BitReader& bits, int size) {
  // Size 3 and the bits 101 mean 8 + 5 = 13 blocks; size 0 means this one alone.
  blocksWithoutNews = (1 << size) + (size ? static_cast<int>(bits.take(size)) : 0);
}

bool ProgressiveScan::beginAc(BitReader& bits, const HuffmanTable& table, StoredBlock& block) {
  for (int k = first; k <= last && blocksWithoutNews == 0; ++k) {
    const HuffmanTable::Entry entry = readSymbol(bits, table);
    if (entry.length == 0) return false;
    if (entry.value == 0 && entry.symbol != sixteenZeros) {
      readRunOfBlocks(bits, runOf(entry.symbol));
      break;
    }
    k += runOf(entry.symbol);
    if (k > 63) return false;
    if (entry.value != 0) block[k] = static_cast<std::int16_t>(entry.value << shift);
  }
  // The count outlives the call, so the next blocks skip the loop until it is used up.
  if (blocksWithoutNews > 0) --blocksWithoutNews;
  return true;
}

/// Answers the place of the zero behind so many others. What isn't zero on the way gets its bit.
int ProgressiveScan::passZeros(BitReader& bits, StoredBlock& block, int from, int zeros) const {
  const int bit = 1 << shift;
  for (; from <= last; ++from) {
    const int value = block[from];
    // Stops at a zero with the wanted number of zeros before it. With zeros = 2, the values 0, 4,
    // 0, 0 end at the last, and the 4 has used up one bit on the way.
    if (value == 0 && zeros-- == 0) break;
    // The bit must be taken before the value is tested, or the reader would fall out of step.
    // Corrections lead away from 0: 4 becomes 5, -4 becomes -5.
    if (value != 0 && bits.bit() && (value & bit) == 0)
      block[from] = static_cast<std::int16_t>(value < 0 ? value - bit : value + bit);
  }
  return from;
}

bool ProgressiveScan::refineAc(BitReader& bits, const HuffmanTable& table, StoredBlock& block) {
  int k = first;
  for (; k <= last && blocksWithoutNews == 0; ++k) {
    const HuffmanTable::Entry entry = readSymbol(bits, table);
    if (entry.length == 0 || sizeOf(entry.symbol) > 1) return false;
    if (entry.value == 0 && entry.symbol != sixteenZeros) {
      readRunOfBlocks(bits, runOf(entry.symbol));
      break;
    }
    // The sign of the new coefficient was read with its symbol, ahead of the correction bits that
    // passZeros takes.
    k = passZeros(bits, block, k, runOf(entry.symbol));
    if (entry.value == 0) continue;
    if (k > 63) return false;
    block[k] = static_cast<std::int16_t>(entry.value << shift);
  }
  if (blocksWithoutNews > 0) {
    // Blocks without new coefficients still have correction bits for the old ones. No band has 64
    // zeros to pass, so this runs to its end.
    passZeros(bits, block, k, 64);
    --blocksWithoutNews;
  }
  return true;
}

bool dequantise(const StoredBlock& block, const Quantisers& quantisers, CoefficientBlock& out) {
  Dequantiser store(quantisers, out);
  // Zeros can be left out because the Dequantiser has cleared the block.
  for (int k = 0; k < 64; ++k)
    if (block[k] != 0) store(k, block[k]);
  out.isFlat = false;
  return store.allFit();
}

}  // namespace lumenfold::jpeg
