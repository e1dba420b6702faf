// Files under Windows names. Callers use Windows paths; here they become host paths: drive C is the
// host's root, "/" and "\" are equal, and names are found without regard to case. A call that fails
// leaves the reason in errno.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace lumenfold::platform {

/// Where a Windows path leads. Names that exist get their true spelling, the rest stays as it is;
/// empty for a drive or a server that this machine doesn't have.
std::string hostPath(std::string_view windowsPath);
/// The same for a file that is to be made: its own name stays as it is in any case.
std::string hostPathOfNewFile(std::string_view windowsPath);

/// The Windows path of a host path; an absolute one gets drive C.
std::string windowsPath(std::string_view hostPath);

/// The path from its drive on, its names spelt as on the disk; empty when nothing is there.
std::string GetLongPathNameA(std::string_view path);

/// While one is alive, its thread reads the folder in which it looks for names only once, also when
/// others change it all the time.
class FolderLook {
 public:
  FolderLook();
  ~FolderLook();
  FolderLook(const FolderLook&) = delete;
};

// ---- Open files --------------------------------------------------------------------------------

enum class FileHandle : int { none = -1 };
enum class FileAccess { read, readWrite };
/// A new file gets its name as it is given, though another's may differ in case only.
enum class FileCreation { existing, createNew };

FileHandle CreateFileA(std::string_view path, FileAccess access, FileCreation creation);
bool CloseHandle(FileHandle file);

/// These two answer how many bytes were moved, or -1.
std::int64_t ReadFile(FileHandle file, std::int64_t offset, void* buffer, std::size_t count);
std::int64_t WriteFile(FileHandle file, std::int64_t offset, const void* buffer, std::size_t count);

std::int64_t GetFileSize(FileHandle file);  // -1 on failure
bool SetEndOfFile(FileHandle file, std::int64_t size);
/// Takes room from the disk for a part of a file. Not every disk can.
bool reserveSpace(FileHandle file, std::int64_t offset, std::int64_t count);
bool FlushFileBuffers(FileHandle file);

/// Whether the path leads to this file, and not to another that has taken its place.
bool leadsTo(std::string_view path, FileHandle file);

/// Whether a file has been deleted while it was open: what is written to it is lost.
bool isDeleted(FileHandle file);

/// Keeps a file for one handle among all that ask, in this program and in others. Those that only
/// read share it. Nobody who doesn't ask is kept from anything.
enum class FileLocking { done, busy, impossible };
FileLocking lockFile(FileHandle file, FileAccess access);
void unlockFile(FileHandle file);

// ---- Files by name -----------------------------------------------------------------------------

struct FileAttributes {
  bool folder, readOnly;
  std::int64_t size;
  std::int64_t created, modified;  // seconds since 1970, UTC
};
std::optional<FileAttributes> GetFileAttributesExA(std::string_view path);

/// Tells a file from every other that has had its path or will have it.
struct FileIdentity {
  std::uint64_t device, number;
  std::int64_t born;  // nanoseconds; 0 where the file system doesn't know
  friend bool operator==(const FileIdentity&, const FileIdentity&) = default;
};
std::optional<FileIdentity> identityOf(std::string_view path);

/// Whether the process may read or write what the path names.
bool mayRead(std::string_view path);
bool mayWrite(std::string_view path);

/// Deleting and moving refuse a file that this process has open, and moving an existing new name.
bool DeleteFileA(std::string_view path);
bool MoveFileA(std::string_view from, std::string_view to);

/// Deletes a file that this handle has open.
bool deleteOpen(std::string_view path, FileHandle file);
/// Deletes a file of exactly this name if a lock shows that no handle, here or elsewhere, has it
/// locked.
bool deleteUnlocked(std::string_view path);

/// Puts one file in another's place in a single step. Handles of the new file stay valid, those of
/// the old one keep reading what is gone.
bool ReplaceFileA(std::string_view replaced, std::string_view replacement);

/// Whether a new file can take this one's place and nobody is the wiser: its folder can be written,
/// it has no second name, it is this user's, and its group can be given to the new one.
bool isReplaceable(std::string_view path);

/// The path of what links lead to; empty when nothing is there.
std::string pathBehindLinks(std::string_view path);
/// Where the file lies if the path is a link itself, else empty. Linked folders keep their names.
std::string fileBehindLink(std::string_view path);

bool CreateDirectoryA(std::string_view path);

/// The names in a folder that match "*", "*.*" or "*.EXTENSION", in alphabetical order.
std::vector<std::string> FindFiles(std::string_view folder, std::string_view pattern);

struct DiskSpace {
  std::uint32_t sectorsPerCluster, bytesPerSector, freeClusters;
};
/// Of the disk that the path leads to, as far as it exists.
std::optional<DiskSpace> GetDiskFreeSpaceA(std::string_view path);

// ---- For tests ---------------------------------------------------------------------------------

/// The n-th call of this header that touches the disk from now on fails with the error (ENOSPC,
/// EIO), and when it lasts every later one too. Closing never fails. Or the program is killed
/// there.
void failFileCall(int n, int error, bool lasting = false);
inline constexpr int killsProgram = -1;

/// Ends it; answers whether a call has failed.
bool stopFailingFileCalls();

/// As on file systems that have no locks.
void refuseFileLocks(bool refuses);

}  // namespace lumenfold::platform
