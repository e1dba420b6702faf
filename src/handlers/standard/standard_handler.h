// The standard media handler: all about a media that doesn't depend on its kind. Its routines are
// spread over the files of this folder by subject. What it needs of itself, it asks of its target.
#pragma once

#include <lumenfold/media_samples.h>

#include "handlers/standard/chunk_cache.h"
#include "handlers/standard/data_reference_list.h"
#include "handlers/standard/sample_table.h"

namespace lumenfold {

// Holds the state of one media and answers the requests made of it: its sample table, its list of
// data references and a cache of loaded chunks. A time is turned into a sample and a sample into a
// chunk by the table; the chunk's description names the data reference, and the list leads from
// there to the data handler. Requests go out through target_, so that a handler in front can
// answer them, while the private helpers work directly on the fields. Initialising comes first,
// then reading if there is something to read, then setUp, which makes the cache and prepares the
// references.
class StandardHandler {
 public:
  // ---- standard_handler.cpp --------------------------------------------------------------------
  std::int32_t open(InstanceReference self);
  ~StandardHandler();
  std::int32_t setTarget(InstanceReference);
  std::int32_t initialize(Media, Handle reference, FourCharacterCode type);
  std::int32_t setUp(const MediaHandlerSetupRecord*);
  std::int32_t setMediaTimeScale(TimeScale);
  std::int32_t readInformation(AtomReaderCursor*, Media);
  // The entries describe children that a handler in front wants to read itself; they are placed
  // after the four that this handler reads.
  std::int32_t readInformationWithEntries(AtomReaderCursor*, Media, std::int16_t count,
                                          const AtomParseEntry*);
  std::int32_t writeInformation(AtomWriter*);
  std::int32_t getProperties(AtomContainer*);
  std::int32_t setProperties(AtomContainer);
  std::int32_t getLead(TimeValue*);
  std::int32_t isCompatible(std::uint8_t*, Media, InstanceReference);
  std::int32_t getDrawFlags(std::uint32_t*);

  // ---- data_references.cpp ---------------------------------------------------------------------
  std::int32_t storeDataRefs(DataReferenceList*);
  std::int32_t storeDataHandler(std::int16_t index, InstanceReference);
  std::int32_t countDataRefs(std::int16_t*);
  // The index counts from 1, as in the loop of setUp and in the index that a sample description
  // carries.
  std::int32_t getDataRef(std::int16_t index, Handle*, FourCharacterCode* type,
                          std::uint32_t* flags);
  std::int32_t setDataRef(std::int16_t index, Handle, FourCharacterCode type);
  // Index is written by this call; initialize passes a variable set to 0 and doesn't need the
  // number it gets back.
  std::int32_t addDataRef(std::int16_t* index, Handle, FourCharacterCode type);
  std::int32_t setDataRefFlags(std::int16_t index, std::uint32_t flags);
  std::int32_t compareDataRef(std::int16_t index, Handle, FourCharacterCode type,
                              std::uint8_t* equal);
  std::int32_t makeDataRefsRelative(FourCharacterCode type, Handle own);
  std::int32_t isFileComplete(std::int16_t index, Handle locator, std::uint8_t* complete);
  std::int32_t getDataHandler(std::int16_t index, InstanceReference*);
  std::int32_t setDataHandler(std::int16_t index, InstanceReference);
  std::int32_t getDataHandlerDescription(std::int16_t index, FourCharacterCode* subtype,
                                         CountedText name, FourCharacterCode* manufacturer);
  std::int32_t getChunkDataHandler(std::int32_t chunk, InstanceReference*);
  std::int32_t getDataRange(std::int16_t index, std::int32_t* first, std::int32_t* end);
  std::int32_t readsOlderFile(Movie, std::uint8_t* reads);
  std::int32_t setEnabled(bool);
  std::int32_t beginEdits(std::int16_t index);
  std::int32_t endEdits(std::int16_t index);
  std::int32_t editsChanged(TimeValue, TimeValue);
  std::int32_t idle(std::uint32_t, std::uint32_t*, TimeValue, const ScaledTime*);
  std::int32_t getLookAhead(std::int32_t* milliseconds);

