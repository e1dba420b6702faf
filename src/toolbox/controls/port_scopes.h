// Settings of the current port for a scope. The port must be the same one at the scope's end.
#pragma once

#include <lumenfold/colors.h>
#include <lumenfold/shapes.h>
#include <lumenfold/text_drawing.h>
#include <lumenfold/transfers.h>

#include "drawing/colors/colors.h"
#include "drawing/geometry/work_region.h"
#include "drawing/ports/drawing_state.h"
#include "drawing/ports/ports.h"
#include "toolbox/windows/window_list.h"
#include "toolbox/windows/window_port_scope.h"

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

/// By themselves, text that leaves its ground as it is.
struct TextSettings {
  std::int16_t font = 0, size = 0;
  std::uint8_t face = 0;
  std::int16_t mode = sourceOr;

  static TextSettings of(const DrawingPort& port) {
    return {static_cast<std::int16_t>(port.font), static_cast<std::int16_t>(port.textSize),
            port.face, static_cast<std::int16_t>(port.textMode)};
  }
  void use() const {
    SetPortTextFont(font);
    SetPortTextSize(size);
    SetPortTextFace(face);
    SetPortTextMode(mode);
  }
};

class TextScope {
 public:
  TextScope(std::int16_t font, std::int16_t size, std::uint8_t face = 0) {
    TextSettings{font, size, face}.use();
  }
  ~TextScope() { before_.use(); }
  TextScope(const TextScope&) = delete;

 private:
  const TextSettings before_ = TextSettings::of(*currentPort());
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

/// What the library draws of a control in its owner's port begins at the client area's corner, is
/// unclipped, and black on a ground of its own or that of the window's class, with a plain pen.
/// What the client has left there comes back at the end, and while a Lent lasts: it may have closed
/// the window by then.
class ControlLookScope {
 public:
  explicit ControlLookScope(const ToolboxWindow* owner)
      : ControlLookScope(owner, colorOfNative(classBackground(nativeWindowOf(owner)))) {}
  ControlLookScope(const ToolboxWindow* owner, const RGBTriple& ground,
                   const TextSettings& text = {})
      : window_(nativeWindowOf(owner)), background_(ground), text_(text) {
    SetRegionToRect(clip_, &wideOpenRectangle);
    exchange();
  }
  ~ControlLookScope() { exchange(); }
  ControlLookScope(const ControlLookScope&) = delete;

  class Lent {
   public:
    explicit Lent(ControlLookScope& look) : look_(look) { look_.exchange(); }
    ~Lent() { look_.exchange(); }
    Lent(const Lent&) = delete;

   private:
    ControlLookScope& look_;
  };

 private:
  void exchange() {
    ToolboxWindow* const window = windowOf(window_);
    const WorkRegion clip;
    if (!window || !clip) return;
    const WindowPortScope port(window);
    const PointVH origin{window->portRect.top, window->portRect.left};
    SetPortOrigin(origin_.h, origin_.v);
    origin_ = origin;
    GetPortClipRegion(clip);
    SetPortClipRegion(clip_);
    CopyRegion(clip, clip_);
    RGBTriple foreground, background;
    GetForegroundRGB(&foreground);
    GetBackgroundRGB(&background);
    SetForegroundRGB(&foreground_);
    SetBackgroundRGB(&background_);
    foreground_ = foreground;
    background_ = background;
    const TextSettings text = TextSettings::of(*window);
    text_.use();
    text_ = text;
    PenSettings pen;
    CopyPenSettings(&pen);
    RestorePenSettings(&pen_);
    pen_ = pen;
  }

  const platform::HWND window_;
  PointVH origin_{};
  WorkRegion clip_;
  RGBTriple foreground_{}, background_;
  TextSettings text_;
  PenSettings pen_{{}, {1, 1}, patternCopy, {drawingGlobals().black}};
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
