/*
 * Carries out file services with Linux calls on host paths translated from Windows ones; a failure
 * shows in the return value, mostly with the reason in errno. Many services first ask a shared
 * failure plan whether they are to fail, which counts the calls down. Handles are plain
 * descriptors: opening enters them in a list, closing takes them out, and deleting or moving by
 * name consults that list to refuse files that this process has open. The plan and the list have a
 * mutex each. A file is replaced by giving the new one the old one's group, access list and mode,
 * and only then renaming it.
 */
#include "platform/system/files.h"

#include <fcntl.h>
#include <stdio.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/sysmacros.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <filesystem>
#include <mutex>

namespace lumenfold::platform {
namespace {

// ---- Calls that fail on request ----------------------------------------------------------------

struct FailurePlan {
  int callsLeft = 0;  // 0: none fails
  int error = 0;
  bool lasting = false;
  bool hasFailed = false;
};
std::mutex failureMutex;
FailurePlan failurePlan;
std::atomic<bool> locksAreRefused = false;

/// Every service asks this first. One that takes nothing from the disk works again when a lasting
/// failure, such as a full disk, has set in.
bool failsOnRequest(bool takesNothing = false) {
  const std::lock_guard lock(failureMutex);
  FailurePlan& plan = failurePlan;
  const bool goesOn = plan.hasFailed && plan.lasting && !takesNothing;
  // With callsLeft at 3, two calls pass while it drops to 1, and the third brings it to 0 and
  // fails. Afterwards 0 lets calls through, unless the failure is lasting. A lasting one is
  // decided before the countdown, which then stays untouched.
  if (!goesOn && (plan.callsLeft == 0 || --plan.callsLeft > 0)) return false;
  // This signal can't be caught, so no destructor or exit handler gets to tidy up.
  if (plan.error == killsProgram) ::raise(SIGKILL);
  plan.hasFailed = true;
  errno = plan.error;
  return true;
}

// ---- Files that this process has open ----------------------------------------------------------

std::mutex openFilesMutex;
// The descriptors that CreateFileA gave out and CloseHandle hasn't taken back, guarded by
// openFilesMutex.
std::vector<int> openFiles;

// Device and inode identify a file whatever its name, so hard links and other spellings of a path
// count as the same.
bool isSame(const struct stat& wanted, int file) {
  struct stat status;
  return ::fstat(file, &status) == 0 && status.st_dev == wanted.st_dev &&
         status.st_ino == wanted.st_ino;
}

bool isOpen(const std::string& path) {
  struct stat wanted;
  if (::stat(path.c_str(), &wanted) != 0) return false;
  const std::lock_guard lock(openFilesMutex);
  return std::ranges::any_of(openFiles, [&](int file) { return isSame(wanted, file); });
}

/// Nobody's write permission is Windows's read-only attribute, which binds the administrator too.
bool isWriteProtected(const std::string& path) {
  struct stat status;
  return ::stat(path.c_str(), &status) == 0 && (status.st_mode & 0222) == 0;
}

bool refuse(int error) {
  errno = error;
  return false;
}

// One transfer may take several system calls but counts once in the failure plan. Reading 100
// bytes where 60 are left moves 60, then 0, and returns 60. An error after some bytes have moved
// also returns their count; -1 means that nothing was moved.
template <typename Transfer>
std::int64_t transferAll(std::int64_t offset, std::size_t count, Transfer&& transfer) {
  if (failsOnRequest()) return -1;
  std::size_t done = 0;
  while (done < count) {
    const ssize_t moved = transfer(done, count - done, offset + static_cast<std::int64_t>(done));
    // A signal interrupted the call before it moved anything, so it is simply repeated.
    if (moved < 0 && errno == EINTR) continue;
    if (moved < 0 && done == 0) return -1;
    if (moved <= 0) break;
    done += moved;
  }
  return static_cast<std::int64_t>(done);
}

}  // namespace

void failFileCall(int n, int error, bool lasting) {
  const std::lock_guard lock(failureMutex);
  failurePlan = {n, error, lasting, false};
}

// Tells whether the planned failure was ever reached; if not, fewer calls were made than the plan
// waited for.
bool stopFailingFileCalls() {
  const std::lock_guard lock(failureMutex);
  const bool hasFailed = failurePlan.hasFailed;
  failurePlan = {};
  return hasFailed;
}

void refuseFileLocks(bool refuses) { locksAreRefused = refuses; }

// ---- Open files --------------------------------------------------------------------------------

FileHandle CreateFileA(std::string_view path, FileAccess access, FileCreation creation) {
  if (failsOnRequest()) return FileHandle::none;
  const bool isNew = creation == FileCreation::createNew;
  const std::string host = isNew ? hostPathOfNewFile(path) : hostPath(path);
  const bool writes = access == FileAccess::readWrite;
  // Checked here because open would let the administrator write to such a file.
  if (writes && isWriteProtected(host)) {
    errno = EACCES;
    return FileHandle::none;
  }
  int flags = O_CLOEXEC | O_NONBLOCK | (writes ? O_RDWR : O_RDONLY);  // a pipe must not stop us
  // Together these make creation fail when the name is taken, with no gap between the check and
  // the creation.
  if (isNew) flags |= O_CREAT | O_EXCL;
  const int file = ::open(host.c_str(), flags, 0666);
  if (file < 0) return FileHandle::none;
  struct stat status;
  // The opened file is examined rather than its path, which could lead elsewhere by now. Folders,
  // pipes and devices are turned away.
  if (::fstat(file, &status) != 0 || !S_ISREG(status.st_mode)) {
    ::close(file);
    errno = EACCES;
    return FileHandle::none;
  }
  try {
    // If the list can't grow, the descriptor must be closed and a file just created removed, or
    // both would be left without an owner.
    const std::lock_guard lock(openFilesMutex);
    openFiles.push_back(file);
  } catch (...) {  // out of memory
    ::close(file);
    if (isNew) ::unlink(host.c_str());
    throw;
  }
  return FileHandle{file};
}

bool CloseHandle(FileHandle file) {
  const std::lock_guard lock(openFilesMutex);
  // The entry goes before the descriptor is closed: once closed, its number may be given to
  // another thread's file, whose entry must not be erased. A handle that isn't listed is refused
  // without a close.
  if (std::erase(openFiles, static_cast<int>(file)) == 0) return refuse(EBADF);
  return ::close(static_cast<int>(file)) == 0;
}

std::int64_t ReadFile(FileHandle file, std::int64_t offset, void* buffer, std::size_t count) {
  return transferAll(offset, count, [&](std::size_t done, std::size_t left, std::int64_t at) {
    // Reading at a given offset leaves the descriptor's own position alone, so threads that share
    // a file don't disturb each other.
    return ::pread(static_cast<int>(file), static_cast<char*>(buffer) + done, left, at);
  });
}

std::int64_t WriteFile(FileHandle file, std::int64_t offset, const void* buffer,
                       std::size_t count) {
  return transferAll(offset, count, [&](std::size_t done, std::size_t left, std::int64_t at) {
    return ::pwrite(static_cast<int>(file), static_cast<const char*>(buffer) + done, left, at);
  });
}

std::int64_t GetFileSize(FileHandle file) {
  struct stat status;
  if (failsOnRequest() || ::fstat(static_cast<int>(file), &status) != 0) return -1;
  return status.st_size;
}

bool SetEndOfFile(FileHandle file, std::int64_t size) {
  return !failsOnRequest() && ::ftruncate(static_cast<int>(file), size) == 0;
}

bool reserveSpace(FileHandle file, std::int64_t offset, std::int64_t count) {
  // Blocks are set aside but the size stays as it is. A file system that can't do this makes the
  // call return false.
  return !failsOnRequest() &&
         ::fallocate(static_cast<int>(file), FALLOC_FL_KEEP_SIZE, offset, count) == 0;
}

bool FlushFileBuffers(FileHandle file) {
  return !failsOnRequest() && ::fsync(static_cast<int>(file)) == 0;
}

bool leadsTo(std::string_view path, FileHandle file) {
  struct stat status;
  // Follows links, so a link to the open file counts as well, unlike in deleteOpen.
  return ::stat(hostPath(path).c_str(), &status) == 0 && isSame(status, static_cast<int>(file));
}

bool isDeleted(FileHandle file) {
  struct stat status;
  // An open file lives on after its last name is gone; no links left means just that.
  return ::fstat(static_cast<int>(file), &status) == 0 && status.st_nlink == 0;
}

/// One byte far behind any file's end. The lock belongs to the open description, which a forked
/// child inherits: so it must be given back, and closing isn't enough.
static int lockByte(int file, short type) {
  if (locksAreRefused) {
    errno = ENOLCK;
    return -1;
  }
  // The zeros matter: for locks of an open description the kernel demands that l_pid be 0.
  struct flock range = {};
  range.l_type = type;
  range.l_whence = SEEK_SET;
  range.l_start = std::int64_t{1} << 62;
  range.l_len = 1;
  // Doesn't wait: a lock held through another description makes it fail at once.
  return ::fcntl(file, F_OFD_SETLK, &range);
}

FileLocking lockFile(FileHandle file, FileAccess access) {
  // Readers share the byte, a writer has it alone. A write lock needs a descriptor open for
  // writing; otherwise the answer is impossible, not busy.
  const short type = access == FileAccess::read ? F_RDLCK : F_WRLCK;
  if (lockByte(static_cast<int>(file), type) == 0) return FileLocking::done;
  return errno == EAGAIN || errno == EACCES ? FileLocking::busy : FileLocking::impossible;
}

void unlockFile(FileHandle file) { lockByte(static_cast<int>(file), F_UNLCK); }

// ---- Files by name -----------------------------------------------------------------------------

std::optional<FileAttributes> GetFileAttributesExA(std::string_view path) {
  struct statx status;
  if (failsOnRequest() ||
      ::statx(AT_FDCWD, hostPath(path).c_str(), 0, STATX_BASIC_STATS | STATX_BTIME, &status) != 0)
    return std::nullopt;
  // Not every file system records when a file was born; the modification time stands in then.
  const bool knowsBirth = status.stx_mask & STATX_BTIME;
  return FileAttributes{S_ISDIR(status.stx_mode), (status.stx_mode & 0222) == 0,
                        static_cast<std::int64_t>(status.stx_size),
                        knowsBirth ? status.stx_btime.tv_sec : status.stx_mtime.tv_sec,
                        status.stx_mtime.tv_sec};
}

std::optional<FileIdentity> identityOf(std::string_view path) {
  struct statx status;
  if (::statx(AT_FDCWD, hostPath(path).c_str(), 0, STATX_INO | STATX_BTIME, &status) != 0)
    return std::nullopt;
  // An inode number can be used again after a deletion, and the time of birth in nanoseconds tells
  // the new file from the old. It is 0 where unknown.
  const std::int64_t born = status.stx_mask & STATX_BTIME
                                ? status.stx_btime.tv_sec * 1'000'000'000 + status.stx_btime.tv_nsec
                                : 0;
  return FileIdentity{makedev(status.stx_dev_major, status.stx_dev_minor), status.stx_ino, born};
}

bool mayRead(std::string_view path) {
  return !failsOnRequest() && ::access(hostPath(path).c_str(), R_OK) == 0;
}

bool mayWrite(std::string_view path) {
  if (failsOnRequest()) return false;
  const std::string host = hostPath(path);
  if (::access(host.c_str(), W_OK) != 0) return false;
  // The administrator passes the access check even without any write permission, so the read-only
  // attribute is checked separately.
  return !isWriteProtected(host) || refuse(EACCES);
}

bool DeleteFileA(std::string_view path) {
  // Deleting takes no space, so it still works after a lasting failure has set in.
  if (failsOnRequest(true)) return false;
  const std::string host = hostPath(path);
  if (isWriteProtected(host)) return refuse(EACCES);
  // Linux would remove the name of an open file without complaint, so the refusal has to be made
  // here.
  if (isOpen(host)) return refuse(EBUSY);
  return ::unlink(host.c_str()) == 0;
}

bool MoveFileA(std::string_view from, std::string_view to) {
  if (failsOnRequest()) return false;
  const std::string host = hostPath(from);
  const std::string newHost = hostPathOfNewFile(to);
  if (isOpen(host)) return refuse(EBUSY);
  // The flag makes the kernel refuse a name that is taken, in one step with the renaming.
  if (::renameat2(AT_FDCWD, host.c_str(), AT_FDCWD, newHost.c_str(), RENAME_NOREPLACE) == 0)
    return true;
  if (errno != EINVAL) return false;
  // A file system without that flag: a name taken in between is replaced.
  if (::access(newHost.c_str(), F_OK) == 0) return refuse(EEXIST);
  return ::rename(host.c_str(), newHost.c_str()) == 0;
}

bool deleteOpen(std::string_view path, FileHandle file) {
  const std::string host = hostPath(path);
  struct stat status;  // by now another may lie there
  // The link itself is looked at, not its target, so a symbolic link to the open file is left
  // alone.
  return ::lstat(host.c_str(), &status) == 0 && isSame(status, static_cast<int>(file)) &&
         ::unlink(host.c_str()) == 0;
}

bool deleteUnlocked(std::string_view path) {
  const std::string host = hostPathOfNewFile(path);  // without a look through the folder
  // Opened for writing because the write lock demands it; a symbolic link in the last place makes
  // the open fail.
  const int file = ::open(host.c_str(), O_CLOEXEC | O_NONBLOCK | O_NOFOLLOW | O_RDWR);
  if (file < 0) return false;
  // The lock comes first, so a file that somebody else has locked is not deleted.
  const bool isDeleted = lockByte(file, F_WRLCK) == 0 && deleteOpen(path, FileHandle{file});
  lockByte(file, F_UNLCK);
  ::close(file);
  return isDeleted;
}

/// Without one, what the new file has from its folder goes. A container may not know all whom a
/// list names, and refuse it: that is no reason not to save.
static void copyAccessList(const std::string& from, const std::string& to) {
  constexpr char name[] = "system.posix_acl_access";
  std::vector<char> list(0x10000);
  const ssize_t size = ::getxattr(from.c_str(), name, list.data(), list.size());
  if (size > 0)
    ::setxattr(to.c_str(), name, list.data(), size, 0);
  else
    ::removexattr(to.c_str(), name);
}

static std::string folderOf(const std::string& path) {
  const std::filesystem::path folder = std::filesystem::path(path).parent_path();
  // A bare name has no parent in its path, and lies in the current folder.
  return folder.empty() ? "." : folder.string();
}

/// Or a power cut could bring the file back that was replaced. A folder that can't be opened for it
/// is no reason not to save.
static void flushFolder(const std::string& path) {
  const int folder = ::open(path.c_str(), O_CLOEXEC | O_DIRECTORY | O_RDONLY);
  if (folder < 0) return;
  ::fsync(folder);
  ::close(folder);
}

// Everything that can be refused comes before the rename, so until then a failure leaves the old
// file untouched under its name. The rename swaps the files in one step: whoever opens the name
// finds either the old file or the new one, whole. On failure the replacement stays where it is.
bool ReplaceFileA(std::string_view replaced, std::string_view replacement) {
  if (failsOnRequest()) return false;
  const std::string host = hostPath(replaced), newHost = hostPath(replacement);
  struct stat status, own;
  if (::stat(host.c_str(), &status) != 0 || ::stat(newHost.c_str(), &own) != 0) return false;
  // Only the group is brought over; the owner is passed as it already is.
  if (own.st_gid != status.st_gid && ::chown(newHost.c_str(), own.st_uid, status.st_gid) != 0)
    return false;
  copyAccessList(host, newHost);
  const std::string folder = folderOf(host);  // nothing may fail any more once the file is replaced
  // A disk that gives all files one mode may refuse to set any.
  if (own.st_mode != status.st_mode && ::chmod(newHost.c_str(), status.st_mode & 07777) != 0)
    return false;
  if (::rename(newHost.c_str(), host.c_str()) != 0) return false;
  flushFolder(folder);
  return true;
}

// Replacing puts a different inode under the name. Other hard links would keep the old contents,
// and another user's file would change its owner, so both are ruled out. The group must be one
// that this process can give, and the folder must allow the rename.
bool isReplaceable(std::string_view path) {
  const std::string host = hostPath(path);
  struct stat status;
  if (::stat(host.c_str(), &status) != 0) return false;
  const bool mayGiveGroup =
      status.st_gid == ::getegid() || ::geteuid() == 0 || ::group_member(status.st_gid);
  return status.st_nlink == 1 && status.st_uid == ::geteuid() && mayGiveGroup &&
         ::faccessat(AT_FDCWD, folderOf(host).c_str(), W_OK, AT_EACCESS) == 0;
}

std::string pathBehindLinks(std::string_view path) {
  std::error_code error;
  // Resolves links in every part of the path, and fails if any part doesn't exist.
  const auto host = std::filesystem::canonical(hostPath(path), error);
  return error ? "" : windowsPath(host.string());
}

std::string fileBehindLink(std::string_view path) {
  constexpr int mostLinks = 40;
  const std::filesystem::path link = hostPath(path);
  std::filesystem::path file = link;
  std::error_code error;
  // Follows a chain of links in the last name only, and keeps the folders as written: "/a/l"
  // pointing to "../b/f" gives "/b/f". The limit ends a circle of links.
  for (int links = 0; links < mostLinks && std::filesystem::is_symlink(file, error); ++links)
    file = (file.parent_path() / std::filesystem::read_symlink(file, error)).lexically_normal();
  // In a linked folder, ".." may lead elsewhere.
  return file != link && std::filesystem::equivalent(file, link, error) ? windowsPath(file.string())
                                                                        : "";
}

bool CreateDirectoryA(std::string_view path) {
  return !failsOnRequest() && ::mkdir(hostPath(path).c_str(), 0777) == 0;
}

std::optional<DiskSpace> GetDiskFreeSpaceA(std::string_view path) {
  struct statvfs status;
  const bool isDrive = path.size() == 2 && path[1] == ':';
  // "C:" alone would translate to an empty path; with the separator it means the root.
  std::filesystem::path host = hostPath(std::string(path) + (isDrive ? "\\" : ""));
  if (failsOnRequest() || host.empty()) return std::nullopt;
  // A path that doesn't exist yet is measured at its nearest existing folder: for "/a/b/new" it
  // tries "/a/b", then "/a". A relative path ends at the current folder.
  while (::statvfs(host.empty() ? "." : host.c_str(), &status) != 0) {
    if (errno != ENOENT || !host.has_relative_path()) return std::nullopt;
    host = host.parent_path();
  }
  constexpr std::uint32_t sector = 512;
  // Blocks of 4096 bytes give 8 sectors to a cluster. The free count is then capped at 536870911,
  // and times 8 that is 4294967288, which still fits.
  const auto cluster = std::max<std::uint64_t>(status.f_frsize / sector, 1);
  // Callers multiply clusters by sectors in 32 bits.
  const auto free = std::min<std::uint64_t>(status.f_bavail, 0xFFFFFFFF / cluster);
  return DiskSpace{static_cast<std::uint32_t>(cluster), sector, static_cast<std::uint32_t>(free)};
}

}  // namespace lumenfold::platform
