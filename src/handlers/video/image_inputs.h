// Images that other tracks send to a video track. They become secondary sources of its sequence,
// for a codec that combines them: one image at a time, or a queue of them with their times.
#pragma once

#include <lumenfold/image_codecs.h>
#include <lumenfold/image_sequences.h>
#include <lumenfold/sample_descriptions.h>

#include <array>

#include "handlers/track_inputs.h"
#include "imagecompression/owned.h"

namespace lumenfold {

inline bool isImageDescription(Handle description) {
  return handleHolds(description, 0, sizeof(ImageDescription));
}
inline ImageDescription** asImage(Handle description) {
  return reinterpret_cast<ImageDescription**>(description);
}
inline Rectangle imageBoundsOf(Handle description) {
  return {0, 0, (*asImage(description))->height, (*asImage(description))->width};
}

class ImageInput {
 public:
  explicit ImageInput(std::int32_t destination);
  ~ImageInput();
  ImageInput(const ImageInput&) = delete;

  /// With a new sequence, or with null when the old one is gone with its sources.
  void attachTo(ImageSequence);
  /// A sequence beside that one.
  ErrorCode lendTo(ImageSequence);
  /// Without a completion the data is copied.
  ErrorCode set(const InputImage&, const CodecCompletionProc*, Word convert, Word reference);
  ErrorCode enqueue(const InputImage&, const CodecCompletionProc*, TimeValue time,
                    TimeValue duration, Word convert, Word reference);
  void releasePassedImages(TimeValue movieTime, bool forward);
  void flush();

 private:
  ErrorCode describe(const InputImage&, Word convert, Word reference);
  ErrorCode giveToSource();
  ErrorCode giveTo(ImageSequence, SecondarySource*&);
  void releaseData();
  void releaseFirst(ErrorCode result);

  const std::int32_t destination_;
  ImageSequence sequence_ = nullptr;
  SecondarySource* source_ = nullptr;
  std::int32_t descriptionIndex_ = 0;
  OwnedHandle description_;
  Word convert_ = 0, convertReference_ = 0;

  const void* data_ = nullptr;
  std::int32_t size_ = 0;
  OwnedBlock copy_;
  CodecCompletionProc completion_ = {};

  QueueHeader pending_ = {}, free_ = {};
  std::array<QueuedInputImage, 30> elements_ = {};
};

}  // namespace lumenfold
