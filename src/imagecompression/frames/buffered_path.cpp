// The codec decodes into the buffer, band by band, and a chained sequence or a plain transfer takes
// each band to the destination.

#include <lumenfold/display.h>

#include "drawing/colors/colors.h"
#include "drawing/geometry/mapping.h"
#include "drawing/ports/ports.h"
#include "frame/math/matrix.h"
#include "imagecompression/frames/frame.h"
#include "imagecompression/frames/intermediate_buffers.h"
#include "imagecompression/manager.h"
#include "imagecompression/registry/codec_choice.h"
#include "imagecompression/sequences/reports.h"
#include "imagecompression/sequences/screen_access.h"
#include "imagecompression/transfers/source_pixels.h"

namespace lumenfold {
namespace {

using namespace codecCondition;

/// The codec's parameters with the buffer as their destination.
class BufferParams {
 public:
  // Starts from the parameters for the destination itself and turns them towards the buffer, so
  // planBuffer must have made the world and its layout before. params.matrix points into this
  // object, which is why it can't be copied.
  explicit BufferParams(Frame& frame) : params(destinationParams(frame)) {
    const Sequence& sequence = frame.sequence;
    const BufferLayout& layout = sequence.buffer.layout;
    params.port = sequence.buffer.world;
    params.destinationPixMap = LockedPixels(mapOf(*params.port)).forCodec();
    params.maskPixMap = nullptr;
    params.matrix = &matrix_;
    // Pixels that are still to be scaled are dithered afterwards, unless they are indices by then.
    const bool codecDithers = layout.kind != BufferLayout::sameSize ||
                              frame.scaleCode() == scaleCodeSame ||
                              params.destinationPixMap.pixelSize <= 8;
    // The bits of the mode that remain for the codec: everything but dithering if it blends, and
    // dithering if it dithers. With neither, the mode becomes 0, a plain copy, and the transfer
    // out of the buffer does the rest.
    const int codecsPart = (layout.codecBlends ? ~ditherCopy : 0) | (codecDithers ? ditherCopy : 0);
    params.transferMode = static_cast<std::int16_t>(sequence.transferMode & codecsPart);
    // Finer ways to scale lose the alpha that the buffer is going to be blended by.
    const bool needsAlpha = isAlphaMode(modeBehindBuffer(sequence, layout));
    params.accuracy = needsAlpha ? std::min(sequence.accuracy, normalQuality) : sequence.accuracy;
    // The chained codec has a scheduled frame's.
    params.completionProc = frame.isScheduled() ? CodecCompletionProc{} : frame.completion;
    if (layout.kind == BufferLayout::transformed) {
      const Rectangle& part = layout.drawnPart;
      matrix_ = sequence.matrix;
      // Puts the top left corner of the drawn part at 0, 0 of the buffer. A left edge of -32768 is
      // -2147483648 in fixed point, which has no positive counterpart in 32 bits; the limit of
      // -INT32_MAX keeps the negation from overflowing.
      offsetMatrix(&matrix_, -std::max(toFixed(part.left), -INT32_MAX),
                   -std::max(toFixed(part.top), -INT32_MAX));
      params.destinationRect = offset(sequence.destinationRect, -part.left, -part.top);
    } else {
      const Rectangle image = params.sourceRect = imageRectOf(sequence.description);
      const auto inBuffer = [&layout](const Rectangle& part) {
        return rectOfSize(layout.horizontal(part.right), layout.vertical(part.bottom));
      };
      // At a scale of 1 to 2, an image 101 pixels wide gets (101 * 1 + 0) / 2 = 50 in the buffer.
      params.destinationRect = inBuffer(image);
      // By the part that is wanted, as without a buffer: the size of the whole is rounded, too.
      const Rectangle part = movedToOrigin(sequence.sourceRect), scaled = inBuffer(part);
      // A part 100 wide gives 50 / 100 here, exactly a half, where the whole image of 101 would
      // give 50 / 101.
      SetMatrixRectToRect(&matrix_, &part, &scaled);
      params.scaleCode = scaleCodeOf(image, params.destinationRect);
    }
    // Only now is the matrix final in both branches; findTurnedPixels reads this class, too.
    params.matrixClass = static_cast<std::uint8_t>(classifyMatrix(&matrix_));
  }
  BufferParams(const BufferParams&) = delete;

