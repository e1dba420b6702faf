// The bytes of an atom container, read without trusting them. Numbers are big-endian.
//
//    0  zeros (8), the user's word (2), the lock count (2, in host order)
//   12  the root: an atom of type 'sean' with id 1
//
// An atom:
//
//    0  size with this header, type, id            (4 each)
//   12  zero, the number of children               (2 each)
//   16  search link: another atom's offset, or 0   (4)
//   20  its children one after another, those of a type together; or its data
#pragma once

#include <lumenfold/atom_containers.h>

#include <optional>
#include <span>
#include <vector>

namespace lumenfold {

struct ContainedAtom {
  static constexpr std::uint32_t headerSize = 20;

  std::uint32_t offset = 0, size = headerSize;
  FourCharacterCode type = 0;
  AtomId id = 0;
  std::uint16_t childCount = 0;
  AtomReference searchLink = 0;

  AtomReference reference() const { return static_cast<AtomReference>(offset); }
  std::uint32_t payloadOffset() const { return offset + headerSize; }
  std::uint32_t payloadSize() const { return size - headerSize; }
  std::uint32_t end() const { return offset + size; }

  void storeHeader(std::uint8_t* to) const;
};

/// A view, which holds until the container's block moves.
class AtomTree {
 public:
  static constexpr std::uint32_t userWordOffset = 8, lockCountOffset = 10, rootOffset = 12;
  static constexpr FourCharacterCode rootType = "sean"_4cc;

  explicit AtomTree(AtomContainer container);

  /// None when no whole atom lies there.
  std::optional<ContainedAtom> at(AtomReference reference) const;
  /// In their order, up to the first one that leaves the parent.
  std::vector<ContainedAtom> childrenOf(const ContainedAtom& parent) const;
  /// Those of one type; none for a parent that is not there.
  std::vector<ContainedAtom> childrenOf(AtomReference parent, FourCharacterCode type) const;
  std::optional<ContainedAtom> child(AtomReference parent, FourCharacterCode type, AtomId id) const;
  /// From the root down to the atom; empty when it is none of the tree's.
  std::vector<ContainedAtom> pathTo(AtomReference reference) const;

  std::span<const std::uint8_t> payloadOf(const ContainedAtom& atom) const {
    return bytes_.subspan(atom.payloadOffset(), atom.payloadSize());
  }

  /// It has a root, and every parent's children fill it exactly.
  bool isIntact() const;

 private:
  std::optional<ContainedAtom> read(std::uint64_t offset, std::uint64_t limit) const;

  std::span<const std::uint8_t> bytes_;
};

}  // namespace lumenfold
