// Stored data is big-endian and may be damaged. A reader or writer knows where its bytes end: one
// that is asked to go further does nothing but fail, and stays failed, so that a routine may read a
// whole record and ask once at its end.
//
//   BigEndianReader in(bytes);
//   const auto count = in.u16();
//   in.skip(4);
//   const auto offset = in.u32();
//   if (in.failed()) return endOfFileError;
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <string_view>

namespace lumenfold {

inline std::span<const std::uint8_t> bytesOf(std::string_view text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}
inline std::string_view charactersOf(std::span<const std::uint8_t> bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

/// One number at an address that need not be aligned; the caller knows that it lies in its data.
template <std::integral T>
T loadBigEndian(const void* from) {
  std::make_unsigned_t<T> value = 0;
  const auto* bytes = static_cast<const std::uint8_t*>(from);
  for (std::size_t i = 0; i < sizeof(T); ++i)
    value = static_cast<std::make_unsigned_t<T>>(std::uint64_t{value} << 8 | bytes[i]);
  return static_cast<T>(value);
}

template <std::integral T>
void storeBigEndian(void* to, T value) {
  auto* bytes = static_cast<std::uint8_t*>(to);
  for (std::size_t i = 0; i < sizeof(T); ++i)
    bytes[i] = static_cast<std::uint8_t>(static_cast<std::make_unsigned_t<T>>(value) >>
                                         8 * (sizeof(T) - 1 - i));
}

/// What reader and writer share: a position that never leaves the bytes.
template <typename Byte>
class ByteCursor {
 public:
  explicit ByteCursor(std::span<Byte> bytes) : bytes_(bytes) {}

  std::size_t position() const { return position_; }
  std::size_t remaining() const { return bytes_.size() - position_; }
  bool failed() const { return failed_; }

  /// Positions are 64 bits wide, so that a sum of stored 32-bit values can't wrap.
  void seek(std::uint64_t position) {
    if (position > bytes_.size()) {
      failed_ = true;
    } else if (!failed_) {
      position_ = position;
    }
  }
  void skip(std::uint64_t count) { take(count); }

  /// The next bytes in place; none when there are fewer.
  std::span<Byte> take(std::uint64_t count) {
    if (failed_ || count > remaining()) {
      failed_ = true;
      return {};
    }
    const auto taken = bytes_.subspan(position_, count);
    position_ += count;
    return taken;
  }

 private:
  std::span<Byte> bytes_;
  std::size_t position_ = 0;
  bool failed_ = false;
};

/// Numbers read after a failure are 0.
class BigEndianReader : public ByteCursor<const std::uint8_t> {
 public:
  using ByteCursor::ByteCursor;
  BigEndianReader(const void* bytes, std::size_t size)
      : ByteCursor({static_cast<const std::uint8_t*>(bytes), size}) {}

  template <std::integral T>
  T number() {
    const auto bytes = take(sizeof(T));
    return bytes.empty() ? T{0} : loadBigEndian<T>(bytes.data());
  }
  std::uint8_t u8() { return number<std::uint8_t>(); }
  std::int8_t i8() { return number<std::int8_t>(); }
  std::uint16_t u16() { return number<std::uint16_t>(); }
  std::int16_t i16() { return number<std::int16_t>(); }
  std::uint32_t u32() { return number<std::uint32_t>(); }
  std::int32_t i32() { return number<std::int32_t>(); }
  std::uint64_t u64() { return number<std::uint64_t>(); }
  std::int64_t i64() { return number<std::int64_t>(); }
};

/// Writes over bytes that are there; for a result that grows, resize its vector first.
class BigEndianWriter : public ByteCursor<std::uint8_t> {
 public:
  using ByteCursor::ByteCursor;
  BigEndianWriter(void* bytes, std::size_t size)
      : ByteCursor({static_cast<std::uint8_t*>(bytes), size}) {}

  template <std::integral T>
  void number(T value) {
    if (const auto bytes = take(sizeof(T)); !bytes.empty()) storeBigEndian(bytes.data(), value);
  }
  void u8(std::uint8_t value) { number(value); }
  void u16(std::uint16_t value) { number(value); }
  void i16(std::int16_t value) { number(value); }
  void u32(std::uint32_t value) { number(value); }
  void i32(std::int32_t value) { number(value); }
  void u64(std::uint64_t value) { number(value); }
  void bytes(std::span<const std::uint8_t> source) {
    const auto to = take(source.size());
    if (!to.empty()) std::memcpy(to.data(), source.data(), source.size());
  }
  void zeros(std::uint64_t count) {
    const auto to = take(count);
    if (!to.empty()) std::memset(to.data(), 0, to.size());
  }
};

}  // namespace lumenfold
