// Flattening appends to a file:
//
//   room for the movie atom   an 'mdat' atom that holds nothing; or 'moov', and 'free' for the rest
//   'mdat'                    the samples that the movie shows, the tracks taking turns
//   ['moov']                  only when the room has turned out too small
//
// Movies that lie before it are free room once the new one is written.
//
// The room is measured by a first pass, which builds the same movie without moving a byte. It fails
// where a clip is away, before an earlier file is deleted. A damaged clip shows only in the second.

#include <lumenfold/data_handlers.h>
#include <lumenfold/media.h>
#include <lumenfold/movie_display.h>
#include <lumenfold/movie_exchange.h>
#include <lumenfold/movie_searches.h>
#include <lumenfold/movies.h>
#include <lumenfold/tracks.h>

#include "components/answers.h"
#include "frame/math/rescaling.h"
#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "movie/atoms/atom_writer.h"
#include "movie/atoms/movie_sources.h"
#include "movie/core/error_reports.h"
#include "movie/core/record_operations.h"
#include "movie/editing/like_tracks.h"
#include "movie/editing/progress.h"
#include "movie/editing/sample_copier.h"
#include "movie/editing/segments.h"
#include "movie/editing/track_references.h"
#include "movie/exchange/output_files.h"
#include "movie/files/data_references.h"
#include "movie/files/open_files.h"
#include "movie/files/preloading.h"
#include "movie/files/stored_movies.h"
#include "movie/files/top_level_atoms.h"
#include "storage/files/fork_lock.h"
#include "storage/resources/resource_files.h"

namespace lumenfold {
namespace {

// Slack for an atom that comes out longer than the measured one.
constexpr std::int32_t spareBytesPerTrack = 50;
constexpr int stepsLoadedAhead = 8, secondsBetweenTidying = 15;
constexpr std::uint32_t loadWithoutProgress = 0x80000000;

// ---- The new movie -----------------------------------------------------------------------------

/// Builds the copy of a movie whose samples lie in one place. Until it is released, the copy is
/// disposed of with this object.
class MovieCopier {
 public:
  // With measuring set, the same movie is built, but the copy's data handlers aren't opened and no
  // samples are read ahead.
  MovieCopier(MovieRecord& source, std::uint32_t flags, bool measuring)
      : source_(source), flags_(flags), measuring_(measuring) {}
  ~MovieCopier() {
    if (movie_) MovieDispose(movie_);
  }
  MovieCopier(const MovieCopier&) = delete;

  ErrorCode run(const FlattenDestination& to) {
    if (movie_ = MovieNew(0); !movie_) return movieErrorWord();
    (*movie_)->hasItsRoom = true;
    // The time scale comes before the tracks, so that source times can be used unchanged in the
    // copy. The settings come last, as they set the next track id, which making tracks may alter.
    return inTurn([&] { return MovieSetTimeScale(movie_, source_.header.timeScale); },
                  [&] { return MovieSetDefaultDataRef(movie_, to.reference, to.type); },
                  [&] { return makeTracks(to); }, [&] { return copySamples(); },
                  [&] { return copySettings(); });
  }

  Movie movie() const { return movie_; }
  Movie release() {
    (*movie_)->hasItsRoom = false;
    // Leaves null behind, so that the destructor doesn't dispose of what the caller now owns.
    return std::exchange(movie_, nullptr);
  }

 private:
  struct TrackCopy {
    TrackRecord &source, &copy;
    MediaCopyState state = freshCopyState;
    // Source time up to which samples have been asked for; it doesn't go back.
    TimeValue done = 0;
    TimeValue lead = 0;  // how far its data should lie ahead of the others'
  };

