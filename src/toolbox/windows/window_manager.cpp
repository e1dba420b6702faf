// The window manager's start and end: the desktop's record, and the hidden window whose timer gives
// all others their heartbeat.

#include <utility>

#include "drawing/colors/colors.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/ports.h"
#include "drawing/screen/screen_palette.h"
#include "frame/hooks.h"
#include "frame/memory.h"
#include "toolbox/windows/command_clicks.h"
#include "toolbox/windows/native_geometry.h"
#include "toolbox/windows/window_list.h"
#include "toolbox/windows/window_procedure.h"
#include "toolbox/windows/window_regions.h"

namespace lumenfold {
namespace {

using platform::HWND;

constexpr const char* timerClass = "Lumenfoldr";
constexpr std::uintptr_t heartbeatTimer = 1;
// With 60 ms between beats, each window gets about 16 tick messages a second.
constexpr std::uint32_t heartbeatMilliseconds = 60;

HWND timerWindow = nullptr;
ToolboxWindow* desktopRecord = nullptr;
// Starts at 0, so the first position change that the timer window hears of always counts as a new
// height.
std::int32_t menuHeightSeen = 0;

/// Nobody reads the desktop window's messages, so it takes none.
void beat() {
  // Posting only queues the message and runs no window procedure, so no record can end while this
  // loop goes on.
  for (const ToolboxWindow* each : allWindows())
    platform::PostMessageA(infoOf(each).native, platform::tickMessage, 0, 0);
}

/// Somebody else has changed the screen's colours.
void takeColorsBack() {
  // Screens of up to 8 bits a pixel show their colours through a table, which is put back whole:
  // 256 entries go out as indexes 0 to 255. Deeper screens skip that step, but the windows are
  // drawn again either way.
  const PixelMap& screen = mapOf(globals().mainDevice);
  if (screen.pixelSize <= 8) {
    const std::span<const ColorEntry> shown = entriesOf(screen.colorTable);
    std::vector<ColorEntry> entries(shown.begin(), shown.end());
    showScreenColors(0, static_cast<std::int16_t>(entries.size() - 1), entries.data());
  }
  for (ToolboxWindow* each : allWindows())
    if (each->visible && each != desktopRecord) invalidateInWindow(each, each->portRect);
}

void followMenuHeight() {
  const std::int32_t height = platform::GetSystemMetrics(platform::SM_CYMENU);
  // The new height is stored before it is compared, so one change is followed once: 19 seen and 22
  // found goes on, and the next 22 returns here.
  if (std::exchange(menuHeightSeen, height) == height) return;
  // Each window is given the size it already has. That keeps the client area and makes
  // SizeWindowRecord work out the frame again around the new menu bar. Sizing sends messages that
  // may end windows further on in the copied list, hence the question before each.
  for (ToolboxWindow* each : allWindows())
    if (listedWindow(each))
      SizeWindowRecord(each, static_cast<std::int16_t>(widthOf(each->portRect)),
                       static_cast<std::int16_t>(heightOf(each->portRect)), true);
}

platform::LRESULT timerProcedure(HWND window, std::uint32_t message, platform::WPARAM wParam,
                                 platform::LPARAM lParam) {
  using namespace platform;
  const LibraryLockScope lock;
  if (message == WM_CREATE) SetTimer(window, heartbeatTimer, heartbeatMilliseconds, nullptr);
  if (message == WM_TIMER) beat();
  // A palette change that one of the listed windows has caused is left alone; answering it would
  // make the library fight its own colours.
  if (message == WM_PALETTECHANGED && !windowOf(reinterpret_cast<HWND>(wParam))) takeColorsBack();
  if (message == WM_WINDOWPOSCHANGED) followMenuHeight();
  return DefWindowProcA(window, message, wParam, lParam);
}

ScanRegion** refreshDesktopRegion(ScanRegion** region) {
  // Null and -1 both stand for no region yet. The answer may therefore be another handle than the
  // one given, and the caller has to keep it.
  if (!region || toWord(region) == -1) region = NewEmptyRegion();
  const Rectangle screen = frameOnScreen(platform::GetDesktopWindow());
  if (region && (*region)->box != screen) SetRegionToRect(region, &screen);
  return region;
}

}  // namespace

void startWindowManager() {
  LibraryGlobalBlock& all = globals();
  all.windowList = nullptr;
  all.startupRegion = NewEmptyRegion();
  all.desktopRegion = refreshDesktopRegion(nullptr);
  hooks::refreshDesktopRegion = refreshDesktopRegion;
  hooks::noticeWindowChange = noticeWindowChange;
  hooks::updateVisibleRegions = updateAllVisibleRegions;
  hooks::notePixelsMoved = notePixelsMoved;

  // The hooks are already set here, so whatever attaching the desktop calls in the drawing layer
  // finds them. If attaching fails, the default port keeps its old value, while the current port
  // becomes null.
  desktopRecord = AttachPortToNativeWindow(platform::GetDesktopWindow(), nullptr, 0);
  all.windowManagerPort = desktopRecord;
  if (desktopRecord) all.defaultPort = desktopRecord;
  SetCurrentPort(desktopRecord);

  registerWindowClass(timerClass, platform::CS_OWNDC, timerProcedure);
  // A popup without the visible style never shows. It is still a top-level window, which it must
  // be to hear messages that are broadcast, such as palette changes.
  timerWindow = platform::CreateWindowExA(0, timerClass, timerClass, platform::WS_POPUP, 0, 0, 0, 0,
                                          nullptr, nullptr, nullptr, nullptr);
}

/// Windows that the client has left open lose their records; their storage isn't touched any more.
void stopWindowManager() {
  // The window goes first, as a class can't be unregistered while a window of it exists. From here
  // on there is no heartbeat.
  platform::DestroyWindow(std::exchange(timerWindow, nullptr));
  platform::UnregisterClassA(timerClass, nullptr);
  // The hooks are cleared before the regions are destroyed, so the drawing layer can't reach a
  // region that has gone.
  hooks::refreshDesktopRegion = nullptr;
  hooks::noticeWindowChange = nullptr;
  hooks::updateVisibleRegions = nullptr;
  hooks::notePixelsMoved = nullptr;
  LibraryGlobalBlock& all = globals();
  destroyRecord(std::exchange(all.startupRegion, nullptr));
  destroyRecord(std::exchange(all.desktopRegion, nullptr));
  platformGlue() = {};
  forgetCommandClicks();
  abandonUpdate();
  // The list is cut down to the desktop alone, with nothing after it, so that detaching can't walk
  // into records whose storage the client may have freed.
  all.windowList = desktopRecord;
  if (desktopRecord) {
    desktopRecord->next = nullptr;
    infoOf(desktopRecord).useCount = 1;
    DetachPortFromNativeWindow(std::exchange(desktopRecord, nullptr));
  }
  all.windowManagerPort = nullptr;
}

}  // namespace lumenfold
