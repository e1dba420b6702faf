// A frame from its call to its report.

#include "drawing/geometry/mapping.h"
#include "frame/operations.h"
#include "imagecompression/frames/frame.h"
#include "imagecompression/frames/intermediate_buffers.h"
#include "imagecompression/manager.h"
#include "imagecompression/registry/codec_choice.h"
#include "imagecompression/sequences/reports.h"
#include "imagecompression/sequences/screen_access.h"

namespace lumenfold {
namespace {

using namespace codecCondition;

// ---- What a frame borrows ----------------------------------------------------------------------

/// The frame's data in a form that the sequence's codec reads.
class TranscodedData {
 public:
  explicit TranscodedData(Sequence& sequence) : sequence_(sequence) {}
  // The finish comes before the disposal: the converted bytes go back to the transcoder here, so
  // no frame may still be in flight with them. Nothing happens when convert() has produced no
  // data.
  ~TranscodedData() {
    if (!converted_) return;
    finishFrames(sequence_);
    DisposeTranscodedData(sequence_.transcoder, converted_);
  }
  TranscodedData(const TranscodedData&) = delete;

  // Replaces the frame's data and size with the transcoder's output. A scheduled frame is refused,
  // since the converted bytes last only until run() returns. frame.data is overwritten even when
  // the call fails, so the caller has to stop on an error.
  ErrorCode convert(Frame& frame) {
    if (!sequence_.transcoder || frame.hasFlag(frameFlag::transferOnly)) return noError;
    if (frame.isScheduled()) return cannotScheduleError;
    const ErrorCode error = TranscodeImageData(sequence_.transcoder, frame.data, frame.dataSize,
                                               &converted_, &frame.dataSize);
    frame.data = static_cast<const std::uint8_t*>(converted_);
    return error;
  }

 private:
  Sequence& sequence_;
  // Owned by this object until the destructor hands it back; null means that there is nothing to
  // dispose of.
  void* converted_ = nullptr;
};

/// A description without a data size has the frame's meanwhile.
class LentDataSize {
 public:
  // Writes into the sequence's own description, and only when its size is 0 and no loading
  // procedure is set. A size that was already there stays untouched.
  explicit LentDataSize(const Frame& frame) : sequence_(frame.sequence) {
    ImageDescription& description = **sequence_.description;
    lent_ = description.dataSize == 0 && !sequence_.dataLoadingProc.procedure;
    if (lent_) description.dataSize = frame.dataSize;
  }
  ~LentDataSize() {
    if (lent_ && sequence_.description) (*sequence_.description)->dataSize = 0;
  }
  LentDataSize(const LentDataSize&) = delete;

