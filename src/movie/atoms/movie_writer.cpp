// Writes a movie. Each atom is {size with these 8 bytes, type, payload}, big-endian; the headers'
// fields are those of movie/core/records.h. Atoms in brackets are written when there is something
// to hold.
//
//   moov   mvhd  [clip crgn]  [ctab]  [mbfh]  trak...  [udta]
//   trak   tkhd  [load]  [clip crgn]  [matt kmat]  edts [elst]  [tref]  [sloc]  [mdia]  [udta]
//   mdia   mdhd  hdlr  minf  [udta]  [imap]
//
//   elst   version and flags, count, then duration, media time and rate of each edit
//   hdlr   the six words of a HandlerDescription, then a counted name
//   mbfh   the buffer hints, little-endian
//   minf   is the media handler's

#include <lumenfold/data_handlers.h>
#include <lumenfold/media_handlers.h>
#include <lumenfold/movie_files.h>
#include <lumenfold/movies.h>
#include <lumenfold/os_utilities.h>
#include <lumenfold/pixel_maps.h>

#include <limits>

#include "components/answers.h"
#include "drawing/geometry/rectangles.h"
#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "movie/atoms/atom_writer.h"
#include "movie/atoms/stored_headers.h"
#include "movie/core/clients.h"
#include "movie/core/error_reports.h"
#include "movie/editing/track_references.h"
#include "movie/files/open_files.h"
#include "storage/byte_order.h"
#include "storage/record_byte_order.h"

