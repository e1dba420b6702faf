// The standard handler's life, its children of 'minf', and its table of requests.
#include "handlers/standard/standard_handler.h"

#include <lumenfold/atom_containers.h>
#include <lumenfold/component_tables.h>
#include <lumenfold/derived_media.h>
#include <lumenfold/media.h>
#include <lumenfold/tracks.h>

#include "handlers/atom_tools.h"
#include "handlers/reserved_requests.h"
#include "movie/files/data_references.h"

namespace lumenfold {

// Carries a handler from opening through initialising, reading, setting up and writing to its end,
// and routes incoming requests to its methods. The methods here seldom call each other for work
// that a handler in front may take over; they send a request to target_, which is the handler
// itself until another target is set. Initialising and reading build a new table or reference list
// and hand it over with a store request, while the chunk cache is made again once the table is
// there. Writing draws on the same table, list and properties. The dispatch function at the end
// looks each request up in one table.
std::int32_t StandardHandler::open(InstanceReference self) { return setTarget(self); }

// Works on the handler's own fields and not through target_, so nothing here depends on another
// handler answering. The order matters: references, then cache, then table.
StandardHandler::~StandardHandler() {
  // Data handlers go first: closing them ends the reads into the cache's blocks.
  delete std::exchange(references_, nullptr);
  disposeCache();
  disposeTable(table_);
}

// Open calls this with the handler itself, so target_ has a value before any other request comes
// in. A later target request replaces it, and from then on the handler's questions to itself go to
// that instance first.
std::int32_t StandardHandler::setTarget(InstanceReference target) {
  target_ = target;
  return noError;
}

// Can run on a handler that already holds a list and a table: both are given up before new ones
// are made. With no reference the media starts with an empty list, and that counts as success.
std::int32_t StandardHandler::initialize(Media media, Handle reference, FourCharacterCode type) {
  // A cleared one-byte handle stands in as the name until a handler atom is read. It is made
  // first, so running out of memory here leaves the media, the list and the table as they were.
  dataHandlerName_ = OwnedHandle(AllocateClearedHandle(1));
  if (!dataHandlerName_) return memoryFullError;
  media_ = media;
  // Both steps allow for nothing being there: without a media there is no track, and without a
  // track movie_ stays null until setUp brings one.
  const Track track = media ? MediaGetTrack(media) : nullptr;
  movie_ = track ? TrackGetMovie(track) : nullptr;

  delete std::exchange(references_, nullptr);
  disposeTable(table_);
  SampleTable* table = nullptr;
  // Making the table and storing it are two requests to the target, so a handler in front can
  // answer the first with a table of its own and still have it stored by the second.
  if (const std::int32_t error = SampleTableNew(target_, &table)) return error;
  MediaHandlerStoreSampleTable(target_, table);
  // The new list is handed over with the request, and no pointer to it is kept here; the handler
  // that stores it becomes its owner.
  MediaHandlerStoreDataRefs(target_, new DataReferenceList);
  firstReferenceIsProvisional_ = false;
  if (!reference) return noError;
  std::int16_t index = 0;
  if (const std::int32_t error = MediaHandlerAddDataRef(target_, &index, reference, type))
    return error;
  // Set only after the reference was added without error, so the add request itself still runs
  // with the flag false. Reading a 'dinf' atom clears it again, because the list it belonged to is
  // then replaced.
  firstReferenceIsProvisional_ = true;
  return noError;
}

// Takes over what the movie knows about the media, then gets the cache and the data references
// ready. The fields are filled in first because the requests that follow may come back to this
// handler and read them.
std::int32_t StandardHandler::setUp(const MediaHandlerSetupRecord* setup) {
  if (!setup) return parameterError;
  isSetUp_ = true;
  movie_ = setup->movie;
  timeBase_ = setup->timeBase;
  timeScale_ = setup->mediaTimeScale;
  mediaDuration_ = setup->mediaDuration;
  if (const std::int32_t error = ChunkCacheCreate(target_)) return error;
  // References are numbered from 1. Entries without a data handler, and those already given, are
  // passed over. A failure ends the setup only when isNeeded says so: if the second of three
  // references fails and isn't needed, the third is still tried and the result is noError.
  for (std::int16_t index = 1; index <= referenceCount(); ++index)
    if (DataReferenceEntry* entry = entryWithHandler(index); entry && !entry->given)
      if (const std::int32_t error = giveReference(*entry); error && isNeeded(index)) return error;
  return noError;
}

std::int32_t StandardHandler::setMediaTimeScale(TimeScale scale) {
  timeScale_ = scale;
  return noError;
}

std::int32_t StandardHandler::getProperties(AtomContainer* properties) {
  tell(properties, properties_);
  return noError;
}

// Keeps a copy, so the caller's container stays the caller's. The old properties are let go only
// once the copy has succeeded; after an error they are still in place. Passing null leaves copy
// null and so removes the properties.
std::int32_t StandardHandler::setProperties(AtomContainer properties) {
  AtomContainer copy = nullptr;
  if (properties)
    if (const ErrorCode error = AtomContainerCopySubtree(properties, rootAtom, &copy)) return error;
  properties_ = OwnedHandle(copy);
  // Before setUp nobody is told of the change; the new properties are simply there when the
  // handler is set up.
  if (isSetUp_) DerivedMediaPropertiesChanged(target_);
  return noError;
}

std::int32_t StandardHandler::getLead(TimeValue* lead) {
  tell(lead, 0);
  return noError;
}

std::int32_t StandardHandler::isCompatible(std::uint8_t* compatible, Media, InstanceReference) {
  tell(compatible, true);
  return noError;
}

std::int32_t StandardHandler::getDrawFlags(std::uint32_t* flags) {
  tellOpaque(flags, true);
  return noError;
}

// ---- Media information -------------------------------------------------------------------------

std::int32_t StandardHandler::readHandlerAtom(AtomReaderCursor* cursor) {
  // The reader takes the address of a plain handle and may change it, so ownership is given up for
  // the call. Whatever handle comes back is owned again straight away, also when the read failed.
  Handle name = dataHandlerName_.release();
  const ErrorCode error = AtomReaderReadHandlerDescription(cursor, &dataHandlerDescription_, &name);
  dataHandlerName_ = OwnedHandle(name);
  // After a good read the cursor is moved past what is left of the atom; after an error it stays
  // where the reader stopped.
  return error ? error : AtomReaderSkip(cursor);
}

std::int32_t StandardHandler::readDataInformationAtom(AtomReaderCursor* cursor) {
  // The new list is read completely before the old one is touched. If reading fails, the
  // unique_ptr frees the half-read list and references_ remains as it was.
  auto list = std::make_unique<DataReferenceList>();
  if (const ErrorCode error = list->read(cursor, movie_)) return error;
  // The old list goes before the store request, and with it a reference that initialize may have
  // added, hence the flag is cleared too.
  delete std::exchange(references_, nullptr);
  firstReferenceIsProvisional_ = false;
  return MediaHandlerStoreDataRefs(target_, list.release());
}

std::int32_t StandardHandler::readSampleTableAtom(AtomReaderCursor* cursor) {
  // Cached blocks belong to chunk numbers of the table that is about to be replaced, so the cache
  // goes first. A new one is made only after the new table has been read and its size noted.
  ChunkCacheDispose(target_);
  if (const std::int32_t error = SampleTableRead(target_, cursor, 0)) return error;
  noteTableSize();
  return ChunkCacheCreate(target_);
}

std::int32_t StandardHandler::readPropertiesAtom(AtomReaderCursor* cursor) {
  Handle properties = nullptr;
  const ErrorCode error = AtomReaderReadRestToHandle(cursor, &properties);
  // Whatever the reader left in the handle replaces the old properties, also after an error.
  // Unlike setProperties, this sends no notice of a change.
  properties_ = OwnedHandle(properties);
  return error;
}

std::int32_t StandardHandler::readInformation(AtomReaderCursor* cursor, Media media) {
  // The same as reading with no extra entries. It goes through the target, so a handler in front
  // that answers only the longer request takes part here as well.
  return MediaHandlerReadInformationWithEntries(target_, cursor, media, 0, nullptr);
}

std::int32_t StandardHandler::readInformationWithEntries(AtomReaderCursor* cursor, Media,
                                                         std::int16_t count,
                                                         const AtomParseEntry* entries) {
  // The count must not be negative, since it forms the end of the range copied below. With a count
  // of 0 the entries may be null, as the range is then empty.
  if (!cursor || count < 0) return parameterError;
  std::vector<AtomParseEntry> children = {
      childReadBy<&StandardHandler::readHandlerAtom>("hdlr"_4cc, atomOnce, this),
      childReadBy<&StandardHandler::readDataInformationAtom>("dinf"_4cc, atomOnce, this),
      childReadBy<&StandardHandler::readSampleTableAtom>("stbl"_4cc, atomOnce, this),
      childReadBy<&StandardHandler::readPropertiesAtom>("code"_4cc, atomOnce, this),
  };
  // The caller's entries follow the four of this handler, so a handler in front can add its own
  // children of the atom without repeating these. With two extra entries, six are passed to the
  // parser.
  children.insert(children.end(), entries, entries + count);
  return AtomReaderParseChildren(cursor, static_cast<std::int16_t>(children.size()),
                                 children.data());
}

/// Of all chunks: the last one may lie within another.
std::int32_t StandardHandler::endOfSamples(std::int16_t dataReference) {
  std::int64_t end = 0;
  // Chunks are numbered from 1, and without a table the loop doesn't run, which gives an end of 0.
  for (std::int32_t chunk = 1; table_ && chunk <= table_->chunkCount(); ++chunk) {
    ChunkPlace place;
    std::int32_t size = 0, offset = 0;
    // A chunk counts only if it can be found, its description uses this data reference and its
    // place is known; others are passed over without an error. With chunks at 0 of 400 bytes and
    // at 100 of 50 bytes, the ends are 400 and 150, and the result is 400.
    if (table_->chunkToSample(chunk, place) == noError &&
        table_->dataReferenceOf(place.descriptionIndex) == dataReference &&
        SampleTableGetChunk(target_, chunk, &size, &offset) == noError)
      end = std::max(end, std::int64_t{offset} + size);
  }
  // The sum is made in 64 bits because offset and size can each fit in 32 while their sum doesn't:
  // 2147483000 + 1000 is 2147484000, above the largest signed value, 2147483647. It is brought
  // back into range only here.
  return clampedTo32Bits(end);
}

std::int32_t StandardHandler::writeInformation(AtomWriter* writer) {
  // Checked before the first atom is written, so a handler without a list adds nothing to the
  // writer.
  if (!references_) return noDataReferenceListError;
  references_->forgetRoom();  // the movie that is being written may take it
  if (const ErrorCode error = WriteHandlerAtom(writer, &dataHandlerDescription_, dataHandlerName_))
    return error;
  // The list calls this back with the number of a reference to learn how far its samples reach.
  // Each call walks through all chunks of the table.
  const auto end = [this](std::int16_t index) { return endOfSamples(index); };
  if (const std::int32_t error = references_->write(writer, end)) return error;
  if (const std::int32_t error = SampleTableWrite(target_, writer, table_)) return error;
  // Properties are optional: without them no 'code' atom is written, and the result is still
  // noError. When reading, readPropertiesAtom takes the same atom back.
  return properties_ ? WriteAtomFromHandle(writer, properties_, "code"_4cc) : noError;
}

// ---- The table ---------------------------------------------------------------------------------

namespace {

using Handler = StandardHandler;

// Declared without a body, so that only requests matching the specialisation below can be used.
// Its parameter list is taken from the first request, and the second must accept the same
// arguments. A count of samples, for example, is asked of the target as SampleTableCountSamples,
// so a handler in front that answers that one changes both.
template <const auto& Request, const auto& Other, typename = std::remove_cvref_t<decltype(Request)>>
struct AsksTarget;

/// A line for a request that the target answers under another number.
template <const auto& Request, const auto& Other, int Selector, typename... Parameters>
struct AsksTarget<Request, Other, ComponentRequest<Selector, std::int32_t(Parameters...)>>
    : Answers<Request, &Handler::askTarget<Other, Parameters...>> {};

// Given for the reserved requests 1033 and 1039 in place of the result the other reserved numbers
// have.
constexpr std::int32_t notInUse = -12345678;

using Table = ComponentSelectorTable<
    Handler, 0x00040006,  //
    Answers<TargetRequest, &Handler::setTarget>,
    Answers<MediaHandlerInitialize, &Handler::initialize>,
    Answers<MediaHandlerSetUp, &Handler::setUp>,
    Answers<MediaHandlerSetMediaTimeScale, &Handler::setMediaTimeScale>,
    Answers<MediaHandlerReadInformation, &Handler::readInformation>,
    Answers<MediaHandlerReadInformationWithEntries, &Handler::readInformationWithEntries>,
    Answers<MediaHandlerWriteInformation, &Handler::writeInformation>,
    Answers<MediaHandlerGetProperties, &Handler::getProperties>,
    Answers<MediaHandlerSetProperties, &Handler::setProperties>,
    Answers<MediaHandlerGetLead, &Handler::getLead>,
    Answers<MediaHandlerIsCompatible, &Handler::isCompatible>,
    Answers<MediaHandlerGetDrawFlags, &Handler::getDrawFlags>,

