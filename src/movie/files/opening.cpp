// The ways to open a movie. Each finds the bytes of a 'moov' atom; then the movie is read, its data
// is found, and it is made ready to play.

#include <lumenfold/absent_services.h>
#include <lumenfold/data_handlers.h>
#include <lumenfold/media.h>
#include <lumenfold/movie_display.h>
#include <lumenfold/movies.h>
#include <lumenfold/tracks.h>

#include "components/answers.h"
#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "movie/atoms/atom_reader.h"
#include "movie/atoms/movie_sources.h"
#include "movie/core/error_reports.h"
#include "movie/core/media_attachment.h"
#include "movie/core/record_operations.h"
#include "movie/exchange/importing.h"
#include "movie/files/data_references.h"
#include "movie/files/lost_files.h"
#include "movie/files/open_files.h"
#include "movie/files/preloading.h"
#include "movie/files/stored_movies.h"
#include "movie/files/top_level_atoms.h"
#include "storage/files/fork_lock.h"
#include "storage/resources/resource_files.h"

namespace lumenfold {
namespace {

// Passes the error on. On a failure it also disposes of the movie, and the caller's variable is
// null before that begins, so no caller is left with a dead movie and openEitherWay can try again
// with the same variable.
ErrorCode disposeAfter(ErrorCode error, Movie* movie) {
  if (error && *movie) MovieDispose(std::exchange(*movie, nullptr));
  return error;
}

// ---- Reading and finishing ---------------------------------------------------------------------

void settleStoredTracks(MovieRecord& movie) {
  // Tracks stored without an id get the next free ones before anything looks at them. With
  // nextTrackId 5, two such tracks become 5 and 6, and the movie goes on counting from 7.
  for (const Track track : movie.tracks)
    if ((*track)->header.id == 0) (*track)->header.id = movie.header.nextTrackId++;
  // The first track whose edit time scale differs from the movie's decides, and ends the search.
  // If its scale is not 0, the movie is converted to the default scale; if it is 0, the movie
  // keeps its own. With a movie at 1000 and tracks at 1000 and 44100, the second one brings about
  // the change.
  for (const Track track : movie.tracks) {
    const TimeScale own = (*track)->header.editTimeScale;
    if (own == movie.header.timeScale) continue;
    if (own != 0) MovieSetTimeScale(movie.self, defaultMovieTimeScale);
    break;
  }
}

// Makes the record and finds its data, but leaves handlers and playback to finishOpening. From the
// moment the record exists, a failure disposes of it, so the caller gets either a movie or null.
ErrorCode newFromReader(AtomReaderCursor* cursor, Movie* out, std::uint32_t flags,
                        std::uint8_t* changed, Handle reference, FourCharacterCode type) {
  if (!out) return parameterError;
  *out = nullptr;
  giveOut(changed, 0);
  if (!cursor) return badMovieAtomError;
  const FreshErrorWord errors;
  const ResolvingScope resolving(flags);
  if (*out = MovieRecordNew(cursor, 0, defaultMovieTimeScale); !*out) return movieErrorWord();
  errors.forgive();

  MovieRecord& movie = ***out;
  movie.choosesAlternates = !(flags & newMovieWithoutAlternates);
  movie.creationFlag = flags & newMovieFlagged;
  movie.display.recompute = true;
  Resolution resolution;
  // The default reference has to be in place before the movie's references are resolved in the
  // next step. Without one the movie is resolved as it was stored.
  ErrorCode error = reference ? MovieSetDefaultDataRef(*out, reference, type) : noError;
  if (!error) error = resolveDataReferences(movie, flags, &resolution);
  if (error) return disposeAfter(error, out);
  settleStoredTracks(movie);
  giveOut(changed, resolution.changed);
  // Data that can't be found doesn't stop the opening: the first loss is reported, yet the call
  // returns noError and the movie is kept.
  reportMovieError(resolution.firstLoss);
  return noError;
}

// Works in two passes, so that the loads of all the tracks have been asked for before any of them
// is waited for. The results are not looked at: a movie whose preload fails still opens.
void preloadTracks(const MovieRecord& movie) {
  for (const Track handle : movie.tracks) {
    const TrackRecord& track = **handle;
    const TrackLoadSettings& load = track.load;
    if (!track.handler()) continue;
    // The hints are set for a track that isn't preloaded too, and before the load of one that is.
    if (load.defaultHints != 0) MediaSetFlags(track.media, load.defaultHints, load.defaultHints);
    if (!preloads(track)) continue;
    // A start of -1 stands for the whole track: with a duration of 3000, the range is 0 for 3000.
    // A start of 600 with a preload duration of 1200 is passed on as it is.
    const bool whole = load.preloadStart == preloadWholeTrack;
    TrackLoadRange(handle, whole ? 0 : load.preloadStart,
                   whole ? track.header.duration : load.preloadDuration, 0);
  }
  for (const Track track : movie.tracks)
    if ((*track)->handler() && preloads(**track)) MediaLoadFinish((*track)->media);
}

// The order matters: handlers come first, and the alternate groups are counted before one of each
// is selected. The first handler that can't be attached ends it, and finishOpening then disposes
// of the movie.
ErrorCode makeReady(MovieRecord& movie, std::uint32_t flags) {
  constexpr std::int16_t languageSetting = 28;
  for (const Track track : movie.tracks) {
    const FreshErrorWord errors;
    if ((*track)->handler())
      if (const ErrorCode error = attachHandlerToTrack(**(*track)->media)) return error;
  }
  MovieRebuildTrackList(movie.self);
  MovieCountAlternateGroups(movie.self);
  movie.language =
      static_cast<std::int16_t>(GetScriptSetting(GetSystemScriptCode(), languageSetting));
  if (!(flags & newMovieWithoutAlternates)) MovieSelectAlternates(movie.self);
  if (flags & newMovieActive) MovieSetActive(movie.self, true);
  // Comes after the selection and activation above, so that what opening itself has set doesn't
  // count as a change that needs saving.
  MovieClearChanged(movie.self);
  preloadTracks(movie);
  MovieChooseMasterClock(movie.self, 0);
  return noError;
}

// The second half of each opening here, and an operation of its own for movies that came from
// newFromReader alone. On failure the movie is gone and the caller's variable null.
ErrorCode finishOpening(Movie* movie, std::uint32_t flags) {
  if (!movie) return parameterError;
  if (!*movie) return invalidMovieError;
  return disposeAfter(withoutReports([&] { return makeReady(***movie, flags); }), movie);
}

/// What every way of opening is given.
struct Opening {
  Movie* out;
  std::uint32_t flags;
  std::uint8_t* changed;
  // Borrowed: whoever fills it in must keep the handle alive until the movie is open. That is why
  // the locators below are owned by the functions that call from or openAtomIn.
  Handle defaultReference = nullptr;
  FourCharacterCode referenceType = fileReferenceType;
  /// Keeps other programs from the atom while it is read at once. It is given up before the movie
  /// is made, so what is read in pieces goes without.
  std::optional<ForkLock>* lock = nullptr;

