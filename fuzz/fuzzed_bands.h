// Requests with any description, sizes, rectangles, matrix and mask, for the decompressors whose
// data has no structure of its own. Data and mask end where they say, so that nothing beyond them
// is read unnoticed.
#pragma once

#include <fuzzer/FuzzedDataProvider.h>
#include <lumenfold/lumenfold.h>

#include "support/band_requests.h"
#include "worlds.h"

namespace lumenfold {

// Makes two band requests from the input and sends them to one decompressor. sendTo sets up the
// codec and an image of constant bytes; sendBand then draws the rest of each request from the
// input, piece by piece. What a byte means depends on all draws before it, so adding or moving one
// changes what saved inputs do. The worlds drawn into are kept from one input to the next.
class FuzzedBands {
 public:
  FuzzedBands(const std::uint8_t* data, std::size_t size) : in(data, size) {}

  void sendTo(FourCharacterCode type, int depth) {
    static const int started = LibraryInitialize(0);
    const OwnedInstance codec(OpenFirstMatchingInstance(decompressorType, type));
    if (started != 0 || codec == 0) std::abort();
    const std::int16_t width = number(), height = number();
    DescribedImage image(type, depth, width, height,
                         std::vector<std::uint8_t>(in.ConsumeIntegralInRange(1, 8000), 0x96));
    (*image.description)->dataSize = in.ConsumeBool() ? in.ConsumeIntegral<std::int32_t>() : 0;
    // The second band meets what the first has left behind.
    for (const bool isFirst : {true, false}) sendBand(codec, image, isFirst);
  }

  FuzzedDataProvider in;

 private:
  static constexpr FourCharacterCode formats[] = {
      pixelFormat::bgra, 32, 24, pixelFormat::little565, 16, 8, 40, 4, 1};

  /// Mostly small.
  std::int16_t number() {
    // Bytes below 255 give -4 to 43: 0 becomes 8, 36 becomes -4 and 47 becomes 7. A byte of 255
    // draws any 16-bit value. Exhausted input reads as 0, and so as 8.
    const auto byte = in.ConsumeIntegral<std::uint8_t>();
    return byte == 255 ? in.ConsumeIntegral<std::int16_t>()
                       : static_cast<std::int16_t>((byte + 12) % 48 - 4);
  }
  // The braces draw the sides from left to right. Nothing sorts them, so the rectangle may be
  // empty or inside out.
  Rectangle rectangle() { return {number(), number(), number(), number()}; }

  TransformMatrix matrix() {
    const double scale = in.PickValueInArray({1.0, 2.0, -1.0, 0.75});
    TransformMatrix matrix = scaledAndMoved(scale, scale, number(), number());
    for (int changes = in.ConsumeIntegralInRange(0, 6); changes > 0; --changes) {
      // Counts through the matrix by rows: place 5 is m[1][2]. The usual numbers go in as halves,
      // so that 8 becomes 4.0.
      const int place = in.ConsumeIntegralInRange(0, 8);
      matrix.m[place / 3][place % 3] =
          in.ConsumeBool() ? in.ConsumeIntegral<std::int32_t>() : number() * (fixedOne / 2);
    }
    return matrix;
  }

  DrawingPort* world() {
    static DrawingPort* worlds[std::size(formats)];
    const auto which = in.ConsumeIntegralInRange<std::size_t>(0, std::size(formats) - 1);
    // Each world is made when first chosen. Its bounds start at -2 and 3, so that an origin of
    // zero can't be taken for granted.
    if (!worlds[which]) worlds[which] = newWorld(formats[which], {-2, 3, 22, 35});
    SetCurrentPortAndDevice(worlds[which], nullptr);
    return worlds[which];
  }

  void sendBand(InstanceReference codec, const DescribedImage& image, bool isFirst) {
    DrawingPort* port = world();
    BandRequestFor request(image, port, matrix());
    if (in.ConsumeBool()) request.sourceRect = rectangle();
    if (in.ConsumeBool()) request.destinationRect = rectangle();
    // Drawn separately, so the stop may lie before the start.
    if (in.ConsumeBool()) request.startLine = number(), request.stopLine = number();
    if (!isFirst)
      request.conditionFlags = in.ConsumeIntegral<std::uint16_t>() | codecCondition::firstBand;
    request.accuracy = in.PickValueInArray({normalQuality, highQuality});
    request.transferMode =
        in.PickValueInArray<std::int16_t>({0, 0x40, 36, 0x100, 0x101, 0x102, 0x104, 2});
    // The request only points to the loader, and to the mask below, so both have to live until the
    // band is decompressed.
    PieceLoader loader(image.data);
    // With the usual numbers the buffer size runs from -32 to 344.
    if (in.ConsumeBool())
      request.dataLoadingProc = loader.record(), request.bufferSize = 8 * number();
    if (in.ConsumeBool())
      request.progressProc.procedure = [](std::int16_t, FixedPoint, Word) { return noError; };
    // The second band may skip this and meet the codec as the first one left it.
    if (isFirst || in.ConsumeBool()) CodecPreflightDecompress(codec, &request);

    const auto maskWidth = in.ConsumeIntegralInRange<std::int16_t>(0, 48);
    const auto maskHeight = in.ConsumeIntegralInRange<std::int16_t>(1, 48);
    // Rows are rounded up to whole groups of 32 bits: a width of 33 takes 8 bytes. Width 0 takes
    // none, and the request then gets no mask.
    const auto maskRowBytes = static_cast<std::uint16_t>((maskWidth + 31) / 32 * 4);
    std::vector<std::uint8_t> bits(maskRowBytes * maskHeight, 0xE7);
    BitmapRecord mask{bits.data(), maskRowBytes, {0, 0, maskHeight, maskWidth}};
    if (maskWidth > 0) request.maskBits = &mask;
    CodecBandDecompress(codec, &request);
  }
};

}  // namespace lumenfold
