// Bytes of a file that were read before anybody took them: a few segments of equal size, each at a
// multiple of that size in the file. What is taken from a segment's ends is used up, and a segment
// that is used up is free. Knows nothing of files or threads.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

namespace lumenfold {

class ReadAheadBuffer {
 public:
  struct Segment {
    std::uint8_t* memory = nullptr;
    std::int64_t start = 0;
    std::int64_t validFrom = 0, validTo = 0;  // offsets in the file
    std::uint64_t lastUse = 0;

    bool isFree() const { return validFrom >= validTo; }
    void free() { validFrom = validTo = 0; }
    std::span<const std::uint8_t> bytes() const {
      return {memory + (validFrom - start), memory + (validTo - start)};
    }
    void useUp(std::int64_t from, std::int64_t to) {
      if (from <= validFrom) {
        validFrom = std::max(validFrom, to);
      } else if (to >= validTo) {
        validTo = std::min(validTo, from);
      }
    }
  };

  ReadAheadBuffer() = default;
  /// Powers of two. Stays without size when the memory can't be had.
  ReadAheadBuffer(std::int32_t size, std::int32_t segmentCount)
      : memory_(new (std::nothrow) std::uint8_t[static_cast<std::size_t>(size)]) {
    if (!memory_) return;
    segmentSize_ = size / segmentCount;
    for (std::int32_t i = 0; i < segmentCount; ++i)
      segments_.push_back({memory_.get() + i * segmentSize_});
  }

  std::int32_t size() const { return segmentSize_ * static_cast<std::int32_t>(segments_.size()); }
  std::int32_t segmentSize() const { return segmentSize_; }
  std::int64_t onGrid(std::int64_t offset) const { return offset - offset % segmentSize_; }
  std::span<Segment> segments() { return segments_; }

  Segment* holding(std::int64_t offset) {
    return find([&](const Segment& s) { return s.validFrom <= offset && offset < s.validTo; });
  }
  Segment* startingAt(std::int64_t start) {
    return find([&](const Segment& s) { return !s.isFree() && s.start == start; });
  }
  Segment* firstFree() {
    return find([](const Segment& s) { return s.isFree(); });
  }
  /// The first of two free segments whose memory is in one piece.
  Segment* freePair() {
    return find([&](const Segment& s) {
      return &s != &segments_.back() && s.isFree() && (&s)[1].isFree();
    });
  }
  /// Among those that nobody needs, if there are any.
  template <typename IsNeeded>
  Segment& leastRecentlyUsed(IsNeeded isNeeded) {
    return *std::ranges::min_element(
        segments_, {}, [&](const Segment& s) { return std::pair(isNeeded(s), s.lastUse); });
  }

  /// After a read into the segment's memory.
  void filled(Segment& segment, std::int64_t start, std::int64_t count) {
    segment = {segment.memory, start, start,
               start + std::clamp<std::int64_t>(count, 0, segmentSize_), ++uses_};
  }
  void freeRange(std::int64_t from, std::int64_t to) {
    for (Segment& segment : segments_)
      if (segment.start < to && from < segment.start + segmentSize_) segment.free();
  }

  /// From the first to the last byte that is there.
  std::pair<std::int64_t, std::int64_t> range() const {
    std::pair<std::int64_t, std::int64_t> range;
    for (const Segment& segment : segments_) {
      if (segment.isFree()) continue;
      range.first = range.second == 0 ? segment.start : std::min(range.first, segment.start);
      range.second = std::max(range.second, segment.validTo);
    }
    return range;
  }

 private:
  template <typename Condition>
  Segment* find(Condition condition) {
    const auto found = std::ranges::find_if(segments_, condition);
    return found == segments_.end() ? nullptr : &*found;
  }

  std::unique_ptr<std::uint8_t[]> memory_;
  std::int32_t segmentSize_ = 0;
  std::vector<Segment> segments_;
  std::uint64_t uses_ = 0;
};

}  // namespace lumenfold
