// The two sliders that come with the library. They take no keys, and tab passes them by.
#pragma once

#include <lumenfold/controls.h>

namespace lumenfold {

// ---- controlDefinition::slider: made of the client's pictures; its thumb shows 0 to 100

/// Variations, added to the definition id.
inline constexpr std::int16_t sliderWithoutSnapping = 1, sliderWithoutTicks = 2,
                              sliderWithoutLabels = 4;

/// What it looks for in the open resource files. Without thumb and mask it doesn't show.
namespace sliderResource {
inline constexpr std::int16_t thumb = -19071, thumbMask = -19070, leftEnd = -19069,
                              rightEnd = -19068;      // 'PICT'
inline constexpr std::int16_t trackPattern = -19071;  // 'ppat'
inline constexpr std::int16_t labels = -19069;  // 'STR#': a font's name, its size, and five labels
}  // namespace sliderResource

/// What its hit test answers.
inline constexpr std::int16_t sliderPart = 130;

// ---- controlDefinition::levelSlider: ticks with values, and a balloon while it is dragged. Who
// wants to follow the drag asks for the value from a timer (platform::SetTimer). A title stands in
// the lower left corner; a new one shows once the slider is hidden and shown again. Both sliders
// keep the background that the port has when they are made, and while they are dragged, the value
// that somebody has chosen: a timer may go on setting them to a film's time.

/// Where a level slider was hit, beside thumbPart.
inline constexpr std::int16_t trackPart = 1, leftOfThumbPart = 22, rightOfThumbPart = 23;

/// Behind the control's data, and behind its reference when that was 0. The client may change all
/// that has a default here, and then draws the control.
struct LevelSliderState {
  std::int16_t labelFont = 1, labelSize = 9;
  std::uint8_t labelFace = 0;
  /// Names in the place of numbers; it stays the client's. A 16-bit count, then without padding a
  /// 32-bit value and a counted text for each, in host order.
  Handle valueTexts = nullptr;
  std::int32_t step = 1;  // of a click beside the thumb, and of a pixel with the alt key
  std::int32_t ticksWanted = 5;
  bool showsLabels = true, snapsTrackClicks = true, showsBalloonWhileTracking = true,
       alwaysShowsBalloon = false;
  std::int32_t layoutHeight;  // what the control needs, from its top
  Rectangle body;             // the control without its title
  std::int16_t titleFont, titleSize;
  std::uint8_t titleFace;
  DrawingPort* world;
  /// The control was made with value, minimum and maximum 0: the three below count in their place,
  /// and the control's own value counts the changes.
  bool hasLongValues;
  bool showsFixedPoint = false, controlKeySetsDefault = false;
  std::int32_t minimum = 0, maximum = 0, value = 0, defaultValue = 0;
  std::int32_t decimals = 0;  // of fixed-point values
  std::int32_t ticksShown = 5;
  std::int32_t lastHitPart;
};

inline LevelSliderState** levelSliderStateOf(ControlHandle slider) {
  return reinterpret_cast<LevelSliderState**>((*slider)->data);
}

}  // namespace lumenfold
