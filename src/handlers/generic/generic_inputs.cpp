// The generic handler between tracks: what it takes from others, and what it sends them.
#include <lumenfold/tracks.h>

#include "handlers/generic/generic_handler.h"

namespace lumenfold {
namespace {

using Borrowers = std::shared_ptr<std::atomic<int>>;

// Runs when a consumer has finished with a sample. It touches the counter alone and never the
// handler, which may no longer exist. The release to the target is left to collectLoans.
void endLoan(ErrorCode, std::uint16_t flags, Word reference) {
  // The completion may be called for other stages too. Ending the loan at one of those would free
  // the reference while the last call is still to come.
  if (!(flags & completionFlag::dataDone)) return;
  // Takes over the heap copy made in sendToConsumers and deletes it on return, after the count has
  // gone down. A second call with dataDone would use freed memory.
  const std::unique_ptr<Borrowers> borrowers(fromWord<Borrowers*>(reference));
  --**borrowers;
}

}  // namespace

// ---- Taking ------------------------------------------------------------------------------------

std::int32_t GenericHandler::setInputMap(AtomContainer map) {
  // Kept for takeInput, which looks up in it what kind of value an input carries.
  inputMap_ = map;
  return unlessUnanswered(DerivedMediaSetInputMap(target_, map));
}

std::int32_t GenericHandler::getInputMatrix(std::int32_t* changeCount, TransformMatrix* matrix) {
  return overrides_.tellMatrix(matrix, changeCount);
}

void GenericHandler::sendMode() {
  // A copy, since the call below may come back to us and change what modeInForce refers to.
  const GraphicsMode mode = modeInForce();
  // Raised around the call, so that a mode which the target passes back is not stored as the
  // media's own.
  passingInputOn_ = true;
  MediaHandlerSetGraphicsMode(target_, mode.mode, &mode.opColor);
  passingInputOn_ = false;
}

void GenericHandler::sendBalance() {
  passingInputOn_ = true;
  // Without a balance from an input, the media's own is sent again; this is how referencesChanged
  // restores it.
  MediaHandlerSetBalance(target_, balances_.valueOr(balance_));
  passingInputOn_ = false;
}

// Null data withdraws what the input had set. It arrives when the sending track calls
// sendToConsumers(0).
std::int32_t GenericHandler::takeInput(std::int32_t input, const void* data, std::int32_t size) {
  const FourCharacterCode type = typeOfInput(inputMap_, input);
  switch (type) {
    case matrixInput:
      return overrides_.setMatrix(input, data, size, track_);
    case clipInput:
      return overrides_.setClip(input, data, size, track_);
    case gainInput:
    case balanceInput: {
      std::optional<std::int16_t> value;
      if (!readInput(data, size, value)) return parameterError;
      (type == gainInput ? gains_ : balances_).set(input, value);
      if (type == gainInput) return sendVolume();
      sendBalance();
      return noError;
    }
    case graphicsModeInput: {
      // Must be read before setMode, as modeInForce looks at the very overrides that setMode
      // changes. The geometry is marked only when the answer flips, not at every change of mode.
      const bool covered = modeInForce().covers();
      if (const ErrorCode error = overrides_.setMode(input, data, size)) return error;
      if (covered != modeInForce().covers()) markGeometryChanged(track_);
      sendMode();
      return noError;
    }
    case placementInput: {
      // A negative size would become a huge one in the cast to size_t. With null data the size
      // does not matter.
      if (data && size < 0) return parameterError;
      if (data)
        return giveAttachedHandle(handleOfBytes(
            {static_cast<const std::uint8_t*>(data), static_cast<std::size_t>(size)}));
      // The input has withdrawn its bytes, so the track's own attached handle comes back, or null
      // without a track.
      Handle attached = nullptr;
      if (track_) TrackCopyAttachedHandle(track_, &attached);
      return giveAttachedHandle(OwnedHandle(attached));
    }
    default:
      // Inputs of a kind not handled here are ignored and count as success.
      return noError;
  }
}

std::int32_t GenericHandler::setInputData(std::int32_t input, std::int32_t, Handle,
                                          const void* data, std::int32_t size,
                                          const CodecCompletionProc* completion, Word, Word) {
  // A pause skips takeInput, so the last value stays in force. The completion is served in either
  // case, also after an error, because the sender counts on it to end its loan.
  return inputDone(completion, isPauseOfInput(data) ? noError : takeInput(input, data, size));
}

std::int32_t GenericHandler::referencesChanged() {
  // Must come before findConsumers: the message goes to the list in consumers_, and the tracks
  // that have the samples are in the old one.
  takeBackLoans();
  if (!has(derivedHasNoConsumers)) consumers_ = findConsumers();
  // New consumers have received nothing, so even the same sample number has to be sent again.
  sentSample_ = 0;
  if (overrides_.clear(track_)) sendMode();
  // The exchange empties gains_ before sendVolume runs, so the volume is worked out without them.
  // Gains that came to unity changed nothing, and nothing is sent.
  if (std::exchange(gains_, {}).valueOr(unityGain) != unityGain) sendVolume();
  if (std::exchange(balances_, {})) sendBalance();
  return unlessUnanswered(DerivedMediaReferencesChanged(target_));
}

// ---- Sending -----------------------------------------------------------------------------------

std::int32_t GenericHandler::getSampleData(std::int32_t sample, const void** data,
                                           std::int32_t* size, std::int32_t* descriptionIndex) {
  SampleLocation location;
  HeldChunks::Hold chunk;
  if (const std::int32_t error = locateSample(target_, sample, location)) return error;
  // No schedule, so the bytes are there when load returns.
  if (const std::int32_t error = chunks_.load(location.place.chunk, nullptr, chunk)) return error;
  const std::uint8_t* bytes = chunk->bytesAt(location.offsetInChunk, location.size);
  // The sample table places the sample outside its chunk. Nothing is stored yet, so the hold ends
  // with this return.
  if (!bytes) return badMovieAtomError;
  // Only the chunk's last sample lets the cache drop it. With firstSample 10 and sampleCount 5,
  // sample 13 gives 4 < 5 and keeps it, sample 14 gives 5 < 5 and does not. The flag belongs to
  // the shared chunk, so the latest request decides.
  chunk->keepCached = sample - location.place.firstSample + 1 < location.place.sampleCount;
  sampleData_.emplace(sample, std::move(chunk));
  tell(data, bytes);
  tell(size, location.size);
  tell(descriptionIndex, location.place.descriptionIndex);
  return noError;
}

std::int32_t GenericHandler::releaseSampleData(std::int32_t sample) {
  // Erases one entry by iterator; erasing by number would end every hold on this sample. A number
  // that is not held is no error.
  if (const auto held = sampleData_.find(sample); held != sampleData_.end())
    sampleData_.erase(held);
  return noError;
}

void GenericHandler::collectLoans() {
  loans_.remove_if([&](const Loan& loan) {
    if (*loan.borrowers > 0) return false;
    // Asked through the target, as the sample was, so that a target with sample data of its own
    // also gets the release.
    DerivedMediaReleaseSampleData(target_, loan.sample);
    return true;
  });
}

/// Consumers that have borrowed nothing keep what they were told.
void GenericHandler::takeBackLoans() {
  if (std::ranges::any_of(loans_, [](const Loan& loan) { return *loan.borrowers > 0; }))
    sendToConsumers(0);
}

/// Sample 0 takes back what was sent.
std::int32_t GenericHandler::sendToConsumers(std::int32_t sample) {
  if (consumers_.empty() || sample == sentSample_) return noError;
  const void* data = nullptr;
  std::int32_t size = 0, descriptionIndex = 0;
  Handle description = nullptr;
  if (sample != 0) {
    // On failure sentSample_ is unchanged, so the next call with this sample tries again.
    if (const std::int32_t error =
            DerivedMediaGetSampleData(target_, sample, &data, &size, &descriptionIndex))
      return error;
    SampleTableGetDescription(target_, descriptionIndex, &description);
    // The count begins at zero and rises per delivery, so a loan that nobody takes can be
    // collected at once.
    loans_.push_back({sample, std::make_shared<std::atomic<int>>(0)});
  }
  // Set for all consumers together: one that refuses the sample does not get it again until
  // another has been sent.
  sentSample_ = sample;
  for (const Consumer& consumer : consumers_) {
    CodecCompletionProc completion = {};
    if (data) {
      // Counted before the call, because a consumer may finish with the data, and run endLoan,
      // before it returns.
      ++*loans_.back().borrowers;
      completion = {endLoan, toWord(new Borrowers(loans_.back().borrowers))};
    }
    const std::int32_t result =
        MediaHandlerSetInputData(consumer.handler, consumer.input, descriptionIndex, description,
                                 data, size, data ? &completion : nullptr, 0, 0);
    // Such a consumer never saw the request and will not run the completion. Without this the loan
    // would stay open for good. Other errors come from consumers that did, and the completion is
    // left to them.
    if (isUnanswered(result) || result == badInstanceResult) inputDone(&completion, result);
  }
  return noError;
}

}  // namespace lumenfold
