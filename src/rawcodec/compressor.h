// The compressing half of an instance. The output buffer is made the pixels of an offscreen world,
// whose device has the image's colours; a loop or the drawing layer then copies into it.
#pragma once

#include "imagecompression/codec_support.h"

namespace lumenfold::raw {

class Compressor {
 public:
  Compressor() = default;
  ~Compressor() { dropWorld(); }

  std::int32_t preflight(CodecCompressParams* request);
  std::int32_t compressBand(CodecCompressParams* request);

 private:
  ErrorCode makeWorld(const CodecCompressParams& request);
  void dropWorld();
  ErrorCode copyBand(const CodecCompressParams& request);

  DrawingPort* world_ = nullptr;
  HeldIndexTable indexTable_;
};

}  // namespace lumenfold::raw
