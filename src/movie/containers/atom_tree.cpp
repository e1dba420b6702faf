/*
 * Finds atoms by their offsets in a container's bytes and copies their headers out. Each header
 * passes through one bounds check, against the end of the bytes for a reference or the end of the
 * parent for a child. Walks over children stop quietly at the first one that does not fit, so a
 * short result is possible; isIntact tells whether that happens anywhere in the tree.
 */
#include "movie/containers/atom_tree.h"

#include "frame/memory.h"
#include "storage/byte_order.h"

namespace lumenfold {

// Needs room for 20 bytes at the target. The offset is not stored, since it is the atom's place
// itself.
void ContainedAtom::storeHeader(std::uint8_t* to) const {
  BigEndianWriter out(to, headerSize);
  out.u32(size);
  out.u32(type);
  out.i32(id);
  out.u16(0);
  out.u16(childCount);
  out.i32(searchLink);
}

AtomTree::AtomTree(AtomContainer container) : bytes_(bytesOf(container)) {}

std::optional<ContainedAtom> AtomTree::read(std::uint64_t offset, std::uint64_t limit) const {
  // The limit must not exceed the bytes, so a parent's end may be used only if the parent was read
  // from this same tree.
  BigEndianReader in(bytes_.first(limit));
  in.seek(offset);
  ContainedAtom atom;
  atom.offset = static_cast<std::uint32_t>(offset);
  atom.size = in.u32();
  atom.type = in.u32();
  atom.id = in.i32();
  in.skip(2);
  atom.childCount = in.u16();
  atom.searchLink = in.i32();
  // The sum is made in 64 bits and can't wrap round. A size below the header's would let a walk
  // stand still or step into the middle of a header.
  if (in.failed() || atom.size < ContainedAtom::headerSize || offset + atom.size > limit)
    return std::nullopt;
  return atom;
}

std::optional<ContainedAtom> AtomTree::at(AtomReference reference) const {
  // Offsets below 12 belong to the container's own header, where no atom can start.
  const std::uint32_t offset = reference == rootAtom ? rootOffset : reference;
  return offset < rootOffset ? std::nullopt : read(offset, bytes_.size());
}

std::vector<ContainedAtom> AtomTree::childrenOf(const ContainedAtom& parent) const {
  std::vector<ContainedAtom> children;
  // For a parent at 12 of size 72 with children of 20 and 32 bytes, the offsets are 32 and 52, and
  // the walk ends at 84.
  for (std::uint32_t offset = parent.payloadOffset(); children.size() < parent.childCount;) {
    const auto child = read(offset, parent.end());
    if (!child) break;
    children.push_back(*child);
    offset = child->end();
  }
  return children;
}

std::vector<ContainedAtom> AtomTree::childrenOf(AtomReference parent,
                                                FourCharacterCode type) const {
  const auto atom = at(parent);
  if (!atom) return {};
  auto children = childrenOf(*atom);
  std::erase_if(children, [type](const ContainedAtom& each) { return each.type != type; });
  return children;
}

std::optional<ContainedAtom> AtomTree::child(AtomReference parent, FourCharacterCode type,
                                             AtomId id) const {
  for (const ContainedAtom& each : childrenOf(parent, type))
    if (each.id == id) return each;
  return std::nullopt;
}

std::vector<ContainedAtom> AtomTree::pathTo(AtomReference reference) const {
  const auto root = at(rootAtom), wanted = at(reference);
  if (!root || !wanted) return {};
  std::vector<ContainedAtom> path = {*root};
  // Each round goes into the child whose range holds the wanted offset. If that offset lies inside
  // a leaf's data, the leaf has no children to go into and the path comes out empty, even if the
  // bytes there read like an atom.
  while (path.back().offset != wanted->offset) {
    const auto children = childrenOf(path.back());
    const auto holder = std::ranges::find_if(children, [&](const ContainedAtom& each) {
      return each.offset <= wanted->offset && wanted->offset < each.end();
    });
    if (holder == children.end()) return {};
    path.push_back(*holder);
  }
  return path;
}

bool AtomTree::isIntact() const {
  const auto root = at(rootAtom);
  if (!root || root->type != rootType || root->id != 1) return false;
  for (std::vector<ContainedAtom> waiting = {*root}; !waiting.empty();) {
    const ContainedAtom parent = waiting.back();
    waiting.pop_back();
    // The payload of a childless atom is data and may have any length.
    if (parent.childCount == 0) continue;
    const auto children = childrenOf(parent);
    // A lower count means that a child did not fit. The count is compared first, so back() is
    // reached only with at least one child.
    if (children.size() != parent.childCount || children.back().end() != parent.end()) return false;
    waiting.insert(waiting.end(), children.begin(), children.end());
  }
  return true;
}

}  // namespace lumenfold
