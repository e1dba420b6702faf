// Frames that finish after the call that began them: who is told, and how one waits for them.
//
// A frame that isn't scheduled has its caller's record in the sequence, and the codec gets the
// manager's. A scheduled one carries its caller's record through the codec's queue. When it goes
// through a buffer, it is queued twice: first with the chained codec, by its number on the codec
// clock and with the record; then with the sequence's own codec, at its time. That codec's report
// moves the clock on, and the chained codec draws the frame and reports it.
#pragma once

#include "imagecompression/sequences/sequence.h"

namespace lumenfold {

/// The manager's own record.
inline CodecCompletionProc defaultCompletionOf(Sequence& sequence) {
  return {DefaultSequenceCompletion, toWord(&sequence)};
}

/// Whether the caller lets the frame finish later, and the record that wants to hear of it.
bool allowsCompletion(const CodecCompletionProc* given);
CodecCompletionProc callerRecordOf(const CodecCompletionProc* given);
void tellCaller(const CodecCompletionProc* given, ErrorCode result);

/// From now on reports go to this record, each flag once.
void reportTo(Sequence& sequence, CodecCompletionProc caller);
/// Tells that record whatever it hasn't heard of the frame.
void finishReporting(Sequence& sequence, ErrorCode result);

/// While it lives, reports are counted but the caller isn't told.
class HeldReports {
 public:
  explicit HeldReports(Sequence& sequence);
  ~HeldReports();
  HeldReports(const HeldReports&) = delete;

 private:
  Sequence& sequence_;
};

/// Before a codec gets a frame that it will report; and when it has refused one without a report.
void expectReport(Sequence& sequence, bool scheduled);
void forgetReport(Sequence& sequence);

/// Around a request with which a codec may refuse or give back a frame.
class AskingCodec {
 public:
  explicit AskingCodec(Sequence& sequence);
  ~AskingCodec() { reports_.askingThread = 0; }
  AskingCodec(const AskingCodec&) = delete;

  bool refusalReported() const { return reports_.refusalReported; }

 private:
  FrameReports& reports_;
};

/// The time at which a chained sequence draws its next frame; false when it can have no clock.
bool queueOnCodecClock(Sequence& chain, FrameTimeRecord& time);
/// Takes that back for a frame that the chain has refused.
void unqueueFromCodecClock(Sequence& chain);
/// Takes the newest frame back from the chain, which reports it.
void withdrawNewestChainedFrame(Sequence& chain);

/// 0 for a key frame only.
constexpr std::uint8_t similarityByteOf(FixedPoint similarity) {
  return static_cast<std::uint8_t>(similarity == 0 ? 0 : std::clamp(similarity >> 16, 1, 255));
}
/// The size and similarity of a compressed frame go where its caller wants them.
void storeCompressionResults(Sequence& sequence);

ErrorCode flushSequence(Sequence& sequence);
/// Until the sequence's codec, and that of its chain, work on nothing.
void waitWhileBusy(Sequence& sequence);
/// Until no report is to come. Frames that wait for their time are flushed.
void finishFrames(Sequence& sequence);
/// A codec must not be closed under another thread that is flushing it.
void waitForFlushesElsewhere(Sequence& sequence);

}  // namespace lumenfold
