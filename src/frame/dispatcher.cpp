// The way in. A selector's group picks a row of the operation table and its index a slot of it;
// the slot's wrapper runs the routine under the locks that the operation wants.

#include <array>
#include <cstdio>
#include <cstdlib>

#include "frame/hooks.h"
#include "frame/operations.h"
#include "frame/threads/library_lock.h"

namespace lumenfold {
namespace {

struct Slot {
  Word (*routine)(const Word* arguments);
  /// Runs the routine under the locks that the operation wants; null in a slot without operation.
  Word (*wrapper)(const Slot&, const Word* arguments, std::uint32_t selector);
};

/// The indices that a group covers. A new operation behind the last one wants a larger row here.
struct GroupExtent {
  std::int16_t first, last;
  constexpr int size() const { return last - first + 1; }
};

constexpr int groupCount = 0x2c;
constexpr GroupExtent extents[groupCount] = {
    {0, -1}, {0, 54}, {0, 727}, {-107, 135}, {0, 38}, {0, -1}, {0, -1},  {0, -1}, {0, 9},
    {0, 14}, {0, 21}, {0, 37},  {0, 48},     {0, 39}, {0, 25}, {0, 248}, {0, 18}, {0, 8},
    {0, 35}, {0, 29}, {0, 376}, {0, 95},     {0, 52}, {0, 14}, {0, 39},  {0, 32}, {0, 7},
    {0, 26}, {0, 25}, {0, 38},  {0, 225},    {0, 16}, {0, 55}, {0, 6},   {0, 28}, {0, 6},
    {0, 22}, {0, 60}, {0, 9},   {0, 46},     {0, 40}, {0, 11}, {0, 54},  {0, 3},
};

struct Row {
  std::int16_t first;
  std::uint16_t size;
  std::uint16_t start;  // of the group's slots in the one table
};

constexpr struct Rows {
  Row of[groupCount] = {};
  int slotCount = 0;
  constexpr Rows() {
    for (int group = 0; group < groupCount; ++group) {
      of[group] = {extents[group].first, static_cast<std::uint16_t>(extents[group].size()),
                   static_cast<std::uint16_t>(slotCount)};
      slotCount += extents[group].size();
    }
  }
} rows;

constinit Slot slots[rows.slotCount] = {};

constexpr unsigned imageCompressionGroup = 3;
constinit std::array<AnyRoutine (*)(), extents[imageCompressionGroup].size()>
    imageCompressionEntries = {};

Slot* findSlot(std::uint32_t selector) {
  const unsigned group = selector >> 16 & 0xFF;
  if (group >= groupCount) return nullptr;
  const Row& row = rows.of[group];
  // Only group 3 has negative indices; modulo 2^16 they too come out as places from 0 on.
  const auto place = static_cast<std::uint16_t>(selector - static_cast<std::uint32_t>(row.first));
  return place < row.size ? &slots[row.start + place] : nullptr;
}

// ---- Wrappers ----------------------------------------------------------------------------------

/// Holds the library lock for a call, and the heap mutex inside it for a memory operation. When an
/// exception leaves the thread's outermost call, direct screen access still open ends with it.
template <bool withHeap>
Word callLocked(const Slot& slot, const Word* arguments, std::uint32_t) {
  enterLibraryLock();
  try {
    Word result;
    if constexpr (withHeap) {
      const HeapMutexScope heap;
      result = slot.routine(arguments);
    } else {
      result = slot.routine(arguments);
    }
    leaveLibraryLock();
    return result;
  } catch (...) {
    resumeLibraryLock();  // which the routine may have given up
    if (libraryLockDepth() == 1 && hooks::endScreenAccess) hooks::endScreenAccess();
    leaveLibraryLock();
    throw;
  }
}

Word callUnlocked(const Slot& slot, const Word* arguments, std::uint32_t) {
  return slot.routine(arguments);
}

/// Codecs report on threads of their own too, and somebody may wait for that with the library lock:
/// whoever comes without it is at interrupt level, as the library's own threads are.
Word callFromCodec(const Slot& slot, const Word* arguments, std::uint32_t selector) {
  if (threadLock.owner) return callLocked<false>(slot, arguments, selector);
  const InterruptLevelScope level;
  return slot.routine(arguments);
}

/// Movie operations begin without an error, unless the selector's top bit keeps it. The word is
/// cleared under the lock: until then it may be that of another thread's call.
Word callMovieOperation(const Slot& slot, const Word* arguments, std::uint32_t selector) {
  if (selector & keepMovieError) return callLocked<false>(slot, arguments, selector);
  constexpr Slot clearing{
      [](const Word* call) {
        if (const auto errorWord = hooks::movieError.load()) errorWord() = 0;
        return fromWord<const Slot*>(call[0])->routine(fromWord<const Word*>(call[1]));
      },
      nullptr};
  const Word call[] = {toWord(&slot), toWord(arguments)};
  return callLocked<false>(clearing, call, selector);
}

decltype(Slot::wrapper) wrapperFor(std::uint32_t selector) {
  const unsigned group = selector >> 16 & 0xFF, index = selector & 0xFFFF;
  switch (group) {
    case 0x02:
      return index == 3 ? callLocked<false> : callMovieOperation;  // 3 takes the error itself
    case 0x03:
      if (index == 98 || index == 99 || index == 124 || index == 125 || index == 130 ||
          index == std::uint16_t(-22))  // the completion procedure that codecs are given
        return callFromCodec;
      break;
    case 0x15:
      return callLocked<true>;
    case 0x1d:  // start-up, shut-down and the lock's own operations
      if (index == 8 || index == 9 || (index >= 18 && index <= 22) || index == 36)
        return callUnlocked;
      break;
  }
  return callLocked<false>;
}

// ---- The dispatcher's own operations -----------------------------------------------------------

AnyRoutine getGroup3Implementation(std::int16_t index) {
  const auto place = static_cast<std::size_t>(index - extents[imageCompressionGroup].first);
  if (place >= imageCompressionEntries.size()) return nullptr;
  const auto entry = imageCompressionEntries[place];
  return entry ? entry() : nullptr;
}

constexpr Implementation emptyProcedure(unsigned index) {
  return {imageCompressionGroup << 16 | index, [](const Word*) -> Word { return 0; },
          []() -> AnyRoutine { return [] {}; }};
}

constexpr Implementation operations[] = {
    implements<GetGroup3Implementation, getGroup3Implementation>(),
    emptyProcedure(2),
    emptyProcedure(34),
    emptyProcedure(64),
};
const OperationList dispatcherOperations{operations};

/// The library is still being loaded, so nobody could hear of it otherwise.
[[noreturn]] void refuse(std::uint32_t selector, const char* why) {
  std::fprintf(stderr, "Operation %d of group 0x%02x %s\n", static_cast<std::int16_t>(selector),
               selector >> 16 & 0xFF, why);
  std::abort();
}

}  // namespace

OperationList::OperationList(std::span<const Implementation> implementations) {
  for (const Implementation& each : implementations) {
    Slot* slot = findSlot(each.selector);
    if (!slot) refuse(each.selector, "lies outside the `extents` of frame/dispatcher.cpp");
    if (slot->routine) refuse(each.selector, "has two routines");
    *slot = {each.call, wrapperFor(each.selector)};
    const Row& row = rows.of[imageCompressionGroup];
    const auto place = slot - &slots[row.start];
    if (place >= 0 && place < row.size)
      imageCompressionEntries[static_cast<std::size_t>(place)] = each.entry;
  }
}

bool hasOperation(std::uint32_t selector) {
  const Slot* slot = findSlot(selector);
  return slot && slot->routine;
}

extern "C" Word theLFMLDispatcher(std::uint32_t selector, const Word* arguments) {
  const Slot* slot = findSlot(selector);
  return slot && slot->wrapper ? slot->wrapper(*slot, arguments, selector) : 0;
}

}  // namespace lumenfold
