/*
 * Reads, writes, fills and inverts runs of words in pixel memory whose format is hidden behind a
 * table of routines, picked when the rows are made. A run is first split by `insidePart`: words
 * wholly in the memory are handled in bulk, the others byte by byte with a bounds check. Rows made
 * from a window description hand this work to the window functions instead. Copied rows lie in
 * ordinary memory in either case, and the caller's vector owns their bytes.
 */
#include "blit/pixels/pixel_rows.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <cwchar>

#include "blit/engine_context.h"
#include "blit/pixels/pixel_layouts.h"
#include "drawing/screen/window_pixels.h"

namespace lumenfold {
namespace {

// Formats whose words are 4 bytes: from the native word in memory to the canonical one and back.
template <typename Layout>
struct Reordered {
  static constexpr std::uint32_t canonical(std::uint32_t word) { return Layout::decode(word); }
  static constexpr std::uint32_t memory(std::uint32_t word) { return Layout::encode(word); }
  static constexpr std::uint32_t mask(std::uint32_t word) { return memory(word); }
};
using BigEndian = Reordered<LayoutArgb>;  // of any depth
using BlueFirst = Reordered<LayoutBgra>;  // canonical as it lies

// The processor loads the left pixel into the low half. Pixels 0x7C00 and 0x001F load as
// 0x001F7C00 and become 0x7C00001F; the exchange is its own inverse.
struct Little555 {
  static constexpr std::uint32_t canonical(std::uint32_t word) { return withHalvesExchanged(word); }
  static constexpr std::uint32_t memory(std::uint32_t word) { return withHalvesExchanged(word); }
  static constexpr std::uint32_t mask(std::uint32_t word) { return memory(word); }
};

/// Lies in memory as the format of 5-5-5 does.
template <typename Format555>
struct SixBitGreen : Format555 {
  // Full green 0x07E0 becomes 0x03E0 here, and `memory` makes 0x07E0 of it again. `mask` is
  // inherited and leaves out the 5-6-5 step: a pixel masked whole, 0xFFFF, stays whole.
  static constexpr std::uint32_t canonical(std::uint32_t word) {
    return from565(Format555::canonical(word));
  }
  static constexpr std::uint32_t memory(std::uint32_t word) {
    return Format555::memory(to565(word));
  }
};

template <typename Format>
void readWords(const std::uint8_t* from, std::size_t count, std::uint32_t* words) {
  if constexpr (std::is_same_v<Format, BlueFirst>) {
    std::memcpy(words, from, 4 * count);
    return;
  }
  for (std::size_t i = 0; i < count; ++i) {
    std::uint32_t word;
    std::memcpy(&word, from + 4 * i, 4);
    words[i] = Format::canonical(word);
  }
}

template <typename Format>
void writeWords(std::uint8_t* to, std::size_t count, const std::uint32_t* words) {
  if constexpr (std::is_same_v<Format, BlueFirst>) {
    std::memcpy(to, words, 4 * count);
    return;
  }
  for (std::size_t i = 0; i < count; ++i) {
    const std::uint32_t word = Format::memory(words[i]);
    std::memcpy(to + 4 * i, &word, 4);
  }
}

template <typename Format>
constexpr PixelFormatRoutines wholeWords{4, readWords<Format>, writeWords<Format>, Format::mask};

/// Packed pixels of 3 bytes.
template <typename Layout>
void readTriples(const std::uint8_t* from, std::size_t count, std::uint32_t* words) {
  for (std::size_t i = 0; i < count; ++i, from += 3) words[i] = Layout::colorAt(from);
}

template <typename Layout>
void writeTriples(std::uint8_t* to, std::size_t count, const std::uint32_t* words) {
  for (std::size_t i = 0; i < count; ++i, to += 3) {
    to[Layout::redByte] = static_cast<std::uint8_t>(words[i] >> 16);
    to[1] = static_cast<std::uint8_t>(words[i] >> 8);
    to[Layout::blueByte] = static_cast<std::uint8_t>(words[i]);
  }
}

template <typename Layout>
constexpr PixelFormatRoutines triples{3, readTriples<Layout>, writeTriples<Layout>,
                                      BlueFirst::mask};

// A format counts only together with its pixel size: packed pixels of 24 bits come with size 32,
// and whatever is not named, indexed depths included, is taken as big-endian. Each table exists
// once, which lets `sameFormat` compare addresses.
const PixelFormatRoutines* routinesFor(FourCharacterCode format, int pixelSize) {
  if (pixelSize == 16) {
    if (format == pixelFormat::little555) return &wholeWords<Little555>;
    if (format == pixelFormat::little565) return &wholeWords<SixBitGreen<Little555>>;
    if (format == pixelFormat::big565) return &wholeWords<SixBitGreen<BigEndian>>;
  } else if (pixelSize == 32) {
    if (format == pixelFormat::bgra) return &wholeWords<BlueFirst>;
    if (format == pixelFormat::abgr) return &wholeWords<Reordered<LayoutAbgr>>;
    if (format == pixelFormat::rgba) return &wholeWords<Reordered<LayoutRgba>>;
    if (format == 24) return &triples<LayoutRgb>;
    if (format == pixelFormat::bgr24) return &triples<LayoutBgr>;
  }
  return &wholeWords<BigEndian>;
}

}  // namespace

// Without a base the size is 0, so every byte counts as outside and none is touched.
PixelRows::PixelRows(std::uint8_t* base, std::ptrdiff_t rowBytes, std::ptrdiff_t byteCount,
                     FourCharacterCode format, int pixelSize)
    : base_(base),
      rowBytes_(rowBytes),
      size_(base ? std::max<std::ptrdiff_t>(byteCount, 0) : 0),
      routines_(routinesFor(format, pixelSize)) {}

// Only the address of the description is kept. Big-endian is the format in which `copyWindowRows`
// stores its copy, and its 4 bytes per word serve `byteOffset`.
PixelRows::PixelRows(const PixelMapDescriptor& window)
    : routines_(&wholeWords<BigEndian>), window_(&window) {}

/// Of a run of words: the offset of its first byte, and which words lie wholly in the memory.
struct PixelRows::Part {
  std::ptrdiff_t offset;
  // Words from `first` up to, but not including, `last` are whole. As first <= last <= count, the
  // edge loops on both sides never handle a word twice.
  std::size_t first, last;
};

PixelRows::Part PixelRows::insidePart(int row, int word, std::size_t count) const {
  const int unit = routines_->bytesPerWord;
  const std::ptrdiff_t offset = row * rowBytes_ + std::ptrdiff_t{word} * unit;
  const auto words = static_cast<std::ptrdiff_t>(count);
  if (offset >= 0 && offset + words * unit <= size_) return {offset, 0, count};
  // Rounded up to the first word that starts inside. With offset -6, five words of 4 bytes and 13
  // bytes of memory, `first` is (3 + 6) / 4 = 2 and `last` is 19 / 4 = 4: words 0, 1 and 4 are
  // left to the edge code.
  const std::ptrdiff_t first = offset >= 0 ? 0 : std::min((unit - 1 - offset) / unit, words);
  const std::ptrdiff_t room = size_ - offset;
  // A run that starts behind the end gets an empty middle part, and all its words count as edges.
  const std::ptrdiff_t last = room <= 0 ? first : std::clamp(room / unit, first, words);
  return {offset, static_cast<std::size_t>(first), static_cast<std::size_t>(last)};
}

void PixelRows::read(int row, int word, std::size_t count, std::uint32_t* words) const {
  if (window_) return readWindowWords(*window_, row, word, count, words);
  const Part part = insidePart(row, word, count);
  const int unit = routines_->bytesPerWord;
  const auto readEdge = [&](std::size_t i) {  // a word that lies partly outside, or wholly
    std::uint8_t bytes[4] = {};
    const std::ptrdiff_t at = part.offset + static_cast<std::ptrdiff_t>(i) * unit;
    // Four bytes are gathered even for words of 3; their reader ignores the last one.
    for (int k = 0; k < 4; ++k)
      if (at + k >= 0 && at + k < size_) bytes[k] = base_[at + k];
    routines_->read(bytes, 1, words + i);
  };
  for (std::size_t i = 0; i < part.first; ++i) readEdge(i);
  if (part.first < part.last) {
    routines_->read(base_ + part.offset + static_cast<std::ptrdiff_t>(part.first) * unit,
                    part.last - part.first, words + part.first);
  }
  for (std::size_t i = part.last; i < count; ++i) readEdge(i);
}

std::uint32_t PixelRows::read(int row, int word) const {
  std::uint32_t value;
  read(row, word, 1, &value);
  return value;
}

void PixelRows::write(int row, int word, std::size_t count, const std::uint32_t* words) const {
  if (window_) return writeWindowWords(*window_, row, word, count, words);
  const Part part = insidePart(row, word, count);
  const int unit = routines_->bytesPerWord;
  // The masked form checks each byte, so a word across the border is stored as far as it lies
  // inside.
  for (std::size_t i = 0; i < part.first; ++i)
    write(row, word + static_cast<int>(i), words[i], ~0u);
  if (part.first < part.last) {
    routines_->write(base_ + part.offset + static_cast<std::ptrdiff_t>(part.first) * unit,
                     part.last - part.first, words + part.first);
  }
  for (std::size_t i = part.last; i < count; ++i)
    write(row, word + static_cast<int>(i), words[i], ~0u);
}

void PixelRows::write(int row, int word, std::uint32_t value, std::uint32_t mask) const {
  if (window_) return writeWindowWord(*window_, row, word, value, mask);
  const int unit = routines_->bytesPerWord;
  const std::ptrdiff_t at = row * rowBytes_ + std::ptrdiff_t{word} * unit;
  std::uint8_t bytes[4] = {};
  // Value and mask are both brought into memory order, so that they can be merged byte by byte.
  routines_->write(bytes, 1, &value);
  const std::uint32_t maskWord = routines_->maskInMemory(mask);
  std::uint8_t maskBytes[4];
  std::memcpy(maskBytes, &maskWord, 4);
  for (int k = 0; k < unit; ++k) {
    if (at + k < 0 || at + k >= size_ || maskBytes[k] == 0) continue;
    std::uint8_t& byte = base_[at + k];
    // With mask 0x0F, an old byte 0xAB and a new 0x5C give 0xAC.
    byte = static_cast<std::uint8_t>((byte & ~maskBytes[k]) | (bytes[k] & maskBytes[k]));
  }
}

void PixelRows::fill(int row, int word, std::size_t count, std::uint32_t value) const {
  if (window_) return fillWindowWords(*window_, row, word, count, value);
  const Part part = insidePart(row, word, count);
  const auto unit = static_cast<std::size_t>(routines_->bytesPerWord);
  for (std::size_t i = 0; i < part.first; ++i) write(row, word + static_cast<int>(i), value, ~0u);
  if (part.first < part.last) {
    std::uint8_t* const to = base_ + part.offset + static_cast<std::ptrdiff_t>(part.first * unit);
    const std::size_t size = (part.last - part.first) * unit;
    // Only this first word is converted; the rest of the run repeats its bytes.
    routines_->write(to, 1, &value);
    if (unit == sizeof(wchar_t) && reinterpret_cast<std::uintptr_t>(to) % alignof(wchar_t) == 0) {
      // The C library's own vector code: as fast as clearing memory
      wchar_t inMemory;
      std::memcpy(&inMemory, to, unit);
      std::wmemset(reinterpret_cast<wchar_t*>(to), inMemory, size / unit);
    } else {
      // The filled part doubles each time, so source and target never overlap: 21 bytes of 3-byte
      // words take copies of 3, 6 and 9.
      for (std::size_t done = unit; done < size; done *= 2)
        std::memcpy(to + done, to, std::min(done, size - done));
    }
  }
  for (std::size_t i = part.last; i < count; ++i)
    write(row, word + static_cast<int>(i), value, ~0u);
}

void PixelRows::invert(int row, int word, std::size_t count, std::uint32_t bits) const {
  if (window_) return invertWindowWords(*window_, row, word, count, bits);
  const Part part = insidePart(row, word, count);
  const int unit = routines_->bytesPerWord;
  std::uint8_t inverted[4] = {};
  // Converted as a value, not as a mask: in 5-6-5, bits 0x03E0 then flip all six bits of green.
  routines_->write(inverted, 1, &bits);
  const auto invertBytes = [&](std::size_t i, std::size_t end) {
    for (; i < end; ++i) {
      for (int k = 0; k < unit; ++k) {
        const std::ptrdiff_t at = part.offset + static_cast<std::ptrdiff_t>(i) * unit + k;
        if (at >= 0 && at < size_) base_[at] ^= inverted[k];
      }
    }
  };
  // Words of 3 bytes don't fit the 32-bit loop below. The byte loop checks bounds itself and needs
  // no split.
  if (unit != 4) return invertBytes(0, count);
  invertBytes(0, part.first);
  std::uint32_t memoryBits;
  std::memcpy(&memoryBits, inverted, 4);
  std::uint8_t* const words = base_ + part.offset;
  for (std::size_t i = part.first; i < part.last; ++i) {
    std::uint32_t value;
    std::memcpy(&value, words + 4 * i, 4);
    value ^= memoryBits;
    std::memcpy(words + 4 * i, &value, 4);
  }
  invertBytes(part.last, count);
}

PixelRows PixelRows::copyRows(int first, int end, std::vector<std::uint8_t>& memory) const {
  if (window_) return copyWindowRows(first, end, memory);
  const auto offsetOf = [this](int row) {
    return std::clamp<std::ptrdiff_t>(row * rowBytes_, 0, size_);
  };
  // Rows beyond the memory are cut off, and an end before the first row gives an empty copy.
  memory.assign(base_ + offsetOf(first), base_ + std::max(offsetOf(first), offsetOf(end)));
  // Stride and routines carry over, so the copy counts as the same format. It points into
  // `memory`, which must outlive it and not be resized.
  PixelRows copy = *this;
  copy.base_ = memory.data();
  copy.size_ = std::ssize(memory);
  return copy;
}

PixelRows PixelRows::copyWindowRows(int first, int end, std::vector<std::uint8_t>& memory) const {
  // Rows are stored without padding, in whole words from the grid's left column: 10 pixels of 8
  // bits are 80 bits and take 3 words. `end` must not be less than `first`, or the byte count
  // turns negative.
  std::vector<std::uint32_t> words(
      static_cast<std::size_t>(window_->grid().wordsEnd(window_->bounds.right)));
  const auto rowBytes = std::ssize(words) * 4, byteCount = rowBytes * (end - first);
  memory.resize(static_cast<std::size_t>(byteCount));
  PixelRows copy = *this;
  // Must be cleared before the loop, or `copy.write` would go to the window.
  copy.window_ = nullptr;
  copy.base_ = memory.data();
  copy.rowBytes_ = rowBytes;
  copy.size_ = byteCount;
  for (int row = first; row < end; ++row) {
    read(row, 0, words.size(), words.data());
    copy.write(row - first, 0, words.size(), words.data());
  }
  return copy;
}

std::uint8_t* PixelRows::bytes(int row, int fromBit, int toBit) const {
  // Window rows have a size of 0, so for them a span of at least one byte answers null.
  const std::ptrdiff_t from = row * rowBytes_ + byteOffset(fromBit);
  const std::ptrdiff_t to = row * rowBytes_ + byteOffset(toBit);
  return from < 0 || to > size_ ? nullptr : base_ + from;
}

}  // namespace lumenfold
