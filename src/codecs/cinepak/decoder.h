// Decodes the frames of one Cinepak stream, in their order:
//
//   Decoder decoder;
//   decoder.decode(frame, {pixelFormat::bgra}, {}, {pixels, rowBytes, width, height});
#pragma once

#include "codecs/cinepak/codebooks.h"

namespace lumenfold::cinepak {

class Decoder {
 public:
  /// A damaged frame ends early and leaves what was done; nothing is drawn before all its codebooks
  /// have been read. Index entries, and colours into 8 bits, need the translation.
  void decode(std::span<const std::uint8_t> frame, const PixelStyle& style,
              ColorTranslation translation, const PixelArea& area);

 private:
  bool readCodebooks(std::span<const std::uint8_t> frame, int stripCount, const PixelStyle& style,
                     ColorTranslation translation);
  void drawStrips(std::span<const std::uint8_t> frame, int stripCount, const PixelStyle& style,
                  const PixelArea& area) const;

  std::array<StripCodebooks, mostStrips> books_;
};

}  // namespace lumenfold::cinepak
