// Codecs know colour ports only. This one has the pixels of a one-bit port.
#pragma once

#include <lumenfold/ports.h>

#include "imagecompression/owned.h"

namespace lumenfold {

class StandInPort {
 public:
  /// Null without memory.
  static std::unique_ptr<StandInPort> make(DrawingPort& original);
  ~StandInPort();

  DrawingPort* port() { return world_ ? world_.get() : &screenPort_; }

  /// Takes over the original's present origin and regions.
  void follow();

 private:
  explicit StandInPort(DrawingPort& original) : original_(original) {}

  DrawingPort& original_;
  OwnedWorld world_;          // over a bitmap in memory
  DrawingPort screenPort_{};  // or on the screen, in all its colours
};

}  // namespace lumenfold
