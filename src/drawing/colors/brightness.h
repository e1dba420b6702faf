// Black, white, and how bright a colour looks between them.
#pragma once

#include <lumenfold/types.h>

namespace lumenfold {

inline constexpr RGBTriple blackRGB{0, 0, 0}, whiteRGB{0xFFFF, 0xFFFF, 0xFFFF};

/// In sixteenths of the components' own unit, whatever their width.
template <typename Level>
constexpr Level brightness(Level red, Level green, Level blue) {
  return 5 * red + 9 * green + 2 * blue;
}
constexpr std::uint32_t brightness(const RGBTriple& c) {
  return brightness<std::uint32_t>(c.red, c.green, c.blue);
}

}  // namespace lumenfold
