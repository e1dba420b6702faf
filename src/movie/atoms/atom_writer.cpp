// The writer itself: its three destinations, and atoms of plain bytes.

#include "movie/atoms/atom_writer.h"

#include <lumenfold/data_handlers.h>
#include <lumenfold/movie_files.h>
#include <lumenfold/resources.h>

#include <limits>

#include "components/answers.h"
#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "movie/containers/user_data.h"
#include "movie/core/error_reports.h"
#include "storage/byte_order.h"

namespace lumenfold {
namespace {

// Slack added whenever the buffer grows, so that a run of small appends does not resize the handle
// each time. With 100 bytes in use and 50 more wanted, the new capacity is 150 + 1024 = 1174.
constexpr std::int64_t spareBytes = 1024;
constexpr std::int32_t sizeFieldBytes = 4;

// ---- Destinations ------------------------------------------------------------------------------

/// Writes to the resource or the file, at an offset in the tree.
ErrorCode passOn(AtomWriter& writer, std::uint32_t offset, const void* bytes, std::uint32_t size) {
  // Offsets count from the start of the tree. Only in a file does the tree begin somewhere else,
  // at fileOffset. The sum is made in 64 bits, so it cannot wrap before the check below.
  const std::int64_t position = std::int64_t{offset} + (writer.resource ? 0 : writer.fileOffset);
  if (position + size > std::numeric_limits<std::int32_t>::max()) return diskFullError;
  const auto at = static_cast<std::int32_t>(position), count = static_cast<std::int32_t>(size);
  if (writer.resource) {
    WriteResourcePart(writer.resource, at, bytes, count);
    return LastResourceError();
  }
  if (writer.file == throughDataHandler)
    return errorOf(DataHandlerWrite(writer.dataHandler, bytes, at, count, nullptr, 0));
  if (const ErrorCode error = MovieFileFlushAndWrite(writer.file, count, bytes, at, nullptr))
    return error;
  return MovieFileFlush(writer.file);
}

// What is passed on moves from fill to base, so base + fill, the position in the tree, stays the
// same and the starts that beginAtom handed out remain valid. After an error neither changes.
ErrorCode emptyBuffer(AtomWriter& writer) {
  if (writer.fill == 0) return noError;
  if (const ErrorCode error = passOn(writer, writer.base, *writer.output, writer.fill))
    return error;
  writer.base += std::exchange(writer.fill, 0);
  return noError;
}

ErrorCode resizeBuffer(AtomWriter& writer, std::int64_t capacity) {
  if (const ErrorCode error = setHandleLength(writer.output, capacity)) return error;
  writer.capacity = static_cast<std::uint32_t>(capacity);
  return noError;
}

// Tries a larger buffer first. If memory is short and there is a destination, the buffer is
// emptied into it and used again from its start. A writer into a plain handle has nowhere to empty
// to and answers the memory error.
ErrorCode grow(AtomWriter* writer, std::uint32_t count) {
  const std::int64_t needed = std::int64_t{writer->fill} + count;
  if (needed < writer->capacity) return noError;
  // A limit of 0 means none. The spare bytes count towards it, so the refusal comes a little
  // before the limit itself is reached.
  if (writer->sizeLimit != 0 &&
      needed + spareBytes + writer->fileOffset + writer->base > writer->sizeLimit)
    return diskFullError;
  const ErrorCode error = resizeBuffer(*writer, needed + spareBytes);
  if (error == noError || !writer->flushAtEnd) return error;
  if (const ErrorCode failure = emptyBuffer(*writer)) return failure;
  // After emptying, the whole old capacity is free. Only a single piece larger than that needs
  // another resize, this time without slack.
  return count <= writer->capacity ? noError : resizeBuffer(*writer, count);
}

// A size field lies either wholly in the destination or wholly in the buffer, because beginAtom
// appends the header in one piece and the buffer is emptied as a whole.
ErrorCode patch(AtomWriter* writer, std::uint32_t offset, const void* bytes) {
  if (offset < writer->base) return passOn(*writer, offset, bytes, sizeFieldBytes);
  if (std::int64_t{offset} - writer->base + sizeFieldBytes > writer->fill) return parameterError;
  std::memcpy(&bytesOf(writer->output)[offset - writer->base], bytes, sizeFieldBytes);
  return noError;
}

ErrorCode begin(AtomWriter* writer, bool toResource, bool toFile) {
  if (!writer) return parameterError;
  // When both are asked for, the file wins and output stays the buffer.
  const bool takesResource = toResource && !toFile;
  *writer = {.output = takesResource ? nullptr : writer->output,
             .selfDataReference = writer->selfDataReference,
             .flushAtEnd = toResource || toFile,
             .resource = takesResource ? writer->output : nullptr,
             .dataHandler = writer->dataHandler,
             .grow = grow,
             .patch = patch};
  // For a resource, output was the resource itself and has moved to its own field, so a separate
  // buffer is needed. It may start tiny, as the first append enlarges it.
  if (!writer->output) writer->output = AllocateHandle(sizeFieldBytes);
  if (!writer->output) return memoryFullError;
  writer->capacity = GetHandleLength(writer->output);
  return noError;
}

// A writer into a handle has nothing to pass on. Its handle may still be longer than fill, by the
// slack, and the caller has to cut it.
ErrorCode end(AtomWriter* writer) {
  if (!writer) return parameterError;
  if (!writer->flushAtEnd) return noError;
  const ErrorCode error = emptyBuffer(*writer);
  // The buffer beside a resource was allocated by begin, so it goes even when the last write
  // failed.
  if (writer->resource) replaceHandle(writer->output, nullptr);
  return error;
}

// ---- Bytes and atoms ---------------------------------------------------------------------------

ErrorCode makeRoom(AtomWriter* writer, std::int32_t count, std::uint8_t** room) {
  if (!writer || !writer->output || !writer->grow || count < 0) return parameterError;
  if (const ErrorCode error = writer->grow(writer, count)) return error;
  // Taken only after growing, which may move the buffer or empty it. The caller fills the room and
  // advances fill itself; until then the bytes do not count.
  if (room) *room = static_cast<std::uint8_t*>(*writer->output) + writer->fill;
  return noError;
}

ErrorCode beginAtom(AtomWriter* writer, std::uint32_t* start, FourCharacterCode type) {
  if (!writer || !start) return parameterError;
  *start = writer->base + writer->fill;
  // The size is not known yet, so 0 holds its place until endAtom patches it.
  return appendBytes(writer, storedAtomHeader(0, type));
}

ErrorCode endAtom(AtomWriter* writer, std::uint32_t start) {
  if (!writer || !writer->patch) return parameterError;
  std::uint8_t size[sizeFieldBytes];
  // The size includes the header. An atom begun at 8 with 4 bytes of payload ends at 20 and gets
  // 12.
  storeBigEndian(size, writer->base + writer->fill - start);
  return writer->patch(writer, start, size);
}

ErrorCode appendPart(AtomWriter* writer, Handle handle, std::int64_t offset, std::int64_t count) {
  if (!handle || count < 0 || offset + count > std::ssize(bytesOf(handle))) return parameterError;
  // Appending may enlarge the output and so move other blocks, while the span points straight into
  // this handle.
  const LockedHandle locked(handle);
  return appendBytes(writer, bytesOf(handle).subspan(offset, count));
}

ErrorCode appendHandleBytes(AtomWriter* writer, Handle handle, std::int32_t count) {
  return appendPart(writer, handle, 0, count);
}

// The handle's first four bytes give its size, themselves included, in big-endian order. Only that
// many bytes are written, even if the handle is longer; a size beyond its end is refused by
// appendPart. A null handle becomes a size of 0.
ErrorCode appendSizedHandle(AtomWriter* writer, Handle handle) {
  constexpr std::uint8_t none[sizeFieldBytes] = {};
  if (!handle) return appendBytes(writer, none);
  BigEndianReader in(bytesOf(handle));
  const std::uint32_t size = in.u32();
  return in.failed() ? parameterError : appendPart(writer, handle, 0, size);
}

ErrorCode appendAfterHeader(AtomWriter* writer, Handle handle) {
  constexpr auto header = std::int64_t{userDataHeaderSize};
  // A handle shorter than the header gives a negative count, which appendPart refuses.
  return handle ? appendPart(writer, handle, header, GetHandleLength(handle) - header) : noError;
}

ErrorCode writeFromHandle(AtomWriter* writer, Handle handle, FourCharacterCode type) {
  return writeAtom(writer, type, [&] {
    return handle ? appendPart(writer, handle, 0, GetHandleLength(handle)) : noError;
  });
}

constexpr Implementation operations[] = {
    reported<AtomWriterBegin, begin>(),
    reported<AtomWriterEnd, end>(),
    reported<BeginAtom, beginAtom>(),
    reported<EndAtom, endAtom>(),
    reported<AppendAtomBytes, makeRoom>(),
    reported<AppendAtomHandleBytes, appendHandleBytes>(),
    reported<AppendSizedHandle, appendSizedHandle>(),
    reported<AppendHandleAfterHeader, appendAfterHeader>(),
    reported<WriteAtomFromHandle, writeFromHandle>(),
};
const OperationList atomWriterOperations{operations};

}  // namespace

ErrorCode appendBytes(AtomWriter* writer, std::span<const std::uint8_t> bytes) {
  std::uint8_t* room = nullptr;
  if (const ErrorCode error = makeRoom(writer, static_cast<std::int32_t>(bytes.size()), &room))
    return error;
  std::ranges::copy(bytes, room);
  // Advanced only once the bytes are there, so a failed append leaves the position as it was.
  writer->fill += static_cast<std::uint32_t>(bytes.size());
  return noError;
}

}  // namespace lumenfold
