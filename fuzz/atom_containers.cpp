// Atom containers come from movies and from the preferences file. Each atom that can be found is
// read and changed.

#include <lumenfold/atom_containers.h>

#include <vector>

#include "used_movies.h"

using namespace lumenfold;

// Takes the input as an atom container, gathers up to twelve atoms and tries reads and changes on
// each. someAtomsOf walks its vector while it grows, so an atom's children queue up behind it,
// level by level; the limit also ends the walk if damaged links run in a circle. The list is
// complete before the first change is made.
static std::vector<AtomReference> someAtomsOf(AtomContainer container) {
  std::vector<AtomReference> atoms = {rootAtom};
  for (std::size_t parent = 0; parent < atoms.size(); ++parent)
    for (AtomReference child = 0;
         atoms.size() < 12 &&
         AtomGetNextChild(container, atoms[parent], child, &child) == noError && child;)
      atoms.push_back(child);
  return atoms;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  [[maybe_unused]] static const bool started = startAsMovieClient();
  const OwnedHandle container(newHandle({reinterpret_cast<const char*>(data), size}));
  AtomContainerLock(container);
  UnlockHandle(container);
  const std::vector<AtomReference> atoms = someAtomsOf(container);
  for (const AtomReference atom : atoms) {  // the changes make the later ones point anywhere
    OwnedHandle copy, bytes(AllocateHandle(0));
    const FourCharacterCode type = AtomGetNextChildType(container, atom, 0);
    AtomFindChildById(container, atom, type, 99, nullptr);
    AtomCopyDataToHandle(container, atom, bytes);
    // Taken before the swap and changes below, and put back under the same atom by
    // AtomInsertChildrenFrom.
    AtomContainerCopySubtree(container, atom, copy.place());
    AtomSwap(container, atom, atoms.back());
    AtomSetId(container, atom, 2);
    AtomSetData(container, AtomFindChildByIndex(container, atom, type, 2, nullptr), 3, "new");
    AtomInsertChild(container, atom, type, 0, 1, 1, "x", nullptr);
    AtomInsertChildrenFrom(container, atom, copy);
    AtomRemove(container, atom);
  }
  return 0;
}
