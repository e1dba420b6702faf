// The operations that make, lock and change an atom container. Every change of its shape is one
// `changePayload`, so a failure leaves the container as it was.

#include <limits>

#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "movie/containers/atom_tree.h"
#include "movie/core/error_reports.h"
#include "movie/core/record_operations.h"
#include "storage/byte_order.h"

namespace lumenfold {
namespace {

using Bytes = std::vector<std::uint8_t>;
using AtomPath = std::vector<ContainedAtom>;

/// An atom apart from any container.
struct LooseAtom {
  // After copyOf this still has the offset in the old container, by which copySubtree knows the
  // root. Its size may be out of date; stored() works it out anew.
  ContainedAtom header;
  // Either plain data or whole child atoms with their headers, one behind the other. The header's
  // child count tells which: 0 means data.
  Bytes payload;

  Bytes stored() const {
    ContainedAtom sized = header;
    sized.size = static_cast<std::uint32_t>(ContainedAtom::headerSize + payload.size());
    Bytes bytes(sized.size);
    sized.storeHeader(bytes.data());
    std::ranges::copy(payload, bytes.begin() + ContainedAtom::headerSize);
    return bytes;
  }
};

// The bytes are copied out, so the result stays good when the container is changed or moved
// afterwards. A reference that leads to no atom gives nothing.
std::optional<LooseAtom> copyOf(AtomContainer container, AtomReference reference) {
  const AtomTree tree(container);
  const auto atom = tree.at(reference);
  if (!atom) return std::nullopt;
  const auto payload = tree.payloadOf(*atom);
  return LooseAtom{*atom, {payload.begin(), payload.end()}};
}

bool isLocked(AtomContainer container) { return GetHandleFlags(container) & handleLocked; }

// Overwrites a header where it lies, without moving anything. That is why setId and setSearchLink
// can do without the lock check.
void storeHeader(AtomContainer container, const ContainedAtom& atom) {
  atom.storeHeader(&bytesOf(container)[atom.offset]);
}

/// Replaces bytes in the payload of the path's last atom, and stores the path's headers anew.
ErrorCode changePayload(AtomContainer container, const AtomPath& path, std::uint32_t offset,
                        std::uint32_t removed, std::span<const std::uint8_t> inserted) {
  // A locked block must not move, and a change of length could move it.
  if (isLocked(container)) return blockLockedError;
  // The bytes go first: if this fails, no header has been touched. The headers of the path all lie
  // in front of the offset, so they are still in place for the loop.
  if (const ErrorCode error = spliceHandle(container, offset, removed, inserted)) return error;
  for (ContainedAtom atom : path) {
    // Every atom from the root down to the changed one grows by the same amount: 12 bytes in and 4
    // out add 8. When more goes out than comes in, the unsigned difference wraps around and the
    // addition still comes out right.
    atom.size += static_cast<std::uint32_t>(inserted.size()) - removed;
    storeHeader(container, atom);
  }
  return noError;
}

ErrorCode replacePayload(AtomContainer container, AtomPath path, std::uint16_t childCount,
                         std::span<const std::uint8_t> payload) {
  // The path is a copy of the caller's. The new count gets into the container only when
  // changePayload stores the headers, thus after the bytes are in.
  ContainedAtom& atom = path.back();
  atom.childCount = childCount;
  return changePayload(container, path, atom.payloadOffset(), atom.payloadSize(), payload);
}

ErrorCode findPath(AtomContainer container, AtomReference atom, AtomPath* out) {
  // On success the path runs from the root to the atom and is never empty, so callers may use
  // back() without asking.
  if (!container) return invalidAtomError;
  *out = AtomTree(container).pathTo(atom);
  return out->empty() ? parameterError : noError;
}

// ---- Containers --------------------------------------------------------------------------------

Bytes containerAround(Bytes children, std::uint16_t count) {
  // The count must be the number of atoms in the bytes; insertAtom refuses a parent where the two
  // differ.
  const LooseAtom root = {{.type = AtomTree::rootType, .id = 1, .childCount = count},
                          std::move(children)};
  Bytes bytes = root.stored();
  // The zeros in front of the root are the lock count and the user word, so a new container starts
  // unlocked.
  bytes.insert(bytes.begin(), AtomTree::rootOffset, 0);
  return bytes;
}

ErrorCode newContainer(AtomContainer* out) {
  return out ? newHandleWith(containerAround({}, 0), out) : parameterError;
}

ErrorCode disposeContainer(AtomContainer container) {
  if (!container) return invalidAtomContainerError;
  DestroyHandle(container);
  return GetMemoryErrorWord();
}

ErrorCode copySubtree(AtomContainer container, AtomReference reference, AtomContainer* out) {
  if (!out) return parameterError;
  *out = nullptr;
  if (!container) return invalidAtomError;
  const auto atom = copyOf(container, reference);
  if (!atom) return parameterError;
  // Any atom but the root becomes the only child of a new root. The root is copied as a whole
  // container instead, or it would end up inside a second one.
  if (atom->header.offset != AtomTree::rootOffset)
    return newHandleWith(containerAround(atom->stored(), 1), out);
  if (const ErrorCode error = newHandleWith(bytesOf(container), out)) return error;
  // The lock count and user word belong to the original. With a copied count, the copy would seem
  // locked while its handle isn't.
  std::memset(**out, 0, AtomTree::rootOffset);
  return noError;
}

/// Null in a container that is too short for it.
std::uint8_t* headerField(AtomContainer container, std::uint32_t offset) {
  // This one check of the length covers all the fields in front of the root.
  const auto bytes = bytesOf(container);
  return bytes.size() < AtomTree::rootOffset ? nullptr : &bytes[offset];
}

// Locks nest: after two locks and one unlock the count is 1 and the handle stays locked. Only the
// step back to 0 unlocks it. The changes in this file ask the handle's flag, not this count.
template <int Step>
ErrorCode changeLockCount(AtomContainer container) {
  if (!container) return invalidAtomContainerError;
  std::uint8_t* field = headerField(container, AtomTree::lockCountOffset);
  if (!field) return parameterError;
  // The count is kept in the processor's byte order, unlike the user word, which is big-endian.
  std::uint16_t count;
  std::memcpy(&count, field, sizeof count);
  // Unlocking what isn't locked does nothing; the unsigned count would otherwise wrap to 65535.
  if (Step < 0 && count == 0) return noError;
  count += Step;
  std::memcpy(field, &count, sizeof count);
  count > 0 ? LockHandle(container) : UnlockHandle(container);
  return noError;
}

std::uint16_t userWord(AtomContainer container) {
  const std::uint8_t* field = headerField(container, AtomTree::userWordOffset);
  // There is no error code to return here, so a container that is too short reads as 0.
  return field ? loadBigEndian<std::uint16_t>(field) : 0;
}

ErrorCode setUserWord(AtomContainer container, std::uint16_t value) {
  std::uint8_t* field = headerField(container, AtomTree::userWordOffset);
  if (!field) return parameterError;
  storeBigEndian(field, value);
  return noError;
}

// ---- Inserting ---------------------------------------------------------------------------------

AtomId firstFreeId(const std::vector<ContainedAtom>& siblings) {
  // Among the ids 1 to n + 1, n siblings can't take all, so a free one is always found. Ids 1, 2
  // and 4 give 3; ids 1, 2 and 3 give 4; ids 7 and 900 give 1. Entry 0 is never used, and ids
  // outside the table don't matter.
  std::vector<bool> taken(siblings.size() + 2);
  for (const ContainedAtom& each : siblings)
    if (each.id > 0 && each.id < std::ssize(taken)) taken[each.id] = true;
  return static_cast<AtomId>(std::find(taken.begin() + 1, taken.end(), false) - taken.begin());
}

ErrorCode insertAtom(AtomContainer container, AtomReference parentReference, LooseAtom atom,
                     std::int32_t index, AtomReference* out) {
  AtomPath path;
  if (const ErrorCode error = findPath(container, parentReference, &path)) return error;
  const AtomTree tree(container);
  const ContainedAtom parent = path.back();
  // If the bytes don't hold as many children as the header says, the place for a new one can't be
  // relied on.
  if (tree.childrenOf(parent).size() != parent.childCount) return parameterError;
  // Ids and indexes count within one type, so atoms of other types neither clash nor shift the
  // index.
  const auto siblings = tree.childrenOf(parentReference, atom.header.type);
  if (atom.header.id == 0) atom.header.id = firstFreeId(siblings);
  if (tree.child(parentReference, atom.header.type, atom.header.id)) return atomExistsError;
  if (index < 0) return parameterError;
  if (index > std::ssize(siblings) + 1) return atomIndexError;
  if (parent.childCount == std::numeric_limits<std::uint16_t>::max()) return memoryFullError;

  // An atom holds data or children, not both. The first child replaces the parent's data: with 20
  // bytes of it, the offset below is 20 before the end, where the payload starts, and those 20
  // bytes are removed.
  const std::uint32_t oldData = parent.childCount == 0 ? parent.payloadSize() : 0;
  std::uint32_t offset = siblings.empty() ? parent.end() - oldData : siblings.back().end();
  // Indexes start at 1. With three siblings, 2 puts the atom before the second, while 0 and 4 both
  // put it behind the third.
  if (index > 0 && index <= std::ssize(siblings)) offset = siblings[index - 1].offset;
  ++path.back().childCount;
  const ErrorCode error = changePayload(container, path, offset, oldData, atom.stored());
  // A reference is the atom's offset, so those to atoms behind this place no longer hold after the
  // insertion.
  if (error == noError) giveOut(out, static_cast<AtomReference>(offset));
  return error;
}

ErrorCode insertChild(AtomContainer container, AtomReference parent, FourCharacterCode type,
                      AtomId id, std::int32_t index, std::int32_t size, const void* data,
                      AtomReference* out) {
  if (!container) return invalidAtomError;
  if (type == 0) return invalidAtomTypeError;
  if (isLocked(container)) return blockLockedError;
  if (size < 0 || (size > 0 && !data)) return parameterError;
  const auto* bytes = static_cast<const std::uint8_t*>(data);
  // An id of 0 asks insertAtom to choose one. Without data, the atom is made empty.
  return insertAtom(container, parent, {{.type = type, .id = id}, {bytes, bytes + size}}, index,
                    out);
}

ErrorCode insertChildrenFrom(AtomContainer container, AtomReference parent, AtomContainer source) {
  AtomPath path;
  if (const ErrorCode error = findPath(container, parent, &path)) return error;
  if (!source) return invalidAtomContainerError;
  const auto root = copyOf(source, rootAtom);
  if (!root) return parameterError;
  if (root->header.childCount == 0) return noError;
  // Nothing can clash in a parent without children, so all of them go in with one change. Data in
  // the parent is replaced.
  if (path.back().childCount == 0)
    return replacePayload(container, path, root->header.childCount, root->payload);

  std::vector<LooseAtom> children;  // the source may be the container itself
  for (const ContainedAtom& child : AtomTree(source).childrenOf(root->header))
    children.push_back(*copyOf(source, child.reference()));
  for (LooseAtom& child : children) {
    // A search link refers to an atom by its place, which means nothing once the child lies
    // elsewhere.
    child.header.searchLink = 0;
    // The parent's reference holds through the loop, because everything is inserted behind its
    // header. Index 0 puts each child after the last of its type, which keeps their order.
    if (const ErrorCode error = insertAtom(container, parent, std::move(child), 0, nullptr))
      return error;
  }
  return noError;
}

// ---- Replacing and removing --------------------------------------------------------------------

ErrorCode setData(AtomContainer container, AtomReference atom, std::int32_t size,
                  const void* data) {
  AtomPath path;
  if (const ErrorCode error = findPath(container, atom, &path)) return error;
  // Data would wipe out a whole subtree, so the children must be removed first.
  if (path.back().childCount != 0) return atomHasChildrenError;
  if (size < 0 || (size > 0 && !data)) return parameterError;
  return replacePayload(container, path, 0,
                        {static_cast<const std::uint8_t*>(data), static_cast<std::size_t>(size)});
}

ErrorCode removeAtom(AtomContainer container, AtomReference reference) {
  AtomPath path;
  if (const ErrorCode error = findPath(container, reference, &path)) return error;
  const ContainedAtom atom = path.back();
  // What is left leads to the parent, whose payload shrinks by the whole atom, header included.
  // For the root nothing is left, so it can't be removed.
  path.pop_back();
  if (path.empty()) return parameterError;
  --path.back().childCount;
  return changePayload(container, path, atom.offset, atom.size, {});
}

ErrorCode removeChildren(AtomContainer container, AtomReference atom) {
  // The root is emptied by putting a new container in place of the old, which also sets the user
  // word back to 0. This doesn't go through changePayload, so the lock must be checked here.
  if (container && atom == rootAtom)
    return isLocked(container) ? blockLockedError
                               : setHandleContents(container, containerAround({}, 0));
  AtomPath path;
  if (const ErrorCode error = findPath(container, atom, &path)) return error;
  // An atom without children keeps its data.
  return path.back().childCount == 0 ? noError : replacePayload(container, path, 0, {});
}

ErrorCode giveContents(AtomContainer container, AtomReference atom, const LooseAtom& contents) {
  AtomPath path;
  if (const ErrorCode error = findPath(container, atom, &path)) return error;
  if (path.back().type != contents.header.type) return atomTypesDifferError;
  // The atom takes over payload, child count and search link, but keeps its own id and place. The
  // link is stored along with the path's headers.
  path.back().searchLink = contents.header.searchLink;
  return replacePayload(container, path, contents.header.childCount, contents.payload);
}

ErrorCode replaceContents(AtomContainer container, AtomReference atom, AtomContainer source,
                          AtomReference sourceAtom) {
  if (!container || !source) return invalidAtomError;
  // Copied before anything changes, so the source may be the same container.
  const auto contents = copyOf(source, sourceAtom);
  return contents ? giveContents(container, atom, *contents) : parameterError;
}

ErrorCode swapAtoms(AtomContainer container, AtomReference a, AtomReference b) {
  if (!container) return invalidAtomError;
  if (a == rootAtom || b == rootAtom) return parameterError;
  if (a > b) std::swap(a, b);  // changing the further one doesn't move the nearer
  const auto nearer = copyOf(container, a), further = copyOf(container, b);
  // Both copies are needed before the first change, as it overwrites one of the atoms. Types that
  // differ are refused by the first giveContents, before anything is written.
  if (!nearer || !further || AtomTree(container).pathTo(a).empty()) return parameterError;
  if (a == b) return noError;
  if (const ErrorCode error = giveContents(container, b, *nearer)) return error;
  return giveContents(container, a, *further);
}

ErrorCode setId(AtomContainer container, AtomReference reference, AtomId id) {
  const AtomTree tree(container);
  const AtomPath path = tree.pathTo(reference);
  // A path of one is the root, which has no siblings to be told apart from; an empty one means
  // that there is no such atom.
  if (path.size() < 2) return invalidAtomError;
  ContainedAtom atom = path.back();
  // Must come before the search for the id, which would find the atom itself and report a clash.
  if (atom.id == id) return noError;
  if (tree.child(path[path.size() - 2].reference(), atom.type, id)) return atomExistsError;
  atom.id = id;
  storeHeader(container, atom);
  return noError;
}

ErrorCode setSearchLink(AtomContainer container, AtomReference reference, AtomReference target) {
  const AtomPath path = AtomTree(container).pathTo(reference);
  if (path.empty()) return parameterError;
  ContainedAtom atom = path.back();
  // The target is stored as given, without a check that an atom is there.
  atom.searchLink = target;
  storeHeader(container, atom);
  return noError;
}

constexpr Implementation operations[] = {
    reported<AtomContainerNew, newContainer>(),
    reported<AtomContainerDispose, disposeContainer>(),
    reported<AtomContainerCopySubtree, copySubtree>(),
    reported<AtomContainerLock, changeLockCount<1>>(),
    reported<AtomContainerUnlock, changeLockCount<-1>>(),
    implements<AtomContainerGetUserWord, userWord>(),
    reported<AtomContainerSetUserWord, setUserWord>(),
    reported<AtomInsertChild, insertChild>(),
    reported<AtomInsertChildrenFrom, insertChildrenFrom>(),
    reported<AtomSetData, setData>(),
    reported<AtomRemove, removeAtom>(),
    reported<AtomRemoveChildren, removeChildren>(),
    reported<AtomReplaceContents, replaceContents>(),
    reported<AtomSwap, swapAtoms>(),
    reported<AtomSetId, setId>(),
    reported<AtomSetSearchLink, setSearchLink>(),
};
const OperationList atomChangeOperations{operations};

}  // namespace
}  // namespace lumenfold
