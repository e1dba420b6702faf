// One frame on its way through a compressor: what the steps share.
//
//   compression_calls.cpp   the public calls, and the rules for key frames
//   compressor_setup.cpp    the codec, the description and the preflight
//   compressed_bands.cpp    the source as the codec wants it, band by band
//   previous_frames.cpp     what the next frame is compared with
#pragma once

#include "imagecompression/sequences/sequence.h"
#include "imagecompression/transfers/transfers.h"

namespace lumenfold {

/// For the modes of RunImageOperation that compress.
ErrorCode compressFor(std::int16_t mode, Sequence& sequence, const PixelMap& source,
                      std::uint8_t* data, const ImageOperation& operation);

struct CompressionRequest {
  const PixelMap& source;
  std::uint8_t* data;
  const CodecCompletionProc* completion = nullptr;
  const ProgressProcRecord* progress = nullptr;
  BandSourceProc bandSource = nullptr;
};
/// Compresses the sequence's source rectangle.
ErrorCode compressBands(Sequence& sequence, const CompressionRequest& request);

/// Chooses the codec; sets the description up and asks the codec when that is due. The sequence's
/// parameters are those of the frame already.
ErrorCode prepareCompressor(Sequence& sequence, const PixelMap& source);
/// The image keeps the colours of the first frame, while those of a screen may change.
bool differsInColors(const Sequence& sequence, const PixelMap& source);

/// The pixels that the codec has asked for: the image and its extension.
struct WantedPixels {
  FourCharacterCode format;
  ColorLookupTable** colors;
  Rectangle image, extended;
};
WantedPixels wantedPixelsOf(const Sequence& sequence, const PixelMap& source);
bool hasFormat(const PixelMap& map, FourCharacterCode wanted);
/// As a compressor gets it: the bounds are the rectangle, counted from the base.
PixelMap partForCodec(const LockedPixels& pixels, const Rectangle& rect);
/// Repeats the last column and row of the image up to the end of the extension.
void extendEdges(DrawingPort* world, const Rectangle& image, const Rectangle& extended);

/// The previous frame in the form that the codec reads, and where the image lies in it. None for a
/// codec that keeps its own.
struct PreviousFrame {
  std::optional<LockedPixels> pixels;
  Rectangle rect{};
  bool isNew = false;  // it holds nothing yet
};
ErrorCode findPreviousFrame(Sequence& sequence, const WantedPixels& wanted, PreviousFrame& out);
bool renewsPreviousFrame(const Sequence& sequence, const WantedPixels& wanted, bool temporal);
void renewPreviousFrame(Sequence& sequence, const CompressionRequest& request,
                        const WantedPixels& wanted);

}  // namespace lumenfold
