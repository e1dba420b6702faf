// Texts are in code page 1252, and the host's names in UTF-8. Paths stay as the host has them;
// whoever shows a name, or takes one that is typed, converts it.
#pragma once

#include <cstdint>
#include <string>

namespace lumenfold::platform {

std::u32string charactersOf(const char* text, std::int32_t count);

/// 0 for a character that the code page doesn't have.
char inCodePage(char32_t character);

/// A name that isn't UTF-8 is taken for a text.
std::u32string charactersOfHostName(const std::string& name);
/// A byte for each character; one that the code page doesn't have becomes a question mark.
std::string textOfHostName(const std::string& name);

}  // namespace lumenfold::platform