  CodecDecompressParams params;

 private:
  TransformMatrix matrix_ = identityMatrix;
};

/// The buffer is the current port, and has the destination's procedures, while the codec runs.
class BufferScope {
 public:
  // restore_ has noted the old port before this body changes it, and as the first member it goes
  // last: the buffer loses the borrowed procedures before the old port is current again.
  explicit BufferScope(const Sequence& sequence) : world_(*sequence.buffer.world) {
    SetCurrentPortAndDevice(&world_, nullptr);
    world_.procedures = sequence.port->procedures;
  }
  ~BufferScope() { world_.procedures = nullptr; }
  BufferScope(const BufferScope&) = delete;

 private:
  CurrentPortScope restore_;
  DrawingPort& world_;
};

// Counts lines of the image, not rows of the buffer. With 100 rows at a scale of 1 to 2, 200 lines
// fit, and a lineStep of 16 cuts them to 192, so that the next band starts on a step. At least 1
// comes out when not all fit, for the loop in drawBands has to move on.
int linesPerBand(const IntermediateBuffer& buffer) {
  const BufferLayout& layout = buffer.layout;
  const int rows = heightOf(buffer.world->portRect), all = layout.endLine - layout.firstLine;
  if (rows >= layout.height) return all;
  const int fitting = std::clamp(rows * layout.vertical.from / layout.vertical.to, 1, all);
  return fitting > layout.lineStep ? fitting - fitting % layout.lineStep : fitting;
}

bool isBanded(const IntermediateBuffer& buffer) {
  return linesPerBand(buffer) < buffer.layout.endLine - buffer.layout.firstLine;
}

// ---- Into the buffer ---------------------------------------------------------------------------

ErrorCode preflightBuffer(Frame& frame, CodecDecompressParams& params) {
  Sequence& sequence = frame.sequence;
  // After a success the codec isn't asked again while this flag stands; a failure leaves it off,
  // so that the next frame asks.
  if (sequence.buffer.preflighted) return noError;
  // Set in params itself, so that the decoding sees these flags too.
  if ((frame.outFlags & frameOutFlag::newBuffer) || !sequence.drewFrame)
    params.conditionFlags |= allChanged | newBuffer;
  // The codec gets a copy, and what it changes there doesn't reach the parameters that the bands
  // are decoded with.
  CodecDecompressParams question = params;
  sequence.capabilities = {};
  const BufferScope scope(sequence);
  const ErrorCode error = errorOf(CodecPreflightDecompress(frame.codec->instance, &question));
  sequence.buffer.preflighted = error == noError;
  return error;
}

void offerMaskBits(Frame& frame, CodecDecompressParams& params) {
  Sequence& sequence = frame.sequence;
  const IntermediateBuffer& buffer = sequence.buffer;
  // The marks are read as positions in the image, which holds only for a buffer that has all lines
  // from the first, pixel for pixel.
  if (!sequence.answer.can(codecCan::markChangedPixels) || frame.isScheduled() ||
      buffer.layout.kind != BufferLayout::sameSize || buffer.layout.firstLine != 0 ||
      isBanded(buffer) || sequence.spansDevices)
    return;
  // The bits are about to be painted over, so they can't stand for a clip any longer.
  sequence.maskBitsShowClip = false;
  if (!paintMaskBand(sequence.maskBits, nullptr, imageRectOf(sequence.description))) return;
  params.maskBits = &sequence.maskBits;
  params.conditionFlags |= hasMaskBits;
}

void noteChangedPixels(Frame& frame, const CodecDecompressParams& params) {
  IntermediateBuffer& buffer = frame.sequence.buffer;
  // Marks tell only what this decoding changed. If an earlier frame was decoded but not
  // transferred, its changes would be missed, so the region is dropped, and without one the whole
  // clip is transferred.
  const bool marked = params.maskBits && (params.conditionFlags & changedPixelsMarked) &&
                      !buffer.aheadOfDestination && !(frame.outFlags & frameOutFlag::newBuffer);
  if (!marked || !madeOnce(buffer.changedPixels) ||
      BitmapToRegion(buffer.changedPixels.get(), params.maskBits) != noError)
    buffer.changedPixels.reset();
  buffer.aheadOfDestination = true;
}

/// For the codec to blend with. What doesn't show won't come back.
void copyDestinationIntoBuffer(const Frame& frame, const Band& band) {
  Rectangle from = band.destination, to = band.inBuffer;
  // Only without scaling can the copy be cut down to the clip: a scaled pixel is also made of
  // neighbours that may lie outside it.
  if (frame.clip && sameSize(from, to)) {
    from = intersection(from, (*frame.clip)->box);
    to = mapRectangle(from, band.destination, band.inBuffer);
  }
  if (isEmpty(from)) return;
  copyIntoWorld(&frame.destination.map(), from, frame.sequence.buffer.world, to, ditherCopy);
}

ErrorCode decodeIntoBuffer(Frame& frame, CodecDecompressParams& params, const Band& band) {
  Sequence& sequence = frame.sequence;
  IntermediateBuffer& buffer = sequence.buffer;
  params.startLine = band.startLine;
  params.stopLine = band.stopLine;
  if (band.stopLine == buffer.layout.endLine) params.conditionFlags |= lastBand;
  const bool isDrawnAnew =
      buffer.layout.kind == BufferLayout::transformed && (params.conditionFlags & allChanged);
  // One buffer serves all bands in turn, so what it holds from the band before means nothing to
  // the codec. The copy of the destination has to come after the erasing, which would wipe it.
  if (isBanded(buffer)) params.conditionFlags |= newDestination | newClip;
  if (isBanded(buffer) || isDrawnAnew) eraseWorld(buffer.world);
  if (buffer.layout.codecBlends) copyDestinationIntoBuffer(frame, band);
  frame.progress.beginBand(band.stopLine - band.startLine,
                           buffer.layout.endLine - buffer.layout.firstLine);
  const BufferScope scope(sequence);
  const ModeColorScope color(params.transferMode, sequence.opColor);
  const SequenceAccessScope access;
  // A scheduled frame has no completion in these parameters, so this is false for it, and
  // scheduleFrame looks after its report.
  const bool later =
      params.completionProc.procedure && sequence.answer.can(codecCan::workAsynchronously);
  // Before the decoding, as the codec may report while decodeBand still runs.
  if (later) expectReport(sequence, false);
  const ErrorCode error = decodeBand(frame, params);
  if (later) error == noError ? finishFrames(sequence) : forgetReport(sequence);
  // Also after an error, when the buffer may be half written: it then counts as ahead of the
  // destination, and the next frame's marks aren't relied on.
  noteChangedPixels(frame, params);
  params.conditionFlags &= ~firstBand;
  return error;
}

// ---- Out of the buffer -------------------------------------------------------------------------

/// Whether the buffer is blended straight into the destination, which stays as it is wherever the
/// buffer is transparent. With weights every pixel is written.
bool sparesTransparentPixels(const Frame& frame) {
  const Sequence& sequence = frame.sequence;
  const Sequence* const chain = sequence.chainedSequence;
  // Without the dithering bit, so that a mode compares equal whether or not it is dithered.
  const int mode = modeBehindBuffer(sequence, sequence.buffer.layout) & ~ditherCopy;
  return isAlphaMode(mode) && mode != weightedAlphaMode && chain && !chain->answer.needsBuffer &&
         !frame.clip && mapOf(*sequence.buffer.world).pixelSize == 32;
}

/// The codec leaves what its image doesn't reach as it was, transparent: the corners around a
/// turned one, and where the other bands of a mirrored one show.
ErrorCode findTurnedPixels(Frame& frame, const CodecDecompressParams& params) {
  IntermediateBuffer& buffer = frame.sequence.buffer;
  const bool fillsBuffer = params.matrixClass < linearKind &&
                           contains(imageRectOf(params.description), params.sourceRect);
  // There is nothing to cut out if the codec blended with a copy of the destination, if the image
  // fills the buffer, if the regions are there from an earlier frame, or if the blending skips
  // transparent pixels anyway.
  if (buffer.layout.kind != BufferLayout::transformed || buffer.layout.codecBlends || fillsBuffer ||
      !buffer.turnedPixels.empty() || sparesTransparentPixels(frame))
    return noError;
  const Rectangle& part = buffer.layout.drawnPart;
  const SourcePixels pixels(*params.matrix, params.matrixClass, params.sourceRect,
                            seenFrom(params.sourceRect, imageRectOf(params.description)),
                            movedToOrigin(part));
  buffer.turnedPixels = regionsOfTurnedImage(pixels, part);
  return buffer.turnedPixels.empty() ? memoryFullError : noError;
}

/// A scaled pixel is made of those around it, too. By so many source pixels it reaches further,
/// also when the image is turned.
std::int16_t reachOfScaledPixels(const Rectangle& from, const Rectangle& to) {
  // From 640 by 480 to 160 by 120 this is 1 + 640 / 120 = 6. The inner limit of 1 keeps an empty
  // destination from dividing by zero.
  return static_cast<std::int16_t>(1 + std::max(widthOf(from), heightOf(from)) /
                                           std::max(1, std::min(widthOf(to), heightOf(to))));
}

/// Where the pixels that the codec has marked show. Null without memory.
OwnedRecord<ScanRegion> changedDestinationPixels(const Frame& frame) {
  const Sequence& sequence = frame.sequence;
  const Rectangle &from = sequence.sourceRect, &to = sequence.destinationRect;
  const OwnedRecord<ScanRegion> wanted(NewEmptyRegion());
  OwnedRecord<ScanRegion> region = copyOfRecord(sequence.buffer.changedPixels.get());
  if (!region || !wanted) return nullptr;
  SetRegionToRect(wanted.get(), &from);
  // Grown before it is cut to the source rectangle, so that a change just outside still renews the
  // pixels inside that are made of it.
  if (frame.isComplex() || !sameSize(from, to)) {
    const auto reach = static_cast<std::int16_t>(-reachOfScaledPixels(from, to));
    InsetRegion(region.get(), reach, reach);
  }
  IntersectRegions(wanted.get(), region.get(), region.get());
  if (!frame.isComplex()) {
    MapRegionBetweenRects(region.get(), &sequence.sourceRect, &sequence.destinationRect);
  } else if (MapRegionThroughMatrix(&sequence.matrix, region.get()) != noError) {
    return nullptr;
  }
  return region;
}

/// The clip, less the pixels that the buffer has nothing new for.
class TransferRegion {
 public:
  // Starts with the clip, which may be null, and takes a narrower region only when there is one.
  // The marks count only if nothing else about the sequence has changed. The region may belong to
  // this object, which therefore has to outlive the drawing.
  TransferRegion(const Frame& frame, const Band& band) : region_(frame.clip) {
    const IntermediateBuffer& buffer = frame.sequence.buffer;
    if (band.turnedPixels) {
      own_ = copyOfRecord(band.turnedPixels);
    } else if (buffer.changedPixels && frame.sequence.changes == 0) {
      own_ = changedDestinationPixels(frame);
    }
    if (!own_) return;
    if (frame.clip) IntersectRegions(own_.get(), frame.clip, own_.get());
    if (drawingError() == noError) region_ = own_.get();
  }
  operator ScanRegion**() const { return region_; }

