// Copies of the data of atoms, for those who only read a container.
#pragma once

#include <lumenfold/atom_containers.h>

#include <optional>
#include <vector>

#include "storage/byte_order.h"

namespace lumenfold {

/// None for the atom 0, which a search answers when it finds nothing.
inline std::vector<std::uint8_t> dataOfAtom(AtomContainer container, AtomReference atom) {
  std::int32_t size = 0;
  void* data = nullptr;
  if (!atom || AtomGetDataPointer(container, atom, &size, &data) != noError) return {};
  const auto* const bytes = static_cast<const std::uint8_t*>(data);
  return {bytes, bytes + size};
}

/// In the host's byte order; none when the atom is too short.
template <typename Value>
std::optional<Value> valueOfAtom(AtomContainer container, AtomReference atom) {
  const std::vector<std::uint8_t> data = dataOfAtom(container, atom);
  if (data.size() < sizeof(Value)) return {};
  Value value;
  std::memcpy(&value, data.data(), sizeof value);
  return value;
}

inline std::optional<std::int32_t> storedNumberOfAtom(AtomContainer container, AtomReference atom) {
  const std::vector<std::uint8_t> data = dataOfAtom(container, atom);
  if (data.size() < sizeof(std::int32_t)) return {};
  return loadBigEndian<std::int32_t>(data.data());
}

inline AtomReference childAtom(AtomContainer container, AtomReference parent,
                               FourCharacterCode type, AtomId id = 1) {
  return AtomFindChildById(container, parent, type, id, nullptr);
}

inline AtomReference childAtomAt(AtomContainer container, AtomReference parent,
                                 FourCharacterCode type, std::int32_t index) {
  return AtomFindChildByIndex(container, parent, type, index, nullptr);
}

}  // namespace lumenfold
