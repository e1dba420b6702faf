/*
 * Serves compressed data through a block that holds one stretch of it at a time. Calls to
 * loadThrough with a pointer go to load, which slides the block when it lacks some of the bytes;
 * those without one only note a position for the next load. start has to run first to fill the
 * block.
 */
#include "imagecompression/data_window.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace lumenfold {

ErrorCode DataWindow::start() {
  start_ = end_ = position_ = 0;
  moved_ = false;
  return block_ ? slideToPosition() : memoryFullError;
}

ErrorCode DataWindow::loadThrough(const std::uint8_t** data, std::int32_t count, Word window) {
  DataWindow& self = *fromWord<DataWindow*>(window);
  return data ? self.load(data, count) : self.moveTo(count == 0 ? 0 : self.position_ + count);
}

ErrorCode DataWindow::slideToPosition() {
  // Bytes already held move to the front instead of being read again: with 32768 bytes from 0,
  // position 30000 keeps 2768 and reads on from 32768.
  const std::int64_t kept = position_ >= start_ && position_ < end_ ? end_ - position_ : 0;
  if (kept > 0)
    std::memmove(block_.get(), begin() + (position_ - start_), static_cast<std::size_t>(kept));
  std::fill(block_.get() + kept, block_.get() + size_, std::uint8_t{0});
  start_ = position_;
  end_ = start_ + size_;
  const std::int64_t from = start_ + kept, wanted = std::min(end_, dataSize_) - from;
  if (wanted <= 0) return noError;
  auto count = static_cast<std::int32_t>(wanted);
  const ErrorCode error = read_(from, count, block_.get() + kept);
  // A lowered count reveals the true end, which left() then reports.
  if (count < wanted) dataSize_ = from + count;
  return error;
}

ErrorCode DataWindow::load(const std::uint8_t** data, std::int32_t count) {
  if (count > size_) return parameterError;
  // After moveTo the noted position counts, not the caller's pointer.
  if (!std::exchange(moved_, false)) {
    if (*data < begin()) return parameterError;
    position_ = start_ + (*data - begin());
  }
  const bool held = position_ >= start_ && position_ + std::max(count, 0) <= end_;
  const ErrorCode error = held ? noError : slideToPosition();
  *data = begin() + (position_ - start_);
  return error;
}

ErrorCode DataWindow::moveTo(std::int64_t position) {
  if (position < 0) return parameterError;
  position_ = position;
  moved_ = true;
  return noError;
}

}  // namespace lumenfold
