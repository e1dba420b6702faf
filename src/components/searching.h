// Finding components, and what they are.
#pragma once

#include <lumenfold/components.h>

#include <vector>

namespace lumenfold {

/// The manufacturer of the library's own components.
inline constexpr FourCharacterCode ownManufacturer = "orsl"_4cc;

inline ComponentReference firstComponent(const ComponentDescription& wanted) {
  return FindNextMatchingComponent(0, &wanted);
}

/// In the order of the registry.
inline std::vector<ComponentReference> matchingComponents(const ComponentDescription& wanted) {
  std::vector<ComponentReference> found;
  for (ComponentReference each = 0; (each = FindNextMatchingComponent(each, &wanted));)
    found.push_back(each);
  return found;
}

/// Of a component or an instance; zeros for neither. The mask holds the component's reference.
inline ComponentDescription descriptionOf(ComponentReference component) {
  ComponentDescription description = {};
  GetComponentDescription(component, &description, nullptr, nullptr, nullptr);
  return description;
}

}  // namespace lumenfold
