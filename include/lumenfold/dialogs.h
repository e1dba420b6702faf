// Dialogs and alerts: windows whose items are controls, made from 'DLOG', 'ALRT' and 'DITL'.
//
//   ToolboxDialog* dialog = DialogCreateFromResource(128, nullptr, inFront);
//   ShowWindowRecord(dialog);
//   for (std::int16_t item = 0; item != ok && item != cancel;) DialogRunModal(nullptr, &item);
//   DialogDispose(dialog);
//
// Items are numbered from 1; an operation on an item that isn't there does nothing.
#pragma once

#include <lumenfold/control_components.h>
#include <lumenfold/events.h>

namespace lumenfold {

struct ToolboxDialog : ToolboxWindow {
  Handle itemList;
  Word unused;
  /// One less than the number of the edit text that has the focus; -1 for none. Right while a
  /// filter runs.
  std::int16_t currentEditItem;
  std::int16_t cancelItem, defaultItem;  // 0: none
};

/// Any other kind makes a user item. Static texts and icons never report a click.
namespace itemKind {
inline constexpr std::int16_t user = 0, button = 4, checkBox = 5, radioButton = 6, staticText = 8,
                              rightAlignedText = 9, editText = 16, icon = 32, picture = 64;
inline constexpr std::int16_t control = 7;  // of a 'CNTL' resource
/// Added to one of them: it reports no hits, and an edit text takes no typing.
inline constexpr std::int16_t disabled = 0x80;
}  // namespace itemKind

// ---- Making and ending

/// Storage that is given stays the caller's, and so does its item list in the end. The dialog is
/// owned by the front window, and goes with it, unless `behind` is asOwnerlessDialog. Close it all
/// the same: if it was modal, the other windows wait for that. The reference is not kept.
using CreateDialogSignature = ToolboxDialog*(void* storage, const Rectangle* bounds,
                                             ConstCountedText title, bool visible,
                                             std::int16_t frame, Word behind, bool closeBox,
                                             Word reference, Handle items);
inline constexpr Operation<0x0c, 3, CreateDialogSignature> DialogCreate;
inline constexpr Operation<0x0c, 45, CreateDialogSignature> DialogCreate45;
/// Null when the 'DLOG' or its 'DITL' is missing.
inline constexpr Operation<0x0c, 4, ToolboxDialog*(std::int16_t id, void* storage, Word behind)>
    DialogCreateFromResource;

/// Codes behind a 'DLOG' or 'ALRT'. Any other leaves its bounds as they are.
namespace dialogPosition {
inline constexpr std::uint16_t centred = 0x280A, centredAlert = 0x300A, centredToo = 0x700A,
                               atFrontWindow = 0xB00A;
}

/// Ends window and controls; the first window of the list is the current port afterwards. The owner
/// of a modal one comes to the front, over windows that were opened meanwhile: show them later.
inline constexpr Operation<0x0c, 6, void(ToolboxDialog*)> DialogClose;
/// The same, and frees record and item list when the library has allocated the record.
inline constexpr Operation<0x0c, 7, void(ToolboxDialog*)> DialogDispose;

// ---- Items

/// `overlay` leaves the new items where they are, `atRight` puts the left of each at the window's
/// right edge, `atBottom` the top of each at the lower edge: append rows one by one. These make the
/// window grow as the items need, unless `withoutResizing` is added. Minus an item's number puts
/// each of them at that item's corner.
namespace appendMethod {
inline constexpr std::int16_t overlay = 0, atRight = 1, atBottom = 2, withoutResizing = 1000;
}
inline constexpr Operation<0x0c, 33, void(ToolboxDialog*, Handle items, std::int16_t method)>
    DialogAppendItems;
inline constexpr Operation<0x0c, 34, std::int16_t(ToolboxDialog*)> DialogCountItems;
/// Disposes of the last ones.
inline constexpr Operation<0x0c, 35, void(ToolboxDialog*, std::int16_t count)> DialogShortenItems;

/// Each of the three may be null.
inline constexpr Operation<0x0c, 24,
                           void(ToolboxDialog*, std::int16_t item, std::int16_t* kind,
                                ControlHandle* control, Rectangle* bounds)>
    DialogGetItemInfo;
/// 1 when there is no such item, else 0.
inline constexpr Operation<0x0c, 47,
                           std::int16_t(ToolboxDialog*, std::int16_t item, ControlHandle* out)>
    DialogGetItemControl;

/// An item's control or, for a user item, the procedure that draws it.
struct DialogItemContents {
  DialogItemContents() = default;
  DialogItemContents(std::nullptr_t) : word(0) {}
  DialogItemContents(ControlHandle control) : word(toWord(control)) {}
  DialogItemContents(UserItemProc draw) : word(toWord(draw)) {}
  Word word;
};
/// A control other than the item's own takes that one's place and belongs to the dialog then.
inline constexpr Operation<0x0c, 25,
                           void(ToolboxDialog*, std::int16_t item, std::int16_t kind,
                                DialogItemContents, const Rectangle* bounds)>
    DialogSetItemInfo;

inline constexpr Operation<0x0c, 13, void(ToolboxDialog*, std::int16_t item)> DialogHideItem;
inline constexpr Operation<0x0c, 14, void(ToolboxDialog*, std::int16_t item)> DialogShowItem;
/// The first item at a local point, counted from 0; -1 for none.
inline constexpr Operation<0x0c, 15, std::int16_t(ToolboxDialog*, PointVH)> DialogFindItem;

/// What return and escape hit while the dialog is modal, whatever has the focus. Both answer 0. An
/// edit text of several lines gets its returns only while the default item is 0: a filter can see
/// to that whenever `currentEditItem` says that this text has the focus.
inline constexpr Operation<0x0c, 38, ErrorCode(ToolboxDialog*, std::int16_t item)>
    DialogSetDefaultItem;
inline constexpr Operation<0x0c, 39, ErrorCode(ToolboxDialog*, std::int16_t item)>
    DialogSetCancelItem;
inline constexpr Operation<0x0c, 40, ErrorCode(ToolboxDialog*, bool)> DialogSetOptionNoOp;

/// Not the background: to be rid of what a film has left, call EraseRectangle before.
inline constexpr Operation<0x0c, 11, void(ToolboxDialog*)> DialogDrawItems;
/// Only user items need it: the others paint themselves.
inline constexpr Operation<0x0c, 12, void(ToolboxDialog*, ScanRegion**)> DialogUpdateItems;

// ---- Texts

/// Of static and edit texts; that of a button is its control's title.
inline constexpr Operation<0x0c, 28, void(ControlHandle, CountedText out)> DialogGetItemText;
inline constexpr Operation<0x0c, 29, void(ControlHandle, ConstCountedText)> DialogSetItemText;
/// Gives the item the focus too.
inline constexpr Operation<
    0x0c, 27, void(ToolboxDialog*, std::int16_t item, std::int16_t start, std::int16_t end)>
    DialogSelectEditText;
/// For the first ^0 to ^3 in static texts that are made from now on. Null is an empty text.
inline constexpr Operation<
    0x0c, 26, void(ConstCountedText, ConstCountedText, ConstCountedText, ConstCountedText)>
    DialogSetParamTexts;

// ---- Modal dialogs

/// Sees the loop's events, and before the items do, clicks in some kinds of them and what is typed
/// into edit texts, except for return, backspace, arrows and the like. A character comes as a
/// keyDownEvent whose message is the character, not its key's code. It isn't asked about what is
/// pasted.
///
/// With the answer true, an item doesn't get the click or character, and an item number left then
/// ends the loop. For the loop's own events, such as a click in the close box, neither counts:
/// leave the number for the next null event.
using ModalFilter = bool (*)(ToolboxDialog*, ToolboxEvent*, std::int16_t* item);

/// Runs the front dialog until an item is hit, as an edit text also is by getting the focus and by
/// each change. Clicks and characters that wait when it first runs are thrown away. Without a
/// dialog, nothing is stored. The other windows stay disabled until the dialog is closed. Tab moves
/// the focus, and begins behind the first item when none has it.
inline constexpr Operation<0x0c, 8, void(ModalFilter, std::int16_t* item)> DialogRunModal;
/// Draws on an update event of this dialog. Always false.
inline constexpr Operation<0x0c, 36, bool(ToolboxDialog*, ToolboxEvent*, std::int16_t* item)>
    DialogStandardFilter;
inline constexpr Operation<0x0c, 37, ErrorCode(ModalFilter* out)> DialogGetStandardFilter;
/// Modal until it is closed, in the client's own event loop.
inline constexpr Operation<0x0c, 48, void(ToolboxDialog*)> DialogBeginMovableModal;

/// Escape, or '.' with control.
inline constexpr Operation<0x0e, 24, bool(const ToolboxEvent*)> EventIsCancel;
/// Takes such an event, and leaves other keys. `out` may be null.
inline constexpr Operation<0x0e, 25, bool(ToolboxEvent* out)> EventCheckUserCancel;

// ---- Modeless dialogs. Tab, return and escape only come to the client's event loop, as keys;
// kCtrlFocus moves the focus. Updates come again until they are given to DialogHandleEvent.

/// Gets the hits of a dialog outside DialogRunModal, of which there are no events: a click as a
/// mouse-down whose message is the item, an edit text's focus and changes as a key-down, and
/// painting as an update with item 0.
using ModelessFilter = void (*)(ToolboxEvent*, ToolboxDialog*, std::int16_t item);
inline constexpr Operation<0x0c, 46, void(ToolboxDialog*, ModelessFilter)> DialogSetEventFilter;

/// Whether an event is the front dialog's business.
inline constexpr Operation<0x0c, 9, bool(const ToolboxEvent*)> DialogWantsEvent;
/// Draws on an update. True for a mouse-down in a window, whose message is then the item, and for a
/// key in an edit text.
inline constexpr Operation<0x0c, 10,
                           bool(const ToolboxEvent*, ToolboxDialog** out, std::int16_t* item)>
    DialogHandleEvent;

/// The parts that a ClickReporter is told.
namespace hitPart {
inline constexpr std::int16_t click = 1, editing = 3, painting = 6;
}

// ---- Alerts: each answers the item that was hit, or 0 when its resources are missing. Escape hits
// none, unless the filter calls DialogSetCancelItem.

using AlertSignature = std::int16_t(std::int16_t id, ModalFilter);
inline constexpr Operation<0x0c, 20, AlertSignature> AlertRunNoIcon;
inline constexpr Operation<0x0c, 21, AlertSignature> AlertRunStopIcon;
inline constexpr Operation<0x0c, 22, AlertSignature> AlertRunInfoIcon;
inline constexpr Operation<0x0c, 23, AlertSignature> AlertRunExclamationIcon;
/// How often the last alert had been shown in a row before. It chooses the default item.
inline constexpr Operation<0x0c, 30, std::int16_t()> DialogGetAlertStage;

}  // namespace lumenfold
