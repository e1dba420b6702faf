// "Lanterns", the film of the examples, as numbers: paper lanterns are lit on a lake at dusk and
// rise, each with a note of the tune, heard from where it is seen.
#pragma once

#include <cstdint>
#include <vector>

namespace examples::lanterns {

inline constexpr int width = 512, height = 288;
inline constexpr int seconds = 10, framesPerSecond = 20, soundRate = 22050;

/// Rows of 0x00RRGGBB.
std::vector<std::uint32_t> pictureAt(double time);

/// Left and right by turns.
std::vector<std::int16_t> music();

}  // namespace examples::lanterns
