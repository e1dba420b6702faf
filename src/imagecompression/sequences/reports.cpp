// What a codec's report does. It may come from any thread.

#include "imagecompression/sequences/reports.h"

#include <lumenfold/time_bases.h>

#include "frame/operations.h"
#include "frame/threads/threads.h"
#include "imagecompression/sequences/screen_access.h"

namespace lumenfold {
namespace {

using namespace completionFlag;

// ---- The codec clock of a chain ----------------------------------------------------------------

bool makeCodecClock(Sequence& chain) {
  const InstanceReference clock = OpenFirstMatchingInstance(clockComponentType, codecClockSubtype);
  const TimeBase base = clock ? TimeBaseNew() : nullptr;
  if (!base) {
    if (clock) CloseComponentInstance(clock);
    return false;
  }
  const ScaledTime zero{0, 1, nullptr}, never{INT32_MAX, 1, nullptr};
  TimeBaseSetClock(base, clock, nullptr);
  TimeBaseSetStartTime(base, &zero);
  TimeBaseSetStopTime(base, &never);
  TimeBaseSetTime(base, &zero);
  // The base runs at rate 1, but its clock stands still, so time moves only when
  // `advanceCodecClock` sets it.
  TimeBaseSetRate(base, fixedOne);
  // Both fields appear together, and only once the base is set up, for readers that hold this
  // lock.
  const SequenceLock lock(sequenceMutex);
  chain.scheduleTimeBase = base;
  chain.scheduleClock = clock;
  return true;
}

/// The clock fires at the exact time only. So it is set to each number once, and not before the
/// chain is through with the frame before.
void advanceCodecClock(Sequence& chain) {
  FrameReports& reports = chain.reports;
  ScaledTime time{.scale = 1};
  InstanceReference clock = 0;
  {
    const SequenceLock lock(sequenceMutex);
    const std::int32_t next = reports.framesRetired + 1;
    // The next frame must lie in the buffer and must not have been on the clock before. With 2
    // retired, 3 completed and 2 on the clock, the clock goes to 3; a second call finds 3 there
    // and returns. During a flush it stays where it is.
    if (next > reports.framesCompleted || next <= reports.frameOnClock || reports.flushes > 0)
      return;
    // Noted under the lock, so that of two threads only one sets the clock to this number.
    time.value = reports.frameOnClock = next;
    time.base = chain.scheduleTimeBase;
    clock = chain.scheduleClock;
  }
  // Setting the clock runs the time callbacks within this call, and they may lead to drawing and
  // new reports. So the lock is released first.
  CodecClockSetTime.callUnlocked(clock, &time);
}

void retireFrame(Sequence& chain) {
  const SequenceLock lock(sequenceMutex);
  // Never beyond what was queued, so an extra report can't put the count ahead of the frame
  // numbers.
  if (chain.reports.framesRetired < chain.reports.framesQueued) ++chain.reports.framesRetired;
}

/// The parent's codec is through with a frame that the chain waits for.
void passToChain(Sequence& chain, ErrorCode result, std::uint16_t flags) {
  // The buffer holds no good picture for this frame, so the chain's codec drops its oldest one.
  // The drop is reported without an error of its own, and `takeAndTell` fills in `dropResult`,
  // which therefore has to be set around the call.
  if (result != noError || flags & dropped) {
    chain.reports.dropResult = result;
    CodecDropQueuedFrame.callUnlocked(chain.codecInstance, dropOldestFrame);
    chain.reports.dropResult = noError;
  }
  {
    const SequenceLock lock(sequenceMutex);
    // A dropped frame counts too, or the numbers of all later frames would lag behind the clock.
    if (chain.reports.framesCompleted < chain.reports.framesQueued) ++chain.reports.framesCompleted;
  }
  advanceCodecClock(chain);
}

// ---- Counting and telling ----------------------------------------------------------------------

void countReport(FrameReports& reports) {
  if (reports.framesInFlight > 0) --reports.framesInFlight;
  // With two frames in flight the first report leaves one and the sequence stays busy. An
  // unscheduled frame isn't counted in flight, so with nothing else queued its first report ends
  // the wait.
  if (reports.framesInFlight == 0) reports.outstanding = reports.maybeBusy = false;
}

/// The flags for the caller; none when it knows all that this report says.
std::uint16_t takeNews(FrameReports& reports, std::uint16_t flags) {
  // A drawn frame is finished altogether. If the caller has heard `dataDone` before, only the rest
  // is news.
  const std::uint16_t news = (flags & drawn ? finished : flags & dataDone) & ~reports.told;
  // `told` stays as it is when nobody can be told, so `finishReporting` can still deliver the news
  // later.
  if (news == 0 || reports.heldBack || !reports.caller.procedure) return 0;
  reports.told |= news;
  return (flags & ~finished) | news;
}

bool storesResultsNow(Sequence& sequence) {
  const SequenceLock lock(sequenceMutex);
  return sequence.compresses && sequence.reports.outstanding && !sequence.reports.heldBack;
}

void noteReport(Sequence& sequence, ErrorCode result, std::uint16_t flags) {
  // Comes before the counting below, which clears `outstanding`: a waiting thread could otherwise
  // go on before size and similarity are stored.
  if (result == noError && (flags & drawn) && storesResultsNow(sequence))
    storeCompressionResults(sequence);
  FrameReports& reports = sequence.reports;
  CodecCompletionProc caller;
  std::uint16_t news;
  {
    const SequenceLock lock(sequenceMutex);
    if ((flags & drawn) && reports.outstanding) countReport(reports);
    if (flags & screenMissed) {
      reports.screenLost = true;
      // Only the sequence at the top asks its codec to abort. `signalCodecCompletion` hands that
      // on.
      if (!sequence.parentSequence) reports.abortRequested = true;
    }
    caller = reports.caller;
    news = takeNews(reports, flags);
  }
  // The caller's procedure may call back into the library, so it runs on copies and without the
  // lock.
  if (news != 0) caller.procedure(result, news, caller.refcon);
}

/// Answers whether the sequence's own clock may have to move on.
bool takeReport(const SharedSequence& sequence, ErrorCode result, std::uint16_t flags) {
  // An error reported on the very thread that is asking the codec is a refusal or a withdrawal.
  // Whoever asked takes the frame's number back, so it must not be retired as well.
  const bool refused = result != noError && sequence->reports.askingThread == currentThreadId();
  if (refused) sequence->reports.refusalReported = true;
  const bool retires = (flags & drawn) && !refused;
  if (retires) retireFrame(*sequence);
  // While the chain has frames in flight, this report only says that the buffer is filled. It goes
  // to the chain and not to the caller, who hears when the chain has drawn the frame.
  if (const SharedSequence chain = chainOf(*sequence); chain && chain->reports.framesInFlight > 0) {
    // A frame withdrawn by a flush isn't passed on, so the chain's codec isn't asked to drop it
    // from here.
    const bool flushed = result == frameWithdrawnError && sequence->reports.flushes > 0;
    if (retires && !flushed) passToChain(*chain, result, flags);
    return retires;
  }
  noteReport(*sequence, result, flags);
  // Without such a chain the report counts for this sequence and for each one above it.
  for (SharedSequence above = parentOf(*sequence); above; above = parentOf(*above))
    noteReport(*above, result, flags | passedUp);
  return retires;
}

void takeAndTell(ImageSequence reference, ErrorCode result, std::uint16_t flags,
                 CodecCompletionProc caller) {
  // Done by reference and before the lookup, so the access ends even if the sequence is no longer
  // found.
  if (flags & endScreenAccess) endSequenceAccess(reference);
  const SharedSequence sequence = findSequence(reference);
  if (sequence && flags & dropped && result == noError) result = sequence->reports.dropResult;
  const bool retired = sequence && takeReport(sequence, result, flags);
  const bool chained = sequence && parentOf(*sequence);
  // The manager's own procedure leads back into this function, so calling it would handle the
  // report twice.
  if (caller.procedure && caller.procedure != DefaultSequenceCompletion)
    caller.procedure(result, chained ? flags | fromChain : flags, caller.refcon);
  // Last, because moving the clock can draw the next frame, and the caller should hear of this one
  // first.
  if (retired && chained) advanceCodecClock(*sequence);
}

void defaultSequenceCompletion(ErrorCode result, std::uint16_t flags, Word sequence) {
  takeAndTell(fromWord<ImageSequence>(sequence), result, flags, {});
}

ErrorCode signalCodecCompletion(ImageSequence reference, ErrorCode result, std::uint16_t flags,
                                const CodecCompletionProc* record) {
  takeAndTell(reference, result, flags, callerRecordOf(record));
  // Looked up again, because the caller's procedure may have ended the sequence.
  const SharedSequence sequence = findSequence(reference);
  if (!sequence) return noError;
  const SequenceLock lock(sequenceMutex);
  // The exchange clears the request, so one lost screen aborts once.
  return std::exchange(sequence->reports.abortRequested, false) ? sequenceAbortedError : noError;
}

constexpr Implementation operations[] = {
    implements<DefaultSequenceCompletion, defaultSequenceCompletion>(),
    implements<SignalCodecCompletion, signalCodecCompletion>(),
    implements<ReportCodecCompletion, signalCodecCompletion>(),
};
const OperationList reportOperations{operations};

}  // namespace

bool allowsCompletion(const CodecCompletionProc* given) {
  return given == unreportedCompletion() || (given && given->procedure);
}

CodecCompletionProc callerRecordOf(const CodecCompletionProc* given) {
  // A procedure of -1 also means that nobody wants to hear, and must not be called.
  const bool nobody = !given || given == unreportedCompletion() || toWord(given->procedure) == -1;
  return nobody ? CodecCompletionProc{} : *given;
}

void tellCaller(const CodecCompletionProc* given, ErrorCode result) {
  if (const CodecCompletionProc caller = callerRecordOf(given); caller.procedure)
    caller.procedure(result, finished, caller.refcon);
}

void reportTo(Sequence& sequence, CodecCompletionProc caller) {
  const SequenceLock lock(sequenceMutex);
  sequence.reports.caller = caller;
  // A new frame begins with nothing told; flags left from the last one would silence its reports.
  sequence.reports.told = 0;
}

void finishReporting(Sequence& sequence, ErrorCode result) {
  noteReport(sequence, result, finished);
}

HeldReports::HeldReports(Sequence& sequence) : sequence_(sequence) {
  const SequenceLock lock(sequenceMutex);
  // A plain flag and not a count: an inner scope on the same sequence would let reports through
  // when it ends.
  sequence_.reports.heldBack = true;
}

HeldReports::~HeldReports() {
  const SequenceLock lock(sequenceMutex);
  sequence_.reports.heldBack = false;
}

void expectReport(Sequence& sequence, bool scheduled) {
  const SequenceLock lock(sequenceMutex);
  if (scheduled) ++sequence.reports.framesInFlight;
  // Set before the codec is asked, since its report may come from another thread before the
  // request returns.
  sequence.reports.outstanding = sequence.reports.maybeBusy = true;
}

void forgetReport(Sequence& sequence) {
  const SequenceLock lock(sequenceMutex);
  // Counts as a report would, so a refused frame leaves no one waiting.
  countReport(sequence.reports);
}

AskingCodec::AskingCodec(Sequence& sequence) : reports_(sequence.reports) {
  reports_.refusalReported = false;
  // `takeReport` compares this with its own thread, so a failure that another thread reports
  // meanwhile isn't taken for a refusal.
  reports_.askingThread = currentThreadId();
}

bool queueOnCodecClock(Sequence& chain, FrameTimeRecord& time) {
  if (!chain.scheduleTimeBase && !makeCodecClock(chain)) return false;
  const SequenceLock lock(sequenceMutex);
  // The frame's number is its time at scale 1. The first is 1, so a new clock, which stands at 0,
  // draws nothing yet.
  time = {.value = ++chain.reports.framesQueued,
          .scale = 1,
          .base = chain.scheduleTimeBase,
          .frameDuration = 1,
          .rate = fixedOne};
  return true;
}

void unqueueFromCodecClock(Sequence& chain) {
  const SequenceLock lock(sequenceMutex);
  FrameReports& reports = chain.reports;
  // With 5 queued and 3 completed this gives 4. With 5 completed it stays 5, since a number that
  // has been passed on can't be used again.
  reports.framesQueued = std::max(reports.framesQueued - 1, reports.framesCompleted);
}

void withdrawNewestChainedFrame(Sequence& chain) {
  {
    // The codec reports the withdrawn frame during this call. Marked as a refusal, it isn't
    // retired, and its number is given back below.
    const AskingCodec asking(chain);
    CodecDropQueuedFrame(chain.codecInstance, withdrawNewestFrame);
  }
  unqueueFromCodecClock(chain);
  // The same frame may be queued further down, so each chain below gives up its newest one too.
  if (chain.chainedSequence) withdrawNewestChainedFrame(*chain.chainedSequence);
}

void storeCompressionResults(Sequence& sequence) {
  CompressionState& state = sequence.compression;
  // The pointers are cleared as they are used, so a second call writes nothing to a caller whose
  // variables may be gone. The size moves out of the description, which is left at 0.
  if (std::int32_t* size = std::exchange(state.sizeOut, nullptr)) {
    *size = (*sequence.description)->dataSize;
    (*sequence.description)->dataSize = 0;
  }
  if (std::uint8_t* similarity = std::exchange(state.similarityOut, nullptr))
    *similarity = similarityByteOf(state.params.similarity);
}

}  // namespace lumenfold
