// The decompressing side of the run-length codec: its answers to the base decompressor.
#pragma once

#include <mutex>

#include "codecs/format_codec.h"
#include "codecs/run_length/frame_reader.h"
#include "codecs/run_length/line_drawers.h"

namespace lumenfold::run_length {

struct BandState {
  DrawingStyle style;
  FramePlace place;  // a frame in one band has its own, so that it can wait for its time
  bool banded;       // else the decompressor's counts
  int firstLine, stopLine;
  int firstRow, endRow;  // that the destination has, counted from the band's first
  std::int32_t bufferSize;
  // Only for a band that is decoded during its request:
  const BitmapRecord* changedPixels;
  std::uint32_t* conditionFlags;
};

/// Fills in the capabilities, and appends the destination formats that it can write.
void examineRequest(const CodecDecompressParams& request, FourCharacterCode*& formats);

class Decompressor {
 public:
  ErrorCode startBand(CodecDecompressParams& request, BandDecodeRecord& band);
  ErrorCode decodeBand(BandDecodeRecord& band);

 private:
  ErrorCode updateColors(const CodecDecompressParams& request, int depth);
  ErrorCode updateMask(const CodecDecompressParams& request, int depth);
  ErrorCode openFrame(const CodecDecompressParams& request, BandDecodeRecord& band, RowShape shape);
  ErrorCode drawLines(BandDecodeRecord& band, FramePlace& place, LineDrawer draw);

  OwnedColorTable imageColors_;
  bool knowsUnits_ = false;
  FramePlace place_{};  // of the last frame that began

  std::recursive_mutex drawing_;  // guards the next two: bands with a time come on another thread
  HeldIndexTable indexTable_;
  std::optional<MaskSpans> mask_;
};

}  // namespace lumenfold::run_length
