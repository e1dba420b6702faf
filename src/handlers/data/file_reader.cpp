/*
 * Serves the reads of one file, at once or by deadline, and between them reads ahead with a single
 * asynchronous transfer. Requests stay in waiting_ until they are full or have failed, then move
 * to ended_, from where their procedures are called with the mutex released. Everything else
 * happens under that mutex. Direct reads and changes to the buffer must first settle the transfer,
 * which may be writing into a segment or a request's destination. A finished transfer is marked on
 * the file worker and absorbed on the service thread, or by whoever settles first.
 */
#include "handlers/data/file_reader.h"

#include <lumenfold/platform/clock.h>

#include "frame/threads/timers.h"

namespace lumenfold {
namespace {

// Used to estimate how long a read takes: 300000 bytes count as 20 ms.
constexpr std::int64_t bytesPerMillisecond = 15000;
/// How early a read must start, by where the disk has to go for it.
constexpr ReadTime leadNearby = 50, leadFurtherOn = 150, leadBackward = 350;
/// Segments this many buffer sizes behind the reading are given up first.
constexpr int staleDistance = 4;

bool isOpen(const ReadRequest& request) {
  return request.remaining() > 0 && request.result == noError;
}

/// Gives the request what it needs next of the bytes, which lie at an offset of the file.
std::int64_t give(ReadRequest& request, std::span<const std::uint8_t> bytes, std::int64_t offset) {
  // Bytes at offset 1000 and a request that has got as far as 1100 give 100 skipped; of 500 bytes
  // at most 400 are copied. A request that continues before or behind the bytes gets nothing, so
  // no gap can arise in its destination.
  const std::int64_t skipped = request.position() - offset;
  if (!isOpen(request) || skipped < 0 || skipped >= std::ssize(bytes)) return 0;
  const std::int64_t count = std::min(request.remaining(), std::ssize(bytes) - skipped);
  std::copy_n(bytes.data() + skipped, count, request.destination + request.received);
  request.received += count;
  return count;
}

}  // namespace

ReadTime readTimeNow() { return static_cast<ReadTime>(platform::clockMilliseconds()); }

FileReader::FileReader(FileReference file)
    : file_(file), followUpTask_{nullptr, 0, followUp, toWord(this)} {
  transfer_.reader = this;
}

// Finishing first waits for the transfer, so its follow-up is queued by then; finishing the task
// after that keeps followUp from running on a reader that is gone.
FileReader::~FileReader() {
  finish([](const ReadRequest&) { return true; }, true);
  finishServiceTask(&followUpTask_);
}

// ---- Requests ----------------------------------------------------------------------------------

ErrorCode FileReader::readNow(ReadRequest request) {
  Lock lock(mutex_);
  settle(lock);
  readDueRequests();
  readInFileOrder(request);
  retireFulfilled();
  callProcedures(lock);
  if (request.procedure) {
    lock.unlock();
    request.procedure(request.destination, request.reference, request.result);
    lock.lock();
  }
  readAhead(lock);
  return request.result;
}

void FileReader::schedule(const ReadRequest& request, bool playing) {
  Lock lock(mutex_);
  playing_ = playing;
  // A read without a deadline stops reading ahead until a later one has a deadline, retime gives
  // it one, or finish asks for it.
  heldBack_ = request.due == noDeadline;
  stuck_ = false;
  ReadRequest& queued = waiting_.emplace_back(request);
  // Planned after the buffer has given what it holds, as the start depends on what is left. If
  // nothing is left, the procedure runs before this returns.
  takeBuffered(queued);
  planStart(queued);
  if (!isOpen(queued)) ended_.splice(ended_.end(), waiting_, std::prev(waiting_.end()));
  callProcedures(lock);
  readAhead(lock);
}

void FileReader::service(bool playing) {
  Lock lock(mutex_);
  playing_ = playing;
  const ReadTime now = readTimeNow();
  // Only a read that is due is worth waiting for the transfer.
  if (std::ranges::any_of(waiting_, [&](const ReadRequest& r) { return r.latestStart <= now; })) {
    settle(lock);
    readDueRequests();
  }
  callProcedures(lock);
  readAhead(lock);
}

bool FileReader::finish(const std::function<bool(const ReadRequest&)>& isChosen, bool cancel) {
  Lock lock(mutex_);
  // Asked before settling, which may already fulfil the chosen requests and take them off the
  // list.
  const bool any = std::ranges::any_of(waiting_, isChosen);
  settle(lock);
  for (ReadRequest& request : waiting_) {
    if (!isChosen(request)) continue;
    if (cancel) {
      request.result = cancelledError;
    } else if (request.schedule.value >= 0) {
      // Makes the request due now for readDueRequests. One with a negative time has no deadline
      // yet and is left waiting.
      request.latestStart = request.due = 0;
    }
  }
  if (any) heldBack_ = false;
  if (!cancel) readDueRequests();
  retireFulfilled();
  callProcedures(lock);
  waitForProcedures(lock);
  if (!cancel) readAhead(lock);
  return any;
}

bool FileReader::hasRequestsOf(const void* owner) {
  const Lock lock(mutex_);
  return std::ranges::any_of(waiting_, [&](const ReadRequest& r) { return r.owner == owner; });
}

void FileReader::retime(const void* owner,
                        const std::function<ReadTime(const ScaledTime&)>& dueAt) {
  const Lock lock(mutex_);
  for (ReadRequest& request : waiting_) {
    // Without a positive scale there is no time to recompute, so the old deadline stays.
    if (request.owner != owner || request.schedule.scale <= 0) continue;
    request.due = dueAt(request.schedule);
    planStart(request);
    heldBack_ = false;
  }
}

// With a deadline at 10000, 300000 bytes to go and a position just behind the buffered range, the
// read must start by 10000 - 50 - 20 = 9930. Positions before the range need the longest lead.
void FileReader::planStart(ReadRequest& request) {
  const auto [first, end] = buffer_.range();
  const std::int64_t position = request.position();
  const ReadTime lead = position < first                             ? leadBackward
                        : position < end + 2 * buffer_.segmentSize() ? leadNearby
                                                                     : leadFurtherOn;
  request.latestStart = request.due - lead - request.remaining() / bytesPerMillisecond;
}

void FileReader::retireFulfilled() {
  for (auto next = waiting_.begin(); next != waiting_.end();) {
    // Advanced before the splice, which moves the element into the other list.
    const auto request = next++;
    if (!isOpen(*request)) ended_.splice(ended_.end(), waiting_, request);
  }
}

void FileReader::callProcedures(Lock& lock) {
  while (!ended_.empty()) {
    // Copied and taken off the list before the mutex is released, so that no other thread calls
    // the same procedure. The loop looks again each time, since a procedure may end further
    // requests.
    const ReadRequest request = ended_.front();
    ended_.pop_front();
    if (!request.procedure) continue;
    callers_.push_back(std::this_thread::get_id());
    lock.unlock();
    request.procedure(request.destination, request.reference, request.result);
    lock.lock();
    // Removes one entry only, as a procedure that reads can bring its thread in here a second
    // time.
    callers_.erase(std::ranges::find(callers_, std::this_thread::get_id()));
    changed_.notify_all();
  }
}

void FileReader::waitForProcedures(Lock& lock) {
  // Two procedures that both finish reads must not wait for each other.
  const auto self = std::this_thread::get_id();
  // A thread inside a procedure would also wait for itself, so it passes at once.
  changed_.wait(lock, [&] { return callers_.empty() || std::ranges::count(callers_, self) > 0; });
}

// ---- The buffer --------------------------------------------------------------------------------

bool FileReader::isWanted(const Segment& segment) const {
  return std::ranges::any_of(waiting_, [&](const ReadRequest& request) {
    return request.position() < segment.validTo && segment.validFrom < request.end();
  });
}

void FileReader::takeBuffered(ReadRequest& request) {
  // Goes on from segment to segment until the request is full or the buffer has a gap.
  while (isOpen(request)) {
    const std::int64_t from = request.position();
    Segment* segment = buffer_.holding(from);
    if (!segment) break;
    segment->useUp(from, from + give(request, segment->bytes(), segment->validFrom));
  }
}

/// Everybody is served before anything is used up, as requests may overlap.
void FileReader::share(Segment& segment, ReadRequest* first) {
  std::vector<std::pair<std::int64_t, std::int64_t>> taken;
  const auto serve = [&](ReadRequest& request) {
    const std::int64_t from = request.position();
    if (const std::int64_t count = give(request, segment.bytes(), segment.validFrom))
      taken.emplace_back(from, from + count);
  };
  // May also be in waiting_. The second serving then gives nothing, as its position already lies
  // behind these bytes.
  if (first) serve(*first);
  std::ranges::for_each(waiting_, serve);
  std::ranges::sort(taken);
  for (const auto& [from, to] : taken) segment.useUp(from, to);
}

void FileReader::forget(std::int64_t from, std::int64_t to) {
  Lock lock(mutex_);
  settle(lock);
  callProcedures(lock);
  // The procedures ran without the mutex and may have started another transfer, which must not
  // fill a segment freed here.
  settle(lock);
  buffer_.freeRange(from, to);
}

std::int32_t FileReader::bufferSize() {
  const Lock lock(mutex_);
  return buffer_.size();
}

ReadAheadBuffer FileReader::exchangeBuffer(ReadAheadBuffer buffer) {
  Lock lock(mutex_);
  settle(lock);
  // What the segments held before doesn't count as bytes of this file.
  for (Segment& segment : buffer.segments()) segment.free();
  return std::exchange(buffer_, std::move(buffer));
}

void FileReader::setPause(ReadTime pause) {
  const Lock lock(mutex_);
  pause_ = pause;
}

ReadTime FileReader::idleSince() {
  const Lock lock(mutex_);
  return waiting_.empty() && transfer_.state == Transfer::none ? lastRead_ : noDeadline;
}

// ---- Reads that somebody waits for; no transfer is under way -----------------------------------

ErrorCode FileReader::readFile(std::uint8_t* to, std::int64_t offset, std::int64_t& count) {
  FileParamBlock block;
  block.file = file_;
  block.transfer = {to, static_cast<std::int32_t>(count), 0, fromStart,
                    static_cast<std::int32_t>(offset)};
  const ErrorCode result = offset > std::numeric_limits<std::int32_t>::max()
                               ? endOfFileError
                               : ReadFileByParamBlock(&block);
  lastPosition_ = offset + count;
  lastRead_ = readTimeNow();
  nextReadAhead_ = lastRead_ + pause_;
  stuck_ = false;
  count = std::max(block.transfer.actualCount, 0);
  return result;
}

/// Whole segments go straight to their destination; the ragged ends pass through the buffer, where
/// their neighbours in the file will find the rest.
void FileReader::readRest(ReadRequest& request) {
  for (takeBuffered(request); isOpen(request); takeBuffered(request)) {
    const std::int64_t position = request.position();
    std::int64_t count = request.remaining();
    // With segments of 1000 bytes, 2500 bytes from 1200 on take 800 through the segment at 1000,
    // then 1000 directly from 2000, then 700 through the segment at 3000. Without a buffer
    // everything is read directly.
    if (buffer_.size() > 0)
      count = buffer_.onGrid(position) == position ? buffer_.onGrid(count) : 0;
    if (count > 0) {
      request.result = readFile(request.destination + request.received, position, count);
      request.received += count;
      // Without this, a read that gives nothing and reports no error would be repeated forever.
      if (count == 0 && request.result == noError) request.result = endOfFileError;
      continue;
    }
    const std::int64_t start = buffer_.onGrid(position);
    // A segment that starts here but lacks the position is filled again, so that no two segments
    // start at the same place.
    Segment* segment = buffer_.startingAt(start);
    if (!segment) segment = makeRoom();
    count = buffer_.segmentSize();
    const ErrorCode result = readFile(segment->memory, start, count);
    buffer_.filled(*segment, start, count);
    share(*segment, &request);
    // An error counts only if the request got no further; otherwise the next round tries from the
    // new position.
    if (request.position() == position) request.result = result ? result : endOfFileError;
  }
}

/// Requests on the disk's way are read as it passes.
void FileReader::readInFileOrder(ReadRequest& request) {
  takeBuffered(request);
  if (!isOpen(request)) return;
  const std::int64_t goal = request.position();
  // Reading forward, the way starts where the disk was left; reading backward, one buffer size
  // before the goal.
  const std::int64_t from = goal >= lastPosition_ ? lastPosition_ : goal - buffer_.size();
  std::vector<ReadRequest*> onTheWay;
  for (ReadRequest& other : waiting_)
    if (other.position() >= from && other.position() < goal) onTheWay.push_back(&other);
  std::ranges::sort(onTheWay, {}, &ReadRequest::offset);
  for (ReadRequest* other : onTheWay) readRest(*other);
  readRest(request);
}

void FileReader::readDueRequests() {
  if (waiting_.empty()) return;
  const ReadTime now = readTimeNow();
  std::vector<ReadRequest*> due;
  for (ReadRequest& request : waiting_)
    if (request.latestStart <= now) due.push_back(&request);
  std::ranges::sort(due, {}, &ReadRequest::offset);
  // A request already served on the way to an earlier one returns at once. Retiring waits until
  // after the loop, so the pointers stay valid.
  for (ReadRequest* request : due) readInFileOrder(*request);
  retireFulfilled();
}

// ---- Reading ahead -----------------------------------------------------------------------------

FileReader::Segment* FileReader::makeRoom() {
  // With a buffer of 256 KiB, this frees what lies more than 1 MiB behind the last position.
  if (!buffer_.firstFree()) buffer_.freeRange(0, lastPosition_ - staleDistance * buffer_.size());
  if (Segment* free = buffer_.firstFree()) return free;
  Segment& victim = buffer_.leastRecentlyUsed([&](const Segment& s) { return isWanted(s); });
  victim.free();
  return &victim;
}

bool FileReader::planTransfer() {
  // Starts at the segment of the last position and skips what is buffered already; the nearest
  // request from there on decides what to fetch.
  std::int64_t position = buffer_.onGrid(lastPosition_);
  while (buffer_.startingAt(position)) position += buffer_.segmentSize();
  ReadRequest* nearest = nullptr;
  for (ReadRequest& request : waiting_)
    if (request.position() >= position && (!nearest || request.position() < nearest->position()))
      nearest = &request;
  if (!nearest || position > std::numeric_limits<std::int32_t>::max()) return false;

  transfer_.request = nullptr;
  transfer_.segment = nullptr;
  std::uint8_t* to = nearest->destination + nearest->received;
  // Whole segments go straight into a request that continues exactly here.
  std::int64_t count = buffer_.onGrid(nearest->remaining());
  if (nearest->position() == position && count > 0) {
    transfer_.request = nearest;
  } else {
    const bool isNear = nearest->position() - position < buffer_.size();
    // Further off than one buffer size, only playback justifies the transfer, and only into a free
    // segment, so that nothing is given up for it.
    if (!isNear && !(playing_ && buffer_.firstFree())) return false;
    // Two segments that adjoin in memory take one transfer of double size, unless the second
    // stretch is buffered already.
    Segment* pair =
        buffer_.startingAt(position + buffer_.segmentSize()) ? nullptr : buffer_.freePair();
    transfer_.segment = pair ? pair : makeRoom();
    to = transfer_.segment->memory;
    count = (pair ? 2 : 1) * buffer_.segmentSize();
  }
  transfer_.file = file_;
  transfer_.completion = transferEnded;
  transfer_.start = position;
  transfer_.transfer = {to, static_cast<std::int32_t>(count), 0, fromStart,
                        static_cast<std::int32_t>(position)};
  return true;
}

void FileReader::readAhead(Lock& lock) {
  if (waiting_.empty() || buffer_.size() == 0 || transfer_.state != Transfer::none) return;
  if (settling_ > 0 || heldBack_ || stuck_ || readTimeNow() < nextReadAhead_) return;
  if (!planTransfer()) return;
  // Set before the mutex is released, so that no other thread starts a second transfer. It must be
  // released because transferEnded locks it too.
  transfer_.state = Transfer::underWay;
  lock.unlock();
  const ErrorCode refusal = ReadFileAsyncByParamBlock(&transfer_);
  lock.lock();
  if (!refusal) return;
  transfer_.state = Transfer::none;
  // Keeps a refused transfer from being tried again and again; the next scheduled request or
  // direct read clears it.
  stuck_ = true;
  changed_.notify_all();
}

/// On the file worker.
void FileReader::transferEnded(FileParamBlock* block) {
  FileReader& self = *static_cast<Transfer*>(block)->reader;
  const Lock lock(self.mutex_);
  self.transfer_.state = Transfer::ended;
  QueueServiceThreadTask(&self.followUpTask_);
  self.changed_.notify_all();
}

/// On the service thread. Somebody who waited for the transfer may have been here first.
void FileReader::followUp(Word reader) {
  FileReader& self = *fromWord<FileReader*>(reader);
  Lock lock(self.mutex_);
  if (self.transfer_.state != Transfer::ended) return;
  self.absorbTransfer();
  const std::uint64_t settledBefore = self.timesSettled_;
  self.callProcedures(lock);
  // If somebody settled while the procedures ran, that call or a later one goes on reading ahead.
  if (self.timesSettled_ == settledBefore) self.readAhead(lock);
}

void FileReader::settle(Lock& lock) {
  // While this is above 0, readAhead starts nothing, so the wait can't be prolonged by ever new
  // transfers. Of several that wait, the first absorbs the transfer.
  ++settling_;
  ++timesSettled_;
  changed_.wait(lock, [&] { return transfer_.state != Transfer::underWay; });
  --settling_;
  if (transfer_.state == Transfer::ended) absorbTransfer();
}

/// A failed transfer fails no request: each gets its own result when it is read directly.
void FileReader::absorbTransfer() {
  const auto& [memory, wanted, actual, positioning, offset] = transfer_.transfer;
  const std::int64_t start = transfer_.start, count = std::max(actual, 0);
  transfer_.state = Transfer::none;
  // A short transfer ends reading ahead until a direct read has shown the reason or a new request
  // comes.
  stuck_ = count < wanted;
  lastPosition_ = start + wanted;
  lastRead_ = readTimeNow();
  if (transfer_.request) {
    // The request's own position moves on first, so the loop below copies only to others that want
    // the same bytes.
    transfer_.request->received += count;
    const auto* bytes = static_cast<const std::uint8_t*>(memory);
    for (ReadRequest& other : waiting_) give(other, {bytes, bytes + count}, start);
  } else {
    Segment* segment = transfer_.segment;
    for (std::int64_t done = 0; done < wanted; done += buffer_.segmentSize(), ++segment) {
      buffer_.filled(*segment, start + done, count - done);
      share(*segment);
    }
  }
  // A request may now continue into segments that were buffered before this transfer.
  for (ReadRequest& request : waiting_) takeBuffered(request);
  retireFulfilled();
}

}  // namespace lumenfold
