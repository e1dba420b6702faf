// Palettes and devices: the front window's colours on an indexed screen, and how well a device
// shows colours.

#include <lumenfold/memory.h>
#include <lumenfold/windows.h>

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "drawing/colors/colors.h"
#include "drawing/colors/palettes.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/ports.h"
#include "drawing/screen/screen_access.h"
#include "frame/memory.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

// Puts a window's palette on an indexed main screen, and judges how closely a device can show
// given colours. activatePortPalette picks the window, showOnScreen replaces the whole device
// table, and updateWindows has windows redrawn if the table's seed changed by that. The judging
// functions send a colour through the current device's pixel values and back, then take the
// largest difference of a component, 0 to 65535, as the error; they therefore make the device in
// question current first.
int distance(const RGBTriple& a, const RGBTriple& b) {
  return std::max(
      {std::abs(a.red - b.red), std::abs(a.green - b.green), std::abs(a.blue - b.blue)});
}

/// What the current device makes of a colour.
RGBTriple shownColor(const RGBTriple& color) { return pixelValueToColor(colorToPixelValue(color)); }

// ---- The front window's colours ----------------------------------------------------------------

template <typename Condition>
ToolboxWindow* findWindow(Condition holds) {
  // Null when no window holds. A condition that returns false throughout turns the search into a
  // walk over the whole list, which arrangeScreenColors and updateWindows use.
  ToolboxWindow* window = GetWindowListGlobal();
  while (window && !holds(*window)) window = window->next;
  return window;
}

/// What the screen is to show: a palette, then those that other windows have for themselves, then
/// the standard colours, as far as there is room.
std::vector<ColorEntry> arrangeScreenColors(ColorPalette** palette, const ToolboxWindow* owner,
                                            std::size_t room) {
  std::vector<ColorEntry> colors;
  const auto add = [&colors](const auto& entries) {
    for (const auto& each : entries) colors.push_back({0, each.color});
  };
  add(entriesOf(palette));
  findWindow([&](const ToolboxWindow& each) {
    if (&each != owner && each.isColor() && each.color.extras)
      add(entriesOf((*each.color.extras)->palette));
    return false;
  });
  constexpr std::int16_t standardColors = 8;
  if (ColorLookupTable** standard = GetColorTableResource(standardColors)) {
    add(entriesOf(standard));
    DisposeColorTable(standard);
  }
  // Cuts or pads to exactly the table's size: with room for 256, 16 palette colours and 256
  // standard ones lose the last 16. Missing ones become black.
  colors.resize(room);
  return colors;
}

/// The window list's first one counts as in front too, such as a tool window over the active one,
/// unless it is just leaving.
bool wantsUpdate(const ToolboxWindow& window, const ToolboxWindow* active) {
  const bool isInFront = &window == active || (!window.highlighted && &window == GetFrontWindow());
  const std::uint16_t wanted =
      isInFront ? paletteFlag::updatesFrontWindow : paletteFlag::updatesBackWindows;
  ColorPalette** palette = anyPaletteOf(window);
  // The palette is tested before its flags are read, as a window may have none.
  return window.visible && &window != globals().windowManagerPort && palette &&
         (*palette)->flags & wanted && !isEmpty(window.portRect);
}

void updateWindows(const ToolboxWindow* active) {
  const CurrentPortScope scope;
  findWindow([active](ToolboxWindow& each) {
    if (wantsUpdate(each, active)) {
      setThreadCurrentPort(&each);
      WindowInvalidateRect(&each.portRect);
    }
    return false;
  });
}

void showOnScreen(ColorPalette** palette, ToolboxWindow& window) {
  GraphicsDevice** screen = globals().mainDevice;
  ColorLookupTable** table = mapOf(screen).colorTable;
  // Kept to tell afterwards whether the table became another one.
  const std::uint32_t seed = (*table)->seed;
  std::vector<ColorEntry> colors = arrangeScreenColors(palette, &window, entriesOf(table).size());
  for (ColorEntry& each : entriesOf(table)) each.value = 0;  // nobody's any longer
  {
    const CurrentPortScope scope;
    setThreadCurrentPort(&window);
    setThreadCurrentDevice(screen);
    SetDeviceEntries(0, static_cast<std::int16_t>(colors.size() - 1), colors.data());
  }
  // The table is fetched from the device again, not taken from the pointer above, in case the call
  // replaced it. With the same seed, no window is invalidated.
  if ((*mapOf(screen).colorTable)->seed != seed) updateWindows(&window);
}

