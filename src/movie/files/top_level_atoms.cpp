/*
 * Gives the bytes of a data handler, a resource or an atom one common form, a size with a read
 * function, and works on the atoms found at the top level of a fork. findMovieAtom does its own
 * walk, while isCutOff, roomsForMovies and retireMovies take the TopLevel of a walk already done.
 * The read functions hold on to the handler, resource or source they were made of, which must
 * outlive them.
 */
#include "movie/files/top_level_atoms.h"

#include <lumenfold/data_handlers.h>
#include <lumenfold/resources.h>

#include "components/answers.h"
#include "movie/core/error_reports.h"
#include "movie/core/steps.h"
#include "storage/resources/resource_files.h"

namespace lumenfold {
namespace {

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

ErrorCode sourceOfDataHandler(InstanceReference handler, ByteSource* out) {
  out->read = [handler](std::int32_t offset, std::span<std::uint8_t> to) {
    return errorOf(DataHandlerScheduleRead(
        handler, to.data(), offset, static_cast<std::int32_t>(to.size()), 0, nullptr, nullptr));
  };
  // The size is asked for once; what is appended later lies beyond it until a new source is made.
  return errorOf(DataHandlerGetFileSize(handler, &out->size));
}

ByteSource sourceOfResource(Handle resource) {
  const auto read = [resource](std::int32_t offset, std::span<std::uint8_t> to) {
    ReadResourcePart(resource, offset, to.data(), static_cast<std::int32_t>(to.size()));
    return LastResourceError();
  };
  // What a save that failed has left waits in memory, and has another size there.
  const ResourceRecord* const record = resourceOfHandle(resource);
  // The size has to be that of the stored data, which the reads deliver. Only when no stored item
  // is found does the size in memory stand in.
  StoredItem item;
  const bool isStored = record && findStoredItem(*record, &item) == noError;
  return {isStored ? static_cast<std::int32_t>(item.length) : ResourceDataSize(resource), read};
}

ByteSource sourceOfAtom(const ByteSource& source, const TopLevelAtom& atom) {
  const auto read = [&source, start = atom.offset](std::int32_t offset,
                                                   std::span<std::uint8_t> to) {
    return source.read(start + offset, to);
  };
  // A header may claim more than there is: in a source of 1000 bytes, an atom at 900 with size 500
  // gets 100.
  const std::int64_t there = source.size - atom.offset;
  return {static_cast<std::int32_t>(std::min<std::int64_t>(atom.size, there)), read};
}

ErrorCode findMovieAtom(const ByteSource& source, TopLevelAtom* out) {
  TopLevel top;
  const auto isMovie = [](const AtomHeader& atom) { return atom.type == movieResourceType; };
  if (const ErrorCode error = walkTopLevel(source, &top, isMovie)) return error;
  // The walk is told to stop at a movie, so if there is one it is the last atom in the list.
  if (top.atoms.empty() || !isMovie(top.atoms.back())) return noMovieFoundError;
  *out = top.atoms.back();
  return noError;
}

bool isCutOff(const TopLevel& top, std::int32_t endOfFork) {
  if (top.end <= endOfFork) return false;
  const FourCharacterCode type = top.atoms.back().type;
  return type == mediaDataAtom || type == movieResourceType || type == freeAtom;
}

std::vector<TopLevelAtom> roomsForMovies(const TopLevel& top) {
  std::vector<TopLevelAtom> rooms;
  const auto isFree = [](const AtomHeader& atom) {
    return atom.type == freeAtom || (atom.type == mediaDataAtom && atom.size == atomHeaderSize);
  };
  // No atom has this offset, so a free atom at 0 opens a room of its own.
  std::int32_t endOfRoom = -1;
  for (const TopLevelAtom& atom : top.atoms) {
    const bool isMovie = atom.type == movieResourceType;
    if (!isMovie && !isFree(atom)) continue;
    // A movie opens a new room even right behind a free one; a free atom does so only when it
    // doesn't touch the room before. A movie of 400 at 0, a free atom of 100 and a movie of 300
    // give two rooms: 500 bytes at 0 and 300 at 500.
    if (isMovie || endOfRoom != atom.offset)
      rooms.push_back({{0, isMovie ? movieResourceType : freeAtom}, atom.offset});
    rooms.back().size += atom.size;
    endOfRoom = atom.offset + static_cast<std::int32_t>(atom.size);
  }
  return rooms;
}

ErrorCode retireMovies(const TopLevel& top, const AtomHeaderWriter& write, std::int32_t except) {
  // Goes from back to front, so that the first movie, the one that counts, is retired last. If a
  // write fails on the way, the movies in front of it are still there. Size and offset stay as
  // they were, which keeps the atoms behind reachable.
  for (auto atom = top.atoms.rbegin(); atom != top.atoms.rend(); ++atom)
    if (atom->type == movieResourceType && atom->offset != except)
      if (const ErrorCode error = write({{atom->size, freeAtom}, atom->offset})) return error;
  return noError;
}

}  // namespace lumenfold
