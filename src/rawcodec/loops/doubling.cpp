// Exact doubling. Of source pixels A B over C D, A makes
//
//   A           (A + B)/2
//   (A + C)/2   (A + D)/2
//
// and those of the last column and the last row are repeated. Into 16 bits, when the first pixel
// lies in the middle of a 32-bit word, it stands alone and all others move one column to the left.
#include "blit/pixels/pixel_layouts.h"
#include "rawcodec/loops/walks.h"

namespace lumenfold::raw {
namespace {

// The sum of two numbers is twice their common bits plus their differing bits, so this halves
// without overflow and rounds down: 5 and 8 give 0 + 13/2 = 6. The mask removes the bit that the
// shift moves from one byte into the top of the byte below.
constexpr std::uint32_t AveragePixels32(std::uint32_t a, std::uint32_t b) {
  return (a & b) + ((a ^ b) >> 1 & 0x7F7F7F7F);
}
// The same for 5-bit components: 0x3DEF clears the top bit of each. Bit 15 is always clear in an
// average, while a pixel that is merely repeated keeps its own.
constexpr std::uint16_t averagePixels555(std::uint16_t a, std::uint16_t b) {
  return static_cast<std::uint16_t>((a & b & rgbBits555) + ((a ^ b) >> 1 & 0x3DEF));
}

/// Runs of working pixels. `own` is `here` with its dither, if there is one.
struct BlockRows {
  const std::uint8_t *own, *here, *below;
  std::uint8_t *upper, *lower;
};

// Makes `count` blocks, of which the first `averaged` mix in their neighbours. For these, `here`
// and `below` must hold one pixel more than `averaged`; with none averaged, `below` isn't read and
// may be null.
template <typename Working, Working Average(Working, Working)>
void makeBlocks(const BlockRows& rows, int averaged, int count) {
  constexpr int size = sizeof(Working);
  const std::uint8_t* __restrict own = rows.own;
  const std::uint8_t* __restrict here = rows.here;
  const std::uint8_t* __restrict below = rows.below;
  std::uint8_t* __restrict upper = rows.upper;
  std::uint8_t* __restrict lower = rows.lower;
  for (int i = 0; i < averaged; ++i) {
    const auto pixel = loadPixel<Working>(own + size * i);
    storePixel(upper + size * 2 * i, pixel);
    storePixel(upper + size * (2 * i + 1),
               Average(pixel, loadPixel<Working>(here + size * (i + 1))));
  }
  for (int i = 0; i < averaged; ++i) {
    const auto pixel = loadPixel<Working>(own + size * i);
    storePixel(lower + size * 2 * i, Average(pixel, loadPixel<Working>(below + size * i)));
    storePixel(lower + size * (2 * i + 1),
               Average(pixel, loadPixel<Working>(below + size * (i + 1))));
  }
  // `i` counts destination pixels, so i / 2 names the source pixel. These come from `here` because
  // the dithered run ends with the averaged pixels.
  for (int i = 2 * averaged; i < 2 * count; ++i) {
    const auto pixel = loadPixel<Working>(here + size * (i / 2));
    storePixel(upper + size * i, pixel);
    storePixel(lower + size * i, pixel);
  }
}

class Doubler {
 public:
  Doubler(const PixelTransferLoop& loop, const BlitParameterBlock& block)
      : loop_(loop), block_(block), drawn_(drawnArea(loop, block)) {}

  void draw() {
    for (int y = 0; y < rows_; ++y) {
      if (2 * y + 1 >= drawn_.top && 2 * y < drawn_.bottom) drawRowPair(y);
      // The dither runs on from row to row, and skips by its own value at each row's end.
      ditherPlace_ += static_cast<unsigned>(std::max(columns_ - 1 - shift_, 0));
      // Both steps happen for undrawn rows too, so clipping doesn't move the pattern. With 9
      // columns and no shift, place 0 advances by 8 to 12 through the matrix value 4, and the next
      // row starts there.
      ditherPlace_ += static_cast<unsigned>(Dither16Matrix[ditherPlace_ % 16]);
    }
  }

 private:
  // Each source pixel makes two, so 512 blocks fill a row buffer of 1024 pixels exactly.
  static constexpr int blocksInRun = longestRun / 2;

  void drawRowPair(int y) {
    for (int x = shift_; x < columns_; x += blocksInRun)
      drawBlocks(x, y, std::min(blocksInRun, columns_ - x));
    if (shift_ != 0) drawLonePixels(y);
  }

