/*
 * Turns errno and platform times into the toolbox's values. The three functions without arguments
 * read errno themselves, so they must be called before another call can change it.
 */
#include "storage/files/file_errors.h"

#include <cerrno>
#include <ctime>

namespace lumenfold {

ErrorCode fileErrorOf(int errorNumber) {
  switch (errorNumber) {
    case 0:
      return noError;
    case EPERM:
    case EACCES:
      return accessRefusedError;
    case ENOENT:
      return fileNotFoundError;
    case EBADF:
      return badFileReferenceError;
    case ENOMEM:
    case ENFILE:
      return fileMemoryFullError;
    case EBUSY:
      return fileBusyError;
    case EEXIST:
      return fileExistsError;
    case EMFILE:
      return tooManyFilesError;
    case ENOSPC:
    case EDQUOT:
    case EFBIG:
      return diskFullError;
    case EROFS:
      return writeProtectedError;
    default:
      return inputOutputError;
  }
}

// An errno of 0 would map to noError, and a failed call would pass for a success.
ErrorCode lastFileError() { return errno == 0 ? inputOutputError : fileErrorOf(errno); }

ErrorCode lastWriteError() {
  return lastFileError() == diskFullError ? diskFullError : inputOutputError;
}

ErrorCode lastSearchError() {
  // fileErrorOf has no case for these three and would answer inputOutputError.
  const bool leadsNowhere = errno == ENOTDIR || errno == ENAMETOOLONG || errno == ELOOP;
  return leadsNowhere ? fileNotFoundError : lastFileError();
}

std::uint32_t fileDate(std::int64_t platformTime) {
  constexpr std::int64_t from1904To1970 = 2082844800;
  const std::time_t now = std::time(nullptr);
  std::tm local = {};
  localtime_r(&now, &local);  // the zone as it is now, so that dates don't move against each other
  // With a zone one hour ahead of UTC, time 0 becomes 3600 + 2082844800 = 2082848400; the cast
  // keeps the low 32 bits.
  return static_cast<std::uint32_t>(platformTime + local.tm_gmtoff + from1904To1970);
}

}  // namespace lumenfold
