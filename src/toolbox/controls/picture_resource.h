// A 'PICT' resource for a scope.
#pragma once

#include <lumenfold/pictures.h>
#include <lumenfold/resources.h>

#include "drawing/geometry/rectangles.h"
#include "frame/memory.h"

namespace lumenfold {

/// One that is too short for its frame is missing.
class PictureResource {
 public:
  explicit PictureResource(std::int16_t id) : handle_(GetPictureResource(id)) {}
  ~PictureResource() {
    if (handle_) FreeResourceHandle(handle_);
  }
  PictureResource(const PictureResource&) = delete;

  explicit operator bool() const { return bytesOf(handle_).size() >= frameEnd; }

  /// Its frame, with the top left at 0, 0.
  Rectangle bounds() const {
    if (!*this) return {};
    const auto number = [bytes = bytesOf(handle_)](std::size_t at) {
      return static_cast<std::int16_t>(bytes[at] << 8 | bytes[at + 1]);
    };
    const Rectangle frame{number(2), number(4), number(6), number(8)};
    return offset(frame, -frame.left, -frame.top);
  }

  void draw(const Rectangle& place) const {
    if (*this) PlayPictureInRect(reinterpret_cast<RecordedPicture**>(handle_), &place);
  }

 private:
  static constexpr std::size_t frameEnd = 10;
  Handle handle_;
};

}  // namespace lumenfold
