// The record on the screen. Highlight and caret are inversions: the same drawing shows and hides.
#pragma once

#include "toolbox/text_edit/lines.h"

namespace lumenfold::text_edit {

/// Lays out and draws what a change has touched. The selection is hidden meanwhile.
void redrawChange(const OpenText& edit, const Change& change);

void toggleHighlight(const OpenText& edit);
void showCaret(const OpenText& edit);
void hideCaret(const OpenText& edit);
/// The highlight or the caret, whichever the selection has.
void showSelection(const OpenText& edit);
void hideSelection(const OpenText& edit);

/// Only with the auto-view feature. The second scrolls by a step when the mouse is outside the
/// view.
void scrollToOffset(const OpenText& edit, int offset, Side side);
void scrollTowards(const OpenText& edit, PointVH mouse);

// The record's procedures
void highlightRectangle(const Rectangle* area, ToolboxTextEdit* record);
void invertCaret(const Rectangle* area, ToolboxTextEdit* record);

}  // namespace lumenfold::text_edit
