#include "movie/files/top_level_atoms.h"

#include <lumenfold/data_handlers.h>

#include <limits>

#include "movie/atoms/atom_writer.h"
#include "movie/core/error_reports.h"
#include "storage/byte_order.h"

namespace lumenfold {
namespace {

/// Moves the offset behind the atom.
ErrorCode passAtom(const AtomHeader& header, std::int32_t* offset) {
  const std::int64_t next = std::int64_t{*offset} + header.size;
  if (header.size < atomHeaderSize || next > std::numeric_limits<std::int32_t>::max())
    return noMovieFoundError;
  *offset = static_cast<std::int32_t>(next);
  return noError;
}

ErrorCode readAtomHeader(FileReference file, std::int32_t* offset, AtomHeader* out) {
  if (!offset || !out) return parameterError;
  ByteSource source;
  return inTurn([&] { return sourceOfFork(file, &source); },
                [&] { return source.readHeader(*offset, out); },
                [&] { return passAtom(*out, offset); });
}

constexpr Implementation operations[] = {reported<MovieFileReadAtomHeader, readAtomHeader>()};
const OperationList topLevelOperations{operations};

}  // namespace

ErrorCode ByteSource::readHeader(std::int32_t offset, AtomHeader* out) const {
  std::uint8_t bytes[atomHeaderSize];
  if (const ErrorCode error = read(offset, bytes)) return error;
  BigEndianReader in(bytes);
  *out = {in.u32(), in.u32()};
  return noError;
}

ErrorCode sourceOfDataHandler(InstanceReference handler, ByteSource* out) {
  out->read = [handler](std::int32_t offset, std::span<std::uint8_t> to) {
    return static_cast<ErrorCode>(DataHandlerScheduleRead(
        handler, to.data(), offset, static_cast<std::int32_t>(to.size()), 0, nullptr, nullptr));
  };
  return static_cast<ErrorCode>(DataHandlerGetFileSize(handler, &out->size));
}

ErrorCode walkTopLevel(const ByteSource& source, TopLevel* out, FourCharacterCode until) {
  *out = {};
  while (source.size - out->end >= std::int32_t{atomHeaderSize}) {
    TopLevelAtom atom = {{}, out->end};
    if (const ErrorCode error = source.readHeader(atom.offset, &atom)) return error;
    if (atom.size == 0) {
      out->openEnded = atom;
      out->end = source.size;
      break;
    }
    if (const ErrorCode error = passAtom(atom, &out->end)) return error;
    out->atoms.push_back(atom);
    if (until != 0 && atom.type == until) break;
  }
  return noError;
}

ErrorCode findMovieAtom(const ByteSource& source, TopLevelAtom* out) {
  TopLevel top;
  if (const ErrorCode error = walkTopLevel(source, &top, movieResourceType)) return error;
  if (top.atoms.empty() || top.atoms.back().type != movieResourceType) return noMovieFoundError;
  *out = top.atoms.back();
  return noError;
}

std::array<std::uint8_t, 8> storedAtomHeader(std::uint32_t size, FourCharacterCode type) {
  std::array<std::uint8_t, 8> bytes;
  BigEndianWriter out(bytes);
  out.u32(size);
  out.u32(type);
  return bytes;
}

}  // namespace lumenfold
