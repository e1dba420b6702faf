// A track keeps its references in a handle of 32-bit words in host order. For each type of
// reference: the size of the list in bytes, with these two words; the type; the ids of the tracks.
#pragma once

#include <lumenfold/track_references.h>

#include <optional>
#include <vector>

#include "movie/core/records.h"

namespace lumenfold {

struct ReferenceList {
  FourCharacterCode type;
  std::vector<std::uint32_t> ids;  // 0 is an empty place
};
using ReferenceLists = std::vector<ReferenceList>;

/// None when the sizes don't add up; a null handle has no lists.
std::optional<ReferenceLists> unpackReferences(Handle references);
std::vector<std::uint8_t> packReferences(const ReferenceLists& lists);

inline ReferenceLists referencesOf(const TrackRecord& track) {
  return unpackReferences(track.references).value_or(ReferenceLists());
}
/// Counts as a change, which the media handlers will hear of.
ErrorCode storeReferences(TrackRecord& track, const ReferenceLists& lists);

/// The ids of one type, in a list that is made when it is missing.
std::vector<std::uint32_t>& idsOfType(ReferenceLists& lists, FourCharacterCode type);

/// Null for an empty place, and for a track that is gone.
TrackRecord* referredTrack(const MovieRecord& movie, std::uint32_t id);

/// A track that takes another one's samples, and the place of its reference to that, from 1.
struct TrackInput {
  Track consumer;
  std::int32_t input;
};
/// Of all tracks that take the samples of this one.
std::vector<TrackInput> inputsFrom(const TrackRecord& source);

}  // namespace lumenfold
