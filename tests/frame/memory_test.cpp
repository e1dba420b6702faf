/*
 * Tests the handle allocator: a handle points to a master pointer, which points to a block that
 * may move, be purged to make room, or be emptied. Most calls report through an error word that
 * the next call sets anew, so it is read straight after the call it belongs to. The tests cover
 * keeping contents across moves, refusing bad handles and sizes, the order of purging and the
 * count of free bytes. Those that depend on purging or counting compare with the state just
 * before, since the heap is shared by the whole program.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <sys/resource.h>

#include <fstream>
#include <limits>
#include <string>

#include "support/handles.h"

using namespace lumenfold;

constexpr std::int32_t impossibleSizes[] = {-1, -4, std::numeric_limits<std::int32_t>::min()};

TEST(Memory, HandlesKeepTheirBytesWhileTheirSizeChanges) {
  const Handle handle = newHandle("abc");
  ResizeHandle(handle, 100000);
  EXPECT_EQ(std::string_view(static_cast<char*>(*handle), 3), "abc");
  ResizeHandle(handle, 2);
  EXPECT_EQ(contentsOf(handle), "ab");
  EXPECT_EQ(HandleFromBlockPointer(*handle), handle);

  // A locked block must keep its address. Shrinking works in place, while growth that would need a
  // move fails and leaves both the address and the contents alone.
  LockHandle(handle);
  const void* block = *handle;
  ResizeHandle(handle, 1);
  EXPECT_EQ(GetMemoryErrorWord(), noError);
  ResizeHandle(handle, 1000000);  // would have to move
  EXPECT_EQ(GetMemoryErrorWord(), memoryFullError);
  EXPECT_EQ(*handle, block);
  EXPECT_EQ(contentsOf(handle), "a");
  DiscardHandleBlock(handle);
  EXPECT_EQ(GetMemoryErrorWord(), handleLockedError);
  DestroyHandle(handle);
}

TEST(Memory, EmptyHandlesStayValid) {
  const Handle none = AllocateHandle(0);
  // A handle of length 0 still has a block; a discarded one has a null master pointer. Both are
  // valid, and appending to the discarded one gives it a new block.
  EXPECT_NE(*none, nullptr);
  const Handle handle = newHandle("abc");
  DiscardHandleBlock(handle);
  EXPECT_EQ(*handle, nullptr);
  EXPECT_EQ(GetHandleLength(handle), 0);
  EXPECT_EQ(GetMemoryErrorWord(), noError);
  EXPECT_EQ(AppendBytesToHandle("xy", handle, 2), noError);
  EXPECT_EQ(contentsOf(handle), "xy");
  DestroyHandle(handle);
  DestroyHandle(none);
}

TEST(Memory, RefusesWhatIsNoHandle) {
  const Handle freed = AllocateHandle(10);
  DestroyHandle(freed);
  // The first two words point to the array itself, so reading it as a handle leads to readable
  // memory. Only a check against the allocator's own records can tell that it isn't one.
  void* foreign[8] = {foreign, foreign};
  const std::pair<Handle, ErrorCode> cases[] = {
      {nullptr, nullHandleError},
      {freed, notAHandleError},
      {foreign, notAHandleError},
      {reinterpret_cast<Handle>(12345), notAHandleError},
  };
  void (*const operations[])(Handle) = {
      DestroyHandle,
      LockHandle,
      MarkHandlePurgeable,
      DiscardHandleBlock,
      [](Handle handle) { ResizeHandle(handle, 5); },
      [](Handle handle) { ReplaceHandleBlock(handle, 5); },
      [](Handle handle) { SetHandleFlags(handle, 0); },
      [](Handle handle) { EXPECT_EQ(GetHandleLength(handle), 0); },
      [](Handle handle) { EXPECT_EQ(GetHandleFlags(handle), 0); },
  };
  // Each operation meets each bad handle, and the error word is read at once. The two getters
  // answer 0 besides setting it.
  for (const auto& [handle, error] : cases) {
    for (const auto operation : operations) {
      operation(handle);
      EXPECT_EQ(GetMemoryErrorWord(), error);
    }
  }
  DisposePointerBlock(foreign);
  EXPECT_EQ(GetMemoryErrorWord(), notAHandleError);
}

TEST(Memory, RefusesImpossibleSizes) {
  const Handle handle = newHandle("abc");
  for (const std::int32_t size : impossibleSizes) {
    EXPECT_EQ(AllocateHandle(size), nullptr);
    EXPECT_EQ(AllocateClearedPointer(size), nullptr);
    EXPECT_EQ(GetMemoryErrorWord(), memoryFullError);
    ResizeHandle(handle, size);
    EXPECT_EQ(GetMemoryErrorWord(), memoryFullError);
    ReplaceHandleBlock(handle, size);
    EXPECT_EQ(GetMemoryErrorWord(), memoryFullError);
    EXPECT_EQ(AppendBytesToHandle("x", handle, size), memoryFullError);
    // A negative count copies nothing.
    CopyBytes("x", *handle, size);
    EXPECT_EQ(contentsOf(handle), "abc");
  }
  // The three bytes already there plus 0x7FFFFFFE exceed the largest 32-bit size, so the sum has
  // to be checked before it is used. The handle keeps its contents.
  EXPECT_EQ(AppendBytesToHandle("x", handle, 0x7FFFFFFE), memoryFullError);
  EXPECT_EQ(SearchReplaceInHandle(handle, 0, nullptr, 0, "x", 0x7FFFFFFE), 0);
  EXPECT_EQ(contentsOf(handle), "abc");
  DestroyHandle(handle);
}

TEST(Memory, PurgesTheNewestFirstAndNeverLockedOnes) {
  const Handle old = AllocateHandle(1000), locked = AllocateHandle(1000),
               recent = AllocateHandle(1000), kept = AllocateHandle(1000);
  // Being purgeable is not enough: the locked handle is marked as well and must survive even
  // purgeEverything.
  for (const Handle each : {old, locked, recent}) MarkHandlePurgeable(each);
  LockHandle(locked);
  PurgeHandles(0);
  EXPECT_NE(*recent, nullptr);
  // The argument is a number of bytes to gain. One byte costs the whole newest block and nothing
  // further, so old is still there.
  PurgeHandles(1);
  EXPECT_EQ(*recent, nullptr);
  EXPECT_NE(*old, nullptr);
  PurgeHandles(purgeEverything);
  EXPECT_EQ(*old, nullptr);
  EXPECT_NE(*locked, nullptr);
  EXPECT_NE(*kept, nullptr);
  for (const Handle each : {old, locked, recent, kept}) DestroyHandle(each);
}

TEST(Memory, NeverPurgesWhatAnOperationWorksOn) {
  // So much lies in a purgeable handle that every request purges, the newest handles first.
  const Handle much = AllocateHandle(GetFreeMemoryBytes() / 4 + 0x200000);
  const auto purges = [much](auto operation) {
    // Allocated while much can't be purged, so this request doesn't itself set off a purge. As the
    // newest purgeable handle, it is the first to go during the operation.
    const Handle bystander = AllocateHandle(10000);
    MarkHandlePurgeable(bystander);
    MarkHandlePurgeable(much);
    operation();
    MarkHandleUnpurgeable(much);
    // Proves that the operation really purged; without it, the contents checked below would show
    // nothing.
    EXPECT_EQ(*bystander, nullptr);
    DestroyHandle(bystander);
  };
  const Handle source = newHandle("source"), grows = newHandle("grows ");
  // CloneHandleInPlace replaces the handle in the variable with a new one, so source and copy are
  // different handles from then on.
  Handle copy = source;
  MarkHandlePurgeable(source);
  MarkHandlePurgeable(grows);
  purges([&] { AppendHandleToHandle(source, grows); });
  purges([&] { CloneHandleInPlace(&copy); });
  purges([&] { ResizeHandle(source, 5000); });
  EXPECT_EQ(contentsOf(grows), "grows source");
  EXPECT_EQ(contentsOf(copy), "source");
  // The handle is now 5000 bytes long, and only the first six are known.
  EXPECT_EQ(contentsOf(source).substr(0, 6), "source");
  for (const Handle each : {much, source, grows, copy}) DestroyHandle(each);
}

/// The sanitizer lets the system refuse memory, and gives large blocks back to it.
extern "C" const char* __asan_default_options() {
  return "allocator_may_return_null=1:quarantine_size_mb=16";
}

TEST(Memory, PurgesWhatItCanWhenTheSystemRefuses) {
  constexpr std::int32_t size = 32 << 20;
  const std::pair<const char*, Handle (*)(Handle)> requests[] = {
      {"new", [](Handle) { return AllocateHandle(size); }},
      {"cleared", [](Handle) { return AllocateClearedHandle(size); }},
      {"grown",
       [](Handle handle) {
         ResizeHandle(handle, size);
         EXPECT_EQ(std::string_view(static_cast<char*>(*handle), 3), "abc");
         return handle;
       }},
  };
  rlimit before;
  getrlimit(RLIMIT_AS, &before);
  rlim_t pages = 0;
  std::ifstream("/proc/self/statm") >> pages;
  // The limit is today's address space plus 48 MB. The purgeable block takes 32 of them, and the
  // 16 left can't hold another 32, so the request succeeds only if that block is given up first.
  // The first number in statm counts pages, taken as 4096 bytes each.
  const rlimit narrow{pages * 4096 + size / 2 * 3, before.rlim_max};
  for (const auto& [name, request] : requests) {
    SCOPED_TRACE(name);
    const Handle purgeable = AllocateHandle(size), small = newHandle("abc");
    for (const Handle each : {purgeable, small}) MarkHandlePurgeable(each);
    // Narrowed only around the request, so that the test framework's own allocations don't run
    // into the limit.
    setrlimit(RLIMIT_AS, &narrow);
    const Handle wanted = request(small);
    setrlimit(RLIMIT_AS, &before);
    EXPECT_EQ(GetHandleLength(wanted), size);
    EXPECT_EQ(*purgeable, nullptr);
    for (const Handle each : {purgeable, small}) DestroyHandle(each);
    // The growing request returns small itself, which the loop above has already destroyed.
    if (wanted != small) DestroyHandle(wanted);
  }
}

TEST(Memory, CountsWhatIsInUse) {
  const std::int32_t before = GetFreeMemoryBytes();
  const Handle handle = AllocateHandle(100);
  // A handle costs its length plus 4 bytes: 104 for 100, and 1004 for 1000.
  EXPECT_EQ(GetFreeMemoryBytes(), before - 104);
  ResizeHandle(handle, 1000);
  EXPECT_EQ(GetFreeMemoryBytes(), before - 1004);
  MarkHandlePurgeable(handle);
  std::int32_t total = 0, contiguous = 0;
  GetReclaimableBytes(&total, &contiguous);
  // Purgeable bytes count as reclaimable, so only the 4 bytes of overhead are missing.
  EXPECT_EQ(total, before - 4);
  EXPECT_EQ(contiguous, total);
  DestroyHandle(handle);
  EXPECT_EQ(GetFreeMemoryBytes(), before);
}

TEST(Memory, CopiesAndJoinsHandles) {
  const Handle original = newHandle("one");
  Handle copy = original;
  EXPECT_EQ(CloneHandleInPlace(&copy), noError);
  EXPECT_NE(copy, original);
  EXPECT_EQ(AppendHandleToHandle(original, copy), noError);
  // Source and target are the same: growing the target may move the very bytes that are to be
  // copied, and the length to copy is the one from before the growth.
  EXPECT_EQ(AppendHandleToHandle(copy, copy), noError);
  EXPECT_EQ(contentsOf(copy), "oneoneoneone");
  EXPECT_EQ(SetHandleBytes("two!", copy, 4), noError);
  EXPECT_EQ(contentsOf(copy), "two!");
  DestroyHandle(copy);
  // The variable still holds the destroyed handle. On failure it is set to null, so the stale
  // value can't be used again.
  EXPECT_EQ(CloneHandleInPlace(&copy), notAHandleError);
  EXPECT_EQ(copy, nullptr);
  EXPECT_EQ(CloneHandleInPlace(nullptr), parameterError);
  // A null source gives nullHandleError here but parameterError when appending.
  EXPECT_EQ(SetHandleBytes(nullptr, original, 1), nullHandleError);
  EXPECT_EQ(AppendBytesToHandle(nullptr, original, 1), parameterError);
  DestroyHandle(original);
}

TEST(Memory, SearchesAndReplaces) {
  struct Case {
    int offset;
    const char* pattern;
    int patternLength;
    const char* replacement;
    int replacementLength;
    int answer;
    const char* after;
  };
  // The answer is the place of the match for a pure search, and the place just after the new text
  // for a replacement: "cd" found at 2 and replaced by three bytes gives 5. With a pattern, a null
  // replacement means searching only and an empty one means deleting. Without a pattern,
  // patternLength bytes at the offset are replaced, a negative length reaches to the end, and a
  // null replacement deletes them, whatever its length says. Failure gives -1 and changes nothing.
  const Case cases[] = {
      {0, "cd", 2, nullptr, 0, 2, "abcdabcd"},  // a pure search
      {3, "cd", 2, nullptr, 0, 6, "abcdabcd"},
      {0, "cdx", 3, nullptr, 0, -1, "abcdabcd"},  // only a part of it stands at the end
      {6, "cdx", 3, "Z", 1, -1, "abcdabcd"},
      {8, "cd", 2, nullptr, 0, -1, "abcdabcd"},
      {0, "cd", 2, "XYZ", 3, 5, "abXYZabcd"},
      {0, "cd", 2, "X", 1, 3, "abXabcd"},
      {0, "cd", 2, "", 0, 2, "ababcd"},         // deletes
      {2, nullptr, 3, nullptr, 0, 2, "abbcd"},  // deletes without looking
      {6, nullptr, -1, "Z", 1, 7, "abcdabZ"},   // to the end
      {8, nullptr, 0, "Z", 1, 9, "abcdabcdZ"},  // inserts
      {4, nullptr, 0, nullptr, 5, 4, "abcdabcd"},
      {9, nullptr, 0, "Z", 1, -1, "abcdabcd"},  // outside
      {-1, nullptr, 1, "Z", 1, -1, "abcdabcd"},
      {0, nullptr, 1, "Z", -1, -1, "abcdabcd"},
  };
  for (const Case& each : cases) {
    const Handle handle = newHandle("abcdabcd");
    EXPECT_EQ(SearchReplaceInHandle(handle, each.offset, each.pattern, each.patternLength,
                                    each.replacement, each.replacementLength),
              each.answer);
    EXPECT_EQ(contentsOf(handle), each.after);
    DestroyHandle(handle);
  }
}

TEST(Memory, PointerBlocksStayWhereTheyAre) {
  auto* block = static_cast<char*>(AllocateClearedPointer(100));
  EXPECT_EQ(block[99], 0);
  EXPECT_EQ(GetPointerBlockSize(block), 100);
  // A pointer block has no master pointer, so no handle is found for it.
  EXPECT_EQ(HandleFromBlockPointer(block), nullptr);
  EXPECT_EQ(GetMemoryErrorWord(), noSuchBlockError);
  ResizePointerBlock(block, 50);
  EXPECT_EQ(GetPointerBlockSize(block), 50);
  // Callers hold the block's address directly, so growth that doesn't fit in place is refused
  // instead of moving the block.
  ResizePointerBlock(block, 1000000);
  EXPECT_EQ(GetMemoryErrorWord(), memoryFullError);
  DisposePointerBlock(block);
  EXPECT_EQ(GetMemoryErrorWord(), noError);
}
