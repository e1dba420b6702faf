// The operations that only read an atom container.

#include <set>

#include "frame/owned_handle.h"
#include "movie/containers/atom_tree.h"
#include "movie/core/error_reports.h"
#include "movie/core/record_operations.h"

namespace lumenfold {
namespace {

// The whole container is measured by where its root ends, so the 12 bytes ahead of the root count
// too: a root of 20 bytes gives 32. Any other atom gives its own size, header included. Zero means
// that no atom lies there.
std::int32_t sizeOf(AtomContainer container, AtomReference reference) {
  const bool whole = reference == wholeContainer;
  const auto atom = AtomTree(container).at(whole ? rootAtom : reference);
  return atom ? static_cast<std::int32_t>(whole ? atom->end() : atom->size) : 0;
}

// Type 0 stands for children of all types. A parent that is not there has no children, so the
// answer is 0 and no error.
std::int32_t countChildren(AtomContainer container, AtomReference parent, FourCharacterCode type) {
  const AtomTree tree(container);
  const auto atom = tree.at(parent);
  if (!atom) return 0;
  return static_cast<std::int32_t>(
      (type == 0 ? tree.childrenOf(*atom) : tree.childrenOf(parent, type)).size());
}

// Steps through the distinct types among a parent's children. It relies on children of one type
// lying together: after the first of them is met, the rest of the run is skipped and the next type
// is the answer. For children a, a, b, asking after a gives b, and asking after b gives 0, the
// end.
FourCharacterCode nextChildType(AtomContainer container, AtomReference parent,
                                FourCharacterCode after) {
  const AtomTree tree(container);
  const auto atom = tree.at(parent);
  if (!atom) return 0;
  // With 0 the search starts open, so the first child's type is the answer.
  bool passed = after == 0;
  for (const ContainedAtom& child : tree.childrenOf(*atom)) {
    if (passed && child.type != after) return child.type;
    // Set only after the test above, so the child that matches is not taken for its own successor.
    passed |= child.type == after;
  }
  return 0;
}

// ---- Searches ----------------------------------------------------------------------------------

AtomReference findByIndex(AtomContainer container, AtomReference parent, FourCharacterCode type,
                          std::int32_t index, AtomId* id) {
  // The index counts from 1 among the children of this type alone, not among all children. On a
  // miss the result is 0 and id is left as it was.
  const auto children = AtomTree(container).childrenOf(parent, type);
  if (index < 1 || index > std::ssize(children)) return 0;
  giveOut(id, children[index - 1].id);
  return children[index - 1].reference();
}

// Ids are compared only within one type, so children of different types may share an id. The index
// given out counts from 1 within that type, as findByIndex expects it.
AtomReference findById(AtomContainer container, AtomReference parent, FourCharacterCode type,
                       AtomId id, std::int16_t* index) {
  const auto children = AtomTree(container).childrenOf(parent, type);
  const auto found = std::ranges::find(children, id, &ContainedAtom::id);
  if (found == children.end()) return 0;
  giveOut(index, static_cast<std::int16_t>(found - children.begin() + 1));
  return found->reference();
}

/// Links may form a ring: no atom is searched twice.
template <auto Find, typename Out>
AtomReference followingLinks(AtomContainer container, AtomReference parent, FourCharacterCode type,
                             std::int32_t key, Out* out) {
  // The insertion fails for a parent that was searched before, which ends the loop. With A linked
  // to B and B linked to A, both are searched once and the third round stops.
  for (std::set<AtomReference> searched; searched.insert(parent).second;) {
    // The key is an index or an id, depending on Find. An index starts anew in each linked atom:
    // if A has two children of the type, index 3 needs three in the atom it links to.
    if (const AtomReference found = Find(container, parent, type, key, out)) return found;
    const auto atom = AtomTree(container).at(parent);
    if (!atom || atom->searchLink == 0) break;
    parent = atom->searchLink;
  }
  return 0;
}

// Reaching the end is no error: the result is then noError with 0 in out. For children at 32 and
// 60, after 32 comes 60, and after 60 comes 0.
ErrorCode nextChild(AtomContainer container, AtomReference parent, AtomReference after,
                    AtomReference* out) {
  if (!out) return parameterError;
  *out = 0;
  if (!container) return invalidAtomError;
  const AtomTree tree(container);
  const auto atom = tree.at(parent);
  if (!atom) return parameterError;
  const auto children = tree.childrenOf(*atom);
  // Children are stored by rising offset, which the binary search needs. The atom in after need
  // not be a child itself; 0 lies below all children and so gives the first.
  const auto next = std::ranges::upper_bound(children, after, {}, &ContainedAtom::reference);
  if (next != children.end()) *out = next->reference();
  return noError;
}

ErrorCode typeAndId(AtomContainer container, AtomReference reference, FourCharacterCode* type,
                    AtomId* id) {
  if (!container) return invalidAtomError;
  const auto atom = AtomTree(container).at(reference);
  if (!atom) return parameterError;
  giveOut(type, atom->type);
  giveOut(id, atom->id);
  return noError;
}

// ---- Data --------------------------------------------------------------------------------------

ErrorCode dataOf(AtomContainer container, AtomReference reference,
                 std::span<const std::uint8_t>* out) {
  if (!container) return invalidAtomError;
  const AtomTree tree(container);
  const auto atom = tree.at(reference);
  if (!atom) return parameterError;
  // In an atom with children the payload is made up of their headers and data, so it is refused
  // here and not handed out as plain data.
  if (atom->childCount != 0) return atomHasChildrenError;
  *out = tree.payloadOf(*atom);
  return noError;
}

// Gives an address inside the container's own block, so it holds only until that block moves or
// changes.
ErrorCode dataPointer(AtomContainer container, AtomReference atom, std::int32_t* size,
                      void** address) {
  std::span<const std::uint8_t> data;
  const ErrorCode error = dataOf(container, atom, &data);
  // These are filled in on failure too: data is still empty then, so the caller gets size 0 and a
  // null address.
  giveOut(size, static_cast<std::int32_t>(data.size()));
  giveOut(address, const_cast<std::uint8_t*>(data.data()));
  return error;
}

ErrorCode copyToHandle(AtomContainer container, AtomReference atom, Handle to) {
  std::span<const std::uint8_t> data;
  if (const ErrorCode error = dataOf(container, atom, &data)) return error;
  if (!to) return parameterError;
  // A locked handle is refused before its contents are touched.
  return GetHandleFlags(to) & handleLocked ? blockLockedError : setHandleContents(to, data);
}

ErrorCode copyOut(AtomContainer container, AtomReference atom, bool bufferMayBeLarger,
                  std::int32_t bufferSize, void* buffer, std::int32_t* copied) {
  // Cleared first, so that each early return leaves 0 behind.
  giveOut(copied, 0);
  std::span<const std::uint8_t> data;
  if (const ErrorCode error = dataOf(container, atom, &data)) return error;
  const auto size = static_cast<std::int32_t>(data.size());
  // A buffer size of 0 is refused even for an atom without data. Such an atom can be copied only
  // into a larger buffer with bufferMayBeLarger set, and copied is then 0.
  if (!buffer || bufferSize == 0 || bufferSize < size) return parameterError;
  if (bufferSize > size && !bufferMayBeLarger) return parameterError;
  std::memcpy(buffer, data.data(), data.size());
  giveOut(copied, size);
  return noError;
}

// The Local searches use the plain functions, the others wrap the same functions in
// followingLinks, so a change to findByIndex or findById reaches both kinds.
constexpr Implementation operations[] = {
    implements<AtomContainerGetSize, sizeOf>(),
    implements<AtomCountChildrenOfType, countChildren>(),
    implements<AtomGetNextChildType, nextChildType>(),
    implements<AtomFindChildByIndex, followingLinks<findByIndex, AtomId>>(),
    implements<AtomFindChildById, followingLinks<findById, std::int16_t>>(),
    implements<AtomFindChildByIndexLocal, findByIndex>(),
    implements<AtomFindChildByIdLocal, findById>(),
    reported<AtomGetNextChild, nextChild>(),
    reported<AtomGetTypeAndId, typeAndId>(),
    reported<AtomGetDataPointer, dataPointer>(),
    reported<AtomCopyDataToHandle, copyToHandle>(),
    reported<AtomCopyDataOut, copyOut>(),
};
const OperationList atomQueryOperations{operations};

}  // namespace
}  // namespace lumenfold
