// The buffer that a codec decodes into, and the chained sequence that draws it.
#pragma once

#include "imagecompression/sequences/sequence.h"

namespace lumenfold {

struct BufferRequest {
  const PixelMap& destination;
  std::uint32_t options;  // mayChainBuffer, mustChainBuffer
  std::int32_t width, height, minimumHeight, heightStep;
  std::span<const FourCharacterCode> formats;
  GraphicsDevice** device;
  std::uint32_t worldFlags;
  bool generous;

  // How the chained sequence is going to draw.
  const Rectangle* sourceRect;
  const TransformMatrix* matrix;
  std::int16_t mode;
  ScanRegion** clip;
};

/// Keeps a stale buffer that still fits, or makes one. After an error there is none.
ErrorCode prepareIntermediateBuffer(Sequence& sequence, const BufferRequest& request, bool& made);
/// With its chained sequence.
void disposeIntermediateBuffer(Sequence& sequence);
void disposeChain(Sequence& sequence);

/// What a list has before its 0.
std::vector<FourCharacterCode> formatsIn(FourCharacterCode** list);

/// Whether the image's indices must be mapped to be those of an indexed destination of this format.
bool needsColorMapping(const Sequence& sequence, const PixelMap& destination,
                       FourCharacterCode format);

}  // namespace lumenfold