    // Data references
    Answers<MediaHandlerStoreDataRefs, &Handler::storeDataRefs>,
    Answers<MediaHandlerStoreDataHandler, &Handler::storeDataHandler>,
    Answers<MediaHandlerCountDataRefs, &Handler::countDataRefs>,
    Answers<MediaHandlerGetDataRef, &Handler::getDataRef>,
    Answers<MediaHandlerSetDataRef, &Handler::setDataRef>,
    Answers<MediaHandlerAddDataRef, &Handler::addDataRef>,
    Answers<MediaHandlerSetDataRefFlags, &Handler::setDataRefFlags>,
    Answers<MediaHandlerCompareDataRef, &Handler::compareDataRef>,
    Answers<MediaHandlerMakeDataRefsRelative, &Handler::makeDataRefsRelative>,
    Answers<MediaHandlerIsFileComplete, &Handler::isFileComplete>,
    Answers<MediaHandlerGetDataHandler, &Handler::getDataHandler>,
    Answers<MediaHandlerSetDataHandler, &Handler::setDataHandler>,
    Answers<MediaHandlerGetDataHandlerDescription, &Handler::getDataHandlerDescription>,
    Answers<SampleTableGetChunkDataHandler, &Handler::getChunkDataHandler>,
    Answers<SampleTableGetDataRange, &Handler::getDataRange>,
    Answers<MediaHandlerReadsOlderFile, &Handler::readsOlderFile>,
    Answers<MediaHandlerSetEnabled, &Handler::setEnabled>,
    Answers<MediaHandlerBeginEdits, &Handler::beginEdits>,
    Answers<MediaHandlerEndEdits, &Handler::endEdits>,
    Answers<MediaHandlerEditsChanged, &Handler::editsChanged>,
    Answers<MediaHandlerIdle, &Handler::idle>,
    Answers<MediaHandlerGetLookAhead, &Handler::getLookAhead>,

