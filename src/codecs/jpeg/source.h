// The bytes of a stream, in memory or loaded piece by piece, and the bits of its entropy-coded
// data. Reading never leaves the data: behind its end come zeros, and `error` tells afterwards.
#pragma once

#include <lumenfold/errors.h>

#include <bit>
#include <functional>
#include <span>

#include "storage/byte_order.h"

namespace lumenfold::jpeg {

class Source {
 public:
  /// Makes so many bytes available at the address, which it may change; fewer where the data ends.
  /// False when it can't.
  using Loader = std::function<bool(const std::uint8_t*& data, std::size_t& count)>;

  Source() = default;
  /// Size 0 is unknown. With a loader it is the most that can be loaded at once.
  Source(const std::uint8_t* data, std::size_t size, Loader loader = {});

  /// What was loaded before counts as gone.
  void continueWith(Loader loader);

  int byte() {
    if (!hasMore()) fail();
    return error_ ? 0 : *cursor_++;
  }
  /// Of up to four bytes.
  std::uint32_t number(int bytes);

  /// The code of the next marker; anything before it is passed over.
  int nextMarker();

  std::uint64_t position() const { return start_ + static_cast<std::size_t>(cursor_ - window_); }
  const std::uint8_t* address() const { return cursor_; }
  /// Loaded data goes back only as far as it is still there.
  void seek(std::uint64_t to);
  void skip(std::uint64_t count) { seek(position() + count); }
  /// The next bytes, which stay unread; none when there are fewer.
  std::span<const std::uint8_t> peek(std::size_t count);
  /// Until the next seek, nothing is loaded from this position on.
  void loadNoFurtherThan(std::uint64_t fence) { fence_ = fence; }

  ErrorCode error() const { return error_; }
  /// The data is bad; or it couldn't be loaded, when that was the trouble.
  void fail() { error_ = loadFailed_ ? codecLoadingError : badCodecDataError; }

 private:
  friend class BitReader;
  static constexpr std::uint64_t endless = std::uint64_t{1} << 40;

  std::size_t left() const { return windowSize_ - static_cast<std::size_t>(cursor_ - window_); }
  bool hasMore() { return left() > 0 || load(); }
  bool load();

  const std::uint8_t* window_ = nullptr;  // the bytes at hand
  const std::uint8_t* cursor_ = nullptr;
  std::size_t windowSize_ = 0;
  /// Before it, eight bytes can be read at once. Only a size that was given is that sure.
  const std::uint8_t* sureEnd_ = nullptr;
  std::uint64_t start_ = 0, fence_ = endless;
  Loader loader_;
  std::size_t loadSize_ = 0;
  int pendingMarker_ = 0;  // which the bit reader has run into
  bool loadFailed_ = false;
  ErrorCode error_ = noError;
};

/// Small enough to be copied into a loop's registers, and back.
class BitReader {
 public:
  BitReader() = default;
  /// Stuffed: a zero follows each FF that is data, and anything else is a marker that ends them.
  BitReader(Source& source, bool stuffed) : source_(&source), stuffed_(stuffed) {}
  BitReader(const BitReader&) = default;
  /// One by one, from the registers: a copy as a whole would wait until they are all in memory.
  BitReader& operator=(const BitReader& other) {
    source_ = other.source_;
    bits_ = other.bits_;
    count_ = other.count_;
    stuffed_ = other.stuffed_;
    ended_ = other.ended_;
    return *this;
  }

  /// Makes sure of 32 bits: a code and the number behind it.
  [[gnu::always_inline]] void fill() {
    if (count_ >= 32) return;
    const std::uint8_t* const at = source_->cursor_;
    if (at < source_->sureEnd_ && !ended_) {
      std::uint32_t word;
      std::memcpy(&word, at, sizeof word);
      const bool hasFF = (~word - 0x01010101) & word & 0x80808080;
      if (!hasFF) {
        if constexpr (std::endian::native == std::endian::little) word = __builtin_bswap32(word);
        bits_ |= std::uint64_t{word} << (32 - count_);
        count_ += 32;
        source_->cursor_ += sizeof word;
        return;
      }
    }
    *this = filledByBytes(*this);
  }

  /// 1 to 32.
  unsigned peek(int count) const { return static_cast<unsigned>(bits_ >> (64 - count)); }
  void drop(int count) {
    bits_ <<= count;
    count_ -= count;
  }
  unsigned take(int count) {
    const unsigned value = peek(count);
    drop(count);
    return value;
  }
  bool bit() {
    fill();
    return take(1);
  }

  /// More bits were taken than there are.
  bool overran() const { return count_ < 0; }
  /// Passes the rest of the byte and the restart marker.
  void restart();

 private:
  static BitReader filledByBytes(BitReader reader);

  Source* source_ = nullptr;
  std::uint64_t bits_ = 0;  // from the top
  int count_ = 0;
  bool stuffed_ = true, ended_ = false;
};

}  // namespace lumenfold::jpeg
