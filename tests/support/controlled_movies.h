// Movies under a controller, for tests, fuzzers and benchmarks.
#pragma once

#include <lumenfold/lumenfold.h>

#include "support/test_movies.h"

namespace lumenfold {

/// Visible and current.
class PlayerWindow {
 public:
  PlayerWindow() {
    // Top, left, bottom, right: 400 wide and 200 high.
    constexpr Rectangle place{100, 100, 300, 500};
    window_ = CreateNativeWindow(nullptr, &place, CountedString("Player"), true,
                                 windowFrame::titled, inFront, true, 0);
    SetCurrentPortAndDevice(window_, nullptr);
  }
  ~PlayerWindow() { close(); }
  PlayerWindow(const PlayerWindow&) = delete;
  // The member is null before the window goes, so the destructor after an early `close` doesn't
  // pass on a stale pointer.
  void close() { DisposeWindowRecord(std::exchange(window_, nullptr)); }
  operator ToolboxWindow*() const { return window_; }

 private:
  ToolboxWindow* window_;
};

/// A disabled track of these samples, to which another refers.
inline Track addSideTrack(Track from, FourCharacterCode reference, FourCharacterCode format,
                          const std::vector<std::string>& samples, TimeValue each) {
  const Track track = addGenericTrack(TrackGetMovie(from), samples, each, format);
  TrackSetEnabled(track, false);
  // The reference runs from `from` to the new track, and a failure throws, so a returned track is
  // always referred to.
  mustWork(TrackAddReference(from, track, reference, nullptr), "referring");
  return track;
}

// Highest byte first: 0x1234 in 2 bytes gives 0x12, then 0x34. Higher bytes that don't fit are
// dropped, and `size` may be at most 8.
inline std::string bigEndian(std::int64_t value, int size) {
  std::string bytes;
  while (size-- > 0) bytes += static_cast<char>(value >> 8 * size);
  return bytes;
}

}  // namespace lumenfold
