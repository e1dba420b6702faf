/*
 * Keeps a movie's default reference in step with the file it names, makes and resolves locators,
 * and picks data handlers. A movie holds its default reference, the type and a mark of the file
 * together; the mark is compared with what lies at the path now to tell the same file from a
 * replaced one. When the file was renamed, the media's references are adjusted first, while the
 * old default reference still stands; then the default is replaced and all references are resolved
 * again.
 */
#include "movie/files/data_references.h"

#include <lumenfold/data_handlers.h>
#include <lumenfold/file_locators.h>
#include <lumenfold/image_descriptions.h>
#include <lumenfold/media_handlers.h>
#include <lumenfold/movie_clients.h>
#include <lumenfold/movie_files.h>

#include "components/answers.h"
#include "components/searching.h"
#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "frame/text.h"
#include "movie/core/error_reports.h"
#include "movie/core/record_operations.h"
#include "movie/exchange/output_files.h"
#include "movie/files/lost_files.h"
#include "storage/files/fork_conventions.h"
#include "storage/files/locator_record.h"

namespace lumenfold {
namespace {

// ---- A movie's default reference ---------------------------------------------------------------

ErrorCode setDefault(Movie movie, Handle reference, FourCharacterCode type) {
  if (!movie) return invalidMovieError;
  if (!reference) return parameterError;
  Handle copy;
  // The copy is made before the old handle goes. The movie is thus unchanged when memory runs out,
  // and its own reference may be passed in.
  if (const ErrorCode error = newHandleWith(bytesOf(reference), &copy)) return error;
  replaceHandle((*movie)->defaultDataReference, copy);
  (*movie)->defaultDataReferenceType = type;
  (*movie)->defaultFile.reset();
  // The mark was reset just before because noteDefaultFile keeps the old one when it finds no
  // file.
  noteDefaultFile(**movie);
  return noError;
}

// Both results are cleared first, so a missing movie gives no handle and type 0. The caller gets a
// copy of the reference, and may leave out the handle to learn only the type.
ErrorCode getDefault(Movie movie, Handle* out, FourCharacterCode* type) {
  giveOut(out, nullptr);
  giveOut(type, movie ? (*movie)->defaultDataReferenceType : 0);
  if (!movie) return invalidMovieError;
  const Handle reference = (*movie)->defaultDataReference;
  return out && reference ? newHandleWith(bytesOf(reference), out) : noError;
}

// ---- Locators ----------------------------------------------------------------------------------

ErrorCode makeLocator(const FileSpec* file, Handle* out, bool minimal) {
  if (!file || !out) return parameterError;
  // The path is made canonical in a copy; the caller's file stays as it was.
  FileSpec spec = *file;
  spec.setPath(canonicalPath(file->path()));
  if ((minimal ? NewFileLocatorFromSpec(&spec, out) : NewFileLocator(nullptr, &spec, out)) ==
      noError)
    return noError;
  // When no locator can be made from the file itself, one is made from the bare path as it was
  // given. Any failure of that is answered as fileNotFoundError.
  const std::string_view path = file->path();
  return NewFileLocatorFromPath(static_cast<std::int16_t>(path.size()), path.data(), 0, 0, out)
             ? fileNotFoundError
             : noError;
}

ErrorCode locatorOfOpenFile(FileReference file, Handle* out) {
  FileSpec spec;
  const ErrorCode error = FileRefToSpec(file, &spec);
  return error ? error : makeLocator(&spec, out, false);
}

// The third parameter, the options, has no effect.
ErrorCode resolve(Handle locator, const FileSpec* base, std::uint32_t, FileSpec* out,
                  std::uint8_t* changed) {
  return ResolveFileLocator(base, locator, out, changed);
}

ErrorCode resolveRelative(Handle locator, Handle baseLocator, std::uint32_t options, FileSpec* out,
                          std::uint8_t* changed, Word, Word) {
  FileSpec base;
  // A base that doesn't resolve is dropped, and the locator is then tried without one.
  const bool hasBase = baseLocator && resolve(baseLocator, nullptr, 0, &base, nullptr) == noError;
  return resolve(locator, hasBase ? &base : nullptr, options, out, changed);
}

/// The file layer knows no other kind of volume.
bool isLocal(std::int16_t) { return true; }

// ---- Handlers ----------------------------------------------------------------------------------

/// The share of the wanted abilities at which a handler is especially good, in percent.
int scoreOf(std::uint32_t offered, std::uint32_t wanted) {
  // If reading and writing are wanted and only readsWell is offered, two abilities are asked for
  // and one scores: 1 * 100 / 2 = 50. Streaming writes are judged by writesWell too. When none of
  // the three is wanted the score is 0.
  constexpr std::uint32_t readsWell = 0x02, writesWell = 0x10, streamsWrites = 0x40;
  constexpr std::pair<std::uint32_t, std::uint32_t> abilities[] = {
      {dataHandlerCanRead, readsWell},
      {dataHandlerCanWrite, writesWell},
      {streamsWrites, writesWell}};
  int asked = 0, points = 0;
  for (const auto& [ability, well] : abilities) {
    if (!(wanted & ability)) continue;
    ++asked;
    points += (offered & well) != 0;
  }
  return asked == 0 ? 0 : points * 100 / asked;
}

ComponentReference findHandler(Handle reference, FourCharacterCode type, std::uint32_t wanted) {
  if (!reference || type == 0 || wanted == 0) {
    // The result has no room for an error, so the reason is reported: a missing reference is told
    // apart from a type or abilities of 0.
    reportMovieError(reference ? parameterError : invalidDataReferenceError);
    return 0;
  }
  ComponentReference best = 0;
  // Starts below the lowest score, so that a handler that can do the work but is good at none of
  // it is still chosen.
  int bestScore = -1;
  for (const ComponentReference each : matchingComponents({dataHandlerType, type, 0, 0, 0})) {
    std::uint32_t offered = 0;
    if (DataHandlerCanUseDataRef(each, reference, &offered) != noError) continue;
    // Abilities come before the score: a handler that lacks one of those wanted is out. Among
    // equal scores the first one found stays.
    if ((offered & wanted) != wanted || scoreOf(offered, wanted) <= bestScore) continue;
    best = each;
    bestScore = scoreOf(offered, wanted);
  }
  return best;
}

void removeFromEmptyList(std::int16_t) {}

constexpr Implementation operations[] = {
    reported<MovieSetDefaultDataRef, setDefault>(),
    reported<MovieGetDefaultDataRef, getDefault>(),
    implements<MakeFileLocator, makeLocator>(),
    implements<FileRefToLocator, locatorOfOpenFile>(),
    implements<ResolveFileReference, resolve>(),
    implements<ResolveFileReferenceRelative, resolveRelative>(),
    implements<VolumeIsLocal, isLocal>(),
    implements<FindDataHandlerForReference, findHandler>(),
    implements<DataHandlerListRemoveRef, removeFromEmptyList>(),
};
const OperationList dataReferenceOperations{operations};

}  // namespace

bool belongsToItsHandler(Handle reference, FourCharacterCode type) {
  // Only the leading bytes, as many as a handle has, are looked at. Whatever follows them doesn't
  // matter, and an empty reference passes as well.
  const auto bytes = bytesOf(reference);
  return type == handleReferenceType &&
         std::ranges::all_of(bytes.first(std::min(bytes.size(), sizeof(Handle))),
                             [](std::uint8_t byte) { return byte == 0; });
}

ErrorCode openDataHandler(Handle reference, FourCharacterCode type, std::uint32_t abilities,
                          OwnedInstance* out) {
  const ComponentReference component = findHandler(reference, type, abilities);
  // The two errors differ: here no handler fits the reference and the abilities, below one was
  // found but couldn't be opened.
  if (!component) return noComponentError;
  *out = OwnedInstance(OpenComponentInstance(component));
  if (!*out) return noHandlerComponentError;
  withoutReports([&] { return DataHandlerSetDataRef(*out, reference); });
  return noError;
}

// References of other types, and those that don't resolve, give an empty path. Otherwise the path
// is canonical, so that it can be compared.
static std::string pathOf(Handle reference, FourCharacterCode type) {
  FileSpec file;
  if (type != fileReferenceType || ResolveFileReference(reference, nullptr, 0, &file, nullptr))
    return "";
  return canonicalPath(file.path());
}

std::string defaultPath(const MovieRecord& movie) {
  return pathOf(movie.defaultDataReference, movie.defaultDataReferenceType);
}

/// None either when the movie knows no file.
static std::optional<FileMark> presentFile(const MovieRecord& movie) {
  return movie.defaultFile ? markOfFile(defaultPath(movie)) : std::nullopt;
}

bool hasLostItsFile(const MovieRecord& movie) {
  const auto present = presentFile(movie);
  return present && !movie.defaultFile->isOf(*present);
}

bool hasItsFile(const MovieRecord& movie) {
  const auto present = presentFile(movie);
  return present && movie.defaultFile->isOf(*present);
}

bool leadsToItsFile(const MovieRecord& movie, Handle reference, FourCharacterCode type) {
  // The paths stored in the locators are compared, ignoring case. Nothing is resolved, so this
  // works even when the file is gone.
  return movie.defaultFile && type == fileReferenceType &&
         equalsIgnoringCase(storedPath(bytesOf(reference)),
                            storedPath(bytesOf(movie.defaultDataReference)));
}

/// Two windows of one film mostly know the same of its file. That is asked first, as it costs no
/// look at the disk.
bool isNewerVersion(const MovieRecord& source, const MovieRecord& other) {
  const Handle reference = source.defaultDataReference;
  const FourCharacterCode type = source.defaultDataReferenceType;
  // After the marks come the stored paths, then the files on disk, and last the walk over the
  // source's tracks.
  return source.defaultFile != other.defaultFile && leadsToItsFile(other, reference, type) &&
         hasLostItsFile(other) && hasItsFile(source) && holdsSamplesOf(source, reference, type);
}

void noteDefaultFile(MovieRecord& movie) {
  // A file that isn't found leaves the old mark in place, so that the movie still knows its file
  // when that turns up elsewhere.
  if (const auto present = markOfFile(defaultPath(movie))) movie.defaultFile = present;
}

void noteEndOfWriting(MovieRecord& movie) {
  const auto present = presentFile(movie);
  if (!present) return;
  // With the same identity the file is the movie's own, and its mark is renewed after the writing.
  // Otherwise another file has taken the place, and the length of -1, which no file has, keeps the
  // two from being matched by length.
  if (present->identity == movie.defaultFile->identity)
    movie.defaultFile = present;
  else
    movie.defaultFile->length = -1;
}

static bool wasRenamedTo(const MovieRecord& movie, std::string_view path) {
  const auto& known = movie.defaultFile;
  const auto here = known ? markOfFile(path) : std::nullopt;
  // What lies at the new path must match the mark, or nothing was renamed.
  if (!here || !known->isOf(*here)) return false;
  if (here->length == 0 && here->identity != known->identity) return false;  // all empty ones agree
  const auto there = presentFile(movie);
  // The old place is empty or holds something else, so the matching file at the new path is the
  // movie's own.
  if (!there || !known->isOf(*there)) return true;
  // A copy of it may lie there by now.
  return here->identity == known->identity && there->identity != known->identity;
}

/// Lets a reference lead from the film's new place to where the file lay from the old one, if it
/// was moved along.
static ErrorCode lookFrom(const FileSpec& now, const FileSpec& before, InstanceReference handler,
                          std::int16_t index) {
  // One is the reference that the media holds, the other the one that its data handler was given.
  OwnedHandle present, read;
  FourCharacterCode type = 0;
  std::uint32_t flags = 0;
  InstanceReference data = 0;
  MediaHandlerGetDataRef(handler, index, present.place(), &type, &flags);
  MediaHandlerGetDataHandler(handler, index, &data);
  if (type != fileReferenceType || flags & dataInMovieFile || !data ||
      DataHandlerGetDataRef(data, read.place()))
    return noError;
  FileSpec file;
  const auto record = readLocator(bytesOf(present));
  const bool hasLevels = record && record->levelsUp >= 0;
  // One that was never stored has only its path. Another starts from the old place, unless the film
  // was written elsewhere since its data handler got it.
  if (hasLevels ? HandlesEqual(present, read)
                : ResolveFileLocator(nullptr, present, &file, nullptr) == noError)
    return noError;
  // The place of the data is first written relative to the film's old place, then resolved from
  // the new one. With the data beside the film in both folders, this leads to the data in the new
  // folder. A failure at any step leaves the reference as it is.
  file = FileSpec(storedPath(bytesOf(read)));
  if (UpdateFileLocator(&before, &file, read, nullptr) ||
      ResolveFileLocator(&now, read, &file, nullptr) ||
      UpdateFileLocator(&now, &file, read, nullptr))
    return noError;
  FileSpec stays;  // what leads there already is read on, though another file may lie there by now
  if (hasLevels && ResolveFileLocator(&now, present, &stays, nullptr) == noError &&
      stays.path() == file.path())
    return noError;
  return errorOf(MediaHandlerSetDataRef(handler, index, read, type));
}

void followDefaultFile(MovieRecord& movie, Handle reference, FourCharacterCode type) {
  const FileSpec now(pathOf(reference, type));
  if (!wasRenamedTo(movie, now.path())) return;
  // Taken now, as MovieSetDefaultDataRef below replaces the old reference.
  const FileSpec before(storedPath(bytesOf(movie.defaultDataReference)));
  const bool isGone = defaultPath(movie).empty();
  for (const Track track : movie.allTracks) {
    const InstanceReference handler = (*track)->handler();
    if (!handler) continue;
    // The references are made relative to the old default reference, so this has to come before
    // that is replaced.
    withoutReports([&] {
      return MediaHandlerMakeDataRefsRelative(handler, type, movie.defaultDataReference);
    });
    std::int16_t references = 0;
    if (isGone) MediaHandlerCountDataRefs(handler, &references);  // nothing was made relative to it
    for (std::int16_t index = 1; index <= references; ++index)
      withoutReports([&] { return lookFrom(now, before, handler, index); });
  }
  // Has to be known before the default is set, since that replaces the mark it is compared with.
  const bool holdsMovie = movie.stored && movie.stored->file == movie.defaultFile->identity;
  if (MovieSetDefaultDataRef(movie.self, reference, type)) return;
  if (holdsMovie && movie.defaultFile) {  // on another disk it has another identity
    movie.stored->path = platform::pathBehindLinks(defaultPath(movie));
    movie.stored->file = movie.defaultFile->identity;
  }
  // Runs without questions to the user, and what it finds is not passed on.
  Resolution resolution;
  resolveDataReferences(movie, newMovieWithoutAsking, &resolution);
}

bool readsOlderFile(InstanceReference mediaHandler, const MovieRecord& movie) {
  std::uint8_t reads = false;
  // A handler that doesn't know the request leaves the answer at false. The disk is looked at only
  // after a yes.
  if (movie.defaultFile) MediaHandlerReadsOlderFile(mediaHandler, movie.self, &reads);
  return reads && hasItsFile(movie);
}

FourCharacterCode extensionTypeOf(InstanceReference dataHandler) {
  CountedString name;
  FourCharacterCode type = 0;
  // Without a name the type stays 0, and the failure isn't reported as a movie error.
  if (withoutReports([&] { return DataHandlerGetFileName(dataHandler, name); }) == noError)
    FileTypeFromExtension(name, 0, &type);
  return type;
}

}  // namespace lumenfold
