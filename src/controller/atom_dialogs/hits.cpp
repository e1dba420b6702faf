// What a hit does to its item, and to the parameters that depend on it.

#include <lumenfold/graphic_importers.h>
#include <lumenfold/image_files.h>
#include <lumenfold/preview_dialogs.h>
#include <lumenfold/system_services.h>

#include "controller/atom_dialogs/items.h"
#include "controller/atom_dialogs/pictures.h"
#include "frame/memory.h"

namespace lumenfold {
namespace {

using namespace parameterKind;

// ---- Dependents

void AtomDialogSetItemEnabled(ToolboxDialog* dialog, int number, bool enabled) {
  const DialogItemRef item(dialog, number);
  // Items already in the wanted state aren't invalidated, which avoids needless redrawing whenever
  // a hit switches its dependents again.
  if (item.isActive() == enabled) return;
  item.setActive(enabled);
  invalidateItem(dialog, number);
}

/// The label, or the word between the controls of a pair, is the item before a control.
std::vector<int> switchedItems(const AtomParameter& parameter) {
  // A header was recorded at its top rule, and its two sides and title follow directly: one
  // recorded at 21 gives 21 to 24, and its closing item is added at the end.
  constexpr int headerItems = 4;
  const FourCharacterCode kind = parameter.kind;
  std::vector<int> items;
  if (kind == imageWell) return items;
  for (const PairSide side : parameter.sides()) {
    const int first = parameter.items[side];
    // A slider recorded at 12 also switches its label at 11.
    if (parameter.isField() || kind == slider || kind == swatch) items.push_back(first - 1);
    const int count = kind == header ? headerItems : parameter.itemCount();
    for (int item = first; item < first + count; ++item) items.push_back(item);
  }
  if (parameter.closingItem != 0) items.push_back(parameter.closingItem);
  return items;
}

bool disablesDependents(const AtomParameter& parameter, std::int32_t setting) {
  enum { whenDifferent, whenEqual, whenBelow, whenAbove };
  const auto own = static_cast<std::uint32_t>(setting);
  const auto other = static_cast<std::uint32_t>(parameter.comparedWith);
  // Bits 4 and 5 of the flags choose the comparison. With 0x20 the case is whenBelow, so a setting
  // of 3 compared with 5 disables the dependents. Both sides are compared unsigned, which puts -1
  // above every other number.
  switch (parameter.flags >> 4 & 3) {
    case whenDifferent:
      return own != other;
    case whenEqual:
      return own == other;
    case whenBelow:
      return own < other;
    default:
      return own > other;
  }
}

void AtomDialogSwitchDependents(const FoundControl& control) {
  const auto group =
      std::ranges::find(control.siblings, control.parameter.dependentsId, &AtomParameter::id);
  if (group == control.siblings.end()) return;
  const bool enabled = !disablesDependents(control.parameter, control.setting());
  AtomDialogWalkParameters(group->members, [&](const AtomParameter& member) {
    for (const int item : switchedItems(member))
      AtomDialogSetItemEnabled(control.dialog, item, enabled);
    return noError;
  });
}

// ---- Acting

ErrorCode chooseImage(AtomDialogState& state, const ParameterControl& well) {
  FileDialogReply reply;
  ChooseFileWithPreviewStandard(nullptr, 1, &importableImages, &reply);
  // Cancelling counts as success and leaves the well as it was.
  return reply.good ? AtomDialogSetImage(&reply.file, nullptr, state, well.number()) : noError;
}

void chooseColor(const ParameterControl& control) {
  if (!control.contents()) return;
  const RGBTriple before = storedColor(*control.contents());
  RGBTriple chosen;
  if (!PickColor(PointVH{}, CountedString(control.parameter.label), &before, &chosen)) return;
  control.contents() = bytesOfColor(chosen);
  invalidateItem(control.dialog, control.number());
}

ErrorCode act(AtomDialogState& state, const ParameterControl& control, int item) {
  const FourCharacterCode kind = control.parameter.kind;
  // currentEditItem counts from 0 and lastFocus from 1, so 6 and 7 mean the same field. A hit in
  // the field that had the focus already is reported as stillEditing, which keeps
  // AtomDialogHandleHit from renewing the preview.
  if (control.parameter.isField() && state.dialog->currentEditItem + 1 == state.lastFocus)
    return stillEditing;
  if (kind == imageWell) return chooseImage(state, control);
  if (kind == swatch) chooseColor(control);
  // The setting is the button's index: with the first button at 14, a hit on 16 gives 2.
  if (kind == radioButtons) control.setSetting(item - control.number());
  if (kind == checkBox) control.setSetting(control.setting() == 0);
  return noError;
}

ErrorCode importPicture(const FileSpec& file, RecordedPicture*** out) {
  InstanceReference opened = 0;
  if (const ErrorCode error = OpenImporterForFile(&file, &opened)) return error;
  const OwnedInstance importer(opened);
  return static_cast<ErrorCode>(GraphicImporterGetAsPicture(importer, out));
}

}  // namespace

ErrorCode AtomDialogItemHit(ToolboxDialog* dialog, AtomDialogState& state, std::int16_t item) {
  // Item 0 stands for a real hit, whose number is in the state, and acts on the control. Any other
  // number only brings the dependents and the focus up to date.
  const int number = item != 0 ? item : state.hitItem;
  if (number <= state.baseItemCount) return unsupportedFeatureError;
  const auto control = controlAtItem(state, number);
  if (!control) return parameterError;
  const ErrorCode result = item == 0 ? act(state, *control, number) : noError;
  if (control->parameter.hasDependents()) AtomDialogSwitchDependents(*control);
  // Must follow act(), which compares with the focus of the previous hit. Without a focus
  // currentEditItem is negative; adding 1 to -1 would give 0 there, and UINT16_MAX keeps that from
  // matching.
  state.lastFocus = dialog->currentEditItem >= 0
                        ? static_cast<std::uint16_t>(dialog->currentEditItem + 1)
                        : UINT16_MAX;
  return result;
}

ErrorCode AtomDialogHandleHit(ToolboxDialog* dialog, AtomDialogState& state) {
  const ErrorCode result = AtomDialogItemHit(dialog, state, 0);
  if (result == noError) AtomDialogSetPreviewItem(dialog, state, 0);
  return result;
}

ErrorCode AtomDialogSetImage(const FileSpec* file, RecordedPicture** picture,
                             AtomDialogState& state, int item) {
  const auto well = controlAtItem(state, item);
  // A well has contents once a value has been shown in it; before that it takes no image.
  const bool takesOne = well && well->parameter.kind == imageWell && well->contents();
  if (takesOne && !picture && file) {
    if (const ErrorCode error = importPicture(*file, &picture)) return error;
  }
  // Takes over the picture whether it was passed in or just imported, and also when the item turns
  // out not to take one. Callers must not use the handle afterwards.
  const OwnedHandle owned(asHandle(picture));
  if (!takesOne || !picture) return noError;
  const auto bytes = bytesOf(owned);
  // The bytes are copied, because the handle doesn't outlive this call.
  well->contents().emplace(bytes.begin(), bytes.end());
  invalidateItem(state.dialog, item);
  return noError;
}

}  // namespace lumenfold