    // The sample table
    Answers<SampleTableNew, &Handler::newTable>,
    Answers<SampleTableDispose, &Handler::disposeTable>,
    Answers<MediaHandlerStoreSampleTable, &Handler::storeTable>,
    Answers<SampleTableRead, &Handler::readTable>, Answers<SampleTableWrite, &Handler::writeTable>,
    Answers<SampleTableCountChunks, &Handler::countChunks>,
    Answers<SampleTableCountDescriptions, &Handler::countDescriptions>,
    Answers<SampleTableCountSamples, &Handler::countSamples>,
    Answers<MediaHandlerCountSyncSamples, &Handler::countSyncSamples>,
    Answers<SampleTableTimeToSample, &Handler::findSampleAt>,
    Answers<SampleTableSampleToTime, &Handler::findTiming>,
    Answers<SampleTableSampleToChunk, &Handler::findChunkOf>,
    Answers<SampleTableChunkToSample, &Handler::findChunk>,
    Answers<SampleTableGetBytes, &Handler::getBytes>,
    Answers<SampleTableGetChunk, &Handler::getChunk>,
    Answers<SampleTableGetChunkDetails, &Handler::getChunkDetails>,
    Answers<SampleTableFindSyncSamples, &Handler::findSyncSamples>,
    Answers<SampleTableGetLongestSyncGap, &Handler::getLongestSyncGap>,
    Answers<SampleTableGetSyncTime, &Handler::findSyncTime>,
    Answers<SampleTableFindShadowSync, &Handler::findShadowSync>,
    Answers<MediaHandlerSetShadowSync, &Handler::setShadowSync>,
    Answers<MediaHandlerGetShadowSync, &Handler::getShadowSync>,
    Answers<MediaHandlerSetSampleId, &Handler::setSampleId>,
    Answers<MediaHandlerGetSampleId, &Handler::getSampleId>,
    Answers<MediaHandlerFindSampleById, &Handler::findSampleById>,
    Answers<SampleTableGetDescription, &Handler::getStoredDescription>,
    Answers<SampleTableReplaceDescription, &Handler::storeDescription>,
    Answers<MediaHandlerFindOrAddDescription, &Handler::findOrAddDescription>,
    Answers<SampleTableFindDescriptionChange, &Handler::findDescriptionChange>,
    Answers<SampleTableGetPacketSamples, &Handler::getPacketSamples>,
    Answers<SampleTableGetGroupBytes, &Handler::getGroupBytes>,

