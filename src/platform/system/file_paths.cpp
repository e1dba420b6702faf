// Windows paths outside, host paths inside.

#include <dirent.h>
#include <sys/stat.h>
#include <time.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <mutex>

#include "platform/system/files.h"
#include "platform/system/locale.h"

namespace lumenfold::platform {
namespace {

bool isSeparator(char character) { return character == '\\' || character == '/'; }

bool isLetter(char character) {
  return (character >= 'a' && character <= 'z') || (character >= 'A' && character <= 'Z');
}

// Looks at the name itself, so a link whose target is gone still counts as existing.
bool exists(const std::string& path) {
  struct stat status;
  return ::lstat(path.c_str(), &status) == 0;
}

/// How often folders had been read when this thread's FolderLook began; -1 without one.
thread_local std::int64_t lookStart = -1;

/// The names in the folder that was looked through last. Looking for a file's resource fork asks
/// for each place where it might be, and a folder may hold many files.
class FolderNames {
 public:
  /// The name that differs from the wanted one in case only; of several the first in alphabetical
  /// order, so that the answer does not depend on the disk. Empty when there is none.
  std::string find(const std::string& folder, const std::string& name) {
    const std::lock_guard lock(mutex_);
    // Within a FolderLook, a folder read since the look began is taken as it was, without even a
    // stat: with lookStart 5 and readings_ 6 the names are used at once. A file that appears
    // during the look may therefore be missed.
    const bool seenInThisLook = lookStart >= 0 && readings_ > lookStart && folder == folder_;
    if (!seenInThisLook && !isCurrent(folder)) read(folder);
    std::string found;
    // The names lie one behind the other, each with its zero. The string's own final zero then
    // reads as an empty name and ends the loop.
    for (const char* each = names_.c_str(); *each; each += std::strlen(each) + 1)
      if (equalsIgnoringCase(each, name) && (found.empty() || each < found)) found = each;
    return found;
  }

  std::int64_t readings() {
    const std::lock_guard lock(mutex_);
    return readings_;
  }

 private:
  static std::int64_t nanoseconds(const timespec& time) {
    return time.tv_sec * 1'000'000'000 + time.tv_nsec;
  }

  // The same device, inode and modification time mean that no name has come or gone since the
  // reading, provided that the reading was settled.
  bool isCurrent(const std::string& folder) const {
    struct stat status;
    return isSettled_ && folder == folder_ && ::stat(folder.c_str(), &status) == 0 &&
           status.st_dev == device_ && status.st_ino == number_ &&
           nanoseconds(status.st_mtim) == changed_;
  }

  void read(const std::string& folder) {
    // Everything is forgotten first, so a folder that can't be opened leaves no names behind and
    // none are found in it.
    names_.clear();
    folder_.clear();
    isSettled_ = false;
    DIR* const names = ::opendir(folder.c_str());
    if (!names) return;
    struct stat status;
    const bool isKnown = ::fstat(::dirfd(names), &status) == 0;
    while (const dirent* each = ::readdir(names)) names_.append(each->d_name) += '\0';
    ::closedir(names);
    // The names still serve the search that asked for them, but with folder_ empty the next search
    // reads again.
    if (!isKnown) return;
    folder_ = folder;
    ++readings_;
    device_ = status.st_dev;
    number_ = status.st_ino;
    changed_ = nanoseconds(status.st_mtim);
    // A folder that has just changed may change again without showing it.
    constexpr std::int64_t coarsestClock = 2'000'000'000;
    timespec now;
    // A folder changed at 10 s and read at 11 s isn't settled, since a second change could bear
    // the same time. Outside a look it is read again for each search, until a reading comes more
    // than 2 s after the change.
    isSettled_ =
        ::clock_gettime(CLOCK_REALTIME, &now) == 0 && nanoseconds(now) - changed_ > coarsestClock;
  }

  std::mutex mutex_;
  std::int64_t readings_ = 0;
  std::string names_;  // each with its zero
  std::string folder_;
  dev_t device_ = 0;
  ino_t number_ = 0;
  std::int64_t changed_ = 0;
  bool isSettled_ = false;
};

FolderNames& folderNames() {
  // Never destroyed, so threads that still run while the program exits can go on using it.
  static auto& names = *new FolderNames;
  return names;
}

/// Puts a host path together name by name.
class PathWalk {
 public:
  // The root is "/" or empty, and its length is the part of the path that leave() must not cut
  // off.
  explicit PathWalk(std::string_view root) : path_(root), rootLength_(root.size()) {}

