// The decompressing half of an instance: what lasts from band to band.
#pragma once

#include "imagecompression/band_queue.h"
#include "rawcodec/raw_band.h"

namespace lumenfold::raw {

class Decompressor : BandDrawer {
 public:
  std::int32_t preflight(CodecDecompressParams* request);
  std::int32_t decompressBand(CodecDecompressParams* request);
  std::int32_t flush() { return queue_.flush(); }
  std::int32_t busy(ImageSequence) { return queue_.busy(); }
  std::int32_t drop(std::int32_t which) { return queue_.drop(which); }

  FourCharacterCode subtype = rawCodecType;  // that the instance was opened as

 protected:
  ~Decompressor();

  /// First thing in the heir's destructor: until then another thread may draw or be told a band.
  void closeQueue() { queue_.close(); }

 private:
  friend class BandRequest;

  ErrorCode drawBand(int slot, const PixelMap* destination) override;
  void cancelBand(int slot) override;

  // A slot is touched only by the thread that the queue has given it to.
  std::array<RawBandElement, BandQueue::slotCount> bands_;
  BandQueue queue_{*this, true};
  WantedFormats wantedFormats_;

  std::recursive_mutex mutex_;  // keeps requests apart, and guards all below
  FrameDataEnd dataEnd_;
  ColorLookupTable** sourceColors_ = nullptr;
  HeldIndexTable indexTable_;
  std::shared_ptr<const OffsetTable> offsets_;
};

}  // namespace lumenfold::raw
