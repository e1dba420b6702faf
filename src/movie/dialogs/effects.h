// Effects as components, and what their dialog shows besides them.
#pragma once

#include <lumenfold/dialogs.h>
#include <lumenfold/effects.h>

#include <string>
#include <vector>

#include "frame/owned_handle.h"

namespace lumenfold {

struct ListedEffect {
  std::string name;
  FourCharacterCode type;
};
std::vector<ListedEffect> readEffectList(AtomContainer list);

/// 0 when it names none.
FourCharacterCode effectTypeOf(AtomContainer description);

/// An open effect, with the description of its parameters.
struct Effect {
  OwnedInstance instance;
  OwnedHandle parameters;

  ErrorCode open(ComponentReference component);
  ErrorCode openType(FourCharacterCode type);
  /// Nothing without a component for about boxes.
  void showAboutBox(ModalFilter filter, Word reference) const;
};

/// In an alert that grows with it.
ErrorCode showEffectMessage(ConstCountedText message);

/// A user item's procedure for "None": the picture that a client's resources have for that.
void drawDefaultEffectPicture(ToolboxWindow* dialog, std::int16_t item);

}  // namespace lumenfold
