#include "movie/files/saving.h"

#include <lumenfold/data_handlers.h>
#include <lumenfold/movies.h>

#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "frame/threads/library_lock.h"
#include "movie/atoms/atom_writer.h"
#include "movie/core/error_reports.h"
#include "movie/core/record_handles.h"
#include "movie/core/record_operations.h"
#include "movie/exchange/output_files.h"
#include "movie/files/data_references.h"
#include "movie/files/open_files.h"
#include "movie/files/stored_movies.h"
#include "movie/files/top_level_atoms.h"
#include "storage/files/fork_conventions.h"
#include "storage/files/fork_lock.h"
#include "storage/files/forks.h"
#include "storage/resources/resource_files.h"

namespace lumenfold {
namespace {

constexpr std::int16_t firstMovieId = 128;

/// Whether the movie's samples lay in this file's place, where another was then.
bool hasLostItsSamples(const MovieRecord& movie, const FileSpec& file, Handle locator) {
  return hasLostItsFile(movie) && isSameFile(defaultPath(movie), file.path()) &&
         holdsSamplesOf(movie, locator, fileReferenceType);
}

/// Whether the movie's samples lay in a file elsewhere that is gone, or is another now.
bool hasNoSamplesLeft(const MovieRecord& movie, Handle locator) {
  return movie.defaultFile && !hasItsFile(movie) &&
         !holdsSamplesOf(movie, locator, fileReferenceType) &&
         holdsSamplesOf(movie, movie.defaultDataReference, movie.defaultDataReferenceType);
}

/// The samples that are being added to other forks come to the disk before the movie does.
ErrorCode flushSamplesElsewhere(const MovieRecord& movie, FileReference fork) {
  std::vector<FileReference> others;
  {
    const std::lock_guard lock(openMovieFiles.mutex);
    for (const MovieFileEntry& entry : openMovieFiles.entries)
      if (entry.data.writing.uses > 0 && !entry.data.writing.is(fork))
        others.push_back(entry.data.writing.file);
  }
  for (const FileReference other : others) {
    OwnedHandle locator;
    if (FileRefToLocator(other, locator.place()) == noError &&
        holdsSamplesOf(movie, locator, fileReferenceType))
      if (const ErrorCode error = MovieFileFlush(other)) return error;
  }
  return noError;
}

/// A movie's atom as a file will hold it.
struct WrittenMovie {
  FileSpec file;
  OwnedHandle locator, atom;

  ErrorCode write(Movie movie, FileReference fork) {
    if (const ErrorCode error = inTurn([&] { return FileRefToSpec(fork, &file); },
                                       [&] { return FileRefToLocator(fork, locator.place()); }))
      return error;
    followDefaultFile(**movie, locator, fileReferenceType);
    if (hasLostItsSamples(**movie, file, locator)) return changedMeanwhileError;
    atom = OwnedHandle(AllocateHandle(0));
    if (!atom) return memoryFullError;
    return inTurn([&] { return writeMovieToHandle(movie, atom, locator); },
                  [&] { return flushSamplesElsewhere(**movie, fork); });
  }

  /// Whether it may take the place of a movie that the file has. That may be the same film, moved
  /// to another disk and changed there.
  ErrorCode testReplacing(MovieRecord& movie, std::int16_t id, const ByteSource& old) const {
    std::optional<StoredMovie> present;
    if (const ErrorCode error = identifyMovie(file, id, old, &present)) return error;
    const bool isElsewhere = !movie.stored || !movie.stored->sharesFileWith(*present);
    if (isElsewhere && hasNoSamplesLeft(movie, locator)) return changedMeanwhileError;
    return lumenfold::testReplacing(movie, *present);
  }
};

// ---- The data fork -----------------------------------------------------------------------------

class DataForkSaver {
 public:
  /// The file may be given by its resource fork.
  ErrorCode prepare(Movie movie, FileReference file) {
    fork_ = file;
    if (!FileRefIsDataFork(file)) {
      FileSpec spec;
      if (const ErrorCode error = FileRefToSpec(file, &spec)) return error;
      if (const ErrorCode error =
              openMovieDataFork(spec, FilePermission::readWrite, opened_.place()))
        return error;
      fork_ = opened_;
    }
    return inTurn([&] { return movie_.write(movie, fork_); }, [&] { return writeWhatWaits(); },
                  [&] { return lock_.emplace(fork_).error(); },
                  [&] { return sourceOfFork(fork_, &source_); },
                  [&] { return walkTopLevel(source_, &top_); },
                  [&] { return testReplacing(**movie); }, [&] { return freeLeftovers(); });
  }

