/*
 * Lets all users of a file share one reader, and fits its read-ahead to their playback. Opening
 * looks for the file in a common registry before it opens anything. The users' hints add up to a
 * demand in bytes per second, which decides the buffer's size and the pause between reads. Buffers
 * draw on one budget for all files, and a file without one can take over another's.
 */
#include "handlers/data/read_files.h"

#include <map>

#include "handlers/data/data_tools.h"
#include "storage/files/forks.h"

namespace lumenfold {
namespace {

constexpr std::int32_t kilobyte = 1024;

struct BufferShape {
  std::int64_t demandAbove;  // bytes per second
  std::int32_t size, segmentCount;
};
// Rows go from the highest demand down, and the first whose limit is exceeded applies: 100 KB a
// second gives 128 KB in segments of 16. The -1 catches a demand of zero.
constexpr BufferShape bufferShapes[] = {
    {170 * kilobyte, 256 * kilobyte, 8},
    {64 * kilobyte, 128 * kilobyte, 8},
    {8 * kilobyte, 64 * kilobyte, 8},
    {-1, 32 * kilobyte, 4},
};

struct Pause {
  std::int64_t demandAbove;
  ReadTime length;
};
constexpr Pause pauses[] = {{700000, 1},  {500000, 5},  {400000, 8},
                            {300000, 10}, {200000, 15}, {-1, 20}};

template <typename Rows>
const auto& rowFor(const Rows& rows, std::int64_t demand) {
  return *std::ranges::find_if(rows, [&](const auto& row) { return demand > row.demandAbove; });
}

/// Users whose ranges overlap read at the same time.
bool overlap(const PlaybackHints& a, const PlaybackHints& b) {
  return a.firstOffset < b.endOffset && b.firstOffset < a.endOffset;
}

// Weak, so that the registry keeps no file alive; the destructor takes out the entry.
std::map<ReadFile*, std::weak_ptr<ReadFile>> readFiles;

/// A smaller buffer is better than none.
ReadAheadBuffer affordableBuffer(const BufferShape& shape) {
  std::int64_t room = ReadFile::budget;
  for (const auto& [file, _] : readFiles) room -= file->reader().bufferSize();
  std::int32_t reclaimable = 0, contiguous = 0;
  GetReclaimableBytes(&reclaimable, &contiguous);
  for (const std::int32_t size : {shape.size, shape.size / 2, shape.size / 4})
    if (size <= room && size < reclaimable / 4) return {size, shape.segmentCount};
  return {};
}

}  // namespace

ReadFile* ReadFile::find(const FileSpec& spec) {
  for (const auto& [file, _] : readFiles)
    if (FileSpecsEqual(&file->spec_, &spec) && isForkStillThere(file->shared_)) return file;
  return nullptr;
}

ErrorCode ReadFile::open(Handle locator, std::shared_ptr<ReadFile>& file) {
  FileSpec spec;
  if (const ErrorCode error = locateFile(locator, spec)) return error;
  if (ReadFile* known = find(spec)) {
    file = readFiles[known].lock();
    // Another program may have written there since it was read ahead.
    file->reader().forget(0, wholeFile);
    return noError;
  }
  FileReference shared = 0, own = 0;
  if (const ErrorCode error = OpenMovieFileRecord(locator, FilePermission::read, &shared, 0))
    return error;
  constexpr auto unbuffered = static_cast<FilePermission>(
      static_cast<int>(FilePermission::read) | static_cast<int>(FilePermission::unbufferedHint));
  // Optional: without a second reference the reader works on the shared one.
  if (OpenMovieFileRecord(locator, unbuffered, &own, 0) != noError) own = 0;
  file = std::make_shared<ReadFile>(spec, shared, own);
  readFiles[file.get()] = file;
  return noError;
}

ReadFile::ReadFile(const FileSpec& spec, FileReference shared, FileReference own)
    : spec_(spec), shared_(shared), own_(own), reader_(std::in_place, own ? own : shared) {}

ReadFile::~ReadFile() {
  readFiles.erase(this);
  // Before the references are closed, since the reader needs its file open while it lives.
  reader_.reset();
  CloseMovieFileRecord(own_);
  CloseMovieFileRecord(shared_);
}

void ReadFile::forgetUser(const void* name) {
  const auto place = std::ranges::find(users_, name, &User::name);
  if (place == users_.end()) return;
  const PlaybackHints hints = place->hints;
  *place = users_.back();
  users_.pop_back();
  for (User& other : users_)
    if (overlap(other.hints, hints)) other.demand -= hints.bytesPerSecond;
}

// Each user's demand is its own rate plus the rates of those that overlap it. With A at 100000 for
// bytes 0 to 1000, B at 50000 for 500 to 2000 and C at 70000 for 1500 to 3000, B has the highest,
// 220000.
void ReadFile::addUser(const void* name, const PlaybackHints& hints) {
  User added = {name, hints, hints.bytesPerSecond};
  for (User& other : users_) {
    if (!overlap(other.hints, hints)) continue;
    other.demand += hints.bytesPerSecond;
    added.demand += other.hints.bytesPerSecond;
  }
  users_.push_back(added);
}

void ReadFile::setHints(const void* user, std::optional<PlaybackHints> hints) {
  forgetUser(user);
  // A user that leaves changes neither the buffer nor the pause.
  if (!hints) return;
  addUser(user, *hints);
  const std::int64_t demand =
      std::max<std::int64_t>(0, std::ranges::max(users_, {}, &User::demand).demand);
  const BufferShape& shape = rowFor(bufferShapes, demand);
  reader_->setPause(rowFor(pauses, demand).length);
  if (reader_->bufferSize() == shape.size) return;
  // Given up first, so that its share of the budget is free for the new one.
  reader_->exchangeBuffer({});
  reader_->exchangeBuffer(affordableBuffer(shape));
}

// Takes the buffer that has been idle longest and leaves its reader without one. Readers that
// still need theirs report noDeadline, which is never below longestIdle, and are passed over.
bool ReadFile::findBuffer() {
  if (reader_->bufferSize() > 0) return true;
  FileReader* donor = nullptr;
  ReadTime longestIdle = noDeadline;
  for (const auto& [file, _] : readFiles) {
    FileReader& other = file->reader();
    if (const ReadTime since = other.idleSince(); other.bufferSize() > 0 && since < longestIdle) {
      donor = &other;
      longestIdle = since;
    }
  }
  if (donor) reader_->exchangeBuffer(donor->exchangeBuffer({}));
  return donor != nullptr;
}

}  // namespace lumenfold
