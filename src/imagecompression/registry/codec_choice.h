// Finding and opening codecs, for the manager's own folders.
#pragma once

#include <lumenfold/image_internals.h>

#include <utility>

#include "components/answers.h"

namespace lumenfold {

constexpr FourCharacterCode componentTypeOf(CodecKind kind) {
  return kind == compressorKind ? compressorType : decompressorType;
}

inline std::uint16_t speedOf(const CodecInfoRecord& info, CodecKind kind) {
  return kind == compressorKind ? info.compressionSpeed : info.decompressionSpeed;
}

/// A codec that is open for a scope.
class OpenCodec {
 public:
  OpenCodec() = default;
  /// The component must have all of the flags.
  OpenCodec(CodecChoice codec, FourCharacterCode type, CodecKind kind, std::uint32_t flags = 0)
      : instance_(OpenCodecInstance(codec, type, kind, flags, flags, &error_)) {}
  OpenCodec(OpenCodec&& other) noexcept : error_(other.error_), instance_(other.release()) {}
  OpenCodec& operator=(OpenCodec&& other) noexcept {
    error_ = other.error_;
    std::swap(instance_, other.instance_);
    return *this;
  }
  ~OpenCodec() {
    if (instance_ != 0) CloseCodecInstance(instance_);
  }

  operator InstanceReference() const { return instance_; }
  ErrorCode error() const { return error_; }
  InstanceReference release() { return std::exchange(instance_, 0); }

 private:
  ErrorCode error_ = noError;
  InstanceReference instance_ = 0;
};

}  // namespace lumenfold
