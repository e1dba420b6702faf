// The memory manager. Every block has a record; for a handle the record's address is the handle and
// its first field the block's address. Records come from slabs and never move. All of this runs
// under the heap mutex.

#include "frame/memory.h"

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <vector>

#include "frame/memory_records.h"
#include "frame/operations.h"
#include "frame/threads/library_lock.h"
#include "platform/system/system.h"

#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/asan_interface.h>
#endif

namespace lumenfold {
namespace {

// Sizes are handed out as signed 32-bit numbers, but computed in 64 bits, so that a sum too large
// is seen and not wrapped.
constexpr std::int64_t largestBlock = 0x7FFFFFFF;
constexpr std::uint32_t slack = 4;         // bytes that a block carries beyond its size
constexpr std::int64_t margin = 64 << 20;  // by which the budget may be passed

// Entries stay sorted by id with one procedure for each id; stopMemoryManager calls them in that
// order.
struct CleanupEntry {
  std::int16_t id;
  MemoryCleanupProc procedure;
};

// Exists from startMemoryManager to stopMemoryManager; a null manager is how the functions below
// know that there is no heap. Records in use form a doubly linked list from newest, free ones a
// single list from firstFree, both through next.
struct Manager {
  std::int64_t budget;
  // The charges of the blocks plus the bytes of the record slabs.
  std::int64_t inUse = 0;
  // Must equal the sum of the sizes of those records for which isPurgeable holds. Changing keeps
  // it so.
  std::int64_t purgeable = 0;  // in purgeable, unlocked handles
  RecordSlabs slabs;
  BlockIndex blocks;
  HandleRecord* newest = nullptr;
  HandleRecord* firstFree = nullptr;
  // Two places are enough for an append, which protects its source while resizeRecord protects the
  // destination.
  const HandleRecord* keep[2] = {};  // what the running operation works on is never purged
  std::vector<CleanupEntry> cleanups;
};

std::unique_ptr<Manager> manager;
// The outcome of the latest operation that reported one. Callers inside this code read it right
// after a call to learn whether that call worked.
ErrorCode memoryError = noError;
// Stands in self once a record is released, so that recordOf refuses a handle that was disposed
// of.
HandleRecord* const freedRecord = reinterpret_cast<HandleRecord*>(0xADEADFAD);

ErrorCode report(ErrorCode error) { return memoryError = error; }

/// What a block was asked to hold may be used, its slack not: the address sanitizer tells.
void openBlock(const HandleRecord& record, std::uint32_t size) {
#if defined(__SANITIZE_ADDRESS__)
  // Size and capacity must be up to date before this runs, for both bounds come from them. Passing
  // the capacity as size opens the whole block, as is done before it goes back to the system.
  ASAN_UNPOISON_MEMORY_REGION(record.block, size);
  ASAN_POISON_MEMORY_REGION(static_cast<char*>(record.block) + size, record.capacity - size);
#else
  (void)record, (void)size;
#endif
}

/// What a block counts for in the budget.
std::int64_t charge(std::int64_t size) { return size == 0 ? 0 : size + slack; }

// ---- Purging -----------------------------------------------------------------------------------

bool isPurgeable(const HandleRecord& record) {
  // Comparing both flags at once demands purgeable and not locked. Empty handles don't count,
  // since nothing could be gained from them.
  return record.kind == BlockKind::handle && record.size != 0 &&
         (record.flags & (handlePurgeable | handleLocked)) == handlePurgeable;
}

/// Takes a record out of the count of purgeable bytes while it changes.
class Changing {
 public:
  // The constructor takes off the old size and the destructor adds the new one, each under the
  // flags of that moment. A purgeable handle cut from 100 bytes to 60 thus lowers the count by 40.
  // Wrap it around each change of size or flags.
  explicit Changing(HandleRecord& record) : record_(record) {
    if (isPurgeable(record_)) manager->purgeable -= record_.size;
  }
  ~Changing() {
    if (isPurgeable(record_)) manager->purgeable += record_.size;
  }
  Changing(const Changing&) = delete;

