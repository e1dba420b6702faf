#include "toolbox/file_dialogs/custom_items.h"

#include <lumenfold/file_dialogs.h>
#include <lumenfold/geometry.h>

#include "drawing/geometry/rectangles.h"
#include "frame/memory.h"
#include "toolbox/dialogs/dialogs.h"
#include "toolbox/file_dialogs/native_layout.h"
#include "toolbox/windows/native_geometry.h"
#include "toolbox/windows/window_list.h"

namespace lumenfold {
namespace {

using platform::HWND;

Rectangle boundsOfItem(ToolboxDialog* dialog, int item) {
  return (*controlOfItem(dialog, item))->rectangle;
}

/// Of the standard items.
enum class Side { left, right, above, below, offScreen };

/// The client's dialog is stretched over the holder: each item keeps its size and its relative
/// place.
class Layout {
 public:
  Layout(ToolboxDialog* dialog, const Rectangle& bounds, int standardItems)
      : dialog_(dialog), whole_(movedTo(bounds, 0, 0)), standard_(boundsOfItem(dialog, 1)) {
    for (std::int16_t item = 1; item <= standardItems; ++item) {
      const Rectangle each = boundsOfItem(dialog, item);
      if (meet(each, whole_)) standard_ = enclosing(standard_, each);
      DialogHideItem(dialog, item);
    }
    const Rectangle standardAlone = standard_;
    for (int item = standardItems + 1; item <= DialogCountItems(dialog); ++item)
      items_.push_back({static_cast<std::int16_t>(item), boundsOfItem(dialog, item), {}});
    for (Item& item : items_) {
      if (meet(item.bounds, standardAlone)) item.bounds = rowOfItsOwn(item);
      item.side = sideOf(item.bounds, standardAlone);
    }
  }

  void arrangeAround(std::span<const HWND> systemControls) {
    stretchOver(movedTo(frameOnScreen(nativeWindowOf(dialog_)), 0, 0));
    keepClearOf(systemControls);
    SizeWindowRecord(dialog_, client_.right, client_.bottom, false);
    moveNativeChildren(systemControls, shift_.h, shift_.v);
    for (const Item& item : items_) {
      const ControlHandle control = controlOfItem(dialog_, item.number);
      ControlMoveTo(control, item.bounds.left, item.bounds.top);
    }
  }

 private:
  struct Item {
    std::int16_t number;
    Rectangle bounds;
    Side side;
  };

  /// An item among the standard ones goes below them, where none of the client's others is.
  Rectangle rowOfItsOwn(const Item& item) {
    constexpr int margin = 8, gap = 12;
    const auto rowBelow = [&](int bottom) { return movedTo(item.bounds, margin, bottom + gap); };
    Rectangle row = rowBelow(standard_.bottom);
    const auto inTheWay = [&] {
      return std::ranges::find_if(items_, [&](const Item& other) {
        return other.number != item.number && meet(other.bounds, row);
      });
    };
    for (auto other = inTheWay(); other != items_.end(); other = inTheWay())
      row = rowBelow(other->bounds.bottom);
    standard_.bottom = row.bottom;
    whole_.bottom += heightOf(row) + gap;
    return row;
  }

  Side sideOf(const Rectangle& bounds, const Rectangle& standard) const {
    if (!meet(bounds, whole_)) return Side::offScreen;
    if (bounds.right <= standard.left) return Side::left;
    if (bounds.top >= standard.bottom) return Side::below;
    return bounds.left >= standard.right ? Side::right : Side::above;
  }

  void stretchOver(const Rectangle& frame) {
    Rectangle all = standard_;
    for (const Item& item : items_)
      if (item.side != Side::offScreen) all = enclosing(all, item.bounds);
    shift_ = {static_cast<std::int16_t>(standard_.top - all.top),
              static_cast<std::int16_t>(standard_.left - all.left)};
    client_ = frame;
    client_.right += widthOf(all) - widthOf(standard_);
    client_.bottom += heightOf(all) - heightOf(standard_);
    const Rectangle target{0, 0, all.bottom > standard_.bottom ? client_.bottom : frame.bottom,
                           all.right > standard_.right ? client_.right : frame.right};
    if (isEmpty(whole_)) return;
    for (Item& item : items_) {
      PointVH corner{item.bounds.top, item.bounds.left};
      MapPoint(&corner, &whole_, &target);
      item.bounds = movedTo(item.bounds, corner.h, corner.v);
    }
  }

