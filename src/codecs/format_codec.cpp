/*
 * Does what format components share on top of the base decompressor: it opens the base with this
 * instance as its target, and works out the room, scaling, pixels and colours of a request. A
 * codec must be opened before it is used; the free functions depend on their arguments alone and
 * share no state with it.
 */
#include "codecs/format_codec.h"

#include <lumenfold/image_descriptions.h>

namespace lumenfold {

std::int32_t FormatCodec::open(InstanceReference reference) {
  self = reference;
  InstanceReference base = 0;
  if (const std::int32_t error =
          OpenFirstMatchingInstanceWithError(decompressorType, baseDecompressorSubtype, &base))
    return error;
  // Owned before the next step that can fail, so that the base is closed along with this codec.
  delegate = OwnedInstance(base);
  TargetRequest(base, self);

  ComponentDescription description{};
  GetComponentDescription(self, &description, nullptr, nullptr, nullptr);
  decompresses = description.type == decompressorType;
  return formatList_.handle() ? noError : memoryFullError;
}

BandRoom BandRoom::of(const CodecDecompressParams& request, int width, int height) {
  const PixelMap& map = request.destinationPixMap;
  const Rectangle& to = request.destinationRect;
  if (to.left < map.bounds.left || to.top < map.bounds.top) return {};
  // The 0 is for bands that begin beyond the far edge: with right at 100 and a width of 16, left
  // 90 gives 10 and left 120 gives 0.
  return {std::max(std::min(map.bounds.right - to.left, width), 0),
          std::max(std::min(map.bounds.bottom - to.top, height), 0)};
}

bool enlarges(const TransformMatrix* matrix) {
  const auto grows = [](FixedPoint scale) { return scale > fixedOne || scale < -fixedOne; };
  return matrix && grows(matrix->m[0][0]) && grows(matrix->m[1][1]);
}

PixelArea boundedPixelsOf(const PixelMap& map) {
  if (!map.base) return {};
  const Rectangle& bounds = map.bounds;
  const std::ptrdiff_t rowBytes = map.bytesPerRow();
  return {map.base + bounds.top * rowBytes + (bounds.left * map.pixelSize >> 3), rowBytes,
          bounds.right - bounds.left, bounds.bottom - bounds.top};
}

ErrorCode readImageColors(ImageDescription** description, OwnedColorTable& out) {
  ColorLookupTable** table = nullptr;
  const ErrorCode error = GetDescriptionColorTable(description, &table);
  out.reset(error == noError ? table : nullptr);
  return error;
}

}  // namespace lumenfold
