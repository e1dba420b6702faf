// A slider for each level of a digitizer's image.

#include <array>

#include "controller/panels/panel.h"

namespace lumenfold {
namespace {

// Ties seven sliders to the levels of the digitizer behind a video channel. levels runs parallel
// to Slider, so a slider's number finds the calls and the setting type of its level. install sets
// the sliders and gives each usable one an action, which finds the panel again through the
// control's reference and passes changes on; itemHit handles just the button for the defaults. A
// level that can't be read counts as one the digitizer lacks, and its slider is made inactive.
constexpr int defaultsButton = 8;
// Item numbers relative to the panel's offset. They have to stay consecutive and in the order of
// levels, because levelOf subtracts hue to get an index: black is 14 and finds levels[5].
enum Slider { hue = 9, saturation, brightness, contrast, sharpness, black, white, endOfSliders };

struct Level {
  using Request = std::int32_t (*)(InstanceReference, std::uint16_t*);

  FourCharacterCode setting;
  Request get, set;

  // An empty result means that the digitizer can't report this level.
  std::optional<std::uint16_t> readFrom(InstanceReference digitizer) const {
    std::uint16_t value = 0;
    return get(digitizer, &value) == noError ? std::optional(value) : std::nullopt;
  }
  void writeTo(InstanceReference digitizer, std::uint16_t value) const { set(digitizer, &value); }
};

// Wraps a request in a plain function, so that its address fits Level::Request.
template <const auto& Request>
std::int32_t ask(InstanceReference digitizer, std::uint16_t* value) {
  return Request(digitizer, value);
}

/// In the order of the sliders.
constexpr Level levels[] = {
    {"hue "_4cc, ask<DigitizerGetHue>, ask<DigitizerSetHue>},
    {"satr"_4cc, ask<DigitizerGetSaturation>, ask<DigitizerSetSaturation>},
    {"brit"_4cc, ask<DigitizerGetBrightness>, ask<DigitizerSetBrightness>},
    {"trst"_4cc, ask<DigitizerGetContrast>, ask<DigitizerSetContrast>},
    {"shrp"_4cc, ask<DigitizerGetSharpness>, ask<DigitizerSetSharpness>},
    {"blkl"_4cc, ask<DigitizerGetBlackLevel>, ask<DigitizerSetBlackLevel>},
    {"whtl"_4cc, ask<DigitizerGetWhiteLevel>, ask<DigitizerSetWhiteLevel>},
};
const Level& levelOf(int slider) { return levels[slider - hue]; }

// Rounds up, so only level 0 sits at position 0: 1 to 256 give 1, 257 gives 2 and 65535 gives 256.
int positionOf(std::uint16_t level) { return (level + 255) >> 8; }
// Position 256 would be 65536, one more than 16 bits hold, so it becomes 65535. positionOf turns
// that back into 256, and positions 0 to 255 come back unchanged as well.
std::uint16_t levelAt(int position) {
  return static_cast<std::uint16_t>(std::clamp(position * 256, 0, UINT16_MAX));
}

class VideoImagePanel : public SettingsPanel<-19195> {
 public:
  std::int32_t install(InstanceReference channel, ToolboxDialog* dialog, std::int16_t offset) {
    // Kept for sliderMoves, which is handed only a control and has to reach the channel and the
    // dialog through the panel.
    channel_ = channel;
    dialog_ = dialog;
    offset_ = offset;
    const InstanceReference digitizer = CaptureGetDigitizer(channel);
    if (digitizer == 0) return noError;
    for (int slider = hue; slider < endOfSliders; ++slider) {
      const DialogItemRef item(dialog, offset + slider);
      const auto value = levelOf(slider).readFrom(digitizer);
      if (!value) {
        item.setActive(false);
        continue;
      }
      item.setValue(positionOf(*value));
      ControlSetAction(item.control(), sliderMoves);
      // sliderMoves turns this reference back into the panel, so the panel must stay at its
      // address for as long as the controls can call it.
      ControlSetReference(item.control(), toWord(this));
    }
    return noError;
  }

  std::int32_t itemHit(InstanceReference channel, ToolboxDialog* dialog, std::int16_t offset,
                       std::int16_t item) {
    if (item != offset + defaultsButton) return noError;
    const InstanceReference digitizer = CaptureGetDigitizer(channel);
    // Indexed by slider number, so the values begin at place 9.
    std::array<std::uint16_t, endOfSliders> usual{};
    if (DigitizerGetDefaults(digitizer, &usual[black], &usual[white], &usual[brightness],
                             &usual[hue], &usual[saturation], &usual[contrast],
                             &usual[sharpness]) != noError)
      return noError;
    for (int slider = hue; slider < endOfSliders; ++slider) {
      // Skips the sliders that install has made inactive for want of a level.
      if (!levelOf(slider).readFrom(digitizer)) continue;
      DialogItemRef(dialog, offset + slider).setValue(positionOf(usual[slider]));
      levelOf(slider).writeTo(digitizer, usual[slider]);
    }
    return noError;
  }

  std::int32_t getSettings(InstanceReference channel, UserData* out) {
    const InstanceReference digitizer = CaptureGetDigitizer(channel);
    PanelSettingsWriter settings;
    // This isn't the order of the sliders: brightness is added last. setSettings writes the levels
    // in whatever order the list yields them.
    for (const Slider slider : {hue, saturation, contrast, sharpness, black, white, brightness})
      if (const auto value = levelOf(slider).readFrom(digitizer))
        settings.add(levelOf(slider).setting, *value);
    return settings.finish(out);
  }

  std::int32_t setSettings(InstanceReference channel, UserData settings) {
    const InstanceReference digitizer = CaptureGetDigitizer(channel);
    forEachPanelSetting(settings, [&](FourCharacterCode type, std::uint16_t value) {
      // Types that belong to no level are passed over, so the list may hold other settings too.
      const auto* level = std::ranges::find(levels, type, &Level::setting);
      if (level != std::end(levels)) level->writeTo(digitizer, value);
    });
    return noError;
  }

 private:
  static void sliderMoves(ControlHandle slider, std::int16_t) {
    fromWord<const VideoImagePanel*>(ControlGetReference(slider))->followSliders();
  }

  // Isn't told which slider moved, so it compares them all with the digitizer and writes only the
  // levels that differ.
  void followSliders() const {
    const InstanceReference digitizer = CaptureGetDigitizer(channel_);
    for (int slider = hue; slider < endOfSliders; ++slider) {
      const std::uint16_t wanted = levelAt(DialogItemRef(dialog_, offset_ + slider).value());
      const auto value = levelOf(slider).readFrom(digitizer);
      // A level between two positions differs from its slider's value and is rounded up when any
      // slider moves: 300 shows as position 2 and becomes 512.
      if (value && *value != wanted) levelOf(slider).writeTo(digitizer, wanted);
    }
    CaptureRefresh(channel_);
  }

  InstanceReference channel_ = 0;
  ToolboxDialog* dialog_ = nullptr;
  int offset_ = 0;
};

}  // namespace

extern "C" [[gnu::visibility("default")]] Word VIComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  using Panel = VideoImagePanel;
  return PanelTable<Panel, Answers<PanelGetTitle, &Panel::getTitle>, Accepts<PanelRemove>>::answer(
      request, storage);
}

}  // namespace lumenfold