  /// Stretching knows nothing of the system's controls, which would hide what comes to lie on them.
  void keepClearOf(std::span<const HWND> systemControls) {
    Rectangle system = nativeChildBounds(systemControls.front());
    for (const HWND each : systemControls)
      if (const Rectangle bounds = nativeChildBounds(each); !isEmpty(bounds))
        system = enclosing(system, bounds);
    for (const Item& item : items_) {
      if (item.side == Side::left)
        shift_.h = static_cast<std::int16_t>(std::max(+shift_.h, item.bounds.right - system.left));
      if (item.side == Side::above)
        shift_.v = static_cast<std::int16_t>(std::max(+shift_.v, item.bounds.bottom - system.top));
    }
    system = offset(system, shift_.h, shift_.v);
    makeRoomFor(system);

    constexpr int gap = 6;
    int across = 0, down = 0;
    for (const Item& item : items_) {
      if (item.side == Side::right)
        across = std::max(across, system.right + gap - item.bounds.left);
      if (item.side == Side::below) down = std::max(down, system.bottom + gap - item.bounds.top);
    }
    for (Item& item : items_) {
      item.bounds = offset(item.bounds, item.side == Side::right ? across : 0,
                           item.side == Side::below ? down : 0);
      if (item.side != Side::offScreen) makeRoomFor(item.bounds);
    }
  }

  void makeRoomFor(const Rectangle& bounds) {
    constexpr int margin = 8;
    client_ = enclosing(client_, offset(bounds, margin, margin));
  }

  ToolboxDialog* const dialog_;
  Rectangle whole_, standard_;  // as the client has laid them out, with the rows below
  std::vector<Item> items_;     // the client's own
  Rectangle client_{};          // of the holder, once it has grown
  PointVH shift_{};             // of the system's controls
};

void addItems(ToolboxDialog* dialog, std::int16_t dialogId, int standardItems) {
  const auto window = readDialogTemplate(LoadResourceById("DLOG"_4cc, dialogId));
  if (!window) return;
  auto items = readItemTemplates(LoadResourceById("DITL"_4cc, window->itemsId));
  if (!items) return;
  constexpr std::int16_t standIn = 127;  // a kind that makes a user item
  for (int index = 0; ItemTemplate & item : *items)
    if (index++ < standardItems) item.kind = standIn;
  const std::vector<HWND> systemControls = nativeChildrenOf(nativeWindowOf(dialog));
  appendItems(dialog, *items, appendMethod::overlay + appendMethod::withoutResizing);
  if (DialogCountItems(dialog) > standardItems)
    Layout(dialog, window->bounds, standardItems).arrangeAround(systemControls);
}

}  // namespace

ToolboxDialog* AttachCustomDialogItems(HWND holder, std::int16_t dialogId, int standardItems,
                                       ControlClickFilter filter) {
  auto* const dialog = static_cast<ToolboxDialog*>(AllocateClearedPointer(sizeof(ToolboxDialog)));
  if (!dialog) return nullptr;
  platform::SetPropA(holder, dialogProperty, fromWord<void*>(1));
  if (!AttachPortToNativeWindow(holder, dialog, 0) || !turnIntoDialog(dialog)) {
    DetachCustomDialog(dialog);
    platform::RemovePropA(holder, dialogProperty);
    return nullptr;
  }
  dialog->reference = fileDialogReference;
  listOf(dialog).isModalRunning = true;
  addItems(dialog, dialogId, standardItems);
  setItemClickFilters(dialog, filter);
  return dialog;
}

void DetachCustomDialog(ToolboxDialog* dialog) {
  HideWindowRecord(dialog);
  platform::RemovePropA(nativeWindowOf(dialog), dialogProperty);
  emptyDialog(dialog);
  destroyRecord(dialog->itemList);
  DetachPortFromNativeWindow(dialog);
  DisposePointerBlock(dialog);
}

}  // namespace lumenfold
