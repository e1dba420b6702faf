// Where a media's samples lie, and the 'dref' atom that says so:
//
//   version and flags, count, entries {size, type, flags, the reference's bytes}
//
// An entry with the flag dataInMovieFile has no bytes. Data that only its data handler has follows
// the reference, and in a file that of any handle; the name may then be empty but not left out. In
// an older form the first entry has size and type 0, and one file locator follows at byte 20.
#pragma once

#include <lumenfold/media_samples.h>

#include <deque>
#include <functional>

#include "handlers/handler_tools.h"

namespace lumenfold {

struct DataReferenceEntry {
  FourCharacterCode type = 0;
  std::uint32_t flags = 0;
  OwnedHandle reference;
  InstanceReference handler = 0;  // opened when it is needed; the list closes it
  bool given = false;             // the handler knows the reference
  bool reading = false, writing = false;
  std::int64_t roomLasts = 0;  // until the movie's samplesTaken get there

  std::int32_t closeReading() {
    return std::exchange(reading, false) ? DataHandlerCloseForRead(handler) : noError;
  }
  std::int32_t closeWriting() {
    return std::exchange(writing, false) ? DataHandlerCloseForWrite(handler) : noError;
  }
  void closeHandler();
};

class DataReferenceList {
 public:
  DataReferenceList() = default;
  DataReferenceList(const DataReferenceList&) = delete;
  ~DataReferenceList();

  std::int16_t count() const { return static_cast<std::int16_t>(entries_.size()); }
  /// From 1; null for a bad index.
  DataReferenceEntry* at(std::int32_t index);
  ErrorCode add(OwnedHandle reference, FourCharacterCode type, std::uint32_t flags);
  void forgetRoom() {
    for (DataReferenceEntry& entry : entries_) entry.roomLasts = 0;
  }

  /// The 'dinf' atom. The movie, which may be null, knows which file it came from.
  ErrorCode read(AtomReaderCursor*, Movie);
  /// A client's handle goes into a file as far as there are samples.
  using EndOfSamples = std::function<std::int32_t(std::int16_t index)>;
  std::int32_t write(AtomWriter*, const EndOfSamples&) const;

 private:
  ErrorCode readEntries(class BigEndianReader&, Movie);
  ErrorCode addStored(std::span<const std::uint8_t> bytes, FourCharacterCode type,
                      std::uint32_t flags, Movie);

  std::uint32_t flags_ = 0;
  std::deque<DataReferenceEntry> entries_;
};

}  // namespace lumenfold
