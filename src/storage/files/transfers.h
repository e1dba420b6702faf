// Reading, writing and measuring open forks.
#pragma once

#include "storage/files/open_forks.h"

namespace lumenfold {

enum class Direction { read, write };

/// A transfer as a caller asks for it, and what has become of it.
struct FileTransfer {
  Direction direction;
  void* buffer;
  std::int32_t count;
  std::int16_t positioning = fromPosition;
  std::int32_t offset = 0;

  std::int32_t moved = 0;
  std::int32_t position = 0;  // after the transfer
};
ErrorCode transfer(FileReference reference, FileTransfer* request);

/// Reads or writes on the file worker's thread. Once the block's request is accepted the answer is
/// 0, and the block tells how it went. At most 32 transfers wait, a further one is done at once.
ErrorCode startTransfer(FileParamBlock* block, Direction direction);
void startFileWorker();
/// Ends when the waiting transfers are done.
void stopFileWorker();

ErrorCode forkLength(FileReference reference, std::int32_t* out);
ErrorCode setForkLength(FileReference reference, std::int32_t length);
ErrorCode forkPosition(FileReference reference, std::int32_t* out);
ErrorCode setForkPosition(FileReference reference, std::int16_t positioning, std::int32_t offset);

// ---- Between the transfers and their worker ----------------------------------------------------

/// A transfer whose place in the fork is settled. The count may be less than was asked for.
struct PlannedTransfer {
  std::shared_ptr<OpenFork> open;
  Direction direction;
  std::uint8_t* buffer;
  std::int64_t count, wanted;
  std::int64_t fileOffset;
};
/// These two expect the open to be held by a TransferScope.
ErrorCode transferHeld(const std::shared_ptr<OpenFork>& open, FileTransfer* request);
ErrorCode planTransfer(std::shared_ptr<OpenFork> open, const FileTransfer& request,
                       PlannedTransfer* out);
/// Moves the bytes; answers how many, or -1.
std::int64_t moveBytes(const PlannedTransfer& plan);
/// Moves the open's position on, and the fork's end when it was written past.
ErrorCode settleTransfer(const PlannedTransfer& plan, std::int64_t moved);
std::int32_t reportedPosition(OpenFork& open);

/// Lengths and positions are told in 32 bits.
std::int32_t in32Bits(std::int64_t value);

}  // namespace lumenfold
