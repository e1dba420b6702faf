// The compressing side of the run-length codec: frames out of the manager's bands.
#pragma once

#include <lumenfold/image_codecs.h>

#include "codecs/run_length/line_encoder.h"

namespace lumenfold::run_length {

/// With the image map among the sources, if there is one.
std::int64_t largestFrameSize(const RowShape& shape, int height, const SecondarySource* sources);

class Compressor {
 public:
  ErrorCode preflight(CodecCompressParams& request);
  ErrorCode compressBand(CodecCompressParams& request);

 private:
  /// What lasts from a frame's first band to its last.
  struct Frame {
    LineEncoder encoder;
    bool whole;                // in one band, so that its header can name the lines that are coded
    std::int64_t mapSize = 0;  // of the atom before it
    std::int64_t size = 0;     // so far, with the end mark
    std::int64_t unitsCoded = 0;
  };

  ErrorCode codeBand(CodecCompressParams& request);
  ErrorCode beginFrame(CodecCompressParams& request);
  ErrorCode flushBand(const CodecCompressParams& request);
  void storeBand(CodecCompressParams& request);
  void endFrame(CodecCompressParams& request) const;

  RowShape shape_{};
  int height_ = 0;
  std::optional<Frame> frame_;
};

}  // namespace lumenfold::run_length
