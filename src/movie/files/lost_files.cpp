/*
 * Brings the data references of a movie's media up to date, and asks the user for files that can't
 * be found. Resolver goes through the references of all tracks: those into the movie's own file
 * get its default reference, the others are searched for. Each search is remembered by type and
 * contents, and its outcome is applied to every equal reference. A lost reference is marked and
 * kept, so the walk goes on unless the user gives up or a real failure occurs.
 */
#include "movie/files/lost_files.h"

#include <lumenfold/data_handlers.h>
#include <lumenfold/devices.h>
#include <lumenfold/media_handlers.h>

#include <map>

#include "components/answers.h"
#include "drawing/ports/devices.h"
#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "movie/core/error_reports.h"
#include "movie/core/record_operations.h"
#include "storage/files/locator_record.h"

namespace lumenfold {
namespace {

using Bytes = std::vector<std::uint8_t>;

Bytes copyOf(Handle handle) {
  const auto bytes = bytesOf(handle);
  return {bytes.begin(), bytes.end()};
}

// ---- One file ----------------------------------------------------------------------------------

LostFile describe(Handle locator) {
  // A path of "*:Disk:Folder:Clip" gives the name "Clip" and, once the "*:" is dropped, the first
  // part "Disk". A path without a colon serves as both. An unreadable locator gives an empty
  // description.
  const auto record = readLocator(bytesOf(locator));
  if (!record) return {};
  std::string_view path = record->path;
  const std::string name(path.substr(path.rfind(':') + 1));
  if (path.starts_with("*:")) path.remove_prefix(2);
  return {name, std::string(path.substr(0, path.find(':')))};
}

/// What follows the record, such as a resource's type and id, stays.
ErrorCode pointAt(Handle locator, const FileSpec& file) {
  OwnedHandle found;
  if (const ErrorCode error = MakeFileLocator(&file, found.place(), false)) return error;
  // If the old record takes 100 bytes of a handle of 110, those 100 are replaced and the last 10
  // stay. When no record can be read, the whole contents are replaced.
  const auto old = readLocator(bytesOf(locator));
  return spliceHandle(locator, 0, old ? old->size : bytesOf(locator).size(), bytesOf(found));
}

ErrorCode resolveOrAsk(Handle locator, Handle base, std::uint32_t flags, std::uint8_t* changed,
                       Media media, std::int16_t) {
  FileSpec file;
  ErrorCode error = ResolveFileReferenceRelative(locator, base, 0, &file, changed, 0, 0);
  // From here on the file is lost and there is a locator to correct and a way to ask.
  if (!error || !locator || !askForLostFile) return error;
  if (flags & (newMovieWithoutResolving | newMovieWithoutAsking)) return error;
  if (media && movieOf(**media).stopAskingForLostFiles) return error;

  const CurrentDeviceScope screen(GetMainScreenDevice());
  error = askForLostFile(describe(locator), &file);
  // Remembered in the movie, so that giving up once spares the user the question for each further
  // file.
  if (error == cancelledError && media) movieOf(**media).stopAskingForLostFiles = true;
  if (!error) error = pointAt(locator, file);
  // The locator was rewritten exactly when there is no error by now.
  giveOut(changed, !error);
  return error;
}

// ---- All references of a movie -----------------------------------------------------------------

class Resolver {
 public:
  Resolver(MovieRecord& movie, std::uint32_t flags, Resolution* result)
      : movie_(movie), flags_(flags), result_(*result) {}

  ErrorCode resolveAll() {
    for (const Track track : movie_.allTracks) {
      std::int16_t count = 0;
      if (const InstanceReference handler = (*track)->handler())
        MediaHandlerCountDataRefs(handler, &count);
      // The index is wider than 16 bits, as it must be able to pass a count of 32767 for the loop
      // to end.
      for (int index = 1; index <= count; ++index)
        if (const ErrorCode error = resolve(**(*track)->media, static_cast<std::int16_t>(index)))
          return error;
    }
    const bool mayLack = flags_ & newMovieWithoutResolving;
    // Losing some references is no error: with one of three lost the answer is noError, and the
    // loss shows only in the result. It fails when there were losses and nothing at all was
    // usable, unless the caller allowed for that.
    return anyLost_ && !anyUsable_ && !mayLack ? unresolvedDataReferenceError : noError;
  }

 private:
  struct Reference {
    MediaRecord& media;
    std::int16_t index;
    OwnedHandle handle = {};
    FourCharacterCode type = 0;
    std::uint32_t attributes = 0;
  };

  /// How it went with a reference, for those that equal it: the user is asked once for each file.
  struct Outcome {
    ErrorCode error;
    Bytes resolved;
  };