  /// Into the first room that fits, or behind all else. Then it is the fork's only movie.
  ErrorCode place() {
    const auto rooms = roomsForMovies(top_);
    const auto fits = [&](const TopLevelAtom& each) {
      return each.size == size() || each.size >= size() + atomHeaderSize;
    };
    const auto room = std::ranges::find_if(rooms, fits);
    if (room == rooms.end()) {
      // It has outgrown several, and goes on: without room to grow, each save would leave one more.
      const std::int32_t spare = rooms.size() > 1 ? size() : 0;
      return inTurn([&] { return append(spare); }, [&] { return retireOthers(); });
    }
    if (room->type == freeAtom) return fill(*room);
    const auto free = std::find_if(room, rooms.end(), [&](const TopLevelAtom& each) {
      return each.type == freeAtom && fits(each);
    });
    return replace(*room, free != rooms.end() ? &*free : nullptr);
  }

  StoredMovie identity() const { return identifyMovie(movie_.file, movieInDataFork, movie_.atom); }

  ErrorCode finish() {
    lock_.reset();
    return inTurn([&] { return MovieFileFlush(fork_); }, [&] { return opened_.close(); });
  }

 private:
  ErrorCode writeWhatWaits() { return MovieFileFlushAndWrite(fork_, 0, "", 0, nullptr); }

  ErrorCode testReplacing(MovieRecord& movie) const {
    const auto old = std::ranges::find(top_.atoms, movieResourceType, &TopLevelAtom::type);
    return old == top_.atoms.end()
               ? noError
               : movie_.testReplacing(movie, movieInDataFork, sourceOfAtom(source_, *old));
  }

  /// Of several movies the first is the film. What a broken save has left behind it goes before its
  /// place is written, or would be the film meanwhile.
  ErrorCode freeLeftovers() {
    bool isFilm = true;
    for (TopLevelAtom& atom : top_.atoms) {
      if (atom.type != movieResourceType || std::exchange(isFilm, false)) continue;
      atom.type = freeAtom;
      if (const ErrorCode error = writeHeader(atom.offset, atom.size, atom.type)) return error;
    }
    return noError;
  }

  std::uint32_t size() const { return GetHandleLength(movie_.atom); }

  ErrorCode write(std::uint32_t offset, std::span<const std::uint8_t> bytes) {
    return MovieFileFlushAndWrite(fork_, static_cast<std::int32_t>(bytes.size()), bytes.data(),
                                  static_cast<std::int32_t>(offset), nullptr);
  }

  ErrorCode writeHeader(std::uint32_t offset, std::uint32_t size, FourCharacterCode type) {
    return write(offset, storedAtomHeader(size, type));
  }

  AtomHeaderWriter writer() {
    return
        [this](const TopLevelAtom& atom) { return writeHeader(atom.offset, atom.size, atom.type); };
  }

  /// With room to grow, if the disk has that, and in front of a new atom for further samples.
  ErrorCode append(std::int32_t spare = 0) {
    const std::uint32_t end = top_.end + size();
    const auto& open = top_.openEnded;
    const ErrorCode error = inTurn(
        [&] { return write(top_.end, bytesOf(movie_.atom)); },
        [&] {
          std::int32_t room = spare + atomHeaderSize;
          if (spare && allocateFileSpace(fork_, &room) != noError) spare = 0;
          return spare ? writeHeader(end, spare, freeAtom) : noError;
        },
        [&] {
          return open ? writeHeader(open->offset, top_.end - open->offset, open->type) : noError;
        },
        [&] { return writeHeader(end + spare, 0, mediaDataAtom); },
        [&] { return MovieFileFlush(fork_); });
    if (error) cutBack(source_.size);  // a full disk may have taken a part
    return error;
  }

  /// Takes back what was appended. Other programs go on with their samples where the fork ends, so
  /// that must lie within its last atom again.
  ErrorCode cutBack(std::int32_t end) {
    const auto& open = top_.openEnded;
    return inTurn([&] { return open ? writeHeader(open->offset, 0, open->type) : noError; },
                  [&] { return SetFileLength(fork_, end); });
  }

