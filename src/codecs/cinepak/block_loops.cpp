/*
 * Draws a strip of Cinepak blocks by copying tiles that already have the pixel size and scale of
 * the destination. drawStrip picks a loop compiled for the pixel size, the scale and the kind of
 * strip; the loop asks a VectorReader for block after block, row by row, and copies one V1 tile or
 * four V4 tiles. Blocks outside the area are read all the same, because each position in the data
 * depends on what was read before. Where the data ends, drawing ends.
 */
#include "codecs/cinepak/block_loops.h"

namespace lumenfold::cinepak {
namespace {

enum class Block { skipped, v1, v4, missing };

/// Flag bits and indices, in the order in which they are interleaved.
template <bool Inter>
class VectorReader {
 public:
  explicit VectorReader(const StripBlocks& strip)
      : next_(strip.vectors.data()),
        end_(next_ + strip.vectors.size()),
        flagsLeft_(strip.vectorsId == v1VectorsId ? ~0u : 0) {}

  /// The next block; its indices stay valid.
  Block read(const std::uint8_t*& indices) {
    // In an inter strip a first flag says whether the block is coded at all, a second whether it
    // is V4. haveFlag is asked before each, since the two may fall into different words: the first
    // can be the last of 32, and the next word then follows directly in the data.
    if constexpr (Inter) {
      if (!haveFlag()) return Block::missing;
      if (!takeFlag()) return Block::skipped;
    }
    if (!haveFlag()) return Block::missing;
    const bool v4 = takeFlag();
    const int count = v4 ? 4 : 1;
    if (end_ - next_ < count) return Block::missing;
    indices = next_;
    next_ += count;
    return v4 ? Block::v4 : Block::v1;
  }

 private:
  bool haveFlag() {
    if (flagsLeft_ != 0) return true;
    if (end_ - next_ < 4) return false;
    flags_ = loadBigEndian<std::uint32_t>(next_);
    next_ += 4;
    flagsLeft_ = 32;
    return true;
  }
  bool takeFlag() {
    const bool set = flags_ >> 31;
    flags_ <<= 1;
    --flagsLeft_;
    return set;
  }

  const std::uint8_t *next_, *end_;
  std::uint32_t flags_ = 0;
  std::uint32_t flagsLeft_;  // a strip of V1 blocks alone has more clear flags than any has blocks
};

template <int PixelBytes, int Side>
inline void copyTile(std::uint8_t* to, std::ptrdiff_t rowBytes, const std::uint8_t* tiles,
                     std::size_t index) {
  // Tiles lie one after another with their rows packed: for side 2 and 4 bytes a pixel, tile 3
  // starts at 3 * 2 * 8 = 48.
  constexpr std::size_t tileRow = Side * PixelBytes;
  for (int y = 0; y < Side; ++y)
    std::memcpy(to + y * rowBytes, tiles + (index * Side + y) * tileRow, tileRow);
}

template <int PixelBytes, Scale S>
inline void drawV4Block(std::uint8_t* to, std::ptrdiff_t rowBytes, const std::uint8_t* tiles,
                        const std::uint8_t* indices) {
  constexpr int side = scaled(blockSide, S) / 2;
  const std::size_t chosen[4] = {indices[0], indices[1], indices[2], indices[3]};
#pragma GCC unroll 4
  for (int quarter = 0; quarter < 4; ++quarter) {
    std::uint8_t* corner = to + quarter / 2 * side * rowBytes + quarter % 2 * side * PixelBytes;
    // At half scale each codebook entry has four tiles, one for each quarter: entry 5 in quarter 2
    // is tile 22.
    const std::size_t index = S == Scale::halved ? 4 * chosen[quarter] + quarter : chosen[quarter];
    copyTile<PixelBytes, side>(corner, rowBytes, tiles, index);
  }
}

/// Where its jumps lie within the processor's lines of 64 bytes decides over a sixth of its time.
template <int PixelBytes, Scale S, bool Inter>
[[gnu::aligned(64)]] void drawBlocks(const StripBlocks& strip, const StripCodebooks& books,
                                     const PixelArea& area) {
  constexpr int side = scaled(blockSide, S);
  // Copies: a stored byte could be any of them, for all that the compiler knows.
  const std::uint8_t *v1Tiles = books.v1.tiles(), *v4Tiles = books.v4.tiles();
  const std::ptrdiff_t rowBytes = area.rowBytes;
  const int left = strip.left, right = left + strip.columns * side;

  VectorReader<Inter> reader(strip);
  for (int row = 0; row < strip.rows; ++row) {
    const int y = strip.top + row * side;
    // A block that would cross the lower edge isn't drawn, and the rows after it lie lower still.
    if (y + side > area.height) return;
    std::uint8_t* line = area.row(std::max(y, 0));
    // The number of valid left edges: a width of 10 and a side of 4 leave 7, from 0 to 6. Above
    // the area there are none, and the line clamped to row 0 goes unused. A negative x becomes a
    // huge unsigned number below and fails the same test.
    const unsigned places = y < 0 ? 0 : std::max(area.width - side + 1, 0);
    for (int x = left; x < right; x += side) {
      const std::uint8_t* indices = nullptr;
      const Block block = reader.read(indices);
      if (block == Block::missing) return;
      if (block == Block::skipped || static_cast<unsigned>(x) >= places) continue;
      if (block == Block::v4) {
        drawV4Block<PixelBytes, S>(line + x * PixelBytes, rowBytes, v4Tiles, indices);
      } else {
        copyTile<PixelBytes, side>(line + x * PixelBytes, rowBytes, v1Tiles, *indices);
      }
    }
  }
}

using BlockLoop = void (*)(const StripBlocks&, const StripCodebooks&, const PixelArea&);

// The order has to follow the numeric values of Scale, by which drawStrip indexes.
template <int PixelBytes, bool Inter>
constexpr BlockLoop loopsByScale[] = {drawBlocks<PixelBytes, Scale::same, Inter>,
                                      drawBlocks<PixelBytes, Scale::doubled, Inter>,
                                      drawBlocks<PixelBytes, Scale::halved, Inter>};

template <bool Inter>
constexpr const BlockLoop* loopsByPixelSize[] = {loopsByScale<1, Inter>, loopsByScale<2, Inter>,
                                                 loopsByScale<3, Inter>, loopsByScale<4, Inter>};

}  // namespace

// The format must have 1 to 4 bytes a pixel, as the table starts at 1 and isn't checked. Only
// interVectorsId selects the loops that read skip flags.
void drawStrip(const StripBlocks& strip, const StripCodebooks& books, const PixelStyle& style,
               const PixelArea& area) {
  const auto& loops =
      strip.vectorsId == interVectorsId ? loopsByPixelSize<true> : loopsByPixelSize<false>;
  loops[bytesPerPixel(style.format) - 1][static_cast<int>(style.blockScale())](strip, books, area);
}

}  // namespace lumenfold::cinepak
