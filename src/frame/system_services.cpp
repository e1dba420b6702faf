#include "frame/system_services.h"

#include <lumenfold/errors.h>
#include <lumenfold/events.h>
#include <lumenfold/resources.h>
#include <lumenfold/system_services.h>
#include <lumenfold/text_utilities.h>

#include <algorithm>
#include <string>

#include "frame/hooks.h"
#include "frame/operations.h"
#include "frame/text.h"
#include "frame/threads/library_lock.h"
#include "platform/system/shell.h"
#include "platform/system/system.h"
#include "platform/user/color_dialog.h"

namespace lumenfold {
namespace {

void playAlertBeep(std::int16_t soundCode) {
  platform::MessageBeep(static_cast<std::uint32_t>(soundCode));
}

// ---- Debugger

void debugMessageBreak(CountedText message) {
  const std::string line(textOf(FixCountedStringLiteral(message)));
  platform::OutputDebugStringA((line + "\n").c_str());
  platform::DebugBreak();
}

// ---- Colour dialog and task bar

/// The dialog's hook: the prompt becomes its title, and it stands a third down the screen.
platform::LRESULT placeColorDialog(platform::HWND dialog, std::uint32_t, platform::WPARAM,
                                   platform::LPARAM request) {
  using namespace platform;
  const LPARAM prompt = fromWord<CHOOSECOLORA*>(request)->lCustData;
  if (prompt) SetWindowTextA(dialog, fromWord<const char*>(prompt));
  RECT screen{}, frame{};
  GetWindowRect(GetDesktopWindow(), &screen);
  GetWindowRect(dialog, &frame);
  SetWindowPos(dialog, nullptr, (screen.left + screen.right + frame.left - frame.right) / 2,
               (screen.top + screen.bottom + frame.top - frame.bottom) / 3, 0, 0,
               SWP_NOSIZE | SWP_NOZORDER);
  return 0;
}

bool pickColor(PointVH, CountedText prompt, const RGBTriple* in, RGBTriple* out) {
  const std::string title(prompt ? textOf(prompt) : "");
  platform::CHOOSECOLORA dialog{.hwndOwner = platform::GetActiveWindow(),
                                .rgbResult = static_cast<std::uint32_t>(
                                    in->red >> 8 | (in->green >> 8) << 8 | (in->blue >> 8) << 16),
                                .lCustData = prompt ? toWord(title.c_str()) : 0,
                                .lpfnHook = placeColorDialog};
  const WaitScope waits;
  if (!platform::ChooseColorA(&dialog)) return false;
  const auto component = [&](int shift) {
    return static_cast<std::uint16_t>((dialog.rgbResult >> shift & 0xFF) * 0x101);
  };
  *out = {component(0), component(8), component(16)};
  return true;
}

bool showTaskBar(bool show) {
  bool* const visible = platform::taskBarVisible();
  if (visible) *visible = show;
  return visible != nullptr;
}

bool taskBarPresent() { return platform::taskBarVisible() != nullptr; }

// ---- Folders and resources

ErrorCode locateSpecialFolder(std::int16_t volume, FourCharacterCode kind, bool create,
                              std::int16_t* volumeOut, std::int32_t* directory, char* path) {
  *volumeOut = 0;
  *directory = 0;
  *path = 0;
  if (!hooks::findSpecialFolder) return fileNotFoundError;
  return hooks::findSpecialFolder(volume, kind, create, volumeOut, directory, path);
}

Handle getCursorResource(std::int16_t id) { return LoadResourceById("CURS"_4cc, id); }

// ---- Web addresses

/// The address comes from documents: it must stay one argument, and must not be taken for an
/// option.
bool isOneArgument(std::string_view address) {
  return !address.empty() && address[0] != '-' &&
         std::none_of(address.begin(), address.end(), [](char c) {
           return c == '"' || static_cast<unsigned char>(c) < ' ' || c == 0x7F;
         });
}

/// The program of a registered command, without its options; empty when it can't be used.
std::string browserOf(std::string command) {
  std::erase(command, '"');
  std::transform(command.begin(), command.end(), command.begin(), lowerCase);
  const std::size_t ending = command.find(".exe");
  if (ending == std::string::npos || command.find("rundll32") != std::string::npos) return {};
  return command.substr(0, ending + 4);
}

constexpr Implementation operations[] = {
    implements<PlayAlertBeep, playAlertBeep>(),
    implements<DebuggerBreakOperation, platform::DebugBreak>(),
    implements<DebugMessageBreak, debugMessageBreak>(),
    implements<PickColor, pickColor>(),
    implements<ShowTaskBar, showTaskBar>(),
    implements<TaskBarPresent, taskBarPresent>(),
    implements<LocateSpecialFolder, locateSpecialFolder>(),
    implements<GetCursorResource, getCursorResource>(),
};
const OperationList systemServiceOperations{operations};

}  // namespace

bool openWebAddress(const char* address) {
  if (!address || !isOneArgument(address)) return false;
  for (const std::string& command : platform::webPageCommands()) {
    const std::string browser = browserOf(command);
    if (!browser.empty() && platform::CreateProcessA(browser + " \"" + address + "\"")) return true;
  }
  return false;
}

bool isKeyCodeDown(int keyCode) {
  KeyMap keys{};
  GetModifierKeyMap(&keys);
  return keys.isDown(keyCode);
}

}  // namespace lumenfold
