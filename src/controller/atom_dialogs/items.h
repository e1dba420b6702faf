// The parameters' items, once they are in their dialog.
#pragma once

#include <lumenfold/sliders.h>

#include "controller/atom_dialogs/atom_dialog.h"
#include "controller/dialog_tools.h"

namespace lumenfold {

/// A parameter's control, or its set of radio buttons.
struct ParameterControl {
  ToolboxDialog* dialog;
  AtomParameter& parameter;
  PairSide side;

  int number() const { return parameter.items[side]; }
  DialogItemRef item(int button = 0) const { return {dialog, number() + button}; }
  std::optional<AtomBytes>& contents() const { return parameter.contents[side]; }

  /// Of anything but a field: a value, or the index of the button that is on.
  std::int32_t setting() const;
  void setSetting(std::int32_t setting) const;
};

struct FoundControl : ParameterControl {
  AtomParameters& siblings;
};
std::optional<FoundControl> controlAtItem(AtomDialogState& state, int item);

/// Null for any other control.
LevelSliderState** levelSliderOf(const DialogItemRef& item);

ErrorCode AtomDialogShowParameterValue(AtomDialogState& state, AtomParameter& parameter,
                                       AtomContainer values);

/// For the procedures of user items; null when the caller hasn't stored it.
inline AtomDialogState* atomDialogStateOf(ToolboxWindow* dialog) {
  return fromWord<AtomDialogState*>(static_cast<ToolboxDialog*>(dialog)->unused);
}
void AtomDialogDrawImageWell(ToolboxWindow* dialog, std::int16_t item);
/// Lines too.
void AtomDialogDrawSwatch(ToolboxWindow* dialog, std::int16_t item);
void invalidateItem(ToolboxDialog* dialog, int item);

void startTakingDrops(AtomDialogState& state);
void stopTakingDrops(AtomDialogState& state);

}  // namespace lumenfold
