// Fills a movie from its atoms; movie_writer.cpp draws the tree. Children come in any order, and
// unknown ones are skipped. After an error the movie keeps what was read, to be disposed of.

#include <lumenfold/media.h>
#include <lumenfold/media_handlers.h>
#include <lumenfold/movie_display.h>
#include <lumenfold/movies.h>
#include <lumenfold/tracks.h>

#include <limits>

#include "components/answers.h"
#include "frame/math/fixed_math.h"
#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "movie/atoms/atom_reader.h"
#include "movie/atoms/movie_sources.h"
#include "movie/atoms/stored_headers.h"
#include "movie/containers/user_data.h"
#include "movie/core/error_reports.h"
#include "movie/editing/segments.h"
#include "movie/editing/track_references.h"

namespace lumenfold {
namespace {

// A movie header with this version means the older layout, which changes how mattes are read.
constexpr std::uint8_t olderHeaderVersion = 0xFF;
constexpr std::uint8_t exactlyOnce = atomOnce | atomRequired;

ErrorCode damagedIf(bool damaged) { return damaged ? badMovieAtomError : noError; }

// The list is handed to its owner even after an error, so that a partly read one is disposed of
// together with the owner.
template <typename Record>
ErrorCode readUserData(AtomReaderCursor* cursor, Record& owner) {
  UserData list = nullptr;
  const ErrorCode error = AtomReaderReadUserData(cursor, &list);
  adoptUserData(asHandle(owner.self), owner.userData, list);
  return error;
}

/// The matte may be null.
ErrorCode readClip(AtomReaderCursor* cursor, ScanRegion**& clip, PixelMap*** matte) {
  // Held apart until its conversion succeeds, so a damaged region does not displace the old clip.
  // A clip atom without a region leaves the owner with none.
  OwnedHandle region;
  if (const ErrorCode error =
          AtomReaderReadClip(cursor, region.place(), matte, readClipRegion | readClipMatte))
    return error;
  if (region && !RegionToNative(bytesOf(region))) return badMovieAtomError;
  replaceHandle(clip, region.release());
  return noError;
}

// ---- Media -------------------------------------------------------------------------------------

ErrorCode readMediaHeader(AtomReaderCursor* cursor, MediaRecord& media) {
  // Read into a local first, so a refused header never reaches the media.
  MediaHeader header;
  if (const ErrorCode error = readRecord(cursor, &header, MediaHeaderSwap)) return error;
  if (versionOf(header.versionAndFlags) != 0 || header.timeScale < 1 || header.duration < 0)
    return badMovieAtomError;
  media.header = header;
  return noError;
}

/// Without a handler the media stays without one; only its information would need it.
ErrorCode readHandler(AtomReaderCursor* cursor, MediaRecord& media) {
  const HandlerDescription& description = media.handlerDescription;
  // A description that cannot be read is forgiven here, and the media goes on without a handler.
  if (AtomReaderReadHandlerDescription(cursor, &media.handlerDescription, &media.handlerName))
    return noError;
  // No component of another kind may get a media handler's requests.
  if (description.type != mediaHandlerType && description.type != 0) return noError;
  // A copy, so that the stored description keeps its own type. A stored type of 0 is searched for
  // as a media handler too.
  HandlerDescription wanted = description;
  wanted.type = mediaHandlerType;
  // An error means that no component was found. That is forgiven as well, and the media's type
  // stays unset.
  if (FindMediaHandlerComponent(&media.handler, &wanted)) return noError;
  media.type = description.subtype;
  return errorOf(MediaHandlerInitialize(media.handler, media.self, nullptr, 0));
}

ErrorCode readInformation(AtomReaderCursor* cursor, MediaRecord& media) {
  // Only the handler knows the form of this atom. A missing handler, which readHandler forgives,
  // becomes an error as soon as there is information to read.
  if (!media.handler) return badMovieAtomError;
  return errorOf(MediaHandlerReadInformation(media.handler, cursor, media.self));
}

ErrorCode readMedia(AtomReaderCursor* cursor, TrackRecord& track) {
  ErrorCode error = noError;
  // Made empty, with no type and a time scale of 0. The real values come from the atoms inside.
  const Media made = MediaRecordNew(track.self, 0, nullptr, 0, &error, nullptr);
  if (!made) return error;
  MediaRecord& media = **made;
  error = parseChildren(cursor, {child<readMediaHeader>("mdhd"_4cc, exactlyOnce, media),
                                 child<readHandler>("hdlr"_4cc, atomOnce, media),
                                 child<readInformation>("minf"_4cc, atomOnce, media),
                                 child<readUserData<MediaRecord>>("udta"_4cc, atomOnce, media),
                                 child<readIntoHandle>("imap"_4cc, atomOnce, media.inputMap)});
  // Done after a failure as well, since the media already belongs to the track and stays in the
  // movie.
  MovieRebuildTrackList(track.movie);
  return error;
}

// ---- Tracks ------------------------------------------------------------------------------------

ErrorCode readTrackHeader(AtomReaderCursor* cursor, TrackRecord& track) {
  // Read straight into the track, so even a refused header leaves its fields there.
  if (const ErrorCode error = readRecord(cursor, &track.header, TrackHeaderSwap)) return error;
  track.storedEnabled = track.enabled();
  return damagedIf(versionOf(track.header.versionAndFlags) != 0);
}

ErrorCode readTrackClip(AtomReaderCursor* cursor, TrackRecord& track) {
  // readClip clears the place without disposing of what it held, so a matte from an earlier 'matt'
  // would be lost.
  MatteDispose(std::exchange(track.matte, nullptr));
  return readClip(cursor, track.clip, &track.matte);
}

ErrorCode readMatte(AtomReaderCursor* cursor, TrackRecord& track) {
  // A matte that is already there stays, and this atom is then passed over.
  return track.matte ? noError : AtomReaderReadMatteContainer(cursor, &track.matte);
}

ErrorCode readEditList(AtomReaderCursor* cursor, TrackRecord& track) {
  std::span<const std::uint8_t> payload;
  if (const ErrorCode error = takePayload(cursor, &payload)) return error;
  BigEndianReader in(payload);
  track.editListVersionAndFlags = in.u32();
  const std::uint32_t count = in.u32();
  // The count is compared by division, so a huge one can neither overflow a product nor ask for a
  // huge vector below.
  if (in.failed() || versionOf(track.editListVersionAndFlags) != 0 ||
      count > in.remaining() / storedEditSize)
    return badMovieAtomError;
  // Built aside and moved into the track at the end, so a bad entry leaves the track's edits
  // untouched.
  std::vector<EditEntry> edits(count);
  std::int64_t total = 0;
  for (EditEntry& edit : edits) {
    // Braces evaluate from left to right, which keeps the three reads in stored order.
    edit = {in.i32(), in.i32(), in.i32()};
    // Summed in 64 bits. Each duration may fit while the sum does not, and the track's length has
    // to be a TimeValue.
    total += edit.duration;
    if (edit.duration < 0 || total > std::numeric_limits<TimeValue>::max())
      return badMovieAtomError;
  }
  track.edits = std::move(edits);
  return noError;
}

ErrorCode readEdits(AtomReaderCursor* cursor, TrackRecord& track) {
  return parseChildren(cursor, {child<readEditList>("elst"_4cc, atomOnce, track)});
}

ErrorCode readReferences(AtomReaderCursor* cursor, TrackRecord& track) {
  OwnedHandle references;
  if (const ErrorCode error = AtomReaderReadRestToHandle(cursor, references.place())) return error;
  // The atom holds nothing but 32-bit values, so all are swapped alike. This must precede the
  // unpacking, which reads them as numbers.
  LongsSwap(bytesOf(references));
  if (!unpackReferences(references)) return badMovieAtomError;
  // Handed over only once unpacked; before that, an error frees the handle.
  track.references = references.release();
  return noError;
}

ErrorCode readLoadSettings(AtomReaderCursor* cursor, TrackRecord& track) {
  return readRecord(cursor, &track.load, LongsSwap);
}

/// A track without edits shows all of its media, faster when the track is too short for it.
ErrorCode showWholeMedia(TrackRecord& track) {
  const TimeValue mediaDuration = track.media ? (*track.media)->header.duration : 0;
  if (!track.edits.empty() || mediaDuration == 0) return noError;
  // Compared as unsigned, so a negative stored duration counts as enormous and the media's own
  // length is used. Otherwise the shorter one wins: a track of 300 over media lasting 600 gives
  // 300.
  const auto duration = static_cast<TimeValue>(std::min<std::uint32_t>(
      track.header.duration, MediaToMovieDuration(track.media, mediaDuration, fixedOne)));
  if (duration == 0) return noError;
  // The stored length has served its purpose as a limit. The track counts as empty until the media
  // is inserted at its start.
  track.header.duration = 0;
  const FixedPoint rate =
      divideFixed(mediaDuration, TrackMovieToMediaDuration(track.self, duration, fixedOne));
  return damagedIf(insertMedia(track, 0, 0, mediaDuration, rate) != noError);
}

ErrorCode readTrack(AtomReaderCursor* cursor, MovieRecord& movie) {
  // The track belongs to the movie from here on, so an error below needs no disposal. Tracks
  // without edits are completed later, in finishTracks.
  const Track made = TrackRecordNew(movie.self);
  if (!made) return memoryFullError;
  TrackRecord& track = **made;
  return parseChildren(cursor, {child<readTrackHeader>("tkhd"_4cc, exactlyOnce, track),
                                child<readTrackClip>("clip"_4cc, atomOnce, track),
                                child<readMatte>("matt"_4cc, atomOnce, track),
                                child<readEdits>("edts"_4cc, atomOnce, track),
                                child<readMedia>("mdia"_4cc, atomOnce, track),
                                child<readReferences>("tref"_4cc, atomOnce, track),
                                child<readLoadSettings>("load"_4cc, atomOnce, track),
                                child<readUserData<TrackRecord>>("udta"_4cc, atomOnce, track),
                                child<readIntoHandle>("sloc"_4cc, atomOnce, track.attachedHandle)});
}

/// Once the movie's own header is known, wherever it lies: its time scale counts.
ErrorCode finishTracks(MovieRecord& movie) {
  for (const Track track : movie.tracks) {
    if (const ErrorCode error = showWholeMedia(**track)) return error;
    // Checked after showWholeMedia, which replaces a negative stored duration when it puts the
    // media in.
    if ((*track)->header.duration < 0) return badMovieAtomError;
  }
  return noError;
}

// ---- The movie ---------------------------------------------------------------------------------

struct MovieReading : MovieReadContext {
  std::optional<std::uint16_t> nextTrackId = {};  // only so much of the stored one counts
};

ErrorCode readMovieHeader(AtomReaderCursor* cursor, MovieReading& reading) {
  // Set before anything else, so that a reference or a compressed movie found later is refused.
  reading.headerSeen = true;
  // Must be asked before the next line, because a chosen reference also counts as taken. This
  // header then only served readers that cannot follow references, and must not overwrite that of
  // the movie pasted in.
  if (reading.referenceChosen) return noError;
  if (reading.referenceTaken || reading.compressedSeen) return badMovieAtomError;
  MovieHeader header;
  if (const ErrorCode error = readRecord(cursor, &header, MovieHeaderSwap)) return error;
  // Two versions are known: 0 and the older 0xFF. Both are read with the same record; what differs
  // is the layout passed on through the cursor.
  const std::uint8_t version = versionOf(header.versionAndFlags);
  if ((version != 0 && version != olderHeaderVersion) || header.timeScale < 1)
    return badMovieAtomError;
  cursor->layoutVersion = version == 0 ? 0 : olderAtomLayout;
  // Cut to 16 bits, so 0x10005 becomes 5. Kept aside until readMovie puts it back, after the
  // tracks have been made.
  reading.nextTrackId = static_cast<std::uint16_t>(header.nextTrackId);
  reading.movie.header = header;
  return noError;
}

ErrorCode readMovieClip(AtomReaderCursor* cursor, MovieRecord& movie) {
  // Without a place for a matte, a 'cmat' in the movie's clip is skipped.
  return readClip(cursor, movie.storedClip, nullptr);
}

ErrorCode readColorTable(AtomReaderCursor* cursor, MovieRecord& movie) {
  OwnedHandle table;
  if (const ErrorCode error = AtomReaderReadRestToHandle(cursor, table.place())) return error;
  // Converted before it replaces the movie's table, so a damaged one is dropped and the old one
  // stays.
  if (table && !ColorTableToNative(bytesOf(table))) return badMovieAtomError;
  replaceHandle(movie.colorTable, table.release());
  return noError;
}

ErrorCode readBufferHints(AtomReaderCursor* cursor, MovieRecord& movie) {
  return AtomReaderReadBytes(cursor, &movie.composition.hints, sizeof movie.composition.hints);
}

// One track without an ID is left as it is. With two or more, all tracks are numbered afresh: IDs
// 0, 0 and 7 become 0, 1 and 2, and the next is 3.
void settleTrackIds(MovieRecord& movie) {
  const auto hasNoId = [](Track track) { return (*track)->header.id == 0; };
  if (std::ranges::count_if(movie.tracks, hasNoId) > 1) {
    movie.header.nextTrackId = 0;
    for (const Track track : movie.tracks) (*track)->header.id = movie.header.nextTrackId++;
  }
  constexpr std::uint32_t largestId = 0xFFFFFFFF;  // none follows it
  // The next ID must lie above all those in use: with a stored 3 and tracks 2 and 9 it becomes 10.
  // The largest ID is passed over, since one more would wrap to 0.
  for (const Track track : movie.tracks)
    if (const std::uint32_t id = (*track)->header.id;
        id >= movie.header.nextTrackId && id != largestId)
      movie.header.nextTrackId = id + 1;
}

ErrorCode readMovie(AtomReaderCursor* cursor, Movie handle) {
  if (!cursor || !cursor->buffer) return parameterError;
  if (!handle) return invalidMovieError;
  // The type may only be peeked at once a whole header is known to be in the buffer.
  if (const ErrorCode error = demandBytes(*cursor, atomHeaderSize)) return error;
  if (AtomReaderPeekType(cursor) != "moov"_4cc) return badMovieAtomError;

  MovieRecord& movie = **handle;
  // Fresh for each reading. A compressed movie comes through here again with the same movie, and
  // its inner header must not meet the marks of the outer atom.
  MovieReading reading = {{movie}};
  const ErrorCode error =
      parseChildren(cursor, {child<readMovieHeader>("mvhd"_4cc, atomOnce, reading),
                             child<readMovieClip>("clip"_4cc, atomOnce, movie),
                             child<readTrack>("trak"_4cc, 0, movie),
                             child<readUserData<MovieRecord>>("udta"_4cc, atomOnce, movie),
                             child<readColorTable>("ctab"_4cc, atomOnce, movie),
                             child<readBufferHints>("mbfh"_4cc, atomOnce, movie),
                             child<readMovieReference>("mdra"_4cc, atomOnce, reading),
                             child<readCompressedMovie>("cmov"_4cc, atomOnce, reading),
                             child<readMovieChoices>("rmra"_4cc, atomOnce, reading)});
  if (error) return error;
  // Something must have supplied the movie. A choice that names no reference sets none of these
  // marks, so it still needs a header.
  if (!reading.headerSeen && !reading.referenceTaken && !reading.compressedSeen)
    return badMovieAtomError;
  if (const ErrorCode tracksError = finishTracks(movie)) return tracksError;

  // Empty when the header was skipped or absent; the movie then keeps the number it got with its
  // contents.
  if (reading.nextTrackId) movie.header.nextTrackId = *reading.nextTrackId;
  settleTrackIds(movie);
  movie.display.recompute = true;
  // A negative duration is taken as unknown and worked out from the tracks, whose own lengths are
  // settled by now.
  if (movie.header.duration < 0) MovieUpdateDuration(handle);
  // A stored rate of 0 would leave the movie standing still when played at its preferred rate, so
  // it becomes 1.0.
  if (movie.header.preferredRate == 0) movie.header.preferredRate = fixedOne;
  MovieSetVolume(handle, movie.header.preferredVolume);
  return noError;
}

constexpr Implementation operations[] = {reported<MovieReadAtoms, readMovie>()};
const OperationList movieReaderOperations{operations};

}  // namespace
}  // namespace lumenfold
