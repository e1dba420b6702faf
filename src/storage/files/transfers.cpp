/*
 * Moves bytes between a caller's buffer and an open fork, and tells or changes the fork's length
 * and position. A transfer holds the open's semaphore from start to finish. A fork that has no
 * file yet is served from its few kept bytes, until a write outgrows them or a length is set. For
 * a stored fork the place is planned under the fork's mutex, the bytes move without it, and
 * position and length are settled under it again. That mutex is not recursive, so what takes it
 * must not be called by what holds it.
 */
#include "storage/files/transfers.h"

#include <algorithm>
#include <limits>

#include "storage/files/file_errors.h"
#include "storage/files/forks.h"

namespace lumenfold {

// Sums are done in 64 bits and held against this, so neither a write nor an allocation carries a
// fork past 2147483647 bytes.
static constexpr std::int64_t longestFork = std::numeric_limits<std::int32_t>::max();

// A value out of range becomes the nearer bound: the -1 of a failed read is told as 0 bytes moved.
std::int32_t in32Bits(std::int64_t value) {
  return static_cast<std::int32_t>(std::clamp<std::int64_t>(value, 0, longestFork));
}

namespace {

// A deferred fork's length belongs to this one open, a stored one's to the record that its opens
// share.
std::int64_t lengthOf(const OpenFork& open) {
  return open.deferred ? open.deferred->length : open.fork->length();
}

/// Where an offset leads, before it is held against the fork's bounds.
std::int64_t target(std::int16_t positioning, std::int64_t offset, std::int64_t position,
                    std::int64_t length) {
  // Only the low two bits choose the base; newline mode uses higher ones. With length 100,
  // position 40 and offset -10, fromEnd leads to 90 and fromMark to 30, while the default ignores
  // the offset and stays at 40.
  switch (positioning & 3) {
    case fromStart:
      return offset;
    case fromEnd:
      return length + offset;
    case fromMark:
      return position + offset;
    default:
      return position;
  }
}

/// Measures the fork anew for what doesn't lie in front of its known end.
ErrorCode measureFor(const OpenFork& open, std::int16_t positioning, std::int64_t offset,
                     std::int64_t count = 0) {
  const std::int64_t length = lengthOf(open);
  // From the end the known length itself matters, so that case is measured anew each time. With
  // length 100 and position 90, going on for 10 bytes needs no look at the disk, for 11 it does. A
  // place before the start counts as inside, as no new length would mend it.
  const bool isInside = (positioning & 3) != fromEnd &&
                        target(positioning, offset, open.position, length) + count <= length;
  return isInside ? noError : measureFork(open);
}

/// Moves the open within its fork. Outside there is only the nearer end, and an error.
ErrorCode movePosition(OpenFork& open, std::int16_t positioning, std::int64_t offset) {
  const std::int64_t length = lengthOf(open);
  const std::int64_t wanted = target(positioning, offset, open.position, length);
  // The position moves even when an error follows: from 90 in a fork of 100, a move of 20 from the
  // mark stops at 100 and answers endOfFileError.
  open.position = std::clamp<std::int64_t>(wanted, 0, length);
  if (wanted < 0) return beforeStartOfFileError;
  // Staying at the current position is no error: when the fork was shortened through another open,
  // the position is just pulled back to the end.
  return wanted > length && (positioning & 3) != fromPosition ? endOfFileError : noError;
}

/// Newline mode: the character that ends a transfer, or -1.
int endCharacter(std::int16_t positioning) {
  // The character is the high byte: 0x0D80 gives 13, and 0x0D00 gives -1 because bit 0x80 is off.
  // Without the unsigned cast 0xFF80 would give -1, "no character", instead of 255.
  return positioning & 0x80 ? static_cast<std::uint16_t>(positioning) >> 8 : -1;
}

// The character itself is counted: looking for 13 in 65 66 13 67 gives 3. Without a find the whole
// count stands.
std::int64_t countUpTo(int character, const void* buffer, std::int64_t count) {
  const void* found = character < 0 ? nullptr : std::memchr(buffer, character, count);
  return found ? static_cast<const char*>(found) - static_cast<const char*>(buffer) + 1 : count;
}

/// A write may begin behind the fork's end, which then follows. One from the end first lengthens
/// the fork as far as its offset and count reach, and is then placed so that it ends where that
/// does.
ErrorCode placeWrite(const OpenFork& open, const FileTransfer& request, std::int64_t count,
                     std::int64_t* out) {
  // In a fork of 100 bytes, 10 bytes at -30 from the end begin at 90 and end at 100, while 50
  // bytes begin at 70 and lengthen it to 120.
  const std::int64_t length = lengthOf(open);
  *out = (request.positioning & 3) == fromEnd
             ? std::max(length + request.offset, length - count)
             : target(request.positioning, request.offset, open.position, length);
  if (*out < 0) return beforeStartOfFileError;
  return *out + count > longestFork ? diskFullError : noError;
}

/// Whether a transfer can be served while the fork is not on the disk yet.
bool isKept(const OpenFork& open, const FileTransfer& request) {
  // A write that can't be placed also counts as kept, so that writeKept answers its error and no
  // file is made for it. The full count is tested; when newline mode shortens it later, the write
  // ends no further on.
  std::int64_t start;
  return request.direction == Direction::read ||
         placeWrite(open, request, request.count, &start) != noError ||
         start + request.count <= static_cast<std::int64_t>(open.deferred->bytes.size());
}

ErrorCode writeKept(OpenFork& open, FileTransfer* request) {
  DeferredContents& kept = *open.deferred;
  const std::int64_t count =
      countUpTo(endCharacter(request->positioning), request->buffer, request->count);
  std::int64_t start;
  if (const ErrorCode error = placeWrite(open, *request, count, &start)) return error;
  // isKept has made sure that this ends within the array. The array starts out as zeros, so a gap
  // reads as zeros: with length 10, a write of 4 bytes at 20 makes the length 24.
  std::memcpy(kept.bytes.data() + start, request->buffer, count);
  request->moved = in32Bits(count);
  open.position = start + count;
  kept.length = std::max(kept.length, open.position);
  return noError;
}

ErrorCode readKept(OpenFork& open, FileTransfer* request) {
  if (const ErrorCode error = movePosition(open, request->positioning, request->offset))
    return error;
  const std::uint8_t* from = open.deferred->bytes.data() + open.position;
  // movePosition has put the position within 0 and the length, so this is never negative. Without
  // a character to stop at, 50 bytes asked for with 20 left move 20 and answer endOfFileError.
  const std::int64_t left = open.deferred->length - open.position;
  const std::int64_t count = countUpTo(endCharacter(request->positioning), from,
                                       std::min<std::int64_t>(request->count, left));
  std::memcpy(request->buffer, from, count);
  request->moved = in32Bits(count);
  open.position += count;
  return count == left && left < request->count ? endOfFileError : noError;
}

ErrorCode transferKept(OpenFork& open, FileTransfer* request) {
  // Released on return, before transferHeld calls reportedPosition, which takes the same mutex.
  const std::lock_guard lock(open.fork->mutex);
  return request->direction == Direction::read ? readKept(open, request) : writeKept(open, request);
}

/// Reads piece by piece, so that nothing behind the character reaches the caller's buffer.
std::int64_t readUpTo(int character, const PlannedTransfer& plan) {
  std::int64_t done = 0;
  while (done < plan.count) {
    std::uint8_t piece[512];
    const auto size = std::min<std::int64_t>(plan.count - done, sizeof piece);
    const std::int64_t moved =
        platform::ReadFile(plan.open->file, plan.fileOffset + done, piece, size);
    // A failure after the first piece only ends the read early; settleTransfer then sees that
    // bytes are short.
    if (moved <= 0) return done > 0 ? done : moved;
    // With the character at index 599 of 1000 bytes, the first piece gives 512, the second is read
    // with 488 but gives 88, and the answer is 600. What was read too far does no harm, as each
    // read names its offset.
    const std::int64_t taken = countUpTo(character, piece, moved);
    std::copy_n(piece, taken, plan.buffer + done);
    done += taken;
    if (piece[taken - 1] == character) break;
  }
  return done;
}

ErrorCode transferStored(std::shared_ptr<OpenFork> open, FileTransfer* request) {
  PlannedTransfer plan;
  if (const ErrorCode error = planTransfer(std::move(open), *request, &plan)) return error;
  const int character = endCharacter(request->positioning);
  std::int64_t moved;
  if (character >= 0 && request->direction == Direction::read) {
    moved = readUpTo(character, plan);
    // Stopping at the character is a full success: with wanted lowered, settleTransfer doesn't
    // take the small count for the end of the fork. Writes need no such step, since planTransfer
    // has already cut their count.
    if (moved > 0 && plan.buffer[moved - 1] == character) plan.wanted = moved;
  } else {
    moved = moveBytes(plan);
  }
  request->moved = in32Bits(moved);
  return settleTransfer(plan, moved);
}

}  // namespace

// The first of three steps, before moveBytes and settleTransfer. The open's position already
// becomes the start of the transfer here, and settleTransfer adds what was moved, so settling
// twice or not at all would leave it wrong.
ErrorCode planTransfer(std::shared_ptr<OpenFork> open, const FileTransfer& request,
                       PlannedTransfer* out) {
  if (open->file == platform::FileHandle::none) return fileNotOpenError;  // closed meanwhile
  std::int64_t count = request.count;
  if (request.direction == Direction::write) {
    if (const ErrorCode error = testWritable(*open)) return error;
    count = countUpTo(endCharacter(request.positioning), request.buffer, count);
  }
  SharedFork& fork = *open->fork;
  const std::lock_guard lock(fork.mutex);
  if (const ErrorCode error = measureFor(*open, request.positioning, request.offset, count))
    return error;
  if (request.direction == Direction::write) {
    std::int64_t start;
    if (const ErrorCode error = placeWrite(*open, request, count, &start)) return error;
    open->position = start;
  } else {
    if (const ErrorCode error = movePosition(*open, request.positioning, request.offset))
      return error;
    // The count is cut to what the fork has, but wanted stays as asked, which is how
    // settleTransfer finds out that the end was met.
    count = std::min(count, fork.length() - open->position);
  }
  // The fork may begin inside its file, hence the range's start. This is worked out before the
  // open is moved into the plan, which from then on keeps the fork and its locked mutex alive.
  const std::int64_t fileOffset = fork.place.range.start + open->position;
  const std::int64_t wanted = request.direction == Direction::write ? count : request.count;
  *out = {std::move(open), request.direction, static_cast<std::uint8_t*>(request.buffer), count,
          wanted,          fileOffset};
  return noError;
}

// Needs no mutex, so other opens of the fork can go on during a slow transfer.
std::int64_t moveBytes(const PlannedTransfer& plan) {
  return plan.direction == Direction::read
             ? platform::ReadFile(plan.open->file, plan.fileOffset, plan.buffer, plan.count)
             : platform::WriteFile(plan.open->file, plan.fileOffset, plan.buffer, plan.count);
}

ErrorCode settleTransfer(const PlannedTransfer& plan, std::int64_t moved) {
  // Fetched first, before a later call can put another error in its place.
  const ErrorCode writeError = lastWriteError();
  SharedFork& fork = *plan.open->fork;
  const std::lock_guard lock(fork.mutex);
  const bool writes = plan.direction == Direction::write;
  // A read leaves the flag as it was; a write clears it even when it fails.
  fork.isFlushed &= !writes;
  if (moved > 0) plan.open->position += moved;
  if (writes && moved > 0 && plan.open->position > fork.length())
    fork.setLength(plan.open->position);
  if (moved == plan.wanted) return noError;
  // A failed read leaves the position at its start. Any other shortfall ends at the fork's end: 50
  // bytes asked for at 80 of 100 move 20, and the position is 100 with endOfFileError.
  if (moved < 0 && !writes) return inputOutputError;
  plan.open->position = fork.length();
  return writes ? writeError : endOfFileError;
}

std::int32_t reportedPosition(OpenFork& open) {
  const std::lock_guard lock(open.fork->mutex);
  return in32Bits(open.position);
}

ErrorCode transferHeld(const std::shared_ptr<OpenFork>& open, FileTransfer* request) {
  // The deferral is tested again below, so a fork that has just got its file takes the stored way.
  if (open->deferred && !isKept(*open, *request) && makeDeferredFork(*open) != noError)
    return inputOutputError;
  const ErrorCode error =
      open->deferred ? transferKept(*open, request) : transferStored(open, request);
  // Told after errors too, since a refused move may have brought the position to the nearer end.
  request->position = reportedPosition(*open);
  return error;
}

ErrorCode transfer(FileReference reference, FileTransfer* request) {
  if (request->count < 0 || !request->buffer) return parameterError;
  const auto open = findOpenFork(reference);
  if (!open) return fileNotOpenError;
  // Declared after the open, so the semaphore is given back before this reference to its owner
  // goes.
  const TransferScope scope(*open);
  return transferHeld(open, request);
}

// ---- Length and position -----------------------------------------------------------------------

ErrorCode forkLength(FileReference reference, std::int32_t* out) {
  const auto open = findOpenFork(reference);
  if (!open) return fileNotOpenError;
  // The semaphore is not taken, so the length can be asked for while a transfer is under way.
  const std::lock_guard lock(open->fork->mutex);
  if (const ErrorCode error = measureFork(*open)) return error;
  *out = in32Bits(lengthOf(*open));
  return noError;
}

ErrorCode setForkLength(FileReference reference, std::int32_t length) {
  if (length < 0) return parameterError;
  const auto open = findOpenFork(reference);
  if (!open) return fileNotOpenError;
  const TransferScope scope(*open);
  // Kept bytes have no file whose end could be moved, so the file is made first, even for length
  // 0.
  if (open->deferred && makeDeferredFork(*open) != noError) return endOfFileError;
  if (const ErrorCode error = testWritable(*open)) return error;
  SharedFork& fork = *open->fork;
  const std::lock_guard lock(fork.mutex);
  // The disk comes first: if it refuses, the recorded length and the position stay as they were.
  if (!platform::SetEndOfFile(open->file, fork.place.range.start + length)) return lastFileError();
  fork.setLength(length);
  fork.isFlushed = false;
  // Only this open is pulled back; movePosition does it for another open when that next reads or
  // is moved.
  open->position = std::min<std::int64_t>(open->position, length);
  return noError;
}

ErrorCode forkPosition(FileReference reference, std::int32_t* out) {
  const auto open = findOpenFork(reference);
  if (!open) return fileNotOpenError;
  *out = reportedPosition(*open);
  return noError;
}

ErrorCode setForkPosition(FileReference reference, std::int16_t positioning, std::int32_t offset) {
  const auto open = findOpenFork(reference);
  if (!open) return fileNotOpenError;
  const TransferScope scope(*open);
  const std::lock_guard lock(open->fork->mutex);
  const ErrorCode error = measureFor(*open, positioning, offset);
  return error ? error : movePosition(*open, positioning, offset);
}

/// Whether a part of a fork, which may be a hole, gets room. An interrupted call, or a disk that
/// has no such service, doesn't say that there is none.
static bool takeFromDisk(FileReference reference, std::int64_t offset, std::int64_t count) {
  const auto open = findOpenFork(reference);
  if (!open) return true;
  const TransferScope scope(*open);
  return platform::reserveSpace(open->file, open->fork->place.range.start + offset, count) ||
         lastFileError() != diskFullError;
}

ErrorCode allocateFileSpace(FileReference reference, std::int32_t* count) {
  // The count is cleared at once, so every failure reports 0 bytes.
  const std::int32_t wanted = *count;
  *count = 0;
  std::int32_t length;
  if (wanted < 0) return parameterError;
  if (const ErrorCode error = forkLength(reference, &length)) return error;
  // Refused before anything changes; past this test the 32-bit sum below can't overflow.
  if (std::int64_t{length} + wanted > longestFork) return diskFullError;
  // The semaphore must not be held here: setForkLength and takeFromDisk each take it themselves.
  if (const ErrorCode error = setForkLength(reference, length + wanted)) return error;
  if (!takeFromDisk(reference, length, wanted)) {
    // Takes the lengthening back, so that a full disk leaves the fork at its old length.
    setForkLength(reference, length);
    return diskFullError;
  }
  *count = wanted;
  return noError;
}

}  // namespace lumenfold
