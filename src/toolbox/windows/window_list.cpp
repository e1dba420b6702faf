// The window list, and attaching records to native windows.

#include "toolbox/windows/window_list.h"

#include <lumenfold/display.h>
#include <lumenfold/image_internals.h>
#include <lumenfold/platform/gdi.h>
#include <lumenfold/text_utilities.h>

#include <mutex>
#include <utility>

#include "drawing/colors/colors.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/ports.h"
#include "drawing/screen/screen_access.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "toolbox/windows/command_clicks.h"
#include "toolbox/windows/native_geometry.h"
#include "toolbox/windows/window_procedure.h"
#include "toolbox/windows/window_regions.h"

namespace lumenfold {

using platform::HWND;

// ---- The list

/// Held while links change, and by those who read them without the library lock.
static std::recursive_mutex linksMutex;

ToolboxWindow* listedWindow(const DrawingPort* port) {
  const std::lock_guard lock(linksMutex);
  ToolboxWindow* each = globals().windowList;
  while (each && each != port) each = each->next;
  return each;
}

HWND nativeWindowOf(const DrawingPort* port) {
  const std::lock_guard lock(linksMutex);
  const ToolboxWindow* window = listedWindow(port);
  return window ? infoOf(window).native : nullptr;
}

ToolboxWindow* windowOf(HWND native) {
  ToolboxWindow* each = globals().windowList;
  while (each && infoOf(each).native != native) each = each->next;
  return each;
}

std::vector<ToolboxWindow*> allWindows() {
  std::vector<ToolboxWindow*> all;
  for (ToolboxWindow* each = globals().windowList; each; each = each->next) all.push_back(each);
  return all;
}

/// What points to the window; for null, the link at the end.
static ToolboxWindow*& linkTo(const ToolboxWindow* window) {
  ToolboxWindow** link = &globals().windowList;
  while (*link && *link != window) link = &(*link)->next;
  return *link;
}

static void unlink(ToolboxWindow* window) {
  const std::lock_guard lock(linksMutex);
  if (ToolboxWindow*& link = linkTo(window)) link = std::exchange(window->next, nullptr);
}

void moveToFrontOfList(ToolboxWindow* window) {
  const std::lock_guard lock(linksMutex);
  unlink(window);
  window->next = std::exchange(globals().windowList, window);
}

void moveBehindInList(ToolboxWindow* window, ToolboxWindow* behind) {
  const std::lock_guard lock(linksMutex);
  if (window == behind) return;
  unlink(window);
  window->next = std::exchange(behind ? behind->next : linkTo(nullptr), window);
}

// ---- What kind of window

std::string classNameOf(HWND window) {
  char name[1024];
  return {name, static_cast<std::size_t>(platform::GetClassNameA(window, name, sizeof name))};
}

std::string textOfWindow(HWND window) {
  char text[256];
  return {text, static_cast<std::size_t>(platform::GetWindowTextA(window, text, sizeof text))};
}

bool isDialogWindow(HWND window) {
  return platform::GetPropA(window, dialogProperty) || classNameOf(window) == dialogWindowClass;
}

bool isLibraryWindow(HWND window) {
  const ToolboxWindow* record = windowOf(window);
  return (window && window == platformGlue().frameWindow) ||
         (record && infoOf(record).isLibraryWindow);
}

HWND dialogOwnerWindow() {
  const ToolboxWindow* front = GetFrontWindow();
  return front ? infoOf(front).native : static_cast<HWND>(platformGlue().frameWindow);
}

std::int32_t windowBorderWidth() { return platform::GetSystemMetrics(platform::SM_CXBORDER); }

platform::COLORREF classBackground(HWND window) {
  constexpr std::intptr_t lastSystemBrush = 26;
  const std::intptr_t brush = platform::GetClassLongA(window, platform::GCL_HBRBACKGROUND);
  if (brush == 0 || isDialogWindow(window)) return platform::GetSysColor(platform::COLOR_BTNFACE);
  platform::LOGBRUSH real{};
  if (brush > lastSystemBrush &&
      platform::GetObjectA(reinterpret_cast<void*>(brush), sizeof real, &real))
    return real.lbColor;
  return platform::GetSysColor(platform::COLOR_WINDOW);
}

void takeClassBackground(ToolboxWindow* window) {
  const RGBTriple color = colorOfNative(classBackground(infoOf(window).native));
  const CurrentPortScope scope;
  setThreadCurrentPort(window);
  setThreadCurrentDevice(globals().mainDevice);
  SetBackgroundRGB(&color);
}

void keepTitle(ToolboxWindow* window, std::string_view title) {
  const Handle made = title.empty() ? nullptr : NewStringHandle(CountedString(title));
  destroyRecord(std::exchange(window->title, made));
}

// ---- Attaching

namespace {

/// The record has been in no list, or has left it.
void releaseRecord(ToolboxWindow* window) {
  const WindowInfo info = infoOf(window);
  ReleaseColorDrawingPort(window);
  for (ScanRegion*** each :
       {&window->updateRegion, &window->contentRegion, &window->structureRegion})
    destroyRecord(std::exchange(*each, nullptr));
  destroyRecord(std::exchange(window->title, nullptr));
  destroyRecord(std::exchange(window->info, nullptr));
  platform::DeleteObject(info.visibleRegion);
  if (info.ownsRecord) DisposePointerBlock(window);
}

/// With its port, which is current then, and its empty regions. Null without memory.
ToolboxWindow* makeRecord(HWND native, void* storage) {
  WindowInfo** info = newClearedRecord<WindowInfo>();
  if (!info) return nullptr;
  LockHandle(asHandle(info));
  auto* window = static_cast<ToolboxWindow*>(
      storage ? storage : AllocateClearedPointer(sizeof(ToolboxWindow)));
  if (!window) {
    destroyRecord(info);
    return nullptr;
  }
  **info = {.native = native,
            .useCount = 1,
            .ownsRecord = !storage,
            .visibleRegion = platform::CreateRectRgn(0, 0, 0, 0)};
  window->info = asHandle(info);
  window->title = nullptr;
  window->next = nullptr;
  window->updateRegion = NewEmptyRegion();
  window->contentRegion = NewEmptyRegion();
  window->structureRegion = NewEmptyRegion();
  InitializeColorDrawingPort(window);
  if (window->color.map && window->updateRegion && window->contentRegion && window->structureRegion)
    return window;
  releaseRecord(window);
  return nullptr;
}

void describeNativeWindow(ToolboxWindow* window) {
  WindowInfo& info = infoOf(window);
  const HWND native = info.native;
  const bool isDesktop = native == platform::GetDesktopWindow();
  const Rectangle client = clientOnScreen(native);
  placePort(*window, client, {0, 0});
  window->visible = platform::IsWindowVisible(native);
  window->highlighted = platform::GetActiveWindow() == native;
  SetRegionEmpty(window->visibleRegion);
  if (window->visible) SetRegionToRect(window->visibleRegion, &window->portRect);
  if (window->visible && !isDesktop && native != platformGlue().frameWindow)
    SetRegionToRect(window->updateRegion, &client);
  info.content = info.frame = frameOnScreen(native);
  SetRegionToRect(window->structureRegion, &info.frame);
  SetRegionToRect(window->contentRegion, &info.frame);
  takeClassBackground(window);
  keepTitle(window, isDesktop ? "" : textOfWindow(native));
}

platform::WNDPROC exchangeProcedure(HWND native, platform::WNDPROC procedure) {
  return fromWord<platform::WNDPROC>(
      platform::SetWindowLongA(native, platform::GWL_WNDPROC, toWord(procedure)));
}

ToolboxWindow* attachPort(HWND native, void* storage, std::uint32_t flags) {
  if (ToolboxWindow* known = windowOf(native)) {
    ++infoOf(known).useCount;
    return known;
  }
  if (!platform::IsWindow(native)) return nullptr;
  DrawingPort* const portBefore = threadCurrentPort();
  ToolboxWindow* window = nullptr;
  {
    const CurrentPortScope scope;
    setThreadCurrentDevice(globals().mainDevice);
    window = makeRecord(native, storage);
    if (!window) return nullptr;
    describeNativeWindow(window);
  }
  moveToFrontOfList(window);
  if (!(flags & attachWithoutSubclassing))
    infoOf(window).replacedProcedure = exchangeProcedure(
        native, flags & attachAsClientWindow ? clientWindowProcedure : libraryWindowProcedure);
  CycleScreenAccess(window);
  SetCurrentPort(portBefore == unsetForThread<DrawingPort>() ? window : portBefore);
  return window;
}

void detachPort(ToolboxWindow* window) {
  if (!listedWindow(window) || --infoOf(window).useCount > 0) return;
  const WindowInfo& info = infoOf(window);
  NotifyScreenWatches(&(*globals().mainDevice)->rect);  // frames on their way need the port
  if (info.replacedProcedure) exchangeProcedure(info.native, info.replacedProcedure);
  {
    const AccessMutexScope nobodyDraws;
    unlink(window);
  }
  forgetUpdateOf(window);
  forgetCommandClicksOf(window);
  if (threadCurrentPort() == window) SetCurrentPort(globals().windowManagerPort);
  releaseRecord(window);
}

platform::WNDPROC setClientProcedure(ToolboxWindow* window, platform::WNDPROC procedure) {
  return listedWindow(window) ? infoOf(window).clientProcedure = procedure : nullptr;
}

platform::WNDPROC getClientProcedure(ToolboxWindow* window) {
  return listedWindow(window) ? infoOf(window).clientProcedure : nullptr;
}

constexpr Implementation operations[] = {
    implements<AttachPortToNativeWindow, attachPort>(),
    implements<DetachPortFromNativeWindow, detachPort>(),
    implements<WindowFromNativeWindow, windowOf>(),
    implements<GetNativeWindowHandle, nativeWindowOf>(),
    implements<SetClientWindowProcedure, setClientProcedure>(),
    implements<GetClientWindowProcedure, getClientProcedure>(),
};
const OperationList windowListOperations{operations};

}  // namespace
}  // namespace lumenfold
