// Where the pictures of a video track's frames are, by sample; 0 is none.
#pragma once

#include <lumenfold/movie_types.h>

#include <cstdint>

namespace lumenfold {

class HeldPictures {
 public:
  std::int32_t inPort() const { return inPort_; }
  std::int32_t inBuffer() const { return inBuffer_; }  // the sequence's
  /// The codec may keep the frame before, wherever that was drawn.
  std::int32_t inCodec() const { return inCodec_; }
  /// Stays known when the port has lost it: it is drawn again when the frame of the time fails.
  std::int32_t lastShown() const { return lastShown_; }
  TimeValue lastShownTime() const { return lastShownTime_; }
  bool portMissesDropped() const { return inPort_ == dropped_; }

  void shown(std::int32_t sample, TimeValue movieTime) {
    inPort_ = lastShown_ = sample;
    lastShownTime_ = movieTime;
  }
  /// It came too late, and counts as shown.
  void dropped(std::int32_t sample) { inCodec_ = dropped_ = sample; }
  void decoded(std::int32_t sample, bool intoBuffer) {
    inCodec_ = sample;
    inBuffer_ = intoBuffer ? sample : 0;
  }

  void portLost() { inPort_ = 0; }
  void bufferLost() { inBuffer_ = 0; }
  /// The same sample would look different now.
  void outdated() { inPort_ = inBuffer_ = 0; }
  void sequenceEnded() { inBuffer_ = inCodec_ = 0; }
  /// The track shows nothing at this time.
  void erased() { inPort_ = lastShown_ = 0; }
  void timeJumped() { lastShownTime_ = -1; }

 private:
  std::int32_t inPort_ = 0, inBuffer_ = 0, inCodec_ = 0, lastShown_ = 0, dropped_ = 0;
  TimeValue lastShownTime_ = -1;
};

}  // namespace lumenfold