    // Samples
    AsksTarget<MediaHandlerCountDescriptions, SampleTableCountDescriptions>,
    AsksTarget<MediaHandlerCountSamples, SampleTableCountSamples>,
    AsksTarget<MediaHandlerGetSyncTime, SampleTableGetSyncTime>,
    AsksTarget<MediaHandlerGetSampleReference, SampleTableGetReference>,
    AsksTarget<MediaHandlerGetSampleReferences, SampleTableGetReferences>,
    Answers<MediaHandlerGetDescription, &Handler::getDescription>,
    Answers<MediaHandlerReplaceDescription, &Handler::replaceDescription>,
    Answers<MediaHandlerSampleToTime, &Handler::sampleToTime>,
    Answers<MediaHandlerTimeToSample, &Handler::timeToSample>,
    Answers<MediaHandlerGetDataSize, &Handler::getDataSize>,
    Answers<MediaHandlerFindBoundary, &Handler::findBoundary>,
    Answers<MediaHandlerGetLoadTable, &Handler::getLoadTable>,
    Answers<SampleTableGetReferences, &Handler::getReferences>,
    Answers<SampleTableGetReference, &Handler::getReference>,
    Answers<MediaHandlerGetSample, &Handler::getSample>,
    Answers<MediaHandlerSetChunkSizes, &Handler::setChunkSizes>,
    Answers<MediaHandlerGetChunkSizes, &Handler::getChunkSizes>,
    Answers<MediaHandlerAddSample, &Handler::addSample>,
    Answers<MediaHandlerAddSampleReference, &Handler::addSampleReference>,
    Answers<MediaHandlerAddSampleReferences, &Handler::addSampleReferences>,
    Answers<MediaHandlerAddExistingSamples, &Handler::addExistingSamples>,
    Answers<SampleTableAdd, &Handler::addToTable>,
    Answers<SampleTableAddExisting, &Handler::addExistingToTable>,

