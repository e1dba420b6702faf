/*
 * Turns a media's 'dinf' atom into a list of data reference entries and back. Reading finds the
 * 'dref' atom inside, walks its payload and appends an owned handle per entry; a reference to the
 * movie's own file is replaced by what the movie says of that file. Writing nests the same two
 * atoms and, where the data would go with its handler, asks that handler for the bytes and puts
 * them behind the reference. Handlers are opened elsewhere, but the list closes them when it is
 * destroyed.
 */
#include "handlers/standard/data_reference_list.h"

#include <lumenfold/movie_files.h>

#include "handlers/atom_tools.h"
#include "handlers/data/data_tools.h"
#include "movie/files/data_references.h"

namespace lumenfold {
namespace {

constexpr std::uint32_t entryHeaderSize = 12;
constexpr std::uint32_t flagNeverStored = 8;
constexpr std::int32_t wholeData = std::numeric_limits<std::int32_t>::max();
constexpr int olderLocatorOffset = 20, locatorSizeOffset = 4;

/// Reads what is to follow the reference, up to an end. The reference gets a name, if an empty one,
/// and keeps no address.
ErrorCode readData(const DataReferenceEntry& entry, std::int32_t end,
                   std::vector<std::uint8_t>* reference, OwnedHandle* data) {
  reference->erase(reference->end() - std::ssize(storedDataBehind(entry.reference)),
                   reference->end());
  // The first bytes hold an address in memory, which means nothing in a file. The minimum keeps
  // the fill within a reference that is shorter than a Handle.
  std::fill_n(reference->begin(), std::min(reference->size(), sizeof(Handle)), 0);
  std::int32_t size = 0;
  // Data of unknown or no size is no error: the entry is then written with its reference alone.
  if (DataHandlerGetFileSize(entry.handler, &size) != noError || std::min(size, end) <= 0)
    return noError;
  size = std::min(size, end);
  // The extra byte is zero, the length of an empty name. Without it the first byte of the data
  // would be taken for that length.
  reference->resize(std::max(reference->size(), sizeof(Handle) + 1));
  *data = OwnedHandle(AllocateHandle(size));
  return *data ? errorOf(DataHandlerRead(entry.handler, *data, 0, 0, size)) : memoryFullError;
}

}  // namespace

void DataReferenceEntry::closeHandler() {
  if (!handler) return;
  // Both must be closed while the instance still exists. The exchange then makes a second call
  // harmless, and a later handler has to be given the reference anew.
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
  // The list ends at 32,766 entries, so that a 16-bit index can still step one past the last and
  // end its loop.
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
  // A copy looks ahead, so that the reader stays at the first entry if this is the newer form. An
  // empty list has no eight bytes left and goes on below.
  if (BigEndianReader older = in; older.u64() == 0 && !older.failed()) {
    older.seek(olderLocatorOffset + locatorSizeOffset);
    const std::uint16_t size = older.u16();
    older.seek(olderLocatorOffset);
    const auto locator = older.take(size);
    if (older.failed()) return badMovieAtomError;
    // Here the second word holds flags and not a count.
    return addStored(locator, fileReferenceType,
                     static_cast<std::uint32_t>(count) & dataInMovieFile, movie);
  }
  if (count < 0) return badMovieAtomError;
  for (std::int32_t i = 0; i < count; ++i) {
    const std::uint32_t size = in.u32(), type = in.u32(), flags = in.u32();
    // A size below 12 wraps round to a huge length; the next line refuses it before the bytes are
    // used.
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
    // This also catches a payload too short for its flags and count, which readEntries doesn't
    // check.
    return in.failed() ? badMovieAtomError : error;
  });
}

std::int32_t DataReferenceList::write(AtomWriter* writer, const EndOfSamples& endOfSamples) const {
  const auto writeEntry = [&](const DataReferenceEntry& entry, std::int16_t index) {
    const auto bytes = bytesOf(entry.flags & dataInMovieFile ? nullptr : Handle{entry.reference});
    std::vector<std::uint8_t> reference(bytes.begin(), bytes.end());
    OwnedHandle data;
    // Some data ends with its data handler, and a file outlives a client's handle, too.
    const bool isOwn = belongsToItsHandler(entry.reference, entry.type),
               isLeft = writer->selfDataReference && entry.type == handleReferenceType;
    // A handler that wasn't given the reference has no data to return; what is stored behind the
    // reference is then still there and is written with it.
    if (entry.given && !bytes.empty() && (isOwn || isLeft))
      if (const ErrorCode error =
              readData(entry, isOwn ? wholeData : endOfSamples(index), &reference, &data))
        return error;
    Payload head;
    head.add(static_cast<std::uint32_t>(entryHeaderSize + reference.size() + bytesOf(data).size()),
             entry.type, entry.flags & ~flagNeverStored);
    return inTurn([&] { return appendBytes(writer, head.addBytes(reference).bytes()); },
                  [&] { return appendBytes(writer, bytesOf(data)); });
  };
  const auto writeEntries = [&] {
    ErrorCode error = appendBytes(writer, Payload().add(flags_, std::int32_t{count()}).bytes());
    for (std::int16_t index = 1; !error && index <= count(); ++index)
      error = writeEntry(entries_[index - 1], index);
    return error;
  };
  return writeAtom(writer, "dinf"_4cc, [&] { return writeAtom(writer, "dref"_4cc, writeEntries); });
}

}  // namespace lumenfold
