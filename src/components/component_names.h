// What a component's record says of it, without the handles.
#pragma once

#include <lumenfold/components.h>

#include <string>

#include "components/searching.h"
#include "frame/memory.h"

namespace lumenfold {

/// Empty when it has none.
inline std::string nameOfComponent(ComponentReference component) {
  const Handle handle = AllocateHandle(0);
  ComponentDescription description;
  std::string name;
  if (handle && GetComponentDescription(component, &description, handle, nullptr, nullptr) == 0) {
    const auto bytes = bytesOf(handle);
    if (!bytes.empty() && bytes[0] < bytes.size()) name = textOf(bytes.data());
  }
  destroyRecord(handle);
  return name;
}

/// 0 for one that isn't there.
inline std::uint32_t flagsOfComponent(ComponentReference component) {
  return descriptionOf(component).flags;
}

}  // namespace lumenfold
