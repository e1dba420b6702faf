#include "codecs/jpeg/source.h"

#include <utility>

namespace lumenfold::jpeg {

Source::Source(const std::uint8_t* data, std::size_t size, Loader loader)
    : window_(data), cursor_(data), sureEnd_(data), loader_(std::move(loader)) {
  constexpr std::size_t usualLoad = 4096, leastBuffer = 708;
  if (loader_) {
    loadSize_ = size ? std::min(size, usualLoad) : leastBuffer;
    sureEnd_ = nullptr;
  } else if (data) {
    windowSize_ = size ? size : endless;
    if (size > 8) sureEnd_ = data + size - 8;
  }
}

void Source::continueWith(Loader loader) {
  if (!loader_ || !loader) return;
  loader_ = std::move(loader);
  windowSize_ -= left();
}

bool Source::load() {
  if (!loader_ || loadFailed_ || position() >= fence_) return false;
  start_ = position();
  std::size_t loaded = loadSize_;
  loadFailed_ = !loader_(cursor_, loaded);
  window_ = cursor_;
  windowSize_ = loadFailed_ ? 0 : std::min<std::uint64_t>(loaded, fence_ - start_);
  return windowSize_ > 0;
}

std::uint32_t Source::number(int bytes) {
  std::uint32_t value = 0;
  while (bytes-- > 0) value = value << 8 | static_cast<std::uint32_t>(byte());
  return value;
}

int Source::nextMarker() {
  if (pendingMarker_) return std::exchange(pendingMarker_, 0);
  while (byte() != 0xFF && !error_) {
  }
  int code;
  do {
    code = byte();
  } while (code == 0xFF);
  return code;
}

void Source::seek(std::uint64_t to) {
  pendingMarker_ = 0;
  fence_ = endless;
  if (to < start_) return fail();
  while (to - start_ > windowSize_) {
    cursor_ += left();
    if (!load()) return fail();
  }
  cursor_ = window_ + (to - start_);
}

std::span<const std::uint8_t> Source::peek(std::size_t count) {
  if (left() < count) load();
  return {cursor_, left() < count ? 0 : count};
}

BitReader BitReader::filledByBytes(BitReader reader) {
  Source& source = *reader.source_;
  const auto next = [&source] { return source.hasMore() ? *source.cursor_++ : -1; };
  while (reader.count_ < 32 && !reader.ended_) {
    const int byte = next();
    int behind = 0;
    if (byte == 0xFF && reader.stuffed_) {
      while ((behind = next()) == 0xFF) {
      }
    }
    if (behind > 0) source.pendingMarker_ = behind;
    reader.ended_ = byte < 0 || behind != 0;
    if (reader.ended_) break;
    reader.bits_ |= static_cast<std::uint64_t>(byte) << (56 - reader.count_);
    reader.count_ += 8;
  }
  return reader;
}

void BitReader::restart() {
  if (overran()) return;
  drop(count_ % 8);
  for (fill(); count_ > 0; fill())  // where nothing is stuffed, the marker is among the bits
    if (take(8) != 0xFF) return;
  ended_ = std::exchange(source_->pendingMarker_, 0) == 0;
}

}  // namespace lumenfold::jpeg
