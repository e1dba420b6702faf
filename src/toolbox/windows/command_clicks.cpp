/*
 * Holds up to sixteen waiting clicks, which are looked up by their points. addCommandClick keeps
 * those points distinct, and the other functions rely on that when they find or remove a click by
 * comparing points.
 */
#include "toolbox/windows/command_clicks.h"

#include <algorithm>
#include <optional>
#include <vector>

namespace lumenfold {

/// The oldest first. Not all are asked about: there are no more than the event queue holds.
static std::vector<CommandClick> clicks;

PointVH addCommandClick(CommandClick click) {
  constexpr std::size_t mostClicks = 16;
  // Asking again to close a window replaces its earlier click. The new point then moves right
  // until it is free: a third click at h 20 lands at 22.
  std::erase_if(clicks, [&](const CommandClick& each) {
    const bool isSameBox = each.part == inCloseBox && click.part == inCloseBox;
    return isSameBox && each.window == click.window;
  });
  while (commandClickAt(click.where)) ++click.where.h;
  if (clicks.size() == mostClicks) clicks.erase(clicks.begin());
  clicks.push_back(click);
  return click.where;
}

const CommandClick* commandClickAt(PointVH where) {
  const auto found = std::ranges::find(clicks, where, &CommandClick::where);
  return found != clicks.end() ? &*found : nullptr;
}

MenuChoice takeMenuChoice(PointVH where) {
  std::optional<CommandClick> found;
  // Once the exact point is found it is kept; until then later choices replace earlier ones.
  // `found` is a copy and outlives the removal below.
  for (const CommandClick& each : clicks)
    if (each.part == inMenuBar && (!found || found->where != where)) found = each;
  if (!found) return 0;
  forgetCommandClickAt(found->where);
  return found->choice;
}

void forgetCommandClickAt(PointVH where) {
  std::erase_if(clicks, [where](const CommandClick& each) { return each.where == where; });
}

void forgetCommandClicksOf(const ToolboxWindow* window) {
  std::erase_if(clicks, [window](const CommandClick& each) { return each.window == window; });
}

void forgetCommandClicks() { clicks.clear(); }

}  // namespace lumenfold
