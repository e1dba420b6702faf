#include "toolbox/windows/dialog_windows.h"

#include <lumenfold/platform/gdi.h>

#include "frame/memory.h"
#include "toolbox/windows/window_list.h"

namespace lumenfold {

using namespace platform;

namespace {

struct DialogProperty {
  HFONT font;
};
constexpr const char* propertyName = "LFDialog";

bool sendFont(HWND child, LPARAM font) {
  SendMessageA(child, WM_SETFONT, static_cast<WPARAM>(font), 0);
  return true;
}

}  // namespace

void makeDialogFont(HWND dialog) {
  DialogProperty** property = newClearedRecord<DialogProperty>();
  if (!property) return;
  constexpr int points = 8, pointsPerInch = 72;
  const HDC context = GetDC(dialog);
  const int height =
      (points * GetDeviceCaps(context, LOGPIXELSY) + pointsPerInch / 2) / pointsPerInch;
  ReleaseDC(dialog, context);
  (*property)->font = CreateFontA(-height, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, "MS Sans Serif");
  SetPropA(dialog, propertyName, property);
}

void deleteDialogFont(HWND dialog) {
  auto** property = static_cast<DialogProperty**>(RemovePropA(dialog, propertyName));
  if (property) DeleteObject((*property)->font);
  destroyRecord(property);
}

void giveDialogFont(HWND dialog, HWND child) {
  constexpr std::uint16_t applicationFont = 1, usualSize = 9;
  const ToolboxWindow* window = windowOf(dialog);
  auto** property = static_cast<DialogProperty**>(GetPropA(dialog, propertyName));
  if (!window || !property || window->font != applicationFont || window->textSize != usualSize)
    return;
  const LPARAM font = toWord((*property)->font);
  child ? sendFont(child, font) : EnumChildWindows(dialog, sendFont, font);
}

void eraseDialog(HWND dialog, HDC context) {
  RECT client{};
  GetClientRect(dialog, &client);
  FillRect(context, &client, GetSysColorBrush(dialogGround));
}

}  // namespace lumenfold
