// The atoms inside 'minf' are small enough to be read and written whole.
#pragma once

#include <lumenfold/movie_atoms.h>

#include <vector>

#include "handlers/handler_tools.h"
#include "storage/byte_order.h"

namespace lumenfold {

/// Calls parse(BigEndianReader&) with the payload of the atom at the cursor, and moves to its end.
template <typename Parse>
ErrorCode readPayload(AtomReaderCursor* cursor, Parse parse) {
  std::uint32_t end = 0;
  if (const ErrorCode error = AtomReaderEnter(cursor, &end)) return error;
  if (!handleHolds(cursor->buffer, cursor->position, std::int64_t{end} - cursor->position))
    return badMovieAtomError;
  const LockedHandle locked(cursor->buffer);
  BigEndianReader in(bytesOf(cursor->buffer).subspan(cursor->position, end - cursor->position));
  cursor->position = end;
  const auto result = static_cast<ErrorCode>(parse(in));
  return result == noError && in.failed() ? badMovieAtomError : result;
}

/// The word that most payloads begin with; only version 0 is known.
constexpr bool isKnownVersion(std::uint32_t versionAndFlags) { return versionAndFlags >> 24 == 0; }

/// The entry of a child that a member of the object reads from the cursor.
template <auto Read, typename Object>
AtomParseEntry childAtom(FourCharacterCode type, std::uint8_t flags, Object* object) {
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

template <typename WriteContents>
std::int32_t writeContainer(AtomWriter* writer, FourCharacterCode type,
                            WriteContents writeContents) {
  std::uint32_t start = 0;
  if (const ErrorCode error = BeginAtom(writer, &start, type)) return error;
  if (const std::int32_t error = writeContents()) return error;
  return EndAtom(writer, start);
}

inline std::int32_t writeAtom(AtomWriter* writer, FourCharacterCode type, const Payload& payload) {
  return writeContainer(writer, type, [&]() -> std::int32_t {
    const auto bytes = payload.bytes();
    std::uint8_t* room = nullptr;
    if (const ErrorCode error =
            AppendAtomBytes(writer, static_cast<std::int32_t>(bytes.size()), &room))
      return error;
    std::ranges::copy(bytes, room);
    writer->fill += static_cast<std::uint32_t>(bytes.size());
    return noError;
  });
}

}  // namespace lumenfold