 private:
  Sequence& sequence_;
  bool lent_;
};

// ---- What has changed --------------------------------------------------------------------------

bool areSamePixels(const BitmapRecord& a, const BitmapRecord& b) {
  // Compares only where the pixels lie. Format and colours may differ between two equal maps, so
  // noteDestinationChanges() tests them separately.
  return a.base == b.base && a.rowBytes == b.rowBytes && a.bounds == b.bounds;
}

// Adds to sequence.changes and clears nothing: the bits pile up until rememberFrame() resets them
// after a success. Pixels, seed and format are remembered at once, but the destination rectangle
// only after a frame that was drawn.
void noteDestinationChanges(Frame& frame) {
  Sequence& sequence = frame.sequence;
  LastFrame& last = sequence.last;
  const PixelMap& now = frame.destination.map();
  if (!areSamePixels(now, last.pixels) || sequence.destinationRect != last.destinationRect)
    sequence.changes |= newDestination | newClip;
  // Tables are compared by seed, so a different table with the same seed counts as no change.
  if (colorSeedOf(now.colorTable) != last.colorSeed) sequence.changes |= newColors;
  if (formatOf(now) != last.format) sequence.changes |= newFormat;
  last.pixels = now;
  last.colorSeed = colorSeedOf(now.colorTable);
  last.format = formatOf(now);
}

ErrorCode noteClipChange(Frame& frame) {
  Sequence& sequence = frame.sequence;
  OwnedRecord<ScanRegion>& last = sequence.last.clip;
  const bool both = frame.clip && last;
  // With two clips the regions decide; with none there is no change; with just one of them the
  // clip has appeared or vanished, and the code goes on.
  if (both ? RegionsEqual(frame.clip, last.get()) : !frame.clip && !last) return noError;
  // A clip that comes or goes changes everything, because wantsBuffer() depends on whether there
  // is one. If one clip merely replaces another, only a codec that clips by itself has to hear of
  // it.
  if (!both || sequence.answer.can(codecCan::clipByMaskBits | codecCan::clipByRegion))
    sequence.changes |= allChanged;
  sequence.maskBitsShowClip = false;
  sequence.buffer.aheadOfDestination = true;
  // The sequence keeps its own copy to compare with the next frame's clip. If the copy fails, last
  // is null, and the next frame that has a clip counts as changed again.
  last = frame.clip ? copyOfRecord(frame.clip) : nullptr;
  return frame.clip && !last ? memoryFullError : noError;
}

/// Of several screens the first one decides; the others get what its buffer holds.
ErrorCode noteChanges(Frame& frame) {
  Sequence& sequence = frame.sequence;
  if (!sequence.firstDevicePass) return noError;
  noteDestinationChanges(frame);
  ErrorCode error = noError;
  // Across several screens the clip isn't compared at all. A preflight is asked for instead,
  // unless a buffer exists and the codec needs it.
  if (!sequence.spansDevices) {
    error = noteClipChange(frame);
  } else if (!sequence.buffer.world || !sequence.answer.needsBuffer) {
    sequence.preflightPending = true;
  }
  // Frames in flight that were made for another part still have to learn of the change.
  if (sequence.changes == 0 || sequence.reports.framesInFlight == 0) rememberVisiblePart(sequence);
  return error;
}

// ---- The codec and its path --------------------------------------------------------------------

/// A codec that has failed at one frame gets the next one all the same.
ErrorCode keepOrChooseCodec(Frame& frame) {
  Sequence& sequence = frame.sequence;
  for (CodecChainEntry& entry : sequence.codecChain) entry.failed = false;
  ErrorCode error = noError;
  // A chain of one codec that is already in use needs no new choice; in every other case the
  // choice is made again for each frame.
  if (sequence.codecChain.size() != 1 || sequence.codecInstance == 0)
    frame.codec = chooseCodec(sequence, {}, error);
  if (error != noError) return error;
  // An entry with the instance that the sequence is using replaces the choice above. The test for
  // 0 keeps an entry without an instance from matching a sequence that has none.
  for (CodecChainEntry& entry : sequence.codecChain)
    if (entry.instance != 0 && entry.instance == sequence.codecInstance) frame.codec = &entry;
  // The exchange stores the new instance and yields the old one. If they differ, nothing that the
  // former codec answered holds any longer, so everything counts as changed and a preflight
  // follows.
  if (sequence.codecInstance.exchange(frame.codec->instance) != frame.codec->instance)
    sequence.changes |= allChanged;
  return noError;
}

// Goes by the last preflight's answer, so the result can be out of date once another preflight has
// run; drawWithPresentCodec() therefore looks at needsBuffer again.
bool wantsBuffer(const Frame& frame) {
  constexpr std::uint16_t asking = frameFlag::useBuffer | frameFlag::keepBuffer |
                                   frameFlag::decodeOnly | frameFlag::transferOnly;
  const Sequence& sequence = frame.sequence;
  const PreflightAnswer& answer = sequence.answer;
  if (answer.needsBuffer || answer.can(codecCan::wantBuffer) || frame.hasFlag(asking)) return true;
  if (frame.clip && !answer.can(codecCan::clipByMaskBits | codecCan::clipByRegion)) return true;
  // A codec that can't map colours gets a buffer exactly when the destination's table calls for
  // mapping.
  if (!answer.can(codecCan::mapColors))
    return needsColorMapping(sequence, frame.destination.map(), answer.chosenFormat);
  // For a codec that does map colours, a change of table still leads through a buffer, but only
  // one that exists already, and not for raw data or in a chained sequence.
  return sequence.codecType != rawCodecType && !sequence.parentSequence && sequence.buffer.world &&
         (sequence.changes & newColors);
}

// In a chained sequence the codec must also be able to drop a queued frame, not just to schedule
// one.
bool canSchedule(const Frame& frame) {
  return frame.sequence.answer.can(codecCan::schedule) &&
         (!frame.sequence.parentSequence ||
          CanDoRequest(frame.codec->instance, CodecDropQueuedFrame.selector) > 0);
}

/// Frames in flight were made for things as they were.
ErrorCode preflightIfNeeded(Frame& frame, bool needed) {
  Sequence& sequence = frame.sequence;
  if (!needed) return noError;
  sequence.preflightPending = true;
  sequence.backgroundFilled = sequence.maskBitsShowClip = false;
  // A stale buffer is one that may be kept: mustBeGivenUp() gives up a buffer without this mark.
  // Setting it here lets the coming preparation use the present buffer again.
  sequence.buffer.stale = sequence.buffer.aheadOfDestination = true;
  if (frame.hasFlag(frameFlag::transferOnly)) {
    // The buffer holds the colours that a destination of another format had use for, and what the
    // codec has turned itself, or blended, lies there as it was drawn then.
    const bool codecDrew =
        sequence.answer.can(codecCan::transform) || sequence.buffer.layout.codecBlends;
    // With only newMatrix set, a codec that neither turns nor blends leaves the mask at newFormat;
    // nothing matches and the buffer can still be transferred. Had the codec turned the image, the
    // same change would ask for a restart.
    const std::uint32_t outdating = newFormat | (codecDrew ? newMatrix : 0);
    return sequence.drewFrame && (sequence.changes & outdating) ? codecRestartError : noError;
  }
  if (sequence.reports.framesInFlight == 0) return preflight(frame);
  // No preflight may run while frames are in flight. The mark makes drawFrame() flush the sequence
  // once run() is over, and lets the refusal be reported.
  frame.result.flushed = true;
  return frameQueueError;
}

Attempt drawWithPresentCodec(Frame& frame) {
  Sequence& sequence = frame.sequence;
  if (frame.isScheduled() && !canSchedule(frame)) return {cannotScheduleError};
  // Both values are set to 0 as they are handed over, so a notice reaches the codec once.
  if (sequence.noticeValue != 0 || sequence.noticeRefcon != 0)
    CodecFrameNotice(frame.codec->instance, std::exchange(sequence.noticeValue, 0),
                     std::exchange(sequence.noticeRefcon, 0));
  // Frames in flight pin the path. If one of them went without a buffer and this frame wants one,
  // it has to wait with frameQueueError; the same holds the other way round.
  const bool buffered = wantsBuffer(frame);
  if (sequence.reports.framesInFlight > 0 && buffered != (sequence.buffer.world != nullptr))
    return {frameQueueError};
  if (buffered) return drawThroughBuffer(frame);
  // A codec that was last asked about the buffer must hear of the destination again.
  if (const ErrorCode error = preflightIfNeeded(frame, sequence.buffer.preflighted)) return {error};
  // The preflight just above may have changed the answer, so it is read afresh.
  if (sequence.answer.needsBuffer) return drawThroughBuffer(frame);
  if (prepareClipForCodec(frame)) return drawDirectly(frame);
  // If the clip can't be prepared, the buffer is the way out. A chained sequence fails instead,
  // and the failure counts as the codec's.
  return sequence.parentSequence ? Attempt{memoryFullError, true} : drawThroughBuffer(frame);
}

ErrorCode drawWithAnyCodec(Frame& frame) {
  Sequence& sequence = frame.sequence;
  if (const ErrorCode error = keepOrChooseCodec(frame)) return error;
  if (const ErrorCode error = noteChanges(frame)) return error;
  // preflightIfNeeded() has to see the changes of the first pass only; the later screens draw with
  // what that pass has settled.
  const bool changed = sequence.changes != 0 || sequence.preflightPending;
  if (const ErrorCode error = preflightIfNeeded(frame, changed && sequence.firstDevicePass))
    return error;
  while (true) {
    const Attempt attempt = drawWithPresentCodec(frame);
    // Another codec gets a try only if this one is at fault, nothing has been reported, the chain
    // offers more than one and no frame is in flight.
    if (!attempt.isCodecsFault || frame.result.reported || sequence.codecChain.size() <= 1 ||
        sequence.reports.framesInFlight > 0)
      return attempt.error;
    frame.codec->failed = true;
    // The preflight has to leave frame.codec at an entry that hasn't failed, or the loop ends. The
    // caller then gets the error of the drawing, not that of the preflight.
    if (preflightIfNeeded(frame, true) != noError || frame.codec->failed) return attempt.error;
  }
}

// ---- Beginning and end -------------------------------------------------------------------------

void settleEarlierFrames(Frame& frame) {
  Sequence& sequence = frame.sequence;
  // A scheduled frame may join others in flight. An immediate one waits until all earlier reports
  // are done: with two frames queued, both are finished first.
  if (sequence.reports.outstanding && !(frame.isScheduled() && sequence.reports.framesInFlight > 0))
    finishFrames(sequence);
}

void arrangeCompletion(Frame& frame) {
  Sequence& sequence = frame.sequence;
  const CodecCompletionProc* given = frame.request.operation.completion;
  if (!allowsCompletion(given)) return;
  const CodecCompletionProc caller = callerRecordOf(given);
  // A scheduled frame carries its caller's procedure itself, so that queued frames can each report
  // to their own. Otherwise the sequence holds the procedure and the frame gets the default one.
  const bool travels = frame.isScheduled() && caller.procedure;
  reportTo(sequence, travels ? CodecCompletionProc{} : caller);
  frame.completion = travels ? caller : defaultCompletionOf(sequence);
}

ErrorCode findFrameClip(Frame& frame) {
  Sequence& sequence = frame.sequence;
  // With a detour the destination rectangle is its own limit, and the bounds of the destination
  // map cut nothing off.
  const Rectangle& reach =
      sequence.detour.isTaken() ? sequence.destinationRect : frame.destination.map().bounds;
  return findClip(sequence.destinationRect, reach, {frame.request.clip}, sequence.frameClipRegion,
                  frame.clip);
}

ErrorCode run(Frame& frame) {
  Sequence& sequence = frame.sequence;
  settleEarlierFrames(frame);
  // Comes before the first return with an error, so that reportUnlessCodecDoes() knows whom to
  // tell of it.
  arrangeCompletion(frame);
  if (!sequence.ownedDescription) return parameterError;
  if (frame.isScheduled() && !frame.completion.procedure) return cannotScheduleError;
  if (imageManager.aborting) return codecCancelledError;
  if (isEmpty(sequence.sourceRect) || isEmpty(sequence.destinationRect)) return noError;
  // Composition mode is taken out and only the dither bit stays: composition with dithering
  // becomes ditherCopy, composition alone becomes 0.
  if ((sequence.transferMode & ~ditherCopy) == compositionMode) sequence.transferMode &= ditherCopy;
  TranscodedData transcoded(sequence);
  if (const ErrorCode error = transcoded.convert(frame)) return error;
  // Has to follow convert(), which may have changed frame.dataSize. Being declared later, it is
  // also undone before the converted data are released.
  const LentDataSize size(frame);
  std::optional<LockedPixels> matte;
  // frame.matte points to the map of this local lock, so it may be used only while run() is
  // active.
  if (sequence.maskPixMap) frame.matte = &matte.emplace(**sequence.maskPixMap).map();
  if (const ErrorCode error = findFrameClip(frame)) return error;
  return drawWithAnyCodec(frame);
}

void rememberFrame(Frame& frame) {
  Sequence& sequence = frame.sequence;
  const ErrorCode error = frame.result.error;
  // A frame that was turned away or aborted still passes on the codec's mark below, but leaves the
  // remembered state alone.
  if (error != noError && error != frameQueueError && error != codecAbortedError) return;
  if (sequence.answer.can(codecCan::markFrames)) frame.outFlags |= frameOutFlag::codecMarked;
  if (error != noError) return;
  // While a preflight is pending the changes stay noted, so that it still gets to see them.
  if (!sequence.preflightPending) sequence.changes = 0;
  sequence.last.hadMatte = sequence.maskPixMap != nullptr;
  if (frame.request.examinesOnly) return;
  sequence.last.destinationRect = sequence.destinationRect;
  sequence.drewFrame = true;
}

bool isAsynchronousThroughout(const Sequence& sequence) {
  // A single codec in the chain that works synchronously makes the answer false.
  for (const Sequence* each = &sequence; each; each = each->chainedSequence)
    if (!each->answer.can(codecCan::workAsynchronously)) return false;
  return true;
}

/// A caller whose frame isn't taken into a queue learns that from the result alone, and tries
/// again.
void reportUnlessCodecDoes(Frame& frame) {
  Sequence& sequence = frame.sequence;
  const FrameResult& result = frame.result;
  if (!frame.completion.procedure || frame.codecWillReport || result.reported) return;
  const bool notTaken = result.error == frameQueueError || result.error == codecAbortedError ||
                        result.error == cannotScheduleError;
  // A flushed refusal is reported all the same: frameQueueError from preflightIfNeeded() comes
  // with flushed set and goes on to the report below.
  if (notTaken && !result.flushed && isAsynchronousThroughout(sequence)) return;
  if (frame.isScheduled()) {
    tellCaller(frame.request.operation.completion, result.error);
  } else {
    finishReporting(sequence, result.error);
  }
}

ErrorCode drawSequenceFrame(Sequence& sequence, const PixelMap* destination, ScanRegion** clip,
                            const void* data, const CodecCompletionProc* completion,
                            const ProgressProcRecord* progress, std::uint16_t* outFlags,
                            const FrameTimeRecord* time, const VirtualStart* virtualStart) {
  if (!destination) return parameterError;
  const ImageOperation operation{completion, outFlags, progress, time, virtualStart};
  return drawFrame(sequence,
                   {*destination, clip, static_cast<const std::uint8_t*>(data), operation})
      .error;
}

constexpr Implementation operations[] = {
    implements<DrawSequenceFrame, onSequence<drawSequenceFrame>>(),
};
const OperationList frameEngineOperations{operations};

}  // namespace

// The flags reach the caller's variable before any report made here, so a completion procedure can
// read them. Flushing also precedes the report. For a scheduled frame of a chained sequence, both
// are left to the parent, which reads the returned result.
FrameResult drawFrame(Sequence& sequence, const FrameRequest& request) {
  const LockedPixels destination(request.destination);
  ProgressRelayScope progress(request.operation.progress,
                              sequence.callFlags & frameFlag::reportEveryProgress);
  Frame frame{sequence, request, destination, progress};
  frame.data = request.data;
  frame.dataSize = sequence.dataSize;
  frame.result.error = run(frame);
  rememberFrame(frame);
  if (request.operation.outFlags) *request.operation.outFlags = frame.outFlags;
  if (sequence.parentSequence && frame.isScheduled()) return frame.result;  // the parent goes on
  if (frame.result.flushed) flushSequence(sequence);
  reportUnlessCodecDoes(frame);
  return frame.result;
}

ErrorCode decodeBand(Frame& frame, CodecDecompressParams& params) {
  const AskingCodec asking(frame.sequence);
  const ErrorCode error = errorOf(CodecBandDecompress(frame.codec->instance, &params));
  if (params.codecReportByte) frame.outFlags |= frameOutFlag::codecReported;
  // Set only for a scheduled frame whose refusal was reported during the call. It keeps
  // drawWithAnyCodec() from trying another codec and reportUnlessCodecDoes() from reporting a
  // second time.
  frame.result.reported = error != noError && asking.refusalReported() && frame.isScheduled();
  return error;
}

}  // namespace lumenfold