  void drawBlocks(int x, int y, int count) {
    const Conversion& conversion = loop_.conversion;
    // The last row has nothing below and the last column nothing to its right, so neither is
    // averaged.
    const int averaged = y + 1 < rows_ ? std::min(count, columns_ - 1 - x) : 0;
    const Area blocks{2 * y, 2 * x - shift_, 2 * y + 2, 2 * (x + count) - shift_};
    // makeBlocks writes whole blocks without clipping, so it may write to the destination only
    // when all of them are to be drawn, no mask hides any, and working pixels need no further
    // change.
    const bool inPlace = !conversion.write && !loop_.masked && (blocks & drawn_) == blocks;
    BlockRows rows{.upper = inPlace ? destinationAt(loop_, block_, blocks.left, blocks.top)
                                    : upper_.data()};
    rows.lower = inPlace ? rows.upper + block_.dstRowBytes : lower_.data();
    // The last averaged pixel needs its right neighbour, even from the next run. Of 1000 columns,
    // the first run makes 512 blocks from 513 pixels, the second 488 blocks from 488.
    rows.own = rows.here = readRun(x, y, std::max(count, averaged + 1), here_);
    if (averaged > 0) rows.below = readRun(x, y + 1, averaged + 1, below_);
    if (conversion.addsDither) rows.own = dithered(rows.here, x, averaged);
    if (conversion.workingSize == 4) {
      makeBlocks<std::uint32_t, AveragePixels32>(rows, averaged, count);
    } else {
      makeBlocks<std::uint16_t, averagePixels555>(rows, averaged, count);
    }
    if (inPlace) return;
    writeRun(rows.upper, blocks.left, blocks.top, blocks.width());
    writeRun(rows.lower, blocks.left, blocks.top + 1, blocks.width());
  }

  /// The first and the last column of a shifted band.
  void drawLonePixels(int y) {
    // With 3 columns and a shift, source pixel 0 fills column 0, pixels 1 and 2 fill columns 1 to
    // 4, and pixel 2 is repeated in column 5.
    const std::uint8_t* last = readRun(columns_ - 1, y, 1, here_);
    constexpr std::uint32_t noDither = 0;
    for (const int row : {2 * y, 2 * y + 1}) {
      writeRun(last, 2 * columns_ - 1, row, 1);
      forEachShownSpan(loop_, block_, drawn_ & Area{row, 0, row + 1, 1}, [&](int x, int count) {
        loop_.conversion(sourceAt(loop_, block_, 0, y), destinationAt(loop_, block_, x, row), count,
                         block_.colors, &noDither);
      });
    }
  }

  const std::uint8_t* readRun(int x, int y, int count, RunBuffer& buffer) const {
    return loop_.conversion.toWorking(sourceAt(loop_, block_, x, y), count, block_.colors, buffer);
  }

  // One matrix value goes to each source pixel, not to each destination pixel. Counting from
  // `shift_` lets the pattern continue from one run of blocks to the next.
  const std::uint8_t* dithered(const std::uint8_t* run, int x, int count) {
    std::array<std::uint32_t, blocksInRun> words;
    for (int i = 0; i < count; ++i)
      words[i] = matrixWord(ditherPlace_ + static_cast<unsigned>(x - shift_ + i));
    addDither(run, own_.data(), count, words.data());
    return own_.data();
  }

  void writeRun(const std::uint8_t* run, int x, int y, int count) const {
    const Area part = drawn_ & Area{y, x, y + 1, x + count};
    forEachShownSpan(loop_, block_, part, [&](int column, int width) {
      // The run starts at column `x` but a shown span may start later: a span at column 14 of a
      // run from 10 skips four working pixels.
      loop_.conversion.fromWorking(run + (column - x) * loop_.conversion.workingSize,
                                   destinationAt(loop_, block_, column, y), width, block_.colors);
    });
  }

  const PixelTransferLoop& loop_;
  const BlitParameterBlock& block_;
  const Area drawn_;
  // These initialisers read `loop_` and `block_`, so they must stay declared after them.
  const int columns_ = block_.width / 2, rows_ = block_.height / 2;  // of the source
  const int shift_ = loop_.conversion.destinationSize == 2 &&
                     (reinterpret_cast<std::uintptr_t>(block_.dstBaseAddr) & 2) != 0;
  unsigned ditherPlace_ = 0;
  // The five buffers take 20 KB, and walkDoubling makes the Doubler on the stack.
  alignas(16) RunBuffer here_, below_, own_, upper_, lower_;
};

}  // namespace

void walkDoubling(const PixelTransferLoop& loop, const BlitParameterBlock& block) {
  const Area source{0, 0, block.height / 2, block.width / 2};
  const bool hasBlocks = !source.empty();
  // The Doubler reads every source pixel without clipping, so the whole source must be readable.
  // It also writes through fromWorking, which has no dither to pick an index with, so 8-bit
  // destinations go the other way.
  if (hasBlocks && loop.conversion.destinationSize > 1 && (source & block.readable) == source)
    return Doubler(loop, block).draw();

  // The copy advances half a source pixel for each destination pixel. An odd band is cut to whole
  // blocks: a width of 7 has 3 source columns, so only 6 columns stay writable.
  BlitParameterBlock repeated = block;
  repeated.stepRecord = {{0, fixedOne / 2}, {0, fixedOne / 2}};
  if (hasBlocks)
    repeated.writable = block.writable & Area{0, 0, 2 * source.bottom, 2 * source.right};
  walkBySteps(loop, repeated);
}

}  // namespace lumenfold::raw
