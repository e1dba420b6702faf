// Texts for menus, lists and prompts.
#pragma once

#include <lumenfold/text_utilities.h>

#include <string>

namespace lumenfold {

inline bool namesAscend(std::string_view a, std::string_view b) {
  return CompareTextOrder(a.data(), b.data(), static_cast<std::int16_t>(a.size()),
                          static_cast<std::int16_t>(b.size())) < 0;
}

/// With the first marker replaced, if there is one.
inline std::string filledIn(std::string text, std::string_view marker, std::string_view with) {
  if (const std::size_t at = text.find(marker); at != text.npos)
    text.replace(at, marker.size(), with);
  return text;
}

}  // namespace lumenfold