    // The chunk cache
    Answers<ChunkCacheCreate, &Handler::createCache>,
    Answers<ChunkCacheDispose, &Handler::disposeCache>,
    Answers<MediaHandlerStoreChunkCache, &Handler::storeCache>,
    Answers<ChunkCacheSetMode, &Handler::setCacheMode>,
    Answers<ChunkCacheSetChunkCount, &Handler::setChunkCount>,
    Answers<ChunkCacheSetBlockFormat, &Handler::setBlockFormat>,
    Answers<ChunkCacheGetTable, &Handler::getBlockTable>,
    Answers<ChunkCacheGetBlock, &Handler::getBlock>, Answers<ChunkCacheLoad, &Handler::loadChunk>,
    Answers<ChunkCacheLoadRange, &Handler::loadChunks>,
    Answers<ChunkCacheCopyBytes, &Handler::copyCachedBytes>,
    Answers<ChunkCacheDiscard, &Handler::discardBlock>,
    Answers<ChunkCacheMakePurgeable, &Handler::makeBlockPurgeable>,
    Answers<ChunkCacheUnlock, &Handler::unlockBlock>,
    Answers<ChunkCacheRelease, &Handler::releaseBlock>,
    Answers<ChunkCacheGiveBack, &Handler::giveBlockBack>,
    Answers<ChunkCacheAct, &Handler::actOnChunks>,
    Answers<MediaHandlerLoadRange, &Handler::loadRange>,
    Answers<MediaHandlerEndLoading, &Handler::endLoading>,

