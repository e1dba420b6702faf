// What the platform's errors and times mean to the toolbox.
#pragma once

#include <lumenfold/errors.h>

namespace lumenfold {

/// The code for an error number of the C library.
ErrorCode fileErrorOf(int errorNumber);

/// The code for the platform call that has just failed.
ErrorCode lastFileError();

/// The same when it wrote: a full disk is told from a broken one, and nothing else.
ErrorCode lastWriteError();

/// The same when it looked for a file: fileNotFoundError wherever the path leads to none.
ErrorCode lastSearchError();

/// Seconds since 1904, local time, of seconds since 1970, UTC.
std::uint32_t fileDate(std::int64_t platformTime);

}  // namespace lumenfold