 private:
  OwnedRecord<ScanRegion> own_;
  ScanRegion** region_;
};

// With a destination from 0 to 100 and a matte from 0 to 200, the band from 50 to 100 takes the
// matte from 100 to 200.
Rectangle matteRectOf(const Sequence& sequence, const Band& band) {
  return mapRectangle(band.destination, sequence.destinationRect, sequence.maskRect);
}

/// The chain's image ends with the band: a filter that enlarges must not take in the rows below.
void cutChainToBand(Sequence& chain, const IntermediateBuffer& buffer, const Band& band) {
  // Of 250 lines in bands of 100, the last band has 50, and the height and data size follow it. An
  // unchanged height returns early and spares the chain a new geometry.
  if (buffer.layout.kind != BufferLayout::sameSize) return;
  const auto rows = static_cast<std::int16_t>(band.stopLine - band.startLine);
  if ((*chain.description)->height == rows) return;
  (*chain.description)->height = rows;
  chain.dataSize = mapOf(*buffer.world).bytesPerRow() * rows;
  chain.askedSourceRect = {};  // its geometry counts as new
}

FrameResult drawByChain(Frame& frame, const Band& band, const ImageOperation& operation) {
  Sequence& sequence = frame.sequence;
  Sequence& chain = *sequence.chainedSequence;
  chain.device = sequence.device;
  chain.otherScreen = sequence.otherScreen.load();
  chain.onScreen = sequence.onScreen;
  chain.opColor = sequence.opColor;
  // A change between drawing with and without a detour puts the chain's preflight out of date.
  if (chain.detour.isTaken() != sequence.detour.isTaken()) chain.preflightPending = true;
  chain.detour = sequence.detour;
  // First the height, then the geometry: setGeometry has to find the source rectangle cleared.
  cutChainToBand(chain, sequence.buffer, band);
  setGeometry(chain, band.inBuffer, band.matrix);
  const Rectangle matteRect = frame.matte ? matteRectOf(sequence, band) : chain.maskRect;
  // The same matte pointer may have new pixels, which newMatte tells.
  if (chain.maskPixMap != sequence.maskPixMap || chain.maskRect != matteRect ||
      (sequence.changes & newMatte))
    SequenceSetMask(&chain, sequence.maskPixMap, &matteRect);
  const TransferRegion region(frame, band);
  const FrameResult result = drawFrame(
      chain, {frame.destination.map(), region, mapOf(*sequence.buffer.world).base, operation});
  if (result.error == noError) ++chain.frameNumber;
  return result;
}

ErrorCode transferPlainly(Frame& frame, const Band& band) {
  const Sequence& sequence = frame.sequence;
  const TransferDetour& detour = sequence.detour;
  // The plain transfer takes rectangles to rectangles, so it can't turn pixels that the codec left
  // upright.
  if (frame.isComplex() && sequence.buffer.layout.kind != BufferLayout::transformed)
    return noCodecError;
  const PixelMap buffer = mapOf(*sequence.buffer.world);
  const TransferRegion region(frame, band);
  std::int16_t mode = modeBehindBuffer(sequence, sequence.buffer.layout);
  const CurrentPortScope scope;
  std::optional<BlackOnWhiteScope> untinted;
  if (detour.procedure) {
    mode = detour.mode;
    setThreadCurrentPort(detour.port);
  }
  // A copy would otherwise be tinted by the port's colours. Declared after the port's scope, this
  // one ends before it.
  if (isCopyMode(mode)) untinted.emplace(detour.procedure ? *detour.port : *sequence.port);
  // Clears what an earlier call left, so that the error returned below comes from this transfer.
  setDrawingError(noError);
  if (frame.matte) {
    const Rectangle matteRect = matteRectOf(sequence, band);
    if (detour.procedure) {
      TransferThroughMask(&buffer, frame.matte, &frame.destination.map(), &band.inBuffer,
                          &matteRect, &band.destination, mode, region, detour.procedure);
    } else {
      transferThroughMatte(frame.sequence.buffer.matte, *frame.matte, matteRect, buffer,
                           band.inBuffer, frame.destination.map(), band.destination, mode, region);
    }
    return drawingError();
  }
  if (sequence.accuracy <= normalQuality) mode |= normalAccuracyMode;
  const std::uint32_t flags = (sequence.codecType == rawCodecType ? transferWithoutCodec : 0) |
                              (detour.allDevicesAtOnce ? transferOnAllDevices : 0);
  TransferThroughRawCodec(&buffer, &frame.destination.map(), &band.inBuffer, &band.destination,
                          mode, region, flags, detour.procedure);
  return drawingError();
}

/// After these a plain transfer would do no better.
bool endsFrame(ErrorCode error) {
  return error == cannotScheduleError || error == frameQueueError || error == codecCancelledError ||
         (error <= surfaceRefusedError && error >= surfaceLostError);
}

ErrorCode transferWithinRegion(Frame& frame, const Band& band) {
  Sequence& sequence = frame.sequence;
  if (sequence.chainedSequence) {
    const ErrorCode error = drawByChain(frame, band, {}).error;
    if (error == noError || endsFrame(error)) return error;
    // A buffer that came from the codec goes together with its chain, and the decoded pixels with
    // it, so the frame has to start again. Any other buffer stays and is transferred plainly.
    if (sequence.buffer.fromCodec) {
      disposeIntermediateBuffer(sequence);
      return codecRestartError;
    }
    disposeChain(sequence);
  }
  return transferPlainly(frame, band);
}

ErrorCode transferBand(Frame& frame, Band band) {
  if (isEmpty(band.destination) || (frame.clip && RegionIsEmpty(frame.clip))) return noError;
  const auto& turnedPixels = frame.sequence.buffer.turnedPixels;
  if (turnedPixels.empty()) return transferWithinRegion(frame, band);
  // Each region takes its own transfer of the same band; the first error ends them.
  for (const OwnedRecord<ScanRegion>& region : turnedPixels) {
    band.turnedPixels = region.get();
    if (const ErrorCode error = transferWithinRegion(frame, band)) return error;
  }
  return noError;
}

// ---- Whole frames ------------------------------------------------------------------------------

/// A codec finds the start of a first band by itself, so those above the clip needn't be decoded.
bool liesOutsideClip(const Frame& frame, const Band& band, bool nothingDecodedYet) {
  // Bands above the clip can be skipped only until one is decoded, those below it at any time.
  // With a clip from 150 to 180 and unscaled bands of 100 lines, only the one from 100 to 200 is
  // decoded.
  if (!frame.clip || frame.isComplex() || isEmpty(band.destination)) return false;
  const Rectangle& box = (*frame.clip)->box;
  return band.destination.top >= box.bottom ||
         (nothingDecodedYet && band.destination.bottom <= box.top);
}

Attempt drawBands(Frame& frame, CodecDecompressParams& params) {
  IntermediateBuffer& buffer = frame.sequence.buffer;
  const BufferLayout layout = buffer.layout;
  const int lines = linesPerBand(buffer);
  const bool banded = isBanded(buffer);
  const HeldReports held(frame.sequence);
  for (int start = layout.firstLine; start < layout.endLine; start += lines) {
    const Band band = bandOf(frame, layout, start, std::min(start + lines, layout.endLine));
    if (banded && liesOutsideClip(frame, band, params.conditionFlags & firstBand)) continue;
    if (!frame.hasFlag(frameFlag::transferOnly))
      if (const ErrorCode error = decodeIntoBuffer(frame, params, band)) return afterBand(error);
    if (frame.hasFlag(frameFlag::decodeOnly)) continue;
    if (const ErrorCode error = transferBand(frame, band)) return {error};
    // Not reached after decodeOnly or an error, and noteChangedPixels then knows that the
    // destination lacks something.
    buffer.aheadOfDestination = false;
  }
  return {imageManager.aborting ? codecCancelledError : noError};
}

/// The chain has the frame before the codec does, which may find it due at once.
Attempt scheduleFrame(Frame& frame, CodecDecompressParams& params) {
  Sequence& sequence = frame.sequence;
  const BufferLayout& layout = sequence.buffer.layout;
  Sequence* const chain = sequence.chainedSequence;
  const auto& turnedPixels = sequence.buffer.turnedPixels;
  Band band = bandOf(frame, layout, layout.firstLine, layout.endLine);
  if (!turnedPixels.empty()) band.turnedPixels = turnedPixels.front().get();
  FrameTimeRecord time;
  // The frame has to be in the buffer as a whole and go out in a single drawing. Queueing comes
  // last in the test, so that nothing is queued when another condition fails.
  if (!chain || isBanded(sequence.buffer) || turnedPixels.size() > 1 || layout.codecBlends ||
      isEmpty(band.destination) || frame.hasFlag(frameFlag::decodeOnly | frameFlag::transferOnly) ||
      !queueOnCodecClock(*chain, time))
    return {cannotScheduleError};
  // The chain is given its frame before the decoding, so this frame's marks don't exist yet, and
  // those of the last one would be wrong.
  sequence.buffer.changedPixels.reset();
  expectReport(sequence, true);
  const bool managersOwn = frame.completion.procedure == DefaultSequenceCompletion;
  frame.result = drawByChain(
      frame, band,
      {.completion = managersOwn ? unreportedCompletion() : &frame.completion, .frameTime = &time});
  if (frame.result.error != noError) {
    unqueueFromCodecClock(*chain);
    if (!frame.result.reported) forgetReport(sequence);
    return {frame.result.error};
  }
  const ErrorCode error = decodeIntoBuffer(frame, params, band);
  // The chain already holds a frame for pixels that didn't come.
  if (error != noError) withdrawNewestChainedFrame(*chain);
  frame.result.reported = error != noError;
  frame.codecWillReport = error == noError;
  return {error};
}

/// Uncompressed pixels gain nothing from a buffer that is only copied.
bool bufferIsPointless(const Frame& frame) {
  const Sequence& sequence = frame.sequence;
  const bool uncompressed =
      sequence.parentSequence ||
      (sequence.codecType == rawCodecType && isLayoutCode(frame.destination.map().format));
  return uncompressed && sequence.answer.isPlainCopy && !sequence.spansDevices;
}

}  // namespace

Attempt drawThroughBuffer(Frame& frame) {
  Sequence& sequence = frame.sequence;
  if (bufferIsPointless(frame) || makesOwnBuffer(sequence.answer)) return {codecBufferError, true};
  frame.outFlags |= frameOutFlag::usedBuffer;
  if (frame.hasFlag(frameFlag::refuseBuffer)) return {codecRestartError};
  if (sequence.drawingPath != DrawingPath::buffered) {
    sequence.drawingPath = DrawingPath::buffered;
    // With changes set, TransferRegion takes the whole clip instead of the marked pixels.
    sequence.changes |= allChanged;
  }
  if (const ErrorCode error = planBuffer(frame)) return {error, error != codecRestartError};
  if (frame.request.examinesOnly) return {};
  const IntermediateBuffer& buffer = sequence.buffer;
  if (isBanded(buffer) || (buffer.layout.codecBlends && !isCopyMode(sequence.transferMode)))
    frame.outFlags |= frameOutFlag::inBands;
  BufferParams forBuffer(frame);
  if (const ErrorCode error = findTurnedPixels(frame, forBuffer.params)) return {error, true};
  if (frame.hasFlag(frameFlag::transferOnly)) {
    // The buffer holds one band at a time, so the others would have to be decoded anew.
    if (isBanded(buffer)) return {codecRestartError};
  } else {
    // Before the preflight, whose copy of the parameters has to show the mask bits.
    offerMaskBits(frame, forBuffer.params);
    if (const ErrorCode error = preflightBuffer(frame, forBuffer.params)) return {error, true};
  }
  return frame.isScheduled() ? scheduleFrame(frame, forBuffer.params)
                             : drawBands(frame, forBuffer.params);
}

}  // namespace lumenfold
