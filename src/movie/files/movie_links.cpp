// A link between the movies of two files is an 'alis' resource in each: a file locator of the other
// file, whose user type is 'fore' at one end and 'back' at the other, and behind it 'moov' (4), the
// movie's id (2) and zero (2) in host order. The library only removes links.

#include <lumenfold/movie_clients.h>

#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "movie/core/error_reports.h"
#include "movie/files/open_files.h"
#include "storage/files/fork_conventions.h"
#include "storage/files/locator_record.h"
#include "storage/resources/resource_files.h"

namespace lumenfold {
namespace {

constexpr FourCharacterCode linkResource = "alis"_4cc, forward = "fore"_4cc, backward = "back"_4cc;

struct LinkTail {
  FourCharacterCode type;
  std::int16_t movieId, zero;
};

struct Link {
  OwnedHandle locator;
  std::int16_t movieId;
};

std::optional<Link> linkIn(Handle resource, FourCharacterCode direction) {
  const auto bytes = bytesOf(resource);
  const auto record = readLocator(bytes);
  LinkTail tail;
  if (!record || record->userType != direction || bytes.size() < record->size + sizeof tail)
    return std::nullopt;
  std::memcpy(&tail, &bytes[record->size], sizeof tail);
  Link link = {{}, tail.movieId};
  if (tail.type != movieResourceType ||
      newHandleWith(bytes.first(record->size), link.locator.place()) != noError)
    return std::nullopt;
  return link;
}

/// Removes the links that a test picks, and hands them out.
template <typename Test>
ErrorCode takeLinks(FileReference file, FourCharacterCode direction, Test picks,
                    std::vector<Link>* taken) {
  const ResourceSettingsScope before;
  SelectResourceFile(file);
  if (const ErrorCode error = LastResourceError()) return error;
  SetResourceLoadFlag(true);
  for (std::int16_t index = CountResourcesOfTypeInCurrentFile(linkResource); index > 0; --index) {
    const Handle resource = LoadIndexedResourceInCurrentFile(linkResource, index);
    auto link = linkIn(resource, direction);
    if (!link || !picks(*link)) continue;
    RemoveResourceFromFile(resource);
    if (const ErrorCode error = LastResourceError()) return error;
    DestroyHandle(resource);
    taken->push_back(std::move(*link));
  }
  UpdateResourceFile(file);
  return LastResourceError();
}

ErrorCode removeOtherEnd(const Link& link, FourCharacterCode direction, const FileSpec& origin) {
  const ResourceSettingsScope before;
  OwnedMovieFile other;
  if (const ErrorCode error =
          OpenMovieFileResourceRecord(link.locator, FilePermission::readWrite, other.place(), 0))
    return error;
  const auto leadsBack = [&](const Link& each) {
    FileSpec target;
    return each.movieId == link.movieId &&
           ResolveFileReference(each.locator, nullptr, 0, &target, nullptr) == noError &&
           canonicalPath(target.path()) == origin.path();
  };
  std::vector<Link> taken;
  return takeLinks(other, direction == forward ? backward : forward, leadsBack, &taken);
}

ErrorCode removeLinks(FileReference file, FourCharacterCode direction, std::int16_t movieId) {
  FileSpec spec;
  if (const ErrorCode error = FileRefToSpec(file, &spec)) return error;
  std::vector<Link> taken;
  const ErrorCode error = takeLinks(
      file, direction, [&](const Link& link) { return movieId == 0 || link.movieId == movieId; },
      &taken);
  for (const Link& link : taken)  // a file that is gone has no link left
    withoutReports([&] { return removeOtherEnd(link, direction, spec); });
  return error;
}

ErrorCode removeForward(FileReference file, std::int16_t id) {
  return removeLinks(file, forward, id);
}
ErrorCode removeBackward(FileReference file) { return removeLinks(file, backward, 0); }

constexpr Implementation operations[] = {
    reported<ResourceFileRemoveForwardMovieLinks, removeForward>(),
    reported<ResourceFileRemoveBackwardMovieLinks, removeBackward>(),
};
const OperationList movieLinkOperations{operations};

}  // namespace
}  // namespace lumenfold
