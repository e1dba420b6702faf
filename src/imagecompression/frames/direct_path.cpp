// The codec draws the frame into the destination, as one band.

#include <lumenfold/shapes.h>

#include "imagecompression/frames/frame.h"
#include "imagecompression/frames/intermediate_buffers.h"
#include "imagecompression/sequences/reports.h"
#include "imagecompression/sequences/screen_access.h"

namespace lumenfold {
namespace {

// Lets the codec draw a whole frame into the destination in one call. drawDirectly moves the
// sequence to this path, fills the background once and drops any intermediate buffer; runCodec
// then arranges screen access and expected reports around decodeBand. For a clipped frame,
// prepareClipForCodec must have painted the mask bits first, since drawDirectly only passes them
// on.
void fillBackground(const Frame& frame) {
  const Sequence& sequence = frame.sequence;
  const auto paint = [&] {
    frame.clip ? PaintRegion(frame.clip) : PaintRectangle(&sequence.destinationRect);
  };
  if (sequence.answer.fillKind == fillWithColor) {
    const RGBTriple before = sequence.port->foregroundColor;
    RGBTriple color;
    PixelIndexToColor(sequence.answer.fillValue, &color);
    SetForegroundRGB(&color);
    paint();
    SetForegroundRGB(&before);
  } else if (sequence.answer.fillKind == fillWithPattern) {
    const std::uint16_t before = std::exchange(sequence.port->penMode, patternCopy);
    paint();
    sequence.port->penMode = before;
  }
}

void switchToDirectPath(Sequence& sequence) {
  if (sequence.drawingPath == DrawingPath::direct) return;
  sequence.drawingPath = DrawingPath::direct;
  // What the codec knew from another path no longer holds, and the background must be filled anew.
  sequence.changes |= codecCondition::allChanged;
  sequence.backgroundFilled = false;
}

ErrorCode runCodec(Frame& frame, CodecDecompressParams& params) {
  Sequence& sequence = frame.sequence;
  // True when the codec may finish after decodeBand has returned.
  const bool later = frame.isScheduled() || (frame.completion.procedure &&
                                             sequence.answer.can(codecCan::workAsynchronously));
  SequenceAccessScope access;
  // A codec that draws later must take the screen itself, as the access held here ends with this
  // function.
  if (sequence.onScreen && later && sequence.answer.can(codecCan::accessScreen)) {
    params.conditionFlags |= codecCondition::codecAccessesScreen;
  } else if (sequence.onScreen) {
    if (const ErrorCode error = access.begin(sequence, 0); isFatalForAccess(error)) return error;
  }
  // Registered before decoding, because the report may arrive before the call returns.
  if (later) expectReport(sequence, frame.isScheduled());
  const ErrorCode error = decodeBand(frame, params);
  if (later && error != noError && !frame.result.reported) forgetReport(sequence);
  frame.codecWillReport = later && error == noError;
  return error;
}

}  // namespace

bool prepareClipForCodec(Frame& frame) {
  Sequence& sequence = frame.sequence;
  if (!frame.clip) {
    if (sequence.maskBits.memory) releaseMaskBand(sequence.maskBits);
    return true;
  }
  if (sequence.maskBitsShowClip) return true;
  sequence.changes |= codecCondition::newClip;
  // A failure is stored as false, so the next frame tries again.
  return sequence.maskBitsShowClip =
             paintMaskBand(sequence.maskBits, frame.clip, sequence.destinationRect);
}

Attempt drawDirectly(Frame& frame) {
  Sequence& sequence = frame.sequence;
  // Marked as the codec's fault, so another one may be tried.
  if (makesOwnBuffer(sequence.answer) && !sequence.parentSequence) return {codecBufferError, true};
  switchToDirectPath(sequence);
  // Leaves before the exchange below, so the first frame really drawn still fills the background.
  if (frame.request.examinesOnly) return {};
  if (!std::exchange(sequence.backgroundFilled, true)) fillBackground(frame);
  if (sequence.buffer.world || sequence.chainedSequence) disposeIntermediateBuffer(sequence);
  CodecDecompressParams params = destinationParams(frame);
  params.conditionFlags |= codecCondition::lastBand;
  if (frame.clip) {
    params.maskBits = &sequence.maskBits;
    params.clipRegion = sequence.last.clip.get();
  }
  return afterBand(runCodec(frame, params));
}

}  // namespace lumenfold