  ErrorCode makeTracks(const FlattenDestination& to) {
    for (const Track handle : source_.tracks) {
      TrackRecord &track = **handle, *copy = nullptr;
      if (flags_ & flattenEnabledTracksOnly && !track.enabled()) continue;
      if (const ErrorCode error = newTrackLike(track, **movie_, to.reference, to.type, &copy))
        return error;
      takeIdentity(track, *copy);
      copy->header.versionAndFlags = track.lastingFlags();
      copy->header.alternateGroup = track.header.alternateGroup;
      copy->header.layer = track.header.layer;
      if (track.references)  // the ids stay the same
        if (const ErrorCode error = storeReferences(*copy, referencesOf(track))) return error;
      // A track without a handler is still made, with its identity and references, but gets no
      // samples copied.
      if (!track.handler()) continue;
      tracks_.push_back({track, *copy});
      tracks_.back().state.offsetsOnly = measuring_;
      if (!measuring_)
        if (const ErrorCode error = MediaOpenDataHandlers(copy->media)) return error;
    }
    MovieRebuildTrackList(movie_);
    MovieCountAlternateGroups(movie_);
    return noError;
  }

  std::int32_t totalSize() const {
    std::int32_t total = 0;
    for (const TrackCopy& track : tracks_)
      total = endOfSpan(
          total, TrackGetDataSizeInRange(track.source.self, 0, track.source.header.duration));
    return total;
  }

  ErrorCode copySamples() {
    const ProgressScope progress(source_, progressFlatten, [&] { return totalSize(); });
    EditBatch batch;
    batch.addAll(**movie_);
    const bool interleaves = tracks_.size() > 1 && !(flags_ & flattenWithoutInterleaving);
    ErrorCode error = noError;
    // Without taking turns, each track is copied whole here. With turns, just those that are
    // preloaded whole are, so that their data lies together in front; copyInTurns then finds them
    // done.
    for (TrackCopy& track : tracks_)
      if (!error && (!interleaves || isPreloadedWhole(track.source)))
        error = copyUpTo(track, longestTrack);
    if (!error && interleaves) error = copyInTurns();
    for (TrackCopy& track : tracks_) {
      if (!error) carrySampleLinks(**track.source.media, **track.copy.media);
      if (!error && !measuring_) error = MediaCloseDataHandlers(track.copy.media);
      normalizeEdits(track.copy);
    }
    MovieReleaseEditCaches(source_.self);
    return error;
  }

  static bool isPreloadedWhole(const TrackRecord& track) {
    return track.load.preloadFlags & (preloadAlways | preloadWhenEnabled) &&
           track.load.preloadStart == preloadWholeTrack;
  }

  static ErrorCode copyUpTo(TrackCopy& track, std::int64_t time) {
    // The piece runs from done to time, or to the track's end. With a duration of 1000 and done at
    // 600, time 900 copies 600 to 900, and time 1500 then copies the last 100. A time at or before
    // done, even a negative one, copies nothing.
    const auto end =
        static_cast<TimeValue>(std::min<std::int64_t>(time, track.source.header.duration));
    if (end <= track.done) return noError;
    TimeValue start = std::exchange(track.done, end);
    return copyEdits(track.source, track.copy, start, end, &start, false, track.state);
  }

  /// Reading ahead saves seeks while tracks take turns, and may fail. A track that is copied whole
  /// is read in order anyway.
  void load(const TrackCopy& track, std::int64_t duration) const {
    const TimeValue left = track.source.header.duration - track.done;
    if (measuring_ || left <= 0) return;
    withoutReports([&] {
      TrackLoadRange(track.source.self, track.done,
                     static_cast<TimeValue>(std::min<std::int64_t>(duration, left)),
                     loadWithoutProgress);
      return MediaLoadFinish(track.source.media);
    });
  }

