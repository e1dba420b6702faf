/*
 * Tells whether a movie's media draw on the data that a reference names, and what state a file is
 * in that is about to be written. References are compared by the files to which they lead, and by
 * the media handler when either leads to none. Both questions about samples share one walk over
 * the tracks and differ only in the condition that a matching reference must meet.
 */
#include "movie/exchange/output_files.h"

#include <lumenfold/data_handlers.h>
#include <lumenfold/media_handlers.h>

#include "frame/owned_handle.h"
#include "movie/core/error_reports.h"
#include "movie/core/records.h"
#include "platform/system/files.h"
#include "storage/files/fork_conventions.h"

namespace lumenfold {
namespace {

/// The file of a reference that is, or begins with, a locator, or that is an address.
std::optional<FileSpec> fileOf(Handle reference, FourCharacterCode type) {
  FileSpec file;
  if (type == fileReferenceType || type == resourceReferenceType)
    if (ResolveFileReference(reference, nullptr, 0, &file, nullptr) == noError) return file;
  // A file reference that didn't resolve ends here too, since its type is not that of an address.
  if (type != urlReferenceType) return std::nullopt;
  const OwnedInstance handler(OpenFirstMatchingInstance(dataHandlerType, type));
  // The handler needs the reference before it can open the data. An error at any of the three
  // steps means that no file is known.
  if (DataHandlerSetDataRef(handler, reference) || DataHandlerOpenForRead(handler) ||
      DataHandlerGetFileName(handler, file.name))
    return std::nullopt;
  return file;
}

}  // namespace

bool refersTo(InstanceReference handler, std::int16_t index, Handle reference,
              FourCharacterCode type) {
  OwnedHandle own;
  FourCharacterCode ownType = 0;
  MediaHandlerGetDataRef(handler, index, own.place(), &ownType, nullptr);
  const auto a = fileOf(own, ownType), b = fileOf(reference, type);
  // By their paths, a locator and an address of the same file are found equal, though their bytes
  // differ.
  if (a && b) return isSameFile(a->path(), b->path());
  // Starts at 0, so a handler that gives no answer counts as no match.
  std::uint8_t equal = 0;
  MediaHandlerCompareDataRef(handler, index, reference, type, &equal);
  return equal;
}

/// Whether the condition holds for one of the references, of media with samples, to the same data.
template <typename Condition>
static bool anyReferenceTo(const MovieRecord& movie, Handle reference, FourCharacterCode type,
                           Condition condition) {
  return withoutReports([&] {
    for (const Track track : movie.tracks) {
      const InstanceReference handler = (*track)->handler();
      std::int16_t count = 0;
      std::int32_t samples = 0;
      // Media without samples keep a count of 0 and are passed over. If the samples can't be
      // counted, the references are looked at all the same.
      if (handler && (MediaHandlerCountSamples(handler, &samples) || samples > 0))
        MediaHandlerCountDataRefs(handler, &count);
      for (std::int16_t index = 1; index <= count; ++index)
        if (refersTo(handler, index, reference, type) && condition(handler, index)) return true;
    }
    return false;
  });
}

bool holdsSamplesOf(const MovieRecord& movie, Handle reference, FourCharacterCode type) {
  return anyReferenceTo(movie, reference, type, [](auto, auto) { return true; });
}

bool lacksSamplesOf(const MovieRecord& movie, Handle reference, FourCharacterCode type) {
  return anyReferenceTo(movie, reference, type, [](InstanceReference handler, std::int16_t index) {
    InstanceReference data = 0;
    return MediaHandlerGetDataHandler(handler, index, &data) || DataHandlerOpenForRead(data);
  });
}

std::int64_t fileLength(const FileSpec& file) {
  const auto attributes = platform::GetFileAttributesExA(file.path());
  return attributes ? attributes->size : -1;
}

// Only a file that isn't found counts as new. Another error gives false, as something may lie
// there.
bool isMadeAnew(const FileSpec& file, std::uint32_t creationFlags) {
  FileInformation information;
  return creationFlags & createDeletingFirst ||
         GetFileSpecTypeInfo(&file, &information) == fileNotFoundError;
}

}  // namespace lumenfold
