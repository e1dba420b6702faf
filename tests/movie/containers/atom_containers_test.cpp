/*
 * Checks atom containers byte for byte against a plain tree of nodes that can write out the layout
 * they must have. One test applies the same random change to both and compares them after every
 * round; the others use fixed trees for walking, copying, refusals, locks and search links. An
 * atom reference is a byte offset into the container, so a change in front of an atom makes its
 * old reference stale.
 */
#include <gtest/gtest.h>
#include <lumenfold/atom_containers.h>

#include <random>

#include "support/handles.h"
#include "support/stored_atoms.h"

namespace lumenfold {
namespace {

using stored::longs;
constexpr FourCharacterCode typeA = "aaaa"_4cc, typeB = "bbbb"_4cc;

/// A plain tree, and the bytes that a container with it must have.
struct Node {
  FourCharacterCode type;
  AtomId id;
  std::string data = {};
  std::vector<Node> children = {};

  // An atom is a header of five longs, then its own data or its children. The length counts the 20
  // bytes of header too, so a leaf with "x" has length 21.
  std::string bytes() const {
    std::string payload = data;
    for (const Node& child : children) payload += child.bytes();
    return longs({std::ssize(payload) + 20, type, id, std::ssize(children), 0}) + payload;
  }
};

// Twelve zero bytes stand before the root atom. An empty container is thus 32 bytes long, and the
// first child of the root begins at offset 32.
std::string containerBytes(const Node& root) { return std::string(12, 0) + root.bytes(); }

class Containers : public testing::Test {
 protected:
  Containers() { AtomContainerNew(&container); }
  ~Containers() override { AtomContainerDispose(container); }

  AtomReference add(AtomReference parent, FourCharacterCode type, std::string data = "") {
    AtomReference made = 0;
    EXPECT_EQ(AtomInsertChild(container, parent, type, 0, 0, data.size(), data.data(), &made), 0);
    return made;
  }
  // Replaces the contents of the same handle, so the fixture still owns it.
  void become(const std::string& bytes) { SetHandleBytes(bytes.data(), container, bytes.size()); }

