/*
 * Keeps a track's typed references to other tracks of its movie, and tells the media handlers when
 * they have changed. A change unpacks the track's handle into lists, alters the ids of one type,
 * and ends in storeReferences, which packs the lists into a new handle and sets the movie's
 * tracksChanged. notifyHandlers clears that flag and calls the handlers in one Round. During it
 * inputsFrom answers from a map that was collected once and is shared through Round::current,
 * unless tracksChanged has been set again.
 */
#include "movie/editing/track_references.h"

#include <lumenfold/media_handlers.h>

#include <map>

#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "movie/core/record_operations.h"

namespace lumenfold {
namespace {

constexpr std::size_t wordSize = sizeof(std::uint32_t), headerWords = 2;
constexpr std::int32_t mostPlaces = 0x1000000;  // what a handle can hold, by a wide margin

// Works on an unpacked copy, so asking for a type that is missing doesn't add a list to the track.
std::vector<std::uint32_t> idsOf(const TrackRecord& track, FourCharacterCode type) {
  ReferenceLists lists = referencesOf(track);
  return idsOfType(lists, type);
}

ErrorCode setReference(TrackRecord& track, Track target, FourCharacterCode type,
                       std::int32_t index) {
  if (type == 0 || index < 1) return parameterError;
  // Refused before resize would claim the room: 16,777,216 places of 4 bytes are 64 MiB.
  if (index > mostPlaces) return memoryFullError;
  ReferenceLists lists = referencesOf(track);
  auto& ids = idsOfType(lists, type);
  // Places that are skipped hold 0: index 5 in a list of two leaves 3 and 4 empty.
  if (index > std::ssize(ids)) ids.resize(index);
  ids[index - 1] = target ? (*target)->header.id : 0;
  return storeReferences(track, lists);
}

ErrorCode addReference(TrackRecord& track, Track target, FourCharacterCode type,
                       std::int32_t* out) {
  const auto index = static_cast<std::int32_t>(idsOf(track, type).size() + 1);
  const ErrorCode error = setReference(track, target, type, index);
  giveOut(out, error ? 0 : index);
  return error;
}

ErrorCode deleteReference(TrackRecord& track, FourCharacterCode type, std::int32_t index) {
  ReferenceLists lists = referencesOf(track);
  auto& ids = idsOfType(lists, type);
  if (index < 1 || index > std::ssize(ids)) return parameterError;
  // Later references move down by one, while a null target in setReference keeps the place. A list
  // that runs empty stays, and nextType still finds it.
  ids.erase(ids.begin() + index - 1);
  return storeReferences(track, lists);
}

Track getReference(TrackRecord& track, FourCharacterCode type, std::int32_t index) {
  if (type == 0 || index == 0) reportMovieError(parameterError);
  const auto ids = idsOf(track, type);
  if (index < 1 || index > std::ssize(ids)) return nullptr;
  const TrackRecord* target = referredTrack(movieOf(track), ids[index - 1]);
  return target ? target->self : nullptr;
}

std::int32_t countReferences(TrackRecord& track, FourCharacterCode type) {
  if (type == 0) reportMovieError(parameterError);
  return static_cast<std::int32_t>(idsOf(track, type).size());
}

FourCharacterCode nextType(TrackRecord& track, FourCharacterCode after) {
  FourCharacterCode previous = 0;
  // previous begins as 0, so 0 asks for the first type. With lists of types a, b and c, a leads to
  // b, and c or an unknown type leads to 0.
  for (const ReferenceList& list : referencesOf(track))
    if (std::exchange(previous, list.type) == after) return list.type;
  return 0;
}

/// By the id of the track whose samples they take.
using Inputs = std::multimap<std::uint32_t, TrackInput>;

Inputs collectInputs(const MovieRecord& movie) {
  Inputs inputs;
  for (const Track track : movie.tracks) {
    if (!(*track)->references) continue;
    std::int32_t place = 0;
    // Empty places count too, so that the input is the reference's index: ids 4, 0, 9 give inputs
    // 1 and 3.
    for (const std::uint32_t id : idsOf(**track, inputSourceReferenceType))
      if (++place; id != 0) inputs.insert({id, {track, place}});
  }
  return inputs;
}

/// All handlers of a movie look for those that take their samples, one after the other. One round
/// within another ends both: it may have been for other references.
struct Round {
  explicit Round(const MovieRecord& of) : movie(of), inputs(collectInputs(of)) { current = this; }
  ~Round() { current = nullptr; }
  Round(const Round&) = delete;

