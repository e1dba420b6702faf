// What echo components are asked.
#pragma once

#include <lumenfold/lumenfold.h>

/// Says a text again behind a greeting. `out` has room for 256 bytes, the text is short.
inline constexpr lumenfold::ComponentRequest<
    1, lumenfold::ErrorCode(lumenfold::ConstCountedText text, lumenfold::CountedText out)>
    EchoText;
