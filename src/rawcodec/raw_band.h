// A band that a loop draws. It holds all that the loop reads but the image and the mask, so that it
// can wait for its time while the codec goes on to other frames.
#pragma once

#include "imagecompression/codec_support.h"
#include "rawcodec/source_positions.h"

namespace lumenfold::raw {

struct RawBandElement {
  PixelTransferLoop loop;
  BlitParameterBlock block;
  Rectangle dstRect = {};
  HeldIndexTable::Words colorLookup;
  std::shared_ptr<const OffsetTable> offsets;
  std::array<std::uint32_t, 256> palette = {};

  /// Finds the destination rectangle in the map.
  void place(const PixelMap& map) {
    block.dstRowBytes = map.bytesPerRow();
    const Area bounds = seenFrom(dstRect, map.bounds);
    const int pixelSize = loop.conversion.destinationSize;
    const bool fits = map.base && map.pixelSize == 8 * pixelSize;
    block.writable = fits ? bounds : Area{};
    if (fits)
      block.dstBaseAddr = map.base - (bounds.top * block.dstRowBytes + bounds.left * pixelSize);
  }

  void draw() {
    block.colors.colorLookup = colorLookup ? colorLookup->data() : nullptr;
    block.colors.palette = palette.data();
    if (offsets) {
      block.srcOffsetTable = offsets->entries.get();
      block.offsetArea = offsets->plan.area;
    }
    loop(block);
  }
};

}  // namespace lumenfold::raw
