// The run-length codec is in the library, but start-up doesn't register it. Whoever wants it brings
// an extension file with component records for 'imco' and 'imdc', a 'cdci' resource that describes
// the codec, and an entry point that calls the one below.
#pragma once

#include <lumenfold/components.h>

namespace lumenfold {

inline constexpr FourCharacterCode runLengthCodecType = "rle "_4cc;
inline constexpr std::int16_t runLengthInfoId = -19135;  // of the 'cdci' resource

extern "C" [[gnu::visibility("default")]] Word RLE_CDComponentDispatch(
    const ComponentParamBlock* request, Word storage);

}  // namespace lumenfold
