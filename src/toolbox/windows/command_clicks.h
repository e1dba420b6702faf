// The close box and the menu bar are the window system's. Their commands reach a client as clicks,
// each at a point of its own, by which its questions find the window and the choice again.
#pragma once

#include <lumenfold/menus.h>
#include <lumenfold/windows.h>

namespace lumenfold {

struct CommandClick {
  ToolboxWindow* window;
  std::int16_t part;  // inCloseBox or inMenuBar
  PointVH where;
  MenuChoice choice = 0;
};

/// Answers where it is: to the right of others that wait at its place.
PointVH addCommandClick(CommandClick click);

/// Null where there is none. Until the next one is added.
const CommandClick* commandClickAt(PointVH where);

/// Uses it up. For a point that is none of theirs, the latest choice.
MenuChoice takeMenuChoice(PointVH where);

/// The user has clicked there.
void forgetCommandClickAt(PointVH where);
/// It goes away.
void forgetCommandClicksOf(const ToolboxWindow* window);
void forgetCommandClicks();

}  // namespace lumenfold
