// One request to decompress a band, from its checks to its pixels. With a loop it goes to the
// queue; with a progress or data-loading procedure it is drawn here, in chunks; and what has no
// loop is left to the drawing layer.
#pragma once

#include <lumenfold/sample_descriptions.h>

#include <optional>

#include "drawing/geometry/work_region.h"
#include "rawcodec/decompressor.h"

namespace lumenfold::raw {

class BandRequest {
 public:
  BandRequest(Decompressor& codec, CodecDecompressParams& request);

  ErrorCode run();

  /// The queue reports such a band; all others are reported by the caller, with these flags.
  bool wasHandedToQueue() const { return handedToQueue_; }
  std::uint16_t completionFlags() const;

 private:
  /// Some rows of the source rectangle, and where they go.
  struct Piece {
    int sourceRows;
    Area readable;                 // from the piece's top left
    const std::uint8_t* firstRow;  // the first readable one
    Rectangle destination;
  };

  bool hasFlag(std::uint32_t conditions) const { return request_.conditionFlags & conditions; }
  bool isDrawnInChunks() const {
    return request_.dataLoadingProc.procedure || request_.progressProc.procedure;
  }

  ErrorCode describeSource();
  ErrorCode loadSourceColors();
  ErrorCode skipRows(int count);
  ErrorCode skipToBand();

  bool wantsFinerResult() const;
  TransferWish wish() const;
  void chooseLoop();
  bool findIndexTable();
  ErrorCode prepareLoop();
  ErrorCode findOffsetTable();
  ErrorCode prepareTransfer();

  void countScreenAccess();
  void aimLoopAt(const Piece& piece);
  void transfer(const Piece& piece, const BitmapRecord* destination);
  PixelMap flaggedDestination() const;
  ErrorCode drawWhole();
  ErrorCode handToQueue();
  ErrorCode drawInChunks();
  ErrorCode drawChunk(Piece piece, int rowsInLoad);

  Decompressor& codec_;
  CodecDecompressParams& request_;
  const ImageDescription image_;
  const TransformMatrix& matrix_;
  DrawingPort* const port_;
  const FourCharacterCode format_;
  const int depth_;
  const Geometry geometry_;
  std::int16_t mode_;

  std::int32_t rowBytes_ = 0;
  int rows_ = 0;   // of the source rectangle that belong to this band
  Area readable_;  // of those, the pixels that the image has; from the rectangle's top left

  RawBandElement band_;
  std::optional<WorkRegion> regionOfMask_;
  ScanRegion** maskRegion_ = nullptr;
  bool handedToQueue_ = false, countedScreenAccess_ = false;
};

}  // namespace lumenfold::raw
