// Small services on regions, handles and atom containers that report as movie operations do.

#include <lumenfold/movie_clients.h>
#include <lumenfold/movie_display.h>

#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "movie/core/record_operations.h"
#include "movie/display/regions.h"

namespace lumenfold {
namespace {

// The result is stored before it is tested, so after a full memory the caller's variable holds
// null and not its earlier value.
ErrorCode newRegion(ScanRegion*** out) {
  if (!out) return reportMovieError(parameterError);
  *out = NewEmptyRegion();
  return *out ? noError : reportMovieError(memoryFullError);
}

// A null source whose copy is null as well is no error; memoryFullError is reported only when
// there was a source and no copy came of it.
ErrorCode copyRegionToNew(ScanRegion** source, ScanRegion*** out) {
  if (!out) return reportMovieError(parameterError);
  *out = Region::copyOf(source).release();
  return *out || !source ? noError : reportMovieError(memoryFullError);
}

// RegionsEqual sees only two real regions. With a null on either side the handles themselves are
// compared, so two nulls are the same and a null differs from a region.
bool regionsSame(ScanRegion** a, ScanRegion** b) { return a && b ? RegionsEqual(a, b) : a == b; }

ErrorCode copyContents(Handle source, Handle destination) {
  if (!source || !destination) return reportMovieError(parameterError);
  // bytesOf gives a view into the source's block, so that block is held in place while the
  // destination is filled.
  const LockedHandle locked(source);
  const ErrorCode error = setHandleContents(destination, bytesOf(source));
  return error ? reportMovieError(error) : noError;
}

bool handlesEqual(Handle a, Handle b) { return std::ranges::equal(bytesOf(a), bytesOf(b)); }

// The first four bytes of a, in native byte order, say how many bytes to compare, and that count
// includes themselves: a length of 12 compares bytes 0 to 11 of both. A length greater than either
// block answers false before a byte is read past its end.
bool lengthPrefixedEqual(Handle a, Handle b) {
  const std::span first = bytesOf(a), second = bytesOf(b);
  std::int32_t length = 0;
  if (first.size() < sizeof length) return false;
  std::memcpy(&length, first.data(), sizeof length);
  if (length <= 0) return true;
  return length <= std::ssize(first) && length <= std::ssize(second) &&
         std::equal(first.begin(), first.begin() + length, second.begin());
}

// ---- Numbered texts: text i is the child with id i + 1 -----------------------------------------

constexpr FourCharacterCode textAtom = "text"_4cc;

// The sum is made in 64 bits, since the largest 32-bit index plus 1 would overflow.
AtomId idOfText(std::int32_t index) { return static_cast<AtomId>(std::int64_t{index} + 1); }

// Falls back from the wanted text to id 1 and then id 0. For index 4 the ids tried are 5, 1 and 0,
// and found becomes 4, 0 or -1, which tells the caller which text it got. When none exists, noText
// is answered without a report.
ErrorCode getIndexedText(AtomContainer container, AtomReference parent, std::int32_t index,
                         std::int32_t* found, CountedText text) {
  constexpr ErrorCode noText = -1;
  for (const AtomId id : {idOfText(index), 1, 0}) {
    const AtomReference atom = AtomFindChildById(container, parent, textAtom, id, nullptr);
    if (!atom) continue;
    std::int32_t size = 0;
    void* data = nullptr;
    if (const ErrorCode error = AtomGetDataPointer(container, atom, &size, &data)) return error;
    giveOut(found, id == idOfText(index) ? index : id - 1);
    if (text) storeCounted(text, {static_cast<const char*>(data), static_cast<std::size_t>(size)});
    return noError;
  }
  return noText;
}

ErrorCode removeIndexedText(AtomContainer container, AtomReference parent, std::int32_t index) {
  const AtomReference atom =
      AtomFindChildById(container, parent, textAtom, idOfText(index), nullptr);
  if (atom) AtomRemove(container, atom);
  return noError;
}

ErrorCode setIndexedText(AtomContainer container, AtomReference parent, std::int32_t index,
                         ConstCountedText text) {
  if (!text) return reportMovieError(parameterError);
  const auto insert = [=](ConstCountedText inserted) {
    // The first byte of a counted text is its length; the atom holds only the characters after it.
    return AtomInsertChild(container, parent, textAtom, idOfText(index), 0, inserted[0],
                           inserted + 1, nullptr);
  };
  CountedString old;
  std::int32_t oldIndex = 0;
  // getIndexedText may have answered a fallback. Only a text found at this very index is the one
  // about to be removed, and so the one to put back.
  const bool replaces =
      !getIndexedText(container, parent, index, &oldIndex, old) && oldIndex == index;
  removeIndexedText(container, parent, index);
  const ErrorCode error = insert(text);
  // The old text returns if the new one can't be inserted. The answer remains the first error,
  // whatever becomes of this second insertion.
  if (error && replaces) insert(old);
  return error;
}

constexpr Implementation operations[] = {
    implements<RegionNewReporting, newRegion>(),
    implements<RegionCopyToNew, copyRegionToNew>(),
    implements<RegionsSame, regionsSame>(),
    implements<CopyHandleContents, copyContents>(),
    implements<HandlesEqual, handlesEqual>(),
    implements<LengthPrefixedEqual, lengthPrefixedEqual>(),
    implements<AtomGetIndexedText, getIndexedText>(),
    implements<AtomRemoveIndexedText, removeIndexedText>(),
    implements<AtomSetIndexedText, setIndexedText>(),
};
const OperationList helperOperations{operations};

}  // namespace
}  // namespace lumenfold
