// Reading and writing the data fork of a movie file, with the buffer of appended samples in
// between. Apart from appending, this serves any open fork.

#include <lumenfold/data_handlers.h>

#include <limits>

#include "movie/core/error_reports.h"
#include "movie/core/record_operations.h"
#include "movie/core/steps.h"
#include "movie/files/open_files.h"
#include "movie/files/top_level_atoms.h"
#include "storage/files/fork_conventions.h"
#include "storage/files/fork_lock.h"
#include "storage/files/forks.h"

namespace lumenfold {
namespace {

using Bytes = std::span<const std::uint8_t>;
constexpr std::int32_t bufferSize = 0x20000, roomSize = 8 * bufferSize;
constexpr std::int64_t longestFork = std::numeric_limits<std::int32_t>::max();

void fillIn(FileParamBlock& block, FileReference file, const void* buffer, std::int32_t count,
            std::int32_t offset) {
  block.file = file;
  block.transfer = {const_cast<void*>(buffer), count, 0, fromStart, offset};
}

ErrorCode writeAt(FileReference file, std::int32_t offset, Bytes bytes) {
  if (bytes.empty()) return noError;
  FileParamBlock block;
  fillIn(block, file, bytes.data(), static_cast<std::int32_t>(bytes.size()), offset);
  return WriteFileByParamBlock(&block);
}

/// The entry in which bytes wait for a data fork, through whichever entry that was opened.
MovieFileEntry* appenderOf(FileReference file) {
  const MovieFileEntry* own = openMovieFiles.find(file);
  if (!own || !own->data.has(file)) return nullptr;
  for (MovieFileEntry& entry : openMovieFiles.entries)
    if (!entry.waiting.empty() && isSameOpenFork(entry.data.writing.file, file)) return &entry;
  return nullptr;
}

std::int32_t endOfWaiting(const MovieFileEntry& entry) {
  return entry.waitingOffset + static_cast<std::int32_t>(entry.waiting.size());
}

ErrorCode endOfFile(FileReference file, std::int32_t* end) {
  if (!end) return parameterError;
  const std::lock_guard lock(openMovieFiles.mutex);
  if (const ErrorCode error = GetFileLength(file, end)) return error;
  const MovieFileEntry* appender = appenderOf(file);
  // Behind the room lies what another program has saved meanwhile.
  if (appender && *end <= appender->roomEnd) *end = endOfWaiting(*appender);
  return noError;
}

ErrorCode writeOutFor(FileReference file) {
  const std::lock_guard lock(openMovieFiles.mutex);
  MovieFileEntry* appender = appenderOf(file);
  return appender ? writeOutWaiting(*appender) : noError;
}

ErrorCode flush(FileReference file) {
  if (const ErrorCode error = writeOutFor(file)) return error;
  FileParamBlock block;
  block.file = file;
  return FlushFileByParamBlock(&block);
}

// ---- Reading and writing at an offset ----------------------------------------------------------

/// Serves a read that lies within the waiting bytes; writes them out for one that touches them.
ErrorCode readWaiting(FileReference file, std::int32_t offset, std::span<std::uint8_t> to,
                      bool* served) {
  const std::lock_guard lock(openMovieFiles.mutex);
  MovieFileEntry* appender = appenderOf(file);
  const std::int64_t end = offset + std::ssize(to);
  if (!appender || end <= appender->waitingOffset) return noError;
  if (offset < appender->waitingOffset || end > endOfWaiting(*appender))
    return writeOutWaiting(*appender);
  std::copy_n(appender->waiting.begin() + (offset - appender->waitingOffset), to.size(),
              to.begin());
  *served = true;
  return noError;
}

ErrorCode readAt(FileReference file, std::int32_t* count, void* to, std::int32_t offset,
                 FileParamBlock* callers) {
  if (!count || *count < 0 || !to) return parameterError;
  bool served = false;
  if (const ErrorCode error =
          readWaiting(file, offset,
                      {static_cast<std::uint8_t*>(to), static_cast<std::size_t>(*count)}, &served))
    return error;
  FileParamBlock own;
  FileParamBlock& block = callers ? *callers : own;
  fillIn(block, file, to, *count, offset);
  if (served) {
    block.result = noError;
    block.transfer.actualCount = *count;
    if (block.completion) block.completion(&block);
    return noError;
  }
  if (callers) return ReadFileAsyncByParamBlock(callers);
  const ErrorCode error = ReadFileByParamBlock(&own);
  *count = own.transfer.actualCount;
  return error;
}

ErrorCode flushAndWrite(FileReference file, std::int32_t count, const void* from,
                        std::int32_t offset, FileParamBlock* callers) {
  if (const ErrorCode error = writeOutFor(file)) return error;
  {
    const std::lock_guard lock(openMovieFiles.mutex);
    if (MovieFileEntry* entry = openMovieFiles.find(file)) entry->checkedEnd.reset();
  }
  FileParamBlock own;
  fillIn(callers ? *callers : own, file, from, count, offset);
  return callers ? WriteFileAsyncByParamBlock(callers) : WriteFileByParamBlock(&own);
}

// ---- Appending ---------------------------------------------------------------------------------

/// Samples must lie inside an atom, or the atoms behind them could not be found. A fork that is no
/// run of atoms at all is left as it is.
ErrorCode beginMediaData(FileReference file, std::int32_t* end) {
  ByteSource source;
  if (const ErrorCode error = sourceOfFork(file, &source)) return error;
  TopLevel top;
  const ErrorCode error = walkTopLevel(source, &top);
  if (error) return error == noMovieFoundError ? noError : error;
  if (top.openEnded || (top.end != *end && !isCutOff(top, *end))) return noError;
  const auto header = storedAtomHeader(0, mediaDataAtom);
  if (const ErrorCode failure = writeAt(file, top.end, header)) {
    SetFileLength(file, *end);  // a part of it would be no atom
    return failure;
  }
  *end = top.end + static_cast<std::int32_t>(header.size());
  return noError;
}

ErrorCode findEndForSamples(const MovieFileEntry& entry, std::int32_t* end) {
  const FileReference file = entry.data.writing.file;
  if (const ErrorCode error = GetFileLength(file, end)) return error;
  return entry.checkedEnd == *end ? noError : beginMediaData(file, end);
}

ErrorCode writeWaiting(const MovieFileEntry& entry) {
  return writeAt(entry.data.writing.file, entry.waitingOffset, entry.waiting);
}

constexpr std::int64_t unknownRoom = std::numeric_limits<std::int64_t>::max();

/// A disk that tells of none may not know.
std::int64_t freeSpaceAt(std::string_view path) {
  const auto disk = platform::GetDiskFreeSpaceA(path);
  if (!disk || disk->freeClusters == 0) return unknownRoom;
  return std::int64_t{disk->freeClusters} * disk->sectorsPerCluster * disk->bytesPerSector;
}

/// Begins a buffer within the room, which is a hole: zeros take the buffer's part from the disk
/// first, or what was accepted could find it full later. The last of a disk is left to the movies.
ErrorCode letWait(MovieFileEntry& entry, Bytes bytes, std::int32_t offset) {
  static std::uint8_t zeros[bufferSize];
  if (freeSpaceAt(entry.spec.path()) < roomSize) return diskFullError;
  const auto size = static_cast<std::size_t>(std::min(bufferSize, entry.roomEnd - offset));
  if (const ErrorCode error = writeAt(entry.data.writing.file, offset, {zeros, size})) return error;
  entry.waiting.reserve(bufferSize);
  entry.waiting.assign(bytes.begin(), bytes.end());
  entry.waitingOffset = offset;
  return noError;
}

/// Bytes that may wait get room for some buffers, so that what other programs append lies behind
/// them. The fork is locked.
ErrorCode appendToFork(MovieFileEntry& entry, Bytes bytes, std::int32_t* offset) {
  const FileReference file = entry.data.writing.file;
  if (const ErrorCode error = writeOutWaiting(entry)) return error;
  std::int32_t end = 0;
  if (const ErrorCode error = findEndForSamples(entry, &end)) return error;
  if (end + std::ssize(bytes) > longestFork) return diskFullError;
  giveOut(offset, end);
  const auto settle = [&](ErrorCode error) {
    if (error) SetFileLength(file, end);  // a full disk may have given a part
    entry.checkedEnd = error ? end : end + static_cast<std::int32_t>(bytes.size());
    return error;
  };
  const bool mayWait = !bytes.empty() && bytes.size() < bufferSize && !entry.unbuffered &&
                       std::int64_t{end} + roomSize <= longestFork;
  if (mayWait) {
    entry.roomEnd = end + roomSize;
    if (settle(inTurn([&] { return SetFileLength(file, entry.roomEnd); },
                      [&] { return letWait(entry, bytes, end); })) == noError)
      return noError;
    entry.unbuffered = true;  // a full disk takes milliseconds to refuse, each time
  }
  return settle(writeAt(file, end, bytes));
}

bool hasRoomFor(const MovieFileEntry& entry, Bytes bytes) {
  return !entry.waiting.empty() && bytes.size() < bufferSize &&
         std::ssize(bytes) <= entry.roomEnd - endOfWaiting(entry);
}

ErrorCode appendToRoom(MovieFileEntry& entry, Bytes bytes, std::int32_t* offset) {
  const std::int32_t end = endOfWaiting(entry);
  if (bytes.size() <= bufferSize - entry.waiting.size()) {
    entry.waiting.insert(entry.waiting.end(), bytes.begin(), bytes.end());
  } else {
    if (const ErrorCode error =
            inTurn([&] { return writeWaiting(entry); }, [&] { return letWait(entry, bytes, end); }))
      return error;
  }
  giveOut(offset, end);
  entry.checkedEnd = endOfWaiting(entry);
  return noError;
}

ErrorCode append(FileReference file, std::int32_t* count, const void* data, std::int32_t* offset) {
  if (!count || *count < 0 || (!data && *count > 0)) return parameterError;
  const std::int32_t size = std::exchange(*count, 0);
  std::unique_lock entries(openMovieFiles.mutex);
  MovieFileEntry* entry = openMovieFiles.find(file);
  if (!entry) return movieFileNotOpenError;
  if (!entry->data.writing.is(file)) return fileLockedError;
  const Bytes bytes = {static_cast<const std::uint8_t*>(data), static_cast<std::size_t>(size)};
  ErrorCode error = hasRoomFor(*entry, bytes) ? appendToRoom(*entry, bytes, offset) : diskFullError;
  if (error == diskFullError) {
    entries.unlock();  // reads go on while another program has the file
    const ForkLock fork(file);
    entries.lock();
    error = fork.error() ? fork.error() : appendToFork(*entry, bytes, offset);
  }
  if (error) return error;
  *count = size;
  return noError;
}

constexpr Implementation operations[] = {
    reported<MovieFileGetEndOfFile, endOfFile>(), reported<MovieFileFlush, flush>(),
    reported<MovieFileReadAt, readAt>(),          reported<MovieFileFlushAndWrite, flushAndWrite>(),
    reported<MovieFileAppendMediaData, append>(),
};
const OperationList mediaDataOperations{operations};

/// What is left of the room, unless another program has appended behind it, or is at it. Within the
/// fork's last atom it does no harm.
ErrorCode giveBackRoom(const MovieFileEntry& entry) {
  const FileReference file = entry.data.writing.file;
  const ForkLock lock(file, platform::FileAccess::readWrite, 100);
  if (lock.error() == fileBusyError) return noError;
  std::int32_t length = 0;
  if (const ErrorCode error = GetFileLength(file, &length)) return error;
  return length == entry.roomEnd ? SetFileLength(file, endOfWaiting(entry)) : noError;
}

}  // namespace

ErrorCode writeOutWaiting(MovieFileEntry& entry) {
  if (entry.waiting.empty()) return noError;
  if (const ErrorCode error = writeWaiting(entry)) return error;
  if (endOfWaiting(entry) < entry.roomEnd)
    if (const ErrorCode error = giveBackRoom(entry)) return error;
  entry.waiting.clear();
  return noError;
}

std::int64_t roomOnDisk(InstanceReference dataHandler) {
  ComponentDescription description = {};
  GetComponentDescription(dataHandler, &description, nullptr, nullptr, nullptr);
  const FourCharacterCode type = description.subtype;
  const bool isFile = type == fileReferenceType || type == urlReferenceType;
  CountedString path;  // data in memory may have one, too
  if (!isFile || DataHandlerGetFileName(dataHandler, path) != noError) return unknownRoom;
  return freeSpaceAt(path.view());
}

void forgetWaiting(FileReference file, std::int32_t from) {
  const std::lock_guard lock(openMovieFiles.mutex);
  MovieFileEntry* appender = appenderOf(file);
  if (appender && appender->waitingOffset >= from) appender->waiting.clear();
}

ErrorCode sourceOfFork(FileReference fork, ByteSource* out) {
  out->read = [fork](std::int32_t offset, std::span<std::uint8_t> to) {
    auto count = static_cast<std::int32_t>(to.size());
    return readAt(fork, &count, to.data(), offset, nullptr);
  };
  return endOfFile(fork, &out->size);
}

}  // namespace lumenfold
