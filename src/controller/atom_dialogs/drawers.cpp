// The user items of parameters: wells, swatches and lines.

#include <lumenfold/colors.h>
#include <lumenfold/dialog_utilities.h>
#include <lumenfold/geometry.h>
#include <lumenfold/shapes.h>
#include <lumenfold/transfers.h>

#include "controller/atom_dialogs/items.h"
#include "controller/atom_dialogs/pictures.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/ports/ports.h"

namespace lumenfold {
namespace {

// None when the dialog has no state stored, or when no parameter owns the item; both drawers then
// return without drawing.
std::optional<FoundControl> drawnControl(ToolboxWindow* dialog, int item) {
  AtomDialogState* const state = atomDialogStateOf(dialog);
  return state ? controlAtItem(*state, item) : std::nullopt;
}

void drawFrame(const Rectangle& bounds, bool grey) {
  grey ? FrameRectGray(&bounds) : FrameRectangle(&bounds);
}

/// An inactive one is half grey.
void paintSwatch(const Rectangle& bounds, const RGBTriple& color, bool active) {
  constexpr RGBTriple half{0x8000, 0x8000, 0x8000};
  PenSettings pen;
  // This copy brings the pen's mode back. The foreground color isn't part of it and is set to
  // black separately, so that the frame drawn next doesn't take the swatch's color.
  CopyPenSettings(&pen);
  if (!active) {
    // The grey has to be down before the mode changes, because the color is then mixed half and
    // half with what lies there: a component of 0xFFFF over 0x8000 ends near 0xBFFF.
    SetForegroundRGB(&half);
    PaintRectangle(&bounds);
    SetOperationColor(&half);
    SetPenMode(blendMode);
  }
  SetForegroundRGB(&color);
  PaintRectangle(&bounds);
  SetForeColorConstant(blackColor);
  RestorePenSettings(&pen);
}

// Keeps the top row of a wide rectangle or the left column of a tall one, so 100 by 20 becomes 100
// by 1. A square counts as wide.
Rectangle thinned(Rectangle bounds) {
  if (widthOf(bounds) >= heightOf(bounds)) {
    bounds.bottom = static_cast<std::int16_t>(bounds.top + 1);
  } else {
    bounds.right = static_cast<std::int16_t>(bounds.left + 1);
  }
  return bounds;
}

}  // namespace

void AtomDialogDrawImageWell(ToolboxWindow* dialog, std::int16_t item) {
  const auto well = drawnControl(dialog, item);
  if (!well) return;
  Rectangle inside = well->item().bounds();
  InsetRectangle(&inside, 2, 2);
  EraseRectangle(&inside);
  if (const auto& picture = well->contents())
    DrawPictureFromBytes(dialog, *picture, fittedWithin(inside, storedPictureFrame(*picture)));
  drawFrame(well->item().bounds(), !well->item().isActive());
}

void AtomDialogDrawSwatch(ToolboxWindow* dialog, std::int16_t item) {
  const auto control = drawnControl(dialog, item);
  if (!control) return;
  const Rectangle bounds = control->item().bounds();
  const bool active = control->item().isActive();
  if (control->contents()) paintSwatch(bounds, storedColor(*control->contents()), active);
  // A swatch without a color still gets its frame, and the parameter's flag greys that frame even
  // while the item is active.
  drawFrame(control->parameter.kind == parameterKind::line ? thinned(bounds) : bounds,
            !active || control->parameter.flags & parameterFlag::grey);
}

void invalidateItem(ToolboxDialog* dialog, int item) {
  const CurrentPortScope scope;
  SetCurrentPort(dialog);
  const Rectangle bounds = DialogItemRef(dialog, item).bounds();
  WindowInvalidateRect(&bounds);
}

}  // namespace lumenfold
