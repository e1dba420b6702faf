// Opens any bytes as a file: whichever convention they fall to, both forks lie within the file and
// can be read whole. The file is in memory and leaves nothing behind.

#include <lumenfold/lumenfold.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstdlib>
#include <string>
#include <vector>

using namespace lumenfold;

static void readFork(FileReference fork, std::size_t fileSize) {
  std::int32_t length = -1;
  if (GetFileLength(fork, &length) != noError || length < 0 ||
      static_cast<std::size_t>(length) > fileSize)
    std::abort();
  std::vector<char> bytes(length + 1);
  std::int32_t count = length + 1;
  if (ReadFileRef(fork, &count, bytes.data()) != endOfFileError || count != length) std::abort();
  if (CloseFileRef(fork) != noError) std::abort();
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const std::int16_t started = LibraryInitialize(startWithoutSound);
  static const int file = ::memfd_create("fork", 0);
  if (started < 0 || ::ftruncate(file, 0) != 0 ||
      ::pwrite(file, data, size, 0) != static_cast<ssize_t>(size))
    std::abort();
  static const FileSpec spec("/proc/self/fd/" + std::to_string(file));
  FileReference fork;
  if (OpenFileSpecDataFork(&spec, FilePermission::read, &fork) == noError) readFork(fork, size);
  if (OpenFileSpecResourceFork(&spec, FilePermission::read, &fork) == noError) readFork(fork, size);
  return 0;
}
