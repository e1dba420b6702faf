// What the data handlers share.
#pragma once

#include <lumenfold/data_handlers.h>
#include <lumenfold/file_locators.h>
#include <lumenfold/movie_files.h>

#include "handlers/handler_tools.h"
#include "storage/files/fork_conventions.h"

namespace lumenfold {

/// Ends a transfer that was done at once.
inline std::int32_t completed(ErrorCode result, DataCompletionProc procedure, const void* data,
                              Word reference) {
  if (procedure) procedure(const_cast<void*>(data), reference, result);
  return result;
}

/// DataHandlerRead, for a handler that answers DataHandlerScheduleRead.
template <typename Handler>
std::int32_t readIntoHandle(Handler& handler, Handle to, std::int32_t offsetInHandle,
                            std::int32_t offset, std::int32_t size) {
  if (!handleHolds(to, offsetInHandle, size)) return parameterError;
  const LockedHandle locked(to);
  return handler.scheduleRead(bytesOf(to).data() + offsetInHandle, offset, size, 1, nullptr,
                              nullptr);
}

/// Finds the file and leaves the locator as it is.
inline ErrorCode locateFile(Handle locator, FileSpec& file) {
  const OwnedHandle copy = copyOfHandle(locator);
  if (!copy) return locator ? memoryFullError : parameterError;
  std::uint8_t changed = 0;
  return ResolveFileLocator(nullptr, copy, &file, &changed);
}

/// What follows the name in a stored reference to a handle: the data, when only its handler had it.
inline std::span<const std::uint8_t> storedDataBehind(Handle reference) {
  const auto name = bytesOf(reference).subspan(std::min(bytesOf(reference).size(), sizeof(Handle)));
  return name.subspan(name.empty() ? 0 : std::min<std::size_t>(1 + name[0], name.size()));
}

inline ErrorCode dataForkLength(FileSpec file, std::int32_t& length) {
  FileParamBlock block;
  block.name = file.name;
  const ErrorCode error = GetFileInfoByParamBlock(&block);
  if (!error) length = block.catalog.dataLength;
  return error;
}

inline bool locateSameFile(Handle one, Handle other) {
  FileSpec first, second;
  return locateFile(one, first) == noError && locateFile(other, second) == noError &&
         isSameFile(first.path(), second.path());
}

}  // namespace lumenfold
