// Settings of the current port for a scope. The port must be the same one at the scope's end.
#pragma once

#include <lumenfold/colors.h>
#include <lumenfold/shapes.h>
#include <lumenfold/text_drawing.h>
#include <lumenfold/transfers.h>

#include "drawing/geometry/work_region.h"
#include "drawing/ports/ports.h"

namespace lumenfold {

class ColorsScope {
 public:
  static constexpr RGBTriple black{0, 0, 0}, white{0xFFFF, 0xFFFF, 0xFFFF};

  explicit ColorsScope(const RGBTriple& foreground = black, const RGBTriple& background = white) {
    GetForegroundRGB(&foreground_);
    GetBackgroundRGB(&background_);
    SetForegroundRGB(&foreground);
    SetBackgroundRGB(&background);
  }
  ~ColorsScope() {
    SetForegroundRGB(&foreground_);
    SetBackgroundRGB(&background_);
  }
  ColorsScope(const ColorsScope&) = delete;

 private:
  RGBTriple foreground_{}, background_{};
};

/// The plain pen.
class PenScope {
 public:
  PenScope() {
    CopyPenSettings(&before_);
    ResetPen();
  }
  ~PenScope() { RestorePenSettings(&before_); }
  PenScope(const PenScope&) = delete;

 private:
  PenSettings before_{};
};

/// Text that leaves its ground as it is.
class TextScope {
 public:
  TextScope(std::int16_t font, std::int16_t size, std::uint8_t face = 0) {
    set({font, size, face, sourceOr});
  }
  ~TextScope() { set(before_); }
  TextScope(const TextScope&) = delete;

 private:
  struct Settings {
    std::int16_t font, size;
    std::uint8_t face;
    std::int16_t mode;
  };
  static Settings of(const DrawingPort& port) {
    return {static_cast<std::int16_t>(port.font), static_cast<std::int16_t>(port.textSize),
            port.face, static_cast<std::int16_t>(port.textMode)};
  }
  static void set(const Settings& settings) {
    SetPortTextFont(settings.font);
    SetPortTextSize(settings.size);
    SetPortTextFace(settings.face);
    SetPortTextMode(settings.mode);
  }

  const Settings before_ = of(*currentPort());
};

/// Gives the clip back, whatever it is set to meanwhile.
class ClipScope {
 public:
  ClipScope() {
    if (before_) GetPortClipRegion(before_);
  }
  ~ClipScope() {
    if (before_) SetPortClipRegion(before_);
  }

 private:
  WorkRegion before_;
};

inline FontInfo currentFontInfo() {
  FontInfo info{};
  GetPortFontMetrics(&info);
  return info;
}

inline int measure(std::string_view text) { return MeasureTextSpan(text.data(), 0, text.size()); }

inline void drawTextAt(int h, int baseline, std::string_view text) {
  MovePenTo(h, baseline);
  DrawTextNative(text.data(), 0, text.size());
}

}  // namespace lumenfold