namespace lumenfold {
namespace {

/// An atom with a copy of the bytes, turned big-endian.
template <typename Convert>
ErrorCode writeConverted(AtomWriter* writer, FourCharacterCode type,
                         std::span<const std::uint8_t> native, Convert convert) {
  // The swap works in place, so it is given a copy. The live record keeps the processor's byte
  // order and can still be used after writing.
  std::vector<std::uint8_t> bytes(native.begin(), native.end());
  convert(bytes);
  return writeLeaf(writer, type, bytes);
}

// A null handle means that the movie has nothing of this kind: no atom is written, and that counts
// as success.
ErrorCode writeIfPresent(AtomWriter* writer, Handle handle, FourCharacterCode type) {
  return handle ? WriteAtomFromHandle(writer, handle, type) : noError;
}

// Serves the records of movies, tracks and media alike. The date goes into the live record, so
// callers must do this before they copy or convert the header. The change count is read but not
// reset here.
template <typename Record>
void dateIfChanged(Record& record) {
  if (record.changeCount != 0) GetLocalSecondsSince1904(&record.header.modificationTime);
}

ErrorCode writeUserData(AtomWriter* writer, UserData list) {
  if (!list) return noError;
  return writeAtom(writer, "udta"_4cc, [&] { return AppendHandleAfterHeader(writer, list); });
}

// Either part may be null. writeMovie passes no matte, since only tracks have one. If the clip
// fails, the matte isn't tried.
ErrorCode writeClipAndMatte(AtomWriter* writer, ScanRegion** clip, PixelMap** matte) {
  ErrorCode error = noError;
  if (clip)
    error = writeAtom(writer, "clip"_4cc, [&] {
      return writeConverted(writer, "crgn"_4cc, bytesOf(asHandle(clip)), RegionToBigEndian);
    });
  if (error || !matte) return error;
  return writeAtom(writer, "matt"_4cc, [&] { return WriteMatteAtom(writer, matte, "kmat"_4cc); });
}

// ---- Media -------------------------------------------------------------------------------------

ErrorCode writeMediaHeader(AtomWriter* writer, Media media) {
  if (!media) return invalidMediaError;
  dateIfChanged(**media);
  return writeConverted(writer, "mdhd"_4cc, bytesOfRecord((*media)->header), MediaHeaderSwap);
}

// The payload is 24 bytes without a name handle. With one, a count byte and the text follow, so an
// empty handle still adds a single 0.
ErrorCode writeHandler(AtomWriter* writer, const HandlerDescription* description, Handle name) {
  if (!description) return parameterError;
  std::vector<std::uint8_t> bytes(storedHandlerDescriptionSize);
  std::memcpy(bytes.data(), description, bytes.size());
  // This must come before the name is appended: the swap turns every four bytes around and would
  // scramble the text.
  LongsSwap(bytes);
  if (name) {
    // The count is made anew from the text that is really there. A handle that claims 10
    // characters but holds 4 is written with a count of 4. The old count was a byte, so the new
    // one fits in a byte, too.
    const std::string_view text = countedTextIn(bytesOf(name));
    bytes.push_back(static_cast<std::uint8_t>(text.size()));
    bytes.insert(bytes.end(), text.begin(), text.end());
  }
  return writeLeaf(writer, "hdlr"_4cc, bytes);
}

ErrorCode writeMediaInformation(AtomWriter* writer, const MediaRecord& media, Handle self) {
  // A reference whose file is lost stays as it is, and that is no failure of the writing.
  const auto makeRelative = [&](FourCharacterCode type, Handle own) {
    withoutReports([&] { return MediaHandlerMakeDataRefsRelative(media.handler, type, own); });
  };
  const MovieRecord& movie = movieOf(media);
  // This compares the handles themselves, not their bytes. Another handle with an equal reference
  // counts as a file reference.
  const bool isDefault = self && self == movie.defaultDataReference;
  makeRelative(isDefault ? movie.defaultDataReferenceType : fileReferenceType, self);
  // The handler writes its references as they stand now, so the call above has to come first. The
  // error is kept until the end, which lets the step below run after a failure, too. That step is
  // for writing without a data reference of one's own, as MovieWriteToHandle does, and relates the
  // references to the movie's default again.
  const auto error = errorOf(MediaHandlerWriteInformation(media.handler, writer));
  if (!self) makeRelative(movie.defaultDataReferenceType, movie.defaultDataReference);
  return error;
}

ErrorCode writeMedia(AtomWriter* writer, Media handle, Handle self) {
  if (!handle) return invalidMediaError;
  const MediaRecord& media = **handle;
  return writeAtom(
      writer, "mdia"_4cc, [&] { return writeMediaHeader(writer, handle); },
      [&] { return writeHandler(writer, &media.handlerDescription, media.handlerName); },
      [&] { return writeMediaInformation(writer, media, self); },
      [&] { return writeUserData(writer, media.userData); },
      [&] { return writeIfPresent(writer, media.inputMap, "imap"_4cc); });
}

// ---- Tracks ------------------------------------------------------------------------------------

ErrorCode writeTrackHeader(AtomWriter* writer, Track track) {
  if (!track) return invalidTrackError;
  // The new date and the cleared edit time scale go into the live header, before it is copied, so
  // that the copy has both.
  dateIfChanged(**track);
  (*track)->header.editTimeScale = 0;
  // Only the copy gets the reduced flags. The track in memory keeps those that aren't meant to
  // last.
  TrackHeader header = (*track)->header;
  header.versionAndFlags = (*track)->lastingFlags();
  return writeConverted(writer, "tkhd"_4cc, bytesOfRecord(header), TrackHeaderSwap);
}

ErrorCode writeLoadSettings(AtomWriter* writer, TrackLoadSettings settings) {
  // The flags and hints alone decide whether there is an atom; the other fields of the settings
  // aren't looked at.
  if (settings.preloadFlags == 0 && settings.defaultHints == 0) return noError;
  return writeConverted(writer, "load"_4cc, bytesOfRecord(settings), LongsSwap);
}

ErrorCode writeEditList(AtomWriter* writer, Track track) {
  if (!track) return invalidTrackError;
  const std::vector<EditEntry>& edits = (*track)->edits;
  if (edits.empty()) return noError;
  // The size is exact: two edits take 8 + 2 * 12 = 32 bytes. A field added to the loop below needs
  // a larger storedEditSize, which sizeForSure counts with as well.
  std::vector<std::uint8_t> bytes(editListHeadSize + edits.size() * storedEditSize);
  BigEndianWriter out(bytes);
  out.u32((*track)->editListVersionAndFlags);
  out.u32(static_cast<std::uint32_t>(edits.size()));
  for (const EditEntry& edit : edits) {
    out.i32(edit.duration);
    out.i32(edit.mediaTime);
    out.i32(edit.rate);
  }
  return writeLeaf(writer, "elst"_4cc, bytes);
}

ErrorCode writeEdits(AtomWriter* writer, Track track) {
  // Without edits the list writes nothing, but this atom is still there, empty.
  return writeAtom(writer, "edts"_4cc, [&] { return writeEditList(writer, track); });
}

ErrorCode writeReferences(AtomWriter* writer, Handle references) {
  if (!references) return noError;
  // The ids are changed in an unpacked copy, so the track's own references stay as they are.
  auto lists = unpackReferences(references);
  if (!writer || !lists) return parameterError;
  // An id whose track isn't in the movie becomes 0 instead of being taken out, so the ids behind
  // it keep their positions in the list. This needs the movie that writeMovie puts into the
  // writer; without one the ids are stored unchecked.
  for (ReferenceList& list : *lists)
    for (std::uint32_t& id : list.ids)
      if (writer->movie && !referredTrack(**writer->movie, id)) id = 0;
  return writeConverted(writer, "tref"_4cc, packReferences(*lists), LongsSwap);
}

ErrorCode writeTrack(AtomWriter* writer, Track handle, Handle self) {
  if (!handle) return invalidTrackError;
  const TrackRecord& track = **handle;
  // The steps are in the order of the stored atoms. A track for which handler() gives nothing is
  // written without its media.
  return writeAtom(
      writer, "trak"_4cc, [&] { return writeTrackHeader(writer, handle); },
      [&] { return writeLoadSettings(writer, track.load); },
      [&] { return writeClipAndMatte(writer, track.clip, track.matte); },
      [&] { return writeEdits(writer, handle); },
      [&] { return writeReferences(writer, track.references); },
      [&] { return writeIfPresent(writer, track.attachedHandle, "sloc"_4cc); },
      [&] { return track.handler() ? writeMedia(writer, track.media, self) : noError; },
      [&] { return writeUserData(writer, track.userData); });
}

// ---- The movie ---------------------------------------------------------------------------------

ErrorCode writeMovieHeader(AtomWriter* writer, Movie movie) {
  if (!movie) return invalidMovieError;
  MovieHeader& header = (*movie)->header;
  // The stored time is where the movie stands at this moment. Unlike a track's flags, those of the
  // movie are masked in the live header itself.
  header.currentTime = MovieGetTime(movie, nullptr);
  header.versionAndFlags &= atomFlagsMask;
  dateIfChanged(**movie);
  return writeConverted(writer, "mvhd"_4cc, bytesOfRecord(header), MovieHeaderSwap);
}

ErrorCode writeColorTable(AtomWriter* writer, ColorLookupTable** table) {
  if (!table) return noError;
  return writeConverted(writer, "ctab"_4cc, bytesOf(asHandle(table)), ColorTableToBigEndian);
}

ErrorCode writeBufferHints(AtomWriter* writer, std::int32_t hints) {
  // The one header value here that isn't converted, because it is stored little-endian. Sending it
  // through writeConverted would change the format.
  return hints == 0 ? noError : writeLeaf(writer, "mbfh"_4cc, bytesOfRecord(hints));
}

ErrorCode writeTracks(AtomWriter* writer, const MovieRecord& movie) {
  for (const Track track : movie.tracks)
    if (const ErrorCode error = writeTrack(writer, track, writer->selfDataReference)) return error;
  return noError;
}

ErrorCode writeMovie(Movie handle, AtomWriter* writer) {
  if (!writer || !writer->output) return parameterError;
  if (!handle) return invalidMovieError;
  const MovieRecord& movie = **handle;
  // Set before any track is written, because writeReferences looks up its tracks here.
  writer->movie = handle;
  // Writing starts at the front of the output, whatever the writer did before.
  writer->fill = 0;
  const ErrorCode error = writeAtom(
      writer, "moov"_4cc, [&] { return writeMovieHeader(writer, handle); },
      [&] { return writeClipAndMatte(writer, movie.storedClip, nullptr); },
      [&] { return writeColorTable(writer, movie.colorTable); },
      [&] { return writeBufferHints(writer, movie.composition.hints); },
      [&] { return writeTracks(writer, movie); },
      [&] { return writeUserData(writer, movie.userData); });
  if (error) return error;
  // The buffer may have grown beyond what was needed. The handle is cut to the bytes written, and
  // the capacity has to agree with its new length.
  writer->capacity = writer->fill;
  return setHandleLength(writer->output, writer->fill);
}

/// About as much as the movie takes, and not less. Told quickly, for it is asked during recordings.
std::int64_t sizeForSure(const MovieRecord& movie) {
  // Heads, names, data references; and what is still to come once the samples are there.
  constexpr std::int64_t restOfEach = 0x4000;
  // Null handles count as 0. The sum is made in 64 bits, so large handles can't overflow it.
  const auto sizeOf = [](auto... handles) {
    return ((handles ? std::int64_t{GetHandleLength(asHandle(handles))} : 0) + ...);
  };
  // 0x4000 is 16384 bytes, taken once for the movie and once more for each track. With two tracks
  // the estimate starts at 3 * 16384 = 49152, before any handle or table is added.
  std::int64_t size = restOfEach + sizeOf(movie.userData, movie.colorTable, movie.storedClip);
  for (const Track each : movie.tracks) {
    const TrackRecord& track = **each;
    size += restOfEach + std::ssize(track.edits) * std::int64_t{storedEditSize} +
            sizeOf(track.userData, track.references, track.attachedHandle, track.clip);
    // A matte is counted with its plain pixels, row bytes times height; what surrounds them is
    // covered by the reserve of its track.
    if (track.matte) size += (*track.matte)->bytesPerRow() * heightOf((*track.matte)->bounds);
    if (track.media)
      size +=
          (*track.media)->tableSize + sizeOf((*track.media)->userData, (*track.media)->inputMap);
  }
  return size;
}

// No data reference is passed, so writeMediaInformation relates the references to the movie's
// default once they are written.
ErrorCode writeToHandle(Movie movie, Handle to) { return writeMovieToHandle(movie, to, nullptr); }

ErrorCode writeToDataFork(Movie movie, FileReference file, std::int32_t offset,
                          std::int32_t sizeLimit) {
  if (!movie) return invalidMovieError;
  // A locator of the very file that is written to. It reaches each media through the writer, so
  // that references can be made relative to that file. It must outlive the writing.
  OwnedHandle self;
  if (const ErrorCode error = FileRefToLocator(file, self.place())) return error;
  AtomWriter writer = {.selfDataReference = self};
  if (const ErrorCode error = AtomWriterBegin(&writer, false, true)) return error;
  // The output exists only after the writer has begun. From here on it is freed on every way out.
  const OwnedHandle buffer(writer.output);
  writer.file = file;
  writer.fileOffset = offset;
  // The writer's limit is a position in the file, not a length: an offset of 1000 and a limit of
  // 500 give 1500. Zero leaves the writer without a limit of ours.
  if (sizeLimit != 0) writer.sizeLimit = writer.fileOffset + sizeLimit;
  return inTurn([&] { return writeMovie(movie, &writer); }, [&] { return AtomWriterEnd(&writer); });
}

constexpr Implementation operations[] = {
    reported<WriteUserDataAtom, writeUserData>(),
    reported<WriteTrackReferenceAtom, writeReferences>(),
    reported<WriteClipAndMatteAtoms, writeClipAndMatte>(),
    reported<WriteMediaHeaderAtom, writeMediaHeader>(),
    reported<WriteHandlerAtom, writeHandler>(),
    reported<WriteMediaAtom, writeMedia>(),
    reported<WriteTrackHeaderAtom, writeTrackHeader>(),
    reported<WriteEditListAtom, writeEditList>(),
    reported<WriteEditsAtom, writeEdits>(),
    reported<WriteTrackAtom, writeTrack>(),
    reported<WriteMovieHeaderAtom, writeMovieHeader>(),
    reported<MovieWriteAtoms, writeMovie>(),
    reported<MovieWriteToHandle, writeToHandle>(),
    reported<MovieWriteAtomsToDataFork, writeToDataFork>(),
};
const OperationList movieWriterOperations{operations};

}  // namespace

ErrorCode writeMovieToHandle(Movie movie, Handle to, Handle selfDataReference) {
  if (!movie) return invalidMovieError;
  if (!to) return parameterError;
  // The output is the caller's handle, which stays the caller's, whether or not the writing
  // succeeds.
  AtomWriter writer = {.output = to, .selfDataReference = selfDataReference};
  return inTurn([&] { return AtomWriterBegin(&writer, false, false); },
                [&] { return writeMovie(movie, &writer); });
}

std::int64_t roomForSamples(const MovieRecord& movie, InstanceReference dataHandler) {
  // Positions in the file are signed 32-bit numbers, so it can't grow beyond 2147483647 bytes. The
  // constant is 64 bits wide to keep the subtraction below from overflowing.
  constexpr std::int64_t longestFork = std::numeric_limits<std::int32_t>::max();
  // The reserve below grows with the file up to 0x20000: a file of 50000 bytes leaves 50000 free,
  // one of ten million leaves 131072.
  std::int32_t end = 0;
  DataHandlerGetFileSize(dataHandler, &end);
  // A film that isn't tiny leaves something to other programs, too, until it is saved.
  std::int64_t onDisk = roomOnDisk(dataHandler) - std::clamp(end, 0, 0x20000);
  // Other films may be recorded there, too. While one is saved, its movie is there twice.
  for (const MovieTableEntry& each : movieGlobals()->movies) {
    const MovieRecord& other = **each.movie;
    // Only movies with samples recorded and changes pending take room away. The movie itself is
    // left out by its address, since its size is subtracted once at the end.
    if (&other != &movie && other.samplesTaken > 0 && other.changeCount > 0)
      onDisk -= 2 * sizeForSure(other);
  }
  // The tighter of the two limits counts, and the movie itself must still fit behind the samples.
  // The result can be negative, which means that there is no room left.
  return std::min(longestFork - end, onDisk) - sizeForSure(movie);
}

}  // namespace lumenfold
