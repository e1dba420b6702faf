// The importer's walk over a JPEG stream: it ends, and asks for no byte beyond the stream.

#include "codecs/importers/jpeg_markers.h"

#include <cstring>

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  lumenfold::WalkJpegMarkers(static_cast<std::uint32_t>(size),
                             [data](std::uint32_t offset, std::span<std::uint8_t> out) {
                               return std::memcpy(out.data(), data + offset, out.size()) != nullptr;
                             });
  return 0;
}
