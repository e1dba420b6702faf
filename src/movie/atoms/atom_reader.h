// Reading atoms as spans, with tables of typed routines:
//
//   ErrorCode readHeader(AtomReaderCursor* cursor, TrackRecord& track);
//   return parseChildren(cursor, {child<readHeader>("tkhd"_4cc, atomOnce, track)});
#pragma once

#include <lumenfold/movie_atoms.h>

#include <initializer_list>
#include <span>

#include "frame/memory.h"
#include "movie/atoms/atom_writer.h"
#include "storage/record_byte_order.h"

namespace lumenfold {

AtomReaderCursor cursorOver(Handle handle);

/// Makes so many bytes available at the position.
ErrorCode demandBytes(AtomReaderCursor& cursor, std::uint32_t count);

/// Passes over the atom at the cursor. The payload lies in the cursor's buffer until it loads
/// again.
ErrorCode takePayload(AtomReaderCursor* cursor, std::span<const std::uint8_t>* payload);

/// Passes over the atom, and calls parse(BigEndianReader&) with its payload. One that reads past
/// the end has met damage.
template <typename Parse>
ErrorCode readPayload(AtomReaderCursor* cursor, Parse parse) {
  std::span<const std::uint8_t> payload;
  if (const ErrorCode error = takePayload(cursor, &payload)) return error;
  const LockedHandle locked(cursor->buffer);
  BigEndianReader in(payload);
  const auto error = static_cast<ErrorCode>(parse(in));
  return error == noError && in.failed() ? badMovieAtomError : error;
}

/// Fills a record from the payload's beginning, and turns it into host order.
template <typename Record>
ErrorCode readRecord(AtomReaderCursor* cursor, Record* record, void (*swap)(RecordBytes)) {
  if (const ErrorCode error = AtomReaderReadBytes(cursor, record, sizeof *record)) return error;
  swap(bytesOfRecord(*record));
  return noError;
}

template <auto Read, typename Target>
AtomParseEntry child(FourCharacterCode type, std::uint8_t flags, Target& target) {
  const auto parse = [](AtomReaderCursor* cursor, Word reference) -> ErrorCode {
    return Read(cursor, *fromWord<Target*>(reference));
  };
  return {type, flags, parse, toWord(&target)};
}

inline ErrorCode parseChildren(AtomReaderCursor* cursor,
                               std::initializer_list<AtomParseEntry> table) {
  return AtomReaderParseChildren(cursor, static_cast<std::int16_t>(table.size()), table.begin());
}

/// The last one counts.
ErrorCode readIntoHandle(AtomReaderCursor* cursor, Handle& place);

}  // namespace lumenfold
