/*
 * Feeds the images sent to one input into a secondary source of an image sequence, which giveTo
 * makes when it is first needed. An image that comes before there is a sequence is kept, and
 * attachTo hands it over. Queued images use a fixed set of elements that move between the free and
 * the pending queue. Bytes are taken away from the source before their completion is called, since
 * the sender may reuse them from then on.
 */
#include "handlers/video/image_inputs.h"

namespace lumenfold {

ImageInput::ImageInput(std::int32_t destination) : destination_(destination) {
  InitQueueHeader(&pending_);
  InitQueueHeader(&free_);
  for (QueuedInputImage& element : elements_) EnqueueElement(&element, &free_);
}

ImageInput::~ImageInput() {
  flush();
  if (source_) DisposeSource(source_);
  releaseData();
  CloseQueueHeader(&pending_);
  CloseQueueHeader(&free_);
}

void ImageInput::attachTo(ImageSequence sequence) {
  sequence_ = sequence;
  source_ = nullptr;
  giveToSource();
}

ErrorCode ImageInput::describe(const InputImage& image, Word convert, Word reference) {
  convert_ = convert;
  convertReference_ = reference;
  if (description_ && image.descriptionIndex == descriptionIndex_) return noError;
  // A source is made from one description, so a new index ends it, and the next giveTo makes
  // another from the new copy.
  if (source_) DisposeSource(std::exchange(source_, nullptr));
  descriptionIndex_ = image.descriptionIndex;
  description_ = copyOfHandle(image.description);
  return description_ ? noError : image.description ? memoryFullError : noDescriptionError;
}

ErrorCode ImageInput::giveTo(ImageSequence sequence, SecondarySource*& source) {
  if (!sequence || !description_) return noError;
  if (!source)
    if (const ErrorCode error = SequenceNewSource(
            sequence, &source, videoMediaType, destination_, asImage(description_),
            fromWord<SourceConvertProc>(convert_), convertReference_))
      return error;
  // Images in the queue go before a single one that set has stored.
  return pending_.first ? SourceAttachInput(source, &pending_)
                        : SourceSetData(source, data_, size_);
}

ErrorCode ImageInput::giveToSource() { return giveTo(sequence_, source_); }

ErrorCode ImageInput::lendTo(ImageSequence sequence) {
  // Starts null on each call, so the other sequence gets a new source and source_ stays with this
  // input's own sequence.
  SecondarySource* itsOwn = nullptr;
  return giveTo(sequence, itsOwn);
}

void ImageInput::releaseData() {
  data_ = nullptr;
  size_ = 0;
  // Taken out before the call, so that a second release can't report the same image again.
  const CodecCompletionProc completion = std::exchange(completion_, {});
  inputDone(&completion, noError);
}

ErrorCode ImageInput::set(const InputImage& image, const CodecCompletionProc* completion,
                          Word convert, Word reference) {
  if (source_) SourceSetData(source_, nullptr, 0);
  releaseData();
  const bool hasData = image.data && !isPauseOfInput(image.data);
  const ErrorCode error = !hasData         ? noError
                          : image.size < 0 ? parameterError
                                           : describe(image, convert, reference);
  if (error || !hasData) return static_cast<ErrorCode>(inputDone(completion, error));
  if (completion) {
    data_ = image.data;
    completion_ = *completion;
  } else {
    if (!makeRoom(copy_, image.size)) return memoryFullError;
    std::copy_n(static_cast<const std::uint8_t*>(image.data), image.size, copy_.get());
    data_ = copy_.get();
  }
  size_ = image.size;
  return giveToSource();
}

ErrorCode ImageInput::enqueue(const InputImage& image, const CodecCompletionProc* completion,
                              TimeValue time, TimeValue duration, Word convert, Word reference) {
  if (source_ && data_) SourceSetData(source_, nullptr, 0);
  releaseData();
  auto* element = static_cast<QueuedInputImage*>(free_.first);
  // An error here or from describe leaves the image with the caller, and its completion isn't
  // called.
  if (!element) return frameQueueError;
  if (const ErrorCode error = describe(image, convert, reference)) return error;
  DequeueElement(element, &free_);
  *element = {{}, image, 0, time, duration, completion ? *completion : CodecCompletionProc{}};
  EnqueueElement(element, &pending_);
  giveToSource();  // the image is taken whatever the sequence says: its completion will come
  return noError;
}

void ImageInput::releaseFirst(ErrorCode result) {
  auto* element = static_cast<QueuedInputImage*>(pending_.first);
  DequeueElement(element, &pending_);
  inputDone(&element->completion, result);
  EnqueueElement(element, &free_);
}

void ImageInput::releasePassedImages(TimeValue movieTime, bool forward) {
  while (const auto* first = static_cast<const QueuedInputImage*>(pending_.first)) {
    // Forward, an image at 100 that lasts 20 has passed at 121, but not yet at 120. Backward it
    // has passed at 99. The sum is made in 64 bits, so a late time can't overflow.
    const bool hasPassed =
        forward ? std::int64_t{first->time} + first->duration < movieTime : first->time > movieTime;
    // The first image that must stay ends the loop, so images leave in queue order.
    if (first->useCount != 0 || !hasPassed) break;
    releaseFirst(noError);
  }
}

void ImageInput::flush() {
  if (!pending_.first) return;
  if (source_) SourceAttachInput(source_, nullptr);
  while (pending_.first) releaseFirst(frameWithdrawnError);
}

}  // namespace lumenfold
