// Turns stored (big-endian) records into host order where they lie, and back. A record that carries
// a count answers false when its bytes are fewer than that count says; no converter leaves the
// bytes.
#pragma once

#include <cstdint>
#include <span>

namespace lumenfold {

using RecordBytes = std::span<std::uint8_t>;

template <typename Record>
RecordBytes bytesOfRecord(Record& record) {
  return {reinterpret_cast<std::uint8_t*>(&record), sizeof record};
}

bool RegionToNative(RecordBytes region);
bool RegionToBigEndian(RecordBytes region);
bool ColorTableToNative(RecordBytes table);
bool ColorTableToBigEndian(RecordBytes table);
/// With the colour table that follows it; extensions stay big-endian.
bool ImageDescriptionToNative(RecordBytes description);
bool ImageDescriptionToBigEndian(RecordBytes description);

// These are their own inverses.
void MovieHeaderSwap(RecordBytes header);
void TrackHeaderSwap(RecordBytes header);
void MediaHeaderSwap(RecordBytes header);
/// Every whole 32-bit word: preload settings, handler descriptions, edits and track references.
void LongsSwap(RecordBytes words);

}  // namespace lumenfold
