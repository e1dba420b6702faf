// The reads of one file, for all data handlers that have it open. A request waits in a queue. It
// gets its bytes when the read-ahead comes by, or is read directly when it can't wait any longer.
//
// One read is under way at a time. The read-ahead's run on the file worker and are followed up on
// the service thread, which also calls the procedures of the requests that they fulfil. Every
// public routine takes the mutex; it is not held while a procedure runs.
#pragma once

#include <lumenfold/data_handlers.h>
#include <lumenfold/files.h>
#include <lumenfold/os_utilities.h>

#include <condition_variable>
#include <functional>
#include <limits>
#include <list>
#include <mutex>
#include <thread>

#include "handlers/data/read_ahead_buffer.h"

namespace lumenfold {

/// Milliseconds of the platform's clock.
using ReadTime = std::int64_t;
inline constexpr ReadTime noDeadline = std::numeric_limits<ReadTime>::max() / 2;
ReadTime readTimeNow();

struct ReadRequest {
  const void* owner;
  std::uint8_t* destination;
  std::int64_t offset, size;
  Word reference;
  DataCompletionProc procedure;
  ScaledTime schedule = {};
  ReadTime due = 0;

  ReadTime latestStart = 0;
  std::int64_t received = 0;
  ErrorCode result = 0;

  std::int64_t position() const { return offset + received; }
  std::int64_t end() const { return offset + size; }
  std::int64_t remaining() const { return size - received; }
};

/// As the end of a range: whatever comes.
inline constexpr std::int64_t wholeFile = std::numeric_limits<std::int64_t>::max();

class FileReader {
 public:
  /// The file stays the caller's, and open while the reader lives.
  explicit FileReader(FileReference file);
  ~FileReader();

  ErrorCode readNow(ReadRequest);
  void schedule(const ReadRequest&, bool playing);
  /// Reads what is due, and goes on reading ahead.
  void service(bool playing);
  /// Reads or cancels the chosen requests; false when there are none. Afterwards no procedure of a
  /// request that has ended runs on another thread.
  bool finish(const std::function<bool(const ReadRequest&)>& isChosen, bool cancel);
  bool hasRequestsOf(const void* owner);
  void retime(const void* owner, const std::function<ReadTime(const ScaledTime&)>& dueAt);

  /// Before the file changes there. Nothing is read ahead until the next request or service.
  void forget(std::int64_t from, std::int64_t to);

  std::int32_t bufferSize();
  ReadAheadBuffer exchangeBuffer(ReadAheadBuffer);
  /// How long the read-ahead rests after a read that somebody waited for.
  void setPause(ReadTime);
  /// When the buffer was last filled; noDeadline while it is needed.
  ReadTime idleSince();

 private:
  using Lock = std::unique_lock<std::mutex>;
  using Requests = std::list<ReadRequest>;
  using Segment = ReadAheadBuffer::Segment;

  /// The read-ahead's read: into segments, or straight into a request.
  struct Transfer : FileParamBlock {
    FileReader* reader = nullptr;
    enum { none, underWay, ended } state = none;
    std::int64_t start = 0;
    Segment* segment = nullptr;
    ReadRequest* request = nullptr;
  };

  void planStart(ReadRequest&);
  bool isWanted(const Segment&) const;
  void takeBuffered(ReadRequest&);
  void share(Segment&, ReadRequest* first = nullptr);
  void retireFulfilled();
  void callProcedures(Lock&);
  void waitForProcedures(Lock&);

  ErrorCode readFile(std::uint8_t* to, std::int64_t offset, std::int64_t& count);
  void readRest(ReadRequest&);
  void readInFileOrder(ReadRequest&);
  void readDueRequests();

  void readAhead(Lock&);
  bool planTransfer();
  Segment* makeRoom();
  void settle(Lock&);
  void absorbTransfer();
  static void transferEnded(FileParamBlock*);
  static void followUp(Word reader);

  const FileReference file_;
  ServiceTask followUpTask_;

  std::mutex mutex_;  // guards all below
  std::condition_variable changed_;
  Requests waiting_;
  Requests ended_;                        // their procedures are still to be called
  std::vector<std::thread::id> callers_;  // of the procedures that run now
  ReadAheadBuffer buffer_;
  Transfer transfer_;
  std::int64_t lastPosition_ = 0;
  ReadTime lastRead_ = 0, nextReadAhead_ = 0, pause_ = 0;
  int settling_ = 0;  // threads that wait for the transfer to end: no other begins
  // The service thread begins none after somebody has asked for rest.
  std::uint64_t timesSettled_ = 0;
  bool heldBack_ = false;  // more requests without a deadline may be coming
  bool stuck_ = false;     // the last transfer failed or met the end of the file
  bool playing_ = false;
};

}  // namespace lumenfold
