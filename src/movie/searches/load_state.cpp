// A movie whose data is still arriving plays as far as every data reference has the bytes that it
// needs. That is kept in steps of a second, for the references whose handlers can tell how much
// they have.

#include <lumenfold/data_handlers.h>
#include <lumenfold/movie_searches.h>
#include <lumenfold/tracks.h>

#include <optional>

#include "components/answers.h"
#include "frame/math/rescaling.h"
#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "movie/core/error_reports.h"
#include "movie/core/record_operations.h"
#include "movie/editing/edit_lists.h"

namespace lumenfold {

// `maps` has one handle per track, null or an array of places in `table`; `table` has one entry
// per data reference, shared by the tracks that use it. Both belong to this record and go with it.
struct MovieLoadState {
  Handle maps = nullptr, table = nullptr;  // while it is loading
  bool stillLoading = false;

  ~MovieLoadState() { MovieDisposeDataRefTable(maps, table); }
};

namespace {

// A view into the handle's block, good only until the handle is resized or freed. Bytes that don't
// fill an element are left out.
template <typename Element>
std::span<Element> elementsOf(Handle handle) {
  const auto bytes = bytesOf(handle);
  return {reinterpret_cast<Element*>(bytes.data()), bytes.size() / sizeof(Element)};
}

template <typename Element>
ErrorCode newHandleOf(const std::vector<Element>& elements, Handle* out) {
  return newHandleWith(
      {reinterpret_cast<const std::uint8_t*>(elements.data()), elements.size() * sizeof(Element)},
      out);
}

ErrorCode fillWithZeros(Handle handle, std::int64_t words) {
  if (const ErrorCode error = setHandleLength(handle, words * sizeof(std::uint32_t))) return error;
  std::ranges::fill(bytesOf(handle), 0);
  return noError;
}

// Rounds up, so that a last part of a step counts: 0 to 2500 in steps of 1000 gives 3. The sum is
// made in 64 bits, since it may pass the range of a TimeValue. An empty span gives 0, which
// callers refuse.
std::int64_t stepsIn(TimeValue start, TimeValue end, TimeValue step) {
  return (std::int64_t{end} - start + step - 1) / step;
}

bool isSelected(const MovieRecord& movie, std::size_t index, TrackSelection selection) {
  if (selection == allTracks) return true;
  if (selection == enabledTracks) return (*movie.tracks[index])->enabled();
  // Any other selection is the address of a bit map with the first track in the highest bit: index
  // 10 is bit 0x20 of byte 1.
  return fromWord<const std::uint8_t*>(selection)[index / 8] & 0x80 >> index % 8;
}

// ---- What a track needs ------------------------------------------------------------------------

ErrorCode mediaTable(MediaRecord& media, Handle table, TimeValue start, TimeValue end,
                     TimeValue step, std::int16_t first, std::int16_t last,
                     std::int32_t* stepCount) {
  return errorOf(
      MediaHandlerGetLoadTable(media.handler, table, start, end, step, first, last, stepCount));
}

/// The most that one reference needs for a span of a track.
std::uint32_t neededFor(const std::vector<EditPiece>& pieces,
                        std::span<const std::uint32_t> ofMedia, TimeValue mediaStep) {
  std::uint32_t needed = 0;
  for (const EditPiece& piece : pieces) {
    if (isEmpty(piece)) continue;
    // mediaEnd is just past the piece, so the last step is the one with mediaEnd - 1. A piece from
    // 500 to 2000 in steps of 1000 takes steps 0 and 1; steps beyond the row are cut off.
    const std::size_t end =
        std::min<std::size_t>((piece.mediaEnd - 1) / mediaStep + 1, ofMedia.size());
    for (std::size_t step = piece.mediaTime / mediaStep; step < end; ++step)
      needed = std::max(needed, ofMedia[step]);
  }
  return needed;
}

// Fills one row of `steps` numbers for each reference from `first` to `last`, numbered from 1. The
// handler's needs are fetched once for the whole media, in media time, and then each step of the
// track takes the greatest need among the media that its edits show.
ErrorCode trackTable(TrackRecord& track, Handle table, TimeValue start, TimeValue end,
                     TimeValue step, std::int16_t first, std::int16_t last,
                     std::int32_t* stepCount) {
  if (!table || step < 1 || start < 0 || first < 1 || last < first) return parameterError;
  const std::int64_t steps = stepsIn(start, end, step), references = last - first + 1;
  if (steps < 1) return invalidDurationError;
  // Zeroed before the early return below, since a track without media needs nothing.
  if (const ErrorCode error = fillWithZeros(table, references * steps)) return error;
  giveOut(stepCount, static_cast<std::int32_t>(steps));
  if (!track.handler() || (*track.media)->header.duration == 0) return noError;

  MediaRecord& media = **track.media;
  // neededFor divides by this, so a step that rescales to less than one unit of media time still
  // has to be 1.
  const TimeValue mediaStep = static_cast<TimeValue>(std::clamp<std::int64_t>(
      rescale(step, movieOf(track).header.timeScale, media.header.timeScale), 1, longestTrack));
  const OwnedHandle own(AllocateHandle(0));
  std::int32_t mediaSteps = 0;
  if (const ErrorCode error =
          mediaTable(media, own, 0, media.header.duration, mediaStep, first, last, &mediaSteps))
    return error;
  const auto ofMedia = elementsOf<std::uint32_t>(own);
  // The handler's answer is measured before it is cut into rows, which could otherwise reach past
  // its end.
  if (mediaSteps < 0 || std::ssize(ofMedia) < references * mediaSteps)
    return inconsistentRequestError;

  for (std::int64_t reference = 0; reference < references; ++reference) {
    const auto row = elementsOf<std::uint32_t>(table).subspan(reference * steps, steps);
    const auto mediaRow = ofMedia.subspan(reference * mediaSteps, mediaSteps);
    std::uint32_t later = 0;  // a step that needs nothing waits for the next one that does
    // Runs from the last step to the first so that `later` is known: needs of 0, 300, 0, 500
    // become 300, 300, 500, 500.
    for (std::int64_t index = steps; index-- > 0;) {
      const auto from = static_cast<TimeValue>(start + index * step);
      const std::uint32_t needed = neededFor(
          piecesOf(track, from, std::min(endOfSpan(from, step), end)), mediaRow, mediaStep);
      row[index] = later = needed != 0 ? needed : later;
    }
  }
  return noError;
}

// ---- The table of a movie's references ---------------------------------------------------------

template <typename Entries>
auto findEntry(Entries& entries, FourCharacterCode type, Handle reference) {
  // The data handler of each entry decides whether two references mean the same data; a failed
  // comparison counts as different.
  return std::find_if(entries.begin(), entries.end(), [&](const DataRefLoadEntry& entry) {
    std::uint8_t equal = 0;
    return entry.referenceType == type &&
           DataHandlerCompareDataRef(entry.dataHandler, reference, &equal) == noError && equal;
  });
}

/// 0 when the handler can't tell.
template <typename Request>
std::uint32_t sizeFrom(const Request& request, InstanceReference handler) {
  std::int32_t size = 0;
  return withoutReports([&] { return request(handler, &size); }) == noError ? size : 0;
}

std::uint16_t placeOfReference(InstanceReference mediaHandler, std::int16_t index,
                               std::vector<DataRefLoadEntry>& entries) {
  OwnedHandle reference;
  DataRefLoadEntry entry = {};
  MediaHandlerGetDataRef(mediaHandler, index, reference.place(), &entry.referenceType, nullptr);
  // A reference that is already in the table gives its place; its handler and sizes aren't asked
  // for again.
  const auto place = findEntry(entries, entry.referenceType, reference) - entries.begin();
  if (place == std::ssize(entries)) {
    MediaHandlerGetDataHandler(mediaHandler, index, &entry.dataHandler);
    entry.fileSize = sizeFrom(DataHandlerGetFileSize, entry.dataHandler);
    entry.reportsProgress =
        CanDoRequest(entry.dataHandler, DataHandlerGetAvailableSize.selector) > 0;
    // A handler that can't tell its progress is taken as complete and doesn't hold back the loaded
    // time.
    entry.complete = !entry.reportsProgress;
    entries.push_back(entry);
  }
  return static_cast<std::uint16_t>(place);
}

void disposeTable(Handle maps, Handle table) {
  // What the entries and maps point to goes first, as it can't be found once the arrays are gone.
  for (const DataRefLoadEntry& entry : elementsOf<DataRefLoadEntry>(table))
    destroyRecord(entry.neededOffsets);
  for (const Handle map : elementsOf<Handle>(maps)) destroyRecord(map);
  destroyRecord(table);
  destroyRecord(maps);
}

ErrorCode buildTable(MovieRecord& movie, TrackSelection selection, Handle* maps, Handle* table) {
  if (!maps || !table) return parameterError;
  *table = nullptr;
  // One null handle per track, so that maps and tracks share their index even where a track isn't
  // selected or has no references.
  ErrorCode error = newHandleOf(std::vector<Handle>(movie.tracks.size()), maps);
  std::vector<DataRefLoadEntry> entries;
  for (std::size_t index = 0; index < movie.tracks.size() && !error; ++index) {
    const InstanceReference handler = (*movie.tracks[index])->handler();
    std::int16_t count = 0;
    if (handler && isSelected(movie, index, selection)) MediaHandlerCountDataRefs(handler, &count);
    std::vector<std::uint16_t> map;
    for (int reference = 1; reference <= count; ++reference)
      map.push_back(placeOfReference(handler, static_cast<std::int16_t>(reference), entries));
    if (!map.empty()) error = newHandleOf(map, &elementsOf<Handle>(*maps)[index]);
  }
  if (!error) error = newHandleOf(entries, table);
  if (error) disposeTable(std::exchange(*maps, nullptr), nullptr);
  return error;
}

// Tracks that share a reference each enter their needs, and the greatest stays. `needs` may run on
// into later rows; only as many as the entry has steps are read.
void enterNeeds(DataRefLoadEntry& entry, std::span<const std::uint32_t> needs) {
  const auto offsets = elementsOf<std::uint32_t>(asHandle(entry.neededOffsets));
  for (std::size_t step = 0; step < offsets.size(); ++step) {
    offsets[step] = std::max(offsets[step], needs[step]);
    entry.largestNeeded = std::max(entry.largestNeeded, needs[step]);
  }
}

ErrorCode fillTable(MovieRecord& movie, TimeValue start, TimeValue end, TimeValue step,
                    TrackSelection selection, Handle maps, Handle table) {
  if (!maps || !table || step < 1) return parameterError;
  const std::int64_t steps = stepsIn(start, end, step);
  if (steps < 1) return invalidDurationError;
  const auto entries = elementsOf<DataRefLoadEntry>(table);
  if (std::ranges::none_of(entries, &DataRefLoadEntry::reportsProgress)) return noError;
  for (DataRefLoadEntry& entry : entries) {
    if (!entry.reportsProgress) continue;
    replaceHandle(entry.neededOffsets, AllocateHandle(0));
    if (const ErrorCode error = fillWithZeros(asHandle(entry.neededOffsets), steps)) return error;
    entry.stepCount = static_cast<std::uint32_t>(steps);
  }

  const OwnedHandle needs(AllocateHandle(0));
  const auto trackMaps = elementsOf<Handle>(maps);
  // The maps may have been built when the movie had another number of tracks.
  for (std::size_t index = 0; index < std::min(trackMaps.size(), movie.tracks.size()); ++index) {
    const auto map = elementsOf<std::uint16_t>(trackMaps[index]);
    if (map.empty() || !isSelected(movie, index, selection)) continue;
    if (const ErrorCode error = trackTable(**movie.tracks[index], needs, start, end, step, 1,
                                           static_cast<std::int16_t>(map.size()), nullptr))
      return error;
    // trackTable was asked from reference 1 on, so row 0 is that of reference 1, and map[0] is its
    // place in the table.
    for (std::size_t reference = 0; reference < map.size(); ++reference)
      enterNeeds(entries[map[reference]],
                 elementsOf<std::uint32_t>(needs).subspan(reference * steps));
  }
  return noError;
}

// ---- The movie's own state ---------------------------------------------------------------------

bool isArriving(const DataRefLoadEntry& entry) {
  if (!entry.reportsProgress) return false;
  // A size of 0 means unknown, and counts as still arriving.
  const std::uint32_t size = sizeFrom(DataHandlerGetFileSize, entry.dataHandler);
  return size == 0 || size != sizeFrom(DataHandlerGetAvailableSize, entry.dataHandler);
}

ErrorCode buildState(MovieRecord& movie) {
  // Built once and kept; after an error nothing is stored, so the next call tries again.
  if (movie.loadState) return noError;
  auto state = std::make_shared<MovieLoadState>();
  const MovieHeader& header = movie.header;
  if (header.duration > 0) {
    ErrorCode error = buildTable(movie, enabledTracks, &state->maps, &state->table);
    if (!error)
      error = fillTable(movie, 0, header.duration, header.timeScale, enabledTracks, state->maps,
                        state->table);
    if (error) return error;
  }
  state->stillLoading = std::ranges::any_of(elementsOf<DataRefLoadEntry>(state->table), isArriving);
  // If nothing is arriving, an empty state takes the place of the filled one, whose tables are
  // then freed. With no entries to look at, loadedTime answers with the full duration.
  movie.loadState = state->stillLoading ? state : std::make_shared<MovieLoadState>();
  return noError;
}

/// How many steps the reference has the bytes for; none when it is complete.
std::optional<std::int64_t> stepsPresent(DataRefLoadEntry& entry) {
  // Once complete, a reference isn't asked again.
  if (entry.complete) return std::nullopt;
  std::int32_t available = 0;
  // A handler that fails to tell is taken to have the whole file.
  entry.available = DataHandlerGetAvailableSize(entry.dataHandler, &available) == noError
                        ? available
                        : sizeFrom(DataHandlerGetFileSize, entry.dataHandler);
  entry.complete = entry.largestNeeded <= entry.available;
  if (entry.complete) {
    replaceHandle(entry.neededOffsets, nullptr);
    return std::nullopt;
  }
  const auto offsets = elementsOf<std::uint32_t>(asHandle(entry.neededOffsets));
  // The first step that needs more than is there ends the count: needs of 300, 300, 500, 500 with
  // 400 bytes present give 2.
  return std::ranges::find_if(offsets, [&](std::uint32_t end) { return end > entry.available; }) -
         offsets.begin();
}

ErrorCode loadedTime(MovieRecord& movie, TimeValue* out) {
  giveOut(out, 0);
  if (const ErrorCode error = buildState(movie)) return error;
  // Starting from the duration, the slowest reference decides. With 2 steps present and a time
  // scale of 600, that is 1200; a last, partial step can't lead past the end.
  std::int64_t time = movie.header.duration;
  for (DataRefLoadEntry& entry : elementsOf<DataRefLoadEntry>(movie.loadState->table))
    if (const auto steps = stepsPresent(entry))
      time = std::min(time, *steps * movie.header.timeScale);
  giveOut(out, static_cast<TimeValue>(time));
  return noError;
}

ErrorCode stillLoading(MovieRecord& movie, std::uint8_t* out) {
  if (!out) return parameterError;
  // The answer dates from when the state was built; it isn't worked out again while the movie
  // keeps that state.
  const ErrorCode error = buildState(movie);
  *out = !error && movie.loadState->stillLoading;
  return error;
}

ErrorCode neededSize(MovieRecord& movie, FourCharacterCode type, Handle reference,
                     std::int32_t* out) {
  if (const ErrorCode error = buildState(movie)) return error;
  // When nothing is arriving the table is gone, so there is no entry to look in.
  if (!movie.loadState->stillLoading) return parameterError;
  const auto entries = elementsOf<DataRefLoadEntry>(movie.loadState->table);
  const auto entry = findEntry(entries, type, reference);
  if (entry == entries.end()) return invalidDataReferenceError;
  giveOut(out, static_cast<std::int32_t>(entry->largestNeeded));
  return noError;
}

constexpr Implementation operations[] = {
    reporting<MediaGetLoadTable, mediaTable>(),
    reporting<TrackGetLoadTable, trackTable>(),
    reporting<MovieBuildDataRefTable, buildTable>(),
    reporting<MovieFillDataRefTable, fillTable>(),
    implements<MovieDisposeDataRefTable, disposeTable>(),
    reporting<MovieGetLoadedTime, loadedTime>(),
    reporting<MovieIsStillLoading, stillLoading>(),
    reporting<MovieGetDataRefNeededSize, neededSize>(),
};
const OperationList loadStateOperations{operations};

}  // namespace
}  // namespace lumenfold