  ErrorCode copyInTurns() {
    const std::int64_t scale = source_.header.timeScale;
    // The top byte of flags is the length of a turn in half seconds, with 0 taken as 1. At a scale
    // of 600, 1 gives 300 units and 2 gives 600. A scale of 1 would halve to 0 and keep the loop
    // from moving on, hence the minimum of 1.
    const std::int64_t step = std::max<std::int64_t>(scale / 2 * std::max(flags_ >> 24, 1u), 1);
    std::int64_t first = 0, end = 0;
    for (TrackCopy& track : tracks_) {
      TimeValue lead = 0;
      // A lead is given in media time and used in movie time. Without an answer it stays 0, and a
      // negative one counts as 0.
      if (MediaHandlerGetLead(track.source.handler(), &lead) == noError)
        track.lead = std::max(MediaToMovieDuration(track.source.media, lead, fixedOne), 0);
      // Time begins before 0 by the longest lead. With a step of 300 and one lead of 600, the turn
      // at -600 copies that track to 300 and the others not at all; at 0 it reaches 900 while they
      // reach 300.
      first = std::min<std::int64_t>(first, -track.lead);
      end = std::max<std::int64_t>(end, track.source.header.duration);
    }
    // The last turn starts at most one step before the end, so each track is copied to its end.
    for (std::int64_t time = first, turn = 0, tidied = 0; time < end; time += step, ++turn) {
      // Reads ahead for eight turns at once, from where each track has got to.
      if (turn % stepsLoadedAhead == 0)
        for (const TrackCopy& track : tracks_) load(track, stepsLoadedAhead * step);
      for (TrackCopy& track : tracks_)
        if (const ErrorCode error = copyUpTo(track, time + track.lead + step)) return error;
      // Each turn adds pieces to the copies, so their edits are normalized about every 15 seconds
      // of movie time, 9000 units at a scale of 600, and not just at the end.
      if (time - tidied < secondsBetweenTidying * scale) continue;
      for (TrackCopy& track : tracks_) normalizeEdits(track.copy);
      tidied = time;
    }
    return noError;
  }

  ErrorCode copySettings() {
    const MovieHeader& from = source_.header;
    MovieHeader& to = (*movie_)->header;
    // Copied as they are, since run() gave the copy the source's time scale.
    to.selectionTime = from.selectionTime;
    to.selectionDuration = from.selectionDuration;
    to.posterTime = from.posterTime;
    to.previewTime = from.previewTime;
    to.previewDuration = from.previewDuration;
    to.nextTrackId = from.nextTrackId;
    return MovieCopyProperties(source_.self, movie_);
  }

  MovieRecord& source_;
  const std::uint32_t flags_;
  const bool measuring_;
  Movie movie_ = nullptr;
  std::vector<TrackCopy> tracks_;
};

ErrorCode newMovieAtom(Movie movie, std::uint32_t flags, Handle self, OwnedHandle* out) {
  *out = OwnedHandle(AllocateHandle(0));
  if (!*out) return memoryFullError;
  if (const ErrorCode error = writeMovieToHandle(movie, *out, self)) return error;
  // Measuring passes the same flags, so the measured length is that of a compressed atom when the
  // final one is compressed.
  return flags & flattenCompressingMovieAtom ? MovieAtomCompress(*out) : noError;
}

/// An empty reference is as long as a stored one to the movie's own file.
ErrorCode measure(MovieRecord& source, std::uint32_t flags, std::int32_t* room) {
  const OwnedHandle nowhere(AllocateHandle(0));
  // The client hears of progress during the real pass alone. Its procedure is put back before an
  // error is returned.
  const ProgressProc procedure = std::exchange(source.progress.procedure, nullptr);
  MovieCopier copier(source, flags, true);
  OwnedHandle atom;
  const ErrorCode error = inTurn(
      [&] {
        return copier.run({fileReferenceType, nowhere});
      },
      [&] { return newMovieAtom(copier.movie(), flags, nullptr, &atom); });
  source.progress.procedure = procedure;
  // An atom of 4000 bytes and three tracks make a room of 4150.
  if (!error)
    *room = GetHandleLength(atom) + spareBytesPerTrack * MovieGetTrackCount(copier.movie());
  return error;
}

// ---- The file ----------------------------------------------------------------------------------

/// Written by its data handler. Other programs are kept from it all the time: what they wrote
/// behind the start would be swallowed, or cut off.
class FlatFile {
 public:
  ErrorCode begin(const FlattenDestination& to, FourCharacterCode creator, bool deleteFirst,
                  std::int32_t room) {
    room_ = room;
    // The room is at first an empty 'mdat', and behind it lies a second one of size 0, which
    // reaches to the end of the file while samples are being added. After 5000 old bytes, a room
    // of 4150 lies at 5000 and the data atom at 9150. Others are locked out before the end is
    // measured, since the start must not move afterwards.
    return inTurn(
        [&] {
          return openDataHandler(to.reference, to.type, dataHandlerCanRead | dataHandlerCanWrite,
                                 &handler_);
        },
        [&] { return DataHandlerCreateFile(handler_, creator, deleteFirst); },
        [&] { return keepOthersOut(to); }, [&] { return DataHandlerOpenForWrite(handler_); },
        [&] { return findStart(); }, [&] { return writeHeader(*start_, room_, mediaDataAtom); },
        [&] { return DataHandlerSetFileSize(handler_, dataStart()); },
        [&] { return writeHeader(dataStart(), 0, mediaDataAtom); },
        [&] { return DataHandlerCloseForWrite(handler_); });
  }

