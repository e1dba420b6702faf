// Conveniences for dialogs that components and clients put up.
#pragma once

#include <lumenfold/dialogs.h>

namespace lumenfold {

namespace loadDialogFlag {
inline constexpr std::uint32_t firstItemIsDefault = 1, secondItemCancels = 2;
inline constexpr std::uint32_t tracksCursor = 4;  // without effect
inline constexpr std::uint32_t movable = 8;       // whatever frame the 'DLOG' names
}  // namespace loadDialogFlag

/// Opens in front, placed by the 'DLOG' position code. Null when the 'DLOG' or its 'DITL' is
/// missing.
inline constexpr Operation<
    2, 581, ToolboxDialog*(std::int16_t id, void* storage, Word unused, std::uint32_t flags)>
    LoadDialogById;
/// Storage that was given to LoadDialogById stays the caller's.
inline constexpr Operation<2, 646, void(ToolboxDialog*)> DialogDisposeWithItems;

/// The standard filter, for a movable dialog: the system drags it.
inline constexpr Operation<2, 566, bool(ToolboxDialog*, ToolboxEvent*, std::int16_t* item)>
    DialogFilterWithDrag;

/// In the current port, halfway between its two colours, or dotted where there is no such colour.
inline constexpr Operation<2, 568, void(const Rectangle*)> FrameRectGray;
/// Serves as a user item's procedure.
inline constexpr Operation<2, 567, void(ToolboxWindow*, std::int16_t item)> DialogItemFrameGray;

}  // namespace lumenfold
