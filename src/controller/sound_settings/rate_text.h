// Sample rates as people read and write them: in kHz.
#pragma once

#include <lumenfold/sound_components.h>

#include <optional>
#include <string>

namespace lumenfold {

/// With three decimals: "44.100".
std::string kilohertzText(SampleRate rate);
/// Without zeros at its end: "44.1", "8".
std::string shortKilohertzText(SampleRate rate);

/// Digits with at most one point or comma, behind signs and spaces; an empty text is 0. None for
/// anything else, and for what is no SampleRate.
std::optional<SampleRate> rateOfKilohertzText(std::string_view text);

}  // namespace lumenfold
