// Hand-made images, and the two ways to have them drawn: through a sequence, or by asking a
// decompressor directly, in the manager's place.
#pragma once

#include <lumenfold/errors.h>
#include <lumenfold/image_codecs.h>
#include <lumenfold/image_sequences.h>
#include <lumenfold/offscreen.h>
#include <lumenfold/sample_descriptions.h>

#include <vector>

#include "support/direct_bands.h"

namespace lumenfold {

/// Data with its description.
class DescribedImage {
 public:
  DescribedImage(FourCharacterCode type, int depth, int width, int height,
                 std::vector<std::uint8_t> bytes = {})
      : description(type, width, height, depth), data(std::move(bytes)) {}

  // Rectangle lists top, left, bottom, right, so the height comes before the width: an image 160
  // wide and 120 high has the bounds {0, 0, 120, 160}.
  Rectangle bounds() const { return {0, 0, (*description)->height, (*description)->width}; }
  std::int32_t size() const { return static_cast<std::int32_t>(data.size()); }

  const PlainDescription description;
  std::vector<std::uint8_t> data;
};

// The translation stands in the third row, as fixed-point numbers. The corner takes fractionOne,
// because the third column has a scale of its own.
constexpr TransformMatrix scaledAndMoved(double across, double down, int left = 0, int top = 0) {
  return {{{static_cast<FixedPoint>(across * fixedOne), 0, 0},
           {0, static_cast<FixedPoint>(down * fixedOne), 0},
           {left * fixedOne, top * fixedOne, fractionOne}}};
}

/// A sequence for as long as its scope.
class ShownImage {
 public:
  // The image is kept by reference and read again by each draw(), so it must outlive this object.
  // A test may change its bytes between two draws.
  ShownImage(const DescribedImage& image, DrawingPort* port,
             const TransformMatrix& matrix = identityMatrix, std::int16_t mode = 0,
             ScanRegion** clip = nullptr, std::uint32_t accuracy = normalQuality)
      : image_(image) {
    StartDecompressionSequence(&sequence, image.description, port, nullptr, nullptr, &matrix, mode,
                               clip, 0, accuracy, CodecChoiceAny);
  }
  ~ShownImage() { DisposeImageSequence(sequence); }
  ShownImage(const ShownImage&) = delete;

  ErrorCode draw() const {
    return RunDecompressionFrame(sequence, image_.data.data(), image_.size(), 0, nullptr, nullptr);
  }

  ImageSequence sequence = nullptr;

 private:
  const DescribedImage& image_;
};

/// A request for the whole image as one band, to be changed at will.
struct BandRequestFor : CodecDecompressParams {
  // The base is zeroed first, so a field that isn't set here or in a default is 0. The pixel map
  // is a copy: changing its rowBytes leaves the world's own map as it is.
  BandRequestFor(const DescribedImage& image, DrawingPort* world,
                 const TransformMatrix& transform = identityMatrix)
      : CodecDecompressParams{}, ownMatrix(transform) {
    description = image.description;
    data = image.data.data();
    bufferSize = image.size();
    stopLine = (*description)->height;
    conditionFlags =
        codecCondition::allChanged | codecCondition::firstBand | codecCondition::lastBand;
    capabilities = &answer;
    port = destinationPort = world;
    destinationPixMap = **GetOffscreenPixelMap(world);
    destinationPixMap.rowBytes = destinationPixMap.bytesPerRow();
    sourceRect = destinationRect = image.bounds();
    // The destination starts as the image's bounds and is mapped in place. With scaledAndMoved(2,
    // 2, 10, 20), an image 40 wide and 30 high goes from {0, 0, 30, 40} to {20, 10, 80, 90}.
    MapShortRect(&ownMatrix, &destinationRect, nullptr);
    matrix = &ownMatrix;
    matrixClass = static_cast<std::uint8_t>(ClassifyMatrix(matrix));
    accuracy = normalQuality;
  }
  // matrix and capabilities point into this object, so a copy would still refer to the members of
  // the first.
  BandRequestFor(const BandRequestFor&) = delete;

  /// The preflight, and then the band.
  std::int32_t sendTo(InstanceReference codec) {
    // Both calls get the same request, so what the codec writes into it during the preflight is
    // there for the band. If the preflight fails, no band is sent.
    const std::int32_t error = CodecPreflightDecompress(codec, this);
    return error != noError ? error : CodecBandDecompress(codec, this);
  }

  TransformMatrix ownMatrix;
  CodecCapabilities answer{};
};

/// A data-loading procedure that shows no byte more than was asked for.
class PieceLoader {
 public:
  explicit PieceLoader(const std::vector<std::uint8_t>& whole) : whole_(whole) {}

  // The record carries this object's address, so the loader has to stay where it is for as long as
  // the record is in use.
  DataLoadingProcRecord record() { return {load, toWord(this)}; }

  std::vector<std::int32_t> asked;
  // Compared with the number of loads that succeeded: 2 lets two loads through and refuses the
  // next.
  std::size_t failsAfter = SIZE_MAX;  // loads

 private:
  static ErrorCode load(const std::uint8_t** data, std::int32_t count, Word refcon) {
    auto& self = *reinterpret_cast<PieceLoader*>(refcon);
    // Without a data pointer the call is a seek: count is then an absolute position. Clearing the
    // piece makes the next load start exactly there.
    if (!data) {
      self.position_ = count;
      self.piece_.clear();
      return noError;
    }
    // The caller's pointer tells how much of the last piece it has used. If that piece began at
    // 100 and the pointer has moved on by 30, the next one begins at 130.
    if (!self.piece_.empty()) self.position_ += *data - self.piece_.data();
    if (self.asked.size() == self.failsAfter || self.position_ + count > std::ssize(self.whole_))
      return endOfFileError;
    self.asked.push_back(count);
    const auto first = self.whole_.begin() + self.position_;
    // A new buffer of exactly count bytes replaces the old one, so pointers into the previous
    // piece are no longer valid.
    self.piece_ = std::vector<std::uint8_t>(first, first + count);
    *data = self.piece_.data();
    return noError;
  }

  const std::vector<std::uint8_t>& whole_;
  std::vector<std::uint8_t> piece_;
  std::ptrdiff_t position_ = 0;
};

}  // namespace lumenfold
