// A client's items in the window of the system's file dialog, the holder.
#pragma once

#include <lumenfold/dialogs.h>

namespace lumenfold {

/// Makes the holder a dialog with the items of a 'DLOG', if there is one. The first items stand for
/// the system's controls and are hidden; the others go around those controls as they lay around
/// these items, and the holder grows. Null without memory.
ToolboxDialog* AttachCustomDialogItems(platform::HWND holder, std::int16_t dialogId,
                                       int standardItems, ControlClickFilter filter);
/// Hides the holder, and leaves it as it was otherwise.
void DetachCustomDialog(ToolboxDialog* dialog);

}  // namespace lumenfold
