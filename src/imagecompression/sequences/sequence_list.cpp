// Sequences come and go. A reference is believed only while it is in the list.

#include <lumenfold/time_bases.h>

#include <unordered_map>

#include "frame/operations.h"
#include "imagecompression/frames/intermediate_buffers.h"
#include "imagecompression/manager.h"
#include "imagecompression/sequences/reports.h"
#include "imagecompression/transfers/transfers.h"

namespace lumenfold {
namespace {

// The key is the bare address that clients hold, the value a share in the record. Erasing an entry
// ends the reference at once, while the record lives on until the last share is dropped.
std::unordered_map<ImageSequence, SharedSequence> liveSequences;  // under sequenceMutex

// The lock parameter makes callers show that they hold sequenceMutex. The reference is only looked
// up, not followed, so null or a dangling pointer simply isn't found.
SharedSequence findLocked(const SequenceLock&, ImageSequence reference) {
  const auto found = liveSequences.find(reference);
  return found != liveSequences.end() ? found->second : nullptr;
}

void list(const SharedSequence& sequence) {
  const SequenceLock lock(sequenceMutex);
  liveSequences.emplace(sequence.get(), sequence);
}

/// False when somebody else has been quicker.
bool unlist(Sequence& sequence) {
  // Unlinking from the parent and leaving the list happen under one lock, so no thread sees a
  // parent that names an unlisted chain through this link. The parent is looked up first because
  // it may be gone, and its link is cleared only if it still names this sequence.
  const SequenceLock lock(sequenceMutex);
  const SharedSequence parent = findLocked(lock, sequence.parentSequence);
  if (parent && parent->chainedSequence == &sequence) {
    parent->chainedSequence = nullptr;
    parent->buffer.stale = true;
  }
  // Erase counts 1 for the first caller and 0 for a later one, so a single thread goes on to
  // release the resources.
  return liveSequences.erase(&sequence) != 0;
}

bool isListEmpty() {
  const SequenceLock lock(sequenceMutex);
  return liveSequences.empty();
}

/// Now, and not with the record: that may stay a little longer in the hands of another thread.
void releaseResources(Sequence& sequence) {
  disposeSources(sequence);
  closeCodecChain(sequence);
  if (sequence.scheduleTimeBase) TimeBaseDispose(sequence.scheduleTimeBase);
  if (sequence.scheduleClock) CloseComponentInstance(sequence.scheduleClock);
  if (sequence.transcoder) EndImageTranscoder(std::exchange(sequence.transcoder, nullptr));
  // Null when there is no display sequence; disposeSequence then finds nothing and returns.
  disposeSequence(sequence.compression.displaySequence);
  releaseMaskBand(sequence.maskBits);
  sequence.compression.ownedColorTable.reset();
  sequence.compression.previousFrameBuffer.reset();
  sequence.compression.previousFrameView.reset();
  sequence.standIn.reset();
  sequence.last.clip.reset();
  sequence.deviceClipRegion.reset();
  sequence.frameClipRegion.reset();
  sequence.ownedDescription.reset();
  // A decompressor's description is the owned one just freed; a compressor's belongs to the caller
  // and is only forgotten.
  sequence.description = nullptr;
}

ImageSequence newImageSequence(FourCharacterCode codecType) { return newSequence(codecType).get(); }

ErrorCode initSequenceRecord(SequenceRecordStorage* storage) {
  static_assert(sizeof(Sequence) <= sizeof *storage && alignof(Sequence) <= 16);
  // Constructing over a record that is still listed would overwrite a live sequence, so such
  // storage is refused.
  if (!storage || findSequence(reinterpret_cast<ImageSequence>(storage))) return parameterError;
  // The storage is the caller's, so the deleter runs the destructor and frees nothing. The memory
  // must last until the last share is gone, which can be after the sequence has left the list.
  list(SharedSequence(new (storage) Sequence, [](Sequence* record) { record->~Sequence(); }));
  return noError;
}

ErrorCode destroyImageSequence(Sequence& sequence) {
  disposeSequence(&sequence);
  return noError;
}

ErrorCode sequenceRelation(ImageSequence reference, ImageSequence* out, std::int32_t relative) {
  SharedSequence sequence = findSequence(reference);
  if (!sequence || !out) return parameterError;
  // Only the two low bits count, so 6 is taken as 2. A sequence without a parent or chain gives
  // null in out, still with noError.
  switch (static_cast<SequenceRelative>(relative & 3)) {
    case outermostSequence:
      sequence = outermostOf(sequence);
      break;
    case parentOfSequence:
      sequence = parentOf(*sequence);
      break;
    case chainedToSequence:
      sequence = chainOf(*sequence);
      break;
    case innermostSequence:
      while (const SharedSequence chain = chainOf(*sequence)) sequence = chain;
  }
  *out = sequence.get();
  return noError;
}

constexpr Implementation operations[] = {
    implements<NewImageSequence, newImageSequence>(),
    implements<InitSequenceRecord, initSequenceRecord>(),
    implements<DisposeImageSequence, onSequence<destroyImageSequence>>(),
    implements<DestroyImageSequence, onSequence<destroyImageSequence>>(),
    implements<ReleaseSequenceResources, disposeSequence>(),
    implements<SequenceRelation, sequenceRelation>(),
};
const OperationList sequenceListOperations{operations};

}  // namespace

SharedSequence findSequence(ImageSequence reference) {
  // The temporary lock lasts until the end of the full expression, so the share is copied before
  // another thread can erase the entry.
  return findLocked(SequenceLock(sequenceMutex), reference);
}

SharedSequence parentOf(const Sequence& sequence) {
  const SequenceLock lock(sequenceMutex);
  return sequence.parentSequence ? findLocked(lock, sequence.parentSequence) : nullptr;
}

SharedSequence chainOf(const Sequence& sequence) {
  const SequenceLock lock(sequenceMutex);
  return sequence.chainedSequence ? findLocked(lock, sequence.chainedSequence) : nullptr;
}

// Each step takes and drops the lock by itself, and the share in hand keeps the present record
// alive between steps.
SharedSequence outermostOf(SharedSequence sequence) {
  while (const SharedSequence parent = parentOf(*sequence)) sequence = parent;
  return sequence;
}

// A snapshot: callers can dispose of sequences while they walk it, as the shares keep the records
// and the map isn't being iterated.
std::vector<SharedSequence> allSequences() {
  const SequenceLock lock(sequenceMutex);
  std::vector<SharedSequence> all;
  for (const auto& each : liveSequences) all.push_back(each.second);
  return all;
}

SharedSequence newSequence(FourCharacterCode codecType) {
  const auto sequence = std::make_shared<Sequence>();
  sequence->codecType = codecType;
  // The record's own default is true, which initSequenceRecord leaves as it is. Set before
  // listing, when no other thread can find the sequence yet.
  sequence->generousBuffers = false;
  list(sequence);
  return sequence;
}

// Frames, codec memory and the buffer are dealt with while the reference can still be found. Once
// unlisted, the sequence can't be looked up any more; flushes still running elsewhere are waited
// for, and only then do the codecs and other resources go. The local share keeps the record alive
// to the end.
void disposeSequence(ImageSequence reference) {
  const SharedSequence sequence = findSequence(reference);
  if (!sequence) return;
  finishFrames(*sequence);
  returnCodecMemory(*sequence);
  disposeIntermediateBuffer(*sequence);
  if (!unlist(*sequence)) return;
  waitForFlushesElsewhere(*sequence);
  releaseResources(*sequence);
  if (isListEmpty()) closeSharedRawCodec();
}

// Each pass takes a fresh snapshot, since the first may already have disposed of chained
// sequences. The snapshots are dropped before the return, so this function keeps no share in a
// record within the range.
void disposeSequencesIn(MemoryRange range) {
  // Outermost ones first: they take their chains, and the codecs that made their buffers, along.
  for (const bool chained : {false, true})
    for (const SharedSequence& each : allSequences())
      if (range.contains(each.get()) && (each->parentSequence != nullptr) == chained)
        disposeSequence(each.get());
}

}  // namespace lumenfold