  /// The movie atom may be null.
  ErrorCode finish(Handle movieAtom) {
    std::int32_t end = 0;
    const auto wait = [&] { return fork_ ? MovieFileFlush(fork_) : noError; };
    // Earlier movies are given up only after the new one is written and flushed, so a failure
    // before that leaves them in place. Without a movie atom they stay as they are. The lock is
    // dropped before the fork that it is on gets closed.
    return inTurn([&] { return DataHandlerOpenForWrite(handler_); },
                  [&] { return DataHandlerGetFileSize(handler_, &end); },
                  [&] { return writeHeader(dataStart(), end - dataStart(), mediaDataAtom); },
                  [&] { return movieAtom ? place(bytesOf(movieAtom), end) : noError; },
                  [&] { return DataHandlerCloseForWrite(handler_); }, wait,
                  [&] { return movieAtom ? retireEarlierMovies() : noError; }, wait,
                  [&] { return lock_.reset(), fork_.close(); });
  }

  /// Whether the source's movie atom may take the place of the one that the file has.
  ErrorCode testReplacing(MovieRecord& source, const FlattenDestination& to) const {
    const auto old = std::ranges::find(earlier_.atoms, movieResourceType, &TopLevelAtom::type);
    FileSpec file;
    // Without an earlier movie atom, or for data that isn't a file, there is nothing to compare
    // with.
    if (old == earlier_.atoms.end() || to.type != fileReferenceType ||
        ResolveFileReference(to.reference, nullptr, 0, &file, nullptr) != noError)
      return noError;
    ByteSource data;
    std::optional<StoredMovie> present;
    return inTurn(
        [&] { return sourceOfDataHandler(handler_, &data); },
        [&] { return DataHandlerOpenForRead(handler_); },
        [&] { return identifyMovie(file, movieInDataFork, sourceOfAtom(data, *old), &present); },
        [&] { return DataHandlerCloseForRead(handler_); },
        [&] { return lumenfold::testReplacing(source, *present); });
  }

  void cutBack() {
    // Empty if begin() failed before the file's length was known, or if earlier movies are already
    // being retired. Nothing is cut then.
    if (!start_) return;
    forgetWaiting(fork_, *start_);  // a full disk wouldn't take it
    DataHandlerOpenForWrite(handler_);
    // Back to the length the file had before; then an atom that findStart() closed gets its old
    // header again.
    DataHandlerSetFileSize(handler_, *start_);
    // Whoever records into it goes on there.
    if (const auto& open = earlier_.openEnded)
      writeHeader(open->offset, static_cast<std::int32_t>(open->size), open->type);
    DataHandlerCloseForWrite(handler_);
  }

 private:
  ErrorCode keepOthersOut(const FlattenDestination& to) {
    FileSpec file;
    if (to.type != fileReferenceType ||
        ResolveFileReference(to.reference, nullptr, 0, &file, nullptr) != noError)
      return noError;
    return inTurn([&] { return openMovieDataFork(file, FilePermission::write, fork_.place()); },
                  [&] { return lock_.emplace(fork_).error(); });
  }

  std::int32_t dataStart() const { return endOfSpan(*start_, room_); }

  ErrorCode write(std::int32_t offset, std::span<const std::uint8_t> bytes) {
    return errorOf(DataHandlerWrite(handler_, bytes.data(), offset,
                                    static_cast<std::int32_t>(bytes.size()), nullptr, 0));
  }

  ErrorCode writeHeader(std::int32_t offset, std::int32_t size, FourCharacterCode type) {
    return write(offset, storedAtomHeader(size, type));
  }

