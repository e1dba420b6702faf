// The file manager's operations. Those by parameter block and the direct ones end in the same
// routines.

#include "frame/operations.h"
#include "platform/system/files.h"
#include "storage/files/file_errors.h"
#include "storage/files/file_names.h"
#include "storage/files/forks.h"
#include "storage/files/transfers.h"

namespace lumenfold {
namespace {

/// An operation by parameter block from the routine that does its work: the result is stored in the
/// block too, and a missing block has an error of its own.
template <auto Routine, ErrorCode withoutBlock = parameterError>
ErrorCode byBlock(FileParamBlock* block) {
  // A null block can't hold a result, so here the error is only returned. Past this point the
  // routine may use the block without a check of its own.
  if (!block) return withoutBlock;
  return block->result = Routine(block);
}

// ---- Opening, creating, closing ----------------------------------------------------------------

ErrorCode openNamed(ConstCountedText name, ForkKind kind, FilePermission permission,
                    FileReference* out) {
  if (!name || !out) return parameterError;
  return openFork(textOf(name), kind, permission, out);
}

template <ForkKind kind>
ErrorCode open(FileParamBlock* block) {
  return openNamed(block->name, kind, block->permission, &block->file);
}

template <ForkKind kind>
ErrorCode openSpec(const FileSpec* spec, FilePermission permission, FileReference* out) {
  return spec ? openNamed(spec->name, kind, permission, out) : parameterError;
}

// No permission is asked for here, so the open takes whatever the file allows; the number in the
// middle is ignored.
ErrorCode openDataForkByName(ConstCountedText name, std::int16_t, FileReference* out) {
  return openNamed(name, ForkKind::data, FilePermission::whatIsAllowed, out);
}

ErrorCode create(FileParamBlock* block) {
  return block->name ? createDataFile(textOf(block->name)) : parameterError;
}

ErrorCode createSpec(const FileSpec* spec, FourCharacterCode, FourCharacterCode, std::int16_t) {
  return spec ? createDataFile(spec->path()) : parameterError;
}

ErrorCode close(FileParamBlock* block) { return closeFork(block->file); }

// ---- Reading and writing -----------------------------------------------------------------------

template <Direction direction>
ErrorCode transferBlock(FileParamBlock* block) {
  FileParamBlock::Transfer& asked = block->transfer;
  FileTransfer request = {direction, asked.buffer, asked.requestedCount, asked.positioning,
                          asked.offset};
  const ErrorCode error = transfer(block->file, &request);
  // Both are stored after a failure too, so a transfer that broke off still tells how far it came.
  // If 1000 bytes were asked for and 300 moved, actualCount becomes 300 and requestedCount stays
  // 1000.
  asked.actualCount = request.moved;
  asked.offset = request.position;
  return error;
}

/// The worker stores the result itself, maybe before the call returns.
template <Direction direction>
ErrorCode transferLater(FileParamBlock* block) {
  if (!block) return parameterError;
  const ErrorCode error = startTransfer(block, direction);
  // startTransfer returns an error only before it has begun anything, so nobody else will store a
  // result. After noError the block is left alone: the transfer may be over already and the caller
  // may be using the block again.
  if (error != noError) block->result = error;
  return error;
}

// The count goes both ways: in with the bytes wanted, out with the bytes moved, whatever the
// error. If 512 are asked for and 200 moved, the caller finds 200.
ErrorCode transferCount(FileReference file, Direction direction, std::int32_t* count,
                        void* buffer) {
  if (!count) return parameterError;
  FileTransfer request = {direction, buffer, *count};
  const ErrorCode error = transfer(file, &request);
  *count = request.moved;
  return error;
}

ErrorCode read(FileReference file, std::int32_t* count, void* buffer) {
  return transferCount(file, Direction::read, count, buffer);
}

ErrorCode write(FileReference file, std::int32_t* count, const void* buffer) {
  return transferCount(file, Direction::write, count, const_cast<void*>(buffer));
}

/// Waits for the disk only if something was written through the fork's opens.
ErrorCode flush(FileParamBlock* block) {
  const auto open = findOpenFork(block->file);
  if (!open) return fileNotOpenError;
  const TransferScope scope(*open);
  SharedFork& fork = *open->fork;
  const auto exchangeFlushed = [&](bool isFlushed) {
    const std::lock_guard lock(fork.mutex);
    return std::exchange(fork.isFlushed, isFlushed);
  };
  // The order matters. A deferred open returns before the flag is touched; otherwise the flag is
  // raised before the disk is asked, so that clearing it during the flush isn't undone afterwards.
  // If it was already up, the disk isn't asked at all.
  if (open->deferred || exchangeFlushed(true) || platform::FlushFileBuffers(open->file))
    return noError;
  const ErrorCode error = lastFileError();
  // The flush failed, so the flag is lowered again and the next flush asks the disk anew.
  exchangeFlushed(false);
  return error;
}

/// A fork that is open for reading has nothing to wait for, and its disk may refuse that.
ErrorCode flushAll(Word, Word) {
  ErrorCode error = noError;
  // One failure doesn't end the round: the other forks are still flushed, and of several errors
  // the last is returned.
  for (const auto& open : allOpenForks()) {
    const TransferScope scope(*open);
    if (!open->deferred && open->writable && !platform::FlushFileBuffers(open->file))
      error = lastFileError();
  }
  return error;
}

// ---- Length and position -----------------------------------------------------------------------

ErrorCode length(FileReference file, std::int32_t* out) {
  return out ? forkLength(file, out) : parameterError;
}

ErrorCode position(FileReference file, std::int32_t* out) {
  return out ? forkPosition(file, out) : parameterError;
}

// The length comes back in requestedCount, the field that setLengthOfBlock reads, so a block can
// carry a length from one fork to another.
ErrorCode lengthOfBlock(FileParamBlock* block) {
  return forkLength(block->file, &block->transfer.requestedCount);
}

ErrorCode setLengthOfBlock(FileParamBlock* block) {
  return setForkLength(block->file, block->transfer.requestedCount);
}

// allocateFileSpace gets actualCount to read and change, so the wish is copied there first and
// requestedCount keeps what the caller asked for.
ErrorCode allocate(FileParamBlock* block) {
  block->transfer.actualCount = block->transfer.requestedCount;
  return allocateFileSpace(block->file, &block->transfer.actualCount);
}

// ---- What is known of files and volumes --------------------------------------------------------

/// Tells its caller when it is done; the others answer alone.
ErrorCode readCatalogAndComplete(FileParamBlock* block) {
  if (!block) return parameterError;
  // The result must be in the block before the completion routine runs, and byBlock would store it
  // too late. The error is kept aside because the routine may use the block for something else.
  const ErrorCode error = block->result = readCatalog(block);
  if (block->completion) block->completion(block);
  return error;
}

ErrorCode describeOpenFile(FileParamBlock* block) {
  // Only index 0, with the file given by its reference, is served. The name must point to a
  // buffer, since it is filled here and not read.
  if (block->index != 0 || !block->name) return parameterError;
  const auto open = findOpenFork(block->file);
  if (!open) return fileNotOpenError;
  FileParamBlock::OpenFile found = {};
  if (open->writable) found.flags |= openFileWritable;
  if (open->fork->kind == ForkKind::resource) found.flags |= openFileResourceFork;
  forkLength(block->file, &found.length);
  found.position = reportedPosition(*open);
  {
    const std::lock_guard lock(open->fork->mutex);
    // The size of the whole file that holds the fork, so for a fork inside a container it can be
    // larger than the length reported above.
    found.physicalLength = in32Bits(open->fork->place.fileSize);
  }
  block->openFile = found;
  const CountedString path(open->fork->dataPath);
  // The first byte is the length of the path, and the extra one copies that byte as well: a path
  // of 20 characters takes 21 bytes, and the caller's buffer needs room for up to 256.
  std::memcpy(block->name, path.bytes, path.bytes[0] + 1);
  return noError;
}

/// Free space in 16 and 32 bits: what doesn't fit as a count of clusters is told as a count of
/// sectors' bytes, and the product stays right.
ErrorCode readVolume(FileParamBlock* block) {
  if (!block->name) return inputOutputError;
  const auto space = platform::GetDiskFreeSpaceA(textOf(block->name));
  if (!space) return parameterError;
  FileParamBlock::Volume volume = {};
  // With 100000 free clusters of 8 sectors of 512 bytes, freeBlocks becomes 512 and
  // allocationBlockSize 800000; their product, 409600000, equals 100000 times 4096. With 60000
  // clusters the plain form is used: 60000 blocks of 4096 bytes.
  if (space->freeClusters < 65025) {
    volume.freeBlocks = static_cast<std::uint16_t>(space->freeClusters);
    volume.allocationBlockSize = space->sectorsPerCluster * space->bytesPerSector;
  } else {
    volume.freeBlocks = static_cast<std::uint16_t>(space->bytesPerSector);
    volume.allocationBlockSize = space->freeClusters * space->sectorsPerCluster;
  }
  block->volumeInformation = volume;
  return noError;
}

ErrorCode queryDefaultVolume(CountedText, std::int16_t* volume) {
  if (volume) *volume = 0;
  return noError;
}

ErrorCode typeInformation(const FileSpec* spec, FileInformation* out) {
  return spec && out ? readFileInformation(spec->path(), out) : parameterError;
}

// ---- Deleting and renaming ---------------------------------------------------------------------

ErrorCode deleteNamed(ConstCountedText name) {
  return name ? deleteWithFork(textOf(name)) : parameterError;
}

ErrorCode deleteSpec(const FileSpec* spec) {
  return spec ? deleteWithFork(spec->path()) : parameterError;
}

ErrorCode renameNamed(ConstCountedText name, std::int16_t, ConstCountedText newName) {
  return name && newName ? renameWithFork(textOf(name), textOf(newName)) : parameterError;
}

// ---- Without an effect -------------------------------------------------------------------------

ErrorCode nothing(Word, Word) { return noError; }

// Through byBlock the answer also lands in the block's result. Listed bare, as in the two entries
// that answer noError, it leaves the block untouched, and a null block is accepted.
template <ErrorCode answer>
ErrorCode always(FileParamBlock*) {
  return answer;
}

// A missing block gives inputOutputError, but a block without a name gives parameterError, from
// openNamed.
constexpr auto openData = byBlock<open<ForkKind::data>, inputOutputError>;
constexpr auto openResource = byBlock<open<ForkKind::resource>, inputOutputError>;

// A routine that takes a block is listed bare only if it checks for null itself or doesn't touch
// the block; the others need byBlock, which also stores their result.
constexpr Implementation operations[] = {
    implements<OpenDataForkByParamBlock, openData>(),
    implements<OpenDataForkByParamBlockAlias, openData>(),
    implements<OpenResourceForkByParamBlock, openResource>(),
    implements<OpenDataForkByName, openDataForkByName>(),
    implements<OpenFileSpecDataFork, openSpec<ForkKind::data>>(),
    implements<OpenFileSpecResourceFork, openSpec<ForkKind::resource>>(),
    implements<CreateFileByParamBlock, byBlock<create, inputOutputError>>(),
    implements<CreateFileFromSpec, createSpec>(),
    implements<CloseFileByParamBlock, byBlock<close>>(),
    implements<CloseFileRef, closeFork>(),

    implements<ReadFileByParamBlock, byBlock<transferBlock<Direction::read>>>(),
    implements<WriteFileByParamBlock, byBlock<transferBlock<Direction::write>>>(),
    implements<ReadFileAsyncByParamBlock, transferLater<Direction::read>>(),
    implements<WriteFileAsyncByParamBlock, transferLater<Direction::write>>(),
    implements<ReadFileRef, read>(),
    implements<WriteFileRef, write>(),
    implements<FlushFileByParamBlock, byBlock<flush>>(),
    implements<FlushAllFiles, flushAll>(),

    implements<GetFileLength, length>(),
    implements<SetFileLength, setForkLength>(),
    implements<GetFilePosition, position>(),
    implements<SetFilePosition, setForkPosition>(),
    implements<GetFileLengthByParamBlock, byBlock<lengthOfBlock>>(),
    implements<SetFileLengthByParamBlock, byBlock<setLengthOfBlock>>(),
    implements<AllocateFileSpaceByParamBlock, byBlock<allocate>>(),

    implements<GetFileInfoByParamBlock, byBlock<readCatalog>>(),
    implements<GetCatalogInfoByParamBlock, byBlock<readCatalog>>(),
    implements<GetCatalogInfoAsyncByParamBlock, readCatalogAndComplete>(),
    implements<GetOpenFileInfoByParamBlock, byBlock<describeOpenFile>>(),
    implements<GetFileSpecTypeInfo, typeInformation>(),
    implements<GetDriveVolumeInfo, byBlock<readVolume>>(),
    implements<GetVolumeInfoByParamBlock, byBlock<readVolume>>(),
    implements<QueryDefaultVolume, queryDefaultVolume>(),
    implements<UnsupportedFileQuery, byBlock<always<parameterError>>>(),

    implements<DeleteFileByName, deleteNamed>(),
    implements<DeleteFileSpec, deleteSpec>(),
    implements<RenameFileWithCompanion, renameNamed>(),

    implements<FileNoOp62, nothing>(),
    implements<ParamBlockNoOp35, always<noError>>(),
    implements<ParamBlockNoOp36, always<noError>>(),
};
const OperationList fileOperations{operations};

}  // namespace

// If the thread doesn't start, no error is told: startTransfer then performs each transfer in the
// thread that asks.
void startFileManager() { startFileWorker(); }

void stopFileManager() {
  // The forks are closed before the worker is stopped: a queued transfer holds its open until it
  // has been performed, so the worker should still be there to do it.
  for (const auto& open : allOpenForks()) closeFork(open->reference);
  stopFileWorker();
}

}  // namespace lumenfold