  // ---- table_requests.cpp ----------------------------------------------------------------------
  std::int32_t newTable(SampleTable**);
  std::int32_t disposeTable(SampleTable*);
  std::int32_t storeTable(SampleTable*);
  // Readers of the 'stbl' atom come here through SampleTableRead and pass 0 as the second
  // argument.
  std::int32_t readTable(AtomReaderCursor*, Word);
  // The table comes as an argument: writeInformation passes its own table_, and the request may
  // reach a handler in front that stores nothing itself.
  std::int32_t writeTable(AtomWriter*, SampleTable*);
  std::int32_t countChunks(std::int32_t*);
  std::int32_t countDescriptions(std::int32_t*);
  std::int32_t countSamples(std::int32_t*);
  std::int32_t countSyncSamples(std::int32_t*);
  std::int32_t findSampleAt(TimeValue, SampleTiming*);
  std::int32_t findTiming(std::int32_t sample, SampleTiming*);
  std::int32_t findChunkOf(std::int32_t sample, ChunkPlace*);
  std::int32_t findChunk(std::int32_t chunk, ChunkPlace*);
  std::int32_t getBytes(std::int32_t first, std::int32_t count, std::int32_t* size);
  // Size and offset are 32 bits each, so code that adds them has to widen first, as endOfSamples
  // does.
  std::int32_t getChunk(std::int32_t chunk, std::int32_t* size, std::int32_t* offset);
  std::int32_t getChunkDetails(std::int32_t sample, std::int16_t forward, std::int32_t* chunk,
                               std::int32_t* offset, std::int32_t* size, Handle* description,
                               std::int32_t* descriptionIndex, std::int32_t* indexInChunk,
                               std::int32_t* samplesInChunk, std::int32_t* adjacentChunk);
  std::int32_t findSyncSamples(std::int32_t sample, std::int16_t forward, std::int32_t* previous,
                               std::int32_t* next, std::int16_t* isSync);
  std::int32_t getLongestSyncGap(std::int32_t*);
  std::int32_t findSyncTime(TimeValue, TimeValue*);
  std::int32_t findShadowSync(std::int32_t sample, std::int16_t forward, std::int16_t* found,
                              std::int32_t* syncSample, std::int32_t* previous, std::int32_t* next);
  std::int32_t setShadowSync(std::int32_t sample, std::int32_t syncSample);
  std::int32_t getShadowSync(std::int32_t sample, std::int32_t* syncSample);
  std::int32_t setSampleId(std::int32_t sample, std::uint32_t id);
  std::int32_t getSampleId(std::int32_t sample, std::uint32_t* id);
  std::int32_t findSampleById(std::uint32_t id, std::int32_t* sample);
  std::int32_t getStoredDescription(std::int32_t index, Handle*);
  // Answers the request on the level of the table, and replaceDescription the one on the level of
  // the media. The two have different numbers, so a handler in front can take over either of them
  // alone.
  std::int32_t storeDescription(std::int32_t index, Handle);
  std::int32_t findOrAddDescription(Handle, std::int32_t* index, std::int16_t* dataReference);
  std::int32_t findDescriptionChange(std::int32_t sample, std::int32_t descriptionIndex,
                                     std::int16_t forward, std::int32_t* found);
  std::int32_t getPacketSamples(std::int32_t, std::int32_t, std::int32_t* count);
  std::int32_t getGroupBytes(std::int32_t, std::int32_t, std::int32_t recordedSize,
                             std::int32_t* size);

