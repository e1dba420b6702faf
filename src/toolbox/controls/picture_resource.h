// A 'PICT' resource for a scope.
#pragma once

#include <lumenfold/pictures.h>
#include <lumenfold/resources.h>

#include "drawing/geometry/rectangles.h"
#include "drawing/pictures/picture_frame.h"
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
  Rectangle bounds() const { return movedTo(storedPictureFrame(bytesOf(handle_)), 0, 0); }

  void draw(const Rectangle& place) const {
    if (*this) PlayPictureInRect(reinterpret_cast<RecordedPicture**>(handle_), &place);
  }

 private:
  static constexpr std::size_t frameEnd = 10;
  Handle handle_;
};

}  // namespace lumenfold
