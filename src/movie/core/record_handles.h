// Movies, tracks and media in their handles, and how their lives end.
#pragma once

#include <lumenfold/os_utilities.h>

#include <new>

#include "frame/memory.h"
#include "movie/core/records.h"

namespace lumenfold {

/// Null, with the memory error, when there is no room.
template <typename Record>
Record* newRecordInHandle() {
  Record** handle = newClearedRecord<Record>();
  if (!handle) return nullptr;
  LockHandle(asHandle(handle));
  auto* record = new (*handle) Record;
  record->self = handle;
  GetLocalSecondsSince1904(&record->header.creationTime);
  record->header.modificationTime = record->header.creationTime;
  return record;
}

template <typename Record>
void freeRecordInHandle(Record& record) {
  Record** handle = record.self;
  record.~Record();
  UnlockHandle(asHandle(handle));
  destroyRecord(handle);
}

template <typename Record, FourCharacterCode tag>
bool isRecordHandle(Record** handle) {
  return handle && GetHandleLength(asHandle(handle)) == sizeof(Record) && (*handle)->tag == tag;
}

/// Whoever still holds a reference to it.
void freeTrack(TrackRecord& track);
void freeMedia(MediaRecord& media);

/// Tells whether a movie has outlived a call of a client's procedure, or is still there for its
/// snapshot. A later movie may get the same handle, but not the same number.
class MovieWatch {
 public:
  MovieWatch() = default;
  explicit MovieWatch(const MovieRecord& movie) : movie_(movie.self), serial_(movie.serialNumber) {}
  Movie handle() const { return movie_; }
  bool alive() const;

 private:
  Movie movie_;
  std::uint64_t serial_;
};

/// The same for a track that is to be in its movie still. Null is always there.
class TrackWatch {
 public:
  explicit TrackWatch(Track track) : track_(track) {
    if (!track) return;
    movie_ = MovieWatch(movieOf(**track));
    id_ = (*track)->header.id;
  }
  bool alive() const;

 private:
  Track track_;
  MovieWatch movie_;
  std::uint32_t id_ = 0;
};

}  // namespace lumenfold