  // ---- sample_queries.cpp ----------------------------------------------------------------------
  std::int32_t getDescription(std::int32_t index, Handle);
  std::int32_t replaceDescription(std::int32_t index, Handle);
  std::int32_t sampleToTime(std::int32_t sample, TimeValue*, TimeValue* duration);
  std::int32_t timeToSample(TimeValue, std::int32_t* sample, TimeValue* sampleTime,
                            TimeValue* duration);
  std::int32_t getDataSize(TimeValue, TimeValue duration, std::int32_t* size);
  std::int32_t findBoundary(std::uint16_t flags, TimeValue, FixedPoint rate, TimeValue* found, Word,
                            TimeValue describedTime);
  std::int32_t getLoadTable(Handle, TimeValue start, TimeValue end, TimeValue step,
                            std::int16_t first, std::int16_t last, std::int32_t* stepCount);

  /// Answers a request by another one with the same arguments.
  template <const auto& Request, typename... Arguments>
  std::int32_t askTarget(Arguments... arguments) {
    // Asks target_ and not this object, so a handler in front gets the second request too. The
    // arguments are passed on unchanged, pointers for results included, and the result of the
    // second request is returned as it is.
    return Request(target_, arguments...);
  }

  // ---- reading_samples.cpp ---------------------------------------------------------------------
  std::int32_t getReferences(TimeValue, TimeValue* sampleTime, Handle description,
                             std::int32_t* descriptionIndex, std::int32_t maximumCount,
                             TimeValue maximumDuration, std::int32_t maximumRecords,
                             SampleReferenceRecord*, std::int32_t* recordCount);
  std::int32_t getReference(std::int32_t* offset, std::int32_t* size, TimeValue,
                            TimeValue* sampleTime, TimeValue* duration, Handle description,
                            std::int32_t* descriptionIndex, std::int32_t maximumCount,
                            std::int32_t* count, std::uint16_t* flags);
  std::int32_t getSample(Handle data, std::int32_t maximumSize, std::int32_t* size, TimeValue,
                         TimeValue* sampleTime, TimeValue* duration, Handle description,
                         std::int32_t* descriptionIndex, std::int32_t maximumCount,
                         std::int32_t* count, std::uint16_t* flags);

  // ---- adding_samples.cpp ----------------------------------------------------------------------
  std::int32_t setChunkSizes(std::int32_t preferred, std::int32_t maximum);
  std::int32_t getChunkSizes(std::int32_t* preferred, std::int32_t* maximum);
  std::int32_t addSample(Handle data, std::int32_t offset, std::int32_t size, TimeValue duration,
                         Handle description, std::int32_t count, std::uint16_t flags, TimeValue*);
  std::int32_t addSampleReference(std::int32_t offset, std::int32_t size, TimeValue duration,
                                  Handle description, std::int32_t count, std::uint16_t flags,
                                  TimeValue*);
  std::int32_t addSampleReferences(Handle description, std::uint16_t flags, TimeValue*,
                                   TimeValue* addedDuration, std::int32_t first, std::int32_t last,
                                   SampleReferenceRecord*, std::int32_t* used);
  std::int32_t addExistingSamples(Handle description, std::int32_t count, SampleReferenceRecord*,
                                  TimeValue*);
  std::int32_t addToTable(Handle description, std::uint16_t flags, TimeValue*,
                          TimeValue* addedDuration, TimeValue* mediaDuration,
                          std::int32_t* chunkCount, std::int32_t first, std::int32_t last,
                          SampleReferenceRecord*, std::int32_t* used);
  std::int32_t addExistingToTable(Handle description, std::int32_t count, SampleReferenceRecord*,
                                  TimeValue*, std::int32_t* chunkCount, TimeValue* mediaDuration);

