/*
 * Gives folders as Windows paths to which a file name can be appended directly. A preferences
 * folder that was set wins over the library's own.
 */
#include "platform/system/folders.h"

#include <sys/stat.h>

#include <cstdlib>

#include "platform/system/files.h"
#include "platform/system/modules.h"

namespace lumenfold::platform {
namespace {

std::string chosenPreferencesFolder;

// The root already ends in a backslash: "/" gives "C:\", "/tmp" gives "C:\tmp\".
std::string folderPath(std::string_view host) {
  const std::string path = windowsPath(host);
  return path.ends_with('\\') ? path : path + '\\';
}

}  // namespace

std::string GetTempPathA() {
  const char* chosen = std::getenv("TMPDIR");
  return folderPath(chosen && *chosen ? chosen : "/tmp");
}

std::string preferencesFolder() {
  if (!chosenPreferencesFolder.empty()) return chosenPreferencesFolder;
  const std::string library = GetModuleFileNameA(libraryModule());
  // When the library's path is empty, rfind gives npos, and npos + 1 is 0: the folder is empty
  // too.
  return library.substr(0, library.rfind('\\') + 1);
}

void setPreferencesFolder(std::string_view host) { chosenPreferencesFolder = folderPath(host); }

bool restrictToOwner(std::string_view path) {
  return ::chmod(hostPath(path).c_str(), S_IRUSR | S_IWUSR) == 0;
}

}  // namespace lumenfold::platform
