// Pixel memory of any format as rows of canonical words: 32 bits, the leftmost pixel on top.
// Pixels of 16 bits are x-5-5-5, those of 24 and 32 bits x-8-8-8, red first.
#pragma once

#include <lumenfold/pixel_maps.h>

#include <cstddef>
#include <span>
#include <vector>

namespace lumenfold {

struct PixelMapDescriptor;

/// Where the pixels of a row begin and how wide they are: turns columns into words.
struct WordGrid {
  int left;        // column of the row's first pixel
  int depthShift;  // log2 of a pixel's bits

  int bitOf(int column) const { return (column - left) << depthShift; }
  int wordOf(int column) const { return bitOf(column) >> 5; }
  /// The word behind the one that holds the pixel before this column.
  int wordsEnd(int column) const { return (bitOf(column) + 31) >> 5; }
};

/// How a format lies in memory. Every row routine handles whole words that lie in the memory.
struct PixelFormatRoutines {
  int bytesPerWord;  // 3 for packed pixels of 24 bits, which have a word each
  void (*read)(const std::uint8_t* from, std::size_t count, std::uint32_t* words);
  void (*write)(std::uint8_t* to, std::size_t count, const std::uint32_t* words);
  std::uint32_t (*maskInMemory)(std::uint32_t mask);
};

/// Rows are counted from the first one, words from the row's beginning; both may lie outside.
/// Nothing outside the pixel memory is ever touched: its bytes read as 0 and keep what they hold.
class PixelRows {
 public:
  PixelRows() = default;
  PixelRows(std::uint8_t* base, std::ptrdiff_t rowBytes, std::ptrdiff_t byteCount,
            FourCharacterCode format, int pixelSize);

  /// Pixels that only the window system reaches; the description must outlive the rows.
  explicit PixelRows(const PixelMapDescriptor& window);

  void read(int row, int word, std::size_t count, std::uint32_t* words) const;
  std::uint32_t read(int row, int word) const;
  void write(int row, int word, std::size_t count, const std::uint32_t* words) const;
  /// Changes only the bits that the mask has set.
  void write(int row, int word, std::uint32_t value, std::uint32_t mask) const;
  /// Fills whole words with one value.
  void fill(int row, int word, std::size_t count, std::uint32_t value) const;
  /// Inverts the same bits of every word. Doing it twice changes nothing, whatever the format.
  void invert(int row, int word, std::size_t count, std::uint32_t bits) const;

  /// The bytes of a row's pixels from bit to bit, both on byte boundaries; null when one of them
  /// lies outside the memory.
  std::uint8_t* bytes(int row, int fromBit, int toBit) const;
  std::size_t byteCount(int bits) const { return static_cast<std::size_t>(byteOffset(bits)); }

  /// Whether a row's bits up to here are all of it: the next row then follows at once.
  bool isWholeRow(int bits) const { return byteOffset(bits) == rowBytes_; }

  /// Some of the rows as they are now, the first one as row 0; `memory` takes their bytes.
  PixelRows copyRows(int first, int end, std::vector<std::uint8_t>& memory) const;

  bool sameFormat(const PixelRows& other) const { return routines_ == other.routines_; }
  /// Whether some bytes belong to both. What only the window system reaches is one memory.
  bool sharesMemoryWith(const PixelRows& other) const {
    if (window_ || other.window_) return window_ && other.window_;
    return begin() < other.end() && other.begin() < end();
  }
  /// What lies further on in a memory has a higher one; the window system's counts by rows.
  std::intptr_t placeOf(int row, int bit) const {
    return window_ ? row
                   : reinterpret_cast<std::intptr_t>(base_) + row * rowBytes_ + byteOffset(bit);
  }
  const std::uint8_t* begin() const { return base_; }
  const std::uint8_t* end() const { return base_ + size_; }

 private:
  std::ptrdiff_t byteOffset(int bits) const {
    return std::ptrdiff_t{bits} * routines_->bytesPerWord / 32;
  }
  struct Part;
  Part insidePart(int row, int word, std::size_t count) const;
  PixelRows copyWindowRows(int first, int end, std::vector<std::uint8_t>& memory) const;

  std::uint8_t* base_ = nullptr;
  std::ptrdiff_t rowBytes_ = 0, size_ = 0;
  const PixelFormatRoutines* routines_ = nullptr;
  const PixelMapDescriptor* window_ = nullptr;
};

}  // namespace lumenfold
