// The records behind a compositing world and its items.
#pragma once

#include <lumenfold/transfers.h>

#include <memory>
#include <vector>

#include "frame/owned_handle.h"
#include "movie/animation/tile_grid.h"
#include "movie/display/regions.h"

namespace lumenfold {

struct SequenceDisposer {
  void operator()(ImageSequence sequence) const { DisposeImageSequence(sequence); }
};
using OwnedSequence = std::unique_ptr<ImageDecompressionSequence, SequenceDisposer>;

struct CompositingItem {
  CompositingWorld& world;
  ImageDescription** description = nullptr;
  const void* data = nullptr;
  std::int32_t dataSize = 0;
  std::int32_t dataVersion = 1;  // tells the codec one image from the next
  TransformMatrix matrix = identityMatrix;
  std::uint8_t visible = 0;
  std::int16_t layer = 0;
  CompositingMode mode{ditherCopy, {}};

  OwnedSequence sequence{};
  Rectangle image{};      // as described when the sequence was started
  bool refracts = false;  // it shows what lies around it too
  Rectangle area{};       // in the buffer

  bool isBackground() const { return layer == backgroundLayer; }
  /// Answers whether the codec has left something undone.
  bool draw() const;
};

/// Copies or fills the marked tiles.
class TileCopier {
 public:
  /// Without a decompressor it does nothing from then on.
  void start(DrawingPort* source, DrawingPort* destination, const TileGrid& grid);
  ImageSequence sequence() const { return sequence_.get(); }

  ErrorCode run(const void* data, std::int32_t size, std::uint16_t flags,
                std::uint16_t* outFlags = nullptr) const;
  ErrorCode copy(DrawingPort* source, std::uint16_t flags, std::uint16_t* outFlags = nullptr) const;

 private:
  OwnedHandle maskDescription_;
  OwnedSequence sequence_;
  SecondarySource* mask_ = nullptr;
};

struct CompositingWorld {
  DrawingPort* const backBuffer;
  DrawingPort* const background;  // null: the colour
  const RGBTriple backgroundColor;
  TileGrid tiles;

  TransformMatrix inverse = identityMatrix;  // from the destination to the buffer
  Region clip{};
  std::uint32_t flags = 0;
  bool changed = false;
  bool copiesThroughBuffer = false;  // since the destination's codec has asked to start over
  bool hasPartialDrawing = false;    // while compositingFlag::accumulatePartial is set
  TileCopier toBuffer{}, toDestination{};
  std::vector<std::unique_ptr<CompositingItem>> items{};  // in the order of their making

  void invalidate(const Rectangle& area) {
    tiles.mark(area);
    changed = true;
  }
  void invalidateAll() { invalidate(tiles.bounds()); }
  std::vector<CompositingItem*> backToFront() const;
};

}  // namespace lumenfold
