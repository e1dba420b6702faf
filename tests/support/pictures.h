// Pictures in tests: ports with pixels of their own to record and play them in.
#pragma once

#include <lumenfold/lumenfold.h>

#include <functional>
#include <string>
#include <vector>

using namespace lumenfold;

// Tests draw in a Canvas, wrap the drawing in a Picture and compare raw bytes. A Canvas makes its
// port current while it lives and puts the earlier port and device back, so canvases must end in
// the reverse order of their making. A Picture can also come from bytes, and bytesOf turns one
// back into a string.
inline constexpr Rectangle frame{0, 0, 60, 80};

inline std::string bytesOf(RecordedPicture** picture) {
  return {static_cast<const char*>(*asHandle(picture)),
          static_cast<std::size_t>(GetHandleLength(asHandle(picture)))};
}

// The length comes from the literal itself, so zero bytes inside it are kept.
inline std::string operator""_bytes(const char* text, std::size_t length) { return {text, length}; }

// The new handle belongs to the caller; a Picture made from it disposes of it.
inline RecordedPicture** pictureOf(const std::string& bytes) {
  const Handle handle = AllocateHandle(static_cast<std::int32_t>(bytes.size()));
  std::memcpy(*handle, bytes.data(), bytes.size());
  return reinterpret_cast<RecordedPicture**>(handle);
}

/// A port with pixels of its own, white at first: a world, or a one-bit port.
class Canvas {
 public:
  explicit Canvas(FourCharacterCode format, const Rectangle& bounds = frame) : bounds_(bounds) {
    // Has to come before both branches, since each of them changes the current port.
    GetCurrentPortAndDevice(&before_, &deviceBefore_);
    if (format == 0) {
      InitializeDrawingPort(&oneBit_);
      // Rows are whole 16-bit words: 80 pixels give 95 / 16 * 2 = 10 bytes, and 81 give 12.
      rowBytes_ = (bounds.right - bounds.left + 15) / 16 * 2;
      // The new bytes are zero, which is white in a one-bit port.
      pixels_.resize(static_cast<std::size_t>(rowBytes_ * (bounds.bottom - bounds.top)));
      const BitmapRecord bitmap{pixels_.data(), static_cast<std::uint16_t>(rowBytes_), bounds};
      SetPortBitmap(&bitmap);
      SetRegionToRect(oneBit_.visibleRegion, &bounds);
      oneBit_.portRect = bounds;
    } else {
      NewOffscreenWorld(&world_, format, &bounds, nullptr, nullptr, 0);
      makeCurrent();
      EraseRectangle(&bounds);
    }
  }
  ~Canvas() {
    if (world_) {
      DisposeOffscreenWorld(world_);
    } else {
      ReleaseDrawingPort(&oneBit_);
    }
    SetCurrentPortAndDevice(before_, deviceBefore_);
  }
  // A copy would dispose of the same port a second time.
  Canvas(const Canvas&) = delete;

  DrawingPort* port() { return world_ ? world_ : &oneBit_; }
  void makeCurrent() { SetCurrentPortAndDevice(port(), nullptr); }

  DrawingPort* before() const { return before_; }

  // Whole rows, with any padding at their ends, so two canvases compare equal only if that matches
  // too.
  std::string pixels() {
    if (!world_) return {pixels_.begin(), pixels_.end()};
    const PixelMap& map = **GetOffscreenPixelMap(world_);
    const auto* base =
        static_cast<const char*>(GetOffscreenPixelsAddress(GetOffscreenPixelMap(world_)));
    return {base, static_cast<std::size_t>(map.bytesPerRow() * (bounds_.bottom - bounds_.top))};
  }

 private:
  Rectangle bounds_;
  DrawingPort* world_ = nullptr;
  DrawingPort oneBit_{};
  int rowBytes_ = 0;
  std::vector<std::uint8_t> pixels_;
  DrawingPort* before_;
  GraphicsDevice** deviceBefore_;
};

struct Picture {
  // Takes the handle over; the caller must not dispose of it.
  explicit Picture(RecordedPicture** recorded) : handle(recorded) {}
  explicit Picture(const std::string& bytes) : handle(pictureOf(bytes)) {}
  explicit Picture(const std::function<void()>& draw, const Rectangle& of = frame) {
    handle = BeginPictureRecording(&of);
    // Runs at once, between the start and the end of the recording, so it may refer to the
    // caller's locals.
    draw();
    EndPictureRecording();
  }
  ~Picture() { DisposePicture(handle); }
  Picture(const Picture&) = delete;
  RecordedPicture** handle;
};
