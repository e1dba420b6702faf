/*
 * Tries a table of naming rules in turn to find the file that holds a data file's resource fork,
 * and the range of bytes the fork takes up in it. For each searched rule resourceForkPath makes a
 * path, a FileLook opens it, resourceRange picks the range and lookForFork checks the header.
 * findDataFork starts from the whole file and narrows the range if it meets a container or a
 * trailer. A FileLook remembers a failed read, so its error counts after the looking as well as
 * before.
 */
#include "storage/files/fork_conventions.h"

#include <algorithm>
#include <vector>

#include "frame/text.h"
#include "platform/system/files.h"
#include "storage/files/file_errors.h"
#include "storage/resources/resource_map.h"

namespace lumenfold {
namespace {

/// How a convention makes the fork's path out of the data file's.
enum class Naming { appended, extension, folder, same };

// The text goes behind the path for appended and extension, and between folder and name for
// folder. There, a slash at its end makes it a subfolder; without one it begins the file's name,
// as "%" makes %doc.txt of doc.txt.
struct Rule {
  ForkConvention convention;
  Naming naming;
  std::string_view text;
  bool searched = true;  // when a file's convention is looked for
};

/// In the order in which they are tried. The alternate stream of NTFS is missing from the search:
/// no file system here has one.
constexpr Rule rules[] = {
    {besideConvention, Naming::appended, ".#Res"},
    {".lfr"_4cc, Naming::extension, ".lfr"},
    {"NTFS"_4cc, Naming::appended, ":QXV_Resource", false},
    {trailerConvention, Naming::same, ""},
    {"rsrc"_4cc, Naming::folder, ".rsrc/"},
    {"cap "_4cc, Naming::folder, ".resource"},
    {".frk"_4cc, Naming::folder, "resource.frk/"},
    {percentConvention, Naming::folder, "%"},
    {containerConvention, Naming::same, ""},
    {"Ihfs"_4cc, Naming::folder, ".HSResource/"},
    {rawConvention, Naming::same, ""},
    {"#res"_4cc, Naming::appended, ".#res", false},
    {".LFR"_4cc, Naming::extension, ".LFR", false},
    {".FRK"_4cc, Naming::folder, "RESOURCE.FRK/", false},
};

constexpr std::int64_t rsrcFilesStart = 512;

/// An extension, to be replaced, has fewer than six characters.
std::string_view withoutExtension(std::string_view path) {
  // The dot must lie in the name and not in a folder's. report.pages loses its five letters and
  // becomes report; report.backup has six and stays whole.
  const std::size_t dot = path.rfind('.');
  const bool isExtension =
      dot != path.npos && dot >= folderOf(path).size() && path.size() - dot - 1 < 6;
  return isExtension ? path.substr(0, dot) : path;
}

/// A file opened to look at, and closed again.
class FileLook {
 public:
  explicit FileLook(std::string_view path)
      : file_(platform::CreateFileA(path, platform::FileAccess::read,
                                    platform::FileCreation::existing)) {
    if (file_ == platform::FileHandle::none) {
      error_ = lastSearchError();
    } else {
      size_ = platform::GetFileSize(file_);
      if (size_ < 0) error_ = inputOutputError;
    }
  }
  ~FileLook() {
    if (file_ != platform::FileHandle::none) platform::CloseHandle(file_);
  }
  FileLook(const FileLook&) = delete;

  /// Why not everything that was asked for could be seen.
  ErrorCode error() const { return error_; }
  std::int64_t size() const { return size_; }

  // Fewer bytes than asked for may come back, and none after a failure, which is noted in error_
  // instead; so error() has to be asked once the reading is done.
  std::vector<std::uint8_t> read(std::int64_t offset, std::size_t count) {
    std::vector<std::uint8_t> bytes(count);
    const std::int64_t moved = platform::ReadFile(file_, offset, bytes.data(), count);
    if (moved < 0) error_ = inputOutputError;
    bytes.resize(std::max<std::int64_t>(moved, 0));
    return bytes;
  }
  std::vector<std::uint8_t> head() { return read(0, containerWindow); }
  std::vector<std::uint8_t> tail() {
    const auto count = std::min<std::int64_t>(size_, containerWindow);
    return read(size_ - count, count);
  }