void activatePortPalette(DrawingPort* given) {
  const DrawingPort* port = meantPort(given);
  // Set before the checks, so that the early returns leave it as the result.
  setDrawingError(parameterError);
  ColorPalette** palette = port ? anyPaletteOf(*port) : nullptr;
  if (!palette) return;
  const auto isActive = [palette](const ToolboxWindow& each) {
    return each.highlighted && anyPaletteOf(each) == palette;
  };
  // Two are while one comes to the front.
  ToolboxWindow* window =
      findWindow([&](const ToolboxWindow& each) { return &each == port && isActive(each); });
  // The port may be no window, or one that is not highlighted; then the first highlighted window
  // with the same palette stands in for it.
  if (!window) window = findWindow(isActive);
  if (!window) return;
  { const ScreenAccessScope noticeANewMode(true); }
  // Read only after the scope above has ended, so that type and flags are those of the mode now
  // set. A direct screen needs nothing here, as its pixels hold the colours themselves.
  const GraphicsDevice& screen = **globals().mainDevice;
  if (screen.type == indexedDevice && hasFlag(screen, deviceFlag::screen))
    showOnScreen(palette, *window);
}

/// Palettes take no entries of a device for themselves, so there are none to give back.
void restoreDeviceColorTable(GraphicsDevice**) {}

ErrorCode setDeviceDepth(GraphicsDevice**, std::int16_t, std::int16_t, std::int16_t) {
  return noError;
}
ErrorCode hasDeviceDepth(GraphicsDevice**, std::int16_t, std::int16_t, std::int16_t) {
  setDrawingError(parameterError);
  return parameterError;
}
std::int16_t getPaletteVersion() { return 0x0203; }

// ---- What a device shows -----------------------------------------------------------------------

RGBTriple midpoint(const RGBTriple& a, const RGBTriple& b) {
  // The sum is an int, so two full components do not overflow. Black and white give 0x7FFF, which
  // becomes 0x8001; 0x8001 and 0xFFFF give 0xC000, which stays.
  const auto mean = [](int x, int y) {
    const int middle = (x + y) / 2;
    return static_cast<std::uint16_t>(middle < 0x8000 ? middle + 2 : middle);
  };
  return {mean(a.red, b.red), mean(a.green, b.green), mean(a.blue, b.blue)};
}

std::uint8_t findMidpointColor(GraphicsDevice** device, const RGBTriple* background,
                               RGBTriple* foreground) {
  const CurrentDeviceScope scope(device ? device : currentDevice());
  const RGBTriple back = shownColor(*background), fore = shownColor(*foreground);
  const RGBTriple wanted = midpoint(back, fore), shown = shownColor(wanted);
  const int error = distance(wanted, shown);
  // The shown colour must be nearer to the middle than half its distance from either end, or just
  // that near. On a screen of black and white only, the middle shows as one of the ends, whose
  // distance is 0, so the foreground stays untouched. A grey of 0x8080 misses 0x8001 by 127 and
  // passes.
  if (error > distance(back, shown) / 2 || error > distance(fore, shown) / 2) return false;
  *foreground = shown;
  return true;
}

constexpr Implementation operations[] = {
    implements<ActivatePortPalette, activatePortPalette>(),
    implements<RestoreDeviceColorTable, clearing<restoreDeviceColorTable>>(),
    implements<SetDeviceDepth, clearing<setDeviceDepth>>(),
    implements<HasDeviceDepth, hasDeviceDepth>(),
    implements<GetPaletteVersion, clearing<getPaletteVersion>>(),
    implements<FindMidpointColor, clearing<findMidpointColor>>(),
};
const OperationList paletteDeviceOperations{operations};

}  // namespace

bool colorTableFitsDevice(GraphicsDevice** device, ColorLookupTable** table, int maximum,
                          int mean) {
  const CurrentDeviceScope scope(device ? device : currentDevice());
  setDrawingError(noError);
  constexpr std::uint32_t sixteenGreys = 36, allGreys = 40;
  if ((*currentDevice())->type == directDevice) return true;
  const std::uint32_t seed = (*mapOf(currentDevice()).colorTable)->seed;
  // Equal seeds mean equal tables, so nothing needs measuring. A device with one of the two grey
  // tables accepts any table.
  if (seed == sixteenGreys || seed == allGreys || seed == (*table)->seed) return true;
  const LockedHandle locked(asHandle(table));  // matching may allocate
  std::int64_t sum = 0;
  int measured = 0;
  for (const ColorEntry& each : entriesOf(table)) {
    // Fixed entries count neither towards the maximum nor towards the mean.
    if (each.value & fixedTableEntry) continue;
    const int error = distance(each.color, shownColor(each.color));
    if (error > maximum) return false;
    sum += error;
    ++measured;
  }
  // With nothing measured the table fits, which also avoids a division by zero. The mean is cut to
  // a whole number: errors of 0, 0 and 5 give 1.
  return measured == 0 || sum / measured <= mean;
}

}  // namespace lumenfold