  /// From here on the new movie stays, whatever fails.
  ErrorCode retireEarlierMovies() {
    start_.reset();
    return inTurn([&] { return DataHandlerOpenForWrite(handler_); },
                  [&] {
                    // Just the atoms' headers are written anew, so nothing in the file moves.
                    return retireMovies(earlier_, [&](const TopLevelAtom& atom) {
                      return writeHeader(atom.offset, static_cast<std::int32_t>(atom.size),
                                         atom.type);
                    });
                  },
                  [&] { return DataHandlerCloseForWrite(handler_); });
  }

  /// An atom that reaches to the end of the file or further would swallow the new ones: it is
  /// closed. What is no film can be extended, too.
  ErrorCode findStart() {
    ByteSource data;
    if (const ErrorCode error = sourceOfDataHandler(handler_, &data)) return error;
    // Set before the file's content is touched, so that cutBack() knows where the old data ends.
    start_ = data.size;
    if (data.size == 0) return noError;
    if (const std::int32_t error = DataHandlerOpenForRead(handler_)) return errorOf(error);
    const ErrorCode error = walkTopLevel(data, &earlier_);
    DataHandlerCloseForRead(handler_);
    if (error && error != noMovieFoundError) return error;
    auto& open = earlier_.openEnded;
    // open keeps the atom as it was, for cutBack(); the list gets the real size. In a file of 5000
    // bytes, a last atom at 3000 that claims 9000 is written as 2000.
    if (isCutOff(earlier_, data.size)) {
      open = earlier_.atoms.back();
      earlier_.atoms.back().size = data.size - open->offset;
    }
    return open ? writeHeader(open->offset, data.size - open->offset, open->type) : noError;
  }

  ErrorCode place(std::span<const std::uint8_t> movie, std::int32_t end) {
    // Take a room of 4150. A movie of 4150 fills it. One of 4100 leaves 50, which become a 'free'
    // atom. One of 4148 leaves 2, too few for an atom header, so it goes to the end like one that
    // is too long, and the whole room becomes free.
    const std::int32_t rest = room_ - static_cast<std::int32_t>(movie.size());
    if (rest == 0) return write(*start_, movie);
    const bool fits = rest >= std::int32_t{atomHeaderSize};
    if (const ErrorCode error = write(fits ? *start_ : end, movie)) return error;
    return fits ? writeHeader(dataStart() - rest, rest, freeAtom)
                : writeHeader(*start_, room_, freeAtom);
  }