 private:
  platform::FileHandle file_;
  std::int64_t size_ = -1;
  ErrorCode error_ = noError;
};

ErrorCode resourceRange(FileLook& file, ForkConvention convention, ForkRange* out) {
  switch (convention) {
    case trailerConvention:
      return findTrailerFork(file.tail(), file.size(), resourceForkKind, out);
    case containerConvention:
    case percentConvention:
      return findContainerFork(file.head(), file.size(), resourceForkKind, out);
    // A file shorter than the start gives an empty range, not a negative one: 300 bytes give 512
    // to 512, 2000 bytes give 512 to 2000.
    case "rsrc"_4cc:
      *out = {rsrcFilesStart, std::max(file.size(), rsrcFilesStart)};
      return noError;
    default:
      *out = {0, file.size()};
      return noError;
  }
}

/// Whether a file holds a valid fork by a convention. An empty companion file is a new fork.
ErrorCode lookForFork(FileLook& file, const std::string& path, ForkConvention convention,
                      ForkPlace* out) {
  ForkRange range;
  if (const ErrorCode error = resourceRange(file, convention, &range)) return error;
  // A fork that isn't in a companion needs a valid header even if its file is empty.
  if (file.size() > 0 || !isCompanion(convention)) {
    const auto header = file.read(range.start, ResourceForkHeader::size);
    if (!readResourceForkHeader(header, static_cast<std::uint64_t>(range.length())))
      return noResourceFileError;
  }
  *out = {convention, path, range, file.size()};
  return noError;
}

/// A companion whose case differs from the file's serves it, unless there is another file with the
/// companion's own.
bool belongsToAnother(const Rule& rule, std::string_view dataPath, const std::string& companion) {
  if (!isCompanion(rule.convention)) return false;
  const std::string path = platform::GetLongPathNameA(companion);
  const std::string_view name = std::string_view(path).substr(folderOf(path).size());
  const std::size_t start = folderOf(dataPath).size();
  const std::size_t shared =  // as much of the file's name as the companion's has
      (rule.naming == Naming::extension ? withoutExtension(dataPath) : dataPath).size() - start;
  if (name.size() < shared) return false;
  const std::string_view letters =
      rule.naming == Naming::folder ? name.substr(name.size() - shared) : name.substr(0, shared);
  if (letters == dataPath.substr(start, shared)) return false;
  // Puts the companion's spelling into the data file's path. For doc.txt and a companion spelt
  // DOC.TXT.#Res this makes DOC.TXT; if the disk has a file spelt just so, the companion is that
  // file's. For an extension rule only the part before the extension is exchanged.
  const std::string owner = std::string(dataPath).replace(start, shared, letters);
  return platform::GetLongPathNameA(owner) == owner;
}

/// A failure that leaves open whether the fork is there, as opposed to having looked in vain.
bool isDiskFailure(ErrorCode error) {
  return error == inputOutputError || error == tooManyFilesError || error == fileMemoryFullError ||
         error == diskFullError;
}

}  // namespace

// Without a backslash rfind gives npos, and npos + 1 wraps to 0, which leaves an empty folder.
std::string_view folderOf(std::string_view path) { return path.substr(0, path.rfind('\\') + 1); }

ErrorCode resourceForkPath(std::string_view dataPath, ForkConvention convention, std::string* out) {
  const auto* rule = std::ranges::find(rules, convention, &Rule::convention);
  if (rule == std::end(rules) || dataPath.empty()) return noForkConventionError;
  const std::string_view folder = folderOf(dataPath);
  switch (rule->naming) {
    case Naming::same:
      *out = dataPath;
      break;
    case Naming::appended:
      *out = std::string(dataPath).append(rule->text);
      break;
    case Naming::extension:
      *out = std::string(withoutExtension(dataPath)).append(rule->text);
      break;
    // Without a folder the path starts at the current one: doc.txt becomes ./.rsrc/doc.txt.
    case Naming::folder:
      *out = std::string(folder.empty() ? "./" : folder)
                 .append(rule->text)
                 .append(dataPath.substr(folder.size()));
      break;
  }
  // The path has been stored even when it is too long, so it counts only with noError.
  return out->size() > longestPath ? pathTooLongError : noError;
}

ErrorCode findResourceFork(std::string_view dataPath, ForkPlace* out) {
  const platform::FolderLook once;
  for (const Rule& rule : rules) {
    std::string path;
    if (!rule.searched || resourceForkPath(dataPath, rule.convention, &path) != noError) continue;
    FileLook file(path);
    // lookForFork fills the place before the companion's owner is checked, so after an error it
    // may hold one that was turned down.
    if (file.error() == noError && lookForFork(file, path, rule.convention, out) == noError &&
        !belongsToAnother(rule, dataPath, path))
      return noError;
    // Asked after the look, as a read may have failed within it. Going on could end in
    // noForkConventionError although the fork exists.
    if (isDiskFailure(file.error())) return file.error();
  }
  return noForkConventionError;
}

ErrorCode findDataFork(std::string_view dataPath, ForkPlace* out) {
  FileLook file(dataPath);
  if (file.error() != noError) return file.error();
  *out = {rawConvention, std::string(dataPath), {0, file.size()}, file.size()};
  std::string percentPath;
  if (resourceForkPath(dataPath, percentConvention, &percentPath) == noError &&
      platform::GetFileAttributesExA(percentPath)) {
    return noError;  // its container never holds the data
  }
  const auto head = file.head();
  if (isTwoForkContainer(head)) {
    out->convention = containerConvention;
    return findContainerFork(head, file.size(), dataForkKind, &out->range);
  }
  const auto tail = file.tail();
  if (hasTrailer(tail)) {
    out->convention = trailerConvention;
    return findTrailerFork(tail, file.size(), dataForkKind, &out->range);
  }
  // Reached when neither test matched. That speaks for a plain file only if both reads worked, and
  // error() tells of one that didn't.
  return file.error();
}

std::string canonicalPath(std::string_view path) {
  if (path.empty()) return "";
  std::string canonical = platform::GetLongPathNameA(path);
  // A path that isn't there yet is spelt by its folder: new.txt in C:\Work becomes
  // C:\Work\new.txt.
  if (canonical.empty()) {
    const std::size_t nameStart = path.find_last_of("\\/") + 1;
    canonical = platform::GetLongPathNameA(nameStart == 0 ? "." : path.substr(0, nameStart));
    if (canonical.empty()) return std::string(path);
    if (!canonical.ends_with('\\')) canonical += '\\';
    canonical += path.substr(nameStart);
  }
  return canonical.size() > longestPath ? std::string(path) : canonical;
}

bool isSameFile(std::string_view a, std::string_view b) {
  const auto file = platform::identityOf(a);
  // If the first path has an identity, the second must have the same one, and having none counts
  // as different. Spelling decides only when the first has none.
  return file ? file == platform::identityOf(b)
              : equalsIgnoringCase(canonicalPath(a), canonicalPath(b));
}

}  // namespace lumenfold
