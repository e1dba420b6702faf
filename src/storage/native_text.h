// Text in two 8-bit character sets: the library's own, in which resources are stored, and the
// native one, in which it is drawn and shown in menus.
#pragma once

#include <limits>
#include <string>
#include <string_view>

namespace lumenfold {

/// An ellipsis becomes three dots, while the text may still grow: at most `room` bytes in all.
std::string toNativeText(std::string_view stored,
                         std::size_t room = std::numeric_limits<std::size_t>::max());

std::string toStoredText(std::string_view native);

// One character, such as a menu item's key
char toNativeCharacter(char stored);
char toStoredCharacter(char native);

/// Native text for a label that would take an & for the mark of a shortcut: menus, buttons and
/// static texts of the system.
std::string literalLabel(std::string_view native);

}  // namespace lumenfold