  ErrorCode resolve(MediaRecord& media, std::int16_t index) {
    Reference reference = {media, index};
    if (const ErrorCode error =
            errorOf(MediaHandlerGetDataRef(media.handler, index, reference.handle.place(),
                                           &reference.type, &reference.attributes)))
      return error;
    // Comes before the flags are looked at, so the movie's own file is set even when nothing is to
    // be resolved.
    if (movie_.defaultDataReference && reference.attributes & dataInMovieFile)
      return useMovieFile(reference);
    if (flags_ & newMovieWithoutResolving) return noError;
    // A file already marked as lost isn't searched for again. It counts as lost, but isn't entered
    // as the first loss.
    if (isFile(reference) && reference.attributes & dataNotResolved) {
      anyLost_ = true;
      return noError;
    }

    // Copied before the search, which changes the handle in place. The copy is also what apply
    // compares with to see whether anything changed.
    const std::pair key(reference.type, copyOf(reference.handle));
    auto known = outcomes_.find(key);
    if (known == outcomes_.end()) {
      const ErrorCode error = search(reference);
      known = outcomes_.emplace(key, Outcome{error, copyOf(reference.handle)}).first;
    }
    return apply(reference, known->second, key.second);
  }

  static bool isFile(const Reference& reference) {
    return reference.type == fileReferenceType || reference.type == resourceReferenceType;
  }

  ErrorCode useMovieFile(const Reference& reference) {
    anyUsable_ = true;
    const Bytes stored = copyOf(reference.handle);
    if (stored != copyOf(movie_.defaultDataReference)) {
      if (const ErrorCode error =
              replace(reference, movie_.defaultDataReference, movie_.defaultDataReferenceType))
        return error;
      result_.changed |= !stored.empty();  // as a rule nothing is stored of the movie's own file
    }
    // The movie's file is at hand, so an old mark of being lost is taken off.
    MediaHandlerSetDataRefFlags(reference.media.handler, reference.index,
                                reference.attributes & ~dataNotResolved);
    return noError;
  }

  /// A reference that no handler takes is kept for one that comes later.
  static ErrorCode replace(const Reference& reference, Handle handle, FourCharacterCode type) {
    // Running out of memory is the one failure that is passed on.
    const std::int32_t answer =
        MediaHandlerSetDataRef(reference.media.handler, reference.index, handle, type);
    return errorOf(answer) == memoryFullError ? memoryFullError : noError;
  }

  /// Brings the reference's handle up to date.
  ErrorCode search(const Reference& reference) {
    std::uint8_t changed = 0;
    if (isFile(reference)) {
      // A default reference of another type can't serve as the place from which a locator is
      // resolved.
      const bool isBaseFile = movie_.defaultDataReferenceType == fileReferenceType;
      return resolveOrAsk(reference.handle, isBaseFile ? movie_.defaultDataReference : nullptr,
                          flags_, &changed, reference.media.self, reference.index);
    }
    InstanceReference handler = 0;
    MediaHandlerGetDataHandler(reference.media.handler, reference.index, &handler);
    // Without a data handler nobody can check the reference, so it is kept as it is and counts as
    // usable.
    if (!handler) return noError;
    const std::int32_t answer = DataHandlerResolveDataRef(handler, reference.handle, &changed,
                                                          flags_ & newMovieWithoutAsking);
    // A handler that doesn't know the request leaves the reference valid as well.
    return isUnanswered(answer) ? noError : errorOf(answer);
  }

  ErrorCode apply(const Reference& reference, const Outcome& outcome, const Bytes& stored) {
    const InstanceReference handler = reference.media.handler;
    // Ends the whole walk. A cancellation without the movie's mark to stop asking is treated as a
    // loss like any other.
    if (outcome.error == cancelledError && movie_.stopAskingForLostFiles) return cancelledError;
    if (outcome.error) {
      anyLost_ = true;
      if (!result_.firstLoss)
        result_.firstLoss =
            outcome.error == cancelledError ? cancelledError : unresolvedDataReferenceError;
      MediaHandlerSetDataRefFlags(handler, reference.index, reference.attributes | dataNotResolved);
      return noError;
    }
    anyUsable_ = true;
    // The bytes decide, not the changed flag that the search was given.
    if (outcome.resolved == stored) return noError;
    result_.changed = true;
    // An equal reference met later was never searched for itself, so its handle still has the old
    // contents.
    if (const ErrorCode error = setHandleContents(reference.handle, outcome.resolved)) return error;
    return replace(reference, reference.handle, reference.type);
  }

  MovieRecord& movie_;
  const std::uint32_t flags_;
  Resolution& result_;
  // The type is part of the key, as equal bytes under another type are another reference. The
  // outcomes last for one pass over the movie.
  std::map<std::pair<FourCharacterCode, Bytes>, Outcome> outcomes_;
  bool anyUsable_ = false, anyLost_ = false;
};

constexpr Implementation operations[] = {
    implements<ResolveFileReferenceInteractively, resolveOrAsk>(),
};
const OperationList lostFileOperations{operations};

}  // namespace

// The result must not be null, as Resolver binds a reference to it at once.
ErrorCode resolveDataReferences(MovieRecord& movie, std::uint32_t newMovieFlags, Resolution* out) {
  return withoutReports([&] { return Resolver(movie, newMovieFlags, out).resolveAll(); });
}

}  // namespace lumenfold
