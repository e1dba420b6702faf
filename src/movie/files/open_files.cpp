/*
 * Opens, shares, creates and closes the forks of movie files. Files in use have entries in
 * openMovieFiles, and an entry opens a fork once for reading and once for writing at most; further
 * openers get the same reference and are counted. The opening calls meet in openShared, which
 * finds or makes the entry and has share open the fork or count one more use. closeFile takes a
 * use back, and the last writer of a data fork flushes the waiting samples before the fork is
 * closed. Creating makes the forks, then a movie that refers to the file if one is wanted, and
 * then opens the file in the same way.
 */
#include "movie/files/open_files.h"

#include <lumenfold/data_handlers.h>
#include <lumenfold/movies.h>
#include <lumenfold/resources.h>

#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "frame/text.h"
#include "movie/core/clients.h"
#include "movie/core/error_reports.h"
#include "movie/core/record_operations.h"
#include "movie/exchange/output_files.h"
#include "storage/files/file_errors.h"
#include "storage/files/forks.h"

namespace lumenfold {

// Functions that hold its mutex call others that lock it again, as openShared does with findEntry,
// so the mutex has to allow a second lock by the same thread.
OpenMovieFiles openMovieFiles;

namespace {

constexpr std::uint8_t readBit = 1, writeBit = 2;
constexpr auto unbufferedHint = static_cast<std::uint8_t>(FilePermission::unbufferedHint);
constexpr auto sequentialHint = static_cast<std::uint8_t>(FilePermission::sequentialHint);
// Openers with different hints don't share an entry: openShared matches entries on these bits, and
// a new entry keeps them as its flags.
constexpr std::uint8_t hintBits = unbufferedHint | sequentialHint;

// ---- Files -------------------------------------------------------------------------------------

/// Names that differ in case only are one file's, unless there are two.
bool specsEqual(const FileSpec* a, const FileSpec* b) {
  // isSameFile is asked only when place and name agree but the paths are spelled differently; it
  // tells one file from two whose names differ in case.
  return a && b && a->volume == b->volume && a->directory == b->directory &&
         equalsIgnoringCase(nameIn(a->path()), nameIn(b->path())) &&
         (a->path() == b->path() || isSameFile(a->path(), b->path()));
}

// Looks through all open forks and not just the entries, so a writer that came by another way
// counts too. A fork whose file is no longer there doesn't count.
bool isOpenForWriting(const FileSpec* spec, bool resourceFork) {
  if (!spec) return false;
  const std::string path = canonicalPath(spec->path());
  return std::ranges::any_of(allOpenForks(), [&](const auto& open) {
    return open->writable && (open->fork->kind == ForkKind::resource) == resourceFork &&
           open->fork->dataPath == path && isStillThere(*open);
  });
}

// False also for a reference that isn't open, so false alone doesn't mean a resource fork.
bool isDataFork(FileReference file) {
  const auto open = findOpenFork(file);
  return open && open->fork->kind == ForkKind::data;
}

bool isWritable(FileReference file) {
  const auto open = findOpenFork(file);
  return open && open->writable;
}

ErrorCode deleteFile(const FileSpec* spec) { return DeleteFileSpec(spec); }

// ---- Entries -----------------------------------------------------------------------------------

ErrorCode newEntry(const FileSpec* spec, MovieFileEntry** out, std::uint32_t flags) {
  if (!spec || !out) return parameterError;
  *out = nullptr;
  const MovieClient* client = currentMovieClient();
  if (!client) return noMovieClientError;
  // The path is stored in canonical form because findEntry compares it as plain text.
  const std::lock_guard lock(openMovieFiles.mutex);
  *out = &openMovieFiles.entries.emplace_front(
      MovieFileEntry{client, FileSpec(canonicalPath(spec->path())), flags});
  return noError;
}

/// One whose file has been replaced since stays with those who have it open.
ErrorCode findEntry(const FileSpec* spec, MovieFileEntry** out, std::uint32_t flags,
                    std::uint32_t mask) {
  if (!spec || !out) return parameterError;
  *out = nullptr;
  const std::string path = canonicalPath(spec->path());
  const std::lock_guard lock(openMovieFiles.mutex);
  for (MovieFileEntry& entry : openMovieFiles.entries) {
    // With hintBits as the mask, an entry whose hint the caller lacks differs in that bit and is
    // passed over. With a mask of 0, as in createForks, the flags don't matter.
    if (entry.spec.path() != path || (entry.flags ^ flags) & mask || !entry.isStillThere())
      continue;
    *out = &entry;
    return noError;
  }
  return movieFileNotOpenError;
}

ErrorCode findEntryByReference(FileReference file, MovieFileEntry** out) {
  const std::lock_guard lock(openMovieFiles.mutex);
  MovieFileEntry* entry = openMovieFiles.find(file);
  giveOut(out, entry);
  return entry ? noError : movieFileNotOpenError;
}

ErrorCode removeEntry(MovieFileEntry* entry) {
  if (!currentMovieClient()) return noMovieClientError;
  const std::lock_guard lock(openMovieFiles.mutex);
  // Only addresses are compared, so a pointer to an entry that is already gone leads to an error
  // and is not followed.
  const auto isIt = [entry](const MovieFileEntry& each) { return &each == entry; };
  return openMovieFiles.entries.remove_if(isIt) > 0 ? noError : movieFileNotOpenError;
}

// The entry may be destroyed here, so callers must not touch it afterwards.
void removeIfUnused(MovieFileEntry& entry) {
  if (!entry.data.isOpen() && !entry.resources.isOpen()) removeEntry(&entry);
}

// A data fork of an entry may have several users, so a plain close of it is refused: the block
// gets an error and loses its reference. Resource forks and unknown references pass unchanged.
void guardClose(FileParamBlock* block) {
  const std::lock_guard lock(openMovieFiles.mutex);
  const MovieFileEntry* entry = block ? openMovieFiles.find(block->file) : nullptr;
  if (!entry || !entry->data.has(block->file)) return;
  block->result = permissionError;
  block->file = -1;
}

// ---- Opening and closing -----------------------------------------------------------------------

ErrorCode openAnew(const FileSpec& spec, ForkKind kind, std::uint8_t permission,
                   FileReference* out) {
  const bool writes = permission & writeBit;
  // A second writer can only join through the entry that has the fork open, where share counts it
  // without coming here.
  if (writes && isOpenForWriting(&spec, kind == ForkKind::resource)) return permissionError;
  if (kind == ForkKind::data) {
    const int asked =
        (permission & unbufferedHint) | sequentialHint | (writes ? writeBit : readBit);
    return OpenFileSpecDataFork(&spec, static_cast<FilePermission>(asked), out);
  }
  *out =
      OpenResourceFileFromSpec(&spec, static_cast<FilePermission>(permission & ~appendUnbuffered));
  return *out == -1 ? LastResourceError() : noError;
}

// A permission with the write bit, so 2 as well as 3, uses the writing side; 1 uses the reading
// side. The count rises only after everything has succeeded, so a failed call has nothing to give
// back.
ErrorCode share(MovieFileEntry& entry, ForkKind kind, std::uint8_t permission, FileReference* out) {
  if (!(permission & (readBit | writeBit))) return parameterError;
  MovieFork& fork = kind == ForkKind::data ? entry.data : entry.resources;
  SharedOpen& open = permission & writeBit ? fork.writing : fork.reading;
  if (open.uses == 0)
    if (const ErrorCode error = openAnew(entry.spec, kind, permission, &open.file)) return error;
  // This changes appending for everyone who shares the fork, until its last writer closes it.
  // Writing out can fail only if there were earlier users, since finishWriting leaves nothing
  // waiting; a fork opened just above is therefore never left uncounted.
  if (&open == &entry.data.writing && permission & appendUnbuffered) {
    if (const ErrorCode error = writeOutWaiting(entry)) return error;
    entry.unbuffered = true;
  }
  ++open.uses;
  *out = open.file;
  return noError;
}

ErrorCode openShared(const FileSpec& spec, ForkKind kind, FilePermission asked,
                     FileReference* out) {
  if (!out) return parameterError;
  *out = 0;
  const auto permission = static_cast<std::uint8_t>(asked);
  // Held to the end, so that no other thread can remove the entry between finding it and counting
  // the use.
  const std::lock_guard lock(openMovieFiles.mutex);
  MovieFileEntry* entry = nullptr;
  if (findEntry(&spec, &entry, permission, hintBits) != noError)
    if (const ErrorCode error = newEntry(&spec, &entry, permission & hintBits)) return error;
  // A permission of 0 asks for whatever can be had: first 3, reading and writing, then 1, reading
  // only. A hint without a read or write bit doesn't count as 0 and ends in parameterError.
  const bool whatIsAllowed = (permission & ~appendUnbuffered) == 0;
  ErrorCode error = share(*entry, kind, permission | (whatIsAllowed ? readBit | writeBit : 0), out);
  if (error && whatIsAllowed) error = share(*entry, kind, readBit, out);
  // An entry made above has no uses if opening failed, and must not stay in the list.
  removeIfUnused(*entry);
  return error;
}

template <ForkKind Kind>
ErrorCode openLocated(Handle locator, FilePermission permission, FileReference* out, Word) {
  giveOut(out, 0);
  FileSpec spec;
  if (const ErrorCode error = ResolveFileReference(locator, nullptr, 0, &spec, nullptr))
    return error;
  return openShared(spec, Kind, permission, out);
}

ErrorCode openFile(const FileSpec* spec, FileReference* out, FilePermission permission) {
  if (!spec) return parameterError;
  const ErrorCode error = openShared(*spec, ForkKind::resource, permission, out);
  // Only endOfFileError leads on to the data fork. Other errors, such as permissionError for a
  // second writer, go back to the caller.
  return error == endOfFileError ? openShared(*spec, ForkKind::data, permission, out) : error;
}

ErrorCode finishWriting(MovieFileEntry& entry) {
  // The flush finds the waiting bytes through the entry, so the fork must still be open and its
  // use still counted.
  const ErrorCode error = MovieFileFlush(entry.data.writing.file);
  entry.waiting = {};
  // The file may change while it is closed, so the next writer has to look for the end of its
  // atoms again.
  entry.checkedEnd.reset();
  entry.unbuffered = false;
  return error;
}

ErrorCode closeFile(FileReference file) {
  // Failed opens give out 0, so callers may close what they got without a check.
  if (file == 0) return noError;
  const std::lock_guard lock(openMovieFiles.mutex);
  MovieFileEntry* entry = openMovieFiles.find(file);
  if (!entry) return movieFileNotOpenError;
  MovieFork& fork = entry->data.has(file) ? entry->data : entry->resources;
  SharedOpen& open = fork.reading.is(file) ? fork.reading : fork.writing;
  ErrorCode error = noError;
  if (open.uses == 1 && &fork == &entry->resources) {
    CloseResourceFile(file);
  } else if (open.uses == 1) {
    if (&open == &fork.writing) error = finishWriting(*entry);
    CloseFileRef(file);
  }
  // Counted down even if flushing failed, because the fork is closed by then; the error only
  // reports the failure. With two writers the first close just takes the count from 2 to 1.
  --open.uses;
  removeIfUnused(*entry);
  return error;
}

// ---- Creating ----------------------------------------------------------------------------------

ErrorCode createForks(const FileSpec* spec, FourCharacterCode creator, std::int16_t script,
                      std::uint32_t flags) {
  if (flags & createDeletingFirst) {
    const ErrorCode error = deleteFile(spec);
    if (error && error != fileNotFoundError && error != endOfFileError) return error;
  }
  MovieFileEntry* entry = nullptr;
  // A file that has an entry exists already and is not created again.
  if (findEntry(spec, &entry, 0, 0) != noError) {
    const ErrorCode error = CreateFileFromSpec(spec, creator, movieFileType, script);
    if (error && error != fileExistsError) return error;
  }
  if (flags & createWithoutResourceFork || (entry && entry->resources.isOpen())) return noError;
  CreateResourceFileFromSpec(spec, creator, movieFileType, script);
  const ErrorCode error = LastResourceError();
  return error == fileExistsError ? noError : error;
}

// If a later step fails, the new movie stays in out, and createFile disposes of it.
ErrorCode newMovieFor(const FileSpec* spec, std::uint32_t flags, Movie* out) {
  const FreshErrorWord errors;
  if (*out = MovieNew(flags); !*out) return movieErrorWord();
  OwnedHandle locator;
  if (const ErrorCode error = MakeFileLocator(spec, locator.place(), false)) return error;
  return MovieSetDefaultDataRef(*out, locator, fileReferenceType);
}

/// Whether a film that is still to be saved has samples there. It may not have the file open.
bool isNeededByChangedMovie(const FileSpec& file) {
  OwnedHandle locator;
  if (!movieGlobals() || fileLength(file) < 0 || MakeFileLocator(&file, locator.place(), false))
    return false;
  return std::ranges::any_of(movieGlobals()->movies, [&](const MovieTableEntry& each) {
    const MovieRecord& movie = **each.movie;
    return movie.changeCount > 0 && holdsSamplesOf(movie, locator, fileReferenceType);
  });
}

ErrorCode createFile(const FileSpec* spec, FourCharacterCode creator, std::int16_t script,
                     std::uint32_t flags, FileReference* file, Movie* out) {
  giveOut(file, 0);
  giveOut(out, nullptr);
  // Whoever wants no new movie is about to save an open one there.
  constexpr std::uint32_t forOpenMovie = createDeletingFirst | createWithoutMovie;
  // This must come before createForks, which would delete the samples that the changed movie still
  // needs.
  if (spec && file && (flags & forOpenMovie) == forOpenMovie && isNeededByChangedMovie(*spec))
    return fileInUseError;
  ErrorCode error = createForks(spec, creator, script, flags);
  if (!error && out && !(flags & createWithoutMovie)) error = newMovieFor(spec, flags, out);
  if (!error && file && !(flags & createWithoutOpening))
    error = openFile(spec, file, FilePermission::readWrite);
  if (error && out && *out) MovieDispose(std::exchange(*out, nullptr));
  return error;
}

// The value goes in as it lies in memory, in host order. A handle of fewer than 4 bytes is
// returned without it, and a failed allocation as null.
template <const auto& Allocate>
Handle newHandleBeginningWith(std::int32_t size, std::uint32_t first) {
  const Handle handle = Allocate(size);
  if (handle && size >= std::int32_t{sizeof first}) std::memcpy(*handle, &first, sizeof first);
  return handle;
}

// closeFile serves both closing calls, so a reference from any of the opening calls can go to
// either.
constexpr Implementation operations[] = {
    reported<MovieFileCreate, createFile>(),
    reported<MovieFileOpen, openFile>(),
    reported<MovieFileClose, closeFile>(),
    reported<MovieFileDelete, deleteFile>(),
    implements<DeleteFile, deleteFile>(),
    reported<OpenMovieFileRecord, openLocated<ForkKind::data>>(),
    reported<OpenMovieFileResourceRecord, openLocated<ForkKind::resource>>(),
    reported<CloseMovieFileRecord, closeFile>(),
    reported<MovieFileEntryNew, newEntry>(),
    reported<MovieFileEntryFind, findEntry>(),
    reported<MovieFileEntryFindByRef, findEntryByReference>(),
    reported<MovieFileEntryRemove, removeEntry>(),
    implements<OpenMovieFileCloseGuard, guardClose>(),
    implements<FileIsOpenForWriting, isOpenForWriting>(),
    implements<FileRefIsDataFork, isDataFork>(),
    implements<FileRefIsWritable, isWritable>(),
    implements<FileSpecsEqual, specsEqual>(),
    implements<NewUnclearedHandleWithFirstLong, newHandleBeginningWith<AllocateHandle>>(),
    implements<NewHandleWithFirstLong, newHandleBeginningWith<AllocateClearedHandle>>(),
};
const OperationList openFileOperations{operations};

}  // namespace

// Forks that nobody uses are not asked about, so an entry with nothing open counts as there. If
// one open fork has lost its file, findEntry passes the entry over, and openShared makes another
// for the same path.
bool MovieFileEntry::isStillThere() const {
  return std::ranges::all_of(
      std::array{data.reading, data.writing, resources.reading, resources.writing},
      [](const SharedOpen& open) { return open.uses == 0 || isForkStillThere(open.file); });
}

// Call this with the mutex held, or another thread may remove the entry while it is in use.
MovieFileEntry* OpenMovieFiles::find(FileReference file) {
  for (MovieFileEntry& entry : entries)
    if (entry.data.has(file) || entry.resources.has(file)) return &entry;
  return nullptr;
}

// Waiting samples are held in the entry and would go with it, so they are written out before the
// client's entries are removed.
void forgetMovieFiles(const MovieClient& client) {
  const std::lock_guard lock(openMovieFiles.mutex);
  for (MovieFileEntry& entry : openMovieFiles.entries)
    if (entry.client == &client) writeOutWaiting(entry);
  openMovieFiles.entries.remove_if([&](const auto& entry) { return entry.client == &client; });
}

ErrorCode openMovieDataFork(const FileSpec& spec, FilePermission permission, FileReference* out) {
  return openShared(spec, ForkKind::data, permission, out);
}

}  // namespace lumenfold
