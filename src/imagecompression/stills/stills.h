// What the image procedure, its recorder and the other users of single images share.
#pragma once

#include <lumenfold/still_images.h>

#include <utility>

namespace lumenfold {

/// image_recording.cpp draws their form. The last is read like the first, and never written.
inline constexpr std::uint16_t compressedImageOpcode = 0x8200, matrixPixelsOpcode = 0x8201,
                               otherCompressedImageOpcode = 0x8202;

/// Null for a bitmap or a pixel map.
inline const DecompressParams* asCompressed(const BitmapRecord* image) {
  const bool compressed =
      ReadDecompressParams(image, nullptr, nullptr, nullptr, nullptr, nullptr) == noError;
  return compressed ? static_cast<const DecompressParams*>(image) : nullptr;
}

/// For the state of a procedure that has no refcon: calls may nest.
template <typename Value>
class ScopedValue {
 public:
  ScopedValue(Value& variable, Value meanwhile)
      : variable_(variable), before_(std::exchange(variable, meanwhile)) {}
  ~ScopedValue() { variable_ = before_; }
  ScopedValue(const ScopedValue&) = delete;

 private:
  Value& variable_;
  Value before_;
};

}  // namespace lumenfold
