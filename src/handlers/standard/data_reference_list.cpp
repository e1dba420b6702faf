#include "handlers/standard/data_reference_list.h"

#include <lumenfold/movie_files.h>

#include "handlers/atom_tools.h"
#include "handlers/data/data_tools.h"
#include "movie/files/data_references.h"

namespace lumenfold {
namespace {

constexpr std::uint32_t entryHeaderSize = 12;
constexpr std::uint32_t flagNeverStored = 8;
constexpr int olderLocatorOffset = 20, locatorSizeOffset = 4;

/// What follows the reference to data that would be lost otherwise: an empty name if there is none,
/// then the data.
ErrorCode readOwnData(const DataReferenceEntry& entry, OwnedHandle* out) {
  std::int32_t size = 0;
  if (!entry.given || !belongsToItsHandler(entry.reference, entry.type) ||
      DataHandlerGetFileSize(entry.handler, &size) != noError || size == 0)
    return noError;
  const auto missing = static_cast<std::int32_t>(
      std::max<std::int64_t>(sizeof(Handle) + 1 - std::ssize(bytesOf(entry.reference)), 0));
  *out = OwnedHandle(AllocateClearedHandle(missing + size));
  return *out ? errorOf(DataHandlerRead(entry.handler, *out, missing, 0, size)) : memoryFullError;
}

}  // namespace

void DataReferenceEntry::closeHandler() {
  if (!handler) return;
  closeReading();
  closeWriting();
  CloseComponentInstance(std::exchange(handler, 0));
  given = false;
}

DataReferenceList::~DataReferenceList() {
  for (DataReferenceEntry& entry : entries_) entry.closeHandler();
}

DataReferenceEntry* DataReferenceList::at(std::int32_t index) {
  return index >= 1 && index <= count() ? &entries_[static_cast<std::size_t>(index - 1)] : nullptr;
}

ErrorCode DataReferenceList::add(OwnedHandle reference, FourCharacterCode type,
                                 std::uint32_t flags) {
  if (!reference) return memoryFullError;
  if (count() == std::numeric_limits<std::int16_t>::max() - 1) return dataReferenceIndexError;
  entries_.push_back({type, flags, std::move(reference)});
  return noError;
}

ErrorCode DataReferenceList::addStored(std::span<const std::uint8_t> bytes, FourCharacterCode type,
                                       std::uint32_t flags, Movie movie) {
  Handle ownFile = nullptr;
  FourCharacterCode ownType = 0;
  if (flags & dataInMovieFile && movie) MovieGetDefaultDataRef(movie, &ownFile, &ownType);
  return ownFile ? add(OwnedHandle(ownFile), ownType, flags)
                 : add(handleOfBytes(bytes), type, flags);
}

ErrorCode DataReferenceList::readEntries(BigEndianReader& in, Movie movie) {
  flags_ = in.u32();
  const std::int32_t count = in.i32();
  if (BigEndianReader older = in; older.u64() == 0 && !older.failed()) {
    older.seek(olderLocatorOffset + locatorSizeOffset);
    const std::uint16_t size = older.u16();
    older.seek(olderLocatorOffset);
    const auto locator = older.take(size);
    if (older.failed()) return badMovieAtomError;
    return addStored(locator, fileReferenceType,
                     static_cast<std::uint32_t>(count) & dataInMovieFile, movie);
  }
  if (count < 0) return badMovieAtomError;
  for (std::int32_t i = 0; i < count; ++i) {
    const std::uint32_t size = in.u32(), type = in.u32(), flags = in.u32();
    const auto bytes = in.take(size - entryHeaderSize);
    if (size < entryHeaderSize || in.failed()) return badMovieAtomError;
    if (const ErrorCode error = addStored(bytes, type, flags, movie)) return error;
  }
  return noError;
}

ErrorCode DataReferenceList::read(AtomReaderCursor* cursor, Movie movie) {
  return readPayload(cursor, [&](BigEndianReader& children) {
    const auto atoms = atomsIn(children.take(children.remaining()));
    const auto list = std::ranges::find(atoms, "dref"_4cc, &StoredAtom::type);
    if (list == atoms.end()) return badMovieAtomError;
    BigEndianReader in(list->payload);
    const ErrorCode error = readEntries(in, movie);
    return in.failed() ? badMovieAtomError : error;
  });
}

std::int32_t DataReferenceList::write(AtomWriter* writer) const {
  Payload out = Payload().add(flags_, std::int32_t{count()});
  for (const DataReferenceEntry& entry : entries_) {
    const auto bytes = bytesOf(entry.flags & dataInMovieFile ? nullptr : Handle{entry.reference});
    OwnedHandle data;
    if (const ErrorCode error = readOwnData(entry, &data)) return error;
    out.add(static_cast<std::uint32_t>(entryHeaderSize + bytes.size() + bytesOf(data).size()),
            entry.type, entry.flags & ~flagNeverStored);
    out.addBytes(bytes).addBytes(bytesOf(data));
  }
  return writeAtom(writer, "dinf"_4cc, [&] { return writeLeaf(writer, "dref"_4cc, out); });
}

}  // namespace lumenfold