  const MovieRecord& movie;
  const Inputs inputs;
  static inline const Round* current = nullptr;  // under the library lock
};

void notifyHandlers(MovieRecord& movie) {
  // The flag is cleared before the calls, so that a change made by a handler sets it for another
  // round.
  if (movie.disposing || !std::exchange(movie.tracksChanged, false)) return;
  const Round round(movie);
  // Over a copy, as a handler may change the movie's tracks.
  for (const Track track : std::vector(movie.tracks))
    if (const InstanceReference handler = (*track)->handler())
      MediaHandlerReferencesChanged(handler);
}

constexpr Implementation operations[] = {
    reporting<TrackAddReference, addReference>(),
    reporting<TrackSetReference, setReference>(),
    reporting<TrackDeleteReference, deleteReference>(),
    answering<TrackGetReference, getReference>(),
    answering<TrackCountReferences, countReferences>(),
    answering<TrackGetNextReferenceType, nextType>(),
    answering<MovieNotifyReferencesChanged, notifyHandlers>(),
};
const OperationList trackReferenceOperations{operations};

}  // namespace

std::optional<ReferenceLists> unpackReferences(Handle references) {
  const auto bytes = bytesOf(references);
  ReferenceLists lists;
  std::span words(reinterpret_cast<const std::uint32_t*>(bytes.data()), bytes.size() / wordSize);
  while (words.size() >= headerWords) {
    const std::size_t count = words[0] / wordSize;
    // A size below the two header words would run the ids backwards or, at 0, never get on. A size
    // of 20 is 5 words, thus 3 ids.
    if (words[0] % wordSize != 0 || count < headerWords || count > words.size())
      return std::nullopt;
    lists.push_back({words[1], {words.begin() + headerWords, words.begin() + count}});
    words = words.subspan(count);
  }
  return lists;
}

std::vector<std::uint8_t> packReferences(const ReferenceLists& lists) {
  std::vector<std::uint32_t> words;
  for (const ReferenceList& list : lists) {
    words.push_back(static_cast<std::uint32_t>((headerWords + list.ids.size()) * wordSize));
    words.push_back(list.type);
    words.insert(words.end(), list.ids.begin(), list.ids.end());
  }
  const auto* bytes = reinterpret_cast<const std::uint8_t*>(words.data());
  return {bytes, bytes + words.size() * wordSize};
}

ErrorCode storeReferences(TrackRecord& track, const ReferenceLists& lists) {
  Handle packed;
  // The new handle is made first, so a lack of memory leaves the old references in place.
  if (const ErrorCode error = newHandleWith(packReferences(lists), &packed)) return error;
  replaceHandle(track.references, packed);
  movieOf(track).tracksChanged = true;
  markChanged(track);
  return noError;
}

// The result points into lists, and adding a missing type may move its elements, so don't keep it
// across another call.
std::vector<std::uint32_t>& idsOfType(ReferenceLists& lists, FourCharacterCode type) {
  const auto found = std::ranges::find(lists, type, &ReferenceList::type);
  return found != lists.end() ? found->ids : lists.emplace_back(ReferenceList{type, {}}).ids;
}

TrackRecord* referredTrack(const MovieRecord& movie, std::uint32_t id) {
  for (const Track track : movie.tracks)
    if (id != 0 && (*track)->header.id == id) return *track;
  return nullptr;
}

std::vector<TrackInput> inputsFrom(const TrackRecord& source) {
  const MovieRecord& movie = movieOf(source);
  const Round* round = movie.tracksChanged ? nullptr : Round::current;
  const bool known = round && &round->movie == &movie;
  const Inputs fresh = known ? Inputs() : collectInputs(movie);
  // Both sides are const, so this picks one map without copying it, and the iterators stay good.
  const auto [first, last] = (known ? round->inputs : fresh).equal_range(source.header.id);
  std::vector<TrackInput> inputs;
  for (auto each = first; each != last; ++each)
    if (each->second.consumer != source.self) inputs.push_back(each->second);
  return inputs;
}

}  // namespace lumenfold
