// The machine's own sound card.
#pragma once

#include <lumenfold/platform/loudspeaker.h>

#include <span>

namespace lumenfold::platform::host {

/// Fills the card's next buffer, on a thread of the card's.
using SoundSupply = void (*)(std::span<StereoFrame> out, std::uint32_t rate);

/// Once; the card plays until the process ends. False, and nothing printed, when there is none or
/// none is wanted.
bool openSound(SoundSupply);

}  // namespace lumenfold::platform::host