  /// While the present movie's place is written, a copy in free room or behind all else is the
  /// film. Only a full disk or file has none.
  ErrorCode replace(const TopLevelAtom& present, const TopLevelAtom* free) {
    const ErrorCode error = withoutReports([&] { return free ? fill(*free) : append(); });
    if (error) return error == diskFullError ? fill(present) : error;
    const TopLevelAtom room = {{present.size, freeAtom}, present.offset};
    const std::int32_t end = room.offset + static_cast<std::int32_t>(room.size);
    return inTurn([&] { return fill(room); },
                  [&] {
                    return free ? writeHeader(free->offset, free->size, freeAtom)
                                : cutBack(std::max(source_.size, end));
                  });
  }

  /// A free room stays free until the disk has the movie behind its header, and is free again after
  /// a failure. One that has the present movie gets that back.
  ErrorCode fill(const TopLevelAtom& room) {
    const auto unite = [&] { return writeHeader(room.offset, room.size, room.type); };
    if (room.type == freeAtom) {
      const ErrorCode error = inTurn(unite, [&] { return fillAndRetire(room); });
      if (error) unite();
      return error;
    }
    const std::uint32_t there = source_.size - room.offset;  // of the last atom there may be less
    std::vector<std::uint8_t> present(std::min({room.size, size() + atomHeaderSize, there}));
    if (const ErrorCode error = source_.read(room.offset, present)) return error;
    const ErrorCode error = inTurn(unite, [&] { return fillAndRetire(room); });
    if (error) write(room.offset, present);
    return error;
  }

  ErrorCode fillAndRetire(const TopLevelAtom& room) {
    const std::uint32_t rest = room.size - size();
    const auto waitIfFree = [&] { return room.type == freeAtom ? MovieFileFlush(fork_) : noError; };
    return inTurn(
        waitIfFree,
        [&] {
          return write(room.offset + atomHeaderSize, bytesOf(movie_.atom).subspan(atomHeaderSize));
        },
        [&] { return rest ? writeHeader(room.offset + size(), rest, freeAtom) : noError; },
        waitIfFree, [&] { return writeHeader(room.offset, size(), movieResourceType); },
        [&] { return retireOthers(room.offset); });
  }

  /// Not before the disk has the new movie, or a power cut could leave none.
  ErrorCode retireOthers(std::int32_t offset = -1) {
    const ErrorCode error = MovieFileFlush(fork_);
    return error ? error : retireMovies(top_, writer(), offset);
  }

  OwnedMovieFile opened_;
  FileReference fork_ = 0;
  std::optional<ForkLock> lock_;
  WrittenMovie movie_;
  ByteSource source_;
  TopLevel top_;
};

ErrorCode saveInDataFork(Movie movie, FileReference file, std::optional<StoredMovie>* saved) {
  DataForkSaver saver;
  if (const ErrorCode error = saver.prepare(movie, file)) return error;
  *saved = saver.identity();
  return inTurn([&] { return saver.place(); }, [&] { return saver.finish(); });
}

// ---- Resources ---------------------------------------------------------------------------------

/// While it lives the file is the current one, and its resources are looked up without their data.
class MovieResources {
 public:
  explicit MovieResources(FileReference file) : file_(file) {
    SelectResourceFile(file);
    error_ = LastResourceError();
    SetResourceLoadFlag(false);
  }

  ErrorCode error() const { return error_; }
  Handle find(std::int16_t id) const {
    return LoadResourceByIdInCurrentFile(movieResourceType, id);
  }

  std::int16_t firstId() const {
    std::int16_t id = 0;
    if (const Handle first = LoadIndexedResourceInCurrentFile(movieResourceType, 1))
      GetResourceIdTypeAndName(first, &id, nullptr, nullptr);
    return id;
  }

  ErrorCode update() const {
    UpdateResourceFile(file_);
    return LastResourceError();
  }

  /// Brings a changed resource to the disk, and lets go of its handle.
  ErrorCode writeOut(Handle resource) const {
    const ErrorCode error = update();
    FreeResourceHandle(resource);
    return error;
  }

