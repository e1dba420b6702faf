// Waiting for a sequence's codecs, and flushing them. A codec may flush from a thread of its own.

#include <lumenfold/os_utilities.h>
#include <lumenfold/platform/clock.h>

#include <thread>

#include "frame/operations.h"
#include "frame/threads/threads.h"
#include "imagecompression/registry/codec_choice.h"
#include "imagecompression/sequences/reports.h"

namespace lumenfold {
namespace {

thread_local int flushesOfThisThread = 0;

/// No lock keeps two flushes apart: a codec flushes while it holds its own, which would be a ring.
class FlushScope {
 public:
  explicit FlushScope(Sequence& sequence) : reports_(sequence.reports) {
    ++reports_.flushes;
    ++flushesOfThisThread;
  }
  ~FlushScope() {
    --flushesOfThisThread;
    --reports_.flushes;
  }
  FlushScope(const FlushScope&) = delete;

 private:
  FrameReports& reports_;
};

bool isHealthy(InstanceReference codec) { return TakeInstanceError(codec) == noError; }

std::int16_t sequenceBusy(Sequence& sequence) {
  if (sequence.reports.maybeBusy) {
    const InstanceReference codec = sequence.codecInstance;
    const ErrorCode answer = isHealthy(codec) ? errorOf(CodecBusy(codec, &sequence)) : noError;
    if (answer != 0 && !isUnanswered(answer)) return answer;
    sequence.reports.maybeBusy = false;
  }
  const SharedSequence chain = chainOf(sequence);
  return chain ? sequenceBusy(*chain) : std::int16_t{0};
}

/// A codec that never reports must not hang its caller.
void waitForReports(Sequence& sequence) {
  constexpr std::uint32_t longestWait = 181, turnsWithoutSleep = 100;
  FrameReports& reports = sequence.reports;
  if (!reports.outstanding) return;
  const std::uint32_t start = GetTickCount60();
  for (std::uint32_t turn = 0; reports.outstanding; ++turn) {
    if (GetTickCount60() - start >= longestWait) {
      const SequenceLock lock(sequenceMutex);
      reports.framesInFlight = 0;
      reports.outstanding = false;
      return;
    }
    sequenceBusy(sequence);  // some codecs get on only while they are asked
    if (turn < turnsWithoutSleep) {
      std::this_thread::yield();
    } else {
      platform::sleepOnClock(turn == turnsWithoutSleep ? 0 : 1);  // others first come to rest
    }
  }
}

void waitForSequenceCodec(InstanceReference codec, ImageSequence reference, bool forFrames) {
  if (codec != 0 && isHealthy(codec))
    while (errorOf(CodecBusy(codec, reference)) > 0) std::this_thread::yield();
  const SharedSequence sequence = findSequence(reference);
  if (sequence) forFrames ? finishFrames(*sequence) : waitWhileBusy(*sequence);
}

constexpr Implementation operations[] = {
    implements<SequenceBusy, onSequence<sequenceBusy>>(),
    implements<WaitForSequenceCodec, waitForSequenceCodec>(),
    implements<FlushImageSequence, onSequence<flushSequence>>(),
};
const OperationList waitingOperations{operations};

}  // namespace

ErrorCode flushSequence(Sequence& sequence) {
  FrameReports& reports = sequence.reports;
  if (!reports.outstanding) return noError;
  const FlushScope flushing(sequence);
  const InstanceReference codec = sequence.codecInstance;
  const ErrorCode error = isHealthy(codec) ? errorOf(CodecFlush(codec)) : noError;
  if (const SharedSequence chain = chainOf(sequence)) flushSequence(*chain);
  // A frame that a client is just handing over may have to wait for this very thread.
  if (!isInterruptThread()) waitForReports(sequence);
  const SequenceLock lock(sequenceMutex);
  if (!reports.outstanding) reports.framesCompleted = reports.framesRetired = reports.framesQueued;
  return error;
}

void waitWhileBusy(Sequence& sequence) {
  if (!sequence.reports.maybeBusy) return;
  while (sequenceBusy(sequence) > 0) std::this_thread::yield();
}

void finishFrames(Sequence& sequence) {
  if (sequence.reports.framesInFlight > 0) flushSequence(sequence);
  waitWhileBusy(sequence);
  waitForReports(sequence);
  if (sequence.chainedSequence) finishFrames(*sequence.chainedSequence);
}

void waitForFlushesElsewhere(Sequence& sequence) {
  while (sequence.reports.flushes > flushesOfThisThread) std::this_thread::yield();
}

}  // namespace lumenfold
