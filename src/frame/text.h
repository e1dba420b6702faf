// Letters as the toolbox compares them: byte by byte, A to Z alone having two forms.
#pragma once

#include <lumenfold/types.h>

#include <string_view>

#include "platform/system/locale.h"

namespace lumenfold {

constexpr char upperCase(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c; }
constexpr char lowerCase(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; }

using platform::equalsIgnoringCase;

/// The text of a string that may be a "pText" literal, whose length nobody has counted yet: up to
/// 112 characters, as many as the letter p says. Empty for null.
std::string_view textOfLiteral(ConstCountedText text);

}  // namespace lumenfold
