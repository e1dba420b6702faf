// Saving a movie as a resource, or among the atoms of a data fork.

#include <lumenfold/data_handlers.h>
#include <lumenfold/movies.h>

#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "movie/atoms/atom_writer.h"
#include "movie/core/error_reports.h"
#include "movie/core/record_operations.h"
#include "movie/files/open_files.h"
#include "movie/files/top_level_atoms.h"
#include "storage/resources/resource_files.h"

namespace lumenfold {
namespace {

constexpr std::int16_t firstMovieId = 128;

/// A movie's atom as a file will hold it.
struct WrittenMovie {
  OwnedHandle locator, atom;

  ErrorCode write(Movie movie, FileReference file) {
    if (const ErrorCode error = FileRefToLocator(file, locator.place())) return error;
    atom = OwnedHandle(AllocateHandle(0));
    return atom ? writeMovieToHandle(movie, atom, locator) : memoryFullError;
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
    ByteSource source;
    return inTurn([&] { return movie_.write(movie, fork_); },
                  [&] { return sourceOfFork(fork_, &source); },
                  [&] { return walkTopLevel(source, &top_); });
  }

  /// Behind all else, and in front of a new atom for further samples.
  ErrorCode append() {
    if (const ErrorCode error = write(top_.end, bytesOf(movie_.atom))) return error;
    if (const auto& open = top_.openEnded)
      if (const ErrorCode error = writeHeader(open->offset, top_.end - open->offset, open->type))
        return error;
    return writeHeader(top_.end + size(), 0, mediaDataAtom);
  }

  /// Into the first room that fits, so that no other movie comes before it.
  ErrorCode replace() {
    const auto room = std::ranges::find_if(top_.atoms, [&](const TopLevelAtom& atom) {
      return (atom.type == movieResourceType || atom.type == freeAtom) &&
             (atom.size == size() || atom.size >= size() + atomHeaderSize);
    });
    if (const ErrorCode error = room == top_.atoms.end() ? append() : writeInto(*room))
      return error;
    for (auto earlier = top_.atoms.begin(); earlier != room; ++earlier)
      if (earlier->type == movieResourceType)
        if (const ErrorCode error = writeHeader(earlier->offset, earlier->size, freeAtom))
          return error;
    return noError;
  }

  ErrorCode finish() { return opened_ ? opened_.close() : MovieFileFlush(fork_); }

 private:
  std::uint32_t size() const { return GetHandleLength(movie_.atom); }

  ErrorCode write(std::uint32_t offset, std::span<const std::uint8_t> bytes) {
    return MovieFileFlushAndWrite(fork_, static_cast<std::int32_t>(bytes.size()), bytes.data(),
                                  static_cast<std::int32_t>(offset), nullptr);
  }

  ErrorCode writeHeader(std::uint32_t offset, std::uint32_t size, FourCharacterCode type) {
    return write(offset, storedAtomHeader(size, type));
  }

  ErrorCode writeInto(const TopLevelAtom& room) {
    if (const ErrorCode error = write(room.offset, bytesOf(movie_.atom))) return error;
    if (room.size == size()) return noError;
    return writeHeader(room.offset + size(), room.size - size(), freeAtom);
  }

  OwnedMovieFile opened_;
  FileReference fork_ = 0;
  WrittenMovie movie_;
  TopLevel top_;
};

ErrorCode saveInDataFork(Movie movie, FileReference file, ErrorCode (DataForkSaver::*place)()) {
  DataForkSaver saver;
  return inTurn([&] { return saver.prepare(movie, file); }, [&] { return (saver.*place)(); },
                [&] { return saver.finish(); });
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

ErrorCode addResource(MovieRecord& movie, FileReference file, std::int16_t* id,
                      ConstCountedText name) {
  const bool isDataFork = FileRefIsDataFork(file);
  if (id ? *id == movieInDataFork : isDataFork)
    return saveInDataFork(movie.self, file, &DataForkSaver::append);
  if (isDataFork) return resourceNotAddedError;

  WrittenMovie written;
  if (const ErrorCode error = written.write(movie.self, file)) return error;
  const MovieResources resources(file);
  if (resources.error()) return resources.error();
  std::int16_t chosen = id ? *id : 0;
  if (chosen == 0)
    for (chosen = firstMovieId; resources.find(chosen);) ++chosen;
  giveOut(id, chosen);
  AddResourceToCurrentFile(written.atom, movieResourceType, chosen, CountedString(nameOf(name)));
  return inTurn(
      [&] { return LastResourceError(); },
      [&] { return resources.writeOut(written.atom.release()); },
      [&] { return MovieSetDefaultDataRef(movie.self, written.locator, fileReferenceType); },
      [&] { return MovieClearChanged(movie.self); });
}

ErrorCode rewriteResource(Movie movie, FileReference file, std::int16_t id, ConstCountedText name) {
  if (!FileRefIsWritable(file)) return permissionError;
  WrittenMovie written;
  if (const ErrorCode error = written.write(movie, file)) return error;
  const MovieResources resources(file);
  if (resources.error()) return resources.error();
  const Handle resource = resources.find(id);
  if (!resource) return resourceNotFoundError;
  if (const ErrorCode error = setHandleContents(resource, bytesOf(written.atom))) return error;
  SetResourceIdAndName(resource, id, CountedString(nameOf(name)));
  MarkResourceChanged(resource);
  return inTurn([&] { return LastResourceError(); }, [&] { return resources.writeOut(resource); });
}

ErrorCode updateResource(MovieRecord& movie, FileReference file, std::int16_t id,
                         ConstCountedText name) {
  const ErrorCode error = id == movieInDataFork
                              ? saveInDataFork(movie.self, file, &DataForkSaver::replace)
                              : rewriteResource(movie.self, file, id, name);
  return error ? error : MovieClearChanged(movie.self);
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
}  // namespace lumenfold
