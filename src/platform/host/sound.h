// The machine's own sound card.
#pragma once

#include <lumenfold/platform/loudspeaker.h>

#include <span>

namespace lumenfold::platform::host {

/// Fills the card's next buffer, on a thread of the card's.
using SoundSupply = void (*)(std::span<StereoFrame> out, std::uint32_t rate);

/// Once; the card plays until the process ends. Nothing happens, and nothing is printed, when there
/// is none or none is wanted. Returns when the card has first asked for sound, or seems to hang.
void openSound(SoundSupply);

}  // namespace lumenfold::platform::host
