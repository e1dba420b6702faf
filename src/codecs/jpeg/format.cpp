/*
 * Prepares the tables that coding needs, turning the standard's tables into Huffman codes and
 * quantisers for a quality, and folding the transforms' scale factors into quantisers.
 */
#include "codecs/jpeg/format.h"

#include <span>

namespace lumenfold::jpeg {
namespace {

HuffmanCodes codesOf(const std::uint8_t (&counts)[17], std::span<const std::uint8_t> symbols) {
  HuffmanCodes codes;
  std::copy_n(counts + 1, codes.counts.size(), codes.counts.begin());
  std::copy(symbols.begin(), symbols.end(), codes.symbols.begin());
  return codes;
}

}  // namespace

Quantisers scaledForTransform(const Quantisers& plain) {
  // 2^19 × √2, then 2^20 × cos(kπ/16)
  constexpr std::int64_t factors[8] = {741455, 1028428, 968758, 871859,
                                       741455, 582558,  401273, 204567};
  Quantisers scaled;
  for (std::size_t k = 0; k < 64; ++k) {
    // A DC quantiser of 16 becomes 181 and then 1024, 64 times as much.
    const std::int64_t byRow = (factors[zigZag[k] / 8] * plain[k] + 0x8000) >> 16;
    const std::int64_t byBoth = (byRow * (factors[zigZag[k] % 8] >> 1) + 0x8000) >> 16;
    // The limit keeps the product with any 16-bit coefficient within an int.
    scaled[k] = static_cast<std::uint16_t>(std::min<std::int64_t>(byBoth, 0x7FFF));
  }
  return scaled;
}

HuffmanCodes StandardTables::dcCodes(int index) const {
  return codesOf(dcCounts[index], dcSymbols);
}

HuffmanCodes StandardTables::acCodes(int index) const {
  return codesOf(acCounts[index], acSymbols[index]);
}

Quantisers StandardTables::quantisers(int index, int quality) const {
  Quantisers table;
  for (std::size_t k = 0; k < 64; ++k) {
    const std::size_t place = zigZag[k];
    const int base = index == 0                        ? luminance[place]
                     : place < sizeof chrominanceStart ? chrominanceStart[place]
                                                       : 99;
    // At quality 512 a base of 16 gives 16 * 256 / 512 + 1 = 9. Quality 0 would divide by zero, so
    // it has the finest values set directly.
    const int value = quality > 0 ? base * 256 / quality + 1 : k == 0 ? 2 : 1;
    table[k] = static_cast<std::uint16_t>(std::min(value, 255));
  }
  return table;
}

}  // namespace lumenfold::jpeg
