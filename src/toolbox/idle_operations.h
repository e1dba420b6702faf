// Operations for what the window system does by itself: they exist, do nothing and answer 0.
#pragma once

#include <array>

#include "frame/operations.h"

namespace lumenfold {

inline Word answerZero(const Word*) { return 0; }

template <unsigned Group, unsigned... Indices>
inline constexpr std::array<Implementation, sizeof...(Indices)> idleOperations{
    Implementation{Group << 16 | Indices, answerZero}...};

}  // namespace lumenfold
