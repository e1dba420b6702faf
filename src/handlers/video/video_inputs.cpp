// The video handler between tracks: what it takes from others, and the frames that it sends them.
#include <lumenfold/regions.h>

#include "frame/math/rescaling.h"
#include "handlers/video/video_handler.h"

namespace lumenfold {

// ---- Taking ------------------------------------------------------------------------------------

std::int32_t VideoHandler::setInputMap(AtomContainer map) {
  flushSequence();
  inputMap_ = map;
  // The entries carry a destination read from the old map, so they can't outlive it. imageInput
  // makes them anew from the new map when data next arrives.
  imageInputs_.clear();
  // With the sample and the time unchanged, drawAt would otherwise take the picture in the port
  // for current.
  if (drawsByTime()) pictures_.outdated();
  return noError;
}

std::int32_t VideoHandler::getInputMatrix(std::int32_t* changeCount, TransformMatrix* matrix) {
  return overrides_.tellMatrix(matrix, changeCount);
}

// Only a clip set through an input is told; without one the caller's region stays untouched.
std::int32_t VideoHandler::getSourceRegion(ScanRegion** region, TimeValue) {
  if (!overrides_.clip) return parameterError;
  CopyRegion((*overrides_.clip).get(), region);
  return noError;
}

// Makes the entry on first use. Its destination is fixed then, 0 where the map names none, and
// holds until setInputMap clears the entries.
ImageInput& VideoHandler::imageInput(std::int32_t input) {
  const auto destination =
      static_cast<std::int32_t>(findInInputMap(inputMap_, input, "dtst"_4cc).value_or(0));
  const auto [place, isNew] = imageInputs_.try_emplace(input, destination);
  // An entry made while a sequence already exists has to join it here; a known one is left as it
  // is.
  if (isNew) place->second.attachTo(sequence_);
  return place->second;
}

std::int32_t VideoHandler::setInputData(std::int32_t input, std::int32_t descriptionIndex,
                                        Handle description, const void* data, std::int32_t size,
                                        const CodecCompletionProc* completion, Word convert,
                                        Word reference) {
  const FourCharacterCode type = typeOfInput(inputMap_, input);
  if (type == videoMediaType) {
    // One that feeds others sends them its own samples, and a flush would take those back.
    if (consumers_.empty()) {
      flushSequence();  // frames in flight may be reading the old data
      if (drawsByTime()) pictures_.outdated();
    }
    // The completion goes along with the image, while the other types are answered through
    // inputDone before this returns.
    return imageInput(input).set({descriptionIndex, description, data, size}, completion, convert,
                                 reference);
  }
  // From here on a pause counts as no data. Images have left above with their pointer unchanged.
  if (isPauseOfInput(data)) data = nullptr;
  if (type == matrixInput)
    return inputDone(completion, overrides_.setMatrix(input, data, size, track_));
  if (type == clipInput)
    return inputDone(completion, overrides_.setClip(input, data, size, track_));
  if (type != graphicsModeInput) return inputDone(completion, parameterError);
  // Has to be read before setMode replaces the mode, since modeChanged needs the earlier state.
  const bool wasOpaque = isOpaque();
  const ErrorCode error = overrides_.setMode(input, data, size);
  if (!error) modeChanged(wasOpaque);
  return inputDone(completion, error);
}

std::int32_t VideoHandler::queueInputFrame(std::int32_t input, std::int32_t descriptionIndex,
                                           Handle description, const void* data, std::int32_t size,
                                           const CodecCompletionProc* completion,
                                           const FrameTimeRecord* time, Word convert,
                                           Word reference) {
  if (typeOfInput(inputMap_, input) != videoMediaType) return badSelectorResult;
  if (!time) return parameterError;
  const auto inMovieScale = [&](std::int64_t value) {
    // From scale 600 to a movie scale of 1000, a start of 870 becomes 1450 and a duration of 30
    // becomes 50.
    return toTimeValue(rescale(value, time->scale, movieScale_));
  };
  // Backward, a frame is due at its end.
  const std::int64_t start = time->rate < 0 ? time->value - time->frameDuration : time->value;
  return imageInput(input).enqueue({descriptionIndex, description, data, size}, completion,
                                   inMovieScale(start), inMovieScale(time->frameDuration), convert,
                                   reference);
}

std::int32_t VideoHandler::flushInput(std::int32_t input) {
  // Looked up with find, as imageInput would create an entry just to flush it.
  const auto known = imageInputs_.find(input);
  if (known == imageInputs_.end()) return noError;
  // Frames in flight may still read this input's images, so the sequence is flushed before the
  // input.
  if (sequence_) FlushImageSequence(sequence_);
  known->second.flush();
  return noError;
}

// ---- Sending -----------------------------------------------------------------------------------

std::int32_t VideoHandler::referencesChanged() {
  flushSequence();
  // Must come before the exchange below: the withdrawal has to reach the old consumers, which are
  // then forgotten.
  withdrawFromConsumers();
  const bool hadConsumers = !std::exchange(consumers_, findConsumers()).empty();
  // The sequence survives only when there were no consumers and still are none. Going from one
  // consumer to another disposes of it too.
  if (hadConsumers || !consumers_.empty()) disposeSequence();
  const bool wasOpaque = isOpaque();
  if (overrides_.clear(track_)) modeChanged(wasOpaque);
  return noError;
}

/// A frame can wait for its time only with a lone consumer. Others get each frame when it is due.
std::int32_t VideoHandler::sendToConsumers(const InputImage& image, const FrameTimeRecord& time,
                                           const CodecCompletionProc* completion) {
  // Set before the outcome is known, so that even after a failed send withdrawFromConsumers takes
  // the frame back.
  consumersHaveFrame_ = true;
  if (completion) {
    // On this error scheduleFrames sets stalled_ and stops, which leaves the frame to an idle.
    if (consumers_.size() != 1) return cannotScheduleError;
    const std::int32_t result = MediaHandlerQueueInputFrame(
        consumers_[0].handler, consumers_[0].input, image.descriptionIndex, image.description,
        image.data, image.size, completion, &time, 0, 0);
    // A consumer that doesn't answer the queueing call is treated like one that can't schedule.
    return isUnanswered(result) ? cannotScheduleError : result;
  }
  flushSequence();  // the frames that wait would hide this one
  // Results are not looked at, so an error from one consumer doesn't keep the frame from the rest.
  for (const Consumer& consumer : consumers_)
    MediaHandlerSetInputData(consumer.handler, consumer.input, image.descriptionIndex,
                             image.description, image.data, image.size, nullptr, 0, 0);
  return noError;
}

void VideoHandler::withdrawFromConsumers() {
  // Idles outside the track's edits call this again and again; the flag lets only the first call
  // after a send through.
  if (!std::exchange(consumersHaveFrame_, false)) return;
  flushSequence();
  // Null data of size 0 takes the frame away. The consumers stay listed, so the next send reaches
  // them again.
  for (const Consumer& consumer : consumers_)
    MediaHandlerSetInputData(consumer.handler, consumer.input, 0, nullptr, nullptr, 0, nullptr, 0,
                             0);
}

}  // namespace lumenfold
