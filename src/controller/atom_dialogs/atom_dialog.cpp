/*
 * Builds a dialog's parameter items from a description, shows them a page at a time and takes them
 * away again. Building copies the description, reads the parameters from the copy, lays out their
 * items, and then shows the first page and the values. The state carries everything between the
 * calls: items above baseItemCount are the ones built, and pageEnds divides them into pages.
 * Disposing relies on that count and on the saved pane bounds to put the dialog back.
 */
#include "controller/atom_dialogs/atom_dialog.h"

#include <lumenfold/shapes.h>

#include "controller/atom_dialogs/items.h"
#include "controller/atom_dialogs/layout.h"
#include "drawing/ports/ports.h"
#include "toolbox/menus/menus.h"

namespace lumenfold {
namespace {

// The items may reach below the pane, so the area is stretched to the lowest row: a pane ending at
// 200 with a lowest row of 350 is erased to 350. It never shrinks below the pane.
void erasePane(const AtomDialogState& state) {
  Rectangle used = state.paneBounds;
  used.bottom = static_cast<std::int16_t>(std::clamp<int>(state.lowestRow, used.bottom, INT16_MAX));
  EraseRectangle(&used);
  WindowInvalidateRect(&used);
}

ErrorCode makeItems(AtomContainer description, AtomDialogState& state) {
  state.workingCopy = {};
  if (const ErrorCode error =
          AtomContainerCopySubtree(description, rootAtom, state.workingCopy.place()))
    return error;
  if (const ErrorCode error = readParameters(state.workingCopy, &state.parameters)) return error;
  if (const ErrorCode error = ParameterLayout(state).layOut()) return error;
  AtomDialogShowPage(state.dialog, state, 0);
  startTakingDrops(state);
  if (const ErrorCode error = AtomDialogWalkParameters(state.parameters, [&](AtomParameter& each) {
        return AtomDialogShowParameterValue(state, each, state.values);
      }))
    return error;
  // Passes each built item through the hit routine once, so that dependents agree with the values
  // just shown. With 3 items before and 5 after, these are 4 and 5.
  for (std::int16_t item = state.baseItemCount; item < state.builtItemCount;)
    AtomDialogItemHit(state.dialog, state, ++item);
  return noError;
}

}  // namespace

ErrorCode AtomDialogBuild(ToolboxDialog* dialog, AtomContainer description,
                          AtomDialogState& state) {
  constexpr std::int16_t usualFirstMenuId = -8000;
  const CurrentPortScope scope;
  SetCurrentPort(dialog);
  state.dialog = dialog;
  state.firstEditItem = state.hitItem = state.pagePopUpItem = 0;
  if (state.firstMenuId == 0) state.firstMenuId = usualFirstMenuId;
  state.baseItemCount = state.builtItemCount = DialogCountItems(dialog);
  // No page is current yet. With 0 here, showing the first page would return at once.
  state.currentPage = -1;
  state.lowestRow = 0;

  // The pane has a window of its own, which would take the clicks from the items.
  const DialogItemRef pane(dialog, state.paneItem);
  const Rectangle bounds = state.paneBounds = pane.bounds();
  // Leaves the pane no height; its bounds are kept in the state for disposal.
  pane.setBounds({bounds.top, bounds.left, bounds.top, bounds.right});

  if (const ErrorCode error = makeItems(description, state)) {
    state.workingCopy = {};
    state.parameters.clear();
    return error;
  }
  if (state.selectsFirstField) DialogItemRef(dialog, state.firstEditItem).selectText();
  return noError;
}

void AtomDialogDispose(ToolboxDialog* dialog, AtomDialogState& state) {
  // Makes a second disposal, or one without a build, do nothing.
  if (!state.dialog) return;
  const CurrentPortScope scope;
  SetCurrentPort(dialog);
  stopTakingDrops(state);
  state.preview.reset();
  state.workingCopy = {};
  state.parameters.clear();
  // Counts from the dialog's present length, so that items added behind the built ones go too.
  DialogShortenItems(dialog,
                     static_cast<std::int16_t>(DialogCountItems(dialog) - state.baseItemCount));
  DialogItemRef(dialog, state.paneItem).setBounds(state.paneBounds);
  erasePane(state);
  for (const MenuHandle menu : std::exchange(state.menus, {})) {
    removeFromMenuList(menu);
    MenuDispose(menu);
  }
  state.pageEnds.clear();
  state.dialog = nullptr;
}

void AtomDialogShowPage(ToolboxDialog* dialog, AtomDialogState& state, int page) {
  if (page < 0 || page >= std::ssize(state.pageEnds) || page == state.currentPage) return;
  const CurrentPortScope scope;
  SetCurrentPort(dialog);
  state.currentPage = page;
  // A page begins behind the last item of the one before. With 3 base items and page ends 8 and
  // 12, page 0 has items 4 to 8 and page 1 has 9 to 12.
  const int before = page == 0 ? state.baseItemCount : state.pageEnds[page - 1];
  const int last = state.pageEnds[page];
  for (int item = state.baseItemCount + 1; item <= state.builtItemCount; ++item)
    if (item <= before || item > last) DialogHideItem(dialog, static_cast<std::int16_t>(item));
  erasePane(state);
  int firstField = 0;
  for (int number = before + 1; number <= last; ++number) {
    const DialogItemRef item(dialog, number);
    // Items that have been put away stay hidden when their page is shown, and can't receive the
    // selection.
    if (isPutAway(item)) continue;
    ControlShow(item.control());
    if (firstField == 0 && item.kind() == itemKind::editText) firstField = number;
  }
  DialogItemRef(dialog, firstField).selectText();
}

}  // namespace lumenfold
