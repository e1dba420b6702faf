// What kind of buffer a frame goes through, and where its bands lie.

#include "drawing/geometry/mapping.h"
#include "drawing/ports/pixel_maps.h"
#include "frame/math/matrix.h"
#include "imagecompression/frames/frame.h"
#include "imagecompression/frames/intermediate_buffers.h"

namespace lumenfold {
namespace {

/// Whole rows, from where the codec can begin down to the end of what is wanted.
BufferLayout sameSizeLayout(const Sequence& sequence) {
  const CodecCapabilities& codec = sequence.answer.capabilities;
  const int height = (*sequence.description)->height + codec.extendHeight;
  const int bandMinimum = std::max<int>(codec.bandMinimum, 1);
  BufferLayout layout;
  layout.firstLine = sequence.sourceRect.top / bandMinimum * bandMinimum;
  layout.endLine = sequence.sourceRect.bottom + codec.extendHeight;
  layout.width = (*sequence.description)->width + codec.extendWidth;
  layout.minimumHeight = std::min(bandMinimum, height);
  layout.height = std::max(layout.endLine - layout.firstLine, layout.minimumHeight);
  layout.heightStep = codec.bandIncrement;
  layout.lineStep = std::max<int>(codec.bandIncrement, 1);
  return layout;
}

BufferLayout scaledLayout(BufferLayout layout, BufferScale horizontal, BufferScale vertical) {
  layout.kind = BufferLayout::scaled;
  layout.horizontal = horizontal;
  layout.vertical = vertical;
  layout.width = horizontal.roundedUp(layout.width);
  layout.height = vertical.roundedUp(layout.height);
  layout.minimumHeight = vertical.roundedUp(layout.minimumHeight);
  if (layout.heightStep > 0) layout.heightStep = vertical.roundedUp(layout.heightStep);
  return layout;
}

BufferLayout wholeImageLayout(const Sequence& sequence, BufferLayout::Kind kind, int width,
                              int height) {
  const ImageDescription& image = **sequence.description;
  return {.kind = kind,
          .horizontal = {width, image.width},
          .vertical = {height, image.height},
          .endLine = image.height,
          .width = width,
          .height = height,
          .minimumHeight = height};
}

/// A matrix in a damaged picture can ask for a buffer that takes seconds to fill, and of which next
/// to nothing shows. It is treated like one for which there is no memory.
int rowsThatSuitDestination(const Frame& frame, int width) {
  constexpr std::int64_t alwaysAllowed = 4096 * 2304;
  const Rectangle& bounds = frame.destination.map().bounds;
  const std::int64_t pixels =
      std::max(alwaysAllowed, std::int64_t{4} * widthOf(bounds) * heightOf(bounds));
  return static_cast<int>(std::min<std::int64_t>(pixels / std::max(width, 1), INT16_MAX));
}

/// At 32 bits: those for fewer can be wider, and lose colours.
constexpr bool isWiderThanBuffers(std::int64_t width) {
  return wordRowBytes(width, 32) >= rowBytesEnd;
}

/// Pixels are blended one to one, so that an upright image gets its size before. The uncompressed
/// codec draws it into the buffer just as it would into the destination. Its type tells, for the
/// codec of component video has the same abilities, and scales the whole image in another way.
bool isDrawnBeforeBlending(const Frame& frame) {
  const Sequence& sequence = frame.sequence;
  const bool uncompressed =
      sequence.codecType == rawCodecType || bitsPerPixel(sequence.codecType) != 0;
  return uncompressed && !frame.isComplex() && !isCopyMode(sequence.transferMode);
}

/// All of the drawn image, or only what shows if no buffer holds all.
Rectangle drawnPartOf(const Frame& frame) {
  const Rectangle& all = frame.sequence.destinationRect;
  const bool fits = !isWiderThanBuffers(widthOf(all)) &&
                    heightOf(all) <= rowsThatSuitDestination(frame, widthOf(all));
  return fits ? all : intersection(all, frame.destination.map().bounds);
}

/// The layout for a codec that does more than decode, when it can.
std::optional<BufferLayout> ambitiousLayout(const Frame& frame) {
  const Sequence& sequence = frame.sequence;
  const PreflightAnswer& answer = sequence.answer;
  const Rectangle &from = sequence.sourceRect, &to = sequence.destinationRect;
  if (answer.can(codecCan::chooseBufferSize) && answer.bufferWidth > 0 && answer.bufferHeight > 0)
    return wholeImageLayout(sequence, BufferLayout::scaled, answer.bufferWidth,
                            answer.bufferHeight);
  const std::uint8_t code = frame.scaleCode();
  if (frame.isComplex() || isDrawnBeforeBlending(frame)) {
    const bool able =
        (frame.isComplex() ? answer.can(codecCan::transform)
                           : code == scaleCodeSame || answer.can(codecCan::scale)) &&
        (from == imageRectOf(sequence.description) || answer.can(codecCan::decodePart));
    if (!able) return std::nullopt;
    const Rectangle part = drawnPartOf(frame);
    BufferLayout layout =
        wholeImageLayout(sequence, BufferLayout::transformed, widthOf(part), heightOf(part));
    layout.drawnPart = part;
    return layout;
  }
  if (code == scaleCodeSame || !answer.can(codecCan::scale) || frame.matte) return std::nullopt;
  const BufferLayout plain = sameSizeLayout(sequence);
  if (code == scaleCodeHalf) return scaledLayout(plain, {1, 2}, {1, 2});
  return scaledLayout(plain, {widthOf(to), widthOf(from)}, {heightOf(to), heightOf(from)});
}

/// Whether the buffer's pixels still have to be turned or mirrored.
bool leavesTransform(const Frame& frame, const BufferLayout& layout) {
  return frame.isComplex() && layout.kind != BufferLayout::transformed;
}

bool codecBlends(const Frame& frame, const BufferLayout& layout) {
  const Sequence& sequence = frame.sequence;
  const bool wanted =
      sequence.answer.can(codecCan::wantTransferMode) ||
      (sequence.answer.can(codecCan::transferModes) && !isCopyMode(sequence.transferMode));
  return wanted && !leavesTransform(frame, layout) && !sequence.detour.procedure;
}

std::uint32_t chainOptions(const Frame& frame, const BufferLayout& layout) {
  const Sequence& sequence = frame.sequence;
  if (leavesTransform(frame, layout) || isAlphaMode(modeBehindBuffer(sequence, layout)))
    return mustChainBuffer;
  return !frame.matte && !sequence.detour.isTaken() ? mayChainBuffer : 0;
}

void dressNewBuffer(Frame& frame) {
  const ImageDescription& image = **frame.sequence.description;
  PixelMap& map = **frame.sequence.buffer.world->color.map;
  map.horizontalResolution = image.horizontalResolution;
  map.verticalResolution = image.verticalResolution;
  if (map.pixelSize == 32 && image.depth == 32) map.componentCount = 4;
  frame.outFlags |= frameOutFlag::newBuffer;
}

ErrorCode prepareBuffer(Frame& frame, BufferLayout layout) {
  constexpr std::uint32_t worldFlags = 8;
  Sequence& sequence = frame.sequence;
  layout.codecBlends = codecBlends(frame, layout);
  const Band whole = bandOf(frame, layout, layout.firstLine, layout.endLine);
  bool made = false;
  if (const ErrorCode error = prepareIntermediateBuffer(
          sequence,
          {frame.destination.map(), chainOptions(frame, layout), layout.width, layout.height,
           layout.minimumHeight, layout.heightStep, sequence.answer.formats, sequence.device,
           worldFlags, sequence.generousBuffers, &whole.inBuffer, &whole.matrix,
           modeBehindBuffer(sequence, layout), frame.clip},
          made))
    return error;
  if (heightOf(sequence.buffer.world->portRect) < layout.minimumHeight) return memoryFullError;
  sequence.buffer.layout = layout;
  sequence.buffer.turnedPixels.clear();
  if (made) dressNewBuffer(frame);
  return noError;
}

}  // namespace

ErrorCode planBuffer(Frame& frame) {
  const IntermediateBuffer& buffer = frame.sequence.buffer;
  if (buffer.world && !buffer.stale) return noError;
  if (const auto layout = ambitiousLayout(frame)) {
    if (layout->height <= rowsThatSuitDestination(frame, layout->width)) {
      const ErrorCode error = prepareBuffer(frame, *layout);
      if (error == noError || error == codecRestartError) return error;
    }
  }
  return prepareBuffer(frame, sameSizeLayout(frame.sequence));
}

Band bandOf(const Frame& frame, const BufferLayout& layout, int startLine, int stopLine) {
  const Sequence& sequence = frame.sequence;
  Band band{startLine, stopLine, {}, {}, identityMatrix};
  if (layout.kind == BufferLayout::transformed) {
    band.destination = layout.drawnPart;
    band.inBuffer = movedToOrigin(band.destination);
    SetMatrixRectToRect(&band.matrix, &band.inBuffer, &band.destination);
    return band;
  }
  Rectangle wanted = sequence.sourceRect;
  // Where a turned pixel shows depends on the whole image, of which the buffer holds these lines.
  if (!frame.isComplex()) {
    wanted.top = static_cast<std::int16_t>(std::clamp<int>(startLine, wanted.top, wanted.bottom));
    wanted.bottom = static_cast<std::int16_t>(std::clamp<int>(stopLine, wanted.top, wanted.bottom));
  }
  const auto column = [&](int h) { return static_cast<std::int16_t>(layout.horizontal(h)); };
  const auto row = [&](int v) { return static_cast<std::int16_t>(layout.vertical(v - startLine)); };
  band.inBuffer = {row(wanted.top), column(wanted.left), row(wanted.bottom), column(wanted.right)};
  if (isEmpty(band.inBuffer)) return band;
  if (frame.isComplex()) {
    SetMatrixRectToRect(&band.matrix, &band.inBuffer, &wanted);
    MultiplyMatrices(&sequence.matrix, &band.matrix);
    band.destination = wanted;
    MapShortRect(&sequence.matrix, &band.destination, nullptr);
  } else {
    band.destination = mapRectangle(wanted, sequence.sourceRect, sequence.destinationRect);
    SetMatrixRectToRect(&band.matrix, &band.inBuffer, &band.destination);
  }
  return band;
}

std::int16_t modeBehindBuffer(const Sequence& sequence, const BufferLayout& layout) {
  const bool blended = layout.codecBlends && !isCopyMode(sequence.transferMode);
  const bool hasAlpha = sequence.depth == 32 || bitsPerPixel(sequence.codecType) == 32;
  // The buffer may have alpha where the image has none, and nothing that means anything in it.
  const bool opaque = isAlphaMode(sequence.transferMode) && !hasAlpha;
  return blended || opaque ? std::int16_t{ditherCopy} : sequence.transferMode;
}

}  // namespace lumenfold