 private:
  HandleRecord& record_;
};

// Protects a record for as long as the scope lasts. It takes the first place if that is empty,
// else the second, and puts back what stood there, so scopes must end in the reverse order of
// their start.
class KeepFromPurging {
 public:
  explicit KeepFromPurging(const HandleRecord* record)
      : place_(manager->keep[0] ? manager->keep[1] : manager->keep[0]), before_(place_) {
    place_ = record;
  }
  ~KeepFromPurging() { place_ = before_; }
  KeepFromPurging(const KeepFromPurging&) = delete;

 private:
  // Declared before before_, because members are initialized in this order and before_ reads
  // through place_.
  const HandleRecord*& place_;
  const HandleRecord* before_;
};

// Frees the block but leaves the record, so a handle stays valid and reads as null. The index
// entry goes while the address is still in the record, and the charge is taken off before the size
// is cleared.
void freeBlockOf(HandleRecord& record) {
  if (!record.block) return;
  const Changing change(record);
  manager->blocks.remove(&record);
  openBlock(record, record.capacity);
  std::free(record.block);
  manager->inUse -= charge(record.size);
  record.block = nullptr;
  record.size = record.capacity = 0;
}

// Walks from the newest record to the oldest until count bytes are gone or nothing purgeable is
// left. It may free less than asked, so callers test for room afterwards.
void purge(std::int64_t count) {
  std::int64_t freed = 0;
  for (HandleRecord* each = manager->newest; each && freed < count; each = each->next) {
    if (manager->purgeable == 0) return;
    if (!isPurgeable(*each) || each == manager->keep[0] || each == manager->keep[1]) continue;
    // When everything is to go, freed stays 0 and the byte count can't end the loop early.
    if (count != purgeEverything) freed += each->size;
    freeBlockOf(*each);
  }
}

/// A process may be allowed less than the budget. What the system refuses then fits once all has
/// gone that can.
template <typename Allocate>
auto* allocateOrPurge(Allocate allocate) {
  // May call allocate twice, so a failed call must leave things as they were; malloc, calloc and
  // realloc do. Null after the second try is final.
  auto* const block = allocate();
  if (block) return block;
  purge(purgeEverything);
  return allocate();
}

void purgeIfOverBudget(std::int64_t request) {
  // A quarter of the budget, rounded to the nearest MiB: 10 MiB give 3 MiB. Purging starts when
  // the request would fill the budget or bring the purgeable bytes up to this.
  const std::int64_t quarter = (manager->budget / 4 + 0x80000) & ~std::int64_t{0xFFFFF};
  if (manager->inUse + request >= manager->budget || manager->purgeable + request >= quarter)
    purge(request);
}

// ---- Blocks and records ------------------------------------------------------------------------

bool hasRoomFor(std::int64_t more) { return manager->inUse + more <= manager->budget + margin; }

// Adds the slack and rounds up to a multiple of 16: 12 bytes take 16, 13 take 32. Size 0 still
// takes 16, so an empty block has an address of its own.
std::uint32_t capacityFor(std::int64_t size) {
  return static_cast<std::uint32_t>((size + slack + 15) & ~std::int64_t{15});
}

// Turns down negative sizes as well as sums past the limit. It must come before capacityFor, whose
// result is cut to 32 bits.
bool isPossibleSize(std::int64_t size) { return size >= 0 && size <= largestBlock; }

/// Gives a record without one a block.
bool allocateBlockFor(HandleRecord& record, std::int64_t size, bool cleared = false) {
  if (!isPossibleSize(size)) return false;
  const std::uint32_t capacity = capacityFor(size);
  // Purging comes before the test for room, so that what it frees can let the request through.
  purgeIfOverBudget(charge(size));
  if (!hasRoomFor(charge(size))) return false;
  void* block =
      allocateOrPurge([&] { return cleared ? std::calloc(1, capacity) : std::malloc(capacity); });
  if (!block) return false;
  // The old size is 0 here, so nothing is taken off. A handle that was purged still has its flag,
  // and its new size is counted at the end of the scope.
  const Changing change(record);
  record.block = block;
  record.size = static_cast<std::uint32_t>(size);
  record.capacity = capacity;
  manager->inUse += charge(size);
  manager->blocks.insert(&record);
  openBlock(record, record.size);
  return true;
}

// Succeeds only within the capacity already there and so never changes the address: a block of 13
// bytes, with capacity 32, can grow to 28. A record without a block has capacity 0 and fails.
bool resizeInPlace(HandleRecord& record, std::int64_t size) {
  if (!isPossibleSize(size) || size + slack > record.capacity) return false;
  const Changing change(record);
  manager->inUse += charge(size) - charge(record.size);
  record.size = static_cast<std::uint32_t>(size);
  openBlock(record, record.size);
  return true;
}

// The block may move, so addresses read before the call are stale after it. The record must be
// kept from purging, because the allocation may purge in the middle of the change.
bool resizeAllowingMove(HandleRecord& record, std::int64_t size) {
  if (!isPossibleSize(size)) return false;
  const std::uint32_t capacity = capacityFor(size);
  if (capacity == record.capacity) return resizeInPlace(record, size);
  // Shrinking skips the test for room, so it works even when the budget has been passed.
  if (capacity > record.capacity && !hasRoomFor(charge(size) - charge(record.size))) return false;
  const Changing change(record);
  // The reallocation copies old bytes, slack included, so the whole block is opened first.
  openBlock(record, record.capacity);
  // The index finds records by block address, so the entry is taken out before the address can
  // change and put back after, on failure too.
  manager->blocks.remove(&record);
  void* block = allocateOrPurge([&] { return std::realloc(record.block, capacity); });
  // When realloc fails the old block still stands, so record and counts stay as they are.
  if (block) {
    manager->inUse += charge(size) - charge(record.size);
    record.block = block;
    record.size = static_cast<std::uint32_t>(size);
    record.capacity = capacity;
  }
  manager->blocks.insert(&record);
  openBlock(record, record.size);
  return block != nullptr;
}

// Fetches a new slab when no free record is left and charges it to the budget. The record has no
// block yet.
HandleRecord* takeRecord(BlockKind kind) {
  if (!manager->firstFree) {
    if (hasRoomFor(RecordSlabs::slabBytes))
      manager->firstFree = allocateOrPurge([] { return manager->slabs.add(); });
    if (!manager->firstFree) return nullptr;
    manager->inUse += RecordSlabs::slabBytes;
  }
  HandleRecord* record = manager->firstFree;
  manager->firstFree = record->next;
  *record = {
      .self = kind == BlockKind::handle ? record : nullptr, .kind = kind, .next = manager->newest};
  if (manager->newest) manager->newest->previous = record;
  manager->newest = record;
  return record;
}

// Frees the block, unlinks the record and puts it on the free list. The unlinking must come before
// the reset, since next serves both lists.
void releaseRecord(HandleRecord& record) {
  freeBlockOf(record);
  (record.previous ? record.previous->next : manager->newest) = record.next;
  if (record.next) record.next->previous = record.previous;
  record = {.self = freedRecord, .next = manager->firstFree};
  manager->firstFree = &record;
}

// Either both record and block exist afterwards or neither: when the block fails, the record goes
// back. A size that is negative, like a heap that isn't there, ends in memoryFullError.
HandleRecord* newRecordWithBlock(BlockKind kind, std::int64_t size, bool cleared) {
  HandleRecord* record = manager ? takeRecord(kind) : nullptr;
  if (record && !allocateBlockFor(*record, size, cleared)) {
    releaseRecord(*record);
    record = nullptr;
  }
  report(record ? noError : memoryFullError);
  return record;
}

Handle handleOf(HandleRecord* record) { return reinterpret_cast<Handle>(record); }

/// The record behind a handle; null with the error when it isn't one.
HandleRecord* recordOf(Handle handle) {
  if (!handle) {
    report(nullHandleError);
    return nullptr;
  }
  auto* record = reinterpret_cast<HandleRecord*>(handle);
  // The order matters: self is read only once the slabs have accepted the address, since a foreign
  // one might not be readable.
  if (!manager || !manager->slabs.mayHold(handle) || record->self != record) {
    report(notAHandleError);
    return nullptr;
  }
  // Success overwrites an earlier error, so memoryError has to be read before the next lookup.
  report(noError);
  return record;
}

/// The record of a block by its address; null with the error when there is none of that kind.
HandleRecord* recordOfBlock(const void* block, BlockKind kind, ErrorCode errorWithoutOne) {
  HandleRecord* record = manager && block ? manager->blocks.find(block) : nullptr;
  // Keeps the kinds apart: the address of a handle's block doesn't pass as a pointer block, nor
  // the other way round.
  if (record && record->kind != kind) record = nullptr;
  report(record ? noError : errorWithoutOne);
  return record;
}

HandleRecord* recordOfPointer(const void* block) {
  return recordOfBlock(block, BlockKind::pointer, notAHandleError);
}

// ---- Handles -----------------------------------------------------------------------------------

Handle allocateHandle(std::int32_t size) {
  return handleOf(newRecordWithBlock(BlockKind::handle, size, false));
}

Handle allocateClearedHandle(std::int32_t size) {
  return handleOf(newRecordWithBlock(BlockKind::handle, size, true));
}

// The handle has no block and reads as null until a resize or replacement gives it one.
Handle allocateEmptyHandle() { return handleOf(manager ? takeRecord(BlockKind::handle) : nullptr); }

Handle newHandleReportError(std::int32_t size, ErrorCode* error) {
  const Handle handle = allocateHandle(size);
  if (error) *error = memoryError;
  return handle;
}

// The record may be handed out again by the next allocation, after which an old copy of the handle
// would name the new block.
void destroyHandle(Handle handle) {
  if (HandleRecord* record = recordOf(handle)) releaseRecord(*record);
}

ErrorCode resizeRecord(HandleRecord& record, std::int64_t size) {
  if (!isPossibleSize(size)) return report(memoryFullError);
  // An unchanged size ends here, so a handle without a block that is resized to 0 gets none.
  if (size == record.size) return report(noError);
  // The purges below could otherwise free the very block that is being resized.
  const KeepFromPurging keep(&record);
  bool done;
  if (!record.block) {
    done = allocateBlockFor(record, size);
  } else {
    purgeIfOverBudget(size);
    // Locked handles and pointer blocks must keep their address, so growth past their capacity
    // fails with memoryFullError even when the heap has room.
    done = record.flags & handleLocked || record.kind == BlockKind::pointer
               ? resizeInPlace(record, size)
               : resizeAllowingMove(record, size);
  }
  return report(done ? noError : memoryFullError);
}

void resizeHandle(Handle handle, std::int32_t size) {
  if (HandleRecord* record = recordOf(handle)) resizeRecord(*record, size);
}

// An empty handle and a bad one both answer 0; memoryError tells them apart.
std::int32_t getHandleLength(Handle handle) {
  const HandleRecord* record = recordOf(handle);
  return record ? static_cast<std::int32_t>(record->size) : 0;
}

/// The record of a handle whose block may be freed.
HandleRecord* unlockedRecordOf(Handle handle) {
  HandleRecord* record = recordOf(handle);
  if (record && record->flags & handleLocked) {
    report(handleLockedError);
    return nullptr;
  }
  return record;
}

// The handle itself stays valid and its flags are kept.
void discardHandleBlock(Handle handle) {
  if (HandleRecord* record = unlockedRecordOf(handle)) freeBlockOf(*record);
}

// The old bytes are not carried over. An impossible size is refused before anything is freed, but
// when the allocation fails the handle is left empty.
void replaceHandleBlock(Handle handle, std::int32_t size) {
  HandleRecord* record = unlockedRecordOf(handle);
  if (!record) return;
  if (!isPossibleSize(size)) return void(report(memoryFullError));
  freeBlockOf(*record);
  const KeepFromPurging keep(record);
  report(allocateBlockFor(*record, size) ? noError : memoryFullError);
}

Handle handleFromBlockPointer(const void* block) {
  return handleOf(recordOfBlock(block, BlockKind::handle, noSuchBlockError));
}

// Clears first and then sets, so a bit in both masks ends up set. Changing is needed here because
// locking a purgeable handle takes its bytes out of the purgeable count and unlocking brings them
// back.
void changeFlags(Handle handle, std::uint8_t clear, std::uint8_t set) {
  HandleRecord* record = recordOf(handle);
  if (!record) return;
  const Changing change(*record);
  record->flags = static_cast<std::uint8_t>((record->flags & ~clear) | set);
}

void lockHandle(Handle handle) { changeFlags(handle, 0, handleLocked); }
void unlockHandle(Handle handle) { changeFlags(handle, handleLocked, 0); }
void markHandlePurgeable(Handle handle) { changeFlags(handle, 0, handlePurgeable); }
void markHandleUnpurgeable(Handle handle) { changeFlags(handle, handlePurgeable, 0); }
void setHandleResourceFlag(Handle handle) { changeFlags(handle, 0, handleIsResource); }
void clearHandleResourceFlag(Handle handle) { changeFlags(handle, handleIsResource, 0); }
void setHandleFlags(Handle handle, std::uint8_t flags) { changeFlags(handle, 0xFF, flags); }

std::uint8_t getHandleFlags(Handle handle) {
  const HandleRecord* record = recordOf(handle);
  return record ? record->flags : 0;
}

// Change is fixed at compile time, so one template makes the error-reporting variants; memoryError
// is read right after the call.
template <void (*Change)(Handle)>
void changeReportError(Handle handle, ErrorCode* error) {
  Change(handle);
  if (error) *error = memoryError;
}

// ---- Handles and bytes -------------------------------------------------------------------------

void copyBytes(const void* source, void* to, std::int32_t count) {
  if (count > 0) std::memmove(to, source, static_cast<std::size_t>(count));
}

ErrorCode setHandleBytes(const void* source, Handle handle, std::int32_t count) {
  if (!source || !handle) return nullHandleError;
  resizeHandle(handle, count);
  // The handle is read only after the resize, which may have moved the block.
  if (memoryError == noError) copyBytes(source, *handle, count);
  return memoryError;
}

ErrorCode newHandleFromBytes(const void* source, Handle* variable, std::int32_t count) {
  if (!source || !variable) return parameterError;
  *variable = allocateHandle(count);
  if (*variable) copyBytes(source, **variable, count);
  return memoryError;
}

// The old handle isn't disposed of, so the caller needs another copy of it to free it later. On
// failure the variable becomes null.
ErrorCode cloneHandleInPlace(Handle* variable) {
  if (!variable) return parameterError;
  *variable = newHandleCopy(*variable);
  return memoryError;
}

ErrorCode appendBytesToHandle(const void* source, Handle handle, std::int32_t count) {
  if (!source) return parameterError;
  if (!handle) return nullHandleError;
  HandleRecord* record = recordOf(handle);
  if (!record) return memoryError;
  if (count < 0) return report(memoryFullError);
  const std::uint32_t end = record->size;
  // The sum is formed in 64 bits, so going past the largest block fails instead of wrapping. The
  // block's address is read after the resize.
  if (resizeRecord(*record, std::int64_t{end} + count) == noError)
    copyBytes(source, static_cast<char*>(record->block) + end, count);
  return memoryError;
}

ErrorCode appendHandleToHandle(Handle source, Handle destination) {
  if (!source || !destination) return nullHandleError;
  const HandleRecord* from = recordOf(source);
  HandleRecord* to = from ? recordOf(destination) : nullptr;
  if (!to) return memoryError;
  // Growing the destination may purge, and a purgeable source would lose its bytes before they are
  // copied.
  const KeepFromPurging keep(from);
  // Both sizes are read ahead of the resize, since source and destination may be the same handle:
  // 10 bytes appended to themselves give 20.
  const std::uint32_t end = to->size, count = from->size;
  if (resizeRecord(*to, std::int64_t{end} + count) == noError && count != 0)
    std::memcpy(static_cast<char*>(to->block) + end, from->block, count);
  return memoryError;
}

// ---- Pointer blocks ----------------------------------------------------------------------------

void* allocatePointer(std::int32_t size) {
  const HandleRecord* record = newRecordWithBlock(BlockKind::pointer, size, false);
  return record ? record->block : nullptr;
}

void* allocateClearedPointer(std::int32_t size) {
  const HandleRecord* record = newRecordWithBlock(BlockKind::pointer, size, true);
  return record ? record->block : nullptr;
}

void disposePointerBlock(void* block) {
  if (HandleRecord* record = recordOfPointer(block)) releaseRecord(*record);
}

std::int32_t getPointerBlockSize(void* block) {
  const HandleRecord* record = recordOfPointer(block);
  return record ? static_cast<std::int32_t>(record->size) : 0;
}

// The address never changes, so growth is limited to the capacity that the block was given.
void resizePointerBlock(void* block, std::int32_t size) {
  if (HandleRecord* record = recordOfPointer(block)) resizeRecord(*record, size);
}

// ---- Room --------------------------------------------------------------------------------------

std::int32_t freeBytes() {
  if (!manager) return 0;
  // Blocks may pass the budget by the margin, so the difference can be negative and is raised to
  // 0. It fits 32 bits because the budget is at most largestBlock.
  return static_cast<std::int32_t>(std::max<std::int64_t>(0, manager->budget - manager->inUse));
}

std::int32_t getFreeMemoryBytes() {
  report(noError);
  return freeBytes();
}

void purgeHandles(std::int32_t count) {
  if (manager) purge(count);
  report(noError);
}

// Purges first, so the answer counts what that has freed.
std::int32_t compactAndGetFreeBytes(std::int32_t* grow) {
  purgeHandles(purgeEverything);
  if (grow) *grow = 0;
  return freeBytes();
}

void getReclaimableBytes(std::int32_t* total, std::int32_t* contiguous) {
  // What is free now plus what purging could add: with a budget of 4 MiB, 3 in use and 1 of those
  // purgeable, the answer is 2 MiB. Nothing is purged for it.
  const std::int64_t bytes = manager ? manager->purgeable + manager->budget - manager->inUse : 0;
  const auto answer = static_cast<std::int32_t>(std::clamp<std::int64_t>(bytes, 0, largestBlock));
  if (total) *total = answer;
  if (contiguous) *contiguous = answer;
  report(noError);
}

// ---- The rest ----------------------------------------------------------------------------------

ErrorCode getMemoryErrorWord() { return memoryError; }

// There is a single heap, so each question about a zone gets the same token. The parameters only
// match the signatures of the operations.
template <typename... Ignored>
HeapZone answerZone(Ignored...) {
  report(noError);
  return heapZoneToken;
}

template <typename... Ignored>
void doNothing(Ignored...) {
  report(noError);
}

std::int32_t returnZero() { return report(noError); }

void* stripAddress(void* address) {
  report(noError);
  return address;
}

// The system variants share their functions with the ordinary ones, as both draw on the same heap
// and budget.
constexpr Implementation operations[] = {
    implements<ReturnZeroMemoryOp, returnZero>(),
    implements<ReturnZeroMemoryOp4, returnZero>(),
    implements<ReturnZeroMemoryOp5, returnZero>(),
    implements<GetSystemHeapZone, answerZone<>>(),
    implements<GetApplicationHeapZone, answerZone<>>(),
    implements<GetMemoryErrorWord, getMemoryErrorWord>(),
    implements<GetCurrentHeapZone, answerZone<>>(),
    implements<SetCurrentHeapZone, doNothing<HeapZone>>(),
    implements<HeapZoneSetupNoOp, doNothing<Word, Word, Word, Word>>(),
    implements<AllocateHandle, allocateHandle>(),
    implements<AllocateSystemHandle, allocateHandle>(),
    implements<AllocateClearedHandle, allocateClearedHandle>(),
    implements<AllocateSystemClearedHandle, allocateClearedHandle>(),
    implements<AllocateEmptyHandle, allocateEmptyHandle>(),
    implements<AllocateSystemEmptyHandle, allocateEmptyHandle>(),
    implements<DestroyHandle, destroyHandle>(),
    implements<ResizeHandle, resizeHandle>(),
    implements<GetHandleLength, getHandleLength>(),
    implements<ReplaceHandleBlock, replaceHandleBlock>(),
    implements<DiscardHandleBlock, discardHandleBlock>(),
    implements<HandleFromBlockPointer, handleFromBlockPointer>(),
    implements<GetHandleHeapZone, answerZone<Handle>>(),
    implements<LockHandle, lockHandle>(),
    implements<LockHandleNoMove, lockHandle>(),
    implements<UnlockHandle, unlockHandle>(),
    implements<MarkHandlePurgeable, markHandlePurgeable>(),
    implements<MarkHandleUnpurgeable, markHandleUnpurgeable>(),
    implements<SetHandleResourceFlag, setHandleResourceFlag>(),
    implements<ClearHandleResourceFlag, clearHandleResourceFlag>(),
    implements<GetHandleFlags, getHandleFlags>(),
    implements<SetHandleFlags, setHandleFlags>(),
    implements<NewHandleReportError, newHandleReportError>(),
    implements<LockHandleReportError, changeReportError<lockHandle>>(),
    implements<UnlockHandleReportError, changeReportError<unlockHandle>>(),
    implements<DisposeHandleReportError, changeReportError<destroyHandle>>(),
    implements<CloneHandleInPlace, cloneHandleInPlace>(),
    implements<SetHandleBytes, setHandleBytes>(),
    implements<NewHandleFromBytes, newHandleFromBytes>(),
    implements<AppendHandleToHandle, appendHandleToHandle>(),
    implements<AppendBytesToHandle, appendBytesToHandle>(),
    implements<AllocatePointer, allocatePointer>(),
    implements<AllocateSystemPointer, allocatePointer>(),
    implements<AllocateClearedPointer, allocateClearedPointer>(),
    implements<AllocateSystemClearedPointer, allocateClearedPointer>(),
    implements<DisposePointerBlock, disposePointerBlock>(),
    implements<GetPointerBlockSize, getPointerBlockSize>(),
    implements<ResizePointerBlock, resizePointerBlock>(),
    implements<GetPointerHeapZone, answerZone<void*>>(),
    implements<GetFreeMemoryBytes, getFreeMemoryBytes>(),
    implements<GetFreeSystemMemoryBytes, getFreeMemoryBytes>(),
    implements<GetFreeMemoryLimit, getFreeMemoryBytes>(),
    implements<GetFreeMemoryLimit39, getFreeMemoryBytes>(),
    implements<GetFreeMemoryLimit40, getFreeMemoryBytes>(),
    implements<CompactAndGetFreeBytes, compactAndGetFreeBytes>(),
    implements<CompactAndGetFreeBytes43, compactAndGetFreeBytes>(),
    implements<CompactAndGetFreeBytes44, compactAndGetFreeBytes>(),
    implements<PurgeHandles, purgeHandles>(),
    implements<PurgeSystemHandles, purgeHandles>(),
    implements<GetReclaimableBytes, getReclaimableBytes>(),
    implements<ReserveMemory, doNothing<std::int32_t>>(),
    implements<ReserveSystemMemory, doNothing<std::int32_t>>(),
    implements<CopyBytes, copyBytes>(),
    implements<CopyBytesAlias, copyBytes>(),
    implements<StripAddressValue, stripAddress>(),
    implements<StripAddressValue36, stripAddress>(),
    implements<HandleHintNoOp, doNothing<Word>>(),
    implements<HandleHintNoOp46, doNothing<Word>>(),
    implements<HandleHintNoOp67, doNothing<Word>>(),
    implements<MemoryNoOp, doNothing<>>(),
    implements<MemoryNoOp66, doNothing<>>(),
};
const OperationList memoryOperations{operations};

}  // namespace

// ---- For the rest of the library ---------------------------------------------------------------

Handle newHandleCopy(Handle source) {
  // The rest of the library calls this directly, so it takes the heap mutex itself.
  const HeapMutexScope heap;
  const HandleRecord* from = recordOf(source);
  if (!from) return nullptr;
  // Allocating the copy may purge, which must not take the source's block.
  const KeepFromPurging keep(from);
  // Only size and bytes are carried over, not the source's flags.
  const Handle copy = allocateHandle(static_cast<std::int32_t>(from->size));
  if (copy && from->size != 0) std::memcpy(*copy, from->block, from->size);
  return copy;
}

void startMemoryManager() {
  platform::MEMORYSTATUS status;
  platform::GlobalMemoryStatus(&status);
  const auto total = static_cast<std::int64_t>(status.dwTotalPhys);
  // Memory above 20 MiB leaves 16 MiB outside the budget, up to the largest block: 64 MiB give 48.
  // With 20 MiB or less the budget is 4 MiB, where the first rule would also start.
  manager = std::make_unique<Manager>();
  manager->budget = total > 0x1400000 ? std::min(total - 0x1000000, largestBlock) : 0x400000;
}

void stopMemoryManager() {
  if (!manager) return;
  PurgeHandles(purgeEverything);
  // Runs over a copy of the list, since a procedure may register or unregister while it runs. The
  // heap mutex is taken only afterwards.
  for (const CleanupEntry& each : std::vector(manager->cleanups)) each.procedure(0, -1);
  const HeapMutexScope heap;
  while (manager->newest) releaseRecord(*manager->newest);
  // Must come last: releasing records needs the manager, and the slabs that hold them belong to
  // it.
  manager.reset();
}

ErrorCode registerMemoryCleanupProc(MemoryCleanupProc procedure, std::int16_t id) {
  if (!manager) return memoryFullError;
  auto& entries = manager->cleanups;
  // Finds the first entry whose id isn't smaller, which is either the one to replace or the place
  // that keeps the list sorted.
  const auto place =
      std::lower_bound(entries.begin(), entries.end(), id,
                       [](const CleanupEntry& a, std::int16_t b) { return a.id < b; });
  if (place != entries.end() && place->id == id)
    place->procedure = procedure;
  else
    entries.insert(place, {id, procedure});
  return noError;
}

// Removes the first entry with this procedure. If it was registered under several ids, the others
// remain; an unknown one changes nothing.
void unregisterMemoryCleanupProc(MemoryCleanupProc procedure) {
  if (!manager) return;
  auto& entries = manager->cleanups;
  const auto place =
      std::find_if(entries.begin(), entries.end(),
                   [procedure](const CleanupEntry& a) { return a.procedure == procedure; });
  if (place != entries.end()) entries.erase(place);
}

}  // namespace lumenfold
