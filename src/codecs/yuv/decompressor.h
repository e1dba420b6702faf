// The decompressing half of an instance. A preflight with a data-loading procedure chooses line
// mode: row by row, unscaled, into three formats. Any other chooses block mode: whole frames, which
// may be scaled and may wait for their time.
#pragma once

#include "codecs/yuv/line_loops.h"
#include "codecs/yuv/tables.h"
#include "imagecompression/band_queue.h"
#include "imagecompression/codec_support.h"

namespace lumenfold::yuv {

/// All that a frame in block mode needs, so that it can wait while the codec goes on.
struct YuvFrameRecord {
  YuvBlitRecord blit;
  int height = 0;
  int left = 0, top = 0;  // of the output, from the destination rectangle's top left
  Rectangle destinationRect = {};
  YuvTableCache::Held table;
  HeldIndexTable::Words ditherOffsets;

  void draw(const PixelMap& destination);
};

class Decompressor : BandDrawer {
 public:
  std::int32_t preflight(CodecDecompressParams* request);
  std::int32_t decompressBand(CodecDecompressParams* request);
  std::int32_t flush() { return queue_.flush(); }
  std::int32_t busy(ImageSequence) { return queue_.busy(); }
  std::int32_t drop(std::int32_t which) { return queue_.drop(which); }

 protected:
  ~Decompressor() = default;

  /// First thing in the heir's destructor: until then another thread may draw or be told a band.
  void closeQueue() { queue_.close(); }
  virtual YuvTableCache& tableCache() = 0;

 private:
  ErrorCode prepareBlocks(CodecDecompressParams& request);
  void prepareLines(const CodecDecompressParams& request);
  ErrorCode prepareBand(CodecDecompressParams& request);
  YuvFrameRecord frameOf(const CodecDecompressParams& request) const;
  ErrorCode queueFrame(const CodecDecompressParams& request);
  ErrorCode drawFrame(CodecDecompressParams& request);
  ErrorCode drawLines(CodecDecompressParams& request);

  ErrorCode drawBand(int slot, const PixelMap* destination) override;
  void cancelBand(int slot) override { frames_[slot] = {}; }

  // A slot is touched only by the thread that the queue has given it to.
  std::array<YuvFrameRecord, BandQueue::slotCount> frames_;
  BandQueue queue_{*this};

  // The client's thread alone uses the rest.
  bool lineMode_ = false;
  YuvFrameRecord plan_;  // what the last preflight in block mode has settled
  std::array<std::uint8_t, 256> lineGamma_ = {};
  HeldIndexTable inverseTable_, ditheringTable_;
  WantedFormats wantedFormats_;
  FrameDataEnd dataEnd_;
};

}  // namespace lumenfold::yuv
