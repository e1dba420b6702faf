// Documents that the client is to open: from the command line, dropped, or sent to a window.

#include <lumenfold/errors.h>

#include <utility>

#include "frame/operations.h"
#include "platform/system/files.h"
#include "toolbox/windows/application_frame.h"
#include "toolbox/windows/dialog_windows.h"

namespace lumenfold {
namespace {

constexpr std::size_t longestPath = 255;

OpenDocumentCallback openDocument = nullptr;
bool commandLineWaits = false;

bool exists(std::string_view path) { return !path.empty() && platform::GetFileAttributesExA(path); }

/// There are no quotes: a space ends a path when what stands before it exists.
std::vector<std::string> pathsOf(const char* commandLine) {
  std::string_view rest = commandLine ? commandLine : platform::GetCommandLineA();
  rest.remove_prefix(std::min(rest.find_first_not_of(' ', rest.find(' ')), rest.size()));
  std::vector<std::string> paths;
  while (!rest.empty()) {
    std::size_t end = rest.find(' ');
    while (end != rest.npos && !exists(rest.substr(0, end))) end = rest.find(' ', end + 1);
    paths.emplace_back(rest.substr(0, end));
    rest.remove_prefix(std::min(paths.back().size() + 1, rest.size()));
  }
  return paths;
}

/// The file's own name gets the spelling that it has on the disk.
void open(std::string path) {
  const auto nameStart = [](const std::string& text) { return text.find_last_of("\\/:") + 1; };
  const std::string onDisk = platform::GetLongPathNameA(path);
  if (!openDocument || onDisk.empty()) return;
  if (nameStart(path) < path.size())
    path.replace(nameStart(path), path.npos, onDisk, nameStart(onDisk));
  FileSpec spec;
  if (path.size() <= longestPath && MakeFileSpec(0, 0, CountedString(path), &spec) == noError)
    openDocument(&spec);
}

void sendDocuments(platform::HWND window, const char* commandLine) {
  for (const std::string& path : pathsOf(commandLine)) {
    const platform::COPYDATASTRUCT data{0, static_cast<std::uint32_t>(path.size() + 1),
                                        path.c_str()};
    platform::SendMessageA(window, platform::WM_COPYDATA, openDocumentMessage, toWord(&data));
  }
}

constexpr Implementation operations[] = {implements<SendDocumentsToWindow, sendDocuments>()};
const OperationList documentOperations{operations};

}  // namespace

void setOpenDocumentCallback(OpenDocumentCallback callback) { openDocument = callback; }

void deferCommandLine() { commandLineWaits = true; }

void openDeferredCommandLine() {
  if (!std::exchange(commandLineWaits, false)) return;
  for (const std::string& path : pathsOf(nullptr)) open(path);
}

void acceptDroppedFiles(platform::HDROP drop) {
  platform::POINT point{};
  if (platform::DragQueryPoint(drop, &point)) return;  // the window's procedure has it
  std::vector<std::string> paths;
  if (point.y < 0)
    paths.resize(platform::DragQueryFileA(drop, platform::numberOfFiles, nullptr, 0));
  for (std::uint32_t index = 0; std::string & path : paths) {
    const std::uint32_t length = platform::DragQueryFileA(drop, index, nullptr, 0);
    path.resize(length);
    platform::DragQueryFileA(drop, index++, path.data(), length + 1);
  }
  platform::DragFinish(drop);
  for (const std::string& path : paths) open(path);
}

/// The data is somebody else's: nothing beyond its stated size is read.
void openDocumentFromMessage(const platform::COPYDATASTRUCT* data) {
  if (!data || !data->lpData) return;
  const auto* text = static_cast<const char*>(data->lpData);
  const std::size_t length = strnlen(text, data->cbData);
  if (length == 0 || length == data->cbData || length > longestPath) return;
  open({text, length});
  if (dialogHooks.documentOpened) dialogHooks.documentOpened();
}

}  // namespace lumenfold
