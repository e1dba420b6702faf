// The level slider, for the time of one message:
//
//   Title  (======[|||]============)   track and thumb
//           |     .-^--.     |     |   ticks
//           0     | 32 |     75   100  labels, and the balloon over them
#pragma once

#include <string>

#include "toolbox/controls/sliders/slider_support.h"

namespace lumenfold {

/// Its window is the current port, with the label font.
class LevelSlider {
 public:
  explicit LevelSlider(ControlHandle control);

  // level_slider.cpp: values, places and tracking
  std::int16_t partAt(PointVH point) const;
  std::int16_t track() const;
  void findThumbRegion(ScanRegion** out, bool withBalloon) const;
  int neededHeight() const;
  std::int64_t value() const;
  /// Through a turn of the client's timers, which may have given it another film's range.
  void keep(std::int64_t chosen) const {
    if (minimum() <= chosen && chosen <= maximum()) setValue(chosen, true);
  }
  /// Until memory moves.
  LevelSliderState& state() const { return **levelSliderStateOf(control_); }
  const Rectangle& body() const { return body_; }

  // level_slider_drawing.cpp
  void draw(bool withBalloon) const;

 private:
  static constexpr int endRoom = 10, thumbHeight = 15;

  std::int64_t minimum() const;
  std::int64_t maximum() const;
  std::int64_t range() const { return maximum() - minimum(); }
  void setValue(std::int64_t value, bool withBalloon, bool forced = false) const;
  std::optional<std::string> nameOf(std::int64_t value) const;
  std::string textFor(std::int64_t value) const;

  int travel() const { return widthOf(body_) - 2 * endRoom - 1; }
  int placeOf(std::int64_t value) const;
  Rectangle thumbBox() const;
  Rectangle trackBand() const;
  Rectangle trackingArea() const { return inset(body_, -endRoom, -endRoom); }
  void addBalloon(ScanRegion** region) const;

  std::int64_t valueAt(int h, int steps) const;
  bool drag(std::int16_t part, PointVH press) const;
  bool repeatSteps(int direction, PointVH press) const;

  void drawTitle() const;
  DrawingPort* world(const Rectangle& place) const;
  void drawTrack() const;
  void drawTicks() const;
  bool labelsFit(int count) const;
  void drawLabel(std::int64_t value) const;
  void drawThumb() const;
  void drawBalloon() const;

  ControlHandle control_;
  WindowPortScope port_;
  mutable ControlLookScope look_;
  Rectangle body_;
};

/// Moves the pen by each step: across, then down.
inline void drawSteps(std::initializer_list<std::pair<int, int>> steps) {
  for (const auto& [dh, dv] : steps) DrawLineBy(dh, dv);
}

}  // namespace lumenfold
