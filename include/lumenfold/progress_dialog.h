// The component that shows how a long operation gets on, and lets the user stop it.
#pragma once

#include <lumenfold/components.h>

namespace lumenfold {

inline constexpr FourCharacterCode progressComponentType = "prog"_4cc;

inline constexpr ComponentRequest<3, std::int32_t()> StdProgressOpenDialog;
inline constexpr ComponentRequest<4, std::int32_t(FixedPoint fraction, std::uint8_t* cancelled)>
    StdProgressUpdate;
inline constexpr ComponentRequest<5, std::int32_t()> StdProgressCloseDialog;

}  // namespace lumenfold