  // ---- chunk_loading.cpp -----------------------------------------------------------------------
  std::int32_t createCache();
  // Called both as a request and directly by the destructor. There it runs after the data handlers
  // are closed, since an unfinished read could still write into a block.
  std::int32_t disposeCache();
  std::int32_t storeCache(ChunkCache*);
  std::int32_t setCacheMode(std::uint16_t mode);
  std::int32_t setChunkCount(std::int32_t count);
  std::int32_t setBlockFormat(std::int32_t headerSize, DataCompletionProc, Word reference);
  std::int32_t getBlockTable(Handle*);
  std::int32_t getBlock(std::int32_t chunk, Handle*, std::int32_t size);
  std::int32_t loadChunk(std::int32_t chunk, Handle*, std::int32_t* size, const DataSchedule*);
  std::int32_t loadChunks(std::int32_t first, std::int32_t last, const DataSchedule*);
  std::int32_t copyCachedBytes(Handle to, std::int32_t, std::int32_t, const ChunkPlace*,
                               std::int32_t offsetInChunk, std::int32_t offsetInHandle,
                               std::int32_t size);
  std::int32_t discardBlock(Handle);
  std::int32_t makeBlockPurgeable(Handle);
  std::int32_t unlockBlock(Handle);
  std::int32_t releaseBlock(Handle);
  std::int32_t giveBlockBack(Handle);
  std::int32_t actOnChunks(std::int32_t first, std::int32_t last, std::uint32_t actions,
                           ChunkFinishedProc, Word reference);
  std::int32_t loadRange(TimeValue, TimeValue duration, std::int32_t flags);
  std::int32_t endLoading();

 private:
  // Declared here and defined with the code that uses it. The methods below take it by reference,
  // which needs no complete type.
  struct Run;
  using Records = std::span<const SampleReferenceRecord>;

  // This and the next three are passed as template arguments to childReadBy, together with this
  // object, and the parser calls them when it meets their atom. Their signatures must therefore
  // stay alike.
  std::int32_t readHandlerAtom(AtomReaderCursor*);
  std::int32_t readDataInformationAtom(AtomReaderCursor*);
  std::int32_t readSampleTableAtom(AtomReaderCursor*);
  std::int32_t readPropertiesAtom(AtomReaderCursor*);
  // Takes the number of a data reference and gives the offset just behind the furthest sample that
  // lies in it, or 0 when none does.
  std::int32_t endOfSamples(std::int16_t dataReference);

  // Gives 0 when there is no list, so loops from 1 up to this count need no check of their own.
  std::int16_t referenceCount() const {
    return references_ ? references_->count() : std::int16_t{0};
  }
  // Null when there is no list; otherwise the list decides what an index leads to. The entry
  // belongs to the list, so the pointer must not be kept across anything that replaces
  // references_.
  DataReferenceEntry* entryAt(std::int32_t index) {
    return references_ ? references_->at(index) : nullptr;
  }
  /// Null when there is no such entry, or no data handler for it.
  DataReferenceEntry* entryWithHandler(std::int16_t index);
  void forgetChunks(std::int16_t index);
  void describeDataHandler(const DataReferenceEntry&);
  // Static because it needs nothing but the entry. SetUp calls it for entries that have a data
  // handler and aren't marked as given.
  static std::int32_t giveReference(DataReferenceEntry&);
  // Decides whether setUp fails along with a reference: when this is false, the error is dropped
  // and the next one is tried.
  bool isNeeded(std::int16_t index);
  std::int32_t openReading(std::int16_t index);
  std::int32_t openWriting(std::int16_t index);
  void sendPlaybackHints(std::int16_t index);
  void measureDataRanges();

  std::int32_t findSampleBoundary(const SampleTiming&, bool forward, bool here,
                                  std::int32_t& found);
  std::int32_t findSyncBoundary(const SampleTiming&, bool forward, bool here, std::int32_t& found);
  std::int32_t findDescriptionBoundary(const SampleTiming&, bool forward, bool here,
                                       TimeValue describedTime, std::int32_t& found);

  std::int32_t describeRun(std::int32_t sample, std::int32_t maximumCount, SampleReferenceRecord&,
                           std::int32_t& descriptionIndex);
  std::int32_t packetSamplesAt(std::int32_t sample);
  std::int32_t findRun(TimeValue, Handle description, std::int32_t maximumCount, Run&);
  std::int32_t shortenRun(Run&, std::int64_t budget);
  std::int32_t readRun(const Run&, Handle data, std::int32_t offsetInHandle);