  AtomContainer container = nullptr;
};

TEST_F(Containers, AgreeWithAPlainTreeUnderRandomChanges) {
  // The fixed seed makes every run take the same steps, so the round printed on a failure can be
  // reached again.
  std::mt19937 random(7);
  Node root = {"sean"_4cc, 1};
  for (int round = 0; round < 700; ++round) {
    Node *parent = nullptr, *node = &root;
    AtomReference parentAtom = 0, atom = rootAtom;
    // Walks down until it meets a leaf or, one time in four, stops early. Node and atom move
    // together, and parent stays null if the walk ends at the root.
    while (!node->children.empty() && random() % 4 != 0) {
      parent = std::exchange(node, &node->children[random() % node->children.size()]);
      // The child is looked up before the exchange, so atom still means the parent here, while
      // node is already the child.
      parentAtom =
          std::exchange(atom, AtomFindChildById(container, atom, node->type, node->id, nullptr));
      ASSERT_NE(atom, 0);
    }
    const std::string data(random() % 7, char('a' + round % 26));
    const FourCharacterCode type = typeA + random() % 3;
    std::vector<Node>& children = node->children;
    // Children of one type stand next to each other, so first and count describe the whole run. A
    // type not yet there has first at the end and a count of 0.
    const auto first = std::ranges::find(children, type, &Node::type);
    const auto count = std::ranges::count(children, type, &Node::type);
    ASSERT_EQ(AtomCountChildrenOfType(container, atom, type), count);

    if (const auto what = random() % 12; what < 7) {
      // Index 0 appends to the run and 1 to count + 1 name a place in it, so every value drawn
      // here is legal.
      const int index = random() % (count + 2);
      // The model's version of what an id of 0 asks for: the lowest number from 1 that no sibling
      // of this type has.
      AtomId id = 1;
      while (std::any_of(first, first + count, [&](const Node& each) { return each.id == id; }))
        ++id;
      ASSERT_EQ(AtomInsertChild(container, atom, type, 0, index, data.size(), data.data(), nullptr),
                0);
      children.insert(first + (index == 0 ? count : index - 1), {type, id, data});
      // An atom holds data or children, so its data goes when it gets its first child.
      node->data.clear();
    } else if (what == 7) {
      ASSERT_EQ(AtomSetData(container, atom, data.size(), data.data()),
                children.empty() ? 0 : atomHasChildrenError);
      if (children.empty()) node->data = data;
    } else if (what == 8 && parent) {
      ASSERT_EQ(AtomRemove(container, atom), 0);
      parent->children.erase(parent->children.begin() + (node - parent->children.data()));
    } else if (what == 9 && parent) {
      ASSERT_EQ(AtomRemoveChildren(container, atom), 0);
      children.clear();
    } else if (what == 10 && parent) {
      // The partner is the first sibling of the same type, which may be the atom itself. Data and
      // children change places, but the ids stay where they are.
      Node& other = *std::ranges::find(parent->children, node->type, &Node::type);
      ASSERT_EQ(AtomSwap(container, atom,
                         AtomFindChildByIndex(container, parentAtom, node->type, 1, nullptr)),
                0);
      std::swap(node->data, other.data);
      std::swap(node->children, other.children);
    } else if (what == 11 && parent) {
      // Ids from 1000 up differ in each round and are beyond what the search for the lowest free
      // id can reach in 700 rounds.
      ASSERT_EQ(AtomSetId(container, atom, node->id = 1000 + round), 0);
    }
    ASSERT_EQ(contentsOf(container), containerBytes(root)) << round;
  }
}

TEST_F(Containers, AreWalkedAndCopied) {
  const Node branch = {typeA, 4, "", {{typeB, 1, "x"}}};
  become(containerBytes({"sean"_4cc, 1, "", {branch, {typeA, 2, "yz"}, {typeB, 1}}}));
  std::vector<AtomId> ids;
  // Starts with 0, which asks for the first child, and ends when 0 comes back. The order is that
  // of the container and not of the ids.
  for (AtomReference atom = 0; AtomGetNextChild(container, rootAtom, atom, &atom) == 0 && atom;)
    AtomGetTypeAndId(container, atom, nullptr, &ids.emplace_back());
  EXPECT_EQ(ids, (std::vector{4, 2, 1}));
  EXPECT_EQ(AtomGetNextChildType(container, rootAtom, 0), typeA);
  EXPECT_EQ(AtomGetNextChildType(container, rootAtom, typeA), typeB);
  EXPECT_EQ(AtomGetNextChildType(container, rootAtom, typeB), 0u);
  EXPECT_EQ(AtomContainerGetSize(container, wholeContainer), GetHandleLength(container));

  AtomContainer copy;
  // Offset 32 is the first child, the branch, which becomes the sole child of the new root.
  ASSERT_EQ(AtomContainerCopySubtree(container, 32, &copy), 0);
  EXPECT_EQ(contentsOf(copy), containerBytes({"sean"_4cc, 1, "", {branch}}));
  EXPECT_EQ(AtomInsertChildrenFrom(container, rootAtom, copy), atomExistsError);
  EXPECT_EQ(AtomInsertChildrenFrom(container, 32, copy), 0);
  // Looked up after the insertion, which made the branch longer and pushed this atom back.
  const AtomReference second = AtomFindChildById(container, rootAtom, typeA, 2, nullptr);
  // The atom keeps its type and id 2, but "yz" gives way to the children of the copied branch.
  EXPECT_EQ(AtomReplaceContents(container, second, copy, 32), 0);
  EXPECT_EQ(contentsOf(container), containerBytes({"sean"_4cc,
                                                   1,
                                                   "",
                                                   {{typeA, 4, "", {{typeB, 1, "x"}, branch}},
                                                    {typeA, 2, "", branch.children},
                                                    {typeB, 1}}}));
  AtomContainerDispose(copy);
}

TEST_F(Containers, RefuseWhatCannotBe) {
  const AtomReference leaf = add(rootAtom, typeA, "12345678"), other = add(rootAtom, typeB);
  const auto insert = [&](FourCharacterCode type, AtomId id, int index) {
    return AtomInsertChild(container, rootAtom, type, id, index, 0, nullptr, nullptr);
  };
  EXPECT_EQ(insert(0, 0, 0), invalidAtomTypeError);
  EXPECT_EQ(insert(typeA, 1, 0), atomExistsError);
  // There is one atom of this type, so 2 is the highest index allowed.
  EXPECT_EQ(insert(typeA, 0, 3), atomIndexError);
  EXPECT_EQ(AtomSwap(container, leaf, other), atomTypesDifferError);
  // Four bytes further on is the middle of a header, where no atom begins.
  EXPECT_EQ(AtomRemove(container, leaf + 4), parameterError);
  char buffer[10];
  EXPECT_EQ(AtomCopyDataOut(container, leaf, false, 10, buffer, nullptr), parameterError);
  // With true the data may be shorter than the size given, but not longer: 8 bytes fit 10 and not
  // 7.
  EXPECT_EQ(AtomCopyDataOut(container, leaf, true, 7, buffer, nullptr), parameterError);
  EXPECT_EQ(AtomCopyDataOut(container, leaf, true, 10, buffer, nullptr), 0);

  AtomContainerUnlock(container);  // counts for nothing
  AtomContainerLock(container);
  AtomContainerLock(container);
  // Two locks and one unlock leave the container locked. Had the early unlock counted, the balance
  // would be zero here and the removal would succeed.
  AtomContainerUnlock(container);
  EXPECT_EQ(AtomRemove(container, leaf), blockLockedError);
  AtomContainerUnlock(container);
  EXPECT_EQ(AtomRemove(container, leaf), 0);

  // 65535 children are accepted, but one more is refused.
  become(containerBytes({"sean"_4cc, 1, "", std::vector<Node>(65535, {typeB, 1})}));
  EXPECT_EQ(insert(typeA, 0, 0), memoryFullError);
}

TEST_F(Containers, SearchesFollowLinksButNotRoundARing) {
  const AtomReference a = add(rootAtom, typeA), b = add(rootAtom, typeA), inB = add(b, typeB);
  AtomSetSearchLink(container, a, b);
  AtomSetSearchLink(container, b, a);
  // The atom a has no children, so the search goes on in b through the link; the local variant
  // below stops at a.
  EXPECT_EQ(AtomFindChildById(container, a, typeB, 1, nullptr), inB);
  EXPECT_EQ(AtomFindChildByIndex(container, a, typeB, 1, nullptr), inB);
  EXPECT_EQ(AtomFindChildByIdLocal(container, a, typeB, 1, nullptr), 0);
  // No atom has id 2, so the search passes from a to b and must end when the link leads back to a.
  EXPECT_EQ(AtomFindChildById(container, a, typeB, 2, nullptr), 0);
}

}  // namespace
}  // namespace lumenfold
