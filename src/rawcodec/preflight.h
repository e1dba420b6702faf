// What the decompressor tells the manager that it can do.
#pragma once

#include <lumenfold/image_codecs.h>

namespace lumenfold::raw {

/// Fills in the request's capabilities, and writes a list of formats that ends with 0.
void answerPreflight(const CodecDecompressParams& request, FourCharacterCode source,
                     FourCharacterCode* formats);

}  // namespace lumenfold::raw
