// What the standard media handler does for the handlers that delegate to it: lookups in the sample
// table, and a cache of whole chunks. It sends these requests to its target also for its own needs,
// so a handler in front of it may answer them differently. Chunks count from 1.
#pragma once

#include <lumenfold/data_handlers.h>
#include <lumenfold/media_handlers.h>

#include <atomic>

namespace lumenfold {

// Parts of a standard handler that only it looks into.
class SampleTable;
class ChunkCache;
class DataReferenceList;

// These store a part in place of the old one, which is not disposed of.
inline constexpr ComponentRequest<513, std::int32_t(SampleTable*)> MediaHandlerStoreSampleTable;
inline constexpr ComponentRequest<514, std::int32_t(ChunkCache*)> MediaHandlerStoreChunkCache;
inline constexpr ComponentRequest<515, std::int32_t(std::int16_t index, InstanceReference)>
    MediaHandlerStoreDataHandler;
inline constexpr ComponentRequest<516, std::int32_t(DataReferenceList*)> MediaHandlerStoreDataRefs;

// ---- The sample table --------------------------------------------------------------------------

struct SampleTiming {
  std::int32_t sample;
  TimeValue time, duration;
};

struct ChunkPlace {
  std::int32_t chunk, firstSample, sampleCount, descriptionIndex;
};

inline constexpr ComponentRequest<769, std::int32_t(SampleTable**)> SampleTableNew;
inline constexpr ComponentRequest<770, std::int32_t(SampleTable*)> SampleTableDispose;
inline constexpr ComponentRequest<793, std::int32_t(AtomWriter*, SampleTable*)> SampleTableWrite;
inline constexpr ComponentRequest<794, std::int32_t(AtomReaderCursor*, Word unused)>
    SampleTableRead;

inline constexpr ComponentRequest<772, std::int32_t(std::int32_t* count)> SampleTableCountChunks;
inline constexpr ComponentRequest<780, std::int32_t(std::int32_t* count)>
    SampleTableCountDescriptions;
inline constexpr ComponentRequest<783, std::int32_t(std::int32_t* count)> SampleTableCountSamples;

inline constexpr ComponentRequest<773, std::int32_t(TimeValue, SampleTiming*)>
    SampleTableTimeToSample;
inline constexpr ComponentRequest<774, std::int32_t(std::int32_t sample, SampleTiming*)>
    SampleTableSampleToTime;
inline constexpr ComponentRequest<775, std::int32_t(std::int32_t sample, ChunkPlace*)>
    SampleTableSampleToChunk;
inline constexpr ComponentRequest<776, std::int32_t(std::int32_t chunk, ChunkPlace*)>
    SampleTableChunkToSample;
inline constexpr ComponentRequest<784, std::int32_t(std::int32_t firstSample, std::int32_t count,
                                                    std::int32_t* size)>
    SampleTableGetBytes;
inline constexpr ComponentRequest<785, std::int32_t(std::int32_t chunk, std::int32_t* size,
                                                    std::int32_t* offset)>
    SampleTableGetChunk;
/// The description is a new handle, which belongs to the caller.
inline constexpr ComponentRequest<
    792, std::int32_t(std::int32_t sample, std::int16_t forward, std::int32_t* chunk,
                      std::int32_t* offset, std::int32_t* size, Handle* description,
                      std::int32_t* descriptionIndex, std::int32_t* indexInChunk,
                      std::int32_t* samplesInChunk, std::int32_t* adjacentChunk)>
    SampleTableGetChunkDetails;
/// Where the chunks of a data reference begin and end.
inline constexpr ComponentRequest<797,
                                  std::int32_t(std::int16_t dataReference,
                                               std::int32_t* firstOffset, std::int32_t* endOffset)>
    SampleTableGetDataRange;
/// Open for reading. The instance stays the media handler's.
inline constexpr ComponentRequest<803, std::int32_t(std::int32_t chunk, InstanceReference*)>
    SampleTableGetChunkDataHandler;

/// A sync sample is its own neighbour on the side that is not asked for, and where it has none.
inline constexpr ComponentRequest<777, std::int32_t(std::int32_t sample, std::int16_t forward,
                                                    std::int32_t* previous, std::int32_t* next,
                                                    std::int16_t* isSync)>
    SampleTableFindSyncSamples;
inline constexpr ComponentRequest<786, std::int32_t(std::int32_t* samples)>
    SampleTableGetLongestSyncGap;
inline constexpr ComponentRequest<790, std::int32_t(TimeValue, TimeValue* syncTime)>
    SampleTableGetSyncTime;
/// `found` is -1 in a media without shadow sync samples.
inline constexpr ComponentRequest<798, std::int32_t(std::int32_t sample, std::int16_t forward,
                                                    std::int16_t* found, std::int32_t* syncSample,
                                                    std::int32_t* previous, std::int32_t* next)>
    SampleTableFindShadowSync;

/// The stored handle itself.
inline constexpr ComponentRequest<782, std::int32_t(std::int32_t index, Handle* description)>
    SampleTableGetDescription;
/// The handle becomes the table's.
inline constexpr ComponentRequest<799, std::int32_t(std::int32_t index, Handle description)>
    SampleTableReplaceDescription;
/// The first sample of the nearest run with another description (index 0: than the sample's own).
inline constexpr ComponentRequest<779,
                                  std::int32_t(std::int32_t sample, std::int32_t descriptionIndex,
                                               std::int16_t forward, std::int32_t* found)>
    SampleTableFindDescriptionChange;
/// Turn the format's own fields of a description, in place. Only handlers in front answer them.
inline constexpr ComponentRequest<806, std::int32_t(Handle description)>
    SampleTableDescriptionToNative;
inline constexpr ComponentRequest<807, std::int32_t(Handle description)>
    SampleTableDescriptionToStored;

/// How many samples can be decoded only together: at a sample or, for sample 0, in a description.
inline constexpr ComponentRequest<
    800, std::int32_t(std::int32_t sample, std::int32_t descriptionIndex, std::int32_t* count)>
    SampleTableGetPacketSamples;
/// The bytes that samples take whose record says `recordedSize`.
inline constexpr ComponentRequest<805,
                                  std::int32_t(std::int32_t descriptionIndex, std::int32_t count,
                                               std::int32_t recordedSize, std::int32_t* size)>
    SampleTableGetGroupBytes;

inline constexpr ComponentRequest<
    787,
    std::int32_t(std::int32_t* offset, std::int32_t* size, TimeValue, TimeValue* sampleTime,
                 TimeValue* durationPerSample, Handle description, std::int32_t* descriptionIndex,
                 std::int32_t maximumCount, std::int32_t* count, std::uint16_t* flags)>
    SampleTableGetReference;
inline constexpr ComponentRequest<
    802, std::int32_t(TimeValue, TimeValue* sampleTime, Handle description,
                      std::int32_t* descriptionIndex, std::int32_t maximumCount,
                      TimeValue maximumDuration, std::int32_t maximumRecords,
                      SampleReferenceRecord* records, std::int32_t* recordCount)>
    SampleTableGetReferences;
inline constexpr ComponentRequest<
    801,
    std::int32_t(Handle description, std::uint16_t flags, TimeValue* time, TimeValue* addedDuration,
                 TimeValue* mediaDuration, std::int32_t* chunkCount, std::int32_t first,
                 std::int32_t last, SampleReferenceRecord* records, std::int32_t* used)>
    SampleTableAdd;
inline constexpr ComponentRequest<
    804, std::int32_t(Handle description, std::int32_t count, SampleReferenceRecord* records,
                      TimeValue* time, std::int32_t* chunkCount, TimeValue* mediaDuration)>
    SampleTableAddExisting;

// ---- The chunk cache ---------------------------------------------------------------------------

/// A cached chunk is a handle of the cache's. Its block begins with this header, or with a longer
/// one that a handler in front derives from it; the chunk's bytes follow.
struct ChunkBlockHeader {
  std::atomic<std::uint8_t>
      loaded;  // set by the read's completion, which may run on another thread
  std::atomic<std::uint8_t> flags;
  std::int32_t chunk;
};
inline constexpr std::uint8_t chunkHeld = 0x01;
inline constexpr std::uint8_t chunkKept = 0x04;
inline constexpr std::uint8_t chunkCountedInProgress = 0x08;
inline constexpr std::uint8_t chunkReadByRange = 0x10;
/// A completion may set this to tell a read that went wrong from one that is still under way.
inline constexpr std::uint8_t chunkReadFailed = 0x80;

inline constexpr ComponentRequest<1025, std::int32_t()> ChunkCacheCreate;
inline constexpr ComponentRequest<1026, std::int32_t()> ChunkCacheDispose;
inline constexpr ComponentRequest<1028, std::int32_t(std::int32_t count)> ChunkCacheSetChunkCount;
/// In pool mode the cache holds at most 255 chunks, as long as no more are in use.
inline constexpr std::uint16_t chunkCachePoolMode = 1;
inline constexpr ComponentRequest<1042, std::int32_t(std::uint16_t mode)> ChunkCacheSetMode;
/// The procedure ends every read of a chunk, and sets `loaded` when it went well.
inline constexpr ComponentRequest<1031, std::int32_t(std::int32_t headerSize, DataCompletionProc,
                                                     Word reference)>
    ChunkCacheSetBlockFormat;
/// One block handle for each chunk, from index 1; null in pool mode. It stays the cache's.
inline constexpr ComponentRequest<1030, std::int32_t(Handle* table)> ChunkCacheGetTable;

/// What ChunkCacheGetBlock answers when there is no error.
inline constexpr std::int32_t chunkAbsent = 0, chunkLoaded = 1, chunkPending = 2;
/// With a size, the block of an absent chunk is made ready for so many bytes.
inline constexpr ComponentRequest<1029, std::int32_t(std::int32_t chunk, Handle* block,
                                                     std::int32_t size)>
    ChunkCacheGetBlock;
/// Without a schedule the chunk is there when the request returns.
inline constexpr ComponentRequest<1035, std::int32_t(std::int32_t chunk, Handle* block,
                                                     std::int32_t* size, const DataSchedule*)>
    ChunkCacheLoad;
inline constexpr ComponentRequest<1036, std::int32_t(std::int32_t first, std::int32_t last,
                                                     const DataSchedule*)>
    ChunkCacheLoadRange;
/// Copies from a loaded chunk; answers 1 when the caller must read the bytes itself.
inline constexpr ComponentRequest<
    781, std::int32_t(Handle to, std::int32_t sample, std::int32_t count, const ChunkPlace*,
                      std::int32_t offsetInChunk, std::int32_t offsetInHandle, std::int32_t size)>
    ChunkCacheCopyBytes;

// Blocks that are held or kept stay as they are, but for their lock.
inline constexpr ComponentRequest<1037, std::int32_t(Handle block)> ChunkCacheDiscard;
inline constexpr ComponentRequest<1038, std::int32_t(Handle block)> ChunkCacheMakePurgeable;
inline constexpr ComponentRequest<1040, std::int32_t(Handle block)> ChunkCacheUnlock;
/// Unlocks and discards.
inline constexpr ComponentRequest<1041, std::int32_t(Handle block)> ChunkCacheRelease;
/// Unlocks, and leaves the chunk in the cache until the room is needed.
inline constexpr ComponentRequest<1043, std::int32_t(Handle block)> ChunkCacheGiveBack;

/// What ChunkCacheAct does.
inline constexpr std::uint32_t chunksRelease = 0x001;  // with the next: only the purgeable ones
inline constexpr std::uint32_t chunksMakePurgeable = 0x002;
inline constexpr std::uint32_t chunksMakeUnpurgeable = 0x004;
inline constexpr std::uint32_t chunksLock = 0x008;
inline constexpr std::uint32_t chunksUnlock = 0x010;
inline constexpr std::uint32_t chunksOnlyReadByRange = 0x020;
inline constexpr std::uint32_t chunksKeep = 0x040;
inline constexpr std::uint32_t chunksStopKeeping = 0x080;
inline constexpr std::uint32_t chunksClearProgress = 0x100;
inline constexpr std::uint32_t chunksReleaseLocked = 0x200;
/// Is told of each chunk whose read had to be finished first.
using ChunkFinishedProc = void (*)(std::int32_t chunk, Word reference);
/// A last chunk of -1 stands for the last of the media.
inline constexpr ComponentRequest<1034, std::int32_t(std::int32_t first, std::int32_t last,
                                                     std::uint32_t actions, ChunkFinishedProc,
                                                     Word reference)>
    ChunkCacheAct;

}  // namespace lumenfold
