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

DataLoadingProcRecord DataWindow::loadingProc() {
  return {[](const std::uint8_t** data, std::int32_t count, Word refcon) {
            DataWindow& window = *fromWord<DataWindow*>(refcon);
            return data ? window.load(data, count)
                        : window.moveTo(count == 0 ? 0 : window.position_ + count);
          },
          toWord(this)};
}

ErrorCode DataWindow::slideToPosition() {
  const std::int64_t kept = position_ >= start_ && position_ < end_ ? end_ - position_ : 0;
  if (kept > 0)
    std::memmove(block_.get(), begin() + (position_ - start_), static_cast<std::size_t>(kept));
  std::fill(block_.get() + kept, block_.get() + size_, std::uint8_t{0});
  start_ = position_;
  end_ = start_ + size_;
  const std::int64_t count = std::min(end_, dataSize_) - (start_ + kept);
  if (count <= 0) return noError;
  return read_(start_ + kept, static_cast<std::int32_t>(count), block_.get() + kept);
}

ErrorCode DataWindow::load(const std::uint8_t** data, std::int32_t count) {
  if (count > size_) return parameterError;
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
