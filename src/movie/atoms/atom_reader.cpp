// The cursor's operations. No size is trusted: what would leave the source is damage.

#include "movie/atoms/atom_reader.h"

#include <lumenfold/media_handlers.h>
#include <lumenfold/movie_files.h>

#include <limits>

#include "components/searching.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "frame/owned_handle.h"
#include "movie/atoms/stored_headers.h"
#include "movie/containers/user_data.h"

namespace lumenfold {
namespace {

using Bytes = std::span<const std::uint8_t>;
constexpr std::int64_t longestSource = std::numeric_limits<std::int32_t>::max();

// A place in the source, unlike the position, keeps its meaning when a load moves the window. The
// 64-bit sum cannot wrap.
std::int64_t offsetInSource(const AtomReaderCursor& cursor) {
  return std::int64_t{cursor.base} + cursor.position;
}

// The address holds only until the buffer is loaded again or moves, so it is worked out anew for
// each use.
const std::uint8_t* bytesAt(const AtomReaderCursor& cursor) {
  return static_cast<const std::uint8_t*>(*cursor.buffer) + cursor.position;
}

bool holds(const AtomReaderCursor& cursor, std::uint32_t count) {
  return cursor.buffer && *cursor.buffer &&
         std::int64_t{cursor.position} + count <= cursor.available;
}

ErrorCode peekHeader(AtomReaderCursor* cursor, AtomHeader* header) {
  if (!cursor) return parameterError;
  if (const ErrorCode error = demandBytes(*cursor, atomHeaderSize)) return error;
  // A braced list is evaluated in order, so the size is read before the type.
  BigEndianReader in(bytesAt(*cursor), atomHeaderSize);
  *header = {in.u32(), in.u32()};
  return noError;
}

// Looks only at the window and loads nothing, so 0 can also mean that the header has not been
// loaded yet.
FourCharacterCode peekType(const AtomReaderCursor* cursor) {
  if (!cursor || !holds(*cursor, atomHeaderSize)) return 0;
  return loadBigEndian<FourCharacterCode>(bytesAt(*cursor) + sizeof(AtomHeader::size));
}

ErrorCode enter(AtomReaderCursor* cursor, std::uint32_t* end) {
  AtomHeader header;
  if (const ErrorCode error = peekHeader(cursor, &header)) return error;
  // The size includes the header; a smaller one would put the end before the payload. Sizes 0 and
  // 1 are refused here as well.
  if (header.size < atomHeaderSize) return badMovieAtomError;
  // Brings the whole atom into the window. Loading may shift the position, so the end is worked
  // out only afterwards: from position 100, a size of 20 gives 120.
  if (const ErrorCode error = demandBytes(*cursor, header.size)) return error;
  if (end) *end = cursor->position + header.size;
  cursor->position += atomHeaderSize;
  return noError;
}

// ---- Containers --------------------------------------------------------------------------------

/// Only forward, as far as a window that has moved is concerned.
ErrorCode moveTo(AtomReaderCursor& cursor, std::int64_t offset) {
  if (offset < cursor.base) return badMovieAtomError;
  // This may lie beyond the loaded bytes; the next demandBytes then has to load.
  cursor.position = static_cast<std::uint32_t>(offset - cursor.base);
  return noError;
}

// Hands each child to the table's routine for its type, with the cursor at the child's header, and
// passes over types that are not in the table. Only headers are demanded here, so a container may
// be longer than the window.
ErrorCode parse(AtomReaderCursor* cursor, std::int16_t entryCount, const AtomParseEntry* entries) {
  AtomHeader header;
  if (const ErrorCode error = peekHeader(cursor, &header)) return error;
  // Ends are kept as offsets in the source, because a child's routine may load and so move the
  // window.
  const std::int64_t end = offsetInSource(*cursor) + header.size;
  if (header.size < atomHeaderSize || end > longestSource) return badMovieAtomError;
  cursor->position += atomHeaderSize;
  if (header.size == atomHeaderSize) return noError;  // an empty one lacks nothing

  const std::span table(entries, std::max<int>(entryCount, 0));
  std::vector<bool> seen(table.size());
  while (offsetInSource(*cursor) < end) {
    if (const ErrorCode error = peekHeader(cursor, &header)) return error;
    const std::int64_t childEnd = offsetInSource(*cursor) + header.size;
    if (childEnd > end) break;
    // A size of 0 would otherwise keep the loop at the same place for ever.
    if (header.size < atomHeaderSize) return badMovieAtomError;
    const auto entry = std::ranges::find(table, header.type, &AtomParseEntry::type);
    if (entry != table.end()) {
      // Without atomOnce, a repeated type goes to its routine again.
      if (seen[entry - table.begin()] && entry->flags & atomOnce) return badMovieAtomError;
      seen[entry - table.begin()] = true;
      if (const ErrorCode error = entry->parse(cursor, entry->reference)) return error;
    }
    // However much the routine has read, the next child begins where this one ends.
    if (const ErrorCode error = moveTo(*cursor, childEnd)) return error;
  }
  for (std::size_t i = 0; i < table.size(); ++i)
    if (table[i].flags & atomRequired && !seen[i]) return badMovieAtomError;
  return noError;
}

// ---- Leaves ------------------------------------------------------------------------------------

ErrorCode skip(AtomReaderCursor* cursor) {
  Bytes payload;
  return takePayload(cursor, &payload);
}

ErrorCode takeFirst(AtomReaderCursor* cursor, std::int32_t count, Bytes* out) {
  if (const ErrorCode error = takePayload(cursor, out)) return error;
  // A longer payload is accepted and its rest ignored: of 20 bytes, a count of 12 takes the first
  // 12, while 24 is damage. The cursor has passed the atom in both cases.
  if (count < 0 || count > std::ssize(*out)) return badMovieAtomError;
  *out = out->first(count);
  return noError;
}

ErrorCode readBytes(AtomReaderCursor* cursor, void* to, std::int32_t count) {
  Bytes bytes;
  if (const ErrorCode error = takeFirst(cursor, count, &bytes)) return error;
  std::ranges::copy(bytes, static_cast<std::uint8_t*>(to));
  return noError;
}

ErrorCode readBytesAt(AtomReaderCursor* cursor, Handle to, std::int32_t offset,
                      std::int32_t count) {
  Bytes bytes;
  if (const ErrorCode error = takeFirst(cursor, count, &bytes)) return error;
  // The handle is not enlarged, so the range must fit its present length. The sum is made in 64
  // bits to keep it from overflowing.
  if (offset < 0 || std::int64_t{offset} + count > std::ssize(bytesOf(to))) return parameterError;
  std::ranges::copy(bytes, bytesOf(to).begin() + offset);
  return noError;
}

ErrorCode readCount(AtomReaderCursor* cursor, Handle* to, std::int32_t count) {
  if (!cursor || !to) return parameterError;
  // demandBytes takes an unsigned count, in which a negative one would become huge.
  if (count < 0) return badMovieAtomError;
  if (const ErrorCode error = demandBytes(*cursor, count)) return error;
  if (!*to) *to = AllocateHandle(count);
  if (!*to) return memoryFullError;
  // A handle that is too short grows, but a longer one keeps its length and the bytes after the
  // count.
  if (GetHandleLength(*to) < count)
    if (const ErrorCode error = setHandleLength(*to, count)) return error;
  // The source address is taken only after the handle has been made or resized, not held across
  // calls that can move memory.
  std::copy_n(bytesAt(*cursor), count, bytesOf(*to).begin());
  cursor->position += count;
  return noError;
}

ErrorCode readSized(AtomReaderCursor* cursor, Handle* to) {
  constexpr std::int32_t sizeField = sizeof(std::int32_t);
  if (!cursor || !to) return parameterError;
  if (const ErrorCode error = demandBytes(*cursor, sizeField)) return error;
  const auto size = loadBigEndian<std::int32_t>(bytesAt(*cursor));
  // The size includes its own field, and readCount copies that field too, in stored order: a size
  // of 12 gives the field and 8 bytes more. Sizes from 1 to 3 and negative ones are damage.
  if (size != 0) return size < sizeField ? badMovieAtomError : readCount(cursor, to, size);
  // A size of 0 means no contents: the handle becomes null and only the field is passed.
  replaceHandle(*to, nullptr);
  cursor->position += sizeField;
  return noError;
}

ErrorCode readRest(AtomReaderCursor* cursor, Handle* out) {
  if (!out) return parameterError;
  *out = nullptr;
  Bytes payload;
  if (const ErrorCode error = takePayload(cursor, &payload)) return error;
  return payload.empty() ? noError : newHandleWith(payload, out);
}

ErrorCode readUserData(AtomReaderCursor* cursor, UserData* out) {
  if (!out) return parameterError;
  *out = nullptr;
  Bytes payload;
  if (const ErrorCode error = takePayload(cursor, &payload)) return error;
  return newUserData(payload, cursor->layoutVersion == olderAtomLayout, out);
}

// ---- Handlers ----------------------------------------------------------------------------------

ErrorCode readHandlerDescription(AtomReaderCursor* cursor, HandlerDescription* description,
                                 Handle* name) {
  Bytes payload;
  if (const ErrorCode error = description ? takePayload(cursor, &payload) : parameterError)
    return error;
  // Goes back to the atom's header, so the caller can still read or skip the same atom, even after
  // an error below. The payload stays valid, as nothing is loaded in between.
  cursor->position -= static_cast<std::uint32_t>(atomHeaderSize + payload.size());
  if (payload.size() < storedHandlerDescriptionSize) return badMovieAtomError;
  const RecordBytes fields = bytesOfRecord(*description).first(storedHandlerDescriptionSize);
  std::copy_n(payload.begin(), fields.size(), fields.begin());
  LongsSwap(fields);
  // Has to follow the swap, which brings the number into host order.
  if (versionOf(description->versionAndFlags) != 0) return badMovieAtomError;
  if (!name || payload.size() == fields.size()) return noError;

  const CountedString text(countedTextIn(payload.subspan(fields.size())));
  // One byte more than the text, for the count in front of it: 5 characters take 6 bytes.
  const Bytes counted(text.bytes, text.view().size() + 1);
  return *name ? setHandleContents(*name, counted) : newHandleWith(counted, name);
}

ErrorCode openHandler(InstanceReference* out, const HandlerDescription* description) {
  if (!out || !description) return parameterError;
  *out = 0;
  std::vector<FourCharacterCode> subtypes = {description->subtype};
  // The generic type is a second choice, tried only when no component for the wanted subtype has
  // opened.
  if (description->type == mediaHandlerType && description->flags & mayUseGenericHandler)
    subtypes.push_back(genericMediaType);
  // Stays if nothing matches; the other error means that a match was found but could not be
  // opened.
  ErrorCode error = noComponentError;
  for (const FourCharacterCode subtype : subtypes) {
    for (const ComponentReference each :
         matchingComponents({description->type, subtype, 0, 0, 0})) {
      if ((*out = OpenComponentInstance(each))) return noError;
      error = noHandlerComponentError;
    }
  }
  return error;
}

// enter and readRest each serve two operations, so a change to either affects both of its callers'
// entries.
constexpr Implementation operations[] = {
    implements<AtomReaderPeekType, peekType>(),
    implements<AtomReaderEnter, enter>(),
    implements<AtomReaderEnter320, enter>(),
    implements<AtomReaderParseChildren, parse>(),
    implements<AtomReaderSkip, skip>(),
    implements<AtomReaderReadBytes, readBytes>(),
    implements<AtomReaderReadBytesAt, readBytesAt>(),
    implements<AtomReaderReadIntoHandle, readCount>(),
    implements<AtomReaderReadSizedHandle, readSized>(),
    implements<AtomReaderReadRestToHandle, readRest>(),
    implements<AtomReaderReadRegion, readRest>(),
    implements<AtomReaderReadUserData, readUserData>(),
    implements<AtomReaderReadHandlerDescription, readHandlerDescription>(),
    implements<FindMediaHandlerComponent, openHandler>(),
};
const OperationList atomReaderOperations{operations};

}  // namespace

// The whole handle is the window and no load routine is given, so demanding more than it holds is
// damage.
AtomReaderCursor cursorOver(Handle handle) {
  const auto length = static_cast<std::uint32_t>(bytesOf(handle).size());
  return {.buffer = handle, .available = length, .capacity = length};
}

ErrorCode demandBytes(AtomReaderCursor& cursor, std::uint32_t count) {
  if (!cursor.buffer) return parameterError;
  if (holds(cursor, count)) return noError;
  if (!cursor.load || offsetInSource(cursor) + count > longestSource) return badMovieAtomError;
  // The routine may change the buffer, the base and the position, so callers must not keep
  // addresses or positions from before this call.
  if (const ErrorCode error = cursor.load(&cursor, count)) return error;
  // Success from the routine is not enough; the bytes must really be in the window.
  return holds(cursor, count) ? noError : badMovieAtomError;
}

ErrorCode takePayload(AtomReaderCursor* cursor, Bytes* payload) {
  std::uint32_t end = 0;
  if (const ErrorCode error = enter(cursor, &end)) return error;
  *payload = {bytesAt(*cursor), end - cursor->position};
  cursor->position = end;
  return noError;
}

ErrorCode readIntoHandle(AtomReaderCursor* cursor, Handle& place) {
  // readRest sets the place to null without releasing anything, so the former handle has to go
  // first. After a failure the place is null.
  replaceHandle(place, nullptr);
  return readRest(cursor, &place);
}

}  // namespace lumenfold
