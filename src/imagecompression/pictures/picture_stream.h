// The bytes of a picture file, from the disk or from a client's procedure, read ahead while the
// player takes them in order.
#pragma once

#include <lumenfold/picture_compression.h>

#include <span>

#include "imagecompression/owned.h"

namespace lumenfold {

class PictureStream {
 public:
  explicit PictureStream(FileReference file) : file_(file) {}
  explicit PictureStream(const DataLoadingProcRecord& loading) : loading_(loading) {}

  /// Finds the length and goes to the picture's first byte.
  ErrorCode open();
  /// Until then nothing is read ahead.
  bool makeBuffer(std::int32_t size);

  /// What can't be read is filled with the opcode that ends a picture.
  ErrorCode read(std::span<std::uint8_t> out);
  /// Forwards or backwards, without reading.
  ErrorCode skip(std::int32_t distance);

  // Of the whole file
  std::int32_t position() const { return position_; }
  std::int32_t length() const { return length_; }

 private:
  ErrorCode moveSourceTo(std::int64_t position);
  ErrorCode readSource(std::span<std::uint8_t> out);
  void readAhead();
  bool seeksMuch() const;

  FileReference file_ = 0;
  DataLoadingProcRecord loading_{};
  std::int32_t position_ = 0, length_ = 0;
  OwnedBlock buffer_;
  std::int32_t bufferSize_ = 0;
  std::span<std::uint8_t> buffered_;
  std::int64_t reads_ = 0, seeks_ = 0, bytesAsked_ = 0, bytesSkipped_ = 0;
};

}  // namespace lumenfold
