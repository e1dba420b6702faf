/*
 * Hands out a picture's bytes from a file or a loading procedure and keeps what it read ahead in a
 * buffer. open must come first, as it finds the length that later moves and reads are checked
 * against. A read takes buffered bytes first, then goes to the source, and refills the buffer
 * unless the reader seeks a lot. The source's position is therefore ahead of the reader by the
 * bytes still buffered.
 */
#include "imagecompression/pictures/picture_stream.h"

#include <algorithm>

namespace lumenfold {

ErrorCode PictureStream::open() {
  const ErrorCode error = file_ != 0
                              ? GetFileLength(file_, &length_)
                              : loading_.procedure(reinterpret_cast<const std::uint8_t**>(&length_),
                                                   0, loading_.refcon);
  if (error != noError) return error;
  return length_ < pictureFileHeaderSize ? parameterError : moveSourceTo(pictureFileHeaderSize);
}

bool PictureStream::makeBuffer(std::int32_t size) {
  buffer_ = newBlock(size);
  bufferSize_ = buffer_ ? size : 0;
  return buffer_ != nullptr;
}

ErrorCode PictureStream::moveSourceTo(std::int64_t position) {
  if (position < 0 || position > length_) return endOfFileError;
  position_ = static_cast<std::int32_t>(position);
  return file_ != 0 ? SetFilePosition(file_, fromStart, position_)
                    : loading_.procedure(nullptr, position_, loading_.refcon);
}

ErrorCode PictureStream::readSource(std::span<std::uint8_t> out) {
  auto count = static_cast<std::int32_t>(out.size());
  if (count > length_ - position_) return endOfFileError;
  const std::uint8_t* block = out.data();
  const ErrorCode error = file_ != 0 ? ReadFileRef(file_, &count, out.data())
                                     : loading_.procedure(&block, count, loading_.refcon);
  if (error == noError) position_ += count;
  return error;
}

/// A failure is left for the read that needs these bytes.
void PictureStream::readAhead() {
  const std::span ahead(buffer_.get(),
                        static_cast<std::size_t>(std::min(bufferSize_, length_ - position_)));
  if (ahead.empty()) return;
  if (readSource(ahead) == noError) {
    buffered_ = ahead;
  } else {
    // Part of the bytes may have been taken, so the source goes back to where position_ says.
    moveSourceTo(position_);
  }
}

bool PictureStream::seeksMuch() const {
  constexpr std::int64_t enoughToJudge = 10000;
  // With 8 reads, 3 seeks are too many; otherwise, past 10000 bytes asked for, more bytes thrown
  // away than asked for.
  return seeks_ > reads_ / 4 || (bytesAsked_ > enoughToJudge && bytesSkipped_ > bytesAsked_);
}

ErrorCode PictureStream::read(std::span<std::uint8_t> out) {
  ++reads_;
  bytesAsked_ += std::ssize(out);
  const std::size_t held = std::min(out.size(), buffered_.size());
  std::copy_n(buffered_.begin(), held, out.begin());
  buffered_ = buffered_.subspan(held);
  out = out.subspan(held);
  if (out.empty()) return noError;
  if (const ErrorCode error = readSource(out)) {
    for (std::size_t i = 0; i < out.size(); ++i) out[i] = i % 2 == 0 ? 0x00 : 0xFF;
    return error;
  }
  if (!seeksMuch()) readAhead();
  return noError;
}

ErrorCode PictureStream::skip(std::int32_t distance) {
  const auto held = std::ssize(std::exchange(buffered_, {}));
  ++seeks_;
  bytesSkipped_ += held;
  // With the source at 5000, 1000 bytes buffered and a distance of 200, the reader is at 4000 and
  // goes to 4200.
  return moveSourceTo(position_ - held + distance);
}

}  // namespace lumenfold