    // For the handlers in front to answer
    Accepts<MediaHandlerDrawNow>, Accepts<MediaHandlerPreroll>,
    Accepts<MediaHandlerPrerollComplete>, Accepts<MediaHandlerInvalidate>,
    Accepts<MediaHandlerTimeChanged>, Accepts<MediaHandlerSetRate>, Accepts<MediaHandlerSetVolume>,
    Accepts<MediaHandlerSetDimensions>, Accepts<MediaHandlerSetClip>,
    Accepts<MediaHandlerSetMatrix>, Accepts<MediaHandlerSetPort>, Accepts<MediaHandlerSetMatte>,
    Accepts<MediaHandlerGetLastIdleResult>, Accepts<MediaHandlerSetMovieTimeScale>,
    Accepts<MediaHandlerTakeSettings>, Accepts<MediaHandlerGetPlaybackMargin>,
    Accepts<MediaHandlerSetPlayRange>, Accepts<MediaHandlerGetNextChange>,
    Accepts<MediaHandlerGetSourceRegion>, Accepts<MediaHandlerSetHints>,
    Accepts<MediaHandlerGetHints>,

    Reserved<7>, Reserved<13>, Reserved<55>, Reserved<56>, Reserved<57>, Reserved<58>, Reserved<59>,
    Reserved<788, parameterError>, Reserved<791, parameterError>, Reserved<795>, Reserved<796>,
    Reserved<1027>, Reserved<1032>, Reserved<1033, notInUse>, Reserved<1039, notInUse>>;

}  // namespace

// The single way in for requests to this component. C linkage keeps the name plain and the
// visibility exports it, so whoever looks the function up by name depends on both staying as they
// are.
extern "C" [[gnu::visibility("default")]] Word STMediaComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  return Table::answer(request, storage);
}

}  // namespace lumenfold
