// Decides whether a decompressor has fallen so far behind that a waiting band had better be
// dropped.
#pragma once

#include <array>

#include "imagecompression/band_queue.h"

namespace lumenfold {

/// Any thread may call it.
class Lateness {
 public:
  /// A queue begins.
  void reset();
  /// A band that can be late is about to be decoded.
  void bandBegins(TimeBase timeBase);
  void bandWasDropped();

  /// As BandDrawer::isTooLate.
  bool isTooLate(TimeBase timeBase, const QueuedBand* ended, const QueuedBand& oldest,
                 const QueuedBand& next, const QueuedBand& newest);

 private:
  void addLoad(std::int64_t percent);

  std::mutex mutex_;                      // guards all below; never held while a clock is asked
  std::array<std::int64_t, 15> loads_{};  // how much of its interval each of the last bands took
  std::size_t loadCount_ = 0;
  TimeValue bandBegan_ = 0;  // milliseconds
  bool behind_ = false;
};

}  // namespace lumenfold