  std::int32_t prepareToAdd(Handle description);
  // Const for the handler only: the entry is taken by reference and may change.
  std::int32_t takeRoom(DataReferenceEntry&, std::int32_t size, std::int32_t count,
                        std::uint16_t flags) const;
  std::int32_t noteGrowth(TimeValue mediaDuration, std::int32_t chunkCount);
  // Called after a table has been read and before the cache for it is made.
  void noteTableSize() const;
  std::int32_t findSampleAtOffset(std::int32_t chunk, std::int32_t offset);
  bool matchesAt(std::int32_t sample, const SampleReferenceRecord&, std::int32_t descriptionIndex);
  // The result is optional because 0 is itself a valid time and couldn't stand for finding
  // nothing.
  std::optional<TimeValue> findExisting(const SampleReferenceRecord&,
                                        std::int32_t descriptionIndex);
  // Records is a view of the caller's array, so the result is valid only as long as that array is.
  Records findExisting(Records, std::int32_t descriptionIndex, TimeValue& time);

  bool isOwnBlock(Handle) const;
  bool mayLetGo(Handle block);
  void endRead(Handle block, std::int32_t chunk);
  std::int32_t readBlock(Handle block, std::int32_t chunk, std::int32_t offset, std::int32_t size,
                         const DataSchedule*);
  void actOnBlock(Handle block, std::uint32_t actions);
  std::int32_t findChunks(TimeValue start, TimeValue end, ChunkPlace& first, ChunkPlace& last);
  std::int32_t loadPart(TimeValue, TimeValue duration, std::int32_t flags);

  // The instance itself from open on, until a target request names another. It isn't owned and is
  // only used to send requests.
  InstanceReference target_ = 0;
  // Found through the media's track in initialize, null if there is none, and replaced by the
  // movie of the setup record in setUp. Reading data references needs it, which can happen before
  // setUp.
  Movie movie_ = nullptr;
  Media media_ = nullptr;
  TimeBase timeBase_ = nullptr;
  // In units per second, as set by setUp or by a later request for a new scale; the times of this
  // media count in it.
  TimeScale timeScale_ = 0;
  // Counts in units of the media's time scale: 1200 at a scale of 600 is two seconds.
  TimeValue mediaDuration_ = 0;
  // The first flag is set at the start of setUp, before the cache and the references are ready, so
  // it tells that setUp was called and not that it succeeded. From then on setProperties reports
  // changes.
  bool isSetUp_ = false, enabled_ = false, editing_ = false;
  // Null when the media has none; then no 'code' atom is written. It is replaced as a whole, by a
  // copy in setProperties or by the handle read from the atom.
  OwnedHandle properties_;

  // Owned, but a handler in front may put others in their places.
  SampleTable* table_ = nullptr;
  // Depends on both its neighbours: data handlers read into its blocks and the table gives its
  // chunks their numbers. It has to go after the first are closed and before the second is
  // replaced.
  ChunkCache* cache_ = nullptr;
  // Null until initialize or reading stores a list. The helpers above treat null as an empty list,
  // but writeInformation refuses it with an error.
  DataReferenceList* references_ = nullptr;

  // True while the first reference is the one that initialize was given. Reading a list or
  // initialising again clears it, since the entry is then gone.
  bool firstReferenceIsProvisional_ = false;
  // Starts as zeros and is written as it stands by writeInformation, so a media that was never
  // read still gets a handler atom.
  HandlerDescription dataHandlerDescription_ = {};
  // Belongs with the description above and is read and written together with it.
  OwnedHandle dataHandlerName_;
  std::int32_t preferredChunkSize_ = 0, maximumChunkSize_ = 0;

  std::uint16_t cacheMode_ = 0;
  // Starts as the size of this handler's own block header; setBlockFormat takes another size from
  // a handler that wants more room there.
  std::int32_t headerSize_ = sizeof(ChunkBlockHeader);
  DataCompletionProc readEnded_ = nullptr;
  Word readReference_ = 0;
  // Chunk numbers begin at 1, so the 0 in both at the start is no chunk.
  std::int32_t firstLoadedChunk_ = 0, lastLoadedChunk_ = 0;  // since loading began
  bool reportsProgress_ = false;
};

}  // namespace lumenfold
