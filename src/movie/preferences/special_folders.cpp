/*
 * Turns the kind of a folder into its path on this system and makes the folder if asked to; volume
 * and directory are told as 0, so the path alone names it.
 */
#include "movie/preferences/special_folders.h"

#include <lumenfold/errors.h>

#include "platform/system/files.h"
#include "platform/system/folders.h"

namespace lumenfold {

ErrorCode FindSpecialFolder(std::int16_t, FourCharacterCode kind, bool create,
                            std::int16_t* volumeOut, std::int32_t* directory, char* path) {
  *volumeOut = 0;
  *directory = 0;
  *path = 0;
  std::string folder;
  if (kind == preferencesFolderKind) folder = platform::preferencesFolder();
  if (kind == temporaryFolderKind) folder = platform::GetTempPathA();
  // An unknown kind has left the path empty and ends here, as does a path of 260 characters, which
  // has no room for its closing zero.
  if (folder.empty() || folder.size() >= longestFolderPath) return fileNotFoundError;
  std::memcpy(path, folder.c_str(), folder.size() + 1);

  if (const auto found = platform::GetFileAttributesExA(folder))
    return found->folder ? noError : fileNotFoundError;
  return create && platform::CreateDirectoryA(folder) ? noError : fileNotFoundError;
}

}  // namespace lumenfold
