// Atom containers: a tree of typed, numbered atoms in one handle, for structured settings.
//
//   AtomContainer settings;
//   AtomContainerNew(&settings);
//   AtomInsertChild(settings, rootAtom, "rate"_4cc, 1, 0, sizeof rate, &rate, nullptr);
//   const AtomReference found = AtomFindChildById(settings, rootAtom, "rate"_4cc, 1, nullptr);
//
// An atom has children or data, never both. Ids are unique among the siblings of a type; indices
// count from 1 among them. A container that is locked can't change its size (blockLockedError). In
// a damaged one, searches find nothing and other operations answer parameterError.
#pragma once

#include <lumenfold/calls.h>
#include <lumenfold/errors.h>

namespace lumenfold {

/// Its bytes are also its stored form.
using AtomContainer = Handle;
/// An atom's offset in its container: a change of an atom in front of it makes it invalid.
using AtomReference = std::int32_t;
using AtomId = std::int32_t;
inline constexpr AtomReference rootAtom = 0;
inline constexpr AtomReference wholeContainer = -1;  // for AtomContainerGetSize

// Containers: the caller's until AtomContainerDispose
inline constexpr Operation<2, 524, ErrorCode(AtomContainer* out)> AtomContainerNew;
inline constexpr Operation<2, 525, ErrorCode(AtomContainer)> AtomContainerDispose;
/// A copy of the whole container, or a new one whose root's only child is a copy of the atom.
inline constexpr Operation<2, 532, ErrorCode(AtomContainer, AtomReference, AtomContainer* out)>
    AtomContainerCopySubtree;
/// Locks nest.
inline constexpr Operation<2, 533, ErrorCode(AtomContainer)> AtomContainerLock;
inline constexpr Operation<2, 535, ErrorCode(AtomContainer)> AtomContainerUnlock;
inline constexpr Operation<2, 489, std::uint16_t(AtomContainer)> AtomContainerGetUserWord;
inline constexpr Operation<2, 510, ErrorCode(AtomContainer, std::uint16_t)>
    AtomContainerSetUserWord;
/// With the atom's header.
inline constexpr Operation<2, 584, std::int32_t(AtomContainer, AtomReference)> AtomContainerGetSize;

// Finding. 0 means that there is none; id and index may be null.
/// Type 0 counts all children.
inline constexpr Operation<2, 527,
                           std::int32_t(AtomContainer, AtomReference parent, FourCharacterCode)>
    AtomCountChildrenOfType;
/// Type 0 asks for the first.
inline constexpr Operation<
    2, 526, FourCharacterCode(AtomContainer, AtomReference parent, FourCharacterCode after)>
    AtomGetNextChildType;
using AtomSearchByIndex = AtomReference(AtomContainer, AtomReference parent, FourCharacterCode,
                                        std::int32_t index, AtomId* id);
using AtomSearchById = AtomReference(AtomContainer, AtomReference parent, FourCharacterCode, AtomId,
                                     std::int16_t* index);
/// These two go on in the atom that the parent's search link names; the local ones don't.
inline constexpr Operation<2, 528, AtomSearchByIndex> AtomFindChildByIndex;
inline constexpr Operation<2, 541, AtomSearchById> AtomFindChildById;
inline constexpr Operation<2, 509, AtomSearchByIndex> AtomFindChildByIndexLocal;
inline constexpr Operation<2, 490, AtomSearchById> AtomFindChildByIdLocal;
/// The children of all types in turn; after 0 comes the first, after the last 0.
inline constexpr Operation<
    2, 512, ErrorCode(AtomContainer, AtomReference parent, AtomReference after, AtomReference* out)>
    AtomGetNextChild;
inline constexpr Operation<2, 562,
                           ErrorCode(AtomContainer, AtomReference, FourCharacterCode*, AtomId*)>
    AtomGetTypeAndId;

// Data
/// The address holds while the container is locked.
inline constexpr Operation<2, 534,
                           ErrorCode(AtomContainer, AtomReference, std::int32_t* size, void** data)>
    AtomGetDataPointer;
inline constexpr Operation<2, 530, ErrorCode(AtomContainer, AtomReference, Handle)>
    AtomCopyDataToHandle;
inline constexpr Operation<2, 531,
                           ErrorCode(AtomContainer, AtomReference, bool bufferMayBeLarger,
                                     std::int32_t bufferSize, void* buffer, std::int32_t* copied)>
    AtomCopyDataOut;
inline constexpr Operation<
    2, 529, ErrorCode(AtomContainer, AtomReference, std::int32_t size, const void* data)>
    AtomSetData;

// Changing the tree
/// Id 0 takes the first free one, index 0 the place behind the last of the type. Data that the
/// parent held is lost.
inline constexpr Operation<2, 536,
                           ErrorCode(AtomContainer, AtomReference parent, FourCharacterCode, AtomId,
                                     std::int32_t index, std::int32_t size, const void* data,
                                     AtomReference* out)>
    AtomInsertChild;
/// Copies all children of the source's root.
inline constexpr Operation<2, 537,
                           ErrorCode(AtomContainer, AtomReference parent, AtomContainer source)>
    AtomInsertChildrenFrom;
inline constexpr Operation<2, 538, ErrorCode(AtomContainer, AtomReference)> AtomRemove;
inline constexpr Operation<2, 539, ErrorCode(AtomContainer, AtomReference)> AtomRemoveChildren;
/// In these two the atoms are of one type, and keep their places and ids.
inline constexpr Operation<
    2, 540, ErrorCode(AtomContainer, AtomReference, AtomContainer source, AtomReference sourceAtom)>
    AtomReplaceContents;
inline constexpr Operation<2, 511, ErrorCode(AtomContainer, AtomReference, AtomReference)> AtomSwap;
inline constexpr Operation<2, 561, ErrorCode(AtomContainer, AtomReference, AtomId)> AtomSetId;
inline constexpr Operation<2, 508, ErrorCode(AtomContainer, AtomReference, AtomReference target)>
    AtomSetSearchLink;

}  // namespace lumenfold