  OwnedMovieFile fork_;  // none for data that is no file
  // Declared after fork_, so that it is destroyed before it.
  std::optional<ForkLock> lock_;
  OwnedInstance handler_;
  std::optional<std::int32_t> start_;  // where a failure cuts the file, once it is known
  std::int32_t room_ = 0;
  // What findStart() found in the file; testReplacing(), retireEarlierMovies() and cutBack() work
  // from it.
  TopLevel earlier_;
};

// ---- Operations --------------------------------------------------------------------------------

ErrorCode fillFile(FlatFile& file, MovieRecord& source, std::uint32_t flags,
                   const FlattenDestination& to, Movie* out) {
  MovieCopier copier(source, flags, false);
  OwnedHandle atom;
  ErrorCode error = copier.run(to);
  if (!error) noteOrigin(**copier.movie(), source);
  // Made after the samples are copied, as the atom tells where they lie.
  if (!error && flags & flattenWithMovieAtom)
    error = newMovieAtom(copier.movie(), flags, (*copier.movie())->defaultDataReference, &atom);
  if (!error) error = file.finish(atom);
  FileSpec spec;
  if (!error && atom && to.type == fileReferenceType &&
      ResolveFileReference(to.reference, nullptr, 0, &spec, nullptr) == noError)
    noteWritten(**copier.movie(), identifyMovie(spec, movieInDataFork, atom));
  // Until here the copier owns the movie and disposes of it after a failure.
  if (!error) *out = copier.release();
  // The source counts as written only if the file has got a movie atom.
  if (!error && atom) noteWritten(source, ***out);
  return error;
}

ErrorCode flatten(MovieRecord& source, std::uint32_t flags, const void* destination,
                  FourCharacterCode creator, std::uint32_t creationFlags, Movie* out) {
  if (!destination) return parameterError;
  const bool deleteFirst = creationFlags & createDeletingFirst;
  // Measuring also happens when a file is to be deleted first or, as found below, doesn't exist
  // yet. isThere stays true for a data reference, where nothing tells otherwise.
  bool measures = flags & flattenMeasuringFirst || deleteFirst, isThere = true;
  OwnedHandle locator;
  FlattenDestination to;
  if (flags & flattenToDataReference) {
    to = *static_cast<const FlattenDestination*>(destination);
  } else {
    const auto* spec = static_cast<const FileSpec*>(destination);
    if (const ErrorCode error = MakeFileLocator(spec, locator.place(), false)) return error;
    to = {fileReferenceType, locator};
    measures |= fileLength(*spec) < 0;
    isThere = !isMadeAnew(*spec, 0);
  }
  followDefaultFile(source, to.reference, to.type);
  // Deleting the file would destroy samples that are still to be read.
  if (deleteFirst && isThere && holdsSamplesOf(source, to.reference, to.type))
    return parameterError;
  const bool knowsFile = hasItsFile(source);
  // Under its old name a renamed film would read the new file, if its own isn't open by then.
  if ((deleteFirst || (source.defaultFile && !knowsFile)) &&
      lacksSamplesOf(source, to.reference, to.type))
    return changedMeanwhileError;

  // Unmeasured, the room is a bare header, and place() puts the movie at the end.
  std::int32_t room = atomHeaderSize;
  // Measured before begin() touches the file, so a failure here leaves it alone.
  if (flags & flattenWithMovieAtom && measures)
    if (const ErrorCode error = measure(source, flags, &room)) return error;
  FlatFile file;
  ErrorCode error = file.begin(to, creator, deleteFirst, room);
  if (knowsFile) noteDefaultFile(source);  // a layered file system may have copied it
  if (!error && flags & flattenWithMovieAtom) error = file.testReplacing(source, to);
  if (!error) error = fillFile(file, source, flags, to, out);
  // fillFile() has disposed of its copy by now. cutBack() itself decides whether there is still
  // something to cut.
  if (error) file.cutBack();
  return error;
}

Movie flattenToNew(MovieRecord& source, std::uint32_t flags, const void* destination,
                   FourCharacterCode creator, std::int16_t, std::uint32_t creationFlags) {
  Movie made = nullptr;
  // Reports the error of the whole; the caller gets null.
  reportMovieError(withoutReports(
      [&] { return flatten(source, flags, destination, creator, creationFlags, &made); }));
  return made;
}

ErrorCode addToFile(Movie movie, const FileSpec* spec, FourCharacterCode creator,
                    std::int16_t script, std::int16_t* id, ConstCountedText name) {
  const ResourceSettingsScope before;
  CreateResourceFileFromSpec(spec, creator, movieFileType, script);
  OwnedMovieFile file;
  return inTurn([&] { return MovieFileOpen(spec, file.place(), FilePermission::readWrite); },
                [&] { return MovieFileAddResource(movie, file, id, name); },
                [&] { return file.close(); });
}

ErrorCode addToData(Movie movie, const FlattenDestination& to, std::int16_t* id) {
  OwnedInstance handler;
  return inTurn(
      [&] { return openDataHandler(to.reference, to.type, dataHandlerCanWrite, &handler); },
      [&] { return DataHandlerAddMovie(handler, movie, id); });
}

ErrorCode flattenToFile(MovieRecord& source, std::uint32_t flags, const void* destination,
                        FourCharacterCode creator, std::int16_t script, std::uint32_t creationFlags,
                        std::int16_t* id, ConstCountedText name) {
  const Movie made = flattenToNew(source, flags, destination, creator, script, creationFlags);
  if (!made) return noError;  // it is reported
  // The samples lie in the destination already, and this adds the movie itself. The same flag as
  // in flatten() tells what destination points to.
  const ErrorCode error =
      flags & flattenToDataReference
          ? addToData(made, *static_cast<const FlattenDestination*>(destination), id)
          : addToFile(made, static_cast<const FileSpec*>(destination), creator, script, id, name);
  if (!error) noteWritten(source, **made);
  MovieDispose(made);
  return error;
}

constexpr Implementation operations[] = {
    answering<MovieFlattenToNew, flattenToNew>(),
    reporting<MovieFlattenToFile, flattenToFile>(),
};
const OperationList flatteningOperations{operations};

}  // namespace
}  // namespace lumenfold