  // Runs before whatever else can fail, so the caller finds null and 0 in its variables after an
  // early error too. It may run twice on the way to one movie, which changes nothing, as there is
  // no movie yet.
  ErrorCode begin() const {
    giveOut(out, nullptr);
    giveOut(changed, 0);
    return out ? noError : parameterError;
  }

  // Takes its own copy of the cursor, which reading moves on. It can be called again after a
  // failure, since both halves leave the caller's variable null then.
  ErrorCode from(AtomReaderCursor cursor) const {
    if (lock) lock->reset();
    const ErrorCode error =
        newFromReader(&cursor, out, flags, changed, defaultReference, referenceType);
    return error ? error : finishOpening(out, flags);
  }

  ErrorCode fromHandle(Handle atom) const {
    // Stays locked until the movie is finished, because the cursor is laid over the block of this
    // handle.
    const LockedHandle locked(atom);
    return from(cursorOver(atom));
  }
};

// ---- Whole, or in pieces -----------------------------------------------------------------------

ErrorCode loadWindow(AtomReaderCursor* cursor, std::uint32_t count) {
  // Moves the window to the first byte that has not been used, and fills it with count bytes from
  // there. With base 900 and position 60 the new base is 960; bytes behind the old position are
  // read again.
  const auto& source = *static_cast<const ByteSource*>(cursor->source);
  cursor->base += std::exchange(cursor->position, 0);
  // Nothing counts as available until the read has succeeded, so a failure leaves an empty window
  // and not the bytes of the old one.
  cursor->available = 0;
  // Added in 64 bits, so that a huge count can't wrap around. In a source of 1000 bytes, base 960
  // allows a count of 40, and 41 is a bad atom.
  if (std::int64_t{cursor->base} + count > source.size) return badMovieAtomError;
  // The buffer grows but doesn't shrink, so a smaller window later needs no new memory. It is
  // locked after this step, as a change of length may move the block.
  if (count > cursor->capacity) {
    if (const ErrorCode error = setHandleLength(cursor->buffer, count)) return error;
    cursor->capacity = count;
  }
  const LockedHandle locked(cursor->buffer);
  const ErrorCode error =
      source.read(static_cast<std::int32_t>(cursor->base), bytesOf(cursor->buffer).first(count));
  if (!error) cursor->available = count;
  return error;
}

// The buffer starts empty and gets its length in loadWindow. The cursor points to the atom's
// source, which must therefore outlive the call.
ErrorCode openStreaming(const Opening& opening, const ByteSource& atom) {
  const OwnedHandle buffer(AllocateHandle(0));
  if (!buffer) return memoryFullError;
  return opening.from({.buffer = buffer, .streaming = true, .source = &atom, .load = loadWindow});
}

/// Reads the atom at once when there is room for it and for the movie, else piece by piece. What is
/// saved that way can't help a movie that asks for much in few words.
template <typename OpenWhole>
ErrorCode openEitherWay(const Opening& opening, const ByteSource& atom, OpenWhole openWhole) {
  constexpr std::int32_t fewWords = 65536;
  // Calls for free memory of more than two and a half times the atom: one of 100000 bytes is read
  // whole if more than 250000 are free. The product is made in 64 bits, as five times a large size
  // would overflow.
  if (std::int64_t{atom.size} * 5 / 2 < GetFreeMemoryBytes()) {
    const FreshErrorWord errors;
    const ErrorCode error = openWhole();
    // Only a lack of memory leads to a second try, and only from 65536 bytes up. Other errors
    // would come again, and a smaller atom gives back too little to make the difference.
    if (error != memoryFullError || atom.size < fewWords) return error;
    errors.forgive();
  }
  return openStreaming(opening, atom);
}

ErrorCode openFromSource(const Opening& opening, const ByteSource& atom) {
  // Also catches a size that became negative when it was cast from an unsigned one, before it gets
  // to the allocation.
  if (atom.size < std::int32_t{atomHeaderSize}) return badMovieAtomError;
  return openEitherWay(opening, atom, [&] {
    const OwnedHandle whole(AllocateHandle(atom.size));
    // Tells openEitherWay to go on in pieces if the atom is large enough for that.
    if (!whole) return memoryFullError;
    const ErrorCode error = atom.read(0, bytesOf(whole));
    return error ? error : opening.fromHandle(whole);
  });
}

/// Supplies the atom's header itself, whatever the data has there.
ErrorCode openAtomIn(const Opening& opening, const ByteSource& data, std::int32_t start,
                     std::uint32_t size) {
  // The end is added in 64 bits. With 1000 bytes of data, start 100 and size 900 just fit; size
  // 901 is a bad atom.
  if (start < 0 || std::int64_t{start} + size > data.size) return badMovieAtomError;
  const auto read = [&](std::int32_t offset, std::span<std::uint8_t> to) {
    const ErrorCode error = data.read(start + offset, to);
    const auto header = storedAtomHeader(size, movieResourceType);
    // Laid over what was read, so the reader sees the size and type that were asked for. The
    // smaller length counts, since a read at 0 may be shorter than a header.
    if (offset == 0) std::copy_n(header.begin(), std::min(header.size(), to.size()), to.begin());
    return error;
  };
  return openFromSource(opening, {static_cast<std::int32_t>(size), read});
}

// ---- From memory -------------------------------------------------------------------------------

/// A document may name the components that it needs, but it brings no code.
void registerComponentsOf(ResourceFileRef document) {
  RegisterComponentResourceFile(
      document, registerWithoutDuplicates | registerAfterExisting | registerAliasesOnly);
}

ErrorCode newFromHandle(Movie* out, Handle atom, std::uint32_t flags, std::uint8_t* changed) {
  Opening opening = {out, flags, changed};
  // Without a handle there is nothing to ask for flags, so this comes before the test for a
  // resource.
  if (opening.begin() || !atom) return parameterError;
  OwnedHandle locator;
  if (GetHandleFlags(atom) & handleIsResource) {
    const ResourceFileRef file = ResourceHomeFileRef(atom);
    const LockedHandle kept(atom);
    registerComponentsOf(file);
    // A file that gives no locator is no reason to fail: the error is dropped.
    withoutReports([&] { return FileRefToLocator(file, locator.place()); });
  }
  opening.defaultReference = locator;
  return opening.fromHandle(atom);
}

ErrorCode newFromReadProc(Movie* out, std::uint32_t flags, std::uint8_t* changed,
                          MovieReadProc procedure, Word reference, Handle defaultReference,
                          FourCharacterCode type) {
  const Opening opening = {out, flags, changed, defaultReference, type ? type : fileReferenceType};
  if (opening.begin() || !procedure) return parameterError;
  // The procedure can't say how long its data is, so the size is 0 until the header has been read,
  // and is then taken from there.
  ByteSource atom = {0, [&](std::int32_t offset, std::span<std::uint8_t> to) {
                       return procedure(offset, static_cast<std::int32_t>(to.size()), to.data(),
                                        reference);
                     }};
  AtomHeader header;
  if (const ErrorCode error = atom.readHeader(0, &header)) return error;
  if (header.type != movieResourceType) return noMovieFoundError;
  atom.size = static_cast<std::int32_t>(header.size);
  return openFromSource(opening, atom);
}

// ---- From a data fork --------------------------------------------------------------------------

ErrorCode newFromAtom(Movie* out, Handle locator, FileReference fork, std::int32_t offset,
                      std::int32_t size, std::uint32_t flags, std::uint8_t* changed) {
  // The caller vouches for offset and size: the header in the fork isn't looked at, and openAtomIn
  // supplies one.
  const Opening opening = {out, flags, changed, locator};
  ByteSource data;
  return inTurn([&] { return opening.begin(); }, [&] { return sourceOfFork(fork, &data); },
                [&] { return openAtomIn(opening, data, offset, size); });
}

ErrorCode openAtOffset(Opening opening, FileReference fork, std::int32_t offset) {
  constexpr std::int32_t atPosition = -1;
  ByteSource data;
  AtomHeader header;
  OwnedHandle locator;
  // The steps share the variables above, and each relies on those before it. An offset of -1 is
  // replaced by the fork's position first, so the later steps see the real one.
  return inTurn([&] { return opening.begin(); },
                [&] { return offset == atPosition ? GetFilePosition(fork, &offset) : noError; },
                [&] { return sourceOfFork(fork, &data); },
                [&] { return data.readHeader(offset, &header); },
                [&] { return header.type == movieResourceType ? noError : noMovieFoundError; },
                [&] { return FileRefToLocator(fork, locator.place()); },
                [&] {
                  opening.defaultReference = locator;
                  return openAtomIn(opening, data, offset, header.size);
                });
}

ErrorCode newFromOffset(Movie* out, FileReference fork, std::int32_t offset, std::uint32_t flags,
                        std::uint8_t* changed) {
  return openAtOffset({out, flags, changed}, fork, offset);
}

/// Whoever keeps the lock for long writes no movie.
void lockForReading(FileReference fork, std::optional<ForkLock>* lock) {
  const WaitScope waits;
  lock->emplace(fork, platform::FileAccess::read, 1000);
}

ErrorCode newFromDataFork(Movie* out, const FileSpec* spec, std::uint32_t flags,
                          std::uint8_t* changed) {
  OwnedMovieFile fork;
  // Declared after the fork, so that it is released before the fork is closed if a step fails
  // while it is held.
  std::optional<ForkLock> lock;
  Opening opening = {out, flags, changed};
  opening.lock = &lock;
  if (opening.begin() || !spec) return parameterError;
  ByteSource data;
  TopLevelAtom atom;
  std::optional<StoredMovie> stored;
  // The movie is identified before it is opened, because opening gives up the lock and another
  // program could write then. Whether the lock was obtained isn't tested: reading goes on without
  // it.
  const ErrorCode error = inTurn(
      [&] { return openMovieDataFork(*spec, FilePermission::read, fork.place()); },
      [&] { return lockForReading(fork, &lock), sourceOfFork(fork, &data); },
      [&] { return findMovieAtom(data, &atom); },
      [&] { return identifyMovie(*spec, movieInDataFork, sourceOfAtom(data, atom), &stored); },
      [&] { return openAtOffset(opening, fork, atom.offset); });
  if (!error) (**out)->stored = stored;
  return error;
}

// ---- From a file -------------------------------------------------------------------------------

/// Without its data. Id 0 is the first, of which there needn't be one.
ErrorCode findResource(FileReference file, std::int16_t id, Handle* out) {
  const ResourceSettingsScope before;
  SelectResourceFile(file);
  if (const ErrorCode error = LastResourceError()) return error;
  // The handle comes without its data, so that openResource can decide whether to load it whole.
  SetResourceLoadFlag(false);
  *out = id == 0 ? LoadIndexedResourceInCurrentFile(movieResourceType, 1)
                 : LoadResourceByIdInCurrentFile(movieResourceType, id);
  return *out || id == 0 ? noError : resourceNotFoundError;
}

ErrorCode openResource(Opening opening, const FileSpec& spec, FileReference file, Handle resource) {
  registerComponentsOf(file);
  OwnedHandle locator;
  if (const ErrorCode error = FileRefToLocator(file, locator.place())) return error;
  opening.defaultReference = locator;
  const ByteSource atom = sourceOfResource(resource);
  std::int16_t id = 0;
  GetResourceIdTypeAndName(resource, &id, nullptr, nullptr);
  std::optional<StoredMovie> stored;
  // The result is ignored: a movie that can't be identified opens all the same, with nothing noted
  // as its stored place.
  identifyMovie(spec, id, atom, &stored);
  const ErrorCode error = openEitherWay(opening, atom, [&] {
    ReloadResourceData(resource);
    ErrorCode error = LastResourceError();
    if (!error) error = opening.fromHandle(resource);
    // Gives back the memory of the whole atom before openEitherWay tries again in pieces, which
    // would otherwise have to do with what is left.
    if (error == memoryFullError) DiscardHandleBlock(resource);
    return error;
  });
  if (!error) (**opening.out)->stored = stored;
  return error;
}

// Tries a movie resource first, then the data fork, then the import components. A resource that
// was asked for by its id and is missing ends the search at once; only id 0 or no id goes on to
// the data fork.
ErrorCode newFromFile(Movie* out, FileReference file, std::int16_t* id, CountedText name,
                      std::uint32_t flags, std::uint8_t* changed) {
  const Opening opening = {out, flags, changed};
  if (opening.begin()) return parameterError;
  if (name) storeCounted(name, "");
  FileSpec spec;
  if (const ErrorCode error = FileRefToSpec(file, &spec)) return error;

  Handle resource = nullptr;
  if (!FileRefIsDataFork(file) && !(id && *id == movieInDataFork))
    if (const ErrorCode error = findResource(file, id ? *id : 0, &resource)) return error;
  if (resource) {
    GetResourceIdTypeAndName(resource, id, nullptr, name);
    const ErrorCode error = openResource(opening, spec, file, resource);
    FreeResourceHandle(resource);
    return error;
  }

  ErrorCode error = newFromDataFork(out, &spec, flags, changed);
  // Only a file without a movie is imported. A damaged movie keeps its error. An imported one has
  // no place in the file, so its id is 0.
  const bool imports = error == noMovieFoundError;
  if (imports) error = importFileInPlace(spec, flags, out);
  if (!error) giveOut(id, imports ? 0 : movieInDataFork);
  return error;
}

// ---- From a data reference ---------------------------------------------------------------------

ErrorCode openLocatedFile(const Opening& opening, std::int16_t* id) {
  const ResourceSettingsScope before;
  FileSpec spec;
  OwnedMovieFile file;
  // Goes by way of newFromFile, so a file found through a reference may have its movie in a
  // resource, in the data fork, or be imported.
  return inTurn(
      [&] { return ResolveFileReference(opening.defaultReference, nullptr, 0, &spec, nullptr); },
      [&] { return MovieFileOpen(&spec, file.place(), FilePermission::read); },
      [&] { return newFromFile(opening.out, file, id, nullptr, opening.flags, nullptr); });
}

ErrorCode openThroughHandler(const Opening& opening, InstanceReference handler, std::int16_t* id) {
  ByteSource data;
  if (const ErrorCode error = inTurn([&] { return DataHandlerOpenForRead(handler); },
                                     [&] { return sourceOfDataHandler(handler, &data); }))
    return error;
  TopLevelAtom atom;
  ErrorCode error = findMovieAtom(data, &atom);
  // An atom that reaches past the end counts as no movie, so the data goes to the import
  // components. With 1000 bytes, an atom of 700 at 500 would end at 1200.
  if (!error && std::int64_t{atom.offset} + atom.size > data.size) error = noMovieFoundError;
  // Settled before the atom is opened, so an error from openAtomIn is returned and doesn't start
  // an import.
  const bool imports = error == noMovieFoundError;
  if (!error) error = openAtomIn(opening, data, atom.offset, atom.size);
  if (imports)
    error = importDataInPlace(opening.defaultReference, opening.referenceType,
                              extensionTypeOf(handler), opening.flags, opening.out);
  if (!error) giveOut(id, imports ? 0 : movieInDataFork);
  return error;
}

ErrorCode newFromDataRef(Movie* out, std::uint32_t flags, std::int16_t* id, Handle reference,
                         FourCharacterCode type) {
  const Opening opening = {out, flags, nullptr, reference, type};
  if (opening.begin() || !reference || type == 0) return parameterError;
  OwnedInstance handler;
  if (const ErrorCode error = openDataHandler(reference, type, dataHandlerCanRead, &handler))
    return error;
  // The data handler may supply the movie itself. If it answers, that is final, even when it is an
  // error; only without an answer is the data searched here.
  if (const std::int32_t answer = DataHandlerGetMovie(handler, out, id); !isUnanswered(answer))
    return disposeAfter(errorOf(answer), out);
  return type == fileReferenceType ? openLocatedFile(opening, id)
                                   : openThroughHandler(opening, handler, id);
}

// The functions named here are local to this file, and are reached from outside through this
// table.
constexpr Implementation operations[] = {
    reported<MovieNewFromReader, newFromReader>(),
    reported<MovieFinishOpening, finishOpening>(),
    reported<MovieNewFromHandle, newFromHandle>(),
    reported<MovieNewFromReadProc, newFromReadProc>(),
    reported<MovieNewFromDataForkAtom, newFromAtom>(),
    reported<MovieNewFromDataForkAt, newFromOffset>(),
    reported<MovieNewFromDataFork, newFromDataFork>(),
    reported<MovieNewFromFile, newFromFile>(),
    reported<MovieNewFromDataRef, newFromDataRef>(),
};
const OperationList openingOperations{operations};

}  // namespace
}  // namespace lumenfold
