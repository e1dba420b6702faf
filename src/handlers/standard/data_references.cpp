// The standard handler's data references, and the data handlers behind them.
#include "movie/files/data_references.h"

#include <lumenfold/media.h>
#include <lumenfold/movie_clients.h>

#include "frame/text.h"
#include "handlers/data/data_tools.h"
#include "handlers/standard/standard_handler.h"
#include "movie/editing/edit_lists.h"
#include "storage/byte_order.h"
#include "storage/files/fork_lock.h"
#include "storage/files/locator_record.h"

namespace lumenfold {
namespace {

// The entry must have its handler by now. A comparison that fails counts as unequal.
bool handlerSaysEqual(const DataReferenceEntry& entry, Handle reference) {
  std::uint8_t equal = 0;
  return DataHandlerCompareDataRef(entry.handler, reference, &equal) == noError && equal;
}

/// Files are told apart by what their locators store: asking the handlers would look each of them
/// up on the disk again.
bool areTwoFiles(const DataReferenceEntry& entry, const std::optional<LocatorRecord>& file) {
  // Without a path on both sides the answer is false, which decides nothing: addDataRef then
  // compares the handles and asks the handler.
  const auto known = file ? readLocator(bytesOf(entry.reference)) : std::nullopt;
  return known && !equalsIgnoringCase(known->path, file->path);
}

/// The file that is read now. What was found beside the movie file may stand for it if that is a
/// copy, and no mere namesake. Two takes may begin alike, with black or silence, so pieces up to
/// the end are compared; but not all of it, for there may be many gigabytes.
FileSpec fileBehind(const DataReferenceEntry& entry, const FileSpec& found) {
  OwnedHandle locator;
  FileSpec read;
  // The file found is kept if the handler can't name its own, if that can't be located, or if both
  // have one path.
  if (DataHandlerGetDataRef(entry.handler, locator.place()) || locateFile(locator, read) ||
      read.path() == found.path())
    return found;
  constexpr int lastPiece = 4;
  std::int64_t end = 0;
  // The first piece lies at 0 and tells the length; the others are spread evenly up to the last
  // full piece. If that starts at 4000, the offsets are 0, 1000, 2000, 3000 and 4000. In a file
  // shorter than a piece they are all 0.
  for (int piece = 0; piece <= lastPiece; ++piece) {
    const std::int64_t offset = end * piece / lastPiece;
    const auto known = markOfFile(read.path(), offset), other = markOfFile(found.path(), offset);
    // A piece that can't be read ends the comparison in favour of the file found; a piece that
    // differs decides for the one the handler reads.
    if (!known || !other) break;
    if (!known->isOf(*other)) return read;
    end = std::max<std::int64_t>(known->length - FileMark::pieceSize, 0);
  }
  return found;
}

/// A file that can't be found keeps the locator that it has.
void makeLocatorRelative(DataReferenceEntry& entry, const FileSpec& movieFile) {
  Handle locator = nullptr;
  FileSpec target;
  std::uint8_t changed = 0;
  // makeDataRefsRelative has just settled this flag. The movie's own file gets a fresh locator,
  // while another's is resolved first and then updated in place.
  if (entry.flags & dataInMovieFile) {
    if (NewFileLocatorFromSpec(&movieFile, &locator) == noError)
      entry.reference = OwnedHandle(locator);
  } else if (ResolveFileLocator(&movieFile, entry.reference, &target, &changed) == noError) {
    target = fileBehind(entry, target);
    UpdateFileLocator(&movieFile, &target, entry.reference, &changed);
  }
}

}  // namespace

// ---- The list ----------------------------------------------------------------------------------

std::int32_t StandardHandler::storeDataRefs(DataReferenceList* list) {
  references_ = list;
  return noError;
}

std::int32_t StandardHandler::countDataRefs(std::int16_t* count) {
  tell(count, referenceCount());
  return references_ ? noError : noDataReferenceListError;
}

std::int32_t StandardHandler::getDataRef(std::int16_t index, Handle* reference,
                                         FourCharacterCode* type, std::uint32_t* flags) {
  const DataReferenceEntry* entry = entryAt(index);
  if (!entry) return dataReferenceIndexError;
  tell(type, entry->type);
  tell(flags, entry->flags);
  // The type and flags are told before the copy is made, so they are set even if memoryFullError
  // comes back.
  if (reference) *reference = newHandleCopy(entry->reference);
  return reference && !*reference ? memoryFullError : noError;
}

/// Of one data reference.
void StandardHandler::forgetChunks(std::int16_t index) {
  // The cache goes by chunk, not by reference, so each chunk is traced through its sample
  // description to the reference it uses. Locked chunks are released as well. Without a cache or a
  // table there is nothing to do.
  for (std::int32_t chunk = 1; cache_ && table_ && chunk <= table_->chunkCount(); ++chunk) {
    ChunkPlace place;
    if (table_->chunkToSample(chunk, place) == noError &&
        table_->dataReferenceOf(place.descriptionIndex) == index)
      ChunkCacheAct(target_, chunk, chunk, chunksStopKeeping | chunksRelease | chunksReleaseLocked,
                    nullptr, 0);
  }
}

std::int32_t StandardHandler::setDataRef(std::int16_t index, Handle reference,
                                         FourCharacterCode type) {
  if (!reference) return invalidDataReferenceError;
  DataReferenceEntry* entry = entryAt(index);
  if (!entry) return dataReferenceIndexError;
  // Copied before anything is closed, so that a lack of memory leaves the entry as it was.
  OwnedHandle copy = copyOfHandle(reference);
  if (!copy) return memoryFullError;

  // Chunks in the cache came from the old reference and would otherwise be returned for the new
  // one.
  forgetChunks(index);
  // Noted now, because the two closings clear these states and the end of the method restores
  // them.
  const bool wasReading = entry->reading, wasWriting = entry->writing;
  entry->closeReading();
  entry->closeWriting();
  // A handler serves on only for the same type. The assignment below keeps just the instance: the
  // flags, the room and the note that the reference was given all start afresh.
  if (type != entry->type) entry->closeHandler();
  *entry = {type, 0, std::move(copy), entry->handler};
  if (entry->handler) MediaHandlerStoreDataHandler(target_, index, entry->handler);

  // If the handler was closed, this opens another and may already give it the reference and start
  // reading. It hides errors of those steps, so they are repeated below: what succeeded returns at
  // once, what failed reports why.
  if (!entryWithHandler(index)) return noDataHandlerError;
  if (const std::int32_t error = giveReference(*entry)) return error;
  if (const std::int32_t error = wasWriting ? openWriting(index) : noError) return error;
  return wasReading ? openReading(index) : noError;
}

std::int32_t StandardHandler::addDataRef(std::int16_t* index, Handle reference,
                                         FourCharacterCode type) {
  if (!references_) return noDataReferenceListError;
  if (!reference) return invalidDataReferenceError;
  // The provisional first entry is replaced and not added to. The exchange lets this happen once;
  // later references are appended or matched.
  if (std::exchange(firstReferenceIsProvisional_, false)) {
    tell(index, 1);
    return MediaHandlerSetDataRef(target_, 1, reference, type);
  }
  const auto file =
      type == fileReferenceType ? readLocator(bytesOf(reference)) : std::optional<LocatorRecord>();
  for (std::int16_t known = 1; known <= referenceCount(); ++known) {
    const DataReferenceEntry& entry = *entryAt(known);
    if (entry.type != type || areTwoFiles(entry, file)) continue;
    // The cheap tests come first: type, then stored path, then equal bytes. Only a reference that
    // passes the first two and differs in its bytes has a handler opened to compare it.
    if (HandlesEqual(entry.reference, reference) ||
        (entryWithHandler(known) && handlerSaysEqual(entry, reference))) {
      tell(index, known);
      return noError;
    }
  }
  // If the copy fails, add gets an empty handle and returns memoryFullError. The new entry has no
  // handler until one is needed.
  if (const ErrorCode error = references_->add(copyOfHandle(reference), type, 0)) return error;
  tell(index, referenceCount());
  return noError;
}

std::int32_t StandardHandler::setDataRefFlags(std::int16_t index, std::uint32_t flags) {
  DataReferenceEntry* entry = entryAt(index);
  if (!entry) return dataReferenceIndexError;
  entry->flags = flags;
  return noError;
}

std::int32_t StandardHandler::compareDataRef(std::int16_t index, Handle reference,
                                             FourCharacterCode type, std::uint8_t* equal) {
  const DataReferenceEntry* entry = entryWithHandler(index);
  if (!entry) return noDataHandlerError;
  return entry->type == type ? DataHandlerCompareDataRef(entry->handler, reference, equal)
                             : noError;
}

std::int32_t StandardHandler::makeDataRefsRelative(FourCharacterCode type, Handle own) {
  FileSpec ownFile;
  const bool knowsFile = own && type == fileReferenceType && locateFile(own, ownFile) == noError;
  for (std::int16_t index = 1; index <= referenceCount(); ++index) {
    DataReferenceEntry* entry = entryWithHandler(index);
    if (!entry) continue;
    // Both flags are cleared for each entry that has a handler, even if no file is given or the
    // type differs. An entry without a handler keeps its flags.
    entry->flags &= ~(dataInMovieFile | dataNotResolved);
    if (!own || entry->type != type) continue;
    // Must come before the locator is made relative, since makeLocatorRelative chooses its way by
    // this flag.
    if (handlerSaysEqual(*entry, own)) entry->flags |= dataInMovieFile;
    if (knowsFile) makeLocatorRelative(*entry, ownFile);
  }
  return noError;
}

std::int32_t StandardHandler::isFileComplete(std::int16_t index, Handle locator,
                                             std::uint8_t* complete) {
  tell(complete, true);
  std::int32_t first = 0, end = 0, length = 0;
  if (const std::int32_t error = SampleTableGetDataRange(target_, index, &first, &end))
    return error;
  FileSpec file;
  ErrorCode error = locateFile(locator, file);
  if (!error) error = dataForkLength(file, length);
  // The file need only reach the end of the last chunk used in it: with an end of 5000, a length
  // of 5000 is enough and 4999 is not.
  tell(complete, !error && length >= end);
  return error;
}

// ---- Data handlers -----------------------------------------------------------------------------

std::int32_t StandardHandler::storeDataHandler(std::int16_t index, InstanceReference handler) {
  DataReferenceEntry* entry = entryAt(index);
  if (!entry) return dataReferenceIndexError;
  // An instance stored before isn't closed here, so the caller has to do that first, as
  // setDataHandler does.
  entry->handler = handler;
  return noError;
}

void StandardHandler::describeDataHandler(const DataReferenceEntry& entry) {
  // One description is kept for all entries and is looked up again only when the subtype changes.
  // A type of 0 means that none has been found yet.
  if (dataHandlerDescription_.type != 0 && dataHandlerDescription_.subtype == entry.type) return;
  ComponentDescription found = {};
  if (GetComponentDescription(entry.handler, &found, dataHandlerName_, nullptr, nullptr) == noError)
    dataHandlerDescription_ = {0, found.type, found.subtype, found.manufacturer, found.flags, 0, 0};
}

std::int32_t StandardHandler::giveReference(DataReferenceEntry& entry) {
  // An entry's handler is told once; closing the handler or replacing the reference makes it due
  // again.
  if (entry.given) return noError;
  const std::int32_t error = DataHandlerSetDataRef(entry.handler, entry.reference);
  entry.given = error == noError;
  // The handler holds the data from here on, so the entry keeps just the part before it: 40 bytes
  // with 30 of data behind the name shrink to 10. Writing the list asks the handler for them
  // again.
  if (entry.given && belongsToItsHandler(entry.reference, entry.type))  // which took the data out
    setHandleLength(entry.reference, std::ssize(bytesOf(entry.reference)) -
                                         std::ssize(storedDataBehind(entry.reference)));
  return error;
}

DataReferenceEntry* StandardHandler::entryWithHandler(std::int16_t index) {
  // Index 0 stands for the first entry. Null comes back both for a bad index and for an entry
  // whose handler can't be found or opened.
  if (index == 0) index = 1;
  DataReferenceEntry* entry = entryAt(index);
  if (!entry || entry->handler) return entry;
  ComponentReference component = 0;
  // A handler that can also write is preferred; one that only reads is looked for if there is
  // none.
  for (const std::uint32_t abilities :
       {dataHandlerCanRead | dataHandlerCanWrite, dataHandlerCanRead})
    if (!component)
      component = FindDataHandlerForReference(entry->reference, entry->type, abilities);
  const InstanceReference handler = component ? OpenComponentInstance(component) : 0;
  if (!handler) return nullptr;
  // Set before the calls below, because openReading comes back to this method and must find the
  // instance here instead of opening a second one.
  entry->handler = handler;
  MediaHandlerStoreDataHandler(target_, index, handler);
  describeDataHandler(*entry);
  // Failures are not reported: the entry still has a handler, and callers that need the reference
  // given or the data open ask for it again and get the error.
  if (giveReference(*entry) == noError && enabled_) openReading(index);
  return entry;
}

std::int32_t StandardHandler::getDataHandler(std::int16_t index, InstanceReference* handler) {
  // A handler that can't be opened is no error here: a valid index gives noError and a handler of
  // 0.
  const DataReferenceEntry* entry = entryAt(index) ? entryWithHandler(index) : nullptr;
  tell(handler, entry ? entry->handler : 0);
  return entryAt(index) ? noError : dataReferenceIndexError;
}

std::int32_t StandardHandler::setDataHandler(std::int16_t index, InstanceReference handler) {
  DataReferenceEntry* entry = entryAt(index);
  if (!entry) return dataReferenceIndexError;
  if (!handler) return invalidHandlerError;
  // The same instance may be set again and must then stay open. Another one replaces it, and
  // closeHandler ends reading and writing first.
  if (handler != entry->handler) entry->closeHandler();
  if (media_) MediaMarkChanged(media_);
  return MediaHandlerStoreDataHandler(target_, index, handler);
}

std::int32_t StandardHandler::getDataHandlerDescription(std::int16_t index,
                                                        FourCharacterCode* subtype,
                                                        CountedText name,
                                                        FourCharacterCode* manufacturer) {
  const DataReferenceEntry* entry = entryWithHandler(index);
  if (!entry) return dataReferenceIndexError;
  ComponentDescription found = {};
  if (const ErrorCode error =
          GetComponentDescription(entry->handler, &found, nullptr, nullptr, nullptr))
    return error;
  tell(subtype, found.subtype);
  tell(manufacturer, found.manufacturer);
  // Kept: the name is that of the handler described last, whatever the index.
  const auto kept = bytesOf(dataHandlerName_);
  // The first byte is the length of the name: a 5 takes the five characters after it.
  if (name) storeCounted(name, kept.empty() ? "" : charactersOf(kept).substr(1, kept[0]));
  return noError;
}

std::int32_t StandardHandler::getChunkDataHandler(std::int32_t chunk, InstanceReference* handler) {
  tell(handler, 0);
  ChunkPlace place;
  if (!table_ || SampleTableChunkToSample(target_, chunk, &place) != noError) return parameterError;
  const std::int16_t index = table_->dataReferenceOf(place.descriptionIndex);
  // Index 0 is refused before the call, as openReading would take it for the first entry. On
  // success the handler is open for reading, which readRun relies on.
  const std::int32_t error = index == 0 ? parameterError : openReading(index);
  // Two errors reach the caller as they are; the others become parameterError.
  if (error)
    return error == changedMeanwhileError || error == tooManyFilesError ? error : parameterError;
  tell(handler, entryAt(index)->handler);
  return noError;
}

// ---- Reading and writing through them ----------------------------------------------------------

/// All at once: both the references and the chunks may be many.
void StandardHandler::measureDataRanges() {
  struct Extent {
    std::int32_t lowest, highest, highestChunk;
  };
  std::map<std::int16_t, Extent> extents;
  for (std::int32_t chunk = 1; chunk <= table_->chunkCount(); ++chunk) {
    ChunkPlace place;
    if (table_->chunkToSample(chunk, place) != noError) continue;
    const std::int32_t offset = table_->chunkOffsets[static_cast<std::size_t>(chunk - 1)];
    const std::int16_t reference = table_->dataReferenceOf(place.descriptionIndex);
    Extent& extent = extents.try_emplace(reference, Extent{offset, offset, chunk}).first->second;
    extent.lowest = std::min(extent.lowest, offset);
    // The equal sign lets the later of two chunks at one offset count as the highest.
    if (offset >= extent.highest)
      std::tie(extent.highest, extent.highestChunk) = std::pair(offset, chunk);
  }
  auto& ranges = table_->dataRanges;
  for (const auto& [index, extent] : extents) {
    std::int32_t size = 0;
    // Only the chunk that starts last is asked for its size. Chunks at 100, 900 and 500, with 50
    // bytes in the second, give the range from 100 to 950.
    SampleTableGetChunk(target_, extent.highestChunk, &size, nullptr);
    const std::int32_t end = clampedTo32Bits(std::int64_t{extent.highest} + size);
    ranges.try_emplace(index, SampleTable::DataRange{extent.lowest, end});
  }
  // References without chunks get an empty range, so that getDataRange finds them measured and
  // doesn't go through the chunks again.
  for (std::int16_t index = 1; index <= referenceCount(); ++index) ranges.try_emplace(index);
}

std::int32_t StandardHandler::getDataRange(std::int16_t index, std::int32_t* first,
                                           std::int32_t* end) {
  if (!table_) return noSampleTableError;
  if (!table_->dataRanges.contains(index)) measureDataRanges();
  // An index that measuring didn't cover gets an empty range here and ends in parameterError, with
  // -1 for both bounds.
  const auto range = table_->dataRanges[index];
  tell(first, range ? range->first : -1);
  tell(end, range ? range->end : -1);
  return range ? noError : parameterError;
}

void StandardHandler::sendPlaybackHints(std::int16_t index) {
  std::int32_t first = 0, end = 0, total = 0;
  if (SampleTableGetDataRange(target_, index, &first, &end) != noError) return;
  MediaHandlerGetDataSize(target_, 0, mediaDuration_, &total);
  // The rate is that of the whole media: 600,000 bytes over a duration of 6000 at 600 units a
  // second make 60,000 bytes a second. A media without duration gives 0. The product needs 64
  // bits.
  const std::int64_t bytesPerSecond =
      mediaDuration_ > 0 ? std::int64_t{total} * timeScale_ / mediaDuration_ : 0;
  DataHandlerSetPlaybackHints(entryAt(index)->handler, 0, first, end,
                              clampedTo32Bits(bytesPerSecond));
}

/// Not if the track shows none of the samples there, as of a clip that was taken out again.
bool StandardHandler::isNeeded(std::int16_t index) {
  const Track track = media_ ? MediaGetTrack(media_) : nullptr;
  // Wherever this can't be decided, the reference counts as needed, so that setEnabled reports the
  // error and doesn't hide it. That holds for failed lookups below, too.
  if (!track || SampleTableGetDataRange(target_, index, nullptr, nullptr) != noError) return true;
  for (const EditPiece& piece : piecesOf(**track, 0, (*track)->header.duration)) {
    ChunkPlace place, last;
    if (isEmpty(piece)) continue;
    if (findChunks(piece.mediaTime, std::min(piece.mediaEnd, table_->duration), place, last))
      return true;
    // The loop reuses place for each chunk; its first value is read only to start the count.
    for (std::int32_t chunk = place.chunk; chunk <= last.chunk; ++chunk)
      if (table_->chunkToSample(chunk, place) != noError ||
          table_->dataReferenceOf(place.descriptionIndex) == index)
        return true;
  }
  return false;
}

std::int32_t StandardHandler::openReading(std::int16_t index) {
  DataReferenceEntry* entry = entryWithHandler(index);
  if (!entry) return noDataHandlerError;
  // With enabled_ set, entryWithHandler may just have opened it.
  if (entry->reading) return noError;
  if (const std::int32_t error = giveReference(*entry)) return error;
  // Checked before opening: offsets from the movie would not fit another file that has taken the
  // place of its own.
  if (movie_ && leadsToItsFile(**movie_, entry->reference, entry->type) && hasLostItsFile(**movie_))
    return changedMeanwhileError;
  sendPlaybackHints(index);
  const std::int32_t error = DataHandlerOpenForRead(entry->handler);
  // Set only on success, so that closeReading closes just what was opened.
  entry->reading = error == noError;
  return error;
}

/// What isn't open can't be an older file, and stays closed: there may be hundreds.
std::int32_t StandardHandler::readsOlderFile(Movie movie, std::uint8_t* reads) {
  std::uint8_t isThere = true;
  for (std::int16_t index = 1; isThere && index <= referenceCount(); ++index) {
    const DataReferenceEntry& entry = *entryAt(index);
    if (entry.reading && leadsToItsFile(**movie, entry.reference, entry.type))
      DataHandlerIsFileStillThere(entry.handler, &isThere);
  }
  tell(reads, !isThere);
  return noError;
}

std::int32_t StandardHandler::openWriting(std::int16_t index) {
  DataReferenceEntry* entry = entryWithHandler(index);
  if (!entry) return noDataHandlerError;
  if (entry->writing) return noError;
  if (const std::int32_t error = giveReference(*entry)) return error;
  const std::int32_t error = DataHandlerOpenForWrite(entry->handler);
  entry->writing = error == noError;
  // What was known of the room before this opening no longer counts.
  entry->roomLasts = 0;
  return error;
}

std::int32_t StandardHandler::setEnabled(bool enabled) {
  // Set first, since entryWithHandler looks at it when it opens a handler in the loop.
  enabled_ = enabled;
  for (std::int16_t index = 1; index <= referenceCount(); ++index) {
    if (!enabled) {
      // Taken from entryAt, so that no handler is opened merely to be closed.
      entryAt(index)->closeReading();
    } else if (const std::int32_t error = openReading(index); error && isNeeded(index)) {
      // Stops at the first needed reference that fails; those opened before it stay open. One that
      // isn't needed is passed over.
      return error;
    }
  }
  return noError;
}

std::int32_t StandardHandler::beginEdits(std::int16_t index) {
  editing_ = true;
  return openWriting(index);
}

std::int32_t StandardHandler::endEdits(std::int16_t index) {
  editing_ = false;
  // Index 0 means all references here, not the first one.
  if (index != 0) {
    DataReferenceEntry* entry = entryWithHandler(index);
    return entry ? entry->closeWriting() : noDataHandlerError;
  }
  std::int32_t result = noError;
  // Goes on after a failure so that each entry is closed, and returns the first error met.
  for (index = 1; index <= referenceCount(); ++index)
    if (const std::int32_t error = entryAt(index)->closeWriting(); !result) result = error;
  return result;
}

std::int32_t StandardHandler::editsChanged(TimeValue, TimeValue) {
  // Entries that aren't open get their hints from openReading later.
  for (std::int16_t index = 1; index <= referenceCount(); ++index)
    if (entryAt(index)->reading) sendPlaybackHints(index);
  return noError;
}

std::int32_t StandardHandler::idle(std::uint32_t, std::uint32_t*, TimeValue, const ScaledTime*) {
  for (std::int16_t index = 1; const DataReferenceEntry* entry = entryWithHandler(index); ++index)
    if (const std::int32_t error = DataHandlerTask(entry->handler)) return error;
  return noError;
}

std::int32_t StandardHandler::getLookAhead(std::int32_t* milliseconds) {
  std::int32_t longest = 0;
  for (std::int16_t index = 1; index <= referenceCount(); ++index) {
    // Only handlers that are open already are asked; the longest wish is told, or 0 if there is
    // none.
    const InstanceReference handler = entryAt(index)->handler;
    if (std::int32_t wanted = 0; handler && DataHandlerGetLookAhead(handler, &wanted) == noError)
      longest = std::max(longest, wanted);
  }
  tell(milliseconds, longest);
  return noError;
}

}  // namespace lumenfold
