// Small things that several codecs need.
#pragma once

#include <lumenfold/color_index_tables.h>
#include <lumenfold/colors.h>
#include <lumenfold/errors.h>
#include <lumenfold/image_codecs.h>

#include <memory>
#include <vector>

#include "imagecompression/data_window.h"

namespace lumenfold {

/// codecCancelledError when there is a procedure and it asks to stop.
inline ErrorCode tellProgress(const ProgressProcRecord& progress, ProgressMessage message,
                              FixedPoint fraction = 0) {
  const bool stops = progress.procedure && progress.procedure(message, fraction, progress.refcon);
  return stops ? codecCancelledError : noError;
}

/// Has a data-loading procedure, if there is one, make the bytes available at `data`.
inline ErrorCode loadData(const DataLoadingProcRecord& loader, const std::uint8_t*& data,
                          std::int32_t count) {
  const bool fails = loader.procedure && loader.procedure(&data, count, loader.refcon);
  return fails ? codecLoadingError : noError;
}

/// How many of so many bytes from `data` on are the image's. Where its end isn't known, all.
inline std::int64_t loadedBytes(const DataLoadingProcRecord& loader, const std::uint8_t* data,
                                std::int64_t count) {
  const DataWindow* window = DataWindow::behind(loader);
  return window ? std::min(count, window->left(data)) : count;
}

/// To a request for a size in bytes.
inline ErrorCode answerSize(std::int64_t size, std::int32_t* out) {
  if (!out || size < 0 || size > INT32_MAX) return parameterError;
  *out = static_cast<std::int32_t>(size);
  return noError;
}

/// Whether its colours are the standard greys of its depth, whose seed is their format.
inline bool hasGreyTable(const PixelMap& map) {
  return map.pixelSize <= 8 && map.colorTable && (*map.colorTable)->seed == 32u + map.pixelSize;
}
inline bool isGrey8(const PixelMap& map) { return map.pixelSize == 8 && hasGreyTable(map); }

/// The data of a description's first extension of this type; none when it has none.
std::vector<std::uint8_t> extensionBytesOf(ImageDescription** description, FourCharacterCode type);

/// Where a frame's data ends. The size in a band request counts from the frame's first byte, while
/// its data pointer moves on from band to band.
class FrameDataEnd {
 public:
  /// For every band, before anything is skipped.
  void note(const CodecDecompressParams& request) {
    window_ = DataWindow::behind(request.dataLoadingProc);
    if (!withinFrame_ || request.conditionFlags & codecCondition::firstBand) {
      const bool known = request.bufferSize > 0 && !request.dataLoadingProc.procedure;
      end_ = known ? toWord(request.data) + request.bufferSize : 0;
    }
    withinFrame_ = !(request.conditionFlags & codecCondition::lastBand);
  }

  /// True when the end is not known.
  bool holds(const std::uint8_t* data, std::int64_t count) const {
    if (window_) return count <= window_->left(data);
    return end_ == 0 || count <= end_ - toWord(data);
  }

 private:
  const DataWindow* window_ = nullptr;
  Word end_ = 0;
  bool withinFrame_ = false;
};

/// A codec's use of a colour index table. Loops work on a copy of its words, which a band that
/// waits for its time shares: so nothing needs a lock, and the table may be replaced meanwhile.
class HeldIndexTable {
 public:
  using Words = std::shared_ptr<const std::vector<std::uint32_t>>;

  HeldIndexTable() = default;
  HeldIndexTable(const HeldIndexTable&) = delete;
  ~HeldIndexTable() { release(); }

  /// For the current device. There is no table after an error, and may be none without one.
  ErrorCode update(ColorLookupTable** source, std::uint16_t flags = 0);
  void release();

  /// Null without a table.
  const Words& words() const { return words_; }
  std::size_t size() const { return words_ ? words_->size() : 0; }
  /// Whether any index becomes another.
  bool translates() const { return words_ && translates_; }

 private:
  ColorIndexTable** table_ = nullptr;
  Words words_;
  bool translates_ = false;
};

/// The answer to CodecGetInfo from a 'cdci' resource of the component's file. A purgeable copy is
/// kept in the component's user word.
ErrorCode answerCodecInfo(InstanceReference self, std::int16_t resourceId, CodecInfoRecord* out);

/// A list for CodecDecompressParams::wantedFormats, in a handle that lives as long as the object.
class WantedFormats {
 public:
  WantedFormats();
  WantedFormats(const WantedFormats&) = delete;
  ~WantedFormats();

  /// Null when there was no memory.
  FourCharacterCode** handle() const { return list_; }

 private:
  FourCharacterCode** list_;
};

}  // namespace lumenfold
