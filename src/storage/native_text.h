// Text in two 8-bit character sets: the library's own, in which resources are stored, and the
// native one, in which it is drawn and shown in menus.
#pragma once

#include <limits>
#include <string>
#include <string_view>

namespace lumenfold {

/// Stored text as the native side takes it. An & is doubled, so that it is not taken for the mark
/// of a shortcut, and an ellipsis becomes three dots, while the text may still grow: at most `room`
/// bytes in all.
std::string toNativeText(std::string_view stored,
                         std::size_t room = std::numeric_limits<std::size_t>::max());

/// Native text as it is stored: && becomes & again.
std::string toStoredText(std::string_view native);

}  // namespace lumenfold
