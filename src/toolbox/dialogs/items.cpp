// A dialog's items: adding, asking and changing them.

#include <lumenfold/errors.h>

#include "drawing/geometry/rectangles.h"
#include "frame/operations.h"
#include "frame/owned_handle.h"
#include "toolbox/dialogs/dialogs.h"

namespace lumenfold {
namespace {

DialogItem* itemAt(const ToolboxDialog* dialog, int item) {
  const std::span<DialogItem> items = itemsOf(dialog);
  return item >= 1 && item <= std::ssize(items) ? &items[static_cast<std::size_t>(item - 1)]
                                                : nullptr;
}

Rectangle boundsOf(ControlHandle control) { return control ? (*control)->rectangle : Rectangle{}; }

std::int16_t countItems(ToolboxDialog* dialog) {
  return static_cast<std::int16_t>(itemsOf(dialog).size());
}

// ---- Adding and removing

/// Where the top left corners of new items go. On an axis with 0 they stay.
PointVH cornerOfNewItems(const ToolboxDialog* dialog, int method) {
  if (method == appendMethod::atRight) return {0, dialog->portRect.right};
  if (method == appendMethod::atBottom) return {dialog->portRect.bottom, 0};
  const Rectangle bounds = boundsOf(controlOfItem(dialog, -method));
  return {bounds.top, bounds.left};
}

ControlHandle makeControl(ToolboxDialog* dialog, const ItemTemplate& item, PointVH corner) {
  ControlTemplate wanted = controlTemplateOf(item);
  const Rectangle bounds = movedTo(wanted.bounds, corner.h ? corner.h : wanted.bounds.left,
                                   corner.v ? corner.v : wanted.bounds.top);
  if (wanted.definition == controlDefinition::staticText)
    wanted.title = withParameterTexts(wanted.title);
  const ControlHandle control =
      ControlCreate(dialog, &bounds, CountedString(wanted.title), wanted.visible, wanted.value,
                    wanted.minimum, wanted.maximum, wanted.definition, 0);
  if (!item.enabled && wanted.definition != controlDefinition::userItem)
    ControlSetHilite(control, inactiveHilite);
  return control;
}

void growFor(ToolboxDialog* dialog, const Rectangle& added, int method) {
  constexpr int margin = 10;
  const Rectangle area = dialog->portRect;
  Rectangle wanted = method == appendMethod::overlay ? enclosing(area, added) : area;
  if (method == appendMethod::atRight) wanted.right += widthOf(added) + margin;
  if (method == appendMethod::atBottom) wanted.bottom += heightOf(added) + margin;
  if (wanted != area)
    SizeWindowRecord(dialog, static_cast<std::int16_t>(widthOf(wanted)),
                     static_cast<std::int16_t>(heightOf(wanted)), true);
}

void appendFromResource(ToolboxDialog* dialog, Handle items, std::int16_t method) {
  if (dialog) appendItems(dialog, readItemTemplates(items).value_or(ItemTemplates()), method);
}

void shortenItems(ToolboxDialog* dialog, std::int16_t count) {
  for (; count > 0 && countItems(dialog) > 0; --count) {
    const ControlHandle last = itemsOf(dialog).back().control;
    --listOf(dialog).count;
    ControlDispose(last);
  }
}

// ---- Asking and changing

void getItemInfo(ToolboxDialog* dialog, std::int16_t item, std::int16_t* kind,
                 ControlHandle* control, Rectangle* bounds) {
  const DialogItem* const found = itemAt(dialog, item);
  if (!found) return;
  if (kind) *kind = found->enabled ? found->kind : found->kind | itemKind::disabled;
  if (control) *control = found->control;
  if (bounds) *bounds = boundsOf(found->control);
}

std::int16_t getItemControl(ToolboxDialog* dialog, std::int16_t item, ControlHandle* out) {
  getItemInfo(dialog, item, nullptr, out, nullptr);
  return !itemAt(dialog, item);
}

/// Answers the control that the item has from now on.
ControlHandle changeContents(ToolboxDialog* dialog, std::int16_t item, const DialogItem& old,
                             std::int16_t kind, Word contents) {
  if (contents == toWord(old.control)) return old.control;
  if (kind != itemKind::user) {
    ControlDispose(old.control);
    return fromWord<ControlHandle>(contents);
  }
  ControlHandle control = old.control;
  if (old.kind != itemKind::user) {
    const Rectangle bounds = boundsOf(control);
    const bool visible = !control || (*control)->visible;
    ControlDispose(control);
    control =
        ControlCreate(dialog, &bounds, nullptr, visible, 0, 0, 1, controlDefinition::userItem, 0);
  }
  if (control) kCtrlSetUserProc((*control)->component, item, fromWord<UserItemProc>(contents));
  return control;
}

void placeControl(ControlHandle control, const Rectangle bounds) {
  const bool visible = (*control)->visible;
  ControlHide(control);
  ControlMoveTo(control, bounds.left, bounds.top);
  ControlResize(control, static_cast<std::int16_t>(widthOf(bounds)),
                static_cast<std::int16_t>(heightOf(bounds)));
  if (visible) ControlShow(control);
}

void setItemInfo(ToolboxDialog* dialog, std::int16_t item, std::int16_t kindAndFlag,
                 DialogItemContents contents, const Rectangle* bounds) {
  if (!itemAt(dialog, item)) return;
  const DialogItem old = *itemAt(dialog, item);
  const Rectangle before = boundsOf(old.control), wanted = bounds ? *bounds : before;
  const auto kind = static_cast<std::int16_t>(kindAndFlag & (itemKind::disabled - 1));
  const bool enabled = !(kindAndFlag & itemKind::disabled);
  const ControlHandle control = changeContents(dialog, item, old, kind, contents.word);
  *itemAt(dialog, item) = {control, kind, enabled};
  if (kind != itemKind::user) ControlSetHilite(control, enabled ? activeHilite : inactiveHilite);
  if (control && wanted != before) placeControl(control, wanted);
}

void hideItem(ToolboxDialog* dialog, std::int16_t item) {
  ControlHide(controlOfItem(dialog, item));
}
void showItem(ToolboxDialog* dialog, std::int16_t item) {
  ControlShow(controlOfItem(dialog, item));
}

std::int16_t findItem(ToolboxDialog* dialog, PointVH point) {
  for (std::int16_t index = 0; const DialogItem& item : itemsOf(openDialogOf(dialog))) {
    if (isInside(point, boundsOf(item.control))) return index;
    ++index;
  }
  return -1;
}

ErrorCode setDefaultItem(ToolboxDialog* dialog, std::int16_t item) {
  if (!dialog || item > countItems(dialog)) return noError;
  dialog->defaultItem = std::max<std::int16_t>(item, 0);
  const DialogItem* const found = itemAt(dialog, item);
  if (found && found->kind == itemKind::button && found->control)
    kCtrlMakeDefault((*found->control)->component);
  return noError;
}

ErrorCode setCancelItem(ToolboxDialog* dialog, std::int16_t item) {
  if (dialog && item <= countItems(dialog)) dialog->cancelItem = item;
  return noError;
}

void selectEditText(ToolboxDialog* dialog, std::int16_t item, std::int16_t start,
                    std::int16_t end) {
  const DialogItem* const found = itemAt(dialog, item);
  if (found && found->kind == itemKind::editText && found->control)
    kCtrlSelectText((*found->control)->component, start, end);
}

constexpr Implementation operations[] = {
    implements<DialogAppendItems, appendFromResource>(),
    implements<DialogCountItems, countItems>(),
    implements<DialogShortenItems, shortenItems>(),
    implements<DialogGetItemInfo, getItemInfo>(),
    implements<DialogGetItemControl, getItemControl>(),
    implements<DialogSetItemInfo, setItemInfo>(),
    implements<DialogHideItem, hideItem>(),
    implements<DialogShowItem, showItem>(),
    implements<DialogFindItem, findItem>(),
    implements<DialogSetDefaultItem, setDefaultItem>(),
    implements<DialogSetCancelItem, setCancelItem>(),
    implements<DialogSelectEditText, selectEditText>(),
};
const OperationList itemOperations{operations};

}  // namespace

std::span<DialogItem> itemsOf(const ToolboxDialog* dialog) {
  if (!dialog || !dialog->itemList) return {};
  DialogItemList& list = listOf(dialog);
  return {reinterpret_cast<DialogItem*>(&list + 1), static_cast<std::size_t>(list.count)};
}

void appendItems(ToolboxDialog* dialog, const ItemTemplates& items, std::int16_t method) {
  const bool resizes = method < appendMethod::withoutResizing;
  if (!resizes) method -= appendMethod::withoutResizing;
  if ((!dialog->itemList && !makeItemList(dialog)) || items.empty()) return;
  const std::size_t count = itemsOf(dialog).size() + items.size();
  const auto length =
      static_cast<std::int64_t>(sizeof(DialogItemList) + count * sizeof(DialogItem));
  if (count > INT16_MAX || setHandleLength(dialog->itemList, length) != noError) return;

  const PointVH corner = cornerOfNewItems(dialog, method);
  std::vector<DialogItem> made;
  for (const ItemTemplate& item : items) {
    made.push_back({makeControl(dialog, item, corner), item.kind, item.enabled});
    if (made.back().control) continue;
    for (const DialogItem& each : made) ControlDispose(each.control);
    return;
  }
  listOf(dialog).count = static_cast<std::int16_t>(count);
  std::ranges::copy(made, itemsOf(dialog).last(made.size()).begin());

  Rectangle added = boundsOf(made.front().control);
  for (const DialogItem& each : made) added = enclosing(added, boundsOf(each.control));
  if (resizes) growFor(dialog, added, method);
}

ControlHandle controlOfItem(const ToolboxDialog* dialog, int item) {
  const DialogItem* const found = itemAt(dialog, item);
  return found ? found->control : nullptr;
}

ControlHandle activeControlOfItem(const ToolboxDialog* dialog, int item) {
  const ControlHandle control = controlOfItem(dialog, item);
  return control && (*control)->hilite == activeHilite ? control : nullptr;
}

std::int16_t DialogItemNumberOfControl(const ToolboxDialog* dialog, ControlHandle control) {
  const std::span<DialogItem> items = itemsOf(dialog);
  const auto found = std::ranges::find(items, control, &DialogItem::control);
  return control && found != items.end() ? static_cast<std::int16_t>(found - items.begin() + 1) : 0;
}

bool controlHasFocus(ControlHandle control) {
  std::uint16_t focused = 0;
  if (control) kCtrlIsFocused((*control)->component, &focused);
  return focused;
}

std::int16_t focusedEditItem(const ToolboxDialog* dialog) {
  for (int item = 1; const DialogItem* each = itemAt(dialog, item); ++item)
    if (each->kind == itemKind::editText && controlHasFocus(each->control))
      return static_cast<std::int16_t>(item - 1);
  return -1;
}

void setItemClickFilters(const ToolboxDialog* dialog, ControlClickFilter filter) {
  for (int item = 1; const DialogItem* each = itemAt(dialog, item); ++item)
    if (each->control) kCtrlSetClickFilter((*each->control)->component, filter);
}

}  // namespace lumenfold
