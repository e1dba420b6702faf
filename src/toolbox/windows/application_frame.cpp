/*
 * Makes the application's frame, a native window that is little more than a caption and a menu
 * bar, and publishes it in the platform glue, from which applicationFrame reads it back. It also
 * counts the other windows, which decides when the frame stands alone and when it gives up its
 * place. A window has to be counted before replaceFrameBy is called for it, since that does
 * nothing while the count is zero.
 */
#include "toolbox/windows/application_frame.h"

#include <lumenfold/errors.h>
#include <lumenfold/resources.h>

#include <utility>

#include "frame/globals.h"
#include "frame/operations.h"
#include "platform/system/modules.h"
#include "toolbox/menus/native_menus.h"
#include "toolbox/windows/window_list.h"
#include "toolbox/windows/window_procedure.h"

namespace lumenfold {

using namespace platform;

namespace {

/// The id of the bar's one empty item, and the frame's user data.
constexpr std::uintptr_t frameMark = 666;

std::int16_t windowCount = 0;
bool frameIsHidden = false;
MenuChoice quitItem = 0;
// -1 while no file is open.
ResourceFileRef applicationResources = -1;

void moveToNormalPlaceOf(HWND window, HWND model) {
  WINDOWPLACEMENT placement;
  // A maximized window stays where it is. The placement gives the model's restored position, even
  // while it is minimized.
  if (GetWindowLongA(window, GWL_STYLE) & WS_MAXIMIZE || !GetWindowPlacement(model, &placement))
    return;
  const RECT& place = placement.rcNormalPosition;
  SetWindowPos(window, nullptr, place.left, place.top, 0, 0, SWP_NOSIZE | SWP_NOZORDER);
}

/// Just high enough for caption and menu bar.
HWND makeFrameWindow(const ApplicationFrameRecord& wanted) {
  constexpr int width = 320, spareHeight = 2;
  // With a border of 1, a caption of 19 and a menu bar of 19, this is 2 + 19 + 19 + 2 = 42.
  const int height = 2 * GetSystemMetrics(SM_CYBORDER) + GetSystemMetrics(SM_CYCAPTION) +
                     GetSystemMetrics(SM_CYMENU) + spareHeight;
  const std::string& path = frameClassName();
  // "C:\Tools\Draw.exe" gives "Draw.exe", and the title below ends before its first dot: "Draw".
  // Without a separator, npos + 1 is 0 and the whole string is used.
  const std::string fileName = path.substr(path.find_last_of("\\:") + 1);
  const HMENU bar = CreateMenu();
  AppendMenuA(bar, MF_STRING, frameMark, " ");
  const HWND frame =
      CreateWindowExA(0, path.c_str(), fileName.substr(0, fileName.find('.')).c_str(),
                      WS_OVERLAPPEDWINDOW & ~WS_MAXIMIZEBOX, CW_USEDEFAULT, 0, width, height,
                      nullptr, bar, wanted.module, nullptr);
  if (!frame) {
    // A window destroys its own menu, but here there is no window to own it.
    DestroyMenu(bar);
    return nullptr;
  }
  DragAcceptFiles(frame, true);
  SetWindowLongA(frame, GWL_USERDATA, frameMark);
  ShowWindow(frame, wanted.showCommand);
  UpdateWindow(frame);
  return frame;
}

std::int32_t createFrame(const ApplicationFrameRecord* wanted) {
  if (!wanted) return 0;
  // The caller's size tells how far its record reaches. The callback is read only if the record
  // goes beyond that field's offset.
  if (wanted->size > offsetof(ApplicationFrameRecord, openDocument))
    setOpenDocumentCallback(wanted->openDocument);
  if (!registerWindowClass(frameClassName().c_str(), CS_VREDRAW | CS_HREDRAW,
                           libraryWindowProcedure))
    return 0;
  if (applicationResources != -1) SelectResourceFile(applicationResources);
  const HWND frame = makeFrameWindow(*wanted);
  if (!frame) return 0;
  applicationResources = OpenResourceFileByName(CountedString(frameClassName()));
  PlatformGlue& glue = platformGlue();
  glue.frameWindow = frame;
  glue.frameMenu = GetMenu(frame);
  glue.applicationInstance = wanted->module;
  AttachPortToNativeWindow(frame, nullptr, 0);
  // Set once the frame's window and menu are in place, because createWindow copies the frame's
  // menu bar when it sees this.
  glue.frameCreated = true;
  if (wanted->commandLine && *wanted->commandLine) {
    deferCommandLine();
    InvalidateRect(frame, nullptr, false);  // without a client area nothing else would paint it
  }
  return 1;
}

std::int32_t destroyFrame() {
  // The exchange leaves -1 behind, so a second call doesn't close the file again.
  if (applicationResources != -1) CloseResourceFile(std::exchange(applicationResources, -1));
  DetachPortFromNativeWindow(windowOf(applicationFrame()));
  removeMenuBar(applicationFrame());
  return 1;
}

ErrorCode setQuitItem(std::uint16_t menuId, std::uint16_t item) {
  // Zero is refused because a `quitItem` of 0 means that none was named.
  if (menuId == 0 || item == 0) return parameterError;
  quitItem = menuChoice(static_cast<std::int16_t>(menuId), static_cast<std::int16_t>(item));
  return noError;
}

constexpr Implementation operations[] = {
    implements<CreateApplicationFrame, createFrame>(),
    implements<DestroyApplicationFrame, destroyFrame>(),
    implements<SetQuitMenuItem, setQuitItem>(),
};
const OperationList frameOperations{operations};

}  // namespace

HWND applicationFrame() { return static_cast<HWND>(platformGlue().frameWindow); }

const std::string& frameClassName() {
  // Asked for once, at the first call; the reference stays good afterwards.
  static const std::string path = GetModuleFileNameA(nullptr);
  return path;
}

void countNewWindow(HWND window) {
  ++windowCount;
  DragAcceptFiles(window, true);
}

// True only on the step from 1 to 0. At 0 it stays there, so a surplus call can't make the count
// negative.
bool uncountWindow() { return windowCount > 0 && --windowCount == 0; }

bool isLoneFrame(HWND window) { return window == applicationFrame() && windowCount == 0; }

void replaceFrameBy(HWND window) {
  // The count is tested first, so a call that comes too early doesn't use up the one time that the
  // frame is hidden.
  if (windowCount == 0 || std::exchange(frameIsHidden, true)) return;
  moveToNormalPlaceOf(window, applicationFrame());
  ShowWindow(applicationFrame(), SW_HIDE);
}

void chooseQuitItem() {
  if (quitItem != 0) postMenuChoice(applicationFrame(), quitItem);
}

}  // namespace lumenfold