 private:
  const ResourceSettingsScope before_;
  const FileReference file_;
  ErrorCode error_;
};

ErrorCode addAsResource(Movie movie, FileReference file, std::int16_t* id, ConstCountedText name,
                        std::optional<StoredMovie>* saved) {
  WrittenMovie written;
  if (const ErrorCode error = written.write(movie, file)) return error;
  const MovieResources resources(file);
  if (resources.error()) return resources.error();
  std::int16_t chosen = id ? *id : 0;
  if (chosen == 0)
    for (chosen = firstMovieId; resources.find(chosen);) ++chosen;
  AddResourceToCurrentFile(written.atom, movieResourceType, chosen, CountedString(nameOf(name)));
  if (const ErrorCode error = LastResourceError()) return error;
  StoredMovie identity = identifyMovie(written.file, chosen, written.atom);
  if (const ErrorCode error = resources.update()) {
    RemoveResourceFromFile(written.atom);  // or it would come before the one that is saved next
    return error;
  }
  FreeResourceHandle(written.atom.release());
  giveOut(id, chosen);
  *saved = std::move(identity);
  return noError;
}

ErrorCode rewriteResource(Movie movie, FileReference file, std::int16_t id, ConstCountedText name,
                          std::optional<StoredMovie>* saved) {
  if (!FileRefIsWritable(file)) return permissionError;
  WrittenMovie written;
  if (const ErrorCode error = written.write(movie, file)) return error;
  const MovieResources resources(file);
  if (resources.error()) return resources.error();
  const Handle resource = resources.find(id);
  if (!resource) return resourceNotFoundError;
  if (const ErrorCode error =
          inTurn([&] { return written.testReplacing(**movie, id, sourceOfResource(resource)); },
                 [&] { return setHandleContents(resource, bytesOf(written.atom)); }))
    return error;
  SetResourceIdAndName(resource, id, CountedString(nameOf(name)));
  MarkResourceChanged(resource);
  if (const ErrorCode error = LastResourceError()) {
    FreeResourceHandle(resource);  // it holds what the file will never get
    return error;
  }
  const ErrorCode error = resources.writeOut(resource);
  *saved = identifyMovie(written.file, id, written.atom);
  return error;
}

bool goesIntoDataFork(FileReference file, const std::int16_t* id) {
  return id ? *id == movieInDataFork : FileRefIsDataFork(file);
}

ErrorCode add(FileReference file, Movie movie, std::int16_t* id, ConstCountedText name,
              std::optional<StoredMovie>* saved) {
  if (goesIntoDataFork(file, id)) return saveInDataFork(movie, file, saved);
  return FileRefIsDataFork(file) ? resourceNotAddedError
                                 : addAsResource(movie, file, id, name, saved);
}

ErrorCode rewrite(Movie movie, FileReference file, std::int16_t id, ConstCountedText name,
                  std::optional<StoredMovie>* saved) {
  return id == movieInDataFork ? saveInDataFork(movie, file, saved)
                               : rewriteResource(movie, file, id, name, saved);
}

bool hasResource(FileReference file, std::int16_t id) {
  return !FileRefIsDataFork(file) && MovieResources(file).find(id);
}

ErrorCode removeOtherResources(FileReference file, std::int16_t kept) {
  const MovieResources resources(file);
  for (std::int16_t index = 1;;) {
    const Handle resource = LoadIndexedResourceInCurrentFile(movieResourceType, index);
    if (!resource) return resources.update();
    std::int16_t id = 0;
    GetResourceIdTypeAndName(resource, &id, nullptr, nullptr);
    if (id == kept) {
      ++index;
      continue;
    }
    RemoveResourceFromFile(resource);
    if (const ErrorCode error = LastResourceError()) return error;
    DestroyHandle(resource);
  }
}

/// 0 when the file has none, and would go to the import components.
std::int16_t placeOfFirstMovie(FileReference file) {
  if (!FileRefIsDataFork(file)) {
    const MovieResources resources(file);
    if (const std::int16_t id = resources.firstId()) return id;
  }
  FileSpec spec;
  OwnedMovieFile fork;
  ByteSource data;
  TopLevelAtom atom;
  const ErrorCode error =
      inTurn([&] { return FileRefToSpec(file, &spec); },
             [&] { return openMovieDataFork(spec, FilePermission::read, fork.place()); },
             [&] { return sourceOfFork(fork, &data); }, [&] { return findMovieAtom(data, &atom); });
  return error ? 0 : movieInDataFork;
}

// ---- Operations --------------------------------------------------------------------------------

/// The movie goes on from where it is written if it came from there, or else if it `moves`. What
/// failed may be there all the same, or come there when the file is closed.
template <typename Write>
ErrorCode writeAndNote(MovieRecord& movie, bool moves, Write write) {
  std::optional<StoredMovie> saved;
  const ErrorCode error = write(&saved);
  if (error) {
    if (saved) noteTried(movie, *saved);
    return error;
  }
  if (saved && moves) movie.stored.reset();
  if (saved) noteWritten(movie, *saved);
  return error;
}

/// While another program writes the file, other threads have their turn, and may dispose of the
/// movie.
template <typename Write>
ErrorCode save(MovieRecord& movie, FileReference file, Write write) {
  const MovieWatch watch(movie);
  std::optional<ForkLock> lock;
  {
    const WaitScope waits;
    lock.emplace(file);
  }
  if (!watch.alive()) return invalidMovieError;
  if (lock->error() == fileBusyError) return fileBusyError;
  const ErrorCode error = writeAndNote(movie, true, write);
  return error ? error : MovieClearChanged(movie.self);
}

ErrorCode addResource(MovieRecord& movie, FileReference file, std::int16_t* id,
                      ConstCountedText name) {
  const bool inDataFork = goesIntoDataFork(file, id);
  return save(movie, file, [&](auto* saved) {
    std::int16_t place = id ? *id : inDataFork ? movieInDataFork : 0;
    const ErrorCode error = add(file, movie.self, &place, name, saved);
    giveOut(id, place);
    if (error || inDataFork) return error;
    OwnedHandle locator;
    return inTurn([&] { return FileRefToLocator(file, locator.place()); },
                  [&] { return MovieSetDefaultDataRef(movie.self, locator, fileReferenceType); });
  });
}

ErrorCode updateResource(MovieRecord& movie, FileReference file, std::int16_t id,
                         ConstCountedText name) {
  return save(movie, file, [&](auto* saved) { return rewrite(movie.self, file, id, name, saved); });
}

ErrorCode removeResource(FileReference file, std::int16_t id) {
  if (!FileRefIsWritable(file)) return permissionError;
  const MovieResources resources(file);
  if (resources.error()) return resources.error();
  const Handle resource = resources.find(id);
  if (!resource) return resourceNotFoundError;
  RemoveResourceFromFile(resource);
  if (const ErrorCode error = LastResourceError()) return error;
  DestroyHandle(resource);
  return resources.update();
}

constexpr Implementation operations[] = {
    reporting<MovieFileAddResource, addResource>(),
    reporting<MovieFileUpdateResource, updateResource>(),
    reported<MovieFileRemoveResource, removeResource>(),
};
const OperationList savingOperations{operations};

}  // namespace

ErrorCode addMovieTo(FileReference file, Movie movie, std::int16_t* id) {
  return writeAndNote(**movie, false,
                      [&](auto* saved) { return add(file, movie, id, nullptr, saved); });
}

/// The resource keeps its name.
static ErrorCode rewriteBy(FileReference file, Movie movie, std::int16_t id) {
  CountedString name;
  if (!FileRefIsDataFork(file))
    if (const Handle present = MovieResources(file).find(id))
      GetResourceIdTypeAndName(present, nullptr, nullptr, name);
  return writeAndNote(**movie, false,
                      [&](auto* saved) { return rewrite(movie, file, id, name, saved); });
}

ErrorCode putMovieUnder(FileReference file, Movie movie, std::int16_t* id) {
  return hasResource(file, *id) ? rewriteBy(file, movie, *id) : addMovieTo(file, movie, id);
}

ErrorCode replaceMoviesBy(FileReference file, Movie movie, std::int16_t* id) {
  const ErrorCode error = putMovieUnder(file, movie, id);
  return error || FileRefIsDataFork(file) ? error : removeOtherResources(file, *id);
}

ErrorCode putMovieInto(FileReference file, Movie movie, std::int16_t* place) {
  const std::int16_t present = placeOfFirstMovie(file);
  if (present == 0) return addMovieTo(file, movie, place);
  *place = present;
  return rewriteBy(file, movie, present);
}
}  // namespace lumenfold
