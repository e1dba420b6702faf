// The atoms inside 'minf' are small enough to be read and written whole.
#pragma once

#include <lumenfold/movie_atoms.h>

#include <vector>

#include "handlers/handler_tools.h"
#include "movie/atoms/atom_reader.h"
#include "movie/atoms/atom_writer.h"
#include "storage/byte_order.h"

namespace lumenfold {

/// The word that most payloads begin with; only version 0 is known.
constexpr bool isKnownVersion(std::uint32_t versionAndFlags) {
  return versionOf(versionAndFlags) == 0;
}

/// The entry of a child that a member of the object reads from the cursor.
template <auto Read, typename Object>
AtomParseEntry childReadBy(FourCharacterCode type, std::uint8_t flags, Object* object) {
  const auto parse = [](AtomReaderCursor* cursor, Word reference) {
    return static_cast<ErrorCode>((fromWord<Object*>(reference)->*Read)(cursor));
  };
  return {type, flags, parse, toWord(object)};
}

/// A payload in the making.
class Payload {
 public:
  template <std::integral... T>
  Payload& add(T... numbers) {
    (storeBigEndian(grow(sizeof numbers), numbers), ...);
    return *this;
  }
  Payload& addBytes(std::span<const std::uint8_t> bytes) {
    bytes_.insert(bytes_.end(), bytes.begin(), bytes.end());
    return *this;
  }
  std::span<const std::uint8_t> bytes() const { return bytes_; }

 private:
  std::uint8_t* grow(std::size_t count) {
    bytes_.resize(bytes_.size() + count);
    return bytes_.data() + bytes_.size() - count;
  }
  std::vector<std::uint8_t> bytes_;
};

inline ErrorCode writeLeaf(AtomWriter* writer, FourCharacterCode type, const Payload& payload) {
  return writeLeaf(writer, type, payload.bytes());
}

}  // namespace lumenfold
