// Memory: handles (blocks that may move, reached through one indirection) and pointer blocks (that
// never move). GetMemoryErrorWord answers how the last operation went.
//
// Whatever allocates may move the blocks of unlocked handles and empty purgeable ones: dereference
// a handle anew after such a call, or lock it. Operations with System in their names do what those
// without do.
#pragma once

#include <lumenfold/calls.h>
#include <lumenfold/errors.h>

namespace lumenfold {

/// What GetHandleFlags answers and SetHandleFlags takes.
inline constexpr std::uint8_t handleLocked = 128;
inline constexpr std::uint8_t handlePurgeable = 64;
inline constexpr std::uint8_t handleIsResource = 32;

inline constexpr Operation<0x15, 6, ErrorCode()> GetMemoryErrorWord;

// Handles: the caller's until DestroyHandle. A resource's wants FreeResourceHandle instead, or its
// file goes on answering it.
inline constexpr Operation<0x15, 8, Handle(std::int32_t size)> AllocateHandle;
inline constexpr Operation<0x15, 9, Handle(std::int32_t size)> AllocateSystemHandle;
inline constexpr Operation<0x15, 10, Handle(std::int32_t size)> AllocateClearedHandle;
inline constexpr Operation<0x15, 11, Handle(std::int32_t size)> AllocateSystemClearedHandle;
inline constexpr Operation<0x15, 23, Handle()> AllocateEmptyHandle;
inline constexpr Operation<0x15, 24, Handle()> AllocateSystemEmptyHandle;
inline constexpr Operation<0x15, 50, void(Handle)> DestroyHandle;
/// Keeps the contents. A locked handle grows in place or not at all.
inline constexpr Operation<0x15, 51, void(Handle, std::int32_t size)> ResizeHandle;
inline constexpr Operation<0x15, 52, std::int32_t(Handle)> GetHandleLength;
/// Gives the handle a new block; its contents are not kept.
inline constexpr Operation<0x15, 54, void(Handle, std::int32_t size)> ReplaceHandleBlock;
/// Frees the block; the handle stays valid and empty.
inline constexpr Operation<0x15, 56, void(Handle)> DiscardHandleBlock;
/// By the block's first byte; null for any other address.
inline constexpr Operation<0x15, 13, Handle(const void* block)> HandleFromBlockPointer;

/// Locks don't nest: one UnlockHandle undoes them all.
inline constexpr Operation<0x15, 25, void(Handle)> LockHandle;
inline constexpr Operation<0x15, 29, void(Handle)> LockHandleNoMove;
inline constexpr Operation<0x15, 26, void(Handle)> UnlockHandle;
inline constexpr Operation<0x15, 27, void(Handle)> MarkHandlePurgeable;
inline constexpr Operation<0x15, 28, void(Handle)> MarkHandleUnpurgeable;
inline constexpr Operation<0x15, 57, void(Handle)> SetHandleResourceFlag;
inline constexpr Operation<0x15, 58, void(Handle)> ClearHandleResourceFlag;
inline constexpr Operation<0x15, 59, std::uint8_t(Handle)> GetHandleFlags;
inline constexpr Operation<0x15, 60, void(Handle, std::uint8_t flags)> SetHandleFlags;

// The same, with the error also stored where the caller says
inline constexpr Operation<0x15, 30, Handle(std::int32_t size, ErrorCode*)> NewHandleReportError;
inline constexpr Operation<0x15, 69, void(Handle, ErrorCode*)> LockHandleReportError;
inline constexpr Operation<0x15, 70, void(Handle, ErrorCode*)> UnlockHandleReportError;
inline constexpr Operation<0x15, 71, void(Handle, ErrorCode*)> DisposeHandleReportError;

// Handles and bytes; these answer their error themselves
/// The variable gets a copy. Nobody frees the handle that was in it.
inline constexpr Operation<0x15, 91, ErrorCode(Handle* variable)> CloneHandleInPlace;
inline constexpr Operation<0x15, 92, ErrorCode(const void* source, Handle, std::int32_t count)>
    SetHandleBytes;
inline constexpr Operation<0x15, 93, ErrorCode(const void* source, Handle* out, std::int32_t count)>
    NewHandleFromBytes;
inline constexpr Operation<0x15, 94, ErrorCode(Handle source, Handle destination)>
    AppendHandleToHandle;
inline constexpr Operation<0x15, 95, ErrorCode(const void* source, Handle, std::int32_t count)>
    AppendBytesToHandle;

/// Finds a pattern from an offset on and puts a replacement in its place; answers the offset behind
/// it, the found offset when there is no replacement, or -1. A pattern length of 0 inserts. When a
/// locked handle can't grow, nothing is replaced, and the answer is the found offset too: look at
/// GetMemoryErrorWord, or a loop that replaces all never ends.
inline constexpr Operation<0x28, 1,
                           std::int32_t(Handle, std::int32_t offset, const void* pattern,
                                        std::int32_t patternLength, const void* replacement,
                                        std::int32_t replacementLength)>
    SearchReplaceInHandle;

// Pointer blocks
inline constexpr Operation<0x15, 15, void*(std::int32_t size)> AllocatePointer;
inline constexpr Operation<0x15, 16, void*(std::int32_t size)> AllocateSystemPointer;
inline constexpr Operation<0x15, 17, void*(std::int32_t size)> AllocateClearedPointer;
inline constexpr Operation<0x15, 18, void*(std::int32_t size)> AllocateSystemClearedPointer;
inline constexpr Operation<0x15, 47, void(void* block)> DisposePointerBlock;
inline constexpr Operation<0x15, 48, std::int32_t(void* block)> GetPointerBlockSize;
/// Resizes in place or not at all.
inline constexpr Operation<0x15, 49, void(void* block, std::int32_t size)> ResizePointerBlock;

// Room
inline constexpr Operation<0x15, 20, std::int32_t()> GetFreeMemoryBytes;
inline constexpr Operation<0x15, 21, std::int32_t()> GetFreeSystemMemoryBytes;
inline constexpr Operation<0x15, 32, std::int32_t()> GetFreeMemoryLimit;
inline constexpr Operation<0x15, 39, std::int32_t()> GetFreeMemoryLimit39;
inline constexpr Operation<0x15, 40, std::int32_t()> GetFreeMemoryLimit40;
inline constexpr Operation<0x15, 31, std::int32_t(std::int32_t* grow)> CompactAndGetFreeBytes;
inline constexpr Operation<0x15, 43, std::int32_t(std::int32_t* grow)> CompactAndGetFreeBytes43;
inline constexpr Operation<0x15, 44, std::int32_t(std::int32_t* grow)> CompactAndGetFreeBytes44;
/// Empties purgeable handles, the newest first, until so many bytes have been freed.
inline constexpr Operation<0x15, 37, void(std::int32_t count)> PurgeHandles;
inline constexpr std::int32_t purgeEverything = 0x800000;
inline constexpr Operation<0x15, 38, void(std::int32_t count)> PurgeSystemHandles;
inline constexpr Operation<0x15, 61, void(std::int32_t* total, std::int32_t* contiguous)>
    GetReclaimableBytes;
inline constexpr Operation<0x15, 41, void(std::int32_t count)> ReserveMemory;
inline constexpr Operation<0x15, 42, void(std::int32_t count)> ReserveSystemMemory;

// Bytes and addresses
inline constexpr Operation<0x15, 62, void(const void* source, void* to, std::int32_t count)>
    CopyBytes;
inline constexpr Operation<0x15, 63, void(const void* source, void* to, std::int32_t count)>
    CopyBytesAlias;
inline constexpr Operation<0x15, 35, void*(void*)> StripAddressValue;
inline constexpr Operation<0x15, 36, void*(void*)> StripAddressValue36;

// Heap zones: there is one heap, and every question answers its token
using HeapZone = std::uint32_t;
inline constexpr HeapZone heapZoneToken = 0xEEEEEEEE;
inline constexpr Operation<0x15, 2, HeapZone()> GetSystemHeapZone;
inline constexpr Operation<0x15, 3, HeapZone()> GetApplicationHeapZone;
inline constexpr Operation<0x15, 7, HeapZone()> GetCurrentHeapZone;
inline constexpr Operation<0x15, 34, void(HeapZone)> SetCurrentHeapZone;
inline constexpr Operation<0x15, 19, HeapZone(Handle)> GetHandleHeapZone;
inline constexpr Operation<0x15, 12, HeapZone(void* block)> GetPointerHeapZone;

// Without an effect, for callers that still use them
inline constexpr Operation<0x15, 33, void(Word, Word, Word, Word)> HeapZoneSetupNoOp;
inline constexpr Operation<0x15, 1, std::int32_t()> ReturnZeroMemoryOp;
inline constexpr Operation<0x15, 4, std::int32_t()> ReturnZeroMemoryOp4;
inline constexpr Operation<0x15, 5, std::int32_t()> ReturnZeroMemoryOp5;
inline constexpr Operation<0x15, 45, void(Word)> HandleHintNoOp;
inline constexpr Operation<0x15, 46, void(Word)> HandleHintNoOp46;
inline constexpr Operation<0x15, 67, void(Word)> HandleHintNoOp67;
inline constexpr Operation<0x15, 64, void()> MemoryNoOp;
inline constexpr Operation<0x15, 66, void()> MemoryNoOp66;

}  // namespace lumenfold
