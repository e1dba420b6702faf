// A block of memory that slides over compressed data which lies elsewhere: what stands behind a
// data-loading procedure.
#pragma once

#include <lumenfold/image_types.h>

#include <algorithm>
#include <functional>

#include "imagecompression/owned.h"

namespace lumenfold {

class DataWindow {
 public:
  static constexpr std::int32_t usualSize = 32768;
  /// May lower the count, and so tell that the data ends before its size says so.
  using Reader = std::function<ErrorCode(std::int64_t offset, std::int32_t& count, void* to)>;

  DataWindow(OwnedBlock block, std::int32_t size, std::int64_t dataSize, Reader read)
      : block_(std::move(block)), size_(size), dataSize_(dataSize), read_(std::move(read)) {}

  /// Fills the block from the data's beginning.
  ErrorCode start();
  const std::uint8_t* begin() const { return block_.get(); }
  std::int32_t size() const { return size_; }

  /// Loads no more than the block holds; behind the data's end are zeros. Without a pointer it
  /// moves by the count, and to the beginning for 0.
  DataLoadingProcRecord loadingProc() { return {loadThrough, toWord(this)}; }
  /// Null for a client's procedure, which nobody can ask for the data's end.
  static const DataWindow* behind(const DataLoadingProcRecord& record) {
    return record.procedure == loadThrough ? fromWord<DataWindow*>(record.refcon) : nullptr;
  }
  /// How much data there is from an address in the block on, loaded or not.
  std::int64_t left(const std::uint8_t* from) const {
    return std::max<std::int64_t>(0, dataSize_ - start_ - (from - begin()));
  }

 private:
  static ErrorCode loadThrough(const std::uint8_t** data, std::int32_t count, Word window);
  ErrorCode load(const std::uint8_t** data, std::int32_t count);
  ErrorCode moveTo(std::int64_t position);
  ErrorCode slideToPosition();

  OwnedBlock block_;
  std::int32_t size_;
  std::int64_t dataSize_;
  Reader read_;
  std::int64_t start_ = 0, end_ = 0;  // what the block holds
  std::int64_t position_ = 0;
  bool moved_ = false;
};

}  // namespace lumenfold