  void enter(const std::string& name, bool asGiven) {
    if (name.empty() || name == ".") return;
    if (name == "..") return leave();
    const std::string folder = path_;
    if (path_.size() > rootLength_) path_ += '/';
    const std::size_t start = path_.size();
    path_ += name;
    // After the first name that isn't found, the rest is appended as given, without asking the
    // disk. An exact match wins over one that differs in case, and costs no reading of the folder.
    if (!known_ || asGiven || exists(path_)) return;
    const std::string found = folderNames().find(folder.empty() ? "." : folder, name);
    known_ = !found.empty();
    if (known_) path_.replace(start, std::string::npos, found);
  }

  std::string path() const { return path_.empty() ? "." : path_; }
  bool known() const { return known_; }

 private:
  // Takes off the last name: "a/b" becomes "a", and "/a" becomes "/". At an absolute root it does
  // nothing, while a relative path collects the steps up: "" becomes "..", and then "../..".
  void leave() {
    const std::size_t slash = path_.rfind('/');
    const std::size_t start = slash == std::string::npos ? 0 : slash + 1;
    if (path_.size() <= rootLength_ || path_.substr(start) == "..") {
      if (rootLength_ == 0) path_ += path_.empty() ? ".." : "/..";
    } else {
      path_.resize(std::max(rootLength_, start > 0 ? start - 1 : 0));
    }
  }

  std::string path_;
  std::size_t rootLength_;
  bool known_ = true;  // everything so far exists
};

struct Translation {
  std::string path;
  bool known;
};

enum class LastName { found, asGiven };

// Only drive C exists, and it is the host's root; other drives and network paths give an empty
// path. "C:\Docs\a.txt" starts at "/" and enters "Docs" and "a.txt", each in the spelling that the
// disk has. "C:a.txt" has no separator after the colon, so it is relative to the current folder.
Translation translate(std::string_view path, LastName last = LastName::found) {
  if (path.size() >= 2 && path[1] == ':' && isLetter(path[0])) {
    if (path[0] != 'c' && path[0] != 'C') return {"", false};
    path.remove_prefix(2);
  } else if (path.starts_with("\\\\")) {
    return {"", false};
  }
  if (path.empty() || path.find('\0') != path.npos) return {"", false};
  PathWalk walk(isSeparator(path[0]) ? "/" : "");
  while (!path.empty()) {
    const auto end = std::find_if(path.begin(), path.end(), isSeparator);
    const std::size_t length = end - path.begin();
    const std::string name(path.substr(0, length));
    // The last name may have no separator behind it to remove, hence the minimum. An empty rest
    // then marks the name as the last one, also in "a\".
    path.remove_prefix(std::min(path.size(), length + 1));
    walk.enter(name, path.empty() && last == LastName::asGiven);
  }
  return {walk.path(), walk.known()};
}

}  // namespace

// The count is kept per thread in a single value, so a look must not be opened inside another: the
// end of the inner one would end both.
FolderLook::FolderLook() { lookStart = folderNames().readings(); }
FolderLook::~FolderLook() { lookStart = -1; }

std::string hostPath(std::string_view windowsPath) { return translate(windowsPath).path; }

// Folders are still matched regardless of case, but the last name stays as typed, even if a file
// with another spelling exists.
std::string hostPathOfNewFile(std::string_view windowsPath) {
  return translate(windowsPath, LastName::asGiven).path;
}

std::string windowsPath(std::string_view hostPath) {
  std::string path = hostPath.starts_with('/') ? "C:" : "";
  path += hostPath;
  std::replace(path.begin(), path.end(), '/', '\\');
  return path;
}

std::string GetLongPathNameA(std::string_view path) {
  const Translation translation = translate(path);
  // Steps up with ".." aren't looked up during the walk, so the whole path is checked once more.
  if (!translation.known || !exists(translation.path)) {
    errno = ENOENT;
    return "";
  }
  std::error_code error;
  const auto absolute = std::filesystem::absolute(translation.path, error).lexically_normal();
  return error ? "" : windowsPath(absolute.string());
}

std::vector<std::string> FindFiles(std::string_view folder, std::string_view pattern) {
  std::vector<std::string> names;
  // Only the pattern's first character is dropped, and the rest is compared with the end of each
  // name: "*.txt" looks for ".txt", while "*" and "*.*" take every name.
  const std::string extension(pattern.substr(std::min<std::size_t>(1, pattern.size())));
  const bool every = extension.empty() || extension == ".*";
  std::error_code error;
  for (std::filesystem::directory_iterator each(hostPath(folder), error), end;
       !error && each != end; each.increment(error)) {
    const std::string name = each->path().filename().string();
    const std::size_t stem = name.size() - std::min(name.size(), extension.size());
    if (every || equalsIgnoringCase(std::string_view(name).substr(stem), extension))
      names.push_back(name);
  }
  // The order in which a disk lists its names is arbitrary, so sorting makes the result
  // repeatable. A folder that can't be read gives an empty list.
  std::sort(names.begin(), names.end());
  return names;
}

}  // namespace lumenfold::platform
