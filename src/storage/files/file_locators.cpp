/*
 * Makes, updates and resolves records that find a file again after it or its base has moved. Paths
 * are brought into colon form and written into a handle as a record; matching reads the record
 * back, tries places relative to the base and then the stored path. Resolving is a match followed
 * by an update when the file turned up elsewhere. The table at the end ties these functions to the
 * public calls.
 */
#include <lumenfold/file_locators.h>

#include <algorithm>

#include "frame/memory.h"
#include "frame/operations.h"
#include "platform/system/files.h"
#include "storage/files/fork_conventions.h"
#include "storage/files/locator_record.h"

namespace lumenfold {
namespace {

/// Paths of this machine's own form get their Windows form first.
std::string colonPathOf(std::string_view path) {
  // A '/' without any '\' marks a host path; "C:\a/b" has both and goes to colonPath as it is.
  const bool isHostPath = path.find('/') != path.npos && path.find('\\') == path.npos;
  return isHostPath ? colonPath(canonicalPath(path)) : colonPath(path);
}

std::string colonPathOf(const FileSpec* spec) { return spec ? colonPathOf(spec->path()) : ""; }

/// A base that is a link has two places: its own, and that of the file.
std::string colonPathBehind(const FileSpec* base) {
  return base ? colonPathOf(platform::fileBehindLink(base->path())) : "";
}

/// What lies nearer to the file than to the link is moved with the file.
std::string baseFor(const std::string& target, const FileSpec* base) {
  // Counts the leading characters each place shares with the target: for "Disk:work:a", a file at
  // "Disk:work:b" scores 10 and a link at "Disk:home:b" 5, so the file wins. A tie goes to the
  // link, and without a base both are empty.
  const std::string link = colonPathOf(base), file = colonPathBehind(base);
  const auto shared = [&](const std::string& place) {
    return std::ranges::mismatch(place, target).in1 - place.begin();
  };
  return shared(file) > shared(link) ? file : link;
}

ErrorCode newHandle(std::span<const std::uint8_t> record, Handle* out) {
  *out = nullptr;
  return NewHandleFromBytes(record.data(), out, static_cast<std::int32_t>(record.size()));
}

ErrorCode newFromFullPath(const std::string& path, std::int32_t directory, Handle* out) {
  if (!out) return parameterError;
  *out = nullptr;
  // Without a base the path must be a full one: a leading ':' or no ':' at all is refused.
  if (path.empty() || path[0] == ':' || path.find(':') == path.npos || path.size() > longestPath)
    return parameterError;
  return newHandle(writeLocator("", path, 0, directory), out);
}

ErrorCode newLocator(const FileSpec* base, const FileSpec* target, Handle* out) {
  if (!out) return parameterError;
  *out = nullptr;
  if (!target || target->path().empty()) return parameterError;
  const std::string path = colonPathOf(target);
  // The 0 is the user type, which updateLocator carries over from the old record.
  return newHandle(writeLocator(baseFor(path, base), path, 0, target->directory), out);
}

ErrorCode newFromSpec(const FileSpec* target, Handle* out) {
  return target ? newFromFullPath(colonPathOf(target), target->directory, out) : parameterError;
}

// The path comes with its length and needs no terminating zero.
ErrorCode newFromPath(std::int16_t length, const char* path, Word, Word, Handle* out) {
  if (length < 1 || !path) return parameterError;
  return newFromFullPath(colonPathOf({path, static_cast<std::size_t>(length)}), 0, out);
}

ErrorCode updateLocator(const FileSpec* base, const FileSpec* target, Handle locator,
                        std::uint8_t* changed) {
  if (changed) *changed = 0;
  const auto old = readLocator(bytesOf(locator));
  if (!old || !target || target->path().empty()) return parameterError;
  const std::string path = colonPathOf(target);
  auto record = writeLocator(baseFor(path, base), path, old->userType, target->directory);
  const auto bytes = bytesOf(locator);
  // The handle may be longer than its record: with a record of 100 bytes in a handle of 120, the
  // last 20 belong to the client. They are copied behind the new record before the handle is
  // overwritten.
  const auto clientsOwn = bytes.subspan(old->size);
  record.insert(record.end(), clientsOwn.begin(), clientsOwn.end());
  // An equal record is not written, and changed stays 0.
  if (std::ranges::equal(record, bytes)) return noError;
  const ErrorCode error =
      SetHandleBytes(record.data(), locator, static_cast<std::int32_t>(record.size()));
  if (error == noError && changed) *changed = 1;
  return error;
}

/// Makes the FileSpec when a file or folder is there.
bool isThere(const std::string& path, FileSpec* out) {
  const std::string windowsPath = windowsPathOfColonPath(path);
  if (path.empty() || windowsPath.size() > longestPath ||
      !platform::GetFileAttributesExA(windowsPath))
    return false;
  *out = FileSpec(windowsPath);
  return true;
}

ErrorCode matchLocator(const FileSpec* base, std::int32_t rules, Handle locator,
                       std::int16_t* count, FileSpec* out, std::uint8_t* needsUpdate, void*,
                       void*) {
  constexpr std::int32_t allRules = matchStoredPath | matchFromVolume | matchRelativeToBase;
  if (needsUpdate) *needsUpdate = 0;
  // On entry count is the room for answers, on return the number found, at most 1. The rules are
  // only tested here; the search below depends on whether there is a base.
  if (!out || !count || *count < 1 || !(rules & allRules) ||
      (rules == matchRelativeToBase && !base))
    return parameterError;
  const auto record = readLocator(bytesOf(locator));
  if (!record) return parameterError;
  *count = 1;
  if (base) {
    const std::string file = colonPathBehind(base);
    std::string paths[] = {relativeTarget(*record, colonPathOf(base)),
                           file.empty() ? "" : relativeTarget(*record, file)};
    // In one of the two may lie a namesake: the folders around the target tell.
    const auto alike = [&](const std::string& path) {
      // Counts equal characters from the end. For a stored "Disk:a:art:x", "Disk:b:art:x" scores 6
      // and "Disk:c:old:x" 2, so the first is tried first. On a tie the place relative to the link
      // stays in front.
      return std::mismatch(path.rbegin(), path.rend(), record->path.rbegin(), record->path.rend())
                 .first -
             path.rbegin();
    };
    if (alike(paths[1]) > alike(paths[0])) std::swap(paths[0], paths[1]);
    for (const std::string& path : paths) {
      if (!isThere(path, out)) continue;
      // Found through the base but not where the record says: the stored path is out of date.
      if (needsUpdate) *needsUpdate = path != record->path;
      return noError;
    }
  }
  // The stored path comes last, so a file that moved along with its base is preferred to one left
  // at the old place.
  if (isThere(record->path, out)) return noError;
  *count = 0;
  return fileNotFoundError;
}

ErrorCode resolveLocator(const FileSpec* base, Handle locator, FileSpec* out,
                         std::uint8_t* changed) {
  std::int16_t count = 1;
  std::uint8_t needsUpdate = 0;
  if (changed) *changed = 0;
  // matchLocator refuses the relative rule alone when there is no base, hence the choice.
  const ErrorCode error = matchLocator(base, base ? matchRelativeToBase : matchStoredPath, locator,
                                       &count, out, &needsUpdate, nullptr, nullptr);
  if (error != noError || !needsUpdate) return error;
  if (changed) *changed = 1;
  // Reached only with a base, since needsUpdate stays 0 without one. If the update fails, its
  // error is returned although out already names the file.
  return updateLocator(base, out, locator, nullptr);
}

ErrorCode locatorInfo(Handle locator, std::int16_t index, CountedText out) {
  constexpr std::size_t longestAnswer = 63;
  const auto record = readLocator(bytesOf(locator));
  if (!record || !out) return parameterError;
  const std::string text = index == 0 ? windowsPathOfColonPath(record->path) : "?";
  // A longer path is refused rather than cut, as a shortened path would name something else.
  if (text.size() > longestAnswer) return badFileNameError;
  storeCounted(out, text);
  return noError;
}

ErrorCode nothing6(Word, Word, Word, Word) { return noError; }
ErrorCode nothing7(Word, Word, Word, Word, Word) { return noError; }

constexpr Implementation operations[] = {
    implements<NewFileLocator, newLocator>(),
    implements<NewFileLocatorFromSpec, newFromSpec>(),
    implements<NewFileLocatorFromPath, newFromPath>(),
    implements<ResolveFileLocator, resolveLocator>(),
    implements<GetFileLocatorInfo, locatorInfo>(),
    implements<FileLocatorNoOp6, nothing6>(),
    implements<FileLocatorNoOp7, nothing7>(),
    implements<UpdateFileLocator, updateLocator>(),
    implements<MatchFileLocator, matchLocator>(),
};
const OperationList fileLocatorOperations{operations};

}  // namespace
}  // namespace lumenfold
